#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "tqor/referenced_objects.h"

// What operations with a repository of shared colours are told, and what they answer. NoLocalLibrary: no
// library was given.
namespace TQor::Cloud {

struct TDownloadOptions {
  // Shown once what a download brings along, with what would become of each; it may change that. False
  // cancels the download.
  std::function<bool(std::map<ReferencedObjectInfo, ReferencedObjectConflictResolution>&)>
      decideConflictResolutions;
  // Without that function, for what is undecided.
  ReferencedObjectConflictResolution defaultConflictResolution =
      ReferencedObjectConflictResolution::KeepLocal;
  // When a profile or an ink book changes.
  bool updateLinkedStrategies = true;
  bool updateAdvancedItems = false;  // of these strategies
};

enum class RemoveMode : std::int32_t {
  RemoveLocalCopy = 0,
  KeepLocalCopy = 1  // as an ordinary local object
};

// Of new objects and of changes.
enum class DownloadResult : std::int32_t {
  Error = -1,  // the object is stored, but not all that is kept about it
  Success = 0,
  NoLocalLibrary = 1,
  RequestFailed = 4,
  NotFound = 5,
  Ambiguous = 6,  // more than one object has that name
  LocalObjectExists = 8,
  ContentStreamMissing = 9,
  LocalStoreFailed = 10,
  NewerFormat = 11,
  LocalObjectNotFound = 12,
  NotJsonInkBook = 13,
  NotCloudObject = 14,
  UpToDate = 15,
  CloudIdMismatch = 16,           // another object has the name of the changed local copy
  ReadOnlyWithLocalChanges = 17,  // without the right to edit it
  LinkedObjectsNotUpdated = 18,   // all done but some of what prints with it or is needed: see the message
  UnknownObjectType = 19,
  Cancelled = 20,
  StrategyConflictsBlocked = 21,
  CurveConflictsBlocked = 22
};

enum class PublishResult : std::int32_t {
  Error = -1,
  Success = 0,
  NotAuthorized = 2,  // nobody is signed in, or the user may not add objects
  CloudObjectExists = 3,
  LocalObjectNotFound = 4,
  NotJsonInkBook = 5,
  AlreadyCloudObject = 6,
  NotLockable = 7,  // somebody else edits the local object
  ReferencedObjectsChanged = 8,
  NonCloudReferencedObjects = 9,
  UsedToBeCloudReferencedObjects = 10,
  UnsupportedReferencedObjects = 11,  // which the message names, as for the three before
  VersionRecordFailed = 12,
  NoLocalLibrary = 13,
  LocalUpdateFailed = 14,  // published, but the local object is no copy of it yet
  RepositoryFailed = 15,
  UnknownObjectType = 16,
  Cancelled = 17
};

enum class PublishChangesResult : std::int32_t {
  Error = -1,
  Success = 0,
  Forbidden = 2,  // the user may not change the object
  CloudObjectNotFound = 3,
  LocalObjectNotFound = 4,
  NotJsonInkBook = 5,
  NotCloudObject = 6,
  ReferencedObjectsChanged = 7,
  NonCloudReferencedObjects = 8,
  UsedToBeCloudReferencedObjectsChanged = 9,
  UnsupportedReferencedObjects = 10,
  NoLocalLibrary = 11,
  NotUpToDate = 12,  // the repository has a newer version than the one that was changed
  RepositoryFailed = 13,
  UnknownObjectType = 14,
  Cancelled = 15
};

enum class DeleteResult : std::int32_t {
  Error = -1,
  Success = 0,
  NotAuthorized = 1,
  Forbidden = 2,
  PreconditionFailed = 3,
  NotFound = 4,
  LocalRemoveFailed = 5,  // deleted in the repository only
  LocalKeepFailed = 6,    // the same
  NoLocalLibrary = 7,
  ServiceUnavailable = 8,
  UnknownObjectType = 9
};

enum class EditRightsResult : std::int32_t {
  NoLocalLibrary = 0,
  NotFound = 2,
  NotAuthorized = 3,
  Undetermined = 4,
  RequestFailed = 5,
  CanEdit = 6,
  CannotEdit = 7
};

enum class AdminRightsResult : std::int32_t {
  Undetermined = -1,
  HasAdminRights = 0,
  NoAdminRights = 1,
  NoLocalLibrary = 2
};

enum class ChangeAccessRightsResult : std::int32_t {
  Failed = -1,
  Success = 0,
  OwnerRoleChangeRefused = 1,  // nothing is changed
  NoLocalLibrary = 2
};

enum class SetHpColorResourcesFlagResult : std::int32_t {
  Failed = -1,
  Success = 0,
  NotFound = 3  // the flag is not set
};

enum class SetPantoneMeasurementConditionResult : std::int32_t {
  Failed = -1,
  Success = 0,
  NotAuthorized = 1,
  Forbidden = 2,
  NotFound = 3
};

}  // namespace TQor::Cloud

namespace TQor {

enum class ListOfCloudUsersResult : std::int32_t {
  Success = 0,
  RequestFailed = 1,
  NoLocalLibrary = 2,
  NotFound = 5
};

}  // namespace TQor
