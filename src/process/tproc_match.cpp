#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <unordered_map>

#include "library/tlibrary.h"
#include "process/tproc.h"

namespace {

using TQor::RenderingIntent;

// The difference when there is no colour at all.
constexpr double kNoMatch = 1e6;

// Of each ink from 0 to 255. For up to 15 inks they take no memory of their own.
using Amounts = std::string;

int AmountOf(const Amounts& amounts, int ink) { return static_cast<unsigned char>(amounts[ink]); }

Amounts AmountsOf(std::span<const double> percents) {
  Amounts amounts(percents.size(), 0);
  std::ranges::transform(percents, amounts.begin(), [](double percent) {
    return static_cast<char>(
        static_cast<unsigned char>(percent > 0 ? std::min(percent, 100.0) / 100 * 255 + 0.5 : 0));
  });
  return amounts;
}

int TotalOf(const Amounts& amounts) {
  int total = 0;
  for (const unsigned char amount : amounts) total += amount;
  return total;
}

struct Found {
  double square;  // of the difference to the target
  Amounts amounts;
};

// Looks for the amounts of ink whose colour is nearest to the target.
class InkSearch {
 public:
  InkSearch(TProc& proc, const TProc::ToXYZPar& par, const TLabSpace& space, ColorIn target,
            const TProc::MatchOptions& options)
      : proc_(proc),
        par_(par),
        space_(space),
        target_(target),
        difference_(options.difference),
        most_(options.limits.maxCoverage > 0 ? options.limits.maxCoverage * 255 / 100 : INT_MAX) {}

  // Of all inks less, where they are too much.
  Found At(Amounts amounts) {
    if (const int total = TotalOf(amounts); total > most_)
      for (char& amount : amounts)
        amount = static_cast<char>(static_cast<unsigned char>(amount) * most_ / total);
    return {Square(amounts), amounts};
  }

  // The nearest colour of a coarse grid over these inks, at most three.
  Found OnGrid(const Amounts& start, std::span<const int> inks) const {
    constexpr std::array kLevels{32, 64, 96, 128, 160, 192, 224};
    std::vector<Amounts> grid{start};
    for (const int ink : inks) {
      std::vector<Amounts> finer;
      for (Amounts& amounts : grid)
        for (const int level : kLevels) {
          amounts[ink] = static_cast<char>(level);
          finer.push_back(amounts);
        }
      grid = std::move(finer);
    }
    std::vector<double> device, xyz(3 * grid.size());
    for (const Amounts& amounts : grid) AddDeviceValues(amounts, device);
    Found best{INFINITY, start};
    if (proc_.ToXYZ(device, xyz, par_) != 0) return best;
    for (std::size_t i = 0; i < grid.size(); ++i)
      if (const double square = SquareOf(std::span(xyz).subspan(3 * i).first<3>());
          square < best.square && TotalOf(grid[i]) <= most_)
        best = {square, grid[i]};
    return best;
  }

  // Goes on by single steps, ink by ink, as long as that leads nearer.
  Found Refine(Found found, std::span<const int> inks) {
    // There is no way down from a difference so large that steps are lost in it, or from none.
    if (!(found.square + 1 > found.square)) return found;
    double before;
    do {
      before = found.square;
      for (const int ink : inks)
        if (!Walk(found, ink, 1)) Walk(found, ink, -1);
    } while (found.square < before);
    return found;
  }

 private:
  bool Walk(Found& found, int ink, int step) {
    for (bool moved = false;; moved = true) {
      const int amount = AmountOf(found.amounts, ink) + step;
      if (amount < 0 || amount > 255) return moved;
      Amounts next = found.amounts;
      next[ink] = static_cast<char>(amount);
      const double square = Square(next);
      if (!(square <= found.square)) return moved;
      found = {square, std::move(next)};
    }
  }

  double Square(const Amounts& amounts) {
    const auto [known, isNew] = known_.try_emplace(amounts, INFINITY);
    if (isNew && TotalOf(amounts) <= most_) {
      std::vector<double> device;
      AddDeviceValues(amounts, device);
      std::array<double, 3> xyz;
      if (proc_.ToXYZOneInit(device, xyz, par_) == 0) known->second = SquareOf(xyz);
    }
    return known->second;
  }

  static void AddDeviceValues(const Amounts& amounts, std::vector<double>& device) {
    for (const unsigned char amount : amounts) device.push_back(1 - amount / 255.0);
  }

  double SquareOf(ColorIn xyz) const {
    std::array<double, 3> lab;
    space_.XYZToLab(xyz, lab);
    TLabSpace::ClampLab(lab);
    return TLabSpace::CalcSquareDeltaEConvertedStatic(target_, lab, difference_);
  }

