/*
 * Works out the output channels of a strategy and which of them a job prints. GetNamesOfOutputInks
 * starts from the destination, lets FindUsedInks drop the inks that no input needs, and appends
 * extra inks and double strikes; without an output space the settings alone count. An extra ink
 * can also take part in the custom values of items, and its customValue, the values of the items
 * and the places of the other extras then have to change together. SetInksForMC compares the free
 * inks before and after a change and passes the difference to the items and the blacks.
 */
#include <algorithm>
#include <iterator>
#include <utility>

#include "inkset/ink_matching.h"
#include "platform/text/fold.h"
#include "platform/text/has_index.h"
#include "strategy/tcoltransf.h"

// Which channels a strategy prints, and which inks of the destination converted colours may use.

namespace {

bool Contains(const std::vector<TQor::InkInfo>& inks, const TQor::InkInfo& ink) {
  return std::ranges::find(inks, ink) != inks.end();
}

// Whether the settings tell how an ink of a job is printed, or what is changed of it.
bool TellOf(const StrategySettings& settings, const TQor::InkInfo& ink) {
  // Compares the ink with the member that name points to, so one search serves lists of different
  // types.
  const auto has = [&ink](const auto& list, auto name) {
    return std::ranges::find(list, ink, name) != list.end();
  };
  // Just the source book counts, because the question is about an ink as the job has it.
  const auto isOfBook = [&ink](const InkBookMapping& mapping) {
    return EqualsCi(mapping.from, ink.GetBookName());
  };
  return has(settings.items, &AdvOptItem::ink) || has(settings.inkMappings, &InkMapping::from) ||
         has(settings.inkModifications, &TInkModification::ink) ||
         has(settings.inkBasedDgcs, &InkCurve::ink) ||
         std::ranges::any_of(settings.inkBookMappings, isOfBook);
}

// Which inks of another process a link may print.
std::vector<bool> FindInksOfLink(TColTransf& strategy, const InkChoice& choice, TProc& destination) {
  // The limits join the choice of inks with the channels that converted colours may use.
  const InkLimits limits = choice.GetLimitsFor(destination, {.mask = strategy.GetMcChannelMask()});
  std::vector<bool> used;
  for (int ink = 0; ink < destination.GetNrInks(); ++ink) used.push_back(limits.Allows(ink));
  return used;
}

// Whether a link prints the spot ink, whose tints can need other inks than its solid.
bool IsMatchedByLink(TColTransf& strategy, const TQor::InkInfo& ink) {
  // An ink without an item has no solid of its own. One with values, a conversion table or
  // SmallestDeltaE has, and the caller takes its inks from GetValuesOfInk.
  const AdvOptItem* const item = strategy.GetAdvItem(strategy.AdvItemFindInk(ink));
  const bool hasSolid = item && (item->UsesValues() || item->IsConversionTable() ||
                                 item->option == TQor::ColTransfInkOption::SmallestDeltaE);
  return strategy.GetSettings().match == TQor::ColTransfMatch::Inks && !hasSolid;
}

// Which inks of the destination a job prints. Where that depends on the colours, all of them.
std::vector<bool> FindUsedInks(TColTransf& strategy, const OutputSpace& job) {
  const auto destination = strategy.LoadDstProc();
  if (!destination) return {};
  const std::vector<TQor::InkInfo> inks = destination->GetInkInfo();
  // The safe answer, used for Classic and Proof strategies, for jobs that can need all inks and
  // for links with a refinement. Leaving out an ink that is printed after all would be worse than
  // naming one too many.
  const std::vector<bool> all(inks.size(), true);
  if ((!strategy.IsOrlend() && !strategy.IsDigital()) || job.canNeedAllInks) return all;
  const StrategySettings& settings = strategy.GetSettings();
  const bool needsLink = strategy.NeedsDeviceLink();
  if (needsLink && !settings.linkRefinement.empty()) return all;

  std::vector<bool> used(inks.size());
  // Marks are just added, so the order of the inputs doesn't matter. Both lists have a place for
  // each ink of the destination.
  const auto use = [&](const std::vector<bool>& more) {
    for (std::size_t ink = 0; ink < used.size(); ++ink) used[ink] = used[ink] || more[ink];
  };
  const auto choices = strategy.ChooseForPress();
  // The paper is printed with the process inks.
  bool hasProcessInks = needsLink && strategy.GetIntent() == TQor::RenderingIntent::Absolute;
  // Inputs and roads run side by side: the road at a place belongs to the input at that place.
  for (std::size_t i = 0; i < job.inputs.size(); ++i) {
    const TQor::InkInfo ink = job.inputs[i]->GetInkInfo();
    if (job.roads[i] == InkRoad::ownInk) {
      for (std::size_t channel = 0; channel < used.size(); ++channel)
        if (inks[channel] == ink) used[channel] = true;
    } else if (job.roads[i] == InkRoad::link && strategy.InkIsProcessInk(ink)) {
      // Just noted here, since the limits of the process link are the same for each process ink
      // and are asked for once after the loop.
      hasProcessInks = true;
    } else if (job.roads[i] == InkRoad::link) {
      // The tints of the spot ink may need any ink that the special choice allows, so these are
      // added to those of its solid. An ink without values adds none in the loop below.
      if (IsMatchedByLink(strategy, ink)) use(FindInksOfLink(strategy, choices.special, *destination));
      const auto values = strategy.GetValuesOfInk(ink);
      for (std::size_t channel = 0; values && channel < used.size(); ++channel)
        if ((*values)[channel] > 0) used[channel] = true;
    }
  }
  // The limits in the settings need not hold for a link that was made elsewhere, so all inks count
  // as used.
  if (hasProcessInks && settings.linkPolicy == TQor::ColTransfDeviceLinkPolicy::Named) return all;
  if (hasProcessInks) use(FindInksOfLink(strategy, choices.process, *destination));
  // Where there is too much of all others, black replaces them.
  const auto cmyk = destination->GetCmykInks();
  // True if no input goes through a link. MayReduceInks is told this together with the number of
  // used inks.
  const bool areOwnInks = std::ranges::all_of(
      job.roads, [](InkRoad road) { return road == InkRoad::none || road == InkRoad::ownInk; });
  // Black counts as used for this test. If a job uses C, M and Y but not K, the test holds,
  // MayReduceInks is asked about three inks, and K is marked if they may be reduced.
  const auto isUsed = [&](int ink) { return used[ink] || ink == destination->GetKInk(); };
  if (destination->HasCmykBlack() && std::ranges::all_of(cmyk, isUsed) &&
      strategy.MayReduceInks(std::ranges::count(used, true), areOwnInks, {}))
    used[destination->GetKInk()] = true;
  return used;
}

}  // namespace

