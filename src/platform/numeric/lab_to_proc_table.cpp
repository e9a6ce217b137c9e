/*
 * Keeps a regular Lab grid of device values and interpolates in it. FillTable, or SetValues with
 * saved values, has to fill the grid before Interpolate is used. FillTable first collects the
 * entries that must be exact and has Ask fetch them in batches from the caller's function. If an
 * approximate table will do, it then goes through the rows along L and mixes the remaining entries
 * from the exact ones around them. L runs fastest through the entry numbers, then a, then b, and
 * all methods rely on this order.
 */
#include "platform/numeric/lab_to_proc_table.h"

#include <algorithm>
#include <cmath>

namespace {

// How many colours one call of a Lab-to-device function gets: enough to keep all cores busy.
constexpr std::size_t kMostAtOnce = 50'000;

}  // namespace

// The axes go to the entries in reverse, which makes neighbours along L adjacent. A stepL of 2
// gives 65 entries from 0 to 128; a step that doesn't divide the range ends the axis early, as 10
// does at 120.
LabToProcTable::LabToProcTable(int outputs, int stepL, int stepA, int stepB, int reduction)
    : outputs_(outputs),
      reduction_(reduction),
      axes_{Axis{0, stepL, 128 / stepL + 1}, Axis{-128, stepA, 256 / stepA + 1},
            Axis{-128, stepB, 256 / stepB + 1}},
      entries_(std::array{axes_[2].entries, axes_[1].entries, axes_[0].entries}, outputs,
               PagesOfTable::large) {}

std::size_t LabToProcTable::GetNrEntries() const {
  return std::size_t{entries_.GetStep(0)} * axes_[2].entries;
}

std::vector<float> LabToProcTable::GetValues() const {
  std::vector<float> values(GetNrEntries() * outputs_);
  for (std::size_t entry = 0; entry < GetNrEntries(); ++entry)
    entries_.Find(static_cast<std::uint32_t>(entry), std::span(values).subspan(entry * outputs_, outputs_));
  return values;
}

// Expects the order of GetValues, with outputs_ numbers for each entry of the grid; subspan
// doesn't check that there are enough.
void LabToProcTable::SetValues(std::span<const float> values) {
  for (std::size_t entry = 0; entry < GetNrEntries(); ++entry)
    entries_.Set(static_cast<std::uint32_t>(entry), values.subspan(entry * outputs_, outputs_));
}

void LabToProcTable::Interpolate(std::array<const float*, 3> planes, float* out, std::size_t count) const {
  SparsePoints::Colours colours;
  for (std::size_t first = 0; first < count; first += colours.count) {
    colours.count = std::min(count - first, SparsePoints::kColours);
    for (int i = 0; i < 3; ++i) {
      const auto& [start, step, entries] = axes_[i];
      // Places are stored in the reversed axis order of the entries: b, a, L.
      SparsePoints::FindPlaces(planes[i] + first, colours.count, start, step, entries, colours.places[2 - i]);
    }
    // Nothing can be calculated here, so the callback refuses a missing entry.
    entries_.Interpolate(colours, [](std::uint32_t) { return false; });
    entries_.TakePixels(colours, out + first * outputs_);
  }
}

std::array<int, 3> LabToProcTable::IndexOf(std::size_t entry) const {
  const int l = axes_[0].entries, a = axes_[1].entries;
  // With 65 entries along L and 129 along a, entry 8585 is 5 on L; 8585 / 65 = 132 then gives 3 on
  // a and 1 on b.
  return {int(entry % l), int(entry / l % a), int(entry / l / a)};
}

std::vector<LabToProcTable::Range> LabToProcTable::RangesNear(
    const std::vector<std::array<double, 3>>& points, int distance) const {
  // Empty for points far outside the table, and for NaN.
  const auto around = [&](const std::array<double, 3>& point, int i) {
    const double place = (point[i] - axes_[i].start) / axes_[i].step, entries = axes_[i].entries;
    // An L of 51 with step 2 is at place 25.5; a distance of 1 gives entries 25 to 26. The order
    // of the arguments matters for NaN: max then returns its first one, so the range becomes 0 to
    // -1 and NaN never reaches the conversion to int.
    return Range{int(std::min(std::max(0.0, std::ceil(place - distance)), entries)),
                 int(std::min(std::max(-1.0, std::floor(place + distance)), entries - 1))};
  };
  // One range along L for each pair of a and b, empty at first, so that min and max take over the
  // first point's range as it is.
  std::vector<Range> ranges(axes_[1].entries * axes_[2].entries, {axes_[0].entries, -1});
  for (const auto& point : points) {
    const Range l = around(point, 0), a = around(point, 1), b = around(point, 2);
    // An empty range must not be merged: a point far above the table has last at the end of the
    // axis and would stretch the ranges of others to there. On a and b an empty range just runs no
    // loop.
    if (l.first > l.last) continue;
    for (int ib = b.first; ib <= b.last; ++ib) {
      for (int ia = a.first; ia <= a.last; ++ia) {
        Range& range = ranges[ib * axes_[1].entries + ia];
        // One range spans all points near this row, including the entries between them.
        range = {std::min(range.first, l.first), std::max(range.last, l.last)};
      }
    }
  }
  return ranges;
}

