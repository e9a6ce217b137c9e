/*
 * Finds, for the clean colours of a link, which amounts of their own inks come nearest to what the
 * link prints, and blends these in around such colours. Make prints a grid over each group of one
 * or two inks and has Search fill a second grid with the clean amounts. Apply later reads both
 * grids between their places and moves a printed colour by the difference, weighted by ShareOf.
 * Pairs stand before singles, and what one group takes of a colour is no longer there for the
 * next. PrintBySample and WithCleanColours connect this to functions that convert single colours.
 */
#include "devicelink/limits/color_cleaner.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "devicelink/tproc_link_par.h"
#include "ink/tprocunified.h"
#include "inkset/inksettable.h"
#include "platform/numeric/geometry.h"
#include "platform/parallel/parallel_for.h"
#include "separation/ink_refinement.h"

namespace {

constexpr double kSolid = 255;
// The last level is 15 * 17 = 255, so the grids end exactly at the solid.
constexpr int kLevels = 16, kStep = 17;  // of each ink on the grids
constexpr int kUsualInks = 4;
// On a paper that is printed, as in a proof, clean ramps begin with its inks and lose them up to this part of
// the way. Less than so many bytes of ink nobody sees.
constexpr double kFadeIn = 0.3, kVisible = 2;
// With less of other inks a colour counts as clean itself.
constexpr double kAlone = 2;

// The process ink that a clean colour means by its number, or -1: spot inks are none, whatever their place.
int FindProcessInk(TProc& proc, int number) {
  const auto find = [](const auto& list, const auto& wanted) {
    const auto found = std::ranges::find(list, wanted);
    return found == list.end() ? -1 : static_cast<int>(found - list.begin());
  };
  if (number < 0) return -1;
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&proc))
    return find(unified->GetInkFlags(), number);
  // Brings the inks into the order of CMYK, with all others behind as they were. If the CMYK inks
  // of six are 1, 2, 3 and 0, the order is 1, 2, 3, 0, 4, 5, and number 3 means ink 0. For a part
  // of a process the ink still has to be among those of the part.
  if (!proc.IsInkDefined()) {
    const TProc& whole = *proc.GetBaseProc();
    std::vector<int> inks(whole.GetNrInks());
    std::iota(inks.begin(), inks.end(), 0);
    const auto cmyk = whole.GetCmykInks();
    std::ranges::stable_sort(inks, {}, [&](int ink) { return std::ranges::find(cmyk, ink) - cmyk.begin(); });
    if (number >= std::ssize(inks)) return -1;
    return proc.IsPartProc() ? find(proc.GetHeader().inkIds, inks[number]) : inks[number];
  }
  // Inks that somebody has put together have any order.
  const auto inks = GetInksInInkSet(number < kUsualInks ? TQor::InkSet::CMYK : proc.GetInkSet(true));
  return number < std::ssize(inks) ? find(proc.GetInkInfo(), inks[number]) : -1;
}

// How much of other inks there may be beside one until it counts as mixed: a part of that ink, but not more
// than the most.
double MostBeside(double ink) { return std::min<double>(0.8 * ink, ColorCleaner::kMostBeside); }

// Device values run the other way: 1 is bare paper and becomes 0, and 0 is solid and becomes 255.
float ToAmount(double device) { return static_cast<float>(kSolid * (1 - device)); }

// On the grid of one or two inks, whose last one moves fastest.
int CountPlaces(std::size_t inks) { return inks == 1 ? kLevels : kLevels * kLevels; }
// Place 37 of a pair is 2 * 16 + 5, so the first ink has level 2 and the second level 5.
int LevelOf(int place, std::size_t inks, std::size_t ink) {
  return ink + 1 == inks ? place % kLevels : place / kLevels;
}

}  // namespace

// Finds the own inks of clean colours.
class ColorCleaner::Search {
 public:
  Search(const TProcLinkPar& par, double mostInk) : par_(par), inks_(par.destination->GetNrInks()) {
    constexpr double kRounding = 0.001;
    mostInk_ = mostInk - kRounding;
    ToLab(std::vector(inks_, 1.0));  // makes the destination ready
  }

