#include "devicelink/limits/color_cleaner.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "platform/numeric/geometry.h"
#include "platform/numeric/minimise.h"
#include "platform/parallel/parallel_for.h"

namespace {

// On a paper that is printed, as in a proof, clean ramps begin with its inks and lose them up to this part of
// the way. Less than so many bytes of ink nobody sees.
constexpr double kFadeIn = 0.3;
constexpr int kVisible = 2;

// Differences of own inks, from 0 to 1, count as much as such a difference of colour.
constexpr double kWorthOfInk = 40;

// Inks that may print together without any other.
struct CleanGroup {
  std::vector<int> inputs, outputs;
};

class Cleaner {
 public:
  Cleaner(md_tetrab& table, int inks, const TProcLinkPar& par)
      : table_(table),
        inks_(inks),
        par_(par),
        reach_(0.15 * (table.points - 1)),
        paperIsPrinted_(std::ranges::any_of(md_tetrab_dataptr(table).first(inks),
                                            [](int byte) { return byte >= kVisible; })) {}

  void Clean(const CleanGroup& group) const {
    const auto changes = FindChanges(group);
    const int near = std::max(1, static_cast<int>(std::lround(reach_)));
    // All vertices with the own inputs at any point and the others near none.
    std::vector<std::int32_t> index(table_.inputs);
    const auto next = [&] {
      for (int input = table_.inputs; input-- > 0;) {
        if (++index[input] < (std::ranges::count(group.inputs, input) ? table_.points : near)) return true;
        index[input] = 0;
      }
      return false;
    };
    while (next()) {
      int place = 0, squareDistance = 0;
      for (const int point : index) squareDistance += point * point;
      for (const int input : group.inputs) {
        place = place * table_.points + index[input];
        squareDistance -= index[input] * index[input];
      }
      const double share = squareDistance ? std::exp(squareDistance / reach_ * std::log(0.05)) : 1;
      std::uint8_t* const bytes = md_tetrab_vertex_get(table_, index.data());
      for (int ink = 0; ink < inks_; ++ink)
        bytes[ink] = static_cast<std::uint8_t>(
            std::clamp(std::round(bytes[ink] + share * changes[place * inks_ + ink]), 0.0, 255.0));
    }
  }

 private:
  // By how much the bytes of every vertex change that has the inputs of the group alone.
  std::vector<double> FindChanges(const CleanGroup& group) const {
    const int places = static_cast<int>(std::pow(table_.points, group.inputs.size()));
    std::vector<double> changes(static_cast<std::size_t>(places) * inks_);
    const auto find = [&](int first, int end) {
      for (int place = first; place < end; ++place)
        FindChange(group, place, std::span(changes).subspan(place * inks_, inks_));
      return 0;
    };
    ToLab(std::vector(par_.destination->GetNrInks(), 1.0));  // makes the destination ready
    if (par_.destination->SupportsParallelConversion())
      TQor::ParallelFor(find, places, 1);
    else
      find(0, places);
    return changes;
  }

  void FindChange(const CleanGroup& group, int place, std::span<double> change) const {
    std::vector<std::int32_t> index(table_.inputs);
    double way = 0;  // from paper to solid
    for (std::size_t i = group.inputs.size(); i-- > 0; place /= table_.points) {
      index[group.inputs[i]] = place % table_.points;
      way += static_cast<double>(place % table_.points) / (table_.points - 1) / group.inputs.size();
    }
    if (way == 0) return;  // paper stays as it is
    const std::uint8_t* const bytes = md_tetrab_vertex_get(table_, index.data());
    std::vector<double> device(par_.destination->GetNrInks(), 1.0);
    for (int ink = 0; ink < inks_; ++ink) device[ink] = 1 - bytes[ink] / 255.0;
    const auto clean = FindClean(group, device);
    const double weight = paperIsPrinted_ ? std::min(way / kFadeIn, 1.0) : 1;
    for (int ink = 0; ink < inks_; ++ink) change[ink] = weight * 255 * (device[ink] - clean[ink]);
  }

  // The same colour, or the next one to it, with the inks of the group.
  std::vector<double> FindClean(const CleanGroup& group, const std::vector<double>& device) const {
    std::vector<double> clean(device.size(), 1.0), own;
    for (const int ink : group.outputs) own.push_back(clean[ink] = device[ink]);
    if (clean == device) return clean;
    const auto wanted = ToLab(device);
    const auto start = own;
    const auto put = [&](const double* amounts) {
      for (const int ink : group.outputs) clean[ink] = *amounts++;
    };
    condirmin(own, 0.01, [&](const double* amounts) {
      put(amounts);
      const auto lab = ToLab(clean);
      double cost = vect_distance(lab.data(), wanted.data(), lab.size());
      for (std::size_t i = 0; i < start.size(); ++i) cost += kWorthOfInk * std::abs(amounts[i] - start[i]);
      return cost;
    });
    put(own.data());
    return clean;
  }

  std::array<double, 3> ToLab(const std::vector<double>& device) const {
    std::array<double, 3> lab{};
    par_.destination->ToLab(device, lab, par_.ToXYZ(par_.intent));
    return lab;
  }

  md_tetrab& table_;
  const int inks_;
  const TProcLinkPar& par_;
  const double reach_;  // the square of the distance, in vertices, at which a twentieth of a change is left
  const bool paperIsPrinted_;
};

}  // namespace

void CleanColors(md_tetrab& table, const TableLayout& layout, const TProcLinkPar& par) {
  // Colours have no inks of their own.
  if (par.cleanColors.IsEmpty() || par.source->IsPseudoProc() ||
      std::ranges::count(layout.inputs, kHeldAtSolid))
    return;
  const int inks = table.outputs - layout.hasQuality;
  const auto makeGroup = [&](std::initializer_list<int> own) {
    std::optional<CleanGroup> group(std::in_place);
    for (const int ink : own) {
      const bool isKnown = ink >= 0 && ink < par.source->GetNrInks() && ink < inks;
      const int input = !isKnown ? kHeldAtNoInk : layout.inputs.empty() ? ink : layout.inputs[ink];
      if (input < 0) return std::optional<CleanGroup>();
      group->inputs.push_back(input);
      group->outputs.push_back(ink);
    }
    return group;
  };
  const Cleaner cleaner(table, inks, par);
  for (const int ink : par.cleanColors.GetPrimaries())
    if (const auto group = makeGroup({ink})) cleaner.Clean(*group);
  for (const auto& [first, second] : par.cleanColors.GetSecondaries())
    if (const auto group = makeGroup({first, second}); group && first != second) cleaner.Clean(*group);
}
