#pragma once

#include <span>

#include "separation/txyz2devmethod.h"

// Brings what a method's process prints nearer to a colour, by the real conversion and within the range of
// the inks, at most three. Returns the Lab difference that remains; it is infinite, and nothing changes, when
// the process fails.
double RefineInks(const TXYZ2DevMethod& method, ColorIn lab, std::span<double> device);
