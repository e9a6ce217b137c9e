#include "server/log.h"

#include <poll.h>
#include <unistd.h>

#include <limits.h>
#include <algorithm>
#include <cerrno>
#include <utility>

#include "server/log_line.h"

namespace Server {
namespace {

// Bytes. Lines that come together find room together, however many they are: nobody hides what he does by
// doing much at once.
constexpr std::size_t kMostWaiting = 4'000'000;

std::size_t CountLines(std::string_view text) { return std::ranges::count(text, '\n'); }

}  // namespace

Log::Log(int file) : file_(file), thread_([this] { Run(); }) {}

Log::~Log() {
  {
    const std::scoped_lock lock(mutex_);
    isEnding_ = true;
  }
  added_.notify_one();
  thread_.join();
}

void Log::Add(const std::string& lines) {
  {
    const std::scoped_lock lock(mutex_);
    if (waiting_.size() > kMostWaiting)
      lost_ += CountLines(lines);
    else
      waiting_ += lines;
  }
  added_.notify_one();
}

void Log::Run() {
  std::unique_lock lock(mutex_);
  while (true) {
    added_.wait(lock, [this] { return isEnding_ || !waiting_.empty(); });
    if (waiting_.empty()) return;
    const std::string text = std::exchange(waiting_, {});
    const std::size_t lost = std::exchange(lost_, 0);
    lock.unlock();
    const std::string notice =
        ToText({.client = "-", .user = {}, .deeds = {{"Log", std::to_string(lost) + " lines lost", 0}}});
    const bool isTold = lost == 0 || Write(notice).empty();
    const std::size_t missing = CountLines(Write(text));
    lock.lock();
    lost_ += missing + (isTold ? 0 : lost);
  }
}

// Gives back what can't be written. Parts of a pipe's unit don't block once it has said that it takes
// something.
std::string_view Log::Write(std::string_view text) {
  if (isLineOpen_ && CanWrite()) isLineOpen_ = ::write(file_, "\n", 1) != 1;
  while (!text.empty()) {
    if (!CanWrite()) break;
    const ssize_t size = ::write(file_, text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
    if (size < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (size <= 0) break;
    isLineOpen_ = text[size - 1] != '\n';
    text.remove_prefix(size);
  }
  return text;
}

// Waits until it can, as long as the server runs.
bool Log::CanWrite() const {
  constexpr int kMilliseconds = 1000;
  pollfd file{.fd = file_, .events = POLLOUT, .revents = 0};
  while (::poll(&file, 1, kMilliseconds) <= 0)
    if (isEnding_) return false;
  return true;
}

}  // namespace Server
