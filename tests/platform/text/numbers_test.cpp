/*
 * Checks that numbers are scanned and written alike in any locale, singly and as lists separated
 * by blanks. Scanning moves the text past the number it has read, while list functions fill a
 * given number of values. CommaLocale provides a locale with a decimal comma for the last test.
 */
#include "platform/text/numbers.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "platform/text/comma_locale.h"

namespace {

// After a success the text begins behind the number. After a failure it must be unchanged,
// including its leading blanks.
template <class T>
void ExpectScan(std::string_view text, std::optional<T> number, std::string_view rest) {
  std::string_view left = text;
  EXPECT_EQ(ScanNumber<T>(left), number) << text;
  EXPECT_EQ(left, rest);
}

}  // namespace

TEST(Numbers, AreScannedFromTheStartOfAText) {
  ExpectScan<int>("0; Number of process of this type", 0, "; Number of process of this type");
  ExpectScan<int>(" \t-12.5", -12, ".5");
  ExpectScan<int>("+7", 7, "");
  ExpectScan<int>("+-7", {}, "+-7");
  // One more than the largest int: it is refused whole and not cut to fewer digits.
  ExpectScan<int>("2147483648", {}, "2147483648");
  ExpectScan<std::int64_t>("2147483648x", 2147483648, "x");
  ExpectScan<double>("-2.5e3,1", -2500, ",1");
  ExpectScan<double>(" .5 1", .5, " 1");
  for (const auto text : {"", "  ", "x1", "nan", "inf", "1e999"}) ExpectScan<double>(text, {}, text);
}

TEST(Numbers, AreWrittenWithTheFewestDigitsAndReadAsIntegers) {
  // Large and small values get an exponent only where that is shorter: 1e14 is written out, 1e300
  // is not.
  struct {
    double value;
    std::string_view text;
  } cases[] = {{0.1, "0.1"},         {100000, "100000"}, {-0.25, "-0.25"},  {1e14, "100000000000000"},
               {0.00001, "0.00001"}, {1e-6, "1e-06"},    {1e300, "1e+300"}, {0, "0"}};
  for (const auto& [value, text] : cases) EXPECT_EQ(FormatNumber(value), text);
}

TEST(Numbers, OfFixedFormLookLikePrintf) {
  // Includes a negative value that rounds to "-0", a half, and 99.9996, which gains a digit as
  // 100.000.
  for (const double value : {0.0, -0.04, 2.5, 99.9996, 1e300, -123456.789}) {
    // 1e300 has 301 digits before the point. The three forms take 308 + 305 + 301 characters and
    // two bars, 916 in all.
    char expected[1000];
    std::snprintf(expected, sizeof expected, "%f|%5.3lf|%12.0f", value, value, value);
    EXPECT_EQ(FormatFixed(value, 6) + "|" + FormatFixed(value, 3, 5) + "|" + FormatFixed(value, 0, 12),
              expected);
  }
}

TEST(NumberLists, ReadBackEqual) {
  std::mt19937_64 random(1);
  std::vector<double> values{5e-324, std::numeric_limits<double>::max(), -0.0, 1e15, 1.2345678901234567e17};
  while (values.size() < 100'000)
    if (const auto value = std::bit_cast<double>(random()); std::isfinite(value)) values.push_back(value);
  std::vector<double> read(values.size());
  EXPECT_TRUE(str_double_from_itemstr(str_itemstr_from_double(values), read));
  EXPECT_EQ(read, values);
}

TEST(NumberLists, LoseDigitsToFit) {
  const std::vector<double> values(10, -1.2345678901234567e-5);
  // Written in full, each value takes 23 characters, 239 with the nine blanks. In 157 there is
  // room for about 14 each, so digits must go.
  const std::string text = str_itemstr_from_double(values, 157);
  EXPECT_LE(text.size(), 157);
  std::vector<double> read(10);
  ASSERT_TRUE(str_double_from_itemstr(text, read));
  for (const double value : read) EXPECT_NEAR(value, values[0], 1e-12);

  // The text has exactly 6 characters: the limit itself is still allowed.
  EXPECT_EQ(str_itemstr_from_double(std::vector{0.3, 12.0}, 6), "0.3 12");
}

TEST(NumberLists, TellWhatIsMissing) {
  // Numbers beyond those asked for are ignored. From the first word that is no number on, the rest
  // is set to 0, even if a number follows, as in "1 2x 3".
  struct {
    std::string_view text;
    bool whole;
    std::vector<std::int32_t> values;
  } cases[] = {{" 1\t-2  3 4", true, {1, -2, 3}},
               {"1 2", false, {1, 2, 0}},
               {"1 2x 3", false, {1, 0, 0}},
               {"", false, {0, 0, 0}}};
  for (const auto& [text, whole, values] : cases) {
    // Starts with 9 so that a value left unwritten would show.
    std::vector<std::int32_t> integers(3, 9);
    EXPECT_EQ(str_int_from_itemstr(text, integers), whole) << text;
    EXPECT_EQ(integers, values);
    std::vector<double> doubles(3, 9);
    EXPECT_EQ(str_double_from_itemstr(text, doubles), whole) << text;
    EXPECT_EQ(doubles, std::vector<double>(values.begin(), values.end()));
  }
}

TEST(NumberLists, AreWalkedWordByWord) {
  std::string_view text = "0.5  Warm Red";
  str_go_to_next_word(text);
  EXPECT_EQ(text, "Warm Red");
  str_go_to_next_word(text);
  str_go_to_next_word(text);
  EXPECT_EQ(text, "");
}

TEST(Numbers, IgnoreTheLocale) {
  const CommaLocale comma;
  if (!comma) GTEST_SKIP() << "no localedef here";
  // That locale would write a comma and could group the thousands.
  EXPECT_EQ(FormatFixed(1234.5, 2), "1234.50");
  EXPECT_EQ(str_itemstr_from_double(std::vector{0.5, 1234567.0}), "0.5 1234567");
  ExpectScan<double>("0.5,1", 0.5, ",1");
}
