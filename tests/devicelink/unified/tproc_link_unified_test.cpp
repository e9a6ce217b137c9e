/*
 * Tests of links that turn pixels of process and spot inks into the inks of a press by way of
 * tables. Most comparisons convert an image through the link and hold it against a reference: the
 * link's own pipeline asked colour by colour, the same pixels converted in another way, or bytes
 * worked out by hand. Bytes count ink, 0 for none and 255 for a solid, while device values run the
 * other way, from 1 for none to 0 for a solid, so the code keeps converting with 1 - byte / 255.
 * Random pixels come from fixed seeds, which makes each run repeatable and lets two conversions
 * see equal input. The last group saves a link, opens the library anew and expects the stored link
 * to print the same bytes.
 */
#include "devicelink/unified/tproc_link_unified.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <random>

#include "devicelink/black/tproc_link_gcr_par.h"
#include "devicelink/tproc_link_fac.h"
#include "devicelink/unified/unified_tables.h"
#include "ink/database/tinkdatabase.h"
#include "library/tlibrary.h"
#include "platform/parallel/parallel_for.h"
#include "process/tproc_iccdev.h"
#include "process/tprocfac.h"
#include "support/photograph.h"
#include "support/profiles.h"
#include "support/sample_library.h"
#include "tqor/messages.h"
#include "tqor/process.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<std::uint8_t>;

// Also the distance in bytes from one pixel to the next in the images made here, even where a
// source has fewer inks and reads only the first bytes of each pixel.
constexpr int kInks = 6;

// Cyan, magenta, yellow, black and two spot inks.
std::vector<InkHandle> GetSixInks(const TLibrary& library) {
  // The order of the list below is the order of bytes in a pixel: black is at index 3, which
  // callers pass as kInk, and the spot inks are at 4 and 5.
  const auto ink = [&](const char* book, const char* name) {
    return library.GetInkDatabase()->NewInkByName(book, name);
  };
  return {ink("process", "Cyan"),  ink("process", "Magenta"),      ink("process", "Yellow"),
          ink("process", "Black"), ink("ClassicColors", "Orange"), ink("ClassicColors", "Green")};
}

struct UnifiedLinks : testing::Test {
  // A request given by a caller replaces the default as a whole, so it has to set unified again
  // itself. The result of Make is dereferenced unchecked, so only requests that Make accepts may
  // come here.
  TProcLinkPar MakePar(const TQor::ProcLinkPar& request = {.unified = true},
                       std::shared_ptr<TProc> destination = {}) const {
    if (!destination) destination = processes->MakeProc("Uncoated press.icc");
    return *TProcLinkPar::Make("dorvu", source, destination, request);
  }

  // Members are initialised in the order of their declaration, and each of these four needs the
  // ones before it, so they can't be reordered.
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(SampleLibrary().string());
  const std::shared_ptr<TLibrary> library = handle->Get();
  const std::shared_ptr<TProcFac> processes = library->GetProcFac();
  const std::shared_ptr<TProc> source = processes->MakeUnifiedProc(
      {.inks = GetSixInks(*library), .base = processes->MakeProc("ISOCoated_v2_eci.icc"), .kInk = 3});
};

// Of pages that black alone prints, with even steps of light.
std::string MakeGreyProfile() {
  // A gamma of 1 is a straight line. The curve is freed when this pointer goes, after the profile
  // has been turned into bytes.
  const std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)> even(cmsBuildGamma(nullptr, 1),
                                                                        cmsFreeToneCurve);
  return BytesOf(Profile(cmsCreateGrayProfile(cmsD50_xyY(), even.get())));
}

// Pixels with up to four inks, side by side.
Bytes MakePixels(std::size_t count) {
  // The seed is fixed, so a shorter result is the beginning of a longer one, and two calls with
  // the same count give the same pixels.
  std::mt19937 random(1);
  Bytes pixels(count * kInks);
  // Four draws choose an ink each and may choose the same one again, in which case the later value
  // replaces the earlier. A pixel thus has four inks at most, often fewer, and the rest stay 0.
  for (std::size_t i = 0; i < count; ++i)
    for (int k = 0; k < 4; ++k) pixels[i * kInks + random() % kInks] = random();
  return pixels;
}

// Of colours by CIE 1976, and of the inks that print them as parts of a solid.
struct Differences {
  // The first three are distances in Lab: the mean, the value that about one pixel in a hundred
  // exceeds, and the largest. The last is the mean absolute difference of device values, where
  // 0.01 is one hundredth of a solid.
  double ofColours = 0, ofOneInAHundred = 0, worst = 0, ofInks = 0;
};

// Converts the pixels once as an image and once colour by colour through the pipeline, then
// compares both in the Lab of the press and in its inks. At least one pixel is needed, since the
// percentile and the worst are read from a list with one entry a pixel.
Differences CompareWithSingleColours(TProcLinkUnified& link, const Bytes& pixels = MakePixels(500)) {
  // The number of pixels follows from the inks of the link's source, so the bytes must be packed
  // without gaps: 3000 bytes of six inks are 500 pixels.
  const std::size_t ofSource = link.GetProcLinkPar().source->GetNrInks(), count = pixels.size() / ofSource;
  TProc& press = *link.GetProcLinkPar().destination;
  const std::size_t inks = press.GetNrInks();
  Bytes printed(inks * count);
  EXPECT_EQ(link.ConvertAligned(pixels.data(), static_cast<int>(ofSource), printed.data(),
                                static_cast<int>(inks), count),
            0);

  // The reference: this function calculates one colour at a time and writes its inks into that
  // pixel's slice of single.
  const auto sample = link.GetPipeline()->MakeSample();
  std::vector<double> colour(ofSource), image, single(inks * count);
  // From bytes to device values: 0 becomes 1, no ink, and 255 becomes 0, a solid. The printed
  // bytes are rounded and the reference isn't, so small differences remain even where both agree.
  for (const int byte : printed) image.push_back(1 - byte / 255.0);
  for (std::size_t i = 0; i < count; ++i) {
    for (std::size_t ink = 0; ink < ofSource; ++ink) colour[ink] = 1 - pixels[i * ofSource + ink] / 255.0;
    EXPECT_EQ(sample(colour, std::span(single).subspan(inks * i, inks), nullptr), 0);
  }
  Differences found;
  for (std::size_t i = 0; i < image.size(); ++i)
    found.ofInks += std::abs(image[i] - single[i]) / static_cast<double>(image.size());

  // Both sets of inks go through the same press profile, so a difference in Lab comes from the
  // inks alone.
  std::vector<double> labs(3 * count), singleLabs(3 * count), differences;
  EXPECT_EQ(press.ToLab(image, labs, {}), 0);
  EXPECT_EQ(press.ToLab(single, singleLabs, {}), 0);
  // The distance of CIE 1976 is the straight line between two Lab colours: (50, 0, 0) and (50, 3,
  // 4) are 5 apart.
  for (std::size_t i = 0; i < labs.size(); i += 3)
    differences.push_back(std::hypot(labs[i] - singleLabs[i], labs[i + 1] - singleLabs[i + 1],
                                     labs[i + 2] - singleLabs[i + 2]));
  // The percentile and the worst are read by position, so the sort has to come first.
  std::ranges::sort(differences);
  found.ofColours = std::accumulate(differences.begin(), differences.end(), 0.0) / count;
  // With 500 pixels this is index 495 of the sorted list, which leaves four larger values.
  found.ofOneInAHundred = differences[count * 99 / 100];
  found.worst = differences.back();
  return found;
}

