#include "curve/tcurve.h"

#include <gmock/gmock.h>

#include <numeric>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "curve/curve_tree.h"
#include "curve/tcorrectionpit.h"
#include "platform/text/messages.h"

using testing::ElementsAre;
using testing::Pair;
using TQor::ReferencedObjectType;
using enum TQor::CurveType;

namespace {

ByteTable Identity() {
  ByteTable bytes;
  std::iota(bytes.begin(), bytes.end(), 0);
  return bytes;
}

}  // namespace

TEST(Curve, ChangesBytesAsItTells) {
  const CurveTree tree;
  tree.Write("identity.dgc", kIdentity);
  tree.Write("gain.dgc", kGain);
  const auto bytesOf = [&](const char* curve) {
    return TCorrectionPit(*tree.library, "process", "Cyan", curve).GetByteTable();
  };
  EXPECT_EQ(bytesOf("identity"), Identity());
  const ByteTable gained = bytesOf("gain");
  for (int code = 0; code <= 255; ++code) {
    const double asked = code / 255.0, printed = asked < 0.5 ? asked * 1.3 : 0.3 + asked * 0.7;
    EXPECT_NEAR(gained[code], 255 * printed, 0.999) << code;
  }
  EXPECT_EQ(gained[0], 0);
  EXPECT_EQ(gained[255], 255);

  const auto gain = tree.curves.GetCurve("gain.dgc", DotGain)->GetResourceHandle();
  const auto both = MavelCombinerNew(tree.curves.GetMavelLibrary(), {});
  ASSERT_EQ(MavelCombinerAddResource(both, gain, 0), Mavel::Done);
  ASSERT_EQ(MavelCombinerAddResource(both, gain, 1), Mavel::Done);
  const auto combiner = tree.curves.MakeCurve(both);
  ASSERT_TRUE(combiner);
  EXPECT_EQ(combiner->GetType(), Combiner);
  for (const double asked : {0.0, 0.3, 0.8, 1.0}) {
    double printed = 0;
    EXPECT_EQ(combiner->GetCompensationValue(asked, printed), 0);
    EXPECT_NEAR(printed, asked, 1e-9);
  }
}

TEST(Curve, OfAnInkIsMissedWithAText) {
  const CurveTree tree;
  tree.Write("damaged.dgc", "{");
  TakeMessages();
  for (const char* const name : {"missing", "damaged"}) {
    const TCorrectionPit pit(*tree.library, "process", "Cyan", name);
    EXPECT_FALSE(pit.HasDotGain());
    EXPECT_EQ(pit.GetNames().dotGainCurve, name);
    EXPECT_EQ(pit.GetByteTable(), Identity());
  }
  const auto messages = TakeMessages();
  ASSERT_EQ(messages.size(), 2u);
  EXPECT_EQ(messages[0].text, "TCorrectionPit::TCorrectionPit : dgc file missing could not be loaded");
}

