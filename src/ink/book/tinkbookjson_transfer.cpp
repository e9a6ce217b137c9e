#include <algorithm>
#include <iterator>
#include <nlohmann/json.hpp>
#include <ostream>

#include "cloud/json_getters.h"
#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/standardinks.h"
#include "library/json_files.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/file_packer.h"
#include "platform/text/fold.h"
#include "platform/text/numbers.h"

// Whole books under another name, in streams and archives.

using Json = nlohmann::json;
using TQor::InkBookType;
using TQor::InkBook::ConversionTables;

struct BookDocuments {
  std::shared_ptr<Json> book, inks, tints, conversionTables = std::make_shared<Json>();
};

namespace {

// In the order in which they are written.
constexpr struct {
  std::string_view inStream, inArchive;
  std::shared_ptr<Json> BookDocuments::*document;
} kParts[] = {{"ink_book", "_inkbook", &BookDocuments::book},
              {"inks", "_inks", &BookDocuments::inks},
              {"tints_and_overprints", "_tintsandoverprints", &BookDocuments::tints},
              {"conversion_tables", {}, &BookDocuments::conversionTables}};  // in no archive
constexpr std::string_view kEndMarker = "@ENDINKBOOKJSONFIELD";
constexpr int kArchiveVersion = 17000;

int PercentBefore(std::size_t part) { return static_cast<int>(100 * part / std::size(kParts)); }

bool ReadDocument(std::string text, std::shared_ptr<Json>& document) {
  auto value = JsonFromText(std::move(text));
  if (value) document = std::make_shared<Json>(std::move(*value));
  return value.has_value();
}

// False when it is cut or damaged.
bool ReadStream(std::istream& in, const std::function<void(int percent)>& progress,
                BookDocuments& documents) {
  if (!(in >> OpenBracket)) return false;
  const BlockEnd end = ReadFields(in, kEndMarker, [&](const std::string& key) {
    const auto part = std::ranges::find(kParts, key, [](const auto& each) { return each.inStream; });
    if (part == std::end(kParts)) return FieldAnswer::unknown;
    if (progress) progress(PercentBefore(part - kParts));
    std::string text;
    return ReadString(in, text) && ReadDocument(std::move(text), documents.*part->document)
               ? FieldAnswer::read
               : FieldAnswer::stop;
  });
  return end == BlockEnd::closed;
}

// Presses and ink sets look for their inks in the books of these names. Another book may have the name when
// it has the inks.
bool HidesStandardInks(TInkBookJson& book) {
  if (!IsStandardInkBook(book.GetBookName())) return false;
  for (int ink = 0; ink <= static_cast<int>(TQor::InkSetInk::Violet); ++ink) {
    const TQor::InkInfo standard(static_cast<TQor::InkSetInk>(ink));
    if (EqualsCi(standard.GetBookName(), book.GetBookName()) && !book.GetInk(standard.GetInkName()))
      return true;
  }
  return false;
}

}  // namespace

bool TInkBookJson::ToBinaryStream(std::ostream& out, const std::function<void(int percent)>& progress) {
  if (!LoadWhole()) return false;
  auto book = std::make_shared<Json>(*book_);
  if (GetInkBookType() == InkBookType::Cloud) EndSharing(*book);
  const BookDocuments documents{std::move(book), inks_, tints_,
                                std::make_shared<Json>(GetConversionTables().ToJson())};
  out << OpenBracket;
  for (const auto& part : kParts) {
    WriteWord(out, part.inStream);
    WriteString(out, (documents.*part.document)->dump());
    out << ' ' << kEndMarker << ' ';
    if (progress) progress(PercentBefore(&part + 1 - kParts));
  }
  out << CloseBracket;
  return out.good();
}

std::unique_ptr<BookDocuments> TInkBookJson::CopyAsLocalBook() {
  const InkBookType type = GetInkBookType();
  const bool isShared = type == InkBookType::Cloud;
  if (type == InkBookType::UsedToBeCloud || (isShared && IsWriteProtected()) || !LoadWhole()) return nullptr;
  const auto copy = [](Json document) { return std::make_shared<Json>(std::move(document)); };
  auto documents = std::make_unique<BookDocuments>(copy(*book_), copy(*inks_), copy(*tints_),
                                                   copy(GetConversionTables().ToJson()));
  if (isShared) {
    (*documents->book)["origin"] = static_cast<unsigned>(InkBookType::Local);
    (*documents->book)["writeProtected"] = false;
  }
  return documents;
}

