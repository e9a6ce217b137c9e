/*
 * Decides for each ink of a request how it reaches the output, and builds the job from that. Make
 * drives it all: processes and inks are loaded into members, each ink starts with the road that
 * the output space gives it, spot inks may move from the link to a solid, and later steps read
 * these roads. The order therefore matters, and a step that answers false ends the attempt with
 * null. A whole job that has layers is handed to MakeWithLayers instead of being finished here.
 */
#include "strategy/job/conversion_setup.h"

#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/percents.h"
#include "strategy/tcoltransf_fac.h"

// Which inks of a job take part, and which road each of them takes.

using Option = TQor::ColTransfInkOption;
using By = OpaqueInkSource::By;

std::unique_ptr<Conversion> ConversionSetup::Make() {
  // Read before loading, so that a change of the library in the meantime leaves the spot inks with
  // the older number.
  const int changeNumber = converter_.GetLibrary()->GetChangeNumber();
  if (!LoadProcesses() || !LoadInks()) return nullptr;
  if (pixels_ == Pixels::all && !HasResources()) return nullptr;
  spots_ = converter_.GetSpotInks(changeNumber);
  // An output step of 0 becomes the number of channels: six channels give a step of 6, as for
  // samples that lie pixel by pixel.
  job_ = std::make_unique<Conversion>(
      Conversion{.encoding = request_.encoding,
                 .inStep = request_.inStep,
                 .outStep = request_.outStep != 0 ? request_.outStep : output_.GetNrChannels(),
                 .inputs = static_cast<int>(inputs_.size()),
                 .destinationInks = destination_->GetNrInks(),
                 .channels = output_.GetNrChannels(),
                 .fixedCount = request_.fixedCount,
                 .finish = request_.finish});
  if (!AddProcessLink()) return nullptr;
  const std::vector<int> layers = FindLayers();
  if (pixels_ == Pixels::all && !layers.empty()) return MakeWithLayers(layers);
  // Without a road, the inks of layers are passed over by what follows, such as ChooseSolid and
  // KnockOut.
  if (pixels_ == Pixels::withoutLayers)
    for (const int ink : layers) inputs_[ink].road = Road::none;
  for (Input& input : inputs_)
    if (input.IsSpot() && input.road == Road::link && !ChooseSolid(input)) return nullptr;
  if (pixels_ == Pixels::withLayers && !LeaveSolidsToLink()) return nullptr;
  // Needs the final roads, since ChooseSolid can still move an ink from the link to a solid.
  KnockOut();

  AddOwnInks();
  AddExtraInks();
  if (!(isUnified_ ? AddUnifiedLink() : AddSpotLinks())) return nullptr;
  if (!AddRefinement() || !AddSolids() || !AddInputCurves() || !AddOutputCurves()) return nullptr;
  AddPress();
  if (!AddLimit() || !HoldConverters()) return nullptr;
  return std::move(job_);
}

// ---- what takes part ----

bool ConversionSetup::LoadProcesses() {
  source_ = converter_.LoadSrcProc();
  destination_ = source_ ? converter_.LoadDstProc() : nullptr;
  if (!destination_) return false;
  inkMask_ = request_.inkMask.empty() ? converter_.GetMcChannelMask() : request_.inkMask;
  const bool isOtherPress = converter_.NeedsDeviceLink();
  needsLink_ = isOtherPress || pixels_ == Pixels::withLayers;
  intent_ = converter_.GetIntent();
  // The paper is there already.
  if (!isOtherPress && intent_ == TQor::RenderingIntent::Absolute) intent_ = TQor::RenderingIntent::Relative;
  return true;
}

