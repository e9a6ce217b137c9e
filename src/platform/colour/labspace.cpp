/*
 * Converts colours between XYZ, Lab, LHC and xyY, and measures how far two of them are apart.
 * Between XYZ and Lab, Compress and Expand work on shares of the white. Differences stay squares
 * until CalcDeltaE takes the root; CIE 1994 and BFD are computed here, CIE 2000 and CMC by Little
 * CMS. TColorSpace picks a space by number and builds on TLabSpace. The constructors check
 * nothing: GetError tells whether the white and the number can be used.
 */
#include "platform/colour/labspace.h"

#include <lcms2.h>

#include <Eigen/Dense>
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "platform/colour/cones.h"

namespace {

// Where the cube root of the Lab formulas turns into a straight line, and the slope of that.
constexpr double kEpsilon = 216.0 / 24389, kKappa = 24389.0 / 27;

// Of what is above 0. std::cbrt takes several times as long, which adds up in searches for inks.
double CubeRoot(double value) {
  constexpr std::uint64_t kBias = 0x2A9F7893782DA1CE;  // the result is within a thirtieth then,
  constexpr int kSteps = 2;                            // and within 1e-14 after so many steps of Halley's
  constexpr double kHuge = 1e200;                      // products would overflow
  if (!(value < kHuge)) return std::cbrt(value);
  // A third of the bits is about a third of the exponent, and the bias puts back what the division
  // took from the exponent's offset. Each step then roughly cubes the relative error: 1/30 becomes
  // 2.5e-5, and that 1e-14.
  double root = std::bit_cast<double>(std::bit_cast<std::uint64_t>(value) / 3 + kBias);
  for (int step = 0; step < kSteps; ++step) {
    const double cube = root * root * root;
    root -= root * (cube - value) / (2 * cube + value);
  }
  return root;
}

// Both branches meet at kEpsilon: its cube root is 6/29, and the line gives (8 + 16) / 116, the
// same. Shares of 0 and less take the line, so CubeRoot never gets them.
double Compress(double share) { return share > kEpsilon ? CubeRoot(share) : (kKappa * share + 16) / 116; }

// Undoes Compress: the cube passes kEpsilon just where compressed passes 6/29. For L = 50, 66 /
// 116 = 0.569 gives a share of 0.184.
double Expand(double compressed) {
  const double cube = compressed * compressed * compressed;
  return cube > kEpsilon ? cube : (116 * compressed - 16) / kKappa;
}

// With the weights for graphic arts; those of Little CMS are for textiles.
double SquareCIE1994(ColorIn reference, ColorIn sample) {
  const double chroma = std::hypot(reference[1], reference[2]);
  const double dL = reference[0] - sample[0], da = reference[1] - sample[1], db = reference[2] - sample[2];
  const double dC = chroma - std::hypot(sample[1], sample[2]);
  const double squareOfHue = std::max(da * da + db * db - dC * dC, 0.0);
  // Only the reference sets the weights, so swapping the colours can change the result. At a
  // chroma of 40 they are 2.8 and 1.6.
  const double weightC = 1 + 0.045 * chroma, weightH = 1 + 0.015 * chroma;
  return dL * dL + dC * dC / (weightC * weightC) + squareOfHue / (weightH * weightH);
}

// Luo and Rigg's. That of Little CMS takes the mean of 1 and 359 degrees for 180, and hues for differing in
// one direction only.
double SquareBFD(ColorIn a, ColorIn b) {
  const auto lightness = [](double L) { return 54.6 * std::log10(100 * Expand((L + 16) / 116) + 1.5); };
  const double chromaA = std::hypot(a[1], a[2]), chromaB = std::hypot(b[1], b[2]);
  const double dL = lightness(b[0]) - lightness(a[0]), dC = chromaB - chromaA;
  const double da = b[1] - a[1], db = b[2] - a[2];
  // Above 0 when the hue grows from a to b. The sign of dH matters only in the last term, where it
  // meets that of dC.
  const double turn = a[1] * b[2] - a[2] * b[1];
  const double dH = std::copysign(std::sqrt(std::max(da * da + db * db - dC * dC, 0.0)), turn);

  const double chroma = (chromaA + chromaB) / 2;
  // The direction of the sum of both hues as unit vectors, multiplied by both chromas to avoid a
  // division: for 1 and 359 degrees the parts along b cancel, which gives 0. With a grey the angle
  // means nothing, but dH is then 0 but for rounding.
  const double hue = std::atan2(a[2] * chromaB + b[2] * chromaA, a[1] * chromaB + b[1] * chromaA);
  const auto wave = [hue](int count, double degrees) {
    return std::cos(count * hue + degrees * std::numbers::pi / 180);
  };
  // Goes from 0 for greys towards 1, so that weightH moves from weightC to weightC * T.
  const double G = std::sqrt(std::pow(chroma, 4) / (std::pow(chroma, 4) + 14000));
  const double T = 0.627 + 0.055 * wave(1, -254) - 0.040 * wave(2, -136) + 0.070 * wave(3, -31) +
                   0.049 * wave(4, 114) - 0.015 * wave(5, -103);
  const double weightC = 0.035 * chroma / (1 + 0.00365 * chroma) + 0.521;
  const double weightH = weightC * (G * T + 1 - G);
  // Grows with chroma and tilts the ellipse of equal differences: C and H of one sign count
  // differently from C and H of opposite signs.
  const double tilt = std::sqrt(std::pow(chroma, 6) / (std::pow(chroma, 6) + 7e7)) *
                      (-0.260 * wave(1, -308) - 0.379 * wave(2, -160) - 0.636 * wave(3, 254) +
                       0.226 * wave(4, 140) - 0.194 * wave(5, 280));
  const double C = dC / weightC, H = dH / weightH;
  return dL * dL + C * C + H * H + tilt * C * H;
}

constexpr std::array kColorSpaces{"CIELAB", "CIE LHC", "XYZ", "xyY"};
enum ColorSpaceNumber { kLab, kLHC, kXYZ, kxyY };

constexpr std::array kDifferences{"CIE 1976", "CIE 1994", "CIE 2000", "CMC 2:1", "CMC 1:1", "BFD"};
constexpr std::array kPlainDifference{"Euclidean"};

}  // namespace

