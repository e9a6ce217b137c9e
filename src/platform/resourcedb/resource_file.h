#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"
#include "platform/text/topic_text.h"

enum { rdbFine = 0, rdbNoFile = 1, rdbNotWritten = 2, rdbNoTopic = 15, rdbNoItem = 17, rdbNoNumber = 18 };

// A resource file in memory, for the functions below. Letting it go writes nothing.
//
// Topic 0 is always "_internal_": it counts in positions and lists, but it is not stored, holds no items, and
// TopicText never meets it.
struct Rdb {
  fs::path path;
  TopicText text;
  NameCase letters = NameCase::exact;
  std::ptrdiff_t current = -1;  // position in text.Topics(); -1 is "_internal_"
  bool changed = false;
  int error = rdbFine;
};

// An empty handle without a file: enough for a text that is only hashed.
std::unique_ptr<Rdb> rdb_open();
// New content for the path, whatever stands there, written by rdb_flush; names match in any letter case. Null
// when the path cannot be written.
std::unique_ptr<Rdb> rdb_open_create(const fs::path& path);
// An existing file; names match in any letter case. Null when it cannot be read.
std::unique_ptr<Rdb> rdb_open_push(const fs::path& path);

// Reads an existing file, in place of whatever the handle holds: so this refreshes it, too. When the file
// cannot be read, the handle keeps its content.
bool rdb_push_rfile(Rdb& db, const fs::path& path);
// Writes the file when anything changed or it is new.
bool rdb_flush(Rdb& db);
// Format("=\t") gives the bytes that rdb_flush writes.
const TopicText& rdb_text(const Rdb& db);

// A new last topic; one of that name goes. False only for "_internal_".
bool rdb_add_topic(Rdb& db, std::string_view topic);
bool rdb_remove_topic(Rdb& db, std::string_view topic);
// To any topic, not only the last; an existing item takes the value.
bool rdb_add_item(Rdb& db, std::string_view topic, std::string_view item, std::string_view value);
bool rdb_remove_item(Rdb& db, std::string_view topic, std::string_view item);
// An existing item only.
bool rdb_modify(Rdb& db, std::string_view topic, std::string_view item, std::string_view value);
// The value, valid until the next change; null without one.
const std::string* rdb_search(Rdb& db, std::string_view topic, std::string_view item);
// The number at the start of the value.
std::optional<int> rdb_search_int(Rdb& db, std::string_view topic, std::string_view item);

// Topic by topic, each becoming the current one: the first for cursor 0, the current one for 2, the next for
// 1, and the cursor is 1 afterwards. Nothing after the last. Other functions leave the current topic alone.
std::optional<std::string> rdb_list_topic(Rdb& db, int& cursor);
// Makes the topic of that index current.
bool rdb_posat_topic(Rdb& db, int index);
int rdb_get_nr_topics(const Rdb& db);

void rdb_set_case(Rdb& db, NameCase letters);
// What the last call on this handle ended with.
int rdb_err(const Rdb& db);
