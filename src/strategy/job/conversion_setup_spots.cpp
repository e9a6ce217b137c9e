/*
 * Prepares one device link that prints the spot inks of a job over its process inks. AddSpotLinks
 * drives the work: it finds or enters the ink of each spot input that goes by a link in
 * spots_->inks, puts it on the common paper, makes a source process of these inks and has
 * MakeSpotLink find or build the link to the destination. Inks and links stay in spots_, so that a
 * later call can take them over.
 */
#include <algorithm>

#include "devicelink/table/tproc_link_dirty.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"

// Spot inks, printed over process inks by links of their own.

SpotInks::Ink& ConversionSetup::FindSpotInk(const InkHandle& ink, double opacity) {
  const auto isKnown = [&](const SpotInks::Ink& known) {
    return known.opacity == opacity && known.inkMask == inkMask_ &&
           known.ofJob->GetInkInfo() == ink->GetInkInfo() && known.ofJob->IsSameInk(*ink);
  };
  if (const auto known = std::ranges::find_if(spots_->inks, isKnown); known != spots_->inks.end())
    return *known;

  // The converter may put another ink in place of this one; where it gives none, the ink itself is
  // printed. ofJob stays the ink asked for, since the next search compares with that.
  InkHandle printed = converter_.ModifyInk(ink);
  if (!printed) printed = ink;
  // The opacity is changed only if ink and input lie on different sides of kTransparent.
  if ((printed->GetOpacity() > kTransparent) != (opacity > kTransparent))
    printed = converter_.GetLibrary()->GetInkDatabase()->NewChangedOpacity(*printed, opacity);
  return spots_->inks.emplace_back(
      SpotInks::Ink{.ofJob = ink, .opacity = opacity, .inkMask = inkMask_, .printed = printed});
}

// Not by the intent of the link, which leaves out a paper that is there already.
bool ConversionSetup::IsSeenOnWhite() const { return IsAppearanceMatch(converter_.GetIntent()); }

InkHandle ConversionSetup::PutOnPaper(const InkHandle& ink) {
  const auto inks = converter_.GetLibrary()->GetInkDatabase();
  const auto put = [&]() -> InkHandle {
    Spectrum paper;
    paper.fill(1);
    // What is seen beside the paper doesn't depend on it: inks of all papers meet on one.
    if (IsSeenOnWhite()) return inks->MakeInkOnPaper(*ink, paper, TInkDatabase::Keeps::look);
    const auto substrate = converter_.GetSubstrateWfc();
    if (!substrate) return inks->MakeInkOnProfilePaper(*ink, *source_);
    const auto colour = cdb_color_new_spectral(substrate->background->GetColour());
    if (!colour) return nullptr;
    std::ranges::copy(colour->GetStoredValues(), paper.begin());
    return inks->MakeInkOnPaper(*ink, paper, TInkDatabase::Keeps::colours);
  };
  // An ink that can't be moved keeps its own paper, instead of failing the setup.
  const InkHandle onPaper = put();
  return onPaper ? onPaper : ink;
}

bool ConversionSetup::AddSpotLinks() {
  TProcFac::Inks wanted{.inks = {},
                        .name = source_->GetName(),
                        .illuminant = converter_.GetLibrary()->GetIlluminant(settings_.illuminant)};
  if (std::ranges::count(TProcInk::kOverprintModels, settings_.overprintModel))
    wanted.overprintModel = settings_.overprintModel;
  std::vector<Input*> inputs;
  for (Input& input : inputs_) {
    if (!input.IsSpot() || input.road != Road::link) continue;
    inputs.push_back(&input);
    SpotInks::Ink& ink = FindSpotInk(input.ink, input.opacity);
    if (!ink.onPaper) ink.onPaper = PutOnPaper(ink.printed);
    wanted.inks.push_back(input.curve.spotInk = ink.onPaper);
  }
  // A job without such inks is no failure, and job_->spots stays as it was.
  if (inputs.empty()) return true;

  const auto process = converter_.GetLibrary()->GetProcFac()->MakeProc(wanted);
  if (!process) return Fail("Error creating source profile for spot color conversion");
  auto par = MakeLinkPar(converter_, choices_.special, inkMask_);
  par.intent = intent_;
  if (!spots_->links.empty()) par.baseLink = spots_->links.back();
  if (converter_.IsProof() && destination_->IsMCProc() && par.blackMap != TQor::BlackGeneration::Separation)
    par.blackMap = TQor::BlackGeneration::Maximum;
  Conversion::SpotRoad road{.link = MakeSpotLink(process, par), .inputs = {}, .printsPaper = false};
  if (!road.link) return Fail("Error creating device linkfor spot color conversion");
  Remember(spots_->links, road.link);
  if (!MakeTables(*road.link)) return false;
  const auto paper = PrintPaper(*road.link, request_.GetUse());
  if (paper.empty()) return Fail("Error converting white through partproclink");
  // One channel that isn't zero is enough: {0, 0, 3, 0} has three zeros in four channels, so the
  // link must run even where its spot inks are empty.
  road.printsPaper = std::ranges::count(paper, 0) < std::ssize(paper);
  for (Input* const input : inputs) {
    if (request_.GetUse() == TProcLink::Use::images) input->curve.link = road.link;
    // The size before the push is the channel: 0 for the first input, 1 for the next, in step with
    // wanted.inks above.
    input->curve.channel = static_cast<int>(road.inputs.size());
    road.inputs.push_back({NumberOf(*input)});
  }
  job_->spots = std::move(road);
  return true;
}

std::shared_ptr<TProcLink> ConversionSetup::MakeSpotLink(const std::shared_ptr<TProc>& process,
                                                         const TQor::ProcLinkPar& par) {
  auto wanted = TProcLinkPar::Make(settings_.linkProduct, process, destination_, par);
  if (!wanted) return nullptr;
  // Links are compared by what their parameters do, not by identity. A new one isn't entered in
  // the list here; the caller does that.
  for (const auto& link : spots_->links)
    if (link->GetProcLinkPar().DoesTheSameAs(*wanted)) return link;
  return std::make_shared<TProcLinkDirty>(std::move(*wanted));
}
