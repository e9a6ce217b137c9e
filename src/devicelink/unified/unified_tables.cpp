#include "devicelink/unified/unified_tables.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>

#include <boost/unordered/unordered_flat_map.hpp>

#include "devicelink/table/ink_overprints.h"
#include "ink/tprocunified.h"
#include "platform/numeric/bytes.h"
#include "platform/numeric/known_colours.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Pixels that are sorted by their inks together.
constexpr std::size_t kBlock = 4096;
// More points than these come when a pixel needs them.
constexpr std::uint64_t kMostAhead = 300'000;
// Points that one thread takes at a time, and those between two questions whether to go on.
constexpr std::int32_t kPointsAtOnce = 64;
constexpr std::size_t kPointsPerStep = 8192;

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
  // A process ink that comes again over spot inks is like one of them.
  const auto mainChannels = TProcUnified::FindMainChannels(source);
  for (int ink = 0; ink < source.GetNrInks(); ++ink)
    (source.IsInkUsable(ink) && mainChannels[ink] == ink ? grid.channels : spotInks).push_back(ink);
  const std::size_t usable = grid.channels.size();
  grid.channels.insert(grid.channels.end(), spotInks.begin(), spotInks.end());

  if (const auto* const unified = dynamic_cast<const TProcUnified*>(&source))
    for (const auto& [ink, opacity] : unified->GetOpaqueSpotInks())
      grid.opaqueInks |= 1u << (std::ranges::find(spotInks, ink) - spotInks.begin());

  for (std::size_t i = 0; i < spotInks.size(); ++i)
    if (source.IsInkUsable(spotInks[i])) grid.repeatedInks |= 1u << i;

  const auto levels = source.DoGetGridCombinations();
  for (std::size_t i = 0; i < grid.channels.size(); ++i) {
    const int ink = grid.channels[i];
    grid.gradations.push_back(GradationsOf(ink < std::ssize(levels) ? levels[ink] : std::vector<double>(),
                                           source.IsInkUsable(ink) ? kLevels : kLevelsOfSpotInks));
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

  // Tables are shared by all jobs: the thread tells for which one a point is calculated.
  class OfJob {
   public:
    explicit OfJob(const std::stop_token& end) { end_ = &end; }
    ~OfJob() { end_ = nullptr; }
    OfJob(const OfJob&) = delete;
  };

  bool Calculate(const std::uint8_t* gridIndices, float* out) override {
    if (end_ && end_->stop_requested()) return false;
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
  static inline thread_local const std::stop_token* end_ = nullptr;
  const UnifiedTables& tables_;
  const std::uint32_t inks_;
};

UnifiedTables::UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings)
    : grid_(std::move(grid)),
      colours_(std::move(colours)),
      settings_(std::move(settings)),
      hasProducts_((settings_.labToProc || settings_.byLabAndBlack) && grid_.inksAhead > 0 &&
                   grid_.inksAhead <= InkProducts::kMostProcessInks &&
                   grid_.inksAhead < grid_.channels.size()),
      printedInks_(static_cast<int>(grid_.inksAhead),
                   static_cast<int>(grid_.channels.size() - grid_.inksAhead),
                   [this](auto colours, auto labs, const auto& end) {
                     return Calculate(settings_.byLabAndBlack ? settings_.byLabAndBlack->labs : colours_,
                                      colours, labs, end);
                   }) {
  std::uint32_t total;
  points_ = std::make_unique<SharedBuffer>(CountsOf(grid_.gradations), total,
                                           std::vector<std::vector<bool>>(), colours_.valuesPerPoint);
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  for (int byte = 0; byte < 256; ++byte) {
    fromCaller_[byte] = inSolid == inNoInk ? 0 : ToByte(255.0 * (byte - inNoInk) / (inSolid - inNoInk));
    toCaller_[byte] = ToByte(byte / 255.0 * (outSolid - outNoInk) + outNoInk);
  }
}

