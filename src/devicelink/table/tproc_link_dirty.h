#pragma once

#include <memory>

#include "devicelink/tproc_link.h"

// Converts any number of inks that are printed over each other. What a pixel becomes depends on its own inks
// alone, whichever others the source has.
class TProcLinkDirty : public TProcLink {
 public:
  // Whether the source has too many inks for another kind.
  static bool IsNeededFor(const TProcLinkPar& par);

  using TProcLink::TProcLink;

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;
};
