/*
 * Moves curves between a library and a repository of shared objects. To publish, Sent::Take
 * gathers the bytes, the record and the needed objects, and Sent::Keep writes the record and the
 * metadata beside the curve only once the repository has taken them. To download, the streams and
 * the name are checked first and conflicts are decided; then the needed objects are imported, and
 * a callback of that import stores the curve itself. StoreCopy replaces the files together, and
 * FinishDownloads completes what an interrupted replacement left. The library's loading lock is
 * taken for local steps, not around the download request.
 */
#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "cloud/publication.h"
#include "curve/tcurvefactory.h"
#include "exchange/version_record.h"
#include "library/dependent_strategies.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/curves/resource.h"
#include "platform/files/joint_files.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"

// Curves of a repository of shared colours, by the names that they have in the library.

using nlohmann::json;
using TQor::CurveType;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::IsStopped;
using TQor::Cloud::Outcome;
using TQor::Cloud::PartOf;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;
using TQor::Cloud::TObjectContent;
using CurvePtr = TCurveFactory::CurvePtr;
using Record = TQor::TReferencedObjectsVersionInfo;

namespace {

using Downloaded = std::pair<DownloadResult, std::string>;

constexpr const char *kCurve = "curveResourceData", *kRecord = "content";
constexpr const char* kCancelled = "Request cancelled by user";

std::optional<std::string> ReadCurve(const TQor::TCurve& curve) {
  return ReadFile(curve.GetPathToCurveResource());
}

// What keeps a curve from being published: everything that it needs must be in a repository already.
template <class Result>
struct Refusals {
  Result local, usedToBeShared, changed;
};
// The first finding wins. A curve that needs both a purely local object and a changed shared one
// is told only of the local one, so the next refusal may follow once the first is dealt with.
template <class Result>
Outcome<Result> Check(const Record& record, const Refusals<Result>& refusals) {
  if (!record.GetNonCloudReferencedObjects(true).empty())
    return {refusals.local, "Local color object has non cloud referenced objects"};
  if (!record.GetUsedToBeCloudReferencedObjects().empty())
    return {refusals.usedToBeShared, "Local color object has used to be cloud referenced objects"};
  if (!record.GetCloudReferencedObjectsWithLocalChanges().empty())
    return {refusals.changed, "Local object has cloud referenced objects with changes"};
  return {Result::Success, {}};
}

// A curve as it is sent, and the record that it has once the repository has taken it.
struct Sent {
  std::shared_ptr<Record> record;
  std::string bytes;

  // Puts into the content what the curve is now. `isWanted` tells which of the objects that it needs go
  // along; answers the name of one that could not be read.
  std::optional<std::string> Take(TQor::TCurve& curve, TObjectContent& content,
                                  const std::function<bool(const TQor::ReferencedObjectInfo&)>& isWanted) {
    // An unreadable file leaves the bytes empty. Take does not report that itself; both callers
    // test for it afterwards.
    content.streams[kCurve] = bytes = ReadCurve(curve).value_or("");
    record = curve.GetObjectsVersionInfo();
    // A curve without a record, such as a reference curve, ends here with makeRecord unset; its
    // bytes are already in the content.
    if (!record) return std::nullopt;
    record->UpdateTopObject();
    record->UpdateProperties();
    for (const TQor::ReferencedObject& object : record->GetReferencedObjects()) {
      const auto& [type, name] = std::tie(object.info.type, object.info.qorName);
      if (!isWanted(object.info)) continue;
      std::ostringstream out;
      // An object with nothing to send is passed over, while one that failed or wrote no bytes
      // ends the gathering with its name.
      const auto written = record->WriteContentStreamOf(type, name, out);
      if (written == Record::Written::nothingToSend) continue;
      if (written == Record::Written::failed || out.view().empty()) return name;
      content.streams[Record::MakeContentStreamName(type, name)] = std::move(out).str();
    }
    // This needs the data of the content streams, which are not known here yet. It shares the
    // record with this object, so the streams and states set in it are also what Keep writes
    // beside the curve.
    content.makeRecord = [published = record](const std::vector<TQor::Cloud::TContentStreamInfo>& streams) {
      published->SetContentStreams(streams);
      published->SetCloudStateFromLocalState();
      return published->ToJson(TQor::ReferencedObject::For::repository).dump();
    };
    return std::nullopt;
  }

