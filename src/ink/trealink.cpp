/*
 * Turns tints measured on white, grey and black into layers that can be printed on other grounds.
 * The constructor sorts the tints and solves one layer for each. For any other amount, Find tells
 * between which two tints it lies, and their spectra are mixed before a layer is solved from them.
 * An ink with a look holds a second ink that does the printing, and its own tints serve only to
 * correct the result on bare paper. MakePitFromTints derives from the tints a dot gain that Find
 * can use.
 */
#include "ink/trealink.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "colourdb/neugebauer.h"
#include "ink/spectra.h"
#include "ink/tpit.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/curves/pondi.h"
#include "platform/numeric/finite.h"

namespace {

constexpr double kSameFraction = 0.001;

bool IsFinite(const TRealInk::Tint& tint) {
  return std::isfinite(tint.fraction) && AllFinite(tint.onWhite) && AllFinite(tint.onGrey) &&
         AllFinite(tint.onBlack);
}

TRealInk::Layer NoInk() {
  // The zeros matter: with exponent and scattering at 0, Print gives back any ground unchanged.
  TRealInk::Layer layer{};
  layer.passing.fill(std::numeric_limits<double>::max());  // so that all that may pass does
  layer.mostPassing.fill(1);
  layer.bare = 1;
  return layer;
}

// The share of the way from the black ground to the solid on white that the solid reaches on
// black. With 0.05 for the ground, 0.30 on white and 0.10 on black, it is 0.05 / 0.25 = 0.2. A
// solid no lighter than the black ground counts as transparent, which also avoids dividing by
// zero.
double OpacityOf(const TRealInk::Tint& solid, const TRealInk::Tint& ground) {
  const double onWhite = LuminanceOf(solid.onWhite), black = LuminanceOf(ground.onBlack);
  return onWhite > black ? std::clamp((LuminanceOf(solid.onBlack) - black) / (onWhite - black), 0.0, 1.0) : 0;
}

// By luminance, where the solid differs from the ground in it.
double BareShareOf(const TRealInk::Tint& tint, const TRealInk::Tint& solid, const TRealInk::Tint& ground) {
  return GetShareOfGround(LuminanceOf(tint.onWhite), LuminanceOf(solid.onWhite), LuminanceOf(ground.onWhite),
                          tint.fraction);
}

}  // namespace

std::shared_ptr<const TRealInk> TRealInk::Make(std::vector<Tint> tints) { return Make(std::move(tints), {}); }

std::shared_ptr<const TRealInk> TRealInk::Make(std::vector<Tint> tints, const Spectrum& changeOfPaper) {
  // The constructor takes the first and the last tint without asking, and a fraction that is not a
  // number could not be sorted.
  if (tints.empty() || !std::ranges::all_of(tints, IsFinite)) return nullptr;
  return std::shared_ptr<const TRealInk>(new TRealInk(std::move(tints), changeOfPaper));
}

std::shared_ptr<const TRealInk> TRealInk::OnPaper(const Spectrum& paper) const {
  std::vector<Tint> tints = tints_;
  const Tint& bare = tints_.back();
  Spectrum changeOfPaper = changeOfPaper_;
  for (std::size_t i = 0; i < paper.size(); ++i) {
    const double change = bare.onWhite[i] > 0 ? paper[i] / bare.onWhite[i] - 1 : 0;
    for (std::size_t number = 0; number < tints.size(); ++number) {
      Tint& tint = tints[number];
      const double hidden = opacity_ * (1 - layers_[number].bare);
      // What the ink sends back by itself: the tint on black, less the black ground that still
      // shows. Only the rest follows the paper. When that goes from 0.8 to 0.4, change is -0.5,
      // and a tint of 0.5 with 0.1 of its own becomes 0.3. The bare ground has nothing of its own
      // and becomes the new paper.
      const double own = std::max(0.0, tint.onBlack[i] - (1 - hidden) * bare.onBlack[i]);
      for (Spectrum Tint::*const ground : {&Tint::onWhite, &Tint::onGrey, &Tint::onBlack})
        (tint.*ground)[i] += change * ((tint.*ground)[i] - own);
    }
    // Logarithms add up, so several changes of paper in a row are kept as one. A paper that sends
    // back nothing has no logarithm and is left out.
    if (change > -1) changeOfPaper[i] += std::log1p(change);
  }
  return Make(std::move(tints), changeOfPaper);
}

