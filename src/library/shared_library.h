#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "tqor/library.h"

// The library that a whole program shares. Its roots come from the environment unless they are told, and new
// ones count when nobody uses it any more.
class SharedLibrary {
 public:
  static SharedLibrary& Instance();

  // Without a curve root the one told before stays.
  void SetRoots(const fs::path& root, const std::optional<fs::path>& curveRoot);

  // Opens it and counts a use. Both answer how the last opening went.
  TQor::InitError Use() { return Open().status; }
  // The registration holds it, too, and has a number of its own.
  TQor::InitError Register(const TQor_RootDirChangeHandlers& handlers, int& id);
  // The registration of that number, or one use for -1. It closes with the last of them.
  void End(int id);

  bool IsNeeded() const;
  std::shared_ptr<TQorLibrary> Get() const;

 private:
  struct Current {
    std::shared_ptr<TQorLibrary> library;
    TQor::InitError status = TQor::InitError::None;
    bool hasDefaultCurveRoot = false;
  };
  Current Open();
  void ReadEnvironment();
  bool HasWantedRoots() const;
  void Call(std::function<void()> TQor_RootDirChangeHandlers::*callback);

  mutable TQor::MutexOverForks mutex_;
  fs::path root_, curveRoot_;  // wanted
  Current current_;
  std::uint64_t uses_ = 0;
  int nextId_ = 0;
  std::map<int, TQor_RootDirChangeHandlers> handlers_;
};
