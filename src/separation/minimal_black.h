#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "separation/ink_groups.h"

class TLibrary;

// Separates for a press with extra inks with as little black as a colour allows. Light and greyish colours
// get the black that is asked for, dark and pure ones more. Where cyan, magenta and yellow end, the extra ink
// between two of them grows in the place of black.
class MinimalBlackSeparation {
 public:
  // Null unless the library is set to it and the process knows what cyan, magenta, yellow and black print
  // together; and when it has inks that are neither these nor red, green or blue, since their colours would
  // be lost. The process outlives the separation.
  static std::unique_ptr<const MinimalBlackSeparation> Make(const TLibrary& library,
                                                            const TXYZ2DevMethod& process);

  // The ordinary separation with all inks, as TXYZ2DevMethod::Convert.
  using Search =
      std::function<bool(const TMap& options, ColorIn xyz, std::span<double> device, double& distance)>;
  // As TXYZ2DevMethod::Convert, for colours up to the nearest one that the inks print.
  bool Convert(const TMap& options, ColorIn xyz, std::span<double> device, double& distance,
               const Search& search) const;

 private:
  // Of cyan, magenta, yellow and black, and of red, green and blue in the order of their opposites.
  using Channels = std::array<int, 7>;    // -1 for one that is missing
  using Amounts = std::array<double, 7>;  // 1 for solid
  static constexpr double kNothing = -1e9;
  struct Answer {
    Amounts amounts{};
    double distance = kNothing;  // this one when nothing was found
  };
  struct Extra {
    std::array<InkGroup, 2> triples;  // with black and either of the two beside it
    InkGroup quad;                    // with both, and itself in the part of black
  };

  MinimalBlackSeparation(const TXYZ2DevMethod& process, const Channels& channels, bool isOld);
  InkGroup MakeGroup(std::initializer_list<int> inks) const;

  double InkHue(int ink) const;
  std::array<int, 3> NearestHues(ColorIn xyz) const;
  Amounts AmountsOf(std::span<const double> device) const;
  void ToDevice(const Amounts& amounts, std::span<double> device) const;
  double PrintedChroma(const Amounts& amounts) const;
  double FindPurest(ColorIn lhc) const;
  std::array<double, 3> ToXYZ(ColorIn lhc, double chroma) const;

  Answer ConvertWith(const InkGroup& group, const TMap& options, ColorIn xyz) const;
  Answer BestOf(std::initializer_list<const InkGroup*> groups, const TMap& options, ColorIn xyz) const;
  Answer SeparateCMYK(const TMap& options, ColorIn xyz) const;
  Answer SeparateWithBlack(double black, const TMap& options, ColorIn xyz) const;
  Answer SeparateWithExtraInk(const Extra& extra, const TMap& options, ColorIn xyz) const;
  Answer SeparateWithAmount(const Extra& extra, double amount, const TMap& options, ColorIn xyz) const;
  Answer AddExtraInk(const Answer& most, double saturation, const TMap& options, ColorIn xyz) const;
  Answer MinimalBlack(const TMap& options, ColorIn xyz) const;
  // Decides by the chroma alone: the black that is asked for up to half of what the four inks reach, then
  // more and more, and in the last quarter extra ink, too. Colours beyond are left to the ordinary
  // separation.
  Answer MinimalBlackOld(const TMap& options, ColorIn xyz, const Search& search) const;

  const TXYZ2DevMethod& process_;
  const Channels channels_;
  const bool isOld_;
  InkGroup cmyk_;
  std::array<InkGroup, 3> cmyTriples_;          // of black and two colours, by the one left out
  std::array<double, 3> cmyHues_;               // of the solids, in radians
  std::array<std::optional<Extra>, 3> extras_;  // by their opposites
  // Two extra inks, the one between them, and black: the purest dark colours. For old separations alone.
  std::vector<InkGroup> betweenExtras_;
};
