#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "devicelink/link_pixels.h"
#include "devicelink/table/points_on_demand.h"
#include "devicelink/table/table_sampling.h"
#include "library/kept_tables.h"
#include "platform/numeric/tetrab.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/spares.h"

// A table that grows with the images that pass: a point is made when a pixel first lies beside it, and such
// pixels are printed once more then.
//
// Between the points that its layout tells lie others, halfway. On up to four inks each point has its single
// colour. Of more inks one set takes the place of another between two colours, where plates are to pass
// steadily: there a point halfway is the mixture of those around it, with inks that change a little where it
// would miss the single colour. The place of a point alone tells what it prints, so images get the same bytes
// in whatever order they come.
class GrowingTable {
 public:
  // Whether it can be one, of so many inputs.
  static bool Suits(int inputs, int printedInks);
  // Whether it is the best one for a link. From one or two inks, or to a colour space, a whole table is made
  // as soon, and is faster.
  static bool IsBestFor(const TProcLinkPar& par);

  // It takes and gives the bytes of the link.
  GrowingTable(const TProcLinkPar& par, const TableLayout& layout,
               std::shared_ptr<const LinkPipeline> pipeline);
  ~GrowingTable();

  // False when a colour fails or the job ends.
  bool Convert(const LinkPixels& pixels) const;

  // Before the first image, and after Take. False when the link fails.
  bool Begin() const;
  // What images have needed so far, for another program; nothing where that is hardly more than before.
  std::optional<std::string> TellGrowth() const;
  // Before the first image. False, with nothing taken, for anything else.
  bool Take(std::string_view growth) const;
  // As LinkConverter has them.
  void GoOnWith(const KeptTables& kept) const;
  void Keep() const;

 private:
  static constexpr int kMostInputs = 4;
  static constexpr std::size_t kChunk = 4096;

  struct Pixels;
  class Press;

  // These are false when a colour fails or the job ends.
  bool MakePoints(const Pixels& pixels, const std::stop_token& end) const;
  bool MakePoint(std::size_t point, Press& press) const;
  void PrintAgain(Pixels& pixels, const LinkPixels& page) const;
  // From a point halfway to those around it; 0 for the others.
  std::size_t FindHalfStep(std::size_t point) const;
  std::uint8_t* At(std::size_t point) const { return &table_.vertices[point * table_.outputs]; }

  const SourceOfTable source_;
  const std::shared_ptr<const LinkPipeline> pipeline_;
  mutable md_tetrab table_;
  std::vector<double> bytes_{};  // at which the points of each input lie
  mutable PointsOnDemand points_;
  mutable Spares<Press> presses_;
  mutable std::atomic<std::size_t> made_ = 0;
  mutable std::size_t told_ = 0;
  mutable std::optional<KeptTables> kept_{};
  TQor::OfEachProcess<std::mutex> keeping_{};
};
