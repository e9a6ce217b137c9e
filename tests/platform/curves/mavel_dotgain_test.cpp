/*
 * Checks dot gain curves through the library's functions: editing measured pairs, refusing bad
 * input, units, settings, text files and the correction towards a desired curve. Each test works
 * in a CurveFolder of its own. A successful add or change answers the index where the pair ends
 * up, and since pairs stay sorted by input and then by output, an edit can shift the indices of
 * others.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/curves/curve_folder.h"

using namespace Mavel;

namespace {

using Pairs = std::vector<std::array<double, 2>>;

Pairs PairsOf(const ResourcePtr& curve) { return DotGainOf(curve)->pairs; }

double At(const ResourcePtr& curve, double input) {
  // No output is -1, so a value that was never written cannot pass for a result.
  double output = -1;
  EXPECT_EQ(MavelDGCGetDotGainValue(curve, input, &output), Done);
  return output;
}

}  // namespace

TEST(DotGainCurve, KeepsItsPairsInOrder) {
  const CurveFolder curves;
  const auto curve = MavelDGCNew(curves.library);
  EXPECT_EQ(MavelDGCAddMeasuredValue(curve, 50, 65, 0), 0);
  EXPECT_EQ(MavelDGCAddMeasuredValue(curve, 20, 30, 0), 0);
  // An equal input is ordered by its output: 60 goes before 65, so the pairs are now (20, 30),
  // (50, 60), (50, 65).
  EXPECT_EQ(MavelDGCAddMeasuredValue(curve, 50, 60, 0), 1);
  // The arguments are index, column, value and type. Turning the input 20 into 80 moves the pair
  // from index 0 to the end.
  EXPECT_EQ(MavelDGCChangeMeasuredValueByIndex(curve, 0, 0, 80, 0), 2);
  // A pair is found in spite of a tiny difference, here 80.0000001 for the stored 80.
  EXPECT_EQ(MavelDGCChangeMeasuredValue(curve, 80.0000001, 30, 75, 85, 0), 2);
  EXPECT_EQ(PairsOf(curve), (Pairs{{50, 60}, {50, 65}, {75, 85}}));
  double value = 0;
  EXPECT_EQ(MavelDGCGetMeasuredValue(curve, &value, 1, 1, 0), Done);
  EXPECT_EQ(value, 65);

  // The swap gives (60, 50), (65, 50), (85, 75); the deletions then take the first and the last.
  EXPECT_EQ(MavelDGCSwapMeasuredValues(curve), Done);
  EXPECT_EQ(MavelDGCDeleteMeasuredValueByIndex(curve, 0), Done);
  EXPECT_EQ(MavelDGCDeleteMeasuredValue(curve, 85, 75, 0), Done);
  EXPECT_EQ(PairsOf(curve), (Pairs{{65, 50}}));
  EXPECT_EQ(MavelDGCGetNrOfMeasuredValues(curve), 1);
}

TEST(DotGainCurve, RefusesWhatItCannotHold) {
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  const CurveFolder curves;
  const auto curve = MavelDGCNew(curves.library);
  ASSERT_EQ(MavelDGCAddMeasuredValue(curve, 50, 65, 0), 0);
  // A copy of all the data, to show at the end that no refused call left part of its work behind.
  const DotGainData before = *DotGainOf(curve);
  const double one[] = {1}, two[] = {1, 2}, infinite[] = {INFINITY};
  // The table has a single place, so two inputs do not fit it, while the one infinite input fits
  // and is refused for its value.
  double table[1], value = 0;
  // The calls run while this array is built, in the order written, as braces guarantee; the loop
  // below only compares the answers.
  std::pair<int, int> cases[] = {
      {MavelDGCAddMeasuredValue(curve, kNone, 5, 0), BadValue},
      {MavelDGCAddMeasuredValues(curve, one, two, 0), BadValue},
      {MavelDGCAddMeasuredValues(curve, one, infinite, 0), BadValue},
      {MavelDGCChangeMeasuredValue(curve, 50, 66, 1, 1, 0), NotThere},
      {MavelDGCChangeMeasuredValueByIndex(curve, 1, 0, 1, 0), NotThere},
      {MavelDGCChangeMeasuredValueByIndex(curve, 0, 2, 1, 0), BadValue},
      {MavelDGCDeleteMeasuredValue(curve, 50, 66, 0), NotThere},
      {MavelDGCDeleteMeasuredValueByIndex(curve, -1), NotThere},
      {MavelDGCGetMeasuredValue(curve, &value, 0, 2, 0), BadValue},
      {MavelDGCGetMeasuredValue(curve, &value, 1, 0, 0), NotThere},
      {MavelDGCSetMinValue(curve, 101), BadValue},
      {MavelDGCSetMaxValue(curve, kNone), BadValue},
      {MavelDGCSetLeftDerivativeValue(curve, -1), BadValue},
      {MavelDGCSetMaxDensity(curve, 0), BadValue},
      {MavelDGCSetRightMeasuredType(curve, 2), BadValue},
      {MavelDGCSetReference(curve, "a/b"), BadName},
      {MavelDGCGetDotGainTableAdvanced(curve, two, table), BadValue},
      {MavelDGCGetDotGainTableAdvanced(curve, infinite, table), BadValue},
      {MavelResourceGetCompensationValue(curve, {}, kNone, &value), BadValue},
      {MavelResourceGetCompensationTable(curve, {"", "", "", kNone}, table), BadValue},
  };
  for (std::size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(cases[i].first, cases[i].second) << "case " << i;
  EXPECT_EQ(*DotGainOf(curve), before);
}

TEST(DotGainCurve, MeasuresInPercentOrDensity) {
  const CurveFolder curves;
  const auto curve = MavelDGCNew(curves.library);
  ASSERT_EQ(MavelDGCAddMeasuredValue(curve, 50, 65, 0), 0);
  ASSERT_EQ(MavelDGCSetRightMeasuredType(curve, 1), Done);
  EXPECT_NEAR(At(curve, 50), 65, 1e-9) << "the type changes, not the curve";
  double density = 0, percent = 0;
  ASSERT_EQ(MavelDGCGetMeasuredValue(curve, &density, 0, 1, 1), Done);
  ASSERT_EQ(MavelDGCGetMeasuredValue(curve, &percent, 0, 1, 0), Done);
  // With a solid density of 1.5, 65 percent leaves 1 - 0.65 * (1 - 10^-1.5) = 0.3706 of the light,
  // and the negative decimal logarithm of that is 0.4311.
  EXPECT_NEAR(density, 0.43114755, 1e-8);
  EXPECT_NEAR(percent, 65, 1e-9);

  // The final 1 says that the value is a density. As 1.5 is the density of the solid, the pair
  // equals (80, 100) in percent, and it can be deleted under those numbers.
  EXPECT_EQ(MavelDGCAddMeasuredValue(curve, 80, 1.5, 1), 1);
  EXPECT_NEAR(At(curve, 80), 100, 1e-9) << "the density of the solid";
  EXPECT_EQ(MavelDGCDeleteMeasuredValue(curve, 80, 100, 0), Done);
  ASSERT_EQ(MavelDGCSwapMeasuredValues(curve), Done);
  // The density type now belongs to the inputs, yet At still asks in percent, so 65 finds 50.
  EXPECT_NEAR(At(curve, 65), 50, 1e-9) << "the types went with the columns";
}

TEST(DotGainCurve, GetsWhatWasSet) {
  const CurveFolder curves;
  const auto curve = MavelDGCNew(curves.library);
  int flag = -1;
  double value = -1;
  EXPECT_EQ(MavelDGCSetKeep100(curve, 0), Done);
  EXPECT_EQ(MavelDGCGetKeep100(curve, &flag), Done);
  EXPECT_EQ(flag, 0);
  // The two ends are kept independently: clearing the flag for 100 leaves the one for 0 set.
  EXPECT_EQ(MavelDGCGetKeep0(curve, &flag), Done);
  EXPECT_EQ(flag, 1);
  EXPECT_EQ(MavelDGCSetLeftBumpRange(curve, 20), Done);
  EXPECT_EQ(MavelDGCGetLeftBumpRange(curve, &value), Done);
  EXPECT_EQ(value, 20);
  EXPECT_EQ(MavelDGCAddMeasuredValue(curve, 40, 60, 0), 0);
  EXPECT_EQ(MavelDGCGetBumpParams(curve, &value), Done);
  EXPECT_EQ(value, 30);

  std::string name;
  // The ending is dropped even in capitals, so a reference is held as a bare name.
  EXPECT_EQ(MavelDGCSetReference(curve, "ISO 12.DGC"), Done);
  EXPECT_EQ(MavelDGCGetReference(curve, name), Done);
  EXPECT_EQ(name, "ISO 12");
}

TEST(DotGainCurve, ReadsAndWritesTextFiles) {
  const CurveFolder curves;
  const fs::path file = curves.folder.Path() / "press 1.txt";
  // Each readable text stands for the pairs (7.5, 10) and (50, 65), however its lines end or are
  // ordered. A decimal comma and a byte order mark are accepted, and fractions become percent:
  // 0.075;0.1 is read as 7.5 and 10.
  struct {
    std::string text;
    int skippedLines;
    // With 0 the columns may be parted by tabs or blanks.
    char separator;
    bool reads;
  } cases[] = {{"ink;C\r\n50 ; 65\r\n\r\n7.5;1e1", 1, ';', true},
               {"50\t65\n7.5  10\n", 0, 0, true},
               {"\xEF\xBB\xBF"
                "50;65\n7.5;10",
                0, ';', true},
               {"0.5;0.65\n0.075;0.1", 0, ';', true},
               {"50;65\r7,5;10", 0, ';', true},
               {"50;65\n100;180", 0, ';', false},
               {"ink;C\n50;65\n7.5;10", 0, ';', false},
               {"50;65;70", 0, ';', false},
               {"50", 0, ';', false},
               {"50;65", 0, ',', false},
               {"50;inf", 0, ';', false},
               {"", 0, ';', false},
               {"ink;C\r\n\r\n", 1, ';', false}};
  for (const auto& [text, skippedLines, separator, reads] : cases) {
    curves.Write("press 1.txt", text);
    const auto curve = MavelDGCNewFromASCIIFile(curves.library, file, skippedLines, separator, "");
    ASSERT_EQ(curve != nullptr, reads) << text;
    if (!curve) continue;
    std::string name;
    EXPECT_EQ(MavelResourceGetName(curve, name), Done);
    // The name comes from the file, with .dgc in place of .txt.
    EXPECT_EQ(name, "press 1.dgc");
    EXPECT_EQ(PairsOf(curve), (Pairs{{7.5, 10}, {50, 65}}));
    EXPECT_EQ(MavelDGCSaveAsASCII(curve, file, ';'), Done);
    // Pairs are written by rising input in a plain form, so each of the texts above ends up the
    // same.
    EXPECT_EQ(curves.Read("press 1.txt"), "7.5;10\n50;65\n");
  }
  EXPECT_FALSE(MavelDGCNewFromASCIIFile(curves.library, curves.folder.Path() / "none", 0, 0, ""));
  // With 255 as the largest value the numbers count on a scale of 0 to 255: 51 / 255 is 20 percent
  // and 102 / 255 is 40 percent.
  curves.Write("press 1.txt", "51 102\n255 255");
  EXPECT_EQ(PairsOf(MavelDGCNewFromASCIIFile(curves.library, file, 0, 0, "")), (Pairs{{20, 40}, {100, 100}}));

  // A curve without pairs is still written as a table, whose 101 rows read back as 101 pairs.
  EXPECT_EQ(MavelDGCSaveAsASCII(MavelDGCNew(curves.library), file, 0), Done);
  const auto identity = MavelDGCNewFromASCIIFile(curves.library, file, 0, 0, "own name");
  ASSERT_TRUE(identity);
  EXPECT_EQ(MavelDGCGetNrOfMeasuredValues(identity), 101);
  // There is no folder called none, so the file cannot be created.
  EXPECT_EQ(MavelDGCSaveAsASCII(identity, curves.folder.Path() / "none" / "file", 0), NotWritten);
}

TEST(DotGainCurve, CorrectsTowardsItsDesiredCurve) {
  const CurveFolder curves;
  const auto press = MavelDGCNew(curves.library), iso = MavelDGCNew(curves.library);
  ASSERT_EQ(MavelDGCAddMeasuredValue(press, 50, 70, 0), 0);
  ASSERT_EQ(MavelDGCAddMeasuredValue(iso, 50, 63, 0), 0);
  double printed = 0;
  // Compensation counts from 0 to 1 although the pairs are in percent, so (50, 70) turns 0.5 into
  // 0.7.
  EXPECT_EQ(MavelResourceGetCompensationValue(press, {}, 0.5, &printed), Done);
  EXPECT_DOUBLE_EQ(printed, 0.7) << "by itself it is the correction";

  ASSERT_EQ(MavelDGCSetReference(press, "iso"), Done);
  // A reference is only a name, and no curve has been saved under it yet.
  EXPECT_EQ(MavelResourceGetCompensationValue(press, {}, 0.5, &printed), NotThere);
  // Set to show that SaveAsRef leaves it out: the reference opened below names no desired curve.
  ASSERT_EQ(MavelDGCSetReference(iso, "unused"), Done);
  ASSERT_EQ(MavelDGCSaveAsRef(iso, "iso.dgc"), Done);
  EXPECT_EQ(MavelResourceGetCompensationValue(press, {}, 0.5, &printed), Done);
  // Up to 50 the press rises by 70 / 50 = 1.4, so 45 already prints the 63 that the desired curve
  // asks for at 50.
  EXPECT_NEAR(printed, 0.45, 1e-12) << "45 percent print 63";

  // The press now prints solid from 95 on, so a mere inversion could answer 0.95 for full ink. The
  // answer must stay 1, both directly and through a combiner.
  ASSERT_EQ(MavelDGCAddMeasuredValue(press, 95, 100, 0), 1);
  const auto combiner = MavelCombinerNew(curves.library, {});
  ASSERT_EQ(MavelCombinerAddResource(combiner, press, 1), Done);
  for (const auto& curve : {press, combiner}) {
    EXPECT_EQ(MavelResourceGetCompensationValue(curve, {}, 1, &printed), Done);
    EXPECT_EQ(printed, 1) << "solid ink isn't screened where a tint prints as it does";
  }

  const auto reference = curves.Open("iso.dgc", true);
  ASSERT_TRUE(reference);
  EXPECT_TRUE(MavelDGCIsRef(reference));
  EXPECT_EQ(MavelResourceGetType(reference), 16);
  std::string desired = "?";
  EXPECT_EQ(MavelDGCGetReference(reference, desired), Done);
  EXPECT_EQ(desired, "");

  std::vector<double> table(256);
  EXPECT_EQ(MavelResourceGetCompensationTable(MavelDGCNew(curves.library), {}, table), Done);
  for (std::size_t i = 0; i < table.size(); ++i) EXPECT_EQ(table[i], i / 255.0);
  // A table of one entry has no steps between entries; it must hold the value for input 0.
  EXPECT_EQ(MavelResourceGetCompensationTable(press, {}, std::span(table).first(1)), Done);
  EXPECT_EQ(table[0], 0);
}
