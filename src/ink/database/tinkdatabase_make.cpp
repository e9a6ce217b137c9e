#include <algorithm>
#include <cmath>
#include <map>

#include "ink/database/tinkdatabase.h"
#include "ink/inkcolours.h"
#include "ink/overprint.h"
#include "ink/spectra.h"
#include "ink/tinkmodification.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/text/fold.h"

using Lab = std::array<double, 3>;

namespace {

// Under the library's defaults. Nothing for a colour that cannot be converted.
std::optional<Spectrum> GetSpectrum(const ColourHandle& colour) {
  const auto spectral = cdb_color_new_spectral(colour);
  if (!spectral) return std::nullopt;
  Spectrum spectrum;
  std::ranges::copy(spectral->GetStoredValues(), spectrum.begin());
  return spectrum;
}

// In the light and for the eyes that the library takes for granted.
TLabSpace GetSpaceOfLight(const TLibrary& library) {
  Lab white;
  TIlluminantAndObserver(*library.GetDefaultIlluminant(), *library.GetDefaultObserver()).GetXYZWhite(white);
  return TLabSpace(white);
}

// The spectrum moved by a Lab in that light. It keeps its shape as far as the colour allows.
Spectrum Move(const Spectrum& spectrum, const Lab& offset, const TLibrary& library) {
  if (offset == Lab()) return spectrum;
  const TIlluminantAndObserver eyes(*library.GetDefaultIlluminant(), *library.GetDefaultObserver());
  Lab colour;
  eyes.GetXYZ(spectrum, colour);
  const TLabSpace space = GetSpaceOfLight(library);
  space.XYZToLab(colour, colour);
  std::ranges::transform(colour, offset, colour.begin(), std::plus());
  space.LabToXYZ(colour, colour);
  Spectrum moved;
  eyes.CalculateMatchingSpectrum(colour, spectrum, moved);
  return moved;
}

double PercentageOf(const TRealInk::Tint& tint) { return (1 - tint.fraction) * 100; }

// Null when the colours are no numbers, or there are none.
std::shared_ptr<TInk> MeasureOnWhite(const std::shared_ptr<TLibrary>& library, std::vector<TintOnWhite> tints,
                                     double opacity, std::shared_ptr<const TPit> dotGain = {}) {
  auto measured = TRealInk::Make(BuildInkColoursFromMeasurements(std::move(tints), opacity));
  if (!measured) return nullptr;
  return std::make_shared<TInk>(library, TInk::Description{.type = TInk::Type::LwInk, .opacity = opacity},
                                std::move(measured), std::move(dotGain));
}

// An ink known by one colour: its tints as they print on its paper.
std::shared_ptr<TInk> MeasureTints(const InkHandle& ink) {
  constexpr int kSteps = 10;
  const auto onPaper = Overprint::Make(ink->GetWhite(), {ink}, {}, Overprint::Ground::paper);
  std::vector<TintOnWhite> tints;
  for (int step = 0; onPaper && step <= kSteps; ++step) {
    const double share = step / double{kSteps};
    const auto seen = GetSpectrum(onPaper->Print({{1 - share}}));
    if (!seen) return nullptr;
    tints.push_back({100 * share, *seen});
  }
  const auto measured = MeasureOnWhite(ink->GetLibrary(), std::move(tints), ink->GetOpacity());
  return measured ? std::make_shared<TInk>(ink->GetLibrary(), ink->GetDescription(), measured->GetRealInk())
                  : nullptr;
}

// ---- modifications ----

using Offsets = std::map<double, Lab>;  // by percentage

// Linear between those that are given, and constant beyond them. The paper stays unless it is given, too.
Lab OffsetAt(const Offsets& offsets, double percentage) {
  const auto next = offsets.lower_bound(percentage);
  const bool isPaper = percentage <= 0 && !offsets.contains(0);
  if (offsets.empty() || isPaper) return {};
  if (next == offsets.begin()) return next->second;
  const auto& [from, before] = *std::prev(next);
  if (next == offsets.end()) return before;
  const auto& [to, behind] = *next;
  Lab offset;
  for (std::size_t i = 0; i < offset.size(); ++i)
    offset[i] = std::lerp(before[i], behind[i], (percentage - from) / (to - from));
  return offset;
}

// Whether all tints change as much less than the solid as they have less ink. Those of an ink known by one
// colour do so by themselves.
bool FollowTheSolid(const Offsets& offsets) {
  constexpr double kSame = 0.01;
  return std::ranges::all_of(offsets, [ofSolid = OffsetAt(offsets, 100)](const auto& next) {
    return std::ranges::equal(next.second, ofSolid, [&](double own, double solid) {
      return std::abs(own - solid * next.first / 100) < kSame;
    });
  });
}

// Whether the paper of an ink known by one colour is the white of the light, as that of a Lab.
bool IsOnWhite(const TInk& ink) {
  constexpr double kSame = 0.5;
  const auto paper = ink.GetWhiteLab(nullptr, nullptr);
  return paper && std::hypot((*paper)[0] - 100, (*paper)[1], (*paper)[2]) < kSame;
}

// An ink known by one colour, with another one on the same paper: beside that it is seen on any other. Null
// where no single colour has the paper, as for amounts of the inks of a press.
InkHandle MoveColour(TInkDatabase& inks, const TInk& ink, const Lab& offset, double opacity) {
  const TLibrary& library = *ink.GetLibrary();
  if (ink.IsSingleMeasurementInk())
    return inks.NewColorInk("spec", Move(*GetSpectrum(ink.GetInkOnWhite()), offset, library), opacity);
  auto colour = ink.GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
  if (!colour) return nullptr;
  std::ranges::transform(*colour, offset, colour->begin(), std::plus());
  if (IsOnWhite(ink)) return inks.NewColorInk("lab", *colour, opacity);
  if (ink.GetInkOnWhite()->GetProcess() != "xyz") return nullptr;
  GetSpaceOfLight(library).LabToXYZ(*colour, *colour);
  return inks.NewColorInk("xyz", *colour, opacity);
}

// What becomes of a colour on white happens to it on the other grounds, too.
void Modify(TRealInk::Tint& tint, const Lab& offset, const TLibrary& library) {
  constexpr double kLeast = 1e-4;
  const Spectrum before = std::exchange(tint.onWhite, Move(tint.onWhite, offset, library));
  for (std::size_t i = 0; i < before.size(); ++i) {
    const double change = std::max(tint.onWhite[i], kLeast) / std::max(before[i], kLeast);
    tint.onGrey[i] *= change;
    tint.onBlack[i] *= change;
  }
}

std::vector<TRealInk::Tint> ModifyTints(const TInk& ink, const TRealInk& measured, const Offsets& offsets) {
  constexpr double kSamePercentage = 0.1;
  std::vector<TRealInk::Tint> tints(measured.GetTints().begin(), measured.GetTints().end());
  const auto dotGain = ink.GetRealPit();
  for (const auto& [percentage, offset] : offsets) {
    const auto isSame = [&](const TRealInk::Tint& known) {
      return std::abs(PercentageOf(known) - percentage) < kSamePercentage;
    };
    // Files can tell any.
    const bool isTint = percentage >= 0 && percentage <= 100;
    if (isTint && std::ranges::none_of(tints, isSame))
      tints.push_back(measured.GetTint(1 - percentage / 100, dotGain.get()));
  }
  for (TRealInk::Tint& tint : tints) Modify(tint, OffsetAt(offsets, PercentageOf(tint)), *ink.GetLibrary());
  return tints;
}

// ---- other papers ----

// From the tints of an ink that was moved to another paper to those that look there as on its own one.
Offsets FindOffsetsOfLook(const TLibrary& library, const TRealInk& own, const TRealInk& moved) {
  const TIlluminantAndObserver eyes(*library.GetDefaultIlluminant(), *library.GetDefaultObserver());
  const auto see = [&](const Spectrum& spectrum) {
    Lab xyz;
    eyes.GetXYZ(spectrum, xyz);
    return xyz;
  };
  const TLabSpace space = GetSpaceOfLight(library);
  const Lab from = see(own.GetWhite()), to = see(moved.GetWhite());
  Offsets offsets;
  for (std::size_t i = 0; i < own.GetTints().size(); ++i) {
    Lab wanted = see(own.GetTints()[i].onWhite), found = see(moved.GetTints()[i].onWhite);
    TLabSpace::XYZToLabToXYZ(from, to, wanted);
    space.XYZToLab(wanted, wanted);
    space.XYZToLab(found, found);
    std::ranges::transform(wanted, found, wanted.begin(), std::minus());
    offsets.emplace(PercentageOf(own.GetTints()[i]), wanted);
  }
  return offsets;
}

// The solid, and tints as far as they don't show the paper.
std::vector<TintOnWhite> KeepColours(const TRealInk& ink, const Spectrum& paper) {
  const Spectrum &solid = ink.GetSolid(), &white = ink.GetWhite();
  std::vector<TintOnWhite> tints;
  for (const TRealInk::Tint& tint : ink.GetTints()) {
    const double free = ink.GetLayer(tint.fraction, nullptr).bare;
    Spectrum& printed = tints.emplace_back(TintOnWhite{PercentageOf(tint), tint.onWhite}).spectrum;
    for (std::size_t i = 0; i < printed.size(); ++i)
      printed[i] += GetShareOfGround(printed[i], solid[i], white[i], free) * (paper[i] - white[i]);
  }
  return tints;
}

}  // namespace

