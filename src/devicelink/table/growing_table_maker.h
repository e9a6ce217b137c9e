#pragma once

#include "devicelink/table/growing_table_parts.h"
#include "devicelink/table/link_press.h"
#include "platform/numeric/bounded_step.h"

// Makes points on one thread.
class GrowingTable::Maker {
 public:
  // By their numbers, the points of parts that are mixtures: what threads tell each other that make all.
  using Mixtures = std::vector<std::atomic<bool>, ZeroedMemory<std::atomic<bool>>>;
  static std::size_t CountNumbers(const GrowingTable& table) {
    return CountVertices({.points = 2 * table.halved_.points}, table.inputs_);
  }

  explicit Maker(const GrowingTable& table, Mixtures* mixtures = nullptr)
      : table_(table),
        mixtures_(mixtures),
        press_(*table.pipeline_),
        quartered_(table.inputs_, table.outputs_, kPointsOfPart),
        device_(table.source_->CountInks()),
        known_(mixtures ? kKnownOfAll : kKnownOfImages),
        inksOfKnown_(known_.size() * press_.Inks()) {}

  bool MakePoint(std::size_t point, std::span<std::uint8_t> inks);
  bool MakeHalved(std::size_t halved, std::span<std::uint8_t> inks);

  // One of a part's own points, between its corners. Answers whether it is no mixture of these, which tell
  // too little of what lies around it then; nothing when the link fails. Parts that touch find the same for
  // the points that they share.
  std::optional<bool> MakeQuarter(std::uint32_t part, std::size_t point, std::uint8_t* made);

  // Of a pixel in a wedge that tells each by itself, by where it lies on each input.
  bool MakePixel(const Wedge& wedge, std::span<const std::uint16_t> places, std::span<std::uint8_t> inks);

  // Whether the single colour at the middle of a part has other inks than these.
  std::optional<bool> HasOtherInks(std::uint32_t part, const std::uint8_t* inks);

  // As LinkPress has it.
  bool MatchOverprint(std::span<const std::uint16_t> places, const LinkPress::Over& over,
                      std::uint8_t* inks) {
    return press_.MatchOverprint(FindSourceOf(places), over, inks);
  }

 private:
  using Place = std::array<double, kMostInputs>;  // in steps of the table, on each input
  struct Point {
    Place place;
    const std::uint8_t* inks;
  };
  struct Most {
    double off;     // from the single colour, on white paper
    double change;  // of each ink
  };
  // A mixture of two points, as LinkPress does it: but where these tell enough, no single colour is asked
  // for.
  std::optional<bool> Correct(const Place& place, const Point& from, const Point& to, const Most& most,
                              std::uint8_t* mixture);
  // The same for one of a part's own points.
  std::optional<bool> CorrectQuarter(std::uint32_t part, std::size_t point, std::uint8_t* mixture);
  bool IsMiddle(std::size_t point) const { return point == GetPartGrid(table_.inputs_).ends.size() / 2; }
  // Many inks go smoothly along the edge of what they print on dark paper, and the corners follow it. Colours
  // that don't adapt to the paper lie too far from it.
  bool GoesAlongEdge() const {
    return press_.IsOnDarkPaper() && press_.IsRelative() && !press_.HasFewInks() &&
           !press_.NeedsSingleColours();
  }
  Point CornerOf(std::uint32_t part, std::size_t corner) const;
  // Whether single colours exchange their inks between two corners of a part, far beyond what dark paper
  // prints.
  std::optional<bool> ExchangeInks(std::uint32_t part, std::size_t from, std::size_t to);
  // Of a point that stays as it is.
  bool FindColour(const Point& point, LinkPress::Colour& colour);

  using Planes = std::array<std::uint8_t*, BoundedStep::kMostInks>;
  static Planes PlanesOf(std::span<std::uint8_t> inks);
  // Of 255: by how much plates change at most with each byte of the source, in the part of MixQuartered.
  double FindSteepness(const Wedge& wedge) const;

  // What a part's own points tell of a pixel, as its neighbours have them. Only those are made that
  // md_tetrab_interp mixes for the pixel: from the first one around it along each input, the one that it is
  // farthest on first.
  bool MixQuartered(std::uint32_t part, std::span<const std::uint16_t> places, std::span<std::uint8_t> inks);

  // At a point of the table, or of one with halves of its steps or their quarters. Good until the next one.
  std::span<const double> FindSourceAt(std::span<const double> places);
  // Of a pixel, by where it lies on each input.
  std::span<const double> FindSourceOf(std::span<const std::uint16_t> places);
  Place FindPlace(std::size_t point, int partsOfStep) const;
  std::span<const double> FindSource(std::size_t point, int partsOfStep);
  Place FindPlaceInPart(std::uint32_t part, std::size_t point) const;
  std::span<const double> FindSourceInPart(std::uint32_t part, std::size_t point);

  // Among all points that parts can have, from 1 on.
  std::size_t FindNumber(std::uint32_t part, std::size_t point) const;

  // Points that were compared with single colours last. Parts that touch share them.
  struct Known {
    std::size_t number;  // 0 for none
    bool isCorrected;
  };

  const GrowingTable& table_;
  Mixtures* const mixtures_;  // null where few are made
  LinkPress press_;
  md_tetrab quartered_;  // the part that a pixel lies in
  std::vector<double> device_;
  // Each thread of a first page has its own, for few points: memory that is used for the first time takes
  // longer than some that are found again.
  static constexpr std::size_t kKnownOfAll = 16381, kKnownOfImages = 4093, kKnownColours = 1021;
  std::vector<Known, ZeroedMemory<Known>> known_;
  std::vector<std::uint8_t, ZeroedMemory<std::uint8_t>> inksOfKnown_;

  // What points print that were asked for last.
  struct KnownColour {
    std::uint64_t number;  // 0 for none
    LinkPress::Colour colour;
  };
  std::vector<KnownColour, ZeroedMemory<KnownColour>> colours_ =
      std::vector<KnownColour, ZeroedMemory<KnownColour>>(kKnownColours);
};
