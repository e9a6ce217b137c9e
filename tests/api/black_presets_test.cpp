/*
 * These tests follow black generation presets through the exported functions: made without a name,
 * saved under one, loaded, edited, removed, and carried between libraries in archives. The fixture
 * opens a new library in its own LibraryTree for each test, so what one test stores is not seen by
 * the next. ValuesOf turns a preset into a single list, which lets whole presets be compared at
 * once. Saving a new preset comes before loading, listing or exporting it, as those calls look it
 * up by name.
 */
#include <gmock/gmock.h>

#include <array>

#include "platform/files/files.h"
#include "platform/streams/file_packer.h"
#include "support/library_tree.h"
#include "tqor/black_presets.h"

namespace {

using Preset = std::shared_ptr<TGcrBlackGenerationVeltraPreset>;
using testing::ElementsAre;

constexpr const char* kName = "Dark greys v1.2";

struct PresetExports : testing::Test {
  // The preset has an empty name, so saving it without giving one fails. Its values read back as
  // 320, 20, 90, 3, 40, 1, 0, 1.
  Preset New() const {
    return TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", 320, 20, 90, 3, 40,
                                         true, false, true);
  }
  // Gives the five numbers followed by the three flags as 0 or 1. A preset that cannot be read
  // gives an empty list, which differs from a preset full of zeros.
  static std::vector<int> ValuesOf(const Preset& preset) {
    std::array<int, 5> values{};
    std::array<bool, 3> flags{};
    if (TQor_BlackGenerationVeltraPresetGetValues(preset, &values[0], &values[1], &values[2], &values[3],
                                                  &values[4], &flags[0], &flags[1], &flags[2]) != 0)
      return {};
    std::vector<int> all(values.begin(), values.end());
    all.insert(all.end(), flags.begin(), flags.end());
    return all;
  }
  static int Save(const Preset& preset, const char* name, bool overwrite = false) {
    return TQor_BlackGenerationVeltraPresetSave(preset, name, nullptr, overwrite, false);
  }

  // The order of these two members matters: the library is opened from the tree, and on
  // destruction it goes first, while its files still exist.
  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> library = tree.Open();
};

TEST_F(PresetExports, StorePresetsByName) {
  const Preset preset = New();
  EXPECT_STREQ(TQor_BlackGenerationVeltraPresetGetName(preset), "");
  EXPECT_EQ(Save(preset, nullptr), -1);
  // Starts as true so that the false expected below must have been written by the call.
  bool flag = true;
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetGetError(preset, &flag),
            "TGcrBlackGenerationVeltraPreset::Save : Cannot save preset without name");
  EXPECT_FALSE(flag);
  ASSERT_EQ(Save(preset, kName), 0);
  EXPECT_THAT(TQor_BlackGenerationVeltraPresetList(library), ElementsAre(kName));
  EXPECT_GT(TQor_BlackGenerationPresetGetLastModificationDate(library, kName), 0);

  const Preset stored = TQor_BlackGenerationPresetDBNew(library, kName);
  EXPECT_THAT(ValuesOf(stored), ElementsAre(320, 20, 90, 3, 40, 1, 0, 1));
  // Edit takes five numbers but just two flags. The flags go from 1, 0, 1 to 0, 1, 1: the third
  // keeps its value.
  EXPECT_EQ(TQor_BlackGenerationPresetEditVeltraPreset(stored, 1, 2, 3, 4, 5, false, true), 0);
  EXPECT_THAT(ValuesOf(stored), ElementsAre(1, 2, 3, 4, 5, 0, 1, 1));
  // The edits were made in memory only, so reloading brings back the saved values. With a null
  // path the preset is read from where it was stored.
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetReloadFromFile(stored, nullptr), 0);
  EXPECT_EQ(ValuesOf(stored), ValuesOf(preset));
  EXPECT_EQ(Save(preset, kName), -1) << "it would replace another one";
  EXPECT_EQ(Save(preset, kName, true), 0);

  EXPECT_EQ(TQor_BlackGenerationVeltraPresetRemove(library, kName), 0);
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetRemove(library, kName), -1);
  EXPECT_FALSE(TQor_BlackGenerationPresetDBNew(library, kName));
}