// A negative entry means that the ink is not doubled: -1, 7, -1, 8 gives 2.
int OutputSpace::GetNrDoubleStrikes() const {
  return static_cast<int>(std::ranges::count_if(doubleStrikes, [](int channel) { return channel >= 0; }));
}

// Extra inks come first, then the doubled ones in the order of the destination, each under the
// name of the ink it repeats. The list has to cover each doubled ink, since at() throws for a
// place beyond its end.
std::vector<TQor::InkInfo> OutputSpace::GetFurtherInks(const std::vector<TQor::InkInfo>& destination) const {
  std::vector<TQor::InkInfo> inks = extraInks;
  for (std::size_t ink = 0; ink < doubleStrikes.size(); ++ink)
    if (doubleStrikes[ink] >= 0) inks.push_back(destination.at(ink));
  return inks;
}

// ---- the inks of the processes ----

// ---- output channels ----

int TColTransf::GetNumberOfOutputInks() {
  // Without an output space double strikes are not known, so just the inks of the destination and
  // the extra ones are counted.
  if (const auto output = GetOutputSpace()) return output->GetNrChannels();
  return GetNumberOfInksInDstProc() + static_cast<int>(settings_.extraOutputInks.size());
}

std::vector<TQor::InkInfo> TColTransf::GetNamesOfOutputInks(Channels channels, McInks mcInks) {
  const std::vector<TQor::InkInfo> destination = GetNamesOfDstProcInks();
  std::vector<bool> isPrinted(destination.size(), true);
  const auto output = GetOutputSpace();
  // Unused inks can be told just with an output space. Without one, asking for the used channels
  // gives the same as asking for all.
  if (output && channels == Channels::used) isPrinted = FindUsedInks(*this, *output);
  std::vector<TQor::InkInfo> names;
  for (std::size_t i = 0; i < isPrinted.size(); ++i)
    if (isPrinted[i] && (mcInks == McInks::included || !Contains(settings_.mcInks, destination[i])))
      names.push_back(destination[i]);

  if (output) {
    std::ranges::copy(output->GetFurtherInks(destination), std::back_inserter(names));
    return names;
  }
  std::ranges::transform(settings_.extraOutputInks, std::back_inserter(names), &ExtraOutputInk::ink);
  return names;
}

