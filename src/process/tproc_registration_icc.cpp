#include <boost/filesystem/directory.hpp>
#include <map>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccprofile.h"
#include "platform/text/names.h"
#include "process/tproc_iccdev.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace {

// Every file that begins as a profile is a process, named after the file.
class IccFolder : public TProcRegAndBuild {
 public:
  IccFolder(std::shared_ptr<TLibrary> library, const fs::path& folder, bool readOnly)
      : TProcRegAndBuild(std::move(library), Kind::IccFolder, folder, folder, readOnly) {}

  int GetErrorCode() const override { return IsReadOnly() && !IsDirectory(GetPath()); }
  bool HasChanged() const override { return Profiles() != seen_; }
  std::vector<std::shared_ptr<TProc>> Read(const Listed& listed) override;
  int Put(std::span<const std::shared_ptr<TProc>> procs) override;
  int Remove(const TProc& proc) override;

 private:
  using States = std::map<fs::path, FileState>;

  States Profiles() const;
  fs::path FileOf(const TProc& proc) const;
  std::shared_ptr<TProc> MakeProc(const fs::path& file, std::string name);

  States seen_;
};

IccFolder::States IccFolder::Profiles() const {
  States profiles;
  boost::system::error_code error;
  for (fs::directory_iterator entry(GetPath(), error), end; entry != end; entry.increment(error)) {
    const fs::path& file = entry->path();
    if (file.filename().native().starts_with('.')) continue;
    const auto state = GetFileState(file);
    const auto known = seen_.find(file);
    const bool isKnown = known != seen_.end() && state == known->second;
    if (state && (isKnown || TProcFac::IsICCProfileFile(file))) profiles.emplace(file, *state);
  }
  return profiles;
}

std::vector<std::shared_ptr<TProc>> IccFolder::Read(const Listed& listed) {
  States profiles = Profiles();
  std::vector<std::shared_ptr<TProc>> procs;
  for (const auto& [file, state] : profiles) {
    std::string name = TQor_DecodeIllegalCharacters(file.filename().native());
    const auto known = seen_.find(file);
    auto proc = known != seen_.end() && known->second == state ? listed(name) : nullptr;
    if (!proc) proc = MakeProc(file, std::move(name));
    if (proc) procs.push_back(std::move(proc));
  }
  seen_ = std::move(profiles);
  return procs;
}

std::shared_ptr<TProc> IccFolder::MakeProc(const fs::path& file, std::string name) {
  const TICCDeviceProf profile(file);
  if (profile.GetError() != 0) return nullptr;
  ProcHeader header = MakeProcHeader(profile);
  header.name = header.fileName = std::move(name);
  header.sourcePath = GetPath();
  header.registration = shared_from_this();
  header.isInDatabase = true;
  auto proc = std::make_shared<TProcICCDev>(GetLibrary(), std::move(header));
  proc->SetAdaptWhite(TICCHead(profile.GetProfile()).IsDisplayProfile());
  return proc;
}

fs::path IccFolder::FileOf(const TProc& proc) const {
  return PathInTree(
      GetPath(), Ostrel::FromUTF8String(TQor_EncodeIllegalCharacters(proc.GetFileName(), kProfileFileSet)));
}

int IccFolder::Put(std::span<const std::shared_ptr<TProc>> procs) {
  for (const auto& proc : procs) {
    const fs::path file = FileOf(*proc);
    if (const auto state = GetFileState(file)) seen_.insert_or_assign(file, *state);
  }
  return 0;
}

int IccFolder::Remove(const TProc& proc) {
  const fs::path file = FileOf(proc);
  if (IsReadOnly() || !TLibrary::RemoveFile(file)) return -1;
  seen_.erase(file);
  return 0;
}

}  // namespace

std::shared_ptr<TProcRegAndBuild> TProcRegAndBuild::OpenIccFolder(std::shared_ptr<TLibrary> library,
                                                                  const fs::path& folder, bool readOnly) {
  return std::make_shared<IccFolder>(std::move(library), folder, readOnly);
}
