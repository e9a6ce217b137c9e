/*
 * Sets up whole conversion strategies between presses and checks the colours and bytes that they
 * print. A typical test makes pixels with 0 for no ink and 255 for solid, gets a strategy from
 * New, runs it with Convert and lets LabOf and Compare tell how far the print is from the colours
 * wanted. Device values of the presses run the other way, from 1 for no ink to 0 for solid, so 255
 * - 255 * value leads from one to the other. Further tests hold which channel an ink goes to, what
 * a strategy keeps from job to job and which errors it reports.
 */
#include <algorithm>
#include <array>
#include <boost/filesystem/operations.hpp>
#include <cmath>
#include <functional>
#include <numbers>
#include <random>

#include "devicelink/black/tgcrblackgenerationveltrapreset.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/tproc_link_refinement.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tpit.h"
#include "platform/colour/labspace.h"
#include "platform/curves/pondi.h"
#include "platform/text/messages.h"
#include "strategy/job/strategy_jobs.h"
#include "support/photograph.h"
#include "tqor/measured.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using TQor::RenderingIntent;

class ConversionSetup : public StrategyJobs {};

struct Difference {
  double average, nearlyWorst;  // the second is that of the 99th percentile
};
// Both lists hold Lab colours as flat triples in the same order and need the same length, with at
// least one colour. The second result is the entry at 99 percent of the sorted distances: of
// 30,000 it is number 29,700 counted from 0, so the 299 after it don't matter. With up to 100
// colours it is the worst of all.
Difference Compare(const std::vector<double>& a, const std::vector<double>& b) {
  std::vector<double> differences;
  double sum = 0;
  for (std::size_t i = 0; i < a.size(); i += 3) {
    differences.push_back(std::hypot(a[i] - b[i], a[i + 1] - b[i + 1], a[i + 2] - b[i + 2]));
    sum += differences.back();
  }
  std::ranges::sort(differences);
  return {sum / differences.size(), differences[differences.size() * 99 / 100]};
}

// Gives one byte for each ink of the press, pixel after pixel. Device values turn round on the
// way: 1, no ink, becomes 0, and 0.25 becomes 255 - 63.75, rounded to 191.
Bytes PrintPhotograph(TProc& press) {
  const std::vector<double> photograph = Photograph(200, 150);
  std::vector<double> device(photograph.size() / 3 * press.GetNrInks());
  EXPECT_EQ(press.FromLab(photograph, device, {}, {.intent = RenderingIntent::Relative}), 0);
  Bytes pixels;
  for (const double value : device)
    pixels.push_back(static_cast<std::uint8_t>(std::lround(255 - 255 * value)));
  return pixels;
}

TEST_F(ConversionSetup, PhotographsKeepTheirColours) {
  const auto source = Process(kUncoated), destination = Process(kCoated);
  const Bytes pixels = PrintPhotograph(*source);
  for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute})
    for (const ColTransfType type : kAllKinds) {
      const Bytes printed = Convert(*New(type, intent), {.inks = ProcessInks()}, pixels);
      // The standard is what the source press shows for these pixels, not the photograph, whose
      // colours that press may already have moved.
      const auto [average, nearlyWorst] =
          Compare(LabOf(*source, pixels, intent), LabOf(*destination, printed, intent));
      EXPECT_LT(average, 1) << static_cast<int>(type);
      EXPECT_LT(nearlyWorst, 3) << static_cast<int>(type);
    }
}

// Some shadows are beyond these presses, so the exact conversion tells what they can print.

TEST_F(ConversionSetup, PhotographsPrintOnMeasuredPressesAsTheirColoursAlone) {
  const auto source = Process(kUncoated);
  const Bytes pixels = PrintPhotograph(*source);
  for (const char* const name : {"Sample press", "CMYKOGV_ClassicColors"})
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute})
      for (const ColTransfType type : kAllKinds) {
        const auto press = Process(name);
        const auto strategy = New(type, intent, kUncoated, name);
        const InkChoice& choice = strategy->GetSettings().process;
        std::vector<double> exact = LabOf(*source, pixels, intent);
        std::vector<double> device(exact.size() / 3 * press->GetNrInks());
        // Going to the press and back replaces each colour by one that this press can print, under
        // the same rules for black and for the gamut as the strategy has. What Compare finds after
        // that is the error of the job alone, so the limits are tighter than those against the
        // untouched colours.
        ASSERT_EQ(
            press->FromLab(
                exact, device, {},
                {.intent = intent, .cmykPolicy = choice.cmykPolicy, .gamutMapping = choice.gamutMapping}),
            0);
        ASSERT_EQ(press->ToLab(device, exact, {.intent = intent}), 0);
        const Bytes printed = Convert(*strategy, {.inks = ProcessInks()}, pixels);
        const auto [average, nearlyWorst] = Compare(exact, LabOf(*press, printed, intent));
        EXPECT_LT(average, 0.5) << name << ' ' << static_cast<int>(type);
        EXPECT_LT(nearlyWorst, 2) << name << ' ' << static_cast<int>(type);
      }
}

