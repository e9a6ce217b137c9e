#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/table/fine_table.h"

struct LinkEncoding;
struct UnifiedGrid;

inline constexpr std::size_t kMostInksOfProcessTable = 4;

// Colours of all inks of a source, from 0 to 255, to amounts of what is printed. Nothing when one fails.
using PrintColours = std::function<std::optional<std::vector<float>>(std::span<const std::uint8_t> colours)>;

// The cells of a table that need points of their own. Nothing when a colour fails or the job ends.
using FindFineCells = std::function<std::optional<FineCells>(
    const md_tetrab& table, const TableLayout& layout, const std::stop_token& end)>;

// What a unified link prints where there is no spot ink, as a table like those of links that know none. Its
// inputs are the first inks of the grid, with so many points on each; with those of the grid for none. Null
// when a colour fails.
std::unique_ptr<const FineTable> MakeProcessTable(const UnifiedGrid& grid, std::size_t printedInks,
                                                  int points, const PrintColours& print,
                                                  const FindFineCells& findFine, const LinkEncoding& encoding,
                                                  const std::stop_token& end);
