#pragma once

#include <functional>
#include <string>

#include "support/press.h"

// ICC profiles made with Little CMS alone, as they come from elsewhere; the same bytes on every run.

// The profile of a printing condition, in version 2.4 of the format. Its colorimetric tables hold the colours
// as printed, relative to the paper. The perceptual ones, which serve for saturation, too, stretch the
// lightness so that the darkest print is black.
std::string ProfileOf(const Press& press, const std::string& description);

// The same with another curve in its colorimetric table towards Lab, from 0 to 1: of all inks, or of the
// lightness.
enum class CurveOf { inks, lightness };
std::string WithCurve(const std::string& profile, CurveOf of, const std::function<double(double)>& curve);

std::string ScreenProfile();  // sRGB
