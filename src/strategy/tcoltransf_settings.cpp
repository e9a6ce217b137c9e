#include "strategy/tcoltransf.h"

// What a strategy is set to.

void TColTransf::SetSrcDstProfiles(std::string_view source, std::string_view destination,
                                   TQor::ColTransfRecalculateAdvItem, const Progress&,
                                   const TQor::ColTransfProfileUpdateSettings&) {
  if (source.empty()) source = kDefaultProcess;
  settings_.source = source;
  settings_.destination = destination.empty() ? source : destination;
  settings_.linkName.clear();
  links_ = {};
}

void TColTransf::SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy policy, std::string_view product,
                                     std::string_view link, NamedLink) {
  settings_.linkPolicy = policy;
  if (!product.empty()) settings_.linkProduct = product;
  if (!link.empty()) settings_.linkName = link;
  links_ = {};
}
