/*
 * Decides what is printed in place of the inks of a job: another ink by a mapping, a modified ink,
 * values told by an item, values of a conversion table, or a match by colour. AdvItemGetValues
 * goes through these sources for one item and caches what it had to search for, while ConvertItem
 * writes a result into the item itself. Searches work with channel values where 1.0 is no ink;
 * items and tables leave here as percents where 0 is no ink. Therefore the two kinds are padded
 * with different numbers when they are extended to all custom channels.
 */
#include <algorithm>
#include <boost/algorithm/string/join.hpp>

#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "strategy/job/conversion_job.h"
#include "strategy/job/conversion_setup.h"
#include "strategy/percents.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/conversion_log.h"

// Which inks are printed for those of a job, and what is set for single ones.

using Option = TQor::ColTransfInkOption;

namespace {

InkHandle FindInk(const InkConverter& converter, const TQor::InkInfo& ink) {
  const auto inks = converter.GetLibrary()->GetInkDatabase();
  return inks ? inks->FindInkOfJobs(ink) : nullptr;
}

std::string FullName(const TQor::InkInfo& ink) { return ink.GetBookName() + " " + ink.GetInkName(); }

// The name that an ink has in the other book when that spells its beginning and its end in another way.
std::string RenameForBook(std::string name, const InkBookMapping& mapping) {
  // With prefixes "A " to "B " and suffixes " X" to " Y", "A 12 X" becomes "B 12 Y". An empty
  // prefixFrom or suffixFrom fits every name, so the new text is simply added.
  if (name.starts_with(mapping.prefixFrom)) name.replace(0, mapping.prefixFrom.size(), mapping.prefixTo);
  if (name.ends_with(mapping.suffixFrom))
    name.replace(name.size() - mapping.suffixFrom.size(), std::string::npos, mapping.suffixTo);
  return name;
}

// The ink of the first other book that has it; null when none does.
InkHandle FindInOtherBook(const TInkDatabase& inks, const std::vector<InkBookMapping>& mappings,
                          const TQor::InkInfo& ink) {
  // A book can have several mappings; they are tried in their order until one gives an ink. The
  // exact name goes before the changed one within each.
  for (const InkBookMapping& mapping : mappings) {
    if (!EqualsCi(mapping.from, ink.GetBookName())) continue;
    if (auto same = inks.NewInkByName(mapping.to, ink.GetInkName())) return same;
    // The renaming starts from the name shown to users, which need not be the one that the ink has
    // in its book.
    const std::string guiName = inks.GetGUINameOfInk(ink.GetBookName(), ink.GetInkName());
    if (auto renamed = inks.NewInkByName(mapping.to, RenameForBook(guiName, mapping))) return renamed;
  }
  return nullptr;
}

// What a job prints for the solid by that option, before what it does to all its inks alike.
InkConverter::InkValues PrintSolid(InkConverter& converter, const InkHandle& ink, Option option) {
  // Works on a copy of the settings in which this ink is the only item, so the caller's converter
  // stays as it is.
  StrategySettings settings = converter.GetSettings();
  settings.items = {{.ink = ink->GetInkInfo(), .option = option}};
  // A mapping would turn the ink into another before the job looks for its item, and the option
  // would not be found.
  settings.inkMappings.clear();
  settings.inkBookMappings.clear();
  settings.linkRefinement.clear();
  settings.tuningCurves.clear();
  InkConverter plain(converter.GetLibrary(), converter.GetType(), std::move(settings), converter.GetName(),
                     converter.GetSubstrateWfc());
  const ConversionRequest request{.inks = {ink}, .fixedCount = 1, .makesTables = false};
  ConversionSetup setup(plain, request);
  auto conversion = setup.Make();
  if (!conversion) return std::nullopt;
  ConversionJob job(setup.GetOutputSpace(), {.conversion = std::move(conversion)});
  // One pixel with one channel is converted, at full tone.
  constexpr std::uint8_t kSolid = 255;
  std::vector<std::uint8_t> printed(job.GetOutputSpace().GetNrChannels());
  if (job.ConvertAligned(&kSolid, printed.data(), 1) != 0) return std::nullopt;
  std::vector<double> values(converter.GetNrCustomChannels(), 1.0);
  // Printed bytes grow with the ink while values fall: 255 gives 0, 51 gives 0.8, and 0 leaves
  // 1.0. Output channels behind the inks of the destination are not read.
  for (int channel = 0; channel < job.GetOutputSpace().destinationInks; ++channel)
    values[channel] -= printed[channel] / 255.0;
  return values;
}

// The inks that print the colour of an ink with that option, found as the kind of strategy finds them. Jobs
// look for the item when they have applied the mappings. Nothing for no ink.
InkConverter::InkValues ConvertByColour(InkConverter& converter, const InkHandle& ink, Option option) {
  if (!ink) return std::nullopt;
  if (converter.FindsBuilds()) {
    const auto stabilize =
        option == Option::StabilizedColorBuild ? InkConverter::Stabilize::yes : InkConverter::Stabilize::no;
    // The ink passed in is already the one to print, so mappings are left out. The empty mask
    // makes the search use the channels of the strategy.
    auto build =
        converter.GenerateColorimetricConversion(ink, {}, stabilize, InkConverter::Mappings::ignored);
    return build ? std::optional(std::move(build->values)) : std::nullopt;
  }
  auto values = converter.IsDigital() ? converter.GetUnifiedConversion(ink, InkConverter::Mappings::ignored)
                                      : PrintSolid(converter, ink, option);
  // A conversion for a digital press tells its own inks alone. The channels added here get 1.0,
  // which is no ink.
  if (values) values->resize(converter.GetNrCustomChannels(), 1.0);
  return values;
}

}  // namespace

