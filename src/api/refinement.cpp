/*
 * Lets a host make, store and run a TProcRefinement through shared handles and plain arrays. The
 * calls on a refinement check the handle through Exported or Do and then work on the object behind
 * it, which holds the state from one call to the next. A missing pointer argument is mostly turned
 * into a null handle, so that it takes the same path as a missing refinement. Conversions belong
 * between InitConvert and EndConvert. Grid points and indices are handed out as arrays that the
 * host owns, tables and curves as copies.
 */
#include "tqor/refinement.h"

#include <algorithm>
#include <functional>

#include "api/exported_refinement.h"
#include "platform/colour/tcgats.h"
#include "refinement/pair_text.h"
#include "refinement/tprocrefinement.h"

namespace {

using RefinementHandle = std::shared_ptr<TProcRefinement>;

// Null when it can't go on with these.
RefinementHandle Begin(RefinementHandle refinement, const char* process, bool relative, const char* link,
                       const char* cycleLog) {
  // Acts on the object it was given, so callers pass one that was just made or copied. On any
  // status but 0 the handle isn't returned, and that new object goes with it.
  const int done = refinement->InitForProfile(View(process), relative, View(link), View(cycleLog));
  return done == 0 ? refinement : nullptr;
}

// What was decided for a colour. Below 0 it is no failure, unless the refinement tells of one.
struct Decision {
  // Stays -1 when the call never reached the refinement. As a type of its own the number passes
  // through Exported as a decision and not as a plain int status.
  int number = -1;
};

// One measured colour.
int Decide(const RefinementHandle& refinement, const double* device, const double* lab,
           int (TProcRefinement::*decide)(std::span<const double>, const LabColour&)) {
  // Shared by Generate and Finalize, which differ only in the member called. Without device values
  // or a measured Lab a null handle goes in, so neither array is touched.
  const Decision decision =
      Exported(device && lab ? refinement : nullptr, Decision(), [&](TProcRefinement& r) {
        // The host gives no length: device has to hold one value for each ink of the refinement,
        // so 4 doubles for 4 inks.
        return Decision{(r.*decide)({device, static_cast<std::size_t>(r.GetNrInks())}, LabOf(lab))};
      });
  return decision.number;
}

int Convert(const RefinementHandle& refinement, const unsigned char* const* in, int inStep,
            unsigned char* const* out, int outStep, int pixels,
            int (TProcRefinement::*convert)(const LinkPixels&) const) {
  // A negative count has to be refused before the cast below, where -1 would become the largest
  // std::size_t. A count of 0 is let through.
  return Exported(in && out && pixels >= 0 ? refinement : nullptr, -1, [&](TProcRefinement& r) {
    // Both arrays need one pointer for each ink, as the spans over in and out take their length
    // from this and not from the host.
    const auto inks = static_cast<std::size_t>(r.GetNrInks());
    return (r.*convert)({.in = {in, inks},
                         .inStep = inStep,
                         .out = {out, inks},
                         .outStep = outStep,
                         .count = static_cast<std::size_t>(pixels)});
  });
}

// The refinement goes on with its own table.
std::shared_ptr<TCgats> CopyTable(const RefinementHandle& refinement,
                                  std::shared_ptr<const TCgats> (*get)(const TProcRefinement&)) {
  // Null means either that there is no refinement or that it has no such table.
  return Exported(refinement, std::shared_ptr<TCgats>(), [&](TProcRefinement& r) {
    const auto table = get(r);
    return table ? std::make_shared<TCgats>(*table) : nullptr;
  });
}

int CopyCurves(const RefinementHandle& refinement, std::vector<std::vector<double>>* curves,
               std::vector<std::vector<double>> ToneCorrection::*which) {
  // The pointer to member picks the set of curves, so both exports share one check. The host's
  // vector is overwritten, not added to.
  return Do(curves ? refinement : nullptr, [&](TProcRefinement& r) { *curves = r.GetTones().*which; });
}

// A list that the host frees.
template <class Value, class List, class Function>
Value* MakeList(const List& list, const Function& convert) {
  // Comes from new[], so it has to be released with delete[]. An empty list still gives a pointer
  // that isn't null and has to be released, though it has no element to read.
  auto* const values = new Value[std::size(list)];
  std::ranges::transform(list, values, convert);
  return values;
}

}  // namespace

// ---- making one ----

