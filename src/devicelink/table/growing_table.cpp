/*
 * Converts pages through a table whose points are made when pixels first need them. For each
 * chunk, Convert prints from the points there are and collects the pixels beside missing ones;
 * MakePoints makes those points with a Press of its own, and PrintAgain prints just the collected
 * pixels. TellGrowth and Take carry made points from one program to another as a string, and
 * GoOnWith and Keep read and save it.
 */
#include "devicelink/table/growing_table.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include "devicelink/table/link_press.h"
#include "platform/numeric/bounded_step.h"

namespace {

// In 255ths of a cell: where the next one begins.
constexpr int kCell = 255;

// Those of the layout and halfway between them, which meet any wish for more than the usual ones.
int CountPoints(const TableLayout& layout, int inks) {
  constexpr int kUsual[]{0, 128, 33, 33, 16};  // by the number of inputs
  // The count is odd, so both ends of an input are points of the layout, and odd numbers lie
  // halfway. On three inputs a layout of 17 gives 33, and one of 65 is held to 33 and gives 65.
  return 2 * std::min(layout.points, kUsual[CountInputs(layout, inks)]) - 1;
}

// Visits the points that a pixel has a share of, until one answers false, in a table with so many of them.
template <class Visit>
bool VisitPointsAround(std::span<const std::uint16_t> places, std::size_t points, const Visit& visit) {
  struct Side {
    int weight;
    std::size_t step;
  };
  // One more than the most inputs: a side left at weight 0 closes the walk below, so that its last
  // point is visited, too.
  std::array<Side, 5> sides{};
  std::size_t point = 0, step = 1;
  for (std::size_t input = places.size(); input-- > 0; step *= points) {
    const int cell = places[input] / kCell;
    point += cell * step;
    sides[input] = {places[input] - cell * kCell, step};
  }
  // Goes from the lowest corner along the inputs by falling weight; the share of a point is the
  // drop to the next weight. Weights of 200 and 50 give shares of 55, 150 and 50. Points without a
  // share are skipped, among them those beyond the end of an input.
  std::ranges::sort(sides, std::greater(), &Side::weight);
  for (int before = kCell; const Side& side : sides) {
    if (side.weight < before && !visit(point)) return false;
    before = side.weight;
    point += side.step;
  }
  return true;
}

}  // namespace

// Asks the link on one thread.
class GrowingTable::Press : public LinkPress {
 public:
  explicit Press(const GrowingTable& table)
      : LinkPress(*table.pipeline_), table_(table), device_(table.source_.CountInks()) {}

  // The colour of the source at a point. Good until the next one.
  std::span<const double> FindSource(std::size_t point) {
    std::array<double, kMostInputs> bytes;
    const int inputs = table_.table_.inputs, points = table_.table_.points;
    for (int input = inputs; input-- > 0; point /= points) bytes[input] = table_.bytes_[point % points];
    table_.source_.Find(std::span(bytes).first(inputs), device_);
    return device_;
  }

 private:
  const GrowingTable& table_;
  std::vector<double> device_;
};

// Those of a chunk that lie beside points that aren't made yet.
struct GrowingTable::Pixels {
  // The pointers lead into this very object, so a copy would still write to the first one.
  Pixels() {
    missing.pixels = numbers.data();
    for (std::size_t input = 0; input < kMostInputs; ++input) missing.places[input] = places[input].data();
  }

  std::array<std::uint32_t, kChunk> numbers;
  std::array<std::array<std::uint16_t, kChunk>, kMostInputs> places;
  md_tetrab_missing missing;  // which points to those
};

// The constructor doesn't check this, and arrays here have room for kMostInputs places, so ask
// before making one.
bool GrowingTable::Suits(int inputs, int printedInks) {
  return inputs > 0 && inputs <= kMostInputs && printedInks <= BoundedStep::kMostInks;
}

