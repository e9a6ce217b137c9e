#include "ink/tprintingtechnique.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "ink/overprint_exponents.h"
#include "ink/spectra.h"
#include "ink/tpit.h"
#include "platform/numeric/powers.h"

namespace {

constexpr std::size_t kCount = TSpectrum::kCount;

// Amounts of ink are told apart in steps of 1/255.
constexpr int kSolid = 255;
constexpr double kLeastLight = 1e-9;   // logarithms need some
constexpr double kTransparent = 0.02;  // opacities up to this are none

int GetLevel(double amount) {
  return amount > 0 ? static_cast<int>(std::lround(std::min(amount, 1.0) * kSolid)) : 0;
}

// The ink on its paper, for each level.
using Tints = std::array<Spectrum, kSolid + 1>;

// Of an ink with a solid alone they are as its dot gain tells, of others as measured.
void FillTints(const TRealInk& ink, const TPit* dotGain, Tints& tints) {
  const auto measured = ink.GetTints();
  if (measured.size() == 2) {
    for (int level = 0; level <= kSolid; ++level) {
      const double free = 1 - level / 255.0;
      const double printed = 1 - (dotGain ? dotGain->NominalToPrinted(free) : free);
      tints[level] = MixSpectra(ink.GetWhite(), ink.GetSolid(), printed);
    }
  } else {
    std::map<int, const Spectrum*> known = {{0, &ink.GetWhite()}, {kSolid, &ink.GetSolid()}};
    for (const TRealInk::Tint& tint : measured) known.emplace(GetLevel(1 - tint.fraction), &tint.onWhite);
    for (auto lower = known.begin(), upper = std::next(lower); upper != known.end(); lower = upper++) {
      const double distance = upper->first - lower->first;
      for (int level = lower->first; level <= upper->first; ++level)
        tints[level] = MixSpectra(*lower->second, *upper->second, (level - lower->first) / distance);
    }
  }
  for (Spectrum& tint : tints)
    for (double& value : tint) value = std::max(value, 0.0);
}

// How much of its depth, the negative logarithm of its transmission, an ink loses on others. It was measured
// on grey and black, and would be too much on light inks: an ink would be lighter on these than on paper. So
// it is less than their own depth, whatever that is.
double GetLoss(double measured, double beneath) {
  return measured > 0 ? measured * std::max(beneath, 0.0) / (measured + std::max(beneath, 0.0)) : measured;
}

}  // namespace

struct TPrintingTechnique::Ink {
  Ink(const TInk& ink, const TRealInk& measured);

  // Of its depth at a level, as on grey and on black.
  Spectrum GetMeasuredLoss(int level, const Sheet& sheet) const;
  // Takes its share of the light from an area that was bare before.
  void Filter(int level, const Spectrum& measuredLoss, const Spectrum& bare, double area,
              Spectrum& printed) const;

  double opacity;
  // Below the lightest tint that was measured, the exponents fade to 1.
  int lightestTint;
  OverprintExponents exponents;
  Spectrum solid;
  Tints transmissions, logarithms;  // the last are of the transmissions
  Tints solidShares;                // how much of a transmission an opaque solid takes away
};

TPrintingTechnique::Ink::Ink(const TInk& ink, const TRealInk& measured) : opacity(ink.GetOpacity()) {
  const auto dotGain = ink.GetRealPit();
  exponents = FindOverprintExponents(ink, measured, dotGain.get());
  const auto known = measured.GetTints();
  lightestTint = known.size() > 2 ? GetLevel(1 - known[known.size() - 2].fraction) : 0;
  FillTints(measured, dotGain.get(), transmissions);
  solid = transmissions.back();
  const Spectrum paper = transmissions.front();
  for (int level = 0; level <= kSolid; ++level)
    for (std::size_t i = 0; i < kCount; ++i) {
      double& transmission = transmissions[level][i];
      transmission = paper[i] > 0 ? transmission / paper[i] : 1;
      logarithms[level][i] = std::log(std::max(transmission, kLeastLight));
    }
  for (int level = 0; level <= kSolid; ++level)
    for (std::size_t i = 0; i < kCount; ++i) {
      const double transmission = transmissions[level][i];
      solidShares[level][i] = transmission > 0 ? transmissions[kSolid][i] / transmission : 1;
    }
}

