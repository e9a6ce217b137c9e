/*
 * Decides whether a square of ink samples is one even patch and, when a spectrum is given, whether
 * its colour agrees with what the inks are computed to print. The check averages the samples in
 * the inscribed circle and compares each of them with the averages. Then it turns the spectrum and
 * the averages into Lab and limits their distance. The averages go back to the caller even when a
 * later test fails.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "api/exported.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/process.h"

using InkHandle = std::shared_ptr<TInk>;
using LibraryHandle = std::shared_ptr<TQorLibrary>;

namespace {

using Sample = std::vector<std::uint8_t>;

// The samples whose centres lie in the circle that the grid holds.
std::vector<const Sample*> InCircle(const std::vector<Sample>& grid, int size) {
  std::vector<const Sample*> inside;
  // Cells run row by row and a centre lies half a cell in. For size 4 the radius is 2, so the
  // corner at (-1.5, -1.5) gives 4.5 > 4 and drops out, leaving 12 of 16 samples. The pointers
  // refer to `grid`, which has to outlive them.
  const double radius = size / 2.0;
  for (std::size_t i = 0; i < grid.size(); ++i) {
    const double x = static_cast<double>(i % size) + 0.5 - radius;
    const double y = static_cast<double>(i / size) + 0.5 - radius;
    if (x * x + y * y <= radius * radius) inside.push_back(&grid[i]);
  }
  return inside;
}

std::optional<std::array<double, 3>> LabOf(const LibraryHandle& library, const std::vector<double>& spectrum,
                                           const std::vector<int>& wavelengths) {
  const TSpectrum measured =
      wavelengths.empty() ? TSpectrum(spectrum)
                          : TSpectrum(std::vector<double>(wavelengths.begin(), wavelengths.end()), spectrum);
  if (measured.GetError()) return std::nullopt;
  const InkHandle colour =
      TIDB_GetColorInk(library, "spec", measured.GetUniformSpectrum().data(), 0, nullptr, nullptr, nullptr);
  std::array<double, 3> lab;
  return TInk_GetLabValue(colour, false, lab.data(), nullptr) == 0 ? std::optional(lab) : std::nullopt;
}

std::optional<std::array<double, 3>> PrintedBy(const LibraryHandle& library,
                                               const std::vector<InkHandle>& inks, const Sample& sample) {
  // With more than three inks the fourth is passed as the black one, otherwise index 0.
  const int blackInk = inks.size() > 3 ? 3 : 0;
  std::array<char, 256> name;
  const auto process = TQor_ProcNew(library, inks, blackInk, "", name.data(), name.size(), nullptr, false);
  std::vector<double> device;
  // Samples run against the ink amount: 255 becomes 0, 51 becomes 0.8 and 0 becomes full ink, 1.
  for (const int value : sample) device.push_back(1 - value / 255.0);
  std::array<double, 3> lab;
  return TQor_ProcToLAB(process, false, device.data(), lab.data(), nullptr, 1) == 0 ? std::optional(lab)
                                                                                    : std::nullopt;
}

}  // namespace

bool TQor_SanityCheckOnDensitiesAndColor(LibraryHandle library, int gridSize,
                                         const std::vector<InkHandle>& inks,
                                         const std::vector<Sample>& patches, Sample& averages,
                                         std::uint8_t maxDeviation, const std::vector<double>& spectrum,
                                         double maxDeltaE, TQor::DifferenceFunction difference,
                                         const std::vector<int>& wavelengths) {
  const auto hasAllInks = [&](const Sample& sample) { return sample.size() == inks.size(); };
  // 64 bits keep the product from overflowing, as 50000 x 50000 would in an int of 32 bits.
  const auto count = static_cast<std::int64_t>(gridSize) * gridSize;
  if (inks.empty() || gridSize < 1 || std::cmp_not_equal(patches.size(), count) ||
      !std::ranges::all_of(patches, hasAllInks))
    return false;

  const auto inside = InCircle(patches, gridSize);
  averages.resize(inks.size());
  for (std::size_t ink = 0; ink < inks.size(); ++ink) {
    std::size_t sum = 0;
    for (const Sample* sample : inside) sum += (*sample)[ink];
    // From size 1 on the circle holds at least one sample, so the divisor is not 0. The mean is
    // rounded down: 10 and 11 give 10.
    averages[ink] = static_cast<std::uint8_t>(sum / inside.size());
  }
  const auto isEven = [&](const Sample* sample) {
    return std::ranges::equal(
        *sample, averages, [&](int value, int average) { return std::abs(value - average) <= maxDeviation; });
  };
  if (!std::ranges::all_of(inside, isEven)) return false;
  if (spectrum.empty()) return true;

  const auto measured = LabOf(library, spectrum, wavelengths), printed = PrintedBy(library, inks, averages);
  double squared = 0;
  // The difference comes back squared, so 4 stands for a distance of 2.
  return measured && printed &&
         TInk_GetSquareDeltaEConverted(library, printed->data(), measured->data(), 0, difference, &squared, 1,
                                       nullptr) == 0 &&
         std::sqrt(squared) <= maxDeltaE;
}