  // Beside the curve, after the repository has taken all of it. Empty, or what could not be written.
  std::string Keep(TQor::TCurve& curve, const TQor::TCurve::CloudMetaData& metaData) const {
    const auto lock = curve.GetLibrary()->LockLoading();
    // The record goes first: when it cannot be written, the metadata stay as they were and do not
    // claim a state that the record lacks.
    if (record && !record->WriteFile()) return "Error saving objects version info";
    if (!curve.SetCloudMetaData(metaData)) return "Error saving metadata";
    // Somebody may have edited it meanwhile.
    if (ReadCurve(curve) != bytes) curve.UpdateCloudMetaData();
    return {};
  }
};

}  // namespace

// ---- asking ----

CurvePtr TCurveFactory::FindFor(std::string_view function, const std::string& name, CurveType type) {
  // GetCurve makes a new curve for an empty name, so that case is turned into not found here.
  auto curve = name.empty() ? nullptr : GetCurve(name, type);
  if (!curve) error_mess_fl("TCurveFactory::" + std::string(function) + " : Curve " + name + " not found");
  return curve;
}

bool TCurveFactory::IsCloudCache(const std::string& name, CurveType type) {
  const auto curve = FindFor("IsCloudCache", name, type);
  return curve && curve->IsCloudCache();
}

bool TCurveFactory::CachedCloudCurveHasLocalChanges(const std::string& name, CurveType type) {
  const auto curve = FindFor("CachedCloudCurveHasLocalChanges", name, type);
  return curve && curve->HasLocalChanges();
}

bool TCurveFactory::IsUpToDateWithCloud(const std::string& name, CurveType type) {
  const auto curve = FindFor("IsUpToDateWithCloud", name, type);
  // A missing curve gives false and one that is no copy gives true; only for a copy is the
  // repository asked.
  if (!curve || !curve->IsCloudCache()) return curve != nullptr;
  const auto local = curve->GetCloudMetaData();
  return TQor::TCloudAPI(*GetLibrary())
      .IsColorObjectUpToDate({name, CurveTypeToCloudColorObjectType(type), local->accountInfo}, local);
}

bool TCurveFactory::CachedCloudCurveSetHasEditRights(const std::string& name, CurveType type, bool rights) {
  const auto curve = name.empty() ? nullptr : GetCurve(name, type);
  return curve && curve->SetHasEditRights(rights);
}

bool TCurveFactory::HasIntegrityIssues(const std::string& name, CurveType type, bool looksAnew) {
  const auto curve = name.empty() || type == CurveType::Reference ? nullptr : GetCurve(name, type);
  return curve && curve->IsCloudCache() && !curve->HasLocalChanges() && curve->HasIntegrityIssues(looksAnew);
}

// ---- to the repository ----

std::pair<PublishResult, std::string> TCurveFactory::PublishCurveToCloud(const Key& key,
                                                                         const CancelFunction& progress) {
  using enum PublishResult;
  const CurveType type = CloudColorObjectTypeToCurveType(key.type);
  const auto curve = FindFor("PublishCurveToCloud", key.name, type);
  if (!curve) return {LocalObjectNotFound, "Curve does not exist in local database"};
  if (!curve->GetResourceHandle()) {
    error_mess_fl("TCurveFactory::PublishCurveToCloud : Curve " + key.name + " not valid");
    return {Error, "Curve is not valid"};
  }
  if (curve->IsCloudCache()) return {AlreadyCloudObject, "Already cached cloud object"};
  if (key.accountInfo.IsIncomplete()) return {RepositoryFailed, "No cloud account specified"};

  // This is a lambda so that its many ways out all pass the removal of the record below.
  const auto publish = [&]() -> Outcome<PublishResult> {
    if (type != CurveType::Reference) {
      // The record is written before the check, because the check works on the record as it is
      // loaded from the library.
      if (!curve->CreateObjectsVersionInfo())
        return {VersionRecordFailed, "Error creating objects version info"};
      if (auto checked = Check<PublishResult>(
              *curve->GetObjectsVersionInfo(),
              {NonCloudReferencedObjects, UsedToBeCloudReferencedObjects, ReferencedObjectsChanged});
          checked.first != Success)
        return checked;
    }
    if (IsStopped(progress, 10)) return {Cancelled, kCancelled};

    Sent sent;
    TQor::Cloud::Publication<PublishResult> publication{.key = {curve->GetName(), key.type, key.accountInfo},
                                                        .state = curve->GetCloudState(),
                                                        .percents = {.begun = 20, .taken = 60}};
    publication.texts.exists = "Color object already exists";
    publication.texts.cannotTakeBack = " Could not cancel curve publishing and remove curve from cloud.";
    publication.take = [&](TObjectContent& content, const CancelFunction&) -> Outcome<PublishResult> {
      content.properties = curve->GetCloudProperties();
      const auto lock = GetLibrary()->LockLoading();
      // This is the first time that the curve is sent, so no needed object is held back, unlike in
      // PublishCloudCurveChanges.
      if (const auto unread = sent.Take(*curve, content, [](const auto&) { return true; }))
        return {Error, "Unable to get referenced object " + *unread};
      if (sent.bytes.empty()) return {Error, "Unable to get curve contents"};
      return {Success, {}};
    };
    publication.keep = [&](const auto& published, const TObjectContent&) -> Outcome<PublishResult> {
      const std::string failure = sent.Keep(*curve, published.metaData);
      if (!failure.empty()) return {Error, failure};
      curve->SetHasEditRights(true);
      return {Success, {}};
    };
    return TQor::Cloud::Publish(TQor::TCloudAPI(*GetLibrary()), publication, progress);
  };
  const auto outcome = publish();
  // After a refusal, a stop or a failure the curve is no copy, and the record made above is
  // removed again. Only a curve that has become a copy keeps it.
  if (!curve->IsCloudCache()) curve->RemoveObjectsVersionInfo();
  return outcome;
}

