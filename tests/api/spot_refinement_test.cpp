/*
 * Refines the ink builds of spot colours against a simulated press and checks what comes of it. A
 * refinement from Make goes through rounds: charts are generated, their patches are read through
 * the info, and a Lab value for each patch goes back to ProcessPoints, so that the next charts can
 * build on it. PrintRound does a whole round, while several tests step in between to swap or
 * falsify measurements, to pause a colour or to store the refinement. Charts come before
 * measurements, as the patches decide how many values are handed over. Final builds are judged by
 * LabOf, not by what was measured on the way.
 */
#include "tqor/spot_refinement.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "platform/files/files.h"
#include "platform/text/topic_text.h"
#include "support/measuring.h"
#include "support/sample_library.h"

namespace {

using Refinement = std::shared_ptr<TSpotColorRefinement>;
using Lab = std::array<double, 3>;
using TQor::SpotColorState;

constexpr const char* kPress = "ISOCoated_v2_eci.icc";

// A build has one value for each ink, from 0 for full ink to 1 for none: the nearly black target
// in RoughBuilds comes from 0.3, 0.3, 0.3, 0.02.
struct SpotColour {
  std::vector<double> build;
  Lab target;
};

class SpotRefinement : public testing::Test {
 protected:
  // Hands over pointers into the vectors of the colours. Many callers pass a braced temporary that
  // is gone after the statement, so these pointers are good during the call only.
  Refinement Make(const std::vector<SpotColour>& colours, int patches,
                  TQor::CmykPolicy policy = TQor::CmykPolicy::Off, const std::vector<bool>& inks = {},
                  const char* press = kPress, double cmykTolerance = 0) const {
    std::vector<const double*> builds, labs;
    for (const SpotColour& colour : colours) {
      builds.push_back(colour.build.data());
      labs.push_back(colour.target.data());
    }
    return TQor_SpotColorRefinementNew(opened_, press, inks, 0.5, patches, TQor::DifferenceFunction::CIE1976,
                                       static_cast<int>(colours.size()), builds.data(), labs.data(), nullptr,
                                       nullptr, policy, cmykTolerance, TQor::BlackGeneration::Separation);
  }

  const std::shared_ptr<TQorLibrary> opened_ = TQor_Init(SampleLibrary().string());
  // Must stay above file_, whose initializer asks it for the path: members are initialized in the
  // order of their declaration.
  const TemporaryFolder folder_;
  const std::string file_ = (folder_.Path() / "colours.txt").string();
};

// Prints and measures what the refinement asks for. Some colours may get the measurements of the next one,
// and are measured again when these are refused. Answers how many were.
enum class Read { right, swapped };
int MeasureRound(const Refinement& refinement, MeasuredPrint& press, Read read = Read::right) {
  const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
  const auto measure = [&](int i, int other) {
    std::vector<Lab> labs;
    for (int patch = 0; patch < info->GetNrPatches(i); ++patch) {
      // The other colour may have fewer patches, but there must be one value for each patch of
      // colour i, as no count goes along. The last patch is then repeated: for 5 patches against
      // 3, it reads 0, 1, 2, 2, 2. Without any patch the index is -1, and the current build is
      // printed instead. If both are the same colour, each patch stands for itself.
      const int printed = std::min(patch, info->GetNrPatches(other) - 1);
      labs.push_back(press.Measure(std::span(
          printed < 0 ? info->GetCurrentBuild(other) : info->GetPatch(other, printed), info->GetNrInks())));
    }
    // Collected only when labs is complete, because a growing vector moves its elements and would
    // leave earlier pointers dangling.
    std::vector<const double*> pointers;
    for (const Lab& lab : labs) pointers.push_back(lab.data());
    return TQor_SpotColorRefinementProcessPoints(refinement, i, pointers.data());
  };
  constexpr int kRefused = -4;
  int refused = 0;
  for (int i = 0; i < info->GetNrSpotColors(); ++i) {
    if (info->GetState(i) != SpotColorState::Refining) continue;
    // Gives the colour the values of its neighbour, the last one those of the first. If they are
    // accepted, the colour keeps them for this round and is not measured again. Only a refusal
    // leads on to the count and to the right measurement below.
    if (read == Read::swapped && measure(i, (i + 1) % info->GetNrSpotColors()) != kRefused) continue;
    refused += read == Read::swapped;
    // An answer of -1 is let through, but a refusal of right measurements, which is -4, fails the
    // test.
    EXPECT_GE(measure(i, i), -1);
  }
  return refused;
}

// The charts come first, since MeasureRound reads the patches that they made.
void PrintRound(const Refinement& refinement, MeasuredPrint& press) {
  EXPECT_EQ(TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr), 0);
  MeasureRound(refinement, press);
}

