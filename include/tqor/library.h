#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "tqor/export.h"

// Opening a library: a folder tree that holds profiles, measured presses, ink books and strategies. Texts are
// UTF-8. All functions may be called from any thread, which progress and log functions of the host may wait
// for.
//
// To begin one of your own, copy the folder share/tqor of the installation, and open "library" in the copy.
// It holds what every library needs, and the engine makes all else:
//
//   library/r                              what came with the library, which is only read
//   library/w                              what programs store, whose files hide those of that name in "r"
//   library/r/cmn/*.ill                    lights, "CIE Illuminant D50" among them
//   library/r/cmn/zelqor_proc.res          the list of processes
//   library/w/dorvu/zelqor_proc_link.res   a list of device links, here or in another folder of "w"
//   zel_data_dgc_v010                      curves, for programs that make some
//
// ICC profiles come in by TQor_ProcNewImportICC, and measured charts by TQor_ProcNewImportCGATS. Standard
// inks, cyan to violet, are there without an ink book. When a library doesn't open, TQor_TakeMessages tells
// why.

class TLibrary;

namespace TQor {

enum class InitError : std::int32_t {
  None = 0,
  NotLoaded = -1,       // a store of the library could not be read
  NoAreas = -2,         // no root, or one of its folders "r" and "w" is not there
  NoProcessIndex = -3,  // neither area holds "cmn/zelqor_proc.res", as in an empty folder or without one
  OtherCurveRoot = -4   // the library is open with another curve root
};

enum class SynchronizationResult : std::int32_t {
  Failed = -1,  // when the folder is not there now, as on a drive that is away, all stays as it was loaded
  NothingChanged = 0,
  Synchronized = 1,
  Blocked = 2  // somebody holds a SynchronizationBlocker
};

// While one lives, no library of that root takes over changes of other programs.
class SynchronizationBlocker;

// Which data a library holds. Times are milliseconds since 1970.
struct QorVersionInfo {
  std::int32_t majorVersion = -1, minorVersion = -1, buildNumber = -1;
  std::int64_t creationTimestamp = 0, installTimestamp = 0;
};

}  // namespace TQor

// An open library. Copies stand for the same opening; the library unloads when the last of them goes. Objects
// that came from it stay good.
class TQOR_EXPORT TQorLibrary {
 public:
  // Those who open a root share one handle, never emptied: there is no move.
  TQorLibrary(const TQorLibrary&) = default;
  TQorLibrary& operator=(const TQorLibrary&) = default;

  // For the engine itself.
  std::shared_ptr<TLibrary> Get() const;

 private:
  friend class TLibraryFactory;
  struct Opening;
  explicit TQorLibrary(std::shared_ptr<Opening> opening) : opening_(std::move(opening)) {}

  std::shared_ptr<Opening> opening_;
};

// The library of that root, which all who open it share; empty when it cannot be opened. Without a curve root
// it is the folder "zel_data_dgc_v010" beside the root. `synchronize` takes over what other programs have
// changed; `forceNew` opens the root anew, beside those who have it open.
TQOR_EXPORT std::shared_ptr<TQorLibrary> TQor_Init(const std::string& root, const std::string& curveRoot = {},
                                                   TQor::InitError* error = nullptr, bool synchronize = false,
                                                   bool forceNew = false);
// Tells whether the library opens.
TQOR_EXPORT void TQor_CheckDataTree(const std::string& root, const std::string& curveRoot,
                                    TQor::InitError* error);

// ---- one library for the whole program ----
// For hosts whose parts don't hand a library around. Its roots come from the environment, ZEL_QOR or else
// ZEL_DATA_QOR and ZEL_DATA_DGC, unless they are told. New ones count when nobody uses the library any more.

// Called around a change of the roots, without any lock. Only afterChange may call TQor_Init.
struct TQor_RootDirChangeHandlers {
  std::function<void()> beforeChange, afterChange;
};

