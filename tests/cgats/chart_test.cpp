/*
 * Prints imaginary charts on a simulated press and checks that reading their measurements gives
 * back the same grids, inks and colours. Lists of ink percentages go through Measure, often also
 * through the text of WriteFile, into a TCgats, and from there into a Chart or a press made by
 * MakePressOfCharts. The expected colours come from the Lab function of a simulated press, so no
 * measured reference data is needed. Patches and tables count ink from 0 to 100, while grids and
 * presses take 1 for bare paper and 0 for a solid; Free converts between them. The fixture shares
 * one library and one error text, and the random generators have fixed seeds so that a failure can
 * be repeated.
 */
#include "cgats/chart.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>

#include "cgats/chart_grid.h"
#include "cgats/table_patch.h"
#include "ink/tink.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "support/charts.h"
#include "support/library_tree.h"
#include "tqor/cgats.h"
#include "tqor/colour.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using TQor::InkSet;
using Counted = TProcDataStructure::Patches;

class Charts : public testing::Test {
 protected:
  // Leaves error_ as an earlier call left it, so a test that asks whether this very call failed
  // has to clear it first.
  std::optional<Chart> Read(const std::string& text, InkSet requested = InkSet::Unknown) {
    return Chart::FromTable(library_, {TCgats::FromText(text), requested}, error_);
  }

  // The order of these members matters: the handle is opened from the tree and the library is
  // reached through the handle. They are destroyed in reverse, so the directory outlives the
  // library that was opened in it.
  const LibraryTree tree_;
  const std::shared_ptr<TQorLibrary> handle_ = tree_.Open();
  TLibrary& library_ = *handle_->Get();
  std::string error_;
};

// Takes its own copy and starts a new generator with each call, so lists of equal length are put
// in the same order every time.
Patches Shuffled(Patches patches) {
  std::ranges::shuffle(patches, std::mt19937(7));
  return patches;
}

// Turns percentages of ink into device coordinates, which tell how much is left free of ink: 0
// becomes 1, 30 becomes 0.7 and 100 becomes 0.
std::vector<double> Free(const std::vector<double>& percent) {
  std::vector<double> free;
  for (const double value : percent) free.push_back(1 - value / 100);
  return free;
}

// Each patch of the grid names the row where it was printed, if it was, and has its colour.
void ExpectSourceRows(TLibrary& library, const Chart& chart, const Patches& patches, const Press& press) {
  // One flat list, with as many values for each patch as there are inks. With four inks, the
  // values of patch 2 are those from 8 to 11.
  const auto device = chart.grid.GeneratePatches();
  const std::size_t inks = chart.inks.size();
  // The loop below reads both lists by the same index, so a chart of another length must stop
  // here. A failed assertion leaves only this function, and the test that called it goes on.
  ASSERT_EQ(std::ssize(chart.patches), chart.grid.CountPatches());
  for (std::size_t i = 0; i < chart.patches.size(); ++i) {
    const auto& [measurement, row] = chart.patches[i];
    const auto expected = std::span(device).subspan(i * inks, inks);
    // A negative row marks a patch that the chart didn't print and whose colour had to be
    // estimated. It may be 6 away in Lab, where a printed one gets 0.1.
    if (row < 0) {
      const auto colour = GetLabOfMeasurement(library, *measurement), printed = press.Lab(expected);
      ASSERT_THAT(colour, testing::Pointwise(testing::DoubleNear(6), printed)) << "patch " << i;
      continue;
    }
    const auto printed = Free(patches[row]);
    // The row may differ from its place in the grid by 0.09 percent of ink at most, which leaves
    // room for rounding but not for a neighbouring step.
    ASSERT_THAT(printed, testing::Pointwise(testing::DoubleNear(0.0009), expected)) << "patch " << i;
    // The measurement has to carry the exact coordinates of the grid, not the nearly equal ones of
    // its row.
    ASSERT_THAT(measurement->GetCoord(), testing::ElementsAreArray(expected));
    // The colour is compared with that of the amounts in the row, since these are what the press
    // printed.
    ASSERT_THAT(GetLabOfMeasurement(library, *measurement),
                testing::Pointwise(testing::DoubleNear(0.1), press.Lab(printed)))
        << "patch " << i;
  }
}

