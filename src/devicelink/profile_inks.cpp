#include "devicelink/profile_inks.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "devicelink/lab_grid.h"
#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"
#include "platform/icc/iccmake.h"
#include "platform/numeric/geometry.h"
#include "process/tproc.h"
#include "separation/ink_refinement.h"

namespace {

// For each ink from device values to what the table holds: the way that its colour has gone from solid to
// paper. Between its points a table is straight, and colours are not straight in the amount of ink.
bool MeasureInks(TProc& proc, std::vector<ProfileCurve>& curves) {
  const std::size_t inks = proc.GetNrInks();
  for (std::size_t ink = 0; ink < inks; ++ink) {
    ProfileCurve& curve = curves.emplace_back();
    const auto valueAt = [&](std::size_t i) { return static_cast<double>(i) / (curve.size() - 1); };
    std::vector<double> device(curve.size() * inks, 1.0), lab(3 * curve.size());
    for (std::size_t i = 0; i < curve.size(); ++i) device[i * inks + ink] = valueAt(i);
    if (proc.ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}) != 0) return false;
    curve[0] = 0;
    for (std::size_t i = 1; i < curve.size(); ++i)
      curve[i] = curve[i - 1] + vect_distance(&lab[3 * i], &lab[3 * (i - 1)], 3);
    const double way = curve.back();
    for (std::size_t i = 0; i < curve.size(); ++i) curve[i] = way > 0 ? curve[i] / way : valueAt(i);
  }
  return true;
}

ProfileCurve Reverse(const ProfileCurve& curve) {
  ProfileCurve reverse;
  for (std::size_t i = 0; i < reverse.size(); ++i)
    reverse[i] = PlaceOf(curve, static_cast<double>(i) / (reverse.size() - 1));
  reverse.back() = 1;  // paper stays bare where the first dots don't show
  return reverse;
}

// The table has room beyond no ink and solid, by a part of what lies between: whole levels of the curves that
// lead on from there.
constexpr int kLevels = 255, kLevelsOfRoom = 25, kLevelsOfInk = kLevels - 2 * kLevelsOfRoom;
constexpr double kRoom = static_cast<double>(kLevelsOfRoom) / kLevelsOfInk;

// From a point to one of the 27 around it, itself among them; 0 where the next one on that way isn't in the
// table.
int FindStep(int point, int neighbour, int grid) {
  int step = 0;
  for (int axis = 0, stride = 1; axis < 3; ++axis, stride *= grid, neighbour /= 3) {
    const int way = neighbour % 3 - 1, next = point / stride % grid + 2 * way;
    if (next < 0 || next >= grid) return 0;
    step += way * stride;
  }
  return step;
}

// At the edge of what is printed an ink comes to its end between two points. The outer one goes on as if
// there were more or less of it than that. Else colours at the edge, as solids, would be dull.
std::vector<double> GoBeyondEnds(const TICCTables& tables, std::size_t inks) {
  constexpr int kNeighbours = 27;
  constexpr double kTrace = 0.002;
  std::vector<double> table = tables.device;
  const auto isPrinted = [&](int point) { return tables.gamut[point] == 0; };
  for (int point = 0; point < std::ssize(tables.gamut); ++point) {
    if (isPrinted(point)) continue;
    int count = 0;
    std::vector<double> expected(inks);
    for (int neighbour = 0; neighbour < kNeighbours; ++neighbour) {
      const int step = FindStep(point, neighbour, tables.gridB2A), near = point + step, far = near + step;
      if (!isPrinted(near) || !isPrinted(far)) continue;
      ++count;
      for (std::size_t ink = 0; ink < inks; ++ink)
        expected[ink] += 2 * tables.device[near * inks + ink] - tables.device[far * inks + ink];
    }
    for (std::size_t ink = 0; count > 0 && ink < inks; ++ink) {
      double& value = table[point * inks + ink];
      if (value < kTrace) value = std::clamp(expected[ink] / count, -kRoom, value);
      if (value > 1 - kTrace) value = std::clamp(expected[ink] / count, value, 1 + kRoom);
    }
  }
  return table;
}

// A table that is right at its points misses all colours between them to the same side. Moved against its
// bend it misses them less, and to both sides.
std::vector<double> Balance(const std::vector<double>& table, int grid, std::size_t inks) {
  constexpr double kPartOfBend = 0.04;
  std::vector<double> balanced = table;
  std::size_t step = inks;
  for (int axis = 0; axis < 3; ++axis, step *= grid)
    for (std::size_t i = 0; i < table.size(); ++i)
      if (const std::size_t place = i / step % grid; place > 0 && place + 1 < static_cast<std::size_t>(grid))
        balanced[i] -= kPartOfBend * (table[i - step] + table[i + step] - 2 * table[i]);
  return balanced;
}

