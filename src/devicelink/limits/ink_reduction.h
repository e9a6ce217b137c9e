#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "devicelink/tproc_link_par.h"

// Takes ink away where several tables together print too much of it. For bytes of images, and fast; single
// colours have LimitedInks. What is no print stays as it is.
class InkReduction {
 public:
  explicit InkReduction(const TProcLinkPar& par);

  // Amounts of all inks of the destination, from 0 to 255, and the most that they may be together. Black
  // takes the place of grey, and what is still too much the other inks lose alike. Where there is too much
  // black, grey takes its place, except for what is kept. False when there is no need.
  bool Apply(std::span<int> inks, int most, int keptBlack = 0) const;
  // The same for what a table mixes for any number of colours, up to the most ink of the link.
  void Apply(std::span<float> colours) const;

 private:
  bool ReduceBlack(std::span<int> inks, int sum, int keptBlack) const;

  const bool isPrint_;
  const MostInk most_;
  const std::size_t inks_;
  const int mostOfAll_;
  int black_ = -1, mostBlack_ = 0;
  int mostBlackBesideOthers_ = 255;  // under spot inks, black can be that of a page without others
  std::vector<int> ofGrey_{};        // cyan, magenta and yellow, as far as they may print
  bool printsGrey_ = true;           // with all of them, which black can replace
};
