/*
 * Keeps an index file as topics in memory and merges its own changes into the file on saving. The
 * constructor reads the content and the file's state. The methods that add or copy change only
 * text_ and note the topic in touched_ through Touch; RemoveTopic notes it itself. Save reads the
 * file anew under a lock, has Merge carry over the noted topics, writes the result and keeps it as
 * text_. A method that changes a topic without noting its name would leave the change out of the
 * file.
 */
#include "platform/resourcedb/cache_file.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <iterator>

#include "platform/files/locks.h"
#include "platform/resourcedb/marked_text.h"
#include "platform/text/messages.h"
#include "platform/text/names.h"
#include "platform/text/numbers.h"

namespace {

constexpr std::string_view kEquals = "=";

// Nothing for a file that cannot be read. A message tells of a damaged one.
std::optional<MarkedText> ReadContent(const fs::path& file) {
  const auto bytes = ReadFile(file);
  if (!bytes) return std::nullopt;
  MarkedText content = MarkedText::Parse(*bytes);
  if (content.end == MarkedText::End::missing)
    error_mess_fl("The list " + Ostrel::ToUTF8String(file) + " is damaged. It is not written over.");
  return content;
}

std::string Stored(std::string_view text, TCacheFile::Form form) {
  return form == TCacheFile::Form::plain ? TQor_EncodeIllegalCharacters(text) : std::string(text);
}

}  // namespace

TCacheFile::TCacheFile(const fs::path& file, bool create) : file_(file) {
  if (create && !CreateFileIfMissing(file_)) {
    status_ = 1;
    return;
  }
  // The state is taken before the content, so a write by another program in between shows up in
  // Save as a differing state.
  state_ = GetFileState(file_);
  auto content = ReadContent(file_);
  // A damaged file gives 1, although the topics that remain of it are still loaded below.
  status_ = content && content->end != MarkedText::End::missing ? 0 : state_ ? 1 : 4;
  if (content) text_ = std::move(content->text);
}

RdbTopic& TCacheFile::Touch(const std::string& topic) {
  touched_.insert(topic);
  RdbTopic* const found = text_.Find(topic, NameCase::exact);
  return found ? *found : text_.Add(topic, NameCase::exact);
}

void TCacheFile::AddTopic(std::string_view topic, Form form) { Touch(Stored(topic, form)).items.clear(); }

bool TCacheFile::RemoveTopic(std::string_view topic, Form form) {
  const std::string stored = Stored(topic, form);
  // Only a topic known here is noted as removed. Merge then takes the noted name, which text_
  // lacks, out of the file.
  if (!text_.Remove(stored, NameCase::exact, &walk_)) return false;
  touched_.insert(stored);
  return true;
}

bool TCacheFile::CopyTopic(const TCacheFile& from, std::string_view topic) {
  const RdbTopic* const source = from.text_.Find(topic, NameCase::exact);
  if (!source) return false;
  Touch(source->name).items = source->items;
  return true;
}

void TCacheFile::AddItem(std::string_view topic, std::string_view item, int value, Form topicForm) {
  AddItem(topic, item, std::to_string(value), topicForm, Form::stored);
}

void TCacheFile::AddItem(std::string_view topic, std::string_view item, double value, Form topicForm) {
  AddItem(topic, item, FormatNumber(value), topicForm, Form::stored);
}

void TCacheFile::AddItem(std::string_view topic, std::string_view item, std::string_view value,
                         Form topicForm, Form valueForm) {
  Touch(Stored(topic, topicForm)).Set(item, Stored(value, valueForm), NameCase::exact);
}

template <>
std::optional<std::string> TCacheFile::Search(std::string_view topic, std::string_view item, Form topicForm,
                                              Form valueForm) const {
  const RdbTopic* const found = text_.Find(Stored(topic, topicForm), NameCase::exact);
  const std::string* const value = found ? found->Find(item, NameCase::exact) : nullptr;
  if (!value) return std::nullopt;
  return valueForm == Form::plain ? TQor_DecodeIllegalCharacters(*value) : *value;
}

template <class T>
std::optional<T> TCacheFile::Search(std::string_view topic, std::string_view item, Form topicForm,
                                    Form valueForm) const {
  const auto value = Search<std::string>(topic, item, topicForm, valueForm);
  if (!value) return std::nullopt;
  std::string_view text = *value;
  return ScanNumber<T>(text);
}
// The template's body stands in this file, so a further number type needs its own line here to
// link.
template std::optional<int> TCacheFile::Search(std::string_view, std::string_view, Form, Form) const;
template std::optional<double> TCacheFile::Search(std::string_view, std::string_view, Form, Form) const;

const RdbTopic* TCacheFile::ScanTopics(bool first) {
  const std::ptrdiff_t end = std::ssize(text_.Topics());
  // With two topics, the calls give positions 0, 1 and then 2, which is the end and answers null;
  // further calls stay there.
  walk_ = first ? 0 : std::min(walk_ + 1, end);
  return walk_ < end ? &text_.Topics()[walk_] : nullptr;
}

std::string TCacheFile::TopicAsText(const RdbTopic& topic) { return topic.Format(kEquals); }

// Whole topics are replaced, not single items. If the file now holds A, B, D and this object
// changed B and added C, the result is A, the B from here, D, C.
TopicText TCacheFile::Merge(TopicText file) const {
  for (const std::string& name : touched_)
    if (!text_.Find(name, NameCase::exact)) file.Remove(name, NameCase::exact);
  // In this order, new topics follow each other as they were added.
  for (const RdbTopic& topic : text_.Topics()) {
    // Of several topics with one name, only the one that Find gives is carried over.
    if (!touched_.contains(topic.name) || text_.Find(topic.name, NameCase::exact) != &topic) continue;
    RdbTopic* const old = file.Find(topic.name, NameCase::exact);
    (old ? *old : file.Add(topic.name, NameCase::exact)).items = topic.items;
  }
  return file;
}

bool TCacheFile::Save() {
  tookOutsideChanges_ = false;
  if (touched_.empty()) return true;

  // Taken before the file is read, so that reading, merging and writing are one step for all who
  // use this lock. For qor.cfg it is qor.lock.
  const auto lock = LockToWrite(fs::path(file_).replace_extension(".lock"));
  if (!lock) return false;

  const auto found = GetFileState(file_);
  auto content = found ? ReadContent(file_) : MarkedText{};
  // touched_ stays filled on each failure, so a later Save tries the same changes again.
  if (!content || content->end == MarkedText::End::missing) return false;
  TopicText merged = Merge(std::move(content->text));
  if (!SaveFile(file_, MarkedText::Format(merged, kEquals))) return false;

  // Compared before state_ is renewed, since our own write changes the state as well.
  tookOutsideChanges_ = found != state_;
  state_ = GetFileState(file_);
  status_ = 0;
  text_ = std::move(merged);
  touched_.clear();
  return true;
}

bool TCacheFile::operator==(const TCacheFile& other) const {
  boost::system::error_code failed;
  // With an error code, equivalent does not throw; a file that cannot be examined compares as
  // different.
  return file_ == other.file_ || fs::equivalent(file_, other.file_, failed);
}
