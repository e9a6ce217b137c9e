/*
 * Turns the bytes of a measurement file into a model that predicts the XYZ of ink combinations.
 * FromBytes checks header and paper, then has ReadGrid fill a table with Labs relative to that
 * paper, ReadOverprints build a mixing model of solids, or both, as the header asks. ToXYZ
 * interpolates in the grid where there is one and blends in the overprints for black. Members are
 * set only while FromBytes runs; callers get the model as const.
 */
#include "colourdb/print_model.h"

#include <algorithm>
#include <cmath>

#include "colourdb/measurement_chart.h"
#include "colourdb/measurement_file.h"
#include "colourdb/neugebauer.h"
#include "platform/numeric/tetrad.h"
#include "platform/text/messages.h"

namespace {

std::nullptr_t Fail(std::string_view problem) {
  error_mess_fl("sfm_print_from_buffer : " + std::string(problem));
  return nullptr;
}

// Nothing for a colour that is missing, and one that no press prints.
std::optional<std::array<double, 3>> ReadColour(std::string_view bytes, int index) {
  constexpr double kBrightest = 1000;
  const auto xyz = sfm_read_from_buffer(bytes, index);
  // A NaN fails this comparison too, so it is refused like a value of 1000 or more.
  const auto isColour = [](double value) { return std::abs(value) < kBrightest; };
  return xyz && std::ranges::all_of(*xyz, isColour) ? xyz : std::nullopt;
}

}  // namespace

PrintModel::PrintModel(std::string bytes) : bytes_(std::move(bytes)) {}
// Defined here because the header only declares the types of grid and overprints, and unique_ptr
// needs them complete to delete them.
PrintModel::~PrintModel() = default;

std::shared_ptr<const PrintModel> PrintModel::FromBytes(std::string bytes) {
  auto header = sfm_read_header_from_buffer(bytes);
  if (!header) return nullptr;
  // Must come before the chart is looked up, since that and the later tests of hasNoGrid go by the
  // corrected flag.
  if (header->forcesGrid) header->hasNoGrid = 0;
  const auto chart = MeasurementChart::Of(*header);
  const auto paper = ReadColour(bytes, kPaper);
  if (!chart) return Fail("Unsupported chart");
  if (!paper || TLabSpace(*paper).GetError() != 0) return Fail("The paper has no colour");

  const std::shared_ptr<PrintModel> model(new PrintModel(std::move(bytes)));
  model->inks_ = chart->inks;
  model->levels_ = header->hasNoGrid ? chart->wedgeSteps : static_cast<int>(header->steps[0]);
  model->paper_ = *paper;
  model->onPaper_.emplace(*paper);
  if (!header->hasNoGrid && !model->ReadGrid(*header, chart->grid)) return nullptr;
  const bool hasBlack = !header->hasNoBlack;
  // ToXYZ relies on this: without a grid there are always overprints, and beside a grid they exist
  // only when there is black.
  if ((header->hasNoGrid || hasBlack) && !model->ReadOverprints(*header)) return nullptr;
  model->samples_ = hasBlack || header->hasNoGrid ? chart->Colours() : chart->grid;
  return model;
}

bool PrintModel::ReadGrid(const SFM_PROC_ID& header, int colours) {
  const std::size_t inks = header.inkCount;
  const int steps = static_cast<int>(header.steps[0]);
  const auto fail = [](std::string_view problem) {
    error_mess_fl("sfm_print_get_clg_fdata : " + std::string(problem));
    return false;
  };
  for (std::size_t ink = 0; ink < inks; ++ink) {
    const double whole = header.high - header.low, way = header.last[ink] - header.first[ink];
    // With low 0, high 100, first 10 and last 90, paper lies at -0.125 and solid at 1.125, both
    // beyond the grid. Equal first and last divide by zero, which the isfinite tests below catch.
    const Range range{(header.low - header.first[ink]) / way, (header.high - header.first[ink]) / way};
    if (static_cast<int>(header.steps[ink]) != steps || steps < 2 || whole == 0 ||
        !std::isfinite(range.paper) || !std::isfinite(range.solid))
      return fail("Unsupported grid");
    ranges_.push_back(range);
  }
  // The table takes as much memory as the colours.
  if (!sfm_read_from_buffer(bytes_, colours - 1)) return fail("Error reading measurement from buffer");
  grid_ = md_tetrad_new(static_cast<int>(inks), 3, steps, 0, 1);
  if (!grid_) return fail("Unsupported grid");
  for (int index = 0; index < colours; ++index) {
    const auto xyz = ReadColour(bytes_, index);
    if (!xyz) return fail("Error reading measurement from buffer");
    const auto patch = FindPatch(header, index);
    if (!patch) return fail("Unsupported grid");
    // The steps from FindPatch, not the order in the file, choose the vertex.
    onPaper_->XYZToLab(*xyz, std::span(md_tetrad_vertex_get(*grid_, patch->steps.data()), 3));
  }
  return true;
}

