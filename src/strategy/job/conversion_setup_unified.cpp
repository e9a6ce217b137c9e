#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "ink/tinkmodification.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/geometry.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"

// Process and spot inks through one link, which knows how they print on one another.

namespace {

using Lab = std::array<double, 3>;

// The difference up to which the solid of an ink counts as what the strategy makes of it, and the differences
// from and to which more and more of the ink itself is changed for that.
constexpr double kSameSolid = 2, kOtherSolid = 4, kOtherInk = 10;

// An ink known by one colour, as if its solid had been measured on its paper. The destination tells its
// tints.
InkHandle MeasureSolid(const InkHandle& ink) {
  if (ink->IsRealInk()) return ink;
  const auto measured = ink->GetLibrary()->GetInkDatabase()->AddMeasuredInkLW(
      TLooseInks::kBook, std::array{0.0, 100.0}, std::array{ink->GetWhite(), ink->GetInkOnWhite()},
      ink->GetOpacity());
  return measured ? measured : ink;
}

bool IsSame(const InkHandle& a, const InkHandle& b) {
  return a == b || (a->GetInkInfo() == b->GetInkInfo() && a->IsSameInk(*b));
}

}  // namespace

// What is seen beside the paper is the same on any: all meets on white.
std::shared_ptr<const TWFC> ConversionSetup::GetBackgroundOfUnifiedInks() const {
  if (!IsSeenOnWhite()) return converter_.GetSubstrateWfc();
  std::array<double, TSpectrum::kCount> white;
  white.fill(1);
  const auto ink = converter_.GetLibrary()->GetInkDatabase()->NewColorInk("spec", white, 1);
  return std::make_shared<const TWFC>(TWFC{std::make_shared<const TBackground>(ink), true});
}

bool ConversionSetup::AddUnifiedLink() {
  const auto library = converter_.GetLibrary();
  // Process inks come this way, too, and are to look as through their own link. Its tables can be taken over.
  auto par = converter_.MakeOwnLinkPar({.inkMask = inkMask_}, *source_);
  par.intent = intent_;
  par.blackMap = processLink_->GetProcLinkPar().blackMap;
  par.baseLink = processLink_;
  par.unified = par.reuse = true;
  par.unifiedMode = TQor::UnifiedMode::Lab;
  par.refinement.clear();
  // What shows of a spot ink may need the inks that it prints with alone.
  if (pixels_ == Pixels::withLayers)
    par.cmykPolicy = std::min(par.cmykPolicy, choices_.special.GetPolicyFor(*destination_));

  const auto background = GetBackgroundOfUnifiedInks();
  TProcFac::Unified wanted{.inks = {},
                           .base = library->GetProcFac()->MakeProc(source_, background),
                           .illuminant = par.illuminant,
                           .background = background,
                           .inkModel = settings_.overprintModel};
  Conversion::LinkRoad road{};
  if (!GatherUnifiedInks(wanted, par.solids, road.inputs)) return false;
  const auto source = MakeUnifiedProc(wanted);
  if (!source) return Fail("Error creating source profile for unified process and spot color conversion");
  road.link = library->GetProcLinkFac()->MakeProcLink(settings_.linkProduct, source, destination_, par);
  if (!road.link) return Fail("Error creating device linkfor spot color conversion");
  Remember(spots_->links, road.link);
  if (!MakeTables(*road.link)) return false;
  for (Input& input : inputs_)
    if (input.curve.spotInk) input.curve.link = road.link;
  job_->process = std::move(road);
  return true;
}

// In the order of printing. The white of a press lies under all others, wherever the job tells it.
std::vector<ConversionSetup::Input*> ConversionSetup::FindUnifiedInks() {
  std::vector<Input*> inks;
  for (Input& input : inputs_)
    if (input.road == Road::link || IsLayer(input)) inks.push_back(&input);
  std::ranges::stable_partition(inks, [](const Input* input) { return input->info == kWhiteInk; });
  return inks;
}

