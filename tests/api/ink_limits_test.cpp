/*
 * Checks that limits on total ink and on black hold whichever way the inks are found. Each case
 * pairs a press from kRows with a road from kRoads, and the row tells which limit that road gets.
 * NewSet turns the limit into a set, a Job carries it to the road's function, and that returns
 * amounts in percent, pixel by pixel. One loop then takes the highest total and the highest black
 * of them all. The coverage limit travels as a number in the Job and the others as a set.
 */
#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <random>

#include "api/measured_presses.h"
#include "platform/files/files.h"
#include "support/press_profile.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/black_presets.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

// Hosts ask in many ways for the most ink and the most black, and everything that finds inks keeps to it.

namespace {

using Process = std::shared_ptr<TProc>;
using Bytes = std::vector<std::uint8_t>;
using Amounts = std::vector<double>;  // in percent, ink by ink and pixel by pixel

constexpr const char *kProduct = "dorvu", *kScreen = "srgb.icc", *kCoated = "ISOCoated_v2_eci.icc";

// ---- what is asked for: the same in all ways but the first, which leaves black alone ----

constexpr int kMostInk = 220, kMostBlack = 40;  // percent
enum Limit { coverage, classic, saving, preset };
// Indexed by Limit, so both lists must keep the same order.
constexpr const char* kLimits[] = {"coverage", "a classic set", "a set that saves ink", "a preset"};

std::shared_ptr<const TProcLinkGCRPar> NewSet(const std::shared_ptr<TQorLibrary>& library, Limit limit) {
  // Both count down from full ink. Black at 40 percent gives 1 - 0.4 = 0.6. The other three share
  // 220 - 40 = 180 percent, which is 60 of 100 for each, and so give 1 - 180 / 300 = 0.4.
  constexpr double kWithoutBlack = 1 - kMostBlack / 100.0,
                   kWithoutOthers = 1 - (kMostInk - kMostBlack) / 300.0;
  constexpr std::array keep{0.3, 0.3, 0.3, 0.3}, breaks{0.1, 0.1, 0.1, 0.1};
  constexpr std::array end{kWithoutOthers, kWithoutOthers, kWithoutOthers};
  switch (limit) {
    case coverage:
      // No set at all: the limit reaches the road as mostInk of the Job.
      return {};
    case classic:
      return TQor_ProcLinkGCRParNew("Classic", 1, 0.7, kWithoutBlack, 0, keep.data(), breaks.data(),
                                    end.data(), 0, 0);
    case saving:
      // The total is counted against four full inks here: 1 - 220 / 400 = 0.45.
      return TQor_ProcLinkGCRParNewInkSaving("Saving", TQor::BlackGenMode{0}, 1 - kMostInk / 400.0, 0,
                                             kWithoutBlack, 0.5);
    case preset:
      break;
  }
  constexpr const char* kName = "Little ink";
  // The strategy below takes a preset by its name alone, so it has to be saved before. The
  // strategy is then asked for the set it made of it, which can go into a Job like the other sets.
  TQor_BlackGenerationVeltraPresetSave(
      TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", kMostInk, 30, kMostBlack,
                                    4, 50, false, true, true),
      kName, nullptr, true, false);
  const auto strategy = TQor_ColTransfNew(library, TQor::ColTransfType::Digital);
  EXPECT_EQ(TQor_ColTransfSetProcessGCRByName(strategy, kName), 0);
  return TQor_ColTransfGetProcessGCRParam(strategy);
}

// ---- the ways to ink ----

struct Job {
  // Carries both kinds of limit, though the test fills in one: the set is null for coverage, and
  // mostInk is 0 for the rest.
  TQor::ProcLinkPar Request() const { return {.gcr = set, .maxCoverage = mostInk}; }

  std::shared_ptr<TQorLibrary> library;
  Process press;
  std::shared_ptr<const TProcLinkGCRPar> set;  // or
  int mostInk;
  // Read from press, which is declared earlier and therefore already set. An initializer that
  // leaves inks out gets the right count.
  int inks = TQor_ProcGetNrInks(press);
};

// Black alone, which may stay as it is, is not among them.
Bytes MakePixels(int inks) {
  // The fixed seed gives the same pixels in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // 300 random pixels, then 17 with equal values in all channels, from 15 up to 255. With three
  // inks that makes 317 pixels in 951 bytes.
  Bytes pixels(300 * inks);
  for (std::uint8_t& ink : pixels) ink = static_cast<std::uint8_t>(random());
  for (int grey = 15; grey < 256; grey += 15)
    pixels.insert(pixels.end(), inks, static_cast<std::uint8_t>(grey));
  return pixels;
}

