#include "cgats/judged_sheet.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <span>
#include <utility>

#include "cgats/patch_model.h"
#include "cgats/ramps.h"
#include "platform/colour/tcgats.h"

namespace {

using Lab = Ramps::Lab;

double DistanceFromLine(const Lab& lab, const Lab& from, const Lab& to) {
  double along = 0, length = 0;
  for (std::size_t i = 0; i < lab.size(); ++i) {
    along += (lab[i] - from[i]) * (to[i] - from[i]);
    length += (to[i] - from[i]) * (to[i] - from[i]);
  }
  const double part = length > 0 ? std::clamp(along / length, 0.0, 1.0) : 0;
  return std::hypot(lab[0] - std::lerp(from[0], to[0], part), lab[1] - std::lerp(from[1], to[1], part),
                    lab[2] - std::lerp(from[2], to[2], part));
}

std::shared_ptr<const TCgats> MendSlips(const TCgats& chart, std::vector<int> rows,
                                        std::span<const int> slips) {
  if (slips.empty()) return std::make_shared<const TCgats>(chart);
  std::erase_if(rows, [&](int row) { return std::ranges::binary_search(slips, row); });
  const auto mended = PatchModel(chart, rows, PatchModel::Values::labs).Mend(chart, slips);
  return chart.ContainsWaveLengths() ? PatchModel(chart, rows).Mend(*mended, slips) : mended;
}

// Two beside each other on the sheet are seldom misread by chance: so a strip ends.
bool IsPartMisread(std::span<const int> slips, std::size_t patches) {
  return !AreFewSlips(slips.size(), patches) ||
         std::ranges::adjacent_find(slips, [](int row, int next) { return next == row + 1; }) != slips.end();
}

// ---- ramps ----

using Tones = std::vector<Ramps::Patch>;

std::vector<int> FindTone(const TCgats& chart, std::span<const int> rows, int ink, double amount) {
  std::vector<int> found;
  for (const int row : rows)
    if (const auto amounts = chart.GetCoordinates(row);
        FindSingleInk(amounts) == ink && amounts[ink] == amount)
      found.push_back(row);
  return found;
}

constexpr double kSameColour = 5;
constexpr double kLeastSlipInRamp = 3;  // neighbours lie near

bool LieBetween(const Lab& lab, std::span<const Ramps::Patch> tones) {
  const auto isNear = [&](const Ramps::Patch& from, const Ramps::Patch& to) {
    return DistanceFromLine(lab, from.lab, to.lab) < kSameColour;
  };
  return std::ranges::adjacent_find(tones, isNear) != tones.end();
}

// What an ink prints that goes on as between two tones.
Lab GoOn(const Ramps::Patch& far, const Ramps::Patch& near, double amount) {
  const double part = (amount - far.amount) / (near.amount - far.amount);
  return {std::lerp(far.lab[0], near.lab[0], part), std::lerp(far.lab[1], near.lab[1], part),
          std::lerp(far.lab[2], near.lab[2], part)};
}

// Inks lose colour no faster than they changed before, so that over a small step it is little.
bool FallsAtOnce(const Ramps& ramps, const Ramps::Patch& last, std::span<const Ramps::Patch> before) {
  constexpr double kNoise = 1.5;
  constexpr double kBeside = 20;  // percent of ink
  double steepest = 0;
  for (std::size_t i = 1; i < before.size(); ++i)
    if (before[i].amount >= last.amount - kBeside)
      steepest =
          std::max(steepest, std::abs(ramps.GetStrength(before[i]) - ramps.GetStrength(before[i - 1])) /
                                 (before[i].amount - before[i - 1].amount));
  const Ramps::Patch& near = before.back();
  return ramps.GetStrength(near) - ramps.GetStrength(last) > kNoise + steepest * (last.amount - near.amount);
}

// Inks may lose colour again from some amount on, which no spline follows. There they still go on as before,
// and the most of them looks like less. Where more ink has more colour there was no turn.
bool IsAtTurn(const Ramps& ramps, const Ramps::Patch& patch, const Tones& others) {
  constexpr double kNoise = 1;
  constexpr double kLeastShare = 0.5;
  const auto most = std::ranges::lower_bound(others, patch.amount, {}, &Ramps::Patch::amount);
  const std::span less(
      std::ranges::lower_bound(others, kLeastShare * patch.amount, {}, &Ramps::Patch::amount), most);
  const auto isStronger = [&](const Ramps::Patch& more) {
    return ramps.GetStrength(more) > ramps.GetStrength(patch) + kNoise;
  };
  if (less.size() < 2 || std::any_of(most, others.end(), isStronger)) return false;
  const Ramps::Patch& near = less.back();
  return DistanceFromLine(patch.lab, near.lab, GoOn(less[less.size() - 2], near, patch.amount)) <
             kSameColour ||
         (most == others.end() && LieBetween(patch.lab, less) && !FallsAtOnce(ramps, patch, less));
}

// An ink that has lost colour doesn't gain it again.
bool GainsAgain(const Ramps& ramps, const Tones& tones) {
  double most = 0, least = INFINITY;  // the second since the first
  for (const Ramps::Patch& tone : tones) {
    const double strength = ramps.GetStrength(tone);
    if (least < most - kSameColour && strength > least + kSameColour) return true;
    if (strength > most) most = least = strength;
    least = std::min(least, strength);
  }
  return false;
}

// Inks go on as before, gain less and less, or lose colour again the way it came. Otherwise patches are
// others, and so they are where little ink prints nearly all of the colour.
bool RisesAsInksDo(const Ramps& ramps, int ink) {
  constexpr double kReach = 10;             // percent of ink
  constexpr double kNoise = 3, kBends = 5;  // colours, the second for that reach
  constexpr double kLittle = 30, kNearlyAll = 0.85;
  Tones tones = ramps.inks[ink];
  const auto strength = [&](const Ramps::Patch& patch) { return ramps.GetStrength(patch); };
  if (tones[0].amount <= kLittle &&
      strength(tones[0]) > kNearlyAll * strength(std::ranges::max(tones, {}, strength)))
    return false;
  if (GainsAgain(ramps, tones)) return false;
  tones.insert(tones.begin(), {0, ramps.paper});
  return std::ranges::all_of(tones, [&](const Ramps::Patch& tone) {
    const auto behind = std::ranges::upper_bound(tones, tone.amount - kReach, {}, &Ramps::Patch::amount);
    const auto after = std::ranges::lower_bound(tones, tone.amount + kReach, {}, &Ramps::Patch::amount);
    if (behind == tones.begin() || after == tones.end()) return true;
    const Ramps::Patch& before = *std::prev(behind);
    const double steps = (after->amount - before.amount) / (2 * kReach);
    const double farthest = kNoise + kBends * steps * steps;
    return DistanceFromLine(after->lab, before.lab, tone.lab) < farthest ||
           DistanceFromLine(after->lab, tone.lab, GoOn(before, tone, after->amount)) < farthest;
  });
}

bool LosesColour(const Ramps& ramps, int ink) {
  constexpr double kNoise = 2;
  const Tones& tones = ramps.inks[ink];
  return std::ranges::any_of(tones, [&](const Ramps::Patch& tone) {
    return ramps.GetStrength(tone) > ramps.GetStrength(tones.back()) + kNoise;
  });
}

struct Slips {
  std::vector<int> rows{};
  std::vector<int> inksOfOthers{};  // whose slips have the colours of other amounts
};

// The amounts of an ink where one of two patches was read as the other: both look alike, although the colour
// changes before and behind them as usual. Where it gets weaker nothing tells which of the two.
std::vector<double> FindRepeatedTones(const Ramps& ramps, Tones tones) {
  constexpr double kVisible = 4, kNoise = 0.8;  // colours
  constexpr double kAlike = 0.3, kAlikeAtTurn = 0.1, kAsUsual = 0.5, kTwoSteps = 1.4;
  tones.insert(tones.begin(), {0, ramps.paper});
  const auto speed = [&](std::size_t from, std::size_t to) {
    return (ramps.GetStrength(tones[to]) - ramps.GetStrength(tones[from])) /
           (tones[to].amount - tones[from].amount);
  };
  for (std::size_t i = 1; i + 2 < tones.size(); ++i) {
    const double first = tones[i].amount, second = tones[i + 1].amount;
    const double before = speed(i - 1, i), between = speed(i, i + 1), behind = speed(i + 1, i + 2);
    // Inks gain less and less before they lose colour.
    const bool isTurn = i > 1 && before > 0 && behind < 0;
    if (isTurn && std::abs(between) < kAlikeAtTurn * before &&
        (before - speed(i - 2, i - 1)) * (first - tones[i - 1].amount) > kNoise)
      return {first};
    const double usual = speed(i - 1, i + 2);
    if (std::abs(usual) * (tones[i + 2].amount - tones[i - 1].amount) < kVisible ||
        std::abs(between) > kAlike * std::abs(usual) || std::min(before / usual, behind / usual) < kAsUsual)
      continue;
    if (usual < 0) return {first, second};
    return {before > kTwoSteps * behind ? first : second};
  }
  return {};
}

Slips FindSlips(const TCgats& chart, std::vector<int> rows, const Ramps& ramps) {
  Slips slips;
  std::vector<Tones> untilTurn = ramps.inks;
  const auto isSlip = [&](int row) {
    const int ink = *FindSingleInk(chart.GetCoordinates(row));
    if (ink < 0) return true;
    Ramps::Patch patch{chart.GetCoordinates(row)[ink], {}};
    std::ranges::copy(chart.GetLab(row), patch.lab.begin());
    const auto without = [&](Tones tones) {
      std::erase_if(tones, [&](const Ramps::Patch& tone) { return tone.amount == patch.amount; });
      return tones;
    };
    if (const Tones others = without(untilTurn[ink]); IsAtTurn(ramps, patch, others)) {
      untilTurn[ink] = others;
      return false;
    }
    if (LieBetween(patch.lab, without(ramps.inks[ink]))) slips.inksOfOthers.push_back(ink);
    return true;
  };
  // Among few patches large slips hide smaller ones.
  for (bool isNew = true; isNew;) {
    const PatchModel model(chart, rows, PatchModel::Values::labs, kLeastSlipInRamp);
    std::vector<int> found = model.GetSlips();
    std::ranges::stable_sort(found, std::greater(),
                             [&](int row) { return std::ranges::max(chart.GetCoordinates(row)); });
    std::erase_if(found, [&](int row) { return !isSlip(row); });
    isNew = !found.empty();
    slips.rows.insert(slips.rows.end(), found.begin(), found.end());
    std::erase_if(rows, [&](int row) { return std::ranges::count(found, row) > 0; });
  }
  for (int ink = 0; ink < std::ssize(ramps.inks); ++ink) {
    Tones tones = ramps.inks[ink];
    std::erase_if(tones,
                  [&](const Ramps::Patch& tone) { return FindTone(chart, rows, ink, tone.amount).empty(); });
    for (const double amount : FindRepeatedTones(ramps, std::move(tones)))
      std::ranges::copy(FindTone(chart, rows, ink, amount), std::back_inserter(slips.rows));
  }
  std::ranges::sort(slips.rows);
  return slips;
}

// What has to be measured again: nothing for a few slips that lie apart.
std::vector<int> FindMisreadRows(const TCgats& chart, const Slips& slips, std::size_t patches,
                                 const Ramps& ramps) {
  const bool isPartMisread = IsPartMisread(slips.rows, patches);
  // A strip that ends a ramp, read backwards, looks like a slip of an ink that loses colour again.
  const auto isInDisorder = [&](int ink) {
    return !RisesAsInksDo(ramps, ink) ||
           (std::ranges::count(slips.inksOfOthers, ink) > 0 && LosesColour(ramps, ink));
  };
  std::vector<int> misread;
  for (int row = 0; row < chart.GetNrSamples(); ++row) {
    const int ink = FindSingleInk(chart.GetCoordinates(row)).value_or(-1);
    if ((ink >= 0 && isInDisorder(ink)) || (isPartMisread && std::ranges::binary_search(slips.rows, row)))
      misread.push_back(row);
  }
  return misread;
}

enum class End { first, last };

// Nothing that can be told of a chart without such ramps.
JudgedSheet JudgeRampsFrom(End end, const TCgats& chart, int inkCount) {
  const auto measured = ReadRamps(chart, inkCount);
  if (!measured) return {nullptr};
  std::vector<int> rows = GetAllRows(chart);
  std::erase_if(rows, [&](int row) { return !FindSingleInk(chart.GetCoordinates(row)); });
  const Slips slips = FindSlips(chart, rows, *measured);
  const JudgedSheet sheet{.chart = MendSlips(chart, rows, slips.rows), .slips = slips.rows};
  const auto ramps = ReadRamps(*sheet.chart, inkCount);
  if (!ramps) return {nullptr};
  const std::vector<int> misread = FindMisreadRows(chart, slips, rows.size(), *ramps);
  if (misread.empty()) return sheet;
  const auto refuse = [](std::string fault) {
    return JudgedSheet{.chart = nullptr, .fault = std::move(fault)};
  };
  if (end == End::first &&
      JudgeRampsFrom(End::last, ReadFromOtherEnd(chart, GetAllRows(chart)), inkCount).chart)
    return refuse(kReadFromOtherEnd);
  if (2 * misread.size() > rows.size()) return refuse(kOtherChart);
  return refuse(TellMisreadRows(misread));
}

}  // namespace

JudgedSheet JudgeRamps(const TCgats& chart, int inkCount) {
  return JudgeRampsFrom(End::first, chart, inkCount);
}

JudgedSheet JudgePatches(const TCgats& chart) {
  const std::vector<int> rows = GetAllRows(chart);
  const PatchModel model(chart, rows, PatchModel::Values::labs);
  const std::vector<int>& slips = model.GetSlips();
  if (model.HasAgreement() && !IsPartMisread(slips, rows.size()))
    return {.chart = MendSlips(chart, rows, slips), .slips = slips};
  std::string fault = TellMisreading(chart);
  if (fault == kOtherChart && model.HasAgreement()) fault = TellMisreadRows(slips);
  return {.chart = nullptr, .fault = std::move(fault)};
}