int LabToProcTable::Ask(const LabToDevice& labToDevice, std::span<const std::uint32_t> entries) {
  std::vector<double> lab, device;
  std::vector<float> inks(outputs_);
  for (std::size_t first = 0, end; first < entries.size(); first = end) {
    end = std::min(entries.size(), first + kMostAtOnce);
    lab.clear();
    for (const std::uint32_t entry : entries.subspan(first, end - first)) {
      const auto index = IndexOf(entry);
      for (int i = 0; i < 3; ++i) lab.push_back(axes_[i].start + index[i] * axes_[i].step);
    }
    device.resize((end - first) * outputs_);
    const double all = entries.size();
    // Tells the function which share of the work this batch covers: of 100,000 entries the first
    // batch is 0 to 0.5. An answer other than 0 ends the work, and the batches before it stay in
    // the table.
    if (const int stop = labToDevice(lab.data(), end - first, device.data(), first / all, end / all))
      return stop;
    for (std::size_t i = first; i < end; ++i) {
      std::copy_n(&device[(i - first) * outputs_], outputs_, inks.begin());
      entries_.Set(entries[i], inks);
    }
  }
  return 0;
}

// For each entry of an axis the two around it that are always exact.
std::vector<LabToProcTable::Between> LabToProcTable::FindExact(const Axis& axis) const {
  std::vector<Between> all;
  for (int i = 0; i < axis.entries; ++i) {
    // The last entry closes the axis even if it is no multiple of the reduction. With 11 entries
    // and a reduction of 4, entry 9 lies between 8 and 10, at fraction 0.5. The first entry of a
    // step that ends the axis has lower equal to upper and gets fraction 0.
    const int lower = i / reduction_ * reduction_, upper = std::min(lower + reduction_, axis.entries - 1);
    all.push_back({lower, upper, upper > lower ? double(i - lower) / (upper - lower) : 0});
  }
  return all;
}

// Takes a row along L from the four around it, but for entries that are exact.
void LabToProcTable::InterpolateRow(std::span<const Between> alongL,
                                    std::span<const std::uint32_t, 4> corners,
                                    std::span<const double, 4> shares, const Row& exact,
                                    std::vector<double>& mixed) {
  std::vector<float> inks(outputs_);
  for (std::uint32_t l = 0; l < alongL.size(); ++l) {
    // First mixes the four corner rows at the exact places along L only; the second loop reads
    // sums at no other places.
    if (!alongL[l].IsExact()) continue;
    double* const sums = &mixed[std::size_t{l} * outputs_];
    std::fill_n(sums, outputs_, 0.0);
    for (int c = 0; c < 4; ++c) {
      entries_.Find(corners[c] + l, inks);
      for (int j = 0; j < outputs_; ++j) sums[j] += shares[c] * inks[j];
    }
  }
  for (int l = 0; l < std::ssize(alongL); ++l) {
    // Keeps what the device function answered for this entry.
    if (exact.Has(l, alongL[l])) continue;
    const double *const lower = &mixed[alongL[l].lower * outputs_], *const upper =
                                                                        &mixed[alongL[l].upper * outputs_];
    for (int j = 0; j < outputs_; ++j)
      inks[j] = static_cast<float>(lower[j] + alongL[l].fraction * (upper[j] - lower[j]));
    entries_.Set(exact.first + l, inks);
  }
}

int LabToProcTable::FillTable(const std::vector<std::array<double, 3>>& points,
                              const LabToDevice& labToDevice, bool approximate, int intermediate) {
  const auto [l, a, b] = axes_;
  const auto alongL = FindExact(l), alongA = FindExact(a), alongB = FindExact(b);
  const Range everything{0, l.entries - 1};
  // Without approximation each row's range is the whole of L, so every entry is asked for.
  const auto near =
      approximate ? RangesNear(points, intermediate) : std::vector<Range>(a.entries * b.entries, everything);
  const auto rowAt = [&](int ia, int ib) {
    // The number of the row's entry at the lowest L; adding an index along L gives the others.
    return Row{.first = ia * entries_.GetStep(1) + ib * entries_.GetStep(0),
               .near = near[ib * a.entries + ia],
               .hasNodes = alongA[ia].IsExact() && alongB[ib].IsExact()};
  };

  std::vector<std::uint32_t> exact;
  for (int ib = 0; ib < b.entries; ++ib)
    for (int ia = 0; ia < a.entries; ++ia) {
      const Row row = rowAt(ia, ib);
      for (int il = 0; il < l.entries; ++il)
        if (row.Has(il, alongL[il])) exact.push_back(static_cast<std::uint32_t>(row.first + il));
    }
  // The exact entries have to be in the table before any row is mixed from them.
  if (const int stop = Ask(labToDevice, exact); stop || !approximate) return stop;

  // Room for one row, used again for each.
  std::vector<double> mixed(std::size_t(l.entries) * outputs_);
  for (int ib = 0; ib < b.entries; ++ib)
    for (int ia = 0; ia < a.entries; ++ia) {
      const Between &inA = alongA[ia], &inB = alongB[ib];
      const std::uint32_t corners[] = {rowAt(inA.lower, inB.lower).first, rowAt(inA.upper, inB.lower).first,
                                       rowAt(inA.lower, inB.upper).first, rowAt(inA.upper, inB.upper).first};
      // In the order of the corners; they add up to 1. Fractions of 0.25 on a and 0.5 on b give
      // 0.375, 0.125, 0.375 and 0.125.
      const double shares[] = {(1 - inA.fraction) * (1 - inB.fraction), inA.fraction * (1 - inB.fraction),
                               (1 - inA.fraction) * inB.fraction, inA.fraction * inB.fraction};
      InterpolateRow(alongL, corners, shares, rowAt(ia, ib), mixed);
    }
  return 0;
}
