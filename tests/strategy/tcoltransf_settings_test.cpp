/*
 * Changes strategies through their setters and checks what follows: whether a loaded device link
 * survives, whether other bytes are printed, how limits combine and what is told about missing
 * things. The fixture offers a library, one strategy and a live view of its settings; tests that
 * need a fresh start for each case make further strategies from the library. StoreLink puts a
 * named link into the library for the tests of the policy Named and has to run before they ask for
 * it. Print gives the bytes by which two states of a strategy are compared.
 */
#include <gmock/gmock.h>

#include "devicelink/tproc_link_fac.h"
#include "platform/text/messages.h"
#include "strategies.h"

using Level = TQor::ColTransfRecalculateAdvItem;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using TQor::CmykPolicy;
using TQor::RenderingIntent;
using Type = TQor::ColTransfType;

namespace {

constexpr const char* kLink = "Back to coated";

class ChangedStrategy : public testing::Test {
 protected:
  // From uncoated paper to coated, while the strategies here go the other way.
  void StoreLink() const {
    // The link gets its name before it is stored, since tests look it up by kLink. Intent and
    // black point compensation are the values that TakesTheSettingsOfANamedLink expects to find in
    // the strategy later. A failing ASSERT here only leaves this function; the calling test goes
    // on.
    const auto links = library_.Get()->GetProcLinkFac();
    const auto processes = library_.Get()->GetProcFac();
    const auto link =
        links->MakeProcLink("dorvu", processes->MakeProc(kUncoated), processes->MakeProc(kCoated),
                            {.intent = RenderingIntent::Saturation, .blackPointCompensation = true});
    link->SetName(kLink);
    ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
  }

