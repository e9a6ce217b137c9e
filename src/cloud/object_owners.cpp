#include "cloud/object_owners.h"

#include "cloud/tscreen.h"
#include "curve/tcurvefactory.h"
#include "ink/database/tinkdatabase.h"
#include "inklimit/tinklimitfac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

namespace TQor::Cloud {

namespace {

using Download = std::pair<DownloadResult, std::string>;
using Publication = std::pair<PublishResult, std::string>;
using ChangesPublication = std::pair<PublishChangesResult, std::string>;

template <class Store>
class OwnerOf : public ObjectOwner {
 public:
  explicit OwnerOf(std::shared_ptr<Store> store) : store_(std::move(store)) {}

 protected:
  const std::shared_ptr<Store> store_;
};

class InkBooks : public OwnerOf<TInkDatabase> {
 public:
  using OwnerOf::OwnerOf;

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudBookHasLocalChanges(name);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->CachedCloudBookSetHasEditRights(name, rights);
  }
  bool IsUpToDate(const std::string& name) const override { return store_->BookIsUpToDateWithCloud(name); }
  Download DownloadNew(const Key& key, const TDownloadOptions&, const Progress& progress) const override {
    return store_->DownloadBookFromCloud(key.name, key.accountInfo, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    return store_->DownloadChangedCloudContent(name, options, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return store_->PublishBookToCloud(key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return store_->PublishCloudInkBookChanges(name, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return store_->RemoveCloudBook(key, nodeId, mode);
  }
};

class Profiles : public OwnerOf<TProcFac> {
 public:
  using OwnerOf::OwnerOf;

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudProfileHasLocalChanges(name);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->CachedCloudProfileSetHasEditRights(name, rights);
  }
  bool IsUpToDate(const std::string& name) const override {
    return store_->CachedCloudProfileIsUpToDateWithCloud(name);
  }
  Download DownloadNew(const Key& key, const TDownloadOptions&, const Progress& progress) const override {
    return store_->DownloadProfileFromCloud(key, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    return store_->DownloadProfileChangesFromCloud(name, options, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return store_->PublishProfileToCloud(key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return store_->PublishCloudProfileChanges(name, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return store_->RemoveProfileFromCloud(key, nodeId, mode);
  }
};

class Strategies : public OwnerOf<TColTransfFac> {
 public:
  using OwnerOf::OwnerOf;

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudStrategyHasLocalChanges(name);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->CachedCloudStrategySetHasEditRights(name, rights);
  }
  bool IsUpToDate(const std::string& name) const override {
    return store_->CachedCloudStrategyIsUpToDateWithCloud(name);
  }
  Download DownloadNew(const Key& key, const TDownloadOptions& options,
                       const Progress& progress) const override {
    return store_->DownloadColorObjectFromCloud(key, options, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    return store_->DownloadChangedCloudContent(name, options, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return store_->PublishStrategyToCloud(key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return store_->PublishCloudStrategyChanges(name, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return store_->RemoveFromCloud(key, nodeId, mode);
  }
};

class InkLimitations : public OwnerOf<TInkLimitFac> {
 public:
  using OwnerOf::OwnerOf;

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudInkLimitationHasLocalChanges(name);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->SetCachedCloudInkLimitationHasEditRights(name, rights);
  }
  bool IsUpToDate(const std::string& name) const override {
    return store_->CachedCloudInkLimitationIsUpToDateWithCloud(name);
  }
  Download DownloadNew(const Key& key, const TDownloadOptions&, const Progress& progress) const override {
    return store_->DownloadInkLimitationFromCloud(key, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions&,
                           const Progress& progress) const override {
    return store_->DownloadInkLimitationChangesFromCloud(name, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return store_->PublishInkLimitationToCloud(key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return store_->PublishCloudInkLimitationChanges(name, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return store_->RemoveInkLimitationFromCloud(key, nodeId, mode);
  }
};

class Curves : public OwnerOf<TCurveFactory> {
 public:
  Curves(std::shared_ptr<TCurveFactory> store, CurveType type) : OwnerOf(std::move(store)), type_(type) {}

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudCurveHasLocalChanges(name, type_);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->CachedCloudCurveSetHasEditRights(name, type_, rights);
  }
  bool IsUpToDate(const std::string& name) const override { return store_->IsUpToDateWithCloud(name, type_); }
  Download DownloadNew(const Key& key, const TDownloadOptions& options,
                       const Progress& progress) const override {
    return store_->DownloadCurveFromCloud(key, options, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    return store_->DownloadCurveChangesFromCloud(name, type_, options, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return store_->PublishCurveToCloud(key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return store_->PublishCloudCurveChanges(name, type_, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return store_->RemoveCurveFromCloud(key, nodeId, mode);
  }

 private:
  const CurveType type_;
};

class Screens : public OwnerOf<const TScreenFactory> {
 public:
  using OwnerOf::OwnerOf;

  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode) const override {
    return store_->DeleteScreenFromCloud(key, nodeId);
  }
};

}  // namespace

std::unique_ptr<const ObjectOwner> GetOwner(TLibrary& library, ColorObjectType type) {
  using enum ColorObjectType;
  switch (type) {
    case InkBook:
      return std::make_unique<InkBooks>(library.GetInkDatabase());
    case Profile:
      return std::make_unique<Profiles>(library.GetProcFac());
    case Strategy:
      return std::make_unique<Strategies>(library.GetColTransfFac());
    case InkLimitation:
      return std::make_unique<InkLimitations>(library.GetInkLimitFac());
    case DotGainCurve:
    case ReferenceCurve:
    case CurveStrategy:
    case CalvoraCurveSet:
      return std::make_unique<Curves>(library.GetCurveFactory(), TQor_CloudColorObjectTypeToCurveType(type));
    case Screen:
      return std::make_unique<Screens>(std::make_shared<const TScreenFactory>(library.GetSharedPtr()));
    default:
      return std::make_unique<ObjectOwner>();
  }
}

}  // namespace TQor::Cloud
