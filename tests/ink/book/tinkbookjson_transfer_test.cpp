/*
 * Carries ink books through a binary stream, an archive and a package in memory, and checks what
 * arrives. The first two store the new book at once, while an unpacked one stays in memory until
 * it is stored explicitly. Content digests compare the copies with their source, which need not be
 * flushed before it is written out. When reading fails, the existing book, its pending changes and
 * the files must stay as they were.
 */
#include <gmock/gmock.h>

#include <nlohmann/json.hpp>
#include <sstream>

#include "ink/book/conversion_tables.h"
#include "ink/book/ink_entry.h"
#include "ink/book/tinkbookjsonfactory.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/streams/file_packer.h"
#include "support/full_disk.h"
#include "support/library_tree.h"

using nlohmann::json;
using testing::ElementsAre;
using TQor::InkBookType;
using Existing = TInkBookJsonFactory::Existing;

namespace {

class InkBookTransfer : public testing::Test {
 protected:
  // With an ink of every kind and a conversion table, not stored.
  std::shared_ptr<TInkBookJson> MakeBook(std::string_view name) const {
    // Four places on one page, of which two are used: "Measured" at {0, 0, 0} and "Solid" at {0,
    // 1, 0}. Tests rely on these positions and on the count of two.
    const auto book = books_->CreateBook(name, {1, 2, 2}, InkBookType::Local, "Seen as " + std::string(name));
    EXPECT_TRUE(book->AddInk(*standardInks_->NewInkByName("process", "Cyan"), {0, 1, 0}, "Solid"));
    Spectrum dark, light;
    dark.fill(0.125);
    light.fill(0.875);
    // Two tints, at 0 and at 1, that differ only in their first spectrum. Tests count them to see
    // whether the measured data came along.
    const auto tints = TRealInk::Make({{0, dark, dark, dark}, {1, light, dark, dark}});
    EXPECT_TRUE(book->AddInk(TInk(library_, {}, tints), {0, 0, 0}, "Measured"));
    EXPECT_TRUE(book->SetConversionTableValues(TQor::InkSet::CMYK, "t", "Table", "Solid", {0, 1, 1, 1}));
    return book;
  }
  std::string StreamOf(TInkBookJson& book) const {
    std::ostringstream out;
    EXPECT_TRUE(book.ToBinaryStream(out));
    return out.str();
  }
  // Gives back null when the stream is refused. The argument "existing" decides whether a book of
  // that name may be replaced.
  std::shared_ptr<TInkBookJson> Read(const std::string& stream, std::string_view name,
                                     Existing existing) const {
    std::istringstream in(stream);
    return books_->ReadFromBinaryStream(name, {}, in, existing);
  }
  static std::string HashOf(TInkBookJson& book) {
    bool failed = true;
    const std::string hash = book.GetContentHash(failed);
    EXPECT_FALSE(failed);
    return hash;
  }

  // The order matters: members are built from top to bottom, each from the one before or an
  // earlier one, and destroyed in reverse, so the folder outlives the library and the factory.
  const LibraryTree tree_;
  const std::shared_ptr<TQorLibrary> handle_ = tree_.Open();
  const std::shared_ptr<TLibrary> library_ = handle_->Get();
  const std::shared_ptr<TInkDatabase> standardInks_ = library_->GetInkDatabase();
  const std::shared_ptr<TInkBookJsonFactory> books_ = TInkBookJsonFactory::Create(library_);
};

}  // namespace

