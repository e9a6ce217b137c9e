/*
 * Computes colour builds for a process from raw host arrays: a best match for a Lab colour, a
 * stabilised build, the stabilising of a build the host already has, and the refining of one with
 * some inks locked. Each function goes through Stabilize, which checks the required pointers,
 * makes a TStabilizer and supplies the ink count that sizes the spans. The body then gathers the
 * options and returns the stabiliser's status, while the build itself lands in the host's device
 * array.
 */
#include "api/exported.h"
#include "strategy/stabilizer/tstabilizer.h"

using TQor::BlackGeneration;
using TQor::CmykPolicy;
using TQor::DifferenceFunction;

namespace {

using ProcHandle = std::shared_ptr<TProc>;

// Runs the body on the inks of a process and its stabiliser. Null arrays are refused.
template <class Body>
int Stabilize(const ProcHandle& proc, std::initializer_list<const void*> arrays, Body&& body) {
  // Looks for a null among the required pointers. An output that may be absent, such as changed,
  // must stay out of the list or its absence would fail the whole call.
  const bool areGiven = std::ranges::find(arrays, nullptr) == arrays.end();
  return Exported(areGiven ? proc : nullptr, -1, [&](TProc& p) -> int {
    // Lives for one call only, so successive calls share nothing but the process.
    TStabilizer stabilizer(proc);
    return body(stabilizer, static_cast<std::size_t>(p.GetNrInks()));
  });
}

// Stores 1 or 0 if the host asked for the flag, and does nothing for a null pointer.
void Tell(int* flag, bool value) {
  if (flag) *flag = value;
}

}  // namespace

int TQor_ProcGenerateBestMatchColorBuild(ProcHandle proc, int difference, const double* lab, double* device,
                                         const std::vector<bool>& inkMask, bool useB2A,
                                         const CmykPolicy& cmykPolicy, const double& tolerance,
                                         BlackGeneration blackGeneration, int refineFlags) {
  // lab must hold 3 values and device one per ink, so a process with 4 inks has 4 values written
  // to it at most through the span.
  return Stabilize(proc, {lab, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    const TStabilizer::Options options{.limits = {.mask = inkMask},
                                       .prefersProfileTable = useB2A,
                                       .cmykPolicy = cmykPolicy,
                                       .tolerance = tolerance,
                                       .blackGeneration = blackGeneration};
    return stabilizer.GenerateBestMatchColorBuild(DifferenceFunction{difference}, ColorIn(lab, 3),
                                                  {device, inks}, options, refineFlags);
  });
}

int TQor_ProcGenerateStabilizedColorBuild(ProcHandle proc, std::shared_ptr<const TStabilizePar> par,
                                          const double* lab, double* device, int* changed,
                                          const std::vector<bool>& inkMask, bool useB2A,
                                          const CmykPolicy& cmykPolicy, const double& tolerance,
                                          BlackGeneration blackGeneration, int refineFlags) {
  // par.get() stands among the arrays so that null parameters give -1 instead of being
  // dereferenced below.
  return Stabilize(proc, {par.get(), lab, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    const TStabilizer::Options options{.limits = {.mask = inkMask},
                                       .prefersProfileTable = useB2A,
                                       .cmykPolicy = cmykPolicy,
                                       .tolerance = tolerance,
                                       .blackGeneration = blackGeneration};
    bool isChanged = false;
    const auto status = stabilizer.GenerateStabilizedColorBuild(*par, ColorIn(lab, 3), {device, inks},
                                                                options, refineFlags, isChanged);
    // Told only when the status is done, so after a failure the host's flag still has the value it
    // had before the call.
    if (status == TStabilizer::done) Tell(changed, isChanged);
    return status;
  });
}

int TQor_ProcStabilizeBestMatchColorBuild(ProcHandle proc, std::shared_ptr<const TStabilizePar> par,
                                          const double* lab, const double* build, double* device,
                                          int* changed, const std::vector<bool>& inkMask,
                                          BlackGeneration blackGeneration) {
  return Stabilize(proc, {par.get(), lab, build, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    bool isChanged = false;
    // build is the input and device the output. The profile table preference, CMYK policy and
    // tolerance are not parameters of this function and keep their defaults in the options.
    const auto status = stabilizer.StabilizeBestMatchColorBuild(
        *par, ColorIn(lab, 3), {build, inks}, {device, inks},
        {.limits = {.mask = inkMask}, .blackGeneration = blackGeneration}, isChanged);
    if (status == TStabilizer::done) Tell(changed, isChanged);
    return status;
  });
}

int TQor_ProcRefineColorBuild(ProcHandle proc, int difference, const double* lab, const double* build,
                              const int* locks, double* device, const std::vector<bool>& inkMask, bool useB2A,
                              BlackGeneration blackGeneration, int refineFlags) {
  return Stabilize(proc, {lab, build, locks, device}, [&](TStabilizer& stabilizer, std::size_t inks) {
    // The mask is a copy because the loop changes it, and the caller's inkMask must stay as it
    // was.
    std::vector<bool> locked, mask = inkMask;
    for (std::size_t ink = 0; ink < inks; ++ink) {
      locked.push_back(locks[ink] != 0);
      // Switches on the inks whose build value is below 1 and switches none off. Mask {1, 0, 0, 0}
      // with build {1, 0.4, 1, 0} becomes {1, 1, 0, 1}. The size test comes first, so inks beyond
      // a short mask are skipped and an empty mask stays empty.
      if (ink < mask.size() && build[ink] < 1) mask[ink] = true;
    }
    return stabilizer.RefineColorBuild(
        DifferenceFunction{difference}, ColorIn(lab, 3), {build, inks}, locked, {device, inks},
        {.limits = {.mask = mask}, .prefersProfileTable = useB2A, .blackGeneration = blackGeneration},
        refineFlags);
  });
}
