#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/numeric/large_table.h"

// Cells of a table from Lab to inks whose corners mix to other colours than those between them: where other
// inks take over, or the inks of a press end. Mixtures there are changed until they print what a colour does
// by itself. That is found when a colour first lies near by.
class BentCells {
 public:
  static constexpr std::size_t kMostInputs = 4;  // Lab, and black or none
  // Of the squares of how far corners lie from the first one, of every fourth ink together. With less they
  // hardly ever print another colour together.
  static constexpr float kFarApart = 48 * 48;

  // Changes a mixture of the table until it prints what the colour does by itself, which the inputs tell.
  // False when it does so already, nothing when that can't be found. Any number of threads ask at once.
  using Correct = std::function<std::optional<bool>(std::span<const float> colour, std::span<float> mixture)>;

  // Of a table with so many points. On each input cells are so wide.
  BentCells(std::size_t inks, std::size_t points, std::vector<float> widths, Correct correct)
      : inks_(inks),
        widths_(std::move(widths)),
        correct_(std::move(correct)),
        states_(MakeLargeTable<std::uint64_t>(points, PagesOfTable::small)) {}

  struct Place {
    std::size_t cell;                       // the number of its first corner
    std::array<float, kMostInputs> corner;  // and its colour
    std::array<float, kMostInputs> parts;   // how far into it, from 0 to 1
  };
  // The inks of the table behind the first corner of the cell on a set of inputs, the first one in the lowest
  // bit. Null when they cannot be calculated.
  using Corner = std::function<const float*(unsigned inputs)>;
  // What the last colours printed, which the next ones often do.
  struct Recent {
    std::vector<std::pair<std::uint64_t, std::vector<float>>> colours{};
  };
  // False when a colour fails.
  bool Change(const Place& place, const Corner& corner, Recent& recent, std::span<float> mixture) const;

 private:
  // From the first corner of a cell to the last one, over the others between which a colour lies.
  struct Way {
    unsigned number;  // of up to 24
    std::array<unsigned, kMostInputs + 1> corners;
    std::array<float, kMostInputs + 1> shares;  // of the colour
  };
  Way FindWay(const Place& place) const;
  // These are nothing when a colour fails.
  using Inks = std::vector<float>;
  std::optional<Inks> Mix(const Way& way, const Corner& corner) const;
  // Whether mixtures on that way miss their colours.
  std::optional<bool> IsBent(const Place& place, const Corner& corner) const;
  // That print the colour there.
  std::optional<Inks> FindInks(const Place& place, const Corner& corner) const;
  std::optional<bool> CorrectAt(const Place& place, std::span<float> mixture) const;

  const std::size_t inks_;
  const std::vector<float> widths_;
  const Correct correct_;
  // Of each cell two bits for each way, when a colour has lain there.
  const LargeTable<std::uint64_t> states_;
  struct Part {
    std::mutex mutex;
    std::unordered_map<std::uint64_t, Inks> colours;
  };
  // So many that threads seldom wait for each other.
  mutable std::array<Part, 64> parts_;
};
