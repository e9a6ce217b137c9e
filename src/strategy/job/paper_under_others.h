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
class RememberedChanges {
 public:
  // So many bytes tell a colour with what is asked of it, and so many its change.
  RememberedChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t colour, std::size_t change);

  // Of colours that stand one after the other. False when the press fails.
  using FindOne =
      std::function<bool(LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> change)>;
  bool Find(std::span<const std::uint8_t> colours, std::span<std::uint8_t> changes,
            const FindOne& find) const;

  // The same for planes of what is asked, and of the inks that change. Where nothing is asked, they stay.
  using Change = std::function<bool(LinkPress& press, const std::uint8_t* asked, std::uint8_t* inks)>;
  bool Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
            std::size_t count, const Change& change) const;

 private:
  const std::shared_ptr<const LinkPipeline> pipeline_;
  const std::size_t bytes_;  // of a colour
  mutable ColoursOnDemand known_;
  mutable Spares<LinkPress> presses_{};
  TQor::OfEachProcess<std::mutex> turn_{};
};

// What is printed over others takes the place of some of the paper that both bring. Its plates tell how much
// less they would have then, but a colour of the page may have the paper by other inks: what a plate doesn't
// have, these give up. On a dark paper plates tell too much: a light tint of the page has much more ink than
// the paper, and would be strong over a light spot ink. There the colours tell what is seen.
class PaperUnderOthers {
 public:
  // The paper of the page as bytes of the press.
  PaperUnderOthers(const std::shared_ptr<const LinkPipeline>& pipeline, std::vector<std::uint8_t> paper);

  // For each ink, planes of what it prints and of what it has too little. False when the press fails.
  bool TakeOut(std::span<const std::uint8_t* const> lacking, std::span<std::uint8_t* const> printed,
               std::size_t count) const;
  // The same on a dark paper, by planes of what was printed before, and of what came over it and hides
  // nothing of it. Both have the paper. The page tells how dark it is where solid black doesn't, unless
  // others were printed before, too: then it is empty.
  bool IsDark() const { return ofColours_ > 0; }
  struct Layers {
    std::vector<const std::uint8_t*> page{}, before{}, added{};
  };
  bool TakeOut(const Layers& layers, std::span<std::uint8_t* const> printed, std::size_t count) const;

 private:
  using Lab = LinkPress::Lab;
  // What is seen without the paper that plates lack.
  static bool FindColour(LinkPress& press, const std::uint8_t* lacking, const std::uint8_t* inks, Lab& lab);
  bool FindChange(LinkPress& press, const std::uint8_t* layers, std::span<std::uint8_t> change) const;
  bool FindColourOfPage(LinkPress& press, const std::uint8_t* page, Lab& lab) const;
  Lab ShowUnder(Lab added, Lab page) const;

  const int black_, blackOfPage_;
  const std::size_t inksOfPage_;
  const std::vector<std::uint8_t> paper_;
  Lab colourOfPaper_{100, 0, 0}, colourOfBlack_{};
  double ofColours_ = 0;  // how much they count for, beside plates
  const RememberedChanges changes_, ofLayers_;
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
  const RememberedChanges changes_;
};

// What is printed where an ink hides a part of what lies under it: both are seen in one colour, by the light
// that comes from each. Bytes between two prints have another one, mostly darker and more vivid.
class VeiledPrints {
 public:
  explicit VeiledPrints(const std::shared_ptr<const LinkPipeline>& pipeline);

  // Puts one print over another one: a share of 255 hides that. Planes of all channels, those of the press
  // first. False when the press fails.
  bool Put(std::span<const std::uint8_t* const> over, const std::uint8_t* shares,
           std::span<std::uint8_t* const> under, std::size_t count) const;

 private:
  // Of the inks that lie between both prints.
  bool FindChange(LinkPress& press, const std::uint8_t* prints, std::span<std::uint8_t> change) const;

  const std::size_t inks_;
  const RememberedChanges changes_;
};
