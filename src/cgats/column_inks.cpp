#include "cgats/column_inks.h"

#include <algorithm>
#include <cmath>

#include "cgats/table_patch.h"
#include "ink/database/tinkdatabase.h"
#include "inkset/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"
#include "tqor/colour.h"

using TQor::InkInfo;
using TQor::InkSet;
using TQor::InkSetInk;

namespace {

constexpr std::string_view kLetters = "cmykrogbv";

InkSetInk FindInkByName(std::string_view colorant) {
  colorant.remove_prefix(colorant.rfind('/') + 1);  // behind the book, if there is one
  for (std::size_t ink = 0; ink < kLetters.size(); ++ink)
    if (EqualsCi(colorant, GetInkNameFromInkSetInk(static_cast<InkSetInk>(ink))))
      return static_cast<InkSetInk>(ink);
  return InkSetInk::None;
}

// Each ink of the set for one column: for the one recognised as it or as its neighbour, violet for blue; the
// others in the order of the set.
std::vector<InkSetInk> Distribute(InkSet set, const std::vector<InkSetInk>& recognised) {
  std::vector<InkSetInk> left = GetInkSetInksInInkSet(set), inks;
  for (const InkSetInk ink : recognised) {
    const auto found = std::ranges::find(left, StandardizeInkSetInk(ink), StandardizeInkSetInk);
    inks.push_back(found == left.end() ? InkSetInk::None : *found);
    if (found != left.end()) left.erase(found);
  }
  for (InkSetInk& ink : inks) {
    if (ink != InkSetInk::None) continue;
    ink = left.front();
    left.erase(left.begin());
  }
  return inks;
}

std::vector<std::shared_ptr<TInk>> MakeInksOfSolids(TLibrary& library, const TCgats& table) {
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  std::vector<std::shared_ptr<TInk>> inks;
  if (!solids) return inks;
  for (const auto& solid : *solids) {
    std::array<double, 3> xyz;
    if (isSpectral)
      MakeSpectrum(library, table, solid)
          .GetXYZ(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), xyz);
    inks.push_back(isSpectral ? library.GetProcFac()->MakeInkFromProcessValues("xyz", xyz, 0)
                              : library.GetProcFac()->MakeInkFromProcessValues("lab", solid, 0));
  }
  return inks;
}

// Empty for a table that lacks one.
std::vector<std::optional<std::array<double, 3>>> GetLabsOfSolids(TLibrary& library, const TCgats& table) {
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  std::vector<std::optional<std::array<double, 3>>> labs;
  if (!solids) return labs;
  for (const auto& solid : *solids)
    labs.push_back(isSpectral ? GetLabOfMeasurement(library, MakeSpectrum(library, table, solid))
                              : std::array{solid[0], solid[1], solid[2]});
  return labs;
}

}  // namespace

std::vector<InkSetInk> GetNamedInks(const TCgats& table) {
  std::vector<InkSetInk> inks(table.GetNrProcessColors() + table.GetNrSpotColors(), InkSetInk::None);
  const auto findByLetter = [](char letter) { return static_cast<InkSetInk>(kLetters.find(letter)); };
  std::ranges::transform(table.GetInkLetters(), inks.begin(), findByLetter);
  std::ranges::transform(table.GetCustomProcessColorDescriptions(), inks.begin(), FindInkByName);
  return inks;
}

std::shared_ptr<TCgats> AlignColumns(const std::shared_ptr<TCgats>& table, const TCgats& other) {
  const auto inksOf = [](const TCgats& of) {
    return of.IsCMYKDefined() ? GetInkSetInksInInkSet(InkSet::CMYK) : GetNamedInks(of);
  };
  const std::vector<InkSetInk> inks = inksOf(*table), wanted = inksOf(other);
  const bool areNamed = std::ranges::find(wanted, InkSetInk::None) == wanted.end();
  if (inks == wanted || !areNamed || !std::ranges::is_permutation(inks, wanted)) return table;
  std::vector<int> columns;
  for (const InkSetInk ink : wanted)
    columns.push_back(static_cast<int>(std::ranges::find(inks, ink) - inks.begin()));
  auto aligned = std::make_shared<TCgats>(*table, columns, 0);
  aligned->CopyInksFrom(other);
  return aligned;
}

TCgats OrderColumns(const TCgats& table, std::span<const InkSetInk> inks, std::span<const InkSetInk> wanted) {
  std::vector<int> columns;
  for (const InkSetInk ink : wanted) {
    const auto column = std::ranges::find(inks, StandardizeInkSetInk(ink), StandardizeInkSetInk);
    if (column != inks.end()) columns.push_back(static_cast<int>(column - inks.begin()));
  }
  const bool isInOrder = std::ranges::is_sorted(columns);
  if (isInOrder || columns.size() != wanted.size() || inks.size() != wanted.size()) return table;
  return {table, columns, 0.0};
}

