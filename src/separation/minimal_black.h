#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "separation/txyz2devmethod.h"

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
  ~MinimalBlackSeparation();

 private:
  // Of cyan, magenta, yellow and black, and of red, green and blue in the order of their opposites.
  using Channels = std::array<int, 7>;    // -1 for one that is missing
  using Amounts = std::array<double, 7>;  // 1 for solid
  static constexpr double kNothing = -1e9;
  struct Answer {
    Amounts amounts{};
    double distance = kNothing;  // this one when nothing was found
  };
  // Four inks that print alone. The last one is their black: most colours can be had with more or less of it.
  struct Group {
    std::array<int, 4> inks;
    std::unique_ptr<const TXYZ2DevMethod> method{};  // null for inks that are missing or never met
  };

  MinimalBlackSeparation(const TXYZ2DevMethod& process, const Channels& channels, bool isOld);
  Group MakeGroup(const std::array<int, 4>& inks) const;

  Amounts AmountsOf(std::span<const double> device) const;
  void ToDevice(const Amounts& amounts, std::span<double> device) const;
  double PrintedChroma(const Amounts& amounts) const;
  double FindPurest(ColorIn lhc) const;
  std::array<double, 3> ToXYZ(ColorIn lhc, double chroma) const;

  // With that much of the last ink, or the nearest amount that allows the colour.
  Answer Separate(const Group& group, double amount, const TMap& options, ColorIn xyz) const;
  Answer AddExtraInk(const Answer& most, double saturation, const TMap& options, ColorIn xyz) const;
  Answer MinimalBlack(const TMap& options, ColorIn xyz) const;
  // Decides by the chroma alone: the black that is asked for up to half of what the four inks reach, then
  // more and more, and in the last quarter extra ink, too. Colours beyond are left to the ordinary
  // separation.
  Answer MinimalBlackOld(const TMap& options, ColorIn xyz, const Search& search) const;

  const TXYZ2DevMethod& process_;
  const Channels channels_;
  const bool isOld_;
  Group cmyk_;
  std::array<Group, 3> extras_;  // with both inks beside them and black, by their opposites
  // Two extra inks, the one between them, and black: the purest dark colours. For old separations alone.
  std::vector<Group> betweenExtras_;
};
