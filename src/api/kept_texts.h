#pragma once

#include <string>
#include <vector>

// The texts for a host, with null for empty ones. They stay for the life of the program: nobody gives them
// back.
const char* const* KeepTexts(const std::vector<std::string>& texts);
