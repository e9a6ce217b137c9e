#pragma once

#include <string>
#include <utility>

// What became of a change: it was made, or the reason why not.
class ChangeOutcome {
 public:
  ChangeOutcome() = default;  // made
  static ChangeOutcome Refused(std::string reason) {
    ChangeOutcome outcome;
    outcome.reason_ = reason.empty() ? "It is not possible." : std::move(reason);
    return outcome;
  }

  explicit operator bool() const { return reason_.empty(); }
  const std::string& WhyNot() const { return reason_; }

 private:
  std::string reason_;
};
