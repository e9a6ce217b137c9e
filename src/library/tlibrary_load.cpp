/*
 * Fills the stores of a library in a fixed order, settings, lights, inks, processes, and empties
 * them again. Each getter hands out a shared pointer copied under storesMutex_, so whoever holds a
 * store keeps it alive after Put has replaced it or Unload has dropped it. Load passes on
 * shared_from_this(), so the library must already belong to a shared pointer.
 */
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "ink/database/tinkdatabase.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "tqor/json_files.h"

// Filling and emptying the stores of a library.

namespace {

constexpr std::string_view kProcessIndex = "zelqor_proc.res";

}  // namespace

std::shared_ptr<TConfig> TLibrary::GetConfig() const {
  // The copy is made while the lock is held; otherwise Put could swap the pointer in the middle of
  // it.
  const std::scoped_lock lock(storesMutex_);
  return stores_.config;
}

std::shared_ptr<TIlluminantFactory> TLibrary::GetIlluminantFactory() const {
  const std::scoped_lock lock(storesMutex_);
  return stores_.illuminants;
}

std::shared_ptr<TInkDatabase> TLibrary::GetInkDatabase() const {
  const std::scoped_lock lock(storesMutex_);
  return stores_.inks;
}

std::shared_ptr<TProcFac> TLibrary::GetProcFac() const {
  const std::scoped_lock lock(storesMutex_);
  return stores_.processes;
}

// The mutex is recursive, so a thread that holds it may call methods that take it again. The lock
// lasts as long as the returned object, which therefore needs a named variable.
std::unique_lock<std::recursive_mutex> TLibrary::LockLoading() const { return std::unique_lock(loading_); }

// After the swap the old store sits in the parameter, which is destroyed later than the local
// lock. Its destructor can thus call the getters without waiting for a lock that its own thread
// holds.
template <class Store>
void TLibrary::Put(std::shared_ptr<Store> Stores::*place, std::shared_ptr<Store> store) {
  // The store that was there goes after the lock.
  const std::scoped_lock lock(storesMutex_);
  (stores_.*place).swap(store);
}

