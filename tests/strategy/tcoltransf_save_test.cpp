/*
 * Each test here changes a strategy, saves it, loads it again and compares the outcome: by single
 * settings, by content hash, by printed bytes or by the files on disk. ChangeAll sets a wide range
 * of settings, ExpectEqual holds two settings objects against each other, and Print runs one fixed
 * job through a strategy. The files are written below the root of a StrategyLibrary, where the
 * tests also cause failures on purpose. CachedStrategy serves the tests in which saving writes a
 * device link beside the strategy. The last test feeds texts to ReadText and checks what
 * CheckValues tells about them.
 */
#include <boost/filesystem/operations.hpp>
#include <tuple>

#include "devicelink/tproc_link_fac.h"
#include "platform/files/files.h"
#include "platform/text/topic_text.h"
#include "strategies.h"
#include "strategy/strategy_transfer.h"
#include "support/full_disk.h"

namespace {

using TQor::ColTransfInkOption;
using TQor::ColTransfType;
using Policy = TQor::ColTransfDeviceLinkPolicy;

const TQor::InkInfo kBrick("goec", "Brick"), kPetrol("goec", "Petrol"), kSand("pms1000c", "Sand"),
    kPlum("pms1000c", "Plum");

// Everything that a file holds, away from what a new strategy has.
void ChangeAll(TColTransf& strategy) {
  // For these there are no functions.
  strategy.ReadText(
      TopicText::Parse("[put opaque inks last]\nvalue=1\nGive Error On Profile Ignored=1\n"
                       "[ICC Process Link Definition for CMYK]\nTolerance=1.25\nCMYK Policy=1"));
  // The press of seven inks has to be set first: the ink names read below come from the
  // destination, and the inks for SetInksForMC are the ones after the fourth. With a press of four
  // inks that range would be empty.
  strategy.SetSrcDstProfiles(kCoated, kSevenInks, {}, {}, {});
  strategy.SetDeviceLinkPolicy(Policy::FromSettings, "coltrfrmpl", {});
  const auto inks = strategy.GetNamesOfDstProcInks();
  // Skips the first four names, so the list must hold at least four; with seven inks the last
  // three are passed.
  strategy.SetInksForMC({inks.begin() + 4, inks.end()}, {}, {});
  strategy.SetRenderingIntent(TQor::RenderingIntent::Saturation);
  strategy.SetIlluminantName("CIE Illuminant D65");
  strategy.SetBlackPointCompensation(true);
  strategy.SetMaxCoverage(320);
  strategy.SetCleanColorsSettings(TCleanColorsSettings(3));
  strategy.SetProcLinkRefinementFile("Less red");
  strategy.SetProcLinkRefinementSpotColors(true);
  strategy.SetOverruleSubstrateColor("goec", "Moss");

  strategy.SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
  strategy.SetOverprintModel(TQor::OverprintModel::Gravure);
  strategy.SetUnprofiledInksTintBehavior(TQor::UnprofiledInksTintBehavior::OfDestination);
  strategy.SetMaxBackgroundDeltaEThreshold(3.5);
  strategy.SetUseStabilizeColorBuilds(1);
  TStabilizePar stabilizePar(ColTransfType::Digital);
  stabilizePar.difference = TQor::DifferenceFunction::CIE2000;
  // Fractions such as 4 / 3.0 have no finite decimal form. ExpectEqual compares doubles exactly,
  // so they come back equal only if the file keeps enough digits, which a value like 1.5 would not
  // show.
  stabilizePar.maxNrInks = {true, 3, 4 / 3.0};
  strategy.SetStabilizePar(stabilizePar);
  strategy.SetConvertOpaqueInks(0);
  strategy.SetConvertUnregisteredInks(0);
  strategy.SetUseOptimizedDGC(true);
  strategy.SetLinearizeSpotColors(true);
  strategy.SetForPantone(0, "goec");

  strategy.AddInkMapping({kBrick, kSand});
  // The blanks at the ends of these prefixes and suffixes count. A reader or writer that trims its
  // values would turn "a " into "a", and the comparison of the book mappings would fail.
  strategy.AddInkBookMapping({"goec", "pms1000c", "a ", "b ", " c", ""});
  strategy.SetInkModification({kBrick, {{50, {1, -2.5, 1 / 3.0}}, {100, {0, 4, 0}}}, 1 / 3.0});
  strategy.SetDefaultDGC("gain15");
  strategy.SetInkBasedDGC(kBrick, "identity.dgc");
  strategy.SetInkBasedDGC(kSand, "");
  strategy.SetTuningCurve(kPetrol, "gain15.dgc");

  strategy.AdvItemAdd(-1, {.ink = kPlum}, ColTransfInkOption::DoNotProof);
  // One value for each of the seven inks of the press set above.
  const std::vector<double> values{0, 0.5, 1, 1 / 3.0, 1, 1, 1};
  strategy.AdvItemAdd(-1, {.ink = kBrick, .values = values, .measuredLab = {{50, -5, 7.25}}},
                      ColTransfInkOption::CustomValues);
  // The text holds what also has a meaning in the format that ReadText takes: a line break, an
  // equals sign and brackets, and a backslash besides. With more than 300 characters it also shows
  // that long values are not cut.
  strategy.AdvItemSetDescription(1, "For the cover:\n= [half] a \\ tint " + std::string(300, 'x'));
  // This is Sand of the book goec, not kSand, which is of pms1000c. It is the third item added, so
  // it stands at index 2, where KeepsEverySettingForOtherPrograms expects a conversion table; an
  // item put in before it would move it.
  strategy.AdvItemAdd(-1, {.ink = {"goec", "Sand"}}, ColTransfInkOption::Default);  // by a table of its book
  strategy.AdvItemAdd(-1, {.ink = kPetrol}, ColTransfInkOption::KeepInOutput);
  strategy.AddExtraOutputInkToCustomValues(0);

  // Last, as much else decides about black, too.
  const TProcLinkGCRParClassic::Values black{
      1.25, 0.5, 1 / 3.0, 200 / 3.0, {0, 1 / 3.0, 0.5, 1}, {1, 0.75, 0.5, 0}, {0.1, 0.2, 0.3}};
  strategy.SetCMYKPolicyForSpecialInks(TQor::CmykPolicy::WithinTolerance, 7 / 3.0);
  // The sets for process and for special inks share their values but differ in name and flags.
  // They are set apart from each other because the settings keep them in two separate choices.
  strategy.SetProcessGCRParam(std::make_shared<TProcLinkGCRParClassic>(
      "GCR own", black, GCRFlags{.smoothBlack = true, .singleColorBlack = true}));
  strategy.SetBlackGeneration(TQor::BlackGeneration::SamePure);
  strategy.SetProcessUseB2A(false);
  strategy.SetGamutMappingTechnique(TQor::GamutMapping::AlongHue);
  strategy.SetSpecialGCRParam(std::make_shared<TProcLinkGCRParClassic>("GCR other", black, GCRFlags{}));
  strategy.SetSpecialBlackGeneration(TQor::BlackGeneration::SameAmount);
  strategy.SetSpecialUseB2A(false);
  strategy.SetGamutMappingTechniqueForSpecialInk(TQor::GamutMapping::AlongHue);
  strategy.SetForceUseUnifiedDeviceLinksForProcess(true);
}

// Turns a list into a vector of what the function returns for its elements, in the same order, so
// that EXPECT_EQ also notices a different length or order. The call in decltype is not evaluated,
// which is why an empty list does no harm.
template <class List, class Values>
auto Each(const List& list, Values values) {
  std::vector<decltype(values(list.front()))> all;
  for (const auto& element : list) all.push_back(values(element));
  return all;
}

// Compares two settings objects in groups of fields, so that a failure points to its group, and
// goes on after a difference, so that one run shows them all. Only the fields named here are
// compared: a field added to StrategySettings goes unchecked until it is added here as well.
void ExpectEqual(const StrategySettings& a, const StrategySettings& b) {
  const auto processes = [](const StrategySettings& s) {
    return std::tuple(s.source, s.destination, s.linkPolicy, s.linkProduct, s.linkName, s.resolution,
                      s.illuminant, s.intent, s.blackPointCompensation, s.unifiedForProcess, s.maxCoverage,
                      s.linkRefinement, s.refinesSpotColors);
  };
  EXPECT_EQ(processes(a), processes(b));
  const auto plain = [](const StrategySettings& s) {
    return std::tuple(s.match, s.overprintModel, s.tintBehavior, s.maxBackgroundDeltaE, s.useStabilizedBuilds,
                      s.convertOpaqueInks, s.convertUnregisteredInks, s.useOptimizedDgc,
                      s.linearizeSpotColors, s.putOpaqueInksLast, s.errorOnIgnoredProfile, s.defaultDgc);
  };
  EXPECT_EQ(plain(a), plain(b));
  // Leaves out the gcr pointer, which differs between two strategies even when their sets are
  // alike. The sets are compared by content below.
  const auto choice = [](const InkChoice& c) {
    return std::tuple(c.blackGeneration, c.useB2A, c.gamutMapping, c.cmykPolicy, c.tolerance);
  };
  EXPECT_EQ(choice(a.process), choice(b.process));
  EXPECT_EQ(choice(a.special), choice(b.special));
  // Both strategies must have a set here, as the pointers are followed without a check.
  EXPECT_TRUE(a.process.gcr->IsEqual(*b.process.gcr));
  EXPECT_TRUE(a.special.gcr->IsEqual(*b.special.gcr));
  EXPECT_TRUE(a.cleanColors == b.cleanColors);
  EXPECT_TRUE(a.stabilizePar == b.stabilizePar);
  EXPECT_TRUE(a.substrate == b.substrate);
  EXPECT_TRUE(a.mcInks == b.mcInks);

  // With lastModified in the tuple, loading has to bring back the stored time of an item instead
  // of setting a new one.
  const auto item = [](const AdvOptItem& i) {
    return std::tuple(i.ink, i.option, i.table, i.values, i.measuredLab, i.adjustedTargetLab, i.lastModified,
                      i.description);
  };
  EXPECT_EQ(Each(a.items, item), Each(b.items, item));
  const auto table = [](const SpecialBookChoice& c) { return c.table; };
  EXPECT_EQ(Each(a.specialBooks, table), Each(b.specialBooks, table));
  const auto mapping = [](const InkMapping& m) { return std::pair(m.from, m.to); };
  EXPECT_EQ(Each(a.inkMappings, mapping), Each(b.inkMappings, mapping));
  const auto book = [](const InkBookMapping& m) {
    return std::tuple(m.from, m.to, m.prefixFrom, m.prefixTo, m.suffixFrom, m.suffixTo);
  };
  EXPECT_EQ(Each(a.inkBookMappings, book), Each(b.inkBookMappings, book));
  const auto modification = [](const TInkModification& m) {
    return std::tuple(m.ink, m.labOffsets, m.opacity);
  };
  EXPECT_EQ(Each(a.inkModifications, modification), Each(b.inkModifications, modification));
  const auto extra = [](const ExtraOutputInk& e) { return std::pair(e.ink, e.customValue); };
  EXPECT_EQ(Each(a.extraOutputInks, extra), Each(b.extraOutputInks, extra));
  const auto curve = [](const InkCurve& c) { return std::pair(c.ink, c.curve); };
  EXPECT_EQ(Each(a.inkBasedDgcs, curve), Each(b.inkBasedDgcs, curve));
  EXPECT_EQ(Each(a.tuningCurves, curve), Each(b.tuningCurves, curve));
}

TEST(StrategySaving, KeepsEverySettingForOtherPrograms) {
  const StrategyLibrary library;
  const auto strategy = library.New(kCoated, kSevenInks, ColTransfType::Digital);
  ChangeAll(*strategy);
  // Makes sure that the case is there at all: if the third item had no table, the comparison of
  // tables below would still pass, but would show less.
  ASSERT_TRUE(strategy->GetSettings().items[2].IsConversionTable());
  strategy->SetName("Every setting");
  ASSERT_EQ(strategy->Save("Every setting", "w"), 0) << strategy->GetError().text;
  EXPECT_FALSE(strategy->IsUnsaved());

  // A second instance over the same directory shares no loaded objects with the first, so what it
  // knows of the strategy comes from the files.
  const auto other = TQor_Init(library.copy.root.string(), "", nullptr, false, true);
  const auto again = TColTransf::Load(other->Get(), ColTransfType::Digital, "Every setting");
  EXPECT_EQ(again->GetError().text, "");
  ExpectEqual(strategy->GetSettings(), again->GetSettings());
}

// Goes through four kinds with one name for all. Loading passes the kind along with the name, and
// the trace prints the number of the kind that failed.
TEST(StrategySaving, BringsNewStrategiesOfEveryKindBack) {
  const StrategyLibrary library;
  for (const auto type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof}) {
    SCOPED_TRACE(static_cast<int>(type));
    const auto strategy = library.New(kCoated, kUncoated, type);
    strategy->SetProcessGCRParam(
        TProcLinkGCRPar::NewDefault({.smoothBlack = true}));  // as for measured presses
    strategy->SetName("New");
    ASSERT_EQ(strategy->Save("New", "w"), 0) << strategy->GetError().text;
    // The loaded strategy is a temporary, which lives until the end of this whole statement. Its
    // settings may therefore be read inside ExpectEqual, but a reference to them must not be kept
    // for later lines.
    ExpectEqual(strategy->GetSettings(), TColTransf::Load(library.Get(), type, "New")->GetSettings());
  }
}

