/*
 * Sets what the repository holds of the referenced objects against what the library holds, and
 * decides what has to be fetched or asked about. Compare does this for one object, from the
 * listing in present_, the state of the library and what the record remembers. GetNews and
 * GetOwnTwins filter its results through Select, while DecideShared turns one into a resolution.
 * Without a listing Compare has no answer, so those lists are empty. DecideNews and TakeOverCopies
 * refresh the record with GetReferencedObjectsWithChanges before they judge.
 */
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

// Whether the library has a shared object as it is now, wherever it got that.
struct Compared {
  // Refers into the listing, so a result must not outlive it.
  const Cloud::TPresentObject& there;
  bool isCopy = false;          // which follows by itself
  bool isOwn = false;           // made here, or got in an archive
  bool isSame = false;          // as the repository has it
  std::string_view whyAsked{};  // before the repository's takes its place; empty for what follows
};
// Nothing for what is in no repository, and for what the user may not see. What was removed here comes again.
std::optional<Compared> Compare(const TLibrary& library, const Cloud::TPresentObjects* presentObjects,
                                const ReferencedObject& object) {
  const ReferencedObjectInfo& info = object.info;
  if (!presentObjects) return std::nullopt;
  const auto found = presentObjects->find(info.cloudObjectNodeId);
  if (found == presentObjects->end()) return std::nullopt;
  const Cloud::TPresentObject& there = found->second;
  const auto local = Cloud::FindSharedObjectAsListed(library, there.type, info.qorName);
  if (!local) return std::nullopt;
  // The library lacks it: isSame stays false and whyAsked empty, so DecideShared answers UseCloud
  // without asking.
  if (!local->Exists()) return Compared{there};
  const auto copy = local->GetCopy();
  const bool isCopy = IsCopyOf(copy, {info.qorName, there.type, there.accountInfo}, {});
  // For what is no copy, the recorded values are used below. A negative state number counts as 0,
  // as the cast would make a huge one of it, and a negative cloudObjectDate gives way to the date
  // of the content stream.
  const auto state = local->GetOrigin();
  const bool isOwn = !isCopy && !state.wasCopy;
  // The record tells how old the others are. Older clients leave that out.
  const TCloudColorObjectMetaData known =
      isCopy ? *copy
             : TCloudColorObjectMetaData{
                   .nodeId = info.cloudObjectNodeId,
                   .objectStateNr = static_cast<std::uint32_t>(std::max(info.cloudObjectStateNr, 0)),
                   .lastUploaded = object.cloudObjectDate >= 0 ? object.cloudObjectDate
                                                               : info.contentStreamLastModificationDate};
  // A copy is judged by its change flag, anything else by whether the library still has the
  // content that was recorded.
  const bool isAsKnown = isCopy ? !state.hasLocalChanges : HasContentOf(library, object);
  // The first reason that fits wins. With 100 as the repository's date and 200 as the known one,
  // the object is newer here even if its content is as known. With the dates the other way round
  // and the content as known, whyAsked is empty and nobody is asked.
  return Compared{there, isCopy, isOwn,
                  isAsKnown && known.IsUpToDateWith(there.nodeId, there.stateNr, there.lastModifiedDate),
                  there.lastModifiedDate < known.lastUploaded ? " is newer here than in the repository"
                  : isAsKnown                                 ? ""
                  : isOwn                                     ? " is another one here"
                  : state.hasLocalChanges                     ? " was changed here"
                                                              : ""};
}

// Of the account only the id is filled in; the rest of accountInfo keeps its defaults.
Cloud::TColorObjectTypeNameAndUBA KeyOf(const ReferencedObjectInfo& info) {
  Cloud::TColorObjectTypeNameAndUBA key{info.qorName, SharedTypeOf(info.type), {}};
  key.accountInfo.accountId = info.cloudObjectVanuCloudAccount;
  return key;
}

// Of several entries for the same process the first one stays.
void Add(std::vector<Record::News>& objects, Record::News object) {
  const auto isSame = [&](const Record::News& one) { return AreSameProcess(one.info, object.info); };
  if (std::ranges::none_of(objects, isSame)) objects.push_back(std::move(object));
}

// In the order in which they are stored.
std::vector<Record::News> Select(const Record& record, const Cloud::TPresentObjects* present,
                                 bool (*fits)(const Compared&)) {
  std::vector<Record::News> selected;
  for (const ReferencedObject& object : record.GetReferencedObjects())
    if (const auto compared = Compare(*record.GetLibrary(), present, object); compared && fits(*compared))
      Add(selected, {object.info, {object.info.qorName, compared->there.type, compared->there.accountInfo}});
  // Sorts by the position of the type in kOrderOfStoring; a type that is not in there gets the end
  // position and comes last. Being stable, the sort keeps the recorded order within a type.
  std::ranges::stable_sort(selected, {}, [](const Record::News& object) {
    return std::ranges::find(kOrderOfStoring, object.info.type) - kOrderOfStoring.begin();
  });
  return selected;
}

}  // namespace

