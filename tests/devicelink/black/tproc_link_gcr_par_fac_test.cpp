/*
 * Checks the store of black generation sets, through the public functions and the factory behind
 * them. Added and removed sets live in the memory of one library until they are saved, and then
 * stand together in one text file in the write area. Three sources meet under names that ignore
 * letter case: ready sets that come with the program, sets of the read area, which cannot be
 * replaced, and the user's own. Several libraries opened on one folder act as several programs
 * that have to synchronize.
 */
#include "devicelink/black/tproc_link_gcr_par_fac.h"

#include <gmock/gmock.h>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"

namespace {

using Classic = TProcLinkGCRParClassic;
using Set = std::shared_ptr<const TProcLinkGCRPar>;

// The values have no more decimals than the file keeps, three or for ucrSelection one, so a set
// that was read back can equal the one that was saved.
const Classic::Values kValues{.strength = 0.6,
                              .start = 0.25,
                              .maxK = 0.1,
                              .ucrSelection = 250,
                              .keep = {1, 0.5, 0, 0},
                              .breaks = {0, 0, 0, 0.125},
                              .endCMY = {0.1, 0.2, 0.3}};

Set MakeClassic(const char* name, GCRFlags flags = {}) {
  return std::make_shared<Classic>(name, kValues, flags);
}

struct Sample {
  const SampleCopy copy;
  const fs::path stored = copy.root / "w/gcr/zelqor_gcrparam.res";

  std::shared_ptr<TQorLibrary> Open() const {
    return TQor_Init(copy.root.string(), "", nullptr, false, true);
  }
  // A file that does not exist gives the same empty text as an empty one.
  std::string Stored() const { return ReadFile(stored).value_or(""); }
};

TEST(BlackGenerationSets, AreAsTheyWereAfterARestart) {
  const Sample sample;
  const Set set = MakeClassic("My set/1", {.singleColorBlack = true}),
            saving = TQor_ProcLinkGCRParNewInkSaving("Saving", {}, 0.5, 0, 0, 0);
  {
    const auto library = sample.Open();
    ASSERT_EQ(TQor_ProcLinkGCRParAddDB(library, set), 0);
    ASSERT_EQ(TQor_ProcLinkGCRParAddDB(library, saving), 0);
    EXPECT_EQ(TQor_ProcLinkGCRParFind(library, "MY SET/1"), set);
    // Adding changes the memory alone; the file comes with saving.
    EXPECT_EQ(sample.Stored(), "");
    ASSERT_EQ(TQor_ProcLinkGCRParSave(library), 0);
  }
  // Blanks and slashes in names are written as ~20 and ~2f. Each set carries the version that its
  // content needs: 1.1 for the black of single colours, 2.0 for ink saving.
  EXPECT_EQ(sample.Stored(), R"(last=end
[My~20set~2f1]
version=1.100
gcr_str=0.600
gcr_start=0.250
gcr_max_k=0.100
ucr_sel=250.0
gcr_keep=1.000 0.500 0.000 0.000
gcr_break=0.000 0.000 0.000 0.125
gcr_end_cmy=0.100 0.200 0.300
singlecolorblack=1
smoothblack=0
[Saving]
version=2.000
gcr_kind=1
gcr_values=0 0 0 0 0.5
singlecolorblack=0
smoothblack=1
end
)");

  const auto library = sample.Open();
  const Set found = TQor_ProcLinkGCRParFind(library, "my set/1");
  ASSERT_TRUE(found);
  // After a restart the set is another object, so it is compared by its content and not by its
  // address as above.
  EXPECT_TRUE(found->IsEqual(*set));
  const Set foundSaving = TQor_ProcLinkGCRParFind(library, "saving");
  ASSERT_TRUE(foundSaving);
  EXPECT_TRUE(foundSaving->IsEqual(*saving));
}

constexpr const char* kReady[] = {"GCR light",  "GCR light 260",  "GCR medium", "GCR medium 260",
                                  "GCR strong", "GCR strong 260", "Ink saving", "Ink saving 260"};

// The ready sets come first and in this order, own ones after them.
auto AreReadyAnd(std::initializer_list<std::string> own) {
  std::vector<std::string> names(std::begin(kReady), std::end(kReady));
  names.insert(names.end(), own);
  return testing::ElementsAreArray(names);
}

TEST(BlackGenerationSets, OfTheReadAreaWinAndStay) {
  const Sample sample;
  ASSERT_TRUE(SaveFile(sample.copy.root / "r/gcr/zelqor_gcrparam.res",
                       "[GCR~20strong]\nversion=1.2\ngcr_str=1\nsmoothblack=1\n"));
  // The second name is already taken by the read area. Mine stands before it and is listed, Behind
  // comes after it and is not.
  ASSERT_TRUE(SaveFile(sample.stored, "[Mine]\n[gcr~20STRONG]\ngcr_str=0.1\n[Behind]\n"));
  const auto library = sample.Open();
  const auto& sets = *library->Get()->GetGCRParFac();
  EXPECT_THAT(sets.ListNames(), AreReadyAnd({"Mine"}));
  const auto strong = std::dynamic_pointer_cast<const Classic>(sets.Find("gcr strong"));
  ASSERT_TRUE(strong);
  EXPECT_EQ(strong->GetStrength(), 1);
  EXPECT_TRUE(strong->GetUseSmoothBlack());

  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, MakeClassic("GCR Strong")), -1);
  // Removing reports success, but a set of the read area stays, and so does the very object.
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(library, "GCR strong"), 0);
  EXPECT_EQ(sets.Find("GCR strong"), strong);
}

