/*
 * Makes lists of ink patches in percent, measures them on a synthetic press and writes the result
 * as CGATS text. Charts are put together from grids, ramps and random patches; for presses with
 * extra inks, GroupsOf decides which inks may print together and Spread puts their values in the
 * right columns. Measure then turns the patches into Lab or spectra, and WriteFile lays out those
 * lists as columns. The random patches come from fixed seeds, so the same arguments give the same
 * chart again.
 */
#include "support/charts.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <numeric>
#include <random>

#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"

namespace {

// A level of black, and the values of the other inks there.
struct Grid {
  double black;
  std::vector<double> values;
};
// The level sizes 9, 6, 5, 5, 4 and 3, each to the third power, add up to the 1286 of
// kStandardGridPatches, so the two must change together.
const std::vector<Grid> kStandardGrids{{0, {0, 10, 20, 30, 40, 55, 70, 85, 100}},
                                       {20, {0, 10, 20, 40, 70, 100}},
                                       {40, {0, 20, 40, 70, 100}},
                                       {60, {0, 20, 40, 70, 100}},
                                       {80, {0, 40, 70, 100}},
                                       {100, {0, 40, 100}}};
// Sizes 6, 5, 4 and 3 give 216 + 125 + 64 + 27 = 432 patches for each group, as
// kExtendedGridPatches says.
const std::vector<Grid> kExtendedGrids{
    {0, {0, 20, 40, 60, 80, 100}}, {25, {0, 25, 50, 75, 100}}, {55, {0, 30, 65, 100}}, {100, {0, 50, 100}}};

// Grids of inks[0] to inks[2] at levels of inks[3]; no other ink prints.
void AddGrids(Patches& patches, std::size_t inkCount, const std::vector<std::size_t>& inks,
              const std::vector<Grid>& grids) {
  // Needs four entries in inks, black last. The first ink changes fastest, and the very first
  // patch is bare paper if the first level of black is 0.
  for (const Grid& grid : grids)
    for (const double third : grid.values)
      for (const double second : grid.values)
        for (const double first : grid.values) {
          std::vector<double> patch(inkCount, 0);
          patch[inks[0]] = first, patch[inks[1]] = second, patch[inks[2]] = third,
          patch[inks[3]] = grid.black;
          patches.push_back(std::move(patch));
        }
}

void AddRamps(Patches& patches, std::size_t inkCount) {
  // Sixteen steps for each ink. 0 and 100 are left out because the grids already contain the paper
  // and the single solids.
  for (std::size_t ink = 0; ink < inkCount; ++ink)
    for (const double value : {2, 3, 5, 7, 15, 25, 35, 45, 50, 60, 65, 75, 80, 90, 95, 98}) {
      patches.emplace_back(inkCount, 0.0);
      patches.back()[ink] = value;
    }
}

void RepeatSome(Patches& patches) {
  // The count is taken before the loop, so copies are not copied again. 200 patches would repeat
  // numbers 0, 97 and 194.
  for (std::size_t i = 0, count = patches.size(); i < count; i += 97) patches.push_back(patches[i]);
}

// The short, the middle and the long waves are each too light or too dark.
void ReadSpectrum(std::vector<double>& spectrum, Scatter& scatter) {
  constexpr double kFactorOfOne = 1 / 32.;  // shifts the Lab of a light grey by about 1
  const auto ends = scatter.Read(std::array<double, 3>{});
  for (std::size_t i = 0; i < spectrum.size(); ++i) {
    // Runs from 0 to 2 over the spectrum, which needs at least two values. Of 31 values, number 6
    // lies at 0.4 between the first two errors, number 15 at 1 takes the middle error alone, and
    // number 30 at 2 takes the last.
    const double place = 2.0 * i / (spectrum.size() - 1);
    spectrum[i] *=
        1 + kFactorOfOne * std::lerp(ends[place >= 1], ends[place >= 1 ? 2 : 1], place - (place >= 1));
  }
}

// Inks that print together, black last: the process inks, and each extra ink in the place of its complement.
using Group = std::vector<std::size_t>;
// For "cmykog" the groups are {0, 1, 2, 3}, {4, 1, 2, 3} with orange in the place of cyan, and {0,
// 5, 2, 3} with green in the place of magenta. They follow the order of kPlaces, not that of the
// letters.
std::vector<Group> GroupsOf(std::string_view inks) {
  constexpr std::pair<char, int> kPlaces[] = {{'r', 0}, {'o', 0}, {'g', 1}, {'b', 2}, {'v', 2}};
  // The letters c, m and y must be present: a failed find gives npos, which would later serve as
  // an index.
  std::vector<Group> groups{{inks.find('c'), inks.find('m'), inks.find('y')}};
  if (const auto black = inks.find('k'); black != inks.npos) groups[0].push_back(black);
  for (const auto& [extra, place] : kPlaces) {
    if (inks.find(extra) == inks.npos) continue;
    groups.push_back(groups[0]);
    groups.back()[place] = inks.find(extra);
  }
  return groups;
}

// The values of a group among all inks.
std::vector<double> Spread(const std::vector<double>& values, const Group& group, std::size_t inkCount) {
  // In a press of six inks, the values {10, 20, 30, 40} of group {4, 1, 2, 3} become {0, 20, 30,
  // 40, 10, 0}.
  std::vector<double> patch(inkCount, 0);
  for (std::size_t i = 0; i < group.size(); ++i) patch[group[i]] = values[i];
  return patch;
}

double SumOf(const std::vector<double>& patch) { return std::accumulate(patch.begin(), patch.end(), 0.0); }

std::vector<double> AnyPatch(std::size_t inkCount, const Group& group, double mostInk, double beyond,
                             std::mt19937& random) {
  // Draws outside 0 to 100 are clamped to the ends. With beyond at 5, about one value in 22 lands
  // on exactly 0 and as many on 100; with 0 the ends hardly ever occur.
  std::uniform_real_distribution<double> any(-beyond, 100 + beyond);
  std::vector<double> values(group.size());
  // A patch with too much ink is drawn again as a whole, not scaled down, so the lower mostInk is,
  // the more rounds this takes. Rounding to hundredths matches the two digits that WriteFile
  // prints.
  do {
    for (double& value : values) value = std::round(std::clamp(any(random), 0.0, 100.0) * 100) / 100;
  } while (SumOf(values) > mostInk);
  return Spread(values, group, inkCount);
}

// To the nearest of the patches.
double SquareDistance(const std::vector<double>& patch, const Patches& patches) {
  // Stays infinite if there are no patches. The root is left out because only the order of
  // distances matters.
  double least = std::numeric_limits<double>::infinity();
  for (const auto& other : patches) {
    double sum = 0;
    for (std::size_t i = 0; i < patch.size(); ++i) sum += (patch[i] - other[i]) * (patch[i] - other[i]);
    least = std::min(least, sum);
  }
  return least;
}

}  // namespace

