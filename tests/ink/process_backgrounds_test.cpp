/*
 * Puts an ink as a new ground under an existing process and checks the colours that the resulting
 * process prints and finds. TQor_ProcCopyWithBackground gives a process of its own and leaves the
 * one it came from as it was. Equal grounds lead to the same process, so the tests also look for
 * stale results after a press was replaced or its inks were changed. Such a process can't be saved
 * or exported as it is, but a profile made from it keeps the ground in its colours.
 */
#include <gmock/gmock.h>

#include "ink/database/tinkdatabase.h"
#include "ink/tbackground.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/tqor_db.h"

using testing::DoubleNear;
using testing::Pointwise;

namespace {

class ProcessBackgrounds : public testing::Test {
 protected:
  static constexpr const char* kPress = "ISOCoated_v2_eci.icc";

  // Each call makes a new ink, so where two calls give the same process, the grounds were compared
  // by their content and not by their address.
  InkHandle Foil(double reflectance) const {
    const std::vector<double> spectrum(36, reflectance);
    return std::make_shared<TInk>(library_, TInk::Description{.name = "foil"},
                                  cdbi_color_new(library_, spectrum, "spec"));
  }
  static std::vector<double> Print(TProc& proc, const std::vector<double>& device) {
    std::vector<double> xyz(3);
    EXPECT_EQ(proc.ToXYZ(device, xyz, {}), 0);
    return xyz;
  }

