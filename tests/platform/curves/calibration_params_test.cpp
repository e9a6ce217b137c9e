/*
 * Checks how calibration parameters are read from the name of a curve, validated, copied and
 * written back as text. The table of names runs through a single object, so each row also shows
 * that nothing of the row before it remains.
 */
#include "platform/curves/calibration/calibration_params.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

TEST(CalibrationParams, AreReadFromTheNameOfACurve) {
  struct {
    const char* name;
    int error;
    // What GetText answers afterwards. An unreadable name (-200) leaves no curve, while a value
    // out of range is mostly kept beside its error code; 1.5 in the fifth field is not. Limits are
    // probed closely: 0.4118 passes as first value, 0.4119 gives -103.
    const char* text;
  } cases[] = {
      {"<none>", 0, "<none>"},
      {"<NONE>", 0, "<none>"},
      {"<D50>", 0, "<D50>"},
      {"<d50>", 0, "<D50>"},
      {"Press <E45>0.02|0.97", 0, "<E45>0.0200000|0.9700000"},
      {"Press < E 45> 0.02 | 0.97", 0, "<E45>0.0200000|0.9700000"},
      {"<E45>0.02 | 0.97", 0, "<E45>0.0200000|1.0000000"},
      {"<D50>0|1|0.01|12|0|10000", 0, "<D50>0.0000000|1.0000000|0.0100000|12|0.0000000|10000"},
      {"<D50>nan|0.97", 0, "<D50>"},

      {"", -200, "<none>"},
      {"D50", -200, "<none>"},
      {"<D", -200, "<none>"},
      {"<D99999999999>", -200, "<none>"},
      {"<D50>0|1|0.01|0|1", -200, "<none>"},

      {"<I50>", -101, "<I50>"},
      {"<D71>", -102, "<D71>"},
      {"<D9>", -102, "<D09>"},
      {"<Z19>", -102, "<Z19>"},
      {"<D50>0.4118", 0, "<D50>0.4118000|1.0000000"},
      {"<D50>0.4119", -103, "<D50>0.4119000|1.0000000"},
      {"<D50>0|0.5881", -103, "<D50>0.0000000|0.5881000"},
      {"<D50>0|1.099", 0, "<D50>0.0000000|1.0990000"},
      {"<D50>0|1|0.3|0|1|0", -401, "<D50>0.0000000|1.0000000|0.3000000|0|1.0000000|0"},
      {"<D50>0|1|0|0|1.5|0", -402, "<D50>"},
      {"<D50>0|1|0|20001|1|0", -403, "<D50>0.0000000|1.0000000|0.0000000|20001|1.0000000|0"},
      {"<D50>0|1|0|0|0.5|-1", -404, "<D50>0.0000000|1.0000000|0.0000000|0|0.5000000|-1"},
  };
  CCalibrationCurveParams params;
  for (const auto& [name, error, text] : cases) {
    EXPECT_EQ(params.Parse(name), error) << name;
    EXPECT_EQ(params.GetText(), text) << name;
  }
}

TEST(CalibrationParams, KeepRefusedValuesAndTakeNoMoreAfterAnError) {
  CCalibrationCurveParams params;
  EXPECT_EQ(params.Validate('D', 50, std::numeric_limits<double>::quiet_NaN(), 1), -103);
  // The error of the failed Validate still stands, so it is answered again and keep0 stays
  // untouched.
  EXPECT_EQ(params.SetFlexible({.keep0 = 0.1}), -103);
  EXPECT_EQ(params.GetFlexible().keep0, 0);

  // A successful Validate clears the error. SetFlexible then stores 0.3 even though it answers
  // -401 for it.
  ASSERT_EQ(params.Validate('D', 50, 0, 1), 0);
  EXPECT_EQ(params.SetFlexible({.keep0 = 0.3}), -401);
  EXPECT_EQ(params.GetFlexible().keep0, 0.3);
  EXPECT_FALSE(params.IsLinear());
  EXPECT_EQ(params.Validate('<', 50, 0, 1), 0);
  EXPECT_TRUE(params.IsLinear());
}

TEST(CalibrationParams, AreTakenOverWithTheirAngles) {
  // Only steep is given angles, so equal angles after Assign show that they were taken over with
  // the values.
  CCalibrationCurveParams steep(10, 80), params;
  ASSERT_EQ(steep.Parse("<D50>0|1|0.01|12|1|0"), 0);
  EXPECT_EQ(params.Assign(steep), 0);
  EXPECT_EQ(params.GetText(), steep.GetText());
  EXPECT_EQ(params.GetFlatAngle(), steep.GetFlatAngle());
  // Assigning an object to itself must leave it as it was.
  EXPECT_EQ(params.Assign(params), 0);
  EXPECT_EQ(params.GetText(), steep.GetText());

  EXPECT_EQ(params.Assign(CCalibrationCurveParams()), 0);
  EXPECT_TRUE(params.IsLinear());
}

}  // namespace
