#include "platform/text/messages.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdio>
#include <memory>
#include <utility>

#include "platform/text/reasons.h"

namespace {

// The last messages of all threads, each in the place of an older one. Nobody locks them: the child of a fork
// may report, whatever other threads did meanwhile, and so may threads while the program ends.
struct Numbered {
  std::size_t number;
  LoggedMessage message;
};
std::array<std::atomic<Numbered*>, 1000> latest;
std::atomic<std::size_t> reported = 0;

std::unique_ptr<Numbered> Exchange(std::atomic<Numbered*>& place, std::unique_ptr<Numbered> message) {
  return std::unique_ptr<Numbered>(place.exchange(message.release()));
}

std::atomic<int> errorLevel = 3, warningLevel = 5;
std::atomic<bool> debugging = false;
thread_local int errorMode = 0;

std::string Stem(std::string_view file) {
  file.remove_prefix(file.rfind('/') + 1);
  return std::string(file.substr(0, file.rfind('.')));
}

void Report(LoggedMessage message, bool print) {
  constexpr std::string_view kKinds[] = {"error", "warning", "debug"};
  if (print) {
    std::string line(kKinds[message.kind]);
    line += " " + message.source + ":" + std::to_string(message.line) + ": " + message.text + "\n";
    std::fwrite(line.data(), 1, line.size(), stderr);
  }

  if (message.kind != LoggedMessage::debug) KeepReason(message.text);

  const std::size_t number = reported++;
  Exchange(latest[number % latest.size()], std::make_unique<Numbered>(Numbered{number, std::move(message)}));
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
  std::vector<std::unique_ptr<Numbered>> taken;
  for (auto& place : latest)
    if (auto message = Exchange(place, nullptr)) taken.push_back(std::move(message));
  std::ranges::sort(taken, {}, [](const auto& message) { return message->number; });
  std::vector<LoggedMessage> messages;
  for (const auto& message : taken) messages.push_back(std::move(message->message));
  return messages;
}
