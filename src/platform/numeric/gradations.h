#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// The amounts of an ink at which tables hold colours, as bytes from 0 for no ink to 255 for solid.
using Gradations = std::vector<std::uint8_t>;

// So many of them, at least two, the first and the last among them: one of the closest two goes at a time.
Gradations ReduceGradations(Gradations list, std::size_t count);

// At least so many, with new ones in the widest gaps: from 3, 5, 9, 17 and so on the first number that is
// enough. The list has two or more.
Gradations ExpandGradations(Gradations list, std::size_t count);
