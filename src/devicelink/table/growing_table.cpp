#include "devicelink/table/growing_table.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>

#include "devicelink/table/link_press.h"
#include "devicelink/table/mixed_points.h"
#include "platform/numeric/bounded_step.h"
#include "platform/parallel/parallel_for.h"

namespace {

using Press = LinkPress;

constexpr int kWeights = 255;  // of places in a cell

// The Lab difference that a mixture may have from the single colour halfway between its points.
constexpr double kMostOff = 0.7;
// Inks that differ by fewer bytes make no mixture that misses by as much within a part.
constexpr int kJumpInPart = 12;
// Those that make none which is dull.
constexpr int kJumpToKeepColours = 48;

// Points of a part on a grid of three on each input, and those that are mixed, in every way in which the
// inputs do; first those that most cells have.
struct PartGrid {
  explicit PartGrid(int inputs) : corners(FindCorners(inputs, 3)) {
    const std::size_t all = corners.size() - 1;
    for (int point = 0; point < static_cast<int>(CountVertices({.points = 3}, inputs)); ++point) {
      auto& [from, to] = ends.emplace_back();
      for (int input = 0, rest = point; input < inputs; ++input, rest /= 3) {
        from |= std::size_t{rest % 3 == 2} << input;
        to |= std::size_t{rest % 3 > 0} << input;
      }
    }
    for (int count = 1; count <= inputs; ++count)
      for (int point = 0; point < std::ssize(ends); ++point)
        for (std::size_t set = 1; set <= all; ++set)
          if (std::popcount(set) == count && (set & ends[point].first) == 0)
            mixed.emplace_back(point, point + static_cast<int>(corners[set]));
  }

  // Of the part, by the corners between which a point lies halfway.
  std::vector<std::pair<std::size_t, std::size_t>> ends{};
  std::vector<std::size_t> corners;
  std::vector<std::pair<int, int>> mixed{};
};

const PartGrid& GetPartGrid(int inputs) {
  static const auto& grids = *new std::array{PartGrid(1), PartGrid(2), PartGrid(3), PartGrid(4)};
  return grids[inputs - 1];
}

}  // namespace

struct GrowingTable::Parts {
  explicit Parts(std::size_t count) : states(count), points(count) {}

  std::vector<std::atomic<Part>, ZeroedMemory<std::atomic<Part>>> states;
  // Those of quartered ones.
  using Points = std::vector<std::uint8_t>;
  std::vector<std::atomic<const std::uint8_t*>, ZeroedMemory<std::atomic<const std::uint8_t*>>> points;
  std::mutex mutex{};
  std::vector<Points> made{};
  std::string taken{};  // holds those of earlier programs

  void Put(std::uint32_t part, Points ofPart) {
    const std::scoped_lock lock(mutex);
    if (!points[part]) points[part] = made.emplace_back(std::move(ofPart)).data();
  }
};

// Makes points on one thread.
class GrowingTable::Maker {
 public:
  explicit Maker(const GrowingTable& table) : table_(table), press_(*table.pipeline_) {}

  bool MakePoint(std::size_t point, std::span<std::uint8_t> inks) {
    return press_.FindInks(FindSource(point, 1), inks.data());
  }

  bool MakeHalved(std::size_t halved, std::span<std::uint8_t> inks) {
    const auto [from, to] = table_.FindEnds(halved);
    const std::uint8_t *const a = table_.At(table_.table_, from), *const b = table_.At(table_.table_, to);
    Press::Mix(a, b, inks.first(press_.Inks()));
    return from == to || table_.IsMixture(halved) ||
           press_.Correct(FindSource(halved, 2), kMostOff, inks.data()).has_value();
  }

