/*
 * Makes inks and answers what they are, what they look like and how much their dots gain. What
 * takes time to find, the tints of a measured ink and the look of amounts on a press, sits in a
 * block behind a shared pointer and is filled under the library's loading lock when it is first
 * asked for. GetRealInk and GetPrintedColour are the gates to these blocks; solid, paper, opacity
 * and dot gain are derived from what they return. WithDescription hands the blocks on, so that a
 * renamed ink profits from what was read for the first one.
 */
#include "ink/tink.h"

#include <algorithm>
#include <cmath>

#include "ink/database/tinkdatabase.h"
#include "ink/tpit.h"
#include "ink/trealpitcache.h"
#include "library/dependent_strategies.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

struct TInk::Measured {
  // The first two under the loading lock until `isRead`, which comes last.
  ReadTints read;
  std::shared_ptr<const TRealInk> tints;
  std::atomic<bool> isRead = false;

  // That the tints show; null when they show none.
  std::once_flag hasLooked;
  std::shared_ptr<const TPit> dotGain;
};

struct TInk::Printed {
  std::optional<PrintedColour> colour;  // under the loading lock until `isKnown`
  std::atomic<bool> isKnown = false;
};

namespace {

TInk::Description CutNames(TInk::Description description) {
  for (std::string* const name : {&description.name, &description.book, &description.abbreviation})
    *name = CutText(*name, TInk::kLongestName);
  return description;
}

ColourHandle NewSpectral(const std::shared_ptr<TLibrary>& library, const Spectrum& spectrum) {
  return std::make_shared<TCOLOR>(library, "", "spec", std::vector(spectrum.begin(), spectrum.end()));
}

// As precise as streams keep them, so that an ink is the same when it was stored.
bool IsSameColour(const ColourHandle& a, const ColourHandle& b) {
  if (!a || !b) return a == b;
  // A value of 0.1 and its copy read back from a float differ as doubles; narrowed to float they
  // are equal.
  const auto stored = [](double value) { return static_cast<float>(value); };
  return EqualsCi(a->GetProcess(), b->GetProcess()) &&
         std::ranges::equal(a->GetStoredValues(), b->GetStoredValues(), {}, stored, stored);
}

bool HasSameTints(const TRealInk* a, const TRealInk* b) {
  if (!a || !b || a == b) return a == b;
  // Serves fractions and spectra alike: 0.5 and 0.50005 are the same, 0.5 and 0.5002 are not.
  constexpr double kSame = 1e-4;
  const auto isNear = [](double x, double y) { return std::abs(x - y) < kSame; };
  return std::ranges::equal(a->GetTints(), b->GetTints(), [&](const auto& tint, const auto& other) {
    return isNear(tint.fraction, other.fraction) && std::ranges::equal(tint.onWhite, other.onWhite, isNear);
  });
}

}  // namespace

TInk::TInk(std::shared_ptr<TLibrary> library, Description description, ColourHandle given,
           std::shared_ptr<const TPit> dotGain, std::optional<PrintedColour> printed)
    : TQorObj(std::move(library)),
      description_(CutNames(std::move(description))),
      given_(std::move(given)),
      dotGain_(std::move(dotGain)) {
  // With neither a printed look nor amounts, `printed_` stays null, and GetInkOnWhite answers with
  // the given colour itself.
  if (!printed && !(given_ && AreAmounts(given_->GetProcess()))) return;
  printed_ = std::make_shared<Printed>();
  printed_->colour = std::move(printed);
  // Without a look handed in the flag stays false, and GetPrintedColour asks the press later.
  printed_->isKnown = printed_->colour.has_value();
}

// `measured` must not be null, as its solid becomes the given colour. It is moved in the body,
// after the other constructor has used it.
TInk::TInk(std::shared_ptr<TLibrary> library, Description description,
           std::shared_ptr<const TRealInk> measured, std::shared_ptr<const TPit> dotGain)
    : TInk(library, std::move(description), NewSpectral(library, measured->GetSolid()), std::move(dotGain)) {
  measured_ = std::make_shared<Measured>();
  measured_->tints = std::move(measured);
  // Keeps GetRealInk from calling `read`, which is empty here.
  measured_->isRead = true;
}

// `read` must not be empty: GetRealInk calls it without a check, and an empty std::function
// throws.
TInk::TInk(std::shared_ptr<TLibrary> library, Description description, const Spectrum& solid, ReadTints read)
    : TInk(library, std::move(description), NewSpectral(library, solid)) {
  measured_ = std::make_shared<Measured>();
  measured_->read = std::move(read);
}

InkHandle TInk::WithDescription(Description description) const {
  auto ink = std::make_shared<TInk>(GetLibrary(), std::move(description), given_, dotGain_);
  ink->measured_ = measured_;
  // For amounts the constructor has made a new block; it gives way to the shared one, so that an
  // answer of the press serves both inks. The digest is not taken over, because parts of the
  // description, such as the opacity, go into it.
  ink->printed_ = printed_;
  return ink;
}

// ---- what it is ----

bool TInk::IsSpectralInk() const { return IsRealInk() || cdb_color_is_spec(GetInkOnWhite()); }

bool TInk::IsLabInk() const { return !IsRealInk() && given_ && given_->GetProcess() == "lab"; }

bool TInk::IsRGBInk() const {
  const auto processes = GetLibrary()->GetProcFac();
  return !IsRealInk() && given_ && processes && EqualsCi(processes->GetType(given_->GetProcess()), "mon");
}

bool TInk::IsSingleMeasurementInk() const { return !IsRealInk() && cdb_color_is_spec(given_); }

bool TInk::IsSolidAndSubstrateInk() const {
  const auto measured = GetRealInk();
  return measured && measured->GetTints().size() == 2;
}

