#pragma once

#include "ink/book/ink_table.h"

// A book that finds its inks in a table, once they are read.
class InkTableBook : public TInkBook {
 public:
  using TInkBook::TInkBook;

  virtual bool LoadInks() = 0;  // false when they cannot be read
  int GetNumberOfInks() override;
  std::vector<InkHandle> GetInks() override;
  InkHandle GetInk(std::string_view nameOrAbbreviation) override;
  InkHandle FindInk(TBookPosition position) override;
  TBookPosition GetPositionOfInk(std::string_view name) override;
  TBookPosition GetFreePosition(TBookPosition start, WhenFull whenFull) override;
  TBookPosition GetFreePositionAtEnd() override;
  void FindClosestInks(const TInk& reference, TQor::DifferenceFunction difference, int most, Closest& closest,
                       const Progress& progress = {}) override;

 protected:
  InkTable table_;
};
