#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"

namespace {

constexpr int kNewestSharedVersion = 26200;
constexpr int kWriteArea = 0, kReadArea = 1;
constexpr std::string_view kFolderOfCopies = "cloudproc";

}  // namespace

TQor::CloudState& TProc::GetCloudState() {
  if (const auto& registration = GetRegistration())
    return GetCloudStateIn(registration->IsReadOnly() ? kReadArea : kWriteArea);
  TQor::CloudState& shipped = GetCloudStateIn(kReadArea);
  return shipped.GetRecord() ? shipped : GetCloudStateIn(kWriteArea);
}

TQor::CloudState& TProc::GetCloudStateIn(int area) {
  using enum TQor::CloudMetaDataObjectKind;
  return GetLibrary()->GetCloudStates().Get(GetName(), area, IsICCProc() ? ICCProcess : Process);
}

TProc::CloudInfo TProc::GetCloudInfo() {
  if (header_.version > kNewestSharedVersion) return nullptr;
  {
    const std::scoped_lock lock(cloudMutex_);
    if (newCloudInfo_) return *newCloudInfo_;
  }
  const auto& registration = GetRegistration();
  const bool mayBeCopy = !registration || EqualsCi(registration->GetSubFolder(), kFolderOfCopies);
  return mayBeCopy ? GetCloudState().GetRecord() : nullptr;
}

void TProc::SetCloudInfo(CloudInfo info) {
  const std::scoped_lock lock(cloudMutex_);
  newCloudInfo_ = std::move(info);
}

void TProc::ForgetNewCloudInfo() {
  const std::scoped_lock lock(cloudMutex_);
  newCloudInfo_.reset();
}

bool TProc::MayReplaceShared(std::string_view name) {
  {
    const std::scoped_lock lock(cloudMutex_);
    if (newCloudInfo_) return true;  // as the repository has it
  }
  using enum TQor::CloudMetaDataObjectKind;
  return GetLibrary()->GetCloudStates().Get(name, kWriteArea, IsICCProc() ? ICCProcess : Process).MayEdit();
}

TProc::CloudInfo TProc::GetCloudInfoToSave() {
  if (!IsCloudCache()) return nullptr;
  const CloudInfo info = GetCloudInfo();
  const bool isChanged = IsModified() || HasUnsavedData() || !IsDatabaseProc();
  {
    const std::scoped_lock lock(cloudMutex_);
    if (newCloudInfo_ || !isChanged) return info;
  }
  return TQor::WithChangeNow(*info);
}

bool TProc::Flush() { return (!IsModified() && !HasUnsavedData()) || Save(GetName(), true) == 0; }

std::shared_ptr<TProc> TProc::Move(CloudInfo origin) {
  const auto loading = GetLibrary()->LockLoading();
  const auto moved = Copy(GetName());
  if (!moved) return nullptr;
  moved->header_.supportsColourDatabase = header_.supportsColourDatabase;
  moved->SetCloudInfo(std::move(origin));
  return moved->Save(GetName(), true) == 0 ? moved : nullptr;
}

void TProc::RemoveCloudMetadata() { GetCloudStateIn(kWriteArea).SetRecord({}); }

bool TProc::IsCloudCache() {
  const CloudInfo info = GetCloudInfo();
  return info && !info->nodeId.empty();
}

bool TProc::IsUsedToBeCloud() {
  const auto& registration = GetRegistration();
  if (!registration) return usedToBeCloud_;
  return EqualsCi(registration->GetSubFolder(), kFolderOfCopies) && !IsCloudCache();
}

bool TProc::IsReadOnly(CloudRights rights) {
  if (const auto& registration = GetRegistration(); registration && registration->IsReadOnly()) return true;
  if (rights == CloudRights::ignored) return false;
  return IsCloudCache() ? !GetCloudState().GetEditRights().value_or(false) : IsUsedToBeCloud();
}

bool TProc::SetHasEditRights(bool rights) {
  if (!IsCloudCache()) return false;
  GetCloudState().SetEditRights(rights);
  return true;
}

void TProc::SetEdited(bool isEdited) {
  Put(&ProcHeader::isEdited, isEdited);
  if (IsCloudCache()) GetCloudState().MarkChanged();
}
