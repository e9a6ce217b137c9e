#include "platform/numeric/scattered_values.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "platform/parallel/parallel_for.h"

namespace {

using Eigen::MatrixXd;
using Eigen::VectorXd;

// How much values bend: hardly, when points are judged, or strips would seem possible.
constexpr double kSmooth = 0.15, kBent = 0.3;
// Of all dimensions together. Beyond it points tell less of each other.
constexpr double kMuch = 2.5;

// The covariance of an integrated random walk.
template <class Values>
auto Bend(const Values& x, double y) {
  const auto least = x.min(y);
  return least.square() * (x.max(y) * (1 / 2.) - least * (1 / 6.));
}

// How alike two points are: the product over all dimensions of the sum of 1 for what is constant, of what
// grows evenly, and of what bends.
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
      products.col(d + 1).array() =
          products.col(d).array() * (1 + kGrowing * b(d, j) * x + bending * Bend(x, b(d, j)));
    }
    alike.col(j) = products.rightCols<1>();
  }
  return alike;
}

// Towards the end of each dimension, and where there is much of all, values may turn, though they seldom do.
// The least of a dimension may change them at once, as the first dots of a press do.
MatrixXd CompareToJudge(const MatrixXd& points) {
  constexpr double kTurnsFrom = 0.7, kTurning = 1.5, kAtOnce = 0.0012;
  MatrixXd dimensions(points.rows() + 1, points.cols());
  dimensions << points, points.colwise().sum() * (kTurnsFrom / kMuch);
  const MatrixXd areThere = (points.array() > 0).cast<double>();
  MatrixXd alike = Compare(points, points, kSmooth) + kAtOnce * areThere.transpose() * areThere;
  for (const auto dimension : dimensions.rowwise()) {
    const Eigen::ArrayXd x = (dimension.transpose().array() - kTurnsFrom).max(0);
    for (Eigen::Index j = 0; j < x.size(); ++j) alike.col(j).array() += kTurning * Bend(x, x[j]);
  }
  return alike;
}

// What single points miss, as a variance: more where there is much of all.
VectorXd GetNoise(const MatrixXd& points, double noise) {
  constexpr double kMore = 2;
  const auto beyond = (points.colwise().sum().transpose().array() - kMuch).max(0);
  return noise * (1 + kMore * beyond.square());
}

Eigen::LLT<MatrixXd> Solve(MatrixXd alike, const VectorXd& noise) {
  alike.diagonal() += noise;
  return Eigen::LLT<MatrixXd>(alike);
}

// Hands out some columns at a time: the first of them, and how many.
template <class Work>
void ForColumns(Eigen::Index count, const Work& work) {
  constexpr Eigen::Index kTogether = 64;
  const auto blocks = [&](int first, int end) {
    for (Eigen::Index begin = first * kTogether; begin < std::min(end * kTogether, count); begin += kTogether)
      work(begin, std::min(kTogether, count - begin));
    return 0;
  };
  TQor::ParallelFor(blocks, static_cast<int>(count + kTogether - 1) / kTogether, 1);
}

MatrixXd Invert(const Eigen::LLT<MatrixXd>& solver) {
  MatrixXd inverse = MatrixXd::Identity(solver.rows(), solver.cols());
  ForColumns(inverse.cols(), [&](Eigen::Index begin, Eigen::Index count) {
    const Eigen::Index left = inverse.rows() - begin;
    auto columns = inverse.middleCols(begin, count);
    auto notZero = columns.bottomRows(left);
    solver.matrixLLT().bottomRightCorner(left, left).triangularView<Eigen::Lower>().solveInPlace(notZero);
    solver.matrixU().solveInPlace(columns);
  });
  return inverse;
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
    distances[next] = -1;  // behind those that repeat it
  }
  std::ranges::sort(chosen);
  return chosen;
}

// How much less than their neighbours single points count, for these to tell best those that are left out.
double FindNoise(const MatrixXd& points, const MatrixXd& values, double least) {
  constexpr int kEnoughPoints = 500, kSteps = 7;
  const std::vector<int> chosen = ChoosePoints(points, kEnoughPoints);
  const MatrixXd at = points(Eigen::all, chosen), known = values(chosen, Eigen::all);
  const MatrixXd alike = Compare(at, at, kBent);
  double before = INFINITY, noise = least;
  for (int step = 0; step < kSteps; ++step) {
    const double tried = least * std::pow(10, step);
    const MatrixXd inverse = Invert(Solve(alike, GetNoise(at, tried)));
    const double error = (inverse * known).rowwise().norm().cwiseQuotient(inverse.diagonal()).sum();
    if (error >= before) break;
    before = error;
    noise = tried;
  }
  return noise;
}

// What single points miss whose amounts vary, too: none is printed twice alike, which shows where values
// change fast.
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

// How well points tell each other, without those that were left out.
struct Agreement {
  MatrixXd inverse, weights;
  VectorXd distancesOfLeftOut;

  VectorXd GetDistances() const {
    return weights.rowwise().norm().cwiseQuotient(inverse.diagonal().cwiseSqrt());
  }
  bool HasEnough() const { return (distancesOfLeftOut.array() > 0).count() < distancesOfLeftOut.size() / 4; }
  void LeaveOut(Eigen::Index first, Eigen::Index count, double distance) {
    const MatrixXd columns = inverse.middleCols(first, count);
    const Eigen::LLT<MatrixXd> own(columns.middleRows(first, count));
    weights -= columns * own.solve(weights.middleRows(first, count));
    inverse.noalias() -= columns * own.solve(columns.transpose());
    weights.middleRows(first, count).setZero();
    inverse.diagonal().segment(first, count).setOnes();
    distancesOfLeftOut.segment(first, count).setConstant(distance);
  }
};

