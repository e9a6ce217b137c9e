#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/inkinfo.h"
#include "tqor/library.h"
#include "tqor/rendering.h"

// Processes: printing conditions and devices, and the conversion of colours through them.
//
// Device values are 1.0 for no ink and 0.0 for solid, one for each ink, in most functions of the engine.
// Three count otherwise: TQor_ProcMatchLab and changed items of strategies in percent of ink, the answers of
// TQor_ColTransfFindBestInkSet in shares with 1.0 for solid, and images in bytes, mostly from 0 for no ink to
// 255. XYZ runs from 0 to 100. Colours stand
// one after the other. Texts are UTF-8; those that come back belong to the process and stay good until it
// changes. Whatever is asked of an empty process or library gives the value in brackets; functions that
// answer an int answer 0 when done and -1 when not, unless told otherwise.

class TProc;
class TCgats;
class TInk;
class TProcLinkGCRPar;

// ---- finding and making processes (an empty one) ----

// The process of that name in the library.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcDBNew(std::shared_ptr<TQorLibrary> library, const char* name);
// XYZ and Lab as device values, under the daylight of that temperature.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcXYZNew(std::shared_ptr<TQorLibrary> library, double kelvin);
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcLabNew(std::shared_ptr<TQorLibrary> library, double kelvin);

// Prints the inks one over the other. The process can be an existing one with the same inks, or some inks of
// the process of that name, unless it is to be always new; it tells its name in the buffer. The illuminant is
// for inks whose colour holds in one light; null means the library's default. A process of more than 64 inks
// tells colours, but finds no inks for them, and can't be saved.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNew(
    std::shared_ptr<TQorLibrary> library, const std::vector<std::shared_ptr<TInk>>& inks, int blackInk,
    const char* name, char* buffer = nullptr, int bufferSize = 0, const TIlluminant* illuminant = nullptr,
    TQor::OverprintModel overprintModel = TQor::OverprintModel::Classic);
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNew(std::shared_ptr<TQorLibrary> library,
                                                const std::vector<std::shared_ptr<TInk>>& inks, int blackInk,
                                                const char* name, char* buffer, int bufferSize,
                                                const TIlluminant* illuminant, bool alwaysNew);
// Prints spot inks together with the process of that name, whose inks may be among them. The background is
// the ink that covers the whole paper, or null. An ink known by one colour prints that very colour on the
// sheet, whatever its paper, as by strategies that match solids or go by the absolute intent. The process
// tells colours, but finds no inks for them, and can't be saved.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcUnifiedNew(
    std::shared_ptr<TQorLibrary> library, const std::vector<std::shared_ptr<TInk>>& inks,
    const char* baseProcess, int blackInk, const char* name, const TIlluminant* illuminant = nullptr,
    std::shared_ptr<TInk> background = {}, int unused = 0,
    TQor::OverprintModel inkModel = TQor::OverprintModel::Classic);
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewForInkSet(std::shared_ptr<TQorLibrary> library,
                                                         TQor::InkSet set);
// The process of the same name as it prints on that ink, which covers the whole paper; without one on its own
// paper. It can't be saved or exported, but an ICC profile of it can.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcCopyWithBackground(const std::shared_ptr<TProc>& proc,
                                                               std::shared_ptr<TInk> background = {});

// Reads an exported file, and what came with it into `streams` unless that is null. When the name is taken,
// ifExists 0 refuses, 1 finds a new name, 2 gives the existing process if it is the same, and 3 replaces it
// once the result is saved. A press made of inks is refused where the library has others of their names.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewImport(
    std::shared_ptr<TQorLibrary> library, const char* path, int ifExists, const char* name,
    std::map<std::string, std::vector<char>>* streams = nullptr);
// Copies an ICC profile into the library, under a name that no process has; "Press" and "Press.icc" are two.
// To replace a profile by a newer one, save what this gives under the old name by TQor_ProcSave.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcNewImportICC(std::shared_ptr<TQorLibrary> library,
                                                         const char* path, const char* name);

// ---- colours ----

