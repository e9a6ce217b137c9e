#include <Eigen/Dense>
#include <bit>
#include <cmath>
#include <numeric>
#include <optional>

#include "platform/numeric/box_group.h"
#include "platform/numeric/box_tree.h"
#include "platform/numeric/cluster_model.h"
#include "platform/numeric/lab_surface.h"

namespace {

using Vector = Eigen::Vector3d;
using Colour = ClusterModel::Colour;
using Plane = ClusterModel::Plane;

Vector ToVector(const Colour& colour) { return {colour[0], colour[1], colour[2]}; }

// The levels of a parameter, and after how many points it changes.
struct Axis {
  std::vector<double> levels;
  std::uint32_t stride;
};

// Nothing when the points are no full grid.
std::optional<std::vector<Axis>> FindGrid(const ClusterModel::Samples& samples) {
  constexpr double kSame = 1e-9;
  const std::size_t width = samples.parameters, count = samples.values.size() / width;
  const auto value = [&](std::size_t point, std::size_t parameter) {
    return samples.values[point * width + parameter];
  };

  std::vector<Axis> axes(width);
  for (std::size_t p = 0; p < width; ++p) {
    auto& [levels, stride] = axes[p];
    const auto isFirst = [&](std::size_t point) { return std::abs(value(point, p) - value(0, p)) <= kSame; };
    for (stride = 1; stride < count && isFirst(stride);) ++stride;
    levels = {value(0, p)};
    for (std::size_t i = stride; i < count && !isFirst(i); i += stride) levels.push_back(value(i, p));
    for (std::size_t i = 0, level = 0; i < count; level = (level + 1) % levels.size())
      for (const std::size_t end = std::min<std::size_t>(i + stride, count); i < end; ++i)
        if (std::abs(value(i, p) - levels[level]) > kSame) return std::nullopt;
  }

  std::vector<std::pair<std::size_t, std::size_t>> order;
  order.reserve(width);
  for (const auto& [levels, stride] : axes) order.emplace_back(stride, levels.size());
  std::ranges::sort(order);
  std::size_t points = 1;
  for (const auto& [stride, levels] : order) {
    if (stride != points) return std::nullopt;
    points *= levels;
  }
  if (points != count) return std::nullopt;
  return axes;
}

// A cell's corners are numbered by the axes along which they lie on the far side, one bit each. Its six
// tetrahedra share the diagonal from corner 0 to corner 7; each takes two neighbours of this ring around it.
constexpr std::array<int, 7> kRing = {1, 3, 2, 6, 4, 5, 1};
constexpr std::uint32_t kTetrahedra = 6;

// The faces of tetrahedron i, numbered side * kTetrahedra + i: towards the next tetrahedron of the cell, and
// those on the cell's far and near side.
enum Side : std::uint32_t { kNext, kFar, kNear };
constexpr std::uint32_t kFaces = 3 * kTetrahedra;
constexpr auto kCornersOfFace = [] {
  std::array<std::array<int, 3>, kFaces> faces;
  for (std::uint32_t i = 0; i < kTetrahedra; ++i) {
    faces[kNext * kTetrahedra + i] = {0, kRing[i + 1], 7};
    faces[kFar * kTetrahedra + i] = {kRing[i], kRing[i + 1], 7};
    faces[kNear * kTetrahedra + i] = {0, kRing[i], kRing[i + 1]};
  }
  return faces;
}();

class Lattice : public ClusterModel {
 public:
  Lattice(std::vector<Axis> axes, std::vector<float> lab);

  std::optional<double> Nearest(const Colour& colour, const Plane* plane, double limit,
                                std::span<double> parameters) const override;
  bool IsWithin(const Colour& colour, double distance) const override;
  std::span<const std::array<std::uint32_t, 3>> GetSurface() const override {
    return surface_.GetTriangles();
  }

 private:
  // One of the axes that move: the step to the next point, and how many cells lie along it.
  struct Way {
    std::uint32_t stride = 0, cells = 1;
  };
  // A colour as a mixture of grid points that share a cell.
  struct Place {
    std::array<std::uint32_t, 4> points;
    std::array<double, 4> weights;
  };

  std::vector<LabSurface::Samples> FindSurface(std::span<const std::uint32_t> cells,
                                               const std::array<Way, 3>& ways);
  std::vector<int> FindTurns(std::span<const std::uint32_t> cells);

  std::optional<Place> Inside(const Colour& colour) const;
  bool Search(std::uint32_t cell, const Vector& colour, std::optional<Place>& found) const;
  void Mix(const Place& place, std::span<double> parameters) const;

  Vector At(std::uint32_t point) const { return {lab_[3 * point], lab_[3 * point + 1], lab_[3 * point + 2]}; }
  Box BoxAround(std::uint32_t cell) const;

