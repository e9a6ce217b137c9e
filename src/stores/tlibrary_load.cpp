#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "curve/tcurvefactory.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par_fac.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "ink/trealpitcache.h"
#include "inklimit/tinklimitfac.h"
#include "library/json_files.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/illuminantfactory.h"
#include "platform/files/files.h"
#include "platform/text/json_getters.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "strategy/tcoltransf_fac.h"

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

template <class Store>
std::shared_ptr<Store> TLibrary::Get(std::shared_ptr<Store> Stores::*place) const {
  if (const auto stores = GetStores()) {
    const std::scoped_lock lock(storesMutex_);
    return stores.get()->*place;
  }
  return Unloading::depth > 0 ? nullptr : Reopen().Get(place);
}

template <class Store>
void TLibrary::Put(std::shared_ptr<Store> Stores::*place, std::shared_ptr<Store> store) {
  // The store that was there goes after the lock.
  const std::scoped_lock lock(storesMutex_);
  (stores_.get()->*place).swap(store);
}

std::shared_ptr<TLibrary::Stores> TLibrary::GetStores() const {
  const std::scoped_lock lock(storesMutex_);
  return isUnloaded_ ? formerStores_.lock() : stores_;
}

bool TLibrary::IsLoaded() const {
  const auto stores = GetStores();
  return stores && stores->config;
}

std::shared_ptr<const void> TLibrary::StayLoaded() const {
  const auto stores = GetStores();
  return stores ? stores : Reopen().StayLoaded();
}

const TLibrary& TLibrary::Reopen() const {
  const std::scoped_lock lock(reopeningMutex_);
  if (reopened_) return *reopened_;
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
    library->isUnloaded_ = false;  // once is enough
  }
  return *(reopened_ = library);
}

std::shared_ptr<TConfig> TLibrary::GetConfig() const { return Get(&Stores::config); }
std::shared_ptr<TInkDatabase> TLibrary::GetInkDatabase() const { return Get(&Stores::inks); }
std::shared_ptr<TProcFac> TLibrary::GetProcFac() const { return Get(&Stores::processes); }
std::shared_ptr<TInkLimitFac> TLibrary::GetInkLimitFac() const { return Get(&Stores::inkLimits); }
std::shared_ptr<TProcLinkFac> TLibrary::GetProcLinkFac() const { return Get(&Stores::links); }
std::shared_ptr<TProcLinkGCRParFac> TLibrary::GetGCRParFac() const { return Get(&Stores::blackGeneration); }
std::shared_ptr<TGcrBlackGenerationVeltraPresetFac> TLibrary::GetBlackGenerationPresetFac() const {
  return Get(&Stores::blackGenerationPresets);
}
std::shared_ptr<TProcLinkRefinementFactory> TLibrary::GetProcLinkRefinementFactory() const {
  return Get(&Stores::linkRefinements);
}
std::shared_ptr<TRealPitCache> TLibrary::GetRealPitCache() const { return Get(&Stores::dotGains); }
std::shared_ptr<TCurveFactory> TLibrary::GetCurveFactory() const { return Get(&Stores::curves); }
std::shared_ptr<TColTransfFac> TLibrary::GetColTransfFac() const { return Get(&Stores::strategies); }

std::unique_lock<std::recursive_mutex> TLibrary::LockLoading() const { return std::unique_lock(*loading_); }

