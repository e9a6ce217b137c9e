#include "tqor/tqor_db.h"
#include "api/exported.h"
#include "devicelink/link_archive.h"
#include "devicelink/tproc_link_fac.h"
#include "process/tprocfac.h"

// The device links of a library, by product and name.

using LibraryHandle = std::shared_ptr<TQorLibrary>;

namespace {

// Runs the body on the link factory.
template <class Result, class Body>
Result WithFactory(const LibraryHandle& handle, Result otherwise, Body&& body) {
  return Exported(handle, otherwise, [&](TLibrary& library) {
    const auto factory = library.GetProcLinkFac();
    return factory ? body(*factory) : otherwise;
  });
}

// Runs it on the link.
template <class Result, class Body>
Result WithLink(const LibraryHandle& handle, const char* product, const char* name, Result otherwise,
                Body&& body) {
  return WithFactory(handle, otherwise, [&](TProcLinkFac& f) {
    const auto link = f.FindProcLink(View(product), View(name));
    return link ? body(*link) : otherwise;
  });
}

// Asks the factory, which also knows what stands for an unknown link.
template <class Result>
Result Ask(const LibraryHandle& handle, const char* product, const char* name,
           Result (TProcLinkFac::*get)(std::string_view, std::string_view) const) {
  return WithFactory(handle, (TProcLinkFac().*get)({}, {}),
                     [&](TProcLinkFac& f) { return (f.*get)(View(product), View(name)); });
}

}  // namespace

std::vector<std::shared_ptr<TProcLink>> TQorDB_ProcLinkList(LibraryHandle library, const char* product,
                                                            const char* source, const char* destination,
                                                            TQor::BlackGeneration blackMap,
                                                            TQor::RenderingIntent intent, bool onlyStored,
                                                            const TIlluminant* illuminant) {
  return WithFactory(library, std::vector<std::shared_ptr<TProcLink>>(), [&](TProcLinkFac& f) {
    return f.ListProcLinks({.product = std::string(View(product)),
                            .source = std::string(View(source)),
                            .destination = std::string(View(destination)),
                            .blackMap = blackMap,
                            .intent = intent,
                            .illuminant = illuminant,
                            .onlyStored = onlyStored});
  });
}

int TQorDB_ProcLinkCopy(LibraryHandle library, const char* product, const char* name, const char* newName,
                        const char* newProduct) {
  return WithFactory(library, -1, [&](TProcLinkFac& f) {
    return f.CopyProcessLink(View(product), View(name), View(newName), View(newProduct));
  });
}

int TQorDB_ProcLinkExport(LibraryHandle library, const char* product, const char* name, const char* archive,
                          const char* kind, std::string* error) {
  std::string text = "Device link " + std::string(View(name)) + " is not found in the database.";
  const int result = WithLink(library, product, name, -1, [&](TProcLink& link) {
    return ExportLink(link, Ostrel::FromUTF8String(View(archive)), View(kind), text);
  });
  if (error) *error = std::move(text);
  return result;
}

int TQorDB_ProcLinkImport(LibraryHandle library, const char* archive, const char* name, const char* kind,
                          std::string* error) {
  std::string text;
  const int result = Exported(library, -1, [&](TLibrary& tree) {
    return ImportLink(tree, Ostrel::FromUTF8String(View(archive)), View(name), View(kind), text);
  });
  if (error) *error = std::move(text);
  return result;
}

int TQorDB_ProcLinkRemove(LibraryHandle library, const char* product, const char* name) {
  return WithFactory(library, -1,
                     [&](TProcLinkFac& f) { return f.DeleteProcLink(View(product), View(name)); });
}

bool TQorDB_ProcLinkRecalculate(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, false, [](TProcLink& link) { return link.Recalculate() == 0; });
}

bool TQorDB_ProcLinkReplaceProcesses(LibraryHandle library, const char* product, const char* name,
                                     std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination) {
  return WithLink(library, product, name, false, [&](TProcLink& link) {
    return link.ReplaceProcesses(source, destination) && link.WriteEntry() == 0;
  });
}

int TQorDB_ProcLinkGetProcNames(LibraryHandle library, const char* product, const char* name,
                                std::string* source, std::string* destination) {
  for (std::string* const text : {source, destination})
    if (text) text->clear();
  return WithLink(library, product, name, -1, [&](TProcLink& link) {
    const TProcLinkPar& par = link.GetProcLinkPar();
    if (source) *source = par.source->GetName();
    if (destination) *destination = par.destination->GetName();
    return 0;
  });
}

std::string TQorDB_ProcLinkGetIlluminant(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, std::string(),
                  [](TProcLink& link) { return link.GetProcLinkPar().illuminant->GetName(); });
}

TQor::RenderingIntent TQorDB_ProcLinkGetCMatch(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetCMatch);
}

TQor::BlackGeneration TQorDB_ProcLinkGetBlackMap(LibraryHandle library, const char* product,
                                                 const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetBlackMap);
}

TQor::CmykPolicy TQorDB_ProcLinkGetCMYKPolicy(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetCMYKPolicy);
}

TQor::GamutMapping TQorDB_ProcLinkGetGamutMappingTechnique(LibraryHandle library, const char* product,
                                                           const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetGamutMappingTechnique);
}

std::shared_ptr<const TProcLinkGCRPar> TQorDB_ProcLinkGetGCRParam(LibraryHandle library, const char* product,
                                                                  const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetGCRParam);
}

bool TQorDB_ProcLinkGetBlackPointCompensation(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetBlackPointCompensation);
}

bool TQorDB_ProcLinkGetUseB2A(LibraryHandle library, const char* product, const char* name) {
  return Ask(library, product, name, &TProcLinkFac::GetUseB2A);
}

int TQorDB_ProcLinkGetUCPL(LibraryHandle library, const char* product, const char* name) {
  return WithLink(library, product, name, 0, [](TProcLink& link) { return link.GetProcLinkPar().ucpl; });
}

int TQorDB_ProcLinkSetUCPL(LibraryHandle library, const char* product, const char* name, int ucpl) {
  return WithLink(library, product, name, 1, [&](TProcLink& link) {
    link.SetUCPL(ucpl);
    return link.WriteEntry();
  });
}

bool TQorDB_ProcIsReferenced(LibraryHandle library, const char* name, TQor::ProcReferences* references) {
  return Exported(library, false, [&](TLibrary& tree) {
    const auto processes = tree.GetProcFac();
    return processes && processes->IsProcReferenced(View(name), references);
  });
}

int TQorDB_ProcLinkGCRParIsReferenced(LibraryHandle library, const char* set) {
  return WithFactory(library, 0, [&](TProcLinkFac& f) { return f.IsGCRParReferenced(View(set)) ? 1 : 0; });
}
