#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "library/json_files.h"
#include "platform/files/files.h"
#include "platform/files/joint_files.h"
#include "platform/parallel/forks.h"

class FileLock;
class TLibrary;

namespace TQor {

struct TCloudColorObjectMetaData;

// Whose record it is.
enum class CloudMetaDataObjectKind {
  InkBook,
  Process,
  ICCProcess,
  Strategy,
  Curve,  // of any kind but the next
  ReferenceCurve,
  InkLimitation
};

// Why somebody can't change an object of which MayEdit is false, for any kind: its name comes before.
inline constexpr char kMayNotEdit[] =
    "is shared, and this site has no rights to edit it. TQor_HaveEditRightsForCloudColorObjects asks the "
    "repository for them, and TQor_CachedCloudColorObjectSetHasEditRights tells them to the library. Without "
    "rights, change a copy with another name.";

// What a library keeps under one name about the repository of shared colours: the record of the object that
// the local one is a copy of, and whether the signed-in user may edit it. All objects of that name share it,
// and it follows what other programs write. Any thread may ask.
class CloudState {
 public:
  using Record = std::shared_ptr<const TCloudColorObjectMetaData>;

  // Area 1 is "r", any other "w". Curves have one place for both.
  CloudState(const TLibrary& library, std::string_view name, int area, CloudMetaDataObjectKind kind)
      : library_(library), name_(name), area_(area), kind_(kind) {}

  Record GetRecord();  // null without one
  // Null removes it, with the backup of the one before. False in "r", and when the file cannot be written:
  // what was there then stays.
  bool SetRecord(const Record& record);
  // Empty without a name, and for a curve of a library without curves.
  fs::path GetFile(JsonFileKind file) const;
  // For whoever changes the object's own file at the same time.
  JointFiles::Change ChangeTo(const TCloudColorObjectMetaData& record) const;

  // What is being published under this name, from before others see it until it is kept here. So the next
  // program finds what a killed one has published. It becomes the version of `localModificationDate`, in the
  // place of the one of `lastUploaded`; both are the same for a new object. Null for none.
  Record GetStarted() const;
  bool SetStarted(const Record& record) const;
  // For whoever publishes it as a new object: two programs at once would each take the other for one that was
  // killed. Null while another one does.
  std::shared_ptr<FileLock> LockToPublish() const;

  // The next answer nothing and false for an object that is no copy.
  Record GetRecordOfCopy();
  bool IsCopy() { return GetRecordOfCopy() != nullptr; }
  bool HasLocalChanges();
  // The record of a copy for requests that change the shared object. One of version 3 lacks the repository of
  // its account, which is asked for and kept then: hold no lock.
  Record GetRecordForRequests();
  // The local object was changed just now. True when that is written, or when there is nothing to tell.
  bool MarkChanged();
  // The same for one that came along with a copy: whoever brings it again asks. Its record names no object of
  // a repository, but keeps when and to which account the one was published that it came from, if that is
  // known.
  static Record MakeRecordOfArrival(const std::string& account, std::int64_t published);
  Record GetRecordOfChangeHere();
  bool MarkChangedHere() { return SetRecord(GetRecordOfChangeHere()); }
  bool IsChangedHere();
  // Whether that is how the repository still has it.
  bool CameFrom(const TCloudColorObjectMetaData& shared);

  // Of a copy only those may edit it who have the right, which a host has to tell first.
  bool MayEdit() { return !IsCopy() || HasEditRights(); }
  bool HasEditRights() const { return hasEditRights_; }
  void SetEditRights(bool rights) { hasEditRights_ = rights; }

 private:
  fs::path GetStartedFile() const;

  const TLibrary& library_;
  const std::string name_;
  const int area_;
  const CloudMetaDataObjectKind kind_;

  mutable MutexOverForks mutex_;
  fs::path file_;  // once it was there
  std::optional<FileState> seen_;
  Record record_;
  std::atomic<bool> hasEditRights_ = false;
};

// Those of a library, which hands them out by TLibrary::GetCloudStates. They live as long as it does.
class CloudStates {
 public:
  explicit CloudStates(const TLibrary& library) : library_(library) {}

  CloudState& Get(std::string_view name, int area, CloudMetaDataObjectKind kind);

 private:
  const TLibrary& library_;
  MutexOverForks mutex_;
  std::map<std::tuple<CloudMetaDataObjectKind, int, std::string>, CloudState> states_;  // names in lower case
};

// When an object is changed now whose copy was sent or fetched at that time, which may lie ahead. Both are
// milliseconds since 1970.
std::int64_t GetTimeOfChange(std::int64_t lastUploaded);
// The record of a copy that is changed now.
CloudState::Record WithChangeNow(const TCloudColorObjectMetaData& record);

}  // namespace TQor
