#pragma once

#include <memory>
#include <vector>

class TCgats;
class TLibrary;
class TOneMeasurement;

// The device values of a row as processes take them, 1.0 for no ink; a table has percent of ink. Empty for a
// row that isn't there.
std::vector<double> GetDeviceOfRow(const TCgats& table, int row);

// What was measured there, with its device values: a spectrum if the table has spectra, else the Lab under
// the library's defaults. Null without either.
std::unique_ptr<TOneMeasurement> GetMeasurementOfRow(TLibrary& library, const TCgats& table, int row);