Spectrum TPrintingTechnique::Ink::GetMeasuredLoss(int level, const Sheet& sheet) const {
  // The grey ground stands for half the ink, and the black one for all. Only the middle between paper, grey
  // and black is reliable, and so are tints up to four fifths.
  constexpr int kGrey = 127, kLeastBeneath = 102, kMostBeneath = 153, kMostOwn = 205;
  const double amount = std::clamp(sheet.ink, kLeastBeneath, kMostBeneath);
  const double own = std::min(level, kMostOwn);
  // Less ink has less of the effect, or the first trace of it would show as an edge.
  const double strength =
      (own < lightestTint ? own / lightestTint : 1) * std::min(sheet.ink / double{kLeastBeneath}, 1.0);
  Spectrum loss;
  for (std::size_t i = 0; i < kCount; ++i) {
    const double onGrey = exponents.onGrey[i], onBlack = exponents.onBlack[i];
    const double full = amount <= kGrey ? 1 + (onGrey - 1) * amount / kGrey
                                        : onGrey + (onBlack - onGrey) * (amount - kGrey) / (kSolid - kGrey);
    loss[i] = (full - 1) * strength * logarithms[level][i];
  }
  return loss;
}

void TPrintingTechnique::Ink::Filter(int level, const Spectrum& measuredLoss, const Spectrum& bare,
                                     double area, Spectrum& printed) const {
  Spectrum filter;
  for (std::size_t i = 0; i < kCount; ++i)
    filter[i] = std::max(area * bare[i], kLeastLight) / std::max(printed[i], kLeastLight);
  Logarithms(filter, filter);
  for (std::size_t i = 0; i < kCount; ++i)
    filter[i] = logarithms[level][i] + GetLoss(measuredLoss[i], filter[i]);
  Exponentials(filter, filter);
  for (std::size_t i = 0; i < kCount; ++i) printed[i] *= filter[i];
}

std::shared_ptr<const TPrintingTechnique> TPrintingTechnique::Make(std::span<const InkHandle> inks) {
  std::vector<Ink> made;
  Spectrum paper;
  paper.fill(1);
  for (const InkHandle& ink : inks) {
    const auto measured = ink ? ink->GetRealInk() : nullptr;
    if (!measured) continue;
    made.emplace_back(*ink, measured->WithoutLook());
    paper = measured->GetWhite();
  }
  if (made.empty()) return nullptr;
  return std::shared_ptr<const TPrintingTechnique>(new TPrintingTechnique(std::move(made), paper));
}

TPrintingTechnique::TPrintingTechnique(std::vector<Ink> inks, const Spectrum& paper)
    : inks_(std::move(inks)), paper_(paper) {}

TPrintingTechnique::~TPrintingTechnique() = default;

void TPrintingTechnique::Print(std::size_t number, double device, const Spectrum& bare, Sheet& sheet) const {
  const int level = GetLevel(1 - device);
  if (level == 0) return;
  const Ink& ink = inks_[number];
  const bool hasDots = sheet.dots > 0;
  if (!hasDots) sheet.ofDots.fill(0);
  for (std::size_t i = 0; i < kCount; ++i) sheet.printed[i] -= sheet.ofDots[i];
  if (sheet.ink > 0 && ink.opacity < 1) {
    const Spectrum loss = ink.GetMeasuredLoss(level, sheet);
    ink.Filter(level, loss, bare, 1 - sheet.dots, sheet.printed);
    // White dots are as light as the paper, whatever they lie on.
    if (hasDots) ink.Filter(level, loss, paper_, sheet.dots, sheet.ofDots);
  } else {
    for (std::size_t i = 0; i < kCount; ++i) {
      sheet.printed[i] *= ink.transmissions[level][i];
      sheet.ofDots[i] *= ink.transmissions[level][i];
    }
  }
  // The opaque share of the dots looks like the solid, whatever lies beneath; the rest filters it.
  const double opaque = ink.opacity * std::clamp(1 - device, 0.0, 1.0);
  const Spectrum& solidShare = ink.solidShares[level];
  const bool areOpaque = ink.opacity > kTransparent;
  for (std::size_t i = 0; i < kCount; ++i) {
    const double rest = 1 - opaque * solidShare[i], own = opaque * ink.solid[i];
    sheet.ofDots[i] = rest * sheet.ofDots[i] + (areOpaque ? own : 0);
    sheet.printed[i] = std::max(rest * sheet.printed[i] + (areOpaque ? 0 : own) + sheet.ofDots[i], 0.0);
  }
  if (areOpaque) sheet.dots += opaque * (1 - sheet.dots);
  sheet.ink += level;
}
