#pragma once

#include <memory>

#include "tqor/colour.h"
#include "tqor/export.h"
#include "tqor/rendering.h"
#include "tqor/strategy_options.h"

// What a colour strategy is set to: its processes and device link, its black, its curves and its policies.
//
// An ink that a job has beside those of the source process is a special ink here. What counts of the settings
// for these goes by how they are printed:
//
//   where inks are matched    by a link of their own, with all that is set for special inks; or by that of
//                             process inks, as mostly in Proofs, with what is set for these (see
//                             TQor_GetUseUnifiedDeviceLinkForProcessAndSpot)
//   where solids are matched  by tints of the solid. Classic strategies and Proofs take that from the profile
//                             of the destination, Orlend and Digital ones search for the nearest colour.
//
// Whatever is asked of an empty strategy gives the value in brackets, and sets what was to be filled to null,
// 0 or an empty text, unless told otherwise. Places for answers may be null. Functions that answer an int
// answer 0 when done and -1 when not. Texts that come back belong to the strategy and stay good until it
// changes; buffers for names hold 256 bytes.

class TColTransf;
class TProcLinkGCRPar;

// ---- from where to where ----

// The processes; null for one that is not set, or the default with `useDefaults`: the library's for the
// source, and the source for the destination.
TQOR_EXPORT int TQor_ColTransfGetSrcDstProfileNames(std::shared_ptr<TColTransf> strategy, const char** source,
                                                    const char** destination, bool useDefaults);
// Empty names stand for the same defaults. The update tells what becomes of the CMYK policies, and the level
// which inks with an option of their own are converted anew; more of them are when the press has other inks.
// `progress`, unless it is null, is told how many of them are done; its answer does not matter.
TQOR_EXPORT void TQor_ColTransfSetSrcDstProfiles(std::shared_ptr<TColTransf> strategy, const char* source,
                                                 const char* destination,
                                                 TQor::ColTransfRecalculateAdvItem level,
                                                 int (*progress)(void* context, int total, int done),
                                                 void* context, TQor::ColTransfProfileUpdateSettings update);
// The same processes, and how they are converted between. An empty strategy has the relative intent.
TQOR_EXPORT int TQor_ColTransfGetProfileInfo(std::shared_ptr<TColTransf> strategy, const char** source,
                                             const char** destination, const char** illuminant,
                                             TQor::RenderingIntent* intent,
                                             TQor::BlackGeneration* blackGeneration,
                                             TQor::GamutMapping* gamutMapping,
                                             TQor::GamutMapping* specialGamutMapping);

// The light that colours are compared under. Profiles, and most measured presses, are known under one alone:
// a warning tells when another one is set, and then no strategy can be saved, and no job begun, that converts
// between them. A light that the library lacks is refused; others are kept by their full name, so that "D65"
// stays "CIE Illuminant D65" when a measured light takes the short one.
TQOR_EXPORT const char* TQor_ColTransfGetIlluminantName(std::shared_ptr<TColTransf> strategy);  // (null)
TQOR_EXPORT int TQor_ColTransfSetIlluminantName(std::shared_ptr<TColTransf> strategy, const char* name);
// Any intent but the absolute one removes the substrate, too. Measured presses print by Perceptual and by
// Saturation as by the relative one. Solids that are matched are the same by any intent. An unknown one is
// refused.
TQOR_EXPORT void TQor_ColTransfSetRenderingIntent(std::shared_ptr<TColTransf> strategy,
                                                  TQor::RenderingIntent intent);
// An ink that everything is printed on in place of the paper. Without names there is none. Colours are then
// printed as by the absolute intent, which alone shows it, whatever the intent is. Solids that are matched
// keep their colour there. Where inks are matched, a spot ink that is known by one colour keeps it, too,
// while the substrate shines through a measured one, as paper does, as far as that ink is not opaque.
TQOR_EXPORT int TQor_ColTransfGetOverruleSubstrateColor(std::shared_ptr<TColTransf> strategy, char* book,
                                                        char* ink);
TQOR_EXPORT int TQor_ColTransfSetOverruleSubstrateColor(std::shared_ptr<TColTransf> strategy,
                                                        const char* book, const char* ink);

// Where the link for process inks comes from, its name and its product (FromSettings, with nothing written).
TQOR_EXPORT TQor::ColTransfDeviceLinkPolicy TQor_ColTransfGetDeviceLinkPolicy(
    std::shared_ptr<TColTransf> strategy, const char** link, const char** product);
