#include "curve/tcurvefactory.h"

#include <gmock/gmock.h>

#include <sstream>

#include "curve/curve_tree.h"
#include "platform/text/messages.h"
#include "support/full_disk.h"

using testing::ElementsAre;
using testing::Pair;
using enum TQor::CurveType;

namespace {

std::vector<double> TableOf(const TCurveFactory::CurvePtr& curve, const Mavel::Question& question = {}) {
  std::vector<double> table(101);
  if (MavelResourceGetCompensationTable(curve->GetResourceHandle(), question, table) != Mavel::Done)
    return {};
  return table;
}

std::string AnnotationOf(const TCurveFactory::CurvePtr& curve) {
  std::string text;
  MavelGetAnnotation(curve->GetResourceHandle(), text);
  return text;
}

void AddPair(const TCurveFactory::CurvePtr& curve, double input, double output) {
  EXPECT_GE(MavelDGCAddMeasuredValue(curve->GetResourceHandle(), input, output, 0), 0);
}

}  // namespace

TEST(CurveFactory, FindsWhatAnotherProgramSaved) {
  const CurveTree tree;
  auto& curves = tree.curves;
  const auto& files = curves.GetMavelLibrary();

  const auto dotGain = curves.MakeCurve(MavelDGCNew(files, "Press.dgc"));
  AddPair(dotGain, 40, 53.21);
  MavelSetAnnotation(dotGain->GetResourceHandle(),
                     "Gr\xC3\xBC\xC3\x9F"
                     "e");
  EXPECT_FALSE(tree.others.GetCurve("Press.dgc", DotGain));
  ASSERT_EQ(curves.ResourceSaveAs("press.DGC", DotGain), 0);
  ASSERT_EQ(curves.ResourceSaveAs("Press.dgc", DotGain, "Copy.dgc"), 0);
  ASSERT_EQ(curves.SaveDGCAsDesiredCurve("Press.dgc", "Wanted.dgc"), 0);
  ASSERT_EQ(MavelDGCSetReference(dotGain->GetResourceHandle(), "Wanted"), 0);
  ASSERT_EQ(curves.ResourceSaveAs("Press.dgc", DotGain), 0);

  std::stringstream set(
      R"({"type":"calvset","annotation":"a","inks":[{"book":"","ink":"","curve":"<D50>"}]})");
  ASSERT_TRUE(curves.WriteCurveFromStream("All.calvset", CalibrationSet, set));
  const auto strategy = curves.MakeCurve(MavelStrategyNew(files, "Inks.icpro"));
  std::string node;
  ASSERT_EQ(MavelStrategySetCVCurveSetNode(strategy->GetResourceHandle(), "0", "", "", "All.calvset", node),
            0);
  ASSERT_EQ(MavelStrategySetDGCNode(strategy->GetResourceHandle(), "0", "process", "Cyan", "Copy.dgc", node),
            0);
  ASSERT_EQ(curves.ResourceSaveAs("Inks.icpro", Strategy), 0);

  EXPECT_THAT(tree.others.ListAllResources(),
              ElementsAre(Pair("Copy.dgc", DotGain), Pair("Press.dgc", DotGain), Pair("Inks.icpro", Strategy),
                          Pair("All.calvset", CalibrationSet), Pair("Wanted.dgc", Reference)));
  for (const auto& [name, type] : tree.others.ListAllResources()) {
    const auto saved = curves.GetCurve(name, type), found = tree.others.GetCurve(name, type);
    ASSERT_TRUE(saved && found) << name;
    EXPECT_EQ(found->GetType(), type);
    EXPECT_EQ(found->GetName(), name);
    EXPECT_EQ(AnnotationOf(found), AnnotationOf(saved)) << name;
    EXPECT_FALSE(TableOf(found).empty()) << name;
    EXPECT_EQ(TableOf(found), TableOf(saved)) << name;
    EXPECT_EQ(TableOf(found, {"process", "Cyan"}), TableOf(saved, {"process", "Cyan"})) << name;
    EXPECT_EQ(found->GetReferencedResourcesList(), saved->GetReferencedResourcesList()) << name;
    bool failed = true;
    EXPECT_EQ(found->GetContentHash(failed), saved->GetContentHash(failed)) << name;
    EXPECT_FALSE(failed);
    EXPECT_GT(found->GetModifiedDate(), 0);
    std::ostringstream content;
    EXPECT_TRUE(found->WriteResourceContent(content));
    EXPECT_EQ(MavelCheckContent(content.str(), MavelResourceGetType(found->GetResourceHandle())), 0) << name;
  }
  EXPECT_NE(TableOf(strategy, {"process", "Cyan"}), TableOf(strategy));
}