TEST(StrategySaving, KeepsInksOfThePressInItsOutput) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  // One ink of the printing process and, below, one spot ink get the same option, so that both
  // sorts of ink book go through the file.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = {"process", "Magenta"}}, ColTransfInkOption::KeepInOutput), 0);
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kPlum}, ColTransfInkOption::KeepInOutput), 0);
  strategy->SetName("Kept");
  ASSERT_EQ(strategy->Save("Kept", "w"), 0) << strategy->GetError().text;
  ExpectEqual(strategy->GetSettings(),
              TColTransf::Load(library.Get(), ColTransfType::Classic, "Kept")->GetSettings());
}

TEST(StrategySaving, KeepsSetsThatSaveInk) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  // These sets are of another class than the ones in ChangeAll, so loading has to find out from
  // the file which class to make before IsEqual can succeed.
  const TProcLinkGCRParInkSave::Values values{
      .mode = TQor::BlackGenMode{2}, .start = 0.25, .maxK = 0.125, .range = 0.75, .tac = 0.8};
  strategy->SetProcessGCRParam(std::make_shared<TProcLinkGCRParInkSave>("Less ink", values));
  strategy->SetSpecialGCRParam(std::make_shared<TProcLinkGCRParInkSave>("", values));
  strategy->SetName("Saving");
  ASSERT_EQ(strategy->Save("Saving", "w"), 0) << strategy->GetError().text;
  ExpectEqual(strategy->GetSettings(),
              TColTransf::Load(library.Get(), ColTransfType::Classic, "Saving")->GetSettings());
}

