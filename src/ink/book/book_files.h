#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "library/json_files.h"
#include "platform/files/joint_files.h"
#include "platform/files/locks.h"

class TLibrary;

// The documents of one ink book, each in a file of its own. What describes the book lies in the registry of
// all books instead.
class InkBookFiles {
 public:
  // Area 1 is "r", any other "w".
  InkBookFiles(std::shared_ptr<const TLibrary> library, std::string_view book, int area,
               TQor::EncryptionType encryption);

  // Puts in place what killed programs were storing.
  static void FinishAll(const std::shared_ptr<const TLibrary>& library);

  enum class Document { inks, tints, conversionTables, events };
  fs::path GetPath(Document document, JsonFileKind file = JsonFileKind::Current) const;
  // Null when it is missing or damaged.
  std::shared_ptr<nlohmann::json> Read(Document document, JsonFileKind file = JsonFileKind::Current) const;

  // Whoever changes them holds this. Null when somebody else does so for longer than the patience.
  std::shared_ptr<FileLock> Lock(std::chrono::milliseconds patience = kPatience) const;
  bool IsLocked() const;
  std::string WhyNotLocked() const;  // as a sentence for people

  // Puts all of them in the place of the old ones, with other files that belong to them. When that fails
  // the old ones stay. When the program is killed meanwhile, the next to read or lock the book meets all old
  // or all new ones. Backups of damaged ones stay as they are.
  using Documents = std::map<Document, std::shared_ptr<const nlohmann::json>>;
  using Others = std::vector<JointFiles::Change>;
  bool Write(const Documents& documents, const std::set<Document>& damaged = {},
             const Others& others = {}) const;
  // Directly after that: the old ones again.
  void TakeBack(const Documents& documents, const Others& others = {}) const;
  // With its backup; false when it stays.
  bool Remove(Document document) const;
  bool RemoveAll() const;

 private:
  JointFiles GetJointFiles() const;
  bool HasLeftovers() const;

  std::shared_ptr<const TLibrary> library_;
  std::string name_;
  int area_;
  TQor::EncryptionType encryption_;
};
