#pragma once

#include <string>

#include "tqor/export.h"

// Why a call did nothing.
//
// Whatever answers -1, null or an empty object leaves a text on the thread that called it:
//
//   const auto press = TQor_ProcDBNew(library, "Uncoated press");
//   if (!press) std::cerr << TQor_TakeMessages();  // There is no process "Uncoated press"; there is ...
//
// Further calls that get the empty object tell that it is empty. So the first line is the one to look at.
//
// To see all texts as they come, on standard error, set the environment variable TQOR_ENABLE_ERROR to
// anything before a library is opened; TQOR_ENABLE_DEBUG tells what the engine does besides.

// All errors and warnings of this thread since it last asked, oldest first, a line each; of more than 100 the
// first and the last ones.
TQOR_EXPORT std::string TQor_TakeMessages();
