/*
 * Runs the exported curve functions on trees made afresh in each test, and checks what they
 * answer, write and throw. A table of calls first goes through them with an empty library and with
 * a curve that the tree lacks; later tests measure, correct, combine, archive and list real
 * curves. Many results land in variables shared by the tests. The first test expects these at
 * their starting values, so it has to run before the tests that write to them.
 */
#include "tqor/curves.h"

#include <gmock/gmock.h>

#include <array>
#include <cstdlib>

#include "api/curve_calls.h"
#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/curve_tree.h"
#include "tqor/messages.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using TQor::CurveResourceHandle;
using TQor::CurveType;
using TQor::CurveWarning;
using TQor::NodeProperties;
using enum TQor::CurveType;

namespace {

constexpr auto kDone = CurveWarning::Done;
constexpr auto kImages = TQor::CurveGraphicDataType::Images;

// A list of the functions below, released as hosts do.
std::vector<std::string> Take(char** list) {
  std::vector<std::string> names;
  // The list ends at a null pointer, so an empty list gives no names, but the list itself must not
  // be null. The names are copied before the memory is released.
  for (char** name = list; *name; ++name) names.emplace_back(*name);
  std::free(list);
  return names;
}

std::vector<double> PrintedBy(const Library& library, const std::string& name, CurveType type = DotGain) {
  std::vector<double> table(256);
  EXPECT_EQ(TQor_CurveDGCGetDotGainTable(library, name, type, 256, table.data()), kDone);
  return table;
}

// Starts from -1, which no test expects, so that a call answering kDone without writing is noticed
// by the caller's comparison.
double PrintedAt(const Library& library, const std::string& name, double input, CurveType type = DotGain) {
  double printed = -1;
  EXPECT_EQ(TQor_CurveDGCGetDotGainValue(library, name, type, input, &printed), kDone);
  return printed;
}

// These stand outside the tests because the lambdas of CALL capture nothing. Only so do they turn
// into the plain function pointer of Call, and they can still name variables of static storage.
// The sevens are marks that a failing call is expected to leave alone.
int number = 7;
double value = 7, table[2] = {0, 7};
bool flag = false;
CurveType type = None;
std::string text = "7";
std::set<std::string> texts{"7"};
std::set<double> rulings{7};
// This is input and output at once: TQor_CurveStrategyRemoveNode reads a place from it and writes
// another into it. It starts with the root, "0".
char node[TQor::kCurveNodeTextSize] = "0";
NodeProperties info;
// The combiners get a count of 1 with this list; the packer gets no count, so the null pointer
// marks the end.
const char* const kNames[] = {"gone.dgc", nullptr};

// Every function with a library.
#define CURVE "gone.dgc", DotGain
// The text beside each function is what FailureOf gives when the library lacks the curve: the
// code, a blank and the message. An empty text means that nothing is thrown. CURVE is one word
// while CALL sorts its arguments, and becomes two, name and type, when they are passed on.
const Call kCalls[] = {
    CALL(TQor_CurveDoesExist, "", CURVE),
    CALL(TQor_CurveCheckVersion, "", CURVE),
    CALL(TQor_CurveResourceIsChanged, "", CURVE),
    CALL(TQor_CurveGetMavelType, "", CURVE),
    CALL(TQor_CurveGetMavelHandle, "", CURVE),
    CALL(TQor_InitCurveResource, "", "gone.dgc", true),
    CALL(TQor_CurveGetNameAndTypeByHandle, "-1 GetCurveNameAndTypeByHandle error 0", nullptr, text, type),
    CALL(TQor_CurveGetResourceMavelName, "-50 GetMavelName error", CURVE, text),
    CALL(TQor_CurveGetContentHash, "", CURVE, flag),
    CALL(TQor_CurveGetAnnotation, "-50 GetCurveAnnotation error", CURVE, text),
    CALL(TQor_CurveSetAnnotation, "-50 SetCurveAnnotation error", CURVE, ""),
    CALL(TQor_CurveResourceSaveAs, "-50 SaveAs error", CURVE, "new.dgc"),
    CALL(TQor_RemoveCurve, "-1 RemoveCurve error", CURVE),
    CALL(TQor_CurveRemoveFromCache, "", CURVE),
    CALL(TQor_CurveGetCompensationName, "-1 GetCurveCompensationName error", CURVE, "", "", "", 0, 0, kImages,
         text),
    CALL(TQor_CurveGetCompensationTable, "-1 CurveGetCompensationTable error", CURVE, 2, table, "", "", "", 0,
         0, kImages),
    CALL(TQor_CurveGetCompensationValue, "-1 CurveGetCompensationValue error", CURVE, 0.5, &value, "", "", "",
         0, 0, kImages),

    CALL(TQor_CurveDGCNewFromASCIIFile, "-1 NewDGCFromASCIIFile error: Curve /nowhere.txt: not found",
         "/nowhere.txt", 0, 0, nullptr),
    CALL(TQor_CurveDGCSaveAsASCII, "-50 SaveDGCCurveAsASCII error", CURVE, "/nowhere.txt", 0),
    CALL(TQor_CurveDGCIsRef, "", nullptr),
    CALL(TQor_CurveDGCSetDesiredCurve, "-50 SetDGCDesiredCurve error", "gone.dgc", ""),
    CALL(TQor_CurveGetDesiredCurve, "-1 GetDesiredCurveName error", "gone.dgc", text),
    CALL(TQor_CurveSaveDGCAsDesiredCurve, "-50 SaveDGCAsDesiredCurve error", "gone.dgc", "new.dgc"),
    CALL(TQor_CurveDGCAddMeasuredValue, "", CURVE, 50, 60, 0),
    CALL(TQor_CurveDGCAddMeasuredValues, "-50 AddMeasuredValues error", CURVE, 2, table, table, 0),
    CALL(TQor_CurveDGCChangeMeasuredValue, "-1 ChangeDGCMeasuredValue error", CURVE, 50, 60, 50, 70, 0),
    CALL(TQor_CurveDGCChangeMeasuredValueByIndex, "-1 ChangeDGCMeasuredValueByIndex error", CURVE, 0, 0, 50,
         0),
    CALL(TQor_CurveDGCDeleteMeasuredValue, "-50 DeleteDGCMeasuredValue error", CURVE, 50, 60, 0),
    CALL(TQor_CurveDGCDeleteMeasuredValueByIndex, "-50 DeleteDGCMeasuredValueByIndex error", CURVE, 0),
    CALL(TQor_CurveDGCGetMeasuredValue, "-50 GetDGCMeasuredValue error", CURVE, &value, 0, 0, 0),
    CALL(TQor_CurveDGCGetNrOfMeasuredValues, "", CURVE),
    CALL(TQor_CurveDGCSwapMeasuredValues, "-50 SwapDGCMeasuredValues error", CURVE),
    CALL(TQor_CurveDGCGetDotGainTable, "-50 GetDGCDotGainTable error", CURVE, 2, table),
    CALL(TQor_CurveDGCGetDotGainTableAdvanced, "-50 GetDGCCurveDotGainTableAdvanced error", CURVE, 2, table,
         table),
    CALL(TQor_CurveDGCGetDotGainValue, "-50 GetDGCDotGainValue error", CURVE, 50, &value),

    CALL(TQor_CurveDGCGetBumpLeft, "-50 GetDGCBumpLeft error", CURVE, &number),
    CALL(TQor_CurveDGCSetBumpLeft, "-50 SetDGCBumpLeft error", CURVE, 1),
    CALL(TQor_CurveDGCGetBumpParams, "-50 GetDGCBumpParams error", CURVE, &value),
    CALL(TQor_CurveDGCGetLeftBumpRange, "-50 GetDGCLeftBumpRange error", CURVE, &value),
    CALL(TQor_CurveDGCSetLeftBumpRange, "-50 SetDGCLeftBumpRange error", CURVE, 1),
    CALL(TQor_CurveDGCGetLeftDerivativeValue, "-50 GetDGCLeftDerivativeValue error", CURVE, &value),
    CALL(TQor_CurveDGCSetLeftDerivativeValue, "-50 SetDGCLeftDerivativeValue error", CURVE, 1),
    CALL(TQor_CurveDGCGetKeep0, "-50 GetDGCKeep0 error", CURVE, &number),
    CALL(TQor_CurveDGCSetKeep0, "-50 SetDGCKeep0 error", CURVE, 1),
    CALL(TQor_CurveDGCGetKeep0Range, "-50 GetDGCKeep0Range error", CURVE, &value),
    CALL(TQor_CurveDGCSetKeep0Range, "-50 SetDGCKeep0Range error", CURVE, 1),
    CALL(TQor_CurveDGCGetKeep100, "-50 GetDGCKeep100 error", CURVE, &number),
    CALL(TQor_CurveDGCSetKeep100, "-50 SetKeep100 error", CURVE, 1),
    CALL(TQor_CurveDGCGetMaxDensity, "-50 GetDGCMaxDensity error", CURVE, &value),
    CALL(TQor_CurveDGCSetMaxDensity, "-50 SetDGCMaxDensity error", CURVE, 1),
    CALL(TQor_CurveDGCGetMaxValue, "-50 GetDGCMaxValue error", CURVE, &value),
    CALL(TQor_CurveDGCSetMaxValue, "-50 SetDGCMaxValue error", CURVE, 1),
    CALL(TQor_CurveDGCGetMinValue, "-50 GetDGCMinValue error", CURVE, &value),
    CALL(TQor_CurveDGCSetMinValue, "-50 SetDGCMinValue error", CURVE, 1),
    CALL(TQor_CurveDGCGetOptimize, "-50 GetDGCOptimize error", CURVE, &number),
    CALL(TQor_CurveDGCSetOptimize, "-50 SetDGCOptimize error", CURVE, 1),
    CALL(TQor_CurveDGCGetSmoothingFactor, "-50 GetDGCSmoothingFactor error", CURVE, &value),
    CALL(TQor_CurveDGCSetSmoothingFactor, "-50 SetDGCSmoothingFactor error", CURVE, 1),
    CALL(TQor_CurveDGCGetLeftMeasuredType, "-50 GetDGCLeftMeasuredType error", CURVE, &number),
    CALL(TQor_CurveDGCSetLeftMeasuredType, "-50 SetDGCLeftMeasuredType error", CURVE, 1),
    CALL(TQor_CurveDGCGetRightMeasuredType, "-50 GetDGCRightMeasuredType error", CURVE, &number),
    CALL(TQor_CurveDGCSetRightMeasuredType, "-50 SetDGCRightMeasuredType error", CURVE, 1),

    CALL(TQor_CurveStrategyGetInfoOfRoot, "-50 GetStrategyInfoOfRoot error", "gone", &info),
    CALL(TQor_CurveStrategyGetInfoOfChild, "-50 GetStrategyInfoOfChild error", "gone", "0", 0, &info),
    CALL(TQor_CurveStrategyGetCurveNodeType, "-1 GetStrategyCurveNodeType error", "gone", "0"),
    CALL(TQor_CurveStrategyGetAllowedElementTypesForInsertion,
         "-50 GetStrategyAllowedElementTypesForInsertion error", "gone", "0", node),
    CALL(TQor_CurveStrategyInsertNode, "-50 CurveStrategyInsertNode error", "gone", "0", 'D', "a", "", node),
    CALL(TQor_CurveStrategyChangeValuesOfNode, "-50 ChangeStrategyValuesOfNode error", "gone", "0.0", "", "a",
         "", node),
    CALL(TQor_CurveStrategyRemoveNode, "-50 CurveStrategyRemoveNode error", "gone", node),
    CALL(TQor_CurveStrategySetExpandedStateOfNode, "-50 SetStrategyExpandedStateOfNode error", "gone", "0",
         1),
    CALL(TQor_CurveStrategySetDGCNode, "-50 CurveStrategySetDGCNode error", "gone", "0", "", "", "a", node),
    CALL(TQor_CurveStrategySetCVCurveSetNode, "-50 CurveStrategySetCVCurveNode error", "gone", "0", "", "",
         "a", node),
    CALL(TQor_CurveStrategyGetAllUsedCurves, "-1 GetCurveStrategyAllUsedCurves error", "gone", texts),
    CALL(TQor_CurveStrategyGetAllUsedDotshapes, "-1 GetAllCurveStrategyUsedDotshapes error", "gone", texts),
    CALL(TQor_CurveStrategyGetAllUsedRulings, "-1 GetAllCurveStrategyUsedRulings error", "gone", rulings),
    CALL(TQor_CurveStrategyGetCompensationFileNameForDot,
         "-1 TQor_CurveStrategyGetCompensationFileNameForDot error", "gone", "", "", "", text),
    CALL(TQor_CurveStrategyGetCompensationFileNameForRuling,
         "-1 TQor_CurveStrategyGetCompensationFileNameForRuling error", "gone", 60, text),
    CALL(TQor_CurveStrategyGetReferencedObjects, "", "gone"),
    CALL(TQor_CurveStrategyGetUsedInks, "", "gone"),
    CALL(TQor_CurveCalvoraStrategyGetUsedInks, "", "gone"),

    CALL(TQor_CurveCombinerNew, "", kNames, 1),
    CALL(TQor_CurveCombinerNewAdvanced, "", kNames, 1, nullptr),
    CALL(TQor_CurveCombinerNewFromResources, "", std::array<CurveResourceHandle, 1>().data(), 1, nullptr),
    CALL(TQor_CurveCombinerAdd, "-2 MavelCombinerAdd error", nullptr, "gone.dgc"),
    CALL(TQor_CurveCombinerAddAdvanced, "-2 MavelCombinerAddAdvanced error", nullptr, "gone.dgc", 0),
    CALL(TQor_CurveCombinerAddResource, "-2 MavelCombinerAddResource error", nullptr, nullptr, 0),

    CALL(TQor_CurveResourceExport, "-4 ExportCurve error", "gone.dgc", "/nowhere", {}),
    CALL(TQor_CurveResourceImport, "-51 ImportCurve error: Curve /nowhere: not found", "/nowhere", nullptr,
         nullptr),
    CALL(TQor_CurveResourceGetImportInfo, "", "/nowhere"),
    CALL(TQor_CurveFilePackerNew, "", kNames, "/nowhere"),
    CALL(TQor_CurveFilePackerOpen, "", "/nowhere", nullptr),
    CALL(TQor_CurveFilePackerPack, "-2 MavelFilePackerPack error", nullptr),
    CALL(TQor_CurveFilePackerUnpack, "-2 MavelFilePackerUnpack error", nullptr, true),
    CALL(TQor_CurveFilePackerClose, "-2 MavelFilePackerClose error", nullptr)};
#undef CURVE

}  // namespace

