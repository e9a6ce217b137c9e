#pragma once

#include <memory>
#include <set>
#include <string>
#include <utility>

#include "tqor/curve.h"
#include "tqor/export.h"
#include "tqor/library.h"
#include "tqor/referenced_objects.h"

// Curves that are, or were, copies of shared ones, and what curves depend on. Without a library these throw a
// TQor::CurveException; for an unknown curve they do, too, where it says so, and else answer false or
// nothing.

// Whether it is a copy, was changed here since it was fetched or published, and may be edited; or was cut off
// from the repository.
TQOR_EXPORT bool TQor_CurveIsCloudCache(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                        TQor::CurveType type);
TQOR_EXPORT bool TQor_CurveIsCloudCacheObjectEditedLocally(std::shared_ptr<TQorLibrary> library,
                                                           const std::string& name, TQor::CurveType type);
TQOR_EXPORT bool TQor_CurveGetHasCloudEditRights(std::shared_ptr<TQorLibrary> library,
                                                 const std::string& name, TQor::CurveType type);
TQOR_EXPORT bool TQor_CurveIsUsedToBeCloud(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                           TQor::CurveType type, bool refresh);
// Throws for an unknown curve.
TQOR_EXPORT int TQor_CurveGetCloudCreatorEmail(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                               TQor::CurveType type, std::string& email);
// The curve was changed just now.
TQOR_EXPORT bool TQor_CurveUpdateCloudMetadata(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                               TQor::CurveType type);
// From now on a local curve. Throws for an unknown one, and when that fails.
TQOR_EXPORT int TQor_RemoveCurveCloudMetaData(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                              TQor::CurveType type);

// ---- what a curve depends on ----
// By its content. Throws for an unknown curve.
TQOR_EXPORT std::set<std::pair<std::string, TQor::ReferencedObjectType>> TQor_CurveGetReferencedResourcesList(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type);

// The record beside the curve, of what that was when it was fetched or published. It is made anew; the last
// function throws for an unknown curve.
TQOR_EXPORT bool TQor_CurveCreateObjectsVersionInfo(std::shared_ptr<TQorLibrary> library,
                                                    const std::string& name, TQor::CurveType type);
TQOR_EXPORT bool TQor_CurveHasObjectsVersionInfo(std::shared_ptr<TQorLibrary> library,
                                                 const std::string& name, TQor::CurveType type);
TQOR_EXPORT int TQor_RemoveCurveVersionInfo(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                            TQor::CurveType type);
// Whether a copy is not as it was made, because something that it needs is another one here. By the record
// alone, or by what the library holds now.
TQOR_EXPORT bool TQor_CurveHasIntegrityIssues(std::shared_ptr<TQorLibrary> library, const std::string& name,
                                              TQor::CurveType type, bool looksAnew);

// Of what is recorded: all that changed (throws for an unknown curve), copies that changed here, what is no
// copy, what used to be one, and what of that has changed.
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_CurveGetReferencedObjectsWithChanges(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type);
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_CurveGetCloudReferencedObjectsWithLocalChanges(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type);
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_CurveGetNonCloudReferencedObjects(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type,
    bool includeUsedToBeCloud);
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_CurveGetUsedToBeCloudReferencedObjects(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type);
TQOR_EXPORT std::set<TQor::ReferencedObjectInfo> TQor_CurveGetChangedUsedToBeCloudReferencedObjects(
    std::shared_ptr<TQorLibrary> library, const std::string& name, TQor::CurveType type);
