#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "refinement/linearisation.h"
#include "tqor/inkset.h"
#include "tqor/refinement.h"

class TCgats;
class TProc;
class TopicText;

// How each ink is brought to its tones, and what that was made from.
struct ToneCorrection {
  std::vector<std::vector<double>> curves{};    // for each ink 101 percentages to print; none: as it is
  std::vector<std::vector<double>> measured{};  // how strong each step was; none for even curves
  std::shared_ptr<const TCgats> ramps{};        // as measured; null when a file lacks them

  void MeasureSteps();  // from the ramps
  bool IsEmpty() const { return curves.empty(); }
  void OrderInks(std::span<const int> before);  // as colours do

  // With these, inks print what the process says of them, and solids stay solid as refined colours do.
  // Nothing unless its chart was measured.
  static std::optional<ToneCorrection> ToProcess(TProc& process, const std::vector<InkRamp>& ramps,
                                                 const RefinementRules& rules);
  // Even curves, or curves of equal steps, that end so many percent below solid.
  enum class Steps { ofInk, ofColour };
  static ToneCorrection ToTargets(std::vector<double> belowSolid, const std::vector<InkRamp>& ramps,
                                  Steps steps);

  // How far the curves are from those that the process asks for by now: the mean in percent of ink. 0 when
  // nothing tells.
  double CompareWith(TProc& process, const RefinementRules& rules) const;

  // Inks are stored by the letters of their set, and by numbers where it has none for them.
  void WriteTo(TopicText& file, TQor::InkSet inkSet) const;
  // Nothing when a curve is missing or damaged.
  static std::optional<ToneCorrection> ReadFrom(const TopicText& file, TQor::InkSet inkSet, int inks);
};

// By what the ramps of a tone correction are judged.
struct ToneCheck {
  TProc& process;
  std::span<const TQor::InkSetInk> inks;  // of the process
  const ToneCorrection* previous;         // of the same inks; null without one
  RefinementRules rules;
  double paperTolerance, hueTolerance, solidTolerance;
};
struct ToneStatus {
  TQor::TLinearizationChannelStatus paper;
  std::vector<TQor::TLinearizationChannelStatus> inks;
};
// Nothing without ramps of these inks.
std::optional<ToneStatus> CheckTones(const ToneCorrection& tones, const ToneCheck& check);
