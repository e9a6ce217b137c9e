#pragma once

#include <memory>

#include "devicelink/tproc_link.h"

// Converts any number of spot inks so that each pixel depends on its own inks alone, whichever others the
// source has.
class TProcLinkSpots : public TProcLink {
 public:
  using TProcLink::TProcLink;

  int GetTableResolution() const override;

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;
};
