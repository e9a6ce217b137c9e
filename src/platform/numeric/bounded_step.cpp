#include "platform/numeric/bounded_step.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

namespace BoundedStep {

namespace {

// Given the prices of L, a and b, each ink answers for itself. These prices are right where the colour that
// they bring about leaves just what they pay for.
class Market {
 public:
  explicit Market(const Task& task) : task_(task), prices_(task.prices) {}

  // With a price on room, too.
  const Amounts& Find(double priceOfRoom) {
    constexpr int kMostRounds = 40;
    constexpr double kBalanced = 1e-6;
    if (task_.sizes.size() > 0) prices_ = task_.prices + priceOfRoom * task_.sizes;
    Colour excess = Ask(paid_);
    for (int round = 0; round < kMostRounds && excess.norm() > kBalanced; ++round) {
      Eigen::Matrix3d change = Eigen::Matrix3d::Identity();
      for (int ink = 0; ink < changes_.size(); ++ink)
        if (changes_[ink] > task_.low[ink] && changes_[ink] < task_.high[ink])
          change += task_.slopes.col(ink) * task_.slopes.col(ink).transpose() / task_.bends[ink];
      excess = Go(change.inverse() * excess, excess);
    }
    return changes_;
  }

 private:
  // What the colour still lacks beyond what is paid for.
  Colour Ask(const Colour& paid) {
    changes_ = ((task_.slopes.transpose() * paid).array() - prices_) / task_.bends;
    changes_ = changes_.max(task_.low).min(task_.high);
    return task_.rest - paid - task_.slopes * changes_.matrix();
  }

  // As far that way as it leads uphill. The gain falls steadily on the way.
  Colour Go(const Colour& way, const Colour& excess) {
    constexpr int kMostLooks = 20;
    constexpr double kEnough = 0.3;
    const Colour start = paid_;
    const double gain = way.dot(excess);
    double from = 0, gainFrom = gain, to = 1, part = 1;
    Colour found;
    for (int look = 0; look < kMostLooks; ++look) {
      paid_ = start + part * way;
      found = Ask(paid_);
      const double here = way.dot(found);
      if (std::abs(here) <= kEnough * gain || (here > 0 && part == 1)) break;
      if (here > 0) {
        from = part;
        gainFrom = here;
        part = (from + to) / 2;
      } else {
        to = part;
        part = std::lerp(from, to, std::clamp(gainFrom / (gainFrom - here), 0.1, 0.9));
      }
    }
    return found;
  }

  const Task& task_;
  Amounts prices_, changes_;
  Colour paid_ = Colour::Zero();
};

}  // namespace

Amounts Find(const Task& task) {
  constexpr int kMostRounds = 40;
  constexpr double kFull = 1e-6, kDearest = 1e9;
  Market market(task);
  Amounts changes = market.Find(0);
  const auto excessOf = [&](const Amounts& found) { return (found * task.sizes).sum() - task.room; };
  if (task.sizes.size() == 0 || !(excessOf(changes) > 0)) return changes;
  if (excessOf(task.low) >= 0) return task.low;

  // Room gets a price, so that those go which the colour needs least.
  double cheap = 0, tooMuch = excessOf(changes), dear = 1, room = 0;
  for (;; dear *= 4) {
    changes = market.Find(dear);
    room = -excessOf(changes);
    if (room >= 0 || dear > kDearest) break;
    cheap = dear;
    tooMuch = -room;
  }
  if (room < 0) return task.low;
  for (int round = 0; round < kMostRounds && room > kFull; ++round) {
    const double price = std::lerp(cheap, dear, std::clamp(tooMuch / (tooMuch + room), 0.1, 0.9));
    const Amounts& found = market.Find(price);
    const double excess = excessOf(found);
    if (excess > 0) {
      cheap = price;
      tooMuch = excess;
    } else {
      dear = price;
      room = -excess;
      changes = found;
    }
  }
  return changes;
}

}  // namespace BoundedStep