Amounts AmountsOf(const Bytes& printed) {
  Amounts amounts;
  // 255 stands for full ink, and 255 / 2.55 is 100 percent.
  for (const std::uint8_t ink : printed) amounts.push_back(ink / 2.55);
  return amounts;
}

// The common part of several roads, which differ in the source they print from and in the request.
// The pixel count follows from the source's inks and the room for the result from those of the
// press.
Amounts PrintImage(const Job& job, const Process& source, const TQor::ProcLinkPar& request) {
  const int sourceInks = TQor_ProcGetNrInks(source);
  const Bytes pixels = MakePixels(sourceInks);
  const int count = static_cast<int>(pixels.size()) / sourceInks;
  Bytes printed(count * job.inks);
  const auto link = TQor_ProcLinkNew(job.library, kProduct, source, job.press, request);
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), sourceInks, printed.data(), job.inks, count), 0);
  return AmountsOf(printed);
}

Amounts PrintScreen(const Job& job, const TQor::ProcLinkPar& request) {
  return PrintImage(job, TQor_ProcDBNew(job.library, kScreen), request);
}

// The pointer type in Road picks this overload for the "image" entry, as the other one takes more
// arguments.
Amounts PrintImage(const Job& job) { return PrintScreen(job, job.Request()); }

Amounts PrintSingleColours(const Job& job) {
  const Bytes pixels = MakePixels(3);
  const int count = static_cast<int>(pixels.size()) / 3;
  // The same pixels as in an image, still on the scale to 255 but as doubles, so the amounts have
  // to be divided by 2.55 here too.
  const std::vector<double> colours(pixels.begin(), pixels.end());
  Amounts printed(count * job.inks);
  const auto link =
      TQor_ProcLinkNew(job.library, kProduct, TQor_ProcDBNew(job.library, kScreen), job.press, job.Request());
  EXPECT_EQ(TQor_ProcLinkConvertAlignedDouble(link, colours.data(), 3, printed.data(), job.inks, count), 0);
  for (double& ink : printed) ink /= 2.55;
  return printed;
}

Amounts PrintByUnifiedLink(const Job& job) {
  TQor::ProcLinkPar request = job.Request();
  request.unified = true;
  request.unifiedMode = TQor::UnifiedMode::DeviceValues;  // proofs have the other one
  return PrintScreen(job, request);
}

Amounts PrintRefined(const Job& job) {
  const std::vector<int> corrections(14 * job.inks, 10);
  const auto refinement =
      TQor_ProcLinkRefinementNew(job.library, TQor_ProcGetInkSet(job.press, true), corrections.data());
  TQor::ProcLinkPar request = job.Request();
  request.refinement = "More of all inks";
  // The request holds just the name of the refinement, so it must be saved before the link is
  // made. The limit has to hold for the inks after these corrections.
  EXPECT_EQ(TQor_ProcLinkRefinementSave(job.library, refinement, request.refinement.c_str()), 0);
  return PrintScreen(job, request);
}

// More inks than this library has one table for.
Amounts PrintSpotInks(const Job& job) {
  const auto inks = FindInks(job.library, {"Black", "Brick", "Petrol"});
  char name[256];
  // The source has three inks as the screen has three channels, but it is built from the inks and
  // not looked up by name.
  const auto source = TQor_ProcNew(job.library, inks, 0, "Spot inks", name, sizeof name, nullptr, true);
  return PrintImage(job, source, job.Request());
}

Amounts PrintProof(const Job& job) {
  const auto strategy = TQor_ColTransfNew(job.library, TQor::ColTransfType::Proof, kProduct, kCoated,
                                          TQor_ProcGetName(job.press), {}, TQor::BlackGeneration::Separation,
                                          TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
  // A strategy gets its limits by setters and not by a request. For a limit other than coverage
  // this passes 0, and the set alone has to hold.
  TQor_ColTransfSetMaxCoverage(strategy, job.mostInk);
  // For coverage there is no set, and the strategy keeps what it has.
  if (job.set) TQor_ColTransfSetProcessGCRParam(strategy, job.set);
  const Bytes pixels = MakePixels(4);
  const int count = static_cast<int>(pixels.size()) / 4;
  Bytes printed(count * job.inks);
  // Has to come before the conversion, since it fixes the channels and the range 0 to 255 on both
  // sides.
  EXPECT_EQ(
      TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(job.library, kCoated)), nullptr, 4,
                                0, 255, job.inks, 0, 255, 1, 0, {}, {}, nullptr, nullptr, nullptr, false),
      0);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, pixels.data(), printed.data(), count), 0);
  TQor_ColTransfEndConvert(strategy, false);
  return AmountsOf(printed);
}

