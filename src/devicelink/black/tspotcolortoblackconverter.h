#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

class LinkProcesses;
class TBlackPointCompensation;

// Predicts the black of colours from a process with spot inks over it. Its own black stays what it is. The
// spot inks add what they are printed with, and black for the grey that they make together with the other
// inks.
class TSpotColorToBlackConverter {
 public:
  // False for a source without black or spot inks, and where the logical name TQOR_USENEWBLACKGENERATION is a
  // number above 0: the black of the source is then that of its own black ink.
  static bool IsNeeded(const LinkProcesses& processes);
  // Null when a process fails. The compensation may be null.
  static std::unique_ptr<const TSpotColorToBlackConverter> Make(const LinkProcesses& processes,
                                                                const TBlackPointCompensation* compensation);

  // Device values, in and out. Where spot inks leave hardly a choice, black comes in time: `least` is what
  // the colour cannot do without.
  double PredictBlack(std::span<const double> source, double least) const;
  // Of neighbouring pixels, by planes with the amount of each ink, or null for none. `black` holds what the
  // colours cannot do without.
  template <class Number>
  void PredictBlack(std::span<const Number* const> amounts, std::span<Number> black) const;

 private:
  // The amounts of the destination's inks that print a solid of the source.
  struct Solid {
    int channel;
    bool isSpot;
    float black = 0;
    std::array<float, 3> others{};
  };
  TSpotColorToBlackConverter() = default;

  std::vector<int> blacks_{};    // channels of the source
  std::vector<Solid> solids_{};  // of all other inks
};
