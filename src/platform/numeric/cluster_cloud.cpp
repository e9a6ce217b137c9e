#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <nanoflann.hpp>
#include <utility>

#include "platform/numeric/cluster_model.h"

namespace {

// How nanoflann reads the samples.
struct Points {
  std::vector<float> lab;

  std::size_t kdtree_get_point_count() const { return lab.size() / 3; }
  float kdtree_get_pt(std::size_t point, std::size_t axis) const { return lab[3 * point + axis]; }
  template <class Box>
  bool kdtree_get_bbox(Box&) const {
    return false;
  }
};

// The nearest samples that nanoflann meets. Dropping the far half of twice as many costs less than keeping
// order.
template <int kCount>
class NearestSamples {
 public:
  using DistanceType = float;
  struct Sample {
    float square;
    std::uint32_t number;
  };

  bool addPoint(float square, std::uint32_t number) {
    samples_[size_++] = {square, number};
    if (size_ == 2 * kCount) worst_ = Take().back().square;
    return true;
  }
  float worstDist() const { return worst_; }
  bool full() const { return size_ >= kCount; }
  void sort() {}  // called at the end; nobody needs the order

  // The farthest one stands last.
  std::span<const Sample> Take() {
    if (size_ > kCount) {
      std::nth_element(samples_.begin(), samples_.begin() + kCount - 1, samples_.begin() + size_,
                       [](const Sample& a, const Sample& b) { return a.square < b.square; });
      size_ = kCount;
    }
    return std::span(samples_).first(size_);
  }

 private:
  std::array<Sample, 2 * kCount> samples_;
  int size_ = 0;
  float worst_ = std::numeric_limits<float>::max();
};

// What a sample adds to a mixture.
struct Share {
  Eigen::Vector4d way;  // 1, then from the sample to the colour
  double sharpness;     // 1 / distance^2
  double weight;
};

// Of all weights from 0 up that sum up to 1, finds those with the least
//   sum(weight^2 / sharpness) + kPull * |mixture - colour|^2,
// which mix evenly, prefer near samples and meet the colour where they can. The weights follow from four
// multipliers, sharpness * max(0, multipliers * way), and these from Newton's method: the system is linear as
// long as the same weights stay above 0. Steps that go too far are shortened.
void Weigh(std::span<Share> shares) {
  constexpr double kPull = 1e4, kExact = 1e-6;
  constexpr int kSteps = 100, kHalvings = 20;
  const Eigen::Vector4d pull(0, 1 / kPull, 1 / kPull, 1 / kPull), one = Eigen::Vector4d::Unit(0);

  double sharpness = 0;
  for (const Share& share : shares) sharpness += share.sharpness;
  Eigen::Vector4d multipliers = one / sharpness;
  const auto slopeAt = [&](const Eigen::Vector4d& multipliers) {
    Eigen::Vector4d slope = pull.cwiseProduct(multipliers) - one;
    for (Share& share : shares) {
      share.weight = share.sharpness * std::max(0.0, multipliers.dot(share.way));
      slope += share.weight * share.way;
    }
    return slope;
  };

  Eigen::Vector4d slope = slopeAt(multipliers);
  for (int step = 0; step < kSteps && slope.norm() > kExact; ++step) {
    Eigen::Matrix4d system = pull.asDiagonal();
    for (const Share& share : shares)
      if (share.weight > 0) system += share.sharpness * share.way * share.way.transpose();
    const Eigen::Vector4d change = -system.ldlt().solve(slope);
    const double enough = std::abs(change.dot(slope)) / 2;
    double low = 0, high = 1, length = 1;
    for (int halvings = 0;; ++halvings) {
      slope = slopeAt(multipliers + length * change);
      const double along = change.dot(slope);
      if (std::abs(along) <= enough || (along < 0 && length == 1) || halvings == kHalvings) break;
      (along > 0 ? high : low) = length;
      length = (low + high) / 2;
    }
    multipliers += length * change;
  }
}

class Cloud : public ClusterModel {
 public:
  explicit Cloud(Samples samples)
      : width_(samples.parameters),
        values_(std::move(samples.values)),
        points_{std::move(samples.lab)},
        tree_(3, points_) {}

  // Any plane is left aside: what scattered samples reach on it is not known well enough.
  std::optional<double> Nearest(const Colour& colour, const Plane*, double limit,
                                std::span<double> parameters) const override {
    constexpr int kFew = 24, kMany = 160;
    double distance = Mix<kFew>(colour, parameters);
    if (distance > 0) distance = Mix<kMany>(colour, parameters);
    if (distance > 0 && distance >= limit) return std::nullopt;
    return distance;
  }

  bool IsWithin(const Colour& colour, double distance) const override {
    std::vector<double> parameters(width_);
    return *Nearest(colour, nullptr, std::numeric_limits<double>::infinity(), parameters) <= distance;
  }

 private:
  using Tree = nanoflann::KDTreeSingleIndexAdaptor<nanoflann::L2_Simple_Adaptor<float, Points>, Points, 3>;

  template <int kCount>
  double Mix(const Colour& colour, std::span<double> parameters) const;

  std::size_t width_;
  std::vector<double> values_;
  Points points_;
  Tree tree_;
};

template <int kCount>
double Cloud::Mix(const Colour& colour, std::span<double> parameters) const {
  constexpr double kSoft = 1e-6, kTouches = 0.05;
  NearestSamples<kCount> nearest;
  tree_.findNeighbors(nearest, colour.data(), {});
  const auto samples = nearest.Take();

  std::array<Share, kCount> all;
  const auto shares = std::span(all).first(samples.size());
  for (std::size_t i = 0; i < shares.size(); ++i) {
    const float* lab = &points_.lab[3 * samples[i].number];
    const Eigen::Vector3d way(colour[0] - lab[0], colour[1] - lab[1], colour[2] - lab[2]);
    shares[i] = {{1, way[0], way[1], way[2]}, 1 / (way.squaredNorm() + kSoft), 0};
  }
  Weigh(shares);

  Eigen::Vector4d mixture = Eigen::Vector4d::Zero();
  for (const Share& share : shares) mixture += share.weight * share.way;
  for (std::size_t p = 0; p < width_; ++p) {
    double value = 0, low = std::numeric_limits<double>::infinity(), high = -low;
    for (std::size_t i = 0; i < shares.size(); ++i) {
      if (shares[i].weight == 0) continue;
      const double sample = values_[samples[i].number * width_ + p];
      value += shares[i].weight / mixture[0] * sample;
      low = std::min(low, sample);
      high = std::max(high, sample);
    }
    parameters[p] = std::clamp(value, low, high);
  }
  const double distance = mixture.tail<3>().norm() / mixture[0];
  return distance < kTouches ? 0 : distance;
}

}  // namespace

std::unique_ptr<const ClusterModel> MakeClusterCloud(ClusterModel::Samples samples) {
  return std::make_unique<Cloud>(std::move(samples));
}