// A colour of the press, and the points that programs mix for it.
struct KnownColour {
  std::vector<double> device;
  std::array<double, 3> lab;
  LabGrid::Mixture mixture;

  double Mix(const std::vector<double>& table, std::size_t ink) const {
    const auto add = [&](double sum, const LabGrid::Part& part) {
      return sum + part.share * table[part.point * device.size() + ink];
    };
    return std::accumulate(mixture.begin(), mixture.end(), 0.0, add);
  }
  double SquareShares() const {
    const auto add = [](double sum, const LabGrid::Part& part) { return sum + part.share * part.share; };
    return std::accumulate(mixture.begin(), mixture.end(), 0.0, add);
  }
};

// Of the table towards Lab, with as many levels of each ink, from none to solid, where it has them.
std::vector<KnownColour> ListColours(const TICCTables& tables, const LabGrid& labs,
                                     const std::vector<int>& levels, double mostInk) {
  const int last = tables.gridA2B - 1;
  int count = 1;
  for (const int ofInk : levels) count *= ofInk;
  std::vector<KnownColour> colours;
  for (int i = 0; i < count; ++i) {
    KnownColour colour;
    int point = 0, stride = 1, rest = i;
    double amount = 0;
    for (const int ofInk : levels) {
      const int step = last - rest % ofInk * last / std::max(ofInk - 1, 1);
      rest /= ofInk;
      point += step * stride;
      stride *= tables.gridA2B;
      colour.device.push_back(static_cast<double>(step) / last);
      amount += 1 - colour.device.back();
    }
    if (amount > mostInk) continue;
    std::copy_n(&tables.lab[3 * point], 3, colour.lab.begin());
    colour.mixture = labs.FindMixture(colour.lab);
    colours.push_back(std::move(colour));
  }
  return colours;
}

// An ink that isn't printed, or solid, may be so by any amount.
double FindChange(double mixed, double wanted) {
  const bool isThere = (wanted <= 0 && mixed <= 0) || (wanted >= 1 && mixed >= 1);
  return isThere ? 0 : wanted - mixed;
}

// Moves the points so that colours between them are missed less. They keep the black that is mixed for them,
// as far as they can. Greys stay, since a trace of colour shows in them.
bool MeetColours(TProc& proc, const MostInk& most, const LabGrid& labs, const TICCTables& tables,
                 const std::vector<ProfileCurve>& curves, const std::vector<ProfileCurve>& toDevice,
                 std::vector<double>& table) {
  constexpr int kLevelsOfInk = 6;
  constexpr double kMostInk = 3;
  constexpr double kMet = 0.5;   // Lab
  constexpr double kHold = 0.1;  // as a share of one colour
  const std::size_t inks = curves.size();
  const int black = proc.GetKInk();
  std::vector<int> blackLast(inks);
  std::iota(blackLast.begin(), blackLast.end(), 0);
  if (black >= 0) std::rotate(blackLast.begin() + black, blackLast.begin() + black + 1, blackLast.end());
  const ValueLimits limits{.last = black < 0 ? 1 : most.black, .sum = most.all};
  const auto colours =
      ListColours(tables, labs, std::vector<int>(inks, kLevelsOfInk), std::min(most.all, kMostInk));
  std::vector<double> device, printed(3 * colours.size());
  for (const KnownColour& colour : colours)
    for (std::size_t ink = 0; ink < inks; ++ink) device.push_back(At(toDevice[ink], colour.Mix(table, ink)));
  if (!PrintOnGround(proc, tables, device, printed)) return false;
  const auto print = [&](std::span<const double> values, ColorOut lab) {
    return PrintOnGround(proc, tables, values, lab);
  };

  std::vector<double> changes(table.size()), shares(table.size() / inks, kHold);
  for (std::size_t i = 0; i < colours.size(); ++i) {
    const KnownColour& colour = colours[i];
    const auto found = std::span(device).subspan(i * inks, inks);
    const bool isMet = vect_distance(&printed[3 * i], colour.lab.data(), 3) < kMet;
    const auto mixedBlack = black < 0 ? std::nullopt : std::optional(1 - found[black]);
    if (!isMet && RefineInksOf(blackLast, print, colour.lab, found, mixedBlack, limits) > kMet) continue;
    for (const auto& [point, share] : colour.mixture) shares[point] += share;
    if (isMet) continue;
    for (std::size_t ink = 0; ink < inks; ++ink) {
      const double change = FindChange(colour.Mix(table, ink), At(curves[ink], found[ink]));
      for (const auto& [point, share] : colour.mixture) changes[point * inks + ink] += share * change;
    }
  }
  for (std::size_t i = 0; i < table.size(); ++i)
    if (const auto point = static_cast<int>(i / inks); !labs.IsGrey(point))
      table[i] = std::clamp(table[i] + changes[i] / shares[point], -kRoom, 1 + kRoom);
  return true;
}

