/*
 * Moves ink limitations between the library and a repository of shared colours, with a record for
 * those that are copies. Both directions follow one pattern: the stored state is noted, the
 * exchange with the repository is started without holding the loading lock, and the stored state
 * is compared again under the lock before the outcome is kept. A download that meets a local
 * change gives up, while a publication keeps its new record and marks the copy as changed. The
 * file travels as one stream of bytes, next to properties that describe it.
 */
#include <cmath>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "cloud/publication.h"
#include "inklimit/tinklimitfac.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"

// Ink limitations of a repository of shared colours, by the names that they have in the library.

using nlohmann::json;
using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::Outcome;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::RemoveMode;
using TQor::Cloud::TObjectContent;

namespace {

// The key of the stream that holds the bytes of the file. Take fills it and a download looks for
// it, so a new key would make objects published before unreadable here.
constexpr const char* kContent = "content";
constexpr int kFormatVersion = 26100;
constexpr TQor::CloudMetaDataObjectKind kKind = TQor::CloudMetaDataObjectKind::InkLimitation;

// Pairs inks and values by position, so the first value belongs to the first ink of the set.
json SingleLimitsOf(const TInkLimitation& limitation, TQor::InkSet inkSet) {
  json limits = json::array();
  const auto inks = GetInkSetInksInInkSet(inkSet);
  const auto values = limitation.GetStepValues(TInkLimit::Step::SingleInks);
  // Before the first step there are no values at all. Leaving with an empty array keeps the loop
  // from reading past their end.
  if (values.size() < inks.size()) return limits;
  for (std::size_t i = 0; i < inks.size(); ++i)
    limits.push_back({{"inkName", GetInkNameFromInkSetInk(inks[i])}, {"inkLimitValue", values[i]}});
  return limits;
}

}  // namespace

// Builds the properties that go out with a publication. Totals are sent as whole percent, so an
// actual total of 299.6 becomes 300, while the limits of single inks keep their fractions.
std::vector<Cloud::Property> TInkLimitation::GetCloudDescription() const {
  const TQor::InkSet inkSet = inkLimit_->GetActualInkSetNumber();
  // An unknown ink set gives an empty list of inks, and the ink list and the ink book references
  // are then made from that.
  const auto inks = inkSet == TQor::InkSet::Unknown ? std::vector<TQor::InkInfo>() : GetInksInInkSet(inkSet);
  std::vector<Cloud::Property> description{
      {"caseSensitiveName", name_},
      {"descriptiveName", Ostrel::ToUTF8String(fs::path(name_).stem())},
      {"versionNumber", kFormatVersion},
      {"inkSet", TQor::InkSetToName(inkSet)},
      {"inkList", TQor::MakeInkList(*GetLibrary(), inks)},
      {"referencedInkBooks", TQor::MakeInkBookReferences(*GetLibrary(), inks)},
      {"desiredTotalInkLimit", GetDesiredTotalInkLimit()},
      {"actualTotalInkLimit", std::lround(GetActualTotalInkLimit())},
      {"singleInkLimits", SingleLimitsOf(*this, inkSet)},
      {"whiteInkLimit", GetWhiteInkLimit()}};
  // The property is left out, rather than sent as zero, when there is no such limit.
  if (HasSecondariesInkLimit()) description.push_back({"secondariesInkLimit", GetSecondariesInkLimit()});
  return description;
}

// ---- asking ----

TInkLimitFac::InkLimitation TInkLimitFac::FindFor(std::string_view function, std::string_view name) {
  auto limitation = GetInkLimitation(name);
  if (!limitation)
    error_mess_fl("TInkLimitFac::" + std::string(function) + " : Ink Limitation " + std::string(name) +
                  " is not found in the database.");
  return limitation;
}

// Null means either that there is no such ink limitation or that it isn't a copy. Callers that
// must tell the two apart ask for its existence first.
TInkLimitFac::InkLimitation TInkLimitFac::FindCopyFor(std::string_view function, std::string_view name) {
  auto limitation = FindFor(function, name);
  if (!limitation || limitation->IsCloudCache()) return limitation;
  error_mess_fl("TInkLimitFac::" + std::string(function) + " : Ink Limitation " + std::string(name) +
                " is not cloud cache.");
  return nullptr;
}

