/*
 * Gives a host access to the inks of a strategy: output channels, replacements for the inks of a
 * job, conversions of single inks, and the settings for stabilized and clean colour builds. A call
 * goes from the handle into a lambda that works on the TColTransf and its settings. Where a
 * required argument is missing, a null handle is often passed on instead, so that the fallback
 * answers for both cases. Some lists are returned by reference and depend on the strategy, which
 * the host must keep alive while reading them. Value buffers come without a length, so the host
 * has to size them beforehand.
 */
#include "tqor/strategy_inks.h"

#include <algorithm>
#include <utility>

#include "api/exported_strategy.h"
#include "inkset/ink_matching.h"
#include "platform/text/has_index.h"
#include "strategy/coltransf_ink_simulator.h"

using InkInfos = std::vector<TQor::InkInfo>;
using Recalculate = TQor::ColTransfRecalculateAdvItem;

namespace {

// A list that lives as long as the strategy; there is an empty one for those without.
template <class Body>
const InkInfos& ListOf(const StrategyHandle& strategy, Body&& body) {
  // Allocated once and never deleted, so that references to it stay valid even while other statics
  // are destroyed at exit.
  static const InkInfos& none = *new InkInfos;
  // The body answers with a pointer that is dereferenced after it has returned, so it must point
  // to something that outlives the call and must not be null.
  return *Exported(strategy, &none, std::forward<Body>(body));
}

// How many values were written, -1 without any.
int WriteValues(TColTransf& strategy, const TColTransf::InkValues& found, double* values) {
  // The buffer stays untouched in this case, so its content means nothing after -1.
  if (!found) return -1;
  // The buffer of the host has room for the inks of the destination alone.
  const auto count = std::min<std::size_t>(found->size(), strategy.GetNumberOfInksInDstProc());
  // With 6 values found and 4 inks in the destination, 4 are copied and 4 is returned. With 3
  // found, 3 are copied and the rest of the buffer keeps its old content.
  std::copy_n(found->begin(), count, values);
  return static_cast<int>(count);
}

// The values of an ink that a host wants to have converted.
template <class Body>
int ConvertInk(const StrategyHandle& strategy, const InkHandle& ink, double* values, Body&& body) {
  // A missing ink or buffer is turned into a null strategy, so the body never sees either of them
  // as null.
  return Exported(ink && values ? strategy : nullptr, -1,
                  [&](TColTransf& s) { return WriteValues(s, std::forward<Body>(body)(s), values); });
}

}  // namespace

// ---- output channels ----

int TQor_ColTransfGetNumberOfOutputInks(StrategyHandle strategy) {
  return Exported(strategy, 0, [](TColTransf& s) { return s.GetNumberOfOutputInks(); });
}

InkInfos TQor_ColTransfGetNamesOfOutputInks(StrategyHandle strategy, bool onlyUsed, bool withoutInksForMC) {
  return Exported(strategy, InkInfos(), [&](TColTransf& s) {
    return s.GetNamesOfOutputInks(
        onlyUsed ? TColTransf::Channels::used : TColTransf::Channels::all,
        withoutInksForMC ? TColTransf::McInks::excluded : TColTransf::McInks::included);
  });
}

int TQor_ColTransfGetNumberOfInksInDstProc(StrategyHandle strategy) {
  return Exported(strategy, 0, [](TColTransf& s) { return s.GetNumberOfInksInDstProc(); });
}

const InkInfos& TQor_ColTransfGetNamesOfDstProcInks(StrategyHandle strategy) {
  // The host receives a reference and no copy, so the names need an owner that outlasts this call.
  // The lent values of the strategy take that part.
  return ListOf(strategy, [](TColTransf& s) { return &s.GetLentValues().Lend(s.GetNamesOfDstProcInks()); });
}

std::map<int, int> TQor_ColTransfGetDoubleStrikeInksInOutput(StrategyHandle strategy) {
  return Exported(strategy, std::map<int, int>(),
                  [](TColTransf& s) { return s.GetDoubleStrikeInksInOutput(); });
}

int TQor_ColTransfGetNumberOfExtraOutputInks(StrategyHandle strategy) {
  return CountOf(strategy, &StrategySettings::extraOutputInks);
}

int TQor_ColTransfGetExtraOutputInk(StrategyHandle strategy, int index, char* book, char* ink) {
  const auto write = [&](const TQor::InkInfo& info) {
    WriteText(book, info.GetBookName());
    WriteText(ink, info.GetInkName());
  };
  // The lambda below does not run without a strategy, so the names of a default ink are written
  // here.
  if (!strategy) write({});
  return Exported(strategy, -1, [&](TColTransf& s) {
    const auto extra = s.GetExtraOutputInk(index);
    // For an index without an extra ink the two buffers keep what they held, and -1 alone tells
    // the host.
    if (extra) write(*extra);
    return extra ? 0 : -1;
  });
}

