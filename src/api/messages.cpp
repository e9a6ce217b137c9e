/*
 * Passes on the string that TakeReasons returns, with no change.
 */
#include "tqor/messages.h"

#include "platform/text/reasons.h"

std::string TQor_TakeMessages() { return TakeReasons(); }