// Each case makes tables of its own, so that all cores share them.
constexpr std::size_t kKindsOfLinks = 19;
// The parameter is an index into the list of cases inside the test, not a case itself, because the
// cases need the library that the fixture opens.
struct KindsOfUnifiedLinks : UnifiedLinks, testing::WithParamInterface<std::size_t> {};

TEST_P(KindsOfUnifiedLinks, PrintInImagesWhatTheyPrintInSingleColours) {
  using TQor::BlackGeneration;
  const auto inks = GetSixInks(*library);
  const auto ofLab = [&](std::vector<double> lab, double opacity) {
    return library->GetInkDatabase()->NewColorInk("lab", std::move(lab), opacity);
  };
  const auto coated = processes->MakeProc("ISOCoated_v2_eci.icc"),
             measured = processes->MakeProc("Sample press"),
             uncoated = processes->MakeProc("Uncoated press.icc"),
             seven = processes->MakeProc("CMYKOGV_ClassicColors");
  // The white takes the place of orange at index 4, so that black stays at 3, as kInk says below.
  auto withWhite = inks;
  withWhite[4] = ofLab({95, 0, 0}, 1);
  const auto onBlack = processes->MakeUnifiedProc(
      {.inks = withWhite, .base = TQor_ProcCopyWithBackground(coated, ofLab({20, 0, 0}, 1)), .kInk = 3});
  // Violet replaces black at index 3, and no kInk is given, so this source has no ink marked as
  // black.
  auto withViolet = inks;
  withViolet[3] = library->GetInkDatabase()->NewInkByName("ClassicColors", "Violet");
  const auto withoutBlack = processes->MakeProc(TProcFac::Inks{.inks = withViolet});
  // The second argument is the position of black among the printed inks, or -1 when none of them
  // is black.
  const auto press = [&](std::vector<InkHandle> printed, int black) {
    return processes->MakeProc(TProcFac::Inks{.inks = std::move(printed), .kInk = black});
  };
  const TProcLinkGCRParClassic::Values littleBlack{
      .strength = 1, .start = 0.7, .maxK = 0.6, .keep = {0.3, 0.3, 0.3, 0.3}, .breaks = {0.1, 0.1, 0.1, 0.1}};
  // Both sets share the same values and differ in the smoothBlack flag, so that each way of making
  // black is compared with its own single colours.
  const auto set = std::make_shared<TProcLinkGCRParClassic>("Little", littleBlack, GCRFlags{}),
             smoothSet =
                 std::make_shared<TProcLinkGCRParClassic>("", littleBlack, GCRFlags{.smoothBlack = true});
  const auto smooth = TProcLinkGCRPar::NewDefault({.smoothBlack = true});
  const auto absolute = TQor::RenderingIntent::Absolute;
  // One entry for each ink of the destination; false keeps that ink from printing. Here it is the
  // fourth, black on a press in the usual order.
  const std::vector<bool> noBlack{true, true, true, false};
  // A request left out stays at its defaults. The case "set" lists the press inks backwards, with
  // black at index 0, so code that takes black to be the last of four would show there.
  const struct {
    const char* name;
    std::shared_ptr<TProc> source, destination;
    TQor::ProcLinkPar request{};
  } cases[] = {
      {"relative", source, uncoated},
      {"absolute", source, uncoated, {.intent = absolute}},
      {"white on black", onBlack, uncoated, {.intent = absolute}},
      {"inks", source, uncoated, {.unifiedMode = TQor::UnifiedMode::DeviceValues}},
      {"black point", source, uncoated, {.blackPointCompensation = true}},
      {"set", source, press({inks[3], inks[2], inks[1], inks[0]}, 0), {.gcr = set}},
      {"smooth set", source, uncoated, {.gcr = smoothSet}},
      {"smooth black", source, uncoated, {.gcr = smooth}},
      {"same black", source, measured, {.blackMap = BlackGeneration::SameAmount}},
      {"black by itself", source, uncoated, {.blackMap = BlackGeneration::Black}},
      {"black alone", source, uncoated, {.blackMap = BlackGeneration::SamePure}},
      {"without black", source, uncoated, {.inkMask = noBlack}},
      {"without black on either side", withoutBlack, uncoated, {.inkMask = noBlack}},
      {"one ink", source, press({inks[3]}, 0)},
      {"two inks", source, press({inks[0], inks[3]}, 1)},
      {"three inks",
       source,
       press({inks[0], inks[1], inks[2]}, -1),
       {.gamutMapping = TQor::GamutMapping::AlongHue}},
      {"seven inks", source, seven},
      {"four of seven inks",
       source,
       seven,
       {.blackMap = BlackGeneration::Maximum, .inkMask = {true, true, false, true, true, false, false}}},
      {"without yellow",
       source,
       measured,
       {.blackMap = BlackGeneration::Maximum, .inkMask = {true, true, false, true}}},
  };
  // The suite is instantiated with indices up to this count. Without the check, a case added to
  // the list would silently never run, and one removed would be read past the end.
  static_assert(std::size(cases) == kKindsOfLinks);
  // A copy, since the list is const and the request still has to be marked as unified for
  // whichever case was chosen.
  auto [name, from, to, request] = cases[GetParam()];
  SCOPED_TRACE(name);
  request.unified = true;
  const auto par = TProcLinkPar::Make("dorvu", from, to, request);
  ASSERT_TRUE(par);
  // The limits bound the mean and one pixel in a hundred, but not the worst, so a few pixels may
  // be further off. The limit of 0.005 for inks is a little more than one step of a byte, 1 / 255.
  const Differences found = CompareWithSingleColours(*std::make_shared<TProcLinkUnified>(*par));
  EXPECT_LT(found.ofColours, 0.3);
  EXPECT_LT(found.ofOneInAHundred, 2);
  EXPECT_LT(found.ofInks, 0.005);
}
// Range leaves out its end, so the indices are 0 to 18.
INSTANTIATE_TEST_SUITE_P(Of, KindsOfUnifiedLinks, testing::Range<std::size_t>(0, kKindsOfLinks));

