/*
 * Answers questions of hosts about the light sources of a library, adds new ones, and converts Lab
 * colours between two whites. Most functions run inside Exported, which gets the answer for a
 * failure along with the body. Functions with required output pointers check them first and pass a
 * null library when one is missing, so that both cases end in the same answer. TQor_IllumSave
 * turns plain numbers into a spectrum and leaves the storing to TQor_AddIlluminant.
 */
#include "tqor/illuminants.h"

#include <algorithm>
#include <iterator>

#include "api/exported.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/colour/labspace.h"

namespace {

// The list is empty when the library has no factory of illuminants.
std::vector<std::string> NamesOfLights(const TLibrary& library) {
  std::vector<std::string> names;
  if (const auto factory = library.GetIlluminantFactory())
    std::ranges::transform(factory->GetListOfIlluminants(), std::back_inserter(names), &TIlluminant::GetName);
  return names;
}

}  // namespace

// Like the next two, returns a plain pointer without ownership; the host must not delete it.
const TMeasGeom* TQor_GetDefaultGeometry(LibraryHandle library) {
  return Exported(library, static_cast<const TMeasGeom*>(nullptr),
                  [](TLibrary& l) { return l.GetDefaultGeometry(); });
}

const TIlluminant* TQor_GetDefaultIlluminant(LibraryHandle library) {
  return Exported(library, static_cast<const TIlluminant*>(nullptr),
                  [](TLibrary& l) { return l.GetDefaultIlluminant(); });
}

const TObserver* TQor_GetDefaultObserver(LibraryHandle library) {
  return Exported(library, static_cast<const TObserver*>(nullptr),
                  [](TLibrary& l) { return l.GetDefaultObserver(); });
}

// A null or empty name asks for the default illuminant. An unknown name does not fall back to it
// but gets the answer of FindIlluminant.
const TIlluminant* TQor_GetIlluminant(LibraryHandle library, const char* name) {
  return Exported(library, static_cast<const TIlluminant*>(nullptr), [&](TLibrary& l) {
    return View(name).empty() ? l.GetDefaultIlluminant() : l.FindIlluminant(View(name));
  });
}

std::vector<std::string> TQor_GetListOfIlluminantNames(LibraryHandle library) {
  return Exported(library, std::vector<std::string>(), NamesOfLights);
}

// Null gives an empty text, so hosts need not check the pointer first.
const char* TQor_IllumGetName(const TIlluminant* illuminant) {
  return illuminant ? illuminant->GetName().c_str() : "";
}

// Returns -1 when an output is missing or the name is unknown. Unlike in TQor_GetIlluminant, an
// empty name does not stand for the default here.
int TQor_IllumGetChromaticityAndTemperature(LibraryHandle library, const char* name, double* x, double* y,
                                            double* kelvin) {
  return Exported(x && y && kelvin ? library : nullptr, -1, [&](TLibrary& l) {
    const TIlluminant* const illuminant = l.FindIlluminant(View(name));
    return illuminant ? illuminant->GetChromaticityAndTemperature(*x, *y, *kelvin) : -1;
  });
}

// `values` receives a pointer to the numbers instead of a copy, so the host must neither change
// nor free them.
int TQor_IllumGetSpectrum(LibraryHandle library, const char* name, double* first, double* last,
                          const double** values, int* count) {
  return Exported(first && last && values && count ? library : nullptr, -1, [&](TLibrary& l) {
    const TIlluminant* const illuminant = l.FindIlluminant(View(name));
    // Checked before the first output is written: for an unknown name all four keep their old
    // content.
    if (!illuminant) return -1;
    *first = TSpectrum::kFirst;
    *last = TSpectrum::kLast;
    *count = TSpectrum::kCount;
    *values = illuminant->GetSpectrum()->GetUniformSpectrum().data();
    return 0;
  });
}

// Always uses the observer of 2 degrees, not the default one of a library. `xyz` needs room for
// three numbers and stays as it was when either pointer is null.
void TQor_IllumGetXYZ(const TIlluminant* illuminant, double* xyz) {
  if (illuminant && xyz) TObserver("2 degree").GetXYZ(*illuminant, ColorOut(xyz, 3));
}

// A light without a name is refused with -1, as is a null one.
int TQor_AddIlluminant(LibraryHandle library, const TOneMeasurement* light, const char* name) {
  return Exported(library, -1, [&](TLibrary& l) {
    return light && !View(name).empty() ? l.AddIlluminant(TSpectrum(light->GetUniformSpectrum()), name) : -1;
  });
}

// Takes `count` values at even distances from `first` to `last`, both included.
int TQor_IllumSave(LibraryHandle library, const char* name, double first, double last, const double* values,
                   int count, int geometry) {
  // One value alone has no distance to a next one: the division by count - 1 below would be by
  // zero.
  if (!values || count < 2) return Told(-1);
  return Guarded(-1, [&] {
    std::vector<double> wavelengths(count);
    // With first 380, last 730 and count 36 the step is 350 / 35 = 10, which gives 380, 390 and so
    // on up to 730.
    for (int i = 0; i < count; ++i) wavelengths[i] = first + i * (last - first) / (count - 1);
    const TEmissionSpectrum light(TSpectrum(wavelengths, {values, static_cast<std::size_t>(count)}),
                                  TMeasGeom(geometry));
    // `light` may be a local variable, since TQor_AddIlluminant builds a new TSpectrum from it.
    return TQor_AddIlluminant(library, &light, name);
  });
}

// `start` and `result` must each hold TSpectrum::kCount numbers. The spans take that length on
// trust from the bare pointers and cannot check it.
double TQor_CalculateMatchingSpectrum(LibraryHandle library, const double* start, double* result,
                                      const double* targetXYZ) {
  return Exported(start && result && targetXYZ ? library : nullptr, -1.0, [&](TLibrary& l) {
    return TIlluminantAndObserver(*l.GetDefaultIlluminant(), *l.GetDefaultObserver())
        .CalculateMatchingSpectrum(ColorIn(targetXYZ, 3),
                                   std::span<const double, TSpectrum::kCount>(start, TSpectrum::kCount),
                                   std::span<double, TSpectrum::kCount>(result, TSpectrum::kCount));
  });
}

// Works without a library. Each colour takes three numbers in both arrays; `count` is the number
// of colours.
int TQor_LabToXYZToLab(const double* labIn, const double* whiteIn, const double* whiteOut, double* labOut,
                       int count) {
  if (!labIn || !whiteIn || !whiteOut || !labOut) return Told(-1);
  // A negative count becomes 0 and converts nothing. The cast comes before the multiplication, so
  // that times 3 is not computed as an int, where a large count would overflow.
  const auto size = static_cast<std::size_t>(std::max(count, 0)) * 3;
  TLabSpace::LabToLab(ColorIn(whiteIn, 3), ColorIn(whiteOut, 3), {labIn, size}, {labOut, size});
  return 0;
}
