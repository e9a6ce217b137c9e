#include <algorithm>
#include <boost/algorithm/string/join.hpp>
#include <sstream>

#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/text/digests.h"
#include "platform/text/fold.h"
#include "platform/text/messages.h"
#include "strategy/job/ink_converter.h"
#include "strategy/percents.h"
#include "strategy/tcoltransf_fac.h"

// Which inks are printed for those of a job, and what is set for single ones.

namespace {

std::string FullName(const TQor::InkInfo& ink) { return ink.GetBookName() + " " + ink.GetInkName(); }

// The name that an ink has in the other book when that spells its beginning and its end in another way.
std::string RenameForBook(std::string name, const InkBookMapping& mapping) {
  if (name.starts_with(mapping.prefixFrom)) name.replace(0, mapping.prefixFrom.size(), mapping.prefixTo);
  if (name.ends_with(mapping.suffixFrom))
    name.replace(name.size() - mapping.suffixFrom.size(), std::string::npos, mapping.suffixTo);
  return name;
}

// The ink of the first other book that has it; null when none does.
InkHandle FindInOtherBook(const TInkDatabase& inks, const std::vector<InkBookMapping>& mappings,
                          const TQor::InkInfo& ink) {
  for (const InkBookMapping& mapping : mappings) {
    if (!EqualsCi(mapping.from, ink.GetBookName())) continue;
    if (auto same = inks.NewInkByName(mapping.to, ink.GetInkName())) return same;
    const std::string guiName = inks.GetGUINameOfInk(ink.GetBookName(), ink.GetInkName());
    if (auto renamed = inks.NewInkByName(mapping.to, RenameForBook(guiName, mapping))) return renamed;
  }
  return nullptr;
}

// The inks that print the colour of an ink with an item, found as the kind of strategy finds them. Jobs look
// for the item when they have applied the mappings. Nothing for no ink.
std::optional<InkConverter::ColorBuild> ConvertByColour(InkConverter& converter, const InkHandle& ink,
                                                        InkConverter::Stabilize stabilize) {
  if (!ink) return std::nullopt;
  const bool sharesLink = converter.IsDigital() && converter.GetSettings().process.HasBlackPreset();
  if (!sharesLink && (converter.IsOrlend() || converter.IsDigital()))
    return converter.GenerateColorimetricConversion(ink, {}, stabilize, InkConverter::Mappings::ignored);
  auto values = sharesLink ? converter.GetUnifiedConversion(ink, InkConverter::Mappings::ignored)
                           : converter.OutputProfileConversion(*ink);
  if (!values) return std::nullopt;
  values->resize(converter.GetNrCustomChannels(), 1.0);
  return InkConverter::ColorBuild{.values = *std::move(values), .isStabilized = false};
}

// The digest of an ink that every library answers which has it: the dot gain of inks that show none is the
// library's own. Nothing for an ink that cannot be read.
std::string GetColourHash(const TInk& ink) {
  const TInk::Description plain{
      .type = ink.GetInkType(), .opacity = ink.GetDescription().opacity, .printingTechnique = ""};
  const auto measured = ink.GetRealInk();
  const PrintedColour* const printed = ink.GetPrintedColour();
  const TInk bare = measured ? TInk(ink.GetLibrary(), plain, measured)
                             : TInk(ink.GetLibrary(), plain, ink.GetGivenColour(), {},
                                    printed ? std::optional(*printed) : std::nullopt);
  bool failed = false;
  const std::string hash = bare.GetContentHash(failed);
  return failed ? std::string() : hash;
}

// The same of a press: those that are made of inks hold these, with the dot gain of the library.
std::string GetColourHash(TProc& press, const std::string& contentHash) {
  if (!press.IsInkProc()) return contentHash;
  std::ostringstream text;
  press.WriteHeader(text, TProc::StreamFor::Hash);
  text << static_cast<int>(press.GetOverprintModel());
  for (const InkHandle& ink : press.GetInks()) text << GetColourHash(*ink);
  return std::move(text).str();
}

}  // namespace

// ---- other inks ----

InkHandle InkConverter::DoInkMap(const InkHandle& ink) {
  if (!ink || !HasInkMappings()) return ink;
  const auto inks = GetLibrary()->GetInkDatabase();
  const TQor::InkInfo info = ink->GetInkInfo();
  const auto mapping = std::ranges::find(settings_.inkMappings, info, &InkMapping::from);
  if (mapping == settings_.inkMappings.end()) {
    const auto other = inks ? FindInOtherBook(*inks, settings_.inkBookMappings, info) : nullptr;
    return other ? other : ink;
  }
  auto mapped = inks ? inks->NewInkByInfo(mapping->to) : nullptr;
  if (mapped)
    dbg("TColTransf::DoInkMap : The ink '" + FullName(info) + "' is mapped to '" + FullName(mapping->to) +
        "'");
  else
    Fail("TColTransf::DoInkMap : Unable to load the mapped output ink " + FullName(mapping->to));
  return mapped;
}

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
  return inks ? inks->GetInk(*modification, ink) : nullptr;
}

// ---- inks with an option of their own ----

int InkConverter::AdvItemFindInk(const TQor::InkInfo& ink) const {
  const auto item = std::ranges::find(settings_.items, ink, &AdvOptItem::ink);
  if (item == settings_.items.end() || ink.IsEmpty()) return -1;
  return static_cast<int>(item - settings_.items.begin());
}

const AdvOptItem* InkConverter::GetAdvItem(int index) const {
  return index >= 0 && index < std::ssize(settings_.items) ? &settings_.items[index] : nullptr;
}

