/*
 * Learns how a press prints beside its process and foresees its next print. Factors for the paper
 * and for the growth of the inks explain the differences of a print as far as they can, and a
 * smooth rest takes what they leave. The constructor does all the learning, in an order that
 * matters: the range of the inks, the factors of one print after the other, their forecast, then
 * the rest. Predict, GetUnprinted and FindAmounts only read the result.
 */
#include "refinement/press_model.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

using Eigen::MatrixXd;
using Eigen::Vector3d;
using Eigen::VectorXd;

constexpr int kPaper = 3;         // factors of it, which come first
constexpr double kMostInk = 1.5;  // times the solid of the process

// Paper changes the cube roots of X, Y and Z by the same part in all colours.
LabColour PrintOn(std::span<const double> paper, const LabColour& lab) {
  // Undoes the Lab formulas down to the cube roots, scales these and goes back. A factor of 0.01
  // for Y alone turns Lab 100, 0, 0 into 101.16, -5, 2.
  const double y = (lab[0] + 16) / 116, x = y + lab[1] / 500, z = y - lab[2] / 200;
  const double onX = x * (1 + paper[0]), onY = y * (1 + paper[1]), onZ = z * (1 + paper[2]);
  return {116 * onY - 16, 500 * (onX - onY), 200 * (onY - onZ)};
}

// Each ink grows by a part of its own, and by one for each ink that is there: its own tells the dot gain.
std::vector<double> Grow(std::span<const double> amounts, std::span<const double> factors) {
  // The factors lie in rows, one for each ink: its own, then one for each ink beside it, itself
  // included. An ink of 0.5 alone, with 0.1 of its own and 0.2 for itself, grows by 0.1 + 0.2 *
  // 0.5 = 0.2 and prints 0.6.
  std::vector<double> printed;
  for (const double amount : amounts) {
    double growth = factors[0];
    for (std::size_t ink = 0; ink < amounts.size(); ++ink) growth += factors[1 + ink] * amounts[ink];
    printed.push_back(std::clamp(amount * (1 + growth), 0.0, kMostInk));
    factors = factors.subspan(1 + amounts.size());
  }
  return printed;
}

// Denser inks print more than a solid of the process. What that changes is what it changes on the way there.
PressModel::Process GoOnBeyondSolids(PressModel::Process process) {
  // Mirrors the excess at the solid: for 1.2 it asks the process for 1 and 0.8, and adds the
  // difference of the two to the Lab of the solid. Up to 1 both lists are equal, and one call is
  // enough.
  return [process = std::move(process)](std::span<const double> amounts) -> std::optional<LabColour> {
    std::vector<double> solid, before;
    for (const double amount : amounts) {
      solid.push_back(std::min(amount, 1.0));
      before.push_back(2 * solid.back() - amount);
    }
    auto lab = process(solid);
    if (!lab || before == solid) return lab;
    const auto less = process(before);
    if (!less) return std::nullopt;
    for (int i = 0; i < 3; ++i) (*lab)[i] += (*lab)[i] - (*less)[i];
    return lab;
  };
}

// What the last two changes have in common comes once more.
VectorXd GoOn(std::span<const VectorXd> factors) {
  // Factors of 0.10, 0.13 and 0.15 changed by 0.03 and 0.02, so 0.02 is added and 0.17 comes next.
  // Changes in opposite directions add nothing, and fewer than three prints give the last factors
  // as they are.
  VectorXd next = factors.back();
  if (factors.size() < 3) return next;
  const auto last = factors.last<3>();
  for (int i = 0; i < next.size(); ++i) {
    const double before = last[1][i] - last[0][i], change = last[2][i] - last[1][i];
    if (before * change > 0) next[i] += std::abs(before) < std::abs(change) ? before : change;
  }
  return next;
}

}  // namespace

// Also the length and layout of the factors that Fit and Compare work on; four inks need 3 + 4 * 5
// = 23.
int PressModel::CountNeeded(int inks) { return kPaper + inks * (1 + inks); }

// Needs at least one print. The limits start crossed, least at 1 and most at 0, so that the first
// patch sets both.
PressModel::PressModel(int inks, Process process, std::span<const Print> prints)
    : inks_(inks), process_(GoOnBeyondSolids(std::move(process))), least_(inks, 1), most_(inks, 0) {
  for (const Print& print : prints)
    for (const auto& patch : print)
      for (int ink = 0; patch && ink < inks; ++ink) {
        least_[ink] = std::min(least_[ink], patch->amounts[ink]);
        most_[ink] = std::max(most_[ink], patch->amounts[ink]);
      }
  std::vector<Factors> factors;
  // Each fit starts from the factors of the print before, which are likely near; the first starts
  // from zero, the plain process.
  for (const Print& print : prints)
    factors.push_back(Fit(print, factors.empty() ? Factors::Zero(CountNeeded(inks)) : factors.back()));
  next_ = GoOn(factors);
  // Tries the factors of the earlier prints on the last one, and keeps the smallest usual
  // difference. A single print is compared with its own factors.
  for (const Factors& known : std::span(factors).first(std::max<std::size_t>(factors.size() - 1, 1)))
    usualRest_ = std::min(usualRest_, GetUsualSize(Compare(prints.back(), known)));
  LearnRest(prints, factors);
}

