#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <vector>

#include "platform/numeric/tetrab.h"
#include "platform/parallel/forks.h"

// The points of a table that are made when a colour first lies beside them: most never are.
class PointsOnDemand {
 public:
  // A point on the first inputs alone has the vertices on all others. The table outlives it.
  PointsOnDemand(md_tetrab& table, int inputs);

  // Makes the points around cells, which are told by their first one, or a single one, as far as they are
  // missing. Any number of threads do so at once. False when one fails.
  using Make = std::function<bool(std::size_t point, std::span<std::uint8_t> vertices)>;
  bool Complete(std::span<const std::uint32_t> cells, const Make& make);
  bool Complete(std::size_t point, const Make& make);
  bool IsMade(std::size_t point) const { return points_[point].load(std::memory_order_acquire); }

  // One that was made before, for a table that nobody uses yet.
  void Put(std::size_t point, std::span<const std::uint8_t> vertices);

  // Held by who reads the table: it reads more than it needs.
  std::shared_lock<std::shared_mutex> Read() {
    Locks& locks = *locks_;
    const std::scoped_lock turn(locks.turn);
    return std::shared_lock(locks.inUse);
  }

 private:
  md_tetrab& table_;
  std::vector<std::size_t> corners_;  // from the first point of a cell
  std::vector<std::atomic<bool>, ZeroedMemory<std::atomic<bool>>> cells_;
  std::vector<std::atomic<bool>, ZeroedMemory<std::atomic<bool>>> points_;  // each made under its part's lock
  struct Locks {
    // So many that threads seldom wait for each other.
    std::array<std::mutex, 64> parts;
    std::shared_mutex inUse;
    // Held by who waits for the table. Without it, threads that read would let no other write while any of
    // them reads, which many do all the time.
    std::mutex turn;
  };
  TQor::OfEachProcess<Locks> locks_{};
};