  // The points of a part, where mixtures of its corners miss colours. Nothing when one fails. Parts that
  // touch find the same for the points that they share.
  std::optional<Parts::Points> MakeQuartered(std::uint32_t part) {
    const PartGrid& grid = GetPartGrid(table_.inputs_);
    const auto inks = [&](std::size_t corner) {
      return table_.At(table_.halved_, part + table_.cornersOfPart_[corner]);
    };
    Parts::Points points(grid.ends.size() * table_.outputs_);
    bool isOff = false;
    for (std::size_t point = 0; point < grid.ends.size(); ++point) {
      const auto [from, to] = grid.ends[point];
      std::uint8_t* const made = &points[point * table_.outputs_];
      Press::Mix(inks(from), inks(to), {made, press_.Inks()});
      if (!press_.Differ(inks(from), inks(to), kJumpInPart)) continue;
      const std::size_t number = FindNumber(part, point);
      Known& known = known_[number % known_.size()];
      if (known.number != number) {
        known.number = kNone;
        const auto isCorrected = press_.Correct(FindSourceInPart(part, point), kMostOff, made);
        if (!isCorrected) return std::nullopt;
        known.number = number;
        known.isCorrected = *isCorrected;
        std::copy_n(made, press_.Inks(), known.inks.begin());
      }
      std::copy_n(known.inks.begin(), press_.Inks(), made);
      isOff |= known.isCorrected;
    }
    if (!isOff) return Parts::Points();
    MixedPoints mixed(press_, points, grid.mixed, kJumpToKeepColours);
    if (!table_.pipeline_->GetProcesses().GetPar().cleanColors.IsEmpty())
      for (std::size_t point = 0; point < grid.ends.size(); ++point)
        if (table_.pipeline_->IsClean(FindSourceInPart(part, point))) mixed.Settle(static_cast<int>(point));
    const int last = static_cast<int>(grid.ends.size()) - 1;
    return mixed.KeepColours(std::array{last / 2, 0, last}) ? std::optional(std::move(points)) : std::nullopt;
  }

 private:
  // At a point of the table, or of one with halves of its steps or their quarters.
  std::vector<double> FindSourceAt(std::span<const double> places) const {
    std::vector<double> bytes(table_.inputs_), device(table_.source_->CountInks());
    for (std::size_t input = 0; input < bytes.size(); ++input)
      bytes[input] = table_.source_->ByteOf(input, places[input]);
    table_.source_->Find(bytes, device);
    return device;
  }
  std::array<double, kMostInputs> FindPlace(std::size_t point, int partsOfStep) const {
    std::array<double, kMostInputs> places{};
    const std::size_t points = partsOfStep * (table_.table_.points - 1) + 1;
    for (int input = table_.inputs_; input-- > 0; point /= points)
      places[input] = static_cast<double>(point % points) / partsOfStep;
    return places;
  }
  std::vector<double> FindSource(std::size_t point, int partsOfStep) const {
    return FindSourceAt(FindPlace(point, partsOfStep));
  }
  std::vector<double> FindSourceInPart(std::uint32_t part, std::size_t point) const {
    constexpr int kOnInput = 3;
    auto places = FindPlace(part, 2);
    for (int input = table_.inputs_; input-- > 0; point /= kOnInput)
      places[input] += static_cast<double>(point % kOnInput) / 4;
    return FindSourceAt(places);
  }

  // Among all points that parts can have.
  std::size_t FindNumber(std::uint32_t part, std::size_t point) const {
    constexpr int kOnInput = 3;
    std::size_t number = 0, step = 1;
    for (int input = table_.inputs_; input-- > 0; step *= 2 * table_.halved_.points) {
      number += step * (2 * (part % table_.halved_.points) + point % kOnInput);
      part /= table_.halved_.points;
      point /= kOnInput;
    }
    return number;
  }

  // Points that were compared with single colours last. Parts that touch share them.
  static constexpr std::size_t kNone = ~std::size_t{0};
  struct Known {
    std::size_t number = kNone;
    bool isCorrected = false;
    std::array<std::uint8_t, BoundedStep::kMostInks> inks{};
  };

  const GrowingTable& table_;
  Press press_;
  std::vector<Known> known_ = std::vector<Known>(16381);
};

