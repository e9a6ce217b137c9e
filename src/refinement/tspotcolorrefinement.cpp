/*
 * Takes spot colours through rounds of printing and measuring, with one TRefinementPair per
 * colour, known everywhere by its index in pairs_. InitForProfile has to succeed first, because it
 * makes corrector_, through which the other methods reach the process and the rules. Generate then
 * fills pairs_, GenerateGridCharts sets what each colour prints next, and ProcessPoints takes the
 * measurements, which are first checked for being of that colour at all. Pauses are kept beside
 * the pairs in paused_, and the state of a colour is not stored but worked out by GetSpotState
 * from its rounds.
 */
#include "refinement/tspotcolorrefinement.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <utility>

#include "cgats/judged_sheet.h"
#include "inkset/ink_matching.h"
#include "library/tlibrary.h"
#include "platform/colour/cie.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/geometry.h"
#include "platform/text/messages.h"
#include "process/tprocfac.h"
#include "refinement/measured_sheet.h"

using enum RefinementAction;
using TQor::SpotColorState;

namespace {

// All zeros, which in Lab is black. GetChartingOrder measures targets against it, so light colours
// get large differences, and GetInfo gives it out where there is no measurement.
constexpr LabColour kUnmeasured{};

// Device values run against the amount of ink: 1 is bare paper, and anything below it prints.
bool UsesInk(double value) { return value < 1; }

bool UsesExtraInks(std::span<const double> device, const RefinementRules& rules) {
  for (std::size_t ink = 0; ink < device.size(); ++ink)
    if (UsesInk(device[ink]) && rules.IsExtraInk(static_cast<int>(ink))) return true;
  return false;
}

// An empty mask allows all inks, and here it makes the loop run zero times, so the answer is
// false. Inks beyond the end of a shorter mask don't count as others either.
bool UsesOtherInks(std::span<const double> device, const std::vector<bool>& mask) {
  for (std::size_t ink = 0; ink < std::min(device.size(), mask.size()); ++ink)
    if (!mask[ink] && UsesInk(device[ink])) return true;
  return false;
}

// With nothing to do this reports 100 rather than dividing by zero; 1 of 4 gives 25. An empty
// function is allowed.
void Tell(const TSpotColorRefinement::Progress& progress, std::size_t done, std::size_t all) {
  if (progress) progress(all > 0 ? 100.0 * static_cast<double>(done) / static_cast<double>(all) : 100);
}

}  // namespace

std::shared_ptr<TSpotColorRefinement> TSpotColorRefinement::Make(std::shared_ptr<TLibrary> library,
                                                                 Settings settings,
                                                                 std::span<const SpotColour> colours,
                                                                 const Progress& progress) {
  // The constructor is private, which rules out std::make_shared.
  const std::shared_ptr<TSpotColorRefinement> refinement(new TSpotColorRefinement(std::move(library)));
  // The order of the conditions matters: Generate needs the corrector_ that InitForProfile makes.
  // Tolerances that are NaN or infinite are refused before that, as comparisons with them would
  // decide nothing.
  const bool isMade = std::isfinite(settings.onTargetDeltaE) && std::isfinite(settings.cmykTolerance) &&
                      refinement->InitForProfile(std::move(settings), {}) &&
                      refinement->Generate(colours, progress);
  return isMade ? refinement : nullptr;
}

std::shared_ptr<TSpotColorRefinement> TSpotColorRefinement::Copy() const {
  std::shared_ptr<TSpotColorRefinement> copy(new TSpotColorRefinement(GetLibrary()));
  // The copy looks the press up anew, and its inks may stand in another order than in inks_.
  // Whatever holds a value per ink has to be rearranged by this order; the mask in the settings
  // already is when the call returns.
  const auto order = copy->InitForProfile(settings_, inks_);
  if (!order) return nullptr;
  copy->pairs_ = pairs_;
  for (TRefinementPair& pair : copy->pairs_) pair.OrderInks(*order);
  copy->iteration_ = iteration_;
  copy->isFirstIteration_ = isFirstIteration_;
  copy->firstIterationPoints_ = firstIterationPoints_;
  // These builds have a value per ink as well, and would go to the wrong inks if they were copied
  // as they are.
  for (Builds& builds : copy->firstIterationPoints_)
    for (auto& build : builds) OrderValues(build, *order);
  copy->paused_ = paused_;
  return copy;
}