// ---- other inks ----

InkHandle InkConverter::DoInkMap(const InkHandle& ink) {
  // Without an entry in either list the ink comes back unchanged. A mapping of this single ink
  // goes before those of its book.
  if (!ink || !HasInkMappings()) return ink;
  const auto inks = GetLibrary()->GetInkDatabase();
  const TQor::InkInfo info = ink->GetInkInfo();
  const auto mapping = std::ranges::find(settings_.inkMappings, info, &InkMapping::from);
  if (mapping == settings_.inkMappings.end()) {
    const auto other = inks ? FindInOtherBook(*inks, settings_.inkBookMappings, info) : nullptr;
    return other ? other : ink;
  }
  // A single mapping is binding: when its target can't be loaded, the result is null and the
  // failure is reported. The original ink is not used instead, unlike with books.
  auto mapped = inks ? inks->NewInkByInfo(mapping->to) : nullptr;
  if (mapped)
    dbg("TColTransf::DoInkMap : The ink '" + FullName(info) + "' is mapped to '" + FullName(mapping->to) +
        "'");
  else
    Fail("TColTransf::DoInkMap : Unable to load the mapped output ink " + FullName(mapping->to));
  return mapped;
}

// Follows the same order as DoInkMap but tells the name alone. The target of a single mapping is
// not looked up, so it can be an ink for which DoInkMap returns null.
TQor::InkInfo InkConverter::MapInk(const TQor::InkInfo& ink) {
  const auto mapping = std::ranges::find(settings_.inkMappings, ink, &InkMapping::from);
  if (mapping != settings_.inkMappings.end()) return mapping->to;
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto other = inks ? FindInOtherBook(*inks, settings_.inkBookMappings, ink) : nullptr;
  return other ? other->GetInkInfo() : ink;
}

InkHandle InkConverter::ModifyInk(const InkHandle& ink) {
  if (!ink || settings_.inkModifications.empty()) return ink;
  const auto modification =
      std::ranges::find(settings_.inkModifications, ink->GetInkInfo(), &TInkModification::ink);
  if (modification == settings_.inkModifications.end()) return ink;
  const auto inks = GetLibrary()->GetInkDatabase();
  // Null when a modification is set but there is no database to carry it out; the unmodified ink
  // would print another colour than the one asked for.
  return inks ? inks->GetInk(*modification, ink) : nullptr;
}

// ---- inks with an option of their own ----

int InkConverter::AdvItemFindInk(const TQor::InkInfo& ink) const {
  const auto item = std::ranges::find(settings_.items, ink, &AdvOptItem::ink);
  // An empty ink never has an item, even if the list holds one with an empty name. The -1 can go
  // straight into GetAdvItem, which answers it with null.
  if (item == settings_.items.end() || ink.IsEmpty()) return -1;
  return static_cast<int>(item - settings_.items.begin());
}

