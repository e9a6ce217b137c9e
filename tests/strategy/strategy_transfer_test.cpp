/*
 * Sends strategies from one library to another by way of archive files and checks that they print
 * the same bytes there. A Sender fills its library with books, curves, presets and refinements and
 * exports; a Receiver lacks these and imports; Print turns a strategy into bytes that can be
 * compared. Further tests give the receiver other things of the same names, damage archives item
 * by item, or import and export from several places at once. Many compare the whole content of the
 * receiver's folder before and after, so a snapshot has to be taken after the setup and before the
 * import.
 */
#include "strategy/strategy_transfer.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <random>
#include <thread>

#include "cloud/cloud_metadata.h"
#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/black/tgcrblackgenerationveltrapresetfac.h"
#include "devicelink/table/tproc_link_pl.h"
#include "devicelink/table_accuracy.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "platform/colour/tcgats.h"
#include "platform/curves/curvecontent.h"
#include "platform/streams/file_packer.h"
#include "strategies.h"
#include "strategy/file/strategy_file.h"
#include "strategy/tcoltransf_fac.h"
#include "support/library_tree.h"
#include "support/read_only.h"
#include "tqor/messages.h"
#include "tqor/strategy_archives.h"

namespace {

using TQor::ColTransfType;
using IfOthers = TQor::ColTransfImportIfOthers;
using Policy = TQor::ColTransfDeviceLinkPolicy;
using Strategy = std::shared_ptr<TColTransf>;

constexpr const char *kCurve = "gain15", *kPreset = "Much black. 2", *kRefinement = "Less red, 1.5",
                     *kSpots = "House colours", *kOldSpots = "Old colours", *kPressRefinement = "Night shift",
                     *kMeasured = "Sample press";

// Tone curves by which inks print half as much, for the strategy "Classic" and its press.
std::string PressRefinement() {
  // The header ties the curves to a strategy name and to a profile. Tests that rename the strategy
  // or exchange its profiles depend on both entries.
  std::string text =
      "[General]\nVersion=\t102\nStrategy=\tClassic\nProfile=\tUncoated press.icc\nNrInks=\t4\nInkSet=\t0\n"
      "NrPairs=\t0\nDifferenceFunction=\t0\nGlobal=\t1\n";
  for (const char ink : {'c', 'm', 'y', 'k'}) {
    text += std::string("[LinearizationForInk_") + ink + "]\n";
    // The 100 percentages go into five lines of 20, from 1-20 to 81-100. The division is of whole
    // numbers, so 1 becomes 0, 2 and 3 become 1, and 100 becomes 50. The blank behind the last
    // number of a line is turned into the line's end.
    for (int first = 1; first < 101; first += 20) {
      text += "MappingForPercentages_" + std::to_string(first) + "-" + std::to_string(first + 19) + "=\t";
      for (int percent = first; percent < first + 20; ++percent) text += std::to_string(percent / 2) + " ";
      text.back() = '\n';
    }
  }
  return text;
}

// A library whose strategies refer to things that no other one has.
struct Sender : StrategyLibrary {
  Sender() {
    const auto database = Get()->GetInkDatabase();
    EXPECT_TRUE(database->CreateBook(kSpots, {2, 5, 5}, TQor::InkBookType::Local, {}, "The house's colours"));
    // Every ink of "goec" gets a twin with "House " before its name, so "Brick" becomes "House
    // Brick". The tests name these twins and rely on "goec" having Brick, Moss and Petrol.
    for (const InkHandle& ink : database->GetInks("goec"))
      EXPECT_TRUE(database->AddInk(kSpots, {}, *ink, "House " + ink->GetName()));
    EXPECT_TRUE(database->SaveBook(kSpots));
    // In the files of older programs.
    EXPECT_TRUE(database->CreateBook(kOldSpots, {1, 1, 1}, TQor::InkBookType::PositionFile, {}, {},
                                     TInkDatabase::BookFormat::resourceFiles));
    EXPECT_TRUE(database->AddInk(kOldSpots, {}, *Ink("goec", "Petrol"), "Old Petrol"));
    EXPECT_TRUE(database->SaveBook(kOldSpots));
    const fs::path refinements = copy.root / "w/procref";
    // The file name writes the blank of "Night shift" as ~20. The curves and the measured values
    // have to share this stem, or they wouldn't belong to one refinement.
    EXPECT_TRUE(SaveFile(refinements / "Night~20shift.procref", PressRefinement()));
    TCgats measured(TCgats::Lists{.device = {{0, 0, 0, 0}}, .lab = {{95, 0, 0}}});
    EXPECT_EQ(measured.SaveAs(refinements / "Night~20shift_relin.txt"), 0);
    using Preset = TGcrBlackGenerationVeltraPreset;
    Preset preset(Get(), Preset::Values{.totalInkCoverage = 250, .blackStart = 10});
    EXPECT_EQ(preset.Save(kPreset), 0);
    // All corrections are 5 here. A refinement of the same name with other numbers, or with none,
    // is what later tests use as "not the same".
    std::vector<int> corrections(TProcLinkRefinement::kRegions * 4, 5);
    EXPECT_EQ(Get()->GetProcLinkRefinementFactory()->Save(
                  *TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections), kRefinement),
              0);
  }

  // Just the path comes from this library; the strategy brings its own. So a sender may also write
  // the archive of a strategy that lives in another library. A second export under the same name
  // goes to the same path.
  fs::path Export(const Strategy& strategy, const char* name) const {
    const fs::path archive = copy.root / (std::string(name) + ".archive");
    EXPECT_EQ(ExportStrategy(*strategy, archive, {}), 0) << strategy->GetError().text;
    return archive;
  }
};

// One that knows neither the other presses nor the curves of the sender.
struct Receiver : StrategyLibrary {
  // Takes away the profiles, the curve and the measured process that the tests send, so that an
  // import which forgot one of them couldn't print. The coated profile stays, and tests count on
  // finding it.
  Receiver() {
    for (const char* const profile : {kUncoated, kSevenInks, kScreen})
      fs::remove(copy.root / "r/icc" / profile);
    EXPECT_TRUE(fs::remove(Get()->GetCurvePath(kCurve, "dgc")));
    EXPECT_EQ(Get()->GetProcFac()->RemoveProc(kMeasured), 0);
    // The base class has opened the library while the files were still there. Opening it again
    // makes it start from the reduced folder.
    handle = TQor_Init(copy.root.string(), "", nullptr, false, true);
  }

