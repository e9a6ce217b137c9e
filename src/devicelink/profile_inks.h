#pragma once

#include <span>

class LabGrid;
class TProc;
struct MostInk;
struct TICCTables;

// The Lab on the ground of a profile that any number of device values print. False when the process fails.
bool PrintOnGround(TProc& proc, const TICCTables& tables, std::span<const double> device,
                   std::span<double> labs);

// Programs that read a profile mix the points of its table towards inks. Given the inks that are right at
// each point, and the table towards Lab, this changes both the points and the curves behind them so that what
// is mixed is right, too.
bool PrepareForMixing(TProc& proc, const MostInk& most, const LabGrid& labs, TICCTables& tables);