  void Fill(Group& group) const {
    group.clean.resize(group.before.size());
    const auto find = [&](int first, int end) {
      for (int place = first; place < end; ++place)
        FindClean(group, std::span(group.before).subspan(place * inks_, inks_),
                  std::span(group.clean).subspan(place * inks_, inks_));
      return 0;
    };
    // Each place writes only its own part of `clean`, so the threads need no lock.
    TQor::ParallelFor(find, CountPlaces(group.inks.size()), 1);
  }

  // Up to four inks change steadily.
  void FindChanges(Group& group) const {
    // `changes` stays empty then, and Apply leaves its `lab` at 0.
    if (inks_ <= kUsualInks) return;
    for (std::size_t place = 0; place < group.clean.size(); place += inks_) {
      const auto labOf = [&](const std::vector<float>& amounts) {
        return ToLab(DeviceOf(std::span(amounts).subspan(place, inks_)));
      };
      const auto from = labOf(group.before), to = labOf(group.clean);
      for (int i = 0; i < 3; ++i) group.changes.push_back(static_cast<float>(to[i] - from[i]));
    }
  }

  bool IsOtherPaper(std::span<const float> ground) const {
    return vect_distance(ToLab(DeviceOf(ground)).data(), ToLab(std::vector(inks_, 1.0)).data(), 3) >
           kOtherPaper;
  }

  // Towards the solid a single ink goes over to what it is in the source.
  void KeepSolid(Group& single) const {
    constexpr double kFirst = 0.75;
    for (int level = 0; level < kLevels; ++level) {
      // Below three quarters of the way nothing changes. Level 12 is 204, or 0.8 of the solid,
      // which gives `kept` 0.2: a clean amount of 180 becomes 184.8. At level 15 the amount is
      // that of the source, as far as the limit allows.
      const double ink = level * kStep / kSolid, kept = std::max(0.0, (ink - kFirst) / (1 - kFirst));
      float& clean = single.clean[level * inks_ + single.printed[0]];
      clean = static_cast<float>(std::lerp(clean, kSolid * std::min(ink, mostInk_), kept));
    }
  }

 private:
  using Own = std::array<double, 2>;

  // The own inks stay as they are, unless others come clearly nearer to the colour.
  void FindClean(const Group& group, std::span<const float> before, std::span<float> clean) const {
    constexpr double kLeastGain = 1, kClearGain = 4, kVisible = 0.5;
    std::vector<double> device = DeviceOf(before);
    // This has to come before `print` is first called, which uses `device` again for its trials.
    const auto wanted = ToLab(device);
    const std::size_t count = group.printed.size();
    // Takes one or more sets of own amounts behind each other and writes three values of Lab for
    // each. All inks start from bare paper each time, so that no trial contains any other ink.
    const auto print = [&](std::span<const double> own, std::span<double> labs) {
      for (std::size_t set = 0; set * count < own.size(); ++set) {
        std::ranges::fill(device, 1.0);
        for (std::size_t i = 0; i < count; ++i) device[group.printed[i]] = 1 - own[set * count + i];
        std::ranges::copy(ToLab(device), &labs[3 * set]);
      }
      return true;
    };
    const auto getDistance = [&](const Own& own) {
      std::array<double, 3> lab;
      print(std::span(own).first(count), lab);
      return vect_distance(lab.data(), wanted.data(), wanted.size());
    };
    // With a single ink the second amount stays 0, and the sum in KeepLimit still holds.
    Own start{}, best;
    double others = std::reduce(before.begin(), before.end(), 0.0);
    for (std::size_t i = 0; i < count; ++i) {
      start[i] = before[group.printed[i]] / kSolid;
      others -= before[group.printed[i]];
    }
    KeepLimit(start);
    best = start;
    // With no more than half a byte of other inks in all, there is nothing to replace and the
    // search is spared.
    if (others > kVisible) {
      RefineInksFromAfar(print, wanted, std::span(best).first(count), {}, {.sum = mostInk_});
      // How much nearer the found inks come decides how far they count. A gain of up to 1 changes
      // nothing, 2.5 goes half of the way and 4 all of it. Without such a ramp, neighbouring
      // places of the grid could jump between the two answers.
      const double gain = getDistance(start) - getDistance(best);
      const double share = std::clamp((gain - kLeastGain) / (kClearGain - kLeastGain), 0.0, 1.0);
      for (std::size_t i = 0; i < count; ++i) best[i] = std::lerp(start[i], best[i], share);
    }
    for (std::size_t i = 0; i < count; ++i) clean[group.printed[i]] = static_cast<float>(kSolid * best[i]);
  }

