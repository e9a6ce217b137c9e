#pragma once

#include <memory>
#include <utility>

#include "devicelink/tproc_link.h"

// Converts some inks of a process with the tables of a link for the whole process.
class TProcLinkPart : public TProcLink {
 public:
  // The source has some inks of the whole link's source, in any order; other settings are the same.
  TProcLinkPart(TProcLinkPar par, std::shared_ptr<TProcLink> whole)
      : TProcLink(std::move(par)), whole_(std::move(whole)) {}

  int GetTableResolution() const override { return whole_->GetTableResolution(); }

 protected:
  std::shared_ptr<const LinkConverter> ComputeTables() override;

 private:
  const std::shared_ptr<TProcLink> whole_;
};
