#pragma once

#include <string>
#include <string_view>

class TProcFac;

// Why no process has that name: its profile may be damaged.
std::string ExplainMissingProcess(const TProcFac& processes, std::string_view name);
