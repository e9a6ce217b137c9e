#include "platform/text/messages.h"

#include <atomic>
#include <cstdio>
#include <deque>
#include <iterator>
#include <mutex>
#include <utility>

#include "platform/parallel/forks.h"
#include "platform/text/reasons.h"

namespace {

struct MessageList {
  TQor::MutexOverForks mutex;
  std::deque<LoggedMessage> messages;
};

// Never destroyed: threads may still report while the program ends.
MessageList& List() {
  static auto& list = *new MessageList;
  return list;
}

std::atomic<int> errorLevel = 3, warningLevel = 5;
std::atomic<bool> debugging = false;
thread_local int errorMode = 0;

std::string Stem(std::string_view file) {
  file.remove_prefix(file.rfind('/') + 1);
  return std::string(file.substr(0, file.rfind('.')));
}

void Report(LoggedMessage message, bool print) {
  constexpr std::size_t kMostMessages = 1000;
  constexpr std::string_view kKinds[] = {"error", "warning", "debug"};
  if (print) {
    std::string line(kKinds[message.kind]);
    line += " " + message.source + ":" + std::to_string(message.line) + ": " + message.text + "\n";
    std::fwrite(line.data(), 1, line.size(), stderr);
  }

  if (message.kind != LoggedMessage::debug) KeepReason(message.text);

  auto& [mutex, messages] = List();
  const std::lock_guard lock(mutex);
  messages.push_back(std::move(message));
  if (messages.size() > kMostMessages) messages.pop_front();
}

}  // namespace

void error_mess_fl(std::string_view text, std::string_view source, std::source_location where) {
  constexpr int kLevel = 2;
  Report({LoggedMessage::error, kLevel, std::string(text),
          source.empty() ? Stem(where.file_name()) : std::string(source), where.line()},
         errorMode == 0 && kLevel >= errorLevel);
}

void zelqor_rdb_err(std::string_view text, std::source_location where) {
  error_mess_fl(text, "zelqor_rdb", where);
}

void reuse_warn(int level, std::string_view text, std::source_location where) {
  Report({LoggedMessage::warning, level, std::string(text), Stem(where.file_name()), where.line()},
         level >= warningLevel);
}

void dbg(std::string_view text, std::source_location where) {
  if (debugging)
    Report({LoggedMessage::debug, 0, std::string(text), Stem(where.file_name()), where.line()}, true);
}

bool dbg_switch(bool on) { return debugging.exchange(on); }

void SetMessageLevels(int errors, int warnings) {
  errorLevel = errors;
  warningLevel = warnings;
}

int error_set(int mode) { return std::exchange(errorMode, mode); }

std::vector<LoggedMessage> TakeMessages() {
  auto& [mutex, messages] = List();
  const std::lock_guard lock(mutex);
  auto taken = std::exchange(messages, {});
  return {std::make_move_iterator(taken.begin()), std::make_move_iterator(taken.end())};
}