  // Both amounts shrink by the same factor, which keeps their ratio. With a limit of 1.499, two
  // solids become 0.7495 each.
  void KeepLimit(Own& own) const {
    if (const double sum = own[0] + own[1]; sum > mostInk_)
      for (double& amount : own) amount *= mostInk_ / sum;
  }

  static std::vector<double> DeviceOf(std::span<const float> amounts) {
    std::vector<double> device(amounts.size());
    std::ranges::transform(amounts, device.begin(), [](float amount) { return 1 - amount / kSolid; });
    return device;
  }

  std::array<double, 3> ToLab(const std::vector<double>& device) const {
    std::array<double, 3> lab{};
    par_.destination->ToLab(device, lab, par_.ToXYZ(par_.intent));
    return lab;
  }

  const TProcLinkPar& par_;
  const std::size_t inks_;
  double mostInk_;
};

namespace {

std::vector<std::uint8_t> ColoursOf(const std::vector<int>& inks, std::size_t all) {
  // Inks outside the group stay 0. For a pair, place 37 is printed with 34 of the first ink and 85
  // of the second.
  const int places = CountPlaces(inks.size());
  std::vector<std::uint8_t> colours(places * all);
  for (int place = 0; place < places; ++place)
    for (std::size_t i = 0; i < inks.size(); ++i)
      colours[place * all + inks[i]] = static_cast<std::uint8_t>(kStep * LevelOf(place, inks.size(), i));
  return colours;
}

}  // namespace

std::optional<ColorCleaner::Group> ColorCleaner::FindGroup(const TProcLinkPar& par,
                                                           std::initializer_list<int> numbers) {
  const auto mainChannels = TProcUnified::FindMainChannels(*par.source);
  Group group;
  for (const int number : numbers) {
    int ink = FindProcessInk(*par.source, number);
    const int printed = FindProcessInk(*par.destination, number);
    // Amounts of repeated channels are added to their main one by CountOnce, so a group has to
    // name that one. Two numbers that lead to the same channel make no pair, as ForShares would
    // subtract its amount twice.
    if (ink >= 0) ink = mainChannels[ink];
    if (ink < 0 || printed < 0 || !par.MayPrint(printed) || std::ranges::count(group.inks, ink))
      return std::nullopt;
    group.inks.push_back(ink);
    group.printed.push_back(printed);
  }
  return group;
}

TCleanColorsSettings ColorCleaner::FindUnprintable(const TProcLinkPar& par) {
  TCleanColorsSettings unprintable;
  // Asks the same FindGroup as Make does, so that what is listed here is just what Make passes
  // over.
  for (const int ink : par.cleanColors.GetPrimaries())
    if (!FindGroup(par, {ink})) unprintable.AddPrimary(ink);
  for (const auto& [first, second] : par.cleanColors.GetSecondaries())
    if (!FindGroup(par, {first, second})) unprintable.AddSecondary(first, second);
  return unprintable;
}

