/*
 * Turns a request for a device link into a full set of parameters and answers what follows from
 * them. Make settles the processes and their common light, copies the requested settings, and then
 * overrides those that the processes or the ink mask leave no choice about. The questions about
 * black build on each other: FollowsBlack asks KeepsBlackApart and KeepsAmountOfBlack, and
 * IsToldByLab asks FollowsBlack and GetBlackAlone. A negative number of the black ink means that a
 * process has none. DoesTheSameAs tells whether two sets of parameters can share one result.
 */
#include "devicelink/tproc_link_par.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <utility>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/setting_list.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/tprocunified.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "process/tproc_iccdev.h"

using TQor::BlackGeneration;
using TQor::CmykPolicy;
using TQor::RenderingIntent;

namespace {

constexpr std::string_view kD50 = "CIE Illuminant D50";

// The most usual light goes by either name.
std::string_view NameOfLight(const std::string& name) {
  // The result may point into the argument, so it must not outlive that string.
  return name == "D50" ? kD50 : std::string_view(name);
}

// Links of this product stay within the source, whatever the destination.
bool MakesBlackAnew(std::string_view product, const TProc& source, const TQor::ProcLinkPar& request) {
  return !request.unified && source.GetNrInks() <= 4 && EqualsCi(product, "gcr");
}

// An empty mask means every ink.
bool AreEqualMasks(const std::vector<bool>& a, const std::vector<bool>& b) {
  // An empty mask equals {true, true, true, true} but not {true, false}. Two masks that both list
  // inks have to match exactly, length included.
  const auto isFull = [](const std::vector<bool>& mask) { return std::ranges::count(mask, false) == 0; };
  return a == b || ((a.empty() || b.empty()) && isFull(a) && isFull(b));
}

// Whether a setting makes no difference between links that are alike in all that has no setting.
struct AreAlike {
  // The type of a setting picks the overload, and the template takes what has none of its own. A
  // new type of setting is thus compared exactly until it gets an overload here.
  bool isToProfile, isUnified;

  bool operator()(const std::string& a, const std::string& b) const { return EqualsCi(a, b); }
  bool operator()(const std::vector<bool>& a, const std::vector<bool>& b) const {
    return AreEqualMasks(a, b);
  }
  // Profiles have a table for each intent; everywhere else all appearance intents are one.
  bool operator()(RenderingIntent a, RenderingIntent b) const {
    // For a destination that is no profile, Perceptual and Saturation are alike, while Relative
    // and Absolute still differ.
    return a == b || (!isToProfile && IsAppearanceMatch(a) == IsAppearanceMatch(b));
  }
  bool operator()(TQor::UnifiedMode a, TQor::UnifiedMode b) const { return !isUnified || a == b; }
  template <class T>
  bool operator()(const T& a, const T& b) const {
    return a == b;
  }
};

// Whether cyan, magenta and yellow stand for black. Without one of them they have a colour: then all inks
// print what they can, if there are enough for a grey.
bool MayReplaceBlack(const TProcLinkPar& par) {
  // Cyan, magenta and yellow give 3 colours and may replace black, with or without orange beside
  // them. Cyan, magenta and orange are 3 inks but 2 colours, so they may not. Cyan and magenta
  // alone may, as 2 inks are too few for a grey.
  constexpr int kInksOfGrey = 3;
  const TProc& press = *par.destination;
  int inks = 0, colours = 0;
  for (int ink = 0; ink < press.GetNrInks(); ++ink) {
    if (ink == press.GetKInk() || !par.MayPrint(ink)) continue;
    ++inks;
    colours += press.IsCmykInk(ink);
  }
  return colours == kInksOfGrey || inks < kInksOfGrey;
}

}  // namespace

std::string LinkEncoding::GetProblem() const {
  // Either order is fine, 0 and 255 as well as 255 and 0. Equal values or one such as 256 are
  // refused. An empty text means that there is no problem.
  for (const auto& [noInk, solid] : {std::pair(inNoInk, inSolid), {outNoInk, outSolid}})
    if (noInk == solid || !std::in_range<std::uint8_t>(noInk) || !std::in_range<std::uint8_t>(solid))
      return "The values for no ink and for solid are bytes which differ, not " + std::to_string(noInk) +
             " and " + std::to_string(solid);
  return {};
}

bool LinkEncoding::TellsInks() const {
  const std::string problem = GetProblem();
  if (!problem.empty()) error_mess_fl(problem);
  return problem.empty();
}

