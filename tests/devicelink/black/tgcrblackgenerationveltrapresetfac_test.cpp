/*
 * Saves, finds, reloads and removes black generation presets in a copy of the sample library, and
 * compares both the objects and the files. Each preset is a JSON file of its own in the gcr
 * folder, and a preset factory in each open library shares the loaded ones by name, whatever the
 * letter case. A second library opened on the same folder plays a restart or another program.
 * Saving gives 0, or -1 if the name is taken and existing presets are to be kept.
 */
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"

#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "platform/text/messages.h"
#include "support/sample_library.h"

namespace {

using Preset = TGcrBlackGenerationVeltraPreset;
using PresetFac = TGcrBlackGenerationVeltraPresetFac;
using Existing = PresetFac::Existing;
using testing::ElementsAre;
using testing::HasSubstr;

const Preset::Values kValues{320, 20, 90, 3, 40, true, false, false};
// The end of a stored preset that holds kValues. The creation date before it changes from run to
// run, so files are compared by their end only. With a brace in front it is a whole file without a
// date.
constexpr std::string_view kStored = R"("VeltraData": {
        "Black Curve": 3,
        "Black Start": 20,
        "Black Width": 40,
        "Full Black Separation": true,
        "Keep Single Color Black": false,
        "Maximum Black": 90,
        "Total Ink Coverage": 320,
        "Use Intelligent Black": false
    },
    "Version": 3.0
})";

// Presets are saved to own, while those in read are only read. The copy has to be declared first,
// as both paths are made from it.
struct Sample {
  const SampleCopy copy;
  const fs::path own = copy.root / "w/gcr", read = copy.root / "r/gcr";

  std::shared_ptr<TQorLibrary> Open() const {
    return TQor_Init(copy.root.string(), "", nullptr, false, true);
  }
};

PresetFac& PresetsOf(const std::shared_ptr<TQorLibrary>& library) {
  return *library->Get()->GetBlackGenerationPresetFac();
}

std::vector<std::string> NamesOf(const std::shared_ptr<TQorLibrary>& library) {
  std::vector<std::string> names;
  for (const auto& [name, preset] : PresetsOf(library).GetPresets()) names.push_back(preset->GetPresetName());
  return names;
}

// A new preset, saved under that name.
int Save(const std::shared_ptr<TQorLibrary>& library, const char* name, const Preset::Values& values,
         Existing existing = Existing::keep) {
  return PresetsOf(library).SavePreset(std::make_shared<Preset>(library->Get(), values), name, existing);
}

TEST(BlackGenerationPresets, AreSharedByNameAndSurviveARestart) {
  const Sample sample;
  // Without the folder, the first saving has to make it.
  fs::remove_all(sample.own);
  {
    const auto library = sample.Open();
    ASSERT_EQ(Save(library, "My preset", {}), 0);
    const auto shared = PresetsOf(library).GetPreset("MY PRESET");
    ASSERT_TRUE(shared);
    EXPECT_EQ(shared->GetValues(), Preset::Values{});
    // The name is taken although its letter case differs. With replace, the new values go into the
    // object that others already hold, so shared shows them without another search.
    EXPECT_EQ(Save(library, "my preset", kValues), -1);
    EXPECT_EQ(Save(library, "my preset", kValues, Existing::replace), 0);
    EXPECT_EQ(shared->GetValues(), kValues);
    // An empty name means the preset's own, and a preset that is already in the list does not
    // stand in its own way, even with keep.
    EXPECT_EQ(PresetsOf(library).SavePreset(shared, "", Existing::keep), 0);
  }
  // A blank becomes ~20 in the file name. The spelling of the first saving stays, though the later
  // one wrote the name in small letters.
  EXPECT_THAT(
      ReadFile(sample.own / "My~20preset.json").value_or(""),
      testing::AllOf(testing::StartsWith("{\n    \"Creation Date\": \"20"), testing::EndsWith(kStored)));

  const auto library = sample.Open();
  EXPECT_THAT(NamesOf(library), ElementsAre("My preset"));
  const auto set = PresetsOf(library).Find("my preset");
  ASSERT_TRUE(set);
  EXPECT_EQ(set->GetKind(), TProcLinkGCRPar::Kind::Preset);
  EXPECT_FALSE(set->IsEmpty());
  EXPECT_TRUE(set->IsEqual(*PresetsOf(library).Find("My preset")));
  // The names agree here, but the new preset has the default values.
  EXPECT_FALSE(set->IsEqual(*Preset(library->Get(), "My preset").MakeSet()));

  EXPECT_TRUE(PresetsOf(library).Remove("my preset"));
  EXPECT_FALSE(PresetsOf(library).Remove("my preset"));
  EXPECT_FALSE(PresetsOf(library).Find("My preset"));
}

TEST(BlackGenerationPresets, OfOtherProgramsAreFoundAndNotWrittenOver) {
  const Sample sample;
  const auto library = sample.Open(), other = sample.Open();
  const auto marker = [&] { return fs::last_write_time(sample.own / "timestamp.dat"); };
  // Setting the marker far back makes the next saving show, even if it comes within the same
  // second.
  fs::last_write_time(sample.own / "timestamp.dat", 1);
  ASSERT_EQ(Save(other, "Theirs", kValues), 0);
  EXPECT_GT(marker(), 1);
  // This library was opened before the other one saved its preset, so it has to look at the folder
  // again to see that the name is taken.
  EXPECT_EQ(Save(library, "THEIRS", {}), -1);
  EXPECT_EQ(Save(library, "Mine", {}), 0);
  EXPECT_EQ(PresetsOf(library).GetPreset("theirs")->GetValues(), kValues);
  EXPECT_THAT(NamesOf(sample.Open()), ElementsAre("Mine", "Theirs"));
}

