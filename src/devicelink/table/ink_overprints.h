#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/table/table_sampling.h"

// The colours that many inks print over each other, where a table over all of them would have too few points.
// Each ink lets a part of the light pass that comes from below, and adds its own. What two of them print
// otherwise together is kept for every pair.
struct InkOverprints {
  static std::size_t CountColours(int inks) { return kAmounts * inks + kGrid * PairOf(inks, 0); }
  // Nothing when a colour cannot be converted or the callback stops the work.
  static std::optional<InkOverprints> Make(const TProc& source, const LinkPipeline& pipeline,
                                           TableProgress& progress);

  // Each colour becomes three bytes, which run from white to black; where there is a fourth plane, that gets
  // the amount of black ink. The curve tells the amounts that the bytes of the inks stand for.
  void Print(std::span<const std::uint8_t* const> inks, const ByteCurve& amounts,
             std::span<std::uint8_t* const> colours, std::size_t count) const;
  static void ToLab(std::span<const std::uint8_t> colour, ColorOut lab);

  // ---- what it consists of ----
  static constexpr int kAmounts = 256, kPrimaries = 3;
  static constexpr int kPoints = 9, kGrid = kPoints * kPoints;  // of the amounts of two inks

  // What the primaries of a wide screen are set to, from 0 to 1. The fourth value fills the register.
  using Light = float __attribute__((vector_size(16)));
  struct Tint {
    Light passes, adds;
  };
  // Where an amount lies on a grid.
  struct Place {
    int below;
    float part;
  };
  static Place PlaceOf(std::uint8_t amount) {
    constexpr float kStep = (kPoints - 1) / 255.0F;
    const float place = kStep * static_cast<float>(amount);
    const int below = std::min(static_cast<int>(place), kPoints - 2);
    return {below, place - static_cast<float>(below)};
  }
  // Each ink has a grid with every one below it.
  static int PairOf(int above, int below) { return above * (above - 1) / 2 + below; }

  int inks, black;
  Light paper;
  std::vector<Tint> tints{};  // all of each ink
  std::vector<bool> hides{};  // for each ink
  // By how much more light there is than the tints tell, and where the grid of each pair begins there; -1 for
  // one that needs none.
  std::vector<Light> corrections{};
  std::vector<int> starts{};
};
