#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/curves/tonecurve.h"
#include "tqor/colour.h"
#include "tqor/rendering.h"

// What was decided for a colour in one round of printing and measuring. Stored in files by number.
enum class RefinementAction : std::int32_t {
  Eclipsed = -6,  // another colour decides what this one prints
  AlreadyRefined = -5,
  None = -4,
  FirstMeasurement = -3,
  BadRefinement = -2,  // the correction would not get closer
  OutOfGamut = -1,
  OnTarget = 0,
  RefinedChroma = 1,
  RefinedLightness = 2,
  Refined = 3,
  Reverted = 4,
  OvershootCorrected = 5,  // only in stored refinements
  LinkCorrected = 6,
  Kept = 7,
  GridChart = 8,    // its neighbours are printed
  NothingLeft = 9,  // the correction is smaller than a byte, or than what shows
  HeldBack = 10,    // the host paused this colour
};

using LabColour = std::array<double, 3>;

enum class Rounding { nearest, down };

// How all colours of a refinement are judged, and which inks may change.
struct RefinementRules {
  TQor::DifferenceFunction difference{};
  TQor::RenderingIntent intent = TQor::RenderingIntent::Absolute;  // of what is measured
  double tolerance = 0;
  std::vector<bool> inkMask{};  // empty: all inks
  TQor::CmykPolicy cmykPolicy{};
  std::array<int, 4> cmyk{0, 1, 2, 3};  // the channels of cyan, magenta, yellow and black
  Rounding rounding = Rounding::down;   // of the bytes that are printed
  // A press leaves paper without ink, whose white changes from lot to lot, and solid black solid.
  bool isPress = false;
  int black = -1;  // its channel; -1 for none

  bool MayVary(int ink) const { return ink >= std::ssize(inkMask) || inkMask[ink]; }
  bool IsExtraInk(int ink) const { return std::ranges::find(cmyk, ink) == cmyk.end(); }
  // Whether no correction changes what is printed.
  bool IsKept(std::span<const std::uint8_t> inks) const {
    const auto unused = std::ranges::count(inks, 0);
    const bool isSolidBlack = black >= 0 && inks[black] == 255 && unused + 1 == std::ssize(inks);
    return isPress && (isSolidBlack || unused == std::ssize(inks));
  }
};

// The neighbours of a colour that are printed in its place, and what was measured of them.
struct RefinementGrid {
  std::vector<std::vector<double>> points;
  std::vector<std::optional<LabColour>> labs;  // one for each point
  int prediction = -1;                         // the point that stands for the colour itself; -1 for none
  int selected = -1;                           // the best one, once they are measured
  RefinementAction decided = RefinementAction::None;  // before it was to be printed
};

struct RefinementRound {
  std::vector<double> device{};  // what is printed: 1.0 for no ink. Empty while a grid has no selected point
  LabColour aim{};               // what the process says that this gives
  RefinementAction action = RefinementAction::None;
  std::optional<LabColour> measured{};
  double missed = INFINITY;  // by the measurement, squared
  bool isWithinTolerance = false;
  std::optional<RefinementGrid> grid{};

  RefinementAction GetDecision() const { return grid ? grid->decided : action; }
};

// One colour of a refinement: what the host asks for, what is printed for it, and how that came about, round
// by round. The last round is what is printed next, or has just been printed. Of a long history the first,
// the best and the last four rounds are kept.
//
// Functions that answer an int answer 0, -1 when a measurement or a grid is missing, and -2 when the last
// round is within tolerance. Then nothing changes.
class TRefinementPair {
 public:
  static constexpr std::size_t kMostRounds = 128;  // in files of earlier programs

  // Input and output as device values; the first round prints the output.
  TRefinementPair(std::vector<std::uint8_t> input, std::vector<std::uint8_t> output, const LabColour& target,
                  RefinementRound first);
  // As it was stored, with one round at least, and others that were forgotten.
  TRefinementPair(std::vector<std::uint8_t> input, std::vector<std::uint8_t> output, const LabColour& target,
                  std::vector<RefinementRound> rounds, int forgotten = 0);

  int GetNrChannels() const { return static_cast<int>(input_.size()); }
  // Bytes, 0 for no ink and 255 for solid.
  const std::vector<std::uint8_t>& GetInput() const { return input_; }
  const std::vector<std::uint8_t>& GetOutput() const { return output_; }
  // For a job that may not use some inks: the last print that did without them, or the input.
  std::vector<std::uint8_t> GetOutputWithout(std::span<const int> inks) const;
  const LabColour& GetTarget() const { return target_; }
  // What a spot colour shall become, where the inks don't reach it: it is judged against this.
  const std::optional<LabColour>& GetIdeal() const { return ideal_; }
  void SetIdeal(const LabColour& lab) { ideal_ = lab; }
  const LabColour& GetReference() const { return ideal_ ? *ideal_ : target_; }
  const std::optional<LabColour>& GetInputValuesMeasured() const { return inputValuesMeasured_; }
  void SetInputValuesMeasured(const LabColour& lab) { inputValuesMeasured_ = lab; }

