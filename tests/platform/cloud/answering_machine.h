#pragma once

#include <atomic>
#include <string>
#include <thread>

// A server on this machine that gives everybody the same bytes, and then waits until the caller has gone.
class AnsweringMachine {
 public:
  explicit AnsweringMachine(const std::string& answer);
  ~AnsweringMachine();
  AnsweringMachine(const AnsweringMachine&) = delete;

  std::string Domain() const;
  bool WasCalled() const { return wasCalled_; }

 private:
  void Answer(const std::string& answer);

  const int listener_;
  std::atomic<bool> wasCalled_ = false;
  std::jthread thread_;
};
