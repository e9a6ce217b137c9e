/*
 * Moves single ink books in and out of the database as binary streams, packed inks or archive
 * files. Exports all go through GetJsonForm, which turns an older book into a JSON copy first, so
 * only one form is ever written. Imports go through the JSON book factory, except colour files,
 * which are converted straight into the database. The stream and packer methods take the database
 * lock themselves, and the file methods at the end build on the packer ones.
 */
#include "colourdb/colour_files.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/book/tinkbookrdb.h"
#include "ink/database/cio_import.h"
#include "ink/database/tinkdatabase.h"
#include "platform/streams/file_packer.h"
#include "platform/text/messages.h"

// Takes no lock itself; the exports here hold one around the call. A failed copy is told through
// `reason`, or as a message when that is null. If GetBook gives null, the result is null and
// `reason` stays untouched.
std::shared_ptr<TInkBookJson> TInkDatabase::GetJsonForm(std::string_view name, std::string* reason) const {
  const auto book = GetBook(name);
  const auto older = std::dynamic_pointer_cast<TInkBookRdb>(book);
  if (!older) return std::dynamic_pointer_cast<TInkBookJson>(book);
  std::string why;
  auto copy = CopyAsJsonBook(*older, why);
  if (!copy && !reason) error_mess_fl(why);
  if (!copy && reason) *reason = why;
  return copy;
}

bool TInkDatabase::ExportBookToStream(std::string_view book, std::ostream& out, const Progress& progress,
                                      const std::vector<std::string>& inks) {
  const auto lock = Lock();
  const auto found = GetJsonForm(book);
  return found && found->ToBinaryStream(out, progress, inks);
}

std::shared_ptr<TInkBook> TInkDatabase::ImportBookFromStream(std::string_view name, std::string_view guiName,
                                                             std::istream& in, Existing existing,
                                                             const Progress& progress) {
  const auto lock = Lock();
  return GetJsonBookFactory()->ReadFromBinaryStream(name, guiName, in, existing, progress);
}

std::optional<PackedBook> TInkDatabase::PackInks(std::string_view book,
                                                 const std::vector<std::string>& inks) {
  const auto lock = Lock();
  const auto found = GetJsonForm(book);
  return found ? found->Pack(inks) : std::nullopt;
}

bool TInkDatabase::ExportJsonBookToArchive(FilePacker& packer, std::string_view book, std::string& error) {
  if (packer.GetError(&error) != FilePacker::done) return false;
  // Set beforehand because GetJsonForm gives no reason when there is no book to convert. A more
  // exact reason replaces it, and only success clears it.
  error = "Can not export ink book " + std::string(book);
  const auto lock = Lock();
  const auto found = GetJsonForm(book, &error);
  const bool isExported = found && found->ExportToArchive(packer, error);
  if (isExported) error.clear();
  return isExported;
}

std::shared_ptr<TInkBook> TInkDatabase::ImportJsonBookFP(FilePacker& packer, std::string_view name,
                                                         std::string& error) {
  error.clear();
  const auto lock = Lock();
  return GetJsonBookFactory()->ReadFromArchive(packer, name, error);
}

// ---- archives of one book, for hosts ----

namespace {

constexpr std::string_view kBookArchive = "Ink Book Archive ver1.0";

// A book in an older form of exchange. `error` already tells why the file is no archive.
std::shared_ptr<TInkBook> ImportColourFile(TInkDatabase& inks, const fs::path& file, std::string_view name,
                                           std::string& error) {
  const auto colours = cdb_read_cio(file);
  if (!colours) return nullptr;
  // Without a name the book is called after its file: "Pastel.cio" becomes "Pastel".
  const std::string book = name.empty() ? Ostrel::ToUTF8String(file.stem()) : std::string(name);
  // A taken name is refused before the conversion starts, so an existing book is not touched.
  const ChangeOutcome imported = inks.ResolveBookName(book)
                                     ? ChangeOutcome::Refused(TInkBookJsonFactory::TellTaken(book))
                                     : cdb_cio_to_cdb(inks, *colours, book);
  error = imported.WhyNot();
  return imported ? inks.GetBook(book) : nullptr;
}

}  // namespace

bool TInkDatabase::ExportBook(std::string_view book, const fs::path& archive, std::string& error) {
  FilePacker packer(archive, FilePacker::write, std::string(kBookArchive) + ": " + std::string(book));
  if (!ExportJsonBookToArchive(packer, book, error)) return false;
  packer.Close();
  // Asked again after Close, so that a failure while closing also fails the export.
  return packer.GetError(&error) == FilePacker::done;
}

std::shared_ptr<TInkBook> TInkDatabase::ImportBook(const fs::path& archive, std::string_view name,
                                                   std::string& error) {
  FilePacker packer(archive, FilePacker::read);
  if (packer.GetError(&error) != FilePacker::done) return ImportColourFile(*this, archive, name, error);
  const std::string& description = packer.GetDescription();
  // Only the text before the first colon counts: "Ink Book Archive ver1.0: Pastel" passes,
  // whatever the book's name holds. Without a colon the whole description is compared.
  if (description.substr(0, description.find(':')) != kBookArchive) {
    error = Ostrel::ToUTF8String(archive) + " is no archive of an ink book";
    return nullptr;
  }
  return ImportJsonBookFP(packer, name, error);
}