bool TInk::IsOfColourLibrary() const {
  const auto inks = GetLibrary()->GetInkDatabase();
  return inks && inks->GetTypeOfBook(GetBookName()) == TQor::InkBookType::ColourLibrary;
}

// A measured ink answers without its tints being read. Without a visible solid, or when its
// process cannot be made, the answer is false.
bool TInk::IsIlluminantIndependent() const {
  if (IsRealInk()) return true;
  const auto processes = GetLibrary()->GetProcFac();
  const ColourHandle solid = GetInkOnWhite();
  const auto proc = solid && processes ? processes->MakeProc(solid->GetProcess()) : nullptr;
  return proc && proc->IsIlluminantIndependent();
}

std::vector<std::string> TInk::IsUsedByProcesses() const {
  const auto processes = GetLibrary()->GetProcFac();
  if (!processes || GetName().empty() || GetBookName().empty()) return {};
  return processes->ScanProcesses({.type = "print", .inks = {GetInkInfo()}});
}

bool TInk::IsSameInk(const TInk& other) const {
  // Opacities of 0.50 and 0.505 pass as the same, 0.50 and 0.52 do not.
  constexpr double kSameOpacity = 0.01;
  const Description &a = GetDescription(), &b = other.GetDescription();
  if (IsRealInk() != other.IsRealInk() || a.measurementCondition != b.measurementCondition ||
      a.standard != b.standard || !IsSameColour(given_, other.given_) ||
      !IsSameColour(GetInkOnWhite(), other.GetInkOnWhite()))
    return false;
  if (IsRealInk() && (a.name != b.name || a.book != b.book)) return false;
  // Inks that share a block, as WithDescription leaves them, need no comparing of tints. Two inks
  // known by one colour have null on both sides and pass here too.
  return std::abs(GetOpacity() - other.GetOpacity()) <= kSameOpacity &&
         (measured_ == other.measured_ || HasSameTints(GetRealInk().get(), other.GetRealInk().get()));
}

// ---- what it was measured to be ----

const PrintedColour* TInk::GetPrintedColour() const {
  if (!printed_) return nullptr;
  if (!printed_->isKnown) {
    const auto lock = GetLibrary()->LockLoading();
    if (!printed_->isKnown) {
      printed_->colour = LookAtPrint(given_);
      // A look without an answer leaves the flag false, so the next call asks the press again.
      printed_->isKnown = printed_->colour.has_value();
    }
  }
  // The pointer leads into the shared block. That is not written again once `isKnown` is true, so
  // it can be read without the lock for as long as the ink lives.
  return printed_->isKnown ? &*printed_->colour : nullptr;
}

ColourHandle TInk::GetInkOnWhite() const {
  if (!printed_) return given_;
  const PrintedColour* const printed = GetPrintedColour();
  return printed ? printed->solid : nullptr;
}

std::shared_ptr<const TRealInk> TInk::GetRealInk() const {
  if (!measured_) return nullptr;
  // The flag spares the lock once the tints are there. The second look, under the lock, keeps a
  // thread that had to wait from reading them again.
  if (!measured_->isRead) {
    const auto lock = GetLibrary()->LockLoading();
    if (!measured_->isRead) {
      measured_->tints = measured_->read();
      measured_->isRead = measured_->tints != nullptr;
      // Lets go of whatever the function holds on to, as it is not called again.
      if (measured_->isRead) measured_->read = {};
    }
  }
  return measured_->isRead ? measured_->tints : nullptr;
}

int TInk::LoadAllData() const {
  // Damaged tints are the one failure told here; a press that gives no look for amounts does not
  // count as one.
  if (IsRealInk() && !GetRealInk()) return -1;
  GetPrintedColour();
  GetRealPit();
  return 0;
}

std::shared_ptr<const TPit> TInk::GetRealPit() const {
  if (dotGain_) return dotGain_;
  if (const auto measured = GetRealInk()) {
    // Null is remembered like a dot gain, so tints that show none are not searched again. The
    // default light keeps the result independent of who asks first.
    std::call_once(measured_->hasLooked, [&] {
      const TLibrary& library = *GetLibrary();
      measured_->dotGain =
          MakePitFromTints(*measured, *library.GetDefaultIlluminant(), *library.GetDefaultObserver());
    });
    if (measured_->dotGain) return measured_->dotGain;
  }
  // The description names a printing technique even for an ink without a book, so the book has to
  // be checked here.
  return GetBookName().empty() ? nullptr : GetDefaultPit();
}

std::shared_ptr<const TPit> TInk::GetDefaultPit() const {
  const auto dotGains = GetLibrary()->GetRealPitCache();
  return dotGains ? dotGains->Get(description_.printingTechnique) : nullptr;
}

// A measured ink whose tints cannot be read answers 0, the same as an ink known by one colour with
// no opacity set.
double TInk::GetOpacity() const {
  const auto measured = description_.opacity == 0 ? GetRealInk() : nullptr;
  return measured ? measured->GetOpacity() : description_.opacity;
}

ColourHandle TInk::GetWhite() const {
  if (printed_) {
    const PrintedColour* const printed = GetPrintedColour();
    return printed ? printed->paper : nullptr;
  }
  if (!IsRealInk()) return cdb_color_new_white(given_);
  const auto measured = GetRealInk();
  return measured ? NewSpectral(GetLibrary(), measured->GetWhite()) : nullptr;
}

std::vector<TQor::InkInfo> NamesOf(std::span<const InkHandle> inks) {
  std::vector<TQor::InkInfo> names;
  for (const InkHandle& ink : inks) names.push_back(ink ? ink->GetInkInfo() : TQor::InkInfo());
  return names;
}
