/*
 * Links places in a cube, three numbers from 0 to 1, with ink amounts and with the Lab that these
 * print. The constructor fills the cube by a rule, and TakeLabs adds the colours in the same order
 * of points. Find then leads from a Lab to a place, so it needs TakeLabs first, and GetDevice from
 * a place to device values.
 */
#include "devicelink/unified/ink_cloud.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

// Calls visit(index, place) for all points, in the order in which the table holds them.
template <class Visit>
void ForPoints(const md_tetrad& table, Visit visit) {
  std::array<std::int32_t, 3> index{};
  do {
    std::array<double, 3> place;
    std::ranges::transform(index, place.begin(), [&](std::int32_t i) { return table.coordinates[i]; });
    visit(index, place);
  } while (md_tetrad_scan_vertex(table, index.data()));
}

void Limit(std::span<double> amounts, const InksOfCloud& inks) {
  for (double& amount : amounts) amount = std::clamp(amount, 0.0, 1.0);
  // Black keeps its amount and the others share what is left. With a limit of 3, black 0.8 and
  // others of 2.75 in sum, these are multiplied by 2.2 / 2.75 = 0.8.
  const double black = std::min(amounts[inks.black], inks.mostInk);
  const double others = std::accumulate(amounts.begin(), amounts.end(), 0.0) - amounts[inks.black];
  if (black + others <= inks.mostInk) return;
  // `others` is above 0 here, as black alone doesn't exceed the limit. The loop scales black as
  // well, so it is set again afterwards.
  for (double& amount : amounts) amount *= (inks.mostInk - black) / others;
  amounts[inks.black] = black;
}

}  // namespace

InkCube::InkCube(const InksOfCloud& inks, int pointsPerSide, const Rule& rule)
    : devices_(md_tetrad_new(3, inks.count, pointsPerSide, 0, 1)) {
  std::vector<double> amounts(inks.count);
  ForPoints(*devices_, [&](const auto& index, const auto& place) {
    // Cleared for each point, so that a rule may set just the inks that it uses.
    std::ranges::fill(amounts, 0.0);
    rule(place, amounts);
    Limit(amounts, inks);
    std::ranges::transform(amounts, md_tetrad_vertex_get(*devices_, index.data()),
                           [](double amount) { return 1 - amount; });
  });
}

std::span<const double> InkCube::TakeLabs(std::span<const double> labs) {
  constexpr double kStep = 0.25;
  places_ = TClusterGroup::Create(3, 0, 128, kStep, -128, 128, kStep, -128, 128, kStep, 50'000);
  // Takes three numbers for each point of the cube, 2187 for 9 points per side, and returns the
  // rest of the list. A shorter list is not allowed.
  ForPoints(*devices_, [&](const auto&, const auto& place) {
    places_->AddPoint(place, labs.first<3>());
    labs = labs.subspan(3);
  });
  places_->UpdateForAddedPoints();
  return labs;
}

std::optional<double> InkCube::Find(std::span<const double, 3> lab, double limit,
                                    std::span<double, 3> place) const {
  const auto found = places_->InterpolateWithin(lab, std::array{0.0, 0.0, 0.0, 0.0}, limit, place);
  return found ? std::optional(-*found) : std::nullopt;
}

void InkCube::GetDevice(std::span<const double, 3> place, std::span<double> device) const {
  md_tetrad_interp(*devices_, place.data(), device.data());
}

InkCube::Rule Deepen(InkCube::Rule rule, const InksOfCloud& inks) {
  return [rule = std::move(rule), inks](const std::array<double, 3>& place, std::span<double> amounts) {
    constexpr double kSolidBlack = 5.0 / 6;
    // The old rule is squeezed into the first five sixths: 0.5 asks it for 0.6. Beyond them it is
    // asked for 1.
    rule({std::min(place[0] / kSolidBlack, 1.0), place[1], place[2]}, amounts);
    // Rises from 0 to 1 over the last sixth. At 11/12 it is 0.5, which lifts a cyan of 0.4 to 0.7
    // and halves red, green and blue.
    const double depth = std::max(0.0, (place[0] - kSolidBlack) / (1 - kSolidBlack));
    for (const int ink : {inks.cyan, inks.magenta, inks.yellow})
      amounts[ink] = std::lerp(std::clamp(amounts[ink], 0.0, 1.0), 1.0, depth);
    for (const int ink : {inks.red, inks.green, inks.blue})
      if (ink >= 0) amounts[ink] *= 1 - depth;
  };
}
