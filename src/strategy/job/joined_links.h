#pragma once

#include <memory>

#include "devicelink/link_pixels.h"

// A link for process inks and one for spot inks, which are printed over them, as one link with the inks of
// both. Null unless each of them is a single table.
std::shared_ptr<const LinkConverter> JoinLinks(const std::shared_ptr<const LinkConverter>& process,
                                               const std::shared_ptr<const LinkConverter>& spots);
