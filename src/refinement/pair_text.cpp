/*
 * Turns refinement pairs into text items and back, and into report rows, log lines and histories
 * for hosts. Writing and reading share their item names, numbered by round and, in a grid chart,
 * by point as well, so a change on one side needs the same on the other. A pair is read through
 * Items, which remembers damage while ReadRound and ReadGrid go on, and ReadPair builds the pair
 * only if nothing was damaged. Log lines and histories take the words and the step of an action
 * from one table of decisions.
 */
#include "refinement/pair_text.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "platform/colour/labspace.h"
#include "platform/text/fold.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"

using enum RefinementAction;
using TQor::RefinementStatus;
using TQor::RefinementStep;

namespace {

constexpr LabColour kUnmeasured{};  // what stands in a file for a round without a measurement

// Calls can be nested for two numbers: "GridPoint" with round 2 and then point 5 gives
// "GridPoint_2_5".
std::string Numbered(std::string_view name, std::size_t number) {
  return std::string(name) + "_" + std::to_string(number);
}

// ---- writing ----

template <class Value>
std::string FormatList(const std::vector<Value>& values) {
  // One space leads and two follow each value, so the bytes 0 and 255 become " 0  255  ".
  std::string text = " ";
  for (const Value value : values) {
    // Whole numbers go through std::to_string, which widens a byte to int; so an ink of 65 is
    // written as 65 and not as a letter.
    if constexpr (std::is_integral_v<Value>)
      text += std::to_string(value);
    else
      text += FormatAtLeast(value, 5);
    text += "  ";
  }
  return text;
}

std::string FormatList(const LabColour& lab) { return FormatList(std::vector(lab.begin(), lab.end())); }

// Writes the target of the round too, so WriteToRdb must not do it again for a round with a grid.
void WriteGrid(const RefinementGrid& grid, std::size_t round, const LabColour& aim, RdbTopic& topic) {
  const auto number = [](auto value) { return std::to_string(value); };
  topic.Set(Numbered("NrGridPoints", round), number(grid.points.size()));
  // A negative index means that there is no such point. Its item is left out, and FindIndex gives
  // -1 again on reading.
  if (grid.prediction >= 0) topic.Set(Numbered("PredictionGridPointIndex", round), number(grid.prediction));
  if (grid.selected >= 0) topic.Set(Numbered("SelectedGridPointIndex", round), number(grid.selected));
  topic.Set(Numbered("DecidedBefore", round), number(static_cast<int>(grid.decided)));
  topic.Set(Numbered("Target", round), FormatList(aim));
  for (std::size_t point = 0; point < grid.points.size(); ++point) {
    topic.Set(Numbered(Numbered("GridPoint", round), point), FormatList(grid.points[point]));
    // The list of Labs may be shorter than that of the points, or have gaps. Points without a Lab
    // get no item, which ReadGrid takes as not measured.
    if (point < grid.labs.size() && grid.labs[point])
      topic.Set(Numbered(Numbered("GridPointLab", round), point), FormatList(*grid.labs[point]));
  }
}

// ---- reading ----

// The items of a topic. One that is missing or damaged spoils the whole.
class Items {
 public:
  // The map holds views of the topic's own text, so the topic has to outlive this object. Of
  // several items whose names LessCi takes as equal, emplace keeps the first.
  explicit Items(const RdbTopic& topic) {
    for (const auto& [name, value] : topic.items) values_.emplace(name, value);
  }

  bool AreSound() const { return areSound_; }
  bool Has(const std::string& name) const { return values_.contains(name); }

