/*
 * Checks how a colour strategy is read from its text file: old keys, damaged contents, missing
 * references, and the choice between files. Read parses a text directly into a strategy and needs
 * no file, which suits tests of single keys. Write puts a file into the library copy, and
 * TColTransf::Load or ReloadFromFile then goes the whole way by name. Load returns an object even
 * on failure, so the tests ask GetError and IsUsable for the outcome. An error text alone does not
 * make a strategy unusable: a lost table, light or preset is reported and reading goes on.
 */
#include <boost/filesystem/operations.hpp>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "platform/files/files.h"
#include "platform/text/messages.h"
#include "strategies.h"
#include "strategy/file/strategy_file.h"

namespace {

using TQor::BlackGeneration;
using TQor::ColTransfInkOption;
using TQor::ColTransfType;
using Policy = TQor::ColTransfDeviceLinkPolicy;

// Both end with a line break, so a test can append its keys directly.
const std::string kConversions = "[Default Conversions]\n",
                  kProcesses = "[ICC Process Link Definition for CMYK]\n";

// Gives the shortest text that names both processes. The source is fixed, so strategies read from
// such files can be told apart by their destination.
std::string FileTo(std::string_view press) {
  return kProcesses + "src Process=ISOCoated_v2_eci.icc\ndst Process=" + std::string(press) + "\n";
}

struct StrategyFiles : StrategyLibrary {
  // The name is used as it appears on disk, with a space written as ~20. The area is "w" or "r",
  // and its folder is created first since SaveFile is expected to succeed.
  void Write(std::string_view name, std::string_view text, std::string_view area = "w") const {
    fs::create_directories(copy.root / std::string(area) / "coltrfrm");
    ASSERT_TRUE(SaveFile(copy.root / std::string(area) / "coltrfrm" / (std::string(name) + ".ctr"), text));
  }
  // The strategy gets neither a name nor a file, so what it holds afterwards comes from the text
  // and the defaults of its kind.
  std::shared_ptr<TColTransf> Read(std::string_view text, ColTransfType type = ColTransfType::Classic) const {
    auto strategy = std::make_shared<TColTransf>(Get(), type);
    strategy->ReadText(TopicText::Parse(text));
    return strategy;
  }
};

TEST(StrategyReading, FindsWhatOlderFilesMean) {
  const StrategyFiles library;
  // Each row pairs a text with a kind and a check of the resulting settings. The kind matters
  // because the same text can mean different things to different kinds.
  struct {
    std::string text;
    ColTransfType type;
    bool (*isRead)(const StrategySettings&);
  } cases[] = {
      {"", ColTransfType::Classic,
       [](const StrategySettings& s) {
         // An empty text is no error for ReadText and yields the defaults. An empty file is
         // treated differently by Load, as a later test shows.
         return s.source == kCoated && s.destination == kCoated && s.linkPolicy == Policy::FromSettings &&
                s.illuminant == "CIE Illuminant D50" && !s.useOptimizedDgc;
       }},
      {kConversions + "CMYK=0", ColTransfType::Classic,
       [](const StrategySettings& s) { return s.linkPolicy == Policy::FromSettings; }},
      {kConversions + "CMYK=0", ColTransfType::Digital,
       [](const StrategySettings& s) { return s.linkPolicy == Policy::Cached; }},
      {kConversions + "CMYK=1\nCMYK Product Name=verolt\nCMYK Process Link=My~20link", ColTransfType::Classic,
       [](const StrategySettings& s) {
         // The old product name verolt turns into dorvr, and ~20 in the link name into a space.
         // With a named link and no processes in the text, the source stays empty instead of
         // taking the default.
         return s.linkPolicy == Policy::Named && s.linkProduct == "dorvr" && s.linkName == "My link" &&
                s.source.empty() && s.process.blackGeneration == BlackGeneration::SameAmount;
       }},
      {kProcesses + "src Process=Seven inks.icc\nRendering Intent=1\nCMYK Policy=0\nTolerance=   1.50",
       ColTransfType::Classic,
       [](const StrategySettings& s) {
         // The text gives no destination, which then equals the source. The padding before 1.50
         // must not disturb the number.
         return s.destination == kSevenInks && s.intent == TQor::RenderingIntent::Absolute &&
                s.special.cmykPolicy == TQor::CmykPolicy::Off && s.special.tolerance == 1.5;
       }},
      {kProcesses + "Black Mapping=1\nNo Black Mapping=1", ColTransfType::Classic,
       [](const StrategySettings& s) { return s.process.blackGeneration == BlackGeneration::Black; }},
      {kProcesses + "No Black Mapping=1\nSingle Color Black=1", ColTransfType::Classic,
       [](const StrategySettings& s) { return s.process.blackGeneration == BlackGeneration::SamePure; }},
      {"[Black Generation]\nspecial_blackgen=3", ColTransfType::Orlend,
       [](const StrategySettings& s) { return s.special.blackGeneration == BlackGeneration::SamePure; }},
      {"[Color Strategy]\nZelQor=1299\n[Black Generation]\nspecial_blackgen2=3", ColTransfType::Digital,
       [](const StrategySettings& s) { return s.special.blackGeneration != BlackGeneration::SamePure; }},
      {"[Row0]\nInk=Spot 1\nBook=pms1000c\nOption=14\nRefined Values=4   1.5  20.0   0.0 100.0",
       ColTransfType::Digital,
       [](const StrategySettings& s) {
         // The leading 4 in Refined Values is the count and not a value, so four numbers remain.
         // The row carries no date, hence -1.
         return s.items.size() == 1 && s.items[0].ink == TQor::InkInfo("pms1000c", "Spot 1") &&
                s.items[0].values == std::vector<double>{1.5, 20, 0, 100} && s.items[0].lastModified == -1;
       }},
  };
  for (const auto& [text, type, isRead] : cases)
    EXPECT_TRUE(isRead(library.Read(text, type)->GetSettings())) << text << "\n" << static_cast<int>(type);
}

// The counts in this text go up to 2000000000. Sizes must follow what is really there, or reading
// would try to reserve memory for billions of entries.
TEST(StrategyReading, TakesNoMoreThanDamagedFilesHold) {
  const StrategyFiles library;
  const auto strategy = library.Read(
      "[InkMapping]\nUseInkMapping=1\nNumberOfInkMapping=2000000000\n[INKMAP 0]\nSrcInkName=A\n"
      "[InkModification]\nUseInkModification=1\nNumberOfInkModification=1\n[INKMOD 0]\nInkName=A\n"
      "NumberOfPercentages=2000000000\nPercentages=50 100\nModification 0=1\n"
      "[Extra output inks]\nuse extra output inks=1\nnumber of extra output inks=2\n"
      "[EOI 0]\ninkbookname=goec\ninkname=A\nCustomValuesIndex=2000000000\n"
      "[EOI 1]\ninkbookname=goec\ninkname=B\nCustomValuesIndex=7\n"
      "[Row0]\nInk=C\nBook=goec\nOption=4\nCustom Values=2000000000  10.0\n");
  const StrategySettings& settings = strategy->GetSettings();
  // One INKMAP section exists, so there is one mapping, whatever the count says.
  EXPECT_EQ(settings.inkMappings.size(), 1);
  ASSERT_EQ(settings.inkModifications.size(), 1);
  // Two percentages are listed, 50 and 100, and that sets the number of offsets.
  EXPECT_EQ(settings.inkModifications[0].labOffsets.size(), 2);
  ASSERT_EQ(settings.extraOutputInks.size(), 2);
  // Neither 2000000000 nor 7 is a usable index for two inks. They still end up with different
  // indexes, 1 and 0, both within range.
  EXPECT_EQ(settings.extraOutputInks[0].customValue, 1);
  EXPECT_EQ(settings.extraOutputInks[1].customValue, 0);
  ASSERT_EQ(settings.items.size(), 3);
  // The row promises 2000000000 values but holds one, 10. The result has six places, four for the
  // press and two for the extra inks, and those without a value are zero.
  EXPECT_EQ(settings.items[0].values, (std::vector<double>{10, 0, 0, 0, 0, 0}));
}

TEST(StrategyReading, KeepsValuesOfExtraInksWhenThePressHasOtherInks) {
  const StrategyFiles library;
  const auto strategy = library.Read(
      "[Row0]\nInk=C\nBook=goec\nOption=4\nCustom Values=8  10.0  20.0  30.0  40.0   5.0   6.0   7.0  80.0\n"
      "[Extra output inks]\nuse extra output inks=1\nnumber of extra output inks=1\n"
      "[EOI 0]\ninkbookname=goec\ninkname=A\nCustomValuesIndex=0\n");
  // Eight values were written: four, then 5, 6 and 7 for inks this press lacks, then 80 for the
  // extra ink. The first four stay and 80 moves up to the fifth place, so that the extra ink
  // doesn't receive the 5.
  EXPECT_EQ(strategy->GetSettings().items.at(0).values, (std::vector<double>{10, 20, 30, 40, 80}));
}

TEST(StrategyReading, GoesOnWithoutAConversionTableThatThereIsNoMore) {
  const StrategyFiles library;
  const auto strategy = library.Read(kConversions + "GoeGuide Convertion Table=Gone");
  EXPECT_TRUE(strategy->GetError().text.starts_with(
      "TColTransf::LoadColTransf : The Color Strategy refers to an unknown conversion table for ink book "));
  // The message is only a notice. The strategy remains usable, with the name of the lost table
  // cleared.
  EXPECT_TRUE(strategy->IsUsable());
  EXPECT_EQ(strategy->GetSettings().specialBooks[1].table, "");
}

TEST(StrategyReading, TellsWhatTheLibraryLacks) {
  const StrategyFiles library;
  // Saved before any text is read, so that one preset name can be resolved and the other can't.
  ASSERT_EQ(TGcrBlackGenerationVeltraPreset(library.Get(), {.maxBlack = 90}).Save("Our black"), 0);
  const std::string light = kConversions + "Illuminant=",
                    preset = "[Black Generation]\nprocess_black_generation_type=6\nprocess_gcr_name=";
  const struct {
    std::string text, missing;
  } cases[] = {{light + "CIE Illuminant A", ""},
               {light + "House light", "light House light"},
               {preset + "Our~20black", ""},
               {preset + "Their~20black", "preset Their black"}};
  for (const auto& [text, missing] : cases) {
    const auto strategy = library.Read(text);
    EXPECT_EQ(strategy->GetError().text.empty(), missing.empty()) << strategy->GetError().text;
    // For rows that expect no error this holds by itself, since an empty text is found in every
    // string. The line before is the real check there.
    EXPECT_NE(strategy->GetError().text.find(missing), std::string::npos) << strategy->GetError().text;
    EXPECT_TRUE(strategy->IsUsable());
  }
}

TEST(StrategyReading, TellsWhyThereIsNone) {
  const StrategyFiles library;
  // The file exists but has no content, which must give another reason than a file that isn't
  // there.
  library.Write("Empty", "");
  for (const auto& [name, reason] : {std::pair{"Missing", "Color Strategy Missing not found"},
                                     {"Empty", "Color Strategy Empty could not be loaded: empty file"}}) {
    const auto strategy = TColTransf::Load(library.Get(), ColTransfType::Classic, name);
    EXPECT_EQ(strategy->GetError().text, std::string("TColTransf::LoadColTransf() : ") + reason);
    EXPECT_FALSE(strategy->IsUsable());
    // A failed load leaves a strategy that counts as unsaved.
    EXPECT_TRUE(strategy->IsUnsaved());
  }
}

TEST(StrategyReading, RefusesDamagedFiles) {
  const StrategyFiles library;
  // The damaged variants are all cut from a file that Save has really written, so they follow the
  // current format.
  ASSERT_EQ(TColTransf::New(library.Get(), ColTransfType::Classic)->Save("Night", "w"), 0);
  const fs::path file = library.Get()->GetPath("coltrfrm", "Night", "ctr", "w");
  const std::string whole = ReadFile(file).value();
  // Earlier versions marked no end: the processes decide.
  const std::size_t first = whole.find('\n') + 1, last = whole.rfind('\n', whole.size() - 2) + 1;
  // Leaves out the first and the last line. For "a\nbc\nd\n" first is 2 and last is 5, which
  // leaves "bc\n"; the search for last starts before the final line break, or it would find that
  // one.
  const std::string older = whole.substr(first, last - first);
  const std::size_t behindProcesses = older.find('\n', older.find("dst Process=")) + 1;
  // If the destination line were missing, both searches would fail and the sum would wrap round to
  // 0. The loops below would then test nothing, so the test stops here.
  ASSERT_GT(behindProcesses, 1u);

  // Writes the text over the same file and loads it afresh. Usability, CheckValues and PrepareJob
  // must all agree on the verdict.
  const auto examine = [&](const std::string& text, bool isRead) {
    ASSERT_TRUE(SaveFile(file, text));
    TakeMessages();
    const auto strategy = TColTransf::Load(library.Get(), ColTransfType::Classic, "Night");
    EXPECT_EQ(strategy->IsUsable(), isRead) << text;
    EXPECT_EQ(strategy->CheckValues(), isRead) << text;
    EXPECT_EQ(strategy->PrepareJob({}) != nullptr, isRead) << text;
    // Collected after all three checks, so the complaint about damage has to be the first message
    // of them all. It must not appear for a file that is accepted.
    const auto messages = TakeMessages();
    EXPECT_EQ(!messages.empty() && messages[0].text.find(file.string() + " is damaged") != std::string::npos,
              !isRead && !text.empty())
        << text;
  };
  examine(whole, true);
  examine(older, true);
  // Cut directly behind the destination line, an older file still names both processes and is
  // therefore accepted.
  examine(older.substr(0, behindProcesses), true);
  // The right length is not enough: a file of that size filled with zero bytes is refused.
  examine(std::string(whole.size(), '\0'), false);
  // Tries the lengths 1, 98, 195 and so on. The bound leaves out the text that lacks just its
  // final line break, about which nothing is claimed.
  for (std::size_t size = 1; size < whole.size() - 1; size += 97) examine(whole.substr(0, size), false);
  // Without an end mark, an older file is known to be cut only if the destination line is
  // incomplete, so the lengths stop before that point.
  for (std::size_t size = 1; size < behindProcesses; size += 31) examine(older.substr(0, size), false);
}

TEST(StrategyReading, PrefersTheWriteArea) {
  const StrategyFiles library;
  library.Write("A~20B", FileTo("Seven inks.icc"), "r");
  // Loads anew on each call, so the second call sees the file that was added in between.
  const auto load = [&] { return TColTransf::Load(library.Get(), ColTransfType::Classic, "A B"); };
  EXPECT_EQ(load()->GetSettings().destination, kSevenInks);
  // Goes to the default area "w", while the file in "r" stays where it is and must now be passed
  // over.
  library.Write("A~20B", FileTo("Uncoated press.icc"));
  EXPECT_EQ(load()->GetSettings().destination, kUncoated);
}

TEST(StrategyReading, BringsTheSettingsOfAnotherStrategyUnderTheOldName) {
  const StrategyFiles library;
  library.Write("A", FileTo("Seven inks.icc"));
  library.Write("Linear", FileTo("Uncoated press.icc"));
  const auto strategy = TColTransf::Load(library.Get(), ColTransfType::Classic, "A");
  strategy->ReloadFromFile("Linear");
  EXPECT_EQ(strategy->GetName(), "A");
  EXPECT_EQ(strategy->GetSettings().destination, kUncoated);
  // Neither text has a key for this, yet it becomes 1 here and 0 again after the reload below.
  // Reloading must therefore settle it anew rather than keep the value it had.
  EXPECT_EQ(strategy->GetSettings().putOpaqueInksLast, 1);
  // Without an argument the strategy's own name decides, which is still "A" despite the settings
  // it borrowed.
  strategy->ReloadFromFile();
  EXPECT_EQ(strategy->GetSettings().destination, kSevenInks);
  EXPECT_EQ(strategy->GetSettings().putOpaqueInksLast, 0);
}

TEST(StrategyReading, SeesThatTheFileHasChanged) {
  const StrategyFiles library;
  library.Write("A", FileTo(kUncoated));
  const auto strategy = TColTransf::Load(library.Get(), ColTransfType::Classic, "A");
  EXPECT_FALSE(strategy->IsFileChanged());
  // A strategy that was never read from a file has none that could have changed.
  EXPECT_FALSE(library.New()->IsFileChanged());
  // Only the time moves, by ten seconds, and the contents stay the same. That alone counts as a
  // change.
  fs::last_write_time(library.copy.root / "w/coltrfrm/A.ctr", strategy->GetLastModificationDate() + 10);
  EXPECT_TRUE(strategy->IsFileChanged());
}

TEST(StrategyReading, KeepsALightWhoseShortNameAnotherOneTakes) {
  const StrategyFiles library;
  const auto strategy = library.New(kCoated, kCoated);
  ASSERT_EQ(strategy->SetIlluminantName("D65"), 0);
  // Both are noted before another light takes the short name. Later "D65" leads to a different
  // light, and the old digest could no longer be obtained through it.
  const std::string light = strategy->GetSettings().illuminant,
                    digest = library.Get()->GetDigestOfLight("D65");
  const auto& lamp = *library.Get()->GetIlluminant("CIE Illuminant A")->GetSpectrum();
  ASSERT_EQ(library.Get()->AddIlluminant(lamp, "D65"), 0);
  EXPECT_NE(library.Get()->GetDigestOfLight("D65"), digest);
  // The standard light can still be reached by the name that the settings hold, so strategies
  // already set to it keep their light.
  EXPECT_EQ(library.Get()->GetDigestOfLight(light), digest);
  // A file keeps the short name and a digest of the light it meant. If the digest is that of the
  // standard light, its long name is used although "D65" now belongs to the lamp. With the lamp's
  // digest, or one that fits neither light, the name stands as written.
  const std::pair<std::string, const char*> cases[] = {{digest, "CIE Illuminant D65"},
                                                       {library.Get()->GetDigestOfLight("D65"), "D65"},
                                                       {"of the lamp before it was measured anew", "D65"},
                                                       {"", "D65"}};
  for (const auto& [written, meant] : cases) {
    const auto stored =
        library.Read(kConversions + "Illuminant=D65\nIlluminant Digest=" + written + "\n", {});
    EXPECT_EQ(stored->GetSettings().illuminant, meant) << written;
  }
}

}  // namespace