TEST(CurveExports, ThrowForAnEmptyLibraryAndAnUnknownCurve) {
  const CurveTree tree;
  for (const auto& [name, run, failure] : kCalls) {
    // The empty library is refused before the other arguments count: even calls with a null
    // combiner or packer give -13 here, and their own -2 only with a library.
    EXPECT_EQ(FailureOf([&] { run({}); }), "-13 No library handle") << name;
    EXPECT_EQ(FailureOf([&] { run(tree.opened); }), failure) << name;
  }
  // node turns into a pointer inside the tuple, so it is compared with a std::string to compare
  // its text and not an address. table is not among the values: a compensation table can be filled
  // although the call throws, as CorrectAPressToADesiredCurve shows.
  EXPECT_EQ(std::tuple(number, value, text, node, texts, rulings, info.node),
            std::tuple(7, 7, "7", std::string("0"), std::set<std::string>{"7"}, std::set<double>{7}, ""));
  // Failing to save as "new.dgc" or to combine must not leave a curve behind.
  EXPECT_THAT(tree.curves.ListAllResources(), IsEmpty());

  // These tell by their answer, or make a curve.
  EXPECT_EQ(FailureOf([] { TQor_CurveDGCNew({}, "a"); }), "-13 No library handle");
  EXPECT_EQ(FailureOf([] { TQor_CurveStrategyNew({}, "a"); }), "-13 No library handle");
  EXPECT_EQ(FailureOf([] { TQor_CurveCalvoraStratNew({}, "a"); }), "-13 No library handle");
  EXPECT_EQ(FailureOf([] { TQor_CurveListResources({}, DotGain); }), "-13 No library handle");
  EXPECT_EQ(FailureOf([] { TQor_CurveListAllResources({}); }), "-13 No library handle");
  // A missing library gives -1 and no exception. An unknown curve still gets a date above 0, so
  // the date does not tell whether a curve exists.
  EXPECT_EQ(TQor_CurveGetModifiedDate({}, "a", DotGain), -1);
  EXPECT_GT(TQor_CurveGetModifiedDate(tree.opened, "gone.dgc", DotGain), 0);
  EXPECT_FALSE(TQor_CurveSetCalvoraSupport({}, true));
  EXPECT_FALSE(TQor_IsMavelLibraryInitialized({}));
  EXPECT_FALSE(TQor_SetMavelLogFunction({}, nullptr));
  EXPECT_EQ(TQor_DGCConvert({}, "a", table, table, 2), 1);
  // A good answer is an index here and a count in the next call, where 0 has a meaning of its own,
  // so failure is -1.
  EXPECT_EQ(TQor_CurveDGCAddMeasuredValue(tree.opened, "gone.dgc", DotGain, 50, 60, 0), -1);
  EXPECT_EQ(TQor_CurveDGCGetNrOfMeasuredValues(tree.opened, "gone.dgc", DotGain), -1);
  TQor_CurveGetContentHash(tree.opened, "gone.dgc", DotGain, flag);
  EXPECT_TRUE(flag);
}

