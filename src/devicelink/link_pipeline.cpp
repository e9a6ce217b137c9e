/*
 * Prepares a device link once and then hands out functions that convert colours through it. The
 * stages are built in a fixed order, and conversions over the half-made stages already help to
 * make later ones. Begin then finds ahead of time what would otherwise be found at first use. A
 * function handed out owns a Conversion with its own working memory but refers to the shared
 * stages, so it needs the pipeline alive and belongs to one thread. Device values are 0 for full
 * ink and 1 for none; amounts run the other way.
 */
#include "devicelink/link_pipeline.h"

#include <algorithm>
#include <utility>

#include "devicelink/limits/coverage_limit.h"
#include "devicelink/link_conversion.h"
#include "devicelink/tproc_link_entry.h"
#include "ink/tprocunified.h"
#include "library/tconfig.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"

using TQor::BlackGeneration;

namespace {

// Puts null where the link has none, where the library lacks it, and for one that was made for other inks.
// False for a damaged one.
bool TakeRefinement(const TProcLinkPar& par, std::shared_ptr<const TProcLinkRefinement>& taken) {
  const auto stored = par.GetLibrary()->GetProcLinkRefinementFactory();
  if (!stored || par.refinement.empty()) return true;
  // A refinement that the library lacks is told to the user and the link goes on without it; it
  // doesn't count as a failure.
  if (stored->Find(par.refinement).empty()) {
    TellLack(par.name, "device-link refinement", par.refinement);
    return true;
  }
  const auto refinement = stored->Load(par.refinement);
  if (!refinement) return false;
  std::string others;
  // The inks may stand in another order than those of the destination, so what is kept is a
  // reordered copy. When that can't be had, `others` serves the message and the link stays
  // unrefined.
  if (auto ordered = refinement->OrderedFor(*par.destination, others))
    taken = std::make_shared<const TProcLinkRefinement>(*std::move(ordered));
  else
    error_mess_fl(TellUnfitRefinement(par.refinement, others));
  return true;
}

}  // namespace

LinkPipeline::LinkPipeline(std::unique_ptr<const Stages> stages) : stages_(std::move(stages)) {}
// Defined here because Stages is still an incomplete type in the header of the pipeline, and
// destroying it needs the full one.
LinkPipeline::~LinkPipeline() = default;

// Null when either the making or the beginning fails, so a caller gets a pipeline whose lazily
// found values are there before threads share it.
std::shared_ptr<const LinkPipeline> LinkPipeline::Make(const TProcLinkPar& par) {
  auto made = MakeForKnown(par);
  return made && made->Begin() ? std::move(made) : nullptr;
}

// Leaves Begin to the caller unless there are clean colours. `base` may be null; it merely lends
// its classic black, and that of its own first four goes to the nested pipeline.
std::shared_ptr<const LinkPipeline> LinkPipeline::MakeForKnown(
    const TProcLinkPar& par, const std::shared_ptr<const LinkPipeline>& base) {
  auto stages = std::make_unique<Stages>();
  stages->processes = LinkProcesses::Make(par);
  if (!stages->processes) return nullptr;
  if (par.PrefersFirstFour()) {
    // The nested link does without clean colours and refinement. Without clean colours it isn't
    // begun here either: BeginStages of the outer link does that.
    TProcLinkPar ofFour = par;
    ofFour.firstFourOnly = true;
    ofFour.cleanColors = {};
    ofFour.refinement.clear();
    stages->firstFour = MakeForKnown(ofFour, base ? base->stages_->firstFour : nullptr);
    if (!stages->firstFour) return nullptr;
  }
  // It is the cell that is shared, not a finished value: whichever link asks first makes the black
  // for both. This comes before MakeStages, whose conversions read the same stages.
  if (base && base->GetProcesses().FindsSameInksAs(*stages->processes))
    stages->classicBlack = base->stages_->classicBlack;
  if (!MakeStages(*stages)) return nullptr;
  // The cleaner prints samples through the finished stages, so these have to be begun first.
  // Without clean colours that can wait for Begin.
  if (!par.cleanColors.IsEmpty() && !BeginStages(*stages)) return nullptr;
  if (!MakeCleaner(*stages)) return nullptr;
  return std::shared_ptr<const LinkPipeline>(new LinkPipeline(std::move(stages)));
}

bool LinkPipeline::Begin() const { return BeginStages(*stages_); }

