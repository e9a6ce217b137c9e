/*
 * Turns inks into JSON entries with MakeInkEntry and MakeTintEntry, reads them again with MakeInk,
 * and compares both the text and the resulting ink. The fixture builds inks from device values or
 * from three measured tints, and binds them to one sample library that stays open for the whole
 * test. Several tests change an entry between writing and reading, to stand for a missing press or
 * for what another program wrote. The tints of a measured ink travel in a second JSON value, so
 * reading such an ink back takes both.
 */
#include "ink/book/ink_entry.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "library/tlibrary.h"
#include "support/sample_library.h"

using namespace TQor::InkBook;
using nlohmann::json;
using TQor::InkBookType;

namespace {

Spectrum Flat(double value) {
  Spectrum spectrum;
  spectrum.fill(value);
  return spectrum;
}

class InkEntryTest : public testing::Test {
 protected:
  InkHandle ColourInk(TInk::Description description, const std::string& process, std::vector<double> values) {
    return std::make_shared<TInk>(library_, std::move(description),
                                  std::make_shared<TCOLOR>(library_, "", process, std::move(values)));
  }
  // The first number of a tint is the part left free of ink: 0 is the solid and 1 the bare ground.
  // Then come the spectra on white, grey and black, so the solid on white is Flat(0.1) and the
  // middle tint on white Flat(0.4), which the tests look for after reading.
  InkHandle MeasuredInk(TInk::Type type) {
    const std::vector<TRealInk::Tint> tints{{0, Flat(0.1), Flat(0.08), Flat(0.02)},
                                            {0.5, Flat(0.4), Flat(0.3), Flat(0.03)},
                                            {1, Flat(0.9), Flat(0.5), Flat(0.05)}};
    return std::make_shared<TInk>(library_, TInk::Description{.name = "any", .type = type},
                                  TRealInk::Make(tints));
  }
  // Without the last argument the tints are a null JSON value, as for an ink that was not
  // measured.
  InkHandle Read(const json& entry, InkBookType book = InkBookType::Local, const json& tints = {}) {
    return MakeInk(library_, "Spots", book, entry, tints);
  }

  // Must be declared before library_, which is initialised from it; members are set up in the
  // order of their declaration.
  std::shared_ptr<TQorLibrary> handle_ = TQor_Init(SampleLibrary().string());
  std::shared_ptr<TLibrary> library_ = handle_->Get();
};

TEST_F(InkEntryTest, TellsAllOfAnInkThatOneColourKnows) {
  const auto ink = ColourInk({.name = "other",
                              .abbreviation = "WR",
                              .opacity = 0.12345,
                              .measurementCondition = "M1",
                              .isModified = true},
                             "ISOCoated_v2_eci.icc", {10, 20.0005, 30, 0});
  // The entry takes the name given here, not the "other" of the description. Numbers are rounded
  // to three decimals: the opacity 0.12345 becomes 0.123 and the amount 20.0005 becomes 20.001.
  const json entry = MakeInkEntry(*ink, "Warm Red", {1, 2, 3}, InkBookType::Local);
  json known = entry;  // to earlier programs, too
  known.erase(kPrintedColour);
  EXPECT_EQ(known, json({{"inkName", "Warm Red"},
                         {"position", {1, 2, 3}},
                         {"inkDefinition", "solid"},
                         {"entranceProfile", "ISOCoated_v2_eci.icc"},
                         {"solidValues", {10.0, 20.001, 30.0, 0.0}},
                         {"opacity", 0.123},
                         {"mc", "M1"},
                         {"edited", true},
                         {"abbr", "WR"}}));
  EXPECT_EQ(PositionFromJson(entry), (TBookPosition{1, 2, 3}));

  const auto read = Read(entry);
  ASSERT_TRUE(read);
  EXPECT_EQ(read->GetInkInfo(), TQor::InkInfo("Spots", "Warm Red"));
  // Writing the ink that was read gives the very same entry, the printed colour included. Rounded
  // numbers therefore stay as they are, and storing a book again and again does not make its inks
  // drift.
  EXPECT_EQ(MakeInkEntry(*read, "Warm Red", {1, 2, 3}, InkBookType::Local), entry);
}

TEST_F(InkEntryTest, TellsWhatAmountsOfAPressLookLike) {
  const auto ink = ColourInk({.name = "Leaf"}, "crom_offs", {20, 190, 100, 0});
  json entry = MakeInkEntry(*ink, "Leaf", {0, 0, 0}, InkBookType::Local);
  // An ink without a colour gives a lightness of -1, which no real colour has.
  const auto lab = [](const InkHandle& any) {
    return any->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light).value_or(std::array{-1.0, 0.0, 0.0});
  };
  const auto expected = lab(ink);
  bool failed = false;
  const std::string digest = ink->GetContentHash(failed);
  // The press is missing, or another one has its name.
  for (const char* const press : {"crom_offs", "Gone", "Uncoated press.icc"}) {
    entry["entranceProfile"] = press;
    // For "Gone" there is no press to calculate with, so the colour has to come from what the
    // entry keeps under kPrintedColour. The process alone is changed, while amounts and kept
    // colour stay.
    EXPECT_EQ(lab(Read(entry)), expected) << press;
  }
  entry["entranceProfile"] = "crom_offs";
  EXPECT_EQ(Read(entry)->GetContentHash(failed), digest);
  // The content hash takes in the kept colour: moving its first value by 0.1 must change the hash,
  // while the untouched colour gave the hash of the ink that was written.
  entry[kPrintedColour]["solid"][0] = entry[kPrintedColour]["solid"][0].get<double>() + 0.1;
  EXPECT_NE(Read(entry)->GetContentHash(failed), digest);
  // Earlier programs told amounts alone.
  entry.erase(kPrintedColour);
  EXPECT_EQ(lab(Read(entry)), expected);
  // With the press at hand, an entry without a kept colour has the same hash as one with the right
  // colour, so both count as the same ink.
  EXPECT_EQ(Read(entry)->GetContentHash(failed), digest);
}

