/*
 * Lists a folder of ICC profiles as processes, and saves and removes their files. It remembers the
 * state of each file as last read or saved: HasChanged compares the folder with these states, and
 * Read uses them to take processes again whose files are the same. Put and Remove work under a
 * lock file and bring the states up to date themselves, so that their own writing does not look
 * like that of another program.
 */
#include <algorithm>
#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <map>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/files/library_files.h"
#include "platform/files/locks.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace {

// Set both ways and not only switched on, as a file saved over an older one may be a profile of
// another kind.
void AdaptWhiteOfDisplay(TProcICCDev& proc, const TICCDeviceProf& profile) {
  proc.SetAdaptWhite(TICCHead(profile.GetProfile()).IsDisplayProfile());
}

// Every file that is a profile is a process, named after the file.
class IccFolder : public TProcRegAndBuild {
 public:
  IccFolder(std::shared_ptr<TLibrary> library, const fs::path& folder, bool readOnly)
      : TProcRegAndBuild(std::move(library), Kind::IccFolder, folder, folder, readOnly) {}

  int GetErrorCode() const override { return IsReadOnly() && !IsDirectory(GetPath()); }
  bool HasChanged() const override;
  std::vector<std::shared_ptr<TProc>> Read(const Listed& listed) override;
  std::shared_ptr<TProc> ReadAnew(const TProc& proc) override {
    return MakeProc(proc.GetHeader().profile.filename().native());
  }
  std::shared_ptr<FileLock> Lock() const override;
  int Put(TProc& proc, std::optional<std::string> content, const Origin& origin) override;
  int Remove(TProc& proc) override;

 private:
  // By file name.
  using States = std::map<std::string, FileState>;

  States Files() const;
  // Null for a file that is no profile.
  std::shared_ptr<TProc> MakeProc(const std::string& file);

  // Files that turned out to be no profiles are remembered too, so that HasChanged need not open
  // them again until their state differs.
  States profiles_, others_;  // as they were last read or saved here
};

// Names with a leading point are left out, among them the lock file. A folder that can't be opened
// gives an empty map, as the iterator then equals the end at once.
IccFolder::States IccFolder::Files() const {
  States files;
  boost::system::error_code error;
  for (fs::directory_iterator entry(GetPath(), error), end; entry != end; entry.increment(error)) {
    std::string name = entry->path().filename().native();
    const auto state = name.starts_with('.') ? std::nullopt : GetFileState(entry->path());
    if (state) files.emplace(std::move(name), *state);
  }
  return files;
}

// A known profile that is gone or has another state settles it. What remains are files not known
// as profiles, and of these only new or altered ones are opened: a text file seen before costs
// nothing, and a new one counts only if it is a profile.
bool IccFolder::HasChanged() const {
  States files = Files();
  for (const auto& [name, state] : profiles_) {
    const auto found = files.find(name);
    if (found == files.end() || found->second != state) return true;
    files.erase(found);
  }
  return std::ranges::any_of(files, [this](const auto& file) {
    const auto other = others_.find(file.first);
    return (other == others_.end() || other->second != file.second) &&
           TProcFac::IsICCProfileFile(GetPath() / file.first);
  });
}

std::vector<std::shared_ptr<TProc>> IccFolder::Read(const Listed& listed) {
  std::vector<std::shared_ptr<TProc>> procs;
  States profiles, others;
  for (const auto& [name, state] : Files()) {
    const auto known = profiles_.find(name);
    // A process is taken again only if its file has the very state noted at the last reading or
    // saving; otherwise it is made anew from the file.
    const bool isSame = known != profiles_.end() && known->second == state;
    auto proc = isSame ? listed(TQor_DecodeIllegalCharacters(name)) : nullptr;
    // Two spellings of a file name may stand for the same process.
    if (!proc || proc->GetHeader().profile.filename() != name) proc = MakeProc(name);
    (proc ? profiles : others).emplace(name, state);
    if (proc) procs.push_back(std::move(proc));
  }
  // Replaced only now, because the loop compares with the old states. Files that have vanished
  // drop out this way.
  profiles_ = std::move(profiles);
  others_ = std::move(others);
  return procs;
}

