#include "devicelink/link_processes.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "platform/numeric/bounded_step.h"
#include "process/tproc_iccdev.h"
#include "separation/ink_refinement.h"

using TQor::BlackGeneration;

namespace {

constexpr std::array<double, 3> kAnyWhite{100, 100, 100};
constexpr int kInksWithBlack = 4;

// XYZ as device values are colours as they are, on whatever paper.
bool IsXYZ(const TProc& proc) { return proc.IsPseudoProc() && proc.GetType() == "xyz"; }

// As InkLimits tell it.
int PercentOf(double most) {
  constexpr double kRounding = 1e-6;
  return std::isfinite(most) ? std::max(static_cast<int>(100 * most + kRounding), 1) : 0;
}

enum class Table { asSettled, preferred };

TProc::FromXYZPar OptionsOf(const TProcLinkPar& par, const TMap& map, double mostInk,
                            Table table = Table::asSettled) {
  const bool prefersTable = par.useB2A || table == Table::preferred;
  InkLimits limits = par.GetInkLimits();
  // Other inks can print the same with less. A table has only its own, which the link reduces in the end.
  if (par.HasManyInks() && !(prefersTable && par.destination->IsICCProc()))
    limits.maxCoverage = PercentOf(mostInk);
  return {.map = &map,
          .illuminant = par.illuminant,
          .observer = &par.observer,
          .geometry = &par.geometry,
          .resolution = par.resolution,
          .prefersProfileTable = prefersTable,
          .limits = std::move(limits)};
}

// Whether the request tells how much black there is to be. A profile's own table would not listen.
bool AsksForBlack(const TProcLinkPar& par) {
  const bool isOfSource = par.blackMap == BlackGeneration::SameAmount ||
                          par.blackMap == BlackGeneration::SamePure || par.gcr->GetUseSmoothBlack();
  return !par.gcr->IsEmpty() || par.blackMap == BlackGeneration::Maximum ||
         (isOfSource && par.source->GetKInk() >= 0) || par.destination->IsCMYMask(par.inkMask);
}

bool ChangesBlackOf(const TProcLinkPar& par) {
  // A measured press finds the most black by itself.
  const bool asksForMost = par.blackMap == BlackGeneration::Maximum && par.destination->IsICCProc();
  return par.HasManyInks() && par.blackMap != BlackGeneration::Black && par.destination->HasCmykBlack() &&
         par.MayPrint(par.destination->GetKInk()) &&
         (asksForMost || par.gcr->AsksForBlack() || par.FollowsBlack() || par.GetMostInk().black < 1);
}

// What the settings come to between these two processes.
TProcLinkPar Settled(TProcLinkPar par) {
  par.intent = par.GetIntentInUse();
  if (par.KeepsBlackApart()) {
    par.useB2A = false;  // a table knows no colours without black
    return par;
  }
  if (par.blackMap == BlackGeneration::Black) par.blackMap = BlackGeneration::Separation;
  if (const auto profile = std::dynamic_pointer_cast<TProcICCDev>(par.destination->GetBaseProc());
      profile && par.useB2A && profile->IsHouseICCProc()) {
    // Colours are converted as the profile itself does it.
    if (const auto own = profile->GetGCRPar(); own && !AsksForBlack(par)) par.gcr = own;
    par.gamutMapping = profile->GetGamutMappingTechnique();
  } else if (AsksForBlack(par) && par.destination->GetNrInks() == kInksWithBlack) {
    par.useB2A = false;
  }
  return par;
}

std::array<double, 3> WhiteOfLight(const TProcLinkPar& par) {
  std::array<double, 3> white;
  par.GetLibrary()->GetWhiteXYZ(par.illuminant, &par.observer, white);
  return white;
}

}  // namespace

