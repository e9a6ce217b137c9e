#pragma once

#include <Eigen/Dense>
#include <span>
#include <vector>

// Smooth values between points that lie anywhere, each of which knows its own about as well as the others.
//
// A spline in every dimension, and in all products of them: exact for what grows evenly in each dimension,
// whatever the others do, and as smooth as the points allow. How far it follows each one is found by leaving
// points out and looking how well the others tell them.
class ScatteredValues {
 public:
  // More points tell hardly anything new, and solving takes eight times as long for twice as many.
  static constexpr int kMostPoints = 2500;

  // How far values lie from 0 at most, and from what is right at least.
  struct Reach {
    double most, noise;
  };
  // Points of `dimensions` numbers from 0 to 1, one after the other, and `count` values for each.
  ScatteredValues(int dimensions, std::span<const double> points, int count, std::span<const double> values,
                  const Reach& reach, int mostPoints = kMostPoints);

  // How far each point lies from what the others tell, in standard deviations. These are as large as the
  // points themselves let expect. Slips lie farther off than chance allows, and don't count. Neighbours that
  // do so only together lie infinitely far: a strip that was misread.
  const std::vector<double>& GetDistances() const { return distances_; }
  static constexpr double kImpossible = 4;
  const std::vector<int>& GetSlips() const { return slips_; }  // rising
  // How far three quarters of the points stay from what the others tell: 1 where they are off by the noise.
  double GetError() const { return error_; }

  int GetDimensions() const { return static_cast<int>(points_.rows()); }
  // For any number of points. Good for many threads at once.
  void At(std::span<const double> points, std::span<double> values) const;

 private:
  Eigen::MatrixXd points_;   // a column for each that is no slip
  Eigen::MatrixXd weights_;  // a row for each
  std::vector<double> distances_;
  std::vector<int> slips_;
  double error_;
};
