#pragma once

#include <cmath>
#include <numbers>

// Of a colour with these a and b of Lab, in degrees from -180 to 180.
inline double HueOf(double a, double b) { return std::atan2(b, a) * 180 / std::numbers::pi; }
