/*
 * Stores a strategy as "Day", has TQor_ColTransfNewConvertType turn the stored one into another
 * kind, and checks that the result prints the same or tells where it doesn't. The conversion finds
 * its source by name, so a strategy must be saved before Change is called. The result comes back
 * in memory; where a test asks what survives storing, it saves that as "Night" and reads it again.
 * Ask lists the settings that Digital lacks, and NewPlain gives a start for which the list is
 * empty. The error text of a successful change is a notice, which some tests compare with what is
 * really printed.
 */
#include "strategy/change_of_kind.h"

#include <gmock/gmock.h>

#include <functional>

#include "devicelink/tproc_link_fac.h"
#include "strategy/strategies.h"
#include "strategy/tcoltransf_fac.h"
#include "tqor/inkdatabase.h"
#include "tqor/tqor_db.h"

using testing::ElementsAre;
using testing::IsEmpty;
using enum TQor::ColTransfType;
using Black = TQor::BlackGeneration;
using Feature = TQor::ColTransfFeature;
using Features = std::set<Feature>;
using Option = TQor::ColTransfInkOption;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using Strategy = std::shared_ptr<TColTransf>;
using TQor::InkInfo;

namespace {

// With two names, a changed strategy can be stored as kNight while the original stays in kDay for
// the next change.
constexpr const char *kMeasured = "Sample press", *kDay = "Day", *kNight = "Night";
const InkInfo kBrick("pms1000c", "Brick"), kSand("pms1000c", "Sand"), kPlum("pms1000c", "Plum"),
    kBlue("ClassicColors", "Blue"), kGreen("ClassicColors", "Green"), kOrange("ClassicColors", "Orange");

struct ChangeOfKind : testing::Test {
  // A Classic strategy that a Digital one can do all the same.
  Strategy NewPlain(std::string_view destination) const {
    const bool isMeasured = destination == kMeasured;
    // Four inks take far less time than the seven of other measured presses.
    if (isMeasured) {
      // Under a second name, the same press can be both source and destination. EXPECT_EQ stands
      // here because ASSERT_EQ can't be used in a function that returns a value.
      EXPECT_EQ(TQorDB_ProcCopy(library.handle, kMeasured, "Measured, too", true), 0);
    }
    const auto strategy = library.New(isMeasured ? "Measured, too" : kCoated, destination);
    // These setters choose values that Digital has as well, whatever a new strategy starts with.
    // The cases of ResetsWhatDigitalStrategiesLack depart from them one at a time, so a further
    // feature that Ask reports needs its plain value here first.
    strategy->SetDeviceLinkPolicy(Policy::Cached, {}, {});
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    strategy->SetUseOptimizedDGC(false);
    strategy->SetSpecialUseB2A(true);
    strategy->SetCMYKPolicy(TQor::CmykPolicy::Always);
    // Which black generation is plain depends on the press: Separation passes for kUncoated, but
    // Ask reports it for kMeasured.
    strategy->SetBlackGeneration(isMeasured ? Black::SamePure : Black::Separation);
    return strategy;
  }
  void Save(const Strategy& strategy, const char* name) const {
    // A failure ends this helper but not the test that called it, which goes on with what was
    // stored before.
    ASSERT_EQ(TQor_ColTransfSave(strategy, name, nullptr, true, false), 0) << strategy->GetError().text;
  }
  // Works on what is stored under kDay, so whatever was set since the last Save doesn't count. A
  // failed change gives null, which is why tests assert the result before they use it.
  Strategy Change(TQor::ColTransfType type,
                  const TQor::ColTransfConversionParameters& parameters = {}) const {
    return TQor_ColTransfNewConvertType(library.handle, kDay, type, "Changed", parameters);
  }
  // What the strategy would lack if it were Digital.
  static Features Ask(const Strategy& strategy) {
    // Even a null strategy gets a set, an empty one, so the result can be dereferenced without a
    // check.
    return *TQor_ColTransfGetUnsupportedFeatures(strategy, Digital);
  }
  // The strategy when it is stored and read as a Classic one.
  Strategy ReadAsClassic(const Strategy& strategy) const {
    // The kind given to Load decides how the data is read. Settings that a Digital strategy had
    // carried into its file would thus show up when Ask looks at the Classic one.
    Save(strategy, kNight);
    return TColTransf::Load(library.Get(), Classic, kNight);
  }

