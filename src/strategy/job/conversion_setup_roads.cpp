/*
 * Fills job_ with the links, solids, curves, refinements and ink limit that the inputs call for,
 * depending on the road each was given before. The steps share inputs_, output_, job_ and
 * processLink_, so order matters: the process link comes before the refinements that read its
 * settings, solids come before the input curves that take over each input's curve, and the limit
 * looks at what the other steps have put into the job. Steps that return false end the job, while
 * a missing refinement mostly leads to a warning and a job without it.
 */
#include <algorithm>
#include <iterator>
#include <ranges>

#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/limits/clean_refinement.h"
#include "devicelink/limits/ink_reduction.h"
#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/tproc_link_refinement.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "refinement/tprocrefinement.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/job/link_settings.h"

// What each road needs.

// ---- as they are ----

void ConversionSetup::AddOwnInks() {
  // An input's ink is looked up among the inks of the press, and its position there becomes the
  // output channel. An ink that the press doesn't have is passed over without an error.
  const auto inks = destination_->GetInkInfo();
  for (const Input& input : inputs_) {
    const auto own = std::ranges::find(inks, input.info);
    if (input.road == Road::ownInk && own != inks.end())
      job_->directInks.push_back({NumberOf(input), static_cast<int>(own - inks.begin())});
  }
}

void ConversionSetup::AddExtraInks() {
  const auto& inks = output_.extraInks;
  for (const Input& input : inputs_) {
    if (input.road != Road::extraChannel) continue;
    // Extra channels are numbered after those of the press: with 4 inks in the destination, the
    // second entry of extraInks gets channel 4 + 1 = 5, counted from 0.
    const auto channel = std::ranges::find(inks, input.info) - inks.begin();
    job_->extraInks.push_back({.input = NumberOf(input),
                               .opacity = input.info == kWhiteInk ? 0 : input.opacity,
                               .channels = {destination_->GetNrInks() + static_cast<int>(channel)}});
  }
}

// ---- process inks ----

Conversion::LinkInputs ConversionSetup::GetInputsOfProcess() const {
  // One list for each ink of the source, with the numbers of the inputs that feed it. Several
  // inputs may share a process ink, and a list stays empty where the job lacks that ink.
  Conversion::LinkInputs inputs(source_->GetNrInks());
  for (const Input& input : inputs_)
    if (!input.IsSpot() && input.road == Road::link) inputs[input.processInk].push_back(NumberOf(input));
  return inputs;
}

bool ConversionSetup::AddProcessLink() {
  Conversion::LinkInputs inputs = GetInputsOfProcess();
  const bool hasInks = !std::ranges::all_of(inputs, &std::vector<int>::empty);
  // The paper of the source is printed with the process inks, also where a job has none.
  const bool isUsed = !isUnified_ && (hasInks || intent_ == TQor::RenderingIntent::Absolute);
  // A link may be needed without printing process inks itself, as in a unified job. It is then
  // made without tables and not entered in job_->process, but processLink_ still holds it for the
  // later steps.
  if (!needsLink_ && !isUsed) return true;
  processLink_ = converter_.MakeProcLink(
      {.makesTables = request_.makesTables && isUsed, .inkMask = inkMask_, .progress = request_.progress});
  if (!processLink_) return false;
  WarnOfOtherInks(processLink_->GetProcLinkPar().refinement);
  if (isUsed) job_->process = {.link = processLink_, .inputs = std::move(inputs)};
  // Only the absolute intent prints the colour of the source's paper, so printsPaper_ is left
  // alone for the others.
  if (intent_ != TQor::RenderingIntent::Absolute) return true;
  const auto paper = PrintPaper(*processLink_, request_.GetUse());
  if (paper.empty()) return Fail("Error generating background separation");
  // The paper counts as printed if at least one ink of its separation isn't 0: for 0, 0, 12, 0 the
  // count of zeros is 3, less than 4.
  printsPaper_ = std::ranges::count(paper, 0) < std::ssize(paper);
  return true;
}

