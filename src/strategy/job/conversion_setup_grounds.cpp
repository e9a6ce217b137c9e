#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/table/table_sampling.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "ink/tpit.h"
#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/veiled_prints.h"

// What the inks before it left visible of the ground lies under a colour. Where the ground is no white paper,
// an opaque ink on it is a ground of its own: the same job is made ready for each of them, with the inks that
// lie over it, and the run shows each part as far as its ground does.

using By = OpaqueInkSource::By;
using TQor::RenderingIntent;

namespace {

// White papers look about like this, newsprint and ivory don't.
constexpr std::array kWhitePaper{95.0, 0.0, -3.0};
// Inks that hide as much hide all.
constexpr double kOpaque = 0.98;

// Others print as they are, on plates that change nothing else.
bool IsConverted(InkRoad road) { return road == InkRoad::link || road == InkRoad::solid; }

// Whether the solid is chosen, and not found for the colour of the ink.
bool HasOwnSolid(const std::optional<OpaqueInkSource>& solid) {
  return solid && (solid->by == By::customValues || solid->by == By::conversionTable);
}

// What an ink still prints where a share of it hides the ground, which is seen elsewhere: it covers as much
// of the rest as its other share does. `cover` tells that of each amount, and rises.
ByteTable LeaveOut(double hiding, const std::array<double, 256>& cover) {
  ByteTable left;
  std::size_t amount = 0;
  for (std::size_t i = 0; i < left.size(); ++i) {
    const double wanted = hiding < 1 ? cover[i] * (1 - hiding) / (1 - hiding * cover[i]) : 0;
    const auto misses = [&](std::size_t at) { return std::abs(cover[at] - wanted); };
    while (amount < i && misses(amount + 1) <= misses(amount)) ++amount;
    left[i] = static_cast<std::uint8_t>(amount);
  }
  return left;
}

}  // namespace

// ---- which inks are a ground for others ----

bool ConversionSetup::IsGroundPrinted() const {
  if (intent_ != RenderingIntent::Absolute) return false;
  if (converter_.GetSubstrateWfc()) return true;
  const std::vector<double> noInk(source_->GetNrInks(), 1.0);
  std::array<double, 3> paper;
  return source_->ToLab(noInk, paper, {.intent = RenderingIntent::Absolute}) == 0 &&
         vect_distance(paper.data(), kWhitePaper.data(), paper.size()) > kOtherPaper;
}

bool ConversionSetup::IsWhiteVeil(const Input& input) const {
  return input.info != kWhiteInk && GetOpacityOfInk(input) < kOpaque && IsWhite(input);
}

bool ConversionSetup::HidesWithinLink(const Input& input) const {
  const auto isBeyondLink = [&](const Input& under) {
    return IsConverted(under.road) && GetLayer(under) > GetLayer(input) && !IsWhite(under);
  };
  return isUnified_ && input.road == Road::link && input.info != kWhiteInk && !IsWhiteVeil(input) &&
         std::none_of(inputs_.data(), &input, isBeyondLink);
}

bool ConversionSetup::IsOpaque(const Input& input) const {
  return input.road != Road::none && input.road != Road::ownInk && GetOpacityOfInk(input) > kTransparent;
}

std::vector<int> ConversionSetup::FindGrounds() const {
  std::vector<int> grounds;
  for (const Input& input : inputs_)
    if (IsOpaque(input)) grounds.push_back(NumberOf(input));
  std::ranges::stable_partition(grounds, [this](int ink) { return inputs_[ink].info == kWhiteInk; });
  // What white veils is lighter than the inks on white paper tell.
  const auto veils = [this](int ink) { return IsWhiteVeil(inputs_[ink]); };
  // Where no transparent ink lies on the opaque ones, links print all as on white paper. Solids need to know
  // what their tints lie on.
  const auto isTransparent = [this](const Input& input) {
    return IsConverted(input.road) && GetOpacityOfInk(input) <= kTransparent;
  };
  // Links of their own show less ink under its tints, which has another colour than what is seen there.
  const auto hidesOthers = [&](int ink) {
    return !isUnified_ && std::any_of(inputs_.begin(), inputs_.begin() + ink, isTransparent);
  };
  const auto carries = [&](int ink) {
    return inputs_[ink].road != Road::link || inputs_[ink].info == kWhiteInk || veils(ink) ||
           hidesOthers(ink) || std::any_of(inputs_.begin() + ink + 1, inputs_.end(), isTransparent);
  };
  if (std::ranges::none_of(grounds, carries)) return {};
  // White paper needs no grounds, but for white that veils other opaque inks.
  if (!IsGroundPrinted()) {
    if (intent_ != RenderingIntent::Absolute) return {};
    const auto isColour = [this](int ink) { return !IsWhite(inputs_[ink]); };
    grounds.erase(grounds.begin(), std::ranges::find_if(grounds, isColour));
    std::erase_if(grounds, std::not_fn(veils));
    return grounds;
  }
  std::erase_if(grounds, [this](int ink) { return HidesWithinLink(inputs_[ink]); });
  const auto isKept = [this](int ink) { return inputs_[ink].road == Road::extraChannel; };
  // A kept ink carries what lies on it, and changes nothing of how the others print.
  if (std::ranges::none_of(grounds, [&](int ink) { return !isKept(ink) && carries(ink); }))
    std::erase_if(grounds, std::not_fn(isKept));
  return grounds;
}