std::optional<std::vector<int>> TSpotColorRefinement::InitForProfile(Settings settings,
                                                                     std::span<const TQor::InkInfo> inks) {
  constexpr double kSmallestGain = 0.05;  // nobody measures less
  // The settings are taken over before anything can fail, so an object that gets no answer here is
  // half set up and has to be dropped, as the callers do.
  settings_ = std::move(settings);
  const auto process = GetLibrary()->GetProcFac()->MakeProc(settings_.profile);
  if (!process) return std::nullopt;
  // This overwrites inks_ before the comparison below, so the span passed in must not view the
  // inks_ of this same object. Copy passes those of the original.
  inks_ = process->GetInkInfo();
  std::string difference;
  auto order = FindValuesOfInks(inks, inks_, difference);
  if (!order) {
    error_mess_fl("The refinement of spot colours is for other inks: " + process->GetName() + " " +
                  difference + ".");
    return std::nullopt;
  }
  // The mask came in the order of the given inks, while the corrector needs that of the press, so
  // this must happen before the rules are made.
  OrderValues(settings_.inksMC, *order);
  corrector_ = PairCorrector::Make({.process = process,
                                    .rules = {.difference = settings_.difference,
                                              .tolerance = settings_.onTargetDeltaE,
                                              .inkMask = settings_.inksMC,
                                              .cmykPolicy = settings_.cmykPolicy,
                                              .cmyk = process->GetCmykInks()},
                                    .cmykTolerance = settings_.cmykTolerance,
                                    .smallestGain = kSmallestGain});
  return corrector_ ? std::move(order) : std::nullopt;
}

// The press itself proposes a build where the given one uses inks that it may not, or lacks extra inks that
// the colour needs.
bool TSpotColorRefinement::Generate(std::span<const SpotColour> colours, const Progress& progress) {
  const std::size_t inks = GetNrInks();
  const RefinementRules& rules = corrector_->GetSettings().rules;
  // Both are flat lists, as FromLab converts all colours in one call: colour i has its build from
  // i * inks on. The fill of 1.0 is paper without ink.
  std::vector<double> labs, proposed(colours.size() * inks, 1.0);
  for (const SpotColour& colour : colours)
    labs.insert(labs.end(), colour.target.begin(), colour.target.end());
  // Only with the policy Off may a given build be replaced. With any other one proposed stays
  // unused, and the conversion is left out.
  const bool mayReplace = settings_.cmykPolicy == TQor::CmykPolicy::Off;
  if (mayReplace && !colours.empty())
    corrector_->GetSettings().process->FromLab(
        labs, proposed, {},
        {.limits = {.mask = settings_.inksMC}, .blackGeneration = settings_.blackGeneration});

  for (std::size_t i = 0; i < colours.size(); ++i) {
    Tell(progress, i, colours.size());
    std::vector<double> build = colours[i].build;
    const auto ofPress = std::span(proposed).subspan(i * inks, inks);
    if (mayReplace && (UsesOtherInks(build, settings_.inksMC) ||
                       (UsesExtraInks(ofPress, rules) && !UsesExtraInks(build, rules))))
      build.assign(ofPress.begin(), ofPress.end());
    const auto lab = corrector_->Predict(build);
    // A failure may leave some pairs already added. Make then drops the whole refinement, so
    // nobody sees them.
    if (!lab || !IsColour(colours[i].target)) return false;
    const std::vector<std::uint8_t> bytes = InkBytes(build, Rounding::down);
    // Each colour starts with two rounds for the same build. The second one is Refined, which
    // GetSpotState reads as Refining, so the build is printed as it is before anything is changed.
    const RefinementRound given{.device = build, .aim = *lab, .action = FirstMeasurement},
        printed{.device = build, .aim = *lab, .action = Refined};
    pairs_.emplace_back(bytes, bytes, *lab, std::vector{given, printed}).SetIdeal(colours[i].target);
  }
  // Counts the two rounds that each pair was just given.
  iteration_ = 2;
  Tell(progress, colours.size(), colours.size());
  return true;
}

// ---- what is printed next ----

