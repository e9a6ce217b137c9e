/*
 * Presents one ink limitation as a SharedObject: its description and bytes for the repository, and
 * the storing and removing of its file. The limitation is looked up once, by the function at the
 * end, and kept for the description. Bytes, read-only state and file operations go to the
 * TInkLimitFac of the library by name each time.
 */
#include <cmath>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "exchange/shared_object.h"
#include "inklimit/tinklimitfac.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

constexpr int kFormatVersion = 26100;

// Inks and values are paired by position. With 4 inks and 3 values the result is an empty array,
// not a partial list; with 4 inks and 5 values the fifth value is ignored.
json SingleLimitsOf(const TInkLimitation& limitation) {
  json limits = json::array();
  const auto inks = GetInkSetInksInInkSet(limitation.GetInkSet());
  const auto values = limitation.GetStepValues(TInkLimit::Step::SingleInks);
  if (values.size() < inks.size()) return limits;
  for (std::size_t i = 0; i < inks.size(); ++i)
    limits.push_back({{"inkName", GetInkNameFromInkSetInk(inks[i])}, {"inkLimitValue", values[i]}});
  return limits;
}

class SharedInkLimitation final : public SharedObject {
 public:
  // The base class reads the name of the limitation before the pointer is moved into the last
  // member. A null limitation is passed on as a missing name.
  SharedInkLimitation(const Library& library, std::string_view name, TInkLimitFac::InkLimitation limitation)
      : SharedObject(library, ColorObjectType::InkLimitation, name,
                     limitation ? std::optional(limitation->GetName()) : std::nullopt),
        store_(library->GetInkLimitFac()),
        limitation_(std::move(limitation)) {}

 private:
  CloudState& GetState() const override {
    // A read-only limitation keeps its cloud state in area 1 and another in area 0, so the two
    // don't share a record under one name.
    const int area = IsShipped() ? 1 : 0;
    return GetLibrary()->GetCloudStates().Get(GetName(), area, CloudMetaDataObjectKind::InkLimitation);
  }
  bool IsShipped() const override { return store_->IsReadOnly(GetName()); }
  std::optional<std::string> Read() const override { return store_->ReadBytes(GetName()); }
  std::vector<::Cloud::Property> GetProperties(const VersionRecord*) const override {
    // Needs a limitation that was found, because the pointer is used without a check. An unknown
    // ink set leads to empty inks, from which the ink list and book references are then made. The
    // actual total is rounded to a whole number, so 287.5 is sent as 288.
    const InkSet inkSet = limitation_->GetInkSet();
    const auto inks = inkSet == InkSet::Unknown ? std::vector<InkInfo>() : GetInksInInkSet(inkSet);
    std::vector<::Cloud::Property> description{
        {"caseSensitiveName", GetName()},
        {"descriptiveName", Ostrel::ToUTF8String(fs::path(GetName()).stem())},
        {"versionNumber", kFormatVersion},
        {"inkSet", InkSetToName(inkSet)},
        {"inkList", MakeInkList(*GetLibrary(), inks)},
        {"referencedInkBooks", MakeInkBookReferences(*GetLibrary(), inks)},
        {"desiredTotalInkLimit", limitation_->GetDesiredTotalInkLimit()},
        {"actualTotalInkLimit", std::lround(limitation_->GetActualTotalInkLimit())},
        {"singleInkLimits", SingleLimitsOf(*limitation_)},
        {"whiteInkLimit", limitation_->GetWhiteInkLimit()}};
    if (limitation_->HasSecondariesInkLimit())
      description.push_back({"secondariesInkLimit", limitation_->GetSecondariesInkLimit()});
    return description;
  }
  bool StoreFile(const TColorObjectDownloadData& data) const override {
    // at() throws if the stream is missing, so the caller has to make sure that it is there.
    std::istringstream bytes(data.contentStreams.at(GetContentName()));
    return store_->WriteInkLimitationFromStream(GetName(), bytes);
  }
  bool RemoveLocal() override { return store_->RemoveInkLimitation(GetName()); }

  const std::shared_ptr<TInkLimitFac> store_;
  // StoreFile doesn't renew this pointer.
  const TInkLimitFac::InkLimitation limitation_;
};

}  // namespace

std::unique_ptr<SharedObject> MakeSharedInkLimitation(const SharedObject::Library& library,
                                                      std::string_view name) {
  return std::make_unique<SharedInkLimitation>(library, name,
                                               library->GetInkLimitFac()->GetInkLimitation(name));
}

}  // namespace TQor::Cloud
