#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/black/b2a_black_settings.h"
#include "platform/numeric/cluster_group.h"
#include "platform/numeric/tetrad.h"

// What colours are made of: the channels of these inks, of which the last three are -1 where they are missing
// or not to be used.
struct InksOfCloud {
  int cyan, magenta, yellow, black, red, green, blue;
  int count;       // of all channels
  double mostInk;  // that any colour may have, in solids
};

// Ink combinations over a cube of places, and where in the cube a colour lies. Between the places of a grid
// both run evenly.
class InkCube {
 public:
  // Writes how much of each ink a place has, where the others hold 0. Values beyond 0 and 1 count as these,
  // and where there is too much ink in all, black stays and the others become less.
  using Rule = std::function<void(const std::array<double, 3>& place, std::span<double> amounts)>;
  InkCube(const InksOfCloud& inks, int pointsPerSide, const Rule& rule);

  // Device values of all points of the grid, one point after the other.
  std::span<const double> GetDevices() const { return devices_->vertices; }
  // Takes their colours from the beginning of the Labs, and returns the rest. Only then the following may be
  // asked, on any thread.
  std::span<const double> TakeLabs(std::span<const double> labs);

  // The place with the nearest colour, and the Lab difference. Nothing when none is nearer than the limit.
  std::optional<double> Find(std::span<const double, 3> lab, double limit, std::span<double, 3> place) const;
  void GetDevice(std::span<const double, 3> place, std::span<double> device) const;

 private:
  std::unique_ptr<md_tetrad> devices_;
  std::unique_ptr<TClusterGroup> places_;
};

// Lets a rule, whose places begin with the darkness, go on behind its darkest colours, which are solid black
// and two inks at most: cyan, magenta and yellow grow until they are solid, and the other inks go.
InkCube::Rule Deepen(InkCube::Rule rule, const InksOfCloud& inks);

// Cubes that meet at their sides. Each takes the colours between two of cyan, magenta and yellow; where there
// is a red, green or blue ink, that one prints them together with its neighbours.
//
// Black begins where the inks of a colour add up to the start that the settings tell, and makes all the
// darkness from the end on. Before, the other inks do.
std::vector<InkCube> MakeInkGrid(const InksOfCloud& inks, const B2ABlackSettings& black);

// The same colours in shells from paper to the darkest ones: in the light third greys are made without black,
// in the dark one of black alone.
std::vector<InkCube> MakeInkShells(const InksOfCloud& inks);
