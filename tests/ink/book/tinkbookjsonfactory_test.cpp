/*
 * Checks the factory of ink books that are listed in idb/inkbooks.json of a library area. The
 * fixture opens one library in a tree of files, and a test asks OpenBooks for several factories on
 * it, so that it can store with one and look with another. A book lives in memory from CreateBook
 * until Flush writes it. The tests damage, replace or delete the registry and its .bck backup
 * behind the factories, and compare what is found after a reload or by a new factory.
 */
#include "ink/book/tinkbookjsonfactory.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>
#include <thread>

#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"

using nlohmann::json;
using TQor::InkBookType;

namespace {

// Every factory is what another program sees of the same tree.
class InkBooksTest : public testing::Test {
 protected:
  static constexpr TBookDimensions kSize{.pages = 2, .columns = 3, .rows = 4};

  std::shared_ptr<TInkBookJsonFactory> OpenBooks() const { return TInkBookJsonFactory::Create(library_); }
  static std::shared_ptr<TInkBookJson> Create(TInkBookJsonFactory& books, std::string_view name) {
    return books.CreateBook(name, kSize, InkBookType::Local, {});
  }
  // ASSERT_TRUE needs a function that returns void and leaves only this one, so the calling test
  // goes on after a failure.
  static void Store(TInkBookJsonFactory& books, std::string_view name) {
    const auto book = Create(books, name);
    ASSERT_TRUE(book) << name;
    EXPECT_TRUE(book->Flush()) << name;
  }

  fs::path RegistryFile(const char* area) const { return tree_.root / area / "idb/inkbooks.json"; }
  // Without a file this is JSON null, which compares unequal to the expected registry. Damaged
  // text makes the parse throw.
  json Registry() const { return json::parse(ReadFile(RegistryFile("w")).value_or("null")); }
  void WriteRegistry(const char* area, const json& registry) const {
    fs::create_directories(RegistryFile(area).parent_path());
    ASSERT_TRUE(SaveFile(RegistryFile(area), registry.dump()));
  }

  // Members are built in this order and destroyed in reverse: the handle is opened from the tree,
  // and the library is taken from the handle.
  const LibraryTree tree_;
  const std::shared_ptr<TQorLibrary> handle_ = tree_.Open();
  const std::shared_ptr<TLibrary> library_ = handle_->Get();
};

}  // namespace

TEST_F(InkBooksTest, AreInMemoryUntilTheyAreStored) {
  const auto books = OpenBooks();
  // A PositionFile is asked for but a Local book is made, while the other types stay as they are.
  // UsedToBeCloud alone gets the higher version and starts write-protected.
  const struct {
    InkBookType type, made;
    int version;
    bool isProtected;
  } cases[] = {{InkBookType::PositionFile, InkBookType::Local, 17000, false},
               {InkBookType::Local, InkBookType::Local, 17000, false},
               {InkBookType::ColourLibrary, InkBookType::ColourLibrary, 17000, false},
               {InkBookType::UsedToBeCloud, InkBookType::UsedToBeCloud, 23000, true}};
  for (const auto& [type, made, version, isProtected] : cases) {
    // Book 0, Book 1 and Book 2 below depend on the numbers of these enum values.
    const std::string name = "Book " + std::to_string(static_cast<int>(type));
    const auto book = books->CreateBook(name, kSize, type, {}, "M1");
    ASSERT_TRUE(book);
    EXPECT_EQ(book->GetBookDocument(), json({{"bookName", name},
                                             {"guiName", name},
                                             {"dimensions", {2, 3, 4}},
                                             {"versionNumber", version},
                                             {"measurementCondition", "M1"},
                                             {"writeProtected", isProtected},
                                             {"origin", static_cast<int>(made)}}));
    EXPECT_EQ(books->FindBook("BOOK" + name.substr(4)), book);
  }
  EXPECT_FALSE(fs::exists(tree_.root / "w/idb"));

  // A book that was never stored is gone once it is closed. Removing one succeeds although the
  // registry has no entry for it.
  books->CloseBook("Book 0");
  EXPECT_FALSE(books->FindBook("Book 0"));
  EXPECT_TRUE(books->RemoveBook("Book 2"));
  const auto book = books->FindBook("Book 1");
  EXPECT_TRUE(book->Flush());
  EXPECT_EQ(books->FindBook("Book 1"), book);
  EXPECT_EQ(Registry(), json({{"inkBooks", {{"book 1", book->GetBookDocument()}}}}));

  books->CloseBook("book 1");
  EXPECT_TRUE(books->FindBook("Book 1"));
  // The closed book is read again as a new object. The old one is still held by book, so the two
  // addresses cannot coincide.
  EXPECT_NE(books->FindBook("Book 1"), book);
}