bool GrowingTable::Suits(int inputs, int printedInks, int points) {
  constexpr int kLeastInputs = 3, kMostPoints = 128;  // with more of them no byte lies between
  return inputs >= kLeastInputs && inputs <= kMostInputs && printedInks > static_cast<int>(Press::kFewInks) &&
         printedInks <= BoundedStep::kMostInks && points <= kMostPoints;
}

GrowingTable::GrowingTable(md_tetrab table, Curves in, Curves out, std::optional<SourceOfTable> source,
                           std::shared_ptr<const LinkPipeline> pipeline)
    : inputs_(table.inputs),
      outputs_(table.outputs),
      table_(std::move(table)),
      halved_(inputs_, outputs_, 2 * table_.points - 1),
      cornersOfPart_(FindCorners(inputs_, halved_.points)),
      partOf_(inputs_),
      parts_(std::make_unique<Parts>(md_tetrab_get_nrpoints(halved_))),
      source_(std::move(source)),
      pipeline_(std::move(pipeline)) {
  md_tetrab_LUT(table_, in, out);
  md_tetrab_LUT(halved_, {}, out);
  for (int output = 0; output < outputs_; ++output) {
    ByteCurve& curve = out_.emplace_back();
    for (int byte = 0; byte < 256; ++byte)
      curve[byte] = out.empty() || !out[output] ? static_cast<std::uint8_t>(byte) : out[output][byte];
  }
  std::uint32_t step = 1;
  for (int input = inputs_; input-- > 0; step *= halved_.points)
    for (int byte = 0; byte < 256; ++byte)
      partOf_[input][byte] = step * md_tetrab::CellOf(2 * table_.positions[input][byte]);
}

GrowingTable::GrowingTable(const TProcLinkPar& par, const TableLayout& layout,
                           std::shared_ptr<const LinkPipeline> pipeline, Curves in, Curves out)
    : GrowingTable(md_tetrab(static_cast<int>(in.size()), par.destination->GetNrInks(), layout.points), in,
                   out, SourceOfTable(*par.source, layout), std::move(pipeline)) {
  points_ = std::make_unique<PointsOnDemand>(table_, inputs_, true);
  halvedPoints_ = std::make_unique<PointsOnDemand>(halved_, inputs_, true);
}

GrowingTable::GrowingTable(md_tetrab table, const FineCells& fine, Curves in, Curves out)
    : GrowingTable(std::move(table), in, out, std::nullopt, nullptr) {
  for (std::size_t part = 0; part < parts_->states.size(); ++part) parts_->states[part] = Part::asTable;
  const PartGrid& grid = GetPartGrid(inputs_);
  const std::size_t size = grid.ends.size() * outputs_;
  for (std::size_t i = 0; i < fine.cells.size(); ++i) {
    const std::size_t first = FindFirstPart(fine.cells[i]);
    for (std::size_t point = 0; point < grid.ends.size(); ++point) {
      const auto [from, to] = grid.ends[point];
      std::copy_n(&fine.vertices[i * size + point * outputs_], outputs_,
                  &halved_.vertices[(first + cornersOfPart_[from] + cornersOfPart_[to]) * outputs_]);
    }
    for (const std::size_t corner : cornersOfPart_) parts_->states[first + corner] = Part::unknown;
  }
  for (const FineCells& finer : fine.finer)
    for (std::size_t i = 0; i < finer.cells.size(); ++i) {
      const auto* const first = &finer.vertices[i * size];
      parts_->Put(finer.cells[i], {first, first + size});
    }
}

GrowingTable::~GrowingTable() = default;

std::size_t GrowingTable::FindFirstPart(std::uint32_t cell) const {
  std::size_t part = 0, step = 1;
  for (int input = inputs_; input-- > 0; step *= halved_.points, cell /= table_.points)
    part += 2 * step * (cell % table_.points);
  return part;
}

std::pair<std::size_t, std::size_t> GrowingTable::FindEnds(std::size_t halved) const {
  std::size_t from = 0, to = 0, step = 1;
  for (int input = inputs_; input-- > 0; step *= table_.points, halved /= halved_.points) {
    const std::size_t place = halved % halved_.points;
    from += step * (place / 2);
    to += step * ((place + 1) / 2);
  }
  return {from, to};
}

