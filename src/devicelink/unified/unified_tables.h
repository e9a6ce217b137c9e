#pragma once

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
#include "devicelink/table/colours_on_demand.h"
#include "devicelink/table/growing_table.h"
#include "devicelink/table/link_press.h"
#include "devicelink/table/overprints_on_demand.h"
#include "devicelink/tproc_link_par.h"
#include "devicelink/unified/grid_points.h"
#include "devicelink/unified/labs_of_inks.h"
#include "devicelink/unified/process_table.h"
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
  // What tells a pixel: Lab and black, points of amounts near by, or only its own amounts.
  enum class ToldBy : std::uint8_t { labAndBlack, points, itself };
  using FindTeller = std::function<ToldBy(Planes planes, std::size_t pixel)>;
  using FindBlack = std::function<void(std::span<const float* const> amounts, std::span<float> black)>;

  PointColours labs;
  // The device value of black that a Lab cannot do without, or null where nobody asks; and that of colours
  // beside it, by planes with the amount of each ink, or null for none. Null where black doesn't count.
  std::shared_ptr<const LeastBlack> leastBlack;
  FindBlack findBlack;
  std::shared_ptr<const LabBlackTable> toInks;
  // Black that is nearly alone gives way to quite different inks with traces of others, and so do colours
  // that are kept clean. Null where there are none: Lab and black tell all.
  FindTeller findTeller{};
  // As LinkPress has it.
  using MatchOverprint =
      std::function<bool(std::span<const double> source, const LinkPress::Over& over, std::uint8_t* inks)>;
  MatchOverprint matchOverprint{};
};

