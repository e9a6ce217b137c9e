/*
 * Tests the two kinds of ink curve that a strategy makes. One spaces the tints of a solid evenly
 * by SCTV, which is checked by printing every curve entry. The other shifts input bytes so that a
 * link's table lands nearer to the colour that the link calculates directly, which is checked by
 * comparing both routes in Lab. Bytes count ink upwards to 255, while device values count down
 * from 1 for bare paper, so the helpers convert between them.
 */
#include <cmath>

#include "devicelink/tproc_link_fac.h"
#include "platform/colour/labspace.h"
#include "strategy/strategies.h"
#include "support/press_tints.h"
#include "tqor/library.h"

namespace {

using Lab = std::array<double, 3>;

// A solid may list fewer inks than the press has, and the rest stay at 1, without ink. It must not
// list more, as device has one entry per ink. A solid of 0.8 at tint 0.5 gives 1 - 0.4 = 0.6.
Lab PrintAt(TProc& proc, const std::vector<double>& solid, double tint) {
  std::vector<double> device(proc.GetNrInks(), 1.0);
  for (std::size_t ink = 0; ink < solid.size(); ++ink) device[ink] = 1 - tint * solid[ink];
  Lab lab;
  EXPECT_EQ(proc.ToLab(device, lab, {.intent = TQor::RenderingIntent::Relative}), 0);
  return lab;
}

ByteTable Identity() { return MakeByteTable({}); }

TEST(InkCurves, MakeTintsLookEven) {
  const StrategyLibrary library;
  const std::vector<double> solids[] = {{1}, {0, 0, 1}, {0, 0, 0, 1}, {0.3, 0.8, 0.9, 0.1}, {0.05, 0.1, 0.4}};
  for (const char* press : {kCoated, kUncoated, kSevenInks}) {
    const auto strategy = library.New(kCoated, press);
    const auto proc = strategy->LoadDstProc();
    for (const auto& solid : solids) {
      const auto curve = strategy->MakeSpotLinearizationCurve(solid);
      ASSERT_TRUE(curve);
      const Lab paper = PrintAt(*proc, solid, 0), whole = PrintAt(*proc, solid, 1);
      for (int byte = 0; byte < 256; ++byte) {
        const Lab tint = PrintAt(*proc, solid, (*curve)[byte] / 255.0);
        // The index is the wanted tone and the entry is the tint to print, so entry 51 has to
        // measure 0.2 on the way from paper to solid. The tolerance is just over one byte step
        // (1/255, about 0.0039), which leaves room for rounded entries.
        EXPECT_NEAR(TLabSpace::CalcSCTV(tint, paper, whole), byte / 255.0, 0.005) << press << ' ' << byte;
      }
    }
    // Without ink, paper and solid have the same colour, so there is no scale to even out.
    EXPECT_EQ(strategy->MakeSpotLinearizationCurve(std::vector{0.0}), Identity()) << "nothing to see";
  }
}

// Four inks have 16 points each in the table of a link.
struct SpotLink {
  SpotLink(const StrategyLibrary& library, std::span<const double> tints) {
    constexpr std::string_view kLetters = "rogb";
    // The order of the letters fixes the channel index that Miss and MakeOptimizedInkCurve take.
    for (std::size_t ink = 0; ink < kLetters.size(); ++ink)
      inks.push_back(
          std::make_shared<TInk>(library.Get(), TInk::Description{.type = TInk::Type::Raster},
                                 TRealInk::Make(PrintTints(kLetters.substr(ink, 1), tints, /*gain=*/0.2))));
    const auto source = library.Get()->GetProcFac()->MakeProc({.inks = inks, .alwaysNew = true});
    printed = library.Get()->GetProcFac()->MakeProc(kCoated);
    link = library.Get()->GetProcLinkFac()->MakeProcLink("dorvu", source, printed,
                                                         {.cmykPolicy = TQor::CmykPolicy::Always});
  }

