#pragma once

#include <Eigen/Core>
#include <array>

// Some of many points, and how much of each there is in their mixture: all together 1.
class Mixture {
 public:
  using Points = Eigen::Matrix<double, Eigen::Dynamic, 3>;  // in rows

  // Which of points lies farthest on a way from the origin, and how far, times the length of that.
  struct Farthest {
    Eigen::Index point;
    double distance;
  };
  static Farthest FindFarthest(const Points& points, const Eigen::Vector3d& way);

  // The mixture of points, at least one, that is nearest to a place, as the view shows differences: where the
  // place moves, it moves as steadily.
  static Mixture Nearest(const Points& points, const Eigen::Vector3d& to = Eigen::Vector3d::Zero(),
                         const Eigen::Matrix3d& view = Eigen::Matrix3d::Identity());

  // The same mixture of what else the points are.
  Eigen::Vector3d Of(const Points& points) const;
  // Calls take(point, weight) for each of them.
  template <class Take>
  void ForEach(const Take& take) const {
    for (Eigen::Index i = 0; i < weights_.size(); ++i) take(points_[i], weights_[i]);
  }

 private:
  static constexpr int kMost = 4;  // tell any mixture in space
  using Weights = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, kMost, 1>;

  bool Has(Eigen::Index point) const;
  void Add(Eigen::Index point, const Eigen::Vector3d& place);
  void Remove(Eigen::Index number);
  Weights FindNearestOfPlane() const;
  void GoNearest();

  std::array<Eigen::Index, kMost> points_{};
  Eigen::Matrix<double, 3, Eigen::Dynamic, 0, 3, kMost> places_{};
  Weights weights_{};
};
