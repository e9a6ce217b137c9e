/*
 * Lets a host list, edit and convert anew the items of a strategy, each of which fixes how one ink
 * is printed, and handles custom values and the options of special ink books. Edits gather the raw
 * arguments into a NewItem and pass it to the strategy. Queries about one item mostly go through
 * AskItem, which finds the item by index and keeps a reason when there is none. Indices are
 * positions in the list, so the host has to look them up again after adding, deleting or moving
 * items.
 */
#include "tqor/strategy_items.h"

#include <algorithm>

#include "api/exported_strategy.h"
#include "inkset/ink_matching.h"
#include "platform/text/reasons.h"

using Recalculate = TQor::ColTransfRecalculateAdvItem;
using Lab = std::optional<AdvOptItem::Lab>;

namespace {

// A null pointer means that the host gives no colour, which is not the same as a colour of three
// zeros. Otherwise three doubles must be readable.
Lab ToLab(const double* values) { return values ? Lab({values[0], values[1], values[2]}) : std::nullopt; }

// Null values or a count below 1 give an item without values. The test comes before the cast, as a
// count of -1 would otherwise turn into a huge size.
TColTransf::NewItem ToItem(const char* ink, const char* book, int count, const double* values,
                           const double* measuredLab, const double* adjustedTargetLab) {
  // The book stands before the ink here, against the order of the parameters. Both are plain
  // character pointers, so the compiler would not notice a swap.
  return {.ink = {book, ink},
          .values = {values, values && count > 0 ? static_cast<std::size_t>(count) : 0},
          .measuredLab = ToLab(measuredLab),
          .adjustedTargetLab = ToLab(adjustedTargetLab)};
}

// What the body answers for the item, or `otherwise` without one.
template <class Result, class Body>
Result AskItem(const StrategyHandle& strategy, int index, Result otherwise, Body&& body) {
  return Exported(strategy, otherwise, [&](TColTransf& s) {
    // The body gets a reference to an item that is known to exist, so it needs no check of its
    // own. An index without an item gives the same answer as a missing strategy, but with a reason
    // for the host.
    if (const AdvOptItem* const item = s.GetAdvItem(index)) return std::forward<Body>(body)(s, *item);
    KeepReason("The strategy has no item " + std::to_string(index) + " that could tell this.");
    return otherwise;
  });
}

int WriteNameOf(const StrategyHandle& strategy, int index, char* buffer,
                const std::string& (TQor::InkInfo::*name)() const) {
  // Emptied before the item is looked up, so that a failure leaves an empty text and not the name
  // from an earlier call.
  WriteText(buffer, {});
  return AskItem(buffer ? strategy : nullptr, index, -1, [&](TColTransf&, const AdvOptItem& item) {
    WriteText(buffer, (item.ink.*name)());
    return 0;
  });
}

int WriteLab(const StrategyHandle& strategy, int index, double* buffer, Lab AdvOptItem::*lab) {
  if (!buffer) return Told(-1);
  // An empty result has two causes, a missing item or an item without this colour. Both put a
  // default Lab into the buffer and answer -1.
  const Lab found =
      AskItem(strategy, index, Lab(), [&](TColTransf&, const AdvOptItem& item) { return item.*lab; });
  std::ranges::copy(found.value_or(AdvOptItem::Lab{}), buffer);
  return Told(found ? 0 : -1);
}

}  // namespace

// ---- the list ----

int TQor_ColTransfAdvItemAdd(StrategyHandle strategy, int position, const char* ink, const char* book,
                             TQor::ColTransfInkOption option, int count, const double* values,
                             const double* measuredLab, const double* adjustedTargetLab) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    return s.AdvItemAdd(position, ToItem(ink, book, count, values, measuredLab, adjustedTargetLab), option);
  });
}

int TQor_ColTransfAdvItemChange(StrategyHandle strategy, int index, const char* ink, const char* book,
                                int option, int count, const double* values, const double* measuredLab,
                                const double* adjustedTargetLab) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    return s.AdvItemChange(index, ToItem(ink, book, count, values, measuredLab, adjustedTargetLab), option);
  });
}

int TQor_ColTransfAdvItemDelete(StrategyHandle strategy, int index) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.AdvItemDelete(index); });
}

int TQor_ColTransfAdvItemMove(StrategyHandle strategy, int index, int newIndex) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.AdvItemMove(index, newIndex); });
}

