#include "devicelink/table/growing_table.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>

#include "devicelink/table/growing_table_maker.h"
#include "platform/parallel/parallel_for.h"

namespace {

// What growth tells of a wedge.
constexpr std::uint8_t kIsAsTable = 1, kHasPoints = 2, kIsApart = 3;
constexpr int kBitsOfState = 2;

}  // namespace

bool GrowingTable::Suits(int inputs, int printedInks, int points) {
  constexpr int kLeastInputs = 3, kMostPoints = 128;  // with more of them no byte lies between
  return inputs >= kLeastInputs && inputs <= kMostInputs && printedInks <= BoundedStep::kMostInks &&
         points <= kMostPoints;
}

GrowingTable::GrowingTable(md_tetrab table, Curves in, Curves out, std::optional<SourceOfTable> source,
                           std::shared_ptr<const LinkPipeline> pipeline, FineCells fine)
    : inputs_(table.inputs),
      outputs_(table.outputs),
      table_(std::move(table)),
      halved_(inputs_, outputs_, 2 * table_.points - 1),
      cornersOfPart_(FindCorners(inputs_, halved_.points)),
      parts_(std::make_unique<Parts>(table_, md_tetrab_get_nrpoints(halved_),
                                     CountVertices({.points = kPointsOfPart}, inputs_) * outputs_)),
      source_(std::move(source)),
      pipeline_(std::move(pipeline)),
      fine_(std::move(fine)) {
  md_tetrab_LUT(table_, in, out);
}

GrowingTable::GrowingTable(const TProcLinkPar& par, const TableLayout& layout,
                           std::shared_ptr<const LinkPipeline> pipeline, Curves in, Curves out)
    : GrowingTable(md_tetrab(static_cast<int>(in.size()), par.destination->GetNrInks(), layout.points), in,
                   out, SourceOfTable(*par.source, layout), std::move(pipeline), {}) {
  points_ = std::make_unique<PointsOnDemand>(table_, inputs_, true);
  halvedPoints_ = std::make_unique<PointsOnDemand>(halved_, inputs_, true);
  MakeStores();
}

GrowingTable::GrowingTable(md_tetrab table, FineCells fine, Curves in, Curves out,
                           const std::optional<Press>& press)
    : GrowingTable(std::move(table), in, out, press ? std::optional(press->source) : std::nullopt,
                   press ? press->pipeline : nullptr, std::move(fine)) {
  if (press) MakeStores();
}

void GrowingTable::MakeStores() {
  const std::size_t bytes = inputs_ * sizeof(std::uint16_t), inks = outputs_;
  colours_ = std::make_unique<ColoursOnDemand>(bytes, inks);
  quarters_ = std::make_unique<ColoursOnDemand>(sizeof(std::size_t), inks);
  overprints_ = std::make_unique<OverprintsOnDemand>(bytes, inks);
}