AdvOptItem::Source InkConverter::GetSourceOfValues(const TQor::InkInfo& ink) {
  const auto inks = GetLibrary()->GetInkDatabase();
  const InkHandle found = inks ? inks->FindInkOfJobs(ink) : nullptr;
  const auto destination = found ? LoadDstProc() : nullptr;
  if (!destination) return {};
  bool lacksInk = false, lacksPress = false;
  const std::string press = destination->GetContentHash(lacksPress);
  const std::string contents = found->GetContentHash(lacksInk) + press;
  if (lacksInk || lacksPress) return {};
  return {MD5String(contents), MD5String(GetColourHash(*found) + GetColourHash(*destination, press))};
}

std::optional<std::vector<double>> InkConverter::AdvItemGetValues(const AdvOptItem& item) {
  const int channels = GetNrCustomChannels();
  const AdvOptItem::Source source =
      item.IsConverted() && !item.madeOf.IsEmpty() ? GetSourceOfValues(item.ink) : AdvOptItem::Source();
  if (!source.IsEmpty() && !source.IsSame(item.madeOf)) {
    auto& renewed = renewedValues_[{source.contents, item.option}];
    AdvOptItem anew = item;
    const auto stabilize =
        item.option == TQor::ColTransfInkOption::StabilizedColorBuild ? Stabilize::yes : Stabilize::no;
    if (renewed.values.empty() && ConvertItem(anew, stabilize)) renewed = std::move(anew);
    if (!renewed.values.empty()) return GetStoredValues(renewed);
  }
  if (item.IsConversionTable()) {
    if (auto values = GetTableValues(item.table, item.ink, GetMcChannelMask())) {
      values->resize(channels);
      return values;
    }
  } else if (!item.UsesValues()) {
    return std::vector<double>(channels);
  } else if (!item.values.empty()) {
    return GetStoredValues(item);
  }
  // A file told none, or a table has none of this ink.
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto build = ConvertByColour(*this, inks ? inks->FindInkOfJobs(item.ink) : nullptr, Stabilize::asSet);
  return build ? std::optional(ToPercents(build->values)) : std::nullopt;
}

bool InkConverter::ConvertItem(AdvOptItem& item, Stabilize stabilize) {
  item.option = GetInkOptions(type_).front();
  item.table.clear();
  item.madeOf = {};
  if (!item.IsConverted()) return true;
  const auto inks = GetLibrary()->GetInkDatabase();
  const InkHandle ink = inks ? inks->FindInkOfJobs(item.ink) : nullptr;
  if (!ink) {
    if (!item.values.empty()) item.FitValues(GetNamesOfDstProcInks(), GetNrExtraCustomInks());
    return !item.values.empty();
  }
  const auto build = ConvertByColour(*this, ink, stabilize);
  if (!build) return false;
  // Whoever asks for it gets it also where the best match is stable already: on another press it may not be.
  if (build->isStabilized || stabilize == Stabilize::yes)
    item.option = TQor::ColTransfInkOption::StabilizedColorBuild;
  SetValues(item, ToPercents(build->values));
  item.madeOf = GetSourceOfValues(item.ink);
  return true;
}

void InkConverter::SetValues(AdvOptItem& item, std::vector<double> percents) {
  item.values = std::move(percents);
  item.values.resize(GetNrCustomChannels());
  item.valueInks = GetNamesOfDstProcInks();
}

std::vector<double> InkConverter::GetStoredValues(AdvOptItem item) {
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  item.FitValues(press, GetNrExtraCustomInks());
  return item.GetPrintedValues(press.size());
}

std::string InkConverter::TellWaitingValues(std::span<const AdvOptItem> items) {
  const std::vector<TQor::InkInfo> press = GetNamesOfDstProcInks();
  std::vector<std::string> missing, users;
  for (AdvOptItem item : items) {
    // Those that the strategy has made are made anew.
    if (!item.UsesValues() || item.values.empty() || !item.madeOf.IsEmpty()) continue;
    item.FitValues(press, GetNrExtraCustomInks());
    if (item.valueInks.size() > press.size()) users.push_back(item.ink.GetInkName());
    for (const auto& ink : std::span(item.valueInks).subspan(press.size()))
      if (std::ranges::count(missing, ink.GetInkName()) == 0) missing.push_back(ink.GetInkName());
  }
  if (users.empty()) return {};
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

std::optional<std::size_t> InkConverter::FindSpecialBook(std::string_view book) const {
  return IsOrlend() ? std::nullopt : FindBookOfAnyKind(book);
}

std::shared_ptr<const ConversionTableNames> InkConverter::GetConversionTables(std::string_view book) {
  const auto strategies = FindSpecialBook(book) ? GetLibrary()->GetColTransfFac() : nullptr;
  return strategies ? strategies->CollectConversionTableNames(book, GetDstInkSetExcludingInksMC())
                    : std::make_shared<const ConversionTableNames>();
}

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
  const bool hasAllInks = inkMask.empty() || found->size() >= press.size();
  std::vector<std::size_t> channels;  // that the table tells
  std::vector<TQor::InkInfo> known;
  for (std::size_t i = 0; i < press.size(); ++i)
    if (hasAllInks || (i < inkMask.size() && inkMask[i])) channels.push_back(i), known.push_back(press[i]);
  // Tables have the order of their ink set.
  const auto places = FindPlacesOfSet(GetInkSetInks(*GetLibrary(), known, false),
                                      GetInkSetNumberOfInks(*GetLibrary(), known, false));
  std::vector<double> percents(press.size());
  for (std::size_t i = 0; i < std::min(channels.size(), found->size()); ++i)
    percents[channels[i < places.size() ? places[i] : i]] = 100 - 100 * (*found)[i];
  return percents;
}