// Objects without a node id are left out. If two share a node, the later one gives the key.
std::map<std::string, Cloud::TColorObjectTypeNameAndUBA> Record::GetNodes() const {
  std::map<std::string, Cloud::TColorObjectTypeNameAndUBA> nodes;
  for (const auto& object : referencedObjects_)
    if (!object.info.cloudObjectNodeId.empty()) nodes[object.info.cloudObjectNodeId] = KeyOf(object.info);
  return nodes;
}

// Includes what the library lacks, since Compare leaves isSame false for that.
std::vector<Record::News> Record::GetNews() const {
  return Select(*this, present_.get(), [](const Compared& object) { return !object.isSame; });
}

std::vector<Record::News> Record::GetOwnTwins() const {
  return Select(*this, present_.get(), [](const Compared& object) { return object.isOwn && object.isSame; });
}

std::vector<Record::News> Record::GetAbsent() const {
  std::vector<News> absent;
  for (const ReferencedObject& object : referencedObjects_) {
    const ReferencedObjectInfo& info = object.info;
    // A missing listing is tested by itself, because IsShared is false then too and each object
    // with a node would pass for absent.
    if (!present_ || info.cloudObjectNodeId.empty() || IsShared(info)) continue;
    // What the library no longer has either is not reported.
    if (LibraryObject::Find(*library_, info)) Add(absent, {info, KeyOf(info)});
  }
  return absent;
}

void Record::TellAbsent(const News& object, Absence why) {
  neededByOthers_.insert(object.info.qorName +
                         (why == Absence::removed
                              ? " has left the repository, and may have changed before"
                              : " may not be read in the repository, and may have changed since it came"));
}

bool Record::IsShared(const ReferencedObjectInfo& info) const {
  return present_ && present_->contains(info.cloudObjectNodeId);
}

// The order of the tests matters: whyAsked may be set although isSame is true, and then the local
// one is kept without a question. Nothing is returned where Compare has no answer, which leaves
// the decision to the caller.
std::optional<ReferencedObjectConflictResolution> Record::DecideShared(const ReferencedObject& object) {
  using enum ReferencedObjectConflictResolution;
  const auto compared = Compare(*library_, present_.get(), object);
  if (!compared) return std::nullopt;
  if (compared->isSame) return KeepLocal;
  if (compared->whyAsked.empty()) return UseCloud;
  // Keeps the reason beside the conflict, so that it can be told later.
  ownOnes_[object.info] = compared->whyAsked;
  return Conflict;
}

Record::Resolutions Record::DecideNews() {
  using enum ReferencedObjectConflictResolution;
  // Called for its effect on the record, not for its result; false keeps it from writing the file.
  GetReferencedObjectsWithChanges(false);
  Resolutions resolutions = GetReferencedObjectsAndConflictResolutions(false);
  // What remains calls for some action, such as UseCloud or Conflict.
  std::erase_if(resolutions, [](const auto& one) { return one.second == KeepLocal || one.second == Skip; });
  return resolutions;
}

// Makes the present local state the recorded one for copies that match the repository, so that
// they no longer count as changed.
void Record::TakeOverCopies() {
  // Taken once before anything is altered, so both loops below judge by the same list.
  const Infos changed = GetReferencedObjectsWithChanges(false);
  const auto takeOver = [&](ReferencedObject& object) {
    object.SetCloudStateFromLocalState();
    object.info.contentStreamId.clear();  // what the repository has of it there is older
  };
  bool isAnyTaken = false;
  for (ReferencedObject& object : referencedObjects_) {
    const auto compared = Compare(*library_, present_.get(), object);
    // A book with an ink whose local hash is empty does not qualify. Objects without inks pass
    // this test.
    const bool isAsThere = compared && compared->isCopy && compared->isSame &&
                           std::ranges::none_of(
                               object.referencedObjects, &std::string::empty,
                               [](const ReferencedObject& ink) -> auto& { return ink.info.localHash; });
    if (!isAsThere || !changed.contains(object.info)) continue;
    takeOver(object);
    isAnyTaken = true;
  }
  // Links are touched, and the file is written, only if at least one copy was taken over.
  if (!isAnyTaken) return;
  // Links are made for their processes.
  for (ReferencedObject& object : referencedObjects_)
    if (object.info.type == ReferencedObjectType::DeviceLink && changed.contains(object.info))
      takeOver(object);
  WriteFile();
}

}  // namespace TQor
