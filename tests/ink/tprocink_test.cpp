/*
 * Checks TProcInk, a process that computes colours from its inks, against the inks' own
 * measurements, against itself after saving or streaming, and by going from colours back to inks.
 * The fixture opens a sample library, and its helpers make inks from spectra, from a single colour
 * or from the library's books, and join them to processes. Device values tell what stays free of
 * ink, so 1 is bare paper and 0 the solid, with one value per ink and colours one after another.
 * Most tests print known amounts, convert them and compare colours rather than amounts, since
 * different amounts can look the same.
 */
#include "ink/tprocink.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <sstream>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tproc_part.h"
#include "process/tprocfac.h"
#include "support/found_inks.h"
#include "support/press_tints.h"
#include "support/sample_library.h"
#include "tqor/messages.h"
#include "tqor/process.h"

using testing::ElementsAre;
using testing::Pointwise;
using TQor::OverprintModel;

namespace {

// Files hold spectra as floats.
auto IsNearly(const std::vector<double>& colours) { return Pointwise(testing::DoubleNear(1e-4), colours); }

// Holds the library that the inks and processes of a test belong to. Handles made before Reopen
// still refer to the library that was open then, so tests fetch or make what they need again
// afterwards.
class InkProcess : public testing::Test {
 protected:
  // Both handles are dropped first. An assignment alone would call TQor_Init while the old library
  // is still held, because the right side is evaluated before the old pointer is released.
  void Reopen() {
    library_.reset();
    opened_.reset();
    opened_ = TQor_Init(sample_.root.string());
    library_ = opened_->Get();
  }

  // Measured on white, grey and black in steps of 20 percent.
  InkHandle NewMeasuredInk(int channel) const {
    constexpr double kFractions[] = {0, 0.2, 0.4, 0.6, 0.8, 1};
    // Picks one letter of the four, so channel 2 prints yellow.
    const auto tints = PrintTints(std::string_view("cmyk").substr(channel, 1), kFractions, 0.15);
    return library_->GetInkDatabase()->AddToNonsaveableBook(
        TInk(library_, {.name = "test"}, TRealInk::Make(tints)));
  }
  // In the order of the letters, which puts black at index 3, where the tests point kInk.
  std::vector<InkHandle> NewMeasuredInks() const {
    std::vector<InkHandle> inks;
    for (int channel = 0; channel < 4; ++channel) inks.push_back(NewMeasuredInk(channel));
    return inks;
  }
  // The ink is known by one colour only. The process names the space of the values, such as "lab",
  // "xyz", "spec" or the file of a profile, and has to fit their number. The ink isn't added to a
  // book here.
  InkHandle NewInk(const std::vector<double>& values, const char* process) const {
    return std::make_shared<TInk>(library_, TInk::Description{.name = "colour"},
                                  cdbi_color_new(library_, values, process));
  }
  // The book "process" goes first, and "ClassicColors" is asked only for names that it lacks. The
  // result is whatever the second book gives, so a name in neither shows up where the ink is used.
  InkHandle Standard(const char* name) const {
    const auto database = library_->GetInkDatabase();
    const InkHandle ink = database->NewInkByName("process", name);
    return ink ? ink : database->NewInkByName("ClassicColors", name);
  }
  std::shared_ptr<TProcInk> NewProcess(TProcInk::Inks inks) const {
    auto proc = std::make_shared<TProcInk>(library_, std::move(inks));
    proc->SetName("press");
    return proc;
  }