std::vector<int> CountPatches(const Refinement& refinement) {
  const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
  std::vector<int> counts;
  for (int i = 0; i < info->GetNrSpotColors(); ++i) counts.push_back(info->GetNrPatches(i));
  return counts;
}

// A hundred colours whose builds are up to 18 off. The first one is nearly black.
std::vector<SpotColour> RoughBuilds(const MeasuredPrint& press) {
  constexpr double kFarthest = 18;
  // The fixed seed gives the same colours in each run. Four draws for the target come before four
  // for the offsets, so a change in their order or number changes the colours that follow, and
  // with them the limits that the tests can hold.
  std::mt19937 random(11);
  std::uniform_real_distribution<double> any(0, 1), off(-0.25, 0.25);
  std::vector<SpotColour> colours{{{0.4, 0.4, 0.4, 0.1}, press.LabOf(std::vector{0.3, 0.3, 0.3, 0.02})}};
  while (colours.size() < 100) {
    std::vector<double> wanted(press.InkCount(), 1.0);
    for (int ink = 0; ink < 4; ++ink) wanted[ink] = any(random);
    std::vector<double> build = wanted;
    // Offsets are up to a quarter of the range, and the clamp keeps the build printable: 0.9 plus
    // 0.2 becomes 1. A pair whose colours are 18 or more apart is dropped and drawn anew, so the
    // loop may run more often than a hundred times.
    for (int ink = 0; ink < 4; ++ink) build[ink] = std::clamp(build[ink] + off(random), 0.0, 1.0);
    const Lab target = press.LabOf(wanted);
    if (Distance(target, press.LabOf(build)) < kFarthest) colours.push_back({build, target});
  }
  return colours;
}

// No nearer than a press prints the same patch twice.
TEST_F(SpotRefinement, FindsBuildsInFiveRoundsThatAreInterruptedAndStored) {
  const struct {
    Scatter::Amount scatter;
    double mean, most;  // of nine in ten
  } cases[] = {{Scatter::none, 0.6, 1}, {Scatter::usual, 1.6, 3}};
  for (const auto& [scatter, mean, most] : cases) {
    SCOPED_TRACE(mean);
    MeasuredPrint press(Press("cmyk", {.gain = 0.08, .density = 0.95}), scatter);
    const auto colours = RoughBuilds(press);
    const int count = static_cast<int>(colours.size());
    // The number of patches is for all colours together: 500 for a hundred colours, or 5 for each.
    auto refinement = Make(colours, 5 * count);
    ASSERT_TRUE(refinement);
    for (int round = 0; round < 5; ++round) {
      PrintRound(refinement, press);
      // Pausing succeeds only for colours that are still being refined, so the answer tells which
      // ones to resume later. Resuming must then succeed for each of them on the refinement that
      // was read back, which shows that the pause went through the file.
      std::vector<int> paused;
      for (int i = 0; i < count; ++i)
        if (TQor_SpotColorRefinementPauseRefinement(refinement, i) == 0) paused.push_back(i);
      ASSERT_EQ(TQor_SpotColorRefinementWriteToFile(refinement, file_.c_str()), 0);
      int status = 1, version = 1;
      // Opens the library anew and replaces the old refinement, so the next round has nothing to
      // go on but the file.
      refinement = TQor_SpotColorRefinementReadFromFile(TQor_Init(SampleLibrary().string()), file_.c_str(),
                                                        &status, &version);
      ASSERT_TRUE(refinement) << status;
      for (const int i : paused) EXPECT_EQ(TQor_SpotColorRefinementResumeRefinement(refinement, i), 0);
    }

    const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
    std::vector<double> differences;
    for (int i = 0; i < count; ++i)
      differences.push_back(Distance(colours[i].target, press.LabOf(std::span(info->GetCurrentBuild(i), 4))));
    EXPECT_LT(differences.front(), most) << "nearly black";
    EXPECT_LT(std::reduce(differences.begin(), differences.end()) / count, mean);
    // There are a hundred colours, so 90 is the nine in ten from above. The nearly black one has
    // to keep the limit by itself and cannot hide among the other ten.
    EXPECT_GE(std::ranges::count_if(differences, [&](double difference) { return difference < most; }), 90);
  }
}

