#include "cgats/table_patch.h"

#include "library/tlibrary.h"
#include "platform/colour/tcgats.h"
#include "tqor/colour.h"

std::vector<double> GetDeviceOfRow(const TCgats& table, int row) {
  std::vector<double> device;
  for (const double percent : table.GetCoordinates(row)) device.push_back(1 - percent / 100);
  return device;
}

std::unique_ptr<TOneMeasurement> GetMeasurementOfRow(TLibrary& library, const TCgats& table, int row) {
  const std::vector<double> device = GetDeviceOfRow(table, row);
  const TMeasGeom& geometry = *library.GetDefaultGeometry();
  if (const auto spectrum = table.GetSpectrum(row); !spectrum.empty()) {
    const std::vector<double> wavelengths(table.GetWaveLengths().begin(), table.GetWaveLengths().end());
    return std::make_unique<TReflectionSpectrum>(TSpectrum(wavelengths, spectrum), geometry, device);
  }
  const auto lab = table.GetLab(row);
  if (lab.empty()) return nullptr;
  const TIlluminant& illuminant = *library.GetDefaultIlluminant();
  const TObserver& observer = *library.GetDefaultObserver();
  std::array<double, 3> white;
  library.GetWhiteXYZ(&illuminant, &observer, white);
  return std::make_unique<TLABMeasurement>(lab[0], lab[1], lab[2], white, geometry, illuminant, observer,
                                           device);
}
