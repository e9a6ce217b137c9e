#pragma once

#include <nlohmann/json_fwd.hpp>

class TLibrary;

// A damaged list of ink books may lack some, or all. Adds those of an area whose files are there, with what
// these tell of them: a name for people and a protection are lost.
void FindLostBooks(const TLibrary& library, int area, nlohmann::json& books);
