/*
 * Checks cloud credentials in memory and in the store on disk. Handles share one set of
 * credentials. The store is a file readable only under the keys named by TQOR_KEYS, so the tests
 * switch that variable to play a user with other keys. The later tests have several writers at
 * once, make storing fail, and look at how a library chooses between stored and session
 * credentials.
 */
#include "cloud/credentials.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <boost/filesystem/operations.hpp>
#include <cstdlib>
#include <thread>

#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "tqor/cloud_credentials.h"

TEST(CloudCredentials, AreSharedByCopiesOfTheirHandle) {
  const TQorVanuCloudCredentials handle("first.example", "");
  const TQorVanuCloudCredentials copy = handle;
  EXPECT_FALSE(copy.HasToken());
  handle.SetToken("token");
  handle.SetCloudDomain("second.example");
  EXPECT_TRUE(copy.HasToken());
  EXPECT_EQ(copy.GetCloudDomain(), "second.example");

  // Get hands out a copy, so clearing its token leaves the handle's token alone.
  handle.Get()->SetToken("");
  EXPECT_TRUE(handle.HasToken());
}

TEST(CloudCredentials, LoseOtherArgumentsWithTheirToken) {
  TVanuCloudCredentials credentials("domain", std::map<std::string, std::string>{{"Other", "x"}});
  EXPECT_EQ(credentials.GetToken(), "");
  credentials.SetToken("token");
  // The one argument left is the token itself; "Other" went when the token was set.
  EXPECT_EQ(credentials.ConnectionArguments.size(), 1u);
  EXPECT_EQ(credentials.GetToken(), "token");
}

class StoredCredentials : public testing::Test {
 protected:
  StoredCredentials() {
    fs::create_directory(folder_.Path() / "r");
    fs::create_directory(folder_.Path() / "w");
    UseKeys("keys");
  }
  // The environment belongs to the whole process, so the variable would otherwise reach the tests
  // that run after this one.
  void TearDown() override { unsetenv("TQOR_KEYS"); }

  // Takes effect on a store that already exists: store_ is built before the first call, and the
  // tests switch keys under it.
  void UseKeys(const char* name) { setenv("TQOR_KEYS", (folder_.Path() / name).c_str(), 1); }

  const TemporaryFolder folder_;
  const std::shared_ptr<TLibrary> library_ = std::make_shared<TLibrary>(folder_.Path(), fs::path());
  const TStoredCloudCredentialsManager store_{library_};
};

TEST_F(StoredCredentials, AreReadByOtherProcessesUnderTheSameKeysOnly) {
  ASSERT_TRUE(store_.SetEnabled(false));  // makes the key file and an empty store
  const pid_t child = fork();
  // The child leaves by _exit, which runs no destructors; otherwise it would delete the temporary
  // folder that the parent still needs.
  if (child == 0) _exit(store_.SetStoredCredentials("cloud.example", "secret") ? 0 : 1);
  // Stays -1 if the fork or the wait fails, so the check for 0 cannot pass by chance.
  int status = -1;
  waitpid(child, &status, 0);
  ASSERT_EQ(status, 0);
  EXPECT_EQ(store_.GetStoredCredentials().CloudDomain, "cloud.example");
  EXPECT_EQ(store_.GetStoredCredentials().GetToken(), "secret");
  EXPECT_EQ(fs::status(store_.GetStoreFilePath()).permissions(), 0600);

  // Under other keys the store looks empty and disabled, and it refuses to be switched. The token
  // read at the end shows that the refused call did not overwrite the file.
  UseKeys("other keys");
  EXPECT_EQ(store_.GetStoredCredentials().CloudDomain, "");
  EXPECT_FALSE(store_.GetStoredCredentialsEnabled());
  EXPECT_FALSE(store_.SetEnabled(true));
  UseKeys("keys");
  EXPECT_EQ(store_.GetStoredCredentials().GetToken(), "secret");
}

TEST_F(StoredCredentials, KeepTheirTokenWhileTheyAreDisabled) {
  ASSERT_TRUE(store_.SetStoredCredentials("cloud.example", "secret"));
  ASSERT_TRUE(store_.SetEnabled(false));
  // Disabling withholds the token but still tells the domain.
  EXPECT_EQ(store_.GetStoredCredentials().CloudDomain, "cloud.example");
  EXPECT_EQ(store_.GetStoredCredentials().GetToken(), "");
  ASSERT_TRUE(store_.SetEnabled(true));
  EXPECT_EQ(store_.GetStoredCredentials().GetToken(), "secret");
}

TEST_F(StoredCredentials, KeepWhatOthersStoreWhileTheyAreSwitched) {
  // Switching must not put back a token it read before another one was stored. The jthread asks
  // its loop to stop and joins it on leaving the test, also when an ASSERT below returns early.
  std::jthread switches([this](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      EXPECT_TRUE(store_.SetEnabled(true));
      // The lock goes to whoever asks first: on a busy machine nobody else would get it.
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  for (int i = 0; i < 50; ++i) {
    const std::string token = std::to_string(i);
    ASSERT_TRUE(store_.SetStoredCredentials("cloud.example", token));
    std::this_thread::yield();
    ASSERT_EQ(store_.GetStoredCredentials().GetToken(), token);
  }
}

TEST_F(StoredCredentials, TellWhenTheyAreNotStored) {
  // A token with a line break is refused before a store file is made.
  EXPECT_FALSE(store_.SetStoredCredentials("cloud.example", "two\nlines"));
  EXPECT_FALSE(fs::exists(store_.GetStoreFilePath()));
  // A plain file now has the name w/vanucloud, so storing must fail and say so.
  ASSERT_TRUE(SaveFile(folder_.Path() / "w/vanucloud", "in the way"));
  EXPECT_FALSE(store_.SetStoredCredentials("cloud.example", "secret"));
}

TEST_F(StoredCredentials, AreThoseOfTheLibraryOutsideSessions) {
  const auto token = [this] { return library_->GetSessionCredentials()->GetToken(); };
  ASSERT_TRUE(store_.SetStoredCredentials("cloud.example", "stored"));
  EXPECT_EQ(token(), "stored");
  library_->SetSessionCredentials({"cloud.example", "session"});
  // Storing during a session changes the file but not the token in use; "newer" shows up once the
  // library goes back to the stored credentials.
  ASSERT_TRUE(store_.SetStoredCredentials("cloud.example", "newer"));
  EXPECT_EQ(token(), "session");
  EXPECT_EQ(library_->GetCredentialsType(), TQor::VanuCloudCredentialsType::Session);
  library_->UseStoredCredentials();
  EXPECT_EQ(token(), "newer");
}
