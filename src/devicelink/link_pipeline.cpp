#include "devicelink/link_pipeline.h"

#include <array>

// What is prepared once and read by all threads. Stages that a link does without are null.
//
// A link with smooth black (tsmoothblack.h) has its smoother here. It is made last, when everything else can
// convert: NewSmoothBlack(par), then FindBlackLevel(sample) with a sample of this very pipeline, whose black
// GetBlack tells already, or InitFromGCRParameters with the Lab of all solids of the source.
struct LinkPipeline::Stages {
  std::unique_ptr<const LinkProcesses> processes;
};

// One thread's way through the stages.
class LinkPipeline::Conversion {
 public:
  explicit Conversion(const Stages& stages) : stages_(stages), separation_(*stages.processes) {}

  bool Convert(std::span<const double> source, std::span<double> destination, double& distance) {
    std::array<double, 3> lab;
    if (!stages_.processes->SourceToLab(source, lab)) return false;
    // With smooth black: LimitDarkColour(lab), then GetBlack(lab, source) and GetBlackWeight(black).
    return separation_.FindInks(lab, destination, distance);
  }

 private:
  const Stages& stages_;
  LinkSeparation separation_;
};

LinkPipeline::LinkPipeline(std::unique_ptr<const Stages> stages) : stages_(std::move(stages)) {}
LinkPipeline::~LinkPipeline() = default;

std::shared_ptr<const LinkPipeline> LinkPipeline::Make(const TProcLinkPar& par, Inks inks) {
  auto stages = std::make_unique<Stages>();
  stages->processes = LinkProcesses::Make(par, inks);
  if (!stages->processes) return nullptr;
  return std::shared_ptr<const LinkPipeline>(new LinkPipeline(std::move(stages)));
}

bool LinkPipeline::IsParallel() const {
  const TProcLinkPar& par = stages_->processes->GetPar();
  return par.source->SupportsParallelConversion() && par.destination->SupportsParallelConversion();
}

LinkSample LinkPipeline::MakeSample() const {
  return [conversion = std::make_shared<Conversion>(*stages_)](
             std::span<const double> source, std::span<double> destination, double* quality) {
    double distance = 0;
    const bool isDone = conversion->Convert(source, destination, distance);
    if (quality) *quality = distance;
    return isDone ? 0 : -1;
  };
}
