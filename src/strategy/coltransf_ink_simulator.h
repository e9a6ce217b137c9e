#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "ink/tink.h"
#include "strategy/tcoltransf.h"

// Tells which colour an ink of a job is to have in the end: after the mappings and modifications of a
// strategy, printed by its source on the substrate, in its light. Each colour is calculated once.
class TColTransfInkSimulator {
 public:
  explicit TColTransfInkSimulator(TColTransf& strategy) : strategy_(strategy) {}

  // Nothing when a step fails; without a source process that stays so.
  using Lab = std::array<double, 3>;
  std::optional<Lab> GetReferenceLab(const InkHandle& ink, TColTransf::Mappings mappings);
  // Whether it lacks a source process.
  bool HasFailed() const { return hasFailed_; }

  void InvalidateInk(const TQor::InkInfo& ink);
  void Reset();

 private:
  bool Prepare();
  InkHandle Simulate(const InkHandle& ink, TColTransf::Mappings mappings);

  TColTransf& strategy_;
  bool hasFailed_ = false;
  std::shared_ptr<TProc> source_, sourceOnSubstrate_;
  InkHandle substrate_;
  const TIlluminant* illuminant_ = nullptr;
  std::map<std::pair<TQor::InkInfo, TColTransf::Mappings>, std::optional<Lab>> labs_;
};
