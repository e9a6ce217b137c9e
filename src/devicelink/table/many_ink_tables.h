#pragma once

#include <functional>
#include <mutex>
#include <vector>

#include "devicelink/black/inks_beside_black.h"
#include "devicelink/limits/ink_reduction.h"
#include "devicelink/link_pixels.h"
#include "devicelink/table/growing_table.h"
#include "devicelink/table/table_sampling.h"
#include "devicelink/tproc_link_par.h"
#include "platform/numeric/tetrab.h"

// The colours of a link from many inks, as files hold them and functions of hosts tell them. A table over all
// of them can only have few points. But hardly more than four inks print on one spot, and for such groups
// there are fine tables.
struct ManyInkTables {
  md_tetrab all;
  // A group has inputs for some of the inks, as TableLayout tells; the others are absent. All groups have the
  // same points, and where they meet the same colours.
  struct Group {
    std::vector<int> inputs;
    md_tetrab table;
  };
  std::vector<Group> groups{};
};

// Converts images with them.
class ManyInkConverter : public LinkConverter {
 public:
  // They are made when somebody wants them. Where images know a better way, which answers null when it can't
  // be had, only files and other programs do.
  using MakeTablesOnce = std::function<std::shared_ptr<const ManyInkTables>()>;
  using MakeImages = std::function<std::shared_ptr<const LinkConverter>()>;
  ManyInkConverter(MakeTablesOnce makeTables, const TProcLinkPar& par, MakeImages makeImages = {});
  // With a table that grows with the images, beside those for files.
  ManyInkConverter(MakeTablesOnce makeTables, const TProcLinkPar& par,
                   std::shared_ptr<const LinkPipeline> pipeline, const TableLayout& layout);

  // Null when they cannot be made.
  const ManyInkTables* GetTables() const;
  bool HasOtherImages() const { return makeImages_ != nullptr; }

  bool Prepare() const override;
  void GoOnWith(const KeptTables& kept) const override;
  void Keep() const override;
  int Convert(const LinkPixels& pixels) const override;

 private:
  // False when a colour fails or the job ends.
  using Table = std::function<bool(const LinkPixels& pixels)>;
  Table MakeTable(const ManyInkTables& tables) const;

  const MakeTablesOnce makeTables_;
  mutable std::once_flag areTablesMade_;
  mutable std::shared_ptr<const ManyInkTables> tables_{};
  const MakeImages makeImages_{};
  std::shared_ptr<const GrowingTable> growing_{};
  const LinkEncoding encoding_;
  const std::vector<ByteCurve> scaleCurves_;  // before tables whose source is colour
  const int black_;                           // of the source, or -1
  const InksBesideBlack besideBlack_;
  const InkReduction reduction_;
  mutable std::once_flag isPrepared_;
  mutable Table table_{};
};
