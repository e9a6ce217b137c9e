/*
 * Gives the XYZ of reflectances under one illuminant, and finds a spectrum for a wanted XYZ. The
 * search multiplies a start spectrum by e^y, which keeps all values positive, and improves y in
 * Newton steps. Many spectra have the same XYZ; Smooth makes each step choose the y with the least
 * roughness.
 */
#include "platform/colour/illuminantandobserver.h"

#include <Eigen/Dense>
#include <array>

#include "platform/colour/cie.h"
#include "platform/numeric/powers.h"

namespace {

constexpr int kCount = TSpectrum::kCount;
using Spectrum = Eigen::Vector<double, kCount>;
using Color = Eigen::Vector3d;

// A spectrum's roughness is y' S y for S = D'D + 0.01, D the differences of neighbours. Three diagonals of S
// hold numbers. Multiplies by its inverse.
void Smooth(Eigen::Matrix<double, kCount, 3>& spectra) {
  static const auto perPivot = [] {
    std::array<double, kCount> result;
    for (int i = 0; i < kCount; ++i) {
      // An end has one neighbour and an inner value two, each plus 0.01. Beside the diagonal S has
      // -1. The first results are 1 / 1.01 = 0.990 and 1 / (2.01 - 0.990) = 0.980.
      const double diagonal = i == 0 || i + 1 == kCount ? 1.01 : 2.01;
      result[i] = 1 / (diagonal - (i > 0 ? result[i - 1] : 0));
    }
    return result;
  }();
  // Elimination downwards, then substitution upwards; each row needs the finished one before it,
  // so neither loop can change direction.
  for (int i = 1; i < kCount; ++i) spectra.row(i) += perPivot[i - 1] * spectra.row(i - 1);
  spectra.row(kCount - 1) *= perPivot[kCount - 1];
  for (int i = kCount - 1; i-- > 0;) spectra.row(i) = perPivot[i] * (spectra.row(i) + spectra.row(i + 1));
}

}  // namespace

TIlluminantAndObserver::TIlluminantAndObserver(const TIlluminant& illuminant, const TObserver& observer)
    : weights_(&illuminant.GetData().GetWeights(observer)) {}

void TIlluminantAndObserver::GetXYZWhite(ColorOut xyz) const { weights_->GetWhite(xyz); }

void TIlluminantAndObserver::GetXYZ(std::span<const double, kCount> reflectance, ColorOut xyz) const {
  weights_->GetXYZ(reflectance, xyz);
}

double TIlluminantAndObserver::CalculateMatchingSpectrum(ColorIn target,
                                                         std::span<const double, kCount> start,
                                                         std::span<double, kCount> result) const {
  constexpr double kLeastReflectance = 1e-4, kExact = 1e-7;
  constexpr int kMostSteps = 60;

  const auto W =
      Eigen::Map<const Eigen::Matrix<double, 3, kCount, Eigen::RowMajor>>(weights_->ofXYZ[0].data());
  const Color wanted(target[0], target[1], target[2]);
  // The return type is spelled out because the product alone would be an expression that refers to
  // the local ratio.
  const auto spectrumOf = [](const Spectrum& base, const Spectrum& y) -> Spectrum {
    Spectrum ratio;
    Exponentials({y.data(), kCount}, {ratio.data(), kCount});
    return base.cwiseProduct(ratio);
  };

  // A value of 0 would stay 0 under any factor. The copy also lets result be the same memory as
  // start.
  Spectrum base = Eigen::Map<const Spectrum>(start.data()).cwiseMax(kLeastReflectance);
  // Starts with the wanted Y, so that y has mostly the shape left to change.
  if (wanted[1] > 0) base *= wanted[1] / W.row(1).dot(base);

  // Newton's method for W (base e^y) = wanted, each step to the smoothest y that solves it in first order.
  Spectrum y = Spectrum::Zero(), spectrum = base;
  Color miss = W * spectrum - wanted;
  for (int step = 0; step < kMostSteps && miss.norm() > kExact; ++step) {
    // The derivative of W (base e^y) by y.
    const Eigen::Matrix<double, 3, kCount> J = W * spectrum.asDiagonal();
    Eigen::Matrix<double, kCount, 3> GJ = J.transpose();
    Smooth(GJ);
    // Of all y with J y equal to the old J y - miss, this one has the least y' S y.
    const Spectrum goal = GJ * J.lazyProduct(GJ).inverse() * (J * y - miss);
    double share = 1;
    Spectrum next, nextSpectrum;
    Color nextMiss;
    // Halves the step until the miss shrinks, at most 20 times. The negated comparison makes a NaN
    // count as no improvement.
    do {
      next = y + share * (goal - y);
      nextSpectrum = spectrumOf(base, next);
      nextMiss = W * nextSpectrum - wanted;
      share /= 2;
    } while (!(nextMiss.norm() < miss.norm()) && share > 1e-6);
    // No step helps any more; y and the spectrum remain the best found so far.
    if (!(nextMiss.norm() < miss.norm())) break;
    y = next;
    spectrum = nextSpectrum;
    miss = nextMiss;
  }
  // Stored even if the target was not reached; the answer tells how far off it is.
  Eigen::Map<Spectrum>(result.data()) = spectrum;
  return miss.norm() <= kExact ? 0 : miss.norm();
}
