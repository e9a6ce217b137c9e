/*
 * Measures how much ink lands on the paper, as the largest sum of the four inks in percent, and
 * holds it against the limits of a made profile and of a preset. Page gives the fixed input,
 * PrintByStrategy or a device link turns it into print, and MostInk reduces that to one number.
 * Two libraries on separate sample folders stand for the two sites, and only an archive passes
 * between them, so equal prints show that the limit travelled in it. What is exported must be
 * saved first, as the export takes the stored strategy or link.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <random>

#include "platform/files/files.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/black_presets.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

// A site limits the ink of a press by the profile that it makes, or by a preset. Others who get a strategy or
// a device link in an archive print no more.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Bytes = std::vector<std::uint8_t>;
using TQor::ColTransfType;

constexpr const char *kProduct = "dorvu", *kCoated = "ISOCoated_v2_eci.icc",
                     *kUncoated = "Uncoated press.icc", *kMade = "House.icc", *kPreset = "House black",
                     *kLink = "House link";
// Sums over four inks, so 400 would be no limit at all. They differ, so that a result tells which
// of the two was at work.
constexpr int kMostOfProfile = 240, kMostOfPreset = 250;  // percent

Library Open(const SampleCopy& sample) { return TQor_Init(sample.root.string(), {}, nullptr, false, true); }

// The limit goes in as the share of ink to save: 1 - 240 / 400 = 0.4. The function returns nothing
// because ASSERT_EQ can leave only a void function; the caller goes on after a failure here.
void MakeProfile(const Library& library) {
  const auto saving = TQor_ProcLinkGCRParNewInkSaving("Saving", TQor::BlackGenMode{0},
                                                      1 - kMostOfProfile / 400.0, 0.3, 0.1, 0.5);
  const auto made =
      TQor_ProcMakeICCProfile(TQor_ProcDBNew(library, "Sample press"), nullptr, nullptr, nullptr, {},
                              TQor::Resolution{666}, nullptr, nullptr, nullptr, saving);
  ASSERT_EQ(TQor_ProcSave(made, kMade), 0);
}

// Hands back the result of saving, so that the caller can stop its own test on a failure. The name
// is fixed, which lets two libraries have different presets of the same name.
int SavePreset(const Library& library, int mostInk) {
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", mostInk,
                                                    30, 80, 4, 50, false, true, true);
  return TQor_BlackGenerationVeltraPresetSave(preset, kPreset, nullptr, true, false);
}

// Dark colours, and all solids.
const Bytes& Page() {
  // Made once and shared, with a fixed seed, so that prints from different strategies and
  // libraries can be compared. The first of the 400 pixels keeps 255 in all four inks, which is
  // the most that can be asked for; the other 399 are random.
  static const Bytes page = [] {
    std::mt19937 random(1);
    Bytes pixels(4 * 400, 255);
    for (std::size_t i = 4; i < pixels.size(); ++i) pixels[i] = static_cast<std::uint8_t>(random());
    return pixels;
  }();
  return page;
}

std::shared_ptr<TColTransf> NewStrategy(const Library& library, ColTransfType kind, const char* press) {
  return TQor_ColTransfNew(library, kind, kProduct, kCoated, press, {}, TQor::BlackGeneration::Separation,
                           TQor::RenderingIntent::Relative);
}

// In percent.
int MostInk(const Bytes& printed) {
  // Expects four bytes to a pixel. A sum of 612 is 612 / 2.55 = 240 percent and stays 240, while
  // 613 gives 240.39 and is rounded up to 241. Taking off 0.01 first keeps a rounding error in the
  // division from lifting an exact 240 to 241.
  int most = 0;
  for (std::size_t i = 0; i < printed.size(); i += 4)
    most = std::max(most, std::accumulate(&printed[i], &printed[i] + 4, 0));
  return static_cast<int>(std::ceil(most / 2.55 - 0.01));
}

enum class Road { image, singleColours };

// The page is always in the inks of the coated press, whatever the strategy prints on. Starting,
// converting and ending belong together in this order; the checks do not leave the function, so
// the conversion is ended even after a failure.
int PrintByStrategy(const std::shared_ptr<TColTransf>& strategy, const Library& library, Road road) {
  Bytes printed(Page().size());
  EXPECT_EQ(TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated)), nullptr,
                                      0, 0, 255, 0, 0, 255, 1, 0, {}, {}, nullptr, nullptr, nullptr,
                                      road == Road::singleColours),
            0);
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, Page().data(), printed.data(),
                                         static_cast<int>(Page().size() / 4)),
            0);
  TQor_ColTransfEndConvert(strategy);
  return MostInk(printed);
}

struct Limit {
  // GoogleTest finds this by the type of its argument and shows the name of the limit in place of
  // its raw bytes.
  friend void PrintTo(const Limit& limit, std::ostream* out) { *out << limit.name; }

  const char *name, *press;
  bool hasPreset;
  int most;
};
// With both limits at work the lower one decides: 240 of the profile, not 250 of the preset.
constexpr Limit kLimits[]{{"MadeProfile", kMade, false, kMostOfProfile},
                          {"Preset", kUncoated, true, kMostOfPreset},
                          {"Both", kMade, true, kMostOfProfile}};

struct Kind {
  const char* name;
  ColTransfType type;
};
constexpr Kind kKinds[]{{"Classic", ColTransfType::Classic},
                        {"Orlend", ColTransfType::Orlend},
                        {"Digital", ColTransfType::Digital},
                        {"Proof", ColTransfType::Proof}};

class TravellingLimitsOfStrategies : public testing::TestWithParam<std::tuple<Limit, Kind>> {};

}  // namespace

TEST_P(TravellingLimitsOfStrategies, HoldOnEveryRoad) {
  const auto& [limit, kind] = GetParam();
  const SampleCopy here, there;
  const Library home = Open(here), elsewhere = Open(there);
  // Compares pointers, not letters, so a row of the table has to use the constant kMade itself.
  // The profile and the preset are made at home only; the other library has to get them from the
  // archive.
  if (limit.press == kMade) MakeProfile(home);
  if (limit.hasPreset) {
    ASSERT_EQ(SavePreset(home, kMostOfPreset), 0);
  }
  const auto made = NewStrategy(home, kind.type, limit.press);
  if (limit.hasPreset) {
    ASSERT_EQ(TQor_ColTransfSetProcessGCRByName(made, kPreset), 0);
  }
  ASSERT_EQ(TQor_ColTransfSave(made, "House"), 0) << TQor_ColTransfGetError(made);
  const fs::path archive = here.root / "strategy";
  // Exports the strategy as the library has it under its name, not the object that was just built,
  // so the saved form is tested too.
  ASSERT_EQ(TQor_ColTransfExport(TQor_ColTransfDBNew(home, "House"), archive.c_str()), 0);
  // An empty strategy of the same kind, which the import fills.
  const auto imported = TQor_ColTransfNew(elsewhere, kind.type);
  ASSERT_EQ(TQor_ColTransfImport(imported, archive.c_str()), 0) << TQor_ColTransfGetError(imported);

  for (const Road road : {Road::image, Road::singleColours}) {
    SCOPED_TRACE(road == Road::image ? "image" : "single colours");
    const int printed = PrintByStrategy(made, home, road);
    EXPECT_LE(printed, limit.most);
    // Without a lower bound a strategy that prints far too little would pass. For a limit of 240
    // the result must lie from 201 to 240.
    EXPECT_GT(printed, limit.most - 40);
    EXPECT_EQ(PrintByStrategy(imported, elsewhere, road), printed) << "by its archive";
  }
}

INSTANTIATE_TEST_SUITE_P(Of, TravellingLimitsOfStrategies,
                         testing::Combine(testing::ValuesIn(kLimits), testing::ValuesIn(kKinds)),
                         [](const auto& row) {
                           // Gives names such as Both_Proof. GoogleTest allows only letters,
                           // digits and underscores here, and each name once.
                           return std::string(std::get<0>(row.param).name) + "_" +
                                  std::get<1>(row.param).name;
                         });

TEST(TravellingLimits, OfAPressLeaveItsOwnPagesAloneButHoldForSpotInks) {
  const SampleCopy here;
  const Library home = Open(here);
  MakeProfile(home);
  const double dark[] = {12, 0, 0};
  const auto ink = TIDB_GetColorInk(home, "lab", dark);
  // Source and destination are the same press, so pages in its own inks have nothing to be
  // converted.
  const auto strategy = TQor_ColTransfNew(home, ColTransfType::Classic, kProduct, kMade, kMade, {},
                                          TQor::BlackGeneration::Separation, TQor::RenderingIntent::Relative);
  for (const bool hasSpot : {false, true}) {
    auto inks = TQor_ProcGetInks(TQor_ProcDBNew(home, kMade));
    if (hasSpot) inks.push_back(ink);
    // One pixel with each ink solid: four bytes in, or five with the spot ink, but four out in
    // both cases.
    const Bytes solids(inks.size(), 255);
    Bytes printed(4);
    ASSERT_EQ(TQor_ColTransfInitConvert(strategy, inks), 0);
    ASSERT_EQ(TQor_ColTransfConvertAligned(strategy, solids.data(), printed.data(), 1), 0);
    TQor_ColTransfEndConvert(strategy);
    // Checks both directions. Without the spot ink the solids must come out above 240 percent, as
    // the press's own page is left alone; with it the limit must hold.
    EXPECT_EQ(MostInk(printed) <= kMostOfProfile, hasSpot) << MostInk(printed);
  }
  std::array<double, 4> values{};
  ASSERT_EQ(TQor_ColtransfGetColorimetricConversion(strategy, ink, values.data()), 4);
  // The values count downwards, 1 being no ink, so 4 less their sum is the ink used: four times
  // 0.4 gives 4 - 1.6 = 2.4, just the limit. The tiny extra allows for rounding.
  EXPECT_LE(4 - std::reduce(values.begin(), values.end()), kMostOfProfile / 100.0 + 1e-9);
}

TEST(TravellingLimits, OfPresetsHoldInDeviceLinks) {
  const SampleCopy here, there;
  const Library home = Open(here), elsewhere = Open(there);
  ASSERT_EQ(SavePreset(home, kMostOfPreset), 0);
  const auto strategy = NewStrategy(home, ColTransfType::Digital, kUncoated);
  ASSERT_EQ(TQor_ColTransfSetProcessGCRByName(strategy, kPreset), 0);
  // The strategy serves only to get the preset in the form that a link takes; the link itself is
  // built from the two profiles.
  const auto link =
      TQor_ProcLinkNew(home, kProduct, TQor_ProcDBNew(home, kCoated), TQor_ProcDBNew(home, kUncoated),
                       {.gcr = TQor_ColTransfGetProcessGCRParam(strategy)});
  ASSERT_EQ(TQor_ProcLinkSetName(link, kLink), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
  // Returns the whole print and not just its most ink, so that links can be compared byte for
  // byte.
  const auto print = [](const std::shared_ptr<TProcLink>& stored) {
    Bytes printed(Page().size());
    EXPECT_EQ(TQor_ProcLinkConvertAligned(stored, Page().data(), 4, printed.data(), 4,
                                          static_cast<int>(Page().size() / 4)),
              0);
    return printed;
  };
  const Bytes printed = print(link);
  EXPECT_LE(MostInk(printed), kMostOfPreset);

  // Empties the messages, so that the text found after the removal comes from its refusal.
  TQor_TakeMessages();
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetRemove(home, kPreset), -1);
  EXPECT_NE(TQor_TakeMessages().find("is in use by the device link \"House link\""), std::string::npos);

  const fs::path archive = here.root / "link";
  std::string error;
  ASSERT_EQ(TQorDB_ProcLinkExport(home, kProduct, kLink, archive.c_str(), "", &error), 0) << error;
  // The receiver's preset has the same name but allows 400 percent. A link that went by the name
  // would print more there.
  ASSERT_EQ(SavePreset(elsewhere, 400), 0);
  // Each text is both the name of the imported link and the trace. The order matters: the first
  // round ends by removing the receiver's own preset, which makes the second round one without it.
  for (const char* const name : {"with another preset of that name", "without the preset"}) {
    SCOPED_TRACE(name);
    ASSERT_EQ(TQorDB_ProcLinkImport(elsewhere, archive.c_str(), name, "", &error), 0) << error;
    EXPECT_EQ(print(TQor_ProcLinkDBNew(elsewhere, kProduct, name)), printed);
    // A library opened afresh has only the files to go by, so this shows that the link was stored
    // with its limit, and not just held in memory.
    EXPECT_EQ(print(TQor_ProcLinkDBNew(Open(there), kProduct, name)), printed) << "opened again";
    const bool isNeeded = name == std::string_view("without the preset");
    // In the first round the link does not depend on the receiver's preset, which can go. In the
    // second the preset of that name is the one the link needs, so removing it is refused.
    EXPECT_EQ(TQor_BlackGenerationVeltraPresetRemove(elsewhere, kPreset), isNeeded ? -1 : 0);
  }
}
