/*
 * Converts colours between the device values of a process and XYZ or Lab, and asks a process about
 * its gamut, a measurement or the inks that match a Lab colour. Calls that take an illuminant pass
 * through Convert, which settles that illuminant before the body wraps the host's arrays in spans
 * and hands them to the process. The others go straight to Exported. The value for a refused call
 * differs by function: 1 for three of the conversions, and -1, -1.0, false or an empty pointer for
 * the rest.
 */
#include <algorithm>

#include "api/exported.h"
#include "platform/text/fold.h"
#include "process/tproc.h"
#include "tqor/process.h"

// Colours through a process.

namespace {

using TQor::RenderingIntent;

constexpr std::string_view kD50 = "CIE Illuminant D50";

// One illuminant goes by two spellings here, and both must count as equal when names are compared.
bool IsD50(std::string_view name) { return name == kD50 || name == "D50"; }

// The illuminant to convert under; null when the one given does not fit the process.
const TIlluminant* ResolveProcIlluminant(const TProc& proc, const TIlluminant* given) {
  const TLibrary& library = *proc.GetLibrary();
  const std::string& own = proc.GetHeader().illum;
  // With no illuminant given, the name in the process header is looked up in the library; a
  // process that names none gets the library's default.
  if (!given) {
    return own.empty() ? library.GetDefaultIlluminant() : library.GetIlluminant(own);
  }
  const std::string& name = given->GetName();
  // A process that names no illuminant accepts whatever is given. Otherwise the names must be
  // equal or both mean D50: own "D50" with given "CIE Illuminant D50" returns the given one, while
  // own "D50" with given "A" returns null.
  return own.empty() || own == name || (IsD50(own) && IsD50(name)) ? given : nullptr;
}

// Runs the body on the process and the illuminant to convert under. An empty process and an illuminant that
// does not fit give the value `refused`.
template <class Result, class Body>
Result Convert(const std::shared_ptr<TProc>& proc, const TIlluminant* given, Result refused, Body&& body) {
  return Exported(proc, refused, [&](TProc& p) {
    // The body runs with a non-null illuminant, so the bodies below use it without a test of their
    // own.
    const TIlluminant* const light = ResolveProcIlluminant(p, given);
    return light ? body(p, light) : refused;
  });
}

// Without colours the host's arrays may be null.
bool AreGiven(int count, std::initializer_list<const void*> arrays) {
  // A count of zero or less passes before the arrays are looked at; with a count of 1, a single
  // null among them is enough to fail.
  return count <= 0 || std::ranges::count(arrays, nullptr) == 0;
}

// Turns a host's bare pointer and colour count into a span of single values. Two colours of four
// channels give a span of 8; a null pointer gives an empty span, which is how an optional array
// such as `quality` is passed on.
template <class T>
std::span<T> Colours(T* values, int count, int channels) {
  // The count is raised to 0 before the cast, because a negative int would become a huge unsigned
  // size.
  return {values, values ? static_cast<std::size_t>(std::max(count, 0)) * channels : 0};
}

// Adapts the host's progress function to the callback that the process calls. Without a function
// the callback is empty. Otherwise the host hears `done` plus one, so 0 of 10 is reported as 1 of
// 10, and a nonzero answer from it becomes true.
TProc::Cancel AskHost(TQorProgress progress, int total) {
  if (!progress) return {};
  return [=](int done) { return progress(nullptr, total, done + 1) != 0; };
}

}  // namespace

int TQor_ProcToXYZ(std::shared_ptr<TProc> proc, const double* device, double* xyz,
                   const TIlluminant* illuminant, int count) {
  return Convert(proc, illuminant, 1, [&](TProc& p, const TIlluminant* light) {
    if (!AreGiven(count, {device, xyz})) return 1;
    // The number of values per device colour comes from the process, so the host's array must hold
    // count times GetNrInks() values.
    return p.ToXYZ(Colours(device, count, p.GetNrInks()), Colours(xyz, count, 3), {.illuminant = light});
  });
}

int TQor_ProcToLAB(std::shared_ptr<TProc> proc, bool relative, const double* device, double* lab,
                   const TIlluminant* illuminant, int count) {
  return Convert(proc, illuminant, 1, [&](TProc& p, const TIlluminant* light) {
    if (!AreGiven(count, {device, lab})) return 1;
    const auto intent = relative ? RenderingIntent::Relative : RenderingIntent::Absolute;
    return p.ToLab(Colours(device, count, p.GetNrInks()), Colours(lab, count, 3),
                   {.intent = intent, .illuminant = light});
  });
}

int TQor_ProcFromLAB(std::shared_ptr<TProc> proc, bool relative, const double* lab, double* device,
                     double* quality, const TIlluminant* illuminant, TQor::Resolution resolution,
                     const std::vector<bool>& inkMask, int count, TQorProgress progress,
                     TQor::CmykPolicy cmykPolicy, double tolerance, TQor::BlackGeneration blackGeneration,
                     bool prefersProfileTable) {
  return Convert(proc, illuminant, 1, [&](TProc& p, const TIlluminant* light) {
    // `quality` is not in this list because the host may leave it out; its span is then empty.
    if (!AreGiven(count, {lab, device})) return 1;
    const TProc::FromLabOptions options{
        .intent = relative ? RenderingIntent::Relative : RenderingIntent::Absolute,
        .illuminant = light,
        .resolution = resolution,
        .limits = {.mask = inkMask},
        .prefersProfileTable = prefersProfileTable,
        .cmykPolicy = cmykPolicy,
        .tolerance = tolerance,
        .blackGeneration = blackGeneration};
    return p.FromLab(Colours(lab, count, 3), Colours(device, count, p.GetNrInks()),
                     Colours(quality, count, 1), options, AskHost(progress, count));
  });
}