bool ConversionSetup::AddRefinement() {
  std::string name = settings_.linkRefinement;
  // A link for process inks can refine what it prints. One that they share with spot inks doesn't.
  const auto named = isUnified_ ? converter_.FindNamedLink() : nullptr;
  // The name in the settings goes first. The one of the named link is asked for only where the
  // settings give none.
  if (named && name.empty()) name = named->GetProcLinkPar().refinement;
  // Without the process part there is nothing to refine, unless spot colours are refined as well.
  if (!needsLink_ || name.empty() || (!settings_.refinesSpotColors && !job_->process)) return true;
  // The process link was already made with this refinement, and a second pass would apply it
  // twice.
  if (!isUnified_ && EqualsCi(processLink_->GetProcLinkPar().refinement, name)) return true;
  const auto link = MakeRefinementLink(name);
  // A refinement that can't be loaded leaves the job unrefined, but one that loads and yields no
  // usable converter fails the job.
  if (!link) return true;
  auto converter = WithCleanColours(link->GetConverter());
  if (!converter) return Fail("Unable to load the refinement of device links");
  (settings_.refinesSpotColors ? job_->outputRefinement : job_->process->refinement) = std::move(converter);
  return true;
}

// Looks for what the settings name before work begins. An unknown light, substrate or black preset
// fails the job, while values still waited for and refinements that aren't found only give
// warnings.
bool ConversionSetup::HasResources() {
  const auto library = converter_.GetLibrary();
  const auto fail = [this](const std::string& what) { return Fail("The library lacks " + what); };
  const std::string& light = settings_.illuminant;
  if (!light.empty() && !library->GetIlluminant(light)) return fail("the light " + light);
  const TQor::InkInfo& substrate = settings_.substrate;
  if (!substrate.IsEmpty() && !converter_.GetSubstrateWfc())
    return fail("the substrate " + substrate.GetInkName() + " of the ink book " + substrate.GetBookName());
  // A preset without a name passes here, as there is nothing to look up.
  for (const auto& set : {settings_.process.gcr, settings_.special.gcr})
    if (set->GetKind() == TProcLinkGCRPar::Kind::Preset && !set->GetName().empty() &&
        !library->GetBlackGenerationPresetFac()->Find(set->GetName()))
      return fail("the black-generation preset " + set->GetName());
  std::vector<AdvOptItem> items;
  for (const Input& input : inputs_)
    if (input.item) items.push_back(*input.item);
  if (const std::string waiting = converter_.TellWaitingValues(items); !waiting.empty())
    converter_.Warn("TColTransf::InitConvert : " + waiting);
  if (!needsLink_) return true;
  const auto refinements = library->GetProcLinkRefinementFactory();
  // Not found and not loadable are told apart: the first is a warning, the second ends the job.
  for (const std::string& refinement : converter_.ListLinkRefinements()) {
    if (refinements->Find(refinement).empty())
      converter_.Warn("TColTransf::InitConvert : " + TellMissingRefinement(refinement));
    else if (!refinements->Load(refinement))
      return Fail("The device-link refinement " + refinement + " is damaged");
  }
  WarnOfOtherInks(settings_.linkRefinement);
  return true;
}

void ConversionSetup::WarnOfOtherInks(const std::string& refinement) {
  const auto refinements = converter_.GetLibrary()->GetProcLinkRefinementFactory();
  const auto stored = refinement.empty() ? nullptr : refinements->Load(refinement);
  std::string others;
  // OrderedFor also fills `others`, which the warning then names. A refinement that is unnamed or
  // doesn't load gives no warning here.
  if (stored && !stored->OrderedFor(*destination_, others))
    converter_.Warn("TColTransf::InitConvert : " + TellUnfitRefinement(refinement, others) + ".");
}

// From the destination to itself. Null for a refinement that the library lacks, or that is for other inks.
std::shared_ptr<TProcLink> ConversionSetup::MakeRefinementLink(const std::string& name) {
  const auto library = converter_.GetLibrary();
  const std::string digest = DigestOfRefinement(*library, name);
  // The link kept in spots_ serves again only if name, digest and destination all agree. Otherwise
  // a new one takes its place, and a failed load leaves the kept one as it was.
  if (const auto& known = spots_->refinement) {
    const TProcLinkPar& par = known->GetProcLinkPar();
    if (par.refinement == name && par.refinementDigest == digest && par.destination == destination_)
      return known;
  }
  const auto refinement = library->GetProcLinkRefinementFactory()->Load(name);
  if (!refinement) return nullptr;
  auto par = MakeLinkPar(converter_, choices_.process, {});
  par.refinement = name;
  // The leading :: calls the free function of the same name; without it the call would look for
  // this method.
  return spots_->refinement = ::MakeRefinementLink(*refinement, settings_.linkProduct, destination_, par);
}

// ---- solids ----

