#pragma once

#include "tqor/export.h"

// Turn a name into one that a library accepts. They answer 1 when a character was replaced, otherwise 0, and
// -1 without a place to write to.

// "_" takes the place of what file names must not hold. The destination has room for the whole source.
TQOR_EXPORT int TQor_MakeLegalInkBookName(const char* source, char* destination);
TQOR_EXPORT int TQor_MakeLegalProcName(const char* source, char* destination);
// A blank takes the place of "_" and of what file names must not hold. Writes at most 256 bytes.
TQOR_EXPORT int TQor_MakeLegalInkName(const char* source, char* destination);
