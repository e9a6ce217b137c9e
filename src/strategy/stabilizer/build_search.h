#pragma once

#include <array>
#include <functional>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "process/tproc.h"

// Of each ink of a process, from 0 for none to 1 for solid.
using InkAmounts = std::vector<double>;

struct InkRange {
  double least = 0, most = 1;

  auto operator<=>(const InkRange&) const = default;
};
using InkRanges = std::vector<InkRange>;

// Nobody sees a smaller colour difference.
inline constexpr double kVisible = 0.1;

// Amounts from device values and back. What nobody can print counts as no ink, or as solid. Amounts are told
// in millionths, so that one at a limit is still there after the way to device values and back.
double ToAmount(double value);
double TotalInk(const InkAmounts& inks);
InkAmounts AmountsOf(std::span<const double> device);
void ToDevice(const InkAmounts& inks, std::span<double> device);

// Finds the inks that come nearest to a colour while they keep rules.
//
// It begins with the wanted inks. Where they break a rule, it goes on with what comes nearest by each way to
// keep that rule, and so on, the most promising first. So the first build that keeps all rules is the best
// one, and the same each time.
class BuildSearch {
 public:
  // One way to keep a rule: this ink in that range, at a price in colour differences.
  struct Way {
    int ink;
    InkRange range;
    double price = 0;
  };
  // Nothing where the amounts keep the rule. Else ways of which every build that keeps it goes one. The
  // ranges are those within which the amounts were found.
  using Rule = std::function<std::optional<std::vector<Way>>(const InkAmounts&, const InkRanges&)>;

  struct Build {
    InkAmounts inks;
    double difference = 0;  // to the colour
    double cost = 0;        // the same, with what it differs from the wanted inks, and prices
  };

  struct Target {
    std::array<double, 3> lab;
    TQor::DifferenceFunction difference{};
    InkAmounts wanted;            // which of many builds of the same colour is taken
    std::vector<double> weights;  // colour differences for a whole ink more or less than wanted
    double mostInk = std::numeric_limits<double>::infinity();  // of all inks together
    const TIlluminant* illuminant = nullptr;                   // in which the colour is seen
  };

  // Every build lies within one of the combinations.
  BuildSearch(TProc& proc, Target target, std::vector<InkRanges> combinations);

  Build At(const InkAmounts& inks);
  // Nothing when none keeps the rules at that cost.
  std::optional<Build> Find(std::span<const Rule> rules,
                            double mostCost = std::numeric_limits<double>::infinity());

 private:
  // For each of any number of amounts, one after the other.
  std::vector<double> Labs(std::span<const double> inks);
  double SquareDifference(const double* lab) const;
  double SquareCost(const double* inks, const double* lab) const;

  // What lies nearest within the ranges and the most ink, where both can be kept.
  InkAmounts Clamp(InkAmounts inks, const InkRanges& ranges) const;
  const Build& Nearest(const InkRanges& ranges, const InkAmounts& start);
  InkAmounts NearestOnGrid(const InkRanges& ranges);
  Build Descend(const InkRanges& ranges, const InkAmounts& start);

  struct Place {
    InkAmounts inks;
    std::vector<double> lab;
    double squareCost;
  };
  struct Model;
  Place PlaceAt(InkAmounts inks);
  Model ModelAt(const Place& place, const InkRanges& ranges);

  TProc& proc_;
  const TProc::ToXYZPar par_;
  const Target target_;
  const std::vector<InkRanges> combinations_;
  std::map<InkRanges, Build> known_;  // shared by all searches for the colour
};
