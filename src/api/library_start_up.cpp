#include <boost/filesystem/operations.hpp>
#include <map>
#include <mutex>

#include "api/exported.h"
#include "library/tlibraryfactory.h"

using TQor::InitError;
using LibraryHandle = std::shared_ptr<TQorLibrary>;

namespace {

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

  struct Current {
    LibraryHandle library;
    InitError status = InitError::None;
    bool hasDefaultCurveRoot = false;
  };

  // Opens the library of the wanted roots, unless somebody uses the present one, and counts a use of it.
  // Loading, unloading and callbacks run without the lock.
  Current Use() {
    Current opened;
    std::unique_lock lock(mutex_);
    ReadEnvironment();
    const bool changes = uses_ == 0 && !HasWantedRoots();
    if (changes) {
      const std::string root = root_, curveRoot = curveRoot_;
      const bool replaces = current_.library != nullptr;
      // With other curves the same root is another library, while this one is still there.
      const bool opensAnew = replaces && IsSameRootPath(root, TQor_GetRoot(current_.library));
      lock.unlock();
      if (replaces) Call(&TQor_RootDirChangeHandlers::beforeChange);
      opened.library = TQor_Init(root, curveRoot, &opened.status, false, opensAnew);
      opened.hasDefaultCurveRoot = opened.library && curveRoot.empty();
      lock.lock();
      if (uses_ == 0)
        std::swap(current_, opened);  // else another thread was faster, and its library is in use
    }
    const Current used = current_;
    if (used.library) ++uses_;
    lock.unlock();
    opened = {};
    if (changes && used.library) Call(&TQor_RootDirChangeHandlers::afterChange);
    return used;
  }

  InitError Register(const TQor_RootDirChangeHandlers& handlers, int& id) {
    const Current used = Use();
    const std::scoped_lock lock(mutex_);
    id = nextId_++;
    handlers_.emplace(id, handlers);
    if (used.library) --uses_;  // from now on the registration holds it
    return used.status;
  }

  void End(int id) {
    // Both go after the lock: the library unloads, and what handlers hold may call back.
    LibraryHandle released;
    decltype(handlers_)::node_type ended;
    const std::scoped_lock lock(mutex_);
    if (id != -1)
      ended = handlers_.extract(id);
    else if (uses_ > 0)
      --uses_;
    if (uses_ == 0 && handlers_.empty()) released.swap(current_.library);
  }

  bool IsNeeded() const {
    const std::scoped_lock lock(mutex_);
    return uses_ > 0 || !handlers_.empty();
  }

  LibraryHandle Get() const {
    const std::scoped_lock lock(mutex_);
    return current_.library;
  }

 private:
  void ReadEnvironment() {
    for (const char* variable : {"ZEL_QOR", "ZEL_DATA_QOR"})
      if (root_.empty()) root_ = lognam(variable);
    if (curveRoot_.empty()) curveRoot_ = lognam("ZEL_DATA_DGC");
  }

  bool HasWantedRoots() const {
    const bool curveRootsAgree = current_.hasDefaultCurveRoot
                                     ? curveRoot_.empty()
                                     : IsSameRootPath(curveRoot_, TQor_GetCurveRoot(current_.library));
    return curveRootsAgree && IsSameRootPath(root_, TQor_GetRoot(current_.library));
  }

  // By rising number. Callbacks may register and end handlers; whoever has ended is not called any more.
  void Call(std::function<void()> TQor_RootDirChangeHandlers::*callback) {
    std::unique_lock lock(mutex_);
    for (auto next = handlers_.begin(); next != handlers_.end();) {
      const int id = next->first;
      if (auto call = next->second.*callback) {
        lock.unlock();
        Guarded(false, [&] {
          call();
          return true;
        });
        call = nullptr;  // the last holder, when the callback has ended its own registration
        lock.lock();
      }
      next = handlers_.upper_bound(id);
    }
  }

  mutable std::mutex mutex_;
  std::string root_, curveRoot_;  // wanted
  Current current_;
  std::uint64_t uses_ = 0;
  int nextId_ = 0;
  std::map<int, TQor_RootDirChangeHandlers> handlers_;
};

}  // namespace

LibraryHandle TQor_Init(const std::string& root, const std::string& curveRoot, InitError* error,
                        bool synchronize, bool forceNew) {
  InitError status = InitError::None;
  LibraryHandle library = Guarded(LibraryHandle(), [&] {
    return TLibraryFactory::Instance().GetLibrary(
        {Ostrel::FromUTF8String(root), Ostrel::FromUTF8String(curveRoot), synchronize, forceNew}, status);
  });
  if (!library && status == InitError::None) status = InitError::NotLoaded;  // an exception ended it
  if (error) *error = status;
  return library;
}

void TQor_CheckDataTree(const std::string& root, const std::string& curveRoot, InitError* error) {
  TQor_Init(root, curveRoot, error);
}

int TQor_Init(const TQor_RootDirChangeHandlers* handlers, int* id) {
  return static_cast<int>(Guarded(InitError::NotLoaded, [&] {
    SharedLibrary& shared = SharedLibrary::Instance();
    return handlers ? shared.Register(*handlers, *id) : shared.Use().status;
  }));
}

int TQor_InitQorRootDirSpec(const char* root, const char* curveRoot,
                            const TQor_RootDirChangeHandlers* handlers, int* id) {
  if (!root) return -1;
  return Guarded(-1, [&] {
    SharedLibrary::Instance().SetRoots(root, curveRoot);
    return TQor_Init(handlers, id);
  });
}

int TQor_End(int id) {
  SharedLibrary::Instance().End(id);
  return 0;
}

int TQor_NeedTQorEnd() { return SharedLibrary::Instance().IsNeeded(); }

LibraryHandle TQor_GetLib() { return SharedLibrary::Instance().Get(); }
