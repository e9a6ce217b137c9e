/*
 * Ties a refinement to the press that it corrects and to an earlier refinement that it may
 * continue, and converts pixels for hosts. A press comes in through SetPress, which compares its
 * inks with the known ones and moves the stored values into its order; rules, ink order and
 * corrector are then derived from process_. Until the first round has ended, printing goes through
 * MakeBeginning, which joins the earlier colours with the curves of this refinement. Hosts call
 * InitConvert before Convert.
 */
#include "refinement/tprocrefinement.h"

#include <algorithm>
#include <cmath>

#include "devicelink/tproc_link_fac.h"
#include "inkset/ink_matching.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/text/messages.h"
#include "process/gamut_surface.h"
#include "process/tprocfac.h"
#include "refinement/refinement_converter.h"

// what_ is declared before isForAnyPress_, so HasOnlyTones can already read the targets in the
// initialiser list. Curves are taken together with the ink names, because they mean nothing
// without the order of inks that they are stored in.
TProcRefinement::TProcRefinement(std::shared_ptr<TLibrary> library, NewRefinement what, PreviousCurves curves)
    : TQorObj(std::move(library)), what_(std::move(what)), isForAnyPress_(HasOnlyTones()) {
  previous_ = GetPrevious();
  if (!previous_ || curves == PreviousCurves::ignored) return;
  tones_ = previous_->tones_;
  inks_ = previous_->GetInkNames();
  isForAnyPress_ = previous_->isForAnyPress_;
}

// The copy starts without process, link and converters. Names are asked through GetInkNames, since
// those known only from the other's process would be lost with it. As toneTargets is cleared,
// HasOnlyTones is false for the copy.
TProcRefinement::TProcRefinement(const TProcRefinement& other)
    : TQorObj(other.GetLibrary()),
      what_(other.what_),
      iteration_(other.iteration_),
      pairs_(other.pairs_),
      baseChart_(other.baseChart_),
      inks_(other.GetInkNames()),
      isForAnyPress_(other.isForAnyPress_),
      difference_(other.difference_),
      previous_(other.previous_),
      tones_(other.tones_) {
  what_.logSubFolder.clear();
  what_.toneTargets.reset();
}

TProcRefinement::~TProcRefinement() = default;

int TProcRefinement::InitForProfile(std::string_view process, bool relative, std::string_view link,
                                    std::string_view cycleLog) {
  if (HasOnlyTones()) return -1;
  const auto processes = GetLibrary()->GetProcFac();
  if (!processes) return -1;
  isRelative_ = relative;
  // Other inks only lead to a warning here: SetPress has put the process in place by then, and
  // HasPress tells later that it doesn't fit.
  if (const std::string others = SetProcess(processes->MakeProc(process)); !others.empty())
    Warn("InitForProfile", "It is for other inks: " + others + ".");
  linkName_ = link;
  // GetLink keeps what it has made, so a link of the former name has to go first.
  link_ = nullptr;
  if (!link.empty() && !GetLink()) return -1;
  return InitLinearization(cycleLog);
}

TProcLink* TProcRefinement::GetLink() {
  const auto links = GetLibrary()->GetProcLinkFac();
  if (!link_ && links && !linkName_.empty()) {
    auto link = links->MakeProcLink("dorvu", linkName_, LinkEncoding{});
    // A link that ends in another number of inks is not kept. The answer is then null, and the
    // next call tries again.
    if (link && link->GetProcLinkPar().destination->GetNrInks() == what_.inks) link_ = std::move(link);
  }
  return link_.get();
}

int TProcRefinement::InitLinearization(std::string_view cycleLog) {
  // The first name that isn't empty stays; later calls don't replace it.
  if (cycleLog_.empty()) cycleLog_ = cycleLog;
  return 0;
}

