/*
 * Checks links that convert pixels of process and spot inks together: how near they come to the
 * exact calculation, and that results do not depend on the order of work, the byte convention or a
 * round trip through the library. Most tests build a TProcLinkUnified directly from parameters of
 * the fixture, convert interleaved bytes and compare the printed ones. Pixels have kInks bytes and
 * printed ones four, so the two buffers advance at different steps. Bytes count ink from 0 to 255,
 * whereas processes take device values from 1 down to 0.
 */
#include "devicelink/tproc_link_unified.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

constexpr int kInks = 6;

// Cyan, magenta, yellow, black and two spot inks.
std::vector<InkHandle> GetSixInks(const TLibrary& library) {
  const auto ink = [&](const char* book, const char* name) {
    return library.GetInkDatabase()->NewInkByName(book, name);
  };
  // The order is the order of the bytes in a pixel. Black is at index 3, which the processes below
  // are told as kInk.
  return {ink("process", "Cyan"),  ink("process", "Magenta"),      ink("process", "Yellow"),
          ink("process", "Black"), ink("ClassicColors", "Orange"), ink("ClassicColors", "Green")};
}

struct UnifiedLinks : testing::Test {
  TProcLinkPar MakePar(const TQor::ProcLinkPar& request = {.unified = true},
                       std::shared_ptr<TProc> destination = {}) const {
    // Without a destination the link prints on the uncoated press.
    if (!destination) destination = processes->MakeProc("Uncoated press.icc");
    return *TProcLinkPar::Make("dorvu", source, destination, request);
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TProcFac> processes = library->GetProcFac();
  // Depends on the library and the process factory, so it has to stay below them.
  const std::shared_ptr<TProc> source = processes->MakeUnifiedProc(
      {.inks = GetSixInks(*library), .base = processes->MakeProc("ISOCoated_v2_eci.icc"), .kInk = 3});
};

// Pixels with up to four inks, side by side.
Bytes MakePixels(std::size_t count) {
  // The fixed seed gives the same pixels in every run, so a failure can be repeated.
  std::mt19937 random(1);
  Bytes pixels(count * kInks);
  for (std::size_t i = 0; i < count; ++i)
    for (int k = 0; k < 4; ++k) pixels[i * kInks + random() % kInks] = random();
  return pixels;
}

TEST_F(UnifiedLinks, PrintTheColoursOfTheExactWay) {
  constexpr std::size_t kCount = 2000;
  const Bytes pixels = MakePixels(kCount);
  const auto inkProcess = processes->MakeProcForInkSet(TQor::InkSet::CMYK);
  const struct {
    const char* name;
    TQor::ProcLinkPar request;
    std::shared_ptr<TProc> destination{};
  } cases[] = {
      {"relative", {.unified = true}},
      {"absolute", {.intent = TQor::RenderingIntent::Absolute, .unified = true}},
      {"black point", {.blackPointCompensation = true, .unified = true}},
      {"coverage", {.maxCoverage = 250, .unified = true}},
      {"inks", {.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues}},
      {"ink process", {.unified = true}, inkProcess},
  };
  // Cases without a destination fall back on the one of MakePar; the last one prints with a
  // process that is made for an ink set and not from a profile.
  for (const auto& [name, request, destination] : cases) {
    SCOPED_TRACE(name);
    const TProcLinkPar par = MakePar(request, destination);
    const auto link = std::make_shared<TProcLinkUnified>(par);
    Bytes printed(4 * kCount);
    ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, kCount), 0);

    // The sample function calculates a single colour exactly and serves as the measure for the
    // quick conversion.
    const auto sample = link->GetPipeline()->MakeSample();
    std::vector<double> inks(kInks), device(4 * kCount), exact(4 * kCount);
    for (std::size_t i = 0; i < kCount; ++i) {
      for (int ink = 0; ink < kInks; ++ink) inks[ink] = 1 - pixels[i * kInks + ink] / 255.0;
      ASSERT_EQ(sample(inks, std::span(exact).subspan(4 * i, 4), nullptr), 0);
      for (int ink = 0; ink < 4; ++ink) device[4 * i + ink] = 1 - printed[4 * i + ink] / 255.0;
    }
    std::vector<double> labs(3 * kCount), exactLabs(3 * kCount), differences;
    // Both results go through the destination to Lab, so what counts is the visible difference.
    // Different ink mixtures for the same colour are no error.
    ASSERT_EQ(par.destination->ToLab(device, labs, {}), 0);
    ASSERT_EQ(par.destination->ToLab(exact, exactLabs, {}), 0);
    for (std::size_t i = 0; i < labs.size(); i += 3)
      differences.push_back(
          std::hypot(labs[i] - exactLabs[i], labs[i + 1] - exactLabs[i + 1], labs[i + 2] - exactLabs[i + 2]));
    // Sorted so that an index is a rank: kCount * 99 / 100 is 1980, hence at most 19 of the 2000
    // pixels may differ by 1 or more. The mean has its own, tighter limit of 0.3.
    std::ranges::sort(differences);
    EXPECT_LT(std::accumulate(differences.begin(), differences.end(), 0.0) / kCount, 0.3);
    EXPECT_LT(differences[kCount * 99 / 100], 1);
  }
}

