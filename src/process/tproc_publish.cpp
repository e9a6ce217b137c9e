/*
 * Sends a local process to a shared repository, sends later changes of one that came from there,
 * and turns such a copy back into a local process. Both ways of sending fill a Publication with
 * two callbacks: one exports the content and notes the state of file and library in a Watch, the
 * other takes what was published and records it beside the process that the library holds by then.
 * If the process has changed since the export, the record says so. Strategies that use the process
 * are saved again when it becomes shared or local.
 */
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_names.h"
#include "cloud/cloud_state.h"
#include "cloud/object_reference.h"
#include "cloud/publication.h"
#include "inkset/inksettable.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"
#include "platform/files/locks.h"
#include "process/tproc_registration.h"
#include "process/tprocfac.h"

// How a process gets to a repository of shared colours.

using TQor::Cloud::Outcome;
using TQor::Cloud::PublishChangesResult;
using TQor::Cloud::PublishResult;
using TQor::Cloud::TObjectContent;

namespace {

constexpr const char* kContent = "content";
constexpr int kFormatVersion = 19000;

std::optional<std::string> ExportContent(TProc& proc, const TProc::Progress& progress = {}) {
  const auto loading = proc.GetLibrary()->LockLoading();
  // Room for all of it at once: profiles can be large.
  constexpr std::size_t kHeader = 10'000;
  // The size only serves to reserve memory. Where it can't be had, as for a file that does not
  // exist, the export goes on without it.
  boost::system::error_code unknown;
  const auto size = fs::file_size(proc.GetFilePath("w"), unknown);
  std::string room;
  if (!unknown) room.reserve(size + kHeader);
  std::ostringstream content(std::move(room));
  if (proc.Load() != 0 || proc.Export(content, {}, progress) != 0) return std::nullopt;
  // On an rvalue stream str() hands over the buffer, so that a large profile is not copied once
  // more.
  return std::move(content).str();
}

// Hosts hear of the export between the beginning and the sending.
TProc::Progress ExportProgress(const TProc::CancelFunction& progress) {
  const TQor::Cloud::Publication<PublishResult>::Percents percents;
  return [report = TQor::Cloud::PartOf(progress, percents.begun, percents.taken)](int percent) {
    TQor::Cloud::IsStopped(report, percent);
  };
}

// What the library holds under that name now, also when another program has saved it. The caller has locked
// the loading of the library.
std::shared_ptr<TProc> FindPresent(TLibrary& library, std::string_view name) {
  const auto factory = library.GetProcFac();
  if (factory->HasOutsideChanges()) library.Synchronize();
  return factory->FindProc(name);
}

// Hosts and other programs may change a process while it is sent.
class Watch {
 public:
  explicit Watch(TProc& proc)
      : file_(proc.GetFilePath("w")),
        state_(GetFileState(file_)),
        changeNumber_(proc.GetLibrary()->GetChangeNumber()) {}

  // The file is compared first, as that is cheap and any difference settles it. The change number
  // belongs to the whole library, so a new one may come from something else entirely; only then is
  // the process exported again and compared with the bytes that were sent. An export that fails
  // equals nothing and counts as a change.
  bool IsSame(TProc& present, const TObjectContent& sent) const {
    if (GetFileState(file_) != state_) return false;
    return present.GetLibrary()->GetChangeNumber() == changeNumber_ ||
           ExportContent(present) == sent.streams.at(kContent);
  }

 private:
  fs::path file_;
  std::optional<FileState> state_;
  int changeNumber_;
};

// What to keep beside the process after it was sent.
TProc::CloudInfo RecordOf(const TProc::CloudInfo& published, bool isSame) {
  return isSame ? published : TQor::WithChangeNow(*published);
}

// Whether another program has published and noted changes after these.
bool IsLaterVersion(const TProc::CloudInfo& noted, const TProc::CloudInfo& published) {
  return noted && noted->nodeId == published->nodeId && noted->lastUploaded > published->lastUploaded;
}

// The engine that a strategy needs depends on whether its profiles are shared.
void SaveStrategiesAgain(const TLibrary& library, std::string_view process) {
  for (const std::string& name : ListStrategiesForProfile(library, process))
    if (!library.GetCloudStates().Get(name, 0, TQor::CloudMetaDataObjectKind::Strategy).IsCopy())
      UpdateStrategy(library, name, {});
}

}  // namespace