std::optional<ColorCleaner> ColorCleaner::Make(const TProcLinkPar& par, const Request& request) {
  // Returned without groups, this means that nothing changes, whereas an empty optional means that
  // a colour failed.
  ColorCleaner cleaner;
  // Colours have no inks of their own.
  if (par.source->IsPseudoProc() || par.destination->IsPseudoProc()) return cleaner;
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  const auto mainChannels = TProcUnified::FindMainChannels(*par.source);
  for (int ink = 0; ink < std::ssize(mainChannels); ++ink)
    if (mainChannels[ink] != ink) cleaner.repeated_.emplace_back(ink, mainChannels[ink]);
  std::vector<Group> singles, pairs;
  const auto add = [&](std::vector<Group>& groups, std::initializer_list<int> numbers) {
    if (auto group = FindGroup(par, numbers)) groups.push_back(*std::move(group));
  };
  for (const int number : par.cleanColors.GetPrimaries()) add(singles, {number});
  for (const auto& [first, second] : par.cleanColors.GetSecondaries()) add(pairs, {first, second});
  // Black joins the singles unless it is already there, since a second group of the same ink would
  // take a share again.
  if (request.hasCleanBlack) {
    const int black = par.source->GetKInk(), printed = par.destination->GetKInk();
    if (black >= 0 && printed >= 0 &&
        std::ranges::find(singles, std::vector{black}, &Group::inks) == singles.end())
      singles.push_back({.inks = {black}, .printed = {printed}});
  }
  if (singles.empty() && pairs.empty()) return cleaner;

  const Search search(par, request.mostInk);
  // Without any ink in the source, this is what the link prints on the paper alone.
  const auto ground = request.print(std::vector<std::uint8_t>(inks));
  if (!ground) return std::nullopt;
  if (search.IsOtherPaper(*ground)) return cleaner;
  cleaner.isPaperPrinted_ = std::ranges::any_of(*ground, [](float amount) { return amount >= kVisible; });
  const auto print = [&](Group& group) {
    auto printed = request.print(ColoursOf(group.inks, inks));
    if (printed) group.before = std::move(*printed);
    return printed.has_value();
  };
  // Singles have to be finished, solids included, before the pairs, which copy their clean
  // amounts.
  for (Group& single : singles) {
    if (!print(single)) return std::nullopt;
    search.Fill(single);
    if (request.solids == Solids::kept) search.KeepSolid(single);
  }
  for (Group& pair : pairs) {
    if (!print(pair)) return std::nullopt;
    search.Fill(pair);
    // Where one of the inks is alone, it is what it is by itself.
    for (std::size_t i = 0; i < 2; ++i) {
      // The edge where the second ink is 0 has the places 0, 16, 32 and so on; that where the
      // first is 0 has the places 0 to 15. Without a single group the loop over the levels doesn't
      // start, so `single` isn't read at the end of the list.
      const auto single = std::ranges::find(singles, std::vector{pair.inks[i]}, &Group::inks);
      pair.isCleanAlone[i] = single != singles.end();
      for (int level = 0; level < kLevels && pair.isCleanAlone[i]; ++level)
        std::copy_n(&single->clean[level * printedInks], printedInks,
                    &pair.clean[(i == 0 ? level * kLevels : level) * printedInks]);
    }
  }
  // HasPairs looks at the first group only, and Apply serves the groups in this order.
  cleaner.groups_ = std::move(pairs);
  std::ranges::move(singles, std::back_inserter(cleaner.groups_));
  // Only now are the clean grids final, with their edges copied from the singles.
  for (Group& group : cleaner.groups_) search.FindChanges(group);
  return cleaner;
}

// How much a colour belongs to the clean ones of a group.
double ColorCleaner::ShareOf(const Group& group, std::span<const float> inks, double others) const {
  // For a single ink both are the same amount. For a pair, `first < second` is the index of the
  // larger ink, which matters below: if that isn't clean by itself, the pair counts fully only
  // once the lesser ink has a fifth of it. With 10 beside 200 the share is multiplied by 0.25.
  const double first = inks[group.inks.front()], second = inks[group.inks.back()];
  const double less = std::min(first, second), most = MostBeside(less);
  // If an ink of the group is missing, `most` is 0 and this returns even without others, before
  // the division.
  if (others >= most) return 0;
  // The square lets the share run out gently. With 20 of the lesser ink, `most` is 16, and 4 of
  // other inks leave 0.75 * 0.75 = 0.5625.
  double share = (1 - others / most) * (1 - others / most);
  if (isPaperPrinted_) share *= std::min(1.0, (first + second) / 2 / kSolid / kFadeIn);
  // Beside a single ink that is not printed clean, the pair must not begin at once.
  if (group.inks.size() == 2 && !group.isCleanAlone[first < second])
    share *= std::min(1.0, 5 * less / std::max(first, second));
  return share;
}