int TProcRefinement::SetProfile(std::string_view process) {
  const auto processes = GetLibrary()->GetProcFac();
  const auto found = processes ? processes->MakeProc(process) : nullptr;
  if (!found || StandardizeInkSetNumber(found->GetInkSet(true)) != StandardizeInkSetNumber(what_.inkSet))
    return -1;
  // SetPress replaces process_ before it compares inks, so a refusal has to put the former one
  // back. The corrector is gone by then and is made again on demand.
  const auto former = process_;
  const std::string others = SetProcess(found);
  if (others.empty()) return 0;
  process_ = former;
  return Refuse("SetProfile", "It is for other inks: " + others + ".");
}

// Files of earlier programs leave open which inks they are for. Whoever goes on with one tells by the press.
std::string TProcRefinement::SetProcess(std::shared_ptr<TProc> process) {
  // This has to come before SetPress replaces process_: without names in the file, the present
  // press is all that tells which ink each value is for.
  inks_ = GetInkNames();
  return SetPress(std::move(process));
}

std::vector<TQor::InkInfo> TProcRefinement::GetInkNames() const {
  const bool isForPress = inks_.empty() && !isForAnyPress_ && process_ &&
                          TellOtherInks(*process_, what_.inks, what_.inkSet).empty();
  return isForPress ? process_->GetInkInfo() : inks_;
}

std::string TProcRefinement::SetPress(std::shared_ptr<TProc> press) {
  process_ = std::move(press);
  corrector_ = nullptr;
  if (!process_) return {};
  const auto inks = process_->GetInkInfo();
  if (!inks_.empty()) {
    std::string difference;
    const auto order = FindValuesOfInks(inks_, inks, difference);
    if (!order) return process_->GetName() + " " + difference;
    // OrderInks leaves inks_ alone, so the names follow separately. Both need the same order, or
    // names and values no longer belong together.
    OrderInks(*order);
    OrderValues(inks_, *order);
  } else if (auto others = TellOtherInks(*process_, what_.inks, what_.inkSet); !others.empty()) {
    return others;
  } else if (std::exchange(isForAnyPress_, false)) {
    const auto places = FindPlacesOfSet(GetStandardInks(*process_), what_.inkSet);
    std::vector<int> order(places.size());
    // Turns places into their inverse, as OrderInks wants the former index for each new position.
    // Places 3, 0, 1, 2 become the order 1, 2, 3, 0.
    for (std::size_t ink = 0; ink < places.size(); ++ink) order[places[ink]] = static_cast<int>(ink);
    if (std::ssize(order) == what_.inks) OrderInks(order);
  }
  if (previous_ && (previous_->isForAnyPress_ || !(previous_->inks_.empty() || previous_->inks_ == inks))) {
    // Others may share the previous refinement, so a copy is brought into the order of this press
    // and takes its place.
    const auto previous = std::make_shared<TProcRefinement>(*previous_);
    previous->SetPress(process_);
    previous_ = previous;
  }
  return {};
}

// A press that was measured anew may have been corrected by that already.
std::string TProcRefinement::TellOtherState() const {
  // Two charts of the same press differ by less, in Lab and in percent of ink.
  constexpr double kMostChange = 1.5;
  constexpr std::size_t kEnough = 200;  // colours, to tell
  if (!HasPress() || !linkName_.empty() || HasOnlyTones()) return {};
  const RefinementRules rules = GetRules();
  double change = pairs_.empty() ? tones_.CompareWith(*process_, rules) : 0;
  // Takes evenly spread samples and divides by their number, which gives a mean. 1000 colours give
  // a step of 6 and 167 samples; 199 are all taken. Without colours the count is 0, but then the
  // loop doesn't run and nothing is divided.
  const std::size_t step = 1 + pairs_.size() / kEnough, count = (pairs_.size() + step - 1) / step;
  for (std::size_t i = 0; i < pairs_.size(); i += step) {
    LabColour now;
    if (process_->ToLab(DeviceValues(pairs_[i].GetInput()), now, {.intent = rules.intent}) != 0) return {};
    change += std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(now, pairs_[i].GetTarget(), {})) /
              static_cast<double>(count);
  }
  if (change <= kMostChange) return {};
  return "The refinement was made for other colours than \"" + std::string(process_->GetName()) +
         "\" has by now. Unless its chart was printed through the refinement, what that corrects is "
         "corrected twice: begin a new one.";
}

