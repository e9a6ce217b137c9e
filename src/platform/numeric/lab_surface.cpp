/*
 * Finds the point of a triangle surface nearest to a colour, if wanted only where a plane cuts the
 * surface, and the first place where a straight way meets it. The constructor puts the triangles
 * into a box tree and copies their corners in the tree's order, so that a group of triangles from
 * the tree leads straight to its numbers. Both searches let the tree offer groups, skip boxes that
 * can't matter and narrow their limit with each hit. FindNearest estimates a whole group at once,
 * then works out the promising triangles in double precision.
 */
#include "platform/numeric/lab_surface.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "platform/numeric/geometry.h"
#include "platform/numeric/triangle_group.h"

namespace {

using Vector = Eigen::Vector3d;
constexpr float kAnywhere = std::numeric_limits<float>::infinity();

Vector ToVector(const LabSurface::Colour& colour) { return {colour[0], colour[1], colour[2]}; }

// A plane as seen from a colour.
struct Cut {
  Cut(const ClusterModel::Plane& plane, const Vector& colour) : normal(plane[0], plane[1], plane[2]) {
    // The height needs the length the normal came with, so it is taken before normalize. The plane
    // 0, 0, 2, -100 and a colour with 60 on the third axis give (120 - 100) / 2 = 10. The normal
    // must not be zero.
    height = (normal.dot(colour) + plane[3]) / normal.norm();
    normal.normalize();
  }

  double HeightOf(const Vector& wayFromColour) const { return normal.dot(wayFromColour) + height; }

  bool Meets(const Box& box, const Vector& colour) const {
    constexpr double kRounding = 1e-9;
    const Vector low = ToVector(box.low), high = ToVector(box.high);
    // Half the extent of the box along the normal: the plane meets the box if the centre is no
    // farther from it than that.
    const double half = normal.cwiseAbs().dot(high - low) / 2;
    return std::abs(HeightOf((low + high) / 2 - colour)) <= half + kRounding;
  }

  Vector normal;  // of length 1
  double height;  // of the colour above the plane
};

// Of a triangle seen from the colour. The distance stays infinite if the plane misses it.
void FindOnTriangle(const std::array<Vector, 3>& corners, const std::optional<Cut>& cut,
                    LabSurface::Found& found) {
  if (!cut) {
    Triangle seen;
    // The corners are relative to the colour, which is therefore the origin here.
    for (int i = 0; i < 3; ++i) Vector::Map(seen[i].data()) = corners[i];
    const auto nearest = ClosestOnTriangle(std::array{0.0, 0.0, 0.0}, seen, found.weights);
    found.squareDistance = static_cast<float>(Vector::Map(nearest.data()).squaredNorm());
    found.lab = nearest;
    return;
  }

  // The plane parts one corner from the others and crosses the two edges from there.
  std::array<double, 3> heights;
  for (int i = 0; i < 3; ++i) heights[i] = cut->HeightOf(corners[i]);
  // A corner at height 0 counts as above, so each corner is on exactly one side.
  const auto above = std::ranges::count_if(heights, [](double height) { return height >= 0; });
  if (above == 0 || above == 3) return;
  // With one corner above, that is the one sought; with two above, it is the one below.
  const int alone =
      std::ranges::find_if(heights, [&](double height) { return (height >= 0) == (above == 1); }) -
      heights.begin();
  const int second = (alone + 1) % 3, third = (alone + 2) % 3;
  // The two heights are on different sides, so their difference is never 0. Heights of 3 and -1
  // cross at 3 / 4 of the edge.
  const double toSecond = heights[alone] / (heights[alone] - heights[second]);
  const double toThird = heights[alone] / (heights[alone] - heights[third]);
  const Vector start = corners[alone] + toSecond * (corners[second] - corners[alone]);
  const Vector way = corners[alone] + toThird * (corners[third] - corners[alone]) - start;
  const double length = way.squaredNorm();
  // The point of the cut nearest to the origin, held between its ends. The cut shrinks to a point
  // where the plane only touches the lone corner; its length of 0 must not divide.
  const double t = length > 0 ? std::clamp(-way.dot(start) / length, 0.0, 1.0) : 0;
  // The start holds a share toSecond of the second corner, the end a share toThird of the third.
  // With 0.75, 0.5 and t = 0.5 the weights are 0.375 and 0.25, which leaves 0.375 for the lone
  // corner.
  found.weights[second] = (1 - t) * toSecond;
  found.weights[third] = t * toThird;
  found.weights[alone] = 1 - found.weights[second] - found.weights[third];
  Vector::Map(found.lab.data()) = start + t * way;
  found.squareDistance = static_cast<float>(Vector::Map(found.lab.data()).squaredNorm());
}

}  // namespace

