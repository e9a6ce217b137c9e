/*
 * Checks which texts name a calibration, and that the last error of a library tells why a curve
 * did not open.
 */
#include "tqor/curve.h"

#include <gtest/gtest.h>

#include "curve/curve_tree.h"

TEST(CurveNames, MayTellAllOfACalibration) {
  for (const char* const name : {"<D50>", "Press <E45>0.02|0.97", "<NONE>"})
    EXPECT_TRUE(TQor_CurveIsCalvoraCurveName(name)) << name;
  for (const char* const name : {"", "mycurve.dgc", "D50>", "<>"})
    EXPECT_FALSE(TQor_CurveIsCalvoraCurveName(name)) << name;
}

TEST(LatestCurve, TellsWhyItIsNotOpen) {
  using enum TQor::CurveException::ErrorCode;
  const CurveTree tree;
  tree.Write("damaged.dgc", "{");
  // The search has to come first: its failure on the broken text is what the last error then
  // tells.
  EXPECT_FALSE(tree.curves.FindByName("damaged.dgc", false));
  EXPECT_EQ(static_cast<int>(TQor_CurveGetLastError(tree.opened)), Mavel::Damaged);
  EXPECT_EQ(TQor_CurveGetLastError(LibraryTree().Open()), NoLibrary) << "which has no curves";
  EXPECT_EQ(TQor_CurveGetLastError(nullptr), NoLibrary);
}
