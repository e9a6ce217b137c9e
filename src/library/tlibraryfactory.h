#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "platform/files/paths.h"
#include "tqor/library.h"

// Keeps one open library for each root.
class TLibraryFactory {
 public:
  static TLibraryFactory& Instance();

  struct Wish {
    fs::path root, curveRoot;
    bool synchronize = false, forceNew = false;
  };
  std::shared_ptr<TQorLibrary> GetLibrary(const Wish& wish, TQor::InitError& error);

 private:
  struct Place {
    std::mutex opening;  // held while the library of this root is looked up or loaded
    std::weak_ptr<TQorLibrary::Opening> opened;
    std::weak_ptr<TQorLibrary> handle;
  };

  static std::shared_ptr<TQorLibrary> Open(Place& place, const Wish& wish, TQor::InitError& error);
  static std::shared_ptr<TQorLibrary> Reuse(Place& place, std::shared_ptr<TQorLibrary::Opening> opened,
                                            const Wish& wish, TQor::InitError& error);

  std::mutex mutex_;
  std::map<fs::path, std::shared_ptr<Place>> places_;
};

// Without "." and "..", "/" at the end, or a look at the disk.
fs::path NormalizeRootPath(const fs::path& path);
