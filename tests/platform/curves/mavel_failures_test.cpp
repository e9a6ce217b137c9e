/*
 * Calls the curve library's functions with curves of the wrong kind, without a curve and without a
 * library, and expects a failure code or an empty answer each time. The table kCalls pairs every
 * call with the kinds of curve it works on, and the first test runs the whole table on one curve
 * of each kind and on null. A kind that a row does not list must yield NoCurve. Because the calls
 * of the table act on the same curve one after another, earlier rows prepare what later ones need.
 */
#include <gtest/gtest.h>

#include "platform/curves/curve_folder.h"

using namespace Mavel;

namespace {

// Places for the calls to write their results, at namespace scope so that lambdas without captures
// can reach them. What ends up in them is not compared; only the answers are.
int number = 7;
double value = 7, table[3] = {7, 7, 7};
std::string text = "7";
TQor::NodeProperties info;

// What works on a curve, the kinds it works on, and its answer.
struct Call {
  const char* name;
  // One letter for each kind: d for a dot gain curve, s for a strategy, t for a Calvora strategy,
  // c for a combiner. An empty string means that NoCurve is expected throughout.
  std::string kinds;
  // Zero or more counts as success, since some functions answer an index or a count instead of a
  // status.
  std::function<int(const ResourcePtr&)> answer;
};

template <class Container>
int EmptyIs(const Container& found, int status) {
  // Lets functions that answer a list fit the table: an empty list becomes the given status,
  // anything else Done.
  return found.empty() ? status : Done;
}

// The expression doubles as the name shown in a failure, and it must call its curve c, after the
// lambda's parameter. Commas in it have to stand inside parentheses, or the preprocessor would
// split it into more arguments.
#define CALL(kinds, expression)                                                \
  Call {                                                                       \
#expression, kinds, [](const ResourcePtr& c) -> int { return expression; } \
  }

// Keep the order of the rows. The pair (50, 50) is added first, and the changes and the swap leave
// it equal to itself, so the deletion by value still finds it; the deletion by index then meets an
// empty curve. Likewise the strategy node is inserted before its values are changed, and removed
// after the lists of used curves and inks are asked for. Rows of the form "== NoCurve ? NoCurve :
// Done" let other failures pass, such as a file that cannot be written, since only the check of
// the kind matters there.
const Call kCalls[] = {
    CALL("dstc", MavelResourceGetType(c) == 0 ? NoCurve : Done),
    CALL("dstc", MavelHandleOf(c) ? Done : NoCurve),
    CALL("dstc", MavelResourceIsChanged(c) ? Done : NoCurve),
    CALL("dstc", MavelResourceGetName(c, text)),
    CALL("dst", MavelResourceSaveAs(c, "saved")),
    CALL("dstc", MavelGetAnnotation(c, text)),
    CALL("dstc", MavelSetAnnotation(c, "")),
    CALL("dstc", MavelResourceGetCompensationTable(c, {}, table) == NoCurve ? NoCurve : Done),
    CALL("dstc", MavelResourceGetCompensationValue(c, {}, 0.5, &value) == NoCurve ? NoCurve : Done),
    CALL("dstc", MavelResourceGetCompensationName(c, {}, text) == NoCurve ? NoCurve : Done),
    CALL("d", MavelDGCSaveAsASCII(c, "/nowhere/file", 0) == NoCurve ? NoCurve : Done),
    CALL("d", MavelDGCSaveAsRef(c, "saved")),
    CALL("d", MavelDGCSetReference(c, "")),
    CALL("d", MavelDGCGetReference(c, text)),
    CALL("", MavelDGCIsRef(c) ? Done : NoCurve),
    CALL("d", MavelDGCAddMeasuredValue(c, 50, 50, 0)),
    CALL("d", MavelDGCAddMeasuredValues(c, {}, {}, 0)),
    CALL("d", MavelDGCChangeMeasuredValue(c, 50, 50, 50, 50, 0)),
    CALL("d", MavelDGCChangeMeasuredValueByIndex(c, 0, 0, 50, 0)),
    CALL("d", MavelDGCGetMeasuredValue(c, &value, 0, 0, 0)),
    CALL("d", MavelDGCGetNrOfMeasuredValues(c)),
    CALL("d", MavelDGCSwapMeasuredValues(c)),
    CALL("d", MavelDGCDeleteMeasuredValue(c, 50, 50, 0)),
    CALL("d", MavelDGCDeleteMeasuredValueByIndex(c, 0) == NoCurve ? NoCurve : Done),
    CALL("dc", MavelDGCGetDotGainTable(c, table)),
    CALL("dc", MavelDGCGetDotGainTableAdvanced(c, table, table)),
    CALL("dc", MavelDGCGetDotGainValue(c, 50, &value)),
    CALL("d", MavelDGCGetBumpParams(c, &value)),
    CALL("d", MavelDGCGetKeep0(c, &number)),
    CALL("d", MavelDGCSetKeep0(c, 1)),
    CALL("d", MavelDGCSetLeftMeasuredType(c, 0)),
    CALL("s", MavelStrategyGetInfoOfRoot(c, &info)),
    CALL("s", MavelStrategyInsertNode(c, "0", 'S', "Round", "", text)),
    CALL("s", MavelStrategyGetInfoOfChild(c, "0", 0, &info)),
    CALL("s", MavelStrategyGetCurveNodeType(c, "0")),
    CALL("s", MavelStrategyGetAllowedElementTypesForInsertion(c, "0", text)),
    CALL("s", MavelStrategyChangeValuesOfNode(c, "0.0", "", "Square", "", text)),
    CALL("s", MavelStrategySetExpandedStateOfNode(c, "0", 1)),
    CALL("s", MavelStrategySetDGCNode(c, "0", "", "", "a", text)),
    CALL("s", MavelStrategySetCVCurveSetNode(c, "0", "a", "b", "a", text)),
    CALL("s", EmptyIs(MavelStrategyGetAllUsedCurves(c), NoCurve)),
    CALL("s", EmptyIs(MavelStrategyGetReferencedObjects(c), NoCurve)),
    CALL("s", EmptyIs(MavelStrategyGetAllUsedDotShapes(c), NoCurve)),
    CALL("", EmptyIs(MavelStrategyGetAllUsedRulings(c), NoCurve)),
    CALL("s", EmptyIs(MavelStrategyGetUsedInks(c), NoCurve)),
    CALL("s", EmptyIs(MavelStrategyGetCompensationFileNameForDot(c, "a", "b", ""), NoCurve)),
    CALL("s", EmptyIs(MavelStrategyGetCompensationFileNameForRuling(c, 60), NoCurve)),
    CALL("s", MavelStrategyRemoveNode(c, text = "0.0")),
    CALL("", EmptyIs(MavelCalvoraStratGetInks(c), NoCurve)),
    CALL("", EmptyIs(MavelCalvoraStratGetReferencedObjects(c), NoCurve)),
    CALL("c", MavelCombinerAdd(c, "<D50>")),
    CALL("c", MavelCombinerAddResource(c, MavelDGCNew(MavelInitByRootDir("any")), 0)),
};

}  // namespace

