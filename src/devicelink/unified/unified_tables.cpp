#include "devicelink/unified/unified_tables.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/numeric/bytes.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Pixels that are sorted by their inks together.
constexpr std::size_t kBlock = 4096;
// More points than these come when a pixel needs them.
constexpr std::uint64_t kMostAhead = 300'000;
// Points that one thread takes at a time, and those between two questions whether to go on.
constexpr std::size_t kPointsAtOnce = 64, kPointsPerStep = 8192;

constexpr std::size_t kLevels = 17, kLevelsOfSpotInks = 33;

// Rising from 0 to 255.
Gradations GradationsOf(std::span<const double> levels, std::size_t count) {
  Gradations list{0, 255};
  for (const double level : levels)
    list.push_back(static_cast<std::uint8_t>(std::lround((1 - std::clamp(level, 0.0, 1.0)) * 255)));
  std::ranges::sort(list);
  const auto [first, last] = std::ranges::unique(list);
  list.erase(first, last);
  if (list.size() >= 3) return ExpandGradations(ReduceGradations(std::move(list), count), count);
  // Of an ink that is known at its ends alone.
  const int step = count == kLevels ? 15 : 8;
  list.clear();
  for (int byte = 0; byte < 255; byte += step) list.push_back(static_cast<std::uint8_t>(byte));
  list.push_back(255);
  return list;
}

std::vector<std::uint8_t> CountsOf(const std::vector<Gradations>& gradations) {
  std::vector<std::uint8_t> counts;
  for (const auto& list : gradations) counts.push_back(static_cast<std::uint8_t>(list.size()));
  return counts;
}

std::uint8_t ToByte(double value) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

}  // namespace

// ---- the grid ----

UnifiedGrid UnifiedGrid::Make(TProc& source, Ahead ahead) {
  UnifiedGrid grid;
  std::vector<int> spotInks;
  for (int ink = 0; ink < source.GetNrInks(); ++ink)
    (source.IsInkUsable(ink) ? grid.channels : spotInks).push_back(ink);
  const std::size_t usable = grid.channels.size();
  grid.channels.insert(grid.channels.end(), spotInks.begin(), spotInks.end());

  const auto levels = source.DoGetGridCombinations();
  for (std::size_t i = 0; i < grid.channels.size(); ++i) {
    const std::size_t ink = grid.channels[i];
    grid.gradations.push_back(GradationsOf(ink < levels.size() ? levels[ink] : std::vector<double>(),
                                           i < usable ? kLevels : kLevelsOfSpotInks));
  }
  const std::size_t inksAhead = ahead == Ahead::allInks ? grid.channels.size() : usable;
  if (grid.CountPoints(inksAhead) <= kMostAhead) grid.inksAhead = inksAhead;
  return grid;
}

std::uint64_t UnifiedGrid::CountPoints(std::size_t inks) const {
  std::uint64_t points = 1;
  for (std::size_t i = 0; i < inks; ++i)
    if (__builtin_mul_overflow(points, gradations[i].size(), &points)) return UINT64_MAX;
  return points;
}

// ---- points ----

class UnifiedTables::PointCalculation : public VariableResTable::SinglePointCalculationCallBack {
 public:
  PointCalculation(const UnifiedTables& tables, std::uint32_t inks) : tables_(tables), inks_(inks) {}

  bool Calculate(const std::uint8_t* gridIndices, float* out) override {
    std::array<double, SharedBuffer::kMostInks> device;
    device.fill(1.0);
    const UnifiedGrid& grid = tables_.grid_;
    for (std::uint32_t rest = inks_; rest != 0; rest &= rest - 1) {
      const int ink = std::countr_zero(rest);
      device[grid.channels[ink]] = 1 - grid.gradations[ink][*gridIndices++] / 255.0;
    }
    return tables_.CalculateOne({device.data(), grid.channels.size()},
                                {out, tables_.colours_.valuesPerPoint});
  }