  // The tests save and replace processes, so they work on a copy of the samples. It is declared
  // first because the library is opened from it, and it is therefore removed last.
  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(sample_.root.string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const std::shared_ptr<TProc> onPaper_ = TQor_ProcDBNew(opened_, kPress);
  const std::vector<double> bare_{1, 1, 1, 1}, halftone_{0.5, 0.5, 0.5, 1};
};

// Where nothing is printed the foil itself must show, with its absolute XYZ. A halftone lets it
// shine through, so its Y falls below that on paper.
TEST_F(ProcessBackgrounds, TakeThePlaceOfThePaper) {
  const auto before = Print(*onPaper_, halftone_);
  const InkHandle foil = Foil(0.3);
  const auto onFoil = TQor_ProcCopyWithBackground(onPaper_, foil);
  ASSERT_TRUE(onFoil);
  const auto grey = foil->GetXYZ(nullptr, nullptr, TQor::RenderingIntent::Absolute);
  EXPECT_THAT(Print(*onFoil, bare_), Pointwise(DoubleNear(1e-3), *grey));
  EXPECT_LT(Print(*onFoil, halftone_)[1], before[1]);
  EXPECT_EQ(onFoil->GetBackgroundColour(), foil->GetInkOnWhite());
  EXPECT_STREQ(TQor_ProcGetName(onFoil), kPress);
  EXPECT_FALSE(onFoil->IsDatabaseProc());

  // After unloading, the process must come back with its foil and not with the paper of the
  // profile it is named after.
  TQor_ProcUnload(onFoil);
  EXPECT_THAT(Print(*onFoil, bare_), Pointwise(DoubleNear(1e-3), *grey));
  EXPECT_EQ(Print(*onPaper_, halftone_), before);
  // No ink as the ground means the original paper, and gives back the very process the copy came
  // from.
  EXPECT_EQ(TQor_ProcCopyWithBackground(onFoil, nullptr), onPaper_);
}

// The sought inks are printed again and their colour compared, not the inks themselves: four inks
// can make one colour in several ways. Both ways of searching have to count the foil, else they
// would find inks that suit the paper.
TEST_F(ProcessBackgrounds, CountWhenTheInksOfAColourAreSought) {
  const auto onFoil = TQor_ProcCopyWithBackground(onPaper_, Foil(0.6));
  const auto colour = Print(*onFoil, halftone_);
  for (const bool prefersTable : {false, true}) {
    std::vector<double> inks(4), quality(1);
    ASSERT_EQ(onFoil->FromXYZ(colour, inks, quality, {.prefersProfileTable = prefersTable}), 0);
    EXPECT_THAT(Print(*onFoil, inks), Pointwise(DoubleNear(0.05), colour)) << prefersTable;
  }
}

TEST_F(ProcessBackgrounds, MakeOneProcessWhenTheyAreEqual) {
  const auto onFoil = TQor_ProcCopyWithBackground(onPaper_, Foil(0.3));
  EXPECT_EQ(TQor_ProcCopyWithBackground(onPaper_, Foil(0.3)), onFoil);
  const auto other = TQor_ProcCopyWithBackground(onFoil, Foil(0.4));
  EXPECT_NE(other, onFoil);
  EXPECT_FALSE(other->IsSameProcess(*onFoil));
  EXPECT_FALSE(onPaper_->IsSameProcess(*onFoil));

  const auto factory = library_->GetProcFac();
  const auto part = factory->MakeProc(kPress, std::vector{3, 0});
  const auto partOnFoil = TQor_ProcCopyWithBackground(part, Foil(0.3));
  ASSERT_TRUE(partOnFoil);
  EXPECT_EQ(partOnFoil->GetBaseProc(), onFoil);
  // The part has black and cyan, in this order. Its {1, 0.5} is therefore no black and half cyan,
  // which is {0.5, 1, 1, 1} for the whole press.
  EXPECT_EQ(Print(*partOnFoil, {1, 0.5}), Print(*onFoil, {0.5, 1, 1, 1}));
}

TEST_F(ProcessBackgrounds, LieUnderThePressThatIsAskedFor) {
  // Copies over whatever stands under "Press.icc", so the second call replaces the first press
  // under the same name.
  const auto put = [&](const char* press) {
    return TQorDB_ProcCopy(opened_, press, "Press.icc", true) == 0 ? TQor_ProcDBNew(opened_, "Press.icc")
                                                                   : nullptr;
  };
  const auto onFoil = [&](const std::shared_ptr<TProc>& press) {
    return Print(*TQor_ProcCopyWithBackground(press, Foil(0.6)), halftone_);
  };
  const auto former = put(kPress), present = put("Uncoated press.icc");
  // The handle of the replaced press must still print as it did. A foil process found by name
  // alone would mix up the two presses.
  EXPECT_EQ(onFoil(former), onFoil(onPaper_)) << "it was replaced";
  EXPECT_NE(onFoil(present), onFoil(onPaper_));

  const auto ink = [&](const char* name) {
    return library_->GetInkDatabase()->NewInkByName("process", name);
  };
  const auto oneInk = [&](const char* name) {
    return library_->GetProcFac()->MakeProc({.inks = {ink(name)}, .alwaysNew = true});
  };
  const auto changed = oneInk("Cyan"), yellow = oneInk("Yellow");
  // Printing here also makes the foil process of the cyan one, before its ink is changed. Without
  // it the last check could not notice a process that was kept from before the change.
  EXPECT_NE(onFoil(changed), onFoil(yellow));
  ASSERT_EQ(TQor_ProcSetInks(changed, {{"process", "Yellow"}}), 0);
  EXPECT_EQ(onFoil(changed), onFoil(yellow));
}

// Files of processes have no room for them.
TEST_F(ProcessBackgrounds, AreKeptByProfilesAlone) {
  // A refusal must leave nothing behind: neither a process "copy.icc" in the library nor a file at
  // the path of the export.
  const auto onFoil = TQor_ProcCopyWithBackground(onPaper_, Foil(0.3));
  TQor_TakeMessages();
  EXPECT_EQ(TQor_ProcSave(onFoil, "copy.icc"), -1);
  EXPECT_THAT(TQor_TakeMessages(), testing::HasSubstr("another ground"));
  EXPECT_FALSE(opened_->Get()->GetProcFac()->FindProc("copy.icc"));
  EXPECT_NE(TQor_ProcExport(onFoil, (sample_.root / "copy").c_str()), 0);
  EXPECT_FALSE(ReadFile(sample_.root / "copy"));

  // The ground is now part of the profile's own colours, so it survives saving. The tolerance of
  // 0.5 allows for what is lost on the way through a profile.
  const auto profile = TQor_ProcMakeICCProfile(onFoil);
  ASSERT_EQ(TQor_ProcSave(profile, "on foil.icc"), 0);
  EXPECT_THAT(Print(*TQor_ProcDBNew(opened_, "on foil.icc"), halftone_),
              Pointwise(DoubleNear(0.5), Print(*onFoil, halftone_)));
}

}  // namespace