TEST_F(ConversionSetup, InksThatWereNeverMeasuredTogetherDontPrintTogether) {
  constexpr const char* kPress = "CMYKOGV_ClassicColors";
  const auto strategy = New(ColTransfType::Proof, RenderingIntent::Relative, kUncoated, kPress);
  strategy->SetCMYKPolicy(TQor::CmykPolicy::Off);
  const auto press = Process(kPress);
  for (int hue = 0; hue < 360; hue += 5) {
    const double angle = hue * std::numbers::pi / 180;
    // Walks round the colour circle in 72 steps at lightness 60 and chroma 50, and the press has
    // to accept the inks chosen for each.
    const auto device = strategy->LabToDstValues(std::array{60., 50 * std::cos(angle), 50 * std::sin(angle)});
    ASSERT_TRUE(device) << hue;
    EXPECT_TRUE(press->AcceptsChannelValues(*device)) << hue;
  }
  // A tenth of the fifth ink alone passes. The same tenth of the fifth and the sixth together is
  // refused, as the rule is about the pair and not the amount.
  EXPECT_TRUE(strategy->ValidateCustomValues(std::array{1., 1., 1., 1., 0.9, 1., 1.}));
  EXPECT_FALSE(strategy->ValidateCustomValues(std::array{1., 1., 1., 1., 0.9, 0.9, 1.}));
}

TEST_F(ConversionSetup, LightTintsPrintAsTheyDoOnAPressWithAWeakHighlight) {
  const auto press = Process("Sample press");
  const TQor::InkInfo cyan("process", "Cyan");
  // Four pixels: paper, a trace of cyan, a trace of magenta and half cyan. As a device value the
  // trace is 1 - 2 / 255 = 0.992 and lies above the cutoff of 0.97, while half cyan, at 0.498,
  // lies far below it.
  const Bytes tints{0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 128, 0, 0, 0};
  const auto convert = [&](double cutoff) {
    EXPECT_TRUE(TQor_ProcSetBump(press.get(), cyan, cutoff));
    return Convert(*New(ColTransfType::Classic, RenderingIntent::Relative, "Sample press"),
                   {.inks = ProcessInks()}, tints);
  };
  // The cutoff is set on the press and not on a strategy, so the second call also has to take back
  // the 0.97 of the first. Only byte 4, the cyan of the second pixel, may differ between the two.
  const Bytes lifted = convert(0.97), plain = convert(1);
  EXPECT_GT(lifted[4], plain[4] + 4);
  for (const int pixel : {0, 2, 3})
    for (int ink = 0; ink < 4; ++ink) EXPECT_EQ(lifted[4 * pixel + ink], plain[4 * pixel + ink]) << pixel;
}

// Proofs show them over the process inks, as one press prints them all.

TEST_F(ConversionSetup, SpotColoursKeepTheirColours) {
  const auto processes = library->Get()->GetProcFac();
  const auto destination = Process(kCoated);
  const Bytes tints{255, 204, 153, 102, 51, 0};
  std::vector<double> wanted, found;
  for (const InkHandle& ink : library->Get()->GetInkDatabase()->GetInks("pms1000c")) {
    // A press with this ink alone tells how its tints should look. Both lists grow by six colours
    // for each ink in the same order, which Compare relies on.
    const auto press = processes->MakeProc({.inks = {ink}});
    std::ranges::copy(LabOf(*press, tints, RenderingIntent::Relative), std::back_inserter(wanted));
    const Bytes printed = Convert(*New(ColTransfType::Classic), {.inks = {ink}}, tints);
    std::ranges::copy(LabOf(*destination, printed, RenderingIntent::Relative), std::back_inserter(found));
  }
  const auto [average, nearlyWorst] = Compare(wanted, found);
  EXPECT_LT(average, 0.5);
  EXPECT_LT(nearlyWorst, 1);
}

TEST_F(ConversionSetup, ProofsShowHowSpotInksPrintOverProcessInks) {
  std::mt19937 random(1);
  Bytes pixels(5 * 500);
  // The fourth of the five inks, black, stays 0, and the others reach 127, about half.
  for (std::size_t i = 0; i < pixels.size(); ++i) pixels[i] = i % 5 == 3 ? 0 : random() % 128;
  const auto spots = library->Get()->GetInkDatabase();
  for (const double opacity : {0, 1})
    for (const auto intent : {RenderingIntent::Relative, RenderingIntent::Absolute}) {
      // The press that sets the standard gets the ink with the opacity built in, while the job
      // below gets plain Sand and the opacity in its request.
      Inks inks = WithSpot("Sand");
      inks.back() = spots->NewChangedOpacity(*inks.back(), opacity);
      // Beside the paper of the press it looks as beside its own.
      if (intent == RenderingIntent::Relative) {
        std::array<double, 3> paper, light, lab;
        Process(kUncoated)->GetWhiteXYZ(nullptr, nullptr, paper);
        library->Get()->GetWhiteXYZ(nullptr, nullptr, light);
        const auto own = inks.back()->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light),
                   beside = inks.back()->GetLabValue(nullptr, nullptr, TInk::RelativeTo::paper);
        // Carries the colour that the ink has beside paper over to this press's paper as the light
        // shows it. What that differs from the ink's own colour becomes an offset at 100, the
        // solid, so the standard press prints Sand as it looks on the paper of the job.
        TLabSpace::LabToLab(paper, light, beside.value(), lab);
        for (std::size_t i = 0; i < lab.size(); ++i) lab[i] -= (*own)[i];
        inks.back() = spots->GetInk({.ink = {}, .labOffsets = {{100, lab}}}, inks.back());
      }
      const auto press = library->Get()->GetProcFac()->MakeUnifiedProc(
          {.inks = inks, .base = Process(kUncoated), .kInk = 3});
      const Bytes printed = Convert(*New(ColTransfType::Proof, intent),
                                    {.inks = WithSpot("Sand"), .opacities = {0, 0, 0, 0, opacity}}, pixels);
      const auto [average, nearlyWorst] =
          Compare(LabOf(*press, pixels, intent), LabOf(*Process(kCoated), printed, intent));
      EXPECT_LT(average, 1);
      EXPECT_LT(nearlyWorst, 3);
    }
}