TEST_F(InkBookTransfer, BringsTheWholeBookInAStream) {
  const auto book = MakeBook("Spots");
  std::stringstream stream;
  std::vector<int> written, read;
  ASSERT_TRUE(book->ToBinaryStream(stream, [&](int percent) { written.push_back(percent); }));
  // Writing reports after each quarter, while reading also reports 0 at the start.
  EXPECT_THAT(written, ElementsAre(25, 50, 75, 100));
  // Reading must stop exactly at the end of the book, so that something else can follow in the
  // same stream.
  stream << "behind";

  const auto copy = books_->ReadFromBinaryStream("Copy", "Seen as copy", stream, Existing::keep,
                                                 [&](int percent) { read.push_back(percent); });
  EXPECT_THAT(read, ElementsAre(0, 25, 50, 75, 100));
  std::string behind;
  EXPECT_TRUE(stream >> behind);
  EXPECT_EQ(behind, "behind");
  ASSERT_TRUE(copy);
  EXPECT_EQ(books_->FindBook("Copy"), copy);
  EXPECT_EQ(copy->GetGuiName(), "Seen as copy");

  // Another program finds it whole.
  const auto others = TInkBookJsonFactory::Create(library_);
  const auto stored = others->FindBook("Copy");
  ASSERT_TRUE(stored);
  EXPECT_EQ(HashOf(*stored), HashOf(*book));
  EXPECT_EQ(stored->GetPositionOfInk("Solid"), (TBookPosition{0, 1, 0}));
  EXPECT_EQ(stored->GetInk("Measured")->GetRealInk()->GetTints().size(), 2);
  EXPECT_EQ(stored->GetConversionTables().ToJson(), book->GetConversionTables().ToJson());
}

TEST_F(InkBookTransfer, BringsTheWantedInksAlone) {
  const auto book = MakeBook("Spots");
  const std::string whole = HashOf(*book);
  std::stringstream stream;
  // Letter case does not matter in the choice, and an unknown name is passed over without an
  // error.
  ASSERT_TRUE(book->ToBinaryStream(stream, {}, {"MEASURED", "unknown"}));
  const auto copy = books_->ReadFromBinaryStream("Copy", {}, stream, Existing::keep);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetNumberOfInks(), 1);
  EXPECT_EQ(copy->FindInk({0, 0, 0})->GetRealInk()->GetTints().size(), 2u);
  // Choosing inks for the stream must not take the others out of the source.
  EXPECT_EQ(HashOf(*book), whole);
}

TEST_F(InkBookTransfer, ChangesNothingWhenTheStreamIsDamaged) {
  const auto book = MakeBook("Spots");
  ASSERT_TRUE(book->Flush());
  const std::string stream = StreamOf(*book);
  const auto before = tree_.Content();
  for (const char* const key : {"ink_book", "inks", "tints_and_overprints"}) {
    std::string damaged = stream;
    // The search finds the space before the field name, so one step further is its first letter.
    // "inks" becomes "xnks": the length stays, and only the name is wrong.
    damaged.replace(damaged.find(' ' + std::string(key) + ' ') + 1, 1, "x");  // now an unknown field
    EXPECT_FALSE(Read(damaged, "Spots", Existing::replace)) << key;
  }
  // Cuts the stream off after 0, 50, 100 and more bytes, so that it ends within different parts.
  // Even where whole fields have arrived, an incomplete book is refused.
  for (std::size_t size = 0; size < stream.size(); size += 50)
    EXPECT_FALSE(Read(stream.substr(0, size), "Spots", Existing::replace)) << size;
  std::string later = stream;
  // Keeps the length again, so the changed number alone must cause the refusal.
  later.replace(later.find("17000"), 5, "99000");
  EXPECT_FALSE(Read(later, "Spots", Existing::replace));
  // A name becomes part of file names, so one that leads out of the folder is refused, and so is
  // an empty one.
  EXPECT_FALSE(Read(stream, "../Spots", Existing::replace));
  EXPECT_FALSE(Read(stream, {}, Existing::keep));
  {
    const FullDisk full;
    EXPECT_FALSE(Read(stream, "Spots", Existing::replace));
    EXPECT_FALSE(Read(stream, "New", Existing::keep));
  }
  EXPECT_EQ(books_->FindBook("Spots"), book);
  EXPECT_EQ(tree_.Content(), before);

  const fs::path registry = tree_.root / "w/idb/inkbooks.json";
  // With a registry that cannot be parsed, neither replacing nor adding is possible, as the books
  // it lists would be lost by writing a new one.
  ASSERT_TRUE(SaveFile(registry, "{"));
  EXPECT_TRUE(book->RemoveInk("Solid"));
  const std::string changed = StreamOf(*book);
  EXPECT_FALSE(Read(changed, "Spots", Existing::replace));
  EXPECT_FALSE(Read(changed, "New", Existing::keep));
  ASSERT_TRUE(SaveFile(registry, before.at(registry)));
  // Drops the pending removal of "Solid" without storing it, so the tree must again equal the
  // first snapshot.
  books_->CloseBook("Spots");
  EXPECT_EQ(tree_.Content(), before);
  EXPECT_TRUE(books_->FindBook("Spots"));
  EXPECT_FALSE(books_->FindBook("New"));
}