  // Gives back a strategy in memory that isn't stored under a name yet; whoever needs it in the
  // library has to save it. A failed import is reported but still returns the object, so that the
  // caller can look at its error.
  Strategy Import(const fs::path& archive, ColTransfType type, IfOthers others = IfOthers::Refuse) const {
    auto strategy = TColTransf::New(Get(), type);
    std::map<std::string, StrategyArchive::Tags> tags;
    // Drops the messages of earlier calls, so that the check below sees just those of this import.
    TQor_TakeMessages();
    EXPECT_EQ(ImportStrategy(*strategy, archive, {}, tags, others), 0) << strategy->GetError().text;
    EXPECT_THAT(TQor_TakeMessages(), testing::Not(testing::HasSubstr("Curve ")));
    return strategy;
  }
};

// Pixels of all kinds, with a plane for each process ink of the source, and behind them some of spot inks.
Bytes Print(TColTransf& strategy, const std::vector<TQor::InkInfo>& spots, const char* refinement = "",
            TProcLink::Use use = TProcLink::Use::images) {
  std::vector<InkHandle> inks;
  for (const auto& ink : strategy.LoadSrcProc()->GetInks())
    if (ink) inks.push_back(ink);  // a screen has none
  for (const auto& spot : spots) inks.push_back(strategy.GetLibrary()->GetInkDatabase()->NewInkByInfo(spot));
  const bool isImage = use == TProcLink::Use::images;
  const int pixels = isImage ? 2000 : 20;
  // The fixed seed gives each call the same pixels. With a changing one, a difference could come
  // from the input instead of the strategy.
  std::minstd_rand random(1);
  Bytes colours(pixels * inks.size());
  // About one byte in three gets a value and the others stay 0, so pixels with no ink, with one
  // ink and with mixtures all turn up.
  for (std::uint8_t& ink : colours) ink = random() % 3 == 0 ? static_cast<std::uint8_t>(random() % 256) : 0;
  const int count = static_cast<int>(inks.size());
  EXPECT_EQ(
      strategy.InitConvert(
          {.inks = inks, .inStep = count, .outStep = 32, .makesTables = isImage, .refinement = refinement}),
      0)
      << strategy.GetError().text;
  // Every pixel takes 32 bytes whatever the destination has, the same number as outStep above. For
  // an image that makes 2000 * 32 = 64000 bytes. If one of the two is changed, the other has to
  // follow.
  Bytes printed(pixels * 32);
  EXPECT_EQ(strategy.ConvertAligned(colours.data(), printed.data(), pixels), 0);
  strategy.EndConvert();
  return printed;
}

// Two inks come from the newer book and the last one from the book in older files, so both ways of
// storing have to travel. Tests that need a single spot ink take the first.
const std::vector<TQor::InkInfo> kHouseInks{
    {kSpots, "House Brick"}, {kSpots, "House Moss"}, {kOldSpots, "Old Petrol"}};

// One row of the round trip below. The name is also what the strategy is saved under, and the row
// called "Classic" is the one that the press refinement fits.
struct Trip {
  const char* name;
  ColTransfType type;
  const char *source, *destination;
  Policy policy;
};

// Each strategy is printed at the sender, after the import, after saving at the receiver, and once
// more from a library that was opened later. All four results have to be equal, byte for byte.
TEST(StrategyArchives, BringStrategiesThatPrintTheSameColours) {
  const Sender sender;
  const Receiver receiver;
  // The rows share one sender and one receiver, so later rows meet what earlier ones have brought.
  // Proof appears twice, once with a link from the settings and once with a cached one.
  for (const auto& [name, type, source, destination, policy] :
       {Trip{"Classic", ColTransfType::Classic, kCoated, kUncoated, Policy::Cached},
        {"Orlend", ColTransfType::Orlend, kCoated, kSevenInks, Policy::Cached},
        {"Digital", ColTransfType::Digital, kCoated, kUncoated, Policy::Cached},
        {"Proof", ColTransfType::Proof, kCoated, kUncoated, Policy::FromSettings},
        {"Cached proof", ColTransfType::Proof, kCoated, kUncoated, Policy::Cached},
        {"Measured", ColTransfType::Classic, kCoated, kMeasured, Policy::Cached},
        {"Screen", ColTransfType::Classic, kScreen, kCoated, Policy::FromSettings}}) {
    SCOPED_TRACE(name);
    const auto strategy = sender.New(source, destination, type);
    strategy->SetDeviceLinkPolicy(policy, "coltrfrmpl", {});
    // Custom values need one number for each ink of the destination, so the length follows the
    // process: a press with seven inks gets seven times 0.5.
    const std::vector<double> values(strategy->GetNumberOfInksInDstProc(), 0.5);
    strategy->AdvItemAdd(-1, {.ink = kHouseInks[0], .values = values},
                         TQor::ColTransfInkOption::CustomValues);
    for (int i : {1, 2})
      strategy->AdvItemAdd(-1, {.ink = kHouseInks[i]}, TQor::ColTransfInkOption::OutputProfile);
    strategy->SetDefaultDGC(kCurve);
    if (type == ColTransfType::Digital) {
      strategy->SetProcessGCRParam(sender.Get()->GetBlackGenerationPresetFac()->Find(kPreset));
      strategy->SetSpecialGCRParam(sender.Get()->GetBlackGenerationPresetFac()->Find(kPreset));
    }
    if (policy == Policy::FromSettings) strategy->SetProcLinkRefinementFile(kRefinement);
    strategy->SetName(name);
    ASSERT_EQ(strategy->Save(name, "w"), 0) << strategy->GetError().text;
    // Older books have more decimals than JSON books, and the tables of unified links show it.
    auto inks = kHouseInks;
    if (type == ColTransfType::Digital) inks.pop_back();
    const bool isRefined = name == std::string_view("Classic");
    const char* const refinement = isRefined ? kPressRefinement : "";
    const Bytes printed = Print(*strategy, inks, refinement);
    // For "Classic" the two prints must differ, which shows that the refinement has an effect at
    // all; otherwise the comparisons below would prove nothing about it. For the other rows both
    // calls use an empty name, so they must agree.
    EXPECT_NE(printed == Print(*strategy, inks), isRefined);

    const fs::path archive = sender.Export(strategy, name);
    const auto arrived = receiver.Import(archive, type);
    EXPECT_EQ(arrived->GetName(), "_tmp_");
    // What is there already and is the same is no conflict. The sender owns all of it and the
    // receiver got it a moment ago, so both imports succeed without a word.
    for (const auto& library : {sender.Get(), receiver.Get()}) {
      const auto again = TColTransf::New(library, type);
      std::map<std::string, StrategyArchive::Tags> tags;
      EXPECT_EQ(ImportStrategy(*again, archive, {}, tags), 0);
      EXPECT_EQ(again->GetError().text, "");
    }
    // The arrived strategy is still called "_tmp_", so equal hashes also show that this name has
    // no part in the hash.
    EXPECT_EQ(arrived->GetContentHash(), strategy->GetContentHash());
    EXPECT_TRUE(Print(*arrived, inks, refinement) == printed);
    const auto strategies = receiver.Get()->GetColTransfFac();
    ASSERT_EQ(strategies->SaveColTransf(arrived, name, TColTransfFac::Existing::keep), 0)
        << arrived->GetError().text;
    EXPECT_TRUE(Print(*arrived, inks, refinement) == printed);
    EXPECT_EQ(arrived->GetError().text, "");
    // A new handle on the same folder has to read the strategy from what was stored, so this
    // catches anything that lived just in the objects at hand. The handle has to outlive the
    // strategy's use below.
    const auto later = TQor_Init(receiver.copy.root.string(), "", nullptr, false, true);
    const auto saved = later->Get()->GetColTransfFac()->GetColTransf(name);
    ASSERT_TRUE(saved);
    EXPECT_TRUE(Print(*saved, inks, refinement) == printed);
    EXPECT_EQ(saved->GetContentHash(), strategy->GetContentHash());
  }
}

