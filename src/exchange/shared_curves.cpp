/*
 * Handles the curves of one type in a library as a kind of shared object, with the name passed to
 * each call instead of being kept. Each method looks the curve up again through the factory, so
 * nothing here goes stale when a curve is written or removed in between. The base class decides
 * when to read, store or remove; the overrides supply the file, the properties and the cloud
 * state.
 */
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/download_data.h"
#include "curve/tcurvefactory.h"
#include "exchange/shared_kinds.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"

namespace TQor::Cloud {

namespace {

class SharedCurves final : public SharedKind {
 public:
  SharedCurves(TLibrary& library, ColorObjectType type)
      : SharedKind(library, type),
        curves_(library.GetCurveFactory()),
        kind_(CloudColorObjectTypeToCurveType(type)) {}

 private:
  std::optional<Local> Find(std::string_view name) const override {
    const auto curve = GetCurve(std::string(name));
    // Both checks are needed: the factory may return a curve that does not exist in the library,
    // and such a one counts as not found.
    if (!curve || !curves_->DoesCurveExist(curve->GetName(), kind_)) return std::nullopt;
    CloudState& state = curve->GetCloudState();
    // Carries the name as the curve spells it, which may differ from the one that was asked for.
    return Local{.name = curve->GetName(),
                 .state = state,
                 .copy = state.GetRecordOfCopy(),
                 .wasCopy = curve->IsUsedToBeCloud()};
  }
  std::string GetContentName() const override { return "curveResourceData"; }
  std::optional<std::string> Read(const std::string& name) const override {
    const auto curve = GetCurve(name);
    return curve ? ReadFile(curve->GetPathToCurveResource()) : std::nullopt;
  }
  std::vector<::Cloud::Property> Describe(const std::string& name, const VersionRecord*) const override {
    const auto curve = GetCurve(name);
    return curve ? curve->GetCloudProperties() : std::vector<::Cloud::Property>();
  }
  Outcome<DownloadResult> Store(const std::string& name, TColorObjectDownloadData& data,
                                bool isNew) const override {
    using enum CloudMetaDataObjectKind;
    const auto state = kind_ == CurveType::Reference ? ReferenceCurve : Curve;
    // The writing is left to StoreCopy as a callback. It captures the name and the data by
    // reference, so it must run before this call returns.
    return StoreCopy(GetLibrary().GetCloudStates().Get(name, 0, state), data, isNew, [&] {
      std::istringstream bytes(data.contentStreams.at(GetContentName()));
      // The mark of a former copy can be cleared only on the curve that the factory returns after
      // the write.
      return curves_->WriteCurveFromStream(name, kind_, bytes) && GetCurve(name)->SetUsedToBeCloud(false);
    });
  }
  bool RemoveLocal(const std::string& name) const override {
    // Refuses while a strategy or another curve uses it. Removal stands last in the chain, so
    // nothing is lost when an earlier condition fails.
    return ListStrategiesForCurve(GetLibrary(), name).empty() &&
           curves_->FindReferencingCurves(name, kind_).empty() && curves_->RemoveCurve(name, kind_);
  }

  VersionRecord::TopObjectType GetTopObjectType() const override {
    return VersionRecord::CurveTypeToTopObjectType(kind_);
  }
  bool FillVersionRecord(const std::string& name, VersionRecord& record) const override {
    const auto curve = GetCurve(name);
    return curve && curve->FillVersionRecord(record);
  }
  ProcReferences FindUsers(const std::string& name) const override {
    return {.strategies = ListStrategiesForCurve(GetLibrary(), name)};
  }

  TCurveFactory::CurvePtr GetCurve(const std::string& name) const {
    // Keeps an empty name away from the factory; callers get null as for an unknown curve.
    return name.empty() ? nullptr : curves_->GetCurve(name, kind_);
  }

  const std::shared_ptr<TCurveFactory> curves_;
  const CurveType kind_;
};

}  // namespace

std::unique_ptr<const SharedKind> MakeSharedCurves(TLibrary& library, ColorObjectType type) {
  return std::make_unique<SharedCurves>(library, type);
}

}  // namespace TQor::Cloud
