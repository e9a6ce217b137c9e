#pragma once

#include <map>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tqor/inkset.h"

// With what a press of a certain ink set prints the inks of a book. A set has any number of tables, told
// apart by two names: that in files, and that which people see. Letter case counts in all names.
class ConversionTables {
 public:
  // Elements without a known ink set, a name or a value are left out.
  static ConversionTables FromJson(const nlohmann::json& document);
  // Null when there is nothing to store.
  nlohmann::json ToJson() const;

  bool IsEmpty() const { return tables_.empty(); }
  // In place of earlier values of the ink, with three decimals. False without a name or a value, and for RGB,
  // which no file of tables knows.
  bool Set(TQor::InkSet inkSet, std::string_view table, std::string_view tableGuiName, std::string_view ink,
           std::vector<double> values);

  // What one ink has, which it loses.
  struct Values;
  std::vector<Values> Take(std::string_view ink);
  // In place of values that it has for the same inks.
  void Add(const ConversionTables& others);

  using Names = std::pair<std::string, std::string>;  // in files, and for people
  std::vector<Names> GetTables(TQor::InkSet inkSet) const;
  // Of whichever ink set has the table first. Null when none has the ink.
  const std::vector<double>* FindValues(std::string_view table, std::string_view ink) const;

 private:
  using Table = std::map<std::string, std::vector<double>, std::less<>>;  // by ink
  std::map<TQor::InkSet, std::map<Names, Table>> tables_;
};

struct ConversionTables::Values {
  TQor::InkSet inkSet;
  Names table;
  std::vector<double> values;
};
