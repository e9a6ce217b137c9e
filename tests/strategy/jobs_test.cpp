/*
 * Converts amounts of ink with a strategy, through the calls that hosts use, and judges the
 * printed amounts by the colour they give on the press. Convert returns amounts from 0 to 1, Print
 * turns them into Lab, and DifferenceOf compares that with the colour wanted. Convert gives
 * nothing when a step fails, so tests check the size of its result or rely on Print, which then
 * gives a Lab of zeros. One library serves the suite, and the processes and strategies that tests
 * save stay in it; the last test changes its library by removing things, so it makes its own.
 */
#include <gmock/gmock.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <functional>
#include <numeric>

#include "platform/colour/illuminantfactory.h"
#include "platform/colour/labspace.h"
#include "strategy/strategies.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

// Whole jobs, as hosts convert them: what must a sheet look like?

namespace {

using testing::HasSubstr;
using TQor::ColTransfType;

constexpr std::array kAllKinds{ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital,
                               ColTransfType::Proof};

class WholeJobs : public testing::Test {
 protected:
  static void SetUpTestSuite() { library = new StrategyLibrary; }
  static void TearDownTestSuite() { delete std::exchange(library, nullptr); }

  // Amounts of ink from 0 to 1, all inks of a sample side by side. Nothing when that fails.
  using Amounts = std::vector<double>;
  enum class Tables { made, none };
  static Amounts Convert(const std::shared_ptr<TColTransf>& strategy, const std::vector<InkHandle>& inks,
                         const Amounts& samples, Tables tables = Tables::made) {
    const int inputs = static_cast<int>(inks.size()), count = static_cast<int>(samples.size()) / inputs;
    // The output space has to be set before the channels are counted, as their number sizes the
    // output.
    if (TQor_ColTransfInitOutputSpace(strategy, inks) != 0) return {};
    const int channels = TQor_ColTransfGetNumberOfOutputInks(strategy);
    // Beginning with a std::size_t makes the whole product one, so it is not computed as int.
    std::vector<std::uint8_t> in, out(std::size_t{1} * channels * count);
    // Rounds to the nearest byte: 0.7 is 178.5 in theory and becomes 178 or 179, depending on how
    // the product comes out in floating point.
    for (const double amount : samples) in.push_back(static_cast<std::uint8_t>(std::lround(255 * amount)));
    const int begun = TQor_ColTransfInitConvert(strategy, inks, nullptr, inputs, 0, 255, channels, 0, 255, 1,
                                                0, {}, {}, nullptr, nullptr, nullptr, tables == Tables::none);
    // The conversion runs only if it has begun. Either failure gives an empty result, which cannot
    // be taken for a sheet without ink, as that has zeros.
    if (begun != 0 || TQor_ColTransfConvertAligned(strategy, in.data(), out.data(), count) != 0) return {};
    TQor_ColTransfEndConvert(strategy, true);
    Amounts printed;
    for (const std::uint8_t byte : out) printed.push_back(byte / 255.0);
    return printed;
  }

  // The colour of one sample, relative to the paper or as it is measured.
  using Lab = std::array<double, 3>;
  static Lab Print(const char* press, const Amounts& sample, bool relative = true) {
    const auto process = TQor_ProcDBNew(library->handle, press);
    Amounts device;
    // Amounts count from paper up, device values from the solid: 0.7 of an ink becomes 0.3.
    for (const double amount : sample) device.push_back(1 - amount);
    Lab lab{};
    // A sample with the wrong number of inks, such as an empty one from a failed Convert, is not
    // looked up. Its Lab stays at zeros, far from the colours that tests want, so the comparison
    // fails instead of reading past the end.
    if (std::ssize(device) == TQor_ProcGetNrInks(process))
      TQor_ProcToLAB(process, relative, device.data(), lab.data(), nullptr, 1);
    return lab;
  }

  static double DifferenceOf(const Lab& a, const Lab& b) {
    // The library gives the square of the difference, hence the root.
    return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE2000));
  }

  static StrategyLibrary* library;
};
StrategyLibrary* WholeJobs::library = nullptr;