  // The order of these members matters, as each one is made from the one before. GoogleTest builds
  // a new fixture for each test, so what one test stores in the library is not passed on through
  // it.
  const StrategyLibrary library_;
  const std::shared_ptr<TColTransf> strategy_ = library_.New();
  // A reference, not a copy: it shows each later change of strategy_ without being fetched again.
  const StrategySettings& settings_ = strategy_->GetSettings();
};

TEST_F(ChangedStrategy, KeepsItsLinkWhereTheChangeDoesNotMatter) {
  const struct {
    const char* name;
    std::function<void(TColTransf&)> change;
    // Whether GetProcLink still returns a link after the change. Names that differ only in upper
    // and lower case, such as "DORVU", count as unchanged, and a black set that cannot be found
    // returns -1 and leaves the link in place.
    bool keepsLink;
  } cases[] = {
      {"same light", [](TColTransf& s) { s.SetIlluminantName("cie illuminant d50"); }, true},
      {"other light", [](TColTransf& s) { s.SetIlluminantName("CIE Illuminant D65"); }, false},
      {"same processes",
       [](TColTransf& s) { s.SetSrcDstProfiles("isocoated_v2_ECI.icc", kUncoated, {}, {}, {}); }, true},
      {"other press", [](TColTransf& s) { s.SetSrcDstProfiles(kCoated, kSevenInks, {}, {}, {}); }, false},
      {"same product", [](TColTransf& s) { s.SetDeviceLinkPolicy(Policy::FromSettings, "DORVU", {}); }, true},
      {"other policy", [](TColTransf& s) { s.SetDeviceLinkPolicy(Policy::Cached, {}, {}); }, false},
      {"tolerance for process inks", [](TColTransf& s) { s.SetCMYKPolicy(CmykPolicy::WithinTolerance); },
       true},
      {"default black", [](TColTransf& s) { s.SetProcessGCRParam(nullptr); }, true},
      {"unknown black", [](TColTransf& s) { EXPECT_EQ(s.SetProcessGCRByName("nothing"), -1); }, true},
      {"black without a name", [](TColTransf& s) { EXPECT_EQ(s.SetProcessGCRByName(""), -1); }, true},
      {"strong black", [](TColTransf& s) { EXPECT_EQ(s.SetProcessGCRByName("gcr strong"), 0); }, false},
      {"spot colours", [](TColTransf& s) { s.SetConvertOpaqueInks(0); }, true},
  };
  for (const auto& [name, change, keepsLink] : cases) {
    const auto strategy = library_.New();
    // The link must be loaded before the change; otherwise GetProcLink could be null for a reason
    // that has nothing to do with it. A new strategy for each case keeps a dropped link from
    // affecting the next.
    ASSERT_EQ(strategy->LoadCMYKProcLink({}), 0);
    change(*strategy);
    EXPECT_EQ(strategy->GetProcLink() != nullptr, keepsLink) << name;
  }
}

// Solids, tints and overprints of process and spot inks, one colour after the other.
std::vector<std::uint8_t> Print(TColTransf& strategy) {
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  std::vector<InkHandle> ofJob;
  for (const auto& [book, ink] : {std::pair{"process", "Cyan"},
                                  {"process", "Yellow"},
                                  {"process", "Black"},
                                  {"pms1000c", "Petrol"},
                                  {"ClassicColors", "Blue"}})
    ofJob.push_back(inks->NewInkByName(book, ink));
  // Eight colours of five bytes, in the order Cyan, Yellow, Black, Petrol, Blue. The first, 255
  // 200 0 0 0, is Cyan with Yellow; the fourth and fifth are Petrol at 255 and at 120; the last, 0
  // 0 100 200 90, puts Black, Petrol and Blue over each other.
  const std::vector<std::uint8_t> colours{255, 200, 0, 0,   0,   120, 60, 90, 0, 0,   0,   0, 230, 0,
                                          0,   0,   0, 0,   255, 0,   0,  0,  0, 120, 0,   0, 0,   0,
                                          0,   255, 0, 150, 0,   130, 0,  0,  0, 100, 200, 90};
  // Seven channels are enough for the largest press used here. Every result has 8 * 7 = 56 bytes,
  // also for a press of four inks, so results can be compared as a whole.
  constexpr int kInks = 5, kMostChannels = 7;
  const auto job =
      strategy.PrepareJob({.inks = ofJob, .inStep = kInks, .outStep = kMostChannels, .makesTables = false});
  // An empty vector stands for a job that could not be prepared. The caller checks its first print
  // for this and then shows the error of the strategy.
  if (!job) return {};
  const int count = static_cast<int>(colours.size()) / kInks;
  std::vector<std::uint8_t> printed(count * kMostChannels);
  EXPECT_EQ(job->ConvertAligned(colours.data(), printed.data(), count), 0);
  return printed;
}

// Settings of proofs and of tables have tests of their own. Where one has no effect, its header says so.
TEST_F(ChangedStrategy, PrintsOtherInksByEachSetting) {
  constexpr const char *kMeasured = "crom_offs", *kSevenMeasured = "CMYKOGV_ClassicColors";
  constexpr auto kAlongHue = TQor::GamutMapping::AlongHue;
  const TQor::InkInfo petrol("pms1000c", "Petrol"), cyan("process", "Cyan");
  using Change = std::function<void(TColTransf&)>;
  // Used in two ways: as the change of the case "intent", and as the beginning of the case
  // "substrate", because a Classic strategy keeps its substrate only with absolute colours.
  const Change absolute = [](TColTransf& s) { s.SetRenderingIntent(RenderingIntent::Absolute); };
  const struct {
    const char* name;
    Type type;
    const char* press;
    // The optional begin runs before the first print, although it stands after change. It brings
    // the strategy into a state in which the change can have an effect; left out, it is an empty
    // function, which tests as false.
    Change change, begin{};
  } cases[] = {
      {"source", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetSrcDstProfiles(kSevenInks, kUncoated, {}, {}, {}); }},
      {"intent", Type::Classic, kUncoated, absolute},
      {"substrate", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetOverruleSubstrateColor("pms1000c", "Moss"); }, absolute},
      {"black", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetBlackGeneration(TQor::BlackGeneration::Black); }},
      {"special black", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetSpecialBlackGeneration(TQor::BlackGeneration::Maximum); }},
      {"black set", Type::Classic, kUncoated, [](TColTransf& s) { s.SetProcessGCRByName("GCR strong"); }},
      {"special black set", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetSpecialGCRByName("GCR strong"); }},
      {"table of the profile", Type::Classic, kUncoated, [](TColTransf& s) { s.SetProcessUseB2A(false); }},
      {"table for special inks", Type::Classic, kUncoated, [](TColTransf& s) { s.SetSpecialUseB2A(false); }},
      {"black point", Type::Classic, kUncoated, [](TColTransf& s) { s.SetBlackPointCompensation(true); }},
      {"dot gain", Type::Classic, kUncoated, [](TColTransf& s) { s.SetDefaultDGC("gain15"); }},
      {"dot gain of an ink", Type::Classic, kUncoated,
       [&](TColTransf& s) { s.SetInkBasedDGC(petrol, "gain15"); }},
      {"tuning", Type::Classic, kUncoated, [&](TColTransf& s) { s.SetTuningCurve(cyan, "gain15"); }},
      {"linear tints", Type::Orlend, kUncoated, [](TColTransf& s) { s.SetLinearizeSpotColors(true); }},
      {"policy", Type::Classic, kSevenMeasured,
       [](TColTransf& s) { s.ChooseCMYKPolicy(CmykPolicy::Always); }},
      {"special policy", Type::Orlend, kSevenMeasured,
       [](TColTransf& s) { s.SetCMYKPolicyForSpecialInks(CmykPolicy::Always, 0); }},
      {"gamut", Type::Classic, kMeasured, [](TColTransf& s) { s.SetGamutMappingTechnique(kAlongHue); },
       [](TColTransf& s) { s.SetSrcDstProfiles(kSevenInks, kMeasured, {}, {}, {}); }},
      {"special gamut", Type::Classic, kMeasured,
       [](TColTransf& s) { s.SetGamutMappingTechniqueForSpecialInk(kAlongHue); }},
      {"most ink", Type::Classic, kUncoated, [](TColTransf& s) { s.SetMaxCoverage(150); }},
      {"unified link", Type::Digital, kSevenMeasured,
       [](TColTransf& s) { s.SetForceUseUnifiedDeviceLinksForProcess(true); }},
      {"difference", Type::Orlend, kUncoated,
       [](TColTransf& s) { s.SetDifferenceFunction(TQor::DifferenceFunction::CIE2000); }},
      {"match", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids); }},
      {"overprints", Type::Classic, kUncoated,
       [](TColTransf& s) { s.SetOverprintModel(TQor::OverprintModel::Generic); }},
  };
  // Keeps the print before the change, so that cases with the same start need only one. The key
  // knows whether there was a begin, but not which: two cases with different begins for the same
  // kind and press would share an entry and must not be added as they are.
  std::map<std::tuple<Type, std::string_view, bool>, std::vector<std::uint8_t>> before;
  for (const auto& [name, type, press, change, begin] : cases) {
    const auto strategy = library_.New(kCoated, press, type);
    if (begin) begin(*strategy);
    // Looking up a new key puts in an empty vector, and that is how the next line knows that this
    // start has not been printed yet. As printed is a reference, the result stays in the map.
    auto& printed = before[{type, press, begin != nullptr}];
    if (printed.empty()) printed = Print(*strategy);
    ASSERT_FALSE(printed.empty()) << name << ": " << strategy->GetError().text;
    change(*strategy);
    EXPECT_NE(Print(*strategy), printed) << name;
  }
}

