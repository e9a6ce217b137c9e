#pragma once

#include <memory>
#include <span>

class TCgats;
class TLibrary;
class TOneMeasurement;
class TProc;

// Colours before they are printed, from a measured chart of single inks. Threads may share it.
class TInkLimitColorPredictor {
 public:
  // Null for a chart without spectra, and one that lacks the tints of an ink.
  static std::shared_ptr<const TInkLimitColorPredictor> Make(const std::shared_ptr<TLibrary>& library,
                                                             const TCgats& chart);

  // Percent of each ink, in the order of the chart. Null for too few.
  std::shared_ptr<TOneMeasurement> Predict(std::span<const double> percents) const;

 private:
  explicit TInkLimitColorPredictor(std::shared_ptr<TProc> press) : press_(std::move(press)) {}

  const std::shared_ptr<TProc> press_;  // on no list of the library
};
