#include "platform/numeric/scattered_values.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/parallel/parallel_for.h"

namespace {

using Eigen::MatrixXd;
using Eigen::VectorXd;

constexpr int kFewPoints = 500;

using Bends = ScatteredValues::Bends;

struct Bending {
  double growing, bending;  // how much each dimension adds to what is constant
  double impossible;        // no noise is that many times as large as usual
  double mostSuspects;      // of all points
};
constexpr Bending GetBending(Bends bends) {
  return bends == Bends::little ? Bending{0.5, 0.15, 4.5, 1} : Bending{1, 1, 6, 0.1};
}

double GetMedian(VectorXd values) {
  const auto middle = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// How alike two points are: the product over all dimensions of 1 for what is constant, of what grows evenly,
// and of what bends (the covariance of an integrated random walk).
MatrixXd Compare(const Eigen::Ref<const MatrixXd>& a, const Eigen::Ref<const MatrixXd>& b, Bends bends) {
  const Bending share = GetBending(bends);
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
      products.col(d + 1).array() = products.col(d).array() * (1 + share.growing * x * y +
                                                               share.bending * least.square() *
                                                                   (x.max(y) * (1 / 2.) - least * (1 / 6.)));
    }
    alike.col(j) = products.rightCols<1>();
  }
  return alike;
}

Eigen::LLT<MatrixXd> Solve(const MatrixXd& alike, double noise) {
  return Eigen::LLT<MatrixXd>(alike + noise * MatrixXd::Identity(alike.rows(), alike.cols()));
}

// `use` gets the columns of the inverse of the lower triangle from the diagonal on down, some together: the
// first of them and a matrix to change.
template <class Use>
void InvertLower(const Eigen::Ref<const MatrixXd>& lower, const Use& use) {
  constexpr int kTogether = 64;
  const int count = static_cast<int>(lower.cols());
  const auto invert = [&](int first, int end) {
    for (int begin = first * kTogether; begin < std::min(end * kTogether, count); begin += kTogether) {
      const int left = count - begin;
      MatrixXd inverse = MatrixXd::Identity(left, std::min(left, kTogether));
      lower.bottomRightCorner(left, left).triangularView<Eigen::Lower>().solveInPlace(inverse);
      use(begin, inverse);
    }
    return 0;
  };
  TQor::ParallelFor(invert, (count + kTogether - 1) / kTogether, 1);
}

// The diagonal of the inverse.
VectorXd GetPrecisions(const Eigen::LLT<MatrixXd>& solver) {
  VectorXd precisions(solver.cols());
  InvertLower(solver.matrixLLT(), [&](int begin, const MatrixXd& inverse) {
    precisions.segment(begin, inverse.cols()) = inverse.colwise().squaredNorm();
  });
  return precisions;
}

// Of a symmetric matrix, in a third of the time that solving for all columns takes.
MatrixXd Invert(MatrixXd matrix) {
  const Eigen::LLT<Eigen::Ref<MatrixXd>> solver(matrix);  // in its place
  MatrixXd inverse(matrix.rows(), matrix.cols());
  InvertLower(matrix, [&](int begin, MatrixXd& columns) {
    const Eigen::Index left = columns.rows();
    matrix.bottomRightCorner(left, left).triangularView<Eigen::Lower>().transpose().solveInPlace(columns);
    inverse.block(begin, begin, left, columns.cols()) = columns;
  });
  inverse.triangularView<Eigen::StrictlyUpper>() = inverse.transpose();
  return inverse;
}

// Of many points those that lie farthest from each other.
std::vector<int> ChoosePoints(const MatrixXd& points, int most) {
  std::vector<int> chosen(std::min<std::size_t>(points.cols(), most));
  if (std::ssize(chosen) == points.cols()) {
    std::iota(chosen.begin(), chosen.end(), 0);
    return chosen;
  }
  std::vector<double> distances(points.cols(), static_cast<double>(points.rows()));
  Eigen::Index next = 0;
  for (int& point : chosen) {
    point = static_cast<int>(next);
    for (Eigen::Index i = 0; i < points.cols(); ++i)
      distances[i] = std::min(distances[i], (points.col(i) - points.col(next)).squaredNorm());
    next = std::ranges::max_element(distances) - distances.begin();
  }
  std::ranges::sort(chosen);
  return chosen;
}