RefinementHandle TQor_ProcRefinementNew(LibraryHandle library, int nrInks, const char* proofer,
                                        const char* chart, const char* strategy, const char* process,
                                        const char* link, bool relative, const char* cycleLog,
                                        TQor::InkSet inkSet, const char* previous, const char* logSubFolder,
                                        bool loadPrevious) {
  return Exported(library, RefinementHandle(), [&](TLibrary& tree) -> RefinementHandle {
    // Checked before anything is made, so a number of inks that can't be handled gives null and no
    // half-built refinement.
    if (!TProcRefinement::CanHaveInks(nrInks)) return nullptr;
    using enum TProcRefinement::PreviousCurves;
    // The refinement takes a shared handle to the library, while the lambda has only a reference,
    // hence GetSharedPtr. An empty link makes the refinement global. The texts are copied into
    // strings, so the host's buffers aren't needed after the call. The last argument decides
    // whether the curves of the previous refinement are taken or ignored.
    auto refinement = std::make_shared<TProcRefinement>(
        tree.GetSharedPtr(),
        TProcRefinement::NewRefinement{.inks = nrInks,
                                       .inkSet = inkSet,
                                       .description = {.strategy = std::string(View(strategy)),
                                                       .proofer = std::string(View(proofer)),
                                                       .chart = std::string(View(chart))},
                                       .previous = std::string(View(previous)),
                                       .logSubFolder = std::string(View(logSubFolder)),
                                       .isGlobal = View(link).empty()},
        loadPrevious ? taken : ignored);
    // The refinement is complete only after this step: the constructor knows nothing of process,
    // relative or cycleLog.
    return Begin(std::move(refinement), process, relative, link, cycleLog);
  });
}

RefinementHandle TQor_ProcRefinementNewLinearization(LibraryHandle library, int nrInks, const char* proofer,
                                                     const char* cycleLog, TQor::InkSet inkSet,
                                                     const std::vector<double>& targets,
                                                     const char* logSubFolder) {
  return Exported(library, RefinementHandle(), [&](TLibrary& tree) -> RefinementHandle {
    if (!TProcRefinement::CanHaveInks(nrInks)) return nullptr;
    // There is no strategy, chart or previous refinement here. The tone targets go in with the
    // constructor, so they are in place before InitLinearization runs.
    auto refinement = std::make_shared<TProcRefinement>(
        tree.GetSharedPtr(),
        TProcRefinement::NewRefinement{.inks = nrInks,
                                       .inkSet = inkSet,
                                       .description = {.proofer = std::string(View(proofer))},
                                       .logSubFolder = std::string(View(logSubFolder)),
                                       .toneTargets = targets});
    // Takes the place of Begin, as there is no process or link to start with.
    refinement->InitLinearization(View(cycleLog));
    return refinement;
  });
}

RefinementHandle TQor_ProcRefinementDBNew(LibraryHandle library, const char* name) {
  return Exported(library, RefinementHandle(),
                  [&](TLibrary& tree) { return TProcRefinement::Load(tree.GetSharedPtr(), View(name)); });
}

RefinementHandle TQor_ProcRefinementCopy(RefinementHandle refinement, const char* process, const char* link,
                                         bool relative, const char* cycleLog) {
  return Exported(refinement, RefinementHandle(), [&](TProcRefinement& r) {
    // InitForProfile runs on the copy, so the host's refinement keeps its own profile and link. If
    // the copy can't start with the new ones, the host gets null and still has the first
    // refinement.
    return Begin(std::make_shared<TProcRefinement>(r), process, relative, link, cycleLog);
  });
}

int TQor_ProcRefinementSetProfile(RefinementHandle refinement, const char* process) {
  return Exported(refinement, -1, [&](TProcRefinement& r) { return r.SetProfile(View(process)); });
}

TQor::InkSet TQor_ProcRefinementGetInkSet(RefinementHandle refinement) {
  return Exported(refinement, TQor::InkSet::Unknown, [](TProcRefinement& r) { return r.GetInkSet(); });
}

// ---- storing ----

int TQor_ProcRefinementSave(RefinementHandle refinement, const char* name) {
  return Exported(refinement, -1, [&](TProcRefinement& r) { return r.Save(View(name)); });
}

int TQor_ProcRefinementRemove(LibraryHandle library, const char* name) {
  return Exported(library, -1, [&](TLibrary& tree) { return TProcRefinement::Remove(tree, View(name)); });
}

int TQor_ProcRefinementSaveReport(RefinementHandle refinement, const char* path,
                                  const char* measurementMode) {
  return Exported(refinement, -1, [&](TProcRefinement& r) {
    // Only the path is converted from UTF-8 to the library's own string; the measurement mode is
    // passed on as it is.
    return r.SaveReport(Ostrel::FromUTF8String(View(path)), View(measurementMode));
  });
}

int TQor_ProcRefinementSetLogPath(const char* path) {
  // SetLogPath is a static member, so there is no handle to check and Guarded is used in place of
  // Exported. The path isn't tied to one refinement.
  return Guarded(-1, [&] { return TProcRefinement::SetLogPath(Ostrel::FromUTF8String(View(path))); });
}

// ---- rounds ----

