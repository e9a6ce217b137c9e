#include <gmock/gmock.h>

#include <thread>

#include "curve/curve_tree.h"
#include "curve/tcorrectionpit.h"
#include "tqor/curves.h"

using testing::Each;
using testing::ElementsAre;
using testing::Pair;
using enum TQor::CurveType;

namespace {

using Library = std::shared_ptr<TQorLibrary>;

constexpr double kRefused = -1;

// What everybody who reads the curve "Press.dgc" makes of 50 percent; kRefused when he gets none.
std::vector<double> ReadByAll(const Library& library) {
  constexpr auto kImages = TQor::CurveGraphicDataType::Images;
  const auto ask = [](const auto& read) {
    double value = kRefused;
    try {
      read(value);
    } catch (const TQor::CurveException&) {
      return kRefused;
    }
    return std::round(value);
  };
  const auto combined = [&](double& value) {
    const char* const name = "PRESS";
    const auto combiner = TQor_CurveCombinerNew(library, &name, 1);
    std::string temporary;
    TQor::CurveType type;
    TQor_CurveGetNameAndTypeByHandle(library, combiner, temporary, type);
    TQor_CurveDGCGetDotGainValue(library, temporary, type, 50, &value);
  };
  const auto chosen = [&](double& value) {
    TQor_CurveGetCompensationValue(library, "All", Strategy, 0.5, &value, "", "", "", 0, 0, kImages);
    value *= 100;
  };
  const TCorrectionPit ofJob(*library->Get(), "press.DGC");
  return {ask([&](double& value) { TQor_CurveDGCGetDotGainValue(library, "press", DotGain, 50, &value); }),
          ask(combined), ask(chosen),
          ofJob.HasDotGain() ? std::round(100 * (1 - ofJob.NominalToPrinted(0.5))) : kRefused,
          ask([&](double& value) {
            const double half = 50;
            TQor_DGCConvert(library, "Press", &half, &value, 1);
          })};
}

std::string Gain(int printed) { return R"({"type":"dgc","pairs":[[50,)" + std::to_string(printed) + "]]}"; }

}  // namespace

TEST(OpenCurves, AreTheSameForEveryReaderUntilSynchronising) {
  constexpr std::string_view kAll = R"({"type":"icpro","root":{"children":[{"type":"D","value":"Press"}]}})";
  struct {
    const char* change;
    void (*make)(const CurveTree& tree, const fs::path& file);
    double after;
  } cases[] = {
      {"changed", [](const CurveTree&, const fs::path& file) { SaveFile(file, Gain(30)); }, 30},
      {"renamed", [](const CurveTree&, const fs::path& file) { fs::rename(file, file.string() + ".dgc"); },
       kRefused},
      {"removed", [](const CurveTree& tree, const fs::path&) { tree.others.RemoveCurve("press", DotGain); },
       kRefused},
      {"replaced",
       [](const CurveTree& tree, const fs::path& file) { SaveFile(file, tree.Read("All.icpro")); }, kRefused},
      {"damaged", [](const CurveTree&, const fs::path& file) { SaveFile(file, "{"); }, kRefused},
  };
  for (const auto& [change, make, after] : cases) {
    SCOPED_TRACE(change);
    const CurveTree tree;
    tree.Write("All.icpro", kAll);
    tree.Write("Press.dgc", Gain(65));
    const auto handle = TQor_CurveGetMavelHandle(tree.opened, "Press", DotGain);
    EXPECT_THAT(ReadByAll(tree.opened), Each(65));

    make(tree, tree.folderOfCurves / "Press.dgc");
    EXPECT_THAT(ReadByAll(tree.opened), Each(65));
    EXPECT_EQ(TQor_CurveGetMavelHandle(tree.opened, "Press", DotGain), handle);
    EXPECT_THAT(ReadByAll(tree.openedByOther), Each(after)) << "asked anew";
    EXPECT_TRUE(TQor_NeedsSynchronize(tree.opened));
    TQor_Synchronize(tree.opened);
    EXPECT_THAT(ReadByAll(tree.opened), Each(after));
    EXPECT_FALSE(TQor_NeedsSynchronize(tree.opened));
  }

  // Nobody has to save a curve to try it.
  const CurveTree tree;
  tree.Write("All.icpro", kAll);
  TQor_CurveDGCNew(tree.opened, "Press");
  TQor_CurveDGCAddMeasuredValue(tree.opened, "Press", DotGain, 50, 80, 0);
  EXPECT_THAT(ReadByAll(tree.opened), Each(80));
  EXPECT_THAT(ReadByAll(tree.openedByOther), Each(kRefused));
}

