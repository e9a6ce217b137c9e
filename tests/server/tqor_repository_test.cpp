/*
 * Drives the repository program from outside, as an administrator would, and judges it by exit
 * code, output and error file. Each test has its own folder, and the store in it is the state that
 * successive commands share: accounts and users made by one command are named or looked up by the
 * next, so the order of the calls matters. The last test keeps the program running as a server and
 * talks to it through Cloud::Connection.
 */
#include <gmock/gmock.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/cloud/connection.h"
#include "platform/cloud/local/administration.h"
#include "platform/files/files.h"
#include "support/process.h"
#include "support/repository_server.h"

namespace {

using testing::HasSubstr;
using testing::Not;

TEST(RepositoryProgram, TellsWhatIsMistyped) {
  const TemporaryFolder folder;
  const std::string root = Ostrel::ToUTF8String(folder.Path()), store = root + "/store",
                    errors = root + "/errors";
  const auto start = [&](std::vector<std::string> words) {
    // The option goes behind the command word: {"revoke", "ugo"} is run as revoke --store <store>
    // ugo. There must be at least one word.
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
      // Otherwise the text of an earlier run could satisfy this one's check.
      std::filesystem::remove(errors);
      EXPECT_EQ(start(words)->Wait(), code);
      EXPECT_THAT(ReadFile(errors).value_or(""), HasSubstr(text));
    }
  };
  const std::string usage = "tqor_repository account --store", missing = "No repository in " + store;
  // Words that make no valid command end with code 2 and the usage; well-formed ones that can't be
  // carried out end with 1 and the reason.
  expectRefusals({{{"account", "North", "N-100", "standrad"}, 2, usage},
                  {{"user", "Ugo", "North", "ugo@north.example"}, 1, missing},
                  {{"revoke", "ugo"}, 1, missing},
                  {{"serve", "--listen", "127.0.0.1:0"}, 1, missing}});
  // A refused command must not leave a store behind, or the next one would no longer find it
  // missing.
  EXPECT_FALSE(std::filesystem::exists(store));

  // Adding an account prints two ids with a space between them; the commands below take the first
  // one.
  const std::string both = start({"account", "North", "N-100"})->ReadLine(),
                    account = both.substr(0, both.find(' ')),
                    user = start({"user", "Ugo", "North", "ugo@north.example"})->ReadLine();
  // With a store in place the same "revoke ugo" is refused for another reason. "3x" is no number
  // and gets the usage, while 0 and -3 are numbers, but out of range.
  expectRefusals({{{"revoke", "ugo"}, 1, "There is no user \"ugo\""},
                  {{"token", "ugo", "3"}, 1, "There is no user \"ugo\""},
                  {{"member", account, "ugo", "none"}, 1, "There is no user \"ugo\""},
                  {{"member", "Nord", user, "none"}, 1, "There is no account \"Nord\""},
                  {{"member", account, user, "none", "user"}, 2, usage},
                  {{"token", user, "3x"}, 2, usage},
                  {{"token", user, "0"}, 1, "not for 0"},
                  {{"token", user, "-3"}, 1, "not for -3"}});
  EXPECT_EQ(start({"member", account, user, "user"})->Wait(), 0);
  EXPECT_EQ(start({"revoke", user})->Wait(), 0);
}

