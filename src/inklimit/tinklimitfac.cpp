/*
 * Stores ink limitations as files in two areas of a library and holds what was read from them
 * until the file changes. FindFile and FindFiles look at the disk; what they find is compared with
 * known_, and a difference in path, state or area makes Read open the file anew. files_ and
 * folders_ serve HasChanged, which tells whether others have touched the files, so a change made
 * here calls it before and Relist after. The members are shared between threads under the
 * library's loading lock, which methods take again while their caller holds it.
 */
#include "inklimit/tinklimitfac.h"

#include <fstream>
#include <iterator>

#include "cloud/cloud_state.h"
#include "inklimit/inklimit_file.h"
#include "inklimit/inklimit_log.h"
#include "platform/files/library_files.h"
#include "platform/parallel/parallel_for.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/reasons.h"

namespace {

constexpr std::string_view kFolder = "inklimit", kExtension = "inklimit";

// What a host keeps for a while; it can be opened by name alone.
bool IsTemporary(std::string_view name) { return StartsWithCi(name, "_tmp_"); }

std::string NameOf(const fs::path& file) { return TQor_DecodeIllegalCharacters(file.stem().native()); }

bool IsOfKnownVersion(const fs::path& file) {
  std::ifstream in(file.native(), std::ios::binary);
  return HasKnownInkLimitVersion(in);
}

}  // namespace

TInkLimitFac::TInkLimitFac(std::shared_ptr<TLibrary> library)
    : TQorObj(std::move(library)), folders_(GetFolders()) {}

// ---- files ----

TInkLimitFac::Files TInkLimitFac::FindFiles() const {
  using enum TInkLimitation::Area;
  // The order of the areas matters, as try_emplace keeps the entry that is already there. The map
  // ignores letter case, so "Matte" in the write area also hides "matte" in the read area.
  Files files;
  // A file in the write area hides the one of its name in the read area.
  for (const auto& [area, name] : {std::pair(write, "w"), std::pair(read, "r")})
    for (const fs::path& path : ListFiles(GetLibrary()->GetPath(kFolder, {}, {}, name), kExtension))
      if (const std::string stem = NameOf(path); !IsTemporary(stem))
        files.try_emplace(stem, File{path, GetFileState(path), area});
  return files;
}

std::optional<TInkLimitFac::File> TInkLimitFac::FindFile(std::string_view name, ReportMissing report) const {
  using enum TInkLimitation::Area;
  // The write area wins here too, as in FindFiles. Temporary names are not filtered out, which is
  // what lets a host open them by name.
  for (const auto& [area, folder] : {std::pair(write, "w"), std::pair(read, "r")}) {
    const fs::path path =
        GetLibrary()->GetPath(kFolder, name, kExtension, folder, FileName::encoded, kShortNameSet);
    if (IsExistingNonDirectory(path)) return File{path, GetFileState(path), area};
  }
  if (report == ReportMissing::yes) error_mess_fl(ThereIsNo("ink limitation", name, ListAll(Versions::all)));
  return std::nullopt;
}

TInkLimitFac::Folders TInkLimitFac::GetFolders() const {
  const auto state = [this](std::string_view area) {
    return GetFileState(GetLibrary()->GetPath(kFolder, {}, {}, area));
  };
  return {state("w"), state("r")};
}

bool TInkLimitFac::HasChanged() {
  const auto lock = GetLibrary()->LockLoading();
  // The new list is compared but not kept, so the answer stays true until Synchronize or Relist
  // brings files_ up to date.
  if (files_) return FindFiles() != *files_;
  // With no list yet, the folders are compared with their state at construction. files_ stays
  // empty when they differ, so the next call reports the change again.
  if (GetFolders() != folders_) return true;
  files_ = FindFiles();
  return false;
}

