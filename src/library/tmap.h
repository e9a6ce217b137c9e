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

  // How much black there is to be, on any press with a black ink, as device values: 1 for none.
  //
  // The colour comes first. Where it can't be had with the black that is asked for, it gets the nearest
  // amount with which it can: 0 asks for as much as it bears, and 1 for as little. Neighbouring colours that
  // ask for nearly the same get nearly the same inks. Without a value the separation decides: up to four inks
  // print as little black as they can, more of them none in light clean colours, and ever more towards the
  // shadows.
  std::optional<double> blackValue{};
  // How far from the value black may go for the sake of the colour; without a limit when empty.
  std::optional<double> blackReach{};
  // Below which black never goes. 1: there is no black at all, and the other inks do all.
  double blackFloor = 0;
  // Of more than four inks cyan, magenta and yellow print what that black leaves of a colour, as on a page of
  // four. Others take over what these don't reach.
  bool cmyFirst = false;
  // Of all inks together, 1 for a solid; also once they are bytes.
  std::optional<double> mostInk{};
};
