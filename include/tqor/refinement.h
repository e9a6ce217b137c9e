#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "tqor/inkset.h"
#include "tqor/library.h"

// Refinements bring what a press prints to what its profile promises. A host prints the colours of a chart,
// measures them and hands the colours back; the refinement answers what to print next. After some rounds it
// is stored by name, and strategies print through it.
//
// A press that changes from round to round is followed. When it is measured anew with its inks in another
// order, each ink keeps its correction; with other inks, strategies print without, and tell why.
//
// Tone curves come first, and often are all that it takes, where the chart of the press was measured: a ramp
// of each ink brings a press most of the way that has drifted. Rounds of colours on top of them do the rest.
// The other way round is refused: colours that were refined without tone curves don't fit any.
//
// Without a link the colours of the chart stand for all others. They may lie anywhere, and best make grids:
// all inks at several levels, in all combinations or fewer where there is more black. Each ink is there
// without and at solid, and prints together with the others; of more than four inks, with those that belong
// together. Colours that lie between others on all sides follow from these.
//
//   auto refinement = TQor_ProcRefinementNew(library, 4, ...);
//   TQor_ProcRefinementSetLinearizationCurves(refinement, measured ramps, {}, false);  // or go without them
//   With tone curves, or when it continues another one, print the first chart by TQor_ProcRefinementConvert,
//   else as it is.
//   for each colour: TQor_ProcRefinementGenerate(refinement, its device values, its Lab as printed);
//   TQor_ProcRefinementIterate(refinement, 0);
//   In each further round, print what the refinement has by now: TQor_ProcRefinementConvert gives the inks of
//   a colour. Hand the Labs back under the device values that the colour began with, by
//   TQor_ProcRefinementGenerate; then call TQor_ProcRefinementIterate again.
//   After the last print: TQor_ProcRefinementFinalize in the place of Generate, and
//   TQor_ProcRefinementSave(refinement, name);
//
// Device values are 1.0 for no ink and 0.0 for solid, one for each ink of the refinement. Texts and paths are
// UTF-8, and null is an empty text. A refinement is used by one thread at a time. Whatever is asked of an
// empty library or refinement gives the value in brackets; functions that answer an int answer 0 when done
// and -1 when not (-1), unless told otherwise.

class TCgats;
class TProcRefinement;

namespace TQor {

// Of an ink whose ramp was measured, and of the paper.
enum class TLinearizationChannelStatus : std::int32_t {
  NotChecked = -1,
  InTolerance = 0,
  NeedsRelinearization = 1,
  SolidOutOfTolerance = 2,
  HueOutOfTolerance = 3,
};

// What became of one colour, round by round: of many, in the first, the best and the last four.
enum class RefinementStatus : std::int32_t { OnTarget = 0, GoesOn = 1, CannotGoOn = 2 };
enum class RefinementStep : std::int32_t { Kept = 0, Refined = 1, Failed = 2, GridChart = 3, Reverted = 4 };

struct TProcRefinementIterationHistory {
  std::vector<double> deviceValues;  // printed before the step
  std::vector<double> measuredLab;   // of that print
  // Of a grid chart, the neighbours that were printed next: device values and Lab, which is empty before the
  // measurement.
  std::vector<std::pair<std::vector<double>, std::vector<double>>> gridPoints;
  RefinementStep stepKind{};
};

struct TProcRefinementPairHistory {
  std::vector<double> inputValues;  // empty for a colour without a history
  std::vector<double> currentValues;
  std::vector<double> targetLab;
  std::vector<TProcRefinementIterationHistory> iterations;
  RefinementStatus status{};
};

}  // namespace TQor

// ---- making one ----

// Each call makes a new refinement, which goes with its last holder. The process is what the press is said to
// print; without a known one no colour can be refined. With `relative` the Labs of colours are those on the
// paper; without, a paper that is lighter than the process says gets ink, as proofs need it. Ramps for tone
// curves never are relative. Archives of the strategy that is named bring the refinement along, and so do
// those of its copies, while they lead to this press. With the name of a link, one of the product "dorvu",
// the refinement corrects what comes out of it, and changes only the neighbours of its colours. `previous` is
// a stored refinement that this one continues: it prints the same until its first round has ended, or comes
// nearer by tone curves that are set before. With `loadPrevious` it has the tone curves of that one at once;
// without, from its first colour on, unless new ones were set. Logs tell what was decided for each colour;
// without a name for them there are none (empty).
TQOR_EXPORT std::shared_ptr<TProcRefinement> TQor_ProcRefinementNew(
    std::shared_ptr<TQorLibrary> library, int nrInks, const char* proofer, const char* chart,
    const char* strategy, const char* process, const char* link = nullptr, bool relative = false,
    const char* cycleLog = nullptr, TQor::InkSet inkSet = TQor::InkSet::CMYK, const char* previous = nullptr,
    const char* logSubFolder = nullptr, bool loadPrevious = false);