TEST(BlackGenerationSets, ThatAreReadyGiveWayToWhatIsStored) {
  const Sample sample;
  const auto library = sample.Open();
  const Set ready = TQor_ProcLinkGCRParFind(library, "gcr medium"), own = MakeClassic("GCR medium");
  ASSERT_TRUE(ready);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(library, "GCR medium"), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParFind(library, "GCR medium"), ready);

  // A ready set gives way to an own one of its name. The second try fails, as the name now belongs
  // to an own set.
  ASSERT_EQ(TQor_ProcLinkGCRParAddDB(library, own), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, own), -1);
  ASSERT_EQ(TQor_ProcLinkGCRParSave(library), 0);
  const auto later = sample.Open();
  EXPECT_TRUE(TQor_ProcLinkGCRParFind(later, "GCR medium")->IsEqual(*own));
  // The own set takes the place of the ready one in the list and does not stand beside it.
  EXPECT_EQ(std::ranges::count(later->Get()->GetGCRParFac()->ListNames(), "GCR medium"), 1);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(later, "GCR medium"), 0);
  // With the own set gone the ready one shows again. It is the same object as in the first
  // library, so ready sets are shared between libraries.
  EXPECT_EQ(TQor_ProcLinkGCRParFind(later, "GCR medium"), ready);
}

TEST(BlackGenerationSets, OfLaterVersionsAreLeftAlone) {
  const Sample sample;
  // A version that this program does not know, with a key that it cannot read. The set is not
  // offered, but it holds its name, and saving has to copy its text unchanged.
  constexpr std::string_view kLater = "[Later]\nversion=3.5\ncolours=all\n";
  ASSERT_TRUE(SaveFile(sample.stored, kLater));
  const auto library = sample.Open();
  EXPECT_FALSE(TQor_ProcLinkGCRParFind(library, "Later"));
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, MakeClassic("later")), -1);
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, MakeClassic("Mine")), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParSave(library), 0);
  EXPECT_THAT(sample.Stored(), testing::HasSubstr(std::string(kLater) + "[Mine]"));
}

TEST(BlackGenerationSets, OfSeveralProgramsStandSideBySide) {
  const Sample sample;
  // Written by hand with plain blanks instead of ~20; the name has to be found all the same.
  ASSERT_TRUE(SaveFile(sample.stored, "[Old]\n[Spelled with blanks]\n"));
  const auto library = sample.Open(), other = sample.Open();
  ASSERT_NE(library->Get(), other->Get());
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(library, MakeClassic("Mine")), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(library, "spelled with blanks"), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParAddDB(other, MakeClassic("Theirs")), 0);
  EXPECT_EQ(TQor_ProcLinkGCRParRemove(other, "old"), 0);

  EXPECT_EQ(TQor_ProcLinkGCRParSave(other), 0);
  // A program's own saving must not look to it like a change made by others.
  EXPECT_FALSE(TQor_NeedsSynchronize(other));
  // What is not saved yet outlasts what others have done.
  EXPECT_EQ(TQor_Synchronize(library), TQor::SynchronizationResult::Synchronized);
  EXPECT_TRUE(TQor_ProcLinkGCRParFind(library, "Mine"));
  EXPECT_EQ(TQor_ProcLinkGCRParSave(library), 0);
  EXPECT_EQ(TQor_Synchronize(other), TQor::SynchronizationResult::Synchronized);
  // Both removals have to last too: had either program written back its old list, Old or the set
  // with blanks would return here.
  for (const auto& program : {library, other, sample.Open()}) {
    EXPECT_FALSE(TQor_NeedsSynchronize(program));
    EXPECT_THAT(program->Get()->GetGCRParFac()->ListNames(), AreReadyAnd({"Mine", "Theirs"}));
  }
}

}  // namespace
