/*
 * Keeps the list settings_.items, in which single inks have their own option and values, and
 * answers questions about it. Adding, changing and recalculating work on a copy: Choose picks an
 * option unasked, Select and FindValues follow the caller's wish, and PutAdvItem puts the copy
 * into the list and adjusts the extra output channels and the simulator. Positions in the option
 * list count the conversion tables of the ink's book first and then the options of the strategy's
 * type; several methods rely on this order.
 */
#include <algorithm>
#include <cmath>
#include <ctime>
#include <iterator>
#include <numeric>
#include <utility>

#include "ink/database/tinkdatabase.h"
#include "inkset/ink_matching.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "platform/text/numbers.h"
#include "platform/text/words.h"
#include "process/tprocfac.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/percents.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// Inks with an option of their own.

namespace {

using Option = TQor::ColTransfInkOption;

bool IsAnyUsed(std::span<const double> percents, std::span<const int> channels) {
  return std::ranges::any_of(channels, [&](int channel) {
    // Channels past the end count as unused: of {0, 30} channel 1 is used, channels 0 and 5 are
    // not.
    return std::cmp_less(channel, percents.size()) && percents[channel] > 0;
  });
}

bool HasTable(TColTransf& strategy, const AdvOptItem& item) {
  const auto tables = strategy.GetConversionTables(item.ink.GetBookName());
  return std::ranges::find(tables->names, item.table) != tables->names.end();
}

// The option and the values of an ink that nobody told them for. False when the ink cannot be converted.
bool Choose(TColTransf& strategy, AdvOptItem& item) {
  const std::string& book = item.ink.GetBookName();
  if (strategy.GetForPantone(book) == TQor::ColTransfPantoneOption::ConversionTable) {
    // Tried on a copy, so that a table that gives no values leaves the item untouched for the
    // default conversion below.
    AdvOptItem byTable = item;
    byTable.option = Option::ConversionTable;
    byTable.madeBy = Option::Default;
    byTable.table = strategy.GetSettings().specialBooks[*strategy.FindSpecialBook(book)].table;
    if (strategy.GetTableValues(byTable.table, byTable.ink, {})) {
      item = std::move(byTable);
      return true;
    }
  }
  item.option = Option::Default;
  return strategy.ConvertItem(item);
}

// No ink and solid as they are, whatever rounding has left: each trace beyond them would get a plate of its
// own.
double WithoutTrace(double percent) {
  // 0.0004 becomes 0 and 99.9995 becomes 100, but 0.002 stays.
  constexpr double kTrace = 1e-3;
  for (const double end : {0.0, 100.0})
    if (std::abs(percent - end) < kTrace) return end;
  return percent;
}

// Gives an item, which is as before but for its ink and its option, the values that go with the option. Those
// of the user wait until they are needed. Without any, the ink goes on printing as before. False when it
// cannot be converted.
bool FindValues(TColTransf& strategy, AdvOptItem& item, std::span<const double> percents,
                const AdvOptItem& before) {
  // The order counts: options without values are done at once, told values win over calculated
  // ones, and converted options are calculated without regard to what was printed before.
  if (!item.UsesValues()) return true;
  if (!percents.empty()) {
    std::vector<double> told;
    std::ranges::transform(percents, std::back_inserter(told), WithoutTrace);
    item.madeBy = Option::Default;
    strategy.SetValues(item, std::move(told));
    return true;
  }
  if (item.IsConverted()) return strategy.ConvertItem(item);
  // The ink's former way of printing, but for the new ink. AdvItemAdd passes an empty `before` and
  // never gets here, as it refuses an option that needs told values when there are none.
  AdvOptItem start = before.AsPrinted(strategy.GetType());
  start.ink = item.ink;
  const bool isByTable = start.IsConversionTable();
  // Values not made by a conversion stay as they are, unless a conversion table has printed the
  // ink so far.
  if (!isByTable && !item.IsMade() && !item.values.empty()) return true;
  const bool isPrinted = !start.IsKeepInOutput() && start.option != Option::DoNotProof;
  // Default after a table, the former option if the ink was printed by it, otherwise the first
  // option of the type. It has to be set before AdvItemGetValues, which is given this very item
  // unless a table is the source.
  item.madeBy = isByTable   ? Option::Default
                : isPrinted ? start.option
                            : GetInkOptions(strategy.GetType()).front();
  const auto values = strategy.AdvItemGetValues(isByTable ? start : item);
  if (values) strategy.SetValues(item, *values);
  return values.has_value();
}

// The option at a position of the list that people see. Beyond it, the first one behind the tables.
void Select(TColTransf& strategy, AdvOptItem& item, std::size_t position) {
  const auto tables = strategy.GetConversionTables(item.ink.GetBookName());
  const std::size_t count = tables->names.size();
  if (position < count) {
    item.option = Option::ConversionTable;
    item.table = tables->names[position];
    return;
  }
  const auto options = GetInkOptions(strategy.GetType());
  // With 2 tables and 5 options, position 3 gives options[1]. Position 7 gives 7 - 2 = 5, which is
  // not below 5, so options[0] is taken.
  item.option = options[position - count < options.size() ? position - count : 0];
  item.table.clear();
}

// Why the item would be for no ink at all; empty when it is for one. Whoever tells values knows what he
// holds.
std::string WhyUnknown(const TLibrary& library, const TQor::InkInfo& ink, std::span<const double> values) {
  const auto inks = library.GetInkDatabase();
  if (!inks || !values.empty() || inks->FindInkOfJobs(ink)) return {};
  return "There is no ink " + ink.GetInkName() + " in the book " + ink.GetBookName() +
         ", and none that was made for a job is called so";
}

bool AreNumbers(std::span<const double> values) {
  return std::ranges::all_of(values, [](double value) { return std::isfinite(value); });
}

// Percents of ink in the place of device values. Solid is 0, and a double strike -1.
bool ArePercents(std::span<const double> values) {
  // One value too far from 0 is enough: {1, 0.2, -1} are device values, while {0, 35} are
  // percents, as 35 is above 1.01. A slightly rounded 1.005 still passes as a device value.
  constexpr double kMost = 1.01;
  return std::ranges::any_of(values, [](double value) { return std::abs(value) > kMost; });
}

// The ink that gets a channel of its own; empty for none.
TQor::InkInfo GetKeptInk(const AdvOptItem& item) {
  return item.IsKeepInOutput() ? item.ink : TQor::InkInfo();
}

// A line of fixed columns, which are counted in bytes.
std::string Describe(const TInkDatabase& inks, const AdvOptItem& item, std::string_view option) {
  constexpr std::size_t kTextColumn = 30, kNumberColumn = 10;
  std::string line;
  const auto put = [&](std::string_view text, std::size_t width) {
    // The end is fixed before the text is added, so that short text is padded to the full width.
    // The texts start at bytes 0, 30 and 60, the numbers at 90, 100 and so on.
    const std::size_t end = line.size() + width;
    line += CutText(text, width);
    line.resize(end, ' ');
  };
  const auto putNumbers = [&](std::span<const double> numbers) {
    for (const double number : numbers) put(FormatFixed(number, 1, 5), kNumberColumn);
  };
  const std::string& book = item.ink.GetBookName();
  put(inks.GetGUINameOfInk(book, item.ink.GetInkName()), kTextColumn);
  put(inks.GetGUINameOfBook(book), kTextColumn);
  put(option, kTextColumn);
  if (item.UsesValues()) putNumbers(item.values);
  if (item.measuredLab) putNumbers(*item.measuredLab);
  return line;
}

}  // namespace