bool UnifiedTables::CalculateOne(std::span<const double> device, std::span<float> values) const {
  std::unique_lock lock(sampleMutex_, std::defer_lock);
  if (!colours_.isParallel) lock.lock();
  const auto sample =
      samples_.Take([this] { return std::make_unique<PointColours::Sample>(colours_.makeSample()); });
  return (*sample)(device, values);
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
  const std::scoped_lock lock(tablesMutex_);
  auto& place = tables_[inks];
  if (!place) place = MakeTable(inks);
  return *place;
}

bool UnifiedTables::Calculate(const PointColours& kind, std::span<const double> colours,
                              std::span<float> values, const std::stop_token& end) const {
  const std::size_t inks = grid_.channels.size(), perPoint = kind.valuesPerPoint;
  const auto calculate = [&](std::int32_t first, std::int32_t last) {
    const auto sample = kind.makeSample();
    std::vector<double> device;
    for (std::int32_t count; first < last; first += count) {
      if (end.stop_requested()) return -1;
      count = std::min(last - first, kPointsAtOnce);
      device.resize(count * inks);
      for (std::size_t i = 0; i < device.size(); ++i)
        device[i / inks * inks + grid_.channels[i % inks]] = colours[first * inks + i];
      if (!sample(device, values.subspan(first * perPoint, count * perPoint))) return -1;
    }
    return 0;
  };
  const auto count = static_cast<std::int32_t>(values.size() / perPoint);
  return (kind.isParallel ? TQor::ParallelFor(calculate, count, kPointsAtOnce) : calculate(0, count)) == 0;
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
    if (!Calculate(colours_, colours, values)) return false;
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
      // Products need little sorting: fewer pixels stay in the nearest cache.
      : size(GetSize(tables)),
        inks(tables.grid_.channels.size()),
        bytes((inks + tables.settings_.outputs) * size),
        sets(size),
        pixels(size),
        points(size * tables.colours_.valuesPerPoint),
        labs(tables.settings_.labToProc || tables.hasProducts_ ? kLab * size : 0),
        outputs(size * tables.settings_.outputs) {
    for (std::size_t ink = 0; ink < inks; ++ink) planes.push_back(&bytes[ink * size]);
    for (std::size_t ink = 0; ink < tables.settings_.outputs; ++ink)
      printed.push_back(&bytes[(inks + ink) * size]);
  }
  static std::size_t GetSize(const UnifiedTables& tables) {
    return tables.hasProducts_ ? kBlock / 2 : kBlock;
  }
  std::array<float*, 3> GetLabs() { return {labs.data(), &labs[size], &labs[2 * size]}; }

  void ListAll() { std::iota(pixels.begin(), pixels.end(), 0); }
  // Finds which of the channels each pixel has. Answers which of them any has.
  std::uint32_t FindSets(std::span<const int> channels);
  // Lists pixels with the same set together.
  std::vector<Run> Sort(std::span<std::uint32_t> some);
  // Takes Lab for the amounts of the first three inks.
  void ShowLab();

  static constexpr std::size_t kLab = 3;
  bool keepsLab = false;
  std::stop_token end{};
  const std::size_t size;  // the most pixels at once
  std::size_t inks, count = 0;
  std::vector<std::uint8_t> bytes;
  std::vector<const std::uint8_t*> planes;  // as the source numbers its inks
  std::vector<std::uint8_t*> printed;       // in the order of the list
  std::vector<std::uint32_t> sets;
  std::vector<std::uint32_t> pixels;
  boost::unordered_flat_map<std::uint32_t, std::uint32_t> counts{};  // of each set
  std::vector<float> points;                                         // of some pixels
  std::vector<float> labs;                                           // planes of L, a and b
  std::vector<float> outputs;                                        // in the order of the list
  std::vector<std::uint8_t> gathered{};
};

std::uint32_t UnifiedTables::Block::FindSets(std::span<const int> channels) {
  std::fill_n(sets.begin(), count, 0);
  for (std::size_t ink = 0; ink < channels.size(); ++ink) {
    const std::uint8_t* const plane = planes[channels[ink]];
    const std::uint32_t bit = 1u << ink;
    for (std::size_t i = 0; i < count; ++i) sets[i] |= plane[i] ? bit : 0;
  }
  return std::reduce(sets.begin(), sets.begin() + static_cast<std::ptrdiff_t>(count), 0u, std::bit_or());
}

