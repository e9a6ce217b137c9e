#pragma once

#include <span>

#include "tqor/inkinfo.h"

class TLibrary;

// Whether lists name the same inks. The names are taken as the ink database has them.

// The ink under the name that the database has for it; an unknown one as it is.
TQor::InkInfo CompleteInk(const TLibrary& library, const TQor::InkInfo& ink);

// Whether all inks of `a` are in `b`, in any order. From four inks on, the one with number `special` may be
// bound to a partner, the ink with that number in `b`; -1 binds nothing.
bool MatchInkLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int special,
                   std::span<const TQor::InkInfo> b, int partner);

// The same in the order of `b`. An ink that `b` has twice stands for its last place. Unless x is -1, y has to
// be the same.
bool MatchInkInfoLists(const TLibrary& library, std::span<const TQor::InkInfo> a, int x,
                       std::span<const TQor::InkInfo> b, int y);