bool GrowingTable::IsBestFor(const TProcLinkPar& par) {
  constexpr int kLeastInputs = 3;
  const int inputs = par.source->GetNrInks();
  return inputs >= kLeastInputs && !par.destination->IsPseudoProc() &&
         Suits(inputs, par.destination->GetNrInks());
}

GrowingTable::GrowingTable(const TProcLinkPar& par, const TableLayout& layout,
                           std::shared_ptr<const LinkPipeline> pipeline)
    : source_(*par.source, layout),
      pipeline_(std::move(pipeline)),
      // The white of a colour space has bytes of its own on all inputs, where a point is to lie.
      table_(CountInputs(layout, par.source->GetNrInks()), par.destination->GetNrInks(),
             CountPoints(layout, par.source->GetNrInks()),
             layout.scale.white.empty() ? PointsOfTable::even : PointsOfTable::rounded),
      points_(table_, table_.inputs) {
  PutCurves(table_, par.encoding, MakeInputCurves(*par.source, layout.scale));
  md_tetrab_unmake(table_);
  for (int point = 0; point < table_.points; ++point)
    bytes_.push_back(table_.grid == PointsOfTable::even ? 255.0 * point / (table_.points - 1)
                                                        : ByteOfPoint(point, table_.points));
}

GrowingTable::~GrowingTable() = default;

// Adds the steps of the inputs on which the point has an odd number. With 5 points on two inputs,
// 7 is (1, 2): half is 5, and 2 and 12 lie around it. The last number on an input is even, so
// point + half stays inside the table.
std::size_t GrowingTable::FindHalfStep(std::size_t point) const {
  std::size_t half = 0, step = 1;
  for (int input = 0; input < table_.inputs; ++input, step *= table_.points, point /= table_.points)
    if (point % table_.points % 2 == 1) half += step;
  return half;
}

bool GrowingTable::MakePoint(std::size_t point, Press& press) const {
  if (points_.IsMade(point)) return true;
  const std::size_t half = press.HasFewInks() ? 0 : FindHalfStep(point);
  // The points around it have even numbers on all inputs, so the recursion ends after one level.
  // Both must be made before Mix reads them.
  if (half > 0 && !(MakePoint(point - half, press) && MakePoint(point + half, press))) return false;
  return points_.Complete(point, [&](std::size_t, std::span<std::uint8_t> inks) {
    ++made_;
    const auto source = press.FindSource(point);
    if (half == 0) return press.FindInks(source, inks.data());
    LinkPress::Mix(At(point - half), At(point + half), inks);
    return press.Correct(source, inks.data());
  });
}

bool GrowingTable::MakePoints(const Pixels& pixels, const std::stop_token& end) const {
  const auto press = presses_.Take([this] { return std::make_unique<Press>(*this); });
  std::array<std::uint16_t, kMostInputs> places;
  // The end of the job is looked at before each point. Points made already pass at once.
  const auto make = [&](std::size_t point) { return !end.stop_requested() && MakePoint(point, *press); };
  for (std::size_t i = 0; i < pixels.missing.count; ++i) {
    for (int input = 0; input < table_.inputs; ++input) places[input] = pixels.places[input][i];
    if (!VisitPointsAround(std::span(places).first(table_.inputs), table_.points, make)) return false;
  }
  return true;
}

void GrowingTable::PrintAgain(Pixels& pixels, const LinkPixels& page) const {
  const std::size_t count = pixels.missing.count;
  // Printed without gaps, then spread by the numbers of the pixels. These count from the start of
  // a chunk, so page has to be that chunk.
  std::vector<std::uint8_t> bytes(table_.outputs * count);
  std::vector<std::uint8_t*> printed;
  for (int output = 0; output < table_.outputs; ++output) printed.push_back(&bytes[output * count]);
  {
    const auto inUse = points_.Read();
    md_tetrab_interp(table_, pixels.missing.places.data(), printed.data(), count);
  }
  for (int output = 0; output < table_.outputs; ++output)
    for (std::size_t i = 0; page.out[output] && i < count; ++i)
      page.out[output][pixels.numbers[i] * page.outStep] = printed[output][i];
}