// ---- asking ----

int TColTransf::AdvItemGetOptionGUI(int index) {
  const AdvOptItem* const item = GetAdvItem(index);
  if (!item) return 0;
  if (!item->IsConversionTable()) return AdvItemMapOption(index, item->option);
  const auto tables = GetConversionTables(item->ink.GetBookName());
  // A table that is gone is not found, and the result is then the number of tables. That is the
  // position of the first option behind them, which Select falls back to as well.
  return static_cast<int>(std::ranges::find(tables->names, item->table) - tables->names.begin());
}

std::vector<std::string> TColTransf::AdvItemGetOptionList(int index) {
  const AdvOptItem* const item = GetAdvItem(index);
  if (!item) return {};
  std::vector<std::string> names = GetConversionTables(item->ink.GetBookName())->guiNames;
  for (const Option option : GetInkOptions(type_)) names.emplace_back(GetInkOptionName(option));
  return names;
}

int TColTransf::AdvItemMapOption(int index, Option option) {
  const AdvOptItem* const item = GetAdvItem(index);
  if (!item || !OffersInkOption(type_, option)) return -1;
  const auto options = GetInkOptions(type_);
  const auto tables = std::ssize(GetConversionTables(item->ink.GetBookName())->names);
  return static_cast<int>(tables + (std::ranges::find(options, option) - options.begin()));
}

