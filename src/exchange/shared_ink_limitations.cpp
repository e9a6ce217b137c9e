/*
 * Supplies what SharedKind needs to publish and download ink limitations: lookup, bytes,
 * description, storing and removal. No limitation is held between calls; Find and Describe ask the
 * TInkLimitFac again by name, so a repeated call can notice what has changed. The cloud state of a
 * limitation is reached through StateOf, for looking up as well as for storing.
 */
#include <cmath>
#include <nlohmann/json.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "cloud/object_reference.h"
#include "exchange/shared_kinds.h"
#include "inklimit/tinklimitfac.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"

using nlohmann::json;

namespace TQor::Cloud {

namespace {

constexpr int kFormatVersion = 26100;

json SingleLimitsOf(const TInkLimitation& limitation) {
  json limits = json::array();
  const auto inks = GetInkSetInksInInkSet(limitation.GetInkSet());
  const auto values = limitation.GetStepValues(TInkLimit::Step::SingleInks);
  // Fewer values than inks can't be paired by position, so 5 inks with 4 values give an empty
  // array. Surplus values are ignored.
  if (values.size() < inks.size()) return limits;
  for (std::size_t i = 0; i < inks.size(); ++i)
    limits.push_back({{"inkName", GetInkNameFromInkSetInk(inks[i])}, {"inkLimitValue", values[i]}});
  return limits;
}

class SharedInkLimitations final : public SharedKind {
 public:
  explicit SharedInkLimitations(TLibrary& library)
      : SharedKind(library, ColorObjectType::InkLimitation), store_(library.GetInkLimitFac()) {}

 private:
  std::optional<Local> Find(std::string_view name) const override {
    const auto limitation = store_->GetInkLimitation(name);
    if (!limitation) return std::nullopt;
    // The state is looked up under the name that the limitation itself gives, and that name is
    // also what the general steps go on with.
    CloudState& state = StateOf(limitation->GetName());
    // Publish refuses a limitation with isShipped set, before it takes the publishing lock.
    return Local{.name = limitation->GetName(),
                 .state = state,
                 .copy = state.GetRecordOfCopy(),
                 .isShipped = store_->IsReadOnly(name)};
  }
  std::optional<std::string> Read(const std::string& name) const override { return store_->ReadBytes(name); }
  std::vector<::Cloud::Property> Describe(const std::string& name, const VersionRecord*) const override {
    const auto limitation = store_->GetInkLimitation(name);
    // The limitation may have gone since Find. Take reads the bytes after this and fails if there
    // are none.
    if (!limitation) return {};
    const InkSet inkSet = limitation->GetInkSet();
    const auto inks = inkSet == InkSet::Unknown ? std::vector<InkInfo>() : GetInksInInkSet(inkSet);
    std::vector<::Cloud::Property> description{
        {"caseSensitiveName", name},
        {"descriptiveName", Ostrel::ToUTF8String(fs::path(name).stem())},
        {"versionNumber", kFormatVersion},
        {"inkSet", InkSetToName(inkSet)},
        {"inkList", MakeInkList(GetLibrary(), inks)},
        {"referencedInkBooks", MakeInkBookReferences(GetLibrary(), inks)},
        {"desiredTotalInkLimit", limitation->GetDesiredTotalInkLimit()},
        {"actualTotalInkLimit", std::lround(limitation->GetActualTotalInkLimit())},
        {"singleInkLimits", SingleLimitsOf(*limitation)},
        {"whiteInkLimit", limitation->GetWhiteInkLimit()}};
    if (limitation->HasSecondariesInkLimit())
      description.push_back({"secondariesInkLimit", limitation->GetSecondariesInkLimit()});
    return description;
  }
  Outcome<DownloadResult> Store(const std::string& name, TColorObjectDownloadData& data,
                                bool isNew) const override {
    // StoreCopy decides whether the record or the file is written first, so the writing is passed
    // as a function. It is called before StoreCopy returns, which keeps the captured references
    // valid. TakeOver has already checked that the content stream is there, so at() finds it.
    return StoreCopy(StateOf(name), data, isNew, [&] {
      std::istringstream bytes(data.contentStreams.at(GetContentName()));
      return store_->WriteInkLimitationFromStream(name, bytes);
    });
  }
  bool RemoveLocal(const std::string& name) const override { return store_->RemoveInkLimitation(name); }

  // Area 0 is used for read-only limitations as well, so Find and Store reach the same state for a
  // name.
  CloudState& StateOf(std::string_view name) const {
    return GetLibrary().GetCloudStates().Get(name, 0, CloudMetaDataObjectKind::InkLimitation);
  }

  const std::shared_ptr<TInkLimitFac> store_;
};

}  // namespace

std::unique_ptr<const SharedKind> MakeSharedInkLimitations(TLibrary& library) {
  return std::make_unique<SharedInkLimitations>(library);
}

}  // namespace TQor::Cloud
