#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "devicelink/table/ink_pairs.h"
#include "platform/parallel/made_once.h"
#include "strategy/job/conversion.h"

// Inks that have solids of their own in each channel, printed over each other.
class SolidInks {
 public:
  explicit SolidInks(const std::vector<Conversion::OpaqueInk>& inks);

  // Of planes without gaps. False when none of the inks prints there, which leaves nothing.
  bool Print(std::span<const std::uint8_t* const> inks, std::size_t count, int channel,
             std::uint8_t* layer) const;

 private:
  std::vector<std::vector<std::uint8_t>> solids_{};
};

// The same for images, with a table for any two of them that meet.
class PairsOfSolidInks : public PairConverter {
 public:
  explicit PairsOfSolidInks(const std::vector<Conversion::OpaqueInk>& inks)
      : solids_(inks), count_(inks.size()), channels_(inks.front().solid.size()), pairs_(count_ * count_) {}

  int Convert(const LinkPixels& pixels) const override;
  const md_tetrab* GetPair(int first, int second, const DoMeet& doMeet,
                           const std::stop_token& end) const override;

 private:
  const SolidInks solids_;
  const std::size_t count_, channels_;
  mutable std::vector<MadeOnce<std::unique_ptr<md_tetrab>>> pairs_;
};
