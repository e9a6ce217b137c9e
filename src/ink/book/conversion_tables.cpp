/*
 * Keeps the printing values of inks in nested maps, by ink set, table and ink, and turns them into
 * JSON and back. New values come in through Set, which FromJson uses too, so both obey the same
 * checks and rounding; Add merges values that have passed it already. Take removes tables and sets
 * that it has emptied, which lets IsEmpty look at the outer map alone.
 */
#include "ink/book/conversion_tables.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "ink/book/round_to_step.h"
#include "inkset/inksettable.h"
#include "platform/text/json_getters.h"
#include "platform/text/json_helpers.h"

using JsonHelpers::FindConstJsonRefInJson;
using nlohmann::json;
using namespace TQor;

ConversionTables ConversionTables::FromJson(const json& document) {
  ConversionTables result;
  for (const json& set : FindConstJsonRefInJson(document, "conversionTables")) {
    const InkSet inkSet = InkSetFromName(JsonGetOptionalString(set, "inkSet", ""));
    for (const json& table : FindConstJsonRefInJson(set, "tables")) {
      const std::string name = JsonGetOptionalString(table, "tableName", "");
      const std::string guiName = JsonGetOptionalString(table, "tableGuiName", "");
      // Missing names and values arrive as empty defaults, which Set refuses. Its result is
      // ignored, so one incomplete ink doesn't stop the rest.
      for (const json& ink : FindConstJsonRefInJson(table, "tableData"))
        result.Set(inkSet, name, guiName, JsonGetOptionalString(ink, "inkName", ""),
                   JsonGetOptionalArray(ink, "values", {}));
    }
  }
  return result;
}

json ConversionTables::ToJson() const {
  if (IsEmpty()) return nullptr;
  json sets = json::array();
  for (const auto& [inkSet, tablesOfSet] : tables_) {
    json tables = json::array();
    for (const auto& [names, table] : tablesOfSet) {
      json inks = json::array();
      // The JSON library makes an object of a braced list of pairs that begin with a string, here
      // one with two keys.
      for (const auto& [ink, values] : table) inks.push_back({{"inkName", ink}, {"values", values}});
      tables.push_back({{"tableName", names.first}, {"tableGuiName", names.second}, {"tableData", inks}});
    }
    sets.push_back({{"inkSet", InkSetToName(inkSet)}, {"tables", tables}});
  }
  return {{"conversionTables", sets}};
}

bool ConversionTables::Set(InkSet inkSet, std::string_view table, std::string_view tableGuiName,
                           std::string_view ink, std::vector<double> values) {
  // This relies on the order of the enumeration: an ink set added between these two would become
  // storable.
  const bool isStorable = inkSet >= InkSet::CMYK && inkSet <= InkSet::DuoTone;
  if (!isStorable || table.empty() || tableGuiName.empty() || ink.empty() || values.empty()) return false;
  std::ranges::transform(values, values.begin(), RoundToStep);
  // The brackets create a missing set or table, so the checks must come first, or a refused call
  // would leave an empty table behind.
  tables_[inkSet][Names(table, tableGuiName)].insert_or_assign(std::string(ink), std::move(values));
  return true;
}

std::vector<ConversionTables::Names> ConversionTables::GetTables(InkSet inkSet) const {
  std::vector<Names> names;
  if (const auto set = tables_.find(inkSet); set != tables_.end())
    for (const auto& [tableNames, table] : set->second) names.push_back(tableNames);
  return names;
}

std::vector<ConversionTables::Values> ConversionTables::Take(std::string_view ink) {
  std::vector<Values> taken;
  for (auto& [inkSet, tables] : tables_) {
    for (auto& [names, inks] : tables) {
      const auto values = inks.find(ink);
      if (values == inks.end()) continue;
      taken.push_back({inkSet, names, std::move(values->second)});
      inks.erase(values);
    }
    // Emptied tables go after the loop, since erasing one inside it would invalidate the iterator
    // on which the loop stands.
    std::erase_if(tables, [](const auto& table) { return table.second.empty(); });
  }
  std::erase_if(tables_, [](const auto& set) { return set.second.empty(); });
  return taken;
}

void ConversionTables::Add(const ConversionTables& others) {
  // A table is created just when there is an ink to put in it, so empty ones don't arise. The
  // values were rounded when they were first set.
  for (const auto& [inkSet, tables] : others.tables_)
    for (const auto& [names, inks] : tables)
      for (const auto& [ink, values] : inks) tables_[inkSet][names].insert_or_assign(ink, values);
}

const std::vector<double>* ConversionTables::FindValues(std::string_view table, std::string_view ink) const {
  // The search follows the order of the enumeration, then that of the names. Tables with the same
  // name in files but different ones for people are tried in turn until one has the ink. The
  // pointer leads into the map: Set for the same entry changes what it shows, and Take of that ink
  // leaves it dangling.
  for (const auto& [inkSet, tables] : tables_)
    for (const auto& [names, inks] : tables)
      if (const auto values = inks.find(ink); names.first == table && values != inks.end())
        return &values->second;
  return nullptr;
}
