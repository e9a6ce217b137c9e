#include "platform/cloud/testing.h"

#include <atomic>
#include <utility>

namespace Cloud::Testing {
namespace {

std::atomic<const Script*> activeScript;
thread_local bool insideScript = false;  // its own requests are not shown to it

}  // namespace

ScriptGuard::ScriptGuard(Script script) : script_(std::move(script)) { activeScript = &script_; }

ScriptGuard::~ScriptGuard() { activeScript = nullptr; }

std::optional<Refusal> Show(const Exchange& exchange) {
  const Script* script = activeScript;
  if (!script || insideScript) return std::nullopt;
  // A script may throw, as if the program had ended there.
  const struct Inside {
    Inside() { insideScript = true; }
    ~Inside() { insideScript = false; }
  } inside;
  return (*script)(exchange);
}

}  // namespace Cloud::Testing
