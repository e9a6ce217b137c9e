/*
 * Checks that changes to a library whose folder can't be written fail with -1 and leave a message
 * naming the file and the cause. One table holds the changes as plain functions; the first test
 * runs them all, the second those that need a folder that is missing. Both prepare their copy of
 * the sample library while it is still writable, make its parent folder read-only and then open
 * the library anew.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <span>

#include "support/read_only.h"
#include "support/sample_library.h"
#include "tqor/black_presets.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/refinement.h"
#include "tqor/strategy.h"
#include "tqor/tqor_db.h"

namespace {

using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kProfile = "ISOCoated_v2_eci.icc", *kNewProfile = "New.icc", *kPress = "Sample press",
                     *kNew = "New", *kOld = "Old";

std::shared_ptr<TColTransf> NewStrategy(const Library& library) {
  return TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kProfile, kProfile, {});
}
int SavePreset(const Library& library, const char* name) {
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", 300, 10,
                                                    60, 0, 0, false, false, false);
  return TQor_BlackGenerationVeltraPresetSave(preset, name, nullptr, true, false);
}
// A failure to create the book is returned as it is, so the caller sees the first error and
// nothing is saved.
int SaveBook(const Library& library, const char* name) {
  const int made = TIDB_CreateInkBook(library, name, name);
  return made == 0 ? TIDB_SaveBook(library, name) : made;
}
int SaveRefinement(const Library& library) {
  const auto refinement = TQor_ProcRefinementNew(library, 4, "Proofer", "Chart", "", kProfile);
  // A single patch is enough: one set of four device values and its measured Lab.
  const double device[] = {0.5, 1, 1, 1}, lab[] = {70, -10, -20};
  TQor_ProcRefinementGenerate(refinement, device, lab);
  return TQor_ProcRefinementSave(refinement, kNew);
}

// The order matters: TellWhichFolderTheyLack picks entries by position. The removals at the end
// expect the items called "Old" that the first test saves beforehand.
const struct {
  const char* what;
  int (*call)(const Library& library);
} kChanges[] = {
    {"a new press", [](const Library& l) { return TQorDB_ProcCopy(l, kPress, kNew); }},
    {"a new profile", [](const Library& l) { return TQorDB_ProcCopy(l, kProfile, kNewProfile); }},
    {"a new strategy", [](const Library& l) { return TQor_ColTransfSave(NewStrategy(l), kNew); }},
    {"a new preset", [](const Library& l) { return SavePreset(l, kNew); }},
    {"a new book", [](const Library& l) { return SaveBook(l, kNew); }},
    {"a new refinement", SaveRefinement},
    {"no press", [](const Library& l) { return TQorDB_ProcRem(l, kOld); }},
    {"no profile", [](const Library& l) { return TQorDB_ProcRem(l, "Old.icc"); }},
    {"no strategy", [](const Library& l) { return TQorDB_ColTransfRemove(l, kOld); }},
    {"no preset", [](const Library& l) { return TQor_BlackGenerationVeltraPresetRemove(l, kOld); }},
    {"no book", [](const Library& l) { return TIDB_RemoveBook(l, kOld); }},
};

void ExpectFileAndCause(const std::string& reasons) {
  EXPECT_THAT(reasons, testing::HasSubstr("/w/"));
  // The first letter is left out so that "Permission" and "permission" both match.
  EXPECT_THAT(reasons, testing::HasSubstr("ermission denied"));
}

}  // namespace

TEST(ReadOnlyLibraries, TellFileAndCauseOfWhateverTheyRefuse) {
  const SampleCopy copy("/dev/shm");
  const auto open = [&] { return TQor_Init(copy.root.string(), {}, nullptr, false, true); };
  {
    // The items to be removed later must be saved while writing is possible. This handle ends with
    // the block, and the library used below reads them from disk.
    const Library library = open();
    ASSERT_EQ(TQorDB_ProcCopy(library, kPress, kOld), 0);
    ASSERT_EQ(TQorDB_ProcCopy(library, kProfile, "Old.icc"), 0);
    ASSERT_EQ(TQor_ColTransfSave(NewStrategy(library), kOld), 0);
    ASSERT_EQ(SavePreset(library, kOld), 0);
    ASSERT_EQ(SaveBook(library, kOld), 0);
  }
  // Declared after the copy and so destroyed before it, which ends the restriction before the copy
  // is cleaned up.
  const ReadOnlyFolder readOnly(copy.root.parent_path());
  const Library library = open();
  ASSERT_TRUE(library);
  for (const auto& [what, change] : kChanges) {
    SCOPED_TRACE(what);
    // Takes away earlier messages, so that each change has to leave its own.
    TQor_TakeMessages();
    EXPECT_EQ(change(library), -1);
    ExpectFileAndCause(TQor_TakeMessages());
  }
  // What was not removed is still there.
  EXPECT_TRUE(TQor_BlackGenerationPresetDBNew(library, kOld));
  EXPECT_TRUE(TQor_ColTransfDBNew(library, kOld));
  EXPECT_TRUE(TQor_ProcDBNew(library, kOld));

  const auto strategy = NewStrategy(library);
  // The result was checked in the loop; here the strategy itself must keep the reason for its
  // failure.
  TQor_ColTransfSave(strategy, kNew);
  ExpectFileAndCause(TQor_ColTransfGetError(strategy));
}

// Folders come with their first file.
TEST(ReadOnlyLibraries, TellWhichFolderTheyLack) {
  const SampleCopy copy("/dev/shm");
  // These folders must go before the parent becomes read-only. A save then fails at the missing
  // folder, not at the file, and has to tell that just as well.
  for (const char* folder : {"cmn", "icc", "coltrfrm", "gcr", "idb", "procref"})
    fs::remove_all(copy.root / "w" / folder);
  const ReadOnlyFolder readOnly(copy.root.parent_path());
  const Library library = TQor_Init(copy.root.string(), {}, nullptr, false, true);
  ASSERT_TRUE(library);
  // Takes entries 1 to 5: profile, strategy, preset, book and refinement. The new press at 0 is
  // left out, and so are the five removals, since nothing called "Old" is saved here.
  for (const auto& [what, change] : std::span(kChanges).subspan(1, 5)) {
    SCOPED_TRACE(what);
    TQor_TakeMessages();
    EXPECT_EQ(change(library), -1);
    ExpectFileAndCause(TQor_TakeMessages());
  }
}
