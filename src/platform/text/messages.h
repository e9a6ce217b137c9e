#pragma once

#include <source_location>
#include <string>
#include <string_view>
#include <vector>

// The error list, warnings and debug output of the process, from any thread. A text is data, never a format.
//
// Every message is recorded. It is also printed to standard error when its level reaches the one set for its
// kind; errors have level 2.

// Without a source name the calling file's stem is taken ("tinkrep" in tinkrep.cpp).
void error_mess_fl(std::string_view text, std::string_view source = {},
                   std::source_location where = std::source_location::current());
// An error of the resource files.
void zelqor_rdb_err(std::string_view text, std::source_location where = std::source_location::current());
inline constexpr int kWarning = 3;  // the usual level of warnings
void reuse_warn(int level, std::string_view text,
                std::source_location where = std::source_location::current());

// Debug texts are recorded and printed only while switched on. The switch answers its former state.
void dbg(std::string_view text, std::source_location where = std::source_location::current());
bool dbg_switch(bool on);

// At first 3 and 5: no errors, and warnings of level 5 and 6 only. 1 and 0 print all.
void SetMessageLevels(int errors, int warnings);

// For this thread only: 1 records errors without printing them, 0 is normal. Answers the former mode.
int error_set(int mode);

struct LoggedMessage {
  enum Kind { error, warning, debug } kind;
  int level;
  std::string text, source;
  unsigned line;
};
// The last 1,000 messages, oldest first, which are then forgotten: for tests.
std::vector<LoggedMessage> TakeMessages();
