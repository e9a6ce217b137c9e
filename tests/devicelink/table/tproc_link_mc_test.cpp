/*
 * Converts images through links with up to seven inks and holds them against single colours, which
 * the pipeline of the link computes one at a time. The measure is a Lab difference, the step of a
 * plate between neighbours in a gradient, or equal bytes. MakeLink() goes through the factory of
 * the library, and FindMostOff() compares a whole page. Other tests store links and read them
 * back, keep to a limit of ink, or choose between four inks and all. The fixture opens its own
 * copy of the sample library, since tests save profiles and links in it.
 */
#include "devicelink/table/tproc_link_mc.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <random>
#include <sstream>

#include "devicelink/limits/clean_colors_settings.h"
#include "devicelink/table/link_press.h"
#include "devicelink/table_accuracy.h"
#include "devicelink/tproc_link_fac.h"
#include "ink/database/tinkdatabase.h"
#include "ink/tprocink.h"
#include "library/tlibrary.h"
#include "measured/tprocmc.h"
#include "platform/numeric/bytes.h"
#include "platform/streams/field_stream.h"
#include "process/tprocfac.h"
#include "support/measured_press.h"
#include "support/press_profile.h"
#include "support/sample_library.h"

namespace {

using testing::Each;

constexpr const char* kSeven = "Seven inks.icc";
constexpr const char* kCoated = "ISOCoated_v2_eci.icc";
constexpr const char* kUncoated = "Uncoated press.icc";

class ManyInkLink : public testing::Test {
 protected:
  std::shared_ptr<TProcLink> MakeLink(std::shared_ptr<TProc> source, std::shared_ptr<TProc> destination,
                                      const TQor::ProcLinkPar& request = {}) const {
    return library->GetProcLinkFac()->MakeProcLink("dorvu", std::move(source), std::move(destination),
                                                   request);
  }
  std::shared_ptr<TProc> Find(std::string_view name) const { return library->GetProcFac()->MakeProc(name); }

  // Process inks and further ones, measured each by itself.
  TProcInk::Inks MeasuredInks(std::initializer_list<const char*> further) const {
    // Black is added as the fourth ink, before the further ones, which makes index 3 right for
    // each list.
    TProcInk::Inks made{.inks = {}, .kInk = 3};
    for (const char* const ink : {"Cyan", "Magenta", "Yellow", "Black"})
      made.inks.push_back(library->GetInkDatabase()->NewInkByName("process", ink));
    for (const char* const ink : further)
      made.inks.push_back(library->GetInkDatabase()->NewInkByName("ClassicColors", ink));
    return made;
  }

  // Their tables are small beside those of seven.
  std::shared_ptr<TProc> AddSixInks() const {
    EXPECT_TRUE(SaveFile(sample.root / "w/icc/Six inks.icc", ProfileOf(Press("cmykog"), "Six inks")));
    // The file has just been written into the folder of the open library, and has to be taken up
    // before it can be found by name.
    TQor_SynchronizeICCProfiles(handle);
    return Find("Six inks.icc");
  }

  // The largest Lab difference between an image and its pixels as single colours.
  static double FindMostOff(TProcLink& link, const Bytes& page) {
    TProc &source = *link.GetProcLinkPar().source, &press = *link.GetProcLinkPar().destination;
    const std::size_t in = source.GetNrInks(), out = press.GetNrInks(), count = page.size() / in;
    Bytes printed(out * count);
    EXPECT_EQ(link.ConvertAligned(page.data(), in, printed.data(), out, count), 0);
    const auto colours = ToDevice(source, page), ofImage = ToDevice(press, printed);
    // Made once for the page and called for each pixel.
    const auto sample = link.GetPipeline()->MakeSample();
    double most = 0;
    for (std::size_t i = 0; i < count; ++i) {
      std::vector<double> single(out);
      std::array<double, 3> asked, made;
      EXPECT_EQ(sample(std::span(colours).subspan(in * i, in), single, nullptr), 0);
      // Both colours are taken with the same press and intent, so their difference comes from the
      // inks alone. Different inks that print the same colour count as equal.
      const TProc::ToXYZPar relative{.intent = TQor::RenderingIntent::Relative};
      EXPECT_EQ(press.ToLab(single, asked, relative), 0);
      EXPECT_EQ(press.ToLab(std::span(ofImage).subspan(out * i, out), made, relative), 0);
      most = std::max(most, vect_distance(asked.data(), made.data(), 3));
    }
    return most;
  }

