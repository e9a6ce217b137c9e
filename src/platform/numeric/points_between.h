#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>

// Points between those of a table from Lab to inks, in cells whose corners have quite different inks: a
// mixture of these can print another colour than any of them. Each point is made when a colour first lies
// beside it. Cells that touch have the same points there.
//
// Where even these have quite different inks, a colour gets those of the nearest ones: there a plate may
// jump, and the colour doesn't.
class PointsBetween {
 public:
  static constexpr std::size_t kLab = 3, kMostInputs = kLab + 1;
  // Of the squares of how far corners lie from the first one, of every fourth ink together. With less they
  // hardly ever print another colour together.
  static constexpr float kFarApart = 48 * 48;

  // Changes a mixture of corners, which are told by their inks one after the other and their shares, until it
  // prints the colour that lies there between theirs. Any number of threads ask at once.
  using Correct = std::function<void(std::span<const float> corners, std::span<const float> shares,
                                     std::span<float> mixture)>;

  // Of tables with one more input, black, or without.
  PointsBetween(std::size_t inks, std::size_t inputs, Correct correct)
      : inks_(inks), inputs_(inputs), correct_(std::move(correct)) {}

  // Whether corners, whose values take a multiple of four, are far apart.
  template <class Value, std::size_t corners>
  bool Concern(Value* const (&values)[corners]) const {
    float apart[4] = {};
    for (std::size_t j = 0; j < inks_; j += 4)
      for (std::size_t k = 1; k < corners; ++k)
        for (int c = 0; c < 4; ++c) {
          const float distance = values[k][j + c] - values[0][j + c];
          apart[c] += distance * distance;
        }
    return std::ranges::any_of(apart, [](float inks) { return inks > kFarApart; });
  }

  struct Place {
    std::uint64_t cell;
    std::array<float, kMostInputs> parts;  // how far into it, from 0 to 1
  };
  // The inks of the table behind the first corner of the cell on a set of inputs, the first one in the lowest
  // bit. Null when they cannot be calculated.
  using Corner = std::function<const float*(unsigned inputs)>;
  // Cells of the last colours, in which the next ones often lie.
  struct Cell;
  struct Recent {
    std::array<std::pair<std::uint64_t, std::shared_ptr<Cell>>, 61> cells{};
  };
  // False when a corner fails.
  bool Mix(const Place& place, const Corner& corner, Recent& recent, float* colour) const;

 private:
  // On each axis of Lab, in so many parts of a cell.
  static constexpr int kParts = 4, kPoints = kParts + 1;
  std::shared_ptr<Cell> FindCell(std::uint64_t number) const;
  // Null when a corner fails.
  const float* FindPoint(Cell& cell, const std::array<int, kMostInputs>& index, const Corner& corner) const;

  bool AreFar(const float* a, const float* b) const;

  const std::size_t inks_, inputs_;
  const Correct correct_;
  struct Part {
    std::mutex mutex;
    std::unordered_map<std::uint64_t, std::shared_ptr<Cell>> known;
  };
  // So many that threads seldom wait for each other.
  mutable std::array<Part, 64> parts_;
};
