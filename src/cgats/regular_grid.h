#pragma once

#include <memory>

class TCgats;
class TLibrary;

// A chart of CMYK with all combinations of the values that cyan, magenta and yellow have at each level of
// black. Those that weren't printed are computed from their neighbours. Null when none is missing, or can be
// computed.
std::shared_ptr<TCgats> ExtendToRegularGrid(TLibrary& library, const TCgats& table);
