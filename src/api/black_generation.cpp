/*
 * Turns numbers of the host into sets for black generation, reads them back, and keeps them by
 * name in the store of a library. A set is made only after its numbers have been checked, and is
 * handed out as a shared handle to a const object. Making a set does not store it: that takes a
 * call to add it, or the function that does both. Writing the store out is a further call, for all
 * sets at once.
 */
#include "tqor/black_generation.h"

#include <algorithm>
#include <cstdlib>
#include <initializer_list>
#include <new>
#include <span>

#include "api/exported_store.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "platform/curves/mavel.h"
#include "platform/numeric/finite.h"

namespace {

using Classic = TProcLinkGCRParClassic;
using SetHandle = std::shared_ptr<const TProcLinkGCRPar>;

// The second argument of each call is the answer for when there is no store to work on. The lambda
// runs only with a store at hand.
constexpr InStore<&TLibrary::GetGCRParFac> WithSets;

// A block that the host gives back with free().
double* BlockOf(std::span<const double> numbers) {
  // The size is in bytes, not in elements: four doubles of 8 bytes ask for 32.
  auto* const block = static_cast<double*>(std::malloc(numbers.size_bytes()));
  if (!block) throw std::bad_alloc();
  std::ranges::copy(numbers, block);
  return block;
}

// What is no number would print no ink, or other ink than the same set once it is stored.
bool AreNumbers(std::initializer_list<std::span<const double>> values) {
  // One bad number in one span rejects the whole set. Callers pass all numbers of a set in one
  // call, so a set with several bad ones is reported once.
  if (std::ranges::all_of(values, AllFinite)) return true;
  error_mess_fl("A set for the generation of black is made of numbers.");
  return false;
}

// Both list functions end here, so the count and the list come from the same vector.
char** ListForHost(const std::vector<std::string>& names, int* count) {
  Write(count, static_cast<int>(names.size()));
  return MavelMakeNameList(names);
}

}  // namespace

// The three pointers carry no lengths. The host must give at least as many doubles for each as the
// array of that name in Classic::Values holds. A null one gives a null set.
SetHandle TQor_ProcLinkGCRParNew(const char* name, double strength, double start, double maxK,
                                 double ucrSelection, const double* keep, const double* breaks,
                                 const double* endCMY, int smoothBlack, int singleColorBlack) {
  return Guarded(SetHandle(), [&] {
    if (!keep || !breaks || !endCMY) return SetHandle();
    Classic::Values values{.strength = strength, .start = start, .maxK = maxK, .ucrSelection = ucrSelection};
    std::ranges::copy_n(keep, values.keep.size(), values.keep.begin());
    std::ranges::copy_n(breaks, values.breaks.size(), values.breaks.begin());
    std::ranges::copy_n(endCMY, values.endCMY.size(), values.endCMY.begin());
    // Gathers the single numbers so that one check covers them and the three arrays. It comes
    // before the set is made, because a const set cannot be corrected through its handle.
    const double single[] = {strength, start, maxK, ucrSelection};
    if (!AreNumbers({single, values.keep, values.breaks, values.endCMY})) return SetHandle();
    // Any int but 0 switches a flag on: 2 and -1 count like 1.
    const GCRFlags flags{.smoothBlack = smoothBlack != 0, .singleColorBlack = singleColorBlack != 0};
    return SetHandle(std::make_shared<Classic>(std::string(View(name)), values, flags));
  });
}

// The set is not in a library yet. TQor_ProcLinkGCRParAddDB puts it there, and needs it to have a
// name.
SetHandle TQor_ProcLinkGCRParNewInkSaving(const char* name, TQor::BlackGenMode mode, double tac, double start,
                                          double maxK, double range) {
  return Guarded(SetHandle(), [&] {
    const double numbers[] = {tac, start, maxK, range};
    if (!AreNumbers({numbers})) return SetHandle();
    const TProcLinkGCRParInkSave::Values values{
        .mode = mode, .start = start, .maxK = maxK, .range = range, .tac = tac};
    return SetHandle(std::make_shared<TProcLinkGCRParInkSave>(std::string(View(name)), values));
  });
}

// 0 has two meanings: there is no set, or there is one that is not empty.
int TQor_ProcLinkGCRParIsEmpty(SetHandle set) { return set && set->IsEmpty(); }

