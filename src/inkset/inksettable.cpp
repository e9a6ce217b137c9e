/*
 * Knows the ink sets and finds out which one a press prints with. One table, indexed by the number
 * of the set, holds the inks as letters; names, counts, related sets and channel groups are all
 * derived from it. For a press the inks are recognised by name first, then by colour, and the
 * result is compared with the table without regard to order. Where orange and red, or violet and
 * blue, needn't be told apart, both sides are standardized before they are compared.
 */
#include "inkset/inksettable.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <string_view>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/colour/hue.h"
#include "platform/text/fold.h"

using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

namespace {

// The letter of each InkSetInk.
constexpr std::string_view kLetters = "cmykrogbv";

// The place of a row is the number of its set, so rows can't be moved or taken out. Fixed and open
// channels add up: CMYKOG has 6 + 0, DuoTone 0 + 2.
struct InkSetEntry {
  std::string_view name;       // in files and repositories
  std::string_view inks;       // by letter, in channel order
  int openChannels = 0;        // for any ink
  std::string_view guiName{};  // where it differs
};

// By number. People know the sets 21 and 22 under each other's names.
constexpr InkSetEntry kInkSets[] = {
    {"CMYK", "cmyk"},
    {"CMY", "cmy"},
    {"CMYKR", "cmykr"},
    {"CMYKO", "cmyko"},
    {"CMYKG", "cmykg"},
    {"CMYKB", "cmykb"},
    {"CMYKV", "cmykv"},
    {"CMYKRG", "cmykrg"},
    {"CMYKRB", "cmykrb"},
    {"CMYKRV", "cmykrv"},
    {"CMYKOG", "cmykog"},
    {"CMYKOB", "cmykob"},
    {"CMYKOV", "cmykov"},
    {"CMYKGB", "cmykgb"},
    {"CMYKGV", "cmykgv"},
    {"CMYKRGB", "cmykrgb"},
    {"CMYKRGV", "cmykrgv"},
    {"CMYKOGB", "cmykogb"},
    {"CMYKOGV", "cmykogv"},
    {"HexaChrome", "cmykog"},
    {"IndiChrome", "cmykov"},
    {"IndiChromePlus", "cmykogv", 0, "User Defined"},
    {"UserDefined", "", 0, "HP IndiChrome Plus"},
    {"MonoChrome", "", 1},
    {"DuoTone", "", 2},
    {"RGB", "rgb"},
};

const InkSetEntry* Find(InkSet set) {
  // A negative number becomes a huge one here, so the one comparison below turns it away as well.
  const auto number = static_cast<std::size_t>(set);
  return number < std::size(kInkSets) ? &kInkSets[number] : nullptr;
}

std::string_view Letters(InkSet set) {
  const InkSetEntry* entry = Find(set);
  return entry ? entry->inks : std::string_view();
}

// The position in kLetters is the number of the ink: 'o' gives 5. The letter has to be one of
// them.
InkSetInk InkOfLetter(char letter) { return static_cast<InkSetInk>(kLetters.find(letter)); }

// The first set with these inks in any order.
template <class Standardize>
InkSet FindInkSet(std::span<const InkSetInk> inks, Standardize standardize) {
  // Several rows have the same inks, and more of them once standardized, so the order of the table
  // decides: cmykog is always found as number 10, never as 19.
  for (std::size_t number = 0; number < std::size(kInkSets); ++number) {
    const auto set = static_cast<InkSet>(number);
    if (std::ranges::is_permutation(GetInkSetInksInInkSet(set), inks, {}, standardize, standardize))
      return set;
  }
  return InkSet::Unknown;
}

// Of the inks C, M, Y, K the one that an extra ink replaces: its opposite colour.
char OppositeOf(char extraInk) {
  // Blue and violet go to the default.
  switch (extraInk) {
    case 'r':
    case 'o':
      return 'c';
    case 'g':
      return 'm';
    default:
      return 'y';
  }
}

// The channels of the inks that have a hue, in the order of the hues.
std::vector<std::size_t> RingOfHues(std::string_view letters) {
  std::vector<std::size_t> ring;
  // The letters run once around the circle of hues, from cyan at 234 degrees over magenta at 358
  // and yellow at 93 to green at 159. Black has no place in it. The ring is closed: the last ink
  // is a neighbour of the first.
  for (const char letter : std::string_view("cbvmroyg"))
    if (const auto channel = letters.find(letter); channel != std::string_view::npos) ring.push_back(channel);
  return ring;
}

}  // namespace

