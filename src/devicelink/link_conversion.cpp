/*
 * Converts colours of a source process to inks of a press, one at a time. Values are 1 for no ink
 * and 0 for solid, so a smaller number is more ink. Convert finds the Lab colour of the source,
 * the inks that print it and the black among them, then refines, cleans and limits these. Stages
 * holds what conversions share, partly made on demand; a Conversion has buffers of its own,
 * colour_ and black_, which many methods overwrite. Methods that prepare a link, like FindDarkest,
 * FindPaper and FindWaysToBlackAlone, run the same steps on chosen colours.
 */
#include "devicelink/link_conversion.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "ink/tprocunified.h"
#include "platform/numeric/geometry.h"
#include "separation/ink_refinement.h"

using TQor::BlackGeneration;

namespace {

// Values of 1 are counted, and black adds one when it isn't 1: {1, 1, 1, 0.4} gives 3 + 1 = 4 and
// is black alone, {1, 1, 0.5, 0.4} gives 3 and is not. Bare paper gives 4 + 0 and passes as well.
bool IsBlackAlone(std::span<const double> device, int black) {
  return std::ranges::count(device, 1.0) + (device[black] != 1) == std::ssize(device);
}

}  // namespace

bool LinkPipeline::Stages::KeepsAmountOfBlack() const {
  return GetPar().blackMap == BlackGeneration::SameAmount || GetPar().blackMap == BlackGeneration::SamePure;
}

// When this is true without KeepsAmountOfBlack, smoothBlack exists; AskForBlack uses it without a
// test.
bool LinkPipeline::Stages::FollowsBlack() const {
  return sourceBlack >= 0 && GetPar().gcr->IsEmpty() && (KeepsAmountOfBlack() || smoothBlack);
}

// Null for links that are printed already; BlackOfSet and FitShadows then do without it.
const ClassicBlack* LinkPipeline::Stages::GetClassicBlack() const {
  const auto make = [this] { return ClassicBlack::Make(*processes, limit ? &*limit : nullptr); };
  return isPrinted ? nullptr : classicBlack->Get({}, make)->get();
}

// Shows many colours in one call to save time. Convert should then get them in the same order. It
// is a help and no duty: FindLab compares the values, and computes a colour by itself when it is
// another one.
void LinkPipeline::Conversion::Expect(std::span<const double> colours) {
  // Such links ask for none of them, or for few.
  if (stages_.isPrinted || stages_.passesBlack) return;
  next_ = 0;
  expected_.assign(colours.begin(), colours.end());
  shown_.resize(3 * colours.size() / colour_.size());
  // Without expected colours next_ stays 0, and FindLab shows each colour singly.
  if (!stages_.processes->ShowSource(expected_, shown_)) expected_.clear();
}

bool LinkPipeline::Conversion::Convert(std::span<const double> source, std::span<double> destination) {
  // Counts the calls up to the number of expected colours, so that next_ - 1 is the place of the
  // current one.
  if (next_ * colour_.size() < expected_.size()) ++next_;
  if (!Print(source, destination)) return false;
  if (stages_.cleaner && !Clean(source, destination)) return false;
  // The limit comes last, since refinement and cleaning both change the amounts of ink.
  return KeepLimit(destination);
}

bool LinkPipeline::Conversion::ConvertWithBlack(std::span<const double> source, double leastBlack,
                                                std::span<double> destination) {
  // An upper bound for the value of black, hence a lower one for its ink; BlackFor applies it. It
  // holds for one colour and goes back to 1, which asks for nothing, even after a failure.
  leastBlack_ = leastBlack;
  const bool isDone = Convert(source, destination);
  leastBlack_ = 1;
  return isDone;
}

bool LinkPipeline::Conversion::Print(std::span<const double> source, std::span<double> destination) {
  if (!stages_.isPrinted && !PrintSource(source, destination)) return false;
  return Refine(stages_.isPrinted ? source : destination, destination);
}

bool LinkPipeline::Conversion::FindColour(std::span<const double> source, ColorOut lab) {
  std::ranges::copy(source, colour_.begin());
  if (stages_.passesBlack) stages_.RemoveBlack(colour_);
  return FindLab(colour_, lab);
}

