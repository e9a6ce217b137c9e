#pragma once

#include <iosfwd>
#include <memory>
#include <span>
#include <vector>

#include "ink/tink.h"

class TPrintingTechnique;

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

 private:
  InkHandle ink_;
};

// The background that a process was given in place of its own paper.
struct TWFC {
  std::shared_ptr<const TBackground> background;
  // Whether colours keep their Lab, or change as the solids on the background do.
  bool keepsLab = true;

  bool operator==(const TWFC& other) const {
    return keepsLab == other.keepsLab && *background == *other.background;
  }
};

// Prints inks one over the other on a substrate, each over a share of the area. What takes time is done when
// it is made; then any number of threads may print.
class Overprint {
 public:
  // With a technique the measured inks print first, as it tells. Null, with a message, for an ink without a
  // colour.
  static std::shared_ptr<const Overprint> Make(const ColourHandle& substrate, std::vector<InkHandle> inks,
                                               std::shared_ptr<const TPrintingTechnique> technique = {});

  // Whether everything is spectral; only then a Printer may be made.
  bool IsSpectral() const;

  // One colour, in the process of the substrate or in "xyz". Null, with a message, when that fails.
  ColourHandle Print(std::span<const double> device) const;

  // Prints many spectra on one thread, and remembers tints that return.
  class Printer {
   public:
    explicit Printer(const Overprint& overprint);
    ~Printer();
    void Print(std::span<const double> device, Spectrum& printed);

   private:
    struct State;
    std::unique_ptr<State> state_;
  };

 private:
  struct Prepared;
  explicit Overprint(std::unique_ptr<const Prepared> prepared);

  std::unique_ptr<const Prepared> prepared_;
};
