#include <gmock/gmock.h>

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

std::shared_ptr<TColTransf> NewStrategy(const Site& site, ColTransfType type) {
  const auto strategy = TColTransf::New(site.Library().GetSharedPtr(), type,
                                        {.product = "dorvu", .source = kPages, .destination = kCartons});
  strategy->AdvItemAdd(-1, {.ink = {kSpots, kInk}}, TQor::ColTransfInkOption::Default);
  return strategy;
}

// Tints of a brand colour over those of the press.
std::vector<std::uint8_t> Print(TColTransf& strategy) {
  ConversionRequest request;
  request.inks = strategy.LoadSrcProc()->GetInks();
  request.inks.push_back(strategy.GetLibrary()->GetInkDatabase()->NewInkByName(kSpots, kInk));
  request.inStep = std::ssize(request.inks);
  request.outStep = 0;
  request.makesTables = false;
  EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
  constexpr int kPixels = 20;
  std::vector<std::uint8_t> in(kPixels * request.inks.size());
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
    for (const auto& [name, from] : {std::pair(kPages, "crom_offs"), {kCartons, "Sample press"}}) {
      std::stringstream press;
      ASSERT_EQ(agency.Profiles().FindProc(from)->Export(press, {}), 0);
      const auto arrived = site.Profiles().MakeProcFromBinaryStream(press, name, IfExists::Refuse);
      ASSERT_TRUE(arrived && arrived->Save(name, false) == 0);
    }
    const auto own = TColTransf::New(site.Library().GetSharedPtr(), ColTransfType::Proof,
                                     {.product = "dorvu", .source = kPages, .destination = kCartons});
    ASSERT_EQ(site.Library().GetColTransfFac()->SaveColTransf(own, kOwn, TColTransfFac::Existing::keep), 0);
  }
  std::vector<std::uint8_t> Save(ColTransfType type, const char* name) const {
    const auto strategy = NewStrategy(agency, type);
    EXPECT_EQ(
        agency.Library().GetColTransfFac()->SaveColTransf(strategy, name, TColTransfFac::Existing::keep), 0);
    return Print(*strategy);
  }

  CloudRepository cloud;
  const SampleCopy tree{"/dev/shm"};
  Site agency{cloud, cloud.northPeople[Cloud::Role::Users], tree.root};
};

TEST_F(BegunLibraries, PrintArchivedStrategiesAsAtHomeOrTellHow) {
  for (const auto& [type, name] : kKinds) {
    SCOPED_TRACE(name);
    const auto printed = Save(type, name);
    const fs::path archive = tree.root / name;
    ASSERT_EQ(ExportStrategy(*agency.Library().GetColTransfFac()->GetColTransf(name), archive, {}), 0);
    for (const bool hasOthers : {false, true}) {
      const LibraryTree begun;
      const Site printer(cloud, cloud.traveller, begun.root);
      if (hasOthers) BringLastMonths(printer);
      const auto arrived = TColTransf::New(printer.Library().GetSharedPtr(), type);
      std::map<std::string, StrategyArchive::Tags> tags;
      if (hasOthers) {
        EXPECT_EQ(ImportStrategy(*arrived, archive, {}, tags), -1);
        EXPECT_THAT(arrived->GetError().text, HasSubstr("let the archive's take their place"));
      }
      ASSERT_EQ(ImportStrategy(*arrived, archive, {}, tags, hasOthers ? IfOthers::Replace : IfOthers::Refuse),
                0)
          << arrived->GetError().text;
      EXPECT_EQ(Print(*arrived), printed) << hasOthers;
    }
  }
}

TEST_F(BegunLibraries, PrintSharedStrategiesAsAtHomeOrTellHow) {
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
      const TQor::Cloud::TDownloadOptions takeOver{.decideConflictResolutions = {},
                                                   .defaultConflictResolution = Answer::UseCloud};
      if (hasOthers) {
        BringLastMonths(printer);
        const auto [result, text] = printer.Download(key, {}, takeOver);
        EXPECT_NE(result, DownloadResult::Success);
        EXPECT_THAT(text, HasSubstr(std::string(kPages) + " is used by " + kOwn));
        ASSERT_EQ(strategies->DeleteColTransf(kOwn), 0);
      }
      const auto [result, text] =
          printer.Download(key, {}, hasOthers ? takeOver : TQor::Cloud::TDownloadOptions());
      ASSERT_EQ(result, DownloadResult::Success) << text;
      if (!hasOthers) {
        EXPECT_THAT(text, IsEmpty());
      }
      EXPECT_EQ(Print(*strategies->GetColTransf(name)), printed) << hasOthers;
      std::vector<std::string> changed;
      for (const auto& object : printer.Share(key)->LoadRecord()->GetReferencedObjectsWithChanges(false))
        changed.push_back(object.qorName);
      EXPECT_THAT(changed, Not(Contains("process")));
    }
  }
}

}  // namespace
