#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tqor/export.h"

// Spectra, illuminants, observers and measured colours.
//
// Device values are 1.0 for no ink and 0.0 for solid. XYZ runs from 0 to 100, the Y of the perfect reflector;
// reflectance from 0 to 1. Objects are complete when made, and every const member may run on many threads at
// once. GetError is 0 for a usable object; functions that answer an int answer 0 when done, else -1.

// One colour of three numbers. A double[3] or std::array<double, 3> converts by itself.
using ColorIn = std::span<const double, 3>;
using ColorOut = std::span<double, 3>;

namespace TQor {

// How far two Labs lie apart. The numbers stand in stored files.
enum class DifferenceFunction : std::int32_t {
  CIE1976 = 0,  // the plain distance
  CIE1994 = 1,
  CIE2000 = 2,
  CMC21 = 3,  // CMC with lightness weighed half as much as chroma, for acceptability
  CMC11 = 4,
  BFD = 5
};

}  // namespace TQor

// 36 values, from 380 to 730 nm in steps of 10.
class TQOR_EXPORT TSpectrum {
 public:
  static constexpr int kCount = 36, kFirst = 380, kLast = 730, kStep = 10;

  // The 36 values themselves.
  explicit TSpectrum(std::span<const double> values);
  // Values at any ascending wavelengths in nm: linear between them, the end values beyond.
  TSpectrum(std::span<const double> wavelengths, std::span<const double> values);

  // The 36 values as little-endian IEEE doubles, 288 bytes.
  static TSpectrum FromFileData(std::string_view bytes);
  std::string ToFileData() const;

  // Not 0 for a wrong count, wavelengths that don't rise, or a value that is not finite. All values are then
  // 0.
  int GetError() const { return error_; }

  std::span<const double, kCount> GetUniformSpectrum() const { return values_; }

  // Of a reflectance, behind the red, green and blue filter of ISO status I; at most 4. `channel` has the
  // highest density.
  struct Density {
    std::array<double, 3> value;
    int channel;
  };
  Density GetDensity() const;

  // The nine standards of ISO 5-3.
  static std::span<const char* const> GetDensityList();

 private:
  std::array<double, kCount> values_{};
  int error_ = 0;
};

// How a colour was measured. A label: no conversion depends on it.
class TQOR_EXPORT TMeasGeom {
 public:
  // 0 "Ill 45, Obs 0", 1 "Ill 0, Obs 45", 2 "Ill diffuse, Obs 8", 3 "Emission". Another name is kept, as an
  // error; another number has no name.
  explicit TMeasGeom(std::string_view name) : name_(name) {}
  explicit TMeasGeom(int number);

  int GetError() const { return GetGeometryNumber(name_) < 0; }
  const std::string& GetName() const { return name_; }
  static int GetGeometryNumber(std::string_view name);  // -1 for an unknown one

  bool operator==(const TMeasGeom&) const = default;

 private:
  std::string name_;
};

class TIlluminant;

// The CIE standard observers "2 degree" (1931) and "10 degree" (1964), in any letter case. Another name is an
// error and sees only XYZ 0.
class TQOR_EXPORT TObserver {
 public:
  explicit TObserver(std::string_view name);

  int GetError() const { return number_ < 0; }
  const std::string& GetName() const { return name_; }

  // Of a reflectance in light of equal energy.
  void GetXYZ(const TSpectrum& reflectance, ColorOut xyz) const;
  // The white of the illuminant, with Y = 100.
  void GetXYZ(const TIlluminant& illuminant, ColorOut xyz) const;

  // 0 and 1 in the order above, -1 for an unknown one.
  int GetNumber() const { return number_; }

  bool operator==(const TObserver&) const = default;

 private:
  std::string name_;
  int number_;
};

struct IlluminantData;

// Illuminants come from the illuminant factory of a library. There is one object for each name and values in
// the process, which is never freed: pointers may be compared, and stay good when the library is unloaded.
class TQOR_EXPORT TIlluminant {
 public:
  explicit TIlluminant(std::unique_ptr<const IlluminantData> data);
  ~TIlluminant();
  TIlluminant(const TIlluminant&) = delete;
  TIlluminant& operator=(const TIlluminant&) = delete;

  const std::string& GetName() const;  // "CIE Illuminant D50"

  // In kelvin; exactly 5000 for D50. 0 for a light far from every black body.
  double GetColorTemperature() const;
  // Chromaticity for the 2 degree observer. Answers 0.
  int GetChromaticityAndTemperature(double& x, double& y, double& kelvin) const;