bool LinkPipeline::BeginStages(const Stages& stages) {
  // Threads that convert find the inks of both known. Whoever waits for them may hold the library, which
  // reads the names of inks anew after a change.
  for (const auto& proc : {stages.GetPar().source, stages.GetPar().destination}) proc->GetCmykInks();
  if (stages.firstFour && !stages.firstFour->Begin()) return false;
  // The result is dropped on purpose: the call is there to have it made now. Null isn't a failure
  // here, and GetK copes with it.
  stages.GetClassicBlack();
  if (stages.smoothBlack) stages.smoothBlack->GetBlackOfDarkest();
  // The conversion is temporary, but the paper it finds stays in the stages. No paper means that
  // the destination failed, and so does the beginning.
  return !stages.keepsPaper || Conversion(stages).GetPaper();
}

// Each stage relies on those before it.
bool LinkPipeline::MakeStages(Stages& stages) {
  const LinkProcesses& processes = *stages.processes;
  const TProcLinkPar& par = processes.GetPar();
  stages.mainChannels = TProcUnified::FindMainChannels(*par.source);
  // For such a destination just the main channels are set. Both blacks stay -1 and the optional
  // stages empty, which the rest of the code takes as absent.
  if (par.destination->IsPseudoProc()) return true;
  stages.ofProfile = {
      .map = &processes.GetMap(), .prefersProfileTable = par.useB2A, .limits = par.GetInkLimits()};
  stages.profile = dynamic_cast<TProcICCDev*>(par.destination.get());
  // From here on a profile that isn't null means that its own table finds the inks, not merely
  // that the destination is an ICC process.
  if (stages.profile && !stages.profile->UsesProfileB2A(stages.ofProfile)) stages.profile = nullptr;
  stages.sourceBlack = par.source->GetKInk();
  stages.black = par.destination->GetKInk();
  // With inks 0, 1, 2 and 3, black being 3 and ink 1 not allowed to print, this gives {0, 2}. So
  // there may be fewer than three colours.
  for (const int ink : par.destination->GetCmykInks())
    if (ink != stages.black && ink < par.destination->GetNrInks() && par.MayPrint(ink) &&
        stages.colours.size() < 3)
      stages.colours.push_back(ink);
  if (const auto* const unified = dynamic_cast<const TProcUnified*>(par.source.get()))
    stages.opaqueInks = unified->GetOpaqueSpotInks();
  stages.passesBlack = par.blackMap == BlackGeneration::Black;
  stages.blackAlone = par.GetBlackAlone();
  if (auto limit = MakeCoverageLimit(processes)) stages.limit.emplace(*std::move(limit));
  // The number of the setting becomes the enumerator directly: 0 is none, 1 unprintable, 2
  // printable. The order in Marked must therefore stay as it is.
  if (par.destination->IsPrintProc())
    stages.marked = Stages::Marked{GetSetting(*par.GetLibrary(), Settings::kVisualizeGamut)};
  if (!TakeRefinement(par, stages.refinement)) return false;
  // Refining could bring other inks into black that is to stay alone. This cleaner works on what
  // is printed already, hence the destination is its source as well.
  if (stages.refinement && stages.blackAlone == BlackAlone::kept) {
    const LinkSample refine = [&](std::span<const double> printed, std::span<double> refined, double*) {
      std::ranges::copy(printed, refined.begin());
      stages.refinement->Apply(refined);
      return 0;
    };
    TProcLinkPar ofPress = par;
    ofPress.source = par.destination;
    ofPress.cleanColors = {};
    // As many as there are inks means no limit: four full inks add up to 4.
    stages.refinedBlack =
        ColorCleaner::Make(ofPress, {.print = PrintBySample(
                                         ofPress, [&] { return refine; }, false),
                                     .mostInk = static_cast<double>(par.destination->GetNrInks()),
                                     .solids = ColorCleaner::Solids::kept,
                                     .hasCleanBlack = true});
    if (!stages.refinedBlack) return false;
  }
  stages.inkSaver = NewSmoothBlackGCR(par);
  stages.isPrinted = stages.inkSaver && par.source == par.destination && par.HasFewInks();
  // Nothing below is made for a link that merely saves ink: no smooth black, compensation, pure
  // black or kept paper.
  if (stages.isPrinted) return true;
  if (!stages.inkSaver) stages.smoothBlack = NewSmoothBlack(par);

  // FindDarkest runs while the compensation is still empty, so it tells the darkest grey of the
  // press uncompensated. The two stages that follow take a pointer to the result, so it has to be
  // complete before them.
  if (processes.IsRelative() && par.UsesBlackPointCompensation()) {
    const auto ofSource = FindDarkestOfSource(par, par.intent);
    const auto darkest = Conversion(stages).FindDarkest();
    if (!ofSource || !darkest) return false;
    stages.compensation.emplace(*ofSource, *darkest);
  }
  if (TSpotColorToBlackConverter::IsNeeded(processes)) {
    stages.spotBlack =
        TSpotColorToBlackConverter::Make(processes, stages.compensation ? &*stages.compensation : nullptr);
    if (!stages.spotBlack) return false;
  }
  if (stages.passesBlack || stages.blackAlone == BlackAlone::kept) {
    stages.pureBlack =
        PureBlack::Make(processes, stages.passesBlack ? PureBlack::Solid::matched : PureBlack::Solid::kept,
                        stages.compensation ? &*stages.compensation : nullptr);
    if (!stages.pureBlack) return false;
  }
  // Set after FindDarkest has run, and before the conversions below, which thus work with the
  // paper kept.
  stages.keepsPaper = processes.IsRelative();
  // In the other cases the defaults stay: no ground under black, and the usual tint beside it.
  if (stages.blackAlone == BlackAlone::kept && !IsAppearanceMatch(par.intent) &&
      !Conversion(stages).FindGroundUnderBlack(stages.groundUnderBlack, stages.tintBesideBlack))
    return false;
  return stages.blackAlone == BlackAlone::asAny ||
         Conversion(stages).FindWaysToBlackAlone(stages.towardsBlackAlone, stages.coloursTowardsBlackAlone);
}

