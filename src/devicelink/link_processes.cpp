#include "devicelink/link_processes.h"

#include <algorithm>

#include "devicelink/tproc_link_gcr_par.h"

namespace {

constexpr std::array<double, 3> kAnyWhite{100, 100, 100};

// XYZ as device values are colours as they are, on whatever paper.
bool IsXYZ(const TProc& proc) { return proc.IsPseudoProc() && proc.GetType() == "xyz"; }

TProc::FromXYZPar OptionsOf(const TProcLinkPar& par, LinkInks inks, const TMap& map) {
  return {.map = &map,
          .illuminant = par.illuminant,
          .observer = &par.observer,
          .geometry = &par.geometry,
          .resolution = par.resolution,
          .prefersProfileTable = par.useB2A,
          .hasCmykPolicy = inks == LinkInks::firstFour,
          .inkMask = par.inkMask};
}

}  // namespace

LinkProcesses::LinkProcesses(const TProcLinkPar& par, LinkInks inks)
    : par_(par),
      inks_(inks),
      isRelative_(IsAppearanceMatch(par.intent) && !IsXYZ(*par.source) && !IsXYZ(*par.destination)),
      map_(par.destination->MakeConversionMap(par.intent, par.gamutMapping, par.inkMask, par.blackMap)),
      onPaper_(kAnyWhite),
      ofSource_(kAnyWhite) {
  map_.blackFloor = std::max(map_.blackFloor, par.gcr->GetMaxK());
}

std::unique_ptr<const LinkProcesses> LinkProcesses::Make(const TProcLinkPar& par, LinkInks inks) {
  std::unique_ptr<LinkProcesses> made(new LinkProcesses(par, inks));
  if (par.source->PrepareToXYZ(par.ToXYZ(par.intent)) != 0 ||
      par.destination->PrepareToXYZ(par.ToXYZ(TQor::RenderingIntent::Absolute)) != 0 ||
      par.destination->PrepareFromXYZ(OptionsOf(par, inks, made->map_)) != 0)
    return nullptr;
  const auto* const paper = par.destination->GetWhiteInfo(par.illuminant, &par.observer);
  const auto* const white =
      made->isRelative_ ? par.source->GetWhiteInfo(par.illuminant, &par.observer) : paper;
  if (!paper || !white || paper->lab.GetError() != 0 || white->lab.GetError() != 0) return nullptr;
  made->onPaper_ = paper->lab;
  made->ofSource_ = white->lab;
  return made;
}

bool LinkProcesses::SourceToLab(std::span<const double> device, ColorOut lab) const {
  if (par_.source->ToXYZOneInit(device, lab, par_.ToXYZ(par_.intent)) != 0) return false;
  ofSource_.XYZToLab(lab, lab);
  TLabSpace::ClampLab(lab);
  return true;
}

bool LinkProcesses::PrintedToLab(std::span<const double> device, ColorOut lab) const {
  const auto options = par_.ToXYZ(TQor::RenderingIntent::Absolute);
  if (par_.destination->ToXYZOneInit(device, lab, options) != 0) return false;
  onPaper_.XYZToLab(lab, lab);
  return true;
}

LinkSeparation::LinkSeparation(const LinkProcesses& processes)
    : map(processes.GetMap()),
      processes_(processes),
      options_(OptionsOf(processes.GetPar(), processes.GetInks(), map)) {}

bool LinkSeparation::FindInks(ColorIn lab, std::span<double> device, double& distance) const {
  std::array<double, 3> xyz;
  processes_.GetLabSpace().LabToXYZ(lab, xyz);
  return processes_.GetPar().destination->FromXYZOneInit(xyz, device, distance, options_) == 0;
}
