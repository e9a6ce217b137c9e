#pragma once

#include <memory>
#include <vector>

#include "devicelink/tproc_link.h"

// Converts any number of inks that are printed over each other. What a pixel becomes depends on its own inks
// alone, whichever others the source has.
class TProcLinkDirty : public TProcLink {
 public:
  // Whether the source has too many inks for another kind.
  static bool IsNeededFor(const TProcLinkPar& par);

  using TProcLink::TProcLink;

  int GetTableResolution() const override;

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;

 private:
  // Cyan, magenta, yellow and black, wherever they stand. None for a source that lacks one of them.
  std::vector<int> FindProcessInks() const;
};
