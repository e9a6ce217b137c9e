/*
 * Compares the colours predicted by a process that prints a list of inks over a base process with
 * those of a test press, of the base itself and of the inks alone. The fixture opens the library;
 * the tests build processes from its factory and ink database, convert device values to XYZ or Lab
 * and compare within tolerances. A device value tells how much stays free of an ink: 1 is no ink,
 * 0 the solid. Values stand in the order of the ink list, where a later ink lies over an earlier
 * one. Conversions return 0 on success.
 */
#include "ink/tprocunified.h"

#include <gmock/gmock.h>

#include <optional>
#include <random>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "support/press_tints.h"
#include "support/sample_library.h"
#include "tqor/process.h"

namespace {

using Colour = std::array<double, 3>;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pair;
using testing::Pointwise;
using TQor::OverprintModel;

// Orange, two inks of the process in another order, and green.
constexpr int kInks = 4;
// The letters follow the order of Inks(), because the press and the process are handed the same
// device values. Whoever reorders one must reorder the other, and kInks has to stay the length of
// both.
constexpr std::string_view kLetters = "oymg";

class UnifiedProcess : public testing::Test {
 protected:
  // The "process" database is searched first, so a name in both gives the ink from there. If
  // neither knows the name the handle is null, and the factory refuses a list that holds it.
  InkHandle Ink(const char* name) const {
    const InkHandle ink = database_->NewInkByName("process", name);
    return ink ? ink : database_->NewInkByName("ClassicColors", name);
  }
  std::vector<InkHandle> Inks() const { return {Ink("Orange"), Ink("Yellow"), Ink("Magenta"), Ink("Green")}; }
  // A profile, and a process of inks.
  std::vector<std::shared_ptr<TProc>> Bases() const {
    // Tests pick from this by index: 0 is the profile, 1 the process made of an ink set.
    return {processes_->MakeProc("ISOCoated_v2_eci.icc"), processes_->MakeProcForInkSet(TQor::InkSet::CMYK)};
  }
  // A failed conversion marks the test as failed but does not end it. The zeros in lab keep the
  // comparison that follows on defined numbers.
  static Colour Lab(TProc& proc, const std::vector<double>& device) {
    Colour lab{};
    EXPECT_EQ(proc.ToLab(device, lab, {}), 0);
    return lab;
  }

