#pragma once

#include <sys/resource.h>

#include <csignal>

// While it lives, no file of this process grows beyond so many bytes. Locks need a few.
class FullDisk {
 public:
  explicit FullDisk(rlim_t mostBytes = 100) {
    getrlimit(RLIMIT_FSIZE, &before_);
    const rlimit full{mostBytes, before_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &before_);
    std::signal(SIGXFSZ, handler_);
  }

 private:
  void (*handler_)(int) = std::signal(SIGXFSZ, SIG_IGN);
  rlimit before_{};
};
