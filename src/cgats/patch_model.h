#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/numeric/scattered_values.h"

class TCgats;

// What hosts hear of rows, which they count from 1: "Rows 3, 7 to 12 and 20".
std::string TellRows(std::span<const int> rows);
// Of those that were passed over; empty for none.
std::string TellSlips(std::span<const int> rows);
std::string TellMisreadRows(std::span<const int> rows);
constexpr const char* kOtherChart =
    "The colours don't follow the amounts of ink: they belong to another chart.";
constexpr const char* kReadFromOtherEnd =
    "The sheet was read from its other end: the colours fit the patches in reverse order.";
// Of a table whose rows are of no press: how it was misread, and what to measure again.
std::string TellMisreading(const TCgats& table, std::span<const int> rows);
std::string TellMisreading(const TCgats& table);

std::vector<int> GetAllRows(const TCgats& table);

// Sheets with more slips are measured again: a part was misread, or what is left may agree by chance.
// Patches that only judge each other bear fewer than those whose colours a process tells, too. Among few of
// them small misreadings are found as well, which the others mend.
enum class PatchesJudgedBy { neighbours, fewNeighbours, process };
bool AreFewSlips(std::size_t slips, std::size_t patches, PatchesJudgedBy judge = PatchesJudgedBy::neighbours);
// These rows of a table with Labs, with the colours in reverse order.
TCgats ReadFromOtherEnd(const TCgats& table, std::span<const int> rows);

// Whether patches with more of these inks are darker, on average. Colours follow each other as smoothly from
// either end of a grid that lies in order, and only that tells which.
bool DarkenBy(const TCgats& table, std::span<const int> inks);

// What a press prints for any amounts of ink, as the measured patches of a table tell it, wherever they lie.
class PatchModel {
 public:
  // A table with spectra or Labs, in which repeated patches are measured alike.
  explicit PatchModel(const TCgats& table);
  // Of these rows alone. They may repeat patches, which then judge each other.
  enum class Values { labs, best };  // spectra are best
  // As differences of Labs.
  static constexpr double kLeastSlip = 5, kLeastSlipOfCoarse = 3;
  PatchModel(const TCgats& table, std::vector<int> rows, Values values = Values::best,
             double leastSlip = kLeastSlip);

  // Rows, rising, of patches that their neighbours contradict: a slip of the instrument, or a scratch.
  const std::vector<int>& GetSlips() const { return slips_; }

  // Whether colours follow the amounts of ink, up to a few slips. Otherwise they are those of other patches.
  bool IsOfPress() const { return HasAgreement() && FindMisreadRows().empty(); }
  bool HasAgreement() const;  // up to any slips
  // What to measure again: slips, unless they are few, or strips that have the colours of other patches.
  std::vector<int> FindMisreadRows() const;

  // The table with the colours that the model tells for some rows: Labs, or spectra if it has these.
  std::shared_ptr<TCgats> Mend(const TCgats& table, std::span<const int> slips) const;

  // For patches in percent, one after the other: each its spectrum over the wavelengths of the table, or its
  // Lab where the model has no spectra.
  std::vector<double> At(std::span<const double> patches) const;

 private:
  void KeepTurn(const TCgats& table);

  bool isSpectral_;
  int count_;  // of the values of a patch
  std::vector<int> rows_;
  bool isCoarse_;  // has so few patches that a misread strip shows as some slips alone
  ScatteredValues values_;
  std::vector<int> slips_;
  // What any amount of ink reflects of each wavelength, or of X, Y and Z. Beyond the most ink that was
  // printed nothing else holds colours back.
  std::vector<double> leastLight_;
};
