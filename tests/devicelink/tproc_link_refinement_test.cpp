/*
 * Checks how ink corrections are weighted by colour region, applied to device values, stored as
 * text and fitted to the inks of a press. Corrections lie in one flat list with a row of kRegions
 * numbers for each ink, so an index is ink * kRegions + region. Make takes them in percent,
 * GetRegionsOfColor tells the share a colour has in each region, and Apply changes a colour in
 * place. The storage tests save and load through a factory on a library tree of their own.
 */
#include "devicelink/tproc_link_refinement.h"

#include <gmock/gmock.h>

#include <map>

#include "library/tlibrary.h"
#include "measured/press_of_charts.h"
#include "platform/colour/tcgats.h"
#include "platform/files/files.h"
#include "process/tproc.h"
#include "support/charts.h"
#include "support/library_tree.h"
#include "support/sample_library.h"

namespace {

using testing::ElementsAre;
using TQor::InkSet;
using Form = TProcLinkRefinement::Form;

// Device values run against the ink: 1 is no ink and 0 a solid, so 60 % becomes 0.4.
std::vector<double> ToDevice(std::vector<double> percent) {
  for (double& value : percent) value = 1 - value / 100;
  return percent;
}

// For four inks: 10 % more cyan where colours are cyan.
const TProcLinkRefinement& MoreCyan() {
  // Made on the first call and kept, so the reference stays valid for all tests. Index 11 is 0 *
  // 14 + 11, which is region 11 of the first ink, cyan; the other 55 corrections stay zero.
  static const auto refinement = [] {
    std::vector<int> corrections(4 * TProcLinkRefinement::kRegions);
    corrections[11] = 10;
    return *TProcLinkRefinement::Make(InkSet::CMYK, corrections);
  }();
  return refinement;
}

// In the first case the largest ink, 60, leaves 40 for Light, the 20 that cyan, magenta and yellow
// share goes to Dark, and cyan keeps 60 - 20 = 40. Shares need not add up to 100: the second case
// has 210 in all, because a colour between two regions counts for both and for the one between
// them.
TEST(LinkRefinement, TellsHowMuchAColourBelongsToEachRegion) {
  const struct {
    InkSet set;
    std::vector<double> inks;
    std::map<std::string_view, double> regions;
  } cases[] = {
      {InkSet::CMYK, {60, 20, 20, 0}, {{"Light", 40}, {"Cyan", 40}, {"Dark", 20}}},
      {InkSet::CMYK,
       {80, 40, 0, 30},
       {{"Light", 20}, {"Cyan", 40}, {"Blue", 40}, {"Cyan-Blue", 80}, {"Dark", 30}}},
      {InkSet::CMYK, {50, 50, 50, 10}, {{"Light", 50}, {"Dark", 60}}},
      {InkSet::CMYK, {0, 0, 0, 0}, {{"Light", 100}}},
      {InkSet::CMYKOG, {0, 0, 0, 0, 100, 0}, {{"Red", 75}}},
      {InkSet::CMYKOG, {100, 100, 0, 0, 0, 0}, {{"Blue", 75}}},  // has no ink of its own
      {InkSet::CMYKOG, {0, 100, 0, 0, 100, 0}, {{"Magenta", 75}, {"Magenta-Red", 100}, {"Red", 75}}},
      {InkSet::CMYKOG, {0, 20, 0, 0, 0, 60}, {{"Light", 40}, {"Green", 30}, {"Dark", 20}}},
      {InkSet::CMYKOGV, {0, 30, 0, 0, 50, 0, 50}, {{"Light", 50}, {"Magenta", 60}, {"Dark", 50}}},
  };
  for (const auto& [set, inks, expected] : cases) {
    const auto regions = TProcLinkRefinement::Make(set)->GetRegionsOfColor(ToDevice(inks));
    for (int i = 0; i < TProcLinkRefinement::kRegions; ++i) {
      // A region that a case does not name is expected to be 0, so a share in a wrong region fails
      // as well.
      const std::string_view name = TProcLinkRefinement::GetNameOfRegion(i);
      const auto found = expected.find(name);
      EXPECT_NEAR(100 * regions[i], found == expected.end() ? 0 : found->second, 1e-9)
          << name << " of " << testing::PrintToString(inks);
    }
  }
}

// Cyan of 50 gains a tenth and becomes 55, and 50.5 becomes 55.55, so nothing is rounded to whole
// percents. 99 would reach 108.9 and stops at 100.
TEST(LinkRefinement, CorrectsInksSmoothlyAndWithinTheirRange) {
  const struct { double cyan, corrected; } cases[] = {{0, 0}, {50, 55}, {50.5, 55.55}, {99, 100}, {100, 100}};
  for (const auto [cyan, corrected] : cases) {
    auto device = ToDevice({cyan, 0, 0, 0});
    MoreCyan().Apply(device);
    EXPECT_NEAR(device[0], 1 - corrected / 100, 1e-12);
    // The other inks start at exactly 1.0, no ink, and must not be touched.
    EXPECT_THAT(std::span(device).subspan(1), testing::Each(1.0));
  }
}

struct StoredRefinements : testing::Test {
  fs::path PathOf(std::string_view file) const { return tree.root / "w/devlinkref" / std::string(file); }

