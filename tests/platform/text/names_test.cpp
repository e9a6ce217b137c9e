/*
 * Checks how names are stored with illegal characters escaped as "~" and two hex digits, and how
 * they are decoded again. The set passed in decides what is illegal. Random names show that
 * decoding undoes any encoding, and the last test covers names made at random.
 */
#include "platform/text/names.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "platform/text/fold.h"

TEST(Names, AreStoredWithTheirIllegalCharactersEscaped) {
  // A "~" is escaped only where two hex digits follow and it would be taken for an escape: "K~20"
  // becomes "K~7e20", but "press~1" stays.
  struct {
    std::string_view name, set, encoded;
  } cases[] = {
      {"Press A/1.final", kNameSet, "Press~20A~2f1~2efinal"},
      {"Warm_Red 2", kInkNameSet, "Warm~5fRed 2"},
      {"100% K~20", kNameSet, "100~25~20K~7e20"},
      {"press~1", kNameSet, "press~1"},
      {"a\tb\x7f\n", kProfileFileSet, "a~09b~7f~0a"},
      {"Grün", kNameSet, "Grün"},
      {"", kNameSet, ""},
  };
  for (const auto& [name, set, encoded] : cases) {
    EXPECT_EQ(TQor_EncodeIllegalCharacters(name, set), encoded);
    EXPECT_EQ(TQor_DecodeIllegalCharacters(encoded), name);
  }
}

TEST(Names, DecodeWhateverWasEscapedByHandAndLeaveTheRest) {
  EXPECT_EQ(TQor_DecodeIllegalCharacters("~47eneral"), "General");
  // Digits of either letter case are decoded. "~~", "~zz" and a "~2" at the end are no escapes and
  // stay.
  EXPECT_EQ(TQor_DecodeIllegalCharacters("~2F~2f~~zz~2"), "//~~zz~2");
}

TEST(Names, KeepAProfilesSuffix) {
  constexpr std::string_view kSuffixes[] = {".icc", ".icm"};
  struct {
    // A suffix is spared only at the very end and in any letter case. In "a.icc.tif" both dots are
    // escaped, and "icc" has no dot at all.
    std::string_view name, encoded;
  } cases[] = {
      {"v1.2.icc", "v1~2e2.icc"}, {"A.ICM", "A.ICM"}, {"a.icc.tif", "a~2eicc~2etif"}, {"icc", "icc"}};
  for (const auto& [name, encoded] : cases) {
    EXPECT_EQ(TQor_EncodeIllegalCharactersWithoutSuffix(name, kNameSetButBlank, kSuffixes), encoded);
    EXPECT_EQ(TQor_DecodeIllegalCharacters(encoded), name);
  }
}

TEST(Names, OfProcessesKeepTheirBlanksWhenTheyAreProfiles) {
  EXPECT_EQ(EncodeProcessName("press 1.a"), "press~201~2ea");
  EXPECT_EQ(EncodeProcessName("press 1.a.ICM"), "press 1~2ea.ICM");
}

TEST(Names, SurviveAnyEncodingAndLowerCasing) {
  std::mt19937 random(1);
  // "~" is there twice so that it comes up more often, next to hex digits that can form an escape
  // with it.
  const std::string_view pieces[] = {"~", "~", "2", "f",    "E",    "0", " ", ".",
                                     "/", "%", "_", "\x01", "\x7f", "ü", "€", "["};
  for (int round = 0; round < 200'000; ++round) {
    std::string name;
    for (auto length = random() % 12; length > 0; --length) name += pieces[random() % std::size(pieces)];
    for (const auto set : {kNameSet, kInkNameSet, kNameSetButBlank, kProfileFileSet, kShortNameSet}) {
      const std::string encoded = TQor_EncodeIllegalCharacters(name, set);
      const std::string twice = TQor_EncodeIllegalCharacters(encoded, set);
      ASSERT_EQ(encoded.find_first_of(set), std::string::npos) << name;
      ASSERT_EQ(TQor_DecodeIllegalCharacters(encoded), name);
      // Encoding twice needs decoding twice, so an encoded name can be treated like any other.
      ASSERT_EQ(TQor_DecodeIllegalCharacters(TQor_DecodeIllegalCharacters(twice)), name);
      // Lower-casing an encoded name must not harm its escapes: the result decodes to the
      // lower-cased name.
      ASSERT_EQ(TQor_DecodeIllegalCharacters(JsonHelpers::ToLower(encoded)), JsonHelpers::ToLower(name));
    }
  }
}

TEST(Names, MadeAtRandomDifferAndFitAFileName) {
  std::set<std::string> names;
  for (int i = 0; i < 1000; ++i) names.insert(MakeRandomName("link_"));
  EXPECT_EQ(names.size(), 1000);
  EXPECT_TRUE(names.begin()->starts_with("link_"));
  // 5 bytes of the prefix and 16 that are made.
  EXPECT_EQ(names.begin()->size(), 21);

  std::string umlauts;
  // 400 bytes, as "ü" takes two. The prefix is cut to 238, which with 16 more makes 254. As 238 is
  // even, no letter is split.
  for (int i = 0; i < 200; ++i) umlauts += "ü";
  EXPECT_EQ(MakeRandomName(umlauts).substr(0, 238), umlauts.substr(0, 238));
  EXPECT_EQ(MakeRandomName(umlauts).size(), 254);
}