TEST_F(ChangedStrategy, TakesTheSettingsOfANamedLink) {
  StoreLink();
  strategy_->SetDeviceLinkPolicy(Policy::Named, "dorvu", kLink);
  // The named link decides about the processes: the strategy was made from coated to uncoated and
  // now begins at uncoated, as the link does.
  EXPECT_EQ(strategy_->GetSrcDstProfileNames().source, kUncoated);
  EXPECT_EQ(settings_.intent, RenderingIntent::Saturation);
  EXPECT_TRUE(settings_.blackPointCompensation);

  // These are the processes that the link has already, so it stays. The next call asks for others,
  // which the link cannot serve; the strategy then gives it up and goes on with the policy
  // FromSettings.
  strategy_->SetSrcDstProfiles(kUncoated, kCoated, {}, {}, {});
  EXPECT_EQ(settings_.linkName, kLink);
  strategy_->SetSrcDstProfiles(kCoated, kUncoated, {}, {}, {});
  EXPECT_EQ(settings_.linkPolicy, Policy::FromSettings);
  EXPECT_EQ(strategy_->GetSrcDstProfileNames().source, kCoated);
}

TEST_F(ChangedStrategy, KeepsToTheLimitsOfItsNamedLinkBesideItsOwn) {
  const auto links = library_.Get()->GetProcLinkFac();
  const auto processes = library_.Get()->GetProcFac();
  const auto source = processes->MakeProc(kCoated), press = processes->MakeProc(kSevenInks);
  // False marks a channel that may not be used. Index 5 is the ink that the strategy itself
  // excludes through SetInksForMC below; the link "Limited" excludes index 4.
  const std::vector<bool> ownMask{true, true, true, true, true, false, true};
  const auto limited = links->MakeProcLink(
      "dorvu", source, press, {.inkMask = {true, true, true, true, false, true, true}, .maxCoverage = 200});
  const auto free = links->MakeProcLink("dorvu", source, press, {});
  limited->SetName("Limited"), free->SetName("Free");
  // The limit of the strategy and the one in force beside a link limited to 200. The smaller one
  // wins: 150 stays 150 and 250 becomes 200. Zero means no limit, so 0 gives 200 and not 0.
  for (const auto& [own, together] : {std::pair{0, 200}, {150, 150}, {250, 200}}) {
    const auto strategy = library_.New(kCoated, kSevenInks);
    strategy->SetMaxCoverage(own);
    strategy->SetInksForMC({press->GetInkInfo()[5]}, {}, {});
    strategy->SetDeviceLinkPolicy(Policy::Named, "dorvu", "Free");
    EXPECT_EQ(strategy->GetMaxCoverage(), own);
    EXPECT_EQ(strategy->GetMcChannelMask(), ownMask);
    strategy->SetDeviceLinkPolicy(Policy::Named, "dorvu", "Limited");
    // A channel is open only if both allow it, so the two exclusions at 4 and 5 add up.
    const std::vector<bool> mask{true, true, true, true, false, false, true};
    EXPECT_EQ(strategy->GetMaxCoverage(), together);
    EXPECT_EQ(strategy->GetMcChannelMask(), mask);
    // It goes on between the processes of the link, without it.
    strategy->SetDeviceLinkPolicy(Policy::Cached, {}, {}, TColTransf::NamedLink::keepProcesses);
    // Here the settings themselves are read: giving up the link with keepProcesses writes the
    // combined limits into the strategy, so an own limit of 250 has become 200.
    EXPECT_EQ(strategy->GetSettings().maxCoverage, together);
    EXPECT_EQ(strategy->GetMcChannelMask(), mask);
  }
}