// How much less than their neighbours single points count: what tells points best that are left out. The
// worst ones may be slips.
double FindNoise(const MatrixXd& points, const MatrixXd& values, double most, Bends bends) {
  constexpr int kEnoughPoints = 500;
  const std::vector<int> chosen = ChoosePoints(points, kEnoughPoints);
  const MatrixXd at = points(Eigen::all, chosen), known = values(chosen, Eigen::all);
  const MatrixXd alike = Compare(at, at, bends);
  double best = 0, least = 0;
  for (const double noise : {1e-5, 1e-4, 1e-3, 1e-2, 1e-1, 1., 10.}) {
    if (noise > most) break;
    const auto solver = Solve(alike, noise);
    VectorXd errors = solver.solve(known).rowwise().norm().cwiseQuotient(GetPrecisions(solver));
    std::ranges::sort(errors);
    const double error = errors.head(errors.size() - errors.size() / 20).sum();
    if (best == 0 || error < least) {
      best = noise;
      least = error;
    }
  }
  return best;
}

}  // namespace

ScatteredValues::ScatteredValues(int dimensions, std::span<const double> points, int count,
                                 std::span<const double> values, double leastSlip, int mostPoints,
                                 double mostNoise, Bends bends)
    : bends_(bends) {
  const Eigen::Map<const MatrixXd> all(points.data(), dimensions, std::ssize(points) / dimensions);
  const MatrixXd known = Eigen::Map<const MatrixXd>(values.data(), count, all.cols()).transpose();
  const std::vector<int> chosen = ChoosePoints(all, mostPoints);
  points_ = all(Eigen::all, chosen);
  values_ = known(chosen, Eigen::all);
  const MatrixXd alike = Compare(points_, points_, bends_);
  const double spread = GetMedian((values_.rowwise() - values_.colwise().mean()).rowwise().norm());
  // Of `suspects`, those that are slips.
  const auto fit = [&](double noise, std::vector<int>& suspects, Suspects which) {
    noise_ = noise;
    const auto solver = Solve(alike, noise);
    VectorXd precisions = GetPrecisions(solver);
    weights_ = solver.solve(values_);
    std::vector<int> slips = LeaveSlipsOut(solver, precisions, suspects, which, leastSlip);
    const double error = GetMedian(weights_.rowwise().norm().cwiseQuotient(precisions));
    if (spread > 0) agreement_ = std::clamp(1 - error / spread, agreement_, 1.0);
    return slips;
  };
  std::vector<int> sound(points_.cols());
  std::iota(sound.begin(), sound.end(), 0);
  const double noise = FindNoise(points_, values_, mostNoise, bends);
  std::vector<int> suspects = sound;
  std::vector<int> slips = fit(noise, suspects, Suspects::any);
  // Among few points one slip looks like noise of all, and hides in it. Where no other point has as much in
  // every dimension, values may turn, and nothing else tells.
  const auto isFarthest = [&](int point) {
    for (Eigen::Index i = 0; i < points_.cols(); ++i)
      if (i != point && (points_.col(i).array() >= points_.col(point).array()).all()) return false;
    return true;
  };
  const auto isUntold = [&, found = slips](int point) {
    return isFarthest(point) && !std::ranges::binary_search(found, point);
  };
  if (std::ssize(sound) > kFewPoints) suspects = slips;
  if (!suspects.empty()) {
    std::erase_if(sound, [&](int point) { return std::ranges::count(suspects, point) > 0; });
    const double ofSound =
        FindNoise(points_(Eigen::all, sound), values_(sound, Eigen::all), mostNoise, bends);
    if (ofSound < noise) {
      for (std::size_t before = suspects.size() + 1; suspects.size() < before;) {
        before = suspects.size();
        slips = fit(ofSound, suspects, Suspects::these);
        suspects = slips;
        std::erase_if(suspects, isUntold);
      }
      if (slips.empty()) fit(noise, suspects, Suspects::these);
    }
  }
  for (const int slip : slips) slips_.push_back(chosen[slip]);
  if (std::ssize(chosen) == all.cols()) return;

  // What was not needed is looked at all the same.
  std::vector<int> left;
  for (int i = 0; i < all.cols(); ++i)
    if (!std::ranges::binary_search(chosen, i)) left.push_back(i);
  const MatrixXd at = all(Eigen::all, left);
  MatrixXd told(count, at.cols());
  At(std::span(at.data(), at.size()), std::span(told.data(), told.size()));
  const VectorXd errors = (told.transpose() - known(left, Eigen::all)).rowwise().norm();
  const double most = std::max(leastSlip, GetBending(bends_).impossible * GetMedian(errors));
  for (std::size_t i = 0; i < left.size(); ++i)
    if (errors[i] > most) slips_.push_back(left[i]);
  std::ranges::sort(slips_);
}

