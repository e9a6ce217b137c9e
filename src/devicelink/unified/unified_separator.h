#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/tproc_link_par.h"

// Finds the inks of a unified link's destination for colours. It knows how each colour shall be made of inks,
// black included, and prints samples of that with the process.
//
// Labs are those of the link's intent. A separator is complete when it is made, and then only read.
class TProcLinkUnifiedSeparator {
 public:
  // How inks make colours darker: key "b2aconversionmode" of the configuration's topic "B2A".
  enum class Mode { Grid = 0, Shells = 1 };

  // Null, with a message, for a destination that lacks cyan, magenta, yellow or black, has more than seven
  // inks or cannot convert.
  static std::unique_ptr<const TProcLinkUnifiedSeparator> Make(const TProcLinkPar& par, Mode mode);
  ~TProcLinkUnifiedSeparator();

  // Of all samples: where the destination can print.
  const std::vector<std::array<double, 3>>& GetLabs() const;

  // Any number of colours, on all cores; 0 or -1. Colours beyond the inks get those of the nearest one. Long
  // conversions ask `cancel` now and then: true stops them, which leaves the rest as it was and counts as
  // done.
  int FromLab(std::span<const double> lab, std::span<double> device, const TProc::Cancel& cancel = {}) const;

 private:
  struct Parts;
  explicit TProcLinkUnifiedSeparator(std::unique_ptr<const Parts> parts);

  std::unique_ptr<const Parts> parts_;
};
