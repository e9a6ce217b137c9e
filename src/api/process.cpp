/*
 * Offers the processes of an ink library to a host as plain functions on shared handles: making
 * and finding them, converting colours, storing them, and reading or changing what they hold.
 * Functions that need the factory go through WithProcesses, those on a process through Exported or
 * a helper built on it, each with the value to return when the handle is empty. Colour conversions
 * first settle the illuminant in Convert, and questions about an ICC profile first find the ICC
 * process in WithIccProc. A missing argument is often turned into an empty handle, so that one
 * path handles both. Result codes differ between the functions.
 */
#include "tqor/process.h"

#include <algorithm>
#include <cstdlib>

#include "api/exported_store.h"
#include "api/kept_texts.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/computed_profile.h"
#include "ink/tbackground.h"
#include "inkset/ink_matching.h"
#include "platform/icc/iccprofile.h"
#include "platform/numeric/finite.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"

using TQor::RenderingIntent;

using ProcHandle = std::shared_ptr<TProc>;

namespace {

// The version number that TQor_ProcSetIsStandardized gives a process.
constexpr int kStandardizedVersion = 122;

// ---- finding and making ----

ProcHandle NewOfInks(const LibraryHandle& library, TProcFac::Inks inks, char* buffer, int bufferSize) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) {
    const ProcHandle proc = f.MakeProc(inks);
    // The name comes from the process that was made, not from the request. A negative size counts
    // as 0, and a null buffer just means that the host does not ask for the name.
    if (proc && buffer) strncpy_w0(buffer, std::max(bufferSize, 0), proc->GetName());
    return proc;
  });
}

// A background that the ink covers; null without one.
std::shared_ptr<const TWFC> Covering(const InkHandle& ink) {
  return ink ? std::make_shared<TWFC>(std::make_shared<TBackground>(ink)) : nullptr;
}

// ---- colours ----

// Runs the body on the process and the illuminant to convert under. An empty process and an illuminant that
// does not fit give the value `refused`.
template <class Result, class Body>
Result Convert(const ProcHandle& proc, const TIlluminant* given, Result refused, Body&& body) {
  return Exported(proc, refused, [&](TProc& p) {
    // Null comes back when the given light does not fit, or when none is given and the library
    // lacks the process's own. The message below tells these two cases apart by `given`.
    const TIlluminant* const light = p.ResolveIlluminant(given);
    if (light) return body(p, light);
    const std::string& own = p.GetHeader().illum;
    error_mess_fl("The colours of the process \"" + p.GetName() + "\" are known in the light \"" + own +
                  "\" alone" +
                  (given ? ", not in \"" + given->GetName() + "\"." : ", which the library lacks."));
    return refused;
  });
}

RenderingIntent IntentOf(bool relative) {
  return relative ? RenderingIntent::Relative : RenderingIntent::Absolute;
}

// Without colours the host's arrays may be null.
bool AreGiven(int count, std::initializer_list<const void*> arrays) {
  // The count is tested first, so a host with nothing to convert may pass null. Colours then makes
  // empty spans from the same arguments, and the conversion sees zero colours instead of an error.
  return count <= 0 || ::AreGiven(arrays);
}

// Views a host's array as `count` colours of `channels` values: 5 colours of 4 inks give 20. A
// null array or a negative count gives an empty span, which is how an optional array such as
// `quality` is left out. The cast comes before the product, so that it is not computed in int.
template <class T>
std::span<T> Colours(T* values, int count, int channels) {
  return {values, values ? static_cast<std::size_t>(std::max(count, 0)) * channels : 0};
}

// Wraps the host's callback as a cancel test. `done` counts from 0 and the host from 1: of 10
// colours the first is reported as (10, 1). A nonzero answer asks to stop; without a callback the
// test is empty.
TProc::Cancel AskHost(TQorProgress progress, int total) {
  if (!progress) return {};
  return [=](int done) { return progress(nullptr, total, done + 1) != 0; };
}

// ---- what a process is, and changing it ----

const char* Text(const std::shared_ptr<const TProc>& proc, const std::string& (TProc::*get)() const) {
  // The getter has to return a reference, because the pointer handed out refers to the process's
  // own string. It holds only while the process lives and that string is unchanged. An empty
  // handle gives null.
  return Exported(proc, static_cast<const char*>(nullptr),
                  [=](const TProc& p) { return (p.*get)().c_str(); });
}

// The same for a field of the header. The kind of member pointer that the caller passes picks the
// overload, so the exported getters below all read alike.
const char* Text(const std::shared_ptr<const TProc>& proc, std::string ProcHeader::*field) {
  return Exported(proc, static_cast<const char*>(nullptr),
                  [=](const TProc& p) { return (p.GetHeader().*field).c_str(); });
}

// What was noted when it was measured stands with the measurements.
const char* Text(const ProcHandle& proc, const char* (TProc::*get)() const) {
  // Loading may change the process, so this overload takes a handle that is not const. For the two
  // kinds tested here the text is read only after Load; the others are asked directly.
  return Exported(proc, static_cast<const char*>(nullptr), [=](TProc& p) {
    if (p.IsDataProc() || p.IsXYZDevProc()) p.Load();
    return (p.*get)();
  });
}

