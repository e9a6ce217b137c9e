/*
 * Describes a synthetic press as a separation setup, with a toXYZ callback that prints any number
 * of colours from one flat run of device values.
 */
#pragma once

#include <map>

#include "separation/txyz2devmethod.h"
#include "support/press.h"

// What a separation is told of the synthetic press.
inline TXYZ2DevSetup SetupOf(const Press& press, int blackChannel) {
  using enum TQor::InkSetInk;
  // Orange counts as red and violet as blue. A name that isn't listed makes at() throw
  // std::out_of_range below.
  static const std::map<std::string, TQor::InkSetInk> standardInks{
      {"Cyan", Cyan},  {"Magenta", Magenta}, {"Yellow", Yellow}, {"Black", Black}, {"Red", Red},
      {"Orange", Red}, {"Green", Green},     {"Blue", Blue},     {"Violet", Blue}};
  const int inks = static_cast<int>(press.InkCount());
  TXYZ2DevSetup setup{.channels = inks,
                      .blackChannel = blackChannel,
                      .toXYZ = [press, inks](std::span<const double> device, std::span<double> xyz) {
                        // With seven inks, colour 2 reads device values 14 to 20 and fills xyz 6
                        // to 8.
                        for (std::size_t i = 0; i < xyz.size() / 3; ++i)
                          std::ranges::copy(press.XYZ(device.subspan(i * inks, inks)), &xyz[3 * i]);
                        return 0;
                      }};
  for (const std::string& name : press.InkNames()) setup.inks.push_back(standardInks.at(name));
  return setup;
}
