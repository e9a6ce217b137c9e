#include <boost/filesystem/operations.hpp>
#include <map>
#include <mutex>

#include "library/exported.h"
#include "library/tconfig.h"
#include "library/tlibraryfactory.h"
#include "platform/text/words.h"

using TQor::InitError;
using LibraryHandle = std::shared_ptr<TQorLibrary>;

namespace {

std::string_view View(const char* text) { return text ? text : ""; }

std::string FolderText(const fs::path& folder) {
  return folder.empty() ? "" : Ostrel::ToUTF8String(folder) + "/";
}

bool IsSameRootPath(const std::string& a, const std::string& b) {
  boost::system::error_code error;
  return a == b || fs::equivalent(Ostrel::FromUTF8String(a), Ostrel::FromUTF8String(b), error);
}

// The library that a whole program shares.
class SharedLibrary {
 public:
  static SharedLibrary& Instance() {
    static SharedLibrary& shared = *new SharedLibrary;  // hosts may end it while the program ends
    return shared;
  }

  void SetRoots(std::string_view root, const char* curveRoot) {
    const std::scoped_lock lock(mutex_);
    root_ = root;
    if (curveRoot) curveRoot_ = curveRoot;
  }

  int Use() {
    OpenWhenUnused();
    const std::scoped_lock lock(mutex_);
    if (library_) ++uses_;
    return static_cast<int>(status_);
  }

  int Register(const TQor_RootDirChangeHandlers& handlers, int& id) {
    OpenWhenUnused();
    const std::scoped_lock lock(mutex_);
    id = nextId_++;
    handlers_.emplace(id, handlers);
    return static_cast<int>(status_);
  }

  void End(int id) {
    LibraryHandle released;  // unloads after the lock
    const std::scoped_lock lock(mutex_);
    if (id != -1)
      handlers_.erase(id);
    else if (uses_ > 0)
      --uses_;
    if (uses_ == 0 && handlers_.empty()) released.swap(library_);
  }

  bool IsNeeded() const {
    const std::scoped_lock lock(mutex_);
    return uses_ > 0 || !handlers_.empty();
  }

  LibraryHandle Get() const {
    const std::scoped_lock lock(mutex_);
    return library_;
  }

 private:
  using Handlers = std::map<int, TQor_RootDirChangeHandlers>;

  void OpenWhenUnused() {
    std::string root, curveRoot;
    Handlers handlers;
    bool isOpen;
    {
      const std::scoped_lock lock(mutex_);
      if (uses_ > 0) return;
      for (const char* variable : {"ZEL_QOR", "ZEL_DATA_QOR"})
        if (root_.empty()) root_ = lognam(variable);
      if (curveRoot_.empty()) curveRoot_ = lognam("ZEL_DATA_DGC");
      if (HasWantedRoots()) return;
      root = root_;
      curveRoot = curveRoot_;
      handlers = handlers_;
      isOpen = library_ != nullptr;
    }
    if (isOpen) Call(handlers, &TQor_RootDirChangeHandlers::beforeChange);
    InitError status;
    LibraryHandle library = TQor_Init(root, curveRoot, &status);
    const bool succeeded = library != nullptr;
    {
      const std::scoped_lock lock(mutex_);
      library.swap(library_);
      status_ = status;
      hasDefaultCurveRoot_ = succeeded && curveRoot.empty();
    }
    library.reset();  // unloads the former one
    if (succeeded) Call(handlers, &TQor_RootDirChangeHandlers::afterChange);
  }

  bool HasWantedRoots() const {
    const bool curveRootsAgree =
        hasDefaultCurveRoot_ ? curveRoot_.empty() : IsSameRootPath(curveRoot_, TQor_GetCurveRoot(library_));
    return curveRootsAgree && IsSameRootPath(root_, TQor_GetRoot(library_));
  }

  static void Call(const Handlers& handlers, std::function<void()> TQor_RootDirChangeHandlers::*callback) {
    for (const auto& [id, registered] : handlers)
      if (registered.*callback) (registered.*callback)();
  }

  mutable std::mutex mutex_;
  std::string root_, curveRoot_;
  LibraryHandle library_;
  bool hasDefaultCurveRoot_ = false;
  InitError status_ = InitError::None;
  std::uint64_t uses_ = 0;
  int nextId_ = 0;
  Handlers handlers_;
};

// Puts the path into the buffer of a host. -1 when it does not fit; else the status.
int PutPath(const std::string& path, int status, char* buffer, int size) {
  if (path.size() < static_cast<std::size_t>(std::max(size, 0))) {
    strncpy_w0(buffer, size, path);
    return status;
  }
  if (size > 0) *buffer = 0;
  return -1;
}

FileName FormOf(bool encodeName) { return encodeName ? FileName::encoded : FileName::plain; }

}  // namespace

