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
  using Matrix = Eigen::MatrixXd;

  // More points tell hardly anything new, and solving takes eight times as long for twice as many.
  static constexpr int kMostPoints = 2500;

  // How much values are taken to bend, and to depend on several dimensions at once. Those of presses do it
  // little: slips are told by what is likely, and values may turn where there is much of all.
  enum class Bends { little, much };
  struct Shape {
    double growing, bending;          // how much each dimension adds to what is constant
    double turning = 0, turnsAt = 0;  // of all where their sum is larger than that
  };

  // Points of `dimensions` numbers from 0 to 1, one after the other, and `count` values for each. A slip is a
  // point that the others contradict, by at least `leastSlip` as the length of a difference of values. Slips
  // don't count. Values that may be hardly more than noise want 10 for `mostNoise`.
  ScatteredValues(int dimensions, std::span<const double> points, int count, std::span<const double> values,
                  double leastSlip, int mostPoints = kMostPoints, double mostNoise = 0.01,
                  Bends bends = Bends::much);

  const std::vector<int>& GetSlips() const { return slips_; }  // rising
  // How well points but for slips tell each other: from 1 for perfectly to 0 for no better than the mean of
  // all does.
  double GetAgreement() const { return agreement_; }

  // How well values suit the points: the sum over all pairs of the precision times the product of their
  // values speaks against them. Of all points, slips too.
  using Rows = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
  struct Evidence {
    Matrix points;  // a column for each
    Matrix precisions;
    Rows weights, values;  // a row for each; weights are the precisions times the values
    std::vector<int> slips;
    double usual;           // weight of a point over the root of its precision
    double likelierToTurn;  // the logarithm of how much likelier values are that turn where there is much
  };
  Evidence GetEvidence() const;

  int GetDimensions() const { return static_cast<int>(points_.rows()); }
  // For any number of points. Good for many threads at once.
  void At(std::span<const double> points, std::span<double> values) const;

 private:
  // Both find the slips.
  std::vector<int> FitLikeliest();
  std::vector<int> FitNoise(double mostNoise);
  void Keep(Matrix weights, const Eigen::VectorXd& precisions, double usual);

  Bends bends_;
  Shape shape_;
  double leastSlip_;
  double likelierToTurn_ = 0;
  Matrix points_;   // a column for each
  Matrix weights_;  // a row for each
  Matrix values_;   // the same
  std::vector<int> slips_, suspects_;
  double noise_ = 0, usual_ = 0;  // as in the evidence
  double agreement_ = 0;
};
