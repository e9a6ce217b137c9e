#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <span>
#include <stop_token>
#include <unordered_map>
#include <utility>
#include <vector>

#include "devicelink/limits/color_cleaner.h"
#include "devicelink/limits/ink_reduction.h"
#include "devicelink/link_pixels.h"
#include "devicelink/tproc_link_par.h"
#include "devicelink/unified/process_table.h"
#include "devicelink/unified/udl_corrections.h"
#include "platform/numeric/gradations.h"
#include "platform/numeric/ink_products.h"
#include "platform/numeric/lab_black_table.h"
#include "platform/numeric/link_tables.h"
#include "platform/parallel/made_once.h"
#include "platform/parallel/spares.h"

class LabToProcTable;

// The amounts of the source's inks at which a unified link knows colours. Tables hold inks in an order of
// their own, those that print together first.
struct UnifiedGrid {
  // Which inks have all their combinations calculated before they are needed, and stored, as far as these are
  // not too many.
  enum class Ahead { inksThatPrintTogether, allInks };
  static UnifiedGrid Make(TProc& source, Ahead ahead);

  // Of the first so many inks; 2^64 - 1 for more than a number can tell.
  std::uint64_t CountPoints(std::size_t inks) const;

  std::vector<int> channels;  // the number that the source has for each
  std::vector<Gradations> gradations;
  std::size_t inksAhead = 0;  // the first so many
  // Sets of spot inks with one of these are no sums of products: what they hide depends on its place among
  // the process inks. The first spot ink has the lowest bit.
  std::uint32_t opaqueInks = 0;
  // Process inks among the spot inks. Without any of these, points tell more.
  std::uint32_t repeatedInks = 0;
};

// What the points of a grid hold: Lab, or amounts of the destination's inks from 0 to 255.
struct PointColours {
  // Any number of colours, device values in and the values of the points out; false when one fails.
  using Sample = std::function<bool(std::span<const double> device, std::span<float> values)>;

  std::size_t valuesPerPoint;
  std::function<Sample()> makeSample;  // one for each thread
  bool isParallel;                     // whether more than one thread may ask at once
};

// How a link that keeps the amount of black prints colours with spot inks: their Lab and one amount of black
// tell it.
struct InksOfLabAndBlack {
  PointColours labs;
  // The device value of black that a Lab cannot do without, and that of colours beside it, by planes with the
  // amount of each ink, or null for none.
  std::shared_ptr<const LabToProcTable> leastBlack;
  std::function<void(std::span<const float* const> amounts, std::span<float> black)> findBlack;
  std::shared_ptr<const LabBlackTable> toInks;
};

// What a unified link converts images with. Labs of process inks under up to six spot inks are products of
// what all of these do; each set of spot inks has its own, so that a pixel depends on its inks alone. Others
// are interpolated between points: a combination of inks gets its table when a pixel first has it, and each
// point of the grid is calculated once for all tables. Noisy images meet millions of them: what was not
// calculated ahead is forgotten when it takes too much memory.
class UnifiedTables : public LinkConverter {
 public:
  struct Settings {
    std::size_t outputs;
    LinkEncoding encoding;
    // Turns the Lab of points into amounts of ink. Null when they hold these themselves.
    std::shared_ptr<const LabToProcTable> labToProc;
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

  int Convert(const LinkPixels& pixels) const override;

  // Before the first conversion.
  void SetCleaner(ColorCleaner cleaner) { cleaner_ = std::move(cleaner); }
  void SetSolidCorrection(UDLSolidCorrection solids) { solids_ = std::move(solids); }
  // Images print process inks alone by a table, which is made with the first pixel that has no spot ink.
  // Nothing happens where that table could not tell enough. Between Labs there is more to know than their
  // grid holds: then it has so many points on each ink.
  void UseProcessTable(int points, FindFineCells findFine);

  // Any number of colours, as amounts from 0 to 255 of the source's inks in its own order, to those of the
  // destination. Nothing when one fails.
  std::optional<std::vector<float>> ConvertAmounts(std::span<const std::uint8_t> colours) const;

  const UnifiedGrid& GetGrid() const { return grid_; }
  const std::shared_ptr<const LabToProcTable>& GetLabToProc() const { return settings_.labToProc; }

  // Of the points, in bytes.
  std::size_t GetMemory() const { return points_->GetSize(); }

  // Calculates the points that are to be there ahead, on all cores. `advance` is told how many of all are
  // done; its false stops the work. Only before the first conversion.
  using Advance = std::function<bool(std::size_t done, std::size_t all)>;
  bool CalculateAhead(const Advance& advance);
  bool Complete() const override;
  // The values of these points, when they are complete.
  std::vector<float> GetValuesAhead() const;
  // False when they are too many or too few. Only before the first conversion.
  bool SetValuesAhead(std::span<const float> values);

