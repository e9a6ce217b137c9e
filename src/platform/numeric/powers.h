#pragma once

#include <span>

// Powers of e and logarithms of many numbers at a time, to the last digits of a double. All spans have the
// same length, a multiple of 4, and may be the same memory.

// The natural ones, of numbers above 0.
void Logarithms(std::span<const double> numbers, std::span<double> logarithms);
void Exponentials(std::span<const double> numbers, std::span<double> exponentials);
