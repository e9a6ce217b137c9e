/*
 * Checks how a TLibrary turns names into paths, how it finds, makes and removes files, and how
 * TConfig and ReadVersionInfo answer from what it holds. The fixture gives each test its own tree
 * with a readable area r and a writable area w. Tests put files there before they ask, as the
 * answers depend on what is on disk. A refusal shows as an empty path or a negative status, and a
 * default stands in for a missing value.
 */
#include "library/tlibrary.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <thread>
#include <vector>

#include "library/tconfig.h"
#include "platform/text/messages.h"
#include "support/library_tree.h"

namespace {

class Library : public testing::Test {
 protected:
  // An assertion that fails here leaves just this helper; the calling test goes on with the
  // failure recorded.
  void Write(const fs::path& file, std::string_view text = "") {
    fs::create_directories((tree.root / file).parent_path());
    ASSERT_TRUE(SaveFile(tree.root / file, text));
  }

  // Must stay the first member: the two below are initialised from it, and it is destroyed after
  // them.
  const LibraryTree tree;
  const fs::path curves = tree.folder.Path() / "curves";
  const std::shared_ptr<TLibrary> library = std::make_shared<TLibrary>(tree.root, curves);
};

}  // namespace

TEST_F(Library, PutsNamesBelowTheirFolders) {
  // Needed by the row that asks for "IDB.json" and "books": the answer takes the spelling found on
  // disk, idb/Json/Books.json.
  Write("w/idb/Json/Books.json");
  struct {
    const char *subfolder, *name, *extension, *area;
    FileName form;
    const char* expected;
  } cases[] = {
      {"", "", "", "", FileName::plain, ""},
      {"cmn", "", "ill", "r", FileName::plain, "r/cmn"},
      {"a.b", "abc", "pl", "w", FileName::plain, "w/a/b/abc.pl"},
      {"", "abc.PL", "pl", "w", FileName::plain, "w/abc.PL"},
      {"", "abc.txt", "pl", "w", FileName::plain, nullptr},
      {"", "abc.txt", "", "w", FileName::plain, "w/abc.txt"},
      {"", "abc.pl", "pl", "w", FileName::encoded, "w/abc~2epl.pl"},
      {"", "../a/b", "pl", "w", FileName::encoded, "w/~2e~2e~2fa~2fb.pl"},
      {"IDB.json", "books", "json", "w", FileName::plain, "w/idb/Json/Books.json"},

      {"cmn", "../../../secret", "", "r", FileName::plain, nullptr},
      {"cmn", "../../w/cmn/x", "", "r", FileName::plain, nullptr},
      {"cmn", "/etc/passwd", "", "r", FileName::plain, nullptr},
      {"cmn", "x", "/../../../../x", "r", FileName::plain, nullptr},
      {"../../x", "x", "", "r", FileName::plain, "r/x/x"},
      {"", "x", "", "../other", FileName::plain, nullptr},
  };
  // A null expectation stands for an empty path, thus a refusal, and "" for the root itself. Dots
  // in a subfolder separate folders, so "../../x" climbs nowhere and becomes r/x.
  for (const auto& [subfolder, name, extension, area, form, expected] : cases)
    EXPECT_EQ(library->GetPath(subfolder, name, extension, area, form),
              expected ? (*expected ? tree.root / expected : tree.root) : fs::path())
        << area << " " << subfolder << " " << name << " " << extension;

  // Encoding lengthens names, as a dot becomes ~2e. A name too long is refused, not shortened.
  EXPECT_EQ(library->GetPath("", std::string(100, ' '), "pl", "w", FileName::encoded), fs::path());
}

TEST_F(Library, FindsFilesOfTheWritableAreaFirst) {
  Write("r/a/both.pl");
  Write("w/a/both.pl");
  Write("r/a/read.pl");
  // A folder with the name of the file doesn't count as found: the search goes on to r, or ends
  // with -2 if only w may be searched.
  fs::create_directory(tree.root / "w/a/read.pl");

  struct {
    const char *name, *area;
    int status;
    const char* path;
  } cases[] = {
      {"both", "", 0, "w/a/both.pl"},   {"both", "r", 0, "r/a/both.pl"}, {"read", "", 0, "r/a/read.pl"},
      {"read", "w", -2, "w/a/read.pl"}, {"none", "", -2, "r/a/none.pl"}, {"../../x", "", -1, ""},
  };
  for (const auto& [name, area, status, path] : cases) {
    const FoundFile found =
        library->SearchFileInDirectory("a", name, "pl", area, FileName::plain, ReportMissing::no);
    EXPECT_EQ(found.status, status) << name << " " << area;
    EXPECT_EQ(found.path, *path ? tree.root / path : fs::path()) << name << " " << area;
  }

  // Takes earlier messages away, so that the one counted below comes from this search.
  TakeMessages();
  library->SearchFile("a", "a b", "pl", FileName::encoded, ReportMissing::yes);
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].text, "TLibrary::SearchFile : File a b.pl not found");
}

