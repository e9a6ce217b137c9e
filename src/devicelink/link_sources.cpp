#include "devicelink/link_sources.h"

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_entry.h"
#include "devicelink/tproc_link_refinement.h"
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
  return MD5String(content);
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
  return sources(present) == sources(par) ? std::nullopt : std::optional(std::move(present));
}
