/*
 * Chooses the ink amounts at which colours are calculated, and interpolates between them for
 * images. Make puts the process inks that print together first and the others after them; this
 * order gives the bits of an ink set and the order of planes and gradations in a table.
 * Interpolate groups pixels by their inks and asks the table of each set, which gets its points
 * from PointCalculation. Users of tables hold pointsMutex_ shared, and Forget takes it alone
 * before it destroys them. Points for files go in and out through VisitAhead, in the order of the
 * table.
 */
#include "devicelink/unified/grid_points.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "ink/tprocunified.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Files hold no more points than these.
constexpr std::uint64_t kMostAhead = 300'000;
constexpr std::int32_t kPointsAtOnce = 64;  // of one thread

constexpr std::size_t kLevels = 17, kLevelsOfSpotInks = 33;

// Rising from 0 to 255.
Gradations GradationsOf(std::span<const double> levels, std::size_t count) {
  // Both ends are there from the start, whatever was measured. Levels are device values, where 1
  // is paper: 0.25 becomes 0.75 * 255, rounded to 191.
  Gradations list{0, 255};
  for (const double level : levels)
    list.push_back(static_cast<std::uint8_t>(std::lround((1 - std::clamp(level, 0.0, 1.0)) * 255)));
  std::ranges::sort(list);
  const auto [first, last] = std::ranges::unique(list);
  list.erase(first, last);
  // Three entries mean that at least one level lies between paper and solid.
  if (list.size() >= 3) return ExpandGradations(ReduceGradations(std::move(list), count), count);
  // Of an ink that is known at its ends alone.
  const int step = count == kLevels ? 15 : 8;
  list.clear();
  for (int byte = 0; byte < 255; byte += step) list.push_back(static_cast<std::uint8_t>(byte));
  list.push_back(255);
  return list;
}

// Of the only ink that a page has beside spot inks. It makes all tones from paper to black, and each dot more
// changes the darkest ones most. Files hold no more than these.
Gradations GradationsOfGreys() {
  // 33 amounts, in steps of about 15 up to 134 that shrink to 1 from 249 on.
  return {0,   14,  29,  44,  59,  74,  89,  104, 119, 134, 148, 161, 173, 184, 194, 203, 211,
          218, 224, 229, 233, 237, 240, 243, 245, 247, 249, 250, 251, 252, 253, 254, 255};
}

// Each dot more changes a colour most there, and black above all. Measured tints leave the widest gap there.
void AddPointsNearSolid(Gradations& list) {
  constexpr int kPointsNearSolid = 2;
  // Read before the loop, as the insertions change which entry is last but one. A list that ends
  // in 225, 255 has a width of 30 and gets 235 and 245. The list must have two entries, which
  // GradationsOf ensures.
  const int from = list[list.size() - 2], width = list.back() - from;
  if (width <= kPointsNearSolid) return;
  for (int point = 1; point <= kPointsNearSolid; ++point)
    list.insert(list.end() - 1, static_cast<std::uint8_t>(from + width * point / (kPointsNearSolid + 1)));
}

}  // namespace

// ---- the grid ----