TEST_F(Charts, StandardOnesKeepTheirGridsWhoeverWroteThem) {
  const Press press;
  const Patches patches = Shuffled(StandardChart());
  // The same patches in the same order are written in each of these styles, so a difference
  // between the cases can only come from the way of writing or from measuring spectra.
  const struct {
    Measuring measuring;
    FileStyle style;
  } cases[] = {
      {{}, {.inks = "CMYK"}},
      {{}, {.keywords = 0, .lineEnd = "\r"}},
      {{}, {.inks = "CMYK", .keywords = 50, .lineEnd = "\r\n", .startsWithTab = true}},
      {{}, {.inks = "CMYK", .hasXyz = true}},
      {{.wavelengths = 36}, {.hasDecimalCommas = true}},
      {{.wavelengths = 31}, {.startsWithTab = true, .hasDecimalCommas = true, .hasPercentSpectra = true}}};
  for (const auto& [measuring, style] : cases) {
    const auto chart = Read(WriteFile(Measure(press, patches, measuring), style));
    ASSERT_TRUE(chart) << error_;
    EXPECT_EQ(chart->inkSet, InkSet::CMYK);
    EXPECT_EQ(chart->black, 3);
    EXPECT_EQ(chart->isSpectral, measuring.wavelengths > 0);
    ASSERT_EQ(chart->grid.GetSeries().size(), 1);
    // Estimated patches would also fill the grid, so the ones that name a row are counted: the
    // printed grid has to be found, not a smaller one that is completed by guesses.
    EXPECT_GE(std::ranges::count_if(chart->patches, [](const auto& patch) { return patch.row >= 0; }),
              kStandardGridPatches);
    EXPECT_THAT(chart->GetPaper().measurement->GetCoord(), Each(1.0));
    ExpectSourceRows(library_, *chart, patches, press);
  }
}

TEST_F(Charts, OfExtraInksHaveTheirColumnsInAnyOrder) {
  // The letters give the order of the columns, and the set is expected to be the same whatever
  // that order is. The cases alternate between giving these letters to the writer of the file and
  // not doing so.
  const struct {
    std::string_view inks;
    InkSet set;
    bool isNamed;
  } cases[] = {{"gkcmy", InkSet::CMYKG, false},     {"cmyvk", InkSet::CMYKV, true},
               {"ykmogc", InkSet::CMYKOG, false},   {"cmykvg", InkSet::CMYKGV, true},
               {"vcgmkoy", InkSet::CMYKOGV, false}, {"cmykvgo", InkSet::CMYKOGV, true}};
  for (const auto& [inks, set, isNamed] : cases) {
    SCOPED_TRACE(inks);
    const Press press(inks);
    const Patches patches = Shuffled(ExtendedChart(inks));
    const auto chart = Read(WriteFile(Measure(press, patches), {.inks = isNamed ? inks : ""}));
    ASSERT_TRUE(chart) << error_;
    EXPECT_EQ(chart->inkSet, set);
    std::vector<std::string> names;
    for (const auto& ink : chart->inks) names.push_back(ink.GetInkName());
    EXPECT_EQ(names, press.InkNames());
    // Black is told by its column, not by its place in the ink set: in "gkcmy" it is 1, though the
    // set is CMYKG.
    EXPECT_EQ(chart->black, int(inks.find('k')));
    // CMYK alone makes one series and each further ink adds one, so five inks give 2 and seven
    // give 4.
    ASSERT_EQ(chart->grid.GetSeries().size(), inks.size() - 3);
    ExpectSourceRows(library_, *chart, patches, press);
  }
}

// An ink of a chart: its letter, by which it is printed, and how the press should call it.
struct NamedInk {
  char letter;
  TQor::InkInfo name;
};

// Draws three to seven different inks in any order. Up to four, they are three of any colour, with
// black as the fourth; from five on, they are CMYK and one to three more. NameInks relies on there
// being fewer than ten, as it replaces a single digit.
std::vector<NamedInk> AnyInks(std::mt19937& random) {
  const std::size_t count = 3 + random() % 5;
  std::string letters = "cmyrogbv";
  std::ranges::shuffle(letters, random);
  if (count <= 4) {
    letters.resize(3);
    if (count == 4) letters += 'k';
  } else {
    // In these larger charts, the draw takes one of r and o and one of b and v, so neither pair
    // comes together. Shuffling them before some are cut off lets each be the one that is left
    // out.
    std::vector<char> further{"ro"[random() % 2], 'g', "bv"[random() % 2]};
    std::ranges::shuffle(further, random);
    letters = "cmyk" + std::string(further.begin(), further.begin() + count - 4);
  }
  // Until here black, or all of CMYK, stands in a fixed place. This shuffle puts it in any column.
  std::ranges::shuffle(letters, random);
  std::vector<NamedInk> inks;
  // The place of the letter in this string is cast to the enumerator, so the string has to follow
  // the order of InkSetInk: 'k' gives 3 and 'g' gives 6.
  for (const char letter : letters)
    inks.push_back(
        {letter, TQor::InkInfo(static_cast<TQor::InkSetInk>(std::string_view("cmykrogbv").find(letter)))});
  return inks;
}

struct NamedChart {
  std::string text;
  InkSet requested = InkSet::Unknown;
};