int TQor_ProcFromXYZ(std::shared_ptr<TProc> proc, const double* xyz, double* device, double* quality,
                     const TIlluminant* illuminant, TQor::Resolution resolution, int count,
                     TQorProgress progress) {
  return Convert(proc, illuminant, -1, [&](TProc& p, const TIlluminant* light) {
    if (!AreGiven(count, {xyz, device})) return -1;
    // This conversion offers the host no choice of intent or black generation: the map is fixed to
    // absolute and none. It is a local that `par` points to, so it has to outlive the FromXYZ call
    // below.
    const TMap map = p.MakeConversionMap(RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                         TQor::BlackGeneration::None);
    const TProc::FromXYZPar par{
        .map = &map, .illuminant = light, .resolution = resolution, .prefersProfileTable = true};
    return p.FromXYZ(Colours(xyz, count, 3), Colours(device, count, p.GetNrInks()),
                     Colours(quality, count, 1), par, AskHost(progress, count));
  });
}

std::shared_ptr<TOneMeasurement> TQor_ProcToMeasurement(std::shared_ptr<TProc> proc, const double* device,
                                                        bool spectral) {
  // A null `device` is turned into an empty process, so that Exported gives the empty result and
  // the body can read the array unchecked.
  return Exported(device ? proc : nullptr, std::shared_ptr<TOneMeasurement>(), [&](TProc& p) {
    return std::shared_ptr<TOneMeasurement>(p.ToMeasurement(Colours(device, 1, p.GetNrInks()), spectral));
  });
}

bool TQor_ProcIsInsideGamut(std::shared_ptr<TProc> proc, const TIlluminant* illuminant, int relative,
                            const double* lab) {
  // False covers more than a colour outside the gamut: a null `lab`, an empty process, an
  // illuminant that does not fit and a missing Lab space end the same way.
  return Convert(lab ? proc : nullptr, illuminant, false, [&](TProc& p, const TIlluminant* light) {
    const auto space = p.GetLabSpace(relative ? RenderingIntent::Relative : RenderingIntent::Absolute, light,
                                     nullptr, "TQor_ProcIsInsideGamut");
    if (!space) return false;
    // The gamut test works on XYZ, so the Lab colour is first converted in the space of the chosen
    // intent and illuminant.
    std::array<double, 3> xyz;
    space->LabToXYZ({lab, 3}, xyz);
    return p.IsInsideGamut(light, nullptr, xyz);
  });
}

int TQor_GetGamutData(std::shared_ptr<TProc> proc, const TIlluminant* illuminant, int flag, int* triangles,
                      double* vertices, const std::vector<bool>& inkMask) {
  // Set outside the body so that `triangles` receives 0 when the call is refused or no gamut is
  // found.
  int count = 0;
  const int result = Convert(proc, illuminant, -1, [&](TProc& p, const TIlluminant* light) {
    std::vector<double> surface;
    // With null `vertices` no surface is requested and just the count comes back, so a host can
    // ask for the number before it makes room for the vertices.
    const auto found = p.GetGamutData(vertices ? &surface : nullptr, light, flag != 0, inkMask);
    if (!found) return -1;
    count = *found;
    // Writes the whole surface without knowing the host's size; it is empty, and nothing is
    // written, when `vertices` is null.
    std::ranges::copy(surface, vertices);
    return 1;
  });
  if (triangles) *triangles = count;
  return result;
}

double TQor_ProcMatchLabGuess(std::shared_ptr<TProc> proc, const double* lab, bool relative, double* percent,
                              const double* start, bool searchesFromStart, bool withoutBlack, int difference,
                              const std::vector<bool>& inkMask, TQor::CmykPolicy cmykPolicy, double tolerance,
                              TQor::BlackGeneration blackGeneration) {
  return Exported(lab && percent ? proc : nullptr, -1.0, [&](TProc& p) {
    TProc::MatchOptions options{.relative = relative,
                                .cmykPolicy = cmykPolicy,
                                .searchesFromStart = searchesFromStart,
                                .withoutBlack = withoutBlack,
                                .difference = TQor::DifferenceFunction{difference},
                                .limits = {.mask = inkMask}};
    // The start is optional, but when given it must hold one value for each ink of the process.
    if (start) options.start.emplace(start, start + p.GetNrInks());
    const auto match = p.MatchLabGuess(ColorIn(lab, 3), std::move(options),
                                       {.tolerance = tolerance, .blackGeneration = blackGeneration});
    // The inks go to the host while the return value carries the difference, so a result of -1.0
    // means that `percent` was left untouched.
    std::ranges::copy(match.inks, percent);
    return match.difference;
  });
}

double TQor_ProcMatchLab(std::shared_ptr<TQorLibrary> library, const char* name, const double* lab,
                         bool relative, double* percent) {
  // The short form of the guess: no start, difference function 0, an empty ink mask and a
  // tolerance of 0. The process is made by name first; if that gives an empty handle, the result
  // is -1.0.
  return TQor_ProcMatchLabGuess(TQor_ProcDBNew(std::move(library), name), lab, relative, percent, nullptr,
                                false, false, 0, {}, TQor::CmykPolicy::Off, 0,
                                TQor::BlackGeneration::Maximum);
}
