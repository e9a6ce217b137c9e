#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "refinement/refinement_pair.h"

class TProc;

// The inks of a process that bring a colour nearer to what it shall become. It is made once; then any number
// of threads may search for a colour each.
class InkSearch {
 public:
  // `cmykTolerance` is what cyan, magenta, yellow and black may miss before others join, where these may.
  InkSearch(TProc& process, RefinementRules rules, double cmykTolerance);

  // What the press prints of device values; nothing when that can't be told.
  using Prediction = std::function<std::optional<LabColour>(std::span<const double> device)>;
  struct Colour {
    const TRefinementPair& pair;
    LabColour aim;
    const Prediction& print;
  };
  struct Found {
    std::vector<double> device;
    double missed = 0, before = 0;  // of the aim; before by the inks that the search began with
    // How much farther off images get where they go over from those inks to these.
    double lost = 0;

    bool GainsNothing() const;
  };
  // From device values near the colour. Black stays as it is there, unless the others can't do without it.
  std::optional<Found> Find(const Colour& colour, std::span<const double> start) const;

 private:
  // Inks that vary together, black last.
  struct Group {
    std::vector<int> inks;
    bool hasBlack = false;
  };
  enum class MayPrint { all, cmyk };
  Group MakeGroup(std::span<const int> codes, MayPrint which) const;
  std::vector<Group> GetGroups(std::span<const double> device, MayPrint which) const;

  std::optional<Found> FindOf(MayPrint which, const Colour& colour, std::span<const double> start) const;
  static std::optional<Found> FindOf(const Group& group, const Colour& colour, std::span<const double> start);

  const RefinementRules rules_;
  const double cmykTolerance_;
  int black_;
  // Of more than four inks: which ones the process prints together, and those of each section of a chart.
  std::vector<std::vector<int>> inkOrder_, sections_;
};