// Channels of the same ink as one.
std::vector<float> ColorCleaner::CountOnce(std::span<const float> inks) const {
  std::vector<float> once(inks.begin(), inks.end());
  for (const auto& [channel, main] : repeated_) {
    const float again = std::exchange(once[channel], 0.0F);
    // The second layer counts only where the first leaves paper, so the sum stays within the
    // solid: 51 and 51 make 91.8.
    once[main] += again * (1 - once[main] / static_cast<float>(kSolid));
  }
  return once;
}

// Visits each group with the inks, how much there is of others, and how much the colour belongs to it.
template <class Visit>
void ColorCleaner::ForShares(std::span<const float> inks, const Visit& visit) const {
  // `inks` may point into this from here on, so it has to live until the last visit.
  std::vector<float> once;
  if (!repeated_.empty()) inks = once = CountOnce(inks);
  const double all = std::reduce(inks.begin(), inks.end(), 0.0);
  for (const Group& group : groups_) {
    double others = all;
    for (const int ink : group.inks) others -= inks[ink];
    visit(group, inks, others, ShareOf(group, inks, others));
  }
}

double ColorCleaner::FindLargestShare(std::span<const float> inks) const {
  double largest = 0;
  ForShares(inks, [&](auto&&, auto&&, double, double share) { largest = std::max(largest, share); });
  return largest;
}

bool ColorCleaner::IsNearClean(std::span<const float> inks) const { return FindLargestShare(inks) > 0; }

bool ColorCleaner::Apply(std::span<const float> colour, std::span<float> printed,
                         std::span<double> lab) const {
  // Cleared first, so that `lab` is 0 also when no group has a share.
  std::ranges::fill(lab, 0.0);
  double rest = 1;
  ForShares(colour, [&](const Group& group, std::span<const float> inks, double others, double ofGroup) {
    // Each group takes its part of what is left. With 0.6 for the first and 0.5 for the second,
    // the second gets 0.2 and 0.2 remains, so all shares together stay within 1.
    const double share = rest * ofGroup;
    if (share <= 0) return;
    rest -= share;

    // The nearest places of the grid. That of a single ink has one row.
    std::size_t place = 0;
    // 1 without other inks, 0.5 with 1 of them and 0 from 2 on.
    double to[2]{}, alone = std::max(0.0, 1 - others / kAlone);
    for (std::size_t i = 0; i < group.inks.size(); ++i) {
      const double level = inks[group.inks[i]] / kStep;
      // The place above is read too, so a solid counts as level 14 with the whole way to 15. An
      // amount of 100 lies at 5.88: place 5, and 0.88 of the way to the next.
      const int below = std::min(static_cast<int>(level), kLevels - 2);
      place = place * kLevels + below;
      to[i] = level - below;
    }
    const auto at = [&](const std::vector<float>& grid, std::size_t size, std::size_t i) {
      // The neighbour in the last ink is one place further, that in the first ink a row of 16
      // places. `to[0]` therefore belongs to the rows of a pair, but to the only ink of a single.
      const float* const from = &grid[place * size + i];
      if (group.inks.size() == 1) return std::lerp<double>(from[0], from[size], to[0]);
      const float* const next = from + size * kLevels;
      return std::lerp(std::lerp<double>(from[0], from[size], to[1]),
                       std::lerp<double>(next[0], next[size], to[1]), to[0]);
    };
    const std::size_t size = printed.size();
    for (std::size_t ink = 0; ink < size; ++ink) {
      // Of what the colour is printed with, the part that the clean one would have, too.
      const double own = std::lerp(at(group.before, size, ink), printed[ink], alone);
      // With others in the colour only the difference of the grids is added, so that their part
      // remains. Printed 60, before 50 and clean 20 give 45 at a share of 0.5; without others the
      // printed amount itself is replaced, which gives 40. A later group starts from what an
      // earlier one has left here.
      printed[ink] = static_cast<float>(
          std::clamp(printed[ink] + share * (at(group.clean, size, ink) - own), 0.0, kSolid));
    }
    for (std::size_t i = 0; !group.changes.empty() && i < lab.size(); ++i)
      lab[i] += share * at(group.changes, lab.size(), i);
  });
  return rest < 1;
}

