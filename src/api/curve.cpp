#include "tqor/curve.h"

#include "api/exported_curve.h"

bool TQor_CurveIsCalvoraCurveName(const std::string& name) { return IsCalibrationName(name); }

CurveError TQor_CurveGetLastError(LibraryHandle library) {
  return Exported(library, CurveError::NoLibrary, [](TLibrary& tree) {
    const auto curves = tree.GetCurveFactory();
    return curves ? static_cast<CurveError>(MavelGetLastError(curves->GetMavelLibrary()))
                  : CurveError::NoLibrary;
  });
}
