#pragma once

#include <string_view>

#include "platform/text/change_outcome.h"

struct TColourFile;
class TInkDatabase;

// Adds the colours to the book as inks behind its last one, and saves it. An ink that has the name of one
// gives way, and a missing book is made. Messages name the colours that are left out: in a process that the
// library lacks, by values that tell no colour, or under the name of another one. Refused, with the book as
// before, when none is left, and when it cannot be changed or saved.
ChangeOutcome cdb_cio_to_cdb(TInkDatabase& inks, const TColourFile& file, std::string_view book);