bool ConversionSetup::AddSolids() {
  for (Input& input : inputs_) {
    if (!input.solid) continue;
    auto solid = FindOpaqueSolid(converter_, *input.solid, output_, inkMask_);
    if (!solid) return false;
    // The curve gets a copy first, because the next line moves the solid into the job.
    // AddInputCurves later takes the curve from the input.
    input.curve.opaqueSolid = *solid;
    job_->opaqueInks.push_back({.input = NumberOf(input), .solid = std::move(*solid)});
  }
  return true;
}

// ---- the most ink ----

bool ConversionSetup::AddLimit() {
  // Adds a reduction of ink only where something could exceed the limit. It reads spots, solids,
  // refinements, output curves and press from job_, so these have to be set before.
  const auto par = converter_.GetLimitsOfJobs(inkMask_);
  if (!par) return Fail("Error creating device linkfor spot color conversion");
  // Pages for this very press pass as they are, unless the host wants less ink.
  const bool passes = !needsLink_ && !job_->spots && job_->opaqueInks.empty();
  if (passes && settings_.maxCoverage <= 0) return true;
  const MostInk most = par->GetMostInk();
  const int solids = 255 * destination_->GetNrInks(), mostInk = most.GetBytes();
  // A total of 0 stands for no limit, and black of 1 or more for none on black. With neither,
  // there is nothing to reduce.
  if (mostInk == 0 && most.black >= 1) return true;
  // One link that was made with it keeps it by itself.
  const bool isOneLink = job_->process && job_->directInks.empty() && !job_->spots &&
                         job_->opaqueInks.empty() && !job_->process->refinement && !job_->outputRefinement &&
                         job_->outputCurves.empty() && !job_->press;
  // Only the total is compared. A single link made with another total still gets the reduction.
  if (isOneLink && job_->process->link->GetProcLinkPar().GetMostInk().GetBytes() == mostInk) return true;
  // Where only black is limited, the total becomes all solids, 255 * 4 = 1020 for four inks, which
  // those inks can't exceed. Black is -1 if it has no limit or the press has no CMYK black. Its
  // limit is cut to a whole byte: 0.9 gives 229.5, thus 229.
  job_->limit = {.reduction = std::make_shared<const InkReduction>(*par),
                 .mostInk = mostInk > 0 ? mostInk : solids,
                 .black = most.black < 1 && destination_->HasCmykBlack() ? destination_->GetKInk() : -1,
                 .mostBlack = static_cast<int>(255 * most.black),
                 .inksOverLink = FindInksOverLink(),
                 .mostBlackUnder = {},
                 .doubleStrikes = {}};
  // A table by byte, so that the limit needn't be worked out for each pixel: entry 51 holds the
  // most black beside an ink amount of 51 / 255 = 0.2.
  for (int ink = 0; ink < 256; ++ink)
    job_->limit->mostBlackUnder[ink] = static_cast<std::uint8_t>(255 * most.GetBlackBeside(ink / 255.0));
  // Negative entries stand for no channel and are left out.
  for (const int channel : output_.doubleStrikes)
    if (channel >= 0) job_->limit->doubleStrikes.push_back(channel);
  return true;
}

std::vector<int> ConversionSetup::FindInksOverLink() const {
  std::vector<int> inputs;
  for (const auto& ink : job_->directInks) inputs.push_back(ink.input);
  // Solids count only if they print with inks of the press. With four of these, a solid of 0, 0,
  // 0, 0, 100 prints on an extra channel alone and isn't listed.
  for (const auto& ink : job_->opaqueInks)
    if (std::ranges::any_of(ink.solid | std::views::take(job_->destinationInks),
                            [](double percent) { return percent > 0; }))
      inputs.push_back(ink.input);
  if (job_->spots)
    for (const auto& ink : job_->spots->inputs) std::ranges::copy(ink, std::back_inserter(inputs));
  return inputs;
}

// ---- curves ----

bool ConversionSetup::AddInputCurves() {
  std::vector<CurveInput> inks;
  for (Input& input : inputs_) {
    input.curve.mapped = input.ink;
    // Where source and destination are the same, no bump is set.
    if (source_ != destination_) {
      const auto [cutoff, lightest] = source_->GetBump(input.info);
      input.curve.bump = {cutoff, lightest};
    }
    // Curves are moved out of the inputs, so this can run only once for a setup. They keep the
    // order of inputs_, since job_->inputCurves is indexed by the number of the input.
    inks.push_back(std::move(input.curve));
  }
  auto curves = MakeInputCurves(converter_, inks);
  if (!curves) return false;
  job_->inputCurves = std::move(*curves);
  return true;
}