// Through a link over the process with its spot inks, and by strategies, whatever is known of the ink.
TEST_F(ConversionSetup, SpotInksPrintTheSameTintsByLinksAndStrategies) {
  constexpr auto kIntent = RenderingIntent::Absolute;
  const auto spots = library->Get()->GetInkDatabase();
  const auto measured = library->Ink("ClassicColors", "Orange")->GetRealInk();
  std::array<double, 201> gain;
  // The curve has 201 points, one for each half percent. At i = 100, which is 50 percent, it gives
  // 100 * 1.4 / 2 = 70, and the ends stay at 0 and 100.
  for (std::size_t i = 0; i < gain.size(); ++i) gain[i] = i * (1 + 0.8 * (1 - i / 200.0)) / 2;
  // Only the first and the last of the measured tints go in, so those between have to come from
  // the curve.
  const TInk ofSolid(library->Get(), {.type = TInk::Type::LwInk},
                     TRealInk::Make({measured->GetTints().front(), measured->GetTints().back()}),
                     std::make_shared<TPit>(dgcif_new(gain)));
  constexpr std::array kRed{50.0, 60.0, 40.0};
  const std::pair<const char*, InkHandle> inks[] = {
      {"Lab", spots->NewColorInk("lab", kRed, 0)},
      {"opaque Lab", spots->NewColorInk("lab", kRed, 1)},
      {"spectrum", Spot("Brick")},
      {"measured solid with dot gain", ofSolid.WithDescription(ofSolid.GetDescription())}};
  const Bytes tints{0, 64, 128, 192, 255};
  for (const auto& [name, ink] : inks) {
    Inks all = ProcessInks();
    all.push_back(ink);
    Bytes pixels, printed(4 * tints.size());
    for (const std::uint8_t tint : tints) pixels.insert(pixels.end(), {0, 0, 0, 0, tint});
    // The source is the destination with one more ink, and the pixels carry that ink alone. So the
    // process inks printed by the link are purely its rendering of the spot ink.
    const auto source =
        library->Get()->GetProcFac()->MakeUnifiedProc({.inks = all, .base = Process(kCoated), .kInk = 3});
    const auto link = library->Get()->GetProcLinkFac()->MakeProcLink("dorvu", source, Process(kCoated),
                                                                     {.intent = kIntent});
    ASSERT_EQ(link->ConvertAligned(pixels.data(), 5, printed.data(), 4, static_cast<int>(tints.size())), 0);
    const auto wanted = LabOf(*Process(kCoated), printed, kIntent);
    for (const auto type : {ColTransfType::Classic, ColTransfType::Proof})
      for (const bool isImage : {true, false}) {
        // Each kind of strategy has to meet the link both with tables and without. As there are
        // five tints, the distance checked is that of the worst one.
        const Bytes found = Convert(
            *New(type, kIntent, kCoated),
            {.inks = all, .opacities = {0, 0, 0, 0, ink->GetOpacity()}, .makesTables = isImage}, pixels);
        EXPECT_LT(Compare(wanted, LabOf(*Process(kCoated), found, kIntent)).nearlyWorst, 2)
            << name << ", kind " << static_cast<int>(type) << (isImage ? ", image" : "");
      }
  }
}

TEST_F(ConversionSetup, ProcessInksOfTheSameProcessStayAsTheyAre) {
  std::mt19937 random(1);
  Bytes pixels(4 * 1000);
  std::ranges::generate(pixels, [&] { return static_cast<std::uint8_t>(random()); });
  // With the same press on both sides even random bytes must pass unchanged, without any rounding
  // by a way through Lab.
  for (const ColTransfType type : kAllKinds)
    EXPECT_EQ(
        Convert(*New(type, RenderingIntent::Relative, kCoated, kCoated), {.inks = ProcessInks()}, pixels),
        pixels);

  // Where black may not print, the others make its greys.
  const Bytes greys{0, 0, 0, 100, 0, 0, 0, 50, 0, 0, 0, 0};
  const Bytes printed = Convert(*New(ColTransfType::Classic, RenderingIntent::Relative, kCoated, kCoated),
                                {.inks = ProcessInks(), .inkMask = {true, true, true, false}}, greys);
  for (std::size_t i = 3; i < printed.size(); i += 4) EXPECT_EQ(printed[i], 0);
  const auto process = Process(kCoated);
  EXPECT_LT(Compare(LabOf(*process, greys, RenderingIntent::Relative),
                    LabOf(*process, printed, RenderingIntent::Relative))
                .nearlyWorst,
            2);
}

