#include "platform/text/reasons.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <utility>

#include "platform/text/fold.h"

namespace {

thread_local std::size_t count = 0;
// Static objects of the host may still cause some when the texts of the main thread have gone.
thread_local bool hasEnded = false;
struct Texts {
  ~Texts() { hasEnded = true; }
  std::deque<std::string> texts;
};
thread_local Texts ofThread;  // NOLINT(clang-diagnostic-exit-time-destructors): it goes with its thread

}  // namespace

void KeepReason(const std::string& text) {
  constexpr std::size_t kMost = 100;
  ++count;
  if (hasEnded) return;
  ofThread.texts.push_back(text);
  // The first one mostly tells why the others came.
  if (ofThread.texts.size() > kMost) ofThread.texts.erase(ofThread.texts.begin() + 1);
}

std::string TakeReasons() {
  std::string lines;
  if (hasEnded) return lines;
  for (const std::string& text : std::exchange(ofThread.texts, {})) lines.append(text).append("\n");
  return lines;
}

std::size_t CountReasons() { return count; }

std::string ReasonsSince(std::size_t before) {
  std::string lines;
  if (hasEnded) return lines;
  const auto& texts = ofThread.texts;
  for (std::size_t i = texts.size() - std::min(texts.size(), count - before); i < texts.size(); ++i)
    lines.append(lines.empty() ? "" : "\n").append(texts[i]);
  return lines;
}

std::string ThereIsNo(std::string_view thing, std::string_view name, std::span<const std::string> known,
                      std::string_view place) {
  // Names mostly go wrong at their end: what is asked for without its extension, or misspelt.
  const auto commonStart = [name](std::string_view other) {
    return std::ranges::mismatch(name, other, {}, FoldCase, FoldCase).in1 - name.begin();
  };
  std::string text = "There is no " + std::string(thing);
  text.append(" \"").append(name).append("\"").append(place);
  const auto nearest = std::ranges::max_element(known, {}, commonStart);
  if (nearest != known.end() && 2 * commonStart(*nearest) > std::ssize(name))
    text.append("; there is \"").append(*nearest).append("\"");
  return text + ".";
}
