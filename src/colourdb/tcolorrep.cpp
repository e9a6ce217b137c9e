/*
 * Makes colours from checked values and converts their values between processes. A conversion
 * copies the stored values, looks up both processes in the colour's library and turns the copy
 * into device values. Convert then goes through Lab or XYZ, and FromDevice brings the result back
 * to the numbers that people see. Processes are looked up by name at the time of asking, so an
 * answer depends on what the library holds then. Failure comes back as null, an empty optional or
 * false, and the colour itself stays as it was.
 */
#include "colourdb/tcolorrep.h"

#include <algorithm>
#include <cmath>

#include "library/rendering_intents.h"
#include "library/tlibrary.h"
#include "platform/colour/illuminantandobserver.h"
#include "platform/colour/labspace.h"
#include "platform/numeric/finite.h"
#include "platform/text/fold.h"
#include "process/tprocfac.h"

using TQor::RenderingIntent;

namespace {

// The white given for colours whose process is unknown, spectral or XYZ. It must hold at least as
// many entries as "spec" has channels, or cdbi_color_new returns null.
constexpr std::array kPaperWhite = {0.045, 0.029, 0.078, 0.313, 0.682, 0.928, 0.99,  0.98,  0.956,
                                    0.932, 0.91,  0.895, 0.885, 0.879, 0.878, 0.876, 0.879, 0.891,
                                    0.902, 0.913, 0.914, 0.915, 0.915, 0.918, 0.918, 0.917, 0.916,
                                    0.916, 0.917, 0.917, 0.918, 0.918, 0.917, 0.918, 0.917, 0.919};

bool IsType(const TProc& proc, std::string_view type) { return EqualsCi(proc.GetType(), type); }

// Whether values are colours themselves, and not amounts of ink.
bool HoldsColours(const TProc& proc) {
  return IsType(proc, "lab") || IsType(proc, "xyz") || IsType(proc, "spec");
}

std::shared_ptr<TProc> FindProc(const TLibrary& library, std::string_view name) {
  const auto processes = library.GetProcFac();
  return processes ? processes->MakeProc(name) : nullptr;
}

// The process may have been replaced by one with other inks.
bool Fits(const TCOLOR& colour, const TProc& proc) {
  // Conversions are sized by the process, so a stored count that differs from it has to be refused
  // before the values are read.
  return colour.GetStoredValues().size() == static_cast<std::size_t>(proc.GetNrInks());
}

// ---- what people see, and device values ----

struct Range {
  double white, full;  // whole numbers