// Takes packed pixels and gives them, 0 for no ink, while the job has other bytes, its own planes, and strips
// of any height.
Bytes ConvertInStrips(TColTransf& strategy, ConversionRequest request, const Bytes& pixels, bool isPacked) {
  constexpr int kWidth = 97;
  const std::size_t inputs = request.inks.size(), count = pixels.size() / inputs;
  // A packed output needs the number of channels as its step, and that number is asked for once
  // InitOutputSpace knows the inks. So this comes before the request is completed for InitConvert.
  EXPECT_EQ(strategy.InitOutputSpace(request.inks), 0);
  const std::size_t channels = strategy.GetNumberOfOutputInks();
  const auto at = [&](std::size_t pixel, std::size_t plane, std::size_t planes) {
    // With 6 inks, ink 1 of pixel 2 is byte 13 when packed and byte count + 2 in planes.
    return isPacked ? pixel * planes + plane : plane * count + pixel;
  };
  Bytes in(pixels.size()), out(count * channels), printed(out.size());
  // XOR with 0 keeps a byte and with 255 turns it round, 200 into 55. So this function holds for
  // codes of 0 and 255 and for no others.
  for (std::size_t i = 0; i < pixels.size(); ++i)
    in[at(i / inputs, i % inputs, inputs)] = static_cast<std::uint8_t>(request.encoding.inNoInk ^ pixels[i]);
  request.inStep = isPacked ? inputs : 1;
  request.outStep = isPacked ? channels : 1;
  EXPECT_EQ(strategy.InitConvert(request), 0) << strategy.GetError().text;
  // The start moves on by the old height before the height changes. Heights run 1, 3, 7, 2, 5, 11,
  // 10 and so on, in rows of 97 pixels, and the last strip takes what remains.
  for (std::size_t first = 0, height = 1; first < count;
       first += height * kWidth, height = height * 2 % 13 + 1) {
    std::vector<const std::uint8_t*> inPlanes;
    std::vector<std::uint8_t*> outPlanes;
    for (std::size_t plane = 0; plane < inputs; ++plane) inPlanes.push_back(&in[at(first, plane, inputs)]);
    for (std::size_t plane = 0; plane < channels; ++plane)
      outPlanes.push_back(&out[at(first, plane, channels)]);
    const int samples = static_cast<int>(std::min(height * kWidth, count - first));
    EXPECT_EQ(strategy.Convert(inPlanes.data(), outPlanes.data(), samples, 0, 0), 0);
  }
  strategy.EndConvert(TColTransf::SpotLinks::keep);
  for (std::size_t i = 0; i < printed.size(); ++i)
    printed[i] =
        static_cast<std::uint8_t>(request.encoding.outNoInk ^ out[at(i / channels, i % channels, channels)]);
  return printed;
}

TEST_F(ConversionSetup, JobsAreTheSameForAnyBytesPlanesAndStrips) {
  ConversionRequest request{.inks = WithSpot("Brick"), .opacities = {0, 0, 0, 0, 0.7, 0.3}};
  request.inks.push_back(Spot("Moss"));
  std::mt19937 random(1);
  Bytes pixels(6000 * request.inks.size());
  for (std::uint8_t& byte : pixels) byte = random() % 3 ? 0 : static_cast<std::uint8_t>(random());
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof}) {
    const auto strategy = New(type);
    // Moss gets a channel of its own while Brick is left to be converted. Dot gain, a tuning curve
    // and a limit of coverage join in, and the result of none may depend on how the host stores
    // its bytes.
    strategy->AddExtraOutputInk({"pms1000c", "Moss"});
    strategy->SetDefaultDGC("gain15");
    strategy->SetTuningCurve({"process", "Cyan"}, "gain15");
    strategy->SetMaxCoverage(200);
    const Bytes wanted = Convert(*strategy, request, pixels);
    for (const int inNoInk : {0, 255})
      for (const int outNoInk : {0, 255})
        for (const bool isPacked : {false, true}) {
          request.encoding = {inNoInk, 255 - inNoInk, outNoInk, 255 - outNoInk};
          EXPECT_EQ(ConvertInStrips(*strategy, request, pixels, isPacked), wanted)
              << inNoInk << " " << outNoInk;
        }
    // The next kind makes its wanted bytes from the same request, so the codes of the last round
    // have to go.
    request.encoding = {};
  }
}

