/*
 * Checks that a link for some inks of a press gives the same bytes as the link of the whole press
 * with its other inks left empty. Both convert the same 1500 pixels, and the part then converts
 * them once more with negative steps.
 */
#include "devicelink/table/tproc_link_part.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

// Yellow and cyan come out as from the whole process without its other inks, whatever byte that is.
TEST(PartLink, ConvertsItsInksWithTheTablesOfTheWhole) {
  const auto handle = TQor_Init(SampleLibrary().string());
  const auto processes = handle->Get()->GetProcFac();
  const auto destination = processes->MakeProc("Uncoated press.icc");
  // The order counts: the first byte of a part's pixel is ink 2 of the whole and the second is ink
  // 0, so the loop below crosses them over.
  const int inks[] = {2, 0};
  constexpr int kPixels = 1500;
  for (const int noInk : {0, 255}) {
    const auto par = [&](std::shared_ptr<TProc> source) {
      return *TProcLinkPar::Make("dorvu", std::move(source), destination,
                                 {.inNoInk = noInk, .inSolid = 255 - noInk, .useB2A = false});
    };
    const auto whole = std::make_shared<TProcLink>(par(processes->MakeProc("ISOCoated_v2_eci.icc")));
    const auto part =
        std::make_shared<TProcLinkPart>(par(processes->MakeProc("ISOCoated_v2_eci.icc", inks)), whole);

    std::vector<std::uint8_t> tints(2 * kPixels), all(4 * kPixels, static_cast<std::uint8_t>(noInk));
    for (int i = 0; i < kPixels; ++i) {
      // One ink climbs slowly to 249 while the other wraps at 256, which varies the pairs: pixel
      // 40 has 6 and 280 - 256 = 24.
      all[4 * i + 2] = tints[2 * i] = static_cast<std::uint8_t>(i / 6);
      all[4 * i] = tints[2 * i + 1] = static_cast<std::uint8_t>(7 * i);
    }
    std::vector<std::uint8_t> printed(4 * kPixels), expected(4 * kPixels);
    ASSERT_EQ(part->ConvertAligned(tints.data(), 2, printed.data(), 4, kPixels), 0);
    ASSERT_EQ(whole->ConvertAligned(all.data(), 4, expected.data(), 4, kPixels), 0);
    EXPECT_EQ(printed, expected);

    // From the last pixel to the first.
    std::ranges::fill(printed, 1);
    ASSERT_EQ(part->ConvertAligned(&tints[2 * (kPixels - 1)], -2, &printed[4 * (kPixels - 1)], -4, kPixels),
              0);
    EXPECT_EQ(printed, expected);
  }
}

}  // namespace