// The worst first. Before the first measurement those are the light ones, which show a difference most.
std::vector<int> TSpotColorRefinement::GetChartingOrder() const {
  std::vector<std::pair<double, int>> order;
  for (int i = 0; i < std::ssize(pairs_); ++i) {
    const TRefinementPair& pair = pairs_[i];
    const SpotColorState state = GetSpotState(pair);
    // Colours that are on target or stopped get no patches. Paused ones are still in the list;
    // GenerateGridCharts takes them out.
    if (state != SpotColorState::Refining && state != SpotColorState::Held) continue;
    // The static function gives a square, so the root is needed to have the same scale as
    // GetBestDeltaE: colours with and without measurements are sorted in one list.
    const double difference = pair.GetLastMeasurement()
                                  ? pair.GetBestDeltaE(settings_.difference)
                                  : std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(
                                        pair.GetTarget(), kUnmeasured, settings_.difference));
    order.emplace_back(difference, i);
  }
  // Whole pairs are compared, so of two equal differences the higher index comes first.
  std::ranges::sort(order, std::greater());
  const auto indices = order | std::views::values;
  return {indices.begin(), indices.end()};
}

// Each colour gets the same share of the patches, and the first ones get what is left over.
void TSpotColorRefinement::GenerateGridCharts() {
  std::vector<int> order = GetChartingOrder();
  // The exchange stands first so that the flag falls at the first call, whether or not the given
  // points fit. The sizes are compared before the paused colours are taken out, so given points
  // have to count those too.
  const bool usesGivenPoints =
      std::exchange(isFirstIteration_, false) && firstIterationPoints_.size() == order.size();
  std::erase_if(order, [this](int index) { return IsPaused(index); });
  // Paused colours take no share of the patches. What was measured for them since the last round
  // is put to use here instead.
  for (const int index : paused_) HoldBack(pairs_[index]);

  const RefinementRules& rules = corrector_->GetSettings().rules;
  const auto series = corrector_->GetSettings().process->GetInkOrder();
  int left = std::max(settings_.maxNrPatches, 0), colours = static_cast<int>(order.size());
  for (const int index : order) {
    // Rounding up what is left over the colours that are left spreads the remainder: 10 patches
    // for 4 colours give 3, 3, 2 and 2. The divisor can't reach zero, as it falls by one per
    // colour and starts with their number.
    int patches = left / colours + (left % colours > 0 ? 1 : 0);
    if (settings_.maxNrPatchesPerSpotColor >= 0)
      patches = std::min(patches, settings_.maxNrPatchesPerSpotColor);
    left -= patches;
    --colours;
    // Given points that SetGridChart doesn't accept, which it tells by an answer other than 0, are
    // replaced by a generated chart, so the colour isn't left without one.
    if (!usesGivenPoints || pairs_[index].SetGridChart(firstIterationPoints_[index]) != 0)
      pairs_[index].GenerateGridChartAround(patches, series, rules);
  }
  ++iteration_;
}

int TSpotColorRefinement::Iterate(int mode) {
  if (mode == 0) GenerateGridCharts();
  ++iteration_;
  return 0;
}

int TSpotColorRefinement::SetFirstIterationGridPoints(std::vector<Builds> points) {
  // Builds are found by the index of the colour. They matter only until the first
  // GenerateGridCharts; after that they are stored without effect, and the answer is 0 all the
  // same.
  firstIterationPoints_ = std::move(points);
  return 0;
}

int TSpotColorRefinement::SetMaxNrPatchesPerSpotColor(int patches) {
  settings_.maxNrPatchesPerSpotColor = patches;
  return 0;
}

// ---- what was measured ----

namespace {

// Without a chart the single build of the last round is the only patch. It may be empty, so
// callers test for that before they predict.
std::vector<std::vector<double>> GetPatches(const TRefinementPair& pair) {
  const RefinementRound& last = pair.GetLast();
  return last.grid ? last.grid->points : std::vector(1, last.device);
}

}  // namespace

// What the press is said to print for each patch of a colour.
std::vector<LabColour> TSpotColorRefinement::PredictPatches(const TRefinementPair& pair) const {
  std::vector<LabColour> labs;
  // Gives one colour per patch, in their order, so that the result can be compared with
  // measurements index by index. Where there is no build or no prediction, the target stands in.
  for (const auto& build : GetPatches(pair))
    labs.push_back((build.empty() ? std::nullopt : corrector_->Predict(build)).value_or(pair.GetTarget()));
  return labs;
}

