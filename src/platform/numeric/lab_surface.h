#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/numeric/box_tree.h"
#include "platform/numeric/cluster_model.h"

// Triangles between samples that have a Lab each.
class LabSurface {
 public:
  using Colour = ClusterModel::Colour;
  using Plane = ClusterModel::Plane;
  using Samples = std::array<std::uint32_t, 3>;

  LabSurface() = default;
  // `labs` has at least three numbers for each sample, `step` from one to the next.
  LabSurface(std::span<const float> labs, std::size_t step, std::vector<Samples> triangles);

  // A colour as a mixture of samples.
  struct Found {
    float squareDistance;
    Samples samples{};
    std::array<double, 3> weights{};
    std::array<double, 3> lab{};
  };
  // Replaces `found` by the nearest point of the surface, or of what the plane cuts out of it, if that is
  // nearer. False if not.
  bool FindNearest(const Colour& colour, const Plane* plane, Found& found) const;

  // Where the way from one colour to another comes to the surface first, from 0 to 1.
  std::optional<double> FindFirst(const Colour& from, const Colour& to) const;

  std::span<const Samples> GetTriangles() const { return triangles_; }

 private:
  std::vector<Samples> triangles_;
  // Of the triangles of a group in the tree: numbers of the same corner and axis together.
  using Corners = std::array<std::array<std::array<float, BoxTree::kGroup>, 3>, 3>;
  std::vector<Corners> corners_;
  BoxTree tree_;
};