InkHandle TInkDatabase::NewInkCopy(const TInk& ink) {
  return EqualsCi(ink.GetBookName(), TLooseInks::kBook) ? AddToNonsaveableBook(ink)
                                                        : ink.WithDescription(ink.GetDescription());
}

InkHandle TInkDatabase::NewColorInk(std::string_view process, std::span<const double> values,
                                    double opacity) {
  const auto colour = std::isfinite(opacity) ? cdbi_color_new(GetLibrary(), values, process) : nullptr;
  if (!colour) return nullptr;
  const TInk ink(GetLibrary(), {.opacity = opacity}, colour);
  ink.GetPrintedColour();  // as it is now
  return AddToNonsaveableBook(ink);
}

InkHandle TInkDatabase::AddMeasuredInkLW(std::string_view book, std::span<const double> percentages,
                                         std::span<const ColourHandle> onWhite, double opacity,
                                         std::string_view name) {
  if (percentages.size() != onWhite.size()) return nullptr;
  std::vector<TintOnWhite> tints;
  for (std::size_t i = 0; i < onWhite.size(); ++i) {
    const auto spectrum = GetSpectrum(onWhite[i]);
    if (!spectrum) return nullptr;
    tints.push_back({percentages[i], *spectrum});
  }
  auto ink = MeasureOnWhite(GetLibrary(), std::move(tints), opacity);
  if (!ink || EqualsCi(book, TLooseInks::kBook)) return AddLoose(ink);
  if (GetTypeOfBook(book) == TQor::InkBookType::ColourLibrary)
    ink = ink->WithDescription({.type = TInk::Type::Glentor, .opacity = opacity});
  return AddInk(book, {}, *ink, name) ? NewInkByName(book, name) : nullptr;
}