// Without an illuminant it is the process's own, or the library's default. Another one than the process's own
// is refused, which answers 1, as an empty process does.
TQOR_EXPORT int TQor_ProcToXYZ(std::shared_ptr<TProc> proc, const double* device, double* xyz,
                               const TIlluminant* illuminant = nullptr, int count = 1);
// Relative to the paper, or to the white of the illuminant.
TQOR_EXPORT int TQor_ProcToLAB(std::shared_ptr<TProc> proc, bool relative, const double* device, double* lab,
                               const TIlluminant* illuminant = nullptr, int count = 1);

// Asked now and then during a long conversion, on another thread. Anything but 0 stops it, which leaves the
// other colours as they were: the conversion answers 0 as if it were whole, and only who stopped it knows.
// The context is null.
using TQorProgress = int (*)(void* context, int total, int done);

// Finds the inks of colours. For each colour `quality`, unless it is null, is below 0 when another one is
// printed; minus infinity stands beside the bare paper for what is no colour, as infinite values. An empty
// mask means all inks. By the policy WithinTolerance, further inks join the first four only where those miss
// by more than the tolerance. The last flag asks the table of a profile made elsewhere rather than the
// inverse of its colours.
TQOR_EXPORT int TQor_ProcFromLAB(std::shared_ptr<TProc> proc, bool relative, const double* lab,
                                 double* device, double* quality = nullptr,
                                 const TIlluminant* illuminant = nullptr, TQor::Resolution resolution = {},
                                 const std::vector<bool>& inkMask = {}, int count = 1,
                                 TQorProgress progress = nullptr,
                                 TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Off, double tolerance = 0,
                                 TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::Separation,
                                 bool prefersProfileTable = false);
// -1 for a refused illuminant.
TQOR_EXPORT int TQor_ProcFromXYZ(std::shared_ptr<TProc> proc, const double* xyz, double* device,
                                 double* quality = nullptr, const TIlluminant* illuminant = nullptr,
                                 TQor::Resolution resolution = {}, int count = 1,
                                 TQorProgress progress = nullptr);
// One colour (empty).
TQOR_EXPORT std::shared_ptr<TOneMeasurement> TQor_ProcToMeasurement(std::shared_ptr<TProc> proc,
                                                                    const double* device,
                                                                    bool spectral = false);
// Whether the process can print the Lab (false).
TQOR_EXPORT bool TQor_ProcIsInsideGamut(std::shared_ptr<TProc> proc, const TIlluminant* illuminant,
                                        int relative, const double* lab);
// The surface of all printable colours: triangles of three Labs each, against the clock seen from outside (L*
// up, a* right, b* ahead); of up to four inks it is closed. They are relative to the white of the light. Null
// vertices ask for their number alone. Flags other than 0 take the first four inks of a measured press that
// has more. The mask tells of black and of inks beside cyan, magenta and yellow whether they may print. 1, or
// -1 without such a surface, as for screens without a profile and for presses of two inks.
TQOR_EXPORT int TQor_GetGamutData(std::shared_ptr<TProc> proc, const TIlluminant* illuminant, int flag,
                                  int* triangles, double* vertices, const std::vector<bool>& inkMask = {});

// Searches the inks of one Lab by printing colours, which takes longer than TQor_ProcFromLAB and comes
// nearer where that answers by tables. Jobs print spot colours as their strategy tells, which
// TQor_ColTransfFindBestInkSet shows. Answers the difference that remains, with the percent of each ink, or
// -1 without a process.
TQOR_EXPORT double TQor_ProcMatchLab(std::shared_ptr<TQorLibrary> library, const char* name,
                                     const double* lab, bool relative, double* percent);
// The same from given percents, or null; from them also by other combinations of inks when the first flag is
// set. The int is a TQor::DifferenceFunction.
TQOR_EXPORT double TQor_ProcMatchLabGuess(
    std::shared_ptr<TProc> proc, const double* lab, bool relative, double* percent,
    const double* start = nullptr, bool searchesFromStart = false, bool withoutBlack = false,
    int difference = 0, const std::vector<bool>& inkMask = {},
    TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Off, double tolerance = 0,
    TQor::BlackGeneration blackGeneration = TQor::BlackGeneration::Maximum);

