#include "library/shared_library.h"

#include <boost/filesystem/operations.hpp>
#include <utility>

#include "library/tlibrary.h"
#include "library/tlibraryfactory.h"

using TQor::InitError;

namespace {

bool IsSameFolder(const fs::path& a, const fs::path& b) {
  boost::system::error_code error;
  return a == b || fs::equivalent(a, b, error);
}

}  // namespace

SharedLibrary& SharedLibrary::Instance() {
  static SharedLibrary& shared = *new SharedLibrary;  // hosts may end it while the program ends
  return shared;
}

void SharedLibrary::SetRoots(const fs::path& root, const std::optional<fs::path>& curveRoot) {
  const std::scoped_lock lock(mutex_);
  root_ = root;
  if (curveRoot) curveRoot_ = *curveRoot;
}

// Opens the library of the wanted roots, unless somebody uses the present one. Loading, unloading and
// callbacks run without the lock.
SharedLibrary::Current SharedLibrary::Open() {
  Current opened;
  std::unique_lock lock(mutex_);
  ReadEnvironment();
  const bool changes = uses_ == 0 && !HasWantedRoots();
  if (changes) {
    const fs::path root = root_, curveRoot = curveRoot_;
    const bool replaces = current_.library != nullptr;
    // With other curves the same root is another library, while this one is still there.
    const bool opensAnew = replaces && IsSameFolder(root, current_.library->Get()->GetRoot());
    lock.unlock();
    if (replaces) Call(&TQor_RootDirChangeHandlers::beforeChange);
    opened.library =
        TLibraryFactory::Instance().GetLibrary({root, curveRoot, false, opensAnew}, opened.status);
    opened.hasDefaultCurveRoot = opened.library && curveRoot.empty();
    lock.lock();
    if (uses_ == 0) std::swap(current_, opened);  // else another thread was faster, and its library is in use
  }
  const Current used = current_;
  if (used.library) ++uses_;
  lock.unlock();
  opened = {};
  if (changes && used.library) Call(&TQor_RootDirChangeHandlers::afterChange);
  return used;
}

InitError SharedLibrary::Register(const TQor_RootDirChangeHandlers& handlers, int& id) {
  const Current used = Open();
  const std::scoped_lock lock(mutex_);
  id = nextId_++;
  handlers_.emplace(id, handlers);
  if (used.library) --uses_;  // from now on the registration holds it
  return used.status;
}

void SharedLibrary::End(int id) {
  // Both go after the lock: the library unloads, and what handlers hold may call back.
  std::shared_ptr<TQorLibrary> released;
  decltype(handlers_)::node_type ended;
  const std::scoped_lock lock(mutex_);
  if (id != -1)
    ended = handlers_.extract(id);
  else if (uses_ > 0)
    --uses_;
  if (uses_ == 0 && handlers_.empty()) released.swap(current_.library);
}

bool SharedLibrary::IsNeeded() const {
  const std::scoped_lock lock(mutex_);
  return uses_ > 0 || !handlers_.empty();
}

std::shared_ptr<TQorLibrary> SharedLibrary::Get() const {
  const std::scoped_lock lock(mutex_);
  return current_.library;
}

void SharedLibrary::ReadEnvironment() {
  for (const char* const variable : {"ZEL_QOR", "ZEL_DATA_QOR"})
    if (root_.empty()) root_ = lognam(variable);
  if (curveRoot_.empty()) curveRoot_ = lognam("ZEL_DATA_DGC");
}

bool SharedLibrary::HasWantedRoots() const {
  const auto present = current_.library ? current_.library->Get() : nullptr;
  if (!present) return root_.empty() && curveRoot_.empty();
  const bool curveRootsAgree =
      current_.hasDefaultCurveRoot ? curveRoot_.empty() : IsSameFolder(curveRoot_, present->GetCurveRoot());
  return curveRootsAgree && IsSameFolder(root_, present->GetRoot());
}

// By rising number. Callbacks may register and end handlers; whoever has ended is not called any more.
void SharedLibrary::Call(std::function<void()> TQor_RootDirChangeHandlers::*callback) {
  std::unique_lock lock(mutex_);
  for (auto next = handlers_.begin(); next != handlers_.end();) {
    const int id = next->first;
    if (auto call = next->second.*callback) {
      lock.unlock();
      call();
      call = nullptr;  // the last holder, when the callback has ended its own registration
      lock.lock();
    }
    next = handlers_.upper_bound(id);
  }
}
