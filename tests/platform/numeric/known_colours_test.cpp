/*
 * Sends pages of pixels through KnownColours and checks that each pixel gets what its colour
 * prints. Find takes a page and returns the indexes of pixels whose colours are new; the test
 * works out the printed inks for these alone, and Add takes them in the same order to complete the
 * page. Both calls get the same output planes, which are compared only after Add.
 */
#include "platform/numeric/known_colours.h"

#include <numeric>
#include <random>

#include "every_target.h"

namespace {

using Planes = std::vector<std::vector<std::uint8_t>>;

template <class Byte>
std::vector<Byte*> StartsOf(Planes& planes) {
  std::vector<Byte*> starts;
  for (auto& plane : planes) starts.push_back(plane.data());
  return starts;
}

// Depends on all inks and their order.
std::uint8_t Print(const Planes& inks, std::size_t pixel, std::size_t printedInk) {
  unsigned sum = 0;
  // Inks 1, 2, 3 give (1 * 31 + 2) * 31 + 3 = 1026, whose low byte is 2 for printed ink 0 and,
  // shifted by one, 1 for printed ink 1.
  for (const auto& plane : inks) sum = 31 * sum + plane[pixel];
  return static_cast<std::uint8_t>(sum >> printedInk);
}

// Pixels of so many colours, blank paper among them.
Planes MakePage(std::size_t inks, std::size_t count, unsigned colours, std::mt19937& random) {
  Planes page(inks, std::vector<std::uint8_t>(count + KnownColours::kRoom));
  for (std::size_t i = 0; i < count; ++i) {
    // The seed alone decides all inks of the pixel, so equal seeds give equal colours and a page
    // has no more than the given number of them.
    std::minstd_rand ofColour(1 + random() % colours);
    const bool isPaper = ofColour() % 8 == 0;
    for (auto& plane : page) plane[i] = static_cast<std::uint8_t>(isPaper ? 0 : ofColour() >> 8);
  }
  return page;
}

TEST(KnownColours, GivePixelsWhatTheirColoursPrintedAndAskForNewOnesAlone) {
  struct {
    std::size_t inks, printedInks, count;
    unsigned colours;
  } const cases[] = {{5, 4, 1024, 50}, {9, 4, 777, 50}, {3, 12, 5, 3}, {8, 7, 4096, 1'000'000}};
  for (const auto& [inks, printedInks, count, colours] : cases)
    OnEveryTarget([&] {
      // Seeding here gives every target the same pages.
      std::mt19937 random(1);
      KnownColours known(inks, printedInks);
      std::size_t asked = 0;
      constexpr int kPages = 8, kFailing = 3;
      for (int number = 0; number < kPages; ++number) {
        Planes page = MakePage(inks, count, colours, random);
        Planes printed(printedInks, std::vector<std::uint8_t>(count + KnownColours::kRoom)), ofNew = printed;
        const auto out = StartsOf<std::uint8_t>(printed);
        const auto newColours = known.Find(StartsOf<const std::uint8_t>(page).data(), count, out.data());
        // Find is left without its Add here, so the next page must ask again for colours that were
        // new on this one.
        if (number == kFailing) continue;  // nobody tells what they print
        // Counting starts after the failed page. From there on a colour may be asked for once at
        // most, which bounds the sum over the remaining pages by the number of colours.
        if (number > kFailing) asked += newColours.size();
        for (std::size_t ink = 0; ink < printedInks; ++ink)
          for (std::size_t i = 0; i < newColours.size(); ++i) ofNew[ink][i] = Print(page, newColours[i], ink);
        known.Add(StartsOf<const std::uint8_t>(ofNew).data(), out.data());
        for (std::size_t ink = 0; ink < printedInks; ++ink)
          for (std::size_t i = 0; i < count; ++i)
            ASSERT_EQ(printed[ink][i], Print(page, i, ink)) << "page " << number << ", pixel " << i;
      }
      if (colours < count) {
        EXPECT_LE(asked, colours);
      }
    });
}

}  // namespace
