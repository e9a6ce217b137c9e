#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "colourdb/cdb_data.h"
#include "platform/files/files.h"
#include "platform/files/locks.h"
#include "platform/text/topic_text.h"

// The files of a colour folder: the list of groups, and files of topics, which have names in lower case and
// go here without their extension. What this object has changed is what it reads.
class CDB_DATA::Files {
 public:
  Files(const TLibrary& library, std::string_view folder);

  // Puts in place what killed programs were writing to the colour folders of a subfolder.
  static void FinishAll(const TLibrary& library, std::string_view subfolder);

  // Takes over what others have written. False without a list of groups.
  bool Refresh();
  // Reads again when others have written meanwhile, so that what is read belongs together.
  void ReadTogether(const std::function<void()>& read);

  const TopicText& GetGroups() const { return groups_; }
  // Null for a missing one.
  std::shared_ptr<const TopicText> Read(const std::string& name) const;
  // Those that begin so.
  std::vector<std::string> List(const std::string& start) const;
  bool IsOnlyReadable(const std::string& name) const;
  fs::path FindTable(std::string_view name) const;  // "NAME.dat"

  // What was made of files, until others write.
  std::map<std::string, std::shared_ptr<const ColourGroup>> groups;
  std::map<std::string, std::shared_ptr<const TopicText>> values;

  // ---- changes ----
  bool IsLocked() const { return lock_ != nullptr; }
  bool Lock();
  void Unlock();
  bool Write(std::span<const JointFiles::Change> others);

  TopicText& EditGroups();
  TopicText& Edit(const std::string& name);  // makes a missing one
  void Remove(const std::string& name);
  // Colours that have come or gone, by group and topic, with their values in further processes, by file. They
  // are written last, in place of whatever is there.
  using FurtherValues = std::map<std::string, RdbTopic>;
  std::map<std::string, std::map<std::string, FurtherValues>> changedColours;

 private:
  std::shared_ptr<TopicText> Load(const std::string& name) const;
  fs::path GetWritablePath(const std::string& name) const;
  void Forget();
  void Finish() const;
  bool IsUnchanged() const;

  const fs::path readable_, writable_;  // the folder in both areas
  const JointFiles files_;
  fs::path groupFile_;
  std::optional<FileState> state_;  // of the list, which is written with every change
  TopicText groups_;
  std::map<std::string, fs::path> listed_;

  std::shared_ptr<FileLock> lock_;
  std::map<std::string, std::shared_ptr<TopicText>> edited_;  // null: removed
  bool isChanged_ = false;
};