bool PrintModel::ReadOverprints(const SFM_PROC_ID& header) {
  constexpr std::uint32_t kFileHeader = 1536, kRecord = 16;
  const auto fail = [](std::string_view problem) {
    error_mess_fl("sfm_print_get_neugeb_fdata : " + std::string(problem));
    return false;
  };
  if (header.overprintOffset < kFileHeader)
    return fail("Contact Quarn, programming error, data offset in measurement file incorrect");
  if (header.overprintOffset % kRecord != 0)
    return fail("Programming error, data offset in measurement file inccorect");
  // An offset of 1552 gives index 0. `read` advances this index, so the overprints must be read
  // before the wedges that follow them.
  int index = static_cast<int>((header.overprintOffset - kFileHeader) / kRecord) - 1;
  const int wedgeSteps = header.wedgeSteps > 1 ? header.wedgeSteps : 0;  // one patch tells no dot gain
  std::vector<double> overprints, wedges, steps;
  const auto read = [&](std::vector<double>& colours, int count) {
    for (int i = 0; i < count; ++i) {
      const auto xyz = ReadColour(bytes_, index++);
      if (!xyz) return false;
      colours.insert(colours.end(), xyz->begin(), xyz->end());
    }
    return true;
  };
  if (!read(overprints, 1 << inks_) || !read(wedges, inks_ * wedgeSteps))
    return fail("Error reading measurement from buffer");
  // From no ink to solid: 5 steps give 1, 0.75, 0.5, 0.25 and 0. A count of 1 has become 0 above,
  // so nothing divides by zero.
  for (int step = 0; step < wedgeSteps; ++step) steps.push_back(1 - double(step) / (wedgeSteps - 1));
  overprints_ = std::make_unique<neugeb_model_t>(overprints, steps, wedges);
  return true;
}

void PrintModel::ToXYZ(std::span<const double> device, ColorOut xyz) const {
  constexpr double kNoInk = 1 - 1.0 / 512;
  if (std::ranges::all_of(device, [](double value) { return value >= kNoInk; })) {
    std::ranges::copy(paper_, xyz.begin());
    return;
  }
  if (!grid_) return overprints_->eval(device, xyz);

  // With paper at 0.1 and solid at 0.9, a device value of 0.25 gives step 0.7.
  std::array<double, MeasurementChart::kMostInks> steps;
  for (std::size_t ink = 0; ink < ranges_.size(); ++ink)
    steps[ink] = std::lerp(ranges_[ink].solid, ranges_[ink].paper, device[ink]);
  md_tetrad_interp(*grid_, steps.data(), xyz.data());
  onPaper_->LabToXYZ(xyz, xyz);
  if (!overprints_ || device.back() >= 1) return;

  // The grid lacks black. Where that covers the paper, the overprints tell what is under it.
  const int black = inks_ - 1;
  const auto uncovered = overprints_->GetAreas(black, device[black]);
  std::array<double, MeasurementChart::kMostInks> underBlack;
  std::ranges::copy(device, underBlack.begin());
  underBlack[black] = 0;
  std::array<double, 3> covered;
  overprints_->eval(std::span(underBlack).first(device.size()), covered);
  // Each component has its own uncovered share: with 40 from the grid, 2 under solid black and a
  // share of 0.25, the result is 11.5.
  for (int i = 0; i < 3; ++i) xyz[i] = std::lerp(covered[i], xyz[i], uncovered[i]);
}
