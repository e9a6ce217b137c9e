/*
 * Checks the functions through which hosts set up a colour strategy. A fixture gives each test a
 * library and a new strategy; most tests set values, read them back and look at the error text
 * that the strategy keeps. The empty handle is tried as well: setters that report a number answer
 * -1, and getters answer with null, zero or a default. The last tests print a few colours and
 * compare the bytes, so a setting that is stored but doesn't reach the output fails there.
 */
#include <gmock/gmock.h>

#include <array>
#include <cstdlib>
#include <limits>
#include <map>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "strategy/strategies.h"
#include "tqor/clean_colors.h"
#include "tqor/strategy.h"
#include "tqor/strategy_archives.h"
#include "tqor/strategy_inks.h"
#include "tqor/strategy_settings.h"

using StrategyHandle = std::shared_ptr<TColTransf>;

namespace {

// Googletest makes a new object of this class for each test, so nothing that one test sets in
// strategy_ reaches another. library_ has to be declared before strategy_, because members are
// initialised in that order and New() is called on the library.
class HostsOfStrategies : public testing::Test {
 protected:
  // Gives a value to the strategy and reads it back. An empty strategy takes nothing and answers `ofEmpty`.
  template <class Set, class Get, class T>
  void ExpectKept(Set set, Get get, T value, T ofEmpty) const {
    // Some setters return nothing and others a number. The type of the call picks the branch at
    // compile time; the other one isn't instantiated, which matters because a void result can't be
    // handed to EXPECT_EQ.
    if constexpr (std::is_void_v<decltype(set(strategy_, value))>) {
      set(strategy_, value);
      set(nullptr, value);
    } else {
      EXPECT_EQ(set(strategy_, value), 0);
      EXPECT_EQ(set(nullptr, value), -1);
    }
    // This is read after the call with the empty handle, so it also shows that the call left
    // strategy_ alone.
    EXPECT_EQ(get(strategy_), value);
    EXPECT_EQ(get(nullptr), ofEmpty);
  }

