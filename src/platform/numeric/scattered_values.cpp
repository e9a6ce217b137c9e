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
constexpr double kLeastNoise = 1e-5;

using Bends = ScatteredValues::Bends;
using Shape = ScatteredValues::Shape;

struct Judging {
  double impossible;  // no noise is so many times as large as usual
  std::size_t fewSuspects = 0;

  std::size_t GetMostSuspects(Eigen::Index points) const {
    return std::max(fewSuspects, static_cast<std::size_t>(points) / 10);
  }
};
constexpr Judging GetJudging(Bends bends) { return bends == Bends::little ? Judging{4.5, 150} : Judging{6}; }
constexpr Shape GetShape(Bends bends) {
  return bends == Bends::little ? Shape{.growing = 0.5, .bending = 0.15} : Shape{.growing = 1, .bending = 1};
}

// Of so large a part of all values none is larger.
double GetQuantile(VectorXd values, double part) {
  const auto at = values.begin() + static_cast<Eigen::Index>(part * static_cast<double>(values.size()));
  std::nth_element(values.begin(), at, values.end());
  return *at;
}

double GetMedian(VectorXd values) { return GetQuantile(std::move(values), 0.5); }

// How alike two points are: the product over all dimensions of 1 for what is constant, of what grows evenly,
// and of what bends (the covariance of an integrated random walk); then what turns.
MatrixXd Compare(const Eigen::Ref<const MatrixXd>& a, const Eigen::Ref<const MatrixXd>& b,
                 const Shape& share) {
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
    if (const double more = b.col(j).sum() - share.turnsAt; share.turning > 0 && more > 0)
      alike.col(j).array() +=
          share.turning * more * (byDimension.rowwise().sum().array() - share.turnsAt).max(0);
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
double FindNoise(const MatrixXd& points, const MatrixXd& values, double most, const Shape& shape) {
  constexpr int kEnoughPoints = 500;
  const std::vector<int> chosen = ChoosePoints(points, kEnoughPoints);
  const MatrixXd at = points(Eigen::all, chosen), known = values(chosen, Eigen::all);
  const MatrixXd alike = Compare(at, at, shape);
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

// What points know of each other.
struct Knowledge {
  MatrixXd weights;  // a row for each, 0 for slips
  VectorXd precisions;
  double usual = 0;        // weight over the root of its precision
  double determinant = 0;  // its logarithm

  VectorXd GetErrors() const { return weights.rowwise().norm().cwiseQuotient(precisions.cwiseSqrt()); }
};

double GetLogDeterminant(const Eigen::LLT<MatrixXd>& solver) {
  return 2 * solver.matrixLLT().diagonal().array().log().sum();
}

// Some columns of the inverse.
MatrixXd GetColumns(const Eigen::LLT<MatrixXd>& solver, std::span<const int> points) {
  MatrixXd columns = MatrixXd::Zero(solver.cols(), std::ssize(points));
  for (int i = 0; i < std::ssize(points); ++i) columns(points[i], i) = 1;
  if (!points.empty()) solver.solveInPlace(columns);
  return columns;
}

enum class Suspects { any, these };

struct Slips {
  std::vector<int> points;
  std::vector<double> errors;  // when they were left out

  // Those that aren't larger are none.
  std::vector<int> GetLarger(double error) const {
    std::vector<int> larger;
    for (std::size_t i = 0; i < points.size(); ++i)
      if (errors[i] > error) larger.push_back(points[i]);
    std::ranges::sort(larger);
    return larger;
  }
};

// One after the other, the worst first: slips make their neighbours, and many slips all points, look wrong.
// These suspects are all left out, and judged by what is usual then.
Slips LeaveSlipsOut(const Eigen::LLT<MatrixXd>& solver, Knowledge& knowledge, std::vector<int>& suspects,
                    Suspects which, double leastSlip, const Judging& judging) {
  constexpr double kSuspicious = 3, kNothing = 1e-9;
  constexpr double kLonely = 1. / 30;  // so little the others know of a place where none is near
  VectorXd& precisions = knowledge.precisions;
  double& usual = knowledge.usual;
  const double leastPrecision = kLonely * GetMedian(precisions);
  VectorXd errors;
  const auto judge = [&] {
    errors = knowledge.GetErrors();
    usual = GetMedian(errors);
  };
  judge();

  std::erase_if(suspects, [&](int i) { return precisions[i] <= leastPrecision; });
  std::ranges::sort(suspects, std::greater(), [&](int i) { return errors[i]; });
  suspects.resize(std::min(suspects.size(), judging.GetMostSuspects(errors.size())));
  if (suspects.empty() || (which == Suspects::any && errors[suspects[0]] <= kSuspicious * usual)) return {};

  MatrixXd inverse = GetColumns(solver, suspects);
  Slips slips;
  while (slips.points.size() < suspects.size()) {
    int worst = -1;
    double most = which == Suspects::any ? judging.impossible * usual : 0;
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
    knowledge.weights -= column * MatrixXd(knowledge.weights.row(slip));
    precisions = (precisions - column.cwiseAbs2() * inverse(slip, worst)).cwiseMax(kNothing);
    inverse -= column * MatrixXd(inverse.row(slip));
    knowledge.weights.row(slip).setZero();
    precisions[slip] = 1;
    slips.points.push_back(slip);
    slips.errors.push_back(errors[slip]);
    judge();
  }
  return slips;
}

// Without some points.
Knowledge Know(const Eigen::LLT<MatrixXd>& solver, const MatrixXd& alike, const MatrixXd& values,
               std::span<const int> without, VectorXd precisions) {
  const MatrixXd columns = GetColumns(solver, without);
  Eigen::LLT<MatrixXd> ofPoints;
  if (!without.empty()) ofPoints.compute(columns(without, Eigen::all));
  const auto solve = [&](const MatrixXd& of) {
    MatrixXd weights = solver.solve(of);
    if (!without.empty()) {
      weights -= columns * ofPoints.solve(MatrixXd(weights(without, Eigen::all)));
      weights(without, Eigen::all).setZero();
    }
    return weights;
  };
  Knowledge knowledge{.weights = solve(values),
                      .precisions = std::move(precisions),
                      .determinant = GetLogDeterminant(solver)};
  // The same in any order of the points.
  knowledge.weights += solve(values - alike * knowledge.weights - kLeastNoise * knowledge.weights);
  if (!without.empty()) {
    knowledge.precisions -= ofPoints.matrixL().solve(columns.transpose()).colwise().squaredNorm().transpose();
    knowledge.precisions(without).setOnes();
    knowledge.determinant += GetLogDeterminant(ofPoints);
  }
  knowledge.usual = GetMedian(knowledge.GetErrors());
  return knowledge;
}

// The logarithm of how likely the values are, up to a constant. Slips may have the value of any point. One
// beside another counts less: so strips are misread. As many as three values are independent, as of a colour.
double GetLikelihood(const MatrixXd& values, const Knowledge& knowledge, std::span<const int> slips) {
  constexpr double kSlip = 20, kSlipBeside = 5;
  const double independent = static_cast<double>(std::min<Eigen::Index>(values.cols(), 3));
  const double left = static_cast<double>(values.rows() - std::ssize(slips));
  const double share = 1 / static_cast<double>(values.size());
  const double square = knowledge.weights.cwiseProduct(values).sum() * share;
  const double spread = (values.rowwise() - values.colwise().mean()).squaredNorm() * share;
  double likelihood = -independent / 2 * (left * std::log(square) + knowledge.determinant);
  for (std::size_t i = 0; i < slips.size(); ++i)
    likelihood -=
        independent / 2 * std::log(spread) + (i > 0 && slips[i] == slips[i - 1] + 1 ? kSlipBeside : kSlip);
  return likelihood;
}

struct Fit {
  std::vector<int> slips, suspects;
  Knowledge knowledge{};
  double likelihood = 0;
};

Fit FitWithoutSlips(const MatrixXd& points, const MatrixXd& values, const Shape& shape, double leastSlip) {
  // No noise is so many times as large as what one point in twenty exceeds. Slips seldom come alone: beside
  // others less is one. Many dimensions are less regular.
  constexpr double kLarge = 0.95, kImpossible = 2.5, kImpossibleBesideSlips = 2, kImpossibleOfMany = 3.5;
  constexpr Eigen::Index kMany = 5;
  const MatrixXd alike = Compare(points, points, shape);
  const auto solver = Solve(alike, kLeastNoise);
  const VectorXd precisions = GetPrecisions(solver);
  Knowledge left{.weights = solver.solve(values), .precisions = precisions};
  std::vector<int> suspects(points.cols());
  std::iota(suspects.begin(), suspects.end(), 0);
  const Slips found =
      LeaveSlipsOut(solver, left, suspects, Suspects::any, leastSlip, GetJudging(Bends::little));
  const double large = GetQuantile(left.GetErrors(), kLarge);
  const bool areMany = points.rows() >= kMany;
  Fit fit{.slips = found.GetLarger((areMany ? kImpossibleOfMany : kImpossible) * large),
          .suspects = found.GetLarger(0)};
  if (!areMany && !fit.slips.empty()) fit.slips = found.GetLarger(kImpossibleBesideSlips * large);
  fit.knowledge = Know(solver, alike, values, fit.slips, precisions);
  fit.likelihood = GetLikelihood(values, fit.knowledge, fit.slips);
  return fit;
}

}  // namespace

ScatteredValues::ScatteredValues(int dimensions, std::span<const double> points, int count,
                                 std::span<const double> values, double leastSlip, int mostPoints,
                                 double mostNoise, Bends bends)
    : bends_(bends), shape_(GetShape(bends)), leastSlip_(leastSlip) {
  const Eigen::Map<const MatrixXd> all(points.data(), dimensions, std::ssize(points) / dimensions);
  const MatrixXd known = Eigen::Map<const MatrixXd>(values.data(), count, all.cols()).transpose();
  const std::vector<int> chosen = ChoosePoints(all, mostPoints);
  points_ = all(Eigen::all, chosen);
  values_ = known(chosen, Eigen::all);
  const std::vector<int> slips = bends == Bends::little ? FitLikeliest() : FitNoise(mostNoise);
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
  const double most = std::max(leastSlip, GetJudging(bends_).impossible * GetMedian(errors));
  for (std::size_t i = 0; i < left.size(); ++i)
    if (errors[i] > most) slips_.push_back(left[i]);
  std::ranges::sort(slips_);
}

// Values that turn, and slips, may tell the same: what is likelier counts.
std::vector<int> ScatteredValues::FitLikeliest() {
  constexpr double kSeldom = 15;  // the logarithm of how much likelier values are that don't turn
  constexpr double kTurning[] = {0.01, 0.1}, kTurnsAt[] = {2.5, 3};
  const std::vector<int> few = ChoosePoints(points_, kFewPoints);
  const MatrixXd at = points_(Eigen::all, few), known = values_(few, Eigen::all);
  Fit fit = FitWithoutSlips(at, known, shape_, leastSlip_);
  const double ofEven = fit.likelihood;
  for (const double turning : kTurning)
    for (const double turnsAt : kTurnsAt) {
      Shape shape = GetShape(bends_);
      shape.turning = turning;
      shape.turnsAt = turnsAt;
      Fit turned = FitWithoutSlips(at, known, shape, leastSlip_);
      turned.likelihood -= kSeldom;
      if (turned.likelihood <= fit.likelihood) continue;
      fit = std::move(turned);
      shape_ = shape;
    }
  likelierToTurn_ = fit.likelihood - ofEven;
  if (std::ssize(few) < points_.cols()) fit = FitWithoutSlips(points_, values_, shape_, leastSlip_);
  noise_ = kLeastNoise;
  Keep(std::move(fit.knowledge.weights), fit.knowledge.precisions, fit.knowledge.usual);
  suspects_ = std::move(fit.suspects);
  return std::move(fit.slips);
}

void ScatteredValues::Keep(Matrix weights, const Eigen::VectorXd& precisions, double usual) {
  const double error = GetMedian(weights.rowwise().norm().cwiseQuotient(precisions));
  const double spread = GetMedian((values_.rowwise() - values_.colwise().mean()).rowwise().norm());
  // Values that hardly differ agree as well as their noise lets them.
  const double noise = leastSlip_ / 6;
  if (spread > 0) agreement_ = std::clamp(1 - std::max(0.0, error - noise) / spread, agreement_, 1.0);
  weights_ = std::move(weights);
  usual_ = usual;
}

std::vector<int> ScatteredValues::FitNoise(double mostNoise) {
  const MatrixXd alike = Compare(points_, points_, shape_);
  // Of `suspects`, those that are slips.
  const auto fit = [&](double noise, std::vector<int>& suspects, Suspects which) {
    noise_ = noise;
    const auto solver = Solve(alike, noise);
    Knowledge knowledge{.weights = solver.solve(values_), .precisions = GetPrecisions(solver)};
    const Judging judging = GetJudging(bends_);
    const Slips found = LeaveSlipsOut(solver, knowledge, suspects, which, leastSlip_, judging);
    std::vector<int> slips =
        found.GetLarger(which == Suspects::these ? judging.impossible * knowledge.usual : 0);
    Keep(std::move(knowledge.weights), knowledge.precisions, knowledge.usual);
    return slips;
  };
  std::vector<int> sound(points_.cols());
  std::iota(sound.begin(), sound.end(), 0);
  const double noise = FindNoise(points_, values_, mostNoise, shape_);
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
        FindNoise(points_(Eigen::all, sound), values_(sound, Eigen::all), mostNoise, shape_);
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
  return slips;
}

ScatteredValues::Evidence ScatteredValues::GetEvidence() const {
  const Shape even = GetShape(bends_);
  Matrix alike = Compare(points_, points_, even);
  alike.diagonal().array() += noise_;
  Matrix precisions = Invert(std::move(alike));
  Matrix weights = precisions * values_;
  Evidence evidence{points_, std::move(precisions), weights, values_, suspects_, usual_, likelierToTurn_};
  if (likelierToTurn_ > 0) {
    Fit fit = FitWithoutSlips(points_, values_, even, leastSlip_);
    evidence.slips = std::move(fit.suspects);
    evidence.usual = fit.knowledge.usual;
  }
  return evidence;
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
          weights_.transpose() * Compare(points_, at.middleCols(begin, together), shape_);
    }
    return 0;
  };
  TQor::ParallelFor(tell, count, kTogether);
}