// Opens the library. Without handlers this is one use of it, until TQor_End(-1); otherwise the handlers are
// registered, and `id` names them for TQor_End. Answers the TQor::InitError of the last opening.
TQOR_EXPORT int TQor_Init(const TQor_RootDirChangeHandlers* handlers, int* id);
// The same with roots; a null curve root leaves the one told before. -1 without a root.
TQOR_EXPORT int TQor_InitQorRootDirSpec(const char* root, const char* curveRoot,
                                        const TQor_RootDirChangeHandlers* handlers, int* id);
// Lets go of the library with the last use and the last handlers; 0.
TQOR_EXPORT int TQor_End(int id);
// 1 while TQor_End is still to be called, otherwise 0.
TQOR_EXPORT int TQor_NeedTQorEnd();
TQOR_EXPORT std::shared_ptr<TQorLibrary> TQor_GetLib();

// ---- the tree ----
// An empty library gives the value in brackets.

// Absolute folders, with "/" at the end ("").
TQOR_EXPORT std::string TQor_GetRoot(std::shared_ptr<TQorLibrary> library);
TQOR_EXPORT std::string TQor_GetCurveRoot(std::shared_ptr<TQorLibrary> library);

// The path of a file in the area "r" or "w", or of the folder, with "/" at the end, when the name is empty. A
// full stop in the subfolder separates levels. `encodeName` escapes the illegal characters of the name;
// otherwise the name may end with the extension, but with no other. 0; -1, with an empty text, for a name
// that leads out of its folder and for a buffer too small (-1).
TQOR_EXPORT int TQor_GetPath(std::shared_ptr<TQorLibrary> library, char* buffer, int size,
                             const char* subfolder, const char* name, const char* extension, const char* area,
                             bool encodeName, const char* illegalCharacters);
// The file in "w" or else in "r". 0 found, -1 no such path or a buffer too small, -2 not found (-1).
TQOR_EXPORT int TQor_SearchFile(std::shared_ptr<TQorLibrary> library, char* buffer, int size,
                                const char* subfolder, const char* name, const char* extension,
                                bool encodeName, const char* illegalCharacters);
// In one area only, or in both for an empty one.
TQOR_EXPORT int TQor_SearchFileInQorDirectory(std::shared_ptr<TQorLibrary> library, char* buffer, int size,
                                              const char* subfolder, const char* name, const char* extension,
                                              const char* area, bool encodeName,
                                              const char* illegalCharacters);
// Makes a subfolder in both areas; 0 or -1 (-1).
TQOR_EXPORT int TQor_MakeProduct(std::shared_ptr<TQorLibrary> library, const char* subfolder);

// ---- changes of other programs ----
// What others store after the opening, such as a new press, is there after TQor_Synchronize; so it is for
// them with what this program stores. Jobs that run go on as they have begun. Where a press and its inks can
// change together, a host gets the inks and begins the job before or after the call: one that begins
// meanwhile can meet the new press and the former ink.

TQOR_EXPORT bool TQor_NeedsSynchronize(std::shared_ptr<TQorLibrary> library);                    // (false)
TQOR_EXPORT TQor::SynchronizationResult TQor_Synchronize(std::shared_ptr<TQorLibrary> library);  // (Failed)
// Only new and changed profiles.
TQOR_EXPORT TQor::SynchronizationResult TQor_SynchronizeICCProfiles(std::shared_ptr<TQorLibrary> library);
TQOR_EXPORT std::shared_ptr<TQor::SynchronizationBlocker> TQor_BlockSynchronization(
    std::shared_ptr<TQorLibrary> library);

// Whether processes of inks and device links are always made anew, where the library has one that would do.
// Answers what it was for device links (false).
TQOR_EXPORT bool TQor_DisableDBSearch(std::shared_ptr<TQorLibrary> library, bool disable);

// ---- configuration and versions ----

// A number of the file "qor.cfg"; the default when it has none.
TQOR_EXPORT int TQor_GetConfigItem(std::shared_ptr<TQorLibrary> library, const char* topic, const char* key,
                                   int otherwise);
TQOR_EXPORT int TQor_ReloadConfig(std::shared_ptr<TQorLibrary> library);  // 0 (-1)
TQOR_EXPORT TQor::QorVersionInfo TQor_GetQorVersionInfo(std::shared_ptr<TQorLibrary> library);
TQOR_EXPORT const char* TQor_VersionString();
