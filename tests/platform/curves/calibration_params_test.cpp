#include "platform/curves/calibration/calibration_params.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

using Style = CCalibrationCurveParams::Style;

TEST(CalibrationParams, AreReadFromTheNameOfACurve) {
  struct {
    const char* name;
    int error;
    const char* text;
    const char* shown;
  } cases[] = {
      {"<none>", 0, "<none>", "LINEAR"},
      {"<NONE>", 0, "<none>", "LINEAR"},
      {"<D50>", 0, "<D50>", "D - 50"},
      {"<d50>", 0, "<D50>", "D - 50"},
      {"Press <E45>0.02|0.97", 0, "<E45>0.0200000|0.9700000", "E - 45 (Min2.00%,Max97.00%)"},
      {"Press < E 45> 0.02 | 0.97", 0, "<E45>0.0200000|0.9700000", "E - 45 (Min2.00%,Max97.00%)"},
      {"<E45>0.02 | 0.97", 0, "<E45>0.0200000|1.0000000", "E - 45 (Min2.00%)"},
      {"<D50>0|1|0.01|12|0|10000", 0, "<D50>0.0000000|1.0000000|0.0100000|12|0.0000000|10000",
       "D - 50 (k1.00%,h12,nosolid,s10000)"},
      {"<D50>nan|0.97", 0, "<D50>", "D - 50"},

      {"", -200, "<none>", "LINEAR"},
      {"D50", -200, "<none>", "LINEAR"},
      {"<D", -200, "<none>", "LINEAR"},
      {"<D99999999999>", -200, "<none>", "LINEAR"},
      {"<D50>0|1|0.01|0|1", -200, "<none>", "LINEAR"},

      {"<I50>", -101, "<I50>", "(INVALID!) I - 50"},
      {"<D71>", -102, "<D71>", "(INVALID!) D - 71"},
      {"<D9>", -102, "<D09>", "(INVALID!) D - 9"},
      {"<Z19>", -102, "<Z19>", "(INVALID!) Z - 19"},
      {"<D50>0.4118", 0, "<D50>0.4118000|1.0000000", "D - 50 (Min41.18%)"},
      {"<D50>0.4119", -103, "<D50>0.4119000|1.0000000", "(INVALID!) D - 50 (Min41.19%)"},
      {"<D50>0|0.5881", -103, "<D50>0.0000000|0.5881000", "(INVALID!) D - 50 (Max58.81%)"},
      {"<D50>0|1.099", 0, "<D50>0.0000000|1.0990000", "D - 50"},
      {"<D50>0|1|0.3|0|1|0", -401, "<D50>0.0000000|1.0000000|0.3000000|0|1.0000000|0",
       "(INVALID!) D - 50 (k30.00%)"},
  };
  CCalibrationCurveParams params;
  for (const auto& [name, error, text, shown] : cases) {
    EXPECT_EQ(params.Parse(name), error) << name;
    EXPECT_EQ(params.GetError(), error) << name;
    EXPECT_EQ(params.GetErrorText().empty(), error == 0) << name;
    EXPECT_EQ(params.GetText(), text) << name;
    EXPECT_EQ(params.GetDisplayName(Style::brief), shown) << name;
  }
}