  // Prints a row of colours: eight device values of a process with four inks are two colours and
  // give six values. It uses EXPECT_EQ because ASSERT_EQ can't stand in a function that returns a
  // value.
  static std::vector<double> ToXYZ(TProc& proc, const std::vector<double>& device) {
    std::vector<double> xyz(device.size() / proc.GetNrInks() * 3);
    EXPECT_EQ(proc.ToXYZ(device, xyz, {}), 0);
    return xyz;
  }
  // Gives the same numbers on each call, so results can be compared between runs and processes.
  // The unsigned state wraps at 2^32, and dividing by that keeps values from 0 to just below 1;
  // the first is about 0.236.
  static std::vector<double> ManyColours(int count, int inks) {
    std::vector<double> device(static_cast<std::size_t>(count) * inks);
    std::uint32_t state = 1;
    for (double& value : device) value = (state = state * 1664525 + 1013904223) / 4294967296.0;
    return device;
  }

  // The order of these three matters: members are initialised from top to bottom, and each needs
  // the one above it. They are destroyed the other way round, so the library is let go before the
  // sample.
  SampleCopy sample_;
  std::shared_ptr<TQorLibrary> opened_ = TQor_Init(sample_.root.string());
  std::shared_ptr<TLibrary> library_ = opened_->Get();
};

TEST_F(InkProcess, PrintsPaperAndSolidsAsItsInksTell) {
  const auto inks = NewMeasuredInks();
  // Drops what was reported up to here, so that the check at the end sees messages of the printing
  // alone.
  TQor_TakeMessages();
  for (const auto model : TProcInk::kOverprintModels) {
    const auto proc = NewProcess({.inks = inks, .kInk = 3, .overprintModel = model});
    EXPECT_TRUE(proc->IsIlluminantIndependent());
    // The round with -1 leaves all inks at 1 and so prints the bare paper, which is compared with
    // the white of the first ink. The others print one solid each.
    for (int solid = -1; solid < 4; ++solid) {
      std::vector<double> device(4, 1.0);
      if (solid >= 0) device[solid] = 0;
      const auto measured = proc->ToMeasurement(device, true);
      ASSERT_TRUE(measured);
      const auto& told =
          solid < 0 ? inks[0]->GetRealInk()->GetWhite() : inks[solid]->GetRealInk()->GetSolid();
      EXPECT_THAT(measured->GetUniformSpectrum(), Pointwise(testing::DoubleNear(1e-12), told))
          << static_cast<int>(model) << " " << solid;
    }
  }
  EXPECT_EQ(TQor_TakeMessages(), "");
}

TEST_F(InkProcess, PrintsInksKnownByOneColourAsTheyLook) {
  const InkHandle inks[] = {NewInk({53, -47, -7}, "lab"), NewInk({12.3, 21.4, 21}, "xyz"),
                            NewInk({175, 0, 100, 20}, "ISOCoated_v2_eci.icc")};
  // Each ink gets a process of its own, and its solid is printed with absolute intent, so that the
  // result can be held against the Lab of the ink itself.
  for (const InkHandle& ink : inks) {
    std::vector<double> printed(3);
    ASSERT_EQ(
        NewProcess({.inks = {ink}})->ToLab({{0.0}}, printed, {.intent = TQor::RenderingIntent::Absolute}), 0);
    EXPECT_THAT(*ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
                Pointwise(testing::DoubleNear(0.5), printed))
        << ink->GetInkOnWhite()->GetProcess();
  }
}

TEST_F(InkProcess, PrintsTheSameFromAFile) {
  const auto device = ManyColours(500, 4);
  std::vector<std::vector<double>> colours;
  for (const auto model : TProcInk::kOverprintModels) {
    const auto proc = NewProcess({.inks = NewMeasuredInks(), .kInk = 3, .overprintModel = model});
    colours.push_back(ToXYZ(*proc, device));
    // The size is taken after the colour was added, so names count from 1. The loop over the
    // reopened library adds 1 to its index for the same reason.
    EXPECT_EQ(proc->Save("Four spots " + std::to_string(colours.size()), false), 0);
  }
  // If the models printed alike, the comparison below couldn't tell whether the file keeps the
  // model.
  EXPECT_NE(colours[0], colours[1]);

  Reopen();
  // Inks without a book are known by number alone, and another one has that number now.
  const auto other = NewMeasuredInk(0);
  for (std::size_t i = 0; i < colours.size(); ++i) {
    const auto proc = library_->GetProcFac()->MakeProc("Four spots " + std::to_string(i + 1));
    ASSERT_TRUE(proc);
    const auto again = ToXYZ(*proc, device);
    // Compared with a tolerance, since the spectra went through floats in the file. After Unload
    // the same process must give exactly the same values, because it reads the same data again.
    EXPECT_THAT(again, IsNearly(colours[i]));
    proc->Unload();
    EXPECT_EQ(ToXYZ(*proc, device), again);
    EXPECT_EQ(proc->GetKInk(), 3);
    library_->RaiseChangeNumber();  // as a change of the ink books does
    const auto inks = proc->GetInks();
    // Asks for the third ink alone. Both the whole process and this part still have to name it as
    // before the change number rose.
    const auto part = library_->GetProcFac()->MakeProc(proc->GetName(), std::vector{2});
    EXPECT_EQ(proc->GetInkInfo()[2], inks[2]->GetInkInfo());
    EXPECT_THAT(part->GetInkInfo(), ElementsAre(inks[2]->GetInkInfo()));
    EXPECT_NE(proc->GetInkInfo()[0], other->GetInkInfo());
  }
}

TEST_F(InkProcess, PrintsTheSameOnAllThreads) {
  const auto lab = NewInk({50, 60, 40}, "lab"), spectral = NewMeasuredInk(0);
  // One process of spectra alone and one that mixes in an ink known by its Lab.
  for (const auto& inks : {NewMeasuredInks(), std::vector{spectral, lab}}) {
    const auto proc = NewProcess({.inks = inks});
    const int count = 2000;
    const auto device = ManyColours(count, static_cast<int>(inks.size()));
    const auto together = ToXYZ(*proc, device);
    std::vector<double> alone(together.size());
    // Prints the colours one by one into their places of the result. The comparison is exact, so a
    // colour may not depend on its neighbours or on how the row is divided up.
    for (int i = 0; i < count; ++i)
      EXPECT_EQ(proc->DoToXYZ(std::span(device).subspan(i * inks.size(), inks.size()),
                              std::span(alone).subspan(3 * i).first<3>(), {}),
                0);
    EXPECT_EQ(together, alone);
  }
}

TEST_F(InkProcess, FindsTheInksOfPrintedColours) {
  const std::vector all{Standard("Cyan"),   Standard("Magenta"), Standard("Yellow"), Standard("Black"),
                        Standard("Orange"), Standard("Green"),   Standard("Violet")};
  const struct {
    int inks;
    double black, mostInk;  // any seven inks together are darker than those that are ever used
    OverprintModel model = OverprintModel::Classic;
  } cases[] = {{1, 1, 1}, {3, 1, 3}, {4, 1, 4}, {4, 0.7, 4}, {4, 0, 4}, {4, 0, 4, OverprintModel::Generic},
               {7, 1, 2}};
  for (const auto& [inks, black, mostInk, model] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::tuple(inks, black, static_cast<int>(model))));
    // Black stands at index 3, so only processes with more than three inks can name it; the others
    // get -1.
    const auto proc = NewProcess(
        {.inks = {all.begin(), all.begin() + inks}, .kInk = inks > 3 ? 3 : -1, .overprintModel = model});
    TMap map = proc->MakeConversionMap(TQor::RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                       TQor::BlackGeneration::None);
    map.blackValue = black;
    // Carries the conversion map by address, so the map has to outlive the call. The limit on ink
    // keeps the test colours of seven inks to the sum of two solids, while the smaller processes
    // may use all they have.
    const Missed missed = PrintThereAndBack(*proc, {.map = &map}, mostInk);
    EXPECT_LT(missed.average, 0.5);
    EXPECT_LT(missed.nearlyWorst, 1.5);
    // The share of unprintable colours and the evenness of greys are checked for up to four inks
    // only.
    if (inks <= 4) {
      EXPECT_LT(missed.unprintable, 0.05);
      EXPECT_LT(LargestStepOfGreys(*proc, {}), 0.15);
    }
  }
}