TEST(CurveExports, MeasureAndSaveACurve) {
  const CurveTree tree;
  const Library& library = tree.opened;
  const std::string name = "Press.dgc";
  ASSERT_TRUE(TQor_CurveDGCNew(library, name));
  const double inputs[] = {75, 25}, outputs[] = {85, 40};
  // The pairs are given with 75 before 25 but kept by rising input, which the indices below rely
  // on.
  EXPECT_EQ(TQor_CurveDGCAddMeasuredValues(library, name, DotGain, 2, inputs, outputs, 0), kDone);
  EXPECT_EQ(FailureOf([&] { TQor_CurveDGCAddMeasuredValues(library, name, DotGain, 2, inputs, nullptr, 0); }),
            "-3 AddMeasuredValues error");
  // The answer is the index of the new pair: 50 falls between 25 and 75, so it is 1. Changing its
  // output to 65 leaves it there.
  EXPECT_EQ(TQor_CurveDGCAddMeasuredValue(library, name, DotGain, 50, 60, 0), 1);
  EXPECT_EQ(TQor_CurveDGCChangeMeasuredValue(library, name, DotGain, 50, 60, 50, 65, 0), 1);
  // The arguments are index 0, side 1 and the new value: the pair 25, 40 becomes 25, 35.
  EXPECT_EQ(TQor_CurveDGCChangeMeasuredValueByIndex(library, name, DotGain, 0, 1, 35, 0), 0);
  EXPECT_EQ(PrintedAt(library, name, 25), 35);
  // Deleting by value names both sides, here 25 and the changed 35. That leaves 50, 65 and 75, 85;
  // index 1 then removes the second, so one pair is counted.
  EXPECT_EQ(TQor_CurveDGCDeleteMeasuredValue(library, name, DotGain, 25, 35, 0), kDone);
  EXPECT_EQ(TQor_CurveDGCDeleteMeasuredValueByIndex(library, name, DotGain, 1), kDone);
  EXPECT_EQ(TQor_CurveDGCGetNrOfMeasuredValues(library, name, DotGain), 1);
  // Swapping turns the pair 50, 65 into 65, 50, so the left value read is 65. The second swap
  // restores it for the tables below.
  EXPECT_EQ(TQor_CurveDGCSwapMeasuredValues(library, name, DotGain), kDone);
  EXPECT_EQ(TQor_CurveDGCGetMeasuredValue(library, name, DotGain, &value, 0, 0, 0), kDone);
  EXPECT_EQ(value, 65);
  TQor_CurveDGCSwapMeasuredValues(library, name, DotGain);

  // The only pair is 50, 65, yet the last value is 100: the end of the curve is fixed without
  // being measured.
  EXPECT_EQ(PrintedBy(library, name)[255], 100);
  const double asked[] = {50, 25};
  double printed[2];
  EXPECT_EQ(TQor_CurveDGCGetDotGainTableAdvanced(library, name, DotGain, 2, asked, printed), kDone);
  // The answers keep the order of the inputs, which need not rise. 25 lies halfway between 0, 0
  // and 50, 65, so it prints 32.5.
  EXPECT_THAT(printed, ElementsAre(65, 32.5));

  EXPECT_EQ(TQor_CurveSetAnnotation(library, name, DotGain, "Monday"), kDone);
  EXPECT_TRUE(TQor_CurveResourceIsChanged(library, name, DotGain));
  // An empty new name saves the curve under its own and clears the changed state. This has to come
  // before the reads through openedByOther, which check what was saved.
  EXPECT_EQ(TQor_CurveResourceSaveAs(library, name, DotGain, ""), kDone);
  EXPECT_FALSE(TQor_CurveResourceIsChanged(library, name, DotGain));
  EXPECT_EQ(PrintedBy(tree.openedByOther, "press.DGC"), PrintedBy(library, name));
  EXPECT_EQ(TQor_CurveGetAnnotation(tree.openedByOther, name, DotGain, text), kDone);
  EXPECT_EQ(text, "Monday");
  bool failed = true;
  EXPECT_EQ(TQor_CurveGetContentHash(library, name, DotGain, failed),
            TQor_CurveGetContentHash(tree.openedByOther, name, DotGain, failed));
  EXPECT_FALSE(failed);
  EXPECT_GT(TQor_CurveGetModifiedDate(library, name, DotGain), 0);

  // By its name alone; the end of a count that is no whole number still counts.
  double converted[] = {-1, -1, -1};
  EXPECT_EQ(TQor_DGCConvert(library, "Press", asked, converted, 1.5), 0);
  // The count 1.5 is taken as two, so 50 and 25 become 65 and 32.5, and the third place keeps its
  // -1. A count of 0 is a failure, answered by 1.
  EXPECT_THAT(converted, ElementsAre(65, 32.5, -1));
  EXPECT_EQ(TQor_DGCConvert(library, "Press", asked, converted, 0), 1);

  EXPECT_EQ(FailureOf([&] { TQor_CurveResourceSaveAs(library, name, DotGain, "a/b.dgc"); }),
            "-5 SaveAs error: Curve a/b.dgc: cannot be the name of a file");

  // As a text and back.
  const std::string file = (tree.folder.Path() / "Tuesday.txt").string();
  EXPECT_EQ(TQor_CurveDGCSaveAsASCII(library, name, DotGain, file.c_str(), ';'), kDone);
  // The separator must be the one used for saving, here the semicolon. No curve name is passed:
  // Tuesday.txt gives Tuesday.dgc.
  EXPECT_EQ(TQor_CurveDGCNewFromASCIIFile(library, file, 0, ';', nullptr), kDone);
  EXPECT_EQ(PrintedBy(library, "Tuesday.dgc"), PrintedBy(library, name));

  EXPECT_EQ(TQor_RemoveCurve(library, name, DotGain), kDone);
  EXPECT_FALSE(TQor_CurveDoesExist(library, name, DotGain));
  EXPECT_EQ(tree.Read(name), "no file");
}

