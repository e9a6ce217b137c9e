/*
 * Answers what a host asks about a curve's link to the shared repository and about the objects the
 * curve depends on. The library and a name with a type lead to a curve, on which a member or a
 * small lambda is then called. The helpers differ in what an absent curve means: OfNamed answers
 * false, OfKnown throws, and OfRecord has an empty set to fall back on. Some calls only read,
 * while others mark the curve as changed or remove its records.
 */
#include "tqor/shared_curves.h"

#include <functional>

#include "api/exported_curve.h"
#include "cloud/cloud_state.h"
#include "exchange/version_record.h"

using TQor::CloudState;
using TQor::CurveType;
using TQor::TCurve;
using References = std::set<TQor::ReferencedObjectInfo>;
using Record = TQor::TReferencedObjectsVersionInfo;

// Each of these answers what `ask`, a member, does.
namespace {

// Of a curve. False without a name, for which none is made, and for an unknown one.
template <class Ask>
bool OfNamed(const LibraryHandle& library, const std::string& name, CurveType type, const Ask& ask) {
  return WithCurves(library, [&](TCurveFactory& curves) {
    // An empty name never reaches GetCurve.
    const auto curve = name.empty() ? nullptr : curves.GetCurve(name, type);
    // The test for null comes first, so ask never runs without a curve. std::invoke lets ask be a
    // member of TCurve or a lambda such as the one from OfState.
    return curve && std::invoke(ask, *curve);
  });
}

// Of a curve that has to be there.
template <class Ask>
auto OfKnown(const LibraryHandle& library, const std::string& name, CurveType type, const Ask& ask,
             const char* absent = "Curve not found") {
  return WithCurves(library, [&](TCurveFactory& curves) {
    const auto curve = curves.GetCurve(name, type);
    // Thrown inside WithCurves, before ask runs, so a curve that is missing can't be taken for one
    // that answered false or nothing.
    if (!curve) throw TQor::CurveException(CurveError::NoCurve, absent);
    // The auto return types drop references, so the caller gets a value of its own and nothing
    // that points into the curve.
    return std::invoke(ask, *curve);
  });
}

// What the repository of shared colours has to do with a curve.
auto OfState(bool (CloudState::*ask)()) {
  // The member pointer is captured by value, because the lambda is used after OfState has
  // returned. It adds the step from the curve to its cloud state, which lets OfNamed treat it like
  // a member of TCurve.
  return [ask](const TCurve& curve) { return std::invoke(ask, curve.GetCloudState()); };
}

// Of the record of a curve. Nothing without one.
template <class Ask, class... Arguments>
References OfRecord(const LibraryHandle& library, const std::string& name, CurveType type, const Ask& ask,
                    Arguments... arguments) {
  return WithCurve(library, name, type, References(), [&](TCurve& curve) {
    const auto record = curve.GetObjectsVersionInfo();
    // A curve without a record gives an empty set, the same answer as a record with nothing to
    // list. The extra arguments are passed on to ask, and most callers have none.
    return record ? std::invoke(ask, *record, arguments...) : References();
  });
}

}  // namespace

bool TQor_CurveIsCloudCache(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, type, OfState(&CloudState::IsCopy));
}

bool TQor_CurveIsCloudCacheObjectEditedLocally(LibraryHandle library, const std::string& name,
                                               CurveType type) {
  return OfNamed(library, name, type, OfState(&CloudState::HasLocalChanges));
}

bool TQor_CurveGetHasCloudEditRights(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, type, OfState(&CloudState::MayEdit));
}

bool TQor_CurveIsUsedToBeCloud(LibraryHandle library, const std::string& name, CurveType type, bool) {
  // The last parameter has no name and no effect on the answer.
  return OfNamed(library, name, type, &TCurve::IsUsedToBeCloud);
}

int TQor_CurveGetCloudCreatorEmail(LibraryHandle library, const std::string& name, CurveType type,
                                   std::string& email) {
  // Assigned only after OfKnown has returned, so the old text stays if the curve isn't found and
  // the exception is thrown.
  email = OfKnown(library, name, type, &TCurve::GetCloudCreatorEmail);
  return 0;
}

