#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

// A server on this machine that gives everybody the same bytes, and then waits until the caller has gone.
class AnsweringMachine {
 public:
  explicit AnsweringMachine(const std::string& answer);
  // Gives the calls of each connection these answers, one a little more than a second after the other, and
  // then ends it.
  explicit AnsweringMachine(const std::vector<std::vector<std::string>>& connections);
  ~AnsweringMachine();
  AnsweringMachine(const AnsweringMachine&) = delete;

  std::string Domain() const;
  int CountCalls() const { return calls_; }

 private:
  explicit AnsweringMachine(const std::function<void(AnsweringMachine& machine)>& work);
  void Answer(const std::string& answer);
  void Answer(const std::vector<std::vector<std::string>>& connections);

  const int listener_;
  std::atomic<int> calls_ = 0;
  std::jthread thread_;
};
