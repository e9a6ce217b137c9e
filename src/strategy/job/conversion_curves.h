#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "ink/tink.h"
#include "platform/curves/tonecurve.h"
#include "tqor/inkinfo.h"

class InkConverter;
class TProcLink;

// What the curve of one ink of a job depends on.
struct CurveInput {
  InkHandle mapped;
  // The ink among spot inks, as the link knows it that converts them, and its number there; null for other
  // inks. Single colours need no link.
  InkHandle spotInk{};
  std::shared_ptr<TProcLink> link{};
  int channel = -1;
  // Percent of ink in each channel, of a solid that no link finds. Empty for other inks.
  std::vector<double> opaqueSolid{};
  // Light tints may need more ink: the first one above none gets `cutoff`, and from `lightest` on all get
  // what they ask for. Device values.
  struct Bump {
    double cutoff = 1, lightest = 1;
  } bump{};
};

// All that happens to the samples of each ink before they are converted, in one table; none at all when
// nothing does. Nothing, with the strategy's error set, when a curve is missing.
std::optional<std::vector<ByteTable>> MakeInputCurves(InkConverter& converter,
                                                      std::span<const CurveInput> inputs);

// The tuning curves of the output channels, in the same way.
std::optional<std::vector<ByteTable>> MakeOutputCurves(InkConverter& converter,
                                                       std::span<const TQor::InkInfo> channels);
