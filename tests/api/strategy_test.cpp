/*
 * Checks the exported strategy functions in three tests: what they answer for null pointers, what
 * a new strategy is made of and which message tells why none was made, and how strategies are
 * saved, found, listed and removed. Failure comes back in the kind of the result: null for an
 * object or a name, -1 for a number, an empty list for names. In the last test the order of the
 * calls matters, since later answers rest on what was saved, opened or removed before.
 */
#include "tqor/strategy.h"

#include <gmock/gmock.h>

#include "platform/text/messages.h"
#include "strategy/strategies.h"
#include "tqor/tqor_db.h"

using testing::ElementsAre;
using testing::IsEmpty;
using TQor::ColTransfType;

using Names = std::vector<std::string>;

TEST(StrategyExports, AnswerWithoutALibraryOrStrategy) {
  // Both pointers are empty, so each call below has to answer before it reads through them.
  const std::shared_ptr<TQorLibrary> library;
  const std::shared_ptr<TColTransf> strategy;
  EXPECT_FALSE(TQor_ColTransfNew(library, ColTransfType::Classic));
  EXPECT_FALSE(TQor_ColTransfNew(library, ColTransfType::Classic, "dorvu", kCoated, kUncoated, {}, {},
                                 TQor::RenderingIntent::Relative, 0, nullptr, nullptr));
  EXPECT_FALSE(TQor_ColTransfNew(library, ColTransfType::Classic, "dorvu", "link", {}));
  EXPECT_FALSE(TQor_ColTransfDBNew(library, "Day"));
  EXPECT_FALSE(TQor_ColTransfDBNewCopy(library, "Day"));
  int marker = 0;
  EXPECT_EQ(TQor_ColtransfScan(library, &marker, 0, false, false, false, "", "", "", "", 0, {}, {}), nullptr);

  EXPECT_EQ(TQor_ColTransfSave(strategy, "Day", nullptr, true, false), -1);
  EXPECT_EQ(TQor_ColTransfReloadFromFile(strategy, nullptr), -1);
  TQor_ColTransfUnload(strategy);
  EXPECT_EQ(TQor_ColTransfGetName(strategy), nullptr);
  // Starts as true, so that the check for false proves that the call writes the flag, even for a
  // null strategy.
  bool isWarning = true;
  EXPECT_EQ(TQor_ColTransfGetError(strategy, &isWarning), "Invalid Strategy Pointer.");
  EXPECT_FALSE(isWarning);
  EXPECT_EQ(TQor_ColTransfGetError(strategy, nullptr), "Invalid Strategy Pointer.");

  EXPECT_EQ(TQorDB_ColTransfGetType(library, "Day"), ColTransfType::Unknown);
  EXPECT_FALSE(TQorDB_ColTransfGetIsWriteProtected(library, "Day"));
  EXPECT_EQ(TQorDB_ColTransfGetLastModificationDate(library, "Day"), -1);
  EXPECT_EQ(TQorDB_ColTransfGetRequiredEngineVersion(library, "Day"), -1);
  EXPECT_EQ(TQorDB_ColTransfRemove(library, "Day"), -1);
  EXPECT_FALSE(TQorDB_ColTransfProcLinkRefinementFileIsReferenced(library, "Warmer"));
  const Names lists[] = {TQorDB_ColTransfList(library, 0, false, "", "", 0, {}, TQor::InkSet::Unknown),
                         TQorDB_ColTransfListAll(library, {}),
                         TQorDB_ColTransfListForProfile(library, kCoated),
                         TQorDB_ColTransfListForDstProcess(library, kCoated),
                         TQorDB_ColTransfListForPL(library, "dorvu", "link"),
                         TQorDB_ColTransfListForGCRPar(library, "GCR light"),
                         TQorDB_ColTransfListForDGC(library, "Gain.dgc"),
                         TQorDB_ColTransfListForInk(library, {"process", "Cyan"}),
                         TQorDB_ColTransfListForReferencedInk(library, "Cyan", "process"),
                         TQorDB_ColTransfListForInkBook(library, "process")};
  for (const Names& names : lists) EXPECT_THAT(names, IsEmpty());
}

