/*
 * Gives callers that ask for the same root the same open library. GetLibrary finds the place of
 * the root under the lock of the map, then holds the lock of that place while Reuse or Open does
 * the work. The factory keeps weak pointers alone: a handle owns an Opening, which owns the
 * library and the place, so the last holder to go unloads the library.
 */
#include "library/tlibraryfactory.h"

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"
#include "platform/parallel/forks.h"
#include "platform/text/messages.h"

using TQor::InitError;

struct TLibraryFactory::Place {
  // Held while the library of this root is looked up or loaded, and guards the rest.
  TQor::OfEachProcess<std::mutex> opening;
  std::weak_ptr<TQorLibrary::Opening> opened;
  std::weak_ptr<TQorLibrary> handle;
};

struct TQorLibrary::Opening {
  ~Opening() { library->Unload(); }

  const std::shared_ptr<TLibraryFactory::Place> place;  // there for as long as somebody may look for it
  const std::shared_ptr<TLibrary> library;
};

std::shared_ptr<TLibrary> TQorLibrary::Get() const { return opening_->library; }

TLibraryFactory& TLibraryFactory::Instance() {
  // Handles that static objects of the host hold may go after those of the engine.
  static TLibraryFactory& factory = *new TLibraryFactory;
  return factory;
}

std::shared_ptr<TQorLibrary> TLibraryFactory::GetLibrary(Wish wish, InitError& error) try {
  wish.root = NormalizeRootPath(wish.root);
  if (wish.root.empty()) {
    error = InitError::NoAreas;
    return nullptr;
  }
  // The host may change its working folder while the library is open.
  wish.root = NormalizeRootPath(fs::absolute(wish.root));
  if (!wish.curveRoot.empty()) wish.curveRoot = fs::absolute(wish.curveRoot);
  std::shared_ptr<Place> place;
  {
    const std::scoped_lock lock(mutex_);
    // An Opening owns its place, so an entry expires once no library of that root is open and no
    // call is working with it.
    std::erase_if(places_, [](const auto& known) { return known.second.expired(); });
    place = places_[wish.root].lock();
    if (!place) places_[wish.root] = place = std::make_shared<Place>();
  }
  // Taken after the lock of the map is released: a slow load holds up requests for the same root
  // and not those for others.
  const std::scoped_lock lock(*place->opening);
  if (!wish.forceNew)
    if (auto opened = place->opened.lock()) return Reuse(*place, std::move(opened), wish, error);
  return Open(place, wish, error);
} catch (const std::exception& failure) {
  error_mess_fl(failure.what());
  error = InitError::NotLoaded;
  return nullptr;
}

bool TLibraryFactory::IsShared(const std::shared_ptr<TQorLibrary>& handle) {
  // One reference is the caller's own. The second count finds copies of the handle object, which
  // share its opening_. The handle must not be null.
  return handle.use_count() > 1 || handle->opening_.use_count() > 1;
}

std::shared_ptr<TQorLibrary> TLibraryFactory::Reuse(Place& place,
                                                    std::shared_ptr<TQorLibrary::Opening> opened,
                                                    const Wish& wish, InitError& error) {
  TLibrary& library = *opened->library;
  boost::system::error_code failure;
  // A comparison that fails gives false here instead of throwing, and so counts as another curve
  // folder.
  if (!wish.curveRoot.empty() && !fs::equivalent(wish.curveRoot, library.GetCurveRoot(), failure)) {
    error = InitError::OtherCurveRoot;
    return nullptr;
  }
  if (wish.synchronize && library.Synchronize() == TQor::SynchronizationResult::Failed) {
    error = InitError::NotLoaded;
    return nullptr;
  }
  error = InitError::None;
  auto handle = place.handle.lock();
  // The handle may be gone while a copy of it still holds the opening; then a new one is made for
  // the same library.
  if (!handle) place.handle = handle = std::shared_ptr<TQorLibrary>(new TQorLibrary(std::move(opened)));
  return handle;
}

std::shared_ptr<TQorLibrary> TLibraryFactory::Open(const std::shared_ptr<Place>& place, const Wish& wish,
                                                   InitError& error) {
  const fs::path curveRoot = wish.curveRoot.empty() ? TLibrary::GetCurveRootPath(wish.root) : wish.curveRoot;
  const auto library = std::make_shared<TLibrary>(wish.root, curveRoot);
  error = library->GetStatus();
  if (error != InitError::None) return nullptr;

  // Made before Load, so that a library whose loading fails is unloaded on return as well.
  const std::shared_ptr<TQorLibrary::Opening> opened(new TQorLibrary::Opening{place, library});
  library->Load();
  error = library->GetStatus();
  if (error != InitError::None) return nullptr;

  const std::shared_ptr<TQorLibrary> handle(new TQorLibrary(opened));
  place->opened = opened;
  place->handle = handle;
  return handle;
}
