#pragma once

#include <array>

// A curve of a profile, over shares of its range. It doesn't fall.
using ProfileCurve = std::array<double, 256>;

// The value at a place from 0 to 1, between two points of the curve a straight one.
double At(const ProfileCurve& curve, double place);
// Where the curve reaches the value.
double PlaceOf(const ProfileCurve& curve, double value);