TLabSpace::TLabSpace(ColorIn white) { std::ranges::copy(white, white_.begin()); }

int TLabSpace::GetError() const {
  return !std::ranges::all_of(white_, [](double value) { return value > 0 && std::isfinite(value); });
}

void TLabSpace::XYZToLab(std::span<const double> xyz, std::span<double> lab) const {
  // A rest of fewer than three values is left alone. Each colour is read in full before it is
  // written, so that one array can serve for both.
  for (std::size_t i = 0; i + 2 < xyz.size(); i += 3) {
    const double x = Compress(xyz[i] / white_[0]);
    const double y = Compress(xyz[i + 1] / white_[1]);
    const double z = Compress(xyz[i + 2] / white_[2]);
    lab[i] = 116 * y - 16;
    lab[i + 1] = 500 * (x - y);
    lab[i + 2] = 200 * (y - z);
  }
}

void TLabSpace::LabToXYZ(std::span<const double> lab, std::span<double> xyz) const {
  for (std::size_t i = 0; i + 2 < lab.size(); i += 3) {
    const double y = (lab[i] + 16) / 116;
    const double x = y + lab[i + 1] / 500;
    const double z = y - lab[i + 2] / 200;
    xyz[i] = Expand(x) * white_[0];
    xyz[i + 1] = Expand(y) * white_[1];
    xyz[i + 2] = Expand(z) * white_[2];
  }
}

void TLabSpace::XYZToLHC(ColorIn xyz, ColorOut lhc) const {
  XYZToLab(xyz, lhc);
  LabToLHC(lhc, lhc);
}

void TLabSpace::LHCToXYZ(ColorIn lhc, ColorOut xyz) const {
  LHCToLab(lhc, xyz);
  LabToXYZ(xyz, xyz);
}

void TLabSpace::LabToLHC(ColorIn lab, ColorOut lhc) {
  constexpr double kTurn = 2 * std::numbers::pi;
  // Chroma and angle are taken before the first write, as XYZToLHC passes one array for lab and
  // lhc.
  const double chroma = std::hypot(lab[1], lab[2]);
  const double angle = std::atan2(lab[2], lab[1]);
  lhc[0] = lab[0];
  lhc[1] = angle < 0 ? angle + kTurn : angle;
  lhc[2] = chroma;
}

void TLabSpace::LHCToLab(ColorIn lhc, ColorOut lab) {
  const double hue = lhc[1], chroma = lhc[2];
  lab[0] = lhc[0];
  lab[1] = chroma * std::cos(hue);
  lab[2] = chroma * std::sin(hue);
}

void TLabSpace::ClampLab(std::span<double> lab) {
  for (std::size_t i = 0; i + 2 < lab.size(); i += 3) {
    lab[i] = std::max(lab[i], 0.0);
    // Shares of the white from 0 to 1 compress to 16/116 up to 1, so their a and b stay within
    // these limits.
    lab[i + 1] = std::clamp(lab[i + 1], -500.0, 500.0);
    lab[i + 2] = std::clamp(lab[i + 2], -200.0, 200.0);
  }
}

void TLabSpace::LabToLab(ColorIn from, ColorIn to, std::span<const double> lab, std::span<double> out) {
  TLabSpace(from).LabToXYZ(lab, out);
  TLabSpace(to).XYZToLab(out, out);
}

