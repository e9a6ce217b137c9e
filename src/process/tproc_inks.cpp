#include <algorithm>
#include <numeric>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tproc.h"

bool InkMaskSelectsFirstFourOnly(int inks, const std::vector<bool>& inkMask) {
  const int known = std::min(inks, static_cast<int>(inkMask.size()));
  return known > 4 && std::none_of(inkMask.begin() + 4, inkMask.begin() + known, std::identity());
}

bool InkMaskIsCMY(int inks, const std::vector<bool>& inkMask) {
  if (inks < 4 || inkMask.size() < 4) return false;
  if (!inkMask[0] || !inkMask[1] || !inkMask[2] || inkMask[3]) return false;
  return inkMask.size() == 4 || InkMaskSelectsFirstFourOnly(inks, inkMask);
}

bool TProc::IsCMYMask(const std::vector<bool>& inkMask) const { return InkMaskIsCMY(GetNrInks(), inkMask); }

TMap TProc::MakeConversionMap(TQor::RenderingIntent intent, TQor::GamutMapping gamutMapping,
                              const std::vector<bool>& inkMask, TQor::BlackGeneration blackGeneration) {
  TMap map;
  if (GetNrInks() >= 4) {
    map.kInk = GetKInk() >= 0 && GetKInk() < 4 ? GetKInk() : 3;
    map.separationMode = 1;
  }
  map.blackFloor = IsCMYMask(inkMask) ? 1 : 0;
  map.inkCount = GetNrInks();
  map.intent = intent;
  map.gamutMapping =
      gamutMapping == TQor::GamutMapping::OfProcess ? GetGamutMappingTechnique() : gamutMapping;
  map.multichannel = IsMCProc() && blackGeneration != TQor::BlackGeneration::None &&
                     blackGeneration != TQor::BlackGeneration::Maximum;
  return map;
}

std::vector<int> TProc::MapInksTo(const TProc& other, const std::vector<bool>& skip,
                                  SkippedInks skipped) const {
  const auto own = GetInkInfo(), others = other.GetInkInfo();
  std::vector<int> places(own.size(), -1);
  const auto place = [&](const std::vector<bool>& left) {
    for (std::size_t j = 0; j < others.size(); ++j) {
      if (others[j].IsEmpty() || (j < left.size() && left[j])) continue;
      for (std::size_t i = 0; i < own.size(); ++i) {
        if (places[i] >= 0 || own[i] != others[j]) continue;
        places[i] = static_cast<int>(j);
        break;
      }
    }
  };
  place(skip);
  if (!skip.empty() && skipped == SkippedInks::placedLast) place({});
  return places;
}

std::vector<int> TProc::GetInksByLightness() {
  {
    const std::scoped_lock lock(cacheMutex_);
    if (!inksByLightness_.empty()) return inksByLightness_;
  }
  std::vector<int> order(GetNrInks());
  std::iota(order.begin(), order.end(), 0);
  // Without its database, after the library was unloaded, nothing is known of the inks.
  if (const auto database = GetLibrary()->GetInkDatabase())
    order = database->SortInksByLHC(GetInkInfo()).order;
  const std::scoped_lock lock(cacheMutex_);
  return inksByLightness_ = std::move(order);
}

std::vector<std::vector<int>> TProc::GetInkOrder() {
  std::vector<int> order(GetNrInks());
  std::iota(order.begin(), order.end(), 1);
  if (!order.empty()) order.back() = 0;
  return {order};
}