bool ColorCleaner::ApplyToDevice(std::span<const double> source, std::span<double> device,
                                 std::span<double> lab) const {
  std::vector<float> inks(source.size()), printed(device.size());
  std::ranges::transform(source, inks.begin(), ToAmount);
  std::ranges::transform(device, printed.begin(), ToAmount);
  // When nothing changes, the device values stay untouched and don't go through float and back.
  if (!Apply(inks, printed, lab)) return false;
  std::ranges::transform(printed, device.begin(), [](float amount) { return 1 - amount / kSolid; });
  return true;
}

ColorCleaner::Print PrintBySample(const TProcLinkPar& par, std::function<LinkSample()> makeSample,
                                  bool isParallel) {
  const std::size_t inks = par.source->GetNrInks(), printedInks = par.destination->GetNrInks();
  // The function holds copies of what it needs, not `par`, so it may outlive that.
  return [=](std::span<const std::uint8_t> colours) {
    const int count = static_cast<int>(colours.size() / inks);
    std::optional<std::vector<float>> printed(std::in_place, count * printedInks);
    const auto convert = [&](int first, int end) {
      // Made once for each range that a thread gets, so that no two ranges use the same sample.
      const LinkSample sample = makeSample();
      std::vector<double> source(inks), device(printedInks);
      for (int i = first; i < end; ++i) {
        std::ranges::transform(colours.subspan(i * inks, inks), source.begin(),
                               [](std::uint8_t amount) { return 1 - amount / kSolid; });
        std::ranges::fill(device, 1.0);
        // One failed colour ends its range and, by the result below, makes the whole answer empty.
        if (sample(source, device, nullptr) == -1) return -1;
        std::ranges::transform(device, printed->begin() + i * printedInks, [](double value) {
          return static_cast<float>(std::clamp(kSolid * (1 - value), 0.0, kSolid));
        });
      }
      return 0;
    };
    constexpr int kThreshold = 8;
    if ((isParallel ? TQor::ParallelFor(convert, count, kThreshold) : convert(0, count)) != 0)
      printed.reset();
    return printed;
  };
}

LinkSample WithCleanColours(const TProcLinkPar& par, LinkSample function) {
  const auto getFunction = [function] { return function; };
  // The function is called here one colour after the other on the calling thread: once for the
  // paper, 16 times for each single and 256 times for each pair. Two singles and their pair take
  // 289 calls.
  const ColorCleaner::Request request{.print = PrintBySample(par, getFunction, false),
                                      .mostInk = static_cast<double>(par.destination->GetNrInks())};
  auto made = ColorCleaner::Make(par, request);
  // A failure while the grids are made shows later, as every conversion then fails.
  if (!made) return [](auto&&...) { return -1; };
  if (!made->HasCleanColours()) return function;
  // Copies of the returned function share these grids, which no longer change.
  const auto cleaner = std::make_shared<const ColorCleaner>(*std::move(made));
  return [function = std::move(function), cleaner](std::span<const double> source, std::span<double> device,
                                                   double* quality) {
    const int result = function(source, device, quality);
    if (result != -1) cleaner->ApplyToDevice(source, device);
    return result;
  };
}  // NOLINT(clang-analyzer-cplusplus.NewDeleteLeaks): it loses sight of what a std::function holds
