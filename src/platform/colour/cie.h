#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "tqor/colour.h"

// The published CIE data, and what they make of spectra of 36 values.

// From 380 to 780 nm in steps of 5.
inline constexpr int kCieCount = 81, kCieFirst = 380, kCieStep = 5;
using CieTable = std::array<double, kCieCount>;

// The X, Y and Z of a reflectance as sums over its values, each value with its weight.
struct ObserverWeights {
  std::array<std::array<double, TSpectrum::kCount>, 3> ofXYZ{};

  void GetXYZ(std::span<const double, TSpectrum::kCount> reflectance, ColorOut xyz) const;
  // What 1 everywhere gives.
  void GetWhite(ColorOut xyz) const;
};

// In light of that power; the white has Y = 100. An unknown observer has only zeros.
ObserverWeights MakeWeights(const CieTable& power, const TObserver& observer);

// Linear between the ascending wavelengths, the end values beyond.
double InterpolateAt(double wavelength, std::span<const double> wavelengths, std::span<const double> values);

CieTable MakePower(std::span<const double> wavelengths, std::span<const double> values);
CieTable MakePower(const TSpectrum& power);

// An illuminant, with what is computed from its power.
struct IlluminantData {
  // A temperature of 0 is computed, too.
  IlluminantData(std::string_view name, const CieTable& power, double kelvin = 0);

  // False for darkness, and for a light that lacks the X, Y or Z of a white.
  bool IsUsable() const;
  // Lamps of the same colour and temperature light inks otherwise.
  bool IsDaylight() const;
  const ObserverWeights& GetWeights(const TObserver& observer) const;

  std::string name;
  CieTable power;
  double kelvin;
  TSpectrum spectrum;
  ObserverWeights weights2Degree, weights10Degree;
  double x, y;  // for the 2 degree observer
};

// D50, D55, D65, D75, A and F1 to F12, with names like "CIE Illuminant D50".
std::vector<IlluminantData> StandardIlluminants();

// Of illuminant D50 and the 2 degree observer, without any file.
std::array<double, 3> WhiteOfD50();