bool LinkPipeline::MakeCleaner(Stages& stages) {
  const TProcLinkPar& par = stages.GetPar();
  // Each call gives a function with a conversion of its own, as its memory can't be shared by
  // threads. It uses Print, which leaves out clean colours and limit: the cleaner is still being
  // made, and the limit reaches it as `most`.
  const auto makeSample = [&stages] {
    return [conversion = std::make_shared<Conversion>(stages)](std::span<const double> source,
                                                               std::span<double> destination, double*) {
      return conversion->Print(source, destination) ? 0 : -1;
    };
  };
  const double most = stages.limit ? stages.limit->GetMost() : par.destination->GetNrInks();
  auto cleaner = ColorCleaner::Make(
      par, {.print = PrintBySample(par, makeSample, true),
            .mostInk = most,
            .solids = par.KeepsLabs() ? ColorCleaner::Solids::kept : ColorCleaner::Solids::matched});
  if (!cleaner) return false;
  // An empty cleaner tells HasCleanColours and IsNearClean that there are none; a null one above
  // was a failure.
  if (cleaner->HasCleanColours()) stages.cleaner = std::move(cleaner);
  return true;
}

const LinkProcesses& LinkPipeline::GetProcesses() const { return *stages_->processes; }

LinkSample LinkPipeline::MakeSample(For use) const { return MakeSampleInOrder(use).convert; }

// Both functions share one conversion, so that colours announced to the second are found together
// for the first. Copies share it too and mustn't run in several threads at once.
LinkPipeline::SampleInOrder LinkPipeline::MakeSampleInOrder(For use) const {
  const auto conversion = std::make_shared<Conversion>(*stages_);
  const auto convert = [conversion, use](std::span<const double> source, std::span<double> destination,
                                         double* quality) {
    std::array<double, 3> lab;
    // The quality is measured before solids are changed or marks set, so these don't count as
    // misses. Where it isn't asked for, finding the Lab is spared.
    if (!conversion->Convert(source, destination) ||
        (quality &&
         !(conversion->FindLab(source, lab) && conversion->FindMissed(lab, destination, *quality))))
      return -1;
    // Turned round so that more is better: a colour missed by 2.5 gets -2.5.
    if (quality) *quality = -*quality;
    const bool isDone = use == For::singleColours ? conversion->ChangeSolids(source, destination)
                                                  : conversion->MarkSource(source, destination);
    return isDone ? 0 : -1;
  };
  return {convert, [conversion](std::span<const double> colours) { conversion->Expect(colours); }};
}

LinkPipeline::SampleWithBlack LinkPipeline::MakeSampleWithBlack() const {
  return [conversion = std::make_shared<Conversion>(*stages_)](std::span<const double> source, double black,
                                                               std::span<double> destination) {
    return conversion->ConvertWithBlack(source, black, destination);
  };
}

