/*
 * Checks how the colours of a book's inks are kept in the groups of its colour folder. An ink is
 * first made storable, then its colours are added to the open folder and written, and its entry
 * passes through the text of the group files. The tests read both back, mostly through a newly
 * opened folder, and compare them with the storable ink, replace them or remove them.
 */
#include "ink/book/group_colours.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>

#include "colourdb/cdb_data.h"
#include "ink/inkcolours.h"
#include "library/tlibrary.h"
#include "platform/text/topic_text.h"
#include "support/press_tints.h"
#include "support/sample_library.h"
#include "tqor/library.h"

using namespace TQor::InkBook;

namespace {

class GroupColours : public testing::Test {
 protected:
  // The directory and its group must exist before the folder can be opened, and the book's own
  // groups are added before any ink. This runs after the members have been set up, so the library
  // is ready.
  GroupColours() {
    fs::create_directories(tree.root / "w/idb/Spots_cdb");
    EXPECT_TRUE(cdbi_gr_create_group(library, GetColourFolder("Spots")));
    folder = Open();
    EXPECT_TRUE(AddBookGroups(*folder, "Spots"));
  }

  std::shared_ptr<CDB_DATA> Open() const { return cdb_open(library, GetColourFolder("Spots")); }
  InkHandle Colour(const char* process, std::vector<double> values) const {
    return std::make_shared<TInk>(library, TInk::Description{},
                                  std::make_shared<TCOLOR>(library, "", process, std::move(values)));
  }
  InkHandle Measured(TInk::Type type, const std::vector<double>& fractions) const {
    return std::make_shared<TInk>(library, TInk::Description{.type = type},
                                  TRealInk::Make(PrintTints("c", fractions)));
  }
  // As the files of the book give it to another program.
  TIdbGroup::Ink Store(const InkHandle& ink) const {
    const auto stored = AddInkColours(*folder, "Spots", *ink);
    EXPECT_TRUE(stored) << ink->GetName();
    // Adding changes the open folder. Only this update makes the colours visible to a folder that
    // is opened later.
    EXPECT_TRUE(cdb_update_group(*folder));
    // A failed expectation does not end the function, so a missing result has to be caught before
    // it is used.
    if (!stored) return {};
    TIdbGroup group, read;
    group.inks.emplace(stored->name, *stored);
    // One group gathers what the files hold, each read after the other, and must then equal the
    // one they were formatted from.
    for (const TIdbGroup::File file : TIdbGroup::kFiles) read.Read(file, group.Format(file), "Spots");
    EXPECT_EQ(read, group);
    return read.inks.empty() ? TIdbGroup::Ink() : read.inks.begin()->second;
  }

