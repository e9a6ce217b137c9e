/*
 * Checks the plates that jobs print, as bytes and not as colours. Strategies come from the fixture
 * for jobs and get items, extra inks, a paper colour or a refinement; then a few pixels are
 * converted and the bytes compared with fixed numbers or with those of a similar job. The tests
 * cover custom values of opaque inks, the paper beside spot inks, the list of inks in use, and
 * plates that stay empty.
 */
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/job/strategy_jobs.h"

using Option = TQor::ColTransfInkOption;

namespace {

// What jobs print beyond the colours of their page, and beside them.
class Plates : public StrategyJobs {
 protected:
  static InkHandle Colour(const std::array<double, 3>& lab, double opacity = 0) {
    return library->Get()->GetInkDatabase()->NewColorInk("lab", lab, opacity);
  }
};

// Its colour on paper says nothing of what they print.
TEST_F(Plates, HaveTheCustomValuesOfOpaqueInksWhateverLiesUnderThem) {
  const InkHandle white = Colour({95, 0, -2}, 1), black = library->Ink("process", "Black");
  for (const ColTransfType type : kAllKinds)
    for (const RenderingIntent intent : {RenderingIntent::Relative, RenderingIntent::Absolute}) {
      const auto strategy = New(type, intent);
      strategy->AddExtraOutputInk({"ClassicColors", "Red"});
      // Red becomes the fifth custom value, after the four process inks.
      ASSERT_EQ(strategy->AddExtraOutputInkToCustomValues(0), 4);
      ASSERT_EQ(strategy->SetInksForMC({{"process", "Yellow"}}, {}, {}, {}), 0);
      // The extra ink and the double strike come last, if there are any.
      const struct {
        std::array<double, 5> values;
        Bytes printed;
      } cases[] = {{{-0.2, 1.0, 0.8, 0.6, 0.4}, {255, 0, 51, 102, 153, 51}},
                   {{-0.2, 1.0, 0.8, 0.6, 1.0}, {255, 0, 51, 102, 51}},
                   {{0.2, 1.0, 0.8, 0.6, 0.4}, {204, 0, 51, 102, 153}}};
      for (const auto& [values, wanted] : cases) {
        ASSERT_EQ(
            strategy->AdvItemAdd(-1, {.ink = white->GetInkInfo(), .values = values}, Option::CustomValues),
            0);
        // Without and with full black below: the opaque white has to print the same plates over
        // both.
        for (const std::uint8_t under : {0, 255}) {
          const Bytes printed = Convert(*strategy, {.inks = {black, white}}, {under, 255});
          EXPECT_LE(FindMostChange(printed, wanted), 1)
              << static_cast<int>(type) << " " << static_cast<int>(intent) << testing::PrintToString(printed);
        }
        // The strategy serves all cases, so the item goes before the next one adds its own for the
        // same ink.
        strategy->AdvItemDelete(0);
      }
    }
}

TEST_F(Plates, HaveTheSamePaperBesideSpotInksAsAlone) {
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, RenderingIntent::Absolute);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    // The paper has a colour of its own, so with absolute intent even a pixel without ink can have
    // something to print.
    ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Sand"), 0);
    const ConversionRequest job{.inks = {Spot("Moss")}};
    // Two pixels, bare paper and the solid. Only the four bytes of the first are kept and must
    // equal those of a job with bare paper alone.
    Bytes beside = Convert(*strategy, job, {0, 255});
    beside.resize(4);
    EXPECT_EQ(beside, Convert(*strategy, job, {0})) << static_cast<int>(type);
  }
}