bool LinkPipeline::HasCleanColours() const { return stages_->cleaner.has_value(); }

bool LinkPipeline::IsNearClean(std::span<float> amounts) const {
  if (!stages_->cleaner) return false;
  // Black that passes by itself mustn't decide whether the other inks are near a clean colour.
  // This overwrites the amounts of the caller.
  for (std::size_t ink = 0; stages_->passesBlack && ink < amounts.size(); ++ink)
    if (stages_->mainChannels[ink] == stages_->sourceBlack) amounts[ink] = 0;
  return stages_->cleaner->IsNearClean(amounts);
}

LinkPipeline::ColourSample LinkPipeline::MakeColourSample() const {
  return [conversion = std::make_shared<Conversion>(*stages_)](std::span<const double> source, ColorOut lab) {
    return conversion->FindColour(source, lab);
  };
}

LinkPipeline::ShownSample LinkPipeline::MakeShownSample() const {
  return [conversion = std::make_shared<Conversion>(*stages_)](ColorIn shown, std::optional<double> black,
                                                               std::span<double> destination) {
    return conversion->ConvertShown(shown, black, destination);
  };
}

bool LinkPipeline::IsToldByLabAndBlack() const {
  return !stages_->GetPar().destination->IsPseudoProc() && !stages_->isPrinted;
}

bool LinkPipeline::HasBlackAlone() const { return stages_->blackAlone != BlackAlone::asAny; }

// Where black passes by itself, the Labs are those of the colours without it. The number of values
// must be a multiple of the inks of the source: eight values of four inks are two colours.
bool LinkPipeline::ShowSource(std::span<const double> device, std::span<double> labs) const {
  if (!stages_->passesBlack) return stages_->processes->ShowSource(device, labs);
  std::vector<double> colours(device.begin(), device.end());
  for (std::span<double> rest = colours; !rest.empty(); rest = rest.subspan(stages_->mainChannels.size()))
    stages_->RemoveBlack(rest.first(stages_->mainChannels.size()));
  return stages_->processes->ShowSource(colours, labs);
}

bool LinkPipeline::NeedsLeastBlack() const { return stages_->spotBlack && stages_->FollowsBlack(); }

LinkPipeline::LeastBlackSample LinkPipeline::MakeLeastBlackSample() const {
  return [conversion = std::make_shared<Conversion>(*stages_)](ColorIn shown) {
    return conversion->FindLeastBlack(shown);
  };
}

// A null plane stands for an ink that isn't used. `black` receives device values, but on the
// slowest way it is also read, so the caller has to fill it beforehand.
void LinkPipeline::FindBlack(std::span<const float* const> amounts, std::span<float> black) const {
  const bool isApart = stages_->passesBlack || stages_->blackAlone == BlackAlone::replaced;
  if (!isApart && !stages_->FollowsBlack()) {
    std::ranges::fill(black, 1.0F);
    return;
  }
  // The quick way: the amount of black alone decides, so no colour is looked up. An amount of 0.3
  // becomes 0.7. Opaque inks rule this out, as they may hide black.
  if (!isApart && stages_->KeepsAmountOfBlack() && stages_->opaqueInks.empty()) {
    if (stages_->spotBlack) return stages_->spotBlack->PredictBlack(amounts, black);
    const float* const own = amounts[stages_->sourceBlack];
    for (std::size_t i = 0; i < black.size(); ++i) black[i] = own ? 1 - own[i] : 1;
    return;
  }
  const Conversion conversion(*stages_);
  std::vector<double> source(amounts.size());
  for (std::size_t i = 0; i < black.size(); ++i) {
    for (std::size_t ink = 0; ink < source.size(); ++ink)
      source[ink] = amounts[ink] ? 1 - static_cast<double>(amounts[ink][i]) : 1;
    // What stands in `black` goes in as the least black for this pixel and is then replaced by the
    // answer.
    black[i] = static_cast<float>(conversion.FindBlackOfSource(source, black[i]));
  }
}

// Nothing when the destination has no black channel; 1, which is no black, when it has one but no
// classic black could be made.
std::optional<double> LinkPipeline::GetK(ColorIn lab) const {
  if (stages_->black < 0) return std::nullopt;
  const ClassicBlack* const black = stages_->GetClassicBlack();
  return black ? black->BlackOf(lab) : 1;
}