TEST_F(ChangedStrategy, HasOneAnswerForItsProcessesOnASubstrate) {
  StoreLink();
  strategy_->SetDeviceLinkPolicy(Policy::Named, "dorvu", kLink);
  ASSERT_EQ(strategy_->SetOverruleSubstrateColor("process", "Yellow"), 0);
  const std::string asked = strategy_->GetSrcDstProfileNames().source;
  ASSERT_TRUE(strategy_->GetSubstrateWfc());
  // Asking for the substrate in between must not change the answer, so the name given before
  // GetSubstrateWfc has to be the one given after it.
  EXPECT_EQ(strategy_->GetSrcDstProfileNames().source, asked);
}

TEST_F(ChangedStrategy, CanCopyItsNamedLinkToBeginWith) {
  StoreLink();
  // The first round finds the name "Mine" free and stores the copy under it. That copy stays in
  // the library, so the second round meets a name that is taken: the strategy does not get it, and
  // a message tells so.
  for (const bool isFree : {true, false}) {
    strategy_->SetName("Mine");
    strategy_->SetDeviceLinkPolicy(Policy::Named, "dorvu", kLink);
    // Empties the list of messages, so that the check at the end sees only those of the copying.
    TakeMessages();
    strategy_->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {}, TColTransf::NamedLink::copy);
    EXPECT_EQ(settings_.linkName, isFree ? "Mine" : "");
    EXPECT_EQ(library_.Get()->GetProcLinkFac()->IsProcLinkPresent("coltrfrmpl", "Mine"), true);
    EXPECT_EQ(TakeMessages().empty(), isFree);
  }
}

TEST_F(ChangedStrategy, KeepsTheProcessesOfTheLinkThatItWasMadeOver) {
  StoreLink();
  for (const Type type : {Type::Classic, Type::Orlend, Type::Digital, Type::Proof}) {
    // Only the product and the name of the link are given, so both processes have to come from the
    // link, whatever the kind of strategy.
    const auto strategy = TColTransf::New(library_.Get(), type, "dorvu", kLink, TQor::Resolution{1});
    const auto names = strategy->GetSrcDstProfileNames();
    EXPECT_EQ(names.source, kUncoated) << static_cast<int>(type);
    EXPECT_EQ(names.destination, kCoated) << static_cast<int>(type);
  }
}

