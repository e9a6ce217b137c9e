#include "refinement/tprocrefinement.h"

#include <algorithm>

#include "devicelink/tproc_link_fac.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "process/gamut_surface.h"
#include "process/tprocfac.h"
#include "refinement/refinement_converter.h"

TProcRefinement::TProcRefinement(std::shared_ptr<TLibrary> library, NewRefinement what, PreviousCurves curves)
    : TQorObj(std::move(library)), what_(std::move(what)) {
  const auto previous = curves == PreviousCurves::taken ? Load(GetLibrary(), what_.previous) : nullptr;
  if (!previous) return;
  measuredCurves_ = previous->measuredCurves_;
  curves_ = previous->curves_;
  linearisationChart_ = previous->linearisationChart_;
}

TProcRefinement::TProcRefinement(const TProcRefinement& other)
    : TQorObj(other.GetLibrary()),
      what_(other.what_),
      iteration_(other.iteration_),
      pairs_(other.pairs_),
      baseChart_(other.baseChart_),
      difference_(other.difference_),
      linearisationChart_(other.linearisationChart_),
      measuredCurves_(other.measuredCurves_),
      curves_(other.curves_) {
  what_.logSubFolder.clear();
}

std::shared_ptr<TProcRefinement> TProcRefinement::MakeLinearization(std::shared_ptr<TLibrary> library,
                                                                    NewRefinement what,
                                                                    std::vector<double> targets) {
  auto refinement = std::make_shared<TProcRefinement>(std::move(library), std::move(what));
  refinement->isLinearizationOnly_ = true;
  refinement->linearizationTargets_ = std::move(targets);
  return refinement;
}

TProcRefinement::~TProcRefinement() = default;

int TProcRefinement::InitForProfile(std::string_view process, bool relative, std::string_view link,
                                    std::string_view cycleLog) {
  if (isLinearizationOnly_) return -1;
  const auto processes = GetLibrary()->GetProcFac();
  const auto links = GetLibrary()->GetProcLinkFac();
  if (!processes || !links) return -1;
  isRelative_ = relative;
  SetProcess(processes->MakeProc(process));
  if (!link.empty()) {
    link_ = links->MakeProcLink("dorvu", link, LinkEncoding{});
    if (!link_ || link_->GetProcLinkPar().destination->GetNrInks() != what_.inks) return -1;
  }
  return InitLinearization(cycleLog);
}

int TProcRefinement::InitLinearization(std::string_view cycleLog) {
  if (cycleLog_.empty()) cycleLog_ = cycleLog;
  return 0;
}

int TProcRefinement::SetProfile(std::string_view process) {
  const auto processes = GetLibrary()->GetProcFac();
  const auto found = processes ? processes->MakeProc(process) : nullptr;
  if (!found || StandardizeInkSetNumber(found->GetInkSet(true)) != StandardizeInkSetNumber(what_.inkSet))
    return -1;
  SetProcess(found);
  return 0;
}

void TProcRefinement::SetProcess(std::shared_ptr<TProc> process) {
  process_ = std::move(process);
  corrector_ = nullptr;
}

// Made when the first colour needs it: images are converted without the process.
const PairCorrector* TProcRefinement::GetCorrector() {
  const bool fits = process_ && process_->GetNrInks() == what_.inks;
  if (!corrector_ && fits)
    corrector_ = PairCorrector::Make({.process = process_, .isRelative = isRelative_, .rules = GetRules()});
  return corrector_.get();
}

// A press may have the inks of its set in another order.
std::vector<TQor::InkSetInk> TProcRefinement::GetInks() const {
  const std::vector<TQor::InkSetInk> ofSet = GetInkSetInksInInkSet(what_.inkSet);
  if (!process_) return ofSet;
  std::vector<TQor::InkSetInk> inks;
  for (const TQor::InkSetInk ink : GetStandardInks(*process_))
    if (const auto found = std::ranges::find(ofSet, StandardizeInkSetInk(ink), StandardizeInkSetInk);
        found != ofSet.end())
      inks.push_back(*found);
  return std::ranges::is_permutation(inks, ofSet) ? inks : ofSet;
}

RefinementRules TProcRefinement::GetRules() const {
  constexpr double kTolerance = 0.5;
  RefinementRules rules{.difference = difference_, .tolerance = kTolerance, .rounding = Rounding::nearest};
  if (process_) rules.cmyk = process_->GetCmykInks();
  return rules;
}

// ---- for hosts that convert with the refinement itself ----

int TProcRefinement::InitConvert(int zero, int full) {
  converter_ = GetConverter(zero, full);
  linearizer_ =
      curves_.empty() ? nullptr : MakeCurveConverter(MakeImageCurves(zero, full, ToneCurves::applied));
  return converter_ && converter_->Prepare() ? 0 : -1;
}

int TProcRefinement::Convert(const LinkPixels& pixels) const {
  return converter_ ? ConvertPixels(*converter_, pixels) : -1;
}

int TProcRefinement::Linearize(const LinkPixels& pixels) const {
  if (linearizer_) return ConvertPixels(*linearizer_, pixels);
  if (!curves_.empty()) return -1;
  for (std::size_t ink = 0; ink < pixels.in.size(); ++ink)
    for (std::size_t i = 0; i < pixels.count; ++i) {
      const auto pixel = static_cast<std::ptrdiff_t>(i);
      pixels.out[ink][pixel * pixels.outStep] = pixels.in[ink][pixel * pixels.inStep];
    }
  return 0;
}

void TProcRefinement::EndConvert() { converter_ = nullptr; }