// Solids, and two of them together, get just these inks, unless the press has their colours by quite others.
void KeepSolids(const TProc& proc, const MostInk& most, const LabGrid& labs, const TICCTables& tables,
                std::vector<double>& table) {
  constexpr double kTwoSolids = 2, kOther = 0.05;
  constexpr int kTimes = 8;  // some share points
  std::vector<int> levels(proc.GetNrInks(), 2);
  if (const int black = proc.GetKInk(); black >= 0) levels[black] = 1;
  auto colours = ListColours(tables, labs, levels, std::min(most.all, kTwoSolids));
  const auto changeOf = [&](const KnownColour& colour, std::size_t ink) {
    return FindChange(colour.Mix(table, ink), colour.device[ink]);
  };
  std::erase_if(colours, [&](const KnownColour& colour) {
    for (std::size_t ink = 0; ink < levels.size(); ++ink)
      if (std::abs(changeOf(colour, ink)) > kOther) return true;
    return false;
  });
  for (int i = 0; i < kTimes; ++i)
    for (const KnownColour& colour : colours)
      for (std::size_t ink = 0; ink < levels.size(); ++ink) {
        const double change = changeOf(colour, ink) / colour.SquareShares();
        for (const auto& [point, share] : colour.mixture) {
          double& value = table[point * levels.size() + ink];
          value = std::clamp(value + share * change, -kRoom, 1 + kRoom);
        }
      }
}

}  // namespace

bool PrintOnGround(TProc& proc, const TICCTables& tables, std::span<const double> device,
                   std::span<double> labs) {
  const TLabSpace onGround(tables.paper);
  if (onGround.GetError() != 0 || proc.ToXYZ(device, labs, {.intent = TQor::RenderingIntent::Relative}) != 0)
    return false;
  onGround.XYZToLab(labs, labs);
  TLabSpace::ClampLab(labs);
  return true;
}

bool PrepareForMixing(TProc& proc, const MostInk& most, const LabGrid& labs, TICCTables& tables) {
  std::vector<ProfileCurve> curves;
  if (!MeasureInks(proc, curves)) return false;
  const std::size_t inks = curves.size();
  for (std::size_t i = 0; i < tables.device.size(); ++i)
    tables.device[i] = At(curves[i % inks], tables.device[i]);
  std::vector<ProfileCurve> toDevice;
  std::ranges::transform(curves, std::back_inserter(toDevice), Reverse);
  std::vector<double> balanced = Balance(GoBeyondEnds(tables, inks), tables.gridB2A, inks);
  if (!MeetColours(proc, most, labs, tables, curves, toDevice, balanced)) return false;
  KeepSolids(proc, most, labs, tables, balanced);
  for (std::size_t i = 0; i < balanced.size(); ++i) {
    const bool isMissing = tables.device[i] == 1;  // as all are on bare paper
    balanced[i] = std::clamp(balanced[i], isMissing ? 1 : -kRoom, 1 + kRoom);
  }
  constexpr double kTrace = 0.0005;
  const int black = proc.GetKInk();
  for (std::size_t point = 0; point < balanced.size(); point += inks) {
    const auto amountOf = [&](std::size_t ink) {
      const double value = balanced[point + ink];
      return 1 - At(toDevice[ink], value) - std::min(value, 0.0);
    };
    double all = 0;
    for (std::size_t ink = 0; ink < inks; ++ink) all += amountOf(ink);
    // Farther beyond bare paper light tints would be lost; at its very end some readers round to a trace of
    // ink.
    if (all == 0) std::fill_n(&balanced[point], inks, 1 + kTrace);
    if (all > most.all || (black >= 0 && most.black < 1 && amountOf(black) > most.black))
      std::copy_n(&tables.device[point], inks, &balanced[point]);
  }
  for (std::size_t i = 0; i < balanced.size(); ++i)
    tables.device[i] = (kLevelsOfRoom + kLevelsOfInk * balanced[i]) / kLevels;
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const ProfileCurve refinement = tables.refinement[ink];
    for (int level = 0; level <= kLevels; ++level) {
      const double value = static_cast<double>(level - kLevelsOfRoom) / kLevelsOfInk;
      tables.refinement[ink][level] = At(refinement, At(toDevice[ink], value));
    }
  }
  return true;
}
