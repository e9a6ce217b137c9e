#include "devicelink/coverage_limit.h"

#include <Eigen/Dense>
#include <algorithm>

#include "devicelink/link_processes.h"
#include "devicelink/tproc_link_gcr_par.h"

namespace {

constexpr int kMostInks = 64;
using Colour = Eigen::Vector3d;
// Of all inks, on the stack.
using Amounts = Eigen::Matrix<double, Eigen::Dynamic, 1, 0, kMostInks, 1>;
using Slopes = Eigen::Matrix<double, 3, Eigen::Dynamic, 0, 3, kMostInks>;

}  // namespace

// For the amounts that print a colour best, while black gets what the others leave.
class CoverageLimit::Search {
 public:
  Search(const CoverageLimit& limit, std::span<double> device, double mostBlack)
      : limit_(limit), device_(device), mostBlack_(mostBlack) {}

  bool Print(const Amounts& amounts, Colour& lab) {
    Take(amounts);
    return limit_.processes_.PrintedToLab(device_, std::span<double, 3>(lab.data(), 3));
  }

  // Leaves the amounts found in the device values.
  bool Run(const Colour& target, Amounts amounts) {
    constexpr int kMostSteps = 12;
    constexpr double kClose = 0.02;
    double damping = 1;
    Colour printed;
    if (!Print(amounts, printed)) return false;
    for (int step = 0; step < kMostSteps && (target - printed).norm() > kClose; ++step) {
      Slopes slopes;
      if (!FindSlopes(amounts, printed, slopes)) return false;
      if (!Improve(target, slopes, damping, amounts, printed)) break;
    }
    Take(amounts);
    return true;
  }

 private:
  bool FindSlopes(const Amounts& amounts, const Colour& printed, Slopes& slopes) {
    constexpr double kBeside = 0.02;
    slopes.setZero(3, amounts.size());
    for (int ink = 0; ink < amounts.size(); ++ink) {
      if (ink == limit_.black_) continue;
      Amounts beside = amounts;
      beside[ink] += amounts[ink] < 0.5 ? kBeside : -kBeside;
      Colour lab;
      if (!Print(beside, lab)) return false;
      slopes.col(ink) = (lab - printed) / (beside[ink] - amounts[ink]);
    }
    return true;
  }

  // Shorter and shorter steps, until one comes nearer.
  bool Improve(const Colour& target, Slopes& slopes, double& damping, Amounts& amounts, Colour& printed) {
    constexpr double kMostDamping = 1e6, kLeastGain = 0.999;
    const Colour rest = target - printed;
    // Inks that would have to be less than none, or more than solid, stay as they are.
    for (int ink = 0; ink < amounts.size(); ++ink) {
      const double wanted = slopes.col(ink).dot(rest);
      if ((amounts[ink] <= 0 && wanted < 0) || (amounts[ink] >= 1 && wanted > 0)) slopes.col(ink).setZero();
    }
    for (; damping < kMostDamping; damping *= 10) {
      const Eigen::Matrix3d squares = slopes * slopes.transpose() + damping * Eigen::Matrix3d::Identity();
      const Colour weights = squares.ldlt().solve(rest);
      const Amounts next = (amounts + slopes.transpose() * weights).cwiseMax(0).cwiseMin(1);
      Colour found;
      if (!Print(next, found)) return false;
      if (!((target - found).norm() < kLeastGain * rest.norm())) continue;
      amounts = next;
      printed = found;
      damping /= 10;
      return true;
    }
    return false;
  }

  // Uses the whole limit: a colour that needs less with more black would get other inks than its neighbours.
  void Take(const Amounts& amounts) {
    const int black = limit_.black_;
    const double sum = amounts.sum() - (black >= 0 ? amounts[black] : 0);
    const double taken = std::clamp(sum, black >= 0 ? limit_.most_ - mostBlack_ : 0, limit_.most_);
    const double scale = sum > 0 ? taken / sum : 1;
    for (int ink = 0; ink < amounts.size(); ++ink) device_[ink] = std::max(0.0, 1 - scale * amounts[ink]);
    if (black >= 0) device_[black] = 1 - std::clamp(limit_.most_ - sum, 0.0, mostBlack_);
  }

  const CoverageLimit& limit_;
  const std::span<double> device_;
  const double mostBlack_;
};

CoverageLimit::CoverageLimit(const LinkProcesses& processes, double most)
    : processes_(processes),
      most_(most),
      mostBlack_(processes.GetPar().destination->IsCMYMask(processes.GetPar().inkMask)
                     ? 0
                     : 1 - processes.GetPar().gcr->GetMaxK()),
      black_(processes.GetBlackInk()) {}

bool CoverageLimit::Apply(std::span<double> device) const {
  Amounts amounts = 1 - Eigen::Map<const Eigen::ArrayXd>(device.data(), std::ssize(device));
  const double excess = amounts.sum() - most_;
  if (excess <= 0) return true;
  Colour lab;
  if (!processes_.PrintedToLab(device, std::span<double, 3>(lab.data(), 3))) return false;

  // It begins where black has taken the place of some grey, and can still do both, grow and shrink.
  double black = 0, grey = 0;
  if (black_ >= 0) {
    black = std::exchange(amounts[black_], 1);
    const double more = std::max(0.0, mostBlack_ - black) / 2;
    grey = std::clamp(amounts.head<4>().minCoeff(), 0.0, std::min(excess / 2, more));
    amounts.head<4>().array() -= grey;
    amounts[black_] = 0;
  }
  const double others = amounts.sum();
  if (others > 0) amounts *= std::max(0.0, most_ - black - grey) / others;
  return Search(*this, device, std::max(mostBlack_, black)).Run(lab, amounts);
}
