#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "devicelink/table/table_sampling.h"

// Tables over many inks by way of Lab, which changes so evenly over the inks that it takes few points: one
// from the inks to Lab, and one from there to what is printed. Where a link follows the black of its source,
// that goes the same way beside the Lab.
class WayOverLab {
 public:
  WayOverLab(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline, int pointsOfInks);

  std::size_t CountVertices() const;
  // Both tables in their order. The second one has one more output for the quality. Nothing when a colour
  // cannot be converted or the callback stops the work.
  std::optional<std::vector<md_tetrab>> Sample(bool hasQuality, TableProgress& progress) const;

  // The second table alone, for colours that come as three bytes in another way.
  using ToLab = std::function<void(std::span<const std::uint8_t> colour, ColorOut lab)>;
  int GetPointsOfLab() const { return pointsOfLab_; }  // on each of its inputs
  std::size_t CountPrinted() const;
  // Where it is told which points colours come near to, only these get inks of their own: such colours take
  // time that nothing can print.
  using Points = std::vector<bool>;
  std::unique_ptr<md_tetrab> SamplePrinted(const ToLab& toLab, bool hasQuality, TableProgress& progress,
                                           const Points& reached = {}) const;

 private:
  // Of Lab that the inks can have.
  struct Range {
    double low, high;
  };
  std::unique_ptr<md_tetrab> SampleLab(TableProgress& progress, std::vector<Range>& ranges) const;
  Points FindReached(const md_tetrab& labs) const;

  const TProc &source_, &destination_;
  const std::shared_ptr<const LinkPipeline> pipeline_;
  const int pointsOfInks_, inputsOfLab_, pointsOfLab_;
};