  const StrategyLibrary library_;
  const StrategyHandle strategy_ = library_.New();
};

TEST_F(HostsOfStrategies, SetValuesAndFlags) {
  // In each of these calls the value that is set differs from the answer for an empty strategy, so
  // a getter that ignores its handle can't pass. A new entry should keep to this.
  ExpectKept(TQor_ColTransfSetProcLinkRefinementSpotColors, TQor_ColTransfGetProcLinkRefinementSpotColors,
             true, false);
  ExpectKept(TQor_ColTransfSetSpecialBlackGeneration, TQor_ColTransfGetSpecialBlackGeneration,
             TQor::BlackGeneration::Maximum, TQor::BlackGeneration::Separation);
  ExpectKept(TQor_ColTransfSetProcessUseB2A, TQor_ColTransfGetProcessUseB2A, true, false);
  ExpectKept(TQor_ColTransfSetSpecialUseB2A, TQor_ColTransfGetSpecialUseB2A, true, false);
  ExpectKept(TQor_ColTransfSetBlackPointCompensation, TQor_ColTransfGetBlackPointCompensation, true, false);
  ExpectKept(TQor_ColTransfSetUseOptimizedDGC, TQor_ColTransfGetUseOptimizedDGC, true, false);
  ExpectKept(TQor_ColTransfSetMaxCoverage, TQor_ColTransfGetMaxCoverage, 300, 0);
  ExpectKept(TQor_ColTransfSetForceUseUnifiedDeviceLinksForProcess,
             TQor_ColTransfGetForceUseUnifiedDeviceLinksForProcess, true, false);
  ExpectKept(TQor_ColTransfSetDifferenceFunction, TQor_ColTransfGetDifferenceFunction,
             TQor::DifferenceFunction::CIE2000, TQor::DifferenceFunction::CIE1976);
  ExpectKept(TQor_ColTransfSetMaxBackgroundDeltaEThreshold, TQor_ColTransfGetMaxBackgroundDeltaEThreshold,
             2.5, -1.);
  ExpectKept(TQor_ColTransfSetUnprofiledInksTintBehavior, TQor_ColTransfGetUnprofiledInksTintBehavior,
             TQor::UnprofiledInksTintBehavior::OfDestination, TQor::UnprofiledInksTintBehavior::OfInk);
  ExpectKept(TQor_ColtransfSetLinearizeSpotColors, TQor_ColtransfGetLinearizeSpotColors, true, false);
  ExpectKept(TQor_ColTransfSetConvertOpaqueInks, TQor_ColTransfGetConvertOpaqueInks, 1, 0);
  ExpectKept(TQor_ColTransfSetConvertUnregisteredInks, TQor_ColTransfGetConvertUnregisteredInks, 1, 0);

  // These write into a place of the host.
  const auto written = [](auto get, auto before) {
    // Turns a getter that writes through a pointer into one that returns its value, as ExpectKept
    // needs it. The inner function holds copies of get and before, since it is called after the
    // outer one has returned. The 7 it starts with is none of the expected values, so a getter
    // that writes nothing is noticed.
    return [=](const StrategyHandle& strategy) {
      auto value = before;
      get(strategy, &value);
      return value;
    };
  };
  ExpectKept(TQor_ColTransfSetInksOrSolidsMatch,
             written(TQor_ColTransfGetInksOrSolidsMatch, TQor::ColTransfMatch{7}),
             TQor::ColTransfMatch::Solids, TQor::ColTransfMatch::Inks);
  ExpectKept(TQor_ColTransfSetOverprintModel,
             written(TQor_ColTransfGetOverprintModel, TQor::OverprintModel{7}), TQor::OverprintModel::Generic,
             TQor::OverprintModel::Classic);
}

TEST_F(HostsOfStrategies, SetTexts) {
  using SetText = int (*)(StrategyHandle, const char*);
  using GetText = const char* (*)(StrategyHandle);
  // Does the same for getters of names and checks their result on the way: 0 for a strategy, -1
  // for the empty handle. In the second case the getter still has to write null, because "before"
  // left in place would fail the last check of the loop.
  const auto nameOf = [](auto get) {
    return [=](const StrategyHandle& strategy) {
      const char* name = "before";
      EXPECT_EQ(get(strategy, &name), strategy ? 0 : -1);
      return name;
    };
  };
  const struct {
    SetText set;
    // std::function can't choose among overloads, so the table casts the getters to GetText, which
    // names one exact signature.
    std::function<const char*(StrategyHandle)> get;
    const char* text;
  } cases[] = {
      {TQor_ColTransfSetIlluminantName, GetText(TQor_ColTransfGetIlluminantName), "CIE Illuminant D65"},
      {TQor_ColTransfSetProcLinkRefinementFile, GetText(TQor_ColTransfGetProcLinkRefinementFile), "Finer"},
      {TQor_ColTransfSetDefaultDGC, GetText(TQor_ColTransfGetDefaultDGCName), "More"},
      {TQor_ColTransfSetProcessGCRByName, nameOf(TQor_ColTransfGetProcessGCRName), "GCR light"},
      {TQor_ColTransfSetSpecialGCRByName, nameOf(TQor_ColTransfGetSpecialGCRName), "GCR strong"},
  };
  for (const auto& [set, get, text] : cases) {
    EXPECT_EQ(set(strategy_, text), 0) << text;
    EXPECT_STREQ(get(strategy_), text);
    EXPECT_EQ(set(nullptr, text), -1) << text;
    // EXPECT_EQ compares the pointer itself here: the answer is null and not an empty text.
    EXPECT_EQ(get(nullptr), nullptr) << text;
  }
}

TEST_F(HostsOfStrategies, ChooseProcessesAndLinks) {
  // All seven places start with values that none of the checks expect, so each check shows that
  // the getter has written there.
  const char *source = "before", *destination = "before", *illuminant = "before";
  auto intent = TQor::RenderingIntent::None;
  auto black = TQor::BlackGeneration::None;
  TQor::GamutMapping mapping{7}, specialMapping{7};
  const auto getInfo = [&](const StrategyHandle& strategy) {
    return TQor_ColTransfGetProfileInfo(strategy, &source, &destination, &illuminant, &intent, &black,
                                        &mapping, &specialMapping);
  };
  // The getter fills its places even when it answers -1: the names with null, the others with
  // defaults. A host that overlooks the result still finds defined values.
  EXPECT_EQ(getInfo(nullptr), -1);
  for (const char* name : {source, destination, illuminant}) EXPECT_EQ(name, nullptr);
  EXPECT_EQ(intent, TQor::RenderingIntent::Relative);
  EXPECT_EQ(black, TQor::BlackGeneration::Separation);
  EXPECT_EQ(mapping, TQor::GamutMapping{0});
  EXPECT_EQ(specialMapping, TQor::GamutMapping{0});

  // The empty handle goes through the same setters first. Their results aren't looked at, so for
  // that handle it is enough that the calls return.
  for (const auto& strategy : {StrategyHandle(), strategy_}) {
    TQor_ColTransfSetSrcDstProfiles(strategy, kUncoated, kCoated, {}, nullptr, nullptr, {});
    TQor_ColTransfSetRenderingIntent(strategy, TQor::RenderingIntent{1});  // the absolute one of older hosts
    TQor_ColTransfSetBlackGeneration(strategy, TQor::BlackGeneration::SamePure);
    TQor_ColTransfSetGamutMappingTechnique(strategy, TQor::GamutMapping::AlongHue);
    TQor_ColTransfSetGamutMappingTechniqueForSpecialInk(strategy, TQor::GamutMapping{2});
  }
  EXPECT_EQ(getInfo(strategy_), 0);
  EXPECT_STREQ(source, kUncoated);
  EXPECT_STREQ(destination, kCoated);
  // No light was named in the calls above; D50 is what the strategy has without one.
  EXPECT_STREQ(illuminant, "CIE Illuminant D50");
  EXPECT_EQ(intent, TQor::RenderingIntent::Absolute);
  EXPECT_EQ(black, TQor::BlackGeneration::SamePure);
  EXPECT_EQ(mapping, TQor::GamutMapping::AlongHue);
  EXPECT_EQ(specialMapping, TQor::GamutMapping{2});

  // Texts stay good while the strategy doesn't change.
  const char *again = nullptr, *link = "before", *product = "before";
  // Null is allowed for a name the caller doesn't want.
  EXPECT_EQ(TQor_ColTransfGetSrcDstProfileNames(strategy_, &again, nullptr, true), 0);
  // Two pointers are compared here, not two texts: both getters hand out the same characters in
  // memory instead of a new copy for each call.
  EXPECT_EQ(again, source);
  const auto orlend = TColTransf::New(library_.Get(), TQor::ColTransfType::Orlend);
  // This strategy was made without naming profiles. With false as the last argument the source
  // comes back as null; with true a name stands in, here kCoated for the destination.
  EXPECT_EQ(TQor_ColTransfGetSrcDstProfileNames(orlend, &source, &destination, false), 0);
  EXPECT_EQ(source, nullptr);
  EXPECT_EQ(TQor_ColTransfGetSrcDstProfileNames(orlend, &source, &destination, true), 0);
  EXPECT_STREQ(destination, kCoated);

  using Policy = TQor::ColTransfDeviceLinkPolicy;
  // For an empty strategy this getter returns a policy but leaves the name of the link as it was,
  // while TQor_ColTransfGetProfileInfo overwrites its places with null.
  EXPECT_EQ(TQor_ColTransfGetDeviceLinkPolicy(nullptr, &link, &product), Policy::FromSettings);
  EXPECT_STREQ(link, "before");
  for (const auto& strategy : {StrategyHandle(), strategy_})
    TQor_ColTransfSetDeviceLinkPolicy(strategy, Policy::Named, "orlend", "A link");
  // Mind the order: the setter takes the product before the link, the getter hands out the link
  // before the product. Both are texts, so the compiler doesn't notice when they are swapped.
  EXPECT_EQ(TQor_ColTransfGetDeviceLinkPolicy(strategy_, &link, &product), Policy::Named);
  EXPECT_STREQ(link, "A link");
  EXPECT_STREQ(product, "orlend");
}

TEST_F(HostsOfStrategies, SetBlackAndPolicies) {
  const auto set = TProcLinkGCRPar::NewDefault({.singleColorBlack = true});
  EXPECT_EQ(TQor_ColTransfSetProcessGCRParam(strategy_, set), 0);
  EXPECT_EQ(TQor_ColTransfGetProcessGCRParam(strategy_), set);
  EXPECT_EQ(TQor_ColTransfSetSpecialGCRParam(strategy_, set), 0);
  EXPECT_EQ(TQor_ColTransfGetSpecialGCRParam(strategy_), set);
  EXPECT_EQ(TQor_ColTransfSetProcessGCRParam(nullptr, set), -1);
  EXPECT_EQ(TQor_ColTransfSetSpecialGCRParam(nullptr, set), -1);
  // An empty strategy has no parameters to give, and the answer tests as false.
  EXPECT_FALSE(TQor_ColTransfGetProcessGCRParam(nullptr));
  EXPECT_FALSE(TQor_ColTransfGetSpecialGCRParam(nullptr));

  using TQor::CmykPolicy;
  for (const auto& strategy : {StrategyHandle(), strategy_})
    TQor_ColTransfSetCMYKPolicy(strategy, CmykPolicy::Off, CmykPolicy::WithinTolerance, 1.5);
  const auto expect = [](const StrategyHandle& strategy, CmykPolicy process, CmykPolicy special,
                         double tolerance) {
    // The start values 7, 7 and -1 match neither of the two calls below, so all three places must
    // be written for the empty strategy too, which answers Off, Off and 0.
    CmykPolicy foundProcess{7}, foundSpecial{7};
    double found = -1;
    TQor_ColTransfGetCMYKPolicy(strategy, &foundProcess, &foundSpecial, &found);
    EXPECT_EQ(foundProcess, process);
    EXPECT_EQ(foundSpecial, special);
    EXPECT_EQ(found, tolerance);
  };
  expect(strategy_, CmykPolicy::Off, CmykPolicy::WithinTolerance, 1.5);
  expect(nullptr, CmykPolicy::Off, CmykPolicy::Off, 0);
}

TEST_F(HostsOfStrategies, SetCurvesForSingleInks) {
  using Buffer = std::array<char, 256>;
  // Curves for the dot gain of an ink and tuning curves have functions of the same form, so one
  // table takes both through the same steps. Each row must hold the four functions of one kind, or
  // a curve would be set in one list and counted in the other.
  const struct {
    int (*set)(StrategyHandle, const char* book, const char* ink, const char* curve);
    int (*get)(StrategyHandle, int index, char* book, char* ink, char* curve);
    int (*count)(StrategyHandle);
    int (*clear)(StrategyHandle);
  } cases[] = {{TQor_ColTransfSetInkBasedDGC, TQor_ColTransfGetInkBasedDGC,
                TQor_ColTransfGetNumberOfInkBasedDGCs, TQor_ColTransfClearInkBasedDGCs},
               {TQor_ColTransfSetTuningCurve, TQor_ColTransfGetTuningCurve,
                TQor_ColTransfGetNumberOfTuningCurves, TQor_ColTransfClearTuningCurves}};
  for (const auto& [set, get, count, clear] : cases) {
    Buffer book{"before"}, ink{"before"}, curve{"before"};
    EXPECT_EQ(set(nullptr, "process", "Cyan", "gain15"), -1);
    EXPECT_EQ(set(strategy_, "process", "Cyan", "gain15"), 0);
    EXPECT_EQ(count(nullptr), 0);
    EXPECT_EQ(count(strategy_), 1);
    // Three ways to ask for a curve that isn't there: no strategy, an index behind the end and one
    // before the start. With one curve stored, 0 is the only good index. The first element spells
    // out std::pair because the type of the list is deduced from it.
    for (const auto& [strategy, index] : {std::pair(StrategyHandle(), 0), {strategy_, 1}, {strategy_, -1}}) {
      EXPECT_EQ(get(strategy, index, book.data(), ink.data(), curve.data()), -1);
      // A failed call empties the three texts. The first round shows this, as it starts with
      // "before" in each of them.
      for (const Buffer& text : {book, ink, curve}) EXPECT_STREQ(text.data(), "");
    }
    EXPECT_EQ(get(strategy_, 0, book.data(), ink.data(), curve.data()), 0);
    EXPECT_STREQ(book.data(), "process");
    EXPECT_STREQ(ink.data(), "Cyan");
    EXPECT_STREQ(curve.data(), "gain15");
    EXPECT_EQ(clear(nullptr), -1);
    EXPECT_EQ(clear(strategy_), 0);
    // The strategy lives on for the tests below; clearing takes away its curves and nothing has to
    // be made anew.
    EXPECT_EQ(count(strategy_), 0);
  }
  // A null curve is refused with -1 although strategy, book and ink are good.
  EXPECT_EQ(TQor_ColTransfSetInkBasedDGC(strategy_, "process", "Cyan", nullptr), -1);
}

TEST_F(HostsOfStrategies, HearOfMissingCurves) {
  int count = 7;
  char** names = nullptr;
  EXPECT_EQ(TQor_ColTransfGetMissingDGCs(nullptr, &count, &names), -1);
  // The failed call sets the count to zero, so a loop over the names would do nothing.
  EXPECT_EQ(count, 0);
  // The library has no curve of this name. The strategy keeps the name nevertheless, and the call
  // below reports it.
  TQor_ColTransfSetDefaultDGC(strategy_, "gone");
  // ASSERT stops the test here and at the count, because names[0] is read right after and exists
  // only if both hold.
  ASSERT_EQ(TQor_ColTransfGetMissingDGCs(strategy_, &count, &names), 0);
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(names[0], "gone");
  // The caller owns the array and the text in it, and gives both back with std::free. The text
  // goes first, since the pointer to it is lost with the array.
  std::free(names[0]);
  std::free(names);
}

TEST_F(HostsOfStrategies, SetASubstrate) {
  std::array<char, 256> book{"before"}, ink{"before"};
  EXPECT_EQ(TQor_ColTransfSetOverruleSubstrateColor(nullptr, "process", "Yellow"), -1);
  EXPECT_EQ(TQor_ColTransfGetOverruleSubstrateColor(nullptr, book.data(), ink.data()), -1);
  // The text is emptied on failure, so the "before" that stood there is gone.
  EXPECT_STREQ(book.data(), "");
  EXPECT_EQ(TQor_ColTransfSetOverruleSubstrateColor(strategy_, "process", "Yellow"), 0);
  EXPECT_EQ(TQor_ColTransfGetOverruleSubstrateColor(strategy_, book.data(), ink.data()), 0);
  EXPECT_STREQ(book.data(), "process");
  EXPECT_STREQ(ink.data(), "Yellow");
}

TEST_F(HostsOfStrategies, HearWhyASettingIsRefused) {
  EXPECT_EQ(TQor_ColTransfSetIlluminantName(strategy_, "Nowhere"), -1);
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("light \"Nowhere\""));
  EXPECT_EQ(TQor_ColTransfSetOverruleSubstrateColor(strategy_, "process", "Sand"), -1);
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("process Sand"));
  // A good value goes in first. After the refused 9 the settings must still hold Saturation, which
  // shows that a refusal keeps the old value and doesn't fall back to a default.
  TQor_ColTransfSetRenderingIntent(strategy_, TQor::RenderingIntent::Saturation);
  TQor_ColTransfSetRenderingIntent(strategy_, TQor::RenderingIntent{9});
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("no rendering intent 9"));
  EXPECT_EQ(strategy_->GetSettings().intent, TQor::RenderingIntent::Saturation);
  // The same order as for the intent: 300 goes in, -50 is refused with a text that quotes it, and
  // 300 is read back.
  TQor_ColTransfSetMaxCoverage(strategy_, 300);
  TQor_ColTransfSetMaxCoverage(strategy_, -50);
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("-50 percent"));
  EXPECT_EQ(TQor_ColTransfGetMaxCoverage(strategy_), 300);
  TQor_ColTransfSetBlackGeneration(strategy_, TQor::BlackGeneration::Maximum);
  // The destination has no such ink, so the whole call is refused, and the black generation set
  // just before stays at Maximum.
  strategy_->SetInksForMC({{"ClassicColors", "Red"}}, {}, {});
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("no ink \"Red\""));
  EXPECT_EQ(strategy_->GetSettings().process.blackGeneration, TQor::BlackGeneration::Maximum);
  // The first argument lists inks to do without. With the names of all process inks of the
  // destination in it none would remain, which is refused as well.
  strategy_->SetInksForMC(strategy_->GetNamesOfDstProcInks(), {}, {});
  EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::HasSubstr("no ink left"));
}