bool GrowingTable::Press::Prints(const md_tetrab& table) const {
  constexpr int kAsked = 50;
  LinkPress press(*pipeline);
  std::vector<double> bytes(table.inputs), device(source.CountInks());
  std::vector<std::uint8_t> inks(press.Inks());
  const int vertices = static_cast<int>(md_tetrab_get_nrpoints(table));
  for (int vertex = 0; vertex < vertices; vertex += std::max(vertices / kAsked, 1)) {
    std::ranges::transform(IndexOfVertex(table, vertex), bytes.begin(),
                           [&](int point) { return ByteOfPoint(point, table.points); });
    source.Find(bytes, device);
    if (!press.FindInks(device, inks.data()) ||
        !std::equal(inks.begin(), inks.end(), &table.vertices[vertex * inks.size()]))
      return false;
  }
  return true;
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

bool GrowingTable::IsMixed(std::uint32_t part, const PartGrid::Section& section,
                           const std::uint8_t* own) const {
  const PartGrid& grid = GetPartGrid(inputs_);
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  return std::ranges::all_of(section.corners, [&](std::size_t corner) {
    const std::size_t halved = part + cornersOfPart_[corner];
    const auto [from, to] = FindEnds(halved);
    LinkPress::Mix(At(table_, from), At(table_, to), std::span(mixture).first(outputs_));
    return std::equal(mixture.begin(), mixture.begin() + outputs_,
                      own ? own + 2 * grid.corners[corner] * outputs_ : At(halved_, halved));
  });
}

bool GrowingTable::AreMixtures(const std::uint8_t* own, const PartGrid::Section& section) const {
  const PartGrid& grid = GetPartGrid(inputs_);
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  return std::ranges::all_of(section.points, [&](std::size_t point) {
    const auto [from, to] = grid.ends[point];
    LinkPress::Mix(own + 2 * grid.corners[from] * outputs_, own + 2 * grid.corners[to] * outputs_,
                   std::span(mixture).first(outputs_));
    return std::equal(mixture.begin(), mixture.begin() + outputs_, own + point * outputs_);
  });
}

bool GrowingTable::IsPart(std::uint32_t number) const {
  if (number >= parts_->all.size()) return false;
  for (int input = 0; input < inputs_; ++input, number /= halved_.points)
    if (number % halved_.points == static_cast<std::uint32_t>(halved_.points - 1)) return false;
  return true;
}

bool GrowingTable::MakeCorners(std::uint32_t part, const PartGrid::Section& section, Maker& maker) const {
  const auto makePoint = [&](std::size_t point, std::span<std::uint8_t> inks) {
    return maker.MakePoint(point, inks);
  };
  const auto makeHalved = [&](std::size_t point, std::span<std::uint8_t> inks) {
    return maker.MakeHalved(point, inks);
  };
  return std::ranges::all_of(section.corners, [&](std::size_t corner) {
    const std::size_t halved = part + cornersOfPart_[corner];
    const auto [from, to] = FindEnds(halved);
    return points_->Complete(from, makePoint) && points_->Complete(to, makePoint) &&
           halvedPoints_->Complete(halved, makeHalved);
  });
}

bool GrowingTable::Make(const Wedge& wedge) const {
  const auto turn = TakeTurn();
  const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
  const PartGrid::Section& section = GetPartGrid(inputs_).wedges[wedge.order];
  if (!MakeCorners(wedge.part, section, *maker)) return false;
  Parts::Points points;
  if (!IsMixed(wedge.part, section)) {
    points.resize(parts_->bytesOfPart);
    for (const std::size_t point : section.points) {
      const auto isCorrected = maker->MakeQuarter(wedge.part, point, &points[point * outputs_]);
      if (!isCorrected) return false;
      if (!*isCorrected) continue;
      parts_->PutApart(wedge);
      ++made_;
      return true;
    }
  }
  parts_->Put(wedge, points);
  ++made_;
  return true;
}

std::vector<std::uint8_t> GrowingTable::FindFinePoints(std::uint32_t part) const {
  if (auto finer = fine_.FindPointsOfPart(table_, part); !finer.empty()) return finer;
  const auto [cell, half] = FineCells::FindWhole(part, inputs_, table_.points);
  const std::vector<std::uint8_t> ofCell = fine_.FindPoints(table_, cell);
  if (ofCell.empty()) return {};

  const std::size_t onInput = FineCells::GetPoints(inputs_, outputs_);
  std::vector<std::uint8_t> points(parts_->bytesOfPart);
  for (std::size_t point = 0; point < points.size() / outputs_; ++point) {
    std::size_t from = 0, to = 0, step = 1, rest = point;
    for (int input = 0; input < inputs_; ++input, step *= onInput, rest /= kPointsOfPart) {
      // In quarters of the cell, which may have points at its halves alone.
      const std::size_t place = 2 * (half >> input & 1) + rest % kPointsOfPart, last = onInput - 1;
      from += step * (place * last / 4);
      to += step * ((place * last + 3) / 4);
    }
    LinkPress::Mix(&ofCell[from * outputs_], &ofCell[to * outputs_],
                   std::span(points).subspan(point * outputs_, outputs_));
  }
  return points;
}

void GrowingTable::TakeFinePoints(const Wedge& wedge) const {
  const PartGrid::Section& section = GetPartGrid(inputs_).wedges[wedge.order];
  auto points = FindFinePoints(wedge.part);
  if (!points.empty() && FineCells::GetPoints(inputs_, outputs_) == kPointsOfPart &&
      IsMixed(wedge.part, section, points.data()))
    points.clear();
  if (pipeline_ && !points.empty() && std::ranges::binary_search(fine_.apart, wedge.part) &&
      !AreMixtures(points.data(), section))
    parts_->PutApart(wedge);
  else
    parts_->Put(wedge, points);
}

// Those of a page in wedges that weren't known.
struct GrowingTable::Pixels {
  explicit Pixels(const Parts& ofTable)
      : told{.all = ofTable.all.data(), .pixels = numbers.data(), .places = {}} {
    for (std::size_t input = 0; input < kMostInputs; ++input) told.places[input] = places[input].data();
  }

  std::array<std::uint32_t, kChunk> numbers;
  std::array<Wedge, kChunk> wedges;
  std::array<std::array<std::uint16_t, kChunk>, kMostInputs> places;
  std::array<const std::uint8_t*, kChunk> points;
  md_tetrab_parts told;  // which points to those
};

std::unique_lock<std::mutex> GrowingTable::TakeTurn() const {
  return !pipeline_ || pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(*turn_);
}

bool GrowingTable::MakeKnown(const Wedge& wedge, const std::stop_token& end) const {
  if (parts_->IsKnown(wedge)) return true;
  if (points_) return !end.stop_requested() && Make(wedge);
  TakeFinePoints(wedge);
  return true;
}

bool GrowingTable::MakeMissing(Pixels& pixels, const std::stop_token& end) const {
  for (std::size_t i = 0; i < pixels.told.count; ++i) {
    std::array<std::uint16_t, kMostInputs> places;
    for (int input = 0; input < inputs_; ++input) places[input] = pixels.places[input][i];
    const Wedge wedge = pixels.wedges[i] = Wedge::At(table_, std::span(places).first(inputs_));
    if (!MakeKnown(wedge, end)) return false;
    pixels.points[i] = parts_->FindPoints(wedge);
  }
  return true;
}

namespace {

bool AreOneColour(const LinkPixels& pixels) {
  return std::ranges::all_of(pixels.in, [&](const std::uint8_t* plane) {
    if (pixels.inStep == 1) return std::memcmp(plane, plane + 1, pixels.count - 1) == 0;
    for (std::size_t i = 1; i < pixels.count; ++i)
      if (plane[static_cast<std::ptrdiff_t>(i) * pixels.inStep] != *plane) return false;
    return true;
  });
}

}  // namespace

bool GrowingTable::Convert(const LinkPixels& page, const std::uint8_t* hints, double tolerance) const {
  const std::unique_ptr<Pixels> pixels(new Pixels(*parts_));
  for (std::size_t first = 0; first < page.count; first += kChunk) {
    const PartOfPixels some(page, first, std::min(first + kChunk, page.count));
    LinkPixels chunk = some.Get();
    const std::size_t count = chunk.count;
    if (!hints && AreOneColour(chunk)) chunk.count = 1;
    {
      const auto inUse = points_ ? points_->Read() : std::shared_lock<std::shared_mutex>();
      md_tetrab_interp(table_, chunk.in.data(), chunk.inStep, chunk.out.data(), chunk.outStep, chunk.count,
                       hints ? hints + first : nullptr, tolerance, pixels->told);
    }
    if (pixels->told.count > 0) {
      if (!MakeMissing(*pixels, page.GetEnd())) return false;
      if (!Print(*pixels, chunk)) return false;
    }
    for (std::uint8_t* const plane : chunk.out)
      for (std::size_t i = 1; chunk.count == 1 && plane && i < count; ++i)
        plane[static_cast<std::ptrdiff_t>(i) * chunk.outStep] = *plane;
  }
  return true;
}

std::optional<bool> GrowingTable::HasOtherInks(const Wedge& wedge) const {
  if (parts_->IsApart(wedge)) return true;
  // Those at the middle, which all wedges share.
  std::array<std::uint8_t, BoundedStep::kMostInks> inks, first, last;
  if (const std::uint8_t* const own = parts_->FindPoints(wedge)) {
    std::copy_n(own + GetPartGrid(inputs_).ends.size() / 2 * outputs_, outputs_, inks.begin());
  } else {
    const auto mix = [&](std::size_t corner, std::uint8_t* mixture) {
      const auto [from, to] = FindEnds(corner);
      LinkPress::Mix(At(table_, from), At(table_, to), {mixture, static_cast<std::size_t>(outputs_)});
    };
    mix(wedge.part, first.data());
    mix(wedge.part + cornersOfPart_.back(), last.data());
    LinkPress::Mix(first.data(), last.data(), std::span(inks).first(outputs_));
  }
  const auto turn = TakeTurn();
  return makers_.Take([this] { return std::make_unique<Maker>(*this); })
      ->HasOtherInks(wedge.part, inks.data());
}

bool GrowingTable::MatchOverprints(const LinkPixels& pixels, const Overprints& over) const {
  if (!overprints_) return true;
  std::vector<std::uint32_t> found;
  std::vector<std::uint16_t> places;
  for (const std::uint32_t pixel : OverprintsOnDemand::FindCovered(over, pixels.count)) {
    std::array<std::uint16_t, kMostInputs> ofPixel;
    for (int input = 0; input < inputs_; ++input)
      ofPixel[input] = table_.positions[input][pixels.in[input][pixel]];
    const auto wedge = Wedge::At(table_, std::span(ofPixel).first(inputs_));
    if (!MakeKnown(wedge, pixels.GetEnd())) return false;
    auto& inks = parts_->InksOf(wedge);
    if (inks.load(std::memory_order_relaxed) == Parts::unknown) {
      const auto areOthers = pixels.GetEnd().stop_requested() ? std::nullopt : HasOtherInks(wedge);
      if (!areOthers) return false;
      inks.store(*areOthers ? Parts::others : Parts::same, std::memory_order_relaxed);
      ++made_;
    }
    if (inks.load(std::memory_order_relaxed) != Parts::others) continue;
    found.push_back(pixel);
    places.insert(places.end(), ofPixel.begin(), ofPixel.begin() + inputs_);
  }
  const auto match = [&](std::size_t i, const LinkPress::Over& its, std::uint8_t* inks) {
    const auto turn = TakeTurn();
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    return maker->MatchOverprint(std::span(places).subspan(i * inputs_, inputs_), its, inks);
  };
  const std::span colours(reinterpret_cast<const std::uint8_t*>(places.data()),
                          places.size() * sizeof places[0]);
  return overprints_->Print(pixels, over, found, colours, match);
}

std::optional<std::vector<std::uint8_t>> GrowingTable::FindInks(Pixels& pixels,
                                                                const std::stop_token& end) const {
  std::vector<std::uint32_t> apart;
  apart.reserve(pixels.told.count);
  for (std::uint32_t i = 0; colours_ && i < pixels.told.count; ++i)
    if (parts_->IsApart(pixels.wedges[i])) apart.push_back(i);
  if (apart.empty()) return std::vector<std::uint8_t>();
  std::vector<std::uint16_t> places(apart.size() * inputs_);
  for (int input = 0; input < inputs_; ++input)
    for (std::size_t i = 0; i < apart.size(); ++i)
      places[i * inputs_ + input] = std::exchange(pixels.places[input][apart[i]], 0);
  const auto make = [&](std::size_t i, std::span<std::uint8_t> inks) {
    const auto turn = TakeTurn();
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    const Wedge& wedge = pixels.wedges[apart[i]];
    // Those of another program have only told the points of the table.
    return !end.stop_requested() &&
           (!points_ || MakeCorners(wedge.part, GetPartGrid(inputs_).wedges[wedge.order], *maker)) &&
           maker->MakePixel(wedge, std::span(places).subspan(i * inputs_, inputs_), inks);
  };
  // Each prints as the first point of a part, behind which others are read.
  std::vector<std::uint8_t> inks(apart.size() * outputs_ + parts_->bytesOfPart + md_tetrab::kSpareBytes);
  const std::span colours(reinterpret_cast<const std::uint8_t*>(places.data()),
                          places.size() * sizeof places[0]);
  if (!colours_->Print(colours, std::span(inks).first(apart.size() * outputs_), make)) return std::nullopt;
  for (std::size_t i = 0; i < apart.size(); ++i) pixels.points[apart[i]] = &inks[i * outputs_];
  return inks;
}

bool GrowingTable::Print(Pixels& pixels, const LinkPixels& page) const {
  const auto inks = FindInks(pixels, page.GetEnd());
  if (!inks) return false;
  const std::size_t count = pixels.told.count;
  std::vector<std::uint8_t> bytes(outputs_ * count);
  std::vector<std::uint8_t*> printed;
  for (int output = 0; output < outputs_; ++output) printed.push_back(&bytes[output * count]);
  {
    const auto inUse = points_ ? points_->Read() : std::shared_lock<std::shared_mutex>();
    md_tetrab_interp(table_, pixels.told.places.data(), printed.data(), count, pixels.points.data());
  }
  for (int output = 0; output < outputs_; ++output)
    for (std::size_t i = 0; page.out[output] && i < count; ++i)
      page.out[output][pixels.numbers[i] * page.outStep] = printed[output][i];
  return true;
}

// Images like those before need nothing else.
bool GrowingTable::Begin() const { return made_ > 0 || pipeline_->Begin(); }

std::vector<std::size_t> GrowingTable::FindPoints(std::span<const Wedge> wedges) const {
  std::vector<std::size_t> points;
  std::vector<bool> isFound(md_tetrab_get_nrpoints(table_));
  for (const Wedge& wedge : wedges)
    for (const std::size_t corner : GetPartGrid(inputs_).wedges[wedge.order].corners) {
      const auto [from, to] = FindEnds(wedge.part + cornersOfPart_[corner]);
      for (const std::size_t point : {from, to}) {
        if (!isFound[point]) points.push_back(point);
        isFound[point] = true;
      }
    }
  return points;
}

// The number of wedges, theirs, what each is and whether its inks are those of single colours, how many bytes
// the colours of single pixels have, the bytes of all points that wedges need, of the table and their own
// ones, and those colours.
std::optional<std::string> GrowingTable::TellGrowth() const {
  constexpr double kWorthIt = 1.25;
  if (static_cast<double>(made_) <= kWorthIt * static_cast<double>(told_)) return std::nullopt;
  const std::vector<Wedge> wedges = parts_->FindKnown();
  told_ = made_;

  std::string growth;
  const auto tell = [&](const void* bytes, std::size_t size) {
    growth.append(static_cast<const char*>(bytes), size);
  };
  const auto count = static_cast<std::uint32_t>(wedges.size());
  tell(&count, sizeof count);
  tell(wedges.data(), count * sizeof wedges.front());
  for (const Wedge& wedge : wedges)
    growth += static_cast<char>((parts_->IsApart(wedge)     ? kIsApart
                                 : parts_->IsAsTable(wedge) ? kIsAsTable
                                                            : kHasPoints) |
                                parts_->InksOf(wedge) << kBitsOfState);
  const std::string colours = colours_->Tell();
  const auto bytesOfColours = static_cast<std::uint32_t>(colours.size());
  tell(&bytesOfColours, sizeof bytesOfColours);
  for (const std::size_t point : FindPoints(wedges)) tell(At(table_, point), outputs_);
  for (const Wedge& wedge : wedges)
    if (const std::uint8_t* const own = parts_->FindPoints(wedge))
      for (const std::size_t point : GetPartGrid(inputs_).wedges[wedge.order].points)
        tell(own + point * outputs_, outputs_);
  return growth + colours;
}

bool GrowingTable::Take(std::string_view growth) const {
  std::uint32_t count = 0;
  if (growth.size() < sizeof count) return false;
  std::memcpy(&count, growth.data(), sizeof count);
  growth.remove_prefix(sizeof count);
  if (count == 0 || growth.size() / (sizeof(Wedge) + 1) < count) return false;
  std::vector<Wedge> wedges(count);
  const auto next = [&](std::size_t size) {
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(growth.data()), size);
    growth.remove_prefix(size);
    return bytes;
  };
  std::memcpy(wedges.data(), next(count * sizeof(Wedge)).data(), count * sizeof(Wedge));
  const auto ofWedges = next(count);
  std::vector<std::uint8_t> states(count);
  std::ranges::transform(ofWedges, states.begin(),
                         [](std::uint8_t wedge) -> std::uint8_t { return wedge % (1 << kBitsOfState); });
  const auto isKnown = [](std::uint8_t wedge) {
    return wedge % (1 << kBitsOfState) >= kIsAsTable && wedge >> kBitsOfState <= Parts::others;
  };
  const PartGrid& grid = GetPartGrid(inputs_);
  const auto isWedge = [&](const Wedge& wedge) {
    return IsPart(wedge.part) && wedge.order < grid.wedges.size();
  };
  if (std::ranges::adjacent_find(wedges, std::greater_equal()) != wedges.end() ||
      !std::ranges::all_of(wedges, isWedge) || !std::ranges::all_of(ofWedges, isKnown) ||
      growth.size() < sizeof count)
    return false;
  std::uint32_t bytesOfColours = 0;
  std::memcpy(&bytesOfColours, next(sizeof bytesOfColours).data(), sizeof bytesOfColours);

  const auto points = FindPoints(wedges);
  const std::size_t inks = outputs_, ofWedge = grid.wedges.front().points.size() * inks;
  const std::size_t ofPoints = points.size() * inks + std::ranges::count(states, kHasPoints) * ofWedge;
  if (growth.size() != ofPoints + bytesOfColours || !colours_->Take(growth.substr(ofPoints))) return false;
  for (const std::size_t point : points) points_->Put(point, next(inks));
  made_ = count;
  for (std::size_t i = 0; i < wedges.size(); ++i) {
    Parts::Points own(states[i] == kHasPoints ? parts_->bytesOfPart : 0);
    if (!own.empty())
      for (const std::size_t point : grid.wedges[wedges[i].order].points)
        std::ranges::copy(next(inks), &own[point * inks]);
    if (states[i] == kIsApart)
      parts_->PutApart(wedges[i]);
    else
      parts_->Put(wedges[i], own);
    const auto its = static_cast<Parts::Inks>(ofWedges[i] >> kBitsOfState);
    parts_->InksOf(wedges[i]) = its;
    made_ += its != Parts::unknown;
  }
  told_ = made_;
  return true;
}

