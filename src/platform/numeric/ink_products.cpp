#include "platform/numeric/ink_products.h"

#include <algorithm>
#include <cmath>
#include <random>

#include <Eigen/Eigenvalues>
#include <Eigen/QR>

namespace {

using Eigen::MatrixXd;
using Solver = Eigen::CompleteOrthogonalDecomposition<MatrixXd>;
using Device = std::vector<double>;  // 1 for no ink, 0 for solid

// The square root of a value of XYZ: between the light that spot inks let through, of which sums are right,
// and the scale of Lab, on which process inks run evenly.
double RootOf(double labScale) {
  constexpr double kDark = 6 / 29.0;
  const double light = labScale > kDark ? std::pow(labScale, 3) : (116 * labScale - 16) * 27 / 24389;
  return std::sqrt(std::max(light, 0.0));
}

// All combinations of the levels, the last ink fastest.
std::vector<Device> Combine(int inks, const Device& levels) {
  std::vector<Device> all{{}};
  for (int ink = 0; ink < inks; ++ink) {
    std::vector<Device> longer;
    for (const Device& colour : all)
      for (const double level : levels) {
        longer.push_back(colour);
        longer.back().push_back(level);
      }
    all = std::move(longer);
  }
  return all;
}

// Device from 128 on lie one 256th further than they tell, so that the solid comes to the last point.
Device LevelsOf(int cells) {
  Device levels;
  for (int point = 0; point <= cells; ++point) {
    const int place = 256 / cells * point;
    levels.push_back(1 - (place < 128 ? place : place > 128 ? place - 1 : 127.5) / 255);
  }
  return levels;
}

// Paper, all solids, and colours of one ink and more, every other one light.
std::vector<Device> ListColours(int inks) {
  constexpr std::size_t kColours = 300;
  std::vector<Device> colours = Combine(inks, {1, 0});
  std::mt19937 random(1);
  while (colours.size() < kColours) {
    Device& colour = colours.emplace_back(inks, 1.0);
    for (std::size_t k = 0; k <= colours.size() % inks; ++k) {
      const double amount = random() % 256 / 255.0;
      colour[random() % inks] = 1 - (colours.size() % 2 ? amount * amount : amount);
    }
  }
  return colours;
}

// With none of the inks before them.
std::vector<Device> AsLast(std::vector<Device> colours, int inks) {
  for (Device& colour : colours) colour.insert(colour.begin(), inks - colour.size(), 1.0);
  return colours;
}

}  // namespace

// Finds the factors.
class InkProducts::Fit {
 public:
  Fit(int processInks, int spotInks, const DeviceToLab& toLab)
      : toLab_(toLab),
        colours_(ListColours(processInks)),
        process_(Combine(processInks, LevelsOf(kProcessCells))),
        spotInks_(spotInks),
        spots_(AsLast(Combine(std::min(spotInks, kMostOnTop), LevelsOf(kSpotCells)), spotInks)) {}

  bool Run(InkProducts& products);

 private:
  static constexpr int kMostGrounds = 8;
  // So few colours are enough to find this many factors of spot inks.
  static constexpr int kEnough = 5 * kFactors;
  std::vector<Device> GetSomeColours() const { return {colours_.begin(), colours_.begin() + kEnough}; }

  // Of each process colour, a row, under each of the spot colours: X, Y and Z. Empty when one fails.
  MatrixXd GetRoots(const std::vector<Device>& process, const std::vector<Device>& spots) const;
  // The first so many of the colours.
  MatrixXd Weigh(const MatrixXd& rows) const { return weights_.head(rows.rows()).asDiagonal() * rows; }
  static MatrixXd Choose(const MatrixXd& roots, const std::vector<int>& spots);
  std::vector<int> FindTypicalSpots(const MatrixXd& roots) const;
  // Of a spot ink, beneath the further ones. False when a colour fails.
  bool AddLayers(int ink, const Solver& ofFactors, std::vector<Layer>& layers) const;

  const DeviceToLab& toLab_;
  const std::vector<Device> colours_, process_;
  const int spotInks_;
  const std::vector<Device> spots_;
  Eigen::VectorXd weights_;
};