std::shared_ptr<const TRealInk> TRealInk::WithLook(const TRealInk& look) const {
  const std::shared_ptr<TRealInk> ink(new TRealInk(look));
  // Taking WithoutLook here keeps the chain one ink deep, even when this ink already has a look.
  ink->withoutLook_ = std::make_shared<const TRealInk>(WithoutLook());
  ink->opacity_ = ink->withoutLook_->opacity_;
  return ink;
}

std::shared_ptr<const TRealInk> TRealInk::WithTints(std::vector<Tint> tints) const {
  auto changed = Make(std::move(tints), changeOfPaper_);
  return changed && HasLook() ? WithLook(*changed) : changed;
}

TRealInk::TRealInk(std::vector<Tint> tints, const Spectrum& changeOfPaper)
    : tints_(std::move(tints)), changeOfPaper_(changeOfPaper) {
  constexpr double kSameGround = 0.0001;
  std::ranges::stable_sort(tints_, {}, &Tint::fraction);
  const Tint& ground = tints_.back();
  for (std::size_t i = 0; i < logPaper_.size(); ++i) {
    const double paper = ground.onWhite[i] > 0 ? ground.onWhite[i] : kLeastOnWhite,
                 grey = ground.onGrey[i] > 0 ? ground.onGrey[i] : kLeastOnGrey;
    perPaper_[i] = 1 / paper;
    logPaper_[i] = std::log(paper);
    // Where white and grey are alike the logarithm nears 0 and its inverse would explode. The 0
    // tells SolveLayer to use an exponent of 1.
    perContrast_[i] = std::abs(paper - grey) < kSameGround ? 0 : 1 / std::log(paper / grey);
  }

  // Must come after the sorting and before the layers: MakeLayer copies the opacity, and decides
  // by it whether the ink may be lighter than its ground.
  opacity_ = OpacityOf(tints_.front(), ground);
  for (const Tint& tint : tints_) {
    layers_.push_back(MakeLayer(tint, tint, 0));
    layers_.back().bare = BareShareOf(tint, tints_.front(), ground);
  }
  layers_.back() = NoInk();
}

TRealInk::Layer TRealInk::MakeLayerWithLook(double fraction, const TPit* dotGain) const {
  Layer layer = withoutLook_->GetLayer(fraction, dotGain);
  Spectrum printed;
  layer.Print(GetWhite(), printed);
  layer.look = GetSpectrumAtTint(fraction, dotGain);
  // The look is kept as a difference: where the ink prints 0.30 on its paper and should show 0.34,
  // it is 0.04. AddLook adds half of that where half of the paper is bare.
  for (std::size_t i = 0; i < printed.size(); ++i) layer.look[i] -= printed[i];
  layer.hasLook = true;
  return layer;
}

// Amounts beyond the tints get the nearest end. A share other than 0 comes only with a tint that
// has a next one, so callers may then read tint + 1.
TRealInk::Place TRealInk::Find(double fraction, const TPit* dotGain) const {
  const auto next = std::ranges::lower_bound(tints_, fraction, {}, &Tint::fraction);
  if (next == tints_.begin()) return {0, 0};
  const std::size_t tint = next - tints_.begin() - 1;
  if (next == tints_.end() || fraction - tints_[tint].fraction < kSameFraction) return {tint, 0};
  if (next->fraction - fraction < kSameFraction) return {tint + 1, 0};

  const auto printed = [&](double value) { return dotGain ? dotGain->NominalToPrinted(value) : value; };
  const double from = printed(tints_[tint].fraction), to = printed(next->fraction);
  // A curve may be flat there, though the tints differ: nothing jumps at the next one.
  if (std::abs(to - from) < kSameFraction)
    return {tint, (fraction - tints_[tint].fraction) / (next->fraction - tints_[tint].fraction)};
  // From 0.5 to 1, an amount of 0.75 has share 0.5 without dot gain. If that prints 0.5 as 0.4 and
  // 0.75 as 0.64, the share is 0.24 / 0.6 = 0.4.
  return {tint, (printed(fraction) - from) / (to - from)};
}

