#pragma once

#include <cstddef>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "platform/files/files.h"
#include "platform/files/paths.h"
#include "platform/text/topic_text.h"

// Index files of topics and items that several programs share: process and link registries, black-generation
// sets, qor.cfg. Names match exactly.
class TCacheFile {
 public:
  // How a topic's name or a value is passed: as it stands in the file, or plain, then encoded and decoded
  // here.
  enum class Form { stored, plain };

  // With `create`, a missing file is made empty at once.
  TCacheFile(const fs::path& file, bool create);
  // 0 usable, 1 not readable, damaged or not made, 4 missing: the first Save makes it.
  int GetStatus() const { return status_; }

  // An existing topic keeps its place and loses its items.
  void AddTopic(std::string_view topic, Form form);
  bool RemoveTopic(std::string_view topic, Form form);
  // The topic with its items, in place of one of that name. False when the other file lacks it.
  bool CopyTopic(const TCacheFile& from, std::string_view topic);

  // Add or replace an item, and add the topic when it is missing.
  void AddItem(std::string_view topic, std::string_view item, int value, Form topicForm);
  void AddItem(std::string_view topic, std::string_view item, double value, Form topicForm);
  void AddItem(std::string_view topic, std::string_view item, std::string_view value, Form topicForm,
               Form valueForm);

  // T is std::string, or int or double for the number at the start of the value.
  template <class T>
  std::optional<T> Search(std::string_view topic, std::string_view item, Form topicForm = Form::stored,
                          Form valueForm = Form::stored) const;

  // The first or the next topic as stored, valid until the next change; null after the last. One walk per
  // object, which may remove topics on its way.
  const RdbTopic* ScanTopics(bool first);
  // Its lines as they stand in the file; TopicText::Parse reads them.
  static std::string TopicAsText(const RdbTopic& topic);

  // Puts the topics changed here into the file as it is by now, so that programs keep each other's changes.
  // The object then holds what the file holds. Without changes it does nothing and answers true. A damaged
  // file is not written over.
  bool Save();
  // Whether another program had changed the file that the last Save met. Then keep the old time stamp: it
  // still reports the change.
  bool TookOutsideChanges() const { return tookOutsideChanges_; }

  // The same file on disk.
  bool operator==(const TCacheFile& other) const;

 private:
  // The topic, made when it is missing, which the next Save writes.
  RdbTopic& Touch(const std::string& topic);
  // The text of the file with the changes of this object.
  TopicText Merge(TopicText file) const;

  fs::path file_;
  int status_ = 0;
  std::optional<FileState> state_;  // of the file when it was read or written here
  TopicText text_;
  std::set<std::string> touched_;  // topics to save, removed ones too
  std::ptrdiff_t walk_ = -1;       // position of the topic that ScanTopics gave
  bool tookOutsideChanges_ = false;
};