std::optional<std::vector<double>> TColTransf::GetValuesOfInk(const TQor::InkInfo& ink) {
  if (const AdvOptItem* const own = GetAdvItem(AdvItemFindInk(ink))) return AdvItemGetValues(*own);
  AdvOptItem item{.ink = ink, .option = Option::Default};
  return Choose(*this, item) ? AdvItemGetValues(item) : std::nullopt;
}

// The text is gathered first and saved at the end, so an error on the way leaves the file as it
// was.
int TColTransf::AdvItemExport(const fs::path& file) {
  const auto inks = GetLibrary()->GetInkDatabase();
  if (!inks) return -1;
  std::string text;
  for (int index = 0; index < std::ssize(settings_.items); ++index) {
    const std::vector<std::string> options = AdvItemGetOptionList(index);
    const int option = AdvItemGetOptionGUI(index);
    if (option < 0) return -1;  // a file can tell any, which nobody checks without a destination
    AdvOptItem item = settings_.items[index];
    item.values = AdvItemGetValues(item).value_or(std::vector<double>());
    text += Describe(*inks, item, options[option]) + "\n";
  }
  return SaveFile(file, text) ? 0 : -1;
}

// ---- changing ----

AdvOptItem TColTransf::MakeStoredItem(AdvOptItem item) {
  const std::string& book = item.ink.GetBookName();
  bool isOffered = OffersInkOption(type_, item.option);
  // In a special book the table's name outweighs the stored option, and the item is accepted only
  // if that table still exists.
  if (!item.table.empty() && FindSpecialBook(book)) {
    isOffered = HasTable(*this, item);
    item.option = Option::ConversionTable;
  }
  if (!isOffered) {
    error_mess_fl("AdvOptItem::AdvOptItem : Conversion setting for ink " + item.ink.GetInkName() +
                      " (inkbook: " + book +
                      ") could not be loaded(not yet supported ? ) - using Default settings",
                  "tcoltransfadvoptitem");
    // A missing table ends here too: values are kept as CustomValues, otherwise the first option
    // of the type applies. The table's name is then cleared below.
    item.option = item.values.empty() ? GetInkOptions(type_).front() : Option::CustomValues;
  }
  if (!item.IsConversionTable()) item.table.clear();
  if (!OffersInkOption(type_, item.madeBy)) item.madeBy = Option::Default;
  if (item.option != Option::RefinedOnThePress) item.adjustedTargetLab.reset();
  if (item.valueInks.empty() && !item.values.empty())
    item.FitValues(GetNamesOfDstProcInks(), GetNrExtraCustomInks());
  return item;
}

// Changes the listed item in place and, unlike the other changes, without Discard, as it also
// serves to clear a target for a while. The index has to be valid.
void TColTransf::SetAdjustedTarget(int index, const std::optional<AdvOptItem::Lab>& lab) {
  AdvOptItem& item = settings_.items[index];
  item.adjustedTargetLab = lab;
  if (simulator_) simulator_->InvalidateInk(item.ink);
}

void TColTransf::PutAdvItem(int index, AdvOptItem item) {
  constexpr std::int64_t kMilliseconds = 1000;
  if (IsOrlend() || IsDigital()) item.lastModified = std::time(nullptr) * kMilliseconds;
  if (item.option != Option::RefinedOnThePress) item.adjustedTargetLab.reset();
  const TQor::InkInfo kept = GetKeptInk(item);
  const AdvOptItem before = std::exchange(settings_.items[index], std::move(item));
  if (simulator_)
    for (const auto& ink : {before.ink, settings_.items[index].ink}) simulator_->InvalidateInk(ink);
  // Channels change only if the kept ink does. Going from kept A to kept B removes A's channel,
  // then adds B's; an ink that is already among the process inks gets no second one.
  if (kept != GetKeptInk(before)) {
    if (before.IsKeepInOutput()) RemoveExtraOutputInk(before.ink);
    if (!kept.IsEmpty() && std::ranges::count(GetNamesOfDstProcInks(), kept) == 0) AddExtraOutputInk(kept);
  }
  Discard(kNothingElse);
}

