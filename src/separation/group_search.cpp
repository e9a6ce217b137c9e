#include "separation/group_search.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "separation/cluster_inversion.h"
#include "separation/far_colours.h"
#include "separation/ink_groups.h"
#include "separation/ink_refinement.h"
#include "separation/ungrouped_inks.h"

namespace {

constexpr double kMet = 0.05;  // what remains of a colour that is printed
constexpr double kNothing = -std::numeric_limits<double>::infinity();

// What a group finds for a colour. No group when it finds nothing.
struct Answer {
  const InkGroup* group = nullptr;
  std::vector<double> values{};
  double distance = kNothing;
};

// From the values of a group, and that of another ink behind them.
auto SpreadWith(int ink, const InkGroup& group) {
  return [&group, ink](std::span<const double> values, std::span<double> device) {
    group.spread(values.first(values.size() - 1), device);
    device[ink] *= values.back();
  };
}

class Search {
 public:
  Search(const TXYZ2DevMethod& process, const TMap& options, ColorIn xyz)
      : process_(process), options_(options), xyz_(xyz) {
    options_.separationMode = 0;
    process.GetLabSpace().XYZToLab(xyz, lab_);
  }

  bool KeepsHue() const { return options_.backProjection == 0; }

  // What keeps its hue takes the place of the farthest colours, which needn't come nearer.
  bool IsForHue(const Answer& answer) const { return KeepsHue() || WeightOfHue(lab_, answer.distance) == 1; }

  // Whether the group has a colour nearer than `limit`, by what it knows.
  bool Ask(const InkGroup& group, double limit, Answer& answer) const {
    using Among = TXYZ2DevClgMethod::Among;
    answer.group = &group;
    answer.values.resize(group.method->GetNrChannels());
    if (group.samples) {
      const auto found =
          group.samples->FindNearer(lab_, KeepsHue() ? Among::sameHue : Among::all, limit, answer.values);
      answer.distance = found.value_or(kNothing);
    } else if (!group.method->Convert(options_, xyz_, answer.values, answer.distance)) {
      answer.distance = kNothing;
    } else if (KeepsHue()) {
      answer.distance = -DistanceByHue(answer);
    }
    return -answer.distance < limit;
  }

  // Makes up for what samples don't tell, and measures the real distance.
  void Refine(Answer& answer) const {
    const auto print = [&](std::span<const double> values, std::span<double> labs) {
      return Print(answer.group->spread, answer.values.size(), values, labs);
    };
    std::array<double, 3> printed;
    if (answer.group->samples && !KeepsHue()) {
      answer.distance = -RefineInks(print, lab_, answer.values);
    } else if (print(answer.values, printed)) {
      answer.distance = -DistanceTo(printed);
    } else {
      answer.distance = kNothing;
    }
  }

  // Goes from what is printed so far towards what a spare group prints, the farther the more that gains, so
  // that no ink begins or ends at once. Answers the distance that remains; nothing where there is no such
  // way.
  std::optional<double> GoOn(double distance, const Answer& spare, std::span<double> device) const {
    constexpr std::size_t kMostInks = 4;
    constexpr double kWholeGain = 2, kMissed = 0.2;
    std::vector<int> inks = spare.group->inks;
    for (int ink = 0; ink < std::ssize(device); ++ink)
      if (device[ink] < 1 && std::ranges::count(inks, ink) == 0) inks.push_back(ink);
    std::array<double, 3> from, to;
    if (inks.size() > kMostInks || !process_.AreKnownTogether(inks) || !process_.ToLab(device, from) ||
        !Print(spare.group->spread, spare.values.size(), spare.values, to))
      return std::nullopt;
    const double way = std::min((spare.distance / spare.group->spare - distance) / kWholeGain, 1.0);
    for (int i = 0; i < 3; ++i) to[i] = std::lerp(from[i], to[i], way);
    const auto spread = [&](std::span<const double> amounts, std::span<double> all) {
      std::ranges::fill(all, 1.0);
      for (std::size_t i = 0; i < inks.size(); ++i) all[inks[i]] = 1 - amounts[i];
    };
    const auto print = [&](std::span<const double> amounts, std::span<double> labs) {
      return Print(spread, inks.size(), amounts, labs);
    };
    std::vector<double> amounts;
    for (const int ink : inks) amounts.push_back(1 - device[ink]);
    const double most = GetMostSolids(process_);
    if (!(RefineInksFromAfar(print, to, amounts, {}, {.sum = most}) < kMissed) || !print(amounts, from))
      return std::nullopt;
    spread(amounts, device);
    return -DistanceTo(from);
  }

  // What the group prints for the colour, with the inks that belong to no group.
  void Print(const UngroupedInks* ungrouped, Answer& answer, std::span<double> device) const {
    answer.group->spread(answer.values, device);
    if (!ungrouped) return;
    const std::vector<double> ofGroup = answer.values;
    const auto& guests = answer.group->guests;
    if (guests.empty()) return;
    const bool isMetByGroup = -answer.distance < kMet;
    auto share = ungrouped->FindShare(lab_);
    if (std::ranges::count(guests, share.ink) == 0) share = {};
    const std::vector<double> withShare = share.ink < 0 ? ofGroup : AddShare(share, answer, device);
    if (isMetByGroup || IsForHue(answer)) return;
    for (const int ink : guests) {
      if (-answer.distance < kMet) return;
      std::vector<double> values = ink == share.ink ? withShare : ofGroup;
      if (ink != share.ink) values.push_back(1);
      HelpWith(ink, std::move(values), answer, device);
    }
  }