// The solid of a spot ink must look the same on presses with different inks. Both colours are
// taken relative to the paper, so the papers themselves do not count.
TEST_F(WholeJobs, PrintSpotColoursAsTheirInks) {
  for (const char* const ink : {"Plum", "Petrol"}) {
    const InkHandle spot = library->Ink("goec", ink);
    Lab wanted;
    ASSERT_EQ(TInk_GetLabValue(spot, true, wanted.data(), nullptr), 0);
    for (const char* const press : {kCoated, kSevenInks, kScreen})
      for (const ColTransfType type : kAllKinds)
        EXPECT_LT(
            DifferenceOf(wanted, Print(press, Convert(library->New(kCoated, press, type), {spot}, {1}))), 2.5)
            << ink << " on " << press << ", kind " << static_cast<int>(type);
  }
}

// Whatever its inks are, they print what comes nearest to the colours of a page.
TEST_F(WholeJobs, BeginOnAnyPress) {
  using Inks = std::vector<InkHandle>;
  const auto spot = [](const char* name) { return library->Ink("ClassicColors", name); };
  const InkHandle petrol = library->Ink("pms1000c", "Petrol"), plum = library->Ink("goec", "Plum"),
                  red = spot("Red");
  const Inks cmyk = TQor_ProcGetInks(TQor_ProcDBNew(library->handle, kCoated));
  const auto join = [](Inks inks, const Inks& others) {
    inks.insert(inks.end(), others.begin(), others.end());
    return inks;
  };
  // The last field is the place of black among the inks, counted from 0, or -1 without black. With
  // two inks before CMYK, black is at 2 + 3 = 5.
  const struct {
    const char* name;
    Inks inks;
    int black;
  } presses[] = {{"CMYK and an unusual ink", join(cmyk, {petrol}), 3},
                 {"Unusual inks before CMYK", join({plum, petrol}, cmyk), 5},
                 {"Spot inks alone", {petrol, red}, -1},
                 {"One spot ink", {petrol}, -1},
                 {"Black alone", {cmyk[3]}, 0},
                 {"Black and a spot ink", {cmyk[3], petrol}, 0},
                 {"Without black", {cmyk[0], cmyk[1], cmyk[2]}, -1},
                 {"Eight inks", join(cmyk, {red, spot("Green"), spot("Blue"), spot("Violet")}), 3}};
  // Each colour below has six amounts: four for CMYK, then red at 4 and petrol at 5.
  const Inks page = join(cmyk, {red, petrol});
  const Amounts colours[] = {
      {0, 0, 0, 0, 1, 0}, {0, 0, 0, 0, 0, 1}, {0, 0, 0, 1, 0, 0}, {0, 0.7, 0.7, 0, 0, 0}};
  for (const auto& [name, inks, black] : presses) {
    // The process must be saved under its name first, because the strategies and Print find it by
    // that name.
    const auto press = TQor_ProcNew(library->handle, inks, black, "");
    ASSERT_EQ(TQor_ProcSave(press, name), 0) << name;
    // Tells how much further the print is from the wanted colour than the best this press can do.
    // If the nearest is 30 away and the print 31, the result is 1, so a press is not blamed for
    // colours it cannot reach.
    const auto distance = [&](const Amounts& colour, const Amounts& printed) {
      Lab wanted = Print(kCoated, {colour.begin(), colour.begin() + 4}, false);
      // A spot ink replaces the colour of the first four amounts altogether, so a colour of the
      // page should have either process inks or one spot ink.
      for (std::size_t ink = 4; ink < page.size(); ++ink)
        if (colour[ink] > 0) TInk_GetLabValue(page[ink], false, wanted.data(), nullptr);
      Amounts nearest(inks.size());
      TQor_ProcFromLAB(press, false, wanted.data(), nearest.data());
      // The process answers in device values, which are turned into amounts so that both
      // candidates pass through the same Print.
      for (double& value : nearest) value = 1 - value;
      const auto to = [&](const Amounts& amounts) {
        const Lab lab = Print(name, amounts, false);
        // This is the plain distance in Lab, not the CIE2000 difference used elsewhere.
        return std::hypot(lab[0] - wanted[0], lab[1] - wanted[1], lab[2] - wanted[2]);
      };
      return to(printed) - to(nearest);
    };
    for (const ColTransfType type : kAllKinds) {
      const auto strategy = library->New(kCoated, name, type);
      EXPECT_EQ(strategy->GetError().text, "") << name;
      for (const Amounts& colour : colours) {
        const Amounts printed = Convert(strategy, page, colour, Tables::none);
        // Print would give zeros for a sample of another size, so the count is checked before the
        // colour.
        ASSERT_EQ(printed.size(), inks.size()) << name << ": " << strategy->GetError().text;
        EXPECT_LT(distance(colour, printed), 2)
            << name << ", kind " << static_cast<int>(type) << ": " << testing::PrintToString(colour)
            << " prints " << testing::PrintToString(printed);
      }
    }
  }
}

