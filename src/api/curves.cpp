#include "tqor/curves.h"

#include <bit>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <tuple>
#include <type_traits>

#include "api/exported_curve.h"

using TQor::CurveGraphicDataType;
using TQor::CurvePackHandle;
using TQor::CurveResourceHandle;
using TQor::CurveType;
using TQor::CurveWarning;

namespace {

// What a function of mavel.h answers for the curve files of the library.
template <class Function, class... Arguments>
auto WithFiles(const LibraryHandle& library, const Function& function, const Arguments&... arguments) {
  return WithCurves(library,
                    [&](TCurveFactory& curves) { return function(curves.GetMavelLibrary(), arguments...); });
}

CurveResourceHandle HandleOf(const TCurveFactory::CurvePtr& curve) {
  return curve ? MavelHandleOf(curve->GetResourceHandle()) : nullptr;
}

// Keeps open what a function makes, and answers its handle.
template <class Make, class... Arguments>
CurveResourceHandle New(const LibraryHandle& library, const Make& make, const Arguments&... arguments) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const auto& files = curves.GetMavelLibrary();
    if (!files) error_mess_fl("The library has no folder for curves");
    return HandleOf(curves.MakeCurve(make(files, arguments...)));
  });
}

TCurveFactory::WithIssues ToWithIssues(bool keepsAll) {
  return keepsAll ? TCurveFactory::WithIssues::kept : TCurveFactory::WithIssues::leftOut;
}

fs::path Path(std::string_view text) { return Ostrel::FromUTF8String(std::string(text)); }

}  // namespace

// ---- any curve ----

bool TQor_CurveDoesExist(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurves(library, [&](TCurveFactory& curves) { return curves.DoesCurveExist(name, type); });
}

bool TQor_CurveCheckVersion(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurves(library, [&](TCurveFactory& curves) { return !curves.IsOfNewerVersion(name, type); });
}

bool TQor_CurveResourceIsChanged(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurve(library, name, type, false,
                   [](TQor::TCurve& curve) { return MavelResourceIsChanged(curve.GetResourceHandle()); });
}

int TQor_CurveGetMavelType(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurve(library, name, type, -1,
                   [](TQor::TCurve& curve) { return MavelResourceGetType(curve.GetResourceHandle()); });
}

CurveResourceHandle TQor_CurveGetMavelHandle(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return HandleOf(type == CurveType::None ? curves.FindUsedCurve(name) : curves.GetCurve(name, type));
  });
}

CurveResourceHandle TQor_InitCurveResource(LibraryHandle library, const std::string& name, bool reference) {
  return Told(WithCurves(
      library, [&](TCurveFactory& curves) { return HandleOf(curves.FindByName(name, reference)); }));
}

CurveWarning TQor_CurveGetNameAndTypeByHandle(LibraryHandle library, CurveResourceHandle curve,
                                              std::string& name, CurveType& type) {
  const auto found = WithCurves(library, [&](TCurveFactory& curves) { return curves.FindName(curve); });
  const auto number = std::to_string(std::bit_cast<std::uintptr_t>(curve));
  Require(found.has_value(), ("GetCurveNameAndTypeByHandle error " + number).c_str());
  std::tie(name, type) = *found;
  return CurveWarning::Done;
}

CurveWarning TQor_CurveGetResourceMavelName(LibraryHandle library, const std::string& name, CurveType type,
                                            std::string& ownName) {
  return CurveStatus(library, name, type, "GetMavelName error", MavelResourceGetName, ownName);
}

std::int64_t TQor_CurveGetModifiedDate(LibraryHandle library, const std::string& name, CurveType type) {
  using std::chrono::seconds, std::chrono::system_clock;
  if (!library) return Told(-1);
  const std::int64_t now =
      std::chrono::duration_cast<seconds>(system_clock::now().time_since_epoch()).count();
  return WithCurve(library, name, type, now, [](TQor::TCurve& curve) { return curve.GetModifiedDate(); });
}