MatrixXd InkProducts::Fit::GetRoots(const std::vector<Device>& process,
                                    const std::vector<Device>& spots) const {
  Device inks;
  inks.reserve(process.size() * spots.size() * (process[0].size() + spots[0].size()));
  for (const Device& beneath : process)
    for (const Device& above : spots) {
      inks.insert(inks.end(), beneath.begin(), beneath.end());
      inks.insert(inks.end(), above.begin(), above.end());
    }
  std::vector<float> labs(3 * process.size() * spots.size());
  if (!toLab_(inks, labs)) return {};
  MatrixXd roots(process.size(), 3 * spots.size());
  for (std::size_t i = 0; i < labs.size(); i += 3) {
    const double y = (labs[i] + 16) / 116, scale[] = {y + labs[i + 1] / 500, y, y - labs[i + 2] / 200};
    for (std::size_t c = 0; c < 3; ++c)
      roots(i / 3 / spots.size(), i % (3 * spots.size()) + c) = RootOf(scale[c]);
  }
  return roots;
}

// The process colours under some of the spot colours, beside a constant.
MatrixXd InkProducts::Fit::Choose(const MatrixXd& roots, const std::vector<int>& spots) {
  MatrixXd chosen = MatrixXd::Ones(roots.rows(), 1 + 3 * spots.size());
  for (std::size_t i = 0; i < spots.size(); ++i)
    chosen.middleCols(1 + 3 * i, 3) = roots.middleCols(3 * spots[i], 3);
  return chosen;
}

MatrixXd OrthogonalOf(const MatrixXd& columns) {
  const Solver parts(columns);
  return parts.householderQ() * MatrixXd::Identity(columns.rows(), parts.rank());
}

// Those that tell most about what all others make of the process colours, beginning with none.
std::vector<int> InkProducts::Fit::FindTypicalSpots(const MatrixXd& roots) const {
  std::vector<int> found{0};
  const MatrixXd weighed = Weigh(roots);
  while (found.size() < std::min<std::size_t>(kMostGrounds, roots.cols() / 3)) {
    const MatrixXd known = OrthogonalOf(Weigh(Choose(roots, found)));
    const MatrixXd unknown = weighed - known * (known.transpose() * weighed);
    int worst = 0;
    const auto missedBy = [&](int spot) { return unknown.middleCols(3 * spot, 3).squaredNorm(); };
    for (int spot = 1; spot < roots.cols() / 3; ++spot)
      if (missedBy(spot) > missedBy(worst)) worst = spot;
    found.push_back(worst);
  }
  return found;
}

bool InkProducts::Fit::Run(InkProducts& products) {
  const auto samples =
      spotInks_ > kMostOnTop ? ListColours(spotInks_) : Combine(spotInks_, {1, 0.75, 0.5, 0.25, 0});
  const MatrixXd roots = GetRoots(colours_, samples);
  if (roots.size() == 0) return false;
  // Lab sees more of differences between dark colours, and all see those of spot inks on paper.
  constexpr double kLeast = 0.05, kOfPaper = 10, kWithoutSpots = 10;
  weights_ = roots.col(1).cwiseMax(kLeast).array().pow(-1 / 3.0);
  weights_(0) *= kOfPaper;

  // Of what the typical spot colours tell, the factors are the most that so many numbers can keep.
  const auto typical = FindTypicalSpots(roots);
  const MatrixXd known = Weigh(Choose(roots, typical)), basis = OrthogonalOf(known);
  MatrixXd wanted = Weigh(roots);
  wanted.leftCols(3) *= kWithoutSpots;
  const MatrixXd told = basis.transpose() * wanted;
  const Eigen::SelfAdjointEigenSolver<MatrixXd> parts(told * told.transpose());  // the least one first
  constexpr double kNoise = 1e-12;
  const auto many = (parts.eigenvalues().array() > kNoise * parts.eigenvalues().maxCoeff()).count();
  const Eigen::Index count = std::min<Eigen::Index>(kFactors, many);
  MatrixXd factors = MatrixXd::Zero(basis.rows(), kFactors);
  factors.leftCols(count) = basis * parts.eigenvectors().rightCols(count);
  MatrixXd toFactors = Solver(known).solve(factors);
  // A whole of 2^14 lets shares of the whole come back as they are.
  static constexpr double kWhole = 1 << 14;
  const MatrixXd plain = weights_.cwiseInverse().asDiagonal() * factors;
  for (int i = 0; i < count; ++i) {
    const double scale = kWhole / (1.1 * plain.col(i).cwiseAbs().maxCoeff());
    factors.col(i) *= scale;
    toFactors.col(i) *= scale;
  }

  std::vector<Device> grounds;
  std::vector<int> all;
  for (const int spot : typical) {
    all.push_back(static_cast<int>(grounds.size()));
    grounds.push_back(samples[spot]);
  }
  const MatrixXd ofProcess = GetRoots(process_, grounds), ofSpots = GetRoots(GetSomeColours(), spots_);
  if (ofProcess.size() == 0 || ofSpots.size() == 0) return false;
  const MatrixXd process = Choose(ofProcess, all) * toFactors;
  const Solver ofFactors(factors.topRows(kEnough));
  for (int ink = 0; ink < products.CountLayers(); ++ink)
    if (!AddLayers(ink, ofFactors, products.layers_)) return false;
  const MatrixXd spots = ofFactors.solve(Weigh(ofSpots));
  const double scale = kWhole / spots.cwiseAbs().maxCoeff();
  products.scale_ = static_cast<float>(1 / scale);

  const auto round = [](double value) {
    return static_cast<std::int16_t>(std::lround(std::clamp(value, -kWhole, kWhole)));
  };
  products.process_.resize(process_.size());
  products.spots_.resize(spots_.size());
  for (int i = 0; i < kFactors; ++i) {
    for (std::size_t k = 0; k < process_.size(); ++k) products.process_[k].values[i] = round(process(k, i));
    for (std::size_t k = 0; k < spots_.size(); ++k)
      for (int c = 0; c < 3; ++c)
        products.spots_[k].values[i / kHalf][c][i % kHalf] = round(spots(i, 3 * k + c) * scale);
  }
  return true;
}

