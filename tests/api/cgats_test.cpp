/*
 * These tests pass measurement tables (TCgats) through the exported functions that open, merge,
 * resample, complete, average, correct, scramble and split them. Measured charts come from a
 * simulated Press, which can also give the true Lab of a patch, so CompareWithPress can judge
 * computed colours by their distance from it. Tables hold ink in percent with 0 as bare paper,
 * whereas the press takes fractions with 1 as bare paper. Failures show as null or empty results,
 * partly with a text in error_, and the library is shared by the whole suite.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "ink/tink.h"
#include "measured/press_of_charts.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/messages.h"
#include "tqor/tqor_db.h"

// Tables as hosts use them, through exported functions alone.

namespace {

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pointwise;
using TQor::InkSet;
using Table = std::shared_ptr<TCgats>;
using Rows = std::vector<std::vector<double>>;

// With the ink set left Unknown, a function has just the columns or their names to go by; several
// tests depend on that.
Table MakeTable(const TCgats::Lists& lists, InkSet set = InkSet::Unknown) {
  auto table = std::make_shared<TCgats>(lists);
  table->SetInkSet(set);
  return table;
}

// The library is opened once for the suite, so a test that changed it would affect the tests after
// it.
class Tables : public testing::Test {
 protected:
  static void SetUpTestSuite() { library_ = TQor_Init(SampleLibrary().string()); }
  static void TearDownTestSuite() { library_.reset(); }

  // A null ink is shown as "-", so that the names after it keep their positions.
  std::vector<std::string> InkNames(const Table& table, bool ownInkSet) {
    std::vector<std::string> names;
    for (const auto& ink : TQor_CGATSGetInks(library_, table, ownInkSet))
      names.push_back(ink ? ink->GetName() : "-");
    return names;
  }

  inline static std::shared_ptr<TQorLibrary> library_;
  // Text without BEGIN_DATA still makes a table object. Its fault comes out only when a function
  // uses it, which is how the tests reach the read errors.
  const Table broken_ =
      std::make_shared<TCgats>(TCgats::FromText("BEGIN_DATA_FORMAT\nLAB_L\nEND_DATA_FORMAT\n"));
  std::string error_;
};

// The straight distance between two Labs, from their first three numbers: 50, 0, 0 and 50, 3, 4
// are 5 apart.
double Difference(std::span<const double> a, std::span<const double> b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// How far the Labs are off, for the patches that `isCounted` names.
struct Errors {
  int count = 0;
  double mean = 0, most = 0;
};
// Compares the Lab in the table with what the press would print for the same patch. The press must
// name its inks in the order of the table's columns.
Errors CompareWithPress(const TCgats& table, const Press& press, const auto& isCounted) {
  Errors errors;
  for (int sample = 0; sample < table.GetNrSamples(); ++sample) {
    const auto patch = table.GetCoordinates(sample);
    if (!isCounted(patch)) continue;
    std::vector<double> device;
    // 30 percent of ink becomes 0.7 for the press.
    for (const double percent : patch) device.push_back(1 - percent / 100);
    const double difference = Difference(table.GetLab(sample), press.Lab(device));
    ++errors.count;
    errors.mean += difference;
    errors.most = std::max(errors.most, difference);
  }
  // If no patch is counted this divides zero by zero, and the resulting NaN fails an EXPECT_LT on
  // the mean instead of passing unnoticed.
  errors.mean /= errors.count;
  return errors;
}

TEST_F(Tables, OpenAndTellWhatTheyHold) {
  const TemporaryFolder folder;
  const std::string path = (folder.Path() / "chart.txt").string(),
                    letter = (folder.Path() / "letter").string();
  Table table = MakeTable({.device = {{0, 100}, {30, 0}},
                           .lab = {{50, 1, 2}, {70, 3, 4}},
                           .spectra = {{0.5}, {0.75}},
                           .wavelengths = {400},
                           .sampleNames = {"a", "b"}},
                          InkSet::DuoTone);
  ASSERT_EQ(TQor_CGATSSave(table, path.c_str(), &error_), 0) << error_;
  // Kill also resets the caller's pointer, as the next line checks.
  TQor_CGATSKill(table);
  EXPECT_FALSE(table);
  table = TQor_CGATSOpen(path.c_str(), &error_);
  ASSERT_TRUE(table) << error_;
  EXPECT_EQ(error_, "") << "a success writes nothing";

  EXPECT_EQ(TQor_CGATSGetNrSamples(table, &error_), 2);
  InkSet set;
  EXPECT_EQ(TQor_CGATSGetInkSetNumber(table, set, nullptr), 0);
  EXPECT_EQ(set, InkSet::DuoTone);
  // Sample lists are handed out as fractions with 1 for no ink: 0 and 100 percent become 1 and 0,
  // and 30 percent becomes 0.7. Ink amounts given to NewSpot are turned the same way, 0.25 into
  // 0.75.
  EXPECT_EQ(TQor_CGATSGetSampleList(table), (Rows{{1, 0}, {0.7, 1}}));
  EXPECT_EQ(TQor_CGATSGetSampleList(TQor_CGATSNewSpot(
                library_, 1, 0, {TQor::InkInfo("ClassicColors", "Orange")}, {{0}, {0.25}}, {})),
            (Rows{{1}, {0.75}}));
  EXPECT_EQ(TQor_CGATSGetLabList(table), (Rows{{50, 1, 2}, {70, 3, 4}}));
  EXPECT_THAT(TQor_CGATSGetSampleNames(table), ElementsAre("a", "b"));
  std::vector<double> wavelengths;
  EXPECT_EQ(TQor_CGATSGetSpectra(table, &wavelengths), (Rows{{0.5}, {0.75}}));
  EXPECT_THAT(wavelengths, ElementsAre(400));
  EXPECT_EQ(TQor_CGATSGetSpectra(table, nullptr).size(), 2);

  SaveFile(letter, "Dear reader,\n");
  // Looks for a text in error_ and then clears it, so that a message left by one call cannot
  // satisfy the check of the next.
  const auto tells = [this](const char* text) {
    const bool hasTold = error_.find(text) != std::string::npos;
    error_.clear();
    return hasTold;
  };
  EXPECT_FALSE(TQor_CGATSOpen(letter.c_str(), &error_));
  EXPECT_TRUE(tells("CGATS file contains no tables"));
  EXPECT_FALSE(TQor_CGATSOpen(nullptr, &error_));
  EXPECT_TRUE(tells("CGATS error: "));
  EXPECT_EQ(TQor_CGATSSave(table, "/no/such/folder/chart", &error_), 1);
  EXPECT_TRUE(tells("CGATS Write error: Cannot write"));
  EXPECT_EQ(TQor_CGATSSave(nullptr, path.c_str(), &error_), 1);
  EXPECT_TRUE(tells("CGATS Write error: invalid cgats."));
  // Failure answers 1, which is also the count of a table with one sample; the text tells them
  // apart.
  EXPECT_EQ(TQor_CGATSGetNrSamples(nullptr, &error_), 1);
  EXPECT_TRUE(tells("Illegal arguments"));
  EXPECT_EQ(TQor_CGATSGetInkSetNumber(broken_, set, &error_), 1);
  EXPECT_TRUE(tells("CGATS error: BEGIN_DATA is missing"));
  // A failed query still writes the set: it held DuoTone before and is CMYK now.
  EXPECT_EQ(set, InkSet::CMYK);
  EXPECT_TRUE(TQor_CGATSGetLabList(broken_).empty());
}

TEST_F(Tables, NameTheirInks) {
  const Press press("cmykv");
  const auto chart = Measure(press, FullGrid(5, {0, 100}));
  // The same inks are named in two ways, by the text of the file here and by the ink set alone
  // below. Both must give the same names.
  const auto named = std::make_shared<TCgats>(TCgats::FromText(WriteFile(chart, {.inks = "CMYKV"})));
  const std::vector<std::string> all{"Cyan", "Magenta", "Yellow", "Black", "Violet"};
  EXPECT_EQ(InkNames(named, true), all);
  EXPECT_EQ(InkNames(MakeTable(chart, InkSet::CMYKV), true), all);
  EXPECT_THAT(InkNames(MakeTable(chart, InkSet::CMYKOG), false), testing::SizeIs(6))
      << "the set that it names";

  // The table has four columns but its set has five inks. With ownInkSet the five of the set are
  // given, and without it the four process inks that fit the columns.
  const auto four = MakeTable({.device = {{0, 0, 0, 0}}}, InkSet::CMYKO);
  EXPECT_THAT(InkNames(four, false), ElementsAre("Cyan", "Magenta", "Yellow", "Black"));
  EXPECT_THAT(InkNames(four, true), testing::SizeIs(5));

  // Without names they are inks of the colours that were measured.
  for (const int wavelengths : {0, 36}) {
    // The inks get their colour from Lab in the first round and from spectra of 36 wavelengths in
    // the second.
    const auto inks = TQor_CGATSGetInks(
        library_, MakeTable(Measure(press, FullGrid(5, {0, 100}), {wavelengths}), InkSet::UserDefined), true);
    ASSERT_EQ(inks.size(), 5);
    // Only the second amount is 0, which is full ink, so this is the solid of ink 1 printed alone.
    const auto lab = press.Lab(std::vector<double>{1, 0, 1, 1, 1});
    EXPECT_LT(Difference(*inks[1]->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light), lab), 0.01);
  }
  // Three columns of an unknown set give no inks, and neither does a table without device values.
  EXPECT_TRUE(InkNames(MakeTable({.device = {{0, 0, 0}}, .lab = {{90, 0, 0}}}), true).empty());
  EXPECT_TRUE(InkNames(MakeTable({.lab = {{90, 0, 0}}}), false).empty());
}

TEST_F(Tables, JoinRepeatAndMatch) {
  // The patch 0, 0 is in this table twice, and 50, 0 is also in the second one. The L values
  // differ throughout, so they tell which row survived.
  const auto first = MakeTable(
      {.device = {{0, 0}, {50, 0}, {0, 0}}, .lab = {{90, 0, 0}, {70, 0, 0}, {91, 0, 0}}}, InkSet::DuoTone);
  const auto second = MakeTable({.device = {{50, 0}, {50, 0.0001}}, .lab = {{71, 0, 0}, {72, 0, 0}}});
  const auto both = TQor_CGATSMerge({first, second}, &error_, InkSet::Unknown);
  ASSERT_TRUE(both) << error_;
  EXPECT_EQ(TQor_CGATSGetLabList(both), (Rows{{90, 0, 0}, {70, 0, 0}, {91, 0, 0}, {71, 0, 0}, {72, 0, 0}}));
  // With Unknown as the wish, the merged table takes the set that one of its sources has. A set
  // given by the caller goes before it.
  EXPECT_EQ(both->GetInkSetNumber(), InkSet::DuoTone);
  EXPECT_EQ(TQor_CGATSMerge({first, second}, &error_, InkSet::CMY)->GetInkSetNumber(), InkSet::CMY);

  const auto once = TQor_CGATSRemoveDuplicates(both, &error_);
  ASSERT_TRUE(once) << error_;
  // The first of equal patches stays: 91 repeats 90 and 71 repeats 70. 72 is kept, since 0.0001
  // percent already makes another patch.
  EXPECT_EQ(TQor_CGATSGetLabList(once), (Rows{{90, 0, 0}, {70, 0, 0}, {72, 0, 0}}));
  // For each row of the first table the mapping lists the equal rows of the second. The patch 50,
  // 0 is in rows 1 and 3 of the merged table; a row without a partner gets an empty list.
  EXPECT_THAT(TQor_CGATSCreateMapping(second, both, &error_), ElementsAre(ElementsAre(1, 3), ElementsAre(4)));
  EXPECT_THAT(TQor_CGATSCreateMapping(first, second, &error_),
              ElementsAre(ElementsAre(), ElementsAre(0), ElementsAre()));

  const auto twice = TQor_CGATSDuplicate(library_, second, 2, &error_);
  ASSERT_TRUE(twice) << error_;
  EXPECT_EQ(TQor_CGATSGetLabList(twice), (Rows{{71, 0, 0}, {72, 0, 0}, {71, 0, 0}, {72, 0, 0}}));
  // A negative count is refused, and so is one that would give four billion rows, more than an int
  // can number.
  for (const int count : {-1, 2'000'000'000})
    EXPECT_FALSE(TQor_CGATSDuplicate(library_, second, count, &error_));

  // Spectra stay when they have the same wavelengths, Lab when all have it.
  const auto spectral = [](double wavelength) {
    return MakeTable({.device = {{0, 0}}, .spectra = {{0.5}}, .wavelengths = {wavelength}});
  };
  EXPECT_EQ(TQor_CGATSMerge({spectral(400), spectral(400)}, &error_, InkSet::Unknown)->GetNrWaveLengths(), 1);
  EXPECT_FALSE(TQor_CGATSMerge({spectral(400), spectral(410)}, &error_, InkSet::Unknown))
      << "no colour is left";
  EXPECT_EQ(error_, "CGATS Merge error: the spectra have different wavelengths.");
  EXPECT_FALSE(TQor_CGATSMerge({first, spectral(400)}, &error_, InkSet::Unknown)->ContainsLab());

  const auto three = MakeTable({.device = {{0, 0, 0}}});
  // Cleared, because the merge of tables with two and three columns fails without writing a
  // message.
  error_.clear();
  EXPECT_FALSE(TQor_CGATSMerge({first, three}, &error_, InkSet::Unknown));
  EXPECT_EQ(error_, "");
  EXPECT_FALSE(TQor_CGATSMerge({first, broken_}, &error_, InkSet::Unknown));
  EXPECT_THAT(error_, HasSubstr("CGATS Read error: BEGIN_DATA"));
  EXPECT_FALSE(TQor_CGATSMerge({first, nullptr}, &error_, InkSet::Unknown));
  EXPECT_EQ(error_, "Illegal arguments");
  EXPECT_TRUE(TQor_CGATSCreateMapping(first, three, &error_).empty());
  EXPECT_EQ(error_, "CGATS Mapping error: incompatible cgats.");
  EXPECT_TRUE(TQor_CGATSCreateMapping(MakeTable({.lab = {{1, 2, 3}}}), three, &error_).empty());
  EXPECT_EQ(error_, "CGATS Mapping error: no process colors.");
}

TEST_F(Tables, AreCutToSomeInks) {
  const auto table = MakeTable({.device = {{10, 0, 0.0005, 20}, {10, 0, 0.001, 20}, {30, 0, 0, 0}},
                                .lab = {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}}},
                               InkSet::CMYK);
  // Only patches that print nothing in the dropped inks, here 1 and 2, can stay. 0.0005 percent
  // still passes as nothing and 0.001 does not, so rows 1 and 3 remain. The columns follow the
  // order asked for: the first row reads 20, 10.
  const auto part = TQor_CgatsGetSubSpace(table, {3, 0});
  ASSERT_TRUE(part);
  EXPECT_THAT(part->GetCoordinates(0), ElementsAre(20, 10));
  EXPECT_EQ(TQor_CGATSGetLabList(part), (Rows{{1, 0, 0}, {3, 0, 0}}));
  EXPECT_THAT(part->GetCustomProcessColorDescriptions(), ElementsAre("Black", "Cyan"));
  // Black and cyan in this order are no set with a name of its own; the columns are told by their
  // descriptions instead.
  EXPECT_EQ(part->GetInkSetNumber(), InkSet::Unknown);
  // Four inks are numbered 0 to 3, so 4 is out of range and gives null.
  EXPECT_FALSE(TQor_CgatsGetSubSpace(table, {0, 4}));
  const auto turned = TQor_CgatsGetSubSpace(MakeTable({.device = {{0, 0, 0, 0}}}), {3, 2, 1, 0});
  EXPECT_THAT(turned->GetCustomProcessColorDescriptions(), ElementsAre("Black", "Yellow", "Magenta", "Cyan"))
      << "four inks without names are these";
  // Ink 0 prints in the only patch, so no row is left. The result is still a table, just an empty
  // one.
  const auto unnamed = TQor_CgatsGetSubSpace(MakeTable({.device = {{1, 2}}}, InkSet::DuoTone), {1});
  ASSERT_TRUE(unnamed);
  EXPECT_THAT(unnamed->GetCoordinates(0), testing::IsEmpty()) << "the other ink prints";
}

// Two measurements of a chart, one of which has its columns the other way round.
TEST_F(Tables, KeepTheInksOfTheirColumns) {
  // This press has its inks in the order of the turned table, which stands first in the calls that
  // take several and so sets the order of the result.
  const Press press("kymc");
  const auto chart = MakeTable(Measure(Press("cmyk"), StandardChart()));
  const auto turned = TQor_CgatsGetSubSpace(chart, {3, 2, 1, 0});
  // All ones means no ink, so this is the Lab of bare paper. Correcting to the chart's own paper
  // should leave the colours as they are.
  const auto paper = press.Lab(std::vector(4, 1.0));
  // Takes entry 1 of the compared tables, the chart with columns in the usual order, as that is
  // the one whose columns have to be turned.
  const std::pair<const char*, Table> cases[] = {
      {"merged", TQor_CGATSMerge({turned, chart}, &error_, InkSet::Unknown)},
      {"averaged", TQor_CGATSAverage(library_, {turned, chart})},
      {"compared", TQor_CGATSResampleToHighestSampling(library_, {turned, chart}, nullptr, nullptr, {})[1]},
      {"printed",
       MakePressOfCharts(library_->Get(), {.tables = {turned.get()}}, nullptr, nullptr)->ToCgats(false)},
      {"matched", TQor_CGATSResample(turned, chart, &error_)},
      {"completed", TQor_CGATSExtendToRegularGrid(library_, turned)},
      {"corrected", TQorCGatsApplySCCACorrection(library_, turned, {paper.begin(), paper.end()})}};
  for (const auto& [name, table] : cases) {
    ASSERT_TRUE(table) << name;
    // Names and colours are checked together: with right names over the wrong columns, or the
    // reverse, the press would give other colours.
    EXPECT_EQ(InkNames(table, false), press.InkNames()) << name;
    EXPECT_LT(CompareWithPress(*table, press, [](auto) { return true; }).mean, 0.3) << name;
  }
  EXPECT_TRUE(TQor_CGATSCompareSamples(turned, chart, 0));
}

TEST_F(Tables, FollowAnotherChart) {
  const auto source = MakeTable({.device = {{0, 50}, {0.05, 50}, {30, 0}, {100, 100}},
                                 .lab = {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}}});
  const auto resample = [&](const Rows& patches) {
    return TQor_CGATSResample(source, MakeTable({.device = patches}), &error_);
  };
  // Each wanted patch takes the nearest source row within a small tolerance. 0.1, 50.05 lies about
  // 0.07 from the second row and 0.11 from the first, so it gets Lab 2. Asking twice for 0, 50
  // gives the same row twice.
  const auto found = resample({{99.95, 100}, {0.1, 50.05}, {0, 50}, {0, 50}});
  ASSERT_TRUE(found);
  EXPECT_EQ(TQor_CGATSGetLabList(found), (Rows{{4, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 0, 0}}));
  // 0.1 percent away from 30, 0 is already too far. One patch without a partner fails the whole
  // call, and no message is written.
  EXPECT_FALSE(resample({{30, 0.1}}));
  EXPECT_EQ(error_, "");
  EXPECT_FALSE(resample({{30, 0, 0}}));
  EXPECT_THAT(error_, HasSubstr("CGATS error: "));
}

TEST_F(Tables, KeepTheGridsOfLargeCharts) {
  const auto chart = MakeTable(Measure(Press(), StandardChart()));
  // 500 is an upper limit that is not filled exactly, since whole grids are kept. The paper must
  // come first, and 10 patches are too few for a result.
  const auto thinned = TQor_CGATSDownSample(library_, chart, 500, 0);
  ASSERT_TRUE(thinned);
  EXPECT_LT(thinned->GetNrSamples(), 500);
  EXPECT_GT(thinned->GetNrSamples(), 400);
  EXPECT_THAT(thinned->GetCoordinates(0), Each(0));
  EXPECT_FALSE(TQor_CGATSDownSample(library_, chart, 10, 0));
  EXPECT_FALSE(TQor_CGATSDownSample(library_, MakeTable({.device = {{0, 0, 0, 0}}}), 500, 0));
}

TEST_F(Tables, AreCompletedToRegularGrids) {
  const Press press("cmyk", {.gain = 0.12});
  const Patches patches = StandardChart();
  // Holds the measured patches, so that isComputed can pick out the ones that the function added.
  const std::set<std::vector<double>> printed(patches.begin(), patches.end());
  const auto isComputed = [&](auto patch) { return !printed.contains({patch.begin(), patch.end()}); };
  const struct {
    int wavelengths;
    double meanError;
  } cases[] = {{0, 0.5}, {36, 1.3}};
  for (const auto& [wavelengths, meanError] : cases) {
    auto lists = Measure(press, patches, {wavelengths});
    const auto chart = MakeTable(lists);
    const auto regular = TQor_CGATSExtendToRegularGrid(library_, chart);
    ASSERT_NE(regular, chart);
    // The number of columns is the whole part of the square root of the number of samples: 1000
    // samples would give 31.
    EXPECT_EQ(regular->GetNrOfCols(), int(std::sqrt(regular->GetNrSamples())));
    // Each measured patch is there to the last digit.
    const auto measured = TQor_CGATSResample(regular, chart, &error_);
    ASSERT_TRUE(measured);
    EXPECT_TRUE(measured->HasSameMeasurementsAs(*chart));

    // In a table with Labs, too, those of computed spectra are told.
    lists.lab = Measure(press, patches).lab;
    // The first call used spectra alone when wavelengths is 36. Here the table has Lab as well, so
    // the added patches can be compared with the press.
    const auto labs = TQor_CGATSExtendToRegularGrid(library_, MakeTable(lists));
    // Counting just the computed patches keeps the measured ones, which have no error, from
    // lowering the mean. The count below makes sure that the mean rests on more than a few.
    const Errors errors = CompareWithPress(*labs, press, isComputed);
    EXPECT_GT(errors.count, 200);
    EXPECT_LT(errors.mean, meanError);
  }
}

TEST_F(Tables, StayWhenNoPatchIsMissing) {
  // Compares pointers: when there is nothing to add, the very same table comes back and not a
  // copy. Null comes back as null.
  const auto same = [&](const Table& table) {
    return TQor_CGATSExtendToRegularGrid(library_, table) == table;
  };
  EXPECT_TRUE(same(nullptr));
  EXPECT_TRUE(same(MakeTable({.device = {{0, 0, 0}}})));
  EXPECT_TRUE(same(MakeTable(Measure(Press(), FullGrid(4, {0, 50, 100})))));
}

// A level of more than ten goes when fewer patches have it, or else when its neighbours are nearer: 95,
// then 10.
TEST_F(Tables, HaveTenLevelsInARegularGrid) {
  // Twelve levels, two more than a regular grid takes.
  const std::vector<double> levels{0, 10, 20, 30, 40, 50, 60, 70, 80, 90, 95, 100};
  Patches patches = FullGrid(3, levels);
  // Each level is missing in three patches.
  for (std::size_t i = 0; i < levels.size(); ++i)
    std::erase(patches,
               std::vector{levels[i], levels[(i + 1) % levels.size()], levels[(i + 2) % levels.size()]});
  // A fourth ink that prints nowhere makes these patches of four inks; it is cut off again when
  // the computed ones are collected.
  for (auto& patch : patches) patch.push_back(0);
  const auto regular = TQor_CGATSExtendToRegularGrid(
      library_, MakeTable({.device = patches, .lab = Rows(patches.size(), {50, -20, 0})}));
  Rows computed;
  for (int sample = 0; sample < regular->GetNrSamples(); ++sample) {
    const auto patch = regular->GetCoordinates(sample);
    // All measured patches have one colour, so the computed ones must have it too, wherever they
    // lie.
    EXPECT_THAT(regular->GetLab(sample), Pointwise(DoubleNear(1e-4), {50, -20, 0}));
    if (std::ranges::find(patches, std::vector(patch.begin(), patch.end())) == patches.end())
      computed.emplace_back(patch.begin(), patch.end() - 1);
  }
  // Twelve patches were erased, one starting at each level. The six that contain 10 or 95 are not
  // restored because those levels are gone, which leaves the six from 20, 30, 40 to 70, 80, 90.
  EXPECT_THAT(computed,
              ElementsAre(ElementsAre(20, 30, 40), ElementsAre(30, 40, 50), ElementsAre(40, 50, 60),
                          ElementsAre(50, 60, 70), ElementsAre(60, 70, 80), ElementsAre(70, 80, 90)));
}

TEST_F(Tables, AverageMeasurements) {
  const Press press;
  const Patches patches = StandardChart();
  const auto isAny = [](auto) { return true; };
  for (const int wavelengths : {0, 31}) {
    std::vector<Table> tables;
    double single = 0;
    for (unsigned seed = 1; seed <= 4; ++seed) {
      auto lists = Measure(press, patches, {wavelengths, Scatter::usual, seed});
      tables.push_back(MakeTable(lists));
      // The comparison needs Lab. Averaging a spectral table with itself gives a table that has it
      // without altering the measurements.
      const auto labs =
          wavelengths ? TQor_CGATSAverage(library_, {tables.back(), tables.back()}) : tables.back();
      single += CompareWithPress(*labs, press, isAny).mean / 4;
    }
    const auto mean = TQor_CGATSAverage(library_, tables);
    ASSERT_TRUE(mean);
    EXPECT_EQ(mean->GetNrWaveLengths(), wavelengths);
    EXPECT_TRUE(TQor_CGATSCompareSamples(mean, tables[0], 0));
    // The scatter of four independent measurements shrinks by the square root of four, so the
    // error of the mean should be half that of a single table.
    EXPECT_NEAR(CompareWithPress(*mean, press, isAny).mean / single, 0.5, 0.05);
  }

  const auto lab = MakeTable({.device = {{0}, {50}}, .lab = {{90, 0, 0}, {60, 0, 0}}});
  const auto grey =
      MakeTable({.device = {{0}, {50}}, .spectra = {{1, 1}, {0.2, 0.2}}, .wavelengths = {380, 730}});
  // One table has only Lab and the other only spectra, so the average is taken in Lab and has no
  // wavelengths. A spectrum of ones is white with L 100, and with 90 that gives 95.
  const auto mixed = TQor_CGATSAverage(library_, {lab, grey});
  ASSERT_TRUE(mixed);
  EXPECT_FALSE(mixed->ContainsWaveLengths());
  EXPECT_THAT(mixed->GetLab(0), Pointwise(DoubleNear(0.01), {95, 0, 0}));
  EXPECT_FALSE(
      TQor_CGATSAverage(library_, {lab, MakeTable({.device = {{50}, {0}}, .lab = {{60, 0, 0}, {90, 0, 0}}})}))
      << "another order";
  // The function has no parameter for an error text; its message is fetched from the queue
  // instead.
  EXPECT_THAT(TQor_TakeMessages(), HasSubstr("TQor_CGATSResample"));
  EXPECT_FALSE(TQor_CGATSAverage(library_, {lab, MakeTable({.device = {{0}, {50}}})})) << "nothing measured";
  EXPECT_FALSE(TQor_CGATSAverage(library_, {lab, nullptr}));
  EXPECT_FALSE(TQor_CGATSAverage(library_, {}));
  EXPECT_TRUE(TQor_CGATSAverage(library_, {lab})->HasSameMeasurementsAs(*lab));

  const auto near = MakeTable({.device = {{0}, {52}}});
  // The tolerance is a fraction of full ink: 50 and 52 percent differ by 0.02, which a tolerance
  // of 0.02 still accepts. Colours play no part, since the second table has none.
  for (const double tolerance : {0.03, 0.02}) EXPECT_TRUE(TQor_CGATSCompareSamples(lab, near, tolerance));
  EXPECT_FALSE(TQor_CGATSCompareSamples(lab, near, 0.01));
  EXPECT_FALSE(TQor_CGATSCompareSamples(lab, nullptr, 1));
}

TEST_F(Tables, OfDifferentChartsAreCompared) {
  const Press press("cmyk", {.gain = 0.12});
  const auto isAny = [](auto) { return true; };
  // The first three tables show one press by a coarse grid with spectra, a chart with scatter and
  // a clean chart. The fourth has more gain and is the odd one out.
  const std::vector<Table> tables{MakeTable(Measure(press, FullGrid(4, {0, 25, 50, 75, 100}), {36})),
                                  MakeTable(Measure(press, StandardChart(), {.scatter = Scatter::usual})),
                                  MakeTable(Measure(press, StandardChart())),
                                  MakeTable(Measure(Press("cmyk", {.gain = 0.2}), StandardChart()))};
  // Read before and after the comparison to show that no process is left behind in the library.
  const auto processes = TQorDB_ProcScan(library_, "");
  const auto differences = TQor_CGATSAverageAndCompare(library_, tables);
  ASSERT_EQ(differences.size(), 4);
  // A table of the common press must be less than half as far from the average as the fourth.
  for (int same = 0; same < 3; ++same) EXPECT_LT(2 * differences[same], differences[3]) << same;
  EXPECT_EQ(TQorDB_ProcScan(library_, ""), processes) << "the library is as before";
  EXPECT_THAT(TQor_CGATSAverageAndCompare(library_, {tables[2], tables[2]}), ElementsAre(0, 0));
  EXPECT_THAT(TQor_CGATSAverageAndCompare(library_, {tables[2]}), ElementsAre(0));
  EXPECT_TRUE(
      TQor_CGATSAverageAndCompare(library_, {tables[2], MakeTable({.device = {{0, 0, 0, 0}}})}).empty());

  Rows average;
  std::vector<Rows> colours;
  const auto resampled = TQor_CGATSResampleToHighestSampling(library_, tables, &average, &colours, {});
  ASSERT_EQ(resampled.size(), 4);
  // All results have the patches of the standard chart, the finest sampling among the tables,
  // including the one made from the coarse grid.
  for (const auto& table : resampled) EXPECT_TRUE(TQor_CGATSCompareSamples(table, tables[1], 1e-9));
  EXPECT_EQ(TQor_CGATSGetLabList(resampled[0]), colours[0]);
  EXPECT_LT(CompareWithPress(*resampled[0], press, isAny).mean, 1);
  // The limit is tighter than for the first table, because this one already has these patches and
  // needs no interpolation.
  EXPECT_LT(CompareWithPress(*resampled[2], press, isAny).mean, 0.1);

  // A press of the library in the place of each table.
  const TResamplingReference coated{"ISOCoated_v2_eci.icc", {0, 1, 2, 3}},
      seven{"Seven inks.icc", {0, 1, 2, 3}};
  const std::vector<Table> two{tables[2], tables[0]};
  const auto printed = TQor_CGATSResampleToHighestSampling(library_, two, nullptr, nullptr, {coated, seven});
  ASSERT_EQ(printed.size(), 2);
  EXPECT_LT(CompareWithPress(*printed[0], Press(), isAny).mean, 1);
  EXPECT_LT(CompareWithPress(*printed[1], Press(), isAny).mean, 2);
  // Refused are an unknown profile, channel 7 where seven inks have 0 to 6, and five channels for
  // a table of four columns.
  for (const TResamplingReference& wrong :
       {TResamplingReference{"none", {0}}, TResamplingReference{"Seven inks.icc", {7}},
        TResamplingReference{"Seven inks.icc", {0, 1, 2, 3, 4}}})
    EXPECT_TRUE(
        TQor_CGATSResampleToHighestSampling(library_, two, nullptr, nullptr, {coated, wrong}).empty());
  // References have to be given for all tables or for none; one for two tables is refused.
  EXPECT_TRUE(TQor_CGATSResampleToHighestSampling(library_, two, nullptr, nullptr, {coated}).empty());
}

TEST_F(Tables, ShowAnotherPaper) {
  const Press white, grey("cmyk", {.paper = 0.9});
  const auto chart = MakeTable(Measure(white, StandardChart()), InkSet::CMYK);
  const auto paper = grey.Lab(std::vector<double>{1, 1, 1, 1});
  const auto corrected = TQorCGatsApplySCCACorrection(library_, chart, {paper.begin(), paper.end()});
  ASSERT_TRUE(corrected);
  EXPECT_EQ(corrected->GetInkSetNumber(), InkSet::CMYK);
  // The reference is a press with the grey paper itself, so the corrected chart is compared with
  // what it would really measure there.
  EXPECT_LT(CompareWithPress(*corrected, grey, [](auto) { return true; }).mean, 0.5);

  const auto own = white.Lab(std::vector<double>{1, 1, 1, 1});
  const auto same = TQorCGatsApplySCCACorrection(library_, chart, {own.begin(), own.end()});
  // A correction to the paper the chart already has must change nothing, hence the limit on the
  // largest error and not on the mean.
  EXPECT_LT(CompareWithPress(*same, white, [](auto) { return true; }).most, 1e-6);

  const std::vector<double> target{90, 0, 0};
  // The target must be three proper numbers; two of them, or one that is NaN, are refused.
  EXPECT_FALSE(TQorCGatsApplySCCACorrection(library_, chart, {90, 0}));
  EXPECT_FALSE(TQorCGatsApplySCCACorrection(library_, chart, {std::nan(""), 0, 0}));
  // 0.002 percent of ink is too much to pass as paper, so there is nothing to correct from.
  EXPECT_FALSE(TQorCGatsApplySCCACorrection(
      library_, MakeTable({.device = {{0.002}, {50}}, .lab = {{90, 0, 0}, {50, 0, 0}}}), target))
      << "no paper";
  EXPECT_FALSE(
      TQorCGatsApplySCCACorrection(library_, MakeTable({.device = {{0}}, .lab = {{90, 0, 0}}}), target))
      << "paper alone";
}

TEST_F(Tables, AreScrambledAlwaysTheSame) {
  const auto chart = MakeTable(Measure(Press(), StandardChart()));
  std::vector<std::int32_t> positions;
  const auto copy = TQor_CGATSScrambledCopy(chart, &error_, &positions);
  ASSERT_TRUE(copy) << error_;
  // A second call without positions gives the same order, so the scrambling depends on the chart
  // and not on a changing seed.
  EXPECT_TRUE(TQor_CGATSScrambledCopy(chart, &error_, nullptr)->HasSameMeasurementsAs(*copy));
  EXPECT_FALSE(copy->HasSameMeasurementsAs(*chart));
  // Taking the rows of the copy in the order of positions restores the chart; a host must keep
  // them to find its patches again.
  EXPECT_TRUE(TCgats(*copy, positions).HasSameMeasurementsAs(*chart)) << "positions lead back";
  EXPECT_FALSE(TQor_CGATSScrambledCopy(broken_, &error_, &positions));
  EXPECT_THAT(error_, HasSubstr("CGATS error: "));
}

TEST_F(Tables, OfFourInksServeExtendedGamuts) {
  // Four without cyan, six without magenta, five without yellow.
  const auto cmyk = MakeTable({.device = {{0, 10, 10, 0},
                                          {0, 0, 20, 0},
                                          {0, 30, 0, 0},
                                          {0, 0, 0, 40},
                                          {50, 0, 50, 0},
                                          {60, 0, 0, 0},
                                          {70, 0, 10, 0},
                                          {80, 0, 0, 0},
                                          {90, 90, 90, 0},
                                          {95, 95, 0, 0}},
                               .lab = Rows(10, {50, 0, 0})},
                              InkSet::CMYK);
  const auto extended = TQor_CGATSCMYKToOrlend(cmyk, InkSet::CMYKOGV);
  ASSERT_TRUE(extended);
  // Each of the ten patches could appear four times: as it is, with orange for cyan, with green
  // for magenta and with violet for yellow. Where the replaced ink is zero the version would equal
  // the original and is left out, so 25 remain.
  EXPECT_EQ(extended->GetNrSamples(), 40 - 4 - 6 - 5);
  EXPECT_EQ(extended->GetInkSetNumber(), InkSet::CMYKOGV);
  // Columns go by their names.
  const auto turned = TQor_CGATSCMYKToOrlend(TQor_CgatsGetSubSpace(cmyk, {3, 2, 1, 0}), InkSet::CMYKOGV);
  EXPECT_EQ(TQor_CGATSGetSampleList(turned), TQor_CGATSGetSampleList(extended));
  EXPECT_FALSE(TQor_CGATSCMYKToOrlend(extended, InkSet::CMYKO)) << "of seven inks";
  // Four columns are not enough: these are orange, magenta, yellow and black, with no cyan to
  // replace.
  EXPECT_FALSE(TQor_CGATSCMYKToOrlend(TQor_CgatsGetSubSpace(extended, {4, 1, 2, 3}), InkSet::CMYKO));
  EXPECT_FALSE(TQor_CGATSCMYKToOrlend(cmyk, InkSet::CMY));
  EXPECT_FALSE(TQor_CGATSCMYKToOrlend(nullptr, InkSet::CMYKO));
}

TEST_F(Tables, AreSplitIntoSectionsOfFourInks) {
  // Columns in any order, and another ink than its complement in each section.
  const Press press("vkcogmy");
  const auto chart = MakeTable(Measure(press, ExtendedChart("vkcogmy")));
  const auto sections = TQor_CGATSSplitIntoOrlendSections(library_, chart, false);
  ASSERT_EQ(sections.size(), 4);
  // The first section is plain CMYK. In each of the others the extra ink takes the place of one
  // process ink, and the columns come in this order whatever the order of the chart.
  const std::string_view inks[] = {"cmyk", "omyk", "cgyk", "cmvk"};
  for (std::size_t i = 0; i < sections.size(); ++i) {
    EXPECT_LT(CompareWithPress(*sections[i], Press(inks[i]), [](auto) { return true; }).most, 1e-6)
        << inks[i];
    EXPECT_GT(sections[i]->GetNrSamples(), kExtendedGridPatches);
  }

  // A section makes no press when its ink never prints with others.
  Patches alone = ExtendedChart("cmyko");
  // Orange, column 4, is left alone or with cyan only, the ink that it replaces in its section.
  std::erase_if(alone, [](const auto& patch) { return patch[4] > 0 && patch[1] + patch[2] + patch[3] > 0; });
  const auto five = MakeTable(Measure(Press("cmyko"), alone));
  EXPECT_EQ(TQor_CGATSSplitIntoOrlendSections(library_, five, false).size(), 2);
  // The last argument asks for usable sections only, which drops the orange one. Without it both
  // sections are returned.
  EXPECT_EQ(TQor_CGATSSplitIntoOrlendSections(library_, five, true).size(), 1);

  const auto cmyk = MakeTable(Measure(Press(), FullGrid(4, {0, 100})));
  const auto same = TQor_CGATSSplitIntoOrlendSections(library_, cmyk, true);
  // A chart of four inks is its own single section.
  ASSERT_EQ(same.size(), 1);
  EXPECT_TRUE(same[0]->HasSameMeasurementsAs(*cmyk));
  EXPECT_TRUE(TQor_CGATSSplitIntoOrlendSections(library_, MakeTable({.device = {{0, 0, 0}}}), false).empty());
  EXPECT_TRUE(TQor_CGATSSplitIntoOrlendSections(library_, nullptr, false).empty());
}

}  // namespace

TEST_F(Tables, HoldTheAmountsInColourFiles) {
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "colours";
  const std::string header = "[Quarn Graphics CIO]\nnum of colours=9\n",
                    sky = "[Sky]\nentrance process=lab\nnumber of values=3\nv0=60 0 -20\n";
  // Only two of these colours can be used. Sky has Lab and no ink amounts, Typed has a letter O in
  // one of its numbers, and Lost names a process that the library does not have.
  ASSERT_TRUE(SaveFile(
      file, header + sky +
                "[Red]\nentrance process=ISOCoated_v2_eci.icc\nnumber of values=5\nv0=0 90 80 5 7\n"
                "[Typed]\nentrance process=ISOCoated_v2_eci.icc\nnumber of values=4\nv0=0 9O 80 5\n"
                "[Lost]\nentrance process=missing\nnumber of values=1\nv0=1\n"
                "[Violet]\nentrance process=Seven~20inks.icc\nnumber of values=7\nv0=0 0 0 0 0 0 100\n"));
  const Table colours = TQor_CGATSNewFromCIO(library_, file.c_str(), &error_);
  ASSERT_TRUE(colours) << error_;
  EXPECT_THAT(TQor_CGATSGetSampleNames(colours), ElementsAre("Red", "Violet"));
  // All rows are as wide as the widest process, seven inks. Red keeps the four amounts of its
  // process, loses the fifth value, 7, and is filled up with zeros.
  EXPECT_THAT(colours->GetCoordinates(0), ElementsAre(0, 90, 80, 5, 0, 0, 0));
  // The process of this colour was found by "Seven~20inks.icc", where ~20 stands for the space in
  // the name.
  EXPECT_THAT(colours->GetCoordinates(1), ElementsAre(0, 0, 0, 0, 0, 0, 100));
  // With Sky alone no colour has ink amounts, which is an error and not an empty table.
  ASSERT_TRUE(SaveFile(file, header + sky));
  EXPECT_FALSE(TQor_CGATSNewFromCIO(library_, file.c_str(), &error_));
  EXPECT_THAT(error_, HasSubstr("device coordinates"));
  EXPECT_FALSE(TQor_CGATSNewFromCIO(library_, "missing", &error_));
  EXPECT_EQ(error_, "Error reading cio file");
  EXPECT_FALSE(TQor_CGATSNewFromCIO(nullptr, file.c_str(), &error_));

  // The empty first line is skipped, the next one names the columns, and the last colour has a
  // name but no amounts.
  ASSERT_TRUE(SaveFile(file, "\nBook,Name,C,M,Y,K\nMine,Red,0,90,80,5\n,Open\n"));
  const Table lines = TQor_CGATSNewFromCSV(file.c_str(), &error_);
  ASSERT_TRUE(lines) << error_;
  EXPECT_THAT(lines->GetCoordinates(0), ElementsAre(0, 90, 80, 5));
  // Amounts that are not given read as 101, which no real percentage can be, so they are not
  // mistaken for 0.
  EXPECT_THAT(lines->GetCoordinates(1), Each(101));
  EXPECT_THAT(lines->WriteToBuffer(), HasSubstr("Mine"));
  // Lines of nothing but commas hold no colour, so the file counts as empty and is refused.
  ASSERT_TRUE(SaveFile(file, "\n,,\n"));
  EXPECT_FALSE(TQor_CGATSNewFromCSV(file.c_str(), &error_));
  EXPECT_EQ(error_, "The CSV file contains no colors.");
}