int GetNrInksInInkSet(InkSet set) {
  const InkSetEntry* entry = Find(set);
  // An unknown set gives -1, while UserDefined gives 0.
  return entry ? static_cast<int>(entry->inks.size()) + entry->openChannels : -1;
}

std::vector<InkSetInk> GetInkSetInksInInkSet(InkSet set) {
  std::vector<InkSetInk> inks;
  std::ranges::transform(Letters(set), std::back_inserter(inks), InkOfLetter);
  return inks;
}

std::vector<InkInfo> GetInksInInkSet(InkSet set) {
  const std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
  return {inks.begin(), inks.end()};
}

std::string GetInkAbbreviationsInInkSet(InkSet set) { return std::string(Letters(set)); }

std::string InkSetNumberToInkSetName(InkSet set) {
  const InkSetEntry* entry = Find(set);
  // These names are for people only. InkSetFromName doesn't know them, so what is to be read back
  // has to come from InkSetToName.
  return entry && !entry->guiName.empty() ? std::string(entry->guiName) : TQor::InkSetToName(set);
}

std::string TQor::InkSetToName(InkSet set) {
  const InkSetEntry* entry = Find(set);
  return std::string(entry ? entry->name : "Unknown");
}

InkSet TQor::InkSetFromName(std::string_view name) {
  // Has to match to the letter, upper and lower case included.
  const auto entry = std::ranges::find(kInkSets, name, &InkSetEntry::name);
  return entry == std::end(kInkSets) ? InkSet::Unknown : static_cast<InkSet>(entry - kInkSets);
}

std::string GetInkNameFromInkSetInk(InkSetInk ink) { return InkInfo(ink).GetInkName(); }

InkSetInk StandardizeInkSetInk(InkSetInk ink) {
  if (ink == InkSetInk::Orange) return InkSetInk::Red;
  if (ink == InkSetInk::Violet) return InkSetInk::Blue;
  return ink;
}

InkSet StandardizeInkSetNumber(InkSet set) {
  const std::vector<InkSetInk> inks = GetInkSetInksInInkSet(set);
  // Sets without fixed inks stay as they are. All of them would otherwise match the first empty
  // row, and MonoChrome would turn into UserDefined. Of the others, CMYKOV becomes CMYKRB.
  return inks.empty() ? set : FindInkSet(inks, StandardizeInkSetInk);
}

std::set<InkSet> GetRelatedInkSets(InkSet set, int limit) {
  const std::string_view letters = Letters(set);
  std::set<InkSet> related;
  for (std::size_t number = 0; number < std::size(kInkSets); ++number) {
    const std::string_view others = kInkSets[number].inks;
    // Two sets are related when the shorter one begins the longer one. With a limit of 4, CMYKO
    // goes with CMYK and CMYKOG, but not with CMY, which shares only 3 letters, nor with CMYKR,
    // which differs in the fifth.
    const std::size_t shared = std::min(letters.size(), others.size());
    if (static_cast<InkSet>(number) != set && shared > 0 && std::cmp_greater_equal(shared, limit) &&
        letters.substr(0, shared) == others.substr(0, shared))
      related.insert(static_cast<InkSet>(number));
  }
  return related;
}

std::vector<std::vector<int>> GetExtraInkChannelSubstitutions(InkSet set) {
  constexpr std::string_view kFourInks = "cmyk";
  const std::string_view letters = Letters(set);
  std::vector<std::vector<int>> groups;
  if (letters.size() < kFourInks.size()) return groups;

  // A group tells for each channel which of C, M, Y, K it stands for, as 0 to 3, or -1 for none.
  std::vector<int> first(letters.size(), -1);
  for (int place = 0; place < 4; ++place) first[letters.find(kFourInks[place])] = place;
  groups.push_back(first);
  for (std::size_t channel = kFourInks.size(); channel < letters.size(); ++channel) {
    std::vector<int> group = first;
    // The extra ink takes over from its opposite, which then stands for nothing. For CMYKOG the
    // first group is 0, 1, 2, 3, -1, -1; orange makes it -1, 1, 2, 3, 0, -1, and green 0, -1, 2,
    // 3, -1, 1. Each starts from the first group, so extra inks never replace two at once.
    std::swap(group[channel], group[letters.find(OppositeOf(letters[channel]))]);
    groups.push_back(std::move(group));
  }
  return groups;
}

