#include "api/exported_curve.h"

using TQor::CurveResourceHandle;
using TQor::CurveWarning;
using enum TQor::CurveType;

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
  return WithCurve(library, name, Strategy, static_cast<int>(CurveError::NoCurve), [&](TQor::TCurve& curve) {
    return IntoBuffer(buffer, function, curve.GetResourceHandle(), arguments...);
  });
}

// Fills `answer` with what a function gives for a strategy.
template <class Answer, class Function, class... Arguments>
CurveWarning Collect(const LibraryHandle& library, const std::string& name, const char* failure,
                     Answer& answer, const Function& function, const Arguments&... arguments) {
  const bool isKnown = WithCurve(library, name, Strategy, false, [&](TQor::TCurve& curve) {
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

// ---- the tree of a strategy ----

CurveResourceHandle TQor_CurveStrategyNew(LibraryHandle library, const std::string& name) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return Listed(curves, name, MavelStrategyNew(curves.GetMavelLibrary(), name));
  });
}

CurveWarning TQor_CurveStrategyGetInfoOfRoot(LibraryHandle library, const std::string& name,
                                             TQor::NodeProperties* info) {
  return CurveStatus(library, name, Strategy, "GetStrategyInfoOfRoot error", MavelStrategyGetInfoOfRoot,
                     info);
}

CurveWarning TQor_CurveStrategyGetInfoOfChild(LibraryHandle library, const std::string& name,
                                              const char* node, int index, TQor::NodeProperties* info) {
  return CurveStatus(library, name, Strategy, "GetStrategyInfoOfChild error", MavelStrategyGetInfoOfChild,
                     Text(node), index, info);
}

int TQor_CurveStrategyGetCurveNodeType(LibraryHandle library, const std::string& name, const char* node) {
  const int type = WithCurve(library, name, Strategy, -1, [&](TQor::TCurve& curve) {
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
  return CurveStatus(library, name, Strategy, "SetStrategyExpandedStateOfNode error",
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

// ---- what a strategy or set names ----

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
  return WithCurve(library, name, Strategy, std::vector<std::string>(), [](TQor::TCurve& curve) {
    return MavelStrategyGetReferencedObjects(curve.GetResourceHandle());
  });
}

Mavel::Inks TQor_CurveStrategyGetUsedInks(LibraryHandle library, const std::string& name) {
  return WithCurve(library, name, Strategy, Mavel::Inks(),
                   [](TQor::TCurve& curve) { return MavelStrategyGetUsedInks(curve.GetResourceHandle()); });
}

CurveResourceHandle TQor_CurveCalvoraStratNew(LibraryHandle library, const std::string& name) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return Listed(curves, name, MavelCalvoraStratNew(curves.GetMavelLibrary(), name));
  });
}

Mavel::Inks TQor_CurveCalvoraStrategyGetUsedInks(LibraryHandle library, const std::string& name) {
  return WithCurve(library, name, CalibrationSet, Mavel::Inks(),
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

int Add(const LibraryHandle& library, CurveResourceHandle combiner, const char* name, int inverse) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return MavelCombinerAdd(MavelResourceByHandle(curves.GetMavelLibrary(), combiner), Text(name), inverse);
  });
}

}  // namespace

CurveResourceHandle TQor_CurveCombinerNew(LibraryHandle library, const char* const* names, int count) {
  return TQor_CurveCombinerNewAdvanced(std::move(library), names, count, nullptr);
}

CurveResourceHandle TQor_CurveCombinerNewAdvanced(LibraryHandle library, const char* const* names, int count,
                                                  int* refused) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    return Listed(curves, {},
                  MavelCombinerNew(curves.GetMavelLibrary(), ReadList(names, count, Text), refused));
  });
}

CurveResourceHandle TQor_CurveCombinerNewFromResources(LibraryHandle library,
                                                       const CurveResourceHandle* handles, int count,
                                                       int* refused) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const auto& files = curves.GetMavelLibrary();
    const auto open = [&](CurveResourceHandle handle) { return MavelResourceByHandle(files, handle); };
    return Listed(curves, {}, MavelCombinerNewFromResources(files, ReadList(handles, count, open), refused));
  });
}

CurveWarning TQor_CurveCombinerAdd(LibraryHandle library, CurveResourceHandle combiner, const char* name) {
  return Warning(Add(library, combiner, name, 0), "MavelCombinerAdd error");
}

CurveWarning TQor_CurveCombinerAddAdvanced(LibraryHandle library, CurveResourceHandle combiner,
                                           const char* name, int inverse) {
  return Warning(Add(library, combiner, name, inverse), "MavelCombinerAddAdvanced error");
}

CurveWarning TQor_CurveCombinerAddResource(LibraryHandle library, CurveResourceHandle combiner,
                                           CurveResourceHandle curve, int inverse) {
  const auto add = [&](TCurveFactory& curves) {
    const auto& files = curves.GetMavelLibrary();
    return MavelCombinerAddResource(MavelResourceByHandle(files, combiner),
                                    MavelResourceByHandle(files, curve), inverse);
  };
  return Warning(WithCurves(library, add), "MavelCombinerAddResource error");
}
