#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "platform/cloud/testing.h"

// Happens to one request of this process to a repository, while it lives: it is refused, or its answer gets
// lost, or the user asks to stop, or the program is killed, for which Killed is thrown.
class CloudAccident {
 public:
  enum class Kind { refused, unanswered, stopped, killed };
  struct Killed {};

  // Requests are counted from 1, without those inside of others.
  CloudAccident(int number, Kind kind)
      : script_([this, number,
                 kind](const Cloud::Testing::Exchange& exchange) -> std::optional<Cloud::Testing::Refusal> {
          if (exchange.child) return std::nullopt;
          if (!exchange.done) ++count_;
          if (count_ != number || exchange.done != (kind != Kind::refused)) return std::nullopt;
          if (kind == Kind::killed) throw Killed();
          if (kind != Kind::stopped) return Cloud::Testing::Refusal{500, "broken"};
          isStopped_ = true;
          return std::nullopt;
        }) {}

  // For the function that is watched.
  std::function<bool(int)> GetProgress() {
    return [this](int percent) {
      EXPECT_TRUE(percent >= percent_ && percent <= 100) << percent << " after " << percent_;
      percent_ = percent;
      return isStopped_.load();
    };
  }
  int CountRequests() const { return count_; }

 private:
  // Uploads run beside the thread that asks.
  std::atomic<int> count_ = 0;
  std::atomic<bool> isStopped_ = false;
  int percent_ = 0;
  Cloud::Testing::ScriptGuard script_;
};

// Attempts something with an accident at its first request, then at the second and so on, until it gets
// through; with each kind of them. `attempt` is given the progress function, `check` what went before.
template <class Attempt, class Check>
void TryWithEveryAccident(Attempt attempt, Check check) {
  using enum CloudAccident::Kind;
  for (const auto& [kind, name] :
       {std::pair(refused, "refused "), {unanswered, "unanswered "}, {stopped, "stopped "}})
    for (int number = 1, requests = 1; number <= requests + 1; ++number) {
      {
        CloudAccident accident(number, kind);
        attempt(accident.GetProgress());
        requests = accident.CountRequests();
      }
      check(name + std::to_string(number));
    }
}
