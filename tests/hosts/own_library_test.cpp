/*
 * Checks that jobs print the same bytes from a library made for the test as from the sample
 * library. The new one is given the three profiles that the jobs name, then both get the same
 * measured press and the same refinement. After that, a photograph through a device link and pages
 * through strategies of several kinds are printed from both, the pages with and without a brand
 * ink, and FindMostChange must find no difference.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "support/library_tree.h"
#include "support/press.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/cgats.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/refinement.h"
#include "tqor/strategy.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_jobs.h"

// People begin with the library that is installed, and bring in their presses. The sample library has much
// else, such as books with the measured inks of presses. Jobs that name nothing of it print the same in both.

namespace {

using Library = std::shared_ptr<TQorLibrary>;
using Bytes = std::vector<std::uint8_t>;
using TQor::ColTransfType;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kScreen = "srgb.icc", *kCartons = "Six inks for cartons", *kRefinement = "Monday";

constexpr std::size_t kPixels = 1000;

// A third of them are 0.
Bytes RandomBytes(std::size_t count) {
  Bytes bytes(count);
  // The fixed seed gives equal bytes on each call with the same count, and so the same page for
  // both libraries.
  std::mt19937 random(1);
  for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random() % 3 ? random() : 0);
  return bytes;
}

// Bytes are promoted to int before the subtraction, so 3 against 250 gives 247 and doesn't wrap.
// Unequal lengths fail the test, and the common part is compared all the same.
int FindMostChange(const Bytes& from, const Bytes& to) {
  EXPECT_EQ(from.size(), to.size());
  int most = 0;
  for (std::size_t i = 0; i < std::min(from.size(), to.size()); ++i)
    most = std::max(most, std::abs(from[i] - to[i]));
  return most;
}

void MeasureCartons(const Library& library) {
  const fs::path chart = SampleLibrary().parent_path() / "carton_press.txt";
  EXPECT_TRUE(TQor_ProcNewImportCGATS(library, TQor_CGATSOpen(chart.c_str()), false, kCartons))
      << TQor_TakeMessages();
}

// The inks spread more than the profile says.
void RefineUncoated(const Library& library) {
  const auto refinement = TQor_ProcRefinementNew(library, 4, "", "", "", kUncoated);
  const Press press("cmyk", {.gain = 0.22, .paper = 0.93, .density = 0.65});
  // Counts through all 81 mixtures of four inks at 0, 0.5 and 1, with colour read as a number in
  // base 3. 50 is 1212, so its digits from the lowest are 2, 1, 2, 1, which gives 1, 0.5, 1 and
  // 0.5.
  for (int colour = 0; colour < 81; ++colour) {
    const std::array device{colour % 3 / 2.0, colour / 3 % 3 / 2.0, colour / 9 % 3 / 2.0, colour / 27 / 2.0};
    TQor_ProcRefinementGenerate(refinement, device.data(), press.Lab(device).data());
  }
  // Comes after all samples are in; the result is saved under the name that Print later passes as
  // the refinement.
  EXPECT_EQ(TQor_ProcRefinementIterate(refinement), 0) << TQor_TakeMessages();
  EXPECT_EQ(TQor_ProcRefinementSave(refinement, kRefinement), 0) << TQor_TakeMessages();
}

// Pictures in RGB, as they come from cameras.
Bytes PrintPhotograph(const Library& library) {
  const auto link =
      TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kScreen), TQor_ProcDBNew(library, kCartons),
                       {.inNoInk = 255,
                        .inSolid = 0,
                        .gcr = TQor_ProcLinkGCRParFind(library, "GCR medium"),
                        .blackPointCompensation = true});
  const Bytes photograph = RandomBytes(3 * kPixels);
  Bytes printed(6 * kPixels);
  EXPECT_EQ(TQor_ProcLinkConvertAligned(link, photograph.data(), 3, printed.data(), 6, kPixels), 0)
      << TQor_TakeMessages();
  return printed;
}

struct Brand {
  const char* what;
  std::array<double, 3> lab{};
  double opacity = 0;
  bool liesBelow = false;
};

struct Destination {
  const char* press;
  ColTransfType kind;
  const char* refinement = nullptr;
};

Bytes Print(const Library& library, const Brand* brand, const Destination& to) {
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated));
  // An ink at the front lies below the page and one at the end above it. The page is made
  // afterwards, as it needs a byte for the added ink in each pixel.
  if (brand)
    inks.insert(brand->liesBelow ? inks.begin() : inks.end(),
                TIDB_GetColorInk(library, "lab", brand->lab.data(), brand->opacity));
  const Bytes page = RandomBytes(kPixels * inks.size());
  const auto strategy = TQor_ColTransfNew(library, to.kind, "dorvu", kCoated, to.press, {});
  EXPECT_EQ(
      TQor_ColTransfInitConvert(strategy, inks, nullptr, 0, 0, 255, 0, 0, 255, 1, 0, {}, {}, to.refinement),
      0);
  EXPECT_EQ(TQor_ColTransfGetError(strategy), "");
  // The buffer is sized by what the strategy tells, as the destinations don't all have the same
  // number of inks.
  Bytes printed(kPixels * TQor_ColTransfGetNumberOfOutputInks(strategy));
  EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), kPixels), 0);
  return printed;
}

TEST(OwnLibrary, PrintsAsTheSampleLibraryDoes) {
  const SampleCopy copy;
  const LibraryTree tree;
  const Library sample = TQor_Init(copy.root.string()), own = tree.Open();
  // These must be there before RefineUncoated, which refines kUncoated by its name. The sample
  // library has them already, as the files come from there.
  for (const char* const profile : {kCoated, kUncoated, kScreen})
    ASSERT_TRUE(TQor_ProcNewImportICC(own, (SampleLibrary() / "r/icc" / profile).c_str(), profile))
        << TQor_TakeMessages();
  for (const Library& library : {sample, own}) {
    MeasureCartons(library);
    RefineUncoated(library);
  }
  const Brand brands[] = {{"transparent red", {48, 68, 45}},
                          {"opaque red", {48, 68, 45}, 1},
                          {"white below the page", {95, 0, 0}, 1, true},
                          {"silver above it", {68, 0, 1}, 1}};
  const Destination destinations[] = {
      {kUncoated, ColTransfType::Classic}, {kUncoated, ColTransfType::Classic, kRefinement},
      {kUncoated, ColTransfType::Digital}, {kCartons, ColTransfType::Orlend},
      {kCartons, ColTransfType::Proof},    {kScreen, ColTransfType::Proof}};
  EXPECT_EQ(FindMostChange(PrintPhotograph(sample), PrintPhotograph(own)), 0);
  for (const Destination& to : destinations) {
    SCOPED_TRACE(testing::Message() << to.press << ", kind " << static_cast<int>(to.kind)
                                    << (to.refinement ? ", refined" : ""));
    EXPECT_EQ(FindMostChange(Print(sample, nullptr, to), Print(own, nullptr, to)), 0) << "pictures";
    for (const Brand& brand : brands)
      EXPECT_EQ(FindMostChange(Print(sample, &brand, to), Print(own, &brand, to)), 0) << brand.what;
  }
}

}  // namespace
