#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "separation/ink_grid.h"
#include "tqor/colour.h"

// Tells which inks print a colour, when one of the four is a black that can stand in for the others. Most
// colours can be had with more or with less of it, and the request says how much.
class TSep2Sep {
 public:
  // Null when the process fails.
  static std::unique_ptr<const TSep2Sep> Make(const TXYZ2DevMethod& process, int blackChannel,
                                              int gridLevels);
  ~TSep2Sep();

  // Device values: 1.0 is no black.
  struct Black {
    double wanted;             // or the nearest with which the colour can be had
    double low = 0, high = 1;  // never beyond these, whatever that does to the colour
  };
  // Where a colour beyond the inks goes: to the nearest colour of all, of its hue, or of its lightness.
  enum class BackProjection { KeepHue, Nearest, KeepLightness };

  // How far the printed colour is from the one asked for. Nothing when the colour is no number or the process
  // fails.
  std::optional<double> Convert(ColorIn lab, const Black& black, BackProjection mode,
                                std::span<double> device) const;
  bool IsInGamut(ColorIn lab) const;

 private:
  using Inks = InkGrid::Inks;
  using Colour = InkGrid::Colour;
  struct Ends;
  struct Slice {
    int ink;
    double value;
    std::unique_ptr<const TClusterGroup> colours;
  };

  TSep2Sep(const TXYZ2DevMethod& process, int black, std::unique_ptr<const InkGrid> grid);

  std::optional<double> Project(const Slice& slice, ColorIn lab, const std::array<double, 4>& plane,
                                Inks& inks) const;
  std::optional<Ends> FindEnds(ColorIn lab, const std::array<double, 4>& plane) const;
  Inks AtBlack(double value, ColorIn lab, const std::array<double, 4>& plane) const;
  void Approach(const Colour& target, const Black& black, Inks& inks) const;
  std::optional<Colour> Refine(const Colour& target, const Black& black, Inks& inks) const;

  const TXYZ2DevMethod& process_;
  int black_;
  std::unique_ptr<const InkGrid> grid_;
  std::vector<Slice> blackLevels_, ends_;
};
