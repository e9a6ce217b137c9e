#pragma once

#include "platform/files/paths.h"

class TProc;

// The file of an ICC profile of a listed process, for hosts that need one of whatever kind it is. That is the
// process's own file, or a profile that was computed from it once and is kept until the process changes.
//
// Empty, with a message, for processes that can have none and when it cannot be made.
fs::path GetCachedICCProcName(TProc& proc);

// And whatever else is kept beside it, of a process that leaves the library.
void RemoveCachedICC(TProc& proc);
