#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/host_calls.h"
#include "platform/text/names.h"
#include "tqor/cloud_credentials.h"
#include "tqor/colour.h"
#include "tqor/library.h"

class TColTransfFac;
class TConfig;
class TCurveFactory;
class TGcrBlackGenerationVeltraPresetFac;
class TIlluminantFactory;
class TInkDatabase;
class TInkLimitFac;
class TProc;
class TProcFac;
class TProcLinkFac;
class TProcLinkGCRParFac;
class TProcLinkRefinementFactory;
class TRealPitCache;
namespace Mavel {
class Library;
}
namespace TQor {
class CloudStates;
}

// How a name becomes a file name: as it is, or with the characters escaped that the place does not allow.
enum class FileName { plain, encoded };
enum class ReportMissing { no, yes };

// Without "." and "..", "/" at the end, or a look at the disk.
fs::path NormalizeRootPath(const fs::path& path);

struct FoundFile {
  int status;     // 0 found, -1 the name makes no path, -2 not there
  fs::path path;  // where it is, or would be
};

// One opened folder tree. It holds the stores of all resources, while it is loaded, and makes every path.
//
// Below the root lie the areas "r", which is only read, and "w". Both have the same subfolders; a file in "w"
// hides the file of that name in "r". In the name of a subfolder a full stop separates levels: "idb.json".
class TLibrary : public std::enable_shared_from_this<TLibrary> {
 public:
  static constexpr char kEngine[] = "Qor V25.03";

  // Examines the folders only.
  TLibrary(const fs::path& root, const fs::path& curveRoot);
  ~TLibrary();
  TLibrary(const TLibrary&) = delete;
  TLibrary& operator=(const TLibrary&) = delete;

  TQor::InitError GetStatus() const { return status_; }
  std::shared_ptr<TLibrary> GetSharedPtr() { return shared_from_this(); }

  // Fills the stores; the status tells how it went: tlibrary_load.cpp
  void Load();
  // Empties them, in any state. Whoever holds a resource goes on with it: when that needs a store, the tree
  // is opened once more, for such resources alone, and closed with the last of them. They can't be saved any
  // more.
  void Unload();
  bool IsLoaded() const;
  // As long as somebody holds this, the stores stay as they are, also when the last handle goes meanwhile.
  std::shared_ptr<const void> StayLoaded() const;
  int ReloadConfig();
  // Reads the ink books again, without their unsaved changes.
  int ReloadInkDatabase();
  TQor::QorVersionInfo ReadVersionInfo() const;

  // Other programs may change the tree, too: tlibrary_synchronize.cpp
  bool NeedsSynchronize() const;
  TQor::SynchronizationResult Synchronize();
  TQor::SynchronizationResult SynchronizeICCProfiles();
  std::shared_ptr<TQor::SynchronizationBlocker> BlockSynchronization();

  // Rises with every change of an ink, a process or a light of this library, whoever made it. Who keeps what
  // he makes of them notes the number before he asks for them, and makes it anew when the number has risen.
  int GetChangeNumber() const { return changeNumber_; }
  void RaiseChangeNumber() { ++changeNumber_; }  // after the change

  // ---- paths ----
  const fs::path& GetRoot() const { return root_; }
  const fs::path& GetCurveRoot() const { return curveRoot_; }
  // The curves there, also those that hosts have open; null without that folder.
  const std::shared_ptr<Mavel::Library>& GetCurveFiles() const { return curveFiles_; }
  // The default place of the curves of a library; empty when there is no such folder.
  static fs::path GetCurveRootPath(const fs::path& root);

  // Empty when the name has another extension (plain names only) or leads out of the area. Area "" is the
  // root itself, and an empty name the folder.
  fs::path GetPath(std::string_view subfolder, std::string_view name, std::string_view extension,
                   std::string_view area, FileName form = FileName::plain,
                   std::string_view illegalCharacters = kNameSet) const;
  // In "w", then in "r".
  FoundFile SearchFile(std::string_view subfolder, std::string_view name, std::string_view extension,
                       FileName form, ReportMissing report,
                       std::string_view illegalCharacters = kNameSet) const;
  FoundFile SearchFileInDirectory(std::string_view subfolder, std::string_view name,
                                  std::string_view extension, std::string_view area, FileName form,
                                  ReportMissing report, std::string_view illegalCharacters = kNameSet) const;
  fs::path GetCurvePath(std::string_view name, std::string_view extension) const;

  // Makes the subfolder where it is missing; 0 or -1.
  enum class Areas { both, onlyWritable };
  int MakeProduct(std::string_view subfolder, Areas areas) const;
  // Whether the read area has something in that subfolder whose name begins with "HPI".
  bool HasHpResources(std::string_view subfolder) const;
  static bool RemoveFile(const fs::path& path);
  static bool RemoveDirectoryTree(const fs::path& path);

  // ---- stores; empty before the load, and where the tree cannot be opened ----
  std::shared_ptr<TConfig> GetConfig() const;
  std::shared_ptr<TInkDatabase> GetInkDatabase() const;
  std::shared_ptr<TProcFac> GetProcFac() const;
  std::shared_ptr<TInkLimitFac> GetInkLimitFac() const;
  std::shared_ptr<TProcLinkFac> GetProcLinkFac() const;
  std::shared_ptr<TProcLinkGCRParFac> GetGCRParFac() const;
  std::shared_ptr<TGcrBlackGenerationVeltraPresetFac> GetBlackGenerationPresetFac() const;
  std::shared_ptr<TProcLinkRefinementFactory> GetProcLinkRefinementFactory() const;
  std::shared_ptr<TRealPitCache> GetRealPitCache() const;
  std::shared_ptr<TCurveFactory> GetCurveFactory() const;
  std::shared_ptr<TColTransfFac> GetColTransfFac() const;

