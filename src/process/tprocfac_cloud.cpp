/*
 * Fetches shared colour profiles from a cloud repository, refreshes cached ones, publishes them
 * and deletes them there. The transfer runs without the loading lock, so what was checked before
 * it is checked again once the lock is taken. MakeDownloaded turns the fetched data into an
 * unsaved process, and the method that called it does the saving. After a refresh, Dependants
 * recalculates the strategies and links that use the profile. The progress function is told a
 * percentage and can also stop the work, which ends in kCancelled.
 */
#include <boost/algorithm/string/join.hpp>
#include <map>
#include <set>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/download_data.h"
#include "cloud/tcloudapi.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"
#include "process/dependent_links.h"
#include "process/tprocfac.h"
#include "tqor/tqor_db.h"

// Profiles of a repository of shared colours, by the names that they have in the library.

using TQor::Cloud::DeleteResult;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::IsStopped;
using TQor::Cloud::PartOf;
using TQor::Cloud::RemoveMode;

namespace {

using Answer = std::pair<DownloadResult, std::string>;

constexpr int kNewestSharedVersion = 26200;
const std::string kChangesError = "Download changes error - ";
const Answer kCancelled{DownloadResult::Cancelled, "Request cancelled by user"};

// The process that was fetched, not saved yet. Null with the reason.
std::shared_ptr<TProc> MakeDownloaded(TProcFac& processes, const std::string& name,
                                      TQor::Cloud::TDownloaded& download, Answer& answer) {
  using enum DownloadResult;
  // Sets the reason and yields null together, so that one return statement can refuse.
  const auto refuse = [&answer](DownloadResult result, const char* message) {
    answer = {result, message};
    return nullptr;
  };
  if (download.result != Success) {
    answer = {download.result, download.message};
    return nullptr;
  }
  // The data is dereferenced only here, after a failed download has been sent back with its own
  // result and message.
  auto& [properties, metaData, streams] = *download.data;
  const nlohmann::json known(properties);
  // A missing version number counts as 0 and passes. 26200 itself still passes, and 26201 is
  // refused.
  if (TQor::JsonGetOptionalInt(known, "versionNumber", 0) > kNewestSharedVersion)
    return refuse(NewerFormat, "The cloud color object's version is higher than the current zelqor version");
  const auto content = streams.find("content");
  if (content == streams.end())
    return refuse(ContentStreamMissing, "The required content stream was not found");
  // An answer that belongs to another profile must not be saved under this name. Letter case may
  // differ.
  if (!EqualsCi(TQor::JsonGetOptionalString(known, "caseSensitiveName", {}), name))
    return refuse(LocalStoreFailed, "Could not obtain all the required cloud information");
  // This moves the content out of the download, which can therefore be turned into a process only
  // once.
  std::istringstream bytes(std::move(content->second));
  // With Replace, a process already listed under the name stays in the list, and the new one comes
  // back without being added. The caller's Save then decides whether it takes the name.
  auto proc = processes.MakeProcFromBinaryStream(bytes, name, IfExists::Replace);
  if (!proc) return refuse(LocalStoreFailed, "Error creating a profile from the content stream");
  proc->SetCloudInfo(metaData);
  return proc;
}

// What uses a profile follows it. Answers what could not.
class Dependants {
 public:
  // The users are gathered once, here. Without updateLinkedStrategies the lists stay empty, so
  // Count gives 0 and Update succeeds at once.
  Dependants(const TLibrary& library, std::string_view process, const TQor::Cloud::TDownloadOptions& options)
      : library_(library), updatesItems_(options.updateAdvancedItems) {
    if (options.updateLinkedStrategies) library.GetProcFac()->IsProcReferenced(process, &users_);
  }

  // Ink books are found as well, but Update doesn't follow them, so they don't count.
  std::size_t Count() const { return users_.strategies.size() + users_.procLinks.size(); }

  // `progress` is asked before each of them, and told how many there were; true stops.
  Answer Update(const std::function<bool(std::size_t done)>& progress) {
    std::size_t done = 0;
    // Strategies go first, because updating one may recalculate its link too. Such a link is noted
    // in done_ and the second loop skips it. With two strategies and one link, progress is asked
    // with 0, 1 and 2.
    for (const std::string& strategy : users_.strategies) {
      // What was updated before a stop stays updated, and failures collected so far are not told.
      if (progress(done++)) return kCancelled;
      FollowWithStrategy(strategy);
    }
    for (std::size_t i = 0; i < users_.procLinks.size(); ++i) {
      if (progress(done++)) return kCancelled;
      // products and procLinks run in parallel: the same index gives the product and the name of
      // one link.
      FollowWithLink(users_.products[i], users_.procLinks[i]);
    }
    std::vector<std::string> lines;
    // Each reason gets one line with its names, such as "Download changes error - Failed to save
    // the linked strategy: A, B".
    for (const auto& [reason, names] : failed_)
      lines.push_back(kChangesError + reason + boost::algorithm::join(names, ", "));
    if (lines.empty()) return {DownloadResult::Success, {}};
    return {DownloadResult::LinkedObjectsNotUpdated, boost::algorithm::join(lines, "\n")};
  }