std::vector<UnifiedTables::Run> UnifiedTables::Block::Sort(std::span<std::uint32_t> some) {
  const auto isLikeFirst = [&](std::uint32_t pixel) { return sets[pixel] == sets[some[0]]; };
  if (std::ranges::all_of(some, isLikeFirst)) return {{sets[some[0]], some}};
  std::vector<Run> runs;
  counts.clear();
  for (const std::uint32_t pixel : some)
    if (counts[sets[pixel]]++ == 0) runs.push_back({sets[pixel], {}});
  const std::vector<std::uint32_t> unsorted(some.begin(), some.end());
  std::uint32_t next = 0;
  for (Run& run : runs) {
    run.pixels = some.subspan(next, counts[run.set]);
    next += std::exchange(counts[run.set], next);
  }
  for (const std::uint32_t pixel : unsorted) some[counts[sets[pixel]]++] = pixel;
  return runs;
}

void UnifiedTables::Block::ShowLab() {
  const std::size_t inksOut = printed.size();
  std::ranges::fill(outputs, 0);
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t k = 0; k < std::min(kLab, inksOut); ++k)
      outputs[i * inksOut + k] = static_cast<std::uint8_t>(std::lround(labs[k * size + i]));
}

UnifiedTables::~UnifiedTables() = default;

void UnifiedTables::ForgetPoints() const {
  const std::scoped_lock alone(pointsMutex_);
  if (points_->GetSize() <= settings_.mostMemory) return;
  tables_.clear();
  points_->Forget(grid_.inksAhead);
}

std::shared_ptr<const InkProducts> UnifiedTables::GetProducts(std::uint32_t spots,
                                                              const std::stop_token& end) const {
  if ((spots & grid_.opaqueInks) || (spots & ~grid_.repeatedInks) == 0) return nullptr;
  constexpr std::size_t kMostSets = 64;  // of three megabytes
  std::unique_lock lock(productsMutex_);
  if (products_.size() == kMostSets && !products_.contains(spots)) products_.clear();
  auto& place = products_[spots];
  if (!place) place = std::make_shared<Products>();
  const auto products = place;
  lock.unlock();
  const auto* const made = products->Get(end, [&] { return InkProducts::Make(printedInks_, spots, end); });
  return {products, made ? made->get() : nullptr};
}

bool UnifiedTables::InterpolatePoints(Block& block, std::span<std::uint32_t> pixels, float* points) const {
  if (points_->GetSize() > settings_.mostMemory) ForgetPoints();
  const std::shared_lock inUse(pointsMutex_);
  const PointCalculation::OfJob job(block.end);
  block.FindSets(grid_.channels);
  std::array<const std::uint8_t*, SharedBuffer::kMostInks> planes;
  for (const auto& [set, some] : block.Sort(pixels)) {
    // Paper belongs to every set.
    const std::uint32_t printing = std::max<std::uint32_t>(set, 1);
    std::size_t inks = 0;
    for (std::uint32_t rest = printing; rest != 0; rest &= rest - 1)
      planes[inks++] = block.planes[grid_.channels[std::countr_zero(rest)]];
    if (!GetTable(printing).RegularInterpolate(planes.data(), 1, points, some.size(), some.data()))
      return false;
    points += some.size() * colours_.valuesPerPoint;
  }
  return true;
}

bool UnifiedTables::FindLabs(Block& block) const {
  auto pixels = std::span(block.pixels).first(block.count);
  if (!hasProducts_) return FindLabs(block, {0, pixels});
  const std::uint32_t all = block.FindSets(std::span(grid_.channels).subspan(grid_.inksAhead));
  const auto sets = std::span(block.sets).first(block.count);
  if (all == 0) return FindLabs(block, {0, pixels});
  // Where most pixels have all these inks, the others are converted with them, and then on their own.
  const auto like = std::ranges::count(sets, all);
  const auto products = 2 * like > std::ssize(sets) ? GetProducts(all, block.end) : nullptr;
  if (products) {
    products->Interpolate(GetPlanes(block, all).data(), block.count, block.GetLabs());
    if (like == std::ssize(sets)) return true;
    std::ranges::partition(pixels, [&](std::uint32_t pixel) { return sets[pixel] != all; });
    pixels = pixels.first(pixels.size() - like);
  }
  return std::ranges::all_of(block.Sort(pixels), [&](const Run& run) { return FindLabs(block, run); });
}