bool ConversionSetup::LoadInks() {
  const auto& inks = request_.inks;
  const auto missing = std::ranges::find(inks, nullptr);
  if (missing != inks.end()) {
    const std::string reason =
        source_->IsPrintProc() ? " : The first has number 0, and this one is empty, as if it was not found"
                               : " : " + source_->GetName() +
                                     " has no inks. Pictures in its colours go through a device link, which "
                                     "TQor_ProcLinkNew makes";
    return Fail("Could not load ink nr " + std::to_string(missing - inks.begin()) + " in strategy " +
                converter_.GetName() + reason);
  }
  auto output = converter_.MakeOutputSpace(inks, inkMask_);
  if (!output) return false;
  output_ = *std::move(output);
  output_.canNeedAllInks = inkMask_ != converter_.GetMcChannelMask() || !request_.refinement.empty();

  for (const InkHandle& ink : output_.inputs) {
    // Inputs have the numbers of the request's inks, by which opacities and roads are looked up
    // too. There may be fewer opacities than inks; the others count as 0.
    const std::size_t number = inputs_.size();
    const double leastOpacity = number < request_.opacities.size() ? request_.opacities[number] : 0;
    Input& input = inputs_.emplace_back(Input{.ink = ink, .info = ink->GetInkInfo()});
    input.processInk = converter_.GetProcessInkIndex(input.info);
    input.item = converter_.GetAdvItem(converter_.AdvItemFindInk(input.info));
    const bool isUnderAll = input.info == kWhiteInk && intent_ != TQor::RenderingIntent::Absolute;
    input.opacity = isUnderAll ? 0 : converter_.GetOpacityOfInk(ink, inks[number], leastOpacity);
    input.road = output_.roads[number];
    const bool isKept = input.item && input.item->option == Option::KeepInOutput;
    // Extra channels join the link here, unless their option keeps them in the output.
    if (pixels_ == Pixels::withLayers && input.road == Road::ownInk && !isKept) input.road = Road::link;
  }
  if (std::ranges::any_of(inputs_, &Input::IsSpot))
    if (const std::string problem = converter_.GetProblemOfSpotInks(); !problem.empty()) return Fail(problem);
  const auto isConverted = [](const Input& input) { return input.IsSpot() && input.road == Road::link; };
  // Looks for spot inks that are on the link, so the roads have to be set by now.
  matchesSolids_ = settings_.match == TQor::ColTransfMatch::Solids && pixels_ != Pixels::onPlates &&
                   std::ranges::any_of(inputs_, isConverted);
  isUnified_ =
      pixels_ == Pixels::withLayers || (needsLink_ && converter_.UseUnifiedDeviceLinkForProcessAndSpot());
  return true;
}

// ---- roads ----

bool ConversionSetup::ChooseSolid(Input& input) {
  if (input.item)
    ChooseSolidOfItem(input);
  else if (!ChooseSolidOfBook(input))
    return false;
  const InkHandle modified = converter_.ModifyInk(input.ink);
  const TInk& ink = modified ? *modified : *input.ink;
  // Values or a solid that somebody chose keep even a white ink from being treated as paper.
  const bool isChosen = !input.customValues.empty() || (input.solid && input.solid->IsChosen());
  input.isWhite = !isChosen && IsWhite(ink, White::any);
  // The link of all layers knows what white hides of others. Without it, the nearest colour to white on a
  // dark board can be a darker one.
  if (input.isWhite && pixels_ == Pixels::withLayers)
    input.solid.reset();
  else if (input.isWhite && IsWhite(ink, White::lighterThanPress))
    input.solid = {By::barePaper, input.ink};
  // A solid for extra inks only leaves the ink on the link, which prints its colour while the
  // solid adds the rest.
  if (input.solid && !input.solid->onlyExtraInks) input.road = Road::solid;
  return true;
}