TEST(RepositoryProgram, TellsWhoMayDoWhatAndEndsTokensByName) {
  const TemporaryFolder folder;
  const std::string store = Ostrel::ToUTF8String(folder.Path()) + "/store";
  const auto run = [&](std::vector<std::string> words) {
    words.insert(words.begin() + 1, {"--store", store});
    // Error text is dropped, so a refused command shows as empty output.
    return Process(kRepositoryProgram, words, "/dev/null").ReadOutput();
  };
  const std::string north = run({"account", "North", "N-100"}),
                    standard = run({"account", "Inks", "I-1", "standard"}),
                    ugo = run({"user", "Ugo", "North", "ugo@north.example"}),
                    device = run({"equipment", "Press 4", "printer"});
  // The first three name the same user by name, by address and as the list shows him, in any case
  // of letters; the last names the device. Each round takes back its token and membership, so that
  // the next starts from a clean list.
  for (const char* const name : {"ugo north", "UGO@north.example", "North, Ugo", "press 4"}) {
    SCOPED_TRACE(name);
    run({"member", "north", name, "superuser"});
    run({"token", name, "2"});
    const std::string people = run({"users"});
    EXPECT_THAT(people, HasSubstr("\tNorth: superuser\t20"));
    run({"revoke", name});
    run({"member", "North", name, "none"});
    EXPECT_THAT(run({"users"}), Not(HasSubstr("\t20")));
  }
  EXPECT_THAT(run({"users"}), HasSubstr(ugo.substr(0, 36) + "\tNorth, Ugo\tugo@north.example\t\t\n"));
  // An id has 36 characters: the first takes 0 to 35, a separator stands at 36 and the second id
  // begins at 37.
  const auto ids = [](const std::string& line) {
    return line.substr(0, 36) + '\t' + line.substr(37, 36) + '\t';
  };
  // Inks was added after North, yet it is listed first.
  EXPECT_EQ(run({"accounts"}), ids(standard) + "I-1\tInks\tstandard\n" + ids(north) + "N-100\tNorth\n");

  // An account's name and a user's address identify them whatever the case, so adding them again
  // returns the ids they already have.
  EXPECT_EQ(run({"account", "NORTH", "N-200"}), north);
  EXPECT_EQ(run({"user", "Hugo", "North", "UGO@north.example"}), ugo);
  run({"user", "Ugo", "North", "ugo@south.example"});
  // Two users now bear this name, so the command must not choose one.
  EXPECT_EQ(run({"token", "Ugo North", "1"}), "") << "whose?";
}

TEST(RepositoryProgram, ShowsItsNewCertificateAfterAHangup) {
  const TemporaryFolder folder;
  const std::string root = Ostrel::ToUTF8String(folder.Path());
  ASSERT_TRUE(Cloud::Local::Administration::Open(root));
  const Certificate before, after;
  const auto install = [&](const Certificate& certificate) {
    for (const auto& [from, to] :
         {std::pair(certificate.File(), "/certificate"), {certificate.Key(), "/key"}})
      std::filesystem::copy_file(from, root + to, std::filesystem::copy_options::overwrite_existing);
  };
  install(before);
  // Port 0 lets the system pick a free one; the server's first line tells the address to connect
  // to.
  Process server(kRepositoryProgram,
                 {"serve", "--store", root, "--listen", "127.0.0.1:0", "--certificate", root + "/certificate",
                  "--key", root + "/key"},
                 root + "/log");
  const std::string domain = server.ReadLine();
  const auto status = [&](const Certificate& trusted) {
    // OpenSSL takes its trusted certificates from this file. 401 then means that the server's
    // certificate was accepted and only the sign-in is lacking, 503 that no connection came about.
    setenv("SSL_CERT_FILE", trusted.File().c_str(), 1);
    return Cloud::Connection(domain, {}).GetIamAPI().GetUserInfoForIds({}, {}).status();
  };
  // The signal is handled some time after it is sent, so this waits for the log to tell of it. The
  // log isn't emptied in between: the expected text must not occur in it already.
  const auto hangUp = [&](const std::string& expected) {
    server.Signal(SIGHUP);
    while (ReadFile(root + "/log").value_or("").find(expected) == std::string::npos)
      std::this_thread::yield();
  };
  EXPECT_EQ(status(before), 401);
  ASSERT_TRUE(SaveFile(root + "/certificate", "half a"));
  hangUp("can't be read");
  EXPECT_EQ(status(before), 401) << "it keeps what it has";
  install(after);
  hangUp("/certificate\" 200");
  EXPECT_EQ(status(after), 401);
  EXPECT_EQ(status(before), 503);
  server.Signal(SIGTERM);
  EXPECT_EQ(server.Wait(), 0);
}

}  // namespace
