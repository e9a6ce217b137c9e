/*
 * Keeps the methods for groups of inks of one press and chooses those that a request may use. The
 * constructor wraps them so that they fill all channels, main groups before extra ones, and notes
 * which channel has which ink. Choose turns the request into a list of excluded channels, tests
 * the groups against it and falls back on the first group where hues would be missing. The
 * pointers that are handed out lead into the stored groups, and the indices from Find are those
 * that Get takes.
 */
#include "separation/measured_groups.h"

#include <algorithm>
#include <ranges>

#include "inkset/inksettable.h"

namespace {

constexpr int kFirstInks = 4;
constexpr int kUnused = TXYZ2DevMcMethod::kUnused, kSolid = TXYZ2DevMcMethod::kSolid;

// Each extra ink stands between two of the first three, opposite the other.
constexpr struct {
  TQor::InkSetInk extra, opposite;
} kOpposites[] = {
    {TQor::InkSetInk::Red, TQor::InkSetInk::Cyan},
    {TQor::InkSetInk::Green, TQor::InkSetInk::Magenta},
    {TQor::InkSetInk::Blue, TQor::InkSetInk::Yellow},
};

}  // namespace

std::vector<bool> FindExcluded(const TXYZ2DevMethod::InkChoice& inks, int channels) {
  // The first four channels are never excluded, whatever the mask says, and neither are channels
  // beyond its end.
  std::vector<bool> excluded(channels);
  for (int i = kFirstInks; i < std::min<int>(channels, std::ssize(inks.mask)); ++i)
    excluded[i] = !inks.mask[i];
  return excluded;
}

std::ptrdiff_t MeasuredGroups::Measured::CountInks() const {
  return std::ssize(channels) - std::ranges::count(channels, kUnused);
}

MeasuredGroups::MeasuredGroups(int channels, std::vector<SubMethod> main, std::vector<SubMethod> extra,
                               TQor::InkSet inkSet)
    : channels_(channels) {
  for (auto* const list : {&main, &extra})
    for (auto& [method, roles] : *list) {
      // Values come only for the free inks, in the order of the channels; a role's own number
      // doesn't matter beyond its sign. Roles of free, unused, solid, free turn the values 0.3 and
      // 0.6 into 0.3, 1, 0, 0.6. The roles are captured as a copy because the function is stored
      // beyond this loop.
      const auto spread = [roles](std::span<const double> values, std::span<double> device) {
        for (std::size_t i = 0, next = 0; i < roles.size(); ++i)
          device[i] = roles[i] >= 0 ? values[next++] : roles[i] == kSolid ? 0.0 : 1.0;
      };
      groups_.push_back({{std::move(method), spread}, roles, list == &extra});
    }
  const auto inks = GetInkSetInksInInkSet(StandardizeInkSetNumber(inkSet));
  for (int i = 0; i < std::min<int>(std::ssize(inks), channels); ++i) inkChannels_[inks[i]] = i;
}

std::vector<const InkGroup*> MeasuredGroups::GetMain() const {
  std::vector<const InkGroup*> main;
  for (const Measured& group : groups_)
    if (!group.isExtra) main.push_back(&group.group);
  return main;
}

const InkGroup* MeasuredGroups::Get(int index) const {
  return index >= 0 && index < std::ssize(groups_) ? &groups_[index].group : nullptr;
}

int MeasuredGroups::GetInkChannel(TQor::InkSetInk ink) const {
  // The keys come from a standardized ink set, so the ink that is asked for has to be standardized
  // as well.
  const auto found = inkChannels_.find(StandardizeInkSetInk(ink));
  return found == inkChannels_.end() ? -1 : found->second;
}

int MeasuredGroups::Find(std::span<const TQor::InkSetInk> inks) const {
  std::vector<bool> wanted(channels_);
  for (const TQor::InkSetInk ink : inks) {
    const int channel = GetInkChannel(ink);
    if (channel < 0) return -1;
    wanted[channel] = true;
  }
  // The match is exact: a group that has one of the wanted inks as a solid, or any further ink, is
  // passed over.
  const auto isOfThese = [&](const Measured& group) {
    return std::ranges::equal(group.channels, wanted,
                              [](int role, bool isWanted) { return isWanted ? role >= 0 : role == kUnused; });
  };
  const auto found = std::ranges::find_if(groups_, isOfThese);
  return found == groups_.end() ? -1 : static_cast<int>(found - groups_.begin());
}