TEST(CurveFactory, HoldsOneCurveOfANameAndKind) {
  const CurveTree tree;
  tree.Write("Gain.dgc", kGain);
  tree.Write("refdgc/Gain.dgc", kIdentity);
  auto& curves = tree.curves;
  const auto open = [&](const char* name, TQor::CurveType type) {
    return curves.GetCurve(name, type)->GetResourceHandle();
  };
  EXPECT_EQ(open("gain.DGC", DotGain), open("Gain.dgc", DotGain));
  EXPECT_NE(open("Gain.dgc", DotGain), open("Gain.dgc", Reference));
  EXPECT_NE(open("", DotGain), open("", DotGain));
  EXPECT_FALSE(TableOf(curves.GetCurve("", DotGain)).empty());
  EXPECT_FALSE(TableOf(curves.GetCurve("Press <D50>", DotGain)).empty());
  for (const char* const name : {"gone.dgc", "refdgc", "../library"})
    EXPECT_FALSE(curves.GetCurve(name, DotGain));

  // A copy takes the place of what was there, also for those who hold it.
  ASSERT_EQ(curves.ResourceSaveAs("Gain.dgc", DotGain, "Copy.dgc"), 0);
  const auto copy = curves.GetCurve("Copy.dgc", DotGain);
  const auto before = TableOf(copy);
  AddPair(curves.GetCurve("Gain.dgc", DotGain), 20, 40);
  ASSERT_EQ(curves.ResourceSaveAs("Gain.dgc", DotGain, "copy.dgc"), 0);
  EXPECT_EQ(open("Copy.dgc", DotGain), copy->GetResourceHandle());
  EXPECT_NE(TableOf(copy), before);
}

TEST(CurveFactory, LeavesTheOldCurveWhenASaveFails) {
  const CurveTree tree;
  tree.Write("Gain.dgc", kGain);
  AddPair(tree.curves.GetCurve("Gain.dgc", DotGain), 20, 40);
  {
    const FullDisk full;
    EXPECT_EQ(tree.curves.ResourceSaveAs("Gain.dgc", DotGain), Mavel::NotWritten);
  }
  struct {
    const char* bytes;
    TQor::CurveType type;
  } cases[] = {{"", DotGain}, {"{\"type\":\"dgc\",", DotGain}, {R"({"type":"icpro"})", DotGain}};
  for (const auto& [bytes, type] : cases) {
    std::istringstream in(bytes);
    EXPECT_FALSE(tree.curves.WriteCurveFromStream("Gain.dgc", type, in)) << bytes;
  }
  EXPECT_EQ(tree.Read("Gain.dgc"), kGain);
  EXPECT_EQ(tree.curves.ResourceSaveAs("gone.dgc", DotGain), -50);
  const auto combiner = tree.curves.MakeCurve(MavelCombinerNew(tree.curves.GetMavelLibrary(), {}));
  EXPECT_EQ(MavelResourceSaveAs(combiner->GetResourceHandle(), "Both.dgc"), Mavel::NoCurve);
}

