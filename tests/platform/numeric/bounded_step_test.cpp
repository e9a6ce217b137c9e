/*
 * Tests BoundedStep::Find without a second solver: for 3000 random tasks it moves a little of one
 * ink, or from one ink to another, and no permitted move may lower the cost that CostOf computes.
 * Tasks vary in whether room is limited and whether an ink gives room back.
 */
#include "platform/numeric/bounded_step.h"

#include <gtest/gtest.h>

#include <random>

namespace {

using BoundedStep::Amounts;

double CostOf(const BoundedStep::Task& task, const Amounts& changes) {
  return (task.rest - task.slopes * changes.matrix()).squaredNorm() / 2 +
         (changes * (task.prices + task.bends * changes / 2)).sum();
}

}  // namespace

// No ink, and no exchange of one for another, makes it better. Two of the inks are nearly the same, and one
// may make room for the others.
TEST(BoundedStep, IsTheBestThatBoundsAndRoomAllow) {
  constexpr int kInks = 7;
  constexpr double kSmall = 1e-3, kSame = 1e-6;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> any(-1, 1);
  const auto roll = [&](double middle, double reach) {
    return Amounts(Amounts::NullaryExpr(kInks, [&] { return middle + reach * any(random); }));
  };
  BoundedStep::Prices worth = BoundedStep::Prices::Zero();  // in the task before
  for (int i = 0; i < 3000; ++i) {
    // Every low is at most 0 and every high at least 0, and a room set below is not negative, so
    // changing nothing is allowed. The bends stay above 0, from 0.05 to 1.95, which gives the cost
    // a single lowest point.
    BoundedStep::Task task{
        .slopes = BoundedStep::Slopes::NullaryExpr(3, kInks, [&] { return 40 * any(random); }),
        .rest = BoundedStep::Colour::NullaryExpr([&] { return 20 * any(random); }),
        .prices = roll(0, 2),
        .bends = roll(1, 0.95),
        .low = roll(-0.5, 0.5),
        .high = roll(0.5, 0.5),
        .sizes = Amounts::Ones(kInks)};
    task.slopes.col(1) = task.slopes.col(0) * 1.01;
    if (i % 2) task.room = 0.5 * (any(random) + 1);
    if (i % 4 == 1) {
      // More of the last ink now makes room. The others can hardly be lowered, so they depend on
      // it.
      task.sizes[kInks - 1] = -1;
      task.low.head(kInks - 1) /= 10;
    }
    const auto roomOf = [&](const Amounts& changes) { return (changes * task.sizes).sum(); };
    const Amounts best = BoundedStep::Find(task);
    // With one lowest point, the second argument must not lead to another answer.
    EXPECT_LT((BoundedStep::Find(task, worth) - best).abs().maxCoeff(), kSmall / 10) << i;
    ASSERT_TRUE((best >= task.low).all() && (best <= task.high).all()) << i;
    ASSERT_LE(roomOf(best), task.room + kSame) << i;
    for (int more = 0; more < kInks; ++more)
      for (int less = -1; less < kInks; ++less) {
        Amounts other = best;
        other[more] += kSmall;
        if (less >= 0) other[less] -= kSmall;
        if ((other > task.high).any() || (other < task.low).any() || roomOf(other) > task.room) continue;
        EXPECT_GE(CostOf(task, other), CostOf(task, best) - kSame) << i << ' ' << more << ' ' << less;
      }
    for (int less = 0; less < kInks; ++less) {
      Amounts other = best;
      other[less] -= kSmall;
      if (other[less] >= task.low[less] && roomOf(other) <= task.room) {
        EXPECT_GE(CostOf(task, other), CostOf(task, best) - kSame) << i << ' ' << less;
      }
    }
  }
}