// Only a failure writes status_. What was filled until then stays in place, for instance the
// settings when the lights are missing, and is left for Unload to clear.
void TLibrary::Load() {
  dbg("Loading Qor Database on " + Ostrel::ToUTF8String(root_) + ":");
  ReloadConfig();
  if (LoadIlluminants() != 0) {
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  dbg("Loading Inks and Ink Books...");
  Put(&Stores::inks, TInkDatabase::Create(shared_from_this()));
  dbg("Loading Profiles...");
  // Stored while still empty, because LoadProcesses and MakeStandardProcesses fetch it through
  // GetProcFac.
  Put(&Stores::processes, std::make_shared<TProcFac>());
  if (LoadProcesses() != 0 || MakeStandardProcesses() != 0) {
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  dbg("Qor Database Loaded.");
}

void TLibrary::Unload() {
  // Noted before the settings go, so that a second Unload prints nothing.
  const bool wasLoaded = GetConfig() != nullptr;
  Put(&Stores::config, std::shared_ptr<TConfig>());
  if (const auto processes = GetProcFac()) {
    dbg("Unloading Profiles...");
    // The library gives up its own hold on the standard processes before the store is cleared.
    standardProcesses_.clear();
    processes->Clear();
    Put(&Stores::processes, std::shared_ptr<TProcFac>());
  }
  Put(&Stores::illuminants, std::shared_ptr<TIlluminantFactory>());
  Put(&Stores::inks, std::shared_ptr<TInkDatabase>());
  if (wasLoaded) dbg("Qor Database Unloaded.");
}

int TLibrary::ReloadConfig() {
  // A new object replaces the old one, so whoever still holds the former settings goes on with
  // unchanged values. While TConfig is being constructed, GetConfig still returns the former one,
  // or null at the first load.
  Put(&Stores::config, std::make_shared<TConfig>(*this));
  return 0;
}

int TLibrary::LoadIlluminants() {
  dbg("Loading Illuminants...");
  const auto factory = std::make_shared<TIlluminantFactory>();
  for (const std::string_view area : {"r", "w"}) factory->AddDirectory(GetPath("cmn", {}, {}, area));
  defaultIlluminant_ = factory->GetIlluminant("CIE Illuminant D50");
  if (!defaultIlluminant_) {
    error_mess_fl(
        "TLibrary::CreateIlluminantAndObserverFactory : Qor data tree not compatible with current software");
    error_mess_fl("TLibrary::CreateIlluminantAndObserverFactory : Could not create illuminant.");
    return -1;
  }
  TIlluminantAndObserver(*defaultIlluminant_, defaultObserver_).GetXYZWhite(white_);
  // Put in place only once the default light is known, so a failed load does not replace the store
  // that was there.
  Put(&Stores::illuminants, factory);
  return 0;
}

// Synchronize also runs this, on a store that is already filled, so each step has to bear
// repetition.
int TLibrary::LoadProcesses() {
  const auto factory = GetProcFac();
  factory->SetLibrary(shared_from_this());

  const fs::path shared = GetPath("cloudproc", {}, {}, "w");
  boost::system::error_code error;
  // create_directory is true only when this very call made the folder, so the empty index cannot
  // overwrite one that exists. With the error argument a tree that cannot be written does not
  // throw.
  if (!IsDirectory(shared) && fs::create_directory(shared, error))
    SaveFile(shared / fs::path(kProcessIndex.begin(), kProcessIndex.end()), kEmptyProcessIndex);

  // What an area lacks is not there: nothing of this can fail the load.
  const std::string_view areas[] = {"r", "w"};
  // The last argument is true for "r", the area that is only read.
  for (const std::string_view area : areas)
    factory->RegisterProcessIndex(kProcessIndex, GetPath("cmn", {}, {}, area), area == "r");
  for (const std::string_view area : areas)
    factory->RegisterICCProfiles(GetPath("icc", {}, {}, area), area == "r");
  // Here the index and the profiles share one folder, while the others lie apart in "cmn" and
  // "icc".
  for (const std::string_view area : areas) {
    const fs::path folder = GetPath("cloudproc", {}, {}, area);
    factory->RegisterProcessIndex(kProcessIndex, folder, area == "r");
    factory->RegisterICCProfiles(folder, area == "r");
  }
  return 0;
}

// Needs the default light for its colour temperature and the store of processes, so it runs after
// both have been loaded. One process that cannot be made fails the whole load.
int TLibrary::MakeStandardProcesses() {
  const auto factory = GetProcFac();
  const double kelvin = defaultIlluminant_->GetColorTemperature();
  standardProcesses_ = {factory->MakeProc("spec"), factory->MakeXYZProc(kelvin),
                        factory->MakeLabProc(kelvin)};
  return std::ranges::all_of(standardProcesses_, [](const auto& proc) { return proc != nullptr; }) ? 0 : -1;
}

TQor::QorVersionInfo TLibrary::ReadVersionInfo() const {
  TQor::QorVersionInfo info;
  const fs::path file = GetPath({}, "qor_version_info", "json", {});
  const auto document = TQor::JsonFromFile(file.native(), TQor::EncryptionType::None, false);
  if (!document) return info;
  const auto read = [&](const char* key, auto& value) {
    const nlohmann::json& found = JsonHelpers::FindConstJsonRefInJson(*document, key);
    // Other types are passed over: with "buildNumber": "12", a text, the default stays.
    if (found.is_number_integer()) found.get_to(value);
  };
  read("majorVersion", info.majorVersion);
  read("minorVersion", info.minorVersion);
  read("buildNumber", info.buildNumber);
  read("creationTimestamp", info.creationTimestamp);
  read("installTimestamp", info.installTimestamp);
  return info;
}
