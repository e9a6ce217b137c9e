/*
 * Interpolates ink bytes between grid points whose values are calculated when they are first
 * needed. SharedBuffer keeps the values in rows along the link's first ink, spread over parts with
 * a lock each. A VariableResolutionTable turns bytes into positions when it is built;
 * RegularInterpolate finds the corners around each pixel, takes the values that are there and
 * sends missing ones through Calculate. Tables with few enough rows find known points by number
 * through rows_ without a lock, the others search for them. A first value of NaN marks a point as
 * missing, so it is written last.
 */
#include "platform/numeric/link_tables.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include <boost/unordered/unordered_flat_map.hpp>

#include "platform/numeric/corners.h"

namespace {

// A table of up to so many rows finds points by number: row << kBitsInRow | grid index on the link's first
// ink, which is a byte.
constexpr double kMostRows = 1 << 28;
constexpr int kBitsInRow = 8, kInRow = (1 << kBitsInRow) - 1;

// The first value of a point that is not calculated yet.
constexpr float kMissing = std::numeric_limits<float>::quiet_NaN();

// Finds where each byte lies among the gradations of an ink. Of equal gradations the first stands for all,
// and bytes beyond the ends get what the ends hold.
void FindPositions(std::span<const std::uint8_t> gradations, std::uint64_t step,
                   ColourBlock::Position (&positions)[256]) {
  const std::size_t last = gradations.size() - 1;
  std::size_t next = 0;
  for (std::uint32_t byte = 0; byte < 256; ++byte) {
    while (next < last && gradations[next] < byte) ++next;
    if (next == 0 || gradations[next] <= byte) {
      positions[byte] = ColourBlock::MakePosition(0, next * step);
    } else {
      // The width is never 0, as the byte lies strictly between the two. Of gradations 0, 64 and
      // 255, byte 16 gets a quarter of kWhole from point 0.
      const std::uint32_t start = gradations[next - 1], width = gradations[next] - start;
      positions[byte] =
          ColourBlock::MakePosition((byte - start) * ColourBlock::kWhole / width, (next - 1) * step);
    }
  }
}

}  // namespace

SharedBuffer::SharedBuffer(std::size_t ofFirstInk, std::size_t valuesPerPoint)
    : valuesPerPoint_(valuesPerPoint), stride_(InFours(valuesPerPoint)), rowLength_(ofFirstInk * stride_) {}

std::size_t SharedBuffer::PlaceHash::operator()(const Place& place) const {
  std::uint64_t mixed = 0;
  for (const std::uint64_t eight : std::bit_cast<std::array<std::uint64_t, kMostInks / 8>>(place))
    mixed = std::rotl(mixed, 29) ^ eight;
  // The low bits of a product depend on low bits alone, so better mixed ones are shifted down for
  // the choice of part and bucket.
  return mixed * 0x9E3779B97F4A7C15 >> 16;
}

SharedBuffer::Part& SharedBuffer::PartOf(Place place) {
  // The first ink is left out, so all points of a row share one part and its lock.
  place[0] = 0;
  return parts_[PlaceHash()(place) % parts_.size()];
}

// The caller holds the part's lock. Filled rows are not resized and the map keeps its nodes in
// place, so pointers to them last at least until Forget.
float* SharedBuffer::RowOf(Part& part, Place place) {
  place[0] = 0;
  const TQor::NoFork whole;
  auto& row = part.rows[place];
  if (row.empty()) {
    row.assign(rowLength_, kMissing);
    size_ += SizeOfRow();
  }
  return row.data();
}

std::size_t SharedBuffer::SizeOfRow() const {
  constexpr std::size_t kToFindIt = 96;  // what the map keeps for each
  return rowLength_ * sizeof(float) + kToFindIt;
}

void SharedBuffer::Forget(std::size_t keptInks) {
  std::size_t rows = 0;
  for (Part& part : parts_) {
    std::erase_if(part.rows, [keptInks](const auto& row) {
      const Place& place = row.first;
      return std::any_of(place.begin() + keptInks, place.end(), [](int index) { return index != 0; });
    });
    rows += part.rows.size();
  }
  size_ = rows * SizeOfRow();
}

VariableResolutionTable::VariableResolutionTable(std::vector<std::vector<std::uint8_t>> gradations,
                                                 SharedBuffer& buffer, const std::vector<bool>& inks)
    : buffer_(buffer), gradations_(std::move(gradations)) {
  // A step of 1 remains for the link's first ink, and for all inks when the table searches, where
  // a number is then simply a grid index.
  for (std::size_t place = 0; place < inks.size(); ++place)
    if (inks[place]) inks_.push_back({place, 1, {}});

  double rows = 1;
  for (std::size_t i = 0; i < inks_.size(); ++i)
    if (inks_[i].place != 0) rows *= gradations_[i].size();
  if (inks_.size() <= ColourBlock::kMostInputs && rows <= kMostRows) {
    rowCount_ = static_cast<std::uint64_t>(rows);
    // Zeros are null pointers: no row is met yet. If there is no memory, rows_ stays null and
    // conversions search.
    rows_.reset(static_cast<float**>(std::calloc(rowCount_, sizeof(float*))));
  }

  // With 5, 9 and 17 gradations, the first ink being the link's own first, the steps are 1, 4352
  // and 256. Point (3, 2, 4) gets number 3 + 8704 + 1024 = 9731, which is index 3 in row 38.
  std::uint64_t row = 1 << kBitsInRow;
  for (std::size_t i = inks_.size(); i-- > 0;) {
    Ink& ink = inks_[i];
    if (rows_ && ink.place != 0) {
      ink.step = row;
      row *= gradations_[i].size();
    }
    FindPositions(gradations_[i], ink.step, ink.positions);
  }
}

