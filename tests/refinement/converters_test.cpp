/*
 * Tests that converters built from refined colours print these as refined and behave well in
 * between. Colours plays the press: it computes what each combination of inks should become and
 * returns the pairs, from which Make builds and prepares a converter; Print then sends pixels
 * through it. Refined colours are compared byte for byte, whatever the layout of the image, while
 * colours between or beyond the patches get a small tolerance. Further tests cover charts that
 * can't be used, tone curves and the log.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "refinement/correction_sections.h"
#include "refinement/local_converter.h"
#include "refinement/refinement_converter.h"
#include "refinement/tprocrefinement.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Levels = std::vector<int>;

// Limits before the cast, which would otherwise wrap: 262.65 becomes 255 and not 7.
std::uint8_t Limited(double value) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

// Colours of a press that prints too little of each ink, and less where others print, too.
class Colours {
 public:
  // Adds a bow of up to 20 in the midtones and, where the ink prints at all, a hundredth of the
  // sum of the inks; an ink at none stays at none. In {10, 200, 35, 0} the sum is 245, so 10
  // becomes 10 + 2.46 + 2.45, rounded to 15.
  void Add(const Bytes& inks) {
    double sum = 0;
    for (const std::uint8_t ink : inks) sum += ink;
    Bytes printed;
    for (const std::uint8_t ink : inks)
      printed.push_back(Limited(ink + 20 * std::sin(ink / 255.0 * std::numbers::pi) + (ink ? sum / 100 : 0)));
    inks_.push_back(inks);
    printed_.push_back(std::move(printed));
  }

  // All combinations of the levels for the given inks, the others at none.
  void AddGrid(std::size_t inks, const std::vector<std::size_t>& varied, const std::vector<Levels>& levels) {
    Bytes colour(inks);
    // Calls itself once per varied ink and adds the colour when all are set. The levels at i
    // belong to the ink varied[i], not to ink i: for {4, 1, 2, 3} the first levels are those of
    // ink 4. All calls write to one buffer, which works because each sets its ink again before
    // going deeper.
    const auto add = [&](auto& add, std::size_t i) -> void {
      if (i == varied.size()) return Add(colour);
      for (const int level : levels[i]) {
        colour[varied[i]] = static_cast<std::uint8_t>(level);
        add(add, i + 1);
      }
    };
    add(add, 0);
  }

  // Keeps the order of adding, repeats included, so a number found in one result fits the next.
  std::vector<RefinedColour> Get() const {
    std::vector<RefinedColour> colours;
    for (std::size_t i = 0; i < inks_.size(); ++i) colours.push_back({inks_[i], printed_[i]});
    return colours;
  }

 private:
  std::vector<Bytes> inks_, printed_;
};

// As charts are made: fewer steps of the other inks where there is more black.
Colours FourInks() {
  Colours colours;
  // Each black comes with the levels that the three other inks take: 216 + 125 + 27 + 8 = 376
  // colours.
  for (const auto& [black, levels] : {std::pair{0, Levels{0, 25, 51, 102, 178, 255}},
                                      {51, {0, 51, 102, 178, 255}},
                                      {153, {0, 102, 255}},
                                      {255, {0, 255}}})
    colours.AddGrid(4, {0, 1, 2, 3}, {levels, levels, levels, {black}});
  return colours;
}

Colours SevenInks() {
  Colours colours;
  // Inks 4, 5 and 6 each take the place of ink 0, 1 or 2, so no patch has both inks of such a
  // pair. Colours that groups share, such as those of inks 2 and 3 alone, come up more than once,
  // with the same result each time.
  const Levels levels{0, 64, 128, 191, 255};
  for (const auto& group :
       std::vector<std::vector<std::size_t>>{{0, 1, 2, 3}, {4, 1, 2, 3}, {0, 5, 2, 3}, {0, 1, 6, 3}})
    colours.AddGrid(7, group, {levels, levels, levels, levels});
  return colours;
}

Colours SingleColours() {
  Colours colours;
  // The test of tone curves picks the second of these by its place, so new ones belong at the end.
  for (const Bytes& inks :
       {Bytes{0, 0, 0, 0}, {10, 200, 35, 0}, {101, 99, 3, 252}, {255, 255, 0, 255}, {52, 53, 54, 1}})
    colours.Add(inks);
  return colours;
}

class RefinementConverters : public testing::Test {
 protected:
  // Returns null both when no converter can be made and when preparing it fails, so a test has one
  // thing to check.
  std::shared_ptr<const LinkConverter> Make(const Colours& colours, bool isGlobal, ImageCurves curves) const {
    auto converter = MakeColourConverter(
        {.colours = colours.Get(), .inkSet = TQor::InkSet::CMYKOGV, .isGlobal = isGlobal}, std::move(curves));
    return converter && converter->Prepare() ? converter : nullptr;
  }
  // Takes the number of inks from the first colour, so there must be one.
  std::shared_ptr<const LinkConverter> Make(const Colours& colours, bool isGlobal = true) const {
    return Make(colours, isGlobal, ImageCurves::Plain(static_cast<int>(colours.Get()[0].inks.size())));
  }

  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
};

// Converts in place, on its own copy of the pixels. Input and output are the same planes: with
// four inks, plane 2 starts at byte 2 and moves on by 4. The bytes must be a multiple of the
// number of inks.
Bytes Print(const LinkConverter& converter, Bytes pixels, int inks) {
  const auto in = PlanesOf<const std::uint8_t>(pixels.data(), inks);
  converter.Convert({.in = in,
                     .inStep = inks,
                     .out = PlanesOf(pixels.data(), inks),
                     .outStep = inks,
                     .count = pixels.size() / inks});
  return pixels;
}

struct Case {
  const char* name;
  Colours colours;
  bool isGlobal;
};
std::vector<Case> AllKinds() {
  Colours one, two, three, blackFirst, six;
  one.AddGrid(1, {0}, {{0, 30, 120, 255}});
  two.AddGrid(2, {0, 1}, {{0, 80, 255}, {0, 40, 128, 255}});
  three.AddGrid(3, {0, 1, 2}, {{0, 80, 255}, {0, 50, 120, 255}, {0, 128, 255}});
  // The first ink does here what black does in FourInks: at 0 the others have four, four and three
  // levels, at 100 and 255 just three, three and two, which makes 48 + 36 colours.
  blackFirst.AddGrid(4, {0, 1, 2, 3}, {{0}, {0, 64, 128, 255}, {0, 85, 170, 255}, {0, 102, 255}});
  blackFirst.AddGrid(4, {0, 1, 2, 3}, {{100, 255}, {0, 128, 255}, {0, 170, 255}, {0, 255}});
  const Levels ends{0, 255}, levels{0, 128, 255};
  six.AddGrid(6, {0, 1, 2, 3, 4, 5}, {levels, ends, ends, ends, levels, ends});
  return {{"single colours", SingleColours(), false},
          {"one ink", one, true},
          {"two inks", two, true},
          {"three inks", three, true},
          {"four inks, black first, and other levels of each", blackFirst, true},
          {"four inks", FourInks(), true},
          {"six inks, all together", six, true},
          {"seven inks", SevenInks(), true}};
}

TEST_F(RefinementConverters, PrintColoursAsTheyWereRefined) {
  for (const auto& [name, colours, isGlobal] : AllKinds()) {
    SCOPED_TRACE(name);
    const auto converter = Make(colours, isGlobal);
    ASSERT_TRUE(converter);
    // Reports each missed colour by itself, so one run shows all of them.
    for (const auto& [number, printed] : FindMissedColours(*converter, colours.Get()))
      ADD_FAILURE() << testing::PrintToString(colours.Get()[number].inks) << " prints "
                    << testing::PrintToString(printed);
  }
}

// Planes or packed pixels, in place or not, with either code for no ink, in parts of any size.
TEST_F(RefinementConverters, GiveTheSameBytesForAnyImage) {
  constexpr int kPixels = 40000;
  // A fixed seed gives the same image in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const auto& [name, colours, isGlobal] : AllKinds()) {
    SCOPED_TRACE(name);
    const auto refined = colours.Get();
    const int inks = static_cast<int>(refined[0].inks.size());
    Bytes image;
    // Even pixels lie up to 4 steps from a refined colour in each ink, where single colours have
    // their effect; odd ones are random.
    for (int pixel = 0; pixel < kPixels; ++pixel)
      for (int ink = 0; ink < inks; ++ink)  // near a colour, or anywhere
        image.push_back(pixel % 2
                            ? static_cast<std::uint8_t>(random())
                            : Limited(refined[pixel % refined.size()].inks[ink] + double(random() % 9) - 4));
    const Bytes expected = Print(*Make(colours, isGlobal), image, inks);
    EXPECT_NE(expected, image);

    // Reversing the plain curves makes 255 the code for no ink, on the way in and out. With the
    // planes inverted to match, the result must be the same once it is inverted back.
    ImageCurves inverse = ImageCurves::Plain(inks);
    std::ranges::reverse(inverse.in);
    for (ByteCurve& curve : inverse.out) std::ranges::reverse(curve);
    Bytes planes(image.size()), printed(image.size());
    std::vector<const std::uint8_t*> in;
    std::vector<std::uint8_t*> out;
    for (int ink = 0; ink < inks; ++ink) {
      for (int pixel = 0; pixel < kPixels; ++pixel)
        planes[ink * kPixels + pixel] = 255 - image[pixel * inks + ink];
      in.push_back(&planes[ink * kPixels]);
      out.push_back(&printed[ink * kPixels]);
    }
    const auto converter = Make(colours, isGlobal, inverse);
    const LinkPixels pixels{.in = in, .inStep = 1, .out = out, .outStep = 1, .count = kPixels};
    // Parts of 1, 4, 13, 40 and more pixels, starting at 0, 1, 5, 18 and so on, so that they begin
    // and end at uneven places. The last one is cut at the end of the image.
    for (std::size_t first = 0, size = 1; first < kPixels; first += size, size = size * 3 + 1)
      converter->Convert(PartOfPixels(pixels, first, std::min<std::size_t>(first + size, kPixels)).Get());
    Bytes packed;
    for (int pixel = 0; pixel < kPixels; ++pixel)
      for (int ink = 0; ink < inks; ++ink) packed.push_back(255 - printed[ink * kPixels + pixel]);
    EXPECT_EQ(packed, expected);
  }
}

TEST_F(RefinementConverters, ChangeOnlyNeighboursOfSingleColours) {
  const Bytes refined{100, 100, 100, 0}, printed{110, 100, 90, 0};
  const RefinedColour colour{refined, printed};
  const auto converter = MakeLocalConverter({&colour, 1}, ImageCurves::Plain(4));
  ASSERT_TRUE(converter);
  // The refined colour moves by +10, 0 and -10. Two steps away 6 of the 10 are left, and five
  // steps away in any one ink nothing is, even if that ink is the one at 0.
  const struct {
    Bytes inks, printed;
  } cases[] = {{{100, 100, 100, 0}, {110, 100, 90, 0}},
               {{102, 100, 100, 0}, {108, 100, 94, 0}},
               {{105, 100, 100, 0}, {105, 100, 100, 0}},
               {{100, 95, 100, 0}, {100, 95, 100, 0}},
               {{100, 100, 100, 5}, {100, 100, 100, 5}}};
  for (const auto& [inks, expected] : cases) EXPECT_EQ(Print(*converter, inks, 4), expected);
}

TEST_F(RefinementConverters, TellWhatAChartLacks) {
  const Levels levels{0, 128, 255};
  // Each chart lacks one thing: ink 2 stops at 250, black is missing, three of seven inks are
  // missing, or two inks are printed but not together.
  Colours withoutSolid, withoutBlack, fourOfSeven, single, few;
  withoutSolid.AddGrid(2, {0, 1}, {levels, {0, 128, 250}});
  withoutBlack.AddGrid(4, {0, 1, 2}, {levels, levels, levels});
  fourOfSeven.AddGrid(7, {0, 1, 2, 3}, {levels, levels, levels, levels});
  single.AddGrid(2, {0}, {levels});
  single.AddGrid(2, {1}, {levels});
  // Four combinations and one more patch, which is the only one with the third ink. All inks are
  // thus solid somewhere, and what is left to complain about is the number of patches.
  few.AddGrid(3, {0, 1, 2}, {{0, 255}, {0, 255}, {0}});
  few.Add({255, 255, 255});
  const struct {
    Colours colours;
    TQor::InkSet inkSet;
    const char* lacks;
  } cases[] = {{withoutSolid, TQor::InkSet::DuoTone, "with solid ink 2"},
               {withoutBlack, TQor::InkSet::CMYK, "with solid Black"},
               {fourOfSeven, TQor::InkSet::CMYKOGV, "with solid Orange"},
               {fourOfSeven, TQor::InkSet::Unknown, "ink set"},
               {single, TQor::InkSet::DuoTone, "ink 1 and ink 2 print much together"},
               {few, TQor::InkSet::CMY, "5 patches where 6 are needed"}};
  for (const auto& [colours, inkSet, lacks] : cases) {
    std::string reason;
    EXPECT_TRUE(MakeCorrectionSections({.colours = colours.Get(), .inkSet = inkSet}, reason).empty());
    EXPECT_NE(reason.find(lacks), reason.npos) << reason;
  }
}

TEST_F(RefinementConverters, TellPatchesThatAreMissing) {
  Colours colours;
  const Levels levels{0, 51, 102, 153, 204, 255};
  // Leaves out the patches where cyan and black are both solid. The two colours tested below are
  // of this kind, and what they should print comes from the same formula, which the converter
  // hasn't been told.
  for (const int black : levels)
    for (const int cyan : levels)
      if (black < 255 || cyan < 255) colours.AddGrid(4, {0, 1, 2, 3}, {{cyan}, levels, levels, {black}});
  Colours missing;
  missing.Add({255, 255, 255, 255});
  missing.Add({255, 51, 153, 255});
  const auto converter = Make(colours);
  ASSERT_TRUE(converter);
  EXPECT_TRUE(FindMissedColours(*converter, colours.Get()).empty());
  for (const auto& [inks, expected, follows] : missing.Get()) {
    const Bytes printed = Print(*converter, {inks.begin(), inks.end()}, 4);
    for (std::size_t ink = 0; ink < 4; ++ink) EXPECT_NEAR(printed[ink], expected[ink], 3);
  }
}

// A press has no corners where a chart has levels.
TEST_F(RefinementConverters, FollowTheCourseBetweenTheLevelsOfAChart) {
  Colours chart, ramp;
  const Levels levels{0, 85, 170, 255};
  chart.AddGrid(4, {0, 1, 2, 3}, {levels, levels, levels, levels});
  for (int ink = 0; ink < 240; ++ink) ramp.Add({0, 0, 0, static_cast<std::uint8_t>(ink)});
  const auto converter = Make(chart);
  ASSERT_TRUE(converter);
  std::uint8_t before = 0;
  // Straight lines between the levels wouldn't do: 85 prints as 103 and 170 as 189, so 127 would
  // get 145, but the press prints 148, more than the 2 allowed. The curve also mustn't turn back
  // anywhere as the ink grows.
  for (const auto& [inks, expected, follows] : ramp.Get()) {
    const std::uint8_t printed = Print(*converter, {inks.begin(), inks.end()}, 4)[3];
    EXPECT_NEAR(printed, expected[3], 2) << "at " << int{inks[3]};
    EXPECT_GE(printed, before);
    before = printed;
  }
}

// Other inks stand in for more of an ink that is solid, and only there.
TEST_F(RefinementConverters, LeaveOtherInksAloneWhereThereCanBeMoreOfOne) {
  constexpr int kMore = 12, kInItsPlace = 60;
  const Levels levels{0, 85, 170, 255};
  Colours chart;
  chart.AddGrid(4, {0, 1, 2, 3}, std::vector(4, levels));
  for (const std::size_t light : {0, 3}) {
    std::vector<RefinedColour> colours = chart.Get();
    std::vector<Bytes> printed;
    for (const RefinedColour& colour : colours) {
      Bytes& inks = printed.emplace_back(colour.inks.begin(), colour.inks.end());
      // Where this ink is solid it can't grow by 12, so the others get 60 more instead. An even
      // blend from 170 to 255 would give them about 30 of that at 212; the check below allows 4.
      const bool isSolid = inks[light] == 255;
      for (std::size_t ink = 0; ink < inks.size(); ++ink)
        if (ink != light) inks[ink] = Limited(inks[ink] + (isSolid ? kInItsPlace : 0));
      inks[light] = Limited(inks[light] + (inks[light] > 0 ? kMore : 0));
    }
    for (std::size_t i = 0; i < colours.size(); ++i) colours[i].printed = printed[i];
    const auto converter = MakeColourConverter(
        {.colours = colours, .inkSet = TQor::InkSet::CMYK, .isGlobal = true}, ImageCurves::Plain(4));
    ASSERT_TRUE(converter);
    for (Bytes inks : {Bytes{85, 85, 85, 212}, {40, 120, 10, 205}, {0, 100, 128, 190}}) {
      // The colours are written with the high value last; this moves it to the ink under test.
      // With ink 3 the swap does nothing.
      std::swap(inks[light], inks[3]);
      const Bytes next = Print(*converter, inks, 4);
      for (std::size_t ink = 0; ink < inks.size(); ++ink)
        EXPECT_NEAR(next[ink], inks[ink] + (ink == light ? kMore : 0), 4) << testing::PrintToString(next);
    }
  }
}

// Builds of all five may be corrected in any way.
TEST_F(RefinementConverters, PrintColoursThatLackAnInkAsTheirLikeTell) {
  const Levels levels{0, 128, 255};
  Colours four, five;
  four.AddGrid(4, {0, 1, 2, 3}, std::vector(4, levels));
  five.AddGrid(5, {0, 1, 2, 3, 4}, std::vector(5, levels));
  const Bytes odd{200, 90, 40, 128, 230};
  std::vector<RefinedColour> colours = five.Get();
  // The odd result goes to the 32 builds that have all five inks. The others keep what the press
  // prints, which equals the chart of four inks wherever the fifth is at none.
  for (RefinedColour& colour : colours)
    if (std::ranges::min(colour.inks) > 0) colour.printed = odd;
  const auto ofFour = Make(four);
  const auto ofFive = MakeColourConverter({.colours = colours, .isGlobal = true}, ImageCurves::Plain(5));
  ASSERT_TRUE(ofFour && ofFive);
  for (Bytes inks : {Bytes{60, 60, 60, 60}, {200, 40, 90, 0}, {190, 190, 30, 220}}) {
    Bytes expected = Print(*ofFour, inks, 4);
    inks.push_back(0);
    expected.push_back(0);
    EXPECT_EQ(Print(*ofFive, inks, 5), expected);
  }
}

// From one group of inks to another, also where no group has the colour.
TEST_F(RefinementConverters, LeaveRampsBetweenGroupsOfInksWithoutSteps) {
  const auto converter = Make(SevenInks());
  ASSERT_TRUE(converter);
  // Along the first ramp inks 0 and 4 print together, which no group of SevenInks has, and the
  // last one ends with all seven solid.
  const struct {
    Bytes from, to;
  } ramps[] = {{{255, 100, 0, 0, 0, 0, 0}, {0, 100, 0, 0, 255, 0, 0}},
               {{200, 100, 50, 80, 0, 0, 0}, {0, 0, 50, 80, 200, 255, 0}},
               {{255, 255, 255, 0, 0, 0, 0}, {0, 0, 0, 0, 255, 255, 255}},
               {{0, 0, 0, 0, 0, 0, 0}, {255, 255, 255, 255, 255, 255, 255}}};
  for (const auto& [from, to] : ramps) {
    SCOPED_TRACE(testing::PrintToString(to));
    Bytes ramp;
    for (int step = 0; step <= 255; ++step)
      for (std::size_t ink = 0; ink < from.size(); ++ink)
        ramp.push_back(Limited(std::lerp(from[ink], to[ink], step / 255.0)));
    const Bytes printed = Print(*converter, ramp, 7);
    int steepest = 0;
    // Compares each ink with the same ink one pixel, or 7 bytes, earlier. The input moves by at
    // most about one level per step, so 4 leaves room for the correction but not for a jump.
    for (std::size_t i = 7; i < printed.size(); ++i)
      steepest = std::max(steepest, std::abs(printed[i] - printed[i - 7]));
    EXPECT_LE(steepest, 4);
  }
}

TEST_F(RefinementConverters, PrintToneCurvesAfterTheColours) {
  std::vector<double> identity, tooMuch;
  for (int percent = 0; percent <= 100; ++percent) {
    identity.push_back(percent);
    tooMuch.push_back(percent * 1.01);
  }
  const ByteCurve plain = ImageCurves::Plain(1).in;
  EXPECT_EQ(MakeToneTable(identity), plain);
  // The last entry would be 101 percent and has to stop at 255; 100 becomes 101.
  EXPECT_EQ(MakeToneTable(tooMuch)[255], 255);
  EXPECT_EQ(MakeToneTable(tooMuch)[100], 101);

  const Colours colours = SingleColours();
  ImageCurves curves = ImageCurves::Plain(4);
  curves.out[1] = MakeToneTable(tooMuch);
  const auto [inks, printed, follows] = colours.Get()[1];
  // The curve applies to the corrected value and not to the one that comes in: ink 1 goes from 200
  // to 215, and entry 215 of the curve is what gets printed.
  const Bytes expected{printed[0], curves.out[1][printed[1]], printed[2], printed[3]};
  EXPECT_EQ(Print(*Make(colours, false, curves), {inks.begin(), inks.end()}, 4), expected);
  EXPECT_EQ(Print(*MakeCurveConverter(curves), {9, 100, 7, 8}, 4), (Bytes{9, 101, 7, 8}));
}

// For people who wonder why a colour isn't printed as it was refined.
TEST_F(RefinementConverters, TellWhatTheyMissInALog) {
  const TemporaryFolder folder;
  // Names the folder for the log, so it has to be set before the refinement starts. It is unset
  // again below so that later tests in this process don't write there.
  setenv("ZEL_TMP", folder.Path().c_str(), 1);
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .isGlobal = false});
  refinement.InitForProfile("ISOCoated_v2_eci.icc", false, "", "");
  // Two samples that are close in cyan, about 153 and 150 of 255, and have the same aim.
  for (const double cyan : {0.6, 0.59}) refinement.Generate(std::vector{cyan, 1.0, 1.0, 1.0}, {50, 0, 0});
  EXPECT_TRUE(refinement.GetConverter(0, 255));
  unsetenv("ZEL_TMP");
  // Without a log the text is empty, and the checks fail instead of reading a missing value.
  const std::string log = ReadFile(folder.Path() / "initconvert_0.txt").value_or("");
  EXPECT_TRUE(
      log.starts_with("Initializing conversion for 2 samples\nConversions for pair 1: 2 conversions\n  1 - "))
      << log;
  EXPECT_NE(log.find("\nBad conversion for sample "), log.npos) << log;
}

}  // namespace
