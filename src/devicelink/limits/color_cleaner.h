#pragma once

#include "devicelink/table/table_sampling.h"

// Makes a table print the clean colours of the link's settings with their own inks alone. These amounts stay
// as they are where the others are only traces; where those carry the colour, as for a black that was printed
// with all inks, the own inks take their place. Colours next to clean ones change with them, ever less with
// the distance, so that nothing steps.
//
// An ink of the settings is that number in the source and in the destination. Colours that the table lacks
// are passed over, and tables with an ink held at solid have none that are clean.
void CleanColors(md_tetrab& table, const TableLayout& layout, const TProcLinkPar& par);