std::shared_ptr<TProc> IccFolder::MakeProc(const std::string& file) {
  // Taken before the profile is opened: if the file is replaced in between, the header keeps the
  // older state and the difference can still be noticed.
  const auto state = GetFileState(GetPath() / file);
  const auto profile = TICCDeviceProf::WithoutTables(GetPath() / file);
  if (profile.GetError() != 0) return nullptr;
  ProcHeader header = MakeProcHeader(profile);
  header.file = state;
  header.name = header.fileName = TQor_DecodeIllegalCharacters(file);
  header.sourcePath = GetPath();
  header.profile = GetPath() / file;
  // Works only while a shared_ptr owns this folder, so never from the constructor.
  header.registration = shared_from_this();
  header.isInDatabase = true;
  auto proc = std::make_shared<TProcICCDev>(GetLibrary(), std::move(header));
  AdaptWhiteOfDisplay(*proc, profile);
  return proc;
}

std::shared_ptr<FileLock> IccFolder::Lock() const {
  if (IsReadOnly()) return nullptr;
  return LockToWrite(GetPath() / ".profiles.lock");
}

int IccFolder::Put(TProc& proc, std::optional<std::string> content, const Origin& makeOrigin) {
  const auto lock = Lock();
  if (!lock) return -1;
  fs::path file = proc.GetFilePath("w");
  // Files() passes over such names, so the saved process would be missing from the list at the
  // next reading.
  if (file.filename().native().starts_with('.')) {
    error_mess_fl("The name of a profile can't begin with a point, as that of " + proc.GetName() + " does.");
    return -1;
  }
  const auto origin = makeOrigin();
  // Whoever is killed in between leaves nothing of a new profile, and an old one that can be renewed.
  const auto saveOrigin = [&] { return SaveLibraryFile(origin->file, *origin->content); };
  // Must be found out before anything is written, since it decides whether the origin is saved
  // before the content or after it.
  const bool isNew = !IsExistingNonDirectory(file);
  if (origin && isNew && !saveOrigin()) return -1;
  if (content && !SaveFile(file, *content)) return -1;
  if (origin && !isNew && !saveOrigin()) return -1;
  // The name of the file is that of the process, in the same letters.
  if (const fs::path spelled =
          file.parent_path() / TQor_EncodeIllegalCharacters(proc.GetName(), kProfileFileSet);
      spelled != file && proc.GetHeader().profile.empty()) {
    boost::system::error_code failed;
    fs::rename(file, spelled, failed);
    if (failed) return -1;
    // No file is left under the old spelling, and HasChanged would take a remaining entry for a
    // removed profile.
    profiles_.erase(file.filename().native());
    file = spelled;
  }
  const auto state = GetFileState(file);
  if (!state) return 0;  // removed by another program since: the next synchronising takes it off the list
  // Without this entry the next HasChanged would report the file just saved as a change by others.
  profiles_.insert_or_assign(file.filename().native(), *state);
  proc.SetFileState(*state);
  // The cast is not checked: a process put here has to be a TProcICCDev, as those made by MakeProc
  // are. The new content may be of another kind, so the white is decided again from the file.
  AdaptWhiteOfDisplay(static_cast<TProcICCDev&>(proc), TICCDeviceProf::WithoutTables(file));
  return 0;
}

int IccFolder::Remove(TProc& proc) {
  const auto lock = Lock();
  const fs::path file = proc.GetFilePath("w");
  // Without the lock, as in the read area, nothing is removed and the entry stays.
  if (!lock || !TLibrary::RemoveFile(file)) return -1;
  profiles_.erase(file.filename().native());
  return 0;
}

}  // namespace

std::shared_ptr<TProcRegAndBuild> TProcRegAndBuild::OpenIccFolder(std::shared_ptr<TLibrary> library,
                                                                  const fs::path& folder, bool readOnly) {
  // The shared_ptr made here is what lets MakeProc hand this folder to its processes.
  return std::make_shared<IccFolder>(std::move(library), folder, readOnly);
}