// Such inks are colours of other processes, which have to be ready before all threads ask them.
TEST_F(InkProcess, FindsInksWithoutSpectra) {
  const std::vector inks{NewInk({55, -37, -50}, "lab"), NewInk({48, 74, -3}, "lab"),
                         NewInk({1, 0.1, 0, 1}, "ISOCoated_v2_eci.icc")};
  const auto proc = NewProcess({.inks = inks});
  // Three inks and three values of XYZ give 600 numbers for 200 colours either way, so one size
  // serves all the buffers.
  std::vector<double> any = ManyColours(200, 3), device(600), printed(600), again(600);
  for (double& value : any) value *= 90;
  ASSERT_EQ(proc->FromXYZ(any, device, {}, {}), 0);
  ASSERT_EQ(proc->ToXYZ(device, printed, {}), 0);
  // The first conversion starts from arbitrary XYZ up to 90, many of which these inks can't print.
  // What it printed is within their reach, so only the second round has to come back to the same
  // colour.
  ASSERT_EQ(proc->FromXYZ(printed, device, {}, {}), 0);
  ASSERT_EQ(proc->ToXYZ(device, again, {}), 0);
  EXPECT_THAT(again, Pointwise(testing::DoubleNear(1), printed));
}

TEST_F(InkProcess, FindsOnlyInksThatTheRequestAllows) {
  using TQor::CmykPolicy;
  const std::vector all{Standard("Cyan"),   Standard("Magenta"), Standard("Yellow"), Standard("Black"),
                        Standard("Orange"), Standard("Green"),   Standard("Violet")};
  const auto proc = NewProcess({.inks = all, .kInk = 3});
  std::vector<double> printed(7, 1.0), device(7), lab(3);
  // Orange at 90 percent and nothing else gives a colour for which orange is the natural choice.
  printed[4] = 0.1;
  ASSERT_EQ(proc->ToLab(printed, lab, {}), 0);
  // Orange is out when the mask drops index 4, when the policy asks for the four inks in any case,
  // or when they come near enough. A tolerance of 100 accepts their match, whereas 1 is too strict
  // for it and orange comes back.
  const struct {
    TProc::FromLabOptions request;
    bool usesOrange;
  } cases[] = {{{}, true},
               {{.limits = {.mask = {true, true, true, true, false, true, true}}}, false},
               {{.cmykPolicy = CmykPolicy::Always}, false},
               {{.cmykPolicy = CmykPolicy::WithinTolerance, .tolerance = 100}, false},
               {{.cmykPolicy = CmykPolicy::WithinTolerance, .tolerance = 1}, true}};
  for (const auto& [request, usesOrange] : cases) {
    ASSERT_EQ(proc->FromLab(lab, device, {}, request), 0);
    EXPECT_EQ(device[4] < 1, usesOrange) << testing::PrintToString(device);
  }

  const auto fourInks = NewProcess({.inks = {all.begin(), all.begin() + 4}, .kInk = 3});
  const std::vector dark{20.0, 0.0, 0.0};
  device.resize(4);
  // The same dark colour with the strongest black generation: black has to be used if the mask
  // allows it, and the mask has to win if it doesn't.
  for (const bool withBlack : {true, false}) {
    ASSERT_EQ(fourInks->FromLab(dark, device, {},
                                {.limits = {.mask = {true, true, true, withBlack}},
                                 .blackGeneration = TQor::BlackGeneration::Maximum}),
              0);
    EXPECT_EQ(device[3] < 1, withBlack);
  }
}

