/*
 * Lets a host fill a TCleanColorsSettings with single inks and pairs of inks and read them back by
 * index. Both kinds are kept in a std::set, so an index follows the sorted order and not the order
 * of adding, and adding an entry can shift the indexes of others. A host should therefore finish
 * adding, then ask for the counts, then read.
 */
#include "tqor/clean_colors.h"

#include "api/exported.h"
#include "devicelink/limits/clean_colors_settings.h"

namespace {

// The entry of that index, or the first one below 0; nothing beyond the last.
template <class Entry>
const Entry* Find(const std::set<Entry>& entries, int index) {
  // The size is cast to int because an unsigned comparison would turn -1 into a huge index. With
  // three entries, -1 gives the first, 2 the last and 3 nothing. The separate empty test catches a
  // negative index into an empty set.
  if (index >= static_cast<int>(entries.size()) || entries.empty()) return nullptr;
  return &*std::next(entries.begin(), std::max(index, 0));
}

}  // namespace

std::shared_ptr<TCleanColorsSettings> TQor_CleanColorsSettingsNew() {
  return Guarded(std::shared_ptr<TCleanColorsSettings>(),
                 [] { return std::make_shared<TCleanColorsSettings>(); });
}

void TQor_CleanColorsSettingsAddPrimary(std::shared_ptr<TCleanColorsSettings> settings, int ink) {
  Do(settings, [=](TCleanColorsSettings& clean) { clean.AddPrimary(ink); });
}

void TQor_CleanColorsSettingsAddSecondary(std::shared_ptr<TCleanColorsSettings> settings, int first,
                                          int second) {
  Do(settings, [=](TCleanColorsSettings& clean) { clean.AddSecondary(first, second); });
}

int TQor_CleanColorsGetNrPrimaries(std::shared_ptr<const TCleanColorsSettings> settings) {
  return settings ? static_cast<int>(settings->GetPrimaries().size()) : 0;
}

int TQor_CleanColorsGetNrSecondaries(std::shared_ptr<const TCleanColorsSettings> settings) {
  return settings ? static_cast<int>(settings->GetSecondaries().size()) : 0;
}

void TQor_CleanColorsGetPrimary(std::shared_ptr<const TCleanColorsSettings> settings, int index, int* ink) {
  const int* const found = settings ? Find(settings->GetPrimaries(), index) : nullptr;
  // Writes 0 when there is no entry, so the host should compare the index with the count first.
  Write(ink, found ? *found : 0);
}

void TQor_CleanColorsGetSecondary(std::shared_ptr<const TCleanColorsSettings> settings, int index, int* first,
                                  int* second) {
  const auto* const found = settings ? Find(settings->GetSecondaries(), index) : nullptr;
  Write(first, found ? found->first : 0);
  Write(second, found ? found->second : 0);
}
