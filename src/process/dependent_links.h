#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

class TLibrary;
class TProc;
namespace TQor {
struct ProcReferences;
}

// The device links that use a process. They stand above the processes, and define the functions in
// devicelink/dependent_links.cpp.

// Adds them to the names, which may be null.
bool IsUsedByLinks(const TLibrary& library, std::string_view process, TQor::ProcReferences* names);
// The names of those that are stored.
std::vector<std::string> ListLinksForProcess(const TLibrary& library, std::string_view process);
// After a change of one of its processes. A link with settings of its own cannot be made anew, and one that
// is shipped stays: that is no failure.
bool RecalculateLink(const TLibrary& library, std::string_view product, std::string_view name);
// Calls the function with the number of handles by which stored links hold the process that nobody uses.
// Meanwhile nobody gets such a link.
void WhileUnusedLinksRest(const TLibrary& library, const TProc& process,
                          const std::function<void(int handles)>& function);