  // Members go in reverse order, so the library is closed before the copy of its files is removed.
  const SampleCopy sample;
  const std::shared_ptr<TQorLibrary> handle = TQor_Init(sample.root.string());
  const std::shared_ptr<TLibrary> library = handle->Get();
};

TEST_F(ManyInkLink, ConvertsPhotographsAsSingleColours) {
  const auto six = std::make_shared<TProcInk>(library, MeasuredInks({"Orange", "Green"}));
  const auto onDarkBoard =
      MakeMeasuredPress<TProcMC>(library, SixInks(), Press("cmykog", {.paper = 0.07}), "Dark board");
  // The pairs go from many inks to few, from few to many, and from Lab. The last two end at
  // presses that are built here and not found by name.
  const std::pair<std::shared_ptr<TProc>, std::shared_ptr<TProc>> cases[]{{Find(kSeven), Find(kCoated)},
                                                                          {Find(kCoated), Find(kSeven)},
                                                                          {Find("lab"), Find(kSeven)},
                                                                          {Find(kUncoated), six},
                                                                          {Find(kCoated), onDarkBoard}};
  for (const auto& [source, destination] : cases) {
    const auto link = MakeLink(source, destination);
    ASSERT_TRUE(link);
    // A good mean can hide a few pixels that are far off, so the bound for 99 percent of them has
    // a limit of its own.
    const auto [mean, of99Percent] = MeasureDifferences(*link);
    EXPECT_LT(mean, 1) << source->GetName() << " to " << destination->GetName();
    EXPECT_LT(of99Percent, 3) << source->GetName() << " to " << destination->GetName();
  }
}

// Tables compare what they print with it.
TEST_F(ManyInkLink, TellsColoursWithTheBlackThatGoesItsOwnWay) {
  const auto link = MakeLink(Find(kCoated), Find(kSeven), {.blackMap = TQor::BlackGeneration::Black});
  LinkPress press(*link->GetPipeline());
  Bytes inks(press.Inks());
  // From no black, which is 1.0, to solid black at 0.0.
  for (const double black : {1.0, 0.6, 0.2, 0.0}) {
    const std::array source{0.7, 0.6, 0.8, black};
    LinkPress::Lab told, printed;
    // The colour is found in two ways: straight from the source values, and from the bytes of ink
    // that they lead to. With black going its own way, these agree only if the first takes that
    // black into account too.
    ASSERT_TRUE(press.FindColour(source, told) && press.FindInks(source, inks.data()) &&
                press.Print(inks.data(), printed));
    EXPECT_LT(Distance(told, printed), 0.5) << black;
  }
}

// Traces of others would show around it where plates don't meet.
TEST_F(ManyInkLink, PrintsTextInBlackWithNothingElse) {
  for (const auto black : {TQor::BlackGeneration::Separation, TQor::BlackGeneration::SameAmount}) {
    const auto link = MakeLink(Find(kSeven), Find("CMYKOGV_ClassicColors"), {.blackMap = black});
    ASSERT_TRUE(link);
    Bytes page, printed;
    for (const std::uint8_t amount : {255, 247, 240, 200, 128, 40})
      page.insert(page.end(), {0, 0, 0, amount, 0, 0, 0});
    // Cyan is 1 of 255 here, so the pixel is no longer black alone.
    page.insert(page.end(), {1, 0, 0, 255, 0, 0, 0});  // a dot of another one brings no further ones
    printed.resize(page.size());
    ASSERT_EQ(link->ConvertAligned(page.data(), 7, printed.data(), 7, page.size() / 7), 0);
    // Source and press both have seven inks with black in fourth place, so the page itself is what
    // is expected, byte for byte.
    EXPECT_EQ(printed, page) << static_cast<int>(black);
  }
}

// Some blues take more cyan, others more of an ink that is nearly cyan; a mixture of both is lighter.
TEST_F(ManyInkLink, ConvertsImagesAsSingleColoursWhereInksTakeTurns) {
  constexpr std::size_t kPixels = 6000, kInks = 5;
  TProcInk::Inks inks = MeasuredInks({});
  inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::array{53.0, -35.0, -53.0}, 0));
  // Saved first and then found by name, so the link below refers to a press that the library
  // knows.
  ASSERT_EQ(std::make_shared<TProcInk>(library, inks)->Save("Pack", false), 0);
  const auto source = Find(kCoated), press = Find("Pack");
  const auto link = MakeLink(source, press);
  std::mt19937 random(1);
  Bytes pixels(4 * kPixels), printed(kInks * kPixels);
  std::ranges::generate(pixels, [&] { return static_cast<std::uint8_t>(random()); });
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 4, printed.data(), kInks, kPixels), 0);

  const auto sample = link->GetPipeline()->MakeSample();
  const auto colours = ToDevice(*source, pixels), ofImage = ToDevice(*press, printed);
  int printable = 0, off = 0;
  for (std::size_t i = 0; i < kPixels; ++i) {
    std::array<double, kInks> single;
    std::array<double, 3> asked, made;
    double quality = 0;
    ASSERT_EQ(sample(std::span(colours).subspan(4 * i, 4), single, &quality), 0);
    // Colours that the press can't come near are left out, as tables needn't follow single colours
    // there.
    if (quality < -1) continue;
    const TProc::ToXYZPar relative{.intent = TQor::RenderingIntent::Relative};
    ASSERT_EQ(press->ToLab(single, asked, relative), 0);
    ASSERT_EQ(press->ToLab(std::vector(&ofImage[kInks * i], &ofImage[kInks * i] + kInks), made, relative), 0);
    ++printable;
    off += vect_distance(asked.data(), made.data(), 3) > 3;
  }
  // Enough colours must remain for the next check to mean something. With 3500 of them, 3500 / 500
  // = 7 may be off by more than 3.
  EXPECT_GT(printable, 3000);
  // Between inks that nobody can print together in these colours lies a thin layer.
  EXPECT_LE(off, printable / 500);

  // Smoothly, too, from cell to cell: these are 17 bytes wide, or half as wide where inks take turns.
  constexpr int kCell = 17, kMostStep = 31;
  std::array<Bytes, 2> beside;
  for (int side = 0; side < 2; ++side) {
    Bytes edges = pixels;
    for (std::size_t i = 0; i < kPixels; ++i) {
      // Pixel i has its ink i % 4 moved to the edge of a cell, and the others stay random. Byte 30
      // gives 17 * (1 + 30 % 14) = 51 on side 0 and 50 on side 1, so the two pages differ by one
      // byte in each pixel, across the edge. The edges run from 17 to 238.
      std::uint8_t& byte = edges[4 * i + i % 4];
      byte = static_cast<std::uint8_t>(kCell * (1 + byte % 14) - side);
    }
    beside[side].resize(printed.size());
    ASSERT_EQ(link->ConvertAligned(edges.data(), 4, beside[side].data(), kInks, kPixels), 0);
  }
  // A plate may jump there only where the colour doesn't.
  const auto before = ToDevice(*press, beside[1]), behind = ToDevice(*press, beside[0]);
  int jumps = 0;
  for (std::size_t i = 0; i < printed.size(); i += kInks) {
    int most = 0;
    for (std::size_t ink = i; ink < i + kInks; ++ink)
      most = std::max(most, std::abs(beside[0][ink] - beside[1][ink]));
    // Small steps need no further check. Where a plate moves by more than 31, the colours on both
    // sides must still be within 3 of each other.
    if (most <= kMostStep) continue;
    ++jumps;
    std::array<double, 3> from, to;
    const TProc::ToXYZPar relative{.intent = TQor::RenderingIntent::Relative};
    ASSERT_EQ(press->ToLab(std::span(before).subspan(i, kInks), from, relative), 0);
    ASSERT_EQ(press->ToLab(std::span(behind).subspan(i, kInks), to, relative), 0);
    EXPECT_LT(vect_distance(from.data(), to.data(), 3), 3) << "pixel " << i / kInks;
  }
  // Even jumps that can't be seen have to be rare: 6000 / 500 = 12 pixels at most.
  EXPECT_LE(jumps, static_cast<int>(kPixels / 500));

  // The same bytes in place, and from its file.
  std::vector<Bytes> planes(kInks, Bytes(kPixels));
  // The page is split into planes. The first four hold the source and are then overwritten with
  // the first four printed inks; the fifth is there for output alone.
  for (std::size_t i = 0; i < pixels.size(); ++i) planes[i % 4][i / 4] = pixels[i];
  std::vector<std::uint8_t*> starts;
  for (Bytes& plane : planes) starts.push_back(plane.data());
  const std::vector<const std::uint8_t*> in(starts.begin(), starts.begin() + 4);
  // The step is 1 as each plane holds a single ink, where the pages above have all inks of a pixel
  // side by side.
  ASSERT_EQ(link->Convert({.in = in, .inStep = 1, .out = starts, .outStep = 1, .count = kPixels}), 0);
  for (std::size_t i = 0; i < printed.size(); ++i)
    ASSERT_EQ(planes[i % kInks][i / kInks], printed[i]) << "at " << i;
  ASSERT_EQ(library->GetProcLinkFac()->SaveProcLinkInDB(link), 0);
  // Without its tables in memory the link has to get them from the file that was just saved.
  link->UnloadAcceleration();
  bool isComputed = false;
  // If the tables were computed again, this would note it and also stop the work, since what it
  // returns isn't 0.
  const TProcLink::Listening listening(*link, [&](TProcLink*, int, int) { return isComputed = true; });
  Bytes after(printed.size());
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 4, after.data(), kInks, kPixels), 0);
  EXPECT_FALSE(isComputed);
  EXPECT_EQ(after, printed);
  // So does one that comes from another library.
  std::stringstream stream;
  ASSERT_TRUE(link->ForBinaryStream(stream));
  const auto arrived = TProcLink::FromBinaryStream(stream, *library, {"dorvu"});
  ASSERT_TRUE(arrived);
  ASSERT_EQ(arrived->ConvertAligned(pixels.data(), 4, after.data(), kInks, kPixels), 0);
  EXPECT_EQ(after, printed);

  // Callers whose bytes stand the other way round get the same of colours that nobody has had before.
  constexpr std::size_t kFurther = 1500;
  // New colours, of which the first 1500 are converted. Both links have to find inks for them
  // apart from one another.
  std::ranges::generate(pixels, [&] { return static_cast<std::uint8_t>(random()); });
  const auto inverted = MakeLink(source, press, {.outNoInk = 255, .outSolid = 0});
  ASSERT_EQ(inverted->ConvertAligned(pixels.data(), 4, printed.data(), kInks, kFurther), 0);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 4, after.data(), kInks, kFurther), 0);
  // No ink is 255 in one link and 0 in the other, so 200 from the first has to be 55 from the
  // second.
  for (std::size_t i = 0; i < kInks * kFurther; ++i) EXPECT_EQ(255 - printed[i], after[i]) << "at " << i;
}

