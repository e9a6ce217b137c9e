/*
 * Holds the rules by which an ink's option and its stored percentages go together. The option
 * lists tell what a kind of strategy offers, and AsPrinted falls back on them when an item has no
 * told values to print. FitValues rearranges the percentages for a press and leaves them in three
 * runs: its inks, the waiting ones, the extra output inks. GetPrintedValues relies on that order,
 * so FitValues has to run first.
 */
#include "strategy/advoptitem.h"

#include <algorithm>
#include <utility>

namespace {

using Option = TQor::ColTransfInkOption;

// Two options share the name Output Profile, so a name does not lead back to one option.
constexpr std::pair<Option, std::string_view> kNames[] = {
    {Option::ConversionTable, "Pantone CMYK swop"},
    {Option::OutputProfile, "Output Profile"},
    {Option::CustomValues, "Custom Values"},
    {Option::KeepInOutput, "Keep in output"},
    {Option::DoNotProof, "Do not Proof"},
    {Option::SmallestDeltaE, "Smallest CIELAB Delta E"},
    {Option::RefinedOutputProfileValues, "Refined Output Profile Values"},
    {Option::BestMatch, "Best Match"},
    {Option::StabilizedColorBuild, "Stabilized Color Build"},
    {Option::DigitalOutputProfile, "Output Profile"},
    {Option::RefinedOnThePress, "Refined on the Press"}};

// The first option of a list is also the one that AsPrinted falls back on, so its place matters
// beyond the display.
constexpr Option kClassic[] = {Option::OutputProfile,  Option::KeepInOutput,
                               Option::DoNotProof,     Option::CustomValues,
                               Option::SmallestDeltaE, Option::RefinedOutputProfileValues};
constexpr Option kOrlend[] = {Option::BestMatch, Option::StabilizedColorBuild, Option::CustomValues,
                              Option::KeepInOutput};
constexpr Option kDigital[] = {Option::DigitalOutputProfile, Option::StabilizedColorBuild,
                               Option::KeepInOutput,         Option::DoNotProof,
                               Option::CustomValues,         Option::RefinedOutputProfileValues,
                               Option::RefinedOnThePress};
constexpr Option kProof[] = {Option::OutputProfile, Option::KeepInOutput, Option::DoNotProof,
                             Option::CustomValues, Option::RefinedOutputProfileValues};

}  // namespace

bool AdvOptItem::IsConverted() const {
  return option == Option::BestMatch || option == Option::StabilizedColorBuild ||
         option == Option::DigitalOutputProfile;
}

bool AdvOptItem::UsesValues() const {
  return IsConverted() || option == Option::CustomValues || option == Option::RefinedOutputProfileValues ||
         option == Option::RefinedOnThePress;
}

AdvOptItem AdvOptItem::AsPrinted(TQor::ColTransfType type) const {
  AdvOptItem item = *this;
  if (!UsesValues() || IsConverted() || HasToldValues()) return item;
  // Here values are missing or made. CustomValues made by BestMatch becomes BestMatch;
  // CustomValues with neither values nor a maker becomes OutputProfile in a Classic strategy.
  item.option = madeBy;
  if (!IsMade() || (item.UsesValues() && !item.IsConverted())) item.option = GetInkOptions(type).front();
  return item;
}

bool AdvOptItem::NeedsRecalculation(TQor::ColTransfRecalculateAdvItem level) const {
  using Level = TQor::ColTransfRecalculateAdvItem;
  const bool hasValues = UsesValues() || IsConversionTable() || option == Option::SmallestDeltaE;
  return level >= Level::All || (level == Level::WithValues && hasValues) ||
         (level == Level::Converted && IsConverted());
}

void AdvOptItem::FitValues(const std::vector<TQor::InkInfo>& press, std::size_t extraInks) {
  if (valueInks.empty()) {
    // With 7 values, 2 extra inks and a press of 4, told is 5: the first 4 values get their inks,
    // the fifth is erased and the last 2 stay.
    const std::size_t told = values.size() - (values.size() > extraInks ? extraInks : 0);
    valueInks.assign(press.begin(),
                     press.begin() + static_cast<std::ptrdiff_t>(std::min(told, press.size())));
    values.erase(values.begin() + std::ssize(valueInks), values.begin() + static_cast<std::ptrdiff_t>(told));
  }
  std::vector<std::pair<TQor::InkInfo, double>> stored;
  for (std::size_t i = 0; i < std::min(values.size(), valueInks.size()); ++i)
    stored.emplace_back(std::move(valueInks[i]), values[i]);
  values.erase(values.begin(), values.begin() + std::ssize(stored));
  // What is left belongs to the extra inks, and is filled up with 0 or cut to their number.
  values.resize(extraInks);

  std::vector<double> fitted;
  for (const TQor::InkInfo& ink : press) {
    const auto found = std::ranges::find(stored, ink, &std::pair<TQor::InkInfo, double>::first);
    fitted.push_back(found == stored.end() ? 0 : found->second);
    // Erased once used, so that stored ends up with the inks that this press lacks. C 10, M 20, O
    // 30 for a press of M, C, K gives 20, 10, 0, and O 30 waits behind.
    if (found != stored.end()) stored.erase(found);
  }
  valueInks = press;
  for (auto& [ink, percent] : stored) {
    // A waiting ink at 0 can go, as an ink that is not found gets 0 anyway.
    if (percent <= 0) continue;
    valueInks.push_back(std::move(ink));
    fitted.push_back(percent);
  }
  values.insert(values.begin(), fitted.begin(), fitted.end());
}

std::vector<double> AdvOptItem::GetPrintedValues(std::size_t inksOfPress) const {
  std::vector<double> printed = values;
  // With 5 named inks, 2 extra ones and a press of 4, the value at index 4 goes and 6 are left.
  if (valueInks.size() > inksOfPress)
    printed.erase(printed.begin() + static_cast<std::ptrdiff_t>(inksOfPress),
                  printed.begin() + std::ssize(valueInks));
  return printed;
}

std::span<const TQor::ColTransfInkOption> GetInkOptions(TQor::ColTransfType type) {
  switch (type) {
    case TQor::ColTransfType::Classic:
      return kClassic;
    case TQor::ColTransfType::Orlend:
      return kOrlend;
    case TQor::ColTransfType::Digital:
      return kDigital;
    case TQor::ColTransfType::Proof:
      return kProof;
    case TQor::ColTransfType::Unknown:
      break;
  }
  return {};
}

bool OffersInkOption(TQor::ColTransfType type, TQor::ColTransfInkOption option) {
  // Both calls give spans over the same static array, so the iterators can be compared.
  return std::ranges::find(GetInkOptions(type), option) != GetInkOptions(type).end();
}

std::string_view GetInkOptionName(TQor::ColTransfInkOption option) {
  const auto* const name = std::ranges::find(kNames, option, &std::pair<Option, std::string_view>::first);
  return name == std::end(kNames) ? "Undefined" : name->second;
}