bool ConversionSetup::AddOutputCurves() {
  std::vector<TQor::InkInfo> channels = destination_->GetInkInfo();
  // Further inks go behind those of the press, so the press inks keep their numbers in the list of
  // channels.
  std::ranges::copy(output_.GetFurtherInks(channels), std::back_inserter(channels));
  auto curves = MakeOutputCurves(converter_, channels);
  if (!curves) return false;
  job_->outputCurves = std::move(*curves);
  return true;
}

// ---- the refinement of the press ----

void ConversionSetup::AddPress() {
  // The refinement of the press is optional: where it can't be used, a warning tells why and
  // job_->press stays unset.
  const std::string& name = request_.refinement;
  if (name.empty() || EqualsCi(name, "None")) return;
  const auto refinement = TProcRefinement::Load(converter_.GetLibrary(), name);
  const std::string others = refinement ? refinement->SetPress(destination_) : std::string();
  std::vector<int> barred = FindBarredInks();
  auto converter =
      refinement && others.empty()
          ? WithCleanColours(refinement->GetConverter(0, 255, TProcRefinement::ToneCurves::applied, barred))
          : nullptr;
  if (!converter) {
    constexpr int kWarningLevel = 6;
    // A failed load is asked for first, because `others` is empty then, too.
    const std::string reason = !refinement      ? "failed to load the refinement file."
                               : others.empty() ? "its colours don't tell those between them."
                                                : "it is for other inks: " + others + ".";
    converter_.Warn("TColTransf::InitConvert : Profile refinement ignored - " + reason, kWarningLevel);
    return;
  }
  if (const std::string other = refinement->TellOtherState(); !other.empty())
    converter_.Warn("TColTransf::InitConvert : " + other);
  // The converter was made with the same barred inks, which are moved into the job only now that
  // nothing else here reads them.
  job_->press = {.refinement = std::move(converter), .barred = std::move(barred)};
}

std::shared_ptr<const LinkConverter> ConversionSetup::WithCleanColours(
    std::shared_ptr<const LinkConverter> refinement) const {
  const auto par = converter_.GetLinkWithinDestination(choices_.process, inkMask_);
  // Null tells the callers that the refinement can't be used: AddRefinement fails the job on it,
  // AddPress goes on without.
  if (!par || !refinement || !refinement->Prepare()) return nullptr;
  // How black alone is treated follows the process link where the job needs one, so processLink_
  // must be made by then. Without a link, the chosen black generation decides.
  const BlackAlone black = needsLink_ ? processLink_->GetProcLinkPar().GetBlackAlone()
                           : choices_.process.blackGeneration == TQor::BlackGeneration::SamePure
                               ? BlackAlone::kept
                               : BlackAlone::asAny;
  return KeepCleanColours(std::move(refinement), *par, black);
}

// An ink is barred if neither the process nor the special settings may print it and no input
// prints it directly. If either link is null, no ink is barred.
std::vector<int> ConversionSetup::FindBarredInks() const {
  const auto ofProcess = converter_.GetLinkWithinDestination(choices_.process, inkMask_),
             ofSpots = converter_.GetLinkWithinDestination(choices_.special, inkMask_);
  const auto inks = destination_->GetInkInfo();
  std::vector<int> barred;
  for (int ink = 0; ink < std::ssize(inks); ++ink) {
    const bool isFree = !ofProcess || !ofSpots || ofProcess->MayPrint(ink) || ofSpots->MayPrint(ink);
    const auto isOwnInk = [&](const Input& input) {
      return input.road == Road::ownInk && input.info == inks[ink];
    };
    if (!isFree && std::ranges::none_of(inputs_, isOwnInk)) barred.push_back(ink);
  }
  return barred;
}

// ---- what the links convert with ----

bool ConversionSetup::MakeTables(TProcLink& link) {
  // Where the host asks for no tables, this counts as success. A stop by the host and a real
  // failure both return false, with different messages.
  const LinkTables made = request_.makesTables ? MakeLinkTables(link, request_.progress) : LinkTables::made;
  return made == LinkTables::made ||
         Fail(made == LinkTables::stopped ? kStoppedByHost : "Acceleration of partproclink 0 goes wrong");
}

bool ConversionSetup::HoldConverters() {
  const auto hold = [this](auto& road) {
    // Stores the converter beside its link and tells whether there is one. Process and spots have
    // different types, hence the auto parameter; if the first fails, the second isn't tried.
    return (road.converter = road.link->GetConverter(request_.GetUse())) != nullptr;
  };
  if ((job_->process && !hold(*job_->process)) || (job_->spots && !hold(*job_->spots)))
    return Fail("Error creating the tables of a device link");
  return true;
}