bool UnifiedTables::FindLabs(Block& block, const Run& run) const {
  const auto& [spots, pixels] = run;
  const auto labs = block.GetLabs();
  const auto products = spots ? GetProducts(spots, block.end) : nullptr;
  if (block.end.stop_requested()) return false;
  float* const points = block.points.data();
  const std::size_t count = pixels.size();
  if (!products) {
    if (!InterpolatePoints(block, pixels, points)) return false;
    for (std::size_t i = 0; i < count; ++i)
      for (std::size_t k = 0; k < labs.size(); ++k) labs[k][pixels[i]] = points[i * labs.size() + k];
    return true;
  }
  ShowProducts(block, run, *products, {points, points + count, points + 2 * count});
  for (std::size_t k = 0; k < labs.size(); ++k)
    for (std::size_t i = 0; i < count; ++i) labs[k][pixels[i]] = points[k * count + i];
  return true;
}

void UnifiedTables::ShowProducts(Block& block, const Run& run, const InkProducts& products,
                                 std::array<float*, 3> labs) const {
  const std::size_t count = run.pixels.size();
  auto inks = GetPlanes(block, run.set);
  block.gathered.resize(inks.size() * count);
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    std::uint8_t* const some = &block.gathered[ink * count];
    for (std::size_t i = 0; i < count; ++i) some[i] = inks[ink][run.pixels[i]];
    inks[ink] = some;
  }
  products.Interpolate(inks.data(), count, labs);
}

bool UnifiedTables::CalculateAmounts(Block& block) const {
  std::vector<double> device(block.inks);
  for (std::size_t i = 0; i < block.count; ++i) {
    if (block.end.stop_requested()) return false;
    for (std::size_t ink = 0; ink < device.size(); ++ink) device[ink] = 1 - block.planes[ink][i] / 255.0;
    if (!CalculateOne(device, std::span(block.outputs).subspan(i * settings_.outputs, settings_.outputs)))
      return false;
  }
  return true;
}

bool UnifiedTables::FindAmounts(Block& block) const {
  if (settings_.isExact) return CalculateAmounts(block);
  const auto pixels = std::span(block.pixels).first(block.count);
  float* outputs = block.outputs.data();
  if (!hasProducts_) return InterpolatePoints(block, pixels, outputs);
  const auto print = [&](std::span<std::uint32_t> some, float* printed) {
    return std::ranges::all_of(block.Sort(some), [&](const Run& run) {
      return PrintLabs(block, run, std::exchange(printed, printed + run.pixels.size() * settings_.outputs));
    });
  };
  const std::uint32_t all = block.FindSets(std::span(grid_.channels).subspan(grid_.inksAhead));
  const auto sets = std::span(block.sets).first(block.count);
  const auto like = static_cast<std::size_t>(std::ranges::count(sets, all));
  if (2 * like <= sets.size() || like == sets.size() || !GetProducts(all, block.end))
    return print(pixels, outputs);
  // All pixels stay in their order when the few others are converted with most, and then on their own.
  if (!PrintLabs(block, {all, pixels}, outputs)) return false;
  std::vector<std::uint32_t> others;
  std::ranges::copy_if(pixels, std::back_inserter(others), [&](auto pixel) { return sets[pixel] != all; });
  std::vector<float> ofOthers(others.size() * settings_.outputs);
  if (!print(others, ofOthers.data())) return false;
  for (std::size_t i = 0; i < others.size(); ++i)
    std::copy_n(&ofOthers[i * settings_.outputs], settings_.outputs, outputs + others[i] * settings_.outputs);
  return true;
}