// In one of the ways of naming inks that such a chart allows.
NamedChart NameInks(std::string text, std::vector<NamedInk>& inks, std::mt19937& random) {
  // The letters are collected in the fixed order of the string below, not in that of the columns:
  // columns "okcmy" give the set "CMYKO".
  std::string set, further;
  for (const char letter : std::string_view("cmykrogbv"))
    if (std::ranges::count(inks, letter, &NamedInk::letter) > 0) set += letter - 'a' + 'A';
  const std::string number = std::to_string(inks.size()) + "CLR_";
  // Replaces the first occurrence of the numbered name, for instance 5CLR_2 by CMYKO_K. If the
  // text doesn't have it, replace throws, so each column can be renamed just once.
  const auto nameField = [&](std::size_t ink, const std::string& name) {
    text.replace(text.find(number + std::to_string(ink + 1)), number.size() + 1, name);
  };
  // The first three ways need a set that has a name of its own. Other mixtures, such as cyan, red
  // and green, can only be told by colorants, which are ways 3 and 4.
  const bool isInkSet = set == "CMY" || set.starts_with("CMYK");
  const auto way = isInkSet ? random() % 5 : 3 + random() % 2;
  if (way == 0) {
    for (std::size_t i = 0; i < inks.size(); ++i)
      nameField(i, set + '_' + static_cast<char>(inks[i].letter - 'a' + 'A'));
    return {text};
  }
  // Ways 1 and 2 don't apply to every set. CMYK in way 1, and sets of up to four inks in way 2, go
  // on to the colorants below and are written as in way 3.
  if (way == 1 && set != "CMYK") return {text, TQor::InkSetFromName(set)};
  if (way == 2 && set.size() > 4) {
    // Spot inks are numbered in the order of their columns and the names don't tell their colour,
    // so the requested set has to go with the text. Columns "okcvmy" become SPOT_1, CMYK_K,
    // CMYK_C, SPOT_2, CMYK_M and CMYK_Y.
    int spot = 0;
    for (std::size_t i = 0; i < inks.size(); ++i)
      nameField(i, std::string_view("cmyk").find(inks[i].letter) != std::string::npos
                       ? std::string("CMYK_") + static_cast<char>(inks[i].letter - 'a' + 'A')
                       : "SPOT_" + std::to_string(++spot));
    return {text, TQor::InkSetFromName(set)};
  }
  std::string colorants = "TQOR_COLORANTS \"custom\"\n";
  for (std::size_t i = 0; i < inks.size(); ++i) {
    // Way 4 gives every ink except black a name from a book of the house, and writes it into the
    // caller's list as well. Black keeps its usual name.
    if (way == 4 && inks[i].letter != 'k') inks[i].name = {"house", std::string("Special ") + inks[i].letter};
    // House inks are always written with their book. In the other ways only every second one is,
    // starting with the first, so that names with and without a book occur in the same file.
    const std::string book = inks[i].name.GetBookName() + '/';
    colorants += "TQOR_COLORANT_" + std::to_string(i + 1) + " \"" + (way == 4 || i % 2 == 0 ? book : "") +
                 inks[i].name.GetInkName() + "\"\n";
  }
  // The colorants belong to the header, so they go in front of the format of the data.
  return {text.insert(text.find("BEGIN_DATA_FORMAT"), colorants)};
}

TEST_F(Charts, MakePressesOfTheInksThatTheyName) {
  constexpr int kCharts = 500;
  // One generator serves all the charts, so the inks and the naming of a chart depend on those
  // before it. To repeat a single one, the loop has to run up to it.
  std::mt19937 random(48);
  for (int i = 0; i < kCharts; ++i) {
    std::vector<NamedInk> inks = AnyInks(random);
    std::string letters;
    for (const NamedInk& ink : inks) letters += ink.letter;
    const Press press(letters);
    // The simulated press knows the inks by letter alone and the naming comes after measuring, so
    // the names can't change the colours.
    const auto [text, requested] = NameInks(WriteFile(Measure(press, SmallChart(letters))), inks, random);
    SCOPED_TRACE(letters + "\n" + text.substr(0, text.find("BEGIN_DATA\n")));
    const auto table = std::make_shared<TCgats>(TCgats::FromText(text));
    const auto made =
        MakePressOfCharts(handle_->Get(), {.tables = {table.get()}, .inkSet = requested}, nullptr, &error_);
    ASSERT_TRUE(made) << error_;
    const auto names = made->GetInkInfo();
    ASSERT_EQ(names.size(), inks.size());
    for (const auto& [letter, name] : inks) {
      // The press may keep its inks in another order than the chart, so each is looked up by name
      // before its colour is checked.
      const std::size_t place = std::ranges::find(names, name) - names.begin();
      ASSERT_LT(place, names.size()) << name.GetInkName();
      // Everything is free of ink except this one place, which is solid. The colour has to be that
      // of a press which has this ink alone; if two inks were exchanged, their solids would differ
      // from it.
      std::vector<double> solid(inks.size(), 1.0);
      solid[place] = 0;
      std::array<double, 3> lab;
      ASSERT_EQ(made->ToLab(solid, lab, {}), 0);
      ASSERT_THAT(lab, testing::Pointwise(testing::DoubleNear(0.1),
                                          Press(std::string(1, letter)).Lab(std::array{0.})))
          << name.GetInkName();
    }
    // Where an ink set had to be requested, the table doesn't say by itself what its inks are, so
    // there is nothing to compare.
    if (requested != InkSet::Unknown) continue;
    const auto told = TQor_CGATSGetInks(handle_, table);
    // Inks are compared place by place here, so both lists must have the same order. House inks
    // are exempt, as the table needn't be able to tell them.
    for (std::size_t ink = 0; ink < names.size(); ++ink)
      ASSERT_TRUE(names[ink].GetBookName() == "house" ||
                  (told[ink] && told[ink]->GetInkInfo() == names[ink]));
  }
}

