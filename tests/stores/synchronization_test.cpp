/*
 * Tests how an open library learns of changes that others make in the same tree. Two libraries
 * opened separately on one root stand for two programs: one saves or the test writes files
 * directly, and the other calls TQor_NeedsSynchronize and TQor_Synchronize and is then asked what
 * it sees. A table covers the kinds of stored items; the other tests cover incomplete strategies,
 * a root that disappears, objects still held by callers, and blocking. Opening with the last
 * argument true is what keeps the libraries apart.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>

#include "curve/tcurvefactory.h"
#include "devicelink/tproc_link_refinement.h"
#include "inklimit/tinklimitfac.h"
#include "library/tlibrary.h"
#include "platform/text/numbers.h"
#include "process/tprocfac.h"
#include "support/library_tree.h"
#include "support/sample_library.h"
#include "tqor/black_generation.h"
#include "tqor/black_presets.h"
#include "tqor/devicelink.h"
#include "tqor/illuminants.h"
#include "tqor/inkdatabase.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

using TQor::SynchronizationResult;

namespace {

using Library = std::shared_ptr<TQorLibrary>;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc";

// A light between two colours.
bool SaveLight(const Library& library, double blue, double red) {
  // Two samples span 380 to 780, the blue end first. (1, 2) is therefore a reddish light and (2,
  // 1) a bluish one, which gives them different XYZ values.
  const std::array power{blue, red};
  return TQor_IllumSave(library, "Shop", 380, 780, power.data(), power.size(), 0) == 0;
}

// The X value alone is enough to tell the lights used here apart, and "none" stands for a light
// that isn't found.
std::string DescribeLight(const TIlluminant* light) {
  if (!light) return "none";
  std::array<double, 3> xyz;
  TQor_IllumGetXYZ(light, xyz.data());
  return FormatNumber(xyz[0]);
}

// The callers vary nothing but the ink limit, so presets saved with 300 and 280 differ in content
// while they share the name "Dark".
bool SavePreset(const Library& library, int mostInk) {
  const auto preset = TQor_BlackGenerationPresetNew(library, TQor::BlackGenerationType::Preset, "", mostInk,
                                                    0, 100, 0, 0, false, false, false);
  return TQor_BlackGenerationVeltraPresetSave(preset, "Dark", nullptr, true, false) == 0;
}

std::string DescribePreset(const Library& library) {
  // Looks in the list first, so that a missing preset is never loaded.
  if (std::ranges::count(TQor_BlackGenerationVeltraPresetList(library), "Dark") == 0) return "none";
  int mostInk = 0, number;
  bool flag;
  // The ink limit is the one value of interest; the others are written over each other in two
  // spare variables.
  TQor_BlackGenerationVeltraPresetGetValues(TQor_BlackGenerationPresetDBNew(library, "Dark"), &mostInk,
                                            &number, &number, &number, &number, &flag, &flag, &flag);
  return std::to_string(mostInk);
}

std::string Tell(bool isThere) { return isThere ? "there" : "none"; }

// What another program does, and how this one sees it.
const struct {
  // The entries run in order on one tree, and some need their predecessors: a light is added,
  // changed and then removed. Before and after its change, ask must give different texts, or the
  // entry proves nothing.
  const char* what;
  bool (*change)(const Library& other, const fs::path& root);
  std::string (*ask)(const Library& library);
  // False for items that the library finds without synchronizing. Such a change must not be
  // reported as pending, and TQor_Synchronize has to answer NothingChanged.
  bool needsSynchronize = true;
} kChanges[] = {
    {"a new light", [](const Library& other, const fs::path&) { return SaveLight(other, 1, 2); },
     [](const Library& l) { return DescribeLight(TQor_GetIlluminant(l, "Shop")); }},
    {"another light of that name",
     [](const Library& other, const fs::path&) { return SaveLight(other, 2, 1); },
     [](const Library& l) { return DescribeLight(TQor_GetIlluminant(l, "Shop")); }},
    {"no light", [](const Library&, const fs::path& root) { return fs::remove(root / "w/cmn/Shop.ill"); },
     [](const Library& l) { return DescribeLight(TQor_GetIlluminant(l, "Shop")); }},
    {"a new black-generation preset",
     [](const Library& other, const fs::path&) { return SavePreset(other, 300); }, DescribePreset},
    {"another preset of that name",
     [](const Library& other, const fs::path&) { return SavePreset(other, 280); }, DescribePreset},
    {"no preset",
     [](const Library& other, const fs::path&) {
       // Removes the preset that the two entries before have saved and replaced.
       return TQor_BlackGenerationVeltraPresetRemove(other, "Dark") == 0;
     },
     DescribePreset},
    {"a black-generation set",
     [](const Library& other, const fs::path&) {
       const std::array<double, 4> zeros{};
       return TQor_ProcLinkGCRParDBNew(other, "Little", 0.5, 0, 1, 0, zeros.data(), zeros.data(),
                                       zeros.data(), 1, 0) &&
              TQor_ProcLinkGCRParSave(other) == 0;
     },
     [](const Library& l) { return Tell(TQor_ProcLinkGCRParFind(l, "Little") != nullptr); }},
    {"an ink book",
     [](const Library& other, const fs::path&) {
       return TIDB_CreateInkBook(other, "Mine", "", 1, 9, 9, TQor::InkBookType::Local, true, "") == 0 &&
              TIDB_SaveBook(other, "Mine") == 0;
     },
     [](const Library& l) { return Tell(TIDB_BookExists(l, "Mine")); }},
    {"a process",
     [](const Library& other, const fs::path&) {
       return TQorDB_ProcCopy(other, kCoated, "New.icc", false) == 0;
     },
     [](const Library& l) { return Tell(TQor_ProcDBNew(l, "New.icc") != nullptr); }},
    {"an ink limitation",
     [](const Library&, const fs::path& root) {
       // The folder has to exist before the file can be written; if it is there already, this does
       // nothing.
       fs::create_directories(root / "w/inklimit");
       return SaveFile(root / "w/inklimit/Press.inklimit", "of a later version");
     },
     [](const Library& l) {
       // The file just written holds no limitation that this version can read, so the list is
       // asked for all versions.
       return Tell(!l->Get()->GetInkLimitFac()->ListAll(TInkLimitFac::Versions::all).empty());
     }},
    {"a device link",
     [](const Library& other, const fs::path&) {
       const auto link = TQor_ProcLinkNew(other, "dorvu", TQor_ProcDBNew(other, kCoated),
                                          TQor_ProcDBNew(other, kUncoated), {});
       // The name has to be set before saving, as the link is looked up by it afterwards.
       return TQor_ProcLinkSetName(link, "Link") == 0 && TQor_ProcLinkSaveInDB(link, 0) == 0;
     },
     [](const Library& l) {
       return Tell(TQor_ProcLinkDBNew(l, "dorvu", "Link", 0, 255, 0, 255) != nullptr);
     }},
    {"a refinement of links",
     [](const Library& other, const fs::path&) {
       const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK);
       // The factory belongs to the other library, yet the first one's factory must find the file
       // at once, hence the false at the end of this entry.
       return other->Get()->GetProcLinkRefinementFactory()->Save(*refinement, "Warm") == 0;
     },
     [](const Library& l) { return Tell(l->Get()->GetProcLinkRefinementFactory()->Load("Warm") != nullptr); },
     false},
    {"a strategy",
     [](const Library& other, const fs::path&) {
       const auto strategy = TQor_ColTransfNew(other, TQor::ColTransfType::Classic, "dorvu", kCoated,
                                               kUncoated, {}, TQor::BlackGeneration::Separation,
                                               TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
       return TQor_ColTransfSave(strategy, "Job", nullptr, false, false) == 0;
     },
     [](const Library& l) { return Tell(TQor_ColTransfDBNew(l, "Job") != nullptr); }},
    {"a curve",
     [](const Library& other, const fs::path&) {
       // The file goes straight into the curve root; the other library serves only to tell where
       // that is.
       return SaveFile(other->Get()->GetCurveRoot() / "gain15.dgc", R"({"type":"dgc"})");
     },
     [](const Library& l) {
       // This also runs before the file exists, and the curve is used unchecked, so the factory
       // must return one in both cases. What it prints for 0.5 tells the two apart.
       const auto curve = l->Get()->GetCurveFactory()->GetCurve("gain15.dgc", TQor::CurveType::DotGain);
       double printed = 0;
       curve->GetCompensationValue(0.5, printed);
       return std::to_string(printed);
     }},
};

}  // namespace

TEST(Synchronization, TakesOverWhateverAnotherProgramChanged) {
  const SampleCopy sample;
  // Also called in the loop below, where each call gives a library that reads the tree from
  // scratch.
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const Library library = open(), other = open();
  ASSERT_TRUE(library && other);
  for (const auto& [what, change, ask, needsSynchronize] : kChanges) {
    // Asked first on purpose: whatever the library keeps in memory from this answer must be
    // renewed by the synchronization. For the second light it is the X of (1, 2), which has to
    // become that of (2, 1).
    const std::string before = ask(library);
    EXPECT_FALSE(TQor_NeedsSynchronize(library)) << what;
    ASSERT_TRUE(change(other, sample.root)) << what;
    EXPECT_EQ(TQor_NeedsSynchronize(library), needsSynchronize) << what;
    EXPECT_EQ(TQor_Synchronize(library),
              needsSynchronize ? SynchronizationResult::Synchronized : SynchronizationResult::NothingChanged)
        << what;
    // A synchronization must settle everything, including changes that it didn't need to take
    // over.
    EXPECT_FALSE(TQor_NeedsSynchronize(library)) << what;
    const std::string after = ask(library);
    EXPECT_NE(after, before) << what;
    // The measure of success is a fresh opening: a synchronized library must see what a new one
    // sees.
    EXPECT_EQ(after, ask(open())) << what;
  }
}

TEST(Synchronization, BringsStrategiesWhatTheyLacked) {
  const SampleCopy sample;
  const auto open = [&] { return TQor_Init(sample.root.string(), "", nullptr, false, true); };
  const Library library = open(), other = open();
  const auto strategy = TQor_ColTransfNew(other, TQor::ColTransfType::Digital, "dorvu", kCoated, kUncoated,
                                          {}, TQor::BlackGeneration::Separation,
                                          TQor::RenderingIntent::Relative, 0, nullptr, nullptr);
  ASSERT_TRUE(SavePreset(other, 300));
  // The strategy refers to the preset by name, so the preset must exist at this point, though not
  // later.
  ASSERT_EQ(TQor_ColTransfSetProcessGCRByName(strategy, "Dark"), 0);
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Job", nullptr, false, false), 0);
  // Deleted behind the back of both libraries, after the strategy was saved with its reference.
  ASSERT_TRUE(fs::remove(sample.root / "w/gcr/Dark.json"));  // which the strategy needs
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  // A strategy that lacks its preset is still returned, and it carries an error that says so.
  const auto lacking = TQor_ColTransfDBNew(library, "Job");
  EXPECT_NE(TQor_ColTransfGetError(lacking, nullptr), "");
  // Saved meanwhile, it waits.
  EXPECT_EQ(TQor_ColTransfSave(TQor_ColTransfDBNewCopy(library, "Job"), "Copy", nullptr, false, false), 0);

  // An unrelated change gives the library something to synchronize while the preset stays missing.
  // The strategy can't improve by this, so the same object must be returned.
  ASSERT_TRUE(SaveLight(other, 1, 2));
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  EXPECT_EQ(TQor_ColTransfDBNew(library, "Job"), lacking) << "it lacks the same";
  // Now the preset is back. Both the saved strategy and the copy that was saved while incomplete
  // have to find it by the name they kept.
  ASSERT_TRUE(SavePreset(other, 300));
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  for (const char* const name : {"Job", "Copy"}) {
    const auto complete = TQor_ColTransfDBNew(library, name);
    EXPECT_EQ(TQor_ColTransfGetError(complete, nullptr), "") << name;
    const char* preset = nullptr;
    TQor_ColTransfGetProcessGCRName(complete, &preset);
    EXPECT_STREQ(preset, "Dark") << name;
  }
}

TEST(Synchronization, WaitsForADriveThatIsAway) {
  const SampleCopy sample;
  const auto library = TQor_Init(sample.root.string());
  const fs::path away = sample.root.parent_path() / "away";
  // Builds a new strategy on each call and converts one pixel of four inks, so it fails if the
  // library can no longer deliver its processes.
  const auto print = [&] {
    const auto strategy =
        TQor_ColTransfNew(library, TQor::ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
    std::array<std::uint8_t, 4> page{200, 100, 50, 0}, printed{};
    EXPECT_EQ(TQor_ColTransfInitConvert(strategy, TQor_ProcGetInks(TQor_ProcDBNew(library, kCoated))), 0);
    EXPECT_EQ(TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), 1), 0);
    return printed;
  };
  // Runs once while the tree is in place, which gives the result to compare with and has the
  // processes loaded before they vanish.
  const auto before = print();

  fs::rename(sample.root, away);
  // The first round has no root at all, the second an empty folder in its place. Both must count
  // as a failure and not as a library from which everything was deleted.
  for (const bool isEmpty : {false, true}) {  // as the place where a drive was mounted
    if (isEmpty) fs::create_directory(sample.root);
    EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Failed);
    EXPECT_EQ(print(), before);
    EXPECT_FALSE(SaveLight(library, 1, 2));
    EXPECT_FALSE(SavePreset(library, 300));
    EXPECT_EQ(TQor_ProcSave(TQor_ProcDBNew(library, kCoated), "Copy"), -1);
    // The refused saves must not create the root: it exists in the second round only because the
    // test made it.
    EXPECT_EQ(fs::exists(sample.root), isEmpty);
  }
  EXPECT_TRUE(fs::is_empty(sample.root)) << "what is stored there would be lost";

  fs::remove(sample.root);
  fs::rename(away, sample.root);
  // Whether anything counts as changed after the return is left open; the library just has to work
  // with the tree again.
  EXPECT_NE(TQor_Synchronize(library), SynchronizationResult::Failed);
  EXPECT_EQ(print(), before);
  EXPECT_TRUE(SavePreset(library, 300));
}

TEST(Synchronization, LeavesLightsToTheirHoldersAndD50ToAll) {
  const LibraryTree tree;
  const auto open = [&] { return TQor_Init(tree.root.string(), "", nullptr, false, true); };
  const Library library = open(), other = open();
  const fs::path read = tree.root / "r/cmn", own = tree.root / "w/cmn";
  ASSERT_TRUE(SaveLight(other, 1, 2));
  EXPECT_FALSE(TQor_NeedsSynchronize(other)) << "of its own work";
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  // These pointers are kept across the synchronizations below, to show which objects are replaced
  // and which stay.
  const auto held = TQor_GetIlluminant(library, "Shop"), d50 = TQor_GetDefaultIlluminant(library);
  const std::string asHeld = DescribeLight(held);

  ASSERT_TRUE(SaveLight(other, 2, 1));
  std::string text = ReadFile(read / "CIE~20Illuminant~20D65.ill").value();
  // Makes a light with the values of D65 that calls itself D50. Saved among the user's own lights,
  // it must not take the place of the D50 that the library already uses.
  text.replace(text.find("D65"), 3, "D50");
  ASSERT_TRUE(SaveFile(own / "Another.ill", text));
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  // The name now leads to a new object, while the former one keeps its values for whoever still
  // holds it.
  EXPECT_NE(TQor_GetIlluminant(library, "Shop"), held);
  EXPECT_EQ(DescribeLight(held), asHeld);
  EXPECT_EQ(TQor_GetIlluminant(library, "D50"), d50);
  EXPECT_EQ(TQor_GetDefaultIlluminant(library), d50);
  EXPECT_FALSE(TQor_NeedsSynchronize(library));

  // An ink that is known by its Lab holds in one light.
  const std::array half{0.5, 0.7, 0.4};
  // A press of one ink that depends on the light "Shop". Having one ink, it takes a single device
  // value per colour, so the conversion below uses just the first of the three numbers.
  const auto press =
      TQor_ProcNew(library, {TIDB_GetColorInk(library, "lab", half.data(), 0, "", nullptr, "Moss")}, -1, "",
                   nullptr, 0, TQor_GetIlluminant(library, "Shop"), true);
  const auto print = [&] {
    std::array<double, 3> xyz{};
    EXPECT_EQ(TQor_ProcToXYZ(press, half.data(), xyz.data(), nullptr, 1), 0);
    return xyz;
  };
  const auto before = print();
  ASSERT_TRUE(fs::remove(own / "Shop.ill"));
  ASSERT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  EXPECT_FALSE(TQor_GetIlluminant(library, "Shop"));
  // The light can no longer be found by name, but the press made with it must go on giving the
  // same colours.
  EXPECT_EQ(print(), before);
}

TEST(Synchronization, TakesOverWhatOthersChangedUnlessSomebodyBlocksIt) {
  const LibraryTree tree;
  const auto library = tree.Open(), other = TQor_Init(tree.root.string(), "", nullptr, false, true);
  ASSERT_TRUE(library && other);
  const auto factory = library->Get()->GetProcFac();
  // Kept to show later that a synchronization leaves an unchanged process as the same object.
  const auto spec = factory->FindProc("spec");
  EXPECT_FALSE(TQor_NeedsSynchronize(library));
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::NothingChanged);

  // Writes the index by hand, as another program would, with one process that neither library
  // knows yet.
  ASSERT_TRUE(SaveFile(tree.root / "w/cmn/zelqor_proc.res", "[proc_Press]\ntype=print\nnrinks=4\n"));
  EXPECT_TRUE(TQor_NeedsSynchronize(library));
  // A blocker stops the synchronization whichever of the two libraries it was asked from.
  for (const auto& holder : {library, other}) {
    const auto blocker = TQor_BlockSynchronization(holder);
    // Asking again while a blocker is held gives the same one, so calls may be nested.
    EXPECT_EQ(TQor_BlockSynchronization(holder), blocker);
    EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Blocked);
    EXPECT_EQ(TQor_SynchronizeICCProfiles(library), SynchronizationResult::Blocked);
    // The fourth argument asks to synchronize as well. When that is blocked, opening must still
    // succeed, and it returns the library that was opened last.
    EXPECT_EQ(TQor_Init(tree.root.string(), "", nullptr, true), other);
  }
  // Each blocker ends with its round of the loop, and the lock file has to go with it, or later
  // synchronizations would stay blocked.
  EXPECT_FALSE(fs::exists(tree.root / "w/cmn/synchronization_blocker.lock"));
  // Nothing may have been taken over while the blockers were held.
  EXPECT_FALSE(factory->FindProc("Press"));

  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::Synchronized);
  EXPECT_TRUE(factory->FindProc("Press"));
  EXPECT_EQ(factory->FindProc("spec"), spec);
  // The change has been taken over once and must not be reported again.
  EXPECT_EQ(TQor_Synchronize(library), SynchronizationResult::NothingChanged);

  // This opening returns the same library as in the loop and, no longer blocked, synchronizes it.
  // So the other library learns of the new process without a call of TQor_Synchronize.
  EXPECT_TRUE(TQor_Init(tree.root.string(), "", nullptr, true));
  EXPECT_TRUE(other->Get()->GetProcFac()->FindProc("Press"));
}
