#include "library/tlibraryfactory.h"

#include <boost/filesystem/operations.hpp>

#include "library/tlibrary.h"

using TQor::InitError;

struct TQorLibrary::Opening {
  explicit Opening(std::shared_ptr<TLibrary> opened) : library(std::move(opened)) {}
  ~Opening() { library->Unload(); }

  const std::shared_ptr<TLibrary> library;
};

const std::shared_ptr<TLibrary>& TQorLibrary::Get() const { return opening_->library; }

fs::path NormalizeRootPath(const fs::path& path) {
  const fs::path normal = path.lexically_normal();
  const bool endsWithSeparator = normal.has_parent_path() && normal.filename() == ".";
  return endsWithSeparator ? normal.parent_path() : normal;
}

fs::path TLibrary::GetCurveRootPath(const fs::path& root) {
  const fs::path folder = NormalizeRootPath(root).parent_path() / "zel_data_dgc_v010";
  return IsDirectory(folder) ? folder : fs::path();
}

TLibraryFactory& TLibraryFactory::Instance() {
  // Handles that static objects of the host hold may go after those of the engine.
  static TLibraryFactory& factory = *new TLibraryFactory;
  return factory;
}

std::shared_ptr<TQorLibrary> TLibraryFactory::GetLibrary(const Wish& wish, InitError& error) {
  const fs::path root = NormalizeRootPath(wish.root);
  if (root.empty()) {
    error = InitError::NoAreas;
    return nullptr;
  }
  std::shared_ptr<Place> place;
  {
    const std::scoped_lock lock(mutex_);
    std::erase_if(places_, [](const auto& known) {
      return known.second.use_count() == 1 && known.second->opened.expired();
    });
    auto& known = places_[root];
    if (!known) known = std::make_shared<Place>();
    place = known;
  }
  const std::scoped_lock lock(place->opening);
  error = InitError::None;
  if (!wish.forceNew)
    if (auto opened = place->opened.lock()) return Reuse(*place, std::move(opened), wish, error);
  return Open(*place, {root, NormalizeRootPath(wish.curveRoot)}, error);
}

std::shared_ptr<TQorLibrary> TLibraryFactory::Reuse(Place& place,
                                                    std::shared_ptr<TQorLibrary::Opening> opened,
                                                    const Wish& wish, InitError& error) {
  TLibrary& library = *opened->library;
  boost::system::error_code failure;
  if (!wish.curveRoot.empty() && !fs::equivalent(wish.curveRoot, library.GetCurveRoot(), failure)) {
    error = InitError::OtherCurveRoot;
    return nullptr;
  }
  if (wish.synchronize && library.Synchronize() == TQor::SynchronizationResult::Failed) {
    error = InitError::NotLoaded;
    return nullptr;
  }
  auto handle = place.handle.lock();
  if (!handle) place.handle = handle = std::shared_ptr<TQorLibrary>(new TQorLibrary(std::move(opened)));
  return handle;
}

std::shared_ptr<TQorLibrary> TLibraryFactory::Open(Place& place, const Wish& wish, InitError& error) {
  const auto library = std::make_shared<TLibrary>(
      wish.root, wish.curveRoot.empty() ? TLibrary::GetCurveRootPath(wish.root) : wish.curveRoot);
  std::shared_ptr<TQorLibrary::Opening> opened;
  if (library->GetStatus() == InitError::None) {
    opened = std::make_shared<TQorLibrary::Opening>(library);
    library->Load();
  }
  error = library->GetStatus();
  if (error != InitError::None) return nullptr;
  const std::shared_ptr<TQorLibrary> handle(new TQorLibrary(opened));
  place.opened = opened;
  place.handle = handle;
  return handle;
}
