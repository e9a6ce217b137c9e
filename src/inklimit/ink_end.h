#pragma once

#include <span>
#include <vector>

#include "cgats/ramps.h"

// Where an ink is as strong as it gets, but for what nobody sees, out of its tones in rising order. Any one
// that isn't sure may have been misread: the end lies where little colour is lost then.
// A solid may be weaker by what it is worth, since it prints without a screen.
Tone FindInkEnd(std::span<const Tone> tones, double worthOfSolid = 1);

// With another sheet that the press has printed: each tone that isn't sure counts as the middle one of what
// the first sheet tells, what the other does, and what its neighbours allow.
std::vector<Tone> JoinTones(std::span<const Tone> tones, std::span<const Tone> others);
