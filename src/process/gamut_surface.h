#pragma once

#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "process/tproc.h"
#include "tqor/inkset.h"

// Triangles that cover the colours of a process, by the device values of their corners. All inks have the
// same levels. They are told by their place: cyan, magenta, yellow, black and others, wherever they stand on
// the press. Corners run against the clock seen from outside, for pairs in the order of their hues.
class GamutSurface {
 public:
  using Pair = std::array<int, 2>;  // of inks

  // The channel for each place.
  GamutSurface(std::vector<int> channels, int levels)
      : channels_(std::move(channels)), inks_(static_cast<int>(channels_.size())), last_(levels - 1) {}

  // All mixtures of a pair, on top of solids.
  void AddFace(Pair pair, const std::vector<int>& solids = {});
  // Where one ink of a pair is solid, down to the solid black.
  void AddStrips(Pair pair);
  // From there to where so many inks, from the first one on, are solid.
  void AddFans(Pair pair, int solidInks);
  // Takes out the triangles at whose corners inks print that the process doesn't know together.
  void RemoveUnknown(TProc& proc);

  // As TProc::GetGamutData answers it.
  std::optional<int> ToLab(TProc& proc, const TProc::ToXYZPar& par, std::vector<double>* vertices) const;

 private:
  // The levels of two inks at each corner, from 0 for none to the last for a solid.
  using Triangle = std::array<std::array<int, 2>, 3>;
  static Triangle Turned(const Triangle& triangle) { return {triangle[1], triangle[0], triangle[2]}; }
  void Add(const Triangle& triangle, Pair varied, const std::vector<int>& solids);

  std::vector<int> channels_;
  int inks_, last_;
  std::vector<double> corners_;  // in the order of the press
};

// The surface of a process that prints any mixture of its inks: three colours, then black and up to three
// others. Others than the standard ones stay out of it. Where black is solid it is closed by whole
// faces, or by fans that lead straight to the darkest colour: of all inks, or of the first four.
//
// A mask that is not empty tells for each ink whether it may print. It counts for black and the extra inks.
enum class DarkEnd { faces, fans, fansOfFirstFour };
GamutSurface MakeGamutSurface(TProc& proc, int levels, DarkEnd darkEnd,
                              const std::vector<bool>& inkMask = {});

// What each ink is, orange as red and violet as blue; empty for a set of inks without a name.
std::vector<TQor::InkSetInk> GetStandardInks(const TProc& proc);
// How the inks of a press differ from those of a set with so many, as in "Cartons lacks Green". Empty when
// they are the same in any order, and for any inks up to four.
std::string TellOtherInks(const TProc& press, int inks, TQor::InkSet set);