bool LinkPipeline::Conversion::FindLab(std::span<const double> source, ColorOut lab) const {
  // Values must be equal exactly. A colour from Expect and one shown here are both still as shown,
  // and go through the same two steps below.
  if (next_ > 0 &&
      std::ranges::equal(source, std::span(expected_).subspan((next_ - 1) * source.size(), source.size())))
    std::copy_n(&shown_[3 * (next_ - 1)], 3, lab.begin());
  else if (!stages_.processes->ShowSource(source, lab))
    return false;
  stages_.processes->FromShown(lab);
  CompensateBlackPoint(lab, stages_.sourceBlack >= 0 ? GetVisible(source)[stages_.sourceBlack] : 1);
  return true;
}

void LinkPipeline::Conversion::CompensateBlackPoint(ColorOut lab, double sourceBlack) const {
  if (!stages_.compensation) return;
  // Without black on the press, or with black that goes its own way, the other inks meet their like.
  const bool isOfBlack = stages_.passesBlack || stages_.blackAlone == BlackAlone::replaced;
  stages_.compensation->Apply(lab, isOfBlack ? 1 - sourceBlack : 1);
}

bool LinkPipeline::Conversion::PrintLab(ColorIn asked, std::span<const double> source,
                                        std::span<double> device) {
  // The first four inks are tried alone. When they miss the colour, what they left in `device` is
  // overwritten by the way with all inks.
  if (firstFour_ && PrintWithFirstFour(asked, source, device)) return true;
  if (!PrintAsAny(asked, source, device)) return false;
  if (!stages_.keepsPaper) return true;
  const auto& paper = GetPaper();
  if (paper && !paper->ink.empty()) KeepPaper(*paper, asked, device);
  // Paper that could not be found is an error, while paper that needs no ink has an empty list and
  // changes nothing.
  return paper.has_value();
}

bool LinkPipeline::Conversion::PrintWithFirstFour(ColorIn asked, std::span<const double> source,
                                                  std::span<double> device) {
  constexpr double kMet = 0.125;  // as near as inks are found
  // The other conversion has a state of its own, so the wishes for black of this colour are handed
  // over each time.
  firstFour_->blackOfSource_ = blackOfSource_;
  firstFour_->leastBlack_ = leastBlack_;
  double missed;
  return firstFour_->PrintLab(asked, source, device) && FindMissed(asked, device, missed) &&
         missed < stages_.GetPar().tolerance + kMet;
}

const std::optional<LinkPipeline::Stages::Paper>& LinkPipeline::Conversion::GetPaper() const {
  // Needs a conversion of its own: callers are in the middle of a colour, and FindPaper overwrites
  // colour_ and black_.
  return *stages_.paper.Get({}, [this] { return Conversion(stages_).FindPaper(); });
}

std::array<double, 3> LinkPipeline::Conversion::FindLabOfShown(ColorIn shown, double sourceBlack) const {
  std::array<double, 3> lab{shown[0], shown[1], shown[2]};
  stages_.processes->FromShown(lab);
  CompensateBlackPoint(lab, sourceBlack);
  return lab;
}

bool LinkPipeline::Conversion::ConvertShown(ColorIn shown, std::optional<double> black,
                                            std::span<double> destination) {
  // Black that goes its own way is left out while the inks are found, as if the source had none,
  // and added afterwards. Otherwise its amount stands in for the source, which PrintLab gets empty
  // here.
  blackOfSource_ = black && stages_.passesBlack ? 1 : black;
  const auto lab = FindLabOfShown(shown, blackOfSource_.value_or(1));
  if (!PrintLab(lab, {}, destination)) return false;
  if (black && stages_.passesBlack) AddBlack(*black, destination);
  // Marking comes after the limit, since it replaces all inks of the colour on purpose.
  return Refine(destination, destination) && KeepLimit(destination) && Mark(lab, destination);
}

double LinkPipeline::Conversion::FindBlackOfSource(std::span<const double> source, double least) const {
  const std::vector<double> visible = GetVisible(source);
  const bool isApart = stages_.passesBlack || stages_.blackAlone == BlackAlone::replaced;
  // Black that is handled apart is the source's own; otherwise it is what the link would ask for,
  // and 1, no black, when it asks for nothing.
  return isApart ? visible[stages_.sourceBlack] : AskForBlack(visible, least).value_or(1);
}

std::optional<double> LinkPipeline::Conversion::FindLeastBlack(ColorIn shown) {
  auto lab = FindLabOfShown(shown);
  // The inks in black_ are of no interest here; what counts is how the shadows of `lab` were
  // fitted.
  return FitShadows(lab, black_) ? std::optional(BlackOfSet(lab)) : std::nullopt;
}

