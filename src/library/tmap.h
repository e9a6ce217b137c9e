#pragma once

#include <optional>

#include "tqor/rendering.h"

// What a process is asked for when it looks for the inks of a colour. InkLimits tell which inks may print.
struct TMap {
  int backProjection =
      4;  // colours beyond the inks: 0 keep the hue, 1 go to the nearest, 2 keep the lightness
  int separationMode = 0;  // 0 three inks, 1 black is the same ink as before, 2 it is not
  TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute;
  TQor::GamutMapping gamutMapping{};
  bool multichannel = false;  // black generation for more than four inks

  // Device values of black: below which it does not go (1 for no black at all), what is asked for, and how
  // far from that it may be for the sake of the colour.
  double blackFloor = 0;
  std::optional<double> blackValue{}, blackReach{};
};