TEST(Curve, TellsWhatItNeeds) {
  const CurveTree tree;
  tree.Write("refdgc/iso.dgc", kIdentity);
  tree.Write("refdgc/direct.dgc", kIdentity);
  tree.Write("press.dgc", R"({"type":"dgc","desiredCurve":"iso"})");
  tree.Write("press.calvset", R"({"type":"calvset","inks":[{"book":"process","ink":"Cyan","curve":"<D50>"}],
    "objects":[{"name":"iso.dgc","kind":0},{"name":"m.it8","kind":1},{"name":"m.IT8","kind":1},
               {"name":"Press.icc","kind":3}]})");
  tree.Write("inks.icpro", R"({"type":"icpro","root":{"children":[
    {"type":"I","value":"process","value2":"Cyan","children":[{"type":"D","value":"press.dgc"}]},
    {"type":"I","value":"process","value2":"Black","children":[{"type":"D","value":"gone.dgc"}]},
    {"type":"I","value":"process","value2":"Yellow","children":[{"type":"D","value":"direct.dgc"}]},
    {"type":"C","value":"press.calvset"}]}})");

  using enum ReferencedObjectType;
  const auto needs = [&](const char* name, TQor::CurveType type) {
    return tree.curves.GetCurve(name, type)->GetReferencedResourcesList();
  };
  EXPECT_THAT(needs("press.dgc", TQor::CurveType::DotGain), ElementsAre(Pair("iso.dgc", ReferenceCurve)));
  EXPECT_THAT(needs("press.calvset", CalibrationSet),
              ElementsAre(Pair("Press.icc", TargetProfile), Pair("iso.dgc", ReferenceCurve),
                          Pair("m.IT8", TargetProfile), Pair("m.it8", CGATSFile)));
  EXPECT_THAT(needs("inks.icpro", TQor::CurveType::Strategy),
              ElementsAre(Pair("Press.icc", TargetProfile), Pair("direct.dgc", ReferenceCurve),
                          Pair("iso.dgc", ReferenceCurve), Pair("m.IT8", TargetProfile),
                          Pair("press.calvset", CalvoraCurveSet), Pair("press.dgc", DotGainCurve),
                          Pair("process", InkBook)));
  EXPECT_TRUE(needs("iso.dgc", Reference).empty());

  const auto users = [&](const char* name, TQor::CurveType type) {
    return tree.curves.FindReferencingCurves(name, type);
  };
  EXPECT_THAT(users("ISO.dgc", Reference), ElementsAre(Pair("press.calvset", CalibrationSet),
                                                       Pair("press.dgc", TQor::CurveType::DotGain)));
  EXPECT_THAT(users("press.dgc", TQor::CurveType::DotGain),
              ElementsAre(Pair("inks.icpro", TQor::CurveType::Strategy)));
  EXPECT_TRUE(users("inks.icpro", TQor::CurveType::Strategy).empty());
}

TEST(Curve, ThatNeedsItselfIsNone) {
  const CurveTree tree;
  tree.Write("self.icpro", R"({"type":"icpro","root":{"children":[{"type":"D","value":"self.icpro"}]}})");
  tree.Write("one.icpro", R"({"type":"icpro","root":{"children":[{"type":"C","value":"two.icpro"}]}})");
  tree.Write("two.icpro", R"({"type":"icpro","root":{"children":[{"type":"C","value":"one.icpro"}]}})");
  tree.Write("self.calvset", R"({"type":"calvset","inks":[{"curve":"self.calvset"}]})");
  tree.Write("lost.dgc", R"({"type":"dgc","desiredCurve":"gone"})");
  struct {
    const char* name;
    TQor::CurveType type;
    std::size_t references;
  } cases[] = {{"self.icpro", Strategy, 1},
               {"one.icpro", Strategy, 1},
               {"self.calvset", CalibrationSet, 0},
               {"lost.dgc", DotGain, 1}};
  for (const auto& [name, type, references] : cases) {
    const auto curve = tree.curves.GetCurve(name, type);
    ASSERT_TRUE(curve) << name;
    double unused;
    EXPECT_LT(curve->GetCompensationValue(0.5, unused), 0) << name;
    EXPECT_EQ(curve->GetReferencedResourcesList().size(), references) << name;
  }
}