  // The order of these members matters: the tree has to stand before the library is opened on it,
  // and the factory comes out of the open library. They go away in the reverse order.
  const LibraryTree tree;
  const std::shared_ptr<TQorLibrary> handle = tree.Open();
  const std::shared_ptr<TProcLinkRefinementFactory> factory = handle->Get()->GetProcLinkRefinementFactory();
};

TEST_F(StoredRefinements, AreFoundByNameAndInkSet) {
  EXPECT_THAT(factory->ListForInkSet(InkSet::Unknown), testing::IsEmpty());
  ASSERT_EQ(factory->Save(MoreCyan(), "More cyan 1.1"), 0);
  ASSERT_EQ(factory->Save(*TProcLinkRefinement::Make(InkSet::CMYKOG), "six"), 0);
  EXPECT_TRUE(fs::exists(PathOf("six.dlr")));

  const auto loaded = factory->Load("More cyan 1.1");
  ASSERT_TRUE(loaded);
  EXPECT_EQ(loaded->GetUpdateMatrix(), MoreCyan().GetUpdateMatrix());
  EXPECT_EQ(factory->Load("six")->GetInkSet(), InkSet::CMYKOG);
  // A name that climbs out of the folder of the refinements finds nothing.
  EXPECT_FALSE(factory->Load("../../r/six"));

  EXPECT_THAT(factory->ListForInkSet(InkSet::CMYK), ElementsAre("More cyan 1.1"));
  EXPECT_THAT(factory->ListForInkSet(InkSet::CMYKOG), ElementsAre("six"));
  // Unknown stands for no restriction here and lists the names of both ink sets; on the empty tree
  // above it gave an empty list.
  EXPECT_THAT(factory->ListForInkSet(InkSet::Unknown), ElementsAre("More cyan 1.1", "six"));

  // The other ink set has a file of its own.
  ASSERT_EQ(factory->Save(MoreCyan(), "six"), 0);
  ASSERT_EQ(factory->Save(*TProcLinkRefinement::Make(InkSet::CMYKOG), "six"), 0);
  // The refinement saved last under the name is the one that is loaded, hence six channels and not
  // four.
  EXPECT_EQ(factory->Load("six")->GetNrChannels(), 6);
  EXPECT_EQ(factory->Remove("six"), 0);
  // One removal leaves nothing under the name, so the second has nothing to remove and answers -1.
  EXPECT_EQ(factory->Remove("six"), -1);
  EXPECT_FALSE(factory->Load("six"));
}

TEST_F(StoredRefinements, KeepTheFormOfTheirFiles) {
  std::string values;
  // Four inks times 14 regions make 56 values, written ink by ink. The 10 % at index 11 is stored
  // as the fraction 0.100000.
  for (int i = 0; i < 56; ++i) values += i == 11 ? "matrixvalue=0.100000\n" : "matrixvalue=0.000000\n";
  const std::string lines = "printprocess=1\nregions=14\n" + values;
  const std::string stored =
      "[DeviceLinkRefinement14]\nversion=1.00000\ninks=4\n" + lines + "end=DeviceLinkRefinement14\n";
  EXPECT_EQ(MoreCyan().ToText(), stored);

  // Changes the first place where the old text stands. The old text must occur in the stored one,
  // otherwise find gives npos and replace throws.
  const auto replace = [&](std::string_view old, std::string_view now) {
    std::string text = stored;
    return text.replace(text.find(old), old.size(), now);
  };
  const struct {
    const char* what;
    std::string text;
    Form form;
    bool isSound;
  } cases[] = {
      {"as written", stored, Form::stored, true},
      {"imported", "[Other]\ninks=4\n" + lines + "end=Pravox14\n", Form::imported, true},
      {"imported for six inks", "[Other]\ninks=6\n" + lines + values, Form::imported, false},
      {"of a later version", replace("1.00000", "2.50000"), Form::stored, false},
      {"with other regions", replace("regions=14", "regions=13"), Form::stored, false},
      {"with a value less", replace("matrixvalue=0.100000\n", ""), Form::stored, false},
      {"with more inks than values", replace("inks=4", "inks=2000000000"), Form::stored, false},
      {"with a value beyond numbers", replace("0.100000", "1e200"), Form::stored, false},
      {"empty", "", Form::stored, false},
  };
  // An imported text may have another section name and end line and still gives the same matrix.
  // Six inks need 6 * 14 = 84 values, but that case has 112 and no end line. 2000000000 inks times
  // 14 regions would overflow a 32-bit int, and 1e200 fits a double but not a float.
  for (const auto& [what, text, form, isSound] : cases) {
    const fs::path file = tree.root / "refinement";
    ASSERT_TRUE(SaveFile(file, text));
    const auto read = TProcLinkRefinement::Read(file, form);
    ASSERT_EQ(read.has_value(), isSound) << what;
    EXPECT_TRUE(!read || read->GetUpdateMatrix() == MoreCyan().GetUpdateMatrix()) << what;
  }
}

TEST(LinkRefinement, FollowsTheInksOfAPressInAnyOrder) {
  constexpr std::string_view kInks = "cmykvgo";
  const auto opened = TQor_Init(SampleLibrary().string());
  const TCgats chart(Measure(Press(kInks), ExtendedChart(kInks)));
  const auto press = MakePressOfCharts(opened->Get(), {.tables = {&chart}}, nullptr, nullptr);
  ASSERT_TRUE(press);

  constexpr int kOrange = 4, kViolet = 6;  // in the order of the set
  std::vector<int> corrections(7 * TProcLinkRefinement::kRegions);
  // Fills the whole row of orange, so it gains ink in whatever region a colour lies.
  std::fill_n(&corrections[kOrange * TProcLinkRefinement::kRegions], TProcLinkRefinement::kRegions, 10);
  const auto refinement = TProcLinkRefinement::Make(InkSet::CMYKOGV, corrections);
  std::vector<double> ofSet = ToDevice({0, 50, 40, 0, 30, 0, 0}), ofPress = ofSet;
  // The press has violet, green, orange where the set has orange, green, violet. Green is in the
  // middle of both, so one swap turns one order into the other.
  std::swap(ofPress[kOrange], ofPress[kViolet]);
  refinement->Apply(ofSet);
  // Orange started at 30 %, which is 0.7, and a smaller value means more ink. Without this check
  // the comparison below would also pass if nothing were corrected.
  EXPECT_LT(ofSet[kOrange], 0.7);
  std::string others;
  refinement->OrderedFor(*press, others)->Apply(ofPress);
  std::swap(ofPress[kOrange], ofPress[kViolet]);
  EXPECT_EQ(ofPress, ofSet);

  // A set without violet cannot be ordered for this press: there is no result, and the text names
  // the ink that is left over.
  EXPECT_FALSE(TProcLinkRefinement::Make(InkSet::CMYKOG)->OrderedFor(*press, others));
  EXPECT_THAT(others, testing::EndsWith("has Violet as well"));
}

}  // namespace
