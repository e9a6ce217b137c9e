#include "colourdb/neugebauer.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "platform/text/messages.h"

namespace {

// A wedge tells its dot gain by the component that changes most, of equal ones the last. One that changes
// less than this tells none.
constexpr double kLeastChange = 4;

// From device value to area. Without steps there is none.
lin_interp_double MakeCurve(std::span<const double> steps, std::span<const double> wedge) {
  if (steps.empty()) return {};
  const auto patch = [&](std::size_t step) { return wedge.subspan(3 * step).first<3>(); };
  const bool falls = steps.front() == 1;
  const ColorIn zero = patch(falls ? steps.size() - 1 : 0), one = patch(falls ? 0 : steps.size() - 1);
  int component = 0;
  for (const int c : {1, 2})
    if (std::abs(one[c] - zero[c]) >= std::abs(one[component] - zero[component])) component = c;
  const double change = one[component] - zero[component];

  lin_interp_double curve;
  for (std::size_t i = 0; i < steps.size(); ++i) {
    const double area =
        std::abs(change) > kLeastChange ? (patch(i)[component] - zero[component]) / change : steps[i];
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
  if (!runs(0, 1) && !runs(1, 0)) error_mess_fl("zelqor_neugeb_new : Invalid percentage data of wedges");
  for (std::size_t i = 0; i < primaries_.size(); ++i)
    std::ranges::copy(primaries.subspan(3 * i, 3), primaries_[i].begin());
  for (int channel = 0; channel < std::countr_zero(primaries_.size()); ++channel)
    curves_.push_back(MakeCurve(steps, wedges.subspan(3 * steps.size() * channel)));
}

void neugeb_model_t::dot_areas(std::span<const double> device, std::span<double> areas) const {
  for (std::size_t i = 0; i < curves_.size(); ++i) areas[i] = curves_[i].inter(device[i]).value_or(device[i]);
}

void neugeb_model_t::eval(std::span<const double> device, ColorOut xyz) const {
  std::array<double, 32> areas;  // more channels have more primaries than any memory holds
  dot_areas(device, areas);
  std::ranges::copy(Mix(std::span(areas).first(curves_.size()), 0), xyz.begin());
}

neugeb_model_t::XYZ neugeb_model_t::Mix(std::span<const double> areas, std::size_t first) const {
  if (areas.empty()) return primaries_[first];
  const auto others = areas.first(areas.size() - 1);
  const XYZ one = Mix(others, first), zero = Mix(others, first + (std::size_t{1} << others.size()));
  XYZ mixed;
  for (int c = 0; c < 3; ++c) mixed[c] = std::lerp(zero[c], one[c], areas.back());
  return mixed;
}
