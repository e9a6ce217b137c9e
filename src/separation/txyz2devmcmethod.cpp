#include "separation/txyz2devmcmethod.h"

#include <algorithm>
#include <mutex>

#include "separation/far_colours.h"
#include "separation/gamut_map.h"
#include "separation/group_search.h"
#include "separation/ink_combinations.h"
#include "separation/ink_groups.h"
#include "separation/ink_refinement.h"
#include "separation/minimal_black.h"

namespace {

// Black looks grainy in light clean colours, where it takes the place of a third one. Cyan, magenta and
// yellow do that instead, if it is known what they print with the inks that are there.
void PrintLightsWithoutBlack(const TXYZ2DevMethod& process, ColorIn lab, std::span<double> device) {
  using enum TQor::InkSetInk;
  constexpr double kMet = 0.1, kUnseen = 0.002;
  const auto rise = [](double value, double from, double to) {
    const double t = std::clamp((value - from) / (to - from), 0.0, 1.0);
    return t * t * (3 - 2 * t);
  };
  const std::array inks{process.GetInkChannel(Cyan), process.GetInkChannel(Magenta),
                        process.GetInkChannel(Yellow), process.GetInkChannel(Black)};
  if (std::ranges::count(inks, -1) > 0) return;
  const double before = 1 - device[inks[3]],
               less = before * rise(lab[0], 60, 80) * rise(std::hypot(lab[1], lab[2]), 5, 20);
  if (less < kUnseen) return;
  std::vector<int> together(inks.begin(), inks.end());
  for (int ink = 0; ink < std::ssize(device); ++ink)
    if (device[ink] < 1 && std::ranges::count(inks, ink) == 0) together.push_back(ink);
  if (!process.AreKnownTogether(together)) return;

  const auto spread = [&](std::span<const double> amounts, std::span<double> all) {
    for (std::size_t i = 0; i < inks.size(); ++i) all[inks[i]] = 1 - amounts[i];
  };
  const auto print = [&](std::span<const double> amounts, std::span<double> labs) {
    std::vector<double> devices;
    for (std::size_t i = 0; i < labs.size() / 3; ++i) {
      devices.insert(devices.end(), device.begin(), device.end());
      spread(amounts.subspan(i * inks.size(), inks.size()), std::span(devices).last(device.size()));
    }
    return process.ToLab(devices, labs);
  };
  std::array<double, 4> amounts;
  for (std::size_t i = 0; i < inks.size(); ++i) amounts[i] = std::min(1.0, 1 - device[inks[i]] + less);
  amounts[3] = before - less;
  if (RefineInksFromAfar(print, lab, amounts, before - less) < kMet) spread(amounts, device);
}

}  // namespace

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
  if (!FindInksOfAny(options, lab, device, distance, search, map)) return false;
  if (distance == 0 && !options.blackValue && !savesBlack) PrintLightsWithoutBlack(*this, lab, device);
  return true;
}

bool TXYZ2DevMcMethod::IsInGamut(const TMap& options, ColorIn xyz) const {
  return parts_ && std::ranges::any_of(parts_->inks.groups, [&](const InkGroup& group) {
           return group.method->IsInGamut(options, xyz);
         });
}
