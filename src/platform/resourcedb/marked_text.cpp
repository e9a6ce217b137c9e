/*
 * Writes topics between a first and a last line, and tells on reading whether the end is there.
 * Parse has TopicText read the bytes, then FindEnd judges them by the marks, or FindFormerEnd by
 * an item that names the last topic.
 */
#include "platform/resourcedb/marked_text.h"

#include "platform/text/words.h"

namespace {

// Lines that belong to no topic. The first one names the last.
constexpr std::string_view kFirstLine = "last=end\n", kLastLine = "end\n";
constexpr std::string_view kFormerItem = "last";

MarkedText::End FindFormerEnd(TopicText& text, std::string_view place) {
  RdbTopic* const topic = place.empty() ? nullptr : text.Find(place, NameCase::exact);
  const std::string* const item = topic ? topic->Find(kFormerItem, NameCase::exact) : nullptr;
  if (!item) return MarkedText::End::untold;
  // Copied, because removing the item ends the string that it points to.
  const std::string last = *item;
  topic->Remove(kFormerItem, NameCase::exact);
  const RdbTopic* const named = text.Find(last, NameCase::exact);
  // The file stops before the topic that was to be its last.
  if (!named) return MarkedText::End::missing;
  if (named->items.empty()) text.Remove(last, NameCase::exact);  // nothing but a mark
  return MarkedText::End::there;
}

MarkedText::End FindEnd(TopicText& text, std::string_view bytes, std::string_view formerPlace) {
  using enum MarkedText::End;
  if (bytes.find('\0') != bytes.npos) return missing;  // failed disks leave zeros
  if (bytes.starts_with(kFirstLine)) {
    // The line break in front keeps a longer line that ends in "end" from counting. In an empty
    // list, "last=end\nend\n", the first line supplies it.
    const std::string line = "\n" + std::string(kLastLine);
    return (std::string(bytes) + "\n").find(line) == std::string::npos ? missing : there;
  }
  if (text.Topics().empty()) return normstr(std::string(bytes)).empty() ? untold : missing;
  return FindFormerEnd(text, formerPlace);
}

}  // namespace

MarkedText MarkedText::Parse(std::string_view bytes, std::string_view formerPlace) {
  MarkedText read{TopicText::Parse(bytes), End::untold};
  read.end = FindEnd(read.text, bytes, formerPlace);
  // The name is copied so that it outlives the topic being removed.
  if (read.end == End::missing && !read.text.Topics().empty())
    read.text.Remove(std::string(read.text.Topics().back().name), NameCase::exact);
  return read;
}

std::string MarkedText::Format(const TopicText& text, std::string_view equals) {
  return std::string(kFirstLine) + text.Format(equals) + std::string(kLastLine);
}