// One after the other, the worst first: slips make their neighbours, and many slips all points, look wrong.
// These suspects are all left out, and judged by what is usual then.
std::vector<int> ScatteredValues::LeaveSlipsOut(const Eigen::LLT<Matrix>& solver, VectorXd& precisions,
                                                std::vector<int>& suspects, Suspects which,
                                                double leastSlip) {
  constexpr double kSuspicious = 3, kNothing = 1e-9;
  constexpr double kLonely = 1. / 30;  // so little the others know of a place where none is near
  const double leastPrecision = kLonely * GetMedian(precisions);
  VectorXd errors;
  double& usual = usual_;
  const auto judge = [&] {
    errors = weights_.rowwise().norm().cwiseQuotient(precisions.cwiseSqrt());
    usual = GetMedian(errors);
  };
  judge();

  std::erase_if(suspects, [&](int i) { return precisions[i] <= leastPrecision; });
  std::ranges::sort(suspects, std::greater(), [&](int i) { return errors[i]; });
  const double mostSuspects = GetBending(bends_).mostSuspects * static_cast<double>(errors.size());
  suspects.resize(std::min(suspects.size(), static_cast<std::size_t>(mostSuspects)));
  if (suspects.empty() || (which == Suspects::any && errors[suspects[0]] <= kSuspicious * usual)) return {};

  MatrixXd inverse = MatrixXd::Zero(points_.cols(), std::ssize(suspects));
  for (int i = 0; i < std::ssize(suspects); ++i) inverse(suspects[i], i) = 1;
  solver.solveInPlace(inverse);
  std::vector<int> slips;
  std::vector<double> errorsOfSlips;  // when they were left out
  while (slips.size() < suspects.size()) {
    int worst = -1;
    double most = which == Suspects::any ? GetBending(bends_).impossible * usual : 0;
    for (int i = 0; i < std::ssize(suspects); ++i) {
      const int point = suspects[i];
      const double precision = precisions[point];
      if (precision <= kNothing || errors[point] <= most || errors[point] < leastSlip * std::sqrt(precision))
        continue;
      worst = i;
      most = errors[point];
    }
    if (worst < 0) break;
    const int slip = suspects[worst];
    const VectorXd column = inverse.col(worst) / inverse(slip, worst);
    weights_ -= column * MatrixXd(weights_.row(slip));
    precisions = (precisions - column.cwiseAbs2() * inverse(slip, worst)).cwiseMax(kNothing);
    inverse -= column * MatrixXd(inverse.row(slip));
    weights_.row(slip).setZero();
    precisions[slip] = 1;
    slips.push_back(slip);
    errorsOfSlips.push_back(errors[slip]);
    judge();
  }
  for (auto slip = std::ssize(slips); slip-- > 0;)
    if (which == Suspects::these && errorsOfSlips[slip] <= GetBending(bends_).impossible * usual)
      slips.erase(slips.begin() + slip);
  std::ranges::sort(slips);
  return slips;
}

std::vector<int> ScatteredValues::GetSingleSlips() const {
  constexpr double kBeside = 1.5;  // as far as the nearest other point
  constexpr double kAlike = 0.8;   // cosine
  MatrixXd at = points_(Eigen::all, slips_), told(values_.cols(), at.cols());
  At(std::span(at.data(), at.size()), std::span(told.data(), told.size()));
  const MatrixXd off = values_(slips_, Eigen::all) - told.transpose();
  const auto isSingle = [&](std::size_t slip) {
    double nearest = static_cast<double>(points_.rows());
    for (Eigen::Index i = 0; i < points_.cols(); ++i)
      if (const double distance = (points_.col(i) - at.col(slip)).norm(); distance > 0)
        nearest = std::min(nearest, distance);
    int alike = 0;
    for (std::size_t other = 0; other < slips_.size(); ++other)
      alike += other != slip && (at.col(other) - at.col(slip)).norm() <= kBeside * nearest &&
               off.row(other).dot(off.row(slip)) > kAlike * off.row(other).norm() * off.row(slip).norm();
    return alike < 2;
  };
  std::vector<int> single;
  for (std::size_t slip = 0; slip < slips_.size(); ++slip)
    if (isSingle(slip)) single.push_back(slips_[slip]);
  return single;
}

ScatteredValues::Evidence ScatteredValues::GetEvidence() const {
  Matrix alike = Compare(points_, points_, bends_);
  alike.diagonal().array() += noise_;
  Matrix precisions = Invert(std::move(alike));
  Matrix weights = precisions * values_;
  return {points_, std::move(precisions), std::move(weights), values_, slips_, usual_};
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
          weights_.transpose() * Compare(points_, at.middleCols(begin, together), bends_);
    }
    return 0;
  };
  TQor::ParallelFor(tell, count, kTogether);
}