// Without magenta no red is printed: neighbours don't tell what becomes of those between them.
TEST_F(ManyInkLink, ConvertsImagesAsSingleColoursBeyondTheInks) {
  constexpr int kPixels = 3000, kDark = 120;
  // The second ink, magenta, is switched off for the press.
  const auto link = MakeLink(Find(kCoated), Find(kSeven),
                             {.useB2A = false, .inkMask = {true, false, true, true, true, true, true}});
  std::mt19937 random(3);
  // About one ink in three is left out. The first three reach up to 255, while black stays below
  // 120.
  Bytes page;
  for (int i = 0; i < kPixels; ++i)
    for (const int most : {256, 256, 256, kDark})
      page.push_back(random() % 3 ? static_cast<std::uint8_t>(random() % most) : 0);
  EXPECT_LT(FindMostOff(*link, page), 4);
}

// A green ink takes the place of cyan and yellow there. No mixture of all three is as vivid: some colour is
// lost on the way.
TEST_F(ManyInkLink, ChangesPlatesSteadilyWhereInksTakeTurns) {
  const auto add = [&](TProcInk::Inks& inks, const std::array<double, 3>& lab) {
    inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", lab, 0));
  };
  // Black is the fourth ink of the spots too: that is the dark one with a lightness of 18.
  TProcInk::Inks withGreen = MeasuredInks({}), spots{.inks = {}, .kInk = 3};
  add(withGreen, {58, -70, 25});
  // These print hardly any of the colours.
  for (const auto& lab :
       {std::array{85.0, 5.0, 90.0}, {55, 75, 5}, {55, -30, -45}, {18, 0, 0}, {50, -55, 35}})
    add(spots, lab);
  const auto source = Find(kCoated);
  for (const auto& [name, inks] : {std::pair{"CMYK and green", withGreen}, {"spots alone", spots}}) {
    const auto press = std::make_shared<TProcInk>(library, inks);
    const auto link = MakeLink(source, press);
    // Four tints of cyan, each with all 256 amounts of yellow, make 1024 colours in runs of 256.
    Bytes page;
    for (const int cyan : {200, 220, 240, 255})
      for (int yellow = 0; yellow < 256; ++yellow)
        for (const int byte : {cyan, 0, yellow, 0}) page.push_back(static_cast<std::uint8_t>(byte));
    // Steady plates would be worth little with wrong colours, so the page is held against single
    // colours before its steps are measured.
    EXPECT_LT(FindMostOff(*link, page), 11) << name;
    const int kinds = press->GetNrInks(), colours = static_cast<int>(page.size() / 4);
    Bytes printed(page.size() / 4 * kinds);
    ASSERT_EQ(link->ConvertAligned(page.data(), 4, printed.data(), kinds, colours), 0);
    // Each byte is compared with the same ink of the colour before. The first colour of a run is
    // passed over, since cyan changes there: colour 256 is left out, and colour 257 is compared
    // with 256.
    for (int i = 0; i < colours * kinds; ++i)
      if (i / kinds % 256 > 0) {
        EXPECT_LE(std::abs(printed[i] - printed[i - kinds]), 35) << name << ", colour " << i / kinds;
      }
  }
}