bool TQor_CurveUpdateCloudMetadata(LibraryHandle library, const std::string& name, CurveType type) {
  // Unlike the questions above, this one changes the state of the curve. False can also mean that
  // there was no such curve to mark.
  return OfNamed(library, name, type, OfState(&CloudState::MarkChanged));
}

int TQor_RemoveCurveCloudMetaData(LibraryHandle library, const std::string& name, CurveType type) {
  // Without a name there is nothing to remove and that counts as done, yet the library still goes
  // through WithCurves. With a name the curve has to exist, and setting a null record is what
  // removes its metadata.
  const bool isRemoved = name.empty() ? WithCurves(library, [](TCurveFactory&) { return true; })
                                      : OfKnown(library, name, type, [](TCurve& curve) {
                                          return curve.GetCloudState().SetRecord(nullptr);
                                        });
  // Turns a false from SetRecord into an error, so 0 is returned only after the removal was
  // accepted.
  Require(isRemoved, "TQor_RemoveCurveCloudMetaData error");
  return 0;
}

// ---- what a curve depends on ----

std::set<std::pair<std::string, TQor::ReferencedObjectType>> TQor_CurveGetReferencedResourcesList(
    LibraryHandle library, const std::string& name, CurveType type) {
  return OfKnown(library, name, type, &TCurve::GetReferencedResourcesList);
}

bool TQor_CurveCreateObjectsVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, type, &TCurve::CreateObjectsVersionInfo);
}

bool TQor_CurveHasObjectsVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  return OfNamed(library, name, type, &TCurve::HasObjectsVersionInfo);
}

int TQor_RemoveCurveVersionInfo(LibraryHandle library, const std::string& name, CurveType type) {
  // The result of the member is ignored. Only the absence of the curve is told, with a text that
  // differs from the default one.
  OfKnown(library, name, type, &TCurve::RemoveObjectsVersionInfo, "No curve found");
  return 0;
}

bool TQor_CurveHasIntegrityIssues(LibraryHandle library, const std::string& name, CurveType type,
                                  bool looksAnew) {
  // Asks the factory and not a curve, so neither OfNamed nor OfKnown is used, and an empty or
  // unknown name is left to the factory to judge.
  return WithCurves(library,
                    [&](TCurveFactory& curves) { return curves.HasIntegrityIssues(name, type, looksAnew); });
}

References TQor_CurveGetReferencedObjectsWithChanges(LibraryHandle library, const std::string& name,
                                                     CurveType type) {
  // Uses OfKnown and not OfRecord as the queries below do: an unknown curve throws here, and only
  // a curve without a record gives the empty set.
  return OfKnown(library, name, type, [](TCurve& curve) {
    const auto record = curve.GetObjectsVersionInfo();
    return record ? record->GetReferencedObjectsWithChanges(true) : References();
  });
}

References TQor_CurveGetCloudReferencedObjectsWithLocalChanges(LibraryHandle library, const std::string& name,
                                                               CurveType type) {
  return OfRecord(library, name, type, &Record::GetCloudReferencedObjectsWithLocalChanges);
}

References TQor_CurveGetNonCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                  CurveType type, bool includeUsedToBeCloud) {
  // The flag travels through OfRecord as its extra argument and ends up as the parameter of the
  // record's member.
  return OfRecord(library, name, type, &Record::GetNonCloudReferencedObjects, includeUsedToBeCloud);
}

References TQor_CurveGetUsedToBeCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                       CurveType type) {
  return OfRecord(library, name, type, &Record::GetUsedToBeCloudReferencedObjects);
}

References TQor_CurveGetChangedUsedToBeCloudReferencedObjects(LibraryHandle library, const std::string& name,
                                                              CurveType type) {
  return OfRecord(library, name, type, &Record::GetChangedUsedToBeCloudReferencedObjects);
}
