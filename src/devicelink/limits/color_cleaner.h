#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "devicelink/limits/clean_colors_settings.h"
#include "devicelink/link_pipeline.h"

// A printed ground that is further than that from the bare paper looks like another paper, such as kraft or
// newsprint on a proof.
inline constexpr double kOtherPaper = 8;

// Prints the clean colours of a link with their own inks alone. These amounts stay as they are where the
// others are only traces; where those carry the colour, the own inks take their place. Colours next to clean
// ones change with them, ever less with the distance, so that nothing steps. Where another paper is
// printed, that lies under all colours, and none is clean.
//
// Amounts of ink are from 0 to 255, one for each ink of the source or of the destination.
class ColorCleaner {
 public:
  // Any number of colours of the source, to what is printed for them. Nothing when one fails.
  using Print = std::function<std::optional<std::vector<float>>(std::span<const std::uint8_t> colours)>;
  // Solids of single inks can stay solids, whatever colour they have.
  enum class Solids { matched, kept };
  struct Request {
    Print print;     // as the link prints without it
    double mostInk;  // on a spot, 1 for one solid
    Solids solids = Solids::matched;
    bool hasCleanBlack = false;  // which no set of clean colours has to name
  };
  // Nothing when a colour fails. Not for the body of a parallel loop.
  static std::optional<ColorCleaner> Make(const TProcLinkPar& par, const Request& request);
  // The clean colours of the link that change nothing, since the source lacks one of their inks, or the
  // destination doesn't print it.
  static TCleanColorsSettings FindUnprintable(const TProcLinkPar& par);

  // Without it nothing changes.
  bool HasCleanColours() const { return !groups_.empty(); }
  bool HasPairs() const { return !groups_.empty() && groups_.front().inks.size() == 2; }
  // With as much of another ink a colour is as it would be without it.
  static constexpr int kMostBeside = 25;
  // One colour, and what the link prints for it. False when nothing changes.
  //
  // Between clean inks and others the colour goes from that of these to that of those: `lab` tells by how
  // much it is to change, wherever the mixture of both sets of inks leads. Only presses of many inks tell.
  bool Apply(std::span<const float> colour, std::span<float> printed, std::span<double> lab = {}) const;
  // The same for device values.
  bool ApplyToDevice(std::span<const double> source, std::span<double> device,
                     std::span<double> lab = {}) const;
  // Whether own inks have a part in a colour, by its amounts.
  bool IsNearClean(std::span<const float> inks) const;

 private:
  class Search;
  // Inks that may print together without any other.
  struct Group {
    std::vector<int> inks, printed;      // of the source and of the destination
    std::array<bool, 2> isCleanAlone{};  // whether each is a group by itself
    // At each place of a grid over its inks, for all of the destination.
    std::vector<float> before{}, clean{};
    std::vector<float> changes{};  // of L, a and b between these
  };

  // Without colours. Nothing where one of the inks is missing.
  static std::optional<Group> FindGroup(const TProcLinkPar& par, std::initializer_list<int> numbers);

  std::vector<float> CountOnce(std::span<const float> inks) const;
  double ShareOf(const Group& group, std::span<const float> inks, double others) const;
  template <class Visit>
  void ForShares(std::span<const float> inks, const Visit& visit) const;
  double FindLargestShare(std::span<const float> inks) const;

  std::vector<Group> groups_;  // pairs come first
  // Channels of the source that print the ink of another one again, and that one.
  std::vector<std::pair<int, int>> repeated_;
  bool isPaperPrinted_ = false;
};

// Colour by colour, each thread with a sample of its own.
ColorCleaner::Print PrintBySample(const TProcLinkPar& par, std::function<LinkSample()> makeSample,
                                  bool isParallel);

// What a function of the host tells, with clean colours. It is asked for these at once.
LinkSample WithCleanColours(const TProcLinkPar& par, LinkSample function);
