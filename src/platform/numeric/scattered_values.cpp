#include "platform/numeric/scattered_values.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>
#include <ranges>

#include "platform/parallel/parallel_for.h"

namespace {

using Eigen::MatrixXd;
using Eigen::VectorXd;

// How much values bend that are told by few points, and that many show to bend more.
constexpr double kSmooth = 0.15, kBent = 0.3;

// How alike two points are: the product over all dimensions of 1 for what is constant, of what grows evenly,
// and of what bends (the covariance of an integrated random walk).
MatrixXd Compare(const Eigen::Ref<const MatrixXd>& a, const Eigen::Ref<const MatrixXd>& b, double bending) {
  constexpr double kGrowing = 0.5;
  const MatrixXd byDimension = a.transpose();
  MatrixXd alike(a.cols(), b.cols());
  // Over the first dimensions. Neighbours on a grid share most of them.
  MatrixXd products = MatrixXd::Ones(a.cols(), a.rows() + 1);
  for (Eigen::Index j = 0; j < b.cols(); ++j) {
    Eigen::Index d = 0;
    while (j > 0 && d < b.rows() && b(d, j) == b(d, j - 1)) ++d;
    for (; d < b.rows(); ++d) {
      const auto x = byDimension.col(d).array();
      const double y = b(d, j);
      const auto least = x.min(y);
      products.col(d + 1).array() =
          products.col(d).array() *
          (1 + kGrowing * x * y + bending * least.square() * (x.max(y) * (1 / 2.) - least * (1 / 6.)));
    }
    alike.col(j) = products.rightCols<1>();
  }
  return alike;
}

// Towards the end of each dimension values may turn, though they seldom do, and the least of it may change
// them at once, as the first dots of a press do.
MatrixXd CompareToJudge(const MatrixXd& points) {
  constexpr double kTurnsFrom = 0.7, kTurning = 1.5, kAtOnce = 0.0012;
  MatrixXd alike = Compare(points, points, kSmooth);
  for (const auto dimension : points.rowwise()) {
    const Eigen::ArrayXd x = (dimension.transpose().array() - kTurnsFrom).max(0);
    const Eigen::ArrayXd isThere = (dimension.transpose().array() > 0).cast<double>();
    for (Eigen::Index j = 0; j < x.size(); ++j) {
      const auto least = x.min(x[j]);
      alike.col(j).array() += kTurning * least.square() * (x.max(x[j]) * (1 / 2.) - least * (1 / 6.)) +
                              kAtOnce * isThere[j] * isThere;
    }
  }
  return alike;
}

// What single points miss, as a variance: more where there is much of all.
VectorXd GetNoise(const MatrixXd& points, double noise) {
  constexpr double kMuch = 2.5, kMore = 2;
  const auto beyond = (points.colwise().sum().transpose().array() - kMuch).max(0);
  return noise * (1 + kMore * beyond.square());
}

Eigen::LLT<MatrixXd> Solve(MatrixXd alike, const VectorXd& noise) {
  alike.diagonal() += noise;
  return Eigen::LLT<MatrixXd>(alike);
}

// The diagonal of the inverse.
VectorXd GetPrecisions(const Eigen::LLT<MatrixXd>& solver) {
  constexpr int kTogether = 64;
  const int count = static_cast<int>(solver.cols());
  VectorXd precisions(count);
  const auto invert = [&](int first, int end) {
    for (int begin = first * kTogether; begin < std::min(end * kTogether, count); begin += kTogether) {
      const int left = count - begin;
      MatrixXd inverse = MatrixXd::Identity(left, std::min(left, kTogether));
      solver.matrixLLT().bottomRightCorner(left, left).triangularView<Eigen::Lower>().solveInPlace(inverse);
      precisions.segment(begin, inverse.cols()) = inverse.colwise().squaredNorm();
    }
    return 0;
  };
  TQor::ParallelFor(invert, (count + kTogether - 1) / kTogether, 1);
  return precisions;
}

// Of many points those that lie farthest from each other, whatever order they come in.
std::vector<int> ChoosePoints(const MatrixXd& points, int most) {
  std::vector<int> order(points.cols()), chosen;
  std::iota(order.begin(), order.end(), 0);
  if (std::ssize(order) <= most) return order;
  std::ranges::sort(order, std::ranges::lexicographical_compare, [&](int i) { return points.col(i); });
  const MatrixXd sorted = points(Eigen::all, order);
  VectorXd distances = VectorXd::Constant(sorted.cols(), INFINITY);
  while (std::ssize(chosen) < most) {
    Eigen::Index next;
    distances.maxCoeff(&next);
    chosen.push_back(order[next]);
    distances = distances.cwiseMin((sorted.colwise() - sorted.col(next)).colwise().squaredNorm().transpose());
  }
  std::ranges::sort(chosen);
  return chosen;
}

// What tells points best that are left out: how much values bend, and how much less than their neighbours
// single points count.
struct Fit {
  double bending, noise;
};

Fit FindFit(const MatrixXd& points, const MatrixXd& values, double leastNoise) {
  constexpr int kEnoughPoints = 500;
  constexpr int kSteps = 7;
  const std::vector<int> chosen = ChoosePoints(points, kEnoughPoints);
  const MatrixXd at = points(Eigen::all, chosen), known = values(chosen, Eigen::all);
  Fit best{kSmooth, leastNoise};
  double leastError = INFINITY;
  for (const double bending : {kSmooth, kBent}) {
    const MatrixXd alike = Compare(at, at, bending);
    double before = INFINITY;
    for (int step = 0; step < kSteps; ++step) {
      const double noise = leastNoise * std::pow(10, step);
      const auto solver = Solve(alike, GetNoise(at, noise));
      const double error = solver.solve(known).rowwise().norm().cwiseQuotient(GetPrecisions(solver)).sum();
      if (error >= before) break;
      before = error;
      if (error >= leastError) continue;
      best = {bending, noise};
      leastError = error;
    }
  }
  return best;
}

// The same for points whose amounts vary, too: none is printed twice alike, which shows where values change
// fast.
VectorXd GetScatter(const MatrixXd& points, const MatrixXd& values, double noise) {
  constexpr double kAmounts = 0.02;  // by which those around 0.5 vary
  constexpr double kEven = 100;      // times the noise: misread points shall not make the values steep
  constexpr double kStep = 0.1;
  const MatrixXd alike = Compare(points, points, kSmooth);
  const MatrixXd weights = Solve(alike, GetNoise(points, kEven * noise)).solve(values);
  const MatrixXd told = alike * weights;
  VectorXd scatter = GetNoise(points, noise);
  for (Eigen::Index d = 0; d < points.rows(); ++d) {
    MatrixXd less = points;
    less.row(d) *= 1 - kStep;
    const VectorXd change = (told - Compare(less, points, kSmooth) * weights).rowwise().norm();
    scatter.array() +=
        (4 * kAmounts / kStep * (1 - points.row(d).transpose().array()) * change.array()).square();
  }
  return scatter;
}

// How far points lie from what the others tell, in standard deviations.
struct Judgement {
  VectorXd distances;
  double most;   // what three quarters of them stay below
  double usual;  // standard deviation
};

// The worst points make their neighbours look wrong, too, and are left out one by one.
Judgement Judge(const MatrixXd& alike, const MatrixXd& values, const VectorXd& scatter) {
  const Eigen::Index count = alike.cols();
  const auto solver = Solve(alike, scatter);
  MatrixXd weights = solver.solve(values);
  VectorXd precisions = GetPrecisions(solver), ofSlips = VectorXd::Zero(count), distances;
  const double usual = std::sqrt(1 / precisions.mean());
  std::vector<VectorXd> columns;  // of the inverse, without the slips before
  for (;;) {
    distances = weights.rowwise().norm().cwiseQuotient(precisions.cwiseSqrt());
    Eigen::Index worst;
    const double most = distances.maxCoeff(&worst);
    if (most <= ScatteredValues::kImpossible || std::ssize(columns) >= count / 4) break;
    ofSlips[worst] = most;
    VectorXd column = solver.solve(VectorXd::Unit(count, worst));
    for (const VectorXd& before : columns) column -= before[worst] * before;
    column /= std::sqrt(column[worst]);
    weights -= column * (weights.row(worst) / column[worst]).eval();
    precisions -= column.cwiseAbs2();
    weights.row(worst).setZero();
    precisions[worst] = 1;
    columns.push_back(std::move(column));
  }
  distances = distances.cwiseMax(ofSlips);
  VectorXd sorted = distances;
  const auto most = sorted.begin() + (3 * count - 1) / 4;
  std::nth_element(sorted.begin(), most, sorted.end());
  return {std::move(distances), *most, usual};
}

}  // namespace