TEST(CurveFactory, TakesOverWhatOthersChangedButNoUnsavedWork) {
  const CurveTree tree;
  for (const char* const name : {"changed.dgc", "edited.dgc", "same.dgc", "gone.dgc"})
    tree.Write(name, kGain);
  auto& curves = tree.curves;
  const auto changed = curves.GetCurve("changed.dgc", DotGain),
             edited = curves.GetCurve("edited.dgc", DotGain), same = curves.GetCurve("same.dgc", DotGain),
             gone = curves.GetCurve("gone.dgc", DotGain);
  const auto sameResource = same->GetResourceHandle();
  const auto made = curves.MakeCurve(MavelDGCNew(curves.GetMavelLibrary(), "new.dgc"));
  AddPair(made, 50, 60);
  AddPair(edited, 20, 40);
  const auto ofMade = TableOf(made), ofEdited = TableOf(edited);
  ASSERT_FALSE(TableOf(changed).empty() || TableOf(gone).empty());
  ASSERT_EQ(curves.ResourceSaveAs("same.dgc", DotGain), 0);
  EXPECT_FALSE(TQor_NeedsSynchronize(tree.opened)) << "of its own work";

  for (const char* const name : {"changed.dgc", "edited.dgc"}) tree.Write(name, kIdentity);
  fs::remove(tree.folderOfCurves / "gone.dgc");
  ASSERT_EQ(TQor_Synchronize(tree.opened), TQor::SynchronizationResult::Synchronized);
  EXPECT_FALSE(TQor_NeedsSynchronize(tree.opened));

  EXPECT_EQ(TableOf(changed)[50], 0.5);
  EXPECT_EQ(TableOf(edited), ofEdited);
  EXPECT_EQ(curves.GetCurve("new.dgc", DotGain)->GetResourceHandle(), made->GetResourceHandle());
  EXPECT_EQ(TableOf(made), ofMade);
  EXPECT_EQ(same->GetResourceHandle(), sameResource);
  EXPECT_FALSE(curves.GetCurve("gone.dgc", DotGain));

  // Somebody removes it before this program has looked at its file.
  ASSERT_EQ(curves.ResourceSaveAs("new.dgc", DotGain), 0);
  ASSERT_FALSE(TableOf(curves.GetCurve("Press <D50>", DotGain)).empty()) << "which has none";
  fs::remove(tree.folderOfCurves / "new.dgc");
  EXPECT_EQ(TQor_Synchronize(tree.opened), TQor::SynchronizationResult::Synchronized);
  EXPECT_FALSE(curves.GetCurve("new.dgc", DotGain));
  EXPECT_FALSE(TQor_NeedsSynchronize(tree.opened));

  tree.Write("changed.dgc", "{");
  EXPECT_EQ(curves.ReloadCurves(), -1);
  EXPECT_TRUE(TableOf(changed).empty());
  EXPECT_EQ(MavelGetLastError(curves.GetMavelLibrary()), Mavel::Damaged);
}

TEST(CurveFactory, RemovesACurveWithAllBesideIt) {
  const CurveTree tree;
  tree.Write("Gain.dgc", kGain);
  const auto before = tree.Content();
  tree.Write("Old.dgc", kGain);
  const auto curve = tree.curves.GetCurve("old.dgc", DotGain);
  ASSERT_TRUE(curve->SetUsedToBeCloud(true));
  for (const char* const name : {"", "refdgc", "gone.dgc"})
    EXPECT_FALSE(tree.curves.RemoveCurve(name, DotGain));
  EXPECT_TRUE(tree.curves.RemoveCurve("old.dgc", DotGain));
  EXPECT_FALSE(tree.curves.GetCurve("old.dgc", DotGain));
  fs::remove(tree.folderOfCurves / "UTBC");
  EXPECT_EQ(tree.Content(), before);
}

TEST(CurveFactory, ConvertsNumbersWithADotGainCurve) {
  const CurveTree tree;
  tree.Write("gain.dgc", kGain);
  tree.Write("damaged.dgc", "{");
  const double input[] = {0, 50, NAN, 100};
  double output[] = {-1, -1, -1, -1};
  EXPECT_EQ(tree.curves.DGCConvert("gain", std::span(input).first(2), output), 0);
  EXPECT_THAT(output, ElementsAre(0, 65, -1, -1));

  struct {
    const char* name;
    std::size_t count;
    std::string text;
  } cases[] = {
      {"", 1, "Invalid DGC curve name given."},
      {"gain", 0, "Invalid input data given or output buffer not allocated."},
      {"../../gain", 1, "Error creating path for DGC curve ../../gain"},
      {"damaged", 1, "Could not load DGC curve damaged at " + (tree.folderOfCurves / "damaged.dgc").string()},
      {"gain.dgc", 4, "Error applying DGC curve gain.dgc"},
  };
  for (const auto& [name, count, text] : cases) {
    TakeMessages();
    EXPECT_EQ(tree.curves.DGCConvert(name, std::span(input).first(count), output), 1);
    EXPECT_EQ(TakeMessages().back().text, "TCurveFactory::DGCConvert : " + text);
  }
  EXPECT_EQ(output[3], -1) << "after the value that failed";
}

TEST(CurveFactory, OfALibraryWithoutCurvesHasNone) {
  const LibraryTree tree;
  const auto opened = tree.Open();
  const auto curves = opened->Get()->GetCurveFactory();
  EXPECT_TRUE(curves->ListAllResources().empty());
  EXPECT_FALSE(curves->GetCurve("gain.dgc", DotGain));
  EXPECT_TRUE(TableOf(curves->GetCurve("", DotGain)).empty());
  std::istringstream in{std::string(kGain)};
  EXPECT_FALSE(curves->WriteCurveFromStream("gain.dgc", DotGain, in));
  EXPECT_EQ(curves->ReloadCurves(), 0);
}