int TQor_ColTransfAdvItemGetCount(StrategyHandle strategy) {
  return CountOf(strategy, &StrategySettings::items);
}

int TQor_ColTransfAdvItemGetInkIndex(StrategyHandle strategy, const char* ink, const char* book) {
  return Exported(strategy, -1, [&](TColTransf& s) {
    const TQor::InkInfo info = CompleteInk(*s.GetLibrary(), {book, ink});
    const int index = s.AdvItemFindInk(info);
    // An ink without an item is an ordinary case, so the negative index is passed on and the
    // reason explains it. The names in that reason are those after completion, which may differ
    // from what the host passed.
    if (index < 0)
      KeepReason("The strategy has no item for the ink \"" + info.GetInkName() + "\" of the book \"" +
                 info.GetBookName() + "\", and chooses how to print it.");
    return index;
  });
}

int TQor_ColTransfAdvItemExport(StrategyHandle strategy, const char* path) {
  return Exported(strategy, -1,
                  [&](TColTransf& s) { return s.AdvItemExport(Ostrel::FromUTF8String(View(path))); });
}

// ---- one item ----

int TQor_ColTransfAdvItemGetInkName(StrategyHandle strategy, int index, char* ink) {
  return WriteNameOf(strategy, index, ink, &TQor::InkInfo::GetInkName);
}

int TQor_ColTransfAdvItemGetBookName(StrategyHandle strategy, int index, char* book) {
  return WriteNameOf(strategy, index, book, &TQor::InkInfo::GetBookName);
}

std::string TQor_ColTransfAdvItemGetDescription(StrategyHandle strategy, int index) {
  return AskItem(strategy, index, std::string(),
                 [](TColTransf&, const AdvOptItem& item) { return item.description; });
}

bool TQor_ColTransfAdvItemSetDescription(StrategyHandle strategy, int index, const char* description) {
  return Exported(strategy, false,
                  [&](TColTransf& s) { return s.AdvItemSetDescription(index, View(description)); });
}

TQor::ColTransfInkOption TQor_ColTransfAdvItemGetOption(StrategyHandle strategy, int index) {
  // Default is also the answer for a missing item, so this value alone does not prove that the
  // item exists.
  return AskItem(strategy, index, TQor::ColTransfInkOption::Default,
                 [](TColTransf&, const AdvOptItem& item) { return item.option; });
}

int TQor_ColTransfAdvItemGetOptionGUI(StrategyHandle strategy, int index) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.AdvItemGetOptionGUI(index); });
}

std::vector<std::string> TQor_ColTransfAdvItemGetOptionList(StrategyHandle strategy, int index) {
  return Exported(strategy, std::vector<std::string>(),
                  [&](TColTransf& s) { return s.AdvItemGetOptionList(index); });
}

int TQor_ColTransfAdvItemMapOption(StrategyHandle strategy, int index, TQor::ColTransfInkOption option) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.AdvItemMapOption(index, option); });
}

int TQor_ColtransfAdvItemUseConversionTableValues(StrategyHandle strategy, int index) {
  // Three answers: 1 for values from a conversion table, 0 for other items, -1 without an item. A
  // host that tests for nonzero would take -1 for a yes.
  return AskItem(strategy, index, -1,
                 [](TColTransf&, const AdvOptItem& item) { return item.IsConversionTable() ? 1 : 0; });
}

int TQor_ColTransfAdvItemGetValues(StrategyHandle strategy, int index, double* values) {
  return AskItem(values ? strategy : nullptr, index, -1, [&](TColTransf& s, const AdvOptItem& item) {
    const auto found = s.AdvItemGetValues(item);
    // Without values the buffer is filled with one zero for each custom channel, so it needs room
    // for that many even when the call fails. With 5 custom channels, 5 zeros are written and -1
    // is returned.
    std::ranges::copy(found.value_or(std::vector<double>(s.GetNrCustomChannels())), values);
    return found ? 0 : -1;
  });
}

int TQor_ColTransfAdvItemGetMeasuredLab(StrategyHandle strategy, int index, double* lab) {
  return WriteLab(strategy, index, lab, &AdvOptItem::measuredLab);
}

int TQor_ColTransfAdvItemGetAdjustedTargetLab(StrategyHandle strategy, int index, double* lab) {
  return WriteLab(strategy, index, lab, &AdvOptItem::adjustedTargetLab);
}

