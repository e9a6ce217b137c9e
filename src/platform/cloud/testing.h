#pragma once

#include <functional>
#include <optional>
#include <string>

// Failures on demand, for the tests of whatever talks to a repository.
namespace Cloud::Testing {

struct Exchange {
  std::string operation;  // the member's name: "AddNode", "Bulk", "QueryAndSelect", ..., "Upload", "Download"
  std::string target;     // path text, node identifier, account or address
  bool child = false;     // inside a bulk
  bool done = false;      // false: about to start; true: carried out, the answer not yet given
};
struct Refusal {
  int status;
  std::string message;
};
// Refused before the start, nothing is done; refused when done, the work stands and its answer is lost.
// Inside an all-or-nothing bulk either one undoes the bulk.
//
// To cancel at a chosen request, the script sets a flag that the test's progress function returns; to die
// there, it raises SIGKILL. A service that asks to slow down refuses a whole exchange: answer 420 only when
// child is false. For a request that is no child the script may send requests of its own, as a colleague who
// comes in between; they are not shown to it.
using Script = std::function<std::optional<Refusal>(const Exchange&)>;

// Shows the script every request of this process, twice, until destroyed. One at a time, and it outlives the
// requests that it sees; the script locks its own state.
class ScriptGuard {
 public:
  explicit ScriptGuard(Script script);
  ~ScriptGuard();
  ScriptGuard(const ScriptGuard&) = delete;

 private:
  Script script_;
};

// For backends: what the script answers, if there is one.
std::optional<Refusal> Show(const Exchange& exchange);

}  // namespace Cloud::Testing