const InkInfos& TQor_ColTransfGetInksForMC(StrategyHandle strategy) {
  // Points straight into the live settings, so the reference shows later changes to the list and
  // is no snapshot.
  return ListOf(strategy, [](TColTransf& s) { return &s.GetSettings().mcInks; });
}

int TQor_ColTransfSetInksForMC(StrategyHandle strategy, const InkInfos& inks, Recalculate whenUsable,
                               Recalculate whenFree, int (*progress)(void*, int, int), void* context) {
  return ForItems(strategy, progress, context, [&](TColTransf& s, const TColTransf::Progress& tell) {
    return s.SetInksForMC(inks, whenUsable, whenFree, tell);
  });
}

void TQor_ColTransfResetInksForMC(StrategyHandle strategy, Recalculate whenUsable,
                                  int (*progress)(void*, int, int), void* context) {
  // A reset has no result of its own. The 0 merely gives ForItems something to return, and it is
  // dropped here.
  ForItems(strategy, progress, context, [&](TColTransf& s, const TColTransf::Progress& tell) {
    s.ResetInksForMC(whenUsable, tell);
    return 0;
  });
}

TQor::InkSet TQor_ColTransfGetDstInkSetExcludingInksMC(StrategyHandle strategy, bool exact) {
  return Exported(strategy, TQor::InkSet::Unknown,
                  [&](TColTransf& s) { return s.GetDstInkSetExcludingInksMC(exact); });
}

// ---- other inks for those of a job ----

int TQor_ColTransfGetNumberOfInkMapping(StrategyHandle strategy) {
  return CountOf(strategy, &StrategySettings::inkMappings);
}

int TQor_ColTransfGetInkMapping(StrategyHandle strategy, int index, std::string* sourceBook,
                                std::string* sourceInk, std::string* destinationBook,
                                std::string* destinationInk) {
  const auto write = [&](const InkMapping& mapping) {
    Write(sourceBook, mapping.from.GetBookName());
    Write(sourceInk, mapping.from.GetInkName());
    Write(destinationBook, mapping.to.GetBookName());
    Write(destinationInk, mapping.to.GetInkName());
  };
  // Without a strategy the four strings take the names of a default mapping, so that the host does
  // not go on with old ones.
  if (!strategy) write({});
  return Exported(strategy, -1, [&](TColTransf& s) {
    const auto& mappings = s.GetSettings().inkMappings;
    // Returns before anything is written: an unknown index leaves the strings of the caller as
    // they were, unlike in the query for book mappings below.
    if (!HasIndex(mappings, index)) return -1;
    write(mappings[index]);
    return 0;
  });
}

int TQor_ColTransfAddInkMapping(StrategyHandle strategy, std::string sourceBook, std::string sourceInk,
                                std::string destinationBook, std::string destinationInk) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    // The strings are parameters by value, so they can be moved on without another copy. The
    // lambda holds them by reference and leaves them moved from, so it may run once at most.
    return s.AddInkMapping({{std::move(sourceBook), std::move(sourceInk)},
                            {std::move(destinationBook), std::move(destinationInk)}});
  });
}

int TQor_ColTransfRemoveInkMapping(StrategyHandle strategy, int index) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.RemoveInkMapping(index); });
}

void TQor_ColTransfClearInkMapping(StrategyHandle strategy) {
  Do(strategy, [](TColTransf& s) { s.ClearInkMapping(); });
}

int TQor_ColTransfGetNumberOfInkBookMapping(StrategyHandle strategy) {
  return CountOf(strategy, &StrategySettings::inkBookMappings);
}

int TQor_ColTransfGetInkBookMapping(StrategyHandle strategy, int index, std::string* sourceBook,
                                    std::string* destinationBook, std::string* prefixFrom,
                                    std::string* prefixTo, std::string* suffixFrom, std::string* suffixTo) {
  const auto write = [&](const InkBookMapping& mapping) {
    Write(sourceBook, mapping.from);
    Write(destinationBook, mapping.to);
    Write(prefixFrom, mapping.prefixFrom);
    Write(prefixTo, mapping.prefixTo);
    Write(suffixFrom, mapping.suffixFrom);
    Write(suffixTo, mapping.suffixTo);
  };
  if (!strategy) write({});
  // The two book strings are required, and the prefixes and suffixes do not count for this test.
  // With a strategy but without one of the books, -1 comes back and nothing is written.
  return Exported(sourceBook && destinationBook ? strategy : nullptr, -1, [&](TColTransf& s) {
    const auto& mappings = s.GetSettings().inkBookMappings;
    const bool isKnown = HasIndex(mappings, index);
    // An unknown index overwrites the strings with those of a default mapping, so that nothing is
    // left from an earlier query in a loop.
    write(isKnown ? mappings[index] : InkBookMapping());
    return isKnown ? 0 : -1;
  });
}

