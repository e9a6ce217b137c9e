#include "cloud/object_reference.h"

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"

namespace TQor {

namespace {

using Record = std::shared_ptr<const TCloudColorObjectMetaData>;

// Shipped objects hide those in the writable area.
Record FindRecord(const TLibrary& library, std::string_view name, CloudMetaDataObjectKind kind) {
  CloudStates& states = library.GetCloudStates();
  const Record shipped = states.Get(name, 1, kind).GetRecord();
  return shipped ? shipped : states.Get(name, 0, kind).GetRecord();
}

}  // namespace

Record GetCachedCloudMetaData(const TLibrary& library, std::string_view name, Cloud::ColorObjectType type) {
  using enum Cloud::ColorObjectType;
  switch (type) {
    case InkBook: {
      const auto inks = library.GetInkDatabase();
      const bool isCopy = inks && inks->GetTypeOfBook(name) == InkBookType::Cloud;
      return isCopy ? FindRecord(library, name, CloudMetaDataObjectKind::InkBook) : nullptr;
    }
    case Profile: {
      const auto processes = library.GetProcFac();
      const auto process = processes ? processes->FindProc(name) : nullptr;
      return process ? process->GetCloudInfo() : nullptr;
    }
    case Strategy:
      return FindRecord(library, name, CloudMetaDataObjectKind::Strategy);
    case InkLimitation:
      return FindRecord(library, name, CloudMetaDataObjectKind::InkLimitation);
    case DotGainCurve:
    case CurveStrategy:
    case CalvoraCurveSet:
      return FindRecord(library, name, CloudMetaDataObjectKind::Curve);
    case ReferenceCurve:
      return FindRecord(library, name, CloudMetaDataObjectKind::ReferenceCurve);
    default:
      return nullptr;
  }
}

}  // namespace TQor
