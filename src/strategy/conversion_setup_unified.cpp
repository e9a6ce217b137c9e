#include <algorithm>
#include <cmath>
#include <map>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tinkmodification.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/conversion_setup.h"
#include "strategy/link_settings.h"

// Process and spot inks through one link, which knows how they print on one another.

namespace {

using Lab = std::array<double, 3>;

// The difference up to which the solid of an ink counts as what the strategy makes of it, and the differences
// from and to which more and more of the ink itself is changed for that.
constexpr double kSameSolid = 2, kOtherSolid = 4, kOtherInk = 10;

bool IsSame(const InkHandle& a, const InkHandle& b) {
  return a == b || (a->GetInkInfo() == b->GetInkInfo() && a->IsSameInk(*b));
}

}  // namespace

bool ConversionSetup::AddUnifiedLink() {
  const auto library = strategy_.GetLibrary();
  auto par = MakeLinkPar(strategy_, settings_.special, request_.encoding, inkMask_);
  TProcFac::Unified wanted{
      .inks = {},
      .base = library->GetProcFac()->MakeProc(source_->GetName(), strategy_.GetSubstrateWfc()),
      .illuminant = par.illuminant,
      .background = strategy_.GetSubstrateWfc(),
      .inkModel = settings_.overprintModel};
  Conversion::LinkRoad road{};
  if (!GatherUnifiedInks(wanted, par.solids, road.inputs)) return false;
  std::shared_ptr<TProc> source;
  if (std::ranges::any_of(inputs_, [](const Input& i) { return i.IsSpot() && i.road == Road::link; })) {
    source = spots_->unified = MakeUnifiedProc(wanted);
  } else {
    // Without spot inks the process itself prints the same, and its link is there already.
    source = wanted.base;
    road.inputs = GetInputsOfProcess();
    par.solids.clear();
    if (wanted.inks.empty() && intent_ != TQor::RenderingIntent::Absolute) return true;
  }
  if (!source) return Fail("Error creating source profile for unified process and spot color conversion");

  par.unified = true;
  par.intent = intent_;
  // Process inks come this way, too: they look as through their own link, whose tables can be taken over.
  const TProcLinkPar& ofProcess = processLink_->GetProcLinkPar();
  par.baseLink = processLink_;
  par.resolution = ofProcess.resolution;
  par.blackMap = ofProcess.blackMap;
  par.blackSettingsMode = settings_.unifiedForProcess && strategy_.IsDigital();
  par.blackPointCompensation = settings_.blackPointCompensation;
  road.link = library->GetProcLinkFac()->MakeProcLink(settings_.linkProduct, source, destination_, par);
  if (!road.link) return Fail("Error creating device linkfor spot color conversion");
  if (request_.makesTables && MakeLinkTables(*road.link, request_.progress) != 0)
    return Fail("Acceleration of partproclink 0 goes wrong");
  for (Input& input : inputs_)
    if (input.curve.spotInk) input.curve.link = road.link;
  spots_->links.push_back(road.link);
  job_->process = std::move(road);
  return true;
}

// As they lie on one another, but process inks once each.
bool ConversionSetup::GatherUnifiedInks(TProcFac::Unified& wanted, std::vector<std::vector<double>>& solids,
                                        Conversion::LinkInputs& inputs) {
  std::map<int, std::size_t> processInks;  // with their places
  for (Input& input : inputs_) {
    if (input.road != Road::link) continue;
    if (!input.IsSpot()) {
      const auto [place, isNew] = processInks.try_emplace(input.processInk, inputs.size());
      if (!isNew) {
        inputs[place->second].push_back(NumberOf(input));
        continue;
      }
      if (input.processInk == source_->GetKInk()) wanted.kInk = static_cast<int>(inputs.size());
    }
    inputs.push_back({NumberOf(input)});
    SpotInks::Ink processInk{.printed = input.ink};
    SpotInks::Ink& ink = input.IsSpot() ? FindSpotInk(input.ink, input.opacity) : processInk;
    if (input.IsSpot() && !ink.isMatched && !MatchSolid(ink, input)) return false;
    if (input.IsSpot()) input.curve.spotInk = ink.printed;
    wanted.inks.push_back(ink.printed);
    wanted.tintTargets.push_back(ink.tints);
    solids.push_back(ink.solid);
  }
  return true;
}

// The factory always makes a new one, whose links nobody has yet.
std::shared_ptr<TProc> ConversionSetup::MakeUnifiedProc(const TProcFac::Unified& wanted) {
  const auto last = strategy_.links_.spots ? strategy_.links_.spots->unified : nullptr;
  const auto* const unified = dynamic_cast<const TProcUnified*>(last.get());
  const bool isSame = unified && unified->GetProcOfInks() == wanted.base && last->GetKInk() == wanted.kInk &&
                      std::ranges::equal(last->GetInks(), wanted.inks, IsSame);
  return isSame ? last : strategy_.GetLibrary()->GetProcFac()->MakeUnifiedProc(wanted);
}

