/*
 * Carries whole books, or chosen inks of them, through streams and archives and stores what
 * arrives in a library. On the way out, ToBinaryStream and Pack write the parts in the order of
 * kParts; on the way in, ReadStream and Unpack collect them in a BookDocuments, from which
 * MakeBookOf makes a book in memory. It isn't on disk until Store has checked its name and flushed
 * it. When an archive brings a book whose name is listed already, AddMissingInks builds a merged
 * book and stores that in place of the listed one.
 */
#include <algorithm>
#include <nlohmann/json.hpp>
#include <ostream>
#include <sstream>

#include "ink/book/conversion_tables.h"
#include "ink/book/tinkbookjson.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "ink/presses_of_inks.h"
#include "inkset/standardinks.h"
#include "library/tlibrary.h"
#include "platform/streams/field_stream.h"
#include "platform/streams/file_packer.h"
#include "platform/text/fold.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"

// Whole books under another name, in streams and archives.

using Json = nlohmann::json;
using TQor::InkBookType;

// The conversion tables start as a null document and not as a null pointer, because archives and
// downloads bring none and MakeBookOf dereferences the pointer in any case.
struct BookDocuments {
  std::shared_ptr<Json> book, inks, tints, conversionTables = std::make_shared<Json>();
};

namespace {

// In the order in which they are written.
constexpr struct {
  // The member pointer lets the same loop serve every part. Archives rely on this order when
  // written and when read, since Unpack tells their documents apart by position; in a stream the
  // key tells them.
  std::string_view inStream, inArchive;
  std::shared_ptr<Json> BookDocuments::*document;
} kParts[] = {{"ink_book", "_inkbook", &BookDocuments::book},
              {"inks", "_inks", &BookDocuments::inks},
              {"tints_and_overprints", "_tintsandoverprints", &BookDocuments::tints},
              {"conversion_tables", {}, &BookDocuments::conversionTables}};  // in no archive
constexpr std::string_view kEndMarker = "@ENDINKBOOKJSONFIELD";
constexpr int kArchiveVersion = 17000;

// With four parts this gives 0, 25, 50 and 75, and 100 once the index has passed the last one.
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
  // A part that is absent isn't noticed here: its pointer stays null and MakeBookOf refuses the
  // book, except for the conversion tables, which stay a null document. A text that isn't JSON
  // stops the reading.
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
  // Goes through the inks up to Violet, but counts just those whose standard book is this one. A
  // single one that the book lacks is enough for true.
  for (int ink = 0; ink <= static_cast<int>(TQor::InkSetInk::Violet); ++ink) {
    const TQor::InkInfo standard(static_cast<TQor::InkSetInk>(ink));
    if (EqualsCi(standard.GetBookName(), book.GetBookName()) && !book.GetInk(standard.GetInkName()))
      return true;
  }
  return false;
}

}  // namespace

std::shared_ptr<Json> TInkBookJson::Select(const std::shared_ptr<Json>& document, const char* member,
                                           const std::vector<std::string>& inks) const {
  // An empty list means all inks, and then the result is the document itself, so whoever wants to
  // change it must copy it first. With a list, names that have no entry are left out silently.
  if (inks.empty()) return document;
  const Json& entries = JsonHelpers::FindConstJsonRefInJson(*document, member);
  Json chosen = Json::object();
  for (const std::string& ink : inks)
    if (const auto entry = entries.find(table_.FindKey(ink)); entry != entries.end())
      chosen[entry.key()] = *entry;
  return std::make_shared<Json>(Json{{member, std::move(chosen)}});
}