// No print of any inks is much nearer to a dark colour than what is found for it.
TEST_F(InkProcess, FindsTheNearestOfDarkColours) {
  constexpr int kPrints = 50'000, kColours = 300;
  const auto proc = NewProcess(
      {.inks = {Standard("Cyan"), Standard("Magenta"), Standard("Yellow"), Standard("Black")}, .kInk = 3});
  std::vector<double> prints(3 * kPrints), wanted, found(3 * kColours), device(4 * kColours);
  ASSERT_EQ(proc->ToLab(ManyColours(kPrints, 4), prints, {}), 0);
  const auto places = ManyColours(kColours, 3);
  // Spreads the first value of each colour, its lightness, from 0 to 45 and the other two from -45
  // to 45. A random 0.5 thus becomes 22.5 as lightness and 0 as one of the others.
  for (std::size_t i = 0; i < places.size(); ++i)
    wanted.push_back(i % 3 ? 90 * places[i] - 45 : 45 * places[i]);
  for (const auto black : {TQor::BlackGeneration::None, TQor::BlackGeneration::Maximum}) {
    ASSERT_EQ(proc->FromLab(wanted, device, {}, {.blackGeneration = black}), 0);
    ASSERT_EQ(proc->ToLab(device, found, {}), 0);
    double worst = 0;
    for (int i = 0; i < 3 * kColours; i += 3) {
      const auto missedBy = [&](const double* lab) {
        return std::hypot(lab[0] - wanted[i], lab[1] - wanted[i + 1], lab[2] - wanted[i + 2]);
      };
      double nearest = 1000;
      // Searches all random prints for the nearest one, as a measure that doesn't depend on the
      // conversion under test.
      for (int print = 0; print < 3 * kPrints; print += 3)
        nearest = std::min(nearest, missedBy(&prints[print]));
      // Counts only how much farther off the found colour is than the best random print. A colour
      // out of reach of the inks therefore does no harm, and a result better than all prints
      // leaves the worst at 0.
      worst = std::max(worst, missedBy(&found[i]) - nearest);
    }
    EXPECT_LT(worst, 1) << static_cast<int>(black);
  }
}