bool LinkPipeline::Conversion::FindMissed(ColorIn asked, std::span<const double> device,
                                          double& difference) const {
  std::array<double, 3> printed;
  if (!stages_.processes->PrintedToLab(device, printed)) return false;
  difference = vect_distance(asked.data(), printed.data(), printed.size());
  return true;
}

bool LinkPipeline::Conversion::MarkSource(std::span<const double> source, std::span<double> device) {
  std::array<double, 3> lab;
  return stages_.marked == Stages::Marked::none || (FindColour(source, lab) && Mark(lab, device));
}

// By what the inks reach, whatever else is done on purpose. Paper lies under all other colours, and stays.
bool LinkPipeline::Conversion::Mark(ColorIn lab, std::span<double> device) {
  using enum Stages::Marked;
  constexpr double kSame = 0.01, kBeyond = -0.5;
  if (stages_.marked == none) return true;
  double distance = 0;
  // Whatever black was asked for the last colour must not decide whether this one can be reached.
  separation_.map.blackValue.reset();
  if (!GetPaper() || !separation_.FindInks(lab, black_, distance) ||
      (stages_.limit && !stages_.limit->Apply(black_, distance)))
    return false;
  if (vect_distance(GetPaper()->lab.data(), lab.data(), lab.size()) < kSame) return true;
  // A distance below -0.5 means that the inks don't reach the colour. With -2 a link that marks
  // unprintable colours prints all solids here, and one that marks printable colours leaves the
  // inks alone.
  if (stages_.marked == (distance < kBeyond ? unprintable : printable)) std::ranges::fill(device, 0.0);
  return true;
}

// A table for images may bring black there by itself: where the straight line through its dark greys gets
// as dark, it has made room already.
std::optional<double> LinkPipeline::Conversion::FindDarkest() {
  if (stages_.passesBlack && !IsForImages(stages_.GetPar().intent)) {
    std::ranges::fill(black_, 1.0);
    black_[stages_.black] = 0;
    for (const int ink : stages_.colours) black_[ink] = 0;
    return FindPrintedLightness();
  }
  // Lightness 0 asks for more than the press can do, so the answer is the darkest that it prints.
  const auto darkest = PrintGrey(0);
  if (!darkest) return std::nullopt;
  // The darkest can have a hue. What is printed for a grey as dark has none.
  if (!IsForImages(stages_.GetPar().intent)) return PrintGrey(*darkest);
  constexpr double kShadows = 10;
  const double dark = *darkest + kShadows, light = *darkest + 3 * kShadows;
  const auto printedDark = PrintGrey(dark), printedLight = PrintGrey(light);
  if (!printedDark || !printedLight) return std::nullopt;
  if (*printedDark >= *printedLight) return darkest;
  // Follows the line through both greys down to the darkest. With 10 as the darkest, greys of 20
  // and 40 that print as 24 and 40 give 20 - 14 * 20 / 16 = 2.5. A line that doesn't rise has no
  // such place, hence the test before.
  const double asked = dark - (*printedDark - *darkest) * (light - dark) / (*printedLight - *printedDark);
  return std::clamp(asked, 0.0, *darkest);
}

bool LinkPipeline::Conversion::FindGroundUnderBlack(double& ground, double& tintBeside) {
  constexpr double kLightTint = 0.1;
  // In a narrower one, the steps of a vignette on kraft would show.
  constexpr double kTintOnOtherPaper = 0.12;
  std::array<double, 3> asked, lab;
  std::ranges::fill(colour_, 1.0);
  if (!FindLab(colour_, asked) || !PrintColour(colour_, black_)) return false;
  if (!stages_.processes->PrintedToLab(black_, lab)) return false;
  // Prints the white of the source and compares it with pure white. On coloured or grey paper
  // black has to grow up to solid before it counts as alone, on white paper a tint of 0.1 is
  // enough. `tintBeside` is left as it was unless the paper differs from what was asked.
  ground = std::hypot(lab[0] - 100, lab[1], lab[2]) > kOtherPaper ? 1 : kLightTint;
  if (vect_distance(asked.data(), lab.data(), lab.size()) > kOtherPaper) tintBeside = kTintOnOtherPaper;
  return true;
}

