#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "api/exported.h"
#include "platform/colour/tcgats.h"

// What the exported functions for tables share.

using TableHandle = const std::shared_ptr<TCgats>&;
using LibraryHandle = std::shared_ptr<TQorLibrary>;

constexpr const char* kIllegalArguments = "Illegal arguments";

// For a host that wants to know.
inline void Tell(std::string* error, std::string_view text) {
  if (error) *error = text;
}

// Whether there is a table without an error; tells the host otherwise.
inline bool IsSound(TableHandle table, std::string* error) {
  if (table && table->GetErrorCode() == TCgats::kSound) return true;
  Tell(error, table ? "CGATS error: " + table->GetErrorText() : kIllegalArguments);
  return false;
}

// A new table for the host, unless it has an error.
template <class... Arguments>
std::shared_ptr<TCgats> NewTable(std::string* error, Arguments&&... arguments) {
  auto table = std::make_shared<TCgats>(std::forward<Arguments>(arguments)...);
  return IsSound(table, error) ? table : nullptr;
}
