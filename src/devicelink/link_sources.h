#pragma once

#include <optional>
#include <string>

#include "devicelink/tproc_link_par.h"

// What the tables of a stored link were made from. A library tells it by names, under which it may have
// something else by now.

// Changes with the content of the processes, the light, the black-generation preset and the refinement.
std::string DigestOfSources(const TProcLinkPar& par);

// The same settings with what has these names by now; nothing as long as that is what they have.
std::optional<TProcLinkPar> WithPresentSources(const TProcLinkPar& par);
