#pragma once

#include <memory>

#include "tqor/library.h"
#include "tqor/rendering.h"

// Black-generation sets: how a device link makes black. All values that mean an amount of ink are reversed: 1
// for no ink and 0 for solid. Values beyond their range count as the nearest within.
//
// Every library has ready sets. "GCR medium" is the one to begin with: on a measured press it lets black hold
// the greys from a lightness of about 65 on. "GCR light" leaves them longer to the other inks, "GCR strong"
// and "Ink saving" less long. All take up to 300 percent of the four inks together, and those with " 260"
// behind their name 260.
//
// A library holds sets by name, in any letter case; one that it stores takes the place of a ready one.
// Whatever is asked of an empty set or library gives the value in brackets. A host gives back lists and
// arrays with free(), one call for each.

class TProcLinkGCRPar;

// On a press of more than four inks black takes the place of cyan, magenta and yellow. These also print what
// is left of a colour beside the black of a set or of the source, and further inks join them only for what
// they don't reach, or reach with too much ink. Those that the own table of a profile prints stay. Everything
// that a link prints keeps to the most black, and to the most ink of all together; lines and text in black
// alone may keep theirs, and black with traces of other inks a part of it.

// Replaces the grey of the other inks by black. Greys are told by the amount that each of the four inks has
// where all have the same. The numbers in brackets are those of "GCR medium", to begin with.
//
//   start         the grey from which black comes in (0.8, that is from 20 percent on)
//   strength      how much black there is for that part of a grey which is beyond the start (0.9)
//   keep          the grey from which black grows faster, straight to its most (0.6)
//   breaks        the grey that has the most black (0.13)
//   maxK          the most black that there is beside other inks (0)
//   endCMY        what each of cyan, magenta and yellow has beside the most black. These four together are
//                 the most ink on a spot; 0 as the first value sets no limit (0.334, for 300 percent)
//   ucrSelection  how far colours have the black of a grey as light: with 0 only near the greys, with 10,000
//                 nearly up to the purest ones, which get no more than what darkens them (5000)
//   smoothBlack   1 lets black begin early where the darkest colours need much, and keeps those that the
//                 press can't print so dark from looking coloured (0)
//   singleColorBlack  changes nothing that is printed; lists can leave such sets out (0)
//
// `keep` and `breaks` have four values, of which the first counts; `endCMY` has three.
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcLinkGCRParNew(
    const char* name, double strength, double start, double maxK, double ucrSelection, const double* keep,
    const double* breaks, const double* endCMY, int smoothBlack, int singleColorBlack);
// Saves ink in pages that are separated already: what cyan, magenta and yellow have in common becomes black,
// and the colour stays. For other pictures the ready set "Ink saving" has steadier plates. The mode tells
// where: 0 everywhere, 1 in light colours, 2 in greys. Begin with a `start` of 0.5, from which amount of grey
// on, and with a `maxK` of 0.05, the most black. `range`, from 0 to 1, saves more in the modes 0 and 1, and
// reaches farther from the greys in 2; 0.5 is the ordinary one. `tac` is the total area coverage of four
// inks: 0.25 allows 300 percent, 0 any amount, and 1 none at all, which makes no profile. Black is always
// smoothed.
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

// Adds a new set to the library, under a name that is free or that of a ready one (empty).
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
// 0, or 1 for an unknown name. Sets that came with the library stay all the same, and a ready one counts
// again when the one that took its place is gone (1).
TQOR_EXPORT int TQor_ProcLinkGCRParRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// Writes what was added and removed. 0 when done, else 1 (1).
TQOR_EXPORT int TQor_ProcLinkGCRParSave(std::shared_ptr<TQorLibrary> library);

// All names, ended by null; those that came with the library come first (null).
TQOR_EXPORT char** TQor_ProcLinkGCRParList(std::shared_ptr<TQorLibrary> library, int* count);
// Without those that are made with singleColorBlack (null).
TQOR_EXPORT char** TQor_ProcLinkGCRParListNoSingleColorBlack(std::shared_ptr<TQorLibrary> library,
                                                             int* count);