  // Whoever loads a process or an ink on first use holds this. It comes before every lock of the stores, and
  // the body of a parallel loop never takes it.
  TQor::CallLock LockLoading() const;

  // ---- with what a repository of shared colours is asked: tlibrary_credentials.cpp ----
  // The stored credentials, unless the host has set others for this session. Null before the load.
  std::shared_ptr<const TVanuCloudCredentials> GetSessionCredentials() const;
  TQor::VanuCloudCredentialsType GetCredentialsType() const;
  void SetSessionCredentials(const TVanuCloudCredentials& credentials);
  void UseStoredCredentials();
  // Takes over a change of the store; those of a session stay.
  void LoadStoredCloudCredentials();
  // What the library keeps about that repository, by the names of its objects.
  TQor::CloudStates& GetCloudStates() const { return *cloudStates_; }

  // ---- lights, which outlive the unloading, since processes that a host keeps still convert:
  //      tlibrary_illuminants.cpp ----
  std::shared_ptr<TIlluminantFactory> GetIlluminantFactory() const { return illuminants_; }
  // Null for one that the library lacks.
  const TIlluminant* GetIlluminant(std::string_view name) const;
  const TIlluminant* GetIlluminant(double kelvin) const;
  // The same as by name, with a message for an unknown one.
  const TIlluminant* FindIlluminant(std::string_view name) const;
  // Also writes its file, for the next time. -1 when either fails; without a file it still serves while the
  // library is open.
  int AddIlluminant(const TSpectrum& power, std::string_view name);
  // Of its spectrum, whatever its power: libraries can have other lights of one name. Empty for the default
  // one, which all have, and for one that the library lacks.
  std::string GetDigestOfLight(std::string_view name) const;
  // What colours are meant for when nothing else is said.
  const TIlluminant* GetDefaultIlluminant() const { return defaultIlluminant_; }  // "CIE Illuminant D50"
  const TObserver* GetDefaultObserver() const { return &defaultObserver_; }       // "2 degree"
  const TMeasGeom* GetDefaultGeometry() const { return &defaultGeometry_; }       // "Ill 45, Obs 0"
  // The white of that light for that observer; null for the defaults.
  void GetWhiteXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) const;

 private:
  int CreateIlluminantAndObserverFactory();
  // Lists the processes of the tree; again, it takes over what has changed. -1 without those that everything
  // stands on.
  int LoadProcesses();
  // Comes last, so that a failed load leaves the tree as it was.
  void MakeCloudFolder() const;
  bool HasAreas() const;
  // With a message, when not: a drive can be away for a while, and what was loaded then stays.
  bool IsThere() const;
  bool IsSynchronizationBlocked() const;

  const fs::path root_, curveRoot_;
  const std::shared_ptr<Mavel::Library> curveFiles_;
  TQor::InitError status_ = TQor::InitError::None;
  const std::unique_ptr<TQor::CloudStates> cloudStates_;

  std::shared_ptr<TIlluminantFactory> illuminants_;
  const TIlluminant* defaultIlluminant_ = nullptr;
  const TObserver defaultObserver_{"2 degree"};
  const TMeasGeom defaultGeometry_{"Ill 45, Obs 0"};
  std::array<double, 3> white_{};

  // Of all that belong to one opening of the tree.
  using LoadingLock = TQor::OfEachProcess<TQor::CallMutex>;
  std::shared_ptr<const LoadingLock> loading_ = std::make_shared<LoadingLock>();
  mutable TQor::MutexOverForks storesMutex_;
  struct StoreKind;  // how each of them loads, follows other programs and unloads: stores/store_kinds.cpp
  struct Stores {
    ~Stores();

    std::shared_ptr<TConfig> config;
    std::shared_ptr<TRealPitCache> dotGains;
    std::shared_ptr<TCurveFactory> curves;
    std::shared_ptr<TInkDatabase> inks;
    std::shared_ptr<TProcFac> processes;
    std::shared_ptr<TInkLimitFac> inkLimits;
    std::shared_ptr<TProcLinkFac> links;
    std::shared_ptr<TProcLinkGCRParFac> blackGeneration;
    std::shared_ptr<TGcrBlackGenerationVeltraPresetFac> blackGenerationPresets;
    std::shared_ptr<TProcLinkRefinementFactory> linkRefinements;
    std::shared_ptr<TColTransfFac> strategies;
    std::vector<std::shared_ptr<TProc>> standardProcesses;  // "spec", XYZ and Lab are always in use
  };
  std::shared_ptr<Stores> stores_ = std::make_shared<Stores>();
  std::weak_ptr<Stores> formerStores_;  // for those who work with them
  bool isUnloaded_ = false;
  template <class Store>
  std::shared_ptr<Store> Get(std::shared_ptr<Store> Stores::*place) const;
  template <class Store>
  int Put(std::shared_ptr<Store> Stores::*place, std::shared_ptr<Store> store);
  std::shared_ptr<Stores> GetStores() const;  // null after the unloading

  // The tree as it is opened once more; null for stores that are going. Nothing in there knows this library,
  // so that both can go.
  const TLibrary* Reopen() const;
  TQor::OfEachProcess<std::mutex> reopeningMutex_;
  mutable std::shared_ptr<TLibrary> reopened_;

  struct {
    TQor::VanuCloudCredentialsType type = TQor::VanuCloudCredentialsType::Stored;
    std::shared_ptr<const TVanuCloudCredentials> current;
  } credentials_;  // under the lock of the stores

  std::atomic<int> changeNumber_ = 0;
  std::weak_ptr<TQor::SynchronizationBlocker> blocker_;  // under the lock of loading
};
