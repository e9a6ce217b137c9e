#pragma once

#include <array>
#include <memory>
#include <span>
#include <stop_token>

#include "devicelink/link_pipeline.h"
#include "platform/numeric/sparse_points.h"
#include "platform/parallel/spares.h"

// The black that colours of a link cannot do without, from their Lab as the source shows it. Each point is
// calculated when a colour first lies beside it.
class LeastBlack {
 public:
  explicit LeastBlack(std::shared_ptr<const LinkPipeline> pipeline);

  // Device values of colours by planes of L, a and b, on any number of threads. False when one fails or the
  // work is to end.
  bool Find(std::array<const float*, 3> labs, std::span<float> black, const std::stop_token& end) const;

 private:
  bool MakePoint(std::uint32_t point) const;

  const std::shared_ptr<const LinkPipeline> pipeline_;
  mutable SparsePoints table_;
  mutable Spares<LinkPipeline::LeastBlackSample> samples_;
};
