#include <gmock/gmock.h>

#include <filesystem>

#include "platform/files/files.h"
#include "support/process.h"
#include "support/repository_server.h"

namespace {

using testing::HasSubstr;

TEST(RepositoryProgram, TellsWhatIsMistyped) {
  const TemporaryFolder folder;
  const std::string root = Ostrel::ToUTF8String(folder.Path()), store = root + "/store",
                    errors = root + "/errors";
  const auto start = [&](std::vector<std::string> words) {
    words.insert(words.begin() + 1, {"--store", store});
    return std::make_unique<Process>(kRepositoryProgram, words, errors);
  };
  struct Mistake {
    std::vector<std::string> words;
    int code;
    std::string text;
  };
  const auto expectRefusals = [&](const std::vector<Mistake>& mistakes) {
    for (const auto& [words, code, text] : mistakes) {
      SCOPED_TRACE(testing::PrintToString(words));
      std::filesystem::remove(errors);
      EXPECT_EQ(start(words)->Wait(), code);
      EXPECT_THAT(ReadFile(errors).value_or(""), HasSubstr(text));
    }
  };
  const std::string usage = "tqor_repository account --store", missing = "No repository in " + store;
  expectRefusals({{{"account", "North", "N-100", "standrad"}, 2, usage},
                  {{"user", "Ugo", "North", "ugo@north.example"}, 1, missing},
                  {{"revoke", "ugo"}, 1, missing},
                  {{"serve", "--listen", "127.0.0.1:0"}, 1, missing}});
  EXPECT_FALSE(std::filesystem::exists(store));

  const std::string both = start({"account", "North", "N-100"})->ReadLine(),
                    account = both.substr(0, both.find(' ')),
                    user = start({"user", "Ugo", "North", "ugo@north.example"})->ReadLine();
  expectRefusals({{{"revoke", "ugo"}, 1, "There is no user \"ugo\""},
                  {{"token", "ugo", "3"}, 1, "There is no user \"ugo\""},
                  {{"member", account, "ugo", "none"}, 1, "There is no user \"ugo\""},
                  {{"member", "North", user, "none"}, 1, "There is no account \"North\""},
                  {{"member", account, user, "none", "user"}, 2, usage},
                  {{"token", user, "3x"}, 2, usage},
                  {{"token", user, "0"}, 1, "not for 0"},
                  {{"token", user, "-3"}, 1, "not for -3"}});
  EXPECT_EQ(start({"member", account, user, "user"})->Wait(), 0);
  EXPECT_EQ(start({"revoke", user})->Wait(), 0);
}

}  // namespace
