#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "refinement/refinement_pair.h"
#include "tqor/inkset.h"
#include "tqor/refinement.h"

class TCgats;

// The colours of one ink, from the paper to solid in steps of two percent.
using InkRamp = std::array<LabColour, 51>;
constexpr double PercentOfStep(std::size_t step) { return 2.0 * static_cast<double>(step); }

// From a measured chart, with the patches of each ink in any order. Repeated ones are averaged, and others
// left out. Nothing when a step is missing.
std::optional<std::vector<InkRamp>> FindInkRamps(const TCgats& measured, int inks);
// A table of nothing else.
TCgats MakeRampChart(std::span<const InkRamp> ramps);

// How far each step is from the paper, in percent of the farthest.
std::vector<double> MeasureToneCurve(const InkRamp& ramp);

// Tone curves tell the percent to print for each percent from 0 to 100. They come back equal from files.
constexpr std::size_t kCurveValues = 101;

// The Lab difference that a solid may have, since it prints without a screen: measuring alone brings half of
// it.
constexpr double kWorthOfSolid = 2;

// A straight one, up to so many percent.
std::vector<double> MakeEvenCurve(double end = 100);
// With it the ink comes as close as it can to the wanted colours, which are those of 0 to 100 percent. It
// ends with its full colour when that misses the last one by less than the tolerance.
std::vector<double> MatchRamp(const InkRamp& measured, std::span<const LabColour> wanted,
                              double solidTolerance);
// With it equal steps of ink are equally far apart, up to the solid or so many percent below it.
std::vector<double> EqualizeRamp(const InkRamp& measured, double belowSolid);

// What a measured ramp is judged by.
struct RampCheck {
  TQor::InkSetInk ink;
  const InkRamp& wanted;
  const InkRamp* previous;        // of the measurement before; null without one: then the curve counts
  std::span<const double> curve;  // that the measurement led to
  TQor::DifferenceFunction difference;
  double hueTolerance, solidTolerance;
};
TQor::TLinearizationChannelStatus CheckRamp(const InkRamp& measured, const RampCheck& check);