UnifiedGrid UnifiedGrid::Make(TProc& source, Ahead ahead) {
  UnifiedGrid grid;
  std::vector<int> spotInks;
  // A process ink that comes again over spot inks is like one of them.
  const auto mainChannels = TProcUnified::FindMainChannels(source);
  for (int ink = 0; ink < source.GetNrInks(); ++ink)
    (source.IsInkUsable(ink) && mainChannels[ink] == ink ? grid.channels : spotInks).push_back(ink);
  // Counted before the spot inks join, so it is also the place of the first spot ink in channels.
  const std::size_t usable = grid.channels.size();
  grid.channels.insert(grid.channels.end(), spotInks.begin(), spotInks.end());

  // The bit is the place among the spot inks, not among all channels.
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&source))
    for (const auto& [ink, opacity] : unified->GetOpaqueSpotInks())
      grid.opaqueInks |= 1u << (std::ranges::find(spotInks, ink) - spotInks.begin());

  // A usable ink can be in this list only because FindMainChannels names another channel for it.
  for (std::size_t i = 0; i < spotInks.size(); ++i)
    if (source.IsInkUsable(spotInks[i])) grid.repeatedInks |= 1u << i;

  grid.black = source.GetKInk();
  const auto levels = source.DoGetGridCombinations();
  // An ink beyond the end of `levels` counts as one without measured levels and gets even steps.
  for (std::size_t i = 0; i < grid.channels.size(); ++i) {
    const int ink = grid.channels[i];
    grid.gradations.push_back(GradationsOf(ink < std::ssize(levels) ? levels[ink] : std::vector<double>(),
                                           source.IsInkUsable(ink) ? kLevels : kLevelsOfSpotInks));
  }
  // After the loop, since it replaces the measured steps of that one ink. Where files hold all
  // inks, these steps stay.
  if (usable == 1 && ahead != Ahead::allInks) grid.gradations.front() = GradationsOfGreys();
  // Either all these combinations go into files or none: four inks of 17 levels make 83,521 points
  // and fit, five make 1,419,857 and leave inksAhead at 0.
  const std::size_t inksAhead = ahead == Ahead::allInks ? grid.channels.size() : usable;
  if (grid.CountPoints(inksAhead) <= kMostAhead) grid.inksAhead = inksAhead;
  // Who stores a link waits for all points, which takes longer with more.
  if (grid.inksAhead == 0)
    for (Gradations& list : std::span(grid.gradations).first(usable)) AddPointsNearSolid(list);
  return grid;
}

UnifiedGrid UnifiedGrid::WithTraces() const {
  constexpr std::array<std::uint8_t, 6> kTraces{3, 8, 12, 20, 28, 40};
  UnifiedGrid grid = *this;
  // The steps added below would no longer match the points of a file.
  grid.inksAhead = 0;
  for (std::size_t ink = 0; ink < channels.size(); ++ink) {
    // For black, the loop below adds the middle of each pair of neighbours, 7 between 0 and 14.
    // Its index runs down from the old size, so it doesn't meet the values that it appends.
    Gradations& list = grid.gradations[ink];
    // The other inks take over from it within a few steps.
    for (std::size_t i = list.size(); channels[ink] == black && --i > 0;)
      list.push_back(static_cast<std::uint8_t>((list[i - 1] + list[i]) / 2));
    list.insert(list.end(), kTraces.begin(), kTraces.end());
    // Tables need rising steps without repeats. A middle can equal its neighbour, as 254 does
    // between 254 and 255, and a trace can be there already.
    std::ranges::sort(list);
    const auto [first, last] = std::ranges::unique(list);
    list.erase(first, last);
  }
  return grid;
}

std::uint64_t UnifiedGrid::CountPoints(std::size_t inks) const {
  // No inks make one point, the paper. An overflow gives the highest number, which is above any
  // limit that Make compares it with.
  std::uint64_t points = 1;
  for (std::size_t i = 0; i < inks; ++i)
    if (__builtin_mul_overflow(points, gradations[i].size(), &points)) return UINT64_MAX;
  return points;
}

// ---- points ----

class GridPoints::PointCalculation : public VariableResTable::SinglePointCalculationCallBack {
 public:
  PointCalculation(const GridPoints& points, std::uint32_t inks) : points_(points), inks_(inks) {}

  // Tables are shared by all jobs: the thread tells for which one a point is calculated.
  class OfJob {
   public:
    // Keeps just the address, so the token must outlive this object.
    explicit OfJob(const std::stop_token& end) { end_ = &end; }
    ~OfJob() { end_ = nullptr; }
    OfJob(const OfJob&) = delete;
  };

