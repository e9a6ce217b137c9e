#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "platform/colour/tcgats.h"

// A table that was made, or why there is none: in words for people, which some failures lack.
struct NewTable {
  std::shared_ptr<TCgats> table{};
  std::string error{};
};

constexpr const char* kIllegalArguments = "Illegal arguments";

// The table, unless it has an error, which then stands behind the prefix.
inline NewTable Checked(std::shared_ptr<TCgats> table, std::string_view prefix = "CGATS error: ") {
  if (table->GetErrorCode() == TCgats::kSound) return {.table = std::move(table)};
  return {.error = std::string(prefix) + table->GetErrorText()};
}
