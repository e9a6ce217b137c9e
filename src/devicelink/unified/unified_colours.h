#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>

#include "devicelink/link_pipeline.h"
#include "devicelink/tproc_link.h"
#include "devicelink/unified/unified_tables.h"

class LabToProcTable;
struct TWFC;

// The colours that unified links keep: those of the points of their grids, and the table from Lab to inks.

// Points of Lab. Nothing when the source cannot convert.
std::optional<PointColours> MakeLabPoints(const TProcLinkPar& par);
// Points of inks, by the exact way.
PointColours MakeInkPoints(std::shared_ptr<const LinkPipeline> pipeline, const TProcLinkPar& par);
// Null when more than that counts, and when a process cannot convert.
std::shared_ptr<const InksOfLabAndBlack> MakeInksOfLabAndBlack(std::shared_ptr<const LinkPipeline> pipeline,
                                                               const TProcLinkPar& par);
// By a function of the host.
PointColours MakeInkPoints(LinkSample function, const TProcLinkPar& par);

// Labs as the source shows them (LinkProcesses::ShowSource) to device values, on all cores. False when a
// process fails.
bool FindInksOfLabs(const LinkPipeline& pipeline, std::span<const double> labs, std::span<double> device);

// What the source would show in place of a colour on another ground, for links that tell colours in the
// light. False when one of the grounds has no colour.
bool MoveToGroundOfSource(const TProcLinkPar& par, const TWFC& ground, ColorOut shown);

// Every table from Lab has these steps on each axis, and this reduction.
inline constexpr int kLabStep = 2, kLabReduction = 4;
std::shared_ptr<LabToProcTable> NewLabToProcTable(int inks);
// Makes it on any thread: null when a colour fails or the callback stops the work. Empty when a process
// fails.
using LabToProcMaker = std::function<std::shared_ptr<LabToProcTable>(const TProcLink::Progress& progress)>;
LabToProcMaker PrepareLabToProcTable(std::shared_ptr<const LinkPipeline> pipeline);
