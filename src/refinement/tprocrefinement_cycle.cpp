/*
 * Runs the rounds of a refinement: colours come in with their measurements, are judged together as
 * one sheet and get the inks of their next print. Generate makes a pair for a new colour in round
 * 0 and records measurements later, while SetBaseChart and GenerateForProcLink make pairs that
 * have no measurement yet. Finalize decides on one pair for now; Iterate settles such decisions,
 * refines the whole list and raises iteration_. The functions share pairs_, whose first basePairs_
 * entries follow from the base chart. Device values run from 1 for no ink down to 0 for full ink.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "cgats/chart.h"
#include "cgats/chart_grid.h"
#include "cgats/column_inks.h"
#include "cgats/judged_sheet.h"
#include "cgats/patch_order.h"
#include "devicelink/tproc_link.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/numeric/finite.h"
#include "process/tproc.h"
#include "refinement/section_converter.h"
#include "refinement/tprocrefinement.h"

using enum RefinementAction;

namespace {

using Device = std::vector<double>;

constexpr std::string_view kNoPress = "There is no press of these inks whose colours can be refined.";

// The host gets an action as its plain number; failures are told by negative numbers beside these.
int Number(RefinementAction action) { return static_cast<int>(action); }

// Bytes of a link, where a value between two bytes becomes the even one.
std::vector<std::uint8_t> BytesForLink(std::span<const double> device) {
  constexpr double kNearHalf = 0.01;
  std::vector<std::uint8_t> bytes;
  for (const double value : device) {
    // Clamped first, because a value outside 0 to 255 has no defined cast to a byte.
    const double ink = std::clamp((1 - value) * 255, 0.0, 255.0), whole = std::floor(ink);
    // A half is recognised with a tolerance, since a product such as 0.7 * 255 needn't come out as
    // exactly 178.5.
    const bool isHalf = std::abs(ink - whole - 0.5) < kNearHalf;
    // A device value of 0.5 makes 127.5, whose whole part is odd, so it becomes 128. One of 0.3
    // makes 178.5, whose whole part is even, so it stays 178, where plain rounding would give 179.
    bytes.push_back(static_cast<std::uint8_t>(isHalf ? whole + std::fmod(whole, 2) : std::floor(ink + 0.5)));
  }
  return bytes;
}

// What the process says to give a colour, near the inks that are printed for it by now and with their black.
Device FindInksNear(TProc& process, const LabColour& wanted, bool isRelative, const Device& printed) {
  TProc::MatchOptions options{.relative = isRelative, .searchesFromStart = true, .withoutBlack = true};
  options.start.emplace();
  // The search wants percent of ink, so 0.25 becomes 75; the loop below turns the answer back in
  // the same way.
  for (const double value : printed) options.start->push_back(100 * (1 - value));
  Device device;
  for (const double percent : process.MatchLabGuess(wanted, std::move(options), {}).inks)
    device.push_back(1 - percent / 100);
  return device;
}

// Actions that leave nothing to refine. GetIndicesToRefine skips pairs whose latest action is one
// of these.
bool IsUnused(RefinementAction action) {
  return action == GridChart || action == BadRefinement || action == OutOfGamut || action == NothingLeft ||
         action == Eclipsed;
}

}  // namespace

// What a link prints lies a little beside whole bytes. Charts have the bytes that stored refinements know.
std::vector<std::uint8_t> TProcRefinement::GetInput(std::span<const double> device) const {
  return InkBytes(device, linkName_.empty() ? Rounding::down : Rounding::nearest);
}

// Compares bytes, not device values, so two colours that round to the same bytes are one pair. The
// index counts from the start of pairs_, base pairs included; -1 means that there is no such pair.
int TProcRefinement::FindPair(std::span<const double> device) const {
  if (!AllFinite(device)) return -1;  // bytes tell any number
  const auto found = std::ranges::find(pairs_, GetInput(device), &TRefinementPair::GetInput);
  return found == pairs_.end() ? -1 : static_cast<int>(found - pairs_.begin());
}

// ---- new colours ----

namespace {

// Which ink each column is. Of one and two inks any are right, also those that have no name.
std::optional<std::vector<TQor::InkSetInk>> FindColumns(TLibrary& library, const TCgats& table,
                                                        TQor::InkSet inkSet, std::string& error) {
  constexpr std::size_t kFewInks = 2;
  auto named = GetNamedInks(table);
  // Two named columns or fewer are taken as they stand; more of them, or none, have to be matched
  // to the ink set.
  if (!named.empty() && named.size() <= kFewInks) return named;
  auto found = FindTableInks(library, table, inkSet, error, BlackInk::optional);
  return found ? std::optional(std::move(found->inks)) : std::nullopt;
}

// Rows of a chart: the patches of its grids, and those that follow from them.
struct BasePatches {
  // Row numbers in the source table. The printed rows become the base chart; the following ones
  // become pairs that are predicted and not printed.
  std::vector<int> printed, following;
};

// Less than `limit`, or as many. A chart with hardly any grid keeps all its patches.
std::optional<BasePatches> ChooseBasePatches(TLibrary& library, const Chart::Source& source, int limit,
                                             std::string& error) {
  using Patches = TProcDataStructure::Patches;
  const std::vector<int> all = PatchOrder(source.table).GetFirstRows();
  // The grid counts if it covers at least half of the rows. Of 1000 rows a grid with 500 patches
  // is thinned out, while one with 499 is passed over and the chart must fit the limit whole.
  if (auto grid = Chart::FindGrid(library, source, error);
      grid && 2 * grid->grid.CountPatches(Patches::unrepeated) >= std::ssize(all)) {
    // If thinning fails, control goes on to the error below. The other branch isn't tried, even
    // for a chart that would fit whole.
    if (grid->ThinOut(limit, Patches::ofNewInks))
      return BasePatches{grid->GetRows(Patches::ofNewInks), grid->GetRows(Patches::betweenLevels)};
  } else if (std::ssize(all) <= limit) {
    return BasePatches{all, {}};
  }
  // Both ways of failing end here, and this text replaces what FindGrid may have written to
  // `error`.
  error = "The chart needs more than " + std::to_string(limit) + " patches.";
  return std::nullopt;
}

}  // namespace

// Works on local values and assigns baseChart_, basePairs_ and pairs_ at the very end, so a
// refusal leaves these three as they were. A second base chart is answered with -1.
int TProcRefinement::SetBaseChart(const TCgats& table, int patches) {
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector || baseChart_) return -1;
  std::string reason;
  const auto columns = FindColumns(*GetLibrary(), table, what_.inkSet, reason);
  if (!columns) return Refuse("SetBaseChart", reason);
  if (std::ssize(*columns) != what_.inks) return Refuse("SetBaseChart", "The chart has other inks.");
  const std::vector<TQor::InkSetInk> inks = GetInks();
  // Puts the columns in the order of GetInks, because the corrector and the pairs tell inks by
  // their position alone.
  TCgats chart = OrderColumns(table, *columns, inks);
  if (inks == GetInkSetInksInInkSet(what_.inkSet)) chart.SetInkSet(what_.inkSet);
  // Rows are chosen in `table` but read from `chart` below, so OrderColumns has to keep the rows
  // in their order.
  const auto chosen =
      ChooseBasePatches(*GetLibrary(), {.table = table, .requested = what_.inkSet}, patches, reason);
  if (!chosen) return Refuse("SetBaseChart", reason);
  auto base = std::make_shared<const TCgats>(chart, chosen->printed);
  if (base->GetErrorCode() != TCgats::kSound) return -1;

  const auto deviceOf = [&chart](int row) {
    Device device;
    for (const double percent : chart.GetCoordinates(row)) device.push_back(1 - percent / 100);
    return device;
  };
  std::vector<std::vector<std::uint8_t>> printed;
  for (const int row : chosen->printed) printed.push_back(GetInput(deviceOf(row)));
  // A trial: each printed patch is entered as a colour that prints as itself. The sections are
  // thrown away, and what counts is whether these patches can carry a correction at all.
  RefinedColours colours{.colours = {}, .inkSet = what_.inkSet, .inks = inks};
  for (const auto& patch : printed) colours.colours.push_back({patch, patch});
  if (MakeCorrectionSections(colours, reason).empty()) return Refuse("SetBaseChart", reason);

  // These go before the colours that the host has made by now.
  std::vector<TRefinementPair> pairs;
  // Patches between the printed ones get a predicted colour as target and aim. Input and output
  // are the same bytes, and Eclipsed keeps them out of what the host is asked to refine.
  for (const int row : chosen->following) {
    Device device = deviceOf(row);
    const auto target = corrector->Predict(device);
    if (!target) return -1;
    // Taken before `device` is moved into the round below.
    const auto bytes = GetInput(device);
    pairs.emplace_back(bytes, bytes, *target,
                       RefinementRound{.device = std::move(device), .aim = *target, .action = Eclipsed});
  }
  baseChart_ = std::move(base);
  // Must equal the number of pairs put in front, since the host's numbers are made by subtracting
  // it.
  basePairs_ = pairs.size();
  pairs_.insert(pairs_.begin(), std::make_move_iterator(pairs.begin()), std::make_move_iterator(pairs.end()));
  return 0;
}

// A pair is decided once it has more rounds than the cycle has reached. With iteration_ at 2, a
// pair of two rounds still waits for its measurement, and one of three rounds is decided.
bool TProcRefinement::IsDecided(const TRefinementPair& pair) const { return pair.CountRounds() > iteration_; }

// Tells whether a last print was judged: some decided pair was kept or reverted, and the round
// before its last had no grid.
bool TProcRefinement::IsFinalized() const {
  return std::ranges::any_of(pairs_, [&](const TRefinementPair& pair) {
    // IsDecided stands before std::prev on purpose. From iteration_ 1 on it ensures two rounds at
    // least, which stepping back by two needs.
    const bool isLastPrint = pair.GetAction() == Kept || pair.GetAction() == Reverted;
    // Charts of neighbours end so, too.
    return isLastPrint && IsDecided(pair) && !std::prev(pair.GetRounds().end(), 2)->grid;
  });
}

// In round 0 an unknown colour founds a pair; in later rounds a known colour gets the measurement
// of its latest print. Gives the number of an action, or a negative one on failure.
int TProcRefinement::Generate(std::span<const double> device, const LabColour& measured) {
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector) return Refuse("Generate", kNoPress);
  const int index = FindPair(device);
  if (iteration_ > 0) {
    if (index < 0) return Number(None);
    TRefinementPair& pair = pairs_[index];
    if (pair.GetLast().measured) return Number(AlreadyRefined);
    // A measurement for a decided pair after a last print means that the host goes on. The
    // provisional decisions are settled and the round is raised, after which the pair may count as
    // undecided again. `pair` stays valid, because TakeBackMeasurements erases pairs in round 0
    // alone.
    if (IsDecided(pair) && IsFinalized() && EndLastPrint("Generate")) ++iteration_;
    return Number(IsDecided(pair) ? AlreadyRefined : corrector->Record(pair, measured));
  }
  // The first measurement of a colour stands; a repeated patch changes nothing in this round.
  if (index >= 0) return Number(AlreadyRefined);
  if (!IsColour(measured) || !AllFinite(device)) return Number(None);

  // Colours on top of tone curves print others between them as smoothly as these.
  const auto previous = HasColours() ? nullptr : GetPrevious();
  if (previous && tones_.IsEmpty()) tones_ = previous->tones_;
  // Without a previous refinement the colour is printed as it came. Otherwise the sheet was
  // printed through the previous one, and the round must know those inks.
  std::optional<Device> printed(std::in_place, device.begin(), device.end());
  if (!what_.previous.empty()) printed = ConvertThroughPrevious(device);
  if (!printed) {
    Refuse("Generate", "The previous refinement can't be read.");
    return -2;
  }
  // The target belongs to the colour asked for, the aim to the inks really printed. The two differ
  // only where the previous refinement changed the inks.
  const auto target = corrector->Predict(device), aim = corrector->Predict(*printed);
  if (!target || !aim) return -1;
  const RefinementRules rules = GetRules();
  // Made before `printed` is moved into the round.
  auto output = InkBytes(*printed, rules.rounding);
  TRefinementPair pair(GetInput(device), std::move(output), *target,
                       RefinementRound{.device = *std::move(printed),
                                       .aim = *aim,
                                       .action = FirstMeasurement,
                                       .measured = RoundLab(measured)});
  pair.JudgeMeasurements(rules);
  return Number(corrector->Record(pairs_.emplace_back(std::move(pair)), measured));
}

int TProcRefinement::GetNrSourceInks() {
  const TProcLink* const link = GetLink();
  return link ? link->GetProcLinkPar().source->GetNrInks() : 0;
}

// Makes a pair for a colour of the link's source. The link gives the inks printed by now, the
// source process gives the wanted colour, and the press is searched near those inks for a better
// match.
int TProcRefinement::GenerateForProcLink(std::span<const double> device) {
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector) return Refuse("GenerateForProcLink", kNoPress);
  TProcLink* const link = GetLink();
  if (!link) {
    Refuse("GenerateForProcLink", "The refinement has no link.");
    return -2;
  }
  TProc& source = *link->GetProcLinkPar().source;
  if (std::ssize(device) != source.GetNrInks()) return -1;
  LabColour wanted;
  if (source.ToLab(device, wanted, {.intent = GetRules().intent}) != 0) return -1;

  std::vector<std::uint8_t> inks(what_.inks);
  const auto asked = BytesForLink(device);
  if (link->ConvertAligned(asked.data(), 1, inks.data(), 1, 1) != 0) return -1;
  // Every colour has been made already when this answers.
  const Device printed = DeviceValues(inks);
  // Two source colours can come out of the link as the same bytes. The first one makes the pair
  // and later ones leave it alone.
  if (FindPair(printed) >= 0) return Number(AlreadyRefined);
  Device match = FindInksNear(*process_, wanted, isRelative_, printed);
  const auto aim = corrector->Predict(match);
  if (!aim) return -1;
  auto output = InkBytes(match);
  // The target is what the press is predicted to print with the matched inks, not `wanted`, so a
  // colour that the press can't reach isn't chased.
  pairs_.emplace_back(std::move(inks), std::move(output), *aim,
                      RefinementRound{.device = std::move(match), .aim = *aim, .action = LinkCorrected});
  return Number(AlreadyRefined);
}

// ---- rounds ----

int TProcRefinement::ProcessGridPoint(std::span<const double> device, std::span<const LabColour> labs,
                                      int mode) {
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector) return Refuse("ProcessGridPoint", kNoPress);
  const int index = FindPair(device);
  if (index < 0) return -2;
  using enum PairCorrector::BestPoint;
  // A mode other than 0 takes the kept point as the best one, and 0 takes the recorded one.
  const auto action = corrector->ProcessPoints(pairs_[index], labs, iteration_, mode != 0 ? kept : recorded);
  return action ? Number(*action) : -2;
}

// Decides on one pair before the rest of the sheet is known. The decision is provisional:
// EndLastPrint takes it back and judges the last print as a whole.
int TProcRefinement::Finalize(std::span<const double> device, const LabColour& measured) {
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector) return Refuse("Finalize", kNoPress);
  const int index = FindPair(device);
  if (index < 0) return Number(None);
  TRefinementPair& pair = pairs_[index];
  if (pair.GetLast().measured) return Number(AlreadyRefined);
  // Judged on a copy. If that gains no round, the stored pair stays as it was, without the
  // measurement.
  TRefinementPair decided = pair;
  const RefinementAction action = corrector->EvaluatePair(decided, measured, iteration_);
  if (decided.CountRounds() == pair.CountRounds()) return Number(action);
  // The measurement is stored beside the decision, so it is still there when the decision is taken
  // back.
  pair.SetMeasurement(RoundLab(measured), GetRules());
  pair.DecideForNow(std::move(decided));
  return Number(action);
}

// Replaces the decisions made patch by patch with one for the whole sheet. False means that the
// sheet had a fault and its measurements were dropped; with nothing to settle the answer is true.
bool TProcRefinement::EndLastPrint(std::string_view function) {
  if (std::ranges::none_of(pairs_, &TRefinementPair::IsDecidedForNow)) return true;
  const PairCorrector* const corrector = GetCorrector();
  if (!corrector) return true;
  std::vector<int> last;
  for (std::size_t i = 0; i < pairs_.size(); ++i) {
    // Noted before the next statement takes the decision back, as the pair can't be told from
    // others afterwards.
    if (pairs_[i].IsDecidedForNow()) last.push_back(static_cast<int>(i));
    pairs_[i].TakeBackDecision();
  }
  const JudgedPatches sheet = corrector->EvaluateTogether(pairs_, last, iteration_);
  if (!sheet.fault.empty()) {
    TakeBackMeasurements();
    Warn(function, "The last print doesn't count. " + sheet.fault);
    return false;
  }
  if (!sheet.slips.empty()) Warn(function, TellSlips(sheet.slips));
  return true;
}

// Undoes a faulty sheet so that it can be measured again. Base pairs are made without a
// measurement, so the erasing in round 0 leaves them and basePairs_ still fits.
void TProcRefinement::TakeBackMeasurements() {
  // In the first round colours come with their measurement.
  if (iteration_ == 0)
    std::erase_if(pairs_, [](const TRefinementPair& pair) { return pair.GetLast().measured.has_value(); });
  for (TRefinementPair& pair : pairs_) pair.TakeBackMeasurement();
}

// Closes a round. Provisional decisions are settled first, then the sheet is refined, then a
// global refinement is fitted to what its sections can print, and at last the round number rises.
int TProcRefinement::Iterate(int mode) {
  if (pairs_.empty()) return Refuse("Iterate", "No colour was measured.");
  if (!EndLastPrint("Iterate")) return -1;
  // Kept for the case that no sections can be made from the refined colours; the pairs then go
  // back to this state.
  const std::vector<TRefinementPair> measured = pairs_;
  JudgedPatches sheet;
  // Without a corrector the sheet stays empty, which counts as no fault, and the round still
  // advances.
  if (const PairCorrector* const corrector = GetCorrector())
    sheet = corrector->RefineTogether(pairs_, iteration_);
  if (!sheet.fault.empty()) {
    TakeBackMeasurements();
    return Refuse("Iterate", sheet.fault);
  }
  if (what_.isGlobal) {
    std::vector<std::vector<std::uint8_t>> printed;
    for (const TRefinementPair& pair : pairs_) printed.push_back(pair.GetOutput());
    const RefinedColours refined = GetColours(printed);
    const auto sections = SectionConverter::Make(refined, ImageCurves::Plain(what_.inks));
    if (!sections) {
      pairs_ = measured;
      return -1;
    }
    // `number` is used for refined.colours and for pairs_ alike, so GetColours must keep the order
    // of the pairs. A missed colour that neither follows others nor is settled takes what the
    // sections print; the others take it as eclipsed output, and only in mode 0.
    for (const auto& [number, printed] : FindMissedColours(*sections, refined.colours)) {
      TRefinementPair& pair = pairs_[number];
      if (!refined.colours[number].follows && !sections->IsSettled(pair.GetInput()))
        pair.SetPrinted(printed);
      else if (mode == 0)
        pair.SetEclipsedOutput(printed);
    }
  }
  if (!sheet.slips.empty()) Warn("Iterate", TellSlips(sheet.slips));
  // Written before iteration_ rises, so the log carries the number of the round that has just
  // ended.
  WriteCycleLog();
  // The previous refinement is exchanged for one that has just its tone curves and ink names; its
  // colours no longer take part.
  if (PrintsAsPrevious()) {
    const auto tones = std::make_shared<TProcRefinement>(
        GetLibrary(), NewRefinement{.inks = what_.inks, .inkSet = what_.inkSet});
    tones->tones_ = previous_->tones_;
    tones->inks_ = previous_->GetInkNames();
    previous_ = tones;
  }
  // Colours without a link begin with two rounds: the print that was measured first, and the next one.
  iteration_ += iteration_ == 0 && linkName_.empty() ? 2 : 1;
  return 0;
}

// Numbers for the host, which doesn't count the base pairs. With 40 of them, the pair at 42 is
// number 2.
std::vector<int> TProcRefinement::GetIndicesToRefine() const {
  std::vector<int> indices;
  for (std::size_t i = basePairs_; i < pairs_.size(); ++i)
    if (!pairs_[i].IsOnTarget() && !IsUnused(pairs_[i].GetAction()))
      indices.push_back(static_cast<int>(i - basePairs_));
  return indices;
}

// Numbered as in GetIndicesToRefine, for pairs whose latest round has a grid.
std::vector<TProcRefinement::PrintedGrid> TProcRefinement::GetGridPoints() const {
  std::vector<PrintedGrid> grids;
  for (std::size_t i = basePairs_; i < pairs_.size(); ++i)
    if (const auto& grid = pairs_[i].GetLast().grid)
      grids.push_back({static_cast<int>(i - basePairs_), grid->points});
  return grids;
}
