#include "devicelink/kept_tables.h"

#include <utility>

#include "devicelink/link_sources.h"
#include "ink/tbackground.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"

namespace {

// All that a process is asked for by a link. Nothing for one that a job has made for itself, which the next
// one makes anew; but that may print on another ground than a listed one, or with spot inks.
std::optional<std::string> TellProcess(TProc& proc) {
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&proc)) {
    const auto press = TellProcess(*unified->GetProcOfInks()), inks = unified->TellInks();
    return press && inks ? std::optional(*press + *inks) : std::nullopt;
  }
  const auto& ground = proc.GetWFC();
  if (proc.IsPartProc() || !(proc.IsDatabaseProc() || ground)) return std::nullopt;
  bool failed = false;
  std::string text = proc.GetContentHash(failed);
  if (!failed && ground) text += ground->background->GetInk()->GetContentHash(failed);
  for (const int ink : proc.GetCmykInks()) text += " " + std::to_string(ink);
  return failed ? std::nullopt : std::optional(std::move(text));
}

std::optional<std::string> TellState(const TProcLinkPar& par, const std::string& settings) {
  const auto source = TellProcess(*par.source), destination = TellProcess(*par.destination);
  const auto config = par.GetLibrary()->GetConfig();
  if (!source || !destination || !config) return std::nullopt;
  const std::string tableOfProfile = par.UsesTableOfProfile() ? "table" : "";  // hosts may force it
  return settings + *source + *destination + tableOfProfile + DigestOfSources(par) + config->ToText();
}

}  // namespace

std::optional<KeptTables> FindKeptTables(const TProcLinkPar& par, const std::string& settings) {
  const auto state = par.destination->IsDatabaseProc() ? TellState(par, settings) : std::nullopt;
  return state ? KeptTables::Find(*par.GetLibrary(), par.destination->GetName(), *state) : std::nullopt;
}
