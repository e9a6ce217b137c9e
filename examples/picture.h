#pragma once

#include <cstdint>
#include <vector>

// Writes a PNG of the colours of a screen, from 0 to 255, three for each pixel. False when it cannot.
bool WritePicture(const char* file, int width, const std::vector<std::uint8_t>& colours);
