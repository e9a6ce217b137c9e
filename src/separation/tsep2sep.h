#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/numeric/nearest_mixture.h"
#include "separation/ink_grid.h"
#include "separation/known_ends.h"
#include "tqor/colour.h"

// Tells which inks print a colour, when one of the four is a black that can stand in for the others. Most
// colours can be had with more or with less of it, and the request says how much.
class TSep2Sep {
 public:
  // Null when the process fails. The process outlives it.
  static std::unique_ptr<const TSep2Sep> Make(const TXYZ2DevMethod& process, int blackChannel,
                                              int gridLevels);
  ~TSep2Sep();

  // Device values: 1.0 is no black.
  struct Black {
    double wanted;             // or the nearest with which the colour can be had
    double low = 0, high = 1;  // never beyond these, whatever that does to the colour
  };

  // How far the printed colour is from the one asked for. Nothing when the colour is no number or the process
  // fails.
  std::optional<double> Convert(ColorIn lab, const Black& black, int backProjection,
                                std::span<double> device) const;
  bool IsInGamut(ColorIn lab) const;
  const LabSurface& GetSurface() const { return surface_; }

 private:
  using Inks = InkGrid::Inks;
  using Colour = InkGrid::Colour;
  using Slice = InkGrid::Slice;
  using Ends = KnownEnds::Ends;  // there is a line of other inks between them

  // A colour that some inks don't reach, and the nearest that they print.
  struct Beyond {
    std::uint64_t inks = 0;  // by their number
    Colour lab{};
    double distance = 0;
    Colour nearest{};
  };

  TSep2Sep(const TXYZ2DevMethod& process, int black, std::unique_ptr<const InkGrid> grid);

  std::optional<Ends> FindEnds(ColorIn lab, double wanted, int backProjection) const;
  std::optional<Ends> FindEndsOfReached(ColorIn lab, double wanted) const;
  std::optional<Ends> FindAllEnds(ColorIn lab, int backProjection, KnownEnds& known) const;
  std::optional<LabSurface::Found> FindNearest(ColorIn lab, int backProjection, double limit) const;
  Inks BeyondEnd(const Inks& end, double black, ColorIn lab, int backProjection) const;
  Inks NearestAt(const Slice& blackLevel, ColorIn lab, int backProjection) const;
  std::optional<Colour> Refine(const Colour& target, const Black& black, Inks& inks) const;
  double RefineCarefully(const Colour& target, const Black& black, Inks& inks) const;
  void Approach(const Colour& target, const Black& black, Inks& inks) const;

  static inline std::atomic<std::uint64_t> count_ = 0;
  const std::uint64_t number_ = ++count_;  // no others ever have it
  const TXYZ2DevMethod& process_;
  int black_;
  std::unique_ptr<const InkGrid> grid_;
  std::vector<Slice> slices_;
  std::span<const Slice> blackLevels_;  // from solid to none
  // Where an ink is solid or missing. The colours at the rim of the gamut are all in these.
  std::vector<const Slice*> rim_;
  LabSurface surface_;
  Mixture::Points corners_;  // of its triangles; the hull is all that lies between them
  double darkest_, lightest_;
};