bool UnifiedTables::PrintLabs(Block& block, const Run& run, float* outputs) const {
  const auto& [spots, pixels] = run;
  const auto products = spots ? GetProducts(spots, block.end) : nullptr;
  if (block.end.stop_requested()) return false;
  if (!products) return InterpolatePoints(block, pixels, outputs);
  const auto labs = block.GetLabs();
  ShowProducts(block, run, *products, labs);

  const InksOfLabAndBlack& printed = *settings_.byLabAndBlack;
  std::vector<float> blacks(pixels.size());
  printed.leastBlack->Interpolate({labs[0], labs[1], labs[2]}, blacks.data(), blacks.size());
  // The block has gathered the inks of the run, one after the other.
  std::vector<float> amounts(block.gathered.size());
  std::ranges::transform(block.gathered, amounts.begin(),
                         [](std::uint8_t ink) { return ink * (1 / 255.0F); });
  std::vector<const float*> planes(block.inks);
  const float* next = amounts.data();
  for (const int channel : GetChannels(spots)) planes[channel] = std::exchange(next, next + blacks.size());
  printed.findBlack(planes, blacks);
  for (float& black : blacks) black = 1 - black;
  return printed.toInks->Interpolate({labs[0], labs[1], labs[2], blacks.data()}, blacks.size(), outputs,
                                     block.end);
}

std::vector<int> UnifiedTables::GetChannels(std::uint32_t spots) const {
  std::vector<int> channels;
  for (std::size_t ink = 0; ink < grid_.channels.size(); ++ink)
    if (ink < grid_.inksAhead || (spots >> (ink - grid_.inksAhead) & 1))
      channels.push_back(grid_.channels[ink]);
  return channels;
}

std::vector<const std::uint8_t*> UnifiedTables::GetPlanes(const Block& block, std::uint32_t spots) const {
  std::vector<const std::uint8_t*> planes;
  for (const int channel : GetChannels(spots)) planes.push_back(block.planes[channel]);
  return planes;
}