// Swaps the measurements of one round, each of the first six in turn. A seventh round follows, so
// at least one round with right measurements comes after the swapped one. In contrast to the test
// before, the limit holds for every colour and not for nine in ten.
TEST_F(SpotRefinement, GoesOnAfterOneWrongMeasurement) {
  const struct {
    Scatter::Amount scatter;
    double most;
  } cases[] = {{Scatter::none, 2}, {Scatter::usual, 6}};
  for (const auto& [scatter, most] : cases)
    for (int wrong = 0; wrong < 6; ++wrong) {
      MeasuredPrint press(Press("cmyk", {.gain = 0.08, .density = 0.95}), scatter);
      const auto colours = RoughBuilds(press);
      const int count = static_cast<int>(colours.size());
      const auto refinement = Make(colours, 5 * count);
      for (int round = 0; round < 7; ++round) {
        ASSERT_EQ(TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr), 0);
        const int refused = MeasureRound(refinement, press, round == wrong ? Read::swapped : Read::right);
        // In the first round more than half of the swapped measurements have to be noticed. Later
        // rounds have no such minimum: what slips through there must be made good by the rounds
        // that remain.
        if (round == wrong && round == 0) {
          EXPECT_GT(refused, count / 2);
        }
      }
      const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
      for (int i = 0; i < count; ++i)
        EXPECT_LT(Distance(colours[i].target, press.LabOf(std::span(info->GetCurrentBuild(i), 4))), most)
            << "colour " << i << ", wrong in round " << wrong;
    }
}

// All colours are far from what the profile of white paper says, and many near what it says of others.
TEST_F(SpotRefinement, TakesRightColoursOnBrownAndDarkBoard) {
  for (const auto& [paper, brown] : {std::pair(0.35, 0.7), std::pair(0.17, 0.2)}) {
    MeasuredPrint press(Press("cmyk", {.gain = 0.08, .paper = paper, .brown = brown}), Scatter::usual);
    const auto colours = RoughBuilds(press);
    const auto refinement = Make(colours, 5 * static_cast<int>(colours.size()));
    // The expectations are inside PrintRound: a refusal of these right measurements gives -4 and
    // fails there.
    for (int round = 0; round < 2; ++round) PrintRound(refinement, press);
  }
}

