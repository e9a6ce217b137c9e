/*
 * Looks at the client's side of the network: whom it believes, where it sends its token, when it
 * tries again and when it gives up. Most tests send one simple request through Ask, either to a
 * real RepositoryServer with a certificate made for the test or to an AnsweringMachine that plays
 * back fixed text. A status of 401 or 404 then means that a repository was understood, while 503
 * stands for no usable answer. The number of calls and the time taken show whether something was
 * repeated or waited for.
 */
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <stop_token>
#include <thread>
#include <utility>

#include "platform/cloud/answering_machine.h"
#include "platform/cloud/remote/http_client.h"
#include "platform/cloud/requests.h"
#include "support/repository_server.h"

// How libraries see repositories behind a network.

namespace {

using std::chrono::steady_clock;
using testing::HasSubstr;

// One of the addresses in IsSentTheTokenAtItsOwnAddressAlone spells this text out as its password,
// so that the search for it in messages covers addresses too. Both must change together.
constexpr const char* kToken = "a secret";

Cloud::Response Ask(const std::string& domain, const std::string& token = kToken) {
  const Cloud::RepoAPI repository(domain, "any", {{"VanuCloud-Token", token}});
  return Send(repository.GetNode(Cloud::CalibrationRoot()));
}

// The length is worked out from the body, so these answers are complete; tests that need a broken
// one write it by hand.
std::string HttpAnswer(const std::string& status, const std::string& header, const std::string& body) {
  return "HTTP/1.1 " + status + "\r\n" + header +
         "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

}  // namespace

TEST(RemoteRepository, ProvesWhoItIs) {
  const TemporaryFolder folder;
  const std::string store = folder.Path().string();
  ASSERT_TRUE(Cloud::Local::Administration::Open(store));
  const Certificate valid, stranger, otherHost({.names = "DNS:colour.example.com"}),
      expired({.begin = std::chrono::hours(-48), .end = std::chrono::hours(-24)});
  struct {
    const Certificate& shown;
    const Certificate& trusted;
    int status;
    // The 401 comes from the server itself, so the connection was accepted. In the last two cases
    // the certificate shown is also the one trusted, which leaves only the name or the dates as a
    // reason to refuse.
    const char* message;
  } cases[] = {{valid, valid, 401, "Not signed in"},
               {stranger, valid, 503, "self-signed certificate"},
               {otherHost, otherHost, 503, "no alternative certificate subject name"},
               {expired, expired, 503, "certificate has expired"}};
  for (const auto& [shown, trusted, status, message] : cases) {
    const RepositoryServer server(store, store, &shown);
    // OpenSSL reads its trusted certificates from the file named here. The variable belongs to the
    // whole process and is replaced for each case.
    setenv("SSL_CERT_FILE", trusted.File().c_str(), 1);
    const auto answer = Ask(server.Domain());
    EXPECT_EQ(answer.status(), status);
    EXPECT_THAT(answer.message(), HasSubstr(message));
  }
}

// Programs that ask for the first time load and make much of what all their threads share.
TEST(RemoteRepository, AnswersChildrenThatAreForkedWhileOthersAskForTheFirstTime) {
  const TemporaryFolder folder;
  const std::string store = folder.Path().string();
  ASSERT_TRUE(Cloud::Local::Administration::Open(store));
  const Certificate certificate;
  const RepositoryServer server(store, store, &certificate);
  setenv("SSL_CERT_FILE", certificate.File().c_str(), 1);
  const auto isAnswered = [&] { return Ask(server.Domain()).status() == 401; };
  const auto statusOf = [](pid_t program) {
    int status = -1;
    waitpid(program, &status, 0);
    return status;
  };
  // The delay moves the inner fork through the first request of the other thread, one millisecond
  // at a time from 0 to 14.
  for (int milliseconds = 0; milliseconds < 15; ++milliseconds) {
    // The test's own process asks nothing in this test, so each program starts from the same
    // state.
    const pid_t program = fork();
    if (program == 0) {
      std::thread(isAnswered).detach();
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
      // The child has only the thread that forked. A lock that the asking thread held at this
      // moment would stay locked in the child for ever.
      const pid_t child = fork();
      // _exit leaves without the exit handlers and destructors that belong to the test program.
      if (child != 0) _exit(statusOf(child) == 0 ? 0 : 1);
      // A child that hangs is ended by SIGALRM, which makes its status differ from 0 and fails the
      // round instead of blocking it.
      alarm(10);
      _exit(isAnswered() ? 0 : 1);
    }
    ASSERT_EQ(statusOf(program), 0) << "after " << milliseconds << " ms";
  }
}

TEST(RemoteRepository, TellsAtOnceWhenItSpeaksHttps) {
  const TemporaryFolder folder;
  const std::string store = folder.Path().string();
  ASSERT_TRUE(Cloud::Local::Administration::Open(store));
  const Certificate certificate;
  const RepositoryServer server(store, store, &certificate);
  const auto begin = steady_clock::now();
  const auto answer = Ask("http" + server.Domain().substr(std::string("https").size()));
  EXPECT_THAT(answer.message(), HasSubstr("https://"));
  // The answer must not come only after a series of further tries.
  EXPECT_LT(steady_clock::now() - begin, std::chrono::seconds(3));
}

TEST(RemoteRepository, IsSentTheTokenAtItsOwnAddressAlone) {
  const AnsweringMachine elsewhere(HttpAnswer("200 OK", "Content-Type: application/json", "{}"));
  const AnsweringMachine redirecting(
      HttpAnswer("307 Temporary Redirect", "Location: " + elsewhere.Domain(), ""));
  // With the colon, as in ":4711", ready to be put behind other hosts.
  const std::string port = elsewhere.Domain().substr(elsewhere.Domain().rfind(':'));
  // The addresses after the first, except the empty one, carry the port of the machine called
  // elsewhere. A request sent to one of them, or along the redirection, would be counted there.
  for (const std::string& domain :
       {redirecting.Domain(), "http://0.0.0.0" + port, "http://me:a secret@127.0.0.1" + port,
        "http://127.0.0.1" + port + "/colours", "ftp://127.0.0.1" + port, std::string()}) {
    const auto answer = Ask(domain);
    EXPECT_EQ(answer.status(), 503) << domain;
    EXPECT_THAT(answer.message(), Not(HasSubstr(kToken)));
  }
  EXPECT_EQ(redirecting.CountCalls(), 1);
  EXPECT_EQ(elsewhere.CountCalls(), 0);
}

TEST(RemoteRepository, IsNotWhateverAnswers) {
  const std::string json = "Content-Type: application/json";
  // An answer counts only as JSON of the expected form, and then the status within it is taken:
  // 404 inside a "200 OK" gives 404. The one exception is 413, which is passed on although it
  // comes as HTML.
  struct {
    std::string answer;
    int status;
  } cases[] = {{"220 Welcome to the mail server\r\n", 503},
               {HttpAnswer("200 OK", "Content-Type: text/html", "<html>Sign in to this network</html>"), 503},
               {HttpAnswer("200 OK", json, "{\"status\":200}"), 503},
               {HttpAnswer("200 OK", json, std::string(100'000, '[')), 503},
               {"HTTP/1.1 200 OK\r\n" + json + "\r\nContent-Length: 3000000000\r\n\r\n", 503},
               {HttpAnswer("413 Too Large", "Content-Type: text/html", "<html>nginx</html>"), 413},
               {HttpAnswer("404 Not Found", "Content-Type: text/html", "<html>Nothing here</html>"), 503},
               {HttpAnswer("501 Not Implemented", "Content-Type: text/html", "<html>POST?</html>"), 503},
               {HttpAnswer("303 See Other", "Content-Type: text/plain", "http://127.0.0.1:1?id"), 503},
               {HttpAnswer("200 OK", json, R"({"status":404,"message":"No such node"})"), 404}};
  for (const auto& [answer, status] : cases) {
    const AnsweringMachine machine(answer);
    const auto response = Ask(machine.Domain());
    EXPECT_EQ(response.status(), status) << answer.substr(0, 200);
    EXPECT_THAT(response.message(), Not(HasSubstr("<html>")));
    // Compares two truths: the message speaks of a proxy for 413 and for no other case.
    EXPECT_EQ(response.message().find("a proxy") != std::string::npos, status == 413);
    EXPECT_EQ(machine.CountCalls(), 1) << answer.substr(0, 200);
  }
}

TEST(RemoteRepository, IsAskedAgainWhenAConnectionBreaksWithinAnAnswer) {
  const std::string head = "HTTP/1.1 200 OK\r\nContent-Type: application/json\r\nContent-Length: ",
                    body = R"({"status":404,"message":"No such node"})",
                    whole = head + std::to_string(body.size()) + "\r\n\r\n" + body;
  // The first question gets a whole answer. The second gets one that lacks its last five bytes,
  // then a bare beginning and at last a whole one, which makes calls 2, 3 and 4.
  const AnsweringMachine machine(
      std::vector<std::vector<std::string>>{{whole, whole.substr(0, whole.size() - 5)}, {head}, {whole}});
  for (const int calls : {1, 4}) {
    EXPECT_EQ(Ask(machine.Domain()).status(), 404);
    EXPECT_EQ(machine.CountCalls(), calls);
  }
}

TEST(RemoteRepository, IsLeftBeforeItAnswersWhenAnUploadIsStopped) {
  const AnsweringMachine silent("");
  std::stop_source stop;
  const auto begin = steady_clock::now();
  auto upload = std::async(std::launch::async, [&] {
    const std::string bytes(30'000'000, 'x');  // more than fits on the way
    return Cloud::UploadContent(bytes, {{"address", silent.Domain() + "?id"}}, stop.get_token());
  });
  while (silent.CountCalls() == 0) std::this_thread::yield();
  // The loop before has seen the call arrive, so the stop falls into an upload that has begun and
  // cannot finish.
  stop.request_stop();
  EXPECT_EQ(upload.get().status, 503);
  EXPECT_LT(steady_clock::now() - begin, std::chrono::seconds(5));
}

TEST(RemoteRepository, IsNotWaitedForWhereThereIsNone) {
  const auto begin = steady_clock::now();
  // Nothing is expected to listen on this port, so the connection is refused at once. A hundred
  // questions in two seconds leave 20 ms for each, too little for pauses between tries.
  for (int i = 0; i < 100; ++i) EXPECT_EQ(Ask("https://127.0.0.1:1").status(), 503);
  EXPECT_LT(steady_clock::now() - begin, std::chrono::seconds(2));
}

TEST(RemoteRepository, IsAskedOnceWhenItSaysNothing) {
  const AnsweringMachine silent("");
  // Changes a setting of the whole process, so the old value is kept and put back below. The
  // checks in between are EXPECT, which go on after a failure and do not skip that.
  const auto usual = std::exchange(Cloud::Http::standstill, {.bytesPerSecond = 1'000'000, .seconds = 1});
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Ask(silent.Domain()).status(), 503);
  Cloud::Http::standstill = usual;
  // The second and third question were answered with 503 without another call.
  EXPECT_EQ(silent.CountCalls(), 1);
}