  // GoogleTest makes a new fixture, and with it a new StrategyLibrary, for each test. The cases of
  // one loop share it and overwrite kDay in turn.
  const StrategyLibrary library;
};

TEST_F(ChangeOfKind, ResetsWhatDigitalStrategiesLack) {
  // Ask reports a black set with an empty name as BlackGeneration, just like a generation that
  // Digital lacks. A named set can be taken over, as TakesTheBlackSetThatIsGiven shows.
  const auto unnamedSet = std::make_shared<TProcLinkGCRParClassic>(
      "", TProcLinkGCRParClassic::Values{.strength = 1, .maxK = 0.5});
  // One case is one departure from NewPlain. BlackGeneration needs several, as the two presses
  // have different plain values and a set can be the cause too.
  const struct {
    Feature feature;
    const char* destination;
    std::function<void(TColTransf&)> use;
  } cases[] = {
      {Feature::Illuminant, kMeasured, [](TColTransf& s) { s.SetIlluminantName("CIE Illuminant D65"); }},
      {Feature::SubstrateColor, kUncoated,
       [](TColTransf& s) { s.SetOverruleSubstrateColor("pms1000c", "Sand"); }},
      {Feature::InkModifications, kUncoated,
       [](TColTransf& s) {
         // The solid, at 100 percent, gets 9 added to L and nothing to a and b.
         s.SetInkModification({kBrick, {{100, {9, 0, 0}}}});
       }},
      {Feature::RenderingIntent, kUncoated,
       [](TColTransf& s) { s.SetRenderingIntent(TQor::RenderingIntent::Perceptual); }},
      {Feature::BlackGeneration, kUncoated, [](TColTransf& s) { s.SetBlackGeneration(Black::SameAmount); }},
      {Feature::BlackGeneration, kMeasured, [](TColTransf& s) { s.SetBlackGeneration(Black::Separation); }},
      {Feature::BlackGeneration, kMeasured, [&](TColTransf& s) { s.SetProcessGCRParam(unnamedSet); }},
      {Feature::ProcessInksByColour, kUncoated, [](TColTransf& s) { s.SetProcessUseB2A(false); }},
      {Feature::GamutMapping, kUncoated,
       [](TColTransf& s) { s.SetGamutMappingTechnique(TQor::GamutMapping::AlongHue); }},
      {Feature::CmykPolicy, kSevenInks, [](TColTransf& s) { s.SetCMYKPolicy(TQor::CmykPolicy::Off); }},
      {Feature::DeviceLinkPolicy, kUncoated,
       [](TColTransf& s) { s.SetDeviceLinkPolicy(Policy::FromSettings, {}, {}); }},
      {Feature::DeviceLinkRefinement, kUncoated,
       [](TColTransf& s) { s.SetProcLinkRefinementFile("Warmer"); }},
      {Feature::RefinedSpotColors, kUncoated, [](TColTransf& s) { s.SetProcLinkRefinementSpotColors(true); }},
      {Feature::MatchInks, kUncoated,
       [](TColTransf& s) { s.SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks); }},
      {Feature::SpecialGamutMapping, kUncoated,
       [](TColTransf& s) { s.SetGamutMappingTechniqueForSpecialInk(TQor::GamutMapping::AlongHue); }},
      {Feature::SpecialBlackSet, kUncoated, [](TColTransf& s) { s.SetSpecialGCRByName("GCR light"); }},
      {Feature::SpecialInksByColour, kUncoated, [](TColTransf& s) { s.SetSpecialUseB2A(false); }},
      {Feature::MaxCoverage, kUncoated, [](TColTransf& s) { s.SetMaxCoverage(300); }},
      {Feature::OptimizedDotGain, kUncoated, [](TColTransf& s) { s.SetUseOptimizedDGC(true); }},
      {Feature::TuningCurves, kUncoated,
       [](TColTransf& s) {
         s.SetTuningCurve({"process", "Cyan"}, "gain15.dgc");
       }},
  };
  for (const auto& [feature, destination, use] : cases) {
    SCOPED_TRACE(testing::Message() << "feature " << static_cast<int>(feature) << " to " << destination);
    const auto strategy = NewPlain(destination);
    // Nothing may be reported yet; only then does the feature found after use prove that this one
    // setting caused it.
    EXPECT_THAT(Ask(strategy), IsEmpty());
    use(*strategy);
    // ElementsAre compares the whole set, so a setter that brings a second feature along fails as
    // well.
    EXPECT_THAT(Ask(strategy), ElementsAre(feature));
    Save(strategy, kDay);
    const auto changed = Change(Digital);
    ASSERT_TRUE(changed);
    EXPECT_TRUE(changed->IsDigital());
    EXPECT_EQ(changed->GetName(), "");
    EXPECT_THAT(Ask(ReadAsClassic(changed)), IsEmpty());
  }
}

