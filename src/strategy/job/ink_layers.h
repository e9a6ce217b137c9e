#pragma once

#include <cstddef>
#include <cstdint>

// How the inks of a job cover each other. Bytes are 0 for no ink and 255 for solid. Planes have no gaps, and
// don't overlap.

// Leaves an ink out where another one prints: more so the more of it there is, and all of it under a solid of
// strength 1.
void KnockOut(const std::uint8_t* by, double strength, std::uint8_t* ink, std::size_t count);

// Adds amounts, up to the solid.
void AddInk(const std::uint8_t* ink, std::uint8_t* sum, std::size_t count);

// Prints an ink that has a solid of its own over what is there.
void PrintSolid(const std::uint8_t* ink, std::uint8_t solid, std::uint8_t* layer, std::size_t count);
