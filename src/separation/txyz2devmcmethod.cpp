#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <ranges>

#include "ink/database/inksettable.h"
#include "separation/far_colours.h"
#include "separation/gamut_map.h"
#include "separation/ink_combinations.h"
#include "separation/ink_groups.h"

namespace {

constexpr int kFirstInks = 4;  // of the process. A request chooses among the others.

// Which channels a request leaves out.
std::vector<bool> FindExcluded(const TXYZ2DevMethod::InkChoice& inks, int channels) {
  std::vector<bool> excluded(channels);
  for (int i = kFirstInks; i < channels; ++i)
    excluded[i] = inks.firstFourOnly || (i < std::ssize(inks.mask) && !inks.mask[i]);
  return excluded;
}

// Each extra ink stands between two of the first three, opposite the other.
constexpr struct {
  TQor::InkSetInk extra, opposite;
} kOpposites[] = {
    {TQor::InkSetInk::Red, TQor::InkSetInk::Cyan},
    {TQor::InkSetInk::Green, TQor::InkSetInk::Magenta},
    {TQor::InkSetInk::Blue, TQor::InkSetInk::Yellow},
};

}  // namespace

struct TXYZ2DevMcMethod::Parts {
  const TXYZ2DevMcMethod& process;
  const TLibrary& library;

  // Of measured groups.
  struct Measured {
    InkGroup group;
    std::vector<int> channels;
    bool isExtra;

    std::ptrdiff_t CountInks() const { return std::ssize(channels) - std::ranges::count(channels, kUnused); }
  };
  std::vector<Measured> measured{};
  std::map<TQor::InkSetInk, int> inkChannels{};

  // Of a process that makes its groups itself: those without the excluded inks, made on first use.
  int black = -1, gridLevels = 0;
  std::mutex mutex{};
  std::map<std::vector<bool>, std::vector<InkGroup>> made{};

  std::vector<const InkGroup*> MadeGroups(const InkChoice& inks);
  std::vector<const InkGroup*> MeasuredGroups(const InkChoice& inks) const;
  bool IsWanted(const Measured& group, const InkChoice& inks, const std::vector<bool>& excluded) const;
  bool MissesHues(std::span<const Measured* const> groups, const std::vector<bool>& excluded) const;
  int ChannelOf(TQor::InkSetInk ink) const {
    const auto found = inkChannels.find(ink);
    return found == inkChannels.end() ? -1 : found->second;
  }
  bool IsFree(const Measured& group, TQor::InkSetInk ink) const {
    const int channel = ChannelOf(ink);
    return channel >= 0 && group.channels[channel] >= 0;
  }

  std::vector<const InkGroup*> FindGroups(const InkChoice& inks) {
    return measured.empty() ? MadeGroups(inks) : MeasuredGroups(inks);
  }

  // Made on first use.
  struct GamutMap {
    std::once_flag once{};
    std::unique_ptr<const TGamutMap> map{};
  } toNearest{}, alongHue{};
  const TGamutMap& GetGamutMap(TQor::GamutMapping mapping) {
    auto& [once, map] = mapping == TQor::GamutMapping{1} ? alongHue : toNearest;
    std::call_once(once, [&] { map = TGamutMap::Make(library, process, mapping); });
    return *map;
  }
};

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, int gridLevels)
    : TXYZ2DevMethod(std::move(setup)), parts_(new Parts{*this, library}) {
  if (!IsUsable()) return;
  parts_->black = GetBlackChannel() >= 0 ? GetBlackChannel() : FindBlackInk(*this);
  parts_->gridLevels = gridLevels;
  parts_->MadeGroups({});
}

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, std::vector<SubMethod> main,
                                   std::vector<SubMethod> extra, TQor::InkSet inkSet)
    : TXYZ2DevMethod(std::move(setup)), parts_(new Parts{*this, library}) {
  for (auto* const list : {&main, &extra})
    for (auto& [method, channels] : *list) {
      const auto spread = [channels](std::span<const double> values, std::span<double> device) {
        for (std::size_t i = 0, next = 0; i < channels.size(); ++i)
          device[i] = channels[i] >= 0 ? values[next++] : channels[i] == kSolid ? 0.0 : 1.0;
      };
      parts_->measured.push_back({{std::move(method), spread}, channels, list == &extra});
    }
  const auto inks = GetInkSetInksInInkSet(StandardizeInkSetNumber(inkSet));
  for (std::size_t i = 0; i < inks.size() && i < static_cast<std::size_t>(GetNrChannels()); ++i)
    parts_->inkChannels[inks[i]] = static_cast<int>(i);
}

TXYZ2DevMcMethod::~TXYZ2DevMcMethod() = default;

std::vector<const InkGroup*> TXYZ2DevMcMethod::Parts::MadeGroups(const InkChoice& inks) {
  if (black < 0) return {};
  const auto excluded = FindExcluded(inks, process.GetNrChannels());
  const std::lock_guard lock(mutex);
  auto& groups = made[excluded];
  if (groups.empty()) {
    std::vector<int> colours;
    for (int i = 0; i < process.GetNrChannels(); ++i)
      if (i != black && !excluded[i]) colours.push_back(i);
    groups = MakeInkGroups(process, black, colours, gridLevels);
  }
  std::vector<const InkGroup*> found;
  for (const InkGroup& group : groups) found.push_back(&group);
  return found;
}

