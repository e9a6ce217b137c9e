/*
 * Makes byte tables that change how much of an ink goes into a conversion. One evens out the tones
 * of a spot ink between paper and solid, the other makes up for the difference between what a link
 * calculates and what its images print. Both build a curve over device values, where 1 is bare
 * paper and 0 the solid, and turn it into bytes at the end, where 0 is no ink and 255 the solid. A
 * step that fails gives no table, while a curve with nothing to correct comes out as the identity.
 */
#include <algorithm>
#include <cmath>
#include <ranges>

#include "devicelink/tproc_link.h"
#include "library/tlibrary.h"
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
  // Bytes and device values run against each other, so both sides are flipped: byte 51 asks the
  // curve for 0.8, and an answer of 0.6 becomes 255 - 153 = 102.
  for (int byte = 0; byte < 256; ++byte)
    table[byte] = static_cast<std::uint8_t>(std::lround(255 - 255 * *curve.inter((255 - byte) / 255.0)));
  return table;
}

double Distance(const Lab& a, const Lab& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

// What the images of a link print of one ink of its source, by the bytes of that ink. Empty when they fail.
std::vector<Lab> PrintTints(TProcLink& link, int channel) {
  constexpr std::size_t kTints = 256;
  TProc& press = *link.GetProcLinkPar().destination;
  const std::size_t inks = link.GetProcLinkPar().source->GetNrInks(), printedInks = press.GetNrInks();
  std::vector<std::uint8_t> page(inks * kTints), printed(printedInks * kTints);
  // Pixel n has n in the plane of the channel and 0 in the others, so that the colours can be
  // looked up by byte later.
  for (std::size_t byte = 0; byte < kTints; ++byte)
    page[byte * inks + channel] = static_cast<std::uint8_t>(byte);
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  for (std::size_t ink = 0; ink < inks; ++ink) in.push_back(&page[ink]);
  for (std::size_t ink = 0; ink < printedInks; ++ink) out.push_back(&printed[ink]);
  const auto inStep = static_cast<std::ptrdiff_t>(inks), outStep = static_cast<std::ptrdiff_t>(printedInks);
  const auto images = link.GetConverter();
  if (!images ||
      images->Convert({.in = in, .inStep = inStep, .out = out, .outStep = outStep, .count = kTints}) != 0)
    return {};
  std::vector<double> device;
  for (const std::uint8_t byte : printed) device.push_back(1 - byte / 255.0);
  std::vector<Lab> labs(kTints);
  return press.ToLab(device, {labs.front().data(), 3 * kTints}, {}) == 0 ? labs : std::vector<Lab>();
}

}  // namespace

std::optional<ByteTable> InkConverter::MakeSpotLinearizationCurve(std::span<const double> solid) {
  constexpr int kSteps = 100;
  const auto destination = LoadDstProc();
  if (!destination) return std::nullopt;
  std::vector<double> tints;
  // The solid comes as amounts of ink, not as device values: 0.8 at step 50 becomes 1 - 0.4 = 0.6.
  // Inks past the end of `solid` stay at 1, which is unprinted.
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
  // Inverting turns "what tone does this value show" into "what value shows this tone". If 0.5
  // already looks like 0.3, a wanted 0.3 is printed with 0.5, thus with less ink.
  const lin_interp_double curve = toneValues.invert();
  return ToBytes(curve.num() > 1 ? curve : Identity());  // it may print nothing that can be seen
}

std::optional<ByteTable> InkConverter::MakeOptimizedInkCurve(const TInk& ink, TProcLink& link, int channel) {
  constexpr double kSame = 0.3;  // as far as bytes tell colours
  const auto measured = ink.GetRealInk();
  if (!measured) return std::nullopt;
  lin_interp_double curve = Identity();
  const int cells = link.GetTableResolution() - 1;
  if (cells < 1) return ToBytes(curve);  // no table to make up for
  const std::vector<Lab> printed = PrintTints(link, channel);
  if (printed.empty()) return std::nullopt;

  // Points on the identity at each node keep a correction within its own cell of the table;
  // without them it would bend the curve as far as the next tint.
  for (int node = 1; node < cells; ++node)
    curve.insert(static_cast<double>(node) / cells, static_cast<double>(node) / cells);
  TProc& press = *link.GetProcLinkPar().destination;
  std::vector<double> source(link.GetProcLinkPar().source->GetNrInks(), 1.0), device(press.GetNrInks());
  double last = 0;
  for (const TRealInk::Tint& tint : measured->GetTints()) {
    source[channel] = tint.fraction;
    Lab wanted;
    if (link.CalculateSamples(source, device) != 0 || press.ToLab(device, wanted, {}) != 0)
      return std::nullopt;
    const auto missed = [&](int byte) { return Distance(printed[byte], wanted); };
    const int asked = static_cast<int>(std::lround(255 * (1 - tint.fraction)));
    if (missed(asked) < kSame) continue;
    // Between the points of the table around it.
    const double node = std::floor(tint.fraction * cells);
    // With 16 cells, a tint of 0.3 lies between nodes 4 and 5, so bytes 176 to 191 are tried. A
    // tint of 1 sits on the last node, where `from` falls below 0 and has to be held.
    const int from = static_cast<int>(std::ceil(255 * (1 - (node + 1) / cells))),
              to = static_cast<int>(std::floor(255 * (1 - node / cells)));
    const auto bytes = std::views::iota(std::max(from, 0), std::min(to, 255) + 1);
    // Holding the largest value so far keeps the curve from turning back, provided that the tints
    // go from the solid to the paper. Among equally near bytes, the lowest one wins.
    last = std::max(last, 1 - *std::ranges::min_element(bytes, {}, missed) / 255.0);
    curve.insert(tint.fraction, last);
  }
  return ToBytes(curve);
}