std::int64_t TQor_ColTransfAdvItemGetLastModifiedDate(StrategyHandle strategy, int index) {
  // A missing item gives -1, so the host should test for it before using the number as a date.
  return AskItem(strategy, index, std::int64_t{-1},
                 [](TColTransf&, const AdvOptItem& item) { return item.lastModified; });
}

// ---- converting anew ----

void TQor_ColTransfAdvItemUpdate(StrategyHandle strategy, const std::vector<int>& indices, Recalculate level,
                                 int (*progress)(void*, int, int), void* context) {
  // The number returned by the lambda is there for ForItems alone; the host gets no result from an
  // update.
  ForItems(strategy, progress, context, [&](TColTransf& s, const TColTransf::Progress& tell) {
    s.AdvItemUpdate(indices, level, tell);
    return 0;
  });
}

void TQor_ColTransfAdvItemUpdateAll(StrategyHandle strategy, Recalculate level,
                                    int (*progress)(void*, int, int), void* context) {
  ForItems(strategy, progress, context, [&](TColTransf& s, const TColTransf::Progress& tell) {
    s.AdvItemUpdateAll(level, tell);
    return 0;
  });
}

// ---- values ----

bool TQor_ColTransfValidateCustomValues(StrategyHandle strategy, const double* values) {
  return Exported(values ? strategy : nullptr, false, [&](TColTransf& s) {
    // The array comes without a length, so it must hold at least one value for each ink of the
    // destination.
    return s.ValidateCustomValues({values, static_cast<std::size_t>(s.GetNumberOfInksInDstProc())});
  });
}

int TQor_ColTransfAddExtraOutputInkToCustomValues(StrategyHandle strategy, int ink) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.AddExtraOutputInkToCustomValues(ink); });
}

int TQor_ColTransfRemoveExtraOutputInkFromCustomValues(StrategyHandle strategy, int ink) {
  return Exported(strategy, -1, [&](TColTransf& s) { return s.RemoveExtraOutputInkFromCustomValues(ink); });
}

int TQor_ColTransfGetExtraOutputInksForCustomValues(StrategyHandle strategy, bool onlyPrinted, int* inks) {
  return Exported(strategy, 0, [&](TColTransf& s) {
    const auto found =
        s.GetExtraCustomInks(onlyPrinted ? TColTransf::Channels::used : TColTransf::Channels::all);
    // Each index is written at the place of its custom value and not one after the other: extra
    // ink 2 with custom value 5 sets inks[5] to 2. Other places stay untouched, so the array must
    // reach up to the highest custom value and be preset by the host.
    for (const int ink : found)
      if (inks) inks[s.GetSettings().extraOutputInks[ink].customValue] = ink;
    // This is the number of inks found, not the length of the array that was filled. With a null
    // array the call merely counts.
    return static_cast<int>(found.size());
  });
}

// ---- special ink books ----

TQor::ColTransfPantoneOption TQor_ColTransfGetForPantone(StrategyHandle strategy, const char* book) {
  return Exported(strategy, TQor::ColTransfPantoneOption::OutputProfile,
                  [&](TColTransf& s) { return s.GetForPantone(View(book)); });
}

int TQor_ColTransfGetForPantoneGUI(StrategyHandle strategy, const char* book) {
  return Exported(strategy, 0, [&](TColTransf& s) { return s.GetForPantoneGUI(View(book)); });
}

void TQor_ColTransfSetForPantone(StrategyHandle strategy, int option, const char* book) {
  Do(strategy, [&](TColTransf& s) { s.SetForPantone(option, View(book)); });
}

const char* const* TQor_ColTransfGetForPantoneOptions(StrategyHandle strategy, int* count, const char* book) {
  // Set first, so that a null result goes along with a count of 0 even when the lambda does not
  // run.
  Write(count, 0);
  return Exported(strategy, static_cast<const char* const*>(nullptr), [&](TColTransf& s) {
    std::vector<std::string> options = s.GetForPantoneOptions(View(book));
    Write(count, static_cast<int>(options.size()));
    // The count was taken above because the list is moved from here. The strings go to the lent
    // values of the strategy, as the returned pointers must outlast this local list.
    return options.empty() ? nullptr : s.GetLentValues().Lend(std::move(options));
  });
}
