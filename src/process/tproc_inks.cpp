/*
 * Answers what a process needs to know of its inks: which four are cyan, magenta, yellow and
 * black, whether a mask keeps to them, how light the inks are and where they stand in another
 * process. The CMYK places and the order by lightness are cached together with the library's
 * change number, and are worked out again once that number differs. The mutex guards the cached
 * values, not the work of finding them. Conversion settings that depend on the number of inks are
 * chosen here too.
 */
#include <algorithm>
#include <numeric>

#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tproc.h"

namespace {

constexpr TProc::CmykInks kFirstFour{0, 1, 2, 3};

// Of five inks or more.
bool SelectsCmykOnly(int inks, const std::vector<bool>& inkMask, const TProc::CmykInks& cmyk) {
  // Inks beyond the end of the mask are not judged.
  const int known = std::min(inks, static_cast<int>(inkMask.size()));
  for (int ink = 0; ink < known; ++ink)
    if (inkMask[ink] && std::ranges::count(cmyk, ink) == 0) return false;
  // Says only that no ink outside the four is selected, not that all four are. Six inks with the
  // mask 1,1,1,1,0,0 pass when the four come first; a mask of four entries doesn't.
  return known > 4;
}

bool SelectsCmyOnly(int inks, const std::vector<bool>& inkMask, const TProc::CmykInks& cmyk) {
  const auto [cyan, magenta, yellow, black] = cmyk;
  // The mask must reach the highest of the four places before it is indexed below.
  if (inks < 4 || std::ranges::max(cmyk) >= std::ssize(inkMask)) return false;
  if (!inkMask[cyan] || !inkMask[magenta] || !inkMask[yellow] || inkMask[black]) return false;
  // With four entries the line above has settled it; a longer mask must also leave out the other
  // inks.
  return inkMask.size() == 4 || SelectsCmykOnly(inks, inkMask, cmyk);
}

}  // namespace

bool InkMaskIsCMY(int inks, const std::vector<bool>& inkMask) {
  return SelectsCmyOnly(inks, inkMask, kFirstFour);
}

// ---- cyan, magenta, yellow and black ----

TProc::CmykInks TProc::GetCmykInks() const {
  // Read before the search. If the library changes meanwhile, the answer is stored under the old
  // number and the next call searches again.
  const int changeNumber = GetLibrary()->GetChangeNumber();
  {
    const std::scoped_lock lock(cacheMutex_);
    if (cmykInks_ && cmykInks_->changeNumber == changeNumber) return cmykInks_->answer;
  }
  // Runs without the lock, so two threads may both search; the later one overwrites the stored
  // answer.
  const CmykInks places = FindCmykInks(*GetLibrary(), GetInkInfo());
  const std::scoped_lock lock(cacheMutex_);
  cmykInks_ = {changeNumber, places};
  return places;
}

bool TProc::IsCmykInk(int ink) const { return std::ranges::count(GetCmykInks(), ink) > 0; }

bool TProc::HasCmykBlack() const { return GetNrInks() >= 4 && IsCmykInk(GetKInk()); }

InkLimits TProc::KeepToCmyk(InkLimits limits) const {
  const CmykInks cmyk = GetCmykInks();
  // Inks that the given mask doesn't reach count as allowed. With six inks and the CMYK inks
  // first, a mask of a single false becomes 0,1,1,1,0,0: the loop only takes inks away.
  limits.mask.resize(GetNrInks(), true);
  for (int ink = 0; ink < GetNrInks(); ++ink)
    if (std::ranges::count(cmyk, ink) == 0) limits.mask[ink] = false;
  return limits;
}

InkLimits TProc::KeepToPolicy(TQor::CmykPolicy policy, const InkLimits& limits) {
  if (policy == TQor::CmykPolicy::Off || !KnowsCmykAlone()) return limits;
  InkLimits kept = KeepToCmyk(limits);
  // When the restriction would leave no ink at all, WithinTolerance goes back to the limits as
  // given, while the other policies keep the empty selection.
  const bool leavesNone = std::ranges::count(kept.mask, true) == 0;
  return leavesNone && policy == TQor::CmykPolicy::WithinTolerance ? limits : kept;
}

bool TProc::IsCMYMask(const std::vector<bool>& inkMask) const {
  return SelectsCmyOnly(GetNrInks(), inkMask, GetCmykInks());
}

bool TProc::InkMaskSelectsFirstFourOnly(const std::vector<bool>& inkMask) const {
  return SelectsCmykOnly(GetNrInks(), inkMask, GetCmykInks());
}