// Cyan, and tints of three spot inks, alone and over each other.
std::vector<std::uint8_t> Print(TColTransf& strategy, bool makesTables) {
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  // The order of this list is the order of the bytes in a pixel: Cyan, Petrol, Plum, Brick.
  std::vector<InkHandle> ofJob{inks->NewInkByName("process", "Cyan")};
  for (const auto& spot : {kPetrol, kPlum, kBrick}) ofJob.push_back(inks->NewInkByInfo(spot));
  EXPECT_EQ(strategy.InitConvert({.inks = ofJob, .inStep = 4, .outStep = 8, .makesTables = makesTables}), 0)
      << strategy.GetError().text;
  // Six pixels of four bytes. The first, 0 255 0 0, is solid Petrol, the second solid Plum, and
  // the fifth, 200 75 0 40, puts Cyan, Petrol and Brick over each other.
  const std::vector<std::uint8_t> job{0, 255, 0,  0,  0,   0,  255, 0,  0, 90,  0,   0,
                                      0, 0,   35, 60, 200, 75, 0,   40, 0, 140, 200, 100};
  const int pixels = static_cast<int>(job.size() / ofJob.size());
  // Eight bytes for each pixel, to match outStep, which makes 48 for the six pixels. They start as
  // zero, so bytes that the conversion does not write are equal in two results.
  std::vector<std::uint8_t> printed(8 * pixels);
  EXPECT_EQ(strategy.ConvertAligned(job.data(), printed.data(), pixels), 0);
  strategy.EndConvert();
  return printed;
}

