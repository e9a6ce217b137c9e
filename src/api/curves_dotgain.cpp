#include <cmath>
#include <type_traits>

#include "api/exported_curve.h"

using TQor::CurveResourceHandle;
using TQor::CurveType;
using TQor::CurveWarning;

namespace {

// Calls a function with the arrays of a host, which hold so many numbers each.
template <class Function, class... Arrays>
int WithArrays(int count, const Function& function, Arrays*... arrays) {
  if (count < 0 || !(arrays && ...)) return Mavel::BadValue;
  return function(std::span(arrays, static_cast<std::size_t>(count))...);
}

}  // namespace

int TQor_DGCConvert(LibraryHandle library, const char* name, const double* input, double* output,
                    double count) {
  return Exported(library, 1, [&](TLibrary& tree) {
    if (count < 0) return 0;  // done before it began
    const std::size_t size = input && output && count > 0 ? static_cast<std::size_t>(std::ceil(count)) : 0;
    return tree.GetCurveFactory()->DGCConvert(View(name), {input, size}, {output, size});
  });
}

CurveResourceHandle TQor_CurveDGCNew(LibraryHandle library, const std::string& name) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return Listed(curves, name, MavelDGCNew(curves.GetMavelLibrary(), name));
  });
}

CurveWarning TQor_CurveDGCNewFromASCIIFile(LibraryHandle library, const std::string& file, int skippedLines,
                                           char separator, const char* name) {
  const auto made = WithCurves(library, [&](TCurveFactory& curves) {
    const auto curve = MavelDGCNewFromASCIIFile(curves.GetMavelLibrary(), Ostrel::FromUTF8String(file),
                                                skippedLines, separator, Text(name));
    std::string ownName;
    MavelResourceGetName(curve, ownName);
    return curves.MakeCurve(ownName, curve);
  });
  return Require(made != nullptr, "NewDGCFromASCIIFile error");
}

CurveWarning TQor_CurveDGCSaveAsASCII(LibraryHandle library, const std::string& name, CurveType type,
                                      const char* file, char separator) {
  return CurveStatus(library, name, type, "SaveDGCCurveAsASCII error", MavelDGCSaveAsASCII,
                     Ostrel::FromUTF8String(Text(file)), separator);
}

bool TQor_CurveDGCIsRef(LibraryHandle library, CurveResourceHandle curve) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return MavelDGCIsRef(MavelResourceByHandle(curves.GetMavelLibrary(), curve));
  });
}

CurveWarning TQor_CurveDGCSetDesiredCurve(LibraryHandle library, const std::string& name,
                                          const char* desired) {
  return CurveStatus(library, name, CurveType::DotGain, "SetDGCDesiredCurve error", MavelDGCSetReference,
                     Text(desired));
}

CurveWarning TQor_CurveGetDesiredCurve(LibraryHandle library, const std::string& name, std::string& desired) {
  const bool isKnown = WithCurve(library, name, CurveType::DotGain, false, [&](TQor::TCurve& curve) {
    desired = static_cast<TQor::TDotGainCurve&>(curve).GetDesiredCurveName();
    return true;
  });
  return Require(isKnown, "GetDesiredCurveName error");
}

CurveWarning TQor_CurveSaveDGCAsDesiredCurve(LibraryHandle library, const std::string& name,
                                             const char* desired) {
  const int status = WithCurves(
      library, [&](TCurveFactory& curves) { return curves.SaveDGCAsDesiredCurve(name, Text(desired)); });
  return Warning(status, "SaveDGCAsDesiredCurve error");
}

// ---- measured pairs ----

int TQor_CurveDGCAddMeasuredValue(LibraryHandle library, const std::string& name, CurveType type,
                                  double input, double output, int unit) {
  return WithCurve(library, name, type, -1, [&](TQor::TCurve& curve) {
    return MavelDGCAddMeasuredValue(curve.GetResourceHandle(), input, output, unit);
  });
}

CurveWarning TQor_CurveDGCAddMeasuredValues(LibraryHandle library, const std::string& name, CurveType type,
                                            int count, const double* inputs, const double* outputs,
                                            int unit) {
  const auto add = [&](const Mavel::ResourcePtr& curve) {
    return WithArrays(
        count, [&](auto in, auto out) { return MavelDGCAddMeasuredValues(curve, in, out, unit); }, inputs,
        outputs);
  };
  return CurveStatus(library, name, type, "AddMeasuredValues error", add);
}

int TQor_CurveDGCChangeMeasuredValue(LibraryHandle library, const std::string& name, CurveType type,
                                     double input, double output, double newInput, double newOutput,
                                     int unit) {
  const int index = WithCurve(library, name, type, -1, [&](TQor::TCurve& curve) {
    return MavelDGCChangeMeasuredValue(curve.GetResourceHandle(), input, output, newInput, newOutput, unit);
  });
  return Checked(index, "ChangeDGCMeasuredValue error");
}

