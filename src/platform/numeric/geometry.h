#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

using PointIn = std::span<const double, 3>;
using Triangle = std::array<std::array<double, 3>, 3>;

// The nearest point of a triangle, and its three corner weights.
std::array<double, 3> ClosestOnTriangle(PointIn point, const Triangle& triangle,
                                        std::span<double, 3> weights);

struct LineHit {
  std::array<double, 3> point;
  double parameter;
};

// Where the endless line start + t * direction meets the triangle, edges included, and |t|. Nothing when it
// passes by, runs parallel or the triangle has no area.
std::optional<LineHit> proj_on_triangle_parline(const Triangle& triangle, PointIn start, PointIn direction);

namespace TetraVol {

// A volume, given by its surface.
struct TTetraVolume {
  std::vector<Triangle> triangles;
};

}  // namespace TetraVol

void tetra_volume_add_plane(TetraVol::TTetraVolume& volume, PointIn a, PointIn b, PointIn c);

// The crossing of the segment with the surface that lies farthest from `from`.
std::optional<std::array<double, 3>> tetra_volume_line_intersect(const TetraVol::TTetraVolume& volume,
                                                                 PointIn from, PointIn to);

double vect_distance(const double* a, const double* b, std::size_t n);
double vect_square_distance(const double* a, const double* b, std::size_t n);