// Prints each strategy and takes its hash before saving, then expects the same hash and the same
// bytes from two copies: one loaded by name, and one exported to an archive and imported into a
// new strategy.
TEST(StrategySaving, ChangesNothingOnPaper) {
  const StrategyLibrary library;
  const struct {
    const char* name;
    ColTransfType type;
    const char* destination;
    int resolution;
    std::function<void(TColTransf&)> change;
    // Handed on to InitConvert by Print. Just the case with coarse tables sets it, together with
    // resolution 0; the others keep false and use resolution 1.
    bool makesTables = false;
  } cases[] = {
      {"black of spot inks", ColTransfType::Classic, "crom_offs", 1,
       [](auto& s) { s.SetSpecialBlackGeneration(TQor::BlackGeneration::Maximum); }},
      {"solids on a measured press", ColTransfType::Classic, "CMYKOGV_ClassicColors", 1,
       [](auto& s) { s.SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids); }},
      {"coarse tables", ColTransfType::Classic, kUncoated, 0, [](auto&) {}, true},
      {"values for a press of fewer inks", ColTransfType::Classic, "crom_offs", 1,
       [](auto& s) {
         // The four values are entered while the four-ink press is still set, and the press of
         // seven inks comes afterwards. In the other order the item would not hold values made for
         // a press of fewer inks.
         const std::vector<double> values{0.5, 0, 1, 1};
         s.AdvItemAdd(-1, {.ink = kPetrol, .values = values}, ColTransfInkOption::CustomValues);
         s.SetSrcDstProfiles(kCoated, kSevenInks, {}, {}, {});
       }},
  };
  for (const auto& [name, type, destination, resolution, change, makesTables] : cases) {
    SCOPED_TRACE(name);
    const auto strategy = TColTransf::New(library.Get(), type,
                                          {.product = "dorvu",
                                           .source = kCoated,
                                           .destination = destination,
                                           .resolution = TQor::Resolution{resolution}});
    change(*strategy);
    strategy->SetName(name);
    const auto printed = Print(*strategy, makesTables);
    const std::string hash = strategy->GetContentHash();
    ASSERT_EQ(strategy->Save(name, "w"), 0) << strategy->GetError().text;
    const auto stored = TColTransf::Load(library.Get(), type, name);
    EXPECT_EQ(stored->GetContentHash(), hash);
    EXPECT_EQ(Print(*stored, makesTables), printed);

    // Each case uses the same path, so from the second one on the export meets the archive of the
    // case before.
    const fs::path archive = library.copy.root / "archive";
    ASSERT_EQ(ExportStrategy(*stored, archive, {}), 0) << stored->GetError().text;
    const auto imported = TColTransf::New(library.Get(), type);
    std::map<std::string, StrategyArchive::Tags> tags;
    ASSERT_EQ(ImportStrategy(*imported, archive, {}, tags), 0) << imported->GetError().text;
    EXPECT_EQ(imported->GetContentHash(), hash);
    EXPECT_EQ(Print(*imported, makesTables), printed);
  }
}

