/*
 * Exercises encryption in two layers. The first tests hand a key straight to the AES functions and
 * expect a round trip, and a refusal of changed, shortened or wrongly keyed bytes. The fixture
 * tests point TQOR_KEYS at a file in a temporary folder, and the cipher functions then take their
 * key from there, making the file if it is missing. As the variable acts on the whole process, a
 * call to Use decides the key for the cipher calls that follow it.
 */
#include "platform/files/ciphers.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/filesystem/operations.hpp>
#include <cstdlib>
#include <thread>
#include <vector>

#include "platform/files/files.h"

namespace {

class KeyFiles : public testing::Test {
 protected:
  // The variable outlives the fixture, and a later test in this process would look for keys in a
  // folder that is gone.
  void TearDown() override { unsetenv("TQOR_KEYS"); }

  // What follows is enciphered under this key file.
  fs::path Use(const std::string& name) {
    const fs::path file = folder.Path() / name;
    setenv("TQOR_KEYS", file.c_str(), 1);
    return file;
  }

  const TemporaryFolder folder;
};

}  // namespace

TEST(Aes, GivesBackOnlyWhatWasEncipheredWithTheKey) {
  const std::string key = GenerateObfuscatedKey("first", "second");
  // The length 6 is needed: without it the string would end at the zero byte after "L=50".
  for (const std::string& text : {std::string(), std::string("L=50\0\xff", 6), std::string(1'000'000, 'x')}) {
    const auto bytes = AES256Encrypt(text, key);
    ASSERT_TRUE(bytes);
    // The overhead is 32 bytes whatever the length, so even an empty text gives 32.
    EXPECT_EQ(bytes->size(), text.size() + 32);
    EXPECT_NE(AES256Encrypt(text, key), bytes);
    EXPECT_TRUE(AES256Decrypt(*bytes, key) == text);
    EXPECT_FALSE(AES256Decrypt(*bytes, GenerateObfuscatedKey("second", "first")));
  }
  const std::string bytes = *AES256Encrypt("text", key);
  // "text" becomes 36 bytes, so one bit is flipped at each of 36 places, and the prefixes of 0 to
  // 35 bytes are tried as well.
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    std::string changed = bytes;
    changed[i] ^= 1;
    EXPECT_FALSE(AES256Decrypt(changed, key)) << "changed at " << i;
    EXPECT_FALSE(AES256Decrypt(bytes.substr(0, i), key)) << "cut at " << i;
  }
  EXPECT_FALSE(AES256Encrypt("text", "short key"));
}

TEST(Aes, WorksInChildrenThatAreForkedWhileOthersAskForIt) {
  const std::string key = GenerateObfuscatedKey("first", "second");
  // Declared after the key that the threads read by reference, so they are stopped and joined
  // before it goes, even when an ASSERT returns early.
  std::vector<std::jthread> others;
  for (int i = 0; i < 4; ++i)
    others.emplace_back([&](const std::stop_token& stop) {
      while (!stop.stop_requested()) EXPECT_TRUE(AES256Encrypt("text", key));
    });
  for (int i = 0; i < 100; ++i) {
    const pid_t child = fork();
    if (child == 0) {
      // A fork copies the calling thread alone, so a mutex held by another thread would stay
      // locked in the child. The alarm turns such a hang into a nonzero status.
      alarm(10);
      _exit(AES256Encrypt("text", key) ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0) << "child " << i;
  }
}

TEST_F(KeyFiles, AreMadeOnceForTheirOwnerAlone) {
  const fs::path file = Use("new/folder/keys");
  const CipherSetting* setting = GetCipherSetting();
  ASSERT_TRUE(setting);
  EXPECT_EQ(fs::status(file).permissions(), 0600);
  EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 1);
  const std::string content = *ReadFile(file);
  EXPECT_NE(content.find("first=" + setting->first + "\n"), content.npos) << content;
  EXPECT_NE(setting->first, setting->second);
  EXPECT_EQ(GetCipherSetting(), setting);
}

TEST_F(KeyFiles, OpenWhatWasEncipheredUnderACopy) {
  const fs::path file = Use("keys");
  const auto bytes = CipherEncrypt("50 20 -30");
  ASSERT_TRUE(bytes);
  // The argument already switches the variable to the copy, so the next line deciphers with that
  // file.
  fs::copy_file(file, Use("copy"));
  EXPECT_EQ(CipherDecrypt(*bytes), "50 20 -30");
  Use("other");
  EXPECT_FALSE(CipherDecrypt(*bytes));
}

TEST_F(KeyFiles, AreTheSameForAllWhoMakeOneAtOnce) {
  for (int round = 0; round < 20; ++round) {
    Use("keys" + std::to_string(round));
    const auto result = [&](int i) { return folder.Path() / std::to_string(i); };
    // The parent has not asked for this round's key, so the children race to make the file. A
    // child that kept a key of its own after losing would write bytes the parent cannot open.
    for (int i = 0; i < 4; ++i)
      if (fork() == 0) _exit(SaveFile(result(i), CipherEncrypt("text").value_or("")) ? 0 : 1);
    for (int i = 0, status; i < 4; ++i) wait(&status);
    for (int i = 0; i < 4; ++i) EXPECT_EQ(CipherDecrypt(*ReadFile(result(i))), "text");
  }
}

TEST_F(KeyFiles, ThatAreDamagedStayAndGiveNoKey) {
  const std::string key(64, 'a');
  struct {
    std::string content;
    bool fine;
  } cases[] = {
      {"[keys]\nfirst=" + key + "\nsecond=" + key + "\nnumbers=0 977 65535\n", true},
      {"[keys]\nfirst=" + key + "\nsecond=" + key + "\nnumbers=0 977 65536\n", false},
      {"[keys]\nfirst=" + key + "\nsecond=" + key + "\nnumbers=0 977\n", false},
      {"[keys]\nfirst=" + key + "\nsecond=" + key.substr(1) + "\nnumbers=0 0 0\n", false},
      {"[keys]\nfirst=" + key.substr(1) + "g\nsecond=" + key + "\nnumbers=0 0 0\n", false},
      {"", false},
  };
  for (int i = 0; const auto& [content, fine] : cases) {
    const fs::path file = Use(std::to_string(i++));
    ASSERT_TRUE(SaveFile(file, content));
    EXPECT_EQ(GetCipherSetting() != nullptr, fine) << content;
    EXPECT_EQ(CipherEncrypt("text").has_value(), fine) << content;
    // A damaged file must not be replaced by a new one, whose key could not open what was
    // enciphered before.
    EXPECT_EQ(ReadFile(file), content);
  }
  Use("0/keys");  // below a file
  EXPECT_FALSE(GetCipherSetting());
}