TEST_F(ConversionSetup, InksTakeTheRoadThatTheyAreSetTo) {
  using Option = TQor::ColTransfInkOption;
  // The function that it returns holds copies of the option and the values, as the list given to
  // it ends with the call.
  const auto choose = [](Option option, const std::vector<double>& device = {}) {
    return [=](TColTransf& strategy) {
      EXPECT_EQ(strategy.AdvItemAdd(-1, {.ink = {"pms1000c", "Brick"}, .values = device}, option), 0);
    };
  };
  const auto addChannel = [](TColTransf& strategy) { strategy.AddExtraOutputInk({"pms1000c", "Brick"}); };
  // Process inks pass as they are. Behind them comes Brick, and what it leaves of them is plain to see.
  const struct {
    const char* what;
    std::function<void(TColTransf&)> set;
    double opacity;
    // Device values of 0.2 and 0.4 are 204 and 153 as bytes, and a tint of 85, one third, gives 68
    // and 51. With opacity 1 the solid ink clears the 100 and the 20 below it. A value of -0.3
    // asks for 130 percent: its plate gets 255, and a fifth channel gets the 0.3 * 255 that is
    // left, rounded to 77.
    Bytes pixel, printed;
  } cases[] = {
      {"not printed", choose(Option::DoNotProof), 0, {100, 0, 0, 20, 255}, {100, 0, 0, 20}},
      {"kept", choose(Option::KeepInOutput), 0, {100, 0, 0, 20, 200}, {100, 0, 0, 20, 200}},
      {"custom values",
       choose(Option::CustomValues, {1, 0.2, 0.4, 1}),
       0,
       {100, 0, 0, 20, 255},
       {100, 204, 153, 20}},
      {"a tint of them", choose(Option::CustomValues, {1, 0.2, 0.4, 1}), 0, {0, 0, 0, 0, 85}, {0, 68, 51, 0}},
      {"opaque", choose(Option::CustomValues, {1, 0.2, 0.4, 1}), 1, {100, 0, 0, 20, 255}, {0, 204, 153, 0}},
      {"more than solid",
       choose(Option::CustomValues, {1, -0.3, 1, 1}),
       0,
       {0, 0, 0, 0, 255},
       {0, 255, 0, 0, 77}},
      {"extra channel", addChannel, 0, {100, 0, 0, 20, 200}, {100, 0, 0, 20, 200}},
      {"opaque extra channel", addChannel, 1, {100, 0, 0, 20, 255}, {0, 0, 0, 0, 255}}};
  for (const auto& [what, set, opacity, pixel, printed] : cases) {
    const auto strategy = New(ColTransfType::Classic, RenderingIntent::Relative, kCoated, kCoated);
    set(*strategy);
    EXPECT_EQ(Convert(*strategy, {.inks = WithSpot("Brick"), .opacities = {0, 0, 0, 0, opacity}}, pixel),
              printed)
        << what;
  }

  // The press prints with it already.
  const auto strategy = New(ColTransfType::Classic, RenderingIntent::Relative, kCoated, kSevenInks);
  const TQor::InkInfo orange("ClassicColors", "Orange");
  // Orange is the fifth ink of this press, so keeping it means its own channel, index 4, and not
  // an eighth one. That has to outlast both the removal of the extra ink and a mask that bars the
  // channel.
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = orange}, Option::KeepInOutput), 0);
  strategy->RemoveExtraOutputInk(orange);
  // It keeps its plate, which a mask leaves free of converted colours.
  for (const std::vector<bool>& mask : {std::vector<bool>(), {true, true, true, true, false, true, true}})
    EXPECT_EQ(Convert(*strategy, {.inks = {library->Ink("ClassicColors", "Orange")}, .inkMask = mask}, {200}),
              Bytes({0, 0, 0, 0, 200, 0, 0}));
}

// Brick lies somewhere among the process inks. What it hides of them is missing where it prints.

// Others may print above an opaque ink where the pixel itself does not, on a paper that links print unalike

// and that is refined with all inks.

TEST_F(ConversionSetup, PixelsPrintAloneAsAmongOthers) {
  const std::vector<int> corrections(4 * TProcLinkRefinement::kRegions, 20);
  const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections);
  ASSERT_EQ(library->Get()->GetProcLinkRefinementFactory()->Save(*refinement, "Darker"), 0);
  const Inks process = ProcessInks();
  // The second process ink is left out and spot inks stand between the others, so places in the
  // pixel and in the output differ: process[2] is byte 3 of the input and byte 2 of the output.
  const ConversionRequest request{.inks = {process[0], Spot("Moss"), Spot("Brick"), process[2], process[3]},
                                  .opacities = {0, 0, 1, 0, 0},
                                  .inStep = 5,
                                  .outStep = 4,
                                  .makesTables = false};
  std::mt19937 random(1);
  Bytes pixels(60 * request.inks.size());
  for (std::uint8_t& byte : pixels) byte = random() % 2 ? 0 : static_cast<std::uint8_t>(random());
  const struct {
    ColTransfType type;
    RenderingIntent intent;
    TQor::ColTransfMatch match;
  } cases[] = {{ColTransfType::Digital, RenderingIntent::Absolute, TQor::ColTransfMatch::Inks},
               {ColTransfType::Proof, RenderingIntent::Absolute, TQor::ColTransfMatch::Inks},
               {ColTransfType::Orlend, RenderingIntent::Relative, TQor::ColTransfMatch::Solids}};
  for (const auto& [type, intent, match] : cases)
    for (const char* const refinementName : {"", "Darker"}) {
      const auto strategy = New(type, intent);
      strategy->SetInksOrSolidsMatch(match);
      strategy->SetProcLinkRefinementFile(refinementName);
      strategy->SetProcLinkRefinementSpotColors(true);
      const Bytes together = Convert(*strategy, request, pixels);
      Bytes alone(together.size());
      // The strategy is made ready again for the same request and then gets the 60 pixels one by
      // one. Each has to come out exactly as in the run over all of them, so no shortcut may let
      // neighbours show.
      ASSERT_EQ(strategy->InitConvert(request), 0);
      for (std::size_t i = 0; i < alone.size() / 4; ++i)
        ASSERT_EQ(strategy->ConvertAligned(&pixels[5 * i], &alone[4 * i], 1), 0);
      EXPECT_EQ(FindMostChange(alone, together), 0) << static_cast<int>(type) << " " << refinementName;
    }
}