void TInkLimitFac::Synchronize() {
  const auto lock = GetLibrary()->LockLoading();
  // The list is taken over even if nothing has changed. Temporary ones are not in it, so what was
  // read of them is dropped below and read again on demand.
  files_ = FindFiles();
  // Others are read again when somebody asks for them.
  std::erase_if(known_, [this](const auto& known) { return !files_->contains(known.first); });
}

void TInkLimitFac::Relist(std::string_view name) {
  const auto lock = GetLibrary()->LockLoading();
  if (!files_) return;
  // Erased first because insert_or_assign keeps an existing key: "matte" stored anew as "Matte"
  // would otherwise stay listed in its old spelling.
  if (const auto former = files_->find(name); former != files_->end()) files_->erase(former);
  // After a removal from the write area this may find the file of the read area that was hidden,
  // which then takes its place in the list.
  if (const auto file = FindFile(name); file && !IsTemporary(name))
    files_->insert_or_assign(NameOf(file->path), *file);
}

// ---- what they hold ----

std::shared_ptr<TInkLimit> TInkLimitFac::Open(const File& file) const {
  const std::string path = Ostrel::ToUTF8String(file.path);
  ILLogMessage(4, "API - Opening ink limitation: full path  = %s", path);
  const auto bytes = ReadFile(file.path);
  const auto content = bytes ? ReadInkLimitFile(*bytes) : std::nullopt;
  if (content) return TInkLimit::Make(GetLibrary(), *content, path);
  ILLogError("TInkLimit::TInkLimit(%s) - error creating reader", path);
  return nullptr;
}

TInkLimitFac::Known TInkLimitFac::Read(const std::string& name, const File& file) const {
  auto inkLimit = Open(file);
  // The failure is kept along with the file, so a broken file is not opened again until it
  // changes.
  if (!inkLimit) return {file, nullptr};
  return {file, std::make_shared<const TInkLimitation>(std::move(inkLimit), name, file.area)};
}

TInkLimitFac::InkLimitation TInkLimitFac::GetInkLimitation(std::string_view name, ReportMissing report) {
  const auto lock = GetLibrary()->LockLoading();
  const auto file = FindFile(name, report);
  if (!file) return nullptr;
  // The spelling of the file counts from here on, not the one that was asked for.
  const std::string stored = NameOf(file->path);
  // A new entry has an empty path and so differs from the file found, which leads to the first
  // reading. Replacing an entry leaves the former content alive for those who still hold it.
  Known& known = known_[stored];
  if (known.file != *file) known = Read(stored, *file);
  return known.content;
}

std::vector<TInkLimitFac::InkLimitation> TInkLimitFac::GetInkLimitations() {
  const auto lock = GetLibrary()->LockLoading();
  const Files files = FindFiles();
  // These iterators point into the local list, which is constant and outlives the parallel part.
  // The loop may add entries to known_, but it does so before other threads start.
  std::vector<Files::const_iterator> unread;
  for (auto file = files.begin(); file != files.end(); ++file)
    if (known_[file->first].file != file->second) unread.push_back(file);

  std::vector<Known> read(unread.size());
  constexpr int kFew = 2;
  TQor::ParallelFor(
      [&](std::int32_t first, std::int32_t end) {
        // Each index has a slot of its own in the results, so the threads share no element they
        // write to. known_ is filled afterwards, by the calling thread alone.
        for (std::int32_t i = first; i < end; ++i) read[i] = Read(unread[i]->first, unread[i]->second);
        return 0;
      },
      static_cast<std::int32_t>(unread.size()), kFew);
  for (std::size_t i = 0; i < unread.size(); ++i) known_[unread[i]->first] = std::move(read[i]);

  std::vector<InkLimitation> inkLimitations;
  // Files that could not be read have an entry with null content and are left out.
  for (const auto& [name, file] : files)
    if (const auto& content = known_[name].content) inkLimitations.push_back(content);
  return inkLimitations;
}

