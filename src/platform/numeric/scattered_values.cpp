#include "platform/numeric/scattered_values.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/parallel/parallel_for.h"

namespace {

using Eigen::MatrixXd;
using Eigen::VectorXd;

// How alike two points are: the product over all dimensions of 1 for what is constant, of what grows evenly,
// and of what bends (the covariance of an integrated random walk).
MatrixXd Compare(const Eigen::Ref<const MatrixXd>& a, const Eigen::Ref<const MatrixXd>& b) {
  constexpr double kGrowing = 0.5, kBending = 0.15;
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
          (1 + kGrowing * x * y + kBending * least.square() * (x.max(y) * (1 / 2.) - least * (1 / 6.)));
    }
    alike.col(j) = products.rightCols<1>();
  }
  return alike;
}

// Towards the end of each dimension values may turn, though they seldom do.
MatrixXd CompareIfTheyTurn(const MatrixXd& points) {
  constexpr double kTurnsFrom = 0.7, kTurning = 1.5;
  MatrixXd alike = Compare(points, points);
  const MatrixXd beyond = (points.transpose().array() - kTurnsFrom).max(0);
  for (const auto x : beyond.colwise())
    for (Eigen::Index j = 0; j < x.size(); ++j) {
      const auto least = x.array().min(x[j]);
      alike.col(j).array() += kTurning * least.square() * (x.array().max(x[j]) * (1 / 2.) - least * (1 / 6.));
    }
  return alike;
}

// What single points miss, as a variance: more where there is much of all.
Eigen::LLT<MatrixXd> Solve(const MatrixXd& points, MatrixXd alike, double noise) {
  constexpr double kMuch = 2.5, kMore = 10;
  const auto beyond = (points.colwise().sum().transpose().array() - kMuch).max(0);
  alike.diagonal().array() += noise * (1 + kMore * beyond.square());
  return Eigen::LLT<MatrixXd>(alike);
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

// How much less than their neighbours single points count: what tells points best that are left out.
double FindNoise(const MatrixXd& points, const MatrixXd& values, double least) {
  constexpr int kEnoughPoints = 500;
  constexpr int kSteps = 7;
  const std::vector<int> chosen = ChoosePoints(points, kEnoughPoints);
  const MatrixXd at = points(Eigen::all, chosen), known = values(chosen, Eigen::all), alike = Compare(at, at);
  double best = least, leastError = INFINITY;
  for (int step = 0; step < kSteps; ++step) {
    const double noise = least * std::pow(10, step);
    const auto solver = Solve(at, alike, noise);
    const double error = solver.solve(known).rowwise().norm().cwiseQuotient(GetPrecisions(solver)).sum();
    if (error >= leastError) break;
    best = noise;
    leastError = error;
  }
  return best;
}

// How far a value may lie from what the others tell, in standard deviations.
constexpr double kImpossible = 4;

// The worst first, which make their neighbours look wrong, too. Where they are many nothing tells which.
std::vector<int> FindSlips(const Eigen::LLT<MatrixXd>& solver, const MatrixXd& values, double farthest,
                           VectorXd& precisions) {
  MatrixXd weights = solver.solve(values);
  std::vector<int> slips;
  std::vector<VectorXd> columns;  // of the inverse, without the slips before
  while (ScatteredValues::kPointsForSlip * std::ssize(slips) < values.rows()) {
    Eigen::Index worst;
    if (weights.rowwise().squaredNorm().cwiseQuotient(precisions).maxCoeff(&worst) <= farthest * farthest)
      break;
    VectorXd column = solver.solve(VectorXd::Unit(values.rows(), worst));
    for (const VectorXd& before : columns) column -= before[worst] * before;
    column /= std::sqrt(column[worst]);
    weights -= column * (weights.row(worst) / column[worst]).eval();
    precisions -= column.cwiseAbs2();
    weights.row(worst).setZero();
    precisions[worst] = 1;
    slips.push_back(static_cast<int>(worst));
    columns.push_back(std::move(column));
  }
  std::ranges::sort(slips);
  return slips;
}

}  // namespace

ScatteredValues::ScatteredValues(int dimensions, std::span<const double> points, int count,
                                 std::span<const double> values, const Reach& reach, int mostPoints) {
  const Eigen::Map<const MatrixXd> all(points.data(), dimensions, std::ssize(points) / dimensions);
  const MatrixXd known = Eigen::Map<const MatrixXd>(values.data(), count, all.cols()).transpose();
  std::vector<int> chosen = ChoosePoints(all, mostPoints);
  points_ = all(Eigen::all, chosen);
  const double variance = std::pow(reach.noise / reach.most, 2);
  const double farthest = kImpossible * reach.most * std::sqrt(count);
  const auto solver = Solve(points_, CompareIfTheyTurn(points_), variance);
  VectorXd precisions = GetPrecisions(solver);
  for (const int slip : FindSlips(solver, known(chosen, Eigen::all), farthest, precisions))
    slips_.push_back(chosen[slip]);
  const double usual = std::sqrt(1 / precisions.mean());

  std::vector<int> left;
  for (int i = 0, next = 0; i < all.cols(); ++i)
    if (next < std::ssize(chosen) && chosen[next] == i)
      ++next;
    else
      left.push_back(i);
  std::erase_if(chosen, [&](int point) { return std::ranges::binary_search(slips_, point); });
  points_ = all(Eigen::all, chosen);
  const MatrixXd sound = known(chosen, Eigen::all);
  weights_ = Solve(points_, Compare(points_, points_), FindNoise(points_, sound, variance)).solve(sound);
  if (left.empty()) return;

  // What was not needed is looked at all the same.
  const MatrixXd at = all(Eigen::all, left);
  MatrixXd told(count, at.cols());
  At(std::span(at.data(), at.size()), std::span(told.data(), told.size()));
  const VectorXd errors = (told.transpose() - known(left, Eigen::all)).rowwise().norm();
  for (std::size_t i = 0; i < left.size(); ++i)
    if (errors[i] > farthest * usual) slips_.push_back(left[i]);
  std::ranges::sort(slips_);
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
          weights_.transpose() * Compare(points_, at.middleCols(begin, together));
    }
    return 0;
  };
  TQor::ParallelFor(tell, count, kTogether);
}