// Hardly any mixture prints the vivid green between them, yet beside solids no plate jumps either.
TEST_F(ManyInkLink, ChangesPlatesSteadilyBesideSolids) {
  constexpr int kColours = 256;
  // The way starts at solid cyan with almost solid yellow and leads away from both, with a little
  // magenta and some black coming in.
  constexpr std::array<int, 4> kFrom{255, 0, 249, 0}, kTo{1, 7, 207, 61};
  TProcInk::Inks inks = MeasuredInks({});
  for (const std::array<double, 3>& lab : {std::array{24.0, 17.0, -58.0}, {55, -64, 33}, {29, 48, -48}})
    inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", lab, 0));
  const auto press = std::make_shared<TProcInk>(library, inks);
  const int kinds = press->GetNrInks();
  // The 256 colours lie on a straight line, each ink rounded for itself. Colour 0 is exactly kFrom
  // and colour 255 exactly kTo.
  Bytes page, printed(kColours * kinds);
  for (int i = 0; i < kColours; ++i)
    for (int ink = 0; ink < 4; ++ink)
      page.push_back(static_cast<std::uint8_t>(std::lround(std::lerp(kFrom[ink], kTo[ink], i / 255.0))));
  ASSERT_EQ(MakeLink(Find(kCoated), press)->ConvertAligned(page.data(), 4, printed.data(), kinds, kColours),
            0);
  // Starts at the second colour, the first one that has another before it.
  for (int i = kinds; i < kColours * kinds; ++i)
    EXPECT_LE(std::abs(printed[i] - printed[i - kinds]), 50) << "colour " << i / kinds;
}

// What is lost between two sets of inks needs more of some, which only less of others makes room for. Halfway
// between both the limit has no room for the whole colour.
TEST_F(ManyInkLink, ConvertsRedsThatFillTheLimitAsSingleColours) {
  const auto press = std::make_shared<TProcInk>(library, MeasuredInks({"Red", "Green", "Blue"}));
  const auto link =
      MakeLink(Find(kCoated), press, {.blackMap = TQor::BlackGeneration::Black, .maxCoverage = 200});
  // 56 magentas, 20 yellows and 3 blacks make 3360 colours. The sums of their source inks run from
  // 390 / 255, about 153 percent, to 552 / 255, about 216 percent, on both sides of the limit of
  // 200.
  Bytes page;
  for (int magenta = 200; magenta < 256; ++magenta)
    for (int yellow = 170; yellow < 230; yellow += 3)
      for (const int black : {20, 47, 70})
        for (const int byte : {0, magenta, yellow, black}) page.push_back(static_cast<std::uint8_t>(byte));
  EXPECT_LT(FindMostOff(*link, page), 6);
}

// Inks that print the same with others would show a difference under a tint of white or silver.
TEST_F(ManyInkLink, CorrectsMixturesToTheInksOfSingleColoursNearBy) {
  constexpr std::array<double, 3> kBrown{35, 15, 20};
  constexpr int kOff = 8;
  const auto link = MakeLink(Find(kCoated), Find("CMYKOGV_ClassicColors"));
  std::vector<double> device(7);
  // Gives device values of the press for a colour in Lab. They serve as the single colour that the
  // mixture has to arrive at.
  ASSERT_TRUE(link->GetPipeline()->MakeShownSample()(kBrown, {}, device));
  Bytes single, mixture;
  for (const double value : device) {
    single.push_back(static_cast<std::uint8_t>(std::lround(255 * (1 - value))));
    // Eight less of each ink, but not below none: 3 - 8 = -5 would wrap round to 251 as a byte.
    mixture.push_back(static_cast<std::uint8_t>(std::max(single.back() - kOff, 0)));
  }
  // The mixture is changed in place. It has to end at the very bytes of the single colour and not
  // at others that print the same.
  ASSERT_TRUE(LinkPress(*link->GetPipeline()).CorrectTo(single.data(), mixture.data()));
  EXPECT_EQ(mixture, single);
}

