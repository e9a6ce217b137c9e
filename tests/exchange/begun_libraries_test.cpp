/*
 * Carries strategies from an agency's library into new ones, by archive and through a shared
 * repository, and checks that the same pixels come out as the same bytes there. Print runs a
 * strategy on a fixed image, first at the agency for reference and again where it has arrived.
 * Each round opens a printer's site on a fresh tree, so nothing is left from an earlier one. In
 * some rounds BringLastMonths first puts other presses there under the same names, and the test
 * then has to answer the conflict or be told what stays.
 */
#include <gmock/gmock.h>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "exchange/site.h"
#include "exchange/version_record.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf_fac.h"
#include "support/library_tree.h"

// Strategies on their way into libraries that began as the one which is installed.

using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using TQor::ColTransfType;
using TQor::Cloud::ColorObjectType;
using TQor::Cloud::DownloadResult;
using TQor::Cloud::PublishResult;
using IfOthers = TQor::ColTransfImportIfOthers;
using Answer = TQor::ReferencedObjectConflictResolution;

namespace {

constexpr const char *kPages = "Pages", *kCartons = "Cartons", *kSpots = "House colours", *kInk = "Brick",
                     *kOwn = "Last month";
constexpr std::pair<ColTransfType, const char*> kKinds[] = {{ColTransfType::Classic, "Classic"},
                                                            {ColTransfType::Orlend, "Orlend"},
                                                            {ColTransfType::Digital, "Digital"},
                                                            {ColTransfType::Proof, "Proof"}};
const TQor::InkInfo kStandard("ClassicColors", "Orange");  // which the agency has measured itself
// Under which spot inks of Digital strategies share a link with those of the press. Only archives bring it.
constexpr const char* kPreset = "Much black";

std::shared_ptr<TColTransf> NewStrategy(const Site& site, ColTransfType type) {
  const auto strategy = TColTransf::New(site.Library().GetSharedPtr(), type,
                                        {.product = "dorvu", .source = kPages, .destination = kCartons});
  // One item is for an ink of the agency's own book and one for a standard ink, so both kinds have
  // to arrive with the strategy.
  strategy->AdvItemAdd(-1, {.ink = {kSpots, kInk}}, TQor::ColTransfInkOption::Default);
  strategy->AdvItemAdd(-1, {.ink = kStandard}, TQor::ColTransfInkOption::Default);
  // The brand colour keeps its yellow all the same.
  strategy->SetInksForMC({{"process", "Yellow"}}, {}, {});
  return strategy;
}

// Tints of brand colours over those of the press.
std::vector<std::uint8_t> Print(TColTransf& strategy) {
  ConversionRequest request;
  request.inks = strategy.LoadSrcProc()->GetInks();
  const auto inks = strategy.GetLibrary()->GetInkDatabase();
  // Inks are looked up in the library the strategy lives in, so at the printer's this uses
  // whatever definitions arrived there. Their order is that of the channels and must not differ
  // between the two runs.
  request.inks.push_back(inks->NewInkByName(kSpots, kInk));
  request.inks.push_back(inks->NewInkByInfo(kStandard));
  request.inks.push_back(inks->NewColorInk("lab", std::array{50.0, -50.0, 30.0}, 0));  // without an item
  request.inStep = std::ssize(request.inks);
  request.outStep = 0;
  request.makesTables = false;
  EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
  constexpr int kPixels = 20;
  std::vector<std::uint8_t> in(kPixels * request.inks.size());
  // A fixed pattern, so both libraries get the same image. The remainder by 251 keeps it within a
  // byte: i = 16 gives 256 % 251 = 5.
  for (std::size_t i = 0; i < in.size(); ++i) in[i] = static_cast<std::uint8_t>(i * i % 251);
  std::vector<std::uint8_t> out(kPixels * strategy.GetNumberOfOutputInks());
  EXPECT_EQ(strategy.ConvertAligned(in.data(), out.data(), kPixels), 0);
  strategy.EndConvert();
  return out;
}

class BegunLibraries : public testing::Test {
 protected:
  BegunLibraries() {
    BringPresses(agency, "Sample press", "crom_offs");
    const auto inks = agency.Library().GetInkDatabase();
    // Each step runs only if the one before it succeeded. EXPECT is used since ASSERT can't leave
    // a constructor.
    EXPECT_TRUE(inks->CreateBook(kSpots, {1, 3, 3}, TQor::InkBookType::Local) &&
                inks->AddInk(kSpots, {}, *inks->NewColorInk("lab", std::array{45.0, 60.0, 40.0}, 0), kInk) &&
                inks->SaveBook(kSpots));
  }
  static void BringPresses(const Site& site, const char* pages, const char* cartons) {
    EXPECT_EQ(site.Profiles().ProcCopy(pages, kPages, false), 0);
    EXPECT_EQ(site.Profiles().ProcCopy(cartons, kCartons, false), 0);
  }
  // With presses of the same names, and a proof that prints over their inks.
  void BringLastMonths(const Site& site) const {
    // The other way round from the agency, whose pages come from the sample press. A strategy that
    // took the site's presses for its own would thus meet different ones.
    for (const auto& [name, from] : {std::pair(kPages, "crom_offs"), {kCartons, "Sample press"}}) {
      std::stringstream press;
      ASSERT_EQ(agency.Profiles().FindProc(from)->Export(press, {}), 0);
      const auto arrived = site.Profiles().MakeProcFromBinaryStream(press, name, IfExists::Refuse);
      ASSERT_TRUE(arrived && arrived->Save(name, false) == 0);
    }
    // Needs both presses by name, so replacing them touches something that the site already has.
    const auto own = TColTransf::New(site.Library().GetSharedPtr(), ColTransfType::Proof,
                                     {.product = "dorvu", .source = kPages, .destination = kCartons});
    ASSERT_EQ(site.Library().GetColTransfFac()->SaveColTransf(own, kOwn, TColTransfFac::Existing::keep), 0);
  }
  std::vector<std::uint8_t> Save(ColTransfType type, const char* name, const char* preset = nullptr) const {
    const auto strategy = NewStrategy(agency, type);
    // Must be set before the save, so that it is stored with the strategy.
    if (preset) {
      EXPECT_EQ(strategy->SetProcessGCRByName(preset), 0);
    }
    EXPECT_EQ(
        agency.Library().GetColTransfFac()->SaveColTransf(strategy, name, TColTransfFac::Existing::keep), 0);
    return Print(*strategy);
  }

