/*
 * Fills the job of a conversion with what its inputs need, road by road. The steps share inputs_,
 * job_ and processLink_, so their order counts: AddProcessLink sets the link that AddRefinement
 * compares with, and AddBackground sends the paper through the refinement found there. AddSolids
 * stores an opaque solid in the curve of its input, which AddCurves later moves away. A step that
 * returns false has failed to make something it needs, while AddRefinement just leaves out a
 * refinement that doesn't fit.
 */
#include <algorithm>

#include "devicelink/tproc_link_refinement.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "strategy/conversion_setup.h"
#include "strategy/link_settings.h"

// What each road needs.

namespace {

// Corrects what is printed, in place.
class RefinementConverter : public LinkConverter {
 public:
  RefinementConverter(std::shared_ptr<const TProcLinkRefinement> refinement, std::shared_ptr<TProc> process,
                      const LinkEncoding& encoding)
      : refinement_(std::move(refinement)), process_(std::move(process)), encoding_(encoding) {}

  // Reads a whole pixel before writing it, so input and output may be the same planes. Both ways
  // use the output encoding, because the values that come in are already those to be printed.
  int Convert(const LinkPixels& pixels) const override {
    const int noInk = encoding_.outNoInk, solid = encoding_.outSolid;
    std::vector<std::uint8_t> bytes(pixels.in.size());
    std::vector<double> device(bytes.size());
    for (std::size_t i = 0; i < pixels.count; ++i) {
      const auto at = static_cast<std::ptrdiff_t>(i);
      for (std::size_t ink = 0; ink < bytes.size(); ++ink) bytes[ink] = pixels.in[ink][at * pixels.inStep];
      process_->BytesToDevice(bytes, noInk, solid, device);
      refinement_->Apply(device);
      process_->DeviceToBytes(device, noInk, solid, bytes);
      for (std::size_t ink = 0; ink < bytes.size(); ++ink) pixels.out[ink][at * pixels.outStep] = bytes[ink];
    }
    return 0;
  }

 private:
  const std::shared_ptr<const TProcLinkRefinement> refinement_;
  const std::shared_ptr<TProc> process_;
  const LinkEncoding encoding_;
};

}  // namespace

// ---- as they are ----

void ConversionSetup::AddOwnInks() {
  const auto inks = destination_->GetInkInfo();
  for (std::size_t i = 0; i < inputs_.size(); ++i) {
    const auto own = std::ranges::find(inks, inputs_[i].info);
    // An ink that the destination lacks is left out without an error.
    if (inputs_[i].road == Road::ownInk && own != inks.end())
      job_->directInks.push_back({static_cast<int>(i), static_cast<int>(own - inks.begin())});
  }
}

void ConversionSetup::AddExtraInks() {
  const auto& inks = strategy_.output_->extraInks;
  for (std::size_t i = 0; i < inputs_.size(); ++i) {
    if (inputs_[i].road != Road::extraChannel) continue;
    const auto channel = std::ranges::find(inks, inputs_[i].info) - inks.begin();
    // Extra channels follow the inks of the destination: with four of those, the second extra ink
    // goes to channel 5, counted from 0.
    job_->extraInks.push_back({.input = static_cast<int>(i),
                               .opacity = inputs_[i].opacity,
                               .channels = {destination_->GetNrInks() + static_cast<int>(channel)}});
  }
}

// ---- process inks ----

Conversion::LinkInputs ConversionSetup::GetInputsOfProcess() const {
  // One list for each source ink, at the index of that ink. It stays empty if no input prints the
  // ink and holds several numbers if inputs share it.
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
  // With needsLink_ alone the link is still made, but without tables and without a process road in
  // the job.
  if (!needsLink_ && !isUsed) return true;
  if (strategy_.MakeProcLink({.makesTables = request_.makesTables && isUsed,
                              .inkMask = inkMask_,
                              .encoding = request_.encoding,
                              .progress = request_.progress}) != 0)
    return false;
  // Kept even if the job doesn't print with it, since AddRefinement and AddUnifiedLink read its
  // parameters.
  processLink_ = strategy_.GetProcLink();
  if (isUsed) job_->process = {.link = processLink_, .inputs = std::move(inputs)};
  return true;
}

