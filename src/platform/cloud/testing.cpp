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
  insideScript = true;
  const auto refusal = (*script)(exchange);
  insideScript = false;
  return refusal;
}

}  // namespace Cloud::Testing
