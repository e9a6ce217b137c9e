#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "tqor/rendering.h"

// Older hosts pass 0 for the relative and 1 for the absolute intent.
constexpr TQor::RenderingIntent NormalizeRenderingIntent(TQor::RenderingIntent intent) {
  if (intent == TQor::RenderingIntent{0}) return TQor::RenderingIntent::Relative;
  if (intent == TQor::RenderingIntent{1}) return TQor::RenderingIntent::Absolute;
  return intent;
}

// Intents, and in the same order the names that people know.
struct NamedIntents {
  std::span<const TQor::RenderingIntent> intents;
  std::span<const char* const> names;
};
NamedIntents GetIntentsOfAllProcesses();
NamedIntents GetIntentsOfProfiles();

// Null for another number.
const char* GetNameOfIntent(TQor::RenderingIntent intent);
// In any letter case. "Background" is the absolute intent, "No Background" the relative one; nothing for
// another name.
std::optional<TQor::RenderingIntent> FindIntent(std::string_view name);