// 1286 grid patches, 64 of ramps and 40 greys make 1390; with 15 repeats the chart has 1405.
Patches StandardChart() {
  Patches patches;
  AddGrids(patches, 4, {0, 1, 2, 3}, kStandardGrids);
  AddRamps(patches, 4);
  for (const double grey : {3, 5, 10, 15, 25, 35, 50, 60, 75, 90})
    for (const double black : {0, 10, 30, 50})
      patches.push_back({grey, std::round(0.7 * grey), std::round(0.72 * grey), black});
  RepeatSome(patches);
  return patches;
}

// The inks must include black, since AddGrids reads a fourth member of each group. Six inks in
// three groups give 1296 grid patches and 96 of ramps.
Patches ExtendedChart(std::string_view inks) {
  Patches patches;
  for (const auto& group : GroupsOf(inks)) AddGrids(patches, inks.size(), group, kExtendedGrids);
  AddRamps(patches, inks.size());
  RepeatSome(patches);
  return patches;
}

Patches SmallChart(std::string_view inks) {
  // Four inks at four amounts make 256 patches. With more inks, each group adds 81, and
  // combinations without the exchanged ink come up again in several groups.
  if (inks.size() <= 4) return FullGrid(static_cast<int>(inks.size()), {0, 30, 65, 100});
  Patches patches;
  for (const auto& group : GroupsOf(inks))
    for (const auto& values : FullGrid(4, {0, 50, 100}))
      patches.push_back(Spread(values, group, inks.size()));
  return patches;
}