// As they lie on one another. All process inks take part, whether the job has them or not. Those between two
// spot inks stand together, in the order of the source. An ink that comes again above a spot ink stands there
// once more: so it prints as if it were the only one where the other doesn't.
bool ConversionSetup::GatherUnifiedInks(TProcFac::Unified& wanted, std::vector<std::vector<double>>& solids,
                                        Conversion::LinkInputs& inputs) {
  const auto add = [&](const InkHandle& ink, std::vector<int> printedBy) {
    wanted.inks.push_back(ink);
    wanted.tintTargets.emplace_back();
    solids.emplace_back();
    inputs.push_back(std::move(printedBy));
  };
  const auto inksOfSource = source_->GetInks();
  const auto inputsOfProcess = GetInputsOfProcess();
  const auto isEmpty = &std::vector<int>::empty;
  Conversion::LinkInputs together(inputsOfProcess.size());
  // Inks that the job lacks lie with the first ones that it has.
  bool hasMissing = false;
  const auto addProcessInks = [&] {
    if (std::ranges::all_of(together, isEmpty) && !std::ranges::all_of(inputsOfProcess, isEmpty)) return;
    for (int ink = 0; ink < std::ssize(together); ++ink) {
      std::vector<int> printedBy = std::exchange(together[ink], {});
      const bool isMissing = inputsOfProcess[ink].empty() && !hasMissing && ink < std::ssize(inksOfSource);
      if (printedBy.empty() && !isMissing) continue;
      if (ink == source_->GetKInk()) wanted.kInk = static_cast<int>(inputs.size());
      add(printedBy.empty() ? inksOfSource[ink] : inputs_[printedBy.front()].ink, printedBy);
    }
    hasMissing = true;
  };
  for (Input* const next : FindUnifiedInks()) {
    Input& input = *next;
    const int number = NumberOf(input);
    if (!input.IsSpot()) {
      together[input.processInk].push_back(number);
      continue;
    }
    addProcessInks();
    const SpotInks::Ink* const ink = FindMatchedInk(input);
    if (!ink) return false;
    input.curve.spotInk = ink->printed;
    add(ink->printed, {number});
    wanted.tintTargets.back() = ink->tints;
    solids.back() = ink->solid;
  }
  addProcessInks();
  return true;
}

const SpotInks::Ink* ConversionSetup::FindMatchedInk(const Input& input) {
  SpotInks::Ink& ink = FindSpotInk(input.ink, input.opacity);
  if (!ink.isMatched) ink.isMatched = MatchInk(ink, input);
  if (!ink.isMatched) return nullptr;
  if (matchesSolids_ && !input.item && ink.solid.empty())
    converter_.Warn("TColTransf::InitConvert : The solid of " + input.info.GetInkName() +
                    " is not matched: the device link prints it, by a black-generation preset.");
  return &ink;
}

// Settles what the link takes the ink for, and with which amounts it prints the solid.
bool ConversionSetup::MatchInk(SpotInks::Ink& ink, const Input& input) {
  const bool hasOwnTints = settings_.tintBehavior == TQor::UnprofiledInksTintBehavior::OfInk;
  if (input.isMeasured) ink.printed = MeasurePrint(input.customValues, input.opacity);
  if (!ink.printed) return Fail("The press tells no colour of " + input.info.GetInkName());
  const InkHandle own = hasOwnTints ? ink.printed : MeasureSolid(ink.printed);
  ink.printed = PutOnPaper(own);
  if (input.isWhite && input.opacity > kTransparent) ink.printed = ShowGround(ink.printed);
  if (pixels_ != Pixels::withLayers || !input.isWhite || !IsWhite(*ink.printed, White::lighterThanPress))
    return MatchSolid(ink, own, input);
  ink.solid.assign(destination_->GetNrInks(), 1.0);
  // It can't be lighter than the paper.
  if (IsSeenOnWhite())
    if (const auto measured = MeasurePrint(ink.solid, input.opacity)) ink.printed = PutOnPaper(measured);
  return true;
}