int TQor_ProcRefinementSetBaseChart(RefinementHandle refinement, const std::shared_ptr<TCgats>& chart,
                                    int patches) {
  // The chart is dereferenced here, which is why a null one has to turn the handle into null
  // first.
  return Exported(chart ? refinement : nullptr, -1,
                  [&](TProcRefinement& r) { return r.SetBaseChart(*chart, patches); });
}

std::shared_ptr<TCgats> TQor_ProcRefinementGetBaseChart(RefinementHandle refinement) {
  // A lambda without captures converts to the plain function pointer that CopyTable takes; one
  // with captures wouldn't compile.
  return CopyTable(refinement, [](const TProcRefinement& r) { return r.GetBaseChart(); });
}

int TQor_ProcRefinementGenerate(RefinementHandle refinement, const double* deviceValues,
                                const double* measuredLab) {
  return Decide(refinement, deviceValues, measuredLab, &TProcRefinement::Generate);
}

int TQor_ProcRefinementGenerateForProcLink(RefinementHandle refinement, const double* deviceValues) {
  const Decision decision =
      Exported(deviceValues ? refinement : nullptr, Decision(), [&](TProcRefinement& r) {
        // The values are counted in source inks here, not in GetNrInks as for the other calls. If
        // the two numbers differ, so does the length the host's array must have.
        const auto inks = static_cast<std::size_t>(r.GetNrSourceInks());
        return Decision{r.GenerateForProcLink({deviceValues, inks})};
      });
  return decision.number;
}

int TQor_ProcRefinementProcessGridPoint(RefinementHandle refinement, const double* deviceValues,
                                        const double** gridLabs, int mode) {
  const Decision decision =
      Exported(deviceValues && gridLabs ? refinement : nullptr, Decision(), [&](TProcRefinement& r) {
        const std::span device(deviceValues, r.GetNrInks());
        // No count comes with gridLabs. The device values are therefore used first to find the
        // pair they belong to, and LabsOf reads the Lab pointers with the help of that pair.
        const auto labs = LabsOf(r.GetPairs(), r.FindPair(device), gridLabs);
        return Decision{r.ProcessGridPoint(device, labs, mode)};
      });
  return decision.number;
}

int TQor_ProcRefinementFinalize(RefinementHandle refinement, const double* deviceValues,
                                const double* measuredLab) {
  return Decide(refinement, deviceValues, measuredLab, &TProcRefinement::Finalize);
}

int TQor_ProcRefinementIterate(RefinementHandle refinement, int mode) {
  return Exported(refinement, -1, [&](TProcRefinement& r) { return r.Iterate(mode); });
}

int TQor_ProcRefinementGetGridPoints(RefinementHandle refinement, int* nrChannels, int** pairIndices,
                                     int** gridPointCounts, double**** gridPoints) {
  // All four places are needed, since the lists make sense only together.
  const bool isAsked = nrChannels && pairIndices && gridPointCounts && gridPoints;
  return Exported(isAsked ? refinement : nullptr, -1, [&](TProcRefinement& r) {
    // Leaves before anything is allocated, so on this -1 the host's pointers are unchanged and
    // there is nothing to release.
    if (r.HasOnlyTones()) return -1;
    using PrintedGrid = TProcRefinement::PrintedGrid;
    // The three lists run in parallel, one entry for each grid. Two grids with 9 and 5 points
    // return 2, with gridPointCounts {9, 5}; gridPoints[0] then holds 9 pointers and gridPoints[1]
    // holds 5. That makes 19 arrays to release: the three lists, 2 arrays of pointers and 14
    // points.
    const std::vector<PrintedGrid> grids = r.GetGridPoints();
    *nrChannels = r.GetNrInks();
    *pairIndices = MakeList<int>(grids, &PrintedGrid::index);
    *gridPointCounts =
        MakeList<int>(grids, [](const PrintedGrid& grid) { return static_cast<int>(grid.points.size()); });
    *gridPoints = MakeList<double**>(grids, [](const PrintedGrid& grid) {
      // Each point is an array of its own, copied from the vector, because grids is gone when the
      // call returns. The only length the host gets for it is nrChannels.
      return MakeList<double*>(grid.points, [](const std::vector<double>& device) {
        return MakeList<double>(device, std::identity());
      });
    });
    return static_cast<int>(grids.size());
  });
}

int TQor_ProcRefinementGetIndicesToRefine(RefinementHandle refinement, int** indices) {
  return Exported(indices ? refinement : nullptr, -1, [&](TProcRefinement& r) {
    // Here -1 means that the question doesn't apply, while 0 below means that no pair was found to
    // refine.
    if (r.HasOnlyTones()) return -1;
    // With 0 indices the array is allocated all the same, so the host releases it whenever the
    // result isn't negative.
    const std::vector<int> found = r.GetIndicesToRefine();
    *indices = MakeList<int>(found, std::identity());
    return static_cast<int>(found.size());
  });
}

