#pragma once

#include <array>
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

// Labs of a unified link are those of its intent: they refer to the paper of its source, or for the absolute
// intent to the light. So white ink on a dark substrate stays below 100, too.
class UnifiedLab {
 public:
  // Nothing when there is no white. Null: the background that the source has, or its paper.
  static std::optional<UnifiedLab> Make(const TProcLinkPar& par, const TWFC* background = nullptr);

  std::array<double, 3> GetPaper() const;
  // Any number of colours, in place.
  void FromXYZ(std::span<double> colours) const;
  // A colour on another paper, as it looks on this one.
  void FromPaperOf(const UnifiedLab& other, std::span<double> lab) const;

 private:
  using White = std::array<double, 3>;
  UnifiedLab(const White& paper, const White& light, bool isAbsolute)
      : paper_(paper), light_(light), isAbsolute_(isAbsolute) {}

  White paper_, light_;
  bool isAbsolute_;
};

// Whether a Lab tells all that a link needs to know of a colour. It doesn't where the black of the source
// goes a way of its own, or is replaced on a press that does without.
bool IsToldByLab(const TProcLinkPar& par);

// Points of Lab. Nothing when the source cannot convert.
std::optional<PointColours> MakeLabPoints(const TProcLinkPar& par);
// Points of inks, by the exact way.
PointColours MakeInkPoints(std::shared_ptr<const LinkPipeline> pipeline, const TProcLinkPar& par);
// By a function of the host.
PointColours MakeInkPoints(LinkSample function, const TProcLinkPar& par);

// Labs of the intent to device values, any number of colours on all cores; 0 or -1.
using LabToInks = std::function<int(std::span<const double> labs, std::span<double> device)>;
// The exact way, for colours of which nothing but the Lab is known. Null when a process cannot convert.
LabToInks MakeLabToInks(const TProcLinkPar& par);

// Every table from Lab has these steps on each axis, and this reduction.
inline constexpr int kLabStep = 2, kLabReduction = 4;
std::shared_ptr<LabToProcTable> NewLabToProcTable(int inks);
// Null when the destination cannot be asked or the callback stops the work.
std::shared_ptr<const LabToProcTable> MakeLabToProcTable(const TProcLinkPar& par,
                                                         const TProcLink::Progress& progress);