bool LinkPipeline::Conversion::FindWaysToBlackAlone(std::vector<double>& ways,
                                                    std::vector<std::array<double, 3>>& ofColours) {
  std::ranges::fill(colour_, 1.0);
  // Both ends are included, so there is one row more than kLevelsOfBlack, and each level has a
  // next one to interpolate with.
  for (int level = 0; level <= kLevelsOfBlack; ++level) {
    const double black = colour_[stages_.sourceBlack] = 1 - static_cast<double>(level) / kLevelsOfBlack;
    if (!PrintColour(colour_, black_)) return false;
    const bool isKept = stages_.blackAlone == BlackAlone::kept;
    const bool followsColours = std::ssize(black_) > kInksWithBlack;
    std::array<double, 3> start, end;
    if (followsColours && !stages_.processes->PrintedToLab(black_, start)) return false;
    const std::vector<double> before = black_;
    for (int ink = 0; ink < std::ssize(black_); ++ink)
      black_[ink] = isKept ? PureBlackOf(black, ink) : WithoutBlack(black, ink);
    if (!isKept && followsColours && !KeepGrey(black, start)) return false;
    // One row per level: how far each ink has to go from its normal print to black alone, or to a
    // print without black. MoveTowardsBlackAlone finds a row at level times number of inks.
    for (std::size_t ink = 0; ink < black_.size(); ++ink) ways.push_back(black_[ink] - before[ink]);
    if (!followsColours) continue;
    if (!stages_.processes->PrintedToLab(black_, end)) return false;
    // With more inks, the way of the colour is stored as well, since steps of single inks don't
    // add up to it.
    ofColours.push_back({end[0] - start[0], end[1] - start[1], end[2] - start[2]});
  }
  return true;
}

bool LinkPipeline::Conversion::PrintAsAny(ColorIn asked, std::span<const double> source,
                                          std::span<double> device) {
  std::array<double, 3> lab{asked[0], asked[1], asked[2]};
  // Changes `lab` to what the press can show before inks are sought. ChangeBlack needs the inks,
  // and therefore comes last.
  if (!FitShadows(lab, device)) return false;
  if (!(stages_.profile ? FindInksByProfile(lab, device) : FindInks(lab, source, device))) return false;
  if (stages_.processes->ChangesBlack() && !ChangeBlack(lab, source, device)) return false;
  return true;
}

std::optional<LinkPipeline::Stages::Paper> LinkPipeline::Conversion::FindPaper() {
  Stages::Paper paper;
  std::ranges::fill(colour_, 1.0);
  if (!stages_.GetPar().source->IsPseudoProc() && !FindLab(colour_, paper.lab)) return std::nullopt;
  // PrintAsAny and not PrintLab, which would ask for the paper again while it is being found.
  if (!PrintAsAny(paper.lab, colour_, black_)) return std::nullopt;
  // Nothing is printed for white, so `ink` stays empty and KeepPaper isn't called.
  if (std::ranges::count(black_, 1.0) == std::ssize(black_)) return paper;
  for (const double value : black_) paper.ink.push_back(1 - value);
  return paper;
}

std::optional<double> LinkPipeline::Conversion::PrintGrey(double lightness) {
  // The grey is also given as a source colour, so that rules which follow the source's black see
  // something that fits.
  std::ranges::fill(colour_, lightness / 100);
  return PrintLab(std::array{lightness, 0.0, 0.0}, colour_, black_) ? FindPrintedLightness() : std::nullopt;
}

std::optional<double> LinkPipeline::Conversion::FindPrintedLightness() {
  std::array<double, 3> lab;
  // The limit works on black_ itself: the lightness is that of the inks as they would be printed.
  if (stages_.limit && !stages_.limit->Apply(black_)) return std::nullopt;
  return stages_.processes->PrintedToLab(black_, lab) ? std::optional(lab[0]) : std::nullopt;
}

bool LinkPipeline::Conversion::Refine(std::span<const double> printed, std::span<double> destination) {
  if (stages_.inkSaver && !stages_.inkSaver->Separate(printed, destination)) return false;
  if (!stages_.refinement) return true;
  const int black = stages_.processes->GetBlackInk();
  const double before = black < 0 ? 1 : destination[black];
  // Inks before the refinement, which refinedBlack needs beside the refined ones.
  std::ranges::copy(destination, black_.begin());
  stages_.refinement->Apply(destination);
  if (stages_.refinedBlack) stages_.refinedBlack->ApplyToDevice(black_, destination);
  // Refinement may not push black beyond the most of the press, unless it was there before. With
  // at most 0.9 of black, 0.3 refined to 0.05 becomes 0.1; if it was 0.05 already, it stays.
  if (black >= 0)
    destination[black] =
        std::max(destination[black], std::min(before, 1 - stages_.processes->GetMostInk().black));
  return true;
}

