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

struct JudgedPatches {
  std::vector<int> slips{};  // those that the others contradict
  std::string fault{};       // what is to be done, where they can't be what was printed
  std::vector<LabColour> labs{};
};
// Any patches, by how far the others are from what the process expects. Slips have the Labs that these tell.
JudgedPatches JudgePatches(std::span<const MeasuredPatch> patches);

// Labs are measured as they are, or relative to the paper, which is white then. Tells when the patch without
// ink has the colour that it has the other way. Empty for what is expected, and where both are much alike.
enum class White { ofLight, ofPaper };
std::string TellOtherWhite(TProc& press, White expected, const LabColour& paper);
