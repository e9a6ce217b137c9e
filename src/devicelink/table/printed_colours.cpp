/*
 * Maps colours to the inks a link prints for them, by way of a table. MakePrint calculates the
 * values of one point through Lab and the pipeline. Sample uses it to fill a whole table in
 * advance and hands that out, while Interpolate has points_ make what the given colours touch and
 * then reads between the points.
 */
#include "devicelink/table/printed_colours.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr std::size_t kLab = 3;
// With black beside it, and without.
constexpr int kPointsWithBlack = 20, kPoints = 42;

// Gives the others what the nearest of these points have.
void FillOthers(md_tetrab& table, std::vector<bool> points) {
  // Spreads outwards from the known points, with this list as the queue: nearer points are filled
  // before farther ones, counted in steps along the inputs. Where two are equally near, the one
  // earlier in the queue wins. Without a known point nothing is filled.
  std::vector<std::size_t> known;
  for (std::size_t point = 0; point < points.size(); ++point)
    if (points[point]) known.push_back(point);
  for (std::size_t next = 0; next < known.size(); ++next) {
    const std::size_t from = known[next];
    const auto fill = [&](std::size_t to) {
      if (points[to]) return;
      points[to] = true;
      known.push_back(to);
      std::copy_n(&table.vertices[from * table.outputs], table.outputs, &table.vertices[to * table.outputs]);
    };
    for (std::size_t step = 1; step < points.size(); step *= table.points) {
      // The position on this input. At 0 or the last point a step would land in another row, so
      // that side is left out.
      const std::size_t place = from / step % table.points;
      if (place > 0) fill(from - step);
      if (place + 1 < static_cast<std::size_t>(table.points)) fill(from + step);
    }
  }
}

}  // namespace

int PrintedColours::CountInputs(const TProcLinkPar& par) {
  return static_cast<int>(kLab) + par.FollowsBlack();
}

int PrintedColours::GetPoints(const TProcLinkPar& par) {
  return par.FollowsBlack() ? kPointsWithBlack : kPoints;
}

std::size_t PrintedColours::CountVertices(const TProcLinkPar& par) {
  return ::CountVertices({.points = GetPoints(par)}, CountInputs(par));
}

PrintedColours::PrintedColours(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline,
                               ToLab toLab, bool hasQuality)
    : destination_(*par.destination),
      pipeline_(std::move(pipeline)),
      toLab_(std::move(toLab)),
      hasQuality_(hasQuality),
      table_(md_tetrab_new(CountInputs(par), destination_.GetNrInks() + hasQuality, GetPoints(par))),
      points_(table_ ? std::make_unique<PointsOnDemand>(*table_, table_->inputs) : nullptr) {}

// The result carries its own sample and buffers and changes them when called, so one thread at a
// time may use it.
PrintedColours::Print PrintedColours::MakePrint() const {
  const std::size_t inks = destination_.GetNrInks();
  return [this, sample = pipeline_->MakePrintSample(), device = std::vector<double>(inks),
          bytes = std::vector<std::uint8_t>(inks), place = std::vector<std::uint8_t>(table_->inputs)](
             std::size_t point, std::span<std::uint8_t> values) mutable {
    const auto index = IndexOfVertex(*table_, static_cast<int>(point));
    std::ranges::transform(index, place.begin(),
                           [&](std::int32_t i) { return ByteOfPoint(i, table_->points); });
    std::array<double, kLab> lab;
    toLab_(place, lab);
    // Turns the black byte into a device value, where 1 is no ink: byte 51 gives 0.8. Without a
    // black input it stays 1.
    const double black = place.size() > kLab ? 1 - place[kLab] / 255.0 : 1;
    double difference = 0;
    std::ranges::fill(device, 1.0);
    if (!sample(lab, black, device, hasQuality_ ? &difference : nullptr)) return false;
    destination_.DeviceToBytes(device, 0, 255, bytes);
    std::ranges::copy(bytes, values.begin());
    if (hasQuality_) values[bytes.size()] = DifferenceToByte(difference);
    return true;
  };
}

// Points that were not reached cost no conversion and are filled from their neighbours at the end.
// Success moves the table out, so the object is used up.
std::unique_ptr<md_tetrab> PrintedColours::Sample(const std::vector<bool>& reached,
                                                  TableProgress& progress) && {
  const auto convert = [&](int first, int end) {
    const auto print = MakePrint();
    const std::size_t outputs = table_->outputs;
    for (std::size_t point = first; point < static_cast<std::size_t>(end); ++point)
      if (reached[point] && !print(point, {&table_->vertices[point * outputs], outputs})) return -1;
    return 0;
  };
  if (!table_ || !FillVertices(reached.size(), convert, progress)) return nullptr;
  FillOthers(*table_, reached);
  return std::move(table_);
}

bool PrintedColours::Interpolate(std::span<const std::uint16_t* const> places, std::uint8_t* const* printed,
                                 std::size_t count, const std::stop_token& end) const {
  if (!table_) return false;
  std::vector<std::uint32_t> cells(count);
  for (const std::uint16_t* const plane : places.first(table_->inputs))
    for (std::size_t i = 0; i < count; ++i)
      cells[i] = cells[i] * table_->points + md_tetrab::CellOf(plane[i]);
  const auto print = prints_.Take([this] { return std::make_unique<Print>(MakePrint()); });
  const auto make = [&](std::size_t point, std::span<std::uint8_t> values) {
    return !end.stop_requested() && (*print)(point, values);
  };
  // Has to come before Read: a new point needs the table exclusively, and this thread would wait
  // for its own shared lock.
  if (!points_->Complete(cells, make)) return false;
  const auto inUse = points_->Read();
  md_tetrab_interp(*table_, places.data(), printed, count);
  return true;
}