TRealInk::Tint TRealInk::MixTint(Place place) const {
  const auto [tint, share] = place;
  if (share == 0) return tints_[tint];
  const Tint &from = tints_[tint], &to = tints_[tint + 1];
  return {std::lerp(from.fraction, to.fraction, share), MixSpectra(from.onWhite, to.onWhite, share),
          MixSpectra(from.onGrey, to.onGrey, share), MixSpectra(from.onBlack, to.onBlack, share)};
}

TRealInk::Layer TRealInk::GetLayer(double fraction, const TPit* dotGain) const {
  if (withoutLook_) return MakeLayerWithLook(fraction, dotGain);
  const auto [tint, share] = Find(fraction, dotGain);
  if (share == 0) return layers_[tint];
  Layer layer = MakeLayer(tints_[tint], tints_[tint + 1], share);
  // MakeLayer leaves this unset, so whoever calls it has to fill it in.
  layer.bare = std::lerp(layers_[tint].bare, layers_[tint + 1].bare, share);
  return layer;
}

TRealInk::Tint TRealInk::GetTint(double fraction, const TPit* dotGain) const {
  Tint tint = MixTint(Find(fraction, dotGain));
  // The mixed fraction follows the dot gain or snaps to a tint, so the amount asked for is put
  // back.
  tint.fraction = fraction;
  return tint;
}

Spectrum TRealInk::GetSpectrumAtTint(double fraction, const TPit* dotGain) const {
  const auto [tint, share] = Find(fraction, dotGain);
  return share == 0 ? tints_[tint].onWhite
                    : MixSpectra(tints_[tint].onWhite, tints_[tint + 1].onWhite, share);
}

void TRealInk::Layer::Print(std::span<const double, TSpectrum::kCount> ground,
                            std::span<double, TSpectrum::kCount> printed, PaperBeneath& paper) const {
  // Needs the paper as the inks beneath left it, so it comes before AddLook, which covers the
  // paper with this ink.
  Print(ground, printed, paper.hidden);
  AddLook(printed, paper);
}

void TRealInk::Layer::AddLook(std::span<double, TSpectrum::kCount> printed, PaperBeneath& paper) const {
  if (hasLook)
    for (std::size_t i = 0; i < look.size(); ++i)
      printed[i] = std::max(printed[i] + paper.bare * look[i], 0.0);
  paper.Cover(bare, opacity);
}

std::shared_ptr<const TPit> MakePitFromTints(const TRealInk& ink, const TIlluminant& illuminant,
                                             const TObserver& observer) {
  const std::span<const TRealInk::Tint> tints = ink.GetTints();
  if (tints.size() < 3) return nullptr;
  const TIlluminantAndObserver eyes(illuminant, observer);
  std::vector<double> fractions, wedge(3 * tints.size());
  for (std::size_t i = 0; i < tints.size(); ++i) {
    fractions.push_back(tints[i].fraction);
    eyes.GetXYZ(tints[i].onWhite, std::span(wedge).subspan(3 * i).first<3>());
  }
  std::vector<double> paperAndSolid(wedge.end() - 3, wedge.end());
  paperAndSolid.insert(paperAndSolid.end(), wedge.begin(), wedge.begin() + 3);
  const neugeb_model_t model(paperAndSolid, fractions, wedge);

  constexpr double kLinear = 0.01;
  std::array<double, 201> percent;
  bool isLinear = true;
  for (std::size_t i = 0; i < percent.size(); ++i) {
    // Runs from bare paper to solid in steps of half a percent, and turns free ground into ink: at
    // i = 50, 0.75 is asked for, and if 0.65 stays free, the entry is 35.
    const double asked = 1 - i / (percent.size() - 1.0);
    double printed;
    model.dot_areas({&asked, 1}, {&printed, 1});
    percent[i] = 100 * (1 - printed);
    isLinear &= std::abs(asked - printed) <= kLinear;
  }
  return isLinear ? nullptr : std::make_shared<const TPit>(dgcif_new(percent));
}
