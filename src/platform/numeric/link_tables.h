#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>
#include <vector>

#include "platform/parallel/forks.h"

namespace VariableResTable {

// Calculates the values of a grid point, given by its index on each ink of the table. Called once for each
// point, by any number of threads at once, while others may wait for it: it must not convert through the
// link's own tables. False when it fails: the point stays missing, and the next one that needs it asks again.
struct SinglePointCalculationCallBack {
  virtual ~SinglePointCalculationCallBack() = default;
  virtual bool Calculate(const std::uint8_t* gridIndices, float* out) = 0;
};

// A place on the walk over a table's grid points. Values may be written there while no conversion runs.
struct Iterator {
  float* values;  // NaN until the point is calculated or written; null at the end
  bool end;
  std::vector<std::uint8_t> gridIndices;  // on each ink of the table
};

}  // namespace VariableResTable

// The grid values that all sub-tables of one link share: a point at which some inks are absent exists once,
// whichever combinations of inks it belongs to. Outlives the tables.
class SharedBuffer {
 public:
  static constexpr std::size_t kMostInks = 32;

  // So many points lie on the first ink.
  SharedBuffer(std::size_t ofFirstInk, std::size_t valuesPerPoint);

  // About how many bytes the points take, with all that tables keep to find them.
  std::size_t GetSize() const { return size_; }
  // Takes away all points but those of the first so many inks alone. Only when no table is there any more.
  void Forget(std::size_t keptInks);

 private:
  friend class VariableResolutionTable;

  // The grid index of each ink of the link.
  using Place = std::array<std::uint8_t, kMostInks>;
  struct PlaceHash {
    std::size_t operator()(const Place& place) const;
  };

  // A part of the points. Whoever looks for one or calculates it has the lock.
  struct Part {
    TQor::OfEachProcess<std::mutex> mutex;
    std::unordered_map<Place, std::vector<float>, PlaceHash> rows;
  };
  Part& PartOf(Place place);
  // The values of all points that differ from this one in the first ink only, which most pixels have. Each
  // takes `stride_` values, of which the first is NaN while they are missing. They stay where they are.
  float* RowOf(Part& part, Place place);

  std::size_t SizeOfRow() const;

  std::size_t valuesPerPoint_, stride_, rowLength_;
  std::atomic<std::size_t> size_ = 0;

  // So many that threads seldom wait for each other.
  std::array<Part, 256> parts_;
};

// The table of one combination of inks over the points of a shared buffer, with gradations of its own on
// every ink. Only points that a conversion meets are ever calculated.
class VariableResolutionTable {
 public:
  // The gradations of the inks that are set in `inks`: at least two for each, from 0 to 255, of which some
  // may be equal.
  VariableResolutionTable(std::vector<std::vector<std::uint8_t>> gradations, SharedBuffer& buffer,
                          const std::vector<bool>& inks);

  // To be set before anything is calculated.
  void SetSinglePointCalculationCallBack(
      std::unique_ptr<VariableResTable::SinglePointCalculationCallBack> callback);

  // Walks over all points from the one without ink on; the last ink moves fastest. A step calculates nothing.
  VariableResTable::Iterator GetBufferStart();
  void GetNextBufferPoint(VariableResTable::Iterator& at);
  // False when the point cannot be calculated.
  bool EnsureIteratorHasConversion(const VariableResTable::Iterator& at);

  // Interpolates at the listed pixels of the planes, one for each ink, and writes the values pixel after
  // pixel. Any number of threads may do so at once; a missing point is calculated by the first that needs it.
  // False, with values missing, when one cannot be.
  bool RegularInterpolate(const std::uint8_t* const* planes, std::ptrdiff_t step, float* out,
                          std::size_t count, const std::uint32_t* pixels);

 private:
  struct Ink {
    std::size_t place;             // among the inks of the link
    std::uint64_t step;            // between the numbers of neighbouring points
    std::uint64_t positions[256];  // of each byte
  };
  struct Free {
    void operator()(float** rows) const;
  };

  SharedBuffer::Place PlaceOf(const std::uint8_t* gridIndices) const;
  void KeepRow(std::uint64_t row, float* values);
  // The values of a point, calculated if they are missing. Null when that fails.
  float* Calculate(const std::uint8_t* gridIndices);
  float* Calculate(std::uint64_t number);
  void VisitPoint(VariableResTable::Iterator& at);

  bool InterpolateNumbered(const std::uint8_t* const* planes, std::ptrdiff_t step, float* out,
                           std::size_t count, const std::uint32_t* pixels);
  bool InterpolateSearching(const std::uint8_t* const* planes, std::ptrdiff_t step, float* out,
                            std::size_t count, const std::uint32_t* pixels);

  SharedBuffer& buffer_;
  std::vector<std::vector<std::uint8_t>> gradations_;
  std::vector<Ink> inks_;
  std::unique_ptr<VariableResTable::SinglePointCalculationCallBack> callback_;

  // The rows of the shared buffer that conversions have met. Memory is taken only around these. Null for
  // tables of too many rows or inks, whose conversions search for points instead.
  std::unique_ptr<float*[], Free> rows_;
  std::uint64_t rowCount_ = 0;
};