TEST_F(InkProcess, HasALightOfItsOwnUnlessAllIsSpectral) {
  const auto spectral = NewMeasuredInk(0), lab = NewInk({50, 60, 40}, "lab");
  const auto on = [](const InkHandle& ink) {
    return std::make_shared<TWFC>(std::make_shared<TBackground>(ink));
  };
  // A process of spectra alone names no light, even if one is given. One ink or background known
  // by a Lab is enough to tie it to a light: the given one, or D50 without any.
  const auto* const light = library_->GetIlluminant("CIE Illuminant D65");
  EXPECT_EQ(NewProcess({.inks = {spectral}, .illuminant = light})->GetHeader().illum, "");
  EXPECT_EQ(NewProcess({.inks = {spectral, lab}, .illuminant = light})->GetHeader().illum, light->GetName());
  EXPECT_EQ(NewProcess({.inks = {spectral}, .background = on(lab)})->GetHeader().illum, "CIE Illuminant D50");
}

TEST_F(InkProcess, KeepsItsPaperAndLightWithInksThatAreNoSpectra) {
  const auto measured = NewMeasuredInk(0), lab = NewInk({50, 60, 40}, "lab");
  // Four colours of two inks: bare paper, then half of the first ink, each without the second ink
  // and with a billionth of it.
  const std::vector<double> colours{1, 1, 1, 1 - 1e-9, 0.5, 1, 0.5, 1 - 1e-9};  // without and with a trace
  const auto paper = measured->GetWhiteXYZ(nullptr, nullptr, TQor::RenderingIntent::Absolute);
  std::vector<double> xyz(12);
  const auto proc = NewProcess({.inks = {measured, lab}});
  // Asks for another light, yet the paper must look as the measured ink tells it without one,
  // since the Lab ink can't follow a change of light.
  ASSERT_EQ(proc->ToXYZ(colours, xyz, {.illuminant = library_->GetIlluminant("CIE Illuminant A")}), 0);
  EXPECT_THAT(std::span(xyz).first(3), Pointwise(testing::DoubleNear(1e-9), *paper));
  // Compares each colour with the one after it, which differs by the trace alone: values 0 to 2
  // with 3 to 5, and 6 to 8 with 9 to 11. A jump would mean that the mere presence of an ink
  // changes the print.
  for (const std::size_t i : {0, 1, 2, 6, 7, 8}) EXPECT_NEAR(xyz[i], xyz[i + 3], 1e-5) << i;
  // With the Lab ink in front the paper must still be that of the measured one.
  EXPECT_THAT(ToXYZ(*NewProcess({.inks = {lab, measured}}), {1, 1}),
              Pointwise(testing::DoubleNear(1e-9), *paper));
}

