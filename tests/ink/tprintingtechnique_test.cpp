#include "ink/tprintingtechnique.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "ink/database/tinkdatabase.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/curves/tonecurve.h"
#include "platform/files/files.h"
#include "support/library_tree.h"

namespace {

constexpr double kPaper = 0.9, kGrey = 0.2, kBlack = 0.02;

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

// An ink that lets a tenth of the light through, and half of it in its only tint. Exponents tell how much
// stronger it does so on grey and on black.
struct Exponents {
  double onGrey, onBlack;
};
constexpr double kSolid = 0.1, kTint = 0.5, kFractionOfTint = 0.6;

InkHandle NewInk(const std::shared_ptr<TLibrary>& library, Exponents exponents, const char* book = "") {
  std::vector<TRealInk::Tint> tints;
  for (const auto& [fraction, through] : {std::pair{0.0, kSolid}, {kFractionOfTint, kTint}, {1.0, 1.0}})
    tints.push_back({fraction, Flat(kPaper * through), Flat(kGrey * std::pow(through, exponents.onGrey)),
                     Flat(kBlack * std::pow(through, exponents.onBlack))});
  return std::make_shared<TInk>(library, TInk::Description{.name = "Ink", .book = book},
                                TRealInk::Make(std::move(tints)));
}

// Of an ink that lets so much through, on others with that transmission. What it loses by them is less than
// what these take away themselves.
double GetTransmission(double alone, double exponent, double beneath) {
  const double loss = (exponent - 1) * std::log(alone), most = -std::log(beneath);
  return alone * std::exp(loss > 0 ? loss * most / (loss + most) : loss);
}

// All inks of the technique, on a ground that has so much ink already.
Spectrum PrintOn(double ground, const TPrintingTechnique& technique, const std::vector<double>& device,
                 int ink = 0) {
  TPrintingTechnique::Sheet sheet{Flat(ground), ink};
  for (std::size_t i = 0; i < device.size(); ++i) technique.Print(i, device[i], Flat(ground), sheet);
  return sheet.printed;
}

// With which the second ink prints on the solid of the first.
double FindExponentOnSolid(const InkHandle& ink) {
  const Spectrum printed = PrintOn(kPaper, *TPrintingTechnique::Make(std::array{ink, ink}), {0, 0});
  const double found = std::log(printed[20] / (kPaper * kSolid)) / std::log(kSolid);
  return found < 1 ? 2 - 1 / found : found;
}

}  // namespace

TEST(TPrintingTechnique, FiltersByHowMuchInkLiesBeneath) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto ink = NewInk(opened->Get(), {.onGrey = 0.7, .onBlack = 0.6});
  const auto technique = TPrintingTechnique::Make(std::array{ink, ink});
  ASSERT_TRUE(technique);
  struct {
    double first, second;
    int ground;
    double exponent;
  } cases[] = {
      {1, 0, 0, 1},                      // nothing lies beneath
      {0, 0, 0, 0.7 - 0.1 * 26 / 128},   // 153 of 255 is the most that counts
      {0.5, 0, 0, 0.7 - 0.1 * 1 / 128},  // 128: just above grey
      {0.6, 0, 0, 1 - 0.3 * 102 / 127},
      {0.9, 0, 0, 1 - 0.3 * 25 / 127},      // a trace has next to no effect
      {0.6, 0, 128, 0.7 - 0.1 * 26 / 128},  // the ground has ink of its own
      {0.6, 0, 510, 0.7 - 0.1 * 26 / 128},
      {1, 0, 128, 1},
      {0, kFractionOfTint, 0, 0.7 - 0.1 * 26 / 128},
      {0, 0.8, 0, 1 - (0.3 + 0.1 * 26 / 128) / 2},  // half the lightest tint: half the effect
  };
  for (const auto& [first, second, ground, exponent] : cases) {
    const auto through = [&](double device) { return PrintOn(kPaper, *technique, {device})[20] / kPaper; };
    const Spectrum printed = PrintOn(0.5, *technique, {first, second}, ground);
    const double beneath = through(first);
    EXPECT_NEAR(printed[20], 0.5 * beneath * GetTransmission(through(second), exponent, beneath), 1e-12)
        << first << " " << second << " " << ground;
  }
}

