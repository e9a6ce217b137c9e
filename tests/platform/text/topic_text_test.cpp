/*
 * Checks the text form of topics, "[name]" lines followed by "name = value" items, and the search
 * and changes on it. Parse takes any text and drops what it cannot use, and Format escapes names
 * and values so that Parse gives them back unchanged. Names are compared in any letter case unless
 * the exact one is asked for. Add replaces topics of the same name and puts the new one at the
 * end.
 */
#include "platform/text/topic_text.h"

#include <gtest/gtest.h>

#include <random>

using Items = std::vector<std::pair<std::string, std::string>>;

TEST(TopicText, ReadsAProcessIndexWrittenByHand) {
  const auto index = TopicText::Parse(
      "[proc_global]\n"
      "date = Friday 10 - DEC - 93 at 15 - 17 - 30\n"
      "nrop = 0\n"
      "nrop_xyz = 0\n"
      "nrop_lab = 0\n"
      "nrop_print = 0\n"
      "nrop_mon = 0\n"
      "nrop_spec = 0\n"
      "nrop_scantr = 0; Number of process of this type\n"
      "nrop_scanng = 0; Number of process of this type\n"
      "nrop_scanrf = 0; Number of process of this type\n"
      "def_tag_print = crom_offs\n"
      "def_tag_mon = calibrator");
  ASSERT_EQ(index.Topics().size(), 1);
  EXPECT_EQ(index.Topics()[0].name, "proc_global");
  // What follows a semicolon belongs to the value, and the last line counts without a line end.
  EXPECT_EQ(index.Topics()[0].items, (Items{{"date", "Friday 10 - DEC - 93 at 15 - 17 - 30"},
                                            {"nrop", "0"},
                                            {"nrop_xyz", "0"},
                                            {"nrop_lab", "0"},
                                            {"nrop_print", "0"},
                                            {"nrop_mon", "0"},
                                            {"nrop_spec", "0"},
                                            {"nrop_scantr", "0; Number of process of this type"},
                                            {"nrop_scanng", "0; Number of process of this type"},
                                            {"nrop_scanrf", "0; Number of process of this type"},
                                            {"def_tag_print", "crom_offs"},
                                            {"def_tag_mon", "calibrator"}}));
}

TEST(TopicText, TakesAnyText) {
  // The byte order mark is skipped, and the item before the first topic is dropped, as are lines
  // with neither topic nor "=". A topic's name runs to the last "]" of its line.
  const auto text = TopicText::Parse(
      "\xef\xbb\xbflost=1\r\n[a]b]] tail\r\nno item\r\n\t x y \t=\t 1 = 2 \r\n[open\r\n=\r\nx\\ =\\\r\n  [ b "
      "]\n\n");
  ASSERT_EQ(text.Topics().size(), 2);
  EXPECT_EQ(text.Topics()[0].name, "a]b]");
  // The first "=" divides. Blanks are cut around the name but only in front of the value, and an
  // escaped one is kept, as in "x ". A lone backslash at the end stands for itself.
  EXPECT_EQ(text.Topics()[0].items, (Items{{"x y", "1 = 2 "}, {"", ""}, {"x ", "\\"}}));
  EXPECT_EQ(text.Topics()[1].name, " b ");
  EXPECT_TRUE(TopicText::Parse("").Topics().empty());
}

TEST(TopicText, HasTheLinesOfBothFileForms) {
  TopicText text;
  // Here "[", "=", the leading blank, the backslash and the line end would be misread if they were
  // not escaped.
  text.Add("General").items = {{"pit", "cromalin"}, {"[a=b", " c\\\n"}};
  text.Add("Warm~5fRed 2");
  // The argument stands between name and value. The two forms differ in nothing else.
  EXPECT_EQ(text.Format("=\t"), "[General]\npit=\tcromalin\n\\[a\\=b=\t\\ c\\\\\\n\n[Warm~5fRed 2]\n");
  EXPECT_EQ(text.Format("="), "[General]\npit=cromalin\n\\[a\\=b=\\ c\\\\\\n\n[Warm~5fRed 2]\n");
}

TEST(TopicText, SurvivesAnyNameAndValue) {
  std::mt19937 random(1);
  const auto anything = [&] {
    std::string text;
    // Seventeen bytes to pick from, those that matter to the parser. "n" and "r" are among them
    // because they look like an escape behind a backslash, and the last three form a byte order
    // mark.
    for (auto length = random() % 6; length > 0; --length)
      text += "  \t\n\r\\\\==[]nra\xef\xbb\xbf"[random() % 17];
    return text;
  };
  for (int round = 0; round < 50'000; ++round) {
    TopicText text;
    for (int topic = 0; topic < 3; ++topic) {
      // Names may repeat, and then Add replaces the earlier topic, so there can be fewer than
      // three.
      auto& items = text.Add(anything()).items;
      for (int item = 0; item < 3; ++item) items.emplace_back(anything(), anything());
    }
    for (const auto equals : {"=", "=\t"}) {
      const std::string lines = text.Format(equals);
      ASSERT_EQ(TopicText::Parse(lines).Topics(), text.Topics()) << lines;
    }
  }
}