TEST(BlackGenerationPresets, AreHiddenByOneWhoseNameDiffersInLetterCase) {
  const Sample sample;
  const auto library = sample.Open();
  ASSERT_EQ(Save(library, "Dark", kValues), 0);
  // Written past the library, so that two files claim the same name. The open library and a new
  // one both have to stay with Dark, and the hidden file must not count as a change.
  ASSERT_TRUE(SaveFile(sample.own / "dark.json", "{}"));
  for (const auto& program : {library, sample.Open()}) {
    EXPECT_EQ(PresetsOf(program).GetPreset("dark")->GetValues(), kValues);
    EXPECT_FALSE(PresetsOf(program).HasChanged());
  }
}

TEST(BlackGenerationPresets, OfTheReadAreaAreFoundBehindOwnOnes) {
  const Sample sample;
  const std::string stored = "{" + std::string(kStored);
  ASSERT_TRUE(SaveFile(sample.read / "Shipped.json", stored));
  const auto library = sample.Open();
  // Presets of the read area are not listed and have no date until somebody asks for them by name,
  // which loads them.
  EXPECT_THAT(NamesOf(library), ElementsAre());
  EXPECT_EQ(PresetsOf(library).GetLastModificationDate("Shipped"), -1);
  const auto shipped = PresetsOf(library).GetPreset("Shipped");
  ASSERT_TRUE(shipped);
  EXPECT_GT(PresetsOf(library).GetLastModificationDate("shipped"), 0);

  shipped->SetValues({});
  // Saving a shipped preset puts a copy into the own folder, so keep does not refuse it. The
  // shipped file stays as it was, and later searches find the copy first.
  ASSERT_EQ(PresetsOf(library).SavePreset(shipped, "", Existing::keep), 0);
  EXPECT_EQ(ReadFile(sample.read / "Shipped.json"), stored);
  EXPECT_EQ(PresetsOf(sample.Open()).GetPreset("Shipped")->GetValues(), Preset::Values{});
}

TEST(BlackGenerationPresets, ThatCannotBeReadArePassedOverAndStay) {
  const Sample sample;
  // Zero bytes alone count as an empty file, and values of which some are missing as a damaged
  // one. A file with just {} is neither: it loads with the default values, as Plain shows.
  const struct {
    std::string name, content, message;
  } cases[] = {{"A", "", "Preset A could not be loaded: empty file"},
               {"B", std::string(3, '\0'), "Preset B could not be loaded: empty file"},
               {"C", "{", "Preset C could not be loaded: damaged file"},
               {"D", R"({"VeltraData": {"Black Curve": 3}})", "Preset D could not be loaded: damaged file"}};
  for (const auto& [name, content, message] : cases)
    ASSERT_TRUE(SaveFile(sample.own / (name + ".json"), content));
  ASSERT_TRUE(SaveFile(sample.own / "Plain.json", "{}"));
  // The file of this name is passed over: it shows up in no list.
  ASSERT_TRUE(SaveFile(sample.own / "_tmp_.json", "{}"));

  // Throws away what earlier tests have left, so that the messages below come from opening this
  // library.
  TakeMessages();
  const auto library = sample.Open();
  std::vector<std::string> messages;
  for (const auto& message : TakeMessages()) messages.push_back(message.text);
  EXPECT_THAT(NamesOf(library), ElementsAre("Plain"));
  EXPECT_EQ(PresetsOf(library).GetPreset("Plain")->GetValues(), Preset::Values{});
  for (const auto& [name, content, message] : cases) {
    EXPECT_THAT(messages, testing::Contains(HasSubstr(message)));
    const auto preset = std::make_shared<Preset>(library->Get());
    // A file that cannot be read still holds its name. Otherwise saving with keep would write over
    // something that may yet be rescued.
    EXPECT_EQ(PresetsOf(library).SavePreset(preset, name, Existing::keep), -1);
    EXPECT_EQ(preset->GetError(), "Preset \"" + name + "\" already exists - cannot save");
    EXPECT_EQ(ReadFile(sample.own / (name + ".json")), content);
  }
}

TEST(BlackGenerationPresets, TakeTheValuesOfOtherFiles) {
  const Sample sample;
  const auto library = sample.Open();
  ASSERT_TRUE(SaveFile(sample.own / "B.json", "{" + std::string(kStored)));
  ASSERT_TRUE(SaveFile(sample.own / "C.json", "{}"));
  Preset preset(library->Get(), "A");
  // An empty name stands for the preset's own, and A was never saved. The failure leaves the
  // values at their defaults.
  EXPECT_EQ(preset.ReloadFromFile(""), -1);
  EXPECT_THAT(preset.GetError(), testing::EndsWith("preset A not found"));
  EXPECT_EQ(preset.GetValues(), Preset::Values{});
  // Loading from another file takes over its name as well as its values.
  EXPECT_EQ(preset.ReloadFromFile("B"), 0);
  EXPECT_EQ(preset.GetPresetName(), "B");
  EXPECT_EQ(preset.GetValues(), kValues);
  // Text without values does not keep the old ones but sets the defaults, and a preset with these
  // makes an empty set.
  EXPECT_EQ(preset.LoadText(ReadFile(sample.own / "C.json").value()), 0);
  EXPECT_TRUE(preset.MakeSet()->IsEmpty());
  EXPECT_EQ(preset.LoadText("none"), -1);
  EXPECT_EQ(preset.Save(""), -1);
  EXPECT_THAT(preset.GetError(), testing::EndsWith("Cannot save preset without name"));
}

}  // namespace