// Each alone on the paper, whatever else the job prints: known by a Lab, by a spectrum, and measured in
// print.
TEST_F(InkProcess, InksKeepTheirColourWhereverTheyStand) {
  const auto database = library_->GetInkDatabase();
  for (const double opacity : {0, 1}) {
    std::vector<InkHandle> inks{database->NewColorInk("lab", std::array{60.0, 50.0, 20.0}, opacity),
                                database->NewInkByName("pms1000c", "Brick"), Standard("Green")};
    // Keeps the first order, because the list itself is sorted and permuted below and a failure
    // has to tell which ink it was.
    const std::vector<InkHandle> all = inks;
    // Prints one ink of the job at the given amount and leaves the others at 1, so a difference to
    // the ink in a job of its own comes from their presence only.
    const auto print = [&](const std::vector<InkHandle>& job, const InkHandle& ink, double free) {
      std::vector<double> device(job.size(), 1.0), lab(3);
      device[std::ranges::find(job, ink) - job.begin()] = free;
      EXPECT_EQ(NewProcess({.inks = job})->ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}),
                0);
      return lab;
    };
    // The permutations must start from the sorted order: the loop ends when the next one wraps
    // round to it, and any other start would skip the orders before.
    std::ranges::sort(inks);
    do {
      // Takes the first two and then all three inks of each order, so pairs are tried in both
      // orders too.
      for (std::size_t count = 2; count <= inks.size(); ++count) {
        const std::vector job(inks.begin(), inks.begin() + static_cast<int>(count));
        for (const InkHandle& ink : job)
          for (const double free : {0.0, 0.5})
            EXPECT_THAT(print(job, ink, free), Pointwise(testing::DoubleNear(2), print({ink}, ink, free)))
                << std::ranges::find(all, ink) - all.begin() << " of " << count;
      }
    } while (std::ranges::next_permutation(inks).found);
  }
}

TEST_F(InkProcess, FindsTheInksOfAPartWithoutTheOthers) {
  std::vector<InkHandle> inks;
  for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black", "Orange"})
    inks.push_back(Standard(name));
  // The part has the four inks without orange. The red is printed by the part itself, with 70
  // percent magenta and 90 percent yellow, so it is known to be within reach without orange.
  TProcPart part(NewProcess({.inks = inks, .kInk = 3}), std::vector{0, 1, 2, 3}, "part");
  // A red that the whole process prints with orange.
  const auto red = ToXYZ(part, {1, 0.3, 0.1, 1});
  std::vector<double> found(4), quality(1);
  ASSERT_EQ(part.FromXYZ(red, found, quality, {}), 0);
  // The amounts may differ from those that made the red; only the colour has to agree.
  EXPECT_THAT(ToXYZ(part, found), Pointwise(testing::DoubleNear(0.1), red));
  EXPECT_GE(quality[0], 0);
}

