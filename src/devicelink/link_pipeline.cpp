#include "devicelink/link_pipeline.h"

#include <array>

#include "devicelink/tproc_link_gcr_par.h"

struct LinkPipeline::Parts {
  TProcLinkPar par;
  TMap map;
  bool isRelative;  // colours keep their appearance on another paper
  bool firstFourInks;
};

LinkPipeline::LinkPipeline(std::unique_ptr<const Parts> parts) : parts_(std::move(parts)) {}
LinkPipeline::~LinkPipeline() = default;

std::shared_ptr<const LinkPipeline> LinkPipeline::Make(const TProcLinkPar& par, Inks inks) {
  auto parts = std::make_unique<Parts>(
      Parts{par, par.destination->MakeConversionMap(par.intent, par.gamutMapping, par.inkMask, par.blackMap),
            IsAppearanceMatch(par.intent), inks == Inks::firstFour});
  parts->map.blackFloor = std::max(parts->map.blackFloor, par.gcr->GetMaxK());
  const std::shared_ptr<const LinkPipeline> pipeline(new LinkPipeline(std::move(parts)));
  // The first colour makes both processes ready.
  std::vector<double> paper(par.source->GetNrInks(), 1.0), printed(par.destination->GetNrInks());
  return pipeline->MakeSample()(paper, printed, nullptr) == 0 ? pipeline : nullptr;
}

bool LinkPipeline::IsParallel() const {
  return parts_->par.source->SupportsParallelConversion() &&
         parts_->par.destination->SupportsParallelConversion();
}

LinkSample LinkPipeline::MakeSample() const {
  const TProc::FromXYZPar from{.map = &parts_->map,
                               .illuminant = parts_->par.illuminant,
                               .observer = &parts_->par.observer,
                               .geometry = &parts_->par.geometry,
                               .resolution = parts_->par.resolution,
                               .prefersProfileTable = parts_->par.useB2A,
                               .hasCmykPolicy = parts_->firstFourInks,
                               .inkMask = parts_->par.inkMask};
  return [this, from](std::span<const double> source, std::span<double> destination, double* quality) {
    const TProcLinkPar& par = parts_->par;
    std::array<double, 3> colour;
    double unused = 0;
    double& difference = quality ? *quality : unused;
    if (!parts_->isRelative)
      return par.source->ToXYZOneInit(source, colour, par.ToXYZ(par.intent)) == 0 &&
                     par.destination->FromXYZOneInit(colour, destination, difference, from) == 0
                 ? 0
                 : -1;
    return par.source->ToLab(source, colour, par.ToXYZ(par.intent)) == 0 &&
                   par.destination->FromLabMWP(colour, destination, difference, from) == 0
               ? 0
               : -1;
  };
}
