/*
 * Writes small JSON documents with JsonToFile and reads them back with JsonFromFile, unencrypted,
 * in a temporary folder. One test fixes the exact text on disk for both layouts. The other fixes
 * how long a read may take when the file is absent, and that a file which appears during the wait
 * is still read.
 */
#include "tqor/json_files.h"

#include <gtest/gtest.h>

#include <chrono>
#include <nlohmann/json.hpp>
#include <thread>

#include "platform/files/files.h"

using nlohmann::json;
using TQor::EncryptionType;
using TQor::JsonFromFile;
using TQor::JsonToFile;

TEST(JsonFiles, AreCompactOrIndented) {
  const TemporaryFolder folder;
  const std::filesystem::path file = (folder.Path() / "inkbooks.json").native();
  EXPECT_TRUE(JsonToFile({{"a", 1}}, file, false, EncryptionType::None));
  EXPECT_EQ(ReadFile(file.native()), R"({"a":1})");
  EXPECT_TRUE(JsonToFile({{"a", 1}}, file, true, EncryptionType::None));
  EXPECT_EQ(ReadFile(file.native()), "{\n    \"a\": 1\n}");
}

TEST(JsonFiles, AreAwaitedForHalfASecond) {
  using namespace std::chrono_literals;
  const TemporaryFolder folder;
  const std::filesystem::path file = (folder.Path() / "inkbooks.json").native();
  const json document = {{"name", "Öl"}, {"inks", {1, 2.5, -3}}};
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_FALSE(JsonFromFile(file, EncryptionType::None, false));
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 400ms);
  // The clock isn't set back, so this bound covers the quick read and the waiting one together.
  EXPECT_FALSE(JsonFromFile(file, EncryptionType::None, true));
  EXPECT_GE(std::chrono::steady_clock::now() - begin, 500ms);

  // The file appears some 50 ms into a wait of half a second. The thread is joined before
  // `document` and `file`, which it refers to, are destroyed.
  std::jthread writer([&] {
    std::this_thread::sleep_for(50ms);
    JsonToFile(document, file, false, EncryptionType::None);
  });
  const auto read = JsonFromFile(file, EncryptionType::None, true);
  ASSERT_TRUE(read);
  EXPECT_EQ(*read, document);
}
