/*
 * Translates between CMYK charts and tables of ink sets with extra inks. SpreadOverInkSet brings
 * the columns into CMYK order, makes one copy for each substitution of the ink set, merges them
 * and drops the repeats. SplitIntoSections goes the other way: it recognises the inks of the
 * columns, lists four columns for each section and cuts out the rows that print nothing else.
 */
#include "cgats/sections.h"

#include <algorithm>
#include <array>

#include "cgats/chart.h"
#include "cgats/column_inks.h"
#include "cgats/merge.h"
#include "cgats/selected_patches.h"
#include "cgats/table_patch.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"

using TQor::InkSet;
using TQor::InkSetInk;

namespace {

// The columns of four inks that print together.
using Section = std::vector<int>;

// Cyan, magenta, yellow and black, then the same for each extra ink in the place of the one opposite, as ink
// sets list them. Orange counts as red and violet as blue. None when one of the inks is missing.
std::vector<Section> FindSections(std::vector<InkSetInk> inks) {
  // The order matters: the places below are positions in this list.
  constexpr std::array kProcess{InkSetInk::Cyan, InkSetInk::Magenta, InkSetInk::Yellow, InkSetInk::Black};
  constexpr std::pair<InkSetInk, int> kPlaces[] = {
      {InkSetInk::Red, 0}, {InkSetInk::Green, 1}, {InkSetInk::Blue, 2}};
  std::ranges::transform(inks, inks.begin(), StandardizeInkSetInk);
  Section process;
  for (const InkSetInk ink : kProcess) {
    const auto column = std::ranges::find(inks, ink);
    if (column == inks.end()) return {};
    process.push_back(static_cast<int>(column - inks.begin()));
  }
  std::vector<Section> sections{process};
  for (const auto& [extra, place] : kPlaces)
    for (std::size_t column = 0; column < inks.size(); ++column)
      if (inks[column] == extra) {
        sections.push_back(process);
        // Columns of cyan, magenta, yellow, black, red and green give 0 1 2 3, then 4 1 2 3 for
        // red and 0 5 2 3 for green.
        sections.back()[place] = static_cast<int>(column);
      }
  return sections;
}

}  // namespace

std::shared_ptr<TCgats> SpreadOverInkSet(const TCgats& table, InkSet inkSet) {
  const auto cmyk = GetInkSetInksInInkSet(InkSet::CMYK);
  const auto inks = table.IsCMYKDefined() ? cmyk : GetNamedInks(table);
  const bool areNamed = std::ranges::find(inks, InkSetInk::None) == inks.end();
  // Four columns whose inks are all named must be those of CMYK, in any order. A single one
  // without a name lets them pass uncompared.
  if (inks.size() != cmyk.size() || (areNamed && !std::ranges::is_permutation(inks, cmyk))) return nullptr;
  const TCgats ordered = OrderColumns(table, inks, cmyk);
  std::vector<std::shared_ptr<TCgats>> parts;
  for (const auto& places : GetExtraInkChannelSubstitutions(inkSet))
    parts.push_back(std::make_shared<TCgats>(ordered, places, 0));
  const auto merged = MergeTables(parts, inkSet).table;
  // Patches without the replaced ink, such as pure black, come out the same in several copies and
  // are kept once.
  return merged ? RemoveRepeats(*merged).table : nullptr;
}

std::vector<std::shared_ptr<TCgats>> SplitIntoSections(TLibrary& library, const TCgats& table,
                                                       Sections wanted) {
  std::string reason;
  const auto inks = FindTableInks(library, table, InkSet::Unknown, reason);
  const auto sections = FindSections(inks ? inks->inks : RecogniseInks(library, table));
  // Plain CMYK is returned whole, whatever is wanted and even without measurements. With one of
  // the four inks missing there are no sections, and the list stays empty.
  if (sections.size() == 1) return {std::make_shared<TCgats>(table)};
  std::vector<std::shared_ptr<TCgats>> tables;
  if (!table.ContainsLab() && !table.ContainsWaveLengths()) return tables;
  for (const Section& section : sections) {
    // Rows are chosen while all columns are still there, since the other inks decide. Only then
    // are the columns cut down to the section.
    auto part = std::make_shared<TCgats>(TCgats(table, FindRowsOfInks(table, section)), section, 0);
    if (wanted == Sections::all || Chart::IsIn(library, {*part})) tables.push_back(std::move(part));
  }
  return tables;
}