std::vector<const InkGroup*> TXYZ2DevMcMethod::Parts::MeasuredGroups(const InkChoice& inks) const {
  const auto excluded = FindExcluded(inks, process.GetNrChannels());
  const auto keepsChoice = [&](const Measured& group) {
    constexpr int kLeastLimit = 300;  // percent; lower ones are not meant for groups
    if (inks.coverageLimit >= kLeastLimit && 100 * group.CountInks() > inks.coverageLimit) return false;
    for (std::size_t i = 0; i < excluded.size(); ++i)
      if (excluded[i] && group.channels[i] != kUnused) return false;
    return true;
  };
  // The first group is the one of the first four inks, if there is one. It prints most colours: the others
  // would never have their turn after it.
  const bool isOfFirstInks = std::ranges::count(excluded, true) == std::ssize(excluded) - kFirstInks;
  if (isOfFirstInks && measured[0].CountInks() == kFirstInks && keepsChoice(measured[0]))
    return {&measured[0].group};

  std::vector<const Measured*> wanted;
  for (const Measured& group : measured | std::views::drop(1))
    if (keepsChoice(group) && IsWanted(group, inks, excluded)) wanted.push_back(&group);
  if ((wanted.empty() || MissesHues(wanted, excluded)) && keepsChoice(measured[0]))
    wanted.push_back(measured.data());

  std::vector<const InkGroup*> found;
  for (const Measured* group : wanted) found.push_back(&group->group);
  return found;
}

// Whether a group has its turn in a request. The extra ones without extra inks stand in for those whose inks
// the request leaves out.
bool TXYZ2DevMcMethod::Parts::IsWanted(const Measured& group, const InkChoice& inks,
                                       const std::vector<bool>& excluded) const {
  if (!group.isExtra) return !inks.extendedGamut || group.CountInks() == std::ssize(excluded);
  if (inkChannels.empty()) return true;
  // An extra ink lies between the two of the first inks that are not its opposite.
  const auto hasHuesOfInk = [&](bool isExcluded) {
    for (int i = kFirstInks; i < std::ssize(excluded); ++i)
      if (excluded[i] == isExcluded && std::ranges::none_of(kOpposites, [&](const auto& inks) {
            return ChannelOf(inks.extra) == i && IsFree(group, inks.opposite);
          }))
        return true;
    return false;
  };
  if (!inks.extendedGamut) return hasHuesOfInk(true);
  const bool isOfFirstInks = std::ranges::count_if(group.channels | std::views::take(kFirstInks),
                                                   [](int rank) { return rank >= 0; }) == group.CountInks();
  return group.CountInks() != 3 || !isOfFirstInks || !hasHuesOfInk(false);
}

// Whether an ink is left out and no group has both of those beside it.
bool TXYZ2DevMcMethod::Parts::MissesHues(std::span<const Measured* const> groups,
                                         const std::vector<bool>& excluded) const {
  return std::ranges::any_of(kOpposites, [&](const auto& missing) {
    const int channel = ChannelOf(missing.extra);
    return channel >= 0 && excluded[channel] && std::ranges::none_of(groups, [&](const Measured* group) {
             return std::ranges::all_of(kOpposites, [&](const auto& inks) {
               return inks.opposite == missing.opposite || IsFree(*group, inks.opposite);
             });
           });
  });
}

bool TXYZ2DevMcMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
                               const InkChoice& inks) const {
  constexpr double kReached = -0.1;
  std::ranges::fill(device, 1.0);
  distance = 0;
  if (IsWhite(xyz)) return true;
  const auto groups = parts_->FindGroups(inks);
  const auto search = [&](const TMap& asked, std::span<double> found, double& remaining) {
    if (!FindInksInGroups(*this, groups, asked, xyz, found, remaining)) return false;
    if (remaining >= kReached) remaining = 0;
    return true;
  };
  const auto map = [&](const TMap& asked, std::span<double> found, double& remaining) {
    return parts_->GetGamutMap(asked.gamutMapping).MapColour(asked, xyz, found, remaining, inks);
  };
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  return FindInksOfAny(options, lab, device, distance, search, map);
}

bool TXYZ2DevMcMethod::IsInGamut(const TMap& options, ColorIn xyz) const {
  return std::ranges::any_of(parts_->FindGroups({}),
                             [&](const InkGroup* group) { return group->method->IsInGamut(options, xyz); });
}

int TXYZ2DevMcMethod::GetInkChannel(TQor::InkSetInk ink) const {
  return parts_->ChannelOf(StandardizeInkSetInk(ink));
}

int TXYZ2DevMcMethod::FindSubMethod(std::span<const TQor::InkSetInk> inks) const {
  std::vector<bool> wanted(GetNrChannels());
  for (const TQor::InkSetInk ink : inks) {
    const int channel = GetInkChannel(ink);
    if (channel < 0) return -1;
    wanted[channel] = true;
  }
  const auto isOfThese = [&](const Parts::Measured& group) {
    return std::ranges::equal(group.channels, wanted,
                              [](int rank, bool isWanted) { return isWanted ? rank >= 0 : rank == kUnused; });
  };
  const auto found = std::ranges::find_if(parts_->measured, isOfThese);
  return found == parts_->measured.end() ? -1 : static_cast<int>(found - parts_->measured.begin());
}

bool TXYZ2DevMcMethod::ConvertWithSubMethod(int index, const TMap& options, ColorIn xyz,
                                            std::span<double> device, double& distance) const {
  TMap nearest = options;
  nearest.backProjection = 1;
  std::ranges::fill(device, 1.0);
  if (index < 0 || index >= std::ssize(parts_->measured)) return false;
  return FindInksInGroups(*this, std::array{&parts_->measured[index].group}, nearest, xyz, device, distance);
}