TEST(OpenCurves, HaveOneFileForEachNameAndKind) {
  const CurveTree tree;
  const Library& library = tree.opened;
  const std::string archive = (tree.folder.Path() / "archive").string();
  TQor_CurveDGCNew(library, "Press");
  TQor_CurveStrategyNew(library, "PRESS");
  TQor_CurveCalvoraStratNew(library, "press");
  for (const auto type : {DotGain, Strategy, CalibrationSet})
    TQor_CurveResourceSaveAs(library, "pResS", type, "");
  TQor_CurveSaveDGCAsDesiredCurve(library, "press", "Press");
  const std::string saved = tree.Read("Press.dgc");

  // The extension of another kind is a part of the name.
  TQor_CurveResourceSaveAs(library, "Press.icpro", Strategy, "Press.dgc");
  TQor_CurveResourceExport(library, "Press.DGC", archive.c_str(), {});
  for (const char* const name : {"Copy", "copy.DGC", "Copy.icpro"})
    TQor_CurveResourceImport(library, archive, name, nullptr);
  EXPECT_EQ(tree.Read("Press.dgc"), saved);
  const auto all = TQor_CurveListAllResources(library);
  EXPECT_THAT(
      all, ElementsAre(Pair("Copy.dgc", DotGain), Pair("Copy.icpro.dgc", DotGain), Pair("Press.dgc", DotGain),
                       Pair("PRESS.icpro", Strategy), Pair("Press.dgc.icpro", Strategy),
                       Pair("press.calvset", CalibrationSet), Pair("Press.dgc", Reference)));

  for (const auto& [name, type] : all) {
    const auto handle = TQor_CurveGetMavelHandle(library, name, type);
    ASSERT_TRUE(handle) << name;
    std::string bare = name.substr(0, name.rfind('.'));
    EXPECT_EQ(TQor_CurveGetMavelHandle(library, bare, type), handle) << name;
    std::ranges::transform(bare, bare.begin(), [](unsigned char c) { return std::toupper(c); });
    EXPECT_EQ(TQor_CurveGetMavelHandle(library, bare, type), handle) << name;
  }
  TQor_CurveDGCSetDesiredCurve(library, "Press", "Press");
  EXPECT_THAT(tree.curves.FindReferencingCurves("press", Reference), ElementsAre(Pair("Press.dgc", DotGain)));
}

TEST(OpenCurves, ServeAnyThread) {
  const CurveTree tree;
  const Library& library = tree.opened;
  TQor_CurveDGCNew(library, "Press");
  std::atomic<int> failures = 0;
  std::vector<std::jthread> readers;
  for (int reader = 0; reader < 4; ++reader)
    readers.emplace_back([&] {
      const char* const names[] = {"Press", nullptr};
      for (int i = 0; i < 200; ++i) {
        const auto pack = TQor_CurveFilePackerNew(library, names, "nowhere");
        char** const packed = TQor_CurveFilePackerListExistingResources(library, pack);
        failures += !packed[0];
        std::free(packed);
        TQor_CurveFilePackerClose(library, pack);
        // Between two edits the curve is straight or prints 80 percent.
        const double printed = TCorrectionPit(*library->Get(), "Press").NominalToPrinted(0.5);
        failures += std::abs(printed - 0.5) > 1e-9 && std::abs(printed - 0.2) > 1e-9;
      }
    });
  for (int i = 0; i < 200; ++i) {
    TQor_CurveDGCAddMeasuredValue(library, "Press", DotGain, 50, 80, 0);
    TQor_CurveDGCDeleteMeasuredValue(library, "Press", DotGain, 50, 80, 0);
  }
  readers.clear();
  EXPECT_EQ(failures, 0);
}
