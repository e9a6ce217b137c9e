#include <bit>
#include <chrono>
#include <cstdint>
#include <tuple>

#include "api/exported_curve.h"

using TQor::CurveGraphicDataType;
using TQor::CurveResourceHandle;
using TQor::CurveType;
using TQor::CurveWarning;

bool TQor_CurveIsCalvoraCurveName(const std::string& name) {
  std::string calibration;
  return ParseCalibrationName(name, calibration) != kNoCalibrationName;
}

CurveError TQor_CurveGetLastError(LibraryHandle library) {
  return Exported(library, CurveError::NoLibrary, [](TLibrary& tree) {
    const auto curves = tree.GetCurveFactory();
    return curves ? static_cast<CurveError>(MavelGetLastError(curves->GetMavelLibrary()))
                  : CurveError::NoLibrary;
  });
}

// ---- the library ----

bool TQor_CurveSetCalvoraSupport(LibraryHandle library, bool on) {
  return library && WithCurves(library, [&](TCurveFactory& curves) {
           return MavelSetCalvoraSupport(curves.GetMavelLibrary(), on);
         });
}

bool TQor_IsMavelLibraryInitialized(LibraryHandle library) {
  return library &&
         WithCurves(library, [](TCurveFactory& curves) { return curves.GetMavelLibrary() != nullptr; });
}

bool TQor_SetMavelLogFunction(LibraryHandle library, TQor::CurveLogFunction log) {
  if (!TQor_IsMavelLibraryInitialized(library)) return false;
  return WithCurves(library, [&](TCurveFactory& curves) {
    MavelSetLogFunction(curves.GetMavelLibrary(), log);
    return true;
  });
}

char** TQor_CurveListResources(LibraryHandle library, CurveType type, bool keepsAll) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    auto names = curves.ListResources(type);
    if (!keepsAll)
      std::erase_if(names, [&](const auto& name) { return curves.HasIntegrityIssues(name, type, false); });
    return MavelMakeNameList(names);
  });
}

std::vector<std::pair<std::string, CurveType>> TQor_CurveListAllResources(LibraryHandle library,
                                                                          bool keepsAll) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    auto all = curves.ListAllResources();
    if (!keepsAll)
      std::erase_if(all, [&](const auto& c) { return curves.HasIntegrityIssues(c.first, c.second, false); });
    return all;
  });
}

std::vector<std::pair<std::string, CurveType>> TQor_CurveListAllWithIntegrityIssues(LibraryHandle library) {
  return WithCurves(library, [](TCurveFactory& curves) {
    std::vector<std::pair<std::string, CurveType>> found;
    for (const CurveType type : {CurveType::DotGain, CurveType::CalibrationSet, CurveType::Strategy})
      for (const std::string& name : curves.ListResources(type))
        if (curves.HasIntegrityIssues(name, type, false)) found.emplace_back(name, type);
    return found;
  });
}

// ---- one curve ----

bool TQor_CurveDoesExist(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurves(library, [&](TCurveFactory& curves) { return curves.DoesCurveExist(name, type); });
}

bool TQor_CurveCheckVersion(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const Mavel::LibraryPtr& files = curves.GetMavelLibrary();
    return MavelResourceOpen(files, name, type == CurveType::Reference) ||
           MavelGetLastError(files) != Mavel::NewerVersion;
  });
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
    const auto curve = type == CurveType::None ? curves.FindUsedCurve(name) : curves.GetCurve(name, type);
    return curve ? MavelHandleOf(curve->GetResourceHandle()) : nullptr;
  });
}

CurveResourceHandle TQor_InitCurveResource(LibraryHandle library, const std::string& name, bool reference) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const auto read = MavelResourceOpen(curves.GetMavelLibrary(), name, reference);
    const auto curve =
        read ? curves.GetCurve(name, MavelTypeToCurveType(MavelResourceGetType(read))) : nullptr;
    return curve ? MavelHandleOf(curve->GetResourceHandle()) : nullptr;
  });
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
  if (!library) return -1;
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
  const int status =
      WithCurves(library, [&](TCurveFactory& curves) { return curves.ResourceSaveAs(name, type, newName); });
  return Warning(status, "SaveAs error");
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
