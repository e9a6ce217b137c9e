#include "refinement/measured_sheet.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "cgats/patch_model.h"
#include "platform/colour/tcgats.h"

namespace {

// From 1, when the colours differ among each other as they are expected to, down to less than 0. So it is for
// any press where they miss no more than on a bad day, as colours that are much alike do.
double GetAgreement(std::span<const MeasuredPatch> patches,
                    const std::function<LabColour(std::size_t)>& read) {
  const double count = static_cast<double>(patches.size());
  double missed = 0, all = 0;
  for (int i = 0; i < 3; ++i) {
    double expected = 0, shift = 0;
    for (std::size_t k = 0; k < patches.size(); ++k) {
      expected += patches[k].expected[i] / count;
      shift += (read(k)[i] - patches[k].expected[i]) / count;
    }
    for (std::size_t k = 0; k < patches.size(); ++k) {
      missed += std::pow(read(k)[i] - patches[k].expected[i] - shift, 2);
      all += std::pow(patches[k].expected[i] - expected, 2);
    }
  }
  constexpr double kBadDay = 9;
  return missed <= count * kBadDay * kBadDay ? 1 : 1 - missed / all;
}

std::vector<double> GetDifferences(std::span<const MeasuredPatch> patches) {
  std::vector<double> differences;
  for (const auto& [device, expected, measured] : patches)
    differences.push_back(
        std::hypot(measured[0] - expected[0], measured[1] - expected[1], measured[2] - expected[2]));
  return differences;
}

// Patches that are far off where most are not: a strip that was missed, or read twice.
std::vector<int> FindMisread(const std::vector<double>& differences) {
  constexpr double kBadDay = 8, kFar = 20;
  std::vector<double> rising = differences;
  std::ranges::sort(rising);
  std::vector<int> misread;
  if (rising[rising.size() / 2] > kBadDay) return misread;
  for (std::size_t i = 0; i < differences.size(); ++i)
    if (differences[i] > kFar) misread.push_back(static_cast<int>(i));
  return misread;
}

// As imports of charts are judged.
bool IsOfPress(std::span<const MeasuredPatch> patches) {
  TCgats::Samples samples{.inks = static_cast<int>(patches.front().device.size())};
  for (const auto& [device, expected, measured] : patches) {
    for (const double value : device) samples.device.push_back(100 * (1 - value));
    samples.lab.insert(samples.lab.end(), measured.begin(), measured.end());
  }
  return PatchModel(TCgats(std::move(samples))).IsOfPress();
}

}  // namespace

std::string FindFaultOfSheet(std::span<const MeasuredPatch> patches) {
  constexpr std::size_t kFewPatches = 20;
  constexpr double kLeast = 0.94;  // presses that run badly have more than 0.97, and newsprint for coated 0.9
  const auto asRead = [&](std::size_t i) { return patches[i].measured; };
  const auto fromOtherEnd = [&](std::size_t i) { return patches[patches.size() - 1 - i].measured; };
  if (patches.size() < kFewPatches || GetAgreement(patches, asRead) >= kLeast) return {};
  if (GetAgreement(patches, fromOtherEnd) >= kLeast) return kReadFromOtherEnd;
  const std::vector<double> differences = GetDifferences(patches);
  constexpr std::ptrdiff_t kFew = 5;  // one of so many
  if (const auto misread = FindMisread(differences);
      !misread.empty() && std::ssize(misread) * kFew <= std::ssize(patches))
    return TellRows(misread) + " of " + std::to_string(patches.size()) +
           " are far from the colours of their patches, and the others are not: a part was misread.";
  if (!IsOfPress(patches)) return kOtherChart;
  return "The sheet was printed by another press, or on another paper: its colours are off by " +
         std::to_string(std::lround(std::reduce(differences.begin(), differences.end()) /
                                    static_cast<double>(differences.size()))) +
         " on average.";
}
