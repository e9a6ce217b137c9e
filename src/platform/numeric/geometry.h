#pragma once

#include <array>
#include <cstddef>
#include <span>

using PointIn = std::span<const double, 3>;
using Triangle = std::array<std::array<double, 3>, 3>;

// The nearest point of a triangle, and its three corner weights.
std::array<double, 3> ClosestOnTriangle(PointIn point, const Triangle& triangle,
                                        std::span<double, 3> weights);

double Distance(PointIn a, PointIn b);
double vect_distance(const double* a, const double* b, std::size_t n);
double vect_square_distance(const double* a, const double* b, std::size_t n);