// Of tone curves alone, which end so many percent below solid as the target of the ink tells (empty).
TQOR_EXPORT std::shared_ptr<TProcRefinement> TQor_ProcRefinementNewLinearization(
    std::shared_ptr<TQorLibrary> library, int nrInks, const char* proofer, const char* cycleLog,
    TQor::InkSet inkSet, const std::vector<double>& targets, const char* logSubFolder);
// The stored one, whose colours stay what they were to become. When the press was profiled anew, begin one
// that continues it, or none if its chart was printed without: jobs that go on with this one tell of it.
// Empty for an unknown name, a damaged file, and one of a newer program (empty).
TQOR_EXPORT std::shared_ptr<TProcRefinement> TQor_ProcRefinementDBNew(std::shared_ptr<TQorLibrary> library,
                                                                      const char* name);
// With the colours and curves of another one (empty).
TQOR_EXPORT std::shared_ptr<TProcRefinement> TQor_ProcRefinementCopy(
    std::shared_ptr<TProcRefinement> refinement, const char* process, const char* link, bool relative,
    const char* cycleLog);

TQOR_EXPORT int TQor_ProcRefinementSetProfile(std::shared_ptr<TProcRefinement> refinement,
                                              const char* process);
// (Unknown)
TQOR_EXPORT TQor::InkSet TQor_ProcRefinementGetInkSet(std::shared_ptr<TProcRefinement> refinement);

// ---- storing ----

// In the place of what the name stood for. At any time, also with half of a sheet measured: what is opened
// again goes on alike, without a log. Until the first round has ended, strategies print through it as through
// the refinement that it continues. -1 for one without colours and tone curves, and when the name stands for
// colours that were decided on three times or more, and these were not or are fewer: remove that one first.
TQOR_EXPORT int TQor_ProcRefinementSave(std::shared_ptr<TProcRefinement> refinement, const char* name);
// Also -1 when there is none.
TQOR_EXPORT int TQor_ProcRefinementRemove(std::shared_ptr<TQorLibrary> library, const char* name);
// A text with the difference that remains of each colour. How they were measured is a text for people.
TQOR_EXPORT int TQor_ProcRefinementSaveReport(std::shared_ptr<TProcRefinement> refinement, const char* path,
                                              const char* measurementMode);
// The folder for the logs of all refinements, in the place of what the logical name "ZEL_TMP" stands for.
TQOR_EXPORT int TQor_ProcRefinementSetLogPath(const char* path);

// ---- rounds ----

// The grids of a chart, with less than `patches` patches, or all patches of a chart without grids, if they
// are no more. It can be set once, and comes before other colours, which are counted after it. Also -1 for a
// chart that can't stand for all colours; an error message tells what lacks.
TQOR_EXPORT int TQor_ProcRefinementSetBaseChart(std::shared_ptr<TProcRefinement> refinement,
                                                const std::shared_ptr<TCgats>& chart, int patches);
TQOR_EXPORT std::shared_ptr<TCgats> TQor_ProcRefinementGetBaseChart(
    std::shared_ptr<TProcRefinement> refinement);

// The next functions take one measured colour. What is printed next is decided for all of them together, when
// the round ends: colours within tolerance keep their inks, and solid black stays solid, but in proofs. The
// functions answer what the measurement asks for, in the numbers that logs and histories have:
//
//   -6  another colour decides what this one prints
//   -5  it was refined in this round already
//   -4  nothing: the colour is unknown, or the Lab is none
//   -3  measured for the first time
//   -2  the correction would not get closer
//   -1  the process can't print what the correction asks for
//    0  it is on target
//    1, 2, 3  refined: the colour but not its lightness, its lightness alone, or all of it
//    4  back to what was printed before
//    7  kept
//    8  its neighbours are to be measured
//    9  the correction is smaller than a byte, or than what shows
//
// They also answer -1 without a usable process, and -2 when the previous refinement can't be read.

// In the first round every colour is new; afterwards it is found by the same device values.
TQOR_EXPORT int TQor_ProcRefinementGenerate(std::shared_ptr<TProcRefinement> refinement,
                                            const double* deviceValues, const double* measuredLab);
// In the place of Generate in the first round of a refinement with a link: begins with what the link prints
// for device values of its source. Always -5 when that is done; -2 without a link.
TQOR_EXPORT int TQor_ProcRefinementGenerateForProcLink(std::shared_ptr<TProcRefinement> refinement,
                                                       const double* deviceValues);
// For colours of TQor_ProcRefinementGetGridPoints: the Labs of the neighbours, in their order. With a mode
// other than 0 the best one is printed as it is, else it is refined.
TQOR_EXPORT int TQor_ProcRefinementProcessGridPoint(std::shared_ptr<TProcRefinement> refinement,
                                                    const double* deviceValues, const double** gridLabs,
                                                    int mode);
