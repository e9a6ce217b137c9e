#include "colourdb/cdb_files.h"

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "platform/text/words.h"

namespace {

constexpr const char *kGroupFile = "cdb_group.res", *kRecord = "cdb_group.tmp", *kLockFile = "cdb_lock.lock";
constexpr std::string_view kEquals = "=\t";

}  // namespace

CDB_DATA::Files::Files(const TLibrary& library, std::string_view folder)
    : readable_(library.GetPath(folder, {}, {}, "r")),
      writable_(library.GetPath(folder, {}, {}, "w")),
      files_(library.GetPath({}, {}, {}, "w"), writable_ / kRecord) {}

void CDB_DATA::Files::FinishAll(const TLibrary& library, std::string_view subfolder) {
  boost::system::error_code isMissing;
  for (const auto& folder : fs::directory_iterator(library.GetPath(subfolder, {}, {}, "w"), isMissing))
    if (IsExistingNonDirectory(folder.path() / kRecord))
      Files(library, std::string(subfolder) + "." + folder.path().filename().native()).Finish();
}

void CDB_DATA::Files::Finish() const {
  if (files_.IsUnfinished())
    if (const auto lock = flock_get(writable_ / kLockFile, kPatience)) files_.Finish();
}

// ---- reading ----

bool CDB_DATA::Files::Refresh() {
  if (lock_) return true;
  Finish();
  for (const fs::path& folder : {writable_, readable_}) {
    const fs::path file = PathInTree(folder, kGroupFile);
    const auto state = GetFileState(file);
    if (!state) continue;
    if (state == state_ && file == groupFile_) return true;
    Forget();
    groupFile_ = file;
    const auto text = ReadFile(groupFile_);
    if (!text) return false;
    groups_ = TopicText::Parse(*text);
    for (const fs::path& area : {writable_, readable_})
      for (fs::path& file : ListFiles(area, "res")) {
        std::string name = JsonHelpers::ToLower(file.stem().native());
        listed_.emplace(std::move(name), std::move(file));
      }
    state_ = state;
    return true;
  }
  return false;
}

bool CDB_DATA::Files::IsUnchanged() const {
  return !files_.IsUnfinished() && GetFileState(groupFile_) == state_;
}

void CDB_DATA::Files::ReadTogether(const std::function<void()>& read) {
  constexpr int kMostTimes = 100;
  for (int i = 0; i < kMostTimes; ++i) {
    if (!Refresh()) return;
    const auto state = state_;  // what is read may read together, too
    read();
    if (lock_ || (state_ == state && IsUnchanged())) return;
    Forget();
  }
}

std::shared_ptr<const TopicText> CDB_DATA::Files::Read(const std::string& name) const {
  const auto edited = edited_.find(name);
  return edited == edited_.end() ? Load(name) : edited->second;
}

std::shared_ptr<TopicText> CDB_DATA::Files::Load(const std::string& name) const {
  const auto listed = listed_.find(name);
  const auto text = listed == listed_.end() ? std::nullopt : ReadFile(listed->second);
  return text ? std::make_shared<TopicText>(TopicText::Parse(*text)) : nullptr;
}

std::vector<std::string> CDB_DATA::Files::List(const std::string& start) const {
  std::vector<std::string> names;
  for (auto file = listed_.lower_bound(start); file != listed_.end() && file->first.starts_with(start);
       ++file)
    names.push_back(file->first);
  return names;
}

bool CDB_DATA::Files::IsOnlyReadable(const std::string& name) const {
  const auto listed = listed_.find(name);
  return listed != listed_.end() && listed->second.parent_path() == readable_;
}

fs::path CDB_DATA::Files::FindTable(std::string_view name) const {
  const fs::path file = PathInTree(writable_, std::string(name) + ".dat");
  return IsExistingNonDirectory(file) ? file : PathInTree(readable_, std::string(name) + ".dat");
}

// ---- changes ----

bool CDB_DATA::Files::Lock() {
  if (lock_) return true;
  if (!Refresh()) return false;
  if (groupFile_.parent_path() != writable_) {
    zelqor_rdb_err("cdb_lock_for_write : " + Ostrel::ToUTF8String(groupFile_) + " can only be read");
    return false;
  }
  // Readers hold it for a moment when they meet changes that are being put in place.
  constexpr std::chrono::milliseconds kMoment(500);
  auto lock = flock_get(writable_ / kLockFile, kMoment);
  if (!lock) {
    reuse_warn(1, "Could not open database for write, locked by another user");
    return false;
  }
  // Somebody may have written, or been killed, before that.
  if (!files_.Finish() || !Refresh()) return false;
  lock_ = std::move(lock);
  return true;
}

void CDB_DATA::Files::Unlock() {
  if (isChanged_) Forget();
  lock_.reset();
}

void CDB_DATA::Files::Forget() {
  state_.reset();
  groups_ = {};
  listed_.clear();
  groups.clear();
  values.clear();
  edited_.clear();
  changedColours.clear();
  isChanged_ = false;
}

bool CDB_DATA::Files::Write(std::span<const JointFiles::Change> others) {
  // The list of groups tells the readers of other files, too, that they have changed.
  if (!others.empty() && !Lock()) return false;
  isChanged_ |= !others.empty();
  std::vector<JointFiles::Change> changes(others.begin(), others.end());
  if (isChanged_) {
    for (const auto& [name, text] : edited_)
      changes.push_back({GetWritablePath(name), text ? std::optional(text->Format(kEquals)) : std::nullopt});
    changes.push_back({groupFile_, groups_.Format(kEquals)});
  }
  if (!changes.empty() && !files_.Replace(changes)) return false;
  if (isChanged_) state_ = GetFileState(groupFile_);
  edited_.clear();
  changedColours.clear();
  isChanged_ = false;
  lock_.reset();
  return true;
}

TopicText& CDB_DATA::Files::EditGroups() {
  isChanged_ = true;
  return groups_;
}

TopicText& CDB_DATA::Files::Edit(const std::string& name) {
  isChanged_ = true;
  values.erase(name);
  const auto [edited, isNew] = edited_.try_emplace(name);
  std::shared_ptr<TopicText>& text = edited->second;
  if (isNew) text = Load(name);
  if (!text) {
    text = std::make_shared<TopicText>();
    text->Add("global").Set("date", time_get_date());
    listed_.emplace(name, GetWritablePath(name));
  }
  return *text;
}

void CDB_DATA::Files::Remove(const std::string& name) {
  isChanged_ = true;
  values.erase(name);
  edited_[name] = nullptr;
  listed_.erase(name);
}

fs::path CDB_DATA::Files::GetWritablePath(const std::string& name) const {
  return writable_ / (name + ".res");
}