  // A damaged number answers 0, so the caller can go on, and the damage stays noted: areSound_ is
  // only ever combined by "and", which never makes it true again. Whoever uses the number as a
  // size or an index has to check it or AreSound first.
  int GetNumber(const std::string& name) {
    std::string_view text = GetText(name);
    const auto number = ScanNumber<int>(text);
    areSound_ &= number.has_value();
    return number.value_or(0);
  }
  // Corrections of older programs went beyond no ink and solid.
  std::vector<double> GetDevice(const std::string& name, int inks) {
    // The list has one place for each ink before the text is read into it, so callers get the full
    // length even from a damaged item.
    std::vector<double> device(inks);
    areSound_ &= str_double_from_itemstr(GetText(name), device);
    for (double& value : device) value = std::clamp(value, 0.0, 1.0);
    return device;
  }
  std::vector<std::uint8_t> GetBytes(const std::string& name, int inks) {
    std::vector<std::int32_t> values(inks);
    areSound_ &= str_int_from_itemstr(GetText(name), values);
    return {values.begin(), values.end()};
  }
  LabColour GetLab(const std::string& name) {
    LabColour lab;
    areSound_ &= str_double_from_itemstr(GetText(name), lab);
    return lab;
  }

  // What may be missing.
  std::optional<LabColour> FindLab(const std::string& name) {
    return Has(name) ? std::optional(GetLab(name)) : std::nullopt;
  }
  // A missing item is sound and gives -1. One that is there must lie from -1 to count - 1, as it
  // later picks from the points: with 9 points, 8 passes and 9 spoils the topic.
  int FindIndex(const std::string& name, int count) {
    const int index = Has(name) ? GetNumber(name) : -1;
    areSound_ &= index >= -1 && index < count;
    return index;
  }

 private:
  // A missing item reads as empty text, so it takes the same way through the scanners as a damaged
  // one.
  std::string_view GetText(const std::string& name) const {
    const auto found = values_.find(name);
    return found == values_.end() ? std::string_view() : found->second;
  }