  explicit Range(const TProc& proc)
      : white(std::trunc(proc.GetHeader().white)), full(std::trunc(proc.GetHeader().full)) {}
};

// Works in place and maps white to 1.0 and full to 0.0. With white 0 and full 200, a value of 50
// becomes (50 - 200) / (0 - 200) = 0.75. Equal ends would divide by zero, so they are refused
// before a value is changed.
bool ToDevice(const TProc& proc, std::span<double> values) {
  if (HoldsColours(proc)) return true;
  const Range range(proc);
  if (range.white == range.full) return false;
  for (double& value : values) value = (value - range.full) / (range.white - range.full);
  return true;
}

// Undoes ToDevice: with white 0 and full 200, 0.75 becomes 0.75 * -200 + 200 = 50.
void FromDevice(const TProc& proc, std::span<double> values) {
  if (HoldsColours(proc)) return;
  const Range range(proc);
  for (double& value : values) value = value * (range.white - range.full) + range.full;
}

// ---- from process to process ----

// The light under which the colours of both are known; null for the library's default.
const TIlluminant* GetCommonLight(const TProc& source, const TProc& destination) {
  // When both processes name a light, the source's wins; the destination's counts only when the
  // source names none.
  const std::string& own = source.GetHeader().illum;
  return source.GetLibrary()->GetIlluminant(own.empty() ? destination.GetHeader().illum : own);
}

// As a colour looks beside the white of one process, it looks beside that of the other. False without whites.
bool Move(ColorOut xyz, TProc& from, TProc& to, const TProc::ToXYZPar& par) {
  const auto getWhite = [&](TProc& proc, ColorOut white) {
    // 1.0 in each channel is bare white in device values, so both processes must be ones that are
    // scaled that way and do not hold colours themselves.
    return proc.ToXYZOneInit(std::vector(proc.GetNrInks(), 1.0), white, par) == 0;
  };
  std::array<double, 3> before, after;
  if (!getWhite(from, before) || !getWhite(to, after)) return false;
  TLabSpace::XYZToLabToXYZ(before, after, xyz);
  return true;
}

// XYZ are those of colours on the paper of this press, and screens show them beside their own white.
constexpr std::string_view kPressOfXYZ = "crom_offs";

std::optional<std::vector<double>> ConvertXYZ(TProc& source, std::span<const double> device,
                                              TProc& destination, const TProc::ToXYZPar& to,
                                              const TProc::FromXYZPar& from) {
  std::array<double, 3> colour;
  if (source.ToXYZOneInit(device, colour, to) != 0) return std::nullopt;
  // Whites are exchanged only between "mon" and "xyz". From a screen the colour moves from the
  // screen's white to the press's, and toward a screen the other way round.
  const bool fromScreen = IsType(source, "mon") && IsType(destination, "xyz"),
             toScreen = IsType(source, "xyz") && IsType(destination, "mon");
  if (fromScreen || toScreen) {
    // Without this process in the library the conversion fails, since an unmoved colour would be
    // relative to the wrong white.
    const auto press = FindProc(*source.GetLibrary(), kPressOfXYZ);
    if (!press || !Move(colour, fromScreen ? source : *press, fromScreen ? *press : destination, to))
      return std::nullopt;
  }
  std::vector<double> result(destination.GetNrInks());
  double quality;
  if (destination.FromXYZOneInit(colour, result, quality, from) != 0) return std::nullopt;
  return result;
}

// A paper is white by the relative intents: Lab goes from one to the other. XYZ are never relative.
std::optional<std::vector<double>> Convert(TProc& source, std::span<const double> device, TProc& destination,
                                           RenderingIntent intent) {
  const TIlluminant* const light = GetCommonLight(source, destination);
  const TMap map =
      destination.MakeConversionMap(intent, TQor::GamutMapping::OfProcess, TQor::BlackGeneration::None);
  const TProc::ToXYZPar to{.intent = intent, .illuminant = light};
  // Holds the address of map, so map must live until the conversion is done.
  const TProc::FromXYZPar from{.map = &map, .illuminant = light, .prefersProfileTable = true};
  if (intent == RenderingIntent::Absolute || IsType(source, "xyz") || IsType(destination, "xyz"))
    return ConvertXYZ(source, device, destination, to, from);
  std::vector<double> result(destination.GetNrInks());
  std::array<double, 3> colour;
  double quality;
  // Lab values already are the colour and are copied as they stand. The array holds three, so a
  // "lab" process must have three channels; more would be written past its end.
  if (IsType(source, "lab"))
    std::ranges::copy(device, colour.begin());
  else if (source.ToLab(device, colour, to) != 0)
    return std::nullopt;
  if (IsType(destination, "lab"))
    std::ranges::copy(colour, result.begin());
  else if (destination.FromLabMWP(colour, result, quality, from) != 0)
    return std::nullopt;
  return result;
}

}  // namespace

// ---- making colours ----

ColourHandle cdbi_color_new(std::shared_ptr<TLibrary> library, std::span<const double> values,
                            std::string_view process) {
  // Stays 0 for a colour without a process, which then gets no values. For a process with 4
  // channels, 6 values give a colour of the first 4, and 3 values give null.
  std::size_t count = 0;
  if (!process.empty()) {
    const auto processes = library->GetProcFac();
    count = processes ? processes->GetNrs(process) : 0;
    if (count == 0 || count > values.size()) return nullptr;
  }
  // What is no number comes back from no file.
  if (!AllFinite(values.first(count))) return nullptr;
  return std::make_shared<TCOLOR>(std::move(library), "", std::string(process),
                                  std::vector(values.begin(), values.begin() + count));
}

ColourHandle cdb_color_new_from_measurement(std::shared_ptr<TLibrary> library,
                                            const TOneMeasurement& measured) {
  if (const auto spectrum = measured.GetUniformSpectrum(); !spectrum.empty())
    return cdbi_color_new(std::move(library), spectrum, "spec");
  std::array<double, 3> white, lab;
  library->GetWhiteXYZ(nullptr, nullptr, white);
  if (measured.GetLAB(*library->GetDefaultIlluminant(), *library->GetDefaultObserver(), white, lab) != 0)
    return nullptr;
  return cdbi_color_new(std::move(library), lab, "lab");
}

ColourHandle cdb_color_new_spectral(const ColourHandle& colour) {
  // A spectral colour comes back as the same object, not a copy.
  if (!colour || cdb_color_is_spec(colour)) return colour;
  // Absolute keeps the tint of the paper in XYZ. The null light and observer must mean the same
  // defaults that the matching below names, or the spectrum would match another colour.
  const auto xyz = cdb_color_get_xyz(colour, nullptr, nullptr, RenderingIntent::Absolute);
  if (!xyz) return nullptr;
  const auto& library = colour->GetLibrary();
  std::array<double, TSpectrum::kCount> spectrum;
  spectrum.fill(1);
  TIlluminantAndObserver(*library->GetDefaultIlluminant(), *library->GetDefaultObserver())
      .CalculateMatchingSpectrum(*xyz, spectrum, spectrum);
  return cdbi_color_new(library, spectrum, "spec");
}

