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
#include "devicelink/unified/least_black.h"
#include "ink/tprocunified.h"
#include "platform/numeric/bytes.h"
#include "platform/numeric/known_colours.h"
#include "platform/numeric/lab_to_proc_table.h"
#include "platform/parallel/parallel_for.h"

namespace {

// Pixels that are sorted by their inks together.
constexpr std::size_t kBlock = 4096;
constexpr std::size_t kLab = 3;
// Colours below that lightness change a lot with each dot of black: products miss them.
constexpr float kShadows = 20;
// Beside the spot inks of a pixel: it has few of them, and nothing else.
constexpr std::uint32_t kFewAlone = 1u << 31;
// Of pixels that no products tell.
constexpr std::uint32_t kAllInks = ~0U;

// Behind the inks of each point the sum of their squares. Between points it tells how far these lie apart.
PointColours AddSquares(PointColours colours) {
  const std::size_t inks = colours.valuesPerPoint++;
  colours.makeSample = [inks, makeSample = std::move(colours.makeSample)]() -> PointColours::Sample {
    return [inks, sample = makeSample(), amounts = std::vector<float>()](std::span<const double> device,
                                                                         std::span<float> values) mutable {
      amounts.resize(values.size() / (inks + 1) * inks);
      if (!sample(device, amounts)) return false;
      for (std::span<const float> rest = amounts; !rest.empty(); rest = rest.subspan(inks)) {
        const auto printed = rest.first(inks);
        std::ranges::copy(printed, values.begin());
        values[inks] = std::inner_product(printed.begin(), printed.end(), printed.begin(), 0.0F);
        values = values.subspan(inks + 1);
      }
      return true;
    };
  };
  return colours;
}

std::uint8_t ToByte(double value) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(value, 0.0, 255.0)));
}

}  // namespace

