#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "platform/parallel/forks.h"

// What single colours print, of which each is made when a pixel first has it: for those that no table tells.
// Any number of threads use it at once. Whatever it prints is told by the colour alone, and may be made
// twice.
class ColoursOnDemand {
 public:
  // So many bytes tell a colour, and what it prints.
  ColoursOnDemand(std::size_t bytes, std::size_t printedBytes);

  // Of colours that stand one after the other, as what they print does then. `make` is asked for the others
  // on this thread. False when one fails.
  using Make = std::function<bool(std::size_t colour, std::span<std::uint8_t> printed)>;
  bool Print(std::span<const std::uint8_t> colours, std::span<std::uint8_t> printed, const Make& make);

 private:
  struct Known;
  std::shared_ptr<Known> GetKnown() const;
  // To the latest ones, which it answers.
  std::shared_ptr<Known> Add(std::span<const std::uint8_t> colour, std::span<const std::uint8_t> printed);

  const std::size_t bytes_, printedBytes_;
  mutable TQor::MutexOverForks mutex_{};  // of who adds one, or takes the table
  std::shared_ptr<Known> known_;
};
