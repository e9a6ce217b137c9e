/*
 * Lets a host create, copy, load, drive and question a spot colour refinement through free
 * functions on a shared handle. The calls that do work hand the handle, a fallback result and a
 * lambda to a wrapper, and the lambda turns raw host arrays into vectors before calling the
 * refinement. Those arrays carry no ink count of their own: it comes from the process or the
 * refinement, so the host must size them to match. The plain getters at the end skip the lambda,
 * read the settings or pairs directly and choose their own answer for a null handle.
 */
#include "tqor/spot_refinement.h"

#include "api/exported_refinement.h"
#include "process/tprocfac.h"
#include "refinement/tspotcolorrefinement.h"

using Handle = std::shared_ptr<TSpotColorRefinement>;
using Refinement = TSpotColorRefinement;
using Progress = int (*)(void* context, float percent);

Handle TQor_SpotColorRefinementNew(LibraryHandle library, const char* profile, const std::vector<bool>& inks,
                                   double onTargetDeltaE, int maxNrPatches,
                                   TQor::DifferenceFunction difference, int count,
                                   const double* const* builds, const double* const* labs, void* context,
                                   Progress progress, TQor::CmykPolicy cmykPolicy, double cmykTolerance,
                                   TQor::BlackGeneration blackGeneration) {
  return Exported(library, Handle(), [&](TLibrary& tree) {
    const Refinement::Settings settings{.profile = std::string(View(profile)),
                                        .inksMC = inks,
                                        .onTargetDeltaE = onTargetDeltaE,
                                        .maxNrPatches = maxNrPatches,
                                        .difference = difference,
                                        .cmykPolicy = cmykPolicy,
                                        .cmykTolerance = cmykTolerance,
                                        .blackGeneration = blackGeneration};
    // The process has to be found before the colours are read, because its ink count is the length
    // of each host build. A profile for which no process can be made ends here with a null handle.
    const auto press = tree.GetProcFac()->MakeProc(settings.profile);
    if (!press) return Handle();
    std::vector<Refinement::SpotColour> colours;
    // Copies the host data: builds and labs need count entries each, and each build needs
    // GetNrInks() values, so with 5 inks builds[i][0] to builds[i][4] are read. A count of zero
    // leaves the list empty and Make is still called.
    for (int i = 0; i < count; ++i)
      colours.push_back({{builds[i], builds[i] + press->GetNrInks()}, LabOf(labs[i])});
    return Refinement::Make(tree.GetSharedPtr(), settings, colours, ToProgress(progress, context));
  });
}

Handle TQor_SpotColorRefinementCopy(Handle refinement) {
  return Exported(refinement, Handle(), [](const Refinement& r) { return r.Copy(); });
}

Handle TQor_SpotColorRefinementReadFromFile(LibraryHandle library, const char* path, int* status,
                                            int* version) {
  // Stays -1 when the lambda does not get to run, so the host still receives a failure status
  // along with the null handle.
  int result = -1;
  Write(version, 0);
  auto refinement = Exported(library, Handle(), [&](TLibrary& tree) {
    return Refinement::ReadFromFile(tree.GetSharedPtr(), Ostrel::FromUTF8String(View(path)), result);
  });
  // Must follow the Exported call, since the lambda captures result by reference and it is only
  // settled once the read is over.
  Write(status, result);
  return refinement;
}

int TQor_SpotColorRefinementWriteToFile(Handle refinement, const char* path) {
  return Exported(refinement, -1,
                  [&](const Refinement& r) { return r.WriteToFile(Ostrel::FromUTF8String(View(path))); });
}

// ---- rounds ----

int TQor_SpotColorRefinementGenerateGridCharts(Handle refinement, void*, Progress) {
  return Do(refinement, [](Refinement& r) { r.GenerateGridCharts(); });
}

int TQor_SpotColorRefinementIterate(Handle refinement, int mode) {
  return Exported(refinement, -1, [&](Refinement& r) { return r.Iterate(mode); });
}