// Solids as bytes of the press.
std::vector<int> Print(const Strategy& strategy, const InkInfo& ink) {
  // An ink without a result gives an empty list. Pointwise then fails against an ink that did
  // print, since the lengths differ.
  const auto printed = strategy->ConvertInkSolid(ink);
  return printed ? std::vector<int>(printed->begin(), printed->end()) : std::vector<int>();
}

// All of this is in one strategy because it meets on the same inks: Sand, for example, has an
// exception, a modification and a mapping to Plum at once.
TEST_F(ChangeOfKind, KeepsWhatModifiedInksAndExceptionsPrint) {
  const struct {
    const char* destination;
    TQor::ColTransfType type;
  } cases[] = {{kUncoated, Digital},
               {kSevenInks, Digital},
               {kMeasured, Digital},
               {kUncoated, Proof},
               {kUncoated, Orlend}};
  // Values of exceptions run from 1 for no ink down to 0 for full ink, so this is 50 percent cyan
  // and nothing else.
  constexpr std::array halfCyan{0.5, 1.0, 1.0, 1.0};
  for (const auto& [destination, type] : cases) {
    SCOPED_TRACE(testing::Message() << destination << " as kind " << static_cast<int>(type));
    const auto strategy = library.New(kCoated, destination);
    strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
    ASSERT_EQ(strategy->SetInkModification({kBrick, {{100, {20, 0, 0}}}}), 0);
    ASSERT_EQ(strategy->SetInkModification({kBlue, {{100, {0, 15, 15}}}}), 0);
    // The book has a table for all inks without an option of their own.
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kSand}, Option::OutputProfile), 0);
    // Position -1 adds an item at the end, so items stand in the order of these calls.
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kPlum}, Option::SmallestDeltaE), 0);
    // An ink may have both.
    for (const InkInfo& ink : {kSand, kPlum, kGreen, kOrange})
      ASSERT_EQ(strategy->SetInkModification({ink, {{100, {-8, 5, 0}}}}), 0);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kGreen}, Option::DoNotProof), 0);
    ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kOrange, .values = halfCyan}, Option::CustomValues), 0);
    // Both inks change places, and so do their exceptions.
    ASSERT_EQ(strategy->AddInkMapping({kSand, kPlum}), 0);
    ASSERT_EQ(strategy->AddInkMapping({kPlum, kSand}), 0);
    ASSERT_EQ(strategy->SetTuningCurve({"process", "Magenta"}, "gain15.dgc"), 0);
    Save(strategy, kDay);

    const auto changed = Change(type);
    ASSERT_TRUE(changed);
    // The comparison uses the strategy as stored and read in its new kind, so a setting that is
    // right in memory but isn't written fails too.
    Save(changed, kNight);
    const auto read = TColTransf::Load(library.Get(), type, kNight);
    for (const InkInfo& ink : {kBrick, kBlue, kSand, kPlum, kGreen, kOrange}) {
      const std::vector<int> before = Print(strategy, ink);
      // One step of 255 is allowed for rounding: 127 in place of 128 passes, 126 doesn't.
      EXPECT_THAT(Print(read, ink),
                  testing::Pointwise(testing::Truly([](const auto& pair) {
                                       return std::abs(std::get<0>(pair) - std::get<1>(pair)) <= 1;
                                     }),
                                     before))
          << ink.GetInkName();
    }
  }
}

// No book has it.
TEST_F(ChangeOfKind, KeepsWhatAnInkOfAJobPrints) {
  const InkInfo logo("nonsaveable", "Logo");
  const std::array brand{45.0, 50.0, 20.0};
  // The handle is held until the end of the test, while the strategies are given just the book and
  // the name of the ink.
  const auto held = TIDB_GetColorInk(library.handle, "lab", brand.data(), 0, "nonsaveable", nullptr, "Logo");
  const auto strategy = library.New(kCoated, kUncoated);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = logo}, Option::SmallestDeltaE), 0);
  Save(strategy, kDay);
  const auto before = strategy->ConvertInkSolid(logo);
  const auto changed = Change(Proof);
  // Two conversions without a result would compare equal below, so before has to hold one.
  ASSERT_TRUE(held && changed && before);
  EXPECT_EQ(changed->ConvertInkSolid(logo), before);
}

