#include "devicelink/table/growing_table_maker.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace {

// The Lab difference that a mixture may have from the single colour halfway between its points: elsewhere in
// a cell more is missed. In parts where the mixture of the points halfway has more, inks take turns or
// colours are bent so much that no points tell them. The darker the paper is, the more they may miss.
constexpr double kMostOff = 0.45;
// At the middle of a part, which all its wedges have. It tells of all that lies between their corners, where
// more is missed.
constexpr double kMostOffAtMiddle = 0.35;
// By how much inks change that correct a mixture. Within a part points are half as far from each other, and
// plates change no faster than between those of the table.
constexpr double kMostChange = 0.25, kMostChangeInPart = kMostChange / 2;
// Inks that differ by fewer bytes make no mixture that misses by as much within a part.
constexpr int kJumpInPart = 12;
// Of 255: by how much sets of inks differ at least that take turns beyond the edge of what is printed.
constexpr int kExchange = 30;

// What a single colour halfway between two points is to print. Beyond the inks it misses what is asked for by
// about as much as these do, and the less surely the more they turn from one side of the inks to another.
struct Expected {
  LinkPress::Lab colour{};
  double doubt;
};
Expected ExpectBetween(const LinkPress::Lab& asked, const LinkPress::Colour& from,
                       const LinkPress::Colour& to) {
  constexpr double kOfTurn = 0.2;
  const double missedFrom = from.Off(), missedTo = to.Off();
  Expected expected{.doubt = 0};
  LinkPress::Lab ofFrom, ofTo, wayFrom{}, wayTo{};
  for (std::size_t i = 0; i < asked.size(); ++i) {
    ofFrom[i] = from.printed[i] - from.asked[i];
    ofTo[i] = to.printed[i] - to.asked[i];
    expected.colour[i] = asked[i] + std::midpoint(ofFrom[i], ofTo[i]);
    if (missedFrom > 0) wayFrom[i] = ofFrom[i] / missedFrom;
    if (missedTo > 0) wayTo[i] = ofTo[i] / missedTo;
  }
  const double turn = Distance(wayFrom, wayTo) * Distance(from.printed, to.printed);
  expected.doubt = kOfTurn * std::min(turn, Distance(ofFrom, ofTo));
  return expected;
}

}  // namespace

bool GrowingTable::Maker::MakePoint(std::size_t point, std::span<std::uint8_t> inks) {
  return press_.FindInks(FindSource(point, 1), inks.data());
}

bool GrowingTable::Maker::MakeHalved(std::size_t halved, std::span<std::uint8_t> inks) {
  const auto [from, to] = table_.FindEnds(halved);
  const std::uint8_t *const a = table_.At(table_.table_, from), *const b = table_.At(table_.table_, to);
  LinkPress::Mix(a, b, inks.first(press_.Inks()));
  if (from == to || press_.AreAlikeOnDarkPaper(a, b)) return true;
  const auto isCorrected =
      press_.HasFewInks() || press_.TrustsOthers()
          ? Correct(FindPlace(halved, 2), {FindPlace(from, 1), a}, {FindPlace(to, 1), b},
                    {.off = kMostOff, .change = kMostChange}, inks.data())
          : press_.Correct(FindSource(halved, 2), press_.OnPaper(kMostOff), kMostChange, inks.data());
  return isCorrected.has_value();
}

bool GrowingTable::Maker::MakePixel(const Wedge& wedge, std::span<const std::uint16_t> places,
                                    std::span<std::uint8_t> inks) {
  if (!MixQuartered(wedge.part, places, inks)) return false;
  const auto source = FindSourceOf(places);
  if (press_.HasFewInks())
    return press_.Correct(source, press_.OnPaper(kMostOff), kMostChangeInPart, inks.data()).has_value();
  // Of 255: where plates change by more with each byte of the source, more for some pixels would show.
  constexpr double kSteep = 24;
  return press_.Approach(source, kMostOff,
                         std::clamp((kSteep - FindSteepness(wedge)) / 255, 0.0, kMostChange), inks.data());
}

std::optional<bool> GrowingTable::Maker::HasOtherInks(std::uint32_t part, const std::uint8_t* inks) {
  constexpr int kSeen = 8;  // of 255: fewer hardly show under others
  std::vector<std::uint8_t> single(press_.Inks());
  if (!press_.FindInks(FindSourceInPart(part, GetPartGrid(table_.inputs_).ends.size() / 2), single.data()))
    return std::nullopt;
  return press_.Differ(single.data(), inks, kSeen);
}

GrowingTable::Maker::Point GrowingTable::Maker::CornerOf(std::uint32_t part, std::size_t corner) const {
  return {FindPlaceInPart(part, 2 * GetPartGrid(table_.inputs_).corners[corner]),
          table_.At(table_.halved_, part + table_.cornersOfPart_[corner])};
}

