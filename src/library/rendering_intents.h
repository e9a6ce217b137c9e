#pragma once

#include "tqor/rendering.h"

// Older hosts pass 0 for the relative and 1 for the absolute intent.
constexpr TQor::RenderingIntent NormalizeRenderingIntent(TQor::RenderingIntent intent) {
  if (intent == TQor::RenderingIntent{0}) return TQor::RenderingIntent::Relative;
  if (intent == TQor::RenderingIntent{1}) return TQor::RenderingIntent::Absolute;
  return intent;
}