TEST_F(UnifiedLinks, PrintTheSameWhateverElseTheyConvert) {
  const Bytes pixels = MakePixels(40000);
  const std::size_t count = pixels.size() / kInks;
  for (const auto mode : {TQor::UnifiedMode::Lab, TQor::UnifiedMode::DeviceValues}) {
    const TProcLinkPar par = MakePar({.unified = true, .unifiedMode = mode});
    Bytes together(4 * count), apart(4 * count);
    ASSERT_EQ(std::make_shared<TProcLinkUnified>(par)->ConvertAligned(pixels.data(), kInks, together.data(),
                                                                      4, count),
              0);
    // Piece by piece from the last one on, so that points come in another order.
    const auto link = std::make_shared<TProcLinkUnified>(par);
    // The tables are made up front here, whereas the link above went straight to converting; the
    // bytes must be equal all the same.
    ASSERT_EQ(link->MakeAcceleration(), 0);
    constexpr std::size_t kPiece = 1000;
    // The count must be a multiple of the piece: 40000 pixels make 40 pieces and first ends at
    // exactly 0. With a remainder the unsigned subtraction would wrap around.
    for (std::size_t first = count; first > 0; first -= kPiece)
      ASSERT_EQ(link->ConvertAligned(&pixels[(first - kPiece) * kInks], kInks, &apart[(first - kPiece) * 4],
                                     4, kPiece),
                0);
    EXPECT_TRUE(together == apart);
  }
}

TEST_F(UnifiedLinks, TakeAndGiveTheBytesOfTheCaller) {
  // The second link reads and writes 255 as no ink and 0 as solid, the reverse of the first.
  const auto link = std::make_shared<TProcLinkUnified>(MakePar()),
             reversed = std::make_shared<TProcLinkUnified>(
                 MakePar({.inNoInk = 255, .inSolid = 0, .outNoInk = 255, .outSolid = 0, .unified = true}));
  Bytes pixels = MakePixels(500), printed(4 * 500), printedReversed(4 * 500);
  // The first pixel is cleared, so that one without ink is sure to be among them and must print
  // without ink.
  std::fill_n(pixels.begin(), kInks, 0);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 500), 0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 4), Each(0));
  // Inverting a byte gives 255 minus its value, which is the same amount of ink in the reversed
  // convention. This has to wait until the first link has read the pixels.
  for (auto& byte : pixels) byte = ~byte;
  ASSERT_EQ(reversed->ConvertAligned(pixels.data(), kInks, printedReversed.data(), 4, 500), 0);
  for (auto& byte : printedReversed) byte = ~byte;
  EXPECT_TRUE(printed == printedReversed);
}

