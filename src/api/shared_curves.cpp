#include "tqor/shared_curves.h"
#include "api/exported_curve.h"
#include "exchange/version_record.h"

// What hosts ask about curves that are, or were, shared through a repository.

using TQor::CurveType;
using TQor::TCurve;
using References = std::set<TQor::ReferencedObjectInfo>;
using Record = TQor::TReferencedObjectsVersionInfo;

namespace {

// What `ask` answers to the record of a curve; nothing without one.
template <class Ask>
References OfRecord(const LibraryHandle& library, const std::string& name, CurveType type, const Ask& ask) {
  return WithCurve(library, name, type, References(), [&](TCurve& curve) {
    const auto record = curve.GetObjectsVersionInfo();
    return record ? ask(*record) : References();
  });
}

// What `ask` answers to a curve, which has to be there.
template <class Ask>
auto OfKnown(const LibraryHandle& library, const std::string& name, CurveType type, const char* absent,
             const Ask& ask) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const auto curve = curves.GetCurve(name, type);
    if (!curve) throw TQor::CurveException(CurveError::NoCurve, absent);
    return ask(*curve);
  });
}

// No curve is looked for without a name.
template <class Ask>
bool OfNamed(const LibraryHandle& library, const std::string& name, const Ask& ask) {
  return WithCurves(library, [&](TCurveFactory& curves) { return !name.empty() && ask(curves); });
}

}  // namespace

bool TQor_CurveCreateObjectsVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurve(library, name, type, false,
                   [](TCurve& curve) { return curve.CreateObjectsVersionInfo(); });
}

bool TQor_CurveHasObjectsVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  return WithCurve(library, name, type, false, [](TCurve& curve) { return curve.HasObjectsVersionInfo(); });
}

int TQor_RemoveCurveVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  OfKnown(library, name, type, "No curve found",
          [](TCurve& curve) { return curve.RemoveObjectsVersionInfo(); });
  return 0;
}

int TQor_RemoveCurveCloudMetaData(LibraryHandle library, const std::string& name, CurveType type) {
  if (!OfNamed(library, name, [](TCurveFactory&) { return true; })) return 0;
  const bool isRemoved = OfKnown(library, name, type, "Curve not found",
                                 [](TCurve& curve) { return curve.RemoveCloudMetaData(); });
  Require(isRemoved, "TQor_RemoveCurveCloudMetaData error");
  return 0;
}

int TQor_CurveGetCloudCreatorEmail(LibraryHandle library, const std::string& name, CurveType type,
                                   std::string& email) {
  email = OfKnown(library, name, type, "Curve not found",
                  [](TCurve& curve) { return curve.GetCloudCreatorEmail(); });
  return 0;
}

References TQor_CurveGetChangedUsedToBeCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                              CurveType type) {
  return OfRecord(library, name, type,
                  [](Record& record) { return record.GetChangedUsedToBeCloudReferencedObjects(); });
}

References TQor_CurveGetCloudReferencedObjectsWithLocalChanges(LibraryHandle library, const std::string& name,
                                                               CurveType type) {
  return OfRecord(library, name, type,
                  [](Record& record) { return record.GetCloudReferencedObjectsWithLocalChanges(); });
}

References TQor_CurveGetNonCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                  CurveType type, bool includeUsedToBeCloud) {
  return OfRecord(library, name, type, [includeUsedToBeCloud](Record& record) {
    return record.GetNonCloudReferencedObjects(includeUsedToBeCloud);
  });
}

References TQor_CurveGetReferencedObjectsWithChanges(LibraryHandle library, const std::string& name,
                                                     CurveType type) {
  return OfKnown(library, name, type, "Curve not found", [](TCurve& curve) {
    const auto record = curve.GetObjectsVersionInfo();
    return record ? record->GetReferencedObjectsWithChanges(true) : References();
  });
}

References TQor_CurveGetUsedToBeCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                       CurveType type) {
  return OfRecord(library, name, type,
                  [](Record& record) { return record.GetUsedToBeCloudReferencedObjects(); });
}

std::set<std::pair<std::string, TQor::ReferencedObjectType>> TQor_CurveGetReferencedResourcesList(
    LibraryHandle library, const std::string& name, CurveType type) {
  return OfKnown(library, name, type, "Curve not found",
                 [](TCurve& curve) { return curve.GetReferencedResourcesList(); });
}

bool TQor_CurveGetHasCloudEditRights(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, [&](TCurveFactory& curves) {
    const auto curve = curves.GetCurve(name, type);
    return curve && curve->GetHasCloudEditRights();
  });
}

bool TQor_CurveHasIntegrityIssues(LibraryHandle library, const std::string& name, CurveType type,
                                  bool looksAnew) {
  return OfNamed(library, name,
                 [&](TCurveFactory& curves) { return curves.HasIntegrityIssues(name, type, looksAnew); });
}

bool TQor_CurveIsCloudCache(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, [&](TCurveFactory& curves) { return curves.IsCloudCache(name, type); });
}

bool TQor_CurveIsCloudCacheObjectEditedLocally(LibraryHandle library, const std::string& name,
                                               CurveType type) {
  return OfNamed(library, name,
                 [&](TCurveFactory& curves) { return curves.CachedCloudCurveHasLocalChanges(name, type); });
}

bool TQor_CurveIsUsedToBeCloud(LibraryHandle library, const std::string& name, CurveType type, bool) {
  return OfNamed(library, name, [&](TCurveFactory& curves) {
    const auto curve = curves.GetCurve(name, type);
    return curve && curve->IsUsedToBeCloud();
  });
}

bool TQor_CurveUpdateCloudMetadata(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, [&](TCurveFactory& curves) {
    const auto curve = curves.GetCurve(name, type);
    return curve && curve->UpdateCloudMetaData();
  });
}