  std::map<std::string_view, std::string_view, LessCi> values_;
  bool areSound_ = true;
};

RefinementGrid ReadGrid(Items& items, int round, int inks) {
  RefinementGrid grid;
  const int count = items.GetNumber(Numbered("NrGridPoints", round));
  // Stops at the first damage. Otherwise a wrong count in a damaged file would have that many
  // points made for nothing.
  for (int point = 0; point < count && items.AreSound(); ++point) {
    grid.points.push_back(items.GetDevice(Numbered(Numbered("GridPoint", round), point), inks));
    // Adds an entry for an unmeasured point as well, so that a point and its Lab keep the same
    // index.
    grid.labs.push_back(items.FindLab(Numbered(Numbered("GridPointLab", round), point)));
  }
  grid.prediction = items.FindIndex(Numbered("PredictionGridPointIndex", round), count);
  grid.selected = items.FindIndex(Numbered("SelectedGridPointIndex", round), count);
  // Earlier programs ended the work at the first decision that ends it.
  const std::string decided = Numbered("DecidedBefore", round);
  grid.decided = items.Has(decided) ? RefinementAction{items.GetNumber(decided)} : Kept;
  return grid;
}

RefinementRound ReadRound(Items& items, int number, int inks, bool isMeasured) {
  // The number of an action is taken as it stands. One that the table of decisions doesn't have is
  // described as unknown later on.
  RefinementRound round{.device = {},
                        .aim = items.GetLab(Numbered("Target", number)),
                        .action = RefinementAction{items.GetNumber(Numbered("Action", number))}};
  // The number of grid points alone tells a chart, and it overrules the stored action. That action
  // must be there nevertheless, because it was read above and would spoil the topic if missing.
  if (items.Has(Numbered("NrGridPoints", number))) {
    round.action = GridChart;
    round.grid = ReadGrid(items, number, inks);
    // The index was checked against the count in the file, but reading may have stopped earlier.
    // With 9 points announced and damage at the third, a selected index of 7 would reach beyond
    // the list.
    if (items.AreSound() && round.grid->selected >= 0)
      round.device = round.grid->points[round.grid->selected];
  }
  // Older files lack what a colour prints that got no patches.
  if (!round.grid || items.Has(Numbered("Proofed", number)))
    round.device = items.GetDevice(Numbered("Proofed", number), inks);
  // An unmeasured round isn't asked for its item, since a missing one would count as damage.
  const LabColour measured = isMeasured ? items.GetLab(Numbered("Measured", number)) : kUnmeasured;
  // Zeros are what WriteToRdb puts for a gap, so they become a missing measurement again. A
  // measurement is also dropped when nothing tells what was printed, as in a chart without a
  // selected point.
  if (measured != kUnmeasured && !round.device.empty()) round.measured = measured;
  return round;
}

// ---- what was decided ----

struct Decision {
  RefinementAction action;
  std::string_view text;
  std::optional<RefinementStep> step{};  // as the host sees it
};

// Describe searches this by action. The words go to the log lines; a row without a step makes no
// iteration in the history for hosts. A new action needs a row here, or it is reported as unknown.
constexpr Decision kDecisions[]{
    {Eclipsed, "Values eclipsed by other refinement pair"},
    {AlreadyRefined, "Error: sample already refined"},
    {None, "Error: No action performed"},
    {FirstMeasurement, "Initial measurement"},
    {BadRefinement, "Bad refinement", RefinementStep::Failed},
    {OutOfGamut, "Out of gamut", RefinementStep::Failed},
    {OnTarget, "No refinement needed", RefinementStep::Kept},
    {RefinedChroma, "ab refined", RefinementStep::Refined},
    {RefinedLightness, "L refined", RefinementStep::Refined},
    {Refined, "Lab refined", RefinementStep::Refined},
    {Reverted, "Revert to previous", RefinementStep::Reverted},
    {OvershootCorrected, "Correct for overshoot", RefinementStep::Refined},
    {LinkCorrected, "Correct device link", RefinementStep::Refined},
    {Kept, "Keep current refinement", RefinementStep::Kept},
    {GridChart, "Generate Grid Chart", RefinementStep::GridChart},
    {NothingLeft, "Empty refinement (can't get closer)", RefinementStep::Failed},
};
// Stands in for whatever action has no row, not just for the one it names. Without a step, it
// gives hosts nothing to show.
constexpr Decision kUnknownDecision{HeldBack, "Error: Unknown action"};

const Decision& Describe(RefinementAction action) {
  const auto* const found = std::ranges::find(kDecisions, action, &Decision::action);
  return found == std::end(kDecisions) ? kUnknownDecision : *found;
}

// Device values count backwards: 1 is no ink and 0 is solid. A round without device values passes
// too, since all_of is true for an empty list.
bool HasNoInk(const RefinementRound& round) {
  return std::ranges::all_of(round.device, [](double value) { return value >= 1; });
}

// Nothing for a colour that isn't refined.
std::optional<RefinementStatus> GetStatus(const TRefinementPair& pair) {
  // The order matters: a colour on target is reported as such even if its first round had no ink.
  // The first measurement has no step in the table and is therefore named below. Other actions
  // without one, such as Eclipsed, end with no status.
  if (pair.IsOnTarget()) return RefinementStatus::OnTarget;
  if (HasNoInk(pair.GetRounds().front())) return RefinementStatus::CannotGoOn;
  if (pair.GetAction() == FirstMeasurement || Describe(pair.GetAction()).step)
    return RefinementStatus::GoesOn;
  return std::nullopt;
}

std::vector<double> GetDeviceValues(const TRefinementPair& pair, const RefinementRound& round) {
  // A round without device values gives a zero for each channel, so that hosts get lists of the
  // full length.
  return round.device.empty() ? std::vector<double>(pair.GetNrChannels()) : round.device;
}

std::vector<double> ToList(const LabColour& lab) { return {lab.begin(), lab.end()}; }

TQor::TProcRefinementIterationHistory GetStep(const TRefinementPair& pair, const RefinementRound& before,
                                              const RefinementRound& round, RefinementStep kind) {
  // A step joins two rounds: the device values and the Lab are those of the round before, on which
  // the decision rested, while the grid points and the kind belong to the round that came of it.
  TQor::TProcRefinementIterationHistory step{.deviceValues = GetDeviceValues(pair, before),
                                             .measuredLab = ToList(before.measured.value_or(kUnmeasured)),
                                             .gridPoints = {},
                                             .stepKind = kind};
  if (round.grid)
    for (std::size_t point = 0; point < round.grid->points.size(); ++point) {
      const auto& labs = round.grid->labs;
      // Points that weren't measured keep their place, with an empty list for the Lab.
      const bool isMeasured = point < labs.size() && labs[point];
      step.gridPoints.emplace_back(round.grid->points[point],
                                   isMeasured ? ToList(*labs[point]) : std::vector<double>());
    }
  return step;
}

}  // namespace

