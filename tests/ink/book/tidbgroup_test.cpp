/*
 * Covers the list of inks that a book of the older format spreads over several texts, one for each
 * kind of detail. Format makes one text at a time, and Read is called once for each and gathers
 * them into the same group. IsWhole then tells whether the texts fit together well enough for the
 * group to be stored again. The tests compare the exact wording, damage it piece by piece, and
 * read texts laid out in other ways.
 */
#include "ink/book/tidbgroup.h"

#include <gtest/gtest.h>

#include "platform/text/messages.h"

namespace {

using File = TIdbGroup::File;

// With an ink of each kind that the files tell apart.
TIdbGroup MakeGroup() {
  TIdbGroup group;
  group.isSystemWriteProtected = true;
  group.printingTechnique = "Fine screen";
  group.measurementCondition = "M1";
  // The name is copied as the key before the ink is moved, because the pair inside the map builds
  // its key first.
  const auto add = [&](TIdbGroup::Ink ink) { group.inks.emplace(ink.name, std::move(ink)); };
  add({.name = "Cyan Ink 2",
       .abbreviation = "C2",
       .type = TInk::Type::Raster,
       .isModified = true,
       .hasExtraMeasurements = true,
       .solid = TIdbGroup::Solid{"Spots", "Cyan_Ink_2_100_w"},
       .grounds = TIdbGroup::Grounds{"cyan_ink_2_ras", "substr_w", "substr_g", "Cyan_Ink_2_100_g", "substr_k",
                                     "Cyan_Ink_2_100_k"},
       .tints = TIdbGroup::Tints{"cyan_ink_2_ras", {0, 0.5, 0.75}}});
  // Called like the topic that describes the book itself, so its own topic has to be escaped to
  // keep the two apart.
  add({.name = "General", .opacity = 0.85, .solid = TIdbGroup::Solid{"Spotscol", "General_100_w"}});
  // A solid that is present but names nothing, written as NOVALUE; that differs from having no
  // line for it.
  add({.name = "no/colour", .hasExtraMeasurements = true, .solid = TIdbGroup::Solid()});
  return group;
}

TIdbGroup Read(const std::map<File, std::string>& texts) {
  TIdbGroup group;
  for (const auto& [file, text] : texts) group.Read(file, text, "Spots");
  return group;
}

std::map<File, std::string> Format(const TIdbGroup& group) {
  std::map<File, std::string> texts;
  for (const File file : TIdbGroup::kFiles) texts[file] = group.Format(file);
  return texts;
}

}  // namespace

TEST(TIdbGroup, ComesBackFromItsTexts) {
  const TIdbGroup group = MakeGroup();
  const auto texts = Format(group);
  EXPECT_EQ(Read(texts), group);
  EXPECT_TRUE(Read(texts).IsWhole());
  // Without what else they tell of them, the inks are known, but must not be stored.
  const TIdbGroup listed = Read({{File::inks, texts.at(File::inks)}});
  EXPECT_EQ(listed.inks.size(), 3u);
  EXPECT_FALSE(listed.IsWhole());
}

// Other programs read them, too.
TEST(TIdbGroup, HasTheTextsOfOlderPrograms) {
  const auto texts = Format(MakeGroup());
  // The wording is compared to the letter. Tints are free parts in memory and percentages of ink
  // in the text: 0, 0.5 and 0.75 become 100.00, 50.00 and 25.00. In topics ~47 is the hexadecimal
  // code of G and ~2f that of the slash. Inks without marks are left out of the marks, as General
  // is.
  const std::pair<File, const char*> expected[] = {
      {File::inks,
       "[General]\nwrite protected=\tFALSE\nZel write protected=\tTRUE\npit=\tFine screen\n"
       "Measurement Condition=\tM1\n"
       "[Cyan Ink 2]\nprimary definition=\tRASTER\nabbr=\tC2\n"
       "[~47eneral]\nprimary definition=\tCOLOR\nopacity=\t0.85\n"
       "[no~2fcolour]\nprimary definition=\tCOLOR\n"},
      {File::solids,
       "[Cyan Ink 2]\niw=\tSpots/Cyan_Ink_2_100_w\n[~47eneral]\niw=\tSpotscol/General_100_w\n"
       "[no~2fcolour]\niw=\tNOVALUE\n"},
      {File::grounds,
       "[Cyan Ink 2]\ngpn=\tcyan_ink_2_ras\nw=\tsubstr_w\ng=\tsubstr_g\nig=\tCyan_Ink_2_100_g\n"
       "k=\tsubstr_k\nik=\tCyan_Ink_2_100_k\n"},
      {File::tints,
       "[Cyan Ink 2]\nnrr=\t3\nrp000=\t\\ 100.00\nrp001=\t\\  50.00\nrp002=\t\\  25.00\nnrc=\t2\n"
       "c00=\t\\   0.00\nc01=\t\\ 100.00\ncdbgr_ras=\tcyan_ink_2_ras\n"},
      {File::recipes, "[Cyan Ink 2]\nnr_of_inks=\tNOVALUE\n"},
      {File::marks,
       "[Cyan Ink 2]\nmodified=\t1\nextra measurements=\t1\n[no~2fcolour]\nextra measurements=\t1\n"}};
  for (const auto& [file, text] : expected)
    EXPECT_EQ(texts.at(file), text) << TIdbGroup::GetFileName("Spots", file);
  // File names escape the space as ~20, although topics keep it.
  EXPECT_EQ(TIdbGroup::GetFileName("My Spots", File::tints), "idb_My~20Spots_ksras");
}

