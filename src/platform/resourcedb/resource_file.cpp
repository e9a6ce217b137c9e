/*
 * Works on a resource file held in an Rdb: reading replaces the whole content, changes stay in
 * memory, and rdb_flush writes them. Calls that can fail leave their code in db.error through End,
 * and EndChange also marks the content as changed when the code is success. The walk over topics
 * shares db.current with rdb_posat_topic, and removals pass it on to TopicText. Positions there
 * are one less than the index that callers use, because "_internal_" takes index 0 without being
 * stored.
 */
#include "platform/resourcedb/resource_file.h"

#include <algorithm>
#include <iterator>

#include "platform/files/files.h"
#include "platform/text/fold.h"
#include "platform/text/numbers.h"

namespace {

constexpr std::string_view kInternalTopic = "_internal_", kEquals = "=\t";

// Leaves the code behind and tells whether it is success.
bool End(Rdb& db, int code) {
  db.error = code;
  return code == rdbFine;
}

bool EndChange(Rdb& db, int code) {
  // A failed call never clears the mark that an earlier change has set.
  db.changed |= code == rdbFine;
  return End(db, code);
}

RdbTopic* FindTopic(Rdb& db, std::string_view topic) {
  RdbTopic* const found = db.text.Find(topic, db.letters);
  End(db, found ? rdbFine : rdbNoTopic);
  return found;
}

}  // namespace

std::unique_ptr<Rdb> rdb_open() { return std::make_unique<Rdb>(); }

std::unique_ptr<Rdb> rdb_open_create(const fs::path& path) {
  // Only tries whether the path can be written; the content follows with rdb_flush.
  if (!AtomicFile(path).Stream()) return nullptr;
  auto db = rdb_open();
  db->path = path;
  db->letters = NameCase::any;
  // Makes rdb_flush write the file even when no topic is ever added.
  db->changed = true;
  return db;
}

std::unique_ptr<Rdb> rdb_open_push(const fs::path& path) {
  auto db = rdb_open();
  db->letters = NameCase::any;
  return rdb_push_rfile(*db, path) ? std::move(db) : nullptr;
}

bool rdb_push_rfile(Rdb& db, const fs::path& path) {
  const auto bytes = ReadFile(path);
  if (!bytes) return End(db, rdbNoFile);
  // Everything but the letter case starts afresh, unsaved changes and the current topic included.
  // The new value is built before it is assigned, so the path may be db.path itself.
  db = {.path = path, .text = TopicText::Parse(*bytes), .letters = db.letters};
  return true;
}

bool rdb_flush(Rdb& db) {
  // After a failed write, changed stays set and the next flush tries again.
  if (db.changed && !SaveFile(db.path, db.text.Format(kEquals))) return End(db, rdbNotWritten);
  db.changed = false;
  return End(db, rdbFine);
}

const TopicText& rdb_text(const Rdb& db) { return db.text; }

bool rdb_add_topic(Rdb& db, std::string_view topic) {
  if (EqualsCi(topic, kInternalTopic)) return End(db, rdbNoTopic);
  const std::string name(topic);  // the caller may have taken it from the topic that goes
  db.text.Remove(name, db.letters, &db.current);
  db.text.Add(name, db.letters);
  return EndChange(db, rdbFine);
}

bool rdb_remove_topic(Rdb& db, std::string_view topic) {
  return EndChange(db, db.text.Remove(topic, db.letters, &db.current) ? rdbFine : rdbNoTopic);
}

bool rdb_add_item(Rdb& db, std::string_view topic, std::string_view item, std::string_view value) {
  RdbTopic* const found = FindTopic(db, topic);
  if (!found) return false;
  found->Set(item, value, db.letters);
  return EndChange(db, rdbFine);
}

bool rdb_remove_item(Rdb& db, std::string_view topic, std::string_view item) {
  RdbTopic* const found = FindTopic(db, topic);
  return found && EndChange(db, found->Remove(item, db.letters) ? rdbFine : rdbNoItem);
}

bool rdb_modify(Rdb& db, std::string_view topic, std::string_view item, std::string_view value) {
  // The search comes first and leaves the code for a missing topic or item, so nothing is added
  // then.
  return rdb_search(db, topic, item) && rdb_add_item(db, topic, item, value);
}

const std::string* rdb_search(Rdb& db, std::string_view topic, std::string_view item) {
  const RdbTopic* const found = FindTopic(db, topic);
  const std::string* const value = found ? found->Find(item, db.letters) : nullptr;
  // Without the topic, the code from FindTopic has to stand.
  if (found && !value) End(db, rdbNoItem);
  return value;
}

std::optional<int> rdb_search_int(Rdb& db, std::string_view topic, std::string_view item) {
  const std::string* const value = rdb_search(db, topic, item);
  if (!value) return std::nullopt;
  std::string_view text = *value;
  const auto number = ScanNumber<int>(text);
  End(db, number ? rdbFine : rdbNoNumber);
  return number;
}

std::optional<std::string> rdb_list_topic(Rdb& db, int& cursor) {
  const std::ptrdiff_t end = std::ssize(db.text.Topics());
  // With topics a and b, cursor 0 gives "_internal_", the next calls give a and b, and then
  // nothing, with current at 2.
  if (cursor == 0) db.current = -1;
  if (cursor == 1) db.current = std::min(db.current + 1, end);
  cursor = 1;
  End(db, rdbFine);
  if (db.current == end) return std::nullopt;
  return db.current < 0 ? std::string(kInternalTopic) : db.text.Topics()[db.current].name;
}

bool rdb_posat_topic(Rdb& db, int index) {
  if (index < 0 || index >= rdb_get_nr_topics(db)) return End(db, rdbNoTopic);
  // Index 0 becomes -1, "_internal_", and index 3 becomes position 2. Listing with cursor 2 then
  // gives this very topic, with cursor 1 the one after it.
  db.current = index - 1;
  return End(db, rdbFine);
}

int rdb_get_nr_topics(const Rdb& db) { return static_cast<int>(db.text.Topics().size()) + 1; }

void rdb_set_case(Rdb& db, NameCase letters) { db.letters = letters; }

int rdb_err(const Rdb& db) { return db.error; }
