/*
 * Gives a host calls on a TCacheFile through a shared handle, with C strings for names and int
 * results. The host first gets a handle from TQor_CacheFileNew, then changes, copies, scans or
 * searches entries by topic and item, and TQor_CacheFileFlush is the call here that runs Save. The
 * work is done in small bodies passed to Guarded, Exported or Do; where a body here reports
 * failure as a number, it is -1, and 0 means success.
 */
#include "tqor/cache_file.h"

#include <algorithm>

#include "api/exported.h"
#include "platform/resourcedb/cache_file.h"

namespace {

using FileHandle = std::shared_ptr<TCacheFile>;
using Form = TCacheFile::Form;

Form FormOf(bool isPlain) { return isPlain ? Form::plain : Form::stored; }

// Copies the value out only when the item is found. On -1 *value keeps what it held before, so a
// caller may preset a default there.
template <class T>
int Search(const FileHandle& file, const char* topic, const char* item, T* value) {
  return Exported(file, -1, [&](TCacheFile& f) {
    const auto found = f.Search<T>(View(topic), View(item));
    if (found) *value = *found;
    return found ? 0 : -1;
  });
}

}  // namespace

FileHandle TQor_CacheFileNew(const char* path, int) {
  return Guarded(FileHandle(), [&] {
    const auto file = std::make_shared<TCacheFile>(Ostrel::FromUTF8String(View(path)), true);
    // A file object with a status other than 0 is dropped here, so the host gets an empty handle
    // instead of a file that failed to load.
    return file->GetStatus() == 0 ? file : nullptr;
  });
}

int TQor_CacheFileFlush(FileHandle file) {
  return Exported(file, -1, [](TCacheFile& f) { return f.Save() ? 0 : -1; });
}

int TQor_CacheFileCreateTopic(FileHandle file, const char* topic) {
  return Do(file, [&](TCacheFile& f) { f.AddTopic(View(topic), Form::stored); });
}

int TQor_CacheFileRemoveTopic(FileHandle file, const char* topic) {
  return Exported(file, -1, [&](TCacheFile& f) { return f.RemoveTopic(View(topic), Form::stored) ? 0 : -1; });
}

int TQor_CacheFileTopicCopy(FileHandle from, FileHandle to, const char* topic) {
  // The body dereferences from, so a missing from turns the handle given to Exported into null as
  // well.
  return Exported(from ? to : nullptr, -1,
                  [&](TCacheFile& f) { return f.CopyTopic(*from, View(topic)) ? 0 : -1; });
}

const char* TQor_CacheFileTopicScan(FileHandle file, int* state) {
  // The host sets *state to 0 to begin. The first call reads 0, stores 1 and scans from the start;
  // the next reads 1 and goes on. Nothing sets it back at the end, so a new scan needs 0 again.
  const bool first = state && std::exchange(*state, 1) == 0;
  return Exported(state ? file : nullptr, static_cast<const char*>(nullptr), [&](TCacheFile& f) {
    const RdbTopic* const topic = f.ScanTopics(first);
    // Points into the topic's own name and is no copy, so the host must use it before that topic
    // is changed or removed.
    return topic ? topic->name.c_str() : nullptr;
  });
}

int TQor_CacheFileChangeInt(FileHandle file, const char* topic, const char* item, int value) {
  return Do(file, [&](TCacheFile& f) { f.AddItem(View(topic), View(item), value, Form::stored); });
}

int TQor_CacheFileChangeDouble(FileHandle file, const char* topic, const char* item, double value) {
  return Do(file, [&](TCacheFile& f) { f.AddItem(View(topic), View(item), value, Form::stored); });
}

int TQor_CacheFileChangeString(FileHandle file, const char* topic, const char* item, const char* value,
                               bool plainTopic, bool plainValue) {
  return Do(file, [&](TCacheFile& f) {
    f.AddItem(View(topic), View(item), View(value), FormOf(plainTopic), FormOf(plainValue));
  });
}

int TQor_CacheFileSearchInt(FileHandle file, const char* topic, const char* item, int* value) {
  return Search(file, topic, item, value);
}

int TQor_CacheFileSearchDouble(FileHandle file, const char* topic, const char* item, double* value) {
  return Search(file, topic, item, value);
}

int TQor_CacheFileSearchString(FileHandle file, const char* topic, const char* item, char* buffer, int size,
                               bool plainTopic, bool plainValue) {
  return Exported(file, -1, [&](TCacheFile& f) {
    const auto found = f.Search<std::string>(View(topic), View(item), FormOf(plainTopic), FormOf(plainValue));
    // A negative size counts as 0, so -5 never reaches the copy as a length. The result 0 tells
    // that the item was found, not that the text fitted.
    if (found) strncpy_w0(buffer, std::max(size, 0), *found);
    return found ? 0 : -1;
  });
}
