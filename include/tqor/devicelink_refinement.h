#pragma once

#include <memory>

#include "tqor/inkset.h"
#include "tqor/library.h"

// Refinements of device links: small corrections of what a link prints, for 14 regions of colour, from light
// over the hues to dark. The settings of a link or a strategy name a stored one.
//
// Whatever is asked of an empty library or refinement gives the value in brackets; functions that answer an
// int answer 0 when done and -1 when not, unless told otherwise. Refinements don't change.

class TProcLink;
class TProcLinkRefinement;

// ---- making them (an empty one) ----

// For the inks of a set, at least four. A correction is how much ink more or less the region gets, in percent
// of the solid: 14 of them for each ink, ink by ink; null for none.
TQOR_EXPORT std::shared_ptr<TProcLinkRefinement> TQor_ProcLinkRefinementNew(
    std::shared_ptr<TQorLibrary> library, TQor::InkSet inkSet, const int* corrections);
// From a file of another program, for four inks. It is not stored.
TQOR_EXPORT std::shared_ptr<TProcLinkRefinement> TQor_ProcLinkRefinementImport(
    std::shared_ptr<TQorLibrary> library, const char* file);
// The stored one of that name.
TQOR_EXPORT std::shared_ptr<TProcLinkRefinement> TQor_ProcLinkRefinementDBNew(
    std::shared_ptr<TQorLibrary> library, const char* name);

// ---- storing ----

// In place of another one of that name.
TQOR_EXPORT int TQor_ProcLinkRefinementSave(std::shared_ptr<TQorLibrary> library,
                                            std::shared_ptr<const TProcLinkRefinement> refinement,
                                            const char* name);
// No strategy and no stored device link may use it.
TQOR_EXPORT int TQor_ProcLinkRefinementRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// The names of those for four inks (null), and how many there are. Lists stay for the life of the program.
TQOR_EXPORT const char* const* TQor_ProcLinkRefinementListAll(std::shared_ptr<TQorLibrary> library,
                                                              int* count);
// Those for the inks of a set, or of all for Unknown.
TQOR_EXPORT const char* const* TQor_ProcLinkRefinementListForInkSet(std::shared_ptr<TQorLibrary> library,
                                                                    TQor::InkSet inkSet, int* count);

// ---- what they correct ----

TQOR_EXPORT int TQor_ProcLinkRefinementGetNrChannels(std::shared_ptr<const TProcLinkRefinement> refinement);
TQOR_EXPORT int TQor_ProcLinkRefinementGetNrRegions(std::shared_ptr<const TProcLinkRefinement> refinement);
// Empty for an unknown region ("").
TQOR_EXPORT const char* TQor_ProcLinkRefinementGetNameOfRegion(
    std::shared_ptr<const TProcLinkRefinement> refinement, int region);
// To show it with: red, green and blue from 0 to 255. White for an unknown region.
TQOR_EXPORT int TQor_ProcLinkRefinementGetRGBOfRegion(std::shared_ptr<const TProcLinkRefinement> refinement,
                                                      int region, int* rgb);
// How much a colour, in percent of each ink, belongs to each of the 14 regions, in percent.
TQOR_EXPORT int TQor_ProcLinkRefinementGetRegionsOfColor(
    std::shared_ptr<const TProcLinkRefinement> refinement, const unsigned char* colour,
    unsigned char* regions);
// The corrections it was made with (null); null for none. They live as long as the refinement.
TQOR_EXPORT const int* TQor_ProcLinkRefinementGetUpdateMatrix(
    std::shared_ptr<const TProcLinkRefinement> refinement);

// A link that corrects what the given one prints: from the inks of its destination to the same inks, with 0
// for none. Empty when the library doesn't know the given link, and for a refinement of other inks.
TQOR_EXPORT std::shared_ptr<TProcLink> TQor_ProcLinkRefinementCreateProcLink(
    const TProcLink* link, std::shared_ptr<const TProcLinkRefinement> refinement);
