/*
 * Writes tints to JSON and reads them back, checking both the exact text and the numbers that
 * return. Each of a spectrum's 36 values becomes two characters under "spec", and what these round
 * away is kept under "fine", so that readers which know only the short codes can use the same
 * object. TintsOnWhiteFromJson needs one spectrum for a tint, TintsFromJson three.
 */
#include "ink/book/tint_text.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

using namespace TQor::InkBook;
using nlohmann::json;

namespace {

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

std::string Repeat(int count, const std::string& text) {
  std::string repeated;
  for (int i = 0; i < count; ++i) repeated += text;
  return repeated;
}

TEST(TintText, HasTwoCharactersForEachNumber) {
  const struct {
    double written;
    const char* code;
    double readByOthers, read;
  } cases[] = {{0, "((", 0, 0},   {0.5, "\\/", 0.5, 0.5},        {1.2345, ";;", 1.235, 1.2345},
               {2.5, "8G", 2, 2}, {0.0005, ")(", 0.001, 0.0005}, {0.0123456789, "4(", 0.012, 0.0123456789},
               {-0.3, "((", 0, 0}};
  for (const auto& [written, code, readByOthers, read] : cases) {
    json stored = TintsOnWhiteToJson(std::vector{TRealInk::Tint{0.5, Flat(written), {}, {}}});
    // Exact values are stored only where the code loses something: 1.2345 reads as 1.235 from its
    // code and needs them, while 2.5 is cut to 2 and -0.3 to 0 either way.
    EXPECT_EQ(stored.contains("fine"), read != readByOthers) << written;
    for (const double expected : {read, readByOthers}) {
      const auto tints = TintsOnWhiteFromJson(stored);
      ASSERT_EQ(tints.size(), 1u);
      EXPECT_EQ(tints[0].percentage, 50);
      EXPECT_EQ(tints[0].spectrum, Flat(expected)) << written;
      // The second pass reads what the codes alone tell, and the comparison after the loop sees
      // just the two texts.
      stored.erase("fine");
    }
    EXPECT_EQ(stored, json({{"tint", "\\/"}, {"spec", Repeat(36, code)}})) << written;
  }
}

TEST(TintText, HoldsWhatWasMeasuredOnThreeGroundsStepByStep) {
  const std::vector<TRealInk::Tint> tints{{0, Flat(0.1), Flat(0.08), Flat(0.02)},
                                          {0.9, Flat(0.7), Flat(0.4), Flat(0.05)},
                                          {1, Flat(0.9), Flat(0.5), Flat(0.06)}};
  const json stored = TintsToJson(tints);
  // What is written is one minus the fraction: the last tint, 1, gets the code that a reflectance
  // of 0 has.
  EXPECT_EQ(stored["tint"], "P7L)((");
  const auto read = TintsFromJson(stored);
  ASSERT_EQ(read.size(), tints.size());
  for (std::size_t i = 0; i < tints.size(); ++i) {
    EXPECT_EQ(read[i].fraction, tints[i].fraction);
    EXPECT_EQ(read[i].onWhite, tints[i].onWhite);
    EXPECT_EQ(read[i].onGrey, tints[i].onGrey);
    EXPECT_EQ(read[i].onBlack, tints[i].onBlack);
  }
}

TEST(TintText, GivesOnlyTintsThatAreThereWhole) {
  // One spectrum is 72 characters. Five of them do for two tints on white but for only one on
  // three grounds, and the odd character after "P7((" makes no third tint.
  const std::string spectrum(72, '(');
  const struct {
    json stored;
    std::size_t onWhite, onThree;
  } cases[] = {{{{"tint", "P7((\\"}, {"spec", Repeat(6, spectrum)}}, 2, 2},
               {{{"tint", "P7(("}, {"spec", Repeat(5, spectrum)}}, 2, 1},
               {{{"tint", ""}, {"spec", ""}}, 0, 0},
               {{{"tint", "P7"}}, 0, 0},
               {{{"tint", 7}, {"spec", spectrum}}, 0, 0},
               {nullptr, 0, 0}};
  for (const auto& [stored, onWhite, onThree] : cases) {
    EXPECT_EQ(TintsOnWhiteFromJson(stored).size(), onWhite) << stored;
    EXPECT_EQ(TintsFromJson(stored).size(), onThree) << stored;
  }
}

}  // namespace
