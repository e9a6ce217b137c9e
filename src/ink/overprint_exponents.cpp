#include "ink/overprint_exponents.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "ink/spectra.h"
#include "ink/tink.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"

namespace {

constexpr std::size_t kCount = TSpectrum::kCount;

// Single tints tell little, and light ones less. So one exponent stands for all, within what prints show.
constexpr double kLeastAmount = 60 / 255.0;
struct Limits {
  double low, high;
};
constexpr Limits kOnGrey = {0.5, 1.1}, kOnBlack = {-1.5, 1.5};

Spectrum Within(Limits limits, Spectrum exponents) {
  for (double& exponent : exponents) exponent = std::clamp(exponent, limits.low, limits.high);
  return exponents;
}

// Without the bare grounds. Of an ink with a solid alone they are calculated, every 5 percent.
std::vector<TRealInk::Tint> GetTints(const TRealInk& ink, const TPit* dotGain) {
  const auto measured = ink.GetTints();
  if (measured.size() != 2) return {measured.begin(), measured.end() - 1};
  std::vector<TRealInk::Tint> tints;
  const TRealInk::Tint &solid = measured.front(), &bare = measured.back();
  for (int percent = 100; percent > 0; percent -= 5) {
    // The curve is asked about the ink as if it were the free ground: processes rely on these exponents.
    const double amount = percent / 100.0, printed = dotGain ? dotGain->NominalToPrinted(amount) : amount;
    tints.push_back({1 - amount, MixSpectra(bare.onWhite, solid.onWhite, printed),
                     MixSpectra(bare.onGrey, solid.onGrey, printed),
                     MixSpectra(bare.onBlack, solid.onBlack, printed)});
  }
  return tints;
}

Spectrum MeanExponents(const TRealInk& ink, const std::vector<TRealInk::Tint>& tints,
                       Spectrum TRealInk::Tint::*ground, Limits limits) {
  const TRealInk::Tint& bare = ink.GetTints().back();
  Spectrum exponents{};
  int count = 0;
  for (const TRealInk::Tint& tint : tints) {
    if (1 - tint.fraction < kLeastAmount) continue;
    const Spectrum ofTint = ComputeExponents(bare.onWhite, bare.*ground, tint.onWhite, tint.*ground);
    for (std::size_t i = 0; i < kCount; ++i) exponents[i] += ofTint[i];
    ++count;
  }
  // Without a tint that counts it is the highest.
  for (double& exponent : exponents)
    exponent = count > 0 ? std::clamp(exponent / count, limits.low, limits.high) : limits.high;
  return exponents;
}

bool ScanNumbers(std::string_view text, std::span<double> numbers) {
  for (double& number : numbers) {
    const auto scanned = ScanNumber<double>(text);
    if (!scanned) return false;
    number = *scanned;
  }
  return true;
}

double MeanDifference(std::span<const double> a, const Spectrum& b) {
  double sum = 0;
  for (std::size_t i = 0; i < kCount; ++i) sum += std::abs(a[i] - b[i]);
  return sum / kCount;
}

}  // namespace

Spectrum ComputeExponents(const Spectrum& paper, const Spectrum& ground, const Spectrum& inkOnPaper,
                          const Spectrum& inkOnGround) {
  constexpr Limits kPossible = {-2.5, 2};
  Spectrum exponents;
  double last = 1;
  for (std::size_t i = 0; i < kCount; ++i) {
    const double onPaper = std::log(inkOnPaper[i] / paper[i]);
    const double onGround = ground[i] > 0 && paper[i] > 0 ? std::log(inkOnGround[i] / ground[i]) : 1;
    // Where the ink does nothing to the paper, it tells as much as its neighbour.
    if (inkOnGround[i] <= 0)
      last = onPaper > 0 ? kPossible.low : kPossible.high;
    else if (onPaper != 0)
      last = onGround / onPaper;
    if (!(last >= kPossible.low)) last = kPossible.low;
    exponents[i] = last = std::min(last, kPossible.high);
  }
  return exponents;
}

KnownExponents ReadIARData(const TLibrary& library, const Spectrum& solid) {
  // Each ink has two lines: a number, its solid and its name; then its exponents at 630, 550 and 480 nm.
  std::istringstream list(
      ReadFile(library.GetPath("pit", "IARdata", "txt", "r", FileName::encoded)).value_or(""));
  std::array<double, 3> best = {1, 1, 1};
  double least = 1000;
  std::string ink, exponents;
  while (fgetstr(list, ink) && fgetstr(list, exponents)) {
    std::array<double, 1 + kCount> numberAndSolid;
    std::array<double, 3> known;
    if (!ScanNumbers(ink, numberAndSolid) || !ScanNumbers(exponents, known)) continue;
    const double difference = MeanDifference(std::span(numberAndSolid).subspan(1), solid);
    if (difference >= least) continue;
    least = difference;
    best = known;
  }
  for (double& exponent : best) exponent = std::clamp(exponent, 0.6, 1.5);

  KnownExponents result{{}, least};
  const auto [red, green, blue] = best;
  for (std::size_t i = 0; i < kCount; ++i) {
    const double place = i / (kCount - 1.0);
    result.exponents[i] =
        place < 0.5 ? std::lerp(blue, green, 2 * place) : std::lerp(green, red, 2 * place - 1);
  }
  return result;
}

OverprintExponents FindOverprintExponents(const TInk& ink, const TRealInk& measured, const TPit* dotGain) {
  const KnownExponents known = ReadIARData(*ink.GetLibrary(), measured.GetSolid());
  // Inks of colour libraries always take the most similar one.
  if (ink.IsOfColourLibrary()) return {Within(kOnGrey, known.exponents), Within(kOnBlack, known.exponents)};
  constexpr double kSameInk = 0.03;
  if (known.difference < kSameInk) return {known.exponents, known.exponents};

  const auto tints = GetTints(measured, dotGain);
  return {MeanExponents(measured, tints, &TRealInk::Tint::onGrey, kOnGrey),
          MeanExponents(measured, tints, &TRealInk::Tint::onBlack, kOnBlack)};
}
