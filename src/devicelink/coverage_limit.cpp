#include "devicelink/coverage_limit.h"

#include <Eigen/Dense>
#include <algorithm>

#include "devicelink/link_processes.h"
#include "devicelink/tproc_link_gcr_par.h"

namespace {

constexpr int kMostInks = 64;
constexpr double kDamping = 20;  // of changes, in squares of Lab
using Colour = Eigen::Vector3d;
// Of all inks, on the stack.
using Amounts = Eigen::Array<double, Eigen::Dynamic, 1, 0, kMostInks, 1>;
using Slopes = Eigen::Matrix<double, 3, Eigen::Dynamic, 0, 3, kMostInks>;

bool Print(const LinkProcesses& processes, std::span<const double> device, Colour& lab) {
  return processes.PrintedToLab(device, std::span<double, 3>(lab.data(), 3));
}

// Of the colour, by the amount of each ink that may be used.
bool FindSlopes(const LinkProcesses& processes, std::span<double> device, const Colour& printed,
                Slopes& slopes) {
  constexpr double kBeside = 0.02;
  const std::vector<bool>& mask = processes.GetPar().inkMask;
  slopes.setZero(3, std::ssize(device));
  for (std::size_t ink = 0; ink < device.size(); ++ink) {
    if (ink < mask.size() && !mask[ink]) continue;
    const double value = device[ink], beside = value < 0.5 ? kBeside : -kBeside;
    Colour lab;
    device[ink] += beside;
    if (!Print(processes, device, lab)) return false;
    device[ink] = value;
    slopes.col(static_cast<int>(ink)) = (printed - lab) / beside;
  }
  return true;
}

// The smallest change of the amounts that moves the colour by `rest`, or as far as there is room for all of
// them together. Each stays from 0 to `most`.
Amounts FindChange(Slopes slopes, Colour rest, double room, const Amounts& amounts, const Amounts& most) {
  Amounts change = Amounts::Zero(amounts.size()), isFree = (most > 0).cast<double>();
  for (bool isWithin = false; !isWithin;) {
    const auto squares = (slopes * slopes.transpose() + kDamping * Eigen::Matrix3d::Identity()).ldlt();
    Amounts found = (slopes.transpose() * squares.solve(rest)).array();
    if (const double excess = found.sum() - room; excess > 0) {
      const Colour together = slopes.rowwise().sum();
      const Amounts less = isFree - (slopes.transpose() * squares.solve(together)).array();
      found -= less * (excess / less.sum());
    }
    // What would leave its range goes to the end, and the others find their way anew.
    isWithin = true;
    for (int ink = 0; ink < amounts.size(); ++ink) {
      if (isFree[ink] == 0) continue;
      change[ink] = std::clamp(found[ink], -amounts[ink], most[ink] - amounts[ink]);
      if (change[ink] == found[ink]) continue;
      isWithin = false;
      room -= change[ink];
      rest -= slopes.col(ink) * change[ink];
      slopes.col(ink).setZero();
      isFree[ink] = 0;
    }
  }
  return change;
}

}  // namespace

CoverageLimit::CoverageLimit(const LinkProcesses& processes, double most)
    : processes_(processes),
      most_(most),
      mostBlack_(processes.GetPar().destination->IsCMYMask(processes.GetPar().inkMask)
                     ? 0
                     : 1 - processes.GetPar().gcr->GetMaxK()),
      black_(processes.GetBlackInk()) {}

// Black takes the place of grey until there is room. What is still too much is taken away from the other
// inks.
bool CoverageLimit::Apply(std::span<double> device) const {
  constexpr int kSteps = 8, kLastSteps = 2;
  constexpr double kBlackForExcess = 2, kLeastGain = 0.4, kMostAtOnce = 0.3;
  Amounts amounts = 1 - Eigen::Map<const Eigen::ArrayXd>(device.data(), std::ssize(device));
  const double sum = amounts.sum();
  if (sum <= most_) return true;
  Amounts most = Amounts::Ones(amounts.size());
  const std::vector<bool>& mask = processes_.GetPar().inkMask;
  for (int ink = 0; ink < amounts.size(); ++ink)
    if (ink < std::ssize(mask) && !mask[ink]) most[ink] = 0;
  double black = 0, leastBlack = 0, mostBlack = 0;
  if (black_ >= 0) {
    black = leastBlack = std::min(std::exchange(amounts[black_], 0), most_);
    // Neighbouring colours get a little more, even where only much more would make room.
    const double inReach = black + kBlackForExcess * (sum - most_);
    mostBlack = std::max(black, std::min({mostBlack_, most_, inReach}));
    most[black_] = 0;
  }

  Colour target, printed;
  if (!Print(processes_, device, target)) return false;
  printed = target;
  for (int step = 0; step < kSteps; ++step) {
    Slopes slopes;
    if (!FindSlopes(processes_, device, printed, slopes)) return false;
    Colour rest = target - printed;
    if (black_ >= 0) {
      const Colour ofBlack = slopes.col(black_);
      slopes.col(black_).setZero();
      const auto squares = (slopes * slopes.transpose() + kDamping * Eigen::Matrix3d::Identity()).ldlt();
      const Colour together = squares.solve(slopes.rowwise().sum());
      const double excess = amounts.sum() + black + together.dot(rest) - most_;
      const double gain = together.dot(ofBlack) - 1;
      const double more = std::clamp(excess / std::max(gain, kLeastGain), -kMostAtOnce, kMostAtOnce);
      const double now = std::clamp(black + more, leastBlack, mostBlack);
      rest -= ofBlack * (now - black);
      black = now;
      device[black_] = 1 - black;
    }
    const double room =
        step >= kSteps - kLastSteps ? most_ - black - amounts.sum() : static_cast<double>(amounts.size());
    amounts += FindChange(slopes, rest, room, amounts, most);
    for (int ink = 0; ink < amounts.size(); ++ink)
      if (ink != black_) device[ink] = std::clamp(1 - amounts[ink], 0.0, 1.0);
    if (!Print(processes_, device, printed)) return false;
  }
  return true;
}
