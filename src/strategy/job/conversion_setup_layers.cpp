#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/job/conversion_setup.h"

namespace {

bool LooksWhite(const std::array<double, 3>& lab) {
  constexpr double kLeastLightness = 85, kMostChroma = 10;
  return lab[0] >= kLeastLightness && std::hypot(lab[1], lab[2]) <= kMostChroma;
}

}  // namespace

// Inks that hide others, or lie on printed paper. One link knows the light of all layers, and finds the inks
// that print it. Where no such ink lies, the job prints as without them.

bool ConversionSetup::IsLayer(const Input& input) const {
  const bool hides = input.opacity > kTransparent;
  // Solids that match beside white paper do so on a plate of white, too.
  if (input.road == Road::extraChannel)
    return hides && (intent_ == TQor::RenderingIntent::Absolute ||
                     (matchesSolids_ && IsWhite(*input.ink, White::any) && !LooksWhite(GetPaper())));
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
  for (Input& input : std::span(inputs_).first(last + 1)) {
    const bool isKept = input.road == Road::extraChannel && IsLayer(input);
    if (!isKept && (!input.solid || input.solid->onlyExtraInks)) continue;
    // Where the paper is printed, the link finds all solids that nobody chose: no plates print them
    // elsewhere.
    input.isMeasured = isKept || !printsPaper_;
    input.curve.opaqueSolid.assign(output_.GetNrChannels(), 0.0);  // kept inks print none, and need no curve
    input.customValues.assign(inks, 1.0);
    if (isKept) continue;
    auto solid = FindOpaqueSolid(converter_, *input.solid, output_, inkMask_);
    if (!solid) return false;
    input.curve.opaqueSolid = *solid;
    for (int ink = 0; ink < inks; ++ink) input.customValues[ink] -= std::exchange((*solid)[ink], 0) / 100;
    if (!input.isMeasured && !input.solid->IsChosen()) input.customValues.clear();
    input.road = Road::link;
    input.solid.reset();
    // What lies beyond the inks of the press comes over them.
    if (std::ranges::any_of(*solid, [](double percent) { return percent > 0; }))
      job_->opaqueInks.push_back({NumberOf(input), *std::move(solid)});
  }
  return true;
}

bool ConversionSetup::IsWhite(const TInk& ink, White white) const {
  const auto lab = ink.GetLabValue(converter_.GetLibrary()->GetIlluminant(settings_.illuminant), nullptr,
                                   TInk::RelativeTo::light);
  return lab && LooksWhite(*lab) && (white == White::any || GetPaper()[0] < (*lab)[0]);
}

ConversionSetup::Lab ConversionSetup::GetPaper() const {
  const std::vector<double> noInk(destination_->GetNrInks(), 1.0);
  Lab paper{100, 0, 0};
  destination_->ToLab(noInk, paper, {.intent = TQor::RenderingIntent::Absolute});
  return paper;
}
