#include "separation/light_colours.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/colour/cones.h"
#include "separation/far_colours.h"

namespace {

using XYZ = Eigen::Map<const Eigen::Vector3d>;

Eigen::Array3d LightnessOf(const Eigen::Array3d& shares) {
  return 116 * shares.unaryExpr([](double share) { return std::cbrt(share); });
}

}  // namespace

LightColours::LightColours(const TXYZ2DevMethod& method, ColorIn light)
    : method_(method),
      toCones_((kToCones * XYZ(light.data())).cwiseInverse().asDiagonal() * kToCones),
      toXYZ_(toCones_.inverse()),
      board_(toCones_ * XYZ(method.GetWhite().data())),
      lightest_(board_) {
  std::vector<double> device(method.GetNrChannels(), 1.0);
  for (double& ink : device) {
    std::array<double, 3> xyz{};
    ink = 0;
    if (method.ToXYZ(device, xyz)) {
      const Eigen::Array3d solid = toCones_ * XYZ(xyz.data());
      // White ink on brown board is another board, and a vivid one on black isn't.
      if ((solid > board_).all()) board_ = solid;
      lightest_ = lightest_.max(solid);
    }
    ink = 1;
  }
}

std::optional<std::array<double, 3>> LightColours::OnBoard(ColorIn xyz) const {
  // The inks lie on the board alone when the colour is by so much lighter than all that is printed.
  constexpr double kWholly = 30;
  constexpr double kOfWhites = 0.1;  // whites of pages absorb no more of any light, beside a neutral one
  const Eigen::Array3d colour = toCones_ * XYZ(xyz.data());
  const double beyond = (LightnessOf(colour) - LightnessOf(lightest_)).maxCoeff() + kReachedDistance;
  if (!(beyond > 0)) return std::nullopt;

  const double weight = std::min(beyond / kWholly, 1.0), none = weight * kOfWhites;
  const double sheet = colour.maxCoeff();  // the darkest neutral one that the colour can be printed on
  const Eigen::Array3d absorbed = 1 - colour / (board_ + weight * (sheet - board_));
  const double most = absorbed.abs().maxCoeff(), kept = most > none ? (1 - none / most) / (1 - none) : 0;
  std::array<double, 3> onBoard;
  Eigen::Map<Eigen::Vector3d>(onBoard.data()) = toXYZ_ * (board_ * (1 - kept * absorbed)).matrix();
  return onBoard;
}

bool LightColours::Convert(const TMap& options, ColorIn xyz, std::span<double> device,
                           double& distance) const {
  const auto onBoard = options.intent == TQor::RenderingIntent::Absolute ? OnBoard(xyz) : std::nullopt;
  if (!onBoard) return method_.Convert(options, xyz, device, distance);
  if (!method_.Convert(options, *onBoard, device, distance)) return false;
  std::array<double, 3> asked, printed;
  method_.GetLabSpace().XYZToLab(xyz, asked);
  if (!method_.ToLab(device, printed)) return true;
  distance = -std::hypot(printed[0] - asked[0], printed[1] - asked[1], printed[2] - asked[2]);
  return true;
}