const AdvOptItem* InkConverter::GetAdvItem(int index) const {
  // Points into the settings, so it is valid only until the list of items changes.
  return index >= 0 && index < std::ssize(settings_.items) ? &settings_.items[index] : nullptr;
}

// Values that need no search: those stored with the item go first, then those of its table.
// Nothing means that they have to be found by colour.
std::optional<std::vector<double>> InkConverter::GetToldValues(const AdvOptItem& item) {
  if (item.HasToldValues()) return GetStoredValues(item);
  auto values =
      item.IsConversionTable() ? GetTableValues(item.table, item.ink, GetMcChannelMask()) : std::nullopt;
  // These are percents, so the zeros added for further channels mean no ink.
  if (values) values->resize(GetNrCustomChannels());
  return values;
}

std::optional<std::vector<double>> InkConverter::AdvItemGetValues(const AdvOptItem& item) {
  if (auto told = GetToldValues(item)) return told;
  // An item that neither uses values nor names a table prints none of the inks, which is an answer
  // and not a failure.
  if (!item.UsesValues() && !item.IsConversionTable()) return std::vector<double>(GetNrCustomChannels());
  // The exchange stores the present number and returns the former one in one step. When they
  // differ, the library has changed and the values found before no longer hold.
  if (const int now = GetLibrary()->GetChangeNumber(); std::exchange(madeValues_.changeNumber, now) != now)
    madeValues_.ofItems.clear();
  const Option option = item.AsPrinted(type_).option;
  // The key has the option as this type of strategy prints it, so options that come to the same
  // share one entry. An entry left empty by a failed search is tried again at the next call.
  auto& values = madeValues_.ofItems[{item.ink, option}];
  if (values.empty())
    if (const auto found = ConvertByColour(*this, FindInk(*this, item.ink), option))
      values = ToPercents(*found);
  if (!values.empty()) return values;
  // The last resort are the values that the item had from before; without them there is nothing to
  // print.
  return item.values.empty() ? std::nullopt : std::optional(GetStoredValues(item));
}

Option InkConverter::ChooseOption() const {
  const bool stabilizes = settings_.useStabilizedBuilds != 0 && FindsBuilds();
  // The first option in the list of a type serves as its default, so the order of that list
  // matters.
  return stabilizes ? Option::StabilizedColorBuild : GetInkOptions(type_).front();
}

bool InkConverter::ConvertItem(AdvOptItem& item) {
  // Has to be noted before the option is overwritten, as isChosen later tells a default from a
  // choice of the user.
  const bool isChosen = item.option == Option::Default;
  if (isChosen) item.option = ChooseOption();
  item.table.clear();
  if (!item.IsConverted()) return true;
  const InkHandle ink = FindInk(*this, item.ink);
  // An ink that the database doesn't know keeps its former values, and this counts as success if
  // there are some.
  if (!ink) return !item.values.empty();
  const auto values = ConvertByColour(*this, ink, item.option);
  // The former values stay in the item when no new ones are found.
  if (!values) return false;
  SetValues(item, ToPercents(*values));
  item.madeBy = item.option;
  item.isChosen = isChosen;
  return true;
}

void InkConverter::SetValues(AdvOptItem& item, std::vector<double> percents) {
  item.values = std::move(percents);
  item.values.resize(GetNrCustomChannels());
  // The names record which inks the values belong to. FitValues needs them when the press has
  // other inks later.
  item.valueInks = GetNamesOfDstProcInks();
}

// Takes a copy on purpose: fitting the values to the press must not change the item of the caller.
std::vector<double> InkConverter::GetStoredValues(AdvOptItem item) {
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  item.FitValues(press, GetNrExtraCustomInks());
  return item.GetPrintedValues(press.size());
}