// Whether most patches are far from their colours, and near those of others. On other paper all are far: it
// takes the same share of light from each, as the most similar other one shows. The first one is believed.
bool TSpotColorRefinement::AreOfOtherColours(const TRefinementPair& pair,
                                             std::span<const LabColour> labs) const {
  constexpr double kFar = 20, kBadDay = 8;  // in Lab
  // The pair is told from the others by its address, so it has to be the element of pairs_ and not
  // a copy.
  const auto alike = std::ranges::min_element(pairs_, {}, [&](const TRefinementPair& other) {
    const bool isKnown = &other != &pair && other.GetInputValuesMeasured();
    return isKnown ? Distance(other.GetTarget(), pair.GetTarget()) : INFINITY;
  });
  // If every distance is infinite, min_element gives the first pair, which is then either this one
  // or one without a measurement. Both mean that there is nothing to compare with.
  if (&*alike == &pair || !alike->GetInputValuesMeasured()) return false;
  LabColour told, printed;
  const TLabSpace space(WhiteOfD50());
  space.LabToXYZ(alike->GetTarget(), told);
  space.LabToXYZ(*alike->GetInputValuesMeasured(), printed);
  const std::vector<LabColour> expected = PredictPatches(pair);
  std::vector<LabColour> far;
  for (std::size_t i = 0; i < std::min(labs.size(), expected.size()); ++i) {
    LabColour onPaper;
    TLabSpace::LabToLab(printed, told, expected[i], onPaper);
    // A patch is far only if it misses both the expected colour and the same colour as it would
    // look on the other paper.
    if (Distance(labs[i], expected[i]) > kFar && Distance(labs[i], onPaper) > kFar) far.push_back(labs[i]);
  }
  // Exactly half is not enough: of 4 patches 2 far ones end it here, of 5 patches 3 go on.
  if (2 * far.size() <= labs.size()) return false;
  std::vector<LabColour> others;
  for (const TRefinementPair& other : pairs_)
    if (&other != &pair) std::ranges::copy(PredictPatches(other), std::back_inserter(others));
  const auto isOfOther = [&](const LabColour& lab) {
    return std::ranges::any_of(others, [&](const LabColour& o) { return Distance(lab, o) < kBadDay; });
  };
  // The count is again held against all patches, not just the far ones. With 3 far ones of 5, all
  // three must lie near a colour of another pair.
  return 2 * std::ranges::count_if(far, isOfOther) > std::ssize(labs);
}

std::optional<std::vector<LabColour>> TSpotColorRefinement::JudgePatches(
    int index, std::span<const LabColour> labs) const {
  const std::string colour = "spot colour " + std::to_string(index);
  const TRefinementPair& pair = pairs_[index];
  if (AreOfOtherColours(pair, labs)) {
    error_mess_fl("The patches of " + colour +
                  " have the colours of others: the sheet was misread. Measure them again.");
    return std::nullopt;
  }
  const std::vector<LabColour> expected = PredictPatches(pair);
  const std::vector<std::vector<double>> builds = GetPatches(pair);
  // Patches that can't be matched one to one with a build and an expected colour are passed on
  // unjudged, so the caller can still get labs that are no colours.
  if (expected.size() != labs.size() || !std::ranges::all_of(labs, IsColour) ||
      std::ranges::any_of(builds, &std::vector<double>::empty))
    return std::vector(labs.begin(), labs.end());
  std::vector<MeasuredPatch> patches;
  for (std::size_t i = 0; i < labs.size(); ++i) patches.push_back({builds[i], expected[i], labs[i]});
  // The scope operator is needed, as the member of the same name would be found first.
  JudgedPatches judged = ::JudgePatches(patches);
  const std::string ofColour = "Of the patches of " + colour + ": ";
  if (!judged.fault.empty()) {
    error_mess_fl(ofColour + judged.fault);
    return std::nullopt;
  }
  if (!judged.slips.empty()) reuse_warn(kWarning, ofColour + TellSlips(judged.slips));
  return std::move(judged.labs);
}

namespace {

// Whether the colours change otherwise from one patch to the other than the inks let expect.
bool Contradict(const MeasuredPatch& a, const MeasuredPatch& b) {
  constexpr double kNoise = 2, kShare = 0.25;  // of what the process expects, presses miss less
  // Only the change between the patches is compared, so an offset that both share cancels out. If
  // lightness 50 and 60 are expected and a measures 52, b should be at 62, and may miss it by 2 +
  // 0.25 * 10 = 4.5: 65 agrees, 70 contradicts.
  LabColour expected = a.measured;
  for (std::size_t i = 0; i < expected.size(); ++i) expected[i] += b.expected[i] - a.expected[i];
  return Distance(expected, b.measured) > kNoise + kShare * Distance(a.expected, b.expected);
}

}  // namespace

