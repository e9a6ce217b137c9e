/*
 * Checks what a new colour strategy of each of the four kinds starts with, and how it reacts when
 * its destination press changes. The strategies come from a sample library and the expectations
 * stand in tables with one row per kind, read through a reference to the live settings. The first
 * test works on a bare library instead, to show that creating a strategy needs no processes and
 * that their lack is reported only on loading. The last one adds a seven-ink press to the library
 * before any strategy can name it.
 */
#include "platform/text/messages.h"
#include "process/filter_press.h"
#include "process/tproc_registration.h"
#include "strategies.h"
#include "support/library_tree.h"

using enum TQor::ColTransfType;
using Black = TQor::BlackGeneration;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using Type = TQor::ColTransfType;
using Update = TQor::ColTransfProfileUpdateSettings;
using TQor::CmykPolicy;

namespace {

// The library must already hold the first name. The second becomes known only once AddManyInkPress
// has run.
constexpr const char *kMeasured = "crom_offs", *kMeasuredSeven = "Measured press";

// What no sample process is: a press with many inks that was measured as a whole.
class ManyInkPress : public FilterPress {
 public:
  // The ink count of 7 reaches the base class first, so StandardInksOf already sees a press with
  // its final number of inks.
  explicit ManyInkPress(std::shared_ptr<TLibrary> library) : FilterPress(std::move(library), 7) {
    SetName(kMeasuredSeven);
    SetInks(StandardInksOf(*this));
  }
  bool IsMCProc() const override { return true; }
};

// gtest builds a new fixture, and with it a new StrategyLibrary object, for each test.
class StrategyKinds : public testing::Test {
 protected:
  // Returns void because ASSERT_EQ leaves the function with a plain return. That ends this helper,
  // not the test that called it.
  void AddManyInkPress() const {
    const auto processes = library_.Get()->GetProcFac();
    const auto press = std::make_shared<ManyInkPress>(library_.Get());
    // The registration is in place before KeepProc receives the press; KeepProc answers 0 when it
    // has taken it.
    press->SetRegistration(processes->FindRegAndBuild(TProcRegAndBuild::Kind::Index, "cmn"));
    ASSERT_EQ(processes->KeepProc(press), 0);
  }

