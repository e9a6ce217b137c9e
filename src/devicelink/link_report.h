#pragma once

#include <string_view>

#include "platform/files/paths.h"

class TLibrary;
class TProcLink;

// Writes down what a link does: for each colour that its tables hold the bytes that it prints, and by how
// much these miss the colour of the source. 0, or -1 for a link without tables of its own and for a file that
// can't be written.
int WriteLinkReport(TProcLink& link, const fs::path& file);

// The same for a stored link, into a file named after it, of which the standard output tells.
int DumpLink(const TLibrary& library, std::string_view product, std::string_view name);