int TQor_CurveDGCChangeMeasuredValueByIndex(LibraryHandle library, const std::string& name, CurveType type,
                                            int index, int side, double value, int unit) {
  const int changed = WithCurve(library, name, type, -1, [&](TQor::TCurve& curve) {
    return MavelDGCChangeMeasuredValueByIndex(curve.GetResourceHandle(), index, side, value, unit);
  });
  return Checked(changed, "ChangeDGCMeasuredValueByIndex error");
}

CurveWarning TQor_CurveDGCDeleteMeasuredValue(LibraryHandle library, const std::string& name, CurveType type,
                                              double input, double output, int unit) {
  return CurveStatus(library, name, type, "DeleteDGCMeasuredValue error", MavelDGCDeleteMeasuredValue, input,
                     output, unit);
}

CurveWarning TQor_CurveDGCDeleteMeasuredValueByIndex(LibraryHandle library, const std::string& name,
                                                     CurveType type, int index) {
  return CurveStatus(library, name, type, "DeleteDGCMeasuredValueByIndex error",
                     MavelDGCDeleteMeasuredValueByIndex, index);
}

CurveWarning TQor_CurveDGCGetMeasuredValue(LibraryHandle library, const std::string& name, CurveType type,
                                           double* value, int index, int side, int unit) {
  return CurveStatus(library, name, type, "GetDGCMeasuredValue error", MavelDGCGetMeasuredValue, value, index,
                     side, unit);
}

int TQor_CurveDGCGetNrOfMeasuredValues(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurve(library, name, type, -1, [](TQor::TCurve& curve) {
    return MavelDGCGetNrOfMeasuredValues(curve.GetResourceHandle());
  });
}

CurveWarning TQor_CurveDGCSwapMeasuredValues(LibraryHandle library, const std::string& name, CurveType type) {
  return CurveStatus(library, name, type, "SwapDGCMeasuredValues error", MavelDGCSwapMeasuredValues);
}

// ---- what the curve prints ----

CurveWarning TQor_CurveDGCGetDotGainTable(LibraryHandle library, const std::string& name, CurveType type,
                                          int count, double* outputs) {
  const auto fill = [&](const Mavel::ResourcePtr& curve) {
    return WithArrays(
        count, [&](auto table) { return MavelDGCGetDotGainTable(curve, table); }, outputs);
  };
  return CurveStatus(library, name, type, "GetDGCDotGainTable error", fill);
}

CurveWarning TQor_CurveDGCGetDotGainTableAdvanced(LibraryHandle library, const std::string& name,
                                                  CurveType type, int count, const double* inputs,
                                                  double* outputs) {
  const auto fill = [&](const Mavel::ResourcePtr& curve) {
    return WithArrays(
        count, [&](auto in, auto out) { return MavelDGCGetDotGainTableAdvanced(curve, in, out); }, inputs,
        outputs);
  };
  return CurveStatus(library, name, type, "GetDGCCurveDotGainTableAdvanced error", fill);
}

CurveWarning TQor_CurveDGCGetDotGainValue(LibraryHandle library, const std::string& name, CurveType type,
                                          double input, double* output) {
  return CurveStatus(library, name, type, "GetDGCDotGainValue error", MavelDGCGetDotGainValue, input, output);
}

// ---- settings ----

#define GETTER(Name, Value)                                                                           \
  CurveWarning TQor_CurveDGCGet##Name(LibraryHandle library, const std::string& name, CurveType type, \
                                      std::add_pointer_t<Value> value) {                              \
    return CurveStatus(library, name, type, "GetDGC" #Name " error", MavelDGCGet##Name, value);       \
  }
#define SETTING(Name, Value, setFailure)                                                              \
  GETTER(Name, Value)                                                                                 \
  CurveWarning TQor_CurveDGCSet##Name(LibraryHandle library, const std::string& name, CurveType type, \
                                      Value value) {                                                  \
    return CurveStatus(library, name, type, setFailure, MavelDGCSet##Name, value);                    \
  }
GETTER(BumpParams, double)
SETTING(BumpLeft, int, "SetDGCBumpLeft error")
SETTING(LeftBumpRange, double, "SetDGCLeftBumpRange error")
SETTING(LeftDerivativeValue, double, "SetDGCLeftDerivativeValue error")
SETTING(Keep0, int, "SetDGCKeep0 error")
SETTING(Keep0Range, double, "SetDGCKeep0Range error")
SETTING(Keep100, int, "SetKeep100 error")
SETTING(MaxDensity, double, "SetDGCMaxDensity error")
SETTING(MaxValue, double, "SetDGCMaxValue error")
SETTING(MinValue, double, "SetDGCMinValue error")
SETTING(Optimize, int, "SetDGCOptimize error")
SETTING(SmoothingFactor, double, "SetDGCSmoothingFactor error")
SETTING(LeftMeasuredType, int, "SetDGCLeftMeasuredType error")
SETTING(RightMeasuredType, int, "SetDGCRightMeasuredType error")
#undef SETTING
#undef GETTER
