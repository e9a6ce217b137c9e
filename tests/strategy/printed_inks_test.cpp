/*
 * Checks the ways of finding inks for a colour against the limits of a request, and checks that
 * the order of a press's inks makes no difference. The first test crosses several kinds of press
 * with several limits, prints random samples within each limit, and asks every road for inks that
 * come near a colour. The fixture behind the other two builds one press twice from a single chart,
 * the second time with its columns reordered, and compares conversions to it and from it. Device
 * values run from 0 for solid ink to 1 for none, while the links take values up to 255.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "devicelink/limits/clean_colors_settings.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "process/tproc_part.h"
#include "strategy/stabilizer/tstabilizer.h"
#include "support/charts.h"
#include "support/sample_library.h"
#include "tqor/cgats.h"
#include "tqor/devicelink.h"
#include "tqor/ink.h"
#include "tqor/library.h"
#include "tqor/measured.h"
#include "tqor/process.h"

namespace {

using Lab = std::array<double, 3>;
using Values = std::vector<double>;
using Bytes = std::vector<std::uint8_t>;
using Options = TProc::FromLabOptions;

struct NamedPress {
  const char* name;
  std::shared_ptr<TProc> proc;
};

// Covers presses read from profiles, the same on a cream background, sets of single inks, and
// parts of larger presses. The part with inks 3 and 1 has no index 3 of its own, so code that
// expects black there fails on it.
std::vector<NamedPress> MakePresses(const std::shared_ptr<TLibrary>& library) {
  const auto processes = library->GetProcFac();
  const auto inks = library->GetInkDatabase();
  const auto ofInks = [&](const std::vector<TQor::InkInfo>& names) {
    // Black is at index 3 in both lists, because orange is appended after it.
    TProcInk::Inks made{.inks = {}, .kInk = 3};
    for (const auto& name : names) made.inks.push_back(inks->NewInkByInfo(name));
    return std::make_shared<TProcInk>(library, made);
  };
  const std::vector<TQor::InkInfo> cmyk{
      {"process", "Cyan"}, {"process", "Magenta"}, {"process", "Yellow"}, {"process", "Black"}};
  auto five = cmyk;
  five.emplace_back("ClassicColors", "Orange");
  const auto four = processes->MakeProc("ISOCoated_v2_eci.icc");
  const auto seven = processes->MakeProc("Seven inks.icc");
  const auto cream = inks->NewColorInk("lab", std::array{80.0, -2.0, 15.0}, 1);
  return {{"four inks", four},
          {"seven inks", seven},
          {"four inks on cream", TQor_ProcCopyWithBackground(four, cream)},
          {"seven inks on cream", TQor_ProcCopyWithBackground(seven, cream)},
          {"process of four inks", ofInks(cmyk)},
          {"process of five inks", ofInks(five)},
          {"two of four", std::make_shared<TProcPart>(four, std::vector{3, 1}, "two")},
          {"five of seven", std::make_shared<TProcPart>(seven, std::vector{0, 1, 2, 3, 5}, "five")}};
}

struct Limit {
  const char* name;
  InkLimits inks;
};

// A mask holds true for each ink that may print. Black is looked up with GetKInk, since parts of a
// press may have it elsewhere, and the count of three is capped for the press of two inks.
std::vector<Limit> LimitsOf(const TProc& proc) {
  const std::size_t count = proc.GetNrInks();
  std::vector<bool> all(count, true), noBlack = all, noLast = all, cmy(count, false);
  noBlack[proc.GetKInk()] = false;
  noLast.back() = false;
  std::fill_n(cmy.begin(), std::min<std::size_t>(count, 3), true);
  return {{"none", {}},
          {"no black", {.mask = noBlack}},
          {"not the last", {.mask = noLast}},
          {"the first three", {.mask = cmy}},
          {"the first four", proc.KeepToCmyk({})},
          {"240 %", {.maxCoverage = 240}}};
}

// Sums the ink in percent, counting from 1 as no ink: the values 0, 0.5, 1 and 1 give 100 * (4 -
// 2.5) = 150.
double TotalOf(std::span<const double> device) {
  return 100 * (std::ssize(device) - std::reduce(device.begin(), device.end(), 0.0));
}

double Difference(const double* a, const double* b) {
  return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]);
}

// Prints of any inks within the limit, many of them solid or without some.
Values PrintAny(TProc& proc, const InkLimits& limits, int count) {
  std::mt19937 random(1);
  // The range reaches beyond 0 to 1 so that clamping makes about a quarter of the values solid and
  // a quarter empty, which puts many samples on the edges of what the press can print.
  std::uniform_real_distribution<double> anyValue(-0.5, 1.5);
  const int inks = proc.GetNrInks();
  Values devices, labs(3 * count);
  for (int i = 0; i < count; ++i) {
    Values device(inks);
    for (int ink = 0; ink < inks; ++ink)
      device[ink] = limits.Allows(ink) ? std::clamp(anyValue(random), 0.0, 1.0) : 1;
    const double total = TotalOf(device);
    // Scales all inks by one factor, which keeps their proportions and lands on the limit. With a
    // total of 300 and a limit of 240, a solid ink goes from 0 to 0.2, that is 80 %. The total has
    // to be taken before the loop changes the values.
    if (limits.maxCoverage > 0 && total > limits.maxCoverage)
      for (double& value : device) value = 1 - (1 - value) * limits.maxCoverage / total;
    devices.insert(devices.end(), device.begin(), device.end());
  }
  EXPECT_EQ(proc.ToLab(devices, labs, {}), 0);
  return labs;
}

// One way to find inks for a colour. It fills device and returns 0, or returns 1 where it does not
// apply to the press, which the test skips; other results fail.
struct Road {
  const char* name;
  std::function<int(TProc& proc, ColorIn lab, const InkLimits& limits, std::span<double> device)> find;
};

std::vector<Road> MakeRoads(const std::shared_ptr<TLibrary>& library) {
  constexpr TQor::Resolution kFine{2};
  const auto fromLab = [=](bool byTable) {
    return [=](TProc& proc, ColorIn lab, const InkLimits& limits, std::span<double> device) {
      return proc.FromLab(lab, device, {},
                          {.resolution = kFine, .limits = limits, .prefersProfileTable = byTable});
    };
  };
  const auto ink = [=](TProc& proc, ColorIn lab, const InkLimits& limits, std::span<double> device) {
    if (!proc.IsDatabaseProc() || proc.GetWFC()) return 1;  // hosts ask for it by name
    return TInk_GetValue(library->GetInkDatabase()->NewColorInk("lab", lab, 0), proc.GetName().c_str(),
                         device.data(), nullptr, TQor::RenderingIntent::Absolute, nullptr,
                         TQor::GamutMapping::Default, kFine, TQor::CmykPolicy::Off, 0, limits.mask,
                         limits.maxCoverage);
  };
  const auto match = [](TProc& proc, ColorIn lab, const InkLimits& limits, std::span<double> device) {
    const auto found = proc.MatchLabGuess(lab, {.limits = limits}, {});
    // The match answers in percent of ink, so 30 becomes the device value 0.7.
    std::ranges::transform(found.inks, device.begin(), [](double percent) { return 1 - percent / 100; });
    return 0;
  };
  const auto build = [](TProc& proc, ColorIn lab, const InkLimits& limits, std::span<double> device) {
    // Takes shared ownership of the press, so the press must already be held by a shared_ptr, as
    // those of MakePresses are.
    TStabilizer stabilizer(proc.shared_from_this());
    if (stabilizer.GetStatus() != TStabilizer::done) return 1;  // it knows sets of standard inks alone
    return static_cast<int>(
        stabilizer.GenerateBestMatchColorBuild({}, lab, device, {.limits = limits}, TStabilizer::dontRefine));
  };
  return {{"colour", fromLab(false)},
          {"colour by the table", fromLab(true)},
          {"ink", ink},
          {"match", match},
          {"build", build}};
}

}  // namespace

// Whatever finds inks for a colour prints none that the request forbids, and no more in all than it allows.
// Hardly any other print within the limit is nearer.
TEST(PrintedInks, KeepTheLimitsOfEveryRequest) {
  constexpr int kPrints = 5000, kPrintable = 6;
  constexpr double kSame = 1e-6;
  constexpr double kNear = 8;  // tables of many inks are coarse, and vivid colours keep their lightness
  const auto opened = TQor_Init(SampleLibrary().string());
  const auto roads = MakeRoads(opened->Get());
  for (const auto& [press, proc] : MakePresses(opened->Get()))
    for (const auto& [limit, limits] : LimitsOf(*proc)) {
      const Values prints = PrintAny(*proc, limits, kPrints);
      // The first two colours, a near black and a vivid orange, may lie outside what a limit
      // allows. The others are taken from the samples themselves, so their nearest print is at
      // distance 0 and a road must come within kNear of them.
      std::vector<Lab> colours{{10, 0, 0}, {65, 50, 65}};
      for (int i = 0; i < kPrintable; ++i)
        colours.push_back({prints[3 * i], prints[3 * i + 1], prints[3 * i + 2]});
      for (const Lab& lab : colours) {
        double nearest = 1000;
        for (int i = 0; i < 3 * kPrints; i += 3)
          nearest = std::min(nearest, Difference(&prints[i], lab.data()));
        for (const auto& [road, find] : roads) {
          const auto what =
              std::string(press) + ", " + limit + ", " + road + ", " + testing::PrintToString(lab);
          // Starts as solid ink everywhere, so a road that reports success without writing its
          // result breaks any mask that forbids an ink.
          Values device(proc->GetNrInks());
          const int result = find(*proc, lab, limits, device);
          if (result == 1) continue;
          ASSERT_EQ(result, 0) << what;
          // A forbidden ink must be exactly 1; even a trace of it fails.
          for (std::size_t ink = 0; ink < device.size(); ++ink)
            EXPECT_TRUE(limits.Allows(ink) || device[ink] == 1) << what << " prints " << ink;
          const double most = limits.maxCoverage > 0 ? limits.maxCoverage : 100.0 * proc->GetNrInks();
          EXPECT_LE(TotalOf(device), most + kSame) << what;
          Lab printed;
          // Goes back through the same press that made the samples, so this distance and the
          // nearest one are measured alike.
          ASSERT_EQ(proc->ToLab(device, printed, {}), 0);
          EXPECT_LT(Difference(printed.data(), lab.data()), nearest + kNear)
              << what << " " << testing::PrintToString(device);
        }
      }
    }
}

// The same chart with its columns in another order makes the same press: what goes by cyan, magenta, yellow
// and black finds them there.
class InksInAnotherOrder : public testing::Test {
 protected:
  static constexpr int kInks = 6, kColours = 200;
  // Position i of the turned press holds ink kOrder[i] of the usual one: orange, black, green,
  // magenta, yellow, cyan. Black moves from index 3 to 1, and none of the first three is a CMY
  // ink.
  static constexpr std::array<unsigned, kInks> kOrder{4, 3, 5, 1, 2, 0};

  InksInAnotherOrder() {
    const auto chart = std::make_shared<TCgats>(Measure(Press("cmykog"), ExtendedChart("cmykog")));
    usual_ = MakePress(chart, "usual");
    turned_ = MakePress(TQor_CgatsGetSubSpace(chart, {kOrder.begin(), kOrder.end()}), "turned");
  }

  std::shared_ptr<TProc> MakePress(const std::shared_ptr<TCgats>& chart, const char* name) const {
    return TQor_ProcNewImportCGATS(library_, chart, false, name, false, nullptr, nullptr, {},
                                   TQor::InkSet::CMYKOG);
  }
  int Any(int most) { return std::uniform_int_distribution<int>(0, most)(random_); }

  // The order of these members matters: the library opens the copied folder, and the four-ink
  // press and the constructor body need the library.
  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> library_ = TQor_Init(sample_.root.string());
  const std::shared_ptr<TProc> four_ = TQor_ProcDBNew(library_, "ISOCoated_v2_eci.icc");
  std::shared_ptr<TProc> usual_, turned_;
  std::mt19937 random_{1};
};

TEST_F(InksInAnotherOrder, PrintTheSame) {
  using TQor::BlackGeneration;
  constexpr int kSourceInks = 4;
  Values colours;
  for (int i = 0; i < kColours; ++i) {
    // A draw of 0 to 3 gives a colour of that ink alone, and 4 gives one that mixes all four.
    // Single inks, pure black among them, are what the black and clean colour settings act on.
    const int alone = Any(kSourceInks);
    for (int ink = 0; ink < kSourceInks; ++ink)
      colours.push_back(alone == ink || alone == kSourceInks ? Any(255) : 0);
  }
  // Takes the parameters by value, so the policy and mask added here do not leak into the next
  // case or the other press.
  const auto convert = [&](const std::shared_ptr<TProc>& press, TQor::ProcLinkPar par, bool isCmy) {
    par.cmykPolicy = TQor::CmykPolicy::Always;
    // Builds the mask by name in the press's own order, so cyan is flagged at index 0 for the
    // usual press and at index 5 for the turned one.
    for (const auto& ink : TQor_ProcGetInkInfo(press))
      if (isCmy) par.inkMask.push_back(ink.GetBookName() == "process" && ink.GetInkName() != "Black");
    const auto link = TQor_ProcLinkNew(library_, "dorvu", four_, press, par);
    Values printed(kInks * kColours);
    EXPECT_EQ(
        TQor_ProcLinkConvertAlignedDouble(link, colours.data(), kSourceInks, printed.data(), kInks, kColours),
        0);
    return printed;
  };
  struct {
    const char* name;
    TQor::ProcLinkPar par{};
    bool isCmy = false;
  } const cases[] = {{"policy"},
                     {"black from black", {.blackMap = BlackGeneration::Black}},
                     {"black alone", {.blackMap = BlackGeneration::SamePure}},
                     {"clean colours", {.cleanColors = std::make_shared<TCleanColorsSettings>(kSourceInks)}},
                     {"total", {.maxCoverage = 200}},
                     {"without black", {}, true}};
  for (const auto& [name, par, isCmy] : cases) {
    const Values wanted = convert(usual_, par, isCmy), printed = convert(turned_, par, isCmy);
    double most = 0;
    // Compares each ink with itself across the two orders. For i = 8, the third ink of the second
    // colour, kOrder[2] is 5, so it is held against wanted[6 + 5], green in both.
    for (int i = 0; i < kInks * kColours; ++i)
      most = std::max(most, std::abs(printed[i] - wanted[i / kInks * kInks + kOrder[i % kInks]]));
    EXPECT_LT(most, 3) << name;
  }
}

// Their images go through tables of the inks that print together.
TEST_F(InksInAnotherOrder, AreReadAsTheSame) {
  Bytes image, turnedImage;
  for (int i = 0; i < kColours; ++i) {
    std::array<std::uint8_t, kInks> pixel{};
    // Picks one ink of cyan, magenta and yellow and one of black, orange and green, so a pixel
    // never has more than two inks.
    for (const int ink : {Any(2), 3 + Any(2)}) pixel[ink] = Any(255);
    image.insert(image.end(), pixel.begin(), pixel.end());
    // Writes the same pixel in the turned order, orange first, so both images show the same
    // colours.
    for (const unsigned ink : kOrder) turnedImage.push_back(pixel[ink]);
  }
  // The presses are the source here and the four-ink press is the destination, so the results
  // share one ink order and compare directly.
  const auto convert = [&](const std::shared_ptr<TProc>& press, const Bytes& pixels) {
    constexpr int kPrintedInks = 4;
    Bytes printed(kPrintedInks * kColours);
    const auto link = TQor_ProcLinkNew(library_, "dorvu", press, four_, {});
    EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), kInks, printed.data(), kPrintedInks, kColours),
              0);
    return printed;
  };
  const Bytes wanted = convert(usual_, image), printed = convert(turned_, turnedImage);
  int most = 0;
  for (std::size_t i = 0; i < wanted.size(); ++i) most = std::max(most, std::abs(printed[i] - wanted[i]));
  EXPECT_LE(most, 3);
}