// Three images with different demands: noise in which all six inks print at once, smooth ramps of
// one spot ink, and a separated photograph with spot inks laid over it. Here even the worst pixel
// has a limit.
TEST_F(UnifiedLinks, PrintImagesOfProcessAndSpotInksExactly) {
  constexpr int kWidth = 90, kHeight = 60;
  constexpr std::size_t kCount = kWidth * kHeight;
  std::mt19937 random(1);
  Bytes noise(kCount * kInks), ramps(noise.size()), photograph(noise.size());
  for (auto& byte : noise) byte = random();
  for (std::size_t i = 0; i < kCount; ++i) {
    // Each row goes from no spot ink to its solid, over another colour of two process inks.
    if (i % kWidth == 0) std::fill_n(&ramps[i * kInks], 2, random());
    // Each pixel takes its cyan and magenta from the first pixel of its row. The fill above ran
    // when the row began, so those bytes are already there.
    std::copy_n(&ramps[i / kWidth * kWidth * kInks], 2, &ramps[i * kInks]);
    // Even rows ramp the first spot ink and odd rows the second. Division by kWidth - 1 lets the
    // last column reach the solid: column 0 gives 0, column 44 gives 126 and column 89 gives 255.
    ramps[i * kInks + 4 + i / kWidth % 2] = static_cast<std::uint8_t>(255 * (i % kWidth) / (kWidth - 1));
  }
  // An ordinary link from Lab to a four-ink process, which gives the photograph realistic amounts
  // of process inks.
  const auto separation = library->GetProcLinkFac()->MakeProcLink(
      "dorvu", processes->MakeProc("lab"), processes->MakeProc("ISOCoated_v2_eci.icc"), {});
  const auto colours = Photograph(kWidth, kHeight);
  Bytes labs(colours.size());
  // The separation takes bytes, so each colour is first encoded with 0 and 255 as the ends of the
  // range.
  for (std::size_t i = 0; i < labs.size(); i += 3)
    separation->GetProcLinkPar().source->DeviceToBytes(std::span(colours).subspan(i, 3), 0, 255,
                                                       std::span(labs).subspan(i, 3));
  // The output step is six although only four inks are written, so the last two bytes of each
  // pixel stay free for the spot inks below.
  ASSERT_EQ(separation->ConvertAligned(labs.data(), 3, photograph.data(), kInks, kCount), 0);
  for (std::size_t i = 0; i < kCount; ++i) {
    // The first spot ink covers the left third and grows from top to bottom. The second covers the
    // top third and grows from left to right, so both print together in the top left corner.
    photograph[i * kInks + 4] = i % kWidth < kWidth / 3 ? static_cast<std::uint8_t>(255 * i / kCount) : 0;
    photograph[i * kInks + 5] = i < kCount / 3 ? static_cast<std::uint8_t>(255 * (i % kWidth) / kWidth) : 0;
  }

  const auto link = std::make_shared<TProcLinkUnified>(MakePar());
  const struct {
    const char* name;
    const Bytes& pixels;
    double average, worst;
  } cases[] = {{"noise", noise, 0.17, 2}, {"ramps", ramps, 0.19, 2}, {"photograph", photograph, 0.22, 2.5}};
  for (const auto& [name, pixels, average, worst] : cases) {
    SCOPED_TRACE(name);
    const Differences found = CompareWithSingleColours(*link, pixels);
    EXPECT_LT(found.ofColours, average);
    EXPECT_LT(found.worst, worst);
  }
}

// On a press without black, where the other inks take over within a few steps of it.
TEST_F(UnifiedLinks, PrintBlackWithTracesOfInksAsSingleColours) {
  // Limits the worst pixel rather than the mean, as a single step that is off would show in a
  // smooth gradient of black.
  constexpr double kVisible = 0.7;
  // The mask takes away the fourth ink of the press while the request asks for pure black to stay
  // pure, so black has to be made of the other three.
  const auto link = std::make_shared<TProcLinkUnified>(MakePar(
      {.blackMap = TQor::BlackGeneration::SamePure, .inkMask = {true, true, true, false}, .unified = true},
      processes->MakeProc("Sample press")));
  // Black runs from 128 to the solid over traces of 1 in cyan and 3 in the second spot ink, nearly
  // but not quite black alone.
  Bytes pixels;
  for (int black = 128; black < 256; ++black)
    for (const int ink : {1, 0, 0, black, 0, 3}) pixels.push_back(static_cast<std::uint8_t>(ink));
  EXPECT_LT(CompareWithSingleColours(*link, pixels).worst, kVisible);

  // A wider limit for black over a nearly solid spot ink. Black takes 37 values from 3 to 255, so
  // the solid is included, and the spot ink five from 236 to 252.
  constexpr double kHardlyVisible = 1.5;
  Bytes overSpotInk;
  for (int black = 3; black < 256; black += 7)
    for (int spot = 236; spot < 256; spot += 4)
      for (const int ink : {0, 0, 0, black, 0, spot}) overSpotInk.push_back(static_cast<std::uint8_t>(ink));
  EXPECT_LT(CompareWithSingleColours(*link, overSpotInk).worst, kHardlyVisible);
}

TEST_F(UnifiedLinks, PrintTheShadowsOfGreyPagesAsSingleColours) {
  TProcLinkPar par = MakePar({.unified = true}, processes->MakeProc("CMYKOGV_ClassicColors"));
  // Replaces the six-ink source by a grey one of a single channel, so the comparison below reads
  // one byte a pixel.
  par.source = std::make_shared<TProcICCDev>(library, MakeGreyProfile());
  // Every byte value once, from paper to solid black, so no shadow step is left out.
  Bytes greys(256);
  std::iota(greys.begin(), greys.end(), 0);
  EXPECT_LT(CompareWithSingleColours(*std::make_shared<TProcLinkUnified>(par), greys).worst, 1.5);
}