TEST(CurveExports, KeepEachSetting) {
  const CurveTree tree;
  const Library& library = tree.opened;
  TQor_CurveDGCNew(library, "a");
  // The type of wanted decides what the getter's pointer leads to: 1 gives an int, 1.5 a double. A
  // setting kept as a double must therefore be tried with a decimal point.
  const auto expectKept = [&](const auto& set, const auto& get, auto wanted) {
    EXPECT_EQ(set(library, "a", DotGain, wanted), kDone);
    auto kept = wanted;
    // The copy was for the type alone. -1 is none of the wanted values, so a getter that writes
    // nothing fails the comparison.
    kept = -1;
    EXPECT_EQ(get(library, "a", DotGain, &kept), kDone);
    EXPECT_EQ(kept, wanted);
  };
  expectKept(TQor_CurveDGCSetKeep0, TQor_CurveDGCGetKeep0, 0);
  expectKept(TQor_CurveDGCSetKeep100, TQor_CurveDGCGetKeep100, 1);
  expectKept(TQor_CurveDGCSetKeep0Range, TQor_CurveDGCGetKeep0Range, 1.5);
  expectKept(TQor_CurveDGCSetMinValue, TQor_CurveDGCGetMinValue, 2.5);
  expectKept(TQor_CurveDGCSetMaxValue, TQor_CurveDGCGetMaxValue, 97.5);
  expectKept(TQor_CurveDGCSetOptimize, TQor_CurveDGCGetOptimize, 1);
  expectKept(TQor_CurveDGCSetSmoothingFactor, TQor_CurveDGCGetSmoothingFactor, 3.5);
  expectKept(TQor_CurveDGCSetBumpLeft, TQor_CurveDGCGetBumpLeft, 1);
  expectKept(TQor_CurveDGCSetLeftBumpRange, TQor_CurveDGCGetLeftBumpRange, 4.5);
  expectKept(TQor_CurveDGCSetLeftDerivativeValue, TQor_CurveDGCGetLeftDerivativeValue, 1.25);
  expectKept(TQor_CurveDGCSetLeftMeasuredType, TQor_CurveDGCGetLeftMeasuredType, 1);
  expectKept(TQor_CurveDGCSetRightMeasuredType, TQor_CurveDGCGetRightMeasuredType, 0);
  expectKept(TQor_CurveDGCSetMaxDensity, TQor_CurveDGCGetMaxDensity, 1.75);
  double joint = -1;
  EXPECT_EQ(TQor_CurveDGCGetBumpParams(library, "a", DotGain, &joint), kDone);
  // The answer is what the curve prints at the left bump range, 4.5, so that range has to be set
  // before this.
  EXPECT_EQ(joint, PrintedAt(library, "a", 4.5));
  EXPECT_EQ(FailureOf([&] { TQor_CurveDGCSetMaxValue(library, "a", DotGain, 101); }),
            "-3 SetDGCMaxValue error");
}

