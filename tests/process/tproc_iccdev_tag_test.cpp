/*
 * Writes the private tag of a profile to text and reads it back, then checks what TProcICCDev
 * takes from such a tag. FullTag fills the fields with texts that could confuse a reader, and
 * TextOf writes them. A damaged text makes reading fail but keeps the fields that came before. The
 * last tests put a tag into a real profile and make a new process from its bytes, which must find
 * names of inks and the resolution there.
 */
#include "process/tproc_iccdev_tag.h"

#include <map>
#include <sstream>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "support/profiles.h"

namespace {

const auto library = std::make_shared<TLibrary>("", "");

ICCPrivateTag FullTag() {
  ICCPrivateTag tag;
  tag.measuredProfileName = "Press A, new";
  tag.b2aGridPoints = 0x20455d40;  // "@]E ", which a reader of text would stumble over
  // An empty text stands first in one list and last in the next, as either could get lost when a
  // list is split.
  tag.dotGainSimulationCurves = {"", "gain 15"};
  tag.refinementCurves = {"fine", ""};
  tag.inkBooks = {"process", "My Book; 2"};
  tag.inkNames = {"Cyan", "Warm Red"};
  tag.blackGeneration =
      std::make_shared<TProcLinkGCRParClassic>("GCR strong",
                                               TProcLinkGCRParClassic::Values{.strength = 1.25,
                                                                              .start = 0.7,
                                                                              .maxK = 0.05,
                                                                              .ucrSelection = 12.5,
                                                                              .keep = {0.3, 0.3, 0.3, 0.3},
                                                                              .breaks = {0.1, 0.1, 0.1, 0.1},
                                                                              .endCMY = {0.2, 0.2, 0.2}},
                                               GCRFlags{.smoothBlack = true});
  tag.gamutMapping = TQor::GamutMapping{3};
  tag.guiName = "Größe; 90 %";
  return tag;
}

std::string TextOf(const ICCPrivateTag& tag) {
  std::ostringstream out;
  tag.PrivateTagForBinaryStream(out);
  return out.str();
}

TEST(IccPrivateTag, ReadsBackWhole) {
  const ICCPrivateTag tag = FullTag();
  ICCPrivateTag read;
  std::istringstream in(TextOf(tag));
  ASSERT_TRUE(read.PrivateTagFromBinaryStream(in));
  EXPECT_EQ(read.measuredProfileName, tag.measuredProfileName);
  EXPECT_EQ(read.b2aGridPoints, tag.b2aGridPoints);
  EXPECT_EQ(read.dotGainSimulationCurves, tag.dotGainSimulationCurves);
  EXPECT_EQ(read.refinementCurves, tag.refinementCurves);
  EXPECT_EQ(read.inkBooks, tag.inkBooks);
  EXPECT_EQ(read.inkNames, tag.inkNames);
  // Reading makes a new object, so the values are compared and not the pointers.
  EXPECT_TRUE(read.blackGeneration->IsEqual(*tag.blackGeneration));
  EXPECT_EQ(read.gamutMapping, tag.gamutMapping);
  EXPECT_EQ(read.guiName, tag.guiName);
}

TEST(IccPrivateTag, TellsTheValuesOfEverySet) {
  // The two other kinds of settings beside the classic one in FullTag; the reader must choose the
  // right class from the text. 1 / 3.0 has no finite decimal form, so it asks more of the written
  // digits than the other numbers.
  const std::shared_ptr<const TProcLinkGCRPar> sets[] = {
      std::make_shared<TProcLinkGCRParInkSave>(
          "Saving",
          TProcLinkGCRParInkSave::Values{.mode = TQor::BlackGenMode{1}, .maxK = 0.1, .tac = 1 / 3.0}),
      std::make_shared<TProcLinkGCRParPreset>(
          "", TProcLinkGCRParPreset::Values{.totalInkCoverage = 250, .useIntelligentBlack = false})};
  for (const auto& set : sets) {
    // Only tag is filled; read starts empty, so equal settings can only come from the text.
    ICCPrivateTag tag = FullTag(), read;
    tag.blackGeneration = set;
    std::istringstream in(TextOf(tag));
    ASSERT_TRUE(read.PrivateTagFromBinaryStream(in));
    EXPECT_TRUE(read.blackGeneration->IsEqual(*set)) << set->GetValuesText();
    EXPECT_EQ(read.blackGeneration->GetMostInk(), set->GetMostInk());
  }
}

TEST(IccPrivateTag, KeepsWhatStandsBeforeADamage) {
  const std::string text = TextOf(FullTag());
  // The longest text tried lacks two characters; one that lacks only the last is left out.
  for (std::size_t size = 0; size < text.size() - 1; ++size) {
    ICCPrivateTag read;
    std::istringstream in(text.substr(0, size));
    EXPECT_FALSE(read.PrivateTagFromBinaryStream(in)) << size;
    // NRGPB begins the field behind the name, and the character before it is not needed: if it
    // stands at 40, the name is missing up to a size of 38 and there from 39 on.
    EXPECT_EQ(read.measuredProfileName.empty(), size < text.find("NRGPB") - 1) << size;
    // Settings for black exist even if nothing could be read, so users of a tag need not ask for
    // null.
    EXPECT_TRUE(read.blackGeneration);
  }
}

class IccTaggedProfile : public InstalledProfiles {};

TEST_F(IccTaggedProfile, TakesNewNamesOfInksAlong) {
  const std::string profile = ReadProfile("ghostscript/default_cmyk.icc");
  TProcICCDev proc(library, profile);
  EXPECT_EQ(proc.GetResolution(), TQor::Resolution{-1});
  EXPECT_FALSE(proc.GetProfile()->GetVanuPrivateTag());
  // The group stands first and the name second, as the checks of the copy show.
  const std::vector<TQor::InkInfo> inks{{"process", "Cyan"}, {"a", "b"}, {"c d", "e f"}, {"g", "Black"}};
  // Three inks for a profile with four are refused as a whole.
  EXPECT_EQ(proc.SetInks(std::span(inks).first(3)), -1);
  ASSERT_EQ(proc.SetInks(inks), 0);
  proc.SetGuiName("Proof");
  // The first call made the tag and this one meets it already there. It must replace it and take
  // the new gui name along.
  ASSERT_EQ(proc.SetInks(inks), 0);

  // Made from the bytes of the profile alone, so whatever it knows of names was stored in the tag.
  TProcICCDev copy(library, proc.GetProfile()->GetProfile());
  EXPECT_EQ(copy.GetHeader().inks[2].name, "e f");
  EXPECT_EQ(copy.GetHeader().inks[2].group, "c d");
  EXPECT_EQ(copy.GetGuiName(), "Proof");
  EXPECT_FALSE(copy.IsHouseICCProc()) << "its own tables go on to count";
}

TEST_F(IccTaggedProfile, TellsTheResolutionOfTheTableToInks) {
  // The step from 0 to 1 lies between 16 and 17 points, and 24 still counts like 17. With 3 points
  // the answer is -1, the same as for a profile without a tag.
  for (const auto& [points, resolution] :
       std::map<int, int>{{3, -1}, {9, 666}, {16, 0}, {17, 1}, {24, 1}, {33, 2}}) {
    ICCPrivateTag tag;
    tag.b2aGridPoints = points;
    auto profile = TICCDeviceProf::FromBytes(ReadProfile("ghostscript/default_cmyk.icc"));
    // Only the tag differs between the rounds. The table in the profile stays the same, so both
    // answers below come from the number in the tag.
    ASSERT_EQ(profile.CreateQVBDTag(TextOf(tag)), 0);
    TProcICCDev proc(library, profile.GetProfile());
    EXPECT_EQ(proc.GetResolution(), TQor::Resolution{resolution}) << points;
    EXPECT_EQ(proc.GetNrOfGridPointsB2A(), points);
  }
}

}  // namespace