int TQor_ProcRefinementGetHistory(RefinementHandle refinement,
                                  std::vector<TQor::TProcRefinementPairHistory>* histories) {
  return Do(refinement, [&](TProcRefinement& r) {
    // A null place for the histories is accepted and leaves only the check of the refinement.
    if (histories) *histories = GetHistories(r.GetPairs());
  });
}

// ---- converting ----

int TQor_ProcRefinementInitConvert(RefinementHandle refinement, int zeroValue, int fullValue,
                                   int /*pixels*/) {
  // The values for zero and full reach the refinement only here, and the conversions have no
  // argument for them, so this has to come first. The number of pixels isn't used, as each
  // conversion brings its own.
  return Exported(refinement, -1, [&](TProcRefinement& r) { return r.InitConvert(zeroValue, fullValue); });
}

int TQor_ProcRefinementConvert(RefinementHandle refinement, const unsigned char* const* in, int inStep,
                               unsigned char* const* out, int outStep, int pixels) {
  return Convert(refinement, in, inStep, out, outStep, pixels, &TProcRefinement::Convert);
}

int TQor_ProcRefinementConvertAligned(RefinementHandle refinement, const unsigned char* in,
                                      unsigned char* out, int pixels) {
  // Checked here and not left to Convert, because the number of inks is read from the refinement
  // before Convert gets the handle.
  if (!refinement || !in || !out) return Told(-1);
  const int inks = refinement->GetNrInks();
  // The values of one pixel lie side by side, so the step is the number of inks: with 4 inks, the
  // next value of the same ink is 4 bytes on. Both results of PlanesOf are temporaries that live
  // until the end of this statement. The call has to stay one expression, as pointers from data()
  // kept for a later statement would dangle.
  return Convert(refinement, PlanesOf(in, inks).data(), inks, PlanesOf(out, inks).data(), inks, pixels,
                 &TProcRefinement::Convert);
}

int TQor_ProcRefinementLinearize(RefinementHandle refinement, const unsigned char* const* in, int inStep,
                                 unsigned char* const* out, int outStep, int pixels) {
  return Convert(refinement, in, inStep, out, outStep, pixels, &TProcRefinement::Linearize);
}

void TQor_ProcRefinementEndConvert(RefinementHandle refinement) {
  // The host gets no status from this one, as the result of Do is dropped.
  Do(refinement, [](TProcRefinement& r) { r.EndConvert(); });
}

// ---- tone curves ----

int TQor_ProcRefinementSetLinearizationCurves(RefinementHandle refinement,
                                              const std::shared_ptr<TCgats>& chart,
                                              const std::vector<double>& targets, bool equalize) {
  // The targets given here are passed along with the chart, apart from those a linearization got
  // when it was made.
  return Exported(chart ? refinement : nullptr, -1,
                  [&](TProcRefinement& r) { return r.SetLinearizationCurves(*chart, targets, equalize); });
}

int TQor_GetLinearizationStatus(RefinementHandle refinement,
                                std::vector<TQor::TLinearizationChannelStatus>* channels,
                                TQor::TLinearizationChannelStatus* paper, double paperTolerance,
                                double hueTolerance, double solidTolerance) {
  return Exported(refinement, -1, [&](TProcRefinement& r) {
    // GetLinearizationStatus fills objects by reference, while the host gives pointers, so the
    // results are gathered in locals first. The braces on ofPaper give it defined values even if
    // nothing is filled in.
    std::vector<TQor::TLinearizationChannelStatus> ofChannels;
    TQor::TLinearizationChannelStatus ofPaper{};
    const int done =
        r.GetLinearizationStatus(ofChannels, ofPaper, paperTolerance, hueTolerance, solidTolerance);
    // Both results are handed over whatever the status is, so the host has to go by the returned
    // number.
    Write(channels, ofChannels);
    Write(paper, ofPaper);
    return done;
  });
}

int TQor_ProcRefinementGetLinearizationCurves(RefinementHandle refinement,
                                              std::vector<std::vector<double>>* curves) {
  return CopyCurves(refinement, curves, &ToneCorrection::curves);
}

int TQor_ProcRefinementGetLinearizationMeasuredCurves(RefinementHandle refinement,
                                                      std::vector<std::vector<double>>* curves) {
  return CopyCurves(refinement, curves, &ToneCorrection::measured);
}

std::shared_ptr<TCgats> TQor_GetRelinearizationMeasurements(RefinementHandle refinement) {
  // The ramps belong to the tone correction, and CopyTable gives null when there are none.
  return CopyTable(refinement, [](const TProcRefinement& r) { return r.GetTones().ramps; });
}
