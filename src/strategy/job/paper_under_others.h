#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/link_pixels.h"
#include "strategy/job/remembered_changes.h"

// Where a press prints the paper of a page, spot inks take the place of some of it. Links that were made
// apart can print the same paper by other inks, such as black in place of cyan, magenta and yellow: what
// changes for that keeps the colour. Planes hold amounts from 0 to 255. Any number of threads use these at
// once.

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
  // others were printed before, too: there it has no ink.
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