 private:
  void FollowWithStrategy(const std::string& name) {
    const UpdatedStrategy updated =
        UpdateStrategy(library_, name, {.recalculatesLink = true, .updatesItems = updatesItems_});
    // The link is noted even when linkFailed is set, so it is not tried a second time. Only its
    // name is folded to lower case; the product must match exactly.
    if (!updated.linkName.empty()) done_.emplace(updated.linkProduct, JsonHelpers::ToLower(updated.linkName));
    if (updated.linkFailed) failed_["Failed to recalculate device link of linked strategy: "].push_back(name);
    if (updated.savingFailed) failed_["Failed to save the linked strategy: "].push_back(name);
  }

  void FollowWithLink(const std::string& product, const std::string& name) {
    if (!done_.contains({product, JsonHelpers::ToLower(name)}) && !RecalculateLink(library_, product, name))
      failed_["Failed to recalculate linked device link: "].push_back(name);
  }

  const TLibrary& library_;
  const bool updatesItems_;
  TQor::ProcReferences users_;
  std::set<std::pair<std::string, std::string>> done_;  // links, by product and name
  std::map<std::string, std::vector<std::string>> failed_;
};

}  // namespace

// Tells a missing profile under the name of the public method that asked, and still returns null,
// which each caller must handle.
std::shared_ptr<TProc> TProcFac::FindProcFor(std::string_view function, std::string_view name) const {
  auto proc = FindProc(name);
  if (!proc)
    error_mess_fl("TProcFac::" + std::string(function) + " : Profile " + std::string(name) +
                  " is not found in the database.");
  return proc;
}

// False can also mean that the profile is missing or not a cloud copy. GetCloudInfo is
// dereferenced only after IsCloudCache has said yes.
bool TProcFac::CachedCloudProfileHasLocalChanges(std::string_view name) const {
  const auto proc = FindProcFor("CachedCloudProfileHasLocalChanges", name);
  return proc && proc->IsCloudCache() && proc->GetCloudInfo()->HasLocalChanges();
}

bool TProcFac::CachedCloudProfileIsUpToDateWithCloud(std::string_view name) const {
  const auto proc = FindProcFor("CachedCloudProfileIsUpToDateWithCloud", name);
  return proc && proc->IsUpToDateWithCloud();
}

bool TProcFac::CachedCloudProfileSetHasEditRights(std::string_view name, bool rights) {
  const auto proc = FindProcFor("CachedCloudProfileSetHasEditRights", name);
  return proc && proc->SetHasEditRights(rights);
}

// ---- from the repository ----

Answer TProcFac::DownloadProfileFromCloud(const Key& key, const CancelFunction& progress) {
  using enum DownloadResult;
  // Asked before the transfer as well, to spare a download that could not be stored.
  if (FindProc(key.name)) return {LocalObjectExists, "Local color object already exists"};
  auto download = TQor::TCloudAPI(*GetLibrary()).DownloadColorObject(key, {}, PartOf(progress, 0, 90));
  // MakeProcFromBinaryStream takes this lock again on the same thread, so it must allow nesting.
  const auto loading = GetLibrary()->LockLoading();
  // Somebody may have made one meanwhile.
  if (FindProc(key.name)) return {LocalObjectExists, "Local color object already exists"};
  Answer answer;
  const auto proc = MakeDownloaded(*this, key.name, download, answer);
  if (!proc) return answer;
  // The last point where a stop leaves nothing saved.
  if (IsStopped(progress, 95)) return kCancelled;
  if (proc->Save(key.name, false) != 0) return {LocalStoreFailed, "Error saving the downloaded profile"};
  proc->SetHasEditRights(false);
  // The profile is saved by now, so a wish to stop is ignored and only the progress is told.
  IsStopped(progress, 100);
  return {Success, {}};
}