std::vector<const InkGroup*> MeasuredGroups::Choose(const InkChoice& inks) const {
  const auto excluded = FindExcluded(inks, channels_);
  if (groups_.empty()) return {};
  // The first group is the one of the first four inks, if there is one. It prints most colours: the others
  // would never have their turn after it.
  const Measured& first = groups_.front();
  const bool isForFirstInks = std::ranges::count(excluded, true) == channels_ - kFirstInks;
  const bool isFirstAllowed = KeepsChoice(first, excluded);
  if (isForFirstInks && first.CountInks() == kFirstInks && isFirstAllowed) return {&first.group};

  std::vector<const Measured*> wanted;
  for (const Measured& group : groups_ | std::views::drop(1))
    if (IsSubMethodAllowed(group, inks, excluded)) wanted.push_back(&group);
  // The first group goes last here, after the more special ones, and also when it alone is
  // allowed.
  if (isFirstAllowed && (wanted.empty() || MissesHues(wanted, excluded))) wanted.push_back(&first);

  std::vector<const InkGroup*> chosen;
  for (const Measured* group : wanted) chosen.push_back(&group->group);
  return chosen;
}

// Whether the group prints without the inks that are left out.
bool MeasuredGroups::KeepsChoice(const Measured& group, const std::vector<bool>& excluded) const {
  for (int i = 0; i < channels_; ++i)
    if (excluded[i] && group.channels[i] != kUnused) return false;
  return true;
}

// Extra groups without extra inks stand in for those whose inks the request leaves out.
bool MeasuredGroups::IsSubMethodAllowed(const Measured& group, const InkChoice& inks,
                                        const std::vector<bool>& excluded) const {
  if (!KeepsChoice(group, excluded)) return false;
  // With an extended gamut, a main group has to use all channels: of seven, one with four inks is
  // refused.
  if (!group.isExtra) return !inks.extendedGamut || group.CountInks() == channels_;
  if (inkChannels_.empty()) return true;
  // A group has the hues of an extra ink unless the opposite ink varies in it: for green, one in
  // which magenta is unused or solid. Extra channels that aren't in the table pass without a test.
  const auto hasHuesOf = [&](int extraInk) {
    return std::ranges::none_of(kOpposites, [&](const auto& pair) {
      return GetInkChannel(pair.extra) == extraInk && IsFree(group, pair.opposite);
    });
  };
  const auto hasHuesOfAny = [&](bool isExcluded) {
    for (int i = kFirstInks; i < channels_; ++i)
      if (excluded[i] == isExcluded && hasHuesOf(i)) return true;
    return false;
  };
  if (!inks.extendedGamut) return hasHuesOfAny(true);
  const auto firstInks = std::ranges::count_if(group.channels | std::views::take(kFirstInks),
                                               [](int role) { return role >= 0; });
  // Refuses three of the first inks alone where an extra ink that is still in use has their hues.
  // Cyan, yellow and black are refused while green is in use, but stay when green is left out and
  // only red and blue remain.
  return firstInks != 3 || group.CountInks() != 3 || !hasHuesOfAny(false);
}

// Whether an ink is left out and no group has both of those beside it.
bool MeasuredGroups::MissesHues(std::span<const Measured* const> groups,
                                const std::vector<bool>& excluded) const {
  // Without green, some group must let both cyan and yellow vary. An empty list misses the hues of
  // any known ink that is left out.
  return std::ranges::any_of(kOpposites, [&](const auto& missing) {
    const int channel = GetInkChannel(missing.extra);
    return channel >= 0 && excluded[channel] && std::ranges::none_of(groups, [&](const Measured* group) {
             return std::ranges::all_of(kOpposites, [&](const auto& pair) {
               return pair.opposite == missing.opposite || IsFree(*group, pair.opposite);
             });
           });
  });
}

bool MeasuredGroups::IsFree(const Measured& group, TQor::InkSetInk ink) const {
  const int channel = GetInkChannel(ink);
  // A solid doesn't count as free, since its amount can't follow the colour.
  return channel >= 0 && group.channels[channel] >= 0;
}
