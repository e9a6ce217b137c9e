/*
 * Carries one named library object to and from a repository and keeps the local record of which
 * shared object it is a copy of. Publishing takes a consistent picture of the object and of what
 * it needs, sends it, and then notes the published state locally. Downloading fetches, checks, has
 * conflicts decided, stores, and afterwards brings what the object needs and updates what prints
 * with it. An instance is a view of one name at one moment, so after a request the code looks the
 * object up again and compares content digests to notice edits made meanwhile. The loading lock is
 * taken for the local steps of comparing and storing.
 */
#include "exchange/shared_object.h"

#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <set>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/queries.h"
#include "curve/tcurvefactory.h"
#include "exchange/repository_objects.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/cloud/connection.h"
#include "platform/cloud/values.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/json_text.h"
#include "platform/text/pairs.h"
#include "platform/text/reasons.h"
#include "process/dependent_links.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

namespace TQor::Cloud {

namespace {

// kRecord is the stream with the version info of what an object needs, not the object itself,
// whose stream is the one that GetContentName tells. kName is the property from which a download
// takes the repository's spelling of the name.
constexpr const char *kRecord = "content", *kName = "caseSensitiveName";
constexpr const char* kNoNews = "The repository does not tell what has changed of the objects that it needs";
constexpr const char* kUnwritten = "Error saving cloud metadata to file";
constexpr const char* kGone =
    "The shared color object has left the repository: the local one goes on as an ordinary one";

// The overloads pick the results that arise on this side. For these WithReasons adds what was
// noted locally; a refusal by the repository keeps its own text.
bool IsOfLibrary(DownloadResult result) {
  return result == DownloadResult::LocalStoreFailed || result == DownloadResult::Error;
}
bool IsOfLibrary(PublishResult result) {
  using enum PublishResult;
  return result == Error || result == LocalUpdateFailed || result == NotLockable;
}
bool IsOfLibrary(PublishChangesResult result) { return result == PublishChangesResult::Error; }

// Without the empty ones.
std::string InLines(std::vector<std::string> texts) {
  std::erase(texts, "");
  return boost::algorithm::join(texts, "\n");
}

// What cannot be stored here has told the reason, such as a full disk, by itself.
template <class Work>
std::invoke_result_t<Work> WithReasons(const Work& work) {
  // Counted before the work starts, so that reasons left over from earlier work are not blamed on
  // this one.
  const std::size_t told = CountReasons();
  auto outcome = work();
  const std::string reasons = IsOfLibrary(outcome.first) ? ReasonsSince(told) : "";
  // An empty text is found at position 0 of every string, so an outcome with no reasons to add
  // stays as it is, and so does one whose text has them already.
  if (outcome.second.find(reasons) == std::string::npos) outcome.second += '\n' + reasons;
  return outcome;
}

}  // namespace

// Goes through the lookup that first takes in what other programs have stored, so the result can
// differ from this object even for the same name.
std::unique_ptr<SharedObject> SharedObject::FindNamed(std::string_view name) const {
  return FindSharedObjectAsStored(*library_, type_, name);
}

// Leaves info as it is for an object that is no copy, so a caller can fill in type and name first
// and call this for either sort.
void SharedObject::Describe(ReferencedObjectInfo& info) const {
  const Record copy = GetCopy();
  if (!copy) return;
  info.cloudObjectVanuCloudAccount = copy->accountInfo.accountId;
  info.cloudObjectNodeId = copy->nodeId;
  info.cloudObjectStateNr = static_cast<std::int32_t>(copy->objectStateNr);
}

std::optional<std::int64_t> SharedObject::GetDateOfShared() const {
  const Record copy = GetCopy();
  return copy ? std::optional(copy->lastUploaded) : std::nullopt;
}

// ---- copies in the library ----

bool SharedObject::HasLocalChanges() const {
  const Record copy = GetCopy();
  return copy && copy->HasLocalChanges();
}

// Made here, as far as the library knows: neither a copy now nor one that used to be a copy or
// came along with another object. Decide treats a clash with such an object as another object of
// the same name, not as an edit of the shared one.
bool SharedObject::IsOwn() const { return Exists() && !GetCopy() && !GetOrigin().wasCopy; }

// Compares byte for byte. The stream must be there, as at throws otherwise; TakeOver looks for it
// before it asks this.
bool SharedObject::IsSameAs(const TColorObjectDownloadData& shared) const {
  return Read() == shared.contentStreams.at(GetContentName());
}

bool SharedObject::SetHasEditRights(bool rights) const {
  if (!GetCopy()) return false;
  GetState().SetEditRights(rights);
  return true;
}

// Asks about the object itself first, and about what it needs when that one is current. An object
// without version info is judged by itself alone. When the repository does not tell about the
// needed objects the answer is false, as nothing proves that they are current.
bool SharedObject::IsUpToDate() const {
  const Record copy = GetCopy();
  if (!copy || !TCloudAPI(*library_).IsColorObjectUpToDate(GetKey(copy->accountInfo), copy)) return false;
  const auto record = LoadRecord();
  return !record || (LookForNews(*record) && record->IsUpToDate());
}

// Null when there is no version info to load. Callers take that as an object with nothing else to
// check, delete or bring.
std::shared_ptr<SharedObject::VersionRecord> SharedObject::LoadRecord() const {
  return VersionRecord::Load(library_, name_, GetTopObjectType(), Branch::w);
}

bool SharedObject::LookForNews(VersionRecord& record) const {
  auto present = TCloudAPI(*library_).FindNodes(record.GetNodes());
  // Noted before the move, which leaves the pointer empty. The record gets the answer even when it
  // is null.
  const bool isTold = present != nullptr;
  record.SetPresentObjects(std::move(present));
  return isTold;
}

// ---- copies whose shared object is gone ----

namespace {

// For certain: a search finds nothing of what the user may not see any more, either.
bool HasLeft(const TLibrary& library, const TCloudAPI::Key& key, std::string_view nodeId) {
  constexpr int kDone = 200, kNotFound = 404;
  const TCloudAPI client(library);
  const auto repository = client.GetConnection().GetRepoAPI(client.GetRepositoryOf(key.accountInfo));
  const auto ask = [&](const ::Cloud::Path& path) { return (*repository.GetNode(path))(); };
  // A missing object proves something only if the repository itself can be read. Without a
  // connection or without access the root does not answer 200, and the copy stays a copy.
  if (ask(::Cloud::CalibrationRoot()).status() != kDone) return false;
  const auto there = ask(ColorObjectPath(key.name, key.type));
  // Gone means that the path leads nowhere or to an object with another id: if the copy has node A
  // and the path now holds node B, A has left although the name is taken. Other answers, such as a
  // server error, count as not gone.
  return there.status() == kNotFound ||
         (there.status() == kDone && !EqualsCi(TextOf(there.result(), "id"), nodeId));
}

}  // namespace

// Asks with the account in the copy's record, so false also stands for an object that is no copy.
bool SharedObject::HasLeftRepository() const {
  const Record copy = GetCopy();
  return copy && HasLeft(*library_, GetKey(copy->accountInfo), copy->nodeId);
}

// The search behind LookForNews cannot tell a removed object from one that the user may not see.
// Each absent one is therefore asked for by its path, which costs requests of its own, and noted
// as removed or hidden.
void SharedObject::TellAbsentObjects(VersionRecord& record) const {
  using enum VersionRecord::Absence;
  for (const auto& object : record.GetAbsent())
    record.TellAbsent(object,
                      HasLeft(*library_, object.key, object.info.cloudObjectNodeId) ? removed : hidden);
}

bool SharedObject::MakeLocal() const {
  if (!Exists()) return false;
  const auto record = LoadRecord();
  // The version info goes first. If its file cannot be deleted, SetCopy is not reached and the
  // object stays a copy, so no local object is left with the version info of a shared one.
  return (!record || record->DeleteFile()) && SetCopy(nullptr);
}

// Looks the object up again because a request has usually gone before. It changes nothing unless
// the repository has shown for certain that the shared object is gone.
bool SharedObject::GoOnLocally() const {
  const auto now = FindAgain();
  return now->HasLeftRepository() && now->MakeLocal();
}

// ---- to the repository ----

std::optional<std::string> SharedObject::ReadNow() const {
  // Reads what the library holds at this moment, not what it held when this instance was found.
  // The digests rely on that to notice an edit.
  const auto now = FindAgain();
  return now->Exists() ? now->Read() : std::nullopt;
}

// Empty for an object that is absent or unreadable. Two empty digests are equal, which lets the
// check before storing pass for a new object as long as nobody has created one under its name.
std::string SharedObject::GetDigest() const {
  const auto bytes = ReadNow();
  return bytes ? SHA256String(*bytes) : std::string();
}

namespace {

// What keeps an object from being sent, as the answer to publishing changes.
Outcome<PublishChangesResult> AsChanges(const Outcome<PublishResult>& refusal) {
  using Changes = PublishChangesResult;
  using enum PublishResult;
  // A refusal with no counterpart here, such as VersionRecordFailed, becomes Error. The text goes
  // along unchanged, so the reason is not lost.
  constexpr std::pair<PublishResult, Changes> kSame[] = {
      {LocalObjectNotFound, Changes::LocalObjectNotFound},
      {NotJsonInkBook, Changes::NotJsonInkBook},
      {ReferencedObjectsChanged, Changes::ReferencedObjectsChanged},
      {NonCloudReferencedObjects, Changes::NonCloudReferencedObjects},
      {UsedToBeCloudReferencedObjects, Changes::UsedToBeCloudReferencedObjectsChanged},
      {UnsupportedReferencedObjects, Changes::UnsupportedReferencedObjects}};
  return {SecondOf(kSame, refusal.first, Changes::Error), refusal.second};
}

}  // namespace

// An addition to a refusal, empty for other objects. Somebody who tries to publish an object that
// came with another one learns from it why the repository has the name already, and what to do
// first.
std::string SharedObject::TellArrival() const {
  return GetOrigin().wasCopy ? ": it came along with another one. Download it first, and keep its changes"
                             : "";
}

// Checks that need no request and no lock. The answer is in the words of first publishing;
// PublishChanges translates it with AsChanges.
Outcome<PublishResult> SharedObject::CheckForSending() const {
  using enum PublishResult;
  if (!Exists()) return {LocalObjectNotFound, "Local color object does not exist"};
  if (IsOfOldFormat()) return {NotJsonInkBook, "Local color object has a format that cannot be shared"};
  return {Success, {}};
}

// Collects content, properties, children and version info as they belong together, or returns the
// reason why the object cannot be sent. Callers tell the two apart by result, which stays Success
// unless something is refused.
SharedObject::Sending SharedObject::Take(Objects objects) const {
  constexpr int kMostTries = 5;
  const auto taken = FindAgain();
  // Flush comes before the first digest: edits that are only in memory would otherwise be missing
  // from what is read and sent.
  if (!taken->Exists() || !taken->Flush())
    return {PublishResult::Error, "Error saving the local color object"};
  if (const std::string unsupported = taken->TellUnsupportedObjects(); !unsupported.empty())
    return {PublishResult::UnsupportedReferencedObjects,
            "Local color object has unsupported referenced objects: " + unsupported};
  Sending sending;
  sending.content.state = &GetState();
  sending.isChanged = GetState().HasLocalChanges();
  std::optional<std::string> bytes;
  // Somebody may save it meanwhile: what belongs together is of one state.
  for (int tries = 0; tries < kMostTries; ++tries) {
    // A round is good when the content is the same before and after the rest was collected. If the
    // digest is A before and B after the first round, the second starts from B and ends the loop
    // when it reads B again. Reusing the last digest saves reading the object twice per round.
    const std::string before = tries == 0 ? GetDigest() : sending.digest;
    // Cleared in each round, so that an object which disappears in a later one ends in the error
    // below instead of being sent as an earlier round saw it.
    bytes.reset();
    const auto now = FindAgain();
    if (!now->Exists()) break;
    if (GetTopObjectType() != VersionRecord::TopObjectType::None) {
      const auto known = LoadRecord();
      const bool isKnown = known && objects == Objects::changed;
      // Publishing changes goes on from the stored version info, which knows the streams that the
      // repository has. A first publishing starts an empty one, as does a copy whose version info
      // cannot be loaded.
      sending.record =
          isKnown ? known
                  : std::make_shared<VersionRecord>(library_, name_, GetTopObjectType(), Branch::w, nullptr);
      if (const std::string missing = now->FillVersionRecord(*sending.record); !missing.empty())
        return {
            PublishResult::VersionRecordFailed,
            "Error creating objects version info: the library lacks what " + name_ + " needs: " + missing};
    }
    // Comes after FillVersionRecord, since the properties may be drawn from the record that it has
    // just filled.
    sending.content.properties = now->GetProperties(sending.record.get());
    sending.content.children = now->GetChildren();
    bytes = ReadNow();
    if (!bytes) break;
    sending.digest = SHA256String(*bytes);
    if (sending.digest == before) break;
  }
  if (!bytes) return {PublishResult::Error, "Unable to get the contents of " + name_};
  // A kind without a stream name sends no stream for the object itself. Its content was read
  // nevertheless, because the digest is needed to notice edits.
  if (const std::string stream = GetContentName(); !stream.empty())
    sending.content.streams[stream] = std::make_shared<const std::string>(*std::move(bytes));
  return sending.record ? TakeObjects(std::move(sending), objects) : sending;
}

namespace {

// The first name follows a colon and the others a comma: the reason "Lacks" with the objects a and
// b gives "Lacks: a, b".
std::string Telling(std::string reason, const TReferencedObjectsVersionInfo::Infos& objects) {
  for (const char* separator = ": "; const ReferencedObjectInfo& info : objects) {
    reason += separator + info.qorName;
    separator = ", ";
  }
  return reason;
}

}  // namespace

// Everything that it needs must be in a repository already.
SharedObject::Sending SharedObject::TakeObjects(Sending sending, Objects objects) const {
  // For a first publishing the needed objects are sent whatever their state; for changes just the
  // new and changed ones. The three refusals below come before the lock and before any stream is
  // written.
  const bool isNew = objects == Objects::all;
  const auto record = sending.record;
  if (const auto local = record->GetNonCloudReferencedObjects(isNew); !local.empty())
    return {PublishResult::NonCloudReferencedObjects,
            Telling("Local color object has non cloud referenced objects", local)};
  if (const auto former = isNew ? record->GetUsedToBeCloudReferencedObjects()
                                : record->GetChangedUsedToBeCloudReferencedObjects();
      !former.empty())
    return {PublishResult::UsedToBeCloudReferencedObjects,
            Telling("Local color object has used to be cloud referenced objects", former) +
                ". They came along with another object: download each by itself first"};
  if (const auto changed = record->GetCloudReferencedObjectsWithLocalChanges(); !changed.empty())
    return {PublishResult::ReferencedObjectsChanged,
            Telling("Local object has cloud referenced objects with changes", changed)};

  // Held to the end, so that finding the changes, writing the streams and updating the record see
  // one state of the library.
  const auto lock = library_->LockLoading();
  const auto changes = record->GetReferencedObjectsWithChanges(false);
  sending.isChanged |= !changes.empty();
  for (const ReferencedObject& object : record->GetReferencedObjects()) {
    const ReferencedObjectInfo& info = object.info;
    // With changes, an object is left out if the repository has a stream for it and it has not
    // changed. One without a stream id has been added since the last publishing and must go along,
    // even if nobody has edited it.
    if (!isNew && !info.contentStreamId.empty() && !changes.contains(info)) continue;
    std::ostringstream stream;
    const auto written = record->WriteContentStreamOf(info.type, info.qorName, stream);
    if (written == VersionRecord::Written::failed)
      return {PublishResult::Error, "Unable to get referenced object " + info.qorName};
    // Such an object gets no stream and by itself does not make the whole count as changed.
    if (written == VersionRecord::Written::nothingToSend) continue;
    sending.isChanged = true;
    sending.content.streams[VersionRecord::MakeContentStreamName(info.type, info.qorName)] =
        std::make_shared<const std::string>(std::move(stream).str());
  }
  record->UpdateProperties();
  record->SetCloudStateFromLocalState();
  // The record names the streams, so its text can be made only once their infos are there. The
  // lambda shares the record with sending.record, which means that the stream infos set here are
  // also in the file that Keep writes later.
  sending.content.makeRecord = [record](const std::vector<TContentStreamInfo>& streams) {
    record->SetContentStreams(streams);
    return record->ToJson(ReferencedObject::For::repository).dump();
  };
  return sending;
}

// Notes locally what the repository has accepted. False means that the object is published but the
// library does not know it, for example because it was deleted while it was sent.
bool SharedObject::Keep(const Sending& sent, const Record& published) const {
  const auto loading = library_->LockLoading();
  const auto now = FindAgain();
  if (!now->Exists()) return false;
  const auto files = now->GetCopy() ? now->LockFiles() : nullptr;
  // Another program may have published and noted later changes.
  CloudState& state = now->GetState();
  const Record noted = state.GetRecord();
  // If this publishing is dated 100 and the record already says 120 for the same node, writing
  // would set the copy back to an older state. The later record stays, and that counts as success.
  if (noted && noted->nodeId == published->nodeId && noted->lastUploaded > published->lastUploaded)
    return true;
  // An edit made while the object was sent is not in the repository. If A was sent and the library
  // now holds B, the copy is noted with a change, so that the next PublishChanges sends B.
  const bool isSame = GetDigest() == sent.digest;
  // The version info is written before the record. If that fails, SetCopy is not called and the
  // object does not pass for a copy of the new state.
  const bool isKept = (!sent.record || sent.record->WriteFile()) &&
                      now->SetCopy(isSame ? published : WithChangeNow(*published));
  if (isKept) state.SetStarted(nullptr);
  return isKept;
}

Outcome<PublishResult> SharedObject::Publish(const Account& account, const Progress& progress) const {
  return WithReasons([&] { return PublishNew(account, progress); });
}

Outcome<PublishResult> SharedObject::PublishNew(const Account& account, const Progress& progress) const {
  using enum PublishResult;
  if (auto refusal = CheckForSending(); refusal.first != Success) return refusal;
  if (account.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};
  // It could never become a copy, and its name would be taken for good.
  if (IsShipped()) return {LocalUpdateFailed, "Local color object is read-only"};
  // Kept until the function returns, so it covers the sending and the noting of the result. The
  // refusals above need no lock and come first.
  const auto publishing = GetState().LockToPublish();
  if (!publishing) return {NotLockable, "The local color object cannot be published now"};
  // Looked up again under the lock, since somebody may have published the object just before. A
  // copy whose shared object is gone turns into a local one here and is then published like a new
  // one.
  if (const auto now = FindAgain(); now->GetCopy() && !now->GoOnLocally())
    return {AlreadyCloudObject, "Local color object is already cloud cache"};

  auto sent = Send(account, progress);
  if (sent.first == CloudObjectExists) sent.second += TellArrival();
  if (sent.first != Success) return sent;
  // Whoever has published an object may edit it. This waits for success, so a failed attempt
  // leaves the rights as they were.
  GetState().SetEditRights(true);
  // Called to report the end of the progress. The answer is ignored, because there is nothing left
  // to cancel.
  IsStopped(progress, 100);
  return {Success, {}};
}

Outcome<PublishResult> SharedObject::Send(const Account& account, const Progress& progress) const {
  using enum PublishResult;
  Sending sending = Take(Objects::all);
  if (sending.result != Success) return {sending.result, sending.message};
  const auto published = TCloudAPI(*library_).PublishColorObjectDataWithContentStreams(
      GetKey(account), sending.content, progress);
  if (published.result != Success) return {published.result, published.message};
  // Frees the streams before Keep reads the object again for its digest; with a large profile both
  // would be in memory at once.
  sending.content = {};
  // The repository has the object at this point. The result tells of a failure in the library, and
  // nothing is taken back there.
  if (!Keep(sending, published.metaData)) return {LocalUpdateFailed, kUnnoted};
  return {Success, {}};
}

Outcome<PublishChangesResult> SharedObject::PublishChanges(const Progress& progress) const {
  using enum PublishChangesResult;
  if (const auto refusal = CheckForSending(); refusal.first != PublishResult::Success)
    return AsChanges(refusal);
  // Checked before anything is collected. An object that came along with another one is no copy of
  // its own yet, and the text says how it can become one.
  if (!GetCopy()) return {NotCloudObject, "Local color object is not cloud cache" + TellArrival()};
  auto sent = WithReasons([&] { return SendChanges(progress); });
  // The result stays CloudObjectNotFound, as nothing was published. Only the text changes, to say
  // that the object is an ordinary local one from now on.
  if (sent.first == CloudObjectNotFound && GoOnLocally()) sent.second = kGone;
  if (sent.first == Success) IsStopped(progress, 100);
  return sent;
}

Outcome<PublishChangesResult> SharedObject::SendChanges(const Progress& progress) const {
  using enum PublishChangesResult;
  Sending sending = Take(Objects::changed);
  if (sending.result != PublishResult::Success) return AsChanges({sending.result, sending.message});
  // Without a change nothing is uploaded, but the request is still made with the empty content,
  // and its answer is what the caller gets. Keep is then skipped.
  if (!sending.isChanged) sending.content = {};
  // Read after the object was collected, which can take a while. It may have stopped being a copy
  // by then.
  const Record copy = GetState().GetRecordForRequests();
  if (!copy) return {NotCloudObject, "Local color object is not cloud cache"};
  const auto published = TCloudAPI(*library_).PublishColorObjectChanges(GetKey(copy->accountInfo),
                                                                        sending.content, *copy, progress);
  if (published.result != Success) return {published.result, published.message};
  sending.content = {};
  if (sending.isChanged && !Keep(sending, published.metaData)) return {Error, kUnnoted};
  return {Success, {}};
}

// The repository comes first and the library after it. If the deletion is refused, the local copy
// stays as it is, unless it turns out that its shared object has gone already.
DeleteResult SharedObject::Remove(TLibrary& library, const TCloudAPI::Key& called, const std::string& nodeId,
                                  RemoveMode mode) {
  using enum DeleteResult;
  if (!FindSharedObjectAsStored(library, called.type, called.name)) return UnknownObjectType;
  const TCloudAPI::Key key = WithWholeName(library, called);
  if (mode != RemoveMode::RemoveLocalCopy && mode != RemoveMode::KeepLocalCopy) return Error;
  const DeleteResult deleted = TCloudAPI(library).DeleteColorObject(key, nodeId);
  // Looked up after the request, so that the decision rests on what the library holds now. A local
  // object of that name which is no copy of the deleted node is left alone, and the deletion
  // counts as done.
  const auto local = FindSharedObjectAsStored(library, key.type, key.name);
  const bool isCopy = IsCopyOf(local->GetCopy(), key, nodeId);
  // Somebody else may have removed it before.
  if (deleted != Success && !(isCopy && local->HasLeftRepository())) return deleted;
  if (!isCopy) return Success;
  // The copy is removed only if nothing uses it and RemoveLocal succeeds. Otherwise it goes on as
  // a local object, and LocalRemoveFailed tells a caller who wanted it gone that it is still
  // there.
  if (mode == RemoveMode::RemoveLocalCopy && local->GetUsers().empty() && local->RemoveLocal())
    return Success;
  if (!local->FindAgain()->MakeLocal()) return LocalKeepFailed;
  return mode == RemoveMode::KeepLocalCopy ? Success : LocalRemoveFailed;
}

// ---- from the repository ----

// The file of a new copy comes after its record, and that of an old one before: whoever is cut off in between
// is behind the repository, and never changed.
Outcome<DownloadResult> SharedObject::Store(TColorObjectDownloadData& data) const {
  using enum DownloadResult;
  const bool isNew = !Exists();
  CloudState& state = GetState();
  if (isNew && !state.SetRecord(data.metaData)) return {LocalStoreFailed, kUnwritten};
  if (!StoreFile(data)) {
    // Takes the record back, so that no record stays behind for an object that was not stored. An
    // old copy needs no such step, as its record has not been touched yet.
    if (isNew) state.SetRecord(nullptr);
    return {LocalStoreFailed, "Error creating a color object from the content stream"};
  }
  if (!isNew && !state.SetRecord(data.metaData)) return {Error, kUnwritten};
  return {Success, {}};
}

// The record of the copy lets the repository answer UpToDate instead of sending everything.
// Passing null asks for the whole object, which TakeOverAgain uses.
TDownloaded SharedObject::Fetch(const Account& account, const Record& copy, const Progress& progress) const {
  return TCloudAPI(*library_).DownloadColorObject(GetKey(account), {}, progress, copy);
}

Outcome<DownloadResult> SharedObject::TakeOver(const Account& account, const TDownloadOptions& options,
                                               const Progress& progress, OwnChanges own) const {
  using enum DownloadResult;
  // Taken before the request, so that an edit made during the download or while the host decides
  // is noticed when it comes to storing.
  const std::string before = GetDigest();
  const auto fetched = Fetch(account, GetCopy(), PartOf(progress, 0, 60));
  // UpToDate speaks of the object itself. What it needs may still have changed, so that is looked
  // at separately.
  return fetched.result == UpToDate ? TakeOverNews(options, PartOf(progress, 60, 100))
                                    : TakeOver(fetched, before, options, progress, own);
}

Outcome<DownloadResult> SharedObject::TakeOver(const TDownloaded& fetched, const std::string& before,
                                               const TDownloadOptions& options, const Progress& progress,
                                               OwnChanges own) const {
  using enum DownloadResult;
  const Record copy = GetCopy();
  if (fetched.result != Success) return {fetched.result, fetched.message};
  TColorObjectDownloadData& data = *fetched.data;
  // The name now belongs to another shared object. A copy without changes follows it, but changes
  // made to the former one must not be overwritten by something unrelated.
  if (copy && HasLocalChanges() && !EqualsCi(data.metaData->nodeId, copy->nodeId))
    return {CloudIdMismatch, "Another cloud color object has the name of the changed local one"};
  const auto name = data.properties[kName].get<std::string>();
  // A name that differs only in upper and lower case is accepted as the same object.
  if (!EqualsCi(name, name_))
    return {LocalStoreFailed, "Could not obtain all the required cloud information"};
  if (data.properties["versionNumber"].get<int>() > GetNewestVersion())
    return {NewerFormat, "The cloud color object's version is higher than the current zelqor version"};
  if (!GetContentName().empty() && !data.contentStreams.contains(GetContentName()))
    return {ContentStreamMissing, "The required content stream was not found"};
  if (const std::string why = WhyKept(data); !why.empty()) return {LocalObjectExists, why};
  // If the own object has the very content that arrives, there is nothing to lose and nothing to
  // ask: it simply becomes a copy.
  if (own == OwnChanges::askedFor && IsOwn() && IsSameAs(data)) own = OwnChanges::givenUp;
  if (own == OwnChanges::askedFor && Exists() && GetOrigin().hasLocalChanges &&
      GetState().CameFrom(*data.metaData))
    own = OwnChanges::mayStay;
  // The repository has an older state than the copy was made from: say 150 arrives where the
  // record says 200. With edit rights the newer content may stay and be published again; without
  // them it can only give way, which Decide has to have confirmed.
  if (own == OwnChanges::askedFor && copy && EqualsCi(data.metaData->nodeId, copy->nodeId) &&
      data.metaData->lastUploaded < copy->lastUploaded)
    own = GetState().MayEdit() ? OwnChanges::mayStay : OwnChanges::lost;

  // Runs after the decisions. It captures own by reference, so it acts on what Decide has made of
  // it and not on the value at this point.
  const auto store = [&]() -> Outcome<DownloadResult> {
    if (IsStopped(progress, 80)) return {Cancelled, kCancelled};
    const auto loading = library_->LockLoading();
    // A new object gets the repository's spelling of the name, while an existing one keeps its
    // own.
    const auto now = FindNamed(Exists() ? name_ : name);
    // Existence, record and content must be as they were before the download. The check and the
    // storing share one lock, so an edit cannot slip in between through code that takes it.
    if (now->Exists() != Exists() || now->GetCopy() != copy || GetDigest() != before)
      return {LocalStoreFailed, "The local color object was changed meanwhile"};
    // If own is still mayStay here, the answer was to keep the local content, because Decide
    // refuses the other cases. Then just the record is written.
    auto stored = own == OwnChanges::mayStay ? now->KeepChanges(data) : now->Store(data);
    // An object that was no copy before starts without edit rights until SetHasEditRights is
    // called with something else.
    if (stored.first == Success && !copy) now->FindAgain()->SetHasEditRights(false);
    return stored;
  };
  const bool hasObjects = GetTopObjectType() != VersionRecord::TopObjectType::None;
  // Without needed objects there is just the object itself to decide about. With them
  // TakeOverWithObjects calls Decide for everything together, so the host is asked once.
  if (!hasObjects) {
    VersionRecord::Resolutions alone;
    if (auto refusal = Decide(nullptr, alone, options, own); refusal.first != Success) return refusal;
  }
  const auto stored =
      hasObjects ? TakeOverWithObjects(data, copy != nullptr, options, own, store, PartOf(progress, 60, 100))
                 : store();
  if (stored.first == Success) IsStopped(progress, 100);
  return stored;
}

bool SharedObject::SetChangedCopy(const TColorObjectDownloadData& shared) const {
  return SetCopy(WithChangeNow(*shared.metaData));
}

// The content stays and the record of the arriving state is written with a change noted. The
// object then counts as a copy with local changes, and PublishChanges can send them.
Outcome<DownloadResult> SharedObject::KeepChanges(const TColorObjectDownloadData& shared) const {
  if (!SetChangedCopy(shared)) return {DownloadResult::LocalStoreFailed, kUnwritten};
  return {DownloadResult::Success, name_ + " keeps what was changed here, which can be published now"};
}

// Handles an object whose download also holds the objects that it needs. Up to Decide nothing is
// written, so a refusal or a cancellation leaves the library as it was.
Outcome<DownloadResult> SharedObject::TakeOverWithObjects(
    const TColorObjectDownloadData& data, bool isUpdate, const TDownloadOptions& options, OwnChanges& own,
    const std::function<Outcome<DownloadResult>()>& store, const Progress& progress) const {
  using enum DownloadResult;
  const auto& streams = data.contentStreams;
  const auto recorded = streams.find(kRecord);
  if (recorded == streams.end())
    return {ContentStreamMissing, "The required version info content stream was not found"};
  const auto document = JsonFromText(recorded->second);
  if (!document || document->empty() || !document->is_object())
    return {ContentStreamMissing, "Could not parse the objects version info content stream"};

  VersionRecord arriving(library_, data.properties.at(kName).get<std::string>(), GetTopObjectType(),
                         Branch::w, *document);
  arriving.SetVersion(data.metaData);
  // Without knowing what the repository has of the needed objects, their conflicts cannot be
  // judged, so the download ends here.
  if (!LookForNews(arriving)) return {RequestFailed, kNoNews};
  auto resolutions = arriving.GetReferencedObjectsAndConflictResolutions(isUpdate);
  if (auto refusal = Decide(&arriving, resolutions, options, own); refusal.first != Success) return refusal;

  // Stays empty if the import fails before it gets to the object itself. That tells a failure with
  // the needed objects from one in store, which brings its own reason.
  std::optional<Outcome<DownloadResult>> outcome;
  const auto storeTopObject = [&] {
    outcome = store();
    return outcome->first == Success;
  };
  arriving.ImportFromJsonAndContentStreams(streams, resolutions, storeTopObject, PartOf(progress, 0, 50));
  if (!outcome)
    return {LocalStoreFailed,
            arriving.TellNeeded(
                "Could not import the objects version info or the referenced objects' content streams")};
  if (outcome->first != Success) return *outcome;
  TellAbsentObjects(arriving);
  // The object itself is stored by now. If something it needs cannot be brought, the result
  // reports that, but the object remains.
  auto brought = BringNews(arriving, resolutions, options, PartOf(progress, 50, 100));
  brought.second = InLines({brought.second, outcome->second});
  return brought;
}

// For a copy that is current itself: looks whether the objects it needs have news, and brings
// these.
Outcome<DownloadResult> SharedObject::TakeOverNews(const TDownloadOptions& options,
                                                   const Progress& progress) const {
  using enum DownloadResult;
  const Outcome<DownloadResult> upToDate(UpToDate, "Download changes error - Is up to date");
  const auto record = LoadRecord();
  if (!record) return upToDate;
  if (!LookForNews(*record)) return {RequestFailed, kNoNews};
  record->TakeOverCopies();
  auto resolutions = record->DecideNews();
  TellAbsentObjects(*record);
  record->TellOwnInksOfPresses();
  // There is nothing to decide or to bring. If there is still something to tell, Success carries
  // the text; otherwise the copy is simply up to date.
  if (resolutions.empty()) {
    const std::string others = TellOthers(*record);
    return others.empty() ? upToDate : Outcome<DownloadResult>(Success, others);
  }
  // The object itself has no news, so Decide must not ask about its changes.
  auto own = OwnChanges::givenUp;
  if (auto refusal = Decide(record.get(), resolutions, options, own); refusal.first != Success)
    return refusal;
  // An object that is not shared by itself arrives only inside the streams of this one, which
  // therefore has to be fetched again as a whole. That would overwrite local changes, so a changed
  // object gets just the news that can be downloaded separately. Inks do not call for the whole.
  const bool comesAlong = std::ranges::any_of(resolutions, [&](const auto& one) {
    return one.second == ReferencedObjectConflictResolution::UseCloud &&
           one.first.type != ReferencedObjectType::Ink && !record->IsShared(one.first);
  });
  return comesAlong && !HasLocalChanges() ? TakeOverAgain(resolutions, options, progress)
                                          : BringNews(*record, resolutions, options, progress);
}

Outcome<DownloadResult> SharedObject::TakeOverAgain(const VersionRecord::Resolutions& decided,
                                                    const TDownloadOptions& options,
                                                    const Progress& progress) const {
  using enum ReferencedObjectConflictResolution;
  TDownloadOptions known = options;  // the host is asked once
  // Answers from the decisions already made instead of asking again. A conflict that turns up only
  // now has no such decision and keeps the local object, so nothing is overwritten unasked.
  known.decideConflictResolutions = [&decided](VersionRecord::Resolutions& resolutions) {
    for (auto& [info, resolution] : resolutions) {
      const auto* const answer = VersionRecord::FindResolution(decided, info);
      if (resolution == Conflict) resolution = answer ? *answer : KeepLocal;
    }
    return true;
  };
  const std::string before = GetDigest();
  // Null instead of the copy's record makes the repository send everything, though the copy is
  // current. The object must be a copy, as its account is used.
  return TakeOver(Fetch(GetCopy()->accountInfo, nullptr, PartOf(progress, 0, 60)), before, known, progress,
                  OwnChanges::givenUp);
}

std::string SharedObject::TellOthers(const VersionRecord& record) const {
  return InLines({record.TellNeeded({}), FindAgain()->TellLacks()});
}

// Puts the object itself and those it needs before the host in one question. Success means that
// storing may go on; own is then givenUp if the local content is to be replaced, or mayStay if it
// is kept.
Outcome<DownloadResult> SharedObject::Decide(const VersionRecord* record,
                                             VersionRecord::Resolutions& resolutions,
                                             const TDownloadOptions& options, OwnChanges& own) const {
  using enum DownloadResult;
  using Resolution = ReferencedObjectConflictResolution;
  ReferencedObjectInfo info = ReferencedObject::OfType(ReferencedTypeOf(type_), name_).info;
  const bool isOwn = IsOwn();
  const bool hasChanges = isOwn || HasLocalChanges() || (Exists() && GetOrigin().hasLocalChanges);
  // With givenUp the object is left out of the question. With askedFor it is included if it has
  // something to lose. With mayStay and lost it is included in any case, as the caller has found a
  // reason for that already.
  const bool isChangedHere = own != OwnChanges::givenUp && (own != OwnChanges::askedFor || hasChanges);
  if (isChangedHere) {
    Describe(info);
    resolutions[info] = Resolution::Conflict;
  }
  const auto decided = VersionRecord::DecideConflicts(resolutions, options);
  if (decided == VersionRecord::Decided::cancelled) return {Cancelled, kCancelled};
  // Null when the object was not part of the question, and then none of the refusals about the
  // object itself applies.
  const auto* const ofOwn = isChangedHere ? VersionRecord::FindResolution(resolutions, info) : nullptr;
  if (ofOwn && *ofOwn == Resolution::UseCloud) own = OwnChanges::givenUp;
  // Keeping the local content needs both: a state in which it can be published later, and the
  // answer to keep it. If the answer is to keep it in another state, the download is refused.
  const bool stays = own == OwnChanges::mayStay && ofOwn && *ofOwn == Resolution::KeepLocal;
  if (ofOwn && own != OwnChanges::givenUp && !stays) {
    const char* const what = isOwn                        ? " is another one here"
                             : own == OwnChanges::mayStay ? " was changed here"
                             : own == OwnChanges::lost
                                 ? " is newer here than in the repository"
                                 : " was changed here, and others may have published theirs since";
    return {isOwn ? LocalObjectExists : LocalStoreFailed,
            name_ + what + ": let the repository's take its place, or save it under another name"};
  }
  // Conflicts among the needed objects are still open. Nothing has been stored yet, so the whole
  // download is refused.
  if (decided == VersionRecord::Decided::all) return {Success, {}};
  const bool isStrategy = type_ == ColorObjectType::Strategy;
  const std::string blocked = std::string("Temporarily blocking the download of ") +
                              (isStrategy ? "strategies" : "curves") + " with conflicts";
  return {isStrategy ? StrategyConflictsBlocked : CurveConflictsBlocked,
          record ? record->TellNeeded(blocked) : blocked};
}

// Downloads the needed objects for which the repository's version was chosen, one after the other.
// A failure does not stop the others: it turns the result into LinkedObjectsNotUpdated, and its
// reason joins the text.
Outcome<DownloadResult> SharedObject::BringNews(VersionRecord& record,
                                                const VersionRecord::Resolutions& resolutions,
                                                const TDownloadOptions& options,
                                                const Progress& progress) const {
  using enum DownloadResult;
  TDownloadOptions decided = options;
  decided.decideConflictResolutions = nullptr;  // the host is asked once
  std::vector<std::string> told;
  DownloadResult all = Success;
  const auto news = record.GetNews();
  for (std::size_t i = 0; i < news.size(); ++i) {
    const auto& [info, key] = news[i];
    const auto* const resolution = VersionRecord::FindResolution(resolutions, info);
    if (!resolution || *resolution != ReferencedObjectConflictResolution::UseCloud) continue;
    const auto object = FindSharedObjectAsStored(*library_, key.type, key.name);
    // Each object gets an equal part of the progress: three of them run from 0 to 33, 33 to 66 and
    // 66 to 100.
    const Progress part = PartOf(progress, static_cast<int>(100 * i / news.size()),
                                 static_cast<int>(100 * (i + 1) / news.size()));
    // A copy of that shared object takes its changes; anything else under the name is downloaded
    // anew. The decision has been made, so local changes are given up without another question.
    const auto [result, reason] = IsCopyOf(object->GetCopy(), key, {})
                                      ? object->DownloadChanges(decided, part, OwnChanges::givenUp)
                                      : object->Download(key.accountInfo, decided, part, OwnChanges::givenUp);
    record.Forget(info);
    if (result == UpToDate) continue;
    if (result == Success)
      record.TellOtherUsers(info, " has changed, also for ");
    else
      all = LinkedObjectsNotUpdated;
    if (!reason.empty()) told.push_back(key.name + ": " + reason);
  }
  TDownloadOptions quietly;  // nothing prints otherwise for it
  quietly.updateLinkedStrategies = false;
  // The outcome is not looked at, so a failure here does not change what the caller is told.
  for (const auto& [info, key] : record.GetOwnTwins())
    FindSharedObjectAsStored(*library_, key.type, key.name)->Download(key.accountInfo, quietly, {});
  // Comes after the downloads, so that the record also takes in the copies they have just made.
  record.TakeOverCopies();
  told.push_back(TellOthers(record));
  return {all, InLines(std::move(told))};
}

Outcome<DownloadResult> SharedObject::Download(const Account& account, const TDownloadOptions& options,
                                               const Progress& progress) const {
  return Download(account, options, progress, OwnChanges::askedFor);
}

Outcome<DownloadResult> SharedObject::Download(const Account& account, const TDownloadOptions& options,
                                               const Progress& progress, OwnChanges own) const {
  // A copy gets its news through DownloadChanges instead. A local object that can be replaced
  // passes here, and whether it gives way is decided later in Decide.
  if (Exists() && (GetCopy() || IsShipped() || IsOfOldFormat()))
    return {DownloadResult::LocalObjectExists, "Local color object already exists"};
  if (const auto key = Exists() ? GetKey(account) : WithWholeName(*library_, GetKey(account));
      key.name != name_)
    return FindNamed(key.name)->Download(account, options, progress, own);
  return Follow(account, options, progress, own);
}

Outcome<DownloadResult> SharedObject::DownloadChanges(const TDownloadOptions& options,
                                                      const Progress& progress) const {
  return DownloadChanges(options, progress, OwnChanges::askedFor);
}

Outcome<DownloadResult> SharedObject::DownloadChanges(const TDownloadOptions& options,
                                                      const Progress& progress, OwnChanges own) const {
  using enum DownloadResult;
  const auto refuse = [](DownloadResult result, const std::string& reason) {
    return Outcome<DownloadResult>(result, "Download changes error - " + reason);
  };
  if (!Exists()) return refuse(LocalObjectNotFound, "Local color object not found");
  if (IsOfOldFormat()) return refuse(NotJsonInkBook, "Not json ink book");
  const Record copy = GetCopy();
  if (!copy) return refuse(NotCloudObject, "No cloud color object");
  // Changes that the user may not publish would be in the way of each download, so the user is
  // told instead of losing them.
  if (HasLocalChanges() && !GetState().MayEdit())
    return refuse(ReadOnlyWithLocalChanges,
                  std::string("Read-only color object with local changes. It ") + kMayNotEdit);
  auto taken = Follow(copy->accountInfo, options, progress, own);
  // CloudIdMismatch belongs here too: another object has the name, so the one that this copy came
  // from may have left. GoOnLocally makes sure of that. The result stays as it was; only the text
  // is replaced.
  const bool isMissing = taken.first == NotFound || taken.first == CloudIdMismatch;
  if (isMissing && GoOnLocally()) taken.second = kGone;
  return taken;
}

namespace {

// What prints with an object follows it, each with a step of the progress. Answers what could not.
Outcome<DownloadResult> UpdateUsers(const TLibrary& library, const std::vector<ObjectUser>& users,
                                    const StrategyUpdate& update, const Progress& progress) {
  using enum DownloadResult;
  std::vector<std::string> failures;
  // Updating a strategy also recalculates its device link. If strategy S has link L of product P,
  // a later user L of P is skipped rather than calculated twice. Names are compared in lower case.
  std::set<std::pair<std::string, std::string>> links;  // that have followed, by product and name
  for (std::size_t step = 0; step < users.size(); ++step) {
    // Reports the step before it starts: with four users 0, 25, 50 and 75. Cancelling leaves the
    // users that came before updated.
    if (IsStopped(progress, static_cast<int>(step * 100 / users.size()))) return {Cancelled, kCancelled};
    const auto& [type, name, product] = users[step];
    const auto fail = [&failures, &name = name](const char* reason) {
      // Collected instead of returned, so one user that cannot be updated does not keep the others
      // from following.
      failures.push_back(std::string("Download changes error - Failed to ") + reason + ": " + name);
    };
    if (type == ReferencedObjectType::Strategy) {
      const UpdatedStrategy updated = UpdateStrategy(library, name, update);
      links.emplace(updated.linkProduct, JsonHelpers::ToLower(updated.linkName));
      if (updated.substrateFailed) fail("set overrule substrate color of linked strategy");
      if (updated.linkFailed) fail("recalculate device link of linked strategy");
      if (updated.savingFailed) fail("save the linked strategy");
    } else if (!links.contains({product, JsonHelpers::ToLower(name)}) &&
               !RecalculateLink(library, product, name)) {
      fail("recalculate linked device link");
    }
  }
  IsStopped(progress, 100);
  if (failures.empty()) return {Success, {}};
  return {LinkedObjectsNotUpdated, boost::algorithm::join(failures, "\n")};
}

}  // namespace

Outcome<DownloadResult> SharedObject::Follow(const Account& account, const TDownloadOptions& options,
                                             const Progress& progress, OwnChanges own) const {
  using enum ReferencedObjectType;
  // Asked before the download, while the old version is still in place. A new object has no users
  // to update.
  auto users = Exists() && options.updateLinkedStrategies ? GetUsers() : std::vector<ObjectUser>();
  std::erase_if(users, [](const auto& user) { return user.type != Strategy && user.type != DeviceLink; });
  // The download counts as one step beside the users. With three users it gets 0 to 25 and they
  // share 25 to 100; with none it gets the whole range.
  const int share = 100 / (1 + static_cast<int>(users.size()));
  const auto taken = WithReasons([&] { return TakeOver(account, options, PartOf(progress, 0, share), own); });
  // UpToDate also ends here: nothing has changed that the users would have to follow.
  if (taken.first != DownloadResult::Success || users.empty()) return taken;
  const auto updated = UpdateUsers(*library_, users, GetUpdate(options), PartOf(progress, share, 100));
  if (updated.first == DownloadResult::Success) return taken;
  // The object itself is stored, but a user that did not follow replaces Success with its own
  // result. The texts of both are kept.
  return {updated.first, InLines({updated.second, taken.second})};
}

// Looks at what the library has loaded, without taking in changes from outside. Null means that
// there is no ink database or that the type is none that the library shares; an unknown name is
// not tested here.
std::unique_ptr<SharedObject> FindSharedObjectAsListed(const TLibrary& library, ColorObjectType type,
                                                       std::string_view name) {
  using enum ColorObjectType;
  const auto inks = library.GetInkDatabase();
  if (!inks) return nullptr;
  const auto& handle = inks->GetLibrary();
  switch (type) {
    case InkBook:
      return MakeSharedInkBook(inks->GetJsonBookFactory(), name);
    case Profile:
      return MakeSharedProfile(handle, name);
    case Strategy:
      return MakeSharedStrategy(handle, name);
    case InkLimitation:
      return MakeSharedInkLimitation(handle, name);
    case DotGainCurve:
    case ReferenceCurve:
    case CurveStrategy:
    case CalvoraCurveSet:
      return MakeSharedCurve(handle, name, CloudColorObjectTypeToCurveType(type));
    default:
      return nullptr;
  }
}

// Like the lookup above, but first takes in what other programs have stored. Both happen under one
// lock, so the object is found in the state just synchronized.
std::unique_ptr<SharedObject> FindSharedObjectAsStored(TLibrary& library, ColorObjectType type,
                                                       std::string_view name) {
  const auto loading = library.LockLoading();
  if (type == ColorObjectType::InkBook) {
    const auto inks = library.GetInkDatabase();
    const auto books = inks->GetJsonBookFactory();
    // For ink books the check for outside changes is made only when the name is unknown, so a book
    // that is found is taken as it is loaded.
    if (!books->FindBook(name) && books->AnyBookIsChangedFromOutside()) inks->Synchronize();
  } else if (type == ColorObjectType::Profile) {
    if (library.GetProcFac()->HasOutsideChanges()) library.Synchronize();
  } else if (type == ColorObjectType::Strategy) {
    if (library.GetColTransfFac()->HasChanged()) library.GetColTransfFac()->Synchronize();
  }
  return FindSharedObjectAsListed(library, type, name);
}

}  // namespace TQor::Cloud