// The rest is looked up by the amounts asked for, not by the grown ones, because LearnRest stored
// it by those.
std::optional<LabColour> PressModel::Predict(std::span<const double> amounts) const {
  const std::span factors(next_.data(), next_.size());
  const auto onPlain = process_(Grow(amounts, factors.subspan(kPaper)));
  if (!onPlain) return std::nullopt;
  LabColour lab = PrintOn(factors.first(kPaper), *onPlain), rest{};
  if (rest_) rest_->At(amounts, rest);
  for (int i = 0; i < 3; ++i) lab[i] += rest[i];
  return lab;
}

// The sum of squares by which the inks leave the range that was printed: 0.9 of an ink that went
// up to 0.7 gives 0.04. Each ink is looked at by itself, not in its mixtures.
double PressModel::GetUnprinted(std::span<const double> amounts) const {
  double unprinted = 0;
  for (int ink = 0; ink < inks_; ++ink)
    unprinted += std::pow(amounts[ink] - std::clamp(amounts[ink], least_[ink], most_[ink]), 2);
  return unprinted;
}

// Turns Grow around by repeated scaling. With a steady growth of 0.2, an asked 0.6 first prints
// 0.72, so the amount becomes 0.6 * 0.6 / 0.72 = 0.5, which prints 0.6. Amounts end at 1, even if
// more is asked for. An ink that prints nothing is passed over, which avoids a division by zero.
std::vector<double> PressModel::FindAmounts(std::span<const double> asked) const {
  constexpr int kSteps = 20;
  std::vector<double> amounts(asked.begin(), asked.end());
  for (int step = 0; step < kSteps; ++step) {
    const std::vector<double> printed = Grow(amounts, std::span(next_.data(), next_.size()).subspan(kPaper));
    for (std::size_t ink = 0; ink < asked.size(); ++ink)
      if (printed[ink] > 0) amounts[ink] = std::min(amounts[ink] * asked[ink] / printed[ink], 1.0);
  }
  return amounts;
}

// Gives what the factors leave unexplained in a patch, and how the Lab moves with each factor, as
// Fit needs it. Nothing when the process fails at one of the points.
std::optional<PressModel::Miss> PressModel::Compare(const Patch& patch, const Factors& factors) const {
  constexpr double kBeside = 0.03;
  const std::span all(factors.data(), factors.size());
  const std::vector<double> printed = Grow(patch.amounts, all.subspan(kPaper));
  const auto onPlain = process_(printed);
  if (!onPlain) return std::nullopt;
  const Vector3d now(PrintOn(all.first(kPaper), *onPlain).data());
  Miss miss{.missing = Vector3d(patch.measured.data()) - now,
            .slopes = Eigen::Matrix3Xd::Zero(3, factors.size())};
  // The Lab is linear in the paper factors, so a step of a whole 1 gives the exact slope.
  for (int i = 0; i < kPaper; ++i) {
    std::array<double, kPaper> paper{factors[0], factors[1], factors[2]};
    paper[i] += 1;
    miss.slopes.col(i) = Vector3d(PrintOn(paper, *onPlain).data()) - now;
  }
  for (int ink = 0, factor = kPaper; ink < inks_; ++ink, factor += 1 + inks_) {
    const double amount = patch.amounts[ink];
    // An ink that isn't there can't grow, so its slopes stay zero.
    if (amount == 0) continue;
    std::vector<double> more = printed, less = printed;
    more[ink] += kBeside;
    less[ink] = std::max(less[ink] - kBeside, 0.0);
    const auto above = process_(more), below = process_(less);
    if (!above || !below) return std::nullopt;
    // The process tells the slope by the printed amount. A growth factor moves that amount by the
    // patch's own amount, hence the product; the factor for another ink acts in proportion to that
    // ink as well.
    const Vector3d slope = (Vector3d(above->data()) - Vector3d(below->data())) * (amount / (2 * kBeside));
    miss.slopes.col(factor) = slope;
    for (int other = 0; other < inks_; ++other)
      miss.slopes.col(factor + 1 + other) = slope * patch.amounts[other];
  }
  return miss;
}

// Patches that are missing or can't be converted are left out, so a place in the result says
// nothing about the colour.
std::vector<PressModel::Miss> PressModel::Compare(const Print& print, const Factors& factors) const {
  std::vector<Miss> misses;
  for (const auto& patch : print)
    if (auto miss = patch ? Compare(*patch, factors) : std::nullopt) misses.push_back(*std::move(miss));
  return misses;
}