  // cloud and tree must stand above agency, which is built from both and is destroyed before them.
  CloudRepository cloud;
  const SampleCopy tree{"/dev/shm"};
  Site agency{cloud, cloud.northPeople[Cloud::Role::Users], tree.root};
};

TEST_F(BegunLibraries, PrintArchivedStrategiesAsAtHomeOrTellHow) {
  TGcrBlackGenerationVeltraPreset preset(agency.Library().GetSharedPtr(), {.totalInkCoverage = 280});
  ASSERT_EQ(preset.Save(kPreset), 0);
  // Digital comes twice, with the preset and without, which makes five strategies, each taken to
  // two sites.
  std::vector<std::tuple<ColTransfType, const char*, const char*>> kinds{
      {ColTransfType::Digital, "Digital with a preset", kPreset}};
  for (const auto& [type, name] : kKinds) kinds.emplace_back(type, name, nullptr);
  for (const auto& [type, name, black] : kinds) {
    SCOPED_TRACE(name);
    const auto printed = Save(type, name, black);
    const fs::path archive = tree.root / name;
    ASSERT_EQ(ExportStrategy(*agency.Library().GetColTransfFac()->GetColTransf(name), archive, {}), 0);
    for (const bool hasOthers : {false, true}) {
      const LibraryTree begun;
      const Site printer(cloud, cloud.traveller, begun.root);
      if (hasOthers) BringLastMonths(printer);
      const auto arrived = TColTransf::New(printer.Library().GetSharedPtr(), type);
      std::map<std::string, StrategyArchive::Tags> tags;
      if (hasOthers) {
        // Without an answer about the others the import has to refuse and say what to do. The same
        // object is then imported again, so a refusal must not spoil it for the second try.
        EXPECT_EQ(ImportStrategy(*arrived, archive, {}, tags), -1);
        EXPECT_THAT(arrived->GetError().text, HasSubstr("let the archive's take their place"));
      }
      // A site without presses of these names has nothing to replace, so Refuse has to be enough
      // there.
      ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags, hasOthers ? IfOthers::Replace : IfOthers::Refuse),
                0)
          << arrived->GetError().text;
      EXPECT_EQ(Print(*arrived), printed) << hasOthers;
    }
  }
}

