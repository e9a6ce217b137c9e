/*
 * Checks that a stored strategy follows its press when the press is measured again with other
 * inks, unless its CMYK policy was chosen by hand. MeasurePress imports a chart under one fixed
 * press name, and Print sends fixed colours through a job so that results can be compared as
 * bytes. Strategies pass through Save and Find, in the library that stays open and in others
 * opened later on the same copy, so live objects and stored ones are both covered.
 */
#include <algorithm>
#include <cstdlib>

#include "strategies.h"
#include "strategy/strategy_transfer.h"
#include "strategy/tcoltransf_fac.h"
#include "support/charts.h"
#include "tqor/cgats.h"
#include "tqor/measured.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Kind = TQor::ColTransfType;
using Library = std::shared_ptr<TQorLibrary>;
using Strategy = std::shared_ptr<TColTransf>;
using TQor::CmykPolicy;

constexpr const char *kPress = "Cartons", *kJob = "Day";
constexpr std::string_view kFour = "cmyk", kSix = "cmykog";

// Each call uses the same press name, so a later call changes the press under strategies that
// already exist. A failed assertion leaves only this helper, and the calling test goes on.
void MeasurePress(const Library& library, std::string_view inks) {
  const auto chart = std::make_shared<TCgats>(
      Measure(Press(inks), inks.size() > kFour.size() ? ExtendedChart(inks) : StandardChart()));
  std::string error;
  ASSERT_TRUE(TQor_ProcNewImportCGATS(library, chart, false, kPress, true, nullptr, &error, {},
                                      inks == kSix ? TQor::InkSet::CMYKOG : TQor::InkSet::CMYK))
      << error;
}

// Each of these as a job of its own: orange and green of the source, and a brand colour that only a press
// with orange prints.
Bytes Print(const Strategy& strategy) {
  const auto library = strategy->GetLibrary();
  std::vector<InkHandle> inks;
  for (const auto& ink : strategy->LoadSrcProc()->GetInkInfo())
    inks.push_back(library->GetInkDatabase()->NewInkByInfo(ink));
  inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::array{60.0, 55.0, 70.0}, 0));
  const auto job = strategy->PrepareJob({.inks = inks, .fixedCount = 1, .makesTables = false});
  if (!job) ADD_FAILURE() << strategy->GetError().text;
  if (!job) return {};
  // A pixel has five channels, the four source inks and then the brand colour, so 15 bytes make 3
  // pixels. An output of six channels gives 18 bytes and one of four gives 12.
  const Bytes colours{0, 160, 255, 0, 0, 200, 0, 220, 0, 0, 0, 0, 0, 0, 255};
  const std::size_t count = colours.size() / inks.size();
  Bytes printed(count * job->GetOutputSpace().GetNrChannels());
  EXPECT_EQ(job->ConvertAligned(colours.data(), printed.data(), static_cast<int>(count)), 0);
  return printed;
}

Strategy Find(const Library& library, const char* name) {
  return library->Get()->GetColTransfFac()->GetColTransf(name);
}

void Save(const Strategy& strategy, const char* name) {
  ASSERT_EQ(strategy->GetLibrary()->GetColTransfFac()->SaveColTransf(strategy, name,
                                                                     TColTransfFac::Existing::replace),
            0)
      << strategy->GetError().text;
}

// Results of different length count as 255, the most two bytes can differ, so a changed number of
// channels cannot pass as close.
int MostBetween(const Bytes& a, const Bytes& b) {
  if (a.size() != b.size()) return 255;
  int most = 0;
  for (std::size_t i = 0; i < a.size(); ++i) most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

}  // namespace

// Wherever the strategy is open, from before or since, and as a new one prints.
TEST(InksOfAPress, AreFollowedByWhatNobodyHasSet) {
  const StrategyLibrary library;
  struct Case {
    const char* name;
    Kind kind;
    bool isCached;
    Strategy open{};
    Bytes before{};
    std::string hash{};
  } cases[] = {{"Classic", Kind::Classic, false},
               {"Classic, cached", Kind::Classic, true},
               {"Orlend", Kind::Orlend, true},
               {"Digital", Kind::Digital, true},
               {"Proof", Kind::Proof, true}};
  const auto make = [&](const Case& of) {
    auto strategy = library.New(kCoated, kPress, of.kind);
    if (of.isCached) strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Cached, {}, {});
    return strategy;
  };
  MeasurePress(library.handle, kFour);
  // The strategies found here stay open while the press changes below; their prints and hashes
  // from this moment are the reference.
  for (Case& each : cases) {
    Save(make(each), each.name);
    each.open = Find(library.handle, each.name);
    each.before = Print(each.open);
    each.hash = each.open->GetContentHash();
  }
  // Six inks change the press, and the return to four must bring back the first prints byte for
  // byte.
  for (const std::string_view inks : {kSix, kFour}) {
    MeasurePress(library.handle, inks);
    const Library other = StrategyLibrary::Open(library.copy);
    for (const Case& each : cases) {
      SCOPED_TRACE(testing::Message() << each.name << " on " << inks);
      const Bytes today = Print(make(each)), here = Print(each.open);
      EXPECT_LE(MostBetween(here, today), 1);
      EXPECT_EQ(Print(Find(other, each.name)), here);
      EXPECT_EQ(Find(other, each.name)->GetContentHash(), each.hash) << "nobody has edited it";
      EXPECT_EQ(today == each.before, inks == kFour);
      // Exports from a library opened just for this, where the strategy has not printed yet.
      EXPECT_EQ(ExportStrategy(*Find(StrategyLibrary::Open(library.copy), each.name),
                               library.copy.root / "archive", {}),
                0);
      if (each.kind != Kind::Classic) continue;
      // Saving an open strategy under a new name must not freeze the inks it has at that moment.
      // The second Classic case replaces the copy of the first.
      Save(each.open, "Copy");
      EXPECT_EQ(Print(Find(StrategyLibrary::Open(library.copy), "Copy")), here);
    }
  }
}

TEST(InksOfAPress, LeaveWhatSomebodyHasSet) {
  const StrategyLibrary library;
  MeasurePress(library.handle, kSix);
  const auto strategy = library.New(kCoated, kPress);
  strategy->ChooseCMYKPolicy(CmykPolicy::Always);
  strategy->SetCMYKPolicyForSpecialInks(CmykPolicy::Always, 0);
  Save(strategy, kJob);
  const Bytes before = Print(strategy);
  MeasurePress(library.handle, kFour);
  // Saved again while the press has only four inks: this must not lose the choice made for six.
  Save(Find(library.handle, kJob), kJob);
  MeasurePress(library.handle, kSix);
  for (const Library& program : {library.handle, StrategyLibrary::Open(library.copy)})
    EXPECT_EQ(Print(Find(program, kJob)), before);
}