bool GrowingTable::Convert(const LinkPixels& page) const {
  const std::unique_ptr<Pixels> pixels(new Pixels);
  for (std::size_t first = 0; first < page.count; first += kChunk) {
    const PartOfPixels some(page, first, std::min(first + kChunk, page.count));
    const LinkPixels& chunk = some.Get();
    {
      // This reading ends with the block, before MakePoints adds points to the same table.
      const auto inUse = points_.Read();
      md_tetrab_interp(table_, chunk.in.data(), chunk.inStep, chunk.out.data(), chunk.outStep, chunk.count,
                       pixels->missing);
    }
    if (pixels->missing.count == 0) continue;
    // On false, the chunks before this one are already printed.
    if (!MakePoints(*pixels, page.GetEnd())) return false;
    PrintAgain(*pixels, chunk);
  }
  return true;
}

// Images like those before need nothing else.
bool GrowingTable::Begin() const { return made_ > 0 || pipeline_->Begin(); }

// The number of each point and its inks.
std::optional<std::string> GrowingTable::TellGrowth() const {
  constexpr double kWorthIt = 1.25;
  // After 1000 told points, 1250 aren't worth it and 1251 are. With none told, one is enough.
  if (static_cast<double>(made_) <= kWorthIt * static_cast<double>(told_)) return std::nullopt;
  told_ = made_;
  std::string growth;
  const auto all = static_cast<std::uint32_t>(md_tetrab_get_nrpoints(table_));
  // The numbers rise, as Take demands. With four outputs a point takes 8 bytes, the first four its
  // number in the byte order of the machine.
  for (std::uint32_t point = 0; point < all; ++point) {
    if (!points_.IsMade(point)) continue;
    growth.append(reinterpret_cast<const char*>(&point), sizeof point);
    growth.append(reinterpret_cast<const char*>(At(point)), table_.outputs);
  }
  return growth;
}

// All checks come before the first Put, so a refusal leaves the table as it was. Numbers that
// strictly rise rule out doubles and make the last one the largest, so it alone is held against
// the size of the table.
bool GrowingTable::Take(std::string_view growth) const {
  const std::size_t size = sizeof(std::uint32_t) + table_.outputs;
  if (growth.empty() || growth.size() % size != 0) return false;
  const auto numberAt = [&](std::size_t place) {
    std::uint32_t point;
    // Numbers may lie at odd addresses: with five outputs they are 9 bytes apart.
    std::memcpy(&point, &growth[place], sizeof point);
    return point;
  };
  for (std::size_t place = size; place < growth.size(); place += size)
    if (numberAt(place) <= numberAt(place - size)) return false;
  if (numberAt(growth.size() - size) >= md_tetrab_get_nrpoints(table_)) return false;
  for (std::size_t place = 0; place < growth.size(); place += size)
    points_.Put(numberAt(place),
                {reinterpret_cast<const std::uint8_t*>(&growth[place + sizeof(std::uint32_t)]),
                 static_cast<std::size_t>(table_.outputs)});
  // What was taken counts as told, so TellGrowth stays silent until over a quarter more is made.
  made_ = told_ = growth.size() / size;
  return true;
}

void GrowingTable::GoOnWith(const KeptTables& kept) const {
  const auto growth = kept.Read();
  if (growth && Take(*growth)) kept.Use();
  // Set even if nothing was taken, so that Keep can still save what this table makes.
  kept_ = kept;
}

void GrowingTable::Keep() const {
  // Covers told_ as well, which TellGrowth changes and which isn't atomic.
  const std::scoped_lock lock(*keeping_);
  if (!kept_) return;
  if (const auto growth = TellGrowth()) kept_->Save(*growth);
}