  const SampleCopy tree;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(tree.root.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  std::shared_ptr<CDB_DATA> folder;
};

// Values are compared exactly, without tolerance. This fits inks that went through MakeStorable
// before, as their values then survive the files unchanged.
void ExpectSame(const TRealInk& ink, const TRealInk& other) {
  const auto tints = ink.GetTints(), others = other.GetTints();
  // Ends the function if the counts differ, so that the loop does not run past the shorter list.
  ASSERT_EQ(tints.size(), others.size());
  for (std::size_t i = 0; i < tints.size(); ++i) {
    EXPECT_EQ(tints[i].fraction, others[i].fraction);
    EXPECT_EQ(tints[i].onWhite, others[i].onWhite);
    EXPECT_EQ(tints[i].onGrey, others[i].onGrey);
    EXPECT_EQ(tints[i].onBlack, others[i].onBlack);
  }
}

}  // namespace

TEST_F(GroupColours, ComeBackAsTheyWereMadeStorable) {
  const std::vector<double> spectrum(TSpectrum::kCount, 1. / 3);
  // Fractions that nearly agree become one: 0.00001 joins 0, 0.33331 joins 1/3 and 0.99999 joins
  // 1, which leaves five of the eight.
  const std::vector<double> tints = {0, 0.00001, 1. / 7, 1. / 3, 0.33331, 0.8, 0.99999, 1};
  // The group of the solid depends on the ink: "Spotscol" for Lab and device colours,
  // "Spotsspeccol" for spectra, and the group named like the book for measured inks. Even the ink
  // measured at 0.2 alone ends up with two tints.
  const struct {
    InkHandle ink;
    const char* solids;
    const char* process;
    std::size_t tints;
  } cases[] = {{Colour("lab", {100. / 3, 20, -30}), "Spotscol", "lab", 0},
               {Colour("spec", spectrum), "Spotsspeccol", "spec", 0},
               {Colour("crom_offs", {0, 150, 200, 20}), "Spotscol", "crom_offs", 0},
               {Colour("Uncoated press.icc", {0, 150, 200, 20}), "Spotscol", "Uncoated press.icc", 0},
               {Measured(TInk::Type::Raster, tints), "Spots", "spec", 5},
               {Measured(TInk::Type::Glentor, tints), "Spots", "spec", 5},
               {Measured(TInk::Type::LwInk, {0, 1}), "Spots", "spec", 2},
               {Measured(TInk::Type::Raster, {0.2}), "Spots", "spec", 2}};
  for (const auto& [given, solids, process, count] : cases) {
    const std::string name = "Ink No. " + std::to_string(&given - &cases[0].ink);
    SCOPED_TRACE(name);
    const InkHandle ink =
        MakeStorable(library, *given, {.name = name, .type = given->GetInkType(), .opacity = 0.4});
    ASSERT_TRUE(ink);
    const TIdbGroup::Ink stored = Store(ink);
    // Opened after the ink was written, so it finds what is in the files and not what the
    // fixture's folder has in memory.
    const auto reader = Open();
    EXPECT_TRUE(HasColours(*reader, stored));
    EXPECT_EQ(stored.solid->colourGroup, solids);
    EXPECT_EQ(stored.opacity, 0.4);
    const ColourHandle solid = GetSolid(*reader, stored);
    ASSERT_TRUE(solid);
    EXPECT_EQ(solid->GetProcess(), process);
    // The values are those of the storable ink, not of the given one: a third cannot be written
    // out in full, so MakeStorable has to settle on a value first.
    EXPECT_TRUE(std::ranges::equal(solid->GetStoredValues(), ink->GetGivenColour()->GetStoredValues()));
    EXPECT_EQ(stored.IsMeasured(), count > 0);
    if (count == 0) continue;
    const auto measured = ReadInkTints(*reader, stored);
    ASSERT_TRUE(measured);
    EXPECT_EQ(measured->GetTints().size(), count);
    ExpectSame(*measured, *ink->GetRealInk());
  }
}

// Inks of shipped books may have been measured on white alone.
TEST_F(GroupColours, OnGreyAndBlackFollowFromThoseOnWhite) {
  const InkHandle ink = MakeStorable(library, *Measured(TInk::Type::Raster, {0, 0.5, 1}), {.name = "Cyan"});
  TIdbGroup::Ink stored = Store(ink);
  stored.type = TInk::Type::LwInk;
  // Only the white ground keeps its name. With the others empty, the tints on grey and black have
  // to be calculated.
  stored.grounds = TIdbGroup::Grounds{stored.grounds->colourGroup, "substr_w", {}, {}, {}, {}};
  const auto read = ReadInkTints(*folder, stored);
  ASSERT_TRUE(read);
  const auto tints = ink->GetRealInk()->GetTints();
  ASSERT_EQ(read->GetTints().size(), tints.size());
  for (std::size_t i = 0; i < tints.size(); ++i) {
    const TRealInk::Tint& tint = read->GetTints()[i];
    EXPECT_EQ(tint.onWhite, tints[i].onWhite);
    for (std::size_t at = 0; at < TSpectrum::kCount; ++at) {
      // The last tint is the bare ground, so this is the share of light that the ink lets through.
      // A tint of 0.3 on a white of 0.6 passes half, and on a grey of 0.2 it must give 0.1.
      const double passes = tints[i].onWhite[at] / tints.back().onWhite[at];
      EXPECT_NEAR(tint.onGrey[at], passes * GetStandardGreySpectrum()[at], 1e-9);
      EXPECT_NEAR(tint.onBlack[at], passes * GetStandardBlackSpectrum()[at], 1e-9);
    }
  }
  // Without tints the solid and the ground are all.
  stored.tints->fractions.clear();
  const auto solid = ReadInkTints(*folder, stored);
  ASSERT_TRUE(solid);
  EXPECT_EQ(solid->GetTints().size(), 2u);
  // Tints run from fraction 0, the solid, to fraction 1, the bare ground, so the first and the
  // last are what remains.
  EXPECT_EQ(solid->GetSolid(), tints.front().onWhite);
  EXPECT_EQ(solid->GetWhite(), tints.back().onWhite);
}

TEST_F(GroupColours, GoWithTheirInkAlone) {
  const auto add = [&](const InkHandle& ink, const char* name) {
    return Store(MakeStorable(library, *ink, {.name = name, .type = ink->GetInkType()}));
  };
  // One name begins with the whole of the other, so removing "Warm Red" must not touch "Warm Red
  // 2".
  const TIdbGroup::Ink lab = add(Colour("lab", {50, 20, -30}), "Warm Red"),
                       kept = add(Measured(TInk::Type::Raster, {0, 1}), "Warm Red 2"),
                       tints = add(Measured(TInk::Type::Raster, {0, 0.5, 1}), "Blue");
  const auto countGroups = [&] {
    return TopicText::Parse(ReadFile(tree.root / "w/idb/Spots_cdb/cdb_group.res").value_or(""))
        .Topics()
        .size();
  };
  const std::size_t groups = countGroups();
  // Another ink of that name takes the place of the tints, too.
  const TIdbGroup::Ink replaced = add(Measured(TInk::Type::Raster, {0, 1}), "Blue");
  // The half tint of the earlier Blue must not linger among the colours, and the number of groups
  // shows that the new ink reused the group.
  EXPECT_EQ(FindColourGroup(*folder, "blue_ras")->GetColours().size(), 5u);
  EXPECT_EQ(countGroups(), groups);

  for (const TIdbGroup::Ink& ink : {lab, replaced}) EXPECT_TRUE(RemoveInkColours(*folder, ink));
  // The removal has to be written before the reader opens the folder.
  EXPECT_TRUE(cdb_update_group(*folder));
  const auto reader = Open();
  EXPECT_FALSE(HasColours(*reader, lab));
  // This is the entry of the first Blue, whose colours were replaced and then removed.
  EXPECT_FALSE(HasColours(*reader, tints));
  // Once its ink is gone, the group goes as well.
  EXPECT_FALSE(cdb_gr_group_exists(*reader, "blue_ras"));
  EXPECT_TRUE(HasColours(*reader, kept));
  EXPECT_TRUE(ReadInkTints(*reader, kept));
}

TEST(GroupColourNames, KeepInksApart) {
  EXPECT_EQ(GetColourFolder("My Spots"), "idb.My~20Spots_cdb");
  // Case does not count in colour names, and a space equals an underscore. Two inks that differ
  // only in this would share their colours.
  EXPECT_EQ(GetColourName("Warm Red"), GetColourName("warm_RED"));
  EXPECT_TRUE(CanHaveColours("Gold", "Gold"));
  // A raster ink "Gold" needs a group "gold_ras", and that is already the group of a book with
  // this name.
  EXPECT_FALSE(CanHaveColours("GOLD_ras", "Gold"));
  EXPECT_TRUE(CanHaveColours("Spots", std::string(200, 'a')));
  // The length counts after escaping: 200 letters fit, while 100 slashes grow too long.
  EXPECT_FALSE(CanHaveColours("Spots", std::string(100, '/')));
}
