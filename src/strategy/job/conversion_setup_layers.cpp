#include <algorithm>
#include <cmath>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/job/conversion_setup.h"

// Inks that hide others, or lie on printed paper. One link knows the light of all layers, and finds the inks
// that print it. Where no such ink lies, the job prints as without them.

bool ConversionSetup::IsLayer(const Input& input) const {
  const bool hides = input.opacity > kTransparent;
  if (input.road == Road::extraChannel)
    return hides && (matchesSolids_ || intent_ == TQor::RenderingIntent::Absolute);
  return (input.road == Road::link || input.road == Road::solid) &&
         (hides || (printsPaper_ && input.IsSpot()));
}

std::vector<int> ConversionSetup::FindLayers() const {
  std::vector<int> layers;
  for (const Input& input : inputs_)
    if (IsLayer(input)) layers.push_back(NumberOf(input));
  return layers;
}

std::unique_ptr<Conversion> ConversionSetup::MakeWithLayers(const std::vector<int>& layers) {
  auto without = ConversionSetup(converter_, request_, Pixels::withoutLayers).Make();
  const auto isKept = [this](int ink) { return inputs_[ink].road == Road::extraChannel; };
  const Pixels with = intent_ != TQor::RenderingIntent::Absolute && std::ranges::all_of(layers, isKept)
                          ? Pixels::onPlates
                          : Pixels::withLayers;
  auto job = without ? ConversionSetup(converter_, request_, with).Make() : nullptr;
  if (!job) return nullptr;
  output_.canNeedAllInks = true;
  job->layers = layers;
  job->withoutLayers = std::move(without);
  return job;
}

bool ConversionSetup::LeaveSolidsToLink() {
  const int last = FindLayers().back();
  const auto inks = destination_->GetNrInks();
  for (Input& input : inputs_) {
    // Above all layers, values that somebody chose stay as they are.
    const bool liesAboveLayers = NumberOf(input) > last;
    if (liesAboveLayers && !input.hasOwnColour) continue;
    const bool isKept = input.road == Road::extraChannel && IsLayer(input);
    if (!isKept && (!input.solid || input.solid->onlyExtraInks)) continue;
    input.curve.isSolidOfLink = true;
    input.customValues.assign(inks, 1.0);
    if (isKept) continue;
    auto solid = FindOpaqueSolid(converter_, *input.solid, output_, inkMask_);
    if (!solid) return false;
    input.curve.opaqueSolid = *solid;
    for (int ink = 0; ink < inks; ++ink) input.customValues[ink] -= std::exchange((*solid)[ink], 0) / 100;
    input.road = Road::link;
    input.solid.reset();
    // Solids that nobody chose are those of the bare press. On anything else the link finds them.
    if (input.hasOwnColour && (liesAboveLayers || printsPaper_)) input.customValues.clear();
    // What lies beyond the inks of the press comes over them.
    if (std::ranges::any_of(*solid, [](double percent) { return percent > 0; }))
      job_->opaqueInks.push_back({NumberOf(input), *std::move(solid)});
  }
  return true;
}

bool ConversionSetup::IsWhite(const TInk& ink, White white) const {
  constexpr double kLeastLightness = 85, kMostChroma = 10;
  const auto lab = ink.GetLabValue(converter_.GetLibrary()->GetIlluminant(settings_.illuminant), nullptr,
                                   TInk::RelativeTo::light);
  if (!lab || (*lab)[0] < kLeastLightness || std::hypot((*lab)[1], (*lab)[2]) > kMostChroma) return false;
  if (white == White::any) return true;
  const std::vector<double> noInk(destination_->GetNrInks(), 1.0);
  Lab paper;
  return destination_->ToLab(noInk, paper, {.intent = TQor::RenderingIntent::Absolute}) == 0 &&
         paper[0] < (*lab)[0];
}