void WriteToRdb(const TRefinementPair& pair, RdbTopic& topic) {
  const auto& rounds = pair.GetRounds();
  // Names without a number belong to the pair: "Measured" is the flag for the last round, while
  // "Measured_0" is the Lab of the first one. "Target" and "Target_0" differ in the same way.
  const bool isMeasured = pair.GetLast().measured.has_value();
  topic.Set("Input", FormatList(pair.GetInput()));
  topic.Set("Output", FormatList(pair.GetOutput()));
  topic.Set("Target", FormatList(pair.GetTarget()));
  if (pair.GetIdeal()) topic.Set("Ideal", FormatList(*pair.GetIdeal()));
  if (pair.GetInputValuesMeasured())
    topic.Set("InputValuesMeasured", FormatList(*pair.GetInputValuesMeasured()));
  topic.Set("NrIterations", std::to_string(rounds.size()));
  if (pair.GetForgottenRounds() > 0)
    topic.Set("NrForgottenIterations", std::to_string(pair.GetForgottenRounds()));
  topic.Set("Measured", isMeasured ? "1" : "0");
  for (std::size_t i = 0; i < rounds.size(); ++i) {
    const RefinementRound& round = rounds[i];
    // A chart with points gets no "Proofed" item. ReadRound finds the device values by the
    // selected point instead.
    if (!round.grid || round.grid->points.empty())
      topic.Set(Numbered("Proofed", i), FormatList(round.device));
    if (round.grid)
      WriteGrid(*round.grid, i, round.aim, topic);
    else
      topic.Set(Numbered("Target", i), FormatList(round.aim));
    // Only the last round may lack this item, and the flag above says whether it does. A gap in an
    // earlier round is filled with zeros. ReadPair passes the same condition to ReadRound.
    if (i + 1 < rounds.size() || isMeasured)
      topic.Set(Numbered("Measured", i), FormatList(round.measured.value_or(kUnmeasured)));
    // Actions are stored by their number, so renumbering RefinementAction would change the meaning
    // of existing files.
    topic.Set(Numbered("Action", i), std::to_string(static_cast<int>(round.action)));
  }
}

std::optional<TRefinementPair> ReadPair(const RdbTopic& topic, int inks, const RefinementRules& rules) {
  Items items(topic);
  auto input = items.GetBytes("Input", inks), output = items.GetBytes("Output", inks);
  // A missing target becomes zeros, but one that is there and damaged still spoils the topic.
  const LabColour target = items.FindLab("Target").value_or(LabColour{});
  const auto ideal = items.FindLab("Ideal"), ofInput = items.FindLab("InputValuesMeasured");
  const int count = items.GetNumber("NrIterations");
  const bool isLastMeasured = items.GetNumber("Measured") == 1;
  const int forgotten = items.Has("NrForgottenIterations") ? items.GetNumber("NrForgottenIterations") : 0;
  constexpr int kMostForgotten = 1'000'000;
  // Checked before the loop, as the count drives it. At least one round is needed, since code such
  // as GetStatus and ReportRow takes the first one without asking. A damaged count reads as 0 and
  // ends here as well.
  if (count < 1 || count > int{TRefinementPair::kMostRounds} || forgotten < 0 || forgotten > kMostForgotten)
    return std::nullopt;
  std::vector<RefinementRound> rounds;
  for (int i = 0; i < count && items.AreSound(); ++i)
    rounds.push_back(ReadRound(items, i, inks, i + 1 < count || isLastMeasured));
  if (!items.AreSound()) return std::nullopt;

  TRefinementPair pair(std::move(input), std::move(output), target, std::move(rounds), forgotten);
  if (ideal) pair.SetIdeal(*ideal);
  if (ofInput) pair.SetInputValuesMeasured(*ofInput);
  pair.JudgeMeasurements(rules);
  return pair;
}