TEST_F(InkProcess, GivesItsSpectraToItsParts) {
  const auto whole = library_->GetProcFac()->MakeProc(
      {.inks = NewMeasuredInks(), .name = "whole", .overprintModel = OverprintModel::Generic});
  // The part lists its inks in an order of its own: its first is the third of the whole, its
  // second the first. Amounts of 0.5 and 0.2 therefore match 0.2, 1, 0.5, 1 in the whole, where
  // the inks left out stay at 1.
  const auto part = library_->GetProcFac()->MakeProc("whole", std::vector{2, 0});
  ASSERT_TRUE(part);
  EXPECT_TRUE(part->IsIlluminantIndependent());
  EXPECT_EQ(part->GetOverprintModel(), OverprintModel::Generic);
  const std::vector<double> device{0.5, 0.2};
  const auto measured = part->ToMeasurement(device, true);
  ASSERT_TRUE(measured);
  EXPECT_THAT(measured->GetUniformSpectrum(),
              testing::ElementsAreArray(
                  whole->ToMeasurement(std::vector{0.2, 1.0, 0.5, 1.0}, true)->GetUniformSpectrum()));
}

TEST_F(InkProcess, PrintsOnABackground) {
  const auto ground = NewInk(std::vector<double>(36, 0.3), "spec");
  const auto onGround = std::make_shared<TWFC>(std::make_shared<TBackground>(ground));
  const auto proc = NewProcess({.inks = NewMeasuredInks(), .background = onGround});
  const std::vector<double> bare(4, 1.0);
  std::array<double, 3> onPaper;
  const auto grey = ground->GetXYZ(nullptr, nullptr, TQor::RenderingIntent::Absolute);
  // Without ink the background has to show, not the paper that the inks were measured on.
  EXPECT_THAT(ToXYZ(*proc, bare), Pointwise(testing::DoubleNear(1e-9), *grey));
  ASSERT_EQ(proc->ToXYZVariantOneInit(bare, onPaper, {}), 0);
  // The second way to print must agree with a copy of the process, which shows the paper in place
  // of the background.
  EXPECT_THAT(onPaper, Pointwise(testing::DoubleNear(1e-9), ToXYZ(*proc->Copy("on paper"), bare)));
  EXPECT_EQ(proc->GetBackgroundColour(), ground->GetInkOnWhite());
}

// The constructor doesn't throw for such a model. The object exists and carries an error code,
// which the caller has to ask for.
TEST_F(InkProcess, RefusesAnOverprintModelThatItLacks) {
  EXPECT_EQ(
      NewProcess({.inks = NewMeasuredInks(), .overprintModel = OverprintModel::Gravure})->GetErrorCode(), 1);
}

TEST_F(InkProcess, ReadsStreams) {
  // One ink comes from a book and the other from none that is saved, so the stream has to bring
  // the second one along itself.
  const auto orange = Standard("Orange"), loose = NewMeasuredInk(1);
  const auto proc = NewProcess({.inks = {Standard("Cyan"), loose, Standard("Yellow"), orange}});
  std::ostringstream out;
  ASSERT_TRUE(proc->ForBinaryStream(out));
  const std::string bytes = out.str();

  std::vector<int> percents;
  std::istringstream in(bytes);
  TProcInk read(library_);
  ASSERT_TRUE(read.FromBinaryStream(in, [&](int percent) { percents.push_back(percent); }));
  // The four inks share the second half of the progress. After the first it stands at 50 + 50 / 4
  // = 62.5, which is cut to 62, and after the third at 87.5, cut to 87.
  EXPECT_THAT(std::span(percents).last(5), ElementsAre(50, 62, 75, 87, 100));
  EXPECT_TRUE(std::ranges::is_sorted(percents));
  const auto device = ManyColours(20, 4);
  EXPECT_THAT(ToXYZ(read, device), IsNearly(ToXYZ(*proc, device)));
  EXPECT_EQ(read.GetInks()[1]->GetBookName(), TLooseInks::kBook);
  EXPECT_EQ(read.GetInks()[3], orange);  // as the ink database has it

  // Changes a copy of the bytes. The text to replace must occur in them, otherwise replace throws
  // because find gave no position.
  const auto replaced = [&](const std::string& from, const std::string& to) {
    return std::string(bytes).replace(bytes.find(from), from.size(), to);
  };
  // The subtype may differ in case but not in name, the inks have to be there, and a stream that
  // lacks just its last three bytes counts as damaged too.
  const struct {
    std::string bytes;
    bool isSound;
  } cases[] = {
      {replaced("subtype inkproc ", "subtype InkProc "), true},
      {replaced("subtype inkproc ", "subtype partproc "), false},
      {replaced("inks ", "sink "), false},
      {bytes.substr(0, bytes.size() / 2), false},
      {bytes.substr(0, bytes.size() - 3), false},
  };
  for (const auto& [text, isSound] : cases) {
    std::istringstream stream(text);
    TProcInk other(library_);
    // Damage has to show in both places, in the state of the stream and in the error code of the
    // process.
    EXPECT_EQ(!other.FromBinaryStream(stream).fail(), isSound) << text.substr(0, 200);
    EXPECT_EQ(other.GetErrorCode() == 0, isSound) << text.substr(0, 200);
  }
}