TEST_F(InkEntryTest, KeepsNoPrintedColourOfAFormerInk) {
  const json spectrum = std::vector<double>(36, 0.5), lab{50, 40, 20};
  const json ofLab{{"process", "lab"}, {"solid", {50.0004, 40, 20}}, {"paper", {95, 0, 0}}};
  // Where the solid is itself a colour, the kept one must agree with it. A lightness of 50 beside
  // 50.0004 is the same after rounding to three decimals, so the kept colour stays; 60 beside 50
  // belongs to a former ink and goes, and so does a Lab colour beside a spectrum. Amounts of a
  // press leave it in place.
  const struct {
    json process, solid, printed;
    bool isOwn;
  } cases[] = {{"crom_offs", {20, 190, 100, 0}, ofLab, true},
               {"lab", lab, ofLab, true},  // beside its paper
               {"lab", {60, 40, 20}, ofLab, false},
               {"spec", spectrum, ofLab, false}};
  for (const auto& [process, solid, printed, isOwn] : cases) {
    json entry{{"entranceProfile", process}, {"solidValues", solid}, {kPrintedColour, printed}};
    DropFormerPrintedColour(entry);
    EXPECT_EQ(entry.contains(kPrintedColour), isOwn) << process << solid;
  }
}

TEST_F(InkEntryTest, KeepsTheTintsOfMeasuredInksApart) {
  // Raster inks keep the spectra on all three grounds, 3 tints * 3 grounds * 72 characters = 648;
  // the others keep those on white, 3 * 72 = 216. The last two cases write the same definition, so
  // the kind of the book decides which type is read.
  const struct {
    TInk::Type type;
    InkBookType book;
    const char* definition;
    TInk::Type readType;
    std::size_t textSize;
  } cases[] = {
      {TInk::Type::Raster, InkBookType::Local, "solidTintsAndOverprints", TInk::Type::Raster, 3 * 3 * 72},
      {TInk::Type::LwInk, InkBookType::Local, "solidAndTints", TInk::Type::LwInk, 3 * 72},
      {TInk::Type::LwInk, InkBookType::ColourLibrary, "solidAndTints", TInk::Type::Glentor, 3 * 72}};
  for (const auto& [type, book, definition, readType, textSize] : cases) {
    const auto ink = MeasuredInk(type);
    const json entry = MakeInkEntry(*ink, "Foil", {0, 0, 0}, book), tints = MakeTintEntry(*ink);
    EXPECT_EQ(entry["inkDefinition"], definition);
    EXPECT_EQ(entry["entranceProfile"], "spec");
    EXPECT_EQ(tints["spec"].get<std::string>().size(), textSize);

    const auto read = Read(entry, book, tints);
    // Stops here if nothing was read, as the lines below follow these pointers.
    ASSERT_TRUE(read && read->GetRealInk());
    EXPECT_EQ(read->GetInkType(), readType);
    ASSERT_EQ(read->GetRealInk()->GetTints().size(), 3u);
    EXPECT_EQ(read->GetRealInk()->GetTints()[1].onWhite, Flat(0.4));
    EXPECT_EQ(read->GetRealInk()->GetSolid(), Flat(0.1));
  }
  // An ink given by a Lab colour has no tints to keep, which is told by null and not by an empty
  // object.
  EXPECT_TRUE(MakeTintEntry(*ColourInk({}, "lab", {50, 0, 0})).is_null());
}

