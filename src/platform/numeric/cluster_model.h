#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

// What stands behind a TClusterGroup: the inverse of a map from parameters to Lab that is known at samples.
class ClusterModel {
 public:
  using Colour = std::array<float, 3>;  // Lab
  using Plane = std::array<double, 4>;  // A, B, C and D of A * L + B * a + C * b + D = 0

  // Parameters and Lab, sample after sample.
  struct Samples {
    int parameters;
    std::vector<double> values;
    std::vector<float> lab;
  };

  virtual ~ClusterModel() = default;

  // The parameters of the nearest reachable colour, on the plane when there is one. Returns how far that
  // colour is, 0 inside; nothing when the plane misses the samples, or the colour is not nearer than `limit`.
  virtual std::optional<double> Nearest(const Colour& colour, const Plane* plane, double limit,
                                        std::span<double> parameters) const = 0;

  // Whether a reachable colour is that near.
  virtual bool IsWithin(const Colour& colour, double distance) const = 0;

  // The samples of the triangles around all that is reached; none where they aren't known.
  virtual std::span<const std::array<std::uint32_t, 3>> GetSurface() const { return {}; }
};

// For samples at every point of a grid, in the order in which one parameter after the other runs through its
// levels; at most three of them may move. Null for other samples.
std::unique_ptr<const ClusterModel> MakeClusterLattice(const ClusterModel::Samples& samples);

// For any samples, at least one.
std::unique_ptr<const ClusterModel> MakeClusterCloud(ClusterModel::Samples samples);
