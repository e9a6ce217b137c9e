#pragma once

// The ways that a pixel can take through a unified link:
// - Process inks alone: a table that grows with the images (GrowingTable).
// - With spot inks: its Lab, then the inks that print this (LabToProcTable, or with black LabBlackTable).
//   The Lab comes from products of what up to four process inks and six spot inks do (InkProducts), or from
//   a table over all inks where process inks are more (LabsOfInks). Opaque spot inks, more of them and up to
//   three alone go by points of a grid (GridPoints).
// - Black nearly alone, and others that a little ink turns into quite other plates: points that hold inks.
// - All pixels of a host's function: such points, too.

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <span>
#include <stop_token>
#include <unordered_map>
#include <utility>
#include <vector>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/limits/ink_reduction.h"
#include "devicelink/link_pixels.h"
#include "devicelink/table/growing_table.h"
#include "devicelink/tproc_link_par.h"
#include "devicelink/unified/grid_points.h"
#include "devicelink/unified/labs_of_inks.h"
#include "devicelink/unified/udl_corrections.h"
#include "platform/numeric/ink_products.h"
#include "platform/numeric/lab_black_table.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/made_once.h"
#include "platform/parallel/spares.h"

class LabToProcTable;
class LeastBlack;

// How a link prints colours of many inks: their Lab and one amount of black tell it.
struct InksOfLabAndBlack {
  using Planes = std::span<const std::uint8_t* const>;
  using FindByPoints = std::function<void(Planes planes, std::span<std::uint8_t> marks)>;
  using FindBlack = std::function<void(std::span<const float* const> amounts, std::span<float> black)>;

  PointColours labs;
  // The device value of black that a Lab cannot do without, or null where nobody asks; and that of colours
  // beside it, by planes with the amount of each ink, or null for none. Null where black doesn't count.
  std::shared_ptr<const LeastBlack> leastBlack;
  FindBlack findBlack;
  std::shared_ptr<const LabBlackTable> toInks;
  // Marks colours that change within few amounts of ink to quite other inks: black nearly alone, and those
  // beside clean ones. Points of the amounts tell these. Null where there are none.
  FindByPoints findByPoints{};
};

// What a unified link converts images with. Each set of spot inks has products of its own, so that a pixel
// depends on its inks alone.
class UnifiedTables : public LinkConverter {
 public:
  struct Settings {
    std::size_t outputs;
    LinkEncoding encoding;
    // Turns the Lab of points into amounts of ink. Empty when they hold these themselves.
    // It is made when a colour first needs it.
    std::function<std::shared_ptr<const LabToProcTable>()> labToProc;
    // Beside points of amounts, unless it is null.
    std::shared_ptr<const InksOfLabAndBlack> byLabAndBlack{};
    std::function<bool()> keepsLab{};               // asked by each conversion: whether that is left out
    std::optional<InkReduction> reduction{};        // nothing comes after it
    std::size_t mostMemory = std::size_t{1} << 29;  // in bytes; each thread may add what some pixels need
  };
  UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings);
  ~UnifiedTables() override;

  bool Prepare() const override;
  void GoOnWith(const KeptTables& kept) const override;
  void Keep() const override;
  int Convert(const LinkPixels& pixels) const override;

  // Before the first conversion.
  void SetCleaner(ColorCleaner cleaner) { cleaner_ = std::move(cleaner); }
  void SetSolidCorrection(UDLSolidCorrection solids) { solids_ = std::move(solids); }
  // By which images print process inks alone. Nothing happens where it could not tell enough.
  void UseProcessTable(std::unique_ptr<const GrowingTable> table);

  // Any number of colours, as amounts from 0 to 255 of the source's inks in its own order, to those of the
  // destination. Nothing when one fails.
  std::optional<std::vector<float>> ConvertAmounts(std::span<const std::uint8_t> colours) const;

  const UnifiedGrid& GetGrid() const { return grid_; }
  // Null without one, and when it can't be made.
  std::shared_ptr<const LabToProcTable> GetLabToProc(const std::stop_token& end = {}) const;

  // Of the points, in bytes.
  std::size_t GetMemory() const {
    return points_.GetMemory() + (labs_ ? labs_->GetMemory() : 0) +
           (labsOfAll_ ? labsOfAll_->GetMemory() : 0);
  }

  GridPoints& GetPoints() { return points_; }
  const GridPoints& GetPoints() const { return points_; }
  bool Complete() const override { return points_.Complete() && (!settings_.labToProc || GetLabToProc()); }

 private:
  struct Block;
  using Colours = UnifiedColours;

  void Clean(const Colours& colours, std::span<float> outputs) const;
  // Of process inks under a set of spot inks. Null where points tell more, and when the job ends.
  std::shared_ptr<const InkProducts> GetProducts(PixelsByInks::Set set, const std::stop_token& end) const;

  // The spot inks of each colour, and how it is told.
  std::span<const PixelsByInks::Run> FindSets(Block& block, const Colours& colours) const;
  // These are false when a point fails or the job ends. Planes are without gaps, and bytes are amounts.
  bool ConvertSets(Block& block, const LinkPixels& chunk) const;
  bool ConvertSet(Block& block, PixelsByInks::Set set, const LinkPixels& pixels) const;
  bool PrintProcess(const LinkPixels& pixels) const;
  // By tables, with all corrections.
  bool FindAmounts(Block& block, PixelsByInks::Set set, const Colours& colours,
                   std::span<float> outputs) const;
  void ShowLabs(const Block& block, std::span<float> outputs) const;
  bool Interpolate(const GridPoints& points, Block& block, const Colours& colours, float* values) const;
  // To the block.
  bool FindLabs(Block& block, PixelsByInks::Set set, const Colours& colours) const;
  // To the block, where the Labs are. 1 is solid.
  bool FindBlacks(Block& block, const Colours& colours) const;

  const UnifiedGrid grid_;
  const Settings settings_;
  GridPoints points_;
  const std::unique_ptr<const GridPoints> labs_;   // beside points of amounts
  std::unique_ptr<const LabsOfInks> labsOfAll_{};  // where there are no products
  UnifiedGrid gridWithTraces_{};
  std::unique_ptr<const GridPoints> pointsApart_{};
  std::uint8_t fromCaller_[256], toCaller_[256];
  ColorCleaner cleaner_;
  UDLSolidCorrection solids_;

  mutable MadeOnce<std::shared_ptr<const LabToProcTable>> labToProc_;
  std::unique_ptr<const GrowingTable> processTable_{};

  using Products = MadeOnce<std::unique_ptr<const InkProducts>>;
  // Not where process inks are too many, or points are no Labs.
  const bool hasProducts_;
  const PrintedInks printedInks_;
  // By the set of spot inks.
  mutable std::unordered_map<std::uint32_t, std::shared_ptr<Products>> products_;
  mutable std::minstd_rand anySet_{};  // to give up
  mutable TQor::MutexOverForks productsMutex_;

  mutable Spares<Block> blocks_;
};
