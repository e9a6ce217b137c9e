#include "platform/numeric/nearest_mixture.h"

#include <Eigen/Dense>
#include <algorithm>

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

// To the nearest mixture of these points, without those that are on the far side of it.
void Mixture::GoNearest() {
  constexpr double kNothing = 1e-9;
  for (;;) {
    const auto count = weights_.size();
    const Weights ones = Weights::Ones(count);
    Weights wanted = (places_.transpose() * places_ + ones * ones.transpose()).ldlt().solve(ones);
    wanted /= wanted.sum();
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

// P. Wolfe's way to the nearest point of a polytope: the corner that lies farthest towards the origin joins
// the mixture, until none brings it nearer.
Mixture Mixture::Nearest(const Points& points) {
  constexpr int kMostSteps = 50;
  constexpr double kNearer = 1e-6;
  Mixture mixture;
  Eigen::Index point = 0;
  Eigen::Vector3d nearest;
  const auto join = [&] {
    mixture.Add(point, points.row(point));
    mixture.GoNearest();
    nearest = mixture.places_ * mixture.weights_;
  };
  points.rowwise().squaredNorm().minCoeff(&point);
  join();
  for (int step = 0; step < kMostSteps && mixture.weights_.size() < kMost; ++step) {
    if ((points * nearest).minCoeff(&point) >= nearest.squaredNorm() - kNearer || mixture.Has(point)) break;
    join();
  }
  return mixture;
}

Eigen::Vector3d Mixture::Of(const Points& points) const {
  Eigen::Vector3d mixed = Eigen::Vector3d::Zero();
  for (Eigen::Index i = 0; i < weights_.size(); ++i)
    mixed += weights_[i] * points.row(points_[i]).transpose();
  return mixed;
}