// Other inks keep their colour on any ground. White that is lighter lets it shine through.
InkHandle ConversionSetup::ShowGround(const InkHandle& white) {
  auto seen = white->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  auto ground = white->GetWhiteLab(nullptr, nullptr);
  if (!seen || !ground || (*seen)[0] <= (*ground)[0] || !white->IsRealInk()) return white;
  const TLabSpace onWhite(std::array{1.0, 1.0, 1.0});
  for (auto* const lab : {&*seen, &*ground}) onWhite.LabToXYZ(*lab, *lab);
  for (std::size_t i = 0; i < seen->size(); ++i)
    (*seen)[i] = std::lerp((*ground)[i], (*seen)[i], white->GetOpacity());
  onWhite.XYZToLab(*seen, *seen);
  const auto inks = converter_.GetLibrary()->GetInkDatabase();
  const InkHandle look = PutOnPaper(inks->NewColorInk("lab", *seen, white->GetOpacity()));
  if (!look->IsRealInk()) return white;
  return inks->AddToNonsaveableBook(TInk(white->GetLibrary(), white->GetDescription(),
                                         white->GetRealInk()->WithLook(*look->GetRealInk()),
                                         white->GetRealPit()));
}

// As it would be measured where the press prints its tints.
InkHandle ConversionSetup::MeasurePrint(std::span<const double> solid, double opacity) {
  const auto library = converter_.GetLibrary();
  std::vector<double> percentages;
  std::vector<ColourHandle> colours;
  for (const auto& [share, lab] : PrintTints(solid)) {
    percentages.push_back(100 * share);
    colours.push_back(cdbi_color_new(library, lab, "lab"));
  }
  return library->GetInkDatabase()->AddMeasuredInkLW(TLooseInks::kBook, percentages, colours, opacity);
}

// The factory always makes a new one, whose links nobody has yet.
std::shared_ptr<TProc> ConversionSetup::MakeUnifiedProc(const TProcFac::Unified& wanted) {
  for (const auto& link : spots_->links) {
    const auto& source = link->GetProcLinkPar().source;
    const auto* const unified = dynamic_cast<const TProcUnified*>(source.get());
    if (unified && unified->GetProcOfInks() == wanted.base &&
        source->GetOverprintModel() == wanted.inkModel && unified->GetTintTargets() == wanted.tintTargets &&
        std::ranges::equal(source->GetInks(), wanted.inks, IsSame))
      return source;
  }
  return converter_.GetLibrary()->GetProcFac()->MakeUnifiedProc(wanted);
}

// ---- solids of spot inks ----

bool ConversionSetup::MatchSolid(SpotInks::Ink& ink, const InkHandle& own, const Input& input) {
  // The link finds them.
  if ((pixels_ == Pixels::onPlates && input.customValues.empty()) ||
      (converter_.IsDigital() && settings_.process.HasBlackPreset()))
    return converter_.GetInkSimulator().GetReferenceLab(ink.printed, InkConverter::Mappings::ignored) ||
           Fail("Error converting spotcolor " + input.info.GetBookName() + " " + input.info.GetInkName() +
                " through unified devicelink.");

  ink.solid = input.customValues;
  bool isReached = true;
  if (ink.solid.empty()) {
    auto build = converter_.GenerateColorimetricConversion(
        ink.printed, inkMask_, InkConverter::Stabilize::asSet, InkConverter::Mappings::ignored);
    if (!build) return true;
    build->values.resize(destination_->GetNrInks());
    if (!converter_.ValidateCustomValues(build->values, inkMask_)) return true;
    ink.solid = std::move(build->values);
    const auto printed =
        build->wanted ? PrintSolid(ink.solid, TQor::RenderingIntent::Absolute) : std::nullopt;
    isReached = !printed || vect_distance(printed->data(), build->wanted->data(), 3) < kSameSolid;
  }
  // Beyond the inks of a press there are several compromises. Overprints that it does print don't follow
  // them.
  if (isReached && !input.isMeasured) ink.printed = AdjustInkToCustomValues(ink.printed, own, ink.solid);
  // The destination has no substrate that its tints could lie on.
  if (settings_.tintBehavior == TQor::UnprofiledInksTintBehavior::OfDestination &&
      !converter_.GetSubstrateWfc())
    ink.tints = PrintTints(ink.solid);
  return true;
}

