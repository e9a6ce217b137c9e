/*
 * Follows an ink of a job through mapping, adjusted target and source print to the Lab value that
 * it should reach, and keeps the result. GetReferenceLab calls Prepare first, which loads the
 * source process once and drops what was kept when the library's change number moves. Only then
 * does it look among the kept results, so none is returned across such a change. On a miss the
 * mapped ink goes to Simulate, which chains ApplyAdjustedTarget and Print before it reads the
 * colour.
 */
#include "strategy/coltransf_ink_simulator.h"

#include <cmath>

#include "ink/database/tinkdatabase.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"

using TQor::RenderingIntent;

std::optional<TColTransfInkSimulator::Lab> TColTransfInkSimulator::GetReferenceLab(
    const InkHandle& ink, InkConverter::Mappings mappings) {
  if (!ink || !Prepare()) return std::nullopt;
  // The key holds the ink as the job names it, before mapping, so an ink asked for with and
  // without mappings has two entries.
  const std::pair key{ink->GetInkInfo(), mappings};
  // A host may still hold an ink that the book has under that name no more.
  if (const auto known = simulations_.find(key);
      known != simulations_.end() && known->second.ofJob->IsSameInk(*ink))
    return known->second.lab;

  const InkHandle mapped = mappings == InkConverter::Mappings::applied ? converter_.DoInkMap(ink) : ink;
  // An empty result is kept like a colour, so an ink that failed is not worked out again while its
  // entry stays.
  const auto lab = mapped ? Simulate(mapped) : std::nullopt;
  // Inks without a book may have the same name and other colours.
  if (!EqualsCi(ink->GetBookName(), TLooseInks::kBook))
    simulations_[key] = {ink, mapped ? mapped->GetInkInfo() : TQor::InkInfo(), lab};
  return lab;
}

void TColTransfInkSimulator::InvalidateInk(const TQor::InkInfo& ink) {
  std::erase_if(simulations_,
                [&](const auto& known) { return known.first.first == ink || known.second.printed == ink; });
}

void TColTransfInkSimulator::Reset() {
  simulations_.clear();
  // A null source_ makes the next Prepare load the processes again, unless hasFailed_ is set.
  source_ = sourceOnSubstrate_ = nullptr;
}

bool TColTransfInkSimulator::Prepare() {
  const auto library = converter_.GetLibrary();
  if (const int now = library->GetChangeNumber(); std::exchange(changeNumber_, now) != now) {
    Reset();
    hasFailed_ = false;
  }
  if (source_ || hasFailed_) return !hasFailed_;
  const auto processes = library->GetProcFac();
  source_ = converter_.LoadSrcProc();
  hasFailed_ = !source_;
  if (hasFailed_) return false;
  const auto substrate = converter_.GetSubstrateWfc();
  sourceOnSubstrate_ = substrate ? processes->MakeProc(source_, substrate) : nullptr;
  // Print needs a process in either case, so the bare source stands in when there is no substrate
  // or MakeProc gives nothing.
  if (!sourceOnSubstrate_) sourceOnSubstrate_ = source_;
  illuminant_ = library->GetIlluminant(converter_.GetSettings().illuminant);
  return true;
}

std::optional<TColTransfInkSimulator::Lab> TColTransfInkSimulator::Simulate(const InkHandle& ink) {
  const InkHandle printed = Print(ApplyAdjustedTarget(ink));
  if (!printed) return std::nullopt;
  const bool isAbsolute = converter_.GetSettings().match == TQor::ColTransfMatch::Solids ||
                          converter_.GetIntent() == RenderingIntent::Absolute;
  return printed->GetLabValue(illuminant_, nullptr,
                              isAbsolute ? TInk::RelativeTo::light : TInk::RelativeTo::paper);
}

InkHandle TColTransfInkSimulator::ApplyAdjustedTarget(const InkHandle& ink) {
  const AdvOptItem* const item =
      converter_.IsDigital() ? converter_.GetAdvItem(converter_.AdvItemFindInk(ink->GetInkInfo())) : nullptr;
  if (!item || !item->adjustedTargetLab) return ink;
  return converter_.GetLibrary()->GetInkDatabase()->NewColorInk("lab", *item->adjustedTargetLab,
                                                                ink->GetOpacity());
}

InkHandle TColTransfInkSimulator::Print(InkHandle ink) {
  const StrategySettings& settings = converter_.GetSettings();
  // When solids are matched the ink goes on as it came in, with neither white point adjustment nor
  // modification.
  if (!ink || settings.match == TQor::ColTransfMatch::Solids) return ink;
  if (ink->IsOfColourLibrary()) {
    const InkHandle adjusted = converter_.AdjustInkWhitePointToSource(*ink);
    return adjusted ? adjusted : ink;
  }
  ink = converter_.ModifyInk(ink);
  if (!ink) return nullptr;

  // Beside its paper it looks the same on any.
  if (converter_.GetIntent() != RenderingIntent::Absolute) return ink;
  const bool isUnified = converter_.UseUnifiedDeviceLinkForProcessAndSpot();
  if (isUnified && IsOnPaperOf(*sourceOnSubstrate_, *ink, converter_)) return ink;
  // The press prints the ink itself, also where its process inks cannot match it.
  return TProcUnified::MakeAdjustedInk(*ink, *sourceOnSubstrate_);
}

bool IsOnPaperOf(TProc& process, const TInk& ink, const InkConverter& converter) {
  const StrategySettings& settings = converter.GetSettings();
  // A limit of 2.9 becomes 2, and one of 0.9 becomes 0.
  const double threshold = std::trunc(settings.maxBackgroundDeltaE);  // whole numbers count
  // Only Different counts as another paper; any other answer of MatchInkColour passes as alike.
  return TProcUnified::MatchInkColour(&ink, &process, threshold, settings.stabilizePar.difference) !=
         TProcUnified::Papers::Different;
}
