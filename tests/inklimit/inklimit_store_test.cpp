/*
 * Each test works on its own copy of a sample library, and a second library opened on the same
 * folder plays the part of another program. Limitations are saved, listed, hidden, removed,
 * damaged and exported, mostly through the public functions, while some files are put into the
 * folder by hand. The total serves as a mark to tell which version was found: 300 for the first,
 * 280 for its replacement.
 */
#include <gmock/gmock.h>

#include <boost/filesystem/operations.hpp>
#include <sstream>

#include "cloud/cloud_metadata.h"
#include "cloud/cloud_state.h"
#include "inklimit/inklimit_file.h"
#include "inklimit/tinklimitfac.h"
#include "library/tlibrary.h"
#include "support/sample_library.h"
#include "tqor/inklimit.h"
#include "tqor/tqor_db.h"

// Stored ink limitations, and what several programs do with those of one library.

namespace {

using QorInkLimit::Step;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using TQor::SynchronizationResult;
using Library = std::shared_ptr<TQorLibrary>;
using Limit = std::shared_ptr<TInkLimit>;

class StoredInkLimitations : public testing::Test {
 protected:
  StoredInkLimitations() {
    TQorIL_SetLogCallBacks(nullptr, [](const char*) {});
  }
  ~StoredInkLimitations() override { TQorIL_SetLogCallBacks(nullptr, nullptr); }

  Library OpenAnew() const { return TQor_Init(sample_.root.string(), "", nullptr, false, true); }
  // Returns what saving returned, 0 for success. An empty name gives -1.
  static int Save(const Library& library, const char* name, double total) {
    const auto limit = TQorIL_InkLimitNew(library, TQor::InkSet::CMYK);
    TQorIL_SetValuesFromVisual(limit, Step::SingleInks, {90, 100, 100, 100});
    TQorIL_SetValuesFromVisual(limit, Step::TotalInk, {total});
    return TQorIL_InkLimitSave(limit, name);
  }
  // The -1 for a failure cannot be mistaken for one of the totals used here.
  static double TotalOf(const Limit& limit) {
    std::vector<double> values;
    return TQorIL_GetValues(limit, Step::TotalInk, values) == 0 ? values.at(0) : -1;
  }
  // This list is made of limitations that were opened, so files that cannot be read are missing
  // from it. TQorIL_ListAll can still name them.
  static std::vector<std::string> NamesIn(const Library& library) {
    std::vector<std::string> names;
    for (const auto& limitation : TQor_InkLimitationList(library)) names.push_back(limitation->GetName());
    return names;
  }