LabSurface::LabSurface(std::span<const float> labs, std::size_t step, std::vector<Samples> triangles)
    : triangles_(std::move(triangles)) {
  std::vector<std::uint32_t> numbers;
  std::vector<Box> boxes;
  for (const Samples& samples : triangles_) {
    std::array<const float*, 3> corners;
    std::ranges::transform(samples, corners.begin(),
                           [&](std::uint32_t sample) { return &labs[step * sample]; });
    numbers.push_back(static_cast<std::uint32_t>(numbers.size()));
    boxes.push_back(Box::Around(corners));
  }
  tree_ = BoxTree(numbers, boxes);
  // Rounded up, so that a last group that isn't full has room too.
  corners_.resize((triangles_.size() + BoxTree::kGroup - 1) / BoxTree::kGroup);
  for (std::size_t place = 0; place < triangles_.size(); ++place)
    for (int corner = 0; corner < 3; ++corner)
      for (int axis = 0; axis < 3; ++axis)
        corners_[place / BoxTree::kGroup][corner][axis][place % BoxTree::kGroup] =
            labs[step * triangles_[tree_.GetItems()[place]][corner] + axis];
}

bool LabSurface::FindNearest(const Colour& colour, const Plane* plane, Found& found) const {
  const Vector target = ToVector(colour);
  std::optional<Cut> cut;
  if (plane) cut.emplace(*plane, target);
  bool nearer = false;
  const auto matters = [&](const Box& box) { return !cut || cut->Meets(box, target); };
  tree_.Nearest(colour, found.squareDistance, matters, [&](std::span<const std::uint32_t> triangles) {
    // The span points into the tree's own items, so its offset gives the number of the group.
    const Corners& corners = corners_[(triangles.data() - tree_.GetItems().data()) / BoxTree::kGroup];
    TriangleGroup group;
    for (int corner = 0; corner < 3; ++corner)
      for (int axis = 0; axis < 3; ++axis)
        for (std::size_t i = 0; i < BoxTree::kGroup; ++i)
          group.corners[corner][axis][i] = corners[corner][axis][i] - colour[axis];
    if (cut) {
      group.FindDistancesOnPlane({float(cut->normal[0]), float(cut->normal[1]), float(cut->normal[2])},
                                 cut->height);
    } else {
      group.FindDistances();
    }
    // The group's distances are rounded; they tell which triangles are worth a closer look.
    const std::span squares(group.squares, triangles.size());
    // Takes the triangles by rising estimate until none is below the best exact distance. Each one
    // taken is set to infinity, so the loop ends at the latest when all have been.
    for (auto least = std::ranges::min_element(squares); *least < found.squareDistance;
         least = std::ranges::min_element(squares)) {
      *least = kAnywhere;
      const auto place = static_cast<std::size_t>(least - squares.begin());
      Found exact{kAnywhere, triangles_[triangles[place]]};
      std::array<Vector, 3> ways;
      for (int corner = 0; corner < 3; ++corner)
        for (int axis = 0; axis < 3; ++axis)
          ways[corner][axis] = double{corners[corner][axis][place]} - colour[axis];
      FindOnTriangle(ways, cut, exact);
      // A triangle that the plane misses still has its infinite distance and drops out here.
      if (exact.squareDistance >= found.squareDistance) continue;
      found = exact;
      nearer = true;
    }
  });
  // The point found is relative to the colour. Without a nearer one, `found` still holds the
  // caller's point, which must not be shifted.
  if (nearer)
    for (int axis = 0; axis < 3; ++axis) found.lab[axis] += colour[axis];
  return nearer;
}

