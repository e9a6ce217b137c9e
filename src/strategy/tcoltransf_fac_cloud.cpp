/*
 * Ties strategies in the library to their originals in a cloud repository: compares, downloads,
 * detaches and deletes them. Both kinds of download end in DownloadAndExpandContentStreams, where
 * Check examines what came, conflicts are decided, and the import is given a step that writes the
 * file through StoreText. The cloud state of a name is kept apart from its file, so the order in
 * which the two are written decides what a failure halfway leaves behind.
 */
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/download_data.h"
#include "cloud/tcloudapi.h"
#include "exchange/version_record.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"
#include "platform/text/topic_text.h"
#include "strategy/file/strategy_file.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

// Strategies of a repository of shared colours, by the names that they have in the library.

using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::IsStopped;
using TQor::Cloud::PartOf;
using TQor::Cloud::RemoveMode;
using Answer = std::pair<DownloadResult, std::string>;
using Record = StrategyRecord;

namespace {

const Answer kCancelled{DownloadResult::Cancelled, "Request cancelled by user"};

}  // namespace

// Looks at the list of files alone. Unlike with Exists, a file that the engine cannot load counts,
// and an unsaved copy does not.
bool TColTransfFac::IsListedFor(std::string_view function, std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  if (files_.contains(name)) return true;
  error_mess_fl("TColTransfFac::" + std::string(function) + " : Strategy " + std::string(name) +
                " is not found in the database.");
  return false;
}

bool TColTransfFac::CachedCloudStrategyHasLocalChanges(std::string_view name) const {
  return IsListedFor("CachedCloudStrategyHasLocalChanges", name) &&
         GetCloudState(*GetLibrary(), name).HasLocalChanges();
}

// Without a record of a copy the answer is false and the repository is not asked. The account to
// ask with comes from that record.
bool TColTransfFac::CachedCloudStrategyIsUpToDateWithCloud(std::string_view name) const {
  if (!IsListedFor("CachedCloudStrategyIsUpToDateWithCloud", name)) return false;
  const auto local = GetCloudState(*GetLibrary(), name).GetRecordOfCopy();
  return local &&
         TQor::TCloudAPI(*GetLibrary())
             .IsColorObjectUpToDate(
                 {std::string(name), TQor::Cloud::ColorObjectType::Strategy, local->accountInfo}, local);
}

bool TColTransfFac::CachedCloudStrategySetHasEditRights(std::string_view name, bool rights) {
  if (!IsListedFor("CachedCloudStrategySetHasEditRights", name)) return false;
  auto& state = GetCloudState(*GetLibrary(), name);
  if (!state.IsCopy()) return false;
  state.SetEditRights(rights);
  return true;
}

// The strategy is loaded before the record goes, so one that cannot be loaded stays attached.
// Share::copy takes it from the file, which keeps unsaved edits of a shared object out of what is
// saved at the end.
int TColTransfFac::DetachFromCloud(std::string_view name) {
  const Strategy strategy = GetColTransf(name, Share::copy);
  if (!strategy) return -1;
  auto& state = GetCloudState(*GetLibrary(), name);
  // Nothing to detach counts as done.
  if (!state.IsCopy()) return 0;
  const auto record = FindRecord(GetLibrary(), name);
  // What stays without the record is an ordinary strategy all the same.
  if (!state.SetRecord(nullptr) || (record && !record->DeleteFile())) return -1;
  return SaveColTransf(strategy, name, Existing::replace);
}

// ---- downloading ----

namespace {

// Null with the reason, when the download has not all that a strategy needs.
struct Downloaded {
  // Goes to StoreText as it came and becomes the content of the file.
  std::string text;
  // Check lets through only a JSON object with at least one member.
  nlohmann::json record;
  // What the repository claims; StoreText compares it with what the stored file turns out to hold.
  TQor::ColTransfType type;
};
// Gives a value only when everything needed is there; otherwise it fills in answer and returns
// nothing. It writes nothing to the library, so a refusal needs no cleaning up.
std::optional<Downloaded> Check(const std::string& name, TQor::Cloud::TDownloaded& download, Answer& answer) {
  using enum DownloadResult;
  const auto refuse = [&answer](DownloadResult result, std::string message) {
    answer = {result, std::move(message)};
    return std::nullopt;
  };
  // Comes first, because the data is used below without a further test.
  if (download.result != Success) return refuse(download.result, download.message);
  const nlohmann::json known(download.data->properties);
  const std::string type = TQor::JsonGetOptionalString(known, "strategyType", {});
  if (type.empty() || !EqualsCi(TQor::JsonGetOptionalString(known, "caseSensitiveName", {}), name))
    return refuse(LocalStoreFailed, "Could not obtain all the required cloud information");
  // A missing version number counts as 0 and passes, as does one equal to kEngineVersion.
  if (TQor::JsonGetOptionalInt(known, "versionNumber", 0) > kEngineVersion)
    return refuse(NewerFormat, "The cloud color object's version is higher than the current zelqor version");
  auto& streams = download.data->contentStreams;
  const auto text = streams.find("strategyData"), record = streams.find("content");
  if (text == streams.end() || record == streams.end())
    return refuse(ContentStreamMissing, "The required content stream was not found");
  // A first look for the topic; whether the text really loads shows in StoreText.
  if (!TopicText::Parse(text->second).Find("Color Strategy"))
    return refuse(LocalStoreFailed, "Error creating a strategy from the content stream");
  auto document = JsonFromText(record->second);
  if (!document || document->empty() || !document->is_object())
    return refuse(ContentStreamMissing, "Could not parse the objects version info content stream");
  return Downloaded{text->second, *std::move(document), TQor::ColTransfTypeFromName(type)};
}

}  // namespace

