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

// The numbers of patches that are far off where most are not: slips, a strip that was missed, or one that was
// read twice.
std::vector<int> FindMisread(std::span<const MeasuredPatch> patches);

// What looks wrong with a sheet, whose patches stand in the order in which the host handed them over. Empty
// for one that a press can have printed on a bad day, and for too few patches to tell.
std::string FindFaultOfSheet(std::span<const MeasuredPatch> patches);

// Whether a press can't have printed both: from one to the other the inks change by little and the colours by
// much, or the other way round.
bool Contradict(const MeasuredPatch& a, const MeasuredPatch& b);

// Patches of much the same inks, which judge each other.
struct JudgedPatches {
  std::vector<LabColour> labs;  // slips have those that the others tell
  std::vector<int> slips;
  std::string fault;  // of too many slips, which are to be measured again
};
JudgedPatches JudgeNeighbours(std::span<const MeasuredPatch> patches);