void VariableResolutionTable::Free::operator()(float** rows) const { std::free(rows); }

void VariableResolutionTable::SetSinglePointCalculationCallBack(
    std::unique_ptr<VariableResTable::SinglePointCalculationCallBack> callback) {
  callback_ = std::move(callback);
}

SharedBuffer::Place VariableResolutionTable::PlaceOf(const std::uint8_t* gridIndices) const {
  SharedBuffer::Place place{};
  // Inks that the table lacks stay at 0, which is what lets several tables meet at the same point.
  for (std::size_t i = 0; i < inks_.size(); ++i) place[inks_[i].place] = gridIndices[i];
  return place;
}

float* VariableResolutionTable::Calculate(const std::uint8_t* gridIndices) {
  const SharedBuffer::Place place = PlaceOf(gridIndices);
  SharedBuffer::Part& part = buffer_.PartOf(place);
  // Held while the callback runs, so that threads needing the same point wait and then find it
  // instead of calculating it again.
  const std::lock_guard lock(*part.mutex);
  float* const row = buffer_.RowOf(part, place);
  float* const values = row + place[0] * buffer_.stride_;
  if (std::isnan(*values)) {
    std::vector<float> calculated(buffer_.valuesPerPoint_);
    if (!callback_->Calculate(gridIndices, calculated.data())) return nullptr;
    // Conversions look at the first value without the lock: it comes last.
    std::copy(calculated.begin() + 1, calculated.end(), values + 1);
    // A calculated NaN becomes 0, or the point would count as missing for ever. The release pairs
    // with the acquire in InterpolateNumbered: whoever sees this value sees the others too.
    std::atomic_ref(*values).store(std::isnan(calculated[0]) ? 0 : calculated[0], std::memory_order_release);
  }
  // Also for a point that was there already: another table may have calculated it, and this one
  // may have yet to note its row.
  if (rows_) {
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < inks_.size(); ++i) number += gridIndices[i] * inks_[i].step;
    KeepRow(number >> kBitsInRow, row);
  }
  return values;
}

void VariableResolutionTable::KeepRow(std::uint64_t row, float* values) {
  // The system gives memory by the page, when the first pointer there is written.
  constexpr std::uint64_t kPage = 4096, kPointers = kPage / sizeof(float*);
  float** const page = &rows_[row / kPointers * kPointers];
  const auto isFree = [](float*& pointer) {
    return !std::atomic_ref(pointer).load(std::memory_order_relaxed);
  };
  // The first pointer in a group of 512 adds a page to the size. Threads under different locks may
  // both find the group free, so the count is approximate.
  if (isFree(rows_[row]) &&
      std::all_of(page, page + std::min(kPointers, rowCount_ - row / kPointers * kPointers), isFree))
    buffer_.size_ += kPage;
  std::atomic_ref(rows_[row]).store(values, std::memory_order_release);
}

float* VariableResolutionTable::Calculate(std::uint64_t number) {
  std::uint8_t gridIndices[ColourBlock::kMostInputs];
  // Undoes the numbering: steps fall from ink to ink, so each division leaves the rest for the
  // inks after. 9731 gives 3 from its low byte, 9731 / 4352 = 2 with rest 1027, and 1027 / 256 =
  // 4.
  for (std::size_t i = 0; i < inks_.size(); ++i) {
    const bool isRow = inks_[i].place == 0;
    gridIndices[i] = isRow ? number & kInRow : number / inks_[i].step;
    if (!isRow) number %= inks_[i].step;
  }
  return Calculate(gridIndices);
}

void VariableResolutionTable::VisitPoint(VariableResTable::Iterator& at) {
  const SharedBuffer::Place place = PlaceOf(at.gridIndices.data());
  SharedBuffer::Part& part = buffer_.PartOf(place);
  const std::lock_guard lock(*part.mutex);
  // Makes a row of missing points where there is none, so a full walk takes memory for the whole
  // table.
  at.values = buffer_.RowOf(part, place) + place[0] * buffer_.stride_;
}

VariableResTable::Iterator VariableResolutionTable::GetBufferStart() {
  VariableResTable::Iterator at{nullptr, false, std::vector<std::uint8_t>(inks_.size())};
  VisitPoint(at);
  return at;
}