bool UnifiedTables::Interpolate(Block& block) const {
  float* const outputs = block.outputs.data();
  block.ListAll();
  if (settings_.labToProc) {
    if (!FindLabs(block)) return false;
    block.ListAll();
    if (block.keepsLab) {
      block.ShowLab();
      return true;
    }
    const auto labs = block.GetLabs();
    settings_.labToProc->Interpolate({labs[0], labs[1], labs[2]}, outputs, block.count);
  } else if (!FindAmounts(block)) {
    return false;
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

// ---- pixels without spot inks ----

void UnifiedTables::UseProcessTable(int points, FindFineCells findFine) {
  findFine_ = std::move(findFine);
  pointsOfProcess_ = settings_.labToProc ? points : 0;
  const auto process = std::span(grid_.channels).first(grid_.inksAhead);
  usesProcessTable_ = !process.empty() && process.size() <= kMostInksOfProcessTable &&
                      std::ranges::none_of(process, [&](int ink) { return solids_.Changes(ink); });
}

const FineTable* UnifiedTables::GetProcessTable(const std::stop_token& end) const {
  const auto* const table = processTable_.Get(end, [&] {
    const auto print = [this](std::span<const std::uint8_t> colours) { return ConvertAmounts(colours); };
    return MakeProcessTable(grid_, settings_.outputs, pointsOfProcess_, print, findFine_, settings_.encoding,
                            end);
  });
  return table ? table->get() : nullptr;
}

void UnifiedTables::FindSpots(const LinkPixels& pixels, std::vector<std::uint32_t>& found) const {
  const bool areAmounts = settings_.encoding == LinkEncoding() && pixels.inStep == 1;
  std::array<std::uint8_t, kBlock> sums{};
  bool hasAny = false;
  for (const int ink : std::span(grid_.channels).subspan(grid_.inksAhead)) {
    const std::uint8_t* plane = pixels.in[ink];
    if (areAmounts && !HasInk(plane, pixels.count)) continue;
    hasAny = true;
    for (std::size_t i = 0; i < pixels.count; ++i, plane += pixels.inStep) sums[i] |= fromCaller_[*plane];
  }
  found.resize(hasAny ? pixels.count + 1 : 0);
  std::size_t count = 0;
  for (std::size_t i = 0; hasAny && i < pixels.count; ++i) {
    found[count] = static_cast<std::uint32_t>(i);
    count += sums[i] != 0;
  }
  found.resize(count);
}

// What spot inks print takes long to calculate: images get it from memory where they can.
struct UnifiedTables::Memory {
  Memory(std::size_t inks, std::size_t printedInks)
      : chunks(inks, printedInks, kBlock), known(inks, printedInks), bytes((inks + printedInks) * kBlock) {
    for (std::size_t i = 0; i < inks; ++i) newColours.push_back(&bytes[i * kBlock]);
    for (std::size_t i = 0; i < printedInks; ++i) printed.push_back(&bytes[(inks + i) * kBlock]);
  }
  ChunkOfPixels chunks;
  KnownColours known;
  std::vector<std::uint8_t> bytes;
  std::vector<std::uint8_t*> newColours{}, printed{};

  // Noise hardly ever repeats a colour. After some parts with mostly new ones many go without memory.
  bool IsOfUse() { return without == 0 || --without == 0; }
  void Judge(std::size_t colours) {
    constexpr int kParts = 4, kWithout = 28;
    ofParts += colours;
    if (++parts < kParts) return;
    if (2 * ofParts > kParts * kBlock) without = kWithout;
    parts = 0;
    ofParts = 0;
  }
  int parts = 0, without = 0;
  std::size_t ofParts = 0;
};

bool UnifiedTables::HasSpots(const LinkPixels& pixels) const {
  const auto spots = std::span(grid_.channels).subspan(grid_.inksAhead);
  return std::ranges::any_of(spots, [&, count = pixels.count](int ink) {
    const std::uint8_t* plane = pixels.in[ink];
    if (pixels.inStep == 1) return fromCaller_[*plane] != 0 || std::memcmp(plane, plane + 1, count - 1) != 0;
    for (std::size_t i = 0; i < count; ++i, plane += pixels.inStep)
      if (fromCaller_[*plane] != 0) return true;
    return false;
  });
}

int UnifiedTables::Convert(const LinkPixels& pixels) const {
  if (settings_.labToProc && settings_.keepsLab && settings_.keepsLab())
    return ConvertColours(pixels, Shown::labs);
  const auto memory =
      memories_.Take([this] { return std::make_unique<Memory>(grid_.channels.size(), settings_.outputs); });
  for (std::size_t first = 0; first < pixels.count; first += kBlock) {
    const PartOfPixels part(pixels, first, std::min(first + kBlock, pixels.count));
    const bool isKnown = (!usesProcessTable_ || HasSpots(part.Get())) && memory->IsOfUse();
    const int result = isKnown ? ConvertWith(*memory, part.Get()) : ConvertColours(part.Get(), Shown::inks);
    if (result != 0) return result;
  }
  return 0;
}

int UnifiedTables::ConvertWith(Memory& memory, const LinkPixels& pixels) const {
  return memory.chunks.ConvertAll(pixels, [&](const LinkPixels& chunk) {
    const auto newColours = memory.known.Find(chunk.in.data(), chunk.count, chunk.out.data());
    memory.Judge(newColours.size());
    if (newColours.empty()) return 0;
    for (std::size_t ink = 0; ink < chunk.in.size(); ++ink)
      std::ranges::transform(newColours, memory.newColours[ink],
                             [plane = chunk.in[ink]](std::uint32_t pixel) { return plane[pixel]; });
    const std::vector<const std::uint8_t*> in(memory.newColours.begin(), memory.newColours.end());
    const LinkPixels some{.in = in,
                          .inStep = 1,
                          .out = memory.printed,
                          .outStep = 1,
                          .count = newColours.size(),
                          .end = chunk.end};
    if (ConvertColours(some, Shown::inks) != 0) return -1;
    memory.known.Add(memory.printed.data(), chunk.out.data());
    return 0;
  });
}

int UnifiedTables::ConvertColours(const LinkPixels& pixels, Shown shown) const {
  const auto block = blocks_.Take([this] { return std::make_unique<Block>(*this); });
  block->end = pixels.GetEnd();
  block->keepsLab = shown == Shown::labs;
  std::vector<std::uint32_t> withSpots;
  const bool usesTable = usesProcessTable_ && shown == Shown::inks;
  for (std::size_t first = 0; first < pixels.count; first += block->size) {
    const PartOfPixels chunk(pixels, first, std::min(first + block->size, pixels.count));
    const LinkPixels& part = chunk.Get();
    if (usesTable) FindSpots(part, withSpots);
    if (!usesTable || withSpots.size() == part.count) {
      if (!ConvertBlock(*block, part)) return -1;
      continue;
    }
    const FineTable* const table = GetProcessTable(block->end);
    if (!table) return -1;
    if (withSpots.empty())
      PrintProcess(*table, part);
    else if (!ConvertSome(*block, part, withSpots, *table))
      return -1;
  }
  return 0;
}

void UnifiedTables::PrintProcess(const FineTable& table, const LinkPixels& pixels) const {
  std::array<const std::uint8_t*, kMostInksOfProcessTable> inks{};
  for (std::size_t ink = 0; ink < grid_.inksAhead; ++ink) inks[ink] = pixels.in[grid_.channels[ink]];
  LinkPixels process = pixels;
  process.in = std::span(inks).first(grid_.inksAhead);
  table.Convert(process);
}

bool UnifiedTables::ConvertSome(Block& block, const LinkPixels& pixels, std::span<const std::uint32_t> some,
                                const FineTable& others) const {
  block.count = some.size();
  for (std::size_t ink = 0; ink < block.inks; ++ink) {
    std::uint8_t* const amounts = &block.bytes[ink * block.size];
    std::ranges::transform(some, amounts, [&, plane = pixels.in[ink]](std::uint32_t pixel) {
      return fromCaller_[plane[pixel * pixels.inStep]];
    });
    block.planes[ink] = amounts;
  }
  // The planes may be those that are read.
  PrintProcess(others, pixels);
  if (!Interpolate(block)) return false;
  SeparateAmounts(block.outputs.data(), static_cast<int>(block.printed.size()), block.count,
                  block.printed.data());
  for (std::size_t ink = 0; ink < block.printed.size(); ++ink)
    for (std::size_t i = 0; pixels.out[ink] && i < block.count; ++i)
      pixels.out[ink][some[block.pixels[i]] * pixels.outStep] = toCaller_[block.printed[ink][i]];
  return true;
}

bool UnifiedTables::ConvertBlock(Block& block, const LinkPixels& pixels) const {
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  const bool areAmounts = inNoInk == 0 && inSolid == 255 && pixels.inStep == 1;
  const bool takesAmounts =
      outNoInk == 0 && outSolid == 255 && pixels.outStep == 1 && std::ranges::count(pixels.out, nullptr) == 0;
  const auto& [in, inStep, out, outStep, count, end] = pixels;
  block.count = count;
  for (std::size_t ink = 0; ink < block.inks; ++ink) {
    std::uint8_t* const amounts = &block.bytes[ink * block.size];
    block.planes[ink] = areAmounts ? in[ink] : amounts;
    if (!areAmounts) LookUpBytes(in[ink], inStep, amounts, 1, count, fromCaller_);
  }
  if (!Interpolate(block)) return false;

  const int inks = static_cast<int>(out.size());
  const bool inOrder = std::ranges::is_sorted(std::span(block.pixels).first(count));
  const bool isDone = inOrder && takesAmounts;
  SeparateAmounts(block.outputs.data(), inks, count, isDone ? out.data() : block.printed.data());
  for (std::size_t ink = 0; ink < out.size() && !isDone; ++ink) {
    const std::uint8_t* const printed = block.printed[ink];
    if (out[ink] && inOrder)
      LookUpBytes(printed, 1, out[ink], outStep, count, toCaller_);
    else if (out[ink])
      for (std::size_t i = 0; i < count; ++i) out[ink][block.pixels[i] * outStep] = toCaller_[printed[i]];
  }
  return true;
}