// Gives either a light or nullptr with the reason. A light that a process names is binding, since
// its colours aren't known under another; a process that names none takes the light of the other
// one.
CommonLight FindCommonLight(const TProc& source, const TProc& destination, const TIlluminant* wanted) {
  const TLibrary& library = *source.GetLibrary();
  const std::string_view ofSource = NameOfLight(source.GetHeader().illum),
                         ofDestination = NameOfLight(destination.GetHeader().illum);
  const auto isKnownUnder = [](const TProc& proc, std::string_view light) {
    return "The colours of " + proc.GetName() + " are known under " + std::string(light) +
           " alone, not under ";
  };
  if (!ofSource.empty() && !ofDestination.empty() && ofSource != ofDestination)
    return {nullptr, isKnownUnder(source, ofSource) + std::string(ofDestination) + " as those of " +
                         destination.GetName()};
  const std::string_view own = ofSource.empty() ? ofDestination : ofSource;
  // Neither process names a light, so the wish decides, and the library's default if there is no
  // wish.
  if (own.empty()) return {wanted ? wanted : library.GetDefaultIlluminant()};
  const TIlluminant* const light = library.GetIlluminant(own);
  if (!light) return {nullptr, "The library lacks the light " + std::string(own)};
  // A wish may be the same object or just the same light by name. In both cases the library's own
  // object is returned. With "D50" in one process and nothing in the other, a wish for "CIE
  // Illuminant D50" passes.
  if (!wanted || wanted == light || NameOfLight(wanted->GetName()) == own) return {light};
  return {nullptr, isKnownUnder(ofSource.empty() ? destination : source, own) + wanted->GetName()};
}

bool IsAppearanceMatch(RenderingIntent intent) {
  constexpr std::array kMatches{RenderingIntent::Perceptual, RenderingIntent::Relative,
                                RenderingIntent::Saturation, kWithinDestination};
  if (std::ranges::count(kMatches, intent)) return true;
  // Absolute is a valid answer of no. Any other value that isn't listed is reported, and also
  // gives false.
  if (intent != RenderingIntent::Absolute)
    error_mess_fl("TProcLinkPar::IsAppearanceMatch : Wrong rendering_intent parameter");
  return false;
}

bool IsForImages(RenderingIntent intent) {
  return intent == RenderingIntent::Perceptual || intent == RenderingIntent::Saturation;
}

int MostInk::GetBytes() const {
  // The cast cuts off, so a product that comes out a hair below a whole number would lose one.
  // With it, 3.0 gives 765 for certain.
  constexpr double kRounding = 1e-6;
  const double bytes = 255 * all + kRounding;
  // An infinite amount becomes 0, which therefore stands for no limit. A real limit is raised to
  // at least 1, so that a tiny one isn't taken for none.
  return bytes < std::numeric_limits<int>::max() ? std::max(static_cast<int>(bytes), 1) : 0;
}

// The smallest limit wins. With 3.2 from the set, a coverage of 300 and a profile that allows 2.8,
// the steps are 3.2, 3.0 and 2.8. A coverage of 0 or less sets no limit. A destination that isn't
// printed has no limit in all, but keeps the one for black.
MostInk FindMostInk(TProc& press, const TProcLinkGCRPar& set, int maxCoverage) {
  MostInk most{std::numeric_limits<double>::infinity(), 1 - set.GetMaxK()};
  if (!press.IsPrintProc()) return most;
  most.all = set.GetMostInk();
  if (maxCoverage > 0) most.all = std::min(most.all, maxCoverage / 100.0);
  if (const auto profile = std::dynamic_pointer_cast<TProcICCDev>(press.GetBaseProc()))
    most.all = std::min(most.all, profile->GetMostInk());
  return most;
}

