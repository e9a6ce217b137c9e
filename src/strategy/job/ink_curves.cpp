#include <algorithm>
#include <cmath>

#include "devicelink/tproc_link.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/lin_interp.h"
#include "strategy/job/ink_converter.h"

// Curves that inks of a job go through before they are converted.

using Lab = std::array<double, 3>;

namespace {

lin_interp_double Identity() {
  lin_interp_double curve;
  curve.insert(0, 0);
  curve.insert(1, 1);
  return curve;
}

// Of a curve between device values.
ByteTable ToBytes(const lin_interp_double& curve) {
  ByteTable table;
  for (int byte = 0; byte < 256; ++byte)
    table[byte] = static_cast<std::uint8_t>(std::lround(255 - 255 * *curve.inter((255 - byte) / 255.0)));
  return table;
}

// What an ink measured in print looks like at a device value.
class MeasuredTints {
 public:
  MeasuredTints(const TInk& ink, const TRealInk& measured)
      : measured_(measured),
        dotGain_(ink.GetRealPit()),
        eyes_(*ink.GetLibrary()->GetDefaultIlluminant(), *ink.GetLibrary()->GetDefaultObserver()) {
    eyes_.GetXYZWhite(white_);
  }

  Lab At(double device) const {
    Lab lab;
    eyes_.GetXYZ(measured_.GetSpectrumAtTint(device, dotGain_.get()), lab);
    TLabSpace(white_).XYZToLab(lab, lab);
    return lab;
  }

 private:
  const TRealInk& measured_;
  const std::shared_ptr<const TPit> dotGain_;
  const TIlluminantAndObserver eyes_;
  std::array<double, 3> white_;
};

// How far the colour lies on the way between two others, from 0 to 1. Nothing when these are alike.
std::optional<double> ShareBetween(const Lab& from, const Lab& to, const Lab& colour) {
  double along = 0, whole = 0;
  for (std::size_t i = 0; i < colour.size(); ++i) {
    along += (colour[i] - from[i]) * (to[i] - from[i]);
    whole += (to[i] - from[i]) * (to[i] - from[i]);
  }
  if (whole == 0) return std::nullopt;
  return std::clamp(along / whole, 0.0, 1.0);
}

}  // namespace

std::optional<ByteTable> InkConverter::MakeSpotLinearizationCurve(std::span<const double> solid) {
  constexpr int kSteps = 100;
  const auto destination = LoadDstProc();
  if (!destination) return std::nullopt;
  std::vector<double> tints;
  for (int step = 0; step <= kSteps; ++step)
    for (std::size_t ink = 0; ink < static_cast<std::size_t>(destination->GetNrInks()); ++ink)
      tints.push_back(ink < solid.size() ? 1 - solid[ink] * step / kSteps : 1);
  std::vector<double> labs(3 * (kSteps + 1));
  if (destination->ToLab(
          tints, labs,
          {.intent = GetIntent(), .illuminant = GetLibrary()->GetIlluminant(settings_.illuminant)}) != 0)
    return std::nullopt;

  const auto labOf = [&](int step) { return std::span(labs).subspan(3 * step).first<3>(); };
  lin_interp_double toneValues;  // over device values, from 1 for the solid to 0
  for (int step = 0; step <= kSteps; ++step)
    toneValues.insert(1 - static_cast<double>(step) / kSteps,
                      1 - TLabSpace::CalcSCTV(labOf(step), labOf(0), labOf(kSteps)));
  const lin_interp_double curve = toneValues.invert();
  return ToBytes(curve.num() > 1 ? curve : Identity());  // it may print nothing that can be seen
}

std::optional<ByteTable> InkConverter::MakeOptimizedInkCurve(const TInk& ink, const TProcLink& link) {
  const auto measured = ink.GetRealInk();
  if (!measured) return std::nullopt;
  lin_interp_double curve = Identity();
  const double cells = link.GetTableResolution() - 1;
  if (cells < 1) return ToBytes(curve);  // no table to make up for

  for (int node = 1; node < cells; ++node) curve.insert(node / cells, node / cells);
  constexpr double kHalfByte = 0.5 / 255;
  const MeasuredTints tints(ink, *measured);
  double last = 0;
  for (const TRealInk::Tint& tint : measured->GetTints()) {
    const double place = tint.fraction * cells, node = std::floor(place);
    if (std::abs(place - std::round(place)) / cells < kHalfByte) continue;
    const auto share =
        ShareBetween(tints.At(node / cells), tints.At((node + 1) / cells), tints.At(tint.fraction));
    if (!share) continue;
    last = std::max(last, (node + *share) / cells);
    curve.insert(tint.fraction, last);
  }
  return ToBytes(curve);
}
