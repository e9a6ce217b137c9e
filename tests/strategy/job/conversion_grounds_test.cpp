/*
 * Checks the colours that strategies print on substrates other than white paper, and with inks
 * that hide what lies below them. New makes a strategy, with a substrate colour if one is given;
 * Convert runs interleaved ink bytes through it; Proof then turns the printed bytes into Lab with
 * the profile of the destination press. Tests compare such colours with a proof on white paper,
 * with another strategy or with a limit, and many run the same job through four strategy types.
 * EmptyPlates adds inks that print nowhere and expects the result to stay.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "platform/colour/labspace.h"
#include "platform/text/topic_text.h"
#include "strategy/coltransf_ink_simulator.h"
#include "strategy/strategies.h"
#include "support/charts.h"
#include "tqor/inkdatabase.h"
#include "tqor/measured.h"
#include "tqor/tqor_db.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using Lab = std::array<double, 3>;
using Inks = std::vector<InkHandle>;
using TQor::ColTransfType;

constexpr std::array kAllKinds{ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Digital,
                               ColTransfType::Proof};

// Opaque inks on film, metal and kraft, proofed on white paper.
class ConversionGrounds : public testing::Test {
 protected:
  // An ink known by its Lab colour alone. Opacity runs from 0, where what lies below shows
  // through, to 1, where it is hidden; tests take values between for veils.
  InkHandle Opaque(const Lab& lab, double opacity = 1) const {
    return library_.Get()->GetInkDatabase()->NewColorInk("lab", lab, opacity);
  }
  // A null substrate leaves the strategy on the paper of its profiles; otherwise the colour of the
  // ink stands for the material printed on. The intent is Absolute, so that the substrate's own
  // colour counts, until a test sets Relative.
  std::shared_ptr<TColTransf> New(ColTransfType type, const InkHandle& substrate,
                                  const char* destination = kUncoated) const {
    auto strategy = TColTransf::New(library_.Get(), type,
                                    {.product = "dorvu",
                                     .source = kCoated,
                                     .destination = destination,
                                     .intent = TQor::RenderingIntent::Absolute});
    if (substrate) {
      EXPECT_EQ(strategy->SetOverruleSubstrateColor(substrate->GetBookName(), substrate->GetName()), 0);
    }
    return strategy;
  }
  // All inks of a pixel side by side, 0 for none.
  static Bytes Convert(TColTransf& strategy, const Inks& inks, const Bytes& pixels) {
    const std::size_t count = pixels.size() / inks.size();
    // The output space has to be set first, as the number of channels it gives sizes the buffer
    // and the outStep of InitConvert. For 8 bytes of 2 inks there are 4 pixels, and with 4
    // channels printed holds 16 bytes.
    EXPECT_EQ(strategy.InitOutputSpace(inks), 0);
    const int channels = strategy.GetNumberOfOutputInks();
    EXPECT_EQ(strategy.InitConvert({.inks = inks, .inStep = std::ssize(inks), .outStep = channels}), 0)
        << strategy.GetError().text;
    Bytes printed(count * channels);
    EXPECT_EQ(strategy.ConvertAligned(pixels.data(), printed.data(), static_cast<int>(count)), 0);
    // Ends what InitConvert began, since tests call this repeatedly for one strategy, also with
    // other inks.
    strategy.EndConvert(TColTransf::SpotLinks::keep);
    return printed;
  }
  std::vector<Lab> Proof(TColTransf& strategy, const Inks& inks, const Bytes& pixels) const {
    const Bytes printed = Convert(strategy, inks, pixels);
    const auto press = library_.Get()->GetProcFac()->MakeProc(strategy.GetSrcDstProfileNames().destination);
    // Printed bytes per pixel: with 2 inks, 8 bytes in and 16 out, 16 * 2 / 8 = 4. pixels must not
    // be empty.
    const std::size_t channels = printed.size() * inks.size() / pixels.size();
    std::vector<Lab> colours;
    for (std::size_t i = 0; i < printed.size(); i += channels) {
      std::vector<double> device;
      // The process counts from 1 for no ink down to 0 for a solid, so a byte of 255 becomes 0 and
      // 0 becomes 1. Channels past the inks of the press, such as the plate of an extra output
      // ink, are stepped over and don't show in the colour.
      for (int ink = 0; ink < press->GetNrInks(); ++ink) device.push_back(1 - printed[i + ink] / 255.0);
      EXPECT_EQ(press->ToLab(device, colours.emplace_back(), {}), 0);
    }
    return colours;
  }

  const StrategyLibrary library_;
};

double Difference(const Lab& a, const Lab& b) {
  // CalcSquareDeltaEConvertedStatic returns the square, so the root makes the limits of the tests
  // plain CIE2000 differences.
  return std::sqrt(TLabSpace::CalcSquareDeltaEConvertedStatic(a, b, TQor::DifferenceFunction::CIE2000));
}

TEST_F(ConversionGrounds, ColoursOnOpaqueWhiteLookAsOnWhitePaper) {
  const InkHandle white = Opaque({95, 0, 0});
  const auto process = [&](const char* name) { return library_.Ink("process", name); };
  const auto classic = [&](const char* name) { return library_.Ink("ClassicColors", name); };
  const struct {
    const char* what;
    Inks inks;
    std::size_t white;  // its place
  } jobs[] = {{"process inks", {white, process("Cyan"), process("Yellow")}, 0},
              {"spot inks", {white, classic("Green"), classic("Red")}, 0},
              {"both", {white, process("Magenta"), classic("Green")}, 0},
              {"white between colours", {process("Black"), white, process("Cyan"), classic("Red")}, 1}};
  for (const ColTransfType type : kAllKinds)
    for (const auto& [what, inks, place] : jobs) {
      // Solid white, and tints of the two inks on it. What lies under the white is a solid.
      Bytes pixels, onPaper;
      for (const std::uint8_t first : {0, 85, 170, 255})
        for (const std::uint8_t second : {0, 85, 170, 255}) {
          // Puts 255 on the white and on what lies before it. With the white at place 1, a pixel
          // is 255, 255, first, second, while onPaper gets the two tints alone; the 16 pairs stay
          // in step in both pages.
          pixels.insert(pixels.end(), place + 1, 255);
          for (auto* const job : {&pixels, &onPaper}) job->insert(job->end(), {first, second});
        }
      // There the light of all layers counts, as in proofs.
      const auto wanted = Proof(*New(ColTransfType::Proof, nullptr), {inks.end() - 2, inks.end()}, onPaper);
      for (const Lab& substrate : {Lab{20, 0, 0}, Lab{50, 0, 0}, Lab{80, 0, 0}, Lab{45, 10, 25}}) {
        const auto found = Proof(*New(type, Opaque(substrate)), inks, pixels);
        double sum = 0;
        // The mean over the 16 pixels is limited, so single ones may differ by more than 2.
        for (std::size_t i = 0; i < found.size(); ++i) sum += Difference(found[i], wanted[i]);
        EXPECT_LT(sum / found.size(), 2) << static_cast<int>(type) << " " << what << " on " << substrate[0];
      }
    }
}

TEST_F(ConversionGrounds, ColoursOnOtherOpaqueInksLookAsThereOnWhitePaper) {
  const InkHandle brick = Opaque({60, 40, 40}), blue = Opaque({30, 20, -60});
  const Inks over{library_.Ink("process", "Cyan"), library_.Ink("process", "Yellow"),
                  library_.Ink("ClassicColors", "Green")};
  const Bytes pixels{255, 0, 0, 0,   255, 255, 0, 0, 255, 0, 255, 0,
                     255, 0, 0, 255, 255, 128, 0, 0, 255, 0, 0,   80};
  for (const ColTransfType type : kAllKinds)
    for (const InkHandle& ink : {brick, blue}) {
      const Inks inks{ink, over[0], over[1], over[2]};
      // The wanted colours include the opaque ink itself, unlike the test above, since brick and
      // blue colour what is printed on them.
      const auto wanted = Proof(*New(ColTransfType::Proof, nullptr), inks, pixels);
      for (const Lab& substrate : {Lab{20, 0, 0}, Lab{45, 10, 25}}) {
        const auto found = Proof(*New(type, Opaque(substrate)), inks, pixels);
        for (std::size_t i = 0; i < found.size(); ++i)
          EXPECT_LT(Difference(found[i], wanted[i]), 3)
              << static_cast<int>(type) << " pixel " << i << " on " << substrate[0];
      }
    }
}

TEST_F(ConversionGrounds, OpaqueWhiteIsWhiteOnTintedPaper) {
  constexpr const char* kName = "Newspaper";
  std::string error;
  ASSERT_TRUE(TQor_ProcNewImportCGATS(
      library_.handle, std::make_shared<TCgats>(Measure(Press("cmyk", {.paper = 0.8}), StandardChart())),
      false, kName, false, nullptr, &error, {}, TQor::InkSet::CMYK))
      << error;
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = library_.New(kName, kUncoated, type);
    strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
    // The first pixel is bare and has to show the tint of the newspaper, darker than 88. The
    // second has only solid white and has to come out lighter than 91, so the tint of the paper
    // must not be printed there.
    const auto printed =
        Proof(*strategy, {Opaque({95, 0, 0}), library_.Ink("process", "Cyan")}, {0, 0, 255, 0});
    EXPECT_LT(printed[0][0], 88) << static_cast<int>(type);
    EXPECT_GT(printed[1][0], 91) << static_cast<int>(type);
  }
}

// A press proofs its own job on kraft as another press of the same colours does. Files of older strategies
// don't tell of that: their jobs stay as they were.
TEST_F(ConversionGrounds, CountOnThePressItself) {
  constexpr const char* kSame = "Same press.icc";
  // A copy under another name has the same colours, so differences between the two jobs can come
  // only from the press being its own source.
  ASSERT_EQ(TQorDB_ProcCopy(library_.handle, kCoated, kSame, false), 0);
  const InkHandle kraft = library_.Ink("goec", "Moss");
  const Inks inks{library_.Ink("process", "Cyan"), library_.Ink("process", "Yellow")};
  const Bytes pixels{0, 0, 128, 0, 255, 255};
  for (const ColTransfType type : kAllKinds) {
    const auto print = [&](const char* press) {
      const auto strategy = library_.New(kCoated, press, type);
      strategy->SetRenderingIntent(TQor::RenderingIntent::Absolute);
      strategy->SetOverruleSubstrateColor(kraft->GetBookName(), kraft->GetName());
      return Convert(*strategy, inks, pixels);
    };
    const Bytes own = print(kCoated), other = print(kSame);
    ASSERT_EQ(own.size(), other.size());
    // Index 2 is the yellow channel of the first pixel, which has no ink of the job: whatever
    // prints there stands for the kraft.
    EXPECT_GT(own[2], 50) << "kraft on bare paper, kind " << static_cast<int>(type);
    for (std::size_t i = 0; i < own.size(); ++i)
      EXPECT_NEAR(own[i], other[i], 5) << i << ", kind " << static_cast<int>(type);
  }
  const auto older = std::make_shared<TColTransf>(library_.Get(), ColTransfType::Classic);
  // With the strategy read from this text no kraft is printed: cyan 128 and 255 and yellow 255
  // land unchanged in channels 0 and 2, and the bare pixel stays empty.
  older->ReadText(
      TopicText::Parse("[ICC Process Link Definition for CMYK]\nRendering Intent=1\n"
                       "[Overrule Substrate Color]\nuse overrule substrate color=1\n"
                       "inkbookname=goec\ninkname=Moss"));
  EXPECT_EQ(Convert(*older, inks, pixels), (Bytes{0, 0, 0, 0, 128, 0, 0, 0, 255, 0, 255, 0}));
}

TEST_F(ConversionGrounds, WhiteHidesAsMuchAsItIsOpaque) {
  // Light from lightness by the cube of CIE Lab: 20 gives (36 / 116)^3, about 0.03, and 95 gives
  // about 0.876. Opacity mixes light and not lightness, so white of 0.5 on the dark film is
  // expected near 0.45.
  const auto light = [](const Lab& colour) { return std::pow((colour[0] + 16) / 116, 3); };
  for (const ColTransfType type : kAllKinds)
    for (const Lab& substrate : {Lab{20, 0, 0}, Lab{45, 10, 25}}) {
      const auto print = [&](double opacity) {
        return Proof(*New(type, Opaque(substrate)), {Opaque({95, 0, 0}, opacity)}, {0, 255});
      };
      const auto opaque = print(1);
      // The ends come from the proof itself: bare is the unprinted substrate and most is what
      // solid opaque white reaches. A mix above most can't be printed, hence the minimum below.
      const double bare = light(opaque[0]), most = light(opaque[1]), white = light({95, 0, 0});
      for (const double opacity : {0.1, 0.5, 0.9})
        EXPECT_NEAR(light(print(opacity)[1]), std::min(std::lerp(bare, white, opacity), most), 0.05)
            << static_cast<int>(type) << " of " << opacity << " on " << substrate[0];
    }
}

TEST_F(ConversionGrounds, ProofsShowNothingOfInksUnderOpaqueOnes) {
  // Order in the list is the order of printing: magenta and black lie under the white, cyan on it.
  // The first three pixels have solid white over 255 magenta, 255 black and a mix of 90 and 200;
  // the last three repeat them with both set to 0.
  const Inks inks{library_.Ink("process", "Magenta"), library_.Ink("process", "Black"), Opaque({95, 0, -2}),
                  library_.Ink("process", "Cyan")};
  const auto strategy = New(ColTransfType::Proof, nullptr);
  strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
  strategy->SetBlackGeneration(TQor::BlackGeneration::Black);
  // What is wanted comes behind.
  const Bytes printed = Convert(*strategy, inks, {255, 0, 255, 100, 0, 255, 255, 0, 90, 200, 255, 255,
                                                  0,   0, 255, 100, 0, 0,   255, 0, 0,  0,   255, 255});
  for (std::size_t i = 0, half = printed.size() / 2; i < half; ++i)
    EXPECT_NEAR(printed[i], printed[half + i], 1) << i;
}

// The ink below hides all under it, so that the ground doesn't count.
TEST_F(ConversionGrounds, WhiteVeilsOpaqueInksAlikeOnAnyGround) {
  // The expected lightness follows from light: 93 gives 0.830 and 50 gives 0.184, and 0.7 * 0.830
  // + 0.3 * 0.184 is 0.636, which is a lightness of 84.
  const Inks inks{library_.Ink("process", "Black"), Opaque({50, 68, 45}), Opaque({93, 0, -1}, 0.7)};
  const auto onPaper = Proof(*New(ColTransfType::Classic, nullptr), inks, {255, 255, 255});
  const auto onFilm = Proof(*New(ColTransfType::Classic, Opaque({20, 0, 0})), inks, {255, 255, 255});
  EXPECT_NEAR(onPaper.front()[0], 84, 2);
  EXPECT_LT(Difference(onFilm.front(), onPaper.front()), 1);
}

// They let it shine through, as in print. An ink known by one colour keeps that.
TEST_F(ConversionGrounds, MeasuredInksOnABoardLookAsTheStrategyTells) {
  const Lab brand{46, 30, 20};
  const InkHandle kraft = Opaque({60, 12, 27});
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Orlend, ColTransfType::Proof}) {
    const auto strategy = New(type, kraft, kSevenInks);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    for (const InkHandle& ink : {library_.Ink("ClassicColors", "Orange"),
                                 library_.Ink("ClassicColors", "Green"), Opaque(brand, 0)}) {
      // The ink simulator tells the colour that the strategy aims at for the ink, with its
      // mappings applied. A solid printed on kraft has to come within 5 of it, for the measured
      // inks as for the one known by brand alone.
      const auto told = strategy->GetInkSimulator().GetReferenceLab(ink, TColTransf::Mappings::applied);
      ASSERT_TRUE(told);
      EXPECT_LT(Difference(Proof(*strategy, {ink}, {255}).front(), *told), 5)
          << static_cast<int>(type) << " " << ink->GetName();
    }
  }
}

// On a dark board they print with solid black, which doesn't tell how dark they were.
TEST_F(ConversionGrounds, DarkTintsAreNoSolidBlackUnderLighterInks) {
  const Inks inks{library_.Ink("process", "Black"), Opaque({88, 8, 6}, 0)};
  const InkHandle board = Opaque({45, 0, 0});
  const Bytes page{150, 255, 185, 255, 210, 255, 235, 255};
  // The Proof strategy on the same board gives the reference. Black goes from 150 to 235 under the
  // solid of the second ink, so a strategy that took each of them for a full black would print all
  // four alike.
  const auto wanted = Proof(*New(ColTransfType::Proof, board), inks, page);
  for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids}) {
    const auto strategy = New(ColTransfType::Classic, board);
    strategy->SetInksOrSolidsMatch(match);
    const auto found = Proof(*strategy, inks, page);
    for (std::size_t i = 0; i < found.size(); ++i)
      EXPECT_LT(Difference(found[i], wanted[i]), 4) << static_cast<int>(match) << " " << i;
  }
}

TEST_F(ConversionGrounds, TintsOfSilverOnBlackLookAlikeOnAnyBoard) {
  const Inks inks{library_.Ink("process", "Black"), Opaque({72, 0, 1}, 0.9)};
  const Bytes page{255, 50, 255, 130, 255, 255};
  const auto onPaper = Proof(*New(ColTransfType::Proof, nullptr), inks, page),
             onBoard = Proof(*New(ColTransfType::Proof, Opaque({45, 10, 25})), inks, page);
  for (std::size_t i = 0; i < onPaper.size(); ++i) EXPECT_LT(Difference(onBoard[i], onPaper[i]), 3) << i;
}

// The proof is what all inks of the job show together, where solids are matched as these are printed. What
// the press lacks prints as that colour alone does.
TEST_F(ConversionGrounds, VeilsShowTheInksBelowThemAsTheProofDoes) {
  // The first four Lab inks get opacity 0 and the last two 1, as below.size() grows from 0 to 5
  // while they are added. With three spot and three process inks that makes 12.
  Inks below;
  for (const Lab& lab :
       {Lab{48, 66, 40}, {60, -50, 25}, {80, 0, 60}, {70, 30, 10}, {35, 5, -35}, {30, 20, -60}})
    below.push_back(Opaque(lab, below.size() < 4 ? 0 : 1));
  for (const char* const name : {"Green", "Red", "Orange"})
    below.push_back(library_.Ink("ClassicColors", name));
  const std::size_t spotInks = below.size();
  for (const char* const name : {"Cyan", "Magenta", "Black"}) below.push_back(library_.Ink("process", name));
  Bytes each(below.size() * below.size());
  // Makes one pixel per ink with that ink alone as a solid. For 12 inks the step is 13, so bytes
  // 0, 13, 26 and so on are set, the diagonal of a 12 by 12 page.
  for (std::size_t ink = 0; ink < below.size(); ++ink) each[ink * (below.size() + 1)] = 255;
  const auto processes = library_.Get()->GetProcFac();
  // Asks one process of all inks what each looks like under the veil. Here 1 is no ink and 0 a
  // solid, so the ink in question and the veil at the end are set to 0. inks is a copy, and the
  // list of the caller stays without the veil.
  const auto see = [&](Inks inks, const InkHandle& veil) {
    inks.push_back(veil);
    const auto all = processes->MakeUnifiedProc({.inks = inks,
                                                 .base = processes->MakeProc(kCoated),
                                                 .inkModel = library_.New()->GetSettings().overprintModel});
    std::vector<Lab> seen(below.size());
    for (std::size_t ink = 0; ink < seen.size(); ++ink) {
      std::vector<double> device(inks.size(), 1.0);
      device[ink] = device.back() = 0;
      EXPECT_EQ(all->ToLab(device, seen[ink], {}), 0);
    }
    return seen;
  };
  for (const auto& [lightness, opacity] :
       {std::pair(85.0, 0.2), {97, 0.5}, {93, 0.5}, {90, 0.9}, {95, 0.2}}) {
    const InkHandle veil = Opaque({lightness, 0, 0}, opacity);
    Inks inks = below;
    inks.push_back(veil);
    Bytes page;
    for (std::size_t ink = 0; ink < below.size(); ++ink) {
      page.insert(page.end(), &each[ink * below.size()], &each[ink * below.size()] + below.size());
      page.push_back(255);
    }
    const auto ofInks = see(below, veil);
    for (const char* const press : {kUncoated, "CMYKOGV_ClassicColors", kSevenInks})
      for (const ColTransfType type : kAllKinds)
        for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids}) {
          const auto strategy = New(type, nullptr, press);
          strategy->SetInksOrSolidsMatch(match);
          Inks solids = below, alone;
          const auto beside = Proof(*strategy, below, each);
          // Where solids are matched, a spot ink counts with the colour that it prints alone on
          // this press, so that replaces its Lab while its opacity stays. The process inks from
          // index spotInks on keep their own.
          for (std::size_t ink = 0; ink < spotInks; ++ink)
            solids[ink] = Opaque(beside[ink], below[ink]->GetOpacity());
          const auto wanted = match == TQor::ColTransfMatch::Solids ? see(solids, veil) : ofInks;
          // The wanted colours as inks that hide nothing, printed singly. Where a colour is out of
          // reach of the press, found may miss wanted, but must then be close to how the press
          // renders it by itself; this is why the smaller of the two differences counts.
          for (const Lab& lab : wanted) alone.push_back(Opaque(lab, 0));
          const auto found = Proof(*strategy, inks, page), nearest = Proof(*strategy, alone, each);
          for (std::size_t i = 0; i < found.size(); ++i)
            EXPECT_LT(std::min(Difference(found[i], wanted[i]), Difference(found[i], nearest[i])), 3)
                << press << ", kind " << static_cast<int>(type) << ", match " << static_cast<int>(match)
                << ", " << lightness << " of " << opacity << " over ink " << i;
        }
  }
}

// Also where the veil passes the paper of the press.
TEST_F(ConversionGrounds, LighterVeilsPrintNoDarkerOverBlack) {
  const InkHandle black = library_.Ink("process", "Black");
  for (const ColTransfType type : kAllKinds)
    for (const auto match : {TQor::ColTransfMatch::Inks, TQor::ColTransfMatch::Solids}) {
      const auto strategy = New(type, nullptr);
      strategy->SetRenderingIntent(TQor::RenderingIntent::Relative);
      strategy->SetInksOrSolidsMatch(match);
      // Each proof is compared with the one of the next darker veil, so the loop has to go up in
      // lightness; the first passes against 0. A drop of less than 0.5 is let through.
      double before = 0;
      for (const double lightness : {85, 91, 92, 93, 97}) {
        const double printed =
            Proof(*strategy, {black, Opaque({lightness, 0, 0}, 0.9)}, {255, 255}).front()[0];
        EXPECT_GT(printed, before - 0.5)
            << static_cast<int>(type) << ", match " << static_cast<int>(match) << ", " << lightness;
        before = printed;
      }
    }
}

// Photographs with a spot ink print by other links there.
TEST_F(ConversionGrounds, InksThatHideOthersBeginWithoutAnEdgeAndWithinTheInkLimit) {
  constexpr int kMostInk = 220, kLevels = 25;
  Inks inks = library_.Get()->GetProcFac()->MakeProc(kCoated)->GetInks();
  inks.push_back(Opaque({48, 66, 40}, 0));
  // Room for the ink that hides, replaced for each case below. Grounds hold five bytes for the
  // inks before it, and the level is the sixth.
  inks.push_back({});
  const std::array<Bytes, 2> grounds{Bytes{120, 50, 0, 0, 100}, Bytes{255, 200, 180, 255, 255}};
  for (const auto& [hiding, opacity] : {std::pair(Lab{95, 0, 0}, 0.5), {{35, 5, -35}, 0.9}}) {
    inks.back() = Opaque(hiding, opacity);
    for (const char* const press : {kUncoated, "CMYKOGV_ClassicColors"})
      for (const ColTransfType type : kAllKinds)
        for (const Bytes& ground : grounds) {
          Bytes page;
          for (int level = 0; level < kLevels; ++level) {
            page.insert(page.end(), ground.begin(), ground.end());
            page.push_back(static_cast<std::uint8_t>(level));
          }
          const auto strategy = New(type, nullptr, press);
          strategy->SetRenderingIntent(TQor::RenderingIntent::Relative);
          strategy->SetMaxCoverage(kMostInk);
          const Bytes printed = Convert(*strategy, inks, page);
          const auto colours = Proof(*strategy, inks, page);
          const std::size_t channels = printed.size() / kLevels;
          for (int level = 0; level < kLevels; ++level) {
            SCOPED_TRACE(testing::Message() << press << ", kind " << static_cast<int>(type) << ", ink "
                                            << hiding[0] << " at " << level << " over " << int{ground[0]});
            const std::span inksOfLevel = std::span(printed).subspan(level * channels, channels);
            // Coverage is in percent and the sum in bytes: 220 percent are 2.55 * 220 = 561, and 2
            // more allow for rounding.
            EXPECT_LE(std::accumulate(inksOfLevel.begin(), inksOfLevel.end(), 0), 2.55 * kMostInk + 2);
            // Every level is held against the one before; level 0 is compared with itself and
            // passes. So a jump where the veil first prints, from 0 to 1, shows as well as one
            // later.
            EXPECT_LT(Difference(colours[level], colours[std::max(level - 1, 0)]), 2);
          }
        }
  }
}

// They hide as much as their tints show.
TEST_F(ConversionGrounds, TintsOfOpaqueInksLookAlikeUnderAnEmptyPlate) {
  const InkHandle green = library_.Ink("ClassicColors", "Green"), kraft = Opaque({75, 6, 20});
  const Lab brand{64, -58, 21}, navy{35, 5, -35}, silver{72, 0, 1}, white{95, 0, 0};
  for (const ColTransfType type : kAllKinds)
    for (const InkHandle& under : {Opaque({47, 68, 48}, 0), library_.Ink("process", "Magenta")})
      for (const auto& [veil, opacity] :
           {std::pair(brand, 1.0), {navy, 1.0}, {white, 1.0}, {silver, 0.9}, {brand, 0.6}}) {
        // alone lacks the green, inks has it last with 0 in all pixels below, so the two pages
        // describe the same print.
        const Inks alone{under, Opaque(veil, opacity)}, inks{under, alone.back(), green};
        const auto strategy = New(type, kraft, kSevenInks);
        strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
        const auto wanted = Proof(*strategy, alone, {0, 128, 255, 64, 255, 128, 255, 192}),
                   found = Proof(*strategy, inks, {0, 128, 0, 255, 64, 0, 255, 128, 0, 255, 192, 0});
        for (std::size_t i = 0; i < found.size(); ++i)
          EXPECT_LT(Difference(found[i], wanted[i]), 8) << static_cast<int>(type) << " " << under->GetName()
                                                        << " " << veil[0] << " " << opacity << " " << i;
      }
}

// With one more ink that prints nowhere, first or in any other place.
class EmptyPlates : public ConversionGrounds {
 protected:
  // Converts the page as it is, then once for each further ink and place, from before the first
  // ink to after the last, and expects the very same bytes. It leaves the strategy matching inks,
  // which holds for the caller too.
  static void ExpectNoChange(TColTransf& strategy, const Inks& inks, const Bytes& page, const Inks& further) {
    strategy.SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
    const Bytes printed = Convert(strategy, inks, page);
    for (const InkHandle& more : further)
      for (std::size_t place = 0; place <= inks.size(); ++place) {
        Inks all = inks;
        all.insert(all.begin() + place, more);
        Bytes pixels = page;
        // Pixels before i have already grown by one byte, so the step is the new size: with 2 inks
        // and place 1, the zeros go in at 1 and 4, and a, b, c, d becomes a, 0, b, c, 0, d.
        for (std::size_t i = 0; i < page.size() / inks.size(); ++i)
          pixels.insert(pixels.begin() + i * all.size() + place, 0);
        EXPECT_EQ(Convert(strategy, all, pixels), printed) << more->GetName() << " in place " << place;
      }
  }
};

// One link knows what is seen of them and of what they hide, whatever else the job could print.
TEST_F(EmptyPlates, LeaveProofsOfInksThatHideOthersAsTheyAre) {
  const InkHandle kraft = Opaque({75, 6, 20});
  for (const InkHandle& ink : {Opaque({64, -58, 21}, 0.6), Opaque({35, 5, -35}), Opaque({95, 0, 0})})
    ExpectNoChange(*New(ColTransfType::Proof, kraft), {Opaque({47, 68, 48}, 0), ink},
                   {255, 64, 255, 128, 255, 255, 0, 128},
                   {Opaque({70, 21, 72}, 0), Opaque({95, 0, 0}, 0.9), Opaque({62, 6, 34})});
}

// Links have no tables for so many.
TEST_F(EmptyPlates, LeaveVeilsAsTheyAreHoweverManyThereAre) {
  constexpr int kMore = 40;
  Inks inks{Opaque({48, 66, 40}, 0), Opaque({93, 0, 0}, 0.5)};
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof}) {
    const auto strategy = New(type, nullptr);
    Inks all = inks;
    // Each goes in right after the first ink, so the transparent red stays first and the white
    // veil last. These two are the bytes set to 255, which leaves the 40 between them empty.
    for (int i = 0; i < kMore; ++i) all.insert(all.begin() + 1, Opaque({30.0 + i, 20, -30}, 0));
    Bytes page(all.size());
    page.front() = page.back() = 255;
    EXPECT_LT(Difference(Proof(*strategy, all, page).front(), Proof(*strategy, inks, {255, 255}).front()), 1)
        << static_cast<int>(type);
  }
}

TEST_F(EmptyPlates, LeaveHalfHidingWhiteOnWhitePaperAsItIs) {
  const InkHandle magenta = library_.Ink("process", "Magenta"), yellow = library_.Ink("process", "Yellow"),
                  white = Opaque({95, 0, 0}, 0.9), gold = Opaque({62, 6, 34});
  const Bytes page{255, 222, 125, 255, 0, 255, 100, 100, 60};
  for (const ColTransfType type : kAllKinds) {
    SCOPED_TRACE(static_cast<int>(type));
    const auto strategy = New(type, nullptr);
    // Here the white of 0.9 is part of the job and the gold an empty plate; the next call swaps
    // the two, so each is tried in both parts.
    ExpectNoChange(*strategy, {magenta, yellow, white}, page, {gold, Opaque({40, 50, 20}, 0.5)});
    ExpectNoChange(*strategy, {magenta, yellow, gold}, page, {white});
  }
}

TEST_F(ConversionGrounds, TransparentWhiteThatIsLighterThanThePaperChangesNoOthers) {
  const InkHandle magenta = library_.Ink("process", "Magenta"), yellow = library_.Ink("process", "Yellow");
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, nullptr);
    strategy->SetRenderingIntent(TQor::RenderingIntent::Relative);
    // White of 99 with opacity 0 can neither hide nor lighten the others, so its 125 and 255 must
    // leave the same bytes as a job without it.
    EXPECT_EQ(Convert(*strategy, {magenta, yellow, Opaque({99, 0, 0}, 0)}, {255, 222, 125, 40, 100, 255}),
              Convert(*strategy, {magenta, yellow}, {255, 222, 40, 100}))
        << static_cast<int>(type);
  }
}

// Even where they print.
TEST_F(ConversionGrounds, InksWithPlatesOfTheirOwnChangeNoOthers) {
  const InkHandle black = library_.Ink("process", "Black"), cyan = library_.Ink("process", "Cyan"),
                  kept = library_.Ink("goec", "Moss"), board = Opaque({58, 0, 0});
  for (const ColTransfType type : kAllKinds)
    for (const InkHandle& ink : {Opaque({65, 45, 12}, 0.5), Opaque({35, 5, -35})}) {
      const auto strategy = New(type, board);
      // With KeepInOutput the ink gets a channel of its own behind the others. The page has one
      // pixel, so cutting that channel off leaves what the job without this ink has to match.
      ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = kept->GetInkInfo()}, TQor::ColTransfInkOption::KeepInOutput),
                0);
      const Bytes alone = Convert(*strategy, {black, ink, cyan}, {190, 172, 60});
      for (int place = 0; place <= 3; ++place) {
        Inks all{black, ink, cyan};
        Bytes page{190, 172, 60};
        all.insert(all.begin() + place, kept);
        page.insert(page.begin() + place, 200);
        Bytes beside = Convert(*strategy, all, page);
        beside.resize(alone.size());  // its own plate is the last
        EXPECT_EQ(beside, alone) << static_cast<int>(type) << " " << place;
      }
    }
}

// The strategy then finds their values anew, also for what lies on and under them.
TEST_F(ConversionGrounds, ChangedInksPrintOnABoardAsInANewStrategy) {
  const TQor::InkInfo gold("House", "Gold");
  const InkHandle kraft = Opaque({60, 12, 27});
  const auto inks = library_.Get()->GetInkDatabase();
  ASSERT_EQ(TIDB_CreateInkBook(library_.handle, "House"), 0);
  for (const ColTransfType type : {ColTransfType::Orlend, ColTransfType::Digital}) {
    const auto put = [&](const Lab& lab) {
      ASSERT_TRUE(inks->AddInk("House", {}, *Opaque(lab), "Gold", TInkDatabase::Existing::replace));
    };
    const auto make = [&] {
      auto strategy = New(type, kraft);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
      EXPECT_EQ(strategy->AdvItemAdd(-1, {.ink = gold}, TQor::ColTransfInkOption::Default), 0);
      return strategy;
    };
    put({70, 30, 10});
    // Made while the gold is still light; then the database entry is replaced under the same name.
    // older converts only after that, and must give the bytes of a strategy made from the new
    // values.
    const auto older = make();
    put({45, 25, 20});
    const Inks page{library_.Ink("process", "Cyan"), inks->NewInkByInfo(gold)};
    const Bytes pixels{0, 255, 255, 100};
    EXPECT_EQ(Convert(*older, page, pixels), Convert(*make(), page, pixels)) << static_cast<int>(type);
  }
}

// By the light that comes from both, whether the job has inks that could lie on it or not.
TEST_F(ConversionGrounds, InksThatHideAPartShowTheOthersInTheirOwnColour) {
  const Lab gold{62, 6, 34}, navy{35, 5, -35}, white{90, 0, 2};
  const InkHandle green = library_.Ink("ClassicColors", "Green"), kraft = Opaque({45, 10, 25}),
                  red = Opaque({47, 68, 48}, 0);
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof})
    for (const InkHandle& under : {red, library_.Ink("process", "Black")})
      for (const auto& [veil, opacity] : {std::pair(gold, 0.5), {gold, 0.85}, {navy, 0.4}, {white, 0.5}}) {
        const Inks inks{under, Opaque(veil, opacity), green};
        // On white paper proofs have one link for all of them.
        const auto wanted = Proof(*New(ColTransfType::Proof, nullptr), inks, {255, 255, 0}).front();
        const auto strategy = New(type, kraft);
        EXPECT_LT(Difference(Proof(*strategy, inks, {255, 255, 0}).front(), wanted), 6)
            << static_cast<int>(type) << " " << under->GetName() << " " << veil[0] << " " << opacity;
      }
}

// Also those that are lighter than the board, and where that fills a channel of the press.
TEST_F(ConversionGrounds, BrandColoursTakeThePlaceOfTheBoard) {
  const Lab brand{80, 10, 50};
  const InkHandle plum = Opaque({29, 29, -9});
  for (const ColTransfType type : kAllKinds)
    for (const double opacity : {0.0, 0.5, 1.0}) {
      // Since inks are matched, the brand colour is what must be seen, whatever the opacity; the
      // dark plum must not be mixed in even at 0.
      const auto strategy = New(type, plum);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Inks);
      EXPECT_LT(Difference(Proof(*strategy, {Opaque(brand, opacity)}, {255}).front(), brand), 2)
          << static_cast<int>(type) << " " << opacity;
    }
}

TEST_F(ConversionGrounds, TintsOfOpaqueSolidsAreAsLightAsTheirShareOfTheBoard) {
  const InkHandle plum = Opaque({29, 29, -9});
  const struct {
    InkHandle ink;
    // Half the light of the ink and half that of the board: 72 gives 0.437 and the plum of 29
    // gives 0.058, whose mean of about 0.25 is a lightness of 57.
    double half;  // its lightness
  } cases[] = {{Opaque({95, 0, -2}), 71}, {Opaque({72, 0, 1}, 0.9), 57}};
  for (const ColTransfType type : kAllKinds)
    for (const auto& [ink, half] : cases) {
      const auto strategy = New(type, plum);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
      EXPECT_NEAR(Proof(*strategy, {ink}, {128}).front()[0], half, 4) << static_cast<int>(type);
    }
}

TEST_F(ConversionGrounds, TintsOfOpaqueSolidsLookEvenOnAnyBoardWhenAskedFor) {
  const Inks inks{library_.Ink("process", "Black"), Opaque({48, 66, 40})};
  const InkHandle kraft = Opaque({75, 6, 20});
  const auto findChange = [&](const InkHandle& substrate) {
    const auto strategy = New(ColTransfType::Classic, substrate, kSevenInks);
    strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
    // Measured before the setting changes, on the same strategy, so the result is what linearizing
    // alone does to the lightness.
    const double before = Proof(*strategy, inks, {255, 64}).front()[0];
    strategy->SetLinearizeSpotColors(true);
    return Proof(*strategy, inks, {255, 64}).front()[0] - before;
  };
  const double onPaper = findChange(nullptr);
  // Without a visible change on paper the comparison with kraft would hold even if the setting did
  // nothing.
  EXPECT_GT(std::abs(onPaper), 1);
  EXPECT_NEAR(findChange(kraft), onPaper, 1);
}

// Also where an ink of the press is printed all over for the substrate.
TEST_F(ConversionGrounds, MatchedSolidsKeepTheirColourOnDarkSubstrates) {
  const InkHandle brick = library_.Ink("pms1000c", "Brick");
  for (const ColTransfType type : kAllKinds) {
    // A null substrate gives the colour of the matched solid on paper, which the four substrates
    // below are then held against.
    const auto print = [&](const InkHandle& substrate) {
      const auto strategy = New(type, substrate);
      strategy->SetInksOrSolidsMatch(TQor::ColTransfMatch::Solids);
      strategy->SetForPantone(1, "pms1000c");
      return Proof(*strategy, {brick}, {255}).front();
    };
    const Lab onPaper = print(nullptr);
    for (const Lab& substrate : {Lab{45, 10, 25}, Lab{20, 0, 0}, Lab{25, 20, -60}, Lab{30, -40, -20}})
      EXPECT_LT(Difference(print(Opaque(substrate)), onPaper), 2)
          << static_cast<int>(type) << " on " << substrate[0];
  }
}

TEST_F(ConversionGrounds, TracesOfSpotInksLeaveBlackOnSubstrates) {
  const InkHandle substrate = Opaque({53, -12, 36});
  const auto strategy = New(ColTransfType::Proof, substrate);
  const Inks inks{library_.Ink("process", "Black"), library_.Ink("pms1000c", "Petrol")};
  for (const auto tints :
       {TQor::UnprofiledInksTintBehavior::OfInk, TQor::UnprofiledInksTintBehavior::OfDestination}) {
    strategy->SetUnprofiledInksTintBehavior(tints);
    // Black stays at 246 while the petrol goes from 0 to 8 and 30. The first pixel, without
    // petrol, is the measure for the others.
    const auto printed = Proof(*strategy, inks, {246, 0, 246, 8, 246, 30});
    for (const Lab& colour : printed) EXPECT_LT(Difference(colour, printed.front()), 3);
  }
}

// Curves of the press come before its limits, on any ground.
TEST_F(ConversionGrounds, OpaqueInksThatPrintNowhereChangeNoBlack) {
  const InkHandle brick = library_.Ink("pms1000c", "Brick");
  Inks inks{brick};
  for (const char* name : {"Cyan", "Magenta", "Yellow", "Black"})
    inks.push_back(library_.Ink("process", name));
  Inks withWhite = inks;
  withWhite.push_back(Opaque({95, 0, 0}, 0.5));
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, library_.Ink("pms1000c", "Sand"));
    ASSERT_EQ(strategy->SetProcessGCRByName("GCR medium"), 0);
    ASSERT_EQ(strategy->SetTuningCurve({"process", "Magenta"}, "gain15"), 0);
    // Both pages hold the same two pixels, with a 0 for the white at the end of each in the first.
    // The bytes must be equal, though the white would hide half of what lies below it if it
    // printed.
    EXPECT_EQ(Convert(*strategy, withWhite, {0, 0, 82, 62, 200, 0, 255, 0, 0, 0, 240, 0}),
              Convert(*strategy, inks, {0, 0, 82, 62, 200, 255, 0, 0, 0, 240}))
        << static_cast<int>(type);
  }
}

// No others are converted as lying on it.
TEST_F(ConversionGrounds, FewPixelsOnAnInkPrintThereAsAlone) {
  const Inks inks{Opaque({40, 50, 20}), library_.Ink("ClassicColors", "Green"),
                  library_.Ink("process", "Cyan"), library_.Ink("process", "Black")};
  const Bytes some{255, 128, 0, 250, 100, 0, 255, 0}, other{0, 90, 30, 240};
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, library_.Ink("pms1000c", "Sand"));
    ASSERT_EQ(strategy->SetProcessGCRByName("GCR medium"), 0);
    Bytes page = some, expected = Convert(*strategy, inks, some);
    const Bytes ofOther = Convert(*strategy, inks, other);
    // Two pixels on the solid opaque ink stand before 18 without it. Both kinds are converted in
    // jobs of their own, and the joined page has to give just these results one after the other,
    // so the rare case must not spread to the common one or the reverse.
    for (int i = 0; i < 9; ++i) {
      std::ranges::copy(other, std::back_inserter(page));
      std::ranges::copy(ofOther, std::back_inserter(expected));
    }
    EXPECT_EQ(Convert(*strategy, inks, page), expected) << static_cast<int>(type);
  }
}

// The press prints the white itself, on the substrate that the other inks would have to show.
TEST_F(ConversionGrounds, NoSubstrateIsPrintedOnWhiteOfAnExtraChannel) {
  const InkHandle kraft = Opaque({45, 10, 25}), white = Opaque({95, 0, 0}),
                  cyan = library_.Ink("process", "Cyan");
  for (const ColTransfType type : kAllKinds) {
    const auto relative = library_.New(kCoated, kUncoated, type);
    relative->SetRenderingIntent(TQor::RenderingIntent::Relative);
    const auto strategy = New(type, kraft);
    strategy->AddExtraOutputInk(white->GetInkInfo());
    for (const std::uint8_t amount : {0, 255}) {
      Bytes wanted = Convert(*relative, {cyan}, {amount});
      // The plate of the extra ink comes last, solid in both cases. The other channels must be
      // within 1 of a Relative job without kraft, since no substrate has to be printed on the
      // white.
      wanted.push_back(255);
      EXPECT_THAT(Convert(*strategy, {white, cyan}, {255, amount}),
                  testing::Pointwise(testing::DoubleNear(1), wanted))
          << static_cast<int>(type);
    }
    // Without the white, index 2 of the bare pixel is above 200: there the kraft does get printed.
    EXPECT_GT(Convert(*strategy, {white, cyan}, {0, 0})[2], 200) << static_cast<int>(type);
  }
}

// The board itself shows solids that are matched on it.
TEST_F(ConversionGrounds, BrandColoursOnBoardLookOnWhiteOfAnExtraChannelAsBesideAnyPaper) {
  constexpr const char* kBoard = "Brown board";
  ASSERT_TRUE(TQor_ProcNewImportCGATS(
      library_.handle,
      std::make_shared<TCgats>(Measure(Press("cmyk", {.paper = 0.6, .brown = 0.7}), StandardChart())), false,
      kBoard, false));
  const InkHandle white = Opaque({94, 0, 1});
  using Match = TQor::ColTransfMatch;
  for (const ColTransfType type : kAllKinds)
    for (const Lab& brand : {Lab{50, 45, 25}, {60, 0, 0}}) {
      const InkHandle ink = Opaque(brand, 0);
      const auto print = [&](Match match, std::uint8_t plate, bool hasItem = false) {
        const auto strategy = New(type, nullptr, kBoard);
        strategy->SetRenderingIntent(TQor::RenderingIntent::Relative);
        strategy->SetInksOrSolidsMatch(match);
        strategy->AddExtraOutputInk(white->GetInkInfo());
        if (hasItem) strategy->AdvItemAdd(-1, {.ink = ink->GetInkInfo()}, TQor::ColTransfInkOption::Default);
        // Proof looks at the channels of the press and not at the plate of the white. So it shows
        // which press inks are printed, as if on the bare board, also when plate is 255.
        return Proof(*strategy, {white, ink}, {plate, 255}).front();
      };
      const Lab wanted = print(Match::Inks, 0);
      for (const Match match : {Match::Inks, Match::Solids})
        for (const bool hasItem : {false, true})
          EXPECT_LT(Difference(print(match, 255, hasItem), wanted), 4)
              << static_cast<int>(type) << ", match " << static_cast<int>(match) << ", " << brand[0]
              << hasItem;
      // On the bare board, matched solids come out more than 8 lighter than matched inks. So the
      // agreement in the loop above is due to the white and not to both ways printing alike.
      EXPECT_GT(print(Match::Solids, 0)[0], wanted[0] + 8) << static_cast<int>(type);
    }
}

TEST_F(ConversionGrounds, TintsOnAnInkLikePaperLookAsOnPaper) {
  const InkHandle brick = library_.Ink("pms1000c", "Brick"), green = library_.Ink("ClassicColors", "Green");
  for (const InkHandle& ink : {brick, green}) {
    const auto onPaper = Proof(*New(ColTransfType::Classic, nullptr), {ink}, {85, 170, 255});
    const auto onInk = Proof(*New(ColTransfType::Classic, nullptr), {Opaque({95, 0, -2}), ink},
                             {255, 85, 255, 170, 255, 255});
    for (std::size_t i = 0; i < onPaper.size(); ++i)
      EXPECT_LT(Difference(onInk[i], onPaper[i]), 2) << ink->GetName() << " " << i;
  }
}

}  // namespace