void ConversionSetup::AddRefinement() {
  const auto stored = strategy_.GetLibrary()->GetProcLinkRefinementFactory();
  // Without needsLink_ there may be no processLink_ to compare with below.
  if (!needsLink_ || !stored || settings_.linkRefinement.empty()) return;
  // A link that the strategy has made for itself can refine what it prints.
  if (EqualsCi(processLink_->GetProcLinkPar().refinement, settings_.linkRefinement)) return;
  auto refinement = stored->Load(settings_.linkRefinement);
  // The refinement changes device values of the destination, so the number of channels must match.
  // Otherwise the job goes on without it.
  if (!refinement || refinement->GetNrChannels() != destination_->GetNrInks()) return;
  auto converter =
      std::make_shared<const RefinementConverter>(std::move(refinement), destination_, request_.encoding);
  // If spot colours are refined too, the whole output goes through the converter. If not, it
  // belongs to the process road, which must be in the job by now.
  if (settings_.refinesSpotColors)
    job_->outputRefinement = std::move(converter);
  else if (job_->process)
    job_->process->refinement = std::move(converter);
}

// Solids must know what lies between them.
bool ConversionSetup::AddBackground() {
  if (!job_->process || intent_ != TQor::RenderingIntent::Absolute) return true;
  std::vector<std::uint8_t> paper = PrintPaper(*job_->process->link);
  if (paper.empty()) return Fail("Error generating background separation");
  const auto& refinement = job_->outputRefinement ? job_->outputRefinement : job_->process->refinement;
  // The paper is a single pixel here, refined in place, so that it matches what is printed on it.
  if (refinement) {
    const auto inks = PlanesOf(paper.data(), destination_->GetNrInks());
    refinement->Convert(
        {.in = {inks.data(), inks.size()}, .inStep = 1, .out = inks, .outStep = 1, .count = 1});
  }
  // Channels beyond the process inks get the value for no ink, which need not be 0. With 4 inks
  // and 6 channels, the last two are filled.
  paper.resize(job_->channels, static_cast<std::uint8_t>(request_.encoding.outNoInk));
  job_->background = std::move(paper);
  return true;
}

// ---- solids ----

bool ConversionSetup::AddSolids() {
  TProcFac::Inks opaque;
  bool hides = false;
  for (Input& input : inputs_) {
    if (!input.solid) continue;
    auto solid = FindOpaqueSolid(strategy_, *input.solid, *strategy_.output_, inkMask_);
    if (!solid) return false;
    // Copied, because the same solid is moved into opaqueInks below.
    input.curve.opaqueSolid = *solid;
    // What a link prints of an ink hides what is under it by itself.
    const double opacity = input.solid->onlyExtraInks ? 0 : input.opacity;
    job_->opaqueInks.push_back({NumberOf(input), opacity, std::move(*solid)});
    // Inks that hide nothing are added as well, which keeps this list in step with opaqueInks.
    opaque.inks.push_back(FindSpotInk(input.ink, opacity).printed);
    hides |= opacity > kTransparent;
  }
  // A single ink above kTransparent is enough to need the process that computes the hiding.
  if (!hides) return true;
  const auto processes = strategy_.GetLibrary()->GetProcFac();
  const auto process = processes ? processes->MakeProc(opaque) : nullptr;
  if (!process) return Fail("Error loading conversion table profile");
  job_->opaqueHiding = process->MakeFNgb({request_.encoding.inNoInk, request_.encoding.inSolid}, {});
  return true;
}

// ---- curves ----

bool ConversionSetup::AddCurves() {
  std::vector<CurveInput> inks;
  for (Input& input : inputs_) {
    input.curve.mapped = input.ink;
    // The curve of the input is used up here, so whatever sets a part of it must have run before.
    inks.push_back(std::move(input.curve));
  }
  auto ofInputs = MakeInputCurves(strategy_, inks, request_.encoding);
  const auto channels =
      strategy_.GetNamesOfOutputInks(TColTransf::Channels::all, TColTransf::McInks::included);
  // The job gets its curves only when both sets could be made.
  auto ofChannels = ofInputs ? MakeOutputCurves(strategy_, channels, request_.encoding) : std::nullopt;
  if (!ofChannels) return false;
  job_->inputCurves = std::move(*ofInputs);
  job_->outputCurves = std::move(*ofChannels);
  return true;
}