void WritePairs(const std::vector<TRefinementPair>& pairs, TopicText& file) {
  for (std::size_t i = 0; i < pairs.size(); ++i) WriteToRdb(pairs[i], file.Add(Numbered("Pair", i)));
}

std::optional<std::vector<TRefinementPair>> ReadPairs(const TopicText& file, int count, int inks,
                                                      const RefinementRules& rules) {
  std::vector<TRefinementPair> pairs;
  // The count comes from the caller, so further topics in the file are not looked at, and a count
  // of 0 gives an empty list, not a failure.
  for (int i = 0; i < count; ++i) {
    const RdbTopic* const topic = file.Find(Numbered("Pair", i), NameCase::any);
    auto pair = topic ? ReadPair(*topic, inks, rules) : std::nullopt;
    if (!pair) return std::nullopt;
    pairs.push_back(std::move(*pair));
  }
  return pairs;
}

std::string ReportHeader(std::string_view inkLetters) {
  std::string line;
  // Nine places for each ink, as in ReportRow. The widths of the other titles follow the rows too:
  // 13 for the difference, then 13, 9 and 9 for each Lab. Change both together.
  for (const char letter : inkLetters) line += std::string(8, ' ') + letter;
  return line + "       deltaE         L-in     a-in     b-in        L-out    a-out    b-out";
}

ReportedPair ReportRow(const TRefinementPair& pair, TQor::DifferenceFunction difference) {
  ReportedPair reported;
  std::string& row = reported.row;
  // Turns device values into per cent of ink: 0.25 becomes 75.0.
  for (const double value : pair.GetRounds().front().device) row += FormatFixed((1 - value) * 100, 1, 9);
  const LabColour* const measured = pair.GetLastMeasurement();
  // Without a measurement the row ends after the inks, and the difference stays empty.
  if (!measured) return reported;
  // The function gives the square of the difference, hence the root.
  reported.difference =
      std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(pair.GetTarget(), *measured, difference));
  row += FormatFixed(*reported.difference, 2, 13);
  for (const LabColour& lab : {pair.GetTarget(), *measured}) {
    row += "    ";
    for (const double value : lab) row += FormatFixed(value, 2, 9);
  }
  return reported;
}

std::string ActionText(const TRefinementPair& pair) {
  const auto format = [](const std::vector<std::uint8_t>& inks) {
    std::string text;
    // Three places hold the largest byte, 255, so that the log lines stay in columns.
    for (const std::uint8_t ink : inks) text += FormatFixed(ink, 0, 3) + " ";
    return text;
  };
  return format(pair.GetInput()) + " - " + format(pair.GetOutput()) + " - " +
         std::string(Describe(pair.GetAction()).text);
}

TQor::TProcRefinementPairHistory GetHistory(const TRefinementPair& pair) {
  const auto status = GetStatus(pair);
  // An empty history, known by its empty input values, stands for a colour that isn't refined.
  // GetHistories drops it by that mark.
  if (!status) return {};
  TQor::TProcRefinementPairHistory history{.inputValues = DeviceValues(pair.GetInput()),
                                           .currentValues = GetDeviceValues(pair, pair.GetLast()),
                                           .targetLab = ToList(pair.GetTarget()),
                                           .iterations = {},
                                           .status = *status};
  const auto& rounds = pair.GetRounds();
  // Starts at the second round, because each step needs the one before it. A round whose action
  // has no step is left out itself, but still serves as the round before for the next.
  for (std::size_t i = 1; i < rounds.size(); ++i)
    if (const auto kind = Describe(rounds[i].action).step)
      history.iterations.push_back(GetStep(pair, rounds[i - 1], rounds[i], *kind));
  return history;
}

std::vector<TQor::TProcRefinementPairHistory> GetHistories(const std::vector<TRefinementPair>& pairs) {
  std::vector<TQor::TProcRefinementPairHistory> histories;
  for (const TRefinementPair& pair : pairs)
    if (auto history = GetHistory(pair); !history.inputValues.empty())
      histories.push_back(std::move(history));
  return histories;
}
