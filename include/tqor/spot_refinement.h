#pragma once

#include <memory>
#include <vector>

#include "tqor/colour.h"
#include "tqor/export.h"
#include "tqor/library.h"
#include "tqor/rendering.h"

// Spot colours are printed, measured and corrected, round after round, until the inks of a press meet them.
//
// In each round the host
//   1. asks for new patches with TQor_SpotColorRefinementGenerateGridCharts,
//   2. prints what TQor_SpotColorRefinementGetInfo lists for each colour that is refined, and measures it,
//   3. hands the Labs back with TQor_SpotColorRefinementProcessPoints.
// A colour stops on target, or after two rounds in a row that find nothing nearer. A patch that was misread
// decides nothing: where the other patches of its colour contradict it, a warning names it, and where the
// round before does, it is printed and measured once more.
//
// A build is the device value of each ink of the press, 1.0 for none and 0.0 for solid. Labs are absolute.
// Spot colours are told by their number, from 0 on. One thread at a time uses a refinement. Functions that
// answer an int answer -1 for an empty refinement, and when they refuse; 0 when done, unless told otherwise.

class TSpotColorRefinement;

namespace TQor {

enum class SpotColorState : int { Refining = 0, Stopped = 1, OnTarget = 2, Held = 3 };

// The results as they were when they were asked for. Pointers are good as long as the object lives.
class SpotColorRefinementInfo {
 public:
  virtual ~SpotColorRefinementInfo() = default;

  virtual int GetNrSpotColors() const = 0;
  virtual int GetNrInks() const = 0;
  virtual SpotColorState GetState(int spotColor) const = 0;
  // Of the build with which the colour began: a Lab, or null before its measurement.
  virtual const double* GetInputValuesMeasured(int spotColor) const = 0;
  // The best build so far and its measured Lab; zeros before the first measurement.
  virtual const double* GetCurrentLab(int spotColor) const = 0;
  virtual const double* GetCurrentBuild(int spotColor) const = 0;
  // What is to be printed next. For a colour that is held: the build with which it will go on.
  virtual int GetNrPatches(int spotColor) const = 0;
  virtual const double* GetPatch(int spotColor, int patch) const = 0;
};

}  // namespace TQor

// ---- making and storing ----

// For a press of the library, which may use the marked inks; an empty list stands for every ink. A build is
// on target when it is nearer than the difference, and one round prints at most so many patches for all
// colours together. Builds that need other inks are replaced, unless there is a policy for the first four.
// Empty without the press, and for values that are no numbers. `progress` may be null; it gets the context
// and a percentage.
TQOR_EXPORT std::shared_ptr<TSpotColorRefinement> TQor_SpotColorRefinementNew(
    std::shared_ptr<TQorLibrary> library, const char* profile, const std::vector<bool>& inks,
    double onTargetDeltaE, int maxNrPatches, TQor::DifferenceFunction difference, int count,
    const double* const* builds, const double* const* labs, void* context,
    int (*progress)(void* context, float percent), TQor::CmykPolicy cmykPolicy, double cmykTolerance,
    TQor::BlackGeneration blackGeneration);
// Empty when the library has no such press any more.
TQOR_EXPORT std::shared_ptr<TSpotColorRefinement> TQor_SpotColorRefinementCopy(
    std::shared_ptr<TSpotColorRefinement> refinement);

// The status, which may be null like the version, is -1 for a file that can't be used and -2 for one of a
// later version. The version is always 0. A press that has its inks in another order by now is followed; with
// other inks the file can't be used.
TQOR_EXPORT std::shared_ptr<TSpotColorRefinement> TQor_SpotColorRefinementReadFromFile(
    std::shared_ptr<TQorLibrary> library, const char* path, int* status, int* version);
TQOR_EXPORT int TQor_SpotColorRefinementWriteToFile(std::shared_ptr<TSpotColorRefinement> refinement,
                                                    const char* path);

// ---- rounds ----

// Shares the patches of the next round among the colours that go on, the worst first. The callback is not
// used.
TQOR_EXPORT int TQor_SpotColorRefinementGenerateGridCharts(std::shared_ptr<TSpotColorRefinement> refinement,
                                                           void* context,
                                                           int (*progress)(void* context, float percent));
// The same for mode 0; others only count a round.
TQOR_EXPORT int TQor_SpotColorRefinementIterate(std::shared_ptr<TSpotColorRefinement> refinement, int mode);
// One measured Lab for each patch of the colour. Answers what was decided: 0 for a colour on target, other
// numbers as in refinement files, and -2 for an unknown colour or one without patches. -4, and a message, for
// Labs that are those of another colour or contradict each other: the patches can be measured again.
TQOR_EXPORT int TQor_SpotColorRefinementProcessPoints(std::shared_ptr<TSpotColorRefinement> refinement,
                                                      int spotColor, const double* const* labs);

// A paused colour gets no patches. Only those that are refined can be paused.
TQOR_EXPORT int TQor_SpotColorRefinementPauseRefinement(std::shared_ptr<TSpotColorRefinement> refinement,
                                                        int spotColor);
TQOR_EXPORT int TQor_SpotColorRefinementResumeRefinement(std::shared_ptr<TSpotColorRefinement> refinement,
                                                         int spotColor);
TQOR_EXPORT int TQor_SpotColorRefinementIsPaused(std::shared_ptr<TSpotColorRefinement> refinement,
                                                 int spotColor);

// What the first round prints in place of patches of its own, if all colours take part in it: for each colour
// its number of builds, which are amounts of ink here, 0 for none and 1 for solid.
TQOR_EXPORT int TQor_SpotColorRefinementSetFirstIterationGridPoints(
    std::shared_ptr<TSpotColorRefinement> refinement, const double* const* const* builds, const int* counts);
// Of each colour in one round; a negative number sets no limit.
TQOR_EXPORT int TQor_SpotColorRefinementSetMaxNrPatchesPerSpotColor(
    std::shared_ptr<TSpotColorRefinement> refinement, int patches);

// ---- asking ----

TQOR_EXPORT std::shared_ptr<TQor::SpotColorRefinementInfo> TQor_SpotColorRefinementGetInfo(
    std::shared_ptr<TSpotColorRefinement> refinement, void* context,
    int (*progress)(void* context, float percent));
// For an empty refinement 0, null, an empty list, CIE1976, -1 and -1. Text and list are good as long as the
// refinement.
TQOR_EXPORT int TQor_SpotColorRefinementGetNrSpotColors(std::shared_ptr<TSpotColorRefinement> refinement);
TQOR_EXPORT const char* TQor_SpotColorRefinementGetProfileName(
    std::shared_ptr<TSpotColorRefinement> refinement);
TQOR_EXPORT const std::vector<bool>& TQor_SpotColorRefinementGetInksMC(
    std::shared_ptr<TSpotColorRefinement> refinement);
TQOR_EXPORT TQor::DifferenceFunction TQor_SpotColorRefinementGetDifferenceFunction(
    std::shared_ptr<TSpotColorRefinement> refinement);
TQOR_EXPORT double TQor_SpotColorRefinementGetOnTargetDeltaE(
    std::shared_ptr<TSpotColorRefinement> refinement);
TQOR_EXPORT int TQor_SpotColorRefinementGetMaxNrPatches(std::shared_ptr<TSpotColorRefinement> refinement);