bool TProcRefinement::HasPress() const {
  std::string difference;
  const auto order = process_ ? FindValuesOfInks(inks_, process_->GetInkInfo(), difference) : std::nullopt;
  // Sorted means that each value already stands where the press has its ink. The same inks in
  // another order don't count until SetPress has moved the values.
  return order && std::ssize(*order) == what_.inks && std::ranges::is_sorted(*order);
}

void TProcRefinement::OrderInks(std::span<const int> before) {
  if (std::ranges::is_sorted(before)) return;
  for (TRefinementPair& pair : pairs_) pair.OrderInks(before);
  tones_.OrderInks(before);
  if (what_.toneTargets) {
    // Targets may be fewer than the inks. The missing ones become 0, which is solid, so that each
    // index of the order exists.
    what_.toneTargets->resize(what_.inks);
    OrderValues(*what_.toneTargets, before);
  }
  // The chart is shared and const, so a reordered one is made instead of changing it for other
  // holders.
  if (baseChart_) baseChart_ = std::make_shared<const TCgats>(*baseChart_, before, 0.0);
  // This converter was made for the former order of inks.
  throughPrevious_ = nullptr;
}

// Made when the first colour needs it: images are converted without the process.
const PairCorrector* TProcRefinement::GetCorrector() {
  if (!corrector_ && HasPress() && !HasOnlyTones())
    corrector_ = PairCorrector::Make({.process = process_, .rules = GetRules()});
  return corrector_.get();
}

// A press may have the inks of its set in another order. Sets of one and two inks don't tell which.
std::vector<TQor::InkSetInk> TProcRefinement::GetInks() const {
  const std::vector<TQor::InkSetInk> ofSet = GetInkSetInksInInkSet(what_.inkSet);
  if (!process_ && inks_.empty()) return ofSet;
  const std::vector<TQor::InkSetInk> ofPress =
      inks_.empty() ? GetStandardInks(*process_) : GetInkSetInks(*GetLibrary(), inks_, false);
  if (ofSet.empty()) return ofPress;
  std::vector<TQor::InkSetInk> inks;
  for (const TQor::InkSetInk ink : ofPress)
    if (const auto found = std::ranges::find(ofSet, StandardizeInkSetInk(ink), StandardizeInkSetInk);
        found != ofSet.end())
      inks.push_back(*found);
  // When an ink of the press is not in the set, or two of them match the same one, the list is no
  // permutation and the order of the set holds.
  return std::ranges::is_permutation(inks, ofSet) ? inks : ofSet;
}

RefinementRules TProcRefinement::GetRules() const {
  constexpr double kTolerance = 0.5;
  RefinementRules rules{.difference = difference_, .tolerance = kTolerance, .rounding = Rounding::nearest};
  if (isRelative_) rules.intent = TQor::RenderingIntent::Relative;
  if (process_) rules.cmyk = process_->GetCmykInks();
  // A proof shows the paper and the black of another press.
  rules.isPress = process_ && linkName_.empty();
  if (process_) rules.black = process_->GetKInk();
  return rules;
}

int TProcRefinement::Refuse(std::string_view function, std::string_view reason) {
  error_mess_fl("TProcRefinement::" + std::string(function) + " : " + std::string(reason));
  return -1;
}

void TProcRefinement::Warn(std::string_view function, std::string_view text) {
  reuse_warn(kWarning, "TProcRefinement::" + std::string(function) + " : " + std::string(text));
}

int TProcRefinement::CountRounds() const {
  if (PrintsAsPrevious()) return previous_->CountRounds();
  int rounds = iteration_;
  for (const TRefinementPair& pair : pairs_) rounds = std::max(rounds, pair.CountRounds());
  return rounds;
}

// ---- what it continues ----

