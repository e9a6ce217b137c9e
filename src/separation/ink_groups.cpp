/*
 * Separates colours with a few inks of a process while its other channels stay at 1, which is no
 * ink. The constructor wraps the process in a function that prints just the group's channels and
 * builds a method on it, either of samples or, from four channels on, one with the last as black.
 * Convert asks this method, spreads the values over all channels of the process and returns minus
 * the Lab distance, so a greater result is a better one.
 */
#include "separation/ink_groups.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "separation/black_separation.h"
#include "separation/cluster_inversion.h"
#include "separation/ink_refinement.h"

InkGroup::InkGroup(const TXYZ2DevMethod& process, std::vector<int> channels, int gridLevels)
    : process_(&process), channels_(std::move(channels)), samples_(nullptr) {
  const int count = static_cast<int>(channels_.size());
  std::array<double, 3> paper;
  std::ranges::copy(process.GetWhite(), paper.begin());
  // Copies the pointer and the channels instead of holding this, so it doesn't depend on where the
  // group lies.
  const auto print = [process = process_, channels = channels_](std::span<const double> values,
                                                                std::span<double> xyz) {
    const std::size_t width = process->GetNrChannels(), all = xyz.size() / 3;
    std::vector<double> devices(all * width, 1.0);
    for (std::size_t i = 0; i < all; ++i)
      for (std::size_t k = 0; k < channels.size(); ++k)
        devices[i * width + channels[k]] = values[i * channels.size() + k];
    return process->ToXYZ(devices, xyz) ? 0 : -1;
  };
  TXYZ2DevSetup setup{.channels = count, .toXYZ = print, .paper = paper};
  if (count < 4) {
    auto samples = std::make_unique<TXYZ2DevClgMethod>(std::move(setup), gridLevels, count);
    samples_ = samples.get();
    method_ = std::move(samples);
  } else {
    setup.blackChannel = count - 1;
    method_ = std::make_unique<TXYZ2DevS2SMethod>(std::move(setup), gridLevels);
  }
}

std::optional<double> InkGroup::Convert(const TMap& options, ColorIn xyz, std::span<double> device) const {
  constexpr double kAnywhere = std::numeric_limits<double>::infinity();
  std::array<double, 3> lab, printed;
  process_->GetLabSpace().XYZToLab(xyz, lab);
  const auto print = [this](std::span<const double> values, std::span<double> labs) {
    return method_->ToLab(values, labs);
  };
  std::vector<double> values(channels_.size());
  double distance = 0;
  // The nearest sample is only where RefineInks begins. The other method's distance is replaced by
  // one measured from what its values print.
  if (samples_) {
    if (!samples_->FindNearer(lab, TXYZ2DevClgMethod::Among::all, kAnywhere, values)) return std::nullopt;
    distance = -RefineInks(print, lab, values);
  } else {
    if (!method_->Convert(options, xyz, values, distance) || !print(values, printed)) return std::nullopt;
    distance = -std::hypot(printed[0] - lab[0], printed[1] - lab[1], printed[2] - lab[2]);
  }
  // Until here device is untouched, so a failure leaves the caller's values as they were.
  if (!std::isfinite(distance)) return std::nullopt;
  std::ranges::fill(device, 1.0);
  for (std::size_t i = 0; i < values.size(); ++i) device[channels_[i]] = values[i];
  return distance;
}