std::string InkConverter::TellWaitingValues(std::span<const AdvOptItem> items) {
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  std::vector<std::string> missing, users;
  for (AdvOptItem item : items) {
    if (!item.HasToldValues()) continue;
    item.FitValues(press, GetNrExtraCustomInks());
    // After the fit, inks behind those of the press are the ones it lacks. With four inks on the
    // press and six in valueInks, the fifth and the sixth are missing.
    if (item.valueInks.size() > press.size()) users.push_back(item.ink.GetInkName());
    for (const auto& ink : std::span(item.valueInks).subspan(press.size()))
      if (std::ranges::count(missing, ink.GetInkName()) == 0) missing.push_back(ink.GetInkName());
  }
  if (users.empty()) return {};
  // Names every missing ink once but only the first item that needs them: three items read as the
  // first one "and 2 more".
  return "The press " + GetSrcDstProfileNames().WithDefaults().destination + " lacks " +
         boost::algorithm::join(missing, ", ") + ", with which " + users.front() +
         (users.size() > 1 ? " and " + std::to_string(users.size() - 1) + " more" : "") +
         " should print. These values wait for it.";
}

// ---- ink books with conversion tables ----

std::optional<std::size_t> InkConverter::FindBookOfAnyKind(std::string_view book) {
  const auto* const found = std::ranges::find(kSpecialBookNames, book);
  return found == kSpecialBookNames.end() ? std::nullopt
                                          : std::optional<std::size_t>(found - kSpecialBookNames.begin());
}

// Strategies of type Orlend have no special books, so GetConversionTables gives them an empty
// list.
std::optional<std::size_t> InkConverter::FindSpecialBook(std::string_view book) const {
  return IsOrlend() ? std::nullopt : FindBookOfAnyKind(book);
}

std::shared_ptr<const ConversionTableNames> InkConverter::GetConversionTables(std::string_view book) {
  const auto strategies = FindSpecialBook(book) ? GetLibrary()->GetColTransfFac() : nullptr;
  return strategies ? strategies->CollectConversionTableNames(book, GetDstInkSetExcludingInksMC())
                    : std::make_shared<const ConversionTableNames>();
}

// The result is a position in a list that begins with the tables. With three tables, a choice of
// the second gives 1. Without a table, option 4 gives 4, while option 0 gives 3, the first place
// behind the tables. A table that is no longer listed gives 3 as well.
int InkConverter::GetForPantoneGUI(std::string_view book) {
  const auto number = FindBookOfAnyKind(book);
  if (!number) return 0;
  const SpecialBookChoice& choice = settings_.specialBooks[*number];
  const auto tables = GetConversionTables(book);
  const auto position =
      static_cast<int>(std::ranges::find(tables->names, choice.table) - tables->names.begin());
  return choice.table.empty() ? std::max(position, choice.option) : position;
}

std::optional<std::vector<double>> InkConverter::GetTableValues(std::string_view table,
                                                                const TQor::InkInfo& ink,
                                                                const std::vector<bool>& inkMask) {
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto found =
      inks ? inks->GetConversionTableValues(table, ink.GetBookName(), ink.GetInkName()) : std::nullopt;
  if (!found) return std::nullopt;
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  // A table with fewer values than the press has inks is taken to tell the inks of the mask alone.
  // On a press with six inks and a mask of the first four, a table of four values fills channels 0
  // to 3.
  const bool hasAllInks = inkMask.empty() || found->size() >= press.size();
  std::vector<std::size_t> channels;  // that the table tells
  std::vector<TQor::InkInfo> known;
  for (std::size_t i = 0; i < press.size(); ++i)
    if (hasAllInks || (i < inkMask.size() && inkMask[i])) channels.push_back(i), known.push_back(press[i]);
  // Tables have the order of their ink set.
  const auto places = FindPlacesOfSet(GetInkSetInks(*GetLibrary(), known, false),
                                      GetInkSetNumberOfInks(*GetLibrary(), known, false));
  // Inks that the table doesn't tell stay at 0 percent.
  std::vector<double> percents(press.size());
  // Each value goes from its place in the ink set to its channel on the press, or in plain order
  // where no place is known. A table value of 0.25 becomes 75 percent. The smaller of both counts
  // keeps short and long tables within bounds.
  for (std::size_t i = 0; i < std::min(channels.size(), found->size()); ++i)
    percents[channels[i < places.size() ? places[i] : i]] = 100 - 100 * (*found)[i];
  return percents;
}