TEST(CurveFunctions, AnswerFailureWithoutACurveOfTheirKind) {
  const CurveFolder curves;
  // The letters are those used in kCalls. No row lists 0, so every call has to refuse the null
  // pointer. The curves are made afresh here, which gives the rows a known state to begin from.
  const std::pair<char, ResourcePtr> kinds[] = {{'d', MavelDGCNew(curves.library)},
                                                {'s', MavelStrategyNew(curves.library, "")},
                                                {'t', MavelCalvoraStratNew(curves.library, "")},
                                                {'c', MavelCombinerNew(curves.library, {})},
                                                {'0', nullptr}};
  for (const auto& [kind, curve] : kinds)
    for (const auto& call : kCalls) {
      // Called once for each pair of curve and row, because many calls change the curve and a
      // second run could answer differently.
      const int answer = call.answer(curve);
      if (call.kinds.find(kind) == std::string::npos)
        EXPECT_EQ(answer, NoCurve) << call.name << " of " << kind;
      else
        EXPECT_GE(answer, 0) << call.name << " of " << kind;
    }
}

TEST(CurveFunctions, AnswerFailureWithoutALibrary) {
  // An empty root gives no library, and the null pointer is then handed to the functions that need
  // one.
  const LibraryPtr none = MavelInitByRootDir("");
  EXPECT_EQ(none, nullptr);
  const std::string names[] = {"a"};
  int refused = 0;
  EXPECT_FALSE(MavelSetCalvoraSupport(none, true));
  EXPECT_TRUE(MavelListResources(none, 3).empty());
  EXPECT_TRUE(MavelListAllResources(none).empty());
  // Whatever makes, opens or looks up a curve has to answer null here, whether or not its other
  // arguments would do.
  const ResourcePtr curves[] = {MavelResourceOpen(none, "a", false),
                                MavelResourceByHandle(none, nullptr),
                                MavelDGCNew(none),
                                MavelDGCNewFromASCIIFile(none, "a", 0, 0, ""),
                                MavelStrategyNew(none, ""),
                                MavelCalvoraStratNew(none, ""),
                                MavelCombinerNew(none, names, &refused),
                                MavelCombinerNewFromResources(none, {}, nullptr)};
  for (const auto& curve : curves) EXPECT_EQ(curve, nullptr);

  const auto library = MavelInitByRootDir("any");
  // The pack is null in both rounds, so a library that exists must not hide that the pack is
  // missing.
  for (const auto& owner : {none, library}) {
    EXPECT_EQ(MavelFilePackerPack(owner, nullptr), NoCurve);
    EXPECT_EQ(MavelFilePackerUnpack(owner, nullptr, true), NoCurve);
    EXPECT_EQ(MavelFilePackerClose(owner, nullptr), NoCurve);
    EXPECT_TRUE(MavelFilePackerListAllResourcesInPack(owner, nullptr).empty());
  }
  // From here on the library is the missing part. Functions that answer a pointer give null, those
  // that answer a status give NoCurve, and the import info reports itself as not readable.
  EXPECT_EQ(MavelFilePackerNew(none, names, "a"), nullptr);
  EXPECT_EQ(MavelFilePackerOpen(none, "a", ""), nullptr);
  EXPECT_EQ(MavelResourceExport(none, "a", "a", {}), NoCurve);
  EXPECT_EQ(MavelResourceImport(none, "a", "", nullptr), NoCurve);
  EXPECT_FALSE(MavelResourceGetImportInfo(none, "a").readable);
}

TEST(CurveFunctions, GiveExceptionsACodeOfTheirOwn) {
  // The number of the exception is counted down from -1000, so 7 becomes -1000 - 7 = -1007, and
  // the message is carried over unchanged.
  const TQor::CurveException failure(Exception{"out of memory", 7});
  EXPECT_EQ(static_cast<int>(failure.code), -1007);
  EXPECT_EQ(failure.message, "out of memory");
}