// Gives the inks of a job the names under which the settings know them. Number and order stay, and
// so do null handles. The handles of the caller are not changed.
std::vector<InkHandle> TColTransf::NameInksOfJob(std::span<const InkHandle> inks) {
  std::vector<InkHandle> named(inks.begin(), inks.end());
  for (InkHandle& ink : named) {
    // The ink's own name goes first: if the settings tell of it, the name it is called by is not
    // looked at.
    if (!ink || TellOf(settings_, ink->GetInkInfo())) continue;
    TInk::Description description = ink->GetDescription();
    // The other name is taken just if the settings tell something about it. Otherwise the change
    // would have no use.
    if (description.called.IsEmpty() || !TellOf(settings_, description.called)) continue;
    // An ink of another colour does not become a process ink by a curve of that.
    if (AdvItemFindInk(description.called) < 0 && InkIsProcessInk(description.called)) continue;
    description.book = description.called.GetBookName();
    description.name = description.called.GetInkName();
    ink = ink->WithDescription(std::move(description));
  }
  return named;
}

std::map<int, int> TColTransf::GetDoubleStrikeInksInOutput() const {
  std::map<int, int> channels;
  const auto output = GetOutputSpace();
  // Without an output space the loop does not start and the map is empty. Keys are inks of the
  // destination, values the channels that repeat them.
  for (int i = 0; output && i < output->destinationInks; ++i)
    if (output->doubleStrikes[i] >= 0) channels[i] = output->doubleStrikes[i];
  return channels;
}

// ---- extra output inks ----

std::optional<TQor::InkInfo> TColTransf::GetExtraOutputInk(int index) const {
  if (!HasIndex(settings_.extraOutputInks, index)) {
    Refuse("TColTransf::GetExtraOutputInk : Extra output ink number " + std::to_string(index) +
           " from strategy " + name_ + " not found in database.");
    return std::nullopt;
  }
  return settings_.extraOutputInks[index].ink;
}

// A negative customValue keeps the ink out of the custom values. The items are not widened here,
// so any other place has to fit the values they have already.
void TColTransf::AddExtraOutputInk(const TQor::InkInfo& ink, int customValue) {
  settings_.extraOutputInks.push_back({ink, customValue});
  Discard(kNothingElse);
}

void TColTransf::RemoveExtraOutputInk(const TQor::InkInfo& ink) {
  auto& extras = settings_.extraOutputInks;
  const auto found = std::ranges::find(extras, ink, &ExtraOutputInk::ink);
  if (found == extras.end()) return;
  // Has to come before the erase: it needs the entry to learn which value to take out of the
  // items.
  RemoveExtraOutputInkFromCustomValues(static_cast<int>(found - extras.begin()));
  extras.erase(found);
  Discard(kNothingElse);
}

std::vector<int> TColTransf::GetExtraCustomInks(Channels channels) const {
  const auto job = channels == Channels::used ? GetOutputSpace() : nullptr;
  std::vector<int> indices;
  for (int index = 0; index < std::ssize(settings_.extraOutputInks); ++index) {
    if (settings_.extraOutputInks[index].customValue < 0) continue;
    // Asking for the used ones without an output space gives an empty list, even if extra inks
    // have custom values.
    if (channels == Channels::all || (job && Contains(job->extraInks, *GetExtraOutputInk(index))))
      indices.push_back(index);
  }
  return indices;
}

int TColTransf::AddExtraOutputInkToCustomValues(int index) {
  if (!HasIndex(settings_.extraOutputInks, index)) return -1;
  // Counted before the ink gets its place, so it is the first free one. This relies on places
  // without gaps, which loading and removing both restore.
  const int next = GetNrExtraCustomInks();
  int& customValue = settings_.extraOutputInks[index].customValue;
  if (customValue < 0) {
    customValue = next;
    // The new value goes to the end, which fits because the ink has the last place. Items without
    // values stay empty, since a lone 0 would look like a full set.
    for (AdvOptItem& item : settings_.items)
      if (!item.values.empty()) item.values.push_back(0);
    Discard(kNothingElse);
  }
  // With four inks in the destination and two custom ones there already, a new one gets place 2
  // and channel 6. An ink that had a place keeps it, and its channel is returned.
  return GetNumberOfInksInDstProc() + customValue;
}