 private:
  class PointCalculation;
  struct Block;
  struct Memory;
  enum class Shown { inks, labs };
  // Pixels that have the same set of inks.
  struct Run {
    std::uint32_t set;
    std::span<std::uint32_t> pixels;
  };

  // A point that a conversion needs.
  bool CalculateOne(std::span<const double> device, std::span<float> values) const;
  VariableResolutionTable& GetTable(std::uint32_t inks) const;
  std::unique_ptr<VariableResolutionTable> MakeTable(std::uint32_t inks) const;
  // Any number of colours, by device values in the order of the grid, on all cores.
  bool Calculate(const PointColours& kind, std::span<const double> colours, std::span<float> values,
                 const std::stop_token& end = {}) const;
  // Walks over the points that are there ahead, until visit(table, point) answers false.
  template <class Visit>
  bool VisitAhead(const Visit& visit) const;
  // Unless another thread has done so meanwhile.
  void ForgetPoints() const;
  void Clean(const UnifiedPixels& colours) const;
  void KeepLimit(std::span<float> outputs) const;
  // Of process inks under a set of spot inks. Null where points tell more, and when
  // the job ends.
  std::shared_ptr<const InkProducts> GetProducts(std::uint32_t spots, const std::stop_token& end) const;
  const FineTable* GetProcessTable(const std::stop_token& end) const;
  void PrintProcess(const FineTable& table, const LinkPixels& pixels) const;
  bool HasSpots(const LinkPixels& pixels) const;
  // From memory, as far as it knows their colours, or all of them anew: with the same bytes.
  int ConvertWith(Memory& memory, const LinkPixels& pixels) const;
  int ConvertColours(const LinkPixels& pixels, Shown shown) const;
  // The pixels that have any.
  void FindSpots(const LinkPixels& pixels, std::vector<std::uint32_t>& found) const;
  // These are false when a point fails or the job ends.
  bool ConvertBlock(Block& block, const LinkPixels& pixels) const;
  bool ConvertSome(Block& block, const LinkPixels& pixels, std::span<const std::uint32_t> some,
                   const FineTable& others) const;
  bool Interpolate(Block& block) const;
  bool FindLabs(Block& block) const;
  bool FindLabs(Block& block, const Run& run) const;
  // To planes of as many values as the run has pixels.
  void ShowProducts(Block& block, const Run& run, const InkProducts& products,
                    std::array<float*, 3> labs) const;
  // To the outputs of the block, in the order of the pixels that it sorts.
  bool FindAmounts(Block& block) const;
  bool CalculateAmounts(Block& block) const;
  bool PrintLabs(Block& block, const Run& run, float* outputs) const;
  // Of the process inks and some spot inks, in the order of the products.
  std::vector<int> GetChannels(std::uint32_t spots) const;
  std::vector<const std::uint8_t*> GetPlanes(const Block& block, std::uint32_t spots) const;
  // To the points of the block, in the order of the pixels that it sorts.
  bool InterpolatePoints(Block& block, std::span<std::uint32_t> pixels, float* points) const;

  const UnifiedGrid grid_;
  const PointColours colours_;
  const Settings settings_;
  std::uint8_t fromCaller_[256], toCaller_[256];
  ColorCleaner cleaner_;
  UDLSolidCorrection solids_;

  int pointsOfProcess_ = 0;
  FindFineCells findFine_;
  bool usesProcessTable_ = false;
  mutable MadeOnce<std::unique_ptr<const FineTable>> processTable_;

  using Products = MadeOnce<std::unique_ptr<const InkProducts>>;
  // Not where process inks are too many, or points are no Labs.
  const bool hasProducts_;
  // By the set of spot inks.
  mutable std::unordered_map<std::uint32_t, std::shared_ptr<Products>> products_;
  mutable std::mutex productsMutex_;
  const PrintedInks printedInks_;

  std::unique_ptr<SharedBuffer> points_;
  // Shared by all who use points, and taken alone by who forgets them.
  mutable std::shared_mutex pointsMutex_;
  mutable Spares<PointColours::Sample> samples_;
  mutable std::mutex sampleMutex_;  // where only one thread may ask
  mutable Spares<Block> blocks_;
  mutable Spares<Memory> memories_;

  // By the set of their inks, the first ink in the lowest bit.
  mutable std::unordered_map<std::uint32_t, std::unique_ptr<VariableResolutionTable>> tables_;
  mutable std::mutex tablesMutex_;
};
