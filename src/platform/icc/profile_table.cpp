/*
 * Turns amounts of many inks into Lab by interpolating in a copy of a profile's table. Read takes
 * the table and its curves out of Little CMS's pipeline once; afterwards neither the profile nor
 * the library is needed. For each colour, ToLab lets FindCorners choose the points around it with
 * their shares, sums them, and applies the last curves and the scale of each axis.
 */
#include "platform/icc/profile_table.h"

#include <lcms2_plugin.h>

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr int kColour = 3, kFewInks = 4;
// The last inks are interpolated together, between the corners that are met when they are taken by falling
// share. The others follow one by one.
constexpr int kTogether = 3, kMostOneByOne = MAX_INPUT_DIMENSIONS - kTogether;

constexpr float kWhole = 0xFFFF;

std::vector<std::vector<float>> ReadCurves(const cmsStage* stage) {
  const auto& data = *static_cast<const _cmsStageToneCurvesData*>(cmsStageData(stage));
  std::vector<std::vector<float>> curves;
  for (const cmsToneCurve* const curve : std::span(data.TheCurves, data.nCurves)) {
    const auto* const values = cmsGetToneCurveEstimatedTable(curve);
    std::vector<float>& read = curves.emplace_back();
    for (const auto value : std::span(values, cmsGetToneCurveEstimatedTableEntries(curve)))
      read.push_back(static_cast<float>(value) / kWhole);
  }
  return curves;
}

}  // namespace

std::unique_ptr<const ProfileTable> ProfileTable::Read(void* profile, int intent) {
  // Little CMS prefers a DToB table of the intent to the AToB one, so a copy of the latter would
  // give other colours.
  if (cmsGetPCS(profile) != cmsSigLabData || cmsIsTag(profile, cmsTagSignature(cmsSigDToB0Tag + intent)))
    return nullptr;
  auto tag = cmsTagSignature(cmsSigAToB0Tag + intent);
  if (!cmsIsTag(profile, tag)) tag = cmsSigAToB0Tag;
  const auto* const pipeline = static_cast<const cmsPipeline*>(cmsReadTag(profile, tag));
  if (!pipeline || cmsPipelineInputChannels(pipeline) <= kFewInks) return nullptr;

  const _cmsStageCLutData* table = nullptr;
  std::vector<Curve> ofInks, ofColour;
  // Only curves, table, curves pass, and either set of curves may be absent. A second set on one
  // side, a second table or a matrix gives null.
  for (const cmsStage* stage = cmsPipelineGetPtrToFirstStage(pipeline); stage; stage = cmsStageNext(stage)) {
    std::vector<Curve>& curves = table ? ofColour : ofInks;
    if (cmsStageType(stage) == cmsSigCurveSetElemType && curves.empty())
      curves = ReadCurves(stage);
    else if (cmsStageType(stage) == cmsSigCLutElemType && !table)
      table = static_cast<const _cmsStageCLutData*>(cmsStageData(stage));
    else
      return nullptr;
  }
  if (!table || table->HasFloatValues || table->Params->nOutputs != kColour) return nullptr;

  std::unique_ptr<ProfileTable> read(new ProfileTable);
  const cmsInterpParams& grid = *table->Params;
  read->inks_.resize(grid.nInputs);
  for (std::size_t i = 0; i < read->inks_.size(); ++i) {
    Ink& ink = read->inks_[i];
    // The library lists its strides from the last input to the first and counts numbers, not
    // points. Five inks of 3 points each have 3, 9, 27, 81, 243, so the first ink gets step 81 and
    // the last 1.
    ink.step = grid.opta[grid.nInputs - 1 - i] / kColour;
    ink.last = static_cast<int>(grid.Domain[i]);
    if (!ofInks.empty()) ink.curve = std::move(ofInks[i]);
  }
  read->curves_ = std::move(ofColour);
  read->points_.resize(table->nEntries / kColour);
  for (std::size_t i = 0; i < read->points_.size(); ++i)
    for (int c = 0; c < kColour; ++c)
      read->points_[i].values[c] = static_cast<float>(table->Tab.T[kColour * i + c]) / kWhole;

  // Older tables of 16 bits have their white, and the zeros of a and b, at whole bytes.
  cmsUInt32Number type = 0;
  cmsReadRawTag(profile, tag, &type, sizeof type);
  const bool isOfBytes = _cmsAdjustEndianess32(type) == cmsSigLut16Type;
  // The zero of a and b is 0x8000 in the 16-bit type, and 0x8000 / 256 is 128. Elsewhere it is
  // 0x8080, and 0x8080 / 0xFFFF * 255 is 128 too.
  const double toBytes = isOfBytes ? kWhole / 256.0 : 255;
  read->axes_[0] = {isOfBytes ? 100 * kWhole / 0xFF00 : 100.0, 0};
  read->axes_[1] = read->axes_[2] = {toBytes, 128};
  return read;
}