void GrowingTable::GoOnWith(const KeptTables& kept) const {
  const auto growth = kept.Read();
  if (growth && Take(*growth)) kept.Use();
  kept_ = kept;
}

void GrowingTable::Keep() const {
  const std::scoped_lock lock(*keeping_);
  if (!kept_) return;
  if (const auto growth = TellGrowth()) kept_->Save(*growth);
}

std::optional<std::pair<md_tetrab, FineCells>> GrowingTable::Complete() const {
  const std::uint32_t all = static_cast<std::uint32_t>(parts_->all.size());
  const PartGrid& grid = GetPartGrid(inputs_);
  std::map<std::uint32_t, Parts::Points> own;  // of parts that aren't as the table
  std::mutex mutex;
  Maker::Mixtures mixtures(Maker::CountNumbers(*this));
  Spares<Maker> makers;
  const auto make = [&](std::int32_t first, std::int32_t end) {
    const auto maker = makers.Take([&] { return std::make_unique<Maker>(*this, &mixtures); });
    for (std::int32_t part = first; part < end; ++part) {
      if (!IsPart(part)) continue;
      if (!MakeCorners(part, grid.whole, *maker)) return -1;
      if (IsMixed(part, grid.whole)) continue;
      Parts::Points points(parts_->bytesOfPart);
      for (const std::size_t point : grid.whole.points)
        if (!maker->MakeQuarter(part, point, &points[point * outputs_])) return -1;
      const std::scoped_lock lock(mutex);
      own.emplace(part, std::move(points));
    }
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
  for (const auto& [part, points] : own) {
    fine.cells.push_back(FineCells::FindWhole(part, inputs_, table_.points).cell);
    if (AreMixtures(points.data(), grid.whole)) continue;
    // Files have no single pixels: where the press is missing, points tell them as well as they can.
    fine.apart.push_back(part);
    finer.cells.push_back(part);
    finer.vertices.insert(finer.vertices.end(), points.begin(), points.end());
  }
  std::ranges::sort(fine.cells);
  fine.cells.erase(std::ranges::unique(fine.cells).begin(), fine.cells.end());
  fine.vertices.reserve(fine.cells.size() * parts_->bytesOfPart);
  for (const std::uint32_t cell : fine.cells)
    for (const auto& [from, to] : grid.ends) {
      const std::uint8_t* const inks =
          At(halved_, FindFirstPart(cell) + cornersOfPart_[from] + cornersOfPart_[to]);
      fine.vertices.insert(fine.vertices.end(), inks, inks + outputs_);
    }
  if (!finer.cells.empty()) fine.finer.push_back(std::move(finer));
  return whole;
}
