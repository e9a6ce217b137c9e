#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/limits/color_cleaner.h"

// Colours of a unified link, by a plane for each ink of the source with 0 for no ink and 255 for solid.
struct UnifiedColours {
  std::span<const std::uint8_t* const> planes;
  std::size_t count;
};

// Makes solids of the source what they are wanted to be, and bends the colours around them towards that.
class UDLSolidCorrection {
 public:
  // To the solids of the link, from what it prints without. Nothing when a colour fails.
  static std::optional<UDLSolidCorrection> Make(const TProcLinkPar& par, const ColorCleaner::Print& print);

  // Changes what the tables give: the amounts of the destination's inks from 0 to 255, colour after colour.
  void Apply(const UnifiedColours& colours, std::span<float> outputs) const;
  // One colour, by device values.
  void ApplyToDevice(std::span<const double> source, std::span<double> device) const;
  // Whether colours around the solid of that ink become others.
  bool Changes(int ink) const {
    return std::ranges::any_of(bends_, [=](const Bend& bend) { return bend.source == ink; });
  }

 private:
  struct Bend {
    int source;
    std::vector<float> difference;  // to what the solid would become, for each output
    double radius;                  // how far colours are bent, in amounts of ink
  };

  // Whether each pixel may be near a solid: with traces of others at most, unless an ink hides these.
  std::vector<std::uint8_t> FindSolids(const UnifiedColours& colours) const;

  int sourceInks_ = 0;
  std::vector<Bend> bends_;
  std::map<int, double> opacities_;  // how much of the inks before it each of these inks hides
};