int TQor_ColTransfAddInkBookMapping(StrategyHandle strategy, std::string sourceBook,
                                    std::string destinationBook, std::string prefixFrom, std::string prefixTo,
                                    std::string suffixFrom, std::string suffixTo) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    return s.AddInkBookMapping({std::move(sourceBook), std::move(destinationBook), std::move(prefixFrom),
                                std::move(prefixTo), std::move(suffixFrom), std::move(suffixTo)});
  });
}

int TQor_ColTransfRemoveInkBookMapping(StrategyHandle strategy, int index) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.RemoveInkBookMapping(index); });
}

void TQor_ColTransfClearInkBookMapping(StrategyHandle strategy) {
  Do(strategy, [](TColTransf& s) { s.ClearInkBookMapping(); });
}

int TQor_ColTransfMapInk(StrategyHandle strategy, std::string book, std::string ink, std::string* mappedBook,
                         std::string* mappedInk) {
  // Without a strategy an ink maps to itself, yet the result is still -1. A host that ignores the
  // result goes on with the names it passed.
  if (!strategy) {
    Write(mappedBook, book);
    Write(mappedInk, ink);
  }
  return Exported(strategy, -1, [&](TColTransf& s) {
    const auto fail = [&](std::string_view why) {
      error_mess_fl("TColTransf::MapInk : Unable to map ink to strategy " + s.GetName() + ": " +
                    std::string(why));
      return -1;
    };
    if (!mappedBook || !mappedInk) return fail("output buffer not allocated");
    // Decided before the names are moved from, as the answer is needed again for the return value.
    // With an empty book or ink no mapping is tried: the outputs get the names of a default ink,
    // then the failure is reported.
    const bool isNamed = !book.empty() && !ink.empty();
    const TQor::InkInfo mapped =
        isNamed ? s.MapInk(CompleteInk(*s.GetLibrary(), {std::move(book), std::move(ink)})) : TQor::InkInfo();
    *mappedBook = mapped.GetBookName();
    *mappedInk = mapped.GetInkName();
    return isNamed ? 0 : fail("invalid ink name");
  });
}

int TQor_ColTransfGetNumberOfInkModification(StrategyHandle strategy) {
  return CountOf(strategy, &StrategySettings::inkModifications);
}

std::shared_ptr<TInkModification> TQor_ColTransfGetInkModification(StrategyHandle strategy, int index) {
  return Exported(strategy, std::shared_ptr<TInkModification>(), [&](TColTransf& s) {
    const auto& modifications = s.GetSettings().inkModifications;
    // The host gets a copy, so changes to it have no effect on the strategy until they are handed
    // to TQor_ColTransfSetInkModification. An unknown index gives null.
    return HasIndex(modifications, index) ? std::make_shared<TInkModification>(modifications[index])
                                          : nullptr;
  });
}

int TQor_ColTransfSetInkModification(StrategyHandle strategy,
                                     std::shared_ptr<const TInkModification> modification) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    if (modification) return s.SetInkModification(*modification);
    error_mess_fl("TColTransf::SetInkModification : Empty Ink Modification");
    return -1;
  });
}

int TQor_ColTransfRemoveInkModification(StrategyHandle strategy, const char* book, const char* ink) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.RemoveInkModification({book, ink}); });
}

int TQor_ColTransfClearInkModification(StrategyHandle strategy) {
  return Do(strategy, [](TColTransf& s) { s.ClearInkModification(); });
}

InkHandle TQor_ColTransfModifyInk(StrategyHandle strategy, InkHandle ink) {
  // The fallback is the ink itself, so that without a strategy the host can go on with the
  // unmodified ink.
  return Exported(strategy, ink, [&](TColTransf& s) { return s.ModifyInk(ink); });
}

// ---- single inks ----

std::set<TQor::InkInfo> TQor_ColTransfGetReferencedInks(StrategyHandle strategy) {
  return Exported(strategy, std::set<TQor::InkInfo>(), [](TColTransf& s) { return s.GetReferencedInks(); });
}

int TQor_ColTransfInkIsProcessInk(StrategyHandle strategy, const char* book, const char* ink) {
  return Exported(strategy, 0, [&](TColTransf& s) {
    // The ink is completed from the library of the strategy first, as the host names it by book
    // and ink alone.
    return s.InkIsProcessInk(CompleteInk(*s.GetLibrary(), {book, ink})) ? 1 : 0;
  });
}

