#include "platform/numeric/bounded_step.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <utility>

namespace BoundedStep {

namespace {

// Given the prices of L, a and b, and of room, each ink answers for itself. These prices are right where the
// colour that they bring about leaves just what they pay for, and the inks take no more room than there is.
class Market {
 public:
  explicit Market(const Task& task)
      : task_(task),
        isLimited_(task.sizes.size() > 0 && std::isfinite(task.room)),
        gains_(4, task.low.size()),
        wanted_(task.rest[0], task.rest[1], task.rest[2], 0) {
    gains_.topRows<3>() = task.slopes;
    gains_.row(3).setZero();
    if (!isLimited_) return;
    gains_.row(3) = -task.sizes;
    wanted_[3] = kFull - task.room;
  }

  Amounts Find() {
    constexpr int kMostRounds = 60;
    constexpr double kBalanced = 1e-6;
    answers_ = -task_.prices / task_.bends;
    for (int round = 0;; ++round) {
      const Amounts changes = answers_.max(task_.low).min(task_.high);
      Prices lack = wanted_ - gains_ * changes.matrix();
      lack.head<3>() -= prices_.head<3>();
      const bool isFull = isLimited_ && (prices_[3] > 0 || lack[3] > 0);
      if (!isFull || std::abs(lack[3]) < kFull) lack[3] = 0;
      if (lack.norm() < kBalanced || round == kMostRounds) return changes;
      Prices way = FindResponse(isFull).inverse() * lack;
      if (prices_[3] == 0 && way[3] < 0) {
        lack[3] = 0;
        way = FindResponse(false).inverse() * lack;
      }
      Go(way, way.dot(lack));
    }
  }

 private:
  using Prices = Eigen::Vector4d;
  static constexpr double kFull = 1e-6;

  // By how much what is lacking falls with each price, as long as the same inks are free to change. Room has
  // its price only where it is full.
  Eigen::Matrix4d FindResponse(bool isFull) const {
    constexpr double kLeast = 1e-6;  // where no ink is free, nothing tells the price of room
    Eigen::Matrix4d response = Prices(1, 1, 1, kLeast).asDiagonal();
    for (int ink = 0; ink < answers_.size(); ++ink)
      if (answers_[ink] > task_.low[ink] && answers_[ink] < task_.high[ink])
        response += gains_.col(ink) * (gains_.col(ink).transpose() / task_.bends[ink]);
    if (isFull) return response;
    response.row(3).setZero();
    response.col(3).setZero();
    response(3, 3) = 1;
    return response;
  }

  // As far as it leads uphill. The gain falls steadily on the way, and faster or slower from where inks leave
  // their bounds or reach them.
  void Go(const Prices& way, double gain) {
    constexpr double kWall = 1e300, kFlat = 1e-30;
    struct Bend {
      double place, slope;
    };
    std::array<Bend, 2 * kMostInks + 1> bends;
    std::size_t count = 0;
    double slope = way.head<3>().squaredNorm();
    const Amounts ofInks = (gains_.transpose() * way).array(), changes = ofInks / task_.bends;
    for (int ink = 0; ink < changes.size(); ++ink) {
      if (changes[ink] == 0) continue;
      const double ofInk = ofInks[ink] * changes[ink], wayOfChange = 1 / changes[ink];
      double from = (task_.low[ink] - answers_[ink]) * wayOfChange,
             to = (task_.high[ink] - answers_[ink]) * wayOfChange;
      if (from > to) std::swap(from, to);
      if (to <= 0) continue;
      if (from > 0)
        bends[count++] = {from, ofInk};
      else
        slope += ofInk;
      bends[count++] = {to, -ofInk};
    }
    // Room costs no less than nothing.
    const double end = way[3] < 0 ? -prices_[3] / way[3] : kWall;
    bends[count++] = {end, kWall};

    double place = 0;
    while (count > 0) {
      const auto next = std::ranges::min_element(std::span(bends).first(count), {}, &Bend::place);
      const double loss = slope * (next->place - place);
      if (gain <= loss) break;
      gain -= loss;
      place = next->place;
      slope += next->slope;
      *next = bends[--count];
    }
    place += gain / std::max(slope, kFlat);
    prices_ += place * way;
    if (place >= end) prices_[3] = 0;
    answers_ += place * changes;
  }

  const Task& task_;
  const bool isLimited_;
  Eigen::Matrix<double, 4, Eigen::Dynamic, 0, 4, kMostInks> gains_;  // of each ink: colour, and room
  Prices wanted_, prices_ = Prices::Zero();
  Amounts answers_;  // whatever the bounds
};

}  // namespace

Amounts Find(const Task& task) {
  if (task.sizes.size() > 0) {
    const Amounts least = (task.sizes > 0).select(task.low, task.high);
    if ((least * task.sizes).sum() >= task.room) return least;
  }
  return Market(task).Find();
}

}  // namespace BoundedStep
