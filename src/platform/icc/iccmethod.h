#pragma once

#include <array>
#include <memory>
#include <span>

#include "platform/colour/labspace.h"

class ProfileTable;

struct TICCMethodContext {
  enum Direction { ToXYZ = 1, FromXYZ = 4 } direction;
  static constexpr int kAnyIntent = -1;
  int intent;  // 0 to 3 as in the ICC format, or that
};

// Converts single colours by a profile. Device values are 1.0 for no ink and 0.0 for solid, or Lab within 0
// to 1 with white at (1, 0.5, 0.5). XYZ are absolute, on the paper under D50, by every intent: the intent
// only chooses the table. The white of a display is D50.
//
// Any number of threads may use one method.
class TICCDeviceMethod {
 public:
  // 0, or -1 when a value, given or found, is no finite number. `extra` becomes 0 for a colour that the
  // profile prints, up to a Lab difference of 1, else its distance to what is printed instead, which need not
  // be the nearest; perceptual tables and those for saturation answer for the colorimetric one. Towards XYZ
  // it is always 0. Input and output may be the same array.
  int Convert(std::span<const double> in, std::span<double> out, double* extra = nullptr) const;

 private:
  friend class TICCDeviceProf;

  using Transform = std::shared_ptr<void>;
  static constexpr int kMaximumInks = 15;
  using Device = std::array<double, kMaximumInks>;
  // XYZ or Lab on the paper, as the profile's tables have it.
  using Color = std::array<double, 3>;

  // Takes an open profile of Little CMS.
  TICCDeviceMethod(void* profile, int inks, const std::array<double, 3>& paper);

  bool FindsColours() const { return table_ || fromDevice_; }
  bool ToXYZ(ColorOut color) const;  // false for colours without a finite XYZ
  void FromXYZ(ColorIn xyz, ColorOut color) const;
  void FromDevice(std::span<const double> device, ColorOut color) const;
  void ToDevice(const Transform& transform, const Color& color, std::span<double> device) const;
  // Of a colour for which `device` was found.
  double GamutDistance(const Color& color, std::span<const double> device) const;
  double Distance(const Color& a, const Color& b) const;

  int inks_;
  // What the profile counts: coverage, the reverse of device values, or brightness, or Lab.
  enum class Channels { Ink, Light, Lab } channels_ = Channels::Ink;
  bool connectsXYZ_;
  std::array<double, 3> paper_;
  // Factors between the XYZ of the format and those on the paper.
  std::array<double, 3> fromFormat_, toFormat_;
  // Towards XYZ only fromDevice_ is there. Backwards toDevice_ converts; the other two belong together and
  // tell the gamut, unless the profile has no data for them.
  Transform fromDevice_, toDevice_, toNearest_;
  std::shared_ptr<const ProfileTable> table_;  // in the place of fromDevice_, where it can be
};