TEST(CurveExports, CorrectAPressToADesiredCurve) {
  const CurveTree tree;
  const Library& library = tree.opened;
  tree.Write("Press.dgc", kGain);
  TQor_CurveDGCNew(library, "Wanted.dgc");
  // Both curves can bear the name Wanted.dgc because one is a dot gain curve and the other a
  // reference curve.
  EXPECT_EQ(TQor_CurveSaveDGCAsDesiredCurve(library, "Wanted.dgc", "Wanted.dgc"), kDone);
  EXPECT_EQ(TQor_CurveDGCSetDesiredCurve(library, "Press.dgc", "Wanted"), kDone);
  EXPECT_EQ(TQor_CurveGetDesiredCurve(library, "Press.dgc", text), kDone);
  EXPECT_EQ(text, "Wanted.dgc");
  // The last argument, true, asks for the reference curve of this name and not for the dot gain
  // curve made above.
  EXPECT_TRUE(TQor_CurveDGCIsRef(library, TQor_InitCurveResource(library, "Wanted.dgc", true)));

  // Compensation counts from 0 to 1, not to 100. The desired curve has no pairs and wants 65 at
  // 65; the press prints 65 at 50, so 0.65 becomes 0.5.
  EXPECT_EQ(TQor_CurveGetCompensationValue(library, "Press.dgc", DotGain, 0.65, &value, nullptr, nullptr,
                                           nullptr, 0, 0, kImages),
            kDone);
  EXPECT_NEAR(value, 0.5, 1e-9);
  double corrected[3];
  EXPECT_EQ(TQor_CurveGetCompensationTable(library, "Press.dgc", DotGain, 3, corrected, nullptr, nullptr,
                                           nullptr, 0, 0, kImages),
            kDone);
  // The inputs are 0, 0.5 and 1. To print 50 on the line from 0, 0 to 50, 65 the press needs 50 /
  // 65 * 50, about 38.46, thus 0.3846 in the middle.
  EXPECT_THAT(corrected, ElementsAre(0, testing::DoubleNear(0.5 / 0.65 * 0.5, 1e-9), 1));

  // Without the desired curve there is nothing to correct to.
  TQor_RemoveCurve(library, "Wanted.dgc", Reference);
  EXPECT_EQ(FailureOf([&] {
              TQor_CurveGetCompensationTable(library, "Press.dgc", DotGain, 3, corrected, "", "", "", 0, 0,
                                             kImages);
            }),
            "-1 CurveGetCompensationTable error");
  // The call has thrown, yet the table holds its own inputs: a host that goes on regardless works
  // without correction.
  EXPECT_THAT(corrected, ElementsAre(0, 0.5, 1));
}

