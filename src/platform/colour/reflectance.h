#pragma once

#include <cstddef>
#include <optional>
#include <span>

// What others give for a reflectance of 1: that, or 100 where they give percents. Nothing for numbers that
// are neither, as bytes. Of many samples single values may be damaged.
std::optional<double> FindReflectanceOfWhite(std::span<const double> reflectances, std::size_t samples = 1);

// Whether a colour on paper can have this lightness, the first value of its Lab.
bool IsLightnessOfPrint(double lightness);
