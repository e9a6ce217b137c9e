/*
 * Samples what inks print alone, in pairs and, for process inks, in combination, and keeps it as
 * light on a screen whose white is the paper. From tints and pairs, Make splits the light of a
 * tint into what passes from below and what the ink adds itself. What this model misses is kept as
 * corrections relative to it. Lists of colours and the vectors printed from them share one order,
 * so an index computed in one function must match the loops that listed the colours in another.
 */
#include "devicelink/table/ink_overprints.h"

#include <cmath>

#include "colourdb/sfm_mon.h"
#include "platform/colour/labspace.h"

namespace {

constexpr std::array<double, 3> kWhite{1, 1, 1};
constexpr double kGamma = 2.2, kFull = 100;  // of the screen

}  // namespace

LightOnPaper::LightOnPaper(ColorIn paper) {
  constexpr double kLeast = 1e-3;
  TLabSpace(kWhite).LabToXYZ(paper, paper_);
  // FromLab divides by these, so a black paper must not leave a zero here.
  for (double& value : paper_) value = std::max(value, kLeast);
}

// Scales XYZ so that the paper lands on the white of the screen, then takes the gamma of each
// primary. Print passes one array as both lab and light, so lab has to be read completely before
// light is written.
void LightOnPaper::FromLab(ColorIn lab, ColorOut light) const {
  const SFM_MON& screen = GetWideGamutMonitor();
  std::array<double, 3> xyz;
  TLabSpace(kWhite).LabToXYZ(lab, xyz);
  for (int i = 0; i < 3; ++i) xyz[i] *= screen.white[i] / paper_[i];
  for (int i = 0; i < 3; ++i) {
    const double* const row = &screen.toLuminances[3 * i];
    const double luminance = row[0] * xyz[0] + row[1] * xyz[1] + row[2] * xyz[2];
    // Colours outside the screen's gamut give negative luminances, and pow would turn these into
    // NaN.
    light[i] = std::pow(std::max(kFull * luminance / screen.full[i], 0.0), 1 / kGamma);
  }
}

// Undoes FromLab step by step, except for what was cut off at zero there. Light must not be
// negative, as pow has no real result for it.
void LightOnPaper::ToLab(ColorIn light, ColorOut lab) const {
  const SFM_MON& screen = GetWideGamutMonitor();
  std::array<double, 3> xyz{};
  for (int i = 0; i < 3; ++i) {
    const double luminance = std::pow(light[i], kGamma) * screen.full[i] / kFull;
    for (int row = 0; row < 3; ++row)
      xyz[row] += screen.toXYZ[3 * row + i] * luminance * paper_[row] / screen.white[row];
  }
  TLabSpace(kWhite).XYZToLab(xyz, lab);
}

