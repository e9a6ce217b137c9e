#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "separation/far_colours.h"
#include "separation/gamut_map.h"
#include "separation/group_search.h"
#include "separation/ink_combinations.h"
#include "separation/ink_groups.h"
#include "separation/measured_groups.h"
#include "separation/minimal_black.h"

struct TXYZ2DevMcMethod::Parts {
  const TXYZ2DevMcMethod& process;
  const TLibrary& library;
  std::unique_ptr<const MeasuredGroups> measured{};
  // Where the library is set to print with little black.
  std::unique_ptr<const MinimalBlackSeparation> minimalBlack{};

  // What is searched for a request.
  struct Choice {
    std::vector<const InkGroup*> groups;
    const UngroupedInks* ungrouped = nullptr;
  };

  // Of a process that makes its groups itself: those without the inks that a request leaves out.
  int black = -1, gridLevels = 0;
  Choice allInks{};
  std::mutex mutex{};
  std::map<std::vector<bool>, InkGroups> made{};

  // Made on first use.
  struct Mapping {
    std::once_flag once{};
    std::unique_ptr<const TGamutMap> map{};
  } toNearest{}, alongHue{};

  Choice MakeGroups(const InkChoice& inks) {
    const auto excluded = FindExcluded(inks, process.GetNrChannels());
    const std::lock_guard lock(mutex);
    auto found = made.find(excluded);
    if (found == made.end()) {
      std::vector<int> colours;
      for (int i = 0; i < process.GetNrChannels(); ++i)
        if (i != black && !excluded[i]) colours.push_back(i);
      found = made.emplace(excluded, BuildSubMethods(process, black, colours, gridLevels)).first;
    }
    const auto& [groups, ungrouped] = found->second;
    Choice choice{{}, &ungrouped};
    for (const InkGroup& group : groups) choice.groups.push_back(&group);
    return choice;
  }

  Choice Choose(const InkChoice& inks) {
    if (measured) return {measured->Choose(inks)};
    return inks.mask.empty() ? allInks : MakeGroups(inks);
  }

  bool SavesBlack(const TMap& options, const InkChoice& inks) const {
    if (!minimalBlack || !options.multichannel) return false;
    return std::ranges::count(FindExcluded(inks, process.GetNrChannels()), false) > 4;
  }

  const TGamutMap& GetGamutMap(TQor::GamutMapping mapping) {
    auto& [once, map] = mapping == TQor::GamutMapping{1} ? alongHue : toNearest;
    std::call_once(once, [&] { map = TGamutMap::Make(library, process, mapping); });
    return *map;
  }
};

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, int gridLevels)
    : TXYZ2DevMethod(std::move(setup)), parts_(new Parts{*this, library}) {
  if (!IsUsable()) return;
  parts_->black = GetBlackChannel();
  if (const int darkest = FindBlackInk(*this); parts_->black < 0 && IsBlack(*this, darkest))
    parts_->black = darkest;
  parts_->gridLevels = gridLevels;
  // What nearly every request needs. Made later, inside a parallel loop, it would keep all threads waiting.
  parts_->allInks = parts_->MakeGroups({});
  parts_->minimalBlack = MinimalBlackSeparation::Make(library, *this);
}

TXYZ2DevMcMethod::TXYZ2DevMcMethod(const TLibrary& library, TXYZ2DevSetup setup, std::vector<SubMethod> main,
                                   std::vector<SubMethod> extra, TQor::InkSet inkSet)
    : TXYZ2DevMethod(std::move(setup)), parts_(new Parts{*this, library}) {
  parts_->measured =
      std::make_unique<MeasuredGroups>(GetNrChannels(), std::move(main), std::move(extra), inkSet);
  parts_->minimalBlack = MinimalBlackSeparation::Make(library, *this);
}

TXYZ2DevMcMethod::~TXYZ2DevMcMethod() = default;

bool TXYZ2DevMcMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
                               const InkChoice& inks) const {
  constexpr double kReached = -0.1;
  std::ranges::fill(device, 1.0);
  distance = 0;
  if (IsWhite(xyz)) return true;
  const auto [groups, ungrouped] = parts_->Choose(inks);
  const auto searchGroups = [&](const TMap& asked, ColorIn colour, std::span<double> found,
                                double& remaining) {
    const auto nearest = SearchSubMethods(*this, groups, ungrouped, asked, colour, found);
    if (nearest) remaining = nearest->isInside ? 0 : nearest->distance;
    return nearest.has_value();
  };
  const bool savesBlack = parts_->SavesBlack(options, inks);
  const auto saveBlack = [&](const TMap& asked, std::span<double> found, double& remaining) {
    return parts_->minimalBlack->Convert(asked, xyz, found, remaining, inks, searchGroups);
  };
  const auto search = [&](const TMap& asked, std::span<double> found, double& remaining) {
    const bool keepsHue = asked.backProjection == 0;
    if (!(savesBlack && !keepsHue ? saveBlack(asked, found, remaining)
                                  : searchGroups(asked, xyz, found, remaining)))
      return false;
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
  return std::ranges::any_of(parts_->measured ? parts_->measured->GetMain() : parts_->allInks.groups,
                             [&](const InkGroup* group) { return group->method->IsInGamut(options, xyz); });
}

int TXYZ2DevMcMethod::GetChannelOfSet(TQor::InkSetInk ink) const {
  return parts_->measured ? parts_->measured->GetInkChannel(ink) : -1;
}

int TXYZ2DevMcMethod::FindSubMethod(std::span<const TQor::InkSetInk> inks) const {
  return parts_->measured ? parts_->measured->Find(inks) : -1;
}

bool TXYZ2DevMcMethod::ConvertWithSubMethod(int index, const TMap& options, ColorIn xyz,
                                            std::span<double> device, double& distance) const {
  constexpr int kToNearest = 1;
  std::ranges::fill(device, 1.0);
  const InkGroup* const group = parts_->measured ? parts_->measured->Get(index) : nullptr;
  TMap asked = options;
  asked.backProjection = kToNearest;
  if (!group) return false;
  const auto nearest = SearchSubMethods(*this, std::array{group}, nullptr, asked, xyz, device);
  if (nearest) distance = nearest->distance;
  return nearest.has_value();
}
