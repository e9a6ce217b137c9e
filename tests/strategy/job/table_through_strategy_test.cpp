/*
 * Converts tables of ink values with strategies and compares them with what other ways give for
 * the same inks: images, the process itself, or a simulated press. Tables are built from random
 * bytes or from rows of percentages and go through the helper Convert, which returns the status
 * beside the table. ConvertImage takes the same amounts through the calls for images, so that both
 * ways can be compared byte by byte. The library is a member of the fixture, so what a test saves,
 * such as a refinement, goes into a library made for that test.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "cgats/column_inks.h"
#include "platform/colour/tcgats.h"
#include "refinement/tprocrefinement.h"
#include "strategy/strategies.h"
#include "support/press.h"
#include "tqor/curves.h"
#include "tqor/process.h"
#include "tqor/strategy_jobs.h"

using testing::DoubleNear;
using testing::Each;
using testing::ElementsAre;
using testing::Pointwise;
using Bytes = std::vector<std::uint8_t>;
using Rows = std::vector<std::vector<double>>;
using Strategy = std::shared_ptr<TColTransf>;
using Table = std::shared_ptr<TCgats>;
using TQor::InkInfo;

namespace {

constexpr int kSamples = 1617;
// Passed on as a flag to TQor_ColTransfConvertCgats, so the order counts: kColours is 0 and
// kValuesOnly is 1.
enum Wanted { kColours, kValuesOnly };

struct TableThroughStrategy : testing::Test {
  // Ink bytes, and a table that tells them in percent.
  static Bytes RandomBytes(int inks) {
    Bytes bytes(kSamples * inks);
    // The fixed seed gives the same bytes for the same number of inks, so a failure can be
    // repeated.
    std::mt19937 random(1);
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
    return bytes;
  }
  static Table MakeTable(const Bytes& bytes, int inks) {
    TCgats::Lists lists;
    for (std::size_t i = 0; i < bytes.size(); i += inks)
      for (int ink = 0; ink < inks; ++ink) {
        // The first ink of a sample opens its row; the others are added to that row.
        if (ink == 0) lists.device.emplace_back();
        // Byte 255 becomes 100 % and byte 51 becomes 20 %. Nothing is rounded here, so BytesOf
        // finds the same byte again.
        lists.device.back().push_back(bytes[i + ink] / 2.55);
      }
    return std::make_shared<TCgats>(lists);
  }
  static Table MakeSpotless(const Rows& percents) {
    return std::make_shared<TCgats>(TCgats::Lists{.device = percents});
  }
  static Rows RowsOf(const Table& table) {
    Rows rows;
    for (int sample = 0; sample < table->GetNrSamples(); ++sample) {
      const auto values = table->GetCoordinates(sample);
      rows.emplace_back(values.begin(), values.end());
    }
    return rows;
  }
  static Table MakeSpotTable(const Rows& percents, const std::vector<std::string>& inks) {
    return std::make_shared<TCgats>(TCgats::Lists{.device = percents, .colorants = inks});
  }

  struct Result {
    int status;
    Table table;
  };
  static Result Convert(const Strategy& strategy, const Table& table, Wanted wanted, bool converts = true,
                        const Strategy& before = {}, const char* refinement = nullptr) {
    // The table goes in as the result, too, so that tests can tell whether a call replaced it,
    // cleared it or left it alone.
    Result result{0, table};
    result.status =
        TQor_ColTransfConvertCgats(strategy, table, result.table, converts, wanted, refinement, {}, before);
    return result;
  }
  // As a host converts an image.
  static Bytes ConvertImage(const Strategy& strategy, const std::vector<InkHandle>& inks, const Bytes& image,
                            const char* refinement = nullptr) {
    // The image has its inks side by side, so its bytes must be a multiple of their number: 6468
    // bytes of four inks are 1617 pixels.
    const int in = static_cast<int>(inks.size()), count = static_cast<int>(image.size()) / in;
    EXPECT_EQ(TQor_ColTransfInitConvert(strategy, inks, nullptr, in, 0, 255, 1, 0, 255, 0, 0, {}, {},
                                        refinement, nullptr, nullptr, false),
              0);
    // Asked only after the conversion has begun with these inks, as the buffer and the planes
    // depend on it.
    const int out = strategy->GetNumberOfOutputInks();
    Bytes printed(static_cast<std::size_t>(count) * out);
    EXPECT_EQ(TQor_ColTransfConvert(strategy, PlanesOf(image.data(), in).data(),
                                    PlanesOf(printed.data(), out).data(), count, in, out),
              0);
    TQor_ColTransfEndConvert(strategy, false);
    return printed;
  }
  static Bytes BytesOf(const Table& table) {
    Bytes bytes;
    for (int sample = 0; sample < table->GetNrSamples(); ++sample)
      for (const double percent : table->GetCoordinates(sample))
        bytes.push_back(static_cast<std::uint8_t>(std::lround(percent * 2.55)));
    return bytes;
  }
  std::vector<InkHandle> InksOf(const char* process) const {
    std::vector<InkHandle> inks;
    for (const InkInfo& ink : library.Get()->GetProcFac()->GetProcInfo(process))
      inks.push_back(library.Get()->GetInkDatabase()->NewInkByInfo(ink));
    return inks;
  }
  // For four inks, of which each prints at most 80 %.
  void SaveRefinement(const char* name) const {
    const Press press("cmyk", {.gain = 0.2});
    TCgats::Lists chart;
    // Gives 51 patches for each ink, 204 in all, with one ink at a time, so that each tone curve
    // is measured alone.
    for (int ink = 0; ink < 4; ++ink)
      for (int percent = 0; percent <= 100; percent += 2) {
        std::vector<double> device(4, 1.0);
        // The press wants 1 for paper and 0 for the solid, whereas the chart below holds
        // percentages: 30 % is 0.7 here and 30 there.
        device[ink] = 1 - percent / 100.0;
        const auto lab = press.Lab(device);
        chart.lab.emplace_back(lab.begin(), lab.end());
        chart.device.emplace_back(4)[ink] = percent;
      }
    TProcRefinement refinement(library.Get(), {.inks = 4, .toneTargets = std::vector(4, 20.0)});
    // The curves must be set before the file is saved. Later tests use the file by its name.
    ASSERT_EQ(refinement.SetLinearizationCurves(TCgats(chart), {}, false), 0);
    ASSERT_EQ(refinement.Save(name), 0);
  }

  const StrategyLibrary library;
};

// Takes the same amounts through a table and through an image and wants equal bytes, over direct
// ways, ways with a refinement and ways over another process.
TEST_F(TableThroughStrategy, HasTheBytesOfAnImage) {
  SaveRefinement("Less ink");
  const struct {
    const char *source, *between, *destination;
    const char* refinement;
  } cases[] = {{kCoated, nullptr, kUncoated, nullptr},       {kCoated, nullptr, kSevenInks, "none"},
               {kSevenInks, nullptr, kUncoated, "Less ink"}, {kCoated, kUncoated, kCoated, nullptr},
               {kCoated, kSevenInks, kUncoated, nullptr},    {kSevenInks, kCoated, kSevenInks, nullptr}};
  for (const auto& [source, between, destination, refinement] : cases) {
    SCOPED_TRACE(testing::Message() << source << " to " << destination << (between ? " over another" : ""));
    const std::vector<InkHandle> inks = InksOf(source);
    const Bytes image = RandomBytes(static_cast<int>(inks.size()));
    // Over another process, the first strategy ends where the second begins: source to between,
    // then between to destination.
    const Strategy before = between ? library.New(source, between) : nullptr,
                   strategy = library.New(between ? between : source, destination);
    // An image goes over another process in two conversions, while the table does so in one call.
    // The two conversions get no refinement, so a case may have either a process between or a
    // refinement, not both.
    const Bytes expected = between
                               ? ConvertImage(strategy, InksOf(between), ConvertImage(before, inks, image))
                               : ConvertImage(strategy, inks, image, refinement);
    const auto [status, table] = Convert(strategy, MakeTable(image, static_cast<int>(inks.size())),
                                         kValuesOnly, true, before, refinement);
    ASSERT_EQ(status, 0);
    EXPECT_EQ(BytesOf(table), expected);
    // Printed and measured, it becomes a press with these inks again.
    const TCgats file = TCgats::FromText(table->WriteToBuffer());
    EXPECT_EQ(NamesOf(LoadInks(*library.Get(), file, InksOf::inkSet)),
              library.Get()->GetProcFac()->GetProcInfo(destination));
    // Only values were wanted, so no colours may come along.
    EXPECT_FALSE(table->ContainsLab());
  }
}

TEST_F(TableThroughStrategy, KeepsItsValuesForTheDestinationUnlessTheyAreRefined) {
  SaveRefinement("Less ink");
  const Table table = MakeSpotless({{100, 0, 50, 20}, {0, 12.3, 0, 0}});
  // Gives no rows when the conversion fails. Those who look at the first row rely on success.
  const auto take = [&](const char* destination, const char* refinement) {
    const auto [status, taken] =
        Convert(library.New(kCoated, destination), table, kValuesOnly, false, {}, refinement);
    return status == 0 ? RowsOf(taken) : Rows();
  };
  // The values are those of the destination already and stay as they are, as nothing is to be
  // converted.
  EXPECT_THAT(take(kUncoated, nullptr), ElementsAre(ElementsAre(100, 0, 50, 20), ElementsAre(0, 12.3, 0, 0)));
  // Channels that the table does not have are filled with 0: four values become seven.
  EXPECT_THAT(take(kSevenInks, "None")[0], ElementsAre(100, 0, 50, 20, 0, 0, 0));
  // With three channels, the fourth value, 20, is dropped. A refinement that does not exist does
  // not make the call fail.
  EXPECT_THAT(take(kScreen, "lost")[0], ElementsAre(100, 0, 50));
  // The refinement scales each ink by about 0.8: 100 becomes 80, 50 becomes 40 and 20 becomes 16.
  EXPECT_THAT(take(kUncoated, "Less ink")[0], Pointwise(DoubleNear(0.3), {80, 0, 40, 16}));
  // It is for four inks.
  EXPECT_TRUE(take(kSevenInks, "Less ink").empty());
}

// What hosts get from the process itself.
std::vector<double> LabOf(const std::shared_ptr<TProc>& process, const std::vector<double>& device) {
  // Device values lie side by side, one per ink of the process, and each sample yields three
  // values of Lab.
  const int count = static_cast<int>(device.size()) / process->GetNrInks();
  std::vector<double> lab(3 * count);
  EXPECT_EQ(TQor_ProcToLAB(process, false, device.data(), lab.data(), nullptr, count), 0);
  return lab;
}

std::vector<double> DeviceOf(const Bytes& bytes) {
  std::vector<double> device;
  // Turns amounts of ink into device values, where 1 is paper: byte 51 becomes 0.8.
  for (const std::uint8_t byte : bytes) device.push_back(1 - byte / 255.0);
  return device;
}

// Colours of a table must be those the process itself tells for the same device values.
// Unconverted values count as the destination's, converted ones as the source's, and with a
// strategy before, that one's output is what counts on the source.
TEST_F(TableThroughStrategy, HasTheColoursOfTheProcess) {
  constexpr double kSame = 1e-4;  // profiles of many inks count in single precision
  const auto process = [&](const char* name) { return library.Get()->GetProcFac()->MakeProc(name); };
  const Bytes four = RandomBytes(4), seven = RandomBytes(7);
  const Strategy strategy = library.New(kCoated, kUncoated), toSeven = library.New(kCoated, kSevenInks),
                 fromSeven = library.New(kSevenInks, kUncoated);
  // Its channels are matched to the inks of the next source by ink.
  Bytes printed = ConvertImage(toSeven, InksOf(kCoated), four), firstFour;
  // Keeps the first four of each seven channels, since the source of the next strategy has only
  // four inks. Bytes 0 to 3 are taken, 4 to 6 left out, then 7 to 10 taken.
  for (std::size_t i = 0; i < printed.size(); i += 7)
    firstFour.insert(firstFour.end(), &printed[i], &printed[i] + 4);
  const struct {
    const char* what;
    Result result;
    std::vector<double> lab;
  } cases[] = {
      {"on the destination", Convert(strategy, MakeTable(four, 4), kColours, false),
       LabOf(process(kUncoated), DeviceOf(four))},
      {"on one of seven inks", Convert(toSeven, MakeTable(seven, 7), kColours, false),
       LabOf(process(kSevenInks), DeviceOf(seven))},
      {"on the source", Convert(strategy, MakeTable(four, 4), kColours),
       LabOf(process(kCoated), DeviceOf(four))},
      {"of seven inks, converted", Convert(fromSeven, MakeTable(four, 4), kColours, true, toSeven),
       LabOf(process(kSevenInks), DeviceOf(printed))},
      {"of fewer inks, converted", Convert(strategy, MakeTable(four, 4), kColours, true, toSeven),
       LabOf(process(kCoated), DeviceOf(firstFour))},
  };
  for (const auto& [what, result, lab] : cases) {
    SCOPED_TRACE(what);
    ASSERT_EQ(result.status, 0);
    // Collects three values per sample in one row, laid out as LabOf gives them, to compare them
    // in one go.
    std::vector<double> told;
    for (int sample = 0; sample < kSamples; ++sample)
      std::ranges::copy(result.table->GetLab(sample), std::back_inserter(told));
    EXPECT_THAT(told, Pointwise(DoubleNear(kSame), lab));
    EXPECT_TRUE(result.table->ContainsXyz());
    // Holds for the tables of seven inks as well.
    EXPECT_EQ(result.table->GetNrProcessColors(), 4);
  }
}

// Of measured inks: letters as in Press, and their percentages.
double DistanceFromPress(const Table& table, int sample, std::string_view letters,
                         std::vector<double> device) {
  // The parameter is a copy, so it can be turned in place from percent into device values: 40
  // becomes 0.6.
  for (double& value : device) value = 1 - value / 100;
  // The library gives the square of the difference, hence the root.
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(
      Press(letters).Lab(device), table->GetLab(sample).first<3>(), TQor::DifferenceFunction::CIE2000));
}

TEST_F(TableThroughStrategy, ShowsTintsAndOverprintsOfSpotInks) {
  const Strategy strategy = library.New(kCoated, kUncoated);
  const std::vector<std::string> inks{"ClassicColors/Blue", "ClassicColors/Orange", "process/Magenta"};
  Rows percents;
  // Makes 63 rows of one ink each: row i has ink i % 3 at 5 * (i / 3) percent. Row 0 is therefore
  // bare paper, and row 62 is the third ink at 100 %.
  for (int percent = 0; percent <= 100; percent += 5)
    for (int ink = 0; ink < 3; ++ink) percents.emplace_back(3)[ink] = percent;
  const auto single = Convert(strategy, MakeSpotTable(percents, inks), kColours);
  ASSERT_EQ(single.status, 0);
  for (std::size_t i = 0; i < percents.size(); ++i)
    EXPECT_LT(DistanceFromPress(single.table, static_cast<int>(i), "bom", percents[i]), 1)
        << percents[i][i % 3] << " % of " << inks[i % 3];
  // No ink, and the solids.
  EXPECT_THAT(single.table->GetCoordinates(0), Each(0));
  // Row 62 is the solid of process/Magenta. It comes out in the second of the four channels,
  // though it is the third ink of the table.
  EXPECT_THAT(single.table->GetCoordinates(62), ElementsAre(0, 100, 0, 0));

  // Inks on top of each other are estimated from the single ones, so they may lie further from the
  // press: 4 instead of 1.
  const Rows overprints{{50, 50, 0}, {40, 0, 40}, {0, 80, 20}, {30, 30, 30}};
  const auto printed = Convert(strategy, MakeSpotTable(overprints, inks), kColours);
  ASSERT_EQ(printed.status, 0);
  for (int i = 0; i < 4; ++i) EXPECT_LT(DistanceFromPress(printed.table, i, "bom", overprints[i]), 4) << i;
}

// A strategy that swaps two inks must treat a table of one just as a strategy without mappings
// treats a table of the other.
TEST_F(TableThroughStrategy, TakesSpotInksAsTheStrategyMapsThem) {
  const InkInfo brick("pms1000c", "Brick"), sand("pms1000c", "Sand");
  const Strategy strategy = library.New(kCoated, kUncoated), plain = library.New(kCoated, kUncoated);
  // Both directions are mapped, so a mapping may be applied only once. Followed further, Brick
  // would lead to Sand and back to Brick, and the comparisons below would fail.
  ASSERT_EQ(strategy->AddInkMapping({brick, sand}), 0);
  ASSERT_EQ(strategy->AddInkMapping({sand, brick}), 0);
  ASSERT_EQ(strategy->AddInkMapping({{"Old", "Sand"}, sand}), 0);
  const Table bricks = MakeSpotTable({{100}, {40}}, {"pms1000c/Brick"}),
              sands = MakeSpotTable({{100}, {40}}, {"pms1000c/Sand"}),
              old = MakeSpotTable({{100}, {40}}, {"Old/Sand"});
  for (const Wanted wanted : {kColours, kValuesOnly}) {
    // Two failed conversions do not count as the same: both must succeed before their tables are
    // compared.
    const auto isSame = [&](const Table& mapped, const Table& meant) {
      const auto a = Convert(strategy, mapped, wanted), b = Convert(plain, meant, wanted);
      return a.status == 0 && b.status == 0 && a.table->HasSameMeasurementsAs(*b.table);
    };
    EXPECT_TRUE(isSame(bricks, sands)) << wanted;
    EXPECT_TRUE(isSame(sands, bricks)) << wanted;
    // Shows that the two inks differ at all, without which the checks above would tell nothing.
    EXPECT_FALSE(isSame(bricks, bricks)) << wanted;
  }
  // The ink is known to the strategy by its mapping, which is enough for the table to be
  // converted.
  EXPECT_EQ(Convert(strategy, old, kColours).status, 0);
}

TEST_F(TableThroughStrategy, StandsForInksBeyondThoseOfThePress) {
  const std::vector<std::string> names{"c", "m", "y", "k", "o", "g", "v"};
  // The first row uses only the first four inks. The second has 5 % of the sixth as well, which a
  // press of four inks cannot take.
  const Rows seven{{10, 20, 30, 40, 0, 0, 0}, {10, 20, 30, 40, 0, 5, 0}};
  const Table unnamed = MakeSpotless(seven),
              named = std::make_shared<TCgats>(
                  TCgats::Lists{.device = seven, .colorants = names, .processColorants = true});
  const Strategy toFour = library.New(kSevenInks, kUncoated), toScreen = library.New(kSevenInks, kScreen);
  // The first row keeps its four values. In the second, the ink beyond the press turns each value
  // into 66.6, not just its own.
  EXPECT_THAT(RowsOf(Convert(toFour, unnamed, kColours).table),
              ElementsAre(ElementsAre(10, 20, 30, 40), Each(66.6)));
  // Both rows have 40 % of a fourth ink, one too many for the three channels here, so both are
  // replaced.
  EXPECT_THAT(RowsOf(Convert(toScreen, unnamed, kColours).table), Each(ElementsAre(66.6, 66.6, 66.6)));
  const auto [status, table] = Convert(toFour, named, kColours);
  ASSERT_EQ(status, 0);
  // With names for its inks, the same table keeps all seven values, even in the row that was
  // replaced above.
  EXPECT_EQ(RowsOf(table), seven);
  EXPECT_EQ(table->GetCustomProcessColorDescriptions(), names);
}

// The default curve must change the inks that have no setting of their own, and only those.
TEST_F(TableThroughStrategy, SimulatesDotGain) {
  const Strategy strategy = library.New(kCoated, kUncoated);
  strategy->SetDefaultDGC("gain15.dgc");
  // Cyan gets a setting of its own, which goes before the default. Magenta has none and takes the
  // default curve.
  ASSERT_EQ(strategy->SetInkBasedDGC({"process", "Cyan"}, ""), 0);
  const auto colours = [&](const Rows& percents) {
    return Convert(strategy, MakeSpotless(percents), kColours).table;
  };
  const Table table = colours({{40, 0, 0, 0}, {0, 40, 0, 0}});
  const auto process = library.Get()->GetProcFac()->MakeProc(kCoated);
  // Cyan has no gain: 40 % reaches the process as exactly 0.6.
  EXPECT_THAT(table->GetLab(0), Pointwise(DoubleNear(1e-9), LabOf(process, {0.6, 1, 1, 1})));
  double printed = 0, nominal = 40;
  // Asks for the curve by itself, in percent, to know what 40 % of Magenta must become. It has to
  // exceed 45, or a curve without effect would pass, too.
  ASSERT_EQ(TQor_DGCConvert(library.handle, "gain15.dgc", &nominal, &printed, 1), 0);
  EXPECT_GT(printed, 45);
  EXPECT_THAT(table->GetLab(1), Pointwise(DoubleNear(0.05), LabOf(process, {1, 1 - printed / 100, 1, 1})));
}

// Each reason for failing has its own status, and the table tells no old values after a failure.
TEST_F(TableThroughStrategy, AnswersWhyThereIsNone) {
  const Strategy strategy = library.New(kCoated, kUncoated), lost = library.New(kCoated, "Lost.icc"),
                 nowhere = library.New("Lost.icc", kUncoated);
  const Table four = MakeSpotless({{1, 2, 3, 4}}), five = MakeSpotless({{1, 2, 3, 4, 5}});
  const auto spot = [](const char* ink) { return MakeSpotTable({{50}}, {ink}); };
  // Without a table it is -1, without device values -2, and with an unknown source or spot ink -3.
  // Five values for four inks give -4. A lost destination gives -5 for values alone and -7 for
  // colours, converted or not. Spot inks need a conversion, hence -10, and no strategy at all
  // gives -11.
  const struct {
    int status;
    Strategy strategy;
    Table table;
    Wanted wanted = kColours;
    bool converts = true;
  } cases[] = {
      {-1, strategy, std::make_shared<TCgats>(fs::path("lost"))},
      {-1, strategy, nullptr},
      {-2, strategy, std::make_shared<TCgats>(TCgats::Lists{.lab = {{50, 0, 0}}})},
      {-3, nowhere, four},
      {-3, strategy, spot("Brick")},
      {-3, strategy, spot("pms1000c/Lost")},
      {-4, strategy, five},
      {-5, lost, four, kValuesOnly},
      {-7, lost, four},
      {-7, lost, four, kColours, false},
      {-10, strategy, spot("pms1000c/Brick"), kColours, false},
      {-11, nullptr, four},
  };
  for (const auto& [status, with, table, wanted, converts] : cases) {
    const Result result = Convert(with, table, wanted, converts);
    EXPECT_EQ(result.status, status);
    // A failure clears the table, except when there is no strategy: then it is left as it was.
    EXPECT_EQ(result.table, with ? nullptr : table) << status;
  }
  // A table of no inks comes along, to tell what is wrong with it.
  const Result faulty = Convert(lost, four, kValuesOnly, false);
  // Unlike the failures above, this one hands over a table, whose error text must tell the reason.
  EXPECT_EQ(faulty.status, -9);
  ASSERT_TRUE(faulty.table);
  EXPECT_NE(faulty.table->GetErrorText(), "");
}

}  // namespace
