#pragma once

#include <array>
#include <optional>
#include <span>

#include "inklimit/ink_limiter.h"

class TCgats;

// The patches that show how much ink is too much: combinations of three inks, each on every black and at
// every level, all in percent. At level 60 a combination has 60 % of its inks.
inline constexpr std::array<std::array<double, 3>, 13> kOverprints{{{100, 0, 0},
                                                                    {0, 100, 0},
                                                                    {0, 0, 100},
                                                                    {100, 100, 0},
                                                                    {100, 0, 100},
                                                                    {0, 100, 100},
                                                                    {100, 100, 100},
                                                                    {50, 100, 100},
                                                                    {100, 50, 100},
                                                                    {100, 100, 50},
                                                                    {50, 50, 100},
                                                                    {100, 50, 50},
                                                                    {50, 100, 50}}};
inline constexpr std::size_t kAllThreeInks = 6;  // of these
inline constexpr std::array kOverprintLevels{100., 98., 96., 94., 92., 90., 88., 86.,
                                             84.,  82., 80., 75., 70., 65., 60.};
inline constexpr std::array kOverprintBlacks{0., 60., 100.};

// How far each combination goes before more ink gains no colour. `places` tells for each ink of the chart its
// place in a combination, 3 for black and -1 for none. Nothing when a patch is missing.
std::optional<MeasuredReach> FindReach(const TCgats& chart, std::span<const int> places);
