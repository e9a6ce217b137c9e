/*
 * Serves all profiles of a library through one object that keeps no data on any single profile.
 * Each method is given a name and looks the process up again, after taking in what has changed
 * outside, so a profile that has vanished gives an empty result or false. Find sums up the state
 * of a profile in a Local, which SetCopy takes to decide between changing a record and moving
 * files. Read and Describe supply what is sent, and Store saves what has arrived.
 */
#include <boost/filesystem/operations.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "exchange/shared_kinds.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/files/locks.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

namespace TQor::Cloud {

namespace {

// Describe sends the first as versionNumber with each profile. GetNewestVersion answers with the
// second, and neither is derived from the other.
constexpr int kFormatVersion = 19000, kNewestVersion = 26200;

class SharedProfiles final : public SharedKind {
 public:
  explicit SharedProfiles(TLibrary& library)
      : SharedKind(library, ColorObjectType::Profile), processes_(library.GetProcFac()) {}

 private:
  // Check, synchronization and lookup happen under one lock, and the library is synchronized only
  // if something has changed outside. Read calls this with the lock already held, so the lock must
  // let the same thread take it again.
  std::shared_ptr<TProc> FindProc(std::string_view name) const {
    const auto loading = GetLibrary().LockLoading();
    if (processes_->HasOutsideChanges()) GetLibrary().Synchronize();
    return processes_->FindProc(name);
  }
  // The name in the result is the one the process has, not the one asked for. The record is null
  // unless the profile is a copy at present. Either write protection apart from cloud rights or a
  // file at the "r" path makes it shipped.
  std::optional<Local> Find(std::string_view name) const override {
    const auto process = FindProc(name);
    if (!process) return std::nullopt;
    return Local{.name = process->GetName(),
                 .state = process->GetCloudState(),
                 .copy = process->IsCloudCache() ? process->GetCloudInfo() : nullptr,
                 .isShipped = process->IsReadOnly(TProc::CloudRights::ignored) ||
                              IsExistingNonDirectory(process->GetFilePath("r")),
                 .wasCopy = process->IsUsedToBeCloud()};
  }

  int GetNewestVersion() const override { return kNewestVersion; }
  bool Flush(const std::string& name) const override {
    const auto process = FindProc(name);
    return process && process->Flush();
  }
  std::optional<std::string> Read(const std::string& name) const override {
    // FindProc locks as well, but lets go when it returns. This hold keeps the lock from the
    // lookup through Load to the end of the export.
    const auto loading = GetLibrary().LockLoading();
    const auto process = FindProc(name);
    if (!process || process->Load() != 0) return std::nullopt;
    // Room for all of it at once: profiles can be large.
    constexpr std::size_t kHeader = 10'000;
    // With an error code file_size doesn't throw. If the size can't be found, just the reservation
    // is left out and the export goes on.
    boost::system::error_code unknown;
    const auto size = fs::file_size(process->GetFilePath("w"), unknown);
    std::string room;
    // A file of 5,000,000 bytes gets room for 5,010,000, so an export that is up to 10,000 bytes
    // longer than the file still fits without growing the string.
    if (!unknown) room.reserve(size + kHeader);
    // Moved, because a copy of an empty string need not keep the reserved room.
    std::ostringstream content(std::move(room));
    return process->Export(content, {}) == 0 ? std::optional(std::move(content).str()) : std::nullopt;
  }
  std::vector<::Cloud::Property> Describe(const std::string& name, const VersionRecord*) const override {
    const auto process = FindProc(name);
    // No properties at all tell the caller that the profile is gone.
    if (!process) return {};
    // Asked for once and used twice below, for the list of inks and for the references to ink
    // books, so that both rest on the same inks.
    const auto inks = process->GetInkInfo();
    const std::string& type = process->GetType();
    return {{"caseSensitiveName", process->GetName()},
            {"descriptiveName", process->GetGuiName()},
            {"versionNumber", kFormatVersion},
            {"inkSet", InkSetToName(process->GetInkSet(true))},
            {"inkList", MakeInkList(GetLibrary(), inks)},
            {"measurementCondition", NameOrUnknown(process->GetHeader().meascondition)},
            {"illuminant", IlluminantToCloudName(process->GetHeader().illum)},
            {"format", process->IsICCProc() ? "icc" : "vanu"},
            {"profileType", type == "mon" ? "monitor" : type},
            {"isSpectral", process->IsSpectral()},
            {"numberOfInks", process->GetNrInks()},
            {"referencedInkBooks", MakeInkBookReferences(GetLibrary(), inks)}};
  }
  // Consumes the content stream, which must be present, as at() throws without it. An existing
  // profile of that name is replaced.
  Outcome<DownloadResult> Store(const std::string& name, TColorObjectDownloadData& data,
                                bool isNew) const override {
    using enum DownloadResult;
    std::istringstream bytes(std::move(data.contentStreams.at(GetContentName())));
    const auto process = processes_->MakeProcFromBinaryStream(bytes, name, IfExists::Replace);
    if (!process) return {LocalStoreFailed, "Error creating a profile from the content stream"};
    process->SetCloudInfo(data.metaData);
    // Save wants to know whether the profile exists already, which is the reverse of isNew: a new
    // one is saved with false, a replaced one with true.
    if (process->Save(name, !isNew) != 0) return {LocalStoreFailed, "Error saving the downloaded profile"};
    return {Success, {}};
  }

  // Copies lie in a folder of their own. The engine that a strategy needs depends on that.
  bool SetCopy(const Local& local, const CloudState::Record& record) const override {
    // With a copy and a record, the files stay and the record alone changes. With one of them, the
    // profile moves: in with a record, out without. The lookup is needed for the move only.
    if (local.copy && record) return local.state.SetRecord(record);
    const auto process = FindProc(local.name);
    if (!process || !process->Move(record)) return false;
    // Strategies that are copies themselves are passed over.
    for (const std::string& strategy : ListStrategiesForProfile(GetLibrary(), local.name))
      if (!GetLibrary().GetCloudStates().Get(strategy, 0, CloudMetaDataObjectKind::Strategy).IsCopy())
        UpdateStrategy(GetLibrary(), strategy, {});
    return true;
  }
  // Null both for a missing profile and for one without a registration.
  std::shared_ptr<void> LockFiles(const std::string& name) const override {
    const auto process = FindProc(name);
    const auto place = process ? process->GetRegistration() : nullptr;
    return place ? place->Lock() : nullptr;
  }
  bool RemoveLocal(const std::string& name) const override {
    // A profile in use is refused before the factory is asked to remove it. The factory reports
    // success with 0.
    return !processes_->IsProcReferenced(name) && processes_->RemoveProc(name) == 0;
  }

  ProcReferences FindUsers(const std::string& name) const override {
    ProcReferences users;
    // The answer itself isn't needed here: the call fills the lists of users, and these are
    // returned.
    processes_->IsProcReferenced(name, &users);
    return users;
  }
  // Links are recalculated whatever the options say. The options decide about the advanced items
  // alone, and the name plays no part.
  StrategyUpdate GetUpdate(const std::string&, const TDownloadOptions& options) const override {
    return {.recalculatesLink = true, .updatesItems = options.updateAdvancedItems};
  }

  // The pointer is const, the factory isn't, so const methods such as Store and RemoveLocal can
  // change the library.
  const std::shared_ptr<TProcFac> processes_;
};

}  // namespace

std::unique_ptr<const SharedKind> MakeSharedProfiles(TLibrary& library) {
  return std::make_unique<SharedProfiles>(library);
}

}  // namespace TQor::Cloud