// What the destination prints with the values, under the light of the strategy.
std::optional<ConversionSetup::Lab> ConversionSetup::PrintSolid(std::span<const double> device,
                                                                TQor::RenderingIntent intent, double tint) {
  std::vector<double> values(device.begin(), device.end());
  for (double& value : values) value = 1 - (1 - value) * tint;
  Lab lab;
  const TProc::ToXYZPar par{.intent = intent,
                            .illuminant = converter_.GetLibrary()->GetIlluminant(settings_.illuminant)};
  return destination_->ToLab(values, lab, par) == 0 ? std::optional(lab) : std::nullopt;
}

// That by which printed colours compare with those of the inks on their paper.
TQor::RenderingIntent ConversionSetup::GetIntentOfInks() const {
  return IsSeenOnWhite() ? TQor::RenderingIntent::Relative : TQor::RenderingIntent::Absolute;
}

std::map<double, ConversionSetup::Lab> ConversionSetup::PrintTints(std::span<const double> solid) {
  constexpr int kSteps = 10;
  std::map<double, Lab> tints;
  for (int step = 0; step <= kSteps; ++step)
    if (const auto lab = PrintSolid(solid, GetIntentOfInks(), step / double{kSteps}))
      tints.emplace(step / double{kSteps}, *lab);
  return tints;
}

// The more the solid differs from the one that the link would find, the more the ink takes its colour, so
// that overprints and tints go with it. `own` is the ink before it came to the paper of the others.
InkHandle ConversionSetup::AdjustInkToCustomValues(const InkHandle& ink, const InkHandle& own,
                                                   std::span<const double> solid) {
  const TIlluminant* const light = converter_.GetLibrary()->GetIlluminant(settings_.illuminant);
  const auto lab = ink->GetLabValue(light, nullptr, TInk::RelativeTo::light);
  const auto reference = converter_.GetInkSimulator().GetReferenceLab(ink, InkConverter::Mappings::ignored);
  const auto values = reference ? converter_.LabToDstValues(*reference, inkMask_) : std::nullopt;
  const auto found = values ? PrintSolid(*values, GetIntentOfInks()) : std::nullopt,
             wanted = PrintSolid(solid, GetIntentOfInks());
  if (!lab || !found || !wanted) return ink;

  const double difference = vect_distance(wanted->data(), found->data(), 3);
  const double weight = std::min(1.0, (difference - kSameSolid) / (kOtherSolid - kSameSolid));
  if (weight <= 0) return ink;
  const double shareOfInk = std::clamp((difference - kOtherSolid) / (kOtherInk - kOtherSolid), 0.0, 1.0);
  Lab offset;
  for (std::size_t i = 0; i < offset.size(); ++i)
    offset[i] = weight * ((*wanted)[i] - std::lerp((*found)[i], (*lab)[i], shareOfInk));

  // On the paper alone it may have a look of its own, and others see the ink that has it.
  const bool hasLook = ink->IsRealInk() && ink->GetRealInk()->HasLook();
  const auto changed = converter_.GetLibrary()->GetInkDatabase()->GetInk(
      {.ink = ink->GetInkInfo(), .labOffsets = {{0, {}}, {100, offset}}}, hasLook ? own : ink);
  if (!changed) return ink;
  return hasLook ? PutOnPaper(changed) : changed;
}
