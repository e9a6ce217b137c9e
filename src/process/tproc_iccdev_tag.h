#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tqor/rendering.h"

class TICCDeviceProf;
class TProcLinkGCRPar;

// How this engine made a profile, as the profile itself tells it in a text that only this engine reads.
struct ICCPrivateTag {
  ICCPrivateTag();  // tells nothing

  std::string measuredProfileName;  // the process that it was computed from
  std::string measuredProfileHash;  // of the content that it had; empty when nobody noted it
  int b2aGridPoints = 0;
  // One for each ink, empty for none.
  std::vector<std::string> dotGainSimulationCurves, refinementCurves;
  std::vector<std::string> inkBooks, inkNames;
  std::optional<int> blackInk{};  // -1 for none; nothing where the profile tells it by its names
  std::shared_ptr<const TProcLinkGCRPar> blackGeneration;  // never null
  // Whether it was another set, of which older programs have noted the name alone.
  bool isLimitUntold = false;
  TQor::GamutMapping gamutMapping = TQor::GamutMapping::Default;
  std::string guiName;

  std::ostream& PrivateTagForBinaryStream(std::ostream& out) const;
  // Of a damaged stream it takes what stands before the damage.
  std::istream& PrivateTagFromBinaryStream(std::istream& in);
};

// Tells nothing for a profile without such a text.
ICCPrivateTag ReadPrivateTag(const TICCDeviceProf& profile);
