#pragma once

#include "separation/txyz2devmethod.h"
#include "support/press.h"

// What a separation is told of the synthetic press.
inline TXYZ2DevSetup SetupOf(const Press& press, int blackChannel) {
  const int inks = static_cast<int>(press.InkCount());
  return {.channels = inks,
          .blackChannel = blackChannel,
          .toXYZ = [press, inks](std::span<const double> device, std::span<double> xyz) {
            for (std::size_t i = 0; i < xyz.size() / 3; ++i)
              std::ranges::copy(press.XYZ(device.subspan(i * inks, inks)), &xyz[3 * i]);
            return 0;
          }};
}
