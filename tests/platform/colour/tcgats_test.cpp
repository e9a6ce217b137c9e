/*
 * Checks the CGATS table class, which is filled from lists, from text or a file, or by selecting
 * from another table, and can be written back as text. Most tests build a table, ask for its
 * contents and often send it through WriteToBuffer and FromText to see that nothing is lost.
 * Errors are kept in the table: GetErrorCode says which kind and GetErrorText gives the words, so
 * tests check the code before they read samples. Reading accepts much looser text than writing
 * produces.
 */
#include "platform/colour/tcgats.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <random>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/files/files.h"
#include "platform/text/comma_locale.h"

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pointwise;
using Rows = std::vector<std::vector<double>>;
using Names = std::vector<std::string>;

// Everything that can be asked of a table.
void ExpectSame(const TCgats& a, const TCgats& b) {
  EXPECT_TRUE(a.HasSameMeasurementsAs(b));
  ASSERT_EQ(a.GetNrSamples(), b.GetNrSamples());
  // ASSERT stops at the first wrong name, which matters for tables of 200,000 samples. It leaves
  // just this function, so a caller that must stop too has to ask HasFailure().
  for (int i = 0; i < a.GetNrSamples(); ++i) ASSERT_EQ(a.GetSampleName(i), b.GetSampleName(i));
  EXPECT_EQ(a.ContainsSampleNames(), b.ContainsSampleNames());
  EXPECT_EQ(a.IsCMYKDefined(), b.IsCMYKDefined());
  EXPECT_EQ(a.IsNColorDefined(), b.IsNColorDefined());
  EXPECT_EQ(a.GetSpotColorDescriptions(), b.GetSpotColorDescriptions());
  EXPECT_EQ(a.GetCustomProcessColorDescriptions(), b.GetCustomProcessColorDescriptions());
  EXPECT_EQ(a.GetLayoutInfo(), b.GetLayoutInfo());
  // Comparing the texts also covers Lab, spectra and whatever else is written but not asked for
  // above.
  EXPECT_EQ(a.WriteToBuffer(), b.WriteToBuffer());
}

TEST(Cgats, WritesItsText) {
  TCgats table(TCgats::Lists{.device = {{0}, {100}},
                             .lab = {{95, 0, -2}, {48.25, 74, -3}},
                             .spectra = {{0.81, 0.84}, {0.075, 0.0775}},
                             .wavelengths = {400, 410},
                             .sampleNames = {"A1", "say \"no\""},
                             .colorants = {"pms1000c/Warm Red"}});
  // The ink set is written as its number, the 22 in the eleventh place below. The name goes under
  // a keyword of its own because it may hold commas and quotes.
  table.AddLayoutInfo(
      {15, 13, 1, 1, 0, 0, -1, -1, 0, -1, TQor::InkSet::UserDefined, 0, "M1, \"white\" backing"});
  // Quotes inside a string are doubled, and SAMPLE_ID is counted from 1 by the writer. The 8
  // fields are the number, the name, one ink, three Lab values and two wavelengths.
  const std::string text = R"(CGATS.17
ORIGINATOR "tqor"
KEYWORD "TQOR_LAYOUT"
TQOR_LAYOUT "15 13 1 1 0 0 -1 -1 0 -1 22 0"
KEYWORD "TQOR_LAYOUT_NAME"
TQOR_LAYOUT_NAME "M1, ""white"" backing"
KEYWORD "TQOR_COLORANTS"
TQOR_COLORANTS "spot"
KEYWORD "TQOR_COLORANT_1"
TQOR_COLORANT_1 "pms1000c/Warm Red"
NUMBER_OF_FIELDS 8
BEGIN_DATA_FORMAT
SAMPLE_ID SAMPLE_NAME 1CLR_1 LAB_L LAB_A LAB_B SPECTRAL_NM400 SPECTRAL_NM410
END_DATA_FORMAT
NUMBER_OF_SETS 2
BEGIN_DATA
1 "A1" 0 95 0 -2 0.81 0.84
2 "say ""no""" 100 48.25 74 -3 0.075 0.0775
END_DATA
)";
  EXPECT_EQ(table.WriteToBuffer(), text);
  ExpectSame(TCgats::FromText(text), table);
}

