/*
 * Replaces a book in older files by a JSON book of the same name. MigrateBook checks that nobody
 * is changing the book, has CopyAsJsonBook build the new one, stores it, and only then moves the
 * old files below the folder "idb.migrated". An empty folder ending in ".new" is there from before
 * the new book is stored until the old files move into it, so that a later run can tell a
 * migration that was cut short.
 */
#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <nlohmann/json.hpp>

#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/older_books.h"
#include "ink/database/tinkdatabase.h"
#include "library/json_files.h"
#include "library/tlibrary.h"
#include "platform/files/library_files.h"
#include "platform/text/names.h"

// Older books as JSON books.

namespace {

void CopyConversionTables(TInkBook& from, TInkBookJson& to) {
  // This refers to the book's own tables, which GetConversionTables makes anew when the library
  // has changed, so it must not be called again while they are in use.
  const auto& tables = from.GetConversionTables();
  const auto inks = from.GetInks();
  for (int number = 0; number <= static_cast<int>(TQor::InkSet::RGB); ++number) {
    const auto inkSet = static_cast<TQor::InkSet>(number);
    for (const auto& [table, guiName] : tables.GetTables(inkSet))
      for (const InkHandle& ink : inks)
        if (const auto* const values = tables.FindValues(table, ink->GetName()))
          to.SetConversionTableValues(inkSet, table, guiName, ink->GetName(), *values);
  }
}

}  // namespace

std::shared_ptr<TInkBookJson> TInkDatabase::CopyAsJsonBook(TInkBookRdb& book, std::string& reason) const {
  const auto [pages, columns, rows] = book.GetDimensions();
  nlohmann::json description{{"bookName", book.GetBookName()},
                             {"guiName", book.GetGuiName()},
                             {"dimensions", {pages, columns, rows}},
                             {"versionNumber", 17000},
                             {"measurementCondition", book.GetMeasurementCondition()},
                             {"writeProtected", false},
                             {"origin", static_cast<unsigned>(book.GetInkBookType())}};
  if (book.GetPrintingTechnique() != TInk::Description().printingTechnique)
    description["printingTechnique"] = book.GetPrintingTechnique();
  const auto copy = GetJsonBookFactory()->MakeBook(description, 0, TInkBookJson::Origin::created);
  if (!copy || !book.LoadInks()) {
    reason = copy ? "The files of the ink book \"" + book.GetBookName() + "\" are damaged."
                  : "Its name cannot be that of a JSON book, which is in UTF-8.";
    return nullptr;
  }
  std::vector<InkHandle> inks = book.GetInks();
  // Those without a place come last, so that they take nobody else's.
  const auto positionOf = [&](const InkHandle& ink) { return book.GetPositionOfInk(ink->GetName()); };
  std::ranges::stable_partition(inks, [&](const InkHandle& ink) { return bool(positionOf(ink)); });
  for (const InkHandle& ink : inks)
    if (const ChangeOutcome added = copy->AddInk(*ink, positionOf(ink), ink->GetName()); !added) {
      reason = added.WhyNot();
      if (!CanBeStored(ink->GetName())) reason += " Give the ink another name first.";
      return nullptr;
    }
  CopyConversionTables(book, *copy);
  // The copy starts without protection and gets it only when all inks and tables are in. Either
  // kind of protection of the old book becomes this one.
  if (book.IsWriteProtected() || book.IsSystemWriteProtected()) copy->SetWriteProtected(true);
  return copy;
}

bool TInkDatabase::MigrateBook(std::string_view name, std::string& error) {
  error.clear();
  // The result is only looked at further down, as it does not matter for a book that needs no
  // copy.
  const bool isFree = WaitForFiles(name);
  const auto lock = Lock();
  const auto fail = [&](std::string_view reason) {
    error = "Can not migrate ink book " + std::string(name) + ": " + std::string(reason);
    return false;
  };
  const auto found = FindBookItself(name);
  // A book that is JSON already needs nothing, so that a second call succeeds.
  if (std::dynamic_pointer_cast<TInkBookJson>(found)) return true;
  const auto book = std::dynamic_pointer_cast<TInkBookRdb>(found);
  if (!book) {
    // The name may still lead to a book that is called otherwise, and then the message tells its
    // real name.
    const auto shown = FindBook(name);
    return fail(shown ? "its name is " + shown->GetBookName() : "it is unknown or damaged");
  }
  if (!isFree || book->IsLockedFromOutside()) return fail("somebody is changing it");
  // New names are saved first; if that fails, nothing has been copied or moved yet.
  if (book->HasNewNames())
    if (const ChangeOutcome saved = book->Flush(); !saved) return fail(saved.WhyNot());
  if (const ChangeOutcome open = book->PrepareForEdit(); !open) return fail(open.WhyNot());

  // Older books hide JSON books of their names unless the read area has a registry. So until the old files
  // are gone either the old or the new book is there whole.
  const auto jsonBooks = GetJsonBookFactory();
  if (book->IsInReadArea() && !jsonBooks->IsRegistryLoaded()) return fail("its files can only be read");
  const std::string bookName = book->GetBookName();
  const fs::path folder = GetLibrary()->GetPath("idb.migrated", {}, {}, "w"),
                 backup = folder / TQor_EncodeIllegalCharacters(bookName), begun = backup.native() + ".new";
  // As long as this folder is empty, the new book is a copy that a killed program has left. Any other is
  // somebody's own.
  boost::system::error_code failure;
  // Must be looked at before the folder is removed below, which wipes out the only sign of a
  // leftover.
  const bool isLeftover = IsDirectory(begun) && fs::is_empty(begun, failure);
  jsonBooks->ListIfStored(bookName);
  if (jsonBooks->FindBook(bookName) && !(isLeftover && jsonBooks->RemoveBook(bookName)))
    return fail("another book has its name");
  TLibrary::RemoveDirectoryTree(begun);
  // Holds for a folder that cannot be made; CopyAsJsonBook puts its own reason here when it fails.
  std::string reason = "The folder " + Ostrel::ToUTF8String(begun) + " cannot be made.";
  const auto copy = MakeFolder(begun) ? CopyAsJsonBook(*book, reason) : nullptr;
  const ChangeOutcome stored = copy ? copy->Flush() : ChangeOutcome::Refused(reason);
  if (!stored || !book->MoveFiles(begun)) {
    // Otherwise the new book would stay beside the old one, and the next call would refuse because
    // of its name.
    if (stored) jsonBooks->RemoveBook(bookName);
    TLibrary::RemoveDirectoryTree(begun);
    return fail(stored ? "the old files cannot be moved"
                       : "the new book cannot be stored. " + stored.WhyNot());
  }
  // The backup of an earlier migration is kept until the new one is complete. If the rename fails,
  // the old files stay in the folder with ".new", and the migration still counts as done.
  TLibrary::RemoveDirectoryTree(backup);
  fs::rename(begun, backup, failure);
  olderBooks_->CloseBook(bookName);
  SaveNewInkNames(bookName);
  return true;
}