// Greens that cyan and yellow print, or green in their place: what lies between these in a table can be dull.
// Some lie where cyan with yellow gives way to a green ink, and no mixture of all three prints them.
TEST_F(UnifiedLinks, PrintVividGreensAsSingleColours) {
  // Single greens may be far off near the change from one set of inks to the other, so the worst
  // has a wide limit and the narrow one is on the mean.
  constexpr double kMostOff = 12;
  const auto inks = GetSixInks(*library);
  const auto ofLab = [&](std::vector<double> lab) {
    return library->GetInkDatabase()->NewColorInk("lab", std::move(lab), 0);
  };
  // Cut down to the four process inks, then the green is added as a fifth. Black keeps index 3.
  auto printed = inks;
  printed.resize(4);
  printed.push_back(ofLab({58, -70, 25}));
  TProcLinkPar par = MakePar({.blackMap = TQor::BlackGeneration::SameAmount, .unified = true},
                             processes->MakeProc(TProcFac::Inks{.inks = printed, .kInk = 3}));
  // Only cyan, yellow, black and a nearly white ink, so the pixels below have four bytes in this
  // order and black is at index 2.
  par.source = processes->MakeUnifiedProc({.inks = {inks[0], inks[2], inks[3], ofLab({99, 0, 0})},
                                           .base = processes->MakeProc("ISOCoated_v2_eci.icc"),
                                           .kInk = 2});
  const auto link = std::make_shared<TProcLinkUnified>(par);
  // Pixels without spot ink have a table of their own, so the greens are tried both without and
  // with a trace. The spot ink is nearly white, so the trace hardly changes the colour.
  for (const std::uint8_t traceOfSpot : {0, 3}) {
    Bytes greens;
    // Eleven steps of cyan up to the solid and 52 of yellow from 100 to 253 make 572 greens.
    for (int cyan = 215; cyan < 256; cyan += 4)
      for (int yellow = 100; yellow < 256; yellow += 3)
        greens.insert(greens.end(),
                      {static_cast<std::uint8_t>(cyan), static_cast<std::uint8_t>(yellow), 0, traceOfSpot});
    const Differences found = CompareWithSingleColours(*link, greens);
    // The braces turn the byte into an int, since a stream would write it as a character.
    EXPECT_LT(found.worst, kMostOff) << int{traceOfSpot};
    EXPECT_LT(found.ofColours, 0.5) << int{traceOfSpot};
  }
}

// Black point compensation depends on how dark the source can get. If that were taken from the
// inks of the job, the same green would print differently once black or cyan is left out.
TEST_F(UnifiedLinks, PrintAnInkTheSameWhateverElseAJobHas) {
  const auto six = GetSixInks(*library);
  // Prints the solid of the last ink in the list, so each list below has to end with the same ink
  // for the results to be comparable.
  const auto print = [&](const std::vector<InkHandle>& inks, int black) {
    TProcLinkPar par = MakePar({.blackPointCompensation = true, .unified = true});
    par.source = processes->MakeUnifiedProc(
        {.inks = inks, .base = processes->MakeProc("ISOCoated_v2_eci.icc"), .kInk = black});
    Bytes pixel(inks.size()), printed(4);
    pixel.back() = 255;
    EXPECT_EQ(std::make_shared<TProcLinkUnified>(par)->ConvertAligned(
                  pixel.data(), static_cast<int>(inks.size()), printed.data(), 4, 1),
              0);
    return printed;
  };
  const Bytes printed = print(six, 3);
  EXPECT_EQ(print({six[5]}, -1), printed);
  EXPECT_EQ(print({six[0], six[5]}, -1), printed);
  EXPECT_EQ(print({six[3], six[5]}, 0), printed);
}

// Four inks print the same pixels twice, once among sixteen inks of which twelve are empty, and
// once as the only inks of the job.
TEST_F(UnifiedLinks, PrintPixelsTheSameWhateverElseAJobHas) {
  constexpr std::size_t kCount = 600;
  const auto database = library->GetInkDatabase();
  // The second argument lists the positions of the inks that print. Each call seeds the generator
  // anew and draws in the order of this list, so equal amounts land on the same inks even though
  // their positions differ.
  const auto print = [&](const std::vector<InkHandle>& inks, const std::vector<std::size_t>& printing) {
    TProcLinkPar par = MakePar();
    par.source =
        processes->MakeUnifiedProc({.inks = inks, .base = processes->MakeProc("ISOCoated_v2_eci.icc")});
    std::mt19937 random(1);
    Bytes pixels(kCount * inks.size()), printed(kCount * 4);
    // About a third of the values are 0, so pixels with every combination of the four inks are
    // likely. The others stay empty in the larger job.
    for (std::size_t i = 0; i < kCount; ++i)
      for (const std::size_t ink : printing)
        pixels[i * inks.size() + ink] = random() % 3 ? static_cast<std::uint8_t>(random()) : 0;
    EXPECT_EQ(std::make_shared<TProcLinkUnified>(par)->ConvertAligned(
                  pixels.data(), static_cast<int>(inks.size()), printed.data(), 4, kCount),
              0);
    return printed;
  };
  std::vector<InkHandle> many{GetSixInks(*library)[1]};
  for (const char* const book : {"pms1000c", "goec"})
    for (const char* const name : {"Petrol", "Plum", "Moss", "Sand", "Brick"})
      many.push_back(database->NewInkByName(book, name));
  for (const char* const name : {"Orange", "Green", "Red", "Blue", "Violet"})
    many.push_back(database->NewInkByName("ClassicColors", name));
  // Magenta is at 0, five inks of the first book at 1 to 5, five of the second at 6 to 10 and the
  // last five from 11. So 3 and 8 are the Moss of either book and 11 is Orange; in the short list
  // they are at 1, 2 and 3.
  EXPECT_TRUE(print(many, {0, 3, 8, 11}) == print({many[0], many[3], many[8], many[11]}, {0, 1, 2, 3}));
}

