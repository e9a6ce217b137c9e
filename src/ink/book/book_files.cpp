/*
 * Stores and reads the four JSON documents of an ink book so that they change together. They share
 * one lock file and one temporary record, both kept with the inks. Write hands the new contents to
 * JointFiles; a record left over from an interrupted run is finished by Lock, which Read calls
 * when it sees one. Write doesn't take the lock itself, so its caller must hold it, and TakeBack
 * relies on the backups that the Write just before has made.
 */
#include "ink/book/book_files.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/files/locks.h"
#include "platform/text/names.h"

using nlohmann::json;

namespace {

using Document = InkBookFiles::Document;

// In the order of the enumeration.
constexpr std::pair<Document, const char*> kFolders[] = {{Document::inks, "idb.inks"},
                                                         {Document::tints, "idb.tintsandoverprints"},
                                                         {Document::conversionTables, "idb.conversiontables"},
                                                         {Document::events, "idb.events"}};

}  // namespace

InkBookFiles::InkBookFiles(std::shared_ptr<const TLibrary> library, std::string_view book, int area,
                           TQor::EncryptionType encryption)
    : library_(std::move(library)), name_(book), area_(area), encryption_(encryption) {}

void InkBookFiles::FinishAll(const std::shared_ptr<const TLibrary>& library) {
  const fs::path folder = library->GetPath(kFolders[0].second, {}, {}, "w");
  // The record's file name is the encoded name of the book. The lock is given up again at once, as
  // taking it already does the finishing.
  for (const fs::path& record : ListFiles(folder, JsonFileKindExtension(JsonFileKind::Temporary)))
    InkBookFiles(library, TQor_DecodeIllegalCharacters(record.stem().native()), 0, {}).Lock();
}

fs::path InkBookFiles::GetPath(Document document, JsonFileKind file) const {
  // The number of the document is its index in the table of folders, so the two orders must agree.
  return library_->GetPath(kFolders[static_cast<int>(document)].second, name_, JsonFileKindExtension(file),
                           AreaFolderName(area_), FileName::encoded);
}

std::shared_ptr<json> InkBookFiles::Read(Document document, JsonFileKind file) const {
  // The lock is wanted here for its finishing alone and isn't kept. When it can't be had, the
  // files are read as they are.
  if (HasLeftovers()) Lock();
  return LoadJsonFile(GetPath(document, file), encryption_);
}

std::shared_ptr<FileLock> InkBookFiles::Lock(std::chrono::milliseconds patience) const {
  const fs::path file = GetPath(Document::inks, JsonFileKind::Lock);
  MakeFolderOf(file);
  auto lock = flock_get(file, patience);
  // Without the lock this could disturb a Write in progress. The record has the same path as the
  // inks' draft, so drafts are removed only after Finish succeeds; otherwise the note of what is
  // still to be replaced would be lost.
  if (lock && GetJointFiles().Finish() && HasLeftovers())
    for (const auto& [document, folder] : kFolders)
      TLibrary::RemoveFile(GetPath(document, JsonFileKind::Temporary));
  return lock;
}

bool InkBookFiles::IsLocked() const { return flock_held(GetPath(Document::inks, JsonFileKind::Lock)); }

std::string InkBookFiles::WhyNotLocked() const {
  return ::WhyNotLocked(GetPath(Document::inks, JsonFileKind::Lock));
}

bool InkBookFiles::Write(const Documents& documents, const std::set<Document>& damaged,
                         const Others& others) const {
  Others changes = others;  // first: whoever meets the inks meets these
  for (const auto& [document, content] : documents) {
    auto bytes = JsonFileContent(*content, JsonLayout::compact, encryption_);
    // Nothing has been replaced yet, so one document that can't be turned into bytes leaves the
    // whole book as it was.
    if (!bytes) return false;
    // An empty backup path keeps a damaged file from taking the place of the existing backup.
    changes.push_back({GetPath(document), std::move(bytes),
                       damaged.contains(document) ? fs::path() : GetPath(document, JsonFileKind::Backup)});
  }
  return GetJointFiles().Replace(changes);
}

void InkBookFiles::TakeBack(const Documents& documents, const Others& others) const {
  const auto takeBack = [](const fs::path& file, const fs::path& backup) {
    boost::system::error_code isNew;
    fs::rename(backup, file, isNew);
    // A file that was new in Write has no backup to rename, so it is removed instead.
    if (isNew) TLibrary::RemoveFile(file);
  };
  for (const auto& [document, content] : documents)
    takeBack(GetPath(document), GetPath(document, JsonFileKind::Backup));
  for (const JointFiles::Change& other : others) takeBack(other.file, other.backup);
}

JointFiles InkBookFiles::GetJointFiles() const {
  const fs::path record = GetPath(Document::inks, JsonFileKind::Temporary);
  return {record.parent_path().parent_path(), record};
}

// A record, or drafts of the time when each document had its own.
bool InkBookFiles::HasLeftovers() const {
  return std::ranges::any_of(kFolders, [this](const auto& folder) {
    return IsExistingNonDirectory(GetPath(folder.first, JsonFileKind::Temporary));
  });
}

bool InkBookFiles::Remove(Document document) const {
  // The draft goes first: while it exists, the next Read or Lock would try to finish it.
  for (const JsonFileKind file : {JsonFileKind::Temporary, JsonFileKind::Backup, JsonFileKind::Current})
    TLibrary::RemoveFile(GetPath(document, file));
  return !IsExistingNonDirectory(GetPath(document));
}

bool InkBookFiles::RemoveAll() const {
  bool removed = true;
  // Remove stands before the && so that the other documents are still tried after one fails.
  for (const auto& [document, folder] : kFolders) removed = Remove(document) && removed;
  return removed;
}
