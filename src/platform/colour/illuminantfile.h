#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/colour/cie.h"

// The text of an ".ill" file:
//
//   tqor illuminant 1
//   name CIE Illuminant D50
//   temperature 5000
//   wavelengths 380 780 81
//   24.4875
//   27.1791
//
// and so on: the first and the last wavelength, and how many evenly spaced values follow, one or more to a
// line. The temperature may be missing.

// What it writes parses to the same name, power and temperature.
std::string FormatIlluminant(const IlluminantData& illuminant);

// Nothing for any other text, and for a light that is no usable illuminant.
std::optional<IlluminantData> ParseIlluminant(std::string_view text);
