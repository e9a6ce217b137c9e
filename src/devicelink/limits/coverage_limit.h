#pragma once

#include <span>

class LinkProcesses;

// Keeps the amounts of all inks of a colour together below a limit, and does without those that the link may
// not use. Black takes the place of the others, as far as there may be more of it; beyond that the colour
// becomes the nearest one.
class CoverageLimit {
 public:
  // 1 for one solid. The processes outlive it.
  CoverageLimit(const LinkProcesses& processes, double most);

  // False when the process fails.
  bool Apply(std::span<double> device) const;

 private:
  const LinkProcesses& processes_;
  const double most_, mostBlack_;
  const int black_;
};