  const TSpectrum* GetSpectrum() const;  // never null

  // For the engine itself.
  const IlluminantData& GetData() const { return *data_; }

 private:
  std::unique_ptr<const IlluminantData> data_;
};

// A measured colour, with the device values it was printed with.
class TQOR_EXPORT TOneMeasurement {
 public:
  virtual ~TOneMeasurement() = default;
  virtual std::unique_ptr<TOneMeasurement> Copy() const = 0;

  int GetError() const { return error_; }
  const TMeasGeom& GetGeometry() const { return geometry_; }
  std::span<const double> GetCoord() const { return device_; }
  void SetCoord(std::span<const double> device) { device_.assign(device.begin(), device.end()); }

  virtual int GetXYZ(const TIlluminant& illuminant, const TObserver& observer, ColorOut xyz) const = 0;
  // On any white.
  int GetLAB(const TIlluminant& illuminant, const TObserver& observer, ColorIn white, ColorOut lab) const;

  // As in TSpectrum; empty for a measurement without a spectrum.
  virtual std::span<const double> GetUniformSpectrum() const { return {}; }

 protected:
  TOneMeasurement(int error, const TMeasGeom& geometry, std::span<const double> device)
      : error_(error), geometry_(geometry), device_(device.begin(), device.end()) {}
  TOneMeasurement(const TOneMeasurement&) = default;
  TOneMeasurement& operator=(const TOneMeasurement&) = default;

 private:
  int error_;
  TMeasGeom geometry_;
  std::vector<double> device_;
};

class TQOR_EXPORT TReflectionSpectrum : public TOneMeasurement {
 public:
  TReflectionSpectrum(const TSpectrum& reflectance, const TMeasGeom& geometry,
                      std::span<const double> device = {});

  std::unique_ptr<TOneMeasurement> Copy() const override;
  int GetXYZ(const TIlluminant& illuminant, const TObserver& observer, ColorOut xyz) const override;
  std::span<const double> GetUniformSpectrum() const override { return reflectance_.GetUniformSpectrum(); }

 private:
  TSpectrum reflectance_;
};

// A light source. Its XYZ has Y = 100 whatever the illuminant.
class TQOR_EXPORT TEmissionSpectrum : public TOneMeasurement {
 public:
  TEmissionSpectrum(const TSpectrum& power, const TMeasGeom& geometry);

  std::unique_ptr<TOneMeasurement> Copy() const override;
  int GetXYZ(const TIlluminant& illuminant, const TObserver& observer, ColorOut xyz) const override;
  std::span<const double> GetUniformSpectrum() const override { return power_.GetUniformSpectrum(); }

 private:
  TSpectrum power_;
};

// Under the illuminant and observer it was made with, the XYZ given, to the last bit. Under others it is
// adapted from white to white, by the Bradford matrix.
class TQOR_EXPORT TXYZMeasurement : public TOneMeasurement {
 public:
  TXYZMeasurement(double X, double Y, double Z, const TMeasGeom& geometry, const TIlluminant& illuminant,
                  const TObserver& observer, std::span<const double> device = {});

  std::unique_ptr<TOneMeasurement> Copy() const override;
  int GetXYZ(const TIlluminant& illuminant, const TObserver& observer, ColorOut xyz) const override;

 protected:
  TXYZMeasurement(const std::array<double, 3>& xyz, const TMeasGeom& geometry, const TIlluminant& illuminant,
                  const TObserver& observer, std::span<const double> device);

 private:
  std::array<double, 3> xyz_;
  const TIlluminant* illuminant_;
  TObserver observer_;
};

// Takes a Lab on the given white.
class TQOR_EXPORT TLABMeasurement : public TXYZMeasurement {
 public:
  TLABMeasurement(double L, double a, double b, ColorIn white, const TMeasGeom& geometry,
                  const TIlluminant& illuminant, const TObserver& observer,
                  std::span<const double> device = {});

  std::unique_ptr<TOneMeasurement> Copy() const override;
};

// Names for people to choose from; what they choose is passed on by number.
TQOR_EXPORT const char* const* TQor_GetColorSpaceList();
TQOR_EXPORT int TQor_GetColorSpaceListSize();
// For the colour space of that number: for the first one, Lab, in the order of TQor::DifferenceFunction.
TQOR_EXPORT const char* const* TQor_GetDifferenceFunctionList(int colorSpace);
TQOR_EXPORT int TQor_GetDifferenceFunctionListSize(int colorSpace);
// The count may be null.
TQOR_EXPORT const char* const* TQor_GetDensityFunctionList(int* count);
