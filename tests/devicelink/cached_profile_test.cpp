/*
 * Checks which file stands for a process where an ICC profile is needed: the profile's own file, a
 * computed one in the cache, or an empty path if there can be none. Tests ask for the name of that
 * file and compare its state before and after a second request, to see whether it was written
 * again.
 */
#include "devicelink/cached_profile.h"

#include <gtest/gtest.h>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/files/files.h"
#include "platform/icc/iccprofile.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/library.h"

namespace {

class CachedProfile : public testing::Test {
 protected:
  // Members are initialised in this order: the library is opened on the root of the copy, and the
  // processes come from the library. Saving and caching write below that root.
  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(sample_.root.string());
  const std::shared_ptr<TProcFac> processes_ = opened_->Get()->GetProcFac();

  std::shared_ptr<TProc> SavePress(const std::vector<const char*>& names, const std::string& as) const {
    std::vector<std::shared_ptr<TInk>> inks;
    for (const char* name : names)
      inks.push_back(opened_->Get()->GetInkDatabase()->NewInkByInfo({"process", name}));
    const auto press = processes_->MakeProc({.inks = inks, .alwaysNew = true});
    EXPECT_EQ(press->Save(as, true), 0);
    // Returns the process as opened by its name, not the object that was saved.
    return processes_->MakeProc(as);
  }
};

TEST_F(CachedProfile, IsComputedOnceForEachContent) {
  const auto press = SavePress({"Cyan", "Magenta"}, "Two inks");
  const fs::path file = GetCachedICCProcName(*press);
  // The space in the name is written as ~20, its hexadecimal code.
  EXPECT_EQ(file, sample_.root / "w/cmn/cache/Two~20inks.icc");
  const TICCDeviceProf profile(file);
  EXPECT_EQ(profile.GetNrInks(), 2);
  const auto made = GetFileState(file);
  ASSERT_TRUE(made);

  // A second library on the same root must find the file; an unchanged state shows that it was not
  // written again.
  const auto again = TQor_Init(sample_.root.string(), "", nullptr, false, true);
  EXPECT_EQ(GetCachedICCProcName(*again->Get()->GetProcFac()->MakeProc("Two inks")), file);
  EXPECT_EQ(GetFileState(file), made) << "nothing is computed for a program that starts later";

  // All within one second.
  const auto other = SavePress({"Yellow", "Magenta"}, "Two inks");
  // The name and the number of inks are the same as before, so the content alone tells these
  // presses apart. The file is replaced under its old path.
  EXPECT_EQ(GetCachedICCProcName(*other), file);
  EXPECT_NE(GetFileState(file), made);
  EXPECT_NE(TICCDeviceProf(file).GetProfile(), profile.GetProfile());

  processes_->RemoveProc("Two inks", TProcFac::InUse::removeToo);
  EXPECT_FALSE(IsExistingNonDirectory(file));
}

TEST_F(CachedProfile, IsThatOfAProfileWhereHostsCanUseIt) {
  EXPECT_EQ(GetCachedICCProcName(*processes_->MakeProc("ISOCoated_v2_eci.icc")),
            sample_.root / "r/icc/ISOCoated_v2_eci.icc");
  const fs::path ofSeven = GetCachedICCProcName(*processes_->MakeProc("Seven inks.icc"));
  EXPECT_EQ(ofSeven, sample_.root / "w/cmn/cache/Seven inks.icc") << "hosts may not write in the read area";
  EXPECT_EQ(TICCDeviceProf(ofSeven).GetNrInks(), 4);
}

// Programs expect black beside the others.
TEST_F(CachedProfile, OfThreeInksHasABlackThatNeverPrints) {
  const auto press = SavePress({"Cyan", "Magenta", "Yellow"}, "CMY");
  const fs::path file = GetCachedICCProcName(*press);
  EXPECT_EQ(ReadPrivateTag(TICCDeviceProf(file)).measuredProfileName, "CMY");
  const auto made = GetFileState(file);
  EXPECT_EQ(GetCachedICCProcName(*press), file);
  EXPECT_EQ(GetFileState(file), made);

  TProcICCDev profile(opened_->Get(), ReadFile(file).value());
  profile.SetForceB2A(true);
  ASSERT_EQ(profile.GetNrInks(), 4);
  const std::vector<double> device{0.5, 0.5, 0.5, 0.2, 0.9, 0.6, 0.1, 0.1, 0.2};
  std::vector<double> lab(9), inks(12), quality(3), again(9);
  // Three colours make a round trip: from the press to Lab, from Lab to four inks by the profile,
  // and back to Lab, which must land within 1.
  ASSERT_EQ(press->ToLab(device, lab, {}), 0);
  ASSERT_EQ(profile.FromLab(lab, inks, quality, {}), 0);
  ASSERT_EQ(profile.ToLab(inks, again, {}), 0);
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(again[i], lab[i], 1);
  // The last of each group of four values is black, and near 1 it means no ink.
  for (int colour = 0; colour < 3; ++colour) EXPECT_GT(inks[4 * colour + 3], 0.999);
}

TEST_F(CachedProfile, IsMissingWhereThereCanBeNone) {
  // This copy is not saved, unlike the profile it was copied from, and gets an empty path.
  const auto loose = processes_->MakeProc("ISOCoated_v2_eci.icc")->Copy("Loose");
  EXPECT_EQ(GetCachedICCProcName(*loose), fs::path());
  EXPECT_EQ(GetCachedICCProcName(*processes_->MakeProc("lab")), fs::path());
  EXPECT_EQ(GetCachedICCProcName(*processes_->MakeProc("srgb.icc")), fs::path()) << "a screen has no black";
}

}  // namespace
