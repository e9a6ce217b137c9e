#include "platform/numeric/ink_products.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>
#include <random>
#include <ranges>
#include <utility>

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
  const double light = labScale > kDark ? labScale * labScale * labScale : (116 * labScale - 16) * 27 / 24389;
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
    const double place = 256.0 * point / cells;
    levels.push_back(1 - (place < 128 ? place : place > 128 ? place - 1 : 127.5) / 255);
  }
  return levels;
}

// Paper, all solids, and colours of one ink and more, every other one light.
std::vector<Device> ListColours(int inks, std::size_t count) {
  std::vector<Device> colours = Combine(inks, {1, 0});
  std::mt19937 random(1);
  while (colours.size() < count) {
    Device& colour = colours.emplace_back(inks, 1.0);
    for (std::size_t k = 0; k <= colours.size() % inks; ++k) {
      // Amounts of images are known ahead.
      const auto amount = static_cast<double>(random() % 256);
      colour[random() % inks] = 1 - (colours.size() % 2 ? std::round(amount * amount / 255) : amount) / 255;
    }
  }
  return colours;
}

std::vector<Device> ListSpotColours(int inks) {
  if (inks <= 2) return Combine(inks, {1, 0.75, 0.5, 0.25, 0});
  constexpr std::size_t kColours = 100;
  auto colours = ListColours(inks, kColours);
  for (int ink = 0; ink < inks; ++ink) colours.emplace_back(inks, 1.0)[ink] = 0.5;
  return colours;
}

// What tells most of one spot ink, or two: none, and each of two on its own. Nothing does of none.
std::vector<Device> PartsOf(const Device& spots) {
  std::vector<Device> parts{Device(spots.size(), 1.0)};
  for (std::size_t ink = 0; ink < spots.size(); ++ink)
    if (spots[ink] != 1) parts.emplace_back(spots.size(), 1.0)[ink] = spots[ink];
  if (parts.size() <= 2) parts.pop_back();
  return parts;
}

std::vector<int> PlacesOf(std::uint32_t set) {
  std::vector<int> places;
  for (; set != 0; set &= set - 1) places.push_back(std::countr_zero(set));
  return places;
}

// X, Y and Z of each colour.
std::vector<float> RootsOf(std::vector<float> labs) {
  for (std::size_t i = 0; i < labs.size(); i += 3) {
    const double y = (labs[i] + 16) / 116, scale[] = {y + labs[i + 1] / 500, y, y - labs[i + 2] / 200};
    for (std::size_t c = 0; c < 3; ++c) labs[i + c] = static_cast<float>(RootOf(scale[c]));
  }
  return labs;
}

// What an ink does to others changes evenly with its amount, and fastest near the solid: some levels tell
// all. Matrices have columns for each combination of levels, the last ink fastest.
struct SomeLevels {
  std::vector<int> places;

  Device Of(const Device& levels) const {
    Device some;
    for (const int place : places) some.push_back(levels[place]);
    return some;
  }
  // The numbers of their combinations among those of all levels.
  std::vector<int> Choose(int inks) const {
    std::vector<int> chosen{0};
    for (int ink = 0; ink < inks; ++ink) {
      std::vector<int> longer;
      for (const int point : chosen)
        for (const int place : places) longer.push_back(point * (places.back() + 1) + place);
      chosen = std::move(longer);
    }
    return chosen;
  }
  // From so many columns for each of these to those for all.
  template <class Matrix>
  Matrix Spread(Matrix some, int inks, Eigen::Index perPoint) const {
    for (int ink = 0; ink < inks; ++ink, perPoint *= places.back() + 1) some = SpreadInk(some, perPoint);
    return some;
  }

 private:
  // Each level has so many neighbouring columns.
  template <class Matrix>
  Matrix SpreadInk(const Matrix& some, Eigen::Index columns) const {
    const Eigen::Index known = std::ssize(places), all = places.back() + 1,
                       blocks = some.cols() / columns / known;
    Matrix spread = Matrix::Zero(some.rows(), blocks * all * columns);
    for (int level = 0; level < all; ++level) {
      // A cubic curve through the nearest four.
      const auto above = std::ranges::lower_bound(places, level) - places.begin();
      const auto first = std::clamp<Eigen::Index>(above - 2, 0, known - 4);
      for (auto i = first; i < first + 4; ++i) {
        typename Matrix::Scalar share = 1;
        for (auto k = first; k < first + 4; ++k)
          if (k != i)
            share *= static_cast<float>(level - places[k]) / static_cast<float>(places[i] - places[k]);
        for (Eigen::Index block = 0; block < blocks && share != 0; ++block)
          spread.middleCols((block * all + level) * columns, columns) +=
              share * some.middleCols((block * known + i) * columns, columns);
      }
    }
    return spread;
  }
};
const SomeLevels& kSomeOfProcess = *new SomeLevels{{0, 2, 4, 6, 8, 10, 12, 13, 14, 15, 16}};
// Two spot inks together do nearly what each of them does.
const SomeLevels& kSomeUnderTwo = *new SomeLevels{{0, 3, 6, 9, 12, 14, 15, 16}};
const SomeLevels& kSomeOfSpots = *new SomeLevels{{0, 2, 4, 6, 9, 12, 15, 17, 19, 21, 22, 23, 24}};
constexpr float kDark = 0.01F;  // beside it, nearly black colours don't change much

}  // namespace

