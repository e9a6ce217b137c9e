#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <mutex>

#include "separation/far_colours.h"
#include "separation/gamut_map.h"
#include "separation/group_search.h"
#include "separation/ink_combinations.h"
#include "separation/ink_groups.h"
#include "separation/minimal_black.h"

struct TXYZ2DevMcMethod::Parts {
  const TXYZ2DevMcMethod& process;
  const TLibrary& library;
  InkGroups inks;
  // Where the library is set to print with little black.
  std::unique_ptr<const MinimalBlackSeparation> minimalBlack;

  // Made on first use.
  struct Mapping {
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
    : TXYZ2DevMethod(std::move(setup)) {
  if (!IsUsable()) return;
  int black = GetBlackChannel();
  if (const int darkest = FindBlackInk(*this); black < 0 && IsBlack(*this, darkest)) black = darkest;
  parts_.reset(new Parts{*this, library, BuildSubMethods(*this, black, gridLevels),
                         MinimalBlackSeparation::Make(library, *this)});
}

TXYZ2DevMcMethod::~TXYZ2DevMcMethod() = default;

bool TXYZ2DevMcMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                               double& distance) const {
  constexpr double kReached = -0.1;
  std::ranges::fill(device, 1.0);
  distance = 0;
  if (!parts_) return false;
  if (IsWhite(xyz)) return true;
  const auto searchGroups = [&](const TMap& asked, ColorIn colour, std::span<double> found,
                                double& remaining) {
    const auto nearest =
        SearchSubMethods(*this, parts_->inks.groups, &parts_->inks.ungrouped, asked, colour, found);
    if (nearest) remaining = nearest->isInside ? 0 : nearest->distance;
    return nearest.has_value();
  };
  const bool savesBlack = parts_->minimalBlack && options.multichannel;
  const auto search = [&](const TMap& asked, std::span<double> found, double& remaining) {
    const bool keepsHue = asked.backProjection == 0;
    if (!(savesBlack && !keepsHue ? parts_->minimalBlack->Convert(asked, xyz, found, remaining, searchGroups)
                                  : searchGroups(asked, xyz, found, remaining)))
      return false;
    if (remaining >= kReached) remaining = 0;
    return true;
  };
  const auto map = [&](const TMap& asked, std::span<double> found, double& remaining) {
    return parts_->GetGamutMap(asked.gamutMapping).MapColour(asked, xyz, found, remaining);
  };
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  return FindInksOfAny(options, lab, device, distance, search, map);
}

bool TXYZ2DevMcMethod::IsInGamut(const TMap& options, ColorIn xyz) const {
  return parts_ && std::ranges::any_of(parts_->inks.groups, [&](const InkGroup& group) {
           return group.method->IsInGamut(options, xyz);
         });
}
