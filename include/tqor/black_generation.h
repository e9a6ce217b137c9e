#pragma once

#include <memory>

#include "tqor/library.h"
#include "tqor/rendering.h"

// Black-generation sets: how a device link makes black. All values that mean an amount of ink are reversed: 1
// for no ink and 0 for solid. Values beyond their range count as the nearest within.
//
// A library holds sets by name, in any letter case. Whatever is asked of an empty set or library gives the
// value in brackets. A host gives back lists and arrays with free(), one call for each.

class TProcLinkGCRPar;

// On a press of more than four inks black takes the place of cyan, magenta and yellow. These also print what
// is left of a colour beside the black of a set or of the source, and further inks join them only for what
// they don't reach, or reach with too much ink. Those that the own table of a profile prints stay. Everything
// that a link prints keeps to the most black, and to the most ink of all together; lines and text in black
// alone may keep theirs, and black with traces of other inks a part of it.

// Replaces the grey of the other inks by black. `keep` and `breaks` have four values, `endCMY` has three.
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcLinkGCRParNew(
    const char* name, double strength, double start, double maxK, double ucrSelection, const double* keep,
    const double* breaks, const double* endCMY, int smoothBlack, int singleColorBlack);
// Saves ink. `tac` is the total area coverage of four inks: 0.25 allows 300 percent, 0 any amount, and 1 none
// at all, which makes no profile. Black is always smoothed.
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcLinkGCRParNewInkSaving(const char* name,
                                                                                   TQor::BlackGenMode mode,
                                                                                   double tac, double start,
                                                                                   double maxK, double range);

// 1 when it makes no black of its own, else 0 (0).
TQOR_EXPORT int TQor_ProcLinkGCRParIsEmpty(std::shared_ptr<const TProcLinkGCRPar> set);
// The values that TQor_ProcLinkGCRParNew takes; those of an empty set are 0. 0, or -1 with nothing written
// for a set that saves ink (-1).
TQOR_EXPORT int TQor_ProcLinkGCRParGetValues(std::shared_ptr<const TProcLinkGCRPar> set, double* strength,
                                             double* start, double* maxK, double* ucrSelection, double** keep,
                                             double** breaks, double** endCMY, int* singleColorBlack);

// ---- the sets of a library ----

// Adds a new set to the library, under a name that is free (empty).
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcLinkGCRParDBNew(
    std::shared_ptr<TQorLibrary> library, const char* name, double strength, double start, double maxK,
    double ucrSelection, const double* keep, const double* breaks, const double* endCMY, int smoothBlack,
    int singleColorBlack);
// 0 when done, 1 for a set without a name, and -1 when its name is taken (1).
TQOR_EXPORT int TQor_ProcLinkGCRParAddDB(std::shared_ptr<TQorLibrary> library,
                                         std::shared_ptr<const TProcLinkGCRPar> set);
// Empty for an unknown name (empty).
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcLinkGCRParFind(
    std::shared_ptr<TQorLibrary> library, const char* name);
// As TQor_ProcLinkGCRParGetValues. -1 also for an unknown name (-1).
TQOR_EXPORT int TQor_ProcLinkGCRParDBGetValues(std::shared_ptr<TQorLibrary> library, const char* name,
                                               double* strength, double* start, double* maxK,
                                               double* ucrSelection, double** keep, double** breaks,
                                               double** endCMY, int* singleColorBlack);
// 0, or 1 for an unknown name. Sets that came with the library stay all the same (1).
TQOR_EXPORT int TQor_ProcLinkGCRParRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// Writes what was added and removed. 0 when done, else 1 (1).
TQOR_EXPORT int TQor_ProcLinkGCRParSave(std::shared_ptr<TQorLibrary> library);

// All names, ended by null; those that came with the library come first (null).
TQOR_EXPORT char** TQor_ProcLinkGCRParList(std::shared_ptr<TQorLibrary> library, int* count);
// Without those that are made with singleColorBlack (null).
TQOR_EXPORT char** TQor_ProcLinkGCRParListNoSingleColorBlack(std::shared_ptr<TQorLibrary> library,
                                                             int* count);
