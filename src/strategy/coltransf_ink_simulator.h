#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "ink/tink.h"
#include "strategy/job/ink_converter.h"

// Tells which colour an ink of a job is to have in the end: after the mappings and modifications of a
// converter, printed by its source on the substrate, in its light. It is relative to the ink's paper, unless
// the strategy matches solids or absolute colours. Each colour is calculated once, until an ink or a process
// changes.
class TColTransfInkSimulator {
 public:
  explicit TColTransfInkSimulator(InkConverter& converter) : converter_(converter) {}

  // Nothing when a step fails; without a source process that stays so.
  using Lab = std::array<double, 3>;
  std::optional<Lab> GetReferenceLab(const InkHandle& ink, InkConverter::Mappings mappings);

  // Also for inks that are mapped to this one.
  void InvalidateInk(const TQor::InkInfo& ink);
  void Reset();

 private:
  bool Prepare();
  // Of an ink after the mappings.
  std::optional<Lab> Simulate(const InkHandle& ink);
  InkHandle Print(InkHandle ink);
  InkHandle ApplyAdjustedTarget(const InkHandle& ink);

  InkConverter& converter_;
  int changeNumber_ = -1;                              // of the library that the rest was made in
  bool hasFailed_ = false;                             // to load the source process
  std::shared_ptr<TProc> source_, sourceOnSubstrate_;  // the same without a substrate
  const TIlluminant* illuminant_ = nullptr;
  struct Simulation {
    InkHandle ofJob;
    TQor::InkInfo printed;  // after the mappings
    std::optional<Lab> lab;
  };
  std::map<std::pair<TQor::InkInfo, InkConverter::Mappings>, Simulation> simulations_;
};

// Whether the ink was measured on the paper of a process, or on one that counts as alike for the strategy.
bool IsOnPaperOf(TProc& process, const TInk& ink, const InkConverter& converter);