TEST_F(ConversionSetup, RepeatedJobsMakeNoTables) {
  const std::vector<int> corrections(4 * TProcLinkRefinement::kRegions, 20);
  const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections);
  ASSERT_EQ(library->Get()->GetProcLinkRefinementFactory()->Save(*refinement, "Darker"), 0);
  int tables = 0;
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type);
    // Progress is reported while tables are made, so its calls tell whether any were. The 0 after
    // the comma lets the work go on, where a 1 would cancel the job.
    ConversionRequest request{.inks = WithSpot("Brick"),
                              .opacities = {0, 0, 0, 0, 1},
                              .progress = [&](TProcLink*, int, int) { return ++tables, 0; }};
    const auto begin = [&](int noInk) {
      // With the cache on disk gone, only what the strategy itself still holds can spare it the
      // work. EndConvert is told to keep its links for that reason, and exchange sets the count
      // back to 0 for the next round.
      fs::remove_all(library->copy.root / "w/cmn/cache");  // which other kinds and programs share
      request.encoding = {noInk, 255 - noInk, noInk, 255 - noInk};
      EXPECT_EQ(strategy->InitConvert(request), 0);
      strategy->EndConvert(TColTransf::SpotLinks::keep);
      return std::exchange(tables, 0);
    };
    // Proofs make theirs where pixels lie.
    EXPECT_EQ(begin(0) > 0, type != ColTransfType::Proof);
    EXPECT_EQ(begin(0), 0);
    EXPECT_EQ(begin(255), 0) << "only the host's codes are others";
    strategy->SetProcLinkRefinementFile("Darker");
    strategy->SetProcLinkRefinementSpotColors(true);
    // The first job with the new refinement may make tables, so its count is dropped. The second
    // may not.
    begin(0);
    EXPECT_EQ(begin(0), 0) << "refined";
  }
}

TEST_F(ConversionSetup, ProofsPrintSolidsAsTheyAreSetTo) {
  const auto strategy = New(ColTransfType::Proof);
  auto build = strategy->GenerateColorimetricConversion(Spot("Moss"));
  ASSERT_TRUE(build);
  // A lower device value is more ink: 0.1 adds about 26 of 255 to the first ink. With a limit of 1
  // below, a print of the calculated values instead of these would fail.
  build->values[0] -= 0.1;
  ASSERT_EQ(strategy->AdvItemAdd(-1, {.ink = {"pms1000c", "Moss"}, .values = build->values},
                                 TQor::ColTransfInkOption::CustomValues),
            0);
  const Bytes printed = Convert(*strategy, {.inks = WithSpot("Moss")}, {0, 0, 0, 0, 255});
  for (std::size_t ink = 0; ink < printed.size(); ++ink)
    EXPECT_NEAR(printed[ink], 255 - 255 * build->values[ink], 1) << ink;
}

TEST_F(ConversionSetup, RefinementsCorrectWhatIsPrinted) {
  std::vector<int> corrections;
  // The list holds kRegions entries for the first ink, then as many for the next, each group
  // beginning with the paper. So the paper of ink 2 stands at 2 * kRegions.
  for (const int percent : {6, -4, 5, -3}) {
    corrections.push_back(0);  // the paper stays
    corrections.insert(corrections.end(), TProcLinkRefinement::kRegions - 1, percent);
  }
  const auto refinement = TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections);
  const auto stored = library->Get()->GetProcLinkRefinementFactory();
  ASSERT_EQ(stored->Save(*refinement, "Warmer"), 0);

  const Bytes processInks{0, 0, 0, 0, 0, 200, 60, 20, 0, 0, 60, 120, 220, 40, 0}, spotInk{0, 0, 0, 0, 255};
  for (const ColTransfType type : {ColTransfType::Classic, ColTransfType::Proof})
    for (const bool refinesSpots : {false, true})
      for (const Bytes& pixels : {processInks, spotInk}) {
        const auto strategy = New(type);
        // One strategy makes both prints, so the refinement has to take effect on one that has
        // already run a job without it.
        const Bytes plain = Convert(*strategy, {.inks = WithSpot("Brick")}, pixels);
        strategy->SetProcLinkRefinementFile("Warmer");
        strategy->SetProcLinkRefinementSpotColors(refinesSpots);
        const Bytes refined = Convert(*strategy, {.inks = WithSpot("Brick")}, pixels);
        // A link for both kinds of inks refines both.
        const bool isRefined = pixels == processInks || refinesSpots || type == ColTransfType::Proof;
        // The plain bytes, corrected here by Apply, tell what the refined ones should be, and
        // missed is their mean distance from that. The other sum is how far the correction moves
        // the plain bytes; above 3 it proves that there was something to see. Where nothing is
        // refined, wanted is the plain print, so that sum is 0 and missed tells whether the job
        // left the bytes alone.
        double missed = 0, corrected = 0;
        for (std::size_t i = 0; i < plain.size(); i += 4) {
          std::array<double, 4> wanted;
          std::transform(&plain[i], &plain[i] + 4, wanted.begin(), [](int byte) { return 1 - byte / 255.0; });
          if (isRefined) refinement->Apply(wanted);
          for (int ink = 0; ink < 4; ++ink) {
            const double byte = 255 - 255 * wanted[ink];
            missed += std::abs(refined[i + ink] - byte) / plain.size();
            corrected += std::abs(plain[i + ink] - byte) / plain.size();
          }
        }
        EXPECT_LT(missed, 1);
        EXPECT_EQ(corrected > 3, isRefined) << corrected;
      }
}