// Digital and Proof keep the item that leaves magenta out. Orlend doesn't, but the change still
// succeeds, with a notice in its error text. Each kind must do one or the other, so that an ink of
// the page doesn't come back without a word.
TEST_F(ChangeOfKind, LeavesInksOfThePageOutOrTellsThatItPrintsThem) {
  const InkInfo magenta{"process", "Magenta"};
  const auto strategy = library.New(kCoated, kUncoated);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = magenta}, Option::DoNotProof), 0);
  Save(strategy, kDay);
  for (const auto type : {Digital, Proof, Orlend}) {
    const auto changed = Change(type);
    ASSERT_TRUE(changed);
    // The new kind may have no item for the ink, so the pointer is checked before its option is
    // read.
    const AdvOptItem* const item = changed->GetAdvItem(changed->AdvItemFindInk(magenta));
    const bool isLeftOut = item && item->option == Option::DoNotProof;
    const bool isTold = changed->GetError().text.find("prints Magenta again") != std::string::npos;
    EXPECT_EQ(isLeftOut, type != Orlend);
    EXPECT_EQ(isTold, type == Orlend) << changed->GetError().text;
  }
}

// Solid and half of an ink, on a press with four inks.
std::vector<std::uint8_t> PrintTints(const Strategy& strategy, const InkHandle& ink) {
  // Tints rise with the amount of ink, the other way round from the values of exceptions.
  constexpr std::array<std::uint8_t, 2> tints{255, 128};
  constexpr int kInks = 4;
  // Two tints with four bytes each make eight: 0 to 3 are the solid and 4 to 7 the half tint.
  std::vector<std::uint8_t> printed(tints.size() * kInks);
  // InitConvert has to come before ConvertAligned, and EndConvert after it. outStep is the
  // distance in bytes from one printed tint to the next, so a press with another number of inks
  // needs another kInks.
  EXPECT_EQ(strategy->InitConvert({.inks = {ink}, .inStep = 1, .outStep = kInks}), 0)
      << strategy->GetError().text;
  EXPECT_EQ(strategy->ConvertAligned(tints.data(), printed.data(), tints.size()), 0);
  EXPECT_EQ(strategy->EndConvert(), 0);
  return printed;
}

TEST_F(ChangeOfKind, TellsWhichColoursTheNewKindPrintsOtherwise) {
  using Match = TQor::ColTransfMatch;
  // A case says both what the notice must mention and what the bytes must show, so neither a false
  // alarm nor a silent change gets through. Classic to Proof by solids, for example, has to name
  // the tints of Blue and print them otherwise, while Vivid stays as it was and goes unmentioned.
  const struct {
    TQor::ColTransfType from, to;
    Match match;
    bool hasOtherSolids, hasOtherTints;
  } cases[] = {{Classic, Orlend, Match::Solids, true, false}, {Digital, Classic, Match::Solids, true, false},
               {Classic, Proof, Match::Solids, false, true},  {Classic, Orlend, Match::Inks, false, true},
               {Classic, Proof, Match::Inks, false, false},   {Orlend, Digital, Match::Solids, false, false}};
  // The chroma is the root of 80 squared plus 100 squared, about 128, at a low L of 20. The press
  // can only print a substitute, and kinds may choose different ones.
  constexpr std::array beyondAnyPress{20.0, 80.0, -100.0};
  const InkHandle vivid = TIDB_GetColorInk(library.handle, "lab", beyondAnyPress.data(), 0, "nonsaveable",
                                           nullptr, "Vivid"),
                  blue = library.Ink("ClassicColors", "Blue");
  // Differences of up to 3 count as equal, and one byte beyond that is enough: 100 against 104
  // makes the print another one.
  const auto isOther = [](const auto& a, const auto& b) {
    return !std::ranges::equal(a, b, [](int x, int y) { return std::abs(x - y) <= 3; });
  };
  for (const auto& [from, to, match, hasOtherSolids, hasOtherTints] : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(from) << " to " << static_cast<int>(to)
                                    << " by match " << static_cast<int>(match));
    const auto strategy = library.New(kCoated, kUncoated, from);
    strategy->SetInksOrSolidsMatch(match);
    // Half tints get 25 less L and solids no offset, so this modification acts on the tints of
    // Blue and leaves its solid alone.
    ASSERT_EQ(strategy->SetInkModification({kBlue, {{50, {-25, 0, 0}}, {100, {0, 0, 0}}}}), 0);
    Save(strategy, kDay);
    const auto changed = Change(to);
    ASSERT_TRUE(changed);
    // Copied before anything is printed, so it holds just what the change has told.
    const std::string told = changed->GetError().text;
    EXPECT_EQ(told.find("Spot colours that the press can't print") != std::string::npos, hasOtherSolids);
    EXPECT_EQ(told.find("Tints of Blue") != std::string::npos, hasOtherTints);
    EXPECT_EQ(isOther(PrintTints(changed, vivid), PrintTints(strategy, vivid)), hasOtherSolids);
    EXPECT_EQ(isOther(PrintTints(changed, blue), PrintTints(strategy, blue)), hasOtherTints);
  }
}