int TColTransf::RemoveExtraOutputInkFromCustomValues(int index) {
  if (!HasIndex(settings_.extraOutputInks, index)) return -1;
  // The mark is removed first, so the count below no longer includes this ink, which is why 1 is
  // added there.
  const int removed = std::exchange(settings_.extraOutputInks[index].customValue, -1);
  if (removed < 0) return 0;
  // Those of the extra inks are the last values of an item, whatever the destination is.
  const int fromEnd = GetNrExtraCustomInks() + 1 - removed;
  // With four inks and three extras an item has seven values. Removing place 1 leaves two extras,
  // so fromEnd is 2 + 1 - 1 = 2, and the value at index 5 goes, which is 4 + 1. Items with fewer
  // values than that are left alone.
  for (AdvOptItem& item : settings_.items)
    if (std::cmp_less_equal(fromEnd, item.values.size())) item.values.erase(item.values.end() - fromEnd);
  // Later places move down by one, so that 0, 1, 2 without 1 becomes 0, 1. They have to match the
  // values that were just shifted.
  for (ExtraOutputInk& extra : settings_.extraOutputInks)
    if (extra.customValue > removed) --extra.customValue;
  Discard(kNothingElse);
  return 0;
}

// ---- inks that converted colours leave free ----

int TColTransf::SetInksForMC(const std::vector<TQor::InkInfo>& inks,
                             TQor::ColTransfRecalculateAdvItem whenFree,
                             TQor::ColTransfRecalculateAdvItem whenTaken, const Progress& progress) {
  // Has to be read before the new list is stored, or there would be nothing to compare with.
  const std::vector<bool> before = GetMcChannelMask();
  std::vector<TQor::InkInfo> known;
  for (const TQor::InkInfo& ink : inks) known.push_back(CompleteInk(*GetLibrary(), ink));
  // The same list again ends here, without touching items or tables.
  if (!Put(settings_.mcInks, known, kLinks)) return 0;
  UpdateSpecialInkConversionTables(TableChoice::keep);
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  const int count = static_cast<int>(press.size());
  if (count == 0) return Refuse("TColTransf::SetInksForMC : Could not get destination profile");
  const std::vector<bool> after = GetMcChannelMask();
  // Finds the first ink that the destination lacks. It is told as a problem, but the change goes
  // on with the other inks.
  const auto other = std::ranges::find_if(known, [&](const auto& ink) { return !Contains(press, ink); });
  std::string problem;
  if (other != known.end())
    problem = "The destination has no ink \"" + other->GetInkName() + "\" of the book \"" +
              other->GetBookName() + "\"";
  else if (!after.empty() && std::ranges::count(after, true) == 0)
    problem = "The destination has no ink left for colours, so no job can convert any";
  TellProblem("SetInksForMC", problem);

  InkChange change{.whenFreed = whenFree, .whenTaken = whenTaken};
  for (int ink = 0; ink < count; ++ink) {
    // An empty mask means that each ink is free. If there was none before and the new one is true,
    // true, true, false, ink 3 goes to the taken ones and nothing is freed.
    const bool wasFree = before.empty() || before[ink], isFree = after.empty() || after[ink];
    if (wasFree != isFree) (isFree ? change.freed : change.taken).push_back(ink);
  }
  const int items = static_cast<int>(settings_.items.size());
  for (int item = 0; item < items; ++item) {
    // The level for the item itself is None. What happens to it depends on the change, which has
    // one level for freed inks and one for taken ones.
    AdvItemRecalculate(item, TQor::ColTransfRecalculateAdvItem::None, change);
    if (progress) progress(items, item + 1);
  }
  const bool areOthersFree = !change.freed.empty() || !change.taken.empty();
  // The blacks are chosen anew just if a channel really changed hands; an ink that the destination
  // lacks changes none. The old destination is left empty because it is still the same.
  if (areOthersFree) UpdateForKind(TQor::ColTransfProfileUpdateSettings::FollowInks, {});
  return 0;
}

void TColTransf::ResetInksForMC(TQor::ColTransfRecalculateAdvItem level, const Progress& progress) {
  // An empty list reserves nothing, and the level given applies to the inks that become free by
  // it.
  SetInksForMC({}, level, TQor::ColTransfRecalculateAdvItem::WithValues, progress);
}
