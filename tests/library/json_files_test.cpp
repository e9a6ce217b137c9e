/*
 * Checks that JSON files are written, read, enciphered and replaced without losing the former
 * document. The fixture gives each test its own folder and names the key file through TQOR_KEYS,
 * and Read and Write wrap the functions for one file in that folder. New content is committed in
 * two steps: it is saved to a temporary file first, which then takes the place of the current one
 * while that becomes the backup.
 */
#include "library/json_files.h"

#include <gtest/gtest.h>

#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <cstdlib>
#include <nlohmann/json.hpp>
#include <thread>

#include "platform/files/files.h"

using nlohmann::json;
using TQor::EncryptionType;

namespace {

class JsonFiles : public testing::Test {
 protected:
  void SetUp() override { Use("keys"); }
  // The variable belongs to the whole process, so it is removed before another test can see it.
  void TearDown() override { unsetenv("TQOR_KEYS"); }

  void Use(const char* keyFile) { setenv("TQOR_KEYS", (folder.Path() / keyFile).c_str(), 1); }

  std::shared_ptr<json> Read(EncryptionType encryption = EncryptionType::None) {
    return LoadJsonFile(file, encryption);
  }
  bool Write(const json& document, EncryptionType encryption = EncryptionType::None,
             JsonLayout layout = JsonLayout::compact) {
    return SaveJsonFile(file, document, layout, encryption);
  }

  // The folder has to be declared before the file, whose path is made from it.
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "inkbooks.json";
  const json document = {{"name", "Öl"}, {"inks", {1, 2.5, -3}}, {"empty", json::object()}};
};

}  // namespace

TEST_F(JsonFiles, AreCompactOrIndented) {
  ASSERT_TRUE(Write(document));
  // The keys come out sorted, whatever order they were given in.
  EXPECT_EQ(ReadFile(file), R"({"empty":{},"inks":[1,2.5,-3],"name":"Öl"})");
  EXPECT_EQ(*Read(), document);
  ASSERT_TRUE(Write({{"b", 1}, {"a", {{"c", true}}}}, EncryptionType::None, JsonLayout::indented));
  EXPECT_EQ(ReadFile(file), "{\n    \"a\": {\n        \"c\": true\n    },\n    \"b\": 1\n}");
}

TEST_F(JsonFiles, ReadAsTheirFirstValue) {
  // Null stands for a text that cannot be read. Anything after the first complete value is
  // ignored, and so is a byte order mark before it. A number too large for a double makes the
  // whole document unreadable.
  struct {
    std::string text;
    json expected;
  } cases[] = {
      {"{\"a\": 1}\nmore", {{"a", 1}}},
      {"\xEF\xBB\xBF [1] ]", json::array({1})},
      {"", nullptr},
      {"{\"a\": 1", nullptr},
      {"{\"a\": 1e999}", nullptr},
      {"Text", nullptr},
  };
  for (const auto& [text, expected] : cases) {
    ASSERT_TRUE(SaveFile(file, text));
    const auto read = Read();
    ASSERT_EQ(read == nullptr, expected.is_null()) << text;
    EXPECT_EQ(read ? *read : json(), expected) << text;
    EXPECT_FALSE(Read(EncryptionType::AES256)) << text;
  }
}

