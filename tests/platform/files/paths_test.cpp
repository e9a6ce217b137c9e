/*
 * Tests how names become paths below a root. PathInTree resolves a relative path as text, refuses
 * one that leaves the root by returning an empty path, and otherwise matches existing entries in
 * any letter case. ListFiles, IsPlainName and lognam are checked for their edge cases. The fixture
 * builds its trees with Make and relies on a file system that tells upper from lower case.
 */
#include "platform/files/paths.h"

#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>

#include "platform/files/files.h"

namespace {

class InTree : public testing::Test {
 protected:
  void Make(const fs::path& file) {
    fs::create_directories((root / file).parent_path());
    ASSERT_TRUE(CreateFileIfMissing(root / file));
  }

  const TemporaryFolder folder;
  const fs::path root = folder.Path();
};

}  // namespace

TEST_F(InTree, PathsStayBelowTheRoot) {
  const std::string longest(255, 'n');
  std::string endless;
  // Makes 400,000 characters of short names, so that the total length is at fault and not a single
  // name.
  for (int i = 0; i < 200'000; ++i) endless += "a/";
  // "outside" stands for an empty result, and an empty expectation for root itself. Dots may go up
  // as far as root, as in "w/..", but no further, and a name may have 255 bytes but not 256.
  struct {
    std::string relative, expected;
  } cases[] = {
      {"", ""},
      {"w/idb/new.json", "w/idb/new.json"},
      {"w/./a/../b//c", "w/b/c"},
      {"w/..", ""},
      {longest, longest},
      {"...", "..."},
      {"..", "outside"},
      {"w/../../x", "outside"},
      {"/etc/passwd", "outside"},
      {"//host/x", "outside"},
      {longest + "n/x", "outside"},
      {std::string("a\0b", 3), "outside"},
      {endless, "outside"},
  };
  for (const auto& [relative, expected] : cases) {
    const fs::path path = PathInTree(root, relative);
    EXPECT_EQ(path, expected == "outside" ? fs::path()
                    : expected.empty()    ? root
                                          : root / expected)
        << relative;
  }
  EXPECT_EQ(PathInTree({}, "x"), fs::path());
}

TEST_F(InTree, ExistingFilesAreFoundInAnyLetterCase) {
  for (const char* file : {"w/CMN/Spec.res", "w/CMN/SPEC.res", "w/cmn2/a", "W/x", "w/Öl"}) Make(file);
  // "SPEC" wins over "Spec" because 'P' comes before 'p' in byte order. Letters outside ASCII are
  // not matched across case, and after a missing folder such as "New" the rest stays as it was
  // asked for.
  struct {
    const char *relative, *expected;
  } cases[] = {
      {"w/cmn/spec.RES", "w/CMN/SPEC.res"},  // the first of two in byte order
      {"w/cmn/Spec.res", "w/CMN/Spec.res"},  // the one as written before any other
      {"w/cmn/New.res", "w/CMN/New.res"},
      {"w/X", "w/X"},  // "W" is another folder than the one that was asked for
      {"w/öl", "w/öl"},
      {"New/w/CMN", "New/w/CMN"},
  };
  for (const auto& [relative, expected] : cases) EXPECT_EQ(PathInTree(root, relative), root / expected);
}

TEST_F(InTree, ChangesOfAFolderAreSeenAtOnce) {
  for (int i = 0; i < 300; ++i) {
    const std::string name = "File" + std::to_string(i);
    const std::string asked = "file" + std::to_string(i);
    // Asking right before and after each change would expose a remembered listing of the folder
    // that is out of date.
    ASSERT_EQ(PathInTree(root, asked), root / asked);
    Make(name);
    ASSERT_EQ(PathInTree(root, asked), root / name);
    fs::remove(root / name);
    ASSERT_EQ(PathInTree(root, asked), root / asked);
  }
}

TEST_F(InTree, FilesAreListedByTheirExtension) {
  for (const char* file : {"b.dgc", "B.dgc", "a.b.dgc", "a.DGC", "dgc", "x.dgcx", "folder.dgc/inner.dgc"})
    Make(file);
  // The extension must match in case, a bare "dgc" has none, and neither the folder "folder.dgc"
  // nor its content is listed. The order is by bytes, capitals first.
  EXPECT_EQ(ListFiles(root, "dgc"), (std::vector{root / "B.dgc", root / "a.b.dgc", root / "b.dgc"}));
  EXPECT_TRUE(ListFiles(root / "missing", "dgc").empty());
}

TEST(Names, ThatAreOneFileNameArePlain) {
  using namespace std::string_view_literals;
  const std::string longest(255, 'n');
  for (const std::string_view name : {"a"sv, "..."sv, ".a"sv, "a b:*"sv, std::string_view(longest)})
    EXPECT_TRUE(IsPlainName(name)) << name;
  // The sv suffix keeps the zero byte in "a\0", which a plain C string would lose.
  for (const std::string_view name : {""sv, "."sv, ".."sv, "a/b"sv, "/"sv, "a\\b"sv, "a\0"sv})
    EXPECT_FALSE(IsPlainName(name)) << name;
  EXPECT_FALSE(IsPlainName(longest + "n"));
}

TEST(Names, OfTheEnvironmentAreReadEveryTime) {
  unsetenv("TQOR_TEST_NAME");
  EXPECT_EQ(lognam("TQOR_TEST_NAME"), "");
  setenv("TQOR_TEST_NAME", "value", 1);
  EXPECT_EQ(lognam("TQOR_TEST_NAME"), "value");
  unsetenv("TQOR_TEST_NAME");
}
