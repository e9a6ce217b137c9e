#pragma once

#include <memory>
#include <string>
#include <vector>

class TCgats;

// What a sheet that was just measured tells of its press. Stored ones are read as they are.
struct JudgedSheet {
  // Null for a misread one. Slips have the colours that the other patches tell.
  std::shared_ptr<const TCgats> chart;
  std::vector<int> slips{};  // rows that the others contradict
  std::string fault{};       // how it was misread, and which rows to measure again
};

// By its ramps of single inks; patches of several inks don't count.
JudgedSheet JudgeRamps(const TCgats& chart, int inkCount);
// By all patches. Any may be repeated.
JudgedSheet JudgePatches(const TCgats& chart);