TEST_F(HostsOfStrategies, HearOfSettingsForInksThatAreNotPrinted) {
  const auto error = [&] { return TQor_ColTransfGetError(strategy_); };
  const auto tune = [&](const char* book, const char* ink) {
    return TQor_ColTransfSetTuningCurve(strategy_, book, ink, "gain15");
  };
  // The call answers 0 and still leaves a text: a curve for an ink that isn't printed is accepted
  // with a remark. A host that looks at the result alone misses it.
  ASSERT_EQ(tune("goec", "Moss"), 0);
  EXPECT_THAT(error(), testing::HasSubstr("doesn't print the ink \"Moss\""));
  ASSERT_EQ(tune("process", "Cyan"), 0);
  // The text speaks of the latest call. The curve for Cyan is fine, so the remark on Moss is gone.
  EXPECT_EQ(error(), "");
  // A brand colour that is kept has a plate, and so a curve.
  ASSERT_EQ(strategy_->AdvItemAdd(-1, {.ink = {"goec", "Moss"}}, TQor::ColTransfInkOption::KeepInOutput), 0);
  // The same call as at the start of the test, now without a remark, because Moss is kept in the
  // output.
  ASSERT_EQ(tune("goec", "Moss"), 0);
  EXPECT_EQ(error(), "");

  // Inks are given by index, alone or in pairs, and unprinted is how the remark ends. The strategy
  // prints the inks 0 to 3. In the second case 0 and the pair 1-0 are good, while 5 and the pair
  // 2-4 go beyond 3, which makes ": 5 2-4 ". The third case shows that 3 itself is still printed.
  const struct {
    std::set<int> inks;
    std::set<std::pair<int, int>> pairs;
    const char* unprinted;
  } cases[] = {{{0, 1}, {{1, 0}}, ""}, {{0, 5}, {{1, 0}, {2, 4}}, ": 5 2-4 "}, {{3}, {}, ""}};
  for (const auto& [inks, pairs, unprinted] : cases) {
    const auto clean = TQor_CleanColorsSettingsNew();
    for (const int ink : inks) TQor_CleanColorsSettingsAddPrimary(clean, ink);
    for (const auto& [first, second] : pairs) TQor_CleanColorsSettingsAddSecondary(clean, first, second);
    ASSERT_EQ(TQor_ColTransfSetCleanColorsSettings(strategy_, clean), 0);
    EXPECT_THAT(error(), testing::EndsWith(unprinted));
    // EndsWith holds for every text when unprinted is empty, so this line is the one that catches
    // a remark where none is expected.
    EXPECT_EQ(error().empty(), std::string_view(unprinted).empty());
  }

  ASSERT_EQ(tune("process", "Black"), 0);
  // A new destination puts the settings already made to the test again. kScreen prints no Cyan,
  // for which a curve was set above, and has no ink 3, which the last case of the loop left in the
  // clean colours. One text names both.
  strategy_->SetSrcDstProfiles(kCoated, kScreen, {}, {}, {});
  EXPECT_THAT(error(), testing::AllOf(testing::HasSubstr("ink \"Cyan\""), testing::EndsWith(": 3 ")));
}

