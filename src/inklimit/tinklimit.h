#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "inklimit/ink_limiter.h"
#include "inklimit/tone_curves.h"
#include "platform/parallel/forks.h"
#include "tqor/inklimit.h"

class TCgats;
class TInkLimitColorPredictor;
class TLibrary;
class TOneMeasurement;
class TProcLink;

// What the file of an ink limitation holds.
struct InkLimitContent {
  using Chart = std::shared_ptr<const TCgats>;  // null for none

  // Limits and curves that are empty are found from the charts, and so is the total before step 3.
  InkLimitValues values;
  std::string referenceProfile{};
  struct Charts {  // as measured
    Chart singleInks{}, tones{};
    std::array<Chart, 5> overprints{};  // of each group of inks
  } charts{};
};

// An ink limitation while a host finds it, step by step: it prints and measures charts, or chooses by eye.
//
// One thread at a time does so. Others may convert meanwhile: what they took from GetLimiter stays as it is.
class TInkLimit {
 public:
  using Step = QorInkLimit::Step;
  using Chart = InkLimitContent::Chart;

  // Null for inks that can't be limited: the first must be cyan, magenta, yellow and black.
  static std::shared_ptr<TInkLimit> Make(std::shared_ptr<TLibrary> library, TQor::InkSet inkSet);
  // Null for content out of range and for charts that don't do. The log tells why, and names the file.
  static std::shared_ptr<TInkLimit> Make(std::shared_ptr<TLibrary> library, const InkLimitContent& content,
                                         std::string_view file);
  // What to store. Raises the version where the file needs it.
  InkLimitContent GetContent();

  // What converts with the steps done so far; null before the first one. From any thread.
  std::shared_ptr<const InkLimiter> GetLimiter() const;

  // Converting, from any thread. Images are encoded as told last; one colour has values between those for no
  // ink and full ink, and may have a white ink. 0, or -1 before the first step.
  int InitConvert(InkLimiter::Encoding encoding);  // -1 when bytes for no ink and full ink are the same
  int Convert(const LinkPixels& pixels) const;
  struct Scale {
    double noInk, fullInk;
  };
  int ConvertSample(const double* in, Scale scaleIn, double* out, Scale scaleOut, int white) const;

  const std::shared_ptr<TLibrary>& GetLibrary() const { return library_; }
  const InkLimitValues& GetValues() const { return values_; }
  int InkCount() const { return inkCount_; }
  // Equal limits, curves within 0.01, and the same measurements.
  bool Equals(const TInkLimit& other) const;

  // Applies the steps done so far between two processes with as many inks, also when others follow. Null,
  // with a message in the log, before the first one and for other processes.
  std::shared_ptr<TProcLink> ToProcLink(std::string_view source, std::string_view destination) const;
  // What percents of the inks will print, as the chart of the first step tells. Null without its spectra.
  std::shared_ptr<TOneMeasurement> GetPredictedColorFromSingleInkLimit(
      std::span<const double> percents) const;

  // ---- the steps: tinklimit_steps.cpp ----
  // 0; anything else for what was refused, and then everything is as before. A step that is set again takes
  // back those behind it, with their charts.
  int SetStep1fromCgats(const TCgats& chart);
  int SetStep1fromVisual(std::span<const double> limits);  // percent of each ink
  int SetStep2fromCgats(const TCgats& chart, SolidBlack solidBlack);
  // Only the first group, of cyan, magenta and yellow, tells the total and completes the step.
  int SetStep3fromCgats(const TCgats& chart, int group);
  int SetStep3fromVisual(std::span<const double> totals);  // percent of all inks, and of two (200)
  // The curves that such a chart would give, one behind the other; nothing for one that is refused.
  std::optional<std::vector<double>> SimulateStep2(const TCgats& chart, SolidBlack solidBlack) const;
  // Measured charts stay, to set the steps behind it once more.
  int Revert(Step step);
  int SetValueForWhite(double percent);
  void SetReferenceProfile(std::string_view name) { referenceProfile_ = name; }

  // ---- what was found ----
  Step GetCurrentStep() const { return values_.step; }
  bool IsComplete() const { return GetCurrentStep() >= Step::TotalInk; }
  int GetVersionNumber() const { return values_.version; }
  double GetValueForWhite() const { return values_.white * 100; }  // percent
  const std::string& GetReferenceProfile() const { return referenceProfile_; }
  // As told to Make, or as the colours of a measured chart tell.
  TQor::InkSet GetInkSetNumber() const { return values_.inkSet; }
  TQor::InkSet GetActualInkSetNumber() const;
  // How much of each ink is cut off, 0 to 1; the curves, one behind the other; or percent of all inks, and of
  // two. Nothing, which the host is told, before the step.
  std::optional<std::vector<double>> GetStepValues(Step step) const;

  // ---- charts ----
  // To print, and to measure or to choose from by eye. Mostly one, which is null when the library lacks it;
  // by eye there may be none or several for the third step.
  enum class ChartFor { instrument, eye };
  std::vector<Chart> GetDevCoord(Step step, int group, ChartFor reader) const;
  // Null when there is none.
  Chart GetMeasuredLab(Step step, int group) const;

  // Whether there are charts to choose totals by eye: known ones, or in the library, too.
  enum class Charts { known, inLibrary };
  static bool IsInkSetSupported(const TLibrary& library, TQor::InkSet inkSet, Charts charts);

 private:
  TInkLimit(std::shared_ptr<TLibrary> library, TQor::InkSet inkSet);

  bool HasDone(Step step) const;  // tells the host when not
  bool Restore(const InkLimitContent& content, std::string_view file);
  // What a step found, unless it is out of range.
  int TakeOver(InkLimitValues values, InkLimitContent::Charts charts);

  const std::shared_ptr<TLibrary> library_;
  const int inkCount_;
  InkLimitValues values_;
  std::string referenceProfile_;
  InkLimitContent::Charts measured_;

  mutable struct {
    Chart chart{};  // that it was made of
    std::shared_ptr<const TInkLimitColorPredictor> predictor{};
  } prediction_;

  mutable TQor::MutexOverForks lock_;  // of what other threads take
  std::shared_ptr<const InkLimiter> limiter_;
  InkLimiter::Encoding encoding_;
};