// std::invoke lets the predicate be a member function of TProc or a lambda. An empty handle
// answers false, so false does not prove that a process exists.
template <class Predicate>
bool Is(const ProcHandle& proc, Predicate predicate) {
  return Exported(proc, false, [&](TProc& p) -> bool { return std::invoke(predicate, p); });
}

// Value is deduced from the setter alone. type_identity_t keeps the argument out of the deduction,
// so a value of another type converts to what the setter takes instead of causing a conflict.
template <class Value>
int Set(const ProcHandle& proc, void (TProc::*set)(Value), std::type_identity_t<Value> value) {
  return Do(proc, [&](TProc& p) { (p.*set)(value); });
}

// ---- ICC profiles ----

// Runs the body on the ICC process; for a part on the one that it belongs to.
template <class Result, class Body>
Result WithIccProc(const ProcHandle& proc, Result otherwise, Body&& body) {
  return Exported(proc, otherwise, [&](TProc& p) {
    // The base process is what counts, so a part of an ICC process answers with its owner's
    // profile. If the base is of another kind the cast gives null and the caller gets `otherwise`.
    // The local handle keeps the ICC process alive while the body runs.
    const auto icc = std::dynamic_pointer_cast<TProcICCDev>(p.GetBaseProc());
    return icc ? body(*icc) : otherwise;
  });
}

// Where the host wants the answer; it may have forgotten a place.
using Places = std::initializer_list<const void*>;

// `failure` is the message when the profile cannot be loaded.
template <class Body>
int TakeFromProfile(const ProcHandle& proc, Places places, std::string_view failure, Body&& body) {
  // The places are tested before the profile is fetched, so one null pointer gives -1 with nothing
  // written. The body runs only with a profile at hand and may write to all places; the result is
  // then 0.
  return WithIccProc(proc, -1, [&](TProcICCDev& icc) {
    if (!::AreGiven(places)) return -1;
    const TICCDeviceProf* const profile = icc.GetProfile();
    if (!profile) {
      error_mess_fl(failure, "tqor_proc");
      return -1;
    }
    body(*profile);
    return 0;
  });
}

// A null list gives an empty vector, which is different from a list of empty names. Otherwise the
// host has to supply `count` entries, since no end mark is looked for.
std::vector<std::string> ListOf(const char* const* names, int count) {
  std::vector<std::string> list;
  for (int i = 0; names && i < count; ++i) list.emplace_back(View(names[i]));
  return list;
}

}  // namespace

// ---- finding and making processes ----

ProcHandle TQor_ProcDBNew(LibraryHandle library, const char* name) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) { return f.MakeProc(View(name)); });
}

ProcHandle TQor_ProcXYZNew(LibraryHandle library, double kelvin) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) { return f.MakeXYZProc(kelvin); });
}

ProcHandle TQor_ProcLabNew(LibraryHandle library, double kelvin) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) { return f.MakeLabProc(kelvin); });
}

// The two overloads differ only in their last parameter: an overprint model here, a bool for
// `alwaysNew` in the next. The type of that argument decides which one a call reaches, and the
// setting that is not given keeps its default.
ProcHandle TQor_ProcNew(LibraryHandle library, const std::vector<InkHandle>& inks, int blackInk,
                        const char* name, char* buffer, int bufferSize, const TIlluminant* illuminant,
                        TQor::OverprintModel overprintModel) {
  return NewOfInks(library,
                   {.inks = inks,
                    .kInk = blackInk,
                    .name = std::string(View(name)),
                    .illuminant = illuminant,
                    .overprintModel = overprintModel},
                   buffer, bufferSize);
}

ProcHandle TQor_ProcNew(LibraryHandle library, const std::vector<InkHandle>& inks, int blackInk,
                        const char* name, char* buffer, int bufferSize, const TIlluminant* illuminant,
                        bool alwaysNew) {
  return NewOfInks(library,
                   {.inks = inks,
                    .kInk = blackInk,
                    .name = std::string(View(name)),
                    .illuminant = illuminant,
                    .alwaysNew = alwaysNew},
                   buffer, bufferSize);
}

// The unnamed int is accepted and ignored.
ProcHandle TQor_ProcUnifiedNew(LibraryHandle library, const std::vector<InkHandle>& inks,
                               const char* baseProcess, int blackInk, const char* name,
                               const TIlluminant* illuminant, InkHandle background, int,
                               TQor::OverprintModel inkModel) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) {
    const auto ground = Covering(background);
    // The base process is found by name first and then put on the same ground as the new process.
    // Both share one ground object, and without a background ink it is null for both.
    return f.MakeUnifiedProc({.inks = inks,
                              .base = f.MakeProc(f.MakeProc(View(baseProcess)), ground),
                              .kInk = blackInk,
                              .name = std::string(View(name)),
                              .illuminant = illuminant,
                              .background = ground,
                              .inkModel = inkModel});
  });
}

ProcHandle TQor_ProcNewForInkSet(LibraryHandle library, TQor::InkSet set) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) { return f.MakeProcForInkSet(set); });
}

