#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Bytes as fractions of 255, and planes of them. Steps are the bytes between neighbouring pixels of a plane.

// a b / 255 to the nearest, halves up.
constexpr std::uint8_t mul(std::uint8_t a, std::uint8_t b) {
  const unsigned t = a * b + 128;
  return static_cast<std::uint8_t>((t + (t >> 8)) >> 8);
}

// What a table of 256 entries has for each byte. Both planes may be the same.
void LookUpBytes(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* out, std::ptrdiff_t outStep,
                 std::size_t count, const std::uint8_t* table);

// Amounts from 0 to 255 of so many inks side by side, rounded, as a plane of bytes for each ink.
void SeparateAmounts(const float* amounts, int inks, std::size_t count, std::uint8_t* const* planes);

// Marks pixels that have anything in some of up to eight planes: a bit for each plane, the first one lowest.
void MarkBytes(std::span<const std::uint8_t* const> planes, std::size_t count, std::uint8_t* marks);

// Multiplies a plane into the accumulated one: acc = from[mul(to[acc], to[in])]. Where a pixel has a weight
// w, the new value replaces the product in part: from[mul(mul(to[acc], to[in]), 255 - w) + mul(w, to[in])].
// Weights are one byte for each pixel, without gaps, or null.
void BlendMul(const std::uint8_t* in, std::ptrdiff_t inStep, std::uint8_t* acc, std::ptrdiff_t accStep,
              const std::uint8_t* weights, std::size_t count, const std::uint8_t (&to)[256],
              const std::uint8_t (&from)[256]);