std::pair<PublishChangesResult, std::string> TCurveFactory::PublishCloudCurveChanges(
    const std::string& name, CurveType type, const CancelFunction& progress) {
  using enum PublishChangesResult;
  const auto curve = FindFor("PublishCloudCurveChanges", name, type);
  if (!curve) return {LocalObjectNotFound, {}};
  if (!curve->IsCloudCache()) return {NotCloudObject, "ColorObject is not Cloud Cache"};

  const auto local = curve->GetCloudMetaData();
  Sent sent;
  TQor::Cloud::Publication<PublishChangesResult> publication{
      .key = {curve->GetName(), CurveTypeToCloudColorObjectType(type), local->accountInfo},
      .state = curve->GetCloudState(),
      .percents = {.taken = 45}};
  publication.texts.isBehind = "ColorObject is not up do date with Cloud version";
  publication.take = [&](TObjectContent& content, const CancelFunction&) -> Outcome<PublishChangesResult> {
    content.properties = curve->GetCloudProperties();
    const auto lock = GetLibrary()->LockLoading();
    Record::Infos changed;
    if (type != CurveType::Reference) {
      // The record has to be there already; it is not made anew as in PublishCurveToCloud.
      const auto record = curve->GetObjectsVersionInfo();
      if (!record) return {Error, "Error reading objects version info"};
      if (auto checked = Check<PublishChangesResult>(
              *record,
              {NonCloudReferencedObjects, UsedToBeCloudReferencedObjectsChanged, ReferencedObjectsChanged});
          checked.first != Success)
        return checked;
      changed = record->GetReferencedObjectsWithChanges(true);
    }
    if (IsStopped(progress, 20)) return {RepositoryFailed, kCancelled};
    // Only needed objects that changed are sent along: of three with one changed, that one alone.
    // For a reference curve the list stays empty.
    const auto isChanged = [&](const auto& info) { return changed.contains(info); };
    if (const auto unread = sent.Take(*curve, content, isChanged))
      return {Error, "Unable to get referenced object " + *unread};
    if (sent.bytes.empty()) return {Error, "Unable to export curve contents"};
    return {Success, {}};
  };
  publication.keep = [&](const auto& published, const TObjectContent&) -> Outcome<PublishChangesResult> {
    const std::string failure = sent.Keep(*curve, published.metaData);
    return {failure.empty() ? Success : Error, failure};
  };
  return TQor::Cloud::PublishChanges(TQor::TCloudAPI(*GetLibrary()), publication, *local, progress);
}

DeleteResult TCurveFactory::RemoveCurveFromCloud(const Key& key, const std::string& nodeId, RemoveMode mode) {
  using enum DeleteResult;
  // The repository comes first: the local curve is touched only after Success, so a failed request
  // leaves it as it was.
  const DeleteResult deleted = TQor::TCloudAPI(*GetLibrary()).DeleteColorObject(key, nodeId);
  const CurveType type = CloudColorObjectTypeToCurveType(key.type);
  const auto curve = deleted == Success && !key.name.empty() ? GetCurve(key.name, type) : nullptr;
  // A local curve of the same name that is a copy of another node, or no copy at all, is left
  // alone, and the answer stays that of the repository.
  if (!curve || !TQor::IsCopyOf(curve->GetCloudMetaData(), key, nodeId)) return deleted;
  if (mode == RemoveMode::RemoveLocalCopy) return RemoveCurve(key.name, type) ? Success : LocalRemoveFailed;
  if (mode != RemoveMode::KeepLocalCopy) return Error;
  // The result is kept in a variable so that a failure here does not keep the record from being
  // removed in the next line.
  const bool isCut = curve->RemoveCloudMetaData();
  return curve->RemoveObjectsVersionInfo() && isCut ? Success : LocalKeepFailed;
}

