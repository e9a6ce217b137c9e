#include "ink/book/book_files.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <ranges>

#include "library/tlibrary.h"
#include "platform/files/locks.h"

using nlohmann::json;

namespace {

using Document = InkBookFiles::Document;

// In the order of the enumeration.
constexpr std::pair<Document, const char*> kFolders[] = {{Document::inks, "idb.inks"},
                                                         {Document::tints, "idb.tintsandoverprints"},
                                                         {Document::conversionTables, "idb.conversiontables"},
                                                         {Document::events, "idb.events"}};

std::time_t TimeOf(const fs::path& file) {
  boost::system::error_code missing;
  return fs::last_write_time(file, missing);
}

}  // namespace

InkBookFiles::InkBookFiles(std::shared_ptr<const TLibrary> library, std::string_view book, int area,
                           TQor::EncryptionType encryption)
    : library_(std::move(library)), name_(book), area_(area), encryption_(encryption) {}

fs::path InkBookFiles::GetPath(Document document, JsonFileKind file) const {
  return library_->GetPath(kFolders[static_cast<int>(document)].second, name_, JsonFileKindExtension(file),
                           AreaFolderName(area_), FileName::encoded);
}

std::shared_ptr<json> InkBookFiles::Read(Document document, JsonFileKind file) const {
  if (IsBeingWritten()) Lock();
  return TQor::JsonFromFile(GetPath(document, file).native(), encryption_, false);
}

std::shared_ptr<FileLock> InkBookFiles::Lock() const {
  constexpr std::chrono::seconds kPatience(3);
  const fs::path file = GetPath(Document::inks, JsonFileKind::Lock);
  boost::system::error_code ignored;
  fs::create_directories(file.parent_path(), ignored);
  auto lock = flock_get(file, kPatience);
  if (lock) FinishWriting();
  return lock;
}

bool InkBookFiles::IsLocked() const { return flock_held(GetPath(Document::inks, JsonFileKind::Lock)); }

// All are written aside before the first is put in place. The inks are the first in both: as long as new ones
// lie aside nothing has changed, and once they are in place, what lies aside belongs to them.
bool InkBookFiles::Write(const Documents& documents) const {
  const auto writeAside = [this](const auto& entry) {
    const fs::path aside = GetPath(entry.first, JsonFileKind::Temporary);
    boost::system::error_code ignored;
    fs::create_directories(aside.parent_path(), ignored);
    return TQor::JsonToFile(*entry.second, aside.native(), false, encryption_);
  };
  const auto putInPlace = [this](const auto& entry) {
    return CommitJsonFile(GetPath(entry.first, JsonFileKind::Temporary), GetPath(entry.first),
                          GetPath(entry.first, JsonFileKind::Backup));
  };
  if (std::ranges::all_of(documents, writeAside)) {
    const auto failed = std::ranges::find_if_not(documents, putInPlace);
    if (failed == documents.end()) return true;
    TakeBack(Documents(documents.begin(), failed));
  }
  for (const auto& [document, content] : documents | std::views::reverse)
    TLibrary::RemoveFile(GetPath(document, JsonFileKind::Temporary));
  return false;
}

void InkBookFiles::TakeBack(const Documents& documents) const {
  for (const auto& [document, content] : documents) {
    boost::system::error_code isNew;
    fs::rename(GetPath(document, JsonFileKind::Backup), GetPath(document), isNew);
    if (isNew) TLibrary::RemoveFile(GetPath(document));
  }
}

bool InkBookFiles::IsBeingWritten() const {
  return std::ranges::any_of(kFolders, [this](const auto& folder) {
    return IsExistingNonDirectory(GetPath(folder.first, JsonFileKind::Temporary));
  });
}

void InkBookFiles::FinishWriting() const {
  const fs::path newInks = GetPath(Document::inks, JsonFileKind::Temporary);
  const bool inksAreInPlace = !IsExistingNonDirectory(newInks);
  for (const auto& [document, folder] : kFolders) {
    const fs::path aside = GetPath(document, JsonFileKind::Temporary);
    if (document == Document::inks || !IsExistingNonDirectory(aside)) continue;
    // What lies there since an earlier change of the inks is of no use.
    const bool isWhole = inksAreInPlace && TimeOf(aside) >= TimeOf(GetPath(Document::inks)) &&
                         TQor::JsonFromFile(aside.native(), encryption_, false);
    if (!isWhole || !CommitJsonFile(aside, GetPath(document), GetPath(document, JsonFileKind::Backup)))
      TLibrary::RemoveFile(aside);
  }
  TLibrary::RemoveFile(newInks);
}

bool InkBookFiles::Remove(Document document) const {
  for (const JsonFileKind file : {JsonFileKind::Temporary, JsonFileKind::Backup, JsonFileKind::Current})
    TLibrary::RemoveFile(GetPath(document, file));
  return !IsExistingNonDirectory(GetPath(document));
}

bool InkBookFiles::RemoveAll() const {
  bool removed = true;
  for (const auto& [document, folder] : kFolders) removed = Remove(document) && removed;
  return removed;
}
