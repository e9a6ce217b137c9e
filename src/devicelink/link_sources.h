#pragma once

#include <optional>
#include <string>

#include "devicelink/tproc_link_par.h"

// What the tables of a stored link were made from. A library tells it by names, under which it may have
// something else by now.

// Changes with the content of the processes, the light, the black-generation preset and the refinement.
std::string DigestOfSources(const TProcLinkPar& par);

// What both processes call the inks that the settings and tables are for. A press may be measured anew with
// others, or in another order: these are brought to what the processes have by now. Inks that are new may
// print. A text that is empty or lacks names, as of older programs, changes nothing.
std::string NameInksOf(const TProcLinkPar& par);
void FollowInks(TProcLinkPar& par, const std::string& before);

// The same settings with what has these names by now; nothing as long as that is what they have.
std::optional<TProcLinkPar> WithPresentSources(const TProcLinkPar& par);
