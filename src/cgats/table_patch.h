#pragma once

#include <array>
#include <memory>
#include <span>
#include <vector>

#include "tqor/colour.h"

class TCgats;
class TLibrary;

// A table has percent of ink, processes take 1.0 for none.
inline double PercentToDevice(double percent) { return 1 - percent / 100; }

// The device values of a row; empty for one that isn't there.
std::vector<double> GetDeviceOfRow(const TCgats& table, int row);
// None for a table without device values.
std::vector<std::vector<double>> GetDeviceOfRows(const TCgats& table);

// What the table tells of each row: CopyRows(table, &TCgats::GetLab). None when it has no such values.
std::vector<std::vector<double>> CopyRows(const TCgats& table,
                                          std::span<const double> (TCgats::*getter)(int row) const);

// The rows that print no other ink than those of these columns.
std::vector<int> FindRowsOfInks(const TCgats& table, const std::vector<int>& columns);

// A reflectance over the wavelengths of the table.
TReflectionSpectrum MakeSpectrum(TLibrary& library, const TCgats& table, std::span<const double> reflectance,
                                 std::span<const double> device = {});

// What was measured there, with its device values: a spectrum if the table has spectra, else the Lab under
// the library's defaults. Null without either.
std::unique_ptr<TOneMeasurement> GetMeasurementOfRow(TLibrary& library, const TCgats& table, int row);
// The same as a Lab, also for a table with spectra alone.
std::unique_ptr<TOneMeasurement> GetLabOfRow(TLibrary& library, const TCgats& table, int row);

// The table, where spectra alone were measured with the Labs that they have.
TCgats WithLabs(TLibrary& library, TCgats table);

// Under the library's defaults.
std::unique_ptr<TOneMeasurement> MakeLab(TLibrary& library, std::span<const double, 3> lab,
                                         std::span<const double> device = {});
// The Lab of a measurement under the library's defaults.
std::array<double, 3> GetLabOfMeasurement(TLibrary& library, const TOneMeasurement& measurement);
