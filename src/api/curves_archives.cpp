#include "api/exported_curve.h"

using TQor::CurvePackHandle;
using TQor::CurveType;
using TQor::CurveWarning;

namespace {

// What a function of mavel.h answers for this library.
template <class Function, class... Arguments>
auto WithFiles(const LibraryHandle& library, const Function& function, const Arguments&... arguments) {
  return WithCurves(library,
                    [&](TCurveFactory& curves) { return function(curves.GetMavelLibrary(), arguments...); });
}

fs::path Path(std::string_view text) { return Ostrel::FromUTF8String(std::string(text)); }

}  // namespace

// ---- of one curve ----

CurveWarning TQor_CurveResourceExport(LibraryHandle library, const std::string& name, const char* archive,
                                      const TQorCurveStreams& streams) {
  return Warning(WithFiles(library, MavelResourceExport, name, Path(View(archive)), streams),
                 "ExportCurve error");
}

CurveWarning TQor_CurveResourceImport(LibraryHandle library, const std::string& archive, const char* newName,
                                      TQorCurveStreams* streams) {
  const int status = WithCurves(library, [&](TCurveFactory& curves) {
    const auto& files = curves.GetMavelLibrary();
    const MavelImportInfo info = MavelResourceGetImportInfo(files, Path(archive));
    const std::string name = View(newName).empty() ? info.name : newName;
    const int imported = MavelResourceImport(files, Path(archive), name, streams);
    if (imported >= 0) curves.RemoveFromCache(name, MavelTypeToCurveType(info.type));
    return imported;
  });
  return Warning(status, "ImportCurve error");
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

// ---- of several ----

CurvePackHandle TQor_CurveFilePackerNew(LibraryHandle library, const char* const* names,
                                        const char* archive) {
  std::vector<std::string> list;
  for (; names && *names; ++names) list.emplace_back(*names);
  return WithFiles(library, MavelFilePackerNew, list, Path(View(archive)));
}

CurvePackHandle TQor_CurveFilePackerOpen(LibraryHandle library, const char* archive, const char* only) {
  return WithFiles(library, MavelFilePackerOpen, Path(View(archive)), Text(only));
}

CurveWarning TQor_CurveFilePackerPack(LibraryHandle library, CurvePackHandle pack) {
  return Warning(WithFiles(library, MavelFilePackerPack, pack), "MavelFilePackerPack error");
}

CurveWarning TQor_CurveFilePackerUnpack(LibraryHandle library, CurvePackHandle pack, bool overwrite) {
  const int status = WithCurves(library, [&](TCurveFactory& curves) {
    const auto& files = curves.GetMavelLibrary();
    const int unpacked = MavelFilePackerUnpack(files, pack, overwrite);
    if (unpacked >= 0 && overwrite)
      for (const auto& [name, code] : MavelFilePackerListTypes(files, pack))
        curves.RemoveFromCache(name, MavelTypeToCurveType(code));
    return unpacked;
  });
  return Warning(status, "MavelFilePackerUnpack error");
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