TEST_F(InkProcess, TakesOtherInksAllOrNone) {
  const auto proc = NewProcess({.inks = {Standard("Cyan"), Standard("Magenta")}});
  const std::vector<double> solid{0, 1};
  const auto cyan = ToXYZ(*proc, solid);
  // The first ink exists and the second doesn't. The print after it must be unchanged, so no ink
  // may be replaced before all of them are found.
  EXPECT_EQ(proc->SetInks(std::vector<TQor::InkInfo>{{"process", "Yellow"}, {"process", "none"}}), -1);
  EXPECT_EQ(ToXYZ(*proc, solid), cyan);
  EXPECT_EQ(proc->SetInks(std::vector<TQor::InkInfo>{{"process", "Yellow"}, {"process", "Cyan"}}), 0);
  EXPECT_NE(ToXYZ(*proc, solid), cyan);
  EXPECT_EQ(proc->GetInks()[1], Standard("Cyan"));
}

TEST_F(InkProcess, TellsTheTintsAndTheOrderOfItsInks) {
  const auto three =
      NewProcess({.inks = {NewMeasuredInk(0), NewInk({50, 60, 40}, "lab"), NewMeasuredInk(3)}});
  // Tints are told as what stays free, from paper to solid, so the steps of 20 percent run from 1
  // down to 0. An ink known by one colour has no tints and gets an empty list, which keeps the
  // lists in step with the inks.
  EXPECT_THAT(three->DoGetGridCombinations(),
              ElementsAre(ElementsAre(1, 0.8, 0.6, 0.4, 0.2, 0), ElementsAre(),
                          ElementsAre(1, 0.8, 0.6, 0.4, 0.2, 0)));
  // One entry per ink: the black ink, last in the process, comes first with 0, then cyan with 1
  // and the Lab ink with 2.
  EXPECT_THAT(three->GetInkOrder(), ElementsAre(ElementsAre(1, 2, 0)));

  // Again one entry per ink, with black at 0 in each row. In the first six rows one of the other
  // three has a negative entry, -1 or -2, and the remaining two count on as 1 and 2. So 0, -1, 1,
  // 2 passes over cyan. The last row places all four.
  const auto four =
      NewProcess({.inks = {Standard("Black"), Standard("Cyan"), Standard("Magenta"), Standard("Yellow")}});
  EXPECT_THAT(four->GetInkOrder(),
              ElementsAre(ElementsAre(0, 1, 2, -1), ElementsAre(0, -1, 1, 2), ElementsAre(0, 1, -1, 2),
                          ElementsAre(0, -2, 1, 2), ElementsAre(0, 1, -2, 2), ElementsAre(0, 1, 2, -2),
                          ElementsAre(0, 1, 2, 3)));
}

}  // namespace
