#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "tqor/library.h"

// Keeps one open library for each root.
class TLibraryFactory {
 public:
  static TLibraryFactory& Instance();

  struct Wish {
    fs::path root, curveRoot;
    bool synchronize = false, forceNew = false;
  };
  // Null for a library that does not open, and the error tells why. Nothing is thrown.
  std::shared_ptr<TQorLibrary> GetLibrary(Wish wish, TQor::InitError& error);

  // Whether others hold this library, too, or a copy of its handle.
  static bool IsShared(const std::shared_ptr<TQorLibrary>& handle);

  // What a root has open.
  struct Place;

 private:
  static std::shared_ptr<TQorLibrary> Open(const std::shared_ptr<Place>& place, const Wish& wish,
                                           TQor::InitError& error);
  static std::shared_ptr<TQorLibrary> Reuse(Place& place, std::shared_ptr<TQorLibrary::Opening> opened,
                                            const Wish& wish, TQor::InitError& error);

  TQor::MutexOverForks mutex_;  // never held while a library loads or unloads
  std::map<fs::path, std::weak_ptr<Place>> places_;
};