// As other programs read it. It has four inks, and its black is the last.
Amounts PrintByProfileMade(const Job& job) {
  // Takes the set but not mostInk, so a plain coverage limit can't get through here. That is why
  // the last column of kRows has no coverage.
  const auto made = TQor_ProcMakeICCProfile(job.press, nullptr, nullptr, nullptr, TQor::GamutMapping::Default,
                                            TQor::Resolution{666}, nullptr, nullptr, nullptr, job.set);
  int size = 0;
  // The stream is released with std::free and not with delete, hence the deleter. The call also
  // fills size, which the next statement needs.
  const std::unique_ptr<char, decltype(&std::free)> bytes(TQor_ProcICCToBinaryStream(made, &size),
                                                          &std::free);
  const Profile profile = Open(std::string(bytes.get(), size)), lab(cmsCreateLab4Profile(nullptr));
  // Without optimization Little CMS doesn't replace the profile's steps by a table of its own,
  // whose interpolation could shift the amounts.
  const std::unique_ptr<void, decltype(&cmsDeleteTransform)> transform(
      cmsCreateTransform(lab.get(), TYPE_Lab_DBL, profile.get(), TYPE_CMYK_DBL, INTENT_RELATIVE_COLORIMETRIC,
                         cmsFLAGS_NOOPTIMIZE),
      &cmsDeleteTransform);
  // 21 lightnesses with 3 values each for a and b make 189 colours, or 567 numbers. The result has
  // 4 inks for each, so 756.
  std::vector<double> colours;
  for (int lightness = 0; lightness <= 100; lightness += 5)
    for (const int a : {-40, 0, 40})
      for (const int b : {-40, 0, 40})
        for (const int value : {lightness, a, b}) colours.push_back(value);
  Amounts printed(colours.size() / 3 * 4);
  // Little CMS gives CMYK doubles in percent already, so nothing is divided by 2.55.
  cmsDoTransform(transform.get(), colours.data(), printed.data(), colours.size() / 3);
  return printed;
}

// ---- the presses ----

Process ImportFiveInks(const std::shared_ptr<TQorLibrary>& library) {
  const TemporaryFolder folder;
  const fs::path file = folder.Path() / "Five inks.icc";
  EXPECT_TRUE(SaveFile(file, ProfileOf(Press("cmyko"), "Five inks")));
  return TQor_ProcNewImportICC(library, file.c_str(), "Five inks.icc");
}

// Two groups of four inks each: orange takes the place of cyan in the second, so the two are in no
// group together.
Process MeasureFiveInks(const std::shared_ptr<TQorLibrary>& library) {
  return MeasurePress(library, "Five inks", {"Cyan", "Magenta", "Yellow", "Black", "Orange"},
                      {{{"Cyan", "Magenta", "Yellow", "Black"}}, {{"Orange", "Magenta", "Yellow", "Black"}}});
}

struct Road {
  const char* name;
  Amounts (*print)(const Job& job);
};
// The position here is the road's number and the column in kRows. A road put in between shifts the
// columns of each row.
constexpr Road kRoads[] = {{"image", PrintImage},
                           {"single colours", PrintSingleColours},
                           {"unified link", PrintByUnifiedLink},
                           {"refined link", PrintRefined},
                           {"spot inks", PrintSpotInks},
                           {"proof", PrintProof},
                           {"profile made", PrintByProfileMade}};

// Every road meets every limit and every press, and every press every limit.
struct Row {
  // GoogleTest finds this by the type of its argument and prints the press instead of the bytes of
  // the row.
  friend void PrintTo(const Row& row, std::ostream* out) { *out << row.press; }

