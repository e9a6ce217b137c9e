#include "devicelink/table/ink_pairs.h"

#include <bit>
#include <functional>

namespace {

// Smaller parts would not be worth the finding of their tables.
constexpr std::size_t kLeast = 256;

using Planes = std::span<const std::uint8_t* const>;

PartWithInks FindInks(Planes inks, std::size_t first, std::size_t end, std::uint64_t among) {
  PartWithInks part{first, end, 0};
  for (; among != 0; among &= among - 1)
    if (HasInk(inks[std::countr_zero(among)] + first, end - first)) part.inks |= among & -among;
  return part;
}

void AddParts(Planes inks, const PartWithInks& whole, std::uint64_t together,
              std::vector<PartWithInks>& parts) {
  if (!whole.IsSimple(together) && whole.end - whole.first > kLeast) {
    const std::size_t middle = whole.first + (whole.end - whole.first + kLeast) / (2 * kLeast) * kLeast;
    AddParts(inks, FindInks(inks, whole.first, middle, whole.inks), together, parts);
    AddParts(inks, FindInks(inks, middle, whole.end, whole.inks), together, parts);
    return;
  }
  if (!parts.empty()) {
    PartWithInks& before = parts.back();
    const PartWithInks both{before.first, whole.end, before.inks | whole.inks};
    if (both.IsSimple(together) || (!before.IsSimple(together) && !whole.IsSimple(together))) {
      before = both;
      return;
    }
  }
  parts.push_back(whole);
}

}  // namespace

bool PartWithInks::IsSimple(std::uint64_t together) const {
  return (inks & together) == 0 ? std::popcount(inks) <= 2 : (inks & ~together) == 0;
}

std::vector<PartWithInks> FindParts(Planes inks, std::size_t count, std::uint64_t together) {
  const std::uint64_t all = ~std::uint64_t{0} >> (64 - inks.size());
  if (const PartWithInks whole{0, count, all}; whole.IsSimple(together)) return {whole};
  std::vector<PartWithInks> parts;
  AddParts(inks, FindInks(inks, 0, count, all), together, parts);
  return parts;
}

PairOfInks::PairOfInks(const PairConverter& converter, Planes inks, const PartWithInks& part,
                       const std::stop_token& end) {
  const int first = part.inks == 0 ? 0 : std::countr_zero(part.inks);
  const int second = part.inks == 0 ? 0 : std::bit_width(part.inks) - 1;
  planes = {inks[first] + part.first, inks[second] + part.first};
  const auto doMeet = [&] {
    const std::uint8_t *const one = planes[0], *const other = planes[1];
    std::uint8_t both = 0;
    for (std::size_t i = 0; i < part.end - part.first; ++i) both |= one[i] < other[i] ? one[i] : other[i];
    return both != 0;
  };
  table = converter.GetPair(first, second, std::ref(doMeet), end);
}