// Pixels without spot inks have a table of their own, wherever they lie.
TEST_F(UnifiedLinks, PrintProcessInksTheSameAmongSpotInksAsAlone) {
  constexpr std::size_t kCount = 5000;
  std::mt19937 random(4);
  Bytes alone(kCount * kInks);
  // Only the first four bytes of each pixel are filled, so no pixel has a spot ink yet.
  for (std::size_t i = 0; i < alone.size(); ++i)
    if (i % kInks < 4) alone[i] = static_cast<std::uint8_t>(random());
  for (const char* const press : {"Uncoated press.icc", "Seven inks.icc"}) {
    const auto link =
        std::make_shared<TProcLinkUnified>(MakePar({.unified = true}, processes->MakeProc(press)));
    const Differences found = CompareWithSingleColours(*link, alone);
    EXPECT_LT(found.ofColours, 0.3) << press;
    EXPECT_LT(found.ofOneInAHundred, 2) << press;

    const int outputs = link->GetProcLinkPar().destination->GetNrInks();
    Bytes printed(kCount * outputs), among = alone;
    ASSERT_EQ(link->ConvertAligned(alone.data(), kInks, printed.data(), outputs, kCount), 0);
    // Spot inks come both scattered, in every seventh pixel, and as a solid run from pixel 2000 to
    // 2999, so that stretches without them are of different lengths.
    const auto hasSpot = [](std::size_t pixel) { return pixel % 7 == 0 || pixel / 1000 == 2; };
    for (std::size_t i = 0; i < kCount; ++i)
      if (hasSpot(i)) among[i * kInks + 4 + i % 2] = 100;
    // In place, where there is room for it.
    const int step = std::max(outputs, kInks);
    Bytes image(kCount * step);
    for (std::size_t i = 0; i < kCount; ++i) std::copy_n(&among[i * kInks], kInks, &image[i * step]);
    // Input and output are the same memory, so the inks of a pixel have to be read before its
    // result is written over them.
    ASSERT_EQ(link->ConvertAligned(image.data(), step, image.data(), step, kCount), 0);
    for (std::size_t i = 0; i < kCount; ++i)
      if (!hasSpot(i)) {
        // Not merely close but equal, byte by byte, to the image without any spot ink. Pixels with
        // spot inks are skipped, as their colours did change.
        ASSERT_THAT(std::span(&image[i * step], outputs),
                    testing::ElementsAreArray(&printed[i * outputs], outputs))
            << press << ", pixel " << i;
      }
  }
}

// Tables that are filled as pixels need them must not depend on what came before, so one link
// converts everything in one call and another in pieces from the end. Both results have to be
// equal to the byte.
TEST_F(UnifiedLinks, PrintTheSameWhateverElseTheyConvert) {
  const Bytes pixels = MakePixels(40000);
  const std::size_t count = pixels.size() / kInks;
  const auto inks = GetSixInks(*library);
  const auto threeInks = processes->MakeUnifiedProc(
      {.inks = {inks[4], inks[2], inks[0]}, .base = processes->MakeProc("ISOCoated_v2_eci.icc")});
  for (const auto mode : {TQor::UnifiedMode::Lab, TQor::UnifiedMode::DeviceValues}) {
    TProcLinkPar par = MakePar({.unified = true, .unifiedMode = mode});
    // There each point takes long.
    if (mode == TQor::UnifiedMode::DeviceValues) par.source = threeInks;
    Bytes together(4 * count), apart(4 * count);
    ASSERT_EQ(std::make_shared<TProcLinkUnified>(par)->ConvertAligned(pixels.data(), kInks, together.data(),
                                                                      4, count),
              0);
    // Piece by piece from the last one on, so that points come in another order.
    const auto link = std::make_shared<TProcLinkUnified>(par);
    ASSERT_EQ(link->MakeAcceleration(), 0);
    constexpr std::size_t kPiece = 1000;
    // The index is unsigned and counts down to exactly 0, so the number of pixels must be a
    // multiple of the piece: 40000 makes 40 pieces, the first of them from pixel 39000.
    for (std::size_t first = count; first > 0; first -= kPiece)
      ASSERT_EQ(link->ConvertAligned(&pixels[(first - kPiece) * kInks], kInks, &apart[(first - kPiece) * 4],
                                     4, kPiece),
                0);
    EXPECT_TRUE(together == apart);
  }
}

// Runs the tables directly, without a link, on noise that needs many points. Once there is
// practically no limit to memory and once a tight one, and the colours must not differ.
TEST_F(UnifiedLinks, ForgetPointsOfNoisyImagesWithoutChangingColours) {
  constexpr std::size_t kCount = 60'000, kMostMemory = 20 << 20;
  std::mt19937 random(1);
  // One plane of bytes for each ink, unlike the interleaved pixels elsewhere, hence the steps of 1
  // below.
  std::array<Bytes, kInks> noise;
  for (Bytes& plane : noise)
    for (std::size_t i = 0; i < kCount; ++i) plane.push_back(random());
  // Stands in for real colours with a cheap sum. It depends on nothing but the inks, so a point
  // that is forgotten and calculated again gets the same values, and it keeps no state, so threads
  // can share it.
  const PointColours sums{.valuesPerPoint = 4,
                          .makeSample =
                              [] {
                                return [](std::span<const double> device, std::span<float> values) {
                                  // No ink gives 0 and solids give 200. Value 3, for example, is
                                  // 100 * (2 - device[3] - device[1]), so the last two inks never
                                  // matter.
                                  for (std::size_t i = 0; i < values.size(); ++i)
                                    values[i] = static_cast<float>(100 * (2 - device[i] - device[i / 2]));
                                  return true;
                                };
                              },
                          .isParallel = true};
  std::vector<Bytes> printed;
  std::vector<std::size_t> memory;
  for (const std::size_t most : {std::size_t{1} << 40, kMostMemory}) {
    const UnifiedTables tables(
        UnifiedGrid::Make(*source, UnifiedGrid::Ahead::inksThatPrintTogether), sums,
        {.outputs = 4, .encoding = MakePar().encoding, .labToProc = {}, .mostMemory = most});
    std::vector<const std::uint8_t*> planes;
    for (const Bytes& plane : noise) planes.push_back(plane.data());
    // The reference stays good for this round only, since the next emplace_back may move the
    // vectors.
    Bytes& out = printed.emplace_back(4 * kCount);
    // Converts the pixels from first up to but not including end, by moving each plane's pointer
    // to first. Ranges don't overlap, so threads write to separate bytes.
    const auto convert = [&](int first, int end) {
      std::vector<const std::uint8_t*> from;
      std::vector<std::uint8_t*> to;
      for (const auto* const plane : planes) from.push_back(plane + first);
      for (int ink = 0; ink < 4; ++ink) to.push_back(&out[ink * kCount + first]);
      return tables.Convert(
          {.in = from, .inStep = 1, .out = to, .outStep = 1, .count = std::size_t(end - first)});
    };
    ASSERT_EQ(TQor::ParallelFor(convert, kCount, 1000), 0);
    // Converts the first pixel again after the parallel calls have ended, and the memory is read
    // only then, when no other conversion is running.
    ASSERT_EQ(convert(0, 1), 0);
    memory.push_back(tables.GetMemory());
  }
  EXPECT_TRUE(printed[0] == printed[1]);
  // Shows that the limit was put to work: without it the same noise takes more than twice as much
  // memory, so the second tables had to drop points.
  EXPECT_GT(memory[0], 2 * kMostMemory);
  EXPECT_LT(memory[1], kMostMemory);
}

