#include <algorithm>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"

// Spot inks, printed over process inks by links of their own.

SpotInks::Ink& ConversionSetup::FindSpotInk(const InkHandle& ink, double opacity) {
  const auto isKnown = [&](const SpotInks::Ink& known) {
    return known.opacity == opacity && known.ofJob->GetInkInfo() == ink->GetInkInfo() &&
           known.ofJob->IsSameInk(*ink);
  };
  if (const auto known = std::ranges::find_if(spots_->inks, isKnown); known != spots_->inks.end())
    return *known;

  InkHandle printed = converter_.ModifyInk(ink);
  if (!printed) printed = ink;
  if (ink->IsOfColourLibrary())
    if (auto onPaper = converter_.AdjustInkWhitePointToSource(*printed)) printed = std::move(onPaper);
  if ((printed->GetOpacity() > kTransparent) != (opacity > kTransparent))
    printed = converter_.GetLibrary()->GetInkDatabase()->NewChangedOpacity(*printed, opacity);
  return spots_->inks.emplace_back(SpotInks::Ink{.ofJob = ink, .opacity = opacity, .printed = printed});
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
    wanted.inks.push_back(input.curve.spotInk = FindSpotInk(input.ink, input.opacity).printed);
  }
  if (inputs.empty()) return true;

  const auto process = converter_.GetLibrary()->GetProcFac()->MakeProc(wanted);
  if (!process) return Fail("Error creating source profile for spot color conversion");
  auto par = MakeLinkPar(converter_, settings_.special, request_.encoding, inkMask_);
  par.intent = intent_;
  if (converter_.IsProof() && destination_->IsMCProc() && par.blackMap != TQor::BlackGeneration::Separation)
    par.blackMap = TQor::BlackGeneration::Maximum;
  const auto whole = converter_.GetLibrary()->GetProcLinkFac()->MakeProcLink(settings_.linkProduct, process,
                                                                             destination_, par);
  if (!whole) return Fail("Error creating device linkfor spot color conversion");
  Remember(spots_->links, whole);

  // Many inks have a link for each group of them, in their order.
  const auto links = whole->GetSubLinks();
  auto hiding = whole->GetUserProcs();
  if (hiding.empty()) hiding.push_back(process->MakeFNgb({par.inNoInk, par.inSolid}, {}));
  auto next = inputs.begin();
  for (std::size_t i = 0; i < links.size(); ++i) {
    Conversion::SpotRoad road{.link = links[i], .inputs = {}, .white = {}, .hiding = hiding[i]};
    for (int ink = links[i]->GetProcLinkPar().source->GetNrInks(); ink > 0; --ink, ++next) {
      road.inputs.push_back({NumberOf(**next)});
      (*next)->curve.link = links[i];
    }
    if (request_.makesTables && MakeLinkTables(*links[i], request_.progress) != 0)
      return Fail("Acceleration of partproclink " + std::to_string(i) + " goes wrong");
    road.white = PrintPaper(*links[i], request_.GetUse());
    if (road.white.empty()) return Fail("Error converting white through partproclink");
    job_->spots.push_back(std::move(road));
  }
  return true;
}