TEST(TPrintingTechnique, PrintsOpaqueInksInTheirOwnColour) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto dark = std::make_shared<TInk>(
      opened->Get(), TInk::Description{.opacity = 1},
      TRealInk::Make({{0, Flat(0.1), Flat(0.1), Flat(0.1)}, {1, Flat(0.9), Flat(0.2), Flat(0.02)}}));
  const auto technique = TPrintingTechnique::Make({&dark, 1});
  for (const double ground : {0.9, 0.02})
    for (const double free : {1.0, 0.8, 0.2, 0.0})
      EXPECT_NEAR(PrintOn(ground, *technique, {free})[20], free * ground + (1 - free) * 0.1, 1e-9)
          << free << " on " << ground;
}

// Orange, red and pink ones send back more light than the paper beyond 590 nm.
TEST(TPrintingTechnique, PrintsNeonInksAsBrightAsMeasured) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  constexpr double kNeon = 1.4;
  const auto neon = std::make_shared<TInk>(
      opened->Get(), TInk::Description(),
      TRealInk::Make({{0, Flat(kNeon), Flat(0.5), Flat(0.3)}, {1, Flat(kPaper), Flat(kGrey), Flat(kBlack)}}));
  for (const double value : PrintOn(kPaper, *TPrintingTechnique::Make({&neon, 1}), {0}))
    EXPECT_NEAR(value, kNeon, 1e-9);
}

TEST(TPrintingTechnique, PrintsTintsByTheDotGainWhereNoneWereMeasured) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto solid =
      TRealInk::Make({{0, Flat(0.1), Flat(0.05), Flat(0.01)}, {1, Flat(0.9), Flat(0.2), Flat(0.02)}});
  const auto gain = std::make_shared<const TPit>(MakeToneCurve({.pairs = {{40, 60}}}));
  const auto ink = std::make_shared<TInk>(opened->Get(), TInk::Description(), solid, gain);
  EXPECT_NEAR(PrintOn(0.9, *TPrintingTechnique::Make({&ink, 1}), {0.6})[20], 0.6 * 0.1 + 0.4 * 0.9, 1e-9);
}

TEST(TPrintingTechnique, KnowsMoreOfInksThatAreListed) {
  const LibraryTree tree;
  std::ostringstream list;
  const auto add = [&](double solid, const char* exponents) {
    list << "1 \t";
    for (int i = 0; i < TSpectrum::kCount; ++i) list << solid << " \t";
    list << "Some ink\n" << exponents << " \tIAR: min,mid,max \n";
  };
  const double solid = kPaper * kSolid;
  add(solid + 0.2, "1.00000 \t1.00000 \t1.00000");
  add(solid + 0.029, "0.80000 \t0.80000 \t0.80000");
  fs::create_directories(tree.root / "r/pit");
  ASSERT_TRUE(SaveFile(tree.root / "r/pit/IARdata.txt", list.str()));
  const auto opened = tree.Open();
  const auto library = opened->Get();
  EXPECT_NEAR(FindExponentOnSolid(NewInk(library, {1, 1})), 0.8, 1e-12);

  // One that is less similar counts for inks of colour libraries alone, within limits.
  list.str("");
  add(solid + 0.031, "9.00000 \t9.00000 \t9.00000");
  ASSERT_TRUE(SaveFile(tree.root / "r/pit/IARdata.txt", list.str()));
  EXPECT_NEAR(FindExponentOnSolid(NewInk(library, {1, 1})), 1, 1e-12);
  ASSERT_TRUE(library->GetInkDatabase()->CreateBook("Guide", {1, 1, 1}, TQor::InkBookType::ColourLibrary));
  EXPECT_NEAR(FindExponentOnSolid(NewInk(library, {1, 1}, "Guide")), 1.1 + 0.4 * 26 / 128, 1e-12);
}

TEST(TPrintingTechnique, NeedsTints) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto library = opened->Get();
  const auto solidAlone =
      std::make_shared<TInk>(library, TInk::Description(), cdbi_color_new(library, Flat(0.5), "spec"));
  EXPECT_EQ(TPrintingTechnique::Make(std::array<InkHandle, 2>{solidAlone}), nullptr);
  EXPECT_NE(TPrintingTechnique::Make(std::vector(25, NewInk(library, {1, 1}))), nullptr);
}
