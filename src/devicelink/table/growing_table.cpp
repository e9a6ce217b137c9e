#include "devicelink/table/growing_table.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>

#include "devicelink/table/growing_table_maker.h"
#include "platform/parallel/parallel_for.h"

namespace {

// What growth tells of a part.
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
  if (inks > LinkPress::kFewInks) overprints_ = std::make_unique<ColoursOnDemand>(bytes + 3 * inks, inks);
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

// Whether all points of a part are mixtures of those of the table.
bool GrowingTable::IsMixed(std::uint32_t part) const {
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  for (const std::size_t corner : cornersOfPart_) {
    const auto [from, to] = FindEnds(part + corner);
    LinkPress::Mix(At(table_, from), At(table_, to), std::span(mixture).first(outputs_));
    if (!std::equal(mixture.begin(), mixture.begin() + outputs_, At(halved_, part + corner))) return false;
  }
  return true;
}

bool GrowingTable::IsPart(std::uint32_t number) const {
  if (number >= parts_->points.size()) return false;
  for (int input = 0; input < inputs_; ++input, number /= halved_.points)
    if (number % halved_.points == static_cast<std::uint32_t>(halved_.points - 1)) return false;
  return true;
}

// Whether a part around it is known to have mixtures alone. Numbers that are no parts have no state.
bool GrowingTable::IsMixture(std::size_t halved) const {
  return std::ranges::any_of(cornersOfPart_, [&](std::size_t corner) {
    return corner <= halved && parts_->IsAsTable(static_cast<std::uint32_t>(halved - corner));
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
  const auto isApart = maker.IsApart(part);
  if (!isApart) return false;
  if (*isApart) {
    parts_->PutApart(part);
  } else {
    const auto points = maker.MakeQuartered(part);
    if (!points) return false;
    parts_->Put(part, *points);
  }
  ++made_;
  return true;
}

std::vector<std::uint8_t> GrowingTable::FindFinePoints(std::uint32_t part) const {
  const auto find = [](const FineCells& cells, std::uint32_t cell) {
    const auto found = std::ranges::lower_bound(cells.cells, cell);
    return found != cells.cells.end() && *found == cell ? found - cells.cells.begin() : -1;
  };
  const std::size_t size = parts_->bytesOfPart;
  for (const FineCells& finer : fine_.finer)
    if (const auto number = find(finer, part); number >= 0) {
      const std::uint8_t* const first = &finer.vertices[number * size];
      return {first, first + size};
    }
  const auto [cell, half] = FineCells::FindWhole(part, inputs_, table_.points);
  const auto number = find(fine_, cell);
  if (number < 0) return {};

  const std::size_t onInput = FineCells::GetPoints(inputs_, outputs_);
  const std::uint8_t* const ofCell =
      &fine_.vertices[number * FineCells::CountVertices(inputs_, outputs_) * outputs_];
  std::vector<std::uint8_t> points(size);
  for (std::size_t point = 0; point < size / outputs_; ++point) {
    std::size_t from = 0, to = 0, step = 1, rest = point;
    for (int input = 0; input < inputs_; ++input, step *= onInput, rest /= kPointsOfPart) {
      // In quarters of the cell, which may have points at its halves alone.
      const std::size_t place = 2 * (half >> input & 1) + rest % kPointsOfPart, last = onInput - 1;
      from += step * (place * last / 4);
      to += step * ((place * last + 3) / 4);
    }
    LinkPress::Mix(ofCell + from * outputs_, ofCell + to * outputs_,
                   std::span(points).subspan(point * outputs_, outputs_));
  }
  return onInput == kPointsOfPart && HasMixedCorners(part, points) ? std::vector<std::uint8_t>() : points;
}

void GrowingTable::TakeFinePoints(std::uint32_t part) const {
  const auto points = FindFinePoints(part);
  if (pipeline_ && !points.empty() && std::ranges::binary_search(fine_.apart, part))
    parts_->PutApart(part);
  else
    parts_->Put(part, points);
}

// Whether the table prints them.
bool GrowingTable::HasMixedCorners(std::uint32_t part, std::span<const std::uint8_t> points) const {
  const PartGrid& grid = GetPartGrid(inputs_);
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  for (std::size_t corner = 0; corner < cornersOfPart_.size(); ++corner) {
    const auto [from, to] = FindEnds(part + cornersOfPart_[corner]);
    LinkPress::Mix(At(table_, from), At(table_, to), std::span(mixture).first(outputs_));
    if (!std::equal(mixture.begin(), mixture.begin() + outputs_,
                    &points[2 * grid.corners[corner] * outputs_]))
      return false;
  }
  return true;
}

// Those of a page in parts that weren't known.
struct GrowingTable::Pixels {
  explicit Pixels(const Parts& ofTable)
      : told{.points = ofTable.points.data(), .pixels = numbers.data(), .parts = parts.data(), .places = {}} {
    for (std::size_t input = 0; input < kMostInputs; ++input) told.places[input] = places[input].data();
  }

  std::array<std::uint32_t, kChunk> numbers, parts;
  std::array<std::array<std::uint16_t, kChunk>, kMostInputs> places;
  std::array<const std::uint8_t*, kChunk> points;
  md_tetrab_parts told;  // which points to those
};

std::unique_lock<std::mutex> GrowingTable::TakeTurn() const {
  return !pipeline_ || pipeline_->IsParallel() ? std::unique_lock<std::mutex>() : std::unique_lock(*turn_);
}

bool GrowingTable::MakeMissing(Pixels& pixels, const std::stop_token& end) const {
  const std::span parts(pixels.parts.data(), pixels.told.count);
  if (points_) {
    const auto turn = TakeTurn();
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    for (const std::uint32_t part : parts)
      if (!parts_->IsKnown(part) && (end.stop_requested() || !Make(part, *maker))) return false;
  } else {
    for (const std::uint32_t part : parts)
      if (!parts_->IsKnown(part)) TakeFinePoints(part);
  }
  std::ranges::transform(parts, pixels.points.begin(), [this](auto part) { return parts_->Find(part); });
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

std::optional<bool> GrowingTable::HasOtherInks(std::uint32_t part) const {
  if (parts_->IsApart(part)) return true;
  std::array<std::uint16_t, kMostInputs> middle{};
  std::array<const std::uint16_t*, kMostInputs> in{};
  for (std::uint32_t input = inputs_, rest = part; input-- > 0; rest /= halved_.points) {
    middle[input] = static_cast<std::uint16_t>(255 * (2 * (rest % halved_.points) + 1) / 4);
    in[input] = &middle[input];
  }
  std::array<std::uint8_t, BoundedStep::kMostInks> inks;
  std::array<std::uint8_t*, BoundedStep::kMostInks> out;
  std::ranges::transform(inks, out.begin(), [](std::uint8_t& ink) { return &ink; });
  const std::uint8_t* const points = parts_->Find(part);
  {
    const auto inUse = points_ ? points_->Read() : std::shared_lock<std::shared_mutex>();
    md_tetrab_interp(table_, in.data(), out.data(), 1, &points);
  }
  const auto turn = TakeTurn();
  return makers_.Take([this] { return std::make_unique<Maker>(*this); })->HasOtherInks(part, inks.data());
}

std::optional<std::vector<GrowingTable::Overprint>> GrowingTable::FindOverprints(
    const LinkPixels& pixels, const Overprints& over) const {
  std::vector<std::uint8_t> areCovered(pixels.count);
  for (const std::uint8_t* const plane : over.least)
    for (std::size_t i = 0; i < pixels.count; ++i) areCovered[i] |= plane[i];
  for (const std::uint8_t* const plane : over.most)
    for (std::size_t i = 0; i < pixels.count; ++i) areCovered[i] |= 255 - plane[i];
  std::vector<Overprint> found;
  for (std::size_t i = 0; i < pixels.count; ++i) {
    if (areCovered[i] == 0) continue;
    Overprint overprint{.pixel = i};
    std::uint32_t part = 0;
    for (int input = 0; input < inputs_; ++input) {
      const std::uint16_t place = table_.positions[input][pixels.in[input][i]];
      part = part * halved_.points + md_tetrab::CellOf(2 * place);
      overprint.places[input] = place;
    }
    auto& inks = parts_->inks[part];
    if (inks.load(std::memory_order_relaxed) == Parts::unknown) {
      const auto areOthers = pixels.GetEnd().stop_requested() ? std::nullopt : HasOtherInks(part);
      if (!areOthers) return std::nullopt;
      inks.store(*areOthers ? Parts::others : Parts::same, std::memory_order_relaxed);
      ++made_;
    }
    if (inks.load(std::memory_order_relaxed) == Parts::others) found.push_back(overprint);
  }
  return found;
}

bool GrowingTable::MatchOverprints(const LinkPixels& pixels, const Overprints& over) const {
  if (!overprints_) return true;
  const auto found = FindOverprints(pixels, over);
  if (!found) return false;
  // Their places, what lies over them, and all that is printed.
  const std::size_t inks = outputs_, ofPlaces = inputs_ * sizeof(std::uint16_t), bytes = ofPlaces + 3 * inks;
  std::vector<std::uint8_t> colours(found->size() * bytes), printed(found->size() * inks);
  for (std::size_t i = 0; i < found->size(); ++i) {
    const Overprint& overprint = (*found)[i];
    std::uint8_t* const colour = &colours[i * bytes];
    std::memcpy(colour, overprint.places.data(), ofPlaces);
    for (std::size_t ink = 0; ink < inks; ++ink) {
      colour[ofPlaces + ink] = over.least[ink][overprint.pixel];
      colour[ofPlaces + inks + ink] = over.most.empty() ? 255 : over.most[ink][overprint.pixel];
      colour[ofPlaces + 2 * inks + ink] = pixels.out[ink][overprint.pixel];
    }
  }
  const auto match = [&](std::size_t i, std::span<std::uint8_t> matched) {
    const std::uint8_t* const least = &colours[i * bytes + ofPlaces];
    std::copy_n(least + 2 * inks, inks, matched.begin());
    const auto turn = TakeTurn();
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    return !pixels.GetEnd().stop_requested() &&
           maker->MatchOverprint(std::span((*found)[i].places).first(inputs_), {least, least + inks},
                                 matched.data());
  };
  if (!overprints_->Print(colours, printed, match)) return false;
  for (std::size_t i = 0; i < found->size(); ++i)
    for (std::size_t ink = 0; ink < inks; ++ink) pixels.out[ink][(*found)[i].pixel] = printed[i * inks + ink];
  return true;
}

std::optional<std::vector<std::uint8_t>> GrowingTable::FindInks(Pixels& pixels,
                                                                const std::stop_token& end) const {
  std::vector<std::uint32_t> apart;
  apart.reserve(pixels.told.count);
  for (std::uint32_t i = 0; colours_ && i < pixels.told.count; ++i)
    if (parts_->IsApart(pixels.parts[i])) apart.push_back(i);
  if (apart.empty()) return std::vector<std::uint8_t>();
  std::vector<std::uint16_t> places(apart.size() * inputs_);
  for (int input = 0; input < inputs_; ++input)
    for (std::size_t i = 0; i < apart.size(); ++i)
      places[i * inputs_ + input] = std::exchange(pixels.places[input][apart[i]], 0);
  const auto make = [&](std::size_t i, std::span<std::uint8_t> inks) {
    const auto turn = TakeTurn();
    const auto maker = makers_.Take([this] { return std::make_unique<Maker>(*this); });
    // Those of another program have only told the points of the table.
    return !end.stop_requested() && (!points_ || MakeHalved(pixels.parts[apart[i]], *maker)) &&
           maker->MakePixel(pixels.parts[apart[i]], std::span(places).subspan(i * inputs_, inputs_), inks);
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

std::vector<std::size_t> GrowingTable::FindPoints(std::span<const std::uint32_t> parts) const {
  std::vector<std::size_t> points;
  std::vector<bool> isFound(md_tetrab_get_nrpoints(table_));
  const auto corners = FindCorners(inputs_, table_.points);
  for (const std::uint32_t part : parts)
    for (const std::size_t corner : corners) {
      const std::size_t point = FineCells::FindWhole(part, inputs_, table_.points).cell + corner;
      if (!isFound[point]) points.push_back(point);
      isFound[point] = true;
    }
  return points;
}

// The number of parts, theirs, what each is and whether its inks are those of single colours, how many bytes
// the colours of single pixels have, the bytes of all points that parts need, of the table and their own
// ones, and those colours.
std::optional<std::string> GrowingTable::TellGrowth() const {
  constexpr double kWorthIt = 1.25;
  if (static_cast<double>(made_) <= kWorthIt * static_cast<double>(told_)) return std::nullopt;
  std::vector<std::uint32_t> parts;
  for (std::uint32_t part = 0; part < parts_->points.size(); ++part)
    if (parts_->IsKnown(part)) parts.push_back(part);
  told_ = made_;

  std::string growth;
  const auto tell = [&](const void* bytes, std::size_t size) {
    growth.append(static_cast<const char*>(bytes), size);
  };
  const auto count = static_cast<std::uint32_t>(parts.size());
  tell(&count, sizeof count);
  tell(parts.data(), count * sizeof parts.front());
  for (const std::uint32_t part : parts)
    growth += static_cast<char>((parts_->IsApart(part)     ? kIsApart
                                 : parts_->IsAsTable(part) ? kIsAsTable
                                                           : kHasPoints) |
                                parts_->inks[part] << kBitsOfState);
  const std::string colours = colours_->Tell();
  const auto bytesOfColours = static_cast<std::uint32_t>(colours.size());
  tell(&bytesOfColours, sizeof bytesOfColours);
  for (const std::size_t point : FindPoints(parts)) tell(At(table_, point), outputs_);
  for (const std::uint32_t part : parts)
    if (const std::uint8_t* const points = parts_->Find(part)) tell(points, parts_->bytesOfPart);
  return growth + colours;
}

bool GrowingTable::Take(std::string_view growth) const {
  std::uint32_t count = 0;
  if (growth.size() < sizeof count) return false;
  std::memcpy(&count, growth.data(), sizeof count);
  growth.remove_prefix(sizeof count);
  if (count == 0 || growth.size() / (sizeof count + 1) < count) return false;
  std::vector<std::uint32_t> parts(count);
  const auto next = [&](std::size_t size) {
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(growth.data()), size);
    growth.remove_prefix(size);
    return bytes;
  };
  std::memcpy(parts.data(), next(count * sizeof count).data(), count * sizeof count);
  const auto ofParts = next(count);
  std::vector<std::uint8_t> states(count);
  std::ranges::transform(ofParts, states.begin(),
                         [](std::uint8_t part) -> std::uint8_t { return part % (1 << kBitsOfState); });
  const auto isKnown = [](std::uint8_t part) {
    return part % (1 << kBitsOfState) >= kIsAsTable && part >> kBitsOfState <= Parts::others;
  };
  if (std::ranges::adjacent_find(parts, std::greater_equal()) != parts.end() ||
      !std::ranges::all_of(parts, [this](std::uint32_t part) { return IsPart(part); }) ||
      !std::ranges::all_of(ofParts, isKnown) || growth.size() < sizeof count)
    return false;
  std::uint32_t bytesOfColours = 0;
  std::memcpy(&bytesOfColours, next(sizeof bytesOfColours).data(), sizeof bytesOfColours);

  const auto points = FindPoints(parts);
  const std::size_t inks = outputs_, ofPart = parts_->bytesOfPart;
  const std::size_t ofPoints = points.size() * inks + std::ranges::count(states, kHasPoints) * ofPart;
  if (growth.size() != ofPoints + bytesOfColours || !colours_->Take(growth.substr(ofPoints))) return false;
  for (const std::size_t point : points) points_->Put(point, next(inks));
  made_ = count;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    if (states[i] == kIsApart)
      parts_->PutApart(parts[i]);
    else
      parts_->Put(parts[i], next(states[i] == kHasPoints ? ofPart : 0));
    const auto inks = static_cast<Parts::Inks>(ofParts[i] >> kBitsOfState);
    parts_->inks[parts[i]] = inks;
    made_ += inks != Parts::unknown;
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
  const std::uint32_t all = static_cast<std::uint32_t>(parts_->points.size());
  // Files have no single pixels: where the press is missing, points tell them as well as they can.
  std::map<std::uint32_t, Parts::Points> ofApart;
  std::mutex mutex;
  Maker::Mixtures mixtures(Maker::CountNumbers(*this));
  Spares<Maker> makers;
  const auto make = [&](std::int32_t first, std::int32_t end) {
    const auto maker = makers.Take([&] { return std::make_unique<Maker>(*this, &mixtures); });
    for (std::int32_t part = first; part < end; ++part) {
      if (!IsPart(part)) continue;
      if (!(parts_->IsKnown(part) ? MakeHalved(part, *maker) : Make(part, *maker))) return -1;
      if (!parts_->IsApart(part)) continue;
      auto points = maker->MakeQuartered(part);
      if (!points) return -1;
      const std::scoped_lock lock(mutex);
      ofApart.emplace(part, std::move(*points));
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
  const PartGrid& grid = GetPartGrid(inputs_);
  for (std::uint32_t cell = 0; cell < md_tetrab_get_nrpoints(table_); ++cell) {
    const std::size_t first = FindFirstPart(cell);
    if (!IsPart(static_cast<std::uint32_t>(first))) continue;
    const auto isFine = [&](std::size_t corner) {
      return !parts_->IsAsTable(static_cast<std::uint32_t>(first + corner));
    };
    if (std::ranges::any_of(cornersOfPart_, isFine)) fine.cells.push_back(cell);
  }
  fine.vertices.reserve(fine.cells.size() * parts_->bytesOfPart);
  for (const std::uint32_t cell : fine.cells)
    for (const auto& [from, to] : grid.ends) {
      const std::uint8_t* const inks =
          At(halved_, FindFirstPart(cell) + cornersOfPart_[from] + cornersOfPart_[to]);
      fine.vertices.insert(fine.vertices.end(), inks, inks + outputs_);
    }

  const auto findPoints = [&](std::uint32_t part) {
    return parts_->IsApart(part) ? ofApart.at(part).data() : parts_->Find(part);
  };
  for (std::uint32_t part = 0; part < all; ++part) {
    if (!IsPart(part)) continue;
    if (parts_->IsApart(part)) fine.apart.push_back(part);
    const std::uint8_t* const points = findPoints(part);
    if (points && !AreMixturesOfCorners(part, points)) finer.cells.push_back(part);
  }
  finer.vertices.reserve(finer.cells.size() * parts_->bytesOfPart);
  for (const std::uint32_t part : finer.cells) {
    const std::uint8_t* const points = findPoints(part);
    finer.vertices.insert(finer.vertices.end(), points, points + parts_->bytesOfPart);
  }
  if (!finer.cells.empty()) fine.finer.push_back(std::move(finer));
  return whole;
}

bool GrowingTable::AreMixturesOfCorners(std::uint32_t part, const std::uint8_t* points) const {
  std::array<std::uint8_t, BoundedStep::kMostInks> mixture;
  return std::ranges::all_of(GetPartGrid(inputs_).ends, [&](const auto& ends) {
    const auto& [from, to] = ends;
    LinkPress::Mix(At(halved_, part + cornersOfPart_[from]), At(halved_, part + cornersOfPart_[to]),
                   std::span(mixture).first(outputs_));
    return std::equal(mixture.begin(), mixture.begin() + outputs_, std::exchange(points, points + outputs_));
  });
}
