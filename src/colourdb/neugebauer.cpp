/*
 * Predicts a print's colour in two steps: curves from the wedges turn device values into areas,
 * and the areas weight the measured primaries. The constructor builds the curves once, and the
 * const methods just read them. X, Y and Z have their own areas throughout, and come together only
 * in the resulting colour.
 */
#include "colourdb/neugebauer.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/text/messages.h"

namespace {

// A component that changes less tells no dot gain.
constexpr double kLeastChange = 4;

// From device value to area.
lin_interp_double MakeCurve(std::span<const double> steps, std::span<const double> wedge, int component) {
  const auto value = [&](std::size_t step) { return wedge[3 * step + component]; };
  const std::size_t last = steps.size() - 1;
  const bool falls = steps.front() == 1;
  // Both are taken by device value, not by position, so area 0 belongs to device 0 in either
  // direction of the steps. With 80 at device 0 and 10 at device 1, the change is -70, and a patch
  // of 45 gives (45 - 80) / -70 = 0.5.
  const double zero = value(falls ? last : 0), change = value(falls ? 0 : last) - zero;
  lin_interp_double curve;
  for (std::size_t i = 0; i < steps.size(); ++i) {
    const double area = std::abs(change) > kLeastChange ? (value(i) - zero) / change : steps[i];
    curve.insert(steps[i], std::clamp(area, 0.0, 1.0));
  }
  return curve;
}

}  // namespace

neugeb_model_t::neugeb_model_t(std::span<const double> primaries, std::span<const double> steps,
                               std::span<const double> wedges)
    : primaries_(primaries.size() / 3) {
  const auto runs = [&](double from, double to) {
    return !steps.empty() && steps.front() == from && steps.back() == to;
  };
  // This is only a message; the model is built all the same.
  if (!runs(0, 1) && !runs(1, 0)) error_mess_fl("zelqor_neugeb_new : Invalid percentage data of wedges");
  for (std::size_t i = 0; i < primaries_.size(); ++i)
    std::ranges::copy(primaries.subspan(3 * i, 3), primaries_[i].begin());
  // The number of primaries is a power of 2, so its trailing zero bits count the channels: 16
  // primaries give 4.
  for (int channel = 0; channel < std::countr_zero(primaries_.size()); ++channel)
    channels_.push_back(MakeChannel(steps, wedges.subspan(3 * steps.size() * channel)));
}

neugeb_model_t::Channel neugeb_model_t::MakeChannel(std::span<const double> steps,
                                                    std::span<const double> wedge) {
  Channel channel;
  if (steps.empty()) return channel;
  const auto change = [&](int c) { return std::abs(wedge[3 * (steps.size() - 1) + c] - wedge[c]); };
  for (const int c : {1, 2})
    if (change(c) >= change(channel.strongest)) channel.strongest = c;
  // If even the strongest component changes too little, MakeCurve takes the steps themselves as
  // areas.
  for (int c = 0; c < 3; ++c)
    channel.curves[c] = MakeCurve(steps, wedge, change(c) > kLeastChange ? c : channel.strongest);
  return channel;
}

void neugeb_model_t::dot_areas(std::span<const double> device, std::span<double> areas) const {
  for (std::size_t i = 0; i < channels_.size(); ++i)
    areas[i] = GetAreas(static_cast<int>(i), device[i])[channels_[i].strongest];
}

neugeb_model_t::XYZ neugeb_model_t::GetAreas(int channel, double device) const {
  XYZ areas;
  // Where a curve has no value to give, the device value itself serves as the area.
  std::ranges::transform(channels_[channel].curves, areas.begin(), [device](const lin_interp_double& curve) {
    return curve.inter(device).value_or(device);
  });
  return areas;
}

void neugeb_model_t::eval(std::span<const double> device, ColorOut xyz) const {
  std::array<XYZ, 32> areas;  // more channels have more primaries than any memory holds
  for (std::size_t i = 0; i < channels_.size(); ++i) areas[i] = GetAreas(static_cast<int>(i), device[i]);
  std::ranges::copy(Mix(std::span(areas).first(channels_.size()), 0), xyz.begin());
}

// Splits by the last channel, whose bit is the highest, and mixes the two halves, down to single
// primaries. For areas 0.25 and 0.5, primaries 0 to 3 get the weights 0.125, 0.375, 0.125 and
// 0.375.
neugeb_model_t::XYZ neugeb_model_t::Mix(std::span<const XYZ> areas, std::size_t first) const {
  if (areas.empty()) return primaries_[first];
  const auto others = areas.first(areas.size() - 1);
  const XYZ one = Mix(others, first), zero = Mix(others, first + (std::size_t{1} << others.size()));
  XYZ mixed;
  for (int c = 0; c < 3; ++c) mixed[c] = std::lerp(zero[c], one[c], areas.back()[c]);
  return mixed;
}
