#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/colours_on_demand.h"
#include "devicelink/table/link_press.h"

// What is printed under further inks, where images have a colour by other inks than it has alone. Each colour
// is matched to what is seen there with those of its single colour when a pixel first has it.
class OverprintsOnDemand {
 public:
  using Overprints = LinkConverter::Overprints;

  // So many bytes tell a colour of the source.
  OverprintsOnDemand(std::size_t bytes, std::size_t inks)
      : bytes_(bytes), inks_(inks), known_(bytes + 4 * inks, inks) {}

  // The pixels that have further inks over them.
  static std::vector<std::uint32_t> FindCovered(const Overprints& over, std::size_t count);

  // Of these pixels, whose colours stand one after the other. `match` is asked on this thread, as LinkPress
  // has it. False when one fails.
  using Match = std::function<bool(std::size_t colour, const LinkPress::Over& over, std::uint8_t* inks)>;
  bool Print(const LinkPixels& pixels, const Overprints& over, std::span<const std::uint32_t> some,
             std::span<const std::uint8_t> colours, const Match& match);

 private:
  const std::size_t bytes_, inks_;
  ColoursOnDemand known_;
};