// Orange takes the place of magenta and yellow on the way to their solids, within some steps and without a
// plate that jumps.
TEST_F(ManyInkLink, ConvertsVignettesOfTwoInksAsSingleColours) {
  TProcInk::Inks inks = MeasuredInks({});
  inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::array{64.0, 50.0, 60.0}, 0));
  const auto link = MakeLink(Find(kCoated), std::make_shared<TProcInk>(library, inks));
  // Yellow follows magenta at seven tenths, rounded down: 100 with 70 at the start, and 255 with
  // 178 at the end.
  Bytes page;
  for (int magenta = 100; magenta < 256; ++magenta)
    for (const int byte : {0, magenta, magenta * 7 / 10, 0}) page.push_back(static_cast<std::uint8_t>(byte));
  EXPECT_LT(FindMostOff(*link, page), 3);
}

// Single colours change from orange to magenta and yellow at once there.
TEST_F(ManyInkLink, PassesFromInksToOthersStepByStep) {
  constexpr int kInks = 5, kColours = 256, kMostStep = 25;
  TProcInk::Inks inks = MeasuredInks({});
  inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::array{64.0, 50.0, 60.0}, 0));
  const auto link = MakeLink(Find(kCoated), std::make_shared<TProcInk>(library, inks),
                             {.blackMap = TQor::BlackGeneration::Separation});
  Bytes page, printed(kInks * kColours);
  // Magenta stays at 200 while yellow runs through all its bytes, so neighbours differ by one byte
  // of a single source ink.
  for (int yellow = 0; yellow < kColours; ++yellow)
    for (const int byte : {0, 200, yellow, 0}) page.push_back(static_cast<std::uint8_t>(byte));
  ASSERT_EQ(link->ConvertAligned(page.data(), 4, printed.data(), kInks, kColours), 0);
  for (std::size_t i = kInks; i < printed.size(); ++i)
    EXPECT_LE(std::abs(printed[i] - printed[i - kInks]), kMostStep)
        << "ink " << i % kInks << " at " << i / kInks;
  // Plates could also pass slowly through wrong colours, so the way itself is limited to a
  // difference of 5.
  EXPECT_LT(FindMostOff(*link, page), 5);
}

// An ink of its own takes over from magenta, yellow and black within a few steps of a dull red, and goes
// again.
TEST_F(ManyInkLink, ConvertsGradientsAroundABrandColourWithoutJumps) {
  constexpr int kInks = 6, kMostStep = 30;
  TProcInk::Inks inks = MeasuredInks({});
  for (const auto& lab : {std::array{48.0, -12.0, 30.0}, {35, 40, 8}})
    inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", lab, 0));
  const auto link = MakeLink(Find(kCoated), std::make_shared<TProcInk>(library, inks));
  // Each source ink in turn runs through its own reach around the red while the others stand
  // still: cyan from 0 to 39, magenta from 119 to 218, yellow from 10 to 109 and black from 63 to
  // 162. A wider reach would have to stay within 0 to 255.
  const std::array red{20, 169, 60, 113}, reach{20, 50, 50, 50};
  for (std::size_t changed = 0; changed < red.size(); ++changed) {
    const int first = red[changed] - reach[changed], count = 2 * reach[changed];
    Bytes page;
    for (int i = 0; i < count; ++i)
      for (std::size_t ink = 0; ink < red.size(); ++ink)
        page.push_back(static_cast<std::uint8_t>(ink == changed ? first + i : red[ink]));
    Bytes printed(kInks * count);
    ASSERT_EQ(link->ConvertAligned(page.data(), 4, printed.data(), kInks, count), 0);
    for (std::size_t i = kInks; i < printed.size(); ++i)
      EXPECT_LE(std::abs(printed[i] - printed[i - kInks]), kMostStep)
          << "ink " << i % kInks << " where ink " << changed << " of the source is " << first + i / kInks;
  }
}