// Takes the product first. A named link brings its settings; a warning tells of one that there is not. As
// long as it is named, all that is printed also keeps to its most ink, and leaves the inks free that it does;
// and what else is set for the colours of process inks, such as their black, the intent or clean colours,
// waits until it is named no more.
TQOR_EXPORT void TQor_ColTransfSetDeviceLinkPolicy(std::shared_ptr<TColTransf> strategy,
                                                   TQor::ColTransfDeviceLinkPolicy policy,
                                                   const char* product, const char* link);
// A refinement of that link, which can also be for spot colours. A warning tells of one that the library
// lacks: until it is there, jobs are converted without. Names of 200 bytes or more count as none. Proofs
// always refine both. Inks that are printed as tints of their solid, as by custom values and in Orlend and
// Digital strategies, stay as they are.
TQOR_EXPORT const char* TQor_ColTransfGetProcLinkRefinementFile(
    std::shared_ptr<TColTransf> strategy);  // (null)
TQOR_EXPORT int TQor_ColTransfSetProcLinkRefinementFile(std::shared_ptr<TColTransf> strategy,
                                                        const char* name);
TQOR_EXPORT bool TQor_ColTransfGetProcLinkRefinementSpotColors(
    std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT void TQor_ColTransfSetProcLinkRefinementSpotColors(std::shared_ptr<TColTransf> strategy,
                                                               bool refine);

// ---- black ----

// By SamePure, text in black alone is printed with black alone on every press, and other colours have as much
// black as in the source. By other values, further inks can lie under the text: where the black of the press
// is lighter than that of the source, and where the table of a profile has its own way, as it does by
// Separation without a set. Orlend strategies to measured presses of more than four inks begin with Maximum:
// choose SamePure there when text matters more than the deepest black.
//
// Measured presses print the same by Separation and by Maximum: with a set that smooths black where four inks
// may print, and without a set where more may.
TQOR_EXPORT void TQor_ColTransfSetBlackGeneration(std::shared_ptr<TColTransf> strategy,
                                                  TQor::BlackGeneration blackGeneration);
// Special inks that share a link with process inks have the black of these instead. Others have no black of
// their own to keep: all values but Maximum print as Separation. Solids that come from the table of a profile
// have the black of that.
TQOR_EXPORT TQor::BlackGeneration TQor_ColTransfGetSpecialBlackGeneration(
    std::shared_ptr<TColTransf> strategy);  // (Separation)
TQOR_EXPORT int TQor_ColTransfSetSpecialBlackGeneration(std::shared_ptr<TColTransf> strategy,
                                                        TQor::BlackGeneration blackGeneration);

// The black-generation sets; -1 for a name that the library lacks. An empty set stands for the default.
// Pictures without black of their own, as in RGB, want one such as "GCR medium" on a measured press: by the
// default their greys have black only where the other inks are at their end. By Maximum there is all the
// black that colours can have, and a set only limits the ink, as a warning tells: choose Separation to print
// by it.
TQOR_EXPORT int TQor_ColTransfGetProcessGCRName(std::shared_ptr<TColTransf> strategy, const char** name);
TQOR_EXPORT int TQor_ColTransfSetProcessGCRByName(std::shared_ptr<TColTransf> strategy, const char* name);
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ColTransfGetProcessGCRParam(
    std::shared_ptr<TColTransf> strategy);  // (empty)
TQOR_EXPORT int TQor_ColTransfSetProcessGCRParam(std::shared_ptr<TColTransf> strategy,
                                                 std::shared_ptr<const TProcLinkGCRPar> set);
// That for special inks counts where a link of their own prints them.
TQOR_EXPORT int TQor_ColTransfGetSpecialGCRName(std::shared_ptr<TColTransf> strategy, const char** name);
TQOR_EXPORT int TQor_ColTransfSetSpecialGCRByName(std::shared_ptr<TColTransf> strategy, const char* name);
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ColTransfGetSpecialGCRParam(
    std::shared_ptr<TColTransf> strategy);  // (empty)
TQOR_EXPORT int TQor_ColTransfSetSpecialGCRParam(std::shared_ptr<TColTransf> strategy,
                                                 std::shared_ptr<const TProcLinkGCRPar> set);

// Whether inks come from the profile's own table, where it has one, rather than from the inverse of its
// colours. That for special inks counts where a link of their own prints them. Where solids are matched, the
// table tells them in Classic strategies and Proofs, and in others this is only where the search begins.
TQOR_EXPORT bool TQor_ColTransfGetProcessUseB2A(std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT int TQor_ColTransfSetProcessUseB2A(std::shared_ptr<TColTransf> strategy, bool use);
TQOR_EXPORT bool TQor_ColTransfGetSpecialUseB2A(std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT int TQor_ColTransfSetSpecialUseB2A(std::shared_ptr<TColTransf> strategy, bool use);

TQOR_EXPORT bool TQor_ColTransfGetBlackPointCompensation(std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT void TQor_ColTransfSetBlackPointCompensation(std::shared_ptr<TColTransf> strategy, bool use);

// ---- dot-gain curves ----

// Of all inks without one of their own. A warning tells of one that the library lacks: no job begins without.
TQOR_EXPORT const char* TQor_ColTransfGetDefaultDGCName(std::shared_ptr<TColTransf> strategy);  // (null)
TQOR_EXPORT int TQor_ColTransfSetDefaultDGC(std::shared_ptr<TColTransf> strategy, const char* curve);
// Of single inks in a job. An ink with an empty curve has none, whatever the default.
TQOR_EXPORT int TQor_ColTransfGetNumberOfInkBasedDGCs(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfGetInkBasedDGC(std::shared_ptr<TColTransf> strategy, int index, char* book,
                                             char* ink, char* curve);
TQOR_EXPORT int TQor_ColTransfSetInkBasedDGC(std::shared_ptr<TColTransf> strategy, const char* book,
                                             const char* ink, const char* curve);
TQOR_EXPORT int TQor_ColTransfClearInkBasedDGCs(std::shared_ptr<TColTransf> strategy);
// Those of both that cannot be read. A host gives each name back with free(), and then the list; that is null
// when none is missing.
TQOR_EXPORT int TQor_ColTransfGetMissingDGCs(std::shared_ptr<TColTransf> strategy, int* count, char*** names);
// Whether images follow the measured tints of spot inks between the points of their tables. These lie so
// close that both print the same, within 1 of 255.
TQOR_EXPORT bool TQor_ColTransfGetUseOptimizedDGC(std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT void TQor_ColTransfSetUseOptimizedDGC(std::shared_ptr<TColTransf> strategy, bool use);
// Of single printed inks. The refinement of the press corrects what comes out of them. A warning tells of an
// ink that the strategy doesn't print: its curve changes nothing until it does.
TQOR_EXPORT int TQor_ColTransfGetNumberOfTuningCurves(std::shared_ptr<TColTransf> strategy);  // (0)
TQOR_EXPORT int TQor_ColTransfGetTuningCurve(std::shared_ptr<TColTransf> strategy, int index, char* book,
                                             char* ink, char* curve);
TQOR_EXPORT int TQor_ColTransfSetTuningCurve(std::shared_ptr<TColTransf> strategy, const char* book,
                                             const char* ink, const char* curve);
TQOR_EXPORT int TQor_ColTransfClearTuningCurves(std::shared_ptr<TColTransf> strategy);

// ---- policies ----

// For process inks and special ones. The tolerance is that of special inks; process inks take none, and stay
// as they are by the policy WithinTolerance. Special inks follow theirs on measured presses alone: profiles
// of more than four inks print them with all that are free. With another policy or tolerance for special inks
// the strategy chooses all black anew, as for another press: set that afterwards.
//
// A press that is measured anew may have more or fewer inks. Policies and black that the strategy chose
// itself then are as in a new one, and others stay. One that is set to what the strategy chooses counts as
// its choice.
TQOR_EXPORT void TQor_ColTransfGetCMYKPolicy(std::shared_ptr<TColTransf> strategy, TQor::CmykPolicy* process,
                                             TQor::CmykPolicy* special, double* tolerance);
TQOR_EXPORT void TQor_ColTransfSetCMYKPolicy(std::shared_ptr<TColTransf> strategy, TQor::CmykPolicy process,
                                             TQor::CmykPolicy special, double tolerance);
// What is printed for colours beyond the inks. The table of a profile has its own way, whatever is set. That
// for special inks counts where a link of their own prints them, and for the solids that Classic strategies
// and Proofs match, which then come from the inverse of a profile, too.
TQOR_EXPORT void TQor_ColTransfSetGamutMappingTechnique(std::shared_ptr<TColTransf> strategy,
                                                        TQor::GamutMapping gamutMapping);
TQOR_EXPORT void TQor_ColTransfSetGamutMappingTechniqueForSpecialInk(std::shared_ptr<TColTransf> strategy,
                                                                     TQor::GamutMapping gamutMapping);
// The most ink of a job, in percent of one solid; 0 for any amount, and less is refused (0). It holds for all
// inks of the destination together, whatever prints them: process inks, spot inks and solids with custom
// values, also one over the other. Double strikes count, and keep their amount. Extra output inks neither
// count nor change: varnish, or a white under the colours, is to leave these as they are. So is the plate of
// a brand colour that is kept: where it lies over the others, a limit that is lower by its amount makes room
// for it, such as 200 for one solid on a press that takes 300.
TQOR_EXPORT int TQor_ColTransfGetMaxCoverage(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT void TQor_ColTransfSetMaxCoverage(std::shared_ptr<TColTransf> strategy, int percent);
// Whether process inks, too, take a unified device link.
TQOR_EXPORT bool TQor_ColTransfGetForceUseUnifiedDeviceLinksForProcess(
    std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT void TQor_ColTransfSetForceUseUnifiedDeviceLinksForProcess(std::shared_ptr<TColTransf> strategy,
                                                                       bool force);

// By which inks are found for single colours: special inks that share a link with process inks, and the
// solids that Orlend and Digital strategies match. By CIE2000, colours beyond the press keep their lightness
// and lose chroma instead, which people see less.
TQOR_EXPORT TQor::DifferenceFunction TQor_ColTransfGetDifferenceFunction(
    std::shared_ptr<TColTransf> strategy);  // (CIE1976)
TQOR_EXPORT int TQor_ColTransfSetDifferenceFunction(std::shared_ptr<TColTransf> strategy,
                                                    TQor::DifferenceFunction function);
// Brand colours that are measured on the sheet want Solids. By Inks, with which Classic strategies and Proofs
// begin, they follow the paper, and miss by up to 7 (CIE1976) on usual ones. White ink that is lighter than
// the paper of the press shows that bare, either way. With a black preset, Digital strategies leave solids to
// the device link, and so do Proofs whose press finds other inks for them: a warning of the job tells.
TQOR_EXPORT void TQor_ColTransfGetInksOrSolidsMatch(std::shared_ptr<TColTransf> strategy,
                                                    TQor::ColTransfMatch* match);
TQOR_EXPORT void TQor_ColTransfSetInksOrSolidsMatch(std::shared_ptr<TColTransf> strategy,
                                                    TQor::ColTransfMatch match);
// How measured spot inks print over each other and over process inks, unless their solids are matched.
// Gravure is as Classic unless they share a link with process inks.
TQOR_EXPORT void TQor_ColTransfGetOverprintModel(std::shared_ptr<TColTransf> strategy,
                                                 TQor::OverprintModel* model);
TQOR_EXPORT void TQor_ColTransfSetOverprintModel(std::shared_ptr<TColTransf> strategy,
                                                 TQor::OverprintModel model);
// The colour difference up to which the paper that a spot ink was measured on counts as that of the source,
// in whole numbers; below 1 it is the default (-1). It matters where they share a link with process inks.
TQOR_EXPORT double TQor_ColTransfGetMaxBackgroundDeltaEThreshold(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT void TQor_ColTransfSetMaxBackgroundDeltaEThreshold(std::shared_ptr<TColTransf> strategy,
                                                               double deltaE);
// What the tints of spot inks in Proofs look like. They are always those of the ink on a substrate, and where
// the link prints the solid with quite other inks than the strategy finds for that colour alone.
TQOR_EXPORT TQor::UnprofiledInksTintBehavior TQor_ColTransfGetUnprofiledInksTintBehavior(
    std::shared_ptr<TColTransf> strategy);  // (OfInk)
TQOR_EXPORT void TQor_ColTransfSetUnprofiledInksTintBehavior(std::shared_ptr<TColTransf> strategy,
                                                             TQor::UnprofiledInksTintBehavior behavior);
// Whether tints look even of spot inks that are printed as tints of their solid, as by custom values or in a
// strategy that matches solids.
TQOR_EXPORT bool TQor_ColtransfGetLinearizeSpotColors(std::shared_ptr<TColTransf> strategy);  // (false)
TQOR_EXPORT int TQor_ColtransfSetLinearizeSpotColors(std::shared_ptr<TColTransf> strategy, bool linearize);

// Whether TQor_ColTransfFindBestInkSet compares inks that hide others, and inks that no book has, for an
// Orlend strategy: 0 for no (0). Jobs convert them all the same.
TQOR_EXPORT int TQor_ColTransfGetConvertOpaqueInks(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT int TQor_ColTransfSetConvertOpaqueInks(std::shared_ptr<TColTransf> strategy, int convert);
TQOR_EXPORT int TQor_ColTransfGetConvertUnregisteredInks(std::shared_ptr<TColTransf> strategy);
TQOR_EXPORT int TQor_ColTransfSetConvertUnregisteredInks(std::shared_ptr<TColTransf> strategy, int convert);