std::optional<RefinementAction> TSpotColorRefinement::JudgeAlone(TRefinementPair& pair,
                                                                 const LabColour& lab) const {
  // Searched from the end, for the latest print that has both a measurement and a build to predict
  // from.
  const auto& rounds = pair.GetRounds();
  const auto before = std::find_if(rounds.rbegin(), rounds.rend(), [](const RefinementRound& round) {
    return round.measured && !round.device.empty();
  });
  const auto then = before == rounds.rend() ? std::nullopt : corrector_->Predict(before->device);
  const LabColour now = PredictPatches(pair)[0];
  // No answer here means that ProcessPoints goes on in the ordinary way with this measurement.
  if (!then || !Contradict({{}, now, lab}, {{}, *then, *before->measured})) return std::nullopt;
  // The earlier print had counted as a hit, so its measurement is the one to forget, and the new
  // one is processed as usual.
  if (before->isWithinTolerance) {  // it was that one
    pair.ForgetLastMeasurement();
    return std::nullopt;
  }
  const RefinementRules& rules = corrector_->GetSettings().rules;
  // Squares are compared, which saves the root: a tolerance of 2 is held against 4. A difference
  // equal to the tolerance doesn't count as on target here.
  if (TLabSpace::CalcSquareDeltaEConvertedStatic(lab, pair.GetReference(), rules.difference) >=
      rules.tolerance * rules.tolerance)
    return std::nullopt;
  // The patch is entered as the only point of its chart and chosen before its measurement is set.
  // The Refined added last keeps the colour in work, where OnTarget would have ended it on the
  // word of one doubtful print.
  pair.SetGridPointLabs({&lab, 1});
  pair.SelectGridPoint(0, now);
  pair.SetMeasurement(lab, rules);
  pair.AddIteration(Refined);
  return Refined;
}

int TSpotColorRefinement::ProcessPoints(int index, std::span<const LabColour> labs) {
  constexpr int kNoPatches = -2;
  if (index < 0 || index >= std::ssize(pairs_)) return kNoPatches;
  TRefinementPair& pair = pairs_[index];
  // Judging doesn't touch the pair, so after a refusal the same patches can be measured and sent
  // again. The answer is then None, while kNoPatches tells of a wrong index or that the corrector
  // found no action.
  const auto judged = JudgePatches(index, labs);
  if (!judged) return static_cast<int>(None);
  // JudgeAlone enters the measurement as a grid point, so it needs a chart. The test for a colour
  // is needed because JudgePatches may pass on labs it could not judge.
  if (judged->size() == 1 && IsColour(judged->front()) && pair.GetLast().grid)
    if (const auto action = JudgeAlone(pair, RoundLab(judged->front()))) return static_cast<int>(*action);
  // Pauses have rounds of their own.
  const int round = std::max(iteration_, pair.CountRounds());
  const auto action = corrector_->ProcessPoints(pair, *judged, round, PairCorrector::BestPoint::refined);
  return action ? static_cast<int>(*action) : kNoPatches;
}

// ---- pauses ----

// What was measured after the pause began may have ended the refinement.
void TSpotColorRefinement::HoldBack(TRefinementPair& pair) const {
  // Colours that are held, on target or stopped stay as they are, so this can be called for a
  // paused colour at every charting.
  if (GetSpotState(pair) == SpotColorState::Refining)
    pair.UseInputMeasurement(corrector_->GetSettings().rules);
}

int TSpotColorRefinement::PauseRefinement(int index) {
  if (index < 0 || index >= std::ssize(pairs_) || IsPaused(index)) return -1;
  const SpotColorState state = GetSpotState(pairs_[index]);
  if (state != SpotColorState::Refining && state != SpotColorState::Held) return -1;
  // Only the index is noted. The pair itself changes at the next charting or when the pause ends.
  paused_.insert(index);
  return 0;
}

int TSpotColorRefinement::ResumeRefinement(int index) {
  // This also serves as the check of the range, since only valid indices get into paused_.
  if (paused_.erase(index) == 0) return -1;
  // There may have been no charting during the pause, and then the measurements made in it are
  // still unused.
  HoldBack(pairs_[index]);
  return 0;
}

bool TSpotColorRefinement::HasHeldColours() const {
  // A colour can be held without being in paused_, for example after its pause has ended, so both
  // are asked.
  const auto isHeld = [](const TRefinementPair& pair) { return GetSpotState(pair) == SpotColorState::Held; };
  return !paused_.empty() || std::ranges::any_of(pairs_, isHeld);
}

