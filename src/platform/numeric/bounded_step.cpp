#include "platform/numeric/bounded_step.h"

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
      const double perPrice = 1 / task.bends[ink];
      const double answer = (gain.dot(prices_) - task.prices[ink]) * perPrice;
      free_[count_++] = {gain, perPrice, task.low[ink], task.high[ink], answer, ink};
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
      if (lack.squaredNorm() < kBalanced * kBalanced || round == kMostRounds) break;
      const Prices way = FindWay(lack, isFull);
      Go(way, way.dot(lack));
    }
    prices = prices_;
    Amounts changes = task_.high.head(task_.high.size());  // a copy of all would take all the room of one
    for (const Ink& ink : GetFree()) changes[ink.number] = ink.GetChange();
    return changes;
  }

 private:
  static constexpr double kFull = 1e-6;
  struct Ink {
    Prices gain;      // colour, and room
    double perPrice;  // how much it changes for each
    double low, high;
    double answer;  // whatever the bounds
    int number;

    double GetChange() const { return std::clamp(answer, low, high); }
  };
  std::span<Ink> GetFree() { return std::span(free_).first(count_); }

  // The change of prices that brings all that is lacking, as long as the same inks are free to change. Room
  // has its price only where it is full, and never less than nothing.
  Prices FindWay(const Prices& lack, bool isFull) {
    constexpr double kLeast = 1e-6;  // where no ink is free, nothing tells the price of room
    // By how much what is lacking falls with each price.
    double LL = 1, La = 0, Lb = 0, aa = 1, ab = 0, bb = 1, ofRoom = kLeast;
    Colour withRoom = Colour::Zero();
    for (const Ink& ink : GetFree()) {
      if (!(ink.answer > ink.low && ink.answer < ink.high)) continue;
      const double L = ink.gain[0], a = ink.gain[1], b = ink.gain[2], room = ink.gain[3],
                   byL = L * ink.perPrice, byA = a * ink.perPrice, byB = b * ink.perPrice;
      LL += L * byL, La += L * byA, Lb += L * byB, aa += a * byA, ab += a * byB, bb += b * byB;
      if (isFull) withRoom += room * Colour(byL, byA, byB), ofRoom += room * room * ink.perPrice;
    }
    const double ofLL = aa * bb - ab * ab, ofLa = Lb * ab - La * bb, ofLb = La * ab - Lb * aa,
                 ofAa = LL * bb - Lb * Lb, ofAb = La * Lb - LL * ab, ofBb = LL * aa - La * La,
                 share = 1 / (LL * ofLL + La * ofLa + Lb * ofLb);
    const auto solve = [&](double L, double a, double b) {
      return Colour(share * (ofLL * L + ofLa * a + ofLb * b), share * (ofLa * L + ofAa * a + ofAb * b),
                    share * (ofLb * L + ofAb * a + ofBb * b));
    };
    Colour ofColour = solve(lack[0], lack[1], lack[2]);
    double price = 0;
    if (isFull) {
      const Colour forRoom = solve(withRoom[0], withRoom[1], withRoom[2]);
      price = (lack[3] - withRoom.dot(ofColour)) / (ofRoom - withRoom.dot(forRoom));
      if (prices_[3] == 0 && price < 0) price = 0;
      ofColour -= price * forRoom;
    }
    return {ofColour[0], ofColour[1], ofColour[2], price};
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
    // Mostly no ink leaves its bounds or reaches them.
    bool isStraight = prices_[3] + way[3] >= 0;
    for (int i = 0; i < count_; ++i) {
      const Ink& ink = free_[i];
      const double to = ink.answer + (changes[i] = ink.gain.dot(way) * ink.perPrice);
      isStraight &=
          ((ink.answer <= ink.low) == (to <= ink.low)) & ((ink.answer >= ink.high) == (to >= ink.high));
    }
    if (isStraight) return Take(way, 1, changes);
    std::size_t count = 0;
    double slope = way.head<3>().squaredNorm();
    for (int i = 0; i < count_; ++i) {
      const Ink& ink = free_[i];
      const double change = changes[i], fall = change * change / ink.perPrice;
      if (change == 0) continue;
      const double wayOfChange = 1 / change;
      double from = (ink.low - ink.answer) * wayOfChange, to = (ink.high - ink.answer) * wayOfChange;
      if (from > to) std::swap(from, to);
      if (to <= 0) continue;
      if (from > 0)
        bends[count++] = {from, fall};
      else
        slope += fall;
      bends[count++] = {to, -fall};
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
    Take(way, place, changes);
    if (place >= end) prices_[3] = 0;
  }

  void Take(const Prices& way, double part, const std::array<double, kMostInks>& changes) {
    prices_ += part * way;
    for (int i = 0; i < count_; ++i) free_[i].answer += part * changes[i];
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
