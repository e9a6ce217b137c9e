/*
 * Writes the dimensions, names and ink places of a book as text, parses it again, and then parses
 * texts damaged on purpose. Parsing has three outcomes: nothing, a file that is not whole, or a
 * whole one. The difference matters to a caller that wants to store over the file.
 */
#include "ink/book/position_file.h"

#include <gtest/gtest.h>

#include "platform/text/messages.h"

namespace {

std::string Replace(std::string text, std::string_view from, std::string_view to) {
  // Fails the test when the text to replace is absent, or a case would pass without having damaged
  // anything.
  const auto at = text.find(from);
  EXPECT_NE(at, text.npos) << from;
  return at == text.npos ? text : text.replace(at, from.size(), to);
}

}  // namespace

TEST(PositionFile, KeepsDimensionsNamesAndPlaces) {
  // Names that could confuse the format: an underscore, which is written as its hexadecimal code
  // ~5f, an ink called like the topic [General], and brackets in the shown name.
  const PositionFile file{
      .group = "My spots",
      .guiName = "Spots [2]",
      .dimensions = {3, 12, 7},
      .inks = {{"Warm Red_2", {0, 0, 0}}, {"General", {0, 1, 0}}, {"GENERAL 2", {2, 11, 6}}}};
  const std::string text = file.Format();
  EXPECT_NE(text.find("[Warm Red~5f2]"), text.npos) << text;
  const auto read = PositionFile::Parse(text, "My spots");
  ASSERT_TRUE(read);
  EXPECT_EQ(read->group, file.group);
  EXPECT_EQ(read->guiName, file.guiName);
  EXPECT_EQ(read->dimensions, file.dimensions);
  EXPECT_EQ(read->inks, file.inks);
  EXPECT_TRUE(read->isWhole);
}

TEST(PositionFile, TellsDamageFromWhatItDoesNotKnow) {
  const std::string good =
      PositionFile{
          .group = "Spots", .dimensions = {3, 2, 1}, .inks = {{"Red", {1, 0, 0}}, {"Blue", {2, 1, 0}}}}
          .Format();
  // Unknown keys, and a count of colours above the inks present, leave the file whole. An
  // unreadable number or place lets it be read but not as whole, and a missing topic or key can
  // prevent reading altogether.
  struct {
    const char *from, *to;
    bool isRead, isWhole;
  } const cases[] = {
      {"[General]", "[General]\nZelQor=\t5\nunknown=\t1", true, true},
      {"[General]", "[Other]", false, false},
      {"colourgroup", "colour", false, false},
      {"nr_of_pages=\t3", "nr_of_pages=\t2", false, false},  // an ink lies beyond
      {"nr_of_rows=\t1", "nr_of_rows=\t0", true, true},
      {"nr_of_rows=\t1", "nr_of_rows=\t-", true, false},
      {"nr_of_columns=\t2", "nr_of_columns=\t99999999999", true, false},
      {"nr_of_colours=\t2", "nr_of_colours=\t3", true, true},
      {"position=\t1 0 0", "place=\t1 0 0", false, false},
      {"position=\t1 0 0", "position=\t1 0", true, false},
      {"position=\t1 0 0", "position=\t-1 0 0", true, false},
      {"position=\t1 0 0", "position=\t1 2 0", true, false},
  };
  for (const auto& [from, to, isRead, isWhole] : cases) {
    // Clears what earlier cases left, so that the check below sees the messages of this one alone.
    // A message is expected exactly where nothing was read.
    TakeMessages();
    const auto read = PositionFile::Parse(Replace(good, from, to), "Spots");
    EXPECT_EQ(read.has_value(), isRead) << to;
    EXPECT_EQ(read && read->isWhole, isWhole) << to;
    EXPECT_EQ(TakeMessages().empty(), isRead) << to;
  }
  // Wherever it was cut off, nothing may be stored over it.
  for (std::size_t size = 0; size + 1 < good.size(); ++size) {
    const auto read = PositionFile::Parse(good.substr(0, size), "Spots");
    // A shortened text may still be read, but then isWhole or placesAll has to be false.
    EXPECT_FALSE(read && read->isWhole && read->placesAll) << good.substr(0, size);
  }
}