TEST_F(InkBooksTest, AreNotMadeWithANameThatIsTakenOrMakesNoFile) {
  const auto books = OpenBooks();
  ASSERT_TRUE(Create(*books, "Spots"));
  EXPECT_TRUE(Create(*books, "Coated/Uncoated"));
  // Refused are an empty name, one that differs from Spots only in case, paths that start at the
  // root or lead upwards, and bytes that are not UTF-8. A slash alone does no harm, as
  // Coated/Uncoated shows.
  for (const std::string& name :
       {std::string(), std::string("SPOTS"), std::string("../Spots"), std::string("/Spots"),
        std::string("a/../../b"), std::string(90, ' '), std::string("\xff")})
    EXPECT_FALSE(Create(*books, name)) << name;
  for (const InkBookType type : {InkBookType::None, InkBookType::Cloud})
    EXPECT_FALSE(books->CreateBook("New", kSize, type, {}));
  EXPECT_FALSE(books->CreateBook("New", {1, 0, 1}, InkBookType::Local, {}));
  // By default the JSON library throws when it dumps a string that is not UTF-8, so such text must
  // not get into a book.
  EXPECT_FALSE(books->CreateBook("New", kSize, InkBookType::Local, "no UTF-8: \xff"));
}

TEST_F(InkBooksTest, LeaveWhatIsNoBookInTheRegistry) {
  // A number, null, an object without bookName, a bookName that is no string and one that leads
  // upwards: none is listed as a book, and none may be lost when the registry is rewritten.
  const json strange{{"a", 5},
                     {"b", nullptr},
                     {"c", {{"guiName", "no name"}}},
                     {"d", {{"bookName", 7}}},
                     {"e", {{"bookName", "../../e"}}}};
  json registry{{"inkBooks", strange}, {"later", "addition"}};
  // The bookName counts, not the key, so this is the book Elsewhere. It occupies the key spots,
  // and the book Spots has to be stored under spots_ instead.
  registry["inkBooks"]["spots"] = {{"bookName", "Elsewhere"}};
  WriteRegistry("w", registry);

  const auto books = OpenBooks();
  EXPECT_EQ(books->GetBooks().size(), 1);
  EXPECT_TRUE(books->FindBook("elsewhere"));
  EXPECT_FALSE(books->FindBook("../../e"));
  Store(*books, "Spots");
  EXPECT_TRUE(books->RemoveBook("Elsewhere"));
  // The expected registry differs from the old one in these two entries only, so the strange ones
  // and the member later must outlast both writes.
  registry["inkBooks"].erase("spots");
  registry["inkBooks"]["spots_"] = books->FindBook("Spots")->GetBookDocument();
  EXPECT_EQ(Registry(), registry);
}

TEST_F(InkBooksTest, NeverReplaceARegistryThatCannotBeRead) {
  const auto books = OpenBooks();
  Store(*books, "Spots");
  // Otherwise the backup could serve in place of the damaged file.
  fs::remove(RegistryFile("w").replace_extension("bck"));
  for (const std::string damaged : {"", "{\"inkBooks\": {\"spots\"", "[]", "{\"inkBooks\": 5}"}) {
    ASSERT_TRUE(SaveFile(RegistryFile("w"), damaged));
    // Creating writes no file and therefore works. Flush and RemoveBook would have to rewrite a
    // list that cannot be read, so both are refused and the damaged text stays.
    const auto book = Create(*books, "New");
    ASSERT_TRUE(book);
    EXPECT_FALSE(book->Flush());
    EXPECT_FALSE(books->RemoveBook("Spots"));
    books->ReloadRegistry();
    EXPECT_TRUE(books->FindBook("Spots"));
    EXPECT_EQ(ReadFile(RegistryFile("w")), damaged);
    // With neither registry nor backup, a new factory still finds Spots by the book's own file.
    EXPECT_EQ(OpenBooks()->GetBooks().size(), 1u);
    // Closing the unsaved book frees its name for the next round.
    books->CloseBook("New");
  }
}

