#include "refinement/measured_sheet.h"

#include <algorithm>
#include <cmath>

#include "cgats/patch_model.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/geometry.h"

namespace {

LabColour GetDifference(const MeasuredPatch& patch) {
  LabColour difference = patch.measured;
  for (std::size_t i = 0; i < difference.size(); ++i) difference[i] -= patch.expected[i];
  return difference;
}

double Distance(const LabColour& a, const LabColour& b) {
  return vect_distance(a.data(), b.data(), a.size());
}

// From 1, when the colours differ among each other as they are expected to, down to less than 0. So it is for
// any press where they miss no more than on a bad day, as colours that are much alike do.
double GetAgreement(std::span<const MeasuredPatch> patches) {
  const double count = static_cast<double>(patches.size());
  double missed = 0, all = 0;
  for (int i = 0; i < 3; ++i) {
    double expected = 0, shift = 0;
    for (const MeasuredPatch& patch : patches) {
      expected += patch.expected[i] / count;
      shift += GetDifference(patch)[i] / count;
    }
    for (const MeasuredPatch& patch : patches) {
      missed += std::pow(GetDifference(patch)[i] - shift, 2);
      all += std::pow(patch.expected[i] - expected, 2);
    }
  }
  constexpr double kBadDay = 9;
  return missed <= count * kBadDay * kBadDay ? 1 : 1 - missed / all;
}

bool AreAsExpected(std::span<const MeasuredPatch> patches) {
  constexpr double kLeast = 0.94;  // presses that run badly have more than 0.97, and newsprint for coated 0.9
  return GetAgreement(patches) >= kLeast;
}

std::vector<MeasuredPatch> ReadFromOtherEnd(std::span<const MeasuredPatch> patches) {
  std::vector<MeasuredPatch> turned(patches.begin(), patches.end());
  for (std::size_t i = 0; i < turned.size(); ++i)
    turned[i].measured = patches[patches.size() - 1 - i].measured;
  return turned;
}

// A few patches that lie apart. They don't count where corrections are learnt.
bool AreSlips(std::span<const MeasuredPatch> patches, std::span<const int> misread) {
  const auto isStrip = [](int patch, int next) { return next == patch + 1; };
  if (!AreFewSlips(misread.size(), patches.size(), PatchesJudgedBy::process) ||
      std::ranges::adjacent_find(misread, isStrip) != misread.end())
    return false;
  std::vector<MeasuredPatch> others;
  for (std::size_t i = 0; i < patches.size(); ++i)
    if (!std::ranges::binary_search(misread, static_cast<int>(i))) others.push_back(patches[i]);
  return AreAsExpected(others);
}

TCgats MakeTable(std::span<const MeasuredPatch> patches) {
  TCgats::Samples samples{.inks = static_cast<int>(patches.front().device.size())};
  for (const auto& [device, expected, measured] : patches) {
    for (const double value : device) samples.device.push_back(100 * (1 - value));
    samples.lab.insert(samples.lab.end(), measured.begin(), measured.end());
  }
  return TCgats(std::move(samples));
}

}  // namespace

std::vector<int> FindMisread(std::span<const MeasuredPatch> patches) {
  constexpr double kBadDay = 8, kFar = 20;
  constexpr std::ptrdiff_t kFew = 5;  // one of so many
  std::vector<double> rising;
  std::vector<int> misread;
  for (const auto& [device, expected, measured] : patches) {
    if (Distance(measured, expected) > kFar) misread.push_back(static_cast<int>(rising.size()));
    rising.push_back(Distance(measured, expected));
  }
  std::ranges::sort(rising);
  const bool isPart = !misread.empty() && rising[rising.size() / 2] <= kBadDay &&
                      std::ssize(misread) * kFew <= std::ssize(rising);
  return isPart ? misread : std::vector<int>();
}

std::string FindFaultOfSheet(std::span<const MeasuredPatch> patches) {
  constexpr std::size_t kFewPatches = 20;
  if (patches.size() < kFewPatches || AreAsExpected(patches)) return {};
  if (AreAsExpected(ReadFromOtherEnd(patches))) return kReadFromOtherEnd;
  if (const auto misread = FindMisread(patches); !misread.empty())
    return AreSlips(patches, misread) ? "" : TellMisreadRows(misread);
  if (!PatchModel(MakeTable(patches)).IsOfPress()) return kOtherChart;
  double off = 0;
  for (const auto& [device, expected, measured] : patches) off += Distance(measured, expected);
  return "The sheet was printed by another press, or on another paper: its colours are off by " +
         std::to_string(std::lround(off / static_cast<double>(patches.size()))) + " on average.";
}

bool Contradict(const MeasuredPatch& a, const MeasuredPatch& b) {
  constexpr double kNoise = 2, kShare = 0.25;  // of what the process expects, presses miss less
  return Distance(GetDifference(a), GetDifference(b)) > kNoise + kShare * Distance(a.expected, b.expected);
}

namespace {

// Those that most others contradict.
std::vector<int> FindSlips(std::span<const MeasuredPatch> patches) {
  std::vector<int> slips;
  for (std::size_t i = 0; i < patches.size(); ++i) {
    const auto against =
        std::ranges::count_if(patches, [&](const MeasuredPatch& o) { return Contradict(patches[i], o); });
    if (2 * against > std::ssize(patches) - 1) slips.push_back(static_cast<int>(i));
  }
  return slips;
}

// What a patch must have, as these tell.
LabColour ReadAgain(const MeasuredPatch& misread, std::span<const MeasuredPatch> others) {
  LabColour difference{}, lab = misread.expected;
  double weights = 0;
  for (const MeasuredPatch& other : others) {
    const double weight = 1 / (1 + std::pow(Distance(other.expected, misread.expected), 2));
    for (std::size_t i = 0; i < lab.size(); ++i) difference[i] += weight * GetDifference(other)[i];
    weights += weight;
  }
  for (std::size_t i = 0; i < lab.size(); ++i) lab[i] += difference[i] / weights;
  return lab;
}

}  // namespace

JudgedPatches JudgeNeighbours(std::span<const MeasuredPatch> patches) {
  constexpr std::size_t kPatchesForSlip = 4;
  JudgedPatches judged{.labs = {}, .slips = FindSlips(patches), .fault = {}};
  if (judged.slips.size() * kPatchesForSlip > patches.size()) judged.fault = TellMisreadRows(judged.slips);
  std::vector<MeasuredPatch> others;
  for (std::size_t i = 0; i < patches.size(); ++i) {
    judged.labs.push_back(patches[i].measured);
    if (!std::ranges::binary_search(judged.slips, static_cast<int>(i))) others.push_back(patches[i]);
  }
  if (judged.fault.empty())
    for (const int slip : judged.slips) judged.labs[slip] = ReadAgain(patches[slip], others);
  return judged;
}