// Pairs that no grid holds: cyan on orange, yellow on violet, orange on violet.
TEST_F(Charts, TellAllTheirOverprints) {
  const std::string inks = "cmykov";
  Patches patches = SmallChart(inks);
  // Remembers where the added pairs begin. Three pairs with 3 x 3 amounts make 27 more rows, and
  // only these are checked below.
  const std::size_t ofGrids = patches.size();
  for (const auto& [first, second] : {std::pair(0, 4), {2, 5}, {4, 5}})
    for (const auto& amounts : FullGrid(2, {35, 70, 100})) {
      // The other four inks stay at 0, so each row shows two inks over each other and nothing
      // else.
      patches.emplace_back(inks.size(), 0.0);
      patches.back()[first] = amounts[0];
      patches.back()[second] = amounts[1];
    }
  const Press press(inks, {.gain = 0.12});
  const TCgats table(Measure(press, patches));
  const auto made =
      MakePressOfCharts(handle_->Get(), {.tables = {&table}, .inkSet = InkSet::CMYKOV}, nullptr, &error_);
  ASSERT_TRUE(made) << error_;
  for (std::size_t row = ofGrids; row < patches.size(); ++row) {
    const auto device = Free(patches[row]);
    std::array<double, 3> lab;
    ASSERT_EQ(made->ToLab(device, lab, {}), 0);
    EXPECT_THAT(lab, testing::Pointwise(testing::DoubleNear(0.5), press.Lab(device))) << "row " << row + 1;
  }
}

// A press that is told to have orange would print it with this ink.
TEST_F(Charts, OfADullInkDontCallItByItsHue) {
  const Patches patches = ExtendedChart("cmyko");
  Patches printed = patches;
  // The fifth ink prints at 30 percent of what is asked, so its solid looks like a weak tint of
  // orange.
  for (auto& patch : printed) patch[4] *= 0.3;
  TCgats::Lists measured = Measure(Press("cmyko"), printed);
  // The table has to claim the full amounts, so the device values are put back once the weak ones
  // have been measured.
  measured.device = patches;
  const auto chart = Read(WriteFile(measured));
  ASSERT_TRUE(chart) << error_;
  ASSERT_EQ(chart->inks.size(), 5u);
  EXPECT_EQ(chart->inks[0].GetInkName(), "Cyan");
  EXPECT_TRUE(chart->inks[4].IsEmpty());
}

// Two neighbouring colours and black at a time, also over a solid one between them.
TEST_F(Charts, OfNeighbouringInksAreSeriesToo) {
  constexpr std::string_view kInks = "cmykog";
  // The solids of six inks in all their 64 combinations come first; the loop adds grids of three
  // inks at a time.
  Patches patches = FullGrid(6, {0, 100});
  for (const auto& places : GetExtraInkChannelSubstitutions2(InkSet::CMYKOG, LastGroup::none))
    for (const auto& amounts : FullGrid(3, {0, 25, 50, 100})) {
      patches.emplace_back();
      // A place of 0 or more picks one of the three amounts, -2 stands for a solid and other
      // negative ones for no ink. With amounts 25, 50 and 100, the places 0, -2 and 1 give 25, 100
      // and 50.
      for (const int place : places)
        patches.back().push_back(place >= 0 ? amounts[place] : place == -2 ? 100 : 0);
    }
  const Press press(kInks);
  const TCgats table(Measure(press, patches));
  const auto grid = Chart::FindGrid(library_, {table}, error_);
  ASSERT_TRUE(grid) << error_;
  EXPECT_EQ(grid->grid.GetSeries().size(), 10);
  const auto chart = Chart::FromTable(library_, {table, InkSet::Unknown, true}, error_);
  ASSERT_TRUE(chart) << error_;
  ASSERT_EQ(chart->grid.GetSeries().size(), 11) << "and the solids of all inks";
  EXPECT_THAT(chart->GetPaper().measurement->GetCoord(), Each(1.0));
  ExpectSourceRows(library_, *chart, patches, press);
}