ProcHandle TQor_ProcCopyWithBackground(const ProcHandle& proc, InkHandle background) {
  // The library is taken from the process itself, so the copy is made by the factory of the
  // library that the process belongs to. The source goes in as a shared handle, not as a bare
  // reference.
  return Exported(proc, ProcHandle(), [&](TProc& p) {
    return WithProcesses(*p.GetLibrary(), ProcHandle(),
                         [&](TProcFac& f) { return f.MakeProc(p.shared_from_this(), Covering(background)); });
  });
}

// `ifExists` has to be the number of an IfExists value, as the cast does not test it. The path is
// read as UTF-8.
ProcHandle TQor_ProcNewImport(LibraryHandle library, const char* path, int ifExists, const char* name,
                              std::map<std::string, std::vector<char>>* streams) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) {
    return f.MakeProcImport(Ostrel::FromUTF8String(View(path)), static_cast<IfExists>(ifExists), View(name),
                            streams);
  });
}

ProcHandle TQor_ProcNewImportICC(LibraryHandle library, const char* path, const char* name) {
  return WithProcesses(library, ProcHandle(), [&](TProcFac& f) {
    return f.ImportICCProfile(Ostrel::FromUTF8String(View(path)), View(name));
  });
}

// ---- colours ----

int TQor_ProcToXYZ(ProcHandle proc, const double* device, double* xyz, const TIlluminant* illuminant,
                   int count) {
  // A missing array is passed on as an empty process, so it gives the same result, 1, as an empty
  // handle or an illuminant that does not fit. With 4 inks and 2 colours 8 values are read and 6
  // written.
  return Convert(AreGiven(count, {device, xyz}) ? proc : nullptr, illuminant, 1,
                 [&](TProc& p, const TIlluminant* light) {
                   return p.ToXYZ(Colours(device, count, p.GetNrInks()), Colours(xyz, count, 3),
                                  {.illuminant = light});
                 });
}

// `relative` chooses only the rendering intent; the sizes are those of TQor_ProcToXYZ, with Lab in
// place of XYZ. The check of measured patches calls this with one colour and takes a result of 0
// as success.
int TQor_ProcToLAB(ProcHandle proc, bool relative, const double* device, double* lab,
                   const TIlluminant* illuminant, int count) {
  return Convert(AreGiven(count, {device, lab}) ? proc : nullptr, illuminant, 1,
                 [&](TProc& p, const TIlluminant* light) {
                   const auto intent = IntentOf(relative);
                   return p.ToLab(Colours(device, count, p.GetNrInks()), Colours(lab, count, 3),
                                  {.intent = intent, .illuminant = light});
                 });
}

// `lab` and `device` are required as soon as there is a colour, while `quality` may be null and
// then becomes an empty span. When given it needs one value for each colour.
int TQor_ProcFromLAB(ProcHandle proc, bool relative, const double* lab, double* device, double* quality,
                     const TIlluminant* illuminant, TQor::Resolution resolution,
                     const std::vector<bool>& inkMask, int count, TQorProgress progress,
                     TQor::CmykPolicy cmykPolicy, double tolerance, TQor::BlackGeneration blackGeneration,
                     bool prefersProfileTable) {
  return Convert(AreGiven(count, {lab, device}) ? proc : nullptr, illuminant, 1,
                 [&](TProc& p, const TIlluminant* light) {
                   const TProc::FromLabOptions options{.intent = IntentOf(relative),
                                                       .illuminant = light,
                                                       .resolution = resolution,
                                                       .limits = {.mask = inkMask},
                                                       .prefersProfileTable = prefersProfileTable,
                                                       .cmykPolicy = cmykPolicy,
                                                       .tolerance = tolerance,
                                                       .blackGeneration = blackGeneration};
                   // The host's callback is asked during the conversion and can stop it, so
                   // `device` need not be filled completely on return.
                   return p.FromLab(Colours(lab, count, 3), Colours(device, count, p.GetNrInks()),
                                    Colours(quality, count, 1), options, AskHost(progress, count));
                 });
}

int TQor_ProcFromXYZ(ProcHandle proc, const double* xyz, double* device, double* quality,
                     const TIlluminant* illuminant, TQor::Resolution resolution, int count,
                     TQorProgress progress) {
  // Missing arrays, an empty process and an unfit illuminant give -1 here, whereas the Lab
  // counterpart gives 1. A host should test for 0 or nonzero and not for one particular failure
  // value.
  return Convert(
      AreGiven(count, {xyz, device}) ? proc : nullptr, illuminant, -1,
      [&](TProc& p, const TIlluminant* light) {
        // The conversion is always absolute and without black generation; the host cannot choose
        // either. `par` only points to the map, so the map has to stay in this scope until FromXYZ
        // returns.
        const TMap map = p.MakeConversionMap(RenderingIntent::Absolute, TQor::GamutMapping::OfProcess,
                                             TQor::BlackGeneration::None);
        const TProc::FromXYZPar par{
            .map = &map, .illuminant = light, .resolution = resolution, .prefersProfileTable = true};
        return p.FromXYZ(Colours(xyz, count, 3), Colours(device, count, p.GetNrInks()),
                         Colours(quality, count, 1), par, AskHost(progress, count));
      });
}