TEST_F(ChangeOfKind, PrintsThroughALinkOfItsOwn) {
  const auto strategy = NewPlain(kUncoated);
  strategy->SetRenderingIntent(TQor::RenderingIntent::Saturation);
  Save(strategy, kDay);
  const std::string product = strategy->GetSettings().linkProduct;
  for (const auto type : {Digital, Orlend}) {
    const auto changed = Change(type);
    ASSERT_TRUE(changed);
    // The changed strategy doesn't take over the link of Day, but starts without a name for one.
    EXPECT_EQ(changed->GetSettings().linkName, "");
    Save(changed, kNight);
    EXPECT_EQ(changed->GetSettings().linkPolicy, Policy::Cached);
  }
  // The cached link is found by the name of its strategy. Neither the changes nor the saves to
  // kNight may have removed the one of kDay.
  EXPECT_TRUE(library.Get()->GetProcLinkFac()->FindProcLink(product, kDay));
}

TEST_F(ChangeOfKind, KeepsTheProcessesOfANamedLink) {
  const auto processes = library.Get()->GetProcFac();
  const auto links = library.Get()->GetProcLinkFac();
  // This link leads from kUncoated to kSevenInks, the strategy from kCoated to kUncoated. As
  // neither end is the same, the names after the change show which of the two they came from.
  const auto link =
      links->MakeProcLink("dorvu", processes->MakeProc(kUncoated), processes->MakeProc(kSevenInks), {});
  link->SetName("Proofer");
  // The strategy refers to the link by product and name, so the link has to be stored for Change
  // to find its processes.
  ASSERT_EQ(links->SaveProcLinkInDB(link), 0);
  const auto strategy = library.New(kCoated, kUncoated);
  strategy->SetDeviceLinkPolicy(Policy::Named, "dorvu", "Proofer");
  Save(strategy, kDay);

  const auto changed = Change(Digital);
  ASSERT_TRUE(changed);
  EXPECT_EQ(changed->GetSettings().linkPolicy, Policy::Cached);
  EXPECT_EQ(changed->GetSrcDstProfileNames().source, kUncoated);
  EXPECT_EQ(changed->GetSrcDstProfileNames().destination, kSevenInks);

  // When that is lost, there are those of the strategy.
  strategy->SetDeviceLinkPolicy(Policy::Named, "dorvu", "Lost");
  ASSERT_EQ(strategy->Save(kDay, "w"), 0);
  const auto without = Change(Digital);
  ASSERT_TRUE(without);
  EXPECT_EQ(without->GetSrcDstProfileNames().destination, kUncoated);
}