TEST(CalibrationParams, TellWhatIsOutOfRange) {
  struct {
    const char* name;
    const char* error;
  } cases[] = {
      {"D50", "Invalid Calvora curve name \"D50\""},
      {"<I50>", "Calvora Letter 'I' out of range (Range: 'A' - 'H')"},
      {"<Z19>", "Calvora Number 19 out of range (Range: 20 - 70)"},
      {"<D50>0.5", "Calvora Minimum 50.0% out of range (Range: 0.0% - 41.2%)"},
      {"<D50>0|1.2", "Calvora Maximum 120.0% out of range (Range: 58.8% - 109.9%)"},
      {"<D50>0|1|0.3|0|1|0",
       "Flexible Calvora Parameter Keep0 (30.000%) out of range (Range: 0.000% - 25.000%)"},
      {"<D50>0|1|0|0|1.5|0",
       "Flexible Calvora Parameter Keep100 (150.000%) out of range (Range: 0.000% - 100.000%)"},
      {"<D50>0|1|0|20001|1|0",
       "Flexible Calvora Parameter Shape Highlight (20001) out of range (Range: 0 - 20000)"},
      {"<D50>0|1|0|0|1|-1", "Flexible Calvora Parameter Shape Shadows (-1) out of range (Range: 0 - 20000)"},
  };
  CCalibrationCurveParams params;
  for (const auto& [name, error] : cases) {
    params.Parse(name);
    EXPECT_EQ(params.GetErrorText(), error);
  }
}

TEST(CalibrationParams, AreShownInEachStyle) {
  CCalibrationCurveParams limits, flexible;
  ASSERT_EQ(limits.Parse("<D50>0.02|0.98"), 0);
  ASSERT_EQ(flexible.Parse("<E45>0.02|0.98|0.01|12|0.5|34"), 0);
  struct {
    Style style;
    const char* limits;
    const char* flexible;
  } cases[] = {
      {Style::brief, "D - 50 (Min2.00%,Max98.00%)", "E - 45 (Min2.00%,Max98.00%,k1.00%,h12,nosolid,s34)"},
      {Style::labelled, "D - 50 (Min=2.00%, Max=98.00%)",
       "E - 45 (Min=2.00%, Max=98.00%, Keep0%=1.00%, Highlight=12, Keep100%=0, Shadow=34)"},
      {Style::nameOnly, "D - 50", "E - 45"},
      {Style::detailsOnly, "Min2.00%,Max98.00%", "Min2.00%,Max98.00%,k1.00%,h12,nosolid,s34"},
      {Style::limits, "D - 50 (Min 2.00%,Max 98.00%)", "E - 45 (Min 2.00%,Max 98.00%)"},
  };
  for (const auto& [style, ofLimits, ofFlexible] : cases) {
    EXPECT_EQ(limits.GetDisplayName(style), ofLimits);
    EXPECT_EQ(flexible.GetDisplayName(style), ofFlexible);
  }
}

TEST(CalibrationParams, KeepRefusedValuesAndTakeNoMoreAfterAnError) {
  CCalibrationCurveParams params;
  EXPECT_EQ(params.Validate('D', 50, std::numeric_limits<double>::quiet_NaN(), 1), -103);
  EXPECT_EQ(params.SetFlexible({.keep0 = 0.1}), -103);
  EXPECT_EQ(params.GetFlexible().keep0, 0);

  ASSERT_EQ(params.Validate('D', 50, 0, 1), 0);
  EXPECT_EQ(params.SetFlexible({.keep0 = 0.3}), -401);
  EXPECT_EQ(params.GetFlexible().keep0, 0.3);
  EXPECT_FALSE(params.IsLinear());
  EXPECT_EQ(params.Validate('<', 50, 0, 1), 0);
  EXPECT_TRUE(params.IsLinear());
}

TEST(CalibrationParams, AreTakenOverWithTheirAngles) {
  CCalibrationCurveParams steep(10, 80), params;
  ASSERT_EQ(steep.Parse("<D50>0|1|0.01|12|1|0"), 0);
  EXPECT_EQ(params.Assign(steep), 0);
  EXPECT_EQ(params.GetText(), steep.GetText());
  EXPECT_EQ(params.GetFlatAngle(), steep.GetFlatAngle());
  EXPECT_EQ(params.Assign(params), 0);
  EXPECT_EQ(params.GetText(), steep.GetText());

  params.ResetValues();
  EXPECT_EQ(params.GetText(), "<D50>");
  EXPECT_EQ(params.Assign(CCalibrationCurveParams()), 0);
  EXPECT_TRUE(params.IsLinear());
}

}  // namespace