bool TInkBookJson::ToBinaryStream(std::ostream& out, const std::function<void(int percent)>& progress,
                                  const std::vector<std::string>& inks) {
  if (!LoadWhole()) return false;
  // A copy, because EndSharing changes the description and the book itself stays shared.
  auto book = std::make_shared<Json>(*book_);
  if (GetInkBookType() == InkBookType::Cloud) EndSharing(*book);
  const BookDocuments documents{std::move(book), Select(TellPrintedColours(), kInks, inks),
                                Select(tints_, kTints, inks),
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

ChangeOutcome TInkBookJson::CheckCopying() {
  const InkBookType type = GetInkBookType();
  if (type == InkBookType::UsedToBeCloud || (type == InkBookType::Cloud && IsWriteProtected()))
    return Refuse("is or was shared by others, and must not be copied");
  return LoadWhole() ? ChangeOutcome() : RefuseDamaged();
}

std::unique_ptr<BookDocuments> TInkBookJson::CopyAsLocalBook(const std::vector<std::string>& inks) {
  const bool isShared = GetInkBookType() == InkBookType::Cloud;
  if (!CheckCopying()) return nullptr;
  // Real copies are needed: Select can return the book's own documents, and MakeBookOf moves the
  // inks out of what it gets, which would empty inks_ of the book that is copied.
  const auto copy = [](Json document) { return std::make_shared<Json>(std::move(document)); };
  auto documents = std::make_unique<BookDocuments>(
      copy(*book_), copy(*Select(TellPrintedColours(), kInks, inks)), copy(*Select(tints_, kTints, inks)),
      copy(GetConversionTables().ToJson()));
  if (isShared) {
    (*documents->book)["origin"] = static_cast<unsigned>(InkBookType::Local);
    (*documents->book)["writeProtected"] = false;
  }
  return documents;
}

ChangeOutcome TInkBookJson::SaveAs(std::string_view name, std::string_view guiName) {
  const auto factory = factory_.lock();
  if (!factory) return Refuse("is closed");
  // CopyAsLocalBook tells a refusal by null alone, so the reason is fetched here first.
  if (ChangeOutcome copied = CheckCopying(); !copied) return copied;
  const auto copy = CopyAsLocalBook();
  const auto hasAbbreviation = [](const Json& entry) {
    return !TQor::JsonGetOptionalString(entry, "abbr", {}).empty();
  };
  (*copy->book)["abbreviations"] = std::ranges::any_of((*copy->inks)[kInks], hasAbbreviation);
  (*copy->book)["writeProtected"] = false;
  const auto book = factory->MakeBookOf(*copy, name, guiName.empty() ? name : guiName);
  return book ? factory->Store(book, Existing::replace)
              : Refuse("cannot be copied: no ink book can have the name \"" + std::string(name) + "\"");
}

std::optional<PackedBook> TInkBookJson::Pack(const std::vector<std::string>& inks) {
  const auto documents = CopyAsLocalBook(inks);
  if (!documents) return std::nullopt;
  PackedBook packed{std::to_string(kArchiveVersion)};
  // A book "Spot" gives "Spot_inkbook", "Spot_inks" and "Spot_tintsandoverprints"; the conversion
  // tables have no archive name and are left out.
  for (const auto& part : kParts)
    if (!part.inArchive.empty())
      packed.documents.push_back(
          {GetBookName() + std::string(part.inArchive), ((*documents).*part.document)->dump()});
  return packed;
}

bool TInkBookJson::ExportToArchive(FilePacker& packer, std::string& error) {
  if (const ChangeOutcome copied = CheckCopying(); !copied) {
    error = copied.WhyNot();
    return false;
  }
  return WritePackedBook(packer, *Pack(), error);
}

bool WritePackedBook(FilePacker& packer, const PackedBook& book, std::string& error) {
  packer.WriteString(book.version);
  for (const PackedFile& document : book.documents)
    if (packer.GetError() == FilePacker::done) packer.AddFileAsBuffer(document);
  return packer.GetError(&error) == FilePacker::done;
}

std::optional<PackedBook> ReadPackedBook(FilePacker& packer, std::string& error) {
  const auto fail = [&error](std::string_view text) {
    error = text;
    return std::nullopt;
  };
  PackedBook book;
  if (packer.ReadString(book.version) != FilePacker::done) return fail("Error reading version number");
  std::string_view digits = book.version;
  if (ScanNumber<int>(digits).value_or(0) > TInkBookJson::kNewestVersion)
    return fail("This inkbook is only supported in a newer application version.");
  for (const auto& part : kParts) {
    if (part.inArchive.empty()) continue;
    if (packer.UnpackFileAsBuffer(book.documents.emplace_back()) == FilePacker::done) continue;
    packer.GetError(&error);
    return std::nullopt;
  }
  return book;
}

// ---- from outside into a library ----

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::MakeBookOf(BookDocuments& documents, std::string_view name,
                                                              std::string_view guiName) {
  if (!documents.book || !documents.inks || !documents.tints || !documents.book->is_object()) return nullptr;
  if (!name.empty()) (*documents.book)["bookName"] = name;
  if (!guiName.empty()) (*documents.book)["guiName"] = guiName;
  auto book = MakeBook(*documents.book, 0, TInkBookJson::Origin::created);
  // InstallInks takes the inks out of the documents and shares the tints pointer with the new
  // book, so a BookDocuments serves for one book.
  if (!book || book->GetVersionNumber() > TInkBookJson::kNewestVersion ||
      !book->InstallInks(std::move(*documents.inks), documents.tints))
    return nullptr;
  book->conversionTables_ =
      std::make_unique<ConversionTables>(ConversionTables::FromJson(*documents.conversionTables));
  return book;
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::MakeDownloaded(Json documents,
                                                                  TInkBookJson::CloudMetaData record) {
  const auto take = [&](const char* name) { return std::make_shared<Json>(std::move(documents[name])); };
  BookDocuments parts{take("book"), take("inks"), take("tints")};
  auto book = MakeBookOf(parts, {}, {});
  if (book) book->newCloudMetaData_ = std::move(record);
  return book;
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::Unpack(const PackedBook& packed, std::string_view name,
                                                          std::string_view guiName) {
  BookDocuments documents;
  auto text = packed.documents.begin();
  // Both lists advance together: text moves on just for parts that archives have. Too few
  // documents, or one that isn't JSON, give null.
  for (const auto& part : kParts)
    if (!part.inArchive.empty() &&
        (text == packed.documents.end() || !ReadDocument((text++)->bytes, documents.*part.document)))
      return nullptr;
  return MakeBookOf(documents, name, guiName);
}

ChangeOutcome TInkBookJsonFactory::Store(const std::shared_ptr<TInkBookJson>& book, Existing existing) {
  const std::string name = book->GetBookName();
  if (existing == Existing::keep)
    if (const std::string reason = WhyTaken(name); !reason.empty()) return ChangeOutcome::Refused(reason);
  const auto former = FindBook(name);
  // Of two books of one name people see one. An older book stays the one that they see.
  const bool hidesOther = !(former && registryLoaded_) && GetLibrary()->GetInkDatabase()->HasOlderBook(name);
  if (hidesOther || (former && former->IsInReadArea()))
    return book->Refuse("would hide one that the library has under its name");
  if (HidesStandardInks(*book)) return book->Refuse("lacks inks that presses look for under its name");
  if (existing == Existing::replace) {
    // The new book takes over the lock of the one it replaces if that has the files locked
    // already. With lock_ set, LockToStore returns at once instead of refusing a name that is
    // stored. For Existing::keep lock_ isn't set here, and LockToStore does lock and look.
    book->lock_ = former && former->lock_ ? former->lock_ : book->GetFiles().Lock();
    if (!book->lock_) return book->RefuseLocked();
  }
  // Comes before Flush, so that whatever it does to the new book is stored with it.
  if (former) KeepInksOfPresses(*former, *book);
  if (ChangeOutcome stored = book->Flush(); !stored) return stored;
  // The former book is detached after the new one is on disk; when Flush fails, it stays in the
  // list.
  if (former) former->Detach();
  List(book);
  return {};
}

ChangeOutcome TInkBookJsonFactory::AddMissingInks(TInkBookJson& arrived) {
  const std::string name = arrived.GetBookName();
  // A book of this name must be listed, which ReadFromArchive has made sure of.
  const auto listed = FindBook(name);
  if (listed->IsInReadArea() || listed->IsWriteProtected() ||
      listed->GetInkBookType() == InkBookType::Cloud || GetLibrary()->GetInkDatabase()->HasOlderBook(name))
    return ChangeOutcome::Refused(TellTaken(name));
  // Held for the comparison and the copying alike, so that nobody changes the listed book in
  // between; Store then hands this lock to the merged book.
  const TInkBookJson::Edit edit(*listed);
  if (!edit) return edit.GetLock();
  std::vector<std::string> missing;
  for (const InkHandle& ink : arrived.GetInks()) {
    const InkHandle own = listed->GetInk(ink->GetName());
    bool isUnknown = false;
    // With A and B listed and B and C arriving, C is missing, and the merged book has A, B and C.
    // If the two B differ in their content, the whole book is refused and nothing is merged.
    if (!own)
      missing.push_back(ink->GetName());
    else if (own->GetContentHash(isUnknown) != ink->GetContentHash(isUnknown))
      return ChangeOutcome::Refused(TellTaken(name) + " The ink " + ink->GetName() +
                                    " is another one there.");
  }
  // It must not go on with an empty list, which Pack would take for all inks.
  if (missing.empty())
    return ChangeOutcome::Refused(TellTaken(name) + " It has all inks of this one already.");

  // What is listed stays as it is when that fails.
  std::stringstream copy;
  // Writing to a stream and reading back gives a second book of the same name that shares no
  // documents with the listed one.
  const auto whole = listed->ToBinaryStream(copy) ? MakeFromBinaryStream({}, {}, copy) : nullptr;
  const auto packed = arrived.Pack(missing);
  const auto added = packed ? Unpack(*packed, {}, {}) : nullptr;
  return whole && added && whole->TakeInksOf(*added) ? Store(whole, Existing::replace)
                                                     : listed->Refuse("cannot take inks of another one");
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::ReadFromArchive(FilePacker& packer, std::string_view name,
                                                                   std::string& error) {
  const auto fail = [&error](std::string_view text) {
    error = text;
    return std::shared_ptr<TInkBookJson>();
  };
  const auto packed = ReadPackedBook(packer, error);
  if (!packed) return nullptr;
  const auto book = Unpack(*packed, name, {});
  if (!book) return fail("The ink book in the archive cannot be read");
  const std::string bookName = book->GetBookName();
  const ChangeOutcome stored = FindBook(bookName) ? AddMissingInks(*book) : Store(book, Existing::keep);
  // Asked again by name, because after a merge the listed book is neither the one from the archive
  // nor the former one.
  return stored ? FindBook(bookName) : fail(stored.WhyNot());
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::MakeFromBinaryStream(
    std::string_view name, std::string_view guiName, std::istream& in,
    const std::function<void(int percent)>& progress) {
  BookDocuments documents;
  // BadInputOn is for a stream that is cut or damaged. Documents that were read but make no book
  // give null without it.
  if (ReadStream(in, progress, documents)) return MakeBookOf(documents, name, guiName);
  BadInputOn(in);
  return nullptr;
}

std::shared_ptr<TInkBookJson> TInkBookJsonFactory::ReadFromBinaryStream(
    std::string_view name, std::string_view guiName, std::istream& in, Existing existing,
    const std::function<void(int percent)>& progress) {
  const auto book = MakeFromBinaryStream(name, guiName, in, progress);
  const ChangeOutcome stored = book ? Store(book, existing) : ChangeOutcome();
  if (!stored) error_mess_fl(stored.WhyNot());
  if (!book || !stored) return nullptr;
  // Reading got no further than 75, the start of the last part; 100 tells that the book is stored.
  if (progress) progress(100);
  return book;
}
