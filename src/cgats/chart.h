#pragma once

#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "colourdb/patch_grid.h"
#include "tqor/inkinfo.h"

class TCgats;
class TLibrary;
class TOneMeasurement;
struct ChartGrid;

// What a measured press is made of: fine grids of patches, from one or several tables of measured ones, which
// tell the colours of those that weren't printed.
struct Chart {
  struct Patch {
    // With its device values, one for each ink, 1.0 for none.
    std::shared_ptr<const TOneMeasurement> measurement;
    int row;  // of the table, or of all tables one after the other; -1 for one that wasn't printed
  };

  std::vector<TQor::InkInfo> inks{};  // in the order of the table's columns
  TQor::InkSet inkSet = TQor::InkSet::Unknown;
  int black = -1;           // among the inks; -1 without it
  bool isSpectral = false;  // every measurement has a spectrum; otherwise they are Labs
  TProcDataStructure grid{};
  std::vector<Patch> patches{};  // in the order of the grid
  std::vector<int> slips{};      // rows of patches that were left out, since their neighbours contradict them
  std::set<int> inksWithTints{};

  // What makes a press print otherwise than its chart lets expect, though it can be made; empty for nothing.
  std::string TellDoubts(TLibrary& library) const;

  // The lightest patch of the first series. The last patch of all may lie on a solid ink.
  const Patch& GetPaper() const { return patches[grid.GetSeriesEnd(0) - 1]; }

  // One table whose columns are the inks of one press. `requested` is used when they match no ink set.
  // Without a chart `error` tells why, in words for people.
  struct Source {
    const TCgats& table;
    TQor::InkSet requested = TQor::InkSet::Unknown;
    // A chart of two colours and black at a time has a series of the solids of all inks over each other, too.
    bool needsOverprints = false;
    std::string_view inkLimitation = {};  // that it was printed through
  };
  static std::optional<Chart> FromTable(TLibrary& library, const Source& source, std::string& error);
  // Whether there is one, which is told much faster.
  static bool IsIn(TLibrary& library, const Source& source);
  // Only where whole grids stand, which needs no measurements.
  static std::optional<ChartGrid> FindGrid(TLibrary& library, const Source& source, std::string& error);

  // Tables of four columns each, which are inks of `inkSet`: column columns[t][i] of table t is its ink i, -1
  // an ink that it lacks. The inks of the chart are those of the set, in its order.
  static std::optional<Chart> FromTables(TLibrary& library, std::span<const TCgats* const> tables,
                                         TQor::InkSet inkSet, std::span<const std::vector<int>> columns,
                                         std::string& error, std::string_view inkLimitation = {});
};
