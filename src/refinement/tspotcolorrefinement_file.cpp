/*
 * Stores a refinement as text and builds it again: a topic "General" holds the settings, counters
 * and pauses, and the pairs follow through WritePairs. Reading has a fixed order, because
 * ReadPairs needs the number of inks and the rules, which exist only after InitForProfile has
 * found the press. The pairs are then rearranged from the ink order of the file to that of the
 * press. A failure at any step gives a status other than 0, and ReadFromFile drops the partly
 * filled object.
 */
#include <algorithm>

#include "inkset/ink_matching.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/numbers.h"
#include "platform/text/topic_text.h"
#include "refinement/pair_text.h"
#include "refinement/tspotcolorrefinement.h"

namespace {

constexpr int kDamaged = -1, kTooNew = -2;
// The higher version is written only when HasHeldColours() is true; a file without pauses or held
// colours keeps the lower one.
constexpr int kPlainVersion = 1, kPausesVersion = 2;

std::string ItemOfPause(std::size_t number) { return "PausedIndex_" + std::to_string(number); }

// What is missing stays as it is. False for what is no number.
template <class Value>
bool Read(const RdbTopic& topic, std::string_view item, Value& value) {
  // The default is whatever the caller put into value, and text that is no number leaves it in
  // place too.
  const std::string* const stored = topic.Find(item);
  if (!stored) return true;
  std::string_view text = *stored;
  const auto number = ScanNumber<Value>(text);
  value = number.value_or(value);
  return number.has_value();
}

}  // namespace

int TSpotColorRefinement::WriteToFile(const fs::path& path) const {
  TopicText file;
  RdbTopic& general = file.Add("General");
  const auto setNumber = [&](std::string_view item, auto value) {
    // Enumerations are stored as their numbers, so renumbering their values would change what
    // existing files mean.
    general.Set(item, std::to_string(static_cast<int>(value)));
  };
  std::string inks;
  // One sign per ink in the order of inks_: the first and third of three give "+-+". An empty mask
  // gives an empty text, which is read back as empty and so still means all inks.
  for (const bool isUsed : settings_.inksMC) inks += isUsed ? '+' : '-';
  setNumber("Version", HasHeldColours() ? kPausesVersion : kPlainVersion);
  general.Set("ProfileName", settings_.profile);
  general.Set("InksMC", inks);
  if (const std::string names = FormatInks(inks_); !names.empty()) general.Set("Inks", names);
  setNumber("DifferenceFunctionForGrids", settings_.difference);
  // Three decimals are kept, so 2.34567 comes back as 2.346.
  general.Set("OnTargetDeltaE", FormatFixed(settings_.onTargetDeltaE, 3));
  setNumber("MaxNrPatches", settings_.maxNrPatches);
  setNumber("MaxNrPatchesPerSpotColor", settings_.maxNrPatchesPerSpotColor);
  setNumber("CmykPolicy", settings_.cmykPolicy);
  general.Set("CmykTolerance", FormatFixed(settings_.cmykTolerance, 3));
  setNumber("Iteration", iteration_);
  setNumber("FirstIteration", isFirstIteration_);
  setNumber("NrPairs", pairs_.size());
  if (HasHeldColours()) {
    setNumber("NrPausedIndexes", paused_.size());
    // The items are numbered from 0 without gaps, as ReadFromText counts through them in the same
    // way.
    for (std::size_t number = 0; const int index : paused_) setNumber(ItemOfPause(number++), index);
  }
  WritePairs(pairs_, file);
  return SaveFile(path, file.Format("=\t")) ? 0 : -1;
}

std::shared_ptr<TSpotColorRefinement> TSpotColorRefinement::ReadFromFile(std::shared_ptr<TLibrary> library,
                                                                         const fs::path& path, int& status) {
  const std::shared_ptr<TSpotColorRefinement> refinement(new TSpotColorRefinement(std::move(library)));
  const auto text = ::ReadFile(path);
  // A file that can't be opened has the same status as one with damaged contents.
  status = text ? refinement->ReadFromText(TopicText::Parse(*text)) : kDamaged;
  return status == 0 ? refinement : nullptr;
}

int TSpotColorRefinement::ReadFromText(const TopicText& file) {
  const RdbTopic* const general = file.Find("General");
  // These are the values for missing items. The -1 for pairs makes a file without NrPairs damaged,
  // while one without a version passes as 0.
  int version = 0, difference = 0, isFirst = 0, pairs = -1, pauses = 0;
  if (!general || !Read(*general, "Version", version)) return kDamaged;
  // Tested before the other items, so a file of a later version is reported as such and not as
  // damaged.
  if (version > kPausesVersion) return kTooNew;
  Settings settings;
  // Starts from the default of Settings, so a file without the item keeps that policy.
  int policy = static_cast<int>(settings.cmykPolicy);
  if (const std::string* const profile = general->Find("ProfileName")) settings.profile = *profile;
  if (const std::string* const inks = general->Find("InksMC"))
    for (const char ink : *inks) settings.inksMC.push_back(ink == '+');
  // Stops at the first item that is no number. The counters are read straight into the members,
  // which does no harm, as the object is dropped on failure.
  const bool areNumbers =
      Read(*general, "DifferenceFunctionForGrids", difference) &&
      Read(*general, "OnTargetDeltaE", settings.onTargetDeltaE) &&
      Read(*general, "MaxNrPatches", settings.maxNrPatches) &&
      Read(*general, "MaxNrPatchesPerSpotColor", settings.maxNrPatchesPerSpotColor) &&
      Read(*general, "CmykPolicy", policy) && Read(*general, "CmykTolerance", settings.cmykTolerance) &&
      Read(*general, "Iteration", iteration_) && Read(*general, "FirstIteration", isFirst) &&
      Read(*general, "NrPairs", pairs) && Read(*general, "NrPausedIndexes", pauses);
  settings.difference = TQor::DifferenceFunction{difference};
  settings.cmykPolicy = TQor::CmykPolicy{policy};
  const std::string* const inks = general->Find("Inks");
  // The order leads from the inks named in the file to those the press has now. A negative number
  // of pairs is refused before it gets to ReadPairs.
  const auto order = areNumbers && pairs >= 0
                         ? InitForProfile(std::move(settings), ParseInks(inks ? *inks : std::string()))
                         : std::nullopt;
  if (!order) return kDamaged;

  auto stored = ReadPairs(file, pairs, GetNrInks(), corrector_->GetSettings().rules);
  if (!stored) return kDamaged;
  pairs_ = std::move(*stored);
  for (TRefinementPair& pair : pairs_) pair.OrderInks(*order);
  isFirstIteration_ = isFirst != 0;
  // The counter must not lag behind the rounds the pairs have: with 3 in the file and a pair of 5
  // rounds it becomes 5.
  for (const TRefinementPair& pair : pairs_) iteration_ = std::max(iteration_, pair.CountRounds());
  // There can't be more pauses than colours, so a huge number in the file doesn't make a long
  // loop. A missing item leaves -1 and is skipped, an index past the pairs makes the file damaged,
  // and a repeated one falls together in the set.
  for (int number = 0; number < std::min(pauses, pairs); ++number) {
    int index = -1;
    if (!Read(*general, ItemOfPause(number), index) || index >= pairs) return kDamaged;
    if (index >= 0) paused_.insert(index);
  }
  return 0;
}
