#pragma once

#include <string>

#include "support/press.h"

// ICC profiles made with Little CMS alone, as they come from elsewhere; the same bytes on every run.

// The profile of a printing condition, in version 2.4 of the format. Its colorimetric tables hold the colours
// as printed, relative to the paper. The perceptual ones, which serve for saturation, too, stretch the
// lightness so that the darkest print is black.
std::string ProfileOf(const Press& press, const std::string& description);

std::string ScreenProfile();  // sRGB