// A rule for a book replaces the beginning and the end of ink names. It may stand in for single
// mappings only if all inks of the book, mapped or not, still go where they went before; otherwise
// the mappings are kept one by one.
TEST_F(ChangeOfKind, LeadsMappedInksWhereTheyWent) {
  const auto database = library.Get()->GetInkDatabase();
  // All inks are copies of Brick, so nothing but their names can decide where they are led.
  const auto addBook = [&](std::string_view name, const std::vector<std::string>& inks) {
    ASSERT_TRUE(database->CreateBook(name, {1, static_cast<int>(inks.size()), 1}, TQor::InkBookType::Local));
    for (const std::string& ink : inks)
      ASSERT_TRUE(database->AddInk(name, {}, *database->NewInkByInfo(kBrick), ink)) << ink;
    ASSERT_TRUE(database->SaveBook(name));
  };
  addBook("New", {"Navy 1 Y", "Navy 2 Y", "Blue 3 X", "Gold", "AB"});
  const struct {
    const char* book;
    std::vector<std::string> inks;  // all of the book, in any order
    std::vector<std::pair<const char*, const char*>> mappings;
    // In "Series", "Blue" becomes "Navy" and "X" becomes "Y", in capitals or not, so one rule
    // covers both inks. In "Longer series" the same rule would also catch "Blue 3 X", which has no
    // mapping, and exchanged numbers fit no such rule.
    bool hasRule;
  } cases[] = {
      {"Series", {"Blue 1 X", "Blue 2 X"}, {{"Blue 1 X", "Navy 1 Y"}, {"blue 2 x", "navy 2 y"}}, true},
      {"One ink", {"Red"}, {{"Red", "Gold"}}, true},
      {"Longer series",
       {"Blue 1 X", "Blue 2 X", "Blue 3 X"},
       {{"Blue 1 X", "Navy 1 Y"}, {"Blue 2 X", "Navy 2 Y"}},
       false},
      {"Exchanged", {"Blue 1 X", "Blue 2 X"}, {{"Blue 1 X", "Navy 2 Y"}, {"Blue 2 X", "Navy 1 Y"}}, false},
      // "B" is both beginning and end, and would be replaced twice.
      {"Short", {"B"}, {{"B", "AB"}}, false},
      // The same name comes first.
      {"Renamed", {"Blue 3 X"}, {{"Blue 3 X", "Gold"}}, false},
  };
  for (const auto& [book, inks, mappings, hasRule] : cases) {
    SCOPED_TRACE(book);
    addBook(book, inks);
    const auto strategy = library.New();
    for (const auto& [from, to] : mappings)
      ASSERT_EQ(strategy->AddInkMapping({{book, from}, {"New", to}}), 0);
    // Contains is used because this strategy doesn't come from NewPlain and may have other
    // settings that Digital lacks.
    EXPECT_THAT(Ask(strategy), testing::Contains(Feature::InkMappings));
    Save(strategy, kDay);
    const auto changed = Change(Digital);
    ASSERT_TRUE(changed);
    // Inks without a mapping are asked too, since a rule that reaches too far would show in them.
    for (const std::string& ink : inks)
      EXPECT_EQ(changed->MapInk({book, ink}), strategy->MapInk({book, ink})) << ink;
    // It's either the rule or the mappings: "Series" ends with one rule and no mappings, "Longer
    // series" with no rule and both its mappings.
    EXPECT_EQ(changed->GetSettings().inkBookMappings.size(), hasRule ? 1u : 0u);
    EXPECT_EQ(changed->GetSettings().inkMappings.size(), hasRule ? 0 : mappings.size());
  }
}

TEST_F(ChangeOfKind, TakesTheBlackSetThatIsGiven) {
  Save(NewPlain(kMeasured), kDay);
  // A set that isn't found doesn't stop the change. The strategy then has a set with an empty
  // name, not a null pointer.
  for (const auto& [given, taken] : {std::pair{"GCR light", "GCR light"}, std::pair{"lost", ""}}) {
    const auto changed = Change(Digital, {.BlackSet = given});
    ASSERT_TRUE(changed);
    EXPECT_EQ(changed->GetSettings().process.gcr->GetName(), taken);
  }
}

TEST_F(ChangeOfKind, AnswersWithoutAChange) {
  const auto strategy = library.New();
  Save(strategy, kDay);
  // Pointers are compared here, so a change to the kind that the strategy already has must give
  // the very object that TQor_ColTransfDBNew gives, not an equal copy.
  EXPECT_EQ(Change(Classic), TQor_ColTransfDBNew(library.handle, kDay));
  // An unknown kind, a name that isn't stored and a missing library all give null.
  EXPECT_FALSE(Change(TQor::ColTransfType{5}));
  EXPECT_FALSE(TQor_ColTransfNewConvertType(library.handle, "lost", Digital, nullptr, {}));
  EXPECT_FALSE(TQor_ColTransfNewConvertType(nullptr, kDay, Digital, nullptr, {}));
  EXPECT_THAT(*TQor_ColTransfGetUnsupportedFeatures(nullptr, Digital), IsEmpty());
  EXPECT_THAT(*TQor_ColTransfGetUnsupportedFeatures(strategy, Proof), IsEmpty());
}

}  // namespace
