#include <chrono>

#include "cloud/cloud_metadata.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tproc.h"
#include "process/tproc_registration.h"

namespace {

constexpr int kNewestSharedVersion = 26200;
constexpr int kWriteArea = 0, kReadArea = 1;

TQor::CloudMetaDataObjectKind KindOf(const TProc& proc) {
  using enum TQor::CloudMetaDataObjectKind;
  return proc.IsICCProc() ? ICCProcess : Process;
}

}  // namespace

TProc::CloudInfo TProc::GetCloudInfo() {
  if (header_.version > kNewestSharedVersion) return nullptr;
  const std::scoped_lock lock(cloudMutex_);
  if (cloudInfoLoaded_) return cloudInfo_;
  cloudInfoLoaded_ = true;
  const auto& registration = GetRegistration();
  for (const int area : {kReadArea, kWriteArea}) {
    if (registration && registration->IsReadOnly() != (area == kReadArea)) continue;
    cloudInfo_ = TQor::LoadCloudMetaData(*GetLibrary(), GetName(), area, KindOf(*this));
    if (!cloudInfo_) continue;
    hasEditRights_ = false;
    break;
  }
  return cloudInfo_;
}

void TProc::SetCloudInfo(CloudInfo info) {
  const std::scoped_lock lock(cloudMutex_);
  cloudInfo_ = std::move(info);
  cloudInfoLoaded_ = true;
}

bool TProc::SaveCloudMetadata() {
  return !IsCloudCache() ||
         TQor::SaveCloudMetaData(*GetCloudInfo(), *GetLibrary(), GetName(), kWriteArea, KindOf(*this));
}

void TProc::RemoveCloudMetadata() const {
  TQor::RemoveCloudMetaData(*GetLibrary(), GetName(), kWriteArea, KindOf(*this));
}

bool TProc::IsCloudCache() {
  const CloudInfo info = GetCloudInfo();
  return info && !info->nodeId.empty();
}

bool TProc::IsUsedToBeCloud() {
  const auto& registration = GetRegistration();
  if (!registration) return usedToBeCloud_;
  return EqualsCi(registration->GetSubFolder(), "cloudproc") && !IsCloudCache();
}

bool TProc::IsReadOnly(CloudRights rights) {
  if (const auto& registration = GetRegistration(); registration && registration->IsReadOnly()) return true;
  if (rights == CloudRights::ignored) return false;
  return IsCloudCache() ? !hasEditRights_ : IsUsedToBeCloud();
}

bool TProc::SetHasEditRights(bool rights) {
  if (!IsCloudCache()) return false;
  hasEditRights_ = rights;
  return true;
}

void TProc::SetEdited(bool isEdited) {
  Put(&ProcHeader::isEdited, isEdited);
  if (!IsCloudCache()) return;
  using std::chrono::milliseconds;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  SetCloudInfo(std::make_shared<const TQor::TCloudColorObjectMetaData>(
      GetCloudInfo()->WithLocalModificationDate(std::chrono::duration_cast<milliseconds>(now).count())));
}