UnifiedTables::UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings)
    : grid_(std::move(grid)),
      settings_(std::move(settings)),
      points_(grid_, colours, settings_.mostMemory),
      labs_(settings_.byLabAndBlack ? std::make_unique<const GridPoints>(grid_, settings_.byLabAndBlack->labs,
                                                                         settings_.mostMemory)
                                    : nullptr),
      hasProducts_((settings_.labToProc || labs_) && grid_.inksAhead > 0 &&
                   grid_.inksAhead <= InkProducts::kMostProcessInks &&
                   grid_.inksAhead < grid_.channels.size()),
      printedInks_(static_cast<int>(grid_.inksAhead),
                   static_cast<int>(grid_.channels.size() - grid_.inksAhead),
                   [this](auto colours, auto labs, const auto& end) {
                     return (labs_ ? *labs_ : points_).Calculate(colours, labs, end);
                   }) {
  if (labs_ && !hasProducts_) labsOfAll_ = LabsOfInks::Make(grid_, *labs_, settings_.mostMemory);
  if (labs_)
    singleColours_ =
        std::make_unique<ColoursOnDemand>(grid_.channels.size(), settings_.outputs * sizeof(float));
  if (labs_ && !hasProducts_)
    overprints_ = std::make_unique<OverprintsOnDemand>(grid_.channels.size(), settings_.outputs);
  if (labs_ && settings_.byLabAndBlack->findTeller) {
    gridWithTraces_ = grid_.WithTraces();
    pointsApart_ = std::make_unique<const GridPoints>(gridWithTraces_, AddSquares(std::move(colours)),
                                                      settings_.mostMemory);
  }
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  for (int byte = 0; byte < 256; ++byte) {
    fromCaller_[byte] = inSolid == inNoInk ? 0 : ToByte(255.0 * (byte - inNoInk) / (inSolid - inNoInk));
    toCaller_[byte] = ToByte(byte / 255.0 * (outSolid - outNoInk) + outNoInk);
  }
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
        points(size * std::max(kLab, tables.settings_.outputs)),
        labs(tables.settings_.labToProc || tables.labs_ ? kLab * size : 0),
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
  // The same of the spot inks, with a mark for those that print alone. The answer has none.
  std::uint32_t FindSpots(const UnifiedGrid& grid);
  // Lists pixels with the same set together.
  std::vector<Run> Sort(std::span<std::uint32_t> some);
  // Takes Lab for the amounts of the first three inks.
  void ShowLab();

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

std::uint32_t UnifiedTables::Block::FindSpots(const UnifiedGrid& grid) {
  constexpr int kFew = 3;
  const auto channels = std::span(grid.channels);
  const std::uint32_t all = FindSets(channels.subspan(grid.inksAhead));
  if (all == 0) return all;
  std::array<std::uint8_t, kBlock> process{};
  for (const int ink : channels.first(grid.inksAhead))
    for (std::size_t i = 0; i < count; ++i) process[i] |= planes[ink][i];
  for (std::size_t i = 0; i < count; ++i)
    if (process[i] == 0 && sets[i] != 0 && std::popcount(sets[i]) <= kFew) sets[i] |= kFewAlone;
  return all;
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

std::shared_ptr<const InkProducts> UnifiedTables::GetProducts(std::uint32_t spots,
                                                              const std::stop_token& end) const {
  if (!hasProducts_ || (spots & (grid_.opaqueInks | kFewAlone)) || (spots & ~grid_.repeatedInks) == 0)
    return nullptr;
  constexpr std::size_t kMostSets = 512;  // of up to 300 kilobytes
  std::unique_lock lock(productsMutex_);
  // Each part of a page may have more of them in turns: most stay when any one goes.
  if (products_.size() == kMostSets && !products_.contains(spots))
    products_.erase(std::next(products_.begin(), static_cast<std::ptrdiff_t>(anySet_() % kMostSets)));
  auto& place = products_[spots];
  if (!place) place = std::make_shared<Products>();
  const auto products = place;
  lock.unlock();
  const auto* const made = products->Get(end, [&] { return InkProducts::Make(printedInks_, spots, end); });
  return {products, made ? made->get() : nullptr};
}

bool UnifiedTables::Interpolate(const GridPoints& points, Block& block, std::span<std::uint32_t> pixels,
                                float* values) const {
  block.FindSets(grid_.channels);
  return points.Interpolate(block.Sort(pixels), block.planes, values, block.end);
}

bool UnifiedTables::FindLabs(Block& block) const {
  auto pixels = std::span(block.pixels).first(block.count);
  const auto find = [&](const Run& run) {
    const std::size_t count = run.pixels.size();
    std::vector<float> found(kLab * count);
    if (!FindLabs(block, run, {found.data(), &found[count], &found[2 * count]})) return false;
    const auto labs = block.GetLabs();
    for (std::size_t k = 0; k < kLab; ++k)
      for (std::size_t i = 0; i < count; ++i) labs[k][run.pixels[i]] = found[k * count + i];
    return true;
  };
  if (!hasProducts_) return find({0, pixels});
  const std::uint32_t all = block.FindSpots(grid_);
  const auto sets = std::span(block.sets).first(block.count);
  if (all == 0) return find({0, pixels});
  // Where most pixels have all these inks, the others are converted with them, and then on their own.
  const auto like = std::ranges::count(sets, all);
  const auto products = 2 * like > std::ssize(sets) ? GetProducts(all, block.end) : nullptr;
  if (products) {
    products->Interpolate(GetPlanes(block, all).data(), block.count, block.GetLabs());
    if (like == std::ssize(sets)) return true;
    std::ranges::partition(pixels, [&](std::uint32_t pixel) { return sets[pixel] != all; });
    pixels = pixels.first(pixels.size() - like);
  }
  return std::ranges::all_of(block.Sort(pixels), find);
}

bool UnifiedTables::FindLabs(Block& block, const Run& run, std::array<float*, 3> labs) const {
  const std::size_t count = run.pixels.size();
  const auto products = GetProducts(run.set, block.end);
  if (block.end.stop_requested()) return false;
  if (products) {
    products->Interpolate(Gather(block, run).data(), count, labs);
    return true;
  }
  if (labsOfAll_) return labsOfAll_->Find(Gather(block, run), count, labs, block.end);
  if (labs_) {
    std::vector<std::uint32_t> all(count);
    std::iota(all.begin(), all.end(), 0);
    return CalculateLabs(block, run, all, labs);
  }
  float* const points = block.points.data();
  if (!Interpolate(points_, block, run.pixels, points)) return false;
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t k = 0; k < kLab; ++k) labs[k][i] = points[i * kLab + k];
  return true;
}

bool UnifiedTables::CalculateLabs(const Block& block, const Run& run, std::span<const std::uint32_t> places,
                                  std::array<float*, 3> labs) const {
  if (block.end.stop_requested()) return false;
  std::vector<double> device(places.size() * block.inks);
  for (std::size_t i = 0; i < device.size(); ++i)
    device[i] = 1 - block.planes[i % block.inks][run.pixels[places[i / block.inks]]] / 255.0;
  std::vector<float> found(places.size() * kLab);
  if (!places.empty() && !labs_->CalculateSome(device, found)) return false;
  for (std::size_t i = 0; i < found.size(); ++i) labs[i % kLab][places[i / kLab]] = found[i];
  return true;
}

std::vector<const std::uint8_t*> UnifiedTables::Gather(Block& block, const Run& run) const {
  const std::size_t count = run.pixels.size();
  auto inks = GetPlanes(block, run.set);
  // All pixels in their order need no copies.
  if (count == block.count && std::ranges::is_sorted(run.pixels)) return inks;
  block.gathered.resize(inks.size() * count);
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    std::uint8_t* const some = &block.gathered[ink * count];
    for (std::size_t i = 0; i < count; ++i) some[i] = inks[ink][run.pixels[i]];
    inks[ink] = some;
  }
  return inks;
}