Answer TProcFac::DownloadProfileChangesFromCloud(std::string_view name,
                                                 const TQor::Cloud::TDownloadOptions& options,
                                                 const CancelFunction& progress) {
  using enum DownloadResult;
  const auto refuse = [](DownloadResult result, const char* reason) {
    return Answer(result, kChangesError + reason);
  };
  const auto proc = FindProc(name);
  if (!proc) return refuse(LocalObjectNotFound, "Local color object not found");
  if (!proc->IsCloudCache()) return refuse(NotCloudObject, "No cloud color object");
  const auto local = proc->GetCloudInfo();
  if (local->HasLocalChanges() && proc->IsReadOnly(TProc::CloudRights::counted))
    return refuse(ReadOnlyWithLocalChanges, "Read-only color object with local changes");
  const TQor::TCloudAPI client(*GetLibrary());
  // The name as the library has it, not as the caller wrote it, is used from here on to ask, find
  // and save.
  const std::string ownName = proc->GetName();
  const Key key{ownName, TQor::Cloud::ColorObjectType::Profile, local->accountInfo};
  if (client.IsColorObjectUpToDate(key, local)) return refuse(UpToDate, "Is up to date");

  // Gathered before the transfer, since their number sets the shares of the progress. Whatever
  // starts to use the profile later is not updated.
  Dependants dependants(*GetLibrary(), ownName, options);
  // The download counts as much as each dependant. With three of them there are 4 parts: the
  // download covers 0 to 25, and the dependants are announced at 25, 50 and 75.
  const int parts = static_cast<int>(dependants.Count()) + 1;
  auto download = client.DownloadColorObject(key, {}, PartOf(progress, 0, 100 / parts), local);
  {
    const auto loading = GetLibrary()->LockLoading();
    Answer answer;
    const auto changed = MakeDownloaded(*this, ownName, download, answer);
    if (!changed) return answer;
    // What was edited while the changes came was not meant to go.
    const auto present = FindProc(ownName);
    // Also false when the profile was removed, or became a local one, during the transfer.
    const bool isSame = present && present->IsCloudCache() &&
                        present->GetCloudInfo()->localModificationDate == local->localModificationDate;
    // Save is not tried unless the profile is the same. It may overwrite, since the older one is
    // still there.
    if (!isSame || changed->Save(ownName, true) != 0)
      return {LocalStoreFailed, "Error saving the downloaded profile"};
    changed->SetHasEditRights(false);
  }
  // The new profile is already saved and the lock is released. A stop or a failure from here on
  // doesn't undo the refresh; the answer only tells that dependants may lag behind.
  const Answer updated = dependants.Update(
      [&](std::size_t done) { return IsStopped(progress, (static_cast<int>(done) + 1) * 100 / parts); });
  if (updated.first != Cancelled) IsStopped(progress, 100);
  return updated;
}

// ---- to the repository ----

std::pair<TQor::Cloud::PublishResult, std::string> TProcFac::PublishProfileToCloud(
    const Key& key, const CancelFunction& progress) {
  const auto proc = FindProcFor("PublishProfileToCloud", key.name);
  if (!proc) return {TQor::Cloud::PublishResult::LocalObjectNotFound, "Local color object does not exist"};
  return proc->PublishToCloud(key.accountInfo, progress);
}

std::pair<TQor::Cloud::PublishChangesResult, std::string> TProcFac::PublishCloudProfileChanges(
    std::string_view name, const CancelFunction& progress) {
  const auto proc = FindProcFor("PublishCloudProfileChanges", name);
  if (!proc)
    return {TQor::Cloud::PublishChangesResult::LocalObjectNotFound, "Local color object does not exist"};
  return proc->PublishCloudProfileChanges(progress);
}

// The repository comes first: if deleting there fails, the local copy is left as it was.
DeleteResult TProcFac::RemoveProfileFromCloud(const Key& key, const std::string& nodeId, RemoveMode mode) {
  using enum DeleteResult;
  const DeleteResult deleted = TQor::TCloudAPI(*GetLibrary()).DeleteColorObject(key, nodeId);
  if (deleted != Success) return deleted;
  if (mode != RemoveMode::RemoveLocalCopy && mode != RemoveMode::KeepLocalCopy) return Error;
  auto proc = FindProc(key.name);
  // A local profile that merely has the same name, but is no copy of the deleted object, is left
  // alone, and the removal counts as done.
  if (!proc || !TQor::IsCopyOf(proc->GetCloudInfo(), key, nodeId)) return Success;
  if (mode == RemoveMode::KeepLocalCopy)
    return proc->ConvertCloudCacheToLocal() == 0 ? Success : LocalKeepFailed;
  // RemoveProc refuses a process with handles besides the list's and its own, so this one must be
  // released before the call.
  proc.reset();
  if (RemoveProc(key.name) == 0) return Success;
  // Somebody uses it.
  if (proc = FindProc(key.name); proc) proc->ConvertCloudCacheToLocal();
  return LocalRemoveFailed;
}