// Whether all points of a part are mixtures of those of the table.
bool GrowingTable::IsMixed(std::uint32_t part) const {
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  for (const std::size_t corner : cornersOfPart_) {
    const auto [from, to] = FindEnds(part + corner);
    Press::Mix(At(table_, from), At(table_, to), std::span(mixture).first(outputs_));
    if (!std::equal(mixture.begin(), mixture.begin() + outputs_, At(halved_, part + corner))) return false;
  }
  return true;
}

bool GrowingTable::IsPart(std::uint32_t number) const {
  if (number >= parts_->states.size()) return false;
  for (int input = 0; input < inputs_; ++input, number /= halved_.points)
    if (number % halved_.points == static_cast<std::uint32_t>(halved_.points - 1)) return false;
  return true;
}

// Whether a part around it is known to have mixtures alone. Numbers that are no parts have no state.
bool GrowingTable::IsMixture(std::size_t halved) const {
  return std::ranges::any_of(cornersOfPart_, [&](std::size_t corner) {
    return corner <= halved && parts_->states[halved - corner].load() == Part::asTable;
  });
}

bool GrowingTable::MakeHalved(std::uint32_t part, Maker& maker) const {
  return halvedPoints_->Complete(std::span(&part, 1), [&](std::size_t point, std::span<std::uint8_t> inks) {
    return maker.MakeHalved(point, inks);
  });
}

bool GrowingTable::Make(std::uint32_t part, Maker& maker) const {
  const std::uint32_t cell = FineCells::FindWhole(part, inputs_, table_.points).cell;
  const auto makePoint = [&](std::size_t point, std::span<std::uint8_t> inks) {
    return maker.MakePoint(point, inks);
  };
  if (!points_->Complete(std::span(&cell, 1), makePoint) || !MakeHalved(part, maker)) return false;
  auto quartered = maker.MakeQuartered(part);
  if (!quartered) return false;
  if (!quartered->empty()) parts_->Put(part, *std::move(quartered));
  FindState(part);
  ++made_;
  return true;
}

// Of a part that has its points.
void GrowingTable::FindState(std::uint32_t part) const {
  parts_->states[part] = parts_->points[part] ? Part::quartered
                         : IsMixed(part)      ? Part::asTable
                                              : Part::halved;
}

// The parts that some pixels lie in, and where the table is too coarse for them.
struct GrowingTable::Chunk {
  std::array<std::uint32_t, kChunk> parts;
  std::size_t halved = 0, quartered = 0;  // how many pixels lie in such parts
  std::array<std::uint16_t, kChunk> halvedPixels, quarteredPixels;
  std::array<std::array<std::uint16_t, kChunk>, kMostInputs> places, placesInParts;
};

std::unique_lock<std::mutex> GrowingTable::TakeTurn() const {
  return pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(turn_);
}

bool GrowingTable::MakeMissing(const Chunk& chunk, const LinkPixels& pixels, const std::uint8_t* hints,
                               double tolerance) const {
  std::vector<std::uint32_t> missing;
  for (std::size_t i = 0; i < pixels.count; ++i)
    if (parts_->states[chunk.parts[i]].load(std::memory_order_acquire) == Part::unknown &&
        (!hints || hints[i] > tolerance) && (missing.empty() || missing.back() != chunk.parts[i]))
      missing.push_back(chunk.parts[i]);
  if (missing.empty()) return true;
  if (!pipeline_) {
    for (const std::uint32_t part : missing) FindState(part);
    return true;
  }
  const std::stop_token end = pixels.GetEnd();
  const auto turn = TakeTurn();
  const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
  return std::ranges::all_of(missing, [&](std::uint32_t part) {
    return parts_->states[part] != Part::unknown || (!end.stop_requested() && Make(part, *maker));
  });
}

