#include <gtest/gtest.h>

#include <algorithm>
#include <random>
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

// Prints more of each ink than the process says, and is measured a little off.
class ChangedPress {
 public:
  explicit ChangedPress(TProc& process) : process_(process) {}

  LabColour LabOf(const Bytes& inks) const {
    Device device;
    for (const std::uint8_t byte : inks) {
      const double ink = byte / 255.0;
      device.push_back(1 - ink - 0.4 * ink * (1 - ink));
    }
    LabColour lab;
    EXPECT_EQ(process_.ToLab(device, lab, {}), 0);
    return lab;
  }

  LabColour Measure(const Bytes& inks) {
    constexpr double kNoise = 0.3, kMeanLength = 1.596;  // of three normal deviations of 1 together
    std::normal_distribution<double> deviation(0, kNoise / kMeanLength);
    LabColour lab = LabOf(inks);
    for (double& value : lab) value += deviation(random_);
    return lab;
  }

 private:
  TProc& process_;
  std::mt19937 random_{1};
};

struct Case {
  std::string_view inks;  // in the order of the press
  TQor::InkSet inkSet;
  std::vector<Levels> levels;  // of cyan, magenta, yellow and black, as far as the press has them
};

// All combinations of the levels; then with each extra ink in the place of the one opposite.
std::set<Bytes> MakeChart(const Case& press) {
  std::string grid;
  for (const char ink : std::string_view("cmyk"))
    if (press.inks.find(ink) != press.inks.npos) grid += ink;
  std::set<Bytes> chart;
  const auto add = [&](auto& add, Bytes& colour, std::size_t ink) -> void {
    if (ink == grid.size()) {
      chart.insert(colour);
      return;
    }
    for (const int percent : press.levels[ink]) {
      colour[press.inks.find(grid[ink])] = static_cast<std::uint8_t>(percent * 255 / 100);
      add(add, colour, ink + 1);
    }
  };
  for (const auto& [opposite, extra] : {std::pair{' ', ' '}, {'c', 'o'}, {'m', 'g'}, {'y', 'v'}}) {
    if (extra != ' ' && press.inks.find(extra) == press.inks.npos) continue;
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
    const auto process = TQor_ProcNew(opened_, some, black == inks.npos ? -1 : static_cast<int>(black), name,
                                      nullptr, 0, nullptr, true);
    EXPECT_EQ(TQor_ProcSave(process, name, true, nullptr, nullptr), 0);
    return TQor_ProcDBNew(opened_, name);
  }

  const SampleCopy copy_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(copy_.root.string());
};

double MeanDifference(const ChangedPress& press, TProc& process, const std::set<Bytes>& chart,
                      const LinkConverter* converter) {
  double sum = 0;
  for (const Bytes& colour : chart) {
    Bytes printed = colour;
    const auto planes = PlanesOf(printed.data(), static_cast<int>(colour.size()));
    const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
    if (converter) converter->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1});
    LabColour wanted;
    process.ToLab(DeviceValues(colour), wanted, {});
    sum += Distance(press.LabOf(printed), wanted);
  }
  return sum / static_cast<double>(chart.size());
}

// Whatever inks a press has, in any order, and whatever levels its chart has of each.
TEST_F(RefinedCharts, PrintWhatTheProcessSaysAfterFourRounds) {
  const Levels three{0, 50, 100}, four{0, 30, 65, 100};
  const Case cases[] = {{"k", TQor::InkSet::MonoChrome, {{0, 20, 40, 60, 80, 100}}},
                        {"ck", TQor::InkSet::DuoTone, {four, {0, 25, 50, 75, 100}}},
                        {"ymc", TQor::InkSet::CMY, {four, four, three}},
                        {"cmyk", TQor::InkSet::CMYK, {three, four, three, {0, 60, 100}}},
                        {"kcmy", TQor::InkSet::CMYK, {three, three, four, {0, 60, 100}}},
                        {"cmyko", TQor::InkSet::CMYKO, {three, three, three, {0, 100}}},
                        {"cmykogv", TQor::InkSet::CMYKOGV, {three, three, {0, 40, 100}, {0, 100}}}};
  for (const Case& press : cases) {
    SCOPED_TRACE(press.inks);
    const auto process = MakePress(press.inks, "Press");
    ASSERT_TRUE(process);
    ChangedPress print(*process);
    const std::set<Bytes> chart = MakeChart(press);
    TProcRefinement refinement(opened_->Get(),
                               {.inks = static_cast<int>(press.inks.size()), .inkSet = press.inkSet});
    ASSERT_EQ(refinement.InitForProfile("Press", false, "", ""), 0);
    for (const Bytes& colour : chart) refinement.Generate(DeviceValues(colour), print.Measure(colour));
    for (int round = 0; round < 4; ++round) {
      ASSERT_EQ(refinement.Iterate(1), 0);
      for (const TRefinementPair& pair : refinement.GetPairs())
        refinement.Generate(DeviceValues(pair.GetInput()), print.Measure(pair.GetOutput()));
    }
    const auto converter = refinement.GetConverter(0, 255);
    ASSERT_TRUE(converter);
    EXPECT_GT(MeanDifference(print, *process, chart, nullptr), 3);
    EXPECT_LT(MeanDifference(print, *process, chart, converter.get()), 0.5);
  }
}

// Before somebody prints the next one.
TEST_F(RefinedCharts, AreRefusedWithAReason) {
  TProcRefinement refinement(opened_->Get(), {.inks = 4, .inkSet = TQor::InkSet::CMYK});
  ASSERT_EQ(refinement.InitForProfile("ISOCoated_v2_eci.icc", false, "", ""), 0);
  const auto add = [&](std::string_view inks, const std::vector<Levels>& levels) {
    for (const Bytes& colour : MakeChart({inks, TQor::InkSet::CMYK, levels}))
      refinement.Generate(DeviceValues(colour), {50, 0, 0});
  };
  const Levels ends{0, 100};
  add("cmyk", {ends, ends, ends, {0, 50}});
  add("cmyk", {{30}, {60}, {0}, {0}});
  TakeMessages();
  EXPECT_EQ(refinement.Iterate(0), -1);
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_NE(messages[0].text.find("no patches with solid Black"), std::string::npos) << messages[0].text;

  add("cmyk", {ends, ends, ends, {100}});
  EXPECT_EQ(refinement.Iterate(0), 0);
  const Device beside = DeviceValues(Bytes{76, 153, 0, 0});
  EXPECT_EQ(refinement.GetPairs()[refinement.FindPair(beside)].GetAction(), RefinementAction::Eclipsed);
}

TEST_F(RefinedCharts, MayHaveNeitherNamesNorColours) {
  const TCgats chart(TCgats::Lists{.device = ExtendedChart("cmykogv")});
  const struct { int patches, answer; } cases[] = {{10, -1}, {100, 0}, {10'000, 0}};
  for (const auto& [patches, answer] : cases) {
    TProcRefinement refinement(opened_->Get(), {.inks = 7, .inkSet = TQor::InkSet::CMYKOGV});
    refinement.InitForProfile("Seven inks.icc", false, "", "");
    EXPECT_EQ(refinement.SetBaseChart(chart, patches), answer) << patches;
  }
}

}  // namespace
