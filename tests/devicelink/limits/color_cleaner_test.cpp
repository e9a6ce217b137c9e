/*
 * Compares links with and without clean colours, and drives the cleaner directly with made-up
 * prints. The fixture holds one set of parameters from a coated to an uncoated press, to which
 * each test adds its clean colours before it makes a link or a cleaner. The first test judges
 * whole links by how far colours move and which inks remain; the others look at the paper of a
 * proof and at inks that don't exist.
 */
#include "devicelink/limits/color_cleaner.h"

#include <gmock/gmock.h>

#include "devicelink/table/tproc_link_pl.h"
#include "library/tlibrary.h"
#include "platform/numeric/geometry.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"

namespace {

using Bytes = std::array<std::uint8_t, 4>;

struct CleanColours : testing::Test {
  static Bytes Convert(TProcLink& link, const Bytes& in) {
    Bytes out;
    EXPECT_EQ(link.ConvertAligned(in.data(), 4, out.data(), 4, 1), 0);
    return out;
  }

  // Puts both colours into one array of eight amounts, so that a single ToLab gives six values:
  // the first colour's Lab at 0 and the second's at 3.
  double Difference(const Bytes& first, const Bytes& second) const {
    std::vector<double> device(8), labs(6);
    par.destination->BytesToDevice(first, 0, 255, std::span(device).first(4));
    par.destination->BytesToDevice(second, 0, 255, std::span(device).last(4));
    par.destination->ToLab(device, labs, {.intent = TQor::RenderingIntent::Relative});
    return vect_distance(&labs[0], &labs[3], 3);
  }

  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TProcFac> processes = handle->Get()->GetProcFac();
  TProcLinkPar par = *TProcLinkPar::Make("dorvu", processes->MakeProc("ISOCoated_v2_eci.icc"),
                                         processes->MakeProc("Uncoated press.icc"), {});
};

TEST_F(CleanColours, PrintAloneAndWithoutSteps) {
  // Made while par has no clean colours yet, so it is the measure for the link made below.
  TProcLinkPl before(par);
  par.cleanColors = TCleanColorsSettings(4);
  // The settings for four inks name cyan, magenta and yellow with their pairs; black has to be
  // added.
  par.cleanColors.AddPrimary(3);
  TProcLinkPl clean(par);
  ASSERT_EQ(before.MakeAcceleration() + clean.MakeAcceleration(), 0);

  // As large a difference as the traces of other inks make. Black is printed by all inks at first; its solid
  // is darker than black alone can be.
  const struct {
    std::vector<int> inks;
    int end;
    double difference;
  } cases[]{{{0}, 255, 6}, {{1}, 255, 6}, {{2}, 255, 4}, {{3}, 210, 1.5}, {{0, 1}, 255, 6}, {{1, 2}, 255, 8}};
  for (const auto& [inks, end, difference] : cases) {
    // An int, since a byte could never pass an end of 255 and the loop wouldn't stop.
    for (int byte = 0; byte <= end; ++byte) {
      Bytes in{};
      for (const int ink : inks) in[ink] = byte;
      const Bytes out = Convert(clean, in);
      EXPECT_LE(Difference(out, Convert(before, in)), difference) << inks[0] << " at " << byte;
      if (byte < 17) continue;  // next to the paper, which stays as it is
      for (int ink = 0; ink < 4; ++ink) EXPECT_TRUE(std::ranges::count(inks, ink) || out[ink] == 0) << byte;
    }
    // Starts from the clean colour at 128 and adds another ink from 1 to 59, one byte at a time.
    // Each small step may change the print by 1.2 at most, so the clean colour has to fade into
    // its surroundings without an edge.
    for (int other = 0; other < 4; ++other) {
      if (std::ranges::count(inks, other)) continue;
      Bytes in{};
      for (const int ink : inks) in[ink] = 128;
      for (Bytes last = Convert(clean, in); ++in[other] < 60;) {
        const Bytes next = Convert(clean, in);
        EXPECT_LE(Difference(last, next), 1.2) << inks[0] << " beside " << other << " at " << int(in[other]);
        last = next;
      }
    }
  }
  // An even overprint of three inks is neither a primary nor a pair, and must come out byte for
  // byte as without clean colours.
  const Bytes far{170, 170, 170, 0};
  EXPECT_EQ(Convert(clean, far), Convert(before, far));
}

TEST_F(CleanColours, KeepThePaperThatAProofPrints) {
  par.cleanColors.AddPrimary(0);
  // Of each ink: on white paper, and on a grey one, which lies under solids, too.
  const struct {
    float paper, cyan, yellow;
  } cases[]{{10, 0, 10}, {10, 17, 8}, {10, 34, 5.5}, {10, 85, 0}, {10, 255, 0}, {40, 17, 40}, {40, 255, 40}};
  for (const auto& [paper, cyan, yellow] : cases) {
    // Prints the paper's amount in all four inks whatever colour is asked for, so the solids have
    // the paper's tint, too.
    const auto print = [&](std::span<const std::uint8_t> colours) {
      return std::optional(std::vector<float>(colours.size(), paper));
    };
    const auto cleaner = ColorCleaner::Make(par, {.print = print, .mostInk = 4});
    std::vector<float> printed(4, paper);
    cleaner->Apply(std::array{cyan, 0.F, 0.F, 0.F}, printed);
    // Looks at yellow, which clean cyan doesn't need. On the light paper it fades from 10 to
    // nothing as cyan rises to 85; on the darker one it stays at 40 even under the solid.
    EXPECT_NEAR(printed[2], yellow, 0.5) << cyan << " on " << paper;
  }
}

TEST_F(CleanColours, AreNoneOfInksThatTheProcessesLack) {
  const auto print = [](std::span<const std::uint8_t>) { return std::optional<std::vector<float>>(); };
  // Four inks have the indices 0 to 3, so none of these fits. Nor do the pairs: one has ink 4, the
  // other the same ink twice. A cleaner is made all the same, but with nothing to clean.
  for (const int ink : {-1, 4, 1000}) par.cleanColors.AddPrimary(ink);
  par.cleanColors.AddSecondary(0, 4);
  par.cleanColors.AddSecondary(1, 1);
  const auto cleaner = ColorCleaner::Make(par, {.print = print, .mostInk = 4});
  ASSERT_TRUE(cleaner);
  EXPECT_FALSE(cleaner->HasCleanColours());
}

}  // namespace
