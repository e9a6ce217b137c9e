#include "library/time_stamp.h"

#include <ctime>
#include <fstream>

#include "platform/files/files.h"

TTimeStamp::TTimeStamp() : time_(std::time(nullptr)) {}

TTimeStamp::TTimeStamp(const fs::path& path, bool create) : path_(path) {
  if (create && CreateIfMissing(path) != 0) return;
  present_ = GetFileModificationTime(time_, path) == 0;
}

bool TTimeStamp::IsUpToDate() const {
  if (path_.empty()) return true;
  std::int64_t now;
  if (GetFileModificationTime(now, path_) != 0) return !present_;
  return present_ && now <= time_;
}

int TTimeStamp::Update() {
  if (path_.empty()) time_ = std::time(nullptr);
  if (IsUpToDate()) return 0;
  if (GetFileModificationTime(time_, path_) != 0) return -1;
  present_ = true;
  return 0;
}

int TTimeStamp::Touch() {
  // A marker has no content that could be lost half-way.
  if (!present_ || !std::ofstream(path_.c_str())) return -1;
  GetFileModificationTime(time_, path_);
  return 0;
}

void TTimeStamp::Reset() {
  time_ = -1;
  present_ = false;
}

int TTimeStamp::CreateIfMissing(const fs::path& path) { return CreateFileIfMissing(path) ? 0 : -1; }

int GetFileModificationTime(std::int64_t& time, const fs::path& path) {
  const auto state = GetFileState(path);
  if (!state) return -1;
  time = state->seconds;
  return 0;
}