bool LinkPipeline::Conversion::KeepLimit(std::span<double> destination) const {
  return !stages_.limit || stages_.limit->Apply(destination);
}

bool LinkPipeline::Conversion::ChangeSolids(std::span<const double> source,
                                            std::span<double> destination) const {
  const TProcLinkPar& par = stages_.GetPar();
  if (!par.unified || par.solids.empty()) return true;
  const auto makeSample = [this] {
    // Each sampler gets a conversion of its own, as the buffers can't be shared; the shared
    // pointer keeps it alive in every copy of the function.
    return [conversion = std::make_shared<Conversion>(stages_)](std::span<const double> colour,
                                                                std::span<double> printed, double*) {
      return conversion->Convert(colour, printed) ? 0 : -1;
    };
  };
  const auto* const solids = stages_.solids.Get(
      {}, [&] { return UDLSolidCorrection::Make(par, PrintBySample(par, makeSample, false)); });
  if (!*solids) return false;
  (*solids)->ApplyToDevice(source, destination);
  // Corrected solids can need more ink than before, so the limit is applied once more.
  return KeepLimit(destination);
}

void LinkPipeline::Conversion::AddBlack(double sourceBlack, std::span<double> destination) const {
  // A table for many inks may have given black already to the others.
  const double own = destination.size() > 4 ? destination[stages_.black] : 1;
  // Values multiply like dots printed over each other: 0.8 from the table and 0.5 from the curve
  // give 0.4. With up to four inks only the curve counts.
  destination[stages_.black] = own * stages_.pureBlack->At(sourceBlack);
}

bool LinkPipeline::Conversion::PrintSource(std::span<const double> source, std::span<double> destination) {
  std::ranges::copy(source, colour_.begin());
  if (stages_.passesBlack) stages_.RemoveBlack(colour_);
  const auto visible = GetVisible(source);
  // Black that is alone and fully so gets no inks from the colour search, just pure black on empty
  // inks. Black with a partial share takes the normal way and is moved towards that state at the
  // end.
  const bool isKept = stages_.blackAlone == BlackAlone::kept && IsBlackAlone(visible, stages_.sourceBlack) &&
                      ShareOfBlackAlone(visible) == 1;
  if (isKept) std::ranges::fill(destination, 1.0);
  if (!isKept && !(stages_.passesBlack ? PrintUnderBlack(destination) : PrintColour(colour_, destination)))
    return false;
  if (isKept || stages_.passesBlack) {
    AddBlack(visible[stages_.sourceBlack], destination);
    return true;
  }
  return stages_.towardsBlackAlone.empty() || MoveTowardsBlackAlone(visible, destination);
}

bool LinkPipeline::Conversion::FitShadows(ColorOut lab, std::span<double> device) const {
  if (!separation_.FindPrintedColour(lab, device)) return false;
  // The dark end is limited before ClassicBlack lifts the shadows, which works on the colour left
  // by this.
  if (stages_.smoothBlack && stages_.processes->IsRelative()) stages_.smoothBlack->LimitDarkColour(lab);
  // The compensation has made room for the shadows already.
  if (const auto* const black = stages_.compensation ? nullptr : stages_.GetClassicBlack())
    black->LiftShadows(lab);
  return true;
}

double LinkPipeline::Conversion::BlackOfSet(ColorIn lab) const {
  const ClassicBlack* const black = stages_.GetClassicBlack();
  return black ? black->BlackOf(lab) : 1;
}

bool LinkPipeline::Conversion::FindInks(ColorIn lab, std::span<const double> source,
                                        std::span<double> device) {
  // An empty value leaves the amount of black to the separation.
  separation_.map.blackValue = BlackFor(lab, source);
  double distance = 0;
  return separation_.FindInks(lab, device, distance);
}

bool LinkPipeline::Conversion::FindInksByProfile(ColorIn lab, std::span<double> device) const {
  std::array<double, 3> xyz;
  stages_.processes->GetLabSpace().LabToXYZ(lab, xyz);
  return stages_.profile->FindInksByTable(xyz, device, stages_.ofProfile) == 0;
}

