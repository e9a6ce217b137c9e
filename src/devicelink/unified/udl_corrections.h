#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

// What a unified link does to the inks that its tables give. Both are told the pixels by their planes, one
// for each ink of the source with 0 for no ink and 255 for solid, and correct the amounts of the
// destination's inks from 0 to 255, which stand pixel after pixel.
struct UnifiedPixels {
  const std::uint8_t* const* planes;
  std::span<const std::uint32_t> pixels;  // all of the planes, in any order
  std::span<float> outputs;
};

// Makes solids of the source what they are wanted to be, and bends the colours around them towards that.
class UDLSolidCorrection {
 public:
  struct Solid {
    int source;
    std::vector<float> difference;  // to what the solid would become, for each output
  };
  // How much of the inks before it each of these inks hides.
  using Opacities = std::map<int, double>;

  UDLSolidCorrection() = default;
  UDLSolidCorrection(int sourceInks, std::vector<Solid> solids, Opacities opacities);

  void Apply(const UnifiedPixels& colours) const;
  // Whether colours around the solid of that ink become others.
  bool Changes(int ink) const {
    return std::ranges::any_of(bends_, [=](const Bend& bend) { return bend.solid.source == ink; });
  }

 private:
  struct Bend {
    Solid solid;
    double radius;  // how far colours are bent, in amounts of ink
  };

  // Whether each pixel may be near a solid: with traces of others at most, unless an ink hides these.
  std::vector<std::uint8_t> FindSolids(const UnifiedPixels& colours) const;

  int sourceInks_ = 0;
  std::vector<Bend> bends_;
  Opacities opacities_;
};