TEST_F(InkBooksTest, ComeFromTheBackupOfADamagedRegistry) {
  const auto books = OpenBooks();
  // The backup is one store behind: it lists First but not Last.
  for (const char* const name : {"First", "Last"}) Store(*books, name);
  ASSERT_TRUE(SaveFile(RegistryFile("w"), ""));
  TakeMessages();
  const auto opened = OpenBooks();
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_THAT(messages[0].text, testing::HasSubstr("inkbooks.json is damaged. Its backup serves"));
  EXPECT_TRUE(opened->FindBook("First"));
  // The backup is older, but the book is there.
  EXPECT_TRUE(opened->FindBook("Last"));
  // Who has them open knows more than the backup.
  books->ReloadRegistry();
  EXPECT_TRUE(books->FindBook("Last"));
  EXPECT_FALSE(books->AnyBookIsChangedFromOutside());

  Store(*opened, "New");
  TakeMessages();
  EXPECT_EQ(OpenBooks()->GetBooks().size(), 3u);
  EXPECT_TRUE(TakeMessages().empty());
}

TEST_F(InkBooksTest, AreFoundByTheirFilesWhenTheRegistryLacksThem) {
  const fs::path registry = RegistryFile("w"), backup = fs::path(registry).replace_extension("bck");
  const auto books = OpenBooks();
  Store(*books, "First");
  const std::string former = ReadFile(registry).value_or("");
  for (const char* const name : {"Second", "Removed", "Last"}) Store(*books, name);
  EXPECT_TRUE(books->RemoveBook("Removed"));
  // Each loss starts from a complete registry, because the flush at the end of the round before
  // has written one.
  const struct {
    const char* what;
    std::function<void()> lose;
  } losses[] = {{"missing", [&] { fs::remove(registry); }},
                {"missing with its backup", [&] { fs::remove(registry), fs::remove(backup); }},
                {"an earlier one", [&] { EXPECT_TRUE(SaveFile(registry, former)); }}};
  for (const auto& [what, lose] : losses) {
    SCOPED_TRACE(what);
    lose();
    TakeMessages();
    const auto opened = OpenBooks();
    const auto messages = TakeMessages();
    ASSERT_EQ(messages.size(), 1u);
    EXPECT_THAT(messages[0].text, testing::HasSubstr("\"Last\""));
    EXPECT_EQ(opened->GetBooks().size(), 3u);
    // Its files went when it was removed, so a search by files cannot bring it back.
    EXPECT_FALSE(opened->FindBook("Removed"));
    // Whoever has them open goes on.
    books->ReloadRegistry();
    EXPECT_EQ(books->GetBooks().size(), 3u);
    // Whatever is saved next brings the list back.
    const auto last = opened->FindBook("Last");
    // Only Last is stored, yet the entries of First and Second have to return with it.
    ASSERT_TRUE(last && last->AddPage() && last->Flush());
    EXPECT_EQ(Registry()["inkBooks"].size(), 3u);
    TakeMessages();
    EXPECT_EQ(OpenBooks()->GetBooks().size(), 3u);
    EXPECT_TRUE(TakeMessages().empty());
  }
}

TEST_F(InkBooksTest, OfTheReadAreaHideOthersAndStay) {
  EXPECT_FALSE(OpenBooks()->IsRegistryLoaded());
  // The books of both areas share their name and differ in guiName, which tells whose entry was
  // taken.
  const auto entry = [](const char* guiName) {
    return json{{"inkBooks", {{"spots", {{"bookName", "Spots"}, {"guiName", guiName}}}}}};
  };
  WriteRegistry("r", entry("delivered"));
  WriteRegistry("w", entry("own"));
  const auto books = OpenBooks();
  EXPECT_TRUE(books->IsRegistryLoaded());
  EXPECT_EQ(books->GetBooks().size(), 1);
  EXPECT_FALSE(books->RemoveBook("Spots"));
  books->CloseBook("Spots");
  WriteRegistry("w", entry("changed"));
  books->ReloadRegistry();
  EXPECT_EQ(books->FindBook("spots")->GetGuiName(), "delivered");
}