int TColTransf::AdvItemAdd(int position, const NewItem& item, Option option) {
  const std::string &book = item.ink.GetBookName(), &ink = item.ink.GetInkName();
  const auto inks = GetLibrary()->GetInkDatabase();
  auto& items = settings_.items;
  if (book.empty() || ink.empty())
    return Fail(
        "TColTransf::AdvItemAdd : The ink needs a name and a book. Inks of no book are in \"nonsaveable\".");
  // A negative position appends, and so does one equal to the size; only larger ones are refused.
  if (position > std::ssize(items) || !inks || GetNumberOfInksInDstProc() == 0) return -1;
  errors_.Clear();
  AdvOptItem added{.ink = CompleteInk(*GetLibrary(), item.ink),
                   .option = option,
                   .measuredLab = item.measuredLab,
                   .adjustedTargetLab = item.adjustedTargetLab};
  if (const AdvOptItem* const other = GetAdvItem(AdvItemFindInk(added.ink)))
    return Fail("TColTransf::AdvItemAdd : Ink " + other->ink.GetInkName() + " " + other->ink.GetBookName() +
                " already in list");
  if (const std::string why = WhyUnknown(*GetLibrary(), added.ink, item.values); !why.empty())
    return Fail("TColTransf::AdvItemAdd : " + why);
  // Has to be checked apart from ArePercents, which lets NaN pass, as no comparison with NaN
  // holds.
  if (!AreNumbers(item.values)) return Fail("TColTransf::AdvItemAdd : The values are not all numbers");
  if (ArePercents(item.values))
    return Fail("TColTransf::AdvItemAdd : Values are 1 for no ink and 0 for solid here, not percents");

  const bool isGiven = OffersInkOption(type_, option);
  // Must be worked out before Choose, which replaces the option that UsesValues goes by.
  const bool dropsValues = !isGiven && added.UsesValues() && !item.values.empty();
  if (isGiven && added.UsesValues() && !added.IsConverted() && item.values.empty())
    return Fail("TColTransf::AdvItemAdd : The option \"" + std::string(GetInkOptionName(option)) +
                "\" needs values for ink " + added.ink.GetInkName() + " " + book);
  if (!(isGiven ? FindValues(*this, added, ToPercents(item.values), {}) : Choose(*this, added)))
    return Fail("TColTransf::AdvItemAdd : Unified conversion failed for ink " + added.ink.GetInkName() + " " +
                book + " .");
  if (dropsValues)
    Warn("TColTransf::AdvItemAdd : The strategy has no option \"" + std::string(GetInkOptionName(option)) +
         "\". It prints ink " + added.ink.GetInkName() + " " + book + " as \"" +
         std::string(GetInkOptionName(added.option)) + "\", without the values that were told.");
  const int index = position < 0 ? static_cast<int>(items.size()) : position;
  // An empty item holds the place, so PutAdvItem has a former item to swap out and sees a newly
  // kept ink as a change.
  items.emplace(items.begin() + index);
  PutAdvItem(index, std::move(added));
  return 0;
}

// An empty book or name keeps the former one. A negative option leaves the decision to Choose,
// others are positions for Select.
int TColTransf::AdvItemChange(int index, const NewItem& change, int option) {
  if (!GetAdvItem(index)) return Fail("TColTransf::AdvItemChange - Invalid item index");
  const AdvOptItem before = settings_.items[index];
  AdvOptItem item = before;
  const std::string &book = change.ink.GetBookName(), &ink = change.ink.GetInkName();
  item.ink = {book.empty() ? before.ink.GetBookName() : book, ink.empty() ? before.ink.GetInkName() : ink};
  if (item.ink != before.ink) {
    item.ink = CompleteInk(*GetLibrary(), item.ink);
    const int other = AdvItemFindInk(item.ink);
    if (other >= 0 && other != index) return Fail("TColTransf::AdvItemChange - Ink already in list");
    if (const std::string why = WhyUnknown(*GetLibrary(), item.ink, change.values); !why.empty())
      return Fail("TColTransf::AdvItemChange - " + why);
  }

  if (!AreNumbers(change.values)) return Fail("TColTransf::AdvItemChange - The values are not all numbers");

  // The listed item loses its adjusted target while the conversion runs; a failure below puts it
  // back.
  SetAdjustedTarget(index, {});
  item.measuredLab = change.measuredLab;
  item.adjustedTargetLab = change.adjustedTargetLab;
  if (option >= 0) Select(*this, item, option);
  if (!(option >= 0 ? FindValues(*this, item, change.values, before) : Choose(*this, item))) {
    SetAdjustedTarget(index, before.adjustedTargetLab);
    return Fail("TColTransf::AdvItemChange - Conversion failed for ink " + item.ink.GetInkName() + " " +
                item.ink.GetBookName());
  }
  PutAdvItem(index, std::move(item));
  return 0;
}

