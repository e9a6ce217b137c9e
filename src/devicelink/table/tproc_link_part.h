#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "devicelink/tproc_link.h"

// Converts pixels that lack some inks of a whole process.
class PartConverter : public LinkConverter {
 public:
  // The places tell for each ink of the whole which one of the part it is, or -1. Lacking inks have that
  // byte.
  PartConverter(std::shared_ptr<const LinkConverter> whole, std::vector<int> places, int noInk);

  int Convert(const LinkPixels& pixels) const override;

 private:
  const std::shared_ptr<const LinkConverter> whole_;
  const std::vector<int> places_;
  const std::uint8_t noInk_;
};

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
