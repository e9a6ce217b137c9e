/*
 * Runs ink amounts through InkLimiter and checks total ink, smoothness and exact results. Limit
 * turns bytes into device values, converts them and turns them back, while Print gives the Lab
 * colour of such bytes on a Press, so the tests can judge both the amount of ink and its look. The
 * random tests seed their generator with 1, so a failing colour comes up again in the next run.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "inklimit/ink_limiter.h"
#include "support/press.h"

namespace {

using Bytes = std::vector<int>;  // 0 for no ink and 255 for solid

// Single limits are fractions with 1.0 for solid, but total and secondaries are percentages, so a
// total of 400 has room for four solids.
InkLimitValues Total(int inks, double total, double secondaries = 200) {
  return {.version = 6,
          .step = QorInkLimit::Step::TotalInk,
          .singleLimits = std::vector<double>(inks, 1.0),
          .total = total,
          .secondaries = secondaries};
}

// Device values run against ink: 0 becomes 1.0, 51 becomes 0.8 and 255 becomes 0.0. Convert reads
// and writes the same vector here, and rounding back to bytes can shift each ink by half a step.
Bytes Limit(const InkLimiter& limiter, const Bytes& inks) {
  std::vector<double> device(inks.size());
  std::ranges::transform(inks, device.begin(), [](int ink) { return 1 - ink / 255.0; });
  limiter.Convert(device, device);
  Bytes limited(inks.size());
  std::ranges::transform(device, limited.begin(),
                         [](double value) { return std::lround((1 - value) * 255); });
  return limited;
}

std::array<double, 3> Print(const Press& press, const Bytes& inks) {
  std::vector<double> device(inks.size());
  std::ranges::transform(inks, device.begin(), [](int ink) { return 1 - ink / 255.0; });
  return press.Lab(device);
}

double Difference(const std::array<double, 3>& a, const std::array<double, 3>& b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// Greys, mostly where black begins to replace them, two inks alone, and any.
Bytes AnyColour(std::mt19937& random, int inks) {
  // Needs at least four inks, because index 3 is written as black.
  Bytes colour(inks);
  for (int& ink : colour) ink = static_cast<int>(random() % 255);
  const auto grey = static_cast<int>(random() % 255);
  switch (random() % 3) {
    case 0:
      colour[random() % 3] = colour[3] = 0;
      break;
    case 1:
      // The random part is 0 to 31 less 16, so each of the three inks stays within -16 and +15 of
      // the common grey.
      for (int ink = 0; ink < 3; ++ink) colour[ink] = std::clamp(grey + colour[ink] / 8 - 16, 0, 254);
      // Black and the smallest of the three inks add up to 255, such as 55 and 200. One time in
      // four black keeps its random value instead.
      if (random() % 4) colour[3] = std::max(0, 255 - *std::min_element(colour.begin(), colour.begin() + 3));
      break;
    default:
      break;
  }
  return colour;
}

TEST(TotalInk, HoldsItsLimitWithoutJumps) {
  const Press press("cmyk", {.gain = 0.15});
  struct {
    double total, secondaries, mostChange;
  } cases[] = {{220, 200, 1.5}, {260, 200, 1.5}, {285, 200, 1.5}, {300, 200, 1.5},
               {350, 200, 1.5}, {400, 200, 1.5}, {400, 150, 3},   {285, 150, 3}};
  for (const auto& [total, secondaries, mostChange] : cases) {
    InkLimitValues values = Total(4, total, secondaries);
    values.singleLimits = {0.9, 1, 0.95, 0.95};
    const auto limiter = InkLimiter::Make(values);
    std::mt19937 random(1);
    double most = 0, change = 0;
    for (int i = 0; i < 20'000; ++i) {
      Bytes inks = AnyColour(random, 4);
      const Bytes limited = Limit(*limiter, inks);
      most = std::max(most, std::accumulate(limited.begin(), limited.end(), 0) / 2.55);
      EXPECT_GE(std::ranges::min(limited), 0);
      // One ink grows by one step of 255. If the limiter had a jump, the two printed colours would
      // lie further apart than mostChange.
      ++inks[random() % 4];
      change = std::max(change, Difference(Print(press, limited), Print(press, Limit(*limiter, inks))));
    }
    // Rounding can add half a step for each of the four inks, 4 * 0.5 / 2.55 or about 0.78 %.
    EXPECT_LE(most, total + 4 * 0.5 / 2.55);
    EXPECT_LE(change, mostChange) << total << " %, secondaries " << secondaries << " %";
  }
}

TEST(TotalInk, PrintsGreysDarkerWithMoreInk) {
  constexpr double kRounding = 0.2;
  const Press press("cmyk", {.gain = 0.15});
  for (const double total : {220, 285, 300, 400}) {
    const auto limiter = InkLimiter::Make(Total(4, total));
    for (int black = 0; black < 256; black += 15) {
      // Each black level starts again from 100, then every grey is held against the one before it.
      // The tolerance covers limited inks that round to whole bytes.
      double lightness = 100;
      for (int grey = 0; grey < 256; ++grey) {
        const double next = Print(press, Limit(*limiter, {grey, grey, grey, black}))[0];
        EXPECT_LE(next, lightness + kRounding) << total << " %, grey " << grey << ", black " << black;
        lightness = next;
      }
    }
  }
}

TEST(TotalInk, LeavesExtraInksTheirPlace) {
  for (const double total : {110, 150, 260, 285, 320, 350})
    for (const double limit : {1.0, 0.8}) {
      InkLimitValues values = Total(7, total);
      std::fill(values.singleLimits.begin() + 4, values.singleLimits.end(), limit);
      const auto limiter = InkLimiter::Make(values);
      std::mt19937 random(1);
      int mostBlack = 0, least = 255;
      double most = 0;
      for (int i = 0; i < 10'000; ++i) {
        Bytes inks = AnyColour(random, 7);
        // Every other colour has no extra ink, so the step below takes ink 4 from 0 to 1 and shows
        // whether black jumps when an extra ink first appears.
        if (i % 2) inks[4] = inks[5] = inks[6] = 0;
        const Bytes limited = Limit(*limiter, inks);
        most = std::max(most, std::accumulate(limited.begin(), limited.end(), 0) / 2.55);
        least = std::min(least, std::ranges::min(limited));
        ++inks[4];
        mostBlack = std::max(mostBlack, std::abs(limited[3] - Limit(*limiter, inks)[3]));
      }
      EXPECT_LE(mostBlack, 2) << total << " %, extra inks up to " << limit;
      EXPECT_GE(least, 0) << total;
      EXPECT_LE(most, total + 7 * 0.5 / 2.55) << total << " %, extra inks up to " << limit;
    }
}

// Two solids come out at 210, about 165 % together, so the 150 is not a plain cap on their sum.
// Black at 40 eases the cut to 233, black at 80 lifts it, and a third solid ink escapes it too.
TEST(TotalInk, LimitsSecondariesOnlyWithoutBlack) {
  const auto limiter = InkLimiter::Make(Total(4, 400, 150));
  struct {
    Bytes in, out;
  } cases[] = {
      {{255, 255, 0, 0}, {210, 210, 0, 0}},  // two solids lose a little more than a sixth
      {{255, 255, 0, 40}, {233, 233, 0, 40}},   {{255, 255, 0, 80}, {255, 255, 0, 80}},
      {{255, 0, 0, 0}, {255, 0, 0, 0}},         {{3, 255, 0, 0}, {3, 255, 0, 0}},
      {{255, 255, 255, 0}, {255, 255, 255, 0}},
  };
  for (const auto& [in, out] : cases) EXPECT_EQ(Limit(*limiter, in), out);
}

// The reach of all combinations at black 0, 60 and 100 %.
InkLimitValues Reach(double without, double some, double full) {
  InkLimitValues values = Total(4, 400);
  values.reach.emplace().fill({without, some, full});
  return values;
}

// A reach of 0.8 cuts a lone solid to 0.8 * 255 = 204. Three inks of 204 each keep to that bound
// singly, yet together they drop to 177. Black at 230 is about 90 %, between the points at 60 and
// 100 %, and the resulting 178 is about 70 %, between their reaches of 0.8 and 0.6.
TEST(TotalInk, StaysWithinTheMeasuredReach) {
  struct {
    const char* what;
    InkLimitValues values;
    Bytes in, out;
  } cases[] = {
      {"nothing to do", Reach(1, 1, 1), {255, 200, 30, 90}, {255, 200, 30, 90}},
      {"a strong colour is cut", Reach(0.8, 1, 1), {255, 0, 0, 0}, {204, 0, 0, 0}},
      {"and stays below", Reach(0.8, 1, 1), {200, 0, 0, 0}, {200, 0, 0, 0}},
      {"greys are compressed", Reach(0.8, 1, 1), {204, 204, 204, 0}, {177, 177, 177, 0}},
      {"and black counts", Reach(1, 0.8, 0.6), {255, 255, 255, 230}, {178, 178, 178, 230}},
  };
  for (const auto& [what, values, in, out] : cases)
    EXPECT_EQ(Limit(*InkLimiter::Make(values), in), out) << what;
}

}  // namespace