TEST(StrategyExports, MakeStrategies) {
  const StrategyLibrary library;
  EXPECT_EQ(TQor_ColTransfNew(library.handle, ColTransfType::Orlend)->GetType(), ColTransfType::Orlend);
  // A number outside the known types comes back as null, while the enum cast itself lets it
  // through.
  EXPECT_FALSE(TQor_ColTransfNew(library.handle, ColTransfType{5}));

  // The intent comes as a plain int so that a case can pass -1. The two arrays go in each time,
  // and inks tells how many of their pairs count: 2 takes Moss of goec and Violet of
  // ClassicColors, 0 takes none.
  const auto make = [&](const char* product, const char* source, const char* destination, int intent,
                        int inks) {
    constexpr const char *kBooks[] = {"goec", "ClassicColors"}, *kInks[] = {"Moss", "Violet"};
    return TQor_ColTransfNew(library.handle, ColTransfType::Classic, product, source, destination, {}, {},
                             TQor::RenderingIntent{intent}, inks, kBooks, kInks);
  };
  const auto strategy = make("dorvu", kCoated, "", 1, 2);
  ASSERT_TRUE(strategy);
  const StrategySettings& settings = strategy->GetSettings();
  // The destination was given as an empty string, and the source press has taken its place.
  EXPECT_EQ(settings.destination, kCoated);
  EXPECT_EQ(settings.intent, TQor::RenderingIntent::Absolute);
  ASSERT_EQ(settings.items.size(), 2u);
  for (const AdvOptItem& item : settings.items) EXPECT_TRUE(item.IsKeepInOutput()) << item.ink.GetInkName();

  struct {
    const char *product, *source, *destination;
    int intent;
    std::string error;
  } cases[] = {
      {"dorvu", kCoated, kUncoated, -1, "TQor_ColtransfNew : illegal rendering intent"},
      {"dorvu", "gone", kUncoated, 3,
       "TColTransfFac::MakeColTransf : The source process gone is not found in the database."},
      {"dorvu", kCoated, "gone", 3,
       "TColTransfFac::MakeColTransf : The destination process gone is not found in the database."},
      {nullptr, kCoated, kUncoated, 3, "TQor_ColTransfNew lacks a library, or another thing that it needs."},
  };
  for (const auto& [product, source, destination, intent, error] : cases) {
    // Drops what earlier calls have reported, so that the message read after make can come only
    // from this case. Without it a case that reports nothing could pass on an old text.
    TakeMessages();
    EXPECT_FALSE(make(product, source, destination, intent, 0));
    const auto messages = TakeMessages();
    // The last message alone is compared; others may stand before it. With none at all the text is
    // empty, which fails against each of these errors.
    EXPECT_EQ(messages.empty() ? "" : messages.back().text, error);
  }
}

TEST(StrategyExports, StoreStrategiesAndAnswerForThem) {
  const StrategyLibrary library;
  const auto& handle = library.handle;
  const auto strategy = library.New(kCoated, kSevenInks);
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Day", nullptr, false, false), 0)
      << TQor_ColTransfGetError(strategy, nullptr);
  // The name is taken now and the call does not ask to replace it, so the same save that gave 0
  // gives -1, with an error and not a warning.
  EXPECT_EQ(TQor_ColTransfSave(strategy, "Day", nullptr, false, false), -1);
  bool isWarning = true;
  EXPECT_EQ(TQor_ColTransfGetError(strategy, &isWarning),
            "Color Transformation \"Day\" already exists - cannot save");
  EXPECT_FALSE(isWarning);
  // The refused save has left the strategy usable: the same object goes in under a second name.
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Night", nullptr, false, false), 0);

  // Asked for in small letters, the strategy is found and still tells its name as it was saved.
  const auto day = TQor_ColTransfDBNew(handle, "day");
  EXPECT_STREQ(TQor_ColTransfGetName(day), "Day");
  EXPECT_NE(TQor_ColTransfDBNewCopy(handle, "day"), day);
  // Changes only the object in memory. The reload must bring back the stored 0, or the 300 would
  // still be there.
  day->SetMaxCoverage(300);
  EXPECT_EQ(TQor_ColTransfReloadFromFile(day, nullptr), 0);
  EXPECT_EQ(day->GetSettings().maxCoverage, 0);
  TQor_ColTransfUnload(day);

  const Names both{"Day", "Night"};
  EXPECT_EQ(TQorDB_ColTransfList(handle, 7, false, kCoated, kSevenInks, 0, {}, TQor::InkSet::Unknown), both);
  EXPECT_EQ(TQorDB_ColTransfListAll(handle, ColTransfType::Classic), both);
  EXPECT_EQ(TQorDB_ColTransfListForProfile(handle, kCoated), both);
  EXPECT_EQ(TQorDB_ColTransfListForDstProcess(handle, kSevenInks), both);
  EXPECT_EQ(TQorDB_ColTransfListForInk(handle, {"process", "Cyan"}), both);
  // Cyan is an ink of these strategies, as the call above shows, yet none of them refers to it, so
  // the two questions get different answers.
  EXPECT_EQ(TQorDB_ColTransfListForReferencedInk(handle, "Cyan", "process"), Names());
  Names scanned;
  int marker = 0;
  // The marker carries the place of the scan from call to call and must start at 0; null ends the
  // loop. Each name is copied before the next call. After two names and the closing null the
  // marker stands at 1.
  while (const char* const name =
             TQor_ColtransfScan(handle, &marker, 4, false, false, false, nullptr, kSevenInks, nullptr,
                                nullptr, 0, {}, TQor::InkSet::Unknown))
    scanned.emplace_back(name);
  EXPECT_EQ(scanned, both);
  EXPECT_EQ(marker, 1);

  EXPECT_EQ(TQorDB_ColTransfGetType(handle, "Night"), ColTransfType::Classic);
  // The variable day still holds this strategy, also after the unload, so the removal is refused.
  // Night was never opened from the library and goes at once, which leaves Day alone in the list.
  EXPECT_EQ(TQorDB_ColTransfRemove(handle, "Day"), -1) << "held";
  EXPECT_EQ(TQorDB_ColTransfRemove(handle, "Night"), 0);
  EXPECT_THAT(TQorDB_ColTransfListAll(handle, {}), ElementsAre("Day"));
}
