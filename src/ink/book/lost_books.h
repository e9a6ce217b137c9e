#pragma once

#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

class TLibrary;

// A list of ink books may lack some, or all: it was damaged, deleted, or came back from a backup. Adds those
// of an area whose files are there, as the former list tells them; else with what the files tell, so that a
// name for people and a protection are lost. Answers their names.
//
// Whoever is just storing or removing a book changes a sound list himself: then locked ones are left out.
enum class LockedBooks { leftOut, added };
std::vector<std::string> FindLostBooks(const TLibrary& library, int area, nlohmann::json& books,
                                       LockedBooks locked,
                                       const std::function<nlohmann::json()>& readFormerList);
