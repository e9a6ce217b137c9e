#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

class PatchModel;
class TCgats;

// What a sheet that was just measured tells of its press. Stored ones are read as they are.
struct JudgedSheet {
  // Null for a misread one. Slips have the colours that the other patches tell.
  std::shared_ptr<const TCgats> chart;
  std::vector<int> slips{};  // rows that can't be what was printed
  std::string fault{};       // how it was misread, and which rows to measure again
};
JudgedSheet JudgeSheet(const TCgats& chart);
// By the amounts of ink that were printed, where these are others, and by the column of black, -1 without it.
JudgedSheet JudgeSheet(const TCgats& chart, const TCgats& printed, int black);
// The fault alone, of a sheet that has this model.
std::string FindFault(const TCgats& sheet, const PatchModel& model, int black);

// Slips without a right measurement of the same patch.
std::vector<int> FindUnknown(const TCgats& sheet, std::span<const int> slips);

// What hosts hear of rows, which they count from 1: "Rows 3, 7 to 12, 20".
std::string TellRows(std::span<const int> rows);
// Of those that were passed over; empty for none.
std::string TellSlips(std::span<const int> rows);
// Of more of them than one of so many patches, for which a sheet is measured again; else empty.
std::string TellMisreadRows(std::span<const int> rows, std::size_t patches, std::size_t patchesForSlip);
constexpr const char* kReadFromOtherEnd =
    "The sheet was read from its other end: the colours fit the patches in reverse order. "
    "Turn it and measure it again.";
constexpr const char* kOfOtherChart =
    "The colours don't follow the amounts of ink: they belong to another chart or press, or lie in another "
    "order. Hand over the chart of this press in the order printed.";