// ---- with a device link of its own ----

struct CachedStrategy : StrategyLibrary {
  // The base class is built before the members, so New() and copy.root are ready when these
  // initialisers run. As the strategy is held by pointer, tests can change it even through a const
  // CachedStrategy.
  std::shared_ptr<TColTransf> strategy = New();
  // Where Save("A", "w") puts the strategy and its device link. Both names follow from the name
  // and the product given in the constructor.
  const fs::path file = copy.root / "w/coltrfrm/A.ctr", link = copy.root / "w/coltrfrmpl/A.pl";

  CachedStrategy() {
    strategy->SetName("A");
    strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  }
};

// Prints the same page before and after saving with the policy Cached. A stored link that gave
// other colours than the one in use before would show up in the second print.
TEST(StrategySaving, LeavesSingleColoursBesideCleanOnesAsTheyWere) {
  const CachedStrategy cached;
  cached.strategy->SetSrcDstProfiles(kCoated, "crom_offs", {}, {}, {});
  cached.strategy->SetForceUseUnifiedDeviceLinksForProcess(true);
  cached.strategy->SetCleanColorsSettings(TCleanColorsSettings(3));
  const auto inks = cached.Get()->GetProcFac()->MakeProc(kCoated)->GetInks();
  const auto print = [&] {
    // Four pixels of four bytes each, for a source and a press of four channels; ConvertAligned
    // gets 16 / 4 = 4 as the number of pixels.
    const std::array<std::uint8_t, 16> page{200, 178, 113, 226, 254, 149, 95,  124,
                                            40,  90,  60,  0,   9,   27,  250, 30};
    std::array<std::uint8_t, page.size()> printed{};
    EXPECT_EQ(cached.strategy->InitConvert({.inks = inks, .inStep = 4, .outStep = 4, .makesTables = false}),
              0);
    EXPECT_EQ(cached.strategy->ConvertAligned(page.data(), printed.data(), page.size() / 4), 0);
    cached.strategy->EndConvert();
    return printed;
  };
  const auto printed = print();
  ASSERT_EQ(cached.strategy->Save("A", "w"), 0) << cached.strategy->GetError().text;
  EXPECT_EQ(print(), printed);
}

