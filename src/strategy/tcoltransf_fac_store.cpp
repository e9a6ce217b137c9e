/*
 * Writes, replaces and removes the files of strategies and brings the lists in memory in line with
 * them. After a file has changed, Relist forgets the loaded copy and looks for the file again, and
 * RenewMarker rewrites a marker file by which a change can be noticed. The maps stored_, files_
 * and shared_ are changed here under the library's loading lock. Saving also holds a lock file
 * beside the strategy.
 */
#include <boost/filesystem/operations.hpp>

#include "cloud/cloud_state.h"
#include "exchange/version_record.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/files/locks.h"
#include "platform/text/messages.h"
#include "platform/text/reasons.h"
#include "strategy/strategy_record.h"
#include "strategy/tcoltransf_fac.h"

// What changes the files of strategies.

namespace {

constexpr auto kStrategy = TQor::CloudMetaDataObjectKind::Strategy;
constexpr auto kTopObject = StrategyRecord::TopObjectType::Strategy;

fs::path LockFileOf(fs::path file) { return file.replace_extension(".lock"); }

}  // namespace

void TColTransfFac::RenewMarker() {
  const fs::path marker = GetMarker();
  const auto lock = LockToWrite(LockFileOf(marker));
  // Has to be read before SaveFile, which changes the state. The marker is written even without
  // the lock or after a foreign change, but marker_ then keeps its old value, so the difference
  // stays visible.
  const bool isAsListed = GetFileState(marker) == marker_;
  // A new file each time, so that two changes never look the same. What another program has changed since the
  // listing is still to be taken over.
  if (SaveFile(marker, {}) && lock && isAsListed) marker_ = GetFileState(marker);
}

std::optional<TColTransfFac::File> TColTransfFac::FindFile(std::string_view name) const {
  // The writable area comes first, so a file there hides a protected one of the same name.
  for (const std::string_view area : {"w", "r"}) {
    const fs::path path = GetLibrary()->GetPath("coltrfrm", name, "ctr", area, FileName::encoded);
    if (IsExistingNonDirectory(path)) return File{path, GetFileState(path), area == "r"};
  }
  return std::nullopt;
}

void TColTransfFac::Relist(const std::string& name) {
  stored_.erase(name);
  if (auto file = FindFile(name))
    files_[name] = *std::move(file);
  else
    files_.erase(name);
}

// Returns 0 once all is written and -1 otherwise. With progress it checks, prepares and then calls
// itself without progress; only that second pass takes the lock and writes.
int TColTransfFac::SaveColTransf(const Strategy& strategy, std::string_view name, Existing existing,
                                 std::string_view area, const TProcLink::Progress& progress) {
  if (!strategy || !strategy->CheckValues()) return -1;
  const std::string target(name.empty() ? strategy->GetName() : name);
  // Case doesn't count: a strategy "Abc" saved as "ABC" is saved under its own name and, unless
  // write protected, replaces its file whatever `existing` says.
  const bool isOwnName = EqualsCi(target, strategy->GetName());
  const auto refuse = [&](const std::string& reason) {
    strategy->SetError(reason, false);
    error_mess_fl(reason);
    return -1;
  };

  if (target == kTemporary) return refuse("TColTransf::Save : No strategy can have the name " + target);

  const auto& library = GetLibrary();
  library->MakeProduct("coltrfrm", area == "r" ? TLibrary::Areas::both : TLibrary::Areas::onlyWritable);
  // Programs save the same strategy one after the other.
  const fs::path file = library->GetPath("coltrfrm", target, "ctr", area, FileName::encoded);
  if (file.empty()) return refuse("TColTransf::Save : No file can have the name " + target + ".ctr");
  auto& shared = library->GetCloudStates().Get(target, area == "r" ? 1 : 0, kStrategy);
  const auto findProblem = [&]() -> std::string {
    if (isOwnName ? IsWriteProtected(target) : !shared.MayEdit())
      return "Color Transformation \"" + target + "\" is write protected - cannot save" +
             (shared.MayEdit() ? std::string() : std::string(". It ") + TQor::kMayNotEdit);
    if (!isOwnName && existing == Existing::keep && (Exists(target) || FindFile(target)))
      return "Color Transformation \"" + target + "\" already exists - cannot save";
    return {};
  };
  if (progress) {
    if (const std::string problem = FindFile(target) ? findProblem() : ""; !problem.empty())
      return refuse(problem);
    // While the host hears of it, he may save or rename the same strategy: all is looked at once more.
    return strategy->PrepareToSave(target, progress) ? SaveColTransf(strategy, target, existing, area) : -1;
  }
  // Held until the function returns, so for programs that take the same lock, the checks below and
  // the writing are one step.
  const auto lock = flock_get(LockFileOf(file), kPatience);
  if (!lock) return refuse("TColTransf::Save : " + WhyNotLocked(LockFileOf(file)));
  if (!FindFile(target)) {
    // What a download left that was cut off is no part of a new strategy.
    shared.SetRecord(nullptr);
    TLibrary::RemoveFile(StrategyRecord::GetFilePath(*library, target, kTopObject, TQor::Branch::w));
  }
  if (const std::string problem = findProblem(); !problem.empty()) return refuse(problem);
  // Only an update with the same content hash is no edit; the cloud metadata then stays unmarked.
  const bool isEdit = existing != Existing::update || GetContentHash(target) != strategy->GetContentHash();
  {
    // The old file no longer counts when it is asked who uses its device link.
    const auto loading = library->LockLoading();
    stored_.erase(target);
  }
  // Before the file: whoever is cut off in between may send the same again, but loses no change.
  if (isEdit && !shared.MarkChanged())
    return refuse("TColTransf::Save : Cannot write the cloud metadata of " + target);
  if (strategy->Save(target, area) != 0) return -1;
  {
    const auto loading = library->LockLoading();
    Relist(target);
    RenewMarker();
    // Under its own name this object becomes the shared one. Under another name it still bears the
    // old name, so only the outdated shared entry of the target goes.
    if (isOwnName)
      shared_[strategy->GetName()] = strategy;
    else if (const auto former = shared_.find(target); former != shared_.end())
      shared_.erase(former);
  }
  const auto record = FindRecord(library, target);
  if (!record) return 0;
  const std::string missing = FillRecord(isOwnName ? *strategy : *GetColTransf(target), *record);
  if (missing.empty() && record->WriteFile()) return 0;
  return refuse("TColTransf::Save : Cannot record what " + target + " depends on" +
                (missing.empty() ? "" : ": the library lacks " + missing));
}

