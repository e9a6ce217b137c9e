#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/parallel/forks.h"

// Stands for the calling thread as long as that lives.
const std::shared_ptr<const void>& ThisThread();

// What went wrong last with something that threads share. Each hears its own, and who has nothing of his own
// hears the last one.
class ErrorsOfThreads {
 public:
  // A warning goes with what works all the same.
  struct Error {
    std::string text{};
    bool isWarning = false;
  };
  Error Get() const;
  void Set(Error error);
  // Others, too, hear that of this thread, unless they have one: they may have begun what has failed.
  void TellOthers();
  // For everybody, once the thing has changed.
  void Clear();

 private:
  struct Told {
    std::weak_ptr<const void> thread;
    Error error;
  };
  mutable TQor::MutexOverForks mutex_;
  Error last_;
  std::vector<Told> told_;
};
