/*
 * Looks up the cloud state of a curve by its name and by whether it is a reference curve, and
 * keeps a marker file for curves that were copies of shared ones. Only the presence of the marker
 * counts, and it says nothing while the state is still a copy.
 */
#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/tcurve.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/text/names.h"

namespace TQor {

namespace {

constexpr int kCurves = 0;  // both areas have the same ones

}  // namespace

CloudState& TCurve::GetCloudState() const {
  using enum CloudMetaDataObjectKind;
  return GetLibrary()->GetCloudStates().Get(name_, kCurves, IsReference() ? ReferenceCurve : Curve);
}

std::string TCurve::GetCloudCreatorEmail() const {
  const auto record = GetCloudState().GetRecord();
  return record ? record->creator.email : std::string();
}

fs::path TCurve::GetUsedToBeCloudMarkerPath() const {
  const std::string folder = IsReference() ? "refdgc/UTBC/" : "UTBC/";
  return GetLibrary()->GetCurvePath(folder + TQor_EncodeIllegalCharacters(name_), "utbc");
}

bool TCurve::IsUsedToBeCloud() const {
  return IsExistingNonDirectory(GetUsedToBeCloudMarkerPath()) && !GetCloudState().IsCopy();
}

bool TCurve::SetUsedToBeCloud(bool used) {
  const fs::path marker = GetUsedToBeCloudMarkerPath();
  // A marker that is already gone counts as removed.
  if (!used) return !IsExistingNonDirectory(marker) || TLibrary::RemoveFile(marker);
  return SaveLibraryFile(marker, "1");
}

}  // namespace TQor
