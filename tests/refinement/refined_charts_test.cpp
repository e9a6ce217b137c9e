/*
 * Plays whole refinements against a simulated press and checks that its prints approach what the
 * process says. MakePress saves a process with some of the sample inks, ChangedPress prints it
 * wrongly and with scatter, and MakeChart supplies the patches. In each round the measurements of
 * the whole chart go in through Generate, Iterate works out the correction, and the converter
 * turns the chart into what is printed next. The measurements are always filed under the chart's
 * own colours, not under the corrected inks. Further tests cover refused charts, misread sheets,
 * saved files and base charts.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <optional>
#include <set>
#include <string_view>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tproc.h"
#include "refinement/tprocrefinement.h"
#include "support/charts.h"
#include "support/measuring.h"
#include "support/sample_library.h"
#include "tqor/process.h"

namespace {

using Device = std::vector<double>;
using Bytes = std::vector<std::uint8_t>;
using Levels = std::vector<int>;  // percent

// Prints more of each ink than the process says, or too little of one.
class ChangedPress {
 public:
  // Replaces the general dot gain: with it, the other inks print just as the process says.
  struct ThinInk {
    std::size_t ink;
    double solid;  // what is printed of it
  };
  explicit ChangedPress(TProc& process, std::optional<ThinInk> thin = {}) : process_(process), thin_(thin) {}

  // Without scatter, so that averages and limits judge the correction and not the luck of one
  // reading.
  LabColour LabOf(const Bytes& inks) const { return Print(DeviceValues(inks)); }
  // Scatter comes in twice, once in the inks that are printed and once in the reading, so the same
  // colour need not give the same Lab again.
  LabColour Measure(const Bytes& inks) { return scatter_.Read(Print(scatter_.Print(DeviceValues(inks)))); }

 private:
  LabColour Print(Device device) const {
    // Device value 1 is bare paper and 0 is solid ink. A thin ink with solid 0.97 turns 0 into
    // 0.03 and leaves 1 alone. Dot gain turns 0.5 into 0.4, so 50% prints as 60%, while both ends
    // stay as they are.
    if (thin_)
      device[thin_->ink] = 1 - thin_->solid * (1 - device[thin_->ink]);
    else
      for (double& value : device) value -= 0.4 * value * (1 - value);
    LabColour lab;
    EXPECT_EQ(process_.ToLab(device, lab, {}), 0);
    return lab;
  }

  TProc& process_;
  std::optional<ThinInk> thin_;
  Scatter scatter_{Scatter::usual};
};

struct Case {
  std::string_view inks;  // in the order of the press
  TQor::InkSet inkSet;
  std::vector<Levels> levels;  // of cyan, magenta, yellow, black and extra inks, as far as the press has them
  int rounds = 4;              // of few inks less will do
};

// All combinations of the levels; then with each extra ink that has none in the place of the one opposite.
std::set<Bytes> MakeChart(const Case& press) {
  // The levels belong to the inks in the order cmykogv, whatever their order in the press. For
  // "cmyko" with four levels the grid is "cmyk", and orange comes in further down; for "okcmy"
  // with five it is "cmyko".
  std::string grid;
  for (const char ink : std::string_view("cmykogv"))
    if (press.inks.find(ink) != press.inks.npos && grid.size() < press.levels.size()) grid += ink;
  // A set drops colours that several passes make and keeps the rest in a fixed order. With
  // \"cmyko\" and levels of 3, 3, 3 and 2, cyan and orange give 54 colours each, and the 18 with
  // neither are shared: 90 remain.
  std::set<Bytes> chart;
  // Calls itself for one ink after the other and stores the colour when all are set. It gets
  // itself as an argument because a lambda cannot name itself. It reads grid by reference, so a
  // changed grid takes effect with the next call.
  const auto add = [&](auto& add, Bytes& colour, std::size_t ink) -> void {
    if (ink == grid.size()) {
      chart.insert(colour);
      return;
    }
    for (const int percent : press.levels[ink]) {
      // The ink's place in the press decides which byte is set. Whole-number division cuts off:
      // 50% becomes 127 and 30% becomes 76.
      colour[press.inks.find(grid[ink])] = static_cast<std::uint8_t>(percent * 255 / 100);
      add(add, colour, ink + 1);
    }
  };
  // The pair of blanks replaces nothing and gives the plain grid. The others put an extra ink in
  // the place and at the levels of its opposite, which stays at 0.
  for (const auto& [opposite, extra] : {std::pair{' ', ' '}, {'c', 'o'}, {'m', 'g'}, {'y', 'v'}}) {
    if (extra != ' ' && (press.inks.find(extra) == press.inks.npos || grid.find(extra) != grid.npos))
      continue;
    // Each extra ink has to start from the plain grid; otherwise green would come on top of
    // orange.
    const std::string before = grid;
    std::ranges::replace(grid, opposite, extra);
    Bytes colour(press.inks.size());
    add(add, colour, 0);
    grid = before;
  }
  return chart;
}

class RefinedCharts : public testing::Test {
 protected:
  // Of some inks of the press with seven.
  std::shared_ptr<TProc> MakePress(std::string_view inks, const char* name) const {
    const auto all = TQor_ProcGetInks(TQor_ProcDBNew(opened_, "Seven inks.icc"));
    std::vector<std::shared_ptr<TInk>> some;
    for (const char ink : inks) some.push_back(all[std::string_view("cmykogv").find(ink)]);
    const auto black = inks.find('k');
    // The process wants the place of black among its own inks, so "kcmy" gives 0, "cmyk" gives 3
    // and "ymc" gives -1.
    const auto process = TQor_ProcNew(opened_, some, black == inks.npos ? -1 : static_cast<int>(black), name,
                                      nullptr, 0, nullptr, true);
    // The process has to be in the library under its name, since InitForProfile is given nothing
    // but that name.
    EXPECT_EQ(TQor_ProcSave(process, name, true, nullptr, nullptr), 0);
    return TQor_ProcDBNew(opened_, name);
  }

  // Has to stand before opened_: members are set up in the order of declaration, and the library
  // is opened in the folder of this copy. On the way out the library is released first.
  const SampleCopy copy_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(copy_.root.string());

  // Averages after the last round: of all colours of the chart, and of others.
  struct Differences {
    double ofChart, ofOthers;
  };
  // The chart is measured once uncorrected and once more after each round, so four rounds mean
  // five sheets and four calls of Iterate.
  Differences Refine(std::string_view inks, TQor::InkSet inkSet, const std::set<Bytes>& chart,
                     const std::set<Bytes>& others, int rounds = 4) const {
    const auto process = MakePress(inks, "Press");
    ChangedPress print(*process);
    TProcRefinement refinement(opened_->Get(), {.inks = static_cast<int>(inks.size()), .inkSet = inkSet});
    EXPECT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
    for (const Bytes& colour : chart) refinement.Generate(DeviceValues(colour), print.Measure(colour));
    // Makes sure that the press is far enough off at first; with a good one the later limits would
    // prove nothing.
    EXPECT_GT(MeanDifference(print, *process, chart, nullptr), 3);
    for (int round = 0; round < rounds; ++round) {
      EXPECT_EQ(refinement.Iterate(1), 0);
      const auto converter = refinement.GetConverter(0, 255);
      // Infinity fails each limit of the callers, so a missing converter shows up as a failed test
      // and not as a crash.
      if (!converter) return {INFINITY, INFINITY};
      for (const Bytes& colour : chart)
        refinement.Generate(DeviceValues(colour), print.Measure(Print(converter.get(), colour)));
    }
    const auto converter = refinement.GetConverter(0, 255);
    return {MeanDifference(print, *process, chart, converter.get()),
            MeanDifference(print, *process, others, converter.get())};
  }

  // The colour is a copy and is converted in place: each ink is a plane of a single byte, and
  // input and output planes are the same. With a null converter it comes back as it was.
  static Bytes Print(const LinkConverter* converter, Bytes colour) {
    const auto planes = PlanesOf(colour.data(), static_cast<int>(colour.size()));
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    if (converter) converter->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1});
    return colour;
  }

  // Compares the print of the converted colour with what the process says of the unconverted one.
  // A null converter gives the difference without correction. The chart must not be empty, as the
  // sum is divided by its size.
  static double MeanDifference(const ChangedPress& press, TProc& process, const std::set<Bytes>& chart,
                               const LinkConverter* converter) {
    double sum = 0;
    for (const Bytes& colour : chart) {
      LabColour wanted;
      process.ToLab(DeviceValues(colour), wanted, {});
      sum += Distance(press.LabOf(Print(converter, colour)), wanted);
    }
    return sum / static_cast<double>(chart.size());
  }
};

// Adding 0.5 before the cut rounds to the nearest byte: 25% is 63.75 and becomes 64, where
// MakeChart gets 63. Patches that round to the same bytes become one.
std::set<Bytes> ToBytes(const Patches& patches) {
  std::set<Bytes> colours;
  for (const auto& patch : patches) {
    Bytes colour;
    for (const double percent : patch) colour.push_back(static_cast<std::uint8_t>(percent * 2.55 + 0.5));
    colours.insert(std::move(colour));
  }
  return colours;
}

// Whatever inks a press has, in any order, and whatever levels its chart has of each.
TEST_F(RefinedCharts, PrintWhatTheProcessSaysAfterFourRounds) {
  const Levels three{0, 50, 100}, four{0, 30, 65, 100};
  const Case cases[] = {{"k", TQor::InkSet::MonoChrome, {{0, 20, 40, 60, 80, 100}}, 2},
                        {"ck", TQor::InkSet::DuoTone, {four, {0, 25, 50, 75, 100}}, 2},
                        {"ymc", TQor::InkSet::CMY, {four, four, three}, 2},
                        {"cmyk", TQor::InkSet::CMYK, {three, four, three, {0, 60, 100}}},
                        {"kcmy", TQor::InkSet::CMYK, {three, three, four, {0, 60, 100}}},
                        {"cmyko", TQor::InkSet::CMYKO, {three, three, three, {0, 100}}},
                        {"okcmy", TQor::InkSet::CMYKO, {three, three, three, three, three}, 3},
                        {"cmykog", TQor::InkSet::CMYKOG, {three, three, three, {0, 100}}, 2},
                        {"cmykogv", TQor::InkSet::CMYKOGV, {three, three, {0, 40, 100}, {0, 100}}}};
  for (const Case& press : cases) {
    SCOPED_TRACE(press.inks);
    const std::set<Bytes> chart = MakeChart(press);
    EXPECT_LT(Refine(press.inks, press.inkSet, chart, chart, press.rounds).ofChart, 0.7);
  }
}

// Where a solid is too light, other inks stand in, and neighbouring patches may have quite other ones.
TEST_F(RefinedCharts, MakeNoStripesBetweenTheirPatches) {
  // The first four inks are the ordinary ones in each press below, so these numbers serve as
  // indexes into all of them.
  constexpr std::size_t kCyan = 0, kMagenta = 1, kYellow = 2, kOrdinaryInks = 4;
  // How much worse the worst colour of a ramp may become through the correction.
  constexpr double kNoise = 0.7;
  const Levels five{0, 25, 50, 75, 100};
  const struct {
    std::string_view inks;
    TQor::InkSet inkSet;
    ChangedPress::ThinInk thin;
  } presses[] = {{"cmyk", TQor::InkSet::CMYK, {kCyan, 0.97}},
                 {"cmyk", TQor::InkSet::CMYK, {kYellow, 0.92}},
                 {"cmyko", TQor::InkSet::CMYKO, {kCyan, 0.97}},
                 {"cmykogv", TQor::InkSet::CMYKOGV, {kMagenta, 0.92}},
                 {"cmykogv", TQor::InkSet::CMYKOGV, {kYellow, 0.97}}};
  for (const auto& [inks, inkSet, thin] : presses) {
    SCOPED_TRACE(testing::Message() << inks << ", " << thin.solid << " of " << inks[thin.ink]);
    const auto process = MakePress(inks, "Press");
    ChangedPress print(*process, thin);
    TProcRefinement refinement(opened_->Get(), {.inks = static_cast<int>(inks.size()), .inkSet = inkSet});
    ASSERT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
    for (const Bytes& colour : MakeChart({inks, inkSet, {five, five, five, {0, 33, 66, 100}}}))
      refinement.Generate(DeviceValues(colour), print.Measure(colour));
    ASSERT_EQ(refinement.Iterate(1), 0);
    const auto converter = refinement.GetConverter(0, 255);
    for (std::size_t solid = 0; solid < kOrdinaryInks; ++solid)
      for (std::size_t rising = 0; rising < kOrdinaryInks; ++rising) {
        if (rising == solid) continue;
        double before = 0, after = 0;
        // The patches of these ramps lie at bytes such as 63, 127 and 191, so just the ends, 0 and
        // 255, are patches themselves. The 50 amounts in between show what happens from one patch
        // to the next.
        for (int amount = 0; amount <= 255; amount += 5) {
          Bytes colour(inks.size());
          colour[solid] = 255;
          colour[rising] = static_cast<std::uint8_t>(amount);
          // The largest difference is kept and not the average, because a stripe is a few bad
          // amounts in an otherwise good ramp.
          before = std::max(before, MeanDifference(print, *process, {colour}, nullptr));
          after = std::max(after, MeanDifference(print, *process, {colour}, converter.get()));
        }
        EXPECT_LT(after, before + kNoise) << "solid " << inks[solid] << " with " << inks[rising];
      }
  }
}

// Other colours, too, follow from patches that lie anywhere.
TEST_F(RefinedCharts, NeedNoGrid) {
  const struct {
    std::string_view inks;
    TQor::InkSet inkSet;
    std::size_t patches;
    double most;
  } cases[] = {{"cmyk", TQor::InkSet::CMYK, 150, 1}, {"cmykogv", TQor::InkSet::CMYKOGV, 300, 2}};
  for (const auto& [inks, inkSet, patches, most] : cases) {
    SCOPED_TRACE(inks);
    // The 100 other colours are not handed to the refinement, so ofOthers tells how well it fills
    // the space between its patches.
    const auto [ofChart, ofOthers] =
        Refine(inks, inkSet, ToBytes(ScatteredChart(inks, patches)), ToBytes(AnyPatches(inks, 100)));
    EXPECT_LT(ofChart, most);
    EXPECT_LT(ofOthers, most);
  }
}

// Before somebody prints the next one.
TEST_F(RefinedCharts, AreRefusedWithAReason) {
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .inkSet = TQor::InkSet::CMYK});
  constexpr const char* kPress = "ISOCoated_v2_eci.icc";
  ASSERT_EQ(refinement.InitForProfile(kPress, false, "", ""), 0);
  const ChangedPress print(*TQor_ProcDBNew(opened_, kPress));
  const auto add = [&](std::string_view inks, const std::vector<Levels>& levels) {
    for (const Bytes& colour : MakeChart({inks, TQor::InkSet::CMYK, levels}))
      refinement.Generate(DeviceValues(colour), print.LabOf(colour));
  };
  const Levels ends{0, 100};
  // Black ends at 50% here, and the single patch of 30% cyan and 60% magenta has none, so no patch
  // has solid black.
  add("cmyk", {ends, ends, ends, {0, 50}});
  add("cmyk", {{30}, {60}, {0}, {0}});
  // Empties the list, so that the one message counted below must come from Iterate.
  TakeMessages();
  EXPECT_EQ(refinement.Iterate(0), -1);
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_NE(messages[0].text.find("no patches with solid Black"), std::string::npos) << messages[0].text;

  // Eight patches with solid black are added to the same refinement, and nothing is handed over
  // again: a refusal does not end it.
  add("cmyk", {ends, ends, ends, {100}});
  EXPECT_EQ(refinement.Iterate(0), 0);
}

// They print as if nobody had handed over the wrong sheets.
TEST_F(RefinedCharts, TakeNoSheetThatWasReadFromItsOtherEnd) {
  const auto process = MakePress("cmyk", "Press");
  const std::set<Bytes> all =
      MakeChart({"cmyk", TQor::InkSet::CMYK, {{0, 50, 100}, {0, 100}, {0, 100}, {0, 100}}});
  // A vector, because the order matters here: sheet[i] is the reading of chart[i], and turning the
  // sheet pairs the first of 24 patches with the last reading.
  const std::vector<Bytes> chart(all.begin(), all.end());
  std::vector<std::vector<Bytes>> outputs;
  for (const bool isTurned : {false, true}) {
    // Made anew for each run, and each sheet is measured once per round even if it is handed over
    // twice. Otherwise the runs would draw different scatter and their outputs could not be
    // compared.
    ChangedPress print(*process);
    TProcRefinement refinement(opened_->Get(), {.inks = 4, .inkSet = TQor::InkSet::CMYK});
    ASSERT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
    std::vector<Bytes> printed = chart;
    for (int round = 0; round < 3; ++round) {
      std::vector<LabColour> sheet;
      for (const Bytes& colour : printed) sheet.push_back(print.Measure(colour));
      const auto handOver = [&] {
        for (std::size_t i = 0; i < chart.size(); ++i) refinement.Generate(DeviceValues(chart[i]), sheet[i]);
        return refinement.Iterate(1);
      };
      // The turned sheet goes in first and is refused, then the same readings go in the right way
      // round. If the refusal left a trace, the outputs of the two runs would differ at the end.
      if (isTurned) {
        std::ranges::reverse(sheet);
        TakeMessages();
        EXPECT_EQ(handOver(), -1);
        EXPECT_NE(TakeMessages().back().text.find("other end"), std::string::npos);
        std::ranges::reverse(sheet);
      }
      ASSERT_EQ(handOver(), 0);
      const auto converter = refinement.GetConverter(0, 255);
      std::ranges::transform(chart, printed.begin(),
                             [&](const Bytes& colour) { return Print(converter.get(), colour); });
    }
    outputs.push_back(printed);
  }
  EXPECT_EQ(outputs[0], outputs[1]);
}

// What was corrected before stays, and the last print can be measured again.
TEST_F(RefinedCharts, EndWithNoSheetThatWasMisread) {
  // Three good rounds come first, so that there is a correction to lose. Then the last print is
  // handed over turned, before each of the three calls that can follow: Iterate, InitConvert and
  // Save.
  const auto process = MakePress("cmyk", "Press");
  const std::set<Bytes> all =
      MakeChart({"cmyk", TQor::InkSet::CMYK, {{0, 50, 100}, {0, 100}, {0, 100}, {0, 100}}});
  const std::vector<Bytes> chart(all.begin(), all.end());
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .inkSet = TQor::InkSet::CMYK});
  ASSERT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
  ChangedPress print(*process);
  const auto printAll = [&](const TProcRefinement& printing) {
    std::vector<Bytes> printed;
    const auto converter = printing.GetConverter(0, 255);
    for (const Bytes& colour : chart) printed.push_back(Print(converter.get(), colour));
    return printed;
  };
  for (int round = 0; round < 3; ++round) {
    // The first sheet is the chart itself, as there is no correction before the first Iterate.
    const std::vector<Bytes> printed = round == 0 ? chart : printAll(refinement);
    for (std::size_t i = 0; i < chart.size(); ++i)
      refinement.Generate(DeviceValues(chart[i]), print.Measure(printed[i]));
    ASSERT_EQ(refinement.Iterate(1), 0);
  }
  const std::vector<Bytes> corrected = printAll(refinement);
  std::vector<LabColour> sheet;
  for (const Bytes& colour : corrected) sheet.push_back(print.Measure(colour));
  const auto handOver = [&](std::span<const LabColour> labs) {
    // Finalize answers -5 when it no longer takes a colour. That it takes them all again after
    // each refused sheet is what lets the last print be measured once more.
    for (std::size_t i = 0; i < chart.size(); ++i)
      EXPECT_NE(refinement.Finalize(DeviceValues(chart[i]), labs[i]), -5) << i;
    TakeMessages();
  };
  const std::vector<LabColour> turned(sheet.rbegin(), sheet.rend());
  handOver(turned);
  EXPECT_EQ(refinement.Iterate(1), -1);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("other end"));
  handOver(turned);
  // Unlike Iterate, InitConvert and Save succeed with a turned sheet: they report it and go on
  // with the correction from before.
  EXPECT_EQ(refinement.InitConvert(0, 255), 0);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("other end"));
  handOver(turned);
  EXPECT_EQ(refinement.Save("Press"), 0);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("other end"));
  EXPECT_EQ(printAll(*TProcRefinement::Load(opened_->Get(), "Press")), corrected);

  // One wrong reading among good ones: the patch of magenta with black gets the colour of cyan
  // with magenta. The message counts rows from 1, so index 5 is row 6, and that patch has to print
  // as before.
  sheet[5] = sheet[20];
  handOver(sheet);
  EXPECT_EQ(refinement.Save("Press"), 0);
  EXPECT_THAT(TakeMessages().back().text, testing::HasSubstr("Row 6 contradicts"));
  EXPECT_EQ(printAll(*TProcRefinement::Load(opened_->Get(), "Press"))[5], corrected[5]);
  EXPECT_EQ(refinement.Finalize(DeviceValues(chart[0]), sheet[0]), -5) << "it has ended";
}

// A year has two hundred sheets.
TEST_F(RefinedCharts, StaySmallAndGoOnAsTheyBegan) {
  const auto process = MakePress("ck", "Press");
  ChangedPress print(*process);
  // Held by pointer because the loop below replaces it with the one loaded from the file.
  auto refinement = std::make_shared<TProcRefinement>(
      opened_->Get(), TProcRefinement::NewRefinement{.inks = 2, .inkSet = TQor::InkSet::DuoTone});
  ASSERT_EQ(refinement->InitForProfile("Press", false, "", ""), 0);
  const std::set<Bytes> chart =
      MakeChart({"ck", TQor::InkSet::DuoTone, {{0, 30, 65, 100}, {0, 25, 50, 75, 100}}});
  const fs::path file = copy_.root / "w/procref/Year.procref";
  std::uintmax_t ofSixth = 0;
  for (int sheet = 1; sheet <= 200; ++sheet) {
    // Nothing has been iterated for the first sheet; Print takes a missing converter as no
    // correction.
    const auto converter = refinement->GetConverter(0, 255);
    for (const Bytes& colour : chart) {
      const LabColour lab = print.Measure(Print(converter.get(), colour));
      EXPECT_NE(refinement->Generate(DeviceValues(colour), lab), -5);
      // Until the next Iterate a colour takes one measurement, so a sheet handed over twice does
      // not count twice.
      EXPECT_EQ(refinement->Generate(DeviceValues(colour), lab), -5) << "the same sheet again";
    }
    ASSERT_EQ(refinement->Iterate(1), 0);
    // Checks sheets 6, 50, 100, 150 and 200.
    if (sheet % 50 != 0 && sheet != 6) continue;
    EXPECT_LT(MeanDifference(print, *process, chart, refinement->GetConverter(0, 255).get()), 0.7) << sheet;
    ASSERT_EQ(refinement->Save("Year"), 0);
    // Sheet 6 sets the size that the later files are held to; they may be at most a tenth larger,
    // however many rounds went before.
    if (ofSixth == 0) ofSixth = fs::file_size(file);
    EXPECT_LT(fs::file_size(file), 1.1 * ofSixth) << sheet;
    // The following sheets go on from the file, so anything that Save or Load lost would show in
    // the later differences.
    refinement = TProcRefinement::Load(opened_->Get(), "Year");
    ASSERT_TRUE(refinement);
  }
}

// Only those need patches that decide what is printed.
TEST_F(RefinedCharts, HaveColoursThatFollowFromOthersAround) {
  TProcRefinement refinement(opened_->Get(), {.inks = 2, .inkSet = TQor::InkSet::DuoTone});
  const auto process = MakePress("ck", "Press");
  ChangedPress print(*process);
  ASSERT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
  // The level of 20% is byte 51. So {25, 25} lies amid four patches that are 51 apart, while {150,
  // 150} lies in the wide gap between 51 and 255.
  const Bytes surrounded{25, 25}, free{150, 150};
  std::set<Bytes> chart = MakeChart({"ck", TQor::InkSet::DuoTone, {{0, 20, 100}, {0, 20, 100}}});
  chart.insert({surrounded, free});
  for (const Bytes& colour : chart) refinement.Generate(DeviceValues(colour), print.Measure(colour));
  ASSERT_EQ(refinement.Iterate(0), 0);
  const auto actionOf = [&](const Bytes& colour) {
    return refinement.GetPairs()[refinement.FindPair(DeviceValues(colour))].GetAction();
  };
  EXPECT_EQ(actionOf(surrounded), RefinementAction::Eclipsed);
  EXPECT_NE(actionOf(free), RefinementAction::Eclipsed);
}

TEST_F(RefinedCharts, MayHaveNeitherNamesNorColours) {
  // Made once and outliving the cases, which refer to them by reference.
  const Patches grids = ExtendedChart("cmykogv"), scattered = ScatteredChart("cmykogv", 200),
                withoutBlack = FullGrid(3, {0, 40, 100}), ofTwo = FullGrid(2, {0, 40, 100}),
                ofOne = FullGrid(1, {0, 40, 100}), withoutSolid = FullGrid(1, {0, 40, 80});
  const struct {
    std::string_view inks;
    TQor::InkSet inkSet;
    const Patches& chart;
    int patches, answer;
  } cases[] = {{"cmykogv", TQor::InkSet::CMYKOGV, grids, 10, -1},
               {"cmykogv", TQor::InkSet::CMYKOGV, grids, 100, 0},
               {"cmykogv", TQor::InkSet::CMYKOGV, grids, 10'000, 0},
               {"cmykogv", TQor::InkSet::CMYKOGV, scattered, 100, -1},
               {"cmykogv", TQor::InkSet::CMYKOGV, scattered, 200, 0},
               {"cmy", TQor::InkSet::CMY, withoutBlack, 27, 0},
               {"ck", TQor::InkSet::DuoTone, ofTwo, 9, 0},
               {"k", TQor::InkSet::MonoChrome, ofOne, 3, 0},
               {"k", TQor::InkSet::MonoChrome, withoutSolid, 3, -1}};
  for (const auto& [inks, inkSet, chart, patches, answer] : cases) {
    SCOPED_TRACE(testing::Message() << inks << ' ' << chart.size() << ' ' << patches);
    // Saves each case's process under the same name, from which InitForProfile then takes it.
    MakePress(inks, "Press");
    TProcRefinement refinement(opened_->Get(), {.inks = static_cast<int>(inks.size()), .inkSet = inkSet});
    refinement.InitForProfile("Press", false, "", "");
    // The chart has device values alone. The last two cases differ in one level: three patches of
    // black will do if one of them is solid, but not if they end at 80%.
    EXPECT_EQ(refinement.SetBaseChart(TCgats(TCgats::Lists{.device = chart}), patches), answer);
  }
}

}  // namespace
