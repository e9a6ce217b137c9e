#pragma once

#include <map>
#include <string>

#include "platform/text/fold.h"

// Inks of a book that have other names now: from the old names to the new ones.
using NewInkNames = std::map<std::string, std::string, LessCi>;

// Presses and strategies that came from a repository learn new names from there as well: when the book that
// tells them was fetched, too, these stay as they are.
enum class FetchedUsers { follow, stay };