// A destination without inks is reported as a warning when the strategy is made, and the reason
// must still be there after a spot ink has failed. Process inks convert all the same.
TEST_F(WholeJobs, TellAtOnceThatColoursPrintNoSpotInks) {
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = library->New(kCoated, "lab", type);
    const std::string reason = "lab has colours in place of inks";
    EXPECT_TRUE(strategy->GetError().isWarning);
    EXPECT_NE(strategy->GetError().text.find(reason), std::string::npos) << strategy->GetError().text;
    EXPECT_TRUE(Convert(strategy, {library->Ink("goec", "Plum")}, {1}).empty());
    EXPECT_NE(strategy->GetError().text.find(reason), std::string::npos) << strategy->GetError().text;
    EXPECT_FALSE(Convert(strategy, {library->Ink("process", "Cyan")}, {1}).empty());
  }
}

// Text in black prints with black, whatever a strategy is set to. Only the table of a profile has its own
// way.
TEST_F(WholeJobs, PrintBlackTextWithBlack) {
  using TQor::BlackGeneration;
  using TQor::CmykPolicy;
  // Each entry changes one setting of a fresh strategy, so none of them builds on another. The
  // flag marks those after which black text must print with black on the seven inks as well.
  const struct {
    const char* name;
    std::function<void(const std::shared_ptr<TColTransf>&)> set;
    bool leavesTable = false;  // of a profile for seven inks
  } settings[] = {
      {"nothing", [](auto) {}},
      {"four inks", [](auto s) { TQor_ColTransfSetCMYKPolicy(s, CmykPolicy::Always, CmykPolicy::Off, 0); },
       true},
      {"all inks", [](auto s) { TQor_ColTransfSetCMYKPolicy(s, CmykPolicy::Off, CmykPolicy::Off, 0); }},
      {"four inks for spot colours",
       [](auto s) { TQor_ColTransfSetCMYKPolicy(s, CmykPolicy::Off, CmykPolicy::Always, 0); }},
      {"separation", [](auto s) { s->SetBlackGeneration(BlackGeneration::Separation); }},
      {"black apart", [](auto s) { s->SetBlackGeneration(BlackGeneration::Black); }},
      {"same amount", [](auto s) { s->SetBlackGeneration(BlackGeneration::SameAmount); }},
      {"same black", [](auto s) { s->SetBlackGeneration(BlackGeneration::SamePure); }},
      {"most black", [](auto s) { s->SetBlackGeneration(BlackGeneration::Maximum); }},
      {"black of the process", [](auto s) { s->SetBlackGeneration(BlackGeneration::OfProcess); }},
      {"a set", [](auto s) { s->SetProcessGCRByName("GCR light"); }, true},
      {"by colour", [](auto s) { s->SetProcessUseB2A(false); }, true},
      {"black point", [](auto s) { s->SetBlackPointCompensation(true); }},
      {"limit", [](auto s) { s->SetMaxCoverage(250); }},
      {"gamut mapping", [](auto s) { s->SetGamutMappingTechnique(TQor::GamutMapping::AlongHue); }},
      {"absolute", [](auto s) { s->SetRenderingIntent(TQor::RenderingIntent::Absolute); }},
      {"unified", [](auto s) { s->SetForceUseUnifiedDeviceLinksForProcess(true); }}};
  const InkHandle black = library->Ink("process", "Black");
  for (const char* const press : {"Sample press", "CMYKOGV_ClassicColors", kSevenInks})
    for (const ColTransfType type : kAllKinds)
      for (const auto& [name, set, leavesTable] : settings) {
        // Compares pointers, not text. That works because the list above holds kSevenInks itself;
        // the same name written out there might not match.
        if (press == kSevenInks && !leavesTable) continue;
        const auto strategy = library->New(kCoated, press, type);
        set(strategy);
        const Amounts printed = Convert(strategy, {black}, {1}, Tables::none);
        // The fourth channel, black on these presses, is read below, so there must be at least
        // four.
        ASSERT_GE(printed.size(), 4) << strategy->GetError().text;
        // The sum of all inks but black. The limit of 0.5 holds for them together, not for each.
        const double others = std::reduce(printed.begin(), printed.end()) - printed[3];
        EXPECT_TRUE(printed[3] > 0.98 && others < 0.5) << press << ", kind " << static_cast<int>(type) << ", "
                                                       << name << ": " << testing::PrintToString(printed);
      }
}