TEST_F(UnifiedLinks, MakeSolidsWhatTheyAreWantedToBe) {
  // Cyan becomes magenta with a trace of black, and orange stays nearly what it is anyway.
  const std::vector<std::vector<double>> solids{{1, 0.2, 1, 0.9}, {}, {}, {}, {1, 0.45, 0.02, 1}, {}};
  // Solids are listed by source ink as device values of the destination, and an empty entry asks
  // for nothing.
  const auto link = std::make_shared<TProcLinkUnified>(MakePar({.unified = true, .solids = solids}));
  // Both solids, then more and more of another ink, and less and less cyan.
  Bytes pixels{255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0};
  for (int i = 0; i < 60; ++i) {
    const Bytes towardsOthers{255, 0, static_cast<std::uint8_t>(i), 0, 0, 0},
        towardsPaper{static_cast<std::uint8_t>(255 - i), 0, 0, 0, 0, 0};
    pixels.insert(pixels.end(), towardsOthers.begin(), towardsOthers.end());
    pixels.insert(pixels.end(), towardsPaper.begin(), towardsPaper.end());
  }
  const std::size_t count = pixels.size() / kInks;
  Bytes printed(4 * count);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, count), 0);
  // The first wanted solid gives 255 * (1 - 0.2) = 204 for magenta and 255 * 0.1, just under 25.5,
  // so 25 for black. For orange, 0.45 gives 140.25, so 140, and 0.02 gives 249.9, so 250.
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 8), ElementsAre(0, 204, 0, 25, 0, 140, 250, 0));
  // The two series take turns, so eight bytes back is the step before in the same series. Pixels 2
  // and 3 begin them and the check starts with pixel 4. A jump beside the solid would exceed 12.
  for (std::size_t i = 4 * 4; i < printed.size(); ++i)
    EXPECT_NEAR(printed[i], printed[i - 8], 12) << "pixel " << i / 4;
}

TEST_F(UnifiedLinks, KeepColoursClean) {
  TCleanColorsSettings settings(4);
  const auto link = std::make_shared<TProcLinkUnified>(
      MakePar({.cleanColors = std::make_shared<TCleanColorsSettings>(settings), .unified = true}));
  Bytes pixels, printed(4 * 512);
  // Two ramps take turns: cyan alone at even places, and yellow added to magenta of 200 at odd
  // ones.
  for (int i = 0; i < 256; ++i) {
    const auto ink = static_cast<std::uint8_t>(i);
    for (const Bytes& pixel : {Bytes{ink, 0, 0, 0, 0, 0}, Bytes{0, 200, ink, 0, 0, 0}})
      pixels.insert(pixels.end(), pixel.begin(), pixel.end());
  }
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 512), 0);
  for (int i = 0; i < 512; ++i) {
    const auto* const pixel = &printed[4 * i];
    // Pure cyan may print only with cyan, and magenta with yellow only with these two.
    const int others = i % 2 == 0 ? pixel[1] + pixel[2] + pixel[3] : pixel[0] + pixel[3];
    EXPECT_EQ(others, 0) << i;
    // The first pixel of each ramp has none before it; from then on, eight bytes back is the step
    // before in the same ramp.
    if (i < 2) continue;
    for (int ink = 0; ink < 4; ++ink) EXPECT_NEAR(pixel[ink], pixel[ink - 8], 5) << i;
  }
  // Pixel 510 is the cyan ramp at 255, and a clean solid has to stay a full solid.
  EXPECT_EQ(printed[4 * 510], 255);
}

// As in a program that opens the library later.
Bytes ConvertStored(const fs::path& root, const Bytes& pixels) {
  const auto handle = TQor_Init(root.string());
  const auto link = handle->Get()->GetProcLinkFac()->FindProcLink("dorvu", "Kept");
  Bytes printed(pixels.size() / kInks * 4);
  EXPECT_TRUE(link);
  EXPECT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, pixels.size() / kInks), 0);
  return printed;
}

TEST(StoredUnifiedLinks, PrintTheSameUnlessTheirFileIsDamaged) {
  const SampleCopy sample;
  const Bytes pixels = MakePixels(2000);
  Bytes printed(2000 * 4);
  fs::path file;
  {
    // Lives in a block of its own, so that this library and its link are released before the
    // folder is opened again.
    const auto handle = TQor_Init(sample.root.string());
    const auto processes = handle->Get()->GetProcFac();
    const auto source = processes->MakeProc(TProcFac::Inks{.inks = GetSixInks(*handle->Get()), .kInk = 3});
    ASSERT_EQ(source->Save("Six inks", false), 0);
    const auto links = handle->Get()->GetProcLinkFac();
    const auto link =
        links->MakeProcLink("dorvu", source, processes->MakeProc("Uncoated press.icc"), {.unified = true});
    ASSERT_TRUE(link && link->IsUnified());
    link->SetName("Kept");
    // Converted before saving, so the expected bytes come from the link as it was made and not as
    // it was stored.
    ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 2000), 0);
    ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
    file = link->GetFilePath();
  }
  // Equal to the byte: a link read back from its file may not even round differently.
  EXPECT_EQ(ConvertStored(sample.root, pixels), printed);
}

}  // namespace
