/*
 * Presents one curve of a library as a shared object that can be described, published, downloaded
 * and removed. The base class runs these procedures and calls the overrides here for what is
 * special to curves: the file, the cloud state and the factory that stores them. MakeSharedCurve
 * looks the curve up once, and the object keeps that result, so a curve stored later has to be
 * fetched from the factory again.
 */
#include <sstream>

#include "cloud/download_data.h"
#include "curve/tcurvefactory.h"
#include "exchange/shared_object.h"
#include "library/tlibrary.h"
#include "platform/cloud/values.h"

namespace TQor::Cloud {

namespace {

class SharedCurve final : public SharedObject {
 public:
  SharedCurve(const Library& library, std::string_view name, CurveType type, TCurveFactory::CurvePtr curve)
      : SharedObject(library, CurveTypeToCloudColorObjectType(type), name,
                     curve ? std::optional(curve->GetName()) : std::nullopt),
        curves_(library->GetCurveFactory()),
        curveType_(type),
        curve_(std::move(curve)) {}

  std::int64_t GetDate() const override { return curve_->GetModifiedDate(); }
  std::optional<std::string> GetContentHash() const override { return HashOf(*curve_); }
  // Local changes have two sources, the comparison of the base class and the mark in the cloud
  // state; either is enough.
  Origin GetOrigin() const override {
    return {.isCopy = GetState().IsCopy(),
            .hasLocalChanges = HasLocalChanges() || GetState().IsChangedHere(),
            .wasCopy = curve_->IsUsedToBeCloud(),
            .isProtected = !GetState().MayEdit()};
  }
  std::vector<ObjectUser> GetUsers() const override {
    std::vector<ObjectUser> users;
    // Strategies are searched by the file name of the curve, so a name given without extension is
    // completed first.
    const std::string file = Mavel::FileNameOf(GetName(), Mavel::kDotGainType);
    // Strategies are not searched for a reference curve; the other curves that refer to it are
    // still listed below.
    if (curveType_ != CurveType::Reference)
      users = UsersOf(ReferencedObjectType::Strategy, ListStrategiesForCurve(*GetLibrary(), file));
    for (const auto& [user, type] : curves_->FindReferencingCurves(GetName(), curveType_))
      users.push_back({CurveTypeToReferencedObjectType(type), user});
    return users;
  }
  bool Write(std::ostream& out, const std::vector<std::string>&) const override {
    return curve_->WriteResourceContent(out);
  }

 private:
  CloudState& GetState() const override {
    using enum CloudMetaDataObjectKind;
    // The kind is part of the key of the state, so a reference curve and another curve of the same
    // name do not share one.
    const auto kind = curveType_ == CurveType::Reference ? ReferenceCurve : Curve;
    return GetLibrary()->GetCloudStates().Get(GetName(), 0, kind);
  }
  std::string GetContentName() const override { return "curveResourceData"; }
  std::optional<std::string> Read() const override { return ReadFile(curve_->GetPathToCurveResource()); }
  std::vector<::Cloud::Property> GetProperties(const VersionRecord*) const override {
    return curve_->GetCloudProperties();
  }
  bool StoreFile(const TColorObjectDownloadData& data) const override {
    std::istringstream bytes(data.contentStreams.at(GetContentName()));
    // Fetches the curve anew, because curve_ is the one from before the download and is null for a
    // curve that was not here. The mark of a former copy is cleared only after the file has been
    // written.
    return curves_->WriteCurveFromStream(GetName(), curveType_, bytes, TCurveFactory::Sender::repository) &&
           curves_->GetCurve(GetName(), curveType_)->SetUsedToBeCloud(false);
  }
  bool SetCopy(const Record& record) const override {
    // The curve loses its mark of a former copy only once the base class has accepted the record.
    return SharedObject::SetCopy(record) && curve_->SetUsedToBeCloud(false);
  }
  bool RemoveLocal() override { return curves_->RemoveCurve(GetName(), curveType_); }

  VersionRecord::TopObjectType GetTopObjectType() const override {
    return VersionRecord::CurveTypeToTopObjectType(curveType_);
  }
  std::string FillVersionRecord(VersionRecord& record) const override {
    return curve_->FillVersionRecord(record);
  }

  const std::shared_ptr<TCurveFactory> curves_;
  const CurveType curveType_;
  // Null when the factory found no curve. Methods such as GetDate and Write dereference it, so
  // they are for curves that exist.
  const TCurveFactory::CurvePtr curve_;
};

}  // namespace

std::unique_ptr<SharedObject> MakeSharedCurve(const SharedObject::Library& library, std::string_view name,
                                              CurveType type) {
  const auto curves = library->GetCurveFactory();
  // An empty name does not reach the factory and gives an object without a curve.
  auto curve = name.empty() ? nullptr : curves->GetCurve(std::string(name), type);
  // Curves are called what they were asked for by; repositories learn how the file spells it.
  if (const fs::path file = curve ? curve->GetPathToCurveResource() : fs::path();
      IsExistingNonDirectory(file))
    curve = curves->GetCurve(Ostrel::ToUTF8String(file.filename()), type);
  return std::make_unique<SharedCurve>(library, name, type, std::move(curve));
}

}  // namespace TQor::Cloud