 private:
  const UnifiedTables& tables_;
  const std::uint32_t inks_;
};

UnifiedTables::UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings)
    : grid_(std::move(grid)),
      colours_(std::move(colours)),
      settings_(std::move(settings)),
      tables_(std::size_t{1} << grid_.channels.size()) {
  std::uint32_t total;
  points_ = std::make_unique<SharedBuffer>(CountsOf(grid_.gradations), total,
                                           std::vector<std::vector<bool>>(), colours_.valuesPerPoint);
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  for (int byte = 0; byte < 256; ++byte) {
    fromCaller_[byte] = inSolid == inNoInk ? 0 : ToByte(255.0 * (byte - inNoInk) / (inSolid - inNoInk));
    toCaller_[byte] = ToByte(byte / 255.0 * (outSolid - outNoInk) + outNoInk);
  }
}

UnifiedTables::~UnifiedTables() {
  for (const auto& table : tables_) delete table.load();
}

bool UnifiedTables::CalculateOne(std::span<const double> device, std::span<float> values) const {
  std::unique_lock lock(samplesMutex_);
  if (samples_.empty()) samples_.push_back(colours_.makeSample());
  if (!colours_.isParallel) return samples_.back()(device, values);
  auto sample = std::move(samples_.back());
  samples_.pop_back();
  lock.unlock();
  const bool isDone = sample(device, values);
  lock.lock();
  samples_.push_back(std::move(sample));
  return isDone;
}

std::unique_ptr<VariableResolutionTable> UnifiedTables::MakeTable(std::uint32_t inks) const {
  std::vector<std::uint8_t> highest;
  std::vector<Gradations> gradations;
  std::vector<bool> isIn(grid_.channels.size());
  for (std::size_t ink = 0; ink < isIn.size(); ++ink) {
    if (!(inks >> ink & 1)) continue;
    isIn[ink] = true;
    gradations.push_back(grid_.gradations[ink]);
    highest.push_back(static_cast<std::uint8_t>(gradations.back().size() - 1));
  }
  auto table =
      std::make_unique<VariableResolutionTable>(std::move(highest), std::move(gradations), *points_, isIn);
  table->SetSinglePointCalculationCallBack(std::make_unique<PointCalculation>(*this, inks));
  return table;
}

VariableResolutionTable& UnifiedTables::GetTable(std::uint32_t inks) const {
  auto& place = tables_[inks];
  if (auto* const table = place.load(std::memory_order_acquire)) return *table;
  const std::scoped_lock lock(tablesMutex_);
  if (!place) place = MakeTable(inks).release();
  return *place;
}

bool UnifiedTables::Calculate(std::span<const double> colours, std::span<float> values) const {
  const std::size_t inks = grid_.channels.size(), perPoint = colours_.valuesPerPoint;
  const auto calculate = [&](std::int32_t first, std::int32_t end) {
    std::vector<double> device((end - first) * inks);
    for (std::size_t i = 0; i < device.size(); ++i)
      device[i / inks * inks + grid_.channels[i % inks]] = colours[first * inks + i];
    return colours_.makeSample()(device, values.subspan(first * perPoint, (end - first) * perPoint)) ? 0 : -1;
  };
  const auto count = static_cast<std::int32_t>(values.size() / perPoint);
  return (colours_.isParallel ? TQor::ParallelFor(calculate, count, kPointsAtOnce) : calculate(0, count)) ==
         0;
}

template <class Visit>
bool UnifiedTables::VisitAhead(const Visit& visit) const {
  if (grid_.inksAhead == 0) return true;
  const std::shared_lock inUse(pointsMutex_);
  VariableResolutionTable& table = GetTable((1u << grid_.inksAhead) - 1);
  for (auto at = table.GetBufferStart(false); !at.end; table.GetNextBufferPoint(at))
    if (!visit(table, at)) return false;
  return true;
}