// Writes the text, loads it back through FindStored and keeps it only if a strategy of the
// expected type comes out. Otherwise the former state is restored, so a caller can treat false as
// a refusal of the text.
bool TColTransfFac::StoreText(const std::string& name, TQor::ColTransfType type, const std::string& text) {
  const auto loading = GetLibrary()->LockLoading();
  const fs::path path = GetLibrary()->GetPath("coltrfrm", name, "ctr", "w", FileName::encoded);
  // Empty when the write area has no such file; store then removes the new file instead of writing
  // an old one back.
  const auto former = path.empty() ? std::nullopt : ReadFile(path);
  GetLibrary()->MakeProduct("coltrfrm", TLibrary::Areas::onlyWritable);
  // Each write, also the one that restores, is followed by Relist, so that FindStored sees the
  // present file, and by RenewMarker, so that other programs notice.
  const auto store = [&](const std::optional<std::string>& content) {
    const bool isStored = content ? SaveFile(path, *content) : TLibrary::RemoveFile(path);
    Relist(name);
    RenewMarker();
    return isStored;
  };
  if (path.empty() || !store(text)) return false;
  const Stored* const stored = FindStored(name);
  if (!stored || stored->strategy->GetType() != type) {
    store(former);
    return false;
  }
  // Dropped only once the new text has proved itself. Holders go on with their object, and the
  // next GetColTransf loads the new file.
  if (const auto shared = shared_.find(name); shared != shared_.end()) shared_.erase(shared);
  return true;
}

// A null local means a new download; otherwise local is the record of the copy to update, as it
// was when the caller looked. Progress goes up to 60 for the download and from 60 to 75 for the
// import.
Answer TColTransfFac::DownloadAndExpandContentStreams(const Key& key, const TQor::CloudState::Record& local,
                                                      const TQor::Cloud::TDownloadOptions& options,
                                                      const CancelFunction& progress) {
  using enum DownloadResult;
  const auto& library = GetLibrary();
  auto download = TQor::TCloudAPI(*library).DownloadColorObject(key, {{"strategyType", {}}},
                                                                PartOf(progress, 0, 60), local);
  Answer answer;
  const auto strategy = Check(key.name, download, answer);
  if (!strategy) return answer;

  constexpr auto kTop = Record::TopObjectType::Strategy;
  Record arriving(library, key.name, kTop, TQor::Branch::w, strategy->record);
  auto resolutions = arriving.GetReferencedObjectsAndConflictResolutions(local != nullptr);
  // Decided before anything is stored, so cancelling or leaving a conflict open ends the download
  // with the strategy as it was.
  const auto decided = Record::DecideConflicts(resolutions, options);
  if (decided == Record::Decided::cancelled) return kCancelled;
  if (decided == Record::Decided::notAll)
    return {StrategyConflictsBlocked,
            arriving.TellNeeded("Temporarily blocking the download of strategies with conflicts")};

  auto& state = GetCloudState(*GetLibrary(), key.name);
  const auto& metaData = download.data->metaData;
  // Set in advance for an import that fails outside the store step; that step puts its own reason
  // here when it fails.
  answer = {LocalStoreFailed,
            arriving.TellNeeded(
                "Could not import the objects version info or the referenced objects' content streams")};
  // Handed to the import, which stores the strategy itself by calling it. Cancelling is still
  // possible here for a new strategy, but not for an update.
  const auto store = [&] {
    if (!local && IsStopped(progress, 80)) {
      answer = kCancelled;
      return false;
    }
    // Somebody may have made or edited one meanwhile.
    const auto loading = library->LockLoading();
    // Looked up again under the lock, as the download took time. If local was modified at 100 and
    // the copy now says 120, somebody edited it and the update is refused; a new download is
    // refused if the name has been taken.
    const auto present = state.GetRecordOfCopy();
    const bool isAsBefore =
        local ? present && present->localModificationDate == local->localModificationDate : !Exists(key.name);
    answer = {LocalStoreFailed, "Error saving the downloaded strategy"};
    // A new one is a copy from the first moment. An old one is outdated until the new one is there.
    if (!isAsBefore || (!local && !state.SetRecord(metaData))) return false;
    if (StoreText(key.name, strategy->type, strategy->text)) return true;
    // Takes back the record set just before, or the name would count as a copy without a file. An
    // update still has its former record, which fits the file that StoreText put back.
    if (!local) state.SetRecord(nullptr);
    answer.second = "Error creating a strategy from the content stream";
    return false;
  };
  std::map<TQor::ReferencedObjectInfo, std::string> created;
  // Reports progress only: the result of IsStopped is dropped, so a wish to cancel does not
  // interrupt the import through this function.
  const auto report = [&](int percent) { IsStopped(PartOf(progress, 60, 75), percent); };
  if (!Record::ImportFromJsonAndContentStreams(
          {library, key.name, kTop, strategy->record, download.data->contentStreams, store}, resolutions,
          created, report))
    return answer;
  // A new strategy got its record in the store step; for an update it changes here, after the
  // referenced objects too have been imported.
  if (local && !state.SetRecord(metaData)) return {Error, "Error saving the downloaded strategy"};
  // Also withdraws rights granted to the former copy; CachedCloudStrategySetHasEditRights can
  // grant them again.
  state.SetEditRights(false);
  IsStopped(progress, 100);
  return {Success, arriving.TellNeeded({})};
}

