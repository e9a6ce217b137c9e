#pragma once

#include "ink/book/ink_table.h"
#include "library/new_ink_names.h"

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

  // Its inks have other names than in the book that is stored, beside those that it renamed itself.
  void SetNewNames(NewInkNames names, FetchedUsers fetched);
  bool HasNewNames() const { return !newNames_.empty(); }

 protected:
  // Why a change is refused: a sentence that begins with the book.
  ChangeOutcome Refuse(std::string_view what) const;
  ChangeOutcome RefuseUnknownInk(std::string_view name) const;
  ChangeOutcome RefuseTakenName(std::string_view name) const;
  // Whether the place can take the ink that has the key; no position is any free one.
  ChangeOutcome CheckPlace(TBookPosition position, std::string_view key) const;
  // Whether any ink can move there.
  ChangeOutcome CheckMove(TBookPosition to) const;

  void NoteNewName(const std::string& former, const std::string& name);
  // What is stored together with the inks, so that those who name them follow.
  std::optional<JointFiles::Change> RecordNewNames() const;

  InkTable table_;
  NewInkNames newNames_;  // since it was stored

 private:
  FetchedUsers fetchedUsers_ = FetchedUsers::follow;
};
