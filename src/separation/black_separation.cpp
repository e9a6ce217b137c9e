/*
 * Separates colours into four inks by way of a converter that the constructor builds only for a
 * usable setup with the right number of channels. Without it the conversion and the gamut test
 * answer false, and there is no surface. A conversion turns the request's black into a wanted
 * amount with limits around it and passes these on with the Lab colour.
 */
#include "separation/black_separation.h"

#include <algorithm>

#include "separation/black_ink.h"
#include "separation/tsep2sep.h"

namespace {

// How much black the request asks for, and allows.
TSep2Sep::Black BlackOf(const TMap& options) {
  // A floor of 0.2, a value of 0.5 and a reach of 0.4 allow black from 0.2 to 0.9.
  const double floor = std::clamp(options.blackFloor, 0.0, 1.0);
  const double wanted = std::clamp(options.blackValue.value_or(1), floor, 1.0);
  const double reach = options.blackReach.value_or(1);
  return {wanted, std::max(floor, wanted - reach), std::min(1.0, wanted + reach)};
}

}  // namespace

TXYZ2DevS2SMethod::TXYZ2DevS2SMethod(TXYZ2DevSetup setup, int gridLevels) : TXYZ2DevMethod(std::move(setup)) {
  if (!IsUsable() || GetNrChannels() != InkGrid::kInks) return;
  const int black = GetBlackChannel() >= 0 ? GetBlackChannel() : FindDarkestInk(*this);
  converter_ = TSep2Sep::Make(*this, black, gridLevels);
}

TXYZ2DevS2SMethod::~TXYZ2DevS2SMethod() = default;

bool TXYZ2DevS2SMethod::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                                double& distance) const {
  constexpr double kReached = 0.1;
  std::ranges::fill(device, 1.0);
  distance = 0;
  if (!converter_) return false;
  if (IsWhite(xyz)) return true;
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  const auto rest = converter_->Convert(lab, BlackOf(options), options.backProjection, device);
  if (!rest) return false;
  // A rest up to 0.1 counts as reached; 3 comes back as -3.
  if (*rest > kReached) distance = -*rest;
  return true;
}

const LabSurface* TXYZ2DevS2SMethod::GetSurface() const {
  return converter_ ? &converter_->GetSurface() : nullptr;
}

bool TXYZ2DevS2SMethod::IsInGamut(const TMap&, ColorIn xyz) const {
  if (!converter_) return false;
  std::array<double, 3> lab;
  GetLabSpace().XYZToLab(xyz, lab);
  return converter_->IsInGamut(lab);
}