std::vector<InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table) {
  std::vector<InkSetInk> named = GetNamedInks(table);
  if (std::ranges::find(named, InkSetInk::None) == named.end()) return named;
  const auto labs = GetLabsOfSolids(library, table);
  return labs.empty() ? named : RecogniseByColour(std::move(named), labs);
}

std::vector<InkInfo> NameInks(TLibrary& library, const TCgats& table, const TableInks& columns) {
  constexpr double kLeastChroma = 0.5;  // of that of the ink; newsprint keeps more
  const auto isDuller = [](const std::array<double, 3>& a, const std::array<double, 3>& b) {
    return std::hypot(a[1], a[2]) < kLeastChroma * std::hypot(b[1], b[2]);
  };
  std::vector<InkInfo> names(columns.inks.begin(), columns.inks.end());
  const std::vector<InkSetInk> named = GetNamedInks(table);
  if (table.IsCMYKDefined() || std::ranges::find(named, InkSetInk::None) == named.end()) return names;
  const auto labs = GetLabsOfSolids(library, table);
  for (std::size_t i = 0; i < labs.size(); ++i) {
    const auto standard = library.GetInkDatabase()->GetLab(names[i]);
    if (named[i] == InkSetInk::None && columns.inks[i] != InkSetInk::Black && standard &&
        isDuller(*labs[i], *standard))
      names[i] = {};
  }
  return names;
}

std::vector<std::shared_ptr<TInk>> LoadInks(TLibrary& library, const TCgats& table, InksOf of) {
  const bool isCMYK = table.IsCMYKDefined() && of == InksOf::columns;
  const InkSet set = isCMYK ? InkSet::CMYK : table.GetInkSetNumber();
  const std::vector<InkSetInk> named = GetNamedInks(table);
  std::vector<std::shared_ptr<TInk>> inks;
  if (named.empty() && of == InksOf::columns) return inks;

  std::vector<InkInfo> names = GetInksInInkSet(set);
  const std::vector<InkInfo> columns(named.begin(), named.end());
  const bool isUnknown = set == InkSet::Unknown || set == InkSet::UserDefined;
  if (isUnknown && std::ranges::find(named, InkSetInk::None) != named.end())
    return MakeInksOfSolids(library, table);
  if (isUnknown || std::ranges::is_permutation(names, columns)) names = columns;
  for (const InkInfo& name : names) inks.push_back(library.GetInkDatabase()->NewInkByInfo(name));
  return inks;
}

std::vector<std::string> GetSpotColorants(TLibrary& library, std::span<const InkInfo> inks) {
  const auto database = library.GetInkDatabase();
  std::vector<std::string> colorants;
  for (const InkInfo& ink : inks) {
    const std::string book = database->GUINameToInternalNameOfBook(ink.GetBookName());
    const std::string name = database->GetCompleteInkName(ink.GetBookName(), ink.GetInkName());
    colorants.push_back(book + '/' + database->GUINameToInternalNameOfInk(book, name));
  }
  return colorants;
}

std::string TellNoDeviceValues(const TCgats& table) {
  if (table.GetErrorCode() != 0) return table.GetErrorText();
  std::string columns;
  for (const std::string& field : table.GetUnreadFields()) columns += (columns.empty() ? "" : ", ") + field;
  return kNoDeviceValues + (columns.empty() ? "" : " Columns that can't be read: " + columns + ".");
}

int TableInks::Find(InkSetInk ink) const {
  const auto found = std::ranges::find(inks, ink);
  return found == inks.end() ? -1 : static_cast<int>(found - inks.begin());
}

std::optional<TableInks> FindTableInks(TLibrary& library, const TCgats& table, InkSet requested,
                                       std::string& error, BlackInk black) {
  const int count = table.GetNrProcessColors() + table.GetNrSpotColors();
  if (table.GetErrorCode() != 0 || count == 0) {
    error = TellNoDeviceValues(table);
    return std::nullopt;
  }
  if (table.IsCMYKDefined()) return TableInks{InkSet::CMYK, GetInkSetInksInInkSet(InkSet::CMYK)};

  const std::vector<InkSetInk> recognised = RecogniseInks(library, table);
  const auto fits = [count](InkSet set) { return std::ssize(GetInkSetInksInInkSet(set)) == count; };
  InkSet set = table.GetInkSetNumber();
  if (!fits(set)) {
    const std::vector<InkInfo> names(recognised.begin(), recognised.end());
    set = GetInkSetNumberOfInks(library, names, true);
  }
  if (!fits(set)) set = requested;
  const auto has = [&](InkSetInk ink) { return std::ranges::find(recognised, ink) != recognised.end(); };
  const bool lacksBlack = black == BlackInk::needed && !has(InkSetInk::Black) && !has(InkSetInk::None);
  if (!fits(set) || (set == InkSet::CMY ? has(InkSetInk::Black) : lacksBlack)) {
    error = table.ContainsLab() || table.ContainsWaveLengths() ? kNoInkSet : kNoColours;
    return std::nullopt;
  }
  return TableInks{set, Distribute(set, recognised)};
}