bool GrowingTable::Convert(const LinkPixels& pixels, const std::uint8_t* hints, double tolerance) const {
  const auto chunk = std::make_unique_for_overwrite<Chunk>();
  for (std::size_t first = 0; first < pixels.count; first += kChunk) {
    const PartOfPixels some(pixels, first, std::min(first + kChunk, pixels.count));
    const LinkPixels& part = some.Get();
    std::fill_n(chunk->parts.begin(), part.count, 0);
    for (int input = 0; input < inputs_; ++input) {
      const std::uint8_t* plane = part.in[input];
      const auto& partOf = partOf_[input];
      for (std::size_t i = 0; i < part.count; ++i, plane += part.inStep) chunk->parts[i] += partOf[*plane];
    }
    const std::uint8_t* const ofPart = hints ? hints + first : nullptr;
    if (!MakeMissing(*chunk, part, ofPart, tolerance)) return false;
    // The source may lie where the table writes.
    FindFine(*chunk, part, ofPart, tolerance);
    {
      const auto inUse = points_ ? points_->Read() : std::shared_lock<std::shared_mutex>();
      md_tetrab_interp(table_, part.in.data(), part.inStep, part.out.data(), part.outStep, part.count, ofPart,
                       tolerance);
    }
    PrintHalved(*chunk, part);
    PrintQuartered(*chunk, part);
  }
  return true;
}

void GrowingTable::FindFine(Chunk& chunk, const LinkPixels& pixels, const std::uint8_t* hints,
                            double tolerance) const {
  chunk.halved = chunk.quartered = 0;
  for (std::size_t i = 0; i < pixels.count; ++i) {
    const Part state = parts_->states[chunk.parts[i]].load(std::memory_order_relaxed);
    if (state == Part::asTable || (hints && !(hints[i] > tolerance))) continue;
    const bool isHalved = state == Part::halved;
    const std::size_t number = isHalved ? chunk.halved++ : chunk.quartered++;
    (isHalved ? chunk.halvedPixels : chunk.quarteredPixels)[number] = static_cast<std::uint16_t>(i);
    for (int input = 0; input < inputs_; ++input) {
      const std::uint8_t byte = pixels.in[input][static_cast<std::ptrdiff_t>(i) * pixels.inStep];
      (isHalved ? chunk.places : chunk.placesInParts)[input][number] =
          static_cast<std::uint16_t>(2 * table_.positions[input][byte]);
    }
  }
}

void GrowingTable::PrintHalved(const Chunk& chunk, const LinkPixels& pixels) const {
  if (chunk.halved == 0) return;
  std::array<const std::uint16_t*, kMostInputs> places{};
  for (int input = 0; input < inputs_; ++input) places[input] = chunk.places[input].data();
  std::vector<std::uint8_t> printed(outputs_ * chunk.halved);
  std::vector<std::uint8_t*> planes;
  for (int output = 0; output < outputs_; ++output) planes.push_back(&printed[output * chunk.halved]);
  {
    const auto inUse = points_ ? halvedPoints_->Read() : std::shared_lock<std::shared_mutex>();
    md_tetrab_interp(halved_, places.data(), planes.data(), chunk.halved);
  }
  for (int output = 0; output < outputs_; ++output)
    for (std::size_t i = 0; pixels.out[output] && i < chunk.halved; ++i)
      pixels.out[output][chunk.halvedPixels[i] * pixels.outStep] = planes[output][i];
}