std::string TQor_CurveGetContentHash(LibraryHandle library, const std::string& name, CurveType type,
                                     bool& failed) {
  failed = true;
  return WithCurve(library, name, type, std::string(),
                   [&](TQor::TCurve& curve) { return curve.GetContentHash(failed); });
}

CurveWarning TQor_CurveGetAnnotation(LibraryHandle library, const std::string& name, CurveType type,
                                     std::string& annotation) {
  return CurveStatus(library, name, type, "GetCurveAnnotation error", MavelGetAnnotation, annotation);
}

CurveWarning TQor_CurveSetAnnotation(LibraryHandle library, const std::string& name, CurveType type,
                                     const std::string& annotation) {
  const auto set = [&](const Mavel::ResourcePtr& curve) {
    return type == CurveType::Combiner ? -1 : MavelSetAnnotation(curve, annotation);
  };
  return CurveStatus(library, name, type, "SetCurveAnnotation error", set);
}

CurveWarning TQor_CurveResourceSaveAs(LibraryHandle library, const std::string& name, CurveType type,
                                      const std::string& newName) {
  return WarningWithReasons("SaveAs error", [&] {
    return WithCurves(library,
                      [&](TCurveFactory& curves) { return curves.ResourceSaveAs(name, type, newName); });
  });
}

CurveWarning TQor_RemoveCurve(LibraryHandle library, const std::string& name, CurveType type) {
  const bool isGone =
      WithCurves(library, [&](TCurveFactory& curves) { return curves.RemoveCurve(name, type); });
  return Require(isGone, "RemoveCurve error");
}

CurveWarning TQor_CurveRemoveFromCache(LibraryHandle library, const std::string& name, CurveType type) {
  WithCurves(library, [&](TCurveFactory& curves) { return curves.RemoveFromCache(name, type); });
  return CurveWarning::Done;
}

char** TQor_CurveListResources(LibraryHandle library, CurveType type, bool keepsAll) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return MavelMakeNameList(curves.ListResources(type, ToWithIssues(keepsAll)));
  });
}

std::vector<std::pair<std::string, CurveType>> TQor_CurveListAllResources(LibraryHandle library,
                                                                          bool keepsAll) {
  return WithCurves(library,
                    [&](TCurveFactory& curves) { return curves.ListAllResources(ToWithIssues(keepsAll)); });
}

std::vector<std::pair<std::string, CurveType>> TQor_CurveListAllWithIntegrityIssues(LibraryHandle library) {
  return WithCurves(library, [](TCurveFactory& curves) { return curves.ListAllWithIntegrityIssues(); });
}

// ---- what a curve corrects ----

namespace {

Mavel::Question Ask(const char* book, const char* ink, const char* dot, double ruling, double angle,
                    CurveGraphicDataType data) {
  const auto known = data == CurveGraphicDataType::Images ? data : CurveGraphicDataType::LineArt;
  return {Text(book), Text(ink), Text(dot), ruling, angle, static_cast<int>(known)};
}

constexpr int kAbsent = static_cast<int>(CurveError::NoCurve);

}  // namespace

CurveWarning TQor_CurveGetCompensationName(LibraryHandle library, const std::string& name, CurveType type,
                                           const char* book, const char* ink, const char* dot, double ruling,
                                           double angle, CurveGraphicDataType data, std::string& curve) {
  const int status = WithCurve(library, name, type, kAbsent, [&](TQor::TCurve& asked) {
    return MavelResourceGetCompensationName(asked.GetResourceHandle(),
                                            Ask(book, ink, dot, ruling, angle, data), curve);
  });
  return Require(status >= 0, "GetCurveCompensationName error");
}