TEST(Curve, KnowsWhetherItIsShared) {
  const CurveTree tree;
  tree.Write("gain.dgc", kGain);
  tree.Write("refdgc/gain.dgc", kGain);
  for (const auto type : {DotGain, Reference}) {
    const auto curve = tree.curves.GetCurve("gain.dgc", type);
    TQor::CloudState& state = curve->GetCloudState();
    EXPECT_FALSE(state.IsCopy());
    EXPECT_TRUE(state.MayEdit());
    ASSERT_TRUE(state.SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(
        TQor::TCloudColorObjectMetaData{.nodeId = "node", .lastUploaded = 1, .creator = {"Ann", "a@b.c"}})));
    EXPECT_FALSE(state.HasLocalChanges());
    EXPECT_LT(tree.curves.ResourceSaveAs("gain.dgc", type), 0) << "without the right to edit it";
    state.SetEditRights(true);
    ASSERT_EQ(tree.curves.ResourceSaveAs("gain.dgc", type), 0);

    const auto seenByOther = tree.others.GetCurve("gain.dgc", type);
    EXPECT_TRUE(seenByOther->GetCloudState().IsCopy());
    EXPECT_TRUE(seenByOther->GetCloudState().HasLocalChanges()) << "saved after it was uploaded";
    EXPECT_EQ(seenByOther->GetCloudCreatorEmail(), "a@b.c");

    EXPECT_TRUE(curve->SetUsedToBeCloud(true));
    EXPECT_FALSE(seenByOther->IsUsedToBeCloud()) << "a copy still is one";
    EXPECT_TRUE(state.SetRecord(nullptr));
    EXPECT_FALSE(state.IsCopy());
    EXPECT_TRUE(seenByOther->IsUsedToBeCloud());
    EXPECT_TRUE(curve->SetUsedToBeCloud(false));
    EXPECT_FALSE(seenByOther->IsUsedToBeCloud());
  }
}

TEST(Curve, IsReplacedOnlyByWhoMayEditItAndThenKnowsThatItChanged) {
  const CurveTree tree;
  const auto& files = tree.curves.GetMavelLibrary();
  const fs::path archive = tree.folder.Path() / "gain.arc", pack = tree.folder.Path() / "pack.arc";
  tree.Write("gain.dgc", kIdentity);
  tree.Write("refdgc/gain.dgc", kIdentity);
  const std::vector<std::string> names{"gain.dgc"};
  ASSERT_EQ(MavelResourceExport(files, "gain.dgc", archive, {}), 0);
  const auto written = MavelFilePackerNew(files, names, pack);
  ASSERT_EQ(MavelFilePackerPack(files, written), 0);
  tree.Write("other.dgc", kIdentity);

  const struct {
    const char* way;
    TQor::CurveType type;
    std::function<bool()> replace;
  } cases[] = {
      {"save", DotGain, [&] { return tree.curves.ResourceSaveAs("gain.dgc", DotGain) >= 0; }},
      {"save another", DotGain,
       [&] { return tree.curves.ResourceSaveAs("other.dgc", DotGain, "gain.dgc") >= 0; }},
      {"save as desired", Reference,
       [&] { return tree.curves.SaveDGCAsDesiredCurve("other.dgc", "gain.dgc") >= 0; }},
      {"import", DotGain, [&] { return MavelResourceImport(files, archive, "", nullptr) >= 0; }},
      {"unpack", DotGain,
       [&] { return MavelFilePackerUnpack(files, MavelFilePackerOpen(files, pack, ""), true) >= 0; }},
      {"take bytes", DotGain,
       [&] {
         std::istringstream in{std::string(kIdentity)};
         return tree.curves.WriteCurveFromStream("gain.dgc", DotGain, in);
       }},
  };
  for (const auto& [way, type, replace] : cases) {
    const std::string file = type == Reference ? "refdgc/gain.dgc" : "gain.dgc";
    tree.Write(file, kGain);
    tree.curves.RemoveFromCache("gain.dgc", type);
    TQor::CloudState& state = tree.curves.GetCurve("gain.dgc", type)->GetCloudState();
    const TQor::TCloudColorObjectMetaData record{.nodeId = "node", .lastUploaded = 1};
    ASSERT_TRUE(state.SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(record)));
    state.SetEditRights(false);
    EXPECT_FALSE(replace()) << way;
    EXPECT_EQ(tree.Read(file), kGain) << way;
    EXPECT_FALSE(state.HasLocalChanges()) << way;
    state.SetEditRights(true);
    EXPECT_TRUE(replace()) << way;
    EXPECT_TRUE(state.HasLocalChanges()) << way;
  }
}