// A colour known only by its Lab values must be met when source and destination are the same
// press, whatever its paper.
TEST_F(WholeJobs, PrintSpotColoursAsMeasuredOnTheirOwnPress) {
  const Lab wanted{53, 20, 9};
  const InkHandle brand =
      TIDB_GetColorInk(library->handle, "lab", wanted.data(), 0, nullptr, nullptr, "Brand");
  for (const char* const press : {kCoated, kUncoated})
    for (const ColTransfType type : kAllKinds) {
      const auto strategy = library->New(press, press, type);
      // The ink is given as measured, so the intent is absolute and Print is told not to count
      // from the paper. If only one of the two were relative, the colour of the paper would show
      // up as a difference.
      strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
      EXPECT_LT(DifferenceOf(wanted, Print(press, Convert(strategy, {brand}, {1}), false)), 0.5)
          << press << ", kind " << static_cast<int>(type);
    }
}

// An ink that is excluded must not print at all, and the remaining ones must still reach the
// colour, with stabilized builds and without.
TEST_F(WholeJobs, PrintSpotColoursWithoutInksThatAreLeftFree) {
  const InkHandle blue = library->Ink("ClassicColors", "Blue");
  Lab wanted;
  ASSERT_EQ(TInk_GetLabValue(blue, true, wanted.data(), nullptr), 0);
  for (const bool isStable : {false, true})
    for (const ColTransfType type : kAllKinds) {
      const auto strategy = library->New(kCoated, kSevenInks, type);
      TQor_ColTransfSetUseStabilizeColorBuilds(strategy, isStable);
      ASSERT_EQ(TQor_ColTransfSetInksForMC(strategy, {{"process", "Magenta"}}, {}, {}, nullptr, nullptr), 0);
      const Amounts printed = Convert(strategy, {blue}, {1});
      ASSERT_EQ(printed.size(), 7) << static_cast<int>(type);
      // Magenta is the second channel, and it must be exactly 0: even a trace would need its
      // plate.
      EXPECT_EQ(printed[1], 0) << static_cast<int>(type);
      EXPECT_LT(DifferenceOf(wanted, Print(kSevenInks, printed)), 2) << static_cast<int>(type);
    }
}