// ---- colours that many sets need ----

PrintedInks::PrintedInks(int processInks, int spotInks, DeviceToLab toLab)
    : processInks_(processInks), spotInks_(spotInks), toLab_(std::move(toLab)) {}

void PrintedInks::Keep(Table table) const {
  constexpr std::size_t kMostTables = 64;  // of three megabytes
  const std::scoped_lock lock(mutex_);
  if (tables_.size() < kMostTables)
    tables_.push_back(std::move(table));
  else
    tables_[anyTable_() % kMostTables].swap(table);  // the other one goes without the lock
}

// ---- factors ----

class InkProducts::Fit {
 public:
  Fit(const PrintedInks& inks, std::uint32_t set, const std::stop_token& end)
      : inks_(inks),
        end_(end),
        places_(PlacesOf(set)),
        colours_(ListColours(inks.processInks_, kColours)),
        spotInks_(static_cast<int>(places_.size())) {}

  bool Run(InkProducts& products);
  // Of so many colours, each told by the device values of process inks and those of the set. Empty when one
  // fails.
  using ColourAt = std::function<void(std::size_t number, std::span<double> inks)>;
  std::vector<float> GetLabs(std::size_t count, const ColourAt& colourAt) const;

 private:
  static constexpr int kMostGrounds = 8, kColours = 150;
  // So few colours are enough to find this many factors of spot inks.
  static constexpr int kEnough = 5 * kFactors;
  std::vector<Device> GetSomeColours() const { return {colours_.begin(), colours_.begin() + kEnough}; }
  // So many colours of the further spot inks tell what one beneath them does.
  int CountAbove(int ink) const { return ink + 1 < spotInks_ ? 20 : 1; }

  // Of each process colour under each of the spot colours: X, Y and Z. Empty when one fails.
  std::vector<float> GetRoots(const std::vector<Device>& process, const std::vector<Device>& spots) const;
  // The first so many of the colours.
  MatrixXd Weigh(const MatrixXd& rows) const { return weights_.head(rows.rows()).asDiagonal() * rows; }
  // The same for all process colours under one spot colour. Null when one fails or the work is to end.
  const float* GetGround(const Device& spots) const;
  std::vector<float> PrintGround(const Device& spots) const;
  std::size_t CountProcessPoints() const {
    std::size_t points = 1;
    for (int ink = 0; ink < inks_.processInks_; ++ink) points *= kProcessCells + 1;
    return points;
  }
  // To the amounts at a point of their grid.
  void SetProcessInks(std::size_t point, std::span<double> inks) const;
  Device AmongAll(const Device& spots) const;
  static MatrixXd Choose(const MatrixXd& roots, const std::vector<int>& spots);
  std::vector<int> FindTypicalSpots(const MatrixXd& roots, const std::vector<Device>& samples) const;
  // The factors of all amounts of a spot ink, each under some colours of the further ones. Empty when a
  // colour fails.
  MatrixXd GetFactors(const Solver& ofFactors, int ink) const;
  // To the factors of all further spot inks, those of this one beneath them. False when a colour fails.
  bool AddInk(int ink, const Solver& ofFactors, MatrixXd& factors) const;

  const PrintedInks& inks_;
  const std::stop_token& end_;
  const std::vector<int> places_;  // of the set's spot inks among all
  const std::vector<Device> colours_;
  const int spotInks_;
  Eigen::VectorXd weights_;
};