// The refinement tells the name of the strategy that it was made for.
TEST(StrategyArchives, BringTheRefinementOfThePressUnderAnyName) {
  const Sender sender;
  const auto strategies = sender.Get()->GetColTransfFac();
  const auto strategy = sender.New();
  const auto save = [](const StrategyLibrary& library, const Strategy& saved, const char* name) {
    const auto all = library.Get()->GetColTransfFac();
    EXPECT_EQ(all->SaveColTransf(saved, name, TColTransfFac::Existing::keep), 0) << saved->GetError().text;
    return all->GetColTransf(name);
  };
  const auto classic = save(sender, strategy, "Classic");
  // These are objects of their own. Exchanging the profiles of one further down leaves the classic
  // one as it was, which the first row of the table needs.
  const auto copy = strategies->GetColTransf("Classic", TColTransfFac::Share::copy);
  const auto proof = strategies->NewConvertType("Classic", ColTransfType::Proof, "As proof", {});
  const auto forOthers = strategies->GetColTransf("Classic", TColTransfFac::Share::copy);
  forOthers->SetSrcDstProfiles(kUncoated, kCoated, {}, {}, {});
  // The first three keep source and destination, so the refinement goes with them under a new name
  // or as another type. The last has them exchanged, so it prints on another press than the
  // refinement names, and its prints at sender and receiver are expected to differ.
  for (const auto& [renamed, name, isRefined] : {std::tuple(classic, "Saved as", true),
                                                 {copy, "Copied", true},
                                                 {proof, "As proof", true},
                                                 {forOthers, "For another press", false}}) {
    SCOPED_TRACE(name);
    const auto stored = save(sender, renamed, name);
    // Fresh libraries for each row. Otherwise a refinement that an earlier row had brought could
    // make up for one that is lacking in the archive.
    const Receiver agency, printer;
    const auto atAgency = agency.Import(sender.Export(stored, name), stored->GetType());
    EXPECT_EQ(Print(*atAgency, {}, kPressRefinement) == Print(*stored, {}, kPressRefinement), isRefined);
    // The second journey starts from what the agency has stored, not from the sender's strategy.
    // It fails if the first import loses the tie between the refinement and the new name.
    const auto sentOn = save(agency, atAgency, "Sent on");
    const auto atPrinter = printer.Import(sender.Export(sentOn, "Sent on"), stored->GetType());
    EXPECT_EQ(Print(*atPrinter, {}, kPressRefinement) == Print(*stored, {}, kPressRefinement), isRefined);
  }
  // Under its own name it isn't the one that it was made for any more, either.
  classic->SetSrcDstProfiles(kUncoated, kCoated, {}, {}, {});
  EXPECT_THAT(save(sender, classic, "Led on")->ListPressRefinements(), testing::IsEmpty());
  EXPECT_THAT(classic->ListPressRefinements(), testing::IsEmpty());
  // With the first profiles back, the refinement is listed again. So the list follows the current
  // settings, and an exchange of profiles doesn't cut the tie for good.
  classic->SetSrcDstProfiles(kCoated, kUncoated, {}, {}, {});
  EXPECT_THAT(classic->ListPressRefinements(), testing::ElementsAre(kPressRefinement));
}

// Tables of a function of the host can't be made anew.
std::shared_ptr<TProcLink> StoreLinkOfHost(const StrategyLibrary& library, std::string_view name) {
  const auto links = library.Get()->GetProcLinkFac();
  const auto processes = library.Get()->GetProcFac();
  const auto like = links->MakeProcLink("coltrfrmpl", processes->MakeProc(kCoated),
                                        processes->MakeProc(kUncoated), TQor::ProcLinkPar{});
  const auto link =
      links->MakeUserDefinedProcLink(*like, TQor::BlackGeneration::Separation,
                                     [](std::span<const double> in, std::span<double> out, double*) {
                                       // Turns the order of the inks round, so 0.1, 0.2, 0.3, 0.4
                                       // comes out as 0.4, 0.3, 0.2, 0.1. No separation by colour
                                       // does this, so a table that was computed again instead of
                                       // carried over would show in the print.
                                       std::ranges::reverse_copy(in, out.begin());
                                       return 0;
                                     },
                                     {});
  link->SetName(name);
  EXPECT_EQ(links->SaveProcLinkInDB(link), 0);
  return link;
}

