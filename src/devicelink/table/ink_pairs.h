#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/link_pixels.h"
#include "platform/numeric/tetrab.h"
#include "platform/parallel/made_once.h"

// Whether any pixel of a plane has some.
inline bool HasInk(const std::uint8_t* plane, std::size_t count) {
  return count > 0 && (plane[0] != 0 || std::memcmp(plane, plane + 1, count - 1) != 0);
}

// Converts inks by another converter, between amounts from 0 to 255. Where no more than two of them print,
// that takes a single look-up.
class PairsOfInks : public LinkConverter {
 public:
  PairsOfInks(std::shared_ptr<const LinkConverter> all, std::size_t inks, std::size_t printedInks);

  int Convert(const LinkPixels& pixels) const override;

 private:
  // What a part of few inks takes. The table is null when a colour fails or the job ends.
  struct Part;
  struct Pair {
    const md_tetrab* table;
    std::array<const std::uint8_t*, 2> planes;  // from the first pixel of the part on
  };
  static std::vector<Part> FindParts(std::span<const std::uint8_t* const> inks, std::size_t count);
  Pair Find(std::span<const std::uint8_t* const> inks, const Part& part, const std::stop_token& end) const;
  // Whole, or for pixels without both.
  std::unique_ptr<md_tetrab> Make(std::size_t first, std::size_t second, bool isWhole,
                                  const std::stop_token& end) const;

  const std::shared_ptr<const LinkConverter> all_;
  const std::size_t inks_, printedInks_;
  // Rows for the first ink, with a table for each second one. The other way round it is for pixels that don't
  // have both: most pages have few overprints.
  mutable std::vector<MadeOnce<std::unique_ptr<md_tetrab>>> pairs_;
};