LinkProcesses::LinkProcesses(const TProcLinkPar& par)
    : par_(Settled(par)),
      usesTableForColours_(par.useB2A && !par_.useB2A && par_.blackMap != BlackGeneration::Black &&
                           par.destination->IsICCProc()),
      isRelative_(IsAppearanceMatch(par.intent) && !IsXYZ(*par.source) && !IsXYZ(*par.destination)),
      mostInk_(par_.GetMostInk()),
      hasManyInks_(par_.HasManyInks()),
      changesBlack_(ChangesBlackOf(par_)),
      map_(par.destination->MakeConversionMap(par_.intent, par_.gamutMapping, par_.blackMap)),
      onPaper_(kAnyWhite),
      ofSource_(kAnyWhite),
      inLight_(WhiteOfLight(par)) {
  map_.blackFloor = 1 - mostInk_.black;
  map_.cmyFirst = (changesBlack_ || par_.KeepsBlackApart()) && par_.blackMap != BlackGeneration::Maximum;
  if (par_.blackMap == BlackGeneration::Black) map_.blackFloor = 1;
}

std::unique_ptr<const LinkProcesses> LinkProcesses::Make(const TProcLinkPar& par) {
  std::unique_ptr<LinkProcesses> made(new LinkProcesses(par));
  // A profile's own table tells how much ink its press takes, also where the link finds another black.
  const bool leavesTable =
      made->usesTableForColours_ || (made->changesBlack_ && par.destination->IsICCProc());
  if (par.source->PrepareToXYZ(par.ToXYZ(made->par_.intent)) != 0 ||
      par.destination->PrepareToXYZ(par.ToXYZ(TQor::RenderingIntent::Absolute)) != 0 ||
      par.destination->PrepareFromXYZ(OptionsOf(made->par_, made->map_, made->mostInk_.all)) != 0 ||
      (leavesTable && par.destination->PrepareFromXYZ(
                          OptionsOf(made->par_, made->map_, made->mostInk_.all, Table::preferred)) != 0))
    return nullptr;
  const auto paper = made->FindWhite(*par.destination, TQor::RenderingIntent::Absolute);
  const auto white = made->isRelative_ ? made->FindWhite(*par.source, made->par_.intent) : paper;
  if (!paper || !white || paper->GetError() != 0 || white->GetError() != 0) return nullptr;
  made->onPaper_ = *paper;
  made->ofSource_ = *white;
  // The host's own number takes its place.
  if (leavesTable && par.maxCoverage <= 0 && par.destination->IsPrintProc())
    made->mostInk_.all = std::min(made->mostInk_.all, made->FindInkOfTable());
  return made;
}

bool LinkProcesses::FindsSameInksAs(const LinkProcesses& other) const {
  // Of the source, they depend on whether it has black.
  TProcLinkPar like = par_;
  like.source = other.par_.source;
  return (par_.source->GetKInk() < 0) == (like.source->GetKInk() < 0) && isRelative_ == other.isRelative_ &&
         like.DoesTheSameAs(other.par_);
}

// Some print black with far less than other dark colours. These lie on the points that tables have.
double LinkProcesses::FindInkOfTable() const {
  constexpr int kSteps = 16;
  const LinkSeparation separation(*this);
  std::vector<double> device(par_.destination->GetNrInks(), 0.0);
  double most = 0;
  for (int L = 0; L <= kSteps; ++L)
    for (int a = 0; a <= kSteps; ++a)
      for (int b = 0; b <= kSteps; ++b) {
        std::array lab{100.0 * L / kSteps, 256.0 * a / kSteps - 128, 256.0 * b / kSteps - 128};
        separation.FindColourOfTable(lab, device);
        most = std::max(most, std::ssize(device) - std::accumulate(device.begin(), device.end(), 0.0));
      }
  return most;
}

std::optional<TLabSpace> LinkProcesses::FindWhite(TProc& proc, TQor::RenderingIntent intent) const {
  if (!isRelative_ || !proc.GetWFC()) {
    const auto* const paper = proc.GetWhiteInfo(par_.illuminant, &par_.observer);
    return paper ? std::optional(paper->lab) : std::nullopt;
  }
  // What lies on a ground is seen beside that, and not beside the paper below.
  std::array<double, 3> ground;
  const std::vector<double> noInk(proc.GetNrInks(), 1.0);
  if (proc.ToXYZOneInit(noInk, ground, par_.ToXYZ(intent)) != 0) return std::nullopt;
  return TLabSpace(ground);
}

int LinkProcesses::GetBlackInk() const {
  return par_.destination->HasCmykBlack() ? par_.destination->GetKInk() : -1;
}