int TQor_ProcLinkGCRParGetValues(SetHandle set, double* strength, double* start, double* maxK,
                                 double* ucrSelection, double** keep, double** breaks, double** endCMY,
                                 int* singleColorBlack) {
  // All eight are required, since the lambda writes through them without another look.
  const bool areGiven =
      AreGiven({strength, start, maxK, ucrSelection, keep, breaks, endCMY, singleColorBlack});
  return Exported(areGiven ? set : nullptr, -1, [&](const TProcLinkGCRPar& found) {
    const auto* const classic = dynamic_cast<const Classic*>(&found);
    // Only a Classic set has these values. Another kind is refused with -1, unless it is empty:
    // then the values of a default-made Classic stand for it.
    if (!classic && !found.IsEmpty()) return -1;
    const Classic::Values values = classic ? classic->GetValues() : Classic::Values();
    *strength = values.strength;
    *start = values.start;
    *maxK = values.maxK;
    *ucrSelection = values.ucrSelection;
    *keep = BlockOf(values.keep);
    *breaks = BlockOf(values.breaks);
    *endCMY = BlockOf(values.endCMY);
    *singleColorBlack = found.GetSingleColorBlack();
    return 0;
  });
}

// The host gets the set only when the store has taken it. When Add refuses, the handle here is the
// last one, and the set is gone with it.
SetHandle TQor_ProcLinkGCRParDBNew(LibraryHandle library, const char* name, double strength, double start,
                                   double maxK, double ucrSelection, const double* keep, const double* breaks,
                                   const double* endCMY, int smoothBlack, int singleColorBlack) {
  return WithSets(library, SetHandle(), [&](TProcLinkGCRParFac& sets) {
    const SetHandle set = TQor_ProcLinkGCRParNew(name, strength, start, maxK, ucrSelection, keep, breaks,
                                                 endCMY, smoothBlack, singleColorBlack);
    return sets.Add(set) ? set : SetHandle();
  });
}

int TQor_ProcLinkGCRParAddDB(LibraryHandle library, SetHandle set) {
  return WithSets(library, 1, [&](TProcLinkGCRParFac& sets) {
    // 1 means that there was nothing to add, -1 that the store refused the set. A set without a
    // name is turned away because the store is searched by name.
    if (!set || set->GetName().empty()) return 1;
    return sets.Add(set) ? 0 : -1;
  });
}

SetHandle TQor_ProcLinkGCRParFind(LibraryHandle library, const char* name) {
  return WithSets(library, SetHandle(),
                  [&](const TProcLinkGCRParFac& sets) { return sets.Find(View(name)); });
}

int TQor_ProcLinkGCRParDBGetValues(LibraryHandle library, const char* name, double* strength, double* start,
                                   double* maxK, double* ucrSelection, double** keep, double** breaks,
                                   double** endCMY, int* singleColorBlack) {
  // The cast gives null for an unknown name and for a set that is not Classic, and both end in -1.
  // So an empty set of another kind has no values here, though TQor_ProcLinkGCRParGetValues
  // answers defaults when it gets the handle itself.
  const auto classic = std::dynamic_pointer_cast<const Classic>(TQor_ProcLinkGCRParFind(library, name));
  return TQor_ProcLinkGCRParGetValues(classic, strength, start, maxK, ucrSelection, keep, breaks, endCMY,
                                      singleColorBlack);
}

int TQor_ProcLinkGCRParRemove(LibraryHandle library, const char* name) {
  // Failure is 1 here and in saving, not the -1 of a refused Add.
  return WithSets(library, 1, [&](TProcLinkGCRParFac& sets) { return sets.Remove(View(name)) ? 0 : 1; });
}

int TQor_ProcLinkGCRParSave(LibraryHandle library) {
  return WithSets(library, 1, [](TProcLinkGCRParFac& sets) { return sets.SaveAll() ? 0 : 1; });
}

char** TQor_ProcLinkGCRParList(LibraryHandle library, int* count) {
  // The cast gives the fallback the type of the answer, which a bare nullptr does not have.
  return WithSets(library, static_cast<char**>(nullptr),
                  [&](const TProcLinkGCRParFac& sets) { return ListForHost(sets.ListNames(), count); });
}

char** TQor_ProcLinkGCRParListNoSingleColorBlack(LibraryHandle library, int* count) {
  return WithSets(library, static_cast<char**>(nullptr), [&](const TProcLinkGCRParFac& sets) {
    return ListForHost(sets.ListNamesNoSingleColorBlack(), count);
  });
}