TEST_F(SpotRefinement, GoesOnWhenPatchesWereMisreadAsTheWantedColour) {
  const struct {
    int patches, round, misread;  // one alone is judged by the round before
  } cases[] = {{10, 0, 1}, {10, 0, 2}, {1, 1, 1}};
  for (const auto& [patches, wrong, misread] : cases) {
    SCOPED_TRACE(testing::Message() << misread << " of " << patches);
    MeasuredPrint press(Press("cmyk", {.gain = 0.08, .density = 0.95}), Scatter::none);
    const Lab wanted = press.LabOf(std::vector{0.3, 0.6, 0.9, 1.0});
    const auto refinement = Make({{{0.6, 0.6, 0.6, 1}, wanted}}, patches);
    for (int round = 0; round < 6; ++round) {
      TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
      if (round != wrong) {
        MeasureRound(refinement, press);
        continue;
      }
      const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
      std::vector<Lab> labs;
      for (int i = 0; i < patches; ++i) labs.push_back(press.LabOf(std::span(info->GetPatch(0, i), 4)));
      // Puts the wanted colour itself in the middle of the measurements, as if a patch had hit the
      // target exactly. With 10 patches and 2 misread these are the indexes 5 and 6, and with a
      // single patch it is index 0.
      std::fill_n(labs.begin() + patches / 2, misread, wanted);
      std::vector<const double*> pointers;
      for (const Lab& lab : labs) pointers.push_back(lab.data());
      // A measurement that puts a colour on target answers 0, as in
      // KeepsWhatIsMeasuredAfterAPauseBegan. The answer must be above that here, so the false hit
      // has not ended the refinement.
      EXPECT_GT(TQor_SpotColorRefinementProcessPoints(refinement, 0, pointers.data()), 0);
    }
    const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
    EXPECT_LT(Distance(wanted, press.LabOf(std::span(info->GetCurrentBuild(0), 4))), 1);
  }
}