bool UnifiedTables::CalculateAmounts(const Block& block, std::uint32_t pixel, std::span<float> inks) const {
  std::array<double, SharedBuffer::kMostInks> device;
  if (block.end.stop_requested()) return false;
  for (std::size_t ink = 0; ink < block.inks; ++ink) device[ink] = 1 - block.planes[ink][pixel] / 255.0;
  return points_.CalculateSome(std::span(device).first(block.inks), inks);
}

bool UnifiedTables::PrintSingleColours(const Block& block, std::span<const std::uint32_t> pixels,
                                       std::span<float* const> outputs) const {
  if (pixels.empty()) return true;
  const std::size_t bytes = settings_.outputs * sizeof(float);
  std::vector<std::uint8_t> colours, printed(pixels.size() * bytes);
  colours.reserve(pixels.size() * block.inks);
  for (const std::uint32_t pixel : pixels)
    for (std::size_t ink = 0; ink < block.inks; ++ink) colours.push_back(block.planes[ink][pixel]);
  std::vector<float> inks(settings_.outputs);
  const bool isDone = singleColours_->Print(colours, printed, [&](std::size_t i, auto to) {
    if (!CalculateAmounts(block, pixels[i], inks)) return false;
    std::memcpy(to.data(), inks.data(), bytes);
    return true;
  });
  for (std::size_t i = 0; isDone && i < pixels.size(); ++i)
    std::memcpy(outputs[i], &printed[i * bytes], bytes);
  return isDone;
}

bool UnifiedTables::FindAmounts(Block& block) const {
  const auto pixels = std::span(block.pixels).first(block.count);
  float* outputs = block.outputs.data();
  if (settings_.isExact)
    return std::ranges::all_of(pixels, [&, inks = settings_.outputs](std::uint32_t i) {
      return CalculateAmounts(block, i, {outputs + i * inks, inks});
    });
  if (!labs_) return Interpolate(points_, block, pixels, outputs);
  if (!pointsApart_) return PrintColours(block, pixels, outputs);

  using ToldBy = InksOfLabAndBlack::ToldBy;
  std::vector<ToldBy> tellers(pixels.size());
  for (const std::uint32_t pixel : pixels)
    tellers[pixel] = settings_.byLabAndBlack->findTeller(block.planes, pixel);
  std::span<std::uint32_t> rest = pixels;
  const auto take = [&](ToldBy teller) {
    const auto others =
        std::ranges::stable_partition(rest, [&](auto pixel) { return tellers[pixel] == teller; });
    const auto taken = rest.first(rest.size() - others.size());
    rest = rest.subspan(taken.size());
    return taken;
  };
  const std::size_t inks = settings_.outputs;
  const auto byThemselves = take(ToldBy::itself);
  std::vector<float*> places;
  for (std::size_t i = 0; i < byThemselves.size(); ++i)
    places.push_back(std::exchange(outputs, outputs + inks));
  if (!PrintSingleColours(block, byThemselves, places)) return false;
  const auto byPoints = take(ToldBy::points);
  return (byPoints.empty() || PrintByPoints(block, byPoints, outputs)) &&
         (rest.empty() || PrintColours(block, rest, outputs + byPoints.size() * inks));
}

