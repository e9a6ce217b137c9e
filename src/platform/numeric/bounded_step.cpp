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
  Market(const Task& task, const Prices& prices)
      : task_(task),
        isLimited_(task.sizes.size() > 0 && std::isfinite(task.room)),
        wanted_(task.rest[0], task.rest[1], task.rest[2], isLimited_ ? kFull - task.room : 0),
        prices_(prices) {
    if (!isLimited_) prices_[3] = 0;
    // Inks that can't change only take their part.
    const int inks = static_cast<int>(task.low.size());
    for (int ink = 0; ink < inks; ++ink) {
      Prices gain;
      gain << task.slopes.col(ink), isLimited_ ? -task.sizes[ink] : 0;
      if (!(task.low[ink] < task.high[ink])) {
        wanted_ -= gain * task.high[ink];
        continue;
      }
      const double answer = (gain.dot(prices_) - task.prices[ink]) / task.bends[ink];
      free_[count_++] = {gain, task.bends[ink], task.low[ink], task.high[ink], answer, ink};
    }
  }

  Amounts Find(Prices& prices) {
    constexpr int kMostRounds = 60;
    constexpr double kBalanced = 1e-6;
    for (int round = 0;; ++round) {
      Prices lack = wanted_;
      for (const Ink& ink : GetFree()) lack -= ink.gain * ink.GetChange();
      lack.head<3>() -= prices_.head<3>();
      const bool isFull = isLimited_ && (prices_[3] > 0 || lack[3] > 0);
      if (!isFull || std::abs(lack[3]) < kFull) lack[3] = 0;
      if (lack.norm() < kBalanced || round == kMostRounds) break;
      Prices way = FindResponse(isFull).inverse() * lack;
      if (prices_[3] == 0 && way[3] < 0) {
        lack[3] = 0;
        way = FindResponse(false).inverse() * lack;
      }
      Go(way, way.dot(lack));
    }
    prices = prices_;
    Amounts changes = task_.high;
    for (const Ink& ink : GetFree()) changes[ink.number] = ink.GetChange();
    return changes;
  }

 private:
  static constexpr double kFull = 1e-6;
  struct Ink {
    Prices gain;  // colour, and room
    double bend, low, high;
    double answer;  // whatever the bounds
    int number;

    double GetChange() const { return std::clamp(answer, low, high); }
  };
  std::span<Ink> GetFree() { return std::span(free_).first(count_); }

  // By how much what is lacking falls with each price, as long as the same inks are free to change. Room has
  // its price only where it is full.
  Eigen::Matrix4d FindResponse(bool isFull) {
    constexpr double kLeast = 1e-6;  // where no ink is free, nothing tells the price of room
    Eigen::Matrix4d response = Prices(1, 1, 1, kLeast).asDiagonal();
    for (const Ink& ink : GetFree())
      if (ink.answer > ink.low && ink.answer < ink.high)
        response += ink.gain * (ink.gain / ink.bend).transpose();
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
    std::array<double, kMostInks> changes;
    std::size_t count = 0;
    double slope = way.head<3>().squaredNorm();
    for (int i = 0; i < count_; ++i) {
      const Ink& ink = free_[i];
      const double ofInk = ink.gain.dot(way), change = changes[i] = ofInk / ink.bend;
      if (change == 0) continue;
      const double wayOfChange = 1 / change;
      double from = (ink.low - ink.answer) * wayOfChange, to = (ink.high - ink.answer) * wayOfChange;
      if (from > to) std::swap(from, to);
      if (to <= 0) continue;
      if (from > 0)
        bends[count++] = {from, ofInk * change};
      else
        slope += ofInk * change;
      bends[count++] = {to, -ofInk * change};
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
    for (int i = 0; i < count_; ++i) free_[i].answer += place * changes[i];
  }

  const Task& task_;
  const bool isLimited_;
  Prices wanted_, prices_;
  std::array<Ink, kMostInks> free_;
  int count_ = 0;
};

}  // namespace

Amounts Find(const Task& task) {
  Prices prices = Prices::Zero();
  return Find(task, prices);
}

Amounts Find(const Task& task, Prices& prices) {
  if (task.sizes.size() > 0) {
    const Amounts least = (task.sizes > 0).select(task.low, task.high);
    if ((least * task.sizes).sum() >= task.room) return least;
  }
  return Market(task, prices).Find(prices);
}

}  // namespace BoundedStep