// Checks how the patches of a round are divided. For 11 patches and three colours, each gets 3 and
// the remaining 2 go to the first two, which gives 4, 4, 3. A limit of 2 for each leaves 6 of 12
// unused. With the middle colour paused, the 10 patches go to the others as 5 and 5, and the
// paused one still shows 1 beyond these. In the columns for the limit and the paused colour, -1
// stands for none.
TEST_F(SpotRefinement, SharesThePatchesOfARound) {
  const Lab light{90, 0, 0}, middle{60, 0, 0}, dark{30, 0, 0};
  const std::vector<SpotColour> colours{
      {{0.9, 0.9, 0.9, 1}, light}, {{0.6, 0.6, 0.6, 1}, middle}, {{0.3, 0.3, 0.3, 1}, dark}};
  const struct {
    const char* what;
    int patches, mostOfEach, paused;
    std::vector<int> shares;
  } cases[] = {{"equal parts", 12, -1, -1, {4, 4, 4}},
               {"the rest for the first", 11, -1, -1, {4, 4, 3}},
               {"too few", 2, -1, -1, {1, 1, 0}},
               {"a limit for each", 12, 2, -1, {2, 2, 2}},
               {"none", 12, 0, -1, {0, 0, 0}},
               {"the share of a paused one", 10, -1, 1, {5, 1, 5}},
               {"all there are", 2'147'483'647, 3, -1, {3, 3, 3}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const auto refinement = Make(colours, c.patches);
    ASSERT_TRUE(refinement);
    // The limit and the pause have to be set before the charts are generated, because that is when
    // the patches are divided.
    TQor_SpotColorRefinementSetMaxNrPatchesPerSpotColor(refinement, c.mostOfEach);
    TQor_SpotColorRefinementPauseRefinement(refinement, c.paused);
    TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
    EXPECT_EQ(CountPatches(refinement), c.shares);
  }
}

// Also when patches were made for it before, and not printed, and when it is stored meanwhile.
TEST_F(SpotRefinement, ColoursWithoutPatchesWaitWithTheirCorrection) {
  MeasuredPrint press(Press("cmyk", {.gain = 0.08}), Scatter::none);
  const std::vector<double> build{0.5, 0.5, 0.5, 1};
  auto refinement = Make({{build, {55, 10, 0}}}, 1);
  ASSERT_TRUE(refinement);
  PrintRound(refinement, press);
  // Generates charts with at most the given number of patches, 0 or 1, and copies the build of the
  // patch, as the info ends with the lambda. With 0 there is no patch to ask for, so the answer is
  // empty.
  const auto makePatch = [&](int most) {
    TQor_SpotColorRefinementSetMaxNrPatchesPerSpotColor(refinement, most);
    TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
    const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
    EXPECT_EQ(info->GetNrPatches(0), most);
    return most ? std::vector(info->GetPatch(0, 0), info->GetPatch(0, 0) + 4) : std::vector<double>();
  };
  const std::vector<double> corrected = makePatch(1);
  // Makes sure that the measured round really moved the build. Otherwise the comparison at the end
  // would also hold for a correction that was lost.
  EXPECT_GT(std::abs(corrected[0] - build[0]), 0.02);
  makePatch(0);
  ASSERT_EQ(TQor_SpotColorRefinementWriteToFile(refinement, file_.c_str()), 0);
  refinement = TQor_SpotColorRefinementReadFromFile(opened_, file_.c_str(), nullptr, nullptr);
  ASSERT_TRUE(refinement);
  EXPECT_THAT(makePatch(1), testing::Pointwise(testing::DoubleNear(1e-4), corrected));
}

// With charts that wait for their measurements, too.
TEST_F(SpotRefinement, GoesOnAlikeAfterItWasStored) {
  MeasuredPrint press(Press("cmykogv", {.gain = 0.08}), Scatter::none);
  // More colourful than the first four inks get: the policy lets orange join.
  const std::vector<double> build{1, 0.4, 0.3, 1, 1, 1, 1}, wanted{1, 0.4, 0.3, 1, 0.2, 1, 1};
  std::vector<std::vector<double>> builds;
  // Runs the same refinement twice, the second time through the file in each round, between the
  // charts and their measurement. The patches that are measured then come from the file, so they
  // must be stored as well.
  for (const bool isStored : {false, true}) {
    auto refinement =
        Make({{build, press.LabOf(wanted)}}, 8, TQor::CmykPolicy::WithinTolerance, {}, "Seven inks.icc");
    ASSERT_TRUE(refinement);
    for (int round = 0; round < 4; ++round) {
      TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
      if (isStored) {
        ASSERT_EQ(TQor_SpotColorRefinementWriteToFile(refinement, file_.c_str()), 0);
        refinement = TQor_SpotColorRefinementReadFromFile(opened_, file_.c_str(), nullptr, nullptr);
        ASSERT_TRUE(refinement);
      }
      MeasureRound(refinement, press);
    }
    const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
    builds.emplace_back(info->GetCurrentBuild(0), info->GetCurrentBuild(0) + 7);
  }
  // The fifth ink starts at 1, which is no ink, and the target has it at 0.2. The run must have
  // brought it in, or the comparison below would say nothing about an ink that joins.
  EXPECT_LT(builds[0][4], 0.9);
  EXPECT_THAT(builds[1], testing::Pointwise(testing::DoubleNear(1.5 / 255), builds[0]));
}

TEST_F(SpotRefinement, PrintsGivenBuildsInTheFirstRound) {
  const auto refinement = Make({{{0.5, 0.5, 0.5, 1}, {50, 0, 0}}}, 5);
  ASSERT_TRUE(refinement);
  const std::vector<double> first{0.25, 0, 0, 1}, second{0, 0.5, 0, 0};
  const double* const builds[] = {first.data(), second.data()};
  // The indexes are the colour, the build and the ink, in this order, with the number of builds
  // for each colour in counts.
  const double* const* const ofColours[] = {builds};
  const int counts[] = {2};
  EXPECT_EQ(TQor_SpotColorRefinementSetFirstIterationGridPoints(refinement, ofColours, counts), 0);
  TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
  const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
  ASSERT_EQ(info->GetNrPatches(0), 2);
  // The given builds are amounts of ink, while patches have 1 for no ink, so each value comes back
  // as 1 minus itself: 0.25 becomes 0.75. These numbers are exact in binary, so they can be
  // compared without a tolerance.
  EXPECT_THAT(std::span(info->GetPatch(0, 0), 4), testing::ElementsAre(0.75, 1, 1, 0));
  EXPECT_THAT(std::span(info->GetPatch(0, 1), 4), testing::ElementsAre(1, 0.5, 1, 1));
  // The given builds are for one round only. The next charts have the 5 patches that Make asked
  // for, even though nothing was measured.
  TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
  EXPECT_EQ(CountPatches(refinement), std::vector{5});
}

TEST_F(SpotRefinement, ReplacesBuildsOfOtherInksUnlessThereIsAPolicy) {
  const Lab grey{50, 0, 0};
  const std::vector<SpotColour> withCyan{{{0.5, 0.5, 0.5, 1}, grey}};
  const std::vector<bool> onlyBlack{false, false, false, true};
  for (const auto policy : {TQor::CmykPolicy::Off, TQor::CmykPolicy::Always}) {
    const auto refinement = Make(withCyan, 1, policy, onlyBlack);
    ASSERT_TRUE(refinement);
    const auto info = TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr);
    ASSERT_EQ(info->GetNrPatches(0), 1);
    // The first patch is there without a call to generate charts. Its first value is below 1 only
    // if that ink is used: it must be with the policy Always, and must not be with Off, where just
    // the last ink is selected.
    EXPECT_EQ(info->GetPatch(0, 0)[0] < 1, policy == TQor::CmykPolicy::Always);
  }
}

