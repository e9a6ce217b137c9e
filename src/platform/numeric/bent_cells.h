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
#include "platform/parallel/forks.h"

// Cells of a table from Lab to inks whose corners mix to other colours than those between them: where other
// inks take over, or the inks of a press end. Mixtures there are changed until they print what a colour does
// by itself. That is found when a colour first lies near by.
class BentCells {
 public:
  static constexpr std::size_t kMostInputs = 4;  // Lab, and black or none
  // Of the squares of how far corners lie from the first one, of every fourth ink together. With less they
  // hardly ever print another colour together, not even where all are beyond the inks.
  static constexpr float kFarApart = 3 * 3;

  // Changes a mixture of the table until it prints what the colour does by itself, which the inputs tell.
  // Nothing when that can't be found. Any number of threads ask at once.
  struct Corrected {
    Corrected(bool hasChanged, std::array<float, 3> off = {}) : hasChanged(hasChanged), off(off) {}
    bool hasChanged;           // false when it did so already
    std::array<float, 3> off;  // from the colour to what is printed
  };
  using Correct =
      std::function<std::optional<Corrected>(std::span<const float> colour, std::span<float> mixture)>;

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
    // Fewer than the table has for a colour on a side of the cell: corners beyond it tell nothing of the
    // colour. The last input doesn't count then, as its part is 0.
    std::size_t inputs;
  };
  // The inks of the table behind the first corner of the cell on a set of inputs, the first one in the lowest
  // bit. Null when they cannot be calculated.
  using Corner = std::function<const float*(unsigned inputs)>;
  enum class Found {
    nothing,  // a colour has failed
    inks,
    inksOfOne,  // of the neighbours, which print the like with others
    others,     // neighbours print quite different colours: each has to be asked for by itself
  };
  // Points that a bent cell is divided by, around some colour.
  struct Around {
    std::uint64_t number;
    std::vector<float> inks{};  // of one after the other
    Found found;
  };
  // Of the last colours. The next ones often lie there, too.
  struct Recent {
    std::vector<Around> colours{};
  };
  Found Change(const Place& place, const Corner& corner, Recent& recent, std::span<float> mixture) const;
  // What a colour prints by itself.
  std::optional<Corrected> CorrectAt(const Place& place, std::span<float> mixture) const;

 private:
  // From the first corner of a cell to the last one, over the others between which a colour lies.
  struct Way {
    unsigned number;  // of up to kWays
    std::array<unsigned, kMostInputs + 1> corners;
    std::array<float, kMostInputs + 1> shares;  // of the colour
  };
  Way FindWay(const Place& place) const;
  // These are nothing when a colour fails.
  using Inks = std::vector<float>;
  struct Point {
    Inks inks;
    std::array<float, 3> off;
  };
  std::optional<Inks> Mix(const Way& way, const Corner& corner) const;
  // Whether mixtures on that way miss their colours.
  std::optional<bool> IsBent(const Place& place, const Corner& corner) const;
  // That print the colour there.
  std::optional<Point> MakePoint(const Place& place, const Corner& corner) const;
  // The same, remembered.
  std::optional<Point> GetPoint(const Place& place, const Corner& corner) const;
  bool FindAround(const Place& place, const Way& way, const Corner& corner, Around& around) const;

  static constexpr int kSteps = 4;                                        // that divide a cell on each input
  static constexpr unsigned kWaysThrough = 24, kWays = kWaysThrough + 6;  // the last ones on a side
  // What points around a colour may differ by: in their inks to be mixed, and in how far they are off for any
  // of them to tell it.
  static constexpr float kSameInks = 24, kSameOff = 1;
  // So many only exchange black for the others. Mixtures on that way print the like, too.
  static constexpr std::size_t kFewInks = 4;

  const std::size_t inks_;
  const std::vector<float> widths_;
  const Correct correct_;
  // Of each cell two bits for each way, and for the middle of both ends through it and on the side, when a
  // colour has lain there.
  const LargeTable<std::uint64_t> states_;
  struct Part {
    std::mutex mutex;
    std::unordered_map<std::uint64_t, Point> colours;
  };
  // So many that threads seldom wait for each other.
  TQor::OfEachProcess<std::array<Part, 64>> parts_;
};