TEST_F(UnifiedLinks, TakeAndGiveTheBytesOfTheCaller) {
  // The second link counts ink the other way in both input and output, 255 for none and 0 for a
  // solid.
  const auto link = std::make_shared<TProcLinkUnified>(MakePar()),
             reversed = std::make_shared<TProcLinkUnified>(
                 MakePar({.inNoInk = 255, .inSolid = 0, .outNoInk = 255, .outSolid = 0, .unified = true}));
  Bytes pixels = MakePixels(500), printed(4 * 500), printedReversed(4 * 500);
  // An empty pixel at the start, which must print as bare paper, without a trace from rounding or
  // tables.
  std::fill_n(pixels.begin(), kInks, 0);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 500), 0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 4), Each(0));
  // Inverting a byte gives 255 minus its value, so 20 becomes 235. With the input turned round
  // here and the output turned back below, both links must give equal bytes.
  for (auto& byte : pixels) byte = ~byte;
  ASSERT_EQ(reversed->ConvertAligned(pixels.data(), kInks, printedReversed.data(), 4, 500), 0);
  for (auto& byte : printedReversed) byte = ~byte;
  EXPECT_TRUE(printed == printedReversed);
}

// A wanted solid must be met exactly, while the colours near it must lead up to it without a jump.
TEST_F(UnifiedLinks, MakeSolidsWhatTheyAreWantedToBe) {
  // Cyan becomes magenta with a trace of black, and orange stays nearly what it is anyway.
  const std::vector<std::vector<double>> solids{{1, 0.2, 1, 0.9}, {}, {}, {}, {1, 0.45, 0.02, 1}, {}};
  const auto link = std::make_shared<TProcLinkUnified>(MakePar({.unified = true, .solids = solids}));
  // Both solids, then more and more of another ink, and less and less cyan.
  Bytes pixels{255, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 0};
  // Pixels alternate between two series: even positions add yellow to solid cyan, odd ones take
  // cyan away. Both start from the solid itself, at pixels 2 and 3.
  for (int i = 0; i < 60; ++i) {
    const Bytes towardsOthers{255, 0, static_cast<std::uint8_t>(i), 0, 0, 0},
        towardsPaper{static_cast<std::uint8_t>(255 - i), 0, 0, 0, 0, 0};
    pixels.insert(pixels.end(), towardsOthers.begin(), towardsOthers.end());
    pixels.insert(pixels.end(), towardsPaper.begin(), towardsPaper.end());
  }
  const std::size_t count = pixels.size() / kInks;
  Bytes printed(4 * count);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 2), 0);
  EXPECT_THAT(std::vector(printed.begin(), printed.begin() + 8), ElementsAre(0, 204, 0, 25, 0, 140, 250, 0));
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, count), 0);
  // Eight bytes back is two pixels back, the step before in the same series. It starts with pixel
  // 4, the first that has such a step.
  for (std::size_t i = 4 * 4; i < printed.size(); ++i)
    EXPECT_NEAR(printed[i], printed[i - 8], 12) << "pixel " << i / 4;
}

// Cyan alone, and magenta with yellow, must print without any other ink of the press, and still
// change evenly from step to step.
TEST_F(UnifiedLinks, KeepColoursClean) {
  TCleanColorsSettings settings(4);
  const auto link = std::make_shared<TProcLinkUnified>(
      MakePar({.cleanColors = std::make_shared<TCleanColorsSettings>(settings), .unified = true}));
  Bytes pixels, printed(4 * 512);
  for (int i = 0; i < 256; ++i) {
    const auto ink = static_cast<std::uint8_t>(i);
    // Pixel 2 * i is cyan at strength i, and pixel 2 * i + 1 is yellow at strength i over magenta
    // at 200.
    for (const Bytes& pixel : {Bytes{ink, 0, 0, 0, 0, 0}, Bytes{0, 200, ink, 0, 0, 0}})
      pixels.insert(pixels.end(), pixel.begin(), pixel.end());
  }
  ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, 512), 0);
  for (int i = 0; i < 512; ++i) {
    const auto* const pixel = &printed[4 * i];
    // The inks that must stay away: all but cyan in even pixels, cyan and black in odd ones. Bytes
    // can't be negative, so a sum of 0 means that each is 0.
    const int others = i % 2 == 0 ? pixel[1] + pixel[2] + pixel[3] : pixel[0] + pixel[3];
    EXPECT_EQ(others, 0) << i;
    // The first pixel of either series has none before it. For the others, index ink - 8 reaches
    // back two pixels, to the step before in the same series.
    if (i < 2) continue;
    for (int ink = 0; ink < 4; ++ink) EXPECT_NEAR(pixel[ink], pixel[ink - 8], 5) << i;
  }
  // Pixel 510 is cyan at 255, and a solid has to remain a full solid.
  EXPECT_EQ(printed[4 * 510], 255);
}

TEST_F(UnifiedLinks, TakeTheInksOfColoursFromTheLinkOfTheProcess) {
  int asked = 0;
  // Called with the progress of the link while it calculates; returning 0 lets it go on.
  const auto count = [&](TProcLink*, int total, int) {
    asked += total == 101;  // the table from Lab to inks
    return 0;
  };
  const Bytes pixels = MakePixels(500);
  for (TQor::ProcLinkPar request :
       {TQor::ProcLinkPar{}, {.intent = TQor::RenderingIntent::Absolute}, {.blackPointCompensation = true}}) {
    // The request is a copy for each round, so the baseLink set further down doesn't reach the
    // next one, nor the link of the process made here.
    request.unified = true;
    // The same request, but from the process on which the six-ink source is based, so its table
    // from Lab to inks can serve the unified link too.
    TProcLinkPar ofProcess = MakePar(request);
    ofProcess.source = processes->MakeProc("ISOCoated_v2_eci.icc");
    const auto base = std::make_shared<TProcLinkUnified>(ofProcess);
    std::vector<Bytes> printed;
    for (const auto& baseLink : {std::shared_ptr<TProcLinkUnified>(), base}) {
      request.baseLink = baseLink;
      const auto link = std::make_shared<TProcLinkUnified>(MakePar(request));
      asked = 0;
      const TProcLink::Listening listening(*link, count);
      printed.emplace_back(4 * 500);
      ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.back().data(), 4, 500), 0);
      // Without a base link the table has to be calculated and is counted. With one it must be
      // taken over, so the count stays at 0.
      EXPECT_EQ(asked == 0, baseLink != nullptr);
    }
    EXPECT_TRUE(printed[0] == printed[1]);
  }
}

