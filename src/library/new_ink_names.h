#pragma once

#include <map>
#include <string>

#include "platform/text/fold.h"

// Inks of a book that have other names now: from the old names to the new ones.
using NewInkNames = std::map<std::string, std::string, LessCi>;