std::shared_ptr<const TProcRefinement> TProcRefinement::GetPrevious() const {
  if (previous_ || what_.previous.empty()) return previous_;
  auto previous = Load(GetLibrary(), what_.previous);
  if (!previous || previous->what_.inks != what_.inks) return nullptr;
  // A previous refinement whose own first round hasn't ended prints as the one before it, so both
  // are joined into one. Otherwise its predecessor is dropped, and chains don't grow with each
  // continuation.
  if (previous->PrintsAsPrevious()) return previous->MakeBeginning();
  previous->previous_ = nullptr;
  return previous;
}

std::shared_ptr<TProcRefinement> TProcRefinement::MakeBeginning() const {
  const auto previous = GetPrevious();
  if (!previous) return nullptr;
  auto beginning = std::make_shared<TProcRefinement>(*previous);
  beginning->what_ = what_;
  // Texts, ink set and targets are those of this refinement, but how far corrections reach stays
  // as it was for the colours that are taken over.
  beginning->what_.isGlobal = previous->what_.isGlobal;
  if (!beginning->SetProcess(process_ ? process_ : previous->process_).empty()) return nullptr;
  // This has to go through ReplaceTones, as the colours were refined on top of the previous curves
  // and their outputs must be adapted to the new ones.
  if (!tones_.IsEmpty()) beginning->ReplaceTones(tones_);
  return beginning;
}

std::optional<std::vector<double>> TProcRefinement::ConvertThroughPrevious(std::span<const double> device) {
  auto bytes = InkBytes(device);
  if (!throughPrevious_) {
    const auto beginning = MakeBeginning();
    if (!beginning) return std::nullopt;
    // With nothing to correct, the colour comes back as it went in, except for the rounding to
    // bytes.
    if (beginning->pairs_.empty() && beginning->tones_.IsEmpty()) return DeviceValues(bytes);
    // The own curves follow when the colour is printed.
    throughPrevious_ = beginning->GetConverter(0, 255, ToneCurves::leftOut);
    if (!throughPrevious_) return std::nullopt;
  }
  // Input and output planes point into the same bytes, so the single colour is converted in place.
  const auto planes = PlanesOf(bytes.data(), what_.inks);
  const std::vector<const std::uint8_t*> in(planes.begin(), planes.end());
  if (throughPrevious_->Convert({.in = in, .inStep = 1, .out = planes, .outStep = 1, .count = 1}) != 0)
    return std::nullopt;
  return DeviceValues(bytes);
}

// ---- for hosts that convert with the refinement itself ----

int TProcRefinement::InitConvert(int zero, int full) {
  if (!LinkEncoding{zero, full, zero, full}.TellsInks()) return -1;
  EndLastPrint("InitConvert");
  // When no beginning can be made, the refinement converts by its own colours and curves.
  const auto beginning = PrintsAsPrevious() ? MakeBeginning() : nullptr;
  const TProcRefinement& printing = beginning ? *beginning : *this;
  converter_ = printing.GetConverter(zero, full);
  // These may be curves of the previous refinement, so linearizer_ can exist although tones_ is
  // empty.
  linearizer_ = printing.tones_.IsEmpty()
                    ? nullptr
                    : MakeCurveConverter(printing.MakeImageCurves(zero, full, ToneCurves::applied));
  return converter_ && converter_->Prepare() ? 0 : -1;
}

int TProcRefinement::Convert(const LinkPixels& pixels) const {
  if (!converter_) error_mess_fl("TProcRefinement::Convert : TQor_ProcRefinementInitConvert comes first.");
  return converter_ && AreUsable(pixels) ? ConvertPixels(*converter_, pixels) : -1;
}

int TProcRefinement::Linearize(const LinkPixels& pixels) const {
  // Curves without a linearizer mean that InitConvert has not been called. With neither, inks pass
  // through plain curves unchanged.
  if (!AreUsable(pixels) || (!linearizer_ && !tones_.IsEmpty())) return -1;
  const auto linearizer = linearizer_ ? linearizer_ : MakeCurveConverter(ImageCurves::Plain(what_.inks));
  return ConvertPixels(*linearizer, pixels);
}

// Only the converter goes; linearizer_ stays, so Linearize goes on working.
void TProcRefinement::EndConvert() { converter_ = nullptr; }
