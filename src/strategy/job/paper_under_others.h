#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "devicelink/table/colours_on_demand.h"
#include "devicelink/table/link_press.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/spares.h"

// What is printed over others takes the place of some of the paper that both bring. Its plates tell how much
// less they would have then, but the others may print the paper by other inks: what a plate doesn't have,
// these give up. Any number of threads use it at once.
class PaperUnderOthers {
 public:
  explicit PaperUnderOthers(std::shared_ptr<const LinkPipeline> pipeline);

  // For each ink, planes of what it prints and of what it has too little, as amounts from 0 to 255. False
  // when the press fails.
  bool TakeOut(std::span<const std::uint8_t* const> lacking, std::span<std::uint8_t* const> printed,
               std::size_t count) const;

 private:
  bool TakeOut(LinkPress& press, const std::uint8_t* lacking, std::uint8_t* inks) const;

  const std::shared_ptr<const LinkPipeline> pipeline_;
  mutable ColoursOnDemand known_;
  mutable Spares<LinkPress> presses_{};
  TQor::OfEachProcess<std::mutex> turn_{};
};