  std::vector<Axis> axes_;
  std::vector<float> lab_;
  std::array<std::uint32_t, 8> corners_{};  // of a cell, from its first point on
  double turn_ = 1;                         // of most tetrahedra
  BoxTree cells_;                           // by their numbers; none with fewer than three axes
  std::vector<BoxGroup> boxes_;             // of its groups
  std::vector<std::uint32_t> firstPoints_;  // of the cells, in the order of the groups
  LabSurface surface_;
};

Lattice::Lattice(std::vector<Axis> axes, std::vector<float> lab)
    : axes_(std::move(axes)), lab_(std::move(lab)) {
  std::array<Way, 3> ways;
  int moving = 0;
  for (const auto& [levels, stride] : axes_)
    if (levels.size() > 1) ways[moving++] = {stride, static_cast<std::uint32_t>(levels.size() - 1)};
  for (int corner = 0; corner < 8; ++corner)
    for (int way = 0; way < 3; ++way)
      if (corner >> way & 1) corners_[corner] += ways[way].stride;

  std::vector<std::uint32_t> cells;
  cells.reserve(std::size_t{ways[0].cells} * ways[1].cells * ways[2].cells);
  for (std::uint32_t k = 0; k < ways[2].cells; ++k)
    for (std::uint32_t j = 0; j < ways[1].cells; ++j)
      for (std::uint32_t i = 0; i < ways[0].cells; ++i)
        cells.push_back(i * ways[0].stride + j * ways[1].stride + k * ways[2].stride);
  surface_ = LabSurface(lab_, 3, FindSurface(cells, ways));
  if (moving < 3) return;

  std::vector<Box> boxes;
  boxes.reserve(cells.size());
  for (std::uint32_t cell : cells) boxes.push_back(BoxAround(cell));
  std::vector<std::uint32_t> numbers(cells.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  cells_ = BoxTree(numbers, boxes);
  boxes_.resize((cells.size() + BoxGroup::kSize - 1) / BoxGroup::kSize);
  firstPoints_.reserve(cells.size());
  for (const std::uint32_t number : cells_.GetItems()) {
    const std::size_t place = firstPoints_.size();
    boxes_[place / BoxGroup::kSize].Put(place % BoxGroup::kSize, boxes[number]);
    firstPoints_.push_back(cells[number]);
  }
}

// The outer faces of the grid, and the inner ones where the map folds back. With fewer than three axes a cell
// is flat, and the near faces of its first two tetrahedra are all of it.
std::vector<LabSurface::Samples> Lattice::FindSurface(std::span<const std::uint32_t> cells,
                                                      const std::array<Way, 3>& ways) {
  std::vector<LabSurface::Samples> faces;
  const auto add = [&](std::uint32_t cell, Side side, std::uint32_t i) {
    const auto [a, b, c] = kCornersOfFace[side * kTetrahedra + i];
    faces.push_back({cell + corners_[a], cell + corners_[b], cell + corners_[c]});
  };
  if (!ways[2].stride) {
    for (std::uint32_t cell : cells)
      for (std::uint32_t i : {0, 1}) add(cell, kNear, i);
    return faces;
  }

  const auto turns = FindTurns(cells);
  const std::array<std::uint32_t, 3> steps = {1, ways[0].cells, ways[0].cells * ways[1].cells};
  for (std::uint32_t c = 0; c < cells.size(); ++c) {
    for (std::uint32_t i = 0; i < kTetrahedra; ++i) {
      // The axes along which the far and the near face look, and which tetrahedron lies behind the far one.
      const int up = std::countr_zero(unsigned(kRing[i] & kRing[i + 1]));
      const int down = std::countr_zero(~unsigned(kRing[i] | kRing[i + 1]));
      const std::uint32_t behind = (i + (i % 2 ? 4 : 2)) % kTetrahedra;
      const bool last = c / steps[up] % ways[up].cells == ways[up].cells - 1;

      const int turn = turns[c * kTetrahedra + i];
      if (turn != turns[c * kTetrahedra + (i + 1) % kTetrahedra]) add(cells[c], kNext, i);
      if (last || turn != turns[(c + steps[up]) * kTetrahedra + behind]) add(cells[c], kFar, i);
      if (c / steps[down] % ways[down].cells == 0) add(cells[c], kNear, i);
    }
  }
  return faces;
}

// For each tetrahedron 1 or -1, which change where the map folds back, or 0 when it is flat.
std::vector<int> Lattice::FindTurns(std::span<const std::uint32_t> cells) {
  constexpr double kFlat = 1e-3;  // of the mean volume
  std::vector<double> volumes;
  volumes.reserve(kTetrahedra * cells.size());
  double sum = 0, size = 0;
  for (std::uint32_t cell : cells) {
    const Vector start = At(cell), diagonal = At(cell + corners_[7]) - start;
    Vector before = At(cell + corners_[kRing[0]]) - start;
    for (std::uint32_t i = 0; i < kTetrahedra; ++i) {
      const Vector after = At(cell + corners_[kRing[i + 1]]) - start;
      volumes.push_back(before.dot(after.cross(diagonal)));
      sum += volumes.back();
      size += std::abs(volumes.back());
      before = after;
    }
  }
  turn_ = sum < 0 ? -1 : 1;
  const double flat = kFlat * size / volumes.size();
  std::vector<int> turns(volumes.size());
  std::ranges::transform(volumes, turns.begin(), [=](double volume) {
    return std::abs(volume) <= flat ? 0 : volume < 0 ? -1 : 1;
  });
  return turns;
}

Box Lattice::BoxAround(std::uint32_t cell) const {
  std::array<const float*, 8> points;
  std::ranges::transform(corners_, points.begin(),
                         [&](std::uint32_t corner) { return &lab_[3 * (cell + corner)]; });
  return Box::Around(points);
}

std::optional<double> Lattice::Nearest(const Colour& colour, const Plane* plane, double limit,
                                       std::span<double> parameters) const {
  constexpr double kTouches = 0.001;
  if (const auto place = Inside(colour)) {
    Mix(*place, parameters);
    return 0;
  }
  LabSurface::Found found{static_cast<float>(limit * limit)};
  if (!surface_.FindNearest(colour, plane, found)) return std::nullopt;
  const auto [a, b, c] = found.samples;
  Mix({{a, b, c, a}, {found.weights[0], found.weights[1], found.weights[2], 0}}, parameters);
  const double distance = std::sqrt(found.squareDistance);
  return distance < kTouches ? 0 : distance;
}

bool Lattice::IsWithin(const Colour& colour, double distance) const {
  LabSurface::Found found{static_cast<float>(distance * distance)};
  return Inside(colour) || surface_.FindNearest(colour, nullptr, found);
}

// Where the map folds back, a tetrahedron that is turned as most are goes before others.
std::optional<Lattice::Place> Lattice::Inside(const Colour& colour) const {
  const Vector target = ToVector(colour);
  std::optional<Place> found;
  cells_.Around(colour, [&](std::span<const std::uint32_t> group) {
    const std::size_t first = group.data() - cells_.GetItems().data();
    for (std::uint32_t around = boxes_[first / BoxGroup::kSize].FindAround(colour); around != 0;
         around &= around - 1)
      if (Search(firstPoints_[first + std::countr_zero(around)], target, found)) return true;
    return false;
  });
  return found;
}

// Looks for a tetrahedron that holds the colour. True ends the search: it is turned as most are.
bool Lattice::Search(std::uint32_t cell, const Vector& colour, std::optional<Place>& found) const {
  constexpr double kRounding = 1e-6, kFlat = 1e-18;
  const Vector start = At(cell), target = colour - start, diagonal = At(cell + corners_[7]) - start;
  const Vector across = diagonal.cross(target);
  const double touches = kRounding * diagonal.squaredNorm() * diagonal.norm();

  // Seen along the diagonal, the colour lies between two neighbours of the ring, one to either side of it.
  std::array<Vector, kRing.size()> ring;
  std::array<double, kRing.size()> side;
  for (std::size_t i = 0; i < kRing.size(); ++i) {
    ring[i] = At(cell + corners_[kRing[i]]) - start;
    side[i] = ring[i].dot(across);
  }
  for (std::uint32_t i = 0; i < kTetrahedra; ++i) {
    if (std::min(side[i], side[i + 1]) > touches || std::max(side[i], side[i + 1]) < -touches) continue;
    const double volume = ring[i].dot(ring[i + 1].cross(diagonal));
    const double size = ring[i].squaredNorm() * ring[i + 1].squaredNorm() * diagonal.squaredNorm();
    if (volume * volume <= kFlat * size) continue;
    const double first = side[i + 1] / volume, second = -side[i] / volume;
    const double end = ring[i].dot(ring[i + 1].cross(target)) / volume;
    const double rest = 1 - first - second - end;
    if (!(std::min({first, second, end, rest}) >= -kRounding)) continue;
    const bool usual = volume * turn_ > 0;
    if (usual || !found)
      found = {{cell, cell + corners_[kRing[i]], cell + corners_[kRing[i + 1]], cell + corners_[7]},
               {rest, first, second, end}};
    if (usual) return true;
  }
  return false;
}

// Along every axis the points of a place have the same level or two neighbouring ones.
void Lattice::Mix(const Place& place, std::span<double> parameters) const {
  for (std::size_t p = 0; p < axes_.size(); ++p) {
    const auto& [levels, stride] = axes_[p];
    std::array<std::uint32_t, 4> level;
    for (int i = 0; i < 4; ++i) level[i] = place.points[i] / stride % levels.size();
    const std::uint32_t low = std::ranges::min(level), high = std::ranges::max(level);
    double onHigh = 0, all = 0;
    for (int i = 0; i < 4; ++i) {
      const double weight = std::max(place.weights[i], 0.0);
      all += weight;
      if (level[i] != low) onHigh += weight;
    }
    parameters[p] = std::lerp(levels[low], levels[high], onHigh / all);
  }
}

}  // namespace

std::unique_ptr<const ClusterModel> MakeClusterLattice(const ClusterModel::Samples& samples) {
  if (samples.lab.size() / 3 >> 32) return nullptr;
  auto axes = FindGrid(samples);
  if (!axes || std::ranges::count_if(*axes, [](const Axis& axis) { return axis.levels.size() > 1; }) > 3)
    return nullptr;
  return std::make_unique<Lattice>(std::move(*axes), samples.lab);
}
