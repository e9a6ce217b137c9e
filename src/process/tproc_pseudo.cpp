/*
 * Converts between XYZ and device values that are themselves XYZ, Lab or a spectrum, by direct
 * computation. The common base turns a list of channels into the inks of the header and scales
 * bytes to the ranges of those channels, while the classes on top of it choose the channels and
 * the light and do the conversions. XYZ passes through as it is, one Lab class works out its
 * colour space at each call, and the other makes it once on construction. Spectra are weighted by
 * a light and an observer and have no way back.
 */
#include "process/tproc_pseudo.h"

#include <algorithm>

#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"

namespace {

constexpr double kListedKelvin = 5000;

std::array<double, 3> WhiteOf(const TLibrary& library, const TIlluminant* illuminant,
                              const TObserver* observer) {
  std::array<double, 3> white;
  library.GetWhiteXYZ(illuminant, observer, white);
  return white;
}

constexpr ColourChannel kXYZ[] = {{"X", 0, 100}, {"Y", 0, 100}, {"Z", 0, 100}};
constexpr ColourChannel kLab[] = {{"L", 0, 110}, {"a", -127, 128}, {"b", -127, 128}};
// The ranges are a hundredth of those of kLab, as these device values are Lab divided by 100. The
// white has no range: low and high stay 0, and the byte conversions must stop before it, or they
// would divide by zero.
constexpr ColourChannel kLabAndWhite[] = {{"L", 0, 1.1}, {"a", -1.27, 1.28}, {"b", -1.27, 1.28},
                                          {"XRef"},      {"YRef"},           {"ZRef"}};

ProcHeader MakeHeader(std::string_view type) {
  ProcHeader header = MakeHeaderOfKind(type);
  header.name = header.fileName = type;
  return header;
}

}  // namespace

// ---- the common base ----

TProcYYYDXX::TProcYYYDXX(std::shared_ptr<TLibrary> library, ProcHeader header,
                         std::span<const ColourChannel> channels, const TIlluminant* illuminant)
    : TProc(std::move(library)), channels_(channels), light_(illuminant) {
  header.inks.clear();
  for (const ColourChannel& channel : channels) header.inks.push_back({channel.name, ""});
  header.kInk = -1;
  if (illuminant)
    header.illum = illuminant->GetName();
  else
    SetError(1);
  FillData(std::move(header));
}

int TProcYYYDXX::PaperWhiteToXYZ(const TIlluminant* illuminant, const TObserver* observer, ColorOut xyz) {
  GetLibrary()->GetWhiteXYZ(illuminant, observer, xyz);
  return 0;
}

void TProcYYYDXX::BytesToDevice(std::span<const std::uint8_t> bytes, int high, int low,
                                std::span<double> device) const {
  // The base works on shares of the full range, which are then stretched to that of each channel.
  // A share of 0.5 becomes 0.5 * 110 + 0 = 55 for L and 0.5 * 255 - 127 = 0.5 for a.
  TProc::BytesToDevice(bytes.first(3), high, low, device);
  for (std::size_t i = 0; i < 3; ++i)
    device[i] = device[i] * (channels_[i].high - channels_[i].low) + channels_[i].low;
}

void TProcYYYDXX::DeviceToBytes(std::span<const double> device, int high, int low,
                                std::span<std::uint8_t> bytes) const {
  std::array<double, 3> parts;
  // The inverse of BytesToDevice: an a of 0.5 gives (0.5 + 127) / 255 = 0.5. Values outside the
  // range of a channel are not clamped here and reach the base as shares below 0 or above 1.
  for (std::size_t i = 0; i < 3; ++i)
    parts[i] = (device[i] - channels_[i].low) / (channels_[i].high - channels_[i].low);
  TProc::DeviceToBytes(parts, high, low, bytes);
}

// ---- XYZ ----

TProcXYZDXX::TProcXYZDXX(std::shared_ptr<TLibrary> library, double kelvin)
    : TProcYYYDXX(library, MakeHeader("xyz"), kXYZ, library->GetIlluminant(kelvin)) {}

// The library is copied and not moved, because another argument of the same call still reaches
// through the pointer and the order of evaluation is open.
TProcXYZDXX::TProcXYZDXX(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProcYYYDXX(library, std::move(header), kXYZ, library->GetIlluminant(kListedKelvin)) {}

int TProcXYZDXX::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const {
  std::ranges::copy(device.first<3>(), xyz.begin());
  return 0;
}

int TProcXYZDXX::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar&) const {
  std::ranges::copy(xyz, device.begin());
  quality = 0;
  return 0;
}