bool TInkBookJson::SaveAs(std::string_view name, std::string_view guiName) {
  const auto factory = factory_.lock();
  const auto copy = CopyAsLocalBook();
  if (!factory || !copy) return false;
  const auto hasAbbreviation = [](const Json& entry) {
    return !TQor::JsonGetOptionalString(entry, "abbr", {}).empty();
  };
  (*copy->book)["abbreviations"] = std::ranges::any_of((*copy->inks)[kInks], hasAbbreviation);
  (*copy->book)["writeProtected"] = false;
  return factory->TakeIn(*copy, name, guiName.empty() ? name : guiName, Existing::replace) != nullptr;
}

bool TInkBookJson::ExportToArchive(FilePacker& packer, std::string& error) {
  const auto documents = CopyAsLocalBook();
  if (!documents) return false;
  packer.WriteString(std::to_string(kArchiveVersion));
  for (const auto& part : kParts)
    if (!part.inArchive.empty() && packer.GetError() == FilePacker::done)
      packer.AddFileAsBuffer(
          {GetBookName() + std::string(part.inArchive), ((*documents).*part.document)->dump()});
  return packer.GetError(&error) == FilePacker::done;
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::TakeIn(BookDocuments& documents, std::string_view name,
                                                          std::string_view guiName, Existing existing) {
  if (!documents.book || !documents.inks || !documents.tints || !documents.book->is_object()) return nullptr;
  if (!name.empty()) (*documents.book)["bookName"] = name;
  if (!guiName.empty()) (*documents.book)["guiName"] = guiName;
  const auto book = MakeBook(*documents.book, 0, TInkBookJson::Origin::created);
  if (!book || book->GetVersionNumber() > TInkBookJson::kNewestVersion ||
      !book->InstallInks(std::move(*documents.inks), documents.tints))
    return nullptr;
  book->conversionTables_ =
      std::make_unique<ConversionTables>(ConversionTables::FromJson(*documents.conversionTables));

  const auto former = FindBook(book->GetBookName());
  if (former && (existing == Existing::keep || former->GetArea() != 0)) return nullptr;
  const bool isTaken =
      existing == Existing::keep && GetTypeOfStoredBook(*this, book->GetBookName()) != InkBookType::None;
  if (isTaken || HidesStandardInks(*book)) return nullptr;
  if (existing == Existing::replace) {
    book->lock_ = former && former->lock_ ? former->lock_ : book->GetFiles().Lock();
    if (!book->lock_) return nullptr;
  }
  if (!book->Flush()) return nullptr;
  if (former) former->Detach();
  List(book);
  return book;
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::ReadFromArchive(FilePacker& packer, std::string_view name,
                                                                   std::string& error) {
  constexpr std::string_view kNotTaken = "The ink book in the archive cannot be read or stored";
  const auto fail = [&error](std::string_view text) {
    error = text;
    return std::shared_ptr<TInkBookJson>();
  };
  constexpr std::string_view kExists = "Temporary book name already exists!";
  if (FindBook(name)) return fail(kExists);
  std::string version;
  if (packer.ReadString(version) != FilePacker::done) return fail("Error reading version number");
  std::string_view digits = version;
  if (ScanNumber<int>(digits).value_or(0) > TInkBookJson::kNewestVersion)
    return fail("This inkbook is only supported in a newer application version.");

  BookDocuments documents;
  for (const auto& part : kParts) {
    PackedFile file;
    if (part.inArchive.empty()) continue;
    if (packer.UnpackFileAsBuffer(file) != FilePacker::done) {
      packer.GetError(&error);
      return nullptr;
    }
    if (!ReadDocument(std::move(file.bytes), documents.*part.document)) return fail(kNotTaken);
  }
  const auto own = TQor::JsonGetOptionalString(*documents.book, "bookName", {});
  if (name.empty() && FindBook(own)) return fail(kExists);
  const auto book = TakeIn(documents, name, {}, Existing::keep);
  return book ? book : fail(kNotTaken);
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::ReadFromBinaryStream(
    std::string_view name, std::string_view guiName, std::istream& in, Existing existing,
    const std::function<void(int percent)>& progress) {
  BookDocuments documents;
  if (!ReadStream(in, progress, documents)) {
    BadInputOn(in);
    return nullptr;
  }
  auto book = TakeIn(documents, name, guiName, existing);
  if (book && progress) progress(100);
  return book;
}