TEST_F(ChangedStrategy, ConvertsInksAnewThatThePressLacks) {
  const std::array ownValues{0.9, 0.8, 0.7, 1.};
  ASSERT_EQ(strategy_->AdvItemAdd(-1, {TQor::InkInfo("ClassicColors", "Orange"), ownValues},
                                  TQor::ColTransfInkOption::CustomValues),
            0);
  ASSERT_EQ(strategy_->SetInksForMC({TQor::InkInfo(TQor::InkSetInk::Black)}, {}, {}), 0);
  std::vector<std::pair<int, int>> steps;
  // Notes each report as a pair of total and done, so that the check at the end also covers how
  // often it was called.
  const auto progress = [&](int total, int done) { steps.emplace_back(total, done); };
  const struct {
    const char* press;
    TQor::ColTransfInkOption option;
    std::size_t leftFree;
  } cases[] = {{kSevenInks, TQor::ColTransfInkOption::CustomValues, 1},
               {kScreen, TQor::ColTransfInkOption::OutputProfile, 0}};
  // Both cases use the same strategy, so their order matters: the second one starts from the press
  // of seven inks. There the item keeps its custom values; on kScreen it changes to OutputProfile
  // and no ink is left in mcInks, even though the level is None.
  for (const auto& [press, option, leftFree] : cases) {
    strategy_->SetSrcDstProfiles(kCoated, press, Level::None, progress, {});
    EXPECT_EQ(settings_.items.at(0).option, option) << press;
    EXPECT_EQ(settings_.mcInks.size(), leftFree) << press;
  }
  // One report for each change of press, and each of them is one of one, as the strategy has a
  // single item.
  EXPECT_THAT(steps, testing::ElementsAre(std::pair(1, 1), std::pair(1, 1)));
}

TEST_F(ChangedStrategy, ShowsItsSubstrateInAbsoluteColoursAlone) {
  TakeMessages();
  EXPECT_EQ(strategy_->SetOverruleSubstrateColor("process", "Beige"), -1);
  EXPECT_EQ(TakeMessages().back().text,
            "TColTransf::SetOverruleSubstrateColor : Unable to load the substrate color process Beige");
  // An unknown substrate is refused with -1 and a message, but the strategy can still be used.
  EXPECT_TRUE(strategy_->IsUsable());
  ASSERT_EQ(strategy_->SetOverruleSubstrateColor("PROCESS", "yellow"), 0);
  strategy_->SetRenderingIntent(RenderingIntent::Absolute);
  // The name was given as "yellow"; the settings hold it as the ink book spells it.
  EXPECT_EQ(settings_.substrate.GetInkName(), "Yellow");
  EXPECT_TRUE(strategy_->GetSubstrateWfc());
  // Leaving absolute colours drops the substrate from the settings too, so going back to Absolute
  // would not bring it back by itself.
  strategy_->SetRenderingIntent(RenderingIntent::Relative);
  EXPECT_TRUE(settings_.substrate.IsEmpty());
  EXPECT_FALSE(strategy_->GetSubstrateWfc());
}

TEST_F(ChangedStrategy, AcceptsCustomValuesThatItWouldPrintItself) {
  const auto own = strategy_->LabToDstValues(std::array{40., 2., 3.});
  ASSERT_TRUE(own);
  EXPECT_TRUE(strategy_->ValidateCustomValues(*own));
  // Three values do not fit a press of four inks.
  EXPECT_FALSE(strategy_->ValidateCustomValues(std::vector<double>(3, 0.5)));
  // A dark grey without black, of which the strategy makes some.
  EXPECT_FALSE(strategy_->ValidateCustomValues(std::array{0., 0.05, 0.05, 1.}));
}

TEST_F(ChangedStrategy, KeepsValuesOfStabilisingOptionsThatAreOff) {
  TStabilizePar par = settings_.stabilizePar;
  par.dropMin = {.isOn = false, .percentage = 7};
  strategy_->SetStabilizePar(par);
  // Switching an option off must not reset its number, so 7 is still there for when it is switched
  // on again.
  EXPECT_EQ(settings_.stabilizePar.dropMin.percentage, 7);
}

