#include <algorithm>

#include "exchange/library_objects.h"
#include "exchange/version_record.h"

// What has changed since it was published or downloaded.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;
using Infos = Record::Infos;
using Key = ReferencedObjectExtraMetaDataKey;
using enum ReferencedObjectType;

// A process is one object to a repository, whatever it is to the strategy.
void Insert(Infos& infos, const ReferencedObjectInfo& info) {
  const auto isSame = [&](const ReferencedObjectInfo& other) { return AreSameProcess(info, other); };
  if (std::ranges::none_of(infos, isSame)) infos.insert(info);
}

// The repository has other inks of the book than are used of it.
bool HasOtherInks(const ReferencedObject& book) {
  const auto found = book.info.extraMetaData.find(Key::NumberOfInksInContentStream);
  const auto* const sent =
      found == book.info.extraMetaData.end() ? nullptr : std::get_if<std::int32_t>(&found->second);
  return sent && *sent >= 0 && *sent != std::ssize(book.referencedObjects);
}

using Origin = LibraryObject::Origin;
// Of those that the library has.
Infos Select(const TLibrary& library, const std::vector<ReferencedObject>& objects,
             const std::function<bool(ReferencedObjectType type, const Origin& origin)>& fits) {
  Infos infos;
  for (const ReferencedObject& object : objects)
    if (const auto found = LibraryObject::Find(library, object.info);
        found && fits(object.info.type, found->GetOrigin()))
      Insert(infos, object.info);
  return infos;
}

}  // namespace

Infos Record::GetReferencedObjectsWithChanges(bool save) {
  Infos changed;
  const auto look = [&](ReferencedObject& object) {
    hasUnsavedChanges_ |= LookAt(*library_, object);
    if (!object.IsUnchanged()) changed.insert(object.info);
  };
  look(topObject_);
  for (ReferencedObject& object : referencedObjects_) {
    look(object);
    if (HasOtherInks(object)) changed.insert(object.info);
    if (object.info.type != ReferencedObjectType::InkBook || object.allReferencedObjectsAreUnchanged)
      continue;

    hasUnsavedChanges_ |= LookAtInks(*library_, object);
    bool areUnchanged = true;
    for (const ReferencedObject& ink : object.referencedObjects) {
      if (ink.IsUnchanged()) continue;
      areUnchanged = false;
      changed.insert(ink.info);
    }
    if (!areUnchanged) changed.insert(object.info);
    hasUnsavedChanges_ |= areUnchanged;
    object.allReferencedObjectsAreUnchanged = areUnchanged;
  }
  if (save && hasUnsavedChanges_) hasUnsavedChanges_ = !WriteFile();
  return changed;
}

bool Record::HasIntegrityIssues() const {
  const auto isChanged = [](const ReferencedObject& object) { return !object.IsUnchanged(); };
  return isChanged(topObject_) ||
         std::ranges::any_of(referencedObjects_, [&](const ReferencedObject& object) {
           return isChanged(object) || HasOtherInks(object) ||
                  (!object.allReferencedObjectsAreUnchanged &&
                   std::ranges::any_of(object.referencedObjects, isChanged));
         });
}

Infos Record::GetCloudReferencedObjectsWithLocalChanges() const {
  const auto hasChanges = [&](const ReferencedObject& object) {
    const auto found = LibraryObject::Find(*library_, object.info);
    return found && found->GetOrigin().hasLocalChanges;
  };
  Infos infos;
  for (const ReferencedObject& object : referencedObjects_)
    if (hasChanges(object) && (object.info.type != ReferencedObjectType::InkBook ||
                               std::ranges::any_of(object.referencedObjects, hasChanges)))
      Insert(infos, object.info);
  return infos;
}

Infos Record::GetUsedToBeCloudReferencedObjects() const {
  return Select(*library_, referencedObjects_, [](ReferencedObjectType type, const Origin& origin) {
    return origin.wasCopy && type != CurveStrategy;
  });
}

Infos Record::GetChangedUsedToBeCloudReferencedObjects() {
  const Infos changed = GetReferencedObjectsWithChanges(true);
  Infos infos = GetUsedToBeCloudReferencedObjects();
  std::erase_if(infos, [&](const ReferencedObjectInfo& info) { return !changed.contains(info); });
  return infos;
}

Infos Record::GetNonCloudReferencedObjects(bool includeUsedToBeCloud) const {
  return Select(*library_, referencedObjects_, [&](ReferencedObjectType type, const Origin& origin) {
    const bool isProtected = type == ReferencedObjectType::InkBook ? origin.isProtected : origin.isShipped;
    return type != DeviceLink && !origin.isCopy && !isProtected && (includeUsedToBeCloud || !origin.wasCopy);
  });
}

std::vector<ReferencedObjectInfo> Record::GetReferencedObjectsInfo(ReferencedObjectType type) const {
  std::vector<ReferencedObjectInfo> infos;
  const auto add = [&](const ReferencedObject& object) {
    if (object.info.type == type) infos.push_back(object.info);
  };
  for (const ReferencedObject& object : referencedObjects_) {
    add(object);
    std::ranges::for_each(object.referencedObjects, add);
  }
  return infos;
}

}  // namespace TQor