Patches ScatteredChart(std::string_view inks, std::size_t count, double mostInk) {
  // The paper comes first and serves below as the blank from which the ramps are copied.
  Patches patches{std::vector<double>(inks.size(), 0)};
  for (std::size_t ink = 0; ink < inks.size(); ++ink)
    for (const double value : {5, 10, 20, 30, 45, 60, 75, 90}) {
      patches.push_back(patches[0]);
      patches.back()[ink] = value;
    }
  const auto groups = GroupsOf(inks);
  for (const auto& group : groups)
    for (const auto& solids : FullGrid(static_cast<int>(group.size()), {0, 100})) {
      const auto patch = Spread(solids, group, inks.size());
      // Groups share solids, such as black alone, and the paper is already there, so the search
      // keeps each combination single.
      if (SumOf(patch) <= mostInk && std::ranges::find(patches, patch) == patches.end())
        patches.push_back(patch);
    }

  // Some values lie beyond the ends and come to stand on them, since presses are made from their edges, too.
  constexpr double kBeyond = 5;
  constexpr int kCandidates = 20;
  std::mt19937 random(1);
  // The fixed patches count towards the total: four inks without a tighter limit start with 1 + 32
  // + 15 = 48. A smaller count does not shorten the chart.
  while (patches.size() < count) {
    std::vector<double> farthest;
    // Below any real distance, so the first candidate is taken even if it repeats a patch, and
    // farthest is never left empty.
    double distance = -1;
    for (int i = 0; i < kCandidates; ++i) {
      // The size stays the same during these 20 draws, so they all come from one group; the next
      // patch takes the next group.
      auto patch = AnyPatch(inks.size(), groups[patches.size() % groups.size()], mostInk, kBeyond, random);
      const double nearest = SquareDistance(patch, patches);
      if (nearest <= distance) continue;
      distance = nearest;
      farthest = std::move(patch);
    }
    patches.push_back(std::move(farthest));
  }
  return patches;
}

Patches AnyPatches(std::string_view inks, std::size_t count, double mostInk) {
  // Another seed than in ScatteredChart, so a press is not judged by the same series of draws that
  // it was made from.
  std::mt19937 random(2);
  const auto groups = GroupsOf(inks);
  Patches patches;
  while (patches.size() < count)
    patches.push_back(AnyPatch(inks.size(), groups[patches.size() % groups.size()], mostInk, 0, random));
  return patches;
}

Patches FullGrid(int inks, const std::vector<double>& values) {
  // Starts from one empty patch, which each ink multiplies by the number of values. Two inks with
  // {0, 100} give {0, 0}, {100, 0}, {0, 100}, {100, 100}.
  Patches patches{{}};
  for (int ink = 0; ink < inks; ++ink) {
    Patches more;
    more.reserve(patches.size() * values.size());
    for (const double value : values)
      for (const auto& patch : patches) {
        more.push_back(patch);
        more.back().push_back(value);
      }
    patches = std::move(more);
  }
  return patches;
}

