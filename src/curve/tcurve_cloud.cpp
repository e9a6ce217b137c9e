#include <boost/filesystem/operations.hpp>
#include <utility>

#include "cloud/cloud_metadata.h"
#include "curve/tcurve.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/names.h"

namespace TQor {

namespace {

constexpr int kCurves = 0;  // both areas have the same ones

CloudMetaDataObjectKind KindOf(const TCurve& curve) {
  using enum CloudMetaDataObjectKind;
  return curve.GetType() == CurveType::Reference ? ReferenceCurve : Curve;
}

}  // namespace

TCurve::CloudMetaData TCurve::GetCloudMetaData() {
  const auto lock = GetLibrary()->LockLoading();
  if (!std::exchange(hasLookedForMetaData_, true))
    cloudMetaData_ = LoadCloudMetaData(*GetLibrary(), name_, kCurves, KindOf(*this));
  return cloudMetaData_;
}

void TCurve::SetCloudMetaData(CloudMetaData record) {
  const auto lock = GetLibrary()->LockLoading();
  cloudMetaData_ = std::move(record);
  hasLookedForMetaData_ = true;
}

bool TCurve::IsCloudCache() {
  const CloudMetaData record = GetCloudMetaData();
  return record && !record->nodeId.empty();
}

bool TCurve::HasLocalChanges() {
  const CloudMetaData record = GetCloudMetaData();
  return record && record->HasLocalChanges();
}

std::string TCurve::GetCloudCreatorEmail() {
  const CloudMetaData record = GetCloudMetaData();
  return record ? record->creator.email : std::string();
}

bool TCurve::SaveCloudMetaData() {
  return !IsCloudCache() ||
         TQor::SaveCloudMetaData(*GetCloudMetaData(), *GetLibrary(), name_, kCurves, KindOf(*this));
}

bool TCurve::RemoveCloudMetaData() {
  if (!IsCloudCache()) return true;
  TQor::RemoveCloudMetaData(*GetLibrary(), name_, kCurves, KindOf(*this));
  SetCloudMetaData(LoadCloudMetaData(*GetLibrary(), name_, kCurves, KindOf(*this)));
  return !GetCloudMetaData();
}

bool TCurve::UpdateCloudMetaData() {
  const auto lock = GetLibrary()->LockLoading();
  const CloudMetaData record = GetCloudMetaData();
  if (!record) return true;
  SetCloudMetaData(std::make_shared<const TCloudColorObjectMetaData>(
      record->WithLocalModificationDate(GetModifiedDate() * 1000)));
  return SaveCloudMetaData();
}

bool TCurve::GetHasCloudEditRights() {
  const auto lock = GetLibrary()->LockLoading();
  return !IsCloudCache() || hasEditRights_;
}

bool TCurve::SetHasEditRights(bool rights) {
  const auto lock = GetLibrary()->LockLoading();
  if (!IsCloudCache()) return false;
  hasEditRights_ = rights;
  return true;
}

fs::path TCurve::GetUsedToBeCloudMarkerPath() const {
  const std::string folder = IsReference() ? "refdgc/UTBC/" : "UTBC/";
  return GetLibrary()->GetCurvePath(folder + TQor_EncodeIllegalCharacters(name_), "utbc");
}

bool TCurve::IsUsedToBeCloud() const { return IsExistingNonDirectory(GetUsedToBeCloudMarkerPath()); }

bool TCurve::SetUsedToBeCloud(bool used) {
  const fs::path marker = GetUsedToBeCloudMarkerPath();
  if (!used) return !IsExistingNonDirectory(marker) || TLibrary::RemoveFile(marker);
  boost::system::error_code ignored;
  fs::create_directories(marker.parent_path(), ignored);
  return SaveFile(marker, "1");
}

}  // namespace TQor
