#pragma once

#include <span>
#include <vector>

#include "cgats/ramps.h"

// Where an ink is strongest, out of its tones in rising order. Where one misread tone would move the end, it
// lies where it costs least, whether the tone counts or not.
Tone FindInkEnd(std::span<const Tone> tones);

// With another sheet that the press has printed: each tone that isn't sure counts as the middle one of what
// the first sheet tells, what the other does, and what its neighbours allow.
std::vector<Tone> JoinTones(std::span<const Tone> tones, std::span<const Tone> others);