std::optional<TProcLinkPar> TProcLinkPar::Make(std::string_view product, std::shared_ptr<TProc> source,
                                               std::shared_ptr<TProc> destination,
                                               const TQor::ProcLinkPar& request) {
  if (!source || !destination) return std::nullopt;
  // Decided before the lights are compared: the destination that was passed is dropped here, so
  // its light must not count.
  const bool makesBlackAnew = MakesBlackAnew(product, *source, request);
  if (makesBlackAnew) {
    if (source->GetKInk() < 0) {
      error_mess_fl("TProcLinkPar::Make : No black ink to be made anew");
      return std::nullopt;
    }
    destination = source;
  }
  const TLibrary& library = *source->GetLibrary();
  const auto [illuminant, reason] = FindCommonLight(*source, *destination, request.illuminant);
  if (!illuminant) {
    error_mess_fl("TProcLinkPar::Make : " + reason);
    return std::nullopt;
  }

  // Both processes are moved from here, so what follows has to use those in par.
  TProcLinkPar par{.product = std::string(product),
                   .name = {},
                   .date = {},
                   .source = std::move(source),
                   .destination = std::move(destination),
                   .encoding = {request.inNoInk, request.inSolid, request.outNoInk, request.outSolid},
                   .illuminant = illuminant,
                   .observer = request.observer ? *request.observer : *library.GetDefaultObserver(),
                   .geometry = request.geometry ? *request.geometry : *library.GetDefaultGeometry(),
                   .gcr = request.gcr ? request.gcr : TProcLinkGCRPar::NewDefault(),
                   .refinementDigest = DigestOfRefinement(library, request.refinement),
                   .cleanColors = request.cleanColors ? *request.cleanColors : TCleanColorsSettings(),
                   .baseLink = request.baseLink};
  // Has to come before the lines below, which overwrite some of the settings copied here.
  ForEachSetting([&](auto, auto, auto get) { get(par) = get(request); });
  // A profile's own table has but one black.
  if (par.source == par.destination && !par.gcr->IsEmpty()) par.useB2A = false;
  // Reads the requested policy before it is overridden. After the next block, Always would no
  // longer tell that somebody asked for it.
  par.firstFourOnly = par.cmykPolicy == CmykPolicy::Always && par.destination->KnowsCmykAlone();
  if (!par.destination->IsMCProc()) {
    par.cmykPolicy = CmykPolicy::Always;
    par.tolerance = 0;
  }
  // Colours have no inks to be told apart.
  par.unified = (request.unified || par.NeedsUnifiedLink()) && !par.source->IsPseudoProc() &&
                !par.destination->IsPseudoProc();
  if (par.destination->IsCMYMask(par.inkMask)) {
    // The mask leaves no black to print, so the requested black mapping gives way, and within one
    // process so do the requested clean colours.
    par.blackMap = BlackGeneration::Separation;
    if (EqualsCi(par.source->GetName(), par.destination->GetName()))
      par.cleanColors = TCleanColorsSettings(par.destination->GetNrInks());
  }
  return par;
}

bool TProcLinkPar::NeedsUnifiedLink() const {
  return source->IsUnifiedProc() && !destination->IsPseudoProc() && !PrefersFirstFour();
}

// Black can go its own way just if the other inks can make a grey without it. On a CMYK press the
// three others suffice; if the mask also takes away yellow, two are left and the answer is no.
bool TProcLinkPar::KeepsBlackApart() const {
  const int black = destination->GetKInk();
  if (blackMap != BlackGeneration::Black || source->GetKInk() < 0 || black < 0 || !MayPrint(black))
    return false;
  constexpr int kInksOfGrey = 3;
  int others = 0;
  for (int ink = 0; ink < destination->GetNrInks(); ++ink) others += ink != black && MayPrint(ink);
  return others >= kInksOfGrey;
}

BlackAlone TProcLinkPar::GetBlackAlone() const {
  const int black = destination->GetKInk();
  if (source->GetKInk() < 0 || black < 0) return BlackAlone::asAny;
  // With four inks or more, a black that may not print is settled here, before the black mapping
  // is looked at.
  if (destination->GetNrInks() >= 4 && !MayPrint(black))
    return MayReplaceBlack(*this) ? BlackAlone::replaced : BlackAlone::asAny;
  if (blackMap == BlackGeneration::SamePure) return BlackAlone::kept;
  // A set tells the black of rich colours. Without one there is as little as they can do with, where nothing
  // else decides. Text would get the other inks.
  const bool isBySeparation =
      blackMap == BlackGeneration::Separation || blackMap == BlackGeneration::OfProcess;
  const bool hasLeastBlack = isBySeparation && !gcr->GetUseSmoothBlack() &&
                             (!HasManyInks() || PrefersFirstFour()) && !UsesTableOfProfile();
  // Without a set just the least black by separation keeps it; with one, every mapping but Black
  // does. So Separation on a four-colour press, with an empty set, no smooth black and no table of
  // a profile, gives kept, and with smooth black asAny.
  const bool isKept = gcr->IsEmpty() ? hasLeastBlack : blackMap != BlackGeneration::Black;
  return isKept ? BlackAlone::kept : BlackAlone::asAny;
}

bool TProcLinkPar::UsesTableOfProfile() const {
  auto* const profile = dynamic_cast<TProcICCDev*>(destination.get());
  // A black that is kept apart outweighs the wish for the profile's table.
  return profile && profile->GetProfile() &&
         profile->UsesProfileB2A(
             {.prefersProfileTable = useB2A && !KeepsBlackApart(), .limits = GetInkLimits()});
}