TEST_F(ConversionSetup, PrintsProcessInksAsItsNamedLinkDoes) {
  constexpr const char *kMeasured = "Sample press", *kSevenMeasured = "CMYKOGV_ClassicColors";
  std::vector<int> corrections;
  // The remainder is 0 for the first region of each ink, the paper, which stays as it is. All
  // other regions get -12.
  for (int i = 0; i < 4 * TProcLinkRefinement::kRegions; ++i)
    corrections.push_back(i % TProcLinkRefinement::kRegions ? -12 : 0);
  ASSERT_EQ(library->Get()->GetProcLinkRefinementFactory()->Save(
                *TProcLinkRefinement::Make(TQor::InkSet::CMYK, corrections), "Much lighter"),
            0);
  const TGcrBlackGenerationVeltraPreset preset(
      library->Get(), TGcrBlackGenerationVeltraPreset::Values{.totalInkCoverage = 240, .blackStart = 10});
  // The first five cases share their presses, and four of them change one setting against the
  // first. The last case swaps the presses and lets five of the seven inks print.
  const struct {
    const char *what, *source, *press;
    TQor::ProcLinkPar par;
  } cases[] = {
      {"nothing", kSevenMeasured, kMeasured, {}},
      {"light", kSevenMeasured, kMeasured, {.illuminant = library->Get()->GetIlluminant("A")}},
      {"black", kSevenMeasured, kMeasured, {.gcr = preset.MakeSet()}},
      {"refinement", kSevenMeasured, kMeasured, {.refinement = "Much lighter"}},
      {"most ink", kSevenMeasured, kMeasured, {.maxCoverage = 150}},
      {"free inks", kMeasured, kSevenMeasured, {.inkMask = {true, true, true, true, false, true, false}}},
  };
  const auto links = library->Get()->GetProcLinkFac();
  for (const auto& [what, source, press, par] : cases) {
    const auto link = links->MakeProcLink("dorvu", Process(source), Process(press), par);
    ASSERT_TRUE(link) << what;
    // The strategies below look the link up by this name, so it has to be set before they run.
    link->SetName(what);
    const Inks inks = Process(source)->GetInks();
    std::mt19937 random(1);
    Bytes pixels(40 * inks.size());
    for (std::uint8_t& byte : pixels) byte = random() % 2 ? 0 : static_cast<std::uint8_t>(random());
    const std::size_t printedInks = Process(press)->GetNrInks();
    std::vector<double> wanted(40 * printedInks);
    for (std::size_t i = 0; i < 40; ++i) {
      std::vector<double> device;
      for (std::size_t ink = 0; ink < inks.size(); ++ink)
        device.push_back(1 - pixels[i * inks.size() + ink] / 255.0);
      // Asking the link itself for each pixel, in device values and without rounding to bytes,
      // gives the standard for the jobs.
      ASSERT_EQ(link->CalculateSamples(device, std::span(wanted).subspan(i * printedInks, printedInks)), 0);
    }
    for (const ColTransfType type : kAllKinds) {
      // The strategy keeps the presses that New gives it by default. The named link decides what
      // is printed, down to the number of channels, which the check of the sizes shows for the
      // press with seven inks.
      const auto strategy = New(type);
      strategy->SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Named, "dorvu", what);
      const Bytes printed = Convert(*strategy, {.inks = inks, .makesTables = false}, pixels);
      ASSERT_EQ(printed.size(), wanted.size());
      double most = 0;
      for (std::size_t i = 0; i < printed.size(); ++i)
        most = std::max(most, std::abs(printed[i] - 255 * (1 - wanted[i])));
      EXPECT_LT(most, 6) << what << " " << static_cast<int>(type) << strategy->GetError().text;
    }
  }
}

// A set limits black in rich colours, but black with traces of other inks looks like the text that it is in.

TEST_F(ConversionSetup, ProofsPrintBlackTheSameForJobsThatLackProcessInks) {
  const auto strategy = New(ColTransfType::Proof, RenderingIntent::Relative, kUncoated, "Sample press");
  // This copy is taken before Moss joins the full set, so pop_back removes black. Its pixels then
  // have Moss in the fourth place, where the full set has black.
  Inks all = ProcessInks(), withoutBlack = all;
  all.push_back(Spot("Moss"));
  withoutBlack.pop_back();
  withoutBlack.push_back(all.back());
  const Bytes spot = Convert(*strategy, {.inks = all}, {0, 0, 0, 0, 255});
  EXPECT_EQ(Convert(*strategy, {.inks = {all.back()}}, {255}), spot);
  EXPECT_EQ(Convert(*strategy, {.inks = withoutBlack}, {200, 200, 200, 0}),
            Convert(*strategy, {.inks = all}, {200, 200, 200, 0, 0}));
}

// Also where the model of overprints tells what each ink does on the ones before it.

TEST_F(ConversionSetup, AbsoluteColoursComeWithThePaperOfTheSource) {
  const auto source = Process(kUncoated), destination = Process(kCoated);
  const auto paper = LabOf(*source, {0, 0, 0, 0}, RenderingIntent::Absolute);
  for (const ColTransfType type : kAllKinds) {
    const auto strategy = New(type, RenderingIntent::Absolute);
    // Also where the job has no process inks.
    for (const Inks& inks : {ProcessInks(), Inks{Spot("Brick")}}) {
      // The bytes are all 0, a pixel without ink, so what prints is there for the colour of the
      // source's paper alone.
      const Bytes printed = Convert(*strategy, {.inks = inks}, Bytes(inks.size()));
      EXPECT_LT(Compare(LabOf(*destination, printed, RenderingIntent::Absolute), paper).average, 1);
    }
    // From here on the colour of an ink replaces that of the source's paper, so the same blank
    // pixel has to look like Sand.
    ASSERT_EQ(strategy->SetOverruleSubstrateColor("pms1000c", "Sand"), 0);
    const Bytes printed = Convert(*strategy, {.inks = ProcessInks()}, Bytes(4));
    const auto sand = Spot("Sand")->GetLabValue(nullptr, nullptr, TInk::RelativeTo::light);
    EXPECT_LT(Compare(LabOf(*destination, printed, RenderingIntent::Absolute), {sand->begin(), sand->end()})
                  .average,
              1);
  }
}

