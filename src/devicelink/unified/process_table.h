#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/table/table_sampling.h"

struct UnifiedGrid;

inline constexpr std::size_t kMostInksOfProcessTable = 4;

// Colours of all inks of a source, from 0 to 255, to amounts of what is printed. Nothing when one fails.
using PrintColours = std::function<std::optional<std::vector<float>>(std::span<const std::uint8_t> colours)>;

// What a unified link prints where there is no spot ink, as a table like those of links that know none. Its
// inputs are the first inks of the grid, with so many points on each; with those of the grid for none. Null
// when a colour fails.
std::unique_ptr<const md_tetrab> MakeProcessTable(const UnifiedGrid& grid, std::size_t printedInks,
                                                  int points, const PrintColours& print);