// Builds lists that are valid but otherwise as varied as possible; each part except the device
// values is present about half the time. The draws come from the caller's generator, so adding or
// moving one changes all later tables.
TCgats::Lists RandomLists(std::mt19937& random, int samples) {
  const auto oneOf = [&random](int count) { return static_cast<int>(random() % count); };
  std::uniform_real_distribution<double> unit(0, 1);
  // Two values in three lie between the limits and the third is exactly one of them, because the
  // ends would hardly ever come up otherwise.
  const auto rows = [&](int width, double low, double high) {
    Rows rows(samples, std::vector<double>(width));
    for (auto& row : rows)
      for (double& value : row) value = low + (high - low) * (oneOf(3) ? unit(random) : oneOf(2));
    return rows;
  };
  // Names that are hard to keep in text: empty ones, quotes, a tab, outer blanks, a comment sign,
  // a letter outside ASCII, a keyword and a decimal comma.
  static const Names names{"",        "A1",  "\"",   "\"\"",     "Warm Red", "a\tb",
                           " blank ", "# 7", "Grün", "END_DATA", "1,5"};
  const auto pickNames = [&](int count) {
    Names picked(count);
    for (auto& name : picked) name = names[oneOf(static_cast<int>(names.size()))];
    return picked;
  };

  TCgats::Lists lists;
  // 0 to 9 channels, where 0 leaves the device list empty.
  const int channels = oneOf(10);
  if (channels > 0) lists.device = rows(channels, 1, 0);
  // Here 1 means no ink and 0 full ink, so the tables also go through the inversion to percent.
  lists.full = 0, lists.none = 1;
  if (oneOf(2)) lists.lab = rows(3, -100, 100);
  if (oneOf(2)) lists.xyz = rows(3, 0, 100);
  if (oneOf(2)) lists.sampleNames = pickNames(samples);
  if (oneOf(2)) {
    // The last step is 15 and not 10, so the wavelengths cannot be rebuilt from a start and a
    // step.
    lists.wavelengths = {380, 390, 400.0, 415};
    lists.spectra = rows(4, 0, 1.2);
  }
  // Without samples the device list has no row that tells the number of channels, and the colorant
  // names would have nothing to fit.
  if (channels > 0 && samples > 0 && oneOf(2)) {
    lists.colorants = pickNames(channels);
    lists.processColorants = oneOf(2);
  }
  return lists;
}