// Perceptual and Saturation need a table of the profile. Without one they become Relative, except
// for a profile that isn't a printing process. Relative and Absolute come back unchanged.
RenderingIntent TProcLinkPar::GetIntentInUse() const {
  if (!IsForImages(intent) || UsesTableOfProfile()) return intent;
  auto* const profile = dynamic_cast<TProcICCDev*>(destination.get());
  return profile && profile->GetProfile() && !profile->IsPrintProc() ? intent : RenderingIntent::Relative;
}

// Counts the inks that may print and not those of the press: six inks of which two are masked
// aren't many.
bool TProcLinkPar::HasManyInks() const {
  constexpr int kInksWithBlack = 4;
  int inks = 0;
  for (int ink = 0; ink < destination->GetNrInks(); ++ink) inks += MayPrint(ink);
  return inks > kInksWithBlack;
}

// Unlike HasManyInks, this counts all inks and takes a masked one as reason enough, so the same
// six inks with two masked give true.
bool TProcLinkPar::MayExchangeInks() const {
  const int inks = destination->GetNrInks();
  for (int ink = 0; ink < inks; ++ink)
    if (!MayPrint(ink)) return true;
  return inks > 4;
}

bool TProcLinkPar::KeepsAmountOfBlack() const {
  // A set tells the black of every colour.
  return source->GetKInk() >= 0 && destination->GetKInk() >= 0 && gcr->IsEmpty() &&
         (blackMap == BlackGeneration::SameAmount || blackMap == BlackGeneration::SamePure);
}

bool TProcLinkPar::FollowsBlack() const {
  if (source->GetKInk() < 0 || destination->GetKInk() < 0) return false;
  if (KeepsBlackApart() || KeepsAmountOfBlack()) return true;
  // From here on just smooth black is left, and a set of its own rules that out.
  if (!gcr->IsEmpty() || !gcr->GetUseSmoothBlack()) return false;
  // With many inks, the most black is that, and the own table of a profile has no smooth one.
  const bool hasOwnTable = useB2A && destination->IsICCProc() && destination->GetNrInks() > 4;
  // Maximum with smooth black follows on four inks, but not once more than four may print.
  return !hasOwnTable && !(blackMap == BlackGeneration::Maximum && HasManyInks());
}

// True where black gets no treatment of its own: a side has none, or it is neither followed, kept
// nor replaced.
bool TProcLinkPar::IsToldByLab() const {
  if (source->GetKInk() < 0 || destination->GetKInk() < 0) return true;
  return !FollowsBlack() && GetBlackAlone() == BlackAlone::asAny;
}

TProc& TProcLinkPar::GetPressOfSource() const {
  const auto* const unified = dynamic_cast<const TProcUnified*>(source.get());
  return unified ? *unified->GetProcOfInks() : *source;
}

bool TProcLinkPar::UsesBlackPointCompensation() const {
  // The darkest colour of spot inks alone is no black.
  const TProc& press = GetPressOfSource();
  const bool hasBlack = press.GetKInk() >= 0 || !press.IsInkDefined();
  // A mask of cyan, magenta and yellow turns the compensation on even if it wasn't requested,
  // provided that the source can have a black.
  return blackPointCompensation || (hasBlack && destination->IsCMYMask(inkMask));
}

bool TProcLinkPar::DoesTheSameAs(const TProcLinkPar& other) const {
  // Ties what has to match exactly. The processes and the light are compared as pointers, so the
  // same process loaded twice counts as two. Product, name and date are left out, as they don't
  // change the result.
  const auto beside = [](const TProcLinkPar& par) {
    return std::tie(par.source, par.destination, par.encoding, par.illuminant, par.observer, par.geometry,
                    par.firstFourOnly, par.cleanColors, par.unified, par.refinementDigest);
  };
  // User-defined links are never alike, not even one with itself.
  if (isUserDefined || other.isUserDefined || beside(*this) != beside(other) || !gcr->IsEqual(*other.gcr))
    return false;
  // Taking these from one side is enough, as the destinations and the unified flag are equal by
  // now.
  const AreAlike areAlike{.isToProfile = destination->IsICCProc(), .isUnified = unified};
  bool isSame = true;
  // The walk over the settings can't be left early; after the first difference the rest is just
  // skipped.
  ForEachSetting([&](auto, auto, auto get) { isSame = isSame && areAlike(get(*this), get(other)); });
  return isSame;
}