// ---- results ----

namespace {

// That nothing gets closer than what was printed.
bool EndsWork(RefinementAction decision) {
  return decision == BadRefinement || decision == OutOfGamut || decision == Reverted || decision == Kept ||
         decision == NothingLeft;
}

}  // namespace

// One wrong measurement must not end the work: the next one has to agree.
SpotColorState TSpotColorRefinement::GetSpotState(const TRefinementPair& pair) {
  const auto& rounds = pair.GetRounds();
  // Kept after Refined still counts as Refining, and only a second such decision in a row, say
  // Kept and then Reverted, stops the colour. A pair with a single round has nothing before it to
  // agree with, and falls through to the switch.
  if (EndsWork(pair.GetAction()) && rounds.size() > 1 && !EndsWork(rounds[rounds.size() - 2].GetDecision()))
    return SpotColorState::Refining;
  switch (pair.GetAction()) {
    case OnTarget:
      return SpotColorState::OnTarget;
    case HeldBack:
      return SpotColorState::Held;
    case RefinedChroma:
    case RefinedLightness:
    case Refined:
    case OvershootCorrected:
    case LinkCorrected:
    case GridChart:
      return SpotColorState::Refining;
    default:
      // Besides the decisions of EndsWork this takes FirstMeasurement and None, after which there
      // is nothing to print.
      return SpotColorState::Stopped;
  }
}

namespace {

// A colour that isn't charted has its next build alone.
std::vector<std::vector<double>> GetPatchesToPrint(const TRefinementPair& pair) {
  const SpotColorState state = TSpotColorRefinement::GetSpotState(pair);
  if (state != SpotColorState::Refining && state != SpotColorState::Held) return {};
  const RefinementRound& last = pair.GetLast();
  if (last.grid) return last.grid->points;
  return {last.device};
}

// A snapshot for hosts. It owns copies of all values, so the pointers it gives out stay valid as
// long as it lives, whatever the refinement does meanwhile. Indices are not checked.
class SpotColorRefinementInfoImpl : public TQor::SpotColorRefinementInfo {
 public:
  struct Colour {
    SpotColorState state;
    std::optional<LabColour> inputMeasured;
    LabColour lab;
    std::vector<double> build;
    std::vector<std::vector<double>> patches;
  };
  SpotColorRefinementInfoImpl(int inks, std::vector<Colour> colours)
      : inks_(inks), colours_(std::move(colours)) {}

  int GetNrSpotColors() const override { return static_cast<int>(colours_.size()); }
  int GetNrInks() const override { return inks_; }
  SpotColorState GetState(int i) const override { return colours_[i].state; }
  // Null tells that there is no measurement. GetCurrentLab has no such sign and gives zeros then.
  const double* GetInputValuesMeasured(int i) const override {
    return colours_[i].inputMeasured ? colours_[i].inputMeasured->data() : nullptr;
  }
  const double* GetCurrentLab(int i) const override { return colours_[i].lab.data(); }
  const double* GetCurrentBuild(int i) const override { return colours_[i].build.data(); }
  int GetNrPatches(int i) const override { return static_cast<int>(colours_[i].patches.size()); }
  const double* GetPatch(int i, int patch) const override { return colours_[i].patches[patch].data(); }

 private:
  const int inks_;
  const std::vector<Colour> colours_;
};

}  // namespace

std::shared_ptr<TQor::SpotColorRefinementInfo> TSpotColorRefinement::GetInfo(const Progress& progress) const {
  if (progress) progress(0);
  std::vector<SpotColorRefinementInfoImpl::Colour> colours;
  for (std::size_t i = 0; i < pairs_.size(); ++i) {
    Tell(progress, i, pairs_.size());
    const TRefinementPair& pair = pairs_[i];
    // The lab and the build come from the same round, so they belong together; the patches are
    // those of the last round.
    const RefinementRound& best = pair.GetBestRound();
    colours.push_back({.state = GetSpotState(pair),
                       .inputMeasured = pair.GetInputValuesMeasured(),
                       .lab = best.measured.value_or(kUnmeasured),
                       .build = best.measured ? best.device : std::vector<double>(GetNrInks()),
                       .patches = GetPatchesToPrint(pair)});
  }
  Tell(progress, pairs_.size(), pairs_.size());
  return std::make_shared<SpotColorRefinementInfoImpl>(GetNrInks(), std::move(colours));
}
