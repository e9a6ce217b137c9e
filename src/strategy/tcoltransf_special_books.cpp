/*
 * Chooses, for each special ink book, between its conversion tables and the output profile. An
 * option is a position in the book's list of tables, and a number past the last table means the
 * output profile.
 */
#include <algorithm>

#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// Ink books whose colours come with the amounts of ink that print them.

TQor::ColTransfPantoneOption TColTransf::GetForPantone(std::string_view book) {
  return GetForPantoneGUI(book) < std::ssize(GetConversionTables(book)->names)
             ? TQor::ColTransfPantoneOption::ConversionTable
             : TQor::ColTransfPantoneOption::OutputProfile;
}

std::vector<std::string> TColTransf::GetForPantoneOptions(std::string_view book) {
  if (!FindBookOfAnyKind(book)) return {};
  std::vector<std::string> options = GetConversionTables(book)->guiNames;
  // Stands after the tables, so that its position is a number that no table has.
  options.emplace_back(GetInkOptionName(TQor::ColTransfInkOption::OutputProfile));
  return options;
}

void TColTransf::SetForPantone(int option, std::string_view book) {
  const auto number = FindBookOfAnyKind(book);
  if (!number || option < 0) return;
  const auto tables = GetConversionTables(book);
  const bool isTable = option < std::ssize(tables->names);
  // The name is kept beside the number, because positions can shift when the list of tables
  // changes.
  settings_.specialBooks[*number] = {option, isTable ? tables->names[option] : std::string()};
  Discard(kNothingElse);
}

void TColTransf::UpdateSpecialInkConversionTables(TableChoice choice) {
  for (std::size_t book = 0; book < kSpecialBooks; ++book) {
    const auto tables = GetConversionTables(kSpecialBookNames[book]);
    SpecialBookChoice& chosen = settings_.specialBooks[book];
    // Looks for the stored name, not the number. A choice whose table is gone returns to the
    // default, even with TableChoice::keep.
    const bool exists = std::ranges::find(tables->names, chosen.table) != tables->names.end();
    if (choice == TableChoice::reset || !exists) chosen = {};
  }
}