 private:
  double DistanceTo(const std::array<double, 3>& printed) const {
    return std::hypot(printed[0] - lab_[0], printed[1] - lab_[1], printed[2] - lab_[2]);
  }

  // A group that lacks the hue answers with its nearest colour, which must not win.
  double DistanceByHue(const Answer& answer) const {
    constexpr double kWeightOfHue = 5;
    std::array<double, 3> printed;
    if (!Print(answer.group->spread, answer.values.size(), answer.values, printed)) return -kNothing;
    const double da = printed[1] - lab_[1], db = printed[2] - lab_[2], chroma = std::hypot(lab_[1], lab_[2]);
    if (chroma == 0) return std::hypot(printed[0] - lab_[0], da, db);
    const double along = (lab_[1] * da + lab_[2] * db) / chroma,
                 across = (lab_[1] * db - lab_[2] * da) / chroma;
    return std::hypot(printed[0] - lab_[0], along, kWeightOfHue * across);
  }

  // Lets an ink print its share, and the group what remains. Returns the values of both.
  std::vector<double> AddShare(const UngroupedInks::Share& share, Answer& answer,
                               std::span<double> device) const {
    std::vector<double> values = answer.values;
    for (double& value : values) value = std::lerp(value, 1.0, share.share);
    const double wanted = std::lerp(1.0, share.value, share.share);
    values.push_back(wanted);
    answer.distance = -RefineInksFromAfar(PrintWith(share.ink, *answer.group), lab_, values, wanted);
    SpreadWith(share.ink, *answer.group)(values, device);
    return values;
  }

  // Where the group misses the colour, another ink may reach it: from those values on, its own being the
  // last.
  void HelpWith(int ink, std::vector<double> values, Answer& answer, std::span<double> device) const {
    const double remaining = RefineInksFromAfar(PrintWith(ink, *answer.group), lab_, values);
    if (!(-remaining > answer.distance)) return;
    answer.distance = -remaining;
    SpreadWith(ink, *answer.group)(values, device);
  }

  PrintedLabs PrintWith(int ink, const InkGroup& group) const {
    return [this, spread = SpreadWith(ink, group), count = group.method->GetNrChannels() + 1](
               std::span<const double> values, std::span<double> labs) {
      return Print(spread, count, values, labs);
    };
  }

  // Any number of sets of `count` values each.
  template <class Spread>
  bool Print(const Spread& spread, std::size_t count, std::span<const double> values,
             std::span<double> labs) const {
    const std::size_t channels = process_.GetNrChannels();
    std::vector<double> devices(labs.size() / 3 * channels);
    for (std::size_t i = 0; i < labs.size() / 3; ++i)
      spread(values.subspan(i * count, count), std::span(devices).subspan(i * channels, channels));
    return process_.ToLab(devices, labs);
  }

  const TXYZ2DevMethod& process_;
  TMap options_;
  const ColorIn xyz_;
  std::array<double, 3> lab_;
};

}  // namespace

std::optional<NearestInks> SearchSubMethods(const TXYZ2DevMethod& process, std::span<const InkGroup> groups,
                                            const UngroupedInks* ungrouped, const TMap& options, ColorIn xyz,
                                            std::span<double> device) {
  constexpr double kInside = 0.001, kAnywhere = std::numeric_limits<double>::infinity();
  constexpr double kOfSamples = 1;  // how far the samples may be wrong
  constexpr double kSame = 1e-3;    // an earlier group is preferred
  std::ranges::fill(device, 1.0);
  const Search search(process, options, xyz);
  Answer best, next;
  // Samples tell at once whether the colour is inside, and only then how far it is.
  const bool areSampled = std::ranges::all_of(groups, &InkGroup::samples);
  for (const double limit : {areSampled ? kInside : kAnywhere, kAnywhere})
    for (const InkGroup& group : groups)
      if (group.spare == 0 && best.distance < 0 && search.Ask(group, std::min(limit, -best.distance), next))
        std::swap(best, next);
  if (!best.group) return std::nullopt;
  const InkGroup* const nearest = best.group;
  const bool isInside = best.distance >= 0;
  search.Refine(best);

  // Where groups meet, the samples may have shown the wrong one.
  for (const InkGroup& group : groups) {
    if (-best.distance < kMet || search.KeepsHue()) break;
    if (group.spare > 0 || &group == nearest || !search.Ask(group, kOfSamples - best.distance, next))
      continue;
    search.Refine(next);
    if (next.distance > best.distance + kSame) std::swap(best, next);
  }
  if (best.distance == kNothing) return std::nullopt;
  search.Print(ungrouped, best, device);
  const NearestInks usual{best.distance, isInside && -best.distance < kOfSamples};
  if (usual.isInside || search.KeepsHue()) return usual;

  Answer spare{.distance = best.distance};
  bool isSpareInside = false;
  for (const InkGroup& group : groups) {
    const double limit = -std::max(spare.distance, group.spare * best.distance);
    if (limit < kMet || !search.Ask(group, limit + kOfSamples, next)) continue;
    const bool isNextInside = next.distance >= 0;
    search.Refine(next);
    if (!(next.distance > kSame - limit)) continue;
    std::swap(spare, next);
    isSpareInside = isNextInside;
  }
  if (!spare.group) return usual;
  const auto distance = search.GoOn(best.distance, spare, device);
  if (!distance) spare.group->spread(spare.values, device);
  return NearestInks{distance.value_or(spare.distance),
                     -spare.distance < kMet || (isSpareInside && -spare.distance < kOfSamples)};
}