// Cyan and yellow alone give way to green there, little by little: neither their mixtures nor those of the
// table are dull.
TEST_F(ManyInkLink, KeepsColoursBesideCleanOnes) {
  constexpr std::size_t kInks = 5, kColours = 40;
  TProcInk::Inks inks = MeasuredInks({});
  inks.inks.push_back(library->GetInkDatabase()->NewColorInk("lab", std::array{58.0, -70.0, 25.0}, 0));
  const auto press = std::make_shared<TProcInk>(library, inks);
  const auto source = Find(kCoated);
  const auto secondary = std::make_shared<TCleanColorsSettings>();
  // Names the inks by index: cyan and yellow are to be clean together.
  secondary->AddSecondary(0, 2);
  // The same source and press without clean colours. Its single colours tell what would be printed
  // if green were free to join.
  const auto any = MakeLink(source, press)->GetPipeline();
  const auto link = MakeLink(source, press, {.cleanColors = secondary});
  const auto free = any->MakeSample(), clean = link->GetPipeline()->MakeSample();
  for (const auto& [cyan, yellow] : {std::pair{150, 150}, {180, 140}, {120, 200}}) {
    Bytes page, printed(kInks * kColours);
    // Magenta rises from 0 to 39 and leads away from the clean colour step by step.
    for (std::size_t magenta = 0; magenta < kColours; ++magenta)
      for (const std::size_t byte : {std::size_t(cyan), magenta, std::size_t(yellow), std::size_t{0}})
        page.push_back(static_cast<std::uint8_t>(byte));
    ASSERT_EQ(link->ConvertAligned(page.data(), 4, printed.data(), kInks, kColours), 0);
    // The first colour has no magenta and so is a clean one: the plates of magenta, black and
    // green must be empty.
    EXPECT_EQ(printed[1] + printed[3] + printed[4], 0) << cyan << ' ' << yellow;
    const auto colours = ToDevice(*source, page), ofImage = ToDevice(*press, printed);
    for (std::size_t i = 0; i < kColours; ++i) {
      // Three sets of inks for one colour are turned to Lab in one call: from the free link at
      // labs[0], from the clean one at labs[3] and from the image at labs[6].
      std::vector<double> devices(2 * kInks), labs(9);
      const auto colour = std::span(colours).subspan(4 * i, 4);
      ASSERT_EQ(free(colour, std::span(devices).first(kInks), nullptr), 0);
      ASSERT_EQ(clean(colour, std::span(devices).last(kInks), nullptr), 0);
      // The five inks of the image go to the end. This may move the vector, so the spans into it
      // are taken and used up in the calls before.
      devices.insert(devices.end(), &ofImage[kInks * i], &ofImage[kInks * i] + kInks);
      ASSERT_EQ(press->ToLab(devices, labs, {.intent = TQor::RenderingIntent::Relative}), 0);
      EXPECT_LT(vect_distance(&labs[3], &labs[0], 3), 3) << cyan << ' ' << yellow << " beside " << i;
      // The image may be off by a little more than the single colour, as it has been through
      // tables and bytes as well.
      EXPECT_LT(vect_distance(&labs[6], &labs[0], 3), 4) << cyan << ' ' << yellow << " beside " << i;
    }
  }
}

TEST_F(ManyInkLink, IsTheSameAfterItWasStored) {
  const auto link = MakeLink(AddSixInks(), Find(kCoated));
  const Bytes pixels = PrintPhotograph(*link->GetProcLinkPar().source, 40, 30);
  const std::size_t count = pixels.size() / 6;
  // The copy gives after its size. Its contents are overwritten by the second conversion.
  Bytes before(4 * count), after(before);
  bool failed = false;
  const std::string hash = link->GetContentHash(failed);
  ASSERT_EQ(link->AddPrivateTag("Job", "a brown box"), 0);
  EXPECT_NE(link->GetContentHash(failed), hash) << "the file has changed";
  // Names of tags are compared without regard to case, so this one is taken already and is
  // refused. The first value stays, as is seen at the end.
  EXPECT_EQ(link->AddPrivateTag("job", "another"), -1);
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 6, before.data(), 4, count), 0);
  ASSERT_EQ(library->GetProcLinkFac()->SaveProcLinkInDB(link), 0);

  // Added after the link was saved, so the file doesn't have it. Reading the tables back must not
  // drop it.
  ASSERT_EQ(link->AddPrivateTag("Shop", "next door"), 0);
  link->UnloadAcceleration();
  bool isComputed = false;
  const TProcLink::Listening listening(*link, [&](TProcLink*, int, int) { return isComputed = true; });
  // The tables are needed again here, and the listener would tell if they were computed instead of
  // read.
  ASSERT_EQ(link->ConvertAligned(pixels.data(), 6, after.data(), 4, count), 0);
  EXPECT_FALSE(isComputed);
  EXPECT_EQ(before, after);
  const std::string* const tag = link->GetPrivateTag("JOB");
  ASSERT_TRUE(tag);
  EXPECT_EQ(*tag, "a brown box");
  EXPECT_TRUE(link->GetPrivateTag("Shop"));
}

TEST_F(ManyInkLink, PrintsTheSameOnSomeOfTheInksAfterItWasStored) {
  // The last two of the six inks are switched off. Pixels still have six bytes, and all of them
  // are compared below.
  const std::vector<bool> mask{true, true, true, true, false, false};
  const auto link = MakeLink(Find("srgb.icc"), AddSixInks(), {.inkMask = mask});
  constexpr std::size_t kCount = 4000;
  Bytes page(3 * kCount), before(6 * kCount), after(before);
  std::ranges::generate(page, std::minstd_rand(1));
  ASSERT_EQ(link->ConvertAligned(page.data(), 3, before.data(), 6, kCount), 0);
  ASSERT_EQ(library->GetProcLinkFac()->SaveProcLinkInDB(link), 0);
  link->UnloadAcceleration();
  ASSERT_EQ(link->ConvertAligned(page.data(), 3, after.data(), 6, kCount), 0);
  EXPECT_EQ(before, after);
}

TEST_F(ManyInkLink, IsNotReadWithoutSomeOfItsTables) {
  const auto link = MakeLink(AddSixInks(), Find(kCoated), {.resolution = TQor::Resolution{2}});
  std::ostringstream out;
  ASSERT_TRUE(link->ForBinaryStream(out));
  std::string stream = out.str();
  const auto rename = [&](std::string_view field, std::string_view unknown) {
    ASSERT_NE(stream.find(field), stream.npos);
    // Both names differ in the case of one letter, so the length of the stream and the place of
    // what follows stay the same.
    stream.replace(stream.find(field), field.size(), unknown);
  };
  const auto read = [&] {
    std::istringstream in(stream);
    return TProcLink::FromBinaryStream(in, *library, {"dorvu"});
  };
  // The digest goes first, and the stream is still read without it. When the next change makes
  // reading fail, this is due to the missing field and not to a digest that no longer fits.
  rename(" digest ", " Digest ");
  EXPECT_TRUE(read());
  rename(" inkmaps ", " Inkmaps ");
  EXPECT_FALSE(read());
}

