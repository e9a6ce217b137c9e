#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// Pixels that have the same set of inks, which tables tell together: on pages these are mostly neighbours.
// One thread uses it at a time.
class PixelsByInks {
 public:
  // The first ink has the lowest bit.
  using Set = std::uint64_t;
  struct Run {
    Set set;
    std::size_t first, count;
  };
  // Finds the pixels' sets from a plane for each ink. Some can count as the same one.
  template <class Count>
  std::span<const Run> Find(std::span<const std::uint8_t* const> planes, std::size_t count,
                            const Count& countAs) {
    FindStarts(planes, count);
    std::size_t runs = 0;
    for (const Run& run : runs_) {
      const Set set = countAs(run.set);
      if (runs > 0 && runs_[runs - 1].set == set)
        runs_[runs - 1].count += run.count;
      else
        runs_[runs++] = {set, run.first, run.count};
    }
    runs_.resize(runs);
    return runs_;
  }

  // Calls visit(set, runs) with all pixels of one set after the other, until that answers false.
  template <class Visit>
  bool ForEach(const Visit& visit) {
    while (!runs_.empty()) {
      TakeSet();
      if (!visit(ofSet_.front().set, std::span<const Run>(ofSet_))) return false;
    }
    return true;
  }

 private:
  void FindStarts(std::span<const std::uint8_t* const> planes, std::size_t count);
  // The first one of those that are left.
  void TakeSet();

  std::vector<std::uint8_t> sets_{};
  std::vector<Run> runs_{}, ofSet_{};
};