// Black that goes its own way belongs to no clean colour.
bool LinkPipeline::Conversion::Clean(std::span<const double> source, std::span<double> device) {
  std::ranges::copy(source, colour_.begin());
  if (!stages_.passesBlack) return CleanColour(device);
  stages_.RemoveBlack(colour_);
  // Black is hidden while the colour is cleaned and put back afterwards, even when cleaning fails.
  const double black = std::exchange(device[stages_.black], 1);
  const bool isClean = CleanColour(device);
  device[stages_.black] = black;
  return isClean;
}

// Halfway between clean inks and others, a press of many inks would print another colour than with either.
bool LinkPipeline::Conversion::CleanColour(std::span<double> device) {
  std::ranges::copy(device, black_.begin());
  std::array<double, 3> change, lab;
  if (!stages_.cleaner->ApplyToDevice(colour_, device, change) || std::ssize(device) <= kInksWithBlack)
    return true;
  if (!stages_.processes->PrintedToLab(black_, lab)) return false;
  // The aim is the colour that the inks printed before, kept in black_, moved by the change that
  // the cleaner tells. ChangeInks then looks for it from the cleaned inks.
  for (int i = 0; i < 3; ++i) lab[i] += change[i];
  return stages_.processes->ChangeInks(lab, device);
}

bool LinkPipeline::Conversion::PrintColour(std::span<const double> source, std::span<double> device) {
  std::array<double, 3> lab;
  return FindLab(source, lab) && PrintLab(lab, GetVisible(source), device);
}

// The other inks don't depend on black that goes its own way, and tables ask for the same ones with many
// amounts of it.
bool LinkPipeline::Conversion::PrintUnderBlack(std::span<double> device) {
  constexpr std::size_t kRemembered = 1024;
  underBlack_.resize(kRemembered);
  std::size_t place = 0;
  for (const double value : colour_) place = 31 * place + std::hash<double>()(value) % 8191;
  // A table with one colour per place: another colour at the same place replaces it. The whole
  // colour is compared, so a clash costs time but gives no wrong inks.
  auto& [colour, inks] = underBlack_[place % kRemembered];
  if (colour_ != colour) {
    inks.assign(device.size(), 1);
    // Cleared first, so that a failure doesn't leave the old colour beside new inks.
    colour.clear();
    if (!PrintColour(colour_, inks)) return false;
    colour = colour_;
  }
  std::ranges::copy(inks, device.begin());
  return true;
}

std::vector<double> LinkPipeline::Conversion::GetVisible(std::span<const double> source) const {
  std::vector<double> visible(source.begin(), source.end());
  HideInks(stages_.opaqueInks, visible);
  // Channels that belong to a main one are folded into it: 0.5 in the main and 0.8 in the other
  // give 0.4, and the other is emptied.
  for (std::size_t ink = 0; ink < visible.size(); ++ink)
    if (const std::size_t main = stages_.mainChannels[ink]; main != ink)
      visible[main] *= std::exchange(visible[ink], 1.0);
  return visible;
}

std::optional<double> LinkPipeline::Conversion::AskForBlack(std::span<const double> source,
                                                            double least) const {
  if (!stages_.FollowsBlack()) return std::nullopt;
  // Black set by ConvertShown goes before that of the source. Without either, nothing is asked
  // for.
  if (blackOfSource_ || source.empty()) return blackOfSource_;
  const double black =
      stages_.spotBlack ? stages_.spotBlack->PredictBlack(source, least) : source[stages_.sourceBlack];
  return stages_.KeepsAmountOfBlack() ? black : stages_.smoothBlack->GetBlackOfSource(source, black);
}

std::optional<double> LinkPipeline::Conversion::BlackFor(ColorIn lab, std::span<const double> source) const {
  auto black = BlackBesideOthers(lab, source);
  // Where black stands nearly alone, it is to do most of the work already.
  if (black && stages_.blackAlone == BlackAlone::kept && stages_.pureBlack && !source.empty())
    black = std::lerp(*black, std::min(*black, stages_.pureBlack->At(source[stages_.sourceBlack])),
                      ShareOfBlackAlone(source));
  return leastBlack_ < 1 ? std::min(black.value_or(1), leastBlack_) : black;
}

