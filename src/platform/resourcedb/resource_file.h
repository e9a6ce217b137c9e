#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"
#include "platform/text/topic_text.h"

// One resource file in memory. A handle holds one file, so the file numbers of the Parts are gone; so are comments, which nobody reads.
// Topic 0 is always "_internal_": counted and listed as the Parts expect, but never stored, and never seen by TopicText.
class Rdb;
std::unique_ptr<Rdb> rdb_open();                                  // empty, without a file (enough for a text that is only hashed); names match exactly until rdb_set_case
std::unique_ptr<Rdb> rdb_open_create(const fs::path& path);       // new content, written to the path by rdb_flush; any letter case; null when the path cannot be written
std::unique_ptr<Rdb> rdb_open_push(const fs::path& path);         // an existing file, any letter case
bool rdb_push_rfile(Rdb& db, const fs::path& path);               // reads an existing file, empty ones too; what the handle held is dropped, so this is also the refresh
bool rdb_flush(Rdb& db);                                          // through AtomicFile, when anything changed or the file is new. Letting the handle go without it writes nothing
const TopicText& rdb_text(const Rdb& db);                         // Format("=\t") gives the bytes that rdb_flush writes: hash and stream these, without a file

bool rdb_add_topic(Rdb& db, std::string_view topic);              // last in the file; one of that name is replaced
bool rdb_remove_topic(Rdb& db, std::string_view topic);
bool rdb_add_item(Rdb& db, std::string_view topic, std::string_view item, std::string_view value);  // to any topic, not only the last; an existing item takes the value
bool rdb_remove_item(Rdb& db, std::string_view topic, std::string_view item);
bool rdb_modify(Rdb& db, std::string_view topic, std::string_view item, std::string_view value);  // an existing item only
const std::string* rdb_search(Rdb& db, std::string_view topic, std::string_view item);  // valid until the next change
std::optional<int> rdb_search_int(Rdb& db, std::string_view topic, std::string_view item);  // its leading number

std::optional<std::string> rdb_list_topic(Rdb& db, int& cursor);  // cursor 0 first, 2 the current topic, 1 the next; it becomes 1. Look-ups and changes of items don't move the current topic
bool rdb_posat_topic(Rdb& db, int index);                         // makes topic `index` current
int rdb_get_nr_topics(const Rdb& db);                             // "_internal_" included
void rdb_set_case(Rdb& db, bool exact);
enum { rdbFine = 0, rdbNoFile = 1, rdbNotWritten = 2, rdbNoTopic = 15, rdbNoItem = 17, rdbNoNumber = 18 };
int rdb_err(const Rdb& db);                                       // what the last call on this handle ended with
