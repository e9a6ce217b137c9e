/*
 * Checks the exported functions for refinements, tables of corrections per ink and colour region,
 * from making, saving and listing them to their effect on printed pixels. The fixture opens a
 * library on its own SampleCopy and makes one four-ink refinement, which the tests save under a
 * name, ask about or apply. One test sends the same pixels through a refined link, through a
 * second link after a plain one and through strategies, and compares the bytes.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "platform/files/files.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/devicelink_refinement.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"

using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kProduct = "dorvu", *kName = "Warmer v1.2, more red";
// A matrix is stored ink by ink, so an ink's value in a region is at ink * kRegions + region.
// Yellow starts at 2 * 14 = 28, and kDark is the last region.
constexpr int kInks = 4, kRegions = 14, kCyan = 0, kYellow = 2, kDark = 13;

using Bytes = std::vector<std::uint8_t>;
using Link = std::shared_ptr<TProcLink>;

struct RefinementExports : testing::Test {
  // Sets yellow to 8 in its 14 regions, places 28 to 41, and cyan to -12 in the dark one, place
  // 13. The other places keep the 0 of the value-initialised array.
  RefinementExports() {
    std::array<int, kInks * kRegions> corrections{};
    std::fill_n(&corrections[kYellow * kRegions], kRegions, 8);
    corrections[kCyan * kRegions + kDark] = -12;
    warmer = TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYK, corrections.data());
  }

  Link NewLink(const TQor::ProcLinkPar& settings) const {
    return TQor_ProcLinkNew(library, kProduct, TQor_ProcDBNew(library, kCoated),
                            TQor_ProcDBNew(library, kUncoated), settings);
  }
  std::vector<std::string> List(TQor::InkSet inkSet) const {
    int count = -1;
    const char* const* const names = TQor_ProcLinkRefinementListForInkSet(library, inkSet, &count);
    return {names, names + count};
  }

  // Members are made in this order and destroyed in reverse: the library needs the folder of the
  // sample, and the constructor body needs the library to make the refinement.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> library = TQor_Init(sample.root.string());
  std::shared_ptr<TProcLinkRefinement> warmer;
};

// All combinations of some levels.
Bytes MakePixels() {
  // Eleven levels for four inks give 11^4 = 14641 pixels. The digits of i in base 11 are the
  // levels, with the first ink changing fastest; digit 5 becomes 5 * 255 / 10 = 127.
  constexpr int kLevels = 11;
  Bytes pixels;
  for (int i = 0; i < kLevels * kLevels * kLevels * kLevels; ++i)
    for (int rest = i, ink = 0; ink < kInks; ++ink, rest /= kLevels)
      pixels.push_back(static_cast<std::uint8_t>(rest % kLevels * 255 / (kLevels - 1)));
  return pixels;
}

// Fits links with four inks on both sides, as the result gets the size of the input. A fatal
// ASSERT can't be used in a function that returns a value.
Bytes Print(const Link& link, const Bytes& pixels) {
  Bytes printed(pixels.size());
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, pixels.data(), kInks, printed.data(), kInks,
                                        static_cast<int>(pixels.size()) / kInks),
            0);
  return printed;
}

}  // namespace

TEST_F(RefinementExports, StoreRefinementsByName) {
  ASSERT_TRUE(warmer);
  ASSERT_EQ(TQor_ProcLinkRefinementSave(library, warmer, kName), 0);
  const auto sevenInks = TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYKOGV, nullptr);
  ASSERT_EQ(TQor_ProcLinkRefinementSave(library, sevenInks, "Seven"), 0);
  EXPECT_THAT(List(TQor::InkSet::Unknown), UnorderedElementsAre(kName, "Seven"));
  EXPECT_THAT(List(TQor::InkSet::CMYKOGV), ElementsAre("Seven"));
  int count = 0;
  // Two are stored by now, yet this list counts 1: the one for seven inks is left out.
  EXPECT_STREQ(TQor_ProcLinkRefinementListAll(library, &count)[0], kName);
  EXPECT_EQ(count, 1);

  const auto stored = TQor_ProcLinkRefinementDBNew(library, kName);
  const auto corrections = [](const auto& refinement) {
    const int* const matrix = TQor_ProcLinkRefinementGetUpdateMatrix(refinement);
    return matrix ? std::vector(matrix, matrix + kInks * kRegions) : std::vector<int>();
  };
  EXPECT_EQ(corrections(stored), corrections(warmer));
  EXPECT_EQ(TQor_ProcLinkRefinementGetNrChannels(sevenInks), 7);
  EXPECT_EQ(TQor_ProcLinkRefinementGetUpdateMatrix(sevenInks), nullptr);

  EXPECT_EQ(TQor_ProcLinkRefinementRemove(library, kName), 0);
  EXPECT_EQ(TQor_ProcLinkRefinementRemove(library, kName), -1);
  EXPECT_FALSE(TQor_ProcLinkRefinementDBNew(library, kName));
  EXPECT_THAT(List(TQor::InkSet::CMYK), ElementsAre());
}

TEST_F(RefinementExports, ImportThoseOfAnotherProgram) {
  std::string text = "[Refinement]\ninks=4\nprintprocess=1\nregions=14\n";
  for (int i = 0; i < kInks * kRegions; ++i) text += "matrixvalue=0.05\n";
  const fs::path file = sample.root / "Some refinement.ref";
  ASSERT_TRUE(SaveFile(file, text));
  const auto imported = TQor_ProcLinkRefinementImport(library, file.c_str());
  ASSERT_TRUE(imported);
  // The file holds parts of one and the matrix percents: 0.05 * 100 = 5. Importing doesn't store
  // the refinement, so the list below stays empty.
  EXPECT_EQ(TQor_ProcLinkRefinementGetUpdateMatrix(imported)[kDark], 5);
  EXPECT_THAT(List(TQor::InkSet::Unknown), ElementsAre());
  EXPECT_FALSE(TQor_ProcLinkRefinementImport(library, "missing"));
}

TEST_F(RefinementExports, TellWhatTheyCorrect) {
  ASSERT_EQ(TQor_ProcLinkRefinementGetNrRegions(warmer), kRegions);
  EXPECT_STREQ(TQor_ProcLinkRefinementGetNameOfRegion(warmer, kDark), "Dark");
  EXPECT_STREQ(TQor_ProcLinkRefinementGetNameOfRegion(warmer, kRegions), "");
  std::array<int, 3> rgb;
  EXPECT_EQ(TQor_ProcLinkRefinementGetRGBOfRegion(warmer, 5, rgb.data()), 0);
  EXPECT_THAT(rgb, ElementsAre(255, 0, 0));
  // The 20 that the first three inks share comes back in the dark region, place 13. The remaining
  // 60 - 20 = 40 of cyan comes back in both region 0 and region 11.
  const std::array<unsigned char, kInks> colour{60, 20, 20, 0};
  std::array<unsigned char, kRegions> regions;
  EXPECT_EQ(TQor_ProcLinkRefinementGetRegionsOfColor(warmer, colour.data(), regions.data()), 0);
  EXPECT_THAT(regions, ElementsAre(40, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 40, 0, 20));
}

TEST_F(RefinementExports, CorrectAlikeAsALinkInSettingsAndInStrategies) {
  ASSERT_EQ(TQor_ProcLinkRefinementSave(library, warmer, kName), 0);
  const Bytes pixels = MakePixels();
  const Link plain = NewLink({});
  const Bytes unrefined = Print(plain, pixels);
  const Bytes byOwnLink = Print(TQor_ProcLinkRefinementCreateProcLink(plain.get(), warmer), unrefined);
  const Bytes bySettings = Print(NewLink({.refinement = kName}), pixels);

  // With null the strategy makes its link from the two presses and must match the refined settings
  // byte for byte. With a name it takes the stored link, and must match the two links in a row.
  // The refinement is set before the conversion is prepared.
  const auto printByStrategy = [&](const char* link) {
    constexpr auto kType = TQor::ColTransfType::Classic;
    const auto strategy = link ? TQor_ColTransfNew(library, kType, kProduct, link, {})
                               : TQor_ColTransfNew(library, kType, kProduct, kCoated, kUncoated, {},
                                                   TQor::BlackGeneration::Separation,
                                                   TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
    TQor_ColTransfSetProcLinkRefinementFile(strategy, kName);
    const auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
    Bytes printed(pixels.size());
    EXPECT_EQ(TQor_ColTransfInitConvert(strategy, inks, nullptr, 1, 0, 255, kInks, 0, 255, 1, 0, {}, {},
                                        nullptr, nullptr, nullptr, false),
              0);
    EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, pixels.data(), printed.data(),
                                           static_cast<int>(pixels.size()) / kInks),
              0);
    return printed;
  };
  EXPECT_EQ(printByStrategy(nullptr), bySettings);
  ASSERT_EQ(TQor_ProcLinkSetName(plain, "Plain"), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(plain, 0), 0);
  EXPECT_EQ(printByStrategy("Plain"), byOwnLink);

  // Mean difference per byte. The subtraction is done in int, so 3 - 5 counts as 2 instead of
  // wrapping to 254.
  const auto differ = [](const Bytes& a, const Bytes& b) {
    double sum = 0;
    for (std::size_t i = 0; i < a.size(); ++i) sum += std::abs(a[i] - b[i]);
    return sum / a.size();
  };
  // By one table, or by two after each other.
  EXPECT_GT(differ(unrefined, bySettings), 5);
  EXPECT_LT(differ(byOwnLink, bySettings), 0.5);
}

TEST_F(RefinementExports, RefuseWhatDoesNotFit) {
  EXPECT_FALSE(TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMY, nullptr));
  const auto sevenInks = TQor_ProcLinkRefinementNew(library, TQor::InkSet::CMYKOGV, nullptr);
  const Link link = NewLink({});
  EXPECT_FALSE(TQor_ProcLinkRefinementCreateProcLink(link.get(), sevenInks));
  EXPECT_FALSE(TQor_ProcLinkRefinementCreateProcLink(link.get(), {}));
  EXPECT_FALSE(TQor_ProcLinkRefinementCreateProcLink(nullptr, warmer));
  EXPECT_EQ(TQor_ProcLinkRefinementSave(library, {}, "Nothing"), -1);
  // A name that looks like a path is accepted and listed letter for letter.
  EXPECT_EQ(TQor_ProcLinkRefinementSave(library, warmer, "../outside"), 0);
  EXPECT_THAT(List(TQor::InkSet::CMYK), ElementsAre("../outside"));
  EXPECT_EQ(TQor_ProcLinkRefinementListAll({}, nullptr), nullptr);
  EXPECT_EQ(TQor_ProcLinkRefinementGetUpdateMatrix({}), nullptr);
}