namespace {

using Light = InkOverprints::Light;
using Process = InkOverprints::Process;
using Tint = InkOverprints::Tint;
using Colour = std::vector<std::uint8_t>;  // amounts of all inks

constexpr int kAmounts = InkOverprints::kAmounts, kPrimaries = InkOverprints::kPrimaries,
              kPoints = InkOverprints::kPoints, kGrid = InkOverprints::kGrid;
// Keeps divisors away from zero: FindPassing divides by printed light, Compare by expected light.
constexpr float kLeastLight = 0.02F;

// Spreads points evenly over a byte, both ends included: of 5 points, point 1 is 63.75 and becomes
// 64. Needs at least two points.
std::uint8_t AmountAt(int point, int points = kPoints) {
  return static_cast<std::uint8_t>(std::lround(255.0 * point / (points - 1)));
}

// What the source prints. Empty when that fails.
std::vector<Light> Print(const TProc& source, const LinkPipeline& pipeline, const LightOnPaper& lights,
                         const std::vector<Colour>& colours, TableProgress& progress) {
  std::vector<Light> printed(colours.size(), Light{1, 1, 1, 1});
  const auto print = [&](int first, int end) {
    // Each range has a sample and buffers of its own; ranges share just the result, where each
    // writes its own entries.
    const auto sample = pipeline.MakeColourSample();
    std::vector<double> device(source.GetNrInks());
    std::array<double, kPrimaries> colour;
    for (int i = first; i < end; ++i) {
      source.BytesToDevice(colours[i], 0, 255, device);
      if (!sample(device, colour)) return -1;
      lights.FromLab(colour, colour);
      for (int p = 0; p < kPrimaries; ++p)
        printed[i][p] = std::max(kLeastLight, static_cast<float>(colour[p]));
    }
    return 0;
  };
  if (!FillVertices(printed.size(), print, progress)) return {};
  return printed;
}

// All tints of each ink, then the grids of all pairs.
std::vector<Colour> ListColours(int inks) {
  // For three inks the pairs follow as (1,0), (2,0), (2,1), after kAmounts entries for each ink.
  // Make and FindPassing find their grids by this order.
  std::vector<Colour> colours;
  for (int i = 0; i < kAmounts * inks; ++i)
    colours.emplace_back(inks)[i / kAmounts] = static_cast<std::uint8_t>(i % kAmounts);
  for (int above = 0; above < inks; ++above)
    for (int i = 0; i < kGrid * above; ++i) {
      // Within a grid the amount of the lower ink changes fastest, so the entry is the upper point
      // times kPoints plus the lower point.
      Colour& colour = colours.emplace_back(inks);
      colour[above] = AmountAt(i % kGrid / kPoints);
      colour[i / kGrid] = AmountAt(i % kGrid % kPoints);
    }
  return colours;
}

// All combinations, the last ink fastest.
std::vector<Colour> ListProcessColours(int inks, const std::vector<int>& processInks, int points) {
  // Starts from one colour without ink, and each process ink multiplies the list by points. Two
  // inks with 3 points give 9 colours: (0,0), (0,128), (0,255), (128,0) and so on.
  std::vector<Colour> colours{Colour(inks)};
  for (const int ink : processInks) {
    std::vector<Colour> more;
    for (const Colour& colour : colours)
      for (int point = 0; point < points; ++point) more.emplace_back(colour)[ink] = AmountAt(point, points);
    colours = std::move(more);
  }
  return colours;
}

// The share of the light from below that an ink lets pass, by its amount. It shows over the darkest ink
// there; where none is dark, all light counts as passing.
std::array<float, kPoints> FindPassing(std::span<const Light> printed, int inks, int ink, int primary) {
  // Over a solid that leaves more than 0.7 of the light, the difference would be too small to
  // divide by.
  constexpr float kDark = 0.7F, kClear = 0.95F;
  const auto solidOf = [&](int other) { return printed[kAmounts * other + 255][primary]; };
  std::array<float, kPoints> passing;
  passing.fill(1);
  int dark = 0;
  for (int other = 1; other < ink; ++other)
    if (solidOf(other) < solidOf(dark)) dark = other;
  const float darkened = 1 - solidOf(dark);
  if (ink == 0 || darkened < 1 - kDark) return passing;
  const auto grid = printed.subspan(kAmounts * inks + kGrid * InkOverprints::PairOf(ink, dark), kGrid);
  for (int point = 0; point < kPoints; ++point) {
    const float alone = printed[kAmounts * ink + AmountAt(point)][primary];
    const float over = grid[(point + 1) * kPoints - 1][primary];
    // Solves over = alone * (1 - share * darkened) for the share. With 0.2 left by the dark ink,
    // darkened is 0.8; a tint of 0.5 alone and 0.3 over it gives 0.2 / 0.8 / 0.5 = 0.5, so half
    // the light passes.
    passing[point] = std::clamp((alone - over) / darkened / alone, 0.0F, 1.0F);
  }
  // An ink that is almost clear at all points counts as fully clear, so that small deviations
  // don't mark it as hiding.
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
    // The two parts add up to the light of the tint alone, which is what it prints on paper, where
    // the light below is 1. Must run in the order of the inks, as tints are found by kAmounts *
    // ink + amount.
    made.tints.push_back({share * alone, (1 - share) * alone});
  }
}

// By how much more light there is than expected.
Light Compare(const Light& printed, const Light& expected) {
  Light more{};
  for (int p = 0; p < kPrimaries; ++p) more[p] = printed[p] / std::max(kLeastLight, expected[p]) - 1;
  return more;
}

// Needs the tints of both inks. The absolute error decides whether a pair is corrected, but
// relative errors are stored: 0.3 printed for 0.25 expected is kept as 0.2. One visible point
// keeps the whole grid; otherwise the pair's start is -1.
void AddCorrections(std::span<const Light> grid, int above, int below, InkOverprints& made) {
  constexpr float kVisible = 0.01F;
  std::vector<Light> corrections;
  float most = 0;
  for (int i = 0; i < kGrid; ++i) {
    const Tint &lower = made.tints[kAmounts * below + AmountAt(i % kPoints)],
               &upper = made.tints[kAmounts * above + AmountAt(i / kPoints)];
    const Light expected = (lower.passes + lower.adds) * upper.passes + upper.adds;
    for (int p = 0; p < kPrimaries; ++p) most = std::max(most, std::abs(grid[i][p] - expected[p]));
    corrections.push_back(Compare(grid[i], expected));
  }
  const bool isNeeded = most > kVisible;
  made.starts.push_back(isNeeded ? static_cast<int>(made.corrections.size()) : -1);
  if (isNeeded) made.corrections.insert(made.corrections.end(), corrections.begin(), corrections.end());
}

