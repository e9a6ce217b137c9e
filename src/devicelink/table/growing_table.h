#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/colours_on_demand.h"
#include "devicelink/table/fine_cells.h"
#include "devicelink/table/overprints_on_demand.h"
#include "devicelink/table/points_on_demand.h"
#include "devicelink/table/table_sampling.h"
#include "library/kept_tables.h"
#include "platform/numeric/tetrab.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/spares.h"

// A table that grows with the images that pass: each pixel has the points made that it lies between.
//
// Where inks take the place of others, the mixture of two points has another colour than the single one
// between them. So there are further points halfway between those of the table, and halfway between these,
// wherever a mixture would miss the colour. Each is told by its own place alone: images get the same bytes in
// whatever order they come, and pass smoothly from cell to cell.
class GrowingTable {
 public:
  using Curves = std::span<const std::uint8_t* const>;
  // Whether it can be one, of so many inputs.
  static bool Suits(int inputs, int printedInks, int points);

  // The curves go before and behind it, as md_tetrab_LUT takes them.
  GrowingTable(const TProcLinkPar& par, const TableLayout& layout,
               std::shared_ptr<const LinkPipeline> pipeline, Curves in, Curves out);
  // Of a table that has all its points, and those of the cells that need their own. Its press tells the
  // colours that these don't.
  struct Press {
    SourceOfTable source;
    std::shared_ptr<const LinkPipeline> pipeline;

    // Whether it still prints the points of a table, as far as some all over it tell.
    bool Prints(const md_tetrab& table) const;
  };
  GrowingTable(md_tetrab table, FineCells fine, Curves in, Curves out, const std::optional<Press>& press);
  ~GrowingTable();

  // With hints, one byte for each pixel, only pixels whose hint is above the tolerance are written. False
  // when a colour fails or the job ends.
  bool Convert(const LinkPixels& pixels, const std::uint8_t* hints = nullptr, double tolerance = 0) const;

  // As LinkConverter has it, but false when a colour fails or the job ends.
  using Overprints = LinkConverter::Overprints;
  bool MatchOverprints(const LinkPixels& pixels, const Overprints& over) const;

  // Before the first image, and after Take. False when the link fails.
  bool Begin() const;
  // What images have needed so far, for another program; nothing where that is hardly more than before.
  std::optional<std::string> TellGrowth() const;
  // Before the first image. False, with nothing taken, for anything else.
  bool Take(std::string_view growth) const;
  // As LinkConverter has them.
  void GoOnWith(const KeptTables& kept) const;
  void Keep() const;

  // All that images can need. Nothing when a colour fails.
  std::optional<std::pair<md_tetrab, FineCells>> Complete() const;

 private:
  static constexpr int kMostInputs = FineCells::kMostInputs;
  static constexpr std::size_t kChunk = 4096;
  static constexpr int kPointsOfPart = 3;  // on each input

  // As md_tetrab_parts has them.
  struct Parts;
  using Wedge = md_tetrab_wedge;
  class Maker;
  struct Pixels;

  GrowingTable(md_tetrab table, Curves in, Curves out, std::optional<SourceOfTable> source,
               std::shared_ptr<const LinkPipeline> pipeline, FineCells fine);

  void MakeStores();
  bool IsPart(std::uint32_t number) const;
  // Those of the table around wedges.
  std::vector<std::size_t> FindPoints(std::span<const Wedge> wedges) const;

  std::unique_lock<std::mutex> TakeTurn() const;
  // These are false when a colour fails or the job ends.
  bool MakeMissing(Pixels& pixels, const std::stop_token& end) const;
  bool MakeKnown(const Wedge& wedge, const std::stop_token& end) const;
  bool Make(const Wedge& wedge) const;
  // The corners of a part, with what they need of the table.
  bool MakeCorners(std::uint32_t part, const PartGrid::Section& section, Maker& maker) const;
  // Of a table that has all its points. Nothing for one that is as the table.
  std::vector<std::uint8_t> FindFinePoints(std::uint32_t part) const;
  void TakeFinePoints(const Wedge& wedge) const;
  // Whether all points of a part are mixtures of those of the table: where it has its own ones, by these.
  bool IsMixed(std::uint32_t part, const PartGrid::Section& section, const std::uint8_t* own = nullptr) const;
  // Whether a part's own points are mixtures of its corners.
  bool AreMixtures(const std::uint8_t* own, const PartGrid::Section& section) const;
  bool Print(Pixels& pixels, const LinkPixels& page) const;
  // Of the pixels those in wedges that tell each by itself: their inks.
  std::optional<std::vector<std::uint8_t>> FindInks(Pixels& pixels, const std::stop_token& end) const;
  // Whether single colours have other inks there than images. Nothing when the link fails.
  std::optional<bool> HasOtherInks(const Wedge& wedge) const;
  std::size_t FindFirstPart(std::uint32_t cell) const;
  // The points around a place halfway between them.
  std::pair<std::size_t, std::size_t> FindEnds(std::size_t halved) const;
  const std::uint8_t* At(const md_tetrab& table, std::size_t point) const {
    return &table.vertices[point * outputs_];
  }

  const int inputs_, outputs_;
  mutable md_tetrab table_, halved_;
  // From its first point on.
  std::vector<std::size_t> cornersOfPart_;
  const std::unique_ptr<Parts> parts_;

  // Of the press. None of these where it is missing.
  const std::optional<SourceOfTable> source_;
  const std::shared_ptr<const LinkPipeline> pipeline_;
  std::unique_ptr<ColoursOnDemand> colours_{};        // of pixels that are told by themselves
  std::unique_ptr<ColoursOnDemand> quarters_{};       // between the corners of parts, by their numbers
  std::unique_ptr<OverprintsOnDemand> overprints_{};  // of pixels with others over them
  // None for a table that has all its points. Only that has fine cells.
  std::unique_ptr<PointsOnDemand> points_{}, halvedPoints_{};
  const FineCells fine_;
  mutable Spares<Maker> makers_;
  mutable std::atomic<std::size_t> made_ = 0;  // wedges, and what is known of their inks
  mutable std::size_t told_ = 0;
  mutable std::optional<KeptTables> kept_{};
  TQor::OfEachProcess<std::mutex> keeping_{};
  TQor::OfEachProcess<std::mutex> turn_{};  // for links that are asked on one thread alone
};
