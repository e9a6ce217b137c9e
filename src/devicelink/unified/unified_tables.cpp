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
      products_(settings_.labToProc ? 1 + grid_.channels.size() - grid_.inksAhead : 0),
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
      : inks(tables.grid_.channels.size()),
        bytes((inks + tables.settings_.outputs) * kBlock),
        combinations(kBlock),
        pixels(kBlock),
        counts(tables.tables_.size()),
        points(kBlock * tables.colours_.valuesPerPoint),
        labs(tables.settings_.labToProc ? points.size() : 0),
        outputs(kBlock * tables.settings_.outputs) {
    for (std::size_t ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * kBlock]);
    for (std::size_t ink = 0; ink < tables.settings_.outputs; ++ink)
      printed.push_back(&bytes[(inks + ink) * kBlock]);
    ListAll();
  }

  struct Run {
    std::uint16_t combination;
    std::uint32_t first, count;
  };
  void ListAll() { std::iota(pixels.begin(), pixels.end(), 0); }
  // Finds which of the channels a part of the listed pixels has, and lists those with the same ones together.
  // All sets of more than so many channels count as the one of all channels.
  std::vector<Run> Sort(std::span<const int> channels, std::size_t first, std::size_t size,
                        int mostApart = SharedBuffer::kMostInks);
  // Takes Lab for the amounts of the first three inks, where points hold it.
  void ShowLab();

  bool keepsLab = false;
  std::size_t inks, count = 0;
  std::vector<std::uint8_t> bytes;
  std::vector<const std::uint8_t*> planes;  // as the source numbers its inks
  std::vector<std::uint8_t*> printed;       // in the order of the list
  std::vector<std::uint16_t> combinations;
  std::vector<std::uint32_t> pixels;
  std::vector<std::uint32_t> counts;  // of each combination; all 0 between two calls
  std::vector<float> points;          // in the order of the list
  std::vector<float> labs;            // planes of L, a and b, in the order of the pixels
  std::vector<float> outputs;         // in the order of the list
  std::vector<std::uint8_t> gathered{};
};

std::vector<UnifiedTables::Block::Run> UnifiedTables::Block::Sort(std::span<const int> channels,
                                                                  std::size_t first, std::size_t size,
                                                                  int mostApart) {
  std::fill_n(combinations.begin(), count, 0);
  for (std::size_t ink = 0; ink < channels.size(); ++ink) {
    const std::uint8_t* const plane = planes[channels[ink]];
    const auto bit = static_cast<std::uint16_t>(1 << ink);
    for (std::size_t i = 0; i < count; ++i) combinations[i] |= plane[i] ? bit : 0;
  }
  if (mostApart < std::ssize(channels))
    for (std::uint16_t& combination : std::span(combinations).first(count))
      if (std::popcount(combination) > mostApart)
        combination = static_cast<std::uint16_t>((1 << channels.size()) - 1);
  const std::vector<std::uint32_t> some(&pixels[first], &pixels[first] + size);
  const auto isLikeFirst = [&](std::uint32_t pixel) { return combinations[pixel] == combinations[some[0]]; };
  if (std::ranges::all_of(some, isLikeFirst))
    return {{combinations[some[0]], static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(size)}};

  std::vector<Run> runs;
  for (const std::uint32_t pixel : some)
    if (counts[combinations[pixel]]++ == 0) runs.push_back({combinations[pixel], 0, 0});
  auto next = static_cast<std::uint32_t>(first);
  for (Run& run : runs) {
    run.first = next;
    run.count = std::exchange(counts[run.combination], next);
    next += run.count;
  }
  for (const std::uint32_t pixel : some) pixels[counts[combinations[pixel]]++] = pixel;
  for (const Run& run : runs) counts[run.combination] = 0;
  return runs;
}

void UnifiedTables::Block::ShowLab() {
  constexpr std::size_t kValues = 3;
  const std::size_t inksOut = printed.size();
  std::ranges::fill(outputs, 0);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t k = 0; k < std::min(kValues, inksOut); ++k)
      outputs[i * inksOut + k] = static_cast<std::uint8_t>(std::lround(labs[k * kBlock + i]));
}

void UnifiedTables::ForgetPoints() const {
  const std::scoped_lock alone(pointsMutex_);
  if (points_->GetSize() <= settings_.mostMemory) return;
  for (auto& table : tables_) delete table.exchange(nullptr);
  points_->Forget(grid_.inksAhead);
}

bool UnifiedTables::Prepare() const {
  if (products_.empty()) return true;
  const std::size_t spotInks = grid_.channels.size() - grid_.inksAhead;
  for (std::size_t ink = 0; ink < spotInks; ++ink) GetProducts(1u << ink);
  GetProducts((1u << spotInks) - 1);
  return true;
}

const InkProducts* UnifiedTables::GetProducts(std::uint32_t spots) const {
  Products& products = products_[std::popcount(spots) > 1 ? 0 : std::bit_width(spots)];
  std::call_once(products.isMade, [&] {
    const std::size_t inks = grid_.channels.size(), processInks = grid_.inksAhead;
    const std::size_t printing = processInks + std::popcount(spots);
    const auto toLab = [&](std::span<const double> some, std::span<float> labs) {
      std::vector<double> colours(some.size() / printing * inks, 1.0);
      for (std::size_t i = 0; i < colours.size(); i += inks) {
        std::copy_n(some.begin(), processInks, &colours[i]);
        some = some.subspan(processInks);
        for (std::uint32_t rest = spots; rest != 0; rest &= rest - 1, some = some.subspan(1))
          colours[i + processInks + std::countr_zero(rest)] = some.front();
      }
      return Calculate(colours, labs);
    };
    products.made = InkProducts::Make(static_cast<int>(processInks), std::popcount(spots), toLab);
  });
  return products.made.get();
}

