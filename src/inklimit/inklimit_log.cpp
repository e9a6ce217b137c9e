/*
 * Keeps one log for the whole process and passes each message to the log file, if one is open, and
 * to a sink or standard output. Write and WriteError fill in the values and hand the text to Show,
 * which writes to the file under the lock and tells the host after releasing it. The same lock
 * guards the sinks.
 */
#include "inklimit/inklimit_log.h"

#include <array>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <mutex>

#include "platform/files/paths.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/host_calls.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"

namespace {

struct Log {
  TQor::MutexOverForks lock;
  std::ofstream file;
  InkLimitLog::Sink messages = nullptr, errors = nullptr;
};

Log& TheLog() {
  static auto* const log = new Log;  // other threads may write until the process ends
  return *log;
}

// strftime returns the count of characters written, and 0 when they don't fit, which gives an
// empty text.
std::string Now(const char* format) {
  const std::time_t now = std::time(nullptr);
  std::tm local;
  localtime_r(&now, &local);
  std::array<char, 64> text;
  return {text.data(), std::strftime(text.data(), text.size(), format, &local)};
}

void WriteSession(std::ofstream& file, std::string_view what) {
  file << Now("%H:%M:%S on %d-%m-%Y") << ": " << what << " session.\n" << std::flush;
}

// The format needs a placeholder for each value. Each value replaces the next '%' and the
// character after it, whatever that is: "a %s b %d" with x and 5 gives "a x b 5". A '%' within a
// value is not searched again.
std::string Fill(std::string_view format, std::initializer_list<std::string> values) {
  std::string text;
  for (const std::string& value : values) {
    const auto place = format.find('%');
    text.append(format.substr(0, place)).append(value);
    format.remove_prefix(place + 2);
  }
  return text.append(format);
}

struct Kind {
  const char* name;
  InkLimitLog::Sink Log::*sink;
};
constexpr Kind kMessage{"LOG", &Log::messages}, kError{"ERROR", &Log::errors};

void Show(const Kind& kind, const std::string& text) {
  Log& log = TheLog();
  {
    const std::lock_guard lock(log.lock);
    if (log.file.is_open())
      log.file << Now("%H:%M:%S") << ":  " << kind.name << "  - " << text << '\n' << std::flush;
  }
  // The lock is held only to copy the sink, not while it runs, so a sink may log or set sinks
  // itself without waiting for its own thread.
  TQor::TellHost({[&, line = std::string("TQorIL - ") + kind.name + " - " + text + '\n'] {
    const InkLimitLog::Sink sink = [&] {
      const std::lock_guard lock(log.lock);
      return log.*kind.sink;
    }();
    if (sink)
      sink(line.c_str());
    else
      std::fputs(line.c_str(), stdout);
  }});
}

}  // namespace

namespace InkLimitLog {

bool Shows(int level) {
  // Read once, at the first call, so later changes of the variable have no effect. An empty value
  // gives -1, which silences level 0 too; a text that is no number gives 0.
  static const int shown = [] {
    const std::string value = lognam("QORINKLIMIT_DEBUG");
    std::string_view text = value;
    return value.empty() ? -1 : ScanNumber<int>(text).value_or(0);
  }();
  return level <= shown;
}

void Write(std::string_view format, std::initializer_list<std::string> values) {
  Show(kMessage, Fill(format, values));
}

void WriteError(std::string_view format, std::initializer_list<std::string> values) {
  const std::string text = Fill(format, values);
  error_mess_fl(text);
  Show(kError, text);
}

void SetSinks(Sink messages, Sink errors) {
  Log& log = TheLog();
  const std::lock_guard lock(log.lock);
  log.messages = messages;
  log.errors = errors;
}

bool Open(const std::string& file) {
  // Close takes the lock itself, so it has to run before the lock is taken here.
  Close();
  Log& log = TheLog();
  const std::lock_guard lock(log.lock);
  log.file.open(file, std::ios::app);
  if (!log.file.is_open()) return false;
  WriteSession(log.file, "Opened");
  return true;
}

void Close() {
  Log& log = TheLog();
  const std::lock_guard lock(log.lock);
  if (!log.file.is_open()) return;
  WriteSession(log.file, "Closed");
  log.file.close();
}

}  // namespace InkLimitLog
