#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "cgats/printed_inks.h"

class PatchModel;
class TCgats;

// What a sheet that was just measured tells of its press. Stored ones are read as they are.
struct JudgedSheet {
  // Null for a misread one. Slips have the colours that the other patches tell.
  std::shared_ptr<const TCgats> chart;
  std::vector<int> slips{};  // rows that can't be what was printed
  std::string fault{};       // how it was misread, and which rows to measure again
};
// By what was printed of the inks, where that isn't all.
JudgedSheet JudgeSheet(const TCgats& chart, const PrintedInks& printed = {});
// The fault alone, of a sheet that has this model.
std::string FindFault(const TCgats& sheet, const PatchModel& model, const PrintedInks& printed);

// What hosts hear of rows, which they count from 1: "Rows 3, 7 to 12, 20".
std::string TellRows(std::span<const int> rows);
// Of those that were passed over; empty for none.
std::string TellSlips(std::span<const int> rows);
// Why a sheet is measured again, by the error of its patches and the distances of its rows, as
// ScatteredValues tell them; else empty.
std::string TellMisread(double error, std::span<const double> distances);
constexpr const char* kReadFromOtherEnd =
    "The sheet was read from its other end: the colours fit the patches in reverse order. "
    "Turn it and measure it again.";
constexpr const char* kOfOtherChart =
    "The colours don't follow the amounts of ink: they belong to another chart or press, or lie in another "
    "order. Hand over the chart of this press in the order printed.";