// As tables mix the corners of a cell that are met when the inputs are taken by falling weight.
void GrowingTable::PrintQuartered(const Chunk& chunk, const LinkPixels& pixels) const {
  const PartGrid& grid = GetPartGrid(inputs_);
  for (std::size_t i = 0; i < chunk.quartered; ++i) {
    const std::size_t pixel = chunk.quarteredPixels[i];
    const std::uint8_t* point = parts_->points[chunk.parts[pixel]].load();
    std::array<std::pair<int, std::size_t>, kMostInputs> ways{};  // and the step to the next point
    for (int input = 0; input < inputs_; ++input) {
      const std::size_t step = grid.corners[std::size_t{1} << (inputs_ - 1 - input)] * outputs_;
      const std::uint32_t place = chunk.placesInParts[input][i];
      int way = 2 * static_cast<int>(place - kWeights * md_tetrab::CellOf(place));
      if (way > kWeights) point += step, way -= kWeights;
      ways[input] = {way, step};
    }
    std::ranges::sort(ways, std::greater());
    std::array<int, BoundedStep::kMostInks> sums;
    int left = kWeights;
    for (int next = 0; next <= inputs_; ++next) {
      const int way = next < inputs_ ? ways[next].first : 0;
      for (int output = 0; output < outputs_; ++output)
        sums[output] = (next == 0 ? kWeights / 2 : sums[output]) + (left - way) * point[output];
      left = way;
      if (next < inputs_) point += ways[next].second;
    }
    for (int output = 0; output < outputs_; ++output)
      if (pixels.out[output])
        pixels.out[output][static_cast<std::ptrdiff_t>(pixel) * pixels.outStep] =
            out_[output][sums[output] / kWeights];
  }
}

// Images like those before need nothing else.
bool GrowingTable::Begin() const { return made_ > 0 || pipeline_->Begin(); }

std::size_t GrowingTable::CountBytesOfPart() const { return GetPartGrid(inputs_).ends.size() * outputs_; }

// All points of their cells, and the halved ones around parts that need them.
GrowingTable::PointsOfParts GrowingTable::FindPoints(std::span<const std::uint32_t> parts,
                                                     std::span<const Part> states) const {
  PointsOfParts found;
  std::vector<bool> isFound(md_tetrab_get_nrpoints(table_)), isHalvedFound(parts_->states.size());
  const auto add = [](std::size_t first, std::span<const std::size_t> corners, std::vector<bool>& areFound,
                      std::vector<std::size_t>& points) {
    for (const std::size_t corner : corners)
      if (const std::size_t point = first + corner; !areFound[point]) {
        areFound[point] = true;
        points.push_back(point);
      }
  };
  const auto cornersOfCell = FindCorners(inputs_, table_.points);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    add(FineCells::FindWhole(parts[i], inputs_, table_.points).cell, cornersOfCell, isFound, found.points);
    if (states[i] != Part::asTable) add(parts[i], cornersOfPart_, isHalvedFound, found.halved);
  }
  return found;
}

// The number of parts, theirs, their states, and the bytes of all points that they need: of the table, halved
// ones, and those of quartered parts.
std::optional<std::string> GrowingTable::TellGrowth() const {
  constexpr double kWorthIt = 1.25;
  if (static_cast<double>(made_) <= kWorthIt * static_cast<double>(told_)) return std::nullopt;
  std::vector<std::uint32_t> parts;
  std::vector<Part> states;
  for (std::uint32_t part = 0; part < parts_->states.size(); ++part)
    if (const Part state = parts_->states[part].load(std::memory_order_acquire); state != Part::unknown) {
      parts.push_back(part);
      states.push_back(state);
    }
  told_ = parts.size();

  std::string growth;
  const auto tell = [&](const void* bytes, std::size_t size) {
    growth.append(static_cast<const char*>(bytes), size);
  };
  const auto count = static_cast<std::uint32_t>(parts.size());
  tell(&count, sizeof count);
  tell(parts.data(), count * sizeof parts.front());
  tell(states.data(), count * sizeof states.front());
  const auto [points, halved] = FindPoints(parts, states);
  for (const std::size_t point : points) tell(At(table_, point), outputs_);
  for (const std::size_t point : halved) tell(At(halved_, point), outputs_);
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (states[i] == Part::quartered) tell(parts_->points[parts[i]].load(), CountBytesOfPart());
  return growth;
}