TEST_F(Charts, OfSeveralTablesShareTheirInks) {
  // The third press has the inks of both tables in the order of the requested set, so it can
  // foretell the colours of either.
  const Press cmyk("cmyk"), violet("vkmc"), both("cmykv");
  const Patches first = StandardChart(), second = Shuffled(ExtendedChart("cmyk"));
  const TCgats tables[] = {TCgats(Measure(cmyk, first)),
                           TCgats(Measure(violet, second, {.wavelengths = 31}))};
  const TCgats* const list[] = {&tables[0], &tables[1]};
  // The second table has violet in the place of yellow, and its columns in another order.
  const std::vector<int> columns[] = {{0, 1, 2, 3, -1}, {3, 2, -1, 1, 0}};
  const auto chart = Chart::FromTables(library_, list, InkSet::CMYKV, columns, error_);
  ASSERT_TRUE(chart) << error_;
  EXPECT_FALSE(chart->isSpectral) << "one table has Labs alone";
  // The rows of the second table are counted on from the end of the first, and both are brought
  // into the order of the set. A row that a patch names is therefore an index into this joint
  // list.
  Patches all;
  for (const auto& patch : first) all.push_back({patch[0], patch[1], patch[2], patch[3], 0});
  for (const auto& patch : second) all.push_back({patch[3], patch[2], 0, patch[1], patch[0]});
  ASSERT_EQ(chart->grid.GetSeries().size(), 2);
  ExpectSourceRows(library_, *chart, all, both);

  // After the one without black, these use column 3 for two inks, name column 4 of a table whose
  // last is 3, and give four entries for a set of five.
  const std::vector<int> wrong[][2] = {{{0, 1, 2, 3, -1}, {3, 2, -1, -1, 0}},  // without black
                                       {{0, 1, 2, 3, -1}, {3, 3, -1, 1, 0}},
                                       {{0, 1, 2, 3, -1}, {4, 2, -1, 1, 0}},
                                       {{0, 1, 2, 3, -1}, {0, 1, 2, 3}}};
  for (const auto& other : wrong) {
    // Without this, the text of the case before would pass for an error of this one.
    error_.clear();
    EXPECT_FALSE(Chart::FromTables(library_, list, InkSet::CMYKV, other, error_));
    EXPECT_NE(error_, "");
  }
}

TEST_F(Charts, SplitIntoSectionsAndPutTogetherAreTheSame) {
  const Press press("cmykogv");
  for (const std::string_view columns : {"cmykogv", "vkcogmy"}) {
    const auto table = std::make_shared<TCgats>(Measure(Press(columns), Shuffled(ExtendedChart(columns))));
    const auto whole = Chart::FromTable(library_, {*table}, error_);
    ASSERT_TRUE(whole) << error_;
    const auto sections = TQor_CGATSSplitIntoOrlendSections(handle_, table, true);
    std::vector<const TCgats*> list;
    for (const auto& section : sections) list.push_back(section.get());
    // The sections and the lists of columns are matched by position, so splitting has to give them
    // in the order of these substitutions.
    const auto again = Chart::FromTables(library_, list, InkSet::CMYKOGV,
                                         GetExtraInkChannelSubstitutions(InkSet::CMYKOGV), error_);
    ASSERT_TRUE(again) << error_;
    EXPECT_EQ(again->patches.size(), whole->patches.size());
    // The chart put together has its inks in the order of the set whatever the columns were, so
    // one press suffices for both rounds. Printed patches didn't pass through text and have to
    // agree to 1e-6.
    for (const auto& [measurement, row] : again->patches)
      ASSERT_THAT(
          GetLabOfMeasurement(library_, *measurement),
          testing::Pointwise(testing::DoubleNear(row < 0 ? 6 : 1e-6), press.Lab(measurement->GetCoord())));
  }
}

