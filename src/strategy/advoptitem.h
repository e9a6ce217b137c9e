#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/inkinfo.h"
#include "tqor/kinds.h"
#include "tqor/strategy_options.h"

// How a strategy puts one ink into the output.
struct AdvOptItem {
  TQor::InkInfo ink;
  TQor::ColTransfInkOption option;
  std::string table{};  // the conversion table of the ink's book, with that option alone
  // Percent of each custom channel: the inks of the destination, and the extra output inks that take part.
  // They count for options that use values, and wait through the others. TColTransf::AdvItemGetValues tells
  // what the ink gets.
  std::vector<double> values{};
  // The inks that the first values are for, so that these follow when the press prints its inks in another
  // order, and wait for one that it lacks. Empty in older files, where the place tells the ink.
  std::vector<TQor::InkInfo> valueInks{};
  // The option by which the strategy makes the values anew whenever they are asked for. These are for
  // libraries without the ink. Default for values that were told, which stay.
  TQor::ColTransfInkOption madeBy = TQor::ColTransfInkOption::Default;
  bool isChosen = false;  // whether the strategy has chosen that option, which then follows its settings
  using Lab = std::array<double, 3>;
  std::optional<Lab> measuredLab{}, adjustedTargetLab{};
  std::int64_t lastModified = -1;  // milliseconds since 1970; -1: never by the strategy
  std::string description{};

  bool IsConversionTable() const { return option == TQor::ColTransfInkOption::ConversionTable; }
  bool IsKeepInOutput() const { return option == TQor::ColTransfInkOption::KeepInOutput; }
  // Whether the option goes with stored values, and whether these are what the strategy makes of the ink.
  bool UsesValues() const;
  bool IsConverted() const;
  // Whether values have to be made of its colour, which then somebody must know.
  bool LacksValues() const { return UsesValues() && values.empty(); }
  bool IsMade() const { return UsesValues() && madeBy != TQor::ColTransfInkOption::Default; }
  bool HasToldValues() const { return UsesValues() && !values.empty() && !IsMade(); }
  // With the option that tells how: until somebody tells values, the ink prints by another one.
  AdvOptItem AsPrinted(TQor::ColTransfType type) const;
  bool NeedsRecalculation(TQor::ColTransfRecalculateAdvItem level) const;

  // Brings the values into the order of these inks of a press. Behind them wait those that it lacks, and the
  // extra output inks are always the last.
  void FitValues(const std::vector<TQor::InkInfo>& press, std::size_t extraInks);
  // Those that print on a press of so many inks, once they fit: none that wait.
  std::vector<double> GetPrintedValues(std::size_t inksOfPress) const;
};

// The options of a kind of strategy, in the order in which people see them. The tables of a special ink book
// come before them.
std::span<const TQor::ColTransfInkOption> GetInkOptions(TQor::ColTransfType type);
bool OffersInkOption(TQor::ColTransfType type, TQor::ColTransfInkOption option);
std::string_view GetInkOptionName(TQor::ColTransfInkOption option);
