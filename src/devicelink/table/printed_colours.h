#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <vector>

#include "devicelink/table/points_on_demand.h"
#include "devicelink/table/table_sampling.h"
#include "platform/parallel/spares.h"

// A table from colours, which come as three bytes, to what a link prints for them. Where it follows the black
// of its source, that is one more input.
class PrintedColours {
 public:
  using ToLab = std::function<void(std::span<const std::uint8_t> colour, ColorOut lab)>;
  // With the quality there is one more output, which tells by how much a colour is missed.
  PrintedColours(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline, ToLab toLab,
                 bool hasQuality);

  static int CountInputs(const TProcLinkPar& par);
  static int GetPoints(const TProcLinkPar& par);  // on each input
  static std::size_t CountVertices(const TProcLinkPar& par);

  // The whole table for the colours that come near to these points; others get what the nearest of these
  // have. Null when a colour cannot be converted or the callback stops the work.
  std::unique_ptr<md_tetrab> Sample(const std::vector<bool>& reached, TableProgress& progress) &&;

  // Where an amount of black lies, as Interpolate takes it.
  std::uint16_t PlaceOf(std::uint8_t black) const { return table_->positions.back()[black]; }
  // From places on the table, in 255ths of a cell, of at least as many inputs. Points are calculated when a
  // colour first needs them. False when one fails or the work is to end.
  bool Interpolate(std::span<const std::uint16_t* const> places, std::uint8_t* const* printed,
                   std::size_t count, const std::stop_token& end) const;

 private:
  using Print = PointsOnDemand::Make;
  Print MakePrint() const;

  const TProc& destination_;
  const std::shared_ptr<const LinkPipeline> pipeline_;
  const ToLab toLab_;
  const bool hasQuality_;
  std::unique_ptr<md_tetrab> table_;  // null for more inks than tables take
  std::unique_ptr<PointsOnDemand> points_;
  mutable Spares<Print> prints_{};
};