TEST_F(Charts, ThinnedOutAreStillWholeGrids) {
  const struct {
    std::string_view inks;
    int limit;
    TProcDataStructure::Patches counted;
  } cases[] = {{"cmyk", 1000, Counted::all},          {"cmyk", 500, Counted::all},
               {"cmyk", 100, Counted::all},           {"cmykogv", 1000, Counted::all},
               {"cmykogv", 800, Counted::unrepeated}, {"cmykogv", 500, Counted::ofNewInks}};
  for (const auto& [inks, limit, counted] : cases) {
    SCOPED_TRACE(testing::Message() << inks << " to " << limit);
    const Patches patches = Shuffled(inks == "cmyk" ? StandardChart() : ExtendedChart(inks));
    const TCgats table(Measure(Press(inks), patches));
    auto found = Chart::FindGrid(library_, {table}, error_);
    ASSERT_TRUE(found) << error_;
    // The limit is an upper bound, and thinning mustn't take away much more than it has to: a
    // limit of 1000 should leave between 851 and 999 patches.
    ASSERT_TRUE(found->ThinOut(limit, counted));
    const int left = found->grid.CountPatches(counted);
    EXPECT_LT(left, limit);
    EXPECT_GT(left, 0.85 * limit);
    // As a table of its own it is the same grid.
    const TCgats thinned(table, found->GetRows(Counted::unrepeated));
    const auto again = Chart::FindGrid(library_, {thinned}, error_);
    ASSERT_TRUE(again) << error_;
    EXPECT_TRUE(again->grid.IsSameStructure(found->grid));
    // The first row has to be paper. These are the values of the table, where no ink is 0, not 1
    // as in a grid.
    EXPECT_THAT(table.GetCoordinates(found->GetRows(Counted::all)[0]), Each(0));
  }

  // Two values of four inks make 2 x 2 x 2 x 2 = 16 patches, and no grid can do with fewer. So a
  // limit of 16 is met exactly, and one of 15 is refused and leaves the grid as it was.
  const TCgats smallest(Measure(Press(), FullGrid(4, {0, 100})));
  auto solids = Chart::FindGrid(library_, {smallest}, error_);
  ASSERT_TRUE(solids);
  EXPECT_TRUE(solids->ThinOut(16, Counted::all));
  EXPECT_FALSE(solids->ThinOut(15, Counted::all));
  EXPECT_EQ(solids->grid.CountPatches(), 16);
}

// How far a press made of the table is from the one that was measured.
TEST_F(Charts, MakePressesThatPrintAlike) {
  const Press press("cmyk", {.gain = 0.12});
  const auto table = std::make_shared<TCgats>(Measure(press, StandardChart()));
  std::mt19937 random(5);
  std::vector<double> anyColours(4 * 5000);
  // The generator yields 32 bits, so dividing by 2 to the power of 32 gives values from 0 up to
  // but not including 1: 5000 colours, mostly between the patches of the chart.
  for (double& value : anyColours) value = random() / 4294967296.0;
  std::vector<double> patches;
  for (const auto& patch : StandardChart())
    for (const double value : Free(patch)) patches.push_back(value);
  const auto thinned = TQor_CGATSDownSample(handle_, table, 500, 0);
  // The bounds widen with the difficulty: first the patches that were measured, then colours
  // between them, then the same colours from a chart of about 500 patches.
  const struct {
    const TCgats& table;
    const std::vector<double>& device;
    double mean, most;
  } cases[] = {{*table, patches, 0.2, 1}, {*table, anyColours, 0.42, 1.5}, {*thinned, anyColours, 0.6, 3}};
  for (const auto& [source, device, mean, most] : cases) {
    const auto made = MakePressOfCharts(handle_->Get(), {.tables = {&source}}, nullptr, &error_);
    ASSERT_TRUE(made) << error_;
    // Four device values go in and three Lab values come out for each colour, so 20000 values give
    // 15000.
    std::vector<double> lab(device.size() / 4 * 3);
    ASSERT_EQ(made->ToLab(device, lab, {}), 0);
    double sum = 0, worst = 0;
    for (std::size_t i = 0; i < device.size() / 4; ++i) {
      const auto printed = press.Lab(std::span(device).subspan(4 * i, 4));
      // The distance of the two colours in Lab. Both its mean and its maximum are limited, as a
      // single bad spot would vanish in the mean.
      const double difference =
          std::hypot(lab[3 * i] - printed[0], lab[3 * i + 1] - printed[1], lab[3 * i + 2] - printed[2]);
      sum += difference;
      worst = std::max(worst, difference);
    }
    EXPECT_LT(sum / (device.size() / 4), mean);
    EXPECT_LT(worst, most);
  }
}