// A strategy must survive saving and reading so well that each byte of a conversion stays the
// same.
TEST_F(WholeJobs, PrintTheSameOnceTheirStrategyIsRead) {
  using TQor::ColTransfInkOption;
  std::vector<InkHandle> inks;
  for (const char* const spot : {"Brick", "Petrol", "Moss", "Plum"})
    inks.push_back(library->Ink("goec", spot));
  Amounts samples;
  // Gives 500 samples with spread but repeatable amounts in steps of a byte. For i = 50, 2500 / 7
  // is 357, which leaves 101 of 256, so the amount is 101 / 255.
  for (std::size_t i = 0; i < 500 * inks.size(); ++i) samples.push_back(i * i / 7 % 256 / 255.0);
  for (const char* const press : {kUncoated, kSevenInks, kScreen})
    for (const ColTransfType type : kAllKinds) {
      SCOPED_TRACE(std::string(press) + ", kind " + std::to_string(static_cast<int>(type)));
      const auto strategy = library->New(kCoated, press, type);
      // Counted from the paper, the amount is 255 * (1 - 0.3353) = 169.4985, which rounds to 169.
      // Saved as 0.335 it would be 169.575 and round to 170, so lost digits can show in the bytes.
      const Amounts values(strategy->GetNumberOfInksInDstProc(), 0.3353);  // hardly less than 169.5 of 255
      // The first ink has values of its own, the next two have default entries, and the fourth has
      // none, so reading must restore each kind.
      strategy->AdvItemAdd(-1, {.ink = inks[0]->GetInkInfo(), .values = values},
                           ColTransfInkOption::CustomValues);
      strategy->AdvItemAdd(-1, {.ink = inks[1]->GetInkInfo()}, ColTransfInkOption::Default);
      strategy->AdvItemAdd(-1, {.ink = inks[2]->GetInkInfo()}, ColTransfInkOption::Default);
      const Amounts printed = Convert(strategy, inks, samples);
      // Without this, two failed conversions would both be empty and count as equal.
      ASSERT_FALSE(printed.empty());
      ASSERT_EQ(strategy->Save("Saved", "w"), 0) << strategy->GetError().text;
      // A second instance on the same folder has to read the strategy from its file, not from the
      // memory of the first.
      const auto other = TQor_Init(library->copy.root.string(), "", nullptr, false, true);
      EXPECT_TRUE(Convert(TColTransf::Load(other->Get(), type, "Saved"), inks, samples) == printed);
    }
}

// Something missing that a job can do without gives a warning, and the job begins. A missing
// substrate or light stops it, with its name in the text.
TEST_F(WholeJobs, BeginOnlyWithWhatTheyPrintWith) {
  // The test removes an ink and a light, which the other tests of the suite should not lose.
  const StrategyLibrary own;
  const auto strategy = own.New();
  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Sand"), 0);
  // Begins a job with the same single ink each time, so that only the settings changed in between
  // decide the outcome.
  const auto begin = [&](int status) {
    EXPECT_EQ(strategy->InitConvert({.inks = {own.Ink("process", "Cyan")}}), status);
    return strategy->GetError();
  };
  // Shows that the strategy begins without a message while its substrate exists. Otherwise the
  // messages below could have another cause.
  EXPECT_EQ(begin(0).text, "");
  strategy->SetProcLinkRefinementFile("Warmer");
  const auto refinement = begin(0);
  EXPECT_TRUE(refinement.isWarning);
  EXPECT_THAT(refinement.text, HasSubstr("refinement Warmer"));
  // Hosts ask so for each ink of a book.
  EXPECT_TRUE(strategy->ConvertInkSolid({"process", "Cyan"}));
  EXPECT_EQ(strategy->GetError().text, refinement.text);

  // The substrate is removed after the strategy has accepted it, so its absence has to be noticed
  // when the job begins. The refinement is still missing here, but the error must take the place
  // of its warning.
  ASSERT_TRUE(own.Get()->GetInkDatabase()->RemoveInk("pms1000c", "Sand"));
  EXPECT_THAT(begin(-1).text, HasSubstr("lacks the substrate Sand of the ink book pms1000c"));
  // Takes the substrate back, or the next start would still fail for it and say nothing about the
  // light.
  strategy->SetOverruleSubstrateColor({}, {});
  const auto lights = own.Get()->GetIlluminantFactory();
  ASSERT_EQ(own.Get()->AddIlluminant(*lights->GetIlluminant("D65")->GetSpectrum(), "Shop"), 0);
  // The light has to exist at this point for the name to be accepted. Only then is its file
  // removed.
  EXPECT_EQ(strategy->SetIlluminantName("Shop"), 0);
  fs::remove(own.Get()->GetPath("cmn", "Shop", "ill", "w"));
  // Lets the factory take note of the removed file before the next job begins.
  lights->Synchronize();
  EXPECT_THAT(begin(-1).text, HasSubstr("lacks the light Shop"));
}

}  // namespace
