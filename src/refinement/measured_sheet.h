#pragma once

#include <span>
#include <string>
#include <vector>

#include "refinement/refinement_pair.h"

// Finds sheets that aren't the printed chart, before corrections are learnt from them.

struct MeasuredPatch {
  std::vector<double> device;    // what was printed
  LabColour expected, measured;  // by the process, and of the sheet
};

// Any patches, judged by how far the others are from what the process expects.
struct JudgedPatches {
  std::vector<LabColour> labs{};  // slips have those that the others tell
  std::vector<int> slips{};
  std::string fault{};  // of too many slips, which are to be measured again
};
JudgedPatches JudgePatches(std::span<const MeasuredPatch> patches);

// What looks wrong with a sheet, whose patches stand in the order in which the host handed them over. Empty
// for one that a press can have printed on a bad day.
std::string FindFaultOfSheet(std::span<const MeasuredPatch> patches);
