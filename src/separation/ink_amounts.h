#pragma once

#include <array>
#include <span>

// Trading black for the grey of the three colours, on ink amounts: 0 for no ink and 1 for solid, with cyan,
// magenta, yellow and black first. Further inks stay as they are.

// As much as the inks hold.
void ReplaceGreyByBlack(std::span<double> amounts);
void ReplaceBlackByGrey(std::span<double> amounts);

// Gives the colours the same ink in all but another saturation, from 0 for grey to 1 for two inks alone, and
// puts black in the place of their grey.
void BalanceTowardsGrey(std::span<double> amounts, double saturation);

struct InkAmount {
  int channel;
  double amount;
};
std::array<InkAmount, 3> SortCMYByAmount(std::span<const double> amounts);  // the least first

// Takes as much black out as the three other channels can grow by the same factor until one is solid.
void RemoveBlackProportionally(std::span<double> amounts, const std::array<int, 3>& channels);