void TLabSpace::XYZToLabToXYZ(ColorIn from, ColorIn to, ColorOut xyz) {
  // Lab only knows the XYZ as shares of the white.
  for (int i = 0; i < 3; ++i) xyz[i] *= to[i] / from[i];
}

double TLabSpace::CalcDeltaE(ColorIn xyz1, ColorIn xyz2, TQor::DifferenceFunction function) const {
  std::array<double, 3> lab1, lab2;
  XYZToLab(xyz1, lab1);
  XYZToLab(xyz2, lab2);
  return std::sqrt(CalcSquareDeltaEConvertedStatic(lab1, lab2, function));
}

double TLabSpace::CalcSCTV(ColorIn tint, ColorIn paper, ColorIn solid) {
  const auto distance = [paper](ColorIn lab) {
    const double dL = lab[0] - paper[0], da = lab[1] - paper[1], db = lab[2] - paper[2];
    // Back from Lab to the compressed X, Y and Z, times 116: 0.232 is 116 / 500 and 0.58 is 116 /
    // 200. A grey tint of L 65 between a grey paper of 95 and a grey solid of 35 gives 0.5.
    return std::hypot(dL + 0.232 * da, dL, dL - 0.58 * db);
  };
  const double whole = distance(solid);
  return whole > 0 ? distance(tint) / whole : 0;
}

double TLabSpace::SquareDifference(ColorIn a, ColorIn b, TQor::DifferenceFunction function) {
  if (function == TQor::DifferenceFunction::CIE1994) return SquareCIE1994(a, b);
  if (function == TQor::DifferenceFunction::BFD) return SquareBFD(a, b);
  const cmsCIELab first{a[0], a[1], a[2]}, second{b[0], b[1], b[2]};
  const auto difference = [&] {
    switch (function) {
      case TQor::DifferenceFunction::CIE2000:
        return cmsCIE2000DeltaE(&first, &second, 1, 1, 1);
      case TQor::DifferenceFunction::CMC21:
        return cmsCMCdeltaE(&first, &second, 2, 1);
      case TQor::DifferenceFunction::CMC11:
        return cmsCMCdeltaE(&first, &second, 1, 1);
      default:
        return cmsDeltaE(&first, &second);
    }
  }();
  return difference * difference;
}

std::array<double, 9> BradfordMatrix(ColorIn from, ColorIn to) {
  using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
  using White = Eigen::Map<const Eigen::Array3d>;
  const Eigen::Array3d before = kToCones * White(from.data()).matrix(),
                       after = kToCones * White(to.data()).matrix();

  std::array<double, 9> result;
  // From right to left: XYZ to cones, each cone scaled by the ratio of the whites, and back. The
  // white "from" thus becomes the white "to"; no cone response of "from" may be 0.
  Eigen::Map<Matrix>(result.data()) = kToCones.inverse() * (after / before).matrix().asDiagonal() * kToCones;
  return result;
}

TColorSpace::TColorSpace(ColorIn white, int number) : lab_(white), number_(number) {}

int TColorSpace::GetError() const {
  return lab_.GetError() || number_ < 0 || number_ >= static_cast<int>(kColorSpaces.size());
}

void TColorSpace::FromXYZ(ColorIn xyz, ColorOut values) const {
  if (number_ == kLab) return lab_.XYZToLab(xyz, values);
  if (number_ == kLHC) return lab_.XYZToLHC(xyz, values);
  // Copies, as CalcSquareDeltaE passes one array for both. For black, x and y become 0 instead of
  // 0 / 0.
  const double X = xyz[0], Y = xyz[1], Z = xyz[2], sum = X + Y + Z;
  if (number_ == kxyY) {
    values[0] = sum > 0 ? X / sum : 0;
    values[1] = sum > 0 ? Y / sum : 0;
    values[2] = Y;
  } else {
    std::ranges::copy(std::array{X, Y, Z}, values.begin());
  }
}

double TColorSpace::CalcSquareDeltaE(ColorIn labA, ColorIn labB, TQor::DifferenceFunction function) const {
  if (number_ == kLab) return TLabSpace::CalcSquareDeltaEConvertedStatic(labA, labB, function);
  std::array<double, 3> a{labA[0], labA[1], labA[2]}, b{labB[0], labB[1], labB[2]};
  // LHC are polar coordinates: its distance is that in Lab.
  if (number_ != kLHC) {
    for (auto* lab : {&a, &b}) {
      lab_.LabToXYZ(*lab, *lab);
      FromXYZ(*lab, *lab);
    }
  }
  // The function is ignored here. In XYZ the result depends on the scale of the white: one of 100
  // instead of 1 makes the square 10,000 times as large.
  return TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE1976);
}

std::span<const char* const> TColorSpace::GetColorSpaceList() { return kColorSpaces; }

std::span<const char* const> TColorSpace::GetDifferenceFunctionList(int colorSpace) {
  if (colorSpace == kLab) return kDifferences;
  return kPlainDifference;
}