// ---- Lab with its white ----

TProcLabDXX::TProcLabDXX(std::shared_ptr<TLibrary> library)
    : TProcYYYDXX(library, MakeHeader("lab_wp"), kLabAndWhite, library->GetIlluminant(0)) {}

TProcLabDXX::TProcLabDXX(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProcYYYDXX(library, std::move(header), kLabAndWhite, library->GetIlluminant(kListedKelvin)) {}

int TProcLabDXX::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  std::array<double, 6> values;
  // The white is scaled along with Lab: an L of 0.5 becomes 50, a white Y of 1 becomes 100.
  std::ranges::transform(device.first<6>(), values.begin(), [](double value) { return value * 100; });
  const auto lab = std::span(values).first<3>(), white = std::span(values).last<3>();
  // Only three exact zeros mean that no white is given. The library then writes its white into the
  // same array, where the colour space below reads it.
  if (std::ranges::all_of(white, [](double value) { return value == 0; }))
    GetLibrary()->GetWhiteXYZ(par.illuminant, par.observer, white);
  const TLabSpace space(white);
  if (space.GetError() != 0) return 1;
  space.LabToXYZ(lab, xyz);
  return 0;
}

int TProcLabDXX::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality,
                           const FromXYZPar& par) const {
  quality = 0;
  const TLabSpace space(WhiteOf(*GetLibrary(), par.illuminant, par.observer));
  if (space.GetError() != 0) return 1;
  const auto lab = device.first<3>();
  space.XYZToLab(xyz, lab);
  // Clamping comes before the division, while the values still have the usual scale of Lab; an L
  // of 50 then leaves as 0.5.
  TLabSpace::ClampLab(lab);
  for (double& value : lab) value /= 100;
  return 0;
}

// ---- Lab ----

TProcLabD50::TProcLabD50(std::shared_ptr<TLibrary> library, ProcHeader header, const TIlluminant* illuminant)
    : TProcYYYDXX(std::move(library), std::move(header), kLab, illuminant) {
  // The parameter has been moved from by now, hence GetLibrary(). Without an illuminant the space
  // stays empty, and both conversions return -1.
  if (illuminant) space_.emplace(WhiteOf(*GetLibrary(), illuminant, nullptr));
}

TProcLabD50::TProcLabD50(std::shared_ptr<TLibrary> library, double kelvin)
    : TProcLabD50(library, MakeHeader("lab"), library->GetIlluminant(kelvin)) {}

TProcLabD50::TProcLabD50(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProcLabD50(library, std::move(header), library->GetIlluminant(kListedKelvin)) {}

void TProcLabD50::Clear() {
  // From here on both conversions return -1, as nothing but the constructor makes the space.
  space_.reset();
  TProc::Clear();
}

int TProcLabD50::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar&) const {
  if (!space_) return -1;
  space_->LabToXYZ(device.first<3>(), xyz);
  return 0;
}

int TProcLabD50::DoFromXYZ(ColorIn xyz, std::span<double> device, double& quality, const FromXYZPar&) const {
  if (!space_) return -1;
  const auto lab = device.first<3>();
  space_->XYZToLab(xyz, lab);
  TLabSpace::ClampLab(lab);
  quality = 0;
  return 0;
}

// ---- spectra ----

TProcReflSpec::TProcReflSpec(std::shared_ptr<TLibrary> library, ProcHeader header)
    : TProc(std::move(library)) {
  // Whatever inks the header had give way to one nameless ink for each value of the spectrum.
  header.inks.assign(TSpectrum::kCount, {});
  header.kInk = -1;
  header.isSpectral = true;
  FillData(std::move(header));
}

int TProcReflSpec::DoToXYZ(std::span<const double> device, ColorOut xyz, const ToXYZPar& par) const {
  const TLibrary& library = *GetLibrary();
  // Null stands for the default light or observer of the library.
  const TIlluminant& illuminant = par.illuminant ? *par.illuminant : *library.GetDefaultIlluminant();
  const TObserver& observer = par.observer ? *par.observer : *library.GetDefaultObserver();
  TIlluminantAndObserver(illuminant, observer).GetXYZ(device.first<TSpectrum::kCount>(), xyz);
  return 0;
}