// Other options leave the ink to the links.
void ConversionSetup::ChooseSolidOfItem(Input& input) {
  const AdvOptItem item = input.item->AsPrinted(converter_.GetType());
  if (item.IsConversionTable()) {
    input.solid = {By::conversionTable, input.ink, item.table};
  } else if (item.option == Option::SmallestDeltaE) {
    input.solid = {By::smallestDeltaE, input.ink};
  } else if (item.option == Option::OutputProfile && matchesSolids_) {
    input.solid = {By::outputProfile, input.ink};
  } else if (pixels_ == Pixels::onPlates ? item.HasToldValues() : item.UsesValues()) {
    // The first values are for the destination's inks, those beyond them for extra channels. With
    // four inks, the values 0, 150, 0, 0, 20 have one above 100 among the first four and a 20
    // after them; either is enough to set printsMore.
    const std::vector<double> percents = converter_.AdvItemGetValues(item).value_or(std::vector<double>());
    const std::size_t inks = std::min<std::size_t>(destination_->GetNrInks(), percents.size());
    std::vector<double> device = FromPercents(std::span(percents).first(inks));
    for (double& value : device) value = std::max(value, 0.0);
    // The link prints with the inks that are free for colours.
    const InkLimits free{.mask = inkMask_};
    bool isByLink = isUnified_ && converter_.IsProof() && converter_.ValidateCustomValues(device, inkMask_);
    // An ink that the mask bars is accepted only at a device value of exactly 1.
    for (int ink = 0; ink < std::ssize(device); ++ink) isByLink &= device[ink] == 1 || free.Allows(ink);
    // A link prints no double strikes either.
    const auto ofPress = percents.begin() + inks;
    const bool printsMore = std::any_of(percents.begin(), ofPress, [](double p) { return p > 100; }) ||
                            std::any_of(ofPress, percents.end(), [](double p) { return p > 0; });
    // There are three outcomes: the link prints everything and there is no solid; the link prints
    // the device values and a solid adds the extra inks; or the link cannot print them, and the
    // solid takes the ink off the link.
    if (isByLink) input.customValues = std::move(device);
    if (!isByLink || printsMore)
      input.solid = {.by = By::customValues, .ink = input.ink, .onlyExtraInks = isByLink};
  }
}

bool ConversionSetup::ChooseSolidOfBook(Input& input) {
  const std::string& book = input.info.GetBookName();
  const auto inks = converter_.GetLibrary()->GetInkDatabase();
  if (const auto special = converter_.FindSpecialBook(book)) {
    const auto tables = converter_.GetConversionTables(book);
    const std::string& chosen = settings_.specialBooks[*special].table;
    // An empty name is no choice and passes. A name that the book lacks fails the job instead of
    // falling back to another table.
    if (!chosen.empty() && std::ranges::count(tables->names, chosen) == 0)
      return Fail("Trying to use unsupported conversion table for ink " + book + " " +
                  input.info.GetInkName() + " in strategy " + converter_.GetName());
    // An index past the names selects no table. Then, or when the table has no values for this
    // ink, the choice at the end applies.
    const std::size_t option = converter_.GetForPantoneGUI(book);
    if (option < tables->names.size() &&
        inks->GetConversionTableValues(tables->names[option], book, input.info.GetInkName())) {
      input.solid = {By::conversionTable, input.ink, tables->names[option]};
      return true;
    }
  }
  if (matchesSolids_ && !(isUnified_ && settings_.process.HasBlackPreset()))
    input.solid = {converter_.IsOrlend() ? By::colorBuild : By::outputProfile, input.ink};
  return true;
}

// ---- what lies under opaque inks ----

// The link of inks that hide others knows all that it prints itself, but nothing of what is kept. Beside
// their paper, jobs have none for extra channels.
void ConversionSetup::KnockOut() {
  // Inputs before an ink lie under it, so the order of inputs_ counts. With input 0 on the link, 1
  // as own ink and 2 opaque on a solid, the gaps are 0 and 1, or just 1 when input 2 is a layer.
  for (auto ink = inputs_.begin(); ink != inputs_.end(); ++ink) {
    if (ink->road == Road::none || ink->road == Road::ownInk || ink->opacity <= kTransparent) continue;
    std::vector<int> gaps;
    for (auto under = inputs_.begin(); under != ink; ++under)
      if (under->road == Road::ownInk ||
          (!IsLayer(*ink) && (under->road == Road::link || under->road == Road::solid)))
        gaps.push_back(NumberOf(*under));
    // The job keeps numbers, not pointers, as it outlives these inputs.
    if (!gaps.empty()) job_->knockOuts.push_back({NumberOf(*ink), ink->opacity, std::move(gaps)});
  }
}