TEST(StrategySaving, StoresItsDeviceLinkUnderItsName) {
  const CachedStrategy a;
  ASSERT_EQ(a.strategy->Save("A", "w"), 0) << a.strategy->GetError().text;
  EXPECT_EQ(a.strategy->GetSettings().linkName, "A");
  const auto first = ReadFile(a.link);
  ASSERT_TRUE(first);

  // A copy under another name has a link of its own, and leaves this one alone.
  ASSERT_EQ(a.strategy->Save("B", "w"), 0) << a.strategy->GetError().text;
  // Saving under another name leaves the link name of the strategy in memory as it was. Only the
  // copy, once loaded, names the link B.
  EXPECT_EQ(a.strategy->GetSettings().linkName, "A");
  const auto b = TColTransf::Load(a.Get(), ColTransfType::Classic, "B");
  EXPECT_EQ(b->GetSettings().linkName, "B");
  for (const char* const name : {"A", "B"})
    EXPECT_TRUE(a.Get()->GetProcLinkFac()->FindProcLink("coltrfrmpl", name)) << name;

  // A changed setting does not touch the stored link by itself; the file gets its new content with
  // the next Save.
  a.strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  EXPECT_EQ(ReadFile(a.link), first);
  ASSERT_EQ(a.strategy->Save("A", "w"), 0) << a.strategy->GetError().text;
  EXPECT_NE(ReadFile(a.link), first);
  EXPECT_EQ(a.strategy->GetSettings().linkName, "A");

  // With this policy the strategy no longer has a link of its own, so saving removes the file that
  // an earlier Save left under its name.
  a.strategy->SetDeviceLinkPolicy(Policy::FromSettings, {}, {});
  ASSERT_EQ(a.strategy->Save("A", "w"), 0) << a.strategy->GetError().text;
  EXPECT_FALSE(IsExistingNonDirectory(a.link));
}

