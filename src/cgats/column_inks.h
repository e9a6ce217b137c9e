#pragma once

#include <vector>

#include "tqor/inkset.h"

class TCgats;
class TLibrary;

// Which ink each column of a table is: as its field or its colorant names it; None for others.
std::vector<TQor::InkSetInk> GetNamedInks(const TCgats& table);
// Without names, by the colour of its solid.
std::vector<TQor::InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table);
