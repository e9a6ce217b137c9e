#pragma once

#include <memory>

#include "tqor/export.h"

// Index files of named topics, each with named values. Several programs may share one: a flush keeps what the
// others have written.
//
// An object is used by one thread at a time. Functions answer 0 when done; an empty object gives -1 or null.

class TCacheFile;

// Empty when the file is damaged or cannot be read or made; a missing one is made. The mode is not used.
TQOR_EXPORT std::shared_ptr<TCacheFile> TQor_CacheFileNew(const char* path, int mode);
TQOR_EXPORT int TQor_CacheFileFlush(std::shared_ptr<TCacheFile> file);

// An existing topic loses its items.
TQOR_EXPORT int TQor_CacheFileCreateTopic(std::shared_ptr<TCacheFile> file, const char* topic);
TQOR_EXPORT int TQor_CacheFileRemoveTopic(std::shared_ptr<TCacheFile> file, const char* topic);
// From the first file into the second.
TQOR_EXPORT int TQor_CacheFileTopicCopy(std::shared_ptr<TCacheFile> from, std::shared_ptr<TCacheFile> to,
                                        const char* topic);
// The next topic, null after the last. The state is 0 for a new walk; one walk of a file at a time.
TQOR_EXPORT const char* TQor_CacheFileTopicScan(std::shared_ptr<TCacheFile> file, int* state);

TQOR_EXPORT int TQor_CacheFileChangeInt(std::shared_ptr<TCacheFile> file, const char* topic, const char* item,
                                        int value);
TQOR_EXPORT int TQor_CacheFileChangeDouble(std::shared_ptr<TCacheFile> file, const char* topic,
                                           const char* item, double value);
// Plain names and values may hold any characters, and are encoded in the file.
TQOR_EXPORT int TQor_CacheFileChangeString(std::shared_ptr<TCacheFile> file, const char* topic,
                                           const char* item, const char* value, bool plainTopic,
                                           bool plainValue);

TQOR_EXPORT int TQor_CacheFileSearchInt(std::shared_ptr<TCacheFile> file, const char* topic, const char* item,
                                        int* value);
TQOR_EXPORT int TQor_CacheFileSearchDouble(std::shared_ptr<TCacheFile> file, const char* topic,
                                           const char* item, double* value);
// A text that does not fit is cut.
TQOR_EXPORT int TQor_CacheFileSearchString(std::shared_ptr<TCacheFile> file, const char* topic,
                                           const char* item, char* buffer, int size, bool plainTopic,
                                           bool plainValue);
