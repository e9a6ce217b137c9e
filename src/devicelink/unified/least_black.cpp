/*
 * Finds the least black for planes of Lab by interpolating in a sparse table over L, a and b. Find
 * goes through the colours in blocks, and MakePoint asks a sample of the pipeline for the points
 * that the table needs. A failed point or a wish to end stops the work.
 */
#include "devicelink/unified/least_black.h"

#include <algorithm>
#include <utility>

namespace {

// Near the darkest colours it changes within a few steps of Lab.
constexpr int kStep = 2;
// With steps of 2 these are 65 points for L from 0 to 128, and 129 each for a and b from -128 to
// 128, so index 64 of a is 0.
constexpr std::array<int, 3> kPoints{128 / kStep + 1, 256 / kStep + 1, 256 / kStep + 1},
    kLowest{0, -128, -128};
constexpr float kSolid = 255;

}  // namespace

LeastBlack::LeastBlack(std::shared_ptr<const LinkPipeline> pipeline)
    : pipeline_(std::move(pipeline)), table_(kPoints, 1, PagesOfTable::small) {}

bool LeastBlack::MakePoint(std::uint32_t point) const {
  const auto sample = samples_.Take(
      [this] { return std::make_unique<LinkPipeline::LeastBlackSample>(pipeline_->MakeLeastBlackSample()); });
  std::array<double, 3> lab;
  for (int axis = 0; axis < 3; ++axis) lab[axis] = kLowest[axis] + kStep * table_.GetIndex(point, axis);
  const auto black = (*sample)(lab);
  if (black) table_.Set(point, std::array{static_cast<float>(*black) * kSolid});
  return black.has_value();
}

bool LeastBlack::Find(std::array<const float*, 3> labs, std::span<float> black,
                      const std::stop_token& end) const {
  const auto make = [&](std::uint32_t point) { return !end.stop_requested() && MakePoint(point); };
  SparsePoints::Colours colours;
  for (std::size_t first = 0; first < black.size(); first += colours.count) {
    colours.count = std::min(black.size() - first, SparsePoints::kColours);
    for (int axis = 0; axis < 3; ++axis)
      SparsePoints::FindPlaces(labs[axis] + first, colours.count, static_cast<float>(kLowest[axis]), kStep,
                               kPoints[axis], colours.places[axis]);
    if (!table_.Interpolate(colours, make)) return false;
    table_.TakePixels(colours, &black[first]);
  }
  // The table holds black times kSolid, as MakePoint stores it: 0.2 is kept as 51 and becomes 0.2
  // again here.
  for (float& value : black) value /= kSolid;
  return true;
}
