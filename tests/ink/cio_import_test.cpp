/*
 * Imports colours into ink books of a copied sample library and looks at the inks, messages and
 * books that result. Colours that can't be converted are left out and named in a message, while a
 * colour without a name or a full disk makes the whole import fail and leaves the books as they
 * were. The fixture's file mixes usable and unusable colours, and some tests add to it before they
 * import.
 */
#include "ink/database/cio_import.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "colourdb/colour_files.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "support/full_disk.h"
#include "support/sample_library.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"

namespace {

class ColourFileImport : public testing::Test {
 protected:
  // A missing ink or colour gives a lightness of -1, so that the comparison fails instead of the
  // access to an empty value.
  std::array<double, 3> LabOf(std::string_view ink) const {
    return inks->GetLab(TQor::InkInfo(std::string("Mine"), std::string(ink)))
        .value_or(std::array<double, 3>{-1, 0, 0});
  }

  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.root.string());
  const std::shared_ptr<TInkDatabase> inks = handle->Get()->GetInkDatabase();
  // Four of these become inks. "Short" has three values for a process that takes four, and
  // "Uneven" lacks the wavelengths that spread the same 31 values of "Flat" from 400 to 700 in
  // steps of 10.
  TColourFile file{.colours = {{"Lab", "LAB", {50, 20, -30}},
                               {"Solid/Cyan", "ISOCoated_v2_eci.icc", {100, 0, 0, 0}},
                               {"Unknown", "missing", {1, 2, 3}},
                               {"Short", "ISOCoated_v2_eci.icc", {1, 2, 3}},
                               {"Flat", "spec", std::vector<double>(31, 0.5), 400, 700},
                               {"Uneven", "spec", std::vector<double>(31, 0.5)},
                               {"Steps", "spec", {0, 0.1, 0.2, 0.3}, 380, 480}}};
};

}  // namespace

TEST_F(ColourFileImport, MakesInksOfColours) {
  ASSERT_TRUE(cdb_cio_to_cdb(*inks, file, "Mine"));
  EXPECT_EQ(inks->GetInks("Mine").size(), 4u);
  EXPECT_EQ(inks->GetBook("Mine")->GetDimensions(), (TBookDimensions{10, 5, 5}));
  EXPECT_NEAR(LabOf("Lab")[2], -30, 1e-6);
  EXPECT_NEAR(LabOf("Flat")[0], 76, 0.1);
  // Stored values lie 10 nm apart from 380 on, those of the file 100 / 3 nm. So 390 is 0.3 of a
  // step and gives 0.3 * 0.1 = 0.03, and 470 is 2.7 steps and gives 0.27.
  const auto steps = inks->NewInkByName("Mine", "Steps")->GetInkOnWhite()->GetStoredValues();
  EXPECT_NEAR(steps[1], 0.03, 1e-9);
  EXPECT_NEAR(steps[9], 0.27, 1e-9);

  const auto press = handle->Get()->GetProcFac()->MakeProc("ISOCoated_v2_eci.icc");
  // The press counts the other way round: 100 percent in the file is 0 here, and no ink is 1. In
  // the ink's name the slash has become a space.
  const double cyan[] = {0, 1, 1, 1};
  std::array<double, 3> lab;
  ASSERT_EQ(press->ToLab(cyan, lab, {}), 0);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(LabOf("Solid Cyan")[i], lab[i], 1e-3);
}

TEST_F(ColourFileImport, NamesWhatItLeavesOut) {
  file.colours.push_back({"Warm Red", "lab", {50, 60, 40}});
  file.colours.push_back({"warm_red", "lab", {30, 10, -50}});
  file.colours.push_back({"Bright", "lab", {500, 0, 0}});
  // Takes away what was reported before, so that the messages below are those of this import.
  TQor_TakeMessages();
  ASSERT_TRUE(cdb_cio_to_cdb(*inks, file, "Mine"));
  const std::string messages = TQor_TakeMessages();
  for (const char* const text : {"no process \"missing\" that prints colours. Left out: \"Unknown\"",
                                 "tell no colour. Left out: \"Uneven\", \"Bright\", \"Short\"",
                                 "\"warm_red\" has the same name in an ink book. Left out: \"Warm Red\""})
    EXPECT_THAT(messages, testing::HasSubstr(text));
  // Names that differ only in case and underscore are one name, and the later colour wins.
  EXPECT_NEAR(LabOf("Warm Red")[0], 30, 1e-6);

  const ChangeOutcome none =
      cdb_cio_to_cdb(*inks, {.colours = {{"House blue", "House press", {100}}}}, "New");
  EXPECT_THAT(none.WhyNot(), testing::HasSubstr("Left out: \"House blue\""));
  EXPECT_FALSE(inks->ResolveBookName("New"));
}

