/*
 * Turns the colours of cio and CSV files into tables of ink amounts, where 100 is full and 0 is
 * none. Each reader gathers names and amounts row by row, builds the table through Checked, and
 * reports failure as a text in the result.
 */
#include "cgats/from_colour_files.h"

#include <algorithm>

#include "colourdb/colour_files.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

namespace {

constexpr const char* kExportError = "CGATS Export error: ";
constexpr const char* kNoAmounts =
    "This file cannot be used for importing exceptions. Please use a file that contains device coordinates.";

// 0 for colours that tell no amounts of ink.
std::size_t CountInks(const TLibrary& library, const TColourFileColour& colour) {
  for (const char* const ofColours : {"spec", "lab", "calibrator"})
    if (EqualsCi(colour.process, ofColours)) return 0;
  return library.GetProcFac()->GetNrs(colour.process);
}

}  // namespace

NewTable ReadAmountsFromCio(const TLibrary& library, const fs::path& file) {
  const auto content = cdb_read_cio(file);
  if (!content) return {.error = "Error reading cio file"};
  TCgats::Lists lists{.full = 100, .none = 0};
  std::size_t width = 0;
  for (const TColourFileColour& colour : content->colours) {
    const std::size_t inks = CountInks(library, colour);
    if (inks == 0 || colour.values.empty()) continue;
    width = std::max(width, inks);
    lists.sampleNames.push_back(colour.name);
    lists.device.push_back(colour.values);
    // Cuts or fills the amounts to the inks of the colour's own process, with 0 for missing ones.
    lists.device.back().resize(inks);
  }
  if (lists.device.empty()) return {.error = kNoAmounts};
  // Only now is the widest process known. Rows of 4 inks beside one of 6 get two more zeros, so
  // that all have the same columns.
  for (std::vector<double>& amounts : lists.device) amounts.resize(width);
  return Checked(std::make_shared<TCgats>(lists), kExportError);
}

NewTable ReadAmountsFromCsv(const fs::path& file) {
  const auto colours = cdb_read_csv(file);
  if (!colours) return {.error = "Error reading CSV file."};
  if (colours->empty()) return {.error = "The CSV file contains no colors."};
  TCgats::Lists lists{.full = 100, .none = 0};
  std::vector<std::string> books;
  for (const TCsvColour& colour : *colours) {
    lists.sampleNames.push_back(colour.name);
    lists.device.push_back(colour.values);
    books.push_back(colour.book);
  }
  NewTable made = Checked(std::make_shared<TCgats>(lists), kExportError);
  const bool hasBooks = std::ranges::any_of(books, [](const std::string& book) { return !book.empty(); });
  // The table is tested before its use, and books are added only if at least one colour names one.
  // Any result but 0 from adding them rejects the file.
  if (!made.table || !hasBooks || made.table->AddInkBookNames(books) == 0) return made;
  return {.error = kNoAmounts};
}