// ---- storing ----

// Into the library, under that name, which `overwrite` may take from another process. Whoever holds that one
// goes on with it as it was; who asks for the name gets the new one. Other sites go on with the former one of
// a shared press until TQor_PublishCloudColorObjectChanges has sent the new one, and they fetch it, or a
// strategy that needs it, by TQor_DownloadChangedCloudContent.
TQOR_EXPORT int TQor_ProcSave(std::shared_ptr<TProc> proc, const char* name, bool overwrite = false,
                              void* context = nullptr,
                              int (*progress)(void* context, float percent) = nullptr);
// Into a file for TQor_ProcNewImport, with what is to go along.
TQOR_EXPORT int TQor_ProcExport(std::shared_ptr<TProc> proc, const char* path,
                                const std::map<std::string, std::vector<char>>& streams = {},
                                const std::function<void(int percent)>& progress = {});
// Frees the colour data, which come back when they are needed. As long as a job, a link or another handle
// uses the process they stay, and each copy of this one is another. Nobody may convert with it meanwhile.
TQOR_EXPORT int TQor_ProcUnload(const std::shared_ptr<TProc>& proc);
// Device values and their colours, as a table that can be written to a measurement file: the patches of a
// measured press, and tenth steps of a profile with up to six inks. Others have none (empty).
TQOR_EXPORT std::shared_ptr<TCgats> TQor_ProcToCgats(std::shared_ptr<TQorLibrary> library,
                                                     std::shared_ptr<TProc> proc, bool fourInksOnly = false);

// ---- what a process is (a null text) ----