// ---- from the repository ----

namespace {

// What is put in place together, for all curves of a library.
JointFiles GetArrivals(const fs::path& curveRoot) { return {curveRoot, curveRoot / "arrivals.tmp"}; }

// Null where nobody can store curves.
std::shared_ptr<FileLock> LockArrivals(const fs::path& curveRoot) {
  auto lock = flock_get(curveRoot / "arrivals.lock", kPatience);
  // Whoever gets the lock first finishes what an interrupted replacement left, so that a new one
  // does not start on top of it. If that fails, the caller gets no lock.
  return lock && GetArrivals(curveRoot).Finish() ? lock : nullptr;
}

// What an edit changes.
std::pair<std::optional<std::string>, TQor::TCurve::CloudMetaData> GetStored(const CurvePtr& curve) {
  // An empty pair stands for no curve, so a curve that appears or vanishes between two calls shows
  // as a difference too.
  if (!curve) return {};
  return {ReadCurve(*curve), curve->GetCloudMetaData()};
}

}  // namespace

void TCurveFactory::FinishDownloads() const {
  const fs::path& root = GetLibrary()->GetCurveRoot();
  // The test spares the lock when nothing is left over. LockArrivals does the finishing itself, so
  // the lock that it returns can be dropped at once.
  if (files_ && GetArrivals(root).IsUnfinished()) LockArrivals(root);
}

bool TCurveFactory::StoreCopy(const std::string& name, CurveType type, const std::string& bytes,
                              const TQor::TCloudColorObjectMetaData& metaData) {
  const fs::path& root = GetLibrary()->GetCurveRoot();
  // The bytes are checked first, so wrong content neither takes the lock nor reaches the library.
  // The check also fails without curve files, which is why files_ is used below without a test.
  const auto lock = CheckContent(name, type, bytes) ? LockArrivals(root) : nullptr;
  if (!lock) return false;
  const Mavel::CurveFile file = FileOf(name, type);
  // Describe is used and not GetCurve, because the curve need not exist yet. The files that
  // ChangeToCopy gives are replaced together, so that the content and its metadata stay in step.
  if (!GetArrivals(root).Replace(Describe(file.name, type)->ChangeToCopy(bytes, metaData))) return false;
  files_->Close(file);
  return true;
}

Downloaded TCurveFactory::DownloadAndExpandContentStreams(const Key& key, const CurvePtr& local,
                                                          const TQor::Cloud::TDownloadOptions& options,
                                                          const CancelFunction& progress) {
  using enum DownloadResult;
  const CurveType type = CloudColorObjectTypeToCurveType(key.type);
  const auto getStored = [&] {
    return GetStored(DoesCurveExist(key.name, type) ? GetCurve(key.name, type) : nullptr);
  };
  // Remembered before the request, which runs without the lock, and compared again in the callback
  // to notice edits made in the meantime.
  const auto before = getStored();
  const auto edited = local && local->HasLocalChanges() ? local->GetCloudMetaData() : nullptr;
  auto download =
      TQor::TCloudAPI(*GetLibrary()).DownloadColorObject(key, {}, PartOf(progress, 0, 60), edited);
  if (download.result != Success) return {download.result, download.message};
  const auto& streams = download.data->contentStreams;
  const auto content = streams.find(kCurve), recorded = streams.find(kRecord);
  if (content == streams.end()) return {ContentStreamMissing, "The required content stream was not found"};
  if (recorded == streams.end() && type != CurveType::Reference)
    return {ContentStreamMissing, "The required version info content stream was not found"};

  const Downloaded notMade{LocalStoreFailed, "Error creating a curve from the content stream"};
  const std::string name =
      TQor::JsonGetOptionalString(json(download.data->properties), "caseSensitiveName", {});
  // The repository's spelling is taken over, but only letter case may differ: when "Press" is
  // asked for, "PRESS" is taken and "Press 2" refused.
  if (!EqualsCi(name, key.name)) return notMade;

  Downloaded answer{Success, {}};
  // The result goes out in two ways: the bool tells the import whether the curve was stored, and
  // answer keeps the reason for the caller.
  const auto store = [&] {
    // During the import a stop counts only here, since the report function below passes
    // percentages on and drops the answer.
    if (IsStopped(progress, 100)) answer = {Cancelled, kCancelled};
    // Edits that came meanwhile stay.
    else if (getStored() != before || !StoreCopy(name, type, content->second, *download.data->metaData))
      answer = notMade;
    return answer.first == Success;
  };

  if (recorded == streams.end()) {
    const auto lock = GetLibrary()->LockLoading();
    store();
    return answer;
  }
  const auto document = JsonFromText(recorded->second);
  if (!document || document->empty())
    return {ContentStreamMissing, "Could not parse the objects version info content stream"};
  const auto topType = Record::CurveTypeToTopObjectType(type);
  Record arriving(GetLibrary(), name, topType, TQor::Branch::w, *document);
  auto resolutions = arriving.GetReferencedObjectsAndConflictResolutions(local != nullptr);
  // Conflicts are decided before the lock is taken, and at either refusal the curve has not been
  // stored yet.
  const auto decided = Record::DecideConflicts(resolutions, options);
  if (decided == Record::Decided::cancelled) return {Cancelled, kCancelled};
  if (decided == Record::Decided::notAll)
    return {CurveConflictsBlocked,
            arriving.TellNeeded("Temporarily blocking the download of curves with conflicts")};

  const auto lock = GetLibrary()->LockLoading();
  std::map<TQor::ReferencedObjectInfo, std::string> created;
  const auto report = [part = PartOf(progress, 60, 75)](int percent) { IsStopped(part, percent); };
  const bool isTaken = Record::ImportFromJsonAndContentStreams(
      {GetLibrary(), name, topType, *document, streams, store}, resolutions, created, report);
  // If answer still says Success, the import failed apart from the storing of the curve, and the
  // general message is used. Otherwise the reason that the callback left is returned.
  if (!isTaken && answer.first == Success)
    return {LocalStoreFailed,
            arriving.TellNeeded(
                "Could not import the objects version info or the referenced objects' content streams")};
  if (isTaken) answer.second = arriving.TellNeeded({});
  return answer;
}

