#include "cgats/column_inks.h"

#include <algorithm>

#include "cgats/table_patch.h"
#include "ink/database/inksettable.h"
#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "platform/text/fold.h"
#include "tqor/colour.h"

using TQor::InkSetInk;

namespace {

constexpr std::string_view kLetters = "cmykrogbv";

InkSetInk FindInkByName(std::string_view colorant) {
  colorant.remove_prefix(colorant.rfind('/') + 1);  // behind the book, if there is one
  for (std::size_t ink = 0; ink < kLetters.size(); ++ink)
    if (EqualsCi(colorant, GetInkNameFromInkSetInk(static_cast<InkSetInk>(ink))))
      return static_cast<InkSetInk>(ink);
  return InkSetInk::None;
}

}  // namespace

std::vector<InkSetInk> GetNamedInks(const TCgats& table) {
  std::vector<InkSetInk> inks(table.GetNrProcessColors() + table.GetNrSpotColors(), InkSetInk::None);
  const auto findByLetter = [](char letter) { return static_cast<InkSetInk>(kLetters.find(letter)); };
  std::ranges::transform(table.GetInkLetters(), inks.begin(), findByLetter);
  std::ranges::transform(table.GetCustomProcessColorDescriptions(), inks.begin(), FindInkByName);
  return inks;
}

std::vector<InkSetInk> RecogniseInks(TLibrary& library, const TCgats& table) {
  std::vector<InkSetInk> named = GetNamedInks(table);
  if (std::ranges::find(named, InkSetInk::None) == named.end()) return named;
  const bool isSpectral = table.ContainsWaveLengths();
  const auto solids =
      table.GetColorValues(isSpectral ? TCgats::ColorValues::spectra : TCgats::ColorValues::lab);
  if (!solids) return named;
  std::vector<std::optional<std::array<double, 3>>> labs;
  for (const auto& solid : *solids)
    labs.push_back(isSpectral ? GetLabOfMeasurement(library, MakeSpectrum(library, table, solid))
                              : std::array{solid[0], solid[1], solid[2]});
  return RecogniseByColour(std::move(named), labs);
}