TQOR_EXPORT const char* TQor_ProcGetName(std::shared_ptr<const TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetGuiName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetProposedName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetUserName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetType(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetDate(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetIlluminant(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetSubstrate(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetScreening(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetInkType(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetOrlendID(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetProoferName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetInkLimit(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetEPLName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetMeasurementCondition(std::shared_ptr<TProc> proc);
// Null unless measured.
TQOR_EXPORT const char* TQor_ProcGetChartName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetGeometryName(std::shared_ptr<TProc> proc);
TQOR_EXPORT const char* TQor_ProcGetSpectrophotometerName(std::shared_ptr<TProc> proc);

TQOR_EXPORT int TQor_ProcGetNrInks(std::shared_ptr<const TProc> proc);                          // (0)
TQOR_EXPORT int TQor_ProcGetKInk(std::shared_ptr<TProc> proc);                                  // (-1)
TQOR_EXPORT int TQor_ProcGetVersionNumber(std::shared_ptr<TProc> proc);                         // (-1)
TQOR_EXPORT std::vector<TQor::InkInfo> TQor_ProcGetInkInfo(std::shared_ptr<const TProc> proc);  // (none)
// The same as objects, with an empty one for each that no ink book has.
TQOR_EXPORT std::vector<std::shared_ptr<TInk>> TQor_ProcGetInks(std::shared_ptr<const TProc> proc);  // (none)
// Measured inks that look as the process prints its own; none when they cannot be made (none).
TQOR_EXPORT std::vector<std::shared_ptr<TInk>> TQor_ProcToInks(std::shared_ptr<TProc> proc);
// With `exact` orange is no red and violet no blue.
TQOR_EXPORT TQor::InkSet TQor_ProcGetInkSet(std::shared_ptr<TProc> proc, bool exact = false);  // (Unknown)
// A digest of the content; without one `failed` is set, and the text tells why.
TQOR_EXPORT std::string TQor_ProcGetContentHash(std::shared_ptr<TProc> proc, bool& failed);

// (false)
TQOR_EXPORT bool TQor_ProcIsICCProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsVanuICCProc(std::shared_ptr<TProc> proc);  // a profile made by this engine
TQOR_EXPORT bool TQor_ProcIsOrlendProc(std::shared_ptr<TProc> proc);   // with inks that widen the gamut
TQOR_EXPORT bool TQor_ProcIsMCProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsNAndKProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsInkProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsPartProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsXYZDevProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsInkDefined(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsIlluminantIndependent(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsCloudCache(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsUsedToBeCloud(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcIsReadOnly(std::shared_ptr<TProc> proc, bool cloudRights);
TQOR_EXPORT bool TQor_ProcIsDatabaseProc(std::shared_ptr<TProc> proc);
TQOR_EXPORT bool TQor_ProcGetIsEditedProc(std::shared_ptr<TProc> proc);

// ---- what the profile of an ICC process tells ----

// Text goes into a buffer of 256 bytes.
TQOR_EXPORT int TQor_ProcICCGetCopyRightTag(std::shared_ptr<TProc> proc, char* text);
TQOR_EXPORT int TQor_ProcICCGetProfileDescriptionTag(std::shared_ptr<TProc> proc, char* text);
// Its three values run from 0 to 1.
TQOR_EXPORT int TQor_ProcICCGetMediaWhitePointTag(std::shared_ptr<TProc> proc, double* xyz);
// The version of the format, and when the profile was made.
TQOR_EXPORT int TQor_ProcICCGetHeaderData(std::shared_ptr<TProc> proc, unsigned char* majorVersion,
                                          unsigned char* minorVersion, unsigned char* month,
                                          unsigned char* day, unsigned char* hour, unsigned char* minute,
                                          unsigned int* year);
// The levels of each ink and of each colour value in the tables from inks to colours and back (-1).
TQOR_EXPORT int TQor_ProcICCGetNrOfGridPointsA2B(std::shared_ptr<TProc> proc);
TQOR_EXPORT int TQor_ProcICCGetNrOfGridPointsB2A(std::shared_ptr<TProc> proc);
// Whether this engine noted how the profile was made (false), and what it noted: gamut mapping (OfProcess)
// and black generation (empty). The name belongs to the process.
TQOR_EXPORT bool TQor_ProcIsICCProcWithPrivateTag(std::shared_ptr<TProc> proc);
TQOR_EXPORT TQor::GamutMapping TQor_ProcICCGetGamutMappingTechnique(std::shared_ptr<TProc> proc);
TQOR_EXPORT std::shared_ptr<const TProcLinkGCRPar> TQor_ProcICCGetGCRParam(std::shared_ptr<TProc> proc);
TQOR_EXPORT int TQor_ProcICCGetGCRName(std::shared_ptr<TProc> proc, const char** name);
// The process that the profile was computed from, in a buffer of 256 bytes, and for each ink the name of the
// curve that it simulates and of the one that corrects it, or null. The lists stay good. Only for profiles of
// this engine.
TQOR_EXPORT int TQor_ProcICCGetPrivateData(std::shared_ptr<TProc> proc, char* measuredProfile,
                                           const char* const** dotGainCurves,
                                           const char* const** refinementCurves,
                                           TQor::Resolution* resolution);
// The profile itself, in a block that the host gives back with free() (null).
TQOR_EXPORT char* TQor_ProcICCToBinaryStream(std::shared_ptr<TProc> proc, int* size);

// Computes an ICC profile of any process that tells colours, which TQor_ProcSave puts into the library (an
// empty one). It has up to four inks: those that the order tells by their number, or for null cyan, magenta,
// yellow and black, or the first ones of a press without these. The curves are names of ".dgc" files, one for
// each ink; any of them, and the lists, may be null. Those of dot gain change what inks look like, and those
// of refinement which inks are printed for a colour: neither makes up for the other. The one table towards
// inks serves all intents: it is relative colorimetric, and `gamutMapping` tells what becomes of colours that
// the press can't print. By default a profile made elsewhere tells that by its own table. The new one has 16
// points on each axis for the resolution 0, 24 for 1, 9 for 666, 3 for -1 and else 33. Programs show the name
// given by TQor_ProcSetUserName, or one made of the process's own. `gcr` tells how black is made and how much
// ink there may be; null leaves both to the process. One that allows no ink is refused. Programs mix what
// stands at neighbouring points, so black comes in more gradually, and sooner, than in single colours.
// Progress runs on the calling thread. When it answers anything but 0 the work stops, unless `canceled` is
// null; that tells 1 then, and else 0.
TQOR_EXPORT std::shared_ptr<TProc> TQor_ProcMakeICCProfile(
    std::shared_ptr<TProc> proc, const int* inkOrder = nullptr, const char* const* dotGainCurves = nullptr,
    const char* const* refinementCurves = nullptr,
    TQor::GamutMapping gamutMapping = TQor::GamutMapping::Default, TQor::Resolution resolution = {},
    void* context = nullptr, int (*progress)(void* context, float percent) = nullptr, int* canceled = nullptr,
    std::shared_ptr<const TProcLinkGCRPar> gcr = {});

// ---- changing it ----
// Nobody may use the process meanwhile, but the library may be searched. The user name is not stored: it
// goes into profiles that are made of the process. The file of an ICC profile keeps the inks, but not its ink
// type, Orlend ID, measurement condition, black ink, proofer and whether it was edited.
TQOR_EXPORT int TQor_ProcSetUserName(std::shared_ptr<TProc> proc, const char* name);
TQOR_EXPORT int TQor_ProcSetInkType(std::shared_ptr<TProc> proc, const char* inkType);
TQOR_EXPORT int TQor_ProcSetOrlendID(std::shared_ptr<TProc> proc, const char* id);
TQOR_EXPORT int TQor_ProcSetMeasurementCondition(std::shared_ptr<TProc> proc, const char* condition);
// These two only once; 1 when a measured process has the name from now on.
TQOR_EXPORT int TQor_ProcSetChartName(std::shared_ptr<TProc> proc, const char* name);
TQOR_EXPORT int TQor_ProcSetSpectrophotometerName(std::shared_ptr<TProc> proc, const char* name);
TQOR_EXPORT int TQor_ProcSetKInk(std::shared_ptr<TProc> proc, int ink);
TQOR_EXPORT int TQor_ProcSetIsProofProc(std::shared_ptr<TProc> proc, bool isProof);
TQOR_EXPORT int TQor_ProcSetInks(std::shared_ptr<TProc> proc, const std::vector<TQor::InkInfo>& inks);
TQOR_EXPORT int TQor_ProcSetProoferSettings(std::shared_ptr<TProc> proc, const char* proofer,
                                            const char* inkLimit, const char* eplName);
TQOR_EXPORT void TQor_ProcSetIsEditedProc(std::shared_ptr<TProc> proc, bool isEdited);
TQOR_EXPORT void TQor_ProcSetIsStandardized(std::shared_ptr<TProc> proc);
// Has an ICC process always find inks by the profile's own table, where it has one.
TQOR_EXPORT int TQor_ProcICCSetForceB2A(std::shared_ptr<TProc> proc, bool force);

// ---- questions about the processes of a library ----

// Whether the file is a process of this engine, by its extension, or an ICC profile, by its content (false).
TQOR_EXPORT bool TQor_IsZelProcess(std::shared_ptr<TQorLibrary> library, const char* path);
TQOR_EXPORT bool TQor_IsICCProcess(std::shared_ptr<TQorLibrary> library, const char* path);
// Adds the names of all processes that print with that ink of that book.
TQOR_EXPORT int TQor_GetProcFromInk(std::shared_ptr<TQorLibrary> library, const char* book, const char* ink,
                                    std::vector<std::string>* names);
// A name that no process has; it begins with the prefix ("").
TQOR_EXPORT std::string TQor_ProcGetUniqueName(std::shared_ptr<TQorLibrary> library,
                                               const std::string& prefix);
// 1 or 0; -1 for an unknown process (0).
TQOR_EXPORT int TQor_ProcInkCombinationIsMeasured(std::shared_ptr<TQorLibrary> library, const char* name,
                                                  const double* device);
// Whether TQor_ProcNew always makes new processes. Answers what it was before (false).
TQOR_EXPORT bool TQor_ProcFacDisableDBSearch(std::shared_ptr<TQorLibrary> library, bool disable);
// From now on it takes no process whose inks stand in another order.
TQOR_EXPORT void TQor_ProcRespectInkOrder(std::shared_ptr<TQorLibrary> library);
// Whether the mask takes cyan, magenta and yellow alone, of at least four inks.
TQOR_EXPORT int TQor_IsCMY(int inks, const std::vector<bool>& inkMask);