TEST(CurveExports, BuildAStrategy) {
  const CurveTree tree;
  const Library& library = tree.opened;
  const std::string name = "Inks.icpro";
  for (const char* const file : {"All.dgc", "Cyan.dgc", "Round.dgc"}) tree.Write(file, kGain);
  ASSERT_TRUE(TQor_CurveStrategyNew(library, name));

  // No ink is named, so the curve goes right under the root and counts for all inks. node receives
  // its place, the first child.
  EXPECT_EQ(TQor_CurveStrategySetDGCNode(library, name, "0", "", "", "All.dgc", node), kDone);
  EXPECT_STREQ(node, "0.0");
  // One call makes two nodes: 0.1 for the ink, and 0.1.0 below it for the curve.
  EXPECT_EQ(TQor_CurveStrategySetDGCNode(library, name, "0", "process", "Cyan", "Cyan.dgc", node), kDone);
  EXPECT_STREQ(node, "0.1.0");
  EXPECT_EQ(TQor_CurveStrategyInsertNode(library, name, "0", 'S', "Square", "", node), kDone);
  EXPECT_STREQ(node, "0.2");
  // Letter case does not make another dot shape: the call answers -202 and points node at the one
  // already there.
  EXPECT_EQ(TQor_CurveStrategyInsertNode(library, name, "0", 'S', "square", "", node), CurveWarning(-202));
  EXPECT_STREQ(node, "0.2");
  EXPECT_EQ(TQor_CurveStrategyChangeValuesOfNode(library, name, "0.2", "", "Round", "", node), kDone);
  // The ruling becomes 0.2.0 and the curve set next is its sibling, which makes the two children
  // counted below. The ruling has no curve of its own.
  EXPECT_EQ(TQor_CurveStrategyInsertNode(library, name, "0.2", 'L', "60", "", node), kDone);
  EXPECT_EQ(TQor_CurveStrategySetDGCNode(library, name, "0.2", "", "", "Round.dgc", node), kDone);
  EXPECT_EQ(TQor_CurveStrategySetExpandedStateOfNode(library, name, "0.2", 1), kDone);
  EXPECT_EQ(TQor_CurveStrategyGetInfoOfChild(library, name, "0", 2, &info), kDone);
  EXPECT_EQ(std::tie(info.node, info.type, info.value, info.children, info.expanded),
            std::tuple("0.2", 'S', "Round", 2, 1));
  EXPECT_EQ(TQor_CurveStrategyGetCurveNodeType(library, name, "0.2.0"), 'L');
  EXPECT_EQ(FailureOf([&] { TQor_CurveStrategyGetCurveNodeType(library, name, "0.9"); }),
            "-4 GetStrategyCurveNodeType error");
  // node receives letters here, not a place. S and L are missing from them: both kinds already lie
  // on the path to 0.2.0.
  EXPECT_EQ(TQor_CurveStrategyGetAllowedElementTypesForInsertion(library, name, "0.2.0", node), kDone);
  EXPECT_STREQ(node, "IAGDC");

  EXPECT_EQ(TQor_CurveStrategyGetAllUsedCurves(library, name, texts), kDone);
  EXPECT_THAT(texts, ElementsAre("All.dgc", "Cyan.dgc", "Round.dgc"));
  // The set is replaced and not added to: the names of the curves are gone from texts afterwards.
  EXPECT_EQ(TQor_CurveStrategyGetAllUsedDotshapes(library, name, texts), kDone);
  EXPECT_THAT(texts, ElementsAre("Round"));
  EXPECT_EQ(TQor_CurveStrategyGetAllUsedRulings(library, name, rulings), kDone);
  EXPECT_THAT(rulings, ElementsAre(60));
  EXPECT_THAT(TQor_CurveStrategyGetReferencedObjects(library, name),
              ElementsAre("All.dgc", "Cyan.dgc", "Round.dgc"));
  EXPECT_THAT(TQor_CurveStrategyGetUsedInks(library, name), ElementsAre(Pair("process", "Cyan")));
  EXPECT_EQ(TQor_CurveStrategyGetCompensationFileNameForDot(library, name, "", "", "Round", text), kDone);
  EXPECT_EQ(text, "Round.dgc");
  // Asked by ruling alone, 60 does not lead to Round.dgc, as that ruling lies below the dot shape
  // Round. The curve for all inks answers.
  EXPECT_EQ(TQor_CurveStrategyGetCompensationFileNameForRuling(library, name, 60, text), kDone);
  EXPECT_EQ(text, "All.dgc");
  EXPECT_EQ(
      TQor_CurveGetCompensationName(library, name, Strategy, "process", "Cyan", "", 0, 0, kImages, text),
      kDone);
  EXPECT_EQ(text, "Cyan.dgc");

  // A set in the place of the curve for all inks, then nothing.
  ASSERT_TRUE(TQor_CurveCalvoraStratNew(library, "Set.calvset"));
  EXPECT_THAT(TQor_CurveCalvoraStrategyGetUsedInks(library, "Set.calvset"), IsEmpty());
  EXPECT_EQ(TQor_CurveStrategySetCVCurveSetNode(library, name, "0", "", "", "Set.calvset", node), kDone);
  EXPECT_STREQ(node, "0.0");
  // node is read as the place to remove, 0.0, and then written with the parent of that place.
  EXPECT_EQ(TQor_CurveStrategyRemoveNode(library, name, node), kDone);
  EXPECT_STREQ(node, "0");
  // Nothing is left for all inks, so the ruling finds no curve. The ink and the dot shape keep
  // theirs; they are the two children counted at the end.
  EXPECT_EQ(FailureOf([&] { TQor_CurveStrategyGetCompensationFileNameForRuling(library, name, 60, text); }),
            "-1 TQor_CurveStrategyGetCompensationFileNameForRuling error");
  EXPECT_EQ(TQor_CurveStrategyGetInfoOfRoot(library, name, &info), kDone);
  EXPECT_EQ(info.children, 2);
}

