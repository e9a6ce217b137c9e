#include <algorithm>

#include "cloud/cloud_metadata.h"
#include "cloud/tcloudapi.h"
#include "exchange/shared_object.h"
#include "exchange/version_record.h"
#include "library/tlibrary.h"

// What others have published since of the objects that a strategy or a curve depends on.

namespace TQor {

namespace {

using Record = TReferencedObjectsVersionInfo;

// An object of the library beside the shared one that it was made from.
struct Compared {
  const Cloud::TColorObjectInfo& there;
  bool isCopy;    // which follows by itself
  bool isBehind;  // the repository has more
  bool isChangedHere;
};
// Nothing for what the library has in its own way, and for what the user may not see. What was removed here
// comes again.
std::optional<Compared> Compare(const TLibrary& library, const Cloud::TPresentObjects* presentObjects,
                                const ReferencedObject& object) {
  const ReferencedObjectInfo& info = object.info;
  if (!presentObjects) return std::nullopt;
  const auto found = presentObjects->find(info.cloudObjectNodeId);
  if (found == presentObjects->end()) return std::nullopt;
  const Cloud::TColorObjectInfo& there = found->second;
  const auto local = Cloud::FindSharedObjectAsListed(library, there.type, info.qorName);
  if (!local) return std::nullopt;
  if (!local->Exists()) return Compared{there, false, true, false};
  if (const auto copy = local->GetCopy()) {
    // An account has one object of a name at a time: a copy of another one is of an earlier one.
    if (!IsCopyOf(copy, {info.qorName, there.type, there.accountInfo}, {})) return std::nullopt;
    return Compared{there, true, !copy->IsUpToDateWith(there.nodeId, there.lastModifiedDate),
                    local->HasLocalChanges()};
  }
  const auto origin = local->GetOrigin();
  if (!origin.wasCopy) return std::nullopt;
  // It came along with others, whose record tells how old it is. Older clients leave that out.
  const std::int64_t date =
      object.cloudObjectDate >= 0 ? object.cloudObjectDate : info.contentStreamLastModificationDate;
  const bool isAnother = there.nodeId != info.cloudObjectNodeId;
  return Compared{there, false, isAnother || there.lastModifiedDate > date, origin.hasLocalChanges};
}

Cloud::TColorObjectTypeNameAndUBA KeyOf(const ReferencedObjectInfo& info) {
  Cloud::TColorObjectTypeNameAndUBA key{info.qorName, SharedTypeOf(info.type), {}};
  key.accountInfo.accountId = info.cloudObjectVanuCloudAccount;
  return key;
}

void Add(std::vector<Record::News>& objects, Record::News object) {
  const auto isSame = [&](const Record::News& one) { return AreSameProcess(one.info, object.info); };
  if (std::ranges::none_of(objects, isSame)) objects.push_back(std::move(object));
}

}  // namespace

std::map<std::string, Cloud::TColorObjectTypeNameAndUBA> Record::GetNodes() const {
  std::map<std::string, Cloud::TColorObjectTypeNameAndUBA> nodes;
  for (const auto& object : referencedObjects_)
    if (!object.info.cloudObjectNodeId.empty()) nodes[object.info.cloudObjectNodeId] = KeyOf(object.info);
  return nodes;
}

void Record::SetPresentObjects(std::shared_ptr<const Cloud::TPresentObjects> present) {
  present_ = std::move(present);
}

std::vector<Record::News> Record::GetNews() const {
  std::vector<News> news;
  for (const ReferencedObject& object : referencedObjects_) {
    const auto compared = Compare(*library_, present_.get(), object);
    if (!compared || !compared->isBehind) continue;
    const Cloud::TColorObjectInfo& there = compared->there;
    Add(news, {object.info, {object.info.qorName, there.type, there.accountInfo}});
  }
  std::ranges::stable_sort(news, {}, [](const News& object) {
    return std::ranges::find(kOrderOfStoring, object.info.type) - kOrderOfStoring.begin();
  });
  return news;
}

std::vector<Record::News> Record::GetAbsent() const {
  std::vector<News> absent;
  for (const ReferencedObject& object : referencedObjects_) {
    const ReferencedObjectInfo& info = object.info;
    if (!present_ || info.cloudObjectNodeId.empty() || present_->contains(info.cloudObjectNodeId)) continue;
    const auto local = LibraryObject::Find(*library_, info);
    const auto origin = local ? local->GetOrigin() : LibraryObject::Origin();
    if (origin.isCopy || origin.wasCopy) Add(absent, {info, KeyOf(info)});
  }
  return absent;
}

void Record::TellAbsent(const News& object, Absence why) {
  neededByOthers_.insert(object.info.qorName +
                         (why == Absence::removed
                              ? " has left the repository, and may have changed before"
                              : " may not be read in the repository, and may have changed since it came"));
}

std::optional<ReferencedObjectConflictResolution> Record::DecideShared(const ReferencedObject& object) {
  using enum ReferencedObjectConflictResolution;
  const auto compared = Compare(*library_, present_.get(), object);
  if (!compared) return std::nullopt;
  if (!compared->isBehind) return compared->isCopy ? std::optional(KeepLocal) : std::nullopt;
  if (compared->isChangedHere) ownOnes_[object.info.qorName] = " was changed here";
  const bool isNeeded = compared->isChangedHere || (!compared->isCopy && TellOtherUsers(object.info));
  return isNeeded ? Conflict : UseCloud;
}

Record::Resolutions Record::DecideNews() {
  Resolutions resolutions;
  for (const ReferencedObject& object : referencedObjects_) {
    const auto compared = Compare(*library_, present_.get(), object);
    if (compared && compared->isBehind) resolutions[object.info] = *DecideShared(object);
  }
  return resolutions;
}

bool Record::FollowsByItself(const ReferencedObject& object) const {
  const auto compared = Compare(*library_, present_.get(), object);
  return compared && compared->isCopy;
}

void Record::TakeOverCopies() {
  const Infos changed = GetReferencedObjectsWithChanges(false);
  const auto takeOver = [&](ReferencedObject& object) {
    object.SetCloudStateFromLocalState();
    object.info.contentStreamId.clear();  // what the repository has of it there is older
  };
  bool isAnyTaken = false;
  for (ReferencedObject& object : referencedObjects_) {
    const auto compared = Compare(*library_, present_.get(), object);
    const bool isAsThere = compared && compared->isCopy && !compared->isBehind && !compared->isChangedHere &&
                           std::ranges::none_of(
                               object.referencedObjects, &std::string::empty,
                               [](const ReferencedObject& ink) -> auto& { return ink.info.localHash; });
    if (!isAsThere || !changed.contains(object.info)) continue;
    takeOver(object);
    isAnyTaken = true;
  }
  if (!isAnyTaken) return;
  // Links are made for their processes.
  for (ReferencedObject& object : referencedObjects_)
    if (object.info.type == ReferencedObjectType::DeviceLink && changed.contains(object.info))
      takeOver(object);
  WriteFile();
}

}  // namespace TQor
