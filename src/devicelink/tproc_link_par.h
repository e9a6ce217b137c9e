#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/limits/clean_colors_settings.h"
#include "process/tproc.h"
#include "tqor/devicelink.h"

class TProcLinkGCRPar;

// Of links from a destination to itself that older engines stored, to bring the parts of composite links
// together. Hosts don't pass it.
inline constexpr TQor::RenderingIntent kWithinDestination{6};

// Whether the intent keeps the appearance on another paper. All but the absolute one do.
bool IsAppearanceMatch(TQor::RenderingIntent intent);
// Whether profiles have tables for it that change colours on purpose.
bool IsForImages(TQor::RenderingIntent intent);

// The bytes that stand for no ink and for solid, on both sides.
struct LinkEncoding {
  int inNoInk = 0, inSolid = 255, outNoInk = 0, outSolid = 255;

  bool operator==(const LinkEncoding&) const = default;
  // Why these tell no inks; empty for bytes that differ. With others, pages would come out blank.
  std::string GetProblem() const;
  // The same, with a message.
  bool TellsInks() const;
};

// How much ink the destination may print on a spot, where 1 is one solid.
struct MostInk {
  double all;  // of all inks together; infinite for any amount
  double black;

  // Of all in bytes, 255 for one solid; 0 for any amount.
  int GetBytes() const;
  // Lines and text in black alone keep it: the most goes down to that of rich colours with the amount of the
  // other inks. More than traces of them are rich, but less than that would show as an edge, and tables for
  // images hardly know it.
  double GetBlackBeside(double others) const {
    constexpr double kRich = 0.1;
    return std::lerp(1.0, black, std::min(others / kRich, 1.0));
  }
};

// Of the press: that which its profile was made for, which a set of black generation tells, and which a host
// asks for in percent, 0 for any. Every way to ink keeps to the least.
MostInk FindMostInk(TProc& press, const TProcLinkGCRPar& set, int maxCoverage);

// The light under which the colours of both are known, and under which a link between them is made: the
// wanted one, where that is not null. Null, with the reason, when there is none.
struct CommonLight {
  const TIlluminant* light;
  std::string reason{};
};
CommonLight FindCommonLight(const TProc& source, const TProc& destination, const TIlluminant* wanted);

// What becomes of colours that are printed with black alone.
enum class BlackAlone {
  asAny,     // nothing else than of others
  kept,      // black alone
  replaced,  // on a press that does without: the same amount of cyan, magenta and yellow
};

// Everything that a link does, and what it is called. Both processes are there, and belong to one library.
struct TProcLinkPar {
  // Nothing, with a message, when the processes are known under different lights, or the request asks for
  // another one. The destination limits what has a meaning: settings for many inks fall away where it has
  // few.
  //
  // For the product "gcr" and for sets that save ink, a source of up to four inks is the destination, too:
  // the link makes its black anew. Without a black ink there is none.
  static std::optional<TProcLinkPar> Make(std::string_view product, std::shared_ptr<TProc> source,
                                          std::shared_ptr<TProc> destination,
                                          const TQor::ProcLinkPar& request);

  std::string product, name;  // the folder of its file, and the file
  std::string date;
  std::shared_ptr<TProc> source, destination;  // one object lives for each process, so pointers tell them
  // Their names as the link came with them, in another letter case perhaps: libraries compare digests that
  // hold them.
  std::string sourceSpelling{}, destinationSpelling{};
  LinkEncoding encoding;

  const TIlluminant* illuminant = nullptr;  // never null
  TObserver observer;
  TMeasGeom geometry;

  TQor::RenderingIntent intent = TQor::RenderingIntent::Relative;
  TQor::BlackGeneration blackMap = TQor::BlackGeneration::Separation;
  std::shared_ptr<const TProcLinkGCRPar> gcr;  // never null
  bool useB2A = true;
  TQor::GamutMapping gamutMapping = TQor::GamutMapping::Default;
  TQor::Resolution resolution{};
  // As files tell it, with a meaning for measured processes of many inks alone.
  TQor::CmykPolicy cmykPolicy = TQor::CmykPolicy::Always;
  // What the link does: though the destination has more than cyan, magenta, yellow and black, the others stay
  // away.
  bool firstFourOnly = false;
  double tolerance = 0;
  std::vector<bool> inkMask{};
  int maxCoverage = 0;
  bool blackPointCompensation = false;
  std::string refinement{}, refinementDigest{};  // its name, and of its content
  TCleanColorsSettings cleanColors{};