// GetInkInfo goes from Lab to inks and the conversion from pixels to inks. For the Lab colour of
// the same pixel both must agree, under either intent and with or without black.
TEST_F(UnifiedLinks, TellTheInksOfAColour) {
  const Bytes pixel{20, 120, 60, 0, 90, 0};
  std::vector<double> device, inks(4);
  for (const int byte : pixel) device.push_back(1 - byte / 255.0);
  // An empty mask allows every ink.
  const std::vector<bool> all, noBlack{true, true, true, false};
  for (const auto& [intent, mask] : {std::pair(TQor::RenderingIntent::Relative, all),
                                     {TQor::RenderingIntent::Absolute, all},
                                     {TQor::RenderingIntent::Relative, noBlack},
                                     {TQor::RenderingIntent::Absolute, noBlack}}) {
    const auto link =
        std::make_shared<TProcLinkUnified>(MakePar({.intent = intent, .inkMask = mask, .unified = true}));
    std::array<double, 3> lab;
    // The Lab values are made with the link's own conversion for this intent, since the same inks
    // have other Lab values under the other intent.
    ASSERT_EQ(source->ToLab(device, lab, link->GetProcLinkPar().ToXYZ(intent)), 0);
    ASSERT_EQ(link->GetInkInfo(lab, inks), 0);
    Bytes printed(4);
    ASSERT_EQ(link->ConvertAligned(pixel.data(), kInks, printed.data(), 4, 1), 0);
    // The inks are device values, so they are turned into bytes before they are compared. The
    // tolerance of 2 leaves room for rounding and tables.
    for (int ink = 0; ink < 4; ++ink) EXPECT_NEAR(255 * (1 - inks[ink]), printed[ink], 2);
  }
  // A link that works with device values has no Lab to look inks up by, so the question is
  // answered with -1.
  const auto withoutLab = std::make_shared<TProcLinkUnified>(
      MakePar({.unified = true, .unifiedMode = TQor::UnifiedMode::DeviceValues}), LinkSample());
  EXPECT_EQ(withoutLab->GetInkInfo(std::array{50.0, 0.0, 0.0}, inks), -1);
}

TEST_F(UnifiedLinks, PrintNoInkThatMayNotBeUsed) {
  constexpr std::size_t kCount = 2000;
  const Bytes pixels = MakePixels(kCount);
  const auto press = processes->MakeProcForInkSet(TQor::InkSet::CMYK);
  for (const std::size_t unused : {0, 2, 3}) {
    std::vector<bool> mask(4, true);
    mask[unused] = false;
    const auto link = std::make_shared<TProcLinkUnified>(MakePar({.inkMask = mask, .unified = true}, press));
    Bytes printed(4 * kCount);
    ASSERT_EQ(link->ConvertAligned(pixels.data(), kInks, printed.data(), 4, kCount), 0);
    // Starts at the ink that is masked out and steps over whole pixels. It must be exactly 0, as
    // even a trace would need a plate for that ink.
    for (std::size_t i = unused; i < printed.size(); i += 4) ASSERT_EQ(printed[i], 0) << unused;
  }
}

// A failure must reach the caller, must not spoil later images with other colours, and must not be
// remembered once the colours can be calculated.
TEST_F(UnifiedLinks, FailAloneForImagesWhoseColoursFail) {
  bool isRefused = true;
  // This function takes the place of the link's own colours: it passes the first four inks on
  // unchanged and fails where cyan covers more than half. The flag is captured by reference, so
  // the test can end the failures later.
  const auto link = std::make_shared<TProcLinkUnified>(
      MakePar(), [&](std::span<const double> source, std::span<double> destination, double*) {
        std::copy_n(source.begin(), 4, destination.begin());
        return source[0] < 0.5 && isRefused ? 1 : 0;
      });
  const auto convert = [&](const Bytes& pixel) {
    Bytes printed(4);
    return link->ConvertAligned(pixel.data(), kInks, printed.data(), 4, 1) == 0 ? printed : Bytes();
  };
  const Bytes light{10, 20, 30, 40, 0, 0}, dark{250, 0, 0, 0, 0, 0};
  // The order matters: the failure comes first, so the light pixel shows that the link still
  // works, and the dark one, asked again, that nothing of its failure was kept.
  EXPECT_THAT(convert(dark), ElementsAre());
  EXPECT_THAT(convert(light), ElementsAre(10, 20, 30, 40));
  isRefused = false;
  EXPECT_THAT(convert(dark), ElementsAre(250, 0, 0, 0));
}

TEST_F(UnifiedLinks, HandleUpToThirtyTwoInks) {
  TProcLinkPar par = MakePar();
  std::vector<InkHandle> inks;
  // The list of inks grows from call to call. Their lightness rises by 3, from 0 to 96 for the
  // 33rd, so no two inks are alike.
  const auto makeTables = [&](std::size_t count) {
    while (inks.size() < count)
      inks.push_back(processes->MakeInkFromProcessValues("lab", std::vector{3.0 * inks.size(), 0.0, 0.0}));
    par.source = processes->MakeProc(TProcFac::Inks{.inks = inks});
    return std::make_shared<TProcLinkUnified>(par)->MakeAcceleration();
  };
  EXPECT_EQ(makeTables(32), 0);
  EXPECT_EQ(makeTables(33), -1);
}

// Solids that only the tables know, and few of their points.
TEST_F(UnifiedLinks, CalculateForSingleColoursWhatTheseNeed) {
  const auto inks = GetSixInks(*library);
  TProcLinkPar par = MakePar();
  par.source = processes->MakeUnifiedProc(
      {.inks = {inks[4], inks[2], inks[0]}, .base = processes->MakeProc("ISOCoated_v2_eci.icc")});
  par.solids = {{1, 0.6, 0.8, 1}, {}, {}};
  const auto link = std::make_shared<TProcLinkUnified>(par);
  // Counts the progress reports, which tell whether tables were calculated.
  int steps = 0;
  const TProcLink::Listening listening(*link, [&](TProcLink*, int, int) {
    ++steps;
    return 0;
  });
  // Converts three pixels of three inks for the given use: the solid that was set above, and two
  // mixtures.
  const auto print = [&](TProcLink::Use use) {
    const Bytes pixels{255, 0, 0, 0, 90, 200, 17, 130, 0};
    Bytes printed(12);
    EXPECT_EQ(link->GetConverter(use)->Convert({.in = PlanesOf(pixels.data(), 3),
                                                .inStep = 3,
                                                .out = PlanesOf(printed.data(), 4),
                                                .outStep = 4,
                                                .count = 3}),
              0);
    return printed;
  };
  // Single colours have to come first. After the images the tables would be there already, and no
  // steps would prove nothing.
  const Bytes ofColours = print(TProcLink::Use::singleColours);
  EXPECT_EQ(steps, 0);
  const Bytes ofImages = print(TProcLink::Use::images);
  for (std::size_t i = 0; i < ofColours.size(); ++i) EXPECT_NEAR(ofColours[i], ofImages[i], 1) << i;
  EXPECT_GT(steps, 0);
  // The solid from the parameters, as bytes: 0.4 * 255 = 102 of magenta and 0.2 * 255 = 51 of
  // yellow.
  EXPECT_THAT(std::span(ofColours).first(4), ElementsAre(0, 102, 51, 0));
}

