/*
 * Checks how jobs print spot inks next to process inks: over and under each other, opaque,
 * repeated, unused, in great numbers, and within limits on total ink and black. Most tests convert
 * the same page in two ways that ought to agree and bound the difference in levels from 0 to 255.
 * The pixels are interleaved here, one byte for each ink of the request in its order, so a change
 * to the list of inks needs the same change in the bytes. Inks later in the list lie over earlier
 * ones.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <random>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "ink/database/tinkdatabase.h"
#include "strategy/job/strategy_jobs.h"
#include "tqor/measured.h"

namespace {

// What jobs print of inks beside those of their process.
class SpotInksOfJobs : public StrategyJobs {};

// The free paper of the joint print should be the product of the free paper of the two separate
// ones. With 100 from the process inks and 51 from the spots, 155 * 204 / 255 = 124 stays free, so
// 131 is printed.
TEST_F(SpotInksOfJobs, SpotInksPrintOverProcessInksAsOnTheirOwn) {
  std::mt19937 random(3);
  const auto strategy = New(ColTransfType::Classic);
  std::vector<InkHandle> spots{Spot("Brick"), Spot("Moss")}, all = ProcessInks();
  std::ranges::copy(spots, std::back_inserter(all));
  Bytes ofProcess, ofSpots, together;
  // Each pixel has six bytes, of which the first four go to the process inks and the other two to
  // the spots. The joint page gets all of them in the same order, so the three pages match pixel
  // by pixel.
  for (int i = 0; i < 3000 * 6; ++i) {
    const auto byte = static_cast<std::uint8_t>(random());
    (i % 6 < 4 ? ofProcess : ofSpots).push_back(byte);
    together.push_back(byte);
  }
  const Bytes under = Convert(*strategy, {.inks = ProcessInks()}, ofProcess),
              over = Convert(*strategy, {.inks = spots}, ofSpots),
              printed = Convert(*strategy, {.inks = all}, together);
  // The loop below reads under and over by the index of printed, so a different number of output
  // inks has to stop the test here.
  ASSERT_EQ(printed.size(), under.size());
  // Each of the three is rounded to a level.
  constexpr double kMostRounded = 1.5;
  double most = 0;
  for (std::size_t i = 0; i < printed.size(); ++i)
    most = std::max(most, std::abs(255 - printed[i] - (255 - under[i]) * (255 - over[i]) / 255.0));
  EXPECT_LT(most, kMostRounded);
}

TEST_F(SpotInksOfJobs, InksOfSpecialBooksPrintByTheirTable) {
  const auto strategy = New(ColTransfType::Classic, RenderingIntent::Relative, kCoated, kCoated);
  strategy->SetForPantone(kTable, "pms1000c");
  const auto values =
      library->Get()->GetInkDatabase()->GetConversionTableValues("coated", "pms1000c", "Plum");
  // The values may be absent, and they are dereferenced below. They are fractions of paper left
  // free: 0.8 stands for 255 - 204 = 51 levels of ink.
  ASSERT_TRUE(values);
  const Bytes printed = Convert(*strategy, {.inks = WithSpot("Plum")}, {0, 0, 0, 0, 255});
  for (std::size_t ink = 0; ink < printed.size(); ++ink)
    EXPECT_NEAR(printed[ink], 255 - 255 * (*values)[ink], 1) << ink;

  // Another press has no such table.
  const auto toSevenInks = New(ColTransfType::Classic, RenderingIntent::Relative, kCoated, kSevenInks);
  // The link of the second strategy needs a name because the policy set below looks for it by
  // name. It has to be loaded before GetProcLink can give one to name.
  ASSERT_EQ(toSevenInks->LoadCMYKProcLink({}), 0);
  toSevenInks->GetProcLink()->SetName("to seven inks");
  strategy->SetName("Job");
  strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Named, "dorvu", "to seven inks");
  // Initialising has to fail rather than print Plum by a table made for other inks. The message
  // ends with the name given to the strategy above.
  EXPECT_EQ(strategy->InitConvert({.inks = {Spot("Plum")}}), -1);
  EXPECT_EQ(strategy->GetError().text,
            "TColTransf::InitConvert : Trying to use unsupported conversion table for ink pms1000c Plum in "
            "strategy Job");
}

TEST_F(SpotInksOfJobs, OpaqueInksHideWhatLiesUnderThem) {
  // Brick is inserted at place, and same is a pixel that should print alike. At place 4 its solid
  // hides all process inks, at place 1 just the cyan before it, while the magenta after it still
  // prints. Without any Brick, nothing is hidden.
  const struct {
    std::ptrdiff_t place;
    Bytes pixel, same;
  } cases[] = {{4, {255, 0, 0, 128, 255}, {0, 0, 0, 0, 255}},
               {4, {200, 100, 50, 0, 0}, {200, 100, 50, 0, 0}},
               {1, {255, 255, 100, 0, 0}, {0, 255, 100, 0, 0}},
               {1, {255, 255, 0, 0, 0}, {0, 255, 0, 0, 0}}};
  const auto strategy = New(ColTransfType::Classic);
  for (const auto& [place, pixel, same] : cases) {
    // All opacities start at 0 and Brick alone gets 1. Inks and opacities are matched by position,
    // so both use the same place.
    ConversionRequest request{.inks = ProcessInks(), .opacities = std::vector<double>(5)};
    request.inks.insert(request.inks.begin() + place, Spot("Brick"));
    request.opacities[place] = 1;
    EXPECT_LE(FindMostChange(Convert(*strategy, request, pixel), Convert(*strategy, request, same)), 1)
        << place;
  }
}

TEST_F(SpotInksOfJobs, InksThatComeTwicePrintOverEachOther) {
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof}) {
    const auto strategy = New(type);
    for (const char* const name : {"Cyan", "Black"}) {
      const InkHandle ink = library->Ink("process", name);
      const ConversionRequest request{.inks = {ink, Spot("Brick"), ink}};
      // Two layers of 51 each leave 0.8 of the paper free, together 0.64. That is 0.36 * 255 = 92
      // for a single layer.
      const Bytes twice = Convert(*strategy, request, {51, 0, 51}),
                  once = Convert(*strategy, request, {92, 0, 0});
      EXPECT_LE(FindMostChange(twice, once), 1) << name;
    }
  }
}

TEST_F(SpotInksOfJobs, TellsWhenABlackPresetLeavesSolidsToTheLink) {
  constexpr const char* kOrangePress = "CMYKOGV_ClassicColors";
  const auto preset =
      TGcrBlackGenerationVeltraPreset(
          library->Get(), TGcrBlackGenerationVeltraPreset::Values{.totalInkCoverage = 300, .blackStart = 10})
          .MakeSet();
  Inks withRed = ProcessInks();
  withRed.push_back(library->Ink("ClassicColors", "Red"));
  using Match = TQor::ColTransfMatch;
  // isLeft marks the one combination that is expected to give the message: a digital strategy with
  // a preset for black that matches solids. The other cases change the type, the match, the preset
  // or the press.
  const struct {
    ColTransfType type;
    const char* press;
    std::shared_ptr<const TProcLinkGCRPar> black;
    Match match;
    bool isLeft;
  } cases[] = {{ColTransfType::Classic, kCoated, preset, Match::Solids, false},
               {ColTransfType::Orlend, kCoated, preset, Match::Solids, false},
               {ColTransfType::Digital, kCoated, preset, Match::Solids, true},
               {ColTransfType::Digital, kCoated, preset, Match::Inks, false},
               {ColTransfType::Digital, kCoated, nullptr, Match::Solids, false},
               {ColTransfType::Proof, kCoated, preset, Match::Solids, false},
               {ColTransfType::Proof, kOrangePress, preset, Match::Solids, false},
               {ColTransfType::Proof, kOrangePress, nullptr, Match::Solids, false}};
  for (const auto& [type, press, black, match, isLeft] : cases) {
    const auto strategy = New(type, RenderingIntent::Relative, kUncoated, press);
    strategy->SetProcessGCRParam(black);
    strategy->SetInksOrSolidsMatch(match);
    // Without Red in the job there is no solid to speak of, so the message has to be absent even
    // in the marked case.
    for (const bool hasSpot : {true, false}) {
      // Just the message is of interest and nothing is converted, so the tables needn't be made.
      // The return value stays 0 because the message doesn't stop the job.
      ASSERT_EQ(strategy->InitConvert({.inks = hasSpot ? withRed : ProcessInks(), .makesTables = false}), 0);
      EXPECT_EQ(strategy->GetError().text.find("The solid of Red is not matched") != std::string::npos,
                isLeft && hasSpot)
          << static_cast<int>(type) << " " << press << " " << strategy->GetError().text;
    }
  }
}

// The limit has to hold after all sources of ink have been added up: process inks, a tuning curve,
// converted spot inks and one with custom values. Moss has an output of its own and is left out of
// the sum.
TEST_F(SpotInksOfJobs, AllInksTogetherKeepTheMostInk) {
  constexpr int kMost = 240;
  const auto classic = [](const char* name) { return library->Ink("ClassicColors", name); };
  std::mt19937 random(1);
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, RenderingIntent::Relative, kCoated, kUncoated);
    strategy->SetMaxCoverage(kMost);
    ASSERT_EQ(strategy->SetTuningCurve({"process", "Cyan"}, "gain15"), 0);
    ASSERT_EQ(
        strategy->AdvItemAdd(-1, {.ink = {"pms1000c", "Brick"}, .values = std::vector{0.0, 0.1, 0.1, 0.5}},
                             TQor::ColTransfInkOption::CustomValues),
        0);
    strategy->AddExtraOutputInk({"pms1000c", "Moss"});
    Inks inks = ProcessInks();
    for (const InkHandle& ink : {classic("Green"), classic("Red"), Spot("Brick"), Spot("Moss")})
      inks.push_back(ink);
    Bytes pixels(inks.size() * 500);
    // About half of the bytes are 0, a quarter are solid and the rest random. With eight inks this
    // gives enough heavy pixels to reach the limit.
    for (std::uint8_t& byte : pixels)
      byte = random() % 2 ? 0 : random() % 2 ? 255 : static_cast<std::uint8_t>(random());
    const Bytes printed = Convert(*strategy, {.inks = inks}, pixels);
    // There are 500 pixels, so this is the number of output bytes for each: four process inks and
    // Moss.
    const std::size_t channels = printed.size() * inks.size() / pixels.size();
    ASSERT_EQ(channels, 5);
    int most = 0;
    for (std::size_t i = 0; i < printed.size(); i += channels) {
      // The sum starts from an int, so it doesn't wrap at 255 as a byte would.
      most = std::max(most, std::accumulate(&printed[i], &printed[i] + 4, 0));
      // Moss is the eighth ink of the job, at index 7, and the fifth of the output. For i = 10,
      // the third pixel, the input is at 10 / 5 * 8 + 7 = 23.
      EXPECT_EQ(printed[i + 4], pixels[i / channels * inks.size() + 7]) << "an extra ink stays";
    }
    // 240 percent are 612 levels. The sum may exceed that by 2 for rounding, and the largest has
    // to be above 602 so that the limit is known to be reached.
    EXPECT_LE(most, kMost * 255 / 100 + 2) << static_cast<int>(type);
    EXPECT_GT(most, kMost * 255 / 100 - 10) << static_cast<int>(type);
  }
}

TEST_F(SpotInksOfJobs, BlackGenerationLimitsWhatSpotInksPrintOverOthers) {
  constexpr int kMost = 250;
  const TGcrBlackGenerationVeltraPreset preset(
      library->Get(), TGcrBlackGenerationVeltraPreset::Values{.totalInkCoverage = kMost, .blackStart = 10});
  const auto strategy = New(ColTransfType::Classic);
  strategy->SetProcessGCRParam(preset.MakeSet());
  const Bytes printed = Convert(*strategy, {.inks = WithSpot("Brick")}, {255, 0, 0, 200, 255});
  // 250 * 255 / 100 is 637 in whole numbers. The preset has to limit the sum even though the solid
  // Brick lies over process inks that already print 455 levels in the job.
  EXPECT_NEAR(std::accumulate(printed.begin(), printed.end(), 0), kMost * 255 / 100, 3);
}

// A trace of magenta under heavy black should print as in a job without spot inks until Brick is
// really there. Then black has to fall to the limit, without a jump on the way.
TEST_F(SpotInksOfJobs, SpotInksTakeBlackOnlyWhereTheyPrint) {
  const auto set = std::make_shared<const TProcLinkGCRParClassic>(
      "Less black", TProcLinkGCRParClassic::Values{.strength = 0.5, .start = 0.5, .maxK = 0.3});
  constexpr int kMostBlack = 178, kLargestStep = 10;
  for (const bool isTuned : {false, true}) {
    const auto strategy = New(ColTransfType::Digital, RenderingIntent::Relative, kUncoated, kCoated);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    strategy->SetBlackGeneration(TQor::BlackGeneration::SamePure);
    strategy->SetProcessGCRParam(set);
    if (isTuned) {
      ASSERT_EQ(strategy->SetTuningCurve({"process", "Cyan"}, "gain15"), 0);
    }
    for (const std::uint8_t trace : {3, 10}) {
      const Bytes alone = Convert(*strategy, {.inks = ProcessInks()}, {0, trace, 0, 252});
      Bytes underTints;
      // One pixel for each tint of Brick from 0 to 255, over the same process inks.
      for (int tint = 0; tint < 256; ++tint)
        underTints.insert(underTints.end(), {0, trace, 0, 252, static_cast<std::uint8_t>(tint)});
      const Bytes printed = Convert(*strategy, {.inks = WithSpot("Brick")}, underTints);
      EXPECT_GT(alone[3], kMostBlack + 20) << int{trace};
      // The first pixel has no Brick and must equal the job without it exactly, although Brick is
      // in the list of inks.
      EXPECT_EQ(Bytes(printed.begin(), printed.begin() + 4), alone) << int{trace};
      // The last byte is the black under solid Brick. It starts at 199 or more, so it falls by at
      // least 21 levels over the tints.
      EXPECT_LE(printed.back(), kMostBlack);
      // Index 7 is the black of the second pixel, and index 3 that of the first. Black may change
      // by less than 10 levels from one tint to the next.
      for (std::size_t i = 7; i < printed.size(); i += 4)
        EXPECT_LT(std::abs(printed[i] - printed[i - 4]), kLargestStep) << i / 4;
    }
  }
}

TEST_F(SpotInksOfJobs, InksThatDontPrintLeaveNoTrace) {
  constexpr const char *kMeasured = "Sample press", *kSevenMeasured = "CMYKOGV_ClassicColors";
  const auto classic = [](const char* name) { return library->Ink("ClassicColors", name); };
  const auto database = library->Get()->GetInkDatabase();
  const InkHandle neverMeasured = database->NewColorInk("lab", std::array{40.0, 60.0, 20.0}, 0);
  // Spot inks are added after the process inks of the source, so they lie over them.
  const auto with = [](const char* source, const Inks& spots) {
    Inks inks = Process(source)->GetInks();
    std::ranges::copy(spots, std::back_inserter(inks));
    return inks;
  };
  const auto digital = New(ColTransfType::Digital),
             onPaper = New(ColTransfType::Classic, RenderingIntent::Absolute, kUncoated, kMeasured);
  // Both strategies get these settings before the cases below use them. The cases share the
  // objects, so a setting made here holds for each case that names them.
  for (const auto& strategy : {digital, onPaper}) {
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    strategy->SetSpecialUseB2A(true);
  }
  const auto newProof = [](const char* source) {
    return New(ColTransfType::Proof, RenderingIntent::Relative, source, kMeasured);
  };
  const auto inOtherLight = newProof(kSevenMeasured);
  inOtherLight->SetIlluminantName("CIE Illuminant A");
  const auto withOwnBlack = New(ColTransfType::Proof, RenderingIntent::Relative, kSevenMeasured, "crom_offs");
  withOwnBlack->SetBlackGeneration(TQor::BlackGeneration::Separation);
  const auto withPureBlack = newProof(kUncoated);
  withPureBlack->SetBlackGeneration(TQor::BlackGeneration::SamePure);

  using enum TProcLink::Use;
  const Inks brick{Spot("Brick")}, moss{Spot("Moss")};
  // The two lists have no ink in common, so what others add to a job can't be mistaken for an ink
  // that prints.
  const Inks three{brick[0], classic("Red"), Spot("Sand")},
      others{moss[0], classic("Violet"), classic("Green")};
  // An ink that hides half of the first one, and lies under others.
  const Inks all = ProcessInks(), veil{all[0], database->NewChangedOpacity(*brick[0], 0.5), Spot("Sand")},
             overVeil{all[1], all[2], all[3]};
  const auto solids = New(ColTransfType::Orlend);
  solids->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
  // inks are those that print and unused those that are listed without printing. most is the
  // largest change allowed in levels, 1 for rounding unless a case has a reason for more. The
  // first case goes from three spot inks to six, past the five that the finer table takes, and is
  // allowed 3.
  const struct {
    const char* what;
    std::shared_ptr<TColTransf> strategy;
    TProcLink::Use use;
    Inks inks, unused;
    int most = 1;
  } cases[] = {
      // Up to five spot inks have a finer table of colours.
      {"spot inks over each other", digital, images, three, others, 3},
      {"partly opaque inks", New(ColTransfType::Classic), images, veil, overVeil},
      {"partly opaque inks on a printed paper", onPaper, singleColours, veil, overVeil},
      {"partly opaque inks in proofs", newProof(kUncoated), images, {veil[0], veil[1], moss[0]}, overVeil},
      {"partly opaque solids", solids, images, veil, overVeil},
      {"a printed paper", onPaper, images, with(kUncoated, {three[0], three[1]}), moss},
      {"process inks alone", newProof(kSevenMeasured), singleColours, with(kSevenMeasured, {}), moss},
      {"black as the press has it", withOwnBlack, singleColours, with(kSevenMeasured, {}), moss},
      // Some are inks of the source once more.
      {"inks below others", newProof(kSevenInks), images, with(kSevenInks, {classic("Red")}), others},
      {"an ink of the source under and over a spot ink",
       newProof(kSevenInks),
       images,
       {classic("Orange"), all[1], veil[1]},
       {moss[0], others[1], others[2], classic("Orange")}},
      // With black among its inks a job prints cyan by a table over all process inks. Both tables have the
      // colour, but one has a little black in it.
      {"black over a spot ink", withPureBlack, images, {all[0], veil[1], all[3]}, {all[3]}, 4},
      {"another light", inOtherLight, images, with(kSevenMeasured, brick), {neverMeasured}}};
  for (const auto& [what, strategy, use, inks, unused, most] : cases)
    EXPECT_LE(FindTrace(*strategy, use, inks, unused), most) << what;
}

TEST_F(SpotInksOfJobs, TintsOfASpotInkDontDependOnFurtherOnes) {
  const auto strategy = New(ColTransfType::Classic);
  // Each pixel starts with the tint of the first ink, and resize adds zeros for the others. With a
  // single ink it adds nothing.
  const auto print = [&](const Inks& inks) {
    Bytes tints;
    for (int tint = 0; tint < 256; ++tint) {
      tints.push_back(static_cast<std::uint8_t>(tint));
      tints.resize(tints.size() + inks.size() - 1);
    }
    return Convert(*strategy, {.inks = inks}, tints);
  };
  const Bytes alone = print({Spot("Plum")});
  // The bytes have to be identical, without any allowance for rounding.
  EXPECT_TRUE(print({Spot("Plum"), Spot("Moss")}) == alone);
  EXPECT_TRUE(print({Spot("Plum"), Spot("Moss"), Spot("Petrol")}) == alone);
}

TEST_F(SpotInksOfJobs, SpotInksPrintTheSameWhereverProcessInksAreListed) {
  const Inks process = ProcessInks(), spots{Spot("Plum"), Spot("Moss"), Spot("Petrol")};
  // The two lists hold the same seven inks, and the spot inks keep their order among themselves.
  // Just the places of the process inks differ, which is what the test is about.
  const Inks last{process[0], process[1], process[2], process[3], spots[0], spots[1], spots[2]},
      between{spots[0], process[3], process[1], spots[1], process[0], spots[2], process[2]};
  std::mt19937 random(5);
  Bytes pixels(500 * last.size()), reordered;
  for (std::uint8_t& byte : pixels) byte = random() % 2 ? 0 : static_cast<std::uint8_t>(random());
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    // Looks up where the ink of this byte stands in the other list and takes its value from the
    // same pixel. Byte 8 belongs to the second pixel and to black, which is at place 3 in last, so
    // it comes from 7 + 3 = 10.
    const auto place = std::ranges::find(last, between[i % last.size()]) - last.begin();
    reordered.push_back(pixels[i - i % last.size() + place]);
  }
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Digital}) {
    const auto strategy = New(type);
    EXPECT_TRUE(Convert(*strategy, {.inks = between}, reordered) ==
                Convert(*strategy, {.inks = last}, pixels));
  }
}

TEST_F(SpotInksOfJobs, EmptyPlatesBetweenProcessInksChangeNothing) {
  const auto silver = library->Get()->GetInkDatabase()->NewColorInk("lab", std::array{70.0, 0.0, 2.0}, 0.9);
  // Plum is inserted at index 2, between two process inks, and nothing else changes.
  const Inks process = ProcessInks(), inks{silver, process[1], process[0], process[2], process[3]},
             withPlate{silver, process[1], Spot("Plum"), process[0], process[2], process[3]};
  std::mt19937 random(1);
  Bytes pixels, pixelsWithPlate;
  for (int i = 0; i < 300 * 5; ++i) {
    // The empty byte goes in before the third byte of each pixel, which puts it at index 2 as in
    // withPlate. Both pages get the same random values otherwise.
    if (i % 5 == 2) pixelsWithPlate.push_back(0);
    pixels.push_back(random() % 2 ? 0 : static_cast<std::uint8_t>(random()));
    pixelsWithPlate.push_back(pixels.back());
  }
  const auto strategy = New(ColTransfType::Proof, RenderingIntent::Relative, kCoated, "Sample press");
  strategy->SetOverprintModel(TQor::OverprintModel::Generic);
  EXPECT_LE(FindMostChange(Convert(*strategy, {.inks = inks}, pixels),
                           Convert(*strategy, {.inks = withPlate}, pixelsWithPlate)),
            1);
}

// The press has inks like them, which may print no more of the page for that.
TEST_F(SpotInksOfJobs, PhotographsPrintTheSameBesideEmptyPlatesOfVividInks) {
  const auto inks = library->Get()->GetInkDatabase();
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, RenderingIntent::Relative, kUncoated, "CMYKOGV_ClassicColors");
    // Two strong colours far from grey, each tried as an empty plate beside the process inks. The
    // prints may not differ by even one level.
    for (const std::array lab : {std::array{30.0, 45.0, -50.0}, std::array{55.0, -65.0, 30.0}})
      EXPECT_EQ(
          FindTrace(*strategy, TProcLink::Use::images, ProcessInks(), {inks->NewColorInk("lab", lab, 0)}), 0)
          << static_cast<int>(type) << ' ' << lab[0];
  }
}

TEST_F(SpotInksOfJobs, PrintAsAloneHoweverManyAJobHas) {
  constexpr int kProcess = 4, kSpots = 140, kStep = 23;
  constexpr double kMostApart = 2;
  Inks all = ProcessInks();
  for (int i = 0; i < kSpots; ++i) {
    // Every third ink has its a and b values multiplied by 2.2, so they reach from -88 to about 88
    // instead of -40 to 40.
    const double vivid = i % 3 == 0 ? 2.2 : 1;  // beyond what the press prints
    all.push_back(library->Get()->GetInkDatabase()->NewColorInk(
        "lab", std::array{35.0 + i % 50, vivid * (i * 7 % 80 - 40), vivid * (40 - i * 11 % 80)}, 0));
  }
  // Solids, tints, and two inks over each other.
  Bytes page;
  std::vector<std::pair<Inks, Bytes>> alone;
  // first takes the values 0, 23, 46 and 69, and each gives five pixels, 20 in all. The second ink
  // is 70 places further on, so the last pair is 73 and 143, the end of the list of 144 inks.
  for (int first = 0; first < kSpots / 2; first += kStep)
    for (const auto& [one, other] : {std::pair{255, 0}, {100, 0}, {0, 255}, {0, 100}, {255, 200}}) {
      const std::size_t pixel = page.size(), ink = kProcess + first, second = ink + kSpots / 2;
      page.resize(pixel + all.size());
      // The assignments write the two values into the page and at the same time give the bytes of
      // the small job. The page has to be resized before, which also sets the other inks of the
      // pixel to 0.
      alone.push_back({{all[ink], all[second]},
                       {page[pixel + ink] = static_cast<std::uint8_t>(one),
                        page[pixel + second] = static_cast<std::uint8_t>(other)}});
    }
  const auto press = Process(kCoated);
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type);
    for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids}) {
      strategy->SetInksOrSolidsMatch(match);
      // The colours are compared rather than the amounts of ink, since different mixtures can look
      // the same. LabOf gives three numbers for each pixel, hence the 3 * i below, and hypot is
      // the distance between the two colours.
      const auto found = LabOf(*press, Convert(*strategy, {.inks = all}, page), RenderingIntent::Relative);
      for (std::size_t i = 0; i < alone.size(); ++i) {
        const auto& [inks, pixel] = alone[i];
        const auto wanted =
            LabOf(*press, Convert(*strategy, {.inks = inks}, pixel), RenderingIntent::Relative);
        EXPECT_LE(
            std::hypot(wanted[0] - found[3 * i], wanted[1] - found[3 * i + 1], wanted[2] - found[3 * i + 2]),
            kMostApart)
            << static_cast<int>(type) << " " << static_cast<int>(match) << " " << i;
      }
    }
    // This comes after the comparisons because it changes what the strategy prints. Each spot ink
    // now has an output of its own, and the page has no process ink, so it has to come out
    // unchanged.
    for (const InkHandle& ink : std::span(all).subspan(kProcess))
      strategy->AddExtraOutputInk(ink->GetInkInfo());
    EXPECT_EQ(Convert(*strategy, {.inks = all}, page), page) << "as plates of their own";
  }
}

}  // namespace