std::shared_ptr<TOneMeasurement> TQor_ProcToMeasurement(ProcHandle proc, const double* device,
                                                        bool spectral) {
  // A null `device` is treated like an empty process and gives a null measurement.
  return Exported(device ? proc : nullptr, std::shared_ptr<TOneMeasurement>(), [&](TProc& p) {
    const auto values = Colours(device, 1, p.GetNrInks());
    // One infinite or NaN amount is enough to give null, and ToMeasurement is then not called.
    return std::shared_ptr<TOneMeasurement>(AllFinite(values) ? p.ToMeasurement(values, spectral) : nullptr);
  });
}

bool TQor_ProcIsInsideGamut(ProcHandle proc, const TIlluminant* illuminant, int relative, const double* lab) {
  return Convert(lab ? proc : nullptr, illuminant, false, [&](TProc& p, const TIlluminant* light) {
    // Any nonzero `relative` selects the relative intent. The gamut test works in XYZ, so the Lab
    // value is first converted in the space of that intent and light. False also stands for a
    // missing space, process or `lab`, not just for a colour outside.
    const auto space = p.GetLabSpace(IntentOf(relative), light, nullptr, "TQor_ProcIsInsideGamut");
    if (!space) return false;
    std::array<double, 3> xyz;
    space->LabToXYZ({lab, 3}, xyz);
    return p.IsInsideGamut(light, nullptr, xyz);
  });
}

// Success is 1 here, not 0, and failure is -1. A host can call first without `vertices` to learn
// the count and then again with room for them.
int TQor_GetGamutData(ProcHandle proc, const TIlluminant* illuminant, int flag, int* triangles,
                      double* vertices, const std::vector<bool>& inkMask) {
  int count = 0;
  const int result = Convert(proc, illuminant, -1, [&](TProc& p, const TIlluminant* light) {
    // Collecting the surface in a vector first means that the host's array is written only after
    // success. Without `vertices` the vector stays empty, so the copy below writes nothing to the
    // null pointer. No capacity comes in, so the array has to hold the whole surface.
    std::vector<double> surface;
    const auto found = p.GetGamutData(vertices ? &surface : nullptr, light, flag != 0, inkMask);
    if (!found) return -1;
    count = *found;
    std::ranges::copy(surface, vertices);
    return 1;
  });
  // This runs after a failure too, and the count is then still 0.
  Write(triangles, count);
  return result;
}

double TQor_ProcMatchLab(LibraryHandle library, const char* name, const double* lab, bool relative,
                         double* percent) {
  // Everything but the colour and the intent is fixed: no start, no ink mask, no CMYK policy and
  // the most black. A name that gives no process leads to an empty handle and so to -1.
  return TQor_ProcMatchLabGuess(TQor_ProcDBNew(std::move(library), name), lab, relative, percent, nullptr,
                                false, false, 0, {}, TQor::CmykPolicy::Off, 0,
                                TQor::BlackGeneration::Maximum);
}

double TQor_ProcMatchLabGuess(ProcHandle proc, const double* lab, bool relative, double* percent,
                              const double* start, bool searchesFromStart, bool withoutBlack, int difference,
                              const std::vector<bool>& inkMask, TQor::CmykPolicy cmykPolicy, double tolerance,
                              TQor::BlackGeneration blackGeneration) {
  // A negative result means that the process, `lab` or `percent` was missing; `percent` is then
  // untouched. Otherwise the result is the difference of the match and the inks go to `percent`.
  return Exported(lab && percent ? proc : nullptr, -1.0, [&](TProc& p) {
    TProc::MatchOptions options{.relative = relative,
                                .cmykPolicy = cmykPolicy,
                                .searchesFromStart = searchesFromStart,
                                .withoutBlack = withoutBlack,
                                .difference = TQor::DifferenceFunction{difference},
                                .limits = {.mask = inkMask}};
    // A start has to hold one value for each ink of the process. Null leaves the option empty,
    // which is not the same as a start of zeros.
    if (start) options.start.emplace(start, start + p.GetNrInks());
    const auto match = p.MatchLabGuess(ColorIn(lab, 3), std::move(options),
                                       {.tolerance = tolerance, .blackGeneration = blackGeneration});
    std::ranges::copy(match.inks, percent);
    return match.difference;
  });
}

// ---- storing ----

int TQor_ProcSave(ProcHandle proc, const char* name, bool overwrite, void* context,
                  int (*progress)(void* context, float percent)) {
  return Exported(proc, -1,
                  [&](TProc& p) { return p.Save(View(name), overwrite, ToProgress(progress, context)); });
}

int TQor_ProcExport(ProcHandle proc, const char* path,
                    const std::map<std::string, std::vector<char>>& streams,
                    const std::function<void(int percent)>& progress) {
  return Exported(proc, -1, [&](TProc& p) {
    return p.Export(Ostrel::FromUTF8String(View(path)), streams, FromHost(progress));
  });
}

int TQor_ProcUnload(const ProcHandle& proc) {
  return Do(proc, [](TProc& p) { p.Unload(); });
}