TEST_F(ConversionSetup, TellsWhyAJobCannotBeMadeReady) {
  const Inks spot{Spot("Brick")}, process = ProcessInks();
  // A progress function that returns 1 cancels the job, and InitConvert then fails with a text of
  // its own.
  const auto stop = [](TProcLink*, int, int) { return 1; };
  // The exception starts in the host's callback, in the middle of making a link. It has to come
  // back as -1 with an error text and must not leave InitConvert.
  const auto noMemory = [](TProcLink*, int, int) -> int { throw std::bad_alloc(); };
  const auto otherLight = [](TColTransf& strategy) { strategy.SetIlluminantName("CIE Illuminant A"); };
  const auto overLink = [](TColTransf& strategy) {
    strategy.SetDeviceLinkPolicy(TQor::ColTransfDeviceLinkPolicy::Named, "dorvu", "lost");
  };
  const auto nothing = [](TColTransf&) {};
  const std::string light =
      "The colours of ISOCoated_v2_eci.icc are known under CIE Illuminant D50 alone, not under CIE "
      "Illuminant A";
  const struct {
    const char *source, *destination;
    std::function<void(TColTransf&)> set;
    ConversionRequest request;
    std::string text;
  } cases[] = {
      {kCoated,
       kUncoated,
       nothing,
       {.inks = {process[0], nullptr}},
       "InitConvert : Could not load ink nr 1 in strategy Job : The first has number 0, and this one is "
       "empty, as if it was not found"},
      {"Lost.icc",
       kCoated,
       nothing,
       {.inks = process},
       "LoadSrcProc : Unable to load strategy source profile Lost.icc"},
      {kCoated,
       "Lost.icc",
       nothing,
       {.inks = process},
       "LoadDstProc : Unable to load strategy destination profile Lost.icc"},
      {kCoated, kUncoated, overLink, {.inks = process}, "LoadCMYKProcLink : Unable to load device link lost"},
      {kCoated,
       kUncoated,
       otherLight,
       {.inks = process},
       "LoadCMYKProcLink : Error creating CMYK device link. " + light},
      {kCoated,
       kUncoated,
       nothing,
       {.inks = process, .progress = stop},
       "InitConvert : The preparation of the job was canceled."},
      {kCoated,
       kUncoated,
       nothing,
       {.inks = process, .progress = noMemory},
       "LoadCMYKProcLink : The application went out of memory while calculating the Device Link for process "
       "inks.\nIf the problem persists, try creating a CMYK profile instead."},
      {kCoated,
       kCoated,
       otherLight,
       {.inks = spot},
       "InitConvert : Error creating device linkfor spot color conversion. " + light},
      {kCoated,
       kUncoated,
       nothing,
       {.inks = spot, .progress = stop},
       "InitConvert : The preparation of the job was canceled."},
      {"srgb.icc",
       kCoated,
       nothing,
       {.inks = {nullptr, nullptr, nullptr}},
       "InitConvert : Could not load ink nr 0 in strategy Job : srgb.icc has no inks. Pictures in its "
       "colours go "
       "through a device link, which TQor_ProcLinkNew makes"},
  };
  for (const auto& [source, destination, set, request, text] : cases) {
    const auto strategy = New(ColTransfType::Classic);
    strategy->SetName("Job");
    strategy->SetSrcDstProfiles(source, destination, {}, {}, {});
    set(*strategy);
    // Texts are compared to the letter, with the method that noticed the problem in front. After
    // the failure a conversion has to refuse, too, and leave the sample as it was, although it is
    // input and output at once.
    EXPECT_EQ(strategy->InitConvert(request), -1) << text;
    EXPECT_EQ(strategy->GetError().text, std::string("TColTransf::") + text);
    Bytes sample(8, 7);
    EXPECT_EQ(strategy->ConvertAligned(sample.data(), sample.data(), 1), -1);
    EXPECT_EQ(sample, Bytes(8, 7));
  }
}

TEST_F(ConversionSetup, AHostThatStopsAJobHearsOfNoError) {
  for (const Inks& inks : {ProcessInks(), Inks{Spot("Brick")}}) {
    // Empties the list, so that messages from before this job don't count.
    TakeMessages();
    EXPECT_EQ(New(ColTransfType::Classic)
                  ->InitConvert({.inks = inks, .progress = [](TProcLink*, int, int) { return 1; }}),
              -1);
    const auto messages = TakeMessages();
    // The loop below would also pass without any message, so one has to be there.
    ASSERT_FALSE(messages.empty());
    for (const auto& message : messages)
      EXPECT_EQ(message.text, "TColTransf::InitConvert : The preparation of the job was canceled.");
  }
}

}  // namespace
