/*
 * Exercises a curve library on a scratch folder: what opening, saving, listing and handles give
 * back, and what they refuse. The tests put raw text into the folder, open it by name through the
 * library, and compare status codes, stored bytes and tables of values. A failed open gives a null
 * pointer and leaves its reason in the library, where MavelGetLastError has to fetch it before
 * another open replaces it. The log belongs to the CurveFolder class and not to one folder, so a
 * test that counts its lines clears it first.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <boost/filesystem/operations.hpp>
#include <cstdlib>

#include "platform/curves/calibration/calvora_curve.h"
#include "platform/curves/curve_folder.h"
#include "platform/curves/pondi.h"
#include "support/full_disk.h"

using namespace Mavel;
using testing::ElementsAre;
using testing::Pair;

TEST(CurveLibrary, TellsWhyACurveDoesNotOpen) {
  const CurveFolder curves;
  // Gives balanced JSON with one node inside the other: two levels make
  // {"children":[{"children":[]}]} the root. The 100,000 levels below are therefore refused for
  // their depth alone, which a recursive reader without a limit would pay for with its stack.
  const auto nested = [](int levels) {
    std::string tree = R"({"type":"icpro","root":)";
    for (int i = 0; i < levels; ++i) tree += R"({"children":[)";
    for (int i = 0; i < levels; ++i) tree += "]}";
    return tree + "}";
  };
  // The version is judged before the fields: the version 2 case has pairs of a wrong form and
  // still answers NewerVersion. 3000000000 is beyond a 32-bit int, and keep0 does not accept a
  // boolean. An unknown key is let through, and a file with nothing but its type opens with
  // defaults.
  struct {
    std::string content;
    int error;
  } cases[] = {
      {"", Damaged},
      {"[]", Damaged},
      {R"({"version":1})", Damaged},
      {R"({"type":"unknown"})", Damaged},
      {R"({"type":"dgc","version":2,"pairs":"of another form"})", NewerVersion},
      {R"({"type":"dgc","keep0":true})", Damaged},
      {R"({"type":"dgc","keep0":3000000000})", Damaged},
      {R"({"type":"dgc","pairs":[[1,2,3]]})", Damaged},
      {R"({"type":"dgc","minValue":60,"maxValue":40})", Damaged},
      {R"({"type":"dgc","maxDensity":0})", Damaged},
      {R"({"type":"dgc","leftMeasuredType":2})", Damaged},
      {R"({"type":"dgc","calibration":"<Z50>"})", Damaged},
      {R"({"type":"icpro","root":{"type":"I"}})", Damaged},
      {R"({"type":"icpro","root":{"children":[{"type":"L","value":"many"}]}})", Damaged},
      {nested(100'000), Damaged},
      {R"({"type":"dgc","later":"addition"})", Done},
      {R"({"type":"icpro"})", Done},
      {R"({"type":"calvset"})", Done},
  };
  for (const auto& [content, error] : cases) {
    curves.Write("curve", content);
    EXPECT_EQ(curves.Open("curve") != nullptr, error == Done) << content.substr(0, 80);
    // Checked after success too, since Done has to replace the error of the case before. The
    // message is cut to 80 characters because the nested case is 1.5 million long.
    EXPECT_EQ(MavelGetLastError(curves.library), error) << content.substr(0, 80);
  }
  // Drops the lines of the cases above, so that four failed opens must account for exactly four
  // lines.
  CurveFolder::log.clear();
  for (const char* name : {"none.dgc", "", "../curve", "refdgc"}) {
    EXPECT_FALSE(curves.Open(name));
    EXPECT_EQ(MavelGetLastError(curves.library), Missing);
  }
  EXPECT_EQ(CurveFolder::log.size(), 4u);
  EXPECT_EQ(CurveFolder::log[0], "warning: Curve none.dgc: not found");
  EXPECT_EQ(MavelGetLastError(nullptr), -13);
}

TEST(CurveLibrary, StoresEachKindInOneForm) {
  // The stored form has its keys in alphabetical order, fills in defaults and has no spaces. Inks
  // are sorted by book and ink, objects by name and kind, so ISO.icc with kind 1 moves before kind
  // 3. Children of a strategy keep their written order, because their position is part of their
  // path.
  struct {
    std::string name, written, stored;
  } cases[] = {
      {"gain.dgc", std::string(kGain),
       R"({"annotation":"","bumpLeft":0,"calibration":"","desiredCurve":"","keep0":1,"keep0Range":0.0,"keep100":1,)"
       R"("leftBumpRange":10.0,"leftDerivativeValue":1.0,"leftMeasuredType":0,"maxDensity":1.5,"maxValue":100.0,)"
       R"("minValue":0.0,"optimize":0,"pairs":[[50.0,65.0]],"rightMeasuredType":0,"smoothingFactor":0.0,)"
       R"("type":"dgc","version":1})"},
      {"inks.icpro",
       R"({"type": "icpro", "root": {"expanded": 1, "children": [
            {"type": "I", "value": "process", "value2": "Cyan", "children": [{"type": "D", "value": "cyan.dgc"}]},
            {"type": "C", "value": "press a.calvset"}]}})",
       R"({"annotation":"","root":{"children":[{"children":[{"children":[],"expanded":0,"type":"D",)"
       R"("value":"cyan.dgc","value2":""}],"expanded":0,"type":"I","value":"process","value2":"Cyan"},)"
       R"({"children":[],"expanded":0,"type":"C","value":"press a.calvset","value2":""}],"expanded":1,)"
       R"("type":"R","value":"","value2":""},"type":"icpro","version":1})"},
      {"press.calvset",
       R"({"type":"calvset","inks":[{"book":"process","ink":"Cyan","curve":"<E45>"},{"curve":"<D50>"}],
           "objects":[{"name":"ISO.icc","kind":3},{"name":"ISO.icc","kind":1}]})",
       R"({"annotation":"","inks":[{"book":"","curve":"<D50>","ink":""},{"book":"process","curve":"<E45>",)"
       R"("ink":"Cyan"}],"objects":[{"kind":1,"name":"ISO.icc"},{"kind":3,"name":"ISO.icc"}],)"
       R"("type":"calvset","version":1})"},
  };
  const CurveFolder curves;
  for (const auto& [name, written, stored] : cases) {
    curves.Write(name, written);
    const auto curve = curves.Open(name);
    ASSERT_TRUE(curve) << name;
    // Filling in defaults while reading does not count as a change, even where the text on disk
    // differs from the stored form.
    EXPECT_FALSE(MavelResourceIsChanged(curve));
    EXPECT_EQ(MavelResourceSaveAs(curve, ""), Done);
    EXPECT_EQ(curves.Read(name), stored);
    EXPECT_EQ(MavelCheckContent(stored, MavelResourceGetType(curve)), Done);
    // 256 is the type a combiner reports, and a combiner has no stored form, so sound content
    // fails under it.
    EXPECT_EQ(MavelCheckContent(stored, 256), Damaged);
  }
}

TEST(CurveLibrary, SavedCurvesAreTheSameEverywhere) {
  const CurveFolder curves;
  const auto curve = MavelDGCNew(curves.library, "Press.dgc");
  EXPECT_TRUE(MavelResourceIsChanged(curve)) << "new";
  const double inputs[] = {10, 33.3, 70}, outputs[] = {14.1, 45.678, 81};
  ASSERT_EQ(MavelDGCAddMeasuredValues(curve, inputs, outputs, 0), Done);
  ASSERT_EQ(MavelDGCSetSmoothingFactor(curve, 12.3), Done);
  ASSERT_EQ(MavelDGCSetOptimize(curve, 1), Done);
  // The literal is split before the last letter because e is a hexadecimal digit: in one piece,
  // the escape would read on as \x9Fe and not fit a char.
  ASSERT_EQ(MavelSetAnnotation(curve,
                               "Gr\xC3\xBC\xC3\x9F"
                               "e"),
            Done);
  ASSERT_EQ(MavelResourceSaveAs(curve, ""), Done);
  EXPECT_FALSE(MavelResourceIsChanged(curve));

  // A second library on the same root has to read the file from disk, so equal tables show that
  // the stored numbers lose nothing. The name in capitals finds Press.dgc regardless of case.
  const auto other = MavelInitByRootDir(curves.folder.Path());
  const auto again = MavelResourceOpen(other, "PRESS.DGC", false);
  ASSERT_TRUE(again);
  EXPECT_EQ(TableOf(again), TableOf(curve));
  const ToneCurve loaded = dgcif_load(curves.folder.Path() / "Press.dgc");
  std::vector<double> nominal(256), printed(256);
  ASSERT_EQ(dgcif_get_perc_double(loaded, nominal, printed), 0);
  EXPECT_EQ(printed, TableOf(curve));

  const std::string stored = curves.Read("Press.dgc");
  EXPECT_EQ(MavelResourceSaveAs(again, "copy.dgc"), Done);
  EXPECT_EQ(curves.Read("copy.dgc"), stored);
  std::string name;
  EXPECT_EQ(MavelResourceGetName(again, name), Done);
  EXPECT_EQ(name, "PRESS.DGC") << "a copy does not rename the curve";
  ASSERT_EQ(MavelSetAnnotation(again, "edited"), Done);
  // Saving under the curve's own name cleared the changed flag earlier; saving under another name
  // must leave it set.
  EXPECT_EQ(MavelResourceSaveAs(again, "copy.dgc"), Done);
  EXPECT_TRUE(MavelResourceIsChanged(again)) << "its own file lacks the edit";
}

TEST(CurveLibrary, KeepsTheOldFileWhenASaveFails) {
  const CurveFolder curves;
  // A directory that holds the wanted name makes the write fail although the name itself is valid,
  // hence NotWritten and not BadName.
  fs::create_directory(curves.folder.Path() / "folder.dgc");
  // Created without a name, so the empty name, which elsewhere means the curve's own, has nothing
  // to stand for and gives BadName.
  const auto curve = MavelDGCNew(curves.library);
  struct {
    const char* name;
    int status;
  } cases[] = {{"", BadName}, {"..", BadName}, {"a/b.dgc", BadName}, {"folder.dgc", NotWritten}};
  for (const auto& [name, status] : cases) EXPECT_EQ(MavelResourceSaveAs(curve, name), status) << name;

  curves.Write("kept.dgc", kGain);
  {
    // The block ends the guard's life right after this one save.
    const FullDisk full;
    EXPECT_EQ(MavelResourceSaveAs(curve, "kept.dgc"), NotWritten);
  }
  EXPECT_EQ(curves.Read("kept.dgc"), kGain);
  EXPECT_EQ(CurveFolder::log.back(), "error: Curve kept.dgc: could not be written");

  fs::remove_all(curves.folder.Path());
  EXPECT_EQ(MavelResourceSaveAs(curve, "new.dgc"), NotWritten);
  EXPECT_EQ(MavelDGCSaveAsRef(curve, "new.dgc"), NotWritten);
}

TEST(CurveLibrary, OpensCalibrationNamesWithoutAFile) {
  const CurveFolder curves;
  const auto curve = curves.Open("Press <D50>");
  ASSERT_TRUE(curve);
  EXPECT_EQ(MavelResourceGetType(curve), 2);
  EXPECT_FALSE(MavelResourceIsChanged(curve));
  double value = 0;
  EXPECT_EQ(MavelDGCGetDotGainValue(curve, 25, &value), Done);
  EXPECT_NEAR(value, 26.01512935, 1e-8);

  // Computes the same calibration directly, as a second source for the table. GetY works on
  // fractions from 0 to 1 and the table on percent, hence the factor 100.
  CCalibrationCurveParams params;
  params.Parse("<D50>");
  CCalvoraCurve calibration;
  ASSERT_EQ(calibration.Init(params), 0);
  const auto table = TableOf(curve);
  // Kept as a double so that i / last is not an integer division.
  const double last = static_cast<double>(table.size()) - 1;
  for (int i = 0; i <= last; ++i) EXPECT_NEAR(table[i], 100 * calibration.GetY(i / last), 1e-12) << i;

  EXPECT_EQ(MavelResourceSaveAs(curve, "press.dgc"), Done);
  const ToneCurve loaded = dgcif_load(curves.folder.Path() / "press.dgc");
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded(25), value);
  EXPECT_EQ(MavelDGCSetKeep0(curve, 0), BadValue) << "it has no settings";

  // A closing bracket and capitals are not required, and a slash is accepted since no file is
  // sought. A bracket alone does not make a calibration: "a < b" is looked up as a file and is
  // Missing, while <I50> and <D71> are recognized and refused with codes of their own.
  struct {
    const char* name;
    int error;
  } cases[] = {{"<none>", Done},    {"Press <E45>0.02|0.97", Done},
               {"a/b <D50>", Done}, {"Press <d50", Done},
               {"<I50>", -101},     {"<D71>", -102},
               {"a < b", Missing}};
  for (const auto& [name, error] : cases) {
    EXPECT_EQ(curves.Open(name) != nullptr, error == Done) << name;
    EXPECT_EQ(MavelGetLastError(curves.library), error) << name;
  }
  EXPECT_EQ(TableOf(curves.Open("<none>")), TableOf(MavelDGCNew(curves.library)));
  EXPECT_FALSE(curves.Open("Press <D50>", true)) << "a reference curve has a file";
  curves.Write("Press <D50>", kGain);
  EXPECT_NE(TableOf(curves.Open("Press <D50>")), table) << "the file goes first";
  EXPECT_TRUE(MavelSetCalvoraSupport(curves.library, false));
  EXPECT_FALSE(curves.Open("<D50>"));
}

TEST(CurveLibrary, ListsFilesByTheirExtension) {
  const CurveFolder curves;
  // Neither the directory folder.dgc nor the file e, which has no extension, may appear in a list.
  // The files all hold the same gain curve, so c.icpro is listed as type 8 by its extension and
  // not by its content.
  fs::create_directories(curves.folder.Path() / "refdgc");
  fs::create_directories(curves.folder.Path() / "folder.dgc");
  for (const char* name : {"b.dgc", "a.DGC", "c.icpro", "d.calvset", "e", "refdgc/iso.dgc"})
    curves.Write(name, kGain);
  // The second argument is a set of type bits: 3 contains the 2 of .dgc files but not the 16 of
  // reference curves, and 0 selects nothing.
  EXPECT_THAT(MavelListResources(curves.library, 3), ElementsAre("a.DGC", "b.dgc"));
  EXPECT_THAT(MavelListResources(curves.library, 16), ElementsAre("iso.dgc"));
  EXPECT_THAT(MavelListResources(curves.library, 0), ElementsAre());
  EXPECT_THAT(MavelListAllResources(curves.library),
              ElementsAre(Pair("a.DGC", 2), Pair("b.dgc", 2), Pair("c.icpro", 8), Pair("d.calvset", 64),
                          Pair("iso.dgc", 16)));

  // The empty name in the middle must not end the list; the null pointer after the last name does.
  // The caller frees just the list, so the texts have to lie in the same block as the pointers.
  const std::vector<std::string> names{"one", "", "three"};
  char** list = MavelMakeNameList(names);
  for (std::size_t i = 0; i < names.size(); ++i) EXPECT_STREQ(list[i], names[i].c_str());
  EXPECT_EQ(list[3], nullptr);
  std::free(list);
}

TEST(CurveLibrary, HandlesOfClosedCurvesFindNothing) {
  const CurveFolder curves;
  auto curve = MavelDGCNew(curves.library);
  const auto handle = MavelHandleOf(curve);
  EXPECT_EQ(MavelResourceByHandle(curves.library, handle), curve);
  // A handle counts only in the library that gave it out.
  EXPECT_EQ(MavelResourceByHandle(MavelInitByRootDir("elsewhere"), handle), nullptr);
  curve.reset();
  // Keeping the thousand new curves alive makes it likely that one of them occupies the closed
  // curve's memory, and still none may get its handle. A handle made from the address alone could
  // fail here.
  std::vector<ResourcePtr> later;
  for (int i = 0; i < 1000; ++i)
    EXPECT_NE(MavelHandleOf(later.emplace_back(MavelDGCNew(curves.library))), handle);
  EXPECT_EQ(MavelResourceByHandle(curves.library, handle), nullptr);
}
