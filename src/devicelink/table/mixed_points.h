#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "devicelink/table/link_press.h"

// Points of a table of which some pairs are mixed, with the inks of one after the other.
class MixedPoints {
 public:
  // Pairs that differ by no more than `jump` of each ink are left alone.
  using Pairs = std::span<const std::pair<int, int>>;
  MixedPoints(LinkPress& press, std::span<std::uint8_t> points, Pairs pairs, int jump);

  // A point that keeps its inks.
  void Settle(int point) { isSettled_[point] = true; }

  // Where mixtures miss the colours between by a lot, all points are printed with the inks of one of these,
  // if they reach the colours better: plates jump around them then, and colours don't. False when the link
  // fails.
  bool KeepColours(std::span<const int> starts);

 private:
  using Lab = LinkPress::Lab;
  using Inks = std::span<std::uint8_t>;

  Inks At(Inks points, int point) const { return points.subspan(point * press_.Inks(), press_.Inks()); }
  // Null when the link fails.
  const Lab* FindColour(int point);
  // By how much mixtures miss the colours between, and points their own. They look no further when that is
  // `enough`. Nothing when the link fails.
  std::optional<double> FindMostOff(Inks points, double enough);
  std::optional<double> UseInksOf(int start, Inks points, double enough);

  LinkPress& press_;
  const Inks points_;
  const Pairs pairs_;
  const int jump_;
  std::vector<bool> isSettled_;
  std::vector<std::optional<Lab>> colours_;  // as far as they were needed
};