// Orlend strategies to presses of many inks begin with the most black.
TEST_F(HostsOfStrategies, HearOfBlackSetsThatDontMakeTheBlack) {
  const auto strategy = library_.New(kCoated, kSevenInks, TQor::ColTransfType::Orlend);
  // Both black generations are set in each round, so the loop needn't know which of them belongs
  // to the function at hand.
  for (const auto set : {TQor_ColTransfSetProcessGCRByName, TQor_ColTransfSetSpecialGCRByName}) {
    TQor_ColTransfSetBlackGeneration(strategy, TQor::BlackGeneration::Maximum);
    ASSERT_EQ(TQor_ColTransfSetSpecialBlackGeneration(strategy, TQor::BlackGeneration::Maximum), 0);
    // The set is accepted with 0, but together with Maximum it earns a remark, because "GCR light"
    // doesn't make black and only limits the ink.
    ASSERT_EQ(set(strategy, "GCR light"), 0);
    EXPECT_THAT(TQor_ColTransfGetError(strategy), testing::HasSubstr("\"GCR light\" only limits the ink"));
    // Clears the remark of the first half, so what the last check finds comes from the calls after
    // this line.
    strategy->SetError({});
    TQor_ColTransfSetBlackGeneration(strategy, TQor::BlackGeneration::Separation);
    TQor_ColTransfSetSpecialBlackGeneration(strategy, TQor::BlackGeneration::Separation);
    ASSERT_EQ(set(strategy, "GCR strong"), 0);
    EXPECT_EQ(TQor_ColTransfGetError(strategy), "");
  }
}

