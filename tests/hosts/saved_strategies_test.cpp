/*
 * Saves strategies of four kinds for a table of jobs, opens them in another library and demands
 * the same printed bytes. MakeStrategy puts into a strategy what is saved with it, and Print
 * supplies what belongs to the job: the inks, the page and the mask. The presses and the named
 * link have to be stored before the first strategy asks for them. A second test makes sure that an
 * ink which a saved strategy uses as its substrate can be neither renamed nor removed.
 */
#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <numeric>
#include <string>
#include <vector>

#include "api/measured_presses.h"
#include "support/sample_library.h"
#include "tqor/devicelink.h"
#include "tqor/inkdatabase.h"
#include "tqor/messages.h"
#include "tqor/process.h"
#include "tqor/strategy.h"
#include "tqor/strategy_jobs.h"
#include "tqor/strategy_settings.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using TQor::ColTransfType;

constexpr const char *kCoated = "ISOCoated_v2_eci.icc", *kUncoated = "Uncoated press.icc",
                     *kInkPress = "Ink press", *kMeasured = "Measured press", *kLink = "Named";
// In percent, summed over the four inks of a sample.
constexpr int kMostInk = 200;

// One row of the table below. The flags default to false, so a row names them just as far as it
// needs one.
struct Job {
  const char* name;
  const char *source, *destination;
  bool isOnSubstrate = false, forbidsBlack = false, hasNamedLink = false, hasSpotInk = false;
};

constexpr Job kJobs[] = {
    {"without black", kCoated, kUncoated, false, true},
    {"without black, by a named link", kCoated, kUncoated, false, true, true},
    {"by a named link", kCoated, kUncoated, false, false, true},
    {"on a substrate", kCoated, kUncoated, true},
    {"from a press made of seven inks", kInkPress, kUncoated},
    {"on the press that it was made for", kCoated, kCoated},
    {"with a spot ink on a measured press", kCoated, kMeasured, false, false, false, true},
};

// Four process inks and three more make the seven inks of this press, which is computed from the
// inks alone.
void SaveInkPress(const Library& library) {
  std::vector<std::shared_ptr<TInk>> inks;
  for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(TIDB_GetInk(library, "process", ink));
  for (const char* ink : {"Orange", "Green", "Violet"})
    inks.push_back(TIDB_GetInk(library, "ClassicColors", ink));
  const auto press = TQor_ProcNew(library, inks, 3, "", nullptr, 0, nullptr, TQor::OverprintModel::Classic);
  ASSERT_EQ(TQor_ProcSave(press, kInkPress, true, nullptr, nullptr), 0);
}

// Leads from the coated to the uncoated press, the same pair that the jobs with a named link use.
void SaveLink(const Library& library) {
  const auto link = TQor_ProcLinkNew(library, "dorvu", TQor_ProcDBNew(library, kCoated),
                                     TQor_ProcDBNew(library, kUncoated), {});
  ASSERT_EQ(TQor_ProcLinkSetName(link, kLink), 0);
  ASSERT_EQ(TQor_ProcLinkSaveInDB(link, 0), 0);
}

// The limit on the ink is set for every job, also for those with a named link, though the link was
// made without that limit.
Strategy MakeStrategy(const Library& library, ColTransfType type, const Job& job) {
  const auto intent = job.isOnSubstrate ? TQor::RenderingIntent::Absolute : TQor::RenderingIntent::Relative;
  auto strategy = TQor_ColTransfNew(library, type, "dorvu", job.source, job.destination, {}, {}, intent, 0,
                                    nullptr, nullptr);
  if (job.isOnSubstrate) TQor_ColTransfSetOverruleSubstrateColor(strategy, "pms1000c", "Sand");
  if (job.hasNamedLink)
    TQor_ColTransfSetDeviceLinkPolicy(strategy, TQor::ColTransfDeviceLinkPolicy::Named, "dorvu", kLink);
  TQor_ColTransfSetMaxCoverage(strategy, kMostInk);
  return strategy;
}

// Four inks for each sample; empty when that fails.
Bytes Print(const Library& library, const Strategy& strategy, const Job& job) {
  // The source decides how many inks the page has: four, five with the spot ink, or seven for the
  // ink press.
  auto inks = TQor_ProcGetInks(TQor_ProcDBNew(library, job.source));
  if (job.hasSpotInk) inks.push_back(TIDB_GetInk(library, "pms1000c", "Petrol"));
  const int count = static_cast<int>(inks.size());
  Bytes page;
  // Paper, black alone, all four inks in full, and a mixture. The third asks for 400 percent and
  // so puts the limit to the test.
  for (const auto& [c, m, y, k] :
       {std::array{0, 0, 0, 0}, {0, 0, 0, 255}, {255, 255, 255, 255}, {90, 0, 40, 130}}) {
    for (const int ink : {c, m, y, k}) page.push_back(static_cast<std::uint8_t>(ink));
    // Fills each sample up to the number of inks: for seven inks 4 + 7 - 4 = 7 bytes, the last
    // three 0. A spot ink is printed in full on all four samples.
    page.resize(page.size() + count - 4, job.hasSpotInk ? 255 : 0);
  }
  // An empty mask forbids nothing; the other one has a place for each of the four inks of the
  // destination.
  const std::vector<bool> mask =
      job.forbidsBlack ? std::vector{true, true, true, false} : std::vector<bool>();
  // Four samples of four inks, as the destinations in the table all have four.
  Bytes printed(16);
  // A job that could not begin is not converted, since the second call is made only if the first
  // gave 0. The end below is called in either case.
  const bool isDone = TQor_ColTransfInitConvert(strategy, inks, nullptr, count, 0, 255, 4, 0, 255, 1, 0, {},
                                                mask, nullptr, nullptr, nullptr, true) == 0 &&
                      TQor_ColTransfConvertAligned(strategy, page.data(), printed.data(), 4) == 0;
  EXPECT_TRUE(isDone) << TQor_ColTransfGetError(strategy, nullptr);
  TQor_ColTransfEndConvert(strategy, false);
  return isDone ? printed : Bytes();
}

}  // namespace