// False also stands for an ink limitation that is missing or is no copy; the log tells which.
bool TInkLimitFac::CachedCloudInkLimitationHasLocalChanges(std::string_view name) {
  const auto limitation = FindCopyFor("CachedCloudInkLimitationHasLocalChanges", name);
  return limitation && limitation->GetCloudMetaData()->HasLocalChanges();
}

bool TInkLimitFac::CachedCloudInkLimitationIsUpToDateWithCloud(std::string_view name) {
  const auto limitation = FindCopyFor("CachedCloudInkLimitationIsUpToDateWithCloud", name);
  if (!limitation) return false;
  // Fetched once, so that the account and the state that is compared come from the same record.
  const auto local = limitation->GetCloudMetaData();
  return TQor::TCloudAPI(*GetLibrary())
      .IsColorObjectUpToDate(
          {limitation->GetName(), TQor::Cloud::ColorObjectType::InkLimitation, local->accountInfo}, local);
}

bool TInkLimitFac::SetCachedCloudInkLimitationHasEditRights(std::string_view name, bool rights) {
  const auto limitation = GetInkLimitation(name);
  return limitation && limitation->SetHasCloudEditRights(rights);
}

// Detaching drops the record and leaves the file in place. One that is no copy counts as detached
// already, so a second call succeeds too.
bool TInkLimitFac::DetachInkLimitationFromCloud(std::string_view name) {
  const auto limitation = GetInkLimitation(name);
  return limitation && (!limitation->IsCloudCache() ||
                        GetLibrary()->GetCloudStates().Get(name, 0, kKind).SetRecord(nullptr));
}

std::string TInkLimitFac::ReadBytes(std::string_view name) const {
  const auto file = FindFile(name);
  return file ? ReadFile(file->path).value_or("") : std::string();
}

// ---- from the repository ----

std::pair<DownloadResult, std::string> TInkLimitFac::DownloadAndExpandContentStreams(
    const Key& key, const InkLimitation& local, const CancelFunction& progress) {
  using enum DownloadResult;
  // What is stored is noted before the download, which may take long and runs without the lock.
  // Without a file this is an empty string, so one that appears meanwhile is noticed as well.
  const std::string before = ReadBytes(key.name);
  const auto recordBefore = local ? local->GetCloudMetaData() : nullptr;
  // The download takes up progress from 0 to 70; the rest is left for storing.
  auto download = TQor::TCloudAPI(*GetLibrary())
                      .DownloadColorObject(key, {}, TQor::Cloud::PartOf(progress, 0, 70), recordBefore);
  if (download.result != Success) return {download.result, download.message};
  const auto content = download.data->contentStreams.find(kContent);
  if (content == download.data->contentStreams.end())
    return {ContentStreamMissing, "The required content stream was not found"};

  const std::pair failed{LocalStoreFailed, "Error creating a ink limitation from the content stream"};
  const json properties(download.data->properties);
  const std::string name = TQor::JsonGetOptionalString(properties, "caseSensitiveName", {});
  // The repository may spell the name in another letter case, and its spelling is the one used for
  // storing. A really different name is refused, since the comparison with the earlier bytes would
  // then concern another file.
  if (!EqualsCi(name, key.name)) return failed;
  {
    // Held from the comparison to the rights, so that nobody who takes the lock can change the
    // file between the check and the writing. Writing takes the same lock again.
    const auto lock = GetLibrary()->LockLoading();
    TQor::CloudState& state = GetLibrary()->GetCloudStates().Get(name, 0, kKind);
    // What somebody made or edited meanwhile stays.
    if (ReadBytes(name) != before || (local && state.GetRecord() != recordBefore)) return failed;
    std::istringstream bytes(content->second);
    // This also parses the content, so a stream that is no ink limitation leaves the stored file
    // as it was.
    if (!WriteInkLimitationFromStream(name, bytes)) return failed;
    // The record last: a copy that is killed before is fetched once more.
    if (!state.SetRecord(download.data->metaData)) return {Error, "Error saving cloud metadata to file"};
    // A fresh download starts without the right to edit; SetCachedCloudInkLimitationHasEditRights
    // can grant it later.
    state.SetEditRights(false);
  }
  // The answer is ignored on purpose: the copy is already stored, so a wish to stop comes too
  // late.
  TQor::Cloud::IsStopped(progress, 100);
  return {Success, {}};
}