void TLibrary::Load() {
  {
    const std::scoped_lock lock(storesMutex_);
    isUnloaded_ = false;
    formerStores_.reset();
  }
  dbg("Loading Qor Database on " + Ostrel::ToUTF8String(root_) + ":");
  ReloadConfig();
  LoadStoredCloudCredentials();
  dbg("Loading Curves...");
  Put(&Stores::dotGains, std::make_shared<TRealPitCache>(shared_from_this()));
  Put(&Stores::curves, std::make_shared<TCurveFactory>(shared_from_this()));
  if (CreateIlluminantAndObserverFactory() != 0) {
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  dbg("Loading Inks and Ink Books...");
  Put(&Stores::inks, TInkDatabase::Create(shared_from_this()));
  dbg("Loading Profiles...");
  const auto processes = std::make_shared<TProcFac>();
  processes->SetLibrary(shared_from_this());
  Put(&Stores::processes, processes);
  if (LoadProcesses() != 0) {
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  dbg("Loading Ink Limitations...");
  Put(&Stores::inkLimits, std::make_shared<TInkLimitFac>(shared_from_this()));
  dbg("Loading Black Generation Veltra Preset ...");
  const auto presets = std::make_shared<TGcrBlackGenerationVeltraPresetFac>(shared_from_this());
  presets->LoadPresets();
  Put(&Stores::blackGenerationPresets, presets);
  dbg("Loading Device Links...");
  const auto links = std::make_shared<TProcLinkFac>();
  links->SetLibrary(shared_from_this());
  Put(&Stores::links, links);
  if (links->LoadProcLinks() != 0) {
    status_ = TQor::InitError::NotLoaded;
    return;
  }
  dbg("Loading Black Generation Presets...");
  Put(&Stores::blackGeneration, std::make_shared<TProcLinkGCRParFac>(*this));
  dbg("Loading Device Link refinements...");
  Put(&Stores::linkRefinements, std::make_shared<TProcLinkRefinementFactory>(shared_from_this()));
  dbg("Loading Color Strategies...");
  Put(&Stores::strategies, std::make_shared<TColTransfFac>(shared_from_this()));
  MakeCloudFolder();
  dbg("Qor Database Loaded.");
}

void TLibrary::Unload() {
  auto unloaded = std::make_shared<Stores>();  // goes after the lock
  const std::scoped_lock lock(storesMutex_);
  if (!stores_->config) return;
  unloaded.swap(stores_);
  formerStores_ = unloaded;
  isUnloaded_ = true;
}

TLibrary::Stores::~Stores() {
  if (!config) return;
  const Unloading unloading;
  const auto unload = [](auto& store, std::string_view message) {
    if (store) dbg(message);
    store.reset();
  };
  unload(strategies, "Unloading Color Strategies...");
  unload(linkRefinements, "Unloading Device Link refinements...");
  unload(links, "Unloading Device Links...");
  unload(blackGeneration, "Unloading Black Generation Presets...");
  unload(inkLimits, "Unloading Ink Limitations...");
  standardProcesses.clear();
  unload(processes, "Unloading Profiles...");
  unload(inks, "Unloading Inks and Ink Books...");
  unload(curves, "Unloading Curves...");
  dotGains.reset();
  unload(blackGenerationPresets, "Unloading black generation veltra presets...");
  dbg("Qor Database Unloaded.");
}

int TLibrary::ReloadConfig() {
  Put(&Stores::config, std::make_shared<TConfig>(*this));
  return 0;
}

int TLibrary::ReloadInkDatabase() {
  const auto lock = LockLoading();
  const auto inks = GetInkDatabase();
  if (!inks) return -1;
  return inks->Reload();
}

int TLibrary::CreateIlluminantAndObserverFactory() {
  if (illuminants_) return 0;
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
  illuminants_ = factory;
  return 0;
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
  if (std::ranges::count(standard, nullptr) > 0) return -1;

  const std::scoped_lock lock(storesMutex_);
  stores_->standardProcesses.swap(standard);
  return 0;
}

void TLibrary::MakeCloudFolder() const {
  const fs::path folder = GetPath("cloudproc", {}, {}, "w");
  boost::system::error_code error;
  if (IsDirectory(folder) || !fs::create_directory(folder, error)) return;
  SaveFile(folder / std::string(kProcessIndex), kEmptyProcessIndex);
  GetProcFac()->RegisterProcessIndex(kProcessIndex, folder, false);
}

TQor::QorVersionInfo TLibrary::ReadVersionInfo() const {
  TQor::QorVersionInfo info;
  const fs::path file = GetPath({}, "qor_version_info", "json", {});
  const auto document = LoadJsonFile(file);
  if (!document) return info;
  const auto read = [&](const char* key, auto& value) {
    value = TQor::JsonGetOptional(*document, key, value);
  };
  read("majorVersion", info.majorVersion);
  read("minorVersion", info.minorVersion);
  read("buildNumber", info.buildNumber);
  read("creationTimestamp", info.creationTimestamp);
  read("installTimestamp", info.installTimestamp);
  return info;
}