  const std::vector<RefinementRound>& GetRounds() const { return rounds_; }  // one at least
  const RefinementRound& GetLast() const { return rounds_.back(); }
  // By its measurement; the first one before there is any.
  const RefinementRound& GetBestRound() const {
    return *std::ranges::min_element(rounds_, {}, &RefinementRound::missed);
  }
  int GetForgottenRounds() const { return forgotten_; }
  int CountRounds() const { return forgotten_ + static_cast<int>(rounds_.size()); }  // with those
  RefinementAction GetAction() const { return GetLast().action; }
  // By its last measurement.
  bool IsOnTarget() const { return GetLast().isWithinTolerance || GetAction() == RefinementAction::OnTarget; }
  // Null when nothing was measured.
  const LabColour* GetLastMeasurement() const;
  // The smallest difference of a measurement from the reference; 0 without one.
  double GetBestDeltaE(TQor::DifferenceFunction difference) const;
  bool UsesExtraInks(const RefinementRules& rules) const;  // any but cyan, magenta, yellow and black

  // ---- a round ends ----
  int SetMeasurement(const LabColour& lab, const RefinementRules& rules);
  // The print can be measured again.
  void TakeBackMeasurement();
  void ForgetLastMeasurement();  // which was misread, of whatever round
  // Whether each measurement is within tolerance, after it was read or the rules have changed.
  void JudgeMeasurements(const RefinementRules& rules);
  int AddIteration(RefinementAction action);  // the same is printed again
  int AddIterationWithValues(std::vector<double> device, const LabColour& aim, RefinementAction action,
                             const RefinementRules& rules);
  int KeepInput();  // what the host asks for is printed as it is
  int RevertTo(const RefinementRound& printed, const RefinementRules& rules);
  int RevertToPrevious(const RefinementRules& rules);  // to the best print that was measured
  // The colour waits with what is to be printed next. What is still printed as at first has its measurement.
  int UseInputMeasurement(const RefinementRules& rules);
  // Each colour of the last print is decided as soon as it is measured, so that hosts can show it, and once
  // more with all others: for that the first decision is taken back.
  void DecideForNow(TRefinementPair decided);
  bool IsDecidedForNow() const { return !undecided_.empty(); }
  void TakeBackDecision();
  // What is printed next, since other colours have their part in it.
  void SetPrinted(std::span<const std::uint8_t> bytes);
  int SetEclipsedOutput(std::span<const std::uint8_t> bytes);
  // The press has its inks in another order: for each the number that it had before.
  void OrderInks(std::span<const int> before);
  // Tone curves that follow were replaced: for each ink, what gives by the new ones what it gave by the old.
  void ReplaceTones(std::span<const ToneCurve> percents);

  // ---- neighbours are printed: grid_charts.cpp ----
  // The last round becomes a grid chart. `series` tells which inks vary together; empty for up to four inks.
  int GenerateGridChartAround(int wanted, const std::vector<std::vector<int>>& series,
                              const RefinementRules& rules);
  int SetGridChart(const std::vector<std::vector<double>>& inkAmounts);
  int SetGridPointLabs(std::span<const LabColour> labs);
  int SelectGridPoint(int point, const LabColour& aim);

 private:
  int Append(RefinementRound round);
  // Of a chart that isn't measured yet: what it was made around.
  const std::vector<double>& GetNextDevice() const;
  int PrintGrid(std::vector<std::vector<double>> points, int prediction);
  void Judge(RefinementRound& round, const RefinementRules& rules) const;

  std::vector<std::uint8_t> input_;
  std::vector<std::uint8_t> output_;
  LabColour target_;
  std::optional<LabColour> ideal_;
  std::optional<LabColour> inputValuesMeasured_;
  std::vector<RefinementRound> rounds_;
  int forgotten_ = 0;
  std::vector<TRefinementPair> undecided_;  // as it was before it was decided for now; else empty
};

// Ink bytes of device values, and back.
std::vector<std::uint8_t> InkBytes(std::span<const double> device, Rounding rounding = Rounding::nearest);
std::vector<double> DeviceValues(std::span<const std::uint8_t> inks);