std::optional<double> LinkPipeline::Conversion::BlackBesideOthers(ColorIn lab,
                                                                  std::span<const double> source) const {
  const TProcLinkPar& par = stages_.GetPar();
  const bool isMost = par.blackMap == BlackGeneration::Maximum;
  const bool hasManyInks = stages_.processes->HasManyInks();
  // A measured press has the most already where nobody asks: all but the dots that show in light clean
  // colours.
  const bool isFree = hasManyInks && !par.gcr->AsksForBlack();
  // Zero is solid black, as much as can be had; an empty result lets the press decide. The cases
  // below run from the strictest wish to the weakest: the source's amount, the smooth black, the
  // maximum, and the set.
  if (isMost && hasManyInks)
    return isFree && !par.destination->IsICCProc() ? std::nullopt : std::optional(0.0);
  const double ofSet = BlackOfSet(lab);
  const auto asked = AskForBlack(source, ofSet);
  if (asked && stages_.KeepsAmountOfBlack()) return asked;
  if (stages_.smoothBlack) return stages_.smoothBlack->GetBlack(lab, asked.value_or(ofSet));
  if (isMost) return 0;
  return isFree ? std::nullopt : std::optional(ofSet);
}

double LinkPipeline::Conversion::ShareOfBlackAlone(std::span<const double> source) const {
  const double black = 1 - source[stages_.sourceBlack], ground = stages_.groundUnderBlack;
  // The share grows with the square of black up to the ground and is full from there on: with a
  // ground of 0.1, black of 0.05 gives 0.5 * 0.5 = 0.25. Inks beside the black lessen it further.
  const double overGround = black < ground ? black / ground : 1;
  return overGround * overGround *
         besideBlack_.GetShareOfBlack([&](int ink) { return 1 - source[ink]; }, stages_.tintBesideBlack);
}

double LinkPipeline::Conversion::MostBlackFor(std::span<const double> source) const {
  if (stages_.blackAlone == BlackAlone::replaced) return 0;
  double others = 0;
  for (std::size_t ink = 0; ink < source.size(); ++ink)
    if (besideBlack_.Counts(static_cast<int>(ink))) others += 1 - source[ink];
  return stages_.processes->GetMostInk().GetBlackBeside(others);
}

bool LinkPipeline::Conversion::MoveTowardsBlackAlone(std::span<const double> source,
                                                     std::span<double> device) const {
  double share = ShareOfBlackAlone(source);
  if (share == 0) return true;
  const double place = (1 - source[stages_.sourceBlack]) * kLevelsOfBlack;
  // Solid black has the last level as its place; it is taken as the row before with the full step
  // to the last, so that `below` + 1 exists.
  const int below = std::clamp(static_cast<int>(place), 0, kLevelsOfBlack - 1);
  const double* const ways = &stages_.towardsBlackAlone[below * device.size()];
  const auto wayOf = [&](std::size_t ink) {
    return std::lerp(ways[ink], ways[ink + device.size()], place - below);
  };
  const double before = 1 - device[stages_.black], most = std::max(before, MostBlackFor(source));
  // Shortens the whole way when black would exceed its most. From 0.5 with 0.4 to go and at most
  // 0.7, the share becomes 0.2 / 0.4 = 0.5. All inks use that share and stay in step.
  if (const double more = -wayOf(stages_.black); most < 1 && before + share * more > most)
    share = (most - before) / more;
  std::array<double, 3> colour{};
  const auto& ofColours = stages_.coloursTowardsBlackAlone;
  if (!ofColours.empty()) {
    // Has to be measured before the inks move, as the aim starts from the colour they print now.
    if (!stages_.processes->PrintedToLab(device, colour)) return false;
    for (int i = 0; i < 3; ++i)
      colour[i] += share * std::lerp(ofColours[below][i], ofColours[below + 1][i], place - below);
  }
  for (std::size_t ink = 0; ink < device.size(); ++ink)
    device[ink] = std::clamp(device[ink] + share * wayOf(ink), 0.0, 1.0);
  return ofColours.empty() || KeepColour(colour, device, most);
}

bool LinkPipeline::Conversion::ChangeBlack(ColorIn lab, std::span<const double> source,
                                           std::span<double> device) const {
  constexpr double kMet = 0.01;
  const auto [mostInk, most] = stages_.processes->GetMostInk();
  const double before = 1 - device[stages_.black];
  double black = before;
  if (const auto asked = BlackFor(lab, source)) {
    // `grey` is the smallest of the colour inks, which is as much as black can replace. `room` is
    // what the limit leaves: four values of 0.5 are 2 of ink, and with a limit of 3 there is 3 - 4
    // + 2 = 1.
    double grey = 1, room = mostInk - static_cast<double>(device.size());
    for (const int ink : stages_.colours) grey = std::min(grey, 1 - device[ink]);
    for (const double value : device) room += value;
    // Less black is more of all three others.
    black = std::clamp(1 - *asked, before - std::max(room, 0.0) / 2, before + grey);
  }
  black = std::min(black, most);
  std::array<double, 3> printed;
  // Tiny changes are not worth a search, unless black is above its most.
  if (before <= most && std::abs(black - before) < kMet) return true;
  if (!stages_.processes->PrintedToLab(device, printed)) return false;
  // What black gains, each colour ink loses. That is just a first guess, and KeepColour then
  // brings back the colour measured before.
  for (const int ink : stages_.colours) device[ink] = std::clamp(device[ink] + black - before, 0.0, 1.0);
  device[stages_.black] = 1 - black;
  return KeepColour(printed, device, most);
}

