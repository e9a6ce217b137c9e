/*
 * Runs Server::Log on descriptors that stall, break or fill up: a pipe that is read late and then
 * closed, an ordinary file, and a file on a disk that is full for a while. Each test makes the
 * descriptor, hands it to the log, adds lines and judges by what arrives at the other end.
 */
#include "server/log.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <functional>

#include "platform/files/files.h"
#include "support/full_disk.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;

// Gives up silently after 20 seconds, so the expectations after a call have to show whether the
// condition was met.
void WaitUntil(const std::function<bool()>& isTrue) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (!isTrue() && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

TEST(Log, WaitsForNobodyWhoStandsStillOrHasEnded) {
  // Writing to a pipe without a reader raises SIGPIPE, which would end the test program; ignored,
  // it makes the write fail with EPIPE.
  std::signal(SIGPIPE, SIG_IGN);
  std::array<int, 2> ends;
  ASSERT_EQ(pipe(ends.data()), 0);
  Server::Log log(ends[1]);
  constexpr std::size_t kLine = 1000;
  // 10,000 lines of 1,000 bytes are 10 MB, far more than a pipe holds, and nobody reads until the
  // loop is done.
  for (int i = 0; i < 10'000; ++i) log.Add(std::string(kLine - 1, 'x') + '\n');

  std::string heard;
  std::array<char, 65'536> part;
  const auto hear = [&] { heard.append(part.data(), read(ends[0], part.data(), part.size())); };
  while (heard.size() < 3'900'000) hear();
  while (!heard.ends_with("the next\n")) {  // the first ones may find no room either
    log.Add("the next\n");
    hear();
  }
  EXPECT_NE(heard.find(" lines lost\" 0\n"), heard.npos);

  close(ends[0]);
  for (int i = 0; i < 10; ++i) log.Add("nobody reads this\n");
}

TEST(Log, KeepsAllThatIsDoneInOneCall) {
  const TemporaryFolder folder;
  const std::string path = (folder.Path() / "log").string();
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, S_IRUSR | S_IWUSR);
  ASSERT_GE(file, 0);
  const std::string lines = std::string(9'999'999, 'x') + '\n';
  // The temporary log ends with this statement, so the whole line must have reached the file by
  // then.
  Server::Log(file).Add(lines);
  EXPECT_TRUE(ReadFile(path) == lines);
}

TEST(Log, GoesOnWhenTheDiskHasRoomAgain) {
  const TemporaryFolder folder;
  const std::string path = (folder.Path() / "log").string();
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, S_IRUSR | S_IWUSR);
  ASSERT_GE(file, 0);
  Server::Log log(file);
  {
    const FullDisk full;
    // Of these 51 + 61 = 112 bytes the first 100 fit: the whole line of a's and 49 b's. The cut
    // line must later end in a line break and be counted as lost.
    log.Add(std::string(50, 'a') + '\n' + std::string(60, 'b') + '\n');
    WaitUntil([&] { return std::filesystem::file_size(path) == 100; });
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // until it has tried the rest
  }
  log.Add("the next\n");
  const auto text = [&] { return ReadFile(path).value_or(""); };
  WaitUntil([&] { return text().ends_with("the next\n"); });
  EXPECT_THAT(text(), HasSubstr("b\n"));
  EXPECT_THAT(text(), EndsWith(" - - 0 Log \"1 lines lost\" 0\nthe next\n"));
}

}  // namespace