// After the last print: keeps it, or goes back to an earlier one that is nearer, without a new correction.
// What TQor_ProcRefinementGenerate gets afterwards was printed later, and begins a further round.
// The sheet is judged as by TQor_ProcRefinementIterate when the refinement is stored, is made ready to
// convert or goes on. A warning tells of one that doesn't count: then it prints as before, and can be
// measured again.
TQOR_EXPORT int TQor_ProcRefinementFinalize(std::shared_ptr<TProcRefinement> refinement,
                                            const double* deviceValues, const double* measuredLab);

// Ends a round. With a mode other than 0, colours that follow from others stay as they are. Also -1, and a
// message, for colours that can't stand for all others: the round goes on. So it does for a sheet that can't
// be this print, being turned or of another chart, press or inks: it is as if nobody had measured it. A
// warning names the rows of single colours that the others contradict: they don't count.
TQOR_EXPORT int TQor_ProcRefinementIterate(std::shared_ptr<TProcRefinement> refinement, int mode = 0);
// Some stored refinements go on with prints of neighbours, in the place of some colours. Answers for how many
// colours; 0 for all others. For each of them the lists tell its number, how many neighbours, and the device
// values of each. The host frees every list by delete[].
TQOR_EXPORT int TQor_ProcRefinementGetGridPoints(std::shared_ptr<TProcRefinement> refinement, int* nrChannels,
                                                 int** pairIndices, int** gridPointCounts,
                                                 double**** gridPoints);
// Answers how many other colours are still refined. The host frees the list of their numbers by delete[].
TQOR_EXPORT int TQor_ProcRefinementGetIndicesToRefine(std::shared_ptr<TProcRefinement> refinement,
                                                      int** indices);
TQOR_EXPORT int TQor_ProcRefinementGetHistory(std::shared_ptr<TProcRefinement> refinement,
                                              std::vector<TQor::TProcRefinementPairHistory>* histories);

// ---- converting ----

// Makes ready what the refinement prints by now. The bytes stand for no ink and for solid, and differ. -1
// without colours and curves, and when the colours can't stand for all others where they have to.
TQOR_EXPORT int TQor_ProcRefinementInitConvert(std::shared_ptr<TProcRefinement> refinement, int zeroValue = 0,
                                               int fullValue = 255, int pixels = 0);
// A plane of bytes for each ink; steps are the bytes between neighbouring pixels. Planes may be converted in
// place.
TQOR_EXPORT int TQor_ProcRefinementConvert(std::shared_ptr<TProcRefinement> refinement,
                                           const unsigned char* const* in, int inStep,
                                           unsigned char* const* out, int outStep, int pixels);
// All inks of a pixel side by side.
TQOR_EXPORT int TQor_ProcRefinementConvertAligned(std::shared_ptr<TProcRefinement> refinement,
                                                  const unsigned char* in, unsigned char* out, int pixels);
// Through the tone curves alone.
TQOR_EXPORT int TQor_ProcRefinementLinearize(std::shared_ptr<TProcRefinement> refinement,
                                             const unsigned char* const* in, int inStep,
                                             unsigned char* const* out, int outStep, int pixels);
TQOR_EXPORT void TQor_ProcRefinementEndConvert(std::shared_ptr<TProcRefinement> refinement);

// ---- tone curves ----

// From a chart with a ramp of each ink in steps of two percent, in any order, printed without a refinement.
// -1 when colours were refined without tone curves, here or in the refinement that this one continues. The
// process has to be one whose chart was measured; inks then print what it says, on the paper of the ramps
// when the refinement is relative to it. The ramps are handed over as they were measured all the same.
// Colours that were refined on top of other curves go on from what they printed, or come nearer if the press
// has changed since. A refinement of tone curves alone makes straight ones that end so many percent below
// solid as the target of the ink tells, whatever was measured; or, with `equalize`, curves of equal steps up
// to there. Without targets those of the refinement count.
TQOR_EXPORT int TQor_ProcRefinementSetLinearizationCurves(std::shared_ptr<TProcRefinement> refinement,
                                                          const std::shared_ptr<TCgats>& chart,
                                                          const std::vector<double>& targets = {},
                                                          bool equalize = false);
// Whether what that chart measured is in order. A paper tolerance below 0 accepts any paper. Both lists may
// be null.
TQOR_EXPORT int TQor_GetLinearizationStatus(std::shared_ptr<TProcRefinement> refinement,
                                            std::vector<TQor::TLinearizationChannelStatus>* channels,
                                            TQor::TLinearizationChannelStatus* paper, double paperTolerance,
                                            double hueTolerance, double solidTolerance);

// For each ink the percent to print for 0 to 100 percent.
TQOR_EXPORT int TQor_ProcRefinementGetLinearizationCurves(std::shared_ptr<TProcRefinement> refinement,
                                                          std::vector<std::vector<double>>* curves);
TQOR_EXPORT int TQor_ProcRefinementGetLinearizationMeasuredCurves(std::shared_ptr<TProcRefinement> refinement,
                                                                  std::vector<std::vector<double>>* curves);
TQOR_EXPORT std::shared_ptr<TCgats> TQor_GetRelinearizationMeasurements(
    std::shared_ptr<TProcRefinement> refinement);