ColourHandle cdb_color_new_white(const ColourHandle& colour) {
  if (!colour) return nullptr;
  const auto& library = colour->GetLibrary();
  const auto proc = FindProc(*library, colour->GetProcess());
  if (!proc || IsType(*proc, "spec") || IsType(*proc, "xyz"))
    return cdbi_color_new(library, kPaperWhite, "spec");
  // Truncated as in Range, so that ToDevice turns the white of an ink into exactly 1.0.
  std::vector<double> white(proc->GetNrInks(), std::trunc(proc->GetHeader().white));
  // Only the first channel keeps the header's white: 100 gives 100, 0, 0.
  if (IsType(*proc, "lab") || IsType(*proc, "lab_wp")) std::fill(white.begin() + 1, white.end(), 0.0);
  return cdbi_color_new(library, white, colour->GetProcess());
}

// ---- asking for their values ----

bool cdb_color_is_spec(const ColourHandle& colour) {
  return colour && EqualsCi(colour->GetProcess(), "spec");
}

std::optional<std::vector<double>> cdb_color_get_values(const ColourHandle& colour, std::string_view process,
                                                        RenderingIntent intent) {
  if (!colour) return std::nullopt;
  const auto stored = colour->GetStoredValues();
  std::vector<double> values(stored.begin(), stored.end());
  // Comes before the lookup, so a colour can be read in its own process even when the library no
  // longer knows it. A colour without a process gives what it stores, whatever was asked for.
  if (colour->GetProcess().empty() || EqualsCi(process, colour->GetProcess())) return values;

  const auto source = FindProc(*colour->GetLibrary(), colour->GetProcess());
  const auto destination = FindProc(*colour->GetLibrary(), process);
  if (!source || !destination || IsType(*destination, "spec") || !Fits(*colour, *source) ||
      !ToDevice(*source, values))
    return std::nullopt;
  auto converted = Convert(*source, values, *destination, NormalizeRenderingIntent(intent));
  if (converted) FromDevice(*destination, *converted);
  return converted;
}

std::optional<std::vector<double>> cdb_color_get_values_scaled(const ColourHandle& colour,
                                                               std::string_view process) {
  auto values = cdb_color_get_values(colour, process);
  // Scaling looks the process up again, so the result is empty for an unknown process even where
  // the stored values were returned unconverted.
  if (!values || !cdb_color_scale_to_proc(colour->GetLibrary(), process, *values)) return std::nullopt;
  return values;
}

std::optional<std::array<double, 3>> cdb_color_get_xyz(const ColourHandle& colour,
                                                       const TIlluminant* illuminant,
                                                       const TObserver* observer, RenderingIntent intent) {
  if (!colour) return std::nullopt;
  const auto stored = colour->GetStoredValues();
  std::vector<double> values(stored.begin(), stored.end());
  const auto proc = FindProc(*colour->GetLibrary(), colour->GetProcess());
  // There is no shortcut for stored values here: even an XYZ colour goes through its process,
  // which must be known and have as many channels as there are values.
  if (!proc || !Fits(*colour, *proc) || !ToDevice(*proc, values)) return std::nullopt;
  std::array<double, 3> xyz;
  const TProc::ToXYZPar par{
      .intent = NormalizeRenderingIntent(intent), .illuminant = illuminant, .observer = observer};
  if (proc->ToXYZOneInit(values, xyz, par) != 0) return std::nullopt;
  return xyz;
}

std::unique_ptr<TOneMeasurement> cdb_color_to_measurement(const ColourHandle& colour,
                                                          std::span<const double> device) {
  const bool isSpectral = cdb_color_is_spec(colour);
  // A null colour gives no values here, so the function returns before the handle is used below.
  const auto values = cdb_color_get_values(colour, isSpectral ? "spec" : "lab");
  if (!values || values->empty()) return nullptr;
  const TLibrary& library = *colour->GetLibrary();
  const TMeasGeom& geometry = *library.GetDefaultGeometry();
  std::unique_ptr<TOneMeasurement> measured;
  if (isSpectral) {
    measured = std::make_unique<TReflectionSpectrum>(TSpectrum(*values), geometry, device);
  } else {
    std::array<double, 3> white;
    library.GetWhiteXYZ(nullptr, nullptr, white);
    const std::vector<double>& lab = *values;
    measured = std::make_unique<TLABMeasurement>(lab[0], lab[1], lab[2], white, geometry,
                                                 *library.GetDefaultIlluminant(),
                                                 *library.GetDefaultObserver(), device);
  }
  return measured->GetError() == 0 ? std::move(measured) : nullptr;
}

bool cdb_color_scale_to_proc(const std::shared_ptr<TLibrary>& library, std::string_view process,
                             std::span<double> values) {
  const auto proc = FindProc(*library, process);
  // At most as many values as the process has channels are scaled: of 6 values for 4 channels the
  // last 2 stay as they are, while 3 values are all scaled.
  return proc && ToDevice(*proc, values.first(std::min<std::size_t>(values.size(), proc->GetNrInks())));
}
