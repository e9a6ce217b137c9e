#include <algorithm>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "strategy/tcoltransf.h"
#include "strategy/tcoltransf_fac.h"

// Ink books whose colours come with the amounts of ink that print them.

namespace {

// For any kind of strategy.
std::optional<std::size_t> FindBook(std::string_view book) {
  const auto& names = TColTransf::kSpecialBookNames;
  const auto* const found = std::ranges::find(names, book);
  return found == names.end() ? std::nullopt : std::optional<std::size_t>(found - names.begin());
}

}  // namespace

std::optional<std::size_t> TColTransf::FindSpecialBook(std::string_view book) const {
  return IsOrlend() ? std::nullopt : FindBook(book);
}

std::shared_ptr<const ConversionTableNames> TColTransf::GetConversionTables(std::string_view book) {
  const auto strategies = FindSpecialBook(book) ? GetLibrary()->GetColTransfFac() : nullptr;
  return strategies ? strategies->CollectConversionTableNames(book, GetDstInkSetExcludingInksMC())
                    : std::make_shared<const ConversionTableNames>();
}

TQor::ColTransfPantoneOption TColTransf::GetForPantone(std::string_view book) {
  return GetForPantoneGUI(book) < std::ssize(GetConversionTables(book)->names)
             ? TQor::ColTransfPantoneOption::ConversionTable
             : TQor::ColTransfPantoneOption::OutputProfile;
}

int TColTransf::GetForPantoneGUI(std::string_view book) {
  const auto number = FindBook(book);
  if (!number) return 0;
  const SpecialBookChoice& choice = settings_.specialBooks[*number];
  const auto tables = GetConversionTables(book);
  const auto position =
      static_cast<int>(std::ranges::find(tables->names, choice.table) - tables->names.begin());
  return choice.table.empty() ? std::max(position, choice.option) : position;
}

std::vector<std::string> TColTransf::GetForPantoneOptions(std::string_view book) {
  if (!FindBook(book)) return {};
  std::vector<std::string> options = GetConversionTables(book)->guiNames;
  options.emplace_back(GetInkOptionName(TQor::ColTransfInkOption::OutputProfile));
  return options;
}

void TColTransf::SetForPantone(int option, std::string_view book) {
  const auto number = FindBook(book);
  if (!number || option < 0) return;
  const auto tables = GetConversionTables(book);
  const bool isTable = option < std::ssize(tables->names);
  settings_.specialBooks[*number] = {option, isTable ? tables->names[option] : std::string()};
  Discard(kNothingElse);
}

std::optional<std::vector<double>> TColTransf::GetTableValues(std::string_view table,
                                                              const TQor::InkInfo& ink,
                                                              const std::vector<bool>& inkMask) {
  const auto inks = GetLibrary()->GetInkDatabase();
  const auto found =
      inks ? inks->GetConversionTableValues(table, ink.GetBookName(), ink.GetInkName()) : std::nullopt;
  if (!found) return std::nullopt;
  std::vector<double> percents(GetNumberOfInksInDstProc());
  const bool hasAllInks = inkMask.empty() || found->size() >= percents.size();
  auto next = found->begin();
  for (std::size_t i = 0; i < percents.size() && next != found->end(); ++i)
    if (hasAllInks || (i < inkMask.size() && inkMask[i])) percents[i] = 100 - 100 * *next++;
  return percents;
}

void TColTransf::UpdateSpecialInkConversionTables(TableChoice choice) {
  for (std::size_t book = 0; book < kSpecialBooks; ++book) {
    const auto tables = GetConversionTables(kSpecialBookNames[book]);
    SpecialBookChoice& chosen = settings_.specialBooks[book];
    const bool exists = std::ranges::find(tables->names, chosen.table) != tables->names.end();
    if (choice == TableChoice::reset || !exists) chosen = {};
  }
}