Answer TColTransfFac::DownloadColorObjectFromCloud(const Key& key,
                                                   const TQor::Cloud::TDownloadOptions& options,
                                                   const CancelFunction& progress) {
  // Spares a useless download; the store step asks again, because the name may be taken in the
  // meantime.
  if (Exists(key.name)) return {DownloadResult::LocalObjectExists, "Local color object already exists"};
  return DownloadAndExpandContentStreams(key, nullptr, options, progress);
}

Answer TColTransfFac::DownloadChangedCloudContent(std::string_view name,
                                                  const TQor::Cloud::TDownloadOptions& options,
                                                  const CancelFunction& progress) {
  using enum DownloadResult;
  const auto refuse = [](DownloadResult result, const char* reason) {
    return Answer(result, std::string("Download changes error - ") + reason);
  };
  if (!Exists(name)) return refuse(LocalObjectNotFound, "Local color object not found");
  auto& state = GetCloudState(*GetLibrary(), name);
  const auto local = state.GetRecordOfCopy();
  if (!local) return refuse(NotCloudObject, "No cloud color object");
  // Local changes are an obstacle only together with write protection. A writable strategy goes
  // on, and a successful download replaces its file.
  if (local->HasLocalChanges() && IsWriteProtected(name))
    return refuse(ReadOnlyWithLocalChanges, "Read-only color object with local changes");
  // Asks the repository, so it comes after the reasons that can be found locally.
  if (CachedCloudStrategyIsUpToDateWithCloud(name)) return refuse(UpToDate, "Is up to date");
  return DownloadAndExpandContentStreams(
      {std::string(name), TQor::Cloud::ColorObjectType::Strategy, local->accountInfo}, local, options,
      progress);
}

DeleteResult TColTransfFac::RemoveFromCloud(const Key& key, const std::string& nodeId, RemoveMode mode) {
  using enum DeleteResult;
  // Fetched before the deletion, to tell afterwards whether the local strategy was a copy of this
  // very object.
  const auto local = GetCloudState(*GetLibrary(), key.name).GetRecordOfCopy();
  const DeleteResult deleted = TQor::TCloudAPI(*GetLibrary()).DeleteColorObject(key, nodeId);
  if (deleted != Success) return deleted;
  // A strategy that merely has the same name is left alone, and the deletion is complete without
  // it.
  if (!Exists(key.name) || !TQor::IsCopyOf(local, key, nodeId)) return Success;
  // From here on the object is already gone from the repository; a failure concerns the local
  // strategy only.
  if (mode == RemoveMode::RemoveLocalCopy)
    return DeleteColTransf(key.name) == 0 ? Success : LocalRemoveFailed;
  if (mode == RemoveMode::KeepLocalCopy) return DetachFromCloud(key.name) == 0 ? Success : LocalKeepFailed;
  return Error;
}
