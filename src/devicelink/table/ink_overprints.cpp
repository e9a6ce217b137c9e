#include "devicelink/table/ink_overprints.h"

#include <cmath>

#include "colourdb/sfm_mon.h"
#include "platform/colour/labspace.h"

namespace {

using Light = InkOverprints::Light;
using Tint = InkOverprints::Tint;

constexpr int kAmounts = InkOverprints::kAmounts, kPrimaries = InkOverprints::kPrimaries,
              kPoints = InkOverprints::kPoints, kGrid = InkOverprints::kGrid;
constexpr float kLeastLight = 0.02F;

std::uint8_t AmountAt(int point) {
  return static_cast<std::uint8_t>(std::lround(255.0 * point / (kPoints - 1)));
}

TLabSpace SpaceOfScreen() {
  const auto& white = GetWideGamutMonitor().white;
  return TLabSpace(std::array{100 * white[0], 100 * white[1], 100 * white[2]});
}

// All tints of each ink, then the grids of all pairs.
std::vector<std::vector<std::uint8_t>> ListColours(int inks) {
  std::vector<std::vector<std::uint8_t>> colours;
  for (int i = 0; i < kAmounts * inks; ++i)
    colours.emplace_back(inks)[i / kAmounts] = static_cast<std::uint8_t>(i % kAmounts);
  for (int above = 0; above < inks; ++above)
    for (int i = 0; i < kGrid * above; ++i) {
      auto& colour = colours.emplace_back(inks);
      colour[above] = AmountAt(i % kGrid / kPoints);
      colour[i / kGrid] = AmountAt(i % kGrid % kPoints);
    }
  return colours;
}

// The share of the light from below that an ink lets pass, by its amount. It shows over the darkest ink
// there; where none is dark, all light counts as passing.
std::array<float, kPoints> FindPassing(std::span<const Light> printed, int inks, int ink, int primary) {
  constexpr float kDark = 0.7F, kClear = 0.95F;
  const auto solidOf = [&](int other) { return printed[kAmounts * other + 255][primary]; };
  std::array<float, kPoints> passing;
  passing.fill(1);
  int dark = 0;
  for (int other = 1; other < ink; ++other)
    if (solidOf(other) < solidOf(dark)) dark = other;
  const float paper = printed[0][primary], darkened = paper - solidOf(dark);
  if (ink == 0 || darkened < (1 - kDark) * paper) return passing;
  const auto grid = printed.subspan(kAmounts * inks + kGrid * InkOverprints::PairOf(ink, dark), kGrid);
  for (int point = 0; point < kPoints; ++point) {
    const float alone = printed[kAmounts * ink + AmountAt(point)][primary];
    const float over = grid[(point + 1) * kPoints - 1][primary];
    passing[point] = std::clamp((alone - over) / darkened * paper / alone, 0.0F, 1.0F);
  }
  if (std::ranges::min(passing) > kClear) passing.fill(1);
  return passing;
}

void AddTints(std::span<const Light> printed, int ink, InkOverprints& made) {
  std::array<std::array<float, kPoints>, kPrimaries> passing;
  for (int i = 0; i < kPrimaries; ++i) passing[i] = FindPassing(printed, made.inks, ink, i);
  made.hides.push_back(std::ranges::any_of(passing, [](const auto& p) { return std::ranges::min(p) < 1; }));
  for (int amount = 0; amount < kAmounts; ++amount) {
    const auto [below, part] = InkOverprints::PlaceOf(static_cast<std::uint8_t>(amount));
    const Light alone = printed[kAmounts * ink + amount];
    Light share{1, 1, 1, 1};
    for (int i = 0; i < kPrimaries; ++i) share[i] = std::lerp(passing[i][below], passing[i][below + 1], part);
    made.tints.push_back({share * alone / made.paper, (1 - share) * alone});
  }
}

void AddCorrections(std::span<const Light> grid, int above, int below, InkOverprints& made) {
  constexpr float kVisible = 0.01F;
  std::vector<Light> corrections;
  float most = 0;
  for (int i = 0; i < kGrid; ++i) {
    const Tint &lower = made.tints[kAmounts * below + AmountAt(i % kPoints)],
               &upper = made.tints[kAmounts * above + AmountAt(i / kPoints)];
    const Light expected = (made.paper * lower.passes + lower.adds) * upper.passes + upper.adds;
    Light& correction = corrections.emplace_back();
    for (int p = 0; p < kPrimaries; ++p) {
      most = std::max(most, std::abs(grid[i][p] - expected[p]));
      correction[p] = grid[i][p] / std::max(kLeastLight, expected[p]) - 1;
    }
  }
  const bool isNeeded = most > kVisible;
  made.starts.push_back(isNeeded ? static_cast<int>(made.corrections.size()) : -1);
  if (isNeeded) made.corrections.insert(made.corrections.end(), corrections.begin(), corrections.end());
}

}  // namespace

std::optional<InkOverprints> InkOverprints::Make(const TProc& source, const LinkPipeline& pipeline,
                                                 TableProgress& progress) {
  const int inks = source.GetNrInks();
  const auto colours = ListColours(inks);
  const TLabSpace space = SpaceOfScreen();
  std::vector<Light> printed(colours.size(), Light{1, 1, 1, 1});
  const auto print = [&](int first, int end) {
    const auto sample = pipeline.MakeColourSample();
    std::vector<double> device(inks);
    std::array<double, kPrimaries> colour;
    for (int i = first; i < end; ++i) {
      source.BytesToDevice(colours[i], 0, 255, device);
      if (!sample(device, colour)) return -1;
      space.LabToXYZ(colour, colour);
      ClipToMonitor(GetWideGamutMonitor(), colour, colour);
      for (int p = 0; p < kPrimaries; ++p)
        printed[i][p] = std::max(kLeastLight, static_cast<float>(colour[p] / 255));
    }
    return 0;
  };
  if (!FillVertices(printed.size(), pipeline.IsParallel(), print, progress)) return std::nullopt;

  InkOverprints made{.inks = inks, .black = source.GetKInk(), .paper = printed.front()};
  for (int ink = 0; ink < inks; ++ink) AddTints(printed, ink, made);
  auto grids = std::span(printed).subspan(made.tints.size());
  for (int above = 0; above < inks; ++above)
    for (int below = 0; below < above; ++below, grids = grids.subspan(kGrid))
      AddCorrections(grids, above, below, made);
  return made;
}

void InkOverprints::ToLab(std::span<const std::uint8_t> colour, ColorOut lab) {
  std::array<double, kPrimaries> device;
  for (int p = 0; p < kPrimaries; ++p) device[p] = 255 - colour[p];
  sfm_mon_XYZ_from_dev(GetWideGamutMonitor(), device, lab);
  SpaceOfScreen().XYZToLab(lab, lab);
}