TEST_F(ColourFileImport, KnowsSpectraInPercent) {
  // An import takes 12.5 as percent and stores 0.125, but 217 is too much even for that.
  // TIDB_GetColorInk converts nothing and refuses 45.
  const std::vector<double> leaf(31, 12.5), bytes(31, 217);
  ASSERT_TRUE(cdb_cio_to_cdb(*inks, {.colours = {{"Leaf", "spec", leaf, 400, 700}}}, "Mine"));
  EXPECT_NEAR(inks->NewInkByName("Mine", "Leaf")->GetInkOnWhite()->GetStoredValues()[0], 0.125, 1e-9);
  EXPECT_FALSE(cdb_cio_to_cdb(*inks, {.colours = {{"Paper", "spec", bytes, 400, 700}}}, "Mine"));
  const double spectrum[36] = {45, 12};
  const char* error = nullptr;
  EXPECT_FALSE(TIDB_GetColorInk(handle, "spec", spectrum, 0, nullptr, &error));
  EXPECT_STREQ(error, "The spectrum is not one of reflectances from 0 to 1");
}

TEST_F(ColourFileImport, LeavesTheBookAsItWasWhenItFails) {
  ASSERT_TRUE(cdb_cio_to_cdb(*inks, {.colours = {{"Lab", "lab", {10, 0, 0}}}}, "Mine"));
  // The nameless colour comes last, so an import that stored the ones before it would show as more
  // inks or a lightness of 50.
  file.colours.push_back({"", "lab", {1, 2, 3}});
  EXPECT_FALSE(cdb_cio_to_cdb(*inks, file, "Mine"));
  EXPECT_EQ(inks->GetInks("Mine").size(), 1u);
  EXPECT_NEAR(LabOf("Lab")[0], 10, 1e-6);
  EXPECT_FALSE(cdb_cio_to_cdb(*inks, file, "New"));
  EXPECT_FALSE(inks->ResolveBookName("New"));

  file.colours.pop_back();
  {
    const FullDisk full;
    EXPECT_FALSE(cdb_cio_to_cdb(*inks, file, "Mine"));
    EXPECT_FALSE(cdb_cio_to_cdb(*inks, file, "New"));
  }
  EXPECT_FALSE(inks->ResolveBookName("New"));
  EXPECT_NEAR(LabOf("Lab")[0], 10, 1e-6);
  ASSERT_TRUE(cdb_cio_to_cdb(*inks, file, "Mine"));
  EXPECT_NEAR(LabOf("Lab")[0], 50, 1e-6);
}

TEST_F(ColourFileImport, TakesTheFilesOfHosts) {
  const fs::path colours = sample.root / "Old colours.cio";
  ASSERT_TRUE(SaveFile(colours,
                       "[Quarn Graphics CIO]\nnum of colours=1\n[Red]\nentrance process=lab\n"
                       "number of values=3\nv0=50 60 40\n"));
  char error[512];
  // Without a book name the file's own name, less its extension, is used, so the second import
  // meets the book of the first.
  EXPECT_EQ(TIDB_ImportInkBook(handle, colours.c_str(), "", error), 0) << error;
  EXPECT_TRUE(TIDB_GetInk(handle, "Old colours", "Red"));
  EXPECT_EQ(TIDB_ImportInkBook(handle, colours.c_str(), "", error), -1);
  EXPECT_THAT(error, testing::StartsWith("Temporary book name already exists!"));
}
