#include "devicelink/table/way_over_lab.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::size_t kLab = 3;
// With black beside it, and without.
constexpr int kPointsWithBlack = 20, kPoints = 42;

std::uint8_t ToByte(double part) {
  return static_cast<std::uint8_t>(std::lround(255 * std::clamp(part, 0.0, 1.0)));
}

// Calls convert(coordinates, values) for each vertex of a part.
template <class Convert>
int ForVertices(md_tetrab& table, int first, int end, const Convert& convert) {
  std::vector<std::uint8_t> coordinates(table.inputs);
  auto index = IndexOfVertex(table, first);
  for (int vertex = first; vertex < end; ++vertex) {
    std::uint8_t* const values = md_tetrab_vertex_get(table, index.data(), coordinates.data());
    if (!convert(coordinates, values, vertex)) return -1;
    md_tetrab_scan_vertex(table, index.data());
  }
  return 0;
}

}  // namespace

WayOverLab::WayOverLab(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline,
                       int pointsOfInks)
    : source_(*par.source),
      destination_(*par.destination),
      pipeline_(std::move(pipeline)),
      pointsOfInks_(pointsOfInks),
      inputsOfLab_(kLab + par.FollowsBlack()),
      pointsOfLab_(par.FollowsBlack() ? kPointsWithBlack : kPoints) {}

std::size_t WayOverLab::CountVertices() const {
  return ::CountVertices({.points = pointsOfInks_}, source_.GetNrInks()) + CountPrinted();
}

std::size_t WayOverLab::CountPrinted() const {
  return ::CountVertices({.points = pointsOfLab_}, inputsOfLab_);
}

std::optional<std::vector<md_tetrab>> WayOverLab::Sample(bool hasQuality, TableProgress& progress) const {
  std::vector<Range> ranges;
  auto labs = SampleLab(progress, ranges);
  const auto toLab = [&](std::span<const std::uint8_t> colour, ColorOut lab) {
    for (std::size_t i = 0; i < kLab; ++i)
      lab[i] = std::lerp(ranges[i].low, ranges[i].high, colour[i] / 255.0);
  };
  auto printed = labs ? SamplePrinted(toLab, hasQuality, progress) : nullptr;
  if (!printed) return std::nullopt;
  std::vector<md_tetrab> tables;
  tables.push_back(std::move(*labs));
  tables.push_back(std::move(*printed));
  return tables;
}

std::unique_ptr<md_tetrab> WayOverLab::SampleLab(TableProgress& progress, std::vector<Range>& ranges) const {
  auto table = md_tetrab_new(source_.GetNrInks(), inputsOfLab_, pointsOfInks_);
  if (!table) return nullptr;
  const std::size_t vertices = md_tetrab_get_nrpoints(*table);
  std::vector<double> labs(kLab * vertices);
  const auto convert = [&](int first, int end) {
    const auto sample = pipeline_->MakeColourSample();
    std::vector<double> device(source_.GetNrInks());
    return ForVertices(*table, first, end, [&](const auto& inks, std::uint8_t*, std::size_t vertex) {
      source_.BytesToDevice(inks, 0, 255, device);
      return sample(device, std::span(labs).subspan(kLab * vertex).template first<kLab>());
    });
  };
  if (!FillVertices(vertices, pipeline_->IsParallel(), convert, progress)) return nullptr;

  for (std::size_t i = 0; i < kLab; ++i) {
    Range range{labs[i], labs[i]};
    for (std::size_t at = i; at < labs.size(); at += kLab)
      range = {std::min(range.low, labs[at]), std::max(range.high, labs[at])};
    range.high = std::max(range.high, range.low + 1);
    ranges.push_back(range);
  }
  ForVertices(*table, 0, static_cast<int>(vertices), [&](const auto& inks, auto* values, std::size_t vertex) {
    for (std::size_t i = 0; i < kLab; ++i)
      values[i] = ToByte((labs[kLab * vertex + i] - ranges[i].low) / (ranges[i].high - ranges[i].low));
    if (inputsOfLab_ > static_cast<int>(kLab)) values[kLab] = inks[source_.GetKInk()];
    return true;
  });
  return table;
}

std::unique_ptr<md_tetrab> WayOverLab::SamplePrinted(const ToLab& toLab, bool hasQuality,
                                                     TableProgress& progress) const {
  const std::size_t inks = destination_.GetNrInks();
  auto table = md_tetrab_new(inputsOfLab_, static_cast<int>(inks) + hasQuality, pointsOfLab_);
  if (!table) return nullptr;
  const auto convert = [&](int first, int end) {
    const auto sample = pipeline_->MakePrintSample();
    std::vector<double> device(inks);
    std::vector<std::uint8_t> bytes(inks);
    return ForVertices(*table, first, end, [&](const auto& place, std::uint8_t* values, std::size_t) {
      std::array<double, kLab> lab;
      toLab(place, lab);
      const double black = place.size() > kLab ? 1 - place[kLab] / 255.0 : 1;
      double difference = 0;
      std::ranges::fill(device, 1.0);
      if (!sample(lab, black, device, hasQuality ? &difference : nullptr)) return false;
      destination_.DeviceToBytes(device, 0, 255, bytes);
      std::ranges::copy(bytes, values);
      if (hasQuality) values[inks] = DifferenceToByte(difference);
      return true;
    });
  };
  return FillVertices(md_tetrab_get_nrpoints(*table), pipeline_->IsParallel(), convert, progress)
             ? std::move(table)
             : nullptr;
}