// What a unified link converts images with. Labs of process inks under up to six spot inks are products of
// what all of these do; each set of spot inks has its own, so that a pixel depends on its inks alone. Others
// are interpolated between the points of a grid.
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
    std::function<bool()> keepsLab{};  // asked by each conversion: whether that is left out
    // Of all inks together, 255 for one solid; 0 for any amount.
    int mostInk = 0;
    std::optional<InkReduction> reduction{};
    // Single colours aren't worth a point, nor what is lost between points.
    bool isExact = false;
    std::size_t mostMemory = std::size_t{1} << 29;  // in bytes; each thread may add what some pixels need
  };
  UnifiedTables(UnifiedGrid grid, PointColours colours, Settings settings);
  ~UnifiedTables() override;

  bool Prepare() const override;
  void GoOnWith(const KeptTables& kept) const override;
  void Keep() const override;
  int Convert(const LinkPixels& pixels) const override;
  int MatchOverprints(const LinkPixels& pixels, const Overprints& over) const override;

  // Before the first conversion.
  void SetCleaner(ColorCleaner cleaner) { cleaner_ = std::move(cleaner); }
  void SetSolidCorrection(UDLSolidCorrection solids) { solids_ = std::move(solids); }
  // Images print process inks alone by a table, which is made with the first pixel that has no spot ink.
  // Nothing happens where that table could not tell enough. Between Labs there is more to know than their
  // grid holds: then it has so many points on each ink.
  void UseProcessTable(int points);
  // By one that grows with the images.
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
  struct Memory;
  enum class Shown { inks, labs };
  using Run = RunOfPixels;

  void Clean(const UnifiedPixels& colours) const;
  void KeepLimit(std::span<float> outputs) const;
  // Of process inks under a set of spot inks. Null where points tell more, and when
  // the job ends.
  std::shared_ptr<const InkProducts> GetProducts(std::uint32_t spots, const std::stop_token& end) const;
  bool MayUseProcessTable() const;
  const md_tetrab* GetProcessTable(const std::stop_token& end) const;
  // Where there are hints, only pixels that have one.
  bool PrintProcess(const LinkPixels& pixels, const std::uint8_t* hints = nullptr) const;
  bool HasSpots(const LinkPixels& pixels) const;
  // From memory, as far as it knows their colours, or all of them anew: with the same bytes.
  int ConvertWith(Memory& memory, const LinkPixels& pixels, const ChunkOfPixels::Convert& convert) const;
  int ConvertColours(const LinkPixels& pixels, Shown shown) const;
  // The pixels that have any.
  void FindSpots(const LinkPixels& pixels, std::vector<std::uint32_t>& found) const;
  // To a plane that tells whether single colours can have other inks there than images, above 0.
  int FindOtherInks(const LinkPixels& pixels) const;
  void TakePixels(Block& block, const LinkPixels& pixels) const;
  // These are false when a point fails or the job ends.
  bool ConvertBlock(Block& block, const LinkPixels& pixels) const;
  bool ConvertSome(Block& block, const LinkPixels& pixels, std::span<const std::uint32_t> some) const;
  bool Interpolate(Block& block) const;
  bool FindLabs(Block& block) const;
  // To planes of as many values as the run has pixels, whose order may change.
  bool FindLabs(Block& block, const Run& run, std::array<float*, 3> labs) const;
  // As the source shows them, of the pixels at some places of the run.
  bool CalculateLabs(const Block& block, const Run& run, std::span<const std::uint32_t> places,
                     std::array<float*, 3> labs) const;
  // To the outputs of the block, in the order of the pixels that it sorts.
  bool FindAmounts(Block& block) const;
  // In the order of the pixels that it sorts.
  bool PrintByPoints(Block& block, std::span<std::uint32_t> pixels, float* outputs) const;
  // Pixels in rising order.
  bool PrintColours(Block& block, std::span<std::uint32_t> pixels, float* outputs) const;
  // Of one pixel, by itself.
  bool CalculateAmounts(const Block& block, std::uint32_t pixel, std::span<float> inks) const;
  // The same of many, each to its place, and remembered: images with grain have them again and again.
  bool PrintSingleColours(const Block& block, std::span<const std::uint32_t> pixels,
                          std::span<float* const> outputs) const;
  bool PrintLabs(Block& block, const Run& run, float* outputs) const;
  // Labs, to the block, and blacks.
  bool FindColours(Block& block, const Run& run, std::span<float> blacks) const;
  // 1 is solid. The Labs of the run are in the block.
  bool FindBlacks(Block& block, const Run& run, std::span<float> blacks) const;
  // Of the process inks and some spot inks, in the order of the products.
  std::vector<int> GetChannels(std::uint32_t spots) const;
  std::vector<const std::uint8_t*> GetPlanes(const Block& block, std::uint32_t spots) const;
  // The same of the pixels of a run alone, one after the other.
  std::vector<const std::uint8_t*> Gather(Block& block, const Run& run) const;
  // In the order of the pixels that it sorts.
  bool Interpolate(const GridPoints& points, Block& block, std::span<std::uint32_t> pixels,
                   float* values) const;

  const UnifiedGrid grid_;
  const Settings settings_;
  GridPoints points_;
  const std::unique_ptr<const GridPoints> labs_;   // beside points of amounts
  std::unique_ptr<const LabsOfInks> labsOfAll_{};  // where there are no products
  UnifiedGrid gridWithTraces_{};
  std::unique_ptr<const GridPoints> pointsApart_{};
  std::unique_ptr<ColoursOnDemand> singleColours_{};  // beside Labs
  std::unique_ptr<OverprintsOnDemand> overprints_{};  // beside Labs
  std::uint8_t fromCaller_[256], toCaller_[256];
  ColorCleaner cleaner_;
  UDLSolidCorrection solids_;

  mutable MadeOnce<std::shared_ptr<const LabToProcTable>> labToProc_;
  int pointsOfProcess_ = 0;
  bool usesProcessTable_ = false;
  std::unique_ptr<const GrowingTable> growingTable_{};
  mutable MadeOnce<std::unique_ptr<const md_tetrab>> processTable_;

  using Products = MadeOnce<std::unique_ptr<const InkProducts>>;
  // Not where process inks are too many, or points are no Labs.
  const bool hasProducts_;
  const PrintedInks printedInks_;
  // By the set of spot inks.
  mutable std::unordered_map<std::uint32_t, std::shared_ptr<Products>> products_;
  mutable std::minstd_rand anySet_{};  // to give up
  mutable TQor::MutexOverForks productsMutex_;

  mutable Spares<Block> blocks_;
  mutable Spares<Memory> memories_, memoriesOfOthers_;
};