TEST_F(UnifiedLinks, StopWhenTheHostWantsIt) {
  const auto link = std::make_shared<TProcLinkUnified>(MakePar());
  {
    // Any answer but 0 was not tried elsewhere: 1 asks the link to stop, which makes
    // MakeAcceleration fail. The listening ends with this block, so the call after it runs through
    // and shows that a stopped link can start again.
    const TProcLink::Listening listening(*link, [](TProcLink*, int, int) { return 1; });
    EXPECT_EQ(link->MakeAcceleration(), -1);
  }
  EXPECT_EQ(link->MakeAcceleration(), 0);
}

class StoredUnifiedLinks : public testing::Test {
 protected:
  // Under the name "Kept". Answers what the link prints.
  template <class MakeLink>
  Bytes Store(const MakeLink& makeLink) {
    // The library is opened for this call only, and ConvertStored opens it again, so that nothing
    // but the files carries over between them.
    const auto handle = TQor_Init(sample_.root.string());
    const auto processes = handle->Get()->GetProcFac();
    // The source is saved under a name because a reopened library has to find it again for the
    // stored link.
    const auto source = processes->MakeProc(TProcFac::Inks{.inks = GetSixInks(*handle->Get()), .kInk = 3});
    EXPECT_EQ(source->Save("Six inks", true), 0);
    const std::shared_ptr<TProcLink> link = makeLink(*processes);
    link->SetName("Kept");
    EXPECT_EQ(handle->Get()->GetProcLinkFac()->SaveProcLinkInDB(link), 0);
    // Kept for the tests that damage the file afterwards, so Store has to run before them.
    file_ = link->GetFilePath();
    return Convert(*link);
  }
  // As in a program that opens the library later.
  Bytes ConvertStored() const {
    const auto handle = TQor_Init(sample_.root.string());
    const auto link = handle->Get()->GetProcLinkFac()->FindProcLink("dorvu", "Kept");
    EXPECT_TRUE(link && link->IsUnified());
    // A link that isn't found gives no bytes, so the comparison in the test fails too instead of a
    // null pointer being used.
    return link ? Convert(*link) : Bytes();
  }
  static TProcLinkPar MakePar(TProcFac& processes, const char* source) {
    return *TProcLinkPar::Make("dorvu", processes.MakeProc(source), processes.MakeProc("Uncoated press.icc"),
                               {.unified = true});
  }

  // A copy of the sample library for each test, since these tests write to it and damage its
  // files.
  const SampleCopy sample_;
  fs::path file_;

 private:
  static Bytes Convert(TProcLink& link) {
    constexpr std::size_t kCount = 2000;
    // The seed is fixed, so every call converts the same pixels. They are six bytes apart, and a
    // source with fewer inks reads the first ones of each.
    const Bytes pixels = MakePixels(kCount);
    Bytes printed(4 * kCount);
    EXPECT_EQ(link.ConvertAligned(pixels.data(), kInks, printed.data(), 4, kCount), 0);
    return printed;
  }
};

TEST_F(StoredUnifiedLinks, PrintTheSameEvenWhenTheirFileIsDamaged) {
  // Without points that are stored, and with them.
  for (const char* const source : {"Six inks", "ISOCoated_v2_eci.icc"}) {
    SCOPED_TRACE(source);
    const Bytes printed = Store(
        [&](TProcFac& processes) { return std::make_shared<TProcLinkUnified>(MakePar(processes, source)); });
    EXPECT_TRUE(ConvertStored() == printed);
    const std::string whole = ReadFile(file_).value();
    std::string altered = whole;
    // Zeroes 100,000 bytes from the middle on. The file must reach at least that far beyond its
    // middle, or the fill would run past the end of the string.
    std::fill_n(altered.begin() + altered.size() / 2, 100'000, '\0');
    // Two kinds of damage: a file that ends halfway, and one of full length with wrong bytes
    // inside. In both the link must come back with the right colours.
    for (const std::string_view bytes :
         {std::string_view(whole).substr(0, whole.size() / 2), std::string_view(altered)}) {
      ASSERT_TRUE(SaveFile(file_, bytes));
      EXPECT_TRUE(ConvertStored() == printed);
    }
  }
}

TEST_F(StoredUnifiedLinks, ReadTheGreysOfTheirFile) {
  const fs::path profile = sample_.root / "grey.icc";
  ASSERT_TRUE(SaveFile(profile, MakeGreyProfile()));
  const Bytes printed = Store([&](TProcFac& processes) {
    EXPECT_TRUE(processes.ImportICCProfile(profile, "Grey.icc"));
    return std::make_shared<TProcLinkUnified>(MakePar(processes, "Grey.icc"));
  });
  // Takes away the messages from storing, so that those checked below can only come from reading
  // the file.
  TQor_TakeMessages();
  EXPECT_TRUE(ConvertStored() == printed);
  EXPECT_EQ(TQor_TakeMessages(), "");  // as of a damaged file
}

// The function exists only while the link is stored. The reopened link isn't given it, so its
// colours have to come from what was saved.
TEST_F(StoredUnifiedLinks, KeepTheColoursOfAFunction) {
  std::atomic<int> threads = 0;
  const auto function = [&](std::span<const double> source, std::span<double> destination, double*) {
    // The counter is back at 0 whenever no call is running, so a value above 1 would mean that two
    // threads are in the function at once.
    EXPECT_EQ(++threads, 1);
    // The product lies between 0 and 1, so each result lies between 0.5 and 1, at most half a
    // solid. That is 127.5 as a byte, hence the limit of 128 below.
    for (int i = 0; i < 4; ++i) destination[i] = 0.5 + source[3 - i] * source[i] / 2;
    --threads;
    return 0;
  };
  const Bytes printed = Store([&](TProcFac& processes) {
    return std::make_shared<TProcLinkUnified>(MakePar(processes, "ISOCoated_v2_eci.icc"), function);
  });
  EXPECT_THAT(printed, Each(testing::Le(128)));
  EXPECT_TRUE(ConvertStored() == printed);
}

}  // namespace