bool LinkProcesses::SourceToLab(std::span<const double> device, ColorOut lab) const {
  if (!ShowSource(device, lab)) return false;
  FromShown(lab);
  return true;
}

bool LinkProcesses::ShowSource(std::span<const double> device, std::span<double> labs) const {
  if (par_.source->DoToXYZArray(device, labs, par_.ToXYZ(par_.intent)) != 0) return false;
  (isRelative_ ? ofSource_ : inLight_).XYZToLab(labs, labs);
  return true;
}

void LinkProcesses::FromShown(ColorOut lab) const {
  if (!isRelative_) {
    inLight_.LabToXYZ(lab, lab);
    onPaper_.XYZToLab(lab, lab);
  }
  TLabSpace::ClampLab(lab);
}

bool LinkProcesses::PrintedToLab(std::span<const double> device, ColorOut lab) const {
  const auto options = par_.ToXYZ(TQor::RenderingIntent::Absolute);
  if (par_.destination->ToLabOneInit(device, lab, options)) return true;
  if (par_.destination->ToXYZOneInit(device, lab, options) != 0) return false;
  onPaper_.XYZToLab(lab, lab);
  return true;
}

bool LinkProcesses::ChangeInks(ColorIn lab, std::span<double> device, std::optional<MostChange> most) const {
  constexpr std::size_t kMostFree = 4;
  // Inks that are kept near still print nearly all colours. Where sets of vivid inks take turns, paper shows
  // between them: more ink covers it, and with less of some the colour would go back to one of the sets.
  constexpr double kHold = 15, kLessForMore = 0.2;
  const int black = par_.destination->GetKInk();
  const bool keepsBlack = black >= 0 && par_.FollowsBlack() && !(most && most->isOfAnyBlack);
  std::vector<int> inks;
  for (int ink = 0; ink < std::ssize(device); ++ink)
    if (device[ink] < 1 && !(keepsBlack && ink == black)) inks.push_back(ink);
  if (inks.empty()) return true;
  std::ranges::stable_sort(inks, {}, [&](int ink) { return device[ink]; });
  inks.resize(std::min(inks.size(), most ? std::size_t{BoundedStep::kMostInks} : kMostFree));
  std::ranges::stable_partition(inks, [&](int ink) { return ink != black; });

  const auto print = [this](std::span<const double> values, ColorOut printed) {
    return PrintedToLab(values, printed);
  };
  const MostInk mostInk = par_.GetMostInk();
  // What has more already is for others to limit.
  const double sum = std::ssize(device) - std::accumulate(device.begin(), device.end(), 0.0);
  ValueLimits limits{.last = inks.back() == black ? mostInk.black : 1, .sum = std::max(mostInk.all, sum)};
  // Within a full limit only less of some makes room for more of others.
  constexpr double kFull = 0.05;
  const double less = sum > mostInk.all - kFull ? 1 : kLessForMore;
  if (most) limits.hold = kHold, limits.less = less * most->ofEach, limits.more = most->ofEach;
  return std::isfinite(RefineInksOf(inks, print, lab, device, {}, limits));
}

LinkSeparation::LinkSeparation(const LinkProcesses& processes)
    : map(processes.GetMap()),
      processes_(processes),
      options_(OptionsOf(processes.GetPar(), map, processes.GetMostInk().all)),
      ofTable_(OptionsOf(processes.GetPar(), map, processes.GetMostInk().all, Table::preferred)) {}

bool LinkSeparation::FindColourOfTable(ColorOut lab, std::span<double> device) const {
  double distance = 0;
  return FindInks(lab, device, distance, ofTable_) && processes_.PrintedToLab(device, lab);
}

bool LinkSeparation::FindInks(ColorIn lab, std::span<double> device, double& distance) const {
  return FindInks(lab, device, distance, options_);
}

bool LinkSeparation::FindInks(ColorIn lab, std::span<double> device, double& distance,
                              const TProc::FromXYZPar& options) const {
  std::array<double, 3> xyz;
  processes_.GetLabSpace().LabToXYZ(lab, xyz);
  return processes_.GetPar().destination->FromXYZOneInit(xyz, device, distance, options) == 0;
}