// The seven setters leave 40, the black width, as the only value other than zero. The preset
// counts as empty only once that is zero too.
TEST_F(PresetExports, ChangeOneSetting) {
  const Preset preset = New();
  EXPECT_EQ(TQor_BlackGenerationPresetSetTotalInkCoverage(preset, 0), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetBlackStart(preset, 0), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetMaxBlack(preset, 0), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetBlackCurve(preset, 0), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetFullBlackSeparation(preset, false), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetUseIntelligentBlack(preset, false), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetCmykOnly(preset, false), 0);
  EXPECT_THAT(ValuesOf(preset), ElementsAre(0, 0, 0, 0, 40, 0, 0, 0));
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetIsEmpty(preset), 0);
  EXPECT_EQ(TQor_BlackGenerationPresetSetBlackWidth(preset, 0), 0);
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetIsEmpty(preset), 1);
}

TEST_F(PresetExports, TravelInArchives) {
  const fs::path archive = tree.folder.Path() / "archive";
  // The zero byte inside the first block makes sure that blocks are stored by length and not as C
  // strings.
  const std::map<std::string, std::vector<char>> blocks{{"host", {'a', '\0', 'b'}}, {"more", {'c'}}};
  EXPECT_EQ(TQor_BlackGenerationPresetExport(library, kName, archive.c_str(), blocks), 1) << "not stored";
  ASSERT_EQ(Save(New(), kName), 0);
  ASSERT_EQ(TQor_BlackGenerationPresetExport(library, kName, archive.c_str(), blocks), 0);

  // Taken after the export, because the archive itself lies in the tree's folder. The import must
  // then leave the files as they are: it hands out a preset but stores nothing.
  const auto before = tree.Content();
  int status = 1;
  std::map<std::string, std::vector<char>> read;
  const Preset preset = TQor_BlackGenerationPresetImport(library, archive.c_str(), &status, &read);
  EXPECT_EQ(ValuesOf(preset), ValuesOf(New()));
  // The name under which it was exported is not carried over, so the host has to name the preset
  // when saving it.
  EXPECT_STREQ(TQor_BlackGenerationVeltraPresetGetName(preset), "");
  EXPECT_EQ(status, 0);
  EXPECT_EQ(read, blocks);
  EXPECT_EQ(tree.Content(), before);
}

TEST_F(PresetExports, RefuseDamagedArchives) {
  const fs::path archive = tree.folder.Path() / "archive";
  const std::string kind = "Blackgenerationpreset v1.0: A.json";
  // The first file has text where a number belongs and must be refused. The second has no settings
  // at all and is accepted.
  const PackedFile file{"A.json", R"({"VeltraData": {"Black Curve": "none"}})"}, sound{"A.json", "{}"};
  const struct {
    const char* what;
    std::string description;
    std::vector<PackedFile> files;
    // Written after the files, in the place of the host's blocks. "host" and "3" announce a block
    // of three bytes that never come.
    std::vector<std::string> texts;
    bool isSound;
  } cases[] = {{"empty", kind, {}, {}, false},
               {"another kind", "Inklimit v1.0: A.json", {sound}, {}, false},
               {"no settings", kind, {file}, {}, false},
               {"ends inside a block", kind, {sound}, {"host", "3"}, false},
               {"without blocks", kind, {sound}, {}, true}};
  for (const auto& [what, description, files, texts, isSound] : cases) {
    FilePacker packer(archive, FilePacker::write, description);
    for (const PackedFile& packed : files) packer.AddFileAsBuffer(packed);
    for (const std::string& text : texts) packer.WriteString(text);
    // Closed before the import opens the same path, so that the archive is complete on disk.
    packer.Close();
    const Preset preset = TQor_BlackGenerationPresetImport(library, archive.c_str(), nullptr, nullptr);
    EXPECT_EQ(preset != nullptr, isSound) << what;
  }
  EXPECT_FALSE(TQor_BlackGenerationPresetImport(library, "missing", nullptr, nullptr));
}

// Type 0 makes no preset, and the calls on a null preset answer with a failure code, a null name
// or a fixed error text instead of crashing.
TEST_F(PresetExports, AnswerForAnEmptyOne) {
  EXPECT_FALSE(TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType{0}, "", 0, 0, 0, 0, 0, false,
                                             false, false));
  EXPECT_THAT(ValuesOf(nullptr), ElementsAre());
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetGetName(nullptr), nullptr);
  EXPECT_EQ(TQor_BlackGenerationVeltraPresetGetError(nullptr, nullptr), "Invalid preset Pointer.");
  EXPECT_EQ(Save(nullptr, kName), -1);
}

}  // namespace
