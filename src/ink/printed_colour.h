#pragma once

#include <optional>
#include <string_view>

#include "colourdb/tcolorrep.h"

// What a press prints with certain amounts of its inks, beside its bare paper. It stays when the press is
// gone, was measured anew, or is another one at the next place: both are spectra where the press was measured
// so, else Labs in the light of the library.
struct PrintedColour {
  ColourHandle solid, paper;
};

// Whether colours of the process are amounts: the processes of every library tell colours themselves.
bool AreAmounts(std::string_view process);

// As the press prints now, rounded as books keep it. Nothing when the library has no such press, or that has
// no colours.
std::optional<PrintedColour> LookAtPrint(const ColourHandle& amounts);

// Whether the press of that name prints the colour with these amounts.
bool IsStillPrinted(const ColourHandle& amounts, const PrintedColour& colour);