  const StrategyLibrary library_;
};

TEST(NewStrategies, WaitForProcessesThatTheLibraryLacks) {
  const LibraryTree tree;
  const auto library = tree.Open();
  for (const Type type : {Classic, Orlend, Digital, Proof}) {
    SCOPED_TRACE(static_cast<int>(type));
    // Empties the log, so that the messages of the previous kind are not blamed on this one.
    TakeMessages();
    const auto strategy = TColTransf::New(library->Get()->GetSharedPtr(), type);
    EXPECT_EQ(strategy->GetError().text, "");
    for (const LoggedMessage& message : TakeMessages()) ADD_FAILURE() << message.text;
    EXPECT_FALSE(strategy->LoadDstProc());
    // The loop above has already taken what New logged, so a message found here comes from
    // LoadDstProc.
    EXPECT_FALSE(TakeMessages().empty()) << "whoever needs one is told";
  }
}

TEST_F(StrategyKinds, BeginInTheirOwnWay) {
  // Classic is the one kind that starts with FromSettings, and Orlend the one without a source.
  // The CMYK policy has no column because it is Always for all four.
  const struct {
    Type type;
    Policy policy;
    const char *product, *source;
    TQor::ColTransfMatch match;
    int convertsOpaqueInks, refineFlags;
    double maxBackgroundDeltaE;
  } cases[] = {
      {Classic, Policy::FromSettings, "dorvu", kCoated, TQor::ColTransfMatch::Inks, 1, 0, -1},
      {Orlend, Policy::Cached, "coltrfrmpl", "", TQor::ColTransfMatch::Solids, 0, 3, -1},
      {Digital, Policy::Cached, "coltrfrmpl", kCoated, TQor::ColTransfMatch::Solids, 1, 11, -1},
      {Proof, Policy::Cached, "dorvu", kCoated, TQor::ColTransfMatch::Inks, 1, 13, 2},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(static_cast<int>(expected.type));
    const auto strategy = TColTransf::New(library_.Get(), expected.type);
    const StrategySettings& settings = strategy->GetSettings();
    EXPECT_EQ(settings.linkPolicy, expected.policy);
    EXPECT_EQ(settings.linkProduct, expected.product);
    EXPECT_EQ(settings.source, expected.source);
    EXPECT_EQ(settings.match, expected.match);
    EXPECT_EQ(settings.convertOpaqueInks, expected.convertsOpaqueInks);
    EXPECT_EQ(settings.maxBackgroundDeltaE, expected.maxBackgroundDeltaE);
    EXPECT_EQ(settings.process.cmykPolicy, CmykPolicy::Always);
    EXPECT_EQ(strategy->GetRefineColorBuildFlags(), expected.refineFlags);
    EXPECT_TRUE(strategy->IsUsable()) << strategy->GetError().text;
  }
}

// The next test shows that a press can bring its own black. Here the black is given explicitly, so
// it must win for all 4 kinds, 2 presses and 4 blacks, 32 strategies in all.
TEST_F(StrategyKinds, HaveTheBlackThatIsGiven) {
  for (const Type type : {Classic, Orlend, Digital, Proof})
    for (const char* const press : {kMeasured, kUncoated})
      for (const Black black : {Black::Black, Black::SameAmount, Black::SamePure, Black::Maximum}) {
        const auto strategy = TColTransf::New(
            library_.Get(), type,
            {.product = "dorvu", .source = kCoated, .destination = press, .blackGeneration = black});
        EXPECT_EQ(strategy->GetSettings().process.blackGeneration, black)
            << press << ", kind " << static_cast<int>(type);
      }
}

TEST_F(StrategyKinds, FollowAPressWithMoreInks) {
  AddManyInkPress();
  // The first black columns hold after the change to seven inks, blackAfterwards after the return.
  // For Orlend the black goes to Maximum and then to Separation; the other kinds keep theirs on
  // the way back.
  const struct {
    Type type;
    Black black, specialBlack;
    CmykPolicy policy;
    bool smoothBlack;
    Black blackAfterwards;
  } cases[] = {
      {Classic, Black::SamePure, Black::Maximum, CmykPolicy::Always, false, Black::SamePure},
      {Orlend, Black::Maximum, Black::Maximum, CmykPolicy::Off, true, Black::Separation},
      {Digital, Black::SamePure, Black::Maximum, CmykPolicy::Always, false, Black::SamePure},
      {Proof, Black::SameAmount, Black::Maximum, CmykPolicy::Always, true, Black::SameAmount},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(static_cast<int>(expected.type));
    const auto strategy = library_.New(kCoated, kMeasured, expected.type);
    // One reference serves for the whole round, so the checks after each SetSrcDstProfiles see the
    // current values without asking again.
    const StrategySettings& settings = strategy->GetSettings();
    strategy->SetSrcDstProfiles(kCoated, kMeasuredSeven, {}, {}, {.Mode = Update::FromDestination});
    EXPECT_EQ(settings.process.blackGeneration, expected.black);
    EXPECT_EQ(settings.special.blackGeneration, expected.specialBlack);
    EXPECT_EQ(settings.process.cmykPolicy, expected.policy);
    // On the seven-ink press the special inks have policy Off for all kinds, whereas the process
    // inks do so for Orlend alone.
    EXPECT_EQ(settings.special.cmykPolicy, CmykPolicy::Off);
    EXPECT_EQ(settings.process.gcr->GetUseSmoothBlack(), expected.smoothBlack);

    // The model is set while the seven-ink press is still the destination. After the return to
    // kMeasured, Gravure may remain in a proof only.
    strategy->SetOverprintModel(TQor::OverprintModel::Gravure);
    strategy->SetSrcDstProfiles(kCoated, kMeasured, {}, {}, {.Mode = Update::FollowInks});
    EXPECT_EQ(settings.process.blackGeneration, expected.blackAfterwards);
    EXPECT_EQ(settings.process.cmykPolicy, CmykPolicy::Always);
    EXPECT_EQ(settings.special.cmykPolicy, CmykPolicy::Always);
    // Only a proof has a link for all inks.
    EXPECT_EQ(settings.overprintModel == TQor::OverprintModel::Gravure, strategy->IsProof());
  }
}

}  // namespace