// An index that doesn't exist counts as done, which AdvItemRemoveSourceProcessInks needs for inks
// that are not in the list.
int TColTransf::AdvItemDelete(int index) {
  if (!GetAdvItem(index)) return 0;
  // The empty item makes PutAdvItem remove the extra channel and invalidate the ink in the
  // simulator; erasing alone would do neither.
  PutAdvItem(index, {});
  settings_.items.erase(settings_.items.begin() + index);
  return 0;
}

int TColTransf::AdvItemMove(int from, int to) {
  if (!GetAdvItem(from) || !GetAdvItem(to)) return Fail("TColTransf::AdvItemMove : Invalid index");
  const auto first = settings_.items.begin();
  // From 0 to 2, A B C D becomes B C A D; from 3 to 1 it becomes A D B C. The others keep their
  // order.
  if (from < to) std::rotate(first + from, first + from + 1, first + to + 1);
  if (from > to) std::rotate(first + to, first + from, first + from + 1);
  Discard(kNothingElse);
  return 0;
}

bool TColTransf::AdvItemSetDescription(int index, std::string_view description) {
  if (!GetAdvItem(index)) return false;
  settings_.items[index].description = description;
  Discard(kNothingElse);
  return true;
}

void TColTransf::AdvItemRemoveSourceProcessInks() {
  const auto processes = GetLibrary()->GetProcFac();
  if (!processes) return;
  // The index is looked up anew for each ink, since a deletion shifts the items behind it.
  for (const auto& ink : processes->GetProcInfo(GetSrcDstProfileNames().WithDefaults().source))
    AdvItemDelete(AdvItemFindInk(ink));
}

// ---- converting anew ----

void TColTransf::AdvItemRecalculate(int index, TQor::ColTransfRecalculateAdvItem level,
                                    const InkChange& change) {
  if (!GetAdvItem(index)) return;
  AdvOptItem item = settings_.items[index];
  const bool losesTable = item.IsConversionTable() && !HasTable(*this, item);
  // With values, an item is affected only if it prints in a taken channel: 0 percent there changes
  // nothing, 12 does. Options without values count as affected whichever channel is taken.
  const bool losesInk = !change.taken.empty() && item.NeedsRecalculation(change.whenTaken) &&
                        (!item.UsesValues() || IsAnyUsed(GetStoredValues(item), change.taken));
  const bool hasToChange = item.NeedsRecalculation(level) || losesTable || losesInk;
  // Freed channels are only a possible reason; whether the new values would use one is known after
  // the conversion.
  const bool mayChange =
      (IsOrlend() || IsDigital()) && !change.freed.empty() && item.NeedsRecalculation(change.whenFreed);
  if (!hasToChange && !mayChange) return;

  SetAdjustedTarget(index, {});
  const bool isConverted = Choose(*this, item);
  const bool changes =
      hasToChange || IsAnyUsed(AdvItemGetValues(item).value_or(std::vector<double>()), change.freed);
  // The copy was made before the target was cleared above, so it can be put back from there. A
  // failed conversion also leaves the listed item, unless its table is gone: then the item from
  // Choose goes in even so.
  if (!changes || !(isConverted || losesTable)) return SetAdjustedTarget(index, item.adjustedTargetLab);
  item.measuredLab.reset();
  PutAdvItem(index, std::move(item));
}

void TColTransf::AdvItemUpdate(std::span<const int> indices, TQor::ColTransfRecalculateAdvItem level,
                               const Progress& progress) {
  int done = 0;
  // Recalculating replaces items in place, so the remaining indices stay valid. Progress is told
  // after each index, also when nothing had to change.
  for (const int index : indices) {
    AdvItemRecalculate(index, level);
    if (progress) progress(static_cast<int>(settings_.items.size()), ++done);
  }
}

void TColTransf::AdvItemUpdateAll(TQor::ColTransfRecalculateAdvItem level, const Progress& progress) {
  std::vector<int> all(settings_.items.size());
  std::iota(all.begin(), all.end(), 0);
  AdvItemUpdate(all, level, progress);
}
