/*
 * Ink limitations are built from plain values and turned into limiters, which then convert single
 * colours or whole images. Single colours are checked in percent against known results, and those
 * same conversions serve as the measure for images of bytes. Further tests change one value at a
 * time to see that a limiter is refused, and let several threads share one limiter.
 */
#include "inklimit/ink_limiter.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <random>
#include <thread>

#include "support/press.h"

namespace {

using Percent = std::vector<double>;
using QorInkLimit::Step;
using ::testing::ElementsAreArray;
using ::testing::Pointwise;

// An ink limitation of so many inks that changes nothing.
InkLimitValues Open(int inks, Step step) {
  return {.version = 6, .step = step, .singleLimits = std::vector<double>(inks, 1.0)};
}

// Converts in place with 1 as no ink, so 40 percent goes in as 0.6, and comes back as percent. The
// limiter is used without a check, so the values must be ones that Make accepts.
Percent Limit(const InkLimitValues& values, Percent inks) {
  for (double& ink : inks) ink = 1 - ink / 100;
  InkLimiter::Make(values)->Convert(inks, inks);
  for (double& ink : inks) ink = (1 - ink) * 100;
  return inks;
}

// Pointwise hands over pairs, and the tolerance is 0.05 of a percent of ink.
MATCHER(IsAbout, "") { return std::abs(std::get<0>(arg) - std::get<1>(arg)) < 0.05; }

// The entries are spread evenly from 0 to 100 percent, so their distance depends on the size. With
// 101 entries and a power of 2, entry 50 holds 100 * 0.5 * 0.5 = 25.
std::vector<double> CurveOf(int size, double power) {
  std::vector<double> curve(size);
  for (int i = 0; i < size; ++i) curve[i] = 100 * std::pow(i / (size - 1.0), power);
  return curve;
}

TEST(InkLimiter, LimitsSingleInksAndKeepsGreysNeutral) {
  InkLimitValues values = Open(5, Step::SingleInks);
  values.singleLimits = {0.8, 0.9, 0.7, 0.95, 0.6};
  // An ink alone is multiplied by its limit, as 50 * 0.6 = 30. For the grey of 60 each, that would
  // be 48, 54 and 42, which shifts its hue, so the first and third are lifted towards the 0.9 of
  // the second.
  struct {
    Percent in, out;
  } cases[] = {
      {{0, 0, 0, 0, 0}, {0, 0, 0, 0, 0}},
      {{100, 0, 0, 0, 0}, {80, 0, 0, 0, 0}},
      {{0, 0, 100, 0, 50}, {0, 0, 70, 0, 30}},
      {{0, 0, 0, 100, 0}, {0, 0, 0, 95, 0}},
      // All three come close to the largest limit.
      {{60, 60, 60, 100, 0}, {52.24, 54, 50.47, 95, 0}},
  };
  for (const auto& [in, out] : cases) EXPECT_THAT(Limit(values, in), Pointwise(IsAbout(), out));
}

TEST(InkLimiter, ReadsCurvesOfAnyLengthAtTheirPercent) {
  // Entry 99 is 99 percent in a curve of 101 entries but 100 percent in one of 100, so the entry
  // must be found from the length.
  for (const int size : {100, 101}) {
    InkLimitValues values = Open(4, Step::Tones);
    values.curves.assign(4, CurveOf(size, 1));
    EXPECT_THAT(Limit(values, {99, 37, 0.5, 100}), Pointwise(IsAbout(), Percent{99, 37, 0.5, 100}));
    values.curves = {CurveOf(size, 1), CurveOf(size, 1), CurveOf(size, 2), CurveOf(size, 2)};
    EXPECT_THAT(Limit(values, {0, 0, 100, 50}), Pointwise(IsAbout(), Percent{0, 0, 100, 25})) << size;
    // The curves belong to a later step. Back at the first one they must be ignored, and 50 stays
    // 50 instead of 25.
    values.step = Step::SingleInks;
    EXPECT_THAT(Limit(values, {0, 0, 0, 50}), Pointwise(IsAbout(), Percent{0, 0, 0, 50}));
  }
}

TEST(InkLimiter, RefusesWhatIsOutOfRange) {
  // Starts from values that are accepted and applies one change, so a refusal can only come from
  // that change. The unchanged values are tried first to prove it.
  const auto wrong = [](auto change) {
    InkLimitValues values = Open(4, Step::TotalInk);
    values.curves.assign(4, CurveOf(100, 1));
    change(values);
    return InkLimiter::Make(values) == nullptr;
  };
  // Comparisons with NaN are false, so a check for too small or too large alone would let it pass.
  const double noNumber = std::numeric_limits<double>::quiet_NaN();
  EXPECT_FALSE(wrong([](InkLimitValues&) {}));
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.step = Step::None; }));
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.total = 99; }));
  EXPECT_TRUE(wrong([&](InkLimitValues& values) { values.total = noNumber; }));
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.singleLimits[2] = 1.1; }));
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.singleLimits.resize(9); }));
  // One curve is now shorter than the other three.
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.curves[3].pop_back(); }));
  EXPECT_TRUE(wrong([&](InkLimitValues& values) { values.curves[1][7] = noNumber; }));
  EXPECT_TRUE(wrong([](InkLimitValues& values) { values.reach.emplace(); }));
}

