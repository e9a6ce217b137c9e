/*
 * Answers questions about a book that need none of its inks: whether a position lies on its pages,
 * which processes and strategies of the library use it, and of which type a stored one is.
 */
#include "ink/book/tinkbook.h"

#include "ink/book/position_file.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"

using TQor::InkBookType;

bool TInkBook::IsValidPosition(TBookPosition position) const {
  const auto isWithin = [](int place, int end) { return place >= 0 && place < end; };
  // A dimension still at its default of -1 admits no place, as nothing is both at least 0 and
  // below -1.
  const TBookDimensions dimensions = GetDimensions();
  return isWithin(position.page, dimensions.pages) && isWithin(position.column, dimensions.columns) &&
         isWithin(position.row, dimensions.rows);
}

bool TInkBook::IsReferenced(TQor::InkReferences& users) const {
  // Emptied first, since the result is judged by these lists and must not count what the caller
  // left in them.
  users = {};
  if (const auto processes = GetLibrary()->GetProcFac())
    users.processes = processes->ScanProcesses({.book = GetBookName()});
  users.strategies = ListStrategiesForInkBook(*GetLibrary(), GetBookName());
  return !users.processes.empty() || !users.strategies.empty();
}

InkBookType GetTypeOfStoredBook(const TInkBookJsonFactory& jsonBooks, std::string_view name) {
  const bool isJsonBook = jsonBooks.FindBook(name) != nullptr;
  if (isJsonBook && jsonBooks.IsRegistryLoaded()) return InkBookType::Cloud;

  if (const auto positions = FindPositions(*jsonBooks.GetLibrary(), name)) return positions->type;
  return isJsonBook ? InkBookType::Cloud : InkBookType::None;
}
