#pragma once

#include <memory>
#include <vector>

#include "tqor/inkset.h"

class TCgats;
class TLibrary;

// A chart of CMYK for an ink set with extra inks: as it is, and once with each extra ink in the place of the
// ink opposite. Null for a table of other inks.
std::shared_ptr<TCgats> SpreadOverInkSet(const TCgats& table, TQor::InkSet inkSet);

// The other way: a table for each four inks that print together, with the samples that print no other ink.
// Cyan, magenta, yellow and black come first, then the same with each extra ink. Only charts are those of
// which a press can be made.
enum class Sections { all, onlyCharts };
std::vector<std::shared_ptr<TCgats>> SplitIntoSections(TLibrary& library, const TCgats& table,
                                                       Sections wanted);