// Bytes of any inks, a pixel behind the other.
std::vector<std::uint8_t> RandomPixels(std::size_t count, int inks) {
  // The fixed seed gives the same bytes in each run.
  std::mt19937 random(1);
  std::vector<std::uint8_t> pixels(count * inks);
  for (auto& byte : pixels) byte = static_cast<std::uint8_t>(random());
  return pixels;
}

int ConvertPixels(const InkLimiter& limiter, std::span<const std::uint8_t> in, std::span<std::uint8_t> out,
                  int planes, const InkLimiter::Encoding& encoding = {}) {
  // The pixels lie interleaved, so a step of as many bytes as there are planes leads to the next
  // value of the same ink.
  const auto from = PlanesOf(in.data(), planes);
  const auto to = PlanesOf(out.data(), planes);
  return limiter.Convert(
      {.in = from, .inStep = planes, .out = to, .outStep = planes, .count = in.size() / planes}, encoding);
}

TEST(InkLimiter, ReadsAndWritesBytesAsTheyAreMeant) {
  InkLimitValues values = Open(4, Step::SingleInks);
  values.singleLimits.assign(4, 0.6);
  values.white = 0.8;
  const auto limiter = InkLimiter::Make(values);
  // The value 77 fills the output beforehand and so shows which bytes were left alone.
  const std::uint8_t solid = 255, paper = 0, kept = 77;
  // With a limit of 0.6, solid ink becomes 255 * 0.6 = 153 where no ink is 0, and 255 - 153 = 102
  // where no ink is 255. White has a limit of its own, 255 * 0.8 = 204. In a range up to 200, a
  // 255 counts as solid and gives 60. A plane that holds neither an ink nor white is copied,
  // except where an order of inks is given: then it is not written.
  struct {
    const char* what;
    InkLimiter::Encoding encoding;
    std::vector<std::uint8_t> in, out;
  } cases[] = {
      {"no ink is 255", {}, {0, 255, 155, 0, 1}, {102, 255, 195, 102, 1}},
      {"no ink is 0", {0, 255, 0, 255}, {solid, paper, 100, solid, 9}, {153, 0, 60, 153, 9}},
      {"one in, the other out", {0, 255, 255, 0}, {solid, paper, 100, solid, 9}, {102, 255, 195, 102, 9}},
      {"only a part of the range", {0, 200, 0, 100}, {200, 0, 100, 255, 9}, {60, 0, 30, 60, 9}},
      {"inks in any order", {0, 255, 0, 255, {3, 4, -1, 0}}, {100, 9, 9, 50, 200}, {60, kept, kept, 30, 120}},
      {"white behind the inks", {0, 255, 0, 255, {}, 4}, {0, 0, 0, 0, solid}, {0, 0, 0, 0, 204}},
      {"white in the place of an ink", {0, 255, 0, 255, {}, 1}, {solid, solid, 0, 0, 9}, {153, 204, 0, 0, 9}},
  };
  for (const auto& [what, encoding, in, out] : cases) {
    std::vector<std::uint8_t> converted(5, kept), inPlace = in;
    EXPECT_EQ(ConvertPixels(*limiter, in, converted, 5, encoding), 0) << what;
    EXPECT_THAT(converted, ElementsAreArray(out)) << what;
    ConvertPixels(*limiter, inPlace, inPlace, 5, encoding);
    // In place, a plane that is not written keeps its input, where the separate output still shows
    // 77.
    for (int plane = 0; plane < 5; ++plane)
      EXPECT_EQ(inPlace[plane], out[plane] == kept ? in[plane] : out[plane]) << what << ", in place";
  }
}

TEST(InkLimiter, ConvertsImagesAsSingleColoursFromAnyThread) {
  constexpr int kInks = 7;
  InkLimitValues values = Open(kInks, Step::TotalInk);
  values.total = 260;
  values.singleLimits = {0.9, 0.95, 1, 0.95, 0.8, 1, 1};
  values.curves.assign(kInks, CurveOf(100, 1.2));
  const auto limiter = InkLimiter::Make(values);
  const std::vector<std::uint8_t> image = RandomPixels(50'000, kInks);
  std::vector<std::uint8_t> expected;
  // The conversion of one colour in floating point sets the standard, rounded to the nearest byte,
  // and the image must match it exactly.
  for (std::size_t pixel = 0; pixel < image.size(); pixel += kInks) {
    std::array<double, kInks> inks;
    for (int ink = 0; ink < kInks; ++ink) inks[ink] = image[pixel + ink] / 255.0;
    limiter->Convert(inks, inks);
    for (const double ink : inks) expected.push_back(static_cast<std::uint8_t>(std::floor(ink * 255 + 0.5)));
  }

  std::vector<std::vector<std::uint8_t>> images(8, image);
  {
    // The threads join when this block ends, so the images are finished before they are compared.
    std::vector<std::jthread> threads;
    for (auto& copy : images)
      threads.emplace_back([&] {
        // Another ink limitation in between must not leave its colours.
        std::vector<std::uint8_t> other = image;
        ConvertPixels(*InkLimiter::Make(Open(kInks, Step::SingleInks)), other, other, kInks);
        ConvertPixels(*limiter, copy, copy, kInks);
      });
  }
  for (const auto& converted : images) EXPECT_TRUE(converted == expected);
}

}  // namespace