bool TColTransfFac::StoreText(const std::string& name, TQor::ColTransfType type, const std::string& text) {
  // The text is put in place first and judged by loading it. If it fails, the former content
  // returns, or the file is removed when there was none. The lock covers the whole trial.
  const auto loading = GetLibrary()->LockLoading();
  const fs::path path = GetLibrary()->GetPath("coltrfrm", name, "ctr", "w", FileName::encoded);
  const auto former = path.empty() ? std::nullopt : ReadFile(path);
  const Stored* const before = former ? FindStored(name) : nullptr;
  // Keeps the former strategy alive, for Relist in store() erases the entry that `before` points
  // to.
  const Strategy replaced = before ? before->strategy : nullptr;
  const auto store = [&](const std::optional<std::string>& content) {
    const bool isStored = content ? SaveLibraryFile(path, *content) : TLibrary::RemoveFile(path);
    Relist(name);
    RenewMarker();
    return isStored;
  };
  if (path.empty() || !store(text)) return false;
  const Stored* const stored = FindStored(name);
  if (!stored || stored->strategy->IsLost() || stored->strategy->GetType() != type) {
    store(former);
    return false;
  }
  if (const auto shared = shared_.find(name); shared != shared_.end()) shared_.erase(shared);
  if (replaced) replaced->DeleteCachedDeviceLink(stored->strategy.get());
  return true;
}

int TColTransfFac::DeleteColTransf(std::string_view name) {
  const auto loading = GetLibrary()->LockLoading();
  const Stored* const stored = FindStored(name);
  const auto shared = shared_.find(name);
  if (!stored) {
    error_mess_fl(ThereIsNo("strategy", name, ListAll()));
    return -1;
  }
  // The map itself holds one reference, so a count of 2 means that someone else holds the strategy
  // too.
  if (shared != shared_.end() && shared->second.use_count() > 1) {
    error_mess_fl("The strategy \"" + stored->strategy->GetName() + "\" is in use.");
    return -1;
  }
  // Copied, along with path and area below, because Relist erases the entries they come from while
  // it still reads the strategy's name.
  const Strategy strategy = stored->strategy;
  const File& listed = files_.find(name)->second;
  const fs::path file = listed.path;
  const auto area = listed.isWriteProtected ? TQor::Branch::r : TQor::Branch::w;
  TQor::CloudState& cloud = GetCloudState(*GetLibrary(), name);
  // A file that is already gone is no obstacle. If the removal fails, neither the record nor the
  // lists have been touched yet.
  if (IsExistingNonDirectory(file) && !TLibrary::RemoveFile(file)) return -1;
  cloud.SetRecord(nullptr);
  TLibrary::RemoveFile(StrategyRecord::GetFilePath(*GetLibrary(), name, kTopObject, area));
  if (shared != shared_.end()) shared_.erase(shared);
  Relist(strategy->GetName());
  RenewMarker();
  // Now that the strategy doesn't need it any more.
  strategy->DeleteCachedDeviceLink();
  return 0;
}

bool TColTransfFac::IsWriteProtected(std::string_view name) const {
  const auto lock = GetLibrary()->LockLoading();
  // Goes by the listing, not the disk: an unlisted name is not protected. A listed file in the
  // writable area is, if the cloud state forbids editing.
  const auto file = files_.find(name);
  return file != files_.end() &&
         (file->second.isWriteProtected || !GetLibrary()->GetCloudStates().Get(name, 0, kStrategy).MayEdit());
}
