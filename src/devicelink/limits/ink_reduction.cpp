/*
 * Brings amounts of ink from 0 to 255 down to what a press may print. Black that is too much for
 * the inks beside it goes over to the coloured inks first. If the sum is still too high, black
 * replaces equal parts of these, and what remains too much is taken from all inks but black in
 * proportion. The version for floats runs this on each colour that exceeds a limit.
 */
#include "devicelink/limits/ink_reduction.h"

#include <algorithm>
#include <cmath>
#include <numeric>

InkReduction::InkReduction(const TProcLinkPar& par)
    : isPrint_(par.destination->IsPrintProc()),
      most_(par.GetMostInk()),
      inks_(par.destination->GetNrInks()),
      mostOfAll_(most_.GetBytes() > 0 ? most_.GetBytes() : static_cast<int>(255 * inks_)) {
  const int black = par.destination->GetKInk();
  if (!par.destination->HasCmykBlack() || !par.MayPrint(black)) return;
  black_ = black;
  mostBlack_ = static_cast<int>(255 * most_.black);
  if (!par.source->IsUnifiedProc()) mostBlackBesideOthers_ = mostBlack_;
  for (const int ink : par.destination->GetCmykInks()) {
    if (ink == black) continue;
    if (par.MayPrint(ink))
      ofGrey_.push_back(ink);
    else
      printsGrey_ = false;
  }
}

bool InkReduction::ReduceBlack(std::span<int> inks, int sum, int keptBlack) const {
  constexpr double kSolid = 255;
  int& black = inks[black_];
  const int beside = static_cast<int>(kSolid * most_.GetBlackBeside((sum - black) / kSolid));
  const int excess = black - std::max(beside, keptBlack);
  if (excess <= 0) return false;
  black -= excess;
  // Black of 240 where 200 may stand loses 40, and each ink of grey gains 40. The sum can grow by
  // that, so Apply has to add it up again.
  for (const int ink : ofGrey_) inks[ink] = std::min(inks[ink] + excess, 255);
  return true;
}

bool InkReduction::Apply(std::span<int> inks, int most, int keptBlack) const {
  if (!isPrint_) return false;
  int sum = std::reduce(inks.begin(), inks.end());
  const bool isBlackReduced = black_ >= 0 && inks[black_] > mostBlack_ && ReduceBlack(inks, sum, keptBlack);
  if (isBlackReduced) sum = std::reduce(inks.begin(), inks.end());
  const int excess = sum - most;
  if (excess <= 0) return isBlackReduced;
  int none = 0;
  int& black = black_ < 0 ? none : inks[black_];
  // Three inks by one. Grey shows only between the dots of black, which needs as little more: the last paper
  // beside nearly solid black would close otherwise, and each trace of grey make quite another colour.
  const double free = 1 - black / 255.0;
  const int room = std::max(mostBlack_ - black, 0);
  // Each step takes 1 from three inks and adds `free` to black. With black at 102, `free` is 0.6;
  // an excess of 110 needs 46 steps, which take 138 and give 28 back.
  int replaced = printsGrey_ ? static_cast<int>(std::ceil(excess / (3 - free))) : 0;
  // With solid black `free` is 0, the condition fails and nothing is divided by it.
  if (replaced * free > room) replaced = static_cast<int>(room / free);
  for (const int ink : ofGrey_) replaced = std::min(replaced, inks[ink]);
  for (const int ink : ofGrey_) inks[ink] -= replaced;

  // Black is capped at `most`, so the others are scaled only if there are some, and their sum
  // isn't 0 in the division. With `most` 300, black 100 and others of 250, an ink of 100 becomes
  // 80; rounding down keeps the total within the limit.
  const int blackNow = std::min(black + static_cast<int>(std::lround(replaced * free)), most);
  black = 0;
  const int others = std::reduce(inks.begin(), inks.end());
  if (blackNow + others > most)
    for (int& ink : inks) ink = ink * (most - blackNow) / others;
  black = blackNow;
  return true;
}

void InkReduction::Apply(std::span<float> colours) const {
  const bool isLimited = mostOfAll_ < 255 * static_cast<int>(inks_) || mostBlackBesideOthers_ < 255;
  if (!isLimited) return;
  constexpr float kRounding = 0.5;
  const float most = static_cast<float>(mostOfAll_) + kRounding,
              mostBlack = static_cast<float>(mostBlackBesideOthers_) + kRounding;
  std::vector<int> inks(inks_);
  // The length has to be a multiple of the number of inks.
  for (; !colours.empty(); colours = colours.subspan(inks_)) {
    const auto printed = colours.first(inks_);
    // Colours within the limits are left as they are, with their fractions.
    if (std::reduce(printed.begin(), printed.end()) <= most && (black_ < 0 || printed[black_] <= mostBlack))
      continue;
    std::ranges::transform(printed, inks.begin(),
                           [](float ink) { return static_cast<int>(std::lround(ink)); });
    if (Apply(inks, mostOfAll_)) std::ranges::copy(inks, printed.begin());
  }
}