// Linear between two entries; fewer than two leave the value as it is. The value must not be
// negative. With five entries 0.3 falls at place 1.2, a fifth of the way from entry 1 to entry 2.
float ProfileTable::Follow(const Curve& curve, float value) {
  if (curve.size() < 2) return value;
  const float place = value * static_cast<float>(curve.size() - 1);
  const std::size_t first = std::min(static_cast<std::size_t>(place), curve.size() - 2);
  return curve[first] + (place - static_cast<float>(first)) * (curve[first + 1] - curve[first]);
}

std::size_t ProfileTable::FindCorners(std::span<const double> device, std::span<Corner> corners) const {
  std::uint32_t first = 0;
  // How far an ink is on the way to its next point.
  const auto place = [&](std::size_t i) {
    const Ink& ink = inks_[i];
    const float amount = std::clamp(static_cast<float>(1 - device[i]), 0.0f, 1.0f),
                way = Follow(ink.curve, amount) * static_cast<float>(ink.last);
    const int point = std::min(static_cast<int>(way), ink.last);
    // Must run once for each ink, as it adds to the shared start. With 5 points and a device value
    // of 0.35, way is 2.6: the start moves 2 steps and 0.6 is returned. A solid has no next point,
    // so its share is 0.
    first += static_cast<std::uint32_t>(point) * ink.step;
    return point == ink.last ? 0 : way - static_cast<float>(point);
  };

  corners[0] = {0, 1};
  std::size_t count = 1;
  const std::size_t oneByOne = inks_.size() - kTogether;
  for (std::size_t i = 0; i < oneByOne; ++i) {
    const float share = place(i);
    if (share == 0) continue;
    // Doubles the corners. The new one is written before the old share shrinks, since it needs
    // that share: inks at 0.25 and then 0.5 give 0.375, 0.125, 0.375, 0.125.
    for (std::size_t k = 0; k < count; ++k) {
      corners[count + k] = {corners[k].point + inks_[i].step, corners[k].share * share};
      corners[k].share *= 1 - share;
    }
    count *= 2;
  }

  std::array<Corner, kTogether> steps;
  for (std::size_t i = 0; i < kTogether; ++i)
    steps[i].share = place(oneByOne + i), steps[i].point = inks_[oneByOne + i].step;
  const auto order = [&](int a, int b) {
    if (steps[a].share < steps[b].share) std::swap(steps[a], steps[b]);
  };
  order(0, 1), order(1, 2), order(0, 1);
  // Behind the others, since it changes them.
  const std::size_t cells = count;
  std::uint32_t way = first;
  // Shares of 0.7, 0.4 and 0.1 give 0.3, 0.3 and 0.1 along the way and leave 0.3 for the start.
  // Between equal shares lies a corner without a share: it is left out, but way still moves on.
  for (std::size_t i = 0; i < kTogether && steps[i].share > 0; ++i) {
    way += steps[i].point;
    const float share = steps[i].share - (i + 1 < kTogether ? steps[i + 1].share : 0);
    for (std::size_t k = 0; share > 0 && k < cells; ++k)
      corners[count++] = {corners[k].point + way, corners[k].share * share};
  }
  for (Corner& corner : corners.first(cells))
    corner = {corner.point + first, corner.share * (1 - steps[0].share)};
  return count;
}

void ProfileTable::ToLab(std::span<const double> device, ColorOut lab) const {
  std::array<Corner, (kTogether + 1) << kMostOneByOne> corners;
  const std::size_t count = FindCorners(device, corners);
  float sums[4] = {};
  for (const Corner& corner : std::span(corners).first(count)) {
    const Point& point = points_[corner.point];
    for (int c = 0; c < 4; ++c) sums[c] += corner.share * point.values[c];
  }
  for (int c = 0; c < kColour; ++c) {
    // Rounding can bring a sum just above 1, where Follow would go on beyond the last entry.
    const float value = curves_.empty() ? sums[c] : Follow(curves_[c], std::min(sums[c], 1.0f));
    lab[c] = axes_[c].scale * value - axes_[c].zero;
  }
}
