/*
 * Applies costly changes of ink to whole planes by working on rounded colours and remembering the
 * results. Make gathers the pixels where something is asked, packs their bytes into colours for
 * Find, and adds the differences it gets back to the planes.
 */
#include "strategy/job/remembered_changes.h"

#include <algorithm>
#include <utility>
#include <vector>

RememberedChanges::RememberedChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t colour,
                                     std::size_t change)
    : pipeline_(std::move(pipeline)), bytes_(colour), known_(colour, change) {}

bool RememberedChanges::Find(std::span<const std::uint8_t> colours, std::span<std::uint8_t> changes,
                             const FindOne& find) const {
  return known_.Print(colours, changes, [&](std::size_t i, std::span<std::uint8_t> change) {
    // A press is made only when the spares have none to lend.
    const auto press = presses_.Take([this] { return std::make_unique<LinkPress>(*pipeline_); });
    return find(*press, &colours[i * bytes_], change);
  });
}

bool RememberedChanges::Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
                             std::size_t count, const Change& change) const {
  std::vector<std::size_t> pixels;
  for (std::size_t i = 0; i < count; ++i)
    if (std::ranges::any_of(asked, [i](const std::uint8_t* plane) { return plane[i] != 0; }))
      pixels.push_back(i);
  if (pixels.empty()) return true;
  // Each colour holds the asked bytes first and then the inks, so both counts together must equal
  // bytes_.
  std::vector<std::uint8_t> colours, changed(inks.size() * pixels.size());
  colours.reserve(bytes_ * pixels.size());
  for (const std::size_t i : pixels) {
    for (const std::uint8_t* const plane : asked) colours.push_back(Round(plane[i]));
    for (const std::uint8_t* const ink : inks) colours.push_back(Round(ink[i]));
  }
  const auto find = [&](LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> made) {
    std::copy_n(colour + asked.size(), made.size(), made.begin());
    return change(press, colour, made.data());
  };
  // Planes are written only after this, so a failure leaves them as they were.
  if (!Find(colours, changed, find)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i)
    for (std::size_t ink = 0; ink < inks.size(); ++ink) {
      std::uint8_t& amount = inks[ink][pixels[i]];
      // The difference is taken from the rounded amount and added to the exact one: 100 rounds to
      // 99, and if that becomes 90, the pixel gets 91. Rounding up can overshoot, as when 101
      // counts as 102 and loses all of it, hence the clamp.
      const int more = changed[inks.size() * i + ink] - colours[bytes_ * i + asked.size() + ink];
      amount = static_cast<std::uint8_t>(std::clamp(amount + more, 0, 255));
    }
  return true;
}
