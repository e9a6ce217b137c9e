#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "strategy/job/remembered_changes.h"

// What is printed where an ink hides a part of what lies under it: both are seen in one colour, by the light
// that comes from each. Bytes between two prints have another one, mostly darker and more vivid.
class VeiledPrints {
 public:
  explicit VeiledPrints(const std::shared_ptr<const LinkPipeline>& pipeline);

  // Puts one print over another one: a share of 255 hides that. Planes of all channels, those of the press
  // first. False when the press fails.
  bool Put(std::span<const std::uint8_t* const> over, const std::uint8_t* shares,
           std::span<std::uint8_t* const> under, std::size_t count) const;

 private:
  // Of the inks that lie between both prints.
  bool FindChange(LinkPress& press, const std::uint8_t* prints, std::span<std::uint8_t> change) const;

  const std::size_t inks_;
  const RememberedChanges changes_;
};
