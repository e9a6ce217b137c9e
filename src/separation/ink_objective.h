#pragma once

#include <limits>
#include <span>
#include <vector>

#include "platform/numeric/bounded_step.h"

class TXYZ2DevMethod;

// Tells for any inks how good they are for a colour, and finds better ones: near to the colour, of few inks
// and little of them.
//
// Inks are counted as depths, the logarithm of the light that they take away. Those of inks that are printed
// over each other nearly add, so that there are no two ways to the best inks.
class InkObjective {
 public:
  using Depths = BoundedStep::Amounts;
  using Colour = BoundedStep::Colour;

  // Without a black ink it is -1.
  InkObjective(const TXYZ2DevMethod& process, int black);

  // An amount of black that is wanted for a colour, and how much that counts.
  struct Black {
    double wanted, pull;
  };
  // Black costs nothing, but its dots show in light clean colours. The cleaner these are, the less they get.
  Black UsualBlack(const Colour& lab) const;

  // The depths that inks may have.
  struct Bounds {
    Depths low, high;
    // Of all together, 1 for a solid: what there may be, and beyond what each bit more is dearer.
    double mostInk, usualInk;
  };
  // Of those that are known to print together, by their number in the process.
  Bounds BoundsOf(int known) const;

  // The inks of similar colours, and how firmly each is held near to them: 1 or more.
  struct Home {
    Depths depths, hold;
    // Whether staying near to them is worth a small difference that more steps could close.
    bool isPreferred = false;
  };
  struct Wish {
    Colour lab;
    const Bounds& bounds;
    Black black;
    const Home* home = nullptr;                          // without any
    Eigen::Matrix3d view = Eigen::Matrix3d::Identity();  // what counts of a difference in L, a and b
    // The search ends early, without an answer, where it clearly can't come that near.
    double asNear = std::numeric_limits<double>::infinity();
  };
  struct Found {
    Depths depths;
    double cost;         // infinite when the process fails
    double missed;       // the Lab difference that remains
    bool isEnd = false;  // whether more steps from there change nothing
  };
  // The best inks that a few steps lead to.
  Found Descend(const Wish& wish, const Depths& start) const;

  int GetBlack() const { return black_; }
  double CostOfInks(const Depths& depths, const Black& black) const;
  double AmountOf(int ink, double depth) const;
  double DepthOf(int ink, double amount) const;
  double SumOf(const Depths& depths) const;             // of the amounts
  bool Print(const Depths& depths, Colour& lab) const;  // false when the process fails

 private:
  struct Place;
  void ToDevice(Place& place, std::span<double> device) const;
  bool Print(Place& place) const;
  bool PrintWithSlopes(Place& place, const Bounds& bounds, const Depths& change) const;

  Depths PricesFor(const Home* home) const;
  double CostOfInks(const Depths& depths, double ofBlack, const Black& black, const Depths& prices) const;
  double CostOf(const Wish& wish, const Depths& prices, const Place& place) const;
  double SizeAt(const Place& place, int ink) const;
  BoundedStep::Task StepFrom(const Place& place, const Wish& wish, const Depths& prices,
                             double damping) const;
  void Close(const Wish& wish, Place& place) const;

  void KeepWithin(const Bounds& bounds, Depths& depths) const;

  const TXYZ2DevMethod& process_;
  const int black_;
  const bool isOnDarkPaper_;
  Depths taken_;   // the part of the light that each solid takes away where it takes most
  Depths solids_;  // their depths
  Depths prices_;
  std::vector<bool> isUsed_{};  // by ink
};
