#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <stop_token>
#include <unordered_map>
#include <vector>

#include "devicelink/unified/pixels_by_inks.h"
#include "platform/numeric/gradations.h"
#include "platform/numeric/link_tables.h"
#include "platform/parallel/forks.h"
#include "platform/parallel/spares.h"

class TProc;

// The amounts of the source's inks at which a unified link knows colours. Tables hold inks in an order of
// their own, those that print together first.
struct UnifiedGrid {
  // Which inks come first. Files hold all their combinations, as far as these are not too many.
  enum class Ahead { inksThatPrintTogether, allInks };
  static UnifiedGrid Make(TProc& source, Ahead ahead);

  // One that knows more of small amounts and of black, for no file.
  UnifiedGrid WithTraces() const;

  // Of the first so many inks; 2^64 - 1 for more than a number can tell.
  std::uint64_t CountPoints(std::size_t inks) const;

  std::vector<int> channels;  // the number that the source has for each
  std::vector<Gradations> gradations;
  std::size_t inksAhead = 0;  // the first so many
  int black = -1;             // the number that the source has for it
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
  bool isParallel = true;              // whether more than one thread may ask at once
};

// The colours of a grid, and those between. A combination of inks gets its table when a pixel first has it,
// and each point is calculated once for all tables. Noisy images meet millions of them: what no file holds
// is forgotten when it takes too much memory.
class GridPoints {
 public:
  // The grid outlives it.
  GridPoints(const UnifiedGrid& grid, PointColours colours, std::size_t mostMemory);
  ~GridPoints();

  std::size_t GetValuesPerPoint() const { return colours_.valuesPerPoint; }
  std::size_t GetMemory() const { return points_->GetSize(); }

  // Colours of the source, one after the other.
  bool CalculateSome(std::span<const double> device, std::span<float> values) const;
  // Any number of colours, by device values in the order of the grid, on all cores.
  bool Calculate(std::span<const double> colours, std::span<float> values,
                 const std::stop_token& end = {}) const;
  // The values of one pixel after the other, from a plane for each ink of the source. False when a point
  // fails or the work is to end.
  bool Interpolate(PixelsByInks& pixels, std::span<const std::uint8_t* const> planes, std::size_t count,
                   float* values, const std::stop_token& end) const;

  // ---- the points that files hold ----
  // Calculates those that are missing.
  bool Complete() const;
  // When they are complete.
  std::vector<float> GetValuesAhead() const;
  // False when they are too many or too few. Only before the first colour.
  bool SetValuesAhead(std::span<const float> values);

 private:
  class PointCalculation;

  VariableResolutionTable& GetTable(std::uint32_t inks) const;
  std::unique_ptr<VariableResolutionTable> MakeTable(std::uint32_t inks) const;
  // Until visit(table, point) answers false.
  template <class Visit>
  bool VisitAhead(const Visit& visit) const;
  // Unless another thread has done so meanwhile.
  void Forget() const;

  const UnifiedGrid& grid_;
  const PointColours colours_;
  const std::size_t mostMemory_;

  std::unique_ptr<SharedBuffer> points_;
  // Shared by all who use points, and taken alone by who forgets them.
  TQor::OfEachProcess<std::shared_mutex> pointsMutex_;
  mutable Spares<PointColours::Sample> samples_;
  TQor::OfEachProcess<std::mutex> sampleMutex_;  // where only one thread may ask

  // By the set of their inks, the first ink in the lowest bit.
  mutable std::unordered_map<std::uint32_t, std::unique_ptr<VariableResolutionTable>> tables_;
  mutable TQor::MutexOverForks tablesMutex_;
};