InkHandle TInkDatabase::GetInk(const TInkModification& modification, InkHandle ink) {
  if (!ink) ink = NewInkByInfo(modification.ink);
  if (!ink || ink->LoadAllData() != 0) return nullptr;
  const double opacity = modification.opacity.value_or(ink->GetOpacity());
  Offsets offsets(modification.labOffsets.begin(), modification.labOffsets.end());
  if (!ink->IsRealInk() && FollowTheSolid(offsets)) {
    const Lab offset = OffsetAt(offsets, 100);
    if (offset == Lab()) return NewChangedOpacity(*ink, opacity);
    if (auto moved = MoveColour(*this, *ink, offset, opacity)) return moved;
    offsets.emplace(0, Lab());
  }
  if (!ink->IsRealInk()) ink = MeasureTints(ink);
  const auto measured = ink ? ink->GetRealInk() : nullptr;
  auto tints = measured ? measured->WithTints(ModifyTints(*ink, *measured, offsets)) : nullptr;
  if (!tints) return nullptr;
  const TInk::Description description{.type = ink->GetInkType(),
                                      .opacity = ink->GetOpacity(),
                                      .printingTechnique = ink->GetDescription().printingTechnique};
  // A solid alone doesn't show it.
  const auto dotGain = tints->GetTints().size() < 3 ? ink->GetRealPit() : nullptr;
  const InkHandle modified = AddToNonsaveableBook(TInk(GetLibrary(), description, std::move(tints), dotGain));
  return opacity == ink->GetOpacity() ? modified : NewChangedOpacity(*modified, opacity);
}