// Charts of extra inks print many patches several times, which are measured a little differently.
TEST_F(Charts, DontDependOnTheOrderOfTheirRows) {
  // The scatter is what makes this a test: without it, repeated patches would be equal, and it
  // wouldn't matter which of them was taken.
  const TCgats table(Measure(Press("cmyko"), ExtendedChart("cmyko"), {.scatter = Scatter::usual}));
  std::vector<int> rows(table.GetNrSamples());
  std::iota(rows.begin(), rows.end(), 0);
  std::ranges::shuffle(rows, std::mt19937(7));
  const TCgats shuffled(table, rows);
  const auto chart = Chart::FromTable(library_, {table, InkSet::CMYKO}, error_),
             other = Chart::FromTable(library_, {shuffled, InkSet::CMYKO}, error_);
  ASSERT_TRUE(chart && other) << error_;
  ASSERT_EQ(chart->patches.size(), other->patches.size());
  // A chart that kept the first or last of several measurements would differ by the scatter. 1e-8
  // only allows for sums that are rounded differently in another order.
  for (std::size_t i = 0; i < chart->patches.size(); ++i)
    ASSERT_THAT(GetLabOfMeasurement(library_, *chart->patches[i].measurement),
                testing::Pointwise(testing::DoubleNear(1e-8),
                                   GetLabOfMeasurement(library_, *other->patches[i].measurement)))
        << "patch " << i;
}

TEST_F(Charts, TellWhatATableLacks) {
  const Press press;
  const auto lists = Measure(press, StandardChart());
  // Leaves out the patches that the predicate picks before anything is measured, so the file is
  // sound in itself and only lacks these rows.
  const auto without = [&](auto isLeftOut) {
    Patches patches = StandardChart();
    std::erase_if(patches, isLeftOut);
    return WriteFile(Measure(press, patches));
  };
  const struct {
    std::string text, error;
  } cases[] = {
      {"Dear reader,\nthis is a letter.\n", "device coordinates"},
      {"BEGIN_DATA_FORMAT\nSPOT_1 SPOT_2\nEND_DATA_FORMAT\nBEGIN_DATA\n1 2\nEND_DATA\n", "SPOT_1, SPOT_2"},
      {"BEGIN_DATA_FORMAT\nCMYK_C CMYK_M CMYK_Y CMYK_K CMYK_O\nEND_DATA_FORMAT\nBEGIN_DATA\n0 0 0 0 "
       "9\nEND_DATA\n",
       "can't be read: CMYK_O."},
      {"BEGIN_DATA_FORMAT\nCMYK_C CMYK_Y CMYK_K\nEND_DATA_FORMAT\nBEGIN_DATA\n0 0 0\nEND_DATA\n",
       "lacks columns of ink: CMYK_M."},
      {"BEGIN_DATA_FORMAT\nCMYK_C\nEND_DATA_FORMAT\nBEGIN_DATA\n1 2\nEND_DATA\n", "Line 5"},
      {TCgats(TCgats::Lists{.lab = lists.lab}).WriteToBuffer(), "device coordinates"},
      {TCgats(TCgats::Lists{.device = lists.device}).WriteToBuffer(), "Lab or spectral data"},
      {TCgats(TCgats::Lists{.device = {{0, 0, 0, 0, 0}}, .lab = {{90, 0, 0}}}).WriteToBuffer(),
       "supported ink set"},
      {"BEGIN_DATA_FORMAT\nCMYK_C CMYK_M CMYK_Y CMYK_K XYZ_X XYZ_Y XYZ_Z\nEND_DATA_FORMAT\nBEGIN_DATA\n"
       "0 0 0 0 0.83 0.86 0.71\n100 0 0 0 0.13 0.18 0.44\nEND_DATA\n",
       "XYZ values go up to 0.86"},
      {without([](const auto& patch) { return patch[3] > 60; }), "Black never prints alone"},
      {without([](const auto& patch) { return std::accumulate(patch.begin(), patch.end(), 0) < 5; }),
       "without ink"},
  };
  for (const auto& [text, error] : cases) {
    EXPECT_FALSE(Read(text));
    EXPECT_THAT(error_, HasSubstr(error));
  }
}

