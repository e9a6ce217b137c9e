#pragma once

#include <cstdint>

#include "platform/files/paths.h"

// Remembers when a file was last changed, to tell later whether it is still the one that was read. Times are
// whole seconds since 1970: a second change in the same second goes unseen, so whoever has just taken a lock
// to edit reads the file again.
class TTimeStamp {
 public:
  // Without a file: always up to date, with the current time.
  TTimeStamp();
  // With `create`, a missing file is made, empty.
  TTimeStamp(const fs::path& path, bool create);

  // -1 for a file that was never there.
  std::int64_t GetTime() const { return time_; }
  bool IsNewerThan(const TTimeStamp& other) const { return time_ > other.time_; }

  // False when the file has a later time, has appeared or has vanished.
  bool IsUpToDate() const;

  // Remembers the file's present time, unless that is earlier. -1, with nothing changed, when the file has
  // vanished; otherwise 0.
  int Update();

  // Empties a marker file, whose time is all that it tells, and so gives it the current time. -1 when it was
  // missing or cannot be written; otherwise 0.
  int Touch();

  void SetTime(std::int64_t time) { time_ = time; }
  void Reset();

  // 0 when the file is there afterwards, otherwise -1.
  static int CreateIfMissing(const fs::path& path);

 private:
  std::int64_t time_ = -1;
  fs::path path_;
  bool present_ = false;
};

// 0, or -1 with the time unchanged.
int GetFileModificationTime(std::int64_t& time, const fs::path& path);