std::optional<double> LabSurface::FindFirst(const Colour& from, const Colour& to) const {
  using Group = Eigen::Array<float, BoxTree::kGroup, 1>;
  constexpr float kEdge = -1e-4F;  // no way leads through between triangles
  const Eigen::Vector3f start(from[0], from[1], from[2]), way = Eigen::Vector3f(to[0], to[1], to[2]) - start;
  float first = kAnywhere, reach = way.squaredNorm();
  const auto meets = [&](const Box& box) {
    // Cuts the way down to the part inside the box on all three axes. What lies behind the first
    // hit so far no longer counts.
    float enters = 0, leaves = std::min(first, 1.0F);
    for (int axis = 0; axis < 3; ++axis) {
      const float low = box.low[axis] - start[axis], high = box.high[axis] - start[axis];
      // The way runs along this pair of faces and would divide by 0: it is either between them all
      // the way or never.
      if (way[axis] == 0) {
        if (low > 0 || high < 0) return false;
        continue;
      }
      // A way towards lower numbers meets the high face first, hence the sorting. The braces make
      // minmax return values, not references to temporaries.
      const auto [near, far] = std::minmax({low / way[axis], high / way[axis]});
      enters = std::max(enters, near);
      leaves = std::min(leaves, far);
    }
    constexpr float kRounding = 1e-5F;
    return enters <= leaves + kRounding;
  };
  tree_.Nearest(from, reach, meets, [&](std::span<const std::uint32_t> triangles) {
    const Corners& corners = corners_[(triangles.data() - tree_.GetItems().data()) / BoxTree::kGroup];
    const auto at = [&](int corner, int axis) { return Group::Map(corners[corner][axis].data()); };
    std::array<Group, 3> a, ab, ac;
    for (int axis = 0; axis < 3; ++axis) {
      a[axis] = start[axis] - at(0, axis);
      ab[axis] = at(1, axis) - at(0, axis);
      ac[axis] = at(2, axis) - at(0, axis);
    }
    // By the volumes between the way and two edges each.
    const auto cross = [](const auto& u, const auto& v) {
      return std::array<Group, 3>{u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2],
                                  u[0] * v[1] - u[1] * v[0]};
    };
    const std::array<float, 3> ahead{way[0], way[1], way[2]};
    const auto beside = cross(ahead, ac), across = cross(a, ab);
    // If the way is parallel to a triangle, the volume is 0 and the quotients become infinite or
    // NaN, which fail the comparisons below.
    const Group volume = ab[0] * beside[0] + ab[1] * beside[1] + ab[2] * beside[2],
                onB = (a[0] * beside[0] + a[1] * beside[1] + a[2] * beside[2]) / volume,
                onC = (ahead[0] * across[0] + ahead[1] * across[1] + ahead[2] * across[2]) / volume,
                place = (ac[0] * across[0] + ac[1] * across[1] + ac[2] * across[2]) / volume;
    for (std::size_t i = 0; i < triangles.size(); ++i)
      if (onB[i] >= kEdge && onC[i] >= kEdge && onB[i] + onC[i] <= 1 - kEdge && place[i] >= 0 &&
          place[i] <= std::min(first, 1.0F))
        first = place[i];
    // The reach is a squared distance: a hit at 0.5 of a way of length 10 leaves 25 of 100.
    if (first <= 1) reach = first * first * way.squaredNorm();
  });
  return first <= 1 ? std::optional<double>(first) : std::nullopt;
}
