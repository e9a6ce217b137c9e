#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "devicelink/table/link_press.h"
#include "platform/parallel/spares.h"
#include "strategy/job/colours_on_demand.h"

// Changes of inks that others ask for, each found once for all colours that are nearly the same.
class RememberedChanges {
 public:
  // Colours that are so near to each other change alike, which saves photographs most of the time.
  static std::uint8_t Round(int amount) {
    constexpr int kStep = 3;  // divides 255
    return static_cast<std::uint8_t>((amount + kStep / 2) / kStep * kStep);
  }
  // A byte that tells a change of another one, which may be less.
  static constexpr int kNoChange = 128;

  // So many bytes tell a colour with what is asked of it, and so many its change.
  RememberedChanges(std::shared_ptr<const LinkPipeline> pipeline, std::size_t colour, std::size_t change);

  // Of colours that stand one after the other. False when the press fails.
  using FindOne =
      std::function<bool(LinkPress& press, const std::uint8_t* colour, std::span<std::uint8_t> change)>;
  bool Find(std::span<const std::uint8_t> colours, std::span<std::uint8_t> changes,
            const FindOne& find) const;

  // The same for planes of what is asked, and of the inks that change. Where nothing is asked, they stay.
  using Change = std::function<bool(LinkPress& press, const std::uint8_t* asked, std::uint8_t* inks)>;
  bool Make(std::span<const std::uint8_t* const> asked, std::span<std::uint8_t* const> inks,
            std::size_t count, const Change& change) const;

 private:
  const std::shared_ptr<const LinkPipeline> pipeline_;
  const std::size_t bytes_;  // of a colour
  mutable ColoursOnDemand known_;
  mutable Spares<LinkPress> presses_{};
};