bool GrowingTable::Take(std::string kept) const {
  std::string_view growth = kept;
  std::uint32_t count = 0;
  if (growth.size() < sizeof count) return false;
  std::memcpy(&count, growth.data(), sizeof count);
  growth.remove_prefix(sizeof count);
  if (count == 0 || growth.size() / (sizeof(std::uint32_t) + sizeof(Part)) < count) return false;
  std::vector<std::uint32_t> parts(count);
  std::vector<Part> states(count);
  const auto take = [&](void* to, std::size_t size) {
    std::memcpy(to, growth.data(), size);
    growth.remove_prefix(size);
  };
  take(parts.data(), count * sizeof parts.front());
  take(states.data(), count * sizeof states.front());
  const auto isKnown = [](Part state) { return state > Part::unknown && state <= Part::quartered; };
  if (std::ranges::adjacent_find(parts, std::greater_equal()) != parts.end() ||
      !std::ranges::all_of(parts, [this](std::uint32_t part) { return IsPart(part); }) ||
      !std::ranges::all_of(states, isKnown))
    return false;

  const auto [points, halved] = FindPoints(parts, states);
  const std::size_t inks = outputs_, ofPart = CountBytesOfPart();
  if (growth.size() !=
      (points.size() + halved.size()) * inks + std::ranges::count(states, Part::quartered) * ofPart)
    return false;
  const auto next = [&](std::size_t size) {
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(growth.data()), size);
    growth.remove_prefix(size);
    return bytes;
  };
  for (const std::size_t point : points) points_->Put(point, next(inks));
  for (const std::size_t point : halved) halvedPoints_->Put(point, next(inks));
  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (states[i] == Part::quartered) parts_->points[parts[i]] = next(ofPart).data();
    parts_->states[parts[i]] = states[i];
  }
  made_ = told_ = count;
  parts_->taken = std::move(kept);  // which leaves its bytes where they are: there are too many to lie inside
  return true;
}

void GrowingTable::GoOnWith(const KeptTables& kept) const {
  auto growth = kept.Read();
  if (growth && Take(*std::move(growth))) kept.Use();
  kept_ = kept;
}

void GrowingTable::Keep() const {
  const std::scoped_lock lock(keeping_);
  if (!kept_) return;
  if (const auto growth = TellGrowth()) kept_->Save(*growth);
}

std::optional<std::pair<md_tetrab, FineCells>> GrowingTable::Complete() const {
  const std::uint32_t all = static_cast<std::uint32_t>(parts_->states.size());
  const auto make = [&](std::int32_t first, std::int32_t end) {
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    for (std::int32_t part = first; part < end; ++part)
      if (IsPart(part) &&
          !(parts_->states[part] == Part::unknown ? Make(part, *maker) : MakeHalved(part, *maker)))
        return -1;
    return 0;
  };
  constexpr int kThreshold = 256;
  if (!pipeline_->Begin()) return std::nullopt;
  const auto turn = TakeTurn();
  if ((pipeline_->IsParallel() ? TQor::ParallelFor(make, static_cast<std::int32_t>(all), kThreshold)
                               : make(0, static_cast<std::int32_t>(all))) != 0)
    return std::nullopt;

  std::pair<md_tetrab, FineCells> whole{table_, FineCells()};
  FineCells &fine = whole.second, finer;
  const PartGrid& grid = GetPartGrid(inputs_);
  for (std::uint32_t cell = 0; cell < md_tetrab_get_nrpoints(table_); ++cell) {
    const std::size_t first = FindFirstPart(cell);
    if (!IsPart(static_cast<std::uint32_t>(first))) continue;
    const auto isFine = [&](std::size_t corner) { return parts_->states[first + corner] != Part::asTable; };
    if (std::ranges::none_of(cornersOfPart_, isFine)) continue;
    fine.cells.push_back(cell);
    for (const auto& [from, to] : grid.ends) {
      const std::uint8_t* const inks = At(halved_, first + cornersOfPart_[from] + cornersOfPart_[to]);
      fine.vertices.insert(fine.vertices.end(), inks, inks + outputs_);
    }
  }
  for (std::uint32_t part = 0; part < all; ++part)
    if (const std::uint8_t* const points = parts_->points[part]) {
      finer.cells.push_back(part);
      finer.vertices.insert(finer.vertices.end(), points, points + CountBytesOfPart());
    }
  if (!finer.cells.empty()) fine.finer.push_back(std::move(finer));
  return whole;
}