void VariableResolutionTable::GetNextBufferPoint(VariableResTable::Iterator& at) {
  std::size_t i = inks_.size();
  while (i > 0 && at.gridIndices[i - 1] + 1u == gradations_[i - 1].size()) at.gridIndices[--i] = 0;
  if (i > 0) {
    ++at.gridIndices[i - 1];
    VisitPoint(at);
  } else {
    at.end = true;
    at.values = nullptr;
  }
}

bool VariableResolutionTable::EnsureIteratorHasConversion(const VariableResTable::Iterator& at) {
  return Calculate(at.gridIndices.data()) != nullptr;
}

bool VariableResolutionTable::InterpolateNumbered(const std::uint8_t* const* planes, std::ptrdiff_t step,
                                                  float* out, std::size_t count,
                                                  const std::uint32_t* pixels) {
  const int inks = inks_.size();
  const std::size_t valuesPerPoint = buffer_.valuesPerPoint_, stride = buffer_.stride_;
  std::uint64_t steps[ColourBlock::kMostInputs]{};
  for (int i = 0; i < inks; ++i) steps[i] = inks_[i].step;

  ColourBlock block;
  // Rows not met yet point here, so that one test for NaN finds both unknown rows and missing
  // points.
  float missing = kMissing;
  float* points[ColourBlock::kColours][ColourBlock::kMostInputs + 1];
  for (std::size_t size; count > 0; count -= size, pixels += size) {
    size = std::min(count, ColourBlock::kColours);
    for (int i = 0; i < inks; ++i) {
      const std::uint8_t* const plane = planes[i];
      const auto& positions = inks_[i].positions;
      for (std::size_t p = 0; p < size; ++p) block.positions[i][p] = positions[plane[pixels[p] * step]];
    }
    FindCorners(inks, steps, size, block);
    // Finding all points of the block before any is read lets the processor fetch them at the same time.
    for (int k = 0; k <= inks; ++k) {
      for (std::size_t p = 0; p < size; ++p) {
        const std::uint64_t number = block.corners[k][p];
        float* const row = std::atomic_ref(rows_[number >> kBitsInRow]).load(std::memory_order_acquire);
        points[p][k] = row ? row + (number & kInRow) * stride : &missing;
        __builtin_prefetch(points[p][k]);
      }
    }
    for (std::size_t p = 0; p < size; ++p, out += valuesPerPoint) {
      for (int k = 0; k <= inks; ++k) {
        if (std::isnan(std::atomic_ref(*points[p][k]).load(std::memory_order_acquire)))
          points[p][k] = Calculate(block.corners[k][p]);
        if (!points[p][k]) return false;
      }
      MixColour(block, p, inks, points[p], valuesPerPoint, out);
    }
  }
  return true;
}

bool VariableResolutionTable::InterpolateSearching(const std::uint8_t* const* planes, std::ptrdiff_t step,
                                                   float* out, std::size_t count,
                                                   const std::uint32_t* pixels) {
  struct Side {
    std::uint32_t distance;
    std::size_t ink;
  };
  const std::size_t inks = inks_.size();
  boost::unordered_flat_map<SharedBuffer::Place, const float*, SharedBuffer::PlaceHash> known;
  for (std::size_t p = 0; p < count; ++p, out += buffer_.valuesPerPoint_) {
    SharedBuffer::Place corner{};
    Side sides[SharedBuffer::kMostInks + 1] = {};
    for (std::size_t i = 0; i < inks; ++i) {
      const ColourBlock::Position position = inks_[i].positions[planes[i][pixels[p] * step]];
      corner[i] = ColourBlock::NumberOf(position);
      sides[i] = {ColourBlock::DistanceOf(position), i};
    }
    // From the lower corner the path steps along the ink with the greatest distance first.
    // Distances of 3/4 and 1/4 give shares of 1/4, 1/2 and 1/4, which add up to 1.
    std::sort(sides, sides + inks, [](const Side& a, const Side& b) { return a.distance > b.distance; });

    std::fill_n(out, buffer_.valuesPerPoint_, 0.0f);
    std::uint32_t before = ColourBlock::kWhole;
    for (const auto& [distance, ink] : sides) {
      // Equal distances would give a share of 0: the corner between them is skipped, and not
      // calculated for nothing.
      if (before > distance) {
        const float*& values = known[corner];
        if (!values) values = Calculate(corner.data());
        if (!values) return false;
        const float share = float(before - distance) / ColourBlock::kWhole;
        for (std::size_t j = 0; j < buffer_.valuesPerPoint_; ++j) out[j] += share * values[j];
      }
      // The remaining inks lie on their grid points, and a step further could leave the grid.
      if (distance == 0) break;
      ++corner[ink];
      before = distance;
    }
  }
  return true;
}

bool VariableResolutionTable::RegularInterpolate(const std::uint8_t* const* planes, std::ptrdiff_t step,
                                                 float* out, std::size_t count, const std::uint32_t* pixels) {
  const auto interpolate =
      rows_ ? &VariableResolutionTable::InterpolateNumbered : &VariableResolutionTable::InterpolateSearching;
  return (this->*interpolate)(planes, step, out, count, pixels);
}
