#pragma once

#include <memory>

#include "devicelink/limits/ink_reduction.h"
#include "devicelink/link_pixels.h"

// The last step of whatever a link prints as bytes: all inks of a spot together never exceed the limit.
//
// What is found for colours keeps to it already. But tables print mixtures of these, and round each ink by
// itself.
class LimitedConverter : public LinkConverter {
 public:
  // What prints without a limit comes back as it is, and so does null.
  static std::shared_ptr<const LinkConverter> Make(std::shared_ptr<const LinkConverter> printing,
                                                   const TProcLinkPar& par);

  bool Prepare() const override { return printing_->Prepare(); }
  bool Complete() const override { return printing_->Complete(); }
  int Convert(const LinkPixels& pixels) const override;

 private:
  LimitedConverter(std::shared_ptr<const LinkConverter> printing, const TProcLinkPar& par);
  void KeepLimit(const LinkPixels& printed) const;

  const std::shared_ptr<const LinkConverter> printing_;
  const InkReduction reduction_;
  const int noInk_, solid_;
  const int most_;  // in steps from no ink to solid
};