InkHandle TInkDatabase::NewChangedOpacity(const TInk& ink, double opacity) {
  TInk::Description description = ink.GetDescription();
  description.opacity = opacity;
  if (!ink.IsRealInk()) return AddToNonsaveableBook(*ink.WithDescription(std::move(description)));
  std::vector<TintOnWhite> tints;
  if (const auto measured = ink.GetRealInk())
    for (const auto& tint : measured->GetTints()) tints.push_back({PercentageOf(tint), tint.onWhite});
  const auto changed = MeasureOnWhite(GetLibrary(), std::move(tints), opacity, ink.GetRealPit());
  return AddToNonsaveableBook(changed ? *changed : ink);
}

std::optional<Spectrum> TInkDatabase::FindPaper(TProc& proc) {
  for (const InkHandle& ink : proc.GetInks())
    if (ink && ink->IsRealInk() &&
        TProcUnified::MatchInkColour(ink.get(), &proc, 0, {}) == TProcUnified::Papers::Same)
      return GetSpectrum(ink->GetWhite());
  return TProcUnified::CalculateStartBackground(proc);
}

InkHandle TInkDatabase::AdjustInkWhitePointToProfile(const TInk& ink, TProc& proc) {
  return ink.IsRealInk() ? MakeInkOnProfilePaper(ink, proc) : nullptr;
}

InkHandle TInkDatabase::NewMeasuredInk(const InkHandle& ink) {
  if (ink->IsRealInk()) return ink;
  const auto measured = MeasureTints(ink);
  return measured ? AddToNonsaveableBook(*measured) : nullptr;
}

InkHandle TInkDatabase::MakeInkOnPaper(const TInk& ink, const Spectrum& paper, Keeps keeps) {
  const auto measured = NewMeasuredInk(ink.WithDescription(ink.GetDescription()));
  const auto own = measured ? measured->GetRealInk() : nullptr;
  const auto moved = own ? own->OnPaper(paper) : nullptr;
  if (!moved) return nullptr;
  const auto make = [&](std::shared_ptr<const TRealInk> printed) {
    return std::make_shared<TInk>(GetLibrary(), measured->GetDescription(), std::move(printed),
                                  measured->GetRealPit());
  };
  if (keeps == Keeps::look) {
    const Offsets offsets = FindOffsetsOfLook(*GetLibrary(), *own, *moved);
    return GetInk({.ink = ink.GetInkInfo(), .labOffsets = {offsets.begin(), offsets.end()}}, make(moved));
  }
  // What changes how it looks on the paper leaves what it does to other inks. There it may be lighter than
  // the paper, and is no paint on others nevertheless.
  const auto seen =
      ink.IsRealInk()
          ? moved
          : TRealInk::Make(BuildInkColoursFromMeasurements(KeepColours(*own, paper), ink.GetOpacity()));
  return seen ? AddToNonsaveableBook(*make(moved->WithLook(*seen))) : nullptr;
}

InkHandle TInkDatabase::MakeInkOnProfilePaper(const TInk& ink, TProc& proc) {
  const auto paper = FindPaper(proc);
  return paper ? MakeInkOnPaper(ink, *paper, Keeps::colours) : nullptr;
}
