#pragma once

#include <span>

// Powers and logarithms of many numbers at a time, to the last digits of a double. All spans have the same
// length, a multiple of 4, and may be the same memory.

// 0 for a base of 0 or less, so exponents are above 0.
void Powers(std::span<const double> bases, std::span<const double> exponents, std::span<double> powers);

// The natural ones, of numbers above 0.
void Logarithms(std::span<const double> numbers, std::span<double> logarithms);
void Exponentials(std::span<const double> numbers, std::span<double> exponentials);
