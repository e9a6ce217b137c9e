/*
 * Turns rows of a table into device values, plain vectors or measurement objects, and finds the
 * rows that print only certain inks. Measurements are built from the spectrum where there is one
 * and otherwise from the Lab. Labs are calculated and built with the default illuminant, observer
 * and geometry of the library, so that those from spectra and those given as numbers are handled
 * alike.
 */
#include "cgats/table_patch.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"

std::vector<double> GetDeviceOfRow(const TCgats& table, int row) {
  std::vector<double> device;
  for (const double percent : table.GetCoordinates(row)) device.push_back(PercentToDevice(percent));
  return device;
}

std::vector<std::vector<double>> GetDeviceOfRows(const TCgats& table) {
  std::vector<std::vector<double>> rows;
  // The first row speaks for all: without device values the answer is an empty list, not a list of
  // empty rows.
  if (table.GetCoordinates(0).empty()) return rows;
  for (int row = 0; row < table.GetNrSamples(); ++row) rows.push_back(GetDeviceOfRow(table, row));
  return rows;
}

// The getter chooses what is copied, so one loop serves for device values, Labs and spectra. As
// above, an empty first row means that the table has none.
std::vector<std::vector<double>> CopyRows(const TCgats& table,
                                          std::span<const double> (TCgats::*getter)(int row) const) {
  std::vector<std::vector<double>> rows;
  if ((table.*getter)(0).empty()) return rows;
  rows.reserve(table.GetNrSamples());
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto values = (table.*getter)(row);
    rows.emplace_back(values.begin(), values.end());
  }
  return rows;
}

// Keeps a row by the highest amount among the columns that aren't listed. Amounts of 0, 40, 0 and
// 20 pass for columns 1 and 3, but not for 1 alone, where 20 is left over. Paper passes for any
// choice.
std::vector<int> FindRowsOfInks(const TCgats& table, const std::vector<int>& columns) {
  constexpr double kLeastInk = 0.001;  // percent
  std::vector<int> rows;
  for (int row = 0; row < table.GetNrSamples(); ++row) {
    const auto patch = table.GetCoordinates(row);
    double others = 0;
    for (int column = 0; column < std::ssize(patch); ++column)
      if (std::ranges::find(columns, column) == columns.end()) others = std::max(others, patch[column]);
    if (others < kLeastInk) rows.push_back(row);
  }
  return rows;
}

// The wavelengths are taken from the table, so the reflectance must be given over the same ones,
// whether it was measured or told by a model.
TReflectionSpectrum MakeSpectrum(TLibrary& library, const TCgats& table, std::span<const double> reflectance,
                                 std::span<const double> device) {
  const std::vector<double> wavelengths(table.GetWaveLengths().begin(), table.GetWaveLengths().end());
  return TReflectionSpectrum(TSpectrum(wavelengths, reflectance), *library.GetDefaultGeometry(), device);
}

// This and GetLabOfRow call each other, but never in a circle: it goes there only without a
// spectrum, and comes back only with one.
std::unique_ptr<TOneMeasurement> GetMeasurementOfRow(TLibrary& library, const TCgats& table, int row) {
  const auto spectrum = table.GetSpectrum(row);
  if (spectrum.empty()) return GetLabOfRow(library, table, row);
  return std::make_unique<TReflectionSpectrum>(
      MakeSpectrum(library, table, spectrum, GetDeviceOfRow(table, row)));
}

// A Lab in the table goes before one calculated from the spectrum. Null when the row has neither,
// so callers have to test for it.
std::unique_ptr<TOneMeasurement> GetLabOfRow(TLibrary& library, const TCgats& table, int row) {
  std::array<double, 3> lab;
  if (const auto given = table.GetLab(row); !given.empty())
    std::ranges::copy(given, lab.begin());
  else if (!table.GetSpectrum(row).empty())
    lab = GetLabOfMeasurement(library, *GetMeasurementOfRow(library, table, row));
  else
    return nullptr;
  return MakeLab(library, lab, GetDeviceOfRow(table, row));
}

TCgats WithLabs(TLibrary& library, TCgats table) {
  // Labs that are there aren't replaced, and without spectra there is nothing to calculate them
  // from. Past this line the measurements below come from spectra.
  if (table.ContainsLab() || !table.ContainsWaveLengths()) return table;
  // One flat list, three numbers for each row in the order of the table.
  std::vector<double> labs;
  for (int row = 0; row < table.GetNrSamples(); ++row)
    std::ranges::copy(GetLabOfMeasurement(library, *GetMeasurementOfRow(library, table, row)),
                      std::back_inserter(labs));
  table.SetLabs(std::move(labs));
  return table;
}

std::unique_ptr<TOneMeasurement> MakeLab(TLibrary& library, std::span<const double, 3> lab,
                                         std::span<const double> device) {
  const TIlluminant& illuminant = *library.GetDefaultIlluminant();
  const TObserver& observer = *library.GetDefaultObserver();
  std::array<double, 3> white;
  // The white belongs to the same illuminant and observer that the measurement is given below; the
  // three have to be changed together.
  library.GetWhiteXYZ(&illuminant, &observer, white);
  return std::make_unique<TLABMeasurement>(lab[0], lab[1], lab[2], white, *library.GetDefaultGeometry(),
                                           illuminant, observer, device);
}

std::array<double, 3> GetLabOfMeasurement(TLibrary& library, const TOneMeasurement& measurement) {
  std::array<double, 3> white, lab{};
  library.GetWhiteXYZ(nullptr, nullptr, white);
  // The same defaults as in MakeLab, so a Lab calculated here can be handed on to it without
  // conversion, as GetLabOfRow does.
  measurement.GetLAB(*library.GetDefaultIlluminant(), *library.GetDefaultObserver(), white, lab);
  return lab;
}