ScatteredValues::ScatteredValues(int dimensions, std::span<const double> points, int count,
                                 std::span<const double> values, const Reach& reach, int mostPoints) {
  const Eigen::Map<const MatrixXd> all(points.data(), dimensions, std::ssize(points) / dimensions);
  const MatrixXd known = Eigen::Map<const MatrixXd>(values.data(), count, all.cols()).transpose();
  std::vector<int> chosen = ChoosePoints(all, mostPoints);
  points_ = all(Eigen::all, chosen);
  const double variance = std::pow(reach.noise / reach.most, 2), unit = reach.most * std::sqrt(count);
  const MatrixXd some = known(chosen, Eigen::all) / unit, alike = CompareToJudge(points_);
  const VectorXd scatter = GetScatter(points_, some, variance);
  Judgement judged = Judge(alike, some, scatter);
  error_ = judged.most;
  if (error_ > 1) judged = Judge(alike, some, scatter * error_ * error_);
  distances_.resize(all.cols());
  for (std::size_t i = 0; i < chosen.size(); ++i) distances_[chosen[i]] = judged.distances[i];

  std::vector<int> left;
  std::ranges::set_difference(std::views::iota(0, static_cast<int>(all.cols())), chosen,
                              std::back_inserter(left));
  std::erase_if(chosen, [&](int point) { return distances_[point] > kImpossible; });
  points_ = all(Eigen::all, chosen);
  const MatrixXd sound = known(chosen, Eigen::all);
  const Fit fit = FindFit(points_, sound, variance / 10);
  bending_ = fit.bending;
  weights_ = Solve(Compare(points_, points_, bending_), GetNoise(points_, fit.noise)).solve(sound);

  // What was not needed is looked at all the same.
  const MatrixXd at = all(Eigen::all, left);
  MatrixXd told(count, at.cols());
  At(std::span(at.data(), at.size()), std::span(told.data(), told.size()));
  const VectorXd errors = (told.transpose() - known(left, Eigen::all)).rowwise().norm();
  for (std::size_t i = 0; i < left.size(); ++i) distances_[left[i]] = errors[i] / (judged.usual * unit);
  for (int i = 0; i < all.cols(); ++i)
    if (distances_[i] > kImpossible) slips_.push_back(i);
}

void ScatteredValues::At(std::span<const double> points, std::span<double> values) const {
  constexpr int kTogether = 64;
  const int dimensions = static_cast<int>(points_.rows());
  const int count = static_cast<int>(std::ssize(points)) / dimensions;
  const Eigen::Map<const MatrixXd> at(points.data(), dimensions, count);
  Eigen::Map<MatrixXd> all(values.data(), weights_.cols(), count);
  const auto tell = [&](int first, int end) {
    for (int begin = first; begin < end; begin += kTogether) {
      const int together = std::min(kTogether, end - begin);
      all.middleCols(begin, together).noalias() =
          weights_.transpose() * Compare(points_, at.middleCols(begin, together), bending_);
    }
    return 0;
  };
  TQor::ParallelFor(tell, count, kTogether);
}
