/*
 * Checks the inks that the database makes itself: from measured wedges, from single colours, as
 * copies, on the paper of a process, and with the changes of a user. Measure prints a wedge with
 * the simulated press and hands its spectra to the database, and LabOf reads the solid of the
 * result. Most expectations come from the press or from the same ink before the change, so tests
 * read an ink first, let the database derive a new one and compare the two. The last test stores
 * such an ink in a book of its own.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "ink/database/tinkdatabase.h"
#include "ink/tinkmodification.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "support/press.h"
#include "support/sample_library.h"

namespace {

using testing::DoubleNear;
using testing::Optional;
using testing::Pointwise;
using TQor::InkInfo;
using enum TInk::RelativeTo;
using Lab = std::array<double, 3>;

constexpr const char* kUncoated = "Uncoated press.icc";

// The database is taken from the library, and the loose inks that the tests make go into its book
// "nonsaveable".
class MadeInks : public testing::Test {
 protected:
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const std::shared_ptr<TInkDatabase> inks_ = library_->GetInkDatabase();

  // A wedge on coated paper, from dark to light or in any other order.
  InkHandle Measure(const char* ink, std::vector<double> percentages, double opacity = 0) const {
    std::vector<ColourHandle> colours;
    for (const double percentage : percentages) {
      // Percentages count ink, while the press counts free paper, so 40 percent becomes 0.6 and
      // 100 percent becomes 0.
      const auto spectrum = Press(ink).Print(std::array{1 - percentage / 100});
      colours.push_back(cdbi_color_new(library_, spectrum, "spec"));
    }
    return inks_->AddMeasuredInkLW("nonsaveable", percentages, colours, opacity, "ignored");
  }
  // An ink without a Lab value gives three times -1. No real colour has a negative L*, so a
  // failure shows up as a wrong colour in the comparison and does not throw.
  static Lab LabOf(const InkHandle& ink) {
    return ink->GetLabValue(nullptr, nullptr, light).value_or(Lab{-1, -1, -1});
  }
};

auto IsNear(const Lab& expected, double tolerance) { return Pointwise(DoubleNear(tolerance), expected); }

TEST_F(MadeInks, MeasuredOnesTakeTintsInAnyOrder) {
  // The list starts in the middle on purpose. Solid and white must be found by their percentages,
  // 100 and 0, and not by their place.
  const auto ink = Measure("m", {40, 100, 0});
  ASSERT_TRUE(ink);
  EXPECT_EQ(ink->GetBookName(), "nonsaveable");
  EXPECT_TRUE(ink->IsSolidAndTintsInk());
  EXPECT_THAT(LabOf(ink), IsNear(Press("m").Lab(std::array{0.0}), 1e-6));
  EXPECT_THAT(ink->GetWhiteLab(nullptr, nullptr), Optional(IsNear(Press("m").Lab(std::array{1.0}), 1e-6)));
  EXPECT_EQ(ink->GetRealInk()->GetTints().size(), 3);

  // With a single tint, that tint is both the solid and the white. Without any tints there is
  // nothing to build from, and the result is null.
  const auto onlyPaper = Measure("m", {0});
  EXPECT_EQ(LabOf(onlyPaper), onlyPaper->GetWhiteLab(nullptr, nullptr));
  EXPECT_EQ(inks_->AddMeasuredInkLW("nonsaveable", {}, {}), nullptr);
}

TEST_F(MadeInks, TakeAnotherOpacity) {
  const auto cyan = Measure("c", {0, 40, 100});
  EXPECT_LT(cyan->GetOpacity(), 0.02);
  const auto opaque = inks_->NewChangedOpacity(*cyan, 0.6);
  // For an ink with tints, the opacity is worked out from the spectra on the different grounds, so
  // it comes back close to 0.6 but not exactly. The colour on white must stay identical.
  EXPECT_NEAR(opaque->GetRealInk()->GetOpacity(), 0.6, 0.02);
  EXPECT_EQ(opaque->GetRealInk()->GetTints().size(), 3);
  EXPECT_EQ(LabOf(opaque), LabOf(cyan));

  const auto lab = inks_->NewColorInk("lab", std::array{50.0, 20.0, -30.0}, 0.1);
  // An ink with a single colour just stores the number, so here the comparison is exact.
  EXPECT_EQ(inks_->NewChangedOpacity(*lab, 0.6)->GetOpacity(), 0.6);
  EXPECT_EQ(inks_->NewColorInk("No press", std::array{50.0}, 0), nullptr);
  // NaN fails every comparison, so a plain range check written the wrong way round would let it
  // pass.
  EXPECT_EQ(inks_->NewColorInk("lab", std::array{50.0, 20.0, -30.0}, std::nan("")), nullptr);
}

TEST_F(MadeInks, CopiesOfLooseInksAreInksOfTheirOwn) {
  const auto lab = inks_->NewColorInk("lab", std::array{50.0, 20.0, -30.0}, 0);
  // A copy of a loose ink needs a new name, since both lie in the same hidden book. The copy of an
  // ink from a real book keeps the identity of its source.
  EXPECT_NE(inks_->NewInkCopy(*lab)->GetName(), lab->GetName());
  const auto cyan = inks_->NewInkByName("process", "Cyan");
  EXPECT_EQ(inks_->NewInkCopy(*cyan)->GetInkInfo(), cyan->GetInkInfo());
}

TEST_F(MadeInks, LieOnThePaperOfAProcess) {
  const auto proc = library_->GetProcFac()->MakeProc(kUncoated);
  Lab paper;
  // All four inks at 1 print nothing, so this is the Lab of the bare paper.
  ASSERT_EQ(proc->ToLab(std::array{1.0, 1.0, 1.0, 1.0}, paper, {}), 0);
  for (const char* const name : {"c", "m", "y", "r", "g", "v"}) {
    const auto ink = Measure(name, {0, 40, 100});
    // The hue angle in degrees, from -180 to 180.
    const auto hue = [](const Lab& lab) { return std::atan2(lab[2], lab[1]) * 180 / std::numbers::pi; };
    const auto adjusted = inks_->AdjustInkWhitePointToProfile(*ink, *proc);
    ASSERT_TRUE(adjusted);
    EXPECT_THAT(adjusted->GetWhiteLab(nullptr, nullptr), Optional(IsNear(paper, 0.1)));
    // Hues wrap around, so the plain difference can mislead: 179 and -179 differ by 358, but
    // remainder turns that into -2, the true distance.
    EXPECT_LT(std::abs(std::remainder(hue(LabOf(adjusted)) - hue(LabOf(ink)), 360)), 5) << name;
    EXPECT_EQ(adjusted->GetRealInk()->GetTints().size(), 3);
  }
  const auto lab = inks_->NewColorInk("lab", std::array{50.0, 20.0, -30.0}, 0);
  // An ink known by one colour has no white of its own that could be moved. MakeInkOnProfilePaper
  // takes such an ink instead, gives it the paper and keeps its colour.
  EXPECT_EQ(inks_->AdjustInkWhitePointToProfile(*lab, *proc), nullptr);
  const auto printed = inks_->MakeInkOnProfilePaper(*lab, *proc);
  ASSERT_TRUE(printed);
  EXPECT_THAT(printed->GetWhiteLab(nullptr, nullptr), Optional(IsNear(paper, 0.1)));
  EXPECT_THAT(LabOf(printed), IsNear({50, 20, -30}, 0.1));
}

TEST_F(MadeInks, FollowWhatAUserChanged) {
  const InkInfo cyan("process", "Cyan");
  const Lab before = LabOf(inks_->NewInkByInfo(cyan));
  // Offsets are keyed by percentage of ink. The solid takes the one at 100, so L*, a* and b* move
  // by 3, -4 and 5, and the one at 50 does not add to it.
  const auto after = inks_->GetInk({.ink = cyan, .labOffsets = {{50, {1, 1, 1}}, {100, {3, -4, 5}}}});
  ASSERT_TRUE(after);
  EXPECT_THAT(LabOf(after), IsNear({before[0] + 3, before[1] - 4, before[2] + 5}, 0.01));
  EXPECT_EQ(inks_->GetInk({.ink = cyan, .opacity = 0.7})->GetOpacity(), 0.7);
  // An ink that is in no book cannot be changed, and the result is null.
  EXPECT_EQ(inks_->GetInk({.ink = {"process", "Pink"}}), nullptr);
}

TEST_F(MadeInks, KnownByOneColourFollowChangesOfTheirTints) {
  // The two offsets point in different directions, so mixing them up or using one for both would
  // be noticed.
  const Lab atHalf = {-5, 4, 0}, atSolid = {3, -6, 5};
  const std::pair<const char*, std::vector<double>> colours[] = {
      {"lab", {55, 60, 30}}, {"xyz", {25, 20, 8}}, {"spec", std::vector(36, 0.3)}};
  // Prints the ink alone through a process made for it, with free as the share of paper left: 0 is
  // the solid and 1 the paper. A lambda that returns a value cannot use ASSERT_EQ, hence
  // EXPECT_EQ.
  const auto print = [&](const InkHandle& ink, double free) {
    Lab lab;
    EXPECT_EQ(TProcInk(library_, {.inks = {ink}}).ToLab({{free}}, lab, {}), 0);
    return lab;
  };
  for (const auto& [process, values] : colours)
    for (const double opacity : {0.0, 0.6}) {
      const auto ink = inks_->NewColorInk(process, values, opacity);
      // The description names no ink; the one to change is passed as the second argument instead
      // of being looked up in a book.
      const auto changed = inks_->GetInk({.ink = {}, .labOffsets = {{50, atHalf}, {100, atSolid}}}, ink);
      ASSERT_TRUE(changed) << process;
      EXPECT_DOUBLE_EQ(changed->GetOpacity(), opacity);
      // Pairs each share of free paper with its offset. The paper at 1 must stay as it was, 0.5
      // belongs to the offset at 50 percent and 0 to that at 100.
      for (const auto& [free, offset] : {std::pair(1.0, Lab{}), {0.5, atHalf}, {0.0, atSolid}}) {
        Lab expected = print(ink, free);
        std::ranges::transform(expected, offset, expected.begin(), std::plus());
        EXPECT_THAT(print(changed, free), IsNear(expected, 0.2)) << process << " " << opacity << " " << free;
      }
    }
}

TEST_F(MadeInks, KnownByOneColourLookAsBeforeASmallChange) {
  const std::pair<const char*, std::vector<double>> colours[] = {{"lab", {55, 60, 30}},
                                                                 {"xyz", {25, 20, 8}},
                                                                 {"spec", std::vector(36, 0.3)},
                                                                 {"srgb.icc", {60, 120, 90}},
                                                                 {"ISOCoated_v2_eci.icc", {175, 0, 100, 20}}};
  // On the paper of a press.
  const auto cyan = inks_->NewInkByName("process", "Cyan");
  const auto print = [&](const InkHandle& ink, double free) {
    Lab lab;
    // Cyan stays at 1, which is unprinted. It takes part for its paper alone and adds no colour.
    EXPECT_EQ(TProcInk(library_, {.inks = {cyan, ink}}).ToLab({{1.0, free}}, lab, {}), 0);
    return lab;
  };
  for (const auto& [process, values] : colours) {
    const auto ink = inks_->NewColorInk(process, values, 0);
    // The shift of 0.1 lies well within the tolerance of 0.5. What the test catches is a jump
    // caused by changing the ink at all, also in the half tone, for which no offset is given.
    const auto changed = inks_->GetInk({.ink = {}, .labOffsets = {{100, {0.1, 0, 0}}}}, ink);
    ASSERT_TRUE(changed) << process;
    for (const double free : {0.0, 0.5})
      EXPECT_THAT(print(changed, free), IsNear(print(ink, free), 0.5)) << process << " " << free;
  }
}

TEST_F(MadeInks, LieOverOthersAsBeforeASmallChange) {
  const InkInfo green("ClassicColors", "Green");
  // A free share of 0.3 leaves a strong yellow under the ink, on which a wrong opacity shows more
  // than on white.
  const auto yellow = Press("y").Print(std::array{0.3});
  const auto printOnYellow = [&](const InkHandle& ink, double fraction) {
    Spectrum printed;
    // The curve is passed as a plain pointer. Its temporary owner lives until the end of the
    // statement, so Print still finds it valid.
    ink->GetRealInk()->GetLayer(fraction, ink->GetRealPit().get()).Print(yellow, printed);
    return printed;
  };
  const auto ink = inks_->NewInkByInfo(green),
             changed = inks_->GetInk({.ink = green, .labOffsets = {{50, {0.1, 0, 0}}, {100, {0.1, 0, 0}}}});
  // The values 0.3 and 0.8 lie away from the tones with offsets, so what is interpolated between
  // them is compared as well.
  for (const double fraction : {0.0, 0.3, 0.5, 0.8})
    EXPECT_THAT(printOnYellow(changed, fraction), Pointwise(DoubleNear(0.004), printOnYellow(ink, fraction)))
        << fraction;
}

TEST_F(MadeInks, KeepTheDotGainOfTheirBookWhenTheyChange) {
  // Without tints between paper and solid, which would show their own.
  const auto ink = Measure("c", {0, 100})->WithDescription({.book = "News", .printingTechnique = "news"});
  // Changing the opacity may take another way through the database than moving the colour, so both
  // cases are run. The curves are compared as pointers: an equal but newly made one would not do.
  for (const double opacity : {0.0, 0.5}) {
    const auto changed =
        inks_->GetInk({.ink = {}, .labOffsets = {{100, {0.1, 0, 0}}}, .opacity = opacity}, ink);
    ASSERT_TRUE(changed);
    EXPECT_EQ(changed->GetRealPit(), ink->GetRealPit()) << opacity;
  }
}

TEST_F(MadeInks, MeasuredOnesGoIntoBooks) {
  // The test makes a book, so it works on a copy of the sample library. The copy is declared first
  // and therefore goes last, after the library opened on it.
  const SampleCopy sample;
  const auto opened = TQor_Init(sample.root.string());
  const auto library = opened->Get();
  const auto inks = library->GetInkDatabase();
  ASSERT_TRUE(inks->CreateBook("My book", {1, 2, 2}, TQor::InkBookType::Local));
  std::vector<ColourHandle> colours;
  // The devices 1, 0.5 and 0 match the percentages 0, 50 and 100 passed below; both lists must
  // keep the same order.
  for (const double device : {1.0, 0.5, 0.0})
    colours.push_back(cdbi_color_new(library, Press("m").Print(std::array{device}), "spec"));
  const auto ink = inks->AddMeasuredInkLW("My book", std::array{0.0, 50.0, 100.0}, colours, 0, "Pink 2");
  ASSERT_TRUE(ink);
  EXPECT_EQ(ink->GetInkInfo(), InkInfo("My book", "Pink 2"));
  // The name is taken now, and a second ink under it is refused instead of replacing the first.
  EXPECT_EQ(inks->AddMeasuredInkLW("My book", std::array{0.0, 50.0, 100.0}, colours, 0, "Pink 2"), nullptr);

  // Its tints change, too, but for the paper.
  const auto changed =
      inks->GetInk({.ink = ink->GetInkInfo(), .labOffsets = {{50, {2, 0, 0}}, {100, {4, 0, 0}}}});
  ASSERT_TRUE(changed);
  // Tints are sorted by free paper, so index 0 is the solid and 2 the paper, although the wedge
  // was handed over the other way round. Each tint is wrapped in an ink of its own to get its L*.
  const auto lightness = [&](const InkHandle& i, std::size_t tint) {
    const TInk solid(library, {}, cdbi_color_new(library, i->GetRealInk()->GetTints()[tint].onWhite, "spec"));
    return (*solid.GetLabValue(nullptr, nullptr, light))[0];
  };
  // The solid takes the 4 given for 100 percent, the middle tint the 2 for 50 percent, and the
  // paper stays.
  EXPECT_NEAR(lightness(changed, 0) - lightness(ink, 0), 4, 0.01);
  EXPECT_NEAR(lightness(changed, 1) - lightness(ink, 1), 2, 0.01);
  EXPECT_NEAR(lightness(changed, 2) - lightness(ink, 2), 0, 0.01);
}

}  // namespace