TEST_F(ChangedStrategy, HasNoRefinementByANameThatFilesCannotHold) {
  strategy_->SetProcLinkRefinementFile(std::string(199, 'r'));
  EXPECT_EQ(settings_.linkRefinement.size(), 199);
  // 199 characters are the most that a name may have. One more and the setting becomes empty: the
  // name is not cut to fit, and the one set before does not stay either.
  strategy_->SetProcLinkRefinementFile(std::string(200, 'r'));
  EXPECT_EQ(settings_.linkRefinement, "");
}

TEST_F(ChangedStrategy, TellsOfALightThatItsProcessesAreNotKnownUnder) {
  strategy_->SetIlluminantName("CIE Illuminant D65");
  EXPECT_EQ(
      strategy_->GetError().text,
      "TColTransf::SetIlluminantName : The colours of ISOCoated_v2_eci.icc are known under CIE Illuminant "
      "D50 alone, not under CIE Illuminant D65");
  // Setting the light only warns, and the strategy takes it. CheckValues reports the same mismatch
  // with isWarning false.
  EXPECT_TRUE(strategy_->GetError().isWarning);
  strategy_->SetIlluminantName("CIE Illuminant D50");
  EXPECT_EQ(strategy_->GetError().text, "");
}

TEST_F(ChangedStrategy, TellsAtOnceWhatTheLibraryLacks) {
  const TQor::InkInfo plum("pms1000c", "Plum");
  const struct {
    std::function<void(TColTransf&)> set;
    const char* told;
    // Only the lost source profile is an error, as without it there is nothing to convert from;
    // the other cases are told as warnings.
    bool isWarning = true;
  } cases[] = {
      {[](TColTransf& s) { s.SetSrcDstProfiles("Lost.icc", kUncoated, {}, {}, {}); },
       "TColTransf::LoadSrcProc : Unable to load strategy source profile Lost.icc", false},
      {[](TColTransf& s) { s.SetProcLinkRefinementFile("Warmer"); },
       "TColTransf::SetProcLinkRefinementFile : There is no device-link refinement \"Warmer\"."},
      {[](TColTransf& s) { s.SetDefaultDGC("gone"); },
       "TColTransf::SetDefaultDGC : There is no dot-gain curve \"gone\"."},
      {[&](TColTransf& s) {
         s.AddInkMapping({plum, {"goec", "Lost"}});
       },
       "TColTransf::AddInkMapping : There is no ink \"Lost\" in the book \"goec\"."},
      {[](TColTransf& s) {
         s.AddInkBookMapping({"goec", "Lost colours"});
       },
       "TColTransf::AddInkBookMapping : There is no ink book \"Lost colours\"."},
      {[](TColTransf& s) { s.SetDeviceLinkPolicy(Policy::Named, "dorvu", "Lost"); },
       "TColTransf::SetDeviceLinkPolicy : There is no device link \"Lost\" of the product \"dorvu\"."},
  };
  for (const auto& [set, told, isWarning] : cases) {
    const auto strategy = library_.New();
    const std::string before = strategy->GetContentHash();
    set(*strategy);
    EXPECT_EQ(strategy->GetError().text, told);
    EXPECT_EQ(strategy->GetError().isWarning, isWarning) << told;
    // The hash must change although something is missing: the setter tells of it, but keeps the
    // value instead of ignoring the call.
    EXPECT_NE(strategy->GetContentHash(), before) << told;
  }
}

// For these two kinds the substrate counts with each of the intents tried here, unlike in a
// Classic strategy, which empties it when it leaves absolute colours.
TEST_F(ChangedStrategy, PrintsOnASubstrateByAnyIntent) {
  for (const Type type : {Type::Orlend, Type::Proof}) {
    std::vector<std::uint8_t> printed[2];
    for (const bool isAbsolute : {false, true}) {
      const auto strategy = library_.New(kCoated, kUncoated, type);
      if (isAbsolute) strategy->SetRenderingIntent(RenderingIntent::Absolute);
      strategy->SetOverruleSubstrateColor("pms1000c", "Sand");
      // The flag is the index: false is 0, the print with the intent that a new strategy has, and
      // true is 1, the print with Absolute.
      printed[isAbsolute] = Print(*strategy);
    }
    EXPECT_EQ(printed[false], printed[true]) << static_cast<int>(type);
  }
}

}  // namespace
