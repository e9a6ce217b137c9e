#pragma once

#include <memory>

#include "tqor/library.h"

// Lists that carry processes as bytes, also to another library. There are two kinds: one of any number of
// processes, and one that holds an ICC profile alone.
//
// A list is a pointer that TQor_TagListKill gives back. One thread at a time uses it. For a null one the
// answer is in brackets.

class TProc;

TQOR_EXPORT void* TQor_TagListNew(std::shared_ptr<TQorLibrary> library);     // (null)
TQOR_EXPORT void* TQor_TagListNewICC(std::shared_ptr<TQorLibrary> library);  // (null)
// Of the bytes of either kind, or of one process; null for others, and when they are cut or damaged.
TQOR_EXPORT void* TQor_TagListFromBinaryStream(std::shared_ptr<TQorLibrary> library, const char* bytes,
                                               int size);
// Destroys it and answers null.
TQOR_EXPORT void* TQor_TagListKill(void* list);

// 0, also for a process whose name the list has already. -1 for a kind that does not travel. A list for a
// profile takes one, and no other process (-1).
TQOR_EXPORT int TQor_TagListAddProc(void* list, std::shared_ptr<TProc> proc);
TQOR_EXPORT int TQor_TagListGetNrTags(void* list);  // (0)
// Null for an empty list. The bytes belong to the list and stay good until the next call (null).
TQOR_EXPORT const char* TQor_TagListToBinaryStream(void* list, int* size);

// The process in the library of the list: one that is there already and prints the same, or a new one. It has
// another name when its own is taken by another process (an empty one).
TQOR_EXPORT std::shared_ptr<TProc> TQor_TagListMakeProc(void* list, int index);
// Whether two lists of the same kind name the same process there, in any letter case, or hold the same one.
TQOR_EXPORT int TQor_TagListTagsAreEqual(void* list, void* other, int index, int otherIndex);  // (0)
// The library goes on listing the process of a profile after the list is gone.
TQOR_EXPORT void TQor_TagListSetKeepProcs(void* list);
