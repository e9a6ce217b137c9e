#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/colours_on_demand.h"
#include "devicelink/table/link_press.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/spares.h"

// Where a press prints the paper of a page, spot inks take the place of some of it. Links that were made
// apart can print the same paper by other inks, such as black in place of cyan, magenta and yellow: what
// changes for that keeps the colour. Planes hold amounts from 0 to 255. Any number of threads use these at
// once.

// Changes of inks that others ask for, each found once for all colours that are nearly the same.
class InkChanges {
 public:
  // So many planes tell what is asked of the inks.
  InkChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t planes);

  // Of one colour. False when the press fails.
  using Change = std::function<bool(LinkPress& press, const std::uint8_t* asked, std::uint8_t* inks)>;
  // Where nothing is asked for, inks stay.
  bool Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
            std::size_t count, const Change& change) const;

 private:
  const std::shared_ptr<const LinkPipeline> pipeline_;
  mutable ColoursOnDemand known_;
  mutable Spares<LinkPress> presses_{};
  TQor::OfEachProcess<std::mutex> turn_{};
};

// What is printed over others takes the place of some of the paper that both bring. Its plates tell how much
// less they would have then, but a colour of the page may have the paper by other inks: what a plate doesn't
// have, these give up.
class PaperUnderOthers {
 public:
  explicit PaperUnderOthers(const std::shared_ptr<const LinkPipeline>& pipeline);

  // For each ink, planes of what it prints and of what it has too little. False when the press fails.
  bool TakeOut(std::span<const std::uint8_t* const> lacking, std::span<std::uint8_t* const> printed,
               std::size_t count) const;

 private:
  const int black_;
  const InkChanges changes_;
};

// What a link of their own prints for spot inks, on the paper as the page has it.
class InksOnPaperOfPage : public LinkConverter {
 public:
  // Both papers as bytes of the press, which the pipeline of that link knows.
  InksOnPaperOfPage(std::shared_ptr<const LinkConverter> inks,
                    const std::shared_ptr<const LinkPipeline>& pipeline, std::vector<std::uint8_t> own,
                    std::vector<std::uint8_t> ofPage);

  // Into planes without gaps.
  int Convert(const LinkPixels& pixels) const override;

 private:
  bool PutOnPage(LinkPress& press, double free, std::uint8_t* inks) const;

  const std::shared_ptr<const LinkConverter> inks_;
  const std::vector<std::uint8_t> own_, ofPage_;
  const InkChanges changes_;
};