int TQor_ColTransfGetReferenceLab(StrategyHandle strategy, InkHandle ink, double* lab) {
  return Exported(ink && lab ? strategy : nullptr, -1, [&](TColTransf& s) {
    const auto found = s.GetInkSimulator().GetReferenceLab(ink, TColTransf::Mappings::applied);
    // An ink without a reference colour gets a default Lab in the buffer. The result has to be
    // checked, since the buffer alone does not tell this from a colour that was found.
    std::ranges::copy(found.value_or(TColTransfInkSimulator::Lab{}), lab);
    return found ? 0 : -1;
  });
}

int TQor_ColtransfGetQorConversion(StrategyHandle strategy, InkHandle ink, double* values,
                                   const std::vector<bool>& inkMask) {
  return ConvertInk(strategy, ink, values,
                    [&](TColTransf& s) { return s.GetProfileConversion(ink, inkMask); });
}

int TQor_ColtransfGetColorimetricConversion(StrategyHandle strategy, InkHandle ink, double* values,
                                            int* isStabilized) {
  // The return type is spelled out because the two returns, nullopt and the moved values, would
  // otherwise be deduced as different types.
  return ConvertInk(strategy, ink, values, [&](TColTransf& s) -> TColTransf::InkValues {
    auto build = s.GenerateColorimetricConversion(ink);
    if (!build) return std::nullopt;
    // Tells 1 when the build is stabilized and the lowest bit of the setting is set. With a
    // setting of 2 that bit is clear, so even a stabilized build tells 0. Nothing is written when
    // the conversion fails, so the host should preset the variable.
    if (isStabilized) *isStabilized = build->isStabilized && (s.GetSettings().useStabilizedBuilds & 1);
    return std::move(build->values);
  });
}

int TQor_ColtransfGetProofConversion(StrategyHandle strategy, InkHandle ink, double* values) {
  const int count =
      ConvertInk(strategy, ink, values, [&](TColTransf& s) { return s.GetProofConversion(ink); });
  // Here the host learns success and no count: 4 values written give 0, where the two conversions
  // above would return 4.
  return count < 0 ? -1 : 0;
}

int TQor_ColtransfGetUnifiedConversion(StrategyHandle strategy, InkHandle ink, double* values) {
  const int count =
      ConvertInk(strategy, ink, values, [&](TColTransf& s) { return s.GetUnifiedConversion(ink); });
  // Reduced to 0 or -1 like the proof conversion, so the host must know the number of destination
  // inks itself.
  return count < 0 ? -1 : 0;
}

// ---- colour builds that print alike from run to run, and clean colours ----

std::shared_ptr<TStabilizePar> TQor_ColTransfGetStabilizePar(StrategyHandle strategy) {
  return Exported(strategy, std::shared_ptr<TStabilizePar>(), [](TColTransf& s) {
    // A copy again: editing it changes nothing until it is set.
    return std::make_shared<TStabilizePar>(s.GetSettings().stabilizePar);
  });
}

int TQor_ColTransfSetStabilizePar(StrategyHandle strategy, std::shared_ptr<const TStabilizePar> par) {
  // Missing parameters are treated like a missing strategy, so the pointer is dereferenced only
  // when it is set.
  return Do(par ? strategy : nullptr, [&](TColTransf& s) { s.SetStabilizePar(*par); });
}

int TQor_ColTransfGetUseStabilizeColorBuilds(StrategyHandle strategy) {
  // Hands out the whole number and not a yes or no, since its lowest bit is tested by itself in
  // the colorimetric conversion.
  return strategy ? strategy->GetSettings().useStabilizedBuilds : 0;
}

int TQor_ColTransfSetUseStabilizeColorBuilds(StrategyHandle strategy, int use) {
  return Do(strategy, [&](TColTransf& s) { s.SetUseStabilizeColorBuilds(use); });
}

int TQor_ColTransfGetRefineColorBuildFlags(StrategyHandle strategy) {
  return Exported(strategy, 0, [](TColTransf& s) { return s.GetRefineColorBuildFlags(); });
}

std::shared_ptr<TCleanColorsSettings> TQor_ColTransfGetCleanColorSettings(StrategyHandle strategy) {
  return Exported(strategy, std::shared_ptr<TCleanColorsSettings>(), [](TColTransf& s) {
    return std::make_shared<TCleanColorsSettings>(s.GetSettings().cleanColors);
  });
}

int TQor_ColTransfSetCleanColorsSettings(StrategyHandle strategy,
                                         std::shared_ptr<const TCleanColorsSettings> settings) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    // Missing settings answer 1, which keeps them apart from a missing strategy with -1. In both
    // cases the present settings stay.
    if (!settings) return 1;
    s.SetCleanColorsSettings(*settings);
    return 0;
  });
}

int TQor_ColTransfGetUseCleanColorBuilds(StrategyHandle strategy) {
  // There is no switch of its own for this: clean colours count as used as soon as their settings
  // are not empty.
  return strategy && !strategy->GetSettings().cleanColors.IsEmpty() ? 1 : 0;
}