LibraryHandle TQor_Init(const std::string& root, const std::string& curveRoot, InitError* error,
                        bool synchronize, bool forceNew) {
  InitError status = InitError::NotLoaded;
  const TLibraryFactory::Wish wish{Ostrel::FromUTF8String(root), Ostrel::FromUTF8String(curveRoot),
                                   synchronize, forceNew};
  LibraryHandle library;
  try {
    library = TLibraryFactory::Instance().GetLibrary(wish, status);
  } catch (const std::exception& failure) {
    error_mess_fl(failure.what());
  }
  if (error) *error = status;
  return library;
}

void TQor_CheckDataTree(const std::string& root, const std::string& curveRoot, InitError* error) {
  TQor_Init(root, curveRoot, error);
}

int TQor_Init(const TQor_RootDirChangeHandlers* handlers, int* id) {
  SharedLibrary& shared = SharedLibrary::Instance();
  return handlers ? shared.Register(*handlers, *id) : shared.Use();
}

int TQor_InitQorRootDirSpec(const char* root, const char* curveRoot,
                            const TQor_RootDirChangeHandlers* handlers, int* id) {
  if (!root) return -1;
  SharedLibrary::Instance().SetRoots(root, curveRoot);
  return TQor_Init(handlers, id);
}

int TQor_End(int id) {
  SharedLibrary::Instance().End(id);
  return 0;
}

int TQor_NeedTQorEnd() { return SharedLibrary::Instance().IsNeeded(); }

LibraryHandle TQor_GetLib() { return SharedLibrary::Instance().Get(); }

std::string TQor_GetRoot(LibraryHandle library) {
  return Exported(library, std::string(), [](TLibrary& l) { return FolderText(l.GetRoot()); });
}

std::string TQor_GetCurveRoot(LibraryHandle library) {
  return Exported(library, std::string(), [](TLibrary& l) { return FolderText(l.GetCurveRoot()); });
}

int TQor_GetPath(LibraryHandle library, char* buffer, int size, const char* subfolder, const char* name,
                 const char* extension, const char* area, bool encodeName, const char* illegalCharacters) {
  return Exported(library, -1, [&](TLibrary& l) {
    const fs::path path = l.GetPath(View(subfolder), View(name), View(extension), area, FormOf(encodeName),
                                    View(illegalCharacters));
    return PutPath(View(name).empty() ? FolderText(path) : Ostrel::ToUTF8String(path), 0, buffer, size);
  });
}

int TQor_SearchFile(LibraryHandle library, char* buffer, int size, const char* subfolder, const char* name,
                    const char* extension, bool encodeName, const char* illegalCharacters) {
  return Exported(library, -1, [&](TLibrary& l) {
    const auto [status, path] = l.SearchFile(View(subfolder), View(name), View(extension), FormOf(encodeName),
                                             ReportMissing::yes, View(illegalCharacters));
    return PutPath(Ostrel::ToUTF8String(path), status, buffer, size);
  });
}

int TQor_SearchFileInQorDirectory(LibraryHandle library, char* buffer, int size, const char* subfolder,
                                  const char* name, const char* extension, const char* area, bool encodeName,
                                  const char* illegalCharacters) {
  return Exported(library, -1, [&](TLibrary& l) {
    const auto [status, path] =
        l.SearchFileInDirectory(View(subfolder), View(name), View(extension), View(area), FormOf(encodeName),
                                ReportMissing::yes, View(illegalCharacters));
    return PutPath(Ostrel::ToUTF8String(path), status, buffer, size);
  });
}

int TQor_MakeProduct(LibraryHandle library, const char* subfolder) {
  return Exported(library, -1,
                  [&](TLibrary& l) { return l.MakeProduct(View(subfolder), TLibrary::Areas::both); });
}

bool TQor_NeedsSynchronize(LibraryHandle library) {
  return Exported(library, false, [](TLibrary& l) { return l.NeedsSynchronize(); });
}

TQor::SynchronizationResult TQor_Synchronize(LibraryHandle library) {
  return Exported(library, TQor::SynchronizationResult::Failed, [](TLibrary& l) { return l.Synchronize(); });
}

TQor::SynchronizationResult TQor_SynchronizeICCProfiles(LibraryHandle library) {
  return Exported(library, TQor::SynchronizationResult::Failed,
                  [](TLibrary& l) { return l.SynchronizeICCProfiles(); });
}

std::shared_ptr<TQor::SynchronizationBlocker> TQor_BlockSynchronization(LibraryHandle library) {
  return Exported(library, std::shared_ptr<TQor::SynchronizationBlocker>(),
                  [](TLibrary& l) { return l.BlockSynchronization(); });
}

int TQor_GetConfigItem(LibraryHandle library, const char* topic, const char* key, int otherwise) {
  return Exported(library, otherwise, [&](TLibrary& l) {
    const auto config = l.GetConfig();
    return config ? config->GetInt(View(topic), View(key), otherwise) : otherwise;
  });
}

int TQor_ReloadConfig(LibraryHandle library) {
  return Exported(library, -1, [](TLibrary& l) { return l.ReloadConfig(); });
}

TQor::QorVersionInfo TQor_GetQorVersionInfo(LibraryHandle library) {
  return Exported(library, TQor::QorVersionInfo(), [](TLibrary& l) { return l.ReadVersionInfo(); });
}