  bool unified = false;
  TQor::UnifiedMode unifiedMode = TQor::UnifiedMode::Lab;
  std::vector<std::vector<double>> solids{};
  // A link takes over from this one what both need, as long as somebody holds it. Does not count when links
  // are compared.
  std::weak_ptr<TProcLink> baseLink{};

  // Not 0: single colours go through the tables, too. Else they take the exact way.
  int ucpl = 0;
  // The tables come from a function of the host and cannot be computed again.
  bool isUserDefined = false;
  // Those that the function was for, where the processes have others by now: then nobody knows what to print.
  std::string inksOfFunction{};

  const std::shared_ptr<TLibrary>& GetLibrary() const { return source->GetLibrary(); }
  // Up to four on both sides.
  bool HasFewInks() const { return source->GetNrInks() <= 4 && destination->GetNrInks() <= 4; }
  // Whether further inks join the first four only for colours that these miss by more than the tolerance.
  // Unified links know no tolerance.
  bool PrefersFirstFour() const {
    return !unified && !firstFourOnly && !HasFewInks() && cmykPolicy == TQor::CmykPolicy::WithinTolerance &&
           destination->HasCMYSeries();
  }
  // Whether the link is a unified one though nobody asks for it: one table over process and spot inks has too
  // few points to tell black under these.
  bool NeedsUnifiedLink() const;
  TProc::ToXYZPar ToXYZ(TQor::RenderingIntent intent) const {
    return {.intent = intent, .illuminant = illuminant, .observer = &observer, .geometry = &geometry};
  }
  // Whether the black of the source goes its own way: the other inks of the destination print the rest.
  bool KeepsBlackApart() const;
  BlackAlone GetBlackAlone() const;
  // Whether the table of a profile tells the inks, rather than the inverse of its colours.
  bool UsesTableOfProfile() const;
  // The one by which both processes are asked. The tables for images of two profiles belong together: where
  // the inks of a press are found without, colours are relative.
  TQor::RenderingIntent GetIntentInUse() const;
  // Whether more than four inks may print, so that colours can be had with more or less black in many ways.
  bool HasManyInks() const;
  // Whether neighbouring colours can have quite different inks: there are more than four, or one may not
  // print. Greys lie at the edge of the others then, and colours beyond it fold back.
  bool MayExchangeInks() const;
  // Whether colours are to have as much black as in the source.
  bool KeepsAmountOfBlack() const;
  // Whether colours that look alike get other inks when the source has another amount of black in them.
  bool FollowsBlack() const;
  // Whether a Lab tells all that a link needs to know of a colour. It doesn't where the black of the source
  // counts, or is replaced on a press that does without.
  bool IsToldByLab() const;
  // Whether the link goes by the Labs of its colours alone. Then solids that are kept clean stay solid.
  bool KeepsLabs() const {
    return unified && !isUserDefined && unifiedMode == TQor::UnifiedMode::Lab && IsToldByLab();
  }
  // For spot inks over a process that process: its black is that of every job, whichever inks this has.
  TProc& GetPressOfSource() const;
  // Also for a destination that may print with cyan, magenta and yellow alone.
  bool UsesBlackPointCompensation() const;
  // By the mask and the policy. All that finds or changes inks keeps to it.
  InkLimits GetInkLimits() const {
    const InkLimits limits{.mask = inkMask};
    return firstFourOnly ? destination->KeepToCmyk(limits) : limits;
  }
  bool MayPrint(std::size_t ink) const { return GetInkLimits().Allows(ink); }
  MostInk GetMostInk() const { return FindMostInk(*destination, *gcr, maxCoverage); }
  // Whether a link with these settings does what the other ones ask for, whatever both are called.
  bool DoesTheSameAs(const TProcLinkPar& other) const;
};
