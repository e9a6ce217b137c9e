/*
 * Measures how even a sampled patch is and whether inks print a wanted colour. Make keeps pointers
 * to the samples in the circle and their average, which IsEven then compares, so the caller's
 * samples must outlive the patch and stay where they are. PrintsColour takes both colours to Lab
 * and compares their difference with a limit; a step that fails makes the answer false.
 */
#include "measured/patch_check.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "ink/tink.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "process/tprocfac.h"

namespace {

using Lab = std::array<double, 3>;
using Sample = SampledPatch::Sample;

// The samples whose centres lie in the circle that the square holds.
std::vector<const Sample*> InCircle(std::span<const Sample> square, int rows) {
  std::vector<const Sample*> inside;
  const double radius = rows / 2.0;
  for (std::size_t i = 0; i < square.size(); ++i) {
    const double x = static_cast<double>(i % rows) + 0.5 - radius;
    const double y = static_cast<double>(i / rows) + 0.5 - radius;
    // With 4 rows the radius is 2. The corner sample has its centre at (-1.5, -1.5), and 4.5 is
    // more than 4, so it is out; its neighbour at (-0.5, -1.5) gives 2.5 and counts. That leaves
    // 12 of 16.
    if (x * x + y * y <= radius * radius) inside.push_back(&square[i]);
  }
  return inside;
}

std::optional<Lab> LabOf(TProcFac& processes, const TSpectrum& colour) {
  const auto ink =
      colour.GetError() ? nullptr : processes.MakeInkFromProcessValues("spec", colour.GetUniformSpectrum());
  return ink ? ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light) : std::nullopt;
}

std::optional<Lab> PrintedBy(TProcFac& processes, const std::vector<InkHandle>& inks, const Sample& amounts) {
  const auto process = processes.MakeProc({.inks = inks, .kInk = inks.size() > 3 ? 3 : 0});
  const TIlluminant* const light = process ? process->ResolveIlluminant(nullptr) : nullptr;
  if (!light) return std::nullopt;
  std::vector<double> device;
  // Amounts have 255 for solid, device values 0: 255 becomes 0, 51 becomes 0.8 and 0 becomes 1.
  for (const int amount : amounts) device.push_back(1 - amount / 255.0);
  Lab lab;
  return process->ToLab(device, lab, {.illuminant = light}) == 0 ? std::optional(lab) : std::nullopt;
}

}  // namespace

std::optional<SampledPatch> SampledPatch::Make(std::span<const Sample> samples, int rows, std::size_t inks) {
  const auto hasAllInks = [=](const Sample& sample) { return sample.size() == inks; };
  // In 64 bits, as the square of a large number of rows would overflow an int.
  const auto count = static_cast<std::int64_t>(rows) * rows;
  if (inks == 0 || rows < 1 || std::cmp_not_equal(samples.size(), count) ||
      !std::ranges::all_of(samples, hasAllInks))
    return std::nullopt;

  SampledPatch patch;
  patch.inside_ = InCircle(samples, rows);
  for (std::size_t ink = 0; ink < inks; ++ink) {
    std::size_t sum = 0;
    for (const Sample* sample : patch.inside_) sum += (*sample)[ink];
    // Never divides by zero, since even a single row has its centre in the circle. The fraction is
    // dropped: 10 and 11 average to 10.
    patch.average_.push_back(static_cast<std::uint8_t>(sum / patch.inside_.size()));
  }
  return patch;
}

bool SampledPatch::IsEven(int maxDeviation) const {
  const auto isNear = [=](int value, int average) { return std::abs(value - average) <= maxDeviation; };
  return std::ranges::all_of(
      inside_, [&](const Sample* sample) { return std::ranges::equal(*sample, average_, isNear); });
}

bool PrintsColour(TLibrary& library, const std::vector<InkHandle>& inks, const Sample& amounts,
                  const TSpectrum& colour, double maxDeltaE, TQor::DifferenceFunction difference) {
  const auto processes = library.GetProcFac();
  if (!processes) return false;
  const auto wanted = LabOf(*processes, colour), printed = PrintedBy(*processes, inks, amounts);
  return wanted && printed &&
         std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(*printed, *wanted, difference)) <= maxDeltaE;
}