// Its books bring other standard inks than every library begins with, which nobody prints with yet.
TEST_F(BegunLibraries, TakeStrategiesToPressesOfInks) {
  const auto inks = agency.Library().GetInkDatabase();
  // The brand ink is the first ink of this press, so even an output channel depends on a
  // definition from the agency's book.
  std::vector<InkHandle> film{inks->NewInkByName(kSpots, kInk)};
  for (const char* const ink : {"Cyan", "Magenta", "Yellow"})
    film.push_back(inks->NewInkByName("process", ink));
  const auto press = agency.Profiles().MakeProc({.inks = film});
  ASSERT_TRUE(press && press->Save("Film press", false) == 0);
  const auto strategy = TColTransf::New(agency.Library().GetSharedPtr(), ColTransfType::Classic,
                                        {.product = "dorvu", .source = kPages, .destination = "Film press"});
  strategy->AdvItemAdd(-1, {.ink = kStandard}, TQor::ColTransfInkOption::Default);
  const auto printed = Print(*strategy);
  // Named but not saved; the export below takes the object at hand.
  strategy->SetName("Film");
  const fs::path archive = tree.root / "Film";
  ASSERT_EQ(ExportStrategy(*strategy, archive, {}), 0) << strategy->GetError().text;
  // Standard inks that nothing uses yet are no conflict, so all three answers must lead to the
  // same print.
  for (const IfOthers others : {IfOthers::Refuse, IfOthers::Serve, IfOthers::Replace}) {
    SCOPED_TRACE(static_cast<int>(others));
    const LibraryTree begun;
    const Site printer(cloud, cloud.traveller, begun.root);
    const auto arrived = TColTransf::New(printer.Library().GetSharedPtr(), ColTransfType::Classic);
    std::map<std::string, StrategyArchive::Tags> tags;
    ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags, others), 0) << arrived->GetError().text;
    EXPECT_THAT(arrived->GetError().text, Not(HasSubstr("has its own ink")));
    EXPECT_EQ(Print(*arrived), printed);
  }
}

TEST_F(BegunLibraries, PrintSharedStrategiesAsAtHomeOrTellHow) {
  // Presses and book are published as objects of their own. Later the printer asks for the
  // strategy alone, which has to bring them along.
  for (const char* const press : {kPages, kCartons})
    ASSERT_EQ(agency.Publish({press, ColorObjectType::Profile, cloud.north}).first, PublishResult::Success);
  ASSERT_EQ(agency.Publish({kSpots, ColorObjectType::InkBook, cloud.north}).first, PublishResult::Success);
  for (const auto& [type, name] : kKinds) {
    SCOPED_TRACE(name);
    const auto printed = Save(type, name);
    const Site::Key key{name, ColorObjectType::Strategy, cloud.north};
    ASSERT_EQ(agency.Publish(key).first, PublishResult::Success);
    for (const bool hasOthers : {false, true}) {
      const LibraryTree begun;
      const Site printer(cloud, cloud.traveller, begun.root);
      const auto strategies = printer.Library().GetColTransfFac();
      // One answer for whatever is in conflict: the repository's version wins.
      const TQor::Cloud::TDownloadOptions takeOver{.decideConflictResolutions = {},
                                                   .defaultConflictResolution = Answer::UseCloud};
      if (hasOthers) BringLastMonths(printer);
      const auto [result, text] =
          printer.Download(key, {}, hasOthers ? takeOver : TQor::Cloud::TDownloadOptions());
      ASSERT_EQ(result, DownloadResult::Success) << text;
      // No repository has the inks of the presses. Where a proof of the site needs them, they stay.
      if (hasOthers && type == ColTransfType::Proof) {
        // The download still counts as a success and names what stays, together with the strategy
        // that needs it. Prints aren't compared, as the site's own inks remain.
        EXPECT_THAT(text, HasSubstr(std::string("Cyan is used by ") + kOwn));
        continue;
      }
      const std::string changed = hasOthers ? "Pages has changed, also for " : "";
      EXPECT_THAT(text, HasSubstr(changed));
      EXPECT_EQ(Print(*strategies->GetColTransf(name)), printed) << hasOthers;
      // Though its inks have no file for their dot gain, as those of the agency have.
      EXPECT_THAT(printer.Share(key)->LoadRecord()->GetReferencedObjectsWithChanges(false), IsEmpty());
    }
  }
}

}  // namespace
