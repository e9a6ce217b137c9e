/*
 * These tests take sets of black generation values through the exported functions: a set is made
 * in a library, read back by handle and by name, listed and removed. Values return through
 * out-parameters, three of which are blocks that the caller frees with std::free. The first test
 * works on a SampleCopy because it adds to the library. The second passes null libraries and sets
 * and pins the answer of each call.
 */
#include "tqor/black_generation.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "support/sample_library.h"

namespace {

using Classic = TProcLinkGCRParClassic;
using Set = std::shared_ptr<const TProcLinkGCRPar>;

// The four single numbers all differ, so out-parameters in the wrong order would be noticed.
const Classic::Values kValues{.strength = 0.6,
                              .start = 0.25,
                              .maxK = 0.1,
                              .ucrSelection = 250,
                              .keep = {1, 0.5, 0, 0},
                              .breaks = {0, 0, 0, 0.125},
                              .endCMY = {0.1, 0.2, 0.3}};

}  // namespace

TEST(BlackGenerationExports, HandOutValuesAndNames) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  double strength, start, maxK, ucrSelection, *keep, *breaks, *endCMY;
  int singleColorBlack, count;
  const auto getValues = [&](const Set& set) {
    return TQor_ProcLinkGCRParGetValues(set, &strength, &start, &maxK, &ucrSelection, &keep, &breaks, &endCMY,
                                        &singleColorBlack);
  };
  // Rebuilds a Classic set from the raw out-parameters, four keep values, four breaks and three
  // endCMY values, and compares it as a whole. It also frees the three blocks, so it must run
  // exactly once after each successful read: twice would free them again, and not at all would
  // leak them.
  const auto expectValues = [&](const Classic::Values& values) {
    EXPECT_EQ(
        Classic("", {strength, start, maxK, ucrSelection, std::to_array({keep[0], keep[1], keep[2], keep[3]}),
                     std::to_array({breaks[0], breaks[1], breaks[2], breaks[3]}),
                     std::to_array({endCMY[0], endCMY[1], endCMY[2]})})
            .GetValues(),
        values);
    for (double* const block : {keep, breaks, endCMY}) std::free(block);
  };

  const Set set = TQor_ProcLinkGCRParDBNew(library, "Single", kValues.strength, kValues.start, kValues.maxK,
                                           kValues.ucrSelection, kValues.keep.data(), kValues.breaks.data(),
                                           kValues.endCMY.data(), 0, 1);
  ASSERT_TRUE(set);
  EXPECT_EQ(TQor_ProcLinkGCRParIsEmpty(set), 0);
  ASSERT_EQ(getValues(set), 0);
  expectValues(kValues);
  EXPECT_EQ(singleColorBlack, 1);
  // The set was stored as "Single" and is found as "single": case does not matter in names.
  ASSERT_EQ(TQor_ProcLinkGCRParDBGetValues(library, "single", &strength, &start, &maxK, &ucrSelection, &keep,
                                           &breaks, &endCMY, &singleColorBlack),
            0);
  expectValues(kValues);
  // An ink saving set with zeros reads as default values. With 0.5 as its third argument it cannot
  // be read as such values and answers -1, so no expectValues follows.
  ASSERT_EQ(getValues(TQor_ProcLinkGCRParNewInkSaving("", {}, 0, 0, 0, 0.5)), 0);
  expectValues({});
  EXPECT_EQ(getValues(TQor_ProcLinkGCRParNewInkSaving("", {}, 0.5, 0, 0, 0.5)), -1);

  char** names = TQor_ProcLinkGCRParList(library, &count);
  EXPECT_EQ(count, 9);
  EXPECT_STREQ(names[8], "Single");
  // One free of the array is enough here; the names in it are not freed one by one.
  std::free(names);
  names = TQor_ProcLinkGCRParListNoSingleColorBlack(library, &count);
  // The count falls from 9 to 8, so the new set is the only one with single colour black.
  EXPECT_EQ(count, 8);
  EXPECT_STREQ(names[4], "GCR strong");
  std::free(names);

  // 0 means removed. "SINGLE" already took the set away, which is why the exact name finds nothing
  // and gives 1.
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(library, "SINGLE"), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(library, "Single"), 1);
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, TQor_ProcLinkGCRParNewInkSaving("", {}, 0, 0, 0, 0)), 1);
}

TEST(BlackGenerationExports, AnswerWithoutLibraryOrSet) {
  double number, *block;
  int flag;
  // Null counts as not empty, so an answer of 0 does not prove that there is a set.
  EXPECT_EQ(TQor_ProcLinkGCRParIsEmpty(nullptr), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParGetValues(nullptr, &number, &number, &number, &number, &block, &block, &block,
                                         &flag),
            -1);
  EXPECT_FALSE(TQor_ProcLinkGCRParDBNew(nullptr, "a", 1, 0, 0, 0, kValues.keep.data(), kValues.breaks.data(),
                                        kValues.endCMY.data(), 0, 0));
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(nullptr, std::make_shared<Classic>("a", kValues)), 1);
  EXPECT_FALSE(TQor_ProcLinkGCRParFind(nullptr, "a"));
  EXPECT_EQ(TQor_ProcLinkGCRParDBGetValues(nullptr, "a", &number, &number, &number, &number, &block, &block,
                                           &block, &flag),
            -1);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(nullptr, "a"), 1);
  EXPECT_EQ(TQor_ProcLinkGCRParSave(nullptr), 1);
  EXPECT_FALSE(TQor_ProcLinkGCRParList(nullptr, &flag));
  EXPECT_FALSE(TQor_ProcLinkGCRParListNoSingleColorBlack(nullptr, &flag));
}
