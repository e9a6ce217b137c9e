/*
 * Checks that the converter JoinLinks makes of a process link and solid inks gives, byte for byte,
 * what the two give one after the other. Random planes go through the joined converter whole, and
 * through its two parts as four process planes and three solid ones. The two results are then
 * combined by multiplying the paper that they leave free.
 */
#include "strategy/job/joined_links.h"

#include <gtest/gtest.h>

#include <random>

#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "platform/numeric/bytes.h"
#include "process/tprocfac.h"
#include "strategy/job/solid_inks.h"
#include "support/sample_library.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// The result is planar in four inks for both layouts of the input, so results compare directly.
// The size of pixels must be a multiple of inks.
Bytes Convert(const LinkConverter& link, const Bytes& pixels, int inks, bool areInterleaved = false) {
  Bytes printed(pixels.size() / inks * 4);
  const std::size_t count = printed.size() / 4;
  std::vector<const std::uint8_t*> in;
  std::vector<std::uint8_t*> out;
  const std::ptrdiff_t inStep = areInterleaved ? inks : 1;
  for (int ink = 0; ink < inks; ++ink) in.push_back(&pixels[areInterleaved ? ink : ink * count]);
  for (int ink = 0; ink < 4; ++ink) out.push_back(&printed[ink * count]);
  EXPECT_EQ(link.Convert({.in = in, .inStep = inStep, .out = out, .outStep = 1, .count = count}), 0);
  return printed;
}

// Whether one ink, two or all of them print in a part of the page.
TEST(JoinedLinks, PrintSolidsOverProcessInksAsOneAfterTheOther) {
  const auto handle = TQor_Init(SampleLibrary().string());
  const auto processes = handle->Get()->GetProcFac();
  const auto process = handle->Get()->GetProcLinkFac()->MakeProcLink(
      "dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"), processes->MakeProc("Uncoated press.icc"), {});
  const auto solids = std::make_shared<PairsOfSolidInks>(
      std::vector<Conversion::OpaqueInk>{{4, {0, 60, 100, 0}}, {5, {80, 0, 90.5, 10}}, {6, {0, 95, 70, 0}}});
  constexpr std::size_t kCount = 4000;
  std::mt19937 random(1);
  Bytes page(7 * kCount);
  for (std::size_t i = 0; i < page.size(); ++i) {
    // Of the solids, part 0 has ink 4, part 1 inks 5 and 6, part 2 ink 6, and part 3 all three.
    // The unsigned ink - 4 would wrap for process inks, but ink < 4 is tested first.
    const std::size_t ink = i / kCount, part = i % kCount / 1000;
    const bool prints = ink < 4 || part == 3 || ink - 4 == part || (part == 1 && ink == 6);
    if (prints) page[i] = static_cast<std::uint8_t>(random());
  }
  const auto joined = JoinLinks(process->GetConverter(), solids);
  ASSERT_TRUE(joined);
  Bytes expected = Convert(*process->GetConverter(), Bytes(page.begin(), page.begin() + 4 * kCount), 4);
  const Bytes over = Convert(*solids, Bytes(page.begin() + 4 * kCount, page.end()), 3);
  for (std::size_t i = 0; i < over.size(); ++i)
    expected[i] = static_cast<std::uint8_t>(
        255 - mul(static_cast<std::uint8_t>(255 - expected[i]), static_cast<std::uint8_t>(255 - over[i])));
  EXPECT_TRUE(Convert(*joined, page, 7) == expected);
  Bytes interleaved(page.size());
  // Byte 8005 is pixel 5 of plane 2 and goes to 5 * 7 + 2 = 37.
  for (std::size_t i = 0; i < page.size(); ++i) interleaved[i % kCount * 7 + i / kCount] = page[i];
  EXPECT_TRUE(Convert(*joined, interleaved, 7, true) == expected);
}

}  // namespace
