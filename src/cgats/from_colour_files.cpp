#include <algorithm>

#include "cgats/exported_tables.h"
#include "colourdb/colour_files.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "tqor/cgats.h"

// Amounts of ink from the exchange files of colour books.

namespace {

constexpr const char* kNoAmounts =
    "This file cannot be used for importing exceptions. Please use a file that contains device coordinates.";

// 0 for colours that tell no amounts of ink.
std::size_t CountInks(const TLibrary& library, const TColourFileColour& colour) {
  for (const char* const ofColours : {"spec", "lab", "calibrator"})
    if (EqualsCi(colour.process, ofColours)) return 0;
  return library.GetProcFac()->GetNrs(colour.process);
}

std::shared_ptr<TCgats> MakeTable(const TCgats::Lists& lists, std::string* error) {
  auto table = std::make_shared<TCgats>(lists);
  if (table->GetErrorCode() == TCgats::kSound) return table;
  Tell(error, "CGATS Export error: " + table->GetErrorText());
  return nullptr;
}

}  // namespace

std::shared_ptr<TCgats> TQor_CGATSNewFromCIO(LibraryHandle library, const char* path, std::string* error) {
  return Exported(library, std::shared_ptr<TCgats>(), [&](TLibrary& tree) -> std::shared_ptr<TCgats> {
    const auto file = cdb_read_cio(Ostrel::FromUTF8String(View(path)));
    if (!file) {
      Tell(error, "Error reading cio file");
      return nullptr;
    }
    TCgats::Lists lists{.full = 100, .none = 0};
    std::size_t width = 0;
    for (const TColourFileColour& colour : file->colours) {
      const std::size_t inks = CountInks(tree, colour);
      if (inks == 0) continue;
      width = std::max(width, inks);
      lists.sampleNames.push_back(colour.name);
      lists.device.push_back(colour.values);
      lists.device.back().resize(inks);
    }
    for (std::vector<double>& amounts : lists.device) amounts.resize(width);
    if (!lists.device.empty()) return MakeTable(lists, error);
    Tell(error, kNoAmounts);
    return nullptr;
  });
}

std::shared_ptr<TCgats> TQor_CGATSNewFromCSV(const char* path, std::string* error) {
  return Guarded(std::shared_ptr<TCgats>(), [&]() -> std::shared_ptr<TCgats> {
    const auto colours = cdb_read_csv(Ostrel::FromUTF8String(View(path)));
    if (!colours || colours->empty()) {
      Tell(error, colours ? "The CSV file contains no colors." : "Error reading CSV file.");
      return nullptr;
    }
    TCgats::Lists lists{.full = 100, .none = 0};
    std::vector<std::string> books;
    for (const TCsvColour& colour : *colours) {
      lists.sampleNames.push_back(colour.name);
      lists.device.push_back(colour.values);
      books.push_back(colour.book);
    }
    auto table = MakeTable(lists, error);
    const bool hasBooks = std::ranges::any_of(books, [](const std::string& book) { return !book.empty(); });
    if (!table || !hasBooks || table->AddInkBookNames(books) == 0) return table;
    Tell(error, kNoAmounts);
    return nullptr;
  });
}
