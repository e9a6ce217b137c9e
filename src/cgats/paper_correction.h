#pragma once

#include <memory>

#include "tqor/colour.h"

class TCgats;
class TLibrary;

// The table as if it was printed on another paper. The darkest colour stays. Null for a table without colours
// or without paper.
std::shared_ptr<TCgats> CorrectForPaper(TLibrary& library, const TCgats& table, ColorIn paperLab);
