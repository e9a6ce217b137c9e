/*
 * Converts colours between a host's scale and device values, ink by ink and linearly, and wraps a
 * host's function so that links can call it with device values. The ends of each ink's range are
 * asked of the process once, and both directions share them.
 */
#include "devicelink/host_values.h"

#include "devicelink/tproc_link_par.h"

HostValues::HostValues(const TProc& process, int noInk, int solid)
    : noInk_(noInk), solid_(solid), lowest_(process.GetNrInks(), 0.0), highest_(process.GetNrInks(), 1.0) {
  process.BytesToDevice(std::vector<std::uint8_t>(lowest_.size(), 0), 1, 0, lowest_);
  process.BytesToDevice(std::vector<std::uint8_t>(highest_.size(), 1), 1, 0, highest_);
}

// Solid falls on the lowest device value, no ink on the highest. With noInk 0, solid 100 and a
// range from 0.1 to 0.9, 25 becomes 0.75 * 0.8 + 0.1 = 0.7. The two numbers must differ.
void HostValues::ToDevice(std::span<const double> values, std::span<double> device) const {
  for (std::size_t i = 0; i < device.size(); ++i)
    device[i] = (values[i] - solid_) / (noInk_ - solid_) * (highest_[i] - lowest_[i]) + lowest_[i];
}

void HostValues::FromDevice(std::span<const double> device, std::span<double> values) const {
  for (std::size_t i = 0; i < device.size(); ++i)
    values[i] = (device[i] - lowest_[i]) / (highest_[i] - lowest_[i]) * (noInk_ - solid_) + solid_;
}

LinkSample MakeHostSample(const TProcLinkPar& par, LinkSample function) {
  if (!par.HasFewInks()) return function;
  // The ranges are copied into the function, so it does not need `par` later.
  return [function = std::move(function), ofSource = HostValues(*par.source, 1, 0),
          ofDestination = HostValues(*par.destination, 1, 0)](
             std::span<const double> source, std::span<double> destination, double* quality) {
    std::vector<double> in(source.size()), out(destination.size(), 1.0);
    ofSource.FromDevice(source, in);
    const int result = function(in, out, quality);
    ofDestination.ToDevice(out, destination);
    return result;
  };
}
