#include "colourdb/sfm_mon.h"

#include <gmock/gmock.h>

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pointwise;

TEST(WideGamutMonitor, ConvertsBothWays) {
  const SFM_MON& monitor = GetWideGamutMonitor();
  struct {
    std::array<double, 3> device, xyz;
  } cases[] = {
      {{255, 255, 255}, {96.389, 100, 82.409}},
      {{0, 0, 0}, {0.096389, 0.1, 0.082409}},
      {{255, 0, 0}, {71.3954, 27.8274, 0.0824}},
      {{127.5, 127.5, 127.5}, {21.0533, 21.842, 17.9998}},
  };
  for (const auto& [device, xyz] : cases) {
    std::array<double, 3> there, back;
    sfm_mon_XYZ_from_dev(monitor, device, there);
    EXPECT_THAT(there, Pointwise(DoubleNear(1e-3), xyz));
    sfm_mon_dev_from_XYZ(monitor, there, back);
    EXPECT_THAT(back, Pointwise(DoubleNear(1e-3), device));
  }
}

TEST(WideGamutMonitor, DoesWhatItCanForOtherColours) {
  const auto device = [](const std::array<double, 3>& xyz) {
    std::array<double, 3> device;
    sfm_mon_dev_from_XYZ(GetWideGamutMonitor(), xyz, device);
    return device;
  };
  EXPECT_THAT(device({0, 0, 0}), ElementsAre(0, 0, 0));
  EXPECT_THAT(device({120, 120, 120}), ElementsAre(255, 255, 255));
  EXPECT_THAT(device({1, 30, 1}), ElementsAre(0, testing::Gt(100), 0));
}
