#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

namespace Server {

// Writes lines to a file, on a thread of its own. Whoever gives it lines never waits: those that the file
// does not take are left out, and as soon as it takes some again, one tells how many.
class Log {
 public:
  explicit Log(int file);
  ~Log();  // waits a second for what isn't written yet
  Log(const Log&) = delete;

  void Add(const std::string& lines);

 private:
  void Run();
  std::string_view Write(std::string_view text);
  bool CanWrite() const;

  const int file_;
  std::mutex mutex_;
  std::condition_variable added_;
  std::string waiting_;
  std::size_t lost_ = 0;  // lines
  std::atomic<bool> isEnding_ = false;
  bool isLineOpen_ = false;  // its end was lost
  std::thread thread_;
};

}  // namespace Server