TEST_F(InkBookTransfer, TakesThePlaceOfABookThatIsBeingChanged) {
  const auto book = MakeBook("Spots");
  // Taken while the book still has both inks. The count therefore tells the two apart later: one
  // ink in the edited book, two in the one that is read.
  const std::string stream = StreamOf(*book);
  ASSERT_TRUE(book->Flush());
  EXPECT_TRUE(book->RemoveInk("Solid"));
  const auto kept = book->GetInk("Measured");

  // As long as it cannot be listed, the old one stays with its changes.
  const fs::path obstacle = tree_.root / "w/idb/inkbooks.tmp";
  fs::create_directory(obstacle);
  EXPECT_FALSE(Read(stream, "Spots", Existing::replace));
  fs::remove(obstacle);
  EXPECT_EQ(books_->FindBook("Spots"), book);
  EXPECT_EQ(book->GetNumberOfInks(), 1);
  // Seen from outside the old book is still locked, so its pending removal can be stored later.
  EXPECT_TRUE(TInkBookJsonFactory::Create(library_)->FindBook("Spots")->IsLockedFromOutside());

  // Other letters mean the same book, so the old one is replaced and not joined by a second entry,
  // as the count of books shows at the end.
  const auto read = Read(stream, "SPOTS", Existing::replace);
  ASSERT_TRUE(read);
  EXPECT_EQ(books_->FindBook("Spots"), read);
  EXPECT_EQ(read->GetNumberOfInks(), 2);
  // The replaced book can no longer write and so cannot overwrite its successor. Inks taken from
  // it before stay usable.
  EXPECT_FALSE(book->Flush());
  EXPECT_TRUE(kept->GetRealInk());
  EXPECT_TRUE(read->RemoveInk("Solid"));
  EXPECT_TRUE(read->Flush());
  EXPECT_EQ(TInkBookJsonFactory::Create(library_)->GetBooks().size(), 1);
}

TEST_F(InkBookTransfer, BringsInksAndTintsInAnArchive) {
  const auto book = MakeBook("Spots");
  const fs::path archive = tree_.folder.Path() / "archive";
  std::string error;
  {
    FilePacker packer(archive, FilePacker::write);
    ASSERT_TRUE(book->ExportToArchive(packer, error));
    // Closing ends the writing and tells whether it worked, so it comes before the archive is
    // opened for reading.
    ASSERT_EQ(packer.Close(), FilePacker::done);
  }
  const auto read = [&](std::string_view name) {
    FilePacker packer(archive, FilePacker::read);
    return books_->ReadFromArchive(packer, name, error);
  };
  const auto copy = read("Copy");
  ASSERT_TRUE(copy) << error;
  EXPECT_EQ(HashOf(*copy), HashOf(*book));
  EXPECT_TRUE(copy->IsStored());
  // An archive does not replace a book, not even one whose name differs only in letter case.
  EXPECT_FALSE(read("SPOTS"));
  EXPECT_THAT(error, testing::StartsWith("Temporary book name already exists!"));

  // These archives hold a version and nothing else. 26200 passes the check and fails for the
  // missing rest, while 26201 is refused for the version itself.
  const std::pair<const char*, const char*> versions[] = {
      {"26200", "Nothing left in archive "},
      {"26201", "This inkbook is only supported in a newer application version."}};
  for (const auto& [version, message] : versions) {
    FilePacker packer(archive, FilePacker::write);
    packer.WriteString(version);
    packer.Close();
    EXPECT_FALSE(read("New"));
    EXPECT_THAT(error, testing::StartsWith(message));
  }
}