// ---- the whole job ----

std::unique_ptr<Conversion> ConversionSetup::MakeOnGrounds(const std::vector<int>& grounds) {
  const auto makePart = [&](InkConverter& converter, Part part) -> std::shared_ptr<const Conversion> {
    ConversionSetup setup(converter, request_, part);
    std::shared_ptr<const Conversion> made = setup.Make();
    if (&converter == &converter_)
      processLink_ = setup.processLink_;
    else if (!made)
      converter_.SetError(converter.GetError().text, false);
    return made;
  };
  const auto under = makePart(converter_, {.grounds = grounds});
  if (!under) return nullptr;
  job_->grounds.push_back({under});
  for (const int number : grounds) {
    const Input& ink = inputs_[number];
    const bool isExtra = ink.road == Road::extraChannel,
               hasOwnSolid = HasOwnSolid(ink.solid) || !ink.customValues.empty();
    const auto converter = GetConverterOn(ink, hasOwnSolid || isExtra || IsLighterThanPress(ink));
    const auto onInk =
        makePart(*converter, {.ground = number, .isGround = isExtra || IsWhite(ink), .grounds = grounds});
    if (!onInk) return nullptr;
    const auto hidden = FindHidden(ink);
    if (!hidden) return nullptr;
    job_->grounds.push_back({onInk, {{number, *hidden}}});
  }
  if (!IsGroundPrinted()) {
    auto free = FindFreePaper(grounds);
    const auto whole = makePart(converter_, {});
    if (!free || !whole) return nullptr;
    job_->grounds.push_back({whole, *std::move(free)});
  }
  const auto pipeline = under->process->link->GetPipeline();
  if (!pipeline) {
    Fail("The press tells no colours of inks that hide a part of others");
    return nullptr;
  }
  job_->veiled = std::make_shared<const VeiledPrints>(pipeline);
  job_->inputCurves = under->inputCurves;
  if (!AddLastSteps() || !AddLimit()) return nullptr;
  return std::move(job_);
}

std::optional<std::vector<Conversion::OnGround::Share>> ConversionSetup::FindFreePaper(
    const std::vector<int>& grounds) const {
  std::vector<Conversion::OnGround::Share> shares;
  for (const Input& input : std::span(inputs_).first(grounds.back())) {
    if (!IsOpaque(input) || IsWhite(input)) continue;
    auto hidden = FindHidden(input);
    if (!hidden) return std::nullopt;
    for (std::uint8_t& share : *hidden) share = 255 - share;
    shares.push_back({NumberOf(input), *hidden});
  }
  return shares;
}

// Where the press prints the ink itself, colours are relative to it. Else they are printed with its colour:
// on white ink they look as on a paper like that, while a coloured one is printed on white, and they over it.
std::shared_ptr<InkConverter> ConversionSetup::GetConverterOn(const Input& ground, bool isPrinted) {
  const InkHandle modified = converter_.ModifyInk(ground.ink);
  InkHandle ink = modified ? modified : ground.ink;
  if (!isPrinted && !IsWhite(ground))
    ink = converter_.GetLibrary()->GetInkDatabase()->NewColorInk("lab", kWhitePaper, 1);
  for (const auto& known : spots_->onInks)
    if (known.isPrinted == isPrinted && known.ink->IsSameInk(*ink)) return known.converter;

  StrategySettings settings = settings_;
  const auto names = converter_.GetSrcDstProfileNames();
  settings.source = names.source;
  settings.destination = names.destination;
  // Solids print as the strategy finds them, which may be anew: the ground's settings would lead elsewhere.
  for (AdvOptItem& item : settings.items) {
    item = item.AsPrinted(converter_.GetType());
    if (auto values = item.UsesValues() ? converter_.AdvItemGetValues(item) : std::nullopt) {
      converter_.SetValues(item, *std::move(values));
      item.madeBy = TQor::ColTransfInkOption::Default;
    }
  }
  // A cached link was made for the other ground, and a named one tells the intent.
  if (settings.linkPolicy == TQor::ColTransfDeviceLinkPolicy::Cached || isPrinted) {
    settings.linkPolicy = TQor::ColTransfDeviceLinkPolicy::FromSettings;
    settings.linkName.clear();
  }
  std::shared_ptr<const TWFC> substrate;
  if (isPrinted) {
    settings.intent = RenderingIntent::Relative;
    settings.substrate = {};
  } else {
    settings.substrate = ink->GetInkInfo();
    substrate = std::make_shared<const TWFC>(TWFC{std::make_shared<const TBackground>(ink)});
  }
  const auto converter = std::make_shared<InkConverter>(converter_.GetLibrary(), converter_.GetType(),
                                                        settings, converter_.GetName(), substrate);
  spots_->onInks.push_back({ink, isPrinted, converter});
  return converter;
}