TEST(Cgats, AnyTableComesBackEqualFromItsTextInAnyLocale) {
  std::mt19937 random(3);
  // Declared before the loop so that writing and reading both happen under it: neither may take
  // its decimal sign from the locale.
  const CommaLocale locale;
  for (int i = 0; i < 300; ++i) {
    // Sizes go from 0 to 19, so empty tables are included, and the last round is one large table.
    const TCgats table(RandomLists(random, i < 299 ? i % 20 : 200'000));
    ASSERT_EQ(table.GetErrorCode(), 0) << table.GetErrorText();
    const TCgats again = TCgats::FromText(table.WriteToBuffer());
    ASSERT_EQ(again.GetErrorCode(), 0) << again.GetErrorText();
    ExpectSame(again, table);
    // Ends the test at the first table that differs and shows the start of its text, which is
    // enough to rebuild the case.
    if (HasFailure()) FAIL() << table.WriteToBuffer().substr(0, 2000);
  }
}

TEST(Cgats, DeviceValuesBecomeExactPercent) {
  // ElementsAre compares exactly. Plain arithmetic would miss: 100 * (1 - 0.7) gives
  // 30.000000000000004 in doubles, not 30.
  const TCgats table(TCgats::Lists{.full = 0, .none = 1, .device = {{1, 0.7, 0.9, 0}}});
  EXPECT_THAT(table.GetCoordinates(0), ElementsAre(0, 30, 10, 100));
  EXPECT_TRUE(table.IsCMYKDefined());
  EXPECT_EQ(table.GetNrProcessColors(), 4);
  // A sample number past the end gives an empty list, just like a kind of value that the table
  // lacks.
  EXPECT_THAT(table.GetCoordinates(1), IsEmpty());
  EXPECT_THAT(table.GetLab(0), IsEmpty());
}

TEST(Cgats, ColorantsHaveOneKind) {
  // The same three channels become three kinds of table: without names n-colour, with names spot,
  // and with names and processColorants custom.
  const Rows three{{0, 0, 0}};
  const Names names{"a/x", "b/y", "c/z"};
  const TCgats unnamed(TCgats::Lists{.device = three}),
      spot(TCgats::Lists{.device = three, .colorants = names}),
      custom(TCgats::Lists{.device = three, .colorants = names, .processColorants = true});
  EXPECT_TRUE(unnamed.IsNColorDefined());
  EXPECT_TRUE(spot.IsSpotColorDefined());
  EXPECT_FALSE(spot.ContainsProcessColors());
  EXPECT_EQ(spot.GetNrSpotColors(), 3);
  EXPECT_EQ(spot.GetSpotColorDescriptions(), names);
  EXPECT_TRUE(custom.IsCustomDefined());
  EXPECT_FALSE(custom.IsNColorDefined());
  EXPECT_EQ(custom.GetNrProcessColors(), 3);
  EXPECT_EQ(custom.GetCustomProcessColorDescriptions(), names);
}

TEST(Cgats, ListsThatDoNotFitAreAnError) {
  // One broken rule per case, in order: rows of unequal length, unequal sample counts, a Lab of
  // two values, too few wavelengths, descending wavelengths, too many sample names, too many
  // colorants, equal values for full and none, which leave no range to divide by, and NaN.
  const TCgats::Lists cases[] = {{.device = {{0, 0}, {0}}},
                                 {.device = {{0}, {0}}, .lab = {{50, 0, 0}}},
                                 {.lab = {{50, 0}}},
                                 {.spectra = {{0.5, 0.5}}, .wavelengths = {400}},
                                 {.spectra = {{0.5, 0.5}}, .wavelengths = {410, 400}},
                                 {.device = {{0}}, .sampleNames = {"a", "b"}},
                                 {.device = {{0}}, .colorants = {"a/a", "b/b"}},
                                 {.full = 1, .none = 1, .device = {{1}}},
                                 {.device = {{std::nan("")}}}};
  for (const auto& lists : cases) {
    const TCgats table(lists);
    // The pointer difference is the index of the case. A refused table writes an empty text, and a
    // copy of it keeps the error.
    EXPECT_EQ(table.GetErrorCode(), TCgats::kUnfitLists) << &lists - cases;
    EXPECT_NE(table.GetErrorText(), "");
    EXPECT_EQ(table.WriteToBuffer(), "");
    EXPECT_EQ(TCgats(table).GetErrorCode(), TCgats::kUnfitLists);
  }
}

TEST(Cgats, ReadsTheFilesOfOthers) {
  // Mixes three kinds of line ends, keywords in either case, a comment after a quoted string,
  // field names over two lines and a stated number of sets that is far too high. Rows are
  // therefore read up to the end keyword and not by the count. The second data block has no
  // effect.
  const TCgats table = TCgats::FromText(
      "ECI2002 6\" chart\r\n"
      "originator \"A, \"\"B\"\"\"  # comment\r"
      "BEGIN_DATA_FORMAT\n"
      "SampleID\tSAMPLE_NAME\tREMARK cmykog_c CMYKOG_M CMYKOG_Y CMYKOG_K CMYKOG_O CMYKOG_G\n"
      "XYZ_X SPECTRAL_NM_410 SPECTRAL_NM400\n"
      "END_DATA_FORMAT\n"
      "NUMBER_OF_SETS 999999999\n"
      "BEGIN_DATA\n"
      "1 \"a b\" none 0 10 20 30,5 40 100 7 81 79  # first\n"
      "\n"
      "2\tPaper White\t\t0\t0\t0\t0\t0\t0\t7\t3e1\t.5\n"
      "3\tWarm Red\t\t0\t0\t0\t0\t0\t0\t7\t3e1\t.5\t\n"
      "\t4\tWarm Grey 2\t\t0\t0\t0\t0\t0\t0\t7\t3e1\t.5\n"
      "end_data\n"
      "BEGIN_DATA\n"
      "and so on\n");
  ASSERT_EQ(table.GetErrorCode(), 0) << table.GetErrorText();
  EXPECT_EQ(table.GetNrTables(), 1);
  ASSERT_EQ(table.GetNrSamples(), 4);
  EXPECT_TRUE(table.IsNColorDefined());
  EXPECT_EQ(table.GetInkLetters(), "cmykog");
  EXPECT_EQ(TCgats::FromText(table.WriteToBuffer()).GetInkLetters(), "cmykog");
  // XYZ_X stands alone, and one component of three is no colour.
  EXPECT_FALSE(table.ContainsXyz());
  EXPECT_THAT(table.GetCoordinates(0), ElementsAre(0, 10, 20, 30.5, 40, 100));
  // The file names 410 before 400; wavelengths come out ascending and the values move with them.
  // They are percents, so 81 and 79 become 0.79 at 400 and 0.81 at 410.
  EXPECT_THAT(table.GetWaveLengths(), ElementsAre(400, 410));
  EXPECT_THAT(table.GetSpectrum(0), ElementsAre(0.79, 0.81));
  EXPECT_THAT(table.GetSpectrum(1), ElementsAre(0.005, 0.3));
  EXPECT_EQ(table.GetSampleName(0), "a b");
  // In rows with tabs, blanks belong to the name and two tabs in a row enclose an empty field. A
  // tab at the end or the start of a row, as in the next two samples, must not shift the fields.
  EXPECT_EQ(table.GetSampleName(1), "Paper White");
  EXPECT_EQ(table.GetSampleName(2), "Warm Red");
  EXPECT_EQ(table.GetSampleName(3), "Warm Grey 2");
}

TEST(Cgats, TellPrintedInksThatTheirFieldsDontName) {
  // A field is told when it looks like an ink, is not read and holds something other than zero.
  // CMYK_O is 0 in both rows and so is not listed. Names, remarks, sums and densities are no inks,
  // even when their values are numbers.
  const struct {
    std::string fields, values;
    std::vector<std::string> unread;
  } cases[] = {{"CMYK_O CMYK_G", "0 40", {"CMYK_G"}}, {"SPOT_1 SPOT_ORANGE", "0 100", {"SPOT_ORANGE"}},
               {"GOLD D_VIS", "100 1.8", {"GOLD"}},   {"SPOT_NAME REMARK", "Orange 7", {}},
               {"SPOT_NAME CMYK_SUM", "485 310", {}}, {"RGB_R 5CLR_1", "255 30", {}}};
  for (const auto& [fields, values, unread] : cases) {
    const TCgats table =
        TCgats::FromText("BEGIN_DATA_FORMAT\nCMYK_C CMYK_M CMYK_Y CMYK_K " + fields +
                         "\nEND_DATA_FORMAT\nBEGIN_DATA\n10 0 0 0 " + values + "\n0 0 0 0 0 0\nEND_DATA\n");
    ASSERT_EQ(table.GetErrorCode(), 0) << table.GetErrorText();
    EXPECT_EQ(table.GetUnreadFields(), unread) << fields;
  }
}

TEST(Cgats, KnowAnInkThatIsAloneByItsLetter) {
  // One ink is recognised when its field carries a known prefix; 1CLR_1 counts too but has no
  // letter. Where none is recognised both fields are listed, even the second, which holds 0.
  const struct {
    std::string field, inks;
    std::vector<std::string> unread;
  } cases[] = {{"CMYK_K", "k", {}},
               {"cmykog_o", "o", {}},
               {"1CLR_1", "", {}},
               {"K", "", {"K"}},
               {"SPOT_1 REMARK", "", {"SPOT_1", "REMARK"}},
               {"CMYK_K CMYK_C", "", {"CMYK_K", "CMYK_C"}}};
  for (const auto& [field, inks, unread] : cases) {
    const TCgats table = TCgats::FromText("BEGIN_DATA_FORMAT\nSAMPLE_ID LAB_L LAB_A LAB_B " + field +
                                          "\nEND_DATA_FORMAT\nBEGIN_DATA\n1 50 0 0 70" +
                                          (unread.size() > 1 ? " 0" : "") + "\nEND_DATA\n");
    // The comparison takes true as 1: one process colour if the field was read, none otherwise.
    EXPECT_EQ(table.GetNrProcessColors(), unread.empty()) << field << table.GetErrorText();
    EXPECT_EQ(table.GetInkLetters(), inks) << field;
    EXPECT_EQ(table.GetUnreadFields(), unread);
    const TCgats again = TCgats::FromText(table.WriteToBuffer());
    EXPECT_EQ(again.GetInkLetters(), inks);
    EXPECT_TRUE(again.HasSameMeasurementsAs(table));
  }
}

TEST(Cgats, ColoursInXyzHaveTheLabOfTheirLight) {
  // The XYZ values are the white of the light that the keywords state, so Lab must be 100, 0, 0;
  // read with another white they would be tinted. D50 with 2 degrees is the usual light and leaves
  // GetOtherLight empty. Page=10 must not pass for an observer angle. In the last case the Lab of
  // the file wins over its XYZ.
  const struct {
    std::string keywords, fields, values;
    double b;
    std::string otherLight = "";
  } cases[] = {
      {"", "XYZ_X XYZ_Y XYZ_Z", "96.42 100 82.49", 0},
      {"WEIGHTING_FUNCTION \"ILLUMINANT, D65\"\n", "XYZ_X XYZ_Y XYZ_Z", "95.04 100 108.88", 0,
       "D65, 2 degree"},
      {"KEYWORD \"ILLUMINANT\"\nILLUMINANT \"D65\"\n", "XYZ_X XYZ_Y XYZ_Z", "95.04 100 108.88", 0,
       "D65, 2 degree"},
      {"MEASUREMENT_SOURCE \"Illumination=D65 ObserverAngle=10 WhiteBase=Abs\"\n", "XYZ_X XYZ_Y XYZ_Z",
       "94.81 100 107.32", 0, "D65, 10 degree"},
      {"MEASUREMENT_SOURCE \"Illumination=D50 ObserverAngle=2 Page=10\"\n", "XYZ_X XYZ_Y XYZ_Z",
       "96.42 100 82.49", 0},
      {"WEIGHTING_FUNCTION \"OBSERVER, 10 degree\"\nWEIGHTING_FUNCTION \"ILLUMINANT, D65\"\n",
       "XYZ_X XYZ_Y XYZ_Z", "94.81 100 107.32", 0, "D65, 10 degree"},
      {"ILLUMINATION_NAME \"D65\"\nOBSERVER_ANGLE \"10\"\n", "XYZ_X XYZ_Y XYZ_Z", "94.81 100 107.32", 0,
       "D65, 10 degree"},
      {"", "XYZ_X XYZ_Y XYZ_Z LAB_L LAB_A LAB_B", "96.42 100 82.49 100 0 7", 7},
  };
  for (const auto& [keywords, fields, values, b, otherLight] : cases) {
    const TCgats table = TCgats::FromText(keywords + "BEGIN_DATA_FORMAT\n" + fields +
                                          "\nEND_DATA_FORMAT\nBEGIN_DATA\n" + values + "\nEND_DATA\n");
    ASSERT_TRUE(table.ContainsXyz()) << table.GetErrorText();
    // The whites are given with two decimals, so an exact 0 cannot be expected.
    EXPECT_THAT(table.GetLab(0), Pointwise(DoubleNear(0.1), {100.0, 0.0, b})) << keywords << fields;
    EXPECT_EQ(table.GetOtherLight(), otherLight) << keywords;
    const TCgats again = TCgats::FromText(table.WriteToBuffer());
    EXPECT_THAT(again.GetLab(0), ElementsAreArray(table.GetLab(0)));
    EXPECT_EQ(again.GetOtherLight(), otherLight);
  }
}

TEST(Cgats, AreNotDarkenedByOneDamagedValue) {
  // A value above 1 may mean that the spectra are percents, which would turn 0.5 into 0.005. One
  // such value in 100 samples must not decide that.
  std::string text = "BEGIN_DATA_FORMAT\nSPECTRAL_NM400\nEND_DATA_FORMAT\nBEGIN_DATA\n8.5\n";
  for (int sample = 1; sample < 100; ++sample) text += "0.5\n";
  EXPECT_THAT(TCgats::FromText(text + "END_DATA\n").GetSpectrum(1), ElementsAre(0.5));
}

TEST(Cgats, TellPercentsOfABlackBoardFromFluorescence) {
  const std::string head =
      "BEGIN_DATA_FORMAT\nSPECTRAL_NM400 SPECTRAL_NM410 SPECTRAL_NM420\nEND_DATA_FORMAT\nBEGIN_DATA\n";
  // Both samples peak at 1.7, so the maximum cannot tell them apart. The first is above 1
  // throughout and is read as percents, 1.5 becoming 0.015; the second exceeds 1 at one wavelength
  // and stays as it is.
  const struct {
    std::string sample;
    double first;
  } cases[] = {{"1.5 1.6 1.7\n", 0.015}, {"0.4 0.8 1.7\n", 0.4}};
  for (const auto& [sample, first] : cases)
    EXPECT_DOUBLE_EQ(TCgats::FromText(head + sample + "0.4 0.5 0.4\nEND_DATA\n").GetSpectrum(0)[0], first);
}

TEST(Cgats, TellsWhereATextIsWrong) {
  const std::string head = "CGATS.17\nBEGIN_DATA_FORMAT\nSAMPLE_ID LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\n";
  const struct {
    std::string text, error;
  } cases[] = {{head + "BEGIN_DATA\n1 50 0 0\n", "Line 6: END_DATA"},
               {head + "BEGIN_DATA\n1 50 0\nEND_DATA\n", "Line 6"},
               {head + "BEGIN_DATA\n1 50 0 x\nEND_DATA\n", "x is no number"},
               {head + "BEGIN_DATA\n1 50 0 1e999\nEND_DATA\n", "1e999"},
               {head, "BEGIN_DATA"},
               {"CGATS.17\nBEGIN_DATA\n1 2\nEND_DATA\n", "BEGIN_DATA_FORMAT"},
               {"\xFF\xFEletters", "UTF-16"}};
  for (const auto& [text, error] : cases) {
    const TCgats table = TCgats::FromText(text);
    EXPECT_EQ(table.GetErrorCode(), TCgats::kNoValidText) << text;
    EXPECT_THAT(table.GetErrorText(), HasSubstr(error));
    EXPECT_EQ(table.GetNrSamples(), 0);
  }
  // A text without any table keywords is not an error but holds no tables, unlike the broken ones
  // above.
  const TCgats other = TCgats::FromText("Dear reader,\nthis is a letter.\n");
  EXPECT_EQ(other.GetErrorCode(), 0);
  EXPECT_EQ(other.GetNrTables(), 0);
}

TEST(Cgats, AFailedSaveLeavesTheTableSound) {
  const TemporaryFolder folder;
  TCgats table(TCgats::Lists{.lab = {{50, 1, 2}}});
  // The folder does not exist, so the save fails. The table must remain usable, which the second
  // save and the comparison prove.
  EXPECT_NE(table.SaveAs(folder.Path() / "missing" / "chart.txt"), 0);
  EXPECT_THAT(table.GetErrorText(), HasSubstr("chart.txt"));
  ASSERT_EQ(table.SaveAs(folder.Path() / "chart.txt"), 0);
  ExpectSame(TCgats(folder.Path() / "chart.txt"), table);
  // A file that cannot be read has its own code, apart from kNoValidText for one that was read but
  // makes no sense.
  EXPECT_EQ(TCgats(folder.Path() / "other.txt").GetErrorCode(), TCgats::kNotRead);
}

TEST(Cgats, CopiesSelectSamplesAndChannels) {
  TCgats source(TCgats::Lists{.device = {{0, 100}, {50, 20}, {100, 0}},
                              .lab = {{95, 0, 0}, {60, 1, 1}, {30, 2, 2}},
                              .sampleNames = {"a", "b", "c"},
                              .colorants = {"x/1", "x/2"}});
  ASSERT_EQ(source.AddInkBookNames(Names{"p", "q", "r"}), 0);
  // One name is needed per sample. The refused call must leave p, q and r in place, as the text of
  // the selection shows below.
  EXPECT_NE(source.AddInkBookNames(Names{"p"}), 0);
  source.AddLayoutInfo({.columns = 3, .rows = 1, .inkSet = TQor::InkSet::CMYKOG});

  // The list holds sample numbers: their order is kept and a number may come twice. The copy is
  // numbered afresh, so sample a is written as 2.
  const TCgats selected(source, std::vector{2, 0, 2});
  ASSERT_EQ(selected.GetNrSamples(), 3);
  EXPECT_THAT(selected.GetCoordinates(0), ElementsAre(100, 0));
  EXPECT_THAT(selected.GetLab(1), ElementsAre(95, 0, 0));
  EXPECT_EQ(selected.GetSampleName(2), "c");
  EXPECT_THAT(selected.WriteToBuffer(), HasSubstr("\n2 \"a\" \"p\" 0 100 95 0 0\n"));
  EXPECT_EQ(selected.GetInkSetNumber(), TQor::InkSet::CMYKOG);
  // The nearest numbers on either side of the valid 0 to 2.
  for (const int outside : {-1, 3}) EXPECT_NE(TCgats(source, std::vector{0, outside}).GetErrorCode(), 0);

  // With a third argument the list means channels: each entry is the source channel of a new one,
  // and -1 is filled with the 60. Sample 1 with 50 and 20 becomes 20, 60, 60, 50.
  const TCgats mapped(source, std::vector{1, -1, -1, 0}, 60);
  EXPECT_THAT(mapped.GetCoordinates(1), ElementsAre(20, 60, 60, 50));
  EXPECT_TRUE(mapped.IsCMYKDefined());
  EXPECT_THAT(mapped.GetLab(1), ElementsAre(60, 1, 1));
  EXPECT_EQ(mapped.GetNrOfCols(), 3);
  // The layout's columns survive, but its ink set described the old channels and is dropped.
  EXPECT_EQ(mapped.GetInkSetNumber(), TQor::InkSet::Unknown);
  EXPECT_NE(TCgats(source, std::vector{2}, 0).GetErrorCode(), 0);
}

TEST(Cgats, SolidsGiveTheColoursOfColorants) {
  // A solid is one channel at 100 and the rest at 0, so the overprint does not count. The last row
  // repeats the solid of the first channel, and the earlier row wins. Results follow the channels,
  // not the rows.
  const Rows device{{0, 0}, {100, 100}, {0, 100}, {100, 0}, {100, 0}};
  const TCgats table(
      TCgats::Lists{.device = device, .lab = {{95, 0, 0}, {20, 0, 0}, {50, 2, 2}, {50, 1, 1}, {49, 1, 1}}});
  const auto solids = table.GetColorValues(TCgats::ColorValues::lab);
  ASSERT_TRUE(solids);
  EXPECT_THAT(*solids, ElementsAre(ElementsAre(50, 1, 1), ElementsAre(50, 2, 2)));
  EXPECT_FALSE(table.GetColorValues(TCgats::ColorValues::spectra));
  // This selection lacks the solid of the first channel, and one missing solid means no result at
  // all, not a shorter list.
  EXPECT_FALSE(TCgats(table, std::vector{0, 1, 2}).GetColorValues(TCgats::ColorValues::lab));
}

TEST(Cgats, ReadsAPublishedCharacterisation) {
  const fs::path file = "/usr/share/color/icc/FOGRA39L.ti3";
  // Skipped and not failed, because the file is there only if that package is installed.
  if (!IsExistingNonDirectory(file)) GTEST_SKIP() << "needs Debian's package icc-profiles-free";
  const TCgats table(file);
  ASSERT_EQ(table.GetErrorCode(), 0) << table.GetErrorText();
  ASSERT_EQ(table.GetNrSamples(), 1617);
  EXPECT_TRUE(table.IsCMYKDefined());
  const TLabSpace space(WhiteOfD50());
  for (int i = 0; i < table.GetNrSamples(); ++i) {
    std::array<double, 3> lab;
    space.XYZToLab(table.GetXyz(i), lab);
    // Ties the two ways of asking together: XYZ converted on the D50 white must agree with GetLab
    // for the same sample.
    for (int c = 0; c < 3; ++c) ASSERT_NEAR(lab[c], table.GetLab(i)[c], 0.3) << i;
  }
}

}  // namespace