bool UnifiedTables::PrintByPoints(Block& block, std::span<std::uint32_t> pixels, float* outputs) const {
  // Of 255, from their mixture: points that lie further apart have other inks in the place of these, which
  // print another colour together.
  constexpr float kOthers = 32;
  const std::size_t inks = settings_.outputs;
  std::vector<float> mixed(pixels.size() * (inks + 1));
  if (!Interpolate(*pointsApart_, block, pixels, mixed.data())) return false;
  std::vector<std::uint32_t> steep;
  std::vector<float*> places;
  for (std::size_t i = 0; i < pixels.size(); ++i, outputs += inks) {
    const auto mixture = std::span(mixed).subspan(i * (inks + 1), inks);
    std::ranges::copy(mixture, outputs);
    const float squares = std::inner_product(mixture.begin(), mixture.end(), mixture.begin(), 0.0F);
    if (mixed[i * (inks + 1) + inks] - squares <= kOthers * kOthers) continue;
    steep.push_back(pixels[i]);
    places.push_back(outputs);
  }
  return PrintSingleColours(block, steep, places);
}

bool UnifiedTables::PrintColours(Block& block, std::span<std::uint32_t> pixels, float* outputs) const {
  if (!hasProducts_) return PrintLabs(block, {kAllInks, pixels}, outputs);
  const auto print = [&](std::span<std::uint32_t> some, float* printed) {
    return std::ranges::all_of(block.Sort(some), [&](const Run& run) {
      return PrintLabs(block, run, std::exchange(printed, printed + run.pixels.size() * settings_.outputs));
    });
  };
  const std::uint32_t all = block.FindSpots(grid_);
  const auto isOther = [&](std::uint32_t pixel) { return block.sets[pixel] != all; };
  const auto different = static_cast<std::size_t>(std::ranges::count_if(pixels, isOther));
  if (2 * different >= pixels.size() || different == 0 || !GetProducts(all, block.end))
    return print(pixels, outputs);
  // All pixels stay in their order when the few others are converted with most, and then on their own.
  if (!PrintLabs(block, {all, pixels}, outputs)) return false;
  std::vector<std::uint32_t> others;
  std::ranges::copy_if(pixels, std::back_inserter(others), isOther);
  std::vector<float> ofOthers(others.size() * settings_.outputs);
  if (!print(others, ofOthers.data())) return false;
  for (std::size_t i = 0; i < others.size(); ++i) {
    const auto place = std::ranges::lower_bound(pixels, others[i]) - pixels.begin();
    std::copy_n(&ofOthers[i * settings_.outputs], settings_.outputs, outputs + place * settings_.outputs);
  }
  return true;
}

bool UnifiedTables::PrintLabs(Block& block, const Run& run, float* outputs) const {
  const auto& [spots, pixels] = run;
  if (spots == 0) return Interpolate(points_, block, pixels, outputs);
  const auto labs = block.GetLabs();
  std::vector<float> blacks(pixels.size());
  if (!FindColours(block, run, blacks)) return false;
  std::vector<std::uint32_t> steep;
  if (!settings_.byLabAndBlack->toInks->Interpolate({labs[0], labs[1], labs[2], blacks.data()}, blacks.size(),
                                                    outputs, block.end, &steep))
    return false;
  std::vector<float*> places;
  for (std::uint32_t& place : steep) {
    places.push_back(outputs + place * settings_.outputs);
    place = pixels[place];
  }
  return PrintSingleColours(block, steep, places);
}

bool UnifiedTables::FindColours(Block& block, const Run& run, std::span<float> blacks) const {
  const auto labs = block.GetLabs();
  if (!FindLabs(block, run, labs)) return false;
  if (hasProducts_) {
    std::vector<std::uint32_t> shadows;
    for (std::uint32_t i = 0; i < run.pixels.size(); ++i)
      if (labs[0][i] < kShadows) shadows.push_back(i);
    if (!CalculateLabs(block, run, shadows, labs)) return false;
  }
  return !settings_.byLabAndBlack->findBlack || FindBlacks(block, run, blacks);
}