CurveWarning TQor_CurveGetCompensationTable(LibraryHandle library, const std::string& name, CurveType type,
                                            int count, double* table, const char* book, const char* ink,
                                            const char* dot, double ruling, double angle,
                                            CurveGraphicDataType data) {
  const int status = WithCurve(library, name, type, kAbsent, [&](TQor::TCurve& asked) -> int {
    if (count < 0 || !table) return Mavel::BadValue;
    return asked.GetCompensationTable({table, static_cast<std::size_t>(count)},
                                      Ask(book, ink, dot, ruling, angle, data));
  });
  return Require(status >= 0, "CurveGetCompensationTable error");
}

CurveWarning TQor_CurveGetCompensationValue(LibraryHandle library, const std::string& name, CurveType type,
                                            double value, double* corrected, const char* book,
                                            const char* ink, const char* dot, double ruling, double angle,
                                            CurveGraphicDataType data) {
  const int status = WithCurve(library, name, type, kAbsent, [&](TQor::TCurve& asked) -> int {
    if (!corrected) return Mavel::BadValue;
    return asked.GetCompensationValue(value, *corrected, Ask(book, ink, dot, ruling, angle, data));
  });
  return Require(status >= 0, "CurveGetCompensationValue error");
}

int TQor_DGCConvert(LibraryHandle library, const char* name, const double* input, double* output,
                    double count) {
  return Exported(library, 1, [&](TLibrary& tree) {
    if (count < 0) return 0;  // done before it began
    const std::size_t size = input && output && count > 0 ? static_cast<std::size_t>(std::ceil(count)) : 0;
    return tree.GetCurveFactory()->DGCConvert(View(name), {input, size}, {output, size});
  });
}

// ---- dot-gain and reference curves ----

namespace {

// Calls a function with the arrays of a host, which hold so many numbers each.
template <class Function, class... Arrays>
int WithArrays(int count, const Function& function, Arrays*... arrays) {
  if (count < 0 || !(arrays && ...)) return Mavel::BadValue;
  return function(std::span(arrays, static_cast<std::size_t>(count))...);
}

}  // namespace

CurveResourceHandle TQor_CurveDGCNew(LibraryHandle library, const std::string& name) {
  return New(library, MavelDGCNew, name);
}

CurveWarning TQor_CurveDGCNewFromASCIIFile(LibraryHandle library, const std::string& file, int skippedLines,
                                           char separator, const char* name) {
  return WarningWithReasons("NewDGCFromASCIIFile error", [&] {
    return WithCurves(library, [&](TCurveFactory& curves) {
      const auto made = curves.MakeCurve(MavelDGCNewFromASCIIFile(curves.GetMavelLibrary(), Path(file),
                                                                  skippedLines, separator, Text(name)));
      return made ? 0 : static_cast<int>(CurveError::Failed);
    });
  });
}

CurveWarning TQor_CurveDGCSaveAsASCII(LibraryHandle library, const std::string& name, CurveType type,
                                      const char* file, char separator) {
  return CurveStatus(library, name, type, "SaveDGCCurveAsASCII error", MavelDGCSaveAsASCII, Path(View(file)),
                     separator);
}