// False when a colour fails.
bool AddProcess(const TProc& source, const LinkPipeline& pipeline, TableProgress& progress,
                InkOverprints& made) {
  Process& process = made.process;
  process.passes = Print(source, pipeline, made.onPaper,
                         ListProcessColours(made.inks, process.inks, Process::kColourPoints), progress);
  if (process.passes.empty()) return false;

  const auto grounds = ListProcessColours(made.inks, process.inks, Process::kCorrectionPoints);
  const std::vector<Light> printed = Print(source, pipeline, made.onPaper, grounds, progress);
  if (printed.empty()) return false;
  // Entries of the process inks themselves stay empty.
  process.corrections.resize(made.inks);
  for (int ink = 0; ink < made.inks; ++ink) {
    if (std::ranges::count(process.inks, ink) > 0) continue;
    std::vector<Colour> colours;
    for (const Colour& ground : grounds)
      for (int point = 0; point < kPoints; ++point) colours.emplace_back(ground)[ink] = AmountAt(point);
    auto& corrections = process.corrections[ink] = Print(source, pipeline, made.onPaper, colours, progress);
    if (corrections.empty()) return false;
    // Needs at least one process ink, which Make checks. An ink numbered above the last of them
    // filters and covers their light by its tint; for others the light of both is simply
    // multiplied, as if the process inks let everything pass.
    const bool isAbove = ink > process.inks.back();
    for (std::size_t i = 0; i < corrections.size(); ++i) {
      const Tint& tint = made.tints[kAmounts * ink + colours[i][ink]];
      // Each ground was listed with kPoints amounts in a row, so this division finds the ground
      // again.
      const Light beneath = printed[i / kPoints];
      corrections[i] = Compare(
          corrections[i], isAbove ? beneath * tint.passes + tint.adds : (tint.passes + tint.adds) * beneath);
    }
  }
  return true;
}

}  // namespace

std::optional<InkOverprints> InkOverprints::Make(const TProc& source, std::span<const int> processInks,
                                                 const LinkPipeline& pipeline, TableProgress& progress) {
  const int inks = source.GetNrInks();
  std::array<double, kPrimaries> paper;
  std::vector<double> noInk(inks);
  source.BytesToDevice(Colour(inks), 0, 255, noInk);
  if (!pipeline.MakeColourSample()(noInk, paper)) return std::nullopt;
  InkOverprints made{.inks = inks, .onPaper = LightOnPaper(paper)};
  const std::vector<Light> printed = ::Print(source, pipeline, made.onPaper, ListColours(inks), progress);
  if (printed.empty()) return std::nullopt;
  for (const Light& light : printed)
    for (int p = 0; p < kPrimaries; ++p) made.brightest = std::max(made.brightest, light[p]);
  for (int ink = 0; ink < inks; ++ink) AddTints(printed, ink, made);
  // The grids start where the tints end, so all tints must have been added by now.
  auto grids = std::span(printed).subspan(made.tints.size());
  for (int above = 0; above < inks; ++above)
    for (int below = 0; below < above; ++below, grids = grids.subspan(kGrid))
      AddCorrections(grids, above, below, made);
  made.process.inks.assign(processInks.begin(), processInks.end());
  if (!processInks.empty() && !AddProcess(source, pipeline, progress, made)) return std::nullopt;
  return made;
}

// Rounds the brightest light up so that light 1, the paper, falls exactly on a point of the grid.
// With 17 points and 1.1 as brightest, 16 * (1 - 1 / 1.1) is 1.45, rounded up to 2 cells, which
// gives 16 / 14; two cells down from there is 1. At least one cell stays below the paper, which
// also keeps the divisor from zero.
float InkOverprints::GetBrightest(int points) const {
  constexpr float kRounding = 1e-3F;
  const float cells = static_cast<float>(points - 1);
  const float above = std::ceil(cells * (1 - 1 / brightest) - kRounding * cells);
  return cells / (cells - std::min(above, cells - 1));
}

// Byte 0 stands for the brightest light and 255 for none. Rounding to whole cells undoes the
// rounding to bytes: with 17 points, point 2 is stored as 32, and 32 * 16 / 255 = 2.008 becomes 2
// again, so paper comes out exactly.
void InkOverprints::ToLab(std::span<const std::uint8_t> point, int points, ColorOut lab) const {
  const double cells = points - 1;
  std::array<double, kPrimaries> light;
  for (int p = 0; p < kPrimaries; ++p)
    light[p] = GetBrightest(points) * (1 - std::round(point[p] * cells / 255) / cells);
  onPaper.ToLab(light, lab);
}