// A misread solid, too, is told by its neighbours, and nobody measures more again than was misread.
TEST_F(Charts, TellWhatWasMisread) {
  using Labs = std::vector<std::vector<double>>;
  const Patches grid = FullGrid(4, {0, 50, 100}), fine = Shuffled(FullGrid(4, {0, 30, 65, 100})),
                planes = FullGrid(4, {0, 20, 40, 70, 100});
  // Every patch of the 81 is measured a second time, 81 rows further on: row 100 repeats row 19.
  Patches twice = grid;
  twice.insert(twice.end(), grid.begin(), grid.end());
  // The rows are searched for, so the case doesn't depend on the order in which FullGrid lists its
  // patches.
  const auto solid = std::ranges::find(grid, std::vector<double>{0, 0, 100, 0}) - grid.begin(),
             other = std::ranges::find(grid, std::vector<double>{100, 0, 0, 0}) - grid.begin();
  // Slips are indices from 0, but messages count rows from 1: reversing the indices 100 to 119 is
  // told as rows 101 to 120. A few single slips still give a chart, while whole strips that went
  // wrong give an error.
  const struct {
    const char* name;
    const Patches& patches;
    std::function<void(Labs&)> misread;
    std::vector<int> slips;
    const char* error;
  } cases[] = {
      {"right", grid, [](Labs&) {}, {}, ""},
      {"a solid", grid, [&](Labs& labs) { labs[solid] = labs[other]; }, {static_cast<int>(solid)}, ""},
      {"turned", grid, [](Labs& labs) { std::ranges::reverse(labs); }, {}, "from its other end"},
      {"a strip",
       fine,
       [](Labs& labs) { std::reverse(labs.begin() + 100, labs.begin() + 120); },
       {},
       "Rows 101 to 120 were"},
      {"a strip of a few patches, backwards",
       grid,
       [](Labs& labs) { std::reverse(labs.begin() + 6, labs.begin() + 12); },
       {},
       "Rows 7 to 12 were"},
      {"strips exchanged",
       grid,
       [](Labs& labs) { std::swap_ranges(labs.begin() + 12, labs.begin() + 18, labs.begin() + 66); },
       {},
       "misread"},
      {"a strip twice",
       grid,
       [](Labs& labs) { std::copy_n(labs.begin() + 12, 6, labs.begin() + 42); },
       {},
       "Rows 43 to 48 were"},
      {"all of two inks twice",
       planes,
       [](Labs& labs) { std::copy_n(labs.begin() + 75, 25, labs.begin() + 100); },
       {},
       "Rows 101 to 125 were"},
      {"one of two measurements",
       twice,
       [](Labs& labs) {
         labs[100] = {0, 0, 0};
       },
       {100},
       ""}};
  const Press kraft("cmyk", {.gain = 0.15, .paper = 0.6, .brown = 0.7});
  for (const auto& [name, patches, misread, slips, error] : cases) {
    SCOPED_TRACE(name);
    auto sheet = Measure(kraft, patches, {.scatter = Scatter::usual});
    // Only the measured colours are moved and the device values stay, as when somebody reads the
    // patches in the wrong order.
    misread(sheet.lab);
    error_.clear();
    const auto chart = Read(WriteFile(sheet, {.inks = "cmyk"}));
    EXPECT_THAT(error_, HasSubstr(error));
    // A case without an error must give a chart and one with an error mustn't. The match of the
    // text above can't tell this, as an empty text is found in any other.
    ASSERT_EQ(chart.has_value(), std::string_view(error).empty());
    if (chart) {
      EXPECT_EQ(chart->slips, slips);
    }
  }
}

// A press can be made all the same: varnish prints nothing, either.
TEST_F(Charts, TellInksThatPrintNothingAndThoseWithoutTints) {
  const Patches solids = FullGrid(4, {0, 100}), grid = FullGrid(4, {0, 50, 100});
  const struct {
    const Patches& patches;
    bool hasYellow;
    std::string doubts;
  } cases[] = {{grid, true, ""},
               {grid, false, "Yellow prints nothing: its solid has the colour of the paper."},
               {solids, true,
                "The chart lacks tints, which the press has to guess: of Cyan, Magenta, Yellow, Black."}};
  for (const auto& [patches, hasYellow, doubts] : cases) {
    Patches printed = patches;
    if (!hasYellow)
      for (auto& patch : printed) patch[2] = 0;
    auto sheet = Measure(Press(), printed);
    // The yellow column claims its full amounts again, though it was left out in printing.
    sheet.device = patches;
    const auto chart = Read(WriteFile(sheet));
    ASSERT_TRUE(chart) << error_;
    EXPECT_EQ(chart->TellDoubts(library_), doubts);
  }
}

TEST_F(Charts, DamagedOnesAreRefusedOrSound) {
  const std::string text = WriteFile(Measure(Press("cmyko"), ExtendedChart("cmyko")));
  std::mt19937 random(3);
  int read = 0;
  // Rounds flip up to seven bits, and every fourth one cuts the text short. Those without flips
  // are among the ones cut, so each round does some damage.
  for (int i = 0; i < 200; ++i) {
    std::string damaged = text;
    for (int flips = i % 8; flips > 0; --flips) damaged[random() % damaged.size()] ^= 1 << random() % 8;
    if (i % 4 == 0) damaged.resize(random() % damaged.size());
    error_.clear();
    const auto chart = Read(damaged, InkSet::CMYKO);
    // Either there is a chart or an error says why not, never both or neither.
    EXPECT_NE(chart.has_value(), !error_.empty());
    if (chart) {
      EXPECT_EQ(std::ssize(chart->patches), chart->grid.CountPatches());
    }
    read += chart.has_value();
  }
  // If every damaged text were refused, the check of the patches would never run, so some have to
  // be readable.
  EXPECT_GT(read, 10);
}

}  // namespace
