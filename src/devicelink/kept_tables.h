#pragma once

#include <optional>
#include <string>

#include "library/kept_tables.h"

struct TProcLinkPar;

// Of tables that are made for a job alone. `settings` are all of the link, but for its processes and what
// else it names. Nothing for presses that no library lists.
std::optional<KeptTables> FindKeptTables(const TProcLinkPar& par, const std::string& settings);