TEST_F(SpotRefinement, PausesOnlyColoursThatAreRefined) {
  MeasuredPrint press(Press("cmyk"), Scatter::none);
  const std::vector<double> build{0.5, 0.5, 0.5, 1};
  // The first target is what the press prints from the build, so one round puts it on target. The
  // second is out of reach of that build and goes on.
  const auto refinement = Make({{build, press.LabOf(build)}, {build, {50, 20, 0}}}, 2);
  ASSERT_TRUE(refinement);
  PrintRound(refinement, press);
  EXPECT_EQ(TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr)->GetState(0),
            SpotColorState::OnTarget);
  EXPECT_EQ(TQor_SpotColorRefinementPauseRefinement(refinement, 0), -1);
  EXPECT_EQ(TQor_SpotColorRefinementPauseRefinement(refinement, 1), 0);
  EXPECT_EQ(TQor_SpotColorRefinementPauseRefinement(refinement, 1), -1) << "twice";
  EXPECT_EQ(TQor_SpotColorRefinementPauseRefinement(refinement, 2), -1) << "an unknown one";
  EXPECT_EQ(TQor_SpotColorRefinementIsPaused(refinement, 1), 1);
  EXPECT_EQ(TQor_SpotColorRefinementResumeRefinement(refinement, 0), -1);
  EXPECT_EQ(TQor_SpotColorRefinementResumeRefinement(refinement, 1), 0);
  // A resumed colour is held and not yet refining, and MeasureRound passes over it as long as that
  // is so.
  EXPECT_EQ(TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr)->GetState(1), SpotColorState::Held);
}

TEST_F(SpotRefinement, KeepsWhatIsMeasuredAfterAPauseBegan) {
  const std::vector<double> build{0.5, 0.5, 0.5, 1};
  const Lab target = MeasuredPrint(Press("cmyk"), Scatter::none).LabOf(build);
  const auto refinement = Make({{build, target}}, 1);
  ASSERT_TRUE(refinement);
  TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
  TQor_SpotColorRefinementPauseRefinement(refinement, 0);
  const double* const labs[] = {target.data()};
  // The charts were printed before the pause, so their measurement still counts. The charts
  // generated during the pause must not discard it either, or the colour would not be on target
  // after it is resumed.
  EXPECT_EQ(TQor_SpotColorRefinementProcessPoints(refinement, 0, labs), 0);
  TQor_SpotColorRefinementGenerateGridCharts(refinement, nullptr, nullptr);
  TQor_SpotColorRefinementResumeRefinement(refinement, 0);
  EXPECT_EQ(TQor_SpotColorRefinementGetInfo(refinement, nullptr, nullptr)->GetState(0),
            SpotColorState::OnTarget);
}