// ---- solids of spot inks ----

bool ConversionSetup::MatchSolid(SpotInks::Ink& ink, const Input& input) {
  const TProcLinkGCRPar& gcr = *settings_.process.gcr;
  ink.isMatched = true;
  ink.solid = input.customValues;
  if (ink.solid.empty() && strategy_.IsDigital() && gcr.GetKind() == TProcLinkGCRPar::Kind::Preset) {
    // The link finds the inks.
    return strategy_.GetUnifiedConversion(ink.printed) ||
           Fail("Error converting spotcolor " + input.info.GetBookName() + " " + input.info.GetInkName() +
                " through unified devicelink.");
  }
  if (ink.solid.empty()) {
    auto build = strategy_.GenerateColorimetricConversion(ink.printed, inkMask_, TColTransf::Stabilize::asSet,
                                                          TColTransf::Mappings::ignored);
    if (!build) return true;
    build->values.resize(destination_->GetNrInks());
    if (!strategy_.ValidateCustomValues(build->values)) return true;
    ink.solid = std::move(build->values);
  }
  ink.printed = AdjustInkToCustomValues(ink.printed, ink.solid);
  if (settings_.tintBehavior == TQor::UnprofiledInksTintBehavior::OfDestination)
    ink.tints = PrintTints(ink.solid);
  return true;
}

// What the destination prints with the values, under the light of the strategy.
std::optional<ConversionSetup::Lab> ConversionSetup::PrintSolid(std::span<const double> device, double tint) {
  std::vector<double> values(device.begin(), device.end());
  for (double& value : values) value = 1 - (1 - value) * tint;
  Lab lab;
  const TProc::ToXYZPar par{.intent = TQor::RenderingIntent::Absolute,
                            .illuminant = strategy_.GetLibrary()->GetIlluminant(settings_.illuminant)};
  return destination_->ToLab(values, lab, par) == 0 ? std::optional(lab) : std::nullopt;
}

std::map<double, ConversionSetup::Lab> ConversionSetup::PrintTints(std::span<const double> solid) {
  constexpr int kFirst = 25, kLast = 95, kStep = 5;  // percent
  std::map<double, Lab> tints;
  for (int percent = kFirst; percent <= kLast; percent += kStep)
    if (const auto lab = PrintSolid(solid, percent / 100.0)) tints.emplace(percent / 100.0, *lab);
  return tints;
}

// The more the solid differs from the one that the link would find, the more the ink takes its colour, so
// that overprints and tints go with it.
InkHandle ConversionSetup::AdjustInkToCustomValues(const InkHandle& ink, std::span<const double> solid) {
  const TIlluminant* const light = strategy_.GetLibrary()->GetIlluminant(settings_.illuminant);
  const auto own = ink->GetLabValue(light, nullptr, TInk::RelativeTo::light);
  const auto reference = strategy_.GetInkSimulator().GetReferenceLab(ink, TColTransf::Mappings::ignored);
  const auto values = reference ? strategy_.LabToDstValues(*reference) : std::nullopt;
  const auto found = values ? PrintSolid(*values) : std::nullopt, wanted = PrintSolid(solid);
  if (!own || !found || !wanted) return ink;

  const double difference =
      std::hypot((*wanted)[0] - (*found)[0], (*wanted)[1] - (*found)[1], (*wanted)[2] - (*found)[2]);
  const double weight = std::min(1.0, (difference - kSameSolid) / (kOtherSolid - kSameSolid));
  if (weight <= 0) return ink;
  const double shareOfInk = std::clamp((difference - kOtherSolid) / (kOtherInk - kOtherSolid), 0.0, 1.0);
  Lab offset;
  for (std::size_t i = 0; i < offset.size(); ++i)
    offset[i] = weight * ((*wanted)[i] - std::lerp((*found)[i], (*own)[i], shareOfInk));

  TInkModification modification{.ink = ink->GetInkInfo()};
  const auto add = [&](double tint) {
    modification.labOffsets.push_back({100 * tint, {offset[0] * tint, offset[1] * tint, offset[2] * tint}});
  };
  if (const auto measured = ink->GetRealInk())
    for (const auto& tint : measured->GetTints()) add(1 - tint.fraction);
  else
    add(1);
  const auto changed = strategy_.GetLibrary()->GetInkDatabase()->GetInk(modification);
  return changed ? changed : ink;
}