  // Members are initialised in the order of their declaration, and each one below is fetched
  // through one above it, so this order has to stay. GoogleTest builds a new fixture for every
  // test, which opens the library again.
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const std::shared_ptr<TProcFac> processes_ = library_->GetProcFac();
  const std::shared_ptr<TInkDatabase> database_ = library_->GetInkDatabase();
};

TEST_F(UnifiedProcess, PrintsInksOfTheProcessAsThatDoesAndSpotInksOverThemLikeAPress) {
  constexpr int kColours = 2000;
  const Press press(kLetters);
  const TLabSpace space(WhiteOfD50());
  // With a fixed seed the engine gives the same sequence in each run, so the mean checked below
  // does not wander.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anyValue(0, 1);
  std::vector<double> device(kColours * kInks);
  std::ranges::generate(device, [&] { return anyValue(random); });

  for (const auto& base : Bases())
    for (const auto model : {OverprintModel::Classic, OverprintModel::Generic, OverprintModel::Gravure}) {
      SCOPED_TRACE(base->GetName() + " " + std::to_string(static_cast<int>(model)));
      const auto proc = processes_->MakeUnifiedProc({.inks = Inks(), .base = base, .inkModel = model});
      ASSERT_TRUE(proc);
      std::vector<double> xyz(3 * kColours);
      // All colours go through one call, 8000 device values in and 6000 XYZ values out. Colour i
      // begins at 4 * i in device and at 3 * i in xyz.
      ASSERT_EQ(proc->ToXYZ(device, xyz, {}), 0);
      double sum = 0;
      for (int i = 0; i < kColours; ++i) {
        const auto values = std::span(device).subspan(i * kInks, kInks);
        const ColorIn printed(&xyz[3 * i], 3);
        sum += space.CalcDeltaE(printed, press.XYZ(values), TQor::DifferenceFunction::CIE2000);
        Colour alone;
        // A colour converted by itself must equal the one from the batch to the last bit, so even
        // a different rounding in one of the two ways fails here.
        ASSERT_EQ(proc->DoToXYZ(values, alone, {}), 0);
        ASSERT_TRUE(std::ranges::equal(alone, printed));
      }
      // Only the mean is bounded, so a single mixture may lie further from the press than 5.
      EXPECT_LT(sum / kColours, 5);

      for (const double amount : {0.0, 0.3, 1.0}) {
        // The base takes magenta second and yellow third, while the list has them the other way
        // round. With amount 0.3 the process gets yellow 0.7 and magenta 0.6, and the base must be
        // asked for {1, 0.6, 0.7, 1}. The results have to be equal, not just near, as long as both
        // spot inks are absent.
        EXPECT_EQ(Lab(*proc, {1, 1 - amount, 0.6, 1}), Lab(*base, {1, 0.6, 1 - amount, 1}));
        // Orange alone is held to the press: closely for bare paper and the solid, more loosely
        // for the tint of 0.3.
        EXPECT_THAT(Lab(*proc, {1 - amount, 1, 1, 1}),
                    Pointwise(DoubleNear(amount == 0.3 ? 0.6 : 0.05), press.Lab({{1 - amount, 1, 1, 1}})));
      }
    }
}

TEST_F(UnifiedProcess, KnowsTheSpectraOfInksThatWereMeasured) {
  // The base made of an ink set is taken here, and the process over it must not depend on an
  // illuminant.
  const auto proc = processes_->MakeUnifiedProc({.inks = Inks(), .base = Bases()[1]});
  EXPECT_TRUE(proc->IsIlluminantIndependent());
  // Solid orange with nothing else on the paper has to give back the spectrum stored as the solid
  // of that ink.
  const auto printed = proc->ToMeasurement(std::array{0.0, 1.0, 1.0, 1.0}, true);
  ASSERT_TRUE(printed);
  EXPECT_THAT(printed->GetUniformSpectrum(),
              Pointwise(DoubleNear(1e-6), Ink("Orange")->GetRealInk()->GetSolid()));
}

// Beside the dots of the white, all is as without it. Process inks over both take one light from there.
TEST_F(UnifiedProcess, ShowsWhatOpaqueInksLeaveVisible) {
  const auto white = database_->NewColorInk("lab", Colour{95, 0, -2}, 1);
  const TLabSpace space(WhiteOfD50());
  for (const auto& base :
       {processes_->MakeProc("ISOCoated_v2_eci.icc"), processes_->MakeProc("Uncoated press.icc")})
    for (const auto model : {OverprintModel::Classic, OverprintModel::Generic, OverprintModel::Gravure}) {
      const auto proc = std::make_shared<TProcUnified>(
          library_,
          TProcFac::Unified{
              .inks = {Ink("Cyan"), Ink("Black"), white, Ink("Magenta")}, .base = base, .inkModel = model});
      // Each flag is the place of the ink in the base process, or -1 for one the base does not
      // have: cyan 0, black 3, magenta 1, and -1 for the white.
      EXPECT_THAT(proc->GetInkFlags(), ElementsAre(0, 3, -1, 1));
      // The key 2 is the place of the white in the list of inks.
      EXPECT_THAT(proc->GetOpaqueSpotInks(), ElementsAre(Pair(2, 1)));
      const auto print = [&](const std::vector<double>& device) {
        Colour xyz{};
        EXPECT_EQ(proc->ToXYZ(device, xyz, {}), 0);
        return xyz;
      };
      for (const auto& [cyan, black] : {std::pair(0.0, 1.0), std::pair(1.0, 0.0), std::pair(0.2, 0.2)})
        for (const double magenta : {1.0, 0.5}) {
          // The two ends of the mixture: no white at all, and solid white with nothing under it.
          // Magenta lies over the white and so is in both.
          const Colour without = print({cyan, black, 1, magenta}), on = print({1, 1, 0, magenta});
          for (const double share : {0.02, 0.5, 1.0}) {
            Colour mixed;
            // XYZ adds up like light, so a white that covers a share of the area gives that share
            // of one end and the rest of the other. Share 0.02 is device value 0.98 and takes 2
            // percent of the way.
            for (std::size_t i = 0; i < mixed.size(); ++i) mixed[i] = std::lerp(without[i], on[i], share);
            // At share 1 the mixture is just the solid white, so cyan and black must vanish almost
            // exactly. A magenta tint over both areas gets the widest limit.
            const double most = share == 1 ? 0.01 : magenta < 1 ? 4.5 : 1;
            EXPECT_LT(space.CalcDeltaE(print({cyan, black, 1 - share, magenta}), mixed,
                                       TQor::DifferenceFunction::CIE2000),
                      most)
                << base->GetName() << ", model " << static_cast<int>(model) << ": " << cyan << " " << black
                << " " << share << " " << magenta;
          }
        }
    }
}

// On others an ink may filter less than on paper, but not so much less that both were lighter than one.
TEST_F(UnifiedProcess, PrintsNothingLighterOverOtherInks) {
  const InkHandle sand = database_->NewInkByName("pms1000c", "Sand"),
                  pale = database_->NewColorInk("lab", Colour{90, 6, -4}, 0),
                  silver = database_->NewColorInk("lab", Colour{75, 0, 1}, 0.7);
  std::vector<InkHandle> inks{sand, Ink("Black"), pale, silver, Ink("Orange"), Ink("Cyan")};
  const int count = static_cast<int>(inks.size());
  // The list is reversed after each of the two turns, so every pair is printed in both orders and
  // the next model starts with the first order again.
  for (const auto& base : Bases())
    for (const auto model : {OverprintModel::Classic, OverprintModel::Generic, OverprintModel::Gravure})
      for (int turned = 0; turned < 2; ++turned, std::ranges::reverse(inks)) {
        // In gravure less of an ink takes on others.
        const double most = model == OverprintModel::Gravure ? 2.5 : 0.3;
        const auto proc = processes_->MakeUnifiedProc({.inks = inks, .base = base, .inkModel = model});
        ASSERT_TRUE(proc);
        for (int below = 0; below < count; ++below)
          for (int above = below + 1; above < count; ++above)
            for (const double freeBelow : {0.0, 0.7})
              for (const double freeAbove : {0.0, 0.7}) {
                // Gives the lightness L* with just these two inks printed; the others stay at 1,
                // which is none.
                const auto print = [&](double ofBelow, double ofAbove) {
                  std::vector<double> device(count, 1.0);
                  device[below] = ofBelow;
                  device[above] = ofAbove;
                  return Lab(*proc, device)[0];
                };
                const double both = print(freeBelow, freeAbove);
                const auto tell = [&] {
                  return inks[above]->GetName() + " " + std::to_string(freeAbove) + " over " +
                         inks[below]->GetName() + " " + std::to_string(freeBelow) + " on " + base->GetName() +
                         ", model " + std::to_string(static_cast<int>(model));
                };
                // Setting one value to 1 leaves the other ink alone on the paper. The pair may be
                // lighter than that by no more than the tolerance.
                EXPECT_LE(both, print(1, freeAbove) + most) << tell();
                // Silver hides part of its ground, so over a dark ink it may well be lighter than
                // that ink alone.
                if (inks[above] != silver) {
                  EXPECT_LE(both, print(freeBelow, 1) + most) << tell();
                }
              }
      }
}

TEST_F(UnifiedProcess, PrintsInksThatWereNotMeasuredAsTheyLook) {
  const InkHandle brick = database_->NewInkByName("pms1000c", "Brick"),
                  lab = database_->NewColorInk("lab", Colour{40, 50, 30}, 0);
  // The keys are amounts of ink, not device values: the target for 0.3 is checked at 0.7. The list
  // of targets has one map for each ink, empty where there are none.
  const std::map<double, Colour> tints{{0.3, {80, 10, 8}}, {0.6, {62, 30, 15}}};
  for (const auto& base : Bases()) {
    const auto proc = processes_->MakeUnifiedProc(
        {.inks = {Ink("Cyan"), brick, lab}, .base = base, .tintTargets = {{}, {}, tints}});
    ASSERT_TRUE(proc);
    const auto ofBrick = brick->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
    EXPECT_THAT(Lab(*proc, {1, 0, 1}), Pointwise(DoubleNear(0.1), *ofBrick));
    EXPECT_THAT(Lab(*proc, {1, 1, 0}), Pointwise(DoubleNear(0.1), Colour{40, 50, 30}));
    for (const auto& [amount, target] : tints)
      EXPECT_THAT(Lab(*proc, {1, 1, 1 - amount}), Pointwise(DoubleNear(0.2), target));
  }
}

TEST_F(UnifiedProcess, PrintsOnABackground) {
  const InkHandle foil = database_->NewColorInk("spec", std::vector<double>(TSpectrum::kCount, 0.4), 1);
  const auto proc = TQor_ProcUnifiedNew(opened_, Inks(), "ISOCoated_v2_eci.icc", -1, "On foil", nullptr, foil,
                                        0, OverprintModel::Generic);
  ASSERT_TRUE(proc);
  EXPECT_EQ(proc->GetName(), "On foil");
  // A flat reflectance of 0.4 gives Y = 0.4, and L* = 116 * 0.4^(1/3) - 16 is about 69.5: the bare
  // ground is the foil, not the paper of the profile.
  EXPECT_NEAR(Lab(*proc, {1, 1, 1, 1})[0], 69.5, 0.2);
  EXPECT_LT(Lab(*proc, {1, 1, 1, 0.5})[0], 60);
}

// An ink may be lighter than its board, but it never lights up what lies under it.
TEST_F(UnifiedProcess, PrintsBrandColoursOverEachOtherAsOnWhiteOnAnyBoard) {
  const Colour red{47, 68, 48}, blue{33, 24, -62};
  const std::vector<InkHandle> inks{database_->NewColorInk("lab", red, 0),
                                    database_->NewColorInk("lab", blue, 0)};
  std::optional<Colour> onWhite;
  // The board of 0.06 has an L* of about 29, so red with 47 and blue with 33 must both look
  // lighter than it. The board of 0.9 has to come first, since its overprint becomes the reference
  // for the others.
  for (const double board : {0.9, 0.33, 0.06}) {
    const InkHandle ground = database_->NewColorInk("spec", std::vector<double>(TSpectrum::kCount, board), 1);
    const auto proc = TQor_ProcUnifiedNew(opened_, inks, "ISOCoated_v2_eci.icc", -1, "", nullptr, ground);
    ASSERT_TRUE(proc);
    EXPECT_THAT(Lab(*proc, {0, 1}), Pointwise(DoubleNear(0.1), red)) << board;
    EXPECT_THAT(Lab(*proc, {1, 0}), Pointwise(DoubleNear(0.1), blue)) << board;
    const Colour both = Lab(*proc, {0, 0});
    if (!onWhite) onWhite = both;
    EXPECT_THAT(both, Pointwise(DoubleNear(1), *onWhite)) << board;
  }
}

TEST_F(UnifiedProcess, DarkensBrandColoursOnBoardAsOnPaper) {
  const std::vector<InkHandle> inks{Ink("Black"), database_->NewColorInk("lab", Colour{72, 2, 6}, 0)};
  const auto printOn = [&](const InkHandle& ground) {
    return TQor_ProcUnifiedNew(opened_, inks, "ISOCoated_v2_eci.icc", 0, "", nullptr, ground);
  };
  const auto onPaper = printOn(nullptr),
             onKraft = printOn(database_->NewColorInk("lab", Colour{62, 10, 26}, 1));
  ASSERT_TRUE(onPaper && onKraft);
  // The brand colour is solid over more and more black. With L* 72 it is lighter than the kraft of
  // 62, yet the black under it must darken it about as much as on paper.
  for (const double free : {1.0, 0.7, 0.5, 0.2, 0.1, 0.0})
    EXPECT_NEAR(Lab(*onKraft, {free, 0})[0], Lab(*onPaper, {free, 0})[0], 2) << free;
}

TEST_F(UnifiedProcess, NeedsInksAndAProcess) {
  const auto base = Bases()[0];
  // No inks, a null ink, no base and an unknown process name each give a null result.
  EXPECT_FALSE(processes_->MakeUnifiedProc({.inks = {}, .base = base}));
  EXPECT_FALSE(processes_->MakeUnifiedProc({.inks = {nullptr}, .base = base}));
  EXPECT_FALSE(processes_->MakeUnifiedProc({.inks = Inks(), .base = nullptr}));
  EXPECT_FALSE(TQor_ProcUnifiedNew(opened_, Inks(), "unknown", -1, "", nullptr, nullptr, 0, {}));
}

TEST_F(UnifiedProcess, TellsWhetherAnInkWasMeasuredOnThePaperOfAProcess) {
  using Papers = TProcUnified::Papers;
  const auto coated = processes_->MakeProc("ISOCoated_v2_eci.icc"),
             uncoated = processes_->MakeProc("Uncoated press.icc");
  const InkHandle orange = Ink("Orange"), lab = database_->NewColorInk("lab", Colour{40, 50, 30}, 0);
  // The cases hold plain pointers, so the handles above must stay alive until the loop is done.
  const struct {
    const TInk* ink;
    TProc* proc;
    double threshold;
    Papers papers;
  } cases[] = {
      {orange.get(), coated.get(), -1, Papers::Same},       {orange.get(), uncoated.get(), -1, Papers::Alike},
      {orange.get(), uncoated.get(), 1, Papers::Different}, {lab.get(), uncoated.get(), 1, Papers::Same},
      {nullptr, coated.get(), -1, Papers::Different},       {orange.get(), nullptr, -1, Papers::Different}};
  for (const auto& [ink, proc, threshold, papers] : cases)
    EXPECT_EQ(TProcUnified::MatchInkColour(ink, proc, threshold, TQor::DifferenceFunction::CIE2000), papers)
        << &papers - &cases[0].papers;
  // The ink as it is was only Alike on the uncoated paper; adjusted to that paper it has to count
  // as Same.
  const InkHandle adjusted = TProcUnified::MakeAdjustedInk(*orange, *uncoated);
  EXPECT_EQ(TProcUnified::MatchInkColour(adjusted.get(), uncoated.get(), -1, {}), Papers::Same);
}

}  // namespace