std::shared_ptr<TCgats> TQor_ProcToCgats(LibraryHandle library, ProcHandle proc, bool fourInksOnly) {
  // The library only has to be present; the process alone supplies the content.
  return Exported(library ? proc : nullptr, std::shared_ptr<TCgats>(),
                  [&](TProc& p) { return p.ToCgats(fourInksOnly); });
}

// ---- what a process is ----

const char* TQor_ProcGetName(std::shared_ptr<const TProc> proc) { return Text(proc, &TProc::GetName); }
const char* TQor_ProcGetGuiName(ProcHandle proc) { return Text(proc, &TProc::GetGuiName); }
const char* TQor_ProcGetProposedName(ProcHandle proc) { return Text(proc, &TProc::GetProposedName); }
const char* TQor_ProcGetUserName(ProcHandle proc) { return Text(proc, &ProcHeader::userName); }
const char* TQor_ProcGetType(ProcHandle proc) { return Text(proc, &TProc::GetType); }
const char* TQor_ProcGetDate(ProcHandle proc) { return Text(proc, &ProcHeader::date); }
const char* TQor_ProcGetIlluminant(ProcHandle proc) { return Text(proc, &ProcHeader::illum); }
const char* TQor_ProcGetSubstrate(ProcHandle proc) { return Text(proc, &ProcHeader::substrate); }
const char* TQor_ProcGetScreening(ProcHandle proc) { return Text(proc, &ProcHeader::screen); }
const char* TQor_ProcGetInkType(ProcHandle proc) { return Text(proc, &ProcHeader::inktype); }
const char* TQor_ProcGetOrlendID(ProcHandle proc) { return Text(proc, &ProcHeader::orlendid); }
const char* TQor_ProcGetProoferName(ProcHandle proc) { return Text(proc, &ProcHeader::proofer); }
const char* TQor_ProcGetInkLimit(ProcHandle proc) { return Text(proc, &ProcHeader::inklimit); }
const char* TQor_ProcGetEPLName(ProcHandle proc) { return Text(proc, &ProcHeader::eplname); }
const char* TQor_ProcGetMeasurementCondition(ProcHandle proc) {
  return Text(proc, &ProcHeader::meascondition);
}
const char* TQor_ProcGetChartName(ProcHandle proc) { return Text(proc, &TProc::GetChartName); }
const char* TQor_ProcGetGeometryName(ProcHandle proc) { return Text(proc, &TProc::GetGeometryName); }
const char* TQor_ProcGetSpectrophotometerName(ProcHandle proc) {
  return Text(proc, &TProc::GetSpectrophotometerName);
}
// An empty handle has 0 inks, so a loop over them does nothing. The black ink and the version
// below start from -1 in that case, since 0 is a valid index there.
int TQor_ProcGetNrInks(std::shared_ptr<const TProc> proc) { return proc ? proc->GetNrInks() : 0; }
int TQor_ProcGetKInk(ProcHandle proc) { return Told(proc ? proc->GetKInk() : -1); }
int TQor_ProcGetVersionNumber(ProcHandle proc) { return Told(proc ? proc->GetHeader().version : -1); }

std::vector<TQor::InkInfo> TQor_ProcGetInkInfo(std::shared_ptr<const TProc> proc) {
  return Exported(proc, std::vector<TQor::InkInfo>(), [](const TProc& p) { return p.GetInkInfo(); });
}

std::vector<InkHandle> TQor_ProcGetInks(std::shared_ptr<const TProc> proc) {
  // Some kinds load their inks first, which changes nothing that others see.
  return Exported(std::const_pointer_cast<TProc>(proc), std::vector<InkHandle>(),
                  [](TProc& p) { return p.GetInks(); });
}

std::vector<InkHandle> TQor_ProcToInks(ProcHandle proc) {
  return Exported(proc, std::vector<InkHandle>(), [](TProc& p) { return p.ToInks(); });
}

TQor::InkSet TQor_ProcGetInkSet(ProcHandle proc, bool exact) {
  return Exported(proc, TQor::InkSet::Unknown, [&](TProc& p) { return p.GetInkSet(exact); });
}

std::string TQor_ProcGetContentHash(ProcHandle proc, bool& failed) {
  // Set before the call, because the body does not run for an empty handle. The text returned then
  // is a message and not a hash, so `failed` has to be tested before the result is compared or
  // stored.
  failed = !proc;
  return Exported(proc, std::string("error getting content hash"),
                  [&](TProc& p) { return p.GetContentHash(failed); });
}