TEST(StrategyArchives, BringNamedLinksAndThoseOfHosts) {
  const Sender sender;
  StoreLinkOfHost(sender, "Swap");
  for (const bool isCached : {false, true}) {
    SCOPED_TRACE(isCached ? "cached" : "named");
    // A new receiver for each case. The named case comes first and leaves "Swap" in its library,
    // where the cached case expects to find none.
    const Receiver receiver;
    const auto strategy = sender.New();
    strategy->SetName("A");
    strategy->SetDeviceLinkPolicy(Policy::Named, "coltrfrmpl", "Swap");
    // The copy takes over the link that was named just before, so the two calls can't change
    // places. From then on the strategy holds the table itself and no longer refers to "Swap".
    if (isCached)
      strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {}, TColTransf::NamedLink::copy);
    const auto arrived = receiver.Import(sender.Export(strategy, "A"), ColTransfType::Classic);
    // True in exactly two cases: the link is found and the strategy names it, or it isn't found
    // and the strategy holds a copy.
    EXPECT_TRUE(receiver.Get()->GetProcLinkFac()->FindProcLink("coltrfrmpl", "Swap").get() ? !isCached
                                                                                           : isCached);
    const auto printWith = [](const StrategyLibrary& library, TColTransf& s, LinkEncoding encoding) {
      // Eight bytes are two pixels of four inks, in line with the step of 4 and the count of 2
      // below.
      const Bytes in{255, 128, 64, 0, 0, 10, 200, 255};
      Bytes out(in.size());
      EXPECT_EQ(s.InitConvert({.inks = library.Get()->GetProcFac()->MakeProc(kCoated)->GetInks(),
                               .encoding = encoding,
                               .inStep = 4,
                               .outStep = 4}),
                0)
          << s.GetError().text;
      EXPECT_EQ(s.ConvertAligned(in.data(), out.data(), 2), 0);
      s.EndConvert();
      return out;
    };
    for (const LinkEncoding encoding : {LinkEncoding{}, LinkEncoding{255, 0, 0, 255}})
      EXPECT_EQ(printWith(receiver, *arrived, encoding), printWith(sender, *strategy, encoding));
    ASSERT_EQ(receiver.Get()->GetColTransfFac()->SaveColTransf(arrived, "B", TColTransfFac::Existing::keep),
              0)
        << arrived->GetError().text;
    // Both are printed, as saving could harm the strategy at hand as well as the one that the
    // library gives out.
    const auto saved = receiver.Get()->GetColTransfFac()->GetColTransf("B");
    for (const auto& each : {arrived, saved})
      EXPECT_EQ(printWith(receiver, *each, {}), printWith(sender, *strategy, {}));
  }
}

// The target has a strategy, links, a process, an ink and a curve of the same names, all with other content.
TEST(StrategyArchives, LeaveWhatALibraryHas) {
  const Sender sender, receiver;
  const auto strategy = sender.New();
  strategy->SetName("A");
  strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  strategy->AdvItemAdd(-1, {.ink = kHouseInks[0]}, TQor::ColTransfInkOption::OutputProfile);
  ASSERT_EQ(strategy->Save("A", "w"), 0);
  const fs::path archive = sender.Export(strategy, "A");

  // Has the same name but a press with seven inks, so its links of the name "A" can't serve the
  // strategy in the archive.
  const auto theirs = receiver.New(kCoated, kSevenInks);
  theirs->SetName("A");
  theirs->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  ASSERT_EQ(theirs->Save("A", "w"), 0);
  const auto inks = receiver.Get()->GetInkDatabase();
  ASSERT_TRUE(inks->AddInk(kSpots, {}, *receiver.Ink("goec", "Petrol"), "House Brick",
                           TInkDatabase::Existing::replace));
  ASSERT_TRUE(inks->RemoveInk(kSpots, "House Moss") && inks->SaveBook(kSpots));
  const fs::path press = receiver.copy.root / "r/icc" / kUncoated;
  // Puts the content of one profile under the name of the other. The name still matches, so just a
  // look at the content can tell that the press isn't the sender's.
  fs::copy_file(receiver.copy.root / "r/icc" / kCoated, press, fs::copy_options::overwrite_existing);
  const auto handle = TQor_Init(receiver.copy.root.string(), "", nullptr, false, true);
  // Taken after the library was opened again, so that whatever the opening itself writes isn't
  // blamed on the import.
  const auto before = ContentOf(receiver.copy.root);

  const auto arrived = TColTransf::New(handle->Get(), ColTransfType::Classic);
  std::map<std::string, StrategyArchive::Tags> tags;
  // Refuse ends in -1 and Serve in 0, but neither may touch a file. The same strategy object goes
  // through both, so a refused import must leave it fit for the next.
  for (const IfOthers others : {IfOthers::Refuse, IfOthers::Serve}) {
    ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags, others), others == IfOthers::Serve ? 0 : -1)
        << arrived->GetError().text;
    EXPECT_TRUE(ContentOf(receiver.copy.root) == before);
  }
  // Tables that were made for other processes are made anew.
  ASSERT_EQ(arrived->LoadCMYKProcLink({.makesTables = true}), 0);
  EXPECT_EQ(arrived->GetProcLink()->GetProcLinkPar().destination,
            handle->Get()->GetProcFac()->FindProc(kUncoated));
  EXPECT_LT(MeasureDifferences(*arrived->GetProcLink()).mean, 0.5);
}