// Hosts leave out the plates of the other channels.
TEST_F(Plates, AreToldAsUsedWhereverTheyPrint) {
  using Channels = TColTransf::Channels;
  const TQor::InkInfo yellow("process", "Yellow");
  // The same correction of 6 in all places, four for each region.
  const std::vector<int> corrections(4 * TProcLinkRefinement::kRegions, 6);
  const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections);
  ASSERT_EQ(library->Get()->GetProcLinkRefinementFactory()->Save(*refinement, "More"), 0);
  const struct {
    const char *name, *refinement;
    RenderingIntent intent;
    bool isFree;  // the yellow, for the strategy
    std::vector<bool> inkMask;
  } cases[] = {{"paper", "", RenderingIntent::Absolute, false, {}},
               {"mask of the host", "", RenderingIntent::Relative, true, {true, true, true, true}},
               {"refinement", "More", RenderingIntent::Absolute, false, {}}};
  for (const ColTransfType type : {ColTransfType::Orlend, ColTransfType::Digital})
    for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids})
      for (const auto& [name, refinementName, intent, isFree, inkMask] : cases) {
        const auto strategy = New(type, intent);
        strategy->SetInksOrSolidsMatch(match);
        strategy->SetProcLinkRefinementFile(refinementName);
        if (isFree) {
          ASSERT_EQ(strategy->SetInksForMC({yellow}, {}, {}, {}), 0);
        }
        // Starts with bare paper, where a channel may print although the spot ink doesn't.
        const Bytes page{0, 40, 128, 255};
        Bytes printed(4 * page.size());
        ASSERT_EQ(strategy->InitConvert({.inks = {Spot("Plum")}, .outStep = 4, .inkMask = inkMask}), 0);
        ASSERT_EQ(strategy->ConvertAligned(page.data(), printed.data(), static_cast<int>(page.size())), 0);
        // Asked between converting and EndConvert, while the job is still set up.
        const auto used = strategy->GetNamesOfOutputInks(Channels::used, TColTransf::McInks::included),
                   all = strategy->GetNamesOfOutputInks(Channels::all, TColTransf::McInks::included);
        // Byte i belongs to pixel i / 4 and to channel i % all.size(), so byte 6 is the third
        // channel of the second pixel. A channel may be listed as used and stay empty, but not
        // print without being listed.
        for (std::size_t i = 0; i < printed.size(); ++i)
          EXPECT_TRUE(printed[i] == 0 || std::ranges::count(used, all[i % all.size()]) > 0)
              << name << ": " << all[i % all.size()].GetInkName() << " of a pixel " << int{page[i / 4]}
              << ", " << static_cast<int>(type) << static_cast<int>(match);
        strategy->EndConvert(TColTransf::SpotLinks::keep);
      }
}

// Dark colours of the page show through solids on board, whichever plates lie empty between them.
TEST_F(Plates, ThatAreEmptyLeaveDarkPagesUnderSolidsAsTheyAre) {
  const InkHandle black = library->Ink("process", "Black"), orange = library->Ink("ClassicColors", "Orange"),
                  navy = Colour({30, 10, -40});
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Digital}) {
    const auto strategy = New(type, RenderingIntent::Absolute, kUncoated, kSevenInks);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Brick"), 0);
    // Seven values for the seven inks: the first in full, the second by half, the others not at
    // all.
    const std::array values{0.0, 0.5, 1.0, 1.0, 1.0, 1.0, 1.0};
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = navy->GetInkInfo(), .values = values}, Option::CustomValues),
              0);
    // Orange is kept as an ink of the output, while Moss below has no item, so both sorts of
    // unused ink are tried.
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = orange->GetInkInfo()}, Option::KeepInOutput), 0);
    // Three pixels of a dark page under navy, twice as a solid and once at 100.
    const Bytes printed = Convert(*strategy, {.inks = {black, navy}}, {255, 255, 220, 255, 250, 100});
    for (const InkHandle& unused : {Spot("Moss"), orange})
      EXPECT_EQ(Convert(*strategy, {.inks = {black, unused, navy}}, {255, 0, 255, 220, 0, 255, 250, 0, 100}),
                printed)
          << static_cast<int>(type) << " " << unused->GetName();
  }
}

}  // namespace
