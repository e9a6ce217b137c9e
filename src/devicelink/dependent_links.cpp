/*
 * Passes questions about the links of a library on to its GetProcLinkFac, and mostly takes a
 * library that has none for one without links.
 */
#include "process/dependent_links.h"

#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_registration.h"
#include "library/tlibrary.h"

// Without a factory the answer is false, and `names` stays as it was.
bool IsUsedByLinks(const TLibrary& library, std::string_view process, TQor::ProcReferences* names) {
  const auto links = library.GetProcLinkFac();
  return links && links->IsProcessReferenced(process, names);
}

std::vector<std::string> ListLinksForProcess(const TLibrary& library, std::string_view process) {
  const auto links = library.GetProcLinkFac();
  return links ? links->ListForProcess(process) : std::vector<std::string>();
}

bool RecalculateLink(const TLibrary& library, std::string_view product, std::string_view name) {
  const auto link = library.GetProcLinkFac()->FindProcLink(product, name);
  const auto place = link ? link->GetRegistration() : nullptr;
  // True also tells that nothing had to be done: a link that is not found, has no registration, is
  // read-only or user-defined stays as it is.
  const bool stays = !place || place->IsReadOnly() || link->GetProcLinkPar().isUserDefined;
  return stays || link->Recalculate() == 0;
}

void WhileUnusedLinksRest(const TLibrary& library, const TProc& process,
                          const std::function<void(int handles)>& function) {
  const auto links = library.GetProcLinkFac();
  // With no links to hold back the function still runs, told of 0 handles.
  links ? links->WhileUnusedRest(process, function) : function(0);
}