TEST_F(JsonFiles, ThatWouldOverrunTheStackAreRefused) {
  const auto nested = [](int levels) { return std::string(levels, '[') + std::string(levels, ']'); };
  // The 100,000 brackets in the string are text and must not count as levels. The escaped quote
  // and backslash before them test whether the end of a string is found correctly. The real
  // nesting is 999 levels and the outer array, 1000 in all, and this must load and save.
  ASSERT_TRUE(SaveFile(file, R"(["\"\\", ")" + nested(100'000) + "\"," + nested(999) + "]"));
  const auto read = Read();
  ASSERT_TRUE(read);
  EXPECT_TRUE(Write(*read));
  ASSERT_TRUE(SaveFile(file, nested(100'000)));
  EXPECT_FALSE(Read());
}

TEST_F(JsonFiles, ThatAreEncipheredOpenUnderTheirKeyFileOnly) {
  ASSERT_TRUE(Write(document, EncryptionType::AES256, JsonLayout::indented));
  // The size is that of the compact text plus 32 bytes, although indentation was asked for, so the
  // layout has no effect on enciphered files.
  EXPECT_EQ(fs::file_size(file), document.dump().size() + 32);
  EXPECT_EQ(*Read(EncryptionType::AES256), document);
  EXPECT_FALSE(Read());

  // The content of the key file counts and not its path: a copy opens the document, another name
  // does not.
  fs::copy_file(folder.Path() / "keys", folder.Path() / "copy");
  Use("copy");
  EXPECT_EQ(*Read(EncryptionType::AES256), document);
  Use("other");
  EXPECT_FALSE(Read(EncryptionType::AES256));
  // The file keys cannot also be a folder, so no key file can be made there and writing fails.
  Use("keys/none");
  EXPECT_FALSE(Write(document, EncryptionType::AES256));
}

TEST_F(JsonFiles, StayWhenTheNewDocumentCannotBeWritten) {
  ASSERT_TRUE(Write(document));
  // The byte FF is not valid UTF-8, so the text cannot be produced and the library throws. The
  // file still holds the former document afterwards, as the later read shows.
  EXPECT_THROW(Write({{"name", "\xFF"}}), json::type_error);
  EXPECT_THROW(Write({{"name", "\xFF"}}, EncryptionType::AES256), json::type_error);
  EXPECT_FALSE(Write(1, EncryptionType(2)));
  EXPECT_FALSE(Read(EncryptionType(2)));
  EXPECT_EQ(*Read(), document);
  EXPECT_FALSE(SaveJsonFile(folder.Path() / "missing" / "a.json", document));
}

TEST_F(JsonFiles, KeepTheFormerDocumentAsTheirOnlyBackup) {
  const fs::path temporary = folder.Path() / "inkbooks.tmp", backup = folder.Path() / "inkbooks.bck";
  const auto commit = [&](const char* text) {
    return SaveFile(temporary, text) && CommitJsonFile(temporary, file, backup);
  };
  ASSERT_TRUE(commit("1"));
  EXPECT_EQ(ReadFile(file), "1");
  // The first commit has no former document to keep.
  EXPECT_FALSE(fs::exists(backup));
  fs::permissions(file, fs::perms(0660));
  for (const char* text : {"2", "3"}) {
    const auto former = ReadFile(file);
    ASSERT_TRUE(commit(text));
    EXPECT_EQ(ReadFile(file), text);
    EXPECT_EQ(ReadFile(backup), former);
    EXPECT_FALSE(fs::exists(temporary));
  }
  // The new file takes over the permissions of the one it replaced.
  EXPECT_EQ(fs::status(file).permissions(), fs::perms(0660));
  // The temporary file is gone after the last commit. Another commit fails and changes neither the
  // document nor the backup.
  EXPECT_FALSE(CommitJsonFile(temporary, file, backup));
  EXPECT_EQ(ReadFile(file), "3");
  EXPECT_EQ(ReadFile(backup), "2");
}

TEST_F(JsonFiles, AreThereAtEveryMomentOfACommit) {
  const fs::path temporary = folder.Path() / "inkbooks.tmp", backup = folder.Path() / "inkbooks.bck";
  ASSERT_TRUE(Write(document));
  std::atomic<bool> done = false;
  // The thread is declared last and joins when it is destroyed, so the flag and paths it refers to
  // outlive it even if a failed read ends the test early.
  std::jthread writer([&] {
    for (int i = 0; i < 200; ++i) {
      SaveJsonFile(temporary, document);
      EXPECT_TRUE(CommitJsonFile(temporary, file, backup));
    }
    done = true;
  });
  while (!done) ASSERT_TRUE(Read());
}

TEST(JsonFileNames, TellWhatAFileIsFor) {
  struct {
    JsonFileKind kind;
    const char* extension;
  } cases[] = {{JsonFileKind::Current, "json"}, {JsonFileKind::Temporary, "tmp"},
               {JsonFileKind::Backup, "bck"},   {JsonFileKind::Lock, "lock"},
               {JsonFileKind(4), ""},           {JsonFileKind(-1), ""}};
  for (const auto& [kind, extension] : cases) EXPECT_EQ(JsonFileKindExtension(kind), extension);
  EXPECT_EQ(AreaFolderName(1), "r");
  for (const int area : {0, 2, -1}) EXPECT_EQ(AreaFolderName(area), "w");
}
