#include <gmock/gmock.h>

#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>

#include "platform/colour/illuminantfactory.h"
#include "platform/colour/labspace.h"
#include "strategy/strategies.h"
#include "tqor/ink.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"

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
  static Amounts Convert(const std::shared_ptr<TColTransf>& strategy, const std::vector<InkHandle>& inks,
                         const Amounts& samples) {
    const int inputs = static_cast<int>(inks.size()), count = static_cast<int>(samples.size()) / inputs;
    if (TQor_ColTransfInitOutputSpace(strategy, inks) != 0) return {};
    const int channels = TQor_ColTransfGetNumberOfOutputInks(strategy);
    std::vector<std::uint8_t> in, out(std::size_t{1} * channels * count);
    for (const double amount : samples) in.push_back(static_cast<std::uint8_t>(std::lround(255 * amount)));
    const int begun = TQor_ColTransfInitConvert(strategy, inks, nullptr, inputs, 0, 255, channels, 0, 255, 1,
                                                0, {}, {}, nullptr, nullptr, nullptr, false);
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
    for (const double amount : sample) device.push_back(1 - amount);
    Lab lab{};
    if (std::ssize(device) == TQor_ProcGetNrInks(process))
      TQor_ProcToLAB(process, relative, device.data(), lab.data(), nullptr, 1);
    return lab;
  }

  static double DifferenceOf(const Lab& a, const Lab& b) {
    return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE2000));
  }

  static StrategyLibrary* library;
};
StrategyLibrary* WholeJobs::library = nullptr;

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

TEST_F(WholeJobs, PrintSpotColoursAsMeasuredOnTheirOwnPress) {
  const Lab wanted{53, 20, 9};
  const InkHandle brand =
      TIDB_GetColorInk(library->handle, "lab", wanted.data(), 0, nullptr, nullptr, "Brand");
  for (const char* const press : {kCoated, kUncoated})
    for (const ColTransfType type : kAllKinds) {
      const auto strategy = library->New(press, press, type);
      strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
      EXPECT_LT(DifferenceOf(wanted, Print(press, Convert(strategy, {brand}, {1}), false)), 0.5)
          << press << ", kind " << static_cast<int>(type);
    }
}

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
      EXPECT_EQ(printed[1], 0) << static_cast<int>(type);
      EXPECT_LT(DifferenceOf(wanted, Print(kSevenInks, printed)), 2) << static_cast<int>(type);
    }
}

TEST_F(WholeJobs, PrintTheSameOnceTheirStrategyIsRead) {
  using TQor::ColTransfInkOption;
  std::vector<InkHandle> inks;
  for (const char* const spot : {"Brick", "Petrol", "Moss", "Plum"})
    inks.push_back(library->Ink("goec", spot));
  Amounts samples;
  for (std::size_t i = 0; i < 500 * inks.size(); ++i) samples.push_back(i * i / 7 % 256 / 255.0);
  for (const char* const press : {kUncoated, kSevenInks, kScreen})
    for (const ColTransfType type : kAllKinds) {
      SCOPED_TRACE(std::string(press) + ", kind " + std::to_string(static_cast<int>(type)));
      const auto strategy = library->New(kCoated, press, type);
      const Amounts values(strategy->GetNumberOfInksInDstProc(), 0.3353);  // hardly less than 169.5 of 255
      strategy->AdvItemAdd(-1, {.ink = inks[0]->GetInkInfo(), .values = values},
                           ColTransfInkOption::CustomValues);
      strategy->AdvItemAdd(-1, {.ink = inks[1]->GetInkInfo()}, ColTransfInkOption::Default);
      strategy->AdvItemAdd(-1, {.ink = inks[2]->GetInkInfo()}, ColTransfInkOption::Default);
      const Amounts printed = Convert(strategy, inks, samples);
      ASSERT_FALSE(printed.empty());
      ASSERT_EQ(strategy->Save("Saved", "w"), 0) << strategy->GetError().text;
      const auto other = TQor_Init(library->copy.root.string(), "", nullptr, false, true);
      EXPECT_TRUE(Convert(TColTransf::Load(other->Get(), type, "Saved"), inks, samples) == printed);
    }
}

TEST_F(WholeJobs, BeginOnlyWithWhatTheyPrintWith) {
  const StrategyLibrary own;
  const auto strategy = own.New();
  strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Sand"), 0);
  const auto begin = [&](int status) {
    EXPECT_EQ(strategy->InitConvert({.inks = {own.Ink("process", "Cyan")}}), status);
    return strategy->GetError();
  };
  EXPECT_EQ(begin(0).text, "");
  strategy->SetProcLinkRefinementFile("Warmer");
  const auto refinement = begin(0);
  EXPECT_TRUE(refinement.isWarning);
  EXPECT_THAT(refinement.text, HasSubstr("refinement Warmer"));
  // Hosts ask so for each ink of a book.
  EXPECT_TRUE(strategy->ConvertInkSolid({"process", "Cyan"}));
  EXPECT_EQ(strategy->GetError().text, refinement.text);

  ASSERT_TRUE(own.Get()->GetInkDatabase()->RemoveInk("pms1000c", "Sand"));
  EXPECT_THAT(begin(-1).text, HasSubstr("lacks the substrate Sand of the ink book pms1000c"));
  strategy->SetOverruleSubstrateColor({}, {});
  const auto lights = own.Get()->GetIlluminantFactory();
  ASSERT_EQ(own.Get()->AddIlluminant(*lights->GetIlluminant("D65")->GetSpectrum(), "Shop"), 0);
  EXPECT_EQ(strategy->SetIlluminantName("Shop"), 0);
  fs::remove(own.Get()->GetPath("cmn", "Shop", "ill", "w"));
  lights->Synchronize();
  EXPECT_THAT(begin(-1).text, HasSubstr("lacks the light Shop"));
}

}  // namespace