bool TQor_ProcIsICCProc(ProcHandle proc) { return Is(proc, &TProc::IsICCProc); }
// This question and the next have other names inside: IsHouseICCProc and IsExtendedGamutProc give
// the answers.
bool TQor_ProcIsVanuICCProc(ProcHandle proc) { return Is(proc, &TProc::IsHouseICCProc); }
bool TQor_ProcIsOrlendProc(ProcHandle proc) { return Is(proc, &TProc::IsExtendedGamutProc); }
bool TQor_ProcIsMCProc(ProcHandle proc) { return Is(proc, &TProc::IsMCProc); }
bool TQor_ProcIsNAndKProc(ProcHandle proc) { return Is(proc, &TProc::IsNAndKProc); }
bool TQor_ProcIsInkProc(ProcHandle proc) { return Is(proc, &TProc::IsInkProc); }
bool TQor_ProcIsPartProc(ProcHandle proc) { return Is(proc, &TProc::IsPartProc); }
bool TQor_ProcIsXYZDevProc(ProcHandle proc) { return Is(proc, &TProc::IsXYZDevProc); }
bool TQor_ProcIsInkDefined(ProcHandle proc) { return Is(proc, &TProc::IsInkDefined); }
bool TQor_ProcIsIlluminantIndependent(ProcHandle proc) { return Is(proc, &TProc::IsIlluminantIndependent); }
bool TQor_ProcIsCloudCache(ProcHandle proc) { return Is(proc, &TProc::IsCloudCache); }
bool TQor_ProcIsUsedToBeCloud(ProcHandle proc) { return Is(proc, &TProc::IsUsedToBeCloud); }

bool TQor_ProcIsReadOnly(ProcHandle proc, bool cloudRights) {
  // The flag decides whether the rights in the cloud count towards being read-only or are left out
  // of the answer.
  const auto rights = cloudRights ? TProc::CloudRights::counted : TProc::CloudRights::ignored;
  return Is(proc, [rights](TProc& p) { return p.IsReadOnly(rights); });
}

bool TQor_ProcIsDatabaseProc(ProcHandle proc) { return Is(proc, &TProc::IsDatabaseProc); }
bool TQor_ProcGetIsEditedProc(ProcHandle proc) {
  return Is(proc, [](TProc& p) { return p.GetHeader().isEdited; });
}

// ---- what the profile of an ICC process tells ----

int TQor_ProcICCGetCopyRightTag(ProcHandle proc, char* text) {
  // No size comes in, so the host's buffer needs room for the whole text. The same holds for the
  // description below.
  return TakeFromProfile(proc, {text},
                         "TQor_ProcICCGetCopyRightTag : Could not get the CopyRight Tag of the ICC profile",
                         [&](const TICCDeviceProf& profile) { WriteText(text, profile.GetCopyRight()); });
}

int TQor_ProcICCGetProfileDescriptionTag(ProcHandle proc, char* text) {
  return TakeFromProfile(
      proc, {text},
      "TQor_ProcICCGetProfileDescriptionTag : Could not get the ProfileDescription Tag of the ICC profile",
      [&](const TICCDeviceProf& profile) { WriteText(text, profile.GetProfileDescription()); });
}

int TQor_ProcICCGetMediaWhitePointTag(ProcHandle proc, double* xyz) {
  return TakeFromProfile(
      proc, {xyz},
      "TQor_ProcICCGetMediaWhitePointTag : Could not get the MediaWhitePoint Tag of the ICC profile",
      [&](const TICCDeviceProf& profile) { std::ranges::copy(profile.GetMediaWhite(), xyz); });
}

// All seven places are required: with one of them null the result is -1 and none is written. The
// year has a wider type because a year such as 2000 does not fit into a byte.
int TQor_ProcICCGetHeaderData(ProcHandle proc, unsigned char* majorVersion, unsigned char* minorVersion,
                              unsigned char* month, unsigned char* day, unsigned char* hour,
                              unsigned char* minute, unsigned int* year) {
  return TakeFromProfile(proc, {majorVersion, minorVersion, month, day, hour, minute, year},
                         "TQor_ProcICCGetHeaderData : Could not get the header data of the ICC profile",
                         [&](const TICCDeviceProf& profile) {
                           const auto header = profile.GetHeaderData();
                           *majorVersion = header.major;
                           *minorVersion = header.minor;
                           *month = header.month;
                           *day = header.day;
                           *hour = header.hour;
                           *minute = header.minute;
                           *year = header.year;
                         });
}

int TQor_ProcICCGetNrOfGridPointsA2B(ProcHandle proc) {
  // -1 stands both for a process that is not an ICC one and for an ICC process that gives no
  // number of grid points.
  return WithIccProc(proc, -1, [](TProcICCDev& icc) { return icc.GetNrOfGridPointsA2B().value_or(-1); });
}

int TQor_ProcICCGetNrOfGridPointsB2A(ProcHandle proc) {
  return WithIccProc(proc, -1, [](TProcICCDev& icc) { return icc.GetNrOfGridPointsB2A().value_or(-1); });
}

bool TQor_ProcIsICCProcWithPrivateTag(ProcHandle proc) {
  return WithIccProc(proc, false, [](TProcICCDev& icc) {
    const TICCDeviceProf* const profile = icc.GetProfile();
    // False covers a process of another kind, a profile that is not there and a profile without
    // the tag.
    return profile && profile->GetVanuPrivateTag();
  });
}

TQor::GamutMapping TQor_ProcICCGetGamutMappingTechnique(ProcHandle proc) {
  return WithIccProc(proc, TQor::GamutMapping::OfProcess,
                     [](TProcICCDev& icc) { return icc.GetGamutMappingTechnique(); });
}

std::shared_ptr<const TProcLinkGCRPar> TQor_ProcICCGetGCRParam(ProcHandle proc) {
  return WithIccProc(proc, std::shared_ptr<const TProcLinkGCRPar>(),
                     [](TProcICCDev& icc) { return icc.GetGCRPar(); });
}