bool UnifiedTables::FindBlacks(Block& block, const Run& run, std::span<float> blacks) const {
  const InksOfLabAndBlack& printed = *settings_.byLabAndBlack;
  const auto labs = block.GetLabs();
  if (printed.leastBlack && !printed.leastBlack->Find({labs[0], labs[1], labs[2]}, blacks, block.end))
    return false;
  const auto channels = GetChannels(run.set);
  const auto inks = Gather(block, run);
  std::vector<float> amounts(inks.size() * blacks.size());
  std::vector<const float*> planes(block.inks);
  for (std::size_t i = 0; i < inks.size(); ++i) {
    float* const some = &amounts[i * blacks.size()];
    std::transform(inks[i], inks[i] + blacks.size(), some,
                   [](std::uint8_t ink) { return ink * (1 / 255.0F); });
    planes[channels[i]] = some;
  }
  printed.findBlack(planes, blacks);
  for (float& black : blacks) black = 1 - black;
  return true;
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

std::shared_ptr<const LabToProcTable> UnifiedTables::GetLabToProc(const std::stop_token& end) const {
  const auto* const made = settings_.labToProc ? labToProc_.Get(end, settings_.labToProc) : nullptr;
  return made ? *made : nullptr;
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
    const auto table = GetLabToProc(block.end);
    if (!table) return false;
    table->Interpolate({labs[0], labs[1], labs[2]}, outputs, block.count);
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

void UnifiedTables::UseProcessTable(int points) {
  pointsOfProcess_ = settings_.labToProc ? points : 0;
  usesProcessTable_ = MayUseProcessTable();
}

void UnifiedTables::UseProcessTable(std::unique_ptr<const GrowingTable> table) {
  growingTable_ = std::move(table);
  usesProcessTable_ = MayUseProcessTable();
}

bool UnifiedTables::Prepare() const { return !growingTable_ || growingTable_->Begin(); }

void UnifiedTables::GoOnWith(const KeptTables& kept) const {
  if (usesProcessTable_ && growingTable_) growingTable_->GoOnWith(kept);
}

void UnifiedTables::Keep() const {
  if (growingTable_) growingTable_->Keep();
}

bool UnifiedTables::MayUseProcessTable() const {
  const auto process = std::span(grid_.channels).first(grid_.inksAhead);
  return !process.empty() && process.size() <= kMostInksOfProcessTable &&
         std::ranges::none_of(process, [&](int ink) { return solids_.Changes(ink); });
}

const md_tetrab* UnifiedTables::GetProcessTable(const std::stop_token& end) const {
  const auto* const table = processTable_.Get(end, [&] {
    const auto print = [this](std::span<const std::uint8_t> colours) { return ConvertAmounts(colours); };
    return MakeProcessTable(grid_, settings_.outputs, pointsOfProcess_, print, settings_.encoding);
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
    const auto convert = [this](const LinkPixels& colours) { return ConvertColours(colours, Shown::inks); };
    const int result = isKnown ? ConvertWith(*memory, part.Get(), convert) : convert(part.Get());
    if (result != 0) return result;
  }
  return 0;
}

int UnifiedTables::FindOtherInks(const LinkPixels& pixels) const {
  // Of 255: where one ink differs by more between neighbours, others take its place.
  constexpr float kOthers = 40;
  const auto block = blocks_.Take([this] { return std::make_unique<Block>(*this); });
  block->end = pixels.GetEnd();
  std::vector<std::uint32_t> apart;
  for (std::size_t first = 0; first < pixels.count; first += block->size) {
    const PartOfPixels part(pixels, first, std::min(first + block->size, pixels.count));
    TakePixels(*block, part.Get());
    block->ListAll();
    std::vector<float> blacks(block->count);
    const auto labs = block->GetLabs();
    apart.clear();
    if (!FindColours(*block, {kAllInks, std::span(block->pixels).first(block->count)}, blacks) ||
        !settings_.byLabAndBlack->toInks->FindApart({labs[0], labs[1], labs[2], blacks.data()}, block->count,
                                                    kOthers, block->end, apart))
      return -1;
    std::fill_n(part.Get().out[0], block->count, 0);
    for (const std::uint32_t pixel : apart) part.Get().out[0][pixel] = 1;
  }
  return 0;
}

int UnifiedTables::MatchOverprints(const LinkPixels& pixels, const Overprints& over) const {
  if (!overprints_) return 0;
  const std::size_t inks = grid_.channels.size();
  std::vector<std::uint32_t> covered = OverprintsOnDemand::FindCovered(over, pixels.count);
  if (covered.empty()) return 0;
  std::vector<std::uint8_t> bytes((inks + 1) * covered.size());
  std::vector<std::uint8_t*> planes;
  for (std::size_t ink = 0; ink <= inks; ++ink) planes.push_back(&bytes[ink * covered.size()]);
  for (std::size_t ink = 0; ink < inks; ++ink)
    std::ranges::transform(covered, planes[ink],
                           [plane = pixels.in[ink]](std::uint32_t pixel) { return plane[pixel]; });
  const std::vector<const std::uint8_t*> in(planes.begin(), planes.end() - 1);
  const LinkPixels some{.in = in,
                        .inStep = 1,
                        .out = std::span(planes).last(1),
                        .outStep = 1,
                        .count = covered.size(),
                        .end = pixels.end};
  const auto memory = memoriesOfOthers_.Take([=] { return std::make_unique<Memory>(inks, 1); });
  const auto find = [this](const LinkPixels& colours) { return FindOtherInks(colours); };
  if ((memory->IsOfUse() ? ConvertWith(*memory, some, find) : find(some)) != 0) return -1;

  std::vector<std::uint8_t> colours;
  std::size_t count = 0;
  for (std::size_t i = 0; i < covered.size(); ++i) {
    if (planes.back()[i] == 0) continue;
    covered[count++] = covered[i];
    for (const std::uint8_t* const plane : in) colours.push_back(fromCaller_[plane[i]]);
  }
  covered.resize(count);
  const auto match = [&](std::size_t i, const LinkPress::Over& its, std::uint8_t* printed) {
    std::array<double, SharedBuffer::kMostInks> device;
    for (std::size_t ink = 0; ink < inks; ++ink) device[ink] = 1 - colours[i * inks + ink] / 255.0;
    return settings_.byLabAndBlack->matchOverprint(std::span(device).first(inks), its, printed);
  };
  return overprints_->Print(pixels, over, covered, colours, match) ? 0 : -1;
}

int UnifiedTables::ConvertWith(Memory& memory, const LinkPixels& pixels,
                               const ChunkOfPixels::Convert& convert) const {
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
    if (convert(some) != 0) return -1;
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
    if (!(withSpots.empty() ? PrintProcess(part) : ConvertSome(*block, part, withSpots))) return -1;
  }
  return 0;
}

bool UnifiedTables::PrintProcess(const LinkPixels& pixels, const std::uint8_t* hints) const {
  std::array<const std::uint8_t*, kMostInksOfProcessTable> inks{};
  for (std::size_t ink = 0; ink < grid_.inksAhead; ++ink) inks[ink] = pixels.in[grid_.channels[ink]];
  LinkPixels process = pixels;
  process.in = std::span(inks).first(grid_.inksAhead);
  if (growingTable_) return growingTable_->Convert(process, hints);
  const md_tetrab* const table = GetProcessTable(pixels.GetEnd());
  if (table)
    md_tetrab_interp(*table, process.in.data(), process.inStep, process.out.data(), process.outStep,
                     process.count, hints);
  return table != nullptr;
}

bool UnifiedTables::ConvertSome(Block& block, const LinkPixels& pixels,
                                std::span<const std::uint32_t> some) const {
  block.count = some.size();
  for (std::size_t ink = 0; ink < block.inks; ++ink) {
    std::uint8_t* const amounts = &block.bytes[ink * block.size];
    std::ranges::transform(some, amounts, [&, plane = pixels.in[ink]](std::uint32_t pixel) {
      return fromCaller_[plane[pixel * pixels.inStep]];
    });
    block.planes[ink] = amounts;
  }
  std::vector<std::uint8_t> areProcess(pixels.count, 1);
  for (const std::uint32_t pixel : some) areProcess[pixel] = 0;
  // The planes may be those that are read.
  if (!PrintProcess(pixels, areProcess.data()) || !Interpolate(block)) return false;
  SeparateAmounts(block.outputs.data(), static_cast<int>(block.printed.size()), block.count,
                  block.printed.data());
  for (std::size_t ink = 0; ink < block.printed.size(); ++ink)
    for (std::size_t i = 0; pixels.out[ink] && i < block.count; ++i)
      pixels.out[ink][some[block.pixels[i]] * pixels.outStep] = toCaller_[block.printed[ink][i]];
  return true;
}

void UnifiedTables::TakePixels(Block& block, const LinkPixels& pixels) const {
  const bool areAmounts =
      settings_.encoding.inNoInk == 0 && settings_.encoding.inSolid == 255 && pixels.inStep == 1;
  block.count = pixels.count;
  for (std::size_t ink = 0; ink < block.inks; ++ink) {
    std::uint8_t* const amounts = &block.bytes[ink * block.size];
    block.planes[ink] = areAmounts ? pixels.in[ink] : amounts;
    if (!areAmounts) LookUpBytes(pixels.in[ink], pixels.inStep, amounts, 1, pixels.count, fromCaller_);
  }
}

bool UnifiedTables::ConvertBlock(Block& block, const LinkPixels& pixels) const {
  const auto& [inNoInk, inSolid, outNoInk, outSolid] = settings_.encoding;
  const bool takesAmounts =
      outNoInk == 0 && outSolid == 255 && pixels.outStep == 1 && std::ranges::count(pixels.out, nullptr) == 0;
  const auto& [in, inStep, out, outStep, count, end] = pixels;
  TakePixels(block, pixels);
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
