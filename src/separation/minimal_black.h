#pragma once

#include <array>
#include <functional>
#include <span>
#include <vector>

#include "separation/txyz2devmcmethod.h"

// What the library is set to, in the topic "mcseparation".
bool UseMinimalBlack(const TLibrary& library);
bool UseOldBlackGeneration(const TLibrary& library);

// Separates for a press with extra inks with as little black as a colour allows. Light and greyish colours
// get the black that is asked for, dark and pure ones more. Where cyan, magenta and yellow end, the extra ink
// between two of them grows in the place of black.
class MinimalBlackSeparation {
 public:
  // The method has measured groups of inks, and outlives the separation. A group of four with an extra ink
  // treats that one as its black.
  explicit MinimalBlackSeparation(const TXYZ2DevMcMethod& method);
  // Not without a group for cyan, magenta, yellow and black, and one for black with each two of them.
  bool IsUsable() const;

  // As TXYZ2DevMethod::Convert, for colours up to the nearest one that the inks print.
  bool MinimalBlack(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
                    const TXYZ2DevMethod::InkChoice& inks) const;

  // The ordinary separation with all inks, as TXYZ2DevMethod::Convert.
  using Search =
      std::function<bool(const TMap& options, ColorIn xyz, std::span<double> device, double& distance)>;
  // Decides by the chroma alone: the black that is asked for up to half of what the four inks reach, then
  // more and more, and in the last quarter extra ink, too. Colours beyond are left to the ordinary
  // separation. The gamut is that of the four inks, as Lab on the paper.
  bool MinimalBlackOld(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
                       const TetraVol::TTetraVolume& gamut, const Search& search) const;

 private:
  struct Answer {
    std::vector<double> amounts{};  // of every ink, 1 for solid; empty when nothing was found
    double distance = -1e9;
  };
  struct Extra {
    int channel;                  // -1 for an ink that has no groups
    std::array<int, 3> partners;  // the channels of this ink and the two beside it
    std::array<int, 2> triples;   // the groups with black and either of the two
    int quad;                     // the group with black and both
  };

  double InkHue(int channel) const;
  std::array<int, 3> NearestHues(ColorIn xyz) const;
  std::array<double, 3> Print(std::vector<double> amounts) const;  // Lab on the paper
  static bool Finish(const Answer& answer, std::span<double> device, double& distance);

  Answer ConvertWith(int group, const TMap& options, ColorIn xyz) const;
  Answer BestOf(std::span<const int> groups, const TMap& options, ColorIn xyz) const;
  Answer SeparateCMYK(const TMap& options, ColorIn xyz) const;
  Answer SeparateWithBlack(double black, const TMap& options, ColorIn xyz) const;
  Answer SeparateWithExtraInk(const Extra& extra, const TMap& options, ColorIn xyz) const;
  Answer SeparateWithAmount(const Extra& extra, double amount, const TMap& options, ColorIn xyz) const;
  Answer AddExtraInk(const Answer& most, double saturation, const TMap& options, ColorIn xyz,
                     const TXYZ2DevMethod::InkChoice& inks) const;

  const TXYZ2DevMcMethod& method_;
  int cmyk_;                       // the group of all four
  std::array<int, 3> cmyTriples_;  // the groups of black and two colours, by the one left out
  std::array<double, 3> cmyHues_;  // of the solids, in radians
  std::array<Extra, 3> extras_;    // as in kExtraInks
};