bool UnifiedTables::CalculateAhead(const Advance& advance) {
  const std::size_t perPoint = colours_.valuesPerPoint;
  std::vector<double> colours;
  std::vector<float*> places;
  std::size_t done = 0;
  const auto calculate = [&] {
    std::vector<float> values(places.size() * perPoint);
    if (!Calculate(colours, values)) return false;
    for (std::size_t i = 0; i < places.size(); ++i) std::copy_n(&values[i * perPoint], perPoint, places[i]);
    done += places.size();
    places.clear();
    colours.clear();
    return advance(done, grid_.CountPoints(grid_.inksAhead));
  };
  const bool isDone = VisitAhead([&](auto&, const auto& at) {
    places.push_back(at.values);
    colours.insert(colours.end(), at.device.begin(), at.device.end());
    colours.resize(places.size() * grid_.channels.size(), 1.0);
    return places.size() < kPointsPerStep || calculate();
  });
  return isDone && (places.empty() || calculate());
}

bool UnifiedTables::Complete() const {
  return VisitAhead([](auto& table, const auto& at) { return table.EnsureIteratorHasConversion(at); });
}

std::vector<float> UnifiedTables::GetValuesAhead() const {
  std::vector<float> all;
  VisitAhead([&](auto&, const auto& at) {
    all.insert(all.end(), at.values, at.values + colours_.valuesPerPoint);
    return true;
  });
  return all;
}

bool UnifiedTables::SetValuesAhead(std::span<const float> values) {
  const std::size_t perPoint = colours_.valuesPerPoint;
  if (values.size() != (grid_.inksAhead ? grid_.CountPoints(grid_.inksAhead) * perPoint : 0)) return false;
  return VisitAhead([&](auto&, const auto& at) {
    std::ranges::copy(values.first(perPoint), at.values);
    values = values.subspan(perPoint);
    return true;
  });
}

// ---- pixels ----

// Some pixels of an image with the working memory of one thread.
struct UnifiedTables::Block {
  explicit Block(const UnifiedTables& tables)
      // Products need no sorting: fewer pixels stay in the nearest cache.
      : size(tables.products_ ? kBlock / 8 : kBlock),
        inks(tables.grid_.channels.size()),
        bytes((inks + tables.settings_.outputs) * size),
        combinations(size),
        pixels(size),
        counts(tables.tables_.size()),
        points(size * tables.colours_.valuesPerPoint),
        outputs(size * tables.settings_.outputs) {
    for (std::size_t ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * size]);
    for (std::size_t ink = 0; ink < tables.settings_.outputs; ++ink)
      printed.push_back(&bytes[(inks + ink) * size]);
    std::iota(pixels.begin(), pixels.end(), 0);
  }

  // Finds the inks of each pixel and lists pixels with the same ones together.
  void Sort(const std::vector<int>& channels);
  // Takes Lab for the amounts of the first three inks, where points hold it. Steps lead to the next pixel,
  // and from L to a and on to b.
  void ShowLab(std::size_t pixelStep, std::size_t valueStep);

  bool keepsLab = false;
  const std::size_t size;  // the most pixels at once
  std::size_t inks, count = 0;
  std::vector<std::uint8_t> bytes;
  std::vector<const std::uint8_t*> planes;  // as the source numbers its inks
  std::vector<std::uint8_t*> printed;       // in the order of the list
  std::vector<std::uint16_t> combinations;
  std::vector<std::uint32_t> pixels;
  struct Run {
    std::uint16_t combination;
    std::uint32_t first, count;
  };
  std::vector<Run> runs;
  std::vector<std::uint32_t> counts;   // of each combination; all 0 between two calls
  std::vector<float> points, outputs;  // in the order of the list
};

