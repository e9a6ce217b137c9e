#include "cloud/cloud_state.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <nlohmann/json.hpp>

#include "cloud/cloud_metadata.h"
#include "cloud/tcloudapi.h"
#include "library/tlibrary.h"
#include "platform/files/locks.h"
#include "platform/text/fold.h"

namespace TQor {

CloudState::Record CloudState::GetRecord() {
  const std::scoped_lock lock(mutex_);
  auto state = file_.empty() ? std::nullopt : GetFileState(file_);
  if (!state) {
    file_ = GetCloudMetaDataPath(library_, name_, area_, kind_, JsonFileKind::Current);
    state = GetFileState(file_);
    if (!state) file_.clear();
  }
  if (state == seen_) return record_;
  record_ = state ? LoadCloudMetaData(library_, name_, area_, kind_) : nullptr;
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
  if (record && !SaveCloudMetaData(*record, library_, name_, area_, kind_)) return false;
  if (!record) RemoveCloudMetaData(library_, name_, area_, kind_);
  return record || !GetFileState(GetCloudMetaDataPath(library_, name_, area_, kind_, JsonFileKind::Current));
}

// Beside the record, which changes with every edit.
fs::path CloudState::GetStartedFile() const {
  return GetCloudMetaDataPath(library_, name_, area_, kind_, JsonFileKind::Current)
      .replace_extension("started");
}

CloudState::Record CloudState::GetStarted() const {
  const auto document = LoadJsonFile(GetStartedFile());
  return document ? std::make_shared<const TCloudColorObjectMetaData>(
                        TCloudColorObjectMetaData::FromJson(*document))
                  : nullptr;
}

bool CloudState::SetStarted(const Record& record) const {
  const fs::path file = GetStartedFile();
  if (!record) return !IsExistingNonDirectory(file) || TLibrary::RemoveFile(file);
  boost::system::error_code ignored;
  fs::create_directories(file.parent_path(), ignored);
  return SaveJsonFile(file, record->ToJson());
}

// In a folder that is there: an object that is refused leaves none.
std::shared_ptr<FileLock> CloudState::LockToPublish() const {
  const std::string object = "publishing " + std::to_string(static_cast<int>(kind_)) + " " + name_;
  return flock_get(library_.GetPath("cmn", object, "lock", "w", FileName::encoded), kPatience);
}

JointFiles::Change CloudState::ChangeTo(const TCloudColorObjectMetaData& record) const {
  const auto path = [this](JsonFileKind file) {
    return GetCloudMetaDataPath(library_, name_, area_, kind_, file);
  };
  return {path(JsonFileKind::Current), record.ToJson().dump(), path(JsonFileKind::Backup)};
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

std::optional<bool> CloudState::GetEditRights() const {
  const std::scoped_lock lock(mutex_);
  return editRights_;
}

void CloudState::SetEditRights(bool rights) {
  const std::scoped_lock lock(mutex_);
  editRights_ = rights;
}

CloudState& CloudStates::Get(std::string_view name, int area, CloudMetaDataObjectKind kind) {
  const std::scoped_lock lock(mutex_);
  const int place = area == 1 ? 1 : 0;
  return states_.try_emplace(std::tuple(kind, place, JsonHelpers::ToLower(name)), library_, name, place, kind)
      .first->second;
}

std::int64_t GetTimeOfChange(std::int64_t lastUploaded) {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::max<std::int64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count(),
                                lastUploaded + 1);
}

CloudState::Record WithChangeNow(const TCloudColorObjectMetaData& record) {
  return std::make_shared<const TCloudColorObjectMetaData>(
      record.WithLocalModificationDate(GetTimeOfChange(record.lastUploaded)));
}

}  // namespace TQor
