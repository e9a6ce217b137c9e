#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "separation/ink_objective.h"

// The best inks for colours all over Lab, from which those between them are found.
class InkLattice {
 public:
  using Depths = InkObjective::Depths;
  using Colour = InkObjective::Colour;
  // Of thousands of colours: room for all inks that a press can have would be nearly empty.
  using KeptDepths = Eigen::ArrayXd;

  // Null when the process fails. Takes all cores; what it finds doesn't depend on them.
  static std::unique_ptr<InkLattice> Make(const TXYZ2DevMethod& process, const InkObjective& objective);

  // The inks of the colours around, mixed. Of those that never met only the one that prevails is left.
  struct Start {
    std::vector<int> known;  // the sets of inks, known together, that hold most of them
    bool isInside = true;    // whether all the colours around are printed
    InkObjective::Home home;
  };
  Start FindStart(const Colour& lab) const;

  std::vector<int> WithMostOf(const Depths& depths) const;  // of the sets of inks

  // Of up to three inks and black.
  struct Overprint {
    int known;
    int combination;
    KeptDepths depths;
    Colour lab;
    double cost;
  };
  // The nearest ones of other inks each, from which a search may come to within this of the colour.
  std::vector<const Overprint*> FindOverprintsNear(const Colour& lab, double asNear) const;
  const std::vector<Overprint>& GetOverprints() const { return overprints_; }
  const std::vector<InkObjective::Bounds>& GetBounds() const { return bounds_; }  // of each set of inks

 private:
  struct Point {
    KeptDepths depths{};
    int known = -1;  // as long as there is nothing
    double cost = 0, missed = 0;
    KeptDepths amounts{};  // of these depths, while the lattice is made
  };

  explicit InkLattice(const InkObjective& objective) : objective_(objective) {}
  static std::vector<Overprint> Print(const TXYZ2DevMethod& process, const InkObjective& objective);
  void FindTints(const TXYZ2DevMethod& process);
  void GoToTints(const Colour& lab, InkObjective::Home& home) const;
  void KeepApart(InkObjective::Home& home) const;
  void KeepToThree(Depths& depths) const;
  // Those that an earlier program has found. False when that wasn't one of this lattice.
  bool Take(std::string_view points);
  std::string TellPoints() const;
  std::string TellOverprints() const;
  void Place();
  void Begin();
  void AskNeighbours();
  void Agree();
  void FillOutside();

  Point Solve(int point, int known, const Depths& start) const;

  // The points around a colour, with shares that grow and fall smoothly as it moves.
  struct Share {
    int point;
    double part;
  };
  std::array<Share, 27> FindShares(const Colour& lab) const;
  Colour ColourOf(int point) const;
  int CellOf(const Colour& lab, Colour& way) const;  // its first corner, and how far it is to the last one
  int CornerOf(int cell, int corner) const;
  std::vector<int> NeighboursOf(int point) const;

  const InkObjective& objective_;
  std::vector<InkObjective::Bounds> bounds_;  // of all that are known together
  std::array<int, 3> sizes_{}, strides_{};
  Colour low_, steps_;
  std::vector<Point> points_;
  std::vector<std::vector<Point>> candidates_;  // of each point, while the lattice is made
  std::vector<Overprint> overprints_;           // those of a combination stand together
  std::vector<std::vector<Colour>> tints_;      // of some inks, from the paper to the solid
};
