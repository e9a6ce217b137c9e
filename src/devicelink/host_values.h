#pragma once

#include <span>
#include <vector>

#include "devicelink/link_pipeline.h"

class TProc;
struct TProcLinkPar;

// Colours as hosts have them in full precision: each value is a part of the range that it has in images,
// between the numbers for no ink and for solid.
class HostValues {
 public:
  HostValues(const TProc& process, int noInk, int solid);

  void ToDevice(std::span<const double> values, std::span<double> device) const;
  void FromDevice(std::span<const double> device, std::span<double> values) const;

 private:
  double noInk_, solid_;
  std::vector<double> lowest_, highest_;  // device values
};

// A function of a host as links ask it. It knows colours like these, from 1 for no ink to 0 for solid; those
// of links with more than four inks are device values.
LinkSample MakeHostSample(const TProcLinkPar& par, LinkSample function);