int TQor_SpotColorRefinementProcessPoints(Handle refinement, int spotColor, const double* const* labs) {
  return Exported(refinement, -1, [&](Refinement& r) {
    // The host gives no number of measurements. LabsOf therefore receives the pairs and the colour
    // index next to the raw pointer, and the same index then selects the colour to process.
    return r.ProcessPoints(spotColor, LabsOf(r.GetPairs(), spotColor, labs));
  });
}

int TQor_SpotColorRefinementPauseRefinement(Handle refinement, int spotColor) {
  return Exported(refinement, -1, [&](Refinement& r) { return r.PauseRefinement(spotColor); });
}

int TQor_SpotColorRefinementResumeRefinement(Handle refinement, int spotColor) {
  return Exported(refinement, -1, [&](Refinement& r) { return r.ResumeRefinement(spotColor); });
}

int TQor_SpotColorRefinementIsPaused(Handle refinement, int spotColor) {
  // Has three outcomes: 1 for paused, 0 for not paused and -1 as the fallback. A caller that tests
  // the result as a plain truth value would take -1 for paused.
  return Exported(refinement, -1, [&](const Refinement& r) { return r.IsPaused(spotColor) ? 1 : 0; });
}

int TQor_SpotColorRefinementSetFirstIterationGridPoints(Handle refinement, const double* const* const* builds,
                                                        const int* counts) {
  return Exported(refinement, -1, [&](Refinement& r) {
    // One list per spot colour, in the order of GetPairs(), so both builds and counts need that
    // many entries. With two colours and counts {2, 0}, the first gets two builds and the second
    // an empty list.
    std::vector<Refinement::Builds> points(r.GetPairs().size());
    for (std::size_t colour = 0; colour < points.size(); ++colour)
      for (int i = 0; i < counts[colour]; ++i)
        points[colour].emplace_back(builds[colour][i], builds[colour][i] + r.GetNrInks());
    return r.SetFirstIterationGridPoints(std::move(points));
  });
}

int TQor_SpotColorRefinementSetMaxNrPatchesPerSpotColor(Handle refinement, int patches) {
  return Exported(refinement, -1, [&](Refinement& r) { return r.SetMaxNrPatchesPerSpotColor(patches); });
}

// ---- asking ----

std::shared_ptr<TQor::SpotColorRefinementInfo> TQor_SpotColorRefinementGetInfo(Handle refinement,
                                                                               void* context,
                                                                               Progress progress) {
  return Exported(refinement, std::shared_ptr<TQor::SpotColorRefinementInfo>(),
                  [&](const Refinement& r) { return r.GetInfo(ToProgress(progress, context)); });
}

int TQor_SpotColorRefinementGetNrSpotColors(Handle refinement) {
  // A null handle counts as 0 colours, so a loop over the colours simply does nothing.
  return refinement ? static_cast<int>(refinement->GetPairs().size()) : 0;
}

const char* TQor_SpotColorRefinementGetProfileName(Handle refinement) {
  // The text stays owned by the refinement's settings. The handle here is a by-value copy that
  // ends with the call, so the caller must keep its own handle for as long as it uses the pointer.
  return Told(refinement ? refinement->GetSettings().profile.c_str() : nullptr);
}

const std::vector<bool>& TQor_SpotColorRefinementGetInksMC(Handle refinement) {
  // Allocated once and never deleted, so the reference returned for a null handle stays valid even
  // while other static objects are being destroyed.
  static const auto& none = *new std::vector<bool>;
  return refinement ? refinement->GetSettings().inksMC : none;
}

TQor::DifferenceFunction TQor_SpotColorRefinementGetDifferenceFunction(Handle refinement) {
  // A null handle gives the value-initialised function, which the caller cannot tell apart from a
  // refinement that really uses that value.
  return refinement ? refinement->GetSettings().difference : TQor::DifferenceFunction{};
}

double TQor_SpotColorRefinementGetOnTargetDeltaE(Handle refinement) {
  // -1 stands for "no refinement" here, as it does for the patch maximum below.
  return Told(refinement ? refinement->GetSettings().onTargetDeltaE : -1);
}

int TQor_SpotColorRefinementGetMaxNrPatches(Handle refinement) {
  return Told(refinement ? refinement->GetSettings().maxNrPatches : -1);
}
