/*
 * Tests strategies, which are trees that lead a question about an ink, dot shape, ruling or angle
 * to a curve, along with curve sets and combiners. Nodes are addressed by paths such as 0.1, where
 * 0 is the root and each further number is a position among the children, so a path found before a
 * removal may not fit afterwards. The tests build trees through the insert and set functions or
 * open them from files, then ask for a curve name or a value.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/curves/curve_folder.h"

using namespace Mavel;
using testing::ElementsAre;
using testing::Pair;

namespace {

// Returns the path of the new node, which can serve directly as the parent of the next one. If the
// insertion is refused with BadValue or NotThere, the result stays empty, and an empty parent is
// refused in turn.
std::string Insert(const ResourcePtr& strategy, const std::string& parent, char type,
                   const std::string& value, const std::string& value2 = {}) {
  std::string node;
  EXPECT_EQ(MavelStrategyInsertNode(strategy, parent, type, value, value2, node), Done)
      << type << " " << value;
  return node;
}

// Puts the status code in place of the name on failure, so that a comparison with the expected
// name shows the reason.
std::string NameOf(const ResourcePtr& curve, const Question& question) {
  std::string name = "?";
  const int status = MavelResourceGetCompensationName(curve, question, name);
  return status == Done ? name : std::to_string(status);
}

}  // namespace

TEST(CurveStrategy, GoesFromTheParticularToTheGeneral) {
  const CurveFolder curves;
  const auto strategy = MavelStrategyNew(curves.library, "");
  // The most general curve is inserted first on purpose of the check: position among the children
  // must not let it win over the nodes that follow.
  Insert(strategy, "0", 'D', "all");
  const auto cyan = Insert(strategy, "0", 'I', "process", "Cyan");
  Insert(strategy, cyan, 'D', "cyan");
  Insert(strategy, Insert(strategy, cyan, 'L', "60"), 'D', "cyan 60");
  const auto round = Insert(strategy, "0", 'S', "Round");
  const auto fine = Insert(strategy, round, 'L', "120");
  Insert(strategy, Insert(strategy, fine, 'A', "45"), 'D', "round 120 45");
  Insert(strategy, Insert(strategy, "0", 'G', "1"), 'D', "line art");

  // A ruling of 60.005 still matches 60, but 60.02 does not. The ink goes before the dot shape, so
  // Cyan with Round, 120 and 45 gets "cyan". Round with 120 but no angle enters a branch without a
  // fitting curve, and the search comes back to "all" at the root.
  struct {
    Question question;
    const char* curve;
  } cases[] = {
      {{}, "all"},
      {{"process", "Magenta"}, "all"},
      {{"PROCESS", "cyan"}, "cyan"},
      {{"process", "Cyan", "", 60.005}, "cyan 60"},
      {{"process", "Cyan", "", 60.02}, "cyan"},
      {{"process", "Cyan", "Round", 120, 45}, "cyan"},
      {{"", "", "round", 120, 45}, "round 120 45"},
      {{"", "", "Round", 120}, "all"},
      {{"", "", "", 0, 0, 1}, "line art"},
  };
  for (const auto& [question, curve] : cases) EXPECT_EQ(NameOf(strategy, question), curve);
  EXPECT_EQ(MavelStrategyGetCompensationFileNameForDot(strategy, "process", "Cyan", "Round"), "cyan");
  // The node for 60 lies below Cyan, and this question names no ink, so only the root's curve
  // fits.
  EXPECT_EQ(MavelStrategyGetCompensationFileNameForRuling(strategy, 60), "all");

  // Names come in the order of the tree, depth first, and not sorted: "round 120 45" is ahead of
  // "line art".
  EXPECT_THAT(MavelStrategyGetReferencedObjects(strategy),
              ElementsAre("all", "cyan", "cyan 60", "round 120 45", "line art"));
  EXPECT_THAT(MavelStrategyGetAllUsedDotShapes(strategy), ElementsAre("Round"));
  EXPECT_THAT(MavelStrategyGetAllUsedRulings(strategy), ElementsAre(60, 120));
  EXPECT_THAT(MavelStrategyGetUsedInks(strategy), ElementsAre(Pair("process", "Cyan")));
}

TEST(CurveStrategy, KeepsItsTreeInOrder) {
  const CurveFolder curves;
  const auto strategy = MavelStrategyNew(curves.library, "");
  std::string types, node;
  const auto typesOf = [&](const std::string& of) {
    EXPECT_EQ(MavelStrategyGetAllowedElementTypesForInsertion(strategy, of, types), Done);
    return types;
  };
  EXPECT_EQ(typesOf("0"), "ISLAGDC");
  EXPECT_EQ(Insert(strategy, "0", 'L', "60"), "0.0");
  EXPECT_EQ(Insert(strategy, "0.0", 'I', "process", "Cyan"), "0.0.0");
  EXPECT_EQ(Insert(strategy, "0.0.0", 'D', "cyan.dgc"), "0.0.0.0");
  // Types already on the path, here L and I, cannot be used again below. D and C are both gone
  // because the node already holds a curve and takes one at most.
  EXPECT_EQ(typesOf("0.0.0"), "SAG");
  EXPECT_EQ(typesOf("0.0.0.0"), "");

  // NodeExists hands back the path of the equal node, where 60.001 equals 60 and case is ignored;
  // other refusals leave the result untouched. The accepted case comes last and gets 0.1, which
  // proves that no refused attempt left a node behind, and an earlier case needs 0.1 to be absent.
  struct {
    const char* parent;
    char type;
    const char *value, *value2;
    int status;
    const char* result;
  } cases[] = {
      {"0", 'L', "60.001", "", NodeExists, "0.0"},
      {"0.0", 'I', "PROCESS", "cyan", NodeExists, "0.0.0"},
      {"0.0.0", 'D', "other.dgc", "", BadValue, "?"},
      {"0.0.0", 'L', "70", "", BadValue, "?"},
      {"0.0.0.0", 'S', "Round", "", BadValue, "?"},
      {"0", 'R', "", "", BadValue, "?"},
      {"0", 'S', "", "", BadValue, "?"},
      {"0", 'A', "steep", "", BadValue, "?"},
      {"0", 'G', "3", "", BadValue, "?"},
      {"0.1", 'S', "Round", "", NotThere, "?"},
      {"0x0", 'S', "Round", "", NotThere, "?"},
      {"", 'S', "Round", "", NotThere, "?"},
      {"0", 'S', "Round", "", Done, "0.1"},
  };
  for (const auto& [parent, type, value, value2, status, result] : cases) {
    node = "?";
    EXPECT_EQ(MavelStrategyInsertNode(strategy, parent, type, value, value2, node), status)
        << parent << type << value;
    EXPECT_EQ(node, result) << parent << type << value;
  }

  // The change would make a second ruling of 60 beside 0.0, so the rule against equal siblings
  // holds for changes as well as insertions.
  EXPECT_EQ(MavelStrategyChangeValuesOfNode(strategy, "0.1", "L", "60", "", node), NodeExists);
  EXPECT_EQ(MavelStrategyChangeValuesOfNode(strategy, "0.1", "L", "80", "", node), Done);
  EXPECT_EQ(node, "0.1");
  EXPECT_EQ(MavelStrategyChangeValuesOfNode(strategy, "0", "", "80", "", node), BadValue);
  EXPECT_EQ(MavelStrategySetExpandedStateOfNode(strategy, "0.1", 1), Done);
  TQor::NodeProperties info;
  EXPECT_EQ(MavelStrategyGetInfoOfChild(strategy, "0", 1, &info), Done);
  EXPECT_EQ(info.node + info.type + info.value, "0.1L80");
  EXPECT_EQ(info.expanded, 1);
  EXPECT_EQ(MavelStrategyGetInfoOfChild(strategy, "0", 2, &info), NotThere);
  EXPECT_EQ(MavelStrategyGetInfoOfChild(strategy, "0", -1, &info), NotThere);
  EXPECT_EQ(MavelStrategyGetCurveNodeType(strategy, "0.0.0"), 'I');

  // The path goes in as the node to remove and comes back as its parent. The whole branch below
  // 0.0 goes with it, leaving the root one child, and the root itself cannot be removed.
  node = "0.0";
  EXPECT_EQ(MavelStrategyRemoveNode(strategy, node), Done);
  EXPECT_EQ(node, "0");
  EXPECT_EQ(MavelStrategyRemoveNode(strategy, node), BadValue);
  EXPECT_EQ(MavelStrategyGetInfoOfRoot(strategy, &info), Done);
  EXPECT_EQ(info.children, 1);
}

TEST(CurveStrategy, HandsOneCurveToAnInk) {
  const CurveFolder curves;
  const auto strategy = MavelStrategyNew(curves.library, "");
  std::string node;
  // Creates the ink node 0.0 when it is lacking and puts the curve below it, hence 0.0.0. Without
  // an ink, as in the next call, the curve hangs directly on the parent.
  EXPECT_EQ(MavelStrategySetDGCNode(strategy, "0", "process", "Cyan", "cyan.dgc", node), Done);
  EXPECT_EQ(node, "0.0.0");
  EXPECT_EQ(MavelStrategySetCVCurveSetNode(strategy, "0", "", "", "rest.calvset", node), Done);
  EXPECT_EQ(node, "0.1");
  // Finds the same ink regardless of case and replaces its curve in place, though a D becomes a C.
  EXPECT_EQ(MavelStrategySetCVCurveSetNode(strategy, "0", "Process", "cyan", "new.calvset", node), Done);
  EXPECT_EQ(node, "0.0.0");
  EXPECT_EQ(MavelStrategySetDGCNode(strategy, "0", "", "", "<D50>", node), Done);
  EXPECT_EQ(NameOf(strategy, {"process", "Cyan"}), "new.calvset");
  EXPECT_EQ(NameOf(strategy, {}), "<D50>");
  EXPECT_THAT(MavelStrategyGetAllUsedCurves(strategy), ElementsAre("new.calvset")) << "no file to send";
  // 0.0 is already the node for Cyan, so another ink cannot be placed below it.
  EXPECT_EQ(MavelStrategySetDGCNode(strategy, "0.0", "process", "Black", "k.dgc", node), BadValue);
}

TEST(CurveStrategy, HandsTheQuestionOnButNeverInCircles) {
  const CurveFolder curves;
  curves.Write("gain.dgc", kGain);
  // The set names itself for the ink loop, and the strategy below does the same in its own loop
  // node. Such a question must end with NotThere and not run without end.
  curves.Write("press.calvset",
               R"({"type":"calvset","inks":[{"curve":"gain.dgc"},{"book":"process","ink":"Black",
               "curve":"<none>"},{"book":"b","ink":"loop","curve":"press.calvset"}]})");
  curves.Write("all.icpro", R"({"type":"icpro","root":{"children":[{"type":"C","value":"press.calvset"},
               {"type":"I","value2":"loop","children":[{"type":"D","value":"all.icpro"}]}]}})");
  const auto strategy = curves.Open("all.icpro"), set = curves.Open("press.calvset");
  ASSERT_TRUE(strategy);
  ASSERT_TRUE(set);
  // Asks with fractions, so an input of 0.5 stands for 50 percent. A failure returns the status as
  // a double in place of the value.
  const auto valueFor = [](const ResourcePtr& curve, const Question& question) {
    double value = 0;
    const int status = MavelResourceGetCompensationValue(curve, question, 0.5, &value);
    return status == Done ? value : status;
  };
  for (const auto& curve : {strategy, set}) {
    EXPECT_DOUBLE_EQ(valueFor(curve, {}), 0.65);
    EXPECT_DOUBLE_EQ(valueFor(curve, {"Process", "black"}), 0.5);
    EXPECT_EQ(valueFor(curve, {"b", "loop"}), NotThere);
  }
  EXPECT_EQ(valueFor(strategy, {"", "loop"}), NotThere);
  EXPECT_EQ(valueFor(MavelCalvoraStratNew(curves.library, ""), {}), NotThere);
  // The entry without book and ink serves as the general answer and is not listed as an ink.
  EXPECT_THAT(MavelCalvoraStratGetInks(set), ElementsAre(Pair("b", "loop"), Pair("process", "Black")));
}

TEST(CurveCombiner, AppliesItsCurvesInOrder) {
  const CurveFolder curves;
  curves.Write("gain.dgc", kGain);
  const std::string names[] = {"gain.dgc", "gain.dgc"}, wrong[] = {"gain.dgc", "none.dgc"};
  // Starts at a value that is neither an index here nor -1, so the call must have written to it.
  // It receives the position of the first refused entry, or -1 if there is none.
  int refused = 5;
  const auto combiner = MavelCombinerNew(curves.library, names, &refused);
  ASSERT_TRUE(combiner);
  EXPECT_EQ(refused, -1);
  EXPECT_EQ(MavelResourceGetType(combiner), 256);
  double value = 0;
  EXPECT_EQ(MavelDGCGetDotGainValue(combiner, 50, &value), Done);
  // The gain curve takes 50 to 65, and its second pass takes 65 to 65 + 15 * 0.7 = 75.5.
  EXPECT_DOUBLE_EQ(value, 75.5);
  // The 1 adds the curve inverted: 75.5 goes back to 65, which undoes the second pass.
  EXPECT_EQ(MavelCombinerAdd(combiner, "gain.dgc", 1), Done);
  // Replaces the file with a straight curve, which must not reach the combiner, since it keeps the
  // courses it has read.
  curves.Write("gain.dgc", R"({"type":"dgc"})");
  EXPECT_EQ(MavelResourceGetCompensationValue(combiner, {}, 0.5, &value), Done);
  EXPECT_NEAR(value, 0.65, 1e-12) << "the course as it was";

  EXPECT_FALSE(MavelCombinerNew(curves.library, wrong, &refused));
  EXPECT_EQ(refused, 1);
  // A combiner may be part of another combiner, but a strategy may not, so the refused position is
  // 2.
  const ResourcePtr kinds[] = {combiner, MavelDGCNew(curves.library), MavelStrategyNew(curves.library, "")};
  EXPECT_FALSE(MavelCombinerNewFromResources(curves.library, kinds, &refused));
  EXPECT_EQ(refused, 2);
  EXPECT_TRUE(MavelCombinerNewFromResources(curves.library, std::span(kinds).first(2), nullptr));
  EXPECT_EQ(MavelResourceSaveAs(combiner, "combiner.dgc"), NoCurve);
}
