#pragma once

#include "separation/limited_inks.h"

class LinkProcesses;

// What the press of a link may print.
class CoverageLimit : public LimitedInks {
 public:
  // 1 for one solid. The processes outlive it.
  CoverageLimit(const LinkProcesses& processes, double most);
};