  const char* press;
  Process (*make)(const std::shared_ptr<TQorLibrary>& library);  // null: the library has it
  const char* name;
  // A row with too few entries would still compile, and the rest would become coverage, the
  // enumerator with the value 0.
  Limit limits[std::size(kRoads)];
};
// clang-format off
const Row kRows[] = {
    //                                                           image     single    unified   refined   spots     proof     made
    {"FourInksOfProfile",  nullptr,         "Uncoated press.icc",    {preset,   saving,   classic,  coverage, classic,  preset,   saving}},
    {"FourInksMeasured",   nullptr,         "Sample press",          {saving,   preset,   coverage, classic,  preset,   classic,  classic}},
    {"FiveInksOfProfile",  ImportFiveInks,  nullptr,                 {classic,  coverage, saving,   preset,   saving,   saving,   preset}},
    {"FiveInksMeasured",   MeasureFiveInks, nullptr,                 {coverage, classic,  preset,   saving,   saving,   coverage, classic}},
    {"SevenInksOfProfile", nullptr,         "Seven inks.icc",        {saving,   classic,  preset,   coverage, coverage, coverage, saving}},
    {"SevenInksMeasured",  nullptr,         "CMYKOGV_ClassicColors", {preset,   saving,   classic,  coverage, coverage, coverage, preset}},
};
// clang-format on

using Meeting = std::tuple<Row, std::size_t>;  // of a press and a road, by its number

// GoogleTest takes letters, digits and underscores in such names, so "single colours" becomes
// FourInksOfProfile_single_colours.
std::string NameOf(const Meeting& meeting) {
  std::string road = kRoads[std::get<1>(meeting)].name;
  std::ranges::replace(road, ' ', '_');
  return std::string(std::get<0>(meeting).press) + "_" + road;
}

class InkLimits : public testing::TestWithParam<Meeting> {};

}  // namespace

TEST_P(InkLimits, HoldOnEveryRoad) {
  const auto& [row, road] = GetParam();
  const Limit limit = row.limits[road];
  // A copy for each case, since the settings file is changed and presets and refinements are saved
  // into the library.
  const SampleCopy sample;
  const fs::path settings = sample.root / "w/cmn/qor.cfg";
  // Appended before TQor_Init, so that the setting is there when the library opens.
  ASSERT_TRUE(SaveFile(settings, ReadFile(settings).value() + "[plfac]\nnrcorrectinks=2\n"));
  const auto library = TQor_Init(sample.root.string());
  const Process press = row.make ? row.make(library) : TQor_ProcDBNew(library, row.name);
  ASSERT_TRUE(press);

  const Job job{.library = library,
                .press = press,
                .set = NewSet(library, limit),
                .mostInk = limit == coverage ? kMostInk : 0};
  const Amounts printed = kRoads[road].print(job);
  // The profile made has four channels, whatever number of inks the press has. With another step
  // the loop would mix neighbouring pixels.
  const int inks = kRoads[road].print == PrintByProfileMade ? 4 : job.inks;
  constexpr int kBlack = 3, kTraces = 10;  // beside which black counts as alone
  double mostInk = 0, mostBlack = 0;
  for (std::size_t pixel = 0; pixel < printed.size(); pixel += inks) {
    const double all = std::accumulate(&printed[pixel], &printed[pixel] + inks, 0.0),
                 black = printed[pixel + kBlack];
    mostInk = std::max(mostInk, all);
    // Amounts of 60, 50, 40 and 30 leave 150 beside black, so its 30 counts. With 3, 2, 0 and 95
    // there are just 5 beside it, and the 95 is passed over, though the total of 100 still counts
    // above.
    if (all - black >= kTraces) mostBlack = std::max(mostBlack, black);
  }
  // Blank results would keep to each limit, so there must be some ink to judge.
  EXPECT_GT(mostInk, 100);
  // The margin covers rounding of doubles but not one more step of a byte, which is 1 / 2.55 or
  // about 0.39 percent. Black below has room for two such steps.
  EXPECT_LE(mostInk, kMostInk + 0.01) << "asked for by " << kLimits[limit];
  if (limit != coverage) {
    EXPECT_LE(mostBlack, kMostBlack + 1) << "asked for by " << kLimits[limit];
  }
}

// 6 presses times 7 roads give 42 cases.
INSTANTIATE_TEST_SUITE_P(Of, InkLimits,
                         testing::Combine(testing::ValuesIn(kRows),
                                          testing::Range<std::size_t>(0, std::size(kRoads))),
                         [](const auto& meeting) { return NameOf(meeting.param); });
