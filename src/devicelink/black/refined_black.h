#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"

class TProc;

// Whether a colour is one of black. Spot inks under the black don't count.
class InksBesideBlack {
 public:
  explicit InksBesideBlack(const TProc& process);

  bool Counts(int ink) const { return std::ranges::count(inks_, ink) > 0; }
  // From 1 for black alone to 0, when the others have more than a tint. Amounts run from 0 to 1.
  template <class AmountOf>
  double GetShareOfBlack(const AmountOf& amountOf) const {
    constexpr double kTint = 0.3;
    double squares = 0;
    for (const int ink : inks_) squares += amountOf(ink) * amountOf(ink);
    return std::max(0.0, 1 - std::sqrt(squares) / kTint);
  }

 private:
  std::vector<int> inks_;
};

// Keeps black alone where what a press prints is refined: no other ink joins it, and its solid stays solid.
// Its tints change as they are refined. The more there is of other inks, the less is kept.
class RefinedBlack {
 public:
  // Corrects device values in place.
  using Refine = std::function<void(std::span<double> device)>;
  // Black has so many levels. The press has a black ink.
  RefinedBlack(const TProc& press, int levels, const Refine& refine);

  // Of an amount of black with other inks, from 0 to 1.
  template <class AmountOf>
  double GetShare(const AmountOf& amountOf) const {
    return amountOf(black_) > 0 ? besideBlack_.GetShareOfBlack(amountOf) : 0;
  }
  // By how much the refined device value of an ink is to change where that black is alone.
  double GetChange(int ink, double amountOfBlack) const;
  int GetBlack() const { return black_; }

 private:
  const int black_, levels_;
  const InksBesideBlack besideBlack_;
  std::vector<double> changes_{};  // of all inks for each level, from none
};

// The same refinement of images, with black alone kept. It has to be prepared; images have 0 for no ink and
// 255 for solid.
std::shared_ptr<const LinkConverter> KeepBlackAlone(std::shared_ptr<const LinkConverter> refinement,
                                                    const TProc& press);
