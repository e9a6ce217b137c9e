/*
 * Builds processes from lists of inks, and inks from processes, and checks when an existing object
 * is given back instead of a new one. A list is first held against what the library has: an equal
 * process, or a press of the given name that contains the inks, is used again. In the other
 * direction a process tells the inks it was made of, or measured inks stand for those of a
 * profile. Handles are compared directly throughout, so equal content in another object would not
 * pass.
 */
#include <gmock/gmock.h>

#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "process/tprocfac.h"
#include "support/sample_library.h"
#include "tqor/process.h"

using testing::ElementsAre;
using TQor::InkInfo;
using TQor::OverprintModel;

namespace {

class ProcessesOfInks : public testing::Test {
 protected:
  static constexpr const char* kPress = "ISOCoated_v2_eci.icc";

  InkHandle Known(const char* name, const char* book = "process") const {
    return library_->GetInkDatabase()->NewInkByName(book, name);
  }
  std::shared_ptr<TProc> New(const std::vector<InkHandle>& inks, const char* name, int black = -1) const {
    return TQor_ProcNew(opened_, inks, black, name, nullptr, 0, nullptr, false);
  }

  const SampleCopy sample_;
  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(sample_.root.string());
  const std::shared_ptr<TLibrary> library_ = opened_->Get();
  const InkHandle cyan_ = Known("Cyan"), magenta_ = Known("Magenta"), yellow_ = Known("Yellow"),
                  black_ = Known("Black"), orange_ = Known("Orange", "ClassicColors");
};

// A second request for the same inks gives the first process, and its new name "Other" is ignored.
// Names are found whatever their case, as "two" shows.
TEST_F(ProcessesOfInks, AreMadeOnce) {
  char name[256];
  const auto proc = TQor_ProcNew(opened_, {cyan_, orange_}, -1, "Two", name, sizeof name, nullptr, false);
  ASSERT_TRUE(proc);
  EXPECT_STREQ(name, "Two");
  EXPECT_EQ(New({cyan_, orange_}, "Other"), proc);
  EXPECT_EQ(TQor_ProcDBNew(opened_, "two"), proc);

  // Each of these differs from the first request in one thing: the order of the inks, the place of
  // black, the overprint model, or the demand for a new process.
  const std::shared_ptr<TProc> others[] = {
      New({orange_, cyan_}, "a"),
      New({cyan_, orange_}, "b", 1),
      TQor_ProcNew(opened_, {cyan_, orange_}, -1, "c", nullptr, 0, nullptr, OverprintModel::Generic),
      TQor_ProcNew(opened_, {cyan_, orange_}, -1, "Two", name, sizeof name, nullptr, true),
  };
  for (const auto& other : others) {
    ASSERT_TRUE(other);
    EXPECT_NE(other, proc) << TQor_ProcGetName(other);
  }
  // The new process can't have the name it asked for, so the buffer tells the one it got, while
  // the proposed name stays "Two".
  EXPECT_STRNE(name, "Two");  // which is taken
  EXPECT_STREQ(TQor_ProcGetProposedName(others[3]), "Two");

  // The call returns the former setting, so the first gives false and the second true. While the
  // search is off, equal inks make a new process.
  EXPECT_FALSE(TQor_ProcFacDisableDBSearch(opened_, true));
  EXPECT_NE(New({cyan_, orange_}, "Other"), proc);
  EXPECT_TRUE(TQor_ProcFacDisableDBSearch(opened_, false));
}

// All inks of the press under its name give the press itself, and some of them give a part whose
// ids point into it: black and cyan are 3 and 0. Orange is not among them, so that list becomes a
// process of inks.
TEST_F(ProcessesOfInks, CanBePartsOfAProcess) {
  const auto press = TQor_ProcDBNew(opened_, kPress);
  EXPECT_EQ(New({cyan_, magenta_, yellow_, black_}, kPress, 3), press);
  const auto part = New({black_, cyan_}, kPress);
  EXPECT_EQ(part->GetBaseProc(), press);
  EXPECT_THAT(part->GetHeader().inkIds, ElementsAre(3, 0));
  EXPECT_TRUE(New({cyan_, orange_}, kPress)->IsInkProc());

  // From now on a part must keep the order of the press. Cyan and black are 0 and 3 and still fit;
  // yellow and cyan are 2 and 0 and become a process of inks.
  TQor_ProcRespectInkOrder(opened_);
  EXPECT_EQ(New({cyan_, black_}, kPress)->GetBaseProc(), press);
  EXPECT_TRUE(New({yellow_, cyan_}, kPress)->IsInkProc());
}

TEST_F(ProcessesOfInks, NeedInksAndAModel) {
  EXPECT_FALSE(New({}, "none"));
  EXPECT_FALSE(New({cyan_, nullptr}, "none"));
  EXPECT_FALSE(TQor_ProcNew(opened_, {cyan_}, -1, "none", nullptr, 0, nullptr, OverprintModel::Gravure));
  EXPECT_FALSE(TQor_ProcNew(nullptr, {cyan_}, -1, "none", nullptr, 0, nullptr, false));
  // The refused requests used this name, and none of them may have left a process under it.
  EXPECT_FALSE(TQor_ProcDBNew(opened_, "none"));
}

TEST_F(ProcessesOfInks, AreMadeForInkSets) {
  const auto proc = TQor_ProcNewForInkSet(opened_, TQor::InkSet::CMYKO);
  ASSERT_TRUE(proc);
  EXPECT_EQ(TQor_ProcGetKInk(proc), 3);
  EXPECT_THAT(TQor_ProcGetInks(proc), ElementsAre(cyan_, magenta_, yellow_, black_, orange_));
  EXPECT_EQ(TQor_ProcToInks(proc), TQor_ProcGetInks(proc));
  EXPECT_FALSE(TQor_ProcNewForInkSet(opened_, TQor::InkSet::UserDefined));
}

TEST_F(ProcessesOfInks, GiveTheirColoursToInks) {
  const auto factory = library_->GetProcFac();
  const auto press = factory->MakeProc(kPress);
  std::array<double, 3> lab;
  ASSERT_EQ(press->ToLab(std::vector{0.0, 1.0, 1.0, 1.0}, lab, {}), 0);
  // Values out of range are clamped: -1 becomes 0 and 2 becomes 1, so this is the solid cyan that
  // was asked for above.
  const auto ink = factory->MakeInkFromProcessValues(kPress, std::vector{-1.0, 1.0, 2.0, 1.0}, 0.5);
  ASSERT_TRUE(ink);
  // The limit is a hair over 0.0005, the most that rounding to three decimals can change.
  EXPECT_THAT(*ink->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
              testing::Pointwise(testing::DoubleNear(0.0005001), lab));
  EXPECT_EQ(ink->GetOpacity(), 0.5);
  // The name "lab" stands for no process: its three values are the colour itself.
  EXPECT_THAT(factory->MakeInkFromProcessValues("lab", std::vector{50.0, -20.0, 30.0})
                  ->GetInkOnWhite()
                  ->GetStoredValues(),
              ElementsAre(50, -20, 30));
  // Two values don't fit a press of four inks, and are refused rather than filled up.
  EXPECT_FALSE(factory->MakeInkFromProcessValues(kPress, std::vector{1.0, 1.0}));
  EXPECT_FALSE(factory->MakeInkFromProcessValues("none", std::vector{1.0, 1.0}));
}

// What the inks of a process without spectra look like is told by another one.
TEST_F(ProcessesOfInks, AreDescribedByMeasuredInks) {
  // It is another one that tells which inks these are.
  constexpr const char *kMeasured = "CMYKOGV_ClassicColors", *kAside = "Aside";
  TProcFac& factory = *library_->GetProcFac();
  const auto press = TQor_ProcDBNew(opened_, kPress);
  // The measured process is moved out of the way under another name. Though the copy has the same
  // content, it does not count, so the press has no inks to tell.
  ASSERT_EQ(factory.ProcCopy(kMeasured, kAside, false), 0);
  ASSERT_EQ(factory.RemoveProc(kMeasured, TProcFac::InUse::removeToo), 0);
  EXPECT_TRUE(TQor_ProcToInks(press).empty());
  // Once the process is back under its own name, the same press handle must find the inks. The
  // empty answer from before may not have been remembered.
  ASSERT_EQ(factory.ProcCopy(kAside, kMeasured, false), 0);
  const auto inks = TQor_ProcToInks(press);
  ASSERT_EQ(inks.size(), 4);
  for (int i = 0; i < 4; ++i) {
    EXPECT_TRUE(inks[i]->IsRealInk());
    EXPECT_EQ(inks[i]->GetBookName(), "nonsaveable");
    std::vector<double> device(4, 1.0);
    // Prints the solid of one ink alone, the others being 1, and compares it with the colour of
    // the ink found for that place.
    device[i] = 0;
    std::array<double, 3> lab;
    ASSERT_EQ(press->ToLab(device, lab, {}), 0);
    EXPECT_THAT(*inks[i]->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
                testing::Pointwise(testing::DoubleNear(0.1), lab));
  }
  // Asking again gives the same ink objects, and a part gives those of the whole press, in the
  // order of the part.
  EXPECT_EQ(TQor_ProcToInks(press), inks);
  EXPECT_THAT(TQor_ProcToInks(library_->GetProcFac()->MakeProc(kPress, std::vector{3, 0})),
              ElementsAre(inks[3], inks[0]));
}

}  // namespace