// Earlier versions told them by two tables: from the inks to Lab, and from there to what is printed.
TEST_F(ManyInkLink, ReadsTablesThatGoOverLab) {
  const auto link = MakeLink(AddSixInks(), Find(kCoated));
  std::ostringstream out;
  ASSERT_TRUE(link->ForBinaryStream(out));
  const auto tablesOf = [](TProcLink& of) {
    // The cast is to a reference and throws if the link has a converter of another kind.
    return dynamic_cast<const ManyInkConverter&>(*of.GetConverter()).GetTables();
  };
  const std::size_t points = md_tetrab_get_nrpoints(tablesOf(*link)->all);
  std::string stream = out.str();
  // The tables are exchanged below, which the digest of the stream wouldn't fit, so its field is
  // made unknown.
  stream.replace(stream.find(" digest "), 8, " Digest ");
  constexpr std::string_view kField = "highrestable ", kEnd = " @ENDMCDLFIELD ";
  const std::size_t place = stream.find(kField);
  ASSERT_NE(place, stream.npos);
  const auto field = [&](std::string_view name, const std::string& value) {
    return std::string(name) + value + std::string(kEnd);
  };
  // The first table sends each vertex to 255, 255, 255, the last corner of the second. That one
  // has 2 * 2 * 2 = 8 vertices of four bytes: seven without ink and the last with "cmyk". Joined
  // together, they give "cmyk" at each vertex.
  const std::string toLab(3 * points, '\xFF'), toInks = std::string(4 * 7, '\0') + "cmyk";
  // What is cut out is the field with its name, four bytes for each point and its end mark. Three
  // fields take its place, of which the last has the old name but three bytes for each point.
  stream.replace(place, kField.size() + 4 * points + kEnd.size(),
                 field("labresolution ", "2 ") + field("labtable ", toInks) + field(kField, toLab));
  std::istringstream in(stream);
  const auto read = TProcLink::FromBinaryStream(in, *library, {"dorvu"});
  ASSERT_TRUE(read);
  const md_tetrab& all = tablesOf(*read)->all;
  // The two tables have become one that goes straight to inks, with as many points as the first
  // had.
  EXPECT_EQ(md_tetrab_get_nrpoints(all), points);
  EXPECT_EQ(std::string(all.vertices.begin(), all.vertices.begin() + 8), "cmykcmyk");
}

// Also where more inks come together than any table has.
TEST_F(ManyInkLink, KeepsToTheMostInkThatIsAllowed) {
  const auto source = AddSixInks();
  constexpr std::size_t kPixels = 5000;
  std::mt19937 random(1);
  Bytes pixels(6 * kPixels), printed(4 * kPixels);
  std::ranges::generate(pixels, [&] { return static_cast<std::uint8_t>(random()); });
  // First with all inks, then without black. The other three could still reach 3 * 255 = 765, so
  // the limit matters there too.
  for (const std::vector<bool>& mask : {std::vector<bool>(), {true, true, true, false}}) {
    const auto link = MakeLink(source, Find(kUncoated), {.inkMask = mask, .maxCoverage = 240});
    ASSERT_EQ(link->ConvertAligned(pixels.data(), 6, printed.data(), 4, kPixels), 0);
    int most = 0;
    for (std::size_t i = 0; i < printed.size(); i += 4)
      most = std::max(most, std::accumulate(&printed[i], &printed[i] + 4, 0));
    // The most is near 2.4 * 255 = 612 from either side: the limit is used up and not passed by
    // more than rounding.
    EXPECT_NEAR(most, 2.4 * 255, 3);
  }
}

TEST_F(ManyInkLink, TakesFourInksAsThoseOfItsFirst) {
  const auto link = MakeLink(AddSixInks(), Find(kCoated));
  const std::array<std::uint8_t, 4> four{90, 40, 0, 20};
  // The last two inks aren't given and are 0, which is no ink.
  const std::array<std::uint8_t, 6> six{90, 40, 0, 20};
  std::array<std::uint8_t, 4> ofFour, ofSix;
  ASSERT_EQ(link->MCConvertAsCMYK(four.data(), 4, ofFour.data(), 4, 1), 0);
  ASSERT_EQ(link->ConvertAligned(six.data(), 6, ofSix.data(), 4, 1), 0);
  EXPECT_EQ(ofFour, ofSix);
  // A source of red, green and blue has no first four inks to stand for these. The call tells this
  // by 1.
  EXPECT_EQ(MakeLink(Find("srgb.icc"), Find(kSeven))->MCConvertAsCMYK(four.data(), 4, ofFour.data(), 4, 1),
            1);
}

// A press whose inks were measured together.
struct Multichannel : TProcInk {
  using TProcInk::TProcInk;
  bool IsMCProc() const override { return true; }
  bool HasCMYSeries() override { return hasCMYSeries; }
  // Can be switched while the press is in use. The test does so between links and makes new ones
  // afterwards.
  bool hasCMYSeries = true;
};

