/*
 * Compares the converters of a link with its exact calculation and checks how bytes outside the
 * given range are read. Each link is made from two named processes and a request; its converter
 * then works on interleaved bytes, while CalculateSamples takes device values where 1 is no ink.
 * The sample library is only opened once per test, by the fixture.
 */
#include "devicelink/tproc_link.h"

#include <gmock/gmock.h>


#include "devicelink/tproc_link_fac.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using testing::Each;
using testing::ElementsAre;

struct Links : testing::Test {
  std::shared_ptr<TProcLink> MakeLink(std::string_view source, std::string_view destination,
                                      const TQor::ProcLinkPar& request = {}) const {
    const auto processes = library->GetProcFac();
    return library->GetProcLinkFac()->MakeProcLink("dorvu", processes->MakeProc(source),
                                                   processes->MakeProc(destination), request);
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

TEST_F(Links, ConvertSingleColoursTheExactWay) {
  const auto link = MakeLink("ISOCoated_v2_eci.icc", "Uncoated press.icc", {.useB2A = false});
  ASSERT_TRUE(link);
  // Two pixels of four inks: the first without ink, which must print as no ink at all, the second
  // a mixture for the comparison below.
  const std::array<std::uint8_t, 8> pixels{0, 0, 0, 0, 40, 160, 200, 20};
  std::array<std::uint8_t, 8> printed;
  const auto converter = link->GetConverter(TProcLink::Use::singleColours);
  ASSERT_TRUE(converter);
  ASSERT_EQ(converter->Convert({.in = PlanesOf(pixels.data(), 4),
                                .inStep = 4,
                                .out = PlanesOf(printed.data(), 4),
                                .outStep = 4,
                                .count = 2}),
            0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 4), Each(0));

  std::array<double, 4> source, destination;
  // Bytes count ink upwards and device values downwards, so 40 becomes 1 - 40 / 255, about 0.843.
  for (int i = 0; i < 4; ++i) source[i] = 1 - pixels[4 + i] / 255.0;
  ASSERT_EQ(link->CalculateSamples(source, destination), 0);
  // Half a byte is what rounding may cost; the small rest allows for floating point.
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(printed[4 + i], 255 * (1 - destination[i]), 0.501);
}

TEST_F(Links, TakeBytesBeyondNoInkAndSolidForThese) {
  const auto link = MakeLink("srgb.icc", "ISOCoated_v2_eci.icc", {.inNoInk = 240, .inSolid = 20});
  // The pixels come in pairs that must print alike: 255 lies beyond no ink at 240 and counts as
  // 240, and 0 lies beyond the solid at 20 and counts as 20. The 100 between them is the same in
  // both.
  const std::array<std::uint8_t, 12> pixels{255, 255, 255, 240, 240, 240, 0, 100, 255, 20, 100, 240};
  for (const auto use : {TProcLink::Use::singleColours, TProcLink::Use::images}) {
    std::array<std::uint8_t, 16> printed;
    ASSERT_EQ(link->GetConverter(use)->Convert({.in = PlanesOf(pixels.data(), 3),
                                                .inStep = 3,
                                                .out = PlanesOf(printed.data(), 4),
                                                .outStep = 4,
                                                .count = 4}),
              0);
    // 0 and 8 are the first bytes of each pair, and the partner of a pixel follows four bytes
    // later.
    for (const int pixel : {0, 8})
      for (int ink = pixel; ink < pixel + 4; ++ink) EXPECT_EQ(printed[ink], printed[ink + 4]) << ink;
  }
}

}  // namespace