std::array<double, 256> ConversionSetup::FindCover(const Input& input) const {
  // Tints that a link prints look like the ink's own, those of solids are as large as asked for.
  const auto measured = input.road == Road::link
                            ? converter_.GetLibrary()->GetInkDatabase()->NewMeasuredInk(input.ink)
                            : nullptr;
  const auto dotGain = (measured ? measured : input.ink)->GetRealPit();
  std::array<double, 256> cover;
  for (std::size_t i = 0; i < cover.size(); ++i) {
    const double free = 1 - i / 255.0;
    cover[i] = 1 - (dotGain ? dotGain->NominalToPrinted(free) : free);
  }
  return cover;
}

std::optional<ByteTable> ConversionSetup::FindHidden(const Input& ink) const {
  CurveInput own{.mapped = ink.ink};
  if (settings_.linearizeSpotColors && ink.solid) {
    auto solid = FindOpaqueSolid(converter_, *ink.solid, output_, inkMask_);
    if (!solid) return std::nullopt;
    own.opaqueSolid = *std::move(solid);
  }
  const auto curves = MakeInputCurves(converter_, {&own, 1});
  if (!curves) return std::nullopt;
  const auto cover = FindCover(ink);
  const double opacity = GetOpacityOfInk(ink);
  ByteTable hidden;
  for (std::size_t i = 0; i < hidden.size(); ++i) {
    const std::size_t byte = curves->empty() ? i : curves->front()[i];
    hidden[i] = static_cast<std::uint8_t>(std::lround(255 * std::clamp(opacity * cover[byte], 0.0, 1.0)));
  }
  return hidden;
}

// ---- one part of it ----

std::optional<ConversionSetup::Lab> ConversionSetup::FindWhite(const Input& input) const {
  constexpr double kLeastLightness = 85, kMostChroma = 10;
  if (HasOwnSolid(input.solid) || !input.customValues.empty()) return std::nullopt;
  const InkHandle modified = converter_.ModifyInk(input.ink);
  const auto lab = (modified ? modified : input.ink)
                       ->GetLabValue(converter_.GetLibrary()->GetIlluminant(settings_.illuminant), nullptr,
                                     TInk::RelativeTo::light);
  const bool isWhite = lab && (*lab)[0] >= kLeastLightness && std::hypot((*lab)[1], (*lab)[2]) <= kMostChroma;
  return isWhite ? lab : std::nullopt;
}

bool ConversionSetup::IsLighterThanPress(const Input& input) const {
  const auto white = FindWhite(input);
  const std::vector<double> noInk(destination_->GetNrInks(), 1.0);
  Lab paper;
  return white && destination_->ToLab(noInk, paper, {.intent = RenderingIntent::Absolute}) == 0 &&
         paper[0] < (*white)[0];
}

void ConversionSetup::TakePart() {
  // Some lie under all others, whatever their place in the job.
  const auto placeOf = [this](const Input& input) { return input.info == kWhiteInk ? -1 : NumberOf(input); };
  const bool hasGround = part_->ground >= 0;
  const int ground = hasGround ? placeOf(inputs_[part_->ground]) : -2;
  for (Input& input : inputs_) {
    // An extra channel prints the same in all parts.
    if (input.road == Road::extraChannel) continue;
    const bool isOneOfGrounds = IsGroundOfJob(input);
    if (isOneOfGrounds) input.opacity = 0;
    const bool isGround = hasGround && NumberOf(input) == part_->ground;
    if (isGround && !part_->isGround) continue;
    // What an ink hides is seen in the part on that ink.
    if (isOneOfGrounds && !isGround) input.hiding = GetOpacityOfInk(input);
    // White is seen only as far as it is opaque. Other inks print their colour here, too.
    const bool isSeenElsewhere = input.hiding >= kOpaque || (input.hiding > kTransparent && IsWhite(input));
    if (placeOf(input) > ground && !isSeenElsewhere) continue;
    input.road = Road::none;
    input.solid.reset();
    input.customValues.clear();
    input.hiding = 0;
  }
}

void ConversionSetup::ChangeInksOfPart() {
  const auto change = [&](const Input& input, const ByteTable& table) {
    if (job_->inputCurves.empty()) job_->inputCurves.assign(inputs_.size(), MakeByteTable({}));
    ByteTable& curve = job_->inputCurves[NumberOf(input)];
    curve = Join(curve, table);
  };
  for (const Input& input : inputs_) {
    if (input.hiding > kTransparent) change(input, LeaveOut(input.hiding, FindCover(input)));
    if (!part_->isGround && NumberOf(input) == part_->ground) {
      ByteTable solid;
      solid.fill(255);
      change(input, solid);
    }
  }
}