std::optional<bool> GrowingTable::Maker::MakeQuarter(std::uint32_t part, std::size_t point,
                                                     std::uint8_t* made) {
  const auto inks = [&](std::size_t corner) {
    return table_.At(table_.halved_, part + table_.cornersOfPart_[corner]);
  };
  const PartGrid& grid = GetPartGrid(table_.inputs_);
  const auto [from, to] = grid.ends[point];
  LinkPress::Mix(inks(from), inks(to), {made, press_.Inks()});
  if ((GoesAlongEdge() || !IsMiddle(point)) &&
      !press_.Differ(inks(from), inks(to), GoesAlongEdge() ? kExchange : kJumpInPart))
    return false;
  if (GoesAlongEdge())
    if (const auto exchange = ExchangeInks(part, from, to); !exchange.value_or(false)) return exchange;
  const std::size_t number = FindNumber(part, point);
  if (mixtures_ && (*mixtures_)[number].load(std::memory_order_relaxed)) return false;
  Known& known = known_[number % known_.size()];
  const std::span itsInks(&inksOfKnown_[number % known_.size() * press_.Inks()], press_.Inks());
  if (known.number != number) {
    known.number = 0;
    const auto correct = [&](std::size_t, std::span<std::uint8_t> corrected) {
      std::copy_n(made, press_.Inks(), corrected.begin());
      return CorrectQuarter(part, point, corrected.data()).has_value();
    };
    const std::span name(reinterpret_cast<const std::uint8_t*>(&number), sizeof number);
    if (!(mixtures_ ? correct(0, itsInks) : table_.quarters_->Print(name, itsInks, correct)))
      return std::nullopt;
    // Files tell it by the bytes alone.
    known.isCorrected = !std::equal(itsInks.begin(), itsInks.end(), made);
    if (mixtures_ && !known.isCorrected) {
      (*mixtures_)[number].store(true, std::memory_order_relaxed);
      return false;
    }
    known.number = number;
  }
  std::ranges::copy(itsInks, made);
  return known.isCorrected;
}

std::optional<bool> GrowingTable::Maker::CorrectQuarter(std::uint32_t part, std::size_t point,
                                                        std::uint8_t* mixture) {
  // Many inks take turns within a part, which its corners don't tell.
  if (GoesAlongEdge() || (IsMiddle(point) && !press_.HasFewInks()))
    return press_.Correct(FindSourceInPart(part, point), press_.OnPaper(kMostOffAtMiddle), kMostChangeInPart,
                          mixture);
  const auto [from, to] = GetPartGrid(table_.inputs_).ends[point];
  return Correct(FindPlaceInPart(part, point), CornerOf(part, from), CornerOf(part, to),
                 {.off = IsMiddle(point) ? kMostOffAtMiddle : kMostOff, .change = kMostChangeInPart},
                 mixture);
}

std::optional<bool> GrowingTable::Maker::Correct(const Place& place, const Point& from, const Point& to,
                                                 const Most& most, std::uint8_t* mixture) {
  // What is missed by more bends more between two points.
  constexpr double kOfMissed = 0.05;
  const double mostOff = press_.OnPaper(most.off);
  LinkPress::Colour colour, ofFrom, ofTo;
  if (!press_.FindColour(FindSourceAt(place), mixture, colour)) return std::nullopt;
  if (colour.Off() <= mostOff) return false;
  if (press_.IsToldByOthers()) {
    if (!FindColour(from, ofFrom) || !FindColour(to, ofTo)) return std::nullopt;
    const auto [expected, doubt] = ExpectBetween(colour.asked, ofFrom, ofTo);
    const double ofMissed =
        press_.HasFewInks() && !press_.TrustsOthers() ? kOfMissed * std::max(ofFrom.Off(), ofTo.Off()) : 0;
    if (Distance(expected, colour.printed) + doubt + ofMissed <= mostOff) return false;
    if (press_.TrustsOthers() && doubt <= mostOff)
      return press_.ChangeInks(expected, mixture, {{.ofEach = most.change}}) ? std::optional(true)
                                                                             : std::nullopt;
  }
  return press_.Correct(FindSourceAt(place), colour.printed, mostOff, most.change, mixture);
}

std::optional<bool> GrowingTable::Maker::ExchangeInks(std::uint32_t part, std::size_t from, std::size_t to) {
  // Lab on the paper. From so far, two sides of the inks are equally near: colours that go to one and to the
  // other print further apart than they are asked to be.
  constexpr double kFar = 15, kFurther = 0.4;
  const Point a = CornerOf(part, from), b = CornerOf(part, to);
  LinkPress::Colour ofA, ofB;
  if (!FindColour(a, ofA)) return std::nullopt;
  if (ofA.Off() <= kFar) return false;
  if (!FindColour(b, ofB)) return std::nullopt;
  return Distance(ofA.printed, ofB.printed) - Distance(ofA.asked, ofB.asked) > kFurther;
}

bool GrowingTable::Maker::FindColour(const Point& point, LinkPress::Colour& colour) {
  constexpr std::uint64_t kPlaces = 1U << 10;  // quarters of steps on an input are fewer
  std::uint64_t number = 1;
  for (const double place : point.place) number = kPlaces * number + static_cast<std::uint64_t>(4 * place);
  KnownColour& known = colours_[number % colours_.size()];
  if (known.number != number) {
    known.number = 0;
    if (!press_.FindColour(FindSourceAt(point.place), point.inks, known.colour)) return false;
    known.number = number;
  }
  colour = known.colour;
  return true;
}