bool TQor_CurveDGCIsRef(LibraryHandle library, CurveResourceHandle curve) {
  return WithFiles(library, [&](const Mavel::LibraryPtr& files) {
    return MavelDGCIsRef(MavelResourceByHandle(files, curve));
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
  return WarningWithReasons("SaveDGCAsDesiredCurve error", [&] {
    return WithCurves(
        library, [&](TCurveFactory& curves) { return curves.SaveDGCAsDesiredCurve(name, Text(desired)); });
  });
}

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

// ---- the settings of a dot-gain or reference curve ----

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
SETTING(Keep0, int, "SetDGCKeep0 error")
SETTING(Keep0Range, double, "SetDGCKeep0Range error")
SETTING(Keep100, int, "SetKeep100 error")
SETTING(MinValue, double, "SetDGCMinValue error")
SETTING(MaxValue, double, "SetDGCMaxValue error")
SETTING(Optimize, int, "SetDGCOptimize error")
SETTING(SmoothingFactor, double, "SetDGCSmoothingFactor error")
SETTING(BumpLeft, int, "SetDGCBumpLeft error")
SETTING(LeftBumpRange, double, "SetDGCLeftBumpRange error")
GETTER(BumpParams, double)
SETTING(LeftDerivativeValue, double, "SetDGCLeftDerivativeValue error")
SETTING(LeftMeasuredType, int, "SetDGCLeftMeasuredType error")
SETTING(RightMeasuredType, int, "SetDGCRightMeasuredType error")
SETTING(MaxDensity, double, "SetDGCMaxDensity error")
#undef SETTING
#undef GETTER

// ---- curve strategies ----

namespace {

// Calls a function that answers a node, and writes it to the buffer of the host. The answer also tells of a
// node that was there already.
template <class Function, class... Arguments>
int IntoBuffer(char* buffer, const Function& function, const Arguments&... arguments) {
  std::string text;
  const int status = function(arguments..., text);
  if (buffer && (status >= 0 || status == Mavel::NodeExists))
    strncpy_w0(buffer, TQor::kCurveNodeTextSize, text);
  return status;
}

// The same for a strategy.
template <class Function, class... Arguments>
int NodeStatus(const LibraryHandle& library, const std::string& name, char* buffer, const Function& function,
               const Arguments&... arguments) {
  return WithCurve(library, name, CurveType::Strategy, static_cast<int>(CurveError::NoCurve),
                   [&](TQor::TCurve& curve) {
                     return IntoBuffer(buffer, function, curve.GetResourceHandle(), arguments...);
                   });
}

// Fills `answer` with what a function gives for a strategy.
template <class Answer, class Function, class... Arguments>
CurveWarning Collect(const LibraryHandle& library, const std::string& name, const char* failure,
                     Answer& answer, const Function& function, const Arguments&... arguments) {
  const bool isKnown = WithCurve(library, name, CurveType::Strategy, false, [&](TQor::TCurve& curve) {
    answer = function(curve.GetResourceHandle(), arguments...);
    return true;
  });
  return Require(isKnown, failure);
}

// The same for the name of a curve, which may not be empty.
template <class Function, class... Arguments>
CurveWarning FindCurve(const LibraryHandle& library, const std::string& name, const char* failure,
                       std::string& file, const Function& function, const Arguments&... arguments) {
  std::string found;
  Collect(library, name, failure, found, function, arguments...);
  Require(!found.empty(), failure);
  file = found;
  return CurveWarning::Done;
}

}  // namespace

CurveResourceHandle TQor_CurveStrategyNew(LibraryHandle library, const std::string& name) {
  return New(library, MavelStrategyNew, name);
}

CurveWarning TQor_CurveStrategyGetInfoOfRoot(LibraryHandle library, const std::string& name,
                                             TQor::NodeProperties* info) {
  return CurveStatus(library, name, CurveType::Strategy, "GetStrategyInfoOfRoot error",
                     MavelStrategyGetInfoOfRoot, info);
}

CurveWarning TQor_CurveStrategyGetInfoOfChild(LibraryHandle library, const std::string& name,
                                              const char* node, int index, TQor::NodeProperties* info) {
  return CurveStatus(library, name, CurveType::Strategy, "GetStrategyInfoOfChild error",
                     MavelStrategyGetInfoOfChild, Text(node), index, info);
}

int TQor_CurveStrategyGetCurveNodeType(LibraryHandle library, const std::string& name, const char* node) {
  const int type = WithCurve(library, name, CurveType::Strategy, -1, [&](TQor::TCurve& curve) {
    return MavelStrategyGetCurveNodeType(curve.GetResourceHandle(), Text(node));
  });
  return Checked(type, "GetStrategyCurveNodeType error");
}

CurveWarning TQor_CurveStrategyGetAllowedElementTypesForInsertion(LibraryHandle library,
                                                                  const std::string& name, const char* node,
                                                                  char* types) {
  return Warning(
      NodeStatus(library, name, types, MavelStrategyGetAllowedElementTypesForInsertion, Text(node)),
      "GetStrategyAllowedElementTypesForInsertion error");
}

CurveWarning TQor_CurveStrategyInsertNode(LibraryHandle library, const std::string& name,
                                          const std::string& parent, char type, const char* value,
                                          const char* value2, char* inserted) {
  const int status =
      NodeStatus(library, name, inserted, MavelStrategyInsertNode, parent, type, Text(value), Text(value2));
  return status == Mavel::NodeExists ? CurveWarning(status)
                                     : Warning(status, "CurveStrategyInsertNode error");
}

CurveWarning TQor_CurveStrategyChangeValuesOfNode(LibraryHandle library, const std::string& name,
                                                  const char* node, const char* type, const char* value,
                                                  const char* value2, char* changed) {
  return Warning(NodeStatus(library, name, changed, MavelStrategyChangeValuesOfNode, Text(node), Text(type),
                            Text(value), Text(value2)),
                 "ChangeStrategyValuesOfNode error");
}

CurveWarning TQor_CurveStrategyRemoveNode(LibraryHandle library, const std::string& name, char* node) {
  const auto remove = [&](const Mavel::ResourcePtr& strategy, std::string& parent) {
    parent = View(node);
    return MavelStrategyRemoveNode(strategy, parent);
  };
  return Warning(NodeStatus(library, name, node, remove), "CurveStrategyRemoveNode error");
}

CurveWarning TQor_CurveStrategySetExpandedStateOfNode(LibraryHandle library, const std::string& name,
                                                      const char* node, int expanded) {
  return CurveStatus(library, name, CurveType::Strategy, "SetStrategyExpandedStateOfNode error",
                     MavelStrategySetExpandedStateOfNode, Text(node), expanded);
}

CurveWarning TQor_CurveStrategySetDGCNode(LibraryHandle library, const std::string& name, const char* parent,
                                          const char* book, const char* ink, const char* curve,
                                          char* changed) {
  return Warning(NodeStatus(library, name, changed, MavelStrategySetDGCNode, Text(parent), Text(book),
                            Text(ink), Text(curve)),
                 "CurveStrategySetDGCNode error");
}

CurveWarning TQor_CurveStrategySetCVCurveSetNode(LibraryHandle library, const std::string& name,
                                                 const char* parent, const char* book, const char* ink,
                                                 const char* set, char* changed) {
  return Warning(NodeStatus(library, name, changed, MavelStrategySetCVCurveSetNode, Text(parent), Text(book),
                            Text(ink), Text(set)),
                 "CurveStrategySetCVCurveNode error");
}

CurveWarning TQor_CurveStrategyGetAllUsedCurves(LibraryHandle library, const std::string& name,
                                                std::set<std::string>& files) {
  return Collect(library, name, "GetCurveStrategyAllUsedCurves error", files, MavelStrategyGetAllUsedCurves);
}

CurveWarning TQor_CurveStrategyGetAllUsedDotshapes(LibraryHandle library, const std::string& name,
                                                   std::set<std::string>& dots) {
  return Collect(library, name, "GetAllCurveStrategyUsedDotshapes error", dots,
                 MavelStrategyGetAllUsedDotShapes);
}

CurveWarning TQor_CurveStrategyGetAllUsedRulings(LibraryHandle library, const std::string& name,
                                                 std::set<double>& rulings) {
  return Collect(library, name, "GetAllCurveStrategyUsedRulings error", rulings,
                 MavelStrategyGetAllUsedRulings);
}

CurveWarning TQor_CurveStrategyGetCompensationFileNameForDot(LibraryHandle library, const std::string& name,
                                                             const std::string& book, const std::string& ink,
                                                             const std::string& dot, std::string& file) {
  return FindCurve(library, name, "TQor_CurveStrategyGetCompensationFileNameForDot error", file,
                   MavelStrategyGetCompensationFileNameForDot, book, ink, dot);
}

CurveWarning TQor_CurveStrategyGetCompensationFileNameForRuling(LibraryHandle library,
                                                                const std::string& name, double ruling,
                                                                std::string& file) {
  return FindCurve(library, name, "TQor_CurveStrategyGetCompensationFileNameForRuling error", file,
                   MavelStrategyGetCompensationFileNameForRuling, ruling);
}

std::vector<std::string> TQor_CurveStrategyGetReferencedObjects(LibraryHandle library,
                                                                const std::string& name) {
  return WithCurve(library, name, CurveType::Strategy, std::vector<std::string>(), [](TQor::TCurve& curve) {
    return MavelStrategyGetReferencedObjects(curve.GetResourceHandle());
  });
}

Mavel::Inks TQor_CurveStrategyGetUsedInks(LibraryHandle library, const std::string& name) {
  return WithCurve(library, name, CurveType::Strategy, Mavel::Inks(),
                   [](TQor::TCurve& curve) { return MavelStrategyGetUsedInks(curve.GetResourceHandle()); });
}

// ---- calibration curve sets ----

CurveResourceHandle TQor_CurveCalvoraStratNew(LibraryHandle library, const std::string& name) {
  return New(library, MavelCalvoraStratNew, name);
}

Mavel::Inks TQor_CurveCalvoraStrategyGetUsedInks(LibraryHandle library, const std::string& name) {
  return WithCurve(library, name, CurveType::CalibrationSet, Mavel::Inks(),
                   [](TQor::TCurve& curve) { return MavelCalvoraStratGetInks(curve.GetResourceHandle()); });
}

// ---- combiners ----

namespace {

template <class Item, class Read>
auto ReadList(const Item* items, int count, const Read& read) {
  std::vector<std::invoke_result_t<Read, Item>> list;
  for (int i = 0; items && i < count; ++i) list.push_back(read(items[i]));
  return list;
}

int AddToCombiner(const LibraryHandle& library, CurveResourceHandle combiner, const char* name, int inverse) {
  return WithFiles(library, [&](const Mavel::LibraryPtr& files) {
    return MavelCombinerAdd(MavelResourceByHandle(files, combiner), Text(name), inverse);
  });
}

}  // namespace

CurveResourceHandle TQor_CurveCombinerNew(LibraryHandle library, const char* const* names, int count) {
  return TQor_CurveCombinerNewAdvanced(std::move(library), names, count, nullptr);
}

CurveResourceHandle TQor_CurveCombinerNewAdvanced(LibraryHandle library, const char* const* names, int count,
                                                  int* refused) {
  return New(library, [&](const auto& files) {
    return MavelCombinerNew(files, ReadList(names, count, Text), refused);
  });
}

CurveResourceHandle TQor_CurveCombinerNewFromResources(LibraryHandle library,
                                                       const CurveResourceHandle* handles, int count,
                                                       int* refused) {
  return New(library, [&](const auto& files) {
    const auto open = [&](CurveResourceHandle handle) { return MavelResourceByHandle(files, handle); };
    return MavelCombinerNewFromResources(files, ReadList(handles, count, open), refused);
  });
}

CurveWarning TQor_CurveCombinerAdd(LibraryHandle library, CurveResourceHandle combiner, const char* name) {
  return Warning(AddToCombiner(library, combiner, name, 0), "MavelCombinerAdd error");
}

CurveWarning TQor_CurveCombinerAddAdvanced(LibraryHandle library, CurveResourceHandle combiner,
                                           const char* name, int inverse) {
  return Warning(AddToCombiner(library, combiner, name, inverse), "MavelCombinerAddAdvanced error");
}

CurveWarning TQor_CurveCombinerAddResource(LibraryHandle library, CurveResourceHandle combiner,
                                           CurveResourceHandle curve, int inverse) {
  const auto add = [&](const Mavel::LibraryPtr& files) {
    return MavelCombinerAddResource(MavelResourceByHandle(files, combiner),
                                    MavelResourceByHandle(files, curve), inverse);
  };
  return Warning(WithFiles(library, add), "MavelCombinerAddResource error");
}

// ---- archives ----

CurveWarning TQor_CurveResourceExport(LibraryHandle library, const std::string& name, const char* archive,
                                      const TQorCurveStreams& streams) {
  return Warning(WithFiles(library, MavelResourceExport, name, Path(View(archive)), streams),
                 "ExportCurve error");
}

CurveWarning TQor_CurveResourceImport(LibraryHandle library, const std::string& archive, const char* newName,
                                      TQorCurveStreams* streams) {
  return WarningWithReasons("ImportCurve error", [&] {
    return WithFiles(library, MavelResourceImport, Path(archive), Text(newName), streams);
  });
}

std::shared_ptr<TQor::CurveInfo> TQor_CurveResourceGetImportInfo(LibraryHandle library,
                                                                 const std::string& archive) {
  MavelImportInfo info = WithFiles(library, MavelResourceGetImportInfo, Path(archive));
  return std::make_shared<TQor::CurveInfo>(
      TQor::CurveInfo{info.readable, MavelTypeToCurveType(info.type), std::move(info.name), info.exists,
                      std::move(info.annotation), std::move(info.referenceList)});
}

std::string TQor_CurveGetArchiveHeaderType(CurveType type) {
  return MavelGetArchiveHeaderType(CurveTypeToMavelType(type));
}

CurvePackHandle TQor_CurveFilePackerNew(LibraryHandle library, const char* const* names,
                                        const char* archive) {
  std::vector<std::string> list;
  for (; names && *names; ++names) list.emplace_back(*names);
  return WithFiles(library, MavelFilePackerNew, list, Path(View(archive)));
}

CurvePackHandle TQor_CurveFilePackerOpen(LibraryHandle library, const char* archive, const char* only) {
  return Told(WithFiles(library, MavelFilePackerOpen, Path(View(archive)), Text(only)));
}

CurveWarning TQor_CurveFilePackerPack(LibraryHandle library, CurvePackHandle pack) {
  return Warning(WithFiles(library, MavelFilePackerPack, pack), "MavelFilePackerPack error");
}

CurveWarning TQor_CurveFilePackerUnpack(LibraryHandle library, CurvePackHandle pack, bool overwrite) {
  return Warning(WithFiles(library, MavelFilePackerUnpack, pack, overwrite), "MavelFilePackerUnpack error");
}

CurveWarning TQor_CurveFilePackerClose(LibraryHandle library, CurvePackHandle pack) {
  return Warning(WithFiles(library, MavelFilePackerClose, pack), "MavelFilePackerClose error");
}

char** TQor_CurveFilePackerListAllResourcesInPack(LibraryHandle library, CurvePackHandle pack) {
  return MavelMakeNameList(WithFiles(library, MavelFilePackerListAllResourcesInPack, pack));
}

char** TQor_CurveFilePackerListExistingResources(LibraryHandle library, CurvePackHandle pack) {
  return MavelMakeNameList(WithFiles(library, MavelFilePackerListExistingResources, pack));
}

char** TQor_CurveFilePackerListMissingResources(LibraryHandle library, CurvePackHandle pack) {
  return MavelMakeNameList(WithFiles(library, MavelFilePackerListMissingResources, pack));
}

// ---- all curves of a library ----

bool TQor_CurveSetCalvoraSupport(LibraryHandle library, bool on) {
  return library && WithFiles(library, MavelSetCalvoraSupport, on);
}

bool TQor_IsMavelLibraryInitialized(LibraryHandle library) {
  return library && WithFiles(library, [](const Mavel::LibraryPtr& files) { return files != nullptr; });
}

bool TQor_SetMavelLogFunction(LibraryHandle library, TQor::CurveLogFunction log) {
  if (!TQor_IsMavelLibraryInitialized(library)) return false;
  WithFiles(library, MavelSetLogFunction, log);
  return true;
}
