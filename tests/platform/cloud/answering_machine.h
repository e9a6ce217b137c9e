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
  int CountCalls() const { return calls_; }

 private:
  void Answer(const std::string& answer);

  const int listener_;
  std::atomic<int> calls_ = 0;
  std::jthread thread_;
};
