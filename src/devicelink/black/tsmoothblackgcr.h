#pragma once

#include <array>
#include <memory>
#include <span>

#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"
#include "separation/ink_refinement.h"

class TProcLinkGCRParInkSave;

// Saves ink in a process of four: black takes the place of the grey in the other inks, and the colour stays.
// It only reads: all threads share it.
class TSmoothBlackGCR {
 public:
  // False when the process fails.
  bool Separate(std::span<const double> source, std::span<double> destination) const;

 private:
  using Inks = std::array<double, 4>;  // amounts, black last

  friend std::unique_ptr<const TSmoothBlackGCR> NewSmoothBlackGCR(const TProcLinkPar& par);
  TSmoothBlackGCR(const TProcLinkPar& par, const TLabSpace& onPaper);

  bool Print(std::span<const double> inks, std::span<double> labs) const;
  bool MatchLab(ColorIn lab, double wanted, const ValueLimits& limits, Inks& inks) const;
  double BlackForSolids() const;
  double Gain(ColorIn lab) const;
  double BlackFor(const Inks& inks, ColorIn lab) const;

  const TProcLinkPar par_;
  const TLabSpace onPaper_;
  const TProcLinkGCRParInkSave& set_;
  const double start_, mostBlack_, mostInk_;
  // Without it cyan, magenta and yellow, all solid, are more ink than there may be.
  const double blackForSolids_;
};

// For the destination of a link. Null unless that has four inks and the link's set saves ink. Not for the
// body of a parallel loop.
std::unique_ptr<const TSmoothBlackGCR> NewSmoothBlackGCR(const TProcLinkPar& par);
