/*
 * Tells callers of the exported interface whether a name parses as a calibration name, and which
 * curve error came last.
 */
#include "curve/tcurvefactory.h"
#include "library/exported.h"

using ErrorCode = TQor::CurveException::ErrorCode;

bool TQor_CurveIsCalvoraCurveName(const std::string& name) {
  std::string calibration;
  return ParseCalibrationName(name, calibration) != kNoCalibrationName;
}

ErrorCode TQor_CurveGetLastError(std::shared_ptr<TQorLibrary> library) {
  return Exported(library, ErrorCode::NoLibrary, [](TLibrary& tree) {
    // A library without a curve factory reports the same code as no library.
    const auto curves = tree.GetCurveFactory();
    return curves ? static_cast<ErrorCode>(MavelGetLastError(curves->GetMavelLibrary()))
                  : ErrorCode::NoLibrary;
  });
}
