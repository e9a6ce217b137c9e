/*
 * Gives the different stores of a library one interface for their exchange with the cloud, so that
 * callers treat books, profiles, strategies, ink limitations, curves and screens alike. GetOwner
 * picks an adapter by type, and each call on it goes straight to the store, whose result comes
 * back unchanged. Stores with functions of like shape are bound by a template at compile time.
 * Curves need their type besides, and screens support removal alone.
 */
#include "exchange/object_owners.h"

#include <functional>
#include <type_traits>

#include "curve/tcurvefactory.h"
#include "exchange/tscreen.h"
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

// Some stores have a use for the options, and others take none.
template <auto function, class Store, class Subject>
Download Fetch(Store& store, const Subject& subject, const TDownloadOptions& options,
               const Progress& progress) {
  // Decided at compile time by whether the function can be called with the options. DownloadBook
  // takes none, so it gets the second call and the options are dropped. The branch not taken is
  // discarded and needn't compile; a function that fits neither call stops the build.
  if constexpr (std::is_invocable_v<decltype(function), Store&, const Subject&, const TDownloadOptions&,
                                    const Progress&>)
    return std::invoke(function, store, subject, options, progress);
  else
    return std::invoke(function, store, subject, progress);
}

// A store by its own functions, in the order of ObjectOwner.
template <class Store, auto hasLocalChanges, auto setHasEditRights, auto isUpToDate, auto download,
          auto downloadChanges, auto publish, auto publishChanges, auto remove>
class OwnerOf : public ObjectOwner {
 public:
  // The functions belong to the type, so an object holds its store alone. Only their order in the
  // template arguments ties them to their tasks: hasLocalChanges and isUpToDate are called in the
  // same way, and if they were swapped, it would still compile and give wrong answers.
  explicit OwnerOf(std::shared_ptr<Store> store) : store_(std::move(store)) {}

  bool HasLocalChanges(const std::string& name) const override {
    // std::invoke calls a member function on the store, and passes the store as first argument to
    // a free one. That lets DownloadBook stand among member functions.
    return std::invoke(hasLocalChanges, *store_, name);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return std::invoke(setHasEditRights, *store_, name, rights);
  }
  bool IsUpToDate(const std::string& name) const override { return std::invoke(isUpToDate, *store_, name); }
  Download DownloadNew(const Key& key, const TDownloadOptions& options,
                       const Progress& progress) const override {
    // What is new is named by a key, which carries account data beside the name. Changes, below,
    // go by the name alone.
    return Fetch<download>(*store_, key, options, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    return Fetch<downloadChanges>(*store_, name, options, progress);
  }
  Publication Publish(const Key& key, const Progress& progress) const override {
    return std::invoke(publish, *store_, key, progress);
  }
  ChangesPublication PublishChanges(const std::string& name, const Progress& progress) const override {
    return std::invoke(publishChanges, *store_, name, progress);
  }
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode mode) const override {
    return std::invoke(remove, *store_, key, nodeId, mode);
  }

 private:
  // Shared, so the store lives at least as long as this owner. It must not be null, since each
  // call uses it directly.
  const std::shared_ptr<Store> store_;
};

// Brings the download of books into the shape that Fetch can call, by taking the key apart into
// name and account. The missing parameter for options is what makes Fetch leave them out.
Download DownloadBook(TInkDatabase& books, const ObjectOwner::Key& key, const Progress& progress) {
  return books.DownloadBookFromCloud(key.name, key.accountInfo, progress);
}

using InkBooks =
    OwnerOf<TInkDatabase, &TInkDatabase::CachedCloudBookHasLocalChanges,
            &TInkDatabase::CachedCloudBookSetHasEditRights, &TInkDatabase::BookIsUpToDateWithCloud,
            &DownloadBook, &TInkDatabase::DownloadChangedCloudContent, &TInkDatabase::PublishBookToCloud,
            &TInkDatabase::PublishCloudInkBookChanges, &TInkDatabase::RemoveCloudBook>;
using Profiles =
    OwnerOf<TProcFac, &TProcFac::CachedCloudProfileHasLocalChanges,
            &TProcFac::CachedCloudProfileSetHasEditRights, &TProcFac::CachedCloudProfileIsUpToDateWithCloud,
            &TProcFac::DownloadProfileFromCloud, &TProcFac::DownloadProfileChangesFromCloud,
            &TProcFac::PublishProfileToCloud, &TProcFac::PublishCloudProfileChanges,
            &TProcFac::RemoveProfileFromCloud>;