TEST(TIdbGroup, IsNotWholeAfterDamagedTexts) {
  const auto texts = Format(MakeGroup());
  // Each case breaks one thing: an unknown word, a number that cannot be read or overflows a
  // double as 1e999 does, a count that the rows do not bear out, or a line that other lines need.
  const struct {
    File file;
    std::string_view from, to;
  } cases[] = {{File::inks, "primary definition=\tRASTER", "primary definition=\tR"},
               {File::inks, "opacity=\t0.85", "opacity=\tx"},
               {File::solids, "Spotscol/General", "Spotscol"},
               {File::solids, "iw=\tNOVALUE\n", ""},
               {File::grounds, "gpn=", "gp="},
               {File::grounds, "substr_g", "NOVALUE"},
               {File::grounds, "ik=\tCyan_Ink_2_100_k\n", ""},
               {File::tints, "nrr=\t3", "nrr=\t-3"},
               {File::tints, "nrr=\t3", "nrr=\t2000000000"},
               {File::tints, "100.00", "1e999"},
               {File::tints, "c01", "c1"},
               {File::tints, "cdbgr_ras=\tcyan_ink_2_ras\n", ""}};
  for (const auto& [file, from, to] : cases) {
    auto damaged = texts;
    std::string& text = damaged[file];
    // Without this check a changed format would leave the text undamaged, and replace() would
    // throw for a position that was not found.
    ASSERT_NE(text.find(from), text.npos) << from;
    text.replace(text.find(from), from.size(), to);
    EXPECT_FALSE(Read(damaged).IsWhole()) << from << " became " << to;
  }
  // Wherever they are cut.
  for (const File file : {File::inks, File::solids, File::grounds, File::tints, File::marks})
    for (std::size_t size = 0; size < texts.at(file).size(); ++size) {
      // A cut right after a line is passed over, since a text that ends with a whole line need not
      // show that more followed. The empty text is still tried.
      if (size > 0 && texts.at(file)[size - 1] == '\n') continue;
      auto damaged = texts;
      damaged[file].resize(size);
      EXPECT_FALSE(Read(damaged).IsWhole()) << damaged[file];
    }
}

TEST(TIdbGroup, NeedsTheTopicOfTheBook) {
  // The topic [General] has to be there, but is not enough by itself, as the third text shows:
  // Read refuses that one too.
  for (const char* const text :
       {"", "[Red]\nprimary definition=COLOR\n", "[General]\nwrite protected=TRUE\npit=cromalin\n"})
    EXPECT_FALSE(TIdbGroup().Read(File::inks, text, "Spots")) << text;
}

TEST(TIdbGroup, TakesInksAsOlderProgramsDo) {
  // Topics match in any letter case, but TRUE counts and true does not. Reading a topic ends at
  // the first unknown key: First has its definition before the comment and is kept, while Unknown
  // has it after and is dropped. The second FIRST does not replace the first, and [Other] adds no
  // ink to the list.
  const TIdbGroup group = Read({{File::inks,
                                 "[general]\npit=cromalin\nzel write protected=true\nwrite protected=TRUE\n"
                                 "[First]\nabbr=F\nprimary definition=lwInk\ncomment=x\nopacity=1\n"
                                 "[Unknown]\ncomment=x\nprimary definition=COLOR\n"
                                 "[FIRST]\nprimary definition=COLOR\n"},
                                {File::grounds, "[first]\ngpn=f_ras\nw=paper~20\ng=NOVALUE\n[Other]\n"},
                                {File::marks, "[First]\nmodified= 7\nextra measurements=0\n"}});
  EXPECT_TRUE(group.isWriteProtected);
  EXPECT_FALSE(group.isSystemWriteProtected);
  ASSERT_EQ(group.inks.size(), 1u);
  // The opacity stays at its default because it follows the unknown key. Values are not unescaped
  // as topics are, so paper~20 remains as written; NOVALUE and missing grounds become empty. A
  // mark of 7 counts as set and one of 0 does not.
  const TIdbGroup::Ink expected{.name = "First",
                                .abbreviation = "F",
                                .type = TInk::Type::LwInk,
                                .isModified = true,
                                .grounds = TIdbGroup::Grounds{"f_ras", "paper~20", "", "", "", ""}};
  EXPECT_EQ(group.inks.begin()->second, expected);
}