TEST(CurveExports, KnowOpenCurvesByTheirHandles) {
  const CurveTree tree;
  const Library& library = tree.opened;
  tree.Write("Gain.dgc", kGain);
  const auto gain = TQor_CurveGetMavelHandle(library, "Gain.dgc", DotGain);
  // With None as the type the name alone decides, in any letter case. The same handle comes back,
  // so an open curve is not opened twice.
  EXPECT_EQ(TQor_CurveGetMavelHandle(library, "gain.DGC", None), gain);
  EXPECT_EQ(TQor_InitCurveResource(library, "Gain.dgc", false), gain);
  EXPECT_EQ(TQor_CurveGetMavelType(library, "Gain.dgc", DotGain), 2);
  EXPECT_TRUE(TQor_CurveCheckVersion(library, "Gain.dgc", DotGain));

  // Each combiner gets a name of its own.
  const char* const names[] = {"Gain.dgc", "gone.dgc"};
  int refused = -1;
  // One missing name refuses the whole combiner, and refused gets its index, 1. The next call
  // takes a count of 1 and so uses Gain.dgc alone.
  EXPECT_FALSE(TQor_CurveCombinerNewAdvanced(library, names, 2, &refused));
  EXPECT_EQ(refused, 1);
  const auto combiner = TQor_CurveCombinerNew(library, names, 1);
  std::string combined, other;
  // The caller gave the combiner no name, so its name and type are asked for by handle before
  // functions that take a name can be used.
  EXPECT_EQ(TQor_CurveGetNameAndTypeByHandle(library, combiner, combined, type), kDone);
  EXPECT_EQ(type, Combiner);
  EXPECT_EQ(PrintedAt(library, combined, 50, type), 65);
  EXPECT_EQ(FailureOf([&] { TQor_CurveSetAnnotation(library, combined, type, ""); }),
            "-1 SetCurveAnnotation error");
  TQor_CurveGetNameAndTypeByHandle(library, TQor_CurveCombinerNewFromResources(library, &gain, 1, nullptr),
                                   other, type);
  EXPECT_NE(other, combined);
  // The final 1 adds the curve inversely: 50 becomes 65 and then 50 again. The later calls add it
  // forward and inversely once more, so the chain still gives 50.
  EXPECT_EQ(TQor_CurveCombinerAddResource(library, combiner, gain, 1), kDone);
  EXPECT_NEAR(PrintedAt(library, combined, 50, type), 50, 1e-9);
  EXPECT_EQ(TQor_CurveCombinerAdd(library, combiner, "Gain.dgc"), kDone);
  EXPECT_EQ(TQor_CurveCombinerAddAdvanced(library, combiner, "Gain.dgc", 1), kDone);
  EXPECT_NEAR(PrintedAt(library, combined, 50, type), 50, 1e-9);
  EXPECT_EQ(TQor_CurveGetResourceMavelName(library, combined, type, text), kDone);
  EXPECT_EQ(text, "");

  // A closed curve and one that was replaced are known no more.
  EXPECT_EQ(TQor_CurveRemoveFromCache(library, "Gain.dgc", DotGain), kDone);
  const auto made = TQor_CurveDGCNew(library, "Gain.dgc");
  // This replaces the curve just made under the same name, so the handle in made is no longer
  // known, like that of the closed curve.
  TQor_CurveDGCNew(library, "Gain.dgc");
  for (const auto closed : {gain, made}) {
    // Only the start of the text is compared; what follows differs from handle to handle, as the 0
    // for a null one in kCalls.
    EXPECT_THAT(FailureOf([&] { TQor_CurveGetNameAndTypeByHandle(library, closed, text, type); }),
                HasSubstr("-1 GetCurveNameAndTypeByHandle error "));
    EXPECT_EQ(FailureOf([&] { TQor_CurveCombinerAddResource(library, combiner, closed, 0); }),
              "-2 MavelCombinerAddResource error");
  }
}

TEST(CurveExports, TellWhenAnArchiveMeetsAnotherNorm) {
  const CurveTree sender, receiver;
  const std::string archive = (sender.folder.Path() / "archive").string();
  // Each site gets a Norm.dgc, but not the same one: an input of 50 gives 64 at the sender and 50
  // at the receiver.
  for (const auto& [site, norm] : {std::pair(&sender, 64.), {&receiver, 50.}}) {
    TQor_CurveDGCNew(site->opened, "draft.dgc");
    TQor_CurveDGCAddMeasuredValue(site->opened, "draft.dgc", DotGain, 50, norm, 0);
    EXPECT_EQ(TQor_CurveSaveDGCAsDesiredCurve(site->opened, "draft.dgc", "Norm.dgc"), kDone);
  }
  sender.Write("Press.dgc", kGain);
  EXPECT_EQ(TQor_CurveDGCSetDesiredCurve(sender.opened, "Press.dgc", "Norm.dgc"), kDone);
  EXPECT_EQ(TQor_CurveResourceExport(sender.opened, "Press.dgc", archive.c_str(), {}), kDone);
  // Takes away what earlier calls may have left, so that the text below comes from the import.
  TQor_TakeMessages();
  // The receiver keeps its own Norm.dgc, so the answer is a warning and not an exception, and
  // Press.dgc is imported all the same.
  EXPECT_EQ(TQor_CurveResourceImport(receiver.opened, archive, nullptr, nullptr), TQor::kOwnCurvesUsed);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("Norm.dgc"));
  EXPECT_TRUE(TQor_CurveDoesExist(receiver.opened, "Press.dgc", DotGain));
}

