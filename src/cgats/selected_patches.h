#pragma once

#include <memory>
#include <set>
#include <span>
#include <vector>

#include "cgats/new_table.h"
#include "colourdb/patch_grid.h"

class TLibrary;

// Tables of patches that stand in another one, and which these are.

// All patches so many times over.
NewTable RepeatPatches(const TCgats& table, int count);
// Without those whose device values an earlier one has.
NewTable RemoveRepeats(const TCgats& table);

// For each patch of the first table those of the second with exactly its device values. None, and a text,
// unless both have as many inks.
std::vector<std::set<int>> MapPatches(const TCgats& first, const std::shared_ptr<TCgats>& second,
                                      std::string& error);
// For each patch of the reference the first one of the source that differs by less than 0.09 percent in each
// ink. No table when one is missing.
NewTable SelectPatchesOf(const std::shared_ptr<TCgats>& reference, const TCgats& source);

// Those that print no inks but those of these columns, and only their device values. Null for a column that
// isn't there.
std::shared_ptr<TCgats> SelectPatchesOfInks(const TCgats& table, std::span<const unsigned> columns);

// The grids of a chart with less than `limit` patches, or just as many. Null when that can't be reached,
// and for a chart without a grid.
std::shared_ptr<TCgats> ThinOut(TLibrary& library, const TCgats& table, int limit,
                                TProcDataStructure::Patches counted);

// The numbers of so many patches in an order that looks random and is always the same.
std::vector<int> GetScrambledOrder(int count);
