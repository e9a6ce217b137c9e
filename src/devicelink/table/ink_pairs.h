#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrab.h"

// Converts inks of which any one or two take a single look-up.
class PairConverter : public LinkConverter {
 public:
  // Whether any pixel has both inks; asked only when that matters.
  using DoMeet = std::function<bool()>;
  // A table with pairs, between the bytes that the converter takes and gives. The second ink comes later than
  // the first one, or is the same, which then prints alone. Null when a colour fails or the job ends.
  virtual const md_tetrab* GetPair(int first, int second, const DoMeet& doMeet,
                                   const std::stop_token& end) const = 0;
};

// Whether any pixel of a plane has some.
inline bool HasInk(const std::uint8_t* plane, std::size_t count) {
  return count > 0 && (plane[0] != 0 || std::memcmp(plane, plane + 1, count - 1) != 0);
}

// Neighbouring pixels, with all inks that any of them has: the first ink is the lowest bit.
struct PartWithInks {
  std::size_t first, end;
  std::uint64_t inks;

  // Whether one look-up tells what they print. Some inks may count as one, which no other may join.
  bool IsSimple(std::uint64_t together = 0) const;
};
// Cuts pixels where that makes simple parts.
std::vector<PartWithInks> FindParts(std::span<const std::uint8_t* const> inks, std::size_t count,
                                    std::uint64_t together = 0);

// What a simple part of spot inks takes. The table is null when there is none.
struct PairOfInks {
  PairOfInks(const PairConverter& converter, std::span<const std::uint8_t* const> inks,
             const PartWithInks& part, const std::stop_token& end);

  const md_tetrab* table;
  std::array<const std::uint8_t*, 2> planes;  // from the first pixel of the part on
};
