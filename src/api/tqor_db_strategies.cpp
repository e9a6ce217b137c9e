/*
 * Looks up, lists and deletes the colour strategies of a library for callers outside it. Each
 * function passes a small question to Ask, directly or through ListFor, and Ask runs it inside
 * Exported on the strategy store of the library's tree. The functions keep no state of their own.
 * Each names the answer to give when the tree has no store, so that answer can look the same as a
 * real one, such as an empty list.
 */
#include "api/exported.h"
#include "api/exported_strategy.h"
#include "tqor/tqor_db.h"

// The colour strategies of a library, by name.

using TQor::ColTransfType;

using LibraryHandle = std::shared_ptr<TQorLibrary>;
using Names = std::vector<std::string>;

namespace {

// Asks the store, which also knows what stands for an unknown strategy.
template <class Result, class Question>
Result Ask(const LibraryHandle& library, Result otherwise, Question&& question) {
  // The fallback goes to Exported as well as to the lambda, so both levels answer with the same
  // value.
  return Exported(library, otherwise, [&](TLibrary& tree) {
    // Held in a local so that the store stays reachable while the question runs on it.
    const auto strategies = tree.GetColTransfFac();
    return strategies ? question(*strategies) : otherwise;
  });
}

// For the lists that depend on one resource name only. The list is chosen by a pointer to a const
// member of the store, so a new one of this shape needs no lambda of its own.
Names ListFor(const LibraryHandle& library, Names (TColTransfFac::*list)(std::string_view) const,
              const char* resource) {
  return Ask(library, Names(), [&](TColTransfFac& strategies) { return (strategies.*list)(View(resource)); });
}

// Gives the flag of the exported functions the enum that the store takes. Only these two choices
// can come from a flag; strategies that do have issues are listed by a function of their own.
TColTransfFac::IntegrityIssues ToIssues(bool areExcluded) {
  using enum TColTransfFac::IntegrityIssues;
  return areExcluded ? excluded : ignored;
}

}  // namespace

// ---- one strategy ----

ColTransfType TQorDB_ColTransfGetType(LibraryHandle library, const char* name) {
  return Ask(library, ColTransfType::Unknown, [&](TColTransfFac& s) { return s.GetType(View(name)); });
}

bool TQorDB_ColTransfGetIsWriteProtected(LibraryHandle library, const char* name) {
  return Ask(library, false, [&](TColTransfFac& s) { return s.IsWriteProtected(View(name)); });
}

std::int64_t TQorDB_ColTransfGetLastModificationDate(LibraryHandle library, const char* name) {
  // Without a store the date is -1, so test for that before using it as a time.
  return Ask(library, std::int64_t{-1},
             [&](TColTransfFac& s) { return s.GetLastModificationDate(View(name)); });
}

int TQorDB_ColTransfGetRequiredEngineVersion(LibraryHandle library, const char* name) {
  return Ask(library, -1, [&](TColTransfFac& s) { return s.GetRequiredEngineVersion(View(name)); });
}

int TQorDB_ColTransfRemove(LibraryHandle library, const char* name) {
  // -1 also stands for a library without a store; other results are those of DeleteColTransf,
  // passed on as they are.
  return Ask(library, -1, [&](TColTransfFac& s) { return s.DeleteColTransf(View(name)); });
}

// ---- lists ----

Names TQorDB_ColTransfList(LibraryHandle library, int inks, bool countsMcInks, const char* source,
                           const char* destination, int engineVersion, ColTransfType type,
                           TQor::InkSet inkSet, bool excludeIntegrityIssues) {
  return Ask(library, Names(), [&](TColTransfFac& s) {
    return s.List(MakeCriteria(inks, countsMcInks, source, destination, engineVersion, type, inkSet),
                  ToIssues(excludeIntegrityIssues));
  });
}

Names TQorDB_ColTransfListAll(LibraryHandle library, ColTransfType type, bool excludeIntegrityIssues) {
  return Ask(library, Names(),
             [&](TColTransfFac& s) { return s.ListAll(type, ToIssues(excludeIntegrityIssues)); });
}

Names TQorDB_ColTransfListAllWithIntegrityIssues(LibraryHandle library, ColTransfType type) {
  return Ask(library, Names(), [&](TColTransfFac& s) { return s.ListAllWithIntegrityIssues(type); });
}

Names TQorDB_ColTransfListForProfile(LibraryHandle library, const char* process) {
  return ListFor(library, &TColTransfFac::ListForProfile, process);
}

Names TQorDB_ColTransfListForDstProcess(LibraryHandle library, const char* process) {
  return ListFor(library, &TColTransfFac::ListForDstProcess, process);
}

Names TQorDB_ColTransfListForPL(LibraryHandle library, const char* product, const char* link) {
  return Ask(library, Names(), [&](TColTransfFac& s) { return s.ListForPL(View(product), View(link)); });
}

Names TQorDB_ColTransfListForGCRPar(LibraryHandle library, const char* set) {
  return ListFor(library, &TColTransfFac::ListForGCRPar, set);
}

Names TQorDB_ColTransfListForDGC(LibraryHandle library, const char* curve) {
  return ListFor(library, &TColTransfFac::ListForDGC, curve);
}

bool TQorDB_ColTransfProcLinkRefinementFileIsReferenced(LibraryHandle library, const char* refinement) {
  // False also when the library has no store, because the list is empty then too. It is no proof
  // that the file can be deleted.
  return !ListFor(library, &TColTransfFac::ListForProcLinkRefinementFile, refinement).empty();
}

Names TQorDB_ColTransfListForInk(LibraryHandle library, const TQor::InkInfo& ink) {
  return Ask(library, Names(), [&](TColTransfFac& s) { return s.ListForInk(ink, WithProcessInks::yes); });
}

Names TQorDB_ColTransfListForReferencedInk(LibraryHandle library, const char* ink, const char* book) {
  return Ask(library, Names(), [&](TColTransfFac& s) {
    // The braces build the ink with its book first, the reverse of the parameter order. Both are
    // strings, so swapping them would still compile.
    return s.ListForInk({book, ink}, WithProcessInks::no);
  });
}

Names TQorDB_ColTransfListForInkBook(LibraryHandle library, const char* book) {
  return Ask(library, Names(),
             [&](TColTransfFac& s) { return s.ListForInkBook(View(book), WithProcessInks::no); });
}