TEST_F(InkEntryTest, TellsThePartOfAnInkAmongStandards) {
  const InkStandard master{true, {}, {}, {}},
      dependent{false, {"Brand", "Red"}, "North", {{"substrate", "coated"}}},
      withoutParameters{false, {"Brand", "Red"}, "North", {}};
  const json dependentEntry{
      {"standardsType", "dependent"},
      {"masterStandard", {{"bookName", "Brand"}, {"inkName", "Red"}, {"cloudAccount", "North"}}},
      {"printingParameters", {{"substrate", "coated"}}}};
  // A master is told in a cloud book alone, and a dependent ink needs printing parameters to be
  // told at all. Where nothing is told, value() below returns null for the missing member, which
  // equals the nullptr of the case.
  const struct {
    InkStandard standard;
    InkBookType book;
    json told;
  } cases[] = {{master, InkBookType::Cloud, {{"standardsType", "master"}}},
               {master, InkBookType::Local, nullptr},
               {dependent, InkBookType::Local, dependentEntry},
               {withoutParameters, InkBookType::Cloud, nullptr},
               {{}, InkBookType::Cloud, nullptr}};
  for (const auto& [standard, book, told] : cases) {
    const json entry =
        MakeInkEntry(*ColourInk({.standard = standard}, "lab", {50, 0, 0}), "Red", {0, 0, 0}, book);
    EXPECT_EQ(entry.value("standardization", json()), told);
    // A standard that was not told is lost on the way: the ink comes back with an empty
    // InkStandard, not with the one it had.
    EXPECT_EQ(Read(entry)->GetDescription().standard, told.is_null() ? InkStandard() : standard) << told;
  }
}

TEST_F(InkEntryTest, ReadsWhatOtherProgramsWroteAsFarAsItGoes) {
  const json spectrum = std::vector<double>(36, 0.5);
  // Two degrees of loss are told apart. A missing process or too few values leave an ink without a
  // colour, so its name is still listed; without a name, or without the solid of a measured ink,
  // there is no ink at all. An unknown definition does no harm as long as the solid can be read.
  const struct {
    const char* what;
    json entry;
    bool isInk, hasColour;
  } cases[] = {
      {"nothing but a colour",
       {{"inkName", "a"}, {"entranceProfile", "lab"}, {"solidValues", {50, 0, 0}}},
       true,
       true},
      {"an unknown definition",
       {{"inkName", "a"}, {"inkDefinition", "new"}, {"entranceProfile", "spec"}, {"solidValues", spectrum}},
       true,
       true},
      {"a missing process",
       {{"inkName", "a"}, {"entranceProfile", "gone"}, {"solidValues", {1}}},
       true,
       false},
      {"too few values", {{"inkName", "a"}, {"entranceProfile", "lab"}, {"solidValues", {1}}}, true, false},
      {"no name", {{"entranceProfile", "lab"}, {"solidValues", {50, 0, 0}}}, false, false},
      {"a measured ink without a solid",
       {{"inkName", "a"}, {"inkDefinition", "solidAndTints"}},
       false,
       false},
      {"no object", 7, false, false}};
  for (const auto& [what, entry, isInk, hasColour] : cases) {
    const auto ink = Read(entry);
    EXPECT_EQ(ink != nullptr, isInk) << what;
    EXPECT_EQ(ink && ink->GetInkOnWhite(), hasColour) << what;
    // None of the entries has a position, and even the bare number 7 must give an empty one
    // instead of an exception.
    EXPECT_FALSE(PositionFromJson(entry)) << what;
  }
}

}  // namespace