TEST_F(HostsOfStrategies, HearOfNumbersThatMeanNothing) {
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  const StrategySettings before = strategy_->GetSettings();
  // Each entry names the method that must refuse and calls a setter with one value that it doesn't
  // take: a number outside the enum, a None, or a number that isn't finite.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"SetBlackGeneration", [&] { TQor_ColTransfSetBlackGeneration(strategy_, TQor::BlackGeneration{6}); }},
      {"SetBlackGeneration",
       [&] { TQor_ColTransfSetBlackGeneration(strategy_, TQor::BlackGeneration::None); }},
      {"SetInksOrSolidsMatch",
       [&] { TQor_ColTransfSetInksOrSolidsMatch(strategy_, TQor::ColTransfMatch{2}); }},
      {"SetOverprintModel", [&] { TQor_ColTransfSetOverprintModel(strategy_, TQor::OverprintModel{-1}); }},
      {"SetUnprofiledInksTintBehavior",
       [&] { TQor_ColTransfSetUnprofiledInksTintBehavior(strategy_, TQor::UnprofiledInksTintBehavior{0}); }},
      {"SetDeviceLinkPolicy",
       [&] {
         TQor_ColTransfSetDeviceLinkPolicy(strategy_, TQor::ColTransfDeviceLinkPolicy{3}, "dorvu", "");
       }},
      {"SetCMYKPolicy",
       [&] { TQor_ColTransfSetCMYKPolicy(strategy_, TQor::CmykPolicy{7}, before.special.cmykPolicy, 0); }},
      {"SetCMYKPolicy",
       [&] {
         // The process policy is handed back unchanged and WithinTolerance is a good policy, so
         // the infinite tolerance is the only thing to refuse.
         TQor_ColTransfSetCMYKPolicy(strategy_, before.process.cmykPolicy, TQor::CmykPolicy::WithinTolerance,
                                     kInfinite);
       }},
      {"SetMaxBackgroundDeltaEThreshold",
       [&] { TQor_ColTransfSetMaxBackgroundDeltaEThreshold(strategy_, kInfinite); }},
      {"SetDifferenceFunction",
       [&] { EXPECT_EQ(TQor_ColTransfSetDifferenceFunction(strategy_, TQor::DifferenceFunction{6}), -1); }},
      {"SetSpecialBlackGeneration",
       [&] { EXPECT_EQ(TQor_ColTransfSetSpecialBlackGeneration(strategy_, TQor::BlackGeneration{-2}), -1); }},
  };
  bool failed = false;
  // Taken once, before the first case, and compared after each: a setter that complains but stores
  // the value anyway changes the content and is caught here.
  const std::string digest = TQor_ColTransfGetContentHash(strategy_, &failed);
  for (const auto& [name, set] : cases) {
    set();
    EXPECT_THAT(TQor_ColTransfGetError(strategy_), testing::StartsWith("TColTransf::" + std::string(name)));
    EXPECT_EQ(TQor_ColTransfGetContentHash(strategy_, &failed), digest) << name;
  }
}

