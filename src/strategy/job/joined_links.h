#pragma once

#include <memory>

#include "devicelink/link_pixels.h"

// A link for process inks and one for spot inks, which are printed over them, as one link with the inks of
// both. Null unless the first one is between up to four inks, and the second one has a table for each
// pair of its inks.
std::shared_ptr<const LinkConverter> JoinLinks(const std::shared_ptr<const LinkConverter>& process,
                                               const std::shared_ptr<const LinkConverter>& spots);