std::shared_ptr<TInkLimit> TInkLimitFac::OpenInkLimit(std::string_view name) const {
  const auto file = FindFile(name, ReportMissing::yes);
  return file ? Open(*file) : nullptr;
}

std::vector<std::string> TInkLimitFac::ListAll(Versions versions) const {
  std::vector<std::string> names;
  // Asking for known versions opens the files one by one to look at their version; asking for all
  // needs the names alone.
  for (const auto& [name, file] : FindFiles())
    if (versions == Versions::all || IsOfKnownVersion(file.path)) names.push_back(name);
  return names;
}

// Looks in the read area alone, so a file of the same name in the write area makes no difference
// to the answer.
bool TInkLimitFac::IsReadOnly(std::string_view name) const {
  return GetLibrary()
             ->SearchFileInDirectory(kFolder, name, kExtension, "r", FileName::encoded, ReportMissing::no,
                                     kShortNameSet)
             .status == 0;
}

bool TInkLimitFac::IsSupported(std::string_view name) const {
  const auto file = FindFile(name);
  return file && IsOfKnownVersion(file->path);
}

std::string TInkLimitFac::ReadBytes(std::string_view name) const {
  const auto file = FindFile(name);
  return file ? ReadFile(file->path).value_or("") : std::string();
}

// ---- changing them ----

bool TInkLimitFac::Write(std::string_view name, const std::string& bytes) {
  HasChanged();  // lists what others have done before
  // Empty bytes are refused so that a failed serialisation can't replace a good file.
  if (name.empty() || bytes.empty()) return false;
  const fs::path file =
      GetLibrary()->GetPath(kFolder, name, kExtension, "w", FileName::encoded, kShortNameSet);
  ILLogMessage(4, "API - saving ink limitation: full path = %s", Ostrel::ToUTF8String(file));
  if (!SaveLibraryFile(file, bytes)) return false;
  Relist(name);
  return true;
}

bool TInkLimitFac::SaveInkLimit(TInkLimit& inkLimit, std::string_view name) {
  // The bytes are made before the lock is taken. From the lock on, the check of the rights, the
  // mark and the writing belong together, so no other holder of the lock comes between them.
  const std::string bytes = WriteInkLimitFile(inkLimit.GetContent());
  const auto lock = GetLibrary()->LockLoading();
  auto& state = GetLibrary()->GetCloudStates().Get(name, 0, TQor::CloudMetaDataObjectKind::InkLimitation);
  // What a download left that was cut off is no part of a new one.
  if (!FindFile(name)) state.SetRecord(nullptr);
  if (!state.MayEdit()) {
    error_mess_fl("TInkLimitFac::SaveInkLimit : The ink limitation " + std::string(name) + ' ' +
                  TQor::kMayNotEdit);
    return false;
  }
  // The change of a shared one is noted first: a program that is killed then loses nothing to a download.
  return state.MarkChanged() && Write(name, bytes);
}

bool TInkLimitFac::WriteInkLimitationFromStream(std::string_view name, std::istream& file) {
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  // The content is parsed and opened on trial before anything is stored. What gets written are the
  // bytes as they came, not a new serialisation of them.
  const auto content = ReadInkLimitFile(bytes);
  return content && TInkLimit::Make(GetLibrary(), *content, name) && Write(name, bytes);
}

bool TInkLimitFac::RemoveInkLimitation(std::string_view name) {
  HasChanged();  // lists what others have done before
  const auto file = FindFile(name, ReportMissing::yes);
  // Evaluated from left to right: the file is deleted only after it could be opened.
  if (!file || !Open(*file) || !TLibrary::RemoveFile(file->path)) return false;
  // The record belongs to the file in the write area. Removing one from the read area leaves that
  // record alone.
  if (file->area == TInkLimitation::Area::write)
    GetLibrary()
        ->GetCloudStates()
        .Get(name, 0, TQor::CloudMetaDataObjectKind::InkLimitation)
        .SetRecord(nullptr);
  Relist(name);
  return true;
}
