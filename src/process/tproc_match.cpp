/*
 * Searches for the ink amounts that print nearest to a Lab colour. MatchLabGuess finds amounts to
 * begin with, from a callback or by FromLab, and hands them to FindBestMatch, which calls it in
 * turn when it is given none. FindBestMatch then refines groups of inks from that start and keeps
 * the nearest result. Amounts are percentages in the options and the result, but device values
 * during the search, where 1 is no ink and 0 is full ink.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tproc.h"
#include "separation/ink_refinement.h"

namespace {

using TQor::RenderingIntent;

// The difference when there is no colour at all.
constexpr double kNoMatch = 1e6;
// More inks than that can't be refined together.
constexpr std::size_t kMostAtOnce = 4;

// What GetInkOrder says of an ink that has no place among the searched ones.
enum InkCode { kInAddition = 0, kNone = -1, kSolid = -2 };

// The inks of a combination that may change when the search begins with given amounts, black last. Nothing
// where these or the options rule it out.
std::optional<std::vector<int>> Choose(const TProc& proc, std::span<const int> codes,
                                       const TProc::MatchOptions& options) {
  const auto& start = *options.start;
  // Sorted by code, so the inks come out in the order of their places whatever their order in the
  // process.
  std::map<int, int> places;
  int inAddition = -1;
  for (int ink = 0; ink < std::ssize(codes); ++ink) {
    const int code = codes[ink];
    const bool isNeeded = code > 0 || code == kSolid;
    if (isNeeded && !options.limits.Allows(ink)) return std::nullopt;
    if (isNeeded && options.cmykPolicy != TQor::CmykPolicy::Off && !proc.IsCmykInk(ink)) return std::nullopt;
    // The start must fit the combination: an ink that it leaves out has to begin at 0 and a solid
    // one at 100, as neither will be changed.
    if ((code == kNone && start[ink] > 0) || (code == kSolid && start[ink] < 100)) return std::nullopt;
    if (code > 0) places[code] = ink;
    if (code == kInAddition) inAddition = ink;
  }
  // Three at most, so that with the additional ink there are never more than four.
  if (places.size() > 3) return std::nullopt;

  std::vector<int> inks;
  for (const auto& [place, ink] : places) inks.push_back(ink);
  // Goes last, where the refinement looks for black. Codes 2, 0, 1, -1, 3 give the inks 2, 0, 4
  // and then 1.
  if (inAddition >= 0 && !options.withoutBlack && options.limits.Allows(inAddition))
    inks.push_back(inAddition);
  return inks;
}

// The inks that may change when the search begins with given amounts.
std::vector<int> InksToRefine(TProc& proc, const TProc::MatchOptions& options) {
  const auto& start = *options.start;
  std::vector<int> inks;
  if (options.cmykPolicy != TQor::CmykPolicy::Off) {
    const auto cmyk = proc.GetCmykInks();
    bool usesOthers = false;
    for (int ink = 0; ink < proc.GetNrInks(); ++ink) {
      const bool isOneOfThem = std::ranges::count(cmyk, ink) > 0;
      usesOthers |= !isOneOfThem && start[ink] > 0;
      if (isOneOfThem && options.limits.Allows(ink) && !(options.withoutBlack && ink == cmyk.back()))
        inks.push_back(ink);
    }
    // A start that already uses other inks can't be refined with the CMYK inks alone; the list is
    // then built anew below.
    if (!usesOthers) return inks;
  }
  inks = proc.GetInksByLightness();
  // Must happen before the filter. Afterwards the last entry could be a different ink.
  if (options.withoutBlack && !inks.empty()) inks.pop_back();
  // Inks at 0 or 100 percent stay where they are; only partial amounts are refined.
  std::erase_if(inks, [&](int ink) { return !(start[ink] > 0 && start[ink] < 100); });
  // Hosts know builds of more inks: the least of them stay as they are.
  while (inks.size() > kMostAtOnce)
    inks.erase(std::ranges::min_element(inks, {}, [&](int ink) { return start[ink]; }));
  return inks;
}

}  // namespace

TProc::Match TProc::FindBestMatch(ColorIn lab, const MatchOptions& asked) {
  // The two methods call each other, but not endlessly: MatchLabGuess comes back with a start or
  // gives up.
  if (!asked.start) return MatchLabGuess(lab, asked, {});
  // What the caller gets when nothing can be computed: no ink, and a difference that any real
  // match beats.
  Match best{kNoMatch, std::vector<double>(GetNrInks())};
  const ToXYZPar par{.intent = asked.relative ? RenderingIntent::Relative : RenderingIntent::Absolute,
                     .illuminant = asked.illuminant};
  const auto space = GetLabSpace(par.intent, par.illuminant, par.observer);
  if (!space) return best;
  MatchOptions options = asked;
  options.withoutBlack |= IsCMYMask(asked.limits.mask);
  // As far from the colour as the formula says, in the direction in which it lies. Then the search for the
  // smallest distance finds what the formula calls nearest.
  const auto print = [&](std::span<const double> device, ColorOut printed) {
    if (ToXYZOneInit(device, printed, par) != 0) return false;
    space->XYZToLab(printed, printed);
    TLabSpace::ClampLab(printed);
    const double distance = vect_distance(printed.data(), lab.data(), lab.size()),
                 difference =
                     std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(lab, printed, options.difference));
    // With a distance of 10 and a difference of 4, a point at a = 10 moves to a = 4 when the
    // target has a = 0 and agrees otherwise. At distance 0 there is no direction, and the division
    // must not happen.
    if (distance > 0)
      for (int i = 0; i < 3; ++i) printed[i] = lab[i] + (printed[i] - lab[i]) * difference / distance;
    return true;
  };
  const auto keepNearest = [&](std::span<const double> device) {
    std::array<double, 3> printed;
    if (!print(device, printed)) return;
    const double difference = vect_distance(printed.data(), lab.data(), lab.size());
    // Written as a negation so that a difference that is not a number is turned down too. Of equal
    // results the earlier one stays.
    if (!(difference < best.difference)) return;
    best.difference = difference;
    std::ranges::transform(device, best.inks.begin(), [](double value) { return 100 * (1 - value); });
  };

  const double most =
      options.limits.maxCoverage > 0 ? options.limits.maxCoverage : std::numeric_limits<double>::infinity();
  double total = 0;
  // Clamps the amounts in the options themselves, since Choose and InksToRefine compare them with
  // 0 and 100.
  for (double& percent : *options.start) total += percent = percent > 0 ? std::min(percent, 100.0) : 0;
  std::vector<double> start;
  // Amounts above the coverage limit shrink by a common factor: 400 percent under a limit of 300
  // is scaled by 0.75, so full ink becomes the device value 0.25.
  for (const double percent : *options.start)
    start.push_back(1 - percent / 100 * (total > most ? most / total : 1));
  const auto refine = [&](std::span<const int> inks) {
    // Each group begins from the same start, not from the result of the group before.
    std::vector<double> device = start;
    const bool hasBlack = inks.size() > 3 && inks.back() == GetKInk();
    if (!inks.empty())
      RefineInksOf(inks, print, lab, device, hasBlack ? std::optional(1 - start[inks.back()]) : std::nullopt,
                   {.sum = most / 100});
    keepNearest(device);
  };
  // The start competes as well, so a refinement that ends farther away is not taken.
  keepNearest(start);
  if (options.searchesFromStart && GetNrInks() > 4)
    for (const auto& codes : GetInkOrder())
      if (const auto inks = Choose(*this, codes, options)) refine(*inks);
  refine(InksToRefine(*this, options));
  return best;
}

TProc::Match TProc::MatchLabGuess(ColorIn lab, MatchOptions match, FromLabOptions conversion,
                                  const StartFunction& findStart) {
  // Fixed once for both steps, so that the start is found under the same light as the match.
  if (!conversion.illuminant) conversion.illuminant = ResolveIlluminant(nullptr);
  match.illuminant = conversion.illuminant;
  if (match.start) return FindBestMatch(lab, match);
  conversion.intent = match.relative ? RenderingIntent::Relative : RenderingIntent::Absolute;
  conversion.limits = match.limits;
  if (match.withoutBlack && GetKInk() >= 0) {
    // The mask may be shorter than the number of inks; the added entries allow their inks.
    conversion.limits.mask.resize(GetNrInks(), true);
    conversion.limits.mask[GetKInk()] = false;
  }
  conversion.cmykPolicy = match.cmykPolicy;
  conversion.difference = match.difference;
  std::vector<double> start(GetNrInks(), 1.0);
  if (findStart)
    findStart(start, lab);
  else if (FromLab(lab, start, {}, conversion) != 0)
    return {kNoMatch, std::vector<double>(GetNrInks())};
  for (double& value : start) value = 100 * (1 - value);
  // A profile table that gave no black is respected: the refinement may not bring it in.
  if (IsICCProc() && conversion.prefersProfileTable && GetKInk() >= 0 && start[GetKInk()] == 0)
    match.withoutBlack = true;
  // Without this, FindBestMatch would call back here again and again.
  match.start = std::move(start);
  return FindBestMatch(lab, match);
}
