#pragma once

#include <optional>

#include "tqor/rendering.h"

// What a process is asked for when it looks for the inks of a colour.
struct TMap {
  int kInk = -1;       // channel of the black ink, at most 3; -1 without one
  int exactBlack = 0;  // not 0: the black value is met exactly
  int backProjection =
      4;  // colours beyond the inks: 0 keep the hue, 1 go to the nearest, 2 keep the lightness
  int separationMode = 0;  // 0 three inks, 1 black is the same ink as before, 2 it is not
  double blackFloor = 0;   // device value below which black does not go: 1 for no black at all
  int inkCount = 0;
  TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute;
  TQor::GamutMapping gamutMapping{};
  bool multichannel = false;  // black generation for more than four inks
  bool smoothBlack = false;

  std::optional<double> blackValue{};  // the device value asked of black
  bool limitsBlackSearch = false;
  double blackSearchLimit = 0, upperSearchLimit = 0;
  int refinementMode = 0;
};