TEST_F(InkBookTransfer, PacksChosenInksAsTheyAreAndReadsThemWithoutStoringThem) {
  const auto book = MakeBook("Spots");
  const auto packed = book->Pack({"MEASURED"});
  ASSERT_TRUE(packed);
  // Taken after packing, so the comparison below covers unpacking alone.
  const auto before = tree_.Content();
  const auto read = books_->Unpack(*packed, "Few", "A few");
  ASSERT_TRUE(read);
  EXPECT_EQ(read->GetNumberOfInks(), 1);
  // The ink keeps its place although the other one is left out.
  EXPECT_EQ(read->GetPositionOfInk("Measured"), book->GetPositionOfInk("Measured"));
  const auto spectra = [](TInkBookJson& from) {
    return TQor::InkBook::MakeTintEntry(*from.GetInk("Measured")).dump();
  };
  EXPECT_EQ(spectra(*read), spectra(*book));
  // An unpacked book belongs to the caller: the factory does not find it by name, and nothing is
  // on disk, until it is passed to Store.
  EXPECT_FALSE(books_->FindBook("Few"));
  EXPECT_EQ(tree_.Content(), before);

  EXPECT_TRUE(books_->Store(read, Existing::keep));
  EXPECT_EQ(books_->FindBook("Few"), read);
  EXPECT_TRUE(TInkBookJsonFactory::Create(library_)->FindBook("Few")->GetInk("Measured"));
}

// Outside its repository a shared book is a copy.
TEST_F(InkBookTransfer, TellsWhatBecomesOfASharedBook) {
  const auto book = MakeBook("Spots");
  ASSERT_TRUE(book->Flush());
  // What a stream makes of a shared book and whether an archive accepts it. Version 17000 is
  // raised to 23000 in the stream, while 23000 and 24000 stay. The two cases that cannot be
  // archived are the protected ones.
  const struct {
    InkBookType type;
    int version, versionInStream;
    bool isProtected, isArchived;
  } cases[] = {{InkBookType::Cloud, 17000, 23000, false, true},
               {InkBookType::Cloud, 24000, 24000, true, false},
               {InkBookType::UsedToBeCloud, 23000, 23000, true, false}};
  for (const auto& [type, version, versionInStream, isProtected, isArchived] : cases) {
    json document = book->GetBookDocument();
    document["origin"] = static_cast<int>(type);
    document["versionNumber"] = version;
    document["writeProtected"] = isProtected;
    ASSERT_TRUE(books_->WriteBookDocument(document, 0));
    // The factory would otherwise go on with the open book and not read the description that was
    // just written.
    books_->CloseBook("Spots");
    const auto shared = books_->FindBook("Spots");
    // Replaces, as the copy of the round before has the same name.
    const auto copy = Read(StreamOf(*shared), "Copy", Existing::replace);
    ASSERT_TRUE(copy);
    // Through a stream the copy remembers that it was shared and is protected, even if the source
    // was not.
    EXPECT_EQ(copy->GetInkBookType(), InkBookType::UsedToBeCloud);
    EXPECT_EQ(copy->GetVersionNumber(), versionInStream);
    EXPECT_TRUE(copy->IsWriteProtected());

    const fs::path archive = tree_.folder.Path() / "archive";
    std::string error;
    FilePacker out(archive, FilePacker::write);
    EXPECT_EQ(shared->ExportToArchive(out, error), isArchived);
    // For a refused book there is nothing to read back.
    if (!isArchived) continue;
    out.Close();
    FilePacker in(archive, FilePacker::read);
    // An archive drops the origin instead, which gives an ordinary local book. Names in use are
    // refused here, so a second case that can be archived would need another name than "Local".
    const auto local = books_->ReadFromArchive(in, "Local", error);
    ASSERT_TRUE(local) << error;
    EXPECT_EQ(local->GetInkBookType(), InkBookType::Local);
    EXPECT_FALSE(local->IsWriteProtected());
  }
}
