/*
 * Carries color objects between the library and a repository, leaving what differs by kind to
 * virtual methods such as Find, Read, Describe and Store. Publish and PublishChanges check the
 * local object, Take collects its content, TCloudAPI sends it, and Keep notes the result locally.
 * Download and DownloadChanges meet in Follow, where TakeOver fetches, checks and stores the
 * object before the strategies and links that use it are updated. Other programs may work on the
 * same library, so objects are looked up again after slow steps, and digests tell whether their
 * content has changed. Problems are answered with a result code and a message.
 */
#include "exchange/shared_kind.h"

#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <set>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/queries.h"
#include "exchange/shared_kinds.h"
#include "ink/database/tinkdatabase.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/values.h"
#include "platform/files/locks.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "process/dependent_links.h"

namespace TQor::Cloud {

namespace {

// Name of the stream that holds the version record of a download with referenced objects.
constexpr const char* kRecord = "content";

// A missing property and one that isn't text both give an empty string, since get would throw for
// another type. TakeOver then refuses the download because the name doesn't match.
std::string TextOf(const TColorObjectDownloadData& data, const char* property) {
  const auto found = data.properties.find(property);
  const bool isText = found != data.properties.end() && found->second.is_string();
  return isText ? found->second.get<std::string>() : std::string();
}

// A missing number counts as 0, so data without a versionNumber isn't taken for a newer format.
int IntOf(const TColorObjectDownloadData& data, const char* property) {
  const auto found = data.properties.find(property);
  return found != data.properties.end() && found->second.is_number() ? found->second.get<int>() : 0;
}

}  // namespace

// ---- copies in the library ----

bool SharedKind::HasChanges(const Local& local) const { return local.copy && local.copy->HasLocalChanges(); }

// Goes through the virtual HasChanges, so a kind can judge by something other than the record, as
// ink books do with their events.
bool SharedKind::HasLocalChanges(const std::string& name) const {
  const auto local = Find(name);
  return local && HasChanges(*local);
}

bool SharedKind::SetHasEditRights(const std::string& name, bool rights) const {
  const auto local = Find(name);
  if (!local || !local->copy) return false;
  local->state.SetEditRights(rights);
  return true;
}

// This asks through TCloudAPI, not just the local record. False may also mean that there is no
// such object or that it isn't a copy, so it doesn't prove that a newer version exists.
bool SharedKind::IsUpToDate(const std::string& name) const {
  const auto local = Find(name);
  return local && local->copy &&
         TCloudAPI(library_).IsColorObjectUpToDate({local->name, type_, local->copy->accountInfo},
                                                   local->copy);
}

// ---- copies whose shared object is gone ----

namespace {

constexpr const char* kGone =
    "The shared color object has left the repository: the local one goes on as an ordinary one";

}  // namespace

// For certain: a search finds nothing of what the user may not see any more, either.
bool SharedKind::HasLeftRepository(const Local& copy) const {
  constexpr int kDone = 200, kNotFound = 404;
  const TCloudAPI client(library_);
  const auto repository = client.GetConnection().GetRepoAPI(client.GetRepositoryOf(copy.copy->accountInfo));
  const auto ask = [&](const ::Cloud::Path& path) { return (*repository.GetNode(path))().get(); };
  // The root is asked first as a control. If even that doesn't answer 200, a 404 for the object
  // would prove nothing, and the copy is taken to be still shared.
  if (ask(::Cloud::CalibrationRoot()).status() != kDone) return false;
  const auto there = ask(ColorObjectPath(copy.name, type_));
  // The object is gone if its path answers 404, or if it answers 200 with another id: a copy of
  // node A has lost its object when B is found there. Statuses such as 403 or 500 leave the
  // question open and give false.
  return there.status() == kNotFound ||
         (there.status() == kDone && !EqualsCi(TextOf(there.result(), "id"), copy.copy->nodeId));
}

bool SharedKind::MakeLocal(const Local& copy) const {
  const auto record =
      VersionRecord::Load(library_.GetSharedPtr(), copy.name, GetTopObjectType(), Branch::w);
  // The file of the version record goes first. If it can't be deleted, SetCopy isn't reached and
  // the object stays a copy. Having no record counts as success.
  return (!record || record->DeleteFile()) && SetCopy(copy, nullptr);
}

bool SharedKind::GoOnLocally(const Local& copy) const {
  // True means that the local object has just become an ordinary one. Publish then goes on to
  // publish it, while PublishChanges and DownloadChanges keep their error code and only change the
  // message.
  if (!HasLeftRepository(copy)) return false;
  // Another program may have published it anew meanwhile.
  const auto present = Find(copy.name);
  return present && present->copy && present->copy->nodeId == copy.copy->nodeId && MakeLocal(*present);
}

// ---- to the repository ----

std::string SharedKind::GetDigest(const std::string& name) const {
  // An object that can't be read gives an empty string. Empty content still has a proper SHA-256
  // digest, so the two can be told apart.
  const auto bytes = Read(name);
  return bytes ? SHA256String(*bytes) : std::string();
}

SharedKind::Sending SharedKind::Take(const Local& taken, Objects objects) const {
  constexpr int kMostTries = 5;
  const std::string& name = taken.name;
  // Each failure is given as two results because Send looks at the first and SendChanges at the
  // second. Flush comes before the first digest, so that saving doesn't itself look like a change
  // from outside.
  if (!Flush(name))
    return {PublishResult::Error, PublishChangesResult::Error, "Error saving the local color object"};
  if (HasUnsupportedObjects(name))
    return {PublishResult::UnsupportedReferencedObjects, PublishChangesResult::UnsupportedReferencedObjects,
            "Local color object has unsupported referenced objects"};
  Sending sending;
  sending.content.state = &taken.state;
  sending.isChanged = taken.state.HasLocalChanges();
  std::optional<std::string> bytes;
  // Somebody may save it meanwhile: what belongs together is of one state.
  for (int tries = 0; tries < kMostTries; ++tries) {
    // Record and description are made between two readings of the content, and equal digests mean
    // that it stayed the same. If the readings give A, B, B, the first try compares A with B and
    // repeats, and the second compares B with B and stops. Later tries reuse the digest of the
    // previous one. After the fifth try the last reading is used as it is.
    const std::string before = tries == 0 ? GetDigest(name) : sending.digest;
    bytes.reset();
    if (GetTopObjectType() != VersionRecord::TopObjectType::None) {
      const auto known = VersionRecord::Load(library_.GetSharedPtr(), name, GetTopObjectType(), Branch::w);
      const bool isKnown = known && objects == Objects::changed;
      // A stored record is continued only when changes are sent. A first publishing, or a missing
      // record, starts with a fresh one.
      sending.record = isKnown ? known
                               : std::make_shared<VersionRecord>(library_.GetSharedPtr(), name,
                                                                 GetTopObjectType(), Branch::w, nullptr);
      if (!FillVersionRecord(name, *sending.record))
        return {PublishResult::VersionRecordFailed, PublishChangesResult::Error,
                "Error creating objects version info"};
    }
    sending.content.properties = Describe(name, sending.record.get());
    bytes = Read(name);
    if (!bytes) break;
    sending.digest = SHA256String(*bytes);
    if (sending.digest == before) break;
  }
  if (!bytes)
    return {PublishResult::Error, PublishChangesResult::Error, "Unable to get the contents of " + name};
  // The digest was made before this move. Keep needs it after the content has been released.
  sending.content.streams[GetContentName()] = std::make_shared<const std::string>(*std::move(bytes));
  return sending.record ? TakeObjects(std::move(sending), objects) : sending;
}

namespace {

std::string Telling(std::string reason, const TReferencedObjectsVersionInfo::Infos& objects) {
  // The separator changes after the first name, so the objects A and B turn the reason X into "X:
  // A, B".
  for (const char* separator = ": "; const ReferencedObjectInfo& info : objects) {
    reason += separator + info.qorName;
    separator = ", ";
  }
  return reason;
}

}  // namespace

// Everything that it needs must be in a repository already.
SharedKind::Sending SharedKind::TakeObjects(Sending sending, Objects objects) const {
  const bool isNew = objects == Objects::all;
  const auto record = sending.record;
  if (const auto local = record->GetNonCloudReferencedObjects(isNew); !local.empty())
    return {PublishResult::NonCloudReferencedObjects, PublishChangesResult::NonCloudReferencedObjects,
            Telling("Local color object has non cloud referenced objects", local)};
  // A first publishing is stopped by referenced objects that used to be shared. Sending changes
  // asks just for the changed ones among them.
  if (const auto former = isNew ? record->GetUsedToBeCloudReferencedObjects()
                                : record->GetChangedUsedToBeCloudReferencedObjects();
      !former.empty())
    return {PublishResult::UsedToBeCloudReferencedObjects,
            PublishChangesResult::UsedToBeCloudReferencedObjectsChanged,
            Telling("Local color object has used to be cloud referenced objects", former)};
  if (const auto changed = record->GetCloudReferencedObjectsWithLocalChanges(); !changed.empty())
    return {PublishResult::ReferencedObjectsChanged, PublishChangesResult::ReferencedObjectsChanged,
            Telling("Local object has cloud referenced objects with changes", changed)};

  // Held until the method returns, so that the list of changes, the streams and the record are
  // made without loading in between.
  const auto lock = library_.LockLoading();
  const auto changes = record->GetReferencedObjectsWithChanges(false);
  // The object itself may be unchanged while something it refers to has changed. That alone is
  // reason to send, as SendChanges drops the content when isChanged is false.
  sending.isChanged |= !changes.empty();
  for (const ReferencedObject& object : record->GetReferencedObjects()) {
    const ReferencedObjectInfo& info = object.info;
    // When changes are sent, an object that has a stream id and isn't among the changes is already
    // in the repository and is skipped. One without an id is written even if unchanged. A first
    // publishing writes them all.
    if (!isNew && !info.contentStreamId.empty() && !changes.contains(info)) continue;
    std::ostringstream stream;
    const auto written = record->WriteContentStreamOf(info.type, info.qorName, stream);
    if (written == VersionRecord::Written::failed)
      return {PublishResult::Error, PublishChangesResult::Error,
              "Unable to get referenced object " + info.qorName};
    // An outcome other than failed and done adds no stream and is not an error.
    if (written == VersionRecord::Written::done)
      sending.content.streams[VersionRecord::MakeContentStreamName(info.type, info.qorName)] =
          std::make_shared<const std::string>(std::move(stream).str());
  }
  record->UpdateProperties();
  record->SetCloudStateFromLocalState();
  // The record has to name the content streams, which are known only when this function is called
  // with them, so its text is made late. It shares the record with the sending, so Keep later
  // writes a file that includes those streams.
  sending.content.makeRecord = [record](const std::vector<TContentStreamInfo>& streams) {
    record->SetContentStreams(streams);
    return record->ToJson(ReferencedObject::For::repository).dump();
  };
  return sending;
}

bool SharedKind::SetCopy(const Local& local, const CloudState::Record& record) const {
  return local.state.SetRecord(record);
}

bool SharedKind::Keep(const std::string& name, const Sending& sent,
                      const CloudState::Record& published) const {
  const auto loading = library_.LockLoading();
  const auto local = Find(name);
  if (!local) return false;
  // Files are locked only if the object is a copy already.
  const auto files = local->copy ? LockFiles(name) : nullptr;
  // Another program may have published and noted later changes.
  const auto noted = local->state.GetRecord();
  // For the same node, a note with a later upload time stays: if 12 is noted and 10 was just
  // published, nothing is overwritten. This counts as success, because the publishing itself
  // worked.
  if (noted && noted->nodeId == published->nodeId && noted->lastUploaded > published->lastUploaded)
    return true;
  // An edit made during the upload gives another digest. The record is then stored with a change
  // as of now, so that the edit still counts as unpublished.
  const bool isSame = GetDigest(name) == sent.digest;
  // The version record is written before the object is marked as a copy. If either step fails, the
  // started state isn't cleared.
  const bool isKept = (!sent.record || sent.record->WriteFile()) &&
                      SetCopy(*local, isSame ? published : WithChangeNow(*published));
  if (isKept) local->state.SetStarted(nullptr);
  return isKept;
}

Outcome<PublishResult> SharedKind::Publish(const Key& key, const Progress& progress) const {
  using enum PublishResult;
  const auto local = Find(key.name);
  if (!local) return {LocalObjectNotFound, "Local color object does not exist"};
  if (local->isOfOldFormat) return {NotJsonInkBook, "Local color object has a format that cannot be shared"};
  if (key.accountInfo.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  // It could never become a copy, and its name would be taken for good.
  if (local->isShipped) return {LocalUpdateFailed, "Local color object is read-only"};
  // The lock lasts until the method returns, because publishing holds it. It must stay a named
  // variable.
  const auto publishing = local->state.LockToPublish();
  if (!publishing) return {NotLockable, "Another program is publishing the local color object"};
  // Looked up again under the lock, since another program may have finished publishing after the
  // first Find. A copy stops the publishing unless its shared object is gone and it could be
  // turned into an ordinary one.
  if (const auto present = Find(key.name); present && present->copy && !GoOnLocally(*present))
    return {AlreadyCloudObject, "Local color object is already cloud cache"};

  auto sent = Send({local->name, type_, key.accountInfo}, *local, progress);
  if (sent.first != Success) return sent;
  // Whoever publishes may edit, whereas TakeOver clears this right for an object that wasn't a
  // copy before.
  local->state.SetEditRights(true);
  // Reports the end. The answer is ignored, as it is too late to stop once the object is
  // published.
  IsStopped(progress, 100);
  return {Success, {}};
}

Outcome<PublishResult> SharedKind::Send(const Key& key, const Local& local, const Progress& progress) const {
  using enum PublishResult;
  Sending sending = Take(local, Objects::all);
  if (sending.result != Success) return {sending.result, sending.message};
  const auto published =
      TCloudAPI(library_).PublishColorObjectDataWithContentStreams(key, sending.content, progress);
  if (published.result != Success) return {published.result, published.message};
  // Frees the content before the local saving, for which the digest and the record are enough.
  sending.content = {};
  // The object is in the repository by now, so this failure is about the local notes alone.
  if (!Keep(local.name, sending, published.metaData)) return {LocalUpdateFailed, "Error saving metadata"};
  return {Success, {}};
}

Outcome<PublishChangesResult> SharedKind::PublishChanges(const std::string& name,
                                                         const Progress& progress) const {
  using enum PublishChangesResult;
  const auto local = Find(name);
  if (!local) return {LocalObjectNotFound, "Local color object does not exist"};
  if (local->isOfOldFormat) return {NotJsonInkBook, "Local color object has a format that cannot be shared"};
  if (!local->copy) return {NotCloudObject, "Local color object is not cloud cache"};
  auto sent = SendChanges(*local, progress);
  // The code stays CloudObjectNotFound even if the object goes on locally. Just the message tells
  // of it.
  if (sent.first == CloudObjectNotFound && GoOnLocally(*local)) sent.second = kGone;
  if (sent.first == Success) IsStopped(progress, 100);
  return sent;
}

Outcome<PublishChangesResult> SharedKind::SendChanges(const Local& local, const Progress& progress) const {
  using enum PublishChangesResult;
  Sending sending = Take(local, Objects::changed);
  if (sending.changesResult != Success) return {sending.changesResult, sending.message};
  // Without changes the request is still made, with empty content, but Keep is skipped and the
  // local record stays as it is.
  if (!sending.isChanged) sending.content = {};
  const auto whole = local.state.GetRecordForRequests();
  const auto& copy = whole ? *whole : *local.copy;
  const auto published = TCloudAPI(library_).PublishColorObjectChanges({local.name, type_, copy.accountInfo},
                                                                       sending.content, copy, progress);
  if (published.result != Success) return {published.result, published.message};
  sending.content = {};
  if (sending.isChanged && !Keep(local.name, sending, published.metaData))
    return {RepositoryFailed, "Error saving metadata"};
  return {Success, {}};
}

DeleteResult SharedKind::Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const {
  using enum DeleteResult;
  // Other modes are refused before anything is deleted in the repository.
  if (mode != RemoveMode::RemoveLocalCopy && mode != RemoveMode::KeepLocalCopy) return Error;
  const DeleteResult deleted = TCloudAPI(library_).DeleteColorObject(key, nodeId);
  const auto local = Find(key.name);
  // The local object is touched only if it is a copy of this very node. Another one with the same
  // name stays as it is, and the deletion counts as a success.
  const bool isCopy = local && IsCopyOf(local->copy, key, nodeId);
  // Somebody else may have removed it before.
  if (deleted != Success && !(isCopy && HasLeftRepository(*local))) return deleted;
  if (!isCopy) return Success;
  // If the local object can't be removed, it is at least turned into an ordinary one, and
  // LocalRemoveFailed tells that it is still there. LocalKeepFailed means that even this didn't
  // work.
  if (mode == RemoveMode::RemoveLocalCopy && RemoveLocal(local->name)) return Success;
  if (!MakeLocal(*local)) return LocalKeepFailed;
  return mode == RemoveMode::KeepLocalCopy ? Success : LocalRemoveFailed;
}

// ---- from the repository ----

Outcome<DownloadResult> SharedKind::StoreCopy(CloudState& state, const TColorObjectDownloadData& data,
                                              bool isNew, const std::function<bool()>& storeFile) {
  using enum DownloadResult;
  constexpr const char* kUnwritten = "Error saving cloud metadata to file";
  // A new object gets its record before its file, and the record is taken back if the file can't
  // be written. For an existing one the file comes first, so a failed write leaves the former
  // record in place.
  if (isNew && !state.SetRecord(data.metaData)) return {LocalStoreFailed, kUnwritten};
  if (!storeFile()) {
    if (isNew) state.SetRecord(nullptr);
    return {LocalStoreFailed, "Error creating a color object from the content stream"};
  }
  if (!isNew && !state.SetRecord(data.metaData)) return {Error, kUnwritten};
  return {Success, {}};
}

TDownloaded SharedKind::Fetch(const Key& key, const CloudState::Record& local,
                              const Progress& progress) const {
  return TCloudAPI(library_).DownloadColorObject(key, {}, progress, local);
}

Outcome<DownloadResult> SharedKind::TakeOver(const Key& key, const std::optional<Local>& local,
                                             const TDownloadOptions& options,
                                             const Progress& progress) const {
  using enum DownloadResult;
  const auto getDigest = [&](const std::optional<Local>& found) {
    return found ? GetDigest(found->name) : std::string();
  };
  // Digest and record are remembered before the slow download and compared again just before
  // storing.
  const std::string before = getDigest(local);
  const CloudState::Record copy = local ? local->copy : nullptr;
  const auto fetched = Fetch(key, copy, PartOf(progress, 0, 60));
  if (fetched.result != Success) return {fetched.result, fetched.message};
  TColorObjectDownloadData& data = *fetched.data;
  // Changes that aren't published yet must not be lost to another object of the same name. A copy
  // without changes may be replaced by a different node.
  if (copy && HasChanges(*local) && !EqualsCi(data.metaData->nodeId, copy->nodeId))
    return {CloudIdMismatch, "Another cloud color object has the name of the changed local one"};
  const std::string name = TextOf(data, "caseSensitiveName");
  // Upper and lower case don't matter here, so a key "mybook" accepts "MyBook". A missing name
  // arrives as empty text and is refused.
  if (!EqualsCi(name, key.name))
    return {LocalStoreFailed, "Could not obtain all the required cloud information"};
  if (IntOf(data, "versionNumber") > GetNewestVersion())
    return {NewerFormat, "The cloud color object's version is higher than the current zelqor version"};
  if (!data.contentStreams.contains(GetContentName()))
    return {ContentStreamMissing, "The required content stream was not found"};

  // Kept as a function because an object with referenced ones is stored in the course of their
  // import. Cancelling is possible up to this point, before the object itself is written.
  const auto store = [&]() -> Outcome<DownloadResult> {
    if (IsStopped(progress, 80)) return {Cancelled, kCancelled};
    const auto loading = library_.LockLoading();
    const auto present = Find(name);
    // Existence, record and digest must be as they were before the download. If there was nothing
    // then and an object is there now, for example, the download is refused and that object is
    // left alone.
    if (present.has_value() != local.has_value() || (present && present->copy != copy) ||
        getDigest(present) != before)
      return {LocalStoreFailed, "The local color object was changed meanwhile"};
    // An existing object keeps its local spelling of the name, and a new one takes the spelling
    // from the repository.
    return Store(local ? local->name : name, data, !local);
  };
  const bool hasObjects = GetTopObjectType() != VersionRecord::TopObjectType::None;
  const auto stored =
      hasObjects ? TakeOverWithObjects(name, data, copy != nullptr, options, store, PartOf(progress, 60, 75))
                 : store();
  if (stored.first != Success) return stored;
  // An object that was a copy keeps its edit rights. Any other starts without them.
  if (const auto present = copy ? std::nullopt : Find(name)) present->state.SetEditRights(false);
  IsStopped(progress, 100);
  return stored;
}

Outcome<DownloadResult> SharedKind::TakeOverWithObjects(const std::string& name,
                                                        const TColorObjectDownloadData& data, bool isUpdate,
                                                        const TDownloadOptions& options,
                                                        const std::function<Outcome<DownloadResult>()>& store,
                                                        const Progress& progress) const {
  using enum DownloadResult;
  const auto& streams = data.contentStreams;
  const auto recorded = streams.find(kRecord);
  if (recorded == streams.end())
    return {ContentStreamMissing, "The required version info content stream was not found"};
  const auto document = JsonFromText(recorded->second);
  if (!document || document->empty() || !document->is_object())
    return {ContentStreamMissing, "Could not parse the objects version info content stream"};

  const auto library = library_.GetSharedPtr();
  const auto top = GetTopObjectType();
  VersionRecord arriving(library, name, top, Branch::w, *document);
  auto resolutions = arriving.GetReferencedObjectsAndConflictResolutions(isUpdate);
  // Conflicts are decided before the import starts, so a cancelled or blocked download hasn't
  // stored anything yet.
  const auto decided = VersionRecord::DecideConflicts(resolutions, options);
  if (decided == VersionRecord::Decided::cancelled) return {Cancelled, kCancelled};
  if (decided == VersionRecord::Decided::notAll) {
    const bool isStrategy = type_ == ColorObjectType::Strategy;
    return {isStrategy ? StrategyConflictsBlocked : CurveConflictsBlocked,
            arriving.TellNeeded(std::string("Temporarily blocking the download of ") +
                                (isStrategy ? "strategies" : "curves") + " with conflicts")};
  }

  // Set to failure in advance: if the import ends before it gets to the top object, this is the
  // answer. Otherwise store replaces it with its own result.
  Outcome<DownloadResult> outcome{
      LocalStoreFailed,
      arriving.TellNeeded(
          "Could not import the objects version info or the referenced objects' content streams")};
  const auto storeTopObject = [&] {
    outcome = store();
    return outcome.first == Success;
  };
  arriving.ImportFromJsonAndContentStreams(streams, resolutions, storeTopObject,
                                           [&](int percent) { IsStopped(progress, percent); });
  // A success can carry a message too, namely what TellNeeded has to say.
  if (outcome.first == Success) outcome.second = arriving.TellNeeded({});
  return outcome;
}

Outcome<DownloadResult> SharedKind::Download(const Key& key, const TDownloadOptions& options,
                                             const Progress& progress) const {
  const auto local = Find(key.name);
  // An object that used to be a copy may be replaced. A present copy is refused here, as
  // DownloadChanges is the way to update it.
  if (local && !local->wasCopy)
    return {DownloadResult::LocalObjectExists, "Local color object already exists"};
  return Follow(key, local, options, progress);
}

namespace {

// What prints with an object follows it, each with a step of the progress. Answers what could not.
Outcome<DownloadResult> UpdateUsers(const TLibrary& library, const ProcReferences& users,
                                    const StrategyUpdate& update, const Progress& progress) {
  using enum DownloadResult;
  // Failures are collected so that one strategy doesn't keep the others from being updated.
  // Cancelling returns at once and drops the list.
  std::vector<std::string> failures;
  const auto fail = [&](const char* reason, const std::string& name) {
    failures.push_back(std::string("Download changes error - Failed to ") + reason + ": " + name);
  };
  std::set<std::pair<std::string, std::string>> links;  // that have followed, by product and name
  const int steps = static_cast<int>(users.strategies.size() + users.procLinks.size());
  int step = 0;
  for (const std::string& strategy : users.strategies) {
    // Two strategies and two links are reported as 0, 25, 50 and 75, with 100 at the end. With
    // nothing to do, steps is 0, but then neither loop runs and nothing is divided by it.
    if (IsStopped(progress, step++ * 100 / steps)) return {Cancelled, kCancelled};
    const UpdatedStrategy updated = UpdateStrategy(library, strategy, update);
    // The link is noted even if its recalculation failed, so the loop below neither repeats it nor
    // reports it twice. Names are kept in lower case to match whatever their spelling.
    links.emplace(updated.linkProduct, JsonHelpers::ToLower(updated.linkName));
    if (updated.substrateFailed) fail("set overrule substrate color of linked strategy", strategy);
    if (updated.linkFailed) fail("recalculate device link of linked strategy", strategy);
    if (updated.savingFailed) fail("save the linked strategy", strategy);
  }
  for (std::size_t i = 0; i < users.procLinks.size(); ++i) {
    if (IsStopped(progress, step++ * 100 / steps)) return {Cancelled, kCancelled};
    // The lists products and procLinks belong together by index, so products needs an entry for
    // each link.
    const auto& [product, link] = std::tie(users.products[i], users.procLinks[i]);
    if (!links.contains({product, JsonHelpers::ToLower(link)}) && !RecalculateLink(library, product, link))
      fail("recalculate linked device link", link);
  }
  IsStopped(progress, 100);
  if (failures.empty()) return {Success, {}};
  return {LinkedObjectsNotUpdated, boost::algorithm::join(failures, "\n")};
}

}  // namespace

Outcome<DownloadResult> SharedKind::DownloadChanges(const std::string& name, const TDownloadOptions& options,
                                                    const Progress& progress) const {
  using enum DownloadResult;
  const auto refuse = [](DownloadResult result, const char* reason) {
    return Outcome<DownloadResult>(result, std::string("Download changes error - ") + reason);
  };
  const auto local = Find(name);
  if (!local) return refuse(LocalObjectNotFound, "Local color object not found");
  if (local->isOfOldFormat) return refuse(NotJsonInkBook, "Not json ink book");
  if (!local->copy) return refuse(NotCloudObject, "No cloud color object");
  // An update would replace the changes, so they stop it if the user has no edit rights.
  if (HasChanges(*local) && !local->state.MayEdit())
    return refuse(ReadOnlyWithLocalChanges, "Read-only color object with local changes");
  auto taken = Follow({local->name, type_, local->copy->accountInfo}, local, options, progress);
  // Either result may mean that the shared object is gone. GoOnLocally makes sure of it before the
  // copy is given up, and the result code is kept.
  const bool isMissing = taken.first == NotFound || taken.first == CloudIdMismatch;
  if (isMissing && GoOnLocally(*local)) taken.second = kGone;
  return taken;
}

// What prints with the local object goes along.
Outcome<DownloadResult> SharedKind::Follow(const Key& key, const std::optional<Local>& local,
                                           const TDownloadOptions& options, const Progress& progress) const {
  const ProcReferences users =
      local && options.updateLinkedStrategies ? FindUsers(local->name) : ProcReferences();
  // The object and its users get equal shares of the progress: with 4 users, 100 / 5 gives the
  // object 0 to 20 and the users the rest. Without users this is 100.
  const int own = 100 / (1 + static_cast<int>(users.strategies.size() + users.procLinks.size()));
  const auto taken = TakeOver(key, local, options, PartOf(progress, 0, own));
  // One user already brings own down to 50, so 100 means that there are none. That also covers a
  // missing local object, which the next lines couldn't use.
  if (taken.first != DownloadResult::Success || own == 100) return taken;
  const auto updated =
      UpdateUsers(library_, users, GetUpdate(local->name, options), PartOf(progress, own, 100));
  // The object has been stored by now, even if the answer is Cancelled or LinkedObjectsNotUpdated.
  return updated.first == DownloadResult::Success ? taken : updated;
}

std::unique_ptr<const SharedKind> GetSharedKind(TLibrary& library, ColorObjectType type) {
  using enum ColorObjectType;
  switch (type) {
    case InkBook:
      return MakeSharedInkBooks(library.GetInkDatabase()->GetJsonBookFactory());
    case Profile:
      return MakeSharedProfiles(library);
    case Strategy:
      return MakeSharedStrategies(library);
    case InkLimitation:
      return MakeSharedInkLimitations(library);
    case DotGainCurve:
    case ReferenceCurve:
    case CurveStrategy:
    case CalvoraCurveSet:
      return MakeSharedCurves(library, type);
    // Other types can't be shared and give a null pointer, which callers have to expect.
    default:
      return nullptr;
  }
}

}  // namespace TQor::Cloud
