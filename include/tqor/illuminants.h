#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/library.h"

// The illuminants of a library, and what colours are meant for when nothing else is said. Objects stay good
// while the host holds the library. Names are found in any letter case, and those of the CIE by their short
// form: "D50", unless another light is called that.
//
// An empty library, and a name that it does not know, give the value in brackets.

TQOR_EXPORT const TMeasGeom* TQor_GetDefaultGeometry(std::shared_ptr<TQorLibrary> library);      // (null)
TQOR_EXPORT const TIlluminant* TQor_GetDefaultIlluminant(std::shared_ptr<TQorLibrary> library);  // (null)
TQOR_EXPORT const TObserver* TQor_GetDefaultObserver(std::shared_ptr<TQorLibrary> library);      // (null)

// The default one for an empty name (null).
TQOR_EXPORT const TIlluminant* TQor_GetIlluminant(std::shared_ptr<TQorLibrary> library, const char* name);
TQOR_EXPORT std::vector<std::string> TQor_GetListOfIlluminantNames(
    std::shared_ptr<TQorLibrary> library);                                 // (none)
TQOR_EXPORT const char* TQor_IllumGetName(const TIlluminant* illuminant);  // ("")
// 0 when done (-1).
TQOR_EXPORT int TQor_IllumGetChromaticityAndTemperature(std::shared_ptr<TQorLibrary> library,
                                                        const char* name, double* x, double* y,
                                                        double* kelvin);
// The values belong to the illuminant; `first` and `last` are the wavelengths of their ends (-1).
TQOR_EXPORT int TQor_IllumGetSpectrum(std::shared_ptr<TQorLibrary> library, const char* name, double* first,
                                      double* last, const double** values, int* count);
// Its white for the 2 degree observer (unchanged without an illuminant).
TQOR_EXPORT void TQor_IllumGetXYZ(const TIlluminant* illuminant, double* xyz);

// Add a light to the library, and write its file for the next time. -1 when either fails; a light without a
// file still serves while the library is open.
TQOR_EXPORT int TQor_AddIlluminant(std::shared_ptr<TQorLibrary> library, const TOneMeasurement* light,
                                   const char* name);
// Takes at least two values, evenly between both wavelengths, and the number of the geometry they were
// measured in.
TQOR_EXPORT int TQor_IllumSave(std::shared_ptr<TQorLibrary> library, const char* name, double first,
                               double last, const double* values, int count, int geometry);

// Changes 36 values as smoothly as can be until they have the target XYZ under the library's defaults.
// Answers how far from it they remain (-1).
TQOR_EXPORT double TQor_CalculateMatchingSpectrum(std::shared_ptr<TQorLibrary> library, const double* start,
                                                  double* result, const double* targetXYZ);

// From Lab on one white to Lab on another; 0. Input and output may be the same.
TQOR_EXPORT int TQor_LabToXYZToLab(const double* labIn, const double* whiteIn, const double* whiteOut,
                                   double* labOut, int count);
