#pragma once

#include <memory>

#include "ink/tink.h"

// What inks are printed on: paper, foil, or something printed before. It is an ink whose solid covers
// everything. Never changes.
class TBackground {
 public:
  explicit TBackground(InkHandle ink) : ink_(std::move(ink)) {}

  const InkHandle& GetInk() const { return ink_; }
  ColourHandle GetColour() const { return ink_->GetInkOnWhite(); }

  bool operator==(const TBackground& other) const { return ink_->IsSameInk(*other.ink_); }

 private:
  InkHandle ink_;
};

// The background that a process was given in place of its own paper.
struct TWFC {
  std::shared_ptr<const TBackground> background;
  // Whether all looks beside it as beside the own paper. Otherwise presses that are made of inks print on it
  // as these do on anything.
  bool isPaper = false;

  bool operator==(const TWFC& other) const {
    return *background == *other.background && isPaper == other.isPaper;
  }
};
