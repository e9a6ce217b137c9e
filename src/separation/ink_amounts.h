#pragma once

#include <array>
#include <span>

#include "tqor/inkset.h"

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

// An ink beyond the four, and the two that mix its hue.
struct ExtraInk {
  TQor::InkSetInk ink;
  std::array<TQor::InkSetInk, 2> neighbours;
};
// In the order of their opposites: cyan, magenta and yellow.
inline constexpr std::array<ExtraInk, 3> kExtraInks{{
    {TQor::InkSetInk::Red, {TQor::InkSetInk::Magenta, TQor::InkSetInk::Yellow}},
    {TQor::InkSetInk::Green, {TQor::InkSetInk::Cyan, TQor::InkSetInk::Yellow}},
    {TQor::InkSetInk::Blue, {TQor::InkSetInk::Cyan, TQor::InkSetInk::Magenta}},
}};

// Takes as much black out as the three other channels can grow by the same factor until one is solid.
void RemoveBlackProportionally(std::span<double> amounts, const std::array<int, 3>& channels);
