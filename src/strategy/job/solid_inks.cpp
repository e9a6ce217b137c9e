/*
 * Turns the solids of inks from percent into bytes, then prints the inks of a channel into one
 * layer, in their order.
 */
#include "strategy/job/solid_inks.h"

#include <algorithm>
#include <cmath>

#include "devicelink/table/ink_pairs.h"
#include "strategy/job/ink_layers.h"

SolidInks::SolidInks(const std::vector<Conversion::OpaqueInk>& inks) {
  for (const auto& ink : inks) {
    auto& solid = solids_.emplace_back();
    // Rounds to the nearest byte: 40 % gives 102.
    for (const double percent : ink.solid)
      solid.push_back(static_cast<std::uint8_t>(std::lround(percent * 255 / 100)));
  }
}

bool SolidInks::Print(std::span<const std::uint8_t* const> inks, std::size_t count, int channel,
                      std::uint8_t* layer) const {
  std::fill_n(layer, count, 0);
  bool hasInk = false;
  for (std::size_t i = 0; i < inks.size(); ++i) {
    const std::uint8_t solid = solids_[i][channel];
    // A solid of 0 adds nothing to an empty layer, but counts once another ink lies there.
    if ((!hasInk && solid == 0) || !HasInk(inks[i], count)) continue;
    PrintSolid(inks[i], solid, layer, count);
    hasInk = true;
  }
  return hasInk;
}
