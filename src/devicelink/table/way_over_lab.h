#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <vector>

#include "devicelink/table/table_sampling.h"

// Tables over many inks by way of Lab, which changes so evenly over the inks that it takes few points: one
// from the inks to Lab, and one from there to what is printed. Where a link follows the black of its source,
// that goes the same way beside the Lab.
class WayOverLab {
 public:
  WayOverLab(const TProcLinkPar& par, std::shared_ptr<const LinkPipeline> pipeline, int pointsOfInks);

  std::size_t CountVertices() const;
  // Both tables in their order. Nothing when a colour cannot be converted or the callback stops the work.
  std::optional<std::vector<md_tetrab>> Sample(TableProgress& progress) const;

 private:
  // Of Lab that the inks can have.
  struct Range {
    double low, high;
  };
  std::unique_ptr<md_tetrab> SampleLab(TableProgress& progress, std::vector<Range>& ranges) const;
  // What the points that are reached print; others get what the nearest of these have.
  std::unique_ptr<md_tetrab> SamplePrinted(const std::vector<Range>& ranges, const std::vector<bool>& reached,
                                           TableProgress& progress) const;
  // The points of the second table that colours come near to. Others take time that nothing can print.
  std::vector<bool> FindReached(const md_tetrab& labs) const;

  const TProcLinkPar& par_;
  const TProc& source_;
  const std::shared_ptr<const LinkPipeline> pipeline_;
  const int pointsOfInks_, inputsOfLab_, pointsOfLab_;
};