// Whatever device link is stored for a strategy, each job keeps to its substrate, its inks and the most ink.
TEST(SavedStrategies, PrintAsNewOnes) {
  const SampleCopy copy;
  const auto open = [&] { return TQor_Init(copy.root.string(), "", nullptr, false, true); };
  const Library library = open();
  // These write to the tree what the table refers to by name, so they come before the loop.
  SaveInkPress(library);
  SaveLink(library);
  const Inks cmyk{"Cyan", "Magenta", "Yellow", "Black"};
  ASSERT_TRUE(MeasurePress(library, kMeasured, cmyk, {{cmyk}}));
  struct Saved {
    std::string name;
    // Refers to the table, which lives as long as the program.
    const Job& job;
    Bytes printed;
  };
  std::vector<Saved> all;
  for (const auto type :
       {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital, ColTransfType::Proof})
    for (const Job& job : kJobs) {
      // Seven jobs of four kinds give 28 names, so no strategy replaces another.
      const std::string name = std::string(job.name) + ", kind " + std::to_string(static_cast<int>(type));
      SCOPED_TRACE(name);
      const auto strategy = MakeStrategy(library, type, job);
      const Bytes printed = Print(library, strategy, job);
      // Print gives nothing on failure, and two failures would compare as equal further down.
      ASSERT_EQ(printed.size(), 16U);
      for (auto sample = printed.begin(); sample != printed.end(); sample += 4) {
        // 200 * 255 / 100 = 510. The sample with all inks in full comes in with 4 * 255 = 1020 and
        // has to be brought down to that.
        EXPECT_LE(std::accumulate(sample, sample + 4, 0), kMostInk * 255 / 100);
        EXPECT_TRUE(!job.forbidsBlack || sample[3] == 0) << "prints " << int{sample[3]};
      }
      // Saved after it has printed, so whatever the first job has found out for the strategy may
      // be stored with it.
      ASSERT_EQ(TQor_ColTransfSave(strategy, name.c_str(), nullptr, true, false), 0)
          << TQor_ColTransfGetError(strategy, nullptr);
      all.push_back({name, job, printed});
    }
  // One library for all of them finds the colours of each press once.
  const Library reopened = open();
  // The job goes along again because its mask and its spot ink come from there and not from the
  // saved strategy.
  for (const auto& [name, job, printed] : all)
    EXPECT_EQ(Print(reopened, TQor_ColTransfDBNew(reopened, name.c_str()), job), printed) << name;
}

TEST(SavedStrategies, KeepTheInkThatTheyPrintOn) {
  const SampleCopy sample;
  const Library library = TQor_Init(sample.root.string());
  const double kraft[] = {70, 8, 25};
  ASSERT_EQ(TIDB_CreateInkBook(library, "Papers"), 0);
  ASSERT_EQ(TIDB_AddInk(library, "Papers", -1, 0, 0, TIDB_GetColorInk(library, "lab", kraft), "Kraft"), 0);
  const auto strategy = TQor_ColTransfNew(library, ColTransfType::Classic, "dorvu", kCoated, kUncoated, {});
  ASSERT_EQ(TQor_ColTransfSetOverruleSubstrateColor(strategy, "Papers", "Kraft"), 0);
  ASSERT_EQ(TQor_ColTransfSave(strategy, "Bags"), 0);

  // Takes away what the steps above may have reported, so that the messages read below come from
  // the refusals.
  TQor_TakeMessages();
  EXPECT_EQ(TIDB_RenameInk(library, "Papers", "Kraft", "Brown"), -1);
  // The refusal has to name the strategy that stands in the way.
  EXPECT_NE(TQor_TakeMessages().find("\"Bags\""), std::string::npos);
  EXPECT_EQ(TIDB_RemoveInk(library, "Papers", "Kraft"), -1);
  EXPECT_NE(TQor_TakeMessages().find("\"Bags\""), std::string::npos);

  // With its last user gone, the same ink can be renamed, and then removed under its new name.
  ASSERT_EQ(TQorDB_ColTransfRemove(library, "Bags"), 0);
  EXPECT_EQ(TIDB_RenameInk(library, "Papers", "Kraft", "Brown"), 0);
  EXPECT_EQ(TIDB_RemoveInk(library, "Papers", "Brown"), 0);
}