TEST_F(ManyInkLink, PrintsWithFourInksWhereTheseComeNearEnough) {
  const auto press = std::make_shared<Multichannel>(library, MeasuredInks({"Orange"}));
  const auto convert = [&](TQor::CmykPolicy policy, double tolerance) {
    const auto link = MakeLink(Find("srgb.icc"), press, {.cmykPolicy = policy, .tolerance = tolerance});
    // A grey, and an orange beyond the first four inks. Screens have no ink where they are white.
    const Bytes pixels{128, 128, 128, 0, 130, 255};
    // Five inks for each of the two colours, so the orange ink is at index 4 for the grey and at 9
    // for the orange.
    Bytes printed(10);
    EXPECT_EQ(link->MakeAcceleration(), 0);
    EXPECT_EQ(link->ConvertAligned(pixels.data(), 3, printed.data(), 5, 2), 0);
    return printed;
  };
  using TQor::CmykPolicy;
  const Bytes all = convert(CmykPolicy::Off, 0), four = convert(CmykPolicy::Always, 0),
              near = convert(CmykPolicy::WithinTolerance, 3);
  EXPECT_EQ(four[4] + four[9], 0);
  EXPECT_GT(all[9], 50);
  // The tolerance decides for each colour: the grey gets the bytes of the link with four inks, the
  // orange those of the link with all.
  EXPECT_EQ(Bytes(near.begin(), near.begin() + 5), Bytes(four.begin(), four.begin() + 5));
  EXPECT_EQ(Bytes(near.begin() + 5, near.end()), Bytes(all.begin() + 5, all.end()));

  // Nobody knows what the first four print without the others.
  press->hasCMYSeries = false;
  // Without that knowledge the policy has no effect, and both links print as if it were off.
  EXPECT_EQ(convert(CmykPolicy::Always, 0), all);
  EXPECT_EQ(convert(CmykPolicy::WithinTolerance, 3), all);
}

TEST_F(ManyInkLink, ChoosesItsInksForImagesAsForSingleColours) {
  constexpr int kColours = 500, kInks = 7;
  std::mt19937 random(2);
  Bytes pixels(3 * kColours), image(kInks * kColours), single(image);
  std::ranges::generate(pixels, [&] { return static_cast<std::uint8_t>(random()); });
  // At the border of what four inks meet, the others join them little by little.
  constexpr int kMostDifferences = 30;
  for (const double tolerance : {0, 3}) {
    SCOPED_TRACE(tolerance);
    const auto link = MakeLink(Find("srgb.icc"), Find("CMYKOGV_ClassicColors"),
                               {.cmykPolicy = TQor::CmykPolicy::WithinTolerance, .tolerance = tolerance});
    // The same colours go through both converters of one link, the one for images and the one for
    // single colours.
    for (const auto& [use, printed] :
         {std::pair(TProcLink::Use::images, &image), std::pair(TProcLink::Use::singleColours, &single)})
      ASSERT_EQ(link->GetConverter(use)->Convert({.in = PlanesOf(std::as_const(pixels).data(), 3),
                                                  .inStep = 3,
                                                  .out = PlanesOf(printed->data(), kInks),
                                                  .outStep = kInks,
                                                  .count = kColours}),
                0);
    int ofFour = 0, differences = 0;
    for (int i = 0; i < kInks * kColours; i += kInks) {
      const auto usesFour = [i](const Bytes& printed) {
        // Traces count as none: 1, 2 and 1 of the further inks add up to 4, and the colour still
        // passes as one of four inks.
        return std::accumulate(&printed[i] + 4, &printed[i] + kInks, 0) < 5;
      };
      ofFour += usesFour(single);
      differences += usesFour(single) != usesFour(image);
    }
    // More than 125 of the 500 colours must do with four inks, or the comparison would say little
    // about the choice.
    EXPECT_GT(ofFour, kColours / 4);
    EXPECT_LE(differences, kMostDifferences);
  }
}

// A pixel next to the tolerance can get the other set of inks.
TEST_F(ManyInkLink, ConvertsPagesOfManyInksWithinAToleranceAsSingleColours) {
  constexpr int kColours = 1000, kInks = 7;
  constexpr double kWithin = 1;
  std::mt19937 random(4);
  // Each pixel gets three random bytes at random places. Two of them can fall on the same ink, so
  // it has at most three of the seven.
  Bytes page(kInks * kColours), printed(page);
  for (int i = 0; i < kColours; ++i)
    for (int ink = 0; ink < 3; ++ink)
      page[kInks * i + random() % kInks] = static_cast<std::uint8_t>(random());
  const auto press = Find("CMYKOGV_ClassicColors");
  const auto link = MakeLink(press, press, {.cmykPolicy = TQor::CmykPolicy::WithinTolerance, .tolerance = 2});
  std::array<std::vector<double>, 2> labs;
  for (const auto use : {TProcLink::Use::images, TProcLink::Use::singleColours}) {
    // The comparison serves as an index: single colours go to labs[0] and images to labs[1].
    auto& printedLabs = labs[use == TProcLink::Use::images];
    printedLabs.resize(3 * kColours);
    ASSERT_EQ(link->GetConverter(use)->Convert({.in = PlanesOf(std::as_const(page).data(), kInks),
                                                .inStep = kInks,
                                                .out = PlanesOf(printed.data(), kInks),
                                                .outStep = kInks,
                                                .count = kColours}),
              0);
    ASSERT_EQ(press->ToLab(ToDevice(*press, printed), printedLabs, {}), 0);
  }
  int apart = 0;
  for (int i = 0; i < 3 * kColours; i += 3) apart += vect_distance(&labs[0][i], &labs[1][i], 3) > kWithin;
  // Fewer than 1000 / 50 = 20 pixels may differ by more than 1.
  EXPECT_LT(apart, kColours / 50);
}

}  // namespace