int TQor_ProcICCGetGCRName(ProcHandle proc, const char** name) {
  // A null `name` becomes an empty handle, the same as a process that has no GCR parameters, so Do
  // needs to handle one case only.
  return Do(name ? TQor_ProcICCGetGCRParam(proc) : nullptr,
            [&](const TProcLinkGCRPar& gcr) { *name = gcr.GetName().c_str(); });
}

int TQor_ProcICCGetPrivateData(ProcHandle proc, char* measuredProfile, const char* const** dotGainCurves,
                               const char* const** refinementCurves, TQor::Resolution* resolution) {
  // This test has to come first, since the next lines write through the pointers before the
  // process is looked at. The text and the resolution are therefore reset even when the result is
  // -1, while the curve lists are set only on success.
  if (!AreGiven({measuredProfile, dotGainCurves, refinementCurves, resolution})) return Told(-1);
  *measuredProfile = '\0';
  *resolution = {};
  return WithIccProc(proc, -1, [&](TProcICCDev& icc) {
    // Only a house ICC process with a known resolution goes on. The tag is dereferenced below
    // without a test of its own and relies on this one.
    const auto resolutionOfTable = icc.IsHouseICCProc() ? icc.GetResolution() : std::nullopt;
    if (!resolutionOfTable) return -1;
    // The lists get exactly one entry for each ink, so the host can index them by ink. With 4 inks
    // and 2 stored names the last two are empty texts; surplus names are cut. KeepTexts supplies
    // the array to hand out, as `names` ends with this call.
    const auto keepForAllInks = [&](std::vector<std::string> names) {
      names.resize(icc.GetNrInks());
      return KeepTexts(names);
    };
    const ICCPrivateTag& tag = *icc.GetPrivateTag();
    WriteText(measuredProfile, tag.measuredProfileName);
    *dotGainCurves = keepForAllInks(tag.dotGainSimulationCurves);
    *refinementCurves = keepForAllInks(tag.refinementCurves);
    *resolution = *resolutionOfTable;
    return 0;
  });
}

char* TQor_ProcICCToBinaryStream(ProcHandle proc, int* size) {
  // The size is set to 0 only once an ICC process is found. For another kind or an empty handle it
  // stays as it was, so the host should test the returned pointer first.
  return WithIccProc(size ? proc : nullptr, static_cast<char*>(nullptr), [&](TProcICCDev& icc) -> char* {
    *size = 0;
    const TICCDeviceProf* const profile = icc.GetProfile();
    if (!profile) return nullptr;
    const std::string& bytes = profile->GetProfile();
    // The block belongs to the caller, who has to release it with free and not with delete, as it
    // comes from malloc.
    char* const block = static_cast<char*>(std::malloc(bytes.size()));
    if (!block) return nullptr;
    std::ranges::copy(bytes, block);
    *size = static_cast<int>(bytes.size());
    return block;
  });
}

ProcHandle TQor_ProcMakeICCProfile(ProcHandle proc, const int* inkOrder, const char* const* dotGainCurves,
                                   const char* const* refinementCurves, TQor::GamutMapping gamutMapping,
                                   TQor::Resolution resolution, void* context,
                                   int (*progress)(void* context, float percent), int* canceled,
                                   std::shared_ptr<const TProcLinkGCRPar> gcr) {
  return Exported(proc, ProcHandle(), [&](TProc& source) -> ProcHandle {
    // The number of inks is capped at what a profile can hold. The same number limits how many
    // entries are read from the ink order and from both curve lists, so each array that is given
    // needs that many.
    const int inks = std::min(source.GetNrInks(), kMostInksOfProfile);
    ICCProfileRequest request{.source = proc,
                              .dotGainCurves = ListOf(dotGainCurves, inks),
                              .refinementCurves = ListOf(refinementCurves, inks),
                              .gamutMapping = gamutMapping,
                              .resolution = resolution,
                              .gcr = std::move(gcr)};
    // Without an order from the host the request keeps its empty one.
    if (inkOrder) request.inkOrder.assign(inkOrder, inkOrder + inks);
    // Cleared before the work starts, so that an old 1 in the host's variable is not taken for a
    // cancellation of this run.
    Write(canceled, 0);
    if (progress)
      request.progress = [=](float percent) {
        // The host can stop the work only if it also gave `canceled`. With a null pointer a
        // nonzero answer is ignored and the profile is made to the end. The pointers are captured
        // by value and have to stay valid while the request is in use.
        const bool stops = progress(context, percent) != 0 && canceled;
        if (stops) *canceled = 1;
        return stops;
      };
    return MakeICCDevProc(request);
  });
}

// ---- changing it ----

int TQor_ProcSetUserName(ProcHandle proc, const char* name) {
  return Set(proc, &TProc::SetUserName, View(name));
}
int TQor_ProcSetInkType(ProcHandle proc, const char* inkType) {
  return Set(proc, &TProc::SetInkType, View(inkType));
}
int TQor_ProcSetOrlendID(ProcHandle proc, const char* id) { return Set(proc, &TProc::SetOrlendId, View(id)); }
int TQor_ProcSetMeasurementCondition(ProcHandle proc, const char* condition) {
  return Set(proc, &TProc::SetMeasurementCondition, View(condition));
}