GrowingTable::Maker::Planes GrowingTable::Maker::PlanesOf(std::span<std::uint8_t> inks) {
  Planes planes{};
  for (std::size_t ink = 0; ink < inks.size(); ++ink) planes[ink] = &inks[ink];
  return planes;
}

double GrowingTable::Maker::FindSteepness(const Wedge& wedge) const {
  const PartGrid& grid = GetPartGrid(table_.inputs_);
  int change = 0;
  for (std::size_t ink = 0; ink < press_.Inks(); ++ink) {
    int least = 255, most = 0;
    for (const std::size_t corner : grid.wedges[wedge.order].corners) {
      const int amount = table_.points_
                             ? table_.At(table_.halved_, wedge.part + table_.cornersOfPart_[corner])[ink]
                             : table_.At(quartered_, 2 * grid.corners[corner])[ink];
      least = std::min(least, amount);
      most = std::max(most, amount);
    }
    change = std::max(change, most - least);
  }
  return change * (table_.halved_.points - 1) / 255.0;
}

bool GrowingTable::Maker::MixQuartered(std::uint32_t part, std::span<const std::uint16_t> places,
                                       std::span<std::uint8_t> inks) {
  constexpr std::size_t kWhole = 255;
  struct Side {
    std::size_t weight = 0, step = 0;
  };
  std::array<const std::uint16_t*, kMostInputs> in{};
  std::array<Side, kMostInputs + 1> sides;
  std::size_t point = 0, step = 1, rest = part;
  for (int input = table_.inputs_; input-- > 0; step *= kPointsOfPart, rest /= table_.halved_.points) {
    const std::size_t place = 4 * places[input] - 2 * kWhole * (rest % table_.halved_.points),
                      quarter = std::min<std::size_t>(place / kWhole, 1);
    point += step * quarter;
    sides[input] = {place - kWhole * quarter, step};
    in[input] = &places[input];
  }
  std::uint8_t* const points = quartered_.vertices.data();
  if (table_.points_) {
    std::ranges::sort(sides, std::greater(), &Side::weight);
    for (std::size_t before = kWhole; const Side& side : sides) {
      if (side.weight < before && !MakeQuarter(part, point, &points[point * table_.outputs_])) return false;
      before = side.weight;
      point += side.step;
    }
  } else {
    std::ranges::copy(table_.FindFinePoints(part), points);
  }
  const std::uint8_t* const own = points;
  md_tetrab_interp(quartered_, in.data(), PlanesOf(inks).data(), 1, &own);
  return true;
}

std::span<const double> GrowingTable::Maker::FindSourceAt(std::span<const double> places) {
  std::array<double, kMostInputs> bytes{};
  for (int input = 0; input < table_.inputs_; ++input)
    bytes[input] = table_.source_->ByteOf(input, places[input]);
  table_.source_->Find(std::span(bytes).first(table_.inputs_), device_);
  return device_;
}

std::span<const double> GrowingTable::Maker::FindSourceOf(std::span<const std::uint16_t> places) {
  std::array<double, kMostInputs> place{};
  std::ranges::transform(places, place.begin(), [](std::uint16_t at) { return at / 255.0; });
  return FindSourceAt(place);
}

GrowingTable::Maker::Place GrowingTable::Maker::FindPlace(std::size_t point, int partsOfStep) const {
  Place places{};
  const std::size_t points = partsOfStep * (table_.table_.points - 1) + 1;
  for (int input = table_.inputs_; input-- > 0; point /= points)
    places[input] = static_cast<double>(point % points) / partsOfStep;
  return places;
}

std::span<const double> GrowingTable::Maker::FindSource(std::size_t point, int partsOfStep) {
  return FindSourceAt(FindPlace(point, partsOfStep));
}

GrowingTable::Maker::Place GrowingTable::Maker::FindPlaceInPart(std::uint32_t part, std::size_t point) const {
  constexpr int kOnInput = 3;
  Place places = FindPlace(part, 2);
  for (int input = table_.inputs_; input-- > 0; point /= kOnInput)
    places[input] += static_cast<double>(point % kOnInput) / 4;
  return places;
}

std::span<const double> GrowingTable::Maker::FindSourceInPart(std::uint32_t part, std::size_t point) {
  return FindSourceAt(FindPlaceInPart(part, point));
}

std::size_t GrowingTable::Maker::FindNumber(std::uint32_t part, std::size_t point) const {
  constexpr int kOnInput = 3;
  std::size_t number = 1, step = 1;
  for (int input = table_.inputs_; input-- > 0; step *= 2 * table_.halved_.points) {
    number += step * (2 * (part % table_.halved_.points) + point % kOnInput);
    part /= table_.halved_.points;
    point /= kOnInput;
  }
  return number;
}