TEST(TopicText, FindsWholeNamesInTheLetterCaseAskedFor) {
  auto text = TopicText::Parse("[Row10]\na=0\n[ROW1]\nab=1\nA=2\na=3\n[Row1]\na=4\n");
  std::string value;
  EXPECT_TRUE(str_search_rdb(text, "row1", "a", value));
  // "row1" meets ROW1 first, not Row10, and there "A" comes before "a". "ab" is no match, either.
  EXPECT_EQ(value, "2");
  EXPECT_FALSE(str_search_rdb(text, "row1", "b", value));
  // A failed search empties the value instead of leaving the "2".
  EXPECT_EQ(value, "");
  EXPECT_FALSE(str_search_rdb(text, "row", "a", value));
  EXPECT_TRUE(str_search_rdb_topic(text, "rOW10"));

  const RdbTopic* const exact = text.Find("Row1", NameCase::exact);
  ASSERT_TRUE(exact);
  EXPECT_EQ(*exact->Find("a", NameCase::exact), "4");
  EXPECT_FALSE(exact->Find("A", NameCase::exact));
  EXPECT_FALSE(text.Find("row1", NameCase::exact));
}

TEST(TopicText, ReplacesAndRemovesByName) {
  const auto names = [](const TopicText& text) {
    std::string all;
    for (const auto& topic : text.Topics()) all += topic.name;
    return all;
  };
  auto text = TopicText::Parse("[a]\nx=1\n[b]\n[A]\n[c]\nx=2\n");
  // Only "[a]" goes, as the letter case must match. The new topic has no items and stands last.
  EXPECT_TRUE(text.Add("a", NameCase::exact).items.empty());
  EXPECT_EQ(names(text), "bAca");
  // The name passed in belongs to a topic that this call removes, so Add must not rely on it
  // afterwards. In any letter case "A" replaces both "A" and "a".
  text.Add(text.Topics()[1].name);
  EXPECT_EQ(names(text), "bcA");
  EXPECT_EQ(*text.Find("c")->Find("x"), "2");

  EXPECT_FALSE(text.Remove("a", NameCase::exact));
  // Again the argument is part of what is removed.
  EXPECT_TRUE(text.Remove(text.Topics()[0].name));
  EXPECT_EQ(names(text), "cA");
  EXPECT_FALSE(text.Find("b"));
  EXPECT_EQ(text.Find("a"), &text.Topics()[1]);
}

TEST(TopicText, KeepsTopicsInPlaceWhileOthersAreAdded) {
  TopicText text;
  // The address has to stay valid while other topics are added, so callers may hold on to a topic.
  const RdbTopic* const first = &text.Add("first");
  for (int i = 0; i < 100; ++i) text.Add(std::to_string(i));
  EXPECT_EQ(text.Find("first"), first);
}

TEST(TopicText, LosesThousandsOfTopicsInNoTime) {
  // Enough to make a search through all topics at each step show: that would be up to 200'000
  // times 200'000 comparisons.
  constexpr int kTopics = 200'000;
  std::string lines;
  for (int i = 0; i < kTopics; ++i) lines += "[same]\n";
  auto text = TopicText::Parse(lines);
  EXPECT_TRUE(text.Remove("same"));
  for (int i = 0; i < kTopics; ++i) text.Add(std::to_string(i));
  // The second round replaces each topic, which takes it from the front and adds it at the end.
  for (int i = 0; i < kTopics; ++i) text.Add(std::to_string(i));
  for (int i = 0; i < kTopics; ++i) EXPECT_TRUE(text.Remove(std::to_string(i)));
  EXPECT_TRUE(text.Topics().empty());
}

TEST(TopicText, CanBeWalkedWhileTopicsGo) {
  auto text = TopicText::Parse("[a]\n[b]\n[A]\n[c]\n[d]\n");
  std::string met;
  for (std::ptrdiff_t walk = 0; walk < std::ssize(text.Topics()); ++walk) {
    const std::string name = text.Topics()[walk].name;
    met += name;
    // Removes "a" before the walk and "A" behind it. The index goes back by one for the former,
    // from 1 to 0, so the next step meets "c".
    if (name == "b") text.Remove("a", NameCase::any, &walk);
    // Removes the topic the walk stands on. The index goes back here, too, or "d" would be
    // skipped.
    if (name == "c") text.Remove("c", NameCase::any, &walk);
  }
  EXPECT_EQ(met, "abcd");
}
