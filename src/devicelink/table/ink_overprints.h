#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/table/table_sampling.h"

// Light of the primaries of a wide screen, each as a share of what bare paper reflects: nearly all that inks
// leave of it lies between 0 and 1, whatever the paper. The shares run evenly to the eye.
class LightOnPaper {
 public:
  explicit LightOnPaper(ColorIn paper);  // its Lab

  void FromLab(ColorIn lab, ColorOut light) const;
  void ToLab(ColorIn light, ColorOut lab) const;

 private:
  std::array<double, 3> paper_{};  // XYZ
};

// The colours that many inks print over each other, where a table over all of them would have too few points.
// Each ink lets a part of the light pass that comes from below, and adds its own. What two of them print
// otherwise together is kept for every pair.
//
// Process inks are one layer, of which all overprints are known, and what each further ink prints otherwise
// with them.
struct InkOverprints {
  static constexpr std::size_t kProcessInks = 4;  // where there are any
  // Nothing when a colour cannot be converted or the callback stops the work.
  static std::optional<InkOverprints> Make(const TProc& source, std::span<const int> processInks,
                                           const LinkPipeline& pipeline, TableProgress& progress);

  // From amounts, where 255 is solid, to places on a table with so many points on each primary, in 255ths of
  // a cell. They run from the brightest light to none, and bare paper lies on a point.
  void Print(std::span<const std::uint8_t* const> inks, int points, std::span<std::uint16_t* const> colours,
             std::size_t count) const;
  // The light at which such a table begins.
  float GetBrightest(int points) const;
  // The colour of a point of such a table, which bytes tell rounded.
  void ToLab(std::span<const std::uint8_t> point, int points, ColorOut lab) const;

  // ---- what it consists of ----
  static constexpr int kAmounts = 256, kPrimaries = 3;
  static constexpr int kPoints = 17, kGrid = kPoints * kPoints;  // of the amounts of two inks

  // As LightOnPaper tells it. The fourth value fills the register.
  using Light = float __attribute__((vector_size(16)));
  struct Tint {
    Light passes, adds;
  };
  // Where an amount lies on a grid.
  struct Place {
    int below;
    float part;
  };
  static Place PlaceOf(std::uint8_t amount, int points = kPoints) {
    const float place = static_cast<float>(points - 1) / 255.0F * static_cast<float>(amount);
    const int below = std::min(static_cast<int>(place), points - 2);
    return {below, place - static_cast<float>(below)};
  }
  // Each ink has a grid with every one below it.
  static int PairOf(int above, int below) { return above * (above - 1) / 2 + below; }

  // The process inks lie where the last of them does.
  struct Process {
    static constexpr int kColourPoints = 13, kCorrectionPoints = 5;  // on each ink, the last one fastest

    std::vector<int> inks;
    std::vector<Light> passes{};
    // By how much more light there is with each further ink: for each process colour a row for its amounts.
    std::vector<std::vector<Light>> corrections{};
  };

  int inks;
  LightOnPaper onPaper;
  float brightest = 1;        // of all primaries: opaque inks can be lighter than the paper
  std::vector<Tint> tints{};  // all of each ink
  std::vector<bool> hides{};  // for each ink
  // By how much more light there is than the tints tell, and where the grid of each pair begins there; -1 for
  // one that needs none.
  std::vector<Light> corrections{};
  std::vector<int> starts{};
  Process process{};
};
