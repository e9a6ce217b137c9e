#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tqor/colour.h"
#include "tqor/rendering.h"

// Device links: images and colours from one process to another.

class TCleanColorsSettings;
class TProcLink;
class TProcLinkGCRPar;

namespace TQor {

// What a unified link keeps for each combination of its inks: the device values of the destination, or Lab,
// which a second table turns into them.
enum class UnifiedMode : std::int32_t { DeviceValues = 0, Lab = 1 };

// What a device link is to do.
struct ProcLinkPar {
  // Null stands for the library's default.
  const TIlluminant* illuminant = nullptr;
  const TObserver* observer = nullptr;
  const TMeasGeom* geometry = nullptr;

  // The bytes that stand for no ink and for solid, in the source and in the destination.
  std::int32_t inNoInk = 0, inSolid = 255, outNoInk = 0, outSolid = 255;

  RenderingIntent intent = RenderingIntent::Relative;
  BlackGeneration blackMap = BlackGeneration::Separation;
  bool useB2A = true;  // inks from the profile's own table, rather than from the inverse of its colours
  GamutMapping gamutMapping = GamutMapping::Default;
  Resolution resolution{};
  CmykPolicy cmykPolicy = CmykPolicy::Off;
  double tolerance = 0;                          // of the policy WithinTolerance
  std::shared_ptr<const TProcLinkGCRPar> gcr{};  // empty: no values for the separation of black

  // A unified link between the same processes, whose tables a new one may take over.
  std::shared_ptr<TProcLink> baseLink{};
  bool reuse = true;  // take an equal link that exists already

  std::vector<bool> inkMask{};  // which inks of the destination may be used; empty: all
  std::string refinement{};     // the name of a device-link refinement
  bool blackPointCompensation = false;
  std::shared_ptr<const TCleanColorsSettings> cleanColors{};
  std::int32_t maxCoverage = 0;  // the most ink on a spot, in percent of one solid; 0: any amount

  // For sources with spot inks. The mode of the black settings is 0 or 1.
  bool unified = false;
  UnifiedMode unifiedMode = UnifiedMode::Lab;
  std::int32_t blackSettingsMode = 0;
  // For each ink of the source the device values that its solid is to become; empty lists leave that open.
  std::vector<std::vector<double>> solids{};
};

}  // namespace TQor
