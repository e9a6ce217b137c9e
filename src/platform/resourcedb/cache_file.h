#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/files/paths.h"
#include "platform/text/topic_text.h"

// Index files of topics and items: process and link registries, black-generation sets, qor.cfg. Names match exactly; a reader of items compares them with strcmp_ci itself.
class TCacheFile {
 public:
  enum class Form { stored, plain };                       // how a topic name or value is passed: as in the file (the Parts' flag false), or plain, encoded and decoded here (true)

  TCacheFile(const fs::path& file, bool create);           // create: a missing file is made empty at once
  int GetStatus() const;                                   // 0 usable, 1 not readable or not made, 4 missing

  bool AddTopic(std::string_view topic, Form form);        // an existing topic keeps its place and loses its items
  bool RemoveTopic(std::string_view topic, Form form);
  bool CopyTopic(const TCacheFile& from, std::string_view topic);
  // Adds or replaces an item, and the topic when it is missing.
  bool AddItem(std::string_view topic, std::string_view item, int value, Form topicForm);
  bool AddItem(std::string_view topic, std::string_view item, double value, Form topicForm);  // shortest digits
  bool AddItem(std::string_view topic, std::string_view item, std::string_view value, Form topicForm, Form valueForm);
  // T: int, double (the leading number) or std::string.
  template <class T> std::optional<T> Search(std::string_view topic, std::string_view item, Form topicForm = Form::stored, Form valueForm = Form::stored) const;
  const RdbTopic* ScanTopics(bool first);                  // the next topic as stored, with its items; null at the end. One walk per object
  std::string TopicAsText(const RdbTopic& topic) const;    // its lines, as a link archive carries them; TopicText::Parse reads them

  bool Save();
  bool TookOutsideChanges() const;                         // the last Save met topics that another program had changed: the owner keeps its old time stamp, so that it still reports the change and scans again
  bool operator==(const TCacheFile& other) const;          // the same file on disk
};
