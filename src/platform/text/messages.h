#pragma once

#include <source_location>
#include <string>
#include <string_view>
#include <vector>

// Error list. The text is data, never a format. Without a source name the calling file's stem is taken ("tinkrep" in tinkrep.cpp). Any thread.
void error_mess_fl(std::string_view text, std::string_view source = {}, std::source_location where = std::source_location::current());  // nearly every Part that logs
void zelqor_rdb_err(std::string_view text, std::source_location where = std::source_location::current());  // the same list, source "zelqor_rdb"
void reuse_warn(int level, std::string_view text, std::source_location where = std::source_location::current());
void dbg(std::string_view text);       // debug output
bool dbg_switch(bool on);              // answers the former state
void SetMessageLevels(int errors, int warnings);
int error_set(int mode);               // this thread only: 1 records errors without printing them, 0 is normal; answers the former mode

struct LoggedMessage { enum { error, warning, debug } kind; int level; std::string text, source; unsigned line; };
std::vector<LoggedMessage> TakeMessages();  // the last 1,000 of the process, oldest first, and forgets them: for tests