std::vector<float> InkProducts::Fit::GetLabs(std::size_t count, const ColourAt& colourAt) const {
  // Memory that is used again costs nothing, and ended jobs wait for few colours.
  constexpr std::size_t kAtOnce = 4096;
  const std::size_t processInks = inks_.processInks_, all = processInks + inks_.spotInks_;
  Device colour(processInks + spotInks_), ofAll(std::min(count, kAtOnce) * all, 1.0);
  std::vector<float> labs(3 * count);
  for (std::size_t first = 0, size; first < count; first += size) {
    size = std::min(count - first, kAtOnce);
    for (std::size_t i = 0; i < size; ++i) {
      colourAt(first + i, colour);
      std::copy_n(colour.begin(), processInks, &ofAll[i * all]);
      for (std::size_t spot = 0; spot < places_.size(); ++spot)
        ofAll[i * all + processInks + places_[spot]] = colour[processInks + spot];
    }
    if (!inks_.toLab_(std::span(ofAll).first(size * all), std::span(labs).subspan(3 * first, 3 * size), end_))
      return {};
  }
  return labs;
}

Device InkProducts::Fit::AmongAll(const Device& spots) const {
  Device ofAll(inks_.spotInks_, 1.0);
  for (std::size_t spot = 0; spot < places_.size(); ++spot) ofAll[places_[spot]] = spots[spot];
  return ofAll;
}

const float* InkProducts::Fit::GetGround(const Device& spots) const {
  std::unique_lock lock(inks_.mutex_);
  auto& ground = inks_.grounds_[AmongAll(spots)];
  lock.unlock();
  const auto* const made = ground.Get(end_, [&] { return PrintGround(spots); });
  return made && !made->empty() ? made->data() : nullptr;
}

void InkProducts::Fit::SetProcessInks(std::size_t point, std::span<double> inks) const {
  static const Device& levels = *new Device(LevelsOf(kProcessCells));
  for (int ink = inks_.processInks_; ink-- > 0; point /= levels.size())
    inks[ink] = levels[point % levels.size()];
}

// What spot inks change is known from some of the colours.
std::vector<float> InkProducts::Fit::PrintGround(const Device& spots) const {
  const auto parts = PartsOf(spots);
  const bool isBare = parts.empty();
  const SomeLevels& levels = parts.size() > 1 ? kSomeUnderTwo : kSomeOfProcess;
  const std::vector<int> chosen = levels.Choose(inks_.processInks_);
  const auto colourAt = [&](std::size_t number, std::span<double> inks) {
    SetProcessInks(isBare ? number : chosen[number], inks);
    std::ranges::copy(spots, inks.begin() + inks_.processInks_);
  };
  std::vector<float> some = RootsOf(GetLabs(isBare ? CountProcessPoints() : chosen.size(), colourAt));
  if (isBare || some.empty()) return some;
  std::vector<const float*> grounds;
  for (const Device& part : parts) {
    grounds.push_back(GetGround(part));
    if (!grounds.back()) return {};
  }
  const auto expect = [&](std::size_t i) {
    const float bare = grounds[0][i] + kDark;
    return grounds.size() == 1 ? bare : (grounds[1][i] + kDark) * (grounds[2][i] + kDark) / bare;
  };
  Eigen::Matrix<float, 3, Eigen::Dynamic> changes(3, std::ssize(chosen));
  for (std::size_t i = 0; i < some.size(); ++i)
    changes.data()[i] = (some[i] + kDark) / expect(3 * chosen[i / 3] + i % 3);
  changes = levels.Spread(std::move(changes), inks_.processInks_, 1);
  std::vector<float> ground(changes.data(), changes.data() + changes.size());
  for (std::size_t i = 0; i < ground.size(); ++i) ground[i] = ground[i] * expect(i) - kDark;
  return ground;
}

std::vector<float> InkProducts::Fit::GetRoots(const std::vector<Device>& process,
                                              const std::vector<Device>& spots) const {
  return RootsOf(GetLabs(process.size() * spots.size(), [&](auto number, auto inks) {
    const auto above = std::ranges::copy(process[number / spots.size()], inks.begin()).out;
    std::ranges::copy(spots[number % spots.size()], above);
  }));
}