// A few single colours: black, greys, and tints of two spot inks; only one of these was measured. Proofs,
// which take longer for every ink, go without cyan, magenta and yellow.
std::vector<std::uint8_t> Print(const StrategyHandle& strategy) {
  // One byte for each ink, in the order of the ink list below, and six inks for each colour: ink i
  // of colour n stands at n * 6 + i. The last byte, 35 = 5 * 6 + 5, is the Petrol of the sixth
  // colour.
  const std::vector<std::uint8_t> job{
      0,  0, 0, 200, 0,   0, 150, 130, 130, 0, 0,   0,   255, 200, 180, 150, 0, 0,
      90, 0, 0, 0,   120, 0, 0,   0,   0,   0, 230, 255, 0,   0,   0,   0,   0, 100,
  };
  constexpr int kInks = 6, kColours = 6, kChannels = 8;
  const int first = strategy->IsProof() ? 3 : 0;
  std::vector<InkHandle> inks;
  for (const auto& [book, ink] : {std::pair("process", "Cyan"),
                                  {"process", "Magenta"},
                                  {"process", "Yellow"},
                                  {"process", "Black"},
                                  {"ClassicColors", "Orange"},
                                  {"goec", "Petrol"}})
    inks.push_back(strategy->GetLibrary()->GetInkDatabase()->NewInkByName(book, ink));
  // For a proof this drops the first three inks, so Black becomes the first one. The order of the
  // list matters here and must go with the columns of the job.
  inks.erase(inks.begin(), inks.begin() + first);
  EXPECT_EQ(
      strategy->InitConvert({.inks = inks, .inStep = kInks, .outStep = kChannels, .makesTables = false}), 0)
      << strategy->GetError().text;
  // Starts as zeros, with room for eight channels to a colour. Channels that a conversion doesn't
  // write stay equal in both prints and don't disturb the comparison.
  std::vector<std::uint8_t> printed(kColours * kChannels);
  // For a proof the start moves by three bytes while the step stays at six, so each colour is read
  // from its Black on: the second one from bytes 9 to 11.
  EXPECT_EQ(strategy->ConvertAligned(job.data() + first, printed.data(), kColours), 0);
  // Closes what InitConvert opened; the caller changes the settings of the same strategy and
  // prints it once more.
  strategy->EndConvert();
  return printed;
}