std::vector<std::vector<int>> GetExtraInkChannelSubstitutions2(InkSet set, LastGroup last) {
  constexpr int kBlack = 2, kNoInk = -1, kSolid = -2;
  const std::string_view letters = Letters(set);
  std::vector<std::vector<int>> groups;
  if (letters.empty()) return groups;

  std::vector<int> only(letters.size(), kNoInk);
  if (const auto black = letters.find('k'); black != std::string_view::npos) only[black] = kBlack;
  const auto pair = [&only](std::size_t a, std::size_t b) {
    std::vector<int> group = only;
    // The lower channel gets 0, whichever of the two comes first in the ring.
    group[std::min(a, b)] = 0;
    group[std::max(a, b)] = 1;
    return group;
  };

  const std::vector<std::size_t> ring = RingOfHues(letters);
  const std::size_t count = ring.size();
  // First each ink with its next neighbour: for CMYK that is 0, 1, -1, 2 for cyan and magenta,
  // then -1, 0, 1, 2 and 0, -1, 1, 2.
  for (std::size_t i = 0; i < count; ++i) groups.push_back(pair(ring[i], ring[(i + 1) % count]));
  // Then each ink as a solid between its two neighbours: cyan in CMYK gives -2, 0, 1, 2. Adding
  // count before subtracting 1 keeps the unsigned index from wrapping below zero.
  for (std::size_t i = 0; i < count; ++i) {
    groups.push_back(pair(ring[(i + count - 1) % count], ring[(i + 1) % count]));
    groups.back()[ring[i]] = kSolid;
  }

  // The entries of this group are plain channel numbers, not the codes above: black in CMYK is 3
  // here, not 2.
  if (last == LastGroup::allChannels) {
    std::vector<int> all(letters.size());
    for (std::size_t channel = 0; channel < all.size(); ++channel) all[channel] = static_cast<int>(channel);
    groups.push_back(std::move(all));
  }
  return groups;
}

namespace {

constexpr std::pair<InkSetInk, double> kHues[] = {
    {InkSetInk::Cyan, 234},  {InkSetInk::Magenta, 358}, {InkSetInk::Yellow, 93}, {InkSetInk::Red, 34},
    {InkSetInk::Orange, 55}, {InkSetInk::Green, 159},   {InkSetInk::Blue, 294},  {InkSetInk::Violet, 311}};

}  // namespace

std::optional<double> GetUsualHue(InkSetInk ink) {
  const auto found = std::ranges::find(kHues, ink, &std::pair<InkSetInk, double>::first);
  // Black has no entry and so no hue.
  return found == std::end(kHues) ? std::nullopt : std::optional(found->second);
}

std::vector<InkSetInk> RecogniseByColour(std::vector<InkSetInk> known,
                                         std::span<const std::optional<std::array<double, 3>>> labs) {
  // Lightness, chroma and degrees of hue, in this order.
  constexpr double kDarkest = 40, kLeastChroma = 20, kFarthest = 30;

  struct Pair {
    double distance;
    std::size_t place;
    InkSetInk ink;
  };
  std::vector<Pair> pairs;
  for (std::size_t place = 0; place < labs.size(); ++place) {
    // What is known already stays, and an ink without a colour can't be recognised.
    if (known[place] != InkSetInk::None || !labs[place]) continue;
    const auto [L, a, b] = *labs[place];
    if (std::hypot(a, b) < kLeastChroma) {
      // Dealt out like the others, the darkest first.
      if (L < kDarkest) pairs.push_back({L, place, InkSetInk::Black});
      continue;
    }
    for (const auto& [ink, hue] : kHues) {
      // The remainder takes the short way around the circle: hue 10 is 12 degrees from magenta at
      // 358, not 348.
      const double distance = std::abs(std::remainder(HueOf(a, b) - hue, 360));
      if (distance <= kFarthest) pairs.push_back({distance, place, ink});
    }
  }

  // The closest pairs choose first, and each ink is given once. With hues 45 and 50, the second is
  // 5 from orange and gets it; the first, 10 from orange and 11 from red, is left with red.
  // Between equal distances the earlier place wins.
  std::ranges::stable_sort(pairs, {}, &Pair::distance);
  for (const Pair& pair : pairs)
    if (known[pair.place] == InkSetInk::None && std::ranges::find(known, pair.ink) == known.end())
      known[pair.place] = pair.ink;
  return known;
}