using Strategies =
    OwnerOf<TColTransfFac, &TColTransfFac::CachedCloudStrategyHasLocalChanges,
            &TColTransfFac::CachedCloudStrategySetHasEditRights,
            &TColTransfFac::CachedCloudStrategyIsUpToDateWithCloud,
            &TColTransfFac::DownloadColorObjectFromCloud, &TColTransfFac::DownloadChangedCloudContent,
            &TColTransfFac::PublishStrategyToCloud, &TColTransfFac::PublishCloudStrategyChanges,
            &TColTransfFac::RemoveFromCloud>;
using InkLimitations =
    OwnerOf<TInkLimitFac, &TInkLimitFac::CachedCloudInkLimitationHasLocalChanges,
            &TInkLimitFac::SetCachedCloudInkLimitationHasEditRights,
            &TInkLimitFac::CachedCloudInkLimitationIsUpToDateWithCloud,
            &TInkLimitFac::DownloadInkLimitationFromCloud,
            &TInkLimitFac::DownloadInkLimitationChangesFromCloud, &TInkLimitFac::PublishInkLimitationToCloud,
            &TInkLimitFac::PublishCloudInkLimitationChanges, &TInkLimitFac::RemoveInkLimitationFromCloud>;

// Each function of the curves is told which kind is meant.
class Curves : public ObjectOwner {
 public:
  // One factory serves all kinds of curves, so the kind is fixed here for the life of the owner.
  // It goes along wherever a curve is meant by name, as a name alone would not tell the kind.
  Curves(std::shared_ptr<TCurveFactory> store, CurveType type) : store_(std::move(store)), type_(type) {}

  bool HasLocalChanges(const std::string& name) const override {
    return store_->CachedCloudCurveHasLocalChanges(name, type_);
  }
  bool SetHasEditRights(const std::string& name, bool rights) const override {
    return store_->CachedCloudCurveSetHasEditRights(name, type_, rights);
  }
  bool IsUpToDate(const std::string& name) const override { return store_->IsUpToDateWithCloud(name, type_); }
  Download DownloadNew(const Key& key, const TDownloadOptions& options,
                       const Progress& progress) const override {
    // Here type_ plays no part: the store learns from the key alone what is meant. The same holds
    // for Publish and Remove.
    return store_->DownloadCurveFromCloud(key, options, progress);
  }
  Download DownloadChanges(const std::string& name, const TDownloadOptions& options,
                           const Progress& progress) const override {
    // The options are passed on directly, without Fetch, since this function of the store takes
    // them.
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
  const std::shared_ptr<TCurveFactory> store_;
  const CurveType type_;
};

// Overrides Remove alone. For everything else the answers of ObjectOwner itself apply, the same
// that GetOwner gives for types without a store.
class Screens : public ObjectOwner {
 public:
  explicit Screens(std::shared_ptr<TLibrary> library) : store_(std::move(library)) {}

  // The mode has no name because deleting a screen doesn't depend on it: key and node are enough.
  DeleteResult Remove(const Key& key, const std::string& nodeId, RemoveMode) const override {
    return store_.DeleteScreenFromCloud(key, nodeId);
  }

 private:
  // Unlike the other stores, this factory is made for the owner and held by value, not shared with
  // the library.
  const TScreenFactory store_;
};

}  // namespace

// The caller owns the adapter and may keep it, as it shares the store or makes its own. Each call
// makes a new one.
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
      // Four types share one class, so the type has to be turned into the curve's own and handed
      // over; without it the owner could not tell a DotGainCurve from a ReferenceCurve of the same
      // name.
      return std::make_unique<Curves>(library.GetCurveFactory(), CloudColorObjectTypeToCurveType(type));
    case Screen:
      // The factory of screens is made from the library itself, which has to be passed as a shared
      // pointer, not as the reference given here.
      return std::make_unique<Screens>(library.GetSharedPtr());
    default:
      // A type without a store gets the plain base class, so the result is never null and callers
      // needn't test for it. A new type of object needs a case above, or it ends up here without
      // any notice.
      return std::make_unique<ObjectOwner>();
  }
}

}  // namespace TQor::Cloud