// Makes the receiver differ from the archive in one thing after another and expects a sentence
// about each. An import with Serve succeeds and gives them as warnings; one without it fails with
// the same sentences.
TEST(StrategyArchives, TellWhatALibraryUsesInTheirPlace) {
  const Sender sender;
  const auto strategy = sender.New();
  StoreLinkOfHost(sender, "Swap");
  strategy->SetDeviceLinkPolicy(Policy::Named, "coltrfrmpl", "Swap");
  // Three inks of one book, as the message names the first that differs and counts the others. Two
  // will differ and one will be missing.
  for (const char* const ink : {"House Brick", "House Moss", "House Petrol"})
    strategy->AdvItemAdd(-1, {.ink = {kSpots, ink}}, TQor::ColTransfInkOption::OutputProfile);
  strategy->SetDefaultDGC(kCurve);
  strategy->SetProcessGCRParam(sender.Get()->GetBlackGenerationPresetFac()->Find(kPreset));
  strategy->SetProcLinkRefinementFile(kRefinement);
  const TSpectrum daylight = *sender.Get()->GetIlluminant("D65")->GetSpectrum();
  // A well-known spectrum under a name that other libraries don't have, so the light can be
  // lacking there.
  ASSERT_EQ(sender.Get()->AddIlluminant(daylight, "House light"), 0);
  ASSERT_EQ(strategy->SetIlluminantName("House light"), 0);
  strategy->SetName("Classic");  // which a refinement is for
  const fs::path archive = sender.Export(strategy, "Classic");

  const Receiver receiver;
  const auto library = receiver.Get();
  // This import comes before the receiver has anything of its own, so the light is the one
  // complaint. It also brings the book, the curve and the refinements that the lines below go on
  // to change.
  EXPECT_EQ(receiver.Import(archive, ColTransfType::Classic, IfOthers::Serve)->GetError().text,
            "TColTransf::LoadColTransf : The library lacks the light House light. No job begins without.");
  const auto inks = library->GetInkDatabase();
  // Both get the colour of Moss, which gives "House Brick and 1 more" in the message.
  for (const char* const ink : {"House Brick", "House Petrol"})
    ASSERT_TRUE(
        inks->AddInk(kSpots, {}, *receiver.Ink("goec", "Moss"), ink, TInkDatabase::Existing::replace));
  // The ink has to go before the book is protected. Afterwards the import can't add it, which
  // leads to a message of its own beside the one about inks that differ.
  ASSERT_TRUE(inks->RemoveInk(kSpots, "House Moss") && inks->GetBook(kSpots)->SetWriteProtected(true));
  TGcrBlackGenerationVeltraPreset(library, {.totalInkCoverage = 300}).Save(kPreset);
  library->GetProcLinkRefinementFactory()->Save(*TProcLinkRefinement::Make(TQor::InkSet::CMYK), kRefinement);
  const fs::path pressRefinement = receiver.copy.root / "w/procref/Night~20shift.procref";
  // One more section is enough to make the content differ, while the name and the file stay.
  SaveFile(pressRefinement, ReadFile(pressRefinement).value() + "[PairInk_1]\n");
  // Curves of other types lie in the same folder.
  const fs::path curve = library->GetCurvePath(kCurve, "dgc");
  const std::string set = Mavel::Format(Mavel::SetData{});
  // The text is kept, so that the check after both imports can tell whether the file was
  // overwritten.
  SaveFile(curve, set);
  const auto processes = library->GetProcFac();
  ASSERT_EQ(processes->MakeProc(kCoated)->Save(kUncoated, true), 0);
  const auto link = library->GetProcLinkFac()->MakeProcLink(
      "coltrfrmpl", processes->MakeProc(kCoated), processes->MakeProc(kUncoated), TQor::ProcLinkPar{});
  link->SetName("Swap");
  ASSERT_EQ(library->GetProcLinkFac()->SaveProcLinkInDB(link), 0);

  // The first goes through Serve and has to give 0, which the helper checks. The second is
  // imported without that choice and has to give -1.
  const auto arrived = receiver.Import(archive, ColTransfType::Classic, IfOthers::Serve),
             refused = TColTransf::New(library, ColTransfType::Classic);
  std::map<std::string, StrategyArchive::Tags> tags;
  EXPECT_EQ(ImportStrategy(*refused, archive, {}, tags), -1);
  EXPECT_TRUE(arrived->GetError().isWarning);
  EXPECT_EQ(ReadFile(curve), set);
  EXPECT_THAT(refused->GetError().text, testing::HasSubstr("The library lacks the light House light."));
  for (const std::string other :
       {"ink House Brick and 1 more in book House colours", "black preset Much black. 2", "curve gain15",
        "process Uncoated press.icc", "device link refinement Less red, 1.5", "refinement Night shift",
        "device link Swap"})
    for (const auto& each : {arrived, refused})
      EXPECT_THAT(each->GetError().text,
                  testing::HasSubstr("The library has its own " + other + ", which is not the same."));
  for (const auto& each : {arrived, refused})
    EXPECT_THAT(each->GetError().text,
                testing::HasSubstr("The protected book House colours lacks ink House Moss."));

  // Now the light exists under that name, but with another spectrum. The complaint has to change
  // from a missing light to one that isn't the same.
  const TSpectrum lamp = *library->GetIlluminant("A")->GetSpectrum();
  ASSERT_EQ(library->AddIlluminant(lamp, "House light"), 0);
  EXPECT_EQ(ImportStrategy(*refused, archive, {}, tags), -1);
  EXPECT_THAT(refused->GetError().text,
              testing::HasSubstr("The library has its own light House light, which is not the same."));
}