std::vector<InkSetInk> GetInkSetInks(const TLibrary& library, std::span<const InkInfo> inks, bool exact) {
  const auto database = library.GetInkDatabase();
  if (!database) return {};
  std::vector<InkSetInk> found;
  std::ranges::transform(inks, std::back_inserter(found), FindStandardInk);
  // Colours are only looked up when a name wasn't enough.
  if (std::ranges::find(found, InkSetInk::None) != found.end()) {
    std::vector<std::optional<std::array<double, 3>>> labs;
    for (const InkInfo& ink : inks) labs.push_back(database->GetLab(ink));
    found = RecogniseByColour(std::move(found), labs);
  }
  // Comes last, because recognition by colour still has to tell orange from red. A press with both
  // has red twice afterwards.
  if (!exact) std::ranges::transform(found, found.begin(), StandardizeInkSetInk);
  return found;
}

std::vector<std::size_t> FindPlacesOfSet(std::span<const InkSetInk> press, InkSet set) {
  // The set is standardized, so the inks of the press have to be as well, or orange wouldn't be
  // found.
  const auto ofSet = GetInkSetInksInInkSet(StandardizeInkSetNumber(set));
  std::vector<std::size_t> places(ofSet.size());
  std::iota(places.begin(), places.end(), 0);
  // For a press with K, C, M, Y and the set CMYK the places are 1, 2, 3, 0. When the inks don't
  // fit the set, each keeps its own place.
  if (std::ranges::is_permutation(press, ofSet))
    std::ranges::transform(ofSet, places.begin(),
                           [&](InkSetInk ink) { return std::ranges::find(press, ink) - press.begin(); });
  return places;
}

std::array<int, 4> FindCmykInks(const TLibrary& library, std::span<const InkInfo> inks) {
  std::array<int, 4> places{0, 1, 2, 3};
  const auto known =
      inks.size() >= places.size() ? GetInkSetInks(library, inks, false) : std::vector<InkSetInk>();
  const auto placeOf = [&](InkSetInk ink) {
    return static_cast<int>(std::ranges::find(known, ink) - known.begin());
  };
  const std::array found{placeOf(InkSetInk::Cyan), placeOf(InkSetInk::Magenta), placeOf(InkSetInk::Yellow),
                         placeOf(InkSetInk::Black)};
  // An ink that isn't there gets the size of the list as its place, so the highest place tells
  // whether all four were found. If not, the first four channels count as C, M, Y, K.
  return std::ranges::max(found) < std::ssize(known) ? found : places;
}

InkSet GetInkSetNumberOfInks(const TLibrary& library, std::span<const InkInfo> inks, bool exact) {
  if (!library.GetInkDatabase()) return InkSet::Unknown;
  // Up to four inks the number decides, and `exact` plays no part; only with three does the first
  // ink tell RGB from CMY.
  switch (inks.size()) {
    case 0:
    case 4:
      return InkSet::CMYK;
    case 1:
      return InkSet::MonoChrome;
    case 2:
      return InkSet::DuoTone;
    case 3: {
      const bool startsRed = EqualsCi(inks[0].GetInkName(), "red") || EqualsCi(inks[0].GetBookName(), "rgb");
      return startsRed ? InkSet::RGB : InkSet::CMY;
    }
    default:
      return FindInkSet(GetInkSetInks(library, inks, exact), std::identity{});
  }
}
