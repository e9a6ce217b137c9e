#include "platform/numeric/nearest_mixture.h"

#include <algorithm>
#include <cmath>

bool Mixture::Has(Eigen::Index point) const {
  const auto end = points_.begin() + weights_.size();
  return std::find(points_.begin(), end, point) != end;
}

void Mixture::Add(Eigen::Index point, const Eigen::Vector3d& place) {
  const auto count = weights_.size();
  points_[count] = point;
  places_.conservativeResize(3, count + 1);
  places_.col(count) = place;
  weights_.conservativeResize(count + 1);
  weights_[count] = 0;
}

void Mixture::Remove(Eigen::Index number) {
  const auto last = weights_.size() - 1;
  points_[number] = points_[last];
  places_.col(number) = places_.col(last).eval();
  weights_[number] = weights_[last];
  places_.conservativeResize(3, last);
  weights_.conservativeResize(last);
}

// The nearest point of all that lies in one plane, or on one line, with these. Written out: for so few of
// them Eigen takes five times as long.
Mixture::Weights Mixture::FindNearestOfPlane() const {
  constexpr double kFlat = 1e-12;  // of the square of a distance
  const auto count = weights_.size();
  std::array<std::array<double, kMost>, kMost> low;  // times its own transpose: the products of all places
  std::array<double, kMost> wanted{};
  for (Eigen::Index i = 0; i < count; ++i) {
    const auto product = [&](Eigen::Index other) {
      return 1 + places_(0, i) * places_(0, other) + places_(1, i) * places_(1, other) +
             places_(2, i) * places_(2, other);
    };
    double rest = 1;
    for (Eigen::Index j = 0; j < i; ++j) {
      double value = product(j);
      for (Eigen::Index k = 0; k < j; ++k) value -= low[i][k] * low[j][k];
      low[i][j] = value / low[j][j];
      rest -= low[i][j] * wanted[j];
    }
    const double whole = product(i);
    double left = whole;
    for (Eigen::Index k = 0; k < i; ++k) left -= low[i][k] * low[i][k];
    low[i][i] = std::sqrt(std::max(left, kFlat * whole));
    wanted[i] = rest / low[i][i];
  }
  double all = 0;
  for (Eigen::Index i = count; i-- > 0;) {
    for (Eigen::Index j = i + 1; j < count; ++j) wanted[i] -= low[j][i] * wanted[j];
    all += wanted[i] /= low[i][i];
  }
  return Weights::Map(wanted.data(), count) / all;
}

// To the nearest mixture of these points, without those that are on the far side of it.
void Mixture::GoNearest() {
  constexpr double kNothing = 1e-9;
  for (;;) {
    const auto count = weights_.size();
    const Weights wanted = FindNearestOfPlane();
    double share = 1;
    Eigen::Index first = -1;
    for (Eigen::Index i = 0; i < count; ++i) {
      if (wanted[i] > kNothing) continue;
      const double way = weights_[i] - wanted[i], part = way > 0 ? std::max(weights_[i], 0.0) / way : 0;
      if (first < 0 || part < share) share = part, first = i;
    }
    weights_ += share * (wanted - weights_);
    if (first < 0) return;
    Remove(first);
  }
}

// P. Wolfe's way to the nearest point of a polytope: the corner that lies farthest towards the place joins
// the mixture, until none brings it nearer.
Mixture Mixture::Nearest(const Points& points, const Eigen::Vector3d& to, const Eigen::Matrix3d& view) {
  constexpr int kMostSteps = 50;
  constexpr double kNearer = 1e-6;
  Mixture mixture;
  Eigen::Vector3d beside;  // the mixture, as it is seen from the place
  const auto join = [&](Eigen::Index point) {
    mixture.Add(point, view * (points.row(point).transpose() - to));
    mixture.GoNearest();
    beside = mixture.places_ * mixture.weights_;
  };
  join(FindFarthest(points, to - points.row(0).transpose()).point);
  for (int step = 0; step < kMostSteps && mixture.weights_.size() < kMost; ++step) {
    const Eigen::Vector3d way = -view.transpose() * beside;
    const auto [point, distance] = FindFarthest(points, way);
    if (distance - to.dot(way) <= kNearer - beside.squaredNorm() || mixture.Has(point)) break;
    join(point);
  }
  return mixture;
}

Eigen::Vector3d Mixture::Of(const Points& points) const {
  Eigen::Vector3d mixed = Eigen::Vector3d::Zero();
  for (Eigen::Index i = 0; i < weights_.size(); ++i)
    mixed += weights_[i] * points.row(points_[i]).transpose();
  return mixed;
}