std::vector<Cloud::Property> TProc::GetCloudProperties() {
  const auto inks = GetInkInfo();
  const std::string& type = GetType();
  return {{"caseSensitiveName", GetName()},
          {"descriptiveName", GetGuiName()},
          {"versionNumber", kFormatVersion},
          {"inkSet", TQor::InkSetToName(GetInkSet(true))},
          {"inkList", TQor::MakeInkList(*GetLibrary(), inks)},
          {"measurementCondition", TQor::Cloud::NameOrUnknown(header_.meascondition)},
          {"illuminant", TQor::Cloud::IlluminantToCloudName(header_.illum)},
          {"format", IsICCProc() ? "icc" : "vanu"},
          {"profileType", type == "mon" ? "monitor" : type},
          {"isSpectral", IsSpectral()},
          {"numberOfInks", GetNrInks()},
          {"referencedInkBooks", TQor::MakeInkBookReferences(*GetLibrary(), inks)}};
}

// A process that is no copy from a repository has nothing to lag behind, so nobody is asked.
bool TProc::IsUpToDateWithCloud() {
  if (!IsCloudCache()) return true;
  const CloudInfo info = GetCloudInfo();
  return TQor::TCloudAPI(*GetLibrary())
      .IsColorObjectUpToDate({GetName(), TQor::Cloud::ColorObjectType::Profile, info->accountInfo}, info);
}

// Saves a copy under the same name, in place of the present process, with the given origin; null
// makes it a local one. Callers go on with the returned object, which has the new origin. Null is
// returned when copying or saving fails. The lock spans both steps.
std::shared_ptr<TProc> TProc::Move(CloudInfo origin) {
  const auto loading = GetLibrary()->LockLoading();
  const auto moved = Copy(GetName());
  if (!moved) return nullptr;
  moved->header_.supportsColourDatabase = header_.supportsColourDatabase;
  moved->SetCloudInfo(std::move(origin));
  return moved->Save(GetName(), true) == 0 ? moved : nullptr;
}

std::pair<PublishResult, std::string> TProc::PublishToCloud(const Cloud::BasicUbaInfo& account,
                                                            const CancelFunction& progress) {
  using enum PublishResult;
  if (IsCloudCache()) return {AlreadyCloudObject, {}};
  const auto factory = GetLibrary()->GetProcFac();
  if (!factory) return {LocalUpdateFailed, "Could not get proc factory"};
  // It could never be saved as a copy, and its name would be taken for good.
  if (!account.IsIncomplete() &&
      (IsReadOnly(CloudRights::ignored) || IsExistingNonDirectory(GetFilePath("r"))))
    return {LocalUpdateFailed, {}};

  const std::string name = GetName();
  // Empty until the content is taken; the callback that keeps the result relies on that having
  // happened. Both callbacks refer to locals of this method and must not outlive the call.
  std::optional<Watch> watch;
  TQor::Cloud::Publication<PublishResult> publication{
      .key = {name, TQor::Cloud::ColorObjectType::Profile, account}, .state = GetCloudStateIn(0)};
  publication.take = [&](TObjectContent& content, const CancelFunction& report) -> Outcome<PublishResult> {
    content.properties = GetCloudProperties();
    // Noted before the export, so that a change in the middle of it shows up as a difference
    // later.
    watch.emplace(*this);
    auto bytes = ExportContent(*this, ExportProgress(report));
    if (!bytes) return {Error, "Unable to get profile contents"};
    content.streams[kContent] = std::move(*bytes);
    return {Success, {}};
  };
  publication.keep = [&](const auto& published, const TObjectContent& sent) -> Outcome<PublishResult> {
    // Looked up again by name, since the process may have been replaced or removed during the
    // sending. The comparison is an argument of Move and so is done before Move saves, which would
    // itself alter the file.
    const auto present = FindPresent(*GetLibrary(), name);
    const auto copy =
        present ? present->Move(RecordOf(published.metaData, watch->IsSame(*present, sent))) : nullptr;
    if (!copy) return {LocalUpdateFailed, {}};
    copy->SetHasEditRights(true);
    // Comes after the move, because the choice of the engine depends on the process being shared
    // by now.
    SaveStrategiesAgain(*GetLibrary(), name);
    return {Success, {}};
  };
  return TQor::Cloud::Publish(TQor::TCloudAPI(*GetLibrary()), publication, progress);
}