// ---- conversions ----

TMap TProc::MakeConversionMap(TQor::RenderingIntent intent, TQor::GamutMapping gamutMapping,
                              TQor::BlackGeneration blackGeneration) {
  TMap map;
  map.separationMode = GetNrInks() >= 4 ? 1 : 0;
  map.intent = intent;
  map.gamutMapping =
      gamutMapping == TQor::GamutMapping::OfProcess ? GetGamutMappingTechnique() : gamutMapping;
  map.multichannel = IsMCProc() && blackGeneration != TQor::BlackGeneration::None &&
                     blackGeneration != TQor::BlackGeneration::Maximum;
  return map;
}

std::optional<double> TProc::GetBlackValue(TQor::BlackGeneration blackGeneration) const {
  constexpr int kFewInks = 4;
  // A device value of 0 is full ink and 1 is none. Nothing as the answer leaves the amount of
  // black open.
  if (blackGeneration == TQor::BlackGeneration::Maximum) return 0;
  // Among many inks the separation knows better where black is good.
  const bool isFree = blackGeneration == TQor::BlackGeneration::OfProcess || GetNrInks() > kFewInks;
  return isFree ? std::nullopt : std::optional(1.0);
}

int TProc::GetGridSizeForResolution(TQor::Resolution resolution) {
  constexpr std::array kLevels{4, 16, 16, 8, 16, 16};
  const auto number = static_cast<std::size_t>(resolution);
  // A number outside the table gets the first level, 4.
  return number < kLevels.size() ? kLevels[number] : kLevels[0];
}

// ---- inks as objects ----

std::vector<InkHandle> TProc::GetInks() {
  const auto database = GetLibrary()->GetInkDatabase();
  std::vector<InkHandle> inks;
  // An ink that can't be made still gets a null entry, so that indices agree with those of the
  // process.
  for (const TQor::InkInfo& ink : GetInkInfo())
    inks.push_back(database && !ink.IsEmpty() ? database->NewInkByInfo(ink) : nullptr);
  return inks;
}

bool TProc::IsSameProcess(TProc& other) {
  // A different background settles it, even when the names agree.
  if (!IsOnBackground(other.GetWFC().get())) return false;
  if (EqualsCi(GetName(), other.GetName())) return true;
  // Two database processes are told apart by name alone. For the others the inks decide, one by
  // one in order, and a null ink equals nothing.
  if ((IsDatabaseProc() && other.IsDatabaseProc()) || !IsInkDefined() || !other.IsInkDefined()) return false;
  const auto isSame = [](const InkHandle& a, const InkHandle& b) { return a && b && a->IsSameInk(*b); };
  const auto inks = GetInks();
  return !inks.empty() && std::ranges::equal(inks, other.GetInks(), isSame);
}

// ---- the same inks elsewhere, and their order ----

std::vector<int> TProc::MapInksTo(const TProc& other, const std::vector<bool>& skip,
                                  SkippedInks skipped) const {
  const auto own = GetInkInfo(), others = other.GetInkInfo();
  // Indexed by own ink, with the place in the other process as value and -1 for none. Own inks A,
  // B, C against B, A give 1, 0, -1.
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
  // The second pass skips nothing but fills only places still free, so an ink marked to be skipped
  // never displaces an equal one that isn't.
  if (!skip.empty() && skipped == SkippedInks::placedLast) place({});
  return places;
}

std::vector<int> TProc::GetInksByLightness() {
  const int changeNumber = GetLibrary()->GetChangeNumber();
  {
    const std::scoped_lock lock(cacheMutex_);
    if (inksByLightness_ && inksByLightness_->changeNumber == changeNumber) return inksByLightness_->answer;
  }
  std::vector<int> order(GetNrInks());
  // The plain order 0, 1, 2 and so on is the answer when there is no database to sort by.
  std::iota(order.begin(), order.end(), 0);
  // Without its database, after the library was unloaded, nothing is known of the inks.
  if (const auto database = GetLibrary()->GetInkDatabase())
    order = database->SortInksByLHC(GetInkInfo()).order;
  const std::scoped_lock lock(cacheMutex_);
  inksByLightness_ = {changeNumber, order};
  return order;
}

std::vector<std::vector<int>> TProc::GetInkOrder() {
  std::vector<int> order(GetNrInks());
  // Positive numbers rank the inks and 0 marks the one used in addition: four inks give 1, 2, 3,
  // 0.
  std::iota(order.begin(), order.end(), 1);
  if (!order.empty()) order.back() = 0;
  return {order};
}
