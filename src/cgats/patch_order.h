#pragma once

#include <span>
#include <vector>

class TCgats;

// Finds the rows of a table by their device values, among millions as among few, on any thread. The table
// must outlive it.
class PatchOrder {
 public:
  static constexpr int kPatchesWorthSharing = 1000;  // among processors, when so many are looked for

  explicit PatchOrder(const TCgats& table);

  // Those whose device values no earlier row has, in the order of the table.
  std::vector<int> GetFirstRows() const;
  // Those with exactly these values, rising.
  std::span<const int> Find(std::span<const double> patch) const;
  // The first whose values all differ by less than `tolerance`; -1 without one.
  int FindNear(std::span<const double> patch, double tolerance) const;

 private:
  const TCgats* table_;
  std::vector<int> rows_;  // by the first value, then by the second, and so on; then as in the table
};