  // The order matters: the folder and the library are made from the copy, and the library is
  // destroyed before the copy it reads.
  const SampleCopy sample_;
  const fs::path folder_ = sample_.root / "w/inklimit";
  const Library library_ = OpenAnew();
};

TEST_F(StoredInkLimitations, AreFoundByNameInAnyLetterCase) {
  // The names hold characters that a path or a file system would take amiss, and each must still
  // be found again under the same name.
  for (const char* const name : {"Press A", "../x", "50 % / \"new\"", "_TMP_ mine"}) {
    ASSERT_EQ(Save(library_, name, 300), 0) << name;
    EXPECT_EQ(TotalOf(TQorIL_InkLimitDBNew(library_, name)), 300) << name;
  }
  EXPECT_TRUE(TQorIL_InkLimitDBNew(library_, "press a"));
  EXPECT_EQ(Save(library_, "PRESS A", 280), 0);
  EXPECT_EQ(TotalOf(TQorIL_InkLimitDBNew(library_, "Press A")), 280);
  EXPECT_FALSE(TQorIL_InkLimitDBNew(library_, "Press B"));
  EXPECT_EQ(Save(library_, "", 300), -1);

  // Saving as PRESS A replaced the values but kept the first spelling. The name that starts with
  // _TMP_ can be opened, yet is not listed.
  const auto names = ElementsAre("../x", "50 % / \"new\"", "Press A");
  EXPECT_THAT(TQorIL_ListAll(library_, false), names);
  EXPECT_THAT(NamesIn(library_), names);
  EXPECT_EQ(TQorIL_InkLimitRemove(library_, "press A"), 0);
  EXPECT_EQ(TQorIL_InkLimitRemove(library_, "press A"), 1);
  EXPECT_FALSE(TQor_InkLimitationDBNew(library_, "Press A"));
}

TEST_F(StoredInkLimitations, OfTheWriteAreaHideThoseThatTheLibraryCameWith) {
  ASSERT_EQ(Save(library_, "Press", 300), 0);
  // Moving the file from the write area to the read area makes it one that came with the library.
  fs::rename(folder_ / "Press.inklimit", sample_.root / "r/inklimit/Press.inklimit");
  EXPECT_TRUE(TQorIL_InkLimitIsReadOnly(library_, "Press"));
  ASSERT_EQ(Save(library_, "Press", 280), 0);
  EXPECT_EQ(TotalOf(TQorIL_InkLimitDBNew(library_, "Press")), 280);
  EXPECT_THAT(NamesIn(library_), ElementsAre("Press"));
  // Removes the one in the write area only, so the other, with its 300, appears again.
  ASSERT_TRUE(TQor_InkLimitationRemove(library_, "Press"));
  EXPECT_EQ(TotalOf(TQorIL_InkLimitDBNew(library_, "Press")), 300);
}

TEST_F(StoredInkLimitations, ThatCannotBeReadHarmNobody) {
  ASSERT_EQ(Save(library_, "Sound", 300), 0);
  // One file has a version this code does not know, the other a known version but no end.
  SaveFile(folder_ / "Later.inklimit", "[version 7  @INKLIMITFIELD ]");
  SaveFile(folder_ / "Cut.inklimit", ReadFile(folder_ / "Sound.inklimit")->substr(0, 90));
  const fs::path log = sample_.root / "log";
  TQorIL_OpenLogFile(log.c_str());
  EXPECT_THAT(NamesIn(library_), ElementsAre("Sound"));
  // The log is closed before it is read, so that what was written has reached the file.
  TQorIL_CloseLogFile();
  for (const char* const file : {"/Cut.inklimit", "/Later.inklimit"})
    EXPECT_THAT(ReadFile(log).value_or(""), HasSubstr(file));
  // Cut is still listed because its version can be read. Later appears only when unsupported ones
  // are asked for as well.
  EXPECT_THAT(TQorIL_ListAll(library_, false), ElementsAre("Cut", "Sound"));
  EXPECT_THAT(TQorIL_ListAll(library_, true), ElementsAre("Cut", "Later", "Sound"));
  EXPECT_FALSE(TQorIL_InkLimitIsSupported(library_, "Later"));
  EXPECT_EQ(TQorIL_InkLimitRemove(library_, "Later"), 1);
  // The two files were put there behind the back of the library, so the first call finds a change
  // and the second none.
  EXPECT_EQ(TQor_Synchronize(library_), SynchronizationResult::Synchronized);
  EXPECT_EQ(TQor_Synchronize(library_), SynchronizationResult::NothingChanged);
}

TEST_F(StoredInkLimitations, FollowOtherPrograms) {
  const Library other = OpenAnew();
  ASSERT_EQ(Save(library_, "Press", 300), 0);
  EXPECT_EQ(TQor_Synchronize(library_), SynchronizationResult::NothingChanged) << "its own change";
  EXPECT_EQ(TQor_Synchronize(other), SynchronizationResult::Synchronized);

  const auto held = TQor_InkLimitationDBNew(other, "Press");
  ASSERT_TRUE(held);
  // The same object comes back as long as the file has not changed.
  EXPECT_EQ(TQor_InkLimitationDBNew(other, "PRESS"), held);
  ASSERT_EQ(Save(library_, "Press", 280), 0);
  // The lookup itself notices the new file, without a call to synchronize. The object already held
  // keeps its 300, so nobody's values change under their hands.
  EXPECT_EQ(TQor_InkLimitationDBNew(other, "Press")->GetDesiredTotalInkLimit(), 280);
  EXPECT_EQ(held->GetDesiredTotalInkLimit(), 300);

  ASSERT_EQ(TQorIL_InkLimitRemove(library_, "Press"), 0);
  EXPECT_EQ(TQor_Synchronize(other), SynchronizationResult::Synchronized);
  EXPECT_EQ(TQor_Synchronize(other), SynchronizationResult::NothingChanged);
  EXPECT_THAT(NamesIn(other), IsEmpty());
}

TEST_F(StoredInkLimitations, DescribeThemselves) {
  ASSERT_EQ(Save(library_, "Press", 300), 0);
  const auto limitation = TQor_InkLimitationDBNew(library_, "Press");
  ASSERT_TRUE(limitation);
  // The 90 has been stored and converted, hence the tolerance.
  EXPECT_THAT(limitation->GetStepValues(Step::SingleInks), ElementsAre(DoubleNear(90, 1e-9), 100, 100, 100));
  EXPECT_THAT(limitation->GetStepValues(Step::Tones), IsEmpty());
  EXPECT_EQ(limitation->GetWhiteInkLimit(), 100);
  // No limit for secondaries was set, so the value is that of two solid inks, and the next line
  // tells it apart from a chosen 200.
  EXPECT_EQ(limitation->GetSecondariesInkLimit(), 200);
  EXPECT_FALSE(limitation->HasSecondariesInkLimit());
  // What the conversion really reaches may differ a little from the 300 that was asked for, so
  // only a range is checked.
  const double most = limitation->GetActualTotalInkLimit();
  EXPECT_GT(most, 280);
  EXPECT_LT(most, 301);
}

TEST_F(StoredInkLimitations, KnowWhetherTheyAreCopiesOfSharedObjects) {
  constexpr auto kObject = TQor::CloudMetaDataObjectKind::InkLimitation;
  ASSERT_EQ(Save(library_, "Press", 300), 0);
  const auto limitation = TQor_InkLimitationDBNew(library_, "Press");
  EXPECT_FALSE(TQor_InkLimitationIsCloudCache(limitation));
  EXPECT_TRUE(TQor_InkLimitationHasCloudEditRights(limitation));
  // Without a record in the cloud there is no date to update, and the call says so.
  EXPECT_FALSE(TQor_InkLimitationUpdateCloudLocalModificationDate(limitation));

  const auto tree = library_->Get();
  // The state is found by the name and kind of the object, and a record in it is what turns the
  // limitation into a copy of a shared one.
  TQor::CloudState& state = tree->GetCloudStates().Get("Press", 0, kObject);
  ASSERT_TRUE(state.SetRecord(std::make_shared<TQor::TCloudColorObjectMetaData>(
      TQor::TCloudColorObjectMetaData{.nodeId = "node", .lastUploaded = 1})));
  EXPECT_TRUE(TQor_InkLimitationIsCloudCache(limitation));
  EXPECT_FALSE(TQor_InkLimitationHasCloudEditRights(limitation));
  EXPECT_TRUE(TQor_InkLimitationUpdateCloudLocalModificationDate(limitation));
  EXPECT_TRUE(state.HasLocalChanges());
  ASSERT_TRUE(TQor_InkLimitationRemove(library_, "Press"));
  // Removing the limitation must clear the record too, or a new one of the same name would pass
  // for the shared copy.
  EXPECT_FALSE(state.GetRecord());
}

TEST_F(StoredInkLimitations, ComeOnlyWholeFromElsewhere) {
  ASSERT_EQ(Save(library_, "Press", 300), 0);
  const std::string bytes = *ReadFile(folder_ / "Press.inklimit");
  const auto store = library_->Get()->GetInkLimitFac();
  // Cutting the last 20 bytes takes away the end of the file, which is how an interrupted transfer
  // looks.
  std::istringstream whole(bytes), cut(bytes.substr(0, bytes.size() - 20));
  EXPECT_TRUE(store->WriteInkLimitationFromStream("Copy", whole));
  // The refused stream bears the name of a stored limitation, which has to stay in the list.
  EXPECT_FALSE(store->WriteInkLimitationFromStream("Press", cut));
  EXPECT_THAT(NamesIn(library_), ElementsAre("Copy", "Press"));
}

TEST_F(StoredInkLimitations, TravelInArchives) {
  ASSERT_EQ(Save(library_, "A / B", 300), 0);
  const std::string archive = (sample_.root / "archive").string();
  // A block without a name and one without bytes are left out of the import below. The zero byte
  // in the first must not end it.
  const std::map<std::string, std::vector<char>> blocks{{"a", {1, 0, 3}}, {"", {1}}, {"b", {}}};
  ASSERT_EQ(TQorIL_InkLimitExport(library_, "A / B", archive.c_str(), blocks), 0);
  EXPECT_EQ(TQorIL_InkLimitExport(library_, "unknown", archive.c_str(), blocks), 1);

  // The status starts at 5, so the 0 below must have been written by the import.
  int status = 5;
  std::map<std::string, std::vector<char>> imported;
  const auto limit = TQorIL_InkLimitImport(library_, archive.c_str(), &status, &imported);
  EXPECT_EQ(TotalOf(limit), 300);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(imported, (std::map<std::string, std::vector<char>>{{"a", {1, 0, 3}}}));
  // Importing hands over the limitation but does not store it, so the list has no second entry.
  EXPECT_THAT(TQorIL_ListAll(library_, true), ElementsAre("A / B"));

  const std::string bytes = *ReadFile(archive);
  // Steps of 61 bytes try cuts throughout the archive, the empty file included, without taking
  // each length.
  for (std::size_t size = 0; size < bytes.size(); size += 61) {
    SaveFile(archive, bytes.substr(0, size));
    EXPECT_FALSE(TQorIL_InkLimitImport(library_, archive.c_str(), nullptr, nullptr)) << "cut to " << size;
  }
  // A limitation of an unknown version can still be exported, as its file need not be understood
  // for that. The import then refuses it and reports 1.
  SaveFile(folder_ / "Later.inklimit", "[version 7  @INKLIMITFIELD ]");
  ASSERT_EQ(TQorIL_InkLimitExport(library_, "Later", archive.c_str(), {}), 0);
  EXPECT_FALSE(TQorIL_InkLimitImport(library_, archive.c_str(), &status, nullptr));
  EXPECT_EQ(status, 1);
}

}  // namespace
