#include "strategy/tcoltransf.h"

// How strategies are made, and what is special about each kind.

std::shared_ptr<TColTransf> TColTransf::New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type) {
  const std::string process(kDefaultProcess);
  return New(std::move(library), type, {.product = "dorvu", .source = process, .destination = process});
}

std::shared_ptr<TColTransf> TColTransf::New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                            const Between& processes) {
  auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  strategy->SetSrcDstProfiles(processes.source, processes.destination, {}, {}, {});
  strategy->SetDeviceLinkPolicy(strategy->settings_.linkPolicy, processes.product, {});
  strategy->settings_.resolution = processes.resolution;
  strategy->settings_.process.blackGeneration = processes.blackGeneration;
  strategy->settings_.intent = processes.intent;
  return strategy;
}

std::shared_ptr<TColTransf> TColTransf::New(std::shared_ptr<TLibrary> library, TQor::ColTransfType type,
                                            std::string_view product, std::string_view link,
                                            TQor::Resolution resolution) {
  auto strategy = std::make_shared<TColTransf>(std::move(library), type);
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Named, product, link);
  strategy->settings_.resolution = resolution;
  return strategy;
}