std::pair<DownloadResult, std::string> TInkLimitFac::DownloadInkLimitationFromCloud(
    const Key& key, const CancelFunction& progress) {
  // Asks for the file, not for its content, so that an unreadable file of that name is not
  // overwritten either.
  if (!FindFile(key.name)) return DownloadAndExpandContentStreams(key, nullptr, progress);
  const std::string message = "Local ink limitation already exists";
  error_mess_fl("TInkLimitFac::DownloadInkLimitationFromCloud : " + message + ".");
  return {DownloadResult::LocalObjectExists, message};
}

std::pair<DownloadResult, std::string> TInkLimitFac::DownloadInkLimitationChangesFromCloud(
    std::string_view name, const CancelFunction& progress) {
  using enum DownloadResult;
  constexpr const char* kFunction = "DownloadInkLimitationChangesFromCloud";
  // FindFor is called for its message alone; the comma drops its result. Asking here keeps a
  // missing ink limitation apart from one that is no copy, which the next step would both report
  // as null.
  if (!GetInkLimitation(name)) return FindFor(kFunction, name), std::pair(LocalObjectNotFound, "");
  const auto local = FindCopyFor(kFunction, name);
  if (!local) return {NotCloudObject, {}};
  // Nothing is fetched when the repository has nothing newer.
  if (CachedCloudInkLimitationIsUpToDateWithCloud(name)) return {UpToDate, {}};
  // The key takes the stored spelling of the name and the account from the record, whatever letter
  // case the caller used.
  return DownloadAndExpandContentStreams(
      {local->GetName(), TQor::Cloud::ColorObjectType::InkLimitation, local->GetCloudMetaData()->accountInfo},
      local, progress);
}

// ---- to the repository ----

namespace {

// The description and the file as they are at one moment.
template <class Result>
Outcome<Result> Take(TInkLimitFac& store, const std::function<std::string()>& readBytes,
                     const std::string& name, TObjectContent& content) {
  // The description is made before the lock is taken, since working out the actual total converts
  // a whole chart. The check under the lock makes up for that.
  const auto limitation = store.GetInkLimitation(name);
  if (limitation) content.properties = limitation->GetCloudDescription();
  const auto lock = store.GetLibrary()->LockLoading();
  std::string bytes = readBytes();
  // The same pointer comes back as long as path, state and area of the file are unchanged. If the
  // file was replaced after the description was made, it is read anew, the pointers differ, and
  // nothing is sent that mixes old properties with new bytes.
  if (!limitation || store.GetInkLimitation(name) != limitation || bytes.empty())
    return {Result::Error,
            "Unable to get ink limitation contents: Ink Limitation " + name + " could not be loaded"};
  content.streams[kContent] = std::move(bytes);
  return {Result::Success, {}};
}

}  // namespace

std::pair<PublishResult, std::string> TInkLimitFac::PublishInkLimitationToCloud(
    const Key& key, const CancelFunction& progress) {
  using enum PublishResult;
  const auto limitation = FindFor("PublishInkLimitationToCloud", key.name);
  if (!limitation) return {LocalObjectNotFound, {}};
  if (limitation->IsCloudCache()) return {AlreadyCloudObject, {}};
  // Its record could not be kept, and the name would be taken for good.
  if (!key.accountInfo.IsIncomplete() && IsReadOnly(key.name)) return {LocalUpdateFailed, {}};

  // The stored spelling is published. The functions below hold this string by reference, so they
  // must not be used after this method has returned.
  const std::string name = limitation->GetName();
  TQor::Cloud::Publication<PublishResult> publication{
      .key = {name, TQor::Cloud::ColorObjectType::InkLimitation, key.accountInfo},
      .state = GetLibrary()->GetCloudStates().Get(name, 0, kKind)};
  const auto readBytes = [this, &name] { return ReadBytes(name); };
  // Gathers what is to be sent. The lock is released again when Take returns, so the file may
  // change during the upload.
  publication.take = [&](TObjectContent& content, const CancelFunction&) {
    return Take<PublishResult>(*this, readBytes, name, content);
  };
  // Runs with the answer of the repository and with what was really sent, which need not be what
  // is stored by now.
  publication.keep = [&](const auto& published, const TObjectContent& sent) -> Outcome<PublishResult> {
    const auto lock = GetLibrary()->LockLoading();
    TQor::CloudState& state = publication.state;
    if (!state.SetRecord(published.metaData)) return {LocalUpdateFailed, {}};
    // An edit made during the upload is not in the repository. Marking it after the new record is
    // set keeps it known as a local change still to be published.
    if (readBytes() != sent.streams.at(kContent)) state.MarkChanged();
    // Unlike a downloaded copy, one published from here may be edited at once.
    state.SetEditRights(true);
    return {Success, {}};
  };
  return TQor::Cloud::Publish(TQor::TCloudAPI(*GetLibrary()), publication, progress);
}

