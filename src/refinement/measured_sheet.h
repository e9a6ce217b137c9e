#pragma once

#include <span>
#include <string>
#include <vector>

#include "refinement/refinement_pair.h"

// Finds sheets that aren't the printed chart, before corrections are learnt from them.

class TProc;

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

// Labs are measured as they are, or relative to the paper, which is white then. Tells when the patch without
// ink has the colour that it has the other way. Empty for what is expected, and where both are much alike.
enum class White { ofLight, ofPaper };
std::string TellOtherWhite(TProc& press, White expected, const LabColour& paper);

// What looks wrong with a sheet, whose patches stand in the order in which the host handed them over. Empty
// for one that a press can have printed on a bad day.
std::string FindFaultOfSheet(std::span<const MeasuredPatch> patches);