// Takes the median, which a few slips hardly move. Of an even number it is the upper middle one,
// and of none 0.
double PressModel::GetUsualSize(std::span<const Miss> misses) {
  std::vector<double> sizes;
  for (const Miss& miss : misses) sizes.push_back(miss.missing.norm());
  const auto middle = sizes.begin() + std::ssize(sizes) / 2;
  std::ranges::nth_element(sizes, middle);
  return sizes.empty() ? 0 : *middle;
}

// Steps of least squares.
PressModel::Factors PressModel::Fit(const Print& print, Factors factors) const {
  constexpr int kMostSteps = 4;
  constexpr double kLeastStep = 1e-3;
  constexpr double kPlain = 1;  // Lab differences that a factor of 1 has to explain
  constexpr double kSlip = 3;   // times the usual difference; larger ones count no more
  for (int step = 0; step < kMostSteps; ++step) {
    const std::vector<Miss> misses = Compare(print, factors);
    // Set anew in each step, since the differences shrink as the factors improve.
    const double most = kSlip * GetUsualSize(misses);
    // The identity pulls factors towards zero. One that no patch tells anything of stays there,
    // and the equations can be solved even with few patches.
    MatrixXd squares = MatrixXd::Identity(factors.size(), factors.size()) * kPlain;
    VectorXd uphill = -kPlain * factors;
    for (const auto& [missing, slopes] : misses) {
      // With a usual difference of 2 the limit is 6, and a patch that is off by 12 counts half, so
      // it pulls no harder than one off by 6.
      const double weight = missing.norm() > most ? most / missing.norm() : 1;
      squares.noalias() += weight * slopes.transpose() * slopes;
      uphill.noalias() += weight * slopes.transpose() * missing;
    }
    const VectorXd change = squares.ldlt().solve(uphill);
    factors += change;
    if (change.norm() < kLeastStep) break;
  }
  return factors;
}

// The later a print is, the more it counts.
void PressModel::LearnRest(std::span<const Print> prints, std::span<const Factors> factors) {
  // Halves the earlier sum at each further print: rests of 4 and then 1 give (2 + 1) / 1.5 = 2.
  constexpr double kOfEarlierPrint = 0.5;
  constexpr double kLeastSlip = 3;                  // in Lab
  constexpr ScatteredValues::Reach kLabs{30, 1.5};  // no process tells a press more exactly
  constexpr int kMostPoints = 600;                  // the rest is smooth
  std::vector<int> colours;
  std::vector<double> amounts, rests;
  // A colour has the same index in each print, so the prints must be equally long.
  for (std::size_t colour = 0; colour < prints[0].size(); ++colour) {
    Vector3d sum = Vector3d::Zero();
    double weights = 0;
    const Patch* last = nullptr;
    for (std::size_t print = 0; print < prints.size(); ++print) {
      const auto& patch = prints[print][colour];
      const auto miss = patch ? Compare(*patch, factors[print]) : std::nullopt;
      // A print that lacks the colour is passed over without halving what came before.
      if (!miss) continue;
      last = &*patch;
      sum = kOfEarlierPrint * sum + miss->missing;
      weights = kOfEarlierPrint * weights + 1;
    }
    if (!last) continue;
    colours.push_back(static_cast<int>(colour));
    amounts.insert(amounts.end(), last->amounts.begin(), last->amounts.end());
    for (const double value : sum) rests.push_back(value / weights);
  }
  // With no rest at all, Predict adds nothing to what the factors give.
  if (rests.empty()) return;
  rest_.emplace(inks_, amounts, 3, rests, kLabs, kMostPoints);
  // The fit numbers only the colours that were found. The distances are put back to the index in
  // the chart, and colours without a patch keep 0.
  distances_.assign(prints[0].size(), 0);
  for (std::size_t i = 0; i < colours.size(); ++i) distances_[colours[i]] = rest_->GetDistances()[i];
  for (const int slip : rest_->GetSlips()) {
    LabColour usual;
    rest_->At(std::span(amounts).subspan(static_cast<std::size_t>(slip) * inks_, inks_), usual);
    // It may also be that of an earlier print.
    const auto& last = prints.back()[colours[slip]];
    const auto miss = last ? Compare(*last, factors.back()) : std::nullopt;
    // Counts as a slip only if the last print itself is off from what its neighbours show.
    // Otherwise the deviation came from earlier prints, and the distance is cleared so that the
    // colour isn't held against the last one.
    if (miss && (miss->missing - Vector3d(usual.data())).norm() > kLeastSlip)
      slips_.push_back(colours[slip]);
    else
      distances_[colours[slip]] = 0;
  }
}
