#include "cloud/cloud_state.h"

#include <algorithm>
#include <chrono>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/tcloudapi.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/files/locks.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/names.h"
#include "platform/text/pairs.h"

namespace TQor {

namespace {

bool Write(const fs::path& file, const TCloudColorObjectMetaData& record) {
  MakeFolderOf(file);
  return SaveJsonFile(file, record.ToJson());
}

CloudState::Record Read(const fs::path& file) {
  const auto document = LoadJsonFile(file);
  return document ? std::make_shared<const TCloudColorObjectMetaData>(
                        TCloudColorObjectMetaData::FromJson(*document))
                  : nullptr;
}

}  // namespace

fs::path CloudState::GetFile(JsonFileKind file) const {
  using enum CloudMetaDataObjectKind;
  constexpr std::pair<CloudMetaDataObjectKind, std::string_view> kFolders[] = {
      {InkBook, "idb"},           {Process, "cloudproc"},      {ICCProcess, "cloudproc"},
      {Strategy, "coltrfrm"},     {InkLimitation, "inklimit"}, {Curve, ""},
      {ReferenceCurve, "refdgc/"}};
  if (name_.empty()) return {};
  const std::string_view extension = JsonFileKindExtension(file);
  const std::string folder(SecondOf(kFolders, kind_));
  if (kind_ == Curve || kind_ == ReferenceCurve)
    return library_.GetCurvePath(folder + "cloudmetadata/" + TQor_EncodeIllegalCharacters(name_), extension);
  // Encoded like the profile's own file, and then like every name.
  const std::string encoded =
      kind_ == ICCProcess ? TQor_EncodeIllegalCharacters(name_, kProfileFileSet) : name_;
  return library_.GetPath(folder + ".cloudmetadata", encoded, extension, AreaFolderName(area_),
                          FileName::encoded);
}

CloudState::Record CloudState::GetRecord() {
  const std::scoped_lock lock(mutex_);
  auto state = file_.empty() ? std::nullopt : GetFileState(file_);
  if (!state) {
    file_ = GetFile(JsonFileKind::Current);
    state = GetFileState(file_);
    if (!state) file_.clear();
  }
  if (state == seen_) return record_;
  record_ = state ? Read(file_) : nullptr;
  // As it was before: what another program writes meanwhile is read the next time, and what cannot be read
  // now.
  seen_ = record_ ? state : std::nullopt;
  return record_;
}

bool CloudState::SetRecord(const Record& record) {
  if (area_ == 1) return false;
  const std::scoped_lock lock(mutex_);
  // Files that are written within a few milliseconds can look alike.
  seen_.reset();
  record_.reset();
  const fs::path file = GetFile(JsonFileKind::Current), backup = GetFile(JsonFileKind::Backup);
  if (record) {
    const fs::path draft = GetFile(JsonFileKind::Temporary);
    return Write(draft, *record) && CommitJsonFile(draft, file, backup);
  }
  for (const fs::path& each : {file, backup}) TLibrary::RemoveFile(each);
  return !GetFileState(file);
}

// Beside the record, which changes with every edit.
fs::path CloudState::GetStartedFile() const {
  return GetFile(JsonFileKind::Current).replace_extension("started");
}

CloudState::Record CloudState::GetStarted() const { return Read(GetStartedFile()); }

bool CloudState::SetStarted(const Record& record) const {
  const fs::path file = GetStartedFile();
  if (record) return Write(file, *record);
  return !IsExistingNonDirectory(file) || TLibrary::RemoveFile(file);
}

// In a folder that is there: an object that is refused leaves none.
std::shared_ptr<FileLock> CloudState::LockToPublish() const {
  // Names can be as long as those of files.
  const std::string object = std::to_string(static_cast<int>(kind_)) + " " + JsonHelpers::ToLower(name_);
  return LockToWrite(library_.GetPath("cmn", "publishing " + MD5String(object), "lock", "w"));
}

JointFiles::Change CloudState::ChangeTo(const TCloudColorObjectMetaData& record) const {
  return {GetFile(JsonFileKind::Current), record.ToJson().dump(), GetFile(JsonFileKind::Backup)};
}

CloudState::Record CloudState::GetRecordOfCopy() {
  Record record = GetRecord();
  return record && !record->nodeId.empty() ? record : nullptr;
}

CloudState::Record CloudState::GetRecordForRequests() {
  const Record record = GetRecordOfCopy();
  if (!record || record->versionNumber != 3) return record;
  const std::string repository = TCloudAPI(library_).GetRepositoryOf(record->accountInfo);
  if (repository.empty()) return record;
  const auto lock = library_.LockLoading();
  const Record present = GetRecordOfCopy();
  if (!present || present->nodeId != record->nodeId) return present;
  auto whole = std::make_shared<TCloudColorObjectMetaData>(*present);
  whole->accountInfo.repositoryId = repository;
  whole->versionNumber = 4;
  SetRecord(whole);
  return whole;
}

bool CloudState::HasLocalChanges() {
  const Record record = GetRecordOfCopy();
  return record && record->HasLocalChanges();
}

bool CloudState::MarkChanged() {
  const Record record = GetRecordOfCopy();
  return !record || SetRecord(WithChangeNow(*record));
}

CloudState& CloudStates::Get(std::string_view name, int area, CloudMetaDataObjectKind kind) {
  using enum CloudMetaDataObjectKind;
  // Both kinds of processes have one file, unless its name is encoded twice.
  if (kind == ICCProcess && TQor_EncodeIllegalCharacters(name, kProfileFileSet) == name) kind = Process;
  const std::scoped_lock lock(mutex_);
  const int place = area == 1 ? 1 : 0;
  return states_.try_emplace(std::tuple(kind, place, JsonHelpers::ToLower(name)), library_, name, place, kind)
      .first->second;
}

CloudState::Record CloudState::MakeRecordOfArrival(const std::string& account, std::int64_t published) {
  if (published < 0) return nullptr;
  auto record = std::make_shared<TCloudColorObjectMetaData>();
  record->lastUploaded = record->localModificationDate = published;
  record->accountInfo.accountId = account;
  return record;
}

CloudState::Record CloudState::GetRecordOfChangeHere() {
  const Record known = GetRecord();
  return WithChangeNow(known && known->nodeId.empty() ? *known : TCloudColorObjectMetaData());
}

bool CloudState::CameFrom(const TCloudColorObjectMetaData& shared) {
  const Record known = GetRecord();
  return known && known->nodeId.empty() && known->lastUploaded == shared.lastUploaded &&
         known->accountInfo.accountId == shared.accountInfo.accountId;
}

bool CloudState::IsChangedHere() {
  const Record record = GetRecord();
  return record && record->nodeId.empty() && record->HasLocalChanges();
}

std::int64_t GetTimeOfChange(std::int64_t lastUploaded) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::max<std::int64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count(),
                                lastUploaded + 1);
}

CloudState::Record WithChangeNow(const TCloudColorObjectMetaData& record) {
  auto changed = std::make_shared<TCloudColorObjectMetaData>(record);
  changed->localModificationDate = GetTimeOfChange(record.lastUploaded);
  return changed;
}

}  // namespace TQor