// A row for each process colour.
MatrixXd InRows(const std::vector<float>& roots, Eigen::Index columns) {
  using Rows = Eigen::Matrix<float, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;
  if (roots.empty()) return {};
  return Eigen::Map<const Rows>(roots.data(), std::ssize(roots) / columns, columns).cast<double>();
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

// Up to two solids, and half of one ink: few enough that other sets of inks choose the same.
bool IsOfManySets(const Device& spots) {
  const auto inks = std::ssize(spots) - std::ranges::count(spots, 1.0);
  return (inks <= 2 && inks == std::ranges::count(spots, 0.0)) ||
         (inks == 1 && std::ranges::count(spots, 0.5) == 1);
}

// Those that tell most about what all others make of the process colours, beginning with none.
std::vector<int> InkProducts::Fit::FindTypicalSpots(const MatrixXd& roots,
                                                    const std::vector<Device>& samples) const {
  std::vector<int> found{0}, others;
  for (int spot = 1; spot < std::ssize(samples); ++spot)
    if (IsOfManySets(samples[spot])) others.push_back(spot);
  const MatrixXd weighed = Weigh(Choose(roots, others).rightCols(3 * std::ssize(others)));
  while (found.size() < std::min<std::size_t>(kMostGrounds, 1 + others.size()) && !end_.stop_requested()) {
    const MatrixXd known = OrthogonalOf(Weigh(Choose(roots, found)));
    const MatrixXd unknown = weighed - known * (known.transpose() * weighed);
    const auto missedBy = [&](int number) { return unknown.middleCols(3 * number, 3).squaredNorm(); };
    const auto numbers = std::views::iota(0, static_cast<int>(others.size()));
    found.push_back(others[*std::ranges::max_element(numbers, {}, missedBy)]);
  }
  return found;
}

bool InkProducts::Fit::Run(InkProducts& products) {
  const auto samples = ListSpotColours(spotInks_);
  const MatrixXd roots = InRows(GetRoots(colours_, samples), 3 * std::ssize(samples));
  if (roots.size() == 0) return false;
  // Lab sees more of differences between dark colours, and all see those of spot inks on paper.
  constexpr double kLeast = 0.05, kOfPaper = 10, kWithoutSpots = 10;
  weights_ = roots.col(1).cwiseMax(kLeast).array().pow(-1 / 3.0);
  weights_(0) *= kOfPaper;

  // Of what the typical spot colours tell, the factors are the most that so many numbers can keep.
  const auto typical = FindTypicalSpots(roots, samples);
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
  const MatrixXd plain = weights_.cwiseInverse().asDiagonal() * factors;
  for (int i = 0; i < count; ++i) {
    const double scale = kWhole / (1.1 * plain.col(i).cwiseAbs().maxCoeff());
    factors.col(i) *= scale;
    toFactors.col(i) *= scale;
  }

  for (const int spot : typical) {
    products.grounds_.push_back(GetGround(samples[spot]));
    if (!products.grounds_.back()) return false;
  }
  const auto round = [](double value) {
    const double within = std::clamp(value, -kWhole, kWhole);
    return static_cast<std::int16_t>(within + std::copysign(0.5, within));  // lround is a call
  };
  const Eigen::Matrix<float, kFactors, Eigen::Dynamic> shares = toFactors.transpose().cast<float>();
  products.shares_.assign(shares.data(), shares.data() + shares.size());
  const Solver ofFactors(factors.topRows(kEnough));
  MatrixXd spots = ofFactors.solve(Weigh(roots.topLeftCorner(kEnough, 3)));
  for (int ink = spotInks_; ink-- > 0;)
    if (!AddInk(ink, ofFactors, spots)) return false;
  const double scale = kWhole / spots.cwiseAbs().maxCoeff();
  products.scale_ = static_cast<float>(1 / scale);

  products.spots_.resize(spots.cols() / 3);
  for (int i = 0; i < kFactors; ++i) {
    for (std::size_t k = 0; k < products.spots_.size(); ++k)
      for (int c = 0; c < 3; ++c)
        products.spots_[k].values[i / kHalf][c][i % kHalf] = round(spots(i, 3 * k + c) * scale);
  }
  return true;
}

MatrixXd InkProducts::Fit::GetFactors(const Solver& ofFactors, int ink) const {
  const Device levels = LevelsOf(kSpotCells);
  const auto getRoots = [&](const std::vector<Device>& process, const Device& amounts, std::size_t others) {
    auto above = ListColours(spotInks_ - ink - 1, others);
    above.resize(others);
    std::vector<Device> spots;
    for (const double amount : amounts)
      for (const Device& colour : above) {
        Device& all = spots.emplace_back(ink, 1.0);
        all.push_back(amount);
        all.insert(all.end(), colour.begin(), colour.end());
      }
    return GetRoots(process, spots);
  };
  // Nothing lies beneath it, so that it is the same of all sets that have these inks on top.
  std::uint32_t fromHere = 0;
  for (int i = ink; i < spotInks_; ++i) fromHere |= 1u << places_[i];
  std::unique_lock lock(inks_.mutex_);
  auto& changes = inks_.changes_[fromHere];
  lock.unlock();
  const auto* const made = changes.Get(end_, [&] {
    return PrintedInks::Changes{getRoots({Device(inks_.processInks_, 1.0)}, levels, 1),
                                getRoots(GetSomeColours(), kSomeOfSpots.Of(levels), CountAbove(ink))};
  });
  if (!made || made->onPaper.empty() || made->onColours.empty()) return {};
  // They do to all colours nearly what they do to the paper.
  const std::vector<float>& onPaper = made->onPaper;
  const Eigen::Index perPoint = 3 * CountAbove(ink);
  MatrixXd roots = InRows(made->onColours, std::ssize(kSomeOfSpots.places) * perPoint);
  for (Eigen::Index i = 0; i < roots.cols(); ++i)
    roots.col(i) /= onPaper[3 * kSomeOfSpots.places[i / perPoint] + i % 3] + kDark;
  MatrixXd factors = kSomeOfSpots.Spread<MatrixXd>(ofFactors.solve(Weigh(roots)), 1, perPoint);
  for (Eigen::Index i = 0; i < factors.cols(); ++i)
    factors.col(i) *= onPaper[i / perPoint * 3 + i % 3] + kDark;
  return factors;
}

bool InkProducts::Fit::AddInk(int ink, const Solver& ofFactors, MatrixXd& factors) const {
  const MatrixXd seen = GetFactors(ofFactors, ink);
  if (seen.size() == 0) return false;
  const Eigen::Index above = 3 * CountAbove(ink), further = factors.cols();
  const MatrixXd without = seen.leftCols(above);
  // All colours of the further inks are mixtures of those, and change as they do.
  const MatrixXd inverse = Solver(without).pseudoInverse();
  const int cells = CountCells(spotInks_);
  MatrixXd all(kFactors, (cells + 1) * further);
  for (int point = 0; point <= cells; ++point) {
    const MatrixXd change = (seen.middleCols(kSpotCells / cells * point * above, above) - without) * inverse;
    all.middleCols(point * further, further) = factors + change * factors;
  }
  factors = std::move(all);
  return true;
}

PrintedInks::Table InkProducts::GetTable(std::size_t pixels) const {
  constexpr std::size_t kFewPixels = 1 << 14;  // find their factors sooner than a table is there
  std::unique_lock lock(mutex_);
  if (auto table = table_.lock()) return table;
  const bool isInWork = *pixelsWithout_ >= kFewPixels;
  *pixelsWithout_ += pixels;
  if (isInWork || *pixelsWithout_ < kFewPixels) return nullptr;
  lock.unlock();
  PrintedInks::Table table = MakeTable();
  inks_.Keep(table);
  lock.lock();
  table_ = table;
  *pixelsWithout_ = 0;
  return table;
}

// Of other colours than those that told the factors, every other one of about half of the inks.
bool InkProducts::IsRight(const Fit& fit) const {
  constexpr int kColours = 500;
  constexpr double kMostMissed = 0.5;  // on average
  const int inks = processInks_ + spotInks_;
  std::mt19937 random(2);
  std::vector<std::uint8_t> bytes(inks * kColours);
  std::vector<const std::uint8_t*> planes;
  for (int ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * kColours]);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const bool isLeftOut = i % 2 == 1 && random() % 2 == 1;
    bytes[i] = isLeftOut ? 0 : static_cast<std::uint8_t>(random());
  }
  const std::vector<float> exact = fit.GetLabs(kColours, [&](std::size_t number, std::span<double> device) {
    for (int ink = 0; ink < inks; ++ink) device[ink] = 1 - planes[ink][number] / 255.0;
  });
  if (exact.empty()) return false;
  std::vector<float> lab(exact.size());
  Interpolate(planes.data(), kColours, {lab.data(), &lab[kColours], &lab[2 * kColours]});
  double missed = 0;
  for (int i = 0; i < kColours; ++i)
    missed += std::hypot(lab[i] - exact[3 * i], lab[kColours + i] - exact[3 * i + 1],
                         lab[2 * kColours + i] - exact[3 * i + 2]);
  return missed < kMostMissed * kColours;
}

std::unique_ptr<const InkProducts> InkProducts::Make(const PrintedInks& inks, std::uint32_t spots,
                                                     const std::stop_token& end) {
  const int processInks = inks.processInks_, spotInks = std::popcount(spots);
  if (processInks < 1 || processInks > kMostProcessInks || spotInks < 1 || spotInks > kMostSpotInks)
    return nullptr;
  auto products = std::unique_ptr<InkProducts>(new InkProducts(inks, spotInks));
  Fit fit(inks, spots, end);
  return fit.Run(*products) && products->IsRight(fit) ? std::move(products) : nullptr;
}
