/*
 * Makes tone curves from a measured chart, fits refined colours to new curves and judges the ramps
 * that the curves came from. SetLinearizationCurves checks the chart in steps and changes nothing
 * until the last check has passed; then it stores curves for fixed targets or hands those made for
 * the process to ReplaceTones. That compares old curves, new curves and the effect of the colours
 * on each ink alone, and rewrites the output of the colours so that no tone is corrected twice.
 * GetLinearizationStatus only reads the result.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "cgats/column_inks.h"
#include "cgats/judged_sheet.h"
#include "cgats/table_patch.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/curves/tonecurve.h"
#include "process/tproc.h"
#include "refinement/measured_sheet.h"
#include "refinement/refined_colour.h"
#include "refinement/refinement_converter.h"
#include "refinement/tprocrefinement.h"

using Status = TQor::TLinearizationChannelStatus;

namespace {

// The place of each value follows from how many there are, so the 101 percentages of a tone
// correction and the 256 of a printed ramp both fit.
ToneCurve CurveOf(std::span<const double> percents) {
  DotGainData data{.keep100 = 0};
  for (std::size_t i = 0; i < percents.size(); ++i)
    data.pairs.push_back({InputOf(i, percents.size()), percents[i]});
  return MakeToneCurve(data);
}

// What colours make of one ink alone, in percent.
std::vector<double> PrintRamp(const LinkConverter& colours, int ink, int inks) {
  // Pixels lie one after another with a byte for each ink, hence the step of `inks` below. With 4
  // inks, byte 128 of ink 1 stands at 128 * 4 + 1 = 513. The ramp is converted in place.
  std::vector<std::uint8_t> ramp(256 * std::size_t(inks));
  for (std::size_t byte = 0; byte < 256; ++byte) ramp[byte * inks + ink] = static_cast<std::uint8_t>(byte);
  const auto planes = PlanesOf(ramp.data(), inks);
  const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
  colours.Convert({.in = in, .inStep = inks, .out = planes, .outStep = inks, .count = 256});
  std::vector<double> percents;
  for (std::size_t byte = 0; byte < 256; ++byte) percents.push_back(ramp[byte * inks + ink] / 2.55);
  return percents;
}

// Where a colour of the chart has this ink alone, in percent. Between them ramps are guesses.
std::vector<double> FindTones(std::span<const TRefinementPair> pairs, int ink) {
  std::vector<double> percents;
  for (const TRefinementPair& pair : pairs) {
    // The ink is alone when all others are 0: of four inks, 0, 128, 0, 0 counts for the second one
    // and gives 128 / 2.55 = 50.2 percent.
    const auto& inks = pair.GetInput();
    if (inks[ink] > 0 && std::ranges::count(inks, 0) == std::ssize(inks) - 1)
      percents.push_back(inks[ink] / 2.55);
  }
  return percents;
}

// How an ink rises by two tone curves, and what refined colours make of it where it is alone.
struct ReplacedTone {
  ToneCurve before, after, ofColours;

  // The new curve gives what the old one gave. Solid ink stays solid, wherever the two end.
  ToneCurve KeepInks() const {
    // If the old curve made 60 of 50 percent and the new one makes 60 of 55, then 50 becomes 55
    // and the same ink is printed. 100 is looked up as 100, because an old curve that ends at 95
    // would otherwise pull solids down.
    return [was = before, is = after](double percent) {
      return InverseOf(is, percent < 100 ? was(percent) : 100);
    };
  }
  // The new curve does what the colours did on top of the old one.
  ToneCurve LeaveOutColours() const {
    // Goes back from what the colours print to what was asked for. If they made 45 of 40 percent,
    // 45 becomes 40 again, and the new curve alone decides how that prints.
    return [colours = ofColours](double percent) { return InverseOf(colours, percent); };
  }
};

// How far the press has changed since the colours were refined, in percent of ink.
class PressToneChanges {
 public:
  void Add(const ReplacedTone& tone, std::span<const double> percents) {
    constexpr double kSolid = 99;  // the colour may have wanted more
    for (const double percent : percents) {
      const double printed = tone.ofColours(percent);
      if (printed > kSolid) continue;
      // Compares the ink by colours and old curve with the ink by the new curve alone. If colours
      // make 54 of 50 percent and the old curve 60 of 54, a new curve that makes 60 of 50 shows no
      // change.
      sum_ += std::abs(tone.before(printed) - tone.after(percent));
      ++count_;
    }
  }
  // Noise is less, and what colours do about the paper.
  bool AreVisible() const { return sum_ > count_; }

 private:
  double sum_ = 0;
  int count_ = 0;
};

}  // namespace

// Presses of other inks tell by their profile what these look like.
std::string TProcRefinement::FindExchangedInks(std::span<const InkRamp> ramps) const {
  const std::vector<TQor::InkSetInk> inks = GetInks();
  std::vector<InkLook> looks = GetUsualLooks(inks);
  if (HasPress()) {
    // Relative colours are measured from the paper, which is therefore plain white here. In device
    // values 1 is no ink and 0 is solid.
    SolidsOnPaper ofProcess{.paper = {100, 0, 0}, .inks = std::vector<LabColour>(what_.inks)};
    for (int ink = 0; ink < what_.inks; ++ink) {
      std::vector<double> solid(what_.inks, 1.0);
      solid[ink] = 0;
      if (process_->ToLab(solid, ofProcess.inks[ink], {.intent = TQor::RenderingIntent::Relative}) != 0)
        return {};
    }
    looks = FindLooks(ofProcess);
  }
  // Each ramp runs from the paper to solid ink, so its first colour is the paper and its last one
  // the solid.
  SolidsOnPaper solids{.paper = ramps[0][0], .inks = {}};
  for (const InkRamp& ramp : ramps) solids.inks.push_back(ramp.back());
  return TellExchangedInks(inks, looks, solids);
}

int TProcRefinement::SetLinearizationCurves(const TCgats& measured, const std::vector<double>& targets,
                                            bool equalize) {
  constexpr std::string_view kHere = "SetLinearizationCurves";
  if (measured.GetNrProcessColors() + measured.GetNrSpotColors() == 0)
    return Refuse(kHere, TellNoDeviceValues(measured));
  if (const std::string others = TellOtherScale(measured); !others.empty()) return Refuse(kHere, others);
  // Columns are brought into the order of GetInks, so that from here on the index of a ramp is the
  // index of a device value.
  const TCgats ordered = WithLabs(*GetLibrary(), OrderColumns(measured, GetNamedInks(measured), GetInks()));
  if (!FindInkRamps(ordered, what_.inks))
    return Refuse(kHere, "The chart has no ramp of each ink in steps of two percent.");
  const JudgedSheet sheet = JudgeSheet(ordered);
  if (!sheet.fault.empty()) return Refuse(kHere, sheet.fault);
  // Ramps are looked up again, because the curves are to come from the judged chart and not from
  // the one that was handed in.
  const auto ramps = FindInkRamps(*sheet.chart, what_.inks);
  if (const std::string exchanged = FindExchangedInks(*ramps); !exchanged.empty())
    return Refuse(kHere, exchanged);
  // Fixed targets belong to no particular press, so the white of the paper is compared only
  // without them.
  if (!what_.toneTargets && process_)
    if (const std::string other = TellOtherWhite(*process_, White::ofLight, ramps->front()[0]);
        !other.empty())
      return Refuse(kHere, other);
  if (!sheet.slips.empty()) Warn(kHere, TellSlips(sheet.slips));
  if (what_.toneTargets) {
    using enum ToneCorrection::Steps;
    // Targets of the call win over those stored with the refinement, which stay unchanged.
    tones_ = ToneCorrection::ToTargets(targets.empty() ? *what_.toneTargets : targets, *ramps,
                                       equalize ? ofColour : ofInk);
    return 0;
  }

  // Curves under colours that were refined without any print something else for all of them.
  const auto previous = HasColours() ? nullptr : GetPrevious();
  const TProcRefinement& printing = previous ? *previous : *this;
  if (printing.HasColours() && printing.tones_.IsEmpty())
    return Refuse(kHere, "Its colours were refined without tone curves. Begin a new refinement with them.");
  auto tones = HasPress() ? ToneCorrection::ToProcess(*process_, *ramps, GetRules()) : std::nullopt;
  if (!tones) return Refuse(kHere, "Only a press whose chart was measured tells how its inks rise.");
  ReplaceTones(*std::move(tones));
  // The cached converter contains colours that were adapted to the former curves.
  throughPrevious_ = nullptr;
  return 0;
}

// Swaps the curves first, then adapts the colours to them. Nothing needs adapting without colours,
// without former curves or when the curves are equal. Otherwise the new correction must have a
// curve for each ink.
void TProcRefinement::ReplaceTones(ToneCorrection tones) {
  const ToneCorrection before = std::exchange(tones_, std::move(tones));
  if (pairs_.empty() || before.IsEmpty() || before.curves == tones_.curves) return;
  std::vector<std::vector<std::uint8_t>> printed;
  for (const TRefinementPair& pair : pairs_) printed.push_back(pair.GetOutput());
  // Plain curves leave the tone correction out, so the ramps show what the colours do by
  // themselves.
  const auto colours = MakeColourConverter(GetColours(printed), ImageCurves::Plain(what_.inks));
  // Without a converter the outputs stay as they are, under the new curves.
  if (!colours) return;
  // Where black is off, colours change other inks.
  const int black = process_ && what_.inks > 1 ? process_->GetKInk() : -1;
  std::vector<ReplacedTone> replaced;
  PressToneChanges changes;
  for (int ink = 0; ink < what_.inks; ++ink) {
    const ReplacedTone& tone =
        replaced.emplace_back(ReplacedTone{.before = CurveOf(before.curves[ink]),
                                           .after = CurveOf(tones_.curves[ink]),
                                           .ofColours = CurveOf(PrintRamp(*colours, ink, what_.inks))});
    if (ink != black) changes.Add(tone, FindTones(pairs_, ink));
  }
  // One decision holds for all inks, black included, although black has no say in it.
  std::vector<ToneCurve> percents;
  for (const ReplacedTone& tone : replaced)
    percents.push_back(changes.AreVisible() ? tone.LeaveOutColours() : tone.KeepInks());
  for (TRefinementPair& pair : pairs_) pair.ReplaceTones(percents);
}

int TProcRefinement::GetLinearizationStatus(std::vector<Status>& channels, Status& paper,
                                            double paperTolerance, double hueTolerance,
                                            double solidTolerance) const {
  // Both answers are reset first, so after -1 there are no channels and the paper is not checked.
  channels.clear();
  paper = Status::NotChecked;
  if (tones_.IsEmpty()) return -1;
  // Curves for fixed targets have no process to be compared with, so they count as in tolerance.
  if (HasOnlyTones()) {
    channels.assign(what_.inks, Status::InTolerance);
    paper = Status::InTolerance;
    return 0;
  }
  if (!process_) return -1;
  const auto inks = GetInks();
  // Held until the end of the call, as the check gets a bare pointer to its curves.
  const auto previous = GetPrevious();
  const auto status = CheckTones(tones_, {.process = *process_,
                                          .inks = inks,
                                          .previous = previous ? &previous->tones_ : nullptr,
                                          .rules = GetRules(),
                                          .paperTolerance = paperTolerance,
                                          .hueTolerance = hueTolerance,
                                          .solidTolerance = solidTolerance});
  if (!status) return -1;
  channels = status->inks;
  paper = status->paper;
  return 0;
}