bool InkProducts::Fit::AddLayers(int ink, const Solver& ofFactors, std::vector<Layer>& layers) const {
  constexpr int kAbove = 40;
  auto above = ListColours(spotInks_ - ink - 1);
  above.resize(kAbove);
  above = AsLast(std::move(above), spotInks_);
  std::vector<Device> spots;
  for (const double level : LevelsOf(kSpotCells))
    for (const Device& others : above) {
      spots.push_back(others);
      spots.back()[ink] = level;
    }
  const MatrixXd roots = GetRoots(GetSomeColours(), spots);
  if (roots.size() == 0) return false;
  // The factors of all that lies above the process inks. The first ones are without this ink.
  const MatrixXd factors = ofFactors.solve(Weigh(roots)), without = factors.leftCols(3 * kAbove);
  // What hardly shows stays as it is: small differences would become large factors.
  constexpr double kNoise = 1e-7;
  MatrixXd square = without * without.transpose();
  square.diagonal().array() += kNoise * square.trace();
  const Solver toFactors(square);
  for (Eigen::Index first = 0; first < factors.cols(); first += 3 * kAbove) {
    const MatrixXd seen = factors.middleCols(first, 3 * kAbove) - without,
                   change = toFactors.solve(MatrixXd(without * seen.transpose()));
    Layer& layer = layers.emplace_back();
    for (int from = 0; from < kFactors; ++from)
      for (int to = 0; to < kFactors; ++to)
        layer.values[from][to] = static_cast<float>(change(to, from) + (from == to ? 1 : 0));
  }
  return true;
}

// Of other colours than those that told the factors, every other one of about half of the inks.
bool InkProducts::IsRight(const DeviceToLab& toLab) const {
  constexpr int kColours = 500;
  constexpr double kMostMissed = 0.25;  // on average
  const int inks = processInks_ + spotInks_;
  std::mt19937 random(2);
  std::vector<std::uint8_t> bytes(inks * kColours);
  std::vector<const std::uint8_t*> planes;
  for (int ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * kColours]);
  Device device(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const bool isLeftOut = i % 2 == 1 && random() % 2 == 1;
    bytes[i] = isLeftOut ? 0 : static_cast<std::uint8_t>(random());
    device[i % kColours * inks + i / kColours] = 1 - bytes[i] / 255.0;
  }
  std::vector<float> exact(3 * kColours), lab(3 * kColours);
  if (!toLab(device, exact)) return false;
  Interpolate(planes.data(), kColours, {lab.data(), &lab[kColours], &lab[2 * kColours]});
  double missed = 0;
  for (int i = 0; i < kColours; ++i)
    missed += std::hypot(lab[i] - exact[3 * i], lab[kColours + i] - exact[3 * i + 1],
                         lab[2 * kColours + i] - exact[3 * i + 2]);
  return missed < kMostMissed * kColours;
}

std::unique_ptr<const InkProducts> InkProducts::Make(int processInks, int spotInks,
                                                     const DeviceToLab& toLab) {
  if (processInks < 1 || processInks > kMostProcessInks || spotInks < 1 || spotInks > kMostSpotInks)
    return nullptr;
  auto products = std::unique_ptr<InkProducts>(new InkProducts(processInks, spotInks));
  const bool isMade = Fit(processInks, spotInks, toLab).Run(*products) && products->IsRight(toLab);
  return isMade ? std::move(products) : nullptr;
}