// Each month the sender has another press, ink, curve, preset and refinement of the same names.
TEST(StrategyArchives, TakeThePlaceOfLastMonthsWhenTheHostWantsIt) {
  constexpr const char* kPress = "House press";
  const Sender sender;
  const Receiver receiver;
  const auto from = sender.Get(), to = receiver.Get();
  const ColTransfType kinds[] = {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital,
                                 ColTransfType::Proof};
  // Single colours take 20 pixels and need no tables, which spares this loop the making of links
  // for images.
  const auto print = [](TColTransf& strategy) {
    return Print(strategy, {kHouseInks[0]}, "", TProcLink::Use::singleColours);
  };
  std::string last;
  Bytes lastPrinted;
  for (int month = 0; month < 4; ++month) {
    SCOPED_TRACE(month);
    // Even months take one press and odd months the other, so each month's press differs from the
    // one before.
    ASSERT_EQ(from->GetProcFac()->ProcCopy(month % 2 ? kMeasured : kUncoated, kPress, true), 0);
    const auto inks = from->GetInkDatabase();
    const auto colours = inks->GetInks("goec");
    // The remainder keeps the index inside the list if the book has fewer inks than there are
    // months.
    ASSERT_TRUE(inks->GetBook(kSpots)->ReplaceInk("House Brick", *colours[month % colours.size()]) &&
                inks->SaveBook(kSpots));
    const auto curve = MavelDGCNew(from->GetCurveFiles(), "House gain");
    // The value at 50 goes 60, 63, 66, 69 over the four months. The coverage of the preset, 250 to
    // 280, and the corrections, 5 to 8, rise likewise, so no two months agree.
    ASSERT_GE(MavelDGCAddMeasuredValue(curve, 50, 60 + 3 * month, 0), 0);
    ASSERT_GE(MavelResourceSaveAs(curve, ""), 0);
    ASSERT_EQ(TGcrBlackGenerationVeltraPreset(from, {.totalInkCoverage = 250 + 10 * month}).Save(kPreset), 0);
    const std::vector<int> corrections(TProcLinkRefinement::kRegions * 4, 5 + month);
    ASSERT_EQ(from->GetProcLinkRefinementFactory()->Save(
                  *TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections), kRefinement),
              0);

    const auto strategy = sender.New(kCoated, kPress, kinds[month]);
    strategy->AdvItemAdd(-1, {.ink = kHouseInks[0]}, TQor::ColTransfInkOption::OutputProfile);
    strategy->SetDefaultDGC("House gain");
    strategy->SetProcessGCRParam(from->GetBlackGenerationPresetFac()->Find(kPreset));
    strategy->SetProcLinkRefinementFile(kRefinement);
    const fs::path archive = sender.Export(strategy, "Month");
    const auto printed = print(*strategy);

    const auto arrived = TColTransf::New(to, kinds[month]);
    std::map<std::string, StrategyArchive::Tags> tags;
    // In the first month the receiver has nothing of these names, so there is no conflict to
    // refuse and nothing to take back.
    if (month > 0) {
      EXPECT_EQ(ImportStrategy(*arrived, archive, {}, tags), -1);
      EXPECT_THAT(arrived->GetError().text, testing::HasSubstr("let the archive's take their place"));
      // What was replaced is taken back when the last of it cannot be stored.
      {
        // With the folder of curves closed to writing, the import fails after other things may
        // already have been replaced. The inner block opens the folder again before the import
        // that has to succeed.
        const ReadOnlyFolder reading(to->GetCurvePath("", ""));
        EXPECT_EQ(ImportStrategy(*arrived, archive, {}, tags, IfOthers::Replace), -1);
      }
      // The strategy of last month uses the same press, ink, curve and preset by name. If just
      // some had been put back, it would print something else than it did then.
      const auto former = to->GetColTransfFac()->GetColTransf(last);
      EXPECT_TRUE(print(*former) == lastPrinted);
    }
    ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags, IfOthers::Replace), 0) << arrived->GetError().text;
    const std::string told = arrived->GetError().text;
    EXPECT_TRUE(print(*arrived) == printed);
    // Each sentence has to be there from the second month on and absent in the first, when nothing
    // was replaced.
    for (const char* const what :
         {"process House press", "ink House Brick in book House colours", "curve House gain",
          "black preset Much black. 2", "device link refinement Less red, 1.5"})
      EXPECT_EQ(told.find(std::string("The ") + what + " has taken the place") != std::string::npos,
                month > 0)
          << told;
    // Stored under a name for each month, so that the next round can load it and compare it with
    // these bytes.
    last = "Month " + std::to_string(month);
    lastPrinted = printed;
    ASSERT_EQ(to->GetColTransfFac()->SaveColTransf(arrived, last, TColTransfFac::Existing::keep), 0);
  }
}

TEST(StrategyArchives, CanBeImportedTwiceAtOnce) {
  const Sender sender;
  const auto strategy = sender.New(kCoated, kMeasured);
  strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  const fs::path archive = sender.Export(strategy, "A");
  const Receiver receiver;
  const auto otherProgram = TQor_Init(receiver.copy.root.string(), "", nullptr, false, true);
  // Another import has read the press, and has still to store it.
  std::stringstream press;
  ASSERT_EQ(sender.Get()->GetProcFac()->FindProc(kMeasured)->Export(press, {}), 0);
  // Stays alive through both imports, so the first of them meets a process of this name that the
  // library knows but hasn't stored.
  const auto unsaved =
      receiver.Get()->GetProcFac()->MakeProcFromBinaryStream(press, kMeasured, IfExists::Refuse);
  ASSERT_TRUE(unsaved);
  // The first library holds the unsaved process. The second was opened before the press was in the
  // folder, and meets the one that the first import has stored meanwhile. Both have to accept it
  // as the same.
  for (const auto& [library, name] : {std::pair(receiver.Get(), "B"), {otherProgram->Get(), "C"}}) {
    const auto arrived = TColTransf::New(library, ColTransfType::Classic);
    std::map<std::string, StrategyArchive::Tags> tags;
    ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags), 0) << arrived->GetError().text;
    EXPECT_EQ(arrived->Save(name, "w"), 0) << arrived->GetError().text;
  }
}

// Two threads export from one library, each with a strategy and an archive of its own. Anything
// shared while writing would show as text or profiles of the other strategy.
TEST(StrategyArchives, HoldNothingOfOthersThatAreWrittenAtOnce) {
  const Sender sender;
  // Declared after the sender, so it is destroyed first. Its threads are joined then, while the
  // library they use still exists.
  std::vector<std::jthread> threads;
  for (const char* const name : {"A", "B"})
    threads.emplace_back([&sender, name] {
      const auto strategy = sender.New(name == std::string_view("A") ? kCoated : kSevenInks);
      // A new coverage each round gives a new text, so an archive that was left over from the
      // round before wouldn't match.
      for (int percent = 100; percent < 120; ++percent) {
        strategy->SetMaxCoverage(percent);
        ArchiveFailure failure;
        const auto archive = ReadStrategyArchive(sender.Export(strategy, name), ArchivePart::all, failure);
        ASSERT_TRUE(archive) << failure.text;
        EXPECT_EQ(archive->text, ExportToStream(*strategy));
        // The strategies have different source profiles, so the first name tells which of them the
        // archive belongs to.
        EXPECT_EQ(archive->profileNames->front(), strategy->GetSettings().source);
      }
    });
}

// ---- damaged archives ----

struct Item {
  enum Kind { string, block, file } kind;
  PackedFile content;
};