TEST_F(Library, NamesAndMakesItsFolders) {
  EXPECT_EQ(library->MakeProduct("idb.json", TLibrary::Areas::both), 0);
  // Folders that exist already are no failure, but a file in their place is, as the last call
  // shows.
  EXPECT_EQ(library->MakeProduct("idb.json", TLibrary::Areas::both), 0);
  EXPECT_EQ(library->MakeProduct("new", TLibrary::Areas::onlyWritable), 0);
  EXPECT_FALSE(fs::exists(tree.root / "r/new"));
  Write("w/file");
  EXPECT_EQ(library->MakeProduct("file", TLibrary::Areas::onlyWritable), -1);

  EXPECT_TRUE(TLibrary::RemoveFile(tree.root / "w/file"));
  EXPECT_FALSE(TLibrary::RemoveFile(tree.root / "w/file"));
  EXPECT_TRUE(TLibrary::RemoveDirectoryTree(tree.root / "w/idb"));
  EXPECT_FALSE(fs::exists(tree.root / "w/idb"));
}

TEST_F(Library, KeepsCurvesInTheirOwnFolder) {
  for (const char* const name : {"x", "x.dgc"})
    EXPECT_EQ(library->GetCurvePath(name, "dgc"), curves / "x.dgc");
  // Unlike in GetPath, an extension in other case isn't recognised here, so a second one is added.
  EXPECT_EQ(library->GetCurvePath("x.DGC", "dgc"), curves / "x.DGC.dgc");
  EXPECT_EQ(library->GetCurvePath("../x", "dgc"), fs::path());
  EXPECT_EQ(TLibrary(tree.root, "").GetCurvePath("x", "dgc"), fs::path());

  EXPECT_EQ(TLibrary::GetCurveRootPath(tree.root), fs::path());
  fs::create_directory(tree.folder.Path() / "zel_data_dgc_v010");
  // The appended "" makes the root end in a separator, where parent_path() would give the root
  // itself. The answer must still be the folder beside it.
  EXPECT_EQ(TLibrary::GetCurveRootPath(tree.root / ""), tree.folder.Path() / "zel_data_dgc_v010");
}

TEST_F(Library, ConfigurationRemembersItsAnswers) {
  Write("w/cmn/qor.cfg", "[B2A]\nintermediateresolutionsize = 40\n");
  const TConfig config(*library);
  EXPECT_EQ(config.GetInt("B2A", "intermediateresolutionsize", 33), 40);
  EXPECT_EQ(config.GetInt("b2a", "intermediateresolutionsize", 33), 33);

  EXPECT_EQ(config.GetInt("plfac", "nrcorrectinks", 4), 4);
  // The first default given for a missing key is remembered, so 4 wins over 7. Default::own puts 8
  // in its place, which then wins over 9.
  EXPECT_EQ(config.GetInt("plfac", "nrcorrectinks", 7), 4);
  EXPECT_EQ(config.GetInt("plfac", "nrcorrectinks", 8, TConfig::Default::own), 8);
  EXPECT_EQ(config.GetInt("plfac", "nrcorrectinks", 9), 8);
}

TEST_F(Library, ConfigurationAnswersAllThreadsTheSame) {
  const TConfig config(*library);
  std::array<std::vector<int>, 8> answers;
  {
    // Each thread offers its own number as default, so equal answers mean that one default per key
    // was kept for all. The threads join at the end of this block, before the answers are
    // compared.
    std::vector<std::jthread> threads;
    for (int i = 0; i < std::ssize(answers); ++i)
      threads.emplace_back([&, i] {
        for (int key = 0; key < 5000; ++key)
          answers[i].push_back(config.GetInt("B2A", std::to_string(key), i));
      });
  }
  EXPECT_EQ(std::ranges::count(answers, answers[0]), std::ssize(answers));
}

TEST_F(Library, TellsWhichDataItHolds) {
  EXPECT_EQ(library->ReadVersionInfo().majorVersion, -1);
  // A field that can't be read doesn't spoil the others. The build number is 2^32 + 5, which cut
  // to 32 bits would pass for 5; it must give -1 instead.
  Write("qor_version_info.json", R"({"majorVersion": 25, "minorVersion": "x", "buildNumber": 4294967301,)"
                                 R"("installTimestamp": 1766400000000})");
  const TQor::QorVersionInfo info = library->ReadVersionInfo();
  EXPECT_EQ(info.majorVersion, 25);
  EXPECT_EQ(info.minorVersion, -1);
  EXPECT_EQ(info.buildNumber, -1);
  EXPECT_EQ(info.installTimestamp, 1766400000000);
  EXPECT_EQ(info.creationTimestamp, 0);
}
