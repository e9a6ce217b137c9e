/*
 * Keeps a process in step with its record in the cloud. A record that was set but not yet saved
 * lies in newCloudInfo_ under cloudMutex_ and goes before the stored one, which is looked up by
 * name and area in the library's cloud states. From these two follow whether the process counts as
 * a shared copy, whether it may be edited, and which record a save writes.
 */
#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"

namespace {

constexpr int kNewestSharedVersion = 26200;
constexpr int kWriteArea = 0, kReadArea = 1;
constexpr std::string_view kFolderOfCopies = "cloudproc";

}  // namespace

TQor::CloudState& TProc::GetCloudState() {
  if (const auto& registration = GetRegistration())
    return GetCloudStateOf(GetName(), registration->IsReadOnly() ? kReadArea : kWriteArea);
  // An unlisted process takes the read-only area only if a record is there, and otherwise the
  // writable one.
  TQor::CloudState& shipped = GetCloudStateOf(GetName(), kReadArea);
  return shipped.GetRecord() ? shipped : GetCloudStateOf(GetName(), kWriteArea);
}

// A measured press can take the place of a profile, and the other way round: the record stays where it is.
TQor::CloudState& TProc::GetCloudStateOf(std::string_view name, int area) {
  using enum TQor::CloudMetaDataObjectKind;
  auto& states = GetLibrary()->GetCloudStates();
  TQor::CloudState& own = states.Get(name, area, IsICCProc() ? ICCProcess : Process);
  TQor::CloudState& other = states.Get(name, area, IsICCProc() ? Process : ICCProcess);
  return !own.GetRecord() && other.GetRecord() ? other : own;
}

TProc::CloudInfo TProc::GetCloudInfo() {
  if (header_.version > kNewestSharedVersion) return nullptr;
  // The optional can hold a null record, and that too goes before whatever is stored.
  if (const auto unsaved = GetNewCloudInfo()) return *unsaved;
  const auto& registration = GetRegistration();
  const bool mayBeCopy = !registration || EqualsCi(registration->GetSubFolder(), kFolderOfCopies);
  return mayBeCopy ? GetCloudState().GetRecordOfCopy() : nullptr;
}

void TProc::SetCloudInfo(CloudInfo info) {
  const std::scoped_lock lock(cloudMutex_);
  newCloudInfo_ = std::move(info);
}

std::optional<TProc::CloudInfo> TProc::GetNewCloudInfo() {
  const std::scoped_lock lock(cloudMutex_);
  return newCloudInfo_;
}

void TProc::ForgetNewCloudInfo() {
  const std::scoped_lock lock(cloudMutex_);
  newCloudInfo_.reset();
}

bool TProc::MayReplaceShared(std::string_view name) {
  // A record that waits to be saved lets the save pass without a look at the rights.
  const bool isAsInRepository = GetNewCloudInfo().has_value();
  if (isAsInRepository || GetCloudStateOf(name, kWriteArea).MayEdit()) return true;
  error_mess_fl("TProc::Save : The process " + std::string(name) + ' ' + TQor::kMayNotEdit);
  return false;
}

bool TProc::NoteEdits() {
  if (!hasEdits_) return true;
  if (IsUsedToBeCloud()) return GetCloudState().MarkChangedHere();
  return !IsCloudCache() || (MayReplaceShared(GetName()) && GetCloudState().MarkChanged());
}

TProc::CloudInfo TProc::GetCloudInfoToSave() {
  const CloudInfo info = GetCloudInfo();
  if (!info && hasEdits_ && IsUsedToBeCloud()) return GetCloudState().GetRecordOfChangeHere();
  if (!info) return nullptr;
  const bool isChanged = IsModified() || HasUnsavedData() || !IsDatabaseProc();
  // An unsaved record is written as it was given. A stored one is marked with a new change only if
  // the process differs from what is stored.
  return GetNewCloudInfo() || !isChanged ? info : TQor::WithChangeNow(*info);
}

bool TProc::Flush() { return (!IsModified() && !HasUnsavedData()) || Save(GetName(), true) == 0; }

std::shared_ptr<TProc> TProc::Move(CloudInfo origin) {
  const auto loading = GetLibrary()->LockLoading();
  const auto moved = Copy(GetName());
  if (!moved) return nullptr;
  // Copy takes this mark off, so it has to be carried over by hand before the save.
  moved->header_.supportsColourDatabase = header_.supportsColourDatabase;
  moved->SetCloudInfo(std::move(origin));
  return moved->Save(GetName(), true) == 0 ? moved : nullptr;
}

void TProc::RemoveCloudMetadata() { GetCloudStateOf(GetName(), kWriteArea).SetRecord({}); }

bool TProc::IsCloudCache() { return GetCloudInfo() != nullptr; }

bool TProc::IsUsedToBeCloud() {
  const auto& registration = GetRegistration();
  // Without a registration there is no folder to judge by, so the flag answers.
  if (!registration) return usedToBeCloud_;
  return EqualsCi(registration->GetSubFolder(), kFolderOfCopies) && !IsCloudCache();
}

bool TProc::IsReadOnly(CloudRights rights) {
  if (const auto& registration = GetRegistration(); registration && registration->IsReadOnly()) return true;
  if (rights == CloudRights::ignored) return false;
  return IsCloudCache() ? !GetCloudState().HasEditRights() : IsUsedToBeCloud();
}

void TProc::SetEdited(bool isEdited) {
  Put(&ProcHeader::isEdited, isEdited);
  if (IsCloudCache()) GetCloudState().MarkChanged();
}