// Takes an archive apart without knowing its layout, by trying each kind in turn. This relies on a
// failed read leaving the packer at the same entry. When no kind fits, the end is reached.
std::vector<Item> ReadItems(const fs::path& archive) {
  FilePacker packer(archive, FilePacker::read);
  std::vector<Item> items;
  // The entry is added with empty content, and the step of the loop then moves the bytes into it
  // and clears the buffer for the next read.
  for (PackedFile file;; items.back().content = std::move(file), file = {}) {
    if (packer.ReadString(file.bytes) == 0)
      items.push_back({Item::string, {}});
    else if (packer.ReadBinaryData(file.bytes) == 0)
      items.push_back({Item::block, {}});
    else if (packer.UnpackFileAsBuffer(file) == 0)
      items.push_back({Item::file, {}});
    else
      return items;
  }
}

// Packs the entries again in their order, so unchanged entries give an archive that can be read.
// The description tells the kind of strategy; a test may pass another to make the two disagree.
void WriteItems(const fs::path& archive, std::span<const Item> items,
                std::string_view description = "Color Strategy Archive ver1.0: _tmp_") {
  FilePacker packer(archive, FilePacker::write, description);
  for (const auto& [kind, content] : items) {
    if (kind == Item::string) packer.WriteString(content.bytes);
    if (kind == Item::block) packer.WriteBinaryData(content.bytes);
    if (kind == Item::file) packer.AddFileAsBuffer(content);
  }
  ASSERT_EQ(packer.Close(), 0);
}

// Holds both libraries and the receiver's content from before the first import. As each refused
// import must leave no trace, one receiver and one snapshot serve all the damages.
class DamagedArchives : public testing::Test {
 protected:
  void Refuse(const std::string& what) {
    const auto strategy = TColTransf::New(receiver_.Get(), ColTransfType::Classic);
    const std::string hash = strategy->GetContentHash();
    std::map<std::string, StrategyArchive::Tags> tags;
    EXPECT_EQ(ImportStrategy(*strategy, changed_, {}, tags), -1) << what;
    EXPECT_TRUE(strategy->GetError().text.starts_with("TColTransf::Import : ")) << what;
    // The prefix "TColTransf::Import : " alone has 21 characters, so more than 25 means that a
    // reason of at least five follows it.
    EXPECT_GT(strategy->GetError().text.size(), 25) << what;
    EXPECT_EQ(strategy->GetContentHash(), hash) << what;
    ASSERT_TRUE(ContentOf(receiver_.copy.root) == before_) << what;
  }

  const Sender sender_;
  const Receiver receiver_;
  // Lies in the sender's folder. In the receiver's, writing the damaged archive would itself
  // change the content that is compared.
  const fs::path changed_ = sender_.copy.root / "changed";
  // Members are set up in the order of their declaration, so this has to stay below the receiver
  // that it reads.
  std::map<fs::path, std::string> before_ = ContentOf(receiver_.copy.root);
};

TEST_F(DamagedArchives, ChangeNothing) {
  const auto strategy = sender_.New();
  strategy->SetName("A");
  strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  strategy->AdvItemAdd(-1, {.ink = kHouseInks[0]}, TQor::ColTransfInkOption::OutputProfile);
  strategy->SetProcLinkRefinementFile(kRefinement);
  strategy->SetDefaultDGC(kCurve);
  ASSERT_EQ(strategy->Save("A", "w"), 0);
  const fs::path archive = sender_.Export(strategy, "A");

  const std::string whole = ReadFile(archive).value();
  // Cuts at 0, 5, 10 and so on up to 95 percent of the bytes, mostly in the middle of an entry.
  // The whole file is left out, as it would be accepted.
  for (std::size_t i = 0; i < 20; ++i) {
    SaveFile(changed_, whole.substr(0, whole.size() * i / 20));
    Refuse("cut after part " + std::to_string(i));
  }
  const std::vector<Item> items = ReadItems(archive);
  // Here each archive is well packed but ends too early, so the importer itself has to notice what
  // is lacking. Again the full count is left out.
  for (std::size_t count = 0; count < items.size(); ++count) {
    WriteItems(changed_, std::span(items).first(count));
    Refuse("cut behind item " + std::to_string(count));
  }
  WriteItems(changed_, items, "Orlend Strategy Archive ver1.0: _tmp_");
  Refuse("another kind");
  // Changes one entry and leaves all others. The place counts from the key: 1 is the entry right
  // behind it. Each call starts from a fresh copy, so damages don't add up.
  const auto change = [&](std::string_view record, int place, std::string_view text) {
    auto changed = items;
    // Searches from the end, so the last entry with this text is taken if an earlier one happens
    // to hold the same.
    const auto key = std::find_if(changed.rbegin(), changed.rend(),
                                  [&](const Item& item) { return item.content.bytes == record; });
    ASSERT_NE(key, changed.rend()) << record;
    // The base of a reverse iterator points one behind the entry found, which is why place 1 has
    // index 0.
    key.base()[place - 1].content.bytes = text;
    WriteItems(changed_, changed);
    Refuse(std::string(record) + " " + std::string(text));
  };
  change("qorversion", 1, "26201");
  // Names that lead out of their folder have to be refused, and so do contents that can't be read
  // as what their key says.
  change("deviceLinkProfile", 2, "../x");
  change("deviceLinkProfile", 2, "icc");
  change("curve", 1, "../../x.dgc");
  change("curve", 2, "no curve");
  change("inkBookJson", 1, "../../x");
  change("inkBookJson", 4, "{");
  change("profile", 3, "no profile");
  change("devicelinkrefinement", 2, "none");
  // Far more contents than the archive holds; the count must end in an error like the others.
  change("nrOfContents", 1, "2000000000");
}

// Display names may stand for several books.
TEST(StrategyArchives, BringBooksUnderTheNamesThatStrategiesKnow) {
  const Sender sender;
  const Receiver receiver;
  const auto inks = receiver.Get()->GetInkDatabase();
  // Has the display name of the sender's book but another name. An import that searched by display
  // name would put the ink here.
  ASSERT_TRUE(inks->CreateBook("Other", {1, 1, 1}, TQor::InkBookType::Local, {}, "The house's colours"));
  ASSERT_TRUE(inks->SaveBook("Other"));
  const auto strategy = sender.New();
  strategy->AdvItemAdd(-1, {.ink = kHouseInks[0]}, TQor::ColTransfInkOption::OutputProfile);
  receiver.Import(sender.Export(strategy, "A"), ColTransfType::Classic);
  EXPECT_TRUE(receiver.Ink(kSpots, "House Brick"));
  EXPECT_EQ(inks->GetNumberOfInksInBook("Other"), 0);
}