TCgats::Lists Measure(const Press& press, const Patches& patches, const Measuring& measuring) {
  Scatter scatter(measuring.scatter, measuring.seed);
  // The lists keep the percentages that were asked for, while the colours below come from the
  // amounts after Scatter::Print, as if the press had missed its target a little.
  TCgats::Lists lists{.device = patches};
  for (int i = 0; i < measuring.wavelengths; ++i)
    lists.wavelengths.push_back((measuring.wavelengths == 31 ? 400 : 380) + 10 * i);
  for (const auto& patch : patches) {
    std::vector<double> device;
    // The press counts the other way round, 1 for no ink and 0 for solid: 30 percent becomes 0.7.
    for (const double percent : patch) device.push_back(1 - percent / 100);
    device = scatter.Print(device);
    if (measuring.wavelengths == 0) {
      const auto lab = scatter.Read(press.Lab(device));
      lists.lab.emplace_back(lab.begin(), lab.end());
    } else {
      const auto all = press.Print(device);
      // Skipping two steps of 10 nm moves the start from 380 to 400 nm, in line with the
      // wavelengths listed above. The press has to deliver at least 33 values for this.
      const auto first = all.begin() + (measuring.wavelengths == 31 ? 2 : 0);
      lists.spectra.emplace_back(first, first + measuring.wavelengths);
      ReadSpectrum(lists.spectra.back(), scatter);
    }
  }
  return lists;
}

std::string WriteFile(const TCgats::Lists& chart, const FileStyle& style) {
  std::string text;
  const auto addLine = [&](std::string_view line) { text.append(line).append(style.lineEnd); };
  addLine("CGATS.17");
  for (int i = 0; i < style.keywords; ++i)
    addLine("KEYWORD_" + std::to_string(i) + " \"value " + std::to_string(i) + '"');

  std::string fields = "SAMPLE_ID";
  // The first patch gives the number of inks, so the chart must not be empty.
  const std::size_t inks = chart.device[0].size();
  for (std::size_t i = 0; i < inks; ++i) {
    fields += '\t';
    // Four inks are called CMYK_C and so on if letters are given, which takes one letter for each
    // ink, and otherwise 4CLR_1 to 4CLR_4.
    if (style.inks.empty())
      fields += std::to_string(inks) + "CLR_" + std::to_string(i + 1);
    else
      fields.append(style.inks).append("_").append(1, style.inks[i]);
  }
  // A copy, so that the conversion to XYZ leaves the caller's chart in Lab.
  Patches colours = chart.lab;
  if (style.hasXyz)
    for (auto& colour : colours) TLabSpace(WhiteOfD50()).LabToXYZ(colour, colour);
  if (!colours.empty()) fields += style.hasXyz ? "\tXYZ_X\tXYZ_Y\tXYZ_Z" : "\tLAB_L\tLAB_A\tLAB_B";
  for (const double wavelength : chart.wavelengths)
    fields += "\tSPECTRAL_NM_" + std::to_string(static_cast<int>(wavelength));
  addLine("BEGIN_DATA_FORMAT"), addLine(fields), addLine("END_DATA_FORMAT"), addLine("BEGIN_DATA");

  std::string line;
  const auto addNumbers = [&](const Patches& values, std::size_t row, int digits, double factor) {
    // An absent list adds no columns, just as its field names were left out above. The calls below
    // must keep the order of those names: inks, colours, spectra.
    if (values.empty()) return;
    for (const double value : values[row]) {
      char number[32];
      std::snprintf(number, sizeof number, "\t%.*f", digits, value * factor);
      line += number;
    }
  };
  for (std::size_t row = 0; row < chart.device.size(); ++row) {
    line = (style.startsWithTab ? "\t" : "") + std::to_string(row + 1);
    addNumbers(chart.device, row, 2, 1);
    addNumbers(colours, row, style.hasXyz ? 4 : 2, 1);
    // Percent needs two digits fewer for the same precision: 0.4567 becomes 45.67.
    addNumbers(chart.spectra, row, style.hasPercentSpectra ? 2 : 4, style.hasPercentSpectra ? 100 : 1);
    // Works on the finished line, which holds nothing but numbers and tabs, so no other point is
    // touched.
    if (style.hasDecimalCommas) std::ranges::replace(line, '.', ',');
    addLine(line);
  }
  addLine("END_DATA");
  return text;
}
