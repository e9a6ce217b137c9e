#pragma once

#include <memory>
#include <string>
#include <vector>

#include "inklimit/tinklimit.h"
#include "library/tqorobj.h"

namespace TQor {
class CloudState;
}  // namespace TQor

// An ink limitation of a library, as its file was when it was read. Any thread may ask it.
class TInkLimitation : public TQorObj {
 public:
  using Step = TInkLimit::Step;
  using Chart = TInkLimit::Chart;
  enum class Area { write, read };

  TInkLimitation(std::shared_ptr<const TInkLimit> inkLimit, std::string name, Area area)
      : TQorObj(inkLimit->GetLibrary()),
        inkLimit_(std::move(inkLimit)),
        name_(std::move(name)),
        area_(area) {}

  const std::string& GetName() const { return name_; }

  // ---- what describes it ----
  // First step: percent of each ink that prints. Others as TInkLimit tells. Empty before their step.
  std::vector<double> GetStepValues(Step step) const;
  // The chart to print, unless there are several or none.
  Chart GetStepCgats(Step step) const;
  // The same patches with the inks that are let through. Null before the first step.
  Chart ConvertCgats(const TCgats& chart) const;
  // Percent. What is let through may be more than what was asked for: even tones come after the total.
  TQor::InkSet GetInkSet() const { return inkLimit_->GetActualInkSetNumber(); }
  int GetDesiredTotalInkLimit() const;
  double GetActualTotalInkLimit() const;
  double GetWhiteInkLimit() const { return inkLimit_->GetValueForWhite(); }
  bool HasSecondariesInkLimit() const;
  double GetSecondariesInkLimit() const;

  // Whether it is a copy of a shared colour object.
  TQor::CloudState& GetCloudState() const;

 private:
  const std::shared_ptr<const TInkLimit> inkLimit_;
  const std::string name_;
  const Area area_;
};