int TQor_ProcSetChartName(ProcHandle proc, const char* name) {
  // The setter has a result of its own that the host should see, so this does not go through Set,
  // which would discard it. The same applies to the spectrophotometer name and the inks.
  return Exported(proc, -1, [&](TProc& p) { return p.SetChartName(View(name)); });
}

int TQor_ProcSetSpectrophotometerName(ProcHandle proc, const char* name) {
  return Exported(proc, -1, [&](TProc& p) { return p.SetSpectrophotometerName(View(name)); });
}

int TQor_ProcSetKInk(ProcHandle proc, int ink) { return Set(proc, &TProc::SetKInk, ink); }
int TQor_ProcSetIsProofProc(ProcHandle proc, bool isProof) {
  return Set(proc, &TProc::SetIsProofProc, isProof);
}
int TQor_ProcSetInks(ProcHandle proc, const std::vector<TQor::InkInfo>& inks) {
  return Exported(proc, -1, [&](TProc& p) { return p.SetInks(inks); });
}

int TQor_ProcSetProoferSettings(ProcHandle proc, const char* proofer, const char* inkLimit,
                                const char* eplName) {
  // The three settings are changed together and in one call on the process, so a host cannot leave
  // one out: it has to pass the old value to keep it.
  return Do(proc, [&](TProc& p) {
    p.SetProofer(View(proofer));
    p.SetInklimit(View(inkLimit));
    p.SetEPLName(View(eplName));
  });
}

// The result of Set is dropped here and in the next function, so a host does not learn that the
// handle was empty.
void TQor_ProcSetIsEditedProc(ProcHandle proc, bool isEdited) { Set(proc, &TProc::SetEdited, isEdited); }
void TQor_ProcSetIsStandardized(ProcHandle proc) { Set(proc, &TProc::SetVersion, kStandardizedVersion); }

int TQor_ProcICCSetForceB2A(ProcHandle proc, bool force) {
  // The setting exists only on ICC processes. A part passes it on to the process it belongs to,
  // where it holds for the owner as well.
  return WithIccProc(proc, -1, [force](TProcICCDev& icc) {
    icc.SetForceB2A(force);
    return 0;
  });
}

// ---- questions about the processes of a library ----

bool TQor_IsZelProcess(LibraryHandle library, const char* path) {
  // The library has to be present but takes no part in the answer, which depends on the file
  // alone.
  return Exported(library, false, [&](TLibrary&) {
    return TProcFac::IsNativeProcessFile(Ostrel::FromUTF8String(View(path)));
  });
}

bool TQor_IsICCProcess(LibraryHandle library, const char* path) {
  return Exported(library, false,
                  [&](TLibrary&) { return TProcFac::IsICCProfileFile(Ostrel::FromUTF8String(View(path))); });
}

int TQor_GetProcFromInk(LibraryHandle library, const char* book, const char* ink,
                        std::vector<std::string>* names) {
  return WithProcesses(names ? library : nullptr, -1, [&](TProcFac& f) {
    // The book and ink given by the host are completed from the library first, and the search uses
    // the completed names. Dereferencing `library` is possible because the body runs only with a
    // library.
    const TQor::InkInfo known = CompleteInk(*library->Get(), {book, ink});
    const auto found = f.GetProcFromInk(known.GetBookName(), known.GetInkName());
    // Names found are added at the end. What the vector held before stays, so a host can collect
    // the results for several inks, and a name found twice appears twice.
    names->insert(names->end(), found.begin(), found.end());
    return 0;
  });
}

std::string TQor_ProcGetUniqueName(LibraryHandle library, const std::string& prefix) {
  return WithProcesses(library, std::string(), [&](TProcFac& f) { return f.MakeUniqueName(prefix); });
}

int TQor_ProcInkCombinationIsMeasured(LibraryHandle library, const char* name, const double* device) {
  // Three answers are possible: 1 for a measured combination, 0 for one that is not, and -1 when
  // no process has this name. A missing library or `device` also gives 0. `device` needs one value
  // for each ink of the process.
  return WithProcesses(device ? library : nullptr, 0, [&](TProcFac& f) {
    const ProcHandle proc = f.MakeProc(View(name));
    if (!proc) return -1;
    return proc->InkCombinationIsMeasured({device, static_cast<std::size_t>(proc->GetNrInks())}) ? 1 : 0;
  });
}

bool TQor_ProcFacDisableDBSearch(LibraryHandle library, bool disable) {
  return WithProcesses(library, false, [&](TProcFac& f) { return f.DisableDBSearch(disable); });
}

void TQor_ProcRespectInkOrder(LibraryHandle library) {
  // WithProcesses needs a value to return, so the body gives a 0 that nobody reads. The setting is
  // made on the factory, not on one process.
  WithProcesses(library, 0, [](TProcFac& f) {
    f.SetRespectInkOrder();
    return 0;
  });
}

int TQor_IsCMY(int inks, const std::vector<bool>& inkMask) { return InkMaskIsCMY(inks, inkMask); }