  TProc& proc_;
  const TProc::ToXYZPar& par_;
  const TLabSpace& space_;
  const ColorIn target_;
  const TQor::DifferenceFunction difference_;
  const int most_;
  std::unordered_map<Amounts, double> known_;
};

// What GetInkOrder says of an ink that has no place among the searched ones.
enum InkCode { kInAddition = 0, kNone = -1, kSolid = -2 };

struct Combination {
  std::vector<int> inks;  // in the order of the search
  int solid = -1;
};

// Nothing for a combination that the options rule out. `start` is empty when the search has none.
std::optional<Combination> Choose(const TProc& proc, std::span<const int> codes,
                                  std::span<const double> start, const TProc::MatchOptions& options) {
  const auto isMasked = [&](int ink) { return !options.limits.Allows(ink); };
  const int count = static_cast<int>(codes.size());
  std::map<int, int> places;
  int solid = -1, inAddition = -1;
  for (int ink = 0; ink < count; ++ink) {
    const int code = codes[ink];
    const bool isNeeded = code > 0 || code == kSolid;
    if (isNeeded && isMasked(ink)) return std::nullopt;
    if (isNeeded && options.cmykPolicy != TQor::CmykPolicy::Off && !proc.IsCmykInk(ink)) return std::nullopt;
    if (!start.empty() && code == kNone && start[ink] > 0) return std::nullopt;
    if (!start.empty() && code == kSolid && start[ink] < 100) return std::nullopt;
    if (code > 0) places[code] = ink;
    if (code == kSolid) solid = ink;
    if (code == kInAddition) inAddition = ink;
  }
  if (count > 4 && places.size() > 3) return std::nullopt;

  Combination chosen{.inks = {}, .solid = solid};
  for (const auto& [place, ink] : places) chosen.inks.push_back(ink);
  if (inAddition >= 0 && !options.withoutBlack && !isMasked(inAddition)) chosen.inks.push_back(inAddition);
  return chosen;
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
    if (!usesOthers) return inks;
  }
  inks = proc.GetInksByLightness();
  if (options.withoutBlack && !inks.empty()) inks.pop_back();
  std::erase_if(inks, [&](int ink) { return !(start[ink] > 0 && start[ink] < 100); });
  return inks;
}

}  // namespace

TProc::Match TProc::FindBestMatch(ColorIn lab, const MatchOptions& asked) {
  Match best{kNoMatch, std::vector<double>(GetNrInks())};
  const ToXYZPar par{.intent = asked.relative ? RenderingIntent::Relative : RenderingIntent::Absolute,
                     .illuminant = GetLibrary()->GetDefaultIlluminant(),
                     .observer = GetLibrary()->GetDefaultObserver(),
                     .geometry = GetLibrary()->GetDefaultGeometry()};
  const auto space = GetLabSpace(par.intent, par.illuminant, par.observer);
  if (!space) return best;
  MatchOptions options = asked;
  options.withoutBlack |= IsCMYMask(asked.limits.mask);
  InkSearch search(*this, par, *space, lab, options);
  const auto keepNearest = [&](const Found& found) {
    const double difference = std::sqrt(found.square);
    if (!(difference < best.difference)) return;
    best.difference = difference;
    for (int ink = 0; ink < GetNrInks(); ++ink) best.inks[ink] = 100 * AmountOf(found.amounts, ink) / 255.0;
  };

  if (!options.start) {
    for (const auto& codes : GetInkOrder()) {
      const auto combination = Choose(*this, codes, {}, options);
      if (!combination) continue;
      Amounts start(GetNrInks(), 0);
      if (combination->solid >= 0) start[combination->solid] = static_cast<char>(255);
      const auto inks =
          std::span(combination->inks).first(std::min<std::size_t>(combination->inks.size(), 3));
      keepNearest(search.Refine(search.OnGrid(start, inks), inks));
    }
    return best;
  }
  const Found start = search.At(AmountsOf(*options.start));
  if (options.searchesFromStart && GetNrInks() > 4)
    for (const auto& codes : GetInkOrder())
      if (const auto combination = Choose(*this, codes, *options.start, options))
        keepNearest(search.Refine(start, combination->inks));
  keepNearest(search.Refine(start, InksToRefine(*this, options)));
  return best;
}

TProc::Match TProc::MatchLabGuess(ColorIn lab, MatchOptions match, FromLabOptions conversion,
                                  const StartFunction& findStart) {
  // The combinations of many inks are those of the whole process.
  bool hasAllInks = !IsPartProc();
  for (int ink = 0; ink < GetNrInks(); ++ink) hasAllInks &= match.limits.Allows(ink);
  if (match.start || (IsICCProc() && GetNrInks() > 4 && hasAllInks)) return FindBestMatch(lab, match);
  conversion.intent = match.relative ? RenderingIntent::Relative : RenderingIntent::Absolute;
  conversion.limits = match.limits;
  if (match.withoutBlack && GetKInk() >= 0) {
    conversion.limits.mask.resize(GetNrInks(), true);
    conversion.limits.mask[GetKInk()] = false;
  }
  conversion.cmykPolicy = match.cmykPolicy;
  conversion.difference = match.difference;
  std::vector<double> start(GetNrInks(), 1.0);
  if (findStart)
    findStart(start, lab);
  else if (FromLab(lab, start, {}, conversion) != 0)
    return FindBestMatch(lab, match);
  for (double& value : start) value = 100 * (1 - value);
  if (IsICCProc() && conversion.prefersProfileTable && GetKInk() >= 0 && start[GetKInk()] == 0)
    match.withoutBlack = true;
  match.start = std::move(start);
  return FindBestMatch(lab, match);
}