std::pair<PublishChangesResult, std::string> TProc::PublishCloudProfileChanges(
    const CancelFunction& progress) {
  using enum PublishChangesResult;
  if (!IsCloudCache()) return {NotCloudObject, {}};
  // What is sent is what the library holds.
  if ((IsModified() || HasUnsavedData()) && Save(GetName(), true) != 0)
    return {RepositoryFailed, "Error saving profile"};

  const CloudInfo local = GetCloudInfo();
  const std::string name = GetName();
  const auto factory = GetLibrary()->GetProcFac();
  std::optional<Watch> watch;
  TQor::Cloud::Publication<PublishChangesResult> publication{
      .key = {name, TQor::Cloud::ColorObjectType::Profile, local->accountInfo}, .state = GetCloudState()};
  publication.take = [&](TObjectContent& content,
                         const CancelFunction& report) -> Outcome<PublishChangesResult> {
    // The first round runs in any case, and up to four more follow as long as other programs have
    // changed something. After the fifth the last export is used, even if there are changes again.
    constexpr int kMostTries = 5;
    const auto loading = GetLibrary()->LockLoading();
    std::optional<std::string> bytes;
    // Another program may save one between the reading of the header and that of the data.
    for (int tries = 0; tries == 0 || (tries < kMostTries && factory->HasOutsideChanges()); ++tries) {
      const auto present = FindPresent(*GetLibrary(), name);
      if (!present || !present->IsCloudCache()) break;
      content.properties = present->GetCloudProperties();
      // Each round replaces the watch, so that it belongs to the same process and moment as the
      // bytes that are finally sent.
      watch.emplace(*present);
      bytes = ExportContent(*present, ExportProgress(report));
    }
    if (!bytes) return {Error, "Unable to export profile contents"};
    content.streams[kContent] = std::move(*bytes);
    return {Success, {}};
  };
  publication.keep = [&](const auto& published, const TObjectContent& sent) -> Outcome<PublishChangesResult> {
    const auto loading = GetLibrary()->LockLoading();
    const auto present = FindPresent(*GetLibrary(), name);
    // Null when the process is gone or no longer a copy from a repository. Then there is no lock
    // either, and the result is RepositoryFailed.
    const auto place = present && present->IsCloudCache() ? present->GetRegistration() : nullptr;
    // No other program saves one between the comparison and the record.
    const auto lock = place ? place->Lock() : nullptr;
    // The newer record of another program must survive: writing the older one over it would set
    // the process back to an earlier upload.
    if (lock && IsLaterVersion(GetCloudState().GetRecord(), published.metaData)) return {Success, {}};
    // Without the lock nothing is compared. Changes of the place by other programs count as a
    // difference too, before the watch is asked.
    const bool isSame = lock && !place->HasChanged() && watch->IsSame(*present, sent);
    if (!lock || !GetCloudState().SetRecord(RecordOf(published.metaData, isSame)))
      return {RepositoryFailed, "Error saving profile"};
    return {Success, {}};
  };
  return TQor::Cloud::PublishChanges(TQor::TCloudAPI(*GetLibrary()), publication, *local, progress);
}

int TProc::ConvertCloudCacheToLocal() {
  // Move stands last because it is the step that writes: it runs only for a copy from a repository
  // that is not read-only.
  if (!IsCloudCache() || IsReadOnly(CloudRights::ignored) || !Move(nullptr)) return -1;
  SaveStrategiesAgain(*GetLibrary(), GetName());
  return 0;
}