bool LinkPipeline::Conversion::KeepColour(ColorIn lab, std::span<double> device, double mostBlack) const {
  std::vector<int> inks = stages_.colours;
  // Black has to be the last one, since `last` in the limits below is its maximum.
  inks.push_back(stages_.black);
  const auto print = [this](std::span<const double> values, ColorOut printed) {
    return stages_.processes->PrintedToLab(values, printed);
  };
  // The other inks are rounded to bytes in the end, too.
  constexpr double kHalfByte = 0.5 / 255;
  // With seven inks, three are outside the search, and the limit is lowered by 3 * 0.5 / 255,
  // about 0.006.
  const double ofOthers = kHalfByte * static_cast<double>(device.size() - inks.size());
  const ValueLimits limits{.last = mostBlack, .sum = stages_.processes->GetMostInk().all - ofOthers};
  return std::isfinite(RefineInksOf(inks, print, lab, device, 1 - device[stages_.black], limits));
}

double LinkPipeline::Conversion::PureBlackOf(double sourceBlack, int ink) const {
  return ink == stages_.black ? stages_.pureBlack->At(sourceBlack) : 1;
}

// Light tints of black stay what is printed for their colour. Where the solids don't fit into the limit,
// others can print it with less.
double LinkPipeline::Conversion::ShareOfGrey(double sourceBlack) const {
  constexpr double kTint = 0.4;
  if (stages_.limit && stages_.limit->GetMost() < std::ssize(stages_.colours)) return 0;
  // A source black of 0.4 or lighter gives 0, solid black at 0 gives 1, and 0.1 gives 0.75. The
  // share tells how far the colour inks take over the value of black as an equal grey.
  return std::max(0.0, 1 - sourceBlack / kTint);
}

// Extra inks would only add to the solids.
double LinkPipeline::Conversion::WithoutBlack(double sourceBlack, int ink) const {
  const bool isOfGrey = std::ranges::count(stages_.colours, ink) > 0;
  return std::lerp(black_[ink], isOfGrey ? sourceBlack : 1, ShareOfGrey(sourceBlack));
}

// Half of two inks that are a grey, and half of three others that are one, can be a green.
bool LinkPipeline::Conversion::KeepGrey(double sourceBlack, const std::array<double, 3>& before) {
  const double share = ShareOfGrey(sourceBlack);
  // At both ends the inks are either untouched or exactly the grey, so there is nothing in between
  // to correct.
  if (share == 0 || share == 1) return true;
  std::vector<double> grey(black_.size(), 1.0);
  for (const int ink : stages_.colours) grey[ink] = sourceBlack;
  std::array<double, 3> lab;
  if (!stages_.processes->PrintedToLab(grey, lab)) return false;
  for (int i = 0; i < 3; ++i) lab[i] = std::lerp(before[i], lab[i], share);
  // Black is held at 0 here, since the colour is to be printed without it.
  return KeepColour(lab, black_, 0);
}

void LinkPipeline::Conversion::KeepPaper(const Stages::Paper& paper, ColorIn lab, std::span<double> device) {
  constexpr double kReach = 10, kSame = 0.01;
  const double distance = std::hypot(lab[0] - paper.lab[0], lab[1] - paper.lab[1], lab[2] - paper.lab[2]);
  // The ink that paper itself would get is taken away fully at the paper's colour and fades out
  // with distance: at 5.01 the share is 0.5, and an ink of 0.08 for the paper lowers the print by
  // 0.04. Beyond 10.01 nothing changes.
  const double share = std::min(1.0, 1 - (distance - kSame) / kReach);
  if (share <= 0) return;
  for (std::size_t ink = 0; ink < device.size(); ++ink)
    device[ink] = std::min(1.0, device[ink] + share * paper.ink[ink]);
}
