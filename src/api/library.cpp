#include "tqor/library.h"

#include <algorithm>
#include <boost/filesystem/directory.hpp>
#include <functional>
#include <optional>

#include "api/exported.h"
#include "devicelink/tproc_link_fac.h"
#include "library/shared_library.h"
#include "library/tconfig.h"
#include "library/tlibraryfactory.h"
#include "process/tprocfac.h"

using TQor::InitError;

namespace {

// What the host can do; the engine has told what it found.
std::string WhyNotOpen(const std::string& root, InitError error) {
  if (error == InitError::OtherCurveRoot)
    return "The library \"" + root + "\" is open with another folder of curves.";
  boost::system::error_code failure;
  fs::directory_iterator folder(Ostrel::FromUTF8String(root), failure);
  for (; !failure && folder != fs::directory_iterator(); folder.increment(failure))
    if (const fs::path& path = folder->path(); IsDirectory(path / "r") && IsDirectory(path / "w"))
      return "\"" + root + "\" is no library; there is \"" + Ostrel::ToUTF8String(path) + "\".";
  return "\"" + root +
         "\" is no library that can be opened. To begin one, copy the empty library that is installed in "
         "share/tqor.";
}

}  // namespace

LibraryHandle TQor_Init(const std::string& root, const std::string& curveRoot, InitError* error,
                        bool synchronize, bool forceNew) {
  InitError status = InitError::NotLoaded;
  LibraryHandle library = Guarded(LibraryHandle(), [&] {
    return TLibraryFactory::Instance().GetLibrary(
        {Ostrel::FromUTF8String(root), Ostrel::FromUTF8String(curveRoot), synchronize, forceNew}, status);
  });
  if (!library) error_mess_fl(WhyNotOpen(root, status));
  Write(error, status);
  return library;
}

void TQor_CheckDataTree(const std::string& root, const std::string& curveRoot, InitError* error) {
  TQor_Init(root, curveRoot, error);
}

// ---- one library for the whole program ----

namespace {

// What the host throws goes to the error list.
std::function<void()> Guard(std::function<void()> callback) {
  if (!callback) return nullptr;
  return [callback = std::move(callback)] {
    Guarded(false, [&] {
      callback();
      return true;
    });
  };
}

}  // namespace

int TQor_Init(const TQor_RootDirChangeHandlers* handlers, int* id) {
  return static_cast<int>(Guarded(InitError::NotLoaded, [&] {
    SharedLibrary& shared = SharedLibrary::Instance();
    if (!handlers) return shared.Use();
    TQor_RootDirChangeHandlers guarded;
    guarded.beforeChange = Guard(handlers->beforeChange);
    guarded.afterChange = Guard(handlers->afterChange);
    return shared.Register(guarded, *id);
  }));
}

int TQor_InitQorRootDirSpec(const char* root, const char* curveRoot,
                            const TQor_RootDirChangeHandlers* handlers, int* id) {
  if (!root) return Told(-1);
  return Guarded(-1, [&] {
    SharedLibrary::Instance().SetRoots(
        Ostrel::FromUTF8String(root),
        curveRoot ? std::optional(Ostrel::FromUTF8String(curveRoot)) : std::nullopt);
    return TQor_Init(handlers, id);
  });
}

int TQor_End(int id) {
  SharedLibrary::Instance().End(id);
  return 0;
}

int TQor_NeedTQorEnd() { return SharedLibrary::Instance().IsNeeded(); }

LibraryHandle TQor_GetLib() { return Told(SharedLibrary::Instance().Get()); }

// ---- the tree ----

namespace {

std::string FolderText(const fs::path& folder) {
  return folder.empty() ? "" : Ostrel::ToUTF8String(folder) + "/";
}

// Puts the path into the buffer of a host. -1 when it does not fit; else the status.
int PutPath(const std::string& path, int status, char* buffer, int size) {
  if (buffer && path.size() < static_cast<std::size_t>(std::max(size, 0))) {
    strncpy_w0(buffer, size, path);
    return status;
  }
  if (buffer && size > 0) *buffer = 0;
  return -1;
}

FileName FormOf(bool encodeName) { return encodeName ? FileName::encoded : FileName::plain; }

}  // namespace

std::string TQor_GetRoot(LibraryHandle library) {
  return Exported(library, std::string(), [](TLibrary& l) { return FolderText(l.GetRoot()); });
}

std::string TQor_GetCurveRoot(LibraryHandle library) {
  return Exported(library, std::string(), [](TLibrary& l) { return FolderText(l.GetCurveRoot()); });
}

int TQor_GetPath(LibraryHandle library, char* buffer, int size, const char* subfolder, const char* name,
                 const char* extension, const char* area, bool encodeName, const char* illegalCharacters) {
  return Exported(library, -1, [&](TLibrary& l) {
    const fs::path path = l.GetPath(View(subfolder), View(name), View(extension), View(area),
                                    FormOf(encodeName), View(illegalCharacters));
    return PutPath(View(name).empty() ? FolderText(path) : Ostrel::ToUTF8String(path), path.empty() ? -1 : 0,
                   buffer, size);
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

// ---- changes of other programs ----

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

bool TQor_DisableDBSearch(LibraryHandle library, bool disable) {
  return Exported(library, false, [&](TLibrary& l) {
    const auto processes = l.GetProcFac();
    const auto links = l.GetProcLinkFac();
    if (!processes || !links) return false;
    processes->DisableDBSearch(disable);
    return links->SetDisableDBSearch(disable);
  });
}

// ---- configuration and versions ----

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

const char* TQor_VersionString() { return TLibrary::kEngine; }