  // How far a tint that goes through the table is from the colour that it is to have.
  double Miss(std::size_t ink, std::uint8_t asked, std::uint8_t converted) const {
    // The exact route: asked 51 becomes 0.8 in the source, and the link calculates the wanted
    // device values without rounding to bytes.
    std::vector<double> source(inks.size(), 1.0), device(4);
    source[ink] = 1 - asked / 255.0;
    EXPECT_EQ(link->CalculateSamples(source, device), 0);
    std::vector<std::uint8_t> in(inks.size()), out(4);
    // The other inks stay at 0, which is no ink in bytes and matches their 1.0 in source.
    in[ink] = converted;
    EXPECT_EQ(link->MakeAcceleration(), 0);
    EXPECT_EQ(link->GetConverter()->Convert({.in = PlanesOf(std::as_const(in).data(), 4),
                                             .inStep = 4,
                                             .out = PlanesOf(out.data(), 4),
                                             .outStep = 4,
                                             .count = 1}),
              0);
    std::vector<double> byTable;
    for (const std::uint8_t byte : out) byTable.push_back(1 - byte / 255.0);
    Lab wanted, is;
    EXPECT_EQ(printed->ToLab(device, wanted, {}) + printed->ToLab(byTable, is, {}), 0);
    return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(wanted, is, {}));
  }

  std::vector<InkHandle> inks;
  std::shared_ptr<TProc> printed;
  std::shared_ptr<TProcLink> link;
};

// Tables find tints by themselves unless the library wants them to be small.
TEST(InkCurves, LetTablesFollowMeasuredTints) {
  const StrategyLibrary library;
  // The setting has to be written and reloaded before SpotLink builds its link.
  ASSERT_TRUE(SaveFile(library.copy.root / "w/cmn/qor.cfg", "[resolutions]\nfastpri4=4\n"));
  ASSERT_EQ(TQor_ReloadConfig(library.handle), 0);
  const auto strategy = library.New();
  const double tints[] = {0, 0.1, 0.3, 0.5, 0.7, 0.9, 1};
  const SpotLink spots(library, tints);
  ASSERT_TRUE(spots.link);
  int better = 0;
  for (std::size_t ink = 0; ink < spots.inks.size(); ++ink) {
    const auto curve = strategy->MakeOptimizedInkCurve(*spots.inks[ink], *spots.link, static_cast<int>(ink));
    ASSERT_TRUE(curve);
    double plain = 0, optimized = 0;
    for (const double tint : tints) {
      // Tint 0 gives byte 255 and tint 1 gives byte 0. The list is symmetric about 0.5, so the
      // bytes still cover the same set of tints.
      const auto byte = static_cast<std::uint8_t>(std::lround(255 * (1 - tint)));
      plain += spots.Miss(ink, byte, byte);
      optimized += spots.Miss(ink, byte, (*curve)[byte]);
    }
    EXPECT_LE(optimized, plain) << ink;
    // An identity curve would pass the check above with equal sums, so at least one ink has to
    // gain.
    better += optimized < plain;
  }
  EXPECT_GT(better, 0);
}

TEST(InkCurves, LeaveTintsThatTablesHold) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  // With 16 points the steps are 1/15, so 0.2 is point 3 and 0.4 is point 6: the table holds these
  // tints exactly. 0.5 would be point 7.5, between two points, so the identity expected for it has
  // to come from the link without a table.
  const double tints[] = {0, 0.2, 0.4, 0.6, 0.8, 1}, others[] = {0, 0.5, 1};
  const SpotLink exact(library, tints), other(library, others);
  TProcLink withoutTable(exact.link->GetProcLinkPar());
  EXPECT_EQ(strategy->MakeOptimizedInkCurve(*exact.inks[0], *exact.link, 0), Identity());
  EXPECT_EQ(strategy->MakeOptimizedInkCurve(*other.inks[0], withoutTable, 0), Identity());
  // An empty result differs from the identity: here no curve can be worked out at all.
  EXPECT_FALSE(strategy->MakeOptimizedInkCurve(*library.Ink("pms1000c", "Brick"), *exact.link, 0))
      << "has no measured tints";
}

}  // namespace
