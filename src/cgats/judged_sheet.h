#pragma once

#include <memory>
#include <string>
#include <vector>

class TCgats;
struct Ramps;

// What a sheet that was just measured tells of its press. Stored ones are read as they are.
struct JudgedSheet {
  // Null for a misread one. Slips have the colours that the other patches tell.
  std::shared_ptr<const TCgats> chart;
  std::vector<int> slips{};  // rows that the others contradict
  // Rows where an ink seems to lose colour at last, which one patch doesn't tell. They count as if it didn't.
  std::vector<int> ends{};
  std::string fault{};  // how it was misread, and which rows to measure again

  std::string TellPassedOver() const;  // in words for people; empty for none
};

// By its ramps of single inks; patches of several inks don't count. Ramps that the press printed before, in
// amounts of this chart, tell solids, too.
JudgedSheet JudgeRamps(const TCgats& chart, int inkCount, const Ramps* before = nullptr);
// By all patches. Any may be repeated.
JudgedSheet JudgePatches(const TCgats& chart);
