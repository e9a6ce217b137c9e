/*
 * Trades black for an equal amount of each of the three colours, or back, until an ink runs out or
 * becomes solid. Rebalancing first turns black into grey, then shares out the ink of the three
 * colours anew, and last turns their grey into black.
 */
#include "separation/ink_amounts.h"

#include <algorithm>

namespace {

constexpr int kBlack = 3;

void MoveToBlack(std::span<double> amounts, double grey) {
  for (double& amount : amounts.first(kBlack)) amount -= grey;
  amounts[kBlack] += grey;
}

}  // namespace

void ReplaceGreyByBlack(std::span<double> amounts) {
  // Black takes only what still fits: from 0.5, 0.4, 0.3 and black 0.8 it takes 0.2, which leaves
  // 0.3, 0.2, 0.1 and 1.
  MoveToBlack(amounts, std::min(std::ranges::min(amounts.first(kBlack)), 1 - amounts[kBlack]));
}

void ReplaceBlackByGrey(std::span<double> amounts) {
  MoveToBlack(amounts, -std::min(amounts[kBlack], 1 - std::ranges::max(amounts.first(kBlack))));
}

void BalanceTowardsGrey(std::span<double> amounts, double saturation) {
  ReplaceBlackByGrey(amounts);
  const auto [least, middle, most] = SortCMYByAmount(amounts);
  // How far the hue lies from that of a single ink towards that of two. Next to grey there is none.
  constexpr double kLeastColour = 0.01;
  const double mixture = (middle.amount - least.amount) / std::max(most.amount - least.amount, kLeastColour);
  const double ink = least.amount + middle.amount + most.amount;
  const double grey = ink * (1 - saturation) / 3;
  // Dividing by 1 + mixture keeps the total: 0.2, 0.4 and 0.6 at saturation 1 have mixture 0.5 and
  // colour 0.8, and become 0, 0.4 and 0.8. Ink is lost only where the caps at solid apply.
  const double colour = ink * saturation / (1 + mixture);
  amounts[least.channel] = std::min(grey, 1.0);
  amounts[middle.channel] = std::min(grey + colour * mixture, 1.0);
  amounts[most.channel] = std::min(grey + colour, 1.0);
  ReplaceGreyByBlack(amounts);
}

std::array<InkAmount, 3> SortCMYByAmount(std::span<const double> amounts) {
  std::array<InkAmount, 3> sorted{{{0, amounts[0]}, {1, amounts[1]}, {2, amounts[2]}}};
  std::ranges::sort(sorted, {}, &InkAmount::amount);
  return sorted;
}

void RemoveBlackProportionally(std::span<double> amounts, const std::array<int, 3>& channels) {
  constexpr double kLeast = 0.01;
  double most = kLeast;
  for (const int channel : channels) most = std::max(most, amounts[channel]);
  const double black = std::min(1 - most, amounts[kBlack]);
  // The largest channel grows by just the black removed: 0.5 with 0.2 of black is multiplied by
  // 1.4 and reaches 0.7.
  for (const int channel : channels) amounts[channel] *= 1 + black / most;
  amounts[kBlack] -= black;
}