  bool Calculate(const std::uint8_t* gridIndices, float* out) override {
    // Without a job on this thread, as in Complete, there is no token and nothing stops the
    // calculation.
    if (end_ && end_->stop_requested()) return false;
    std::array<double, SharedBuffer::kMostInks> device;
    // 1 is no ink, so inks outside the set stay paper.
    device.fill(1.0);
    const UnifiedGrid& grid = points_.grid_;
    // Takes the set bits from the lowest up, the order in which MakeTable lists the gradations.
    // For the set 0b101, the first index belongs to ink 0 and the second to ink 2.
    for (std::uint32_t rest = inks_; rest != 0; rest &= rest - 1) {
      const int ink = std::countr_zero(rest);
      // From the order of the grid to that of the source, and from bytes to device values: 255
      // becomes 0, the solid.
      device[grid.channels[ink]] = 1 - grid.gradations[ink][*gridIndices++] / 255.0;
    }
    return points_.CalculateSome({device.data(), grid.channels.size()}, {out, points_.GetValuesPerPoint()});
  }

 private:
  static inline thread_local const std::stop_token* end_ = nullptr;
  const GridPoints& points_;
  const std::uint32_t inks_;
};

// The buffer is made from the members, as `colours` has been moved from by then; so grid_ and
// colours_ must be declared before points_. The grid needs at least one ink.
GridPoints::GridPoints(const UnifiedGrid& grid, PointColours colours, std::size_t mostMemory)
    : grid_(grid),
      colours_(std::move(colours)),
      mostMemory_(mostMemory),
      points_(std::make_unique<SharedBuffer>(grid_.gradations.front().size(), colours_.valuesPerPoint)) {}

GridPoints::~GridPoints() = default;

bool GridPoints::CalculateSome(std::span<const double> device, std::span<float> values) const {
  // Locked before a sample is made or used, and released after the sample is given back, as it is
  // declared first.
  std::unique_lock lock(*sampleMutex_, std::defer_lock);
  if (!colours_.isParallel) lock.lock();
  const auto sample =
      samples_.Take([this] { return std::make_unique<PointColours::Sample>(colours_.makeSample()); });
  return (*sample)(device, values);
}

bool GridPoints::Calculate(std::span<const double> colours, std::span<float> values,
                           const std::stop_token& end) const {
  const std::size_t inks = grid_.channels.size(), perPoint = colours_.valuesPerPoint;
  const auto calculate = [&](std::int32_t first, std::int32_t last) {
    // Each call has a sample of its own, so threads share none.
    const auto sample = colours_.makeSample();
    std::vector<double> device;
    for (std::int32_t count; first < last; first += count) {
      // Asked between blocks, so a stop waits for 64 colours of a thread at most.
      if (end.stop_requested()) return -1;
      count = std::min(last - first, kPointsAtOnce);
      device.resize(count * inks);
      // Puts the values of each colour into the order of the source. With four inks, value 6 is
      // the third of the second colour and goes to 4 + channels[2].
      for (std::size_t i = 0; i < device.size(); ++i)
        device[i / inks * inks + grid_.channels[i % inks]] = colours[first * inks + i];
      if (!sample(device, values.subspan(first * perPoint, count * perPoint))) return -1;
    }
    return 0;
  };
  // The number of colours comes from the room for values; `colours` must hold as many, with one
  // number for each ink.
  const auto count = static_cast<std::int32_t>(values.size() / perPoint);
  return (colours_.isParallel ? TQor::ParallelFor(calculate, count, kPointsAtOnce) : calculate(0, count)) ==
         0;
}

std::unique_ptr<VariableResolutionTable> GridPoints::MakeTable(std::uint32_t inks) const {
  std::vector<Gradations> gradations;
  std::vector<bool> isIn(grid_.channels.size());
  // Gradations are listed for the inks of the set alone, by rising bit, while isIn has an entry
  // for each channel of the grid.
  for (std::size_t ink = 0; ink < isIn.size(); ++ink) {
    if (!(inks >> ink & 1)) continue;
    isIn[ink] = true;
    gradations.push_back(grid_.gradations[ink]);
  }
  auto table = std::make_unique<VariableResolutionTable>(std::move(gradations), *points_, isIn);
  table->SetSinglePointCalculationCallBack(std::make_unique<PointCalculation>(*this, inks));
  return table;
}

