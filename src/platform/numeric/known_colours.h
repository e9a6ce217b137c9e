#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// What pixels printed before. Images repeat most of their colours within some lines, and finding one takes
// less than calculating it. Newer colours take the places of older ones. One thread uses it at a time.
class KnownColours {
 public:
  KnownColours(std::size_t inks, std::size_t printedInks);

  // Planes are without gaps, one for each ink. Behind a number of pixels that isn't a multiple of kRoom they
  // have room for so many more. Pixels of known colours get what they print. Answers one pixel of each colour
  // that is new; Add is told next what these print.
  static constexpr std::size_t kRoom = 64;
  std::span<const std::uint32_t> Find(const std::uint8_t* const* inks, std::size_t count,
                                      std::uint8_t* const* printed);
  // From planes with the new colours one after the other, to all pixels that have them.
  void Add(const std::uint8_t* const* newColours, std::uint8_t* const* printed);
  void Forget() { places_.clear(); }

 private:
  bool IsAt(const std::uint64_t* place, std::size_t pixel) const {
    std::uint64_t difference = 0;
    for (std::size_t word = 0; word < words_; ++word)
      difference |= place[word] ^ colours_[word * plane_ + pixel];
    return difference == 0;
  }

  const std::size_t inks_, printedInks_;
  const std::size_t words_;  // that hold either
  // In each place the words of a colour, and then those of what it prints.
  std::vector<std::uint64_t> places_;

  // ---- of the pixels that were asked for ----
  std::size_t plane_ = 0;
  std::vector<std::uint64_t> colours_{};     // a plane for each word
  std::vector<std::uint64_t> placesOf_{};    // where they begin
  std::vector<std::uint64_t> others_{};      // that are not known
  std::vector<std::uint32_t> numbersOf_{};   // of their colours among the new ones
  std::vector<std::uint32_t> newColours_{};  // the first pixel of each
};
