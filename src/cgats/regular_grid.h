#pragma once

#include <memory>

class TCgats;
class TLibrary;

// A chart of CMYK with all combinations of the values that cyan, magenta and yellow have at each level of
// black. The measured patches tell the colours of those that weren't printed. Null when none is missing.
std::shared_ptr<TCgats> ExtendToRegularGrid(TLibrary& library, const TCgats& table);