TEST(CurveExports, ExchangeCurvesInArchives) {
  const CurveTree sender, receiver;
  sender.Write("Gain.dgc", kGain);
  sender.Write("Other.dgc", kGain);
  receiver.Write("Gain.dgc", kIdentity);
  const std::string archive = (sender.folder.Path() / "archive").string(), pack = archive + "s";
  const Library &from = sender.opened, &to = receiver.opened;
  // This also opens the receiver's Gain.dgc, so that the import without a new name meets an open
  // curve.
  EXPECT_EQ(PrintedAt(to, "Gain.dgc", 50), 50);

  // The stream travels inside the archive: it shows as referenceList in the import info and comes
  // back unchanged from the import.
  const TQorCurveStreams streams{{TQor::CurveInfo::sReferenceListTagIdentifier, {'a'}}};
  EXPECT_EQ(TQor_CurveResourceExport(from, "Gain.dgc", archive.c_str(), streams), kDone);
  const auto archived = TQor_CurveResourceGetImportInfo(to, archive);
  EXPECT_EQ(
      std::tie(archived->readable, archived->type, archived->name, archived->exists, archived->referenceList),
      std::tuple(true, DotGain, "Gain.dgc", true, "a"));
  TQorCurveStreams received;
  // The new name leaves the receiver's Gain.dgc at 50. Without one, as further below, the archived
  // curve takes its place and prints 65.
  EXPECT_EQ(TQor_CurveResourceImport(to, archive, "New.dgc", &received), kDone);
  EXPECT_EQ(received, streams);
  EXPECT_EQ(PrintedAt(to, "New.dgc", 50), 65);
  EXPECT_EQ(PrintedAt(to, "Gain.dgc", 50), 50);
  // A curve that is open gives way.
  EXPECT_EQ(TQor_CurveResourceImport(to, archive, nullptr, nullptr), kDone);
  EXPECT_EQ(PrintedAt(to, "Gain.dgc", 50), 65);

  const char* const names[] = {"Gain.dgc", "Other.dgc", nullptr};
  const auto packed = TQor_CurveFilePackerNew(from, names, pack.c_str());
  EXPECT_EQ(TQor_CurveFilePackerPack(from, packed), kDone);
  EXPECT_EQ(TQor_CurveFilePackerClose(from, packed), kDone);
  EXPECT_EQ(FailureOf([&] { TQor_CurveFilePackerPack(from, packed); }), "-2 MavelFilePackerPack error");
  // A fresh curve prints 50 at 50, which tells it from the packed one with 65. Its lower case name
  // still counts as the pack's Gain.dgc.
  TQor_CurveDGCNew(to, "gain.dgc");
  const auto opened = TQor_CurveFilePackerOpen(to, pack.c_str(), nullptr);
  EXPECT_THAT(Take(TQor_CurveFilePackerListAllResourcesInPack(to, opened)),
              ElementsAre("Gain.dgc", "Other.dgc"));
  EXPECT_THAT(Take(TQor_CurveFilePackerListExistingResources(to, opened)), ElementsAre("Gain.dgc"));
  EXPECT_THAT(Take(TQor_CurveFilePackerListMissingResources(to, opened)), ElementsAre("Other.dgc"));
  // With false, curves that exist are kept and kOwnCurvesUsed says so; with true they are
  // replaced, so Gain.dgc goes from 50 to 65.
  EXPECT_EQ(TQor_CurveFilePackerUnpack(to, opened, false), TQor::kOwnCurvesUsed);
  EXPECT_EQ(PrintedAt(to, "Gain.dgc", 50), 50);
  EXPECT_EQ(TQor_CurveFilePackerUnpack(to, opened, true), kDone);
  EXPECT_EQ(PrintedAt(to, "Gain.dgc", 50), 65);

  EXPECT_THAT(Take(TQor_CurveListResources(to, DotGain)), ElementsAre("Gain.dgc", "New.dgc", "Other.dgc"));
  EXPECT_EQ(TQor_CurveListAllResources(to).size(), 3U);
  EXPECT_EQ(TQor_CurveGetArchiveHeaderType(Strategy), "Curve Strategy v1.0");
}

TEST(CurveExports, ListCopiesByTheirIntegrity) {
  const CurveTree tree;
  const Library& library = tree.opened;
  tree.Write("refdgc/Wanted.dgc", kIdentity);
  tree.Write("Own.dgc", kGain);
  tree.Write("Copy.dgc", R"({"type":"dgc","desiredCurve":"Wanted"})");
  const auto copy = tree.curves.GetCurve("Copy.dgc", DotGain);
  // Copy.dgc gets a version info while its Wanted.dgc is in no repository, and then a cloud
  // record. This puts it among the integrity issues, where Own.dgc, with neither, does not appear.
  ASSERT_TRUE(copy->CreateObjectsVersionInfo()) << "of a reference curve that no repository has";
  ASSERT_TRUE(copy->GetCloudState().SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(
      TQor::TCloudColorObjectMetaData{.nodeId = "node", .lastUploaded = 1})));

  EXPECT_THAT(TQor_CurveListAllWithIntegrityIssues(library), ElementsAre(Pair("Copy.dgc", DotGain)));
  EXPECT_THAT(Take(TQor_CurveListResources(library, DotGain)), ElementsAre("Copy.dgc", "Own.dgc"));
  // The argument false leaves out curves with integrity issues, which are listed by default.
  // Wanted.dgc stays in the next list, as the issue belongs to the curve that refers to it.
  EXPECT_THAT(Take(TQor_CurveListResources(library, DotGain, false)), ElementsAre("Own.dgc"));
  EXPECT_THAT(TQor_CurveListAllResources(library, false),
              ElementsAre(Pair("Own.dgc", DotGain), Pair("Wanted.dgc", Reference)));
}

TEST(CurveExports, TellOfTheLibrary) {
  const CurveTree tree;
  const Library& library = tree.opened;
  EXPECT_TRUE(TQor_IsMavelLibraryInitialized(library));
  // The lambda below captures nothing, and a static variable can be used in it without capture.
  static std::string heard;
  EXPECT_TRUE(TQor_SetMavelLogFunction(
      library, [](TQor::CurveLogMessageType, const char* message) { heard = message; }));
  // An unknown curve gives an empty handle and no exception, so the reason is told through the
  // log.
  EXPECT_FALSE(TQor_InitCurveResource(library, "gone.dgc", false));
  EXPECT_EQ(heard, "Curve gone.dgc: not found");
  EXPECT_TRUE(TQor_SetMavelLogFunction(library, nullptr));

  EXPECT_TRUE(TQor_InitCurveResource(library, "<D50>", false));
  EXPECT_TRUE(TQor_CurveSetCalvoraSupport(library, false));
  // <D49> was not asked for before, so no curve already open can answer for it once the support is
  // off.
  EXPECT_FALSE(TQor_InitCurveResource(library, "<D49>", false));

  tree.Write("New.dgc", R"({"type":"dgc","version":2})");
  // Gain.dgc passed this check in an earlier test; a file that gives its version as 2 does not.
  EXPECT_FALSE(TQor_CurveCheckVersion(library, "New.dgc", DotGain));
}