VariableResolutionTable& GridPoints::GetTable(std::uint32_t inks) const {
  // Held while the table is made, so that two threads don't make the same one. The reference
  // outlives this lock, as the map holds pointers; but Forget destroys tables, so callers must
  // hold pointsMutex_ shared for as long as they use it.
  const std::scoped_lock lock(tablesMutex_);
  auto& place = tables_[inks];
  if (!place) place = MakeTable(inks);
  return *place;
}

bool GridPoints::Interpolate(PixelsByInks& pixels, std::span<const std::uint8_t* const> planes,
                             std::size_t count, float* values, const std::stop_token& end) const {
  // Before the shared lock: Forget wants the same mutex alone and would wait for this very thread.
  if (points_->GetSize() > mostMemory_) Forget();
  const std::shared_lock inUse(*pointsMutex_);
  const PointCalculation::OfJob job(end);
  std::vector<const std::uint8_t*> inOrder;
  for (const int ink : grid_.channels) inOrder.push_back(planes[ink]);
  pixels.Find(inOrder, count, std::identity());
  // The numbers of the pixels. A run of 5 from pixel 100 reads pixels 100 to 104 of the planes and
  // writes from values + 100 * valuesPerPoint.
  std::vector<std::uint32_t> places(count);
  std::iota(places.begin(), places.end(), 0);
  return pixels.ForEach([&](PixelsByInks::Set set, std::span<const PixelsByInks::Run> runs) {
    // Paper belongs to every set.
    const std::uint32_t printing = static_cast<std::uint32_t>(std::max<PixelsByInks::Set>(set, 1));
    std::vector<const std::uint8_t*> ofSet;
    for (std::uint32_t rest = printing; rest != 0; rest &= rest - 1)
      ofSet.push_back(inOrder[std::countr_zero(rest)]);
    // A set without inks has become 1 above, so blank pixels use the table of the first ink, at
    // its paper end.
    VariableResolutionTable& table = GetTable(printing);
    return std::ranges::all_of(runs, [&](const PixelsByInks::Run& run) {
      return table.RegularInterpolate(ofSet.data(), 1, values + run.first * colours_.valuesPerPoint,
                                      run.count, &places[run.first]);
    });
  });
}

void GridPoints::Forget() const {
  // Waits until no thread uses a table. As callers of GetTable hold this mutex shared, tables_ can
  // be cleared without tablesMutex_.
  const std::scoped_lock alone(*pointsMutex_);
  if (points_->GetSize() <= mostMemory_) return;
  const TQor::NoFork whole;
  // Tables go before the points on which they are built.
  tables_.clear();
  points_->Forget(grid_.inksAhead);
}

// ---- the points that files hold ----

template <class Visit>
bool GridPoints::VisitAhead(const Visit& visit) const {
  if (grid_.inksAhead == 0) return true;
  const std::shared_lock inUse(*pointsMutex_);
  // The lowest bits are the inks that come first: four of them give the set 15.
  VariableResolutionTable& table = GetTable((1u << grid_.inksAhead) - 1);
  for (auto at = table.GetBufferStart(); !at.end; table.GetNextBufferPoint(at))
    if (!visit(table, at)) return false;
  return true;
}

bool GridPoints::Complete() const {
  return VisitAhead([](auto& table, const auto& at) { return table.EnsureIteratorHasConversion(at); });
}

std::vector<float> GridPoints::GetValuesAhead() const {
  std::vector<float> all;
  VisitAhead([&](auto&, const auto& at) {
    all.insert(all.end(), at.values, at.values + colours_.valuesPerPoint);
    return true;
  });
  return all;
}

bool GridPoints::SetValuesAhead(std::span<const float> values) {
  const std::size_t perPoint = colours_.valuesPerPoint;
  // Without points ahead the values must be empty. CountPoints(0) is 1 and would ask for one
  // point, hence the separate case.
  if (values.size() != (grid_.inksAhead ? grid_.CountPoints(grid_.inksAhead) * perPoint : 0)) return false;
  return VisitAhead([&](auto&, const auto& at) {
    std::ranges::copy(values.first(perPoint), at.values);
    // Moves on to the next point; the check of the size above keeps this within the values.
    values = values.subspan(perPoint);
    return true;
  });
}
