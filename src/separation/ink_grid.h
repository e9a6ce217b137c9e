#pragma once

#include <array>
#include <memory>
#include <vector>

class TClusterGroup;
class TXYZ2DevMethod;

// What four inks print, kept at the points of a grid: good for finding the way, when the process itself is
// slower and knows no slopes.
class InkGrid {
 public:
  static constexpr int kInks = 4;
  using Inks = std::array<double, kInks>;  // device values
  using Colour = std::array<double, 3>;    // Lab

  // Null when the process fails. Takes all cores.
  static std::unique_ptr<const InkGrid> Make(const TXYZ2DevMethod& process, int levels);

  struct Print {
    Colour lab;
    std::array<Colour, kInks> slopes;  // by the device value of each ink
  };
  Print At(const Inks& inks) const;

  int GetLevels() const { return levels_; }
  // The way back from colours to the other three inks, in their order, while one stays at a level.
  std::unique_ptr<const TClusterGroup> Slice(int ink, int level) const;

 private:
  explicit InkGrid(int levels);

  double ValueOf(int level) const { return static_cast<double>(level) / (levels_ - 1); }

  int levels_;
  std::array<int, kInks> strides_;
  std::vector<std::array<float, 3>> labs_;  // the first ink runs fastest
};