std::pair<PublishChangesResult, std::string> TInkLimitFac::PublishCloudInkLimitationChanges(
    std::string_view asked, const CancelFunction& progress) {
  using enum PublishChangesResult;
  constexpr const char* kFunction = "PublishCloudInkLimitationChanges";
  // Two searches give two results: the first tells that nothing is there, the second that it is no
  // copy.
  if (!FindFor(kFunction, asked)) return {LocalObjectNotFound, "Local color object does not exist"};
  const auto limitation = FindCopyFor(kFunction, asked);
  if (!limitation) return {NotCloudObject, "Local color object is not cloud cache"};

  const std::string name = limitation->GetName();
  // The record as it was at the start. It names the account to publish to and is handed on as the
  // state that the changes are based on.
  const auto local = limitation->GetCloudMetaData();
  TQor::Cloud::Publication<PublishChangesResult> publication{
      .key = {name, TQor::Cloud::ColorObjectType::InkLimitation, local->accountInfo},
      .state = GetLibrary()->GetCloudStates().Get(name, 0, kKind)};
  const auto readBytes = [this, &name] { return ReadBytes(name); };
  publication.take = [&](TObjectContent& content, const CancelFunction&) {
    return Take<PublishChangesResult>(*this, readBytes, name, content);
  };
  publication.keep = [&](const auto& published, const TObjectContent& sent) -> Outcome<PublishChangesResult> {
    const auto lock = GetLibrary()->LockLoading();
    TQor::CloudState& state = publication.state;
    // When the record can't be kept, the result is a failure even though the repository has
    // already answered with new metadata.
    if (!state.SetRecord(published.metaData)) return {RepositoryFailed, "Error saving ink limitation"};
    // As with a first publication, bytes that differ from those sent count as a new local change.
    // The rights to edit are left as they are.
    if (readBytes() != sent.streams.at(kContent)) state.MarkChanged();
    return {Success, {}};
  };
  return TQor::Cloud::PublishChanges(TQor::TCloudAPI(*GetLibrary()), publication, *local, progress);
}

DeleteResult TInkLimitFac::RemoveInkLimitationFromCloud(const Key& key, const std::string& nodeId,
                                                        RemoveMode mode) {
  using enum DeleteResult;
  // The repository comes first. If it refuses, the local copy stays untouched and its answer is
  // passed on.
  const DeleteResult deleted = TQor::TCloudAPI(*GetLibrary()).DeleteColorObject(key, nodeId);
  const auto limitation = deleted == Success ? GetInkLimitation(key.name) : nullptr;
  // A local ink limitation may share the name without being a copy of the deleted object. It is
  // then left alone, and the deletion still counts as a success.
  if (!limitation || !TQor::IsCopyOf(limitation->GetCloudMetaData(), key, nodeId)) return deleted;
  // From here on the object is gone from the repository, so a failure concerns the local copy
  // alone. Removing deletes file and record, while keeping drops just the record.
  if (mode == RemoveMode::RemoveLocalCopy) return RemoveInkLimitation(key.name) ? Success : LocalRemoveFailed;
  if (mode == RemoveMode::KeepLocalCopy)
    return DetachInkLimitationFromCloud(key.name) ? Success : LocalKeepFailed;
  return Error;
}