TEST(StrategyArchives, LeaveClosedLibrariesButDontEnterThem) {
  StrategyLibrary library;
  const fs::path archive = library.copy.root / "archive";
  const auto strategy = library.New(), other = library.New();
  strategy->SetName("A");
  // The strategies were made while the library was open and still refer to it. Writing an archive
  // has to work from what they hold, while an import would have to store things and is refused.
  library.handle.reset();
  EXPECT_EQ(ExportStrategy(*strategy, archive, {}), 0) << strategy->GetError().text;
  std::map<std::string, StrategyArchive::Tags> tags;
  EXPECT_EQ(ImportStrategy(*other, archive, {}, tags), -1);
  EXPECT_EQ(other->GetError().text, "TColTransf::Import : The library is closed.");
}

// Asks about an archive without importing it, once where everything is present and once where most
// is lacking. Neither question may change the folder.
TEST(StrategyArchives, TellWhatTheyBringAndWhatIsThere) {
  const Sender sender;
  const Receiver receiver;
  const auto strategy = sender.New(kCoated, kUncoated, ColTransfType::Digital);
  strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {});
  strategy->AdvItemAdd(-1, {.ink = kHouseInks[0]}, TQor::ColTransfInkOption::OutputProfile);
  strategy->AdvItemAdd(-1, {.ink = {"goec", "Brick"}}, TQor::ColTransfInkOption::OutputProfile);
  // Given with its extension here, but reported without it below.
  strategy->SetDefaultDGC("gain15.dgc");
  strategy->SetProcLinkRefinementFile(kRefinement);
  strategy->SetProcessGCRParam(sender.Get()->GetBlackGenerationPresetFac()->Find(kPreset));
  strategy->SetName("A");
  ASSERT_EQ(strategy->Save("A", "w"), 0);
  const std::string archive = sender.Export(strategy, "A").string();

  for (const StrategyLibrary* const library :
       {static_cast<const StrategyLibrary*>(&sender), static_cast<const StrategyLibrary*>(&receiver)}) {
    // A number and not a bool, as the lists give 0 or 1 for each thing. At the sender it is 1.
    const int isThere = library == &sender;
    const auto before = ContentOf(library->copy.root);
    EXPECT_EQ(TQor_ColTransfGetImportType(library->handle, archive.c_str()), ColTransfType::Digital);
    // A type that isn't the archive's gives no information, while Unknown accepts whatever type it
    // has.
    EXPECT_FALSE(TQor_ColTransfGetImportInfo(library->handle, archive, ColTransfType::Classic));
    const auto info = TQor_ColTransfGetImportInfo(library->handle, archive, ColTransfType::Unknown);
    ASSERT_TRUE(info);
    using testing::Contains;
    using testing::ElementsAre;
    using Three = std::tuple<std::string, std::string, int>;
    EXPECT_FALSE(info->needsNewerEngine || info->readOnly);
    // The coated profile is the one that a receiver keeps, so it counts as present in both
    // libraries.
    EXPECT_THAT(info->profiles, ElementsAre(std::pair(kCoated, 1), std::pair(kUncoated, isThere)));
    EXPECT_THAT(info->curves, ElementsAre(std::pair(kCurve, isThere)));
    // The strategy also uses a book and an ink of "goec", so the lists may hold more than the
    // entry that is looked for.
    EXPECT_THAT(info->inkBooks, Contains(Three(kSpots, "The house's colours", isThere)));
    EXPECT_THAT(info->inks, Contains(Three(kSpots, "House Brick", isThere)));
    EXPECT_THAT(info->deviceLinks, ElementsAre(Three("A", "coltrfrmpl", isThere)));
    EXPECT_EQ(info->deviceLinkRefinement.second, isThere);
    EXPECT_THAT(info->blackGenerationPresets, ElementsAre(Three(kPreset, "veltra", isThere)));
    EXPECT_TRUE(ContentOf(library->copy.root) == before);
  }
}

// The text of a strategy can't bring back a host's table. It may just leave alone the one that the
// strategy still holds.
TEST(StrategyTexts, LeaveTheLinkOfAHostWhenTheyComeBack) {
  const Sender sender;
  StoreLinkOfHost(sender, "Swap");
  const auto strategy = sender.New();
  strategy->SetName("A");
  strategy->SetDeviceLinkPolicy(Policy::Named, "coltrfrmpl", "Swap");
  strategy->SetDeviceLinkPolicy(Policy::Cached, "coltrfrmpl", {}, TColTransf::NamedLink::copy);
  ASSERT_EQ(strategy->Save("A", "w"), 0);
  const Bytes printed = Print(*strategy, {});
  const std::string text = ExportToStream(*strategy);
  // Another coverage makes the strategy let go of the table. Importing the old text restores the
  // setting but not the table, so the print differs.
  strategy->SetMaxCoverage(200);
  EXPECT_EQ(ImportFromStream(*strategy, text), 0);
  EXPECT_FALSE(Print(*strategy, {}) == printed) << "the change has let the link go";
  // Loads the saved strategy with its table. The same text now changes nothing, so the table has
  // to stay, through the import and through the save after it.
  strategy->ReloadFromFile();
  EXPECT_EQ(ImportFromStream(*strategy, text), 0);
  EXPECT_TRUE(Print(*strategy, {}) == printed);
  ASSERT_EQ(strategy->Save("A", "w"), 0) << strategy->GetError().text;
  EXPECT_TRUE(Print(*strategy, {}) == printed);
}

TEST(StrategyTexts, KnowWhetherAProcessCameFromARepository) {
  const StrategyLibrary library;
  const auto strategy = library.New();
  EXPECT_LT(strategy->GetRequiredEngineVersion(), kFirstWithSharedObjects);
  // The information is set on the process that the library gives out, not on the strategy, and yet
  // the strategy's version has to rise. A node's id is enough for that.
  library.Get()->GetProcFac()->FindProc(kUncoated)->SetCloudInfo(
      std::make_shared<const TQor::TCloudColorObjectMetaData>(
          TQor::TCloudColorObjectMetaData{.nodeId = "node"}));
  EXPECT_EQ(strategy->GetRequiredEngineVersion(), kFirstWithSharedObjects);
}

}  // namespace
