#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "tqor/rendering.h"

class TProc;
class TProcLinkGCRPar;
class TProcICCDev;

inline constexpr int kMostInksOfProfile = 4;

// What an ICC profile of a process is computed from.
struct ICCProfileRequest {
  std::shared_ptr<TProc> source;
  // Whose name and content the profile tells, where the source was made from another process; else null.
  std::shared_ptr<TProc> origin{};
  // The inks of the profile, by their number in the source. Empty: its first ones, at most four.
  std::vector<int> inkOrder{};
  // For each ink of the profile the name of a dot-gain curve: one that the profile simulates, and one that
  // corrects the inks it finds. Empty names, and ends of the lists that are missing, stand for none.
  std::vector<std::string> dotGainCurves{}, refinementCurves{};
  TQor::GamutMapping gamutMapping{};
  TQor::Resolution resolution{};
  std::shared_ptr<const TProcLinkGCRPar> gcr{};  // null: no black of its own
  // Is told the percentage now and then; true stops the work.
  std::function<bool(float percent)> progress{};
};

// The best, and one that is only good for a first look.
inline constexpr TQor::Resolution kFinestProfile{2}, kSmallestProfile{-1};

// A loose process over a new profile, called like the source. Null, with a message, when there can be none,
// and when the work was stopped.
std::shared_ptr<TProcICCDev> MakeICCDevProc(const ICCProfileRequest& request);
