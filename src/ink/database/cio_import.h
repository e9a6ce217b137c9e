#pragma once

#include <string_view>

struct TColourFile;
class TInkDatabase;

// Adds the colours to the book as inks behind its last one, and saves it. An ink that has the name of one
// gives way, and a missing book is made. Colours in a process that the library lacks are left out, and so
// are, with a message, those whose values tell no colour. False when the book cannot be changed or saved:
// then it is as before.
bool cdb_cio_to_cdb(TInkDatabase& inks, const TColourFile& file, std::string_view book);