TEST_F(InkBooksTest, FollowWhatOtherProgramsDo) {
  const auto books = OpenBooks(), others = OpenBooks();
  const auto synchronize = [&] {
    EXPECT_TRUE(books->AnyBookIsChangedFromOutside());
    books->ReloadRegistry();
    EXPECT_FALSE(books->AnyBookIsChangedFromOutside());
  };
  for (const char* const name : {"Same", "Edited", "Changed", "Removed"}) Store(*others, name);
  synchronize();
  EXPECT_EQ(books->GetBooks().size(), 4);

  const auto same = books->FindBook("Same"), edited = books->FindBook("Edited"),
             created = Create(*books, "New");
  EXPECT_TRUE(edited->AddPage());
  EXPECT_TRUE(others->FindBook("Changed")->AddPage());
  EXPECT_TRUE(others->FindBook("Changed")->Flush());
  // The page added in books is not stored yet, and that keeps others from removing Edited.
  EXPECT_FALSE(others->RemoveBook("Edited"));
  EXPECT_TRUE(others->RemoveBook("Removed"));
  synchronize();
  // A reload keeps the objects of unchanged, unsaved and edited books. Changed shows the page of
  // the other program, 2 + 1 = 3, and Edited still has its own.
  EXPECT_EQ(books->FindBook("Same"), same);
  EXPECT_EQ(books->FindBook("New"), created);
  EXPECT_EQ(books->FindBook("Changed")->GetDimensions().pages, 3);
  EXPECT_FALSE(books->FindBook("Removed"));
  EXPECT_EQ(books->FindBook("Edited"), edited);
  EXPECT_EQ(edited->GetDimensions().pages, 3);
  EXPECT_TRUE(edited->Flush());
  EXPECT_FALSE(books->AnyBookIsChangedFromOutside());
}

TEST_F(InkBooksTest, ComeBackWithTheirChangesWhenTheRegistryWasReplaced) {
  const auto books = OpenBooks();
  Store(*books, "Spots");
  EXPECT_TRUE(books->FindBook("Spots")->AddPage());
  // The added page exists only in memory when the list is emptied. It must survive the reload, so
  // that Flush can store 2 + 1 = 3 pages.
  WriteRegistry("w", {{"inkBooks", json::object()}});
  books->ReloadRegistry();
  const auto book = books->FindBook("Spots");
  ASSERT_TRUE(book);
  EXPECT_TRUE(book->Flush());
  EXPECT_EQ(OpenBooks()->FindBook("Spots")->GetDimensions().pages, 3);
}

TEST_F(InkBooksTest, LeaveNothingWhenTheyAreRemoved) {
  const auto books = OpenBooks();
  Store(*books, "Kept");
  // Taken with Kept already stored, so that the registry itself does not count as left behind.
  const auto before = tree_.Content();
  Store(*books, "Spots");
  EXPECT_TRUE(books->RemoveBook("spots"));
  EXPECT_FALSE(books->RemoveBook("spots"));
  for (const auto& [file, content] : tree_.Content())
    EXPECT_TRUE(before.contains(file) || file.extension() == ".bck") << file;
  EXPECT_EQ(Registry()["inkBooks"].size(), 1);
}

TEST_F(InkBooksTest, AllArriveWhenSeveralAreStoredAtOnce) {
  std::vector<std::thread> programs;
  for (int program = 0; program < 4; ++program)
    programs.emplace_back([this, program] {
      // Each thread has its own factory, but all write one registry. A store that did not merge
      // what others wrote meanwhile would leave fewer than 4 * 10 = 40 books.
      const auto books = OpenBooks();
      for (int i = 0; i < 10; ++i) Store(*books, std::to_string(program) + " " + std::to_string(i));
    });
  for (std::thread& program : programs) program.join();
  EXPECT_EQ(OpenBooks()->GetBooks().size(), 40);
}

// The files of older books are told by their names.
TEST_F(InkBooksTest, TellHowABookOfAnyKindIsStored) {
  // Opened while area r has no registry, whereas the factory named with is opened when it has an
  // empty one. That decides whether files of older books count.
  const auto without = OpenBooks();
  EXPECT_EQ(GetTypeOfStoredBook(*without, "My book"), InkBookType::None);
  Store(*without, "My book");
  EXPECT_EQ(GetTypeOfStoredBook(*without, "my book"), InkBookType::Cloud);

  WriteRegistry("r", {{"inkBooks", json::object()}});
  const auto with = OpenBooks();
  const std::pair<const char*, InkBookType> cases[] = {
      {"ib_", InkBookType::Local}, {"sc_", InkBookType::ColourLibrary}, {"cb_", InkBookType::PositionFile}};
  for (const auto& [prefix, type] : cases) {
    // The ~20 in the file name is the blank of My book, 0x20 in ASCII. Files of earlier rounds
    // stay, so sc_ has to win over ib_, and cb_ over both.
    ASSERT_TRUE(SaveFile(tree_.root / "w/idb" / (prefix + std::string("My~20book_pos.res")), ""));
    EXPECT_EQ(GetTypeOfStoredBook(*without, "My book"), type);
    EXPECT_EQ(GetTypeOfStoredBook(*with, "My book"), InkBookType::Cloud);
  }
}