Downloaded TCurveFactory::DownloadCurveFromCloud(const Key& key, const TQor::Cloud::TDownloadOptions& options,
                                                 const CancelFunction& progress) {
  // An interrupted download is completed first, or the test for an existing curve could look at a
  // half-replaced one.
  FinishDownloads();
  const CurveType type = CloudColorObjectTypeToCurveType(key.type);
  const auto local = DoesCurveExist(key.name, type) ? GetCurve(key.name, type) : nullptr;
  // A curve marked as formerly shared may be replaced, while another local one stands in the way.
  // Null is passed on below, so the download is not handled as an update of a copy.
  if (local && !local->IsUsedToBeCloud())
    return {DownloadResult::LocalObjectExists, "Curve already exists in local database"};
  return DownloadAndExpandContentStreams(key, nullptr, options, progress);
}

Downloaded TCurveFactory::DownloadCurveChangesFromCloud(const std::string& name, CurveType type,
                                                        const TQor::Cloud::TDownloadOptions& options,
                                                        const CancelFunction& progress) {
  using enum DownloadResult;
  const auto local = name.empty() ? nullptr : GetCurve(name, type);
  if (!local) return {LocalObjectNotFound, {}};
  if (!local->IsCloudCache()) return {NotCloudObject, {}};
  const Key key{name, CurveTypeToCloudColorObjectType(type), local->GetCloudMetaData()->accountInfo};
  const Downloaded downloaded = DownloadAndExpandContentStreams(key, local, options, progress);
  if (downloaded.first != Success || !options.updateLinkedStrategies) return downloaded;

  const auto users = ListStrategiesForCurve(*GetLibrary(), name);
  // The download counts as the first part. With 3 strategies there are 4 parts: the first strategy
  // reports 25, 47 and 50, the last one 75, 97 and 100.
  const int parts = static_cast<int>(users.size()) + 1;
  std::vector<std::string> failures;
  for (int i = 1; i < parts; ++i) {
    const std::string& user = users[i - 1];
    if (IsStopped(progress, i * 100 / parts) || IsStopped(progress, (100 * (i + 1) - 10) / parts))
      return {Cancelled, kCancelled};
    if (UpdateStrategy(*GetLibrary(), user, {}).savingFailed) {
      // A strategy that cannot be saved does not stop the others; the failures are joined into one
      // text at the end.
      failures.push_back("Download changes error - Failed to save the linked strategy: " + user);
      continue;
    }
    // A stop here leaves the curve and the strategies done so far updated.
    if (IsStopped(progress, 100 * (i + 1) / parts)) return {Cancelled, kCancelled};
  }
  if (failures.empty()) return downloaded;
  // The curve itself has been stored by now; this result speaks only of the strategies that use
  // it.
  return {LinkedObjectsNotUpdated, boost::algorithm::join(failures, "\n")};
}
