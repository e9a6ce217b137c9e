#pragma once

#include <array>
#include <memory>
#include <span>

#include "devicelink/tproc_link_par.h"
#include "platform/colour/labspace.h"
#include "separation/ink_refinement.h"

class TProcLinkGCRParInkSave;

// Saves ink: black takes the place of the grey in cyan, magenta and yellow, and the colour stays. Further
// inks of the press stay as they are. It only reads: all threads share it.
class TSmoothBlackGCR {
 public:
  // False when the process fails.
  bool Separate(std::span<const double> source, std::span<double> destination) const;

 private:
  using Inks = std::array<double, 4>;  // amounts of those that change, black last

  friend std::unique_ptr<const TSmoothBlackGCR> NewSmoothBlackGCR(const TProcLinkPar& par);
  TSmoothBlackGCR(const TProcLinkPar& par, const TLabSpace& onPaper);

  // The device values tell the further inks.
  bool Print(std::span<const double> device, std::span<const double> inks, std::span<double> labs) const;
  bool MatchLab(std::span<const double> device, ColorIn lab, double wanted, const ValueLimits& limits,
                Inks& inks) const;
  double BlackForSolids() const;
  double Gain(ColorIn lab) const;
  double BlackFor(const Inks& inks, ColorIn lab) const;

  const TProcLinkPar par_;
  const TLabSpace onPaper_;
  const TProcLinkGCRParInkSave& set_;
  const TProc::CmykInks channels_;  // of the inks that change
  const double start_;
  const MostInk most_;
  // Without it cyan, magenta and yellow, all solid, are more ink than there may be.
  const double blackForSolids_;
};

// For the destination of a link. Null unless that may print with cyan, magenta, yellow and black, and the
// link's set saves ink. Not for the body of a parallel loop.
std::unique_ptr<const TSmoothBlackGCR> NewSmoothBlackGCR(const TProcLinkPar& par);
