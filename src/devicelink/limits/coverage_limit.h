#pragma once

#include <optional>

#include "separation/limited_inks.h"

class LinkProcesses;

// Keeps to the inks that the press of a link may print, and to the most of them together. Nothing where all
// may print in any amount. The processes outlive it.
std::optional<LimitedInks> MakeCoverageLimit(const LinkProcesses& processes);
