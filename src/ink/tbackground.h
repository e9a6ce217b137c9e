#pragma once

#include <iosfwd>
#include <memory>

#include "ink/tink.h"

// What inks are printed on: paper, foil, or something printed before. It is an ink whose solid covers
// everything. Never changes.
class TBackground {
 public:
  explicit TBackground(InkHandle ink) : ink_(std::move(ink)) {}

  const InkHandle& GetInk() const { return ink_; }
  ColourHandle GetColour() const { return ink_->GetInkOnWhite(); }

  // What one ink makes of it: 1 for no ink, 0 for the solid. Empty, with a message, when it cannot be
  // calculated.
  std::shared_ptr<const TBackground> Overprinted(const InkHandle& ink, double device) const;

  bool operator==(const TBackground& other) const { return ink_->IsSameInk(*other.ink_); }

  std::ostream& ToBinaryStream(std::ostream& out) const;
  // Of an ink that the library has in a book, it takes that one. Null, with the stream failed, for a block
  // that is no background or a damaged one.
  static std::shared_ptr<const TBackground> FromBinaryStream(std::istream& in,
                                                             const std::shared_ptr<TLibrary>& library);

 private:
  InkHandle ink_;
};

// The background that a process was given in place of its own paper.
struct TWFC {
  std::shared_ptr<const TBackground> background;

  bool operator==(const TWFC& other) const { return *background == *other.background; }
};
