/*
 * Interpolates colours in a grid table by walking each cell from its start corner towards its far
 * end, one input per step, and summing the corners' outputs by their shares. Locate finds the cell
 * and the order of the inputs, and Corner turns them into offsets in the vertices. Corner,
 * md_tetrad_vertex_get and md_tetrad_scan_vertex rely on the same order of vertices and have to
 * change together.
 */
#include "platform/numeric/tetrad.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int kMostInputs = 32;
constexpr int kMostOutputs = 64;
constexpr double kMostBytes = 1 << 30;

// Where a colour lies: the vertex at the start of its cell, and how far from there on each input, as a part
// of the cell. Distances fall, equal ones by rising number of the input, and 0 follows the last.
struct Position {
  std::int32_t start[kMostInputs];
  double distances[kMostInputs + 1];
  std::uint8_t inputs[kMostInputs];
};

void Locate(const md_tetrad& table, const double* const* in, std::ptrdiff_t offset, Position& position) {
  const double cells = table.points - 1, width = table.high - table.low;
  double distances[kMostInputs];
  int ranks[kMostInputs];
  for (int i = 0; i < table.inputs; ++i) {
    // The order of the arguments matters: std::max returns its first one when the other is NaN, so
    // NaN becomes 0. With 5 points from 0 to 1, 0.3 gives place 1.2, so start 1 and distance 0.2.
    const double place = std::min(std::max(0.0, (in[i][offset] - table.low) * cells / width), cells);
    position.start[i] = place;
    distances[i] = place - position.start[i];
    ranks[i] = 0;
    // Counting takes no branches, which nobody could predict.
    for (int k = 0; k < i; ++k) {
      // Each pair raises one of its two ranks, so the ranks are a permutation: distances 0.2, 0.7,
      // 0.2 get 1, 0, 2.
      const bool isAhead = distances[i] > distances[k];
      ranks[k] += isAhead;
      ranks[i] += !isAhead;
    }
  }
  for (int i = 0; i < table.inputs; ++i) {
    position.distances[ranks[i]] = distances[i];
    position.inputs[ranks[i]] = i;
  }
  position.distances[table.inputs] = 0;
}

// The outputs of a corner, on the way from the start of a cell to its far end.
class Corner {
 public:
  explicit Corner(const md_tetrad& table) : table_(table) {
    std::size_t step = table.outputs;
    for (int i = table.inputs - 1; i >= 0; --i, step *= table.points) steps_[i] = step;
  }

  void Begin(const std::int32_t* index) {
    first_ = 0;
    for (int i = 0; i < table_.inputs; ++i) first_ += index[i] * steps_[i];
  }
  // Stays in the grid because only inputs with a distance above 0 are raised, and those start
  // below the last point.
  void Raise(int input) { first_ += steps_[input]; }
  const double* Outputs() const { return &table_.vertices[first_]; }

 private:
  const md_tetrad& table_;
  std::size_t steps_[kMostInputs], first_ = 0;
};

}  // namespace

md_tetrad::md_tetrad(int inputs, int outputs, int points, double low, double high)
    : inputs(inputs), outputs(outputs), points(points), low(low), high(high) {
  for (int i = 0; i < points; ++i) coordinates.push_back(low + i * (high - low) / (points - 1));
}

std::unique_ptr<md_tetrad> md_tetrad_new(int inputs, int outputs, int points, double low, double high) {
  if (inputs < 1 || inputs > kMostInputs || outputs < 1 || outputs > kMostOutputs || points < 2)
    return nullptr;
  // Negated so that NaN limits fail, too. The difference of two finite limits can still overflow
  // to infinity.
  if (!(low < high) || !std::isfinite(high - low)) return nullptr;
  const double size = std::pow(points, inputs) * outputs;
  if (size * sizeof(double) > kMostBytes) return nullptr;
  auto table = std::make_unique<md_tetrad>(inputs, outputs, points, low, high);
  table->vertices.resize(size);
  return table;
}

double* md_tetrad_vertex_get(md_tetrad& table, const std::int32_t* index) {
  std::size_t number = 0;
  // With 5 points and 3 outputs, index 2, 1 gives vertex 11 and offset 33, as do Corner's steps 15
  // and 3. Nothing checks the index: each part has to lie between 0 and points - 1.
  for (int i = 0; i < table.inputs; ++i) number = number * table.points + index[i];
  return &table.vertices[number * table.outputs];
}

int md_tetrad_scan_vertex(const md_tetrad& table, std::int32_t* index) {
  for (int i = table.inputs - 1; i >= 0; --i) {
    if (++index[i] < table.points) return 1;
    index[i] = 0;
  }
  return 0;
}

void md_tetrad_interp(const md_tetrad& table, const double* const* in, std::ptrdiff_t inStep,
                      double* const* out, std::ptrdiff_t outStep, std::size_t count) {
  Corner corner(table);
  Position position{};
  double sums[kMostOutputs];
  for (std::ptrdiff_t p = 0; p < static_cast<std::ptrdiff_t>(count); ++p) {
    Locate(table, in, p * inStep, position);
    corner.Begin(position.start);
    std::fill_n(sums, table.outputs, 0.0);
    double before = 1;
    for (int k = 0;; ++k) {
      // Distances 0.7, 0.2 and the closing 0 give shares 0.3, 0.5 and 0.2, which add up to 1.
      const double distance = position.distances[k], share = before - distance;
      if (share > 0) {
        const double* const outputs = corner.Outputs();
        for (int j = 0; j < table.outputs; ++j) sums[j] += share * outputs[j];
      }
      // All later distances are 0 as well. The closing 0 ends the walk at the latest, before
      // inputs is read past its filled part.
      if (distance == 0) break;
      corner.Raise(position.inputs[k]);
      before = distance;
    }
    // Written only after all inputs of this colour have been read, so a colour can be converted in
    // place.
    for (int j = 0; j < table.outputs; ++j) out[j][p * outStep] = sums[j];
  }
}

void md_tetrad_interp(const md_tetrad& table, const double* in, double* out) {
  const double* inputs[kMostInputs] = {};
  double* outputs[kMostOutputs] = {};
  for (int i = 0; i < table.inputs; ++i) inputs[i] = in + i;
  for (int j = 0; j < table.outputs; ++j) outputs[j] = out + j;
  md_tetrad_interp(table, inputs, 0, outputs, 0, 1);
}
