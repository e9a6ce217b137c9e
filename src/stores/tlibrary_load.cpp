/*
 * Fills a library's stores from the table of kinds and empties them again. Unload only detaches
 * the stores and keeps a weak pointer; they are emptied by their destructor, once the last holder
 * lets go. Who asks an unloaded library after that is served by a second one, which Reopen makes
 * once and keeps.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>

#include "ink/database/tinkdatabase.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "stores/store_kind.h"

// Filling and emptying the stores of a library.

namespace {

constexpr std::string_view kProcessIndex = "zelqor_proc.res";

// While a thread empties stores, what goes with them finds none, and opens none either.
struct Unloading {
  static thread_local int depth;
  Unloading() { ++depth; }
  ~Unloading() { --depth; }
};
thread_local int Unloading::depth = 0;

}  // namespace

std::shared_ptr<TLibrary::Stores> TLibrary::GetStores() const {
  const std::scoped_lock lock(storesMutex_);
  // After Unload this still finds the former stores while somebody holds them, for example through
  // StayLoaded. Null sends Get and StayLoaded to Reopen.
  return isUnloaded_ ? formerStores_.lock() : stores_;
}

bool TLibrary::IsLoaded() const {
  const auto stores = GetStores();
  return stores && stores->config;
}

std::shared_ptr<const void> TLibrary::StayLoaded() const {
  const auto stores = GetStores();
  if (stores) return stores;
  const TLibrary* const reopened = Reopen();
  return reopened ? reopened->StayLoaded() : nullptr;
}

const TLibrary* TLibrary::Reopen() const {
  // A store that asks for another while it is destroyed must not load a whole library again.
  if (Unloading::depth > 0) return nullptr;
  // Held during the whole load, so that other threads wait for the same library and don't make
  // their own.
  const std::scoped_lock lock(*reopeningMutex_);
  if (reopened_) return reopened_.get();
  const auto library = std::make_shared<TLibrary>(root_, curveRoot_);
  // Resources of both work together.
  library->illuminants_ = illuminants_;
  library->defaultIlluminant_ = defaultIlluminant_;
  library->white_ = white_;
  if (library->GetStatus() == TQor::InitError::None) library->Load();
  // They are loaded under a lock of their own, since this thread may be one of many that somebody waits for.
  library->loading_ = loading_;
  if (library->GetStatus() != TQor::InitError::None) {
    library->Unload();
    // With the mark removed, its getters return null from empty stores and don't reopen in turn.
    library->isUnloaded_ = false;  // once is enough
  }
  return (reopened_ = library).get();
}

TQor::CallLock TLibrary::LockLoading() const { return std::unique_lock(**loading_); }

void TLibrary::Load() {
  {
    const std::scoped_lock lock(storesMutex_);
    // Must come before the credentials and the rows: they call getters, which would otherwise go
    // to the former stores or to Reopen.
    isUnloaded_ = false;
    formerStores_.reset();
  }
  dbg("Loading Qor Database on " + Ostrel::ToUTF8String(root_) + ":");
  LoadStoredCloudCredentials();
  for (const StoreKind& kind : StoreKind::All()) {
    if (!kind.loading.empty()) dbg(kind.loading);
    if (kind.load(*this) == 0) continue;
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  MakeCloudFolder();
  RemoveAbandonedDrafts(curveRoot_);
  boost::system::error_code error;
  // With the error code a folder that can't be read gives no entries and doesn't throw.
  for (const auto& folder : fs::directory_iterator(GetPath({}, {}, {}, "w"), error))
    RemoveAbandonedDrafts(folder.path());
  dbg("Qor Database Loaded.");
}

void TLibrary::Unload() {
  auto unloaded = std::make_shared<Stores>();  // goes after the lock
  const std::scoped_lock lock(storesMutex_);
  // A second call must not replace formerStores_ with empty stores.
  if (!stores_->config) return;
  unloaded.swap(stores_);
  formerStores_ = unloaded;
  isUnloaded_ = true;
}

TLibrary::Stores::~Stores() {
  // The empty stores that Unload swaps in end here without a message.
  if (!config) return;
  const Unloading unloading;
  std::vector<StoreKind::Unload> all;
  for (const StoreKind& kind : StoreKind::All())
    if (kind.unload) all.push_back(*kind.unload);
  std::ranges::sort(all, {}, &StoreKind::Unload::place);
  for (const StoreKind::Unload& unload : all) {
    // Released at the end of each turn, so one store is let go before the next is taken out.
    const std::shared_ptr<void> store = unload.take(*this);
    if (store && !unload.unloading.empty()) dbg(unload.unloading);
  }
  dbg("Qor Database Unloaded.");
}

int TLibrary::ReloadInkDatabase() {
  const auto lock = LockLoading();
  const auto inks = GetInkDatabase();
  if (!inks) return -1;
  return inks->Reload();
}

int TLibrary::LoadProcesses() {
  const auto factory = GetProcFac();
  // What an area lacks is not there: nothing of this can fail the load.
  const auto registerIndex = [&](std::string_view subfolder, std::string_view area) {
    factory->RegisterProcessIndex(kProcessIndex, GetPath(subfolder, {}, {}, area), area == "r");
  };
  const auto registerProfiles = [&](std::string_view subfolder, std::string_view area) {
    factory->RegisterICCProfiles(GetPath(subfolder, {}, {}, area), area == "r");
  };
  for (const std::string_view area : {"r", "w"}) registerIndex("cmn", area);
  for (const std::string_view area : {"r", "w"}) registerProfiles("icc", area);
  for (const std::string_view area : {"r", "w"}) {
    registerIndex("cloudproc", area);
    registerProfiles("cloudproc", area);
  }

  const double kelvin = defaultIlluminant_->GetColorTemperature();
  std::vector<std::shared_ptr<TProc>> standard{factory->MakeProc("spec"), factory->MakeXYZProc(kelvin),
                                               factory->MakeLabProc(kelvin)};
  // On failure the former standard processes stay; during Load the -1 means NotLoaded.
  if (std::ranges::count(standard, nullptr) > 0) return -1;

  const std::scoped_lock lock(storesMutex_);
  // The former ones end up in standard, which was declared before the lock and so is destroyed
  // after it.
  stores_->standardProcesses.swap(standard);
  return 0;
}

void TLibrary::MakeCloudFolder() const {
  const fs::path folder = GetPath("cloudproc", {}, {}, "w");
  boost::system::error_code error;
  if (IsDirectory(folder) || !fs::create_directory(folder, error)) return;
  SaveFile(folder / std::string(kProcessIndex), kEmptyProcessIndex);
  // LoadProcesses ran before this folder existed, so its new index has to be registered now.
  GetProcFac()->RegisterProcessIndex(kProcessIndex, folder, false);
}
