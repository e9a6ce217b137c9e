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

// Of those that the library has.
using Fits = std::function<bool(const ReferencedObject& object, const LibraryObject::Origin& origin)>;
Infos Select(const TLibrary& library, const std::vector<ReferencedObject>& objects, const Fits& fits) {
  Infos infos;
  for (const ReferencedObject& object : objects)
    if (const auto found = LibraryObject::Find(library, object.info);
        found && fits(object, found->GetOrigin()))
      Insert(infos, object.info);
  return infos;
}

}  // namespace

Infos Record::ListChanged() const {
  Infos changed;
  if (!topObject_.IsUnchanged()) changed.insert(topObject_.info);
  for (const ReferencedObject& object : referencedObjects_) {
    bool isChanged = !object.IsUnchanged() || HasOtherInks(object);
    for (const ReferencedObject& ink : object.referencedObjects) {
      if (object.allReferencedObjectsAreUnchanged || ink.IsUnchanged()) continue;
      changed.insert(ink.info);
      isChanged = true;
    }
    if (isChanged) changed.insert(object.info);
  }
  return changed;
}

bool Record::HasIntegrityIssues() const { return !ListChanged().empty(); }

Infos Record::GetReferencedObjectsWithChanges(bool save) {
  bool isAnyNew = LookAt(*library_, topObject_);
  for (ReferencedObject& object : referencedObjects_) {
    isAnyNew |= LookAt(*library_, object);
    if (object.info.type != ReferencedObjectType::InkBook || object.allReferencedObjectsAreUnchanged)
      continue;
    isAnyNew |= LookAtInks(*library_, object);
    object.allReferencedObjectsAreUnchanged =
        std::ranges::all_of(object.referencedObjects, &ReferencedObject::IsUnchanged);
    isAnyNew |= object.allReferencedObjectsAreUnchanged;
  }
  if (save && isAnyNew) WriteFile();
  return ListChanged();
}

Infos Record::GetCloudReferencedObjectsWithLocalChanges() const {
  return Select(*library_, referencedObjects_, [&](const ReferencedObject& object, const auto& origin) {
    return origin.hasLocalChanges &&
           (object.info.type != ReferencedObjectType::InkBook ||
            std::ranges::any_of(object.referencedObjects, [&](const ReferencedObject& ink) {
              const auto found = LibraryObject::Find(*library_, ink.info);
              return found && found->GetOrigin().hasLocalChanges;
            }));
  });
}

Infos Record::GetUsedToBeCloudReferencedObjects() const {
  return Select(*library_, referencedObjects_, [](const ReferencedObject& object, const auto& origin) {
    return origin.wasCopy && object.info.type != CurveStrategy;
  });
}

Infos Record::GetChangedUsedToBeCloudReferencedObjects() {
  const Infos changed = GetReferencedObjectsWithChanges(true);
  Infos infos = GetUsedToBeCloudReferencedObjects();
  std::erase_if(infos, [&](const ReferencedObjectInfo& info) { return !changed.contains(info); });
  return infos;
}

Infos Record::GetNonCloudReferencedObjects(bool includeUsedToBeCloud) const {
  return Select(*library_, referencedObjects_, [&](const ReferencedObject& object, const auto& origin) {
    const auto type = object.info.type;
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