TEST_F(HostsOfStrategies, SetWhatIsPrinted) {
  using TQor::BlackGeneration;
  using TQor::CmykPolicy;
  using Kind = TQor::ColTransfType;
  constexpr const char *kMeasured = "crom_offs", *kMeasuredSeven = "CMYKOGV_ClassicColors";
  // Each setting is tried with a kind and a destination where it shows in the bytes: the CMYK
  // policies on a press with seven inks, overprints and tints on a proof.
  const struct {
    const char* name;
    Kind kind;
    const char* destination;
    // For the profile tables this turns the present value round, so these cases hold whatever the
    // default is.
    std::function<void(const StrategyHandle&)> set;
  } cases[] = {
      {"destination", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetSrcDstProfiles(s, kCoated, kMeasured, {}, {}, {}, {}); }},
      {"intent", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetRenderingIntent(s, TQor::RenderingIntent::Absolute); }},
      {"substrate", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetOverruleSubstrateColor(s, "pms1000c", "Sand"); }},
      {"black", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetBlackGeneration(s, BlackGeneration::SameAmount); }},
      {"black of spot inks", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetSpecialBlackGeneration(s, BlackGeneration::Maximum); }},
      {"black set", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetProcessGCRByName(s, "GCR strong"); }},
      {"black set of spot inks", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetSpecialGCRByName(s, "GCR strong"); }},
      {"profile table", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetProcessUseB2A(s, !TQor_ColTransfGetProcessUseB2A(s)); }},
      {"profile table for spot inks", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetSpecialUseB2A(s, !TQor_ColTransfGetSpecialUseB2A(s)); }},
      {"black point", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetBlackPointCompensation(s, true); }},
      {"dot gain", Kind::Classic, kUncoated, [](auto& s) { TQor_ColTransfSetDefaultDGC(s, "gain15"); }},
      {"dot gain of an ink", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetInkBasedDGC(s, "ClassicColors", "Orange", "gain15"); }},
      {"tuning curve", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetTuningCurve(s, "process", "Cyan", "gain15"); }},
      {"CMYK policy", Kind::Classic, kMeasuredSeven,
       [](auto& s) { TQor_ColTransfSetCMYKPolicy(s, CmykPolicy::Always, CmykPolicy::Off, 0); }},
      {"CMYK policy for spot inks", Kind::Classic, kMeasuredSeven,
       [](auto& s) { TQor_ColTransfSetCMYKPolicy(s, CmykPolicy::Off, CmykPolicy::Always, 0); }},
      {"gamut mapping", Kind::Proof, kMeasured,
       [](auto& s) { TQor_ColTransfSetGamutMappingTechnique(s, TQor::GamutMapping::AlongHue); }},
      {"gamut mapping of spot inks", Kind::Classic, kMeasured,
       [](auto& s) { TQor_ColTransfSetGamutMappingTechniqueForSpecialInk(s, TQor::GamutMapping::AlongHue); }},
      {"most ink", Kind::Classic, kUncoated, [](auto& s) { TQor_ColTransfSetMaxCoverage(s, 150); }},
      {"unified links", Kind::Digital, kMeasuredSeven,
       [](auto& s) { TQor_ColTransfSetForceUseUnifiedDeviceLinksForProcess(s, true); }},
      {"difference", Kind::Digital, kUncoated,
       [](auto& s) { TQor_ColTransfSetDifferenceFunction(s, TQor::DifferenceFunction::CIE2000); }},
      {"match", Kind::Classic, kUncoated,
       [](auto& s) { TQor_ColTransfSetInksOrSolidsMatch(s, TQor::ColTransfMatch::Solids); }},
      {"overprint", Kind::Proof, kUncoated,
       [](auto& s) { TQor_ColTransfSetOverprintModel(s, TQor::OverprintModel::Generic); }},
      {"tints", Kind::Proof, kUncoated,
       [](auto& s) {
         TQor_ColTransfSetUnprofiledInksTintBehavior(s, TQor::UnprofiledInksTintBehavior::OfDestination);
       }},
      {"linear spot colours", Kind::Digital, kUncoated,
       [](auto& s) { TQor_ColtransfSetLinearizeSpotColors(s, true); }},
  };
  // What a strategy prints before anything is set depends here on its kind and destination, so
  // cases that share both share one print. The many Classic cases to kUncoated need it once.
  std::map<std::pair<Kind, std::string_view>, std::vector<std::uint8_t>> asNew;
  for (const auto& [name, kind, destination, set] : cases) {
    SCOPED_TRACE(name);
    const auto strategy = library_.New(kCoated, destination, kind);
    auto& before = asNew[{kind, destination}];
    // An entry that operator[] has just made is empty, while Print returns 48 bytes, so empty
    // means not printed yet. The first case of each pair prints the same strategy twice, which
    // also shows that a setting made after a finished conversion counts in the next.
    if (before.empty()) before = Print(strategy);
    set(strategy);
    EXPECT_NE(Print(strategy), before);
  }
}