void UnifiedTables::Block::Sort(const std::vector<int>& channels) {
  std::fill_n(combinations.begin(), count, 0);
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const std::uint8_t* const plane = planes[channels[ink]];
    const auto bit = static_cast<std::uint16_t>(1 << ink);
    for (std::size_t i = 0; i < count; ++i) combinations[i] |= plane[i] ? bit : 0;
  }
  runs.clear();
  for (std::size_t i = 0; i < count; ++i) {
    // Paper belongs to every combination.
    combinations[i] = std::max<std::uint16_t>(combinations[i], 1);
    if (counts[combinations[i]]++ == 0) runs.push_back({combinations[i], 0, 0});
  }
  std::uint32_t next = 0;
  for (Run& run : runs) {
    run.first = next;
    run.count = std::exchange(counts[run.combination], next);
    next += run.count;
  }
  for (std::size_t i = 0; i < count; ++i) pixels[counts[combinations[i]]++] = static_cast<std::uint32_t>(i);
  for (const Run& run : runs) counts[run.combination] = 0;
}

void UnifiedTables::Block::ShowLab(std::size_t pixelStep, std::size_t valueStep) {
  constexpr std::size_t kValues = 3;
  const std::size_t inksOut = printed.size();
  std::ranges::fill(outputs, 0);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t k = 0; k < std::min(kValues, inksOut); ++k)
      outputs[i * inksOut + k] =
          static_cast<std::uint8_t>(std::lround(points[i * pixelStep + k * valueStep]));
}

void UnifiedTables::ForgetPoints() const {
  const std::scoped_lock alone(pointsMutex_);
  if (points_->GetSize() <= settings_.mostMemory) return;
  for (auto& table : tables_) delete table.exchange(nullptr);
  points_->Forget(grid_.inksAhead);
}

bool UnifiedTables::Prepare() const {
  std::call_once(isPrepared_, [this] {
    const auto toLab = [this](auto colours, auto labs) { return Calculate(colours, labs); };
    const auto processInks = static_cast<int>(grid_.inksAhead);
    if (settings_.labToProc)
      products_ =
          InkProducts::Make(processInks, static_cast<int>(grid_.channels.size()) - processInks, toLab);
  });
  return true;
}

bool UnifiedTables::InterpolatePoints(Block& block) const {
  if (points_->GetSize() > settings_.mostMemory) ForgetPoints();
  const std::shared_lock inUse(pointsMutex_);
  block.Sort(grid_.channels);
  float* const points = (settings_.labToProc ? block.points : block.outputs).data();
  std::array<const std::uint8_t*, SharedBuffer::kMostInks> planes;
  for (const auto& [combination, first, count] : block.runs) {
    std::size_t inks = 0;
    for (std::uint32_t rest = combination; rest != 0; rest &= rest - 1)
      planes[inks++] = block.planes[grid_.channels[std::countr_zero(rest)]];
    if (!GetTable(combination)
             .RegularInterpolate(planes.data(), 1, points + first * colours_.valuesPerPoint, count,
                                 &block.pixels[first]))
      return false;
  }
  return true;
}

bool UnifiedTables::Interpolate(Block& block) const {
  float *const points = block.points.data(), *const outputs = block.outputs.data();
  const std::array<float*, 3> planes{points, points + block.size, points + 2 * block.size};
  if (products_) {
    std::array<const std::uint8_t*, SharedBuffer::kMostInks> inks;
    std::ranges::transform(grid_.channels, inks.begin(), [&](int ink) { return block.planes[ink]; });
    products_->Interpolate(inks.data(), block.count, planes);
  } else if (!InterpolatePoints(block)) {
    return false;
  }
  if (block.keepsLab) {
    products_ ? block.ShowLab(1, block.size) : block.ShowLab(3, 1);
    return true;
  }
  if (products_)
    settings_.labToProc->Interpolate({planes[0], planes[1], planes[2]}, outputs, block.count);
  else if (settings_.labToProc)
    settings_.labToProc->Interpolate(points, outputs, block.count);

  const UnifiedPixels colours{block.planes.data(), std::span(block.pixels).first(block.count),
                              std::span(block.outputs).first(block.count * settings_.outputs)};
  if (cleaner_.HasCleanColours()) Clean(colours);
  solids_.Apply(colours);
  if (settings_.mostInk > 0) KeepLimit(colours.outputs);
  return true;
}

