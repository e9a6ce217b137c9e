/*
 * Moves curves between two libraries by way of archives, in both forms: one resource exported with
 * whatever it names, and a pack of several named curves. An archive is written from one folder,
 * looked into without installing, then installed into another folder, and the results are compared
 * by content or by compensation table. Installing must not silently replace a different curve that
 * the library has, nor leave part of a refused archive behind.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>

#include "platform/curves/curve_folder.h"
#include "platform/streams/file_packer.h"

using namespace Mavel;
using testing::ElementsAre;

namespace {

// ASSERT_EQ returns from this helper only, which is why it has to be void; the calling test goes
// on after a failure. The title is a parameter because an import also judges the archive by it.
void WriteArchive(const fs::path& path, const std::string& title, const std::vector<PackedFile>& files) {
  FilePacker packer(path, FilePacker::write, title);
  for (const auto& file : files) packer.AddFileAsBuffer(file);
  ASSERT_EQ(packer.Close(), 0);
}

// Uses EXPECT_EQ since a function with a result cannot use ASSERT_EQ. After a failure the table
// still comes back, so the comparison in the test runs as well.
std::vector<double> CompensationOf(const ResourcePtr& curve, const Question& question) {
  std::vector<double> table(256);
  EXPECT_EQ(MavelResourceGetCompensationTable(curve, question, table), Done);
  return table;
}

}  // namespace

TEST(CurveArchive, CarriesAStrategyWithAllItNeeds) {
  const CurveFolder from, to;
  fs::create_directory(from.folder.Path() / "refdgc");
  // The names form a chain: all.icpro names cyan.dgc and press.calvset, cyan.dgc names iso as its
  // desired curve, and press.calvset names rest.dgc. The export is given only the first name.
  from.Write("refdgc/iso.dgc", R"({"type":"dgc","pairs":[[50,63]]})");
  from.Write("cyan.dgc", R"({"type":"dgc","desiredCurve":"iso","pairs":[[50,70]]})");
  from.Write("rest.dgc", kGain);
  from.Write("press.calvset", R"({"type":"calvset","inks":[{"curve":"rest.dgc"}]})");
  from.Write("all.icpro",
             R"({"type":"icpro","annotation":"Press 1","root":{"children":[{"type":"I","value":"process",
             "value2":"Cyan","children":[{"type":"D","value":"cyan.dgc"}]},{"type":"C","value":"press.calvset"}]}})");
  const fs::path archive = from.folder.Path() / "archive";
  // The zero byte at the start of preview would cut the stream short if it were handled as a C
  // string.
  const Streams streams{{"ReferenceList", {'a', 'b'}}, {"preview", {'\0', 'x'}}};
  ASSERT_EQ(MavelResourceExport(from.library, "all.icpro", archive, streams), Done);

  const auto info = MavelResourceGetImportInfo(to.library, archive);
  EXPECT_TRUE(info.readable);
  EXPECT_EQ(info.type, 8);
  EXPECT_EQ(info.name, "all.icpro");
  EXPECT_FALSE(info.exists);
  EXPECT_EQ(info.annotation, "Press 1");
  EXPECT_EQ(info.referenceList, "ab");

  // The target already has rest.dgc with the same content. That is no conflict, so the import
  // returns Done and not OwnUsed.
  to.Write("rest.dgc", kGain);
  Streams received;
  ASSERT_EQ(MavelResourceImport(to.library, archive, "new.icpro", &received), Done);
  EXPECT_EQ(received, streams);
  EXPECT_EQ(to.Read("rest.dgc"), kGain);
  const auto before = from.Open("all.icpro"), after = to.Open("new.icpro");
  // Cyan is answered by its own node, Magenta and the empty question by the general entry of
  // press.calvset, so both branches of the strategy are compared.
  for (const Question& question : {Question{"process", "Cyan"}, Question{"process", "Magenta"}, Question{}})
    EXPECT_EQ(CompensationOf(before, question), CompensationOf(after, question)) << question.ink;
}

TEST(CurveArchive, InstallsNothingFromAnUnsafeOne) {
  const CurveFolder curves;
  // The archive lies beside the root and not in it, so that is_empty sees nothing but installed
  // files.
  const fs::path root = curves.folder.Path() / "root", archive = curves.folder.Path() / "archive";
  fs::create_directory(root);
  const auto library = MavelInitByRootDir(root);
  const std::string title = "Dot Gain Curve v1.0", gain(kGain);
  // The accepted case has to stay last: it fills the root, and later refusals would no longer find
  // it empty.
  struct {
    std::string title;
    PackedFile second;
    int status;
  } cases[] = {
      {title, {"curve/../x", gain}, Damaged},
      {title, {"curve//etc/x", gain}, Damaged},
      {title, {"refdgc/a\\b", gain}, Damaged},
      {title, {"curve/..", gain}, Damaged},
      {title, {"other/x", gain}, Damaged},
      {title, {"curve/x", "damaged"}, Damaged},
      {title, {"curve/x", R"({"type":"dgc","version":2})"}, NewerVersion},
      {title, {"refdgc/x", R"({"type":"icpro"})"}, Damaged},
      {"Another Archive", {"curve/x", gain}, Damaged},
      {title, {"curve/x", gain}, Done},
  };
  for (const auto& [description, second, status] : cases) {
    // A sound curve goes ahead of the entry under test. An import that installed entries while
    // still checking would leave curve/first behind, and the next line would notice.
    WriteArchive(archive, description, {{"curve/first", gain}, second});
    EXPECT_EQ(MavelResourceImport(library, archive, "", nullptr), status) << second.name;
    EXPECT_EQ(fs::is_empty(root), status != Done) << second.name;
  }
  EXPECT_EQ(MavelResourceImport(library, archive, "../x", nullptr), BadName);
  EXPECT_EQ(MavelResourceImport(library, root / "none", "", nullptr), Missing);
  EXPECT_FALSE(MavelResourceGetImportInfo(library, root / "first").readable);
}

TEST(CurvePack, PacksAndInstallsSeveralCurves) {
  const CurveFolder from, to;
  const fs::path archive = from.folder.Path() / "pack";
  from.Write("a.dgc", kGain);
  from.Write("b.dgc", kGain);
  const std::string names[] = {"a.dgc", "b.dgc"}, more[] = {"a.dgc", "c.dgc"};
  // A pack may be made with a name that the library lacks. The lack shows in the list and stops
  // the packing before an archive is created.
  const auto lacking = MavelFilePackerNew(from.library, more, archive);
  EXPECT_THAT(MavelFilePackerListMissingResources(from.library, lacking), ElementsAre("c.dgc"));
  EXPECT_EQ(MavelFilePackerPack(from.library, lacking), NotThere);
  EXPECT_FALSE(fs::exists(archive));
  const auto pack = MavelFilePackerNew(from.library, names, archive);
  EXPECT_EQ(MavelFilePackerPack(from.library, pack), Done);
  EXPECT_EQ(MavelFilePackerUnpack(from.library, pack, true), BadValue) << "it was made to be written";
  EXPECT_EQ(MavelFilePackerClose(from.library, pack), Done);
  // The first close ends the pack, so its handle finds nothing the second time.
  EXPECT_EQ(MavelFilePackerClose(from.library, pack), NoCurve);

  // Differs from the a.dgc in the pack, which sets up the conflict for the unpacking below.
  to.Write("a.dgc", R"({"type":"dgc"})");
  EXPECT_FALSE(MavelFilePackerOpen(to.library, to.folder.Path() / "a.dgc", ""));
  // The last argument narrows the pack to one entry, found regardless of case and listed as the
  // archive spells it.
  const auto only = MavelFilePackerOpen(to.library, archive, "A.dgc");
  EXPECT_THAT(MavelFilePackerListAllResourcesInPack(to.library, only), ElementsAre("a.dgc"));
  const auto all = MavelFilePackerOpen(to.library, archive, "");
  // For a pack opened to be read, existing and missing refer to the receiving library: a.dgc is
  // there, b.dgc is not.
  EXPECT_THAT(MavelFilePackerListExistingResources(to.library, all), ElementsAre("a.dgc"));
  EXPECT_THAT(MavelFilePackerListMissingResources(to.library, all), ElementsAre("b.dgc"));
  // Without leave to overwrite, the library keeps its own a.dgc, still installs b.dgc, and reports
  // OwnUsed. The same call with true then replaces a.dgc.
  EXPECT_EQ(MavelFilePackerUnpack(to.library, all, false), OwnUsed);
  EXPECT_NE(to.Read("a.dgc"), kGain);
  EXPECT_EQ(to.Read("b.dgc"), kGain);
  EXPECT_EQ(to.log.back(), "warning: Curve a.dgc: the library uses its own, which is not the same");
  EXPECT_EQ(MavelFilePackerUnpack(to.library, all, true), Done);
  EXPECT_EQ(to.Read("a.dgc"), kGain);
  EXPECT_EQ(MavelResourceGetImportInfo(to.library, archive).type, 0);
}
