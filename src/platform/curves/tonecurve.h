#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

// Percent in, percent out, both 0 to 100; an input beyond an end counts as that end. Never falls. Immutable
// and cheap to copy; any number of threads may call it. Empty: there is no curve.
using ToneCurve = std::function<double(double)>;

// What a dot-gain or reference curve says. As constructed it is the identity.
struct DotGainData {
  std::string annotation = {};
  // A calibration name such as "<D50>0.0200000|0.9800000": the curve is that one, and all below is unused.
  std::string calibration = {};
  // The reference curve aimed at, without ".dgc"; empty: none.
  std::string desiredCurve = {};

  // {input, output}, in any order; inputs may repeat. Numbers of type 0 are percent, of type 1 densities
  // above paper.
  std::vector<std::array<double, 2>> pairs = {};
  int leftMeasuredType = 0;   // of the inputs
  int rightMeasuredType = 0;  // of the outputs
  double maxDensity = 1.5;    // density of the solid above paper, > 0

  int keep0 = 1;          // input 0 gives 0, whatever was measured
  double keep0Range = 0;  // with keep0: every input up to this one gives 0
  int keep100 = 1;        // input 100 gives 100
  double minValue = 0;    // limits of all other outputs
  double maxValue = 100;
  double smoothingFactor = 0;  // reach of the smoothing in percent of input; 0: off
  int optimize = 0;            // 1: a rounded course between the points, 0: straight lines

  int bumpLeft = 0;                // 1: the highlights follow a course of their own ...
  double leftBumpRange = 10;       // ... up to this input ...
  double leftDerivativeValue = 1;  // ... and start with this slope, >= 0

  bool operator==(const DotGainData&) const = default;
};

inline constexpr int kNoCalibrationName = -200;
// A text such as "Press <E45>0.02|0.97" names a whole curve from its first '<' on. Gives the name in its full
// form. 0, kNoCalibrationName, or the code of a curve that cannot be: its letter, number or another value is
// out of range.
int ParseCalibrationName(std::string_view text, std::string& calibration);
// Whether the text tells all of a curve, which then needs no file; also of one that cannot be.
bool IsCalibrationName(std::string_view text);

// Empty only when `calibration` is given and cannot be built.
ToneCurve MakeToneCurve(const DotGainData& data);

// The curve backwards: the smallest input whose output reaches `output`, 100 when none does. Solid stays
// solid, also where a tint reaches it.
double InverseOf(const ToneCurve& curve, double output);

// What a curve makes of each byte of an image. Parts of a level are dropped. The identity, and an empty
// curve, change none.
using ByteTable = std::array<std::uint8_t, 256>;
ByteTable MakeByteTable(const ToneCurve& curve);

// The input that entry i of a table of n belongs to, from 0 to 100.
double InputOf(std::size_t i, std::size_t n);

// Percent of area that prints with this density above paper, and back; `solid` is the density of 100 percent.
double PercentFromDensity(double density, double solid);
double DensityFromPercent(double percent, double solid);
