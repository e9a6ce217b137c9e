#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

// The log of all ink limitations of the process, from any thread. Errors always show, and are in the error
// list, too; other messages from level 1, main operations, to level 5, each conversion, show when the
// variable QORINKLIMIT_DEBUG has at least their level. Placeholders, "%s" and "%d", take the values in turn.

namespace InkLimitLog {

bool Shows(int level);
void Write(std::string_view format, std::initializer_list<std::string> values);
void WriteError(std::string_view format, std::initializer_list<std::string> values);

inline std::string ToText(std::string_view text) { return std::string(text); }
inline std::string ToText(int number) { return std::to_string(number); }

// Where messages go; null for standard output. Any thread may call them, also several at once.
using Sink = void (*)(const char* text);
void SetSinks(Sink messages, Sink errors);

// Every message goes there, too, until Close or the next Open. False for a file that can't be written.
bool Open(const std::string& file);
void Close();

}  // namespace InkLimitLog

template <class... Values>
void ILLogMessage(int level, std::string_view format, const Values&... values) {
  if (InkLimitLog::Shows(level)) InkLimitLog::Write(format, {InkLimitLog::ToText(values)...});
}

template <class... Values>
void ILLogError(std::string_view format, const Values&... values) {
  InkLimitLog::WriteError(format, {InkLimitLog::ToText(values)...});
}