void UnifiedTables::Clean(const UnifiedPixels& colours) const {
  std::vector<float> inks(grid_.channels.size());
  for (std::size_t i = 0; i < colours.pixels.size(); ++i) {
    for (std::size_t ink = 0; ink < inks.size(); ++ink) inks[ink] = colours.planes[ink][colours.pixels[i]];
    cleaner_.Apply(inks, colours.outputs.subspan(i * settings_.outputs, settings_.outputs));
  }
}

// Nothing comes after it.
void UnifiedTables::KeepLimit(std::span<float> outputs) const {
  constexpr float kRounding = 0.5;
  std::vector<int> inks(settings_.outputs);
  for (; !outputs.empty(); outputs = outputs.subspan(inks.size())) {
    const auto printed = outputs.first(inks.size());
    if (std::reduce(printed.begin(), printed.end()) <= settings_.mostInk + kRounding) continue;
    std::ranges::transform(printed, inks.begin(),
                           [](float ink) { return static_cast<int>(std::lround(ink)); });
    if (settings_.reduction->Apply(inks, settings_.mostInk)) std::ranges::copy(inks, printed.begin());
  }
}

std::optional<std::vector<float>> UnifiedTables::ConvertAmounts(std::span<const std::uint8_t> colours) const {
  Prepare();
  Block block(*this);
  const std::size_t inks = block.inks, outputs = settings_.outputs, count = colours.size() / inks;
  std::vector<float> converted(count * outputs);
  for (std::size_t first = 0; first < count; first += block.size) {
    block.count = std::min(block.size, count - first);
    for (std::size_t i = 0; i < block.count; ++i)
      for (std::size_t ink = 0; ink < inks; ++ink)
        block.bytes[ink * block.size + i] = colours[(first + i) * inks + ink];
    if (!Interpolate(block)) return std::nullopt;
    for (std::size_t i = 0; i < block.count; ++i)
      std::copy_n(&block.outputs[i * outputs], outputs, &converted[(first + block.pixels[i]) * outputs]);
  }
  return converted;
}

int UnifiedTables::Convert(const LinkPixels& pixels) const {
  Block block(*this);
  block.keepsLab = settings_.labToProc && settings_.keepsLab && settings_.keepsLab();
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  const bool areAmounts = inNoInk == 0 && inSolid == 255 && pixels.inStep == 1;
  const bool takesAmounts = products_ && outNoInk == 0 && outSolid == 255 && pixels.outStep == 1 &&
                            std::ranges::count(pixels.out, nullptr) == 0;
  for (std::size_t first = 0; first < pixels.count; first += block.size) {
    const PartOfPixels part(pixels, first, std::min(first + block.size, pixels.count));
    const auto& [in, inStep, out, outStep, count] = part.Get();
    block.count = count;
    if (areAmounts)
      block.planes.assign(in.begin(), in.end());
    else
      for (std::size_t ink = 0; ink < block.inks; ++ink)
        LookUpBytes(in[ink], inStep, &block.bytes[ink * block.size], 1, count, fromCaller_);
    if (!Interpolate(block)) return -1;

    const int inks = static_cast<int>(out.size());
    SeparateAmounts(block.outputs.data(), inks, count, takesAmounts ? out.data() : block.printed.data());
    for (std::size_t ink = 0; ink < out.size() && !takesAmounts; ++ink) {
      const std::uint8_t* const printed = block.printed[ink];
      if (out[ink] && products_)
        LookUpBytes(printed, 1, out[ink], outStep, count, toCaller_);
      else if (out[ink])
        for (std::size_t i = 0; i < count; ++i) out[ink][block.pixels[i] * outStep] = toCaller_[printed[i]];
    }
  }
  return 0;
}