// The worst points make their neighbours look wrong, too, and are left out one by one.
Agreement LeaveOutSlips(const MatrixXd& alike, const MatrixXd& values, const VectorXd& scatter) {
  Agreement agreement{Invert(Solve(alike, scatter)), {}, VectorXd::Zero(values.rows())};
  agreement.weights = agreement.inverse * values;
  while (agreement.HasEnough()) {
    Eigen::Index worst;
    const double distance = agreement.GetDistances().maxCoeff(&worst);
    if (!(distance > ScatteredValues::kImpossible)) break;  // also for what is no number
    agreement.LeaveOut(worst, 1, distance);
  }
  return agreement;
}

// Neighbours may each be possible, but hardly all of them: then they tell each other, and nobody else does.
void LeaveOutStrips(Agreement& agreement) {
  constexpr Eigen::Index kLongest = 32;
  constexpr double kChance = 2;  // by which each may add to the square of their distance
  constexpr double kOfSlip = 8;  // so much it adds: a single one makes no strip
  while (agreement.HasEnough()) {
    const auto distances = agreement.distancesOfLeftOut.array();
    const VectorXd ofSlips = (distances > 0 && distances < INFINITY).cast<double>() * kOfSlip;
    Eigen::Index worst = 0, count = 0;
    double most = ScatteredValues::kImpossible * ScatteredValues::kImpossible - kChance;
    for (Eigen::Index first = 0; first < ofSlips.size(); ++first) {
      const Eigen::Index longest = std::min({kLongest, ofSlips.size() / 4, ofSlips.size() - first});
      const Eigen::LLT<MatrixXd> own(agreement.inverse.block(first, first, longest, longest));
      const MatrixXd independent = own.matrixL().solve(agreement.weights.middleRows(first, longest));
      double together = 0;
      for (Eigen::Index i = 0; i < longest; ++i) {
        together += independent.row(i).squaredNorm() + ofSlips[first + i] - kChance;
        if (together > most) {
          most = together;
          worst = first;
          count = i + 1;
        }
      }
    }
    if (count == 0) break;
    agreement.LeaveOut(worst, count, INFINITY);
  }
}

}  // namespace

ScatteredValues::ScatteredValues(int dimensions, std::span<const double> points, int count,
                                 std::span<const double> values, const Reach& reach, int mostPoints) {
  const Eigen::Map<const MatrixXd> all(points.data(), dimensions, std::ssize(points) / dimensions);
  const MatrixXd known = Eigen::Map<const MatrixXd>(values.data(), count, all.cols()).transpose();
  const std::vector<int> judged = ChoosePoints(all, mostPoints);
  points_ = all(Eigen::all, judged);
  const double variance = std::pow(reach.noise / reach.most, 2), unit = reach.most * std::sqrt(count);
  const MatrixXd some = known(judged, Eigen::all) / unit, alike = CompareToJudge(points_);
  const VectorXd scatter = GetScatter(points_, some, variance);
  Agreement agreement = LeaveOutSlips(alike, some, scatter);
  const double usual = std::sqrt(1 / agreement.inverse.diagonal().mean());
  VectorXd distances = agreement.GetDistances().cwiseMax(agreement.distancesOfLeftOut);
  const auto most = distances.begin() + (3 * distances.size() - 1) / 4;
  std::nth_element(distances.begin(), most, distances.end());
  error_ = *most;
  if (error_ > 1) agreement = LeaveOutSlips(alike, some, scatter * error_ * error_);
  LeaveOutStrips(agreement);
  distances = agreement.GetDistances().cwiseMax(agreement.distancesOfLeftOut);

  std::vector<int> sound;
  for (std::size_t i = 0; i < judged.size(); ++i)
    if (!(distances[i] > kImpossible)) sound.push_back(judged[i]);
  points_ = all(Eigen::all, sound);
  const MatrixXd ofSound = known(sound, Eigen::all);
  const VectorXd noise = GetNoise(points_, FindNoise(points_, ofSound, variance / 10));
  weights_ = Solve(Compare(points_, points_, kBent), noise).solve(ofSound);

  // What was not needed is looked at all the same.
  MatrixXd told(count, all.cols());
  At(points, std::span(told.data(), told.size()));
  VectorXd ofAll = (told.transpose() - known).rowwise().norm() / (usual * unit);
  ofAll(judged) = distances;
  distances_.assign(ofAll.begin(), ofAll.end());
  for (int i = 0; i < all.cols(); ++i)
    if (distances_[i] > kImpossible) slips_.push_back(i);
}

void ScatteredValues::At(std::span<const double> points, std::span<double> values) const {
  const Eigen::Index dimensions = points_.rows(), count = std::ssize(points) / dimensions;
  const Eigen::Map<const MatrixXd> at(points.data(), dimensions, count);
  Eigen::Map<MatrixXd> all(values.data(), weights_.cols(), count);
  ForColumns(count, [&](Eigen::Index begin, Eigen::Index together) {
    all.middleCols(begin, together).noalias() =
        weights_.transpose() * Compare(points_, at.middleCols(begin, together), kBent);
  });
}
