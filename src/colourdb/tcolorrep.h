#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "library/tqorobj.h"
#include "platform/text/words.h"
#include "tqor/colour.h"
#include "tqor/rendering.h"

// One colour: its values in the process in which it was entered or measured, and on request in any other.
// Values are those that people see for the process, such as 0 to 200 for an ink, or Lab, XYZ or the 36 of a
// spectrum.
//
// A colour never changes, so any number of threads may read it.
class TCOLOR : public TQorObj {
 public:
  static constexpr std::size_t kLongestName = 255;  // longer ones are cut

  // As many values as the process has channels. Without a process there are none.
  TCOLOR(std::shared_ptr<TLibrary> library, std::string_view name, std::string process,
         std::vector<double> values)
      : TQorObj(std::move(library)),
        name_(CutText(name, kLongestName)),
        process_(std::move(process)),
        values_(std::move(values)) {}

  const std::string& GetName() const { return name_; }
  const std::string& GetProcess() const { return process_; }
  std::span<const double> GetStoredValues() const { return values_; }

 private:
  const std::string name_, process_;
  const std::vector<double> values_;
};

using ColourHandle = std::shared_ptr<TCOLOR>;

// Takes as many values as the process has channels. Empty when the library does not know the process, or
// there are fewer, or one of them is no number.
ColourHandle cdbi_color_new(std::shared_ptr<TLibrary> library, std::span<const double> values,
                            std::string_view process);
// Its spectrum when it has one, else its Lab.
ColourHandle cdb_color_new_from_measurement(std::shared_ptr<TLibrary> library,
                                            const TOneMeasurement& measured);
// Of the same colour under the library's defaults; a spectral colour is its own. Empty when it cannot be
// converted.
ColourHandle cdb_color_new_spectral(const ColourHandle& colour);
// The white of its process: the bare paper.
ColourHandle cdb_color_new_white(const ColourHandle& colour);

// Nothing when the colour cannot be converted; no colour converts to "spec" but a spectral one.
std::optional<std::vector<double>> cdb_color_get_values(
    const ColourHandle& colour, std::string_view process,
    TQor::RenderingIntent intent = TQor::RenderingIntent::Relative);
// The same as device values: 1.0 for no ink and 0.0 for solid. Lab, XYZ and spectra stay.
std::optional<std::vector<double>> cdb_color_get_values_scaled(const ColourHandle& colour,
                                                               std::string_view process);
std::optional<std::array<double, 3>> cdb_color_get_xyz(const ColourHandle& colour,
                                                       const TIlluminant* illuminant,
                                                       const TObserver* observer,
                                                       TQor::RenderingIntent intent);
// Null when it cannot be converted. The device values go with the measurement.
std::unique_ptr<TOneMeasurement> cdb_color_to_measurement(const ColourHandle& colour,
                                                          std::span<const double> device);
bool cdb_color_is_spec(const ColourHandle& colour);

// From the values that people see to device values. False for an unknown process.
bool cdb_color_scale_to_proc(const std::shared_ptr<TLibrary>& library, std::string_view process,
                             std::span<double> values);

// The stored form, which holds any bytes. For a hash the name is left out and values are rounded. Nothing
// without values. The library need not know the process.
enum class ColourForm { stored, hash };
std::optional<std::string> cdb_color_write(const ColourHandle& colour, ColourForm form);
// Takes the colour from the start of the text, which then begins behind it.
ColourHandle cdbi_color_new5(std::shared_ptr<TLibrary> library, std::string_view& text);
