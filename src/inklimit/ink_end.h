#pragma once

#include <span>
#include <vector>

// How strong an ink is with some amount of it.
struct Tone {
  double amount, strength;
  bool isSure = false;  // two sheets tell it; otherwise it may have been misread
};

// Where an ink is strongest, out of its tones in rising order. Where one misread tone would move the end, it
// lies where it costs least, whether the tone counts or not.
Tone FindInkEnd(std::span<const Tone> tones);

// With another sheet that the press has printed: each tone counts as the middle one of what the first sheet
// tells, what the other does, and what its neighbours allow.
std::vector<Tone> JoinTones(std::span<const Tone> tones, std::span<const Tone> others);