TEST_F(SpotRefinement, RefusesDamagedFiles) {
  const auto refinement = Make({{{0.5, 0.5, 0.5, 1}, {50, 0, 0}}, {{0.5, 0.5, 1, 1}, {50, 0, 0}}}, 2);
  ASSERT_TRUE(refinement);
  // Puts a paused index into the file, so that the cases below have one to damage. With two
  // colours, an index of 2 is the first that is too high.
  TQor_SpotColorRefinementPauseRefinement(refinement, 1);
  ASSERT_EQ(TQor_SpotColorRefinementWriteToFile(refinement, file_.c_str()), 0);
  const std::string sound = ReadFile(file_).value();
  const auto read = [&](const std::string& text) {
    EXPECT_TRUE(SaveFile(file_, text));
    // Starts as a failure, so a reader that gives a refinement without setting the status is
    // noticed. A refinement and a status of 0 must come together.
    int status = 1;
    const auto stored = TQor_SpotColorRefinementReadFromFile(opened_, file_.c_str(), &status, nullptr);
    EXPECT_EQ(stored == nullptr, status != 0);
    return status;
  };
  // The unchanged text must pass on the same way through SaveFile, so that later failures are due
  // to the changes alone.
  EXPECT_EQ(read(sound), 0);
  const struct {
    const char *item, *value;
    int status;
  } cases[] = {{"Version", "3", -2},           {"ProfileName", "unknown", -1}, {"NrPairs", "2000000000", -1},
               {"NrPairs", "-1", -1},          {"OnTargetDeltaE", "nan", -1},  {"PausedIndex_0", "2", -1},
               {"NrPausedIndexes", "many", -1}};
  for (const auto& c : cases) {
    // Parsed anew for each case, so each file has one damaged item.
    TopicText text = TopicText::Parse(sound);
    text.Find("General")->Set(c.item, c.value);
    EXPECT_EQ(read(text.Format("=\t")), c.status) << c.item << " " << c.value;
  }
  // Cuts the text behind each line but the last. It relies on a newline at the end of the file:
  // there end + 1 equals the size, and the loop stops before it reads the whole text.
  for (std::size_t end = sound.find('\n'); end + 1 < sound.size(); end = sound.find('\n', end + 1))
    EXPECT_NE(read(sound.substr(0, end + 1)), 0) << "cut behind " << end;
}

TEST_F(SpotRefinement, AnswersForAnEmptyOne) {
  EXPECT_FALSE(Make({}, 1, {}, {}, "unknown"));
  EXPECT_FALSE(Make({{{1, 1, 1, 1}, {95, NAN, 0}}}, 1)) << "nobody could read its file";
  EXPECT_FALSE(Make({}, 1, {}, {}, kPress, INFINITY)) << "nobody could read its file";
  EXPECT_FALSE(TQor_SpotColorRefinementCopy(nullptr));
  EXPECT_EQ(TQor_SpotColorRefinementGetNrSpotColors(nullptr), 0);
  EXPECT_EQ(TQor_SpotColorRefinementGetProfileName(nullptr), nullptr);
  EXPECT_TRUE(TQor_SpotColorRefinementGetInksMC(nullptr).empty());
  EXPECT_EQ(TQor_SpotColorRefinementGetOnTargetDeltaE(nullptr), -1);
  // Without a refinement the functions answer with a neutral value or -1 and do not need a check
  // by the caller.
  EXPECT_EQ(TQor_SpotColorRefinementIterate(nullptr, 0), -1);
}

}  // namespace
