#include <cstdint>
#include <cstdlib>
#include <nlohmann/json.hpp>
#include <sstream>

#include "empty_library.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookjsonfactory.h"

using nlohmann::json;

namespace {

std::string HashOf(TInkBookJson& book) {
  bool failed = false;
  return book.GetContentHash(failed);
}

// Whatever was taken for a book is whole, and comes back from a stream with the same content.
void Examine(TInkBookJsonFactory& books, TInkBookJson& book) {
  std::stringstream stream;
  if (!book.ToBinaryStream(stream)) return;
  for (const InkHandle& ink : book.GetInks()) {
    ink->LoadAllData();
    const TBookPosition position = book.GetPositionOfInk(ink->GetName());
    if (book.GetInk(ink->GetName()) != ink || (position && book.FindInk(position) != ink)) std::abort();
  }
  const TBookPosition free = book.GetFreePosition({}, TInkBook::WhenFull::fail);
  if (free && (!book.IsValidPosition(free) || book.FindInk(free))) std::abort();

  const auto copy = books.ReadFromBinaryStream("Copy", {}, stream, TInkBookJsonFactory::Existing::replace);
  if (!copy || HashOf(*copy) != HashOf(book) ||
      copy->GetConversionTables().ToJson() != book.GetConversionTables().ToJson())
    std::abort();
}

}  // namespace

// Takes a stream, or the documents of a stored book, one a line: its entry in the registry, its inks, their
// tints and its conversion tables.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const EmptyLibrary empty;
  std::istringstream in(std::string(reinterpret_cast<const char*>(data), size));

  if (in.peek() == '[') {
    const auto books = TInkBookJsonFactory::Create(empty.library);
    const auto book = books->ReadFromBinaryStream("Spots", {}, in, TInkBookJsonFactory::Existing::replace);
    if (book) Examine(*books, *book);
    return 0;
  }
  std::string line;
  std::getline(in, line);
  json entry = json::parse(line, nullptr, false);
  if (entry.is_discarded()) return 0;
  if (entry.is_object()) entry["bookName"] = "Spots";
  SaveFile(empty.root / "w/idb/inkbooks.json", json{{"inkBooks", {{"spots", entry}}}}.dump());
  for (const char* const place : {"inks", "tintsandoverprints", "conversiontables"}) {
    std::getline(in, line);
    fs::create_directories(empty.root / "w/idb" / place);
    SaveFile(empty.root / "w/idb" / place / "Spots.json", line);
  }
  const auto books = TInkBookJsonFactory::Create(empty.library);
  if (const auto book = books->FindBook("Spots")) Examine(*books, *book);
  return 0;
}
