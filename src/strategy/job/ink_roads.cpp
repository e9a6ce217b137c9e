/*
 * Decides how each ink of a job reaches the output, and which inks print differently from what the
 * job asked for. The roads come first: FindChangedInks reads them from the output space, next to
 * the inks that are really printed. Roads, printed inks and inks of the job are matched by
 * position, so all three need the same order and length.
 */
#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "strategy/job/ink_converter.h"

// What becomes of the inks of a job.

// The rules stand in their order: the first that applies decides.
std::vector<InkRoad> InkConverter::ChooseRoads(const OutputSpace& output, std::vector<bool> inkMask) {
  using Option = TQor::ColTransfInkOption;
  // An empty mask stands for the one that the converter has itself.
  if (inkMask.empty()) inkMask = GetMcChannelMask();
  const bool needsLink = NeedsDeviceLink();
  std::vector<InkRoad> roads;
  for (const InkHandle& ink : output.inputs) {
    const TQor::InkInfo info = ink->GetInkInfo();
    const AdvOptItem* const item = GetAdvItem(AdvItemFindInk(info));
    const Option option = item ? item->option : Option::Default;
    // Negative for an ink that isn't a process ink, which is then not free. An index past the end
    // of the mask counts as free.
    const int processInk = GetProcessInkIndex(info);
    // Without a link, the inks of the source are those of the destination.
    const bool isFree =
        processInk >= 0 && (std::cmp_greater_equal(processInk, inkMask.size()) || inkMask[processInk]);
    // An ink that is not to be proofed is dropped even if it has an extra channel. KeepInOutput
    // holds against both a link and a barring mask.
    if (option == Option::DoNotProof)
      roads.push_back(InkRoad::none);
    else if (std::ranges::count(output.extraInks, info) > 0)
      roads.push_back(InkRoad::extraChannel);
    else if (option == Option::KeepInOutput || (isFree && !needsLink))
      roads.push_back(InkRoad::ownInk);
    else
      roads.push_back(InkRoad::link);
  }
  return roads;
}

double InkConverter::GetOpacityOfInk(const InkHandle& printed, const InkHandle& ofJob, double least) {
  if (InkIsProcessInk(printed->GetInkInfo())) return 0;
  const InkHandle modified = ModifyInk(printed);
  const double own = (modified ? modified : printed)->GetOpacity();
  return printed == ofJob && modified == printed ? std::max(own, least) : own;
}

std::vector<bool> InkConverter::FindChangedInks(std::span<const InkHandle> ofJob,
                                                std::span<const double> opacities,
                                                const OutputSpace& output) {
  const auto source = LoadSrcProc(), destination = LoadDstProc();
  // Without both processes nothing can be compared, so every ink counts as changed.
  if (!source || !destination) return std::vector<bool>(ofJob.size(), true);
  std::vector<TQor::InkInfo> channels = destination->GetInkInfo();
  std::ranges::copy(output.GetFurtherInks(channels), std::back_inserter(channels));
  // Tuning curves work on output channels, to which several inks may contribute, so one match
  // marks all inks.
  const bool isTuned =
      std::ranges::find_first_of(channels, settings_.tuningCurves, {}, {}, &InkCurve::ink) != channels.end();
  const bool isRefined =
      settings_.refinesSpotColors && !settings_.linkRefinement.empty() && NeedsDeviceLink();

  std::vector<TQor::InkInfo> inks;
  for (const InkHandle& ink : output.inputs) inks.push_back(ink->GetInkInfo());
  const auto isPrinted = [](InkRoad road) { return road != InkRoad::none; };
  std::vector<bool> changed;
  for (std::size_t i = 0; i < inks.size(); ++i) {
    const InkRoad road = output.roads[i];
    const bool isKept = road == InkRoad::extraChannel || (road == InkRoad::ownInk && !isRefined);
    // An ink that is listed twice marks both of its places.
    const bool isOnce = std::ranges::count(inks, inks[i]) == 1;
    // An entry for the ink wins over the default even when its curve is empty, which switches the
    // default off for it.
    const auto ownCurve = std::ranges::find(settings_.inkBasedDgcs, inks[i], &InkCurve::ink);
    const std::string& curve =
        ownCurve == settings_.inkBasedDgcs.end() ? settings_.defaultDgc : ownCurve->curve;
    const bool isLifted = source != destination && source->GetBump(inks[i]).first != 1;
    // Order matters here: only inks before this one can be hidden, so the first ink hides nothing.
    const bool hidesOthers =
        road == InkRoad::extraChannel && inks[i] != kWhiteInk &&
        std::any_of(output.roads.begin(), output.roads.begin() + i, isPrinted) &&
        GetOpacityOfInk(output.inputs[i], ofJob[i], i < opacities.size() ? opacities[i] : 0) > kTransparent;
    changed.push_back(isTuned || output.inputs[i] != ofJob[i] || !isKept || !isOnce || !curve.empty() ||
                      isLifted || hidesOthers);
  }
  return changed;
}