// The solids of two spot inks.
std::vector<std::uint8_t> PrintSolids(const StrategyHandle& strategy) {
  const auto inks = strategy->GetLibrary()->GetInkDatabase();
  EXPECT_EQ(strategy->InitConvert(
                {.inks = {inks->NewInkByName("goec", "Moss"), inks->NewInkByName("ClassicColors", "Blue")},
                 .inStep = 2,
                 .outStep = 4,
                 .makesTables = false}),
            0)
      << strategy->GetError().text;
  // Two bytes to a colour: Moss alone at 255, then Blue alone at 255. With four channels out, two
  // colours fill the eight bytes of printed.
  const std::array<std::uint8_t, 4> job{255, 0, 0, 255};
  std::vector<std::uint8_t> printed(8);
  EXPECT_EQ(strategy->ConvertAligned(job.data(), printed.data(), 2), 0);
  strategy->EndConvert();
  return printed;
}

TEST_F(HostsOfStrategies, AllowMoreInkThanBytesCanTell) {
  // The greatest int is far beyond what a byte holds, so it must act like no limit. A limit cut
  // down to a smaller number on its way could hold back ink and make the two prints differ.
  const auto free = library_.New(), limited = library_.New();
  TQor_ColTransfSetMaxCoverage(limited, std::numeric_limits<int>::max());
  EXPECT_EQ(PrintSolids(limited), PrintSolids(free));
}

TEST_F(HostsOfStrategies, SetForSpecialInksWhatTheirWayOfPrintingTakes) {
  using Kind = TQor::ColTransfType;
  using Match = TQor::ColTransfMatch;
  const std::map<std::string_view, std::function<void(const StrategyHandle&)>> settings{
      {"black", [](auto& s) { TQor_ColTransfSetSpecialBlackGeneration(s, TQor::BlackGeneration::Maximum); }},
      {"black set", [](auto& s) { TQor_ColTransfSetSpecialGCRByName(s, "GCR strong"); }},
      {"difference",
       [](auto& s) { TQor_ColTransfSetDifferenceFunction(s, TQor::DifferenceFunction::CIE2000); }},
      {"gamut mapping",
       [](auto& s) { TQor_ColTransfSetGamutMappingTechniqueForSpecialInk(s, TQor::GamutMapping::AlongHue); }},
      {"modification",
       [](auto& s) {
         // Moss is one of the two inks that PrintSolids prints; a change to some other ink
         // wouldn't show there.
         s->SetInkModification({.ink = {"goec", "Moss"}, .labOffsets = {{100, {9, 0, 0}}}});
       }},
  };
  const struct {
    Kind kind;
    Match match;
    // The settings that must change the print, in alphabetical order: the loop walks a map sorted
    // by name, and vectors are compared element by element.
    std::vector<std::string_view> counts;
  } ways[] = {
      {Kind::Classic, Match::Inks, {"black", "black set", "gamut mapping", "modification"}},
      {Kind::Classic, Match::Solids, {"black", "gamut mapping"}},
      {Kind::Digital, Match::Solids, {"black", "difference"}},
  };
  for (const auto& [kind, match, counts] : ways) {
    // Makes a new strategy for each setting, so that one doesn't add to the effect of another. All
    // of them get the same match, the one used for the print they are compared with.
    const auto make = [&] {
      const auto strategy = library_.New(kCoated, "crom_offs", kind);
      TQor_ColTransfSetInksOrSolidsMatch(strategy, match);
      return strategy;
    };
    const auto before = PrintSolids(make());
    std::vector<std::string_view> changing;
    for (const auto& [name, set] : settings) {
      const auto strategy = make();
      set(strategy);
      if (PrintSolids(strategy) != before) changing.push_back(name);
    }
    // This looks both ways: a setting that is listed must change the bytes, and one that isn't
    // must leave them as they are. For Classic with Solids, "black set", "difference" and
    // "modification" must have no effect.
    EXPECT_EQ(changing, counts) << "kind " << static_cast<int>(kind) << ", match " << static_cast<int>(match);
  }
}

}  // namespace