bool UnifiedTables::InterpolatePoints(Block& block, std::size_t first, std::size_t size,
                                      float* points) const {
  if (points_->GetSize() > settings_.mostMemory) ForgetPoints();
  const std::shared_lock inUse(pointsMutex_);
  std::array<const std::uint8_t*, SharedBuffer::kMostInks> planes;
  for (const auto& [combination, from, count] : block.Sort(grid_.channels, first, size)) {
    // Paper belongs to every combination.
    const std::uint32_t printing = std::max<std::uint32_t>(combination, 1);
    std::size_t inks = 0;
    for (std::uint32_t rest = printing; rest != 0; rest &= rest - 1)
      planes[inks++] = block.planes[grid_.channels[std::countr_zero(rest)]];
    if (!GetTable(printing).RegularInterpolate(planes.data(), 1, points + from * colours_.valuesPerPoint,
                                               count, &block.pixels[from]))
      return false;
  }
  return true;
}

bool UnifiedTables::FindLabs(Block& block) const {
  const auto processInks = std::span(grid_.channels).first(grid_.inksAhead),
             spotInks = std::span(grid_.channels).subspan(grid_.inksAhead);
  float *const labs = block.labs.data(), *const points = block.points.data();
  const auto runs = block.Sort(spotInks, 0, block.count, 1);
  for (const auto& [spots, first, count] : runs) {
    const std::uint32_t* const pixels = &block.pixels[first];
    const InkProducts* const products = spots ? GetProducts(spots) : nullptr;
    if (!products) {
      if (!InterpolatePoints(block, first, count, points)) return false;
      for (std::size_t i = 0; i < count; ++i)
        for (std::size_t k = 0; k < 3; ++k) labs[k * kBlock + pixels[i]] = points[(first + i) * 3 + k];
      continue;
    }
    std::vector<const std::uint8_t*> inks;
    for (const int ink : processInks) inks.push_back(block.planes[ink]);
    for (std::uint32_t rest = spots; rest != 0; rest &= rest - 1)
      inks.push_back(block.planes[spotInks[std::countr_zero(rest)]]);
    if (runs.size() == 1) {
      products->Interpolate(inks.data(), count, {labs, labs + kBlock, labs + 2 * kBlock});
      continue;
    }
    block.gathered.resize(inks.size() * count);
    for (std::size_t ink = 0; ink < inks.size(); ++ink) {
      std::uint8_t* const some = &block.gathered[ink * count];
      for (std::size_t i = 0; i < count; ++i) some[i] = inks[ink][pixels[i]];
      inks[ink] = some;
    }
    products->Interpolate(inks.data(), count, {points, points + kBlock, points + 2 * kBlock});
    for (std::size_t k = 0; k < 3; ++k)
      for (std::size_t i = 0; i < count; ++i) labs[k * kBlock + pixels[i]] = points[k * kBlock + i];
  }
  block.ListAll();
  return true;
}

bool UnifiedTables::Interpolate(Block& block) const {
  float* const outputs = block.outputs.data();
  if (!settings_.labToProc) {
    block.ListAll();
    if (!InterpolatePoints(block, 0, block.count, outputs)) return false;
  } else {
    if (!FindLabs(block)) return false;
    if (block.keepsLab) {
      block.ShowLab();
      return true;
    }
    const float* const labs = block.labs.data();
    settings_.labToProc->Interpolate({labs, labs + kBlock, labs + 2 * kBlock}, outputs, block.count);
  }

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
  Block block(*this);
  const std::size_t inks = block.inks, outputs = settings_.outputs, count = colours.size() / inks;
  std::vector<float> converted(count * outputs);
  for (std::size_t first = 0; first < count; first += kBlock) {
    block.count = std::min(kBlock, count - first);
    for (std::size_t i = 0; i < block.count; ++i)
      for (std::size_t ink = 0; ink < inks; ++ink)
        block.bytes[ink * kBlock + i] = colours[(first + i) * inks + ink];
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
  const bool inOrder = settings_.labToProc != nullptr;
  const bool takesAmounts = inOrder && outNoInk == 0 && outSolid == 255 && pixels.outStep == 1 &&
                            std::ranges::count(pixels.out, nullptr) == 0;
  // Products hardly need sorting: fewer pixels stay in the nearest cache.
  const std::size_t atOnce = inOrder ? kBlock / 8 : kBlock;
  for (std::size_t first = 0; first < pixels.count; first += atOnce) {
    const PartOfPixels part(pixels, first, std::min(first + atOnce, pixels.count));
    const auto& [in, inStep, out, outStep, count] = part.Get();
    block.count = count;
    if (areAmounts)
      block.planes.assign(in.begin(), in.end());
    else
      for (std::size_t ink = 0; ink < block.inks; ++ink)
        LookUpBytes(in[ink], inStep, &block.bytes[ink * kBlock], 1, count, fromCaller_);
    if (!Interpolate(block)) return -1;

    const int inks = static_cast<int>(out.size());
    SeparateAmounts(block.outputs.data(), inks, count, takesAmounts ? out.data() : block.printed.data());
    for (std::size_t ink = 0; ink < out.size() && !takesAmounts; ++ink) {
      const std::uint8_t* const printed = block.printed[ink];
      if (out[ink] && inOrder)
        LookUpBytes(printed, 1, out[ink], outStep, count, toCaller_);
      else if (out[ink])
        for (std::size_t i = 0; i < count; ++i) out[ink][block.pixels[i] * outStep] = toCaller_[printed[i]];
    }
  }
  return 0;
}
