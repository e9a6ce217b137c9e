#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "process/tproc.h"

// ---- loaded data ----

int TProc::Load() {
  if (isLoaded_) return 0;
  const auto lock = GetLibrary()->LockLoading();
  // Loading may lead back here: a correction for the background converts colours with its own process.
  if (isLoaded_ || isLoading_) return 0;
  struct Loading {
    bool& now;
    explicit Loading(bool& flag) : now(flag) { now = true; }
    ~Loading() { now = false; }
  } const loading(isLoading_);
  const int result = DoLoad();
  if (result == 0) isLoaded_ = true;
  return result;
}

int TProc::DoLoad() {
  error_mess_fl("TProc::Load virtual method Load not defined");
  return -1;
}

void TProc::FreeLoadedData() {
  const std::scoped_lock lock(cacheMutex_);
  isLoaded_ = false;
  whites_.clear();
  blackOfLightness_.clear();
  contentHash_.clear();
}

void TProc::Unload() {
  FreeLoadedData();
  SetError(0);
}

void TProc::Clear() {
  Unload();
  FillData({});
  {
    const std::scoped_lock lock(cloudMutex_);
    cloudInfo_.reset();
    cloudInfoLoaded_ = false;
    hasEditRights_ = true;
  }
  isModified_ = false;
  subFolder_.clear();
  fileTime_.reset();
}
