#include "devicelink/link_sources.h"

#include <algorithm>
#include <span>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_entry.h"
#include "devicelink/tproc_link_refinement.h"
#include "inkset/ink_matching.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/digests.h"
#include "process/tprocfac.h"

namespace {

// Of what cannot tell its content, or is not what the library has under the name.
constexpr std::string_view kUnknown = "unknown";

std::string HashOf(TProc& proc) {
  // In place of one that is not listed, as on a background, the link finds that of its name.
  const auto processes = proc.GetLibrary()->GetProcFac();
  const auto listed =
      processes && !proc.GetHeader().isInDatabase ? processes->FindProc(StoredName(proc)) : nullptr;
  bool failed = false;
  const std::string hash = (listed ? *listed : proc).GetContentHash(failed);
  return failed ? std::string(kUnknown) : hash;
}

std::shared_ptr<const TProcLinkGCRPar> FindSetOf(const TProcLinkPar& par) {
  const auto presets = par.GetLibrary()->GetBlackGenerationPresetFac();
  const bool isFollowed = par.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset && !par.gcr->GetName().empty();
  return presets && isFollowed ? presets->FindForLink(par.gcr->GetName(), par.gcr->GetValuesText(),
                                                      TGcrBlackGenerationVeltraPresetFac::Link::fromHere)
                               : par.gcr;
}

// Another process that is listed under the name by now. One on a background belongs to whoever made it.
std::shared_ptr<TProc> FindSuccessor(TProc& proc) {
  const auto processes = proc.GetLibrary()->GetProcFac();
  if (!processes || !proc.GetHeader().isInDatabase || proc.GetWFC() || !processes->FindProc(proc.GetName()))
    return nullptr;
  auto listed = processes->MakeProc(proc.GetName());
  return listed.get() != &proc ? listed : nullptr;
}

}  // namespace

std::string DigestOfSources(const TProcLinkPar& par) {
  std::string content = HashOf(*par.source) + HashOf(*par.destination) + par.refinementDigest;
  const auto light = par.illuminant->GetSpectrum()->GetUniformSpectrum();
  content.append(reinterpret_cast<const char*>(light.data()), light.size_bytes());
  if (par.gcr->GetKind() == TProcLinkGCRPar::Kind::Preset) content += " " + par.gcr->GetValuesText();
  // Where tables mark colours, they are for a look.
  const int marked = GetSetting(*par.GetLibrary(), Settings::kVisualizeGamut);
  if (marked != 0 && !par.isUserDefined) content += " " + std::to_string(marked);
  return MD5String(content);
}

namespace {

constexpr std::string_view kBetween = " > ";  // names are encoded without it

std::string NameInks(const TProcLinkPar& par) {
  const std::string ofSource = FormatInks(par.source->GetInkInfo()),
                    ofDestination = FormatInks(par.destination->GetInkInfo());
  return ofSource.empty() || ofDestination.empty() ? "" : ofSource + std::string(kBetween) + ofDestination;
}

// A list by the inks that a process has now.
template <class List>
void Follow(List& values, std::span<const TQor::InkInfo> before, const TProc& process,
            const typename List::value_type& ofNewInk) {
  if (values.size() != before.size()) return;
  List now;
  for (const auto& ink : process.GetInkInfo()) {
    const auto place = std::ranges::find(before, ink) - before.begin();
    now.push_back(place < std::ssize(before) ? values[place] : ofNewInk);
  }
  values = std::move(now);
}

}  // namespace

std::string NameInksOf(const TProcLinkPar& par) {
  return par.inksOfFunction.empty() ? NameInks(par) : par.inksOfFunction;
}

void FollowInks(TProcLinkPar& par, const std::string& before) {
  const std::string now = NameInks(par);
  const std::size_t between = before.find(kBetween);
  par.inksOfFunction.clear();
  if (between == before.npos || now.empty() || now == before) return;
  if (par.isUserDefined) {
    par.inksOfFunction = before;
    return;
  }
  const auto ofSource = ParseInks(before.substr(0, between)),
             ofDestination = ParseInks(before.substr(between + kBetween.size()));
  Follow(par.inkMask, ofDestination, *par.destination, true);
  constexpr double kNoInk = 1;
  for (auto& solid : par.solids) {
    const auto inked = std::ranges::count_if(solid, [](double value) { return value < kNoInk; });
    Follow(solid, ofDestination, *par.destination, kNoInk);
    // It can't be what it was without one of its inks.
    if (std::ranges::count_if(solid, [](double value) { return value < kNoInk; }) < inked) solid.clear();
  }
  Follow(par.solids, ofSource, *par.source, {});
}

std::optional<TProcLinkPar> WithPresentSources(const TProcLinkPar& par) {
  TProcLinkPar present = par;
  for (const auto proc : {&TProcLinkPar::source, &TProcLinkPar::destination})
    if (auto successor = FindSuccessor(*(par.*proc))) present.*proc = std::move(successor);
  if (auto set = FindSetOf(par); !set->IsEqual(*par.gcr)) present.gcr = std::move(set);
  if (const auto light = par.GetLibrary()->GetIlluminant(par.illuminant->GetName()))
    present.illuminant = light;
  // As it is read from its file: a press that has got further inks may know the first four alone.
  if (const TProc& press = *present.destination; present.destination != par.destination) {
    const bool keepsToFour =
        press.IsMCProc() ? par.cmykPolicy == TQor::CmykPolicy::Always : par.firstFourOnly;
    present.firstFourOnly = keepsToFour && present.destination->KnowsCmykAlone();
  }
  present.refinementDigest = DigestOfRefinement(*par.GetLibrary(), par.refinement);
  const auto sources = [](const TProcLinkPar& p) {
    return std::tie(p.source, p.destination, p.gcr, p.illuminant, p.refinementDigest);
  };
  if (sources(present) == sources(par)) return std::nullopt;
  FollowInks(present, NameInksOf(par));
  return present;
}