TEST(StrategySaving, LosesNothingWhenItFails) {
  const CachedStrategy a;
  ASSERT_EQ(a.strategy->Save("A", "w"), 0) << a.strategy->GetError().text;
  const auto file = ReadFile(a.file), link = ReadFile(a.link);
  a.strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
  // This has to be a copy. GetSettings gives a reference to the live settings, and comparing that
  // with itself after a failed Save would succeed whatever had happened.
  const StrategySettings settings = a.strategy->GetSettings();
  const auto expectFailure = [&](std::string_view reason) {
    EXPECT_EQ(a.strategy->Save("A", "w"), -1);
    // Compares only the beginning, as the message may go on with details such as a path.
    EXPECT_EQ(a.strategy->GetError().text.substr(0, reason.size()), reason);
    ExpectEqual(a.strategy->GetSettings(), settings);
  };
  {
    // The disk counts as full for as long as this object lives, so the braces end the first
    // failure before the second one is set up.
    const FullDisk full;
    expectFailure("TColTransf::WriteRdbOutput : Cannot create file ");
  }
  // The registry of its links cannot be written.
  const fs::path registry = a.link.parent_path() / "zelqor_proc_link.res", aside = a.copy.root / "aside";
  // A directory in place of the registry file makes opening it for writing fail, whatever rights
  // the user has. The real registry waits beside it and must be back before the last Save.
  fs::rename(registry, aside);
  fs::create_directory(registry);
  expectFailure("TColTransf::WriteColTransf : Saving of cmykproclink goes wrong");
  fs::remove(registry);
  fs::rename(aside, registry);
  EXPECT_EQ(ReadFile(a.file), file);
  EXPECT_EQ(ReadFile(a.link), link);

  // Once the obstacles are gone the same strategy can be saved, and the link differs from the
  // first because the Absolute intent, set before the failures, is still there.
  EXPECT_EQ(a.strategy->Save("A", "w"), 0) << a.strategy->GetError().text;
  EXPECT_NE(ReadFile(a.link), link);
}

TEST(StrategyChecks, TellWhatIsMissing) {
  const StrategyLibrary library;
  // Each of these texts ends in an open key, and the cases append its value: link + "None" gives
  // "CMYK Process Link=None".
  const std::string link = "[Default Conversions]\nCMYK Product=dorvu\nCMYK=1\nCMYK Process Link=",
                    destination = "[ICC Process Link Definition for CMYK]\ndst Process=",
                    ink = "[Row0]\nBook=goec\nOption=8\nInk=";
  struct {
    std::string text, error;
    // A case that expects no error counts as complete, one with an error as incomplete, unless it
    // says otherwise. This works because error is declared, and so initialised, before it. The
    // missing ink of a Classic strategy states true twice: there is a warning, but CheckValues
    // still returns true.
    bool isWarning = false, isComplete = error.empty();
    ColTransfType type = ColTransfType::Classic;
  } cases[] = {
      {destination + "Uncoated press.icc\n" + ink + "Brick", ""},
      {ink + "None", ""},  // without a device link no ink is converted
      {link, "No Process Link selected for CMYK."},
      {link + "None", "Cannot get name of source or destination process for process link None in dorvu"},
      {destination + "None.icc", "The profile None.icc can not be loaded"},
      {"[ICC Process Link Definition for CMYK]\nsrc Process=None.icc\ndst Process=Uncoated press.icc",
       "The profile None.icc can not be loaded"},
      {destination + "Uncoated press.icc\n" + ink + "None", "Ink None doesn't exist in book goec", true,
       true},
      // Nobody knows the colour that its values are to be made of.
      {destination + "Uncoated press.icc\n[Row0]\nBook=goec\nOption=11\nInk=None",
       "Ink None doesn't exist in book goec", true, false, ColTransfType::Orlend},
      {destination + "Uncoated press.icc\n[Default Conversions]\nIlluminant=CIE Illuminant A",
       "The colours of ISOCoated_v2_eci.icc are known under CIE Illuminant D50 alone, not under CIE "
       "Illuminant A"},
  };
  for (const auto& [text, error, isWarning, isComplete, type] : cases) {
    const auto strategy = library.New(kCoated, kUncoated, type);
    strategy->ReadText(TopicText::Parse(text));
    EXPECT_EQ(strategy->CheckValues(), isComplete) << text;
    // The message starts with the name of the method, but only if there is one; without an error
    // the text must be wholly empty.
    EXPECT_EQ(strategy->GetError().text, error.empty() ? "" : "TColTransf::CheckValues : " + error);
    EXPECT_EQ(strategy->GetError().isWarning, isWarning) << text;
  }
}

}  // namespace
