#pragma once

#include <memory>
#include <string_view>

#include "strategy/job/conversion.h"

class TCgats;
class TColTransf;

// A table of samples, as a strategy converts them, and how these look.
struct TableRequest {
  const TCgats& table;
  TColTransf& strategy;
  TColTransf* before;  // which converts first; null for none
  std::string_view refinement;
  const ConversionRequest::Progress& progress;
  bool converts;    // otherwise the new table has the table's own values
  bool valuesOnly;  // otherwise it tells colours, too

  TColTransf& GetFirst() const { return before ? *before : strategy; }
};

// As hosts are told.
enum class TableStatus : int {
  done = 0,
  tableInError = -1,
  nothingToConvert = -2,
  noSource = -3,
  tooManyColours = -4,
  notConverted = -5,
  noPress = -7,
  noColour = -8,
  outputInError = -9,  // the new table, which comes along
  onlySpotColours = -10,
  noStrategy = -11
};

TableStatus ConvertTableThroughStrategy(const TableRequest& request, std::shared_ptr<TCgats>& converted);
